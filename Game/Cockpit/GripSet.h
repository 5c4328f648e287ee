#pragma once

#include "Cockpit/Grip.h"

#include "Mech/CockpitDef.h"
#include "Platform/Math/DirectXMath.h"

#include <span>
#include <string>
#include <string_view>
#include <vector>

/// A faction's taste in grips: which one, where the cockpit has none of its own, and in what colours.
struct GripStyle {
    std::string Id, Family; ///< The family is a grip's id.
    DirectX::XMFLOAT4 Body{0.035f, 0.033f, 0.03f, 1};
    DirectX::XMFLOAT4 Rubber{0.02f, 0.02f, 0.02f, 1};
    DirectX::XMFLOAT4 Metal{0.16f, 0.16f, 0.15f, 1};
    DirectX::XMFLOAT4 Button{0.42f, 0.31f, 0.12f, 1};
    DirectX::XMFLOAT4 Lamp{1, 0.6f, 0.15f, 1};
};

/// How far buttons move, and how fast.
struct GripTuning {
    float PressDepth = 0.003f; ///< Metres.
    float TriggerDegrees = 15, HatDegrees = 8, SwitchDegrees = 20, LeverDegrees = 15, WheelDegrees = 30;
    float PressSeconds = 0.03f, ReturnSeconds = 0.08f;
};

/// What is printed beside a button that does the action.
struct GripActionLegend {
    std::string Action, Legend;
    DirectX::XMFLOAT4 Color{1, 1, 1, 1};
};

/// All grips of the game: Assets/Cockpits/Grips/Grips.json and the files that it names.
struct GripSet {
    std::vector<Grip> Grips;
    std::vector<GripStyle> Styles;
    std::string DefaultGripId = "foundry", DefaultStyleId = "worn-twin-sticks";
    GripTuning Tuning;
    std::vector<GripActionLegend> Legends;
    std::vector<std::pair<std::string, std::string>> Console; ///< Action and the console control that does it.
    std::vector<std::string> NotDiegetic;                     ///< Actions that nothing in the cockpit does.
    std::vector<std::string> Problems;
    Grip BuiltInGrip;
    GripStyle BuiltInStyle;

    /// By id, else by file name, in any case.
    const Grip* FindGrip(std::string_view name) const;
    const Grip& DefaultGrip() const;
    const GripStyle* FindStyle(std::string_view name) const;
    /// The style of that name, else the default one.
    const GripStyle& StyleOrDefault(std::string_view name) const;
    /// The cockpit's own grip, else the style's, else the default one.
    const Grip& GripFor(const CockpitDef& cockpit, std::string_view style) const;
    const GripActionLegend* FindLegend(std::string_view action) const;
    /// The id of the control that does an action where no grip does; may be empty.
    std::string_view ConsoleControl(std::string_view action) const;
};

/// Fills a new set. False when no grip file could be read; the set then has the built-in grip.
bool LoadGrips(GripSet& set);

/// Read at the first call and never changed.
const GripSet& SharedGripSet();

/// The grip that a hand holds.
const Grip& GripForHand(const ControlDeflections& controls, int hand);

/// Moves the buttons of both hands towards what is held. `held` has one flag for each binding.
void GripButtonPresses(ControlDeflections& controls, std::span<const GripBinding> bindings,
                       std::span<const std::uint8_t> held, const GripTuning& tuning, float dt);

/// Where a grip stands in the cabin, with its stick's tilt: the origin is its top, y points up along the shaft.
struct GripFrame {
    DirectX::XMMATRIX Matrix;
    float Length = 0; ///< Down to its foot.
};
GripFrame GripBaseTransform(CockpitKind kind, int hand, const ControlDeflections& controls);
