/*
 * Runs the self-checks under the chosen drive mode and the Classic profile's camera, and turns the
 * number of failures into an exit code.
 */
#include "App/HandlingReport.h"

#include "Controls/GameOptions.h"
#include "Mech/GameLog.h"
#include "Player/Player.h"

#include <algorithm>

int ReportHandling(const GameOptions& options, const Player& player, const CheckRunner& runAllChecks) {
    SetDefaultDriveMode(options.Controller);
    const ControlProfileList& profiles = player.Controls.Profiles;
    const int classic = profiles.Find("Classic");
    const ControlProfile* profile = classic >= 0 ? &profiles.Profiles[static_cast<std::size_t>(classic)] : nullptr;
    // Find gives a negative index when there is no such profile, which leaves the pointer null;
    // then, or when the profile has no camera of its own, the loaded tuning is used.
    const CameraTuning camera = profile && profile->HasOwnCamera ? profile->Camera : LoadCameraTuning();
    const ControlProfile* current = profiles.CurrentProfile();
    LogGame("Handling report on the {} controller; no saved settings read; the run's profile {}; the class and camera "
            "checks on Classic's camera ({:.0f} m behind, {:.0f} up, {:.0f} right)",
            options.Controller == DriveMode::EngineWalker ? "engine" : "tarvek",
            current ? current->DisplayName : "none", camera.Distance, camera.Height, camera.RightOffset);

    // An empty runner counts as no failures.
    const int failures = runAllChecks ? runAllChecks(player.Mech.Roster, camera, options.RecordControlsGolden) : 0;
    // The default drive mode is set outside this function's own data, so it goes back to Game once
    // the checks are through.
    SetDefaultDriveMode(DriveMode::Game);
    return std::min(failures, 255); // all that the system keeps of an exit code; 256 would read as success
}
