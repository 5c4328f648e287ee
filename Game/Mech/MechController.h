#pragma once

#include "Mech/Aabb.h"
#include "Mech/MechInput.h"
#include "Mech/MechState.h"
#include "Mech/WalkerDrive.h"

#include <span>

struct Hit;
class MechHealth;
struct WeaponDef;

/// Drives one walking mech. Everybody may read its state; what happens to it goes through the operations, which keep
/// the state in step.
class MechController : MechState {
public:
    MechController() = default;
    /// A mech that is in the middle of something.
    MechController(const MechState& state) : MechState(state) {}

    const MechState& State() const { return *this; }

    /// Puts the mech at rest at a class, a position and a heading. Handling, drive mode and walker world stay.
    void Reset(const MechClass& mechClass, const DirectX::XMFLOAT3& position, float heading);
    /// Takes over changed numbers of the class, in the middle of the drive.
    void SetClass(const MechClass& mechClass) { Class = mechClass; }

    /// Advances the mech by one frame. The obstacles are the boxes that it collides with and may stand on; the map is a
    /// square that reaches halfExtent from its centre.
    void Update(float dt, const MechInput& input, std::span<const Aabb> obstacles, float halfExtent);

    /// Sets the throttle, clamped to -1..1.
    void SetThrottle(float value);
    void SetHandling(const MechHandling& handling) { Handling = handling; }

    /// Slides the mech by about `amount` metres along the direction. Returns the direction's length.
    float Push(float amount, float directionX, float directionZ);
    /// Slows the mech for the stride that takes it over something low.
    void StepOver();
    /// Ends a brace and a crouch.
    void StandUp();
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
    /// Ends a boost, and whatever else carries the mech along besides its legs.
    void StopDrift() { PushVelocity = DriftVelocity = {}; }

    /// A claw takes the mech, which stops on the spot and gives no more orders, or lets it go.
    void SetHeld(bool held);
    /// Holds a seized mech at a place.
    void CarryTo(const DirectX::XMFLOAT3& position) { Position = position; }

    /// Without power a mech hangs forward and takes no orders. When it comes back it stands upright, at a stop.
    void PowerDown();
    void PowerUp();
    /// While its actuators start, a mech without power rises over so many seconds; 0: they don't.
    void StartActuators(float seconds);
    /// Whether the start-up has brought the weapons up, and the share of the torso's twist rate that heat leaves.
    void SetSystems(bool weapons, float twist);
    /// Scales the top speed and the turn rate of the legs, as the power split does.
    void SetFactors(float speed, float turn = 1);
    /// Takes over what the mech's armour and structure still let it do.
    void FeelDamage(const MechHealth& health);
    /// What the ground under the feet does to the drive.
    void StandOn(const GroundFactors& ground) { Ground = ground; }
    /// 0 shut .. 1 open.
    void SetHatch(float open) { HatchOpen = Limit(open, 0, 1); }

    /// The engine's walker, while that drives.
    const WalkerDrive& Walker() const { return m_Walker; }
    /// Changes who drives; the engine's walker starts from the state now.
    void SetWalkerMode(DriveMode mode);
    /// Hands the engine's walker the level's collision world and the index of the first obstacle that moves. The world
    /// must outlive the controller or be replaced first.
    void SetWalker(const Engine::CollisionWorld* world, std::size_t firstDynamic);

private:
    void StepCrouch(float dt, std::span<const Aabb> obstacles);
    void DriveBySpeeds(float dt, const MechInput& input);
    void Burn(float dt, const MechInput& input);
    void SteerInAir(float dt, const MechInput& input);
    void WalkIntoDrift();
    void StartFlight();
    void MoveAndCollide(float dt, std::span<const Aabb> obstacles, float halfExtent);
    int Collide(std::span<const Aabb> obstacles);
    void CollideWithBox(const Aabb& box);
    void WalkInto(const GroundVector& normal);
    void StepVertical(float dt, const MechInput& input, std::span<const Aabb> obstacles);
    float Headroom(std::span<const Aabb> obstacles) const;
    void Land(float ground);
    void StepFootsteps(float distance);
    void AddFootstep(bool left, float forward, float strength);

    WalkerDrive m_Walker;
};
