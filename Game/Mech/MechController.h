#pragma once

#include "Mech/Aabb.h"
#include "Mech/GroundFactors.h"
#include "Mech/MechClass.h"
#include "Mech/MechInput.h"
#include "Mech/MechMath.h"

#include "Platform/Math/Storage.h"

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace Engine {
class CollisionWorld;
class Walker;
struct WalkerParams;
} // namespace Engine
struct Hit;
struct SectionBox;
struct ShotWorld;
struct WeaponDef;

enum class MechStance : std::int32_t { Free, Bracing, Braced, LeavingBrace, PoweredDown };

/// Which drive moves a mech: the game's own, or the engine's walker (a trial, "--controller=engine").
enum class DriveMode : std::int32_t { Game, EngineWalker };

/// The drive mode that new controllers take.
DriveMode GetDefaultDriveMode();
void SetDefaultDriveMode(DriveMode mode);
/// "tarvek" or "engine", in any letter case.
std::optional<DriveMode> ParseControllerKind(std::string_view text);

struct FootstepEvent {
    DirectX::XMFLOAT3 Position; ///< Where the foot lands.
    bool Left = false;
    float Strength = 0; ///< 0..1.
    std::uint8_t Surface = 0;
};

/// How a mech answers its pilot. The control models write it; a reset keeps it.
struct MechHandling {
    float ThrottleStep = 0.5f;        ///< A push beyond this steps to the next detent.
    float ThrottleNudgeDelay = 0.35f; ///< Seconds held before the throttle slides.
    float ThrottleNudgeRate = 0.5f;   ///< Throttle per second.
    float ThrottleDeadZone = 0.15f;
    float AimPitchUp = 15; ///< Degrees.
    float AimPitchDown = 20;
    bool TorsoLocked = false; ///< The torso always follows the legs.
    float TurnScale = 1;      ///< Of the leg turn rate.
};

/// The engine walker of one mech, if it has one. Copying clones it.
class WalkerSlot {
public:
    WalkerSlot();
    ~WalkerSlot();
    WalkerSlot(const WalkerSlot& other);
    WalkerSlot(WalkerSlot&& other) noexcept;
    WalkerSlot& operator=(const WalkerSlot& other);
    WalkerSlot& operator=(WalkerSlot&& other) noexcept;

    Engine::Walker& operator*() const { return *m_Walker; }
    Engine::Walker* operator->() const { return m_Walker.get(); }
    explicit operator bool() const { return m_Walker != nullptr; }
    void Create();
    void Delete();

private:
    std::unique_ptr<Engine::Walker> m_Walker;
};

/// The drive state of one walking mech: where it stands, where its legs, torso and sight point, how it moves. Angles
/// are degrees in -180..180, positions metres with y up. Cameras, sounds, weapons and AI read the members directly;
/// what happens to a mech goes through the operations, which keep its members in step.
class MechController {
public:
    MechController();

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

    MechClass Class;
    MechHandling Handling;

    // Place and sight.
    DirectX::XMFLOAT3 Position; ///< Of the feet.
    float LegHeading = 0;
    float TorsoHeading = 0;
    float SightHeading = 0;    ///< Where the pilot aims.
    float AimPitch = 0;        ///< Positive down.
    float TwistLimitTimer = 0; ///< Above 0 while the sight was held at the twist limit.
    bool Centring = false;     ///< The torso returns to the legs.

    // Throttle and walk.
    float Throttle = 0; ///< -1..1.
    float NudgeTimer = 0;
    float LastThrottleInput = 0;
    float Speed = 0;       ///< m/s forward, negative backward.
    float WantedSpeed = 0; ///< What throttle, ground and stance ask of it.
    float WindUp = 0;      ///< Seconds since the mech started moving.
    MechStance Stance = MechStance::Free;
    float StanceTimer = 0;
    bool Crouching = false;
    float CrouchAmount = 0; ///< 0 standing .. 1 crouched.
    float BumpTimer = 0;    ///< Above 0 after touching a wall.
    float SpeedCap = 1;     ///< Share of the top speed that is allowed.
    bool Destroyed = false;
    float HatchOpen = 0; ///< 0 shut .. 1 open, written by the hatch.

    // Hits and power.
    float HitJolt = 0;     ///< Degrees of recoil and jolt; decays quickly.
    float JoltTimer = 0;   ///< Above 0 the torso twists at half rate.
    float TwistFactor = 1; ///< Lowered by heat.
    float Slump = 0;       ///< 0 upright .. 1 powered down.
    bool ActuatorsStarting = false;
    float ActuatorsStageSeconds = 1.2f;
    bool WeaponsOff = false; ///< The startup has not brought the weapons up.
    float SpeedFactor = 1;   ///< Of the power split.
    float TurnFactor = 1;

    // Ground.
    GroundFactors Ground;
    float StumbleTimer = 0;
    int Stumbles = 0;
    std::uint32_t StumbleRandom = 389;
    float SlowDistance = 0; ///< Metres left on a slowing patch.
    float SlowFactor = 1;

    // Pushed, knocked, drifting.
    GroundVector PushVelocity;
    float StaggerTimer = 0;
    bool StaggerWarned = false;
    float LateralSpeed = 0; ///< m/s to the right, in speed mode.
    GroundVector KnockVelocity;
    float KnockTimer = 0;
    GroundVector DriftVelocity; ///< Of a boost, hop or landing slide.
    bool Boosting = false;
    float BoostAmount = 0;
    float DriftSeconds = 0.3f;
    float DriftDistance = 0; ///< Drifted this frame.

    // Flight.
    bool Airborne = false;
    float VerticalSpeed = 0;
    float Gravity = 9.81f;
    float GroundHeight = 0; ///< Of what is under the feet.
    float ThrustShare = 0;  ///< Of the hover thrust used this frame.
    float Shake = 0;        ///< 0..1, also the squat after a landing.
    float JumpStartHeight = 0, PeakHeight = 0, AirTime = 0;
    int Landings = 0;
    float LandingSpeed = 0, LandingHeight = 0, LandingDrop = 0, LastFlightSeconds = 0, LastRise = 0;

    // Held by an enemy's claw.
    bool Held = false;
    float Struggle = 0;       ///< 0..1.
    bool WalkerDirty = false; ///< The engine walker must take the controller's position.

    // Gait.
    float StepDistance = 0; ///< Metres since the last footstep.
    bool LeftNext = true;
    float GaitDirection = 1;              ///< 1 forward, -1 backward.
    std::vector<FootstepEvent> Footsteps; ///< Of this frame.

    // Measured times and rates, for the readouts. A clock of -1 is idle.
    float TopSpeedClock = -1, TopSpeedSeconds = 0;
    float StopClock = -1, StopSeconds = 0;
    float TurnSum = 0, TurnTime = 0, TurnRate = 0;
    float TwistSum = 0, TwistTime = 0, TwistRate = 0;

    DriveMode WalkerMode;
    WalkerSlot Walker;
    const Engine::CollisionWorld* WalkerWorld = nullptr;
    std::uint64_t WalkerFirstDynamic = 0;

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
