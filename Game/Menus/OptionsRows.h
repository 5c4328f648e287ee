#pragma once

#include "UI/WidgetBuilders.h"

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Adds the rows of an options page, one line each. Rows read the player's values when they are drawn and write them at
/// once; the values must outlive the list.
class OptionsRows {
public:
    using EnabledIf = std::function<bool()>;
    /// A row that can be used only now and then.
    struct Condition {
        Engine::UI::WidgetPointer Row; ///< A changed layout file takes the rows away.
        EnabledIf Holds;
    };

    /// `onChange` is called when the player has changed a value.
    OptionsRows(Engine::UI::Widget& list, std::vector<Condition>& conditions, std::function<void()> onChange = {})
        : m_List(list), m_Conditions(conditions), m_OnChange(std::move(onChange)) {}

    void Section(std::string_view title) { Engine::UI::AddSeparator(m_List, title); }
    void Text(std::string_view text) { Engine::UI::AddText(m_List, text, "text"); }
    void Hint(std::string_view text) { Engine::UI::AddText(m_List, text, "hint"); }
    void Button(std::string_view id, std::string_view label, std::function<void()> onClick) {
        Engine::UI::AddButton(m_List, id, label, std::move(onClick), "button-small");
    }

    void Toggle(std::string_view id, std::string_view label, bool& value, const EnabledIf& enabledIf = {});
    /// Percents of a share; the value is rounded to a multiple of `unit` of them.
    void Percent(std::string_view id, std::string_view label, float min, float max, float step, float& share,
                 float unit = 1);
    /// A number of the player's own in place of the profile's, which shows until he moves the slider. The value is
    /// rounded to whole steps and kept in units of which the slider shows `scale`.
    void Override(std::string_view id, std::string_view label, float min, float max, float step,
                  std::optional<float>& value, float profileValue, std::function<std::string(float)> format,
                  float scale = 1);
    /// "1.25x", in whole steps.
    void Factor(std::string_view id, std::string_view label, float min, float max, float step, float& value);
    void Slider(std::string_view id, std::string_view label, float min, float max, float step, float& value,
                std::function<std::string(float)> format, const EnabledIf& enabledIf = {});
    void Slider(std::string_view id, std::string_view label, float min, float max, float step, int& value,
                std::function<std::string(float)> format, const EnabledIf& enabledIf = {});
    /// The value is the index of the choice.
    void Choice(std::string_view id, std::string_view label, std::vector<std::string> options, int& value,
                const std::function<void()>& onPick = {});
    /// The value is one of a few rising numbers; one between them shows as the next.
    void Number(std::string_view id, std::string_view label, std::vector<std::string> options, std::vector<int> numbers,
                int& value, const EnabledIf& enabledIf = {});
    Engine::UI::ChoiceWidget* Choice(std::string_view id, std::string_view label, std::vector<std::string> options,
                                     std::function<int()> get, std::function<void(int)> set, bool wrap,
                                     const EnabledIf& enabledIf = {});

    Engine::UI::Widget& List() { return m_List; }

private:
    void Enable(Engine::UI::Widget* row, const EnabledIf& enabledIf) {
        if (enabledIf) m_Conditions.push_back({row, enabledIf});
    }

    Engine::UI::Widget& m_List;
    std::vector<Condition>& m_Conditions;
    std::function<void()> m_OnChange;
};

/// "65°"
std::string FormatDegrees(float value);
