#pragma once

#include "Controls/ViewButton.h"
#include "World/GameStep.h"

class ChaseCamera;
struct MechState;
class PadLayer;
struct GameOptions;
struct MechInput;
struct PlayerOptions;

/// Turns the pilot's head, or the camera about a standing mech, with the keys and gestures that ask for it. What it
/// takes of the look doesn't reach the torso.
class LookControls {
public:
    LookControls(const GameOptions& options, const PlayerOptions& player) : m_Options(options), m_Player(player) {}

    /// Before the game step. The pad's View button raises the layer while it is held in the cockpit.
    void Update(const GameStep& step, const MechState& mech, ChaseCamera& camera, PadLayer& layer, MechInput& drive);
    /// Whether the player asks for the other view in this frame.
    bool TogglesView(const Engine::InputSystem& input) const;

    bool KeepsAim = false; ///< The look stays the torso's while the mech stands, too.

private:
    void ReadFreeLookKey(const GameStep& step, bool inCockpit);
    void ReadGestures(const GameStep& step, float holdSeconds, bool inCockpit);
    void SetPadLayer(bool up, PadLayer& layer, Engine::InputSystem& input);
    void OrbitStandingMech(const GameStep& step, const MechState& mech, ChaseCamera& camera, bool layerUp,
                           MechInput& drive) const;
    void TurnHead(const GameStep& step, ChaseCamera& camera, MechInput& drive) const;

    const GameOptions& m_Options;
    const PlayerOptions& m_Player;
    float m_KeyTimer = 0;      ///< Seconds since the free-look key went down.
    bool m_FreeLook = false;   ///< Switched on by a tap.
    ViewButton m_Look, m_View; ///< The button whose hold looks around, and View where that is another one.
    bool m_ToggleRequest = false;
    bool m_OwnsToggle = false; ///< View's presses count as gestures, not as the key.
};
