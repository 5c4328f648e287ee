#pragma once

#include "Core/Entity.h"
#include "Platform/Math/DirectXMath.h"

#include <cstdint>
#include <string>

namespace Engine {

enum class ShotKind : std::uint8_t {
    Shell, ///< Flies straight or falls.
    Beam,
    Missile, ///< Steers to its target.
    Lobbed   ///< Aimed high or low so that it falls onto its target.
};

/// What one weapon fires. Shots in flight point to it: it must outlive them.
struct ShotDef {
    std::string Name;
    ShotKind Kind = ShotKind::Shell;
    std::uint8_t DamageType = 0; ///< Copied into hits.
    float Damage = 10;
    float Rate = 1; ///< Shots per second.
    std::int32_t Pellets = 1;
    std::int32_t Magazine = -1; ///< For the owner's use.
    float Range = 1000;         ///< Metres; the length of a beam.
    float Speed = 800;          ///< m/s.
    float GravityScale = 1;     ///< Times the system's gravity.
    float Radius = 0;           ///< 0 flies as a point, more as a sphere.
    float Lifetime = 0;         ///< Seconds; 0 is worked out from range and speed.
    float Impulse = 0;          ///< Copied into hits; of a beam, per step.
    float SpreadBase = 0;       ///< Degrees, as the spreads below.
    float SpreadPerShot = 0;
    float SpreadMax = 0;
    float HeatPerShot = 0; ///< 0..1; at 1 the weapon jams.

    // Missiles
    float GuidanceSeconds = 4; ///< Steers while younger, then falls like a shell.
    float Acceleration = 0;
    float MaxSpeed = 0;           ///< 0 stands for Speed.
    float HitPoints = 10;         ///< Against shots that meet it.
    float InterceptRadius = 0.5f; ///< Its size for them.

    // Lobbed shells
    float MinRange = 0;
    bool HighArc = true;

    float BlastRadius = 0; ///< 0: no blast.
    float BlastDamage = 0;
    float BlastFalloff = 1; ///< Exponent: 0 does the full damage everywhere within the radius.
    float BlastImpulse = 0;
    bool BlastOnExpiry = false; ///< Bursts at the end of its life, too.

    float LockSeconds = 2;      ///< Until a missile may follow its target.
    float TurnRateDegrees = 90; ///< A missile's steering, per second.
    float BeamSeconds = 1;      ///< How long one beam burns.
};

/// Where and how a barrel points.
struct MuzzleTransform {
    DirectX::XMFLOAT3 Position;
    DirectX::XMFLOAT3 Forward{0, 0, 1};
    DirectX::XMFLOAT3 Up{0, 1, 0};
};

/// The barrels of a weapon.
class MuzzleSource {
public:
    virtual ~MuzzleSource() = default;
    virtual std::uint32_t MuzzleCount() const = 0;
    virtual MuzzleTransform GetTransform(std::uint32_t index) const = 0;
};

/// A single barrel that its owner places.
class FixedMuzzle : public MuzzleSource {
public:
    std::uint32_t MuzzleCount() const override { return 1; }
    MuzzleTransform GetTransform(std::uint32_t) const override { return Transform; }

    MuzzleTransform Transform;
};

/// Asked how far a shot may stray.
struct SpreadContext {
    const ShotDef* Shot = nullptr;
    Entity Shooter;
    float Spread = 0; ///< What the weapon itself would do, degrees.
    std::uint32_t Pellet = 0;
    std::uint32_t Muzzle = 0;
    bool Cosmetic = false;
};

} // namespace Engine
