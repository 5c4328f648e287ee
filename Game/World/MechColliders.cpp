/*
 * Keeps a capsule in the collision world for each mech id and remembers the size it was built
 * with. Sync marks a mech as present, and Prune removes the unmarked ones and clears the marks for
 * the next round. Every mech that is to stay must therefore be synced between two calls of Prune.
 */
#include "World/MechColliders.h"

#include "Mech/MechState.h"

#include <algorithm>
#include <cmath>

Engine::ColliderId MechColliders::Sync(Engine::CollisionWorld& world, int id, const MechState& mech) {
    const float height = mech.CurrentHeight();
    const float radius = mech.Class.Radius();
    const DirectX::XMFLOAT3 centre{mech.Position.x, mech.Position.y + height / 2, mech.Position.z};

    // Small changes, as in a crouch's first moments, aren't worth a new shape.
    Proxy& proxy = m_Proxies[id];
    proxy.Synced = true;
    // The size is compared with that of the built capsule, not of the last call, so slow changes
    // add up: from 5.0, a height of 4.8 only moves it and 4.7 rebuilds it. A collider that the
    // world no longer knows is rebuilt too.
    if (world.FindCollider(proxy.Collider) && std::abs(height - proxy.Height) <= 0.25f &&
        std::abs(radius - proxy.Radius) <= 0.05f) {
        world.SetColliderPose(proxy.Collider, {centre, {0, 0, 0, 1}});
        return proxy.Collider;
    }

    world.RemoveCollider(proxy.Collider);
    Engine::ColliderDesc collider;
    // Half the height less the round end: height 10 and radius 2 give 3. A mech lower than twice
    // its radius gets 0 instead of a negative length.
    collider.Shape = Engine::CollisionShape::MakeCapsule(radius, std::max(0.0f, height / 2 - radius));
    collider.Position = centre;
    collider.Layer = Engine::kLayerPlayer;
    collider.UserData = static_cast<std::uint64_t>(id);
    collider.Moving = true;
    proxy = {world.AddCollider(collider), height, radius, true};
    return proxy.Collider;
}

void MechColliders::Remove(Engine::CollisionWorld& world, int id) {
    const auto found = m_Proxies.find(id);
    if (found == m_Proxies.end()) return;
    world.RemoveCollider(found->second.Collider);
    m_Proxies.erase(found);
}

void MechColliders::Prune(Engine::CollisionWorld& world) {
    std::erase_if(m_Proxies, [&](const auto& entry) {
        // The collider has to go while the entry still holds its id.
        if (!entry.second.Synced) world.RemoveCollider(entry.second.Collider);
        return !entry.second.Synced;
    });
    for (auto& [id, proxy] : m_Proxies) proxy.Synced = false;
}

Engine::ColliderId MechColliders::Find(int id) const {
    const auto found = m_Proxies.find(id);
    return found == m_Proxies.end() ? Engine::ColliderId{} : found->second.Collider;
}
