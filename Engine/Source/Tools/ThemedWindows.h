#pragma once

#include <imgui.h>

#include <string>
#include <utility>

#include <fmt/format.h>

namespace Engine {

namespace UI {
class Theme;
}

/// The engine's own windows (Dear ImGui) in the look of the game's menus: the theme's colours, margins and letters at
/// the UI's scale. It holds while this object lives.
class ThemedWindows {
public:
    ThemedWindows(const UI::Theme& theme, float scale);
    ~ThemedWindows();
    ThemedWindows(const ThemedWindows&) = delete;
    ThemedWindows& operator=(const ThemedWindows&) = delete;

private:
    float m_FontScale; ///< Of the face, from before.
};

/// The debug windows' own font comes before them. Notes over the picture have two sizes, to be sharp on every screen.
enum class TextFace { Body = 1, Heading, Note, LargeNote };

/// Letters of another size, as a multiple of the current one, while this object lives.
class TextSize {
public:
    explicit TextSize(float factor, TextFace face = TextFace::Body);
    ~TextSize();
    TextSize(const TextSize&) = delete;
    TextSize& operator=(const TextSize&) = delete;

private:
    float m_Before; ///< The face's scale.
};

inline const ImVec4 kDimText{0.62f, 0.65f, 0.72f, 1}, kWarningText{1, 0.45f, 0.35f, 1};

/// Pixels for a length in layout units.
float Scaled(float units);

/// Any text is printed as it stands, also one with signs that a format would act on.
void Text(const std::string& text);
void Text(const ImVec4& colour, const std::string& text);
void WrappedText(const ImVec4& colour, const std::string& text);
void CentredText(const std::string& text);
/// A caption with a line behind it.
void SeparatorText(const char* text, const ImVec4& colour = kDimText);

/// Opens a window in the middle of the dimmed screen, to be closed with ImGui::End. Its width is in layout units, its
/// height follows from what is in it. The caption is the name up to "##".
void BeginDialog(const char* name, float width);
/// A button that Enter presses too while it has the focus, as in the menus.
bool ChoiceButton(const char* label, const ImVec2& size = {});
/// The same for one that the key or pad button for "back" presses from anywhere.
bool DismissButton(const char* label);

} // namespace Engine
