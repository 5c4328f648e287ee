#pragma once

#include "Controls/ControlModel.h"
#include "Controls/KyrellTuning.h"

/// What the pilot of a Kyrell model asks of his mech in a frame.
struct KyrellPilot {
    float Dt = 0;
    float Heat = 0;
    MechController* Mech = nullptr;
    bool ShutDown = false;
    bool Able = false;           ///< A mech that isn't shut down or held by a claw.
    float Side = 0, Forward = 0; ///< The drive stick past its dead zone.
    bool Run = false;

    // The stick for boosts and hops, without a dead zone.
    float MoveX = 0, MoveY = 0, MoveLength = 0;
    float MoveSide = 0, MoveForward = 1; ///< Its direction.

    bool BoostPressed = false, BoostHeld = false;
    bool DoublePushed = false; ///< The stick, twice the same way.
    bool PulledBack = false;   ///< The stick, while running.

    bool IsCentred() const { return MoveLength <= 0.5f; }
};

/// Reads the pilot's hands, and remembers enough of them to know a gesture.
class KyrellStick {
public:
    KyrellPilot Read(const ControlFrame& frame, const KyrellDriveTuning& tuning, bool modern);

private:
    bool IsDoublePush(const KyrellPilot& pilot, float soonSeconds);

    float m_LastForward = 0, m_LastLength = 0;
    float m_PushTimer = -1; ///< Since the last push-out of the stick; -1: none pending.
    float m_PushSide = 0, m_PushForward = 0;
    bool m_ScriptHeld = false;
};

/// The stick, scaled so that it begins at the edge of its dead zone.
GroundVector PastDeadZone(float x, float y, float deadZone);
