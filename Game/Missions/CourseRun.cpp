/*
 * Runs a course on the current map. StartCourse loads the scene's triggers, finds and checks the
 * course file, and gives it to the Runner; UpdateCourse then feeds trigger events and the state of
 * the player into the Runner in each step, and acts on the course events that come back. The
 * Runner keeps the score and the state of the stations, while the code here does what reaches the
 * world: messages, props, faction relations, repairs and records. Triggers are updated before the
 * Runner, because it works on their events of the same step.
 */
#include "Missions/CourseRun.h"

#include "AI/Opponents.h"
#include "AI/Sides.h"
#include "AI/Wingmen.h"
#include "Controls/GameOptions.h"
#include "Core/Files.h"
#include "Core/NameTable.h"
#include "Mech/GameLog.h"
#include "Missions/CourseTexts.h"
#include "Missions/MissionText.h"
#include "Player/Player.h"
#include "Settings/SettingsFile.h"
#include "Units/UnitManager.h"

namespace {

constexpr float kRunUp = 45; // metres before a station's first gate
// Measured over the ground from where the prop stood when the station began.
constexpr float kKnockedMeters = 1.5f;
constexpr float kBurnPause = 0.3f; // seconds between two burns of a beam

std::string_view TeamWord(int team) {
    return team == TriggerTeam::Player ? "player" : team == TriggerTeam::Wingmen ? "wingmen" : "enemies";
}

} // namespace

// ---- The start -----------------------------------------------------------------------------------------------------

std::optional<Course> CourseRun::FindCourse() const {
    const std::string map = m_Rooms.Field.MapStem();
    // The option comes first, then the name built in for the challenge map, and only then a file
    // that goes with the scene.
    std::string name = m_Rooms.Options.Course;
    if (name.empty() && Engine::EqualsIgnoringCase(map, "ChallengeCourse")) name = "challenge";
    const std::filesystem::path path = name.empty() ? CourseFileForScene(m_Rooms.Field.World.Path) : CoursePath(name);
    // Only a course known by name is worth a warning; a map that simply has no course stays quiet.
    if (path.empty()) {
        if (!name.empty()) WarnGame("--course: no Assets/{}/{}{}", "Courses", name, ".course.json");
        return std::nullopt;
    }

    std::string error;
    auto course = LoadCourse(path, &error);
    if (!course) {
        WarnGame("Course: {} {}", Engine::ToUtf8(path), error);
        return std::nullopt;
    }
    // A course for another map gets a warning but isn't refused for that alone. The check against
    // the triggers below decides whether it can run here.
    if (!course->Map.empty() && !Engine::EqualsIgnoringCase(course->Map, map))
        WarnGame("Course: {} is written for {}, running on {}", course->Name, course->Map, map);
    // Compares the course with the zones already in Triggers, so StartCourse has to load them from
    // the scene before it calls this.
    const std::vector<std::string> problems = ValidateCourse(*course, Triggers);
    for (const std::string& problem : problems) WarnGame("Course: {}: {}", course->Name, problem);
    if (problems.empty()) return course;
    WarnGame("Course: {} not started: {} problems", course->Name, problems.size());
    return std::nullopt;
}

void CourseRun::LoadRecords() {
    // Loads once, and not at all in runs that leave the saved settings alone or make a handling
    // report. FinishCourse saves under the same two conditions; if they came apart, a run could
    // overwrite the file with records it never loaded.
    if (m_RecordsLoaded || !Engine::UsesSavedSettings() || m_Rooms.Options.HandlingReport) return;
    Records.Load(CourseRecordsPath());
    m_RecordsLoaded = true;
}

/// Opponents that drive need to know the map. Finding its ways takes longer than a frame, so it isn't left to the gate
/// that brings them.
void CourseRun::PrepareWays(const Course& course) {
    const auto drives = [](const CourseSpawnGroup& group) {
        return Engine::EqualsIgnoringCase(group.Kind, "enemy-mech") || Engine::EqualsIgnoringCase(group.Kind, "tank");
    };
    // One such group in any station is enough, even if it comes only at the end of the course.
    if (std::ranges::any_of(course.Stations,
                            [&](const CourseStation& station) { return std::ranges::any_of(station.Spawns, drives); }))
        m_Rooms.Field.BuildMechNavmesh();
}

void CourseRun::StartCourse(Feedback& out) {
    // Everything from the previous course goes before the new one is looked for, so a map without
    // a course doesn't keep the old state.
    Abandon();
    Runner = {};
    JustFinished = false;
    m_Props.clear();
    Triggers.Clear();
    Triggers.LoadFromScene(m_Rooms.Field.World.Scene);
    const std::optional<Course> course = FindCourse();
    // The zones stay loaded here, and UpdateCourse goes on reporting gates and repair stations
    // without a course.
    if (!course) return;

    LoadRecords();
    // Has to come before PlaceAtStation, which asks the Runner for the number of stations and
    // jumps ahead in it.
    Runner.Load(*course, Triggers);
    PlaceAtStation(false);
    PrepareWays(*course);
    out.ShowStatus(fmt::format("Course: {} ({} stations, par {}). {}", course->Label(), course->Stations.size(),
                               FormatClock(course->TotalPar()), BestLine()));
}

std::string CourseRun::BestLine() const {
    // Looks the record up by the name of the course in the Runner, so the course has to be loaded
    // first.
    return FormatCourseBest(Records.Find(Runner.Course.Name));
}

void CourseRun::PlaceAtStation(bool toSpawnOtherwise) {
    // Counts from 1, as the player types it. Below 2 it means the normal start, and a number past
    // the last station is reported and then treated the same way.
    const int number = m_Rooms.Options.Station;
    const GameWorld& world = m_Rooms.Field.World;
    PlayerMech& mech = m_Rooms.You.Mech;
    if (number < 2 || number > Runner.StationCount()) {
        if (number > Runner.StationCount())
            WarnGame("--station={}: the course has {} stations", number, Runner.StationCount());
        if (toSpawnOtherwise) mech.PlaceAtSpawn(m_Rooms.Field.World);
        return;
    }

    // The Runner counts from 0, so --station=3 starts index 2.
    Runner.StartFromStation(number - 1, Triggers);
    const CourseStation& station = Runner.Course.Stations[static_cast<std::size_t>(number) - 1];
    const int zone = Triggers.Find(station.StartGate, TriggerKind::Gate);
    // Without a start gate to aim for he stays where he is, though the Runner has already moved on
    // to the station.
    if (zone < 0) return;
    const TriggerZone& gate = Triggers.Zones()[static_cast<std::size_t>(zone)];
    // The way into the gate is taken from the gate before it. The first gate has none, and then
    // the map's spawn point serves.
    const int before = gate.GateNumber >= 2 ? Triggers.FindGate(gate.GateNumber - 1) : -1;
    const DirectX::XMFLOAT3& from =
        before >= 0 ? Triggers.Zones()[static_cast<std::size_t>(before)].Position : world.Spawn;
    const GroundVector way{gate.Position.x - from.x, gate.Position.z - from.z};
    // Scales the way to the length of the run-up. From a gate at the origin to one at x 100, the
    // factor is 0.45 and he starts at x 55, facing 90 degrees. The lower limit prevents a division
    // by zero when both points coincide.
    const GroundVector back = way * (kRunUp / std::max(way.Length(), 0.01f));
    const DirectX::XMFLOAT3 start{gate.Position.x - back.X, 0, gate.Position.z - back.Z};
    mech.PlaceAt(start, std::atan2(way.X, way.Z) * kDegreesPerRadian);
    m_Rooms.Wingmen.Dismiss(m_Rooms.Field); // they form up beside him again
    LogGame("Course: --station={}: you start {:.0f} m before gate {} at ({:.0f}, {:.0f})", number, kRunUp, gate.Label,
            start.x, start.z);
}

// ---- A step --------------------------------------------------------------------------------------------------------

std::vector<TriggerUnit> CourseRun::ListUnits() const {
    std::vector<TriggerUnit> units;
    for (const Fighter& fighter : m_Rooms.Field.Fighters()) {
        // Wrecks and ground units trigger nothing, so they are left out here.
        if (fighter.IsDestroyed() || fighter.Kind == FighterKind::Unit) continue;
        // The player and the wingmen count for the player's present faction, whatever their own
        // entry says; the others keep theirs.
        const bool isPlayer = fighter.Kind == FighterKind::Player, isWingman = fighter.Kind == FighterKind::Wingman;
        units.push_back({fighter.Id,
                         isPlayer    ? TriggerTeam::Player
                         : isWingman ? TriggerTeam::Wingmen
                                     : TriggerTeam::Enemies,
                         fighter.Position(), isPlayer || isWingman ? m_Rooms.Sides.Current.Player : fighter.Faction});
    }
    return units;
}

void CourseRun::UpdateCourse(const GameStep& step, bool inMission) {
    // True only during the step in which the course ended: FinishCourse sets it further down in
    // this call.
    JustFinished = false;
    m_Mechs.InMission = inMission;
    // Zones are followed even without a course, so that repair stations work on any map that has
    // them.
    if (Triggers.Zones().empty() && !IsActive()) return;
    Triggers.Update(step.Dt, ListUnits());
    for (const TriggerEvent& event : Triggers.Events()) TellOf(event, step.Out);
    if (!IsActive()) return;

    const std::vector<std::unique_ptr<WingmanSquad::Member>>& wingmen = m_Rooms.Wingmen.Squad.Members;
    // Asked anew in each step, since wingmen can fall or join during the course.
    Runner.WithWingmen = std::ranges::any_of(wingmen, [](const auto& member) { return member->Mech.CanFight(); });
    // Comes before HandleEvents, which may end the station, so that a prop knocked in the last
    // step still counts against it.
    CheckKnockedProps(step.Out);
    const std::vector<std::string> provoked = m_Rooms.Sides.Standings.GrudgesAgainst(m_Rooms.Sides.Current.Player);
    Runner.HandleEvents({.Seconds = step.Dt,
                         .Player = m_Rooms.You.Mech.Controller.State().Position,
                         .PlayerAlive = !m_Rooms.You.Mech.Health.IsDestroyed(),
                         .Triggers = Triggers.Events(),
                         .ProvokedFactions = provoked},
                        Triggers, m_Spawner);
    // The Runner only lists what happened; the world is changed here, after it is done.
    for (const CourseEvent& event : Runner.Events) ActOn(event, step.Out);
}

void CourseRun::TellOf(const TriggerEvent& event, Feedback& out) {
    using enum TriggerEvent::Type;
    // The event carries an index into the zones, valid as long as they aren't loaded anew.
    const TriggerZone& zone = Triggers.Zones()[static_cast<std::size_t>(event.Zone)];
    switch (event.Kind) {
    case GatePassed:
        // The triggers have already moved on, so NextGate is the one after the gate just passed,
        // and negative after the last.
        out.ShowStatus(Triggers.NextGate() >= 0
                           ? fmt::format("Gate {} passed: gate {} next", event.Gate, Triggers.NextGate())
                           : fmt::format("Gate {} passed: the last", event.Gate));
        break;
    case GateOutOfOrder:
        out.ShowStatus(fmt::format("Gate {} out of order: gate {} is next", event.Gate, Triggers.NextGate()));
        break;
    case RepairStarted:
        out.ShowStatus(fmt::format("Repair station {}: hold still {:.0f} s", zone.Label, kRepairSeconds));
        break;
    case RepairDone:
        // The only trigger event that changes something here; the others are just told.
        RepairAtStation(event.Zone, out);
        break;
    case RepairCancelled:
        out.ShowStatus(fmt::format("Repair at {} cancelled: you left the station", zone.Label));
        break;
    case Enter:
    // Coming and going goes to the log only and isn't shown to the player.
    case Leave:
        LogGame("Trigger: {} '{}' {} by {} {}", TriggerKindName(zone.Kind), zone.Label,
                event.Kind == Enter ? "enter" : "leave", TeamWord(event.Team), event.Unit);
        break;
    }
}

void CourseRun::ActOn(const CourseEvent& event, Feedback& out) {
    switch (event.Kind) {
    case CourseEvent::Type::StationStarted:
        StartStation(event.Station, out);
        break;
    case CourseEvent::Type::StationFinished: {
        // The Runner has already added the result of this station, so it is the last in the list.
        const StationResult& result = Runner.Results().back();
        out.ShowStatus(fmt::format("Station {} {}: {} ({} of {} objectives, {} pts)", event.Station + 1,
                                   result.Outcome(), FormatClock(result.Time), result.ObjectivesDone,
                                   result.ObjectivesTotal, result.Points));
        break;
    }
    case CourseEvent::Type::EndGateRefused:
        out.ShowStatus("Finish the station's objectives before its end gate");
        break;
    case CourseEvent::Type::CourseFinished:
        FinishCourse(out);
        break;
    }
}

void CourseRun::StartStation(int index, Feedback& out) {
    const CourseStation& station = Runner.Course.Stations[static_cast<std::size_t>(index)];
    const Engine::Scene& scene = m_Rooms.Field.World.Scene;
    // Built anew for each station, which also forgets which props were knocked in the one before.
    m_Props.clear();
    if (!station.PenaltyProp.empty()) {
        scene.Walk(scene.FirstRoot(), [&](Engine::Entity entity) {
            const std::string_view name = scene.Get(entity).Name;
            // Compares the beginning of the name without regard to case, so "Cone" takes in "cone"
            // and "Cone_07" alike.
            if (!Engine::EqualsIgnoringCase(name.substr(0, station.PenaltyProp.size()), station.PenaltyProp)) return;
            // Row 3 of the world matrix is the position. It is taken now, so a prop that was
            // pushed earlier is measured from where it lies at the start of this station.
            const DirectX::XMFLOAT4X4& place = scene.GetWorldMatrix(entity);
            m_Props.push_back({entity, {place(3, 0), place(3, 1), place(3, 2)}});
        });
        LogGame("Course: {} {}s to keep standing (+{:.0f} s each knocked)", m_Props.size(), station.PenaltyProp,
                station.PenaltySeconds);
    }
    ApplyStationRelations(station);
    out.ShowStatus(fmt::format("Station {}/{}: {} (par {}{})", index + 1, Runner.StationCount(), station.Name,
                               FormatClock(station.Par),
                               station.TimeLimit > 0 ? ", limit " + FormatClock(station.TimeLimit) : ""));
}

void CourseRun::ApplyStationRelations(const CourseStation& station) {
    Sides& sides = m_Rooms.Sides;
    for (const CourseRelation& row : station.Relations) {
        const auto relation = ParseRelationName(row.Relation);
        // A row with an unknown relation or an empty side is passed over without a word.
        if (!relation || row.A.empty() || row.B.empty()) continue;
        // Compared after the lookup, because two spellings in the file can stand for the same
        // faction.
        const std::string a = sides.Book.NameOf(row.A), b = sides.Book.NameOf(row.B);
        if (a == b) {
            WarnGame("Course: station '{}': {} can't be {} to itself", station.Name, row.A, RelationName(*relation));
            continue;
        }
        sides.Standings.SetRelation(a, b, *relation);
        LogGame("Course: station '{}' sets {} and {} {}", station.Name, row.A, row.B, RelationName(*relation));
    }
    // The relations in use are a separate result of the standings, so they are fetched again once
    // all rows are entered.
    sides.Relations = sides.Standings.Relations();
}

void CourseRun::CheckKnockedProps(Feedback& out) {
    if (Runner.State != CourseRunnerState::Running) return;
    const Engine::Scene& scene = m_Rooms.Field.World.Scene;
    for (Prop& prop : m_Props) {
        // A knocked prop counts once, and one whose entity is gone isn't counted at all.
        if (prop.Knocked || !scene.IsValid(prop.Entity)) continue;
        const DirectX::XMFLOAT4X4& place = scene.GetWorldMatrix(prop.Entity);
        // Height is left out: a prop that sinks or is lifted straight up hasn't moved, while one
        // pushed 2 m aside has.
        const GroundVector moved{place(3, 0) - prop.Position.x, place(3, 2) - prop.Position.z};
        // The Runner is asked only about props that moved far enough, and it has the last word. If
        // it says no, the prop stays unmarked and is asked about again in the next step.
        if (moved.Length() <= kKnockedMeters || !Runner.KnockedProp()) continue;
        prop.Knocked = true;
        const CourseStation& station = *Runner.CurrentStation();
        out.ShowStatus(fmt::format("{} knocked over: +{:.0f} s", station.PenaltyProp, station.PenaltySeconds));
    }
}

void CourseRun::RepairAtStation(int zone, Feedback& out) {
    PlayerMech& mech = m_Rooms.You.Mech;
    RepairMech(mech.Class(), mech.Health, mech.Heat, mech.Weapons);
    ++mech.Placements; // its cameras are whole again too
    m_Rooms.You.Hits = {};
    // The wingmen are repaired along with the player, wherever they stand; the number is only for
    // the message.
    const int wingmen = m_Rooms.Wingmen.Squad.Repair();
    out.ShowStatus(fmt::format("Repaired at {}: armor, structure, heat, coolant and magazines{}",
                               Triggers.Zones()[static_cast<std::size_t>(zone)].Label,
                               wingmen > 0 ? fmt::format(" (and {} wingmen)", wingmen) : ""));
}

void CourseRun::CountHits(const GameStep& step) {
    m_BeamClock += step.Dt;
    for (const StruckTarget& hit : step.Out.Struck) {
        // A beam strikes in many small shares, and those less than 0.3 s apart make one hit.
        // Shares at 0, 0.1 and 0.2 s after a pause count once; the next at 0.6 s counts anew.
        const bool goesOn = hit.IsShare && m_BeamClock < kBurnPause;
        // Reset only after the test above. Several shares in the same step then see a clock of 0
        // and belong together.
        if (hit.IsShare) m_BeamClock = 0;
        // A destroyed section is always recorded, even in the middle of a burn.
        if (!goesOn || hit.SectionDestroyed) Runner.RecordHit(hit.SectionDestroyed);
    }
}

int CourseRun::DestroyTargets(std::span<const std::string> names, Feedback& out) const {
    constexpr float kDamage = 1000000;
    std::vector<CourseTarget> targets;
    m_Spawner.AppendTargets(targets);
    int destroyed = 0;
    for (const CourseTarget& target : targets) {
        // Each living target is struck at most once, even if several names fit it, so the result
        // counts targets and not names.
        if (!target.Alive ||
            std::ranges::none_of(names, [&](const std::string& name) { return UnitMatches(target.Name, name); }))
            continue;
        const Hit hit{.TargetId = target.Id, .Section = MechSection::CenterTorso};
        // Ground units take the hit themselves. Everything else goes through the battlefield, with
        // the player as the attacker.
        if (GroundUnit* unit = m_Rooms.Units.Find(target.Id))
            unit->ApplyHit(hit, kDamage, DamageType::Ballistic);
        else
            m_Rooms.Field.Strike({.Where = hit, .Damage = kDamage, .Attacker = kPlayerId}, out);
        ++destroyed;
    }
    return destroyed;
}

// ---- The end -------------------------------------------------------------------------------------------------------

void CourseRun::FinishCourse(Feedback& out) {
    JustFinished = true;
    for (const std::string& line : CourseDebriefLines(Runner)) LogGame("Debrief: {}", line);
    const std::string& name = Runner.Course.Name;
    // Failed runs are recorded too: they count as plays and can improve points or rank, but not
    // the time. This comes before Save and BestLine, which both need the new result.
    const bool isBest = Records.Record(name, Runner.CourseTime, Runner.TotalPoints, Runner.RankIndex, Runner.Passed);
    // Save is last in the chain, so the file isn't touched when either condition before it fails.
    // The records in memory are up to date all the same.
    const bool saved =
        Engine::UsesSavedSettings() && !m_Rooms.Options.HandlingReport && Records.Save(CourseRecordsPath());
    LogGame("Course: {} recorded ({}{}): {}", name, isBest ? "a new best" : "no new best",
            saved ? "" : ", not saved by this run", BestLine());
    out.ShowStatus(fmt::format("Course {}: {} pts, rank {}{}", Runner.Passed ? "complete" : "failed",
                               Runner.TotalPoints, RankLetter(Runner.RankIndex), isBest ? " (a new best)" : ""));
}
