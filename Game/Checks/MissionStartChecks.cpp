/*
 * Checks how a mission begins: which start options a policy leads to, how the dark cockpit is held
 * and launched, when control and the clock are handed over, and how a click on the briefing map
 * becomes a route point. MissionRig ties a mech with its startup state to a MissionStart and a
 * MissionState and steps them together, and StartupRun watches such a rig from the launch to the
 * end. The start checks need the Medium class; without it they count as one failure and the others
 * still run.
 */
#include "Checks/Checker.h"
#include "Checks/ClassFixtures.h"
#include "Checks/MissionChecks.h"

#include "Controls/KyrellTuning.h"
#include "Hud/BriefingScreen.h"
#include "Mech/GameLog.h"
#include "Missions/MissionStart.h"
#include "Missions/MissionState.h"

namespace {

// The values of MissionStartOptions::Style, which CheckPolicy compares as bare 0, 1 and 2.
constexpr int kFull = 0, kShort = 1, kOff = 2;

// Compares on the ground only, to within 1 cm on each axis; the height is left out.
bool IsWithinMetres(const DirectX::XMFLOAT3& a, const DirectX::XMFLOAT3& b) {
    return std::abs(a.x - b.x) < 0.01f && std::abs(a.z - b.z) < 0.01f;
}

/// One mech with its mission, before the launch and after it.
struct MissionRig : ReactorMech {
    // The base and the members exist before this body runs, so Begin can already use Heat.Startup.
    MissionRig(const MechClass& mechClass, const MissionStartOptions& options) : ReactorMech(mechClass) {
        Begin(options);
    }
    // May be called again on the same rig, as the check of the startup styles does. The mission
    // and the start get the same options: if only one of them knew of the briefing, one would wait
    // while the other ran.
    void Begin(const MissionStartOptions& options) {
        Mission.Start(DefaultMissionPlan("Checks", {}, 0, false, 500), {}, options.BriefingOnMain);
        Start.Begin(options, Heat.Startup);
    }
    // The mission and the startup are separate states and both have to be launched. Gives the
    // startup's answer.
    bool Launch(bool shortStartup = false) {
        Mission.Launch();
        return Start.Launch(Heat.Startup, shortStartup);
    }
    bool Allows(int systems) const { return Start.Allows(systems, Heat.Startup); }

    // The order matters: the heat goes first, so that Start and the Allows test below see its
    // startup as this step leaves it. The input isn't filtered here, so a mech that keeps still in
    // the dark does so by itself.
    void StepMission(const MechInput& input = {}) {
        Heat.Update(Mech, Health, kCheckStep, false);
        Start.Step(kCheckStep, Heat.Startup);
        Mech.Update(kCheckStep, input, {}, 10000);
        // Until the weapons are up the mission gets steps of 0 s. It is updated all the same, but
        // its clock stands still.
        Mission.Update({.Dt = Allows(MechSystem::Weapons) ? kCheckStep : 0});
    }
    /// Steps until the start is over. Gives the seconds.
    float StepThroughStart() {
        // The limit of 30 s ends a start that never finishes; the time returned is then far off
        // what the caller expects, and its check fails.
        float time = 0;
        for (; Start.Phase != MissionStartPhase::Idle && time < 30; time += kCheckStep) StepMission();
        return time;
    }

    MissionState Mission;
    MissionStart Start;
};

// Builds options directly, without a policy. The delay of 2 s with a briefing and 0 without
// matches what CheckPolicy expects of the unattended starts.
MissionStartOptions MakeOptions(int style, bool dark, bool briefing, bool autoLaunch = false) {
    return {.Style = style,
            .DarkCockpit = dark,
            .BriefingOnMain = briefing,
            .AutoLaunch = autoLaunch,
            .AutoLaunchSeconds = briefing ? 2.0f : 0.0f};
}

// Turns policies into options and looks at the result alone, without a rig.
void CheckPolicy(Checker& checker) {
    const auto make = [](const MissionStartPolicy& policy) { return MakeMissionStartOptions(policy); };
    // Each case names only what differs from the default policy, so an empty one stands for a
    // mission that is simply played.
    const MissionStartOptions played = make({}), off = make({.Style = 2}), again = make({.Again = true});
    CheckReport(checker, "a played mission starts dark, in the cockpit, with the briefing up and the full sequence",
                played.DarkCockpit && played.CockpitView && played.BriefingOnMain && played.Style == 0 &&
                    !played.AutoLaunch);
    // A repeat shortens the full sequence but doesn't switch one on: style 0 becomes 1, and 2
    // stays 2.
    CheckReport(checker, "a retry (a course again, a restart) uses the short sequence; Off stays off",
                again.Style == 1 && make({.Style = 2, .Again = true}).Style == 2);
    CheckReport(checker, "Off: no dark start, the briefing still in the cockpit",
                !off.DarkCockpit && off.BriefingOnMain && off.CockpitView);
    const MissionStartOptions unbriefed = make({.BriefingWanted = false});
    CheckReport(checker, "the briefing option off: still a dark start, launched at once",
                unbriefed.DarkCockpit && !unbriefed.BriefingOnMain);

    // Unattended alone turns everything off. The cases after it ask for parts of the start one at
    // a time and then together, where the briefing also delays the launch.
    const MissionStartOptions plain = make({.Unattended = true});
    CheckReport(checker, "unattended runs skip it (no dark start, no briefing, the view left alone)",
                !plain.DarkCockpit && !plain.BriefingOnMain && !plain.CockpitView);
    const MissionStartOptions startup = make({.Unattended = true, .AskedForStartup = true});
    CheckReport(checker, "unattended with --startup: dark, launched by itself at once, the sequence asked for",
                startup.DarkCockpit && !startup.BriefingOnMain && startup.AutoLaunch && startup.AutoLaunchSeconds == 0);
    const MissionStartOptions briefing = make({.Unattended = true, .AskedForBriefing = true});
    CheckReport(checker,
                "unattended with --briefing: the dark cockpit and the briefing, held for the capture (no launch)",
                briefing.DarkCockpit && briefing.BriefingOnMain && !briefing.AutoLaunch);
    const MissionStartOptions both = make({.Unattended = true, .AskedForBriefing = true, .AskedForStartup = true});
    CheckReport(checker,
                fmt::format("unattended with --briefing --startup: the briefing for {:.0f} s, then the launch",
                            both.AutoLaunchSeconds),
                both.BriefingOnMain && both.AutoLaunch && both.AutoLaunchSeconds == 2);
    // Starts true and is only ever narrowed, so one mode that doesn't come back as itself fails
    // the report.
    bool roundTrip = true;
    for (int style = 0; style < 3; ++style)
        roundTrip = roundTrip && ParseMissionStart(MissionStartName(style)) == style;
    CheckReport(checker, "the modes' ids round-trip (full, short, off)", roundTrip);
}

// ---- The full start ------------------------------------------------------------------------------------------------

/// What the pilot met on the way from the launch to the last system.
struct StartupRun {
    // Runs the start to its end within the constructor, so the fields are complete as soon as the
    // object exists. Expects a rig that has just been launched; on an idle one the loop wouldn't
    // run at all.
    explicit StartupRun(MissionRig& rig, const MechInput& input) {
        // A reference, so it follows the startup through the steps, while timeLeft is a copy of
        // the clock at the launch.
        const StartupState& startup = rig.Heat.Startup;
        const float timeLeft = rig.Mission.TimeLeft;
        for (; rig.Start.Phase != MissionStartPhase::Idle && Seconds < 30;) {
            // Read before the step, to catch a turn within this step.
            const float heading = rig.Mech.State().LegHeading;
            rig.StepMission(input);
            Seconds += kCheckStep;
            const int up = startup.SystemsUp();
            // The systems are bits of one number. While the actuators' bit is missing, a turn of
            // the legs or a permission to move counts as too early.
            if (!(up & MechSystem::Actuators)) {
                MovedEarly = MovedEarly || rig.Mech.State().LegHeading != heading || rig.Allows(MechSystem::Actuators);
            } else if (ActuatorsAt < 0) {
                // The negative start value marks a time not yet taken, so only the first step with
                // the system up is recorded, with that step included.
                ActuatorsAt = Seconds;
            }
            if (!(up & MechSystem::Weapons))
                TimerEarly = TimerEarly || rig.Mission.TimeLeft != timeLeft;
            else if (WeaponsAt < 0)
                WeaponsAt = Seconds;
            // The fade may only grow, apart from rounding: 0.2 and then 0.5 is fine, but 0.4 after
            // that clears Shrinks for good. The last value is kept, so the check can ask whether
            // it came close to 1.
            if (const auto fade = rig.Start.BriefingFade(startup)) {
                Shrinks = Shrinks && *fade >= Fade - 0.0001f;
                Fade = *fade;
            } else {
                // No fade means that the briefing isn't shown. It counts as gone properly only if
                // the displays are up by then.
                BriefingLeft = BriefingLeft || (up & MechSystem::Displays);
            }
        }
    }

    // -1 stands for never reached, so a check for a time above 0 also catches a system that never
    // came up.
    float Seconds = 0, ActuatorsAt = -1, WeaponsAt = -1;
    bool MovedEarly = false, TimerEarly = false;
    float Fade = 0;
    bool Shrinks = true, BriefingLeft = false;
};

// Follows one rig through the hold, the launch, the startup and the first second of play. The
// steps build on each other, so their order can't be changed.
void CheckFullStart(Checker& checker, const MechClass& medium) {
    MissionRig rig(medium, MakeOptions(kFull, true, true));
    const StartupState& startup = rig.Heat.Startup;
    // Looks at the rig anew at each call, so the same test serves before and after the long wait.
    const auto isHeld = [&] {
        return startup.Phase == StartupPhase::Dark && rig.Start.Phase == MissionStartPhase::Waiting;
    };
    CheckReport(checker, "a mission starts Dark (held) with the briefing on the main screen",
                isHeld() && startup.HoldDark && rig.Start.Options.BriefingOnMain &&
                    rig.Mission.State == MissionPhase::Briefing);

    // Full throttle and turn are held through the wait and the startup, so that a control let
    // through too early shows up as movement.
    const MechInput full{.ThrottleAxis = 1, .TurnAxis = 1, .AimYawDelta = 1};
    const DirectX::XMFLOAT3 start = rig.Mech.State().Position;
    // 600 steps are the 5 s named in the report, at 120 steps a second.
    for (int step = 0; step < 600; ++step) rig.StepMission(full);
    CheckReport(checker, "the briefing holds it dark (5 s at 0 heat) and the mech doesn't move",
                isHeld() &&
                    std::hypot(rig.Mech.State().Position.x - start.x, rig.Mech.State().Position.z - start.z) < 0.0001f);

    // Taken before the launch, so that ran below covers everything the clock has counted since.
    const float timeLeft = rig.Mission.TimeLeft;
    CheckReport(checker, "launch begins the startup at its first stage",
                rig.Launch() && startup.Phase == StartupPhase::Starting && startup.CurrentStage == 0 &&
                    rig.Start.Phase == MissionStartPhase::StartingUp);
    const StartupRun run(rig, full);
    // The sequence ends when the weapons come up, so the clock has hardly run by then. One more
    // second gives it something to measure.
    for (int step = 0; step < 120; ++step) rig.StepMission();
    // The clock has to have run from WeaponsAt to end. If the weapons came up at 7 s and the run
    // took 7 s, end is 8 and ran should be 1.
    const float end = run.Seconds + 1, ran = timeLeft - rig.Mission.TimeLeft;

    CheckReport(checker, fmt::format("no control before the actuators stage ({:.2f} s after launch)", run.ActuatorsAt),
                !run.MovedEarly && run.ActuatorsAt > 0);
    CheckReport(checker,
                fmt::format("the timer starts at FCS ({:.2f} s after launch; it ran {:.2f} s of the {:.2f})",
                            run.WeaponsAt, ran, end),
                !run.TimerEarly && run.WeaponsAt > run.ActuatorsAt && std::abs(ran - (end - run.WeaponsAt)) < 0.05f);
    // The weapons are the last system, so the moment they come up has to match the length of the
    // whole sequence.
    CheckReport(checker, fmt::format("the full sequence runs {:.1f} s and ends running", startup.TotalSeconds()),
                startup.Phase == StartupPhase::Running && rig.Start.Phase == MissionStartPhase::Idle &&
                    !startup.ShortStartup && std::abs(run.WeaponsAt - startup.TotalSeconds()) < 0.05f);
    CheckReport(checker,
                "the map shrinks onto the sensor screen through the displays stage, gone once the displays are up",
                run.Shrinks && run.Fade > 0.9f && run.BriefingLeft);
    CheckReport(checker, "after the start the mech is the pilot's (moves, can fire)",
                rig.Allows(MechSystem::Actuators) && rig.Allows(MechSystem::Weapons) &&
                    startup.Phase == StartupPhase::Running && rig.Heat.Heat < 80);
}

// ---- The other starts ----------------------------------------------------------------------------------------------

void CheckOtherStarts(Checker& checker, const MechClass& medium) {
    const StartupStyle& standard = StartupStyleFor("standard");
    MissionRig quick(medium, MakeOptions(kShort, true, true));
    quick.Launch();
    // The length is read before the start is stepped through, then compared with the style's own
    // figure, as is the time the steps took.
    const float total = quick.Heat.Startup.TotalSeconds(), seconds = quick.StepThroughStart();
    const float expected = quick.Heat.Startup.CurrentStyle().ShortSeconds;
    CheckReport(checker,
                fmt::format("Short: {:.2f} s (the style's {:.1f}), every system online after it", seconds, expected),
                std::abs(total - expected) < 0.01f && std::abs(seconds - expected) < 0.05f &&
                    quick.Heat.Startup.Phase == StartupPhase::Running);

    // The options ask for the full start here, and only the argument of Launch makes it short.
    MissionRig held(medium, MakeOptions(kFull, true, true));
    held.Launch(true);
    CheckReport(checker, "the launch held 1 s runs the short sequence",
                held.Heat.Startup.ShortStartup && std::abs(held.Heat.Startup.TotalSeconds() - 3) < 0.01f);

    // One step after the launch is enough, since there is no sequence to wait for. The phase read
    // before it shows that the cockpit was never dark.
    MissionRig off(medium, MakeOptions(kOff, false, true));
    const bool lit = off.Heat.Startup.Phase == StartupPhase::Running;
    off.Launch();
    off.StepMission();
    CheckReport(checker, "Off: the cockpit lit through the briefing, the mech the pilot's at launch",
                lit && off.Heat.Startup.Phase == StartupPhase::Running && off.Start.Phase == MissionStartPhase::Idle);

    // Launch isn't called: without a briefing to wait for, Begin sets the startup going by itself.
    MissionRig unbriefed(medium, MakeOptions(kFull, true, false));
    CheckReport(checker, "without the briefing the startup begins at once",
                unbriefed.Heat.Startup.Phase == StartupPhase::Starting);

    MissionRig unattended(medium, MakeOptions(kFull, true, true, true));
    float time = 0;
    bool due = false;
    // Step only reports that the launch is due, and the caller has to carry it out, as the report
    // below does. The rig's other parts aren't stepped, since the countdown needs none of them.
    // The time includes the step that came due.
    for (; !due && time < 10; time += kCheckStep) due = unattended.Start.Step(kCheckStep, unattended.Heat.Startup);
    CheckReport(checker, fmt::format("unattended --briefing --startup launches by itself after {:.2f} s", time),
                due && std::abs(time - 2) < 0.02f && unattended.Launch() &&
                    unattended.Heat.Startup.Phase == StartupPhase::Starting);

    // The constructor has already begun the mission with the style the mech came with, so the new
    // style is set and Begin runs once more with the same options.
    MissionRig styled(medium, MakeOptions(kFull, true, true));
    styled.Heat.Startup.Style = &StartupStyleFor("logo-boot");
    styled.Begin(styled.Start.Options);
    styled.Launch();
    float standardSeconds = 0;
    // The expected length comes from the standard stages, not the tested style. Stages of 1 s and
    // 2 s with a class scale of 1.5 make 4.5 s, and a negative length counts as 0.
    for (const StartupStage& stage : standard.Stages)
        standardSeconds += std::max(0.0f, stage.Seconds) * medium.StartupTimeScale;
    // The id is compared too, because a lookup that fell back to the standard style would pass on
    // timing alone.
    CheckReport(checker,
                fmt::format("the faction's startup style ({}) at the mission start: its logo, the standard timing",
                            styled.Heat.Startup.CurrentStyle().Name),
                styled.Heat.Startup.CurrentStyle().Id != "standard" &&
                    std::abs(styled.Heat.Startup.TotalSeconds() - standardSeconds) < 0.01f);
}

// ---- Points on the map ---------------------------------------------------------------------------------------------

void CheckPicking(Checker& checker) {
    // The screen gets a pointer to this plan, so the plan is declared first, and a point placed on
    // the map appears in points. The default points are cleared so that the new one is the only
    // one.
    MissionPlan plan = DefaultMissionPlan("Checks", {}, 0, false, 500);
    std::vector<RoutePoint>& points = plan.EnsureTeam(0).Points;
    points.clear();
    BriefingScreen screen;
    screen.BuildMap(BriefingMode::Briefing, {}, &plan, {});
    screen.Place = BriefingScreen::Layout::Monitor;
    screen.Rect = {512, 180, 512 + 896, 180 + 430};

    // The map lies below the header: its middle is at 960, 410.
    const float scale = 600.0f / 400;
    // The pointer is 120 px right of the middle and 60 px above it. At 1.5 m per pixel that is
    // (180, 90) m, which snaps to the cell center (190, 90). Screen y grows downward and z upward,
    // hence the positive z.
    const ScreenPoint pointer{1080, 350};
    const DirectX::XMFLOAT3 expected = SnapToCell({120 * scale, 0, 60 * scale}, 20);
    const bool placed = screen.Map.PlacePoint(screen.ScreenToWorld(pointer));
    const bool hit = placed && points.size() == 1 && IsWithinMetres(points[0].Position, expected);
    // Falls back to a made-up point, so that the message can be formatted when nothing was placed.
    const DirectX::XMFLOAT3 shown = hit ? points[0].Position : DirectX::XMFLOAT3{-1, 0, -1};
    CheckReport(checker,
                fmt::format("mouse picking in the main screen's rectangle: ({:.0f}, {:.0f}) px places the point at "
                            "({:.0f}, {:.0f}) m",
                            pointer.X, pointer.Y, shown.x, shown.z),
                hit);
    // The corner is 448 px left of the middle and 200 px above it, so (-672, 300) m. This point
    // isn't snapped, so it tests the conversion by itself.
    CheckReport(checker, "the canvas's top left corner is the view's top left on the map (north up)",
                IsWithinMetres(screen.ScreenToWorld({512, 210}), {-448 * scale, 0, 200 * scale}));
}

} // namespace

// Returns the number of failures, 0 if all passed.
int RunMissionStartChecks(const CheckRun& run) {
    Checker checker{"Mission start"};
    CheckPolicy(checker);
    const auto medium = std::ranges::find(run.Classes, "Medium", &MechClass::Name);
    // A missing class is reported as a failure, so that the start checks can't drop out unnoticed.
    if (medium == run.Classes.end()) {
        CheckReport(checker, "the Medium class is loaded", false);
    } else {
        CheckFullStart(checker, *medium);
        CheckOtherStarts(checker, *medium);
    }
    CheckPicking(checker);
    LogGame("Mission start: {} failures", checker.Failures);
    return checker.Failures;
}
