#pragma once

#include "Input/InputState.h"
#include "UI/System.h"
#include "View/SceneView.h"

#include <array>
#include <cstdint>

namespace Platform {
class Window;
}

namespace Engine {

/// Feeds the debug windows (Dear ImGui) with the main window's input. Between BeginFrame and EndFrame any code may
/// open windows.
class DebugUi {
public:
    explicit DebugUi(Platform::Window& window);
    ~DebugUi();
    DebugUi(const DebugUi&) = delete;
    DebugUi& operator=(const DebugUi&) = delete;

    /// Always false: debug windows only listen.
    bool HandleMessage(std::uint32_t message, std::uintptr_t wParam, std::intptr_t lParam);
    /// The pad moves the focus of the debug windows while it is free for that.
    void SetGamepad(const GamepadState& pad, bool free);

    void BeginFrame(RenderSize size, float frameTime);
    /// For the game's UI: not valid while a debug window has the pointer.
    UI::PointerState GetPointer() const;
    /// The windows are complete: ImGui::GetDrawData has them for the renderer.
    void EndFrame();

private:
    void PressMouse(std::size_t button, bool down);
    void PressKey(std::size_t key, bool down);
    void ReleaseAll();

    // A press and its release can come within one frame, and still has to be seen.
    std::array<bool, 256> m_KeyDown{}, m_KeyPressed{};
    std::array<bool, 3> m_MouseDown{}, m_MousePressed{};
};

} // namespace Engine
