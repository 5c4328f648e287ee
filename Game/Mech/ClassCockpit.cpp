/*
 * Gives an AI pilot the camera damage, hatch and field of view of its mech's class. Update changes
 * Cameras through the damage state and then moves the hatch; the sight tests and the report read
 * that same Cameras, so what has been shot away no longer sees.
 */
#include "Mech/ClassCockpit.h"

#include "Mech/MechController.h"
#include "Mech/MechMath.h"

#include "Physics/VectorMath.h"

#include <algorithm>
#include <array>
#include <cmath>

using DirectX::XMFLOAT3;
using Engine::operator-;

namespace {

constexpr float kEyeShare = 0.92f; ///< Of a mech's height: where its main camera sits.

} // namespace

CameraReport ReportCameras(const MechState& mech, const CockpitDef& cockpit, const CameraHealth& cameras) {
    CameraReport report{.Blind = AllMainCamerasLost(cockpit, cameras)};
    if (report.Blind) return report;
    report.Degraded = ActiveViewCamera(cockpit, cameras).State == CameraState::Degraded;
    report.MainHeight = kEyeShare * mech.CurrentHeight();
    return report;
}

ClassCockpit::ClassCockpit(const MechState& mech, const MechHealth& health, int seed)
    : m_Def(CockpitFor(mech.Class.Name)) {
    m_Damage.Reset(m_Def, Cameras, health, static_cast<std::uint32_t>(seed));
}

void ClassCockpit::Update(float dt, MechController& mech, const MechHealth& health, bool openHatch) {
    m_Damage.Update(dt, m_Def, Cameras, health, LoadCameraDamage());
    // Toggled only when the order differs from the present wish; a toggle on each frame would keep
    // turning the hatch back.
    if (openHatch != m_Hatch.WantOpen) m_Hatch.Toggle();
    HatchStep(m_Hatch, dt, mech, m_Def.Hatch.OpenSeconds);
}

bool ClassCockpit::Sees(const MechState& mech, const XMFLOAT3& point) const {
    const XMFLOAT3 way = point - CockpitEyeTransform(mech);
    // Measured from the torso and wrapped: a bearing of 10 with a heading of 350 gives 20, not
    // -340.
    const float yaw = Wrap180(std::atan2(way.x, way.z) * kDegreesPerRadian - mech.TorsoHeading);
    const float pitch = std::atan2(way.y, std::hypot(way.x, way.z)) * kDegreesPerRadian;
    return m_Def.CameraCovering(yaw, pitch, &Cameras) >= 0;
}

bool ClassCockpit::SeesAhead() const {
    return std::ranges::any_of(std::array{-45.0f, 0.0f, 45.0f},
                               [&](float yaw) { return m_Def.CameraCovering(yaw, 0, &Cameras) >= 0; });
}
