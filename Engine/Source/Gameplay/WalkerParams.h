#pragma once

#include "Platform/Math/DirectXMath.h"

#include <array>
#include <cstdint>
#include <string>

namespace Engine {

/// What a walker is doing. The numbers are stored in saved games.
enum class WalkerState : std::uint8_t {
    Standing,
    Walking,
    Braced,
    Crouched,
    Stomping,
    Boosting,
    Falling, ///< In the air, or knocked down and on the ground.
    GettingUp,
    PoweredDown,
    Destroyed, ///< Ignores all input.
    Count
};

/// What a walker can be asked to do.
enum class WalkerRequest : std::uint8_t {
    Brace,  ///< Also leaves the brace.
    Crouch, ///< Also stands up again.
    Stomp,
    Boost,
    PowerDown,
    Restart,
    KnockDown,
    Destroy,
    Count
};

/// What one state allows.
struct WalkerStateRules {
    float SpeedFactor = 0;
    float TurnFactor = 0;
    float AimFactor = 0;        ///< Share of the twist rate.
    std::uint32_t Requests = 0; ///< Bit r allows request r.

    bool operator==(const WalkerStateRules&) const = default;
};

/// The design of one walker. Metres, seconds, degrees and tonnes; speeds in km/h.
struct WalkerParams {
    std::string ClassName = "Medium";
    float Height = 12.0f;
    float Mass = 75.0f;
    float Radius = 2.5f;
    float Stride = 4.5f;                  ///< Distance between footfalls.
    float HipOffset = 1.3f;               ///< Sideways offset of a foot; also the foot travel per radian of leg turn.
    float StepHeight = 1.8f;              ///< Highest ledge climbed.
    float MaxSlope = 30.0f;               ///< Steepest walkable ground.
    float SlopeLimitAngle = 20.0f;        ///< From here on, walking downhill is slower.
    float SlopeSpeedFactor = 1.0f / 3.0f; ///< Share of the top speed that is left there.
    float TopSpeed = 26.0f;
    float ReverseSpeed = 10.0f;
    float AccelSeconds = 6.0f;  ///< From rest to top speed.
    float BrakeFactor = 0.6f;   ///< Braking time as a share of AccelSeconds.
    float WindUpSeconds = 0.3f; ///< Until the acceleration has built up.
    float StillSeconds = 0.3f;  ///< Without motion before walking ends.
    float ThrottleRate = 0.5f;  ///< Throttle per second while the axis is held.
    float HoldDelay = 0.35f;    ///< Before a held push moves the throttle on from its detent.
    float TurnRate = 25.0f;     ///< Legs, per second.
    float TurnAtSpeed = 0.7f;   ///< Share of the turn rate left at top speed.
    float TwistLimit = 100.0f;  ///< Torso against legs, either way.
    float TwistRate = 55.0f;
    float CenteringFactor = 1.5f; ///< Twist rate while the torso returns to the legs.
    float PitchDown = 15.0f; ///< Lower limit of the aim pitch, which is positive downwards: how far up the guns reach.
    float PitchUp = 20.0f;   ///< Upper limit of the aim pitch.
    float BraceSeconds = 1.0f;
    float CrouchDrop = 0.25f; ///< Share of the height lost when crouched.
    float CrouchSeconds = 0.6f;
    float StompSeconds = 1.2f;
    float StompImpactSeconds = 0.5f; ///< From the start of a stomp to its impact.
    float StompCooldown = 8.0f;
    float BoostSeconds = 0.6f;
    float BoostStrides = 1.0f; ///< Length of a boost.
    float BoostCooldown = 12.0f;
    float GetUpDelay = 1.5f; ///< Lying before getting up.
    float GetUpSeconds = 4.0f;
    float RestartSeconds = 2.0f;
    float KnockdownSpeed = 8.0f; ///< Landing faster (m/s) knocks down.
    float Gravity = 9.81f;
    std::array<WalkerStateRules, static_cast<int>(WalkerState::Count)> States{{
        {1, 1, 1, 0b11011111},
        {1, 1, 1, 0b11011111},
        {0, 0, 1, 0b11010001},
        {1.0f / 3.0f, 1, 1, 0b11010010},
        {0, 0, 1, 0b11010000},
        {1, 0, 1, 0b11010000},
        {0, 0, 0, 0b10000000},
        {0, 0, 0, 0b11000000},
        {0, 0, 0, 0b11100000},
        {0, 0, 0, 0},
    }};
    std::string SourcePath; ///< The class file that the design came from; no step reads it.

    const WalkerStateRules& Rules(WalkerState state) const { return States[static_cast<int>(state)]; }

    bool operator==(const WalkerParams&) const = default;
};

/// The pilot's wishes for one step.
struct WalkerInput {
    float ThrottleAxis = 0;
    float TurnAxis = 0;
    float TorsoAxis = 0; ///< Degrees of aim to add in this step.
    float PitchAxis = 0; ///< Degrees of aim pitch to add in this step, positive downwards.
    bool Centre = false;
    bool Stop = false;
    bool Brace = false;
    bool Crouch = false;
    bool Stomp = false;
    bool Boost = false;
    DirectX::XMFLOAT2 BoostDirection{0, 1}; ///< Sideways and forward, relative to the legs.
};

} // namespace Engine
