/*
 * Draws the dummies' panel at the right edge: counts, key hints and a table of recent hits.
 * DrawRangeHud turns the limits it is given into a height and a line width, opens a NotePanel with
 * them and fills it; DrawLog then shows as many hits as fit in the height left. Colours go through
 * Shown, so that the player's palette can replace them.
 */
#include "Hud/RangeHud.h"

#include "Hud/NotePanel.h"
#include "Mech/MechHealth.h"

#include <algorithm>
#include <fmt/format.h>
#include <imgui.h>

namespace {

// NoteColour works on packed colours, so the standard one makes a round trip through 8 bits a
// channel.
ImVec4 Shown(const ImVec4& standard, std::string_view meaning) {
    return ImGui::ColorConvertU32ToFloat4(NoteColour(ImGui::ColorConvertFloat4ToU32(standard), meaning));
}
ImVec4 TitleColor() {
    return Shown({0.59f, 0.92f, 0.63f, 0.9f}, "good");
}

/// A hit is bright when it is new and settles within a second.
ImVec4 ColorOf(const HitLine& line, float now) {
    // The dummy's destruction outranks the loss of a section; both keep their colour however old
    // the hit is.
    if (line.Destroyed) return Shown({1, 0.35f, 0.25f, 1}, "danger");
    if (line.SectionDestroyed) return Shown({1, 0.7f, 0.3f, 1}, "warn");
    // A hit 0.25 s old has fresh at 0.75, which gives a red of about 0.94; from 1 s on it rests at
    // 0.75.
    const float fresh = std::clamp(1 - (now - line.Time), 0.0f, 1.0f);
    return {0.75f + 0.25f * fresh, 0.82f + 0.18f * fresh, 0.72f + 0.28f * fresh, 0.95f};
}

void DrawCell(const ImVec4& color, const std::string& text) {
    ImGui::TableNextColumn();
    ImGui::PushStyleColor(ImGuiCol_Text, color);
    ImGui::TextUnformatted(text.c_str());
    ImGui::PopStyleColor();
}

/// Down to `bottom`, in pixels.
void DrawLog(const HitLog& log, float now, float bottom) {
    ImGui::Spacing();
    // The newest hit stands last: where room is short, the oldest ones go.
    const float row = ImGui::GetTextLineHeight() + 2 * ImGui::GetStyle().CellPadding.y;
    // Counts the rows between the cursor and the bottom padding. With 130 pixels free and rows of
    // 20 that is 6.5; the title row takes one, and the 5.5 left are cut to 5 hits. At least one
    // hit is shown even without room.
    const float rows = (bottom - ImGui::GetStyle().WindowPadding.y - ImGui::GetCursorScreenPos().y) / row;
    const std::size_t shown = std::min(log.Lines.size(), static_cast<std::size_t>(std::max(rows - 1, 1.0f)));
    if (!ImGui::BeginTable("##DamageLog", 5, ImGuiTableFlags_SizingFixedFit | ImGuiTableFlags_NoHostExtendX)) return;
    for (const char* title : {"Weapon", "Dummy", "Hit", "Armor", "Structure"}) DrawCell(TitleColor(), title);
    // Lines[0] is the newest hit, so counting down puts it last. Testing before the decrement
    // keeps the unsigned index from wrapping below 0.
    for (std::size_t i = shown; i-- > 0;) {
        const HitLine& line = log.Lines[i];
        const ImVec4 color = ColorOf(line, now);
        DrawCell(color, line.Count >= 2 ? fmt::format("{} x{}", line.Weapon, line.Count) : line.Weapon);
        DrawCell(color, fmt::format("{} {}, {:.0f} m", line.Dummy, line.Motion, line.Distance));
        DrawCell(color, fmt::format("{} ({}){}", SectionName(line.Section), FacingName(line.Facing),
                                    line.Destroyed          ? ": destroyed"
                                    : line.SectionDestroyed ? ": section off"
                                                            : ""));
        DrawCell(color, fmt::format("-{:.0f}", line.Armour));
        DrawCell(color, fmt::format("-{:.0f}", line.Structure));
    }
    ImGui::EndTable();
}

} // namespace

Engine::UI::Rect DrawRangeHud(const RangeHudInputs& inputs, const Engine::UI::PaintContext& context) {
    if (inputs.Dummies == 0 && !inputs.ProvingGround) return {};
    constexpr float kMargin = 12;
    const ImVec2 display = ImGui::GetIO().DisplaySize;
    const float top = inputs.Top > 0 ? inputs.Top : 0.16f * display.y;
    // A bottom limit that isn't below the top counts as none, and the panel may reach down to the
    // margin of the display.
    const float height = inputs.BottomLimit > top ? inputs.BottomLimit - top : display.y - kMargin - top;
    // Applies to the next window begun, so it must stand before the NotePanel, whose constructor
    // calls Begin.
    ImGui::SetNextWindowSizeConstraints({0, 0}, {display.x, std::max(height, 1.0f)});
    // The share of the width between the left limit and the right margin: on 1920 pixels with a
    // limit of 400, 1 - 412 / 1920 is about 0.785, or 1508 pixels, which end at 1908.
    const float widest = 1 - (kMargin + inputs.LeftLimit) / display.x;
    const NotePanel panel("##RangeHud", context, {display.x - kMargin, top}, {1, 0}, widest);

    ImGui::TextColored(TitleColor(), "%s: %d dummies, %d destroyed",
                       inputs.ProvingGround ? "Proving ground" : "Target dummies", inputs.Dummies, inputs.Destroyed);
    ImGui::TextUnformatted("[F7] reset");
    for (const std::string& key : {fmt::format("[F8] turn static ({})", inputs.Facing),
                                   fmt::format("[F9] {}", inputs.ProvingGround ? "test ground" : "proving ground")}) {
        // Measured inside the panel, so that the widths match the letters it has just set.
        ContinueNoteLine(ImGui::CalcTextSize(key.c_str()).x, ImGui::CalcTextSize("  ").x);
        ImGui::TextUnformatted(key.c_str());
    }
    if (inputs.Log && !inputs.Log->Lines.empty())
        DrawLog(*inputs.Log, inputs.Now, top + height);
    else
        ImGui::TextUnformatted("Damage log: no hits yet");
    // Read while the window is still open; the panel's destructor closes it after the value is
    // made.
    return panel.Place();
}
