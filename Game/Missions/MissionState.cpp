/*
 * Keeps the state of one mission and decides when it is over. Start resets everything, Launch
 * leaves the briefing, and Update then runs the clock and checks the goals on each step. End
 * settles the objectives once, after which Update only counts down to the debrief. The text
 * methods read that state and change nothing.
 */
#include "Missions/MissionState.h"

#include "Controls/KyrellTuning.h"
#include "Mech/GameLog.h"
#include "Missions/Course.h"
#include "Missions/MissionText.h"

namespace {

constexpr std::array<std::string_view, 4> kPhaseNames{"none", "briefing", "running", "debrief"};
constexpr std::array<std::string_view, 4> kEndTexts{"", "MISSION COMPLETE", "TIME UP", "MECH DESTROYED"};
constexpr float kSecondsToDebrief = 3;

/// A course also ends when it was run too slowly: that completes nothing.
std::string_view ResultText(MissionEnd reason, bool objectivesDone) {
    return reason == MissionEnd::Complete && !objectivesDone ? "MISSION OVER" : MissionEndText(reason);
}

} // namespace

std::string_view MissionPhaseName(MissionPhase phase) {
    // The value is the index, so the table must keep the order of the enum.
    return kPhaseNames[static_cast<std::size_t>(phase)];
}

std::string_view MissionEndText(MissionEnd reason) {
    return kEndTexts[static_cast<std::size_t>(reason)];
}

// Assigns a whole new state, so that no tally, end reason or course result of an earlier mission
// survives.
void MissionState::Start(const MissionPlan& plan, const KyrellBriefingTuning& tuning, bool withBriefing) {
    *this = {.State = withBriefing ? MissionPhase::Briefing : MissionPhase::Running, .Plan = plan};
    // A mission lasts at least one minute: a setting of 0.5 gives 60 s.
    TimeLeft = std::max(1.0f, tuning.MissionMinutes) * 60;
    for (const MissionObjective& objective : plan.Objectives) Progress.push_back({objective.Kind, objective.Text});
    LogGame("Mission: {} on {} ({} objectives, {:.0f} min, {} teams)", MissionPhaseName(State), plan.Map,
            plan.Objectives.size(), tuning.MissionMinutes, plan.Teams.size());
}

bool MissionState::Launch() {
    if (State != MissionPhase::Briefing) return false;
    State = MissionPhase::Running;
    LogGame("Mission: launched");
    return true;
}

void MissionState::Update(const MissionFrame& frame) {
    if (State != MissionPhase::Running) return;
    const float dt = std::max(frame.Dt, 0.0f);
    EnemiesAlive = frame.EnemiesAlive;
    // Keeps the highest total so far, so the "of 3" in the objective line doesn't shrink if fewer
    // enemies are reported later.
    EnemiesMax = std::max(EnemiesMax, frame.EnemiesTotal);
    // Stands before the check for the end, so being detected during the last three seconds still
    // counts.
    if (frame.Detected) Tally.Undetected = false;
    // The state remains Running during this delay, but the mission clock stands still and
    // IsScoring is already false.
    if (EndReason != MissionEnd::None) {
        EndDelay -= dt;
        if (EndDelay <= 0) State = MissionPhase::Debrief;
        return;
    }
    Elapsed += dt;
    TimeLeft = std::max(0.0f, TimeLeft - dt);

    // Without a goal other than survival nothing can complete the mission here, so it runs until
    // the time is up or the mech is lost.
    bool hasGoal = false, goalsDone = true;
    for (ObjectiveProgress& objective : Progress) {
        // Needs at least one enemy to have been reported, or a mission would be won before its
        // enemies appear. Once done it stays done, even if more arrive.
        if (objective.Kind == MissionGoal::Destroy && EnemiesMax > 0 && EnemiesAlive == 0) objective.Done = true;
        // Survival is settled only by End. Counted here it would stay open and block completion.
        if (objective.Kind == MissionGoal::Survive) continue;
        hasGoal = true;
        goalsDone = goalsDone && objective.Done;
    }
    // The order decides when several things happen in one step: losing the mech beats completion,
    // and completion beats the clock.
    if (frame.PlayerDestroyed) {
        Tally.LeaderLost = true;
        End(MissionEnd::MechDestroyed);
    } else if (hasGoal && goalsDone) {
        End(MissionEnd::Complete);
    } else if (TimeLeft <= 0) {
        End(MissionEnd::TimeUp);
    }
}

void MissionState::End(MissionEnd reason) {
    if (EndReason != MissionEnd::None) return;
    EndReason = reason;
    EndDelay = kSecondsToDebrief;
    for (ObjectiveProgress& objective : Progress) {
        // Running out of time still counts as having survived.
        if (objective.Kind == MissionGoal::Survive) objective.Done = reason != MissionEnd::MechDestroyed;
        // CoursePassed has to be set before this call, since a later change is no longer looked
        // at.
        if (objective.Kind == MissionGoal::Course && reason == MissionEnd::Complete && CoursePassed)
            objective.Done = true;
        objective.Failed = !objective.Done;
    }
    Tally.ObjectivesDone = std::ranges::all_of(Progress, &ObjectiveProgress::Done);
    LogGame("Mission: {} after {} ({})", ResultText(reason, Tally.ObjectivesDone), FormatClock(Elapsed),
            Tally.ObjectivesDone ? "objectives done" : "objectives not done");
}

void MissionState::RecordKill(std::string_view name, int points) {
    // Kills in the seconds between the end and the debrief are ignored.
    if (!IsScoring()) return;
    const auto known = std::ranges::find(Tally.Extras, name, &MissionTally::NamedKills::Name);
    if (known != Tally.Extras.end())
        ++known->Count;
    else
        Tally.Extras.push_back({std::string(name), 1, points});
}

std::string MissionState::ObjectiveLine() const {
    // Shows the first open objective in the order of the plan. After End none is open, as each is
    // either done or failed.
    const auto open = std::ranges::find_if(
        Progress, [](const ObjectiveProgress& objective) { return !objective.Done && !objective.Failed; });
    if (open == Progress.end())
        return Progress.empty()                                            ? "OBJECTIVE  none"
               : std::ranges::any_of(Progress, &ObjectiveProgress::Failed) ? "OBJECTIVES NOT DONE"
                                                                           : "OBJECTIVES DONE";
    if (open->Kind == MissionGoal::Destroy)
        return fmt::format("OBJECTIVE  {} ({} of {} left)", open->Text, EnemiesAlive, EnemiesMax);
    return fmt::format("OBJECTIVE  {}", open->Text);
}

std::vector<std::string> MissionState::DebriefLines(const KyrellBriefingTuning& tuning) const {
    std::vector<std::string> lines{std::string(ResultText(EndReason, Tally.ObjectivesDone)),
                                   fmt::format("Time {}  ({} left)", FormatClock(Elapsed), FormatClock(TimeLeft))};
    for (const ObjectiveProgress& objective : Progress)
        lines.push_back(fmt::format("{}  {}",
                                    objective.Done     ? "[done]"
                                    : objective.Failed ? "[failed]"
                                                       : "[open]",
                                    objective.Text));
    const ScoreSheet sheet = BuildScoreSheet(Tally, tuning);
    // Labels fill 40 columns and points 6 with their sign, so 500 reads "  +500" and the figures
    // line up with the total.
    for (const ScoreSheet::Row& row : sheet.Rows) lines.push_back(fmt::format("{:<40} {:>+6}", row.Label, row.Points));
    lines.push_back(fmt::format("{:<40} {:>6}", "TOTAL", sheet.Total));
    lines.push_back(fmt::format("RANK {}", RankLetter(sheet.Rank)));
    return lines;
}
