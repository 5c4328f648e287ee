#pragma once

#include "UI/Widgets.h"

// One line for each row of a menu that is built in code. Each adds a widget at the parent's end and gives it back.

namespace Engine::UI {

Widget* AddHorizontalStack(Widget& parent, std::string_view styleClass = {}, std::string_view id = {});
TextWidget* AddText(Widget& parent, std::string_view text, std::string_view styleClass = {});
ButtonWidget* AddButton(Widget& parent, std::string_view id, std::string_view text, std::function<void()> onClick,
                        std::string_view styleClass = {});
SeparatorWidget* AddSeparator(Widget& parent, std::string_view caption = {});
/// Reads and writes the value itself, which must outlive the widget, and then calls `onChange`.
CheckboxWidget* AddToggle(Widget& parent, std::string_view id, std::string_view label, bool* value,
                          std::function<void()> onChange = {});
SliderWidget* AddSlider(Widget& parent, std::string_view id, std::string_view label, float min, float max,
                        float increment, std::function<float()> get, std::function<void(float)> set,
                        std::function<std::string(float)> format = {});
ChoiceWidget* AddChoice(Widget& parent, std::string_view id, std::string_view label, std::vector<std::string> options,
                        std::function<int()> get, std::function<void(int)> set);
CustomWidget* AddCustom(Widget& parent, std::string_view id, std::string_view styleClass = {});

// Values of sliders.
std::string FormatPercent(float value); ///< "80%"
std::string FormatWhole(float value);   ///< "80"
std::string FormatMeters(float value);  ///< "1.5 m"
std::string FormatFactor(float value);  ///< "1.25x"

} // namespace Engine::UI
