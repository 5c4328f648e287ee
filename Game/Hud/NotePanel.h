#pragma once

#include "UI/DrawList.h"

#include <imgui.h>

#include <string_view>

namespace Engine::UI {
struct PaintContext;
}

/// The small letters of the HUD, for texts that Dear ImGui draws.
struct NoteLetters {
    /// The share is of their usual size.
    explicit NoteLetters(const Engine::UI::PaintContext& context, float share = 1);

    ImVec2 Measure(std::string_view text) const;
    /// With a shadow, for texts over the bare picture: readable over snow and sky too.
    void Add(ImDrawList& list, const ImVec2& place, ImU32 color, std::string_view text, bool shadow = true) const;

    ImFont* Font;
    float Height; ///< Of a line, in pixels.
    float Scale;  ///< For marks beside them: those keep their size in pixels on small pictures, and grow on large.
};

constexpr ImU32 WithAlpha(ImU32 colour, int alpha) {
    return (colour & ~IM_COL32_A_MASK) | static_cast<ImU32>(alpha) << IM_COL32_A_SHIFT;
}
/// A colour of the notes; the palettes for the colour-blind have their own for what "good", "warn" or "danger" mean.
ImU32 NoteColour(ImU32 standard, std::string_view meaning);

/// A window of notes that looks like one of the HUD's panels, with its letters, colours and margins. It takes no input
/// and ends with this object.
///
///     const NotePanel panel("##Notes", context, {12, 12});
///     ImGui::TextUnformatted("...");
class NotePanel {
public:
    /// Its corner nearest to the picture's edge: `pivot` is 0 for left and top, 1 for right and bottom.
    /// Lines go on below where they would get wider than a share of the picture. Letters shrink until the panel ends
    /// above the `bottom`, in pixels, if there is one.
    NotePanel(const char* name, const Engine::UI::PaintContext& context, const ImVec2& place,
              const ImVec2& pivot = {0, 0}, float widest = 0.3f, float bottom = 0);
    ~NotePanel();
    NotePanel(const NotePanel&) = delete;
    NotePanel& operator=(const NotePanel&) = delete;

    /// For what comes now, as a share of the panel's own.
    void SetLetters(float share) const;
    /// What it covers.
    Engine::UI::Rect Place() const;

private:
    static void FitLetters(float height);

    const Engine::UI::PaintContext& m_Context;
};

/// How wide the panel's lines may get.
float WidestNoteLine();
/// Puts the next thing beside the last one when it still fits into the panel; else it stands below.
void ContinueNoteLine(float width, float gap = 0);
