#pragma once

#include <cstdint>
#include <vector>

/// What the HUD shows of hits: a mark at the sight for one that the player landed, and arcs that point to where shots
/// at him came from. Kinds are the facings that were hit.
struct HitMarkers {
    struct ReticleMark {
        int Kind = 0;
        int Size = 0; ///< 0 plain, 1 large, 2 large with a ring: a section was destroyed.
        float Age = 0;
        bool Active = false;
    };
    struct IncomingHit {
        int Kind = 0;
        float Bearing = 0; ///< Where it came from, degrees.
        float Age = 0;
    };

    /// One of the player's shots hit. A smaller mark doesn't replace a larger one that still shows.
    void Mark(int kind, int size);
    /// The player was hit.
    void Add(int kind, float bearing);
    void Update(float dt);

    ReticleMark Reticle;
    std::vector<IncomingHit> Incoming; ///< The oldest first.
};
