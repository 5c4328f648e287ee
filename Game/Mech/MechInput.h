#pragma once

/// One frame's drive input of a mech, made by a control model, an AI pilot or a script. The default drives nothing.
struct MechInput {
    float ThrottleAxis = 0;   ///< The throttle lever's push, -1..1.
    float TurnAxis = 0;       ///< Leg turn, -1..1, positive toward positive headings.
    float AimYawDelta = 0;    ///< Degrees to move the sight this frame.
    float AimPitchDelta = 0;  ///< Degrees, positive down.
    bool CentreTorso = false; ///< The four requests are true only in the frame of their press.
    bool FullStop = false;
    bool BraceToggle = false;
    bool CrouchToggle = false;

    // Everything below counts only in speed mode, but for the torso lead at the end.
    bool SpeedMode = false;     ///< Drive by requested speeds instead of the throttle.
    float RequestedSpeed = 0;   ///< m/s forward.
    float RequestedLateral = 0; ///< m/s to the right.
    float AccelRate = 1;        ///< m/s².
    float BrakeRate = 1;        ///< m/s².

    float DashDistance = 0; ///< Above 0: a dash of so many metres over DashSeconds along (DashLateral, DashForward).
    float DashSeconds = 0.5f;
    float DashForward = -1;
    float DashLateral = 0;

    float Boost = 0; ///< 0..1.
    float BoostLateral = 0;
    float BoostForward = 1;
    float BoostSpeed = 0;      ///< m/s.
    float BoostAccel = 0;      ///< m/s².
    float DriftDamping = 0.3f; ///< Time constant with which a drift decays.
    float DriftToWalk = 0;     ///< Largest forward drift speed taken over as walking speed.

    float JumpSpeed = 0;      ///< Above 0: start a hop at this upward speed.
    float HoverThrust = 0;    ///< m/s².
    float HoverSinkLimit = 0; ///< m/s; above 0: thrust only as much as holds this descent.
    float Gravity = 9.81f;
    float AirLateral = 0; ///< Steering in the air.
    float AirForward = 0;
    float AirSpeed = 0;
    float AirAccel = 0;
    float Shake = 0; ///< Body shake to raise to, 0..1.

    bool AimAbsolute = false; ///< Turn the torso toward AimHeading at AimRate at least.
    float AimHeading = 0;
    float AimRate = 0;
};
