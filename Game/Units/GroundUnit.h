#pragma once

#include "AI/PilotMath.h"
#include "Units/UnitFrame.h"
#include "Units/UnitWeapon.h"

#include "Mech/MechHealth.h"

#include <memory>
#include <string>

enum class UnitKind : std::int32_t { Turret, Tank, LightVehicle };
inline constexpr int kUnitKinds = 3;
/// "light vehicle"; "unit" for numbers that are no kind.
std::string_view UnitKindWord(UnitKind kind);
/// The kind of a word in any case; "vehicle" is a light one.
std::optional<UnitKind> ParseUnitKind(std::string_view word);

/// A unit as a map or the game places it.
struct UnitSpawn {
    UnitKind Kind = UnitKind::Turret;
    DirectX::XMFLOAT3 Position; ///< Height 0, as all of a unit's places.
    float Yaw = 0;
    std::string Name;
    std::string Faction; ///< Empty: the side that the manager gives.
};

/// The numbers in which the kinds differ. Metres, degrees and degrees per second.
struct UnitDesign {
    UnitKind Kind;
    float Armour, Structure, SideShare, RearShare;
    float Radius;
    float TopSpeed = 0;                  ///< Metres per second.
    float HalfWidth, HalfLength, Height; ///< Of the body.
    float SightRange, EyeHeight;
    float GunHeight, Barrel; ///< The barrel's length from the axis on which the gun turns.
    float LowestPitch, HighestPitch, GunTurnRate, GunTipRate;
    float AimTolerance;
};

/// Turns an angle the short way round and gives the degrees still missing.
float TurnToward(float& angle, float target, float rate, float dt);

/// A small fighter without a pilot: a turret, a tank or a light vehicle. It lives on flat ground at height 0 and is hit
/// as a whole, which is the centre torso of its health.
class GroundUnit {
public:
    virtual ~GroundUnit() = default;
    GroundUnit(const GroundUnit&) = delete;
    GroundUnit& operator=(const GroundUnit&) = delete;

    void Update(const UnitFrame& frame);
    /// Takes a hit on the side that it names. A wreck takes nothing.
    DamageResult ApplyHit(const Hit& hit, float amount, DamageType type);
    /// Back to its marker, repaired and reloaded.
    virtual void Reset();

    virtual float Speed() const { return 0; } ///< Metres per second, negative in reverse.
    virtual DirectX::XMFLOAT3 Destination() const { return Position; }
    virtual bool IsObstacle() const { return true; }
    virtual std::string Describe() const;
    virtual void AppendParts(GreyboxParts& parts) const = 0;

    virtual Aabb Bounds() const;
    DirectX::XMFLOAT3 Center() const;
    /// Where others aim: at the gun house, which shows above a wall when the rest doesn't.
    DirectX::XMFLOAT3 AimPoint() const { return HitBoxes().back().Centre; }
    float Radius() const { return Design.Radius; }
    float StructureFraction() const;
    std::span<const SectionBox> HitBoxes() const { return m_Boxes; }

    const UnitDesign& Design;
    const int Id;
    const UnitSpawn Spawn;
    DirectX::XMFLOAT3 Position;
    float Yaw = 0;
    MechHealth Health;
    UnitWeapon Weapon;
    std::string State = "idle"; ///< For people to read.
    int TargetId = -1;
    int HitsTaken = 0;
    float SinceDestroyed = 0;                              ///< Seconds.
    bool Destroyed = false;                                ///< A wreck: it stays, and shots still meet it.
    bool HitThisFrame = false, DestroyedThisFrame = false; ///< Since its last update.

    // Set by the manager.
    std::string Faction;
    const DirectX::XMFLOAT4* Paint = nullptr;

protected:
    GroundUnit(const UnitDesign& design, int id, UnitSpawn spawn, const WeaponDef& weapon, int seed);

    virtual void Act(const UnitFrame& frame) = 0;
    virtual void ActAsWreck(const UnitFrame& frame) = 0;
    virtual void PlaceBoxes() = 0;

    DirectX::XMFLOAT3 Muzzle() const;
    virtual void TurnGun(float bearing, float rate, float dt) { TurnToward(Weapon.Yaw, bearing, rate, dt); }
    /// Turns the gun toward where the target will be; true once it points there.
    bool Aim(const UnitFrame& frame, const UnitContact& target);
    /// Whether a shot now would reach the target, with no wall and no friend in its way.
    bool HasShot(const UnitFrame& frame, const UnitContact& target) const;
    void Fire() { Weapon.Fire(Muzzle(), Weapon.Direction()); }

    std::vector<SectionBox> m_Boxes; ///< The body, then the gun house.
};
