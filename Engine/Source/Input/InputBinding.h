#pragma once

#include "Core/Json.h"
#include "Input/InputState.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace Engine {

enum class BindingType : std::uint8_t { None, Key, MouseButton, MouseMove, MouseWheel, PadButton, PadAxis, PadStick };

/// Which share of its source an action takes.
enum class BindingPart : std::uint8_t { All, Up, Down, Left, Right, X, Y };

enum BindingModifier : std::uint8_t { ModifierCtrl = 1, ModifierShift = 2, ModifierAlt = 4 };

/// One key, button, stick or movement that works an action.
struct InputBinding {
    BindingType Type = BindingType::None;
    int Code = 0; ///< virtual key, mouse button, PadButton, PadAxis, or stick: 0 left, 1 right
    std::uint8_t Modifiers = 0;
    BindingPart Part = BindingPart::All;
    float ScaleX = 1, ScaleY = 1;
    bool PerSecond = false; ///< the value is a speed, and the action gets its share of the frame

    bool IsPad() const { return Type >= BindingType::PadButton; }
    /// The same key or button, whatever the action makes of it.
    bool SameInput(const InputBinding& other) const {
        return Type == other.Type && Code == other.Code && Modifiers == other.Modifiers;
    }
    bool operator==(const InputBinding&) const = default;
};

/// "A", "F5", "Num+", "Enter"; a key without a name is "Key" and its code in hexadecimal.
std::string KeyName(int virtualKey);
std::optional<int> ParseKeyName(std::string_view text);

/// The form of bindings files: "Ctrl+S", "Mouse.Left", "Pad.LeftStick".
std::string BindingToString(const InputBinding& binding);
std::optional<InputBinding> ParseBindingText(std::string_view text);
/// The form for players: "Ctrl+S", "Left Mouse", "LB" or "L1".
std::string BindingDisplayName(const InputBinding& binding, bool playStationLabels);

std::optional<InputBinding> BindingFromJson(const JsonValue& value, std::string& error);
JsonValue BindingToJson(const InputBinding& binding);

} // namespace Engine
