/*
 * Runs a mech's reactor through a cycle of phases: Running, PoweringDown after a trip, Dark,
 * Starting stage by stage, then Running again. Step makes the timed changes, the Begin, Trip and
 * Go calls force others, and Enter carries out each of them. Stage lengths aren't stored:
 * StageDuration works them out from the style and the short flag, and progress, window and
 * remaining time build on it.
 */
#include "Mech/StartupState.h"

#include "Mech/MechMath.h"

#include <algorithm>

namespace {

/// The stages that take time in the short sequence.
constexpr int kShortSystems = MechSystem::Displays | MechSystem::Actuators;

} // namespace

const StartupStyle& StartupState::CurrentStyle() const {
    static const StartupStyle& standard = StartupStyleFor("standard");
    return Style ? *Style : standard;
}

// Stage, penalty and timers are cleared together, so no phase inherits time from the one before.
// The counters, HoldDark and ShortStartup are left to the callers.
void StartupState::Enter(StartupPhase phase) {
    Phase = phase;
    PhaseTimer = StageTimer = StagePenalty = 0;
    CurrentStage = 0;
}

bool StartupState::BeginStartup(bool shortStartup) {
    if (Phase != StartupPhase::Dark) return false;
    HoldDark = false;
    ShortStartup = shortStartup;
    // A style without stages goes straight to Running and doesn't count in CompletedStartups,
    // which only AdvanceStage raises.
    Enter(CurrentStyle().Stages.empty() ? StartupPhase::Running : StartupPhase::Starting);
    return true;
}

void StartupState::AdvanceStage() {
    ++CurrentStage;
    StageTimer = StagePenalty = 0;
    if (CurrentStage < static_cast<int>(CurrentStyle().Stages.size())) return;
    ++CompletedStartups;
    Enter(StartupPhase::Running);
}

RestartPress StartupState::PressRestart() {
    if (Phase != StartupPhase::Starting) return RestartPress::NotStarting;
    if (InWindow()) {
        ++OnTimePresses;
        AdvanceStage();
        return RestartPress::OnTime;
    }
    ++EarlyPresses;
    // The penalty lengthens the stage and moves the window later with it, so another press can
    // still hit. At the default settings a 2 s stage has its window from 1.2 to 1.6 s; after one
    // miss it runs from 1.7 to 2.1 s and the stage ends at 2.5 s.
    StagePenalty += std::max(0.0f, CurrentStyle().RestartPenaltySeconds);
    return RestartPress::Mistimed;
}

void StartupState::Trip() {
    ++Trips;
    HoldDark = ShortStartup = false;
    Enter(StartupPhase::PoweringDown);
}

void StartupState::GoDark(bool held) {
    HoldDark = held;
    Enter(StartupPhase::Dark);
}

void StartupState::GoRunning() {
    HoldDark = false;
    Enter(StartupPhase::Running);
}

void StartupState::Step(float dt, float heat) {
    PhaseTimer += dt;
    switch (Phase) {
    case StartupPhase::Running:
        break;
    case StartupPhase::PoweringDown:
        if (PhaseTimer >= PowerDownSeconds) Enter(StartupPhase::Dark);
        break;
    case StartupPhase::Dark:
        if (!HoldDark && heat < RestartHeat && PhaseTimer >= MinDarkSeconds) BeginStartup(false);
        break;
    case StartupPhase::Starting:
        StageTimer += dt;
        // One long step can finish several stages, and the time left over counts toward the next:
        // 2.3 s into a 2 s stage, the next begins with 0.3 s. Stages of no length are passed in
        // the same step. After the last stage the rest is dropped, as Running starts with cleared
        // timers.
        while (Phase == StartupPhase::Starting) {
            const float rest = StageTimer - (StageDuration(CurrentStage) + StagePenalty);
            if (rest < 0) break;
            AdvanceStage();
            if (Phase == StartupPhase::Starting) StageTimer = rest;
        }
        break;
    }
}

const StartupStage* StartupState::Stage(int index) const {
    const std::vector<StartupStage>& stages = CurrentStyle().Stages;
    return index >= 0 && index < static_cast<int>(stages.size()) ? &stages[index] : nullptr;
}

float StartupState::StageDuration(int index) const {
    const StartupStage* stage = Stage(index);
    if (!stage) return 0;
    const float seconds = std::max(0.0f, stage->Seconds);
    if (!ShortStartup) return seconds * StartupTimeScale;

    // Only stages with displays or actuators take time here, and they split ShortSeconds by their
    // normal lengths. In the built-in style 1.5 s and 1.2 s share 3 s as about 1.67 s and 1.33 s.
    // StartupTimeScale has no part in it.
    if (!(stage->Unlocks & kShortSystems)) return 0;
    float sum = 0;
    for (const StartupStage& other : CurrentStyle().Stages)
        if (other.Unlocks & kShortSystems) sum += std::max(0.0f, other.Seconds);
    return sum > 0 ? std::max(0.0f, CurrentStyle().ShortSeconds) * seconds / sum : 0;
}

int StartupState::SystemsUp() const {
    if (Phase == StartupPhase::Running) return MechSystem::All;
    int systems = 0;
    // The current stage's systems count only once it's finished. CurrentStage must not pass the
    // style's stage count, as Stage is dereferenced unchecked.
    if (Phase == StartupPhase::Starting)
        for (int index = 0; index < CurrentStage; ++index) systems |= Stage(index)->Unlocks;
    return systems;
}

float StartupState::StageProgress() const {
    if (Phase == StartupPhase::Running) return 1;
    if (Phase != StartupPhase::Starting) return 0;
    const float total = StageDuration(CurrentStage) + StagePenalty;
    return total > 0 ? Limit(StageTimer / total, 0, 1) : 1;
}

int StartupState::StageUnlocking(int systems) const {
    const std::vector<StartupStage>& stages = CurrentStyle().Stages;
    const auto stage = std::ranges::find_if(stages, [&](const StartupStage& s) { return (s.Unlocks & systems) != 0; });
    return stage == stages.end() ? -1 : static_cast<int>(stage - stages.begin());
}

float StartupState::SystemProgress(int systems) const {
    if ((SystemsUp() & systems) == systems) return 1;
    return Phase == StartupPhase::Starting && CurrentStage == StageUnlocking(systems) ? StageProgress() : 0;
}

float StartupState::TotalSeconds() const {
    float total = 0;
    for (int index = 0; Stage(index); ++index) total += StageDuration(index);
    return total;
}

float StartupState::SecondsLeft() const {
    if (Phase != StartupPhase::Starting) return 0;
    float left = std::max(0.0f, StageDuration(CurrentStage) + StagePenalty - StageTimer);
    for (int index = CurrentStage + 1; Stage(index); ++index) left += StageDuration(index);
    return left;
}

float StartupState::WindowStart() const {
    return StageDuration(CurrentStage) * Limit(CurrentStyle().RestartWindowAt, 0, 1) + StagePenalty;
}

float StartupState::WindowEnd() const {
    // The window can't outlast its stage: at the default settings a 0.8 s stage opens it at 0.48 s
    // and closes it at 0.8 s, not at 0.88 s.
    return std::min(StageDuration(CurrentStage) + StagePenalty,
                    WindowStart() + std::max(0.0f, CurrentStyle().RestartWindowSeconds));
}

float StartupState::PowerDownProgress() const {
    switch (Phase) {
    case StartupPhase::Running:
        return 0;
    case StartupPhase::PoweringDown:
        return PowerDownSeconds > 0 ? Limit(PhaseTimer / PowerDownSeconds, 0, 1) : 1;
    default:
        return 1;
    }
}

// The screens outlast the lamps when the power goes, and come up in half of their stage.

float StartupState::DisplayLevel() const {
    if (Phase == StartupPhase::PoweringDown) return 1.0f - SmoothStep(PowerDownProgress() / 0.9f);
    return SmoothStep(2.0f * SystemProgress(MechSystem::Displays));
}

float StartupState::ReactorLevel() const {
    // With PowerDownSeconds at 1.5 the lamps are out after 0.45 s, the screens after 1.35 s.
    if (Phase == StartupPhase::PoweringDown) return 1.0f - SmoothStep(PowerDownProgress() / 0.3f);
    return SmoothStep(SystemProgress(MechSystem::Reactor));
}

float StartupState::DarkLevel() const {
    return 1.0f - ReactorLevel();
}

float StartupState::SensorLevel() const {
    if (Phase == StartupPhase::PoweringDown) return 1.0f - SmoothStep(PowerDownProgress());
    return SmoothStep(SystemProgress(MechSystem::Sensors));
}
