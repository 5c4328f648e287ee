/*
 * Turns held keys, scripts and the sight into triggers and an aim point. PlayerTriggers remembers
 * the melee key between calls, so Read belongs in each frame exactly once. ScriptedFire adds to
 * triggers that already exist and never clears one.
 */
#include "Combat/PlayerTriggers.h"

#include "Combat/Targeting.h"
#include "Combat/WeaponSystem.h"

#include "Mech/MechState.h"
#include "Mech/WorldCast.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

using DirectX::XMFLOAT3;
using Engine::operator-;
using Engine::operator+;
using Engine::operator*;

WeaponTriggers PlayerTriggers::Read(const TriggerKeys& keys, bool clawHolds) {
    const bool fires = keys.MouseOwned || keys.PadUsed;
    const bool melee = fires && keys.Melee;
    // Compares with the last call's state, so it must come before the update below. Losing the
    // input counts as letting go.
    m_ThrowPressed = melee && !m_MeleeHeld;
    m_MeleeHeld = melee;
    m_SwingBlocked = melee && (m_SwingBlocked || clawHolds);
    return {.Group1 = fires && keys.Group1,
            .Group2 = fires && keys.Group2,
            .Melee = melee && !m_SwingBlocked,
            .Group4 = fires && keys.Group4};
}

void ScriptedFire::Apply(float dt, const WeaponSystem& weapons, WeaponTriggers& triggers) {
    Countdown -= dt;
    if (Countdown > 0) return;
    if (Groups.empty()) {
        triggers.Group1 = triggers.Group2 = triggers.Group4 = true;
        return;
    }
    // Numbers other than 1 and 2 pull group 4.
    const int group = Groups[Next % Groups.size()];
    (group == 1 ? triggers.Group1 : group == 2 ? triggers.Group2 : triggers.Group4) = true;
    // The turn passes on only when a gun of the group has a round ready. With groups 1 and 4, an
    // empty group 1 keeps its trigger pulled until it has reloaded, and group 4 follows on the
    // next call.
    const bool fires = std::ranges::any_of(weapons.Mounts, [group](const WeaponMount& mount) {
        return mount.Group == group && mount.Def.Magazine > 0 && !WeaponSystem::IsReloading(mount) && mount.Loaded > 0;
    });
    if (fires) Next = (Next + 1) % Groups.size();
}

void HoldShields(WeaponSystem& weapons, bool raised) {
    for (WeaponMount& mount : weapons.Mounts)
        if (mount.Def.Is(WeaponKind::Shield) && !mount.Def.Passive) mount.RaiseHeld = raised;
}
void ToggleShields(WeaponSystem& weapons) {
    HoldShields(weapons, !weapons.ShieldHeld());
}

XMFLOAT3 FindAimPoint(const XMFLOAT3& camera, const MechState& mech, const ShotWorld& world) {
    constexpr float kConvergence = 150; ///< Metres ahead of the pilot where camera and eye look at the same point.
    const float pitch = mech.AimPitch * kRadiansPerDegree;
    const GroundVector forward = ForwardOf(mech.SightHeading) * std::cos(pitch);
    // A positive pitch looks down: at 30 degrees the point lies 75 m below the eye.
    const XMFLOAT3 sight = PilotEye(mech) + XMFLOAT3{forward.X, -std::sin(pitch), forward.Z} * kConvergence;
    const XMFLOAT3 direction = Engine::NormalizeOr(sight - camera, {0, 0, 1});

    if (const auto hit = CastRay(camera, direction, kTargetRange, world.Collision, world.Targets, world.OwnId))
        return hit->Point;
    float distance = kTargetRange;
    // With nothing hit, a falling line ends on the plane y = 0: from a height of 12 with a slope
    // of -0.1 that is 120 m, if the range allows. Level or rising lines use the full range.
    if (direction.y < -0.0001f) distance = Limit(-camera.y / direction.y, 0, kTargetRange);
    return camera + direction * distance;
}
