#pragma once

namespace Engine {
class InputDevices;
struct InputAction;
} // namespace Engine

/// The mouse in play: captured it aims and fires, free it is the player's for menus and dialogs.
class PlayMouse {
public:
    void Capture(Engine::InputDevices& devices);
    void Release(Engine::InputDevices& devices);
    /// A dialog may have taken the pointer; a click gives it back to the game.
    void Update(const Engine::InputAction& click, Engine::InputDevices& devices, bool mayCapture);

    bool Aims() const { return m_Captured; }
    /// The click that captured the mouse doesn't fire.
    bool Fires() const { return m_Captured && !m_CaptureClick; }

private:
    bool m_Captured = false;
    bool m_CaptureClick = false; ///< Still held.
};
