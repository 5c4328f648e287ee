/*
 * Listens for the player's next input and makes a binding of it. StartCapture arms it, and Update
 * then calls StepCapture each frame until something is captured or Escape ends it. StepCapture
 * first waits for a frame with everything released, then asks CapturePad or CaptureKey. The result
 * waits in m_Captured for TakeCapturedBinding, and Update keeps the actions blocked until it is
 * taken.
 */
#include "Input/InputSystem.h"

#include <algorithm>
#include <cmath>
#include <utility>

// How InputSystem hears the next key, button or stick for a new binding.
namespace Engine {

namespace {

constexpr int kEscape = 27;
// A trigger resting at 0.2 counts as released and doesn't hold up the capture; one must then pass
// 0.6 to be captured, so a slight touch isn't taken for a choice.
constexpr float kHeldAxis = 0.3f, kCapturedAxis = 0.6f;

bool IsAnythingHeld(const InputState& state) {
    const auto down = [](std::uint8_t value) { return value != 0; };
    return std::any_of(state.KeyDown.begin(), state.KeyDown.end(), down) ||
           std::any_of(state.MouseDown.begin(), state.MouseDown.end(), down) || state.Pad.Buttons != 0 ||
           std::any_of(state.Pad.Axes.begin(), state.Pad.Axes.end(),
                       [](float value) { return std::abs(value) > kHeldAxis; });
}

/// Shift, Ctrl or Alt for these keys and their left and right variants, else 0.
int ModifierKey(int key) {
    if (key >= 16 && key <= 18) return key;
    // The variants come in pairs of left and right from 160: 162 and 163 both give 16 + 1 = 17,
    // Ctrl.
    return key >= 160 && key <= 165 ? 16 + (key - 160) / 2 : 0;
}

// The modifier must be 16, 17 or 18, as ModifierKey returns them; its 0 has to be ruled out first.
// Ctrl, 17, has its variants at 162 and 163.
bool IsModifierHeld(const InputState& state, int modifier) {
    const auto left = static_cast<std::size_t>(160 + (modifier - 16) * 2);
    return state.KeyDown[static_cast<std::size_t>(modifier)] || state.KeyDown[left] || state.KeyDown[left + 1];
}

} // namespace

void InputSystem::StartCapture(bool pad, bool stick) {
    m_Capturing = true;
    m_CapturesPad = pad;
    m_CapturesStick = stick;
    m_AllReleased = false;
    m_PendingModifier = 0;
    m_Captured.reset();
}

std::optional<InputBinding> InputSystem::TakeCapturedBinding() {
    // Empties m_Captured as it returns it, which also ends the blocking in Update.
    return std::exchange(m_Captured, std::nullopt);
}

void InputSystem::StepCapture(const InputState& state) {
    // What the player still holds from picking the binding doesn't count.
    if (!m_AllReleased) {
        m_AllReleased = !IsAnythingHeld(state);
        return;
    }
    // Escape cancels pad captures too and leaves m_Captured empty, so it can't be bound this way.
    if (state.KeyPressed[kEscape]) {
        m_Capturing = false;
        return;
    }
    m_Captured = m_CapturesPad ? CapturePad(state) : CaptureKey(state);
    m_Capturing = !m_Captured;
}

std::optional<InputBinding> InputSystem::CapturePad(const InputState& state) const {
    const auto& axes = state.Pad.Axes;
    if (m_CapturesStick) {
        for (int stick = 0; stick < 2; ++stick)
            if (std::hypot(axes[static_cast<std::size_t>(stick) * 2], axes[static_cast<std::size_t>(stick) * 2 + 1]) >
                kCapturedAxis)
                return InputBinding{BindingType::PadStick, stick};
        return std::nullopt;
    }
    // Only buttons that went down since the last update count. Update stores m_PreviousPadButtons
    // after this call; storing it earlier would leave nothing new to see.
    const std::uint32_t pressed = state.Pad.Buttons & ~m_PreviousPadButtons;
    for (int button = 0; button < kPadButtons; ++button)
        if (pressed >> button & 1) return InputBinding{BindingType::PadButton, button};
    // Buttons go first. The sign of the axis isn't kept, so pushing a stick left or right gives
    // the same binding.
    for (int axis = 0; axis < kPadAxes; ++axis)
        if (std::abs(axes[static_cast<std::size_t>(axis)]) > kCapturedAxis)
            return InputBinding{BindingType::PadAxis, axis};
    return std::nullopt;
}

std::optional<InputBinding> InputSystem::CaptureKey(const InputState& state) {
    for (int key = 1; key < 256; ++key) {
        if (!state.KeyPressed[static_cast<std::size_t>(key)]) continue;
        if (const int modifier = ModifierKey(key))
            m_PendingModifier = modifier;
        else
            return InputBinding{BindingType::Key, key, m_Modifiers};
    }
    // The modifier was let go without another key, so it is itself the choice. It gets no
    // modifiers of its own, or Ctrl would become "Ctrl+Ctrl".
    if (m_PendingModifier != 0 && !IsModifierHeld(state, m_PendingModifier))
        return InputBinding{BindingType::Key, m_PendingModifier};
    for (int button = 0; button < 3; ++button)
        if (state.MousePressed[static_cast<std::size_t>(button)])
            return InputBinding{BindingType::MouseButton, button, m_Modifiers};
    return std::nullopt;
}

} // namespace Engine
