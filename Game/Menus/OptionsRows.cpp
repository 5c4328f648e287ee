/*
 * Turns references to the player's values into toggles, sliders and choices. Each slider or choice
 * gets one closure that reads the value and one that converts, rounds or clamps what was picked,
 * stores it and reports the change. The closures copy the change callback and so outlive the
 * OptionsRows object, but they hold the values themselves by reference.
 */
#include "Menus/OptionsRows.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <utility>

using namespace Engine::UI;

namespace {

/// A slider that is held sets its value in every frame; only another one is a change.
template <typename T>
void Change(T& value, T chosen, const std::function<void()>& changed) {
    // The new value is stored before the callback runs, so the callback already sees it. For an
    // optional, going from empty to a number counts as a change, even when that number equals the
    // profile's.
    if (std::exchange(value, chosen) != chosen && changed) changed();
}

} // namespace

void OptionsRows::Toggle(std::string_view id, std::string_view label, bool& value, const EnabledIf& enabledIf) {
    Enable(AddToggle(m_List, id, label, &value, m_OnChange), enabledIf);
}

void OptionsRows::Percent(std::string_view id, std::string_view label, float min, float max, float step, float& share,
                          float unit) {
    // With a unit of 5, a shown 88 is rounded to 90 and stored as 0.9. Clamping comes after
    // rounding, so the limits hold even when they aren't multiples of the unit.
    const auto set = [&share, min, max, unit, changed = m_OnChange](float value) {
        Change(share, std::clamp(std::round(value / unit) * unit, min, max) / 100, changed);
    };
    AddSlider(
        m_List, id, label, min, max, step, [&share] { return share * 100; }, set, FormatPercent);
}

void OptionsRows::Override(std::string_view id, std::string_view label, float min, float max, float step,
                           std::optional<float>& value, float profileValue, std::function<std::string(float)> format,
                           float scale) {
    // Rounds in the units shown and only then divides by the scale: with a step of 0.5, 12.3
    // becomes 12.5. There is no clamp here.
    const auto set = [&value, step, scale, changed = m_OnChange](float shown) {
        Change(value, std::optional(std::round(shown / step) * step / scale), changed);
    };
    // Reading falls back to the profile's number without storing it, so an untouched row leaves
    // the optional empty.
    AddSlider(
        m_List, id, label, min, max, step,
        [&value, profileValue, scale] { return value.value_or(profileValue) * scale; }, set, std::move(format));
}

void OptionsRows::Factor(std::string_view id, std::string_view label, float min, float max, float step, float& value) {
    // Works in whole steps per one, so the step must divide 1 evenly. A step of 0.05 gives 20:
    // 1.23 becomes 24.6, then 25, then 1.25. Dividing by a whole number makes 1 come out exactly.
    const auto set = [&value, min, max, perOne = std::round(1 / step), changed = m_OnChange](float chosen) {
        Change(value, std::clamp(std::round(chosen * perOne) / perOne, min, max), changed);
    };
    AddSlider(
        m_List, id, label, min, max, step, [&value] { return value; }, set, FormatFactor);
}

void OptionsRows::Slider(std::string_view id, std::string_view label, float min, float max, float step, float& value,
                         std::function<std::string(float)> format, const EnabledIf& enabledIf) {
    // Stores the slider's number as it comes, without rounding or clamping.
    const auto set = [&value, changed = m_OnChange](float chosen) { Change(value, chosen, changed); };
    Enable(AddSlider(
               m_List, id, label, min, max, step, [&value] { return value; }, set, std::move(format)),
           enabledIf);
}

void OptionsRows::Slider(std::string_view id, std::string_view label, float min, float max, float step, int& value,
                         std::function<std::string(float)> format, const EnabledIf& enabledIf) {
    // Clamps before rounding to the nearest whole number, so the limits should be whole
    // themselves.
    const auto set = [&value, min, max, changed = m_OnChange](float chosen) {
        Change(value, static_cast<int>(std::lround(std::clamp(chosen, min, max))), changed);
    };
    const auto get = [&value] { return static_cast<float>(value); };
    Enable(AddSlider(m_List, id, label, min, max, step, get, set, std::move(format)), enabledIf);
}

void OptionsRows::Choice(std::string_view id, std::string_view label, std::vector<std::string> options, int& value,
                         const std::function<void()>& onPick) {
    // Taken before the options are moved away below. There must be at least one option, or the
    // clamp would get an upper limit of -1.
    const int last = static_cast<int>(options.size()) - 1;
    // Reports every pick, even of the option already chosen, and calls `onPick` before the general
    // callback.
    const auto set = [&value, last, onPick, changed = m_OnChange](int index) {
        value = std::clamp(index, 0, last);
        if (onPick) onPick();
        if (changed) changed();
    };
    Choice(
        id, label, std::move(options), [&value] { return value; }, set, false);
}

void OptionsRows::Number(std::string_view id, std::string_view label, std::vector<std::string> options,
                         std::vector<int> numbers, int& value, const EnabledIf& enabledIf) {
    const int last = static_cast<int>(numbers.size()) - 1;
    // The numbers must be in rising order for the binary search. Among 30, 60 and 120, a value of
    // 75 shows as 120, and 200, past the end, is held to the last. Showing it doesn't alter the
    // value.
    const auto get = [&value, numbers, last] {
        const auto first = std::ranges::lower_bound(numbers, value);
        return std::min(static_cast<int>(first - numbers.begin()), last);
    };
    const auto set = [&value, numbers, last, changed = m_OnChange](int index) {
        // The labels and numbers are matched by position, so both lists need the same length and
        // order.
        value = numbers[static_cast<std::size_t>(std::clamp(index, 0, last))];
        if (changed) changed();
    };
    Choice(id, label, std::move(options), get, set, false, enabledIf);
}

// The other choice rows end up here. The change callback isn't called, so `set` has to report the
// change itself.
ChoiceWidget* OptionsRows::Choice(std::string_view id, std::string_view label, std::vector<std::string> options,
                                  std::function<int()> get, std::function<void(int)> set, bool wrap,
                                  const EnabledIf& enabledIf) {
    ChoiceWidget* choice = AddChoice(m_List, id, label, std::move(options), std::move(get), std::move(set));
    choice->Wrap = wrap;
    Enable(choice, enabledIf);
    return choice;
}

std::string FormatDegrees(float value) {
    return fmt::format("{:.0f}°", value);
}
