/*
 * Works out what beams and blasts hit during one step, after the projectiles have been resolved.
 * Each beam is traced afresh from its muzzle, stops at the nearest thing found and deals a share
 * of its damage. Blasts queued by impacts, expiries and destroyed missiles are then resolved in
 * turn, hurting colliders by depth and missiles by distance. Both rely on m_Interceptable, whose
 * indexes stay valid because finished projectiles are removed after the blasts.
 */
#include "Gameplay/ProjectileSystem.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

// What burns and bursts: beams and blasts.

namespace Engine {

namespace {

constexpr float kStep = ProjectileSystem::kStepSeconds;

} // namespace

void ProjectileSystem::StepBeams() {
    std::erase_if(Beams, [this](Beam& beam) {
        // Traced before the time is checked, so a beam also does its damage in its last step, and
        // even a very short one gets one step.
        StepBeam(beam);
        beam.Remaining -= kStep;
        // The small margin keeps rounding in the repeated subtraction from giving the beam an
        // extra step.
        if (beam.Remaining > 1e-5f) return false;
        Events.push_back({.Kind = Event::Type::BeamEnded,
                          .Shot = beam.Shot,
                          .Shooter = beam.Shooter,
                          .Position = beam.End,
                          .Normal = beam.Normal,
                          .Id = beam.Id});
        return true;
    });
}

void ProjectileSystem::StepBeam(Beam& beam) {
    const ShotDef& shot = *beam.Shot;
    const MuzzleTransform muzzle = beam.Muzzle->GetTransform(beam.MuzzleIndex);
    beam.Start = muzzle.Position;
    beam.End = muzzle.Position + muzzle.Forward * shot.Range;
    beam.Normal = -muzzle.Forward;
    beam.HasHit = false;

    std::optional<QueryHit> nearest;
    if (World) {
        const auto accept = [this, &beam](ColliderId, const ColliderDesc& collider) {
            if (beam.Shooter && collider.Owner == beam.Shooter) return false;
            // ColliderFilter names what to pass through: true means the beam ignores this
            // collider. Cosmetic beams don't ask it.
            return beam.Cosmetic || !ColliderFilter || !ColliderFilter(beam.Shooter, collider);
        };
        nearest =
            World->RayCast(muzzle.Position, muzzle.Forward, shot.Range, {.LayerMask = QueryMask, .Accept = accept});
    }
    const auto keepNearer = [&](const std::optional<QueryHit>& hit) {
        // Written as a negated range test so that a NaN distance is turned away too.
        if (!hit || !(hit->Distance >= 0 && hit->Distance <= shot.Range)) return;
        if (!nearest || hit->Distance < nearest->Distance) nearest = hit;
    };
    if (WorldQuery && !beam.Cosmetic)
        keepNearer(WorldQuery(beam.Shooter, muzzle.Position, muzzle.Forward, shot.Range, 0));
    if (ExtraQuery)
        keepNearer(ExtraQuery({.Shot = &shot,
                               .Shooter = beam.Shooter,
                               .Id = beam.Id,
                               .Cosmetic = beam.Cosmetic,
                               .Start = muzzle.Position,
                               .Direction = muzzle.Forward,
                               .Length = shot.Range,
                               .Nearest = nearest ? nearest->Distance : shot.Range,
                               .Step = Statistics.Steps}));
    // Shortening the beam here means FindMissile below looks no farther than this hit, so a
    // missile it finds lies in front and takes the damage instead.
    if (nearest) beam.End = nearest->Point;
    if (beam.Cosmetic) return;

    // Spreads the shot's damage over the beam's life: one that lasts ten steps deals a tenth in
    // each. A beam shorter than a step deals the full amount once, not more.
    const float damage = shot.Damage * kStep / std::max(kStep, shot.BeamSeconds);
    // Projectiles.size() matches no index, so no missile is left out as the beam itself. The
    // missiles have already moved and are tested where they stand now.
    if (const auto missile = FindMissile(beam.Start, beam.End, 0, beam.Shooter, Projectiles.size(), false)) {
        beam.End = beam.Start + (beam.End - beam.Start) * missile->Fraction;
        DamageMissile(missile->Missile, damage, beam.End);
    } else if (nearest) {
        beam.HasHit = true;
        beam.Normal = nearest->Normal;
        AddHit({.Target = nearest->Owner,
                .Collider = nearest->Collider,
                .Surface = nearest->Layer,
                .UserData = nearest->UserData,
                .Feature = nearest->Feature,
                .Point = nearest->Point,
                .Normal = nearest->Normal,
                .Direction = muzzle.Forward,
                .Origin = muzzle.Position,
                .Damage = damage,
                .DamageType = shot.DamageType,
                .Impulse = shot.Impulse,
                .Source = beam.Shooter,
                .Shot = &shot});
    }
}

void ProjectileSystem::ResolveBlasts() {
    // A blast can set off missiles, whose own blasts join the list.
    for (std::size_t i = 0; i < m_Blasts.size(); ++i) ResolveBlast(QueuedBlast(m_Blasts[i]));
    m_Blasts.clear();
}

void ProjectileSystem::ResolveBlast(const QueuedBlast& blast) {
    constexpr std::uint8_t kBlastDamageType = 1;
    const ShotDef& shot = *blast.Shot;
    Events.push_back({.Kind = Event::Type::Blast,
                      .Shot = &shot,
                      .Shooter = blast.Shooter,
                      .Position = blast.Position,
                      .Normal = blast.Normal});
    const float radius = shot.BlastRadius;
    if (!(radius > 0) || !World) return;

    // Lifted a little off the surface, so that the cover rays below don't start in it.
    const XMFLOAT3 centre = blast.Position + blast.Normal * 0.05f;
    World->Overlap(CollisionShape::MakeSphere(radius), {.Position = centre}, m_Overlaps,
                   {.LayerMask = BlastMask, .Accept = BlastFilter});

    // Each target is hurt once, where the blast reaches it deepest.
    std::size_t targets = 0;
    // The kept targets are packed at the front of the same list. There are never more of them than
    // overlaps already visited, so no unread entry is overwritten. Colliders with one owner count
    // as one target: owners A, A, B leave two.
    for (const OverlapHit& overlap : m_Overlaps) {
        const auto end = m_Overlaps.begin() + static_cast<std::ptrdiff_t>(targets);
        const auto known = std::find_if(m_Overlaps.begin(), end, [&](const OverlapHit& other) {
            return overlap.Owner ? other.Owner == overlap.Owner : other.Collider == overlap.Collider;
        });
        if (known == end)
            m_Overlaps[targets++] = OverlapHit(overlap);
        else if (overlap.Depth > known->Depth)
            *known = OverlapHit(overlap);
    }

    for (std::size_t i = 0; i < targets; ++i) {
        const OverlapHit& overlap = m_Overlaps[i];
        const XMFLOAT3 offset = overlap.Point - centre;
        const float distance = Length(offset);
        // The ray stops 0.02 short so that the target's own surface doesn't count as cover.
        // Targets nearer than 0.05 are hit without a check.
        if (distance >= 0.05f &&
            World->RayCast(centre, offset, distance - 0.02f, {.LayerMask = BlastOcclusionMask, .Accept = {}}))
            continue;
        // Full strength at a depth of the whole radius, none at the rim when the falloff is
        // positive. With radius 4, depth 2 and falloff 2 the factor is 0.5 squared, 0.25.
        const float factor = std::pow(std::clamp(overlap.Depth, 0.0f, radius) / radius, shot.BlastFalloff);
        AddHit({.Target = overlap.Owner,
                .Collider = overlap.Collider,
                .Surface = overlap.Layer,
                .UserData = overlap.UserData,
                .Feature = overlap.Feature,
                .Point = overlap.Point,
                .Normal = overlap.Normal,
                .Direction = NormalizeOr(offset, {0, -1, 0}),
                .Origin = centre,
                .Radius = radius,
                .Damage = shot.BlastDamage * factor,
                .DamageType = kBlastDamageType,
                .Splash = true,
                .Impulse = shot.BlastImpulse * factor,
                .Source = blast.Shooter,
                .Shot = &shot});
    }

    for (const std::size_t index : m_Interceptable) {
        const Projectile& missile = Projectiles[index];
        const float distance = Length(missile.Position - centre);
        // Leaving out distances from the radius up also keeps the base of the power below
        // positive. At distance 1 of radius 4 it is 0.75.
        if (missile.Finished || distance >= radius) continue;
        DamageMissile(index, shot.BlastDamage * std::pow(1.0f - distance / radius, shot.BlastFalloff), centre);
    }
}

} // namespace Engine
