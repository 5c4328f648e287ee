#pragma once

#include "Input/InputState.h"
#include "UI/System.h"
#include "View/SceneView.h"

#include <array>
#include <bitset>
#include <cstdint>
#include <vector>

namespace Platform {
class Window;
}

namespace Engine {

/// Debug windows (Dear ImGui), fed with the main window's input. Frames without any cost next to nothing.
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
    /// Call it before a frame's windows, as often as you like: from here to EndFrame any code may open some.
    void OpenWindows();
    /// For the game's UI: not valid while a debug window has the pointer.
    const UI::PointerState& GetPointer() const { return m_Pointer; }
    /// The windows are complete: ImGui::GetDrawData has them for the renderer.
    void EndFrame();

private:
    static constexpr float kNowhere = -1'000'000; ///< The pointer isn't over the window.

    /// A press and its release can come within one frame, and still has to be seen.
    struct Button {
        bool Held = false, Pressed = false;
        bool WasDown = false; ///< In the frame before.

        bool IsDown() const { return Held || Pressed; }
    };

    void PressKey(std::size_t key, bool down);
    void PressMouse(std::size_t button, bool down);
    void ReleaseAll();
    void PassInput() const;

    std::bitset<256> m_KeysHeld, m_KeysPressed;
    std::array<Button, 3> m_Buttons;
    float m_PointerX = kNowhere, m_PointerY = kNowhere;
    float m_Wheel = 0, m_WheelSideways = 0;
    std::vector<std::uint32_t> m_Text; ///< Typed since the last frame.
    GamepadState m_Pad;
    bool m_PadFree = false;

    // Of the frame.
    RenderSize m_Size;
    float m_FrameTime = 0;
    UI::PointerState m_Pointer;

    bool m_AreOpen = false;   ///< Windows can be made.
    bool m_WereInUse = false; ///< In the frame before: there were some, or they still had the pointer or the keyboard.
};

} // namespace Engine
