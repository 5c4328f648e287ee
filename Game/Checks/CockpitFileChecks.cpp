/*
 * Checks that every class's cockpit file loads, agrees with the built-in design and survives being
 * written and read again, then that eyes and pilots are where the design puts them.
 * RunCockpitFileChecks runs the file check for each class in the run and the remaining suites
 * once, all counting into one Checker whose failures it returns. Expected eye positions are worked
 * out here from the mech's height, independently of the camera code, so a change to either side
 * shows up as a distance.
 */
#include "Checks/CockpitChecks.h"
#include "Checks/CockpitFixtures.h"

#include "Core/Files.h"

#include <cmath>

using DirectX::XMFLOAT3;
using Engine::Length;
using Engine::operator-;

namespace {

// Compares the largest difference on one axis, so the tolerance holds for each axis separately and
// absorbs the rounding of numbers written as text.
bool IsSamePoint(const XMFLOAT3& a, const XMFLOAT3& b) {
    return std::max({std::abs(a.x - b.x), std::abs(a.y - b.y), std::abs(a.z - b.z)}) < 0.00001f;
}

// Compares field by field; SourcePath is left out, as ReadCockpit gets only the JSON and the
// unit's name. A new field of CockpitDef or CockpitHatch has to be added here, or losing it in the
// round trip goes unnoticed.
bool IsSameCockpit(const CockpitDef& a, const CockpitDef& b) {
    const CockpitHatch &hatchA = a.Hatch, &hatchB = b.Hatch;
    if (a.Kind != b.Kind || a.Section != b.Section || hatchA.Hinge != hatchB.Hinge || a.Grips != b.Grips) return false;
    if (!IsSamePoint(a.Offset, b.Offset) || !IsSamePoint(a.CabinSize, b.CabinSize) ||
        !IsSamePoint(hatchA.Center, hatchB.Center) || !IsNear(a.EyeHeight, b.EyeHeight, 0.00001f))
        return false;
    // Member pointers let one test serve all the hatch's plain numbers; a new one only needs its
    // entry in the array.
    return std::ranges::all_of(
        std::array{&CockpitHatch::Width, &CockpitHatch::Height, &CockpitHatch::OpenSeconds, &CockpitHatch::KillMargin,
                   &CockpitHatch::KillArcDegrees, &CockpitHatch::KillDepth, &CockpitHatch::MinOpen,
                   &CockpitHatch::MinDamage, &CockpitHatch::BlastReach},
        [&](float CockpitHatch::*number) { return IsNear(hatchA.*number, hatchB.*number, 0.00001f); });
}

void CheckFile(Checker& checker, const std::string& unit) {
    const CockpitDef& cockpit = CockpitFor(unit);
    const CockpitDef design = DesignCockpit(unit);
    CheckReport(checker,
                fmt::format("{}'s cockpit file loads ({}): {} cockpit, the pilot in the {}", unit,
                            cockpit.SourcePath.empty() ? "no file" : Engine::ToUtf8(cockpit.SourcePath),
                            CockpitKindName(cockpit.Kind), SectionName(cockpit.Section)),
                !cockpit.SourcePath.empty() && cockpit.Kind == design.Kind && cockpit.Section == design.Section);
    const Engine::JsonValue written = WriteCockpit(cockpit);
    CheckReport(checker, fmt::format("{}'s cockpit survives a round trip through its file format", unit),
                IsSameCockpit(ReadCockpit(written, unit), cockpit) && written.Find("cameras"));
}

void CheckDesign(Checker& checker) {
    // The fold is true only if each named unit has its pilot in the given section.
    const auto sitsIn = [](int section, auto... units) { return ((DesignCockpit(units).Section == section) && ...); };
    CheckReport(checker,
                "the design: the standard classes and the Bulwark in the head; the Cyclops, the Warden and the Paragon "
                "in the chest (#191)",
                sitsIn(MechSection::Head, "Light", "Medium", "Heavy", "Bulwark") &&
                    sitsIn(MechSection::CenterTorso, "Cyclops", "Warden", "Paragon") &&
                    DesignCockpit("Cyclops").Kind == CockpitKind::Monitor);
}

void CheckEyes(Checker& checker, const CheckRun& run) {
    if (const MechClass* light = FindClass(run.Classes, "Light")) {
        ChaseCamera camera;
        camera.Tuning = run.Camera;
        camera.ToggleView();
        // A place off the origin and a turned heading make the check fail if the eye misses the
        // mech's position or yaw.
        const MechController mech = PlaceMech(*light, {2, 0, -3}, 30);
        camera.Update(kCheckStep, mech.State(), nullptr, 1);
        // The forward distance scales with height: with a CockpitForward of 2, a 9 m mech has its
        // eye 1.5 m ahead.
        const GroundVector ahead = ForwardOf(30) * (light->Height / 12 * run.Camera.CockpitForward);
        const float off =
            Length(camera.Position - XMFLOAT3{2 + ahead.X, 0.92f * mech.State().CurrentHeight(), -3 + ahead.Z});
        CheckReport(checker,
                    fmt::format("the {}'s cockpit eye is unchanged ({:.4f} m from the old rule)", light->Name, off),
                    off < 0.0001f);
    }
    if (const MechClass* cyclops = FindClass(run.Classes, "Cyclops")) {
        const MechController mech = PlaceMech(*cyclops);
        const float scale = cyclops->Height / 12, waist = mech.State().HipHeight() + scale * 0.9f;
        // At a height of 12 the scale is 1 and the eye sits 0.9 + 1.9 + 0.3 = 3.1 above the hip
        // and 0.15 ahead. The 0.3 isn't scaled, so at 14.4 it is 3.66, not 3.72. X is 0 because
        // the mech stands unturned at the origin.
        const float off =
            Length(CockpitEyeTransform(mech.State()) - XMFLOAT3{0, 1.9f * scale + waist + 0.3f, 0.15f * scale});
        CheckReport(checker,
                    fmt::format("the Cyclops's seat eye is where the hard-coded cabin had it ({:.4f} m off)", off),
                    off < 0.002f);
    }
}

/// A mech that has lost a section to one blow from the front.
MechHealth Without(int section, const MechClass& mechClass) {
    MechHealth health;
    health.Reset(mechClass);
    // The damage has to exceed whatever the section can absorb, or the checks would see a damaged
    // section instead of a lost one.
    health.ApplyDamage(section, MechFacing::Front, 10000, DamageType::Ballistic);
    return health;
}

void CheckPilotLoss(Checker& checker, const CheckRun& run) {
    using namespace MechSection;
    const MechHealth medium = Without(Head, run.Medium());
    CheckReport(checker, "head loss destroys a medium (its pilot is in the head)",
                medium.Structure[Head] <= 0 && medium.IsDestroyed());
    const MechClass cyclops = ClassOrDesign(run.Classes, "Cyclops");
    const MechHealth headless = Without(Head, cyclops);
    // The same blow as for the medium must have the opposite outcome, so this fails if the pilot's
    // section is ignored and head loss is fatal to all.
    CheckReport(checker, "head loss leaves a Cyclops standing (its pilot is in the chest)",
                headless.Structure[Head] <= 0 && !headless.IsDestroyed());
    const MechHealth gutted = Without(CenterTorso, cyclops);
    // Destroyed must still be false while IsDestroyed() is true: the loss has to follow from the
    // sections' state, not from the stored flag.
    CheckReport(checker, "center torso loss still destroys a Cyclops", !gutted.Destroyed && gutted.IsDestroyed());
}

} // namespace

int RunCockpitFileChecks(const CheckRun& run) {
    Checker checker{"Cockpit"};
    for (const MechClass& mechClass : run.Classes) CheckFile(checker, mechClass.Name);
    CheckDesign(checker);
    CheckEyes(checker, run);
    CheckPilotLoss(checker, run);
    return checker.Failures;
}
