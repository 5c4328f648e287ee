#pragma once

#include "Menus/HangarBay.h"

namespace Engine {
class InputDevices;
class InputSystem;
} // namespace Engine

/// How the player looks at the hangar's mech: a camera that goes round it and the turntable under it, by keys, pad and
/// mouse.
class HangarViewer {
public:
    void Reset();
    /// Stands still and shows the camera this side.
    void SetFacing(float degrees);
    /// Once round the mech, then its front, back and side.
    void StartTour() { m_TourTime = 0; }

    void ReadActions(float dt, const Engine::InputSystem& input);
    /// Drags begin on the picture and may leave it.
    void ReadMouse(const Engine::InputDevices& devices, bool isOnPicture);
    void Update(float dt);

    /// "Front right · spinning"
    std::string FacingLabel() const;

    HangarView View;
    Turntable Table;

private:
    void StepFacing(int direction);
    void StepTour(float dt);

    bool m_DragTurns = false, m_DragOrbits = false;
    /// The facing key was pressed, and not to turn the mech by hand. It also counts as held, without having been
    /// pressed, once Shift is let go before it.
    bool m_StepsOnRelease = false;
    float m_TourTime = -1; ///< -1: no tour.
};
