/*
 * Turns a frame's input actions into a mech's drive and holds the numbers that tune it. One table
 * of rows ties a JSON key, a slider and a field of ClassicTuning together; loading, saving and the
 * tuning panel all walk it, so they agree on keys and order. MakeInput reads the two sensitivities
 * live, while the handling numbers reach a mech through Apply.
 */
#include "Controls/ClassicControlModel.h"

#include <algorithm>

namespace {

/// One tunable number: where it lives and what the panel shows.
struct Row {
    const char* Key;
    // Takes the tuning as an argument, so the same row reaches the live values, a copy or the
    // defaults.
    float& (*Value)(ClassicTuning&);
    const char* Label;
    float Min, Max;
    const char* Format;
};

constexpr Row kRows[] = {
    {"throttleStep", [](ClassicTuning& t) -> float& { return t.Handling.ThrottleStep; }, "Throttle: step past", 0.1f, 1,
     "%.2f"},
    {"throttleNudgeDelay", [](ClassicTuning& t) -> float& { return t.Handling.ThrottleNudgeDelay; },
     "Throttle: nudge after", 0, 1.5f, "%.2f s"},
    {"throttleNudgeRate", [](ClassicTuning& t) -> float& { return t.Handling.ThrottleNudgeRate; },
     "Throttle: nudge rate", 0.05f, 2, "%.2f /s"},
    {"throttleDeadZone", [](ClassicTuning& t) -> float& { return t.Handling.ThrottleDeadZone; },
     "Throttle: stick dead zone", 0, 0.5f, "%.2f"},
    {"aimPitchUp", [](ClassicTuning& t) -> float& { return t.Handling.AimPitchUp; }, "Aim: pitch up to", 0, 60,
     "%.0f deg"},
    {"aimPitchDown", [](ClassicTuning& t) -> float& { return t.Handling.AimPitchDown; }, "Aim: pitch down to", 0, 60,
     "%.0f deg"},
    {"mouseSensitivity", [](ClassicTuning& t) -> float& { return t.MouseSensitivity; }, "Aim: mouse sensitivity", 0.1f,
     4, "%.2f x"},
    {"padSensitivity", [](ClassicTuning& t) -> float& { return t.PadSensitivity; }, "Aim: pad sensitivity", 0.1f, 4,
     "%.2f x"},
};

} // namespace

std::string_view ClassicControlModel::Description() const {
    return "Walking tank (#4): the throttle steps through 5 detents, A/D turn the legs, the mouse or right stick aims "
           "the torso";
}

void ClassicControlModel::LoadTuning(const Engine::JsonValue& tuning) {
    // Comes first so that a key the object lacks falls back to its default and not to the number
    // loaded before.
    ResetTuning();
    for (const Row& row : kRows) Engine::GetJsonFloat(tuning, row.Key, row.Value(Tuning));
}

Engine::JsonValue ClassicControlModel::SaveTuning() const {
    // The rows hand out non-const references, which a const method can't take from its own Tuning.
    ClassicTuning tuning = Tuning;
    Engine::JsonValue object = Engine::JsonValue::MakeObject();
    for (const Row& row : kRows) Engine::SetJsonFloat(object, row.Key, row.Value(tuning));
    return object;
}

std::vector<TuningSlider> ClassicControlModel::TuningSliders() {
    ClassicTuning defaults;
    std::vector<TuningSlider> sliders;
    for (const Row& row : kRows)
        sliders.push_back({row.Key, row.Label, &row.Value(Tuning), row.Value(defaults), row.Min, row.Max, row.Format});
    return sliders;
}

MechInput ClassicControlModel::MakeInput(const ControlFrame& frame) {
    MechInput input;
    if (!frame.Input) return input;
    const Engine::InputSystem& actions = *frame.Input;

    const Engine::InputAction& drive = actions.GetAction("Drive");
    input.ThrottleAxis = drive.ValueY();
    input.TurnAxis = drive.ValueX();
    if (frame.AimEnabled) {
        const Engine::InputAction& aim = actions.GetAction("Aim");
        // The divisor is the view's zoom: at sensitivity 1 and divisor 4, an aim value of 8 gives
        // a delta of 2. The floor keeps a divisor of 0 from dividing by zero.
        const float scale =
            (actions.UsingPad ? Tuning.PadSensitivity : Tuning.MouseSensitivity) / std::max(0.001f, frame.AimDivisor);
        input.AimYawDelta = aim.ValueX() * scale;
        input.AimPitchDelta = aim.ValueY() * scale;
    }
    input.CentreTorso = actions.GetAction("CenterTorso").IsPressed();
    input.FullStop = actions.GetAction("FullStop").IsPressed();
    input.BraceToggle = actions.GetAction("Brace").IsPressed();
    input.CrouchToggle = actions.GetAction("Crouch").IsPressed();
    return input;
}
