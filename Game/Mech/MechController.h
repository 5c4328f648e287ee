#pragma once

#include "Mech/Aabb.h"
#include "Mech/MechInput.h"
#include "Mech/MechState.h"

#include <array>
#include <span>

namespace Engine {
struct WalkerParams;
} // namespace Engine
struct Hit;
class MechHealth;
struct SectionBox;
struct ShotWorld;
struct WeaponDef;

/// Drives one walking mech. Everybody may read its state; what happens to it goes through the operations, which keep
/// the state in step.
class MechController : public MechState {
public:
    /// Puts the mech at rest at a class, a position and a heading. Handling, drive mode and walker world stay.
    void Reset(const MechClass& mechClass, const DirectX::XMFLOAT3& position, float heading);

    /// Advances the mech by one frame. The obstacles are the boxes that it collides with and may stand on; the map is a
    /// square that reaches halfExtent from its centre.
    void Update(float dt, const MechInput& input, std::span<const Aabb> obstacles, float halfExtent);

    bool IsCrouched() const { return Crouching; }
    /// Length of the free drift (boost, hop, landing slide) in m/s.
    float DriftSpeed() const { return DriftVelocity.Length(); }
    /// How far a powered-down mech hangs forward, in degrees.
    float SlumpAngle() const { return SmoothStep(Slump) * 24.0f; }
    /// Walking, knock, drift and push together, in m/s.
    GroundVector Velocity() const;
    /// The class's forward top speed with the power split's factor, in m/s.
    float TopSpeed() const { return Class.TopSpeed() * SpeedFactor; }
    /// The height now, less what the crouch takes.
    float CurrentHeight() const { return Class.Height * (1.0f - Class.CrouchHeight * CrouchAmount); }

    /// Sets the throttle, clamped to -1..1.
    void SetThrottle(float value);
    /// Slides the mech by about `amount` metres along the direction. Returns the direction's length.
    float Push(float amount, float directionX, float directionZ);
    /// Slows the mech for the stride that takes it over something low.
    void StepOver() {
        SlowDistance = Class.StrideLength;
        SlowFactor = 0.7f;
    }
    /// Takes the orders away for a time.
    void Stagger(float seconds);
    /// Costs half the speed, and for a moment the say over the legs.
    void Stumble();
    /// The kick of a shot, up to 10 degrees in all: the torso leans back and twists slowly for a while. Braced legs
    /// take up two fifths of it.
    void Recoil(float degrees, float seconds);
    /// A dash or knock of a distance over a time.
    void Knock(float distance, float directionX, float directionZ, float seconds);
    /// Push and stagger of a melee hit; nothing for other weapons.
    void Knockback(const Hit& hit, const WeaponDef& weapon);

    /// A claw takes the mech, which stops on the spot and gives no more orders, or lets it go.
    void Seize();
    void Release();
    /// Holds a seized mech at a place.
    void CarryTo(const DirectX::XMFLOAT3& position) { Position = position; }
    /// Ends a boost, and whatever else carries the mech along besides its legs.
    void StopDrift() { PushVelocity = DriftVelocity = {}; }

    /// Without power a mech hangs forward and takes no orders. When it comes back it stands upright, at a stop.
    void PowerDown();
    void PowerUp();
    /// Takes over what the mech's armour and structure still let it do.
    void FeelDamage(const MechHealth& health);
    /// What the ground under the feet does to the drive.
    void StandOn(const GroundFactors& ground) { Ground = ground; }
    /// 0 shut .. 1 open.
    void SetHatch(float open) { HatchOpen = Limit(open, 0, 1); }
    /// Scales the top speed and the turn rate of the legs, as the power split does.
    void SetFactors(float speed, float turn = 1);

    /// The torso heading that turns a direction lying `offset` degrees from the torso toward the target heading, as far
    /// as the twist allows.
    float TorsoHeadingToward(float offset, float targetHeading) const;
    /// Whether a swing of the weapon at this body point would meet a target now.
    bool MeleeTargetInReach(int bodyPoint, const WeaponDef& weapon, const ShotWorld& world) const;

    // Points and boxes of the body (see BodyGeometry.h).
    float BodyHeight() const; ///< The Bulwark's body term.
    float HipHeight() const;
    float CockpitHeight() const;
    void SectionBoxes(std::array<SectionBox, 9>& boxes) const;

    void SetWalkerMode(DriveMode mode);
    /// Hands the engine walker the level's collision world and the index of the first obstacle that moves. The world
    /// must outlive the controller or be replaced first.
    void SetWalker(const Engine::CollisionWorld* world, std::uint64_t firstDynamic);
    /// Makes the engine walker's state this controller's.
    void PushWalkerState();

private:
    MechInput MakeWorkingInput(const MechInput& input);
    bool KeepFinite(const DirectX::XMFLOAT3& position, float legHeading);
    void UpdateStance(float dt, const MechInput& input);
    void StepThrottle(float dt, const MechInput& input);
    void StepSpeed(float dt);
    float TurnLegs(float dt, float turnAxis);
    void StepTorso(float dt, const MechInput& input);
    void StepSlump(float dt);
    void StartClocks(float target, float top);
    void FinishClocks(float dt, float target, float top);
    void MeasureTurn(float dt, float turn, bool full);
    void MeasureTwist(float dt, float step, bool full);

    void DriveBySpeeds(float dt, const MechInput& input);
    void Burn(float dt, const MechInput& input);
    void SteerInAir(float dt, const MechInput& input);
    void StartFlight();
    void WalkIntoDrift();
    void MoveAndCollide(float dt, std::span<const Aabb> obstacles, float halfExtent);
    void CollideWithBox(const Aabb& box);
    void StepVertical(float dt, const MechInput& input, std::span<const Aabb> obstacles);
    void Land(float ground);
    void StepFootsteps(float distance);
    void MaybeStumble();
    void StopMoving();
    void AddFootstep(bool left, float forward, float strength);
    GroundVector FromLegs(float lateral, float forward) const;

    void DriveWalker(float dt, const MechInput& input, std::span<const Aabb> obstacles, float halfExtent);
    void TakeWalkerPosition();
    void RequestWalkerState();
    void SlideWalker(float dt, const Engine::CollisionWorld* world);
    void ReadWalkerStance();
    void ReadWalkerGait();
};

/// The name of the detent that the throttle sits on ("Stop", "1/3", "Full"), empty between detents.
std::string_view ThrottleDetentName(const MechController& mech);

/// A class as the engine's walker understands it.
Engine::WalkerParams MakeWalkerClass(const MechClass& mechClass);
