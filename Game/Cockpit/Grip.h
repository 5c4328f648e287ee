#pragma once

#include "Cockpit/ControlDeflections.h"

#include "Core/Json.h"
#include "Platform/Math/Storage.h"

#include <array>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// A grip is the stick, handle or lever that a hand holds, with its buttons. The same grip serves both hands: its file
// gives every point for the right one, and the left one mirrors it. Hands count 0 left, 1 right.

enum class GripMount : std::int32_t { Floor, Armrest, Console, Lever };
enum class GripShapeStyle : std::int32_t { Pistol, SideStick, Handle, Tee, Lever };
enum class GripSpotKind : std::int32_t {
    Trigger,
    Thumb,
    Side,
    Hat4,
    Hat5,
    Wheel,
    Rocker,
    Switch,
    Pinky,
    Squeeze,
    Mushroom
};
enum class GripFinger : std::int32_t { Thumb, Index, Middle, Ring, Little };
/// What a finger does with a button.
enum class GripInput : std::int32_t { Press, Up, Right, Down, Left };
inline constexpr int kGripInputs = 5;

struct GripSpot {
    std::string Id;
    GripSpotKind Kind = GripSpotKind::Thumb;
    GripFinger Finger = GripFinger::Thumb;
    DirectX::XMFLOAT3 At;
    DirectX::XMFLOAT3 Normal{0, 1, 0};
    float Size = 0.012f;
    std::array<std::array<std::vector<std::string>, kGripInputs>, 2> Actions; ///< By hand, then by GripInput.
};

struct GripShape {
    GripShapeStyle Style = GripShapeStyle::Pistol;
    float Height = 0.13f, Width = 0.048f, Depth = 0.06f;
    float Tilt = 8;      ///< Forward, degrees.
    float Boot = 0.12f;  ///< Across the rubber at its foot; 0: none.
    float Shaft = 0.03f; ///< Thickness.
    bool Guard = false;  ///< Around the triggers.
    bool PalmRest = false;
};

struct Grip {
    std::string Id = "foundry";
    std::string Name;
    GripMount Mount = GripMount::Floor;
    DirectX::XMFLOAT2 Travel{20, 20}; ///< Degrees aside and forward.
    GripShape Shape;
    DirectX::XMFLOAT3 Palm;
    std::vector<GripSpot> Spots;
    std::filesystem::path SourcePath;

    DirectX::XMFLOAT3 SpotPoint(int hand, int spot) const;
    DirectX::XMFLOAT3 SpotNormal(int hand, int spot) const;
    /// Where the palm holds it.
    DirectX::XMFLOAT3 MountPoint(int hand) const;
    /// Whether any button of the hand does the action.
    bool Binds(int hand, std::string_view action) const;
};

/// Whether any input of the hand's button does the action.
bool GripBindsAction(const GripSpot& spot, int hand, std::string_view action);
/// The action that a button shows: its first, or with a filter the first that the filter has. May be empty.
std::string_view GripSpotAction(const Grip& grip, int hand, int spot, const std::vector<std::string>& filter);

/// Reads a grip file's contents; without a grip the error says why.
std::optional<Grip> ParseGrip(const Engine::JsonValue& root, std::string* error = nullptr);
/// The grip that is there without any file.
Grip BuiltInFoundryGrip();

/// One action on one button.
struct GripBinding {
    int Hand = 0;
    int Spot = 0;
    GripInput Input = GripInput::Press;
    std::string Action;
};
std::vector<GripBinding> ListGripBindings(const Grip& left, const Grip& right);
