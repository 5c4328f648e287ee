/*
 * Ties courses and missions to the rest of the application. A step advances the mission and then
 * the course, passes on what has finished and opens the briefing map when the mission asks for it.
 * While the map is open, UpdateBriefing takes the frame and carries out saving, launching and
 * closing. The same screen serves as briefing, map and debrief, and its mode decides what closing
 * it means. Other methods turn the state of missions, wingmen and contacts into data for the
 * displays.
 */
#include "App/TarvekApp.h"

#include "Hud/CourseHud.h"
#include "Hud/SquadReadout.h"
#include "Missions/CourseTexts.h"
#include "Missions/MissionText.h"

// Courses and missions in the application: when they begin, the screens that they need, and what others learn of them.

CourseRun::Rooms TarvekApp::CourseRooms() {
    // The values are matched by position, so their order has to follow that of the Rooms members.
    return {m_Options, m_Battlefield, m_Player, m_Sides, m_Opponents, m_Wingmen, m_Units.Manager};
}

MissionRun::Rooms TarvekApp::MissionRooms() {
    return {m_Options, m_GameSettings, m_Battlefield, m_Player, m_Sides, m_Opponents, m_Wingmen, m_Units, m_Course};
}

/// Every map has its places, and perhaps a course and a mission.
void TarvekApp::StartCourse() {
    // The old mission and its map are dropped even in a handling report, which then stops before a
    // course begins.
    m_Missions.Restart();
    m_Briefing.Close();
    if (m_Options.HandlingReport) return;
    Feedback feedback;
    m_Course.StartCourse(feedback);
    PassOn(feedback);
}

void TarvekApp::UpdateMissions(const GameStep& step) {
    m_Missions.UpdateMission(step);
    m_Course.UpdateCourse(step);
    m_CoursePilot.KillTargets(step, m_Course);
    // This is read after UpdateCourse, so the mission hears of the finish in the same step.
    if (m_Course.JustFinished) {
        m_Missions.FinishCourse(m_Course.Runner.Passed);
        if (!m_Options.CoursePilot.empty()) m_Capture.EndWithin(4.5f);
    }
    // The result is recorded before a map request is taken, so the campaign knows it by the time a
    // debrief opens.
    if (m_Missions.TakeEnd()) RecordCampaignResult();
    if (const auto mode = m_Missions.TakeMapRequest()) {
        // ToggleView switches back and forth, so it is called just when the view isn't in the
        // cockpit yet. It has to happen before the map opens.
        if (*mode == BriefingMode::Briefing && m_Missions.Start.Options.CockpitView && !m_View.InCockpit())
            m_View.Chase.ToggleView();
        OpenBriefingMap(*mode);
    }
}

// ---- The briefing map ----------------------------------------------------------------------------------------------

void TarvekApp::OpenBriefingMap(BriefingMode mode) {
    m_Briefing.Open(mode, CollectMapObjects(m_Battlefield.World.Scene, m_Course.Triggers.Zones()), &m_Missions.Plan,
                    m_Missions.Tuning);
    m_Briefing.Title = m_Battlefield.MapStem();
    m_Briefing.Note = CourseStatusLine(m_Course.Runner);
    // With a course under way, the briefing starts with its gates in view.
    if (mode == BriefingMode::Briefing && m_Course.IsActive()) {
        std::vector<DirectX::XMFLOAT3> gates;
        for (const TriggerZone& zone : m_Course.Triggers.Zones())
            if (zone.Kind == TriggerKind::Gate) gates.push_back(zone.Position);
        m_Briefing.Map.FitView(gates);
    }
    ReleaseMouse();
}

std::vector<MapSighting> TarvekApp::ListSightings() const {
    using enum MapSighting::Type;
    std::vector<MapSighting> sightings;
    const MechController& mech = m_Player.Mech.Controller;
    sightings.push_back({.Position = mech.Position, .Heading = mech.LegHeading, .Kind = Player, .Name = "You"});
    for (const Fighter& fighter : m_Battlefield.Fighters())
        if (fighter.Kind == FighterKind::Wingman)
            sightings.push_back({.Position = fighter.Position(),
                                 .Heading = fighter.Mech->LegHeading,
                                 .Kind = Wingman,
                                 .Gone = fighter.IsDestroyed(),
                                 .Name = fighter.Label});
    for (const LockContact& contact : m_Player.Targeting.Contacts)
        if (contact.Detected && !IsWingmanId(contact.Id))
            sightings.push_back({.Position = contact.Position,
                                 .Kind = contact.Unidentified    ? Unidentified
                                         : contact.ShownFriendly ? Neutral
                                                                 : Identified,
                                 .Gone = contact.Destroyed,
                                 .Name = contact.Unidentified ? "" : contact.Label});
    return sightings;
}

void TarvekApp::PlaceBriefing(const GameStep& step) {
    // The full screen is the default for each frame. The monitor is used when a briefing runs in
    // the cockpit and its screen is large enough.
    m_Briefing.Place = BriefingScreen::Layout::Full;
    if (m_Briefing.Map.Mode != BriefingMode::Briefing || !m_View.InCockpit()) return;
    m_View.Follow(step.Dt, m_Player, m_Battlefield);

    MissionStartPage page{.Active = true, .Title = "BRIEFING", .Subtitle = m_Battlefield.MapStem()};
    const std::vector<std::string> text = m_Missions.BriefingText();
    const auto conditions =
        std::ranges::find_if(text, [](const std::string& line) { return line.starts_with("HALV"); });
    const auto squad = std::ranges::find_if(text, [](const std::string& line) { return line.starts_with("YOU"); });
    page.Lines.assign(text.begin(), conditions);
    page.Conditions.assign(conditions, squad);
    page.Squad.assign(squad, text.end());
    DrawCockpit(step, &page);

    const Engine::UI::Rect screen = m_Displays.MainScreenRect();
    if (screen.Width < 500 || screen.Height < 240) return; // too small to plan on
    m_Briefing.Place = BriefingScreen::Layout::Monitor;
    // The rectangle changes from position and size to edges: 100, 50 with 600 by 300 becomes 100,
    // 50, 700, 350.
    m_Briefing.Rect = {screen.X, screen.Y, screen.X + screen.Width, screen.Y + screen.Height};
}

/// The frame while the map is open: the world waits.
bool TarvekApp::UpdateBriefing(const GameStep& step) {
    if (!m_Briefing.IsOpen()) return false;
    OpenDebugWindows();
    PlaceBriefing(step);
    // The mode is copied because it is still needed after CloseBriefing.
    const BriefingMode mode = m_Briefing.Map.Mode;
    const std::vector<std::string> debrief = m_Missions.State.DebriefLines(m_Missions.Tuning);
    // Sightings are gathered for the map in play; briefing and debrief get an empty list.
    const std::vector<MapSighting> sightings = mode == BriefingMode::Map ? ListSightings() : std::vector<MapSighting>();
    const BriefingScreenOutput asked = m_Briefing.Draw({.Pad = m_Devices.Pads.Merged(),
                                                        .Sightings = sightings,
                                                        .DebriefLines = debrief,
                                                        .Density = m_Missions.HalvorneDensity(),
                                                        .Timer = m_Missions.State.TimeLeft,
                                                        .Objectives = m_Missions.State.Progress});
    if (asked.SavePlan)
        m_Briefing.Map.Status = m_Missions.SavePlan()
                                    ? fmt::format("Plan saved: {}", MissionPlanPath(m_Missions.Plan.Map).string())
                                    : "Couldn't save the plan (see the log)";

    if (mode == BriefingMode::Briefing) {
        // The start runs on while the player plans. When it is due the mission launches without
        // him, and closing the briefing launches it as well.
        const bool isDue = m_Missions.Start.Step(step.Dt, m_Player.Mech.Heat.Startup);
        if (asked.Launch || asked.Close || isDue) {
            m_Missions.LaunchMission(asked.LaunchHeld, step.Out);
            CloseBriefing();
        }
    } else if (asked.Launch || asked.Close) {
        CloseBriefing();
        if (mode == BriefingMode::Debrief) {
            // Closing a debrief ends the mission, and a running campaign then goes back to the
            // main menu. The plain map just closes.
            m_Missions.EndMission();
            if (m_Campaign.Running) ReturnToMainMenu();
        }
    }
    PassOn(step.Out);
    return true;
}

void TarvekApp::CloseBriefing() {
    m_Briefing.Close();
    // A scripted run leaves the mouse free.
    if (!IsScripted()) CaptureMouse();
}

void TarvekApp::DrawMissions() {
    DrawCourseHud({.Triggers = m_Course.Triggers,
                   .Runner = m_Course.Runner,
                   .Player = m_Player.Mech.Controller.Position,
                   .Camera = m_View.Camera,
                   .ShowWindow = !m_Displays.CarryHud(m_View),
                   .BestLine = m_Course.IsActive() ? m_Course.BestLine() : ""});
}

MissionReadout TarvekApp::DescribeMission() const {
    const MissionState& state = m_Missions.State;
    MissionReadout readout;
    // The briefing counts as running, so the objective can be read before the launch.
    readout.Running = state.State == MissionPhase::Briefing || state.State == MissionPhase::Running;
    readout.Clock = state.TimeLeft;
    if (readout.Running) readout.Objective = state.ObjectiveLine();
    readout.CourseLines = CourseHudLines(m_Course.Runner);

    ReadSquad(m_Wingmen.Squad, readout);

    const RouteFollower& route = m_Missions.Route;
    // Without route points the route fields keep their defaults. The early return also protects
    // the lookup by route.Index below.
    if (route.Points.empty()) return readout;
    using enum MissionReadout::RouteState;
    // A missing route counts as dropped even if it was finished.
    readout.Route = !route.HasRoute ? Dropped : route.Finished ? Complete : Active;
    // Legs are counted from 1 for the reader, so index 0 of four points is leg 1 of 4.
    readout.Leg = route.Index + 1;
    readout.Points = static_cast<int>(route.Points.size());
    readout.LegCode = MovementCodeLabel(route.Points[static_cast<std::size_t>(route.Index)].Code);
    readout.Holding = route.IsHolding();
    return readout;
}
