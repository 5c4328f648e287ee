#pragma once

#include "Mech/CockpitCabin.h"

#include "Platform/Math/DirectXMath.h"

#include <array>
#include <cstdint>
#include <string_view>

struct ControlDeflections;

// The one cabin that every monitor cockpit shares: where its screens, consoles, sticks, pedals and lamps are. Metres
// from the middle of the cabin's floor, +x to the pilot's right, +y up, +z forward.

/// A flat face. Its normal points at the pilot.
struct CockpitRect {
    DirectX::XMFLOAT3 Centre;
    DirectX::XMFLOAT3 Right{1, 0, 0}, Up{0, 1, 0}; ///< Unit vectors along its width and height.
    float Width = 1, Height = 1;

    DirectX::XMFLOAT3 Normal() const;
    /// A point given along the face's right and up axes, and off it.
    DirectX::XMFLOAT3 At(float right, float up, float out = 0) const;
    /// The face's own space: x along its width, y along its height, z off it, in metres.
    DirectX::XMMATRIX Frame() const;
};

struct CockpitAnchor {
    DirectX::XMFLOAT3 Point;
    DirectX::XMFLOAT3 Direction{0, 1, 0};
};

enum class CockpitDisplay : std::int32_t {
    MainScreen,
    HeadingTape,
    SensorScreen,
    StatusScreen,
    WeaponsDisplay,
    MissionDisplay,
    SpeedGauge,
    HeatGauge,
    WarningLamps
};
inline constexpr int kCockpitDisplays = 9;
inline constexpr int kWarningLamps = 6;

/// Pairs are left and right, as the hands are.
struct CockpitDimensions {
    DirectX::XMFLOAT3 Eye = kCabinEye;
    DirectX::XMFLOAT3 Seat{0, 0.56f, -0.1f};
    DirectX::XMFLOAT3 CabinSize{1.9f, 2.05f, 1.7f};
    float BackZ = -0.75f, FrontZ = 0.95f; ///< The walls' inner faces.
    CockpitRect MainPanel;
    std::array<CockpitRect, 2> SidePanels;
    CockpitRect LowerConsole, OverheadPanel;
    std::array<CockpitRect, 2> Consoles;
    std::array<CockpitAnchor, 2> HandRests, Pedals;
    CockpitAnchor DomeLight;
    std::array<CockpitRect, kCockpitDisplays> Displays;
    CockpitRect ThrottleSlot;
    CockpitAnchor SelectorBase;
    CockpitRect SwitchStrip; ///< The order buttons, from back to front.

    const CockpitRect& Display(CockpitDisplay display) const { return Displays[static_cast<std::size_t>(display)]; }
};

const CockpitDimensions& StandardCockpitDimensions();

/// "main screen"; empty for a number that is no display's.
std::string_view CockpitDisplayName(int display);
/// Of the lamps 0..5, counted from the left.
const DirectX::XMFLOAT4& WarningLampColour(int lamp);
CockpitKind CockpitKindOf(std::string_view unit);

/// The foot of the stalk that a hand's grip stands on.
DirectX::XMFLOAT3 HandRestPoint(int hand);
/// The plate of a pedal, as far down as it is pressed.
CockpitRect PedalPlate(int side, const ControlDeflections& controls);
/// Swings the front wall down about its hinge as the hatch opens.
DirectX::XMMATRIX HatchPanelTransform(float open);
