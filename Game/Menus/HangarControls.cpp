/*
 * Turns keys, pad and mouse into changes of the orbiting view and the turntable. HandleViewInput
 * runs the actions first and the mouse second, then clamps the view once, so the handlers may
 * overshoot its limits. The turntable gets either direct turns or a target to snap to. StepTour
 * moves the same view and turntable by a clock instead of by the player.
 */
#include "Menus/Hangar.h"

#include <cmath>

// How the player looks at the mech: the orbiting camera and the turntable, by keys, pad and mouse.

namespace {

constexpr float kYawRate = 90, kPitchRate = 60, kZoomRate = 0.8f; // at full deflection, per second
constexpr float kMouseYaw = 0.25f, kMousePitch = 0.2f, kMouseTurn = 0.4f;
constexpr float kWheelZoom = 0.9f;

} // namespace

void Hangar::HandleViewInput(float dt) {
    if (m_PanelHidden && m_Ui->IsNavigating()) m_PanelHidden = false;
    if (m_Input && !m_Typing) HandleActions(dt);
    if (m_Info->Devices) HandleMouse();
    m_View = ClampHangarView(m_View);
}

void Hangar::HandleActions(float dt) {
    const Engine::InputAction &orbit = m_Input->GetAction("HangarOrbit"), &facing = m_Input->GetAction("HangarFacing");
    // The button does two things: held with the stick it turns the mech, tapped alone it steps to
    // the next facing. The flag records a turn so that letting go doesn't add a step.
    if (facing.IsPressed()) m_TurnedWhileHeld = false;
    if (!facing.IsDown()) {
        m_View.Yaw += orbit.ValueX() * kYawRate * dt;
        m_View.Pitch += orbit.ValueY() * kPitchRate * dt;
    } else if (std::abs(orbit.ValueX()) > 0.15f) {
        m_Turntable.TurnBy(orbit.ValueX() * kYawRate * dt);
        m_TurnedWhileHeld = true;
    }
    if (facing.IsReleased() && !m_TurnedWhileHeld) StepFacing(1);
    if (m_Input->GetAction("HangarPreviousFacing").IsPressed()) StepFacing(-1);

    m_View.Zoom -= m_Input->GetAction("HangarZoom").ValueX() * kZoomRate * dt;
    if (m_Input->GetAction("HangarResetView").IsPressed()) m_View = {};
    const float turn = m_Input->GetAction("HangarTurn").ValueX();
    if (std::abs(turn) > 0.05f) m_Turntable.TurnBy(turn * kYawRate * dt);
    if (m_Input->GetAction("HangarSpin").IsPressed()) {
        m_Turntable.SetSpin(!m_Turntable.Spinning);
        if (m_Tab == TabMotions) m_Dirty = true;
    }
    if (m_Input->GetAction("HangarPlay").IsPressed()) m_Preview.Paused = !m_Preview.Paused;
    if (m_Input->GetAction("HangarHidePanel").IsPressed()) m_PanelHidden = !m_PanelHidden;
}

void Hangar::StepFacing(int direction) {
    // Counts from where the turntable will stand, so quick presses add up: from the front with the
    // camera at 0, the first aims at 315 and a second one during the turn at 270.
    m_Turntable.SnapTo(FacingYaw(NextFacing(m_Turntable.TargetYaw(), m_View.Yaw, direction), m_View.Yaw));
}

void Hangar::HandleMouse() {
    const Engine::InputDevices& devices = *m_Info->Devices;
    const Engine::UI::PointerState& pointer = m_Ui->GetPointer();
    const Engine::UI::Widget* panel = m_PanelHidden ? nullptr : m_Screen.Find("panel");
    const bool isOnPicture = pointer.Valid && !(panel && panel->GetRect().Contains(pointer.X, pointer.Y));

    // A drag has to begin on the picture but goes on over the panel until the button is let go.
    const auto isDragging = [&](std::size_t button, bool& dragging) {
        if (devices.MousePressed[button] && isOnPicture) dragging = true;
        return dragging = dragging && devices.MouseDown[button];
    };
    if (isDragging(1, m_DragOrbits)) {
        m_View.Yaw += devices.MouseX * kMouseYaw;
        m_View.Pitch += devices.MouseY * kMousePitch;
    }
    if (isDragging(0, m_DragTurns) && devices.MouseX != 0) m_Turntable.TurnBy(devices.MouseX * kMouseTurn);
    if (!isOnPicture) return;
    // Each notch multiplies, so two give 0.81 and as many the other way undo them.
    m_View.Zoom *= std::pow(kWheelZoom, devices.Wheel);
    if (devices.MousePressed[2]) m_View = {};
}

void Hangar::StepTour(float dt) {
    // A negative time means that no tour is running.
    if (m_TourTime < 0) return;
    constexpr float kRoundSeconds = 12;
    struct Stop {
        float Time;
        int Facing;
    };
    constexpr Stop kStops[] = {{12.5f, 0}, {14.5f, 4}, {16.5f, 2}};

    const float before = m_TourTime;
    m_TourTime += dt;
    // True in just one frame for each time, however long the frame is, since the interval leaves
    // out its start and includes its end.
    const auto passes = [&](float time) { return before < time && time <= m_TourTime; };
    // One round in 12 s, kept within -180..180: at 9 s the yaw is 270, written as -90.
    if (m_TourTime < kRoundSeconds) m_View.Yaw = std::remainder(m_TourTime * 360 / kRoundSeconds, 360.0f);
    // Sets the yaw straight after the round, before the stops below work out their angles from it.
    if (passes(kRoundSeconds)) m_View.Yaw = 0;
    for (const Stop& stop : kStops)
        if (passes(stop.Time)) m_Turntable.SnapTo(FacingYaw(stop.Facing, m_View.Yaw));
}
