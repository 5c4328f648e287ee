#pragma once

#include "Mech/MechInput.h"
#include "Mech/MechState.h"

#include "Platform/Math/Storage.h"

#include <span>

struct CameraTuning;

// What turns, moves and shakes the player's view beside his mech. Angles are degrees, pitch grows downward.

/// The angles of the view, which follow those of the mech a little late.
struct ViewFollow {
    void Update(float dt, float targetYaw, float targetPitch, float seconds);
    /// At once.
    void Snap(float targetYaw, float targetPitch);

    float Yaw = 0, Pitch = 0;
    float LastTargetYaw = 0, LastTargetPitch = 0;
};

/// A first-order lag that follows a target moving at a constant rate, solved exactly over the frame.
float FollowLag(float current, float target, float targetStep, float dt, float seconds);

/// How far a head turns to the sides, up and down.
struct LookLimits {
    float Yaw = 0, Up = 0, Down = 0;
};

/// The pilot's head, turned from straight ahead.
struct HeadLook {
    void Turn(float yaw, float pitch, const LookLimits& limits);
    /// Back to straight ahead, unless it is held.
    void Return(float dt, float seconds);

    bool Held = false;
    float Yaw = 0, Pitch = 0;
};

/// Where the head is for a look, in cabin axes.
DirectX::XMFLOAT3 HeadOffsetFor(const CameraTuning& tuning, float lookYaw, float lookPitch);

/// The turn about a mech that stands idle.
struct IdleOrbit {
    /// Counts how long the mech stands. After the tuning's delay the orbit begins; a step that isn't idle ends it.
    void Count(float dt, bool idle, const CameraTuning& tuning);
    void Turn(float yaw, float pitch, const CameraTuning& tuning);
    /// Back behind the mech, once the orbit has ended.
    void Return(float dt, float seconds);

    bool Orbiting = false;
    float IdleTime = 0;
    float Yaw = 0, Pitch = 0;
};

/// Whether the pilot leaves the controls alone and the mech stands still.
bool ShouldIdleOrbit(const MechInput& input, const MechState& mech, const CameraTuning& tuning);

/// Footsteps and hits wind the shake up; it dies down by itself.
struct ViewShake {
    void Add(float amount);
    /// `factor` is the share of it that is felt.
    void Update(float dt, std::span<const FootstepEvent> footsteps, float factor, const CameraTuning& tuning);

    float Trauma = 0; ///< 0..1; the intensity is its square.
    float Intensity = 0;
    float Clock = 0;

    // Of the frame.
    DirectX::XMFLOAT3 Offset;
    float Yaw = 0, Pitch = 0;
};
