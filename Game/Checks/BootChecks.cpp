/*
 * Plays the boot without a window or a real clock: it steps a BootSequence by fixed frames and
 * compares the stages, times and events that come out with what is expected. The launch options,
 * the unattended loop, key presses and the texts are checked first. The attract demo is then
 * driven twice, with the driver's input moving a real MechController, to show that it does its
 * tricks on time and ends the same way in each run. The input devices' checks finish the run and
 * count toward the same failures.
 */
#include "Checks/Checker.h"
#include "Checks/ControlFixtures.h"
#include "Checks/MenuChecks.h"

#include "Mech/MechController.h"
#include "Menus/AttractDemo.h"
#include "Menus/BootCards.h"
#include "Menus/BootSequence.h"

#include <algorithm>
#include <cmath>

namespace {

using Stage = BootStage;

void CheckLaunches(Checker& checker) {
    struct Launch {
        BootLaunch Launch;
        BootStage Expected;
        const char* Text;
    };
    // The two unattended rows belong together: such a run skips the boot, unless the boot was
    // asked for.
    const Launch kLaunches[] = {
        {{}, Stage::Studio, "a normal launch starts at the studio card"},
        {{.SkipIntros = true}, Stage::Title, "skip intros (the setting or --skip-intros) starts at the title card"},
        {{.Unattended = true},
         Stage::Game,
         "an unattended run (--capture, --frames, --handling-report, smoke) goes straight to the game"},
        {{.BootGiven = true, .Unattended = true}, Stage::Studio, "an unattended run with --boot plays it"},
        {{.GameOptions = true}, Stage::Game, "game options (--map, --enemy, --play, ...) go straight to the game"},
        {{.Stage = Stage::Attract}, Stage::Attract, "--boot-stage=attract starts there"}};
    for (const Launch& each : kLaunches) CheckReport(checker, each.Text, BootStartStage(each.Launch) == each.Expected);
    // One name is capitalised and one isn't, so reading must not depend on the case of the first
    // letter. An unknown name gives no stage.
    CheckReport(checker, "stage names read back",
                ParseBootStage("Notice") == Stage::Notice && ParseBootStage("menu") == Stage::Menu &&
                    !ParseBootStage("credits"));
}

/// What a boot did while somebody pressed a key every second.
struct Recording {
    // Times runs parallel to Stages. It starts with a 0 for the first stage, which Record puts in
    // when it makes the recording.
    std::vector<BootStage> Stages;
    std::vector<float> Times{0};
    bool LoopDone = false, MenuOpened = false;
};

Recording Record(BootSequence& boot, float seconds) {
    Recording recording{{boot.Stage}};
    float time = 0;
    // Ends at the loop's end or when the menu opens; the time limit keeps a boot that does neither
    // from running forever.
    for (int frame = 0; time < seconds && !recording.LoopDone && !recording.MenuOpened; ++frame) {
        // Frames 59, 119 and so on carry a key press, which an unattended boot has to ignore.
        const BootEvents events = boot.Update(kPlayStep, frame % 60 == 59);
        time += kPlayStep;
        recording.LoopDone = events.LoopDone;
        recording.MenuOpened = events.Menu;
        // The last recorded stage serves as the previous one, so a stage is written down once, at
        // the frame that entered it.
        if (boot.Stage == recording.Stages.back()) continue;
        recording.Stages.push_back(boot.Stage);
        recording.Times.push_back(time);
    }
    return recording;
}

void CheckUnattendedBoot(Checker& checker) {
    // Short waits bring the whole loop well within the 60 s that Record is given.
    constexpr float kIdle = 2, kDemo = 5;
    BootTimings timings;
    timings.TitleIdle = kIdle;
    timings.Attract = kDemo;
    const float cards = timings.Studio + timings.Engine + timings.Notice;
    BootSequence boot;
    boot.Start(Stage::Studio, timings, true);
    const Recording run = Record(boot, 60);
    CheckReport(checker, "unattended: studio, engine, notice, title, attract, title",
                run.Stages == std::vector{Stage::Studio, Stage::Engine, Stage::Notice, Stage::Title, Stage::Attract,
                                          Stage::Title});
    // Times[4], the start of the demo, is read below, so five entries are needed. The title is
    // entry 3, after the studio, engine and notice cards.
    const bool complete = run.Times.size() >= 5;
    CheckReport(checker,
                fmt::format("unattended: the title at {:.2f} s (the cards' {:.1f} s), the demo {:.1f} s later",
                            complete ? run.Times[3] : -1, cards, kIdle),
                complete && std::abs(run.Times[3] - cards) < 0.05f &&
                    std::abs(run.Times[4] - run.Times[3] - kIdle) < 0.05f);
    CheckReport(checker, "unattended: the loop finishes (LoopDone) and input never opens the main menu",
                run.LoopDone && !run.MenuOpened);
}

void CheckKeys(Checker& checker) {
    BootSequence boot;
    boot.Start(Stage::Studio, {}, false);
    bool skips = true;
    // One press for each card: studio, engine and notice. Each must change the stage in that same
    // update.
    for (int press = 0; press < 3; ++press) {
        const BootStage before = boot.Stage;
        boot.Update(kPlayStep, true);
        skips &= boot.Stage != before;
    }
    CheckReport(checker, "a key skips each card (3 presses: the title)", skips && boot.Stage == Stage::Title);
    CheckReport(checker, "a key on the title opens the main menu",
                boot.Update(kPlayStep, true).Menu && boot.Stage == Stage::Menu);
    CheckReport(checker, "Esc on the main menu goes back to the title",
                boot.BackToTitle().Title && boot.Stage == Stage::Title);

    BootTimings timings;
    timings.TitleIdle = 1;
    BootSequence idle;
    idle.Start(Stage::Title, timings, false);
    bool started = false;
    // 70 frames are a little more than the 1 s of idling set above, so a demo that starts late
    // fails.
    for (int frame = 0; frame < 70 && !started; ++frame) started = idle.Update(kPlayStep, false).Attract;
    CheckReport(checker, "idle on the title starts the demo", started && idle.Stage == Stage::Attract);
    // The press has to end the demo and do no more: the same key must not also open the menu, nor
    // count as the end of an unattended loop.
    const BootEvents back = idle.Update(kPlayStep, true);
    CheckReport(checker, "a key in the demo goes back to the title (not the main menu)",
                back.BackFromDemo && !back.Menu && !back.LoopDone && idle.Stage == Stage::Title);
}

void CheckTexts(Checker& checker) {
    const std::string notice(NoticeText()), line = MakeStudioLine();
    const auto says = [](const std::string& text, std::string_view part) {
        return text.find(part) != std::string::npos;
    };
    CheckReport(checker, "the notice warns of photosensitive seizures and says to stop and consult a doctor",
                says(notice, "photosensitive epileptic seizures") && says(notice, "consult a doctor"));
    // These are found as parts of words and with their case, so a harmless "separated" in the
    // notice would fail on "rated".
    constexpr std::string_view kForms[] = {"Inc", "LLC", "Ltd", "GmbH", "rated", "Rating", "ESRB", "PEGI", "trademark"};
    CheckReport(checker, fmt::format("the copyright line is plain ({}), no company forms or ratings", line),
                line.size() >= 12 && says(line, StudioName()) &&
                    std::ranges::none_of(kForms, [&](auto form) { return says(notice, form) || says(line, form); }));
}

// ---- The demo ----

struct DemoResult {
    DirectX::XMFLOAT3 Place;
    float LegHeading = 0, TorsoHeading = 0;
    float SpeedAt10 = 0;
    // Both stances start as the opposite of what CheckDemo expects, so a run that never reaches
    // those times fails instead of passing by default.
    MechStance StanceAt30 = MechStance::Free, StanceAt50 = MechStance::Braced;
    bool FiredFirst = false, FiredSecond = false, Cut = false, AboveGround = true;
    int Shots = 0;
};

DemoResult RunAttractDemo(float seconds) {
    MechController mech;
    mech.Reset(StandardClass("Medium"), {}, 0);
    AttractDemoDriver driver;
    AttractView view;
    // A pointer to the live state: the driver sees each update of the mech without the view being
    // filled again.
    view.Mech = &mech.State();
    view.Heat = 20;
    view.Enemy = DirectX::XMFLOAT3{40, 6, 400};
    DemoResult result;
    int lastShot = -1;
    for (float time = 0; time < seconds; time += kPlayStep) {
        // The input is made from the state before the update, and the camera shot from the state
        // after it.
        const AttractInput play = driver.MakeInput(kPlayStep, view);
        mech.SetThrottle(play.Throttle);
        result.FiredFirst |= play.Primary;
        result.FiredSecond |= play.Secondary;
        mech.Update(kPlayStep, play.Input, {}, 2000);

        const AttractShot shot = driver.MakeShot(view);
        // A sum shows in one test whether a coordinate is infinite or not a number. The height
        // limit of 0.9 applies to cameras other than the chase camera.
        result.AboveGround &= std::isfinite(shot.Position.x + shot.Position.y + shot.Position.z) &&
                              (shot.ChaseCamera || shot.Position.y >= 0.9f);
        // Starting from -1 makes the first shot count as a change too.
        if (std::exchange(lastShot, shot.Index) != shot.Index) {
            ++result.Shots;
            result.Cut |= shot.Cut;
        }
        // Half a step to either side picks the frame nearest to the time, as a clock that adds up
        // steps seldom hits it exactly.
        const auto isAt = [&](float when) { return std::abs(driver.Clock - when) <= kPlayStep / 2; };
        if (isAt(10)) result.SpeedAt10 = mech.State().Speed;
        if (isAt(30)) result.StanceAt30 = mech.State().Stance;
        if (isAt(50)) result.StanceAt50 = mech.State().Stance;
    }
    result.Place = mech.State().Position;
    result.LegHeading = mech.State().LegHeading;
    result.TorsoHeading = mech.State().TorsoHeading;
    return result;
}

void CheckDemo(Checker& checker) {
    // Each run makes its own mech and driver, so nothing carries over from the first to the
    // second.
    const DemoResult first = RunAttractDemo(75), second = RunAttractDemo(75);
    CheckReport(
        checker,
        fmt::format("demo: walking at 10 s ({:.1f} m/s), braced at 30 s, walking again at 50 s", first.SpeedAt10),
        first.SpeedAt10 > 1 && first.StanceAt30 == MechStance::Braced && first.StanceAt50 == MechStance::Free);
    CheckReport(checker, "demo: fires the cannon and the laser", first.FiredFirst && first.FiredSecond);
    CheckReport(checker, fmt::format("demo: {} shots, each a cut, every camera above the ground", first.Shots),
                first.Shots == 11 && first.Cut && first.AboveGround);
    // Compared without a tolerance on purpose: the slightest dependence on something outside the
    // fixed steps shows up here.
    CheckReport(
        checker,
        fmt::format("demo: two runs end at the same place, bit for bit ({:.2f}, {:.2f})", first.Place.x, first.Place.z),
        first.Place == second.Place && first.LegHeading == second.LegHeading &&
            first.TorsoHeading == second.TorsoHeading);
}

} // namespace

int RunBootChecks(const CheckRun&) {
    Checker checker{"Boot"};
    CheckLaunches(checker);
    CheckUnattendedBoot(checker);
    CheckKeys(checker);
    CheckTexts(checker);
    CheckDemo(checker);
    CheckBootDevices(checker);
    return checker.Failures;
}
