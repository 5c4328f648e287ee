#include "Hud/CourseHud.h"

#include "Hud/NoteText.h"
#include "Mech/MechMath.h"
#include "Missions/CourseRunner.h"
#include "Missions/CourseTexts.h"
#include "Missions/MapLabelPlacer.h"

#include "Platform/Math/DirectXMath.h"

#include <cmath>
#include <fmt/format.h>

namespace {

constexpr float kNameMeters = 400; // within which places show their names
constexpr float kMarkHeight = 8;   // of a name above its place, metres
constexpr float kEdge = 0.06f;     // of the picture, where the arrow to a gate out of sight stands
constexpr ImU32 kGate = IM_COL32(255, 220, 90, 255), kRepair = IM_COL32(60, 220, 240, 230),
                kPlace = IM_COL32(230, 230, 230, 200), kZone = IM_COL32(230, 210, 40, 200);

/// Writes names over places in the world.
class PlaceNames {
public:
    explicit PlaceNames(const CourseHudContext& context)
        : m_Context(context),
          m_List(*ImGui::GetForegroundDrawList()),
          m_Display(ImGui::GetIO().DisplaySize),
          m_Font(std::max(14.0f, m_Display.y / 56)),
          m_View(context.Camera.ViewMatrix()),
          m_Projection(context.Camera.ProjectionMatrix(std::max(0.01f, m_Display.x / std::max(m_Display.y, 1.0f)))) {
        m_Placer.View = {0, 0, m_Display.x, m_Display.y};
    }

    void DrawNextGate() {
        const int zone = m_Context.Triggers.FindGate(m_Context.Triggers.NextGate());
        if (zone < 0) return;
        const TriggerZone& gate = ZoneAt(zone);
        const std::string text = fmt::format("GATE {}  {:.0f} m", gate.GateNumber, DistanceTo(gate));
        if (const auto at = Project(gate.Position)) {
            m_List.AddTriangleFilled({at->x - 7, at->y - 9}, {at->x + 7, at->y - 9}, {at->x, at->y + 3}, kGate);
            return Name(*at, 10, kGate, text);
        }

        // Out of sight: an arrow at the side to which one has to turn.
        const GroundVector way{gate.Position.x - m_Context.Player.x, gate.Position.z - m_Context.Player.z};
        const float bearing = std::atan2(way.X, way.Z) * kDegreesPerRadian;
        const float side = Wrap180(bearing - m_Context.Camera.Yaw * kDegreesPerRadian) < 0 ? -1.0f : 1.0f;
        const ImVec2 at(m_Display.x * (0.5f + side * (0.5f - kEdge)), m_Display.y * 0.42f);
        m_List.AddTriangleFilled({at.x, at.y - 9}, {at.x, at.y + 9}, {at.x + side * 14, at.y}, kGate);
        Name(at, 16, kGate, fmt::format("{}  bearing {:.0f}", text, std::fmod(std::round(bearing) + 360, 360.0f)));
    }

    void DrawPlaces() {
        const std::vector<TriggerZone>& zones = m_Context.Triggers.Zones();
        for (int i = 0; i < static_cast<int>(zones.size()); ++i) {
            const TriggerZone& zone = zones[static_cast<std::size_t>(i)];
            const float distance = DistanceTo(zone);
            if (distance > kNameMeters && i != m_Context.Runner.RepairZone) continue;
            if (zone.Kind == TriggerKind::RepairStation)
                NamePlace(zone, kRepair, fmt::format("REPAIR {}  {} ({:.0f} m)", zone.Label, RepairState(i), distance));
            else if (zone.Kind == TriggerKind::Marker)
                NamePlace(zone, kPlace, fmt::format("{} ({:.0f} m)", zone.Label, distance));
        }
    }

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

private:
    const TriggerZone& ZoneAt(int zone) const { return m_Context.Triggers.Zones()[static_cast<std::size_t>(zone)]; }

    float DistanceTo(const TriggerZone& zone) const {
        return std::hypot(zone.Position.x - m_Context.Player.x, zone.Position.z - m_Context.Player.z);
    }

    std::string RepairState(int zone) const {
        if (m_Context.Triggers.IsUsed(zone)) return "USED";
        const float seconds = m_Context.Triggers.RepairSeconds(zone);
        return seconds > 0 ? fmt::format("REPAIRING {:.0f}%", 100 * seconds / kRepairSeconds) : "READY";
    }

    /// Nothing for places outside the picture.
    std::optional<ImVec2> Project(const DirectX::XMFLOAT3& ground) const {
        using namespace DirectX;
        const XMVECTOR seen =
            XMVector4Transform(XMVectorSet(ground.x, ground.y + kMarkHeight, ground.z, 1), XMLoadFloat4x4(&m_View));
        XMFLOAT4 place;
        XMStoreFloat4(&place, XMVector4Transform(seen, XMLoadFloat4x4(&m_Projection)));
        if (place.w <= 0.01f || std::abs(place.x) > place.w || std::abs(place.y) > place.w) return std::nullopt;
        return ImVec2((place.x / place.w * 0.5f + 0.5f) * m_Display.x, (0.5f - place.y / place.w * 0.5f) * m_Display.y);
    }

    void NamePlace(const TriggerZone& zone, ImU32 colour, const std::string& text) {
        const auto at = Project(zone.Position);
        if (!at) return;
        m_List.AddCircleFilled(*at, 3, colour);
        Name(*at, 5, colour, text);
    }

    void Name(const ImVec2& at, float radius, ImU32 colour, const std::string& text) {
        const ImVec2 size = ImGui::GetFont()->CalcTextSizeA(m_Font, FLT_MAX, 0, text.c_str());
        m_Placer.Reserve(at.x, at.y, radius);
        const MapLabelSpot spot = m_Placer.Place(at.x, at.y, radius, std::ceil(size.x) + 1, size.y + 1);
        if (!spot.Placed) return;
        if (spot.HasLeader)
            m_List.AddLine({spot.LeaderFrom.X, spot.LeaderFrom.Y}, {spot.LeaderTo.X, spot.LeaderTo.Y}, colour);
        m_List.AddRectFilled({spot.Box.Left - 3, spot.Box.Top}, {spot.Box.Right + 3, spot.Box.Bottom},
                             IM_COL32(0, 0, 0, 110), 3);
        m_List.AddText(ImGui::GetFont(), m_Font, {spot.Box.Left, spot.Box.Top}, colour, text.c_str());
    }

    const CourseHudContext& m_Context;
    ImDrawList& m_List;
    const ImVec2 m_Display;
    const float m_Font;
    const DirectX::XMFLOAT4X4 m_View, m_Projection;
    MapLabelPlacer m_Placer;
};

ImVec4 ColourOf(const std::string& line, bool isFirst) {
    const auto rgb = [](float r, float g, float b, float a = 255) {
        return ImVec4(r / 255, g / 255, b / 255, a / 255);
    };
    if (line.starts_with("[x]")) return rgb(150, 235, 160);
    if (line.starts_with("[-]") || line.find("TIMED OUT") != line.npos || line.find("FAILED") != line.npos)
        return rgb(255, 90, 60);
    if (line.starts_with("REPAIRING")) return rgb(60, 220, 240, 230);
    return isFirst ? rgb(255, 220, 90) : rgb(230, 230, 230);
}

void DrawCourseWindow(const CourseHudContext& context) {
    std::vector<std::string> lines = CourseHudLines(context.Runner);
    if (context.Runner.State == CourseRunnerState::Waiting) lines.push_back(context.BestLine);
    if (const int station = context.Triggers.ActiveRepair(); station >= 0)
        lines.push_back(fmt::format("REPAIRING at {}  {:.1f} / {:.0f} s",
                                    context.Triggers.Zones()[static_cast<std::size_t>(station)].Label,
                                    context.Triggers.RepairSeconds(station), kRepairSeconds));
    if (lines.empty()) return;
    ImGui::SetNextWindowPos({ImGui::GetIO().DisplaySize.x / 2, 12}, ImGuiCond_Always, {0.5f, 0});
    ImGui::SetNextWindowBgAlpha(0.45f);
    ImGui::Begin("##CourseHud", nullptr,
                 ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoMove | ImGuiWindowFlags_NoSavedSettings |
                     ImGuiWindowFlags_AlwaysAutoResize | ImGuiWindowFlags_NoFocusOnAppearing |
                     ImGuiWindowFlags_NoBringToFrontOnFocus | ImGuiWindowFlags_NoNav | ImGuiWindowFlags_NoInputs);
    UseNoteTextSize();
    for (std::size_t i = 0; i < lines.size(); ++i) {
        ImGui::PushStyleColor(ImGuiCol_Text, ColourOf(lines[i], i == 0));
        ImGui::TextUnformatted(lines[i].c_str());
        ImGui::PopStyleColor();
    }
    ImGui::End();
}

} // namespace

void DrawCourseHud(const CourseHudContext& context) {
    if (context.Triggers.Zones().empty()) return;
    PlaceNames names(context);
    names.DrawNextGate();
    names.DrawPlaces();
    if (context.ShowTriggers) names.DrawTriggers();
    if (context.ShowWindow) DrawCourseWindow(context);
}
