/*
 * Puts the theme's colours, measures and body font onto Dear ImGui's style stacks, and offers
 * texts, buttons and dialogs that draw with whatever is on them. The ThemedWindows constructor
 * also stores the scale that Scaled reads from then on, so BeginDialog gets its proper width only
 * after it has run. Letters are resized through the scale inside the shared ImFont. ThemedWindows
 * and TextSize therefore remember the earlier value, and have to end in the reverse order of their
 * start.
 */
#include "Tools/ThemedWindows.h"

#include "Platform/Window/Messages.h"
#include "UI/Theme.h"

#include <algorithm>
#include <string_view>

namespace Engine {

namespace {

/// Font sizes are those of letters in the theme, and here of lines.
constexpr float kLineHeight = 1.2f;

float s_Scale = 1; ///< Pixels in a layout unit, of the windows being drawn.

struct ThemeColour {
    ImGuiCol Target;
    const char* Name;
};

constexpr ThemeColour kColours[] = {
    {ImGuiCol_Text, "text"},
    {ImGuiCol_TextDisabled, "textMuted"},
    {ImGuiCol_WindowBg, "panel"},
    {ImGuiCol_PopupBg, "surface"},
    {ImGuiCol_Border, "line"},
    {ImGuiCol_FrameBg, "surface"},
    {ImGuiCol_FrameBgHovered, "surfaceHigh"},
    {ImGuiCol_FrameBgActive, "surfaceHigh"},
    {ImGuiCol_CheckMark, "accent"},
    {ImGuiCol_SliderGrab, "accent"},
    {ImGuiCol_SliderGrabActive, "text"},
    {ImGuiCol_Button, "surface"},
    {ImGuiCol_ButtonHovered, "surfaceHigh"},
    {ImGuiCol_ButtonActive, "accent/0.6"},
    {ImGuiCol_Header, "accent/0.25"},
    {ImGuiCol_HeaderHovered, "accent/0.35"},
    {ImGuiCol_HeaderActive, "accent/0.6"},
    {ImGuiCol_Separator, "line"},
    {ImGuiCol_ScrollbarBg, "shade/0.3"},
    {ImGuiCol_ScrollbarGrab, "line"},
    {ImGuiCol_ScrollbarGrabHovered, "textMuted"},
    {ImGuiCol_ScrollbarGrabActive, "accent"},
    {ImGuiCol_PlotLines, "friendly"},
    {ImGuiCol_PlotHistogram, "accent"},
    {ImGuiCol_TableHeaderBg, "surfaceHigh"},
    {ImGuiCol_TableBorderStrong, "line"},
    {ImGuiCol_TableBorderLight, "line/0.6"},
    {ImGuiCol_TextSelectedBg, "accent/0.45"},
    {ImGuiCol_NavHighlight, "accent"},
};

struct Metric {
    ImGuiStyleVar Target;
    float X, Y = -1; ///< In layout units. Some have one part only.
};

constexpr Metric kMetrics[] = {
    {ImGuiStyleVar_WindowPadding, 26, 22},  {ImGuiStyleVar_FramePadding, 10, 4}, {ImGuiStyleVar_ItemSpacing, 10, 6},
    {ImGuiStyleVar_ItemInnerSpacing, 8, 6}, {ImGuiStyleVar_CellPadding, 8, 5},   {ImGuiStyleVar_WindowRounding, 6},
    {ImGuiStyleVar_FrameRounding, 4},       {ImGuiStyleVar_PopupRounding, 4},    {ImGuiStyleVar_GrabRounding, 3},
    {ImGuiStyleVar_ScrollbarSize, 14},
};

/// Returns the face's scale from before, for PopFont.
float PushFont(TextFace face, float pixels) {
    const ImVector<ImFont*>& fonts = ImGui::GetIO().Fonts->Fonts;
    ImFont& font = *fonts[std::min(static_cast<int>(face), fonts.Size - 1)];
    // The scale has to be set before ImGui::PushFont, which works out the current size from it. A
    // 20 pixel font asked for 30 gets the scale 1.5.
    const float before = std::exchange(font.Scale, pixels / font.FontSize);
    ImGui::PushFont(&font);
    return before;
}

void PopFont(float scaleBefore) {
    // The scale goes back while this font is still the current one. The font below may be the same
    // object, and ImGui::PopFont computes its size from the scale again.
    ImGui::GetFont()->Scale = scaleBefore;
    ImGui::PopFont();
}

} // namespace

// ---- Look ----

ThemedWindows::ThemedWindows(const UI::Theme& theme, float scale) {
    s_Scale = scale;
    for (const auto& [target, name] : kColours) {
        const Color colour = theme.ColorOrWhite(name);
        ImGui::PushStyleColor(target, ImVec4(colour.R, colour.G, colour.B, colour.A));
    }
    for (const auto& [target, x, y] : kMetrics) {
        // The overload has to match the kind of style variable. At scale 1.5, ScrollbarSize
        // becomes the single value 21 and FramePadding the pair (15, 6).
        if (y < 0)
            ImGui::PushStyleVar(target, x * scale);
        else
            ImGui::PushStyleVar(target, ImVec2(x * scale, y * scale));
    }
    // One pixel at every scale. It isn't in kMetrics, hence the + 1 in the destructor.
    ImGui::PushStyleVar(ImGuiStyleVar_FrameBorderSize, 1);
    m_FontScale = PushFont(TextFace::Body, theme.FontSize("body") * kLineHeight * scale);
}

ThemedWindows::~ThemedWindows() {
    PopFont(m_FontScale);
    ImGui::PopStyleVar(static_cast<int>(std::size(kMetrics)) + 1);
    ImGui::PopStyleColor(static_cast<int>(std::size(kColours)));
}

// The size is taken from the font in use before the push, whatever its face: at 36 pixels, a
// factor of 1.5 gives 54.
TextSize::TextSize(float factor, TextFace face)
    : m_Before(PushFont(face, ImGui::GetFont()->FontSize * ImGui::GetFont()->Scale * factor)) {}

TextSize::~TextSize() {
    PopFont(m_Before);
}

float Scaled(float units) {
    return units * s_Scale;
}

// ---- Texts ----

void Text(const std::string& text) {
    ImGui::TextUnformatted(text.data(), text.data() + text.size());
}

void Text(const ImVec4& colour, const std::string& text) {
    ImGui::PushStyleColor(ImGuiCol_Text, colour);
    Text(text);
    ImGui::PopStyleColor();
}

void WrappedText(const ImVec4& colour, const std::string& text) {
    ImGui::PushTextWrapPos(0);
    Text(colour, text);
    ImGui::PopTextWrapPos();
}

void CentredText(const std::string& text) {
    const float room = ImGui::GetContentRegionAvail().x - ImGui::CalcTextSize(text.c_str()).x;
    // Text wider than the room would give a negative shift; it starts at the cursor instead.
    ImGui::SetCursorPosX(ImGui::GetCursorPosX() + std::max(room / 2, 0.0f));
    Text(text);
}

void SeparatorText(const char* text, const ImVec4& colour) {
    Text(colour, text);
    ImGui::SameLine();
    const ImVec2 start = ImGui::GetCursorScreenPos();
    const float middle = start.y + ImGui::GetFontSize() / 2, room = ImGui::GetContentRegionAvail().x;
    ImGui::GetWindowDrawList()->AddLine({start.x, middle}, {start.x + room, middle},
                                        ImGui::GetColorU32(ImGuiCol_Separator));
    // Drawing into the draw list doesn't move the cursor, so the line that SameLine kept open is
    // ended here.
    ImGui::NewLine();
}

// ---- Dialogs ----

void BeginDialog(const char* name, float width) {
    const ImVec2 display = ImGui::GetIO().DisplaySize;
    ImGui::SetNextWindowPos({0, 0});
    ImGui::SetNextWindowSize(display);
    // These are for the background alone and are popped before the dialog begins. Without border
    // and rounding it fills the screen into the corners.
    ImGui::PushStyleColor(ImGuiCol_WindowBg, {0.02f, 0.03f, 0.04f, 0.65f});
    ImGui::PushStyleVar(ImGuiStyleVar_WindowBorderSize, 0);
    ImGui::PushStyleVar(ImGuiStyleVar_WindowRounding, 0);
    ImGui::Begin("##Background", nullptr,
                 ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoInputs | ImGuiWindowFlags_NoSavedSettings);
    ImGui::End();
    ImGui::PopStyleVar(2);
    ImGui::PopStyleColor();

    constexpr float kMargin = 12;
    const float widest = display.x - 2 * kMargin, highest = display.y - 2 * kMargin;
    width = std::min(Scaled(width), widest);
    ImGui::SetNextWindowPos({display.x / 2, display.y / 2}, ImGuiCond_Always, {0.5f, 0.5f});
    // Equal least and greatest widths fix the width, while the automatic resizing still chooses
    // the height up to the limit.
    ImGui::SetNextWindowSizeConstraints({width, 0}, {width, highest});
    ImGui::SetNextWindowBgAlpha(1);
    ImGui::Begin(name, nullptr,
                 ImGuiWindowFlags_NoTitleBar | ImGuiWindowFlags_NoMove | ImGuiWindowFlags_NoCollapse |
                     ImGuiWindowFlags_AlwaysAutoResize | ImGuiWindowFlags_NoSavedSettings);
    // Ends with this function, so what the caller adds is in the earlier font again.
    const TextSize heading(1.5f, TextFace::Heading);
    const std::string_view caption(name);
    Text(std::string(caption.substr(0, caption.find("##"))));
}

bool ChoiceButton(const char* label, const ImVec2& size) {
    const bool pressed = ImGui::Button(label, size);
    // IsItemFocused asks about the last item, so it must follow the button directly. The false
    // turns off key repeat.
    return pressed || (ImGui::IsItemFocused() && ImGui::IsKeyPressed(ImGui::GetKeyIndex(ImGuiKey_Enter), false));
}

bool DismissButton(const char* label) {
    // The button has to come first: || stops at the first true, so with the keys ahead of it the
    // button wouldn't be drawn in the frame of the key press.
    return ChoiceButton(label) || ImGui::IsKeyPressed(ImGui::GetKeyIndex(ImGuiKey_Escape), false) ||
           ImGui::IsKeyPressed(ImGuiKey(Platform::VK_GAMEPAD_B), false);
}

} // namespace Engine
