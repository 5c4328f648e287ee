#pragma once

#include "Platform/Math/DirectXMath.h"

#include <cstdint>
#include <vector>

/// A hit that the player landed.
struct LandedHit {
    enum Level { Struck = 0, Destroyed = 2 }; ///< A section, or all of it.

    int Facing = 0; ///< That was hit.
    int Size = Struck;
    float Damage = 0; ///< What it took off, armour and structure.
};

/// What the HUD shows of hits: a mark at the sight for those that the player landed, and arcs that point to where shots
/// at him came from. Kinds are the facings that were hit.
struct HitMarkers {
    struct ReticleMark {
        int Kind = 0;
        int Size = 0; ///< 0 plain, 1 large, 2 large with a ring. A LandedHit's level.
        float Age = 0;
        bool Active = false;
        float Damage = 0; ///< Of all hits since it showed.
    };
    struct IncomingHit {
        int Kind = 0;
        float Bearing = 0; ///< Where it came from, degrees.
        float Age = 0;

        /// Where on the screen it points to: 0 is ahead, 90 to the right.
        float ScreenAngle(float cameraHeading) const;
    };

    /// One of the player's shots hit. A smaller mark doesn't replace a larger one that still shows.
    void Mark(int kind, int size, float damage = 0);
    /// The player was hit.
    void Add(int kind, float bearing);
    void AddShot(int kind, const DirectX::XMFLOAT3& player, const DirectX::XMFLOAT3& shooter);
    void Update(float dt);

    ReticleMark Reticle;
    std::vector<IncomingHit> Incoming; ///< The oldest first.
};
