#pragma once

#include "Mech/Hit.h"
#include "Mech/WeaponDef.h"

#include "Core/Entity.h"
#include "Platform/Math/Storage.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace Engine {
class CollisionWorld;
class PhysicsWorld;
} // namespace Engine
class MechController;
struct MechState;

/// A power claw's numbers, from the grab keys of its weapon file.
struct GrabDef {
    float GrabReach = 9;     ///< Metres to the target's surface.
    float GrabArc = 90;      ///< Degrees in front of the torso.
    float GrabMaxMass = 100; ///< Tonnes.
    float HoldSeconds = 8;   ///< For a target of the reference mass.
    float HoldReferenceMass = 55;
    float MaxHoldSeconds = 12;
    float StruggleRate = 1.5f;
    float CrushDamage = 30; ///< Per second.
    float CrushTickSeconds = 0.5f;
    float ThrowMeters = 14; ///< For a mech of the reference mass.
    float ThrowReferenceMass = 55;
    float PropThrowSpeed = 22;
    float LiftMeters = 1;
    float GrabCooldown = 1.5f;
};

/// The grab numbers of a weapon file; logged and none when it has none.
std::optional<GrabDef> LoadGrabDef(std::string_view weaponName);

enum class GrabKind : std::int32_t { Mech, Prop };

/// One thing that a claw may take this frame.
struct GrabTarget {
    int Id = 0;
    GrabKind Kind = GrabKind::Mech;
    MechController* Mech = nullptr; ///< Of a mech; not owned.
    bool Destroyed = false;
    int Body = -1;        ///< Of a prop, in the physics world.
    Engine::Entity Owner; ///< Of a prop's colliders.
    DirectX::XMFLOAT3 Position;
    float Radius = 0;
    float Mass = 0; ///< Tonnes.
};

enum class GrabResult : std::int32_t { Grabbed, NoClaw, NotReady, NothingInReach, TooHeavy };
enum class GrabEvent : std::int32_t { None, Dropped, Thrown, BrokeFree, LetGo };

/// The power claw of one mech and what it holds.
class ClawGrab {
public:
    /// Fits a claw, or none. Anything held is let go.
    void Arm(const std::optional<GrabDef>& grab, const WeaponDef& weapon);
    bool IsHolding() const { return HeldId >= 0; }

    /// The nearest thing in reach; a nearer one that is too heavy is named apart.
    const GrabTarget* FindTarget(const MechState& grabber, std::span<const GrabTarget> targets,
                                 const GrabTarget** tooHeavy = nullptr) const;
    GrabResult TryGrab(const MechState& grabber, std::span<const GrabTarget> targets, bool busy);
    /// At arm's length; a mech nearer, where the level leaves it no more room.
    DirectX::XMFLOAT3 HoldPoint(const MechState& grabber, const GrabTarget& target) const;

    void Release(GrabEvent event, MechController* mech);
    void Drop(std::span<const GrabTarget> targets, Engine::PhysicsWorld* physics);
    /// Returns a mech's push in metres or a prop's speed; 0 when nothing was thrown.
    float Throw(const MechState& grabber, std::span<const GrabTarget> targets, Engine::PhysicsWorld* physics);

    void Update(float dt, const MechState& grabber, std::span<const GrabTarget> targets, Engine::PhysicsWorld* physics,
                const HitHandler& onHit);

    const Engine::CollisionWorld* Level = nullptr; ///< It neither reaches nor holds through its walls.
    GrabDef Grab;
    bool HasClaw = false;
    WeaponDef Weapon; ///< The crush is reported with it.
    int BodyPoint = MechSection::LeftArm;
    int HeldId = -1;
    GrabKind HeldKind = GrabKind::Mech;
    MechController* HeldMech = nullptr;
    float HeldMass = 0;
    float HoldLeft = 0, HoldTotal = 0, HeldSeconds = 0;
    float Struggle = 0;
    float CrushClock = 0, CrushTotal = 0;
    float Cooldown = 0;
    float ClawClose = 0; ///< 0..1, for drawing.
    GrabEvent LastEvent = GrabEvent::None;
    int LastEventId = -1;

private:
    bool IsWalledOff(const MechState& grabber, const GrabTarget& target) const;
    void Forget(GrabEvent event);
    void Crush(float dt, const MechState& grabber, const GrabTarget& target, const DirectX::XMFLOAT3& hold,
               const HitHandler& onHit);
};
