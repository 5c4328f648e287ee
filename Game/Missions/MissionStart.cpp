/*
 * Turns the reason for a mission's start into options, then runs its opening as a small state
 * machine. Begin stores the options and either waits or goes straight on, Launch ends the wait,
 * and Step watches the reactor until it leaves its Starting phase. The caller owns the
 * StartupState and hands the same one to each call.
 */
#include "Missions/MissionStart.h"

#include "Mech/GameLog.h"
#include "Mech/StartupState.h"

namespace {

constexpr int kStyleShort = 1, kStyleOff = 2;
constexpr float kAutoLaunchSeconds = 2;

} // namespace

MissionStartOptions MakeMissionStartOptions(const MissionStartPolicy& policy) {
    MissionStartOptions options{.Style = policy.Style};
    // A retry turns style 0 into 1, but a sequence that is off stays off.
    if (policy.Again && options.Style != kStyleOff) options.Style = kStyleShort;
    options.DarkCockpit = options.Style != kStyleOff;
    options.BriefingOnMain = policy.BriefingWanted;
    if (!policy.Unattended) return options;

    options.CockpitView = options.DarkCockpit = policy.AskedForBriefing || policy.AskedForStartup;
    options.BriefingOnMain = policy.AskedForBriefing;
    options.AutoLaunch = policy.AskedForStartup;
    // Matters only when both are asked for: the briefing then stays up for 2 s. With the startup
    // alone, Begin launches at once.
    options.AutoLaunchSeconds = policy.AskedForBriefing ? kAutoLaunchSeconds : 0;
    // Launch skips the sequence when the style is off, so a run that asks to see it gets the full
    // one.
    if (policy.AskedForStartup && options.Style == kStyleOff) options.Style = 0;
    return options;
}

void MissionStart::Begin(const MissionStartOptions& options, StartupState& startup) {
    Options = options;
    Elapsed = 0;
    Phase = MissionStartPhase::Idle;
    if (options.DarkCockpit)
        startup.GoDark(true);
    else if (!options.BriefingOnMain)
        return;

    Phase = MissionStartPhase::Waiting;
    LogGame("Mission start: {}{}, sequence {}", options.DarkCockpit ? "dark cockpit" : "lit cockpit",
            options.BriefingOnMain ? ", the briefing on the main screen" : "", MissionStartName(options.Style));
    // Launch refuses unless the phase is Waiting, which is why that is set first even when there
    // is nothing to wait for.
    if (!options.BriefingOnMain) Launch(startup, false);
}

bool MissionStart::Launch(StartupState& startup, bool shortStartup) {
    if (Phase != MissionStartPhase::Waiting) return false;
    // Counts from zero again, so that the time logged at the end is that of the startup without
    // the wait.
    Elapsed = 0;
    if (!Options.DarkCockpit || Options.Style == kStyleOff) {
        if (startup.Phase != StartupPhase::Running) startup.GoRunning();
        Phase = MissionStartPhase::Idle;
        LogGame("Mission start: launched (no startup sequence)");
        return true;
    }
    if (shortStartup) Options.Style = kStyleShort;
    startup.BeginStartup(Options.Style == kStyleShort);
    Phase = MissionStartPhase::StartingUp;
    LogGame("Mission start: launched, the {} startup ({:.1f} s)", MissionStartName(Options.Style),
            startup.TotalSeconds());
    return true;
}

bool MissionStart::Step(float dt, const StartupState& startup) {
    Elapsed += std::max(dt, 0.0f);
    // Only asks for the launch: it stays true on each step until the caller calls Launch.
    if (Phase == MissionStartPhase::Waiting) return Options.AutoLaunch && Elapsed >= Options.AutoLaunchSeconds;
    if (Phase == MissionStartPhase::StartingUp && startup.Phase != StartupPhase::Starting) {
        Phase = MissionStartPhase::Idle;
        LogGame("Mission start: {} after {:.1f} s",
                startup.Phase == StartupPhase::Running ? "systems online" : "interrupted", Elapsed);
    }
    return false;
}

void MissionStart::Stop(StartupState& startup) {
    // A startup already under way is left as it is.
    if (startup.Phase == StartupPhase::Dark && startup.HoldDark) startup.GoRunning();
    Phase = MissionStartPhase::Idle;
}

std::optional<float> MissionStart::BriefingFade(const StartupState& startup) const {
    if (!Options.BriefingOnMain || Phase == MissionStartPhase::Idle) return std::nullopt;
    if (Phase == MissionStartPhase::Waiting) return 0;
    if (startup.SystemsUp() & MechSystem::Displays) return std::nullopt;
    return startup.SystemProgress(MechSystem::Displays);
}

bool MissionStart::Allows(int systems, const StartupState& startup) const {
    if (Phase == MissionStartPhase::Waiting) return false;
    // Every requested bit must be up: with 6 asked for and only 2 up, the result is 2 and the
    // answer is no.
    return Phase == MissionStartPhase::Idle || (startup.SystemsUp() & systems) == systems;
}
