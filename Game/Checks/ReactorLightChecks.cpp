/*
 * Checks what the cockpit shows while a reactor trips and restarts: display power, warning lamps,
 * cabin light and the startup checklist. LitCockpit turns the mech's live state into light levels
 * and counts. The dark check and the returning-lights check use one cockpit in turn, and the
 * second goes on from the darkness that the first leaves, so their order matters. The remaining
 * checks cover the startup styles' data and a start from a held dark state.
 */
#include "Checks/ReactorLightChecks.h"

#include "Factions/FactionBook.h"
#include "Screens/ScreenPanels.h"
#include "Screens/WarningLamps.h"

#include <cmath>

namespace {

// Display and lamp numbers run from 0 up to these counts. The lamps are cast to WarningLamp and
// the displays passed to ScreenPowerLevel, so counts and indices must agree with both.
constexpr int kDisplays = 9, kLamps = 6;
enum Display { kMain = 0, kSensors = 2, kWeapons = 4, kMission = 5, kHeatGauge = 7 };

/// A cockpit whose mech trips and starts again, and what is to be seen of it.
struct LitCockpit : ReactorMech {
    using ReactorMech::ReactorMech;

    const StartupState& Startup() const { return Heat.Startup; }
    float Light(int display) const { return ScreenPowerLevel(display, Startup(), 0); }
    int LitDisplays() const {
        int lit = 0;
        // Any level above 0 counts as lit, a display that is still fading included.
        for (int display = 0; display < kDisplays; ++display) lit += Light(display) > 0;
        return lit;
    }
    // Counts from the given lamp upwards: LitLamps(2) looks at lamps 2 to 5 and leaves out the two
    // that may burn in the dark.
    int LitLamps(int from = 0) const {
        // Holds pointers into this cockpit and is filled for each call, so it shows the state as
        // of the last step.
        ScreenReadouts readouts;
        readouts.Mech = &Mech.State();
        readouts.Health = &Health;
        readouts.Heat = &Heat;
        int lit = 0;
        for (int lamp = from; lamp < kLamps; ++lamp)
            lit += ChecklistItemState(static_cast<WarningLamp>(lamp), readouts) > 0;
        return lit;
    }
    // Steps until the stage that unlocks the given systems has come this far. A stage already
    // passed doesn't return in the same startup, so calls have to follow the stages' order.
    void StepIntoStage(int systems, float progress) {
        StepUntil(*this, [&] {
            return Startup().Phase == StartupPhase::Starting &&
                   Startup().CurrentStage == Startup().StageUnlocking(systems) && Startup().StageProgress() >= progress;
        });
    }
};

void CheckDarkCockpit(Checker& checker, LitCockpit& cockpit) {
    const StartupState& startup = cockpit.Startup();
    // Sampled before the trip, as the baseline of a running cockpit. Each display has to be at
    // exactly full power.
    bool allOn = true;
    for (int display = 0; display < kDisplays; ++display) allOn = allOn && cockpit.Light(display) == 1;
    cockpit.Heat.Heat = 100;
    cockpit.Step();
    // Halfway, 3 to 8 of the 9 displays must still be lit. At least one is out and several are on,
    // which shows that they don't go out all together.
    StepUntil(cockpit, [&] { return startup.PowerDownProgress() >= 0.5f; });
    const int halfway = cockpit.LitDisplays();
    StepUntil(cockpit, [&] { return startup.Phase == StartupPhase::Dark; });
    CheckReport(checker,
                fmt::format("cockpit: all lit running; {} of {} still lit halfway through the power-down; dark but the "
                            "heat gauge and lamps",
                            halfway, kDisplays),
                allOn && halfway >= 3 && halfway <= 8 && cockpit.Light(kMain) == 0 && cockpit.Light(kSensors) == 0 &&
                    cockpit.Light(kWeapons) == 0 && cockpit.Light(kHeatGauge) == 1 && MainScreenBootFade(startup) == 0);
    // The levels must have settled at their ends: the dark level at 1, the other three at 0.
    CheckReport(checker,
                fmt::format("cabin: dark, the red emergency lamp ({:.1f}), screens off ({:.1f}), the eye out ({:.1f})",
                            startup.DarkLevel(), startup.DisplayLevel(), startup.SensorLevel()),
                startup.DarkLevel() == 1 && startup.ReactorLevel() == 0 && startup.DisplayLevel() == 0 &&
                    startup.SensorLevel() == 0);
    // Even before the startup begins, the checklist must be active and have one line for each
    // stage of the style.
    const StartupStatus status = StartupStatusText(cockpit.Heat, true);
    CheckReport(
        checker,
        fmt::format("dark: only the battery's lamps; the checklist says \"{}\" ({})", status.Title, status.Detail),
        cockpit.LitLamps(2) == 0 && status.Active && status.Lines.size() == startup.CurrentStyle().Stages.size());
}

void CheckReturningLights(Checker& checker, LitCockpit& cockpit) {
    const StartupState& startup = cockpit.Startup();
    // Sampled 41% into the lamps' stage, where the lamp test must show all six lamps. The cabin
    // levels are read at the same moment; they changed in an earlier stage.
    cockpit.StepIntoStage(MechSystem::Lamps, 0.41f);
    const int lit = cockpit.LitLamps();
    CheckReport(
        checker,
        fmt::format("the power bus stage: the lamp test ({} of {} lit, style \"{}\"); the reactor stage put the "
                    "cabin lamp back",
                    lit, kLamps, startup.CurrentStyle().LampTest),
        lit == kLamps && startup.DarkLevel() == 0 && startup.ReactorLevel() == 1);

    // The sum of two levels reaches 2 only when both screens are at full power.
    const auto both = [&] { return cockpit.Light(kMain) + cockpit.Light(kMission); };
    // Progress 0 is met by the first step of the stage, when at least one of the two screens must
    // still be short of full power.
    cockpit.StepIntoStage(MechSystem::Displays, 0);
    const float early = both();
    cockpit.StepIntoStage(MechSystem::Displays, 0.55f);
    // The main screen has full power here while its view is still at 0, which is the time of the
    // boot text.
    const float late = both(), fade = MainScreenBootFade(startup);
    // The view has to be in once the displays count as online. The sensors' screen is then lit
    // although the sensors' own system is still down: power to a display and the system behind it
    // are separate.
    StepUntil(cockpit, [&] { return (startup.SystemsUp() & MechSystem::Displays) != 0; });
    const float in = MainScreenBootFade(startup);
    CheckReport(
        checker,
        fmt::format("the displays stage: the screens light in order ({:.1f} -> {:.1f}), the boot text before the "
                    "view ({:.2f} at 55%), then it's in ({:.1f})",
                    early, late, fade, in),
        early < 2 && late == 2 && fade == 0 && in == 1 && cockpit.Light(kSensors) == 1 &&
            !(startup.SystemsUp() & MechSystem::Sensors));
}

// A negative length counts as 0, so lengths of 2, -1 and 3 add up to 5.
float StageSeconds(const StartupStyle& style) {
    float seconds = 0;
    for (const StartupStage& stage : style.Stages) seconds += std::max(0.0f, stage.Seconds);
    return seconds;
}

} // namespace

void CheckReactorLighting(Checker& checker, const MechClass& medium) {
    LitCockpit cockpit(medium);
    CheckDarkCockpit(checker, cockpit);
    CheckReturningLights(checker, cockpit);
}

void CheckStartupStyles(Checker& checker) {
    // This reference is used until the end, across further lookups, so StartupStyleFor must hand
    // out styles that stay where they are.
    const StartupStyle& standard = StartupStyleFor("standard");
    const float seconds = StageSeconds(standard);
    CheckReport(checker,
                fmt::format("the standard startup: {} stages, {:.1f} s at x1, from Assets/Mechs/Startup/standard.json",
                            standard.Stages.size(), seconds),
                standard.Stages.size() == 6 && std::abs(seconds - 7.5f) < 0.01f && standard.Name == "Standard");

    FactionBook book;
    // An empty book would skip the loop and pass without testing anything, so it fails here.
    bool ok = book.LoadFactions() && !book.Factions.empty();
    std::string list;
    for (const Faction& faction : book.Factions) {
        const StartupStyle& style = StartupStyleFor(faction.Startup);
        list += fmt::format("{}: {} \"{}\"; ", faction.Id, style.Id, style.Logo);
        // An unknown style falls back to the standard one, so comparing the id with the faction's
        // entry is what reveals a missing style. The logo must differ from the standard, while
        // stage count and total time must match it.
        ok = ok && style.Id == faction.Startup && style.Logo != standard.Logo &&
             style.Stages.size() == standard.Stages.size() && std::abs(StageSeconds(style) - seconds) < 0.0001f;
    }
    CheckReport(checker,
                fmt::format("each faction's startup style loads with its own look and the standard timing ({})", list),
                ok);
    CheckReport(checker, "a placeholder or unknown style is the standard one",
                StartupStyleFor("placeholder").Id == standard.Id && StartupStyleFor("no-such-style").Id == "standard");
}

void CheckHeldDarkStart(Checker& checker, const MechClass& medium) {
    ReactorMech mech(medium);
    StartupState& startup = mech.Heat.Startup;
    // Goes dark without a trip and holds it, so being cold isn't enough to start; BeginStartup has
    // to end it.
    startup.GoDark(true);
    bool stayedDark = true;
    for (float time = 0; time < 6; time += kCheckStep) {
        mech.Step();
        stayedDark =
            stayedDark && startup.Phase == StartupPhase::Dark && mech.Mech.State().Stance == MechStance::PoweredDown;
    }
    const bool began = startup.BeginStartup(false);
    // Counted from BeginStartup, so it should equal the startup alone, with no power-down or dark
    // time in it.
    const float time = StepUntil(mech, [&] { return startup.Phase == StartupPhase::Running; });
    CheckReport(checker,
                fmt::format("held dark (#188's mission start): stays dark cold for 6 s, then BeginStartup runs the "
                            "startup ({:.1f} s)",
                            time),
                stayedDark && began && std::abs(time - startup.TotalSeconds()) < 0.05f &&
                    mech.Mech.State().Stance != MechStance::PoweredDown);
}
