/*
 * Draws the mission panel of the cockpit from readouts gathered elsewhere, and keeps no state
 * between frames. Clock and profile share the top row, a list of objective, course and squad grows
 * downwards from there, and the route is pinned to the bottom edge. Sizes follow one unit taken
 * from the canvas, and wingmen who would reach the route's row are left out.
 */
#include "Screens/ScreenPanels.h"

#include "Missions/MissionText.h"

#include <fmt/format.h>

#include <algorithm>

using Engine::UI::Rect;

namespace {

// Loss outranks the task. Tasks other than Battle and Find count as good.
const char* TaskColor(const WingmanReadout& wingman) {
    if (wingman.Lost) return "textMuted";
    return wingman.Doing == WingmanReadout::Battle ? "danger" : wingman.Doing == WingmanReadout::Find ? "warn" : "good";
}

/// "WINGMAN 12" as "W12".
std::string ShortName(const std::string& name) {
    // A long name without a space keeps its whole text behind the W, since npos + 1 wraps to 0.
    return name.size() < 9 ? name : "W" + name.substr(name.rfind(' ') + 1);
}

void DrawWingman(ScreenDrawer& draw, const Rect& canvas, float y, float f, float m, const WingmanReadout& wingman) {
    const float w = canvas.Width, small = std::max(9.0f, f - 1);
    draw.DrawText(fmt::format("{}{}  {}", wingman.Selected ? '>' : ' ', ShortName(wingman.Name),
                              wingman.Lost ? "LOST" : wingman.TaskName),
                  canvas.X + m, y, small, draw.Named(TaskColor(wingman)));
    if (wingman.Lost) return;
    draw.Bar({canvas.X + 0.36f * w, y + 0.3f * f, 0.16f * w, std::max(4.0f, 0.4f * f)}, wingman.Health,
             draw.Named(wingman.Health < 0.3f ? "danger" : "good"));
    const float x = canvas.X + 0.55f * w, size = std::max(9.0f, f - 2);
    // A contact takes the place of the note on held guns, as both use the same spot.
    if (!wingman.Contact.empty()) {
        std::string text = fmt::format("> {} {:.0f} m", wingman.Contact, wingman.ContactDistance);
        // Text that would run into the room kept for the hand loses the contact's name but keeps
        // the distance.
        if (x + draw.Text(text, size).Width > canvas.X + (1 - kHandRoom) * w)
            text = fmt::format("> {:.0f} m", wingman.ContactDistance);
        draw.DrawText(text, x, y, size, draw.Named(AlertColorName(wingman.ContactAlert)));
    } else if (!wingman.GunsFree) {
        draw.DrawText("guns hold", x, y, size, draw.Named("textDim"));
    }
}

struct RouteLine {
    // These defaults serve as the line for no route, and the colour also for complete and dropped
    // ones.
    std::string Text = "NO ROUTE";
    const char* Color = "textDim";
};

RouteLine MakeRouteLine(const MissionReadout& mission) {
    switch (mission.Route) {
    case MissionReadout::RouteState::Complete:
        return {"ROUTE COMPLETE"};
    case MissionReadout::RouteState::Dropped:
        return {"ROUTE DROPPED"};
    case MissionReadout::RouteState::Active:
        // The total is at least 1, so a leg is not shown as one of 0.
        return {fmt::format("ROUTE LEG {}/{}  {}{}", mission.Leg, std::max(1, mission.Points), mission.LegCode,
                            mission.Holding ? "  HOLDING" : ""),
                mission.Holding ? "warn" : "friendly"};
    default:
        return {};
    }
}

} // namespace

void DrawMissionDisplay(ScreenDrawer& draw, const Rect& canvas, const ScreenReadouts& readouts) {
    const auto [x, y, w, h] = canvas;
    // A canvas of 370 by 140 gives u = 1, f = 13, m = 6 and step = 16. At twice that size f stops
    // at 18 instead of 26, so step is 24.
    const float u = std::min(h / 140, w / 370), f = std::clamp(13 * u, 11.0f, 18.0f), m = 6 * u, step = f + 3 * u;
    const float small = std::max(9.0f, f - 1);
    const MissionReadout& mission = readouts.Mission;
    draw.List().FillRect(canvas, kPanelBackground);

    float line = y + m / 2;
    draw.DrawText(mission.Running ? "MISSION " + FormatClock(mission.Clock) : "NO MISSION", x + m, line, f,
                  draw.Named(!mission.Running     ? "textDim"
                             : mission.Clock < 60 ? "danger"
                                                  : "warn"),
                  ScreenDrawer::Left, true);
    draw.DrawText(readouts.ProfileName, x + (1 - kHandRoom) * w, line, std::max(9.0f, f - 2), draw.Named("textDim"),
                  ScreenDrawer::Right);
    line += step;
    // Each call moves the line down, so the order of the calls is the layout.
    const auto add = [&](std::string_view text, const char* color) {
        draw.DrawText(text, x + m, line, small, draw.Named(color));
        line += step;
    };
    if (mission.Running) add(mission.Objective, "text");
    for (std::size_t i = 0; i < std::min<std::size_t>(2, mission.CourseLines.size()); ++i)
        add(mission.CourseLines[i], i == 0 ? "warn" : "text");

    if (!mission.Wingmen.empty()) {
        add(fmt::format("SQUAD  {}  {}  {}", mission.SquadOrder, mission.SquadAvoids ? ">AVOID" : ">ATTACK",
                        mission.SquadFree ? "FREE" : "HOLD"),
            "friendly");
        for (const WingmanReadout& wingman : mission.Wingmen) {
            // With y = 0, h = 140 and step = 16 the last wingman may start at 108; the route's
            // text begins at 124.
            if (line + step > y + h - step) break;
            DrawWingman(draw, canvas, line, f, m, wingman);
            line += step;
        }
    }
    const RouteLine route = MakeRouteLine(mission);
    draw.DrawText(route.Text, x + m, y + h - f - m / 2, small, draw.Named(route.Color));
}
