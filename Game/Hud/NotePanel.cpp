/*
 * Dresses a Dear ImGui window as a HUD panel and keeps its text within a given width and height.
 * The constructor pushes styles, opens the window, then the font and letter scale; the destructor
 * undoes it all in reverse, so contents must be submitted while the object lives. The window's own
 * state storage carries two numbers: the line width, written each frame for WidestNoteLine and
 * ContinueNoteLine, and the letter share, which FitLetters adjusts from frame to frame and
 * SetLetters reads.
 */
#include "Hud/NotePanel.h"

#include "Hud/HudLayout.h"
#include "Hud/HudPalette.h"
#include "Hud/HudStyle.h"
#include "Tools/ThemedWindows.h"
#include "UI/PaintContext.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kMargin = 8, kSpace = 2; // units of the HUD
constexpr ImGuiID kWidest = 1;           // where a window keeps how wide its lines may get, in pixels
constexpr ImGuiID kLetters = 2;          // and how large its letters are now, as a share of their usual size

float ScaleOf(const Engine::UI::PaintContext& context) {
    return ComputeHudLayout(context.ViewWidth, context.ViewHeight, GetHudStyle().Scale * context.Scale).Scale;
}

} // namespace

// ---- Letters ----

NoteLetters::NoteLetters(const Engine::UI::PaintContext& context, float share) {
    constexpr float kLineOfLetter = 1.36f; // Dear ImGui counts lines
    const float scale = ScaleOf(context);
    Scale = std::max(1.0f, scale);
    // The share multiplies the readable minimum as well, so a share below 1 may go under
    // SmallestLetter.
    const float letter = share * std::max(SmallestLetter(scale), context.Theme.FontSize("hudSmall") * scale);
    Height = std::max(1.0f, std::round(kLineOfLetter * letter));
    const ImVector<ImFont*>& fonts = ImGui::GetIO().Fonts->Fonts;
    // Falls back to the last loaded font when the wanted face has no slot; the atlas must hold at
    // least one font.
    const auto face = [&](Engine::TextFace name) { return fonts[std::min(static_cast<int>(name), fonts.Size - 1)]; };
    Font = face(Engine::TextFace::Note);
    // A font of 16 pixels is stretched to at most 19.2; beyond that the larger face is taken, so
    // that glyphs don't blur.
    if (Height > 1.2f * Font->FontSize) Font = face(Engine::TextFace::LargeNote);
}

ImVec2 NoteLetters::Measure(std::string_view text) const {
    return Font->CalcTextSizeA(Height, FLT_MAX, 0, text.data(), text.data() + text.size());
}

void NoteLetters::Add(ImDrawList& list, const ImVec2& place, ImU32 color, std::string_view text, bool shadow) const {
    const char *begin = text.data(), *end = begin + text.size();
    // The shadow fades with its text at three quarters of its alpha: 255 gives 191.
    const ImU32 dark = IM_COL32(0, 0, 0, (color >> IM_COL32_A_SHIFT & 0xff) * 3 / 4);
    if (shadow) list.AddText(Font, Height, {place.x + 1, place.y + 1}, dark, begin, end);
    list.AddText(Font, Height, place, color, begin, end);
}

ImU32 NoteColour(ImU32 standard, std::string_view meaning) {
    const std::optional<Engine::Color> own = PaletteOverride(GetHudStyle().Palette, meaning);
    return own ? ImGui::ColorConvertFloat4ToU32({own->R, own->G, own->B, own->A}) : standard;
}

// ---- The panel ----

NotePanel::NotePanel(const char* name, const Engine::UI::PaintContext& context, const ImVec2& place,
                     const ImVec2& pivot, float widest, float bottom)
    : m_Context(context) {
    const float scale = ScaleOf(context);
    const Engine::Color color = context.Theme.ColorOrWhite("hudPanel"), text = context.Theme.ColorOrWhite("text");
    ImGui::PushStyleVar(ImGuiStyleVar_Alpha, std::clamp(GetHudStyle().Opacity, 0.05f, 1.0f));
    ImGui::PushStyleVar(ImGuiStyleVar_WindowRounding, 6 * scale);
    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {kMargin * scale, kMargin * scale});
    ImGui::PushStyleVar(ImGuiStyleVar_WindowBorderSize, 0);
    ImGui::PushStyleVar(ImGuiStyleVar_ItemSpacing, {kMargin * scale, kSpace * scale});
    ImGui::PushStyleVar(ImGuiStyleVar_CellPadding, {kMargin / 2 * scale, kSpace / 2 * scale});
    ImGui::PushStyleColor(ImGuiCol_WindowBg, {color.R, color.G, color.B, 0.45f});
    ImGui::PushStyleColor(ImGuiCol_Text, {text.R, text.G, text.B, text.A});
    ImGui::SetNextWindowPos(place, ImGuiCond_Always, pivot);
    ImGui::Begin(name, nullptr,
                 ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoMove | ImGuiWindowFlags_AlwaysAutoResize |
                     ImGuiWindowFlags_NoSavedSettings | ImGuiWindowFlags_NoFocusOnAppearing |
                     ImGuiWindowFlags_NoBringToFrontOnFocus | ImGuiWindowFlags_NoInputs);
    // Both side margins come off, as lines are measured inside the padding: 0.3 of 1920 pixels at
    // scale 1 leaves 576 - 16 = 560.
    ImGui::GetStateStorage()->SetFloat(kWidest, widest * context.ViewWidth - 2 * kMargin * scale);
    ImGui::PushFont(NoteLetters(context).Font);
    // Must follow Begin, because it reads this window's height and storage, and precede
    // SetLetters, which applies the share it leaves.
    if (bottom > 0) FitLetters(bottom - place.y);
    SetLetters(1);
}

/// Step by step, as shorter lines need fewer of them. They grow again only where much room is left, so that they don't
/// dance.
void NotePanel::FitLetters(float height) {
    constexpr float kRoomy = 0.8f, kStep = 1.03f, kSmallest = 0.5f;
    float& letters = *ImGui::GetStateStorage()->GetFloatRef(kLetters, 1);
    // The window sizes itself from its contents of the frame before, so each frame judges the last
    // result and takes one step at most. At 420 pixels in a room of 400, used is 1.05 and letters
    // go from 1 to about 0.97. Between 0.8 and 1 nothing changes.
    const float used = ImGui::GetWindowHeight() / std::max(height, 1.0f);
    if (used > 1) letters = std::max(letters / kStep, kSmallest);
    if (used < kRoomy) letters = std::min(letters * kStep, 1.0f);
}

void NotePanel::SetLetters(float share) const {
    const NoteLetters letters(m_Context, share * ImGui::GetStateStorage()->GetFloat(kLetters, 1));
    // ImGui scales the pushed font, so dividing by its size makes a line come out at exactly
    // letters.Height.
    ImGui::SetWindowFontScale(letters.Height / ImGui::GetFont()->FontSize);
}

NotePanel::~NotePanel() {
    ImGui::PopFont();
    ImGui::End();
    ImGui::PopStyleColor(2);
    ImGui::PopStyleVar(6);
}

Engine::UI::Rect NotePanel::Place() const {
    const ImVec2 place = ImGui::GetWindowPos(), size = ImGui::GetWindowSize();
    return {place.x, place.y, size.x, size.y};
}

float WidestNoteLine() {
    return ImGui::GetStateStorage()->GetFloat(kWidest);
}

void ContinueNoteLine(float width, float gap) {
    // The last item's right edge minus this start is the width already used. With 560 allowed, 300
    // used and a gap of 10, a thing 240 wide stays on the line, and one 260 wide goes below.
    const float start = ImGui::GetWindowPos().x + ImGui::GetWindowContentRegionMin().x;
    if (ImGui::GetItemRectMax().x - start + gap + width <= WidestNoteLine()) ImGui::SameLine(0, gap);
}
