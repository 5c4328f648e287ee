#pragma once

#include "Cockpit/CameraPicture.h"
#include "Cockpit/FeedScreen.h"
#include "Combat/KyrellLock.h"
#include "Combat/Sensors.h"
#include "Mech/MechMath.h"
#include "Mech/WeaponMount.h"

#include "Platform/Math/Storage.h"
#include "UI/DrawList.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class KyrellControlModel;
struct MechState;
class MechHealth;
class MechHeat;
class MechPower;
struct HitMarkers;

/// What is left of something, 0..1.
inline float ShareOf(float left, float full) {
    return full > 0 ? std::clamp(left / full, 0.0f, 1.0f) : 0;
}

/// The player's target as HUD and screens show it.
struct TargetReadout {
    std::string Label;
    const MechHealth* Health = nullptr;
    std::span<const SectionBox> Boxes;
    float Distance = 0; ///< On the ground.
    int Facing = 0;     ///< That it turns to the player, of MechFacing.
    bool Destroyed = false;
    float Timer = 0;             ///< Seconds since it was picked.
    const char* Alert = nullptr; ///< The theme's colour for what it is to the player; none: "enemy".
    bool Locked = true;
    const char* Status = nullptr; ///< "NO LOCK"
};

/// One wingman on the mission display.
struct WingmanReadout {
    enum Task : std::int32_t { Move, Wait, Find, Battle, Code };

    std::string Name;
    bool Lost = false, Selected = false;
    float Health = 1;
    int Doing = Wait;
    std::string_view TaskName; ///< "BATTLE"
    std::string State;         ///< What his pilot is at, and why.
    bool GunsFree = false;
    std::string Contact; ///< Empty: none.
    int ContactAlert = 0;
    float ContactDistance = 0;
};

/// What the pilot was sent to do, in words.
struct MissionReadout {
    enum class RouteState : std::uint8_t { None, Active, Complete, Dropped };

    bool Running = false; ///< A mission, in its briefing or under way.
    float Clock = 0;      ///< Seconds left.
    std::string Objective;
    std::vector<std::string> CourseLines;

    std::string SquadOrder; ///< "RALLY"; empty without a squad.
    bool SquadAvoids = false, SquadFree = false;
    std::vector<WingmanReadout> Wingmen;

    RouteState Route = RouteState::None;
    int Leg = 0, Points = 1;  ///< Of the route, the leg from 1.
    std::string_view LegCode; ///< "SLOW >ATTACK"
    bool Holding = false;
};

/// The pages that the screens show before a mission.
struct MissionStartPage {
    bool Active = false;
    std::string Title, Subtitle;
    std::vector<std::string> Lines, Conditions, Squad;
};

/// Everything that the HUD and the cockpit's screens show in one frame. What it points to belongs to the rooms of the
/// game; a record that is missing leaves its part of the picture out.
struct ScreenReadouts {
    const MechState* Mech = nullptr;
    const MechHealth* Health = nullptr;
    const MechHeat* Heat = nullptr;
    const MechPower* Power = nullptr;
    std::span<const WeaponMount> Mounts;
    const HitMarkers* Hits = nullptr;
    std::optional<TargetReadout> Target;

    // The view.
    DirectX::XMFLOAT4X4 ViewProjection{};
    DirectX::XMFLOAT3 AimPoint; ///< Where the weapons point.
    DirectX::XMFLOAT3 FarAim;   ///< Where the pilot looks, 150 m away.
    float Spread = 0;           ///< Degrees that the next shot may stray.
    float FovDegrees = 70;      ///< Vertical, after the zoom.
    float CameraHeading = 0;
    float Zoom = 1;
    CameraScreenEffect ScreenEffect; ///< The faults of the view camera's picture.
    bool ViewLost = false;           ///< No picture: the view's camera is gone, and the hatch is shut.
    bool AllCamerasLost = false;
    float HatchOpen = 0;
    bool Wiping = false;

    std::span<const Engine::UI::Rect> Panels; ///< Of the HUD. Marks over the world keep clear of them.
    std::optional<int> LastHitFacing;         ///< Of a hit that the player just took.
    bool PowerMenuOpen = false;
    int PowerMenuRow = 1;
    bool RestartWindow = true; ///< The control profile lets the pilot hurry the startup.

    // The Kyrell controls; without them all of this is missing.
    const KyrellControlModel* Kyrell = nullptr;
    const KyrellLockState* Lock = nullptr;
    const SensorState* Sensors = nullptr;
    const KyrellSensorTuning* SensorTuning = nullptr;
    std::span<const LockContact> Contacts;

    MissionReadout Mission;
    const MissionStartPage* StartPage = nullptr;
    std::string_view ProfileName;

    const std::array<FeedScreen, 3>* Feeds = nullptr;
    bool FeedsOnSideScreens = true;

    float Clock = 0; ///< Seconds.
    std::uint32_t FrameCount = 0;

    const FeedScreen* Feed(FeedSlot slot) const { return Feeds ? &(*Feeds)[static_cast<std::size_t>(slot)] : nullptr; }
    /// Whether the hatch is open far enough to look past the screen.
    bool IsHatchOpen() const { return HatchOpen > 0.02f; }
    /// Whether the sight and the marks over the world are drawn. Past an open hatch the pilot looks with his own eyes.
    bool ShowsSight() const { return !ViewLost && !IsHatchOpen(); }
};
