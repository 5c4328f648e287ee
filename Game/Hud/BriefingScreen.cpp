/*
 * Draws the briefing screen and runs its frame: on a cockpit monitor, in a window with a side
 * panel, as a debrief, or as a small map that takes no input. Draw picks one of the first three
 * and gathers the player's requests in its output. In the map views HandleInput runs before
 * DrawMap, and the canvas is made anew between them, since input can move or zoom the view. The
 * plan is edited in place, but the orders' field has a buffer of its own that is filled from the
 * plan and written back on each edit.
 */
#include "Hud/BriefingScreen.h"

#include "Missions/MissionText.h"
#include "Tools/ThemedWindows.h"

#include <cstring>
#include <fmt/format.h>
#include <imgui.h>

using Engine::Text;
using Engine::WrappedText;

namespace {

const ImVec4 kRed{1, 0.35f, 0.3f, 1}, kGreyBlue{0.7f, 0.74f, 0.8f, 1}, kAmber{1, 0.7f, 0.28f, 1};
constexpr ImGuiWindowFlags kWindow = ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoMove |
                                     ImGuiWindowFlags_NoScrollWithMouse | ImGuiWindowFlags_NoSavedSettings |
                                     ImGuiWindowFlags_NoBringToFrontOnFocus | ImGuiWindowFlags_NoNavInputs;
constexpr float kPanelWidth = 470, kOrdersHeight = 70;

// Combo gets these two lists with the counts kMovementCodes and kBattleCodes, so each needs at
// least that many entries, in the order of the codes.
const char* const kMovementItems[]{"Keep", "Slow >ATTACK", "Slow >AVOID", "Fast >ATTACK", "Fast >AVOID"};
const char* const kBattleItems[]{"-", "A", "B", "C", "D"};

constexpr const char* kHelp =
    "Left click a cell: place (or pick) a point; right click: remove. Pad: left stick moves the cursor, A place, B "
    "remove, X cycle the code, Y the battle code, d-pad up / down the team, LB / RB zoom. Keys: arrows, Space, Delete, "
    "C, V, Tab, + / -. Wheel zooms, middle drag or WASD pans. Slow = walk, fast = run; a battle code holds the team "
    "there until you launch (Enter in play: your team and every team with the same code).";

// The field for the orders doesn't wrap its text. So lines are broken behind blanks when it is filled, and joined there
// when it is read. A line break of the player's own has no blank before it.
std::string BreakLines(std::string_view text, float width) {
    std::string broken;
    std::size_t line = 0;
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t end = std::min(text.find_first_of(" \n", at), text.size());
        const std::string longer = broken.substr(line) + std::string(text.substr(at, end - at));
        // A line that is still empty takes its word whatever the width, so a word that is too long
        // stays whole. Otherwise the blank before the break has been written already: "move north"
        // becomes "move ", a break and "north", and JoinLines can put it together again.
        if (broken.size() > line && ImGui::CalcTextSize(longer.c_str()).x > width) {
            broken += '\n';
            line = broken.size();
        }
        broken += text.substr(at, end - at);
        // The player's own break loses the blanks before it, or JoinLines would take it for one
        // made here and drop it.
        if (end < text.size() && text[end] == '\n') {
            while (broken.ends_with(' ')) broken.pop_back();
            broken += '\n';
            line = broken.size();
        } else if (end < text.size()) {
            broken += ' ';
        }
        at = end + 1;
    }
    return broken;
}
std::string JoinLines(std::string_view text) {
    std::string joined;
    // The break goes, but the blank before it stays and parts the words again.
    for (std::size_t i = 0; i < text.size(); ++i)
        if (text[i] != '\n' || i == 0 || text[i - 1] != ' ') joined += text[i];
    return joined;
}

/// Takes the blanks away before the line breaks that were typed or pasted just now.
int KeepTypedBreaks(ImGuiInputTextCallbackData* data) {
    // Called in two ways: first for each character, to count the breaks that come in, then after
    // the edit, to clean up before just as many of them, going back from the cursor. Breaks that
    // BreakLines made further up keep their blanks.
    int& typed = *static_cast<int*>(data->UserData);
    if (data->EventFlag == ImGuiInputTextFlags_CallbackCharFilter) {
        typed += data->EventChar == '\n';
        return 0;
    }
    for (int at = data->CursorPos - 1; at >= 0 && typed > 0; --at) {
        if (data->Buf[at] != '\n') continue;
        --typed;
        // Deleting a blank shifts the break one to the left, and at follows it.
        for (; at > 0 && data->Buf[at - 1] == ' '; --at) data->DeleteChars(at - 1, 1);
    }
    return 0;
}

/// A part of a line that stands in a column of its own.
struct Cell {
    std::string Text;
    float X = 0, End = 0;
};
/// Tables come with blanks between their columns. Letters differ in width, so each column starts where it would if all
/// were as wide as a digit. Two blanks are only a gap, except in numbered rows.
std::vector<Cell> SplitColumns(std::string_view line) {
    const float letter = ImGui::CalcTextSize("0").x;
    std::vector<Cell> cells;
    const std::size_t first = line.find_first_not_of(' ');
    // For a line of blanks first is npos: the test fails, the loop doesn't run and no cells come
    // back.
    const bool isRow = first < line.size() && line[first] >= '0' && line[first] <= '9';
    for (std::size_t at = first, gap = 0; at < line.size();) {
        const std::size_t end = std::min(line.find("  ", at), line.size());
        // The character's place times the width of a digit: at 7 pixels, a column that starts at
        // character 12 stands at 84. A narrow gap gives 0, and the next line then sets the cell
        // just behind its neighbour.
        Cell cell{std::string(line.substr(at, end - at)), isRow || gap > 2 ? letter * static_cast<float>(at) : 0};
        // A cell starts no sooner than one letter behind the last one's end, so a long text pushes
        // the rest to the right.
        if (!cells.empty()) cell.X = std::max(cell.X, cells.back().End + letter);
        cell.End = cell.X + ImGui::CalcTextSize(cell.Text.c_str()).x;
        cells.push_back(std::move(cell));
        at = line.find_first_not_of(' ', end);
        gap = at - end;
    }
    return cells;
}
/// An empty line divides.
void ColumnsText(const ImVec4& colour, std::string_view line) {
    if (line.empty()) return ImGui::Separator();
    const float left = ImGui::GetCursorPosX();
    bool isFirst = true;
    for (const Cell& cell : SplitColumns(line)) {
        // Each Text ends its line, so the cells after the first are called back to it before their
        // place is set.
        if (!std::exchange(isFirst, false)) ImGui::SameLine(0, 0);
        ImGui::SetCursorPosX(left + cell.X);
        Text(colour, cell.Text);
    }
}

void SetTextPixels(float pixels) {
    // Works on the current window, so it belongs after Begin. A font of 16 pixels at scale 1 that
    // is asked for 24 gets 1.5.
    ImGui::SetWindowFontScale(pixels / (ImGui::GetFont()->FontSize * ImGui::GetFont()->Scale));
}

void PlaceWindow(const ScreenBox& box) {
    ImGui::SetNextWindowPos({box.Left, box.Top});
    ImGui::SetNextWindowSize({box.Right - box.Left, box.Bottom - box.Top});
}

void DrawFrame(const ScreenBox& box) {
    // 2 % of the height: 600 pixels give a border of 12, while 1080 stop at 18. A stroke spreads
    // to both sides of its line, so half a thickness further out its inner edge meets the box.
    const float t = std::clamp(0.02f * (box.Bottom - box.Top), 8.0f, 18.0f);
    ImDrawList& list = *ImGui::GetForegroundDrawList();
    list.AddRect({box.Left - t / 2, box.Top - t / 2}, {box.Right + t / 2, box.Bottom + t / 2},
                 IM_COL32(0x30, 0x34, 0x38, 255), 6, 0, t);
    list.AddRect({box.Left - t, box.Top - t}, {box.Right + t, box.Bottom + t}, IM_COL32(0x5A, 0x60, 0x64, 255), 8, 0,
                 2);
    const char* title = "BRIEFING SCREEN";
    const ImVec2 size = ImGui::CalcTextSize(title);
    list.AddText({(box.Left + box.Right - size.x) / 2, box.Bottom + t / 2 - size.y / 2},
                 IM_COL32(0xAA, 0xAF, 0xB4, 255), title);
}

} // namespace

void BriefingScreen::BuildMap(BriefingMode mode, BriefingMapObjects objects, MissionPlan* plan,
                              const KyrellBriefingTuning& tuning) {
    Map.Build(mode, std::move(objects), plan, tuning);
    IgnoreHeldButtons();
    // Empty, so that DrawOrders fills the field from the new plan.
    m_Orders.fill(0);
}

void BriefingScreen::IgnoreHeldButtons() {
    m_LaunchArmed = m_LaunchFired = m_CloseArmed = false;
    m_LaunchHold = 0;
    // As if each button had been down, so none counts as newly pressed until it has been up.
    m_PreviousButtons = ~0u;
}

MapCanvas BriefingScreen::MonitorCanvas() const {
    // HeaderHeight comes from DrawHeader; on a low monitor the header gets at most half. The
    // canvas keeps at least a pixel, since the scale is divided by its height.
    const float height = Rect.Bottom - Rect.Top, header = std::min(height / 2, HeaderHeight);
    MapCanvas canvas{Rect.Left, Rect.Top + header, Rect.Right - Rect.Left, std::max(1.0f, height - header),
                     Map.ViewCentre};
    // The view's span fills the height: 500 m on 250 pixels are 2 m per pixel. How much the width
    // shows follows from the monitor's shape.
    canvas.MetresPerPixel = Map.ViewSpan / canvas.Height;
    return canvas;
}

MapCanvas BriefingScreen::CurrentCanvas() const {
    // In a window the layout is known only while it is drawn, so the canvas of the last DrawWindow
    // serves.
    return IsMonitor() ? MonitorCanvas() : m_LastCanvas;
}

BriefingScreenOutput BriefingScreen::Draw(const BriefingScreenInput& input) {
    BriefingScreenOutput output;
    if (!IsOpen()) return output;
    if (Map.Mode == BriefingMode::Debrief) {
        DrawDebrief(input, output);
        HandleInput({}, input.Pad, output);
        return output;
    }

    // A plan's Halvorne below 0 means that it sets none. Then, as in the other modes, the input's
    // density counts.
    const bool planned = Map.Mode == BriefingMode::Briefing && Map.Plan && Map.Plan->Halvorne >= 0;
    m_Density = std::clamp(planned ? Map.Plan->Halvorne : input.Density, 0.0f, 1.0f);
    // In this mode the view follows the first sighting each frame, so panning doesn't last.
    if (Map.Mode == BriefingMode::Map && !input.Sightings.empty())
        Map.ViewCentre = {input.Sightings[0].Position.x, 0, input.Sightings[0].Position.z};

    const float width = Rect.Right - Rect.Left, height = Rect.Bottom - Rect.Top;
    // A monitor of 40 pixels or less in either direction gives way to the window.
    if (IsMonitor() && width > 40 && height > 40)
        DrawMonitor(input, output);
    else
        DrawWindow(input, output);
    // Handed out once: the flag is cleared for the next frame.
    output.PlanChanged = std::exchange(Map.PlanChanged, false);
    return output;
}

void BriefingScreen::DrawMonitor(const BriefingScreenInput& input, BriefingScreenOutput& output) {
    PlaceWindow(Rect);
    ImGui::SetNextWindowBgAlpha(1);
    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {0, 0});
    ImGui::PushStyleVar(ImGuiStyleVar_WindowBorderSize, 0);
    ImGui::Begin("##BriefingMap", nullptr, kWindow);
    // 3.4 % of the monitor's height: 500 pixels give letters of 17.
    SetTextPixels(std::clamp(0.034f * (Rect.Bottom - Rect.Top), 11.0f, 24.0f));
    // The header comes first because it sets HeaderHeight, which both canvases below depend on.
    DrawHeader(output);
    HandleInput(MonitorCanvas(), input.Pad, output);
    DrawMap(MonitorCanvas(), input.Sightings);
    ImGui::End();
    ImGui::PopStyleVar(2);
}

void BriefingScreen::DrawWindow(const BriefingScreenInput& input, BriefingScreenOutput& output) {
    const bool framed = Place == Layout::Framed && Rect.Right - Rect.Left > 200 && Rect.Bottom - Rect.Top > 200;
    const ImVec2 display = ImGui::GetIO().DisplaySize;
    PlaceWindow(framed ? Rect : ScreenBox{0, 0, display.x, display.y});
    ImGui::SetNextWindowBgAlpha(0.96f);
    ImGui::Begin("##BriefingMap", nullptr, kWindow);
    ImGui::SetWindowFontScale(1); // a cockpit's screen may have had it before
    // Arrows, Space and the pad move the map's cursor, not from button to button.
    ImGui::BeginChild("##panel", {kPanelWidth, 0}, false, ImGuiWindowFlags_NoNavInputs);
    if (ImGui::IsWindowAppearing()) ImGui::SetScrollY(0); // not where the last mission's briefing was left
    DrawPanel(input, output);
    ImGui::EndChild();

    ImGui::SameLine();
    ImGui::BeginChild("##canvas", {0, 0}, false,
                      ImGuiWindowFlags_NoScrollbar | ImGuiWindowFlags_NoScrollWithMouse | ImGuiWindowFlags_NoNavInputs);
    // Read once, before anything is drawn here. makeCanvas takes just the view anew, so input and
    // drawing share one place on the screen.
    const ImVec2 corner = ImGui::GetCursorScreenPos(), room = ImGui::GetContentRegionAvail();
    const auto makeCanvas = [&] {
        MapCanvas canvas{corner.x, corner.y, std::max(room.x, 50.0f), std::max(room.y, 50.0f), Map.ViewCentre};
        canvas.MetresPerPixel = Map.ViewSpan / canvas.Height;
        return canvas;
    };
    HandleInput(makeCanvas(), input.Pad, output);
    m_LastCanvas = makeCanvas();
    DrawMap(m_LastCanvas, input.Sightings);
    // Draw lists take no room in the layout; this claims the canvas's area in the child window.
    ImGui::Dummy({m_LastCanvas.Width, m_LastCanvas.Height});
    ImGui::EndChild();
    ImGui::End();
    if (framed) DrawFrame(Rect);
}

void BriefingScreen::DrawHeader(BriefingScreenOutput& output) {
    ImGui::SetCursorScreenPos({Rect.Left + 6, Rect.Top + 3});
    Text((CanLaunch() ? "BRIEFING  " : "MAP  ") + (Map.Plan ? Map.Plan->Map : std::string()));
    if (const MissionPlanTeam* team = Map.EditedTeam()) {
        // The distance from the vector's start gives the index, as EditedTeam points into Teams.
        const auto index = static_cast<std::size_t>(team - Map.Plan->Teams.data());
        const ImVec4 colour = ImGui::ColorConvertU32ToFloat4(TeamColour(index));
        ImGui::SameLine(0, 0);
        Text(colour, fmt::format("  {}  {}/{}", team->Name, team->Points.size(), Map.PointLimit()));
        if (const RoutePoint* point = Map.SelectedPoint(); point && CanLaunch()) {
            ImGui::SameLine(0, 0);
            Text(colour, fmt::format("  P{} {} [{}]  C / V", Map.Selected + 1, MovementCodeLabel(point->Code),
                                     BattleCodeLetter(point->Battle)));
        }
    }

    // The buttons stand at the right end.
    const float padding = ImGui::GetStyle().FramePadding.x, spacing = ImGui::GetStyle().ItemSpacing.x;
    const auto widthOf = [&](const char* label) { return ImGui::CalcTextSize(label).x + 2 * padding; };
    const char* const launch = "LAUNCH (Enter)";
    const char* const close = "CLOSE (N)";
    // The width has to be known before the buttons are drawn, so that they can end at the right
    // edge.
    const float width = CanLaunch() ? widthOf("Save") + spacing + widthOf(launch) : widthOf(close);
    ImGui::SetCursorScreenPos({Rect.Right - 6 - width, Rect.Top + 2});
    if (CanLaunch()) {
        if (ImGui::SmallButton("Save")) output.SavePlan = true;
        ImGui::SameLine();
        if (ImGui::SmallButton(launch)) output.Launch = true;
    } else if (ImGui::SmallButton(close)) {
        output.Close = true;
    }
    HeaderHeight = ImGui::GetFontSize() + 2 * ImGui::GetStyle().FramePadding.y + 6;
}

// ---- The side panel ------------------------------------------------------------------------------------------------

void BriefingScreen::DrawPanel(const BriefingScreenInput& input, BriefingScreenOutput& output) {
    Text(CanLaunch() ? "BRIEFING" : "MAP");
    ImGui::SameLine(0, 0);
    Text("  " + (Map.Plan ? Map.Plan->Map : std::string()));
    if (!Note.empty()) WrappedText(kAmber, Note);
    ImGui::Separator();

    DrawOrders();
    Text("OBJECTIVES");
    if (!input.Objectives.empty()) {
        for (const ObjectiveProgress& objective : input.Objectives)
            WrappedText(kRed, fmt::format("{} {}",
                                          objective.Done     ? "[done]"
                                          : objective.Failed ? "[failed]"
                                                             : "-",
                                          objective.Text));
    } else if (Map.Plan) {
        for (const MissionObjective& objective : Map.Plan->Objectives) WrappedText(kRed, "- " + objective.Text);
    }
    Text("TIMER  " + FormatClock(input.Timer));
    DrawDensity(input.Density);
    ImGui::Spacing();
    ImGui::Separator();
    DrawTeams(output);

    if (CanLaunch()) {
        if (ImGui::Button("LAUNCH  (Enter / Menu)", {-1, 36})) output.Launch = true;
        ImGui::SetWindowFontScale(0.8f); // the status line below stays in sight
        WrappedText(kGreyBlue, kHelp);
        ImGui::SetWindowFontScale(1);
    } else if (ImGui::Button("CLOSE  (N / Esc / B)", {-1, 30})) {
        output.Close = true;
    }
    if (!Map.Status.empty()) WrappedText(kGreyBlue, Map.Status);
}

/// In letters that let the whole text stand in the field.
void BriefingScreen::FillOrders() {
    constexpr float kSmallest = 0.7f;
    const ImGuiStyle& style = ImGui::GetStyle();
    const float width = ImGui::GetContentRegionAvail().x - style.ScrollbarSize - 2 * style.FramePadding.x;
    const float height = kOrdersHeight - 2 * style.FramePadding.y;
    std::string orders;
    for (m_OrdersLetters = 1;; m_OrdersLetters -= 0.02f) {
        // BreakLines measures at full size, so the width is scaled up instead: letters of 0.8 in
        // 400 pixels break like full ones in 500.
        orders = BreakLines(Map.Plan->Orders, width / m_OrdersLetters);
        // The letters shrink by 0.02 a step until the text fits. At about 0.7 they stop even if it
        // doesn't, and the field scrolls.
        if (m_OrdersLetters * ImGui::CalcTextSize(orders.c_str()).y <= height || m_OrdersLetters <= kSmallest) break;
    }
    // Cut at a character's border: half of one would spoil the text that is written back.
    std::size_t length = std::min(orders.size(), m_Orders.size() - 1);
    // In UTF-8 the bytes within a character begin with the bits 10. If the first byte left out is
    // one of them, the cut moves back to that character's start, so a character of two bytes is
    // kept whole or not at all.
    while (length < orders.size() && length > 0 && (static_cast<unsigned char>(orders[length]) & 0xC0) == 0x80)
        --length;
    m_Orders.fill(0);
    std::copy_n(orders.begin(), length, m_Orders.begin());
}

void BriefingScreen::DrawOrders() {
    Text("ORDERS");
    if (Map.IsEditable()) {
        // An empty field is filled from the plan, but not under the player's hands while a widget
        // is in use. With empty orders this repeats each frame and finds nothing to put in.
        if (m_Orders[0] == 0 && !ImGui::IsAnyItemActive()) FillOrders();
        // Counts just this call's breaks: the callbacks run inside InputTextMultiline, so a local
        // is enough.
        int typedBreaks = 0;
        ImGui::SetWindowFontScale(m_OrdersLetters);
        if (ImGui::InputTextMultiline("##orders", m_Orders.data(), m_Orders.size(), {-1, kOrdersHeight},
                                      ImGuiInputTextFlags_CallbackCharFilter | ImGuiInputTextFlags_CallbackEdit,
                                      KeepTypedBreaks, &typedBreaks)) {
            Map.Plan->Orders = JoinLines(m_Orders.data());
            Map.PlanChanged = true;
        }
        ImGui::SetWindowFontScale(1);
    } else if (Map.Plan) {
        WrappedText(ImGui::GetStyleColorVec4(ImGuiCol_Text), Map.Plan->Orders);
    }
    ImGui::Spacing();
}

void BriefingScreen::DrawDensity(float density) {
    if (!Map.IsEditable()) return Text(fmt::format("HALVORNE  {:.0f}%", density * 100));
    // Until the plan sets a value the slider shows the current density, and merely showing it
    // stores nothing. 0.12 is shown as 12, and moving it to 30 stores 0.3.
    float percent = (Map.Plan->Halvorne >= 0 ? Map.Plan->Halvorne : density) * 100;
    ImGui::SetNextItemWidth(160);
    if (!ImGui::SliderFloat("Halvorne %", &percent, 0, 50, "%.0f%%", ImGuiSliderFlags_AlwaysClamp)) return;
    Map.Plan->Halvorne = percent / 100;
    Map.PlanChanged = true;
}

void BriefingScreen::DrawTeams(BriefingScreenOutput& output) {
    MissionPlanTeam* team = Map.EditedTeam();
    if (!team) return;
    ImGui::SetNextItemWidth(200);
    if (ImGui::BeginCombo("Team", team->Name.c_str())) {
        for (int i = 0; i < Map.CountTeams(); ++i) {
            ImGui::PushID(i);
            const MissionPlanTeam& other = Map.Plan->TeamAt(i);
            if (ImGui::Selectable(other.Name.c_str(), &other == team)) Map.SelectTeam(i);
            ImGui::PopID();
        }
        ImGui::EndCombo();
        // The choice may have changed, and the rows below shall show the new team.
        team = Map.EditedTeam();
    }
    Text(fmt::format("{} of {} operation points", team->Points.size(), Map.PointLimit()));
    for (int i = 0; i < static_cast<int>(team->Points.size()); ++i) {
        ImGui::PushID(i);
        const bool goesOn = DrawPoint(i);
        ImGui::PopID();
        // The points behind a deleted one have moved up, so the rest of the rows wait for the next
        // frame.
        if (!goesOn) break;
    }
    if (CanLaunch()) {
        if (ImGui::Button("Clear route")) {
            team->Points.clear();
            Map.Selected = -1;
            Map.PlanChanged = true;
        }
        ImGui::SameLine();
        if (ImGui::Button("Save plan")) output.SavePlan = true;
        ImGui::Spacing();
        ImGui::Separator();
    }
}

/// One row of the route. False when the point was deleted.
bool BriefingScreen::DrawPoint(int index) {
    // DrawTeams calls this with a team that exists and an index in range, so neither is tested.
    MissionPlanTeam& team = *Map.EditedTeam();
    RoutePoint& point = team.Points[index];
    const std::string label = fmt::format("P{}  ({:.0f}, {:.0f})", index + 1, point.Position.x, point.Position.z);
    if (CanLaunch()) ImGui::AlignTextToFramePadding(); // with the boxes beside it
    if (ImGui::Selectable(label.c_str(), index == Map.Selected, 0, {170, 0})) Map.Selected = index;
    ImGui::SameLine();
    if (!CanLaunch()) {
        Text(fmt::format("{}  {}", MovementCodeLabel(point.Code), BattleCodeLetter(point.Battle)));
        return true;
    }
    ImGui::SetNextItemWidth(120);
    if (ImGui::Combo("##code", &point.Code, kMovementItems, kMovementCodes)) Map.PlanChanged = true;
    ImGui::SameLine();
    ImGui::SetNextItemWidth(40);
    if (ImGui::Combo("##battle", &point.Battle, kBattleItems, kBattleCodes)) Map.PlanChanged = true;
    ImGui::SameLine();
    if (!ImGui::SmallButton("x")) return true;
    // From here on point no longer refers to the deleted entry, so nothing may use it and the row
    // ends.
    team.Points.erase(team.Points.begin() + index);
    Map.Selected = -1;
    Map.PlanChanged = true;
    return false;
}

// ---- The debrief and the small map ---------------------------------------------------------------------------------

void BriefingScreen::DrawDebrief(const BriefingScreenInput& input, BriefingScreenOutput& output) const {
    const ImVec2 display = ImGui::GetIO().DisplaySize;
    float widest = 0;
    for (const std::string& line : input.DebriefLines)
        if (const std::vector<Cell> cells = SplitColumns(line); !cells.empty())
            widest = std::max(widest, cells.back().End + 3 * ImGui::GetStyle().WindowPadding.x);
    // At least 620 pixels unless the display less 40 is narrower: a longest line of 700 gives 700,
    // but 600 on a display of 640.
    const float width = std::min(display.x - 40, std::max(620.0f, widest));
    ImGui::SetNextWindowSizeConstraints({width, 0}, {width, std::max(display.y - 40, 1.0f)});
    // A height of 0 lets the window fit its contents, within the limits set above; the pivot of
    // 0.5 keeps it centred.
    ImGui::SetNextWindowSize({width, 0});
    ImGui::SetNextWindowPos({display.x / 2, display.y / 2}, ImGuiCond_Always, {0.5f, 0.5f});
    ImGui::SetNextWindowBgAlpha(0.92f);
    constexpr ImGuiWindowFlags kNoScroll = ImGuiWindowFlags_NoScrollbar | ImGuiWindowFlags_NoScrollWithMouse;
    // Without those two flags a text too long for the display can be scrolled.
    ImGui::Begin("##Debrief", nullptr, kWindow & ~kNoScroll); // a long course fills the screen
    ImGui::SetWindowFontScale(1.1f);
    Text("DEBRIEF");
    ImGui::SetWindowFontScale(1);
    if (!Note.empty()) WrappedText(kAmber, Note);
    ImGui::Separator();

    for (std::size_t i = 0; i < input.DebriefLines.size(); ++i) {
        const std::string& line = input.DebriefLines[i];
        const bool isRank = line.starts_with("RANK");
        if (isRank || line.starts_with("TOTAL")) ImGui::Separator();
        if (isRank) ImGui::SetWindowFontScale(1.6f);
        ColumnsText(i == 0 || line.starts_with("[failed]") ? kRed : ImGui::GetStyleColorVec4(ImGuiCol_Text), line);
        // Back to normal, or the lines and the button after the rank would grow too.
        if (isRank) ImGui::SetWindowFontScale(1);
    }
    ImGui::Spacing();
    if (ImGui::Button("CONTINUE  (Enter / A)", {-1, 32})) output.Close = true;
    Text(kGreyBlue, "F7 resets the range and starts the mission again.");
    ImGui::End();
}

void BriefingScreen::DrawMini(const ScreenBox& box) {
    const float width = box.Right - box.Left, height = box.Bottom - box.Top;
    // Too small to read, and a height of 0 would break the division below.
    if (width < 8 || height < 8) return;
    PlaceWindow(box);
    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {0, 0});
    ImGui::PushStyleVar(ImGuiStyleVar_WindowBorderSize, 0);
    ImGui::Begin("##BriefingMini", nullptr,
                 kWindow | ImGuiWindowFlags_NoInputs | ImGuiWindowFlags_NoFocusOnAppearing |
                     ImGuiWindowFlags_NoBackground);
    SetTextPixels(std::clamp(0.034f * height, 7.0f, 24.0f));
    // DrawMap runs with the full layout and then the old one returns, so the small map changes
    // nothing for the next Draw.
    const Layout place = std::exchange(Place, Layout::Full);
    DrawMap({box.Left, box.Top, width, height, Map.ViewCentre, Map.ViewSpan / height}, {});
    Place = place;
    ImGui::End();
    ImGui::PopStyleVar(2);
}
