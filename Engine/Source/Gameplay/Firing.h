#pragma once

#include "Gameplay/ProjectileSystem.h"

namespace Engine {

/// What stands in a shot's way.
struct ShotBlock {
    bool Blocked = false;
    bool ByShooter = false; ///< The shooter's own body.
    DirectX::XMFLOAT3 Point;
    Entity Blocker;
    std::uint8_t Surface = 0;
};

/// The firing side of one mounted weapon.
struct FireState {
    const ShotDef* Shot = nullptr;
    float Cooldown = 0; ///< Seconds; the owner counts it down.
    float Heat = 0;     ///< 0..1.
    bool Jammed = false;
    std::int32_t Rounds = 0;       ///< Negative: unlimited.
    float Spread = 0;              ///< Degrees.
    std::uint32_t ShotCounter = 0; ///< Chooses the muzzle.
    std::uint32_t Rng = 1;         ///< Never 0: the same seed gives the same shots.
    Entity LockTarget;
    DirectX::XMFLOAT3 LockPosition;
    float LockProgress = 0; ///< Seconds.
    ShotBlock LastBlock;
    std::function<float(const SpreadContext&)> SpreadOverride; ///< In place of the system's.
};

struct FireRequest {
    Entity Shooter;
    const MuzzleSource* Muzzles = nullptr;
    std::optional<DirectX::XMFLOAT3> AimPoint;
    std::optional<DirectX::XMFLOAT3> Eye; ///< Where the pilot sees from.
    float CheckRange = 0;                 ///< Metres.
    bool CheckBlocked = false;
    bool Cosmetic = false;
};

enum class FireResult : std::uint8_t {
    Fired,
    NoWeapon, ///< No shot or no muzzle.
    CoolingDown,
    Jammed,
    Empty,
    Blocked,   ///< FireState::LastBlock tells by what.
    OutOfReach ///< A lobbed shell can't get there.
};

/// Pulls a trigger once.
FireResult TryFire(FireState& state, ProjectileSystem& system, const FireRequest& request);

/// Looks from the pilot's eye to the muzzle, then along the barrel.
ShotBlock CheckShotBlocked(const CollisionWorld& world, const MuzzleTransform& muzzle,
                           const std::optional<DirectX::XMFLOAT3>& eye, Entity shooter, float range,
                           std::uint32_t mask);

/// How steeply to launch a shell at something so far away and so much higher, in radians; nothing when it is out of
/// reach.
std::optional<float> LobAngle(float distance, float height, float speed, float gravity, bool highArc);
/// The launch velocity that drops a shell onto the target; nothing when it is out of reach.
std::optional<DirectX::XMFLOAT3> SolveLob(const DirectX::XMFLOAT3& from, const DirectX::XMFLOAT3& target, float speed,
                                          float gravity, bool highArc);

/// A random direction within a cone; advances the generator.
DirectX::XMFLOAT3 ScatterInCone(const DirectX::XMFLOAT3& direction, const DirectX::XMFLOAT3& up, float halfAngleDegrees,
                                std::uint32_t& rng);

} // namespace Engine
