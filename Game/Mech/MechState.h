#pragma once

#include "Mech/GroundFactors.h"
#include "Mech/MechClass.h"
#include "Mech/MechMath.h"

#include "Platform/Math/Storage.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

namespace Engine {
class CollisionWorld;
class Walker;
} // namespace Engine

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

/// Everything that is true of a walking mech now: where it stands, where its legs, torso and sight point, how it moves.
/// Cameras, sounds, weapons and AI read it; only MechController changes it. Angles are degrees in -180..180, positions
/// metres with y up.
struct MechState {
    MechState() : WalkerMode(GetDefaultDriveMode()) {}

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
};
