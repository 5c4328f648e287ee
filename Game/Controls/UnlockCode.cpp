/*
 * Recognises a fixed sequence of seven steps from keys or pad buttons and computes how the banner
 * fades. Input is turned into a step and given to Feed, which keeps a window of the last steps;
 * Update drops an unfinished try after a pause. Completion sets a flag that TakeUnlockEvent hands
 * out once.
 */
#include "Controls/UnlockCode.h"

#include "Mech/GameLog.h"

#include "Input/InputState.h"

#include <algorithm>

namespace {

constexpr UnlockStep kCode[UnlockCodeDetector::kSteps] = {
    UnlockStep::Down, UnlockStep::Down,  UnlockStep::Right,   UnlockStep::Up,
    UnlockStep::Left, UnlockStep::Right, UnlockStep::Confirm,
};

constexpr float kPatienceSeconds = 3;

struct StepInput {
    UnlockStep Step;
    int Letter, Key, PadButton;
};
constexpr StepInput kInputs[] = {
    {UnlockStep::Up, 'W', 38, Engine::PadUp},     {UnlockStep::Down, 'S', 40, Engine::PadDown},
    {UnlockStep::Left, 'A', 37, Engine::PadLeft}, {UnlockStep::Right, 'D', 39, Engine::PadRight},
    {UnlockStep::Confirm, 'C', 13, Engine::PadA},
};

} // namespace

std::optional<UnlockStep> UnlockCodeDetector::StepFromKey(int virtualKey) {
    for (const StepInput& input : kInputs)
        if (virtualKey == input.Letter || virtualKey == input.Key) return input.Step;
    return std::nullopt;
}

std::optional<UnlockStep> UnlockCodeDetector::StepFromPadButton(int button) {
    for (const StepInput& input : kInputs)
        if (button == input.PadButton) return input.Step;
    return std::nullopt;
}

bool UnlockCodeDetector::Feed(UnlockStep step) {
    if (Unlocked) return false;
    IdleSeconds = 0;
    // Read before Progress changes. The index stays within the code because completing it sets
    // Progress back to 0.
    const UnlockStep expected = kCode[Progress];
    if (Window.size() == kSteps) Window.erase(Window.begin());
    Window.push_back(step);

    // The longest end of what was entered that begins the code: a wrong step may be the first of a new try.
    std::size_t length = Window.size();
    while (length > 0 && !std::equal(Window.end() - static_cast<std::ptrdiff_t>(length), Window.end(), kCode)) --length;
    // After Down, Down a third Down isn't the expected Right, yet the last two still begin the
    // code: Progress stays 2 and the result is false.
    Progress = static_cast<int>(length);
    if (length < kSteps) return step == expected;

    StartOver();
    Unlocked = JustUnlocked = true;
    LogGame("Classic unlocked (#117): the code on the title; Classic is offered in Options > Controls and the F6 "
            "cycle");
    return true;
}

bool UnlockCodeDetector::FeedOrStartOver(std::optional<UnlockStep> step) {
    if (step) return Feed(*step);
    StartOver();
    return false;
}

void UnlockCodeDetector::Update(float dt) {
    // With nothing begun no time is counted; Feed sets the clock to zero at each step.
    if (Progress <= 0) return;
    IdleSeconds += dt;
    if (IdleSeconds >= kPatienceSeconds) StartOver();
}

bool UnlockCodeDetector::TakeUnlockEvent() {
    return std::exchange(JustUnlocked, false);
}

void UnlockCodeDetector::StartOver() {
    Progress = 0;
    Window.clear();
}

float UnlockBannerAlpha(float seconds) {
    // Written this way round so that NaN gives 0 too. The banner is at half strength at 0.4 s,
    // full from 0.8 to 4.6 s and at half again at 4.8 s.
    if (!(seconds > 0)) return 0;
    return std::min(std::clamp(seconds / 0.8f, 0.0f, 1.0f), std::clamp((5.0f - seconds) / 0.4f, 0.0f, 1.0f));
}
