#pragma once

#include "Mech/CameraDamage.h"
#include "Mech/Hatch.h"
#include "Mech/MechCockpit.h"

/// What a mech's main cameras are to its own pilot, and to those who aim at them.
CameraReport ReportCameras(const MechState& mech, const CockpitDef& cockpit, const CameraHealth& cameras);

/// The cockpit of a mech's class for an AI pilot: the same cameras and the same hatch that the player has.
class ClassCockpit : public MechCockpit {
public:
    ClassCockpit(const MechState& mech, const MechHealth& health, int seed);

    void Update(float dt, MechController& mech, const MechHealth& health, bool openHatch) override;
    CameraReport Report(const MechState& mech) const override { return ReportCameras(mech, m_Def, Cameras); }
    bool Sees(const MechState& mech, const DirectX::XMFLOAT3& point) const override;

    CameraHealth Cameras;

private:
    const CockpitDef& m_Def;
    CameraDamageState m_Damage;
    HatchMotion m_Hatch;
};

/// Gives AI pilots the cockpits of their mechs' classes from now on, with all that hits do to them.
void UseClassCockpits();
