/*
 * Turns one pull of a trigger into projectiles or beams. TryFire checks the weapon's state, then
 * the line of fire through CheckShotBlocked, then for lobbed shots the reach through SolveLob, and
 * only after that spawns pellets and updates the FireState. Scatter draws from the generator kept
 * in that state, so the order of draws decides where later shots go. The caller keeps one
 * FireState per weapon and counts its cooldown down between calls.
 */
#include "Gameplay/Firing.h"

#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

namespace Engine {

namespace {

// All bits except 4, 5 and 6, so that layers masked by those three don't block a shot.
constexpr std::uint32_t kShotBlockers = 0xFFFFFF8F;

// A xorshift step. Zero maps to zero, so a zero state would return 0 for good. The upper 24 bits
// fit a float exactly, which keeps the result at or above 0 and strictly below 1.
float NextRandom(std::uint32_t& state) {
    state ^= state << 13;
    state ^= state >> 17;
    state ^= state << 5;
    return static_cast<float>(state >> 8) * 0x1p-24f;
}

float SpreadOf(const FireState& state, const ProjectileSystem& system, const SpreadContext& context) {
    // The weapon's own function wins over the system's; with neither, the spread built up in the
    // state is used as it is.
    const auto& spread = state.SpreadOverride ? state.SpreadOverride : system.Spread;
    if (!spread) return context.Spread;
    const float degrees = spread(context);
    // Written so that NaN also ends as 0, like a negative spread.
    return degrees > 0 ? std::min(degrees, 180.0f) : 0.0f;
}

} // namespace

XMFLOAT3 ScatterInCone(const XMFLOAT3& direction, const XMFLOAT3& up, float halfAngleDegrees, std::uint32_t& rng) {
    // Without a cone the generator isn't advanced; otherwise each call takes exactly two draws.
    // The direction must be a unit vector, because it is mixed with unit side vectors below.
    if (!(halfAngleDegrees > 0)) return direction;
    // Drawing the cosine evenly, not the angle, spreads shots evenly over the cap instead of
    // crowding its middle. For a half angle of 60 degrees, a draw of 0.5 gives 0.75, about 41
    // degrees off the axis.
    const float cosine = 1.0f - (1.0f - std::cos(DirectX::XMConvertToRadians(halfAngleDegrees))) * NextRandom(rng);
    const float sine = std::sqrt(std::max(0.0f, 1.0f - cosine * cosine));
    const float phi = DirectX::XM_2PI * NextRandom(rng);

    XMFLOAT3 side = Cross(up, direction);
    // An up vector along the direction has no cross product to normalize, so another axis is taken
    // that can't be parallel to it.
    if (LengthSquared(side) < 1e-8f)
        side = Cross(std::fabs(direction.y) >= 0.9f ? XMFLOAT3{1, 0, 0} : XMFLOAT3{0, 1, 0}, direction);
    side = Normalize(side);
    return Normalize(Cross(direction, side) * (std::sin(phi) * sine) + side * (std::cos(phi) * sine) +
                     direction * cosine);
}

std::optional<float> LobAngle(float distance, float height, float speed, float gravity, bool highArc) {
    const float squared = speed * speed;
    // The term under the root of the launch equation; negative means out of reach. With speed 20,
    // gravity 10, distance 24 and height 0 it is 102400, its root 320, and the tangents are 80/240
    // and 720/240: about 18 degrees for the low arc and 72 for the high one. Gravity and distance
    // must not be 0, since their product divides below; SolveLob handles those cases before it
    // calls.
    const float k = squared * squared - gravity * (gravity * distance * distance + 2 * height * squared);
    if (!(k >= 0)) return {};
    const float root = highArc ? std::sqrt(k) : -std::sqrt(k);
    return std::atan((squared + root) / (gravity * distance));
}

std::optional<XMFLOAT3> SolveLob(const XMFLOAT3& from, const XMFLOAT3& target, float speed, float gravity,
                                 bool highArc) {
    if (!(speed > 0)) return {};
    const XMFLOAT3 offset = target - from;
    const float distance = std::hypot(offset.x, offset.z);
    // Without gravity, or with the target straight above or below, the shot goes in a straight
    // line. Under gravity it climbs at most speed² / 2g, so speed 20 and gravity 10 reach 20 up
    // and no more.
    if (gravity <= 1e-6f || distance < 1e-4f) {
        if (gravity > 1e-6f && offset.y > speed * speed / (2 * gravity)) return {};
        return NormalizeOr(offset, {0, 1, 0}) * speed;
    }
    const std::optional<float> angle = LobAngle(distance, offset.y, speed, gravity, highArc);
    if (!angle) return {};
    const float cosine = std::cos(*angle);
    return XMFLOAT3{offset.x / distance * cosine, std::sin(*angle), offset.z / distance * cosine} * speed;
}

ShotBlock CheckShotBlocked(const CollisionWorld& world, const MuzzleTransform& muzzle,
                           const std::optional<XMFLOAT3>& eye, Entity shooter, float range, std::uint32_t mask) {
    std::optional<QueryHit> hit;
    if (eye) {
        const XMFLOAT3 toMuzzle = muzzle.Position - *eye;
        const float distance = Length(toMuzzle);
        // The eye ray passes through the shooter's own colliders, which may surround the eye. The
        // barrel ray below accepts them, so only that one can set ByShooter.
        const auto others = [shooter](ColliderId, const ColliderDesc& collider) {
            return !shooter || collider.Owner != shooter;
        };
        if (distance > 1e-4f) hit = world.RayCast(*eye, toMuzzle, distance, {.LayerMask = mask, .Accept = others});
    }
    if (!hit && range > 0)
        hit = world.RayCast(muzzle.Position, muzzle.Forward, range, {.LayerMask = mask, .Accept = {}});
    if (!hit) return {};
    return {.Blocked = true,
            .ByShooter = shooter && hit->Owner == shooter,
            .Point = hit->Point,
            .Blocker = hit->Owner,
            .Surface = hit->Layer};
}

FireResult TryFire(FireState& state, ProjectileSystem& system, const FireRequest& request) {
    // Cleared first, so that an old block never outlives the pull that found it. Every refusal
    // below returns before the loop and leaves the rest of the state alone, so it costs no rounds,
    // heat or random draws.
    state.LastBlock = {};
    if (!state.Shot || !request.Muzzles) return FireResult::NoWeapon;
    if (state.Cooldown > 1e-4f) return FireResult::CoolingDown;
    if (state.Jammed) return FireResult::Jammed;
    if (state.Rounds == 0) return FireResult::Empty;

    const ShotDef& shot = *state.Shot;
    const std::uint32_t muzzles = std::max(1u, request.Muzzles->MuzzleCount());
    // The muzzle that the counter points at now, which is also the one the first pellet uses, so
    // the checks look along the real barrel.
    const MuzzleTransform first = request.Muzzles->GetTransform(state.ShotCounter % muzzles);
    if (request.CheckBlocked && system.World) {
        state.LastBlock =
            CheckShotBlocked(*system.World, first, request.Eye, request.Shooter, request.CheckRange, kShotBlockers);
        if (state.LastBlock.Blocked) return FireResult::Blocked;
    }

    std::optional<XMFLOAT3> lob;
    if (shot.Kind == ShotKind::Lobbed) {
        if (!request.AimPoint) return FireResult::OutOfReach;
        const XMFLOAT3 offset = *request.AimPoint - first.Position;
        const float distance = std::hypot(offset.x, offset.z);
        if (distance < shot.MinRange || distance > shot.Range) return FireResult::OutOfReach;
        lob = SolveLob(first.Position, *request.AimPoint, shot.Speed, system.Gravity * shot.GravityScale, shot.HighArc);
        if (!lob) return FireResult::OutOfReach;
    }

    const bool guided = shot.Kind == ShotKind::Missile;
    const bool locked = guided && state.LockTarget && state.LockProgress >= shot.LockSeconds - 1e-5f;
    // Each pellet costs a round: 8 pellets with 3 rounds left fire 3. Negative rounds are
    // unlimited and never counted down.
    const std::int32_t pellets = state.Rounds > 0 ? std::min(shot.Pellets, state.Rounds) : shot.Pellets;
    for (std::int32_t i = 0; i < pellets; ++i) {
        // Advances per pellet, not per pull, so a multi-pellet shot goes round the muzzles.
        const std::uint32_t muzzle = state.ShotCounter++ % muzzles;
        const MuzzleTransform transform = i == 0 ? first : request.Muzzles->GetTransform(muzzle);
        if (shot.Kind == ShotKind::Beam) {
            system.SpawnBeam(&shot, request.Muzzles, muzzle, request.Shooter, request.Cosmetic);
        } else {
            const SpreadContext context{&shot,  request.Shooter, state.Spread, static_cast<std::uint32_t>(i),
                                        muzzle, request.Cosmetic};
            // Only the direction of the lob is kept; after the scatter it is multiplied by Speed
            // again, so scatter never changes how fast a shell leaves.
            const XMFLOAT3 aimed = lob ? NormalizeOr(*lob, {0, 0, 1}) : transform.Forward;
            const XMFLOAT3 direction = ScatterInCone(aimed, transform.Up, SpreadOf(state, system, context), state.Rng);
            ProjectileSystem::SpawnRequest spawn{.Shot = &shot,
                                                 .Position = transform.Position,
                                                 .Velocity = direction * shot.Speed,
                                                 .Shooter = request.Shooter,
                                                 .Cosmetic = request.Cosmetic};
            if (locked) {
                spawn.Target = state.LockTarget;
                spawn.TargetPosition = state.LockPosition;
            } else if (guided) {
                spawn.TargetPosition = request.AimPoint;
            }
            system.SpawnProjectile(spawn);
        }
        if (state.Rounds > 0) --state.Rounds;
    }

    // Time by which the cooldown was overrun counts towards the next shot, which keeps the average
    // rate right between frames: at 10 shots a second, -0.02 gives 0.08. The credit stops at 0.05
    // seconds, so a long pause doesn't earn a burst. Rate must not be 0.
    state.Cooldown = std::max(state.Cooldown, -0.05f) + 1.0f / shot.Rate;
    if (shot.HeatPerShot > 0) {
        state.Heat = std::min(1.0f, state.Heat + shot.HeatPerShot);
        if (state.Heat >= 0.99999f) state.Jammed = true;
    }
    // Without a SpreadMax the cap is ten shots' worth above the base: 1 + 10 * 0.2 = 3. The spread
    // grows after the pellets have left, so this shot doesn't feel its own growth.
    const float cap =
        shot.SpreadMax > 0 ? std::max(shot.SpreadMax, shot.SpreadBase) : shot.SpreadBase + 10 * shot.SpreadPerShot;
    state.Spread = std::min(cap, state.Spread + shot.SpreadPerShot);
    return FireResult::Fired;
}

} // namespace Engine
