/*
 * Hands the mouse back and forth between play and ImGui: capture hides the cursor and shuts ImGui
 * out, release undoes both.
 */
#include "App/PlayMouse.h"

#include "Input/InputDevices.h"
#include "Input/InputSystem.h"

#include "Platform/Window/Cursor.h"

#include <imgui.h>

void PlayMouse::Capture(Engine::InputDevices& devices) {
    if (!devices.MouseCaptured) {
        // The cursor is hidden only once the count falls below zero, so one call may not do.
        while (Platform::ShowCursor(false) >= 0) {
        }
        devices.CentreCursor();
        devices.MouseX = devices.MouseY = 0;
        devices.MouseCaptured = true;
    }
    ImGui::GetIO().ConfigFlags |= ImGuiConfigFlags_NoMouse | ImGuiConfigFlags_NoMouseCursorChange;
    m_Captured = m_CaptureClick = true;
}

void PlayMouse::Release(Engine::InputDevices& devices) {
    if (devices.MouseCaptured) devices.ReleaseMouse();
    ImGui::GetIO().ConfigFlags &= ~(ImGuiConfigFlags_NoMouse | ImGuiConfigFlags_NoMouseCursorChange);
    m_Captured = false;
}

void PlayMouse::Update(const Engine::InputAction& click, Engine::InputDevices& devices, bool mayCapture) {
    // Before the capture below, which sets the flag again for its own click.
    m_CaptureClick = m_CaptureClick && click.IsDown();
    if (!m_Captured && mayCapture && click.IsPressed() && !ImGui::GetIO().WantCaptureMouse) Capture(devices);
}
