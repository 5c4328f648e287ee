/*
 * Runs the suites of self-checks one after another from a table and adds up their failures. Each
 * suite gets the same CheckRun, which only refers to the caller's classes and camera. A failing
 * suite doesn't stop the later ones, so one run reports everything.
 */
#include "Checks/CheckDispatcher.h"

#include "Checks/AiChecks.h"
#include "Checks/AudioChecks.h"
#include "Checks/ClassChecks.h"
#include "Checks/CockpitChecks.h"
#include "Checks/CombatChecks.h"
#include "Checks/ControlChecks.h"
#include "Checks/CyclopsChecks.h"
#include "Checks/FactionChecks.h"
#include "Checks/HudChecks.h"
#include "Checks/MenuChecks.h"
#include "Checks/MissionChecks.h"
#include "Checks/PatrolChecks.h"
#include "Checks/ScreenChecks.h"
#include "Checks/UnitChecks.h"
#include "Mech/GameLog.h"

#include <algorithm>

namespace {

/// Gives the number of its failures; a step that only measures gives 0.
using CheckStep = int (*)(const CheckRun&);

/// In their order.
constexpr CheckStep kSteps[] = {
    RunClassChecks,
    RunDamageChecks,
    RunPowerSplitChecks,
    RunRangeChecks,
    RunCollisionChecks,
    RunHudChecks,
    RunMeleeChecks,
    RunProjectileChecks,
    RunWardenChecks,
    RunAiChecks,
    RunAudioChecks,
    RunParagonChecks,
    RunCyclopsChecks,
    RunCockpitChecks,
    RunCockpitFileChecks,
    RunHatchChecks,
    RunCamerasChecks,
    RunCameraDamageChecks,
    RunPilotChecks,
    RunGripsChecks,
    RunPadLayerChecks,
    RunCockpitActionsChecks,
    RunLensChecks,
    RunFeedsChecks,
    RunOrbitChecks,
    RunCyclopsKitChecks,
    RunCyclopsFeelChecks,
    RunBulwarkChecks,
    RunHitboxChecks,
    RunOptionsChecks,
    RunHangarChecks,
    RunHeatChecks,
    RunReactorChecks,
    RunFrontEndChecks,
    RunBootChecks,
    RunControlsChecks,
    RunClassicUnlockChecks,
    RunKyrellControlsChecks,
    RunKyrellTargetingChecks,
    RunKyrellSquadChecks,
    RunKyrellMissionChecks,
    RunMissionStartChecks,
    RunUnitChecks,
    RunCourseChecks,
    RunFactionChecks,
    RunGroundChecks,
    RunWalkerTrial,
    MeasureTestGround,
};

} // namespace

// Gives a copy, which a suite may change without touching the classes that the others measure.
MechClass CheckRun::Medium() const {
    const auto medium = std::ranges::find(Classes, "Medium", &MechClass::Name);
    return medium != Classes.end() ? *medium : StandardClass("Medium");
}

MechClass CheckRun::MediumAs(std::string_view name) const {
    MechClass mechClass = Medium();
    mechClass.Name = name;
    return mechClass;
}

// The classes and the camera must live until this returns, as the run keeps a span and a reference
// to them.
int RunAllChecks(std::span<const MechClass> classes, const CameraTuning& classicCamera, bool recordGolden) {
    const CheckRun run{classes, classicCamera, recordGolden};
    int failures = 0;
    // A new suite has to be in the table to run. It must return its own failures, since nothing
    // else is counted here.
    for (const CheckStep step : kSteps) failures += step(run);

    // Steps that only measure give 0, so they can't spoil this line.
    if (failures == 0)
        LogGame("Handling report: every class matches the spec");
    else
        ErrorGame("Handling report: {} checks off the spec", failures);
    return failures;
}
