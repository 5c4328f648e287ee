#pragma once

#include "Cockpit/CockpitFeeds.h"
#include "Cockpit/PlayerCameras.h"
#include "Cockpit/PlayerCockpit.h"
#include "Cockpit/PlayerLenses.h"
#include "Cockpit/PlayerView.h"
#include "Hud/MechHud.h"
#include "Hud/PlayOverlay.h"
#include "Screens/CockpitDisplays.h"
#include "Screens/ViewCosts.h"
#include "Settings/GraphicsPresets.h"

class Sortie;

/// Everything that the player sees from his mech: the view with its cameras and the water on their lenses, the cockpit
/// about him, its screens, and what the HUD lays over the picture.
///
///     seat.Work(step, sortie, drive);               // after the game step: hands, feet and hatch
///     seat.Look(step, player, battlefield, preset); // once the view has moved
///     seat.Draw(step, sortie, ui);
///     seat.AppendDraws(view, renderer, ui, player, clock); // when the picture is drawn
class PilotSeat {
public:
    PilotSeat(const GameOptions& options, const GameSettings& settings);

    void Work(const GameStep& step, Sortie& sortie, const MechInput& drive);
    void Look(const GameStep& step, Player& player, Battlefield& battlefield, Engine::GraphicsPreset preset);
    /// The instruments lie over the picture, clear of a film's black bars, or stand on the cockpit's own screens.
    void Draw(const GameStep& step, const Sortie& sortie, Engine::UI::PaintContext& context,
              const MissionStartPage* startPage = nullptr, float bars = 0);
    /// Status line, notices, key hints and, where the preset has time for it, what is printed on the controls.
    void DrawOverlay(const GameStep& step, const Sortie& sortie, Engine::UI::PaintContext& context,
                     Engine::GraphicsPreset preset);
    /// The cabin, the pictures of its other cameras, and what lies on the lens of the view.
    void AppendDraws(Engine::SceneView& view, Engine::Renderer& renderer, const Engine::UI::PaintContext& context,
                     const Player& player, float clock);
    /// What a step had to say is seen and felt.
    void Hear(const Feedback& feedback);
    /// Logs what all this cost.
    void ReportCosts(const Engine::Renderer& renderer, const Battlefield& battlefield) const;

    PlayerView View;
    PlayerCockpit Cockpit;
    PlayerCameras Cameras;
    PlayerLenses Lenses;
    CockpitFeeds Feeds;
    CockpitDisplays Displays;
    PlayOverlay Overlay;

private:
    /// What covers the picture, so that names in it keep clear.
    std::vector<Engine::UI::Rect> ListPanels(bool onScreens) const;
    void ShowFeeds(Engine::SceneView& view, Engine::Renderer& renderer, const Player& player, float clock);
    /// Where the weather shows on the lens that the player looks through.
    ViewLensInput LensInput(const Player& player) const;
    void WetLens(Engine::SceneView& view, const Engine::UI::PaintContext& context, const Player& player, float clock);

    const GameSettings& m_Settings;
    MechHud m_Hud;
    std::vector<Engine::UI::Rect> m_Notes; ///< The places of the windows of notes, in the last frame.
    Engine::UI::Rect m_RearFeed;           ///< One of them: the rear camera's picture over the view.
    std::vector<Engine::UI::Rect>
        m_Marks; ///< Of the sight, the target and contacts, in this frame: places step aside for them.
    ViewCosts m_Costs;
};
