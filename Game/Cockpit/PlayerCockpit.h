#pragma once

#include "Cockpit/CockpitHands.h"
#include "Cockpit/ControlDeflections.h"
#include "Cockpit/Grip.h"

#include "View/SceneView.h"

#include <cstdint>
#include <string>
#include <vector>

class ChaseCamera;
class MechController;
class MechHeat;
class MechPower;
struct MechInput;
namespace Engine {
class InputSystem;
}

/// What the player's cockpit is told of a frame.
struct CockpitMoment {
    float Dt = 0;
    const Engine::InputSystem& Input;
    const MechInput& Drive;
    const MechController& Mech;
    const MechHeat& Heat;
    const MechPower& Power;
    const ChaseCamera& View;
    int SensorMode = 0;
    bool Running = false;  ///< The pilot holds the run.
    bool Striking = false; ///< A melee weapon swings.
    bool HatchWanted = false;
    bool CleaningLens = false;
};

/// The player's place in his mech: the controls that follow him, the hands and feet that work them, and the cabin that
/// the cockpit view looks out of.
///
///     cockpit.Update(frame);               // after the game step
///     cockpit.AppendDraws(view, mech, ...) // when the picture is drawn
class PlayerCockpit {
public:
    /// Moves sticks, grips, hands and feet by one frame.
    void Update(const CockpitMoment& frame);
    /// The cabin around the view, with the pilot in it; nothing in the chase view.
    void AppendDraws(Engine::SceneView& view, const MechController& mech, const MechHeat& heat,
                     const ChaseCamera& camera) const;

    /// What the pilot has between himself and the screens: his body, the grips and the consoles' controls.
    void AppendHands(const ChaseCamera& camera, GreyboxParts& parts) const;

    /// A wingman order flashes its button, and the hand goes there.
    void GiveOrder(int order) { m_Order = order; }

    ControlDeflections Controls;
    CockpitControlState Hands;
    std::string GripStyle; ///< The player's faction's; empty: the default one.

private:
    void MoveSticks(const CockpitMoment& frame);
    void UpdateGrips(const CockpitMoment& frame);
    void UpdateCockpitActions(const CockpitMoment& frame);

    std::string m_GripKey; ///< What the grips in hand were chosen by.
    std::vector<GripBinding> m_Bindings;
    std::vector<std::uint8_t> m_Held;
    std::vector<std::string> m_LiveActions; ///< Those of the grips that can be worked now.
    int m_Order = -1;
    bool m_WasStriking = false, m_WasCleaning = false;
    float m_Clock = 0;
};
