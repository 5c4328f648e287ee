#pragma once

#include "UI/Theme.h"

#include <algorithm>
#include <imgui.h>

/// Gives the current window the text size of the notes at the picture's edge. It grows with the picture, so that they
/// read alike on every screen.
inline void UseNoteTextSize() {
    const float pixels = std::max(10.0f, ImGui::GetIO().DisplaySize.y / 60);
    ImGui::SetWindowFontScale(pixels / ImGui::GetFont()->FontSize);
}

inline constexpr float kNotePanelMargin = 6; ///< Pixels.

/// Opens a window of notes that looks like the HUD's panels, to be closed with ImGui::End. It takes no input.
inline void BeginNotePanel(const char* name, const Engine::UI::Theme& theme) {
    const Engine::Color color = theme.ColorOrWhite("hudPanel");
    ImGui::PushStyleColor(ImGuiCol_WindowBg, {color.R, color.G, color.B, color.A});
    ImGui::PushStyleVar(ImGuiStyleVar_WindowRounding, 6);
    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {kNotePanelMargin, kNotePanelMargin});
    ImGui::PushStyleVar(ImGuiStyleVar_WindowBorderSize, 0);
    ImGui::Begin(name, nullptr,
                 ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoMove | ImGuiWindowFlags_AlwaysAutoResize |
                     ImGuiWindowFlags_NoSavedSettings | ImGuiWindowFlags_NoFocusOnAppearing |
                     ImGuiWindowFlags_NoBringToFrontOnFocus | ImGuiWindowFlags_NoInputs);
    ImGui::PopStyleVar(3);
    ImGui::PopStyleColor();
    UseNoteTextSize();
}
