#pragma once

#include "Physics/CollisionWorld.h"

#include <unordered_map>

struct MechState;

/// One capsule for every mech in the collision world, so that sight lines, shots and other mechs meet it.
class MechColliders {
public:
    /// Adds the mech's capsule, moves it, or builds it anew when the mech's size changed.
    Engine::ColliderId Sync(Engine::CollisionWorld& world, int id, const MechState& mech);
    void Remove(Engine::CollisionWorld& world, int id);
    /// Drops the mechs that weren't synced since the last call.
    void Prune(Engine::CollisionWorld& world);
    /// None for a mech without a capsule.
    Engine::ColliderId Find(int id) const;
    /// Forgets all capsules, after their world was cleared.
    void Clear() { m_Proxies.clear(); }

private:
    struct Proxy {
        Engine::ColliderId Collider;
        float Height = 0, Radius = 0;
        bool Synced = false;
    };

    std::unordered_map<int, Proxy> m_Proxies;
};
