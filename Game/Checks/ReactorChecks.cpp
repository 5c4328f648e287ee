/*
 * Trips reactors by forcing a mech's heat to 100, then steps the simulation and compares what
 * happens, and how long it takes, with the class's figures. The checks build their own mechs, so
 * they don't depend on each other's outcome; they share the checker, whose failure count is the
 * suite's result. Times come from adding up fixed steps, so the comparisons allow a small
 * tolerance. References to a mech's startup state are live: they change with each step, and values
 * needed later are copied out first.
 */
#include "Checks/Checker.h"
#include "Checks/CombatChecks.h"
#include "Checks/MechFixtures.h"
#include "Checks/ReactorLightChecks.h"

#include "Combat/WeaponSystem.h"

#include <cmath>

namespace {

// Turns a phase into a condition for the general StepUntil, and passes on the seconds that it
// counted.
float StepUntil(ReactorMech& mech, StartupPhase phase) {
    return StepUntil(mech, [&] { return mech.Heat.Startup.Phase == phase; });
}

/// Overheats a mech: it starts to power down in the one step that this takes.
void Trip(ReactorMech& mech) {
    // Setting the heat directly makes the trip independent of any weapon or movement; the step
    // after it is the one that notices the heat.
    mech.Heat.Heat = 100;
    mech.Step();
}
/// Gives the seconds that it took, the trip's step included.
float TripInto(ReactorMech& mech, StartupPhase phase) {
    Trip(mech);
    // StepUntil counts from after the trip, so the trip's own step is added here. Without it the
    // downtimes would be one step short of the sums they're compared with.
    return kCheckStep + StepUntil(mech, phase);
}

// ---- The reactor's cycle -------------------------------------------------------------------------------------------

struct CycleStep {
    // CurrentStage is read only while starting. A fixed -1 in the other phases keeps two samples
    // of the same phase equal, whatever the stage counter holds then.
    static CycleStep Of(const StartupState& startup) {
        return {startup.Phase, startup.Phase == StartupPhase::Starting ? startup.CurrentStage : -1};
    }
    // Compares phase and stage, so going from one stage to the next counts as a new step although
    // the phase stays Starting.
    bool operator==(const CycleStep&) const = default;

    StartupPhase Phase;
    int Stage; ///< -1 unless starting.
};

std::string Describe(std::span<const CycleStep> steps) {
    // Indexed by the phase's numeric value, so the names must stand in the order of StartupPhase's
    // enumerators, and a new phase needs a name here.
    constexpr const char* kNames[] = {"running", "powering down", "dark", "starting"};
    std::string text;
    for (const CycleStep& step : steps) {
        text += kNames[static_cast<int>(step.Phase)];
        // Stages count from 0 but are shown from 1: stage 0 reads "starting 1".
        if (step.Stage >= 0) text += fmt::format(" {}", step.Stage + 1);
        text += ' ';
    }
    return text;
}

// Builds the expected list and compares it with the recorded one. Six stages give 2 + 6 + 1 = 9
// entries. The comparison covers length as well as content, so a skipped, repeated or extra step
// fails.
bool IsWholeCycle(std::span<const CycleStep> steps, int stages) {
    std::vector<CycleStep> whole{{StartupPhase::PoweringDown, -1}, {StartupPhase::Dark, -1}};
    for (int stage = 0; stage < stages; ++stage) whole.push_back({StartupPhase::Starting, stage});
    whole.push_back({StartupPhase::Running, -1});
    return std::ranges::equal(steps, whole);
}

/// Goes through a whole cycle while the pilot pulls at everything.
void CheckCycle(Checker& checker, const MechClass& medium) {
    ReactorMech mech(medium);
    const StartupState& startup = mech.Heat.Startup;
    Trip(mech);
    CheckReport(checker, "100 heat (no override) trips the reactor: powering down, every system off at once",
                startup.Phase == StartupPhase::PoweringDown && startup.SystemsUp() == 0 &&
                    mech.Mech.State().Stance == MechStance::PoweredDown);

    WeaponDef gun;
    gun.HeatPerShot = 1;
    // Without a cooldown, a lack of shots can't be put down to reloading.
    gun.CooldownSeconds = 0;
    WeaponSystem weapons;
    weapons.Heat = &mech.Heat;
    weapons.SetMounts({MakeMount(gun, MechSection::RightArm, 1)});

    // Starts with the phase right after the trip, which gives the loop a last entry to compare
    // with and keeps the running phase before the trip out of the list.
    std::vector<CycleStep> steps{CycleStep::Of(startup)};
    int online = 0;
    bool inOrder = true, movedEarly = false, firedEarly = false;
    // The time limit ends the loop for a reactor that doesn't come back; the list then lacks its
    // last step and the check fails instead of hanging.
    for (float time = 0; startup.Phase != StartupPhase::Running && time < kLongestWait; time += kCheckStep) {
        // Taken before the step, so that the comparison below shows what this one step did to the
        // legs.
        const float heading = mech.Mech.State().LegHeading;
        mech.Step({.ThrottleAxis = 1, .TurnAxis = 1, .AimYawDelta = 1});
        // Many steps pass in each stage; only a change is recorded.
        if (const CycleStep step = CycleStep::Of(startup); step != steps.back()) {
            steps.push_back(step);
            // Entering stage n means that stage n - 1 has just finished, so its unlocks join the
            // expected set: on entering stage 2, those of stages 0 and 1 must be up, and nothing
            // else. Stage 0 has none before it, and the other phases carry -1.
            if (step.Stage > 0) {
                online |= startup.Stage(step.Stage - 1)->Unlocks;
                inOrder &= startup.SystemsUp() == online;
            }
        }
        const int systems = startup.SystemsUp();
        if (!(systems & MechSystem::Actuators)) movedEarly |= mech.Mech.State().LegHeading != heading;
        // Once the weapons are online a shot is allowed, so the trigger is left alone from there
        // on and the gun adds no heat to the cycle under test.
        if (systems & MechSystem::Weapons) continue;
        weapons.Update(kCheckStep, mech.Mech, &mech.Health, {.Group1 = true}, {0, 8, 400}, {});
        firedEarly |= weapons.ShotsThisFrame > 0;
    }
    const int stages = static_cast<int>(startup.CurrentStyle().Stages.size());
    CheckReport(checker, fmt::format("the phases in order: {}", Describe(steps)), IsWholeCycle(steps, stages));
    // StageUnlocking counts from 0, so with six stages the weapons must belong to stage 5.
    CheckReport(checker, "each stage brings its systems online, in order (weapons last)",
                inOrder && startup.StageUnlocking(MechSystem::Weapons) + 1 == stages);
    CheckReport(checker, "no moving or turning before the actuators stage is done, no firing before FCS",
                !movedEarly && !firedEarly);
    CheckReport(checker, fmt::format("{} startups, {} trips counted", startup.CompletedStartups, startup.Trips),
                startup.CompletedStartups == 1 && startup.Trips == 1);
}

void CheckDark(Checker& checker, const MechClass& medium) {
    ReactorMech mech(medium);
    TripInto(mech, StartupPhase::Dark);
    const float before = mech.Heat.Heat;
    // These 120 steps are taken as one second, which lets the heat lost be read directly as a
    // rate. The count has to change along with kCheckStep.
    for (int frame = 0; frame < 120; ++frame) mech.Step();
    const float shed = before - mech.Heat.Heat, rest = medium.HeatDissipationRest;
    CheckReport(checker,
                fmt::format("dark: heat sheds {:.1f}/s ({:.1f}x the rest rate {:.0f}; the class's {:.1f}x)", shed,
                            shed / rest, rest, medium.DarkCoolingFactor),
                std::abs(shed - medium.DarkCoolingFactor * rest) < 0.2f);

    // Five above the restart heat, kept on the heat scale: a restart heat of 60 gives 65.
    const float tooHot = Limit(medium.RestartHeat + 5, 0, 100);
    bool stayedDark = true;
    for (float time = 0; time < 10; time += kCheckStep) {
        // Set again before each step to undo the cooling of the last one; otherwise the mech would
        // drop below its restart heat and start.
        mech.Heat.Heat = tooHot;
        mech.Step();
        stayedDark &= mech.Heat.Startup.Phase == StartupPhase::Dark;
    }
    CheckReport(checker,
                fmt::format("dark: held 10 s while the heat stays at {:.0f} (restart below {:.0f})",
                            medium.RestartHeat + 5, medium.RestartHeat),
                stayedDark);

    // A fresh mech is needed, because the first one has already been dark for longer than 10
    // seconds and can't show the minimum.
    ReactorMech cold(medium);
    TripInto(cold, StartupPhase::Dark);
    // With no heat left, only the minimum dark time can hold back the start.
    cold.Heat.Heat = 0;
    const float dark = StepUntil(cold, [&] { return cold.Heat.Startup.Phase != StartupPhase::Dark; });
    CheckReport(checker,
                fmt::format("dark: cold at once, still dark for the minimum ({:.2f} s, min {:.1f})", dark,
                            medium.MinDarkSeconds),
                std::abs(dark - medium.MinDarkSeconds) < 0.05f);
}

void CheckDowntime(Checker& checker, const MechClass& medium) {
    ReactorMech mech(medium);
    // The startup's length is read after the run has ended, as the second declarator is evaluated
    // after the first. It's the reference for the flush and for the other classes below.
    const float downtime = TripInto(mech, StartupPhase::Running), startup = mech.Heat.Startup.TotalSeconds();
    CheckReport(checker,
                fmt::format("medium downtime from 100 at rest: {:.1f} s (13-16; startup {:.1f} s)", downtime, startup),
                downtime >= 13 && downtime <= 16);

    // Same trip as above, but flushed on reaching the dark. The flush has to be accepted, save
    // more than a second, and leave just the fixed parts: with 7.5 s of startup, 1.5 s of
    // power-down and 3 s of minimum dark, that would be 12 s.
    ReactorMech flushed(medium);
    float time = TripInto(flushed, StartupPhase::Dark);
    const bool flushes = flushed.Heat.FlushCoolant();
    time += StepUntil(flushed, StartupPhase::Running);
    const float shortest = startup + medium.PowerDownSeconds + medium.MinDarkSeconds;
    CheckReport(checker,
                fmt::format("a coolant flush in the dark: {:.1f} s instead of {:.1f} (dark only its minimum: {:.1f})",
                            time, downtime, shortest),
                flushes && time < downtime - 1 && std::abs(time - shortest) < 0.1f);

    ReactorMech overridden(medium);
    overridden.Heat.Heat = 100;
    // The override is held in the very step that would otherwise trip the reactor.
    overridden.Step({}, true);
    CheckReport(checker, "the override held at 100 prevents the trip",
                overridden.Heat.IsRunning() && overridden.Heat.Override);

    const MechClass lightClass = StandardClass("Light"), heavyClass = StandardClass("Heavy");
    ReactorMech light(lightClass), heavy(heavyClass);
    // The expected scales, 0.75 and 1.25, are written out in the check rather than taken from the
    // classes, so a changed class file shows up. A medium startup of 7.5 s asks for 5.625 s and
    // 9.375 s.
    const float lightDown = TripInto(light, StartupPhase::Running), heavyDown = TripInto(heavy, StartupPhase::Running);
    const float lightStart = light.Heat.Startup.TotalSeconds(), heavyStart = heavy.Heat.Startup.TotalSeconds();
    CheckReport(checker,
                fmt::format("per class: startup light {:.2f} s (x{:.2f}), medium {:.2f}, heavy {:.2f} (x{:.2f}); "
                            "downtime {:.1f} / {:.1f} / {:.1f} s",
                            lightStart, lightClass.StartupTimeScale, startup, heavyStart, heavyClass.StartupTimeScale,
                            lightDown, downtime, heavyDown),
                std::abs(lightStart - 0.75f * startup) < 0.01f && std::abs(heavyStart - 1.25f * startup) < 0.01f &&
                    lightDown < downtime && downtime < heavyDown);
}

void CheckSlump(Checker& checker, const MechClass& medium) {
    ReactorMech mech(medium);
    MechController& drive = mech.Mech;
    const StartupState& startup = mech.Heat.Startup;
    // An order given before the trip, so that the last check can show that it doesn't survive the
    // restart.
    drive.SetThrottle(1);
    TripInto(mech, StartupPhase::Dark);
    const float angle = drive.State().SlumpAngle();
    // Stops at the first step of the stage that unlocks the actuators, where the mech should still
    // be fully slumped. The samples that follow must be taken in this order, as each wait goes on
    // from the last.
    StepUntil(mech, [&] {
        return startup.Phase == StartupPhase::Starting &&
               startup.CurrentStage == startup.StageUnlocking(MechSystem::Actuators);
    });
    const float before = SmoothStep(drive.State().Slump);
    StepUntil(mech, [&] { return startup.StageProgress() >= 0.5f; });
    const float halfway = SmoothStep(drive.State().Slump);
    const MechStance stance = drive.State().Stance;
    StepUntil(mech, [&] { return (startup.SystemsUp() & MechSystem::Actuators) != 0; });
    // Gives the drive one step with the actuators online before its slump and stance are read.
    mech.Step();
    const float after = SmoothStep(drive.State().Slump);
    CheckReport(checker,
                fmt::format("slump: over in the power-down ({:.0f} deg in the dark), up through the actuators stage "
                            "({:.2f} -> {:.2f} -> {:.2f}), no orders until it's done",
                            angle, before, halfway, after),
                angle > 20 && before > 0.95f && halfway > 0.05f && halfway < 0.95f &&
                    stance == MechStance::PoweredDown && after < 0.05f);
    CheckReport(checker, fmt::format("up: a neutral stand (walking, throttle {:.1f})", drive.State().Throttle),
                drive.State().Stance == MechStance::Free && !drive.State().Crouching && drive.State().Throttle == 0);
}

// ---- The quick restart ---------------------------------------------------------------------------------------------

void CheckRestartPresses(Checker& checker, const MechClass& medium) {
    ReactorMech mech(medium);
    StartupState& startup = mech.Heat.Startup;
    TripInto(mech, StartupPhase::Starting);
    // Reads the live state on each call, so the same expression gives the stage's length before
    // and after the press.
    const auto stageSeconds = [&] { return startup.StageDuration(startup.CurrentStage) + startup.StagePenalty; };
    const float before = stageSeconds(), penalty = startup.CurrentStyle().RestartPenaltySeconds;
    // The press counts as early only as long as the stage's window opens later than 0.1 s in.
    StepUntil(mech, [&] { return startup.StageTimer >= 0.1f; });
    const RestartPress early = startup.PressRestart();
    CheckReport(checker,
                fmt::format("quick restart: a press early in a stage misses and adds {:.1f} s ({:.2f} -> {:.2f} s)",
                            penalty, before, stageSeconds()),
                early == RestartPress::Mistimed && std::abs(stageSeconds() - (before + penalty)) < 0.001f);

    // The phase is tested first, so the window is asked about only during a startup.
    const auto inWindow = [&] { return startup.Phase == StartupPhase::Starting && startup.InWindow(); };
    StepUntil(mech, inWindow);
    // Copied before the press, which moves to the next stage at once, without a step. The
    // comparison needs a stage to follow: after the last one, Of would give -1.
    const int stage = CycleStep::Of(startup).Stage;
    const float pressed = startup.StageTimer;
    const RestartPress onTime = startup.PressRestart();
    CheckReport(checker, fmt::format("quick restart: a press in the window ({:.2f} s in) completes the stage", pressed),
                onTime == RestartPress::OnTime && CycleStep::Of(startup).Stage == stage + 1);
}

void CheckQuickestRestart(Checker& checker, const MechClass& medium) {
    ReactorMech mech(medium);
    StartupState& startup = mech.Heat.Startup;
    TripInto(mech, StartupPhase::Starting);
    const float full = startup.TotalSeconds();
    // The condition also plays the pilot: it presses in any step that finds the window open, and
    // only then looks whether the reactor runs.
    const float taken = StepUntil(mech, [&] {
        if (startup.Phase == StartupPhase::Starting && startup.InWindow()) startup.PressRestart();
        return startup.Phase == StartupPhase::Running;
    });
    // 4.5 s instead of 7.5 gives 1 - 0.6 = 0.4. The upper bound of 0.41 leaves room for times that
    // are whole steps.
    const float saving = 1 - taken / full;
    CheckReport(checker,
                fmt::format("quick restart: every stage on time: {:.2f} s of {:.2f} (saves {:.0f}%, at most 40%)",
                            taken, full, saving * 100),
                saving > 0.35f && saving <= 0.41f);

    // One mech in one state is asked twice, so only the flag can make the difference.
    ReactorMech watched(medium);
    TripInto(watched, StartupPhase::Starting);
    CheckReport(checker, "the checklist shows the restart window, but not under KF-Faithful (no markers)",
                StartupStatusText(watched.Heat, true).ShowWindow && !StartupStatusText(watched.Heat, false).ShowWindow);
}

} // namespace

int RunReactorChecks(const CheckRun& run) {
    Checker checker{"Power"};
    const MechClass medium = run.Medium();
    CheckCycle(checker, medium);
    CheckDark(checker, medium);
    CheckDowntime(checker, medium);
    CheckSlump(checker, medium);
    CheckRestartPresses(checker, medium);
    CheckQuickestRestart(checker, medium);
    // These last checks are in ReactorLightChecks.cpp and count their failures in the same
    // checker.
    CheckReactorLighting(checker, medium);
    CheckStartupStyles(checker);
    CheckHeldDarkStart(checker, medium);
    return checker.Failures;
}
