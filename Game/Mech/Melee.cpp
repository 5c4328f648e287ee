/*
 * Finds what a blade or a shield bash touches and works out what the touch does. Swings cast a fan
 * of rays from one heading to another, bashes cast parallel rays at several heights, and both
 * yield a Hit. ApplyMeleeHit takes a Hit through the shields, then the hatch, then the section it
 * struck; HitHeat reads the result, and Knockback moves the struck mech. BashWeapon dresses a
 * shield up as a melee weapon so that these same steps accept it.
 */
#include "Mech/Melee.h"

#include "Mech/BodyGeometry.h"
#include "Mech/Hatch.h"
#include "Mech/MechController.h"
#include "Mech/WorldCast.h"

#include <algorithm>
#include <cmath>
#include <vector>

using DirectX::XMFLOAT3;

namespace {

constexpr float kReferenceMass = 75; // tonnes: a mech of this mass takes knockback as written

float BoxRadius(const SectionBox& box) {
    const XMFLOAT3& half = box.HalfExtents;
    // Half the box's diagonal: a sphere of this radius holds the box however it is turned, so the
    // reach test needs no rotation.
    return std::sqrt(half.x * half.x + half.y * half.y + half.z * half.z);
}

float DistanceBetween(const XMFLOAT3& a, const XMFLOAT3& b) {
    const float x = a.x - b.x, y = a.y - b.y, z = a.z - b.z;
    return std::sqrt(x * x + y * y + z * z);
}

/// The targets that a blade of this reach could touch at all. Skinned hitboxes may stand off the boxes by a little.
std::vector<HitTarget> TargetsWithin(const XMFLOAT3& origin, float reach, const ShotWorld& world) {
    std::vector<HitTarget> candidates;
    for (const HitTarget& target : world.Targets) {
        // The mech's own boxes surround the origin of the swing and would otherwise always pass
        // the test.
        if (target.Id == world.OwnId) continue;
        const float slack = reach + (target.Hitboxes ? 6.0f : 0.0f);
        const auto boxes = target.SectionBoxes();
        if (std::ranges::any_of(boxes, [&](const SectionBox& box) {
                return DistanceBetween(box.Centre, origin) <= BoxRadius(box) + slack;
            }))
            candidates.push_back(target);
    }
    return candidates;
}

/// Three rays side by side, as wide as the charging mech. Legs don't stop a shield.
std::optional<Hit> BashFan(const MechState& mech, const GroundVector& direction, float height, float reach,
                           const Engine::CollisionWorld* collision, const ShotWorld& world) {
    const float radius = mech.Class.Radius();
    std::optional<Hit> nearest;
    for (const float shift : {-0.6f, 0.0f, 0.6f}) {
        const float across = shift * radius;
        // (Z, -X) is the direction turned sideways, and has length 1 only if the direction has.
        // For a direction of (0, 1) and a radius of 2.5 the rays start at x -1.5, 0 and 1.5 from
        // the mech.
        const XMFLOAT3 origin{mech.Position.x + direction.Z * across, mech.Position.y + height,
                              mech.Position.z - direction.X * across};
        const std::optional<Hit> hit =
            CastRay(origin, {direction.X, 0, direction.Z}, reach, collision, world.Targets, world.OwnId);
        // A ray that ends on legs is dropped whole; what stands behind them is not looked for.
        // Hits on the level have a negative TargetId and do count.
        if (!hit || (hit->TargetId >= 0 && hit->Section == MechSection::Legs)) continue;
        if (!nearest || hit->Distance < nearest->Distance) nearest = hit;
    }
    return nearest;
}

/// What a blade meets first on its way between two headings, of the level and of these targets.
std::optional<Hit> SweepRays(const XMFLOAT3& origin, float fromHeading, float toHeading, float pitch, float reach,
                             std::span<const HitTarget> candidates, const ShotWorld& world) {
    // Written this way round so that a reach that is not a number is refused too.
    if (!(reach > 0)) return std::nullopt;
    // A ray every three degrees at most.
    const float sweep = Wrap180(toHeading - fromHeading);
    const float radians = Limit(pitch, -25, 25) * kRadiansPerDegree;
    // A sweep of 50 degrees makes 17 steps and so 18 rays, about 2.9 degrees apart. At least one
    // step keeps the division below valid when the blade has not moved.
    const int steps = std::max(1, static_cast<int>(std::ceil(std::abs(sweep) / 3.0f)));
    for (int step = 0; step <= steps; ++step) {
        const float heading = fromHeading + static_cast<float>(step) * sweep / static_cast<float>(steps);
        const GroundVector forward = ForwardOf(heading) * std::cos(radians);
        // Pitch is positive downward, hence the minus on the sine.
        const std::optional<Hit> hit = CastRay(origin, {forward.X, -std::sin(radians), forward.Z}, reach,
                                               world.Collision, candidates, world.OwnId);
        // The first ray that hits decides, in the order of the swing, even if a later one would
        // hit something nearer.
        if (hit) return hit;
    }
    return std::nullopt;
}

} // namespace

float SwingAngle(const WeaponDef& weapon, int bodyPoint, SwingPhase phase, float timeLeft) {
    // The phases join up. For an Arc of 90 and a side of 1, the wind-up goes from 0 to 45, the
    // strike from 45 to -45, the recovery from -45 back to 0.
    const float half = SideOfBodyPoint(bodyPoint) * weapon.Arc * 0.5f;
    const auto done = [timeLeft](float length) {
        // The time left runs down, so 0.25 left of 1 second is 0.75 done. A phase of no length
        // counts as done, which avoids dividing by zero.
        return length > 0.0001f ? 1.0f - Limit(timeLeft / length, 0, 1) : 1.0f;
    };
    switch (phase) {
    case SwingPhase::WindUp:
        return SmoothStep(done(weapon.WindUpSeconds)) * half;
    case SwingPhase::Strike:
        return half - 2.0f * half * done(weapon.StrikeSeconds);
    case SwingPhase::Recovery:
        return (1.0f - SmoothStep(done(weapon.RecoverySeconds))) * -half;
    case SwingPhase::Idle:
        break;
    }
    return 0;
}

std::optional<Hit> MeleeSweep(const XMFLOAT3& origin, float fromHeading, float toHeading, float pitch, float reach,
                              const ShotWorld& world) {
    const std::vector<HitTarget> candidates = TargetsWithin(origin, reach, world);
    // With no target near, the rays are still cast when there is a level, since a blade can strike
    // a wall.
    if (candidates.empty() && !world.Collision) return std::nullopt;
    return SweepRays(origin, fromHeading, toHeading, pitch, reach, candidates, world);
}

bool MeleeTargetInReach(const MechState& mech, int bodyPoint, const WeaponDef& weapon, const ShotWorld& world) {
    const float half = SideOfBodyPoint(bodyPoint) * weapon.Arc * 0.5f;
    const XMFLOAT3 shoulder = ShoulderPoint(mech, bodyPoint);
    const std::vector<HitTarget> candidates = TargetsWithin(shoulder, weapon.Reach, world);
    if (candidates.empty()) return false;
    // The same path as the strike in SwingAngle, from plus half to minus half. A wall met earlier
    // in the swing than the target makes the answer false.
    const std::optional<Hit> hit = SweepRays(shoulder, mech.TorsoHeading + half, mech.TorsoHeading - half,
                                             mech.AimPitch, weapon.Reach, candidates, world);
    return hit && hit->TargetId >= 0;
}

bool ShieldCovers(const WeaponDef& shield, int bodyPoint, const Hit& hit, float torsoHeading) {
    using namespace MechSection;
    if (!shield.Is(WeaponKind::Shield) || hit.Section < 0 || hit.Section >= Count) return false;
    if (hit.Section == Legs && !shield.CoversLegs) return false;
    const float side = SideOfBodyPoint(bodyPoint);
    // Such a shield covers only the torso side and the arm where it is carried, not the other
    // sections.
    if (shield.SideOnly) {
        const bool covered = side > 0 ? hit.Section == RightTorso || hit.Section == RightArm
                                      : hit.Section == LeftTorso || hit.Section == LeftArm;
        if (!covered) return false;
    }

    // Where the hit came from, as seen from the torso.
    const XMFLOAT3& direction = hit.Direction;
    // The direction points the way the hit travels, so it is negated to find where it came from. A
    // hit from straight above or below has no bearing and counts as coming from the front.
    float bearing = 0;
    if (std::hypot(direction.x, direction.z) >= 0.00001f)
        bearing = Wrap180(std::atan2(-direction.x, -direction.z) * kDegreesPerRadian - torsoHeading);
    // With a BlockArc of 120, a BlockOffset of 20 and a side of 1, bearings from -40 to 80 are
    // covered; on the other side it is -80 to 40.
    return std::abs(Wrap180(bearing - side * shield.BlockOffset)) <= shield.BlockArc * 0.5f + 0.001f;
}

DamageResult ApplyMeleeHit(MechHealth& health, ShieldSet* shields, const Hit& hit, float damage, DamageType type,
                           float torsoHeading, const MechState* target, float fullDamage) {
    // Without shields, all of the damage goes through.
    float remaining = damage, absorbed = 0;
    if (shields) remaining = shields->AbsorbWithShields(hit, damage, type, torsoHeading, &health, &absorbed);

    DamageResult result;
    // When damage is only a part of fullDamage, the hatch is tested against the whole blow: 5 left
    // of 10, with a fullDamage of 40, counts as 20. The factor never lowers it. A killing hit
    // skips the damage to the section.
    if (target && remaining > 0 && !health.IsDestroyed() &&
        HatchKills(hit, remaining * std::max(1.0f, fullDamage / damage), type, *target)) {
        health.Destroyed = true;
        result.MechDestroyed = result.PilotKilled = true;
    } else {
        result = health.ApplyDamage(hit.Section, hit.Facing, remaining, type);
    }
    result.ShieldAbsorbed = absorbed;
    // If 10 of 40 get through, the share is 0.75. HitHeat uses it to scale the heat.
    result.ShieldShare = damage > 0 ? Limit(1.0f - remaining / damage, 0, 1) : 0;
    return result;
}

float HitHeat(const DamageResult& result, float damage, const WeaponDef& weapon) {
    const float through = 1.0f - result.ShieldShare;
    float heat = 0;
    if (result.ExtraHeat > 0 && through * damage > 0) {
        heat = result.ExtraHeat;
        // Extra heat follows the damage that got through, measured against a full hit and never
        // above it: 5 of a weapon's 20 bring a quarter.
        if (weapon.Damage > 0) heat *= std::min(1.0f, through * damage / weapon.Damage);
    }
    return weapon.Is(WeaponKind::Melee) ? heat + through * weapon.HitHeat : heat;
}

float KnockbackAmount(const WeaponDef& weapon, float targetMass) {
    if (!(weapon.Knockback > 0)) return 0;
    // A 50 tonne mech takes 1.5 times the written knockback. The factor stops at 2 from 37.5
    // tonnes down and at 0.25 from 300 up.
    return weapon.Knockback * Limit(kReferenceMass / std::max(1.0f, targetMass), 0.25f, 2);
}

void MechController::Knockback(const Hit& hit, const WeaponDef& weapon) {
    if (!weapon.Is(WeaponKind::Melee)) return;
    if (const float amount = KnockbackAmount(weapon, Class.Mass); amount > 0)
        Push(amount, hit.Direction.x, hit.Direction.z);
    if (weapon.HitStagger > 0) {
        Stagger(weapon.HitStagger);
        // Jolts add up to 10 degrees at most, so a second hit straight after the first adds only
        // 4.
        HitJolt = std::min(10.0f, HitJolt + 6.0f);
    }
}

float MechState::TorsoHeadingToward(float offset, float targetHeading) const {
    const float range = std::max(0.0f, Class.TorsoTwistRange);
    // With the legs at 0, an offset of 30 and a target at 100, the torso should face 70; a twist
    // range of 60 stops it at 60.
    return Wrap180(LegHeading + Limit(Wrap180(targetHeading - offset - LegHeading), -range, range));
}

std::optional<Hit> ShieldBash(const MechState& controller, float directionX, float directionZ, float extraReach,
                              const ShotWorld& world) {
    const float length = std::hypot(directionX, directionZ);
    // Without a direction there is nothing to divide by and no bash.
    if (length < 0.000001f) return std::nullopt;
    const GroundVector direction{directionX / length, directionZ / length};
    // Measured from the mech's centre, so its own radius is part of it. A negative extra reach
    // counts as none.
    const float reach = controller.Class.Radius() + 1.5f + std::max(0.0f, extraReach);

    std::optional<Hit> nearest;
    const float unit = controller.Class.Height / 12.0f;
    // Heights above the cockpit in twelfths of the mech's height. If none of these rays finds
    // anything, a wall included, the low fan follows; it gets no level, so it can only hit
    // targets.
    for (const float up : {0.6f, 1.6f, 2.6f}) {
        const std::optional<Hit> hit =
            BashFan(controller, direction, controller.CockpitHeight() + up * unit, reach, world.Collision, world);
        if (hit && (!nearest || hit->Distance < nearest->Distance)) nearest = hit;
    }
    // Tanks and wrecks stand lower than the shield.
    if (!nearest) nearest = BashFan(controller, direction, controller.CurrentHeight() * 0.12f, reach, nullptr, world);
    return nearest;
}

float BashDamage(const WeaponDef& shield, float closingSpeed, float ownMass, float targetMass) {
    if (!(shield.BashDamage > 0) || !(closingSpeed >= shield.BashMinSpeed)) return 0;
    // Speed and mass are limited separately, so the result lies between a quarter and three times
    // BashDamage. For 20 damage at 12 m/s with a BashRefSpeed of 10, 90 tonnes against 60 do 20 *
    // 1.2 * 1.5 = 36.
    return shield.BashDamage * Limit(closingSpeed / std::max(0.1f, shield.BashRefSpeed), 0.5f, 1.5f) *
           Limit(std::max(1.0f, ownMass) / std::max(1.0f, targetMass), 0.5f, 2);
}

WeaponDef BashWeapon(const WeaponDef& shield) {
    WeaponDef bash = shield;
    bash.Name += " bash";
    // Knockback ignores a weapon of another kind, so a plain shield would neither push nor
    // stagger.
    bash.Kind = WeaponKind::Melee;
    bash.DamageType = static_cast<int>(DamageType::Impact);
    bash.Damage = shield.BashDamage;
    bash.HeatPerShot = bash.HitHeat = 0;
    bash.Knockback = shield.BashKnockback;
    bash.HitStagger = shield.BashStaggerSeconds;
    bash.ShowBlade = false;
    return bash;
}
