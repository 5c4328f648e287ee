/*
 * Shows each mech's destruction once, with explosions, a sound and a fire. Update compares every
 * fighter with the list of ends already shown, then lets the fires follow their wrecks;
 * AppendDraws hands the fires' particles and lights to the scene.
 */
#include "Missions/MechWrecks.h"

#include "Audio/Audio.h"
#include "View/SceneView.h"
#include "World/Battlefield.h"

namespace {

constexpr float kChest = 0.65f; ///< Of the height.
constexpr float kDeep = 0.8f;   ///< A mech is a bigger thing to go than a tank.

DirectX::XMFLOAT3 PointOn(const Fighter& fighter, float share) {
    DirectX::XMFLOAT3 point = fighter.Position();
    point.y += share * fighter.Mech->State().CurrentHeight();
    return point;
}

} // namespace

void MechWrecks::Update(float dt, Battlefield& field) {
    for (const Fighter& fighter : field.Fighters()) {
        if (!fighter.Mech) continue;
        const auto known = std::ranges::find(m_Known, fighter.Id);
        // Acts only on a change: a destroyed mech already known, or a whole one not known, needs
        // nothing.
        if (fighter.IsDestroyed() == (known != m_Known.end())) continue;
        if (known != m_Known.end()) {
            m_Known.erase(known); // somebody new, or repaired
            continue;
        }
        m_Known.push_back(fighter.Id);
        m_Fires.Ignite(fighter.Id);
        for (const float share : {0.3f, kChest, 0.95f})
            field.ShowImpact(ImpactEffect::Explosion, PointOn(fighter, share));
        Engine::PlaySound3D("UnitWreck", PointOn(fighter, kChest), {.Pitch = kDeep});
    }
    m_Fires.Update(dt, [&](int id) -> std::optional<DirectX::XMFLOAT3> {
        const Fighter* wreck = field.Find(id);
        // A fighter that has left the field or stands again has no position for a fire.
        if (!wreck || !wreck->IsDestroyed()) return std::nullopt;
        return PointOn(*wreck, kChest);
    });
}

void MechWrecks::AppendDraws(Engine::SceneView& view) const {
    m_Fires.AppendDraws(view.Particles, view.Lights);
}
