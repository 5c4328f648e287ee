/*
 * Shows the state of a course in two ways: names over places in the world, and a window of lines
 * at the top. The names take two passes. The drawing methods put down marks, reserve their spots
 * in the label placer and queue the texts; WriteNames then looks for a free spot for each text, in
 * the order they were queued. So gates come before places and places before triggers, and
 * WriteNames has to be called last.
 */
#include "Hud/CourseHud.h"

#include "Cockpit/ScreenPlane.h"
#include "Hud/HudLayout.h"
#include "Hud/NotePanel.h"
#include "Mech/MechMath.h"
#include "Missions/CourseRunner.h"
#include "Missions/CourseTexts.h"
#include "Missions/MapLabelPlacer.h"

#include <cmath>
#include <fmt/format.h>

using Engine::UI::Rect;

namespace {

constexpr float kNameMeters = 400; // within which places show their names
constexpr float kMarkHeight = 8;   // of a name above its place, metres
constexpr float kEdge = 0.06f;     // of the picture, where the arrow to a gate out of sight stands
constexpr ImU32 kGate = IM_COL32(255, 220, 90, 255), kRepair = IM_COL32(60, 220, 240, 230),
                kPlace = IM_COL32(230, 230, 230, 200), kZone = IM_COL32(230, 210, 40, 200);

/// Writes names over places in the world.
class PlaceNames {
public:
    // The aspect is that of the whole window, since Project maps into the whole window too and
    // cuts to the picture afterwards. The two limits keep a window without height from dividing by
    // zero. Members are set up in the order of their declaration, so m_Display must stay declared
    // before m_ViewProjection, which reads it.
    PlaceNames(const CourseHudContext& course, const Engine::UI::PaintContext& context)
        : m_Context(course),
          m_List(*ImGui::GetForegroundDrawList()),
          m_Display(ImGui::GetIO().DisplaySize),
          m_Letters(context),
          m_ViewProjection(course.Camera.ViewProjection(std::max(0.01f, m_Display.x / std::max(m_Display.y, 1.0f)))) {
        const Rect& picture = course.Picture;
        m_Placer.View = {picture.X, picture.Y, picture.Right(), picture.Bottom()};
        // Panels and marks are both taken before the first name looks for a spot.
        for (const std::span<const Rect> taken : {course.Panels, course.Marks})
            for (const Rect& place : taken)
                m_Placer.Occupied.push_back({place.X, place.Y, place.Right(), place.Bottom()});
    }

    void DrawNextGate() {
        const int zone = m_Context.Triggers.FindGate(m_Context.Triggers.NextGate());
        if (zone < 0) return;
        const TriggerZone& gate = ZoneAt(zone);
        const std::string text = fmt::format("GATE {}  {:.0f} m", gate.GateNumber, DistanceTo(gate));
        if (const auto at = Project(gate.Position)) {
            const float size = m_Letters.Scale;
            // Points down at the gate: the base lies 9 units above the projected point and the tip
            // 3 below it.
            m_List.AddTriangleFilled({at->x - 7 * size, at->y - 9 * size}, {at->x + 7 * size, at->y - 9 * size},
                                     {at->x, at->y + 3 * size}, kGate);
            return Name(*at, 10 * size, kGate, text);
        }

        // Out of sight: an arrow at the side to which one has to turn.
        const GroundVector way{gate.Position.x - m_Context.Player.x, gate.Position.z - m_Context.Player.z};
        // Zero along +z and 90 along +x: a gate 100 m away on x alone has a bearing of 90.
        const float bearing = std::atan2(way.X, way.Z) * kDegreesPerRadian;
        // Only the wrapped difference tells the shorter turn. A bearing of 10 with a yaw of 350
        // differs by -340, which would point left, though the gate is 20 degrees to the right.
        const float side = Wrap180(bearing - m_Context.Camera.Yaw * kDegreesPerRadian) < 0 ? -1.0f : 1.0f;
        const Rect& picture = m_Context.Picture;
        // With an edge of 0.06 the arrow stands 0.44 of the width from the centre: at 60 or 940 in
        // a picture that is 1000 pixels wide and begins at 0.
        const ImVec2 at(picture.CentreX() + side * (0.5f - kEdge) * picture.Width, picture.Y + 0.42f * picture.Height);
        const float size = m_Letters.Scale;
        m_List.AddTriangleFilled({at.x, at.y - 9 * size}, {at.x, at.y + 9 * size}, {at.x + side * 14 * size, at.y},
                                 kGate);
        // The bearing comes as -180 to 180 and is printed as 0 to 359: -90 gives 270. Rounding
        // comes first, so that -0.4 ends as 0 and not as 360.
        Name(at, 16 * size, kGate,
             fmt::format("{}  bearing {:.0f}", text, std::fmod(std::round(bearing) + 360, 360.0f)));
    }

    void DrawPlaces() {
        const std::vector<TriggerZone>& zones = m_Context.Triggers.Zones();
        for (int i = 0; i < static_cast<int>(zones.size()); ++i) {
            const TriggerZone& zone = zones[static_cast<std::size_t>(i)];
            const float distance = DistanceTo(zone);
            // The runner's repair zone keeps its name at any distance.
            if (distance > kNameMeters && i != m_Context.Runner.RepairZone) continue;
            if (zone.Kind == TriggerKind::RepairStation)
                NamePlace(zone, kRepair, fmt::format("REPAIR {}  {} ({:.0f} m)", zone.Label, RepairState(i), distance));
            else if (zone.Kind == TriggerKind::Marker && !m_Context.Runner.Course.OnlyBringsOpponents(zone))
                NamePlace(zone, kPlace, fmt::format("{} ({:.0f} m)", zone.Label, distance));
        }
    }

    // Neither distance nor kind matters here, so a marker close by is named by DrawPlaces and once
    // more by this.
    void DrawTriggers() {
        const std::vector<TriggerZone>& zones = m_Context.Triggers.Zones();
        for (int i = 0; i < static_cast<int>(zones.size()); ++i) {
            const TriggerZone& zone = zones[static_cast<std::size_t>(i)];
            NamePlace(zone, kZone,
                      fmt::format("{}  [{}]{}{}{}", zone.Label, TriggerKindName(zone.Kind), zone.Once ? " once" : "",
                                  zone.Once && m_Context.Triggers.HasFired(i) ? " fired" : "",
                                  zone.FromScript ? " (script)" : ""));
        }
    }

    /// After all marks have their places: no name may lie on any of them.
    void WriteNames() {
        for (const PlaceName& name : m_Names) Write(name);
    }

private:
    struct PlaceName {
        ImVec2 At;
        float Radius; ///< Of its mark.
        ImU32 Colour;
        std::string Text;
    };

    const TriggerZone& ZoneAt(int zone) const { return m_Context.Triggers.Zones()[static_cast<std::size_t>(zone)]; }

    // Along the ground, without height: 300 m on x and 400 m on z are 500 m, however high the
    // place lies.
    float DistanceTo(const TriggerZone& zone) const {
        return std::hypot(zone.Position.x - m_Context.Player.x, zone.Position.z - m_Context.Player.z);
    }

    // A used station says so before its progress is looked at. Otherwise the seconds are shown as
    // a share of kRepairSeconds, and none at all means it is ready.
    std::string RepairState(int zone) const {
        if (m_Context.Triggers.IsUsed(zone)) return "USED";
        const float seconds = m_Context.Triggers.RepairSeconds(zone);
        return seconds > 0 ? fmt::format("REPAIRING {:.0f}%", 100 * seconds / kRepairSeconds) : "READY";
    }

    /// Nothing for places outside the picture.
    std::optional<ImVec2> Project(const DirectX::XMFLOAT3& ground) const {
        const auto at =
            PlaceInWindow({ground.x, ground.y + kMarkHeight, ground.z}, m_ViewProjection, m_Display.x, m_Display.y);
        // A point can lie inside the window and still beside the picture, as when that is a
        // cockpit's screen.
        if (!at || !m_Context.Picture.Contains(at->x, at->y)) return std::nullopt;
        return ImVec2{at->x, at->y};
    }

    void NamePlace(const TriggerZone& zone, ImU32 colour, const std::string& text) {
        const auto at = Project(zone.Position);
        if (!at) return;
        const float radius = 3 * m_Letters.Scale;
        // Only the dot gives way to the sight and the contacts; the name is queued all the same
        // and may find room beside them.
        if (!IsCovered({at->x - radius, at->y - radius, 2 * radius, 2 * radius}, m_Context.Marks))
            m_List.AddCircleFilled(*at, radius, colour);
        Name(*at, 5 * m_Letters.Scale, colour, text);
    }

    // Reserves the mark's spot at once but leaves the text for later, so that names queued early
    // also keep clear of marks drawn after them.
    void Name(const ImVec2& at, float radius, ImU32 colour, const std::string& text) {
        m_Placer.Reserve(at.x, at.y, radius);
        m_Names.push_back({at, radius, colour, text});
    }

    void Write(const PlaceName& name) {
        const auto& [at, radius, colour, text] = name;
        const ImVec2 size = m_Letters.Measure(text);
        // Asks for a little more than the measured text: a width of 80.2 becomes 82.
        const MapLabelSpot spot = m_Placer.Place(at.x, at.y, radius, std::ceil(size.x) + 1, size.y + 1);
        // Without a free spot the name is dropped, and its mark stays.
        if (!spot.Placed) return;
        const auto [fromX, fromY] = spot.LeaderFrom;
        const auto [toX, toY] = spot.LeaderTo;
        // The leader may run in any direction, so its box is built from the smaller ends and the
        // absolute lengths. The test takes this whole box: a slanting leader is left out even if
        // only a corner of the box touches a mark.
        const Rect leader{std::min(fromX, toX), std::min(fromY, toY), std::abs(toX - fromX), std::abs(toY - fromY)};
        if (spot.HasLeader && !IsCovered(leader, m_Context.Marks))
            m_List.AddLine({fromX, fromY}, {toX, toY}, WithAlpha(colour, 144));
        // The dark backing goes in before the letters, or it would dim them.
        m_List.AddRectFilled({spot.Box.Left - 3, spot.Box.Top}, {spot.Box.Right + 3, spot.Box.Bottom},
                             IM_COL32(0, 0, 0, 110), 3);
        m_Letters.Add(m_List, {spot.Box.Left, spot.Box.Top}, colour, text, false);
    }

    // Held by reference: the context has to outlive this object, as it does within DrawCourseHud.
    const CourseHudContext& m_Context;
    ImDrawList& m_List;
    const ImVec2 m_Display;
    const NoteLetters m_Letters;
    const DirectX::XMFLOAT4X4 m_ViewProjection;
    MapLabelPlacer m_Placer;
    std::vector<PlaceName> m_Names; ///< The most important first.
};

// Reads the meaning from the text itself, so new wording of the lines can change their colours.
// The first match wins: a line that begins with "[x]" stays good even if "FAILED" occurs in it,
// and the first line is yellow only if nothing else matched.
ImVec4 ColourOf(const std::string& line, bool isFirst) {
    const auto rgb = [](float r, float g, float b, float a = 255) {
        return ImVec4(r / 255, g / 255, b / 255, a / 255);
    };
    const auto shown = [](const ImVec4& standard, std::string_view meaning) {
        // NoteColour works on packed colours, hence the way there and back.
        return ImGui::ColorConvertU32ToFloat4(NoteColour(ImGui::ColorConvertFloat4ToU32(standard), meaning));
    };
    if (line.starts_with("[x]")) return shown(rgb(150, 235, 160), "good");
    if (line.starts_with("[-]") || line.find("TIMED OUT") != line.npos || line.find("FAILED") != line.npos)
        return shown(rgb(255, 90, 60), "danger");
    if (line.starts_with("REPAIRING")) return rgb(60, 220, 240, 230);
    return isFirst ? rgb(255, 220, 90) : rgb(230, 230, 230);
}

Rect DrawCourseWindow(const CourseHudContext& course, const Engine::UI::PaintContext& context) {
    std::vector<std::string> lines = CourseHudLines(course.Runner);
    if (course.Runner.State == CourseRunnerState::Waiting) lines.push_back(course.BestLine);
    // A negative index means that no station is repairing. The line must begin with "REPAIRING"
    // for ColourOf to know it.
    if (const int station = course.Triggers.ActiveRepair(); station >= 0)
        lines.push_back(fmt::format("REPAIRING at {}  {:.1f} / {:.0f} s",
                                    course.Triggers.Zones()[static_cast<std::size_t>(station)].Label,
                                    course.Triggers.RepairSeconds(station), kRepairSeconds));
    // Returns before the panel is made, so that no empty window appears.
    if (lines.empty()) return {};
    const NotePanel panel("##CourseHud", context, {ImGui::GetIO().DisplaySize.x / 2, course.Top}, {0.5f, 0});
    for (std::size_t i = 0; i < lines.size(); ++i) {
        ImGui::PushStyleColor(ImGuiCol_Text, ColourOf(lines[i], i == 0));
        ImGui::TextUnformatted(lines[i].c_str());
        ImGui::PopStyleColor();
    }
    return panel.Place();
}

} // namespace

Rect DrawCourseHud(const CourseHudContext& course, const Engine::UI::PaintContext& context) {
    if (course.Triggers.Zones().empty()) return {};
    // A picture without width gets no names, but the window can still be shown.
    if (course.Picture.Width > 0) {
        PlaceNames names(course, context);
        names.DrawNextGate();
        names.DrawPlaces();
        if (course.ShowTriggers) names.DrawTriggers();
        names.WriteNames();
    }
    return course.ShowWindow ? DrawCourseWindow(course, context) : Rect{};
}
