#pragma once

#include "Cockpit/LensState.h"
#include "Cockpit/ViewLens.h"
#include "Mech/CostMeter.h"
#include "World/GameStep.h"

#include "View/LensLayers.h"

#include <filesystem>
#include <string>
#include <vector>

class Battlefield;
class ChaseCamera;
class Player;
class PlayerCameras;
class PlayerMech;
struct CameraScreenEffect;
struct GameOptions;
struct GameSettings;
namespace Engine {
struct Camera;
struct SceneView;
} // namespace Engine

/// What weather, mud and wipers do to the glass that the player looks through.
class PlayerLenses {
public:
    PlayerLenses(const GameOptions& options, const GameSettings& settings) : m_Options(options), m_Settings(settings) {}

    /// After the view has moved. The drops that a lens can hold are the graphics preset's.
    void Step(const GameStep& step, Player& player, Battlefield& battlefield, const Engine::Camera& camera,
              int maxDrops);
    /// Hands the renderer what lies on the view's lens. In a monitor cockpit that is the picture of the main screen,
    /// which stands at a place of the window, in pixels.
    void BuildViewLens(const ViewLensInput& input, const CameraScreenEffect& effect, const Engine::UI::Rect& mainScreen,
                       float width, float height, Engine::SceneView& view);

    /// What BuildViewLens made, for whoever knows more of the screen than its bounds.
    Engine::LensLayers& ViewLayers() { return m_ViewLayers; }

    LensEffects Effects() const;
    /// The view's lens; null before the first step.
    const LensState* ViewLens() const { return m_Lenses.Lenses.empty() ? nullptr : &m_Lenses.Lenses.front(); }
    /// The lens of a camera, or null.
    const LensState* Find(std::string_view camera) const;
    bool IsWiping() const { return ViewLens() && ViewLens()->IsClearing(); }

    CostMeter Cost;

private:
    void Refit(const PlayerMech& mech, const Battlefield& battlefield, int maxDrops);
    bool ScriptMudSplash(const GameStep& step, const Player& player, const Engine::Camera& camera,
                         Battlefield& battlefield, std::vector<LensBlast>& blasts);

    const GameOptions& m_Options;
    const GameSettings& m_Settings;
    LensSet m_Lenses;
    std::filesystem::path m_Map; ///< Where they were settled,
    WeatherPreset m_Weather;     ///< and in which weather.
    float m_Clock = 0;
    float m_LastYaw = 0; ///< Of the view, degrees.
    int m_SplashStage = 0;
    Engine::LensLayers m_ViewLayers;
};
