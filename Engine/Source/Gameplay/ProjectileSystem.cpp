/*
 * Runs projectiles in fixed steps, from spawning to impact, expiry or interception. A step first
 * finds targets and lists the missiles that can be shot down, then moves the projectiles in
 * parallel, where each job writes just its own. After that, one thread resolves them in list
 * order, then the beams, then the blasts, because these change shared lists and hurt other
 * projectiles. Finished projectiles stay in the list until the end of the step, so that indexes
 * hold throughout. What happened is left in Events and Hits.
 */
#include "Gameplay/ProjectileSystem.h"

#include "Core/ParallelFor.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

namespace Engine {

namespace {

constexpr float kStep = ProjectileSystem::kStepSeconds;
constexpr float kOwnBodySeconds = 0.25f; ///< So long a shot passes through its shooter.
// A projectile that falls below this expires, even a lobbed one, which has no range limit.
constexpr float kLowestHeight = -2000.0f;
constexpr int kProjectilesPerJob = 32;
// Stands in for the direction of a projectile that has no velocity.
constexpr XMFLOAT3 kForward{0, 0, 1};

bool IsFinite(const XMFLOAT3& v) {
    return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z);
}

// Gives a generous time limit to shots that don't set one, so that range or impact normally ends
// them first.
float EstimateLifetime(const ShotDef& shot) {
    switch (shot.Kind) {
    case ShotKind::Beam:
        return shot.BeamSeconds;
    case ShotKind::Missile:
        // Flight time at top speed, plus the guided time and a margin: range 1000 at 200 with 4
        // seconds of guidance gives 5 + 4 + 5 = 14 seconds.
        return shot.Range / std::max(1.0f, shot.MaxSpeed > 0 ? shot.MaxSpeed : shot.Speed) + shot.GuidanceSeconds + 5;
    case ShotKind::Lobbed:
        // The time a shot fired straight up needs to fall back, plus 2 seconds: speed 49.05 at
        // normal gravity gives 10 + 2 = 12. The lower bound on gravity avoids dividing by zero,
        // and the cap holds for nearly weightless shots.
        return std::min(120.0f, 2 * shot.Speed / std::max(0.1f, shot.GravityScale * 9.81f)) + 2;
    case ShotKind::Shell:
        break;
    }
    // Range 300 at speed 100 takes 3 seconds, which gives 3 * 1.5 + 0.5 = 5.
    return shot.Range / std::max(1.0f, shot.Speed) * 1.5f + 0.5f;
}

/// Turns a unit direction towards another by at most so many radians.
XMFLOAT3 TurnTowards(const XMFLOAT3& from, const XMFLOAT3& to, float limit) {
    // Rounding can push the dot product of two unit vectors just past 1, where acos would give
    // NaN.
    const float angle = std::acos(std::clamp(Dot(from, to), -1.0f, 1.0f));
    if (angle <= limit) return to;
    // Opposite directions have no cross product to turn about, so an axis is chosen that isn't
    // close to parallel with the current direction.
    const XMFLOAT3 fallback = std::fabs(from.y) > 0.9f ? XMFLOAT3{1, 0, 0} : XMFLOAT3{0, 1, 0};
    const XMFLOAT3 axis = NormalizeOr(Cross(from, to), fallback);
    // Rodrigues' rotation by the limit. The last term matters for the fallback axis, which need
    // not be at right angles to the direction.
    return from * std::cos(limit) + Cross(axis, from) * std::sin(limit) +
           axis * (Dot(axis, from) * (1 - std::cos(limit)));
}

/// When a point that moves from `start` by `motion` first touches a sphere round the origin: 0..1, or 2 for never.
float FirstTouch(const XMFLOAT3& start, const XMFLOAT3& motion, float radius) {
    // Solves a*t*t + 2*b*t + c = 0 for the earlier root. From z = -10 with motion 20 and radius 2:
    // c = 96, a = 400, b = -200, the discriminant is 1600 and t = (200 - 40) / 400 = 0.4, at z =
    // -2.
    const float c = LengthSquared(start) - radius * radius;
    if (c <= 0) return 0;
    const float a = LengthSquared(motion), b = Dot(start, motion);
    const float discriminant = b * b - a * c;
    // No motion, moving away, or a line that passes the sphere by. The discriminant must be
    // checked before its root is taken.
    if (!(a > 0) || b >= 0 || discriminant < 0) return 2;
    const float fraction = (-b - std::sqrt(discriminant)) / a;
    return fraction <= 1 ? std::max(0.0f, fraction) : 2.0f;
}

} // namespace

ProjectileSystem::ProjectileSystem() {
    Projectiles.reserve(MaxProjectiles);
    m_Interceptable.reserve(64);
    Beams.reserve(64);
    m_Blasts.reserve(64);
    Events.reserve(1024);
    Hits.reserve(256);
    m_Overlaps.reserve(256);
}

std::uint32_t ProjectileSystem::NextId() {
    const std::uint32_t id = m_NextId++;
    // Skips 0 when the counter wraps, because the spawn functions return 0 for a refused shot.
    if (m_NextId == 0) m_NextId = 1;
    return id;
}

std::uint32_t ProjectileSystem::SpawnProjectile(const SpawnRequest& request) {
    const ShotDef* shot = request.Shot;
    if (!shot || shot->Kind == ShotKind::Beam || Projectiles.size() >= MaxProjectiles) {
        ++Statistics.Refused;
        return 0;
    }
    Projectile& projectile = Projectiles.emplace_back();
    projectile.Position = projectile.PreviousPosition = projectile.SegmentStart = request.Position;
    projectile.Velocity = request.Velocity;
    projectile.TargetPosition = request.TargetPosition.value_or(XMFLOAT3{});
    projectile.HasTargetPosition = request.TargetPosition.has_value();
    // Kept as a pointer and read in each step, so the definition must outlive the projectile.
    projectile.Shot = shot;
    projectile.Shooter = request.Shooter;
    projectile.Target = request.Target;
    projectile.Lifetime = shot->Lifetime > 0 ? shot->Lifetime : EstimateLifetime(*shot);
    projectile.HitPoints = shot->HitPoints;
    projectile.Id = NextId();
    projectile.Guided = shot->Kind == ShotKind::Missile;
    projectile.Cosmetic = request.Cosmetic;

    ++Statistics.Spawned;
    Statistics.PeakProjectiles = std::max(Statistics.PeakProjectiles, static_cast<std::uint32_t>(Projectiles.size()));
    Events.push_back({.Kind = Event::Type::Fired,
                      .Shot = shot,
                      .Shooter = request.Shooter,
                      .Position = request.Position,
                      .Direction = NormalizeOr(request.Velocity, kForward),
                      .Id = projectile.Id});
    return projectile.Id;
}

std::uint32_t ProjectileSystem::SpawnBeam(const ShotDef* shot, const MuzzleSource* muzzle, std::uint32_t muzzleIndex,
                                          Entity shooter, bool cosmetic) {
    if (!shot || !muzzle) return 0;
    const MuzzleTransform transform = muzzle->GetTransform(muzzleIndex);
    const std::uint32_t id = NextId();
    // The muzzle is kept as a pointer and asked for its transform in each step. Before a muzzle
    // source goes away, its beams must be ended with StopBeams.
    Beams.push_back({.Shot = shot,
                     .Muzzle = muzzle,
                     .MuzzleIndex = muzzleIndex,
                     .Id = id,
                     .Shooter = shooter,
                     .Remaining = shot->BeamSeconds,
                     .Start = transform.Position,
                     .End = transform.Position + transform.Forward * shot->Range,
                     .Normal = -transform.Forward,
                     .Cosmetic = cosmetic});
    for (const Event::Type kind : {Event::Type::Fired, Event::Type::BeamStarted})
        Events.push_back({.Kind = kind,
                          .Shot = shot,
                          .Shooter = shooter,
                          .Position = transform.Position,
                          .Direction = transform.Forward,
                          .Id = id});
    return id;
}

void ProjectileSystem::StopBeams(const MuzzleSource* muzzle) {
    std::erase_if(Beams, [&](const Beam& beam) {
        if (beam.Muzzle != muzzle) return false;
        Events.push_back({.Kind = Event::Type::BeamEnded,
                          .Shot = beam.Shot,
                          .Shooter = beam.Shooter,
                          .Position = beam.End,
                          .Id = beam.Id});
        return true;
    });
}

std::optional<ProjectileSystem::ProjectileState> ProjectileSystem::GetProjectile(std::uint32_t id) const {
    // Ids grow along the list until they wrap, and the newest are asked for most.
    for (auto p = Projectiles.rbegin(); p != Projectiles.rend(); ++p) {
        if (p->Id != id) continue;
        // A finished projectile counts as gone although it is still in the list until the step
        // ends.
        if (p->Finished) break;
        const bool steering = p->Guided && p->Age < p->Shot->GuidanceSeconds;
        return ProjectileState{p->Id,     p->Shot, p->Position, p->Velocity, p->Shooter,
                               p->Target, p->Age,  p->Guided,   steering,    p->Cosmetic};
    }
    return {};
}

// Ids and statistics run on, so an id from before doesn't soon name a new projectile. Step
// rebuilds m_Interceptable itself.
void ProjectileSystem::Clear() {
    Projectiles.clear();
    Beams.clear();
    Events.clear();
    Hits.clear();
    m_Blasts.clear();
    Accumulator = 0;
}

void ProjectileSystem::Step() {
    // Called before the indexes are gathered, so a shot spawned by the hook moves in this same
    // step. It is given the time still left over after this step.
    if (StepHook) StepHook(Statistics.Steps, std::max(0.0f, Accumulator - kStep));
    ++Statistics.Steps;

    m_Interceptable.clear();
    for (std::size_t i = 0; i < Projectiles.size(); ++i) {
        Projectile& projectile = Projectiles[i];
        if (!projectile.Guided || projectile.Finished) continue;
        if (!projectile.Cosmetic) m_Interceptable.push_back(i);
        if (!projectile.Target || !TargetLocator) continue;
        // Without an answer the last known position stays, and the missile keeps steering for it.
        if (const auto position = TargetLocator(projectile.Target)) {
            projectile.TargetPosition = *position;
            projectile.HasTargetPosition = true;
        }
    }

    // MoveProjectile records a hit but doesn't act on it, so the order in which jobs finish
    // doesn't change the order of events. ColliderFilter is called from these jobs and must bear
    // parallel calls.
    ParallelFor("Projectiles", static_cast<int>(Projectiles.size()), kProjectilesPerJob, [this](int first, int end) {
        for (int i = first; i < end; ++i) MoveProjectile(Projectiles[static_cast<std::size_t>(i)]);
    });

    // A missile shot down by an earlier projectile is skipped here when its turn comes.
    for (std::size_t i = 0; i < Projectiles.size(); ++i)
        if (!Projectiles[i].Finished) ResolveProjectile(i);
    // Beams come after the projectiles and before the blasts, so that blasts from missiles they
    // destroy are resolved in this step.
    StepBeams();
    ResolveBlasts();
    std::erase_if(Projectiles, [](const Projectile& projectile) { return projectile.Finished; });
}

void ProjectileSystem::MoveProjectile(Projectile& projectile) const {
    projectile.PreviousPosition = projectile.SegmentStart = projectile.Position;
    projectile.HasHit = false;
    if (projectile.Finished) return;

    const ShotDef& shot = *projectile.Shot;
    XMFLOAT3 position = projectile.Position;
    // Guided flight ignores gravity. Once the guidance time is over, a missile flies on like any
    // other shot, under its gravity scale.
    if (projectile.Guided && projectile.Age < shot.GuidanceSeconds) {
        const float limit = shot.MaxSpeed > 0 ? shot.MaxSpeed : shot.Speed;
        const float speed = std::min(limit, Length(projectile.Velocity) + shot.Acceleration * kStep);
        XMFLOAT3 direction = NormalizeOr(projectile.Velocity, kForward);
        if (projectile.HasTargetPosition) {
            const XMFLOAT3 wanted = NormalizeOr(projectile.TargetPosition - position, direction);
            // The turn rate is per second, so a step allows just its share of it.
            direction = TurnTowards(direction, wanted, DirectX::XMConvertToRadians(shot.TurnRateDegrees) * kStep);
        }
        projectile.Velocity = direction * speed;
        position += projectile.Velocity * kStep;
    } else {
        const float gravity = Gravity * shot.GravityScale;
        // Position is worked out from the old velocity, which makes the fall exact under constant
        // gravity. Lowering the velocity first would make the drop in a step three times as large:
        // 1.5 instead of 0.5 times gravity times the step squared.
        position += projectile.Velocity * kStep;
        position.y -= 0.5f * gravity * kStep * kStep;
        projectile.Velocity.y -= gravity * kStep;
    }

    const XMFLOAT3 motion = position - projectile.Position;
    const float length = Length(motion);
    if (World && length > 1e-6f) {
        const auto accept = [this, &projectile](ColliderId, const ColliderDesc& collider) {
            const bool own = projectile.Shooter && collider.Owner == projectile.Shooter;
            if (own && projectile.Age < kOwnBodySeconds) return false;
            // True from ColliderFilter means this collider is passed through.
            return projectile.Cosmetic || !ColliderFilter || !ColliderFilter(projectile.Shooter, collider);
        };
        const QueryFilter filter{.LayerMask = QueryMask, .Accept = accept};
        // Shots with a radius sweep a sphere along the motion; the rest use a ray.
        const auto hit = shot.Radius > 0 ? World->ShapeCast(CollisionShape::MakeSphere(shot.Radius),
                                                            {.Position = projectile.Position}, motion, length, filter)
                                         : World->RayCast(projectile.Position, motion, length, filter);
        if (hit) {
            projectile.HasHit = true;
            projectile.Hit = *hit;
        }
    }
    // Moved the whole way even after a hit; ResolveProjectile pulls the projectile back to the
    // point of contact.
    projectile.Position = position;
    projectile.Age += kStep;
    projectile.Travelled += length;
}

// Adds what the two callbacks find to the hit from MoveProjectile and keeps the nearest. At equal
// distance the earlier one stays. ResolveProjectile calls this after the jobs, one projectile at a
// time.
void ProjectileSystem::QueryOutsideWorld(Projectile& projectile, const XMFLOAT3& direction, float length) const {
    const auto keepNearer = [&](const std::optional<QueryHit>& hit) {
        if (!hit || !(hit->Distance >= 0 && hit->Distance <= length)) return;
        if (projectile.HasHit && hit->Distance >= projectile.Hit.Distance) return;
        projectile.HasHit = true;
        projectile.Hit = *hit;
    };
    const float radius = projectile.Shot->Radius;
    if (WorldQuery && !projectile.Cosmetic)
        keepNearer(WorldQuery(projectile.Shooter, projectile.SegmentStart, direction, length, radius));
    if (ExtraQuery)
        keepNearer(ExtraQuery({.Shot = projectile.Shot,
                               .Shooter = projectile.Shooter,
                               .Id = projectile.Id,
                               .Cosmetic = projectile.Cosmetic,
                               .Start = projectile.SegmentStart,
                               .Direction = direction,
                               .Length = length,
                               .Radius = radius,
                               .Nearest = projectile.HasHit ? projectile.Hit.Distance : length,
                               .Step = Statistics.Steps}));
}

void ProjectileSystem::ResolveProjectile(std::size_t index) {
    Projectile& projectile = Projectiles[index];
    const ShotDef& shot = *projectile.Shot;
    const XMFLOAT3 motion = projectile.Position - projectile.SegmentStart;
    const float length = Length(motion);
    const XMFLOAT3 direction = NormalizeOr(motion, NormalizeOr(projectile.Velocity, kForward));
    QueryOutsideWorld(projectile, direction, length);

    // Lobbed shots have no range limit, as Travelled counts the length of the arc. NaN fails the
    // other comparisons, so a broken position needs its own test.
    const bool expired = projectile.Age >= projectile.Lifetime ||
                         (shot.Kind != ShotKind::Lobbed && projectile.Travelled >= shot.Range) ||
                         !IsFinite(projectile.Position) || projectile.Position.y < kLowestHeight;
    // Cosmetic projectiles stop at what they hit but cause no damage, blast or further event.
    if (projectile.Cosmetic) {
        if (projectile.HasHit) projectile.Position = projectile.Hit.Point;
        projectile.Finished = projectile.HasHit || expired;
        return;
    }

    Event event{.Shot = &shot, .Shooter = projectile.Shooter, .Direction = direction, .Id = projectile.Id};
    // Puts the hit on the same 0..1 scale as FindMissile: distance 3 of a motion of 12 is 0.25, so
    // a missile touched at 0.2 comes first. With no hit, 2 lies beyond any fraction FindMissile
    // returns.
    const float hitFraction = projectile.HasHit ? (length > 0 ? projectile.Hit.Distance / length : 0.0f) : 2.0f;
    const auto missile =
        FindMissile(projectile.SegmentStart, projectile.Position, shot.Radius, projectile.Shooter, index, true);
    if (missile && missile->Fraction <= hitFraction) {
        projectile.Position = projectile.SegmentStart + motion * missile->Fraction;
        projectile.Finished = true;
        ++Statistics.Impacts;
        event.Kind = Event::Type::Impact;
        event.Position = projectile.Position;
        event.Normal = -direction;
        event.Surface = kProjectileSurface;
        Events.push_back(event);
        // Called after the impact is listed, so that the missile's destruction follows it in
        // Events.
        DamageMissile(missile->Missile, shot.Damage, projectile.Position);
        if (shot.BlastRadius > 0) m_Blasts.push_back({&shot, projectile.Position, -direction, projectile.Shooter});
    } else if (projectile.HasHit) {
        const QueryHit& hit = projectile.Hit;
        projectile.Position = hit.Point;
        projectile.Finished = true;
        ++Statistics.Impacts;
        event.Kind = Event::Type::Impact;
        event.Position = hit.Point;
        event.Normal = hit.Normal;
        event.HitEntity = hit.Owner;
        event.Surface = hit.Layer;
        Events.push_back(event);
        AddHit({.Target = hit.Owner,
                .Collider = hit.Collider,
                .Surface = hit.Layer,
                .UserData = hit.UserData,
                .Feature = hit.Feature,
                .Point = hit.Point,
                .Normal = hit.Normal,
                .Direction = projectile.Velocity,
                .Origin = hit.Point - direction * hit.Distance,
                .Damage = shot.Damage,
                .DamageType = shot.DamageType,
                .Impulse = shot.Impulse,
                .Source = projectile.Shooter,
                .Shot = &shot,
                .Projectile = projectile.Id});
        // The blast comes on top of the direct hit, so the same target can receive a second,
        // splash hit.
        if (shot.BlastRadius > 0) m_Blasts.push_back({&shot, hit.Point, hit.Normal, projectile.Shooter});
    } else if (expired) {
        projectile.Finished = true;
        event.Kind = Event::Type::Expired;
        event.Position = projectile.Position;
        Events.push_back(event);
        // Without a surface the blast faces up. A position that isn't finite must not reach the
        // queries in ResolveBlast.
        if (shot.BlastOnExpiry && shot.BlastRadius > 0 && IsFinite(projectile.Position))
            m_Blasts.push_back({&shot, projectile.Position, {0, 1, 0}, projectile.Shooter});
    }
}

void ProjectileSystem::AddHit(const ProjectileHit& hit) {
    Hits.push_back(hit);
    // The receiver is called in the middle of a step, while projectiles and blasts are still being
    // resolved.
    if (HitReceiver) HitReceiver->ReceiveHit(hit);
}

std::optional<ProjectileSystem::Contact> ProjectileSystem::FindMissile(const XMFLOAT3& start, const XMFLOAT3& end,
                                                                       float radius, Entity shooter, std::size_t self,
                                                                       bool moving) const {
    Contact nearest;
    for (const std::size_t index : m_Interceptable) {
        const Projectile& missile = Projectiles[index];
        // A shooter's shots don't intercept its own missiles; without a shooter this exemption
        // doesn't apply.
        if (index == self || missile.Finished || (shooter && missile.Shooter == shooter)) continue;
        const XMFLOAT3 missileStart = moving ? missile.SegmentStart : missile.Position;
        // Treats the missile as standing still and gives its motion to the shot, so the two can't
        // pass through each other within a step. A shot from 0 to 10 and a missile from 12 to 4
        // close by 18; with radii adding up to 3 they touch at 9 / 18 = 0.5. When `moving` is
        // false the missile's own motion is zero.
        const XMFLOAT3 relativeMotion = (end - start) - (missile.Position - missileStart);
        const float fraction = FirstTouch(start - missileStart, relativeMotion, radius + missile.Shot->InterceptRadius);
        if (fraction <= 1 && fraction < nearest.Fraction) nearest = {index, fraction};
    }
    if (nearest.Fraction > 1) return {};
    return nearest;
}

void ProjectileSystem::DamageMissile(std::size_t index, float damage, const XMFLOAT3& contact) {
    Projectile& missile = Projectiles[index];
    missile.HitPoints -= damage;
    // Damage after the end still lowers the hit points, but the event, the count and the blast
    // come once.
    if (missile.HitPoints > 0 || missile.Finished) return;
    missile.Finished = true;
    ++Statistics.MissilesDestroyed;
    const XMFLOAT3 direction = NormalizeOr(missile.Velocity, kForward);
    Events.push_back({.Kind = Event::Type::MissileDestroyed,
                      .Shot = missile.Shot,
                      .Shooter = missile.Shooter,
                      .Position = missile.Position,
                      .Normal = NormalizeOr(missile.Position - contact, direction),
                      .Direction = direction,
                      .Id = missile.Id});
    // Joins the list that ResolveBlasts is perhaps working through, which picks it up in the same
    // step.
    if (missile.Shot->BlastRadius > 0) m_Blasts.push_back({missile.Shot, missile.Position, {0, 1, 0}, missile.Shooter});
}

} // namespace Engine
