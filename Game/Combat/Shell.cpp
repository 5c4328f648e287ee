/*
 * Flies a single shell through one time step, finds the first thing on its way, and spreads a
 * blast over the targets around a point. Step casts a ray along the straight line of the step's
 * motion and compares the result with flat ground at height zero. The blast is a separate call,
 * which takes its centre and the id of the target already struck as arguments.
 */
#include "Combat/Shell.h"

#include "Mech/WorldCast.h"
#include "Physics/VectorMath.h"

#include <cmath>

using DirectX::XMFLOAT3;
using Engine::operator-;
using Engine::operator+;
using Engine::operator+=;
using Engine::operator*;

// Counts only a crossing from above: an origin at or below zero gives nothing. The share of the
// fall gives the distance, so from 2 m up, sinking 0.5 per metre over 10 m, end is -3 and the hit
// lies at 10 * 2 / 5 = 4 m.
std::optional<Hit> HitGround(const XMFLOAT3& origin, const XMFLOAT3& direction, float distance) {
    const float end = origin.y + direction.y * distance;
    if (!(origin.y > 0 && end <= 0)) return std::nullopt;
    Hit hit;
    hit.Distance = distance * origin.y / (origin.y - end);
    hit.Point = origin + direction * hit.Distance;
    hit.Point.y = 0;
    hit.Normal = {0, 1, 0};
    hit.Direction = direction;
    return hit;
}

std::optional<Hit> WeaponSystem::Shell::Step(const WeaponDef& weapon, float dt, const ShotWorld& world) {
    if (!Alive || !(dt > 0)) return std::nullopt;
    const XMFLOAT3 start = Position;
    Position += Velocity * dt;
    // The position must move with the velocity from before this step; half of g times dt squared
    // then adds the fall within it.
    Position.y -= 0.5f * weapon.Gravity * dt * dt;
    Velocity.y -= weapon.Gravity * dt;

    const XMFLOAT3 motion = Position - start;
    const float length = Engine::Length(motion);
    Age += dt;
    Distance += length;
    // Expiry is settled before the ray is cast, so a shell can still strike something in its last
    // step.
    Alive = Age < kShellLifetime && Distance < FlightPath(weapon) && std::isfinite(length);
    if (!(length > 1e-6f) || !std::isfinite(length)) return std::nullopt;

    const XMFLOAT3 direction = Engine::Normalize(motion);
    std::optional<Hit> hit = CastRay(start, direction, length, world.Collision, world.Targets, world.OwnId);
    // The ground wins only when it is strictly nearer; on a tie the ray's hit stays.
    if (const std::optional<Hit> ground = HitGround(start, direction, length);
        ground && (!hit || ground->Distance < hit->Distance))
        hit = ground;
    if (hit) {
        Alive = false;
        Position = hit->Point;
    }
    return hit;
}

void ApplyShotBlast(const XMFLOAT3& centre, const WeaponDef& weapon, float damageScale, const ShotWorld& world,
                    int struckId) {
    if (!world.OnHit || !(weapon.BlastRadius > 0) || !(weapon.BlastDamage > 0)) return;
    std::optional<WeaponDef> blast; // Made for the first target: most blasts hurt nobody.
    for (const HitTarget& target : world.Targets) {
        if (target.Id == world.OwnId || target.Id == struckId) continue;
        const SectionBox* nearest = nullptr;
        // Starting at the radius lets only boxes whose centres lie inside it count. Damage then
        // falls off linearly: 4 m from the centre of a 10 m blast leaves 0.6 of it.
        float distance = weapon.BlastRadius;
        for (const SectionBox& box : target.SectionBoxes()) {
            const float boxDistance = Engine::Length(box.Centre - centre);
            if (boxDistance >= distance) continue;
            nearest = &box;
            distance = boxDistance;
        }
        const float damage = (1 - distance / weapon.BlastRadius) * damageScale * weapon.BlastDamage;
        if (!nearest || !(damage > 0.01f)) continue;

        if (!blast) {
            blast = weapon;
            blast->Damage *= damageScale;
            blast->DamageType = static_cast<int>(DamageType::Explosive);
            blast->Name += " blast";
        }
        Hit hit;
        hit.Distance = distance;
        hit.Point = nearest->Centre;
        // A box centred exactly on the blast has no direction of its own, hence the fixed
        // fallback.
        hit.Direction = Engine::NormalizeOr(nearest->Centre - centre, {0, 0, 1});
        hit.Normal = hit.Direction * -1.0f;
        hit.TargetId = target.Id;
        hit.Section = nearest->Section;
        hit.Facing = FacingFromBearing(hit.Direction.x, hit.Direction.z, target.Heading);
        hit.Blast = true;
        hit.BlastCentre = centre;
        world.OnHit(hit, damage, DamageType::Explosive, *blast);
    }
}
