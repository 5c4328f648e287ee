/*
 * Paints the briefing's map with ImGui: ground, objects, gates, routes, sightings and the notes on
 * top. DrawMap builds a MapPainter on the current window and calls it from the lowest layer to the
 * highest. While marks are drawn, their names are queued and their places reserved in the label
 * placer. The names are placed last, when it is known what they must keep clear of. Ground
 * positions are in metres with z to the north, screen positions in pixels with y downwards, and At
 * turns the first into the second.
 */
#include "Hud/BriefingScreen.h"
#include "Hud/NotePanel.h"

#include "Mech/MechMath.h"

#include <cmath>
#include <fmt/format.h>
#include <imgui.h>

namespace {

/// 0xRRGGBB
constexpr ImU32 Colour(std::uint32_t rgb, int alpha = 255) {
    // Shifts bind tighter than &, so each byte is cut out after its shift: 0xFF7828 gives 255, 120
    // and 40.
    return IM_COL32(rgb >> 16 & 255, rgb >> 8 & 255, rgb & 255, alpha);
}

constexpr ImU32 kWaypoint = Colour(0xD2D2D2, 200);
// Indexed by a route point's movement code, so the order has to follow the codes and there must be
// an entry for each of kMovementCodes.
constexpr const char* kShortCodes[]{"K", "S>A", "S>V", "F>A", "F>V"};

// Which names keep their place when there isn't room for all.
enum Priority { kSightings, kOwnPoints, kOtherPoints, kGates, kSpawns, kMarkers, kObjectives, kUnits, kZones };

// A name that waits for DrawLabels. At and Radius describe the mark it belongs to, in pixels, not
// the place of the text.
struct Label {
    std::string Text;
    ImVec2 At;
    float Radius = 0;
    ImU32 Colour = 0;
    int Priority = 0;
};

/// Draws one map into the current window. Names wait until everything else is there, then find their places.
class MapPainter {
public:
    // Needs a window that has begun, since it takes that window's draw list. The map and the
    // canvas are kept by reference and have to outlive the painter.
    MapPainter(const BriefingMap& map, const MapCanvas& canvas)
        : m_Map(map),
          m_Canvas(canvas),
          m_List(*ImGui::GetWindowDrawList()),
          m_Low(canvas.Left, canvas.Top),
          m_High(canvas.Left + canvas.Width, canvas.Top + canvas.Height) {
        m_Placer.View = {m_Low.x, m_Low.y, m_High.x, m_High.y};
        m_List.PushClipRect(m_Low, m_High, true);
    }
    ~MapPainter() {
        m_Layers.Merge(&m_List);
        m_List.PopClipRect();
    }

    void DrawGround() {
        m_List.AddRectFilled(m_Low, m_High, Colour(0x12181C));
        const float half = m_Map.MapSize / 2;
        // The map is a square around the origin. Its upper left corner on screen has the largest
        // z, because z grows upwards there and pixels grow downwards.
        const ImVec2 low = At({-half, 0, half}), high = At({half, 0, -half});
        m_List.AddRectFilled(low, high, Colour(0x222C28));
        const float spacing = GridSpacing();
        // The first grid line inside both the view and the map. From -130 with a spacing of 50,
        // -2.6 rounds up to -2 and the line lies at -100.
        const auto first = [&](float from) { return std::ceil(std::max(from, -half) / spacing) * spacing; };
        const auto colour = [](float coordinate) {
            // The remainder is taken to the nearest hundred, so 199.995 counts as well as 200. The
            // tolerance takes up what repeated adding of the spacing loses.
            const bool hundred = std::abs(std::remainder(coordinate, 100.0f)) <= 0.01f;
            return Colour(0xFFFFFF, hundred ? 70 : 28);
        };
        // The lower left corner has the smallest x and z in view and the upper right the largest,
        // so the loops skip lines out of sight.
        const DirectX::XMFLOAT3 corner = m_Canvas.ToGround({m_Low.x, m_High.y});
        const DirectX::XMFLOAT3 opposite = m_Canvas.ToGround({m_High.x, m_Low.y});
        for (float x = first(corner.x); x <= std::min(opposite.x, half); x += spacing) {
            const float screen = At({x, 0, 0}).x;
            m_List.AddLine({screen, low.y}, {screen, high.y}, colour(x));
        }
        for (float z = first(corner.z); z <= std::min(opposite.z, half); z += spacing) {
            const float screen = At({0, 0, z}).y;
            m_List.AddLine({low.x, screen}, {high.x, screen}, colour(z));
        }
        m_List.AddRect(low, high, Colour(0xFF7828, 200), 0, 0, 2);
    }

    void DrawObject(const BriefingMapObject& object) {
        const ImVec2 at = At(object.Position);
        const DirectX::XMFLOAT2 size = object.Footprint();
        const ImVec2 half(size.x / m_Canvas.MetresPerPixel / 2, size.y / m_Canvas.MetresPerPixel / 2);
        const ImVec2 low(at.x - half.x, at.y - half.y), high(at.x + half.x, at.y + half.y);
        switch (ClassifyMapObject(object)) {
        case MapObjectKind::Obstacle:
            m_List.AddRectFilled(low, high, Colour(0xC83228, 140));
            m_List.AddRect(low, high, Colour(0xFF5A46, 200));
            break;
        case MapObjectKind::Objective:
            m_List.AddRectFilled(low, high, Colour(0xFF3C3C, 60));
            m_List.AddRect(low, high, Colour(0xFF3C3C), 0, 0, 2);
            AddLabel({"OBJECTIVE", at, 4, Colour(0xFF3C3C), kObjectives});
            break;
        case MapObjectKind::EnemyUnit: {
            const ImU32 colour = Colour(object.Hostile ? 0xFF5050 : 0xF0B43C, 230);
            m_List.AddTriangleFilled({at.x, at.y - 7}, {at.x - 6, at.y + 5}, {at.x + 6, at.y + 5}, colour);
            AddLabel({object.Name + (m_Map.Mode == BriefingMode::Briefing ? " (intel)" : ""), at, 7, colour, kUnits});
            break;
        }
        case MapObjectKind::Marker:
            m_List.AddCircle(at, 6.5f, Colour(0x50DCFF, 230), 11, 2);
            AddLabel({object.Name, at, 8, Colour(0x50DCFF, 230), kMarkers});
            break;
        case MapObjectKind::Trigger:
            m_List.AddRect(low, high, Colour(0xE6D228, 160), 0, 0, 1.5f);
            AddLabel({object.Name, at, 4, Colour(0xE6D228, 160), kZones});
            break;
        case MapObjectKind::Spawn:
            m_List.AddCircle(at, 5.5f, Colour(0x4FC3F7, 230), 11, 2);
            AddLabel({object.Name.starts_with("Wingman") ? "Wingman spawn" : "Spawn", at, 7, Colour(0x4FC3F7, 230),
                      kSpawns});
            break;
        case MapObjectKind::TargetDummy:
            m_List.AddCircle(at, 4.5f, Colour(0xAA3C32, 200), 9, 1.5f);
            m_Placer.Reserve(at.x, at.y, 5);
            break;
        case MapObjectKind::Other:
            m_List.AddRect(low, high, Colour(0x8C8C8C, 120));
            break;
        // DrawWaypoints draws these, since it needs them sorted to join them with lines.
        case MapObjectKind::Waypoint:
            break;
        }
    }

    void DrawWaypoints() {
        struct Gate {
            int Number;
            ImVec2 At;
        };
        std::vector<Gate> gates;
        for (const BriefingMapObject& object : m_Map.Objects) {
            if (ClassifyMapObject(object) != MapObjectKind::Waypoint) continue;
            const auto zone = ParseTriggerZone(object.Name, object.Position, object.Size, object.Yaw, false);
            // A waypoint whose name gives no zone gets -1: it sorts before the numbered gates and
            // shows no number.
            gates.push_back({zone ? zone->GateNumber : -1, At(object.Position)});
        }
        std::ranges::stable_sort(gates, {}, &Gate::Number);
        for (std::size_t i = 1; i < gates.size(); ++i) m_List.AddLine(gates[i - 1].At, gates[i].At, kWaypoint, 1.5f);

        // Wide enough for two digits: a text 13 pixels high gives 13 / 2 + 2 = 8.5.
        const float radius = std::max(7.0f, ImGui::CalcTextSize("00").y / 2 + 2);
        std::vector<ImVec2> taken;
        // The teams' route points claim their places first, so a gate under one shrinks to a dot.
        // With a radius of 8.5, a neighbour nearer than 19 pixels crowds it.
        if (m_Map.Plan)
            for (const MissionPlanTeam& team : m_Map.Plan->Teams)
                for (const RoutePoint& point : team.Points) taken.push_back(At(point.Position));
        for (const Gate& gate : gates) {
            const std::string number = gate.Number >= 0 ? std::to_string(gate.Number) : std::string();
            const bool crowded = std::ranges::any_of(taken, [&](const ImVec2& other) {
                return std::hypot(other.x - gate.At.x, other.y - gate.At.y) < 2 * radius + 2;
            });
            // Added after the test, or the gate would crowd itself out. A dot claims its place
            // too.
            taken.push_back(gate.At);
            if (crowded) {
                m_List.AddCircleFilled(gate.At, 3, kWaypoint);
                AddLabel({number, gate.At, 3, kWaypoint, kGates});
                continue;
            }
            DrawRing(gate.At, radius, kWaypoint, 1.5f, number);
        }
    }

    void DrawRoutes() {
        if (!m_Map.Plan) return;
        for (std::size_t i = 0; i < m_Map.Plan->Teams.size(); ++i) {
            const std::vector<RoutePoint>& points = m_Map.Plan->Teams[i].Points;
            const ImU32 colour = TeamColour(i);
            const bool active = m_Map.Mode == BriefingMode::Briefing && static_cast<int>(i) == m_Map.Team;
            for (std::size_t k = 1; k < points.size(); ++k)
                m_List.AddLine(At(points[k - 1].Position), At(points[k].Position), colour, active ? 2.5f : 1.5f);
            for (std::size_t k = 0; k < points.size(); ++k)
                DrawRoutePoint(points[k], k, colour, active, active && static_cast<int>(k) == m_Map.Selected);
        }
    }

    void DrawSighting(const MapSighting& sighting) {
        using enum MapSighting::Type;
        const ImVec2 at = At(sighting.Position);
        const ImU32 colour = ColourOf(sighting);
        if (sighting.Kind == Player || sighting.Kind == Wingman) {
            const auto corner = [&](float turn, float distance) {
                // Heading runs clockwise from north: at 0 the tip points up, at 90 degrees to the
                // right. The turn is in radians, and 2.5 of them, about 143 degrees, set the two
                // rear corners.
                const float angle = sighting.Heading * kRadiansPerDegree + turn;
                return ImVec2(at.x + std::sin(angle) * distance, at.y - std::cos(angle) * distance);
            };
            m_List.AddTriangleFilled(corner(0, 9), corner(2.5f, 7), corner(-2.5f, 7), colour);
        } else if (sighting.Age >= 0) {
            // An age of 0 or more marks a last known place: hollow, with a faint ring. A negative
            // age means that the position is current.
            m_List.AddRect({at.x - 5, at.y - 5}, {at.x + 5, at.y + 5}, colour, 0, 0, 1.5f);
            m_List.AddCircle(at, 11.5f, WithAlpha(colour, 96), 15);
        } else if (sighting.Kind == Identified || sighting.Kind == Neutral) {
            m_List.AddRectFilled({at.x - 5, at.y - 5}, {at.x + 5, at.y + 5}, colour);
        } else {
            m_List.AddRect({at.x - 5, at.y - 5}, {at.x + 5, at.y + 5}, colour);
            m_List.AddText({at.x - 3, at.y - 7}, colour, "?");
        }
        if (sighting.Age < 0) return AddLabel({sighting.Name, at, 9, colour, kSightings});
        // 5999 seconds are 99:59, the most that two digits each can show; 75.9 becomes 01:15. The
        // limit comes before the conversion, which would be undefined for a huge float.
        const int age = static_cast<int>(std::min(sighting.Age, 5999.0f));
        AddLabel(
            {fmt::format("{}{}LAST {:02}:{:02}", sighting.Name, sighting.Name.empty() ? "" : " ", age / 60, age % 60),
             at, 12, colour, kSightings});
    }

    void DrawCursor() {
        if (m_Map.Mode != BriefingMode::Briefing || !m_Map.CursorShown) return;
        const float cell = m_Map.CellSize(), half = cell / 2 / m_Canvas.MetresPerPixel;
        const DirectX::XMFLOAT3 centre = SnapToCell(m_Map.Cursor, cell);
        const ImVec2 at = At(centre);
        m_List.AddRect({at.x - half, at.y - half}, {at.x + half, at.y + half},
                       IsCellBlocked(m_Map.Objects, centre, cell) ? Colour(0xFF3C3C) : Colour(0xFFFFFF, 220), 0, 0, 2);
    }

    void DrawScale() {
        const ImVec2 at(m_Low.x + 16, m_High.y - 20);
        // One grid step, so the bar matches the lines: 100 m at 0.5 m per pixel are 200 pixels.
        const float length = GridSpacing() / m_Canvas.MetresPerPixel;
        const std::string text = fmt::format("{:.0f} m", GridSpacing());
        const ImVec2 size = ImGui::CalcTextSize(text.c_str());
        m_List.AddLine(at, {at.x + length, at.y}, Colour(0xFFFFFF, 200), 2);
        m_List.AddText({at.x, at.y - 18}, Colour(0xFFFFFF, 200), text.c_str());
        m_Placer.Occupied.push_back({at.x, at.y - 18, at.x + std::max(length, size.x), at.y + 2});
    }

    void DrawLabels() {
        // Low values choose first: a sighting gets its place before a unit, and a trigger zone's
        // name takes what is left. Names of equal rank keep the order in which they were added.
        std::ranges::stable_sort(m_Labels, {}, &Label::Priority);
        for (const Label& label : m_Labels) {
            const ImVec2 size = ImGui::CalcTextSize(label.Text.c_str());
            const MapLabelSpot spot =
                m_Placer.Place(label.At.x, label.At.y, label.Radius, std::ceil(size.x) + 1, size.y + 1);
            // Without room the name is dropped; its mark has been drawn already.
            if (!spot.Placed) continue;
            if (spot.HasLeader)
                m_List.AddLine({spot.LeaderFrom.X, spot.LeaderFrom.Y}, {spot.LeaderTo.X, spot.LeaderTo.Y},
                               WithAlpha(label.Colour, 144));
            m_List.AddRectFilled({spot.Box.Left - 1, spot.Box.Top}, {spot.Box.Right + 1, spot.Box.Bottom},
                                 Colour(0, 110));
            m_List.AddText({spot.Box.Left, spot.Box.Top}, label.Colour, label.Text.c_str());
        }
    }

    /// What comes now lies on top of the names, which keep clear of its texts.
    void BeginOverlay() {
        // Channel 1 lies over channel 0 whatever the order of the calls. So the notes can be drawn
        // first, and tell the placer where they are, while DrawLabels comes later and still ends
        // up beneath them.
        m_Layers.Split(&m_List, 2);
        m_Layers.SetCurrentChannel(&m_List, 1);
    }
    void EndOverlay() { m_Layers.SetCurrentChannel(&m_List, 0); }

    /// Stripes as thick as the Halvorne that blinds the radar.
    void DrawDensity(float density) {
        // Written this way so that NaN returns too.
        if (!(density > 0.005f)) return;
        // Denser means closer and stronger: 0.25 gives 28 - 10 = 18 pixels between stripes and an
        // alpha of 40, and from 0.5 on they stay at 8 pixels and 70.
        const float spacing = std::clamp(28 - 40 * density, 8.0f, 28.0f);
        const ImU32 colour = Colour(0x9677FF, static_cast<int>(std::clamp(2 * density, 0.0f, 1.0f) * 60) + 10);
        const float height = m_High.y - m_Low.y;
        // Stripes rise to the right at 45 degrees. Starting one map height further left lets them
        // cover the upper left corner, and the clip rectangle cuts the rest.
        for (float x = m_Low.x - height; x < m_High.x; x += spacing)
            m_List.AddLine({x, m_High.y}, {x + height, m_Low.y}, colour);
    }

    void DrawNorth() {
        const float right = m_High.x - 22, top = m_Low.y + 14 + ImGui::GetFontSize();
        m_List.AddTriangleFilled({right, top - 12}, {right - 7, top + 8}, {right + 7, top + 8}, Colour(0xFFFFFF, 200));
        const ImVec2 size = ImGui::CalcTextSize("N");
        m_List.AddText({right - size.x / 2, top - 12 - size.y}, Colour(0xFFFFFF, 220), "N");
        m_Placer.Occupied.push_back({right - 7, top - 12 - size.y, right + 7, top + 8});
    }

    /// Gives the line's height, nothing for an empty text.
    float DrawNote(float y, ImU32 colour, const std::string& text) {
        if (text.empty()) return 0;
        const ImVec2 size = ImGui::CalcTextSize(text.c_str()), at(m_Low.x + 7, y);
        m_List.AddRectFilled({at.x - 3, at.y - 1}, {at.x + size.x + 3, at.y + size.y + 1}, Colour(0, 140));
        m_List.AddText(at, colour, text.c_str());
        m_Placer.Occupied.push_back({at.x - 3, at.y - 1, at.x + size.x + 3, at.y + size.y + 1});
        // The 4 pixels keep the next note's background off this one.
        return size.y + 4;
    }

    void DrawHelp() {
        const char* help = "Click / A: place   Right click / B: remove   C / X, V / Y: codes   Wheel / LB RB: zoom   "
                           "Enter / Menu: launch";
        const ImVec2 size = ImGui::CalcTextSize(help);
        if (m_Canvas.Width <= size.x + 160) return;
        const ImVec2 at(m_High.x - 8 - size.x, m_High.y - 6 - size.y);
        m_List.AddText(at, Colour(0xB4BECD, 170), help);
        m_Placer.Occupied.push_back({at.x - 3, at.y - 1, m_High.x, m_High.y});
    }

private:
    ImVec2 At(const DirectX::XMFLOAT3& ground) const {
        const ScreenPoint point = m_Canvas.ToScreen(ground);
        return {point.X, point.Y};
    }

    // Cells under 8 pixels would fill the map with lines. A cell of 50 m at 10 m per pixel is 5
    // pixels, so the lines go every 100 m instead.
    float GridSpacing() const { return m_Map.CellSize() / m_Canvas.MetresPerPixel < 8 ? 100 : m_Map.CellSize(); }

    static ImU32 ColourOf(const MapSighting& sighting) {
        // Comes before the kind, so a sighting that is gone turns grey whatever it was.
        if (sighting.Gone) return Colour(0x787878, 180);
        switch (sighting.Kind) {
        case MapSighting::Type::Player:
            return Colour(0xFFFFFF);
        case MapSighting::Type::Wingman:
            return Colour(0xC8BE78);
        case MapSighting::Type::Identified:
            return Colour(0xFF5050, 230);
        case MapSighting::Type::Neutral:
            return Colour(0xF0B43C, 230);
        default:
            return Colour(0xC8C8C8, 220);
        }
    }

    /// A name for a mark. Without a text only the mark's place is kept free.
    void AddLabel(Label label) {
        // Reserving now rather than in DrawLabels makes each name heed marks that were drawn after
        // its own.
        m_Placer.Reserve(label.At.x, label.At.y, label.Radius);
        if (!label.Text.empty()) m_Labels.push_back(std::move(label));
    }

    void DrawRing(const ImVec2& at, float radius, ImU32 colour, float width, const std::string& text) {
        m_List.AddCircleFilled(at, radius, Colour(0, 160), 48);
        m_List.AddCircle(at, radius - 0.5f, colour, 15, width);
        const ImVec2 size = ImGui::CalcTextSize(text.c_str());
        m_List.AddText({at.x - size.x / 2, at.y - size.y / 2}, colour, text.c_str());
        m_Placer.Reserve(at.x, at.y, radius);
    }

    void DrawRoutePoint(const RoutePoint& point, std::size_t index, ImU32 colour, bool active, bool selected) {
        const ImVec2 at = At(point.Position);
        // With digits 13 pixels high a point gets 6.5 + 2 = 8.5, the selected one 10.5; small
        // fonts stop at 8 and 10.
        const float radius = std::max(ImGui::CalcTextSize("0").y / 2 + (selected ? 4 : 2), selected ? 10.0f : 8.0f);
        DrawRing(at, radius, colour, selected ? 3 : 1.5f, std::to_string(index + 1));
        // A code out of range shows as K rather than reading past the table.
        std::string text = kShortCodes[point.Code >= 0 && point.Code < kMovementCodes ? point.Code : 0];
        if (point.Battle != 0) text += fmt::format(" [{}]", BattleCodeLetter(point.Battle));
        AddLabel({std::move(text), at, radius, colour, active ? kOwnPoints : kOtherPoints});
    }

    const BriefingMap& m_Map;
    const MapCanvas& m_Canvas;
    ImDrawList& m_List;
    const ImVec2 m_Low, m_High;
    ImDrawListSplitter m_Layers;
    MapLabelPlacer m_Placer;
    std::vector<Label> m_Labels;
};

} // namespace

std::uint32_t TeamColour(std::size_t team) {
    constexpr ImU32 kTeams[]{Colour(0x6EC8FF), Colour(0xFF6E5A), Colour(0xFFC85A), Colour(0xAAFF78)};
    // Teams from the fourth on share the last colour: 7 becomes index 3.
    return kTeams[std::min(team, std::size(kTeams) - 1)];
}

// The order of the calls is the order of the layers, except for the overlay. DrawLabels has to be
// last, after the marks and notes have claimed their places; the painter's destructor then joins
// the channels.
void BriefingScreen::DrawMap(const MapCanvas& canvas, std::span<const MapSighting> sightings) const {
    MapPainter painter(Map, canvas);
    painter.DrawGround();
    for (const BriefingMapObject& object : Map.Objects) painter.DrawObject(object);
    painter.DrawWaypoints();
    painter.DrawRoutes();
    for (const MapSighting& sighting : sightings) painter.DrawSighting(sighting);
    painter.DrawCursor();
    painter.DrawScale();

    painter.BeginOverlay();
    painter.DrawDensity(m_Density);
    painter.DrawNorth();
    std::string title = Title;
    if (m_Density > 0.005f) title += fmt::format("{}HALVORNE {:.0f}%", title.empty() ? "" : "   ", m_Density * 100);
    const float below = painter.DrawNote(canvas.Top + 6, Colour(0xC8BEFF, 230), title);
    if (IsMonitor()) {
        painter.DrawNote(canvas.Top + 6 + below, Colour(0xB4BECD), Map.Status);
        if (CanLaunch()) painter.DrawHelp();
    }
    painter.EndOverlay();
    painter.DrawLabels();
}
