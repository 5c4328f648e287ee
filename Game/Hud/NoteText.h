#pragma once

#include <algorithm>
#include <imgui.h>

/// Gives the current window the text size of the notes at the picture's edge. It grows with the picture, so that they
/// read alike on every screen.
inline void UseNoteTextSize() {
    const float pixels = std::max(10.0f, ImGui::GetIO().DisplaySize.y / 60);
    ImGui::SetWindowFontScale(pixels / ImGui::GetFont()->FontSize);
}
