/*
 * Shows the mission map for planning, for a look during play and for the debrief, and turns what
 * the player does there into a launch, a return to play or the mission's end. Open loads the
 * screen once from the sortie. Update then runs each frame: Place draws the cockpit behind and
 * picks the layout, the screen is drawn over it, and its answers are acted on last. The mode given
 * to Open decides which of these steps apply. After a launch DrawDeparture moves the same screen's
 * map into the cockpit.
 */
#include "Screens/MissionBriefing.h"

#include "Core/Files.h"
#include "Factions/FactionTag.h"
#include "Missions/CourseTexts.h"
#include "Missions/MissionText.h"
#include "Missions/Sortie.h"

#include "Tools/ThemedWindows.h"

namespace {

// Update and DrawDeparture share it, so the shrinking map keeps the look of the open one.
constexpr float kLook = 0.75f; ///< Of the menus' size: the panel has much to say.

/// The player, his wingmen, and whom his sensors have found.
std::vector<MapSighting> ListSightings(const Player& player, const Battlefield& battlefield, const SightingLog& log) {
    using enum MapSighting::Type;
    std::vector<MapSighting> sightings;
    const MechState& mech = player.Mech.Controller.State();
    // Player is the kind of sighting here, not the type of the parameter, because of the using
    // enum above.
    sightings.push_back({.Position = mech.Position, .Heading = mech.LegHeading, .Kind = Player, .Name = "You"});
    // Destroyed wingmen stay in the list, marked as gone.
    for (const Fighter& fighter : battlefield.Fighters())
        if (fighter.Kind == FighterKind::Wingman)
            sightings.push_back({.Position = fighter.Position(),
                                 .Heading = fighter.Mech->State().LegHeading,
                                 .Kind = Wingman,
                                 .Gone = fighter.IsDestroyed(),
                                 .Name = fighter.Label});
    // Unidentified is tested first, so such a contact shows neither its side nor its name, even if
    // it is hostile. An age is passed on for live contacts out of date: 12 stays 12, but 0 or a
    // wreck gives -1.
    for (const auto& [contact, age] : log.Entries())
        sightings.push_back({.Position = contact.Position,
                             .Kind = contact.Unidentified ? Unidentified
                                     : contact.Hostile    ? Identified
                                                          : Neutral,
                             .Gone = contact.Destroyed,
                             .Name = contact.Unidentified ? "" : contact.Label,
                             .Age = age > 0 && !contact.Destroyed ? age : -1});
    return sightings;
}

} // namespace

void MissionBriefing::Open(BriefingMode mode, Sortie& sortie, PilotSeat& seat, const std::string& warning) {
    sortie.Wingmen.Radial = {}; // letting go of its button on the map is no order
    MissionRun& mission = sortie.Mission;
    const CourseRun& course = sortie.Course;
    const bool plans = mode == BriefingMode::Briefing;
    // The check keeps a pilot who sits in the cockpit already from being toggled out of it.
    if (plans && mission.Start.Options.CockpitView && !seat.View.InCockpit()) seat.View.Chase.ToggleView();

    BriefingMapObjects objects;
    AddSceneTreeToMap(sortie.Field.World.Scene, plans, objects);
    // Names without a faction tag keep their default. This runs before the trigger zones join the
    // list, so zones are not searched for tags.
    for (BriefingMapObject& object : objects.Objects)
        if (const std::string faction = FactionTagOf(object.Name); !faction.empty())
            object.Hostile = sortie.Sides.Between(sortie.Sides.Current.Player, faction) == Relation::Hostile;
    AddTriggerZonesToMap(course.Triggers.Zones(), objects);
    // The objects are moved away here, so whatever marks them has to come earlier. The plan goes
    // in by address: the screen and the mission share one.
    m_Screen.BuildMap(mode, std::move(objects), &mission.Plan, mission.Tuning);
    m_Screen.Map.OnlyOwnTeam = sortie.Mission.FillPlan != nullptr;
    m_Screen.Title = MapName(sortie.Field.MapStem());
    const bool isOver = mode == BriefingMode::Debrief;
    // A debrief without a warning shows the course's status instead. In the other modes the
    // warning goes to the map's status, where an empty one wipes what stood there before.
    m_Screen.Note = isOver && !warning.empty() ? warning : CourseStatusLine(course.Runner);
    if (isOver)
        seat.Overlay.ForgetNews();
    else
        m_Screen.Map.Status = warning;
    if (!plans || !course.IsActive()) return;
    std::vector<DirectX::XMFLOAT3> gates;
    for (const TriggerZone& zone : course.Triggers.Zones())
        if (zone.Kind == TriggerKind::Gate) gates.push_back(zone.Position);
    // Zones of other kinds have no say in what the view has to take in.
    m_Screen.Map.FitView(gates);
}

bool MissionBriefing::TakesPause(const Engine::GamepadState& pad) const {
    return IsOpen() && (m_Screen.Map.Mode != BriefingMode::Briefing || pad.IsDown(Engine::PadMenu));
}

MissionBriefing::Outcome MissionBriefing::Update(const GameStep& step, Sortie& sortie, PilotSeat& seat,
                                                 const Engine::GamepadState& pad, Engine::UI::PaintContext& context) {
    MissionRun& mission = sortie.Mission;
    Place(step, sortie, seat, context);
    // Kept from before the drawing, because the choices after Close still go by the mode in which
    // this frame began.
    const BriefingMode mode = m_Screen.Map.Mode;
    std::vector<std::string> debrief = mission.State.DebriefLines(mission.Tuning);
    // Course results go above the mission's own lines with an empty line between: 3 and 5 lines
    // make 9.
    if (mode == BriefingMode::Debrief && sortie.Course.IsActive() && !sortie.Course.Runner.Results().empty()) {
        std::vector<std::string> course = CourseDebriefLines(sortie.Course.Runner);
        course.emplace_back();
        debrief.insert(debrief.begin(), course.begin(), course.end());
    }
    const std::vector<MapSighting> sightings = mode == BriefingMode::Map
                                                   ? ListSightings(sortie.You, sortie.Field, mission.Sightings)
                                                   : std::vector<MapSighting>();
    // Held in an optional so that the look can end right after Draw instead of at the end of the
    // function.
    std::optional<Engine::ThemedWindows> look(std::in_place, context.Theme, kLook);
    const BriefingScreenOutput asked = m_Screen.Draw({.Pad = pad,
                                                      .Sightings = sightings,
                                                      .DebriefLines = debrief,
                                                      .Density = mission.HalvorneDensity(),
                                                      .Timer = mission.State.TimeLeft,
                                                      .Objectives = mission.State.Progress});
    look.reset();
    // Written after the drawing, so the player reads it in the next frame at the earliest.
    if (asked.SavePlan)
        m_Screen.Map.Status = mission.SavePlan()
                                  ? fmt::format("Plan saved: {}", Engine::ToUtf8(MissionPlanPath(mission.Plan.Map)))
                                  : "Couldn't save the plan (see the log)";

    const bool again = mode == BriefingMode::Debrief && step.Input.GetAction("ResetDummies").IsPressed();
    bool closes = asked.Launch || asked.Close || again;
    if (mode == BriefingMode::Briefing) {
        // Step stands left of the || on purpose: the other way round, a frame in which the player
        // closes the map would skip it. It can also end the briefing by itself, and that launches
        // the mission too.
        closes = mission.Start.Step(step.Dt, sortie.You.Mech.Heat.Startup) || closes;
        if (closes) mission.LaunchMission(asked.LaunchHeld, step.Out);
    }
    if (!closes) return Outcome::StaysOpen;
    Close();
    if (mode != BriefingMode::Debrief) return Outcome::Closed;
    mission.EndMission();
    // Again wins when the player asks to close and to retry in the same frame.
    return again ? Outcome::Again : Outcome::MissionOver;
}

void MissionBriefing::DrawDeparture(const Sortie& sortie, const PilotSeat& seat, Engine::UI::PaintContext& context) {
    const PlayerMech& mech = sortie.You.Mech;
    const std::optional<float> way = sortie.Mission.Start.BriefingFade(mech.Heat.Startup);
    // A hatch that is not quite at zero still counts as shut.
    const bool hatchShut = mech.Controller.State().HatchOpen <= 0.02f;
    if (!way || !hatchShut || !seat.Displays.CarryHud(seat.View)) return;
    const Engine::UI::Rect from = seat.Displays.MainScreenRect(),
                           to = seat.Displays.PlaceOf(CockpitDisplay::MissionDisplay);
    if (!(from.Width > 0 && to.Width > 0)) return;
    // Each edge travels on its own: a left edge going from 400 to 1000 stands at 700 when t is
    // 0.5.
    const auto mix = [t = SmoothStep(*way)](float a, float b) { return a + (b - a) * t; };
    const Engine::ThemedWindows look(context.Theme, kLook);
    m_Screen.DrawMini(
        {mix(from.X, to.X), mix(from.Y, to.Y), mix(from.Right(), to.Right()), mix(from.Bottom(), to.Bottom())});
}

/// On the cockpit's main screen when the pilot sees all of it; where a cabin has none, on one that hangs in it.
void MissionBriefing::Place(const GameStep& step, const Sortie& sortie, PilotSeat& seat,
                            Engine::UI::PaintContext& context) {
    // Each early return below leaves this full layout in force.
    m_Screen.Place = BriefingScreen::Layout::Full;
    // Behind the debrief the cockpit's screens and lamps stay as they were.
    if (m_Screen.Map.Mode == BriefingMode::Debrief && seat.Displays.CarryHud(seat.View))
        seat.Draw(step, sortie, context);
    if (m_Screen.Map.Mode != BriefingMode::Briefing || !seat.View.InCockpit()) return;
    // The view is moved on here, before the cockpit is drawn from it.
    seat.View.Follow(step.Dt, sortie.You, sortie.Field);

    MissionRun::BriefingText text = sortie.Mission.WriteBriefing();
    const MissionStartPage page{.Active = true,
                                .Title = "BRIEFING",
                                .Subtitle = MapName(sortie.Field.MapStem()),
                                .Lines = std::move(text.Orders),
                                .Conditions = std::move(text.Conditions),
                                .Squad = std::move(text.Squad)};
    // With a start page the seat leaves out its flat HUD and the Kyrell texts, which would lie
    // under the map.
    seat.Draw(step, sortie, context, &page);

    const bool hangs = seat.View.Chase.Cockpit != CockpitKind::Monitor;
    const float width = context.ViewWidth, height = context.ViewHeight;
    const Engine::UI::Rect screen = hangs
                                        ? Engine::UI::Rect{0.07f * width, 0.06f * height, 0.86f * width, 0.86f * height}
                                        : seat.Displays.MainScreenRect();
    // A framed map on a view 1000 wide gets 860, less than 900, and so falls back to the full
    // layout.
    if (screen.Width < (hangs ? 900 : 500) || screen.Height < (hangs ? 500 : 240)) return; // too small to plan on
    m_Screen.Place = hangs ? BriefingScreen::Layout::Framed : BriefingScreen::Layout::Monitor;
    // The screen takes corners, not a width and height.
    m_Screen.Rect = {screen.X, screen.Y, screen.Right(), screen.Bottom()};
}
