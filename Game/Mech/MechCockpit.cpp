/*
 * Gives AI pilots a cockpit built from their class's own cockpit definition. UseClassCockpits sets
 * two hooks in the shared GetMechCockpits() record: Make builds a ClassCockpit for a mech, and
 * FindOpenHatch tells others where an open hatch can be hit. Each cockpit keeps its own camera
 * health, which Update wears down and both Report and Sees read.
 */
#include "Mech/MechCockpit.h"

#include "Mech/CameraDamage.h"
#include "Mech/Hatch.h"
#include "Mech/MechController.h"
#include "Mech/MechMath.h"

#include "Physics/VectorMath.h"

#include <cmath>

using DirectX::XMFLOAT3;
using Engine::operator-;

namespace {

constexpr float kEyeShare = 0.92f; ///< Of a mech's height: where its main camera sits.

/// The same cameras and the same hatch that the player has.
class ClassCockpit : public MechCockpit {
public:
    ClassCockpit(const MechController& mech, const MechHealth& health, int seed) : m_Def(CockpitFor(mech.Class.Name)) {
        m_Damage.Reset(m_Def, m_Cameras, health, static_cast<std::uint32_t>(seed));
    }

    void Update(float dt, MechController& mech, const MechHealth& health, bool openHatch) override {
        m_Damage.Update(dt, m_Def, m_Cameras, health, LoadCameraDamage());
        // Toggle flips the goal, so it may run only when the wish differs from it; called every
        // frame, it would keep reversing the hatch.
        if (openHatch != m_Hatch.WantOpen) m_Hatch.Toggle();
        HatchStep(m_Hatch, dt, mech, m_Def.Hatch.OpenSeconds);
    }

    CameraReport Report(const MechController& mech) const override {
        CameraReport report{.Blind = AllMainCamerasLost(m_Def, m_Cameras)};
        if (report.Blind) return report;
        report.Degraded = ActiveViewCamera(m_Def, m_Cameras).State == CameraState::Degraded;
        report.MainHeight = kEyeShare * mech.CurrentHeight();
        return report;
    }

    bool Sees(const MechController& mech, const XMFLOAT3& point) const override {
        const XMFLOAT3 way = point - CockpitEyeTransform(mech);
        // Heading 0 looks along +Z and 90 along +X. A direction of -170 with the torso at 170
        // gives -340, which wraps to 20.
        const float yaw = Wrap180(std::atan2(way.x, way.z) * kDegreesPerRadian - mech.TorsoHeading);
        const float pitch = std::atan2(way.y, std::hypot(way.x, way.z)) * kDegreesPerRadian;
        return m_Def.CameraCovering(yaw, pitch, &m_Cameras) >= 0;
    }

private:
    // A reference, so the definition that CockpitFor returns must outlive the cockpit.
    const CockpitDef& m_Def;
    CameraHealth m_Cameras;
    CameraDamageState m_Damage;
    HatchMotion m_Hatch;
};

} // namespace

void UseClassCockpits() {
    GetMechCockpits().Make = [](const MechController& mech, const MechHealth& health, int seed) {
        return std::make_unique<ClassCockpit>(mech, health, seed);
    };
    GetMechCockpits().FindOpenHatch = [](const MechController& mech) -> std::optional<OpenHatch> {
        const CockpitHatch& hatch = CockpitFor(mech.Class.Name).Hatch;
        // A hatch at exactly MinOpen already counts as open.
        if (mech.HatchOpen < hatch.MinOpen) return std::nullopt;
        const HatchOpening opening = CockpitFrame(mech);
        return OpenHatch{opening.Centre, opening.Forward, hatch.KillArcDegrees};
    };
}
