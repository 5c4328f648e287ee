/*
 * Translates bindings between InputBinding values, the text of bindings files, labels for players
 * and JSON. Reading runs from BindingFromJson through ParseBindingText, which takes off the
 * modifiers and hands the rest to ParseMouse, ParsePad or ParseKeyName; writing runs from
 * BindingToJson through BindingToString and KeyName. Both directions use the same name tables, and
 * a binding's code is the position in them, so their order is part of the format. Failed reads
 * come back as an empty optional, and nothing here keeps state between calls.
 */
#include "Input/InputBinding.h"

#include "Core/NameTable.h"

#include <array>
#include <charconv>
#include <fmt/format.h>
#include <span>

namespace Engine {

namespace {

struct NamedKey {
    int Code;
    std::string_view Name;
};

// Searched from the front by code in KeyName and by name in ParseKeyName, so codes and names must
// both stay unique. Digits, letters, F keys and number pad digits are missing because those
// functions compute them.
constexpr std::array kNamedKeys = std::to_array<NamedKey>({
    {8, "Backspace"}, {9, "Tab"},       {13, "Enter"}, {16, "Shift"}, {17, "Ctrl"},   {18, "Alt"},
    {19, "Pause"},    {20, "CapsLock"}, {27, "Esc"},   {32, "Space"}, {33, "PageUp"}, {34, "PageDown"},
    {35, "End"},      {36, "Home"},     {37, "Left"},  {38, "Up"},    {39, "Right"},  {40, "Down"},
    {45, "Insert"},   {46, "Delete"},   {106, "Num*"}, {107, "Num+"}, {109, "Num-"},  {110, "Num."},
    {111, "Num/"},    {186, ";"},       {187, "="},    {188, ","},    {189, "-"},     {190, "."},
    {191, "/"},       {192, "`"},       {219, "["},    {220, "\\"},   {221, "]"},     {222, "'"},
});

// The position is the PadButton value, so the order must follow that enum: PadUp is 10, and entry
// 10 is "DPadUp". These names stand in bindings files, and renaming one makes existing files
// unreadable. A button added to the enum without a name here still compiles and gets an empty one.
constexpr std::array<std::string_view, kPadButtons> kPadButtonNames{"A",
                                                                    "B",
                                                                    "X",
                                                                    "Y",
                                                                    "LeftShoulder",
                                                                    "RightShoulder",
                                                                    "View",
                                                                    "Menu",
                                                                    "LeftStickClick",
                                                                    "RightStickClick",
                                                                    "DPadUp",
                                                                    "DPadDown",
                                                                    "DPadLeft",
                                                                    "DPadRight"};
// Labels for players, in the same PadButton order. They never go into files and can be changed
// freely.
constexpr std::array<std::string_view, kPadButtons> kXboxLabels{
    "A", "B", "X", "Y", "LB", "RB", "View", "Menu", "LS", "RS", "D-pad Up", "D-pad Down", "D-pad Left", "D-pad Right"};
// Matches kXboxLabels by place on the pad, not by letter: code 2 is "X" there and "Square" here.
constexpr std::array<std::string_view, kPadButtons> kPlayStationLabels{
    "Cross",   "Circle", "Square", "Triangle", "L1",         "R1",         "Create",
    "Options", "L3",     "R3",     "D-pad Up", "D-pad Down", "D-pad Left", "D-pad Right"};

// In the order of PadAxis. Evaluate also relies on that order: the axes of stick n are n * 2 and n
// * 2 + 1.
constexpr std::array<std::string_view, kPadAxes> kPadAxisNames{"LeftStickX",  "LeftStickY",  "RightStickX",
                                                               "RightStickY", "LeftTrigger", "RightTrigger"};
// Ends before the triggers, whose labels BindingDisplayName picks itself.
constexpr std::array<std::string_view, 4> kStickAxisLabels{"Left Stick X", "Left Stick Y", "Right Stick X",
                                                           "Right Stick Y"};

// In the order of InputState::MouseDown: 0 left, 1 right, 2 middle.
constexpr std::array<std::string_view, 3> kMouseButtonNames{"Left", "Right", "Middle"};
constexpr std::array<std::string_view, 2> kStickNames{"LeftStick", "RightStick"};
// BindingToJson uses the BindingPart value as the position, so the order must be that of the enum.
constexpr std::array<std::string_view, 7> kPartNames{"all", "up", "down", "left", "right", "x", "y"};

// A code outside the table gives "?", which none of the tables holds, instead of reading past the
// end.
std::string_view NameAt(std::span<const std::string_view> names, int index) {
    return index >= 0 && static_cast<std::size_t>(index) < names.size() ? names[static_cast<std::size_t>(index)] : "?";
}

// Writes the modifiers in one fixed order, so equal bindings give equal text: 5 becomes
// "Ctrl+Alt+". ParseBindingText takes them in any order.
std::string ModifierPrefix(std::uint8_t modifiers) {
    std::string prefix;
    if (modifiers & ModifierCtrl) prefix += "Ctrl+";
    if (modifiers & ModifierShift) prefix += "Shift+";
    if (modifiers & ModifierAlt) prefix += "Alt+";
    return prefix;
}

/// The whole text as a number; nothing when anything else stands in it.
std::optional<int> ParseWhole(std::string_view text, int base) {
    int value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, base);
    // from_chars accepts a minus sign and stops quietly at the first character it can't use, hence
    // the tests for both. The test for empty text must come before front(), which needs a
    // character.
    if (text.empty() || text.front() == '-' || error != std::errc{} || end != text.data() + text.size())
        return std::nullopt;
    return value;
}

bool StartsWith(std::string_view text, std::string_view prefix) {
    return text.size() >= prefix.size() && EqualsIgnoringCase(text.substr(0, prefix.size()), prefix);
}

// Passes a failed lookup on as "no binding", so that the parsers can hand over a lookup's result
// without testing it first.
std::optional<InputBinding> Bind(BindingType type, std::optional<int> code, std::uint8_t modifiers = 0) {
    if (!code) return std::nullopt;
    return InputBinding{type, *code, modifiers};
}

std::optional<InputBinding> ParseMouse(std::string_view name, std::uint8_t modifiers) {
    const bool move = EqualsIgnoringCase(name, "Move");
    if (move || EqualsIgnoringCase(name, "Wheel")) {
        // Evaluate doesn't look at modifiers for movement and wheel, so "Ctrl+Mouse.Wheel" is
        // refused here instead of working without Ctrl.
        if (modifiers) return std::nullopt;
        return InputBinding{move ? BindingType::MouseMove : BindingType::MouseWheel};
    }
    return Bind(BindingType::MouseButton, FindName<int>(kMouseButtonNames, name), modifiers);
}

// Sticks, buttons and axes share the one prefix "Pad.", and their tables have no name in common.
// If the last lookup fails too, Bind turns that into an empty result.
std::optional<InputBinding> ParsePad(std::string_view name) {
    if (const auto stick = FindName<int>(kStickNames, name)) return Bind(BindingType::PadStick, stick);
    if (const auto button = FindName<int>(kPadButtonNames, name)) return Bind(BindingType::PadButton, button);
    return Bind(BindingType::PadAxis, FindName<int>(kPadAxisNames, name));
}

} // namespace

std::string KeyName(int virtualKey) {
    // The virtual-key codes of digits and capital letters are their ASCII codes.
    if ((virtualKey >= '0' && virtualKey <= '9') || (virtualKey >= 'A' && virtualKey <= 'Z'))
        return std::string(1, static_cast<char>(virtualKey));
    // F1 to F24 lie in a row from 112: 116 - 111 gives "F5". The number pad's digits do the same
    // from 96, so 103 is "Num7".
    if (virtualKey >= 112 && virtualKey <= 135) return fmt::format("F{}", virtualKey - 111);
    if (virtualKey >= 96 && virtualKey <= 105) return fmt::format("Num{}", virtualKey - 96);
    for (const NamedKey& key : kNamedKeys)
        if (key.Code == virtualKey) return std::string(key.Name);
    // Pads to two digits, so 7 becomes "Key07". ParseKeyName wants exactly two, which is enough
    // for codes up to 255.
    return fmt::format("Key{:02X}", virtualKey);
}

// The inverse of KeyName, ignoring case. It goes from exact names to patterns: one letter or
// digit, the table, then "F", "Num" and "Key" with a number. A single "F" is thus the letter, and
// signs such as ";" fall through to the table.
std::optional<int> ParseKeyName(std::string_view text) {
    if (text.size() == 1) {
        const char c = LowerAscii(text[0]);
        if (c >= '0' && c <= '9') return c;
        if (c >= 'a' && c <= 'z') return c - 'a' + 'A';
    }
    for (const NamedKey& key : kNamedKeys)
        if (EqualsIgnoringCase(key.Name, text)) return key.Code;
    // "F5" gives 111 + 5 = 116. "F0" and "F25" are out of range and fall through to the empty
    // result.
    if (StartsWith(text, "F"))
        if (const auto number = ParseWhole(text.substr(1), 10); number && *number >= 1 && *number <= 24)
            return 111 + *number;
    // Exactly one digit may follow: "Num7" gives 96 + 7 = 103. "Num+" and its like have already
    // been found in the table.
    if (text.size() == 4 && StartsWith(text, "Num"))
        if (const auto digit = ParseWhole(text.substr(3), 10)) return 96 + *digit;
    // Also takes the code of a key that has a name: "Key41" is 65, which KeyName writes back as
    // "A".
    if (text.size() == 5 && StartsWith(text, "Key")) return ParseWhole(text.substr(3), 16);
    return std::nullopt;
}

// Modifiers are written for keys and mouse buttons only, the two kinds for which ParseBindingText
// accepts them. Part, scale and PerSecond are not in the text; BindingToJson stores them beside
// it.
std::string BindingToString(const InputBinding& binding) {
    switch (binding.Type) {
    case BindingType::None:
        break;
    case BindingType::Key:
        return ModifierPrefix(binding.Modifiers) + KeyName(binding.Code);
    case BindingType::MouseButton:
        return fmt::format("{}Mouse.{}", ModifierPrefix(binding.Modifiers), NameAt(kMouseButtonNames, binding.Code));
    case BindingType::MouseMove:
        return "Mouse.Move";
    case BindingType::MouseWheel:
        return "Mouse.Wheel";
    case BindingType::PadButton:
        return fmt::format("Pad.{}", NameAt(kPadButtonNames, binding.Code));
    case BindingType::PadAxis:
        return fmt::format("Pad.{}", NameAt(kPadAxisNames, binding.Code));
    case BindingType::PadStick:
        return fmt::format("Pad.{}", NameAt(kStickNames, binding.Code));
    }
    return {};
}

std::optional<InputBinding> ParseBindingText(std::string_view text) {
    std::uint8_t modifiers = 0;
    // A "+" at either end belongs to a key's name: "Ctrl+Num+".
    for (std::size_t plus = text.find('+'); plus != std::string_view::npos && plus > 0 && plus + 1 < text.size();
         plus = text.find('+')) {
        // The position found is the bit number: 0, 1 and 2 become 1, 2 and 4, the values of
        // BindingModifier. "Ctrl+Shift+S" thus collects 1 | 2 = 3 before "S" is left over.
        constexpr std::array<std::string_view, 3> kModifiers{"Ctrl", "Shift", "Alt"};
        const auto modifier = FindName<int>(kModifiers, text.substr(0, plus));
        // Whatever stands before a "+" must be a modifier, so "A+B" is refused as a whole.
        if (!modifier) return std::nullopt;
        modifiers |= static_cast<std::uint8_t>(1 << *modifier);
        text.remove_prefix(plus + 1);
    }
    // The minimum lengths ask for at least one character after the prefix.
    if (text.size() >= 7 && StartsWith(text, "Mouse.")) return ParseMouse(text.substr(6), modifiers);
    // Pad inputs have no modifiers: Evaluate wouldn't check them, nor BindingToString write them.
    if (text.size() >= 5 && StartsWith(text, "Pad.")) return modifiers ? std::nullopt : ParsePad(text.substr(4));
    return Bind(BindingType::Key, ParseKeyName(text), modifiers);
}

// Differs from BindingToString for mouse and pad, and its result is not meant to be parsed. An
// empty binding gives "-", the same text InputSystem::BindingText uses for "nothing bound".
std::string BindingDisplayName(const InputBinding& binding, bool playStationLabels) {
    switch (binding.Type) {
    case BindingType::None:
        break;
    case BindingType::Key:
        return ModifierPrefix(binding.Modifiers) + KeyName(binding.Code);
    case BindingType::MouseButton:
        return fmt::format("{}{} Mouse", ModifierPrefix(binding.Modifiers), NameAt(kMouseButtonNames, binding.Code));
    case BindingType::MouseMove:
        return "Mouse";
    case BindingType::MouseWheel:
        return "Wheel";
    case BindingType::PadButton:
        return std::string(NameAt(playStationLabels ? kPlayStationLabels : kXboxLabels, binding.Code));
    case BindingType::PadAxis:
        // The triggers must be handled before the lookup: their codes 4 and 5 lie beyond the four
        // entries of kStickAxisLabels and would come out as "?".
        if (binding.Code == PadLeftTrigger) return playStationLabels ? "L2" : "LT";
        if (binding.Code == PadRightTrigger) return playStationLabels ? "R2" : "RT";
        return std::string(NameAt(kStickAxisLabels, binding.Code));
    case BindingType::PadStick:
        return binding.Code == 0 ? "Left Stick" : binding.Code == 1 ? "Right Stick" : "?";
    }
    return "-";
}

// Takes either plain text, "Ctrl+S", or an object with "input" and optional "part", "scale" and
// "perSecond". Fields that are absent keep the defaults of InputBinding, which is what lets
// BindingToJson leave them out. The error is set only when nothing is returned.
std::optional<InputBinding> BindingFromJson(const JsonValue& value, std::string& error) {
    const JsonValue* input = value.IsObject() ? value.Find("input") : &value;
    const std::string text = input ? input->AsString() : "";
    std::optional<InputBinding> binding = ParseBindingText(text);
    if (!binding) {
        error = fmt::format("unknown input '{}'", text);
        return std::nullopt;
    }

    if (const JsonValue* part = value.Find("part")) {
        const auto found = FindName<BindingPart>(kPartNames, part->AsString());
        if (!found) {
            error = fmt::format("unknown part '{}'", part->AsString());
            return std::nullopt;
        }
        binding->Part = *found;
    }
    if (const JsonValue* scale = value.Find("scale")) {
        // A list of exactly two gives X and Y their own factors, as in [2, -1]. Anything else is
        // read as one value for both.
        const bool two = scale->IsArray() && scale->AsArray().size() == 2;
        binding->ScaleX = (two ? scale->AsArray()[0] : *scale).AsFloat(1);
        binding->ScaleY = (two ? scale->AsArray()[1] : *scale).AsFloat(1);
    }
    if (const JsonValue* perSecond = value.Find("perSecond")) binding->PerSecond = perSecond->AsBool();
    return binding;
}

JsonValue BindingToJson(const InputBinding& binding) {
    const bool scaled = binding.ScaleX != 1 || binding.ScaleY != 1;
    // The short form is enough when all else has its default; BindingFromJson fills the same
    // defaults in again.
    if (binding.Part == BindingPart::All && !scaled && !binding.PerSecond) return BindingToString(binding);

    JsonValue value = JsonValue::MakeObject();
    value.Set("input", BindingToString(binding));
    if (binding.Part != BindingPart::All) value.Set("part", NameAt(kPartNames, static_cast<int>(binding.Part)));
    // Equal factors are written as one number: 2 and 2 become 2, while 1 and -1 become [1, -1].
    // Factors of 1 and 1 are not written at all.
    if (scaled && binding.ScaleX == binding.ScaleY) {
        value.Set("scale", binding.ScaleX);
    } else if (scaled) {
        JsonValue both = JsonValue::MakeArray();
        both.Append(binding.ScaleX);
        both.Append(binding.ScaleY);
        value.Set("scale", std::move(both));
    }
    if (binding.PerSecond) value.Set("perSecond", true);
    return value;
}

} // namespace Engine
