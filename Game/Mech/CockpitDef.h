#pragma once

#include "Mech/MechHealth.h"

#include "Core/Json.h"
#include "Platform/Math/Storage.h"

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

// What every class's cockpit is like: where the pilot sits, how he looks out, where his hatch is, which cameras feed
// his screens. Ask for it by the class's name:
//
//     const CockpitDef& cockpit = CockpitFor(mech.Class.Name);
//
// Lengths are metres on a 12 m mech, angles degrees.

enum class CockpitKind : std::int32_t { Plain, Canopy, Monitor, Panoramic, Periscope };
enum class CameraRole : std::int32_t { Main, Feed, Emergency };
enum class CameraColor : std::int32_t { Full, MonoGreen, Thermal };
/// The edge that a hatch's door hangs on.
enum class HatchHinge : std::int32_t { Bottom, Top, Left, Right, UpForward };

class CameraHealth;

struct CockpitHatch {
    DirectX::XMFLOAT3 Center{0, 4.5f, 1.9f}; ///< Of the opening, from the mech's cockpit height.
    float Width = 1.6f, Height = 1;
    HatchHinge Hinge = HatchHinge::Top;
    float OpenSeconds = 1.2f;
    float KillMargin = 0.15f;  ///< Of the opening's edge, which stops a shot.
    float KillArcDegrees = 60; ///< Off straight in.
    float KillDepth = 1.5f;    ///< How far behind the opening a hit still kills.
    float MinOpen = 0.5f;
    float MinDamage = 5;
    float BlastReach = 1; ///< From the opening's middle.
};

/// One camera, or a window that the pilot looks through. Cameras are numbered in the order of their cockpit's list.
struct CockpitCamera {
    std::string Id = "main", Name = "MAIN";
    CameraRole Role = CameraRole::Main;
    std::string Mount = "head";
    int Section = MechSection::Head; ///< What carries it, and takes it along.
    DirectX::XMFLOAT3 Offset;
    float Yaw = 0, Pitch = 0; ///< To the right and up.
    float FovH = 80, FovV = 50;
    float TiltUp = 0, TiltDown = 0; ///< Beyond its field.
    float RefreshHz = 60;
    std::string Resolution = "full"; ///< "full" or "low".
    CameraColor Color = CameraColor::Full;
    std::string Screen = "main"; ///< "main", "left", "right", "overhead", "panoramic" or "none".
    float HalvorneNoise = 1;     ///< How much static Halvorne particles put into its picture.
    std::string Lens = "standard";
    bool Direct = false; ///< Glass or optics, which no hit blinds.
    float Health = 40;

    /// In the cabin's frame, as a unit vector.
    DirectX::XMFLOAT3 Direction() const;
    float LowestPitch() const { return Pitch - FovV / 2 - TiltDown; }
    float HighestPitch() const { return Pitch + FovV / 2 + TiltUp; }
    /// Whether a direction of the cabin's frame lies in its field.
    bool Covers(float yaw, float pitch) const;
};

struct CockpitDef {
    std::string Unit = "Medium"; ///< The class's name.
    CockpitKind Kind = CockpitKind::Canopy;
    int Section = MechSection::Head;          ///< Where the pilot sits, and dies.
    DirectX::XMFLOAT3 Offset{0, 3.75f, 0.9f}; ///< Of the cabin, from the mech's cockpit height.
    DirectX::XMFLOAT3 CabinSize{1.6f, 1.25f, 1.4f};
    float EyeHeight = 0.92f; ///< Of a plain cockpit's view, as a share of the mech's height.
    CockpitHatch Hatch;
    std::string Layout = "plain";
    DirectX::XMFLOAT3 Look; ///< How far the pilot turns his head aside, up and down; 0: as the camera tuning says.
    std::vector<CockpitCamera> Cameras;
    std::string Grips; ///< The grips that this class always has; empty: its faction's.
    std::filesystem::path SourcePath;

    // Without a health every camera works.

    /// Whether the pilot has the camera's picture: lost ones give none, and emergency cameras wait for the main ones to
    /// be gone.
    bool IsInUse(const CockpitCamera& camera, const CameraHealth* cameras = nullptr) const;
    /// The first camera in use that covers a direction, or -1.
    int CameraCovering(float yaw, float pitch, const CameraHealth* cameras = nullptr) const;
    /// The first main camera that a hit can blind, or null.
    const CockpitCamera* FirstMainCamera() const;
};

/// The cockpit of a class, read once and kept for the run. Main thread only.
const CockpitDef& CockpitFor(std::string_view unit);
/// From Assets/Mechs/Cockpits/<unit>.json, or the design's.
CockpitDef LoadCockpitFile(const std::string& unit);
/// The design's cockpit; a name that is no class's gets a plain one with one camera.
CockpitDef DesignCockpit(std::string_view unit);

/// What the file says, over the design's cockpit of that class.
CockpitDef ReadCockpit(const Engine::JsonValue& object, const std::string& unit);
CockpitCamera ReadCockpitCamera(const Engine::JsonValue& object, CockpitCamera camera);
Engine::JsonValue WriteCockpit(const CockpitDef& cockpit);
Engine::JsonValue WriteCockpitCamera(const CockpitCamera& camera);

std::string_view CockpitKindName(CockpitKind kind);
std::string_view CameraColorName(CameraColor color);
std::string_view HatchHingeName(HatchHinge hinge);
