#pragma once

#include "Mech/CameraDamage.h"
#include "Mech/Hatch.h"

/// How the main cameras of a mech are, as its own pilot and those who aim at it know them.
struct CameraReport {
    bool Blind = false;    ///< All of them are lost.
    bool Degraded = false; ///< One is hurt, and still works.
    float MainHeight = 0;  ///< Of that one above the feet, in metres; 0 when none is left.
};
CameraReport ReportCameras(const MechState& mech, const CockpitDef& cockpit, const CameraHealth& cameras);

/// The cockpit of a mech's class for an AI pilot: the same cameras and the same hatch that the player has.
class ClassCockpit {
public:
    ClassCockpit(const MechState& mech, const MechHealth& health, int seed);

    void Update(float dt, MechController& mech, const MechHealth& health, bool openHatch);
    CameraReport Report(const MechState& mech) const { return ReportCameras(mech, m_Def, Cameras); }
    bool Sees(const MechState& mech, const DirectX::XMFLOAT3& point) const;
    bool SeesAhead() const; ///< Something of the quarter before its torso.

    CameraHealth Cameras;

private:
    const CockpitDef& m_Def;
    CameraDamageState m_Damage;
    HatchMotion m_Hatch;
};
