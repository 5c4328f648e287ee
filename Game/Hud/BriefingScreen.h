#pragma once

#include "Input/InputState.h"
#include "Missions/BriefingMap.h"
#include "Missions/MapLabelPlacer.h"
#include "Missions/MissionState.h"

#include <array>
#include <span>
#include <string>
#include <vector>

/// Where the map is drawn, and which ground shows there. North is up.
struct MapCanvas {
    ScreenPoint ToScreen(const DirectX::XMFLOAT3& ground) const {
        return {Left + Width / 2 + (ground.x - Centre.x) / MetresPerPixel,
                Top + Height / 2 - (ground.z - Centre.z) / MetresPerPixel};
    }
    DirectX::XMFLOAT3 ToGround(const ScreenPoint& point) const {
        return {(point.X - (Left + Width / 2)) * MetresPerPixel + Centre.x, 0,
                Centre.z - (point.Y - (Top + Height / 2)) * MetresPerPixel};
    }
    bool Holds(const ScreenPoint& point) const {
        return point.X >= Left && point.X < Left + Width && point.Y >= Top && point.Y < Top + Height;
    }

    float Left = 0, Top = 0, Width = 0, Height = 0;
    DirectX::XMFLOAT3 Centre;
    float MetresPerPixel = 1;
};

/// Of a team's route and name, as Dear ImGui packs colours.
std::uint32_t TeamColour(std::size_t team);

/// Somebody whom the player's side knows of.
struct MapSighting {
    enum class Type : std::int32_t { Player, Wingman, Identified, Unidentified, Neutral };

    DirectX::XMFLOAT3 Position;
    float Heading = 0;
    Type Kind = Type::Unidentified;
    bool Gone = false; ///< Destroyed.
    std::string Name;
    float Age = -1; ///< Seconds since he was last seen; negative while he is.
};

/// What the player asked for in this frame. The owner does it.
struct BriefingScreenOutput {
    bool Launch = false;
    bool LaunchHeld = false; ///< Asks for the short startup.
    bool Close = false;
    bool PlanChanged = false;
    bool SavePlan = false;
};

/// What the screen shows beside the map.
struct BriefingScreenInput {
    const Engine::GamepadState& Pad;
    std::span<const MapSighting> Sightings; ///< The player first.
    std::span<const std::string> DebriefLines;
    float Density = 0; ///< Of the Halvorne, 0..1.
    float Timer = 0;   ///< Seconds.
    std::span<const ObjectiveProgress> Objectives;
};

/// The windows of a mission's briefing, map and debrief.
///
///     screen.BuildMap(BriefingMode::Briefing, std::move(objects), &plan, tuning);
///     const BriefingScreenOutput asked = screen.Draw(input); // every frame
///     if (asked.Launch) ...
class BriefingScreen {
public:
    enum class Layout : std::int32_t {
        Full,    ///< The whole picture, with the side panel.
        Monitor, ///< On a cockpit's screen: a strip above the map.
        Framed   ///< The full layout inside a frame of its own.
    };

    void BuildMap(BriefingMode mode, BriefingMapObjects objects, MissionPlan* plan, const KyrellBriefingTuning& tuning);
    void Close() { Map.Close(); }
    bool IsOpen() const { return Map.IsOpen(); }
    /// After another screen: what the player still holds from there does nothing here.
    void IgnoreHeldButtons();

    BriefingScreenOutput Draw(const BriefingScreenInput& input);
    /// Only the map, small and without a hand on it.
    void DrawMini(const ScreenBox& box);
    /// The ground under a point of the picture.
    DirectX::XMFLOAT3 ScreenToWorld(const ScreenPoint& point) const { return CurrentCanvas().ToGround(point); }

    BriefingMap Map;
    Layout Place = Layout::Full;
    ScreenBox Rect;          ///< For the layouts that have one.
    float HeaderHeight = 30; ///< Of the strip above a monitor's map.
    std::string Title, Note;

private:
    MapCanvas CurrentCanvas() const;
    MapCanvas MonitorCanvas() const;

    void DrawMonitor(const BriefingScreenInput& input, BriefingScreenOutput& output);
    void DrawWindow(const BriefingScreenInput& input, BriefingScreenOutput& output);
    void DrawHeader(BriefingScreenOutput& output);
    void DrawPanel(const BriefingScreenInput& input, BriefingScreenOutput& output);
    void FillOrders();
    void DrawOrders();
    void DrawDensity(float density);
    void DrawTeams(BriefingScreenOutput& output);
    bool DrawPoint(int index);
    void DrawDebrief(const BriefingScreenInput& input, BriefingScreenOutput& output) const;
    void DrawMap(const MapCanvas& canvas, std::span<const MapSighting> sightings) const;

    void HandleInput(const MapCanvas& canvas, const Engine::GamepadState& pad, BriefingScreenOutput& output);
    void HandlePad(const Engine::GamepadState& pad, float dt, BriefingScreenOutput& output);
    void HandleLaunch(const Engine::GamepadState& pad, float dt, BriefingScreenOutput& output);
    void HandleKeys(float dt, BriefingScreenOutput& output);
    void HandleMouse(const MapCanvas& canvas);

    bool IsMonitor() const { return Place == Layout::Monitor; }
    bool CanLaunch() const { return Map.Mode == BriefingMode::Briefing; }

    MapCanvas m_LastCanvas;
    float m_Density = 0;
    std::array<char, 1024> m_Orders{}; ///< While they are edited, broken into lines.
    float m_OrdersLetters = 1;         ///< As a share of the panel's.
    std::uint32_t m_PreviousButtons = 0;

    // The launch button: a short press launches on release, a long one at once and with the short startup.
    float m_LaunchHold = 0;
    bool m_LaunchArmed = false; ///< It was up once since the screen opened.
    bool m_LaunchFired = false;
    bool m_CloseArmed = false; ///< The same for the keys that close.
};
