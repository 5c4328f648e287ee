#include "Screens/MissionBriefing.h"

#include "Missions/CourseRun.h"
#include "Missions/CourseTexts.h"
#include "Missions/MissionRun.h"
#include "Player/Player.h"
#include "World/Battlefield.h"

namespace {

/// The player, his wingmen, and whom his sensors know of.
std::vector<MapSighting> ListSightings(const Player& player, const Battlefield& battlefield) {
    using enum MapSighting::Type;
    std::vector<MapSighting> sightings;
    const MechController& mech = player.Mech.Controller;
    sightings.push_back({.Position = mech.Position, .Heading = mech.LegHeading, .Kind = Player, .Name = "You"});
    for (const Fighter& fighter : battlefield.Fighters())
        if (fighter.Kind == FighterKind::Wingman)
            sightings.push_back({.Position = fighter.Position(),
                                 .Heading = fighter.Mech->LegHeading,
                                 .Kind = Wingman,
                                 .Gone = fighter.IsDestroyed(),
                                 .Name = fighter.Label});
    for (const LockContact& contact : player.Targeting.Contacts)
        if (contact.Detected && !IsWingmanId(contact.Id))
            sightings.push_back({.Position = contact.Position,
                                 .Kind = contact.Unidentified    ? Unidentified
                                         : contact.ShownFriendly ? Neutral
                                                                 : Identified,
                                 .Gone = contact.Destroyed,
                                 .Name = contact.Unidentified ? "" : contact.Label});
    return sightings;
}

} // namespace

void MissionBriefing::Open(BriefingMode mode, const Battlefield& battlefield, PilotSeat& seat) {
    const bool plans = mode == BriefingMode::Briefing;
    if (plans && m_Missions.Start.Options.CockpitView && !seat.View.InCockpit()) seat.View.Chase.ToggleView();

    m_Screen.Open(mode, CollectMapObjects(battlefield.World.Scene, m_Course.Triggers.Zones()), &m_Missions.Plan,
                  m_Missions.Tuning);
    m_Screen.Title = battlefield.MapStem();
    m_Screen.Note = CourseStatusLine(m_Course.Runner);
    if (!plans || !m_Course.IsActive()) return;
    std::vector<DirectX::XMFLOAT3> gates;
    for (const TriggerZone& zone : m_Course.Triggers.Zones())
        if (zone.Kind == TriggerKind::Gate) gates.push_back(zone.Position);
    m_Screen.Map.FitView(gates);
}

MissionBriefing::Outcome MissionBriefing::Update(const PilotSeat::Readings& readings, PilotSeat& seat,
                                                 const Engine::GamepadState& pad, Engine::UI::Context& context) {
    Place(readings, seat, context);
    const BriefingMode mode = m_Screen.Map.Mode;
    const std::vector<std::string> debrief = m_Missions.State.DebriefLines(m_Missions.Tuning);
    const std::vector<MapSighting> sightings =
        mode == BriefingMode::Map ? ListSightings(readings.Pilot, readings.Field) : std::vector<MapSighting>();
    const BriefingScreenOutput asked = m_Screen.Draw({.Pad = pad,
                                                      .Sightings = sightings,
                                                      .DebriefLines = debrief,
                                                      .Density = m_Missions.HalvorneDensity(),
                                                      .Timer = m_Missions.State.TimeLeft,
                                                      .Objectives = m_Missions.State.Progress});
    if (asked.SavePlan)
        m_Screen.Map.Status = m_Missions.SavePlan()
                                  ? fmt::format("Plan saved: {}", MissionPlanPath(m_Missions.Plan.Map).string())
                                  : "Couldn't save the plan (see the log)";

    bool closes = asked.Launch || asked.Close;
    if (mode == BriefingMode::Briefing) {
        closes = m_Missions.Start.Step(readings.Step.Dt, readings.Pilot.Mech.Heat.Startup) || closes;
        if (closes) m_Missions.LaunchMission(asked.LaunchHeld, readings.Step.Out);
    }
    if (!closes) return Outcome::StaysOpen;
    Close();
    if (mode != BriefingMode::Debrief) return Outcome::Closed;
    m_Missions.EndMission();
    return Outcome::MissionOver;
}

/// On the cockpit's main screen when the pilot sees all of it.
void MissionBriefing::Place(const PilotSeat::Readings& readings, PilotSeat& seat, Engine::UI::Context& context) {
    m_Screen.Place = BriefingScreen::Layout::Full;
    if (m_Screen.Map.Mode != BriefingMode::Briefing || !seat.View.InCockpit()) return;
    seat.View.Follow(readings.Step.Dt, readings.Pilot, readings.Field);

    MissionRun::BriefingText text = m_Missions.WriteBriefing();
    const MissionStartPage page{.Active = true,
                                .Title = "BRIEFING",
                                .Subtitle = readings.Field.MapStem(),
                                .Lines = std::move(text.Orders),
                                .Conditions = std::move(text.Conditions),
                                .Squad = std::move(text.Squad)};
    seat.Draw({.Step = readings.Step,
               .Pilot = readings.Pilot,
               .Field = readings.Field,
               .Range = readings.Range,
               .Wingmen = readings.Wingmen,
               .Mission = readings.Mission,
               .StartPage = &page},
              context);

    const Engine::UI::Rect screen = seat.Displays.MainScreenRect();
    if (screen.Width < 500 || screen.Height < 240) return; // too small to plan on
    m_Screen.Place = BriefingScreen::Layout::Monitor;
    m_Screen.Rect = {screen.X, screen.Y, screen.X + screen.Width, screen.Y + screen.Height};
}
