/*
 * Turns pad, keyboard and mouse into changes of the map and into requests to launch or close.
 * HandleInput reads the pad before it stores the buttons for the next frame, and clamps the view
 * after the mouse, the last thing here that can move it. Launching works on release or after a
 * hold. Closing by N or Esc needs both keys to have been up first, so a key held since the map was
 * built does nothing.
 */
#include "Hud/BriefingScreen.h"

#include "Platform/Window/Messages.h"

#include <imgui.h>

using namespace Platform;

namespace {

// The two cancel out: 0.8 * 1.25 = 1.
constexpr float kZoomIn = 0.8f, kZoomOut = 1.25f;
constexpr float kCursorRate = 0.6f; // of the view's span, per second
constexpr float kLongPress = 1;     // seconds

/// The window's keys go by their virtual-key codes here.
bool IsDown(int key) {
    return ImGui::IsKeyDown(ImGuiKey(key));
}
bool IsPressed(int key, bool repeat = false) {
    return ImGui::IsKeyPressed(ImGuiKey(key), repeat);
}

} // namespace

void BriefingScreen::HandleInput(const MapCanvas& canvas, const Engine::GamepadState& pad,
                                 BriefingScreenOutput& output) {
    // After a stall a full stick moves the cursor by no more than 0.6 * 0.1 = 6 % of the view's
    // span.
    const float dt = std::min(0.1f, ImGui::GetIO().DeltaTime);
    HandlePad(pad, dt, output);
    HandleLaunch(pad, dt, output);
    m_PreviousButtons = pad.Buttons;
    if (!ImGui::GetIO().WantTextInput) HandleKeys(dt, output);
    HandleMouse(canvas);
    Map.ClampView();
}

void BriefingScreen::HandlePad(const Engine::GamepadState& pad, float dt, BriefingScreenOutput& output) {
    const auto pressed = [&](Engine::PadButton button) {
        // New this frame. After IgnoreHeldButtons the stored bits are all 1, so a button held
        // since then must be let go before it counts.
        return pad.IsDown(button) && (m_PreviousButtons >> button & 1) == 0;
    };
    const float x = pad.Axes[Engine::PadLeftStickX], y = pad.Axes[Engine::PadLeftStickY];
    if (x != 0 || y != 0) {
        Map.Cursor.x += Map.ViewSpan * x * kCursorRate * dt;
        Map.Cursor.z += Map.ViewSpan * y * kCursorRate * dt;
        Map.CursorShown = true;
    }
    const bool a = pressed(Engine::PadA), b = pressed(Engine::PadB);
    if (a || b) Map.CursorShown = true;
    if (a) Map.PlacePoint(Map.Cursor);
    if (b) Map.RemovePoint(SnapToCell(Map.Cursor, Map.CellSize()));
    if ((a && Map.Mode == BriefingMode::Debrief) || (b && !CanLaunch())) output.Close = true;
    if (pressed(Engine::PadX)) Map.CycleMovementCode();
    if (pressed(Engine::PadY)) Map.CycleBattleCode();
    if (pressed(Engine::PadLeftShoulder)) Map.Zoom(kZoomOut);
    if (pressed(Engine::PadRightShoulder)) Map.Zoom(kZoomIn);
    if (pressed(Engine::PadUp)) Map.SelectTeam(Map.Team - 1);
    if (pressed(Engine::PadDown)) Map.SelectTeam(Map.Team + 1);
    if (pressed(Engine::PadMenu) && !CanLaunch()) output.Close = true;
}

void BriefingScreen::HandleLaunch(const Engine::GamepadState& pad, float dt, BriefingScreenOutput& output) {
    if (!CanLaunch()) return;
    const bool enter = !ImGui::GetIO().WantTextInput && IsDown(VK_RETURN);
    if (!enter && !pad.IsDown(Engine::PadMenu)) {
        // A short press launches when it is let go; one that lasted a second has launched already.
        if (m_LaunchArmed && m_LaunchHold > 0 && !m_LaunchFired) output.Launch = true;
        m_LaunchArmed = !IsDown(VK_RETURN); // the one that ends an edit of the orders launches nothing
        m_LaunchFired = false;
        m_LaunchHold = 0;
    } else if (m_LaunchArmed && !m_LaunchFired) {
        // At least a little, or a press during a frame of no length would not launch on release.
        m_LaunchHold += std::max(0.0001f, dt);
        m_LaunchFired = m_LaunchHold >= kLongPress;
        if (m_LaunchFired) output.Launch = output.LaunchHeld = true;
    }
}

void BriefingScreen::HandleKeys(float dt, BriefingScreenOutput& output) {
    const float cell = Map.CellSize();
    const auto moveCursor = [&](int key, float x, float z) {
        if (!IsPressed(key, true)) return;
        // Snapped first, so that a step leads from cell to cell even after the stick has left the
        // cursor between them.
        Map.Cursor = SnapToCell(Map.Cursor, cell);
        Map.Cursor.x += x * cell;
        Map.Cursor.z += z * cell;
        Map.CursorShown = true;
    };
    moveCursor(VK_LEFT, -1, 0);
    moveCursor(VK_RIGHT, 1, 0);
    moveCursor(VK_UP, 0, 1);
    moveCursor(VK_DOWN, 0, -1);

    if (IsPressed(VK_SPACE)) Map.PlacePoint(Map.Cursor);
    if (IsPressed(VK_DELETE) || IsPressed(VK_BACK)) Map.RemovePoint(SnapToCell(Map.Cursor, cell));
    if (IsPressed('C')) Map.CycleMovementCode();
    if (IsPressed('V')) Map.CycleBattleCode();
    if (IsPressed(VK_TAB)) Map.SelectTeam(Map.Team + 1);
    if (IsPressed(VK_OEM_PLUS, true) || IsPressed(VK_ADD, true)) Map.Zoom(kZoomIn);
    if (IsPressed(VK_OEM_MINUS, true) || IsPressed(VK_SUBTRACT, true)) Map.Zoom(kZoomOut);

    // These keys are letters too, so they pan nothing while a widget is in use. Holding one for a
    // second moves the view by its whole span, however far it is zoomed.
    if (!ImGui::IsAnyItemActive()) {
        const auto pan = [&](int key, float x, float z) {
            if (!IsDown(key)) return;
            Map.ViewCentre.x += x * Map.ViewSpan * dt;
            Map.ViewCentre.z += z * Map.ViewSpan * dt;
        };
        pan('W', 0, 1);
        pan('S', 0, -1);
        pan('D', 1, 0);
        pan('A', -1, 0);
    }
    if (IsPressed(VK_RETURN) && !CanLaunch()) output.Close = true;
    if (m_CloseArmed && (IsPressed(VK_ESCAPE) || IsPressed('N'))) output.Close = true;
    // Both keys have to be up in one frame before either closes; this then stays armed until
    // IgnoreHeldButtons.
    m_CloseArmed = m_CloseArmed || (!IsDown(VK_ESCAPE) && !IsDown('N'));
}

void BriefingScreen::HandleMouse(const MapCanvas& canvas) {
    const ImGuiIO& io = ImGui::GetIO();
    const ScreenPoint pointer{io.MousePos.x, io.MousePos.y};
    // A click beside an open list only closes it.
    const bool listOpen = ImGui::IsPopupOpen("", ImGuiPopupFlags_AnyPopup);
    if (listOpen || !canvas.Holds(pointer) || ImGui::IsAnyItemHovered()) return;
    const DirectX::XMFLOAT3 ground = canvas.ToGround(pointer);
    if (io.MouseWheel != 0) Map.Zoom(io.MouseWheel > 0 ? kZoomIn : kZoomOut);
    if (CanLaunch() && ImGui::IsMouseClicked(ImGuiMouseButton_Left)) {
        Map.Cursor = ground;
        Map.CursorShown = false;
        Map.PlacePoint(ground);
    }
    if (CanLaunch() && ImGui::IsMouseClicked(ImGuiMouseButton_Right)) Map.RemovePoint(ground);
    if (ImGui::IsMouseDown(ImGuiMouseButton_Middle)) {
        // The ground sticks to the pointer: 10 pixels to the right at 2 m per pixel move the view
        // 20 m to the west. Screen y runs against z, hence the plus.
        Map.ViewCentre.x -= io.MouseDelta.x * canvas.MetresPerPixel;
        Map.ViewCentre.z += io.MouseDelta.y * canvas.MetresPerPixel;
    }
}
