/*
 * Checks the secret code that unlocks the Classic profile, from single key presses to the card
 * that announces it. The first checks feed a detector with presses and time, without any window.
 * The later ones follow the unlock into the settings document, the list of profiles, the title
 * screen and the card's fading. The profile checks change one loaded list step by step, so their
 * order counts.
 */
#include "Checks/ControlChecks.h"
#include "Checks/ControlFixtures.h"

#include "Controls/ControlProfile.h"
#include "Controls/UnlockCode.h"
#include "Mech/GameLog.h"
#include "Menus/BootSequence.h"
#include "Menus/GameSettingsFile.h"

#include <algorithm>

namespace {

constexpr std::size_t kSteps = UnlockCodeDetector::kSteps;
// Written out here a second time, so that a change to the detector's own sequence shows up as a
// failure.
constexpr std::array<UnlockStep, kSteps> kCode{UnlockStep::Down, UnlockStep::Down,  UnlockStep::Right,  UnlockStep::Up,
                                               UnlockStep::Left, UnlockStep::Right, UnlockStep::Confirm};
// A letter key's code is its capital letter.
constexpr std::array<int, kSteps> kLetters{'S', 'S', 'D', 'W', 'A', 'D', 'C'};
// Virtual-key codes: 40, 39, 38 and 37 are Down, Right, Up and Left, 13 is Enter.
constexpr std::array<int, kSteps> kArrows{40, 40, 39, 38, 37, 39, 13};
constexpr std::array<int, kSteps> kButtons{Engine::PadDown, Engine::PadDown,  Engine::PadRight, Engine::PadUp,
                                           Engine::PadLeft, Engine::PadRight, Engine::PadA};
constexpr const char* kLetterText = "S S D W A D C";
constexpr const char* kButtonText = "Down Down Right Up Left Right A";

// The pauses are measured against this: one a little longer, one half as long.
constexpr float kTimeout = 3;

using Presses = std::span<const int>;

/// What the detector made of some presses.
struct FeedOutcome {
    int Taken = 0; ///< As the next step of the code.
    bool UnlockedEarly = false;

    // Seven presses taken, and the detector still locked when the last one came.
    bool IsWholeCode() const { return Taken == static_cast<int>(kSteps) && !UnlockedEarly; }
};

// Looks at the lock before each press, so the unlock by the last press isn't early. A detector
// that is unlocked from the start does count as early.
template <typename Press>
FeedOutcome Feed(UnlockCodeDetector& detector, Presses presses, const Press& press) {
    FeedOutcome outcome;
    for (const int code : presses) {
        outcome.UnlockedEarly |= detector.Unlocked;
        if (press(code)) ++outcome.Taken;
    }
    return outcome;
}

FeedOutcome FeedKeys(UnlockCodeDetector& detector, Presses keys) {
    return Feed(detector, keys, [&](int key) { return detector.FeedKey(key); });
}

FeedOutcome FeedButtons(UnlockCodeDetector& detector, Presses buttons) {
    return Feed(detector, buttons, [&](int button) { return detector.FeedPadButton(button); });
}

void CheckSteps(Checker& checker) {
    CheckReport(checker, fmt::format("the code is {} steps: keyboard {}, gamepad {}", kSteps, kLetterText, kButtonText),
                kLetters.size() == kSteps && kArrows.size() == kSteps && kButtons.size() == kSteps);

    // Each position is compared on all three devices, so one wrong mapping is enough to fail.
    bool same = true;
    for (std::size_t step = 0; step < kSteps; ++step)
        same &= UnlockCodeDetector::StepFromKey(kLetters[step]) == kCode[step] &&
                UnlockCodeDetector::StepFromKey(kArrows[step]) == kCode[step] &&
                UnlockCodeDetector::StepFromPadButton(kButtons[step]) == kCode[step];
    CheckReport(checker, "W/S/A/D/C, the arrows with Enter, and the d-pad with A are the code's steps", same);

    // These must give no step at all, or the title would take them for the code and no longer for
    // 'any key'.
    constexpr int kOtherKeys[] = {32, 27, 112, 117, 'X', 'Q', 9, 16, 1}, kOtherButtons[] = {1, 2, 3, 7, 6, 4, 9};
    CheckReport(
        checker,
        "Space, Esc, F-keys, X, Q, Tab, B, Y, Menu, View and the shoulders are not steps (they stay 'any key')",
        std::ranges::none_of(kOtherKeys, [](int key) { return UnlockCodeDetector::StepFromKey(key).has_value(); }) &&
            std::ranges::none_of(kOtherButtons,
                                 [](int button) { return UnlockCodeDetector::StepFromPadButton(button).has_value(); }));
}

void CheckDevices(Checker& checker) {
    UnlockCodeDetector keyboard;
    const FeedOutcome letters = FeedKeys(keyboard, kLetters);
    CheckReport(checker,
                fmt::format("keyboard: {} unlocks Classic, all {} presses taken by the code, none before the last",
                            kLetterText, kSteps),
                letters.IsWholeCode() && keyboard.Unlocked);
    // Asking takes the event away, so the second call must find nothing. The two calls run in this
    // order.
    const bool first = keyboard.TakeUnlockEvent(), second = keyboard.TakeUnlockEvent();
    CheckReport(checker, "the frame it unlocks is reported once (the sound and the badge)", first && !second);
    // Neither the progress nor a new event may move once the detector is unlocked.
    CheckReport(checker, "once unlocked the code isn't listened for: S is 'any key' again",
                !keyboard.FeedKey('S') && keyboard.Progress == 0 && !keyboard.TakeUnlockEvent());

    UnlockCodeDetector arrows;
    CheckReport(checker, "keyboard: the arrow keys and Enter unlock it too",
                FeedKeys(arrows, kArrows).IsWholeCode() && arrows.Unlocked);

    UnlockCodeDetector pad;
    CheckReport(checker,
                fmt::format("gamepad: {} unlocks Classic, every press taken, none before the last", kButtonText),
                FeedButtons(pad, kButtons).IsWholeCode() && pad.Unlocked && pad.TakeUnlockEvent());

    UnlockCodeDetector both;
    // S S D on the keyboard, then Up Left Right A on the pad: three and four steps make the seven.
    FeedKeys(both, Presses(kLetters).first(3));
    FeedButtons(both, Presses(kButtons).last(4));
    CheckReport(checker, "the keyboard and the pad can share one code (the steps are the same)", both.Unlocked);
}

void CheckMistakes(Checker& checker) {
    const Presses letters = kLetters;
    UnlockCodeDetector wrong;
    // Five of the seven steps, S S D W A, so that D and C alone would finish the code if the wrong
    // key didn't reset it.
    FeedKeys(wrong, letters.first(5));
    const bool xTaken = wrong.FeedKey('X');
    const int progress = wrong.Progress;
    // Neither D nor C begins the code, so from the start none of them is taken.
    const int taken = FeedKeys(wrong, letters.last(2)).Taken;
    CheckReport(checker, "a wrong key (X after S S D W A) isn't taken and starts the code over: D C alone don't unlock",
                !xTaken && progress == 0 && taken == 0 && !wrong.Unlocked);
    // Uses the same detector, to show that a mistake doesn't lock the player out.
    const bool whole = FeedKeys(wrong, letters).Taken == static_cast<int>(kSteps);
    CheckReport(checker, "the whole code typed again unlocks", whole && wrong.Unlocked);

    UnlockCodeDetector third;
    // One S and then the whole code make the eight presses S S S D W A D C. Seven must be taken,
    // and D can only be the third step if the last two S stand as the code's first two.
    const int before = FeedKeys(third, letters.first(1)).Taken;
    const int after = FeedKeys(third, letters).Taken;
    CheckReport(checker,
                "a third S is a wrong step that counts as the first again (S S S D W A D C unlocks; that S is 'any "
                "key')",
                before + after == static_cast<int>(kSteps) && third.Unlocked);
}

void CheckPauses(Checker& checker) {
    const Presses letters = kLetters;
    // Gives the progress after a pause between the code's second step and its third, and types the rest.
    const auto pause = [&](UnlockCodeDetector& detector, float seconds) {
        // Leaves the detector at two steps; only the updates that follow let its time pass.
        FeedKeys(detector, letters.first(2));
        for (float time = 0; time < seconds; time += kPlayStep) detector.Update(kPlayStep);
        // Read before the remaining letters are typed, as they would change it.
        const int progress = detector.Progress;
        FeedKeys(detector, letters.last(5));
        return progress;
    };
    UnlockCodeDetector left, brief;
    // 3.1 s, just past the timeout. The rest, D W A D C, has no S to begin the code with, so it
    // can't unlock.
    const int progress = pause(left, kTimeout + 0.1f);
    CheckReport(checker,
                fmt::format("{:.0f} s idle after S S starts the code over (D W A D C then don't unlock)", kTimeout),
                progress == 0 && !left.Unlocked);
    // 1.5 s of waiting keep S S, and the other five letters complete the code. Only the lock is
    // looked at here.
    pause(brief, kTimeout / 2);
    CheckReport(checker, "a shorter pause keeps the progress", brief.Unlocked);
}

void CheckSettings(Checker& checker) {
    UnlockCodeDetector unlocked;
    // Set directly and not by the code, so no event may come of it: the sound and the badge belong
    // to the moment of unlocking.
    unlocked.Unlocked = true;
    CheckReport(checker, "unlocked from the settings: no code is taken, nothing to report",
                !unlocked.FeedKey('S') && !unlocked.TakeUnlockEvent());

    GameSettings saved, loaded;
    saved.ClassicUnlocked = true;
    Engine::JsonValue document = Engine::JsonValue::MakeObject();
    WriteGameSettings(saved, saved.Graphics, saved.Render, document);
    const Engine::JsonValue* controls = document.Find("controls");
    const bool written = controls && controls->Find("classicUnlocked");
    // Goes through the text, as a file would. If that doesn't parse, the loaded settings stay
    // locked and the check fails.
    if (const auto parsed = Engine::JsonValue::Parse(document.Dump())) ReadGameSettings(*parsed, loaded);
    CheckReport(checker, "the unlock is saved as controls.classicUnlocked and loads back",
                written && loaded.ClassicUnlocked);

    GameSettings without;
    // A document with other settings only, so the lock keeps its initial value.
    ReadGameSettings(*Engine::JsonValue::Parse(R"({ "game": { "cameraShake": 1 } })"), without);
    CheckReport(checker, "a settings file without a controls section is locked", !without.ClassicUnlocked);
}

// Expects a list in which ClassicHidden is already set, and leaves it unlocked with another
// default.
void CheckHiddenProfile(Checker& checker, ControlProfileList& profiles, int classic) {
    const int count = static_cast<int>(profiles.Profiles.size());
    const int other = (classic + 1) % count;
    // With a single profile the next one is Classic itself, and a negative index means that it
    // wasn't found. Either way hiding can't be tested, which counts as a failure.
    if (other == classic || classic < 0) {
        CheckReport(checker, "a second profile to make the default for the hidden check", false);
        return;
    }
    // The default is never hidden, so Classic has to lose that place first.
    profiles.DefaultIndex = other;
    const std::string& name = profiles.Profiles[static_cast<std::size_t>(other)].Id;
    // One profile fewer is offered, and stepping on never lands on Classic, not even from Classic
    // itself.
    CheckReport(checker,
                fmt::format("hidden behind {} as the default: Classic is left out (offered {} of {}), F6 from {} skips "
                            "it",
                            name, profiles.Count(), count, name),
                !profiles.IsAvailable(classic) && profiles.Count() == count - 1 &&
                    profiles.NextAvailable(other) != classic && profiles.NextAvailable(classic) != classic);

    profiles.ClassicUnlocked = true;
    // Asks from the profile before Classic, counted around the end: with three profiles and
    // Classic at 0 that is 2.
    CheckReport(checker, "unlocked: Classic is offered again and F6 reaches it",
                profiles.Count() == count && profiles.NextAvailable((classic + count - 1) % count) == classic);
}

void CheckProfiles(Checker& checker) {
    ControlProfileList profiles;
    // Reads the game's own list, so this also fails when the shipped file changes.
    profiles.Load();
    const int count = static_cast<int>(profiles.Profiles.size()), classic = profiles.Find("Classic");
    CheckReport(checker,
                fmt::format("Assets/Controls/Profiles.json: classicHidden is {} and Classic is {}the default (inert "
                            "until #122)",
                            profiles.ClassicHidden, classic == profiles.DefaultIndex ? "" : "not "),
                classic >= 0 && !profiles.ClassicHidden);
    // Stepping on from Classic gives its neighbour, and from the last profile the first, so the
    // cycle closes.
    CheckReport(checker,
                fmt::format("today every profile is offered ({} of {}) and F6 cycles through all of them",
                            profiles.Count(), count),
                profiles.Count() == count && count >= 2 &&
                    profiles.NextAvailable(classic) == (std::max(classic, 0) + 1) % count &&
                    profiles.NextAvailable(count - 1) == 0);

    // Changed in memory only. The flag stays set for the check of the hidden profile, which needs
    // it.
    profiles.ClassicHidden = true;
    CheckReport(checker, "hiding Classic while it is the default hides nothing (the default is never hidden)",
                profiles.Count() == count && profiles.IsAvailable(classic));
    CheckHiddenProfile(checker, profiles, classic);
}

void CheckTitle(Checker& checker) {
    BootSequence boot;
    boot.Enter(BootStage::Title);
    CheckReport(checker, "the title has no badge until the unlock", !boot.ClassicBadge);
    boot.ClassicBadge = true;
    // Starts the badge's time at 0, so that a single update must carry it above 0 while the stage
    // stays the title.
    boot.BadgeTime = 0;
    boot.Update(kPlayStep, false);
    CheckReport(checker, "after the unlock the title shows the CLASSIC badge",
                boot.ClassicBadge && boot.Stage == BootStage::Title && boot.BadgeTime > 0);
}

/// Here the fades run by the time that the card has left.
void CheckCard(Checker& checker) {
    constexpr float kCardSeconds = 5;
    CheckReport(checker, "the card is not showing until Classic mode is entered", UnlockBannerAlpha(0) == 0);
    float left = kCardSeconds;
    // Counts the time left down in steps, stopping at 0, and gives the alpha at that point. Each
    // call goes on from where the last one ended.
    const auto run = [&](float seconds) {
        for (float time = 0; time < seconds; time += kPlayStep) left = std::max(0.0f, left - kPlayStep);
        return UnlockBannerAlpha(left);
    };
    // The three are evaluated in this order: at 5 s left, at about 4 s, and at about 0.2 s, where
    // the card must be fading but not yet gone.
    const float start = UnlockBannerAlpha(left), shown = run(1), ending = run(3.8f);
    // More than the 0.2 s that remain, so the time left must stop at exactly 0.
    run(0.5f);
    CheckReport(checker,
                fmt::format("the card fades in ({:.2f} at 0 s, {:.2f} at 1 s), holds, fades out ({:.2f} near the end) "
                            "and is gone after {:.0f} s",
                            start, shown, ending, kCardSeconds),
                start == 0 && shown > 0.99f && ending > 0 && ending < 0.5f && left == 0);

    // The lines are joined so that the words may stand in any of them.
    const std::string text = Join({kUnlockBadgeText, kUnlockTitleText, kUnlockLineText}, " ");
    CheckReport(checker, "the card says it is the original 2026 walking tank",
                text.find("CLASSIC") != std::string::npos && text.find("2026") != std::string::npos &&
                    text.find("walking tank") != std::string::npos);
}

} // namespace

// Needs nothing of the run: the suite makes its own detectors and settings and loads the profiles
// itself.
int RunClassicUnlockChecks(const CheckRun&) {
    Checker checker{"Classic"};
    CheckSteps(checker);
    CheckDevices(checker);
    CheckMistakes(checker);
    CheckPauses(checker);
    CheckSettings(checker);
    CheckProfiles(checker);
    CheckTitle(checker);
    CheckCard(checker);
    LogGame("Classic: {} failed", checker.Failures);
    return checker.Failures;
}
