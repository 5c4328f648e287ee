#pragma once

#include "Cockpit/LookControls.h"
#include "Controls/ChaseCamera.h"
#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Controls/PadLayer.h"
#include "Input/InputSystem.h"
#include "Mech/MechController.h"

/// A pilot who holds buttons of his pad, and what that does to his view.
class PadPilot {
public:
    /// With the free look of the options, which is 0 on View and 1 on the stick's click.
    explicit PadPilot(const CameraTuning& tuning, ViewMode view = ViewMode::Cockpit, int padFreeLook = 0);
    PadPilot(const PadPilot&) = delete;

    /// A frame with these buttons held.
    void Step(std::uint32_t buttons);
    bool LooksAround() const { return m_Camera.Look.Held; }

    Engine::InputSystem Input;
    int Switches = 0; ///< How often he asked for the other view. It never comes.

private:
    GameOptions m_Options;
    PlayerOptions m_Player;
    LookControls m_Look{m_Options, m_Player};
    ChaseCamera m_Camera;
    PadLayer m_Layer;
    MechController m_Mech;
};
