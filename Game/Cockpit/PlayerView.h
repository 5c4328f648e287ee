#pragma once

#include "Cockpit/LookControls.h"
#include "Controls/ChaseCamera.h"
#include "Scene/Camera.h"
#include "World/GameStep.h"

#include <optional>
#include <string>
#include <utility>

namespace Engine {
struct RenderOptions;
}
class Battlefield;
class Player;
class PlayerMech;
struct ControlProfile;
struct GameOptions;
struct GameSettings;

/// Where the player looks from: behind his mech, or out of its cockpit. What he hears follows.
class PlayerView {
public:
    PlayerView(const GameOptions& options, const GameSettings& settings);

    /// The view that the command line asks for.
    void ChooseStartView(const Player& player);
    /// Takes the profile's camera, or the game's own without one.
    void TakeProfile(const ControlProfile* profile);
    /// Puts the player's options over the profile's camera.
    void ApplyCameraSettings();
    const CameraTuning& GetProfileTuning() const { return m_Tuning; }

    /// Zoom, the switch between chase and cockpit, and the cockpit's cameras and side screens.
    void UpdateViewControls(const GameStep& step, const Player& player);
    /// Before the step: a look that is for the pilot's head, or for the camera about a standing mech, leaves the drive.
    void LookAround(const GameStep& step, Player& player, const Battlefield& battlefield, MechInput& drive);
    /// Shakes and jolts of a step.
    void Feel(const Feedback& feedback);
    /// Follows the mech, after its step.
    void Follow(float dt, const Player& player, const Battlefield& battlefield);
    /// Moves the ears to a camera; after a cut, without hearing the way there.
    static void UpdateListener(const Engine::Camera& camera, bool cut);

    /// While nobody plays, it watches the mech from behind.
    void Watch();
    /// The player has his own view back.
    void StopWatching();

    bool InCockpit() const { return Chase.View == ViewMode::Cockpit; }
    /// An automatic exposure follows the dark cabin, and bleaches what the pilot sees outside.
    void AdjustExposure(Engine::RenderOptions& render) const;

    ChaseCamera Chase;
    Engine::Camera Camera;
    std::string Unit;        ///< The class of the mech that the view follows.
    bool FeedsOnSideScreens; ///< Over radar and status.
    bool HasCut = false;     ///< The last step looked from elsewhere than the one before.

private:
    void SwitchCamera(int direction, const PlayerMech& mech);

    const GameOptions& m_Options;
    const GameSettings& m_Settings;
    LookControls m_Look;
    CameraTuning m_Tuning;             ///< The profile's, before the player's options.
    std::optional<ViewMode> m_OwnView; ///< The player's, while the view only watches.
    int m_PlacementSeen = 0;
    std::pair<ViewMode, int> m_LastView{}; ///< And the cockpit's camera.
};

/// The direction in which a camera looks.
DirectX::XMFLOAT3 LookDirection(const Engine::Camera& camera);
