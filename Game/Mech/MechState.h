#pragma once

#include "Mech/DriveClocks.h"
#include "Mech/GroundFactors.h"
#include "Mech/MechClass.h"
#include "Mech/MechMath.h"

#include "Platform/Math/Storage.h"

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

struct SectionBox;

/// How long the warnings of a touched wall and of the twist limit stay on.
inline constexpr float kBumpSeconds = 0.3f, kTwistLimitSeconds = 0.6f;

enum class MechStance : std::int32_t { Free, Bracing, Braced, LeavingBrace, PoweredDown };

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

/// Everything that is true of a walking mech now: where it stands, where its legs, torso and sight point, how it moves.
/// Cameras, sounds, weapons and AI get it to read; a mech that drives has a MechController, which alone changes it.
/// Angles are degrees in -180..180, positions metres with y up.
struct MechState {
    bool IsCrouched() const { return Crouching; }
    /// Crouched, or kept so by something overhead: it walks slowly.
    bool IsLow() const { return Crouching || HeldDown; }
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
    /// A vector given to the right and ahead of the legs, on the ground.
    GroundVector FromLegs(float lateral, float forward) const {
        return RightOf(LegHeading) * lateral + ForwardOf(LegHeading) * forward;
    }
    /// The torso heading that turns a direction lying `offset` degrees from the torso toward the target heading, as far
    /// as the twist allows.
    float TorsoHeadingToward(float offset, float targetHeading) const;

    /// What a class file full of nonsense makes of the numbers must not outlive the frame: false when the mech had to
    /// be put back where it stood.
    bool KeepFinite(const DirectX::XMFLOAT3& position, float legHeading);

    // Heights and boxes of the body (see BodyGeometry.h).
    float BodyHeight() const; ///< The Bulwark's body term.
    float HipHeight() const;
    float CockpitHeight() const;
    void SectionBoxes(std::array<SectionBox, 9>& boxes) const;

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
    bool HeldDown = false;  ///< It would stand up if there were room.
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
    float LateralSpeed = 0;  ///< m/s to the right, in speed mode.
    float WantedLateral = 0; ///< What is asked of it.
    GroundVector KnockVelocity;
    float KnockTimer = 0;
    GroundVector DriftVelocity; ///< Of a boost, hop or landing slide.
    bool Boosting = false;
    float BoostAmount = 0;
    float DriftSeconds = 0.3f;
    float DriftDistance = 0; ///< Drifted this frame; of a wreck, also pushed.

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
    float Struggle = 0; ///< 0..1.

    // Gait.
    float StepDistance = 0; ///< Metres since the last footstep.
    bool LeftNext = true;
    float GaitDirection = 1;              ///< 1 forward, -1 backward.
    std::vector<FootstepEvent> Footsteps; ///< Of this frame.

    DriveClocks Clocks;
};

/// The name of the detent that the throttle sits on ("Stop", "1/3", "Full"), empty between detents.
std::string_view ThrottleDetentName(const MechState& mech);
