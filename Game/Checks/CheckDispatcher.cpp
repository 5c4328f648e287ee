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
#include <vector>

namespace {

/// One step of the run. Its number is its place: a suite that joins takes the place that is kept for it.
struct CheckStep {
    int Place;
    int (*Run)(const CheckRun&); ///< Gives the number of failures; a step that only measures gives 0.
};

// 1 classes, 2 damage, weapons and heat, 3 power, 4 range, 5 collision, 6 HUD, 7 melee, 8 projectiles, 9 Warden, 10 AI,
// 11 audio, 12 Paragon, 13 Cyclops, 14 cockpit, 15 cockpit files, 16 cameras, 17 camera damage, 18 pilot, 19 grips,
// 20 pad layer, 21 cockpit actions, 22 lens, 23 feeds, 24 orbit, 25 Cyclops kit, 26 Cyclops feel, 27 Bulwark,
// 28 hitboxes, 29 options, 30 hangar, 31 heat, 32 reactor, 33 front end, 34 boot, 35 controls, 36 Classic unlock,
// 37 Kyrell controls, 38 Kyrell targeting, 39 Kyrell squad, 40 Kyrell missions, 41 mission start, 42 units, 43 courses,
// 44 factions, 45 ground, 46 walker trial, 47 cost of the ground.
const std::vector<CheckStep>& Steps() {
    // clang-format off
    static const std::vector<CheckStep> s_Steps{
        {1, RunClassChecks},
        {2, RunDamageChecks},
        {3, RunPowerSplitChecks},
        {4, RunRangeChecks},
        {5, RunCollisionChecks},
        {6, RunHudChecks},
        {7, RunMeleeChecks},
        {8, RunProjectileChecks},
        {9, RunWardenChecks},
        {10, RunAiChecks},
        {11, RunAudioChecks},
        {12, RunParagonChecks},
        {13, RunCyclopsChecks},
        {14, RunCockpitChecks},
        {14, RunCockpitScreenChecks},
        {15, RunCockpitFileChecks},
        {15, RunHatchChecks},
        {16, RunCamerasChecks},
        {17, RunCameraDamageChecks},
        {18, RunPilotChecks},
        {19, RunGripsChecks},
        {20, RunPadLayerChecks},
        {21, RunCockpitActionsChecks},
        {22, RunLensChecks},
        {23, RunFeedsChecks},
        {24, RunOrbitChecks},
        {25, RunCyclopsKitChecks},
        {26, RunCyclopsFeelChecks},
        {27, RunBulwarkChecks},
        {28, RunHitboxChecks},
        {29, RunOptionsChecks},
        {30, RunHangarChecks},
        {31, RunHeatChecks},
        {32, RunReactorChecks},
        {33, RunFrontEndChecks},
        {34, RunBootChecks},
        {35, RunControlsChecks},
        {36, RunClassicUnlockChecks},
        {37, RunKyrellControlsChecks},
        {38, RunKyrellTargetingChecks},
        {39, RunKyrellSquadChecks},
        {40, RunKyrellMissionChecks},
        {41, RunMissionStartChecks},
        {42, RunUnitChecks},
        {43, RunCourseChecks},
        {44, RunFactionChecks},
        {45, RunGroundChecks},
        {46, RunWalkerTrial},
        {47, MeasureTestGround},
    };
    // clang-format on
    return s_Steps;
}

} // namespace

MechClass CheckRun::Medium() const {
    const auto medium = std::ranges::find(Classes, "Medium", &MechClass::Name);
    return medium != Classes.end() ? *medium : StandardClass("Medium");
}

MechClass CheckRun::MediumAs(std::string_view name) const {
    MechClass mechClass = Medium();
    mechClass.Name = name;
    return mechClass;
}

int RunAllChecks(std::span<const MechClass> classes, const CameraTuning& classicCamera, bool recordGolden) {
    const CheckRun run{classes, classicCamera, recordGolden};
    int failures = 0;
    for (const CheckStep& step : Steps()) failures += step.Run(run);

    if (failures == 0)
        LogGame("Handling report: every class matches the spec");
    else
        ErrorGame("Handling report: {} checks off the spec", failures);
    return failures;
}
