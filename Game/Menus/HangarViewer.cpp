/*
 * Turns keys, pad and mouse into the angle of a camera and of the turntable under the mech.
 * ReadActions and ReadMouse add to View and Table without minding the limits; Update then clamps
 * the view, moves a running tour on and advances the table, so it belongs after them in a frame.
 * The side that is seen is the camera's yaw less the table's, which is why most turns here need
 * both.
 */
#include "Menus/HangarViewer.h"

#include "Input/InputDevices.h"
#include "Input/InputSystem.h"

#include <cmath>
#include <utility>

namespace {

constexpr float kYawRate = 90, kPitchRate = 60, kZoomRate = 0.8f; // at full deflection, per second
constexpr float kMouseYaw = 0.25f, kMousePitch = 0.2f, kMouseTurn = 0.4f;
constexpr float kWheelZoom = 0.9f;
constexpr float kFirstYaw = -25; // of the turntable

} // namespace

void HangarViewer::Reset() {
    *this = {};
    Table.Yaw = WrapTurn(kFirstYaw);
}

void HangarViewer::SetFacing(float degrees) {
    Table.SetSpin(false);
    // The side shown is View.Yaw - Table.Yaw, so the table has to reach View.Yaw - degrees. With
    // the view at 30, the table at -25 and side 90 wanted, it turns by -35 to -60, and 30 + 60 is
    // 90.
    Table.TurnBy(View.Yaw - degrees - Table.Yaw);
}

void HangarViewer::Update(float dt) {
    View = ClampHangarView(View);
    StepTour(dt);
    Table.Update(dt);
}

std::string HangarViewer::FacingLabel() const {
    // A negative facing means that no named side is close enough; the label then gives the angle
    // itself.
    const int facing = FacingAt(Table.Yaw, View.Yaw, 0.5f);
    std::string label =
        facing >= 0 ? std::string(TurntableFacingName(facing)) : fmt::format("{:.0f}°", WrapTurn(View.Yaw - Table.Yaw));
    if (Table.Spinning) label += " · spinning";
    return label;
}

void HangarViewer::ReadActions(float dt, const Engine::InputSystem& input) {
    const Engine::InputAction &orbit = input.GetAction("HangarOrbit"), &facing = input.GetAction("HangarFacing");
    // A press arms the step and turning by hand disarms it, so a tap goes to the next side while a
    // hold with the stick only turns the table. The camera's orbit rests as long as the key is
    // down.
    if (facing.IsPressed()) m_StepsOnRelease = true;
    if (!facing.IsDown()) {
        View.Yaw += orbit.ValueX() * kYawRate * dt;
        View.Pitch += orbit.ValueY() * kPitchRate * dt;
    } else if (std::abs(orbit.ValueX()) > 0.15f) {
        Table.TurnBy(orbit.ValueX() * kYawRate * dt);
        m_StepsOnRelease = false;
    }
    if (facing.IsReleased() && std::exchange(m_StepsOnRelease, false)) StepFacing(1);
    if (input.GetAction("HangarPreviousFacing").IsPressed()) StepFacing(-1);

    View.Zoom -= input.GetAction("HangarZoom").ValueX() * kZoomRate * dt;
    if (input.GetAction("HangarResetView").IsPressed()) View = {};
    const float turn = input.GetAction("HangarTurn").ValueX();
    if (std::abs(turn) > 0.05f) Table.TurnBy(turn * kYawRate * dt);
    if (input.GetAction("HangarSpin").IsPressed()) Table.SetSpin(!Table.Spinning);
}

void HangarViewer::StepFacing(int direction) {
    // Counts from where the table is heading, not from where it stands, so a second press in
    // mid-turn goes one side further.
    Table.SnapTo(FacingYaw(NextFacing(Table.TargetYaw(), View.Yaw, direction), View.Yaw));
}

void HangarViewer::ReadMouse(const Engine::InputDevices& devices, bool isOnPicture) {
    const auto isDragging = [&](std::size_t button, bool& dragging) {
        if (devices.MousePressed[button] && isOnPicture) dragging = true;
        // Once begun, a drag lasts until its button is let go, wherever the pointer is by then.
        return dragging = dragging && devices.MouseDown[button];
    };
    if (isDragging(1, m_DragOrbits)) {
        View.Yaw += devices.MouseX * kMouseYaw;
        View.Pitch += devices.MouseY * kMousePitch;
    }
    if (isDragging(0, m_DragTurns) && devices.MouseX != 0) Table.TurnBy(devices.MouseX * kMouseTurn);
    if (!isOnPicture) return;
    // A power makes the steps of the wheel undo each other: two notches give 0.81, two back give 1
    // again, and no movement leaves the zoom alone.
    View.Zoom *= std::pow(kWheelZoom, devices.Wheel);
    if (devices.MousePressed[2]) View = {};
}

void HangarViewer::StepTour(float dt) {
    if (m_TourTime < 0) return;
    constexpr float kRoundSeconds = 12;
    struct Stop {
        float Time;
        int Facing;
    };
    constexpr Stop kStops[] = {{12.5f, 0}, {14.5f, 4}, {16.5f, 2}};

    const float before = m_TourTime;
    m_TourTime += dt;
    // Open at the start and closed at the end, so a moment falls into one frame only, and a long
    // frame doesn't skip it.
    const auto passes = [&](float time) { return before < time && time <= m_TourTime; };
    // After 3 s the yaw is 90; after 9 s it is 270, wrapped to -90.
    if (m_TourTime < kRoundSeconds) View.Yaw = std::remainder(m_TourTime * 360 / kRoundSeconds, 360.0f);
    // The last frame of the round ends short of the full circle, so the front is set outright
    // before the stops turn the table against it.
    if (passes(kRoundSeconds)) View.Yaw = 0;
    for (const Stop& stop : kStops)
        if (passes(stop.Time)) Table.SnapTo(FacingYaw(stop.Facing, View.Yaw));
}
