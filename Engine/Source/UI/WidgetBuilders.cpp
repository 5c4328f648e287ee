/*
 * Creates the rows of menus in code: each function makes a widget, hands it to the parent and then
 * fills in its fields through the pointer that comes back. The parent owns the widget, so that
 * pointer is good only while the widget stays in the tree. Values stay with the caller and are
 * reached through callbacks, and the functions at the end fit the format argument of AddSlider.
 */
#include "UI/WidgetBuilders.h"

#include <fmt/format.h>

#include <utility>

namespace Engine::UI {

namespace {

template <typename Type>
Type* AddRow(Widget& parent, std::string_view id, std::string_view label) {
    Type* row = parent.Add(std::make_unique<Type>());
    // Copied into the widget's own string, so the caller's view may end after the call.
    row->Id = id;
    row->Label = label;
    return row;
}

} // namespace

Widget* AddHorizontalStack(Widget& parent, std::string_view styleClass, std::string_view id) {
    Widget* stack = parent.AddChild(std::make_unique<Widget>(WidgetKind::Stack));
    stack->Horizontal = true;
    stack->StyleClass = styleClass;
    stack->Id = id;
    return stack;
}

TextWidget* AddText(Widget& parent, std::string_view text, std::string_view styleClass) {
    TextWidget* widget = parent.Add(std::make_unique<TextWidget>());
    widget->Text = text;
    widget->StyleClass = styleClass;
    return widget;
}

ButtonWidget* AddButton(Widget& parent, std::string_view id, std::string_view text, std::function<void()> onClick,
                        std::string_view styleClass) {
    ButtonWidget* button = parent.Add(std::make_unique<ButtonWidget>());
    button->Id = id;
    button->Text = text;
    button->OnClick = std::move(onClick);
    button->StyleClass = styleClass;
    return button;
}

SeparatorWidget* AddSeparator(Widget& parent, std::string_view caption) {
    SeparatorWidget* separator = parent.Add(std::make_unique<SeparatorWidget>());
    separator->Text = caption;
    return separator;
}

CheckboxWidget* AddToggle(Widget& parent, std::string_view id, std::string_view label, bool* value,
                          std::function<void()> onChange) {
    CheckboxWidget* checkbox = AddRow<CheckboxWidget>(parent, id, label);
    // Holds the address and not the value, so a change made elsewhere is seen at the next call.
    checkbox->Get = [value] { return *value; };
    checkbox->Set = [value, onChange = std::move(onChange)](bool checked) {
        *value = checked;
        // Called after the write, so it finds the new value in place. The default is an empty
        // function, and calling that would throw.
        if (onChange) onChange();
    };
    return checkbox;
}

SliderWidget* AddSlider(Widget& parent, std::string_view id, std::string_view label, float min, float max,
                        float increment, std::function<float()> get, std::function<void(float)> set,
                        std::function<std::string(float)> format) {
    SliderWidget* slider = AddRow<SliderWidget>(parent, id, label);
    slider->Min = min;
    slider->Max = max;
    slider->Increment = increment;
    slider->Get = std::move(get);
    slider->Set = std::move(set);
    // Handed on as it is, even when empty, which is the default.
    slider->Format = std::move(format);
    return slider;
}

ChoiceWidget* AddChoice(Widget& parent, std::string_view id, std::string_view label, std::vector<std::string> options,
                        std::function<int()> get, std::function<void(int)> set) {
    ChoiceWidget* choice = AddRow<ChoiceWidget>(parent, id, label);
    choice->Options = std::move(options);
    choice->Get = std::move(get);
    choice->Set = std::move(set);
    return choice;
}

CustomWidget* AddCustom(Widget& parent, std::string_view id, std::string_view styleClass) {
    CustomWidget* custom = parent.Add(std::make_unique<CustomWidget>());
    custom->Id = id;
    custom->StyleClass = styleClass;
    return custom;
}

std::string FormatPercent(float value) {
    // Takes a number that is already in percent: 80 gives "80%", while 0.8 would give "1%".
    return fmt::format("{:.0f}%", value);
}

std::string FormatWhole(float value) {
    // Rounds instead of cutting off: 79.6 gives "80".
    return fmt::format("{:.0f}", value);
}

std::string FormatMeters(float value) {
    // The value is taken as meters without conversion; 1.46 gives "1.5 m".
    return fmt::format("{:.1f} m", value);
}

std::string FormatFactor(float value) {
    // Two decimals are always written, so 1.3 becomes "1.30x" and stays apart from "1.25x".
    return fmt::format("{:.2f}x", value);
}

} // namespace Engine::UI
