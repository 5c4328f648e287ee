#pragma once

#include "Cockpit/ScreenLayout.h"
#include "Cockpit/ViewLens.h"
#include "Screens/ScreenDrawer.h"

#include "View/GreyboxPart.h"

#include <functional>

class Battlefield;
class Player;
class PlayerCameras;
class PlayerCockpit;
class PlayerLenses;
class PlayerView;
struct GameOptions;
struct GameSettings;
struct GameStep;

/// What the displays read.
struct DisplaySources {
    const GameStep& Step;
    const Player& Pilot;
    const PlayerView& View;
    const PlayerCameras& Cameras;
    const PlayerLenses& Lenses;
    ViewLensTarget Lens; ///< Where the weather shows on the glass, and who draws the camera's faults.
    const Battlefield& Field;
    const MissionReadout& Mission;
    const std::array<FeedScreen, 3>& Feeds;
    const MissionStartPage* StartPage = nullptr; ///< While the briefing stands on the screens.
};

/// The displays of a monitor cockpit: where they stand in the window, and the frame's numbers on them.
class CockpitDisplays {
public:
    CockpitDisplays(const GameOptions& options, const GameSettings& settings)
        : m_Options(options), m_Settings(settings) {}

    /// Whether the cockpit's screens show what the HUD would.
    bool CarryHud(const PlayerView& view) const;
    /// Everything that HUD and screens show.
    ScreenReadouts MakeReadouts(const DisplaySources& from);

    /// Once a frame, when the view stands and the hands have moved.
    void Layout(const PlayerView& view, const PlayerCockpit& cockpit, float width, float height);
    void Draw(const DisplaySources& from, const ScreenReadouts& readouts, Engine::UI::PaintContext& context);
    /// The rest of a dirty lens, for views that no screen shows: the wiper's arm, and the faults of the camera.
    void DrawOverView(const DisplaySources& from, const ScreenReadouts& readouts, Engine::UI::PaintContext& context);

    /// The rear camera's picture, for views that no screen shows. Gives its place; empty when there is none.
    Engine::UI::Rect DrawRearFeed(const DisplaySources& from, Engine::UI::PaintContext& context);

    /// What the main screen has written beside the sight, the target and the contacts, in window pixels.
    const std::vector<Engine::UI::Rect>& Marks() const { return m_Drawer.Marks; }
    /// The rear camera's picture there.
    const Engine::UI::Rect& RearFeedPlace() const { return m_Drawer.RearFeed; }
    /// How much of the outside the main screen lets through, 0..1, as it was last drawn: behind a menu it stays.
    float LightThroughMainScreen(const PlayerView& view) const { return CarryHud(view) ? m_MainScreenLight : 1; }
    /// The picture on the main screen, in window pixels; empty when the pilot doesn't see all of it.
    Engine::UI::Rect MainScreenRect() const;
    /// Moves drops and mud from the rectangle around the main screen onto the slanted screen itself.
    void PlaceOnMainScreen(Engine::LensLayers& layers);
    /// The upright part of a display, in window pixels; empty when the pilot doesn't see all of it.
    const Engine::UI::Rect& PlaceOf(CockpitDisplay display) const {
        return m_Layout[static_cast<std::size_t>(display)].Rect;
    }
    /// Whether any of a display lies in the window.
    bool IsInSight(CockpitDisplay display) const;
    /// Nothing when no screen was drawn.
    void ReportCosts() const;

private:
    void DrawLensOnScreen(const DisplaySources& from, Engine::UI::PaintContext& context);
    /// Hands over the main screen's glass, where the pilot sees it.
    void DrawOnMainScreen(Engine::UI::PaintContext& context, const std::function<void(const Engine::UI::Rect&)>& draw);
    void LogPlaces();

    const GameOptions& m_Options;
    const GameSettings& m_Settings;
    ScreenDrawer m_Drawer;
    CockpitScreenLayout m_Layout;
    std::vector<ScreenOccluder> m_Occluders;
    std::vector<float> m_Frost; ///< As the lenses have it; kept for its memory.
    float m_Width = 1, m_Height = 1;
    CostMeter m_LayoutCost, m_DrawCost;
    float m_MainScreenLight = 1;
    std::uint32_t m_Frame = 0;
    bool m_Logged = false;
};
