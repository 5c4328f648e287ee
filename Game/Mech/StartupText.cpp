/*
 * Words the startup state held in MechHeat at three lengths: a full status with title, detail and
 * stage checklist, a short tag and a banner. Each function picks its text by phase, changes
 * nothing and gives an empty result while the reactor is running. Times and window come from
 * StartupState's own queries, so the text follows the rules that Step and PressRestart use.
 */
#include "Mech/MechHeat.h"
#include "Mech/MechMath.h"

#include <fmt/format.h>

// The reactor's texts for cockpit and HUD.

namespace {

using StageState = StartupStageLine::StageState;

std::vector<StartupStageLine> MakeStageLines(const StartupState& startup) {
    std::vector<StartupStageLine> lines;
    for (int index = 0; const StartupStage* stage = startup.Stage(index); ++index) {
        StartupStageLine& line = lines.emplace_back();
        line.Label = stage->Label;
        // Stages still ahead, and all of them outside Starting, keep the line's default state and
        // progress.
        if (startup.Phase != StartupPhase::Starting || index > startup.CurrentStage) continue;
        const bool current = index == startup.CurrentStage;
        line.State = current ? StageState::Current : StageState::Done;
        if (current) line.Progress = startup.StageProgress();
    }
    return lines;
}

std::string DarkDetail(const MechHeat& heat) {
    const StartupState& startup = heat.Startup;
    // The same heat limit as in Step comes first, as the time alone can't bring a restart while
    // it's too hot. At heat 40 with a limit of 50, 1.2 s into a 3 s dark, the text is "heat 40:
    // restart in 1.8 s".
    if (heat.Heat >= startup.RestartHeat)
        return fmt::format("heat {:.0f} / restart below {:.0f}", heat.Heat, startup.RestartHeat);
    return fmt::format("heat {:.0f}: restart in {:.1f} s", heat.Heat,
                       std::max(0.0f, startup.MinDarkSeconds - startup.PhaseTimer));
}

} // namespace

StartupStatus StartupStatusText(const MechHeat& heat, bool withWindow) {
    const StartupState& startup = heat.Startup;
    StartupStatus status;
    if (startup.Phase == StartupPhase::Running) return status;
    status.Active = true;
    status.Lines = MakeStageLines(startup);

    if (startup.Phase == StartupPhase::PoweringDown) {
        status.Title = "REACTOR TRIP";
        status.Detail = fmt::format("heat {:.0f}: powering down", heat.Heat);
    } else if (startup.Phase == StartupPhase::Dark) {
        status.Title = startup.HoldDark ? "REACTOR OFF" : "REACTOR OFF: COOLING";
        status.Detail = startup.HoldDark ? "on battery" : DarkDetail(heat);
    } else {
        status.Title = "SYSTEM START";
        status.Detail = fmt::format("{:.1f} s", startup.SecondsLeft());
        // The penalty belongs in the total, which puts the window on the same scale as
        // StageProgress. A 2 s stage with 0.5 s of penalty has its window at 1.7 to 2.1 of 2.5 s,
        // so at 0.68 to 0.84.
        const float total = startup.StageDuration(startup.CurrentStage) + startup.StagePenalty;
        if (withWindow && total > 0) {
            status.ShowWindow = true;
            status.WindowStart = Limit(startup.WindowStart() / total, 0, 1);
            status.WindowEnd = Limit(startup.WindowEnd() / total, 0, 1);
            status.InWindow = startup.InWindow();
        }
    }
    return status;
}

std::string StartupShortText(const MechHeat& heat) {
    switch (heat.Startup.Phase) {
    case StartupPhase::PoweringDown:
        return "TRIP";
    case StartupPhase::Dark:
        return "DARK";
    case StartupPhase::Starting:
        return fmt::format("START {:.1f}", heat.Startup.SecondsLeft());
    case StartupPhase::Running:
        break;
    }
    return {};
}

std::string StartupBannerText(const MechHeat& heat) {
    switch (heat.Startup.Phase) {
    case StartupPhase::PoweringDown:
        return "REACTOR TRIP";
    case StartupPhase::Dark:
        return heat.Startup.HoldDark ? "REACTOR OFF" : "DARK: COOLING";
    case StartupPhase::Starting:
        return fmt::format("STARTING  {:.1f} s", heat.Startup.SecondsLeft());
    case StartupPhase::Running:
        break;
    }
    return {};
}
