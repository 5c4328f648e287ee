/*
 * Carries one mission from its plan through briefing, launch and battle to the debrief.
 * KeepMission decides whether a mission may exist at all; starting one loads the plan, resets what
 * earlier play left behind and lays out the routes of both teams. UpdateMission then reads the
 * keys, moves the routes on, feeds the enemies' sensors, collects the kills and hands State a
 * frame that sums up the battle. Plan is what the player edits, State gets it again at the launch,
 * and m_Own remembers what the plan's file must keep when a campaign or a course fills the plan.
 */
#include "Missions/MissionRun.h"

#include "AI/Opponents.h"
#include "AI/Sides.h"
#include "AI/Wingmen.h"
#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Controls/KyrellControlModel.h"
#include "Core/CommandLine.h"
#include "Mech/GameLog.h"
#include "Missions/CourseRun.h"
#include "Missions/CourseTexts.h"
#include "Missions/MissionText.h"
#include "Missions/SquadLeader.h"
#include "Player/Player.h"
#include "Units/Units.h"

namespace {

// The options' start style wins over the one in the settings. AskedForStartup records that it was
// given, even when both name the same style.
MissionStartOptions ReadStartOptions(const MissionRun::Rooms& rooms, bool briefing, bool again) {
    const GameOptions& options = rooms.Options;
    return MakeMissionStartOptions(
        {.Style = options.MissionStart.value_or(rooms.Settings.Options.Gameplay.MissionStart),
         .BriefingWanted = briefing,
         .Again = again,
         .Unattended = options.IsScripted(false) || Engine::IsUnattendedRun(),
         .AskedForBriefing = options.Briefing,
         .AskedForStartup = options.MissionStart.has_value()});
}

} // namespace

// Null while the player uses other controls, and he may change them at any time, so callers ask
// anew. HasArrived, UpdateEnemyRoute and LetEnemiesSense dereference the result unchecked: they
// rely on the test in UpdateMission.
const KyrellTuning* MissionRun::KyrellNumbers() const {
    const KyrellControlModel* model = m_Rooms.You.Controls.Kyrell();
    return model ? &model->Tuning() : nullptr;
}

// ---- Beginning and end ---------------------------------------------------------------------------------------------

void MissionRun::KeepMission(const GameStep& step) {
    const bool allowed = step.Playing && step.Missions;
    if (allowed && KyrellNumbers() && !m_Rooms.Options.HandlingReport) {
        // m_Played blocks a second start once the mission has ended. Restart clears it, and so
        // does a step in which no mission is possible.
        if (!IsActive() && !m_Played) StartMission(step.Out);
        return;
    }
    if (IsActive()) EndMission();
    m_Played = false;
    // Without a mission only the command line asks for the start.
    if (!allowed || !m_LastStarted.empty() || !m_Rooms.Options.MissionStart || m_Rooms.Options.HandlingReport) return;
    MissionStartOptions start = ReadStartOptions(m_Rooms, false, false);
    start.BriefingOnMain = false;
    // The name also marks this startup as done: the test above returns on the next step, or the
    // startup would begin anew each time.
    m_LastStarted = m_Rooms.Field.MapStem();
    Start.Begin(start, m_Rooms.You.Mech.Heat.Startup);
}

bool MissionRun::HasEnemies() const {
    return std::ranges::any_of(m_Rooms.Enemies.Mechs(), [&](const EnemyMech* mech) {
        return m_Rooms.Sides.IsHostileToPlayer(mech->Pilot.Faction);
    });
}

// Takes the plan from the map's file or the default one, then lets a campaign or a course write
// into it. m_Own is copied in between, so it holds the player's version for SavePlan.
void MissionRun::LoadPlan(const std::string& map) {
    const GameWorld& world = m_Rooms.Field.World;
    const MissionPlan fresh = DefaultMissionPlan(map, world.Spawn, world.SpawnHeading, HasEnemies(), world.HalfExtent);
    Plan = LoadMissionPlan(MissionPlanPath(map)).value_or(fresh);
    // A plan that names another map is dropped whole, since its points belong to other ground.
    if (Plan.Map != map) Plan = fresh;
    if (Plan.Teams.size() < 2) Plan.EnsureTeam(1).Name = "Enemy team";

    // Goals that nobody chose follow the map: a plan that was kept without an enemy would let nobody win against one.
    const MissionPlan other = DefaultMissionPlan(map, world.Spawn, world.SpawnHeading, !HasEnemies(), world.HalfExtent);
    // Equality with the default of the opposite case means that the goals are untouched. A plan
    // saved without enemies has the default goals for that; once the map has enemies, they match
    // here and give way to the goals against an enemy. Goals that differ in any word stay.
    if (Plan.Objectives == other.Objectives) Plan.Objectives = fresh.Objectives;
    if (Plan.Orders == other.Orders) Plan.Orders = fresh.Orders;

    // A course's objective can't be met without the course.
    std::erase_if(Plan.Objectives,
                  [](const MissionObjective& objective) { return objective.Kind == MissionGoal::Course; });
    // A saved plan whose only goal was the course is empty by now and gets the map's default
    // goals.
    if (Plan.Objectives.empty()) Plan.Objectives = fresh.Objectives;

    const CourseRun& course = m_Rooms.Course;
    m_Filled = FillPlan || course.IsActive();
    m_BringsHalvorne = false;
    m_Own = Plan;
    if (FillPlan) {
        for (std::size_t i = 1; i < Plan.Teams.size(); ++i) Plan.Teams[i].Points.clear(); // a story has its own enemy
        // The -1 is a probe: if it is still negative after FillPlan, the campaign set no density
        // and the player's own returns. With 0.4 in the file and 0.7 from the campaign, the
        // mission plays at 0.7 and the file keeps 0.4.
        Plan.Halvorne = -1;
        FillPlan(Plan);
        m_BringsHalvorne = Plan.Halvorne >= 0;
        if (!m_BringsHalvorne) Plan.Halvorne = m_Own.Halvorne;
    } else if (course.IsActive()) {
        // The last argument says whether the orders are still the default ones.
        CourseBriefing(course.Runner.Course, Plan, Plan.Orders == fresh.Orders);
    }
    // A route that nobody drew would take the wingmen away from a pilot whose times count on them, and before the guns
    // of an enemy at whom they mustn't fire.
    const bool stayTogether = FillPlan ? WingmenHoldFire : course.IsActive();
    // The statement below empties the player's route in just one of the two plans. If the default
    // route is withheld from Plan, m_Own still has it and SavePlan writes it back. Otherwise m_Own
    // loses it, so that a route the player deletes on the map stays deleted in the file.
    const bool drewNone = Plan.TeamAt(0).Points == fresh.TeamAt(0).Points;
    (stayTogether && drewNone ? Plan : m_Own).EnsureTeam(0).Points.clear();
}

// Each station counts its time limit, or three times its par when it has none. A limit of 100 s
// and a par of 60 s make 280 s, rounded up to 5 minutes; with the 15 added that is 20, which
// counts only where the tuning gives less.
float MissionRun::MissionMinutes() const {
    float seconds = 0;
    for (const CourseStation& station : m_Rooms.Course.Runner.Course.Stations)
        seconds += station.TimeLimit > 0 ? station.TimeLimit : 3 * station.Par;
    const bool onCourse = m_Rooms.Course.IsActive() && !FillPlan;
    return onCourse ? std::max(Tuning.MissionMinutes, std::ceil(seconds / 60) + 15) : Tuning.MissionMinutes;
}

void MissionRun::StartMission(Feedback& out) {
    const KyrellTuning* numbers = KyrellNumbers();
    if (!numbers) return;
    const GameOptions& options = m_Rooms.Options;
    // Copied afresh before MissionMinutes reads it, or the longer limit of an earlier course would
    // carry over into this mission.
    Tuning = numbers->Briefing;
    Tuning.MissionMinutes = MissionMinutes();
    LoadPlan(m_Rooms.Field.MapStem());

    const std::string mission = StoryMission.empty() ? Plan.Map : StoryMission;
    // Stores the new name and compares the old one in one go. It is true when the same map or
    // campaign mission was the last to start, also after Restart.
    const bool again = std::exchange(m_LastStarted, mission) == mission;
    const MissionStartOptions start = ReadStartOptions(m_Rooms, Tuning.Briefing >= 0.5f, again);
    State.Start(Plan, Tuning, start.BriefingOnMain);
    m_Played = true;
    m_JustEnded = false;

    // HalvorneDensity looks at the plan only in an active mission, so State has to be started
    // before this.
    m_Rooms.You.Targeting.Sensors.Reset(HalvorneDensity(), numbers->Sensors);
    m_Rooms.Wingmen.Lost = 0;
    // Reports still waiting in these lists would otherwise enter the new tally at the first
    // CountKills.
    m_Rooms.Enemies.Kills.clear();
    m_Rooms.Units.Kills.clear();
    for (EnemyMech* mech : m_Rooms.Enemies.Mechs()) mech->Pilot.ResetForMission();
    Sightings.Clear();
    ResetRoutes();
    Start.Begin(start, m_Rooms.You.Mech.Heat.Startup);
    State.Update(MakeFrame(0)); // the first line says how many enemies there are
    if (start.BriefingOnMain)
        m_MapRequest = BriefingMode::Briefing;
    else
        out.ShowStatus(
            fmt::format("Mission: {} ({:.0f} min; N: the map)", State.ObjectiveLine(), Tuning.MissionMinutes));

    if (options.Debrief) {
        State.Launch();
        State.End(MissionEnd::Complete);
    }
}

// The player may have edited the plan since StartMission, so it is saved, given to State again and
// turned into new routes. The frame of 0 s brings State up to date for the message without using
// up mission time.
void MissionRun::LaunchMission(bool shortStartup, Feedback& out) {
    SavePlan();
    State.Plan = Plan;
    State.Launch();
    State.Update(MakeFrame(0));
    ResetRoutes(); // the player may have drawn another one
    Start.Launch(m_Rooms.You.Mech.Heat.Startup, shortStartup);
    out.ShowStatus(fmt::format("Mission launched: {} ({:.0f} min; N: the map, Enter: launch the battle code)",
                               State.ObjectiveLine(), Tuning.MissionMinutes));
}

// The phase is logged before Clear, and the density is read after it, when the plan no longer
// decides. Plan and m_LastStarted stay, so starting the same mission again counts as a repeat.
void MissionRun::EndMission() {
    if (IsActive()) LogGame("Mission ended ({})", MissionPhaseName(State.State));
    State.Clear();
    m_Rooms.You.Targeting.Sensors.HalvorneDensity = HalvorneDensity();
    Start.Stop(m_Rooms.You.Mech.Heat.Startup);
    Route = EnemyRoute = {};
    m_Rooms.Wingmen.Squad.Orders.LeaveRoute();
    for (const auto& member : m_Rooms.Enemies.Squad.Members) {
        // UpdateEnemyRoute and LetEnemiesSense no longer run to renew these. Left in place, they
        // would go on steering the enemies by a route that has ended.
        member->Directive = {};
        member->Sensing = {};
    }
    m_MapRequest.reset();
}

// Works on a copy, so the running mission keeps the campaign's or course's texts while the file
// gets the player's own. A plan that nobody filled is written as it stands.
bool MissionRun::SavePlan() {
    MissionPlan plan = Plan;
    if (m_Filled) {
        plan.Orders = m_Own.Orders;
        plan.Objectives = m_Own.Objectives;
        if (m_BringsHalvorne) plan.Halvorne = m_Own.Halvorne;
        if (std::vector<RoutePoint>& route = plan.EnsureTeam(0).Points; route.empty()) route = m_Own.TeamAt(0).Points;
        // Only a campaign had the enemy's routes cleared in LoadPlan. With a course they are still
        // the player's and are saved as edited.
        for (std::size_t i = 1; FillPlan && i < plan.Teams.size(); ++i)
            plan.Teams[i].Points = m_Own.TeamAt(static_cast<int>(i)).Points;
    }
    return SaveMissionPlan(plan, MissionPlanPath(plan.Map));
}

void MissionRun::FinishCourse(bool passed) {
    // A course that ends during the briefing or the debrief changes nothing.
    if (State.State != MissionPhase::Running) return;
    State.CoursePassed = passed;
    State.End(MissionEnd::Complete);
}

// ---- What holds now ------------------------------------------------------------------------------------------------

float MissionRun::HalvorneDensity() const {
    // The mission's density goes before the command line's, and 1.4 is cut to 1. With -1 the
    // option decides, then the tuning, and without Kyrell numbers it is 0.
    if (IsActive() && Plan.Halvorne >= 0) return std::min(Plan.Halvorne, 1.0f);
    const KyrellTuning* numbers = KyrellNumbers();
    return m_Rooms.Options.HalvorneDensity.value_or(numbers ? numbers->Sensors.HalvorneDensity : 0);
}

bool MissionRun::AllowsDrive() const {
    return Start.Allows(MechSystem::Actuators, m_Rooms.You.Mech.Heat.Startup);
}
bool MissionRun::AllowsFire() const {
    return Start.Allows(MechSystem::Weapons, m_Rooms.You.Mech.Heat.Startup);
}

MissionRun::BriefingText MissionRun::WriteBriefing() const {
    BriefingText text;
    text.Orders.push_back("BRIEFING  " + Plan.Orders);
    for (const MissionObjective& objective : Plan.Objectives) text.Orders.push_back("- " + objective.Text);
    if (const std::string course = CourseStatusLine(m_Rooms.Course.Runner); !course.empty())
        text.Orders.push_back("- " + course);

    const WeatherPreset& weather = m_Rooms.Field.Weather.Preset();
    // Density and weather are shares, so 0.35 is shown as 35%. HalfExtent is half a side and is
    // doubled: 500 gives an area of 1000 m.
    text.Conditions = {
        fmt::format("HALVORNE  {:.0f}%", HalvorneDensity() * 100),
        "WEATHER  " + UpperCase(weather.Name),
        fmt::format("FOG {:.0f}%  RAIN {:.0f}%  SNOW {:.0f}%", weather.Fog * 100, weather.Rain * 100,
                    weather.Snow * 100),
        "TIME LIMIT  " + FormatClock(State.TimeLeft),
        fmt::format("AREA  {:.0f} m", m_Rooms.Field.World.HalfExtent * 2),
        "ENEMY  un-briefed until launch",
    };

    const PlayerMech& mech = m_Rooms.You.Mech;
    const std::string weapons = WeaponsText(mech.Weapons.Mounts);
    text.Squad.push_back(fmt::format("YOU  {}  {}", mech.Class().Name, weapons.empty() ? "unarmed" : weapons));
    const std::vector<WingmanRow> wingmen = m_Rooms.Wingmen.Squad.StatusRows();
    for (const WingmanRow& row : wingmen)
        text.Squad.push_back(
            fmt::format("{}  {}  {}", row.Name, row.Weapons, row.Dead ? "LOST" : WingmanStatusName(row.Status)));
    if (wingmen.empty()) text.Squad.emplace_back("No wingmen");
    text.Squad.push_back(fmt::format("ORDERS  {}", SquadOrderName(m_Rooms.Wingmen.Squad.Orders.Order)));
    return text;
}

// ---- Routes --------------------------------------------------------------------------------------------------------

void MissionRun::ResetRoutes() {
    WingmanOrders orders;
    if (const KyrellTuning* numbers = KyrellNumbers()) orders.Reset(numbers->Wingmen);
    // WingmenHoldFire can only take the permission away; it never grants fire that the tuning
    // withholds.
    orders.FireAtWill = orders.FireAtWill && !WingmenHoldFire;
    Route.SetRoute(Plan.TeamAt(0).Points, orders);
    EnemyRoute.SetRoute(Plan.TeamAt(1).Points, {});
    // With these two reset, the next UpdateRoute sends the wingmen out on the first leg and
    // announces reached points afresh.
    m_RouteGiven = false;
    m_RoutePoint = -1;
}

/// Whether the first of a team who can still fight stands in his place at the end of the leg.
bool MissionRun::HasArrived(const WingmanOrders& leg, std::span<const EnemyMech* const> team,
                            const LeaderState& leader) const {
    // His place is counted in the whole team, the fallen included, so he is measured against his
    // own post. In a team of three whose first is down, the second is asked for place 1 of 3. With
    // nobody left to fight, the team never arrives.
    const auto first = std::ranges::find_if(team, &EnemyMech::CanFight);
    if (first == team.end()) return false;
    const PilotDirective directive =
        WingmanDirective(leg, static_cast<int>(first - team.begin()), static_cast<int>(team.size()), leader, 0,
                         KyrellNumbers()->Wingmen);
    // He goes no nearer than his orders ask, and where a house stands in his place he stops before it.
    const DirectX::XMFLOAT3 place = m_Rooms.Field.Navmesh.NearestGoal(*directive.Post).value_or(*directive.Post);
    // The largest of the three counts: 20, 30 and 10 m give 30. With a smaller reach a pilot could
    // stop where his orders allow and the route would wait for him in vain.
    const float reach = std::max({Tuning.RouteArriveMeters, directive.PostRadius, directive.ArrivalRadius});
    return GroundDistance((*first)->Controller.State().Position, place) <= reach;
}

void MissionRun::UpdateRoute(Feedback& out) {
    WingmanSquad& squad = m_Rooms.Wingmen.Squad;
    if (!Route.IsActive()) {
        // Without a route the wingmen get a single order, and only when it has to tell them to
        // hold their fire.
        if (!std::exchange(m_RouteGiven, true) && WingmenHoldFire) squad.Follow(Route.Order);
        return;
    }
    const auto setOut = [&] {
        squad.Follow(Route.Order);
        const std::string code =
            Route.BattleCode() != 0 ? fmt::format(", battle code {}", BattleCodeLetter(Route.BattleCode())) : "";
        const WingmanOrders& order = Route.Order;
        out.ShowStatus(fmt::format("Route: leg {} to ({:.0f}, {:.0f}) {} {}{}", Route.Index + 1, order.Mark.x,
                                   order.Mark.z,
                                   order.Pace == SquadPace::Walk  ? "SLOW"
                                   : order.Pace == SquadPace::Run ? "FAST"
                                                                  : "KEEP",
                                   AdvanceCodeName(order.Code), code));
    };
    // The first step after ResetRoutes only sends them out; arrival is judged from the next one.
    if (!std::exchange(m_RouteGiven, true)) return setOut();

    // While the squad has orders that don't keep to the route, nothing is announced or advanced.
    if (!Route.KeepsTo(squad.Orders)) return;
    std::vector<const EnemyMech*> team;
    for (const auto& member : squad.Members) team.push_back(&member->Mech);
    // Who has nobody left to send goes himself.
    const LeaderState leader = DescribeLeader(m_Rooms.You).State;
    const DirectX::XMFLOAT3& mark = Route.Order.Mark;
    const bool arrived =
        std::ranges::any_of(team, &EnemyMech::CanFight)
            ? HasArrived(Route.Order, team, leader)
            : GroundDistance(leader.Position, m_Rooms.Field.Navmesh.NearestGoal(mark).value_or(mark)) <=
                  Tuning.RouteArriveMeters;
    if (!arrived) return;
    // A team that waits for its battle code arrives anew in every step. Remembering the index
    // announces the point once.
    if (std::exchange(m_RoutePoint, Route.Index) != Route.Index)
        out.ShowStatus(fmt::format(
            "Route: point {} ({}{})", Route.Index + 1, MovementCodeLabel(Route.Target()->Code),
            Route.BattleCode() != 0 ? fmt::format(", battle code {}", BattleCodeLetter(Route.BattleCode())) : ""));
    if (Route.Advance()) setOut();
}

void MissionRun::UpdateEnemyRoute() {
    std::vector<EnemyMech*> team = m_Rooms.Enemies.Mechs(); // neutral ones go their own way
    std::erase_if(team, [&](const EnemyMech* mech) { return !m_Rooms.Sides.IsHostileToPlayer(mech->Pilot.Faction); });
    if (EnemyRoute.IsActive() && HasArrived(EnemyRoute.Order, team, {}) && EnemyRoute.Advance())
        LogGame("Enemy route: leg {} to ({:.0f}, {:.0f})", EnemyRoute.Index + 1, EnemyRoute.Order.Mark.x,
                EnemyRoute.Order.Mark.z);
    int place = 0;
    for (const auto& member : m_Rooms.Enemies.Squad.Members) {
        // Directives are rewritten in each step, so a neutral pilot, or one whose route is over,
        // gets an empty one. Places are given to led pilots only, to match the size of the
        // filtered team.
        const bool isLed = EnemyRoute.IsActive() && std::ranges::find(team, &member->Mech) != team.end();
        member->Directive = isLed ? WingmanDirective(EnemyRoute.Order, place++, static_cast<int>(team.size()), {}, 0,
                                                     KyrellNumbers()->Wingmen)
                                  : PilotDirective();
    }
}

void MissionRun::LaunchBattleCode(Feedback& out) {
    out.Work("LaunchBattleCode");
    const int code = Route.BattleCode(); // also after the launch: the enemy team may come later
    if (code == 0) return out.ShowStatus("Battle code: nothing is holding");

    Route.Order.BattleCodeLaunched = true;
    m_Rooms.Wingmen.Squad.LaunchBattleCode();
    // The enemy team is released only if it already holds at the same letter. With your team at B,
    // an enemy holding at B sets out too, while one at C, or still on its way, does not.
    const bool enemyToo = EnemyRoute.IsHolding() && EnemyRoute.BattleCode() == code;
    if (enemyToo) EnemyRoute.Order.BattleCodeLaunched = true;
    out.ShowStatus(fmt::format("Battle code {} launched: your team{}", BattleCodeLetter(code),
                               enemyToo ? " and the enemy team" : ""));
}

// ---- A step --------------------------------------------------------------------------------------------------------

void MissionRun::UpdateMission(const GameStep& step) {
    // The startup that KeepMission begins without a mission has to run as well. During the
    // briefing and the debrief it stands still.
    if (!IsActive()) Start.Step(step.Dt, m_Rooms.You.Mech.Heat.Startup);
    if (!KyrellNumbers() || State.State != MissionPhase::Running) return;
    const auto pressed = [&](const char* name) {
        const Engine::InputAction* action = step.Input.FindAction(name);
        return action && action->IsPressed();
    };
    if (pressed("Map")) m_MapRequest = BriefingMode::Map;
    if (pressed("LaunchBattleCode")) LaunchBattleCode(step.Out);

    Start.Step(step.Dt, m_Rooms.You.Mech.Heat.Startup);
    m_Rooms.You.Targeting.Sensors.HalvorneDensity = HalvorneDensity();
    UpdateRoute(step.Out);
    Sightings.Update(step.Dt, m_Rooms.You.Targeting.Contacts);
    UpdateEnemyRoute();
    LetEnemiesSense();
    // Before State.Update, so that a kill made in the step that ends the mission is still in the
    // tally.
    CountKills();
    // The mission's clock waits until the weapons are up, but losses and detection are judged from
    // the launch on.
    State.Update(MakeFrame(AllowsFire() ? step.Dt : 0));
    if (State.State != MissionPhase::Debrief) return;

    m_JustEnded = true;
    // Replaces a request for the plain map from the same step.
    m_MapRequest = BriefingMode::Debrief;
}

/// Under the Kyrell rules pilots have sensors beside their eyes.
void MissionRun::LetEnemiesSense() {
    const SensorState& player = m_Rooms.You.Targeting.Sensors;
    // Kept in a member because each pilot's sensing holds a pointer to it beyond this call, so
    // this object must outlive that use and stay in place.
    m_SensorTuning = KyrellNumbers()->Sensors;
    for (const auto& member : m_Rooms.Enemies.Squad.Members) {
        const DirectX::XMFLOAT3& position = member->Mech.Controller.State().Position;
        PilotSensing& own = member->Sensing;
        own.Contacts.clear();
        // Assigns the SensorHead part alone; the contacts and the tuning pointer beside it are
        // left as they are.
        static_cast<SensorHead&>(own) = MakePilotSensing(player, position, m_SensorTuning);
        own.Tuning = &m_SensorTuning;
        for (const Fighter& fighter : m_Rooms.Field.Fighters())
            if (fighter.Id != member->Mech.Id && fighter.Mech)
                own.Contacts.push_back({fighter.Id, fighter.PaceShare(), fighter.SecondsSinceShot(),
                                        fighter.Heat ? fighter.Heat->Heat : 0.0f,
                                        player.InSmoke(fighter.Position()) ||
                                            SmokeBlocksLine(position, fighter.Position(), player.SmokeClouds)});
    }
}

void MissionRun::CountKills() {
    // The exchange empties the list even when nothing is scored, so each report is handled once
    // and none is left for later.
    for (const KillReport& kill : std::exchange(m_Rooms.Enemies.Kills, {})) {
        if (!kill.Hostile) State.RecordKill(kNeutralKill, 0);
        if (!State.IsScoring() || !kill.Hostile) continue;
        int& count = kill.Alert == AlertLevel::Unaware   ? State.Tally.KillsBlue
                     : kill.Alert == AlertLevel::Alerted ? State.Tally.KillsYellow
                                                         : State.Tally.KillsRed;
        ++count;
        // Comes on top of the colour: an unaware enemy whose pilot is killed adds one to KillsBlue
        // and one to PilotKills.
        State.Tally.PilotKills += kill.PilotKilled;
    }
    for (const ScoredKill& kill : std::exchange(m_Rooms.Units.Kills, {})) State.RecordKill(kill.Name, kill.Points);
    // Assigned, not added, because Lost is itself a running count that StartMission sets to 0.
    if (State.IsScoring()) State.Tally.WingmenLost = m_Rooms.Wingmen.Lost;
}

MissionFrame MissionRun::MakeFrame(float dt) const {
    // Sums up the hostile side for this moment; neutral mechs don't count. Of four hostile mechs
    // with one out of action, the total is 4 and the living are 3. Detected starts out false in
    // each frame, so it says nothing about earlier ones.
    MissionFrame frame{.Dt = dt, .PlayerDestroyed = m_Rooms.You.Mech.Health.IsDestroyed()};
    for (const EnemyMech* mech : m_Rooms.Enemies.Mechs()) {
        if (!m_Rooms.Sides.IsHostileToPlayer(mech->Pilot.Faction)) continue;
        ++frame.EnemiesTotal;
        if (!mech->CanFight()) continue;
        ++frame.EnemiesAlive;
        // Who fights somebody else hasn't noticed us.
        const int foe = mech->Pilot.Foe.Id;
        const bool isOurs = foe == kPlayerId || IsWingmanId(foe);
        frame.Detected = frame.Detected || (isOurs && AlertOf(mech->Pilot) != AlertLevel::Unaware);
    }
    for (const auto& unit : m_Rooms.Units.Manager.Units)
        frame.Detected =
            frame.Detected || (!unit->Destroyed && (unit->TargetId == kPlayerId || IsWingmanId(unit->TargetId)));
    return frame;
}
