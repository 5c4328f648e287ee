/*
 * Flies the shells and beams of one weapon set through the engine's projectile system and tells
 * the game what they hit. Launch describes a shot by its mount and power and fires it; Step
 * gathers the targets, advances time in fixed steps and turns each engine hit into impacts, damage
 * calls and blasts. A target is met either through its hitboxes in the collision world or through
 * casts against its section boxes, not both. Shots and muzzles are referred to by address, so
 * their containers must not move them. Reset has to size the muzzles and states before a mount is
 * aimed or launched.
 */
#include "Combat/WeaponFlight.h"

#include "Combat/Shell.h"

#include "Mech/MechMath.h"
#include "Mech/WorldCast.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <chrono>
#include <cmath>

using DirectX::XMFLOAT3;
using Engine::operator-;
using Engine::operator+;
using Engine::operator*;

namespace {

constexpr std::uint32_t kShotLayers =
    1u << Engine::kLayerWorld | 1u << Engine::kLayerProps | 1u << Engine::kLayerHitboxes;
constexpr float kLongestChunk = 1.0f / 15;
// Limits the work of a slow frame: whole steps that a chunk can't fit in are dropped, so shots
// then fly slower than real time.
constexpr int kStepsPerChunk = 4;
constexpr float kLongestFrame = 1; ///< Seconds; what a longer frame would add is dropped.

/// The engine counts explosive before energy damage.
std::uint8_t EngineDamageType(int type) {
    return type == 1 ? 2 : type == 2 ? 1 : 0;
}

/// A file may ask for a beam without an end; queries can't.
float BeamRange(const WeaponDef& weapon) {
    return std::min(weapon.Range, 100'000.0f);
}

} // namespace

WeaponSystem::Flight::Flight(WeaponSystem& owner) : m_Owner(&owner) {
    Gravity = 1; // Each shot carries its weapon's own.
    QueryMask = kShotLayers;
    // Hitboxes count only when they belong to a target of the frame: the shooter's own never do.
    ColliderFilter = [this](Engine::Entity, const Engine::ColliderDesc& collider) {
        // True means that the collider is passed over. Anything on another layer gives false and
        // still stops shots.
        return collider.Layer == Engine::kLayerHitboxes &&
               std::ranges::find(m_HitboxEntities, collider.Owner) == m_HitboxEntities.end();
    };
    // The callbacks capture this object's address, so it has to stay where it was built. The owner
    // is read through m_Owner at each call, so SetOwner takes effect for them too.
    ExtraQuery = [this](const SegmentQuery& segment) { return QueryOutsideWorld(segment); };
    Spread = [this](const Engine::SpreadContext& context) {
        const WeaponMount* mount = FindMount(context.Shot);
        return mount ? m_Owner->Spread(*mount) : 0.0f;
    };
}

void WeaponSystem::Flight::Reset(std::size_t mounts) {
    // Shots in flight point into m_Shots and beams to their muzzles, so they go before the things
    // they point to.
    Clear();
    m_Shots.clear();
    m_Muzzles.clear();
    m_Muzzles.resize(mounts);
    // The states hold pointers to shots as well, and those have just been cleared.
    m_States.clear();
    m_States.resize(mounts);
}

void WeaponSystem::Flight::Reseed(int seed) {
    for (std::size_t i = 0; i < m_States.size(); ++i) {
        // Neighbouring mounts get different numbers: seed 2 gives 15839 for mount 0 and 15840 for
        // mount 1. The arithmetic is unsigned, so large or negative seeds wrap round without
        // overflowing, and a result of 0 is replaced by 1.
        const std::uint32_t rng = static_cast<std::uint32_t>(seed) * 7919u + static_cast<std::uint32_t>(i) + 1;
        m_States[i] = {.Rng = rng == 0 ? 1 : rng};
    }
}

void WeaponSystem::Flight::AimMuzzle(std::size_t mount, const XMFLOAT3& position, const XMFLOAT3& forward) {
    m_Muzzles[mount].Transform = {position, forward, {0, 1, 0}};
}

// ---- Launching -----------------------------------------------------------------------------------------------------

const WeaponSystem::Flight::TaggedShot& WeaponSystem::Flight::DescribeShot(std::size_t mount, float damageScale) {
    // The scales are compared exactly, so each distinct power of a mount gets an entry of its own,
    // which stays until Reset.
    auto shot = std::ranges::find_if(
        m_Shots, [&](const TaggedShot& s) { return s.Mount == mount && s.DamageScale == damageScale; });
    // Inserting at the end of a deque leaves references to its elements valid, so shots already in
    // flight keep their description. A vector could move them.
    if (shot == m_Shots.end()) shot = m_Shots.insert(m_Shots.end(), TaggedShot{});

    const WeaponDef& weapon = m_Owner->Mounts[mount].Def;
    const Engine::ShotKind kind = weapon.Burns() ? Engine::ShotKind::Beam : Engine::ShotKind::Shell;
    // An entry found again is filled in anew as well. If the mount's weapon has changed, shots
    // still in flight with this entry see the new values.
    shot->Mount = mount;
    shot->DamageScale = damageScale;
    shot->Name = weapon.Name;
    shot->Kind = kind;
    shot->DamageType = EngineDamageType(weapon.DamageType);
    shot->Damage = damageScale * weapon.Damage;
    shot->Rate = 1'000'000; // The mount keeps the time between shots.
    shot->Range = kind == Engine::ShotKind::Beam ? BeamRange(weapon) : FlightPath(weapon);
    shot->Speed = weapon.ShellSpeed;
    shot->GravityScale = weapon.Gravity;
    shot->Lifetime = kShellLifetime;
    shot->BeamSeconds = weapon.BeamSeconds;
    return *shot;
}

const WeaponSystem::Flight::TaggedShot* WeaponSystem::Flight::FindTag(const Engine::ShotDef* shot) const {
    // Compares addresses without reading through the pointer, so a null or unknown shot simply
    // isn't found.
    const auto found = std::ranges::find_if(m_Shots, [shot](const TaggedShot& s) { return &s == shot; });
    return found == m_Shots.end() ? nullptr : &*found;
}

const WeaponMount* WeaponSystem::Flight::FindMount(const Engine::ShotDef* shot) const {
    const TaggedShot* tag = FindTag(shot);
    // The owner may have fewer mounts now than when the shot was fired, so the index is checked at
    // each lookup.
    return tag && tag->Mount < m_Owner->Mounts.size() ? &m_Owner->Mounts[tag->Mount] : nullptr;
}

void WeaponSystem::Flight::Launch(std::size_t mount, float damageScale) {
    Engine::FireState& state = m_States[mount];
    state.Shot = &DescribeShot(mount, damageScale);
    state.Cooldown = 0; // The mount's own cooldown decided already.
    state.Rounds = -1;
    // Events collects over all launches until Step clears it, so only those from here on belong to
    // this shot.
    const std::size_t firstEvent = Events.size();
    Engine::TryFire(state, *this, {.Muzzles = &m_Muzzles[mount]});
    for (std::size_t i = firstEvent; i < Events.size(); ++i) {
        if (Events[i].Kind != Event::Type::Fired) continue;
        // Only an event whose id leads to a projectile is told to the owner as a shell.
        if (const auto shell = GetProjectile(Events[i].Id))
            m_Owner->Shots.push_back(
                {shell->Position, shell->Velocity, static_cast<int>(mount), damageScale, shell->Id});
    }
}

// ---- What shots can meet ------------------------------------------------------------------------------------------

void WeaponSystem::Flight::RefreshTargets(const ShotWorld& world) {
    m_BoxTargets.clear();
    m_TargetSpheres.clear();
    m_HitboxEntities.clear();
    for (const HitTarget& target : world.Targets) {
        if (target.Id == world.OwnId) continue;
        // The engine tests these hitboxes itself. Listing the target's boxes too would let one
        // shot meet it by both ways.
        if (world.Collision && target.HasHitboxes() && target.Hitboxes->World == world.Collision) {
            m_HitboxEntities.push_back(target.Hitboxes->Owner);
            continue;
        }
        Sphere sphere;
        const auto boxes = target.SectionBoxes();
        for (const SectionBox& box : boxes) sphere.Centre = sphere.Centre + box.Centre;
        if (!boxes.empty()) sphere.Centre = sphere.Centre * (1.0f / static_cast<float>(boxes.size()));
        // Each box is enclosed by its half diagonal around its own centre. Half extents of (1, 2,
        // 2) give 3; with the box 4 m from the common centre, the radius must reach 7.
        for (const SectionBox& box : boxes)
            sphere.Radius =
                std::max(sphere.Radius, Engine::Length(box.HalfExtents) + Engine::Length(box.Centre - sphere.Centre));
        // Skinned hitboxes may stand off the boxes by a little.
        sphere.Radius += 0.01f + (target.Hitboxes ? 6.0f : 0.0f);
        // Both lists grow together, since QueryOutsideWorld pairs them by index.
        m_BoxTargets.push_back(target);
        m_TargetSpheres.push_back(sphere);
    }
}

std::optional<Engine::QueryHit> WeaponSystem::Flight::QueryOutsideWorld(const SegmentQuery& segment) {
    // The world is set only while Step runs; a query at any other time finds nothing here.
    if (!m_World) return std::nullopt;
    const XMFLOAT3 &origin = segment.Start, &direction = segment.Direction;
    const float distance = segment.Length;
    m_Candidates.clear();
    for (std::size_t i = 0; i < m_BoxTargets.size(); ++i) {
        const Sphere& sphere = m_TargetSpheres[i];
        const XMFLOAT3 offset = sphere.Centre - origin;
        // The vector from the segment's nearest point to the sphere's centre. From the origin
        // along +z for 10 m, a centre at (3, 0, 14) is limited to 10, which leaves (3, 0, 4) with
        // length 5. Spheres with a radius under 5 are skipped before the costlier cast.
        const XMFLOAT3 apart = offset - direction * Limit(Engine::Dot(offset, direction), 0, distance);
        if (Engine::LengthSquared(apart) <= sphere.Radius * sphere.Radius) m_Candidates.push_back(m_BoxTargets[i]);
    }
    std::optional<Hit> hit;
    // No collision world is passed, because the engine tests the level itself.
    if (!m_Candidates.empty()) hit = CastRay(origin, direction, distance, nullptr, m_Candidates, m_World->OwnId);
    // Beams stop at the level's own ground; shells fall through gaps in it down to height 0.
    if (segment.Shot->Kind != Engine::ShotKind::Beam)
        if (const auto ground = HitGround(origin, direction, distance);
            ground && (!hit || ground->Distance < hit->Distance))
            hit = ground;
    if (!hit) return std::nullopt;

    // The engine's answer has no room for section and facing, so the full hit is kept and its
    // index travels along as UserData. ToHit reads it back, which works until the next Step
    // empties the list.
    m_FrameHits.push_back(*hit);
    Engine::QueryHit answer;
    answer.Layer = hit->TargetId >= 0 ? Engine::kLayerHitboxes : Engine::kLayerWorld;
    answer.UserData = m_FrameHits.size() - 1;
    answer.Point = hit->Point;
    answer.Normal = hit->Normal;
    answer.Distance = hit->Distance;
    return answer;
}

// ---- Flying --------------------------------------------------------------------------------------------------------

void WeaponSystem::Flight::Step(float dt, const ShotWorld& world) {
    const auto start = std::chrono::steady_clock::now();
    m_World = &world;
    World = world.Collision;
    m_FrameHits.clear();
    m_BeamImpacts.clear();
    RefreshTargets(world);

    // A dt that is infinite or not a number counts as 0, and a negative one never enters the loop.
    float left = std::isfinite(dt) ? std::min(dt, kLongestFrame) : 0.0f;
    while (left > 0) {
        const float chunk = std::min(left, kLongestChunk);
        left -= chunk;
        // Time short of a whole step stays here for the next chunk or frame, and Describe uses it
        // to place shells between steps.
        Accumulator += chunk;
        int steps = 0;
        for (; Accumulator >= kStepSeconds && steps < kStepsPerChunk; ++steps) {
            StepOnce(world);
            Accumulator -= kStepSeconds;
        }
        // When the cap left whole steps over, they are dropped but the fraction is kept, so the
        // share in Describe stays below 1.
        if (steps == kStepsPerChunk && Accumulator >= kStepSeconds) Accumulator = std::fmod(Accumulator, kStepSeconds);
    }
    Events.clear();
    m_World = nullptr;

    LastMilliseconds = std::chrono::duration<float, std::milli>(std::chrono::steady_clock::now() - start).count();
    // Each frame moves the average by a twentieth of the difference: from 1 ms, a frame of 3 ms
    // leads to 1.1.
    AverageMilliseconds += 0.05f * (LastMilliseconds - AverageMilliseconds);
    MaxMilliseconds = std::max(MaxMilliseconds, LastMilliseconds);
}

void WeaponSystem::Flight::StepOnce(const ShotWorld& world) {
    // A beam that hits nothing reaches its full range; hits shorten it below.
    for (const Beam& beam : Beams) {
        const TaggedShot* shot = FindTag(beam.Shot);
        if (!shot || shot->Mount >= m_Owner->Mounts.size()) continue;
        WeaponMount& mount = m_Owner->Mounts[shot->Mount];
        const Engine::MuzzleTransform& muzzle = m_Muzzles[shot->Mount].Transform;
        mount.BeamStart = muzzle.Position;
        mount.BeamEnd = muzzle.Position + muzzle.Forward * shot->Range;
        mount.BeamHit = false;
        // Reckoned ahead of the engine's step, so this is what remains after it. The line below
        // takes leftovers of rounding for a beam that has ended.
        mount.BeamLeft = std::max(0.0f, beam.Remaining - kStepSeconds);
        if (mount.BeamLeft <= 1e-5f) mount.BeamLeft = 0;
    }
    Hits.clear();
    ProjectileSystem::Step();
    // Must follow the engine's step and the loop above: TellHit overwrites the full-range end of a
    // beam with the point it hit.
    for (const Engine::ProjectileHit& hit : Hits) TellHit(hit, world);
    Hits.clear();
}

Hit WeaponSystem::Flight::ToHit(const Engine::ProjectileHit& hit, const ShotWorld& world) const {
    // UserData has two meanings. Without a collider it is an index into m_FrameHits; with a hitbox
    // collider it is the section's number.
    const bool isAnswer = !hit.Collider;
    if (isAnswer && hit.UserData < m_FrameHits.size()) return m_FrameHits[hit.UserData];

    Hit result;
    result.Point = hit.Point;
    result.Normal = hit.Normal;
    result.Direction = Engine::NormalizeOr(hit.Direction, {0, 0, 1});
    result.Distance = Engine::Length(hit.Point - hit.Origin);
    if (hit.Surface != Engine::kLayerHitboxes) return result;
    for (const HitTarget& target : world.Targets) {
        if (!target.HasHitboxes() || target.Hitboxes->Owner != hit.Target) continue;
        result.TargetId = target.Id;
        // Larger numbers are limited to None before the conversion to int, so a section never lies
        // beyond it.
        result.Section = static_cast<int>(std::min<std::uint64_t>(hit.UserData, MechSection::None));
        result.Facing = FacingFromBearing(result.Direction.x, result.Direction.z, target.Heading);
        break;
    }
    return result;
}

void WeaponSystem::Flight::TellHit(const Engine::ProjectileHit& projectileHit, const ShotWorld& world) {
    const TaggedShot* shot = FindTag(projectileHit.Shot);
    if (!shot || shot->Mount >= m_Owner->Mounts.size()) return;
    WeaponMount& mount = m_Owner->Mounts[shot->Mount];
    const Hit hit = ToHit(projectileHit, world);
    const bool onTarget = hit.TargetId >= 0;

    if (shot->Kind == Engine::ShotKind::Beam) {
        mount.BeamEnd = hit.Point;
        mount.BeamHit = onTarget;
        AddBeamImpact(shot->Mount, {.Point = hit.Point, .Beam = true, .HitTarget = onTarget});
    } else {
        m_Owner->Impacts.push_back({.Point = hit.Point,
                                    .HitTarget = onTarget,
                                    .Small = mount.Def.Damage < kHeavyDamage,
                                    .BlastRadius = mount.Def.BlastRadius,
                                    .Shell = projectileHit.Projectile});
    }
    // The projectile's damage already includes the scale from DescribeShot. The blast works from
    // the unscaled weapon, so it is given the scale separately, along with the id of the target
    // hit directly.
    if (onTarget && world.OnHit) world.OnHit(hit, projectileHit.Damage, DamageTypeOf(mount.Def), mount.Def);
    if (shot->Kind != Engine::ShotKind::Beam)
        ApplyShotBlast(hit.Point, mount.Def, shot->DamageScale, world, hit.TargetId);
}

void WeaponSystem::Flight::AddBeamImpact(std::size_t mount, const ShotImpact& impact) {
    // A beam burns on over several steps of a frame, but shows once.
    std::vector<ShotImpact>& impacts = m_Owner->Impacts;
    // The list holds pairs of a mount and its place in Impacts: 2, 5 means that the beam of mount
    // 2 shows as impacts[5]. Later steps overwrite that entry, so the last point hit in the frame
    // remains. Nothing may be removed from Impacts while Step runs, or the places would shift.
    for (std::size_t i = 0; i + 1 < m_BeamImpacts.size(); i += 2) {
        if (m_BeamImpacts[i] != mount) continue;
        impacts[m_BeamImpacts[i + 1]] = impact;
        return;
    }
    m_BeamImpacts.insert(m_BeamImpacts.end(), {mount, impacts.size()});
    impacts.push_back(impact);
}

WeaponSystem::Flight::DrawnShell WeaponSystem::Flight::Describe(const Projectile& shell) const {
    // With a quarter of a step accumulated, the shell is drawn a quarter of the way from its
    // previous to its current position. Drawing thus trails the simulation by up to one step but
    // moves evenly.
    const float share = Accumulator / kStepSeconds;
    return {shell.Id, shell.Shot, shell.PreviousPosition + (shell.Position - shell.PreviousPosition) * share,
            shell.Velocity};
}

void WeaponSystem::Flight::CollectShells(std::vector<DrawnShell>& shells) const {
    for (const Projectile& shell : Projectiles) shells.push_back(Describe(shell));
}
