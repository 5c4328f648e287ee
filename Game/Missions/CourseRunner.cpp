/*
 * Drives a timed course as a state machine, from waiting through running and the gaps between
 * stations to a ranked finish. HandleEvents is the step that moves it: it starts a station on its
 * start gate, feeds the clock and the objective tracker, and hands over to FinishStation, which
 * turns the counts into a StationResult. FinishCourse then adds those results up for total and
 * rank. RecordHit and KnockedProp come in from outside between steps and change the counts and the
 * clock that the next step judges. StationIndex and ExpectedGate tie it together: the next station
 * is StationIndex + 1, and the trigger system is told each newly expected gate.
 */
#include "Missions/CourseRunner.h"

#include "Core/NameTable.h"
#include "Mech/GameLog.h"
#include "Missions/MissionText.h"

#include <cmath>

namespace {

// Indexed by the value of CourseRunnerState, so the order and number of entries must follow that
// enum.
constexpr std::array<std::string_view, 5> kStateNames{"idle", "waiting", "running", "between stations", "finished"};

// Gives -1 when no gate has that name. HasPassed never matches -1, and Expect takes it for "no
// gate".
int GateNumber(std::string_view name, const TriggerSystem& triggers) {
    const int zone = triggers.Find(name, TriggerKind::Gate);
    return zone >= 0 ? triggers.Zones()[zone].GateNumber : -1;
}

/// The next gate on the way from one gate to the station's end.
int GateOnTheWay(int from, int end, const TriggerSystem& triggers) {
    // Without an end gate, end is -1 and comes straight back. With end 4, from 1 and a following
    // gate 2, the answer is 2; from 2, if 4 follows, it is 4, the end itself.
    if (from < 0 || from >= end) return end;
    const int next = triggers.GateAfter(from);
    return next >= 0 && next < end ? next : end;
}

/// Whether this step passed the gate. Gates out of order don't count: they would let one skip the way between.
bool HasPassed(std::span<const TriggerEvent> events, int gate) {
    return gate >= 0 && std::ranges::any_of(events, [&](const TriggerEvent& event) {
               return event.Kind == TriggerEvent::Type::GatePassed && event.Gate == gate;
           });
}

} // namespace

// A skipped station has neither of the other flags set, and a result without flags counts as done.
std::string_view StationResult::Outcome() const {
    return Skipped ? "skipped" : TimedOut ? "timed out" : Failed ? "failed" : "done";
}

const CourseStation* CourseRunner::CurrentStation() const {
    return StationIndex >= 0 && StationIndex < StationCount() ? &Course.Stations[StationIndex] : nullptr;
}

// Keeps the runner's own ExpectedGate and the trigger system's next gate the same; setting one
// alone would let them drift apart.
void CourseRunner::Expect(int gate, TriggerSystem& triggers) {
    ExpectedGate = gate;
    triggers.SetNextGate(gate);
}

void CourseRunner::Load(const ::Course& course, TriggerSystem& triggers) {
    // The reset below wipes every field, and this one belongs to the owner, so it is carried
    // across. The course passed in must not be the runner's own Course, which the reset empties
    // before the copy.
    const bool withWingmen = WithWingmen;
    *this = {};
    WithWingmen = withWingmen;
    Course = course;
    State = CourseRunnerState::Waiting;

    for (const TriggerZone& zone : Course.Triggers) {
        // A zone that the map's script already placed under this name wins over the course's own.
        const int known = triggers.Find(zone.Name);
        if (known < 0 || !triggers.Zones()[known].FromScript) triggers.Add(zone);
    }
    triggers.Reset();
    // Looked up only after the course's zones are in, as the start gate may be one of them.
    if (!Course.Stations.empty()) Expect(GateNumber(Course.Stations[0].StartGate, triggers), triggers);
    LogGame("Course: {} ({} stations, par {}, {} triggers of its own){}", Course.Name, StationCount(),
            FormatClock(Course.TotalPar()), Course.Triggers.size(), Course.Title.empty() ? "" : ": " + Course.Title);
}

void CourseRunner::StartFromStation(int station, TriggerSystem& triggers) {
    // Station 0 is refused too, as there would be nothing to skip.
    if (State != CourseRunnerState::Waiting || station < 1 || station >= StationCount()) return;
    for (int i = 0; i < station; ++i)
        m_Results.push_back({.Name = Course.Stations[i].Name, .Par = Course.Stations[i].Par, .Skipped = true});
    // HandleEvents starts StationIndex + 1, so the index stands one before the wanted station. For
    // station 2, results 0 and 1 are entered as skipped, the index becomes 1, and the gate of
    // station 2 is awaited. Skipped results are not done, so a course that demands all stations
    // can't be passed this way.
    StationIndex = station - 1;
    State = CourseRunnerState::BetweenStations;
    Expect(GateNumber(Course.Stations[station].StartGate, triggers), triggers);
    LogGame("Course: {} from station {}/{} '{}' ({} skipped: the run can't pass)", Course.Name, station + 1,
            StationCount(), Course.Stations[station].Name, station);
}

// ---- One station ---------------------------------------------------------------------------------------------------

void CourseRunner::StartStation(int index, TriggerSystem& triggers, UnitSpawner& spawner) {
    CourseStation& station = Course.Stations[index];
    StationIndex = index;
    State = CourseRunnerState::Running;
    StationClock = PenaltyTime = 0;
    Hits = Sections = PropsKnocked = 0;

    // The par shrinks only where there are opponents for the wingmen to help with. A factor of
    // 0.75 turns a par of 90 into 68 (67.5 rounded). It overwrites the par in the runner's copy,
    // which is sound because a station starts once per Load.
    ParScaled = WithWingmen && !station.Spawns.empty() && Course.WingmenParFactor < 1;
    if (ParScaled) {
        station.Par = std::round(Course.WingmenParFactor * station.Par);
        LogGame("Course: station {} '{}' with wingmen: par x{:.2f} = {}", index + 1, station.Name,
                Course.WingmenParFactor, FormatClock(station.Par));
    }
    Tracker.Start(station.Objectives, triggers);
    SpawnGroups(station, triggers, spawner);

    // The repair offer of the previous station ends here.
    RepairZone = -1;
    // The start gate lies behind the player now, so the first gate after it is expected, or the
    // end gate if none lies between.
    Expect(GateOnTheWay(GateNumber(station.StartGate, triggers), GateNumber(station.EndGate, triggers), triggers),
           triggers);
    Events.push_back({CourseEvent::Type::StationStarted, index});
    LogGame("Course: station {}/{} '{}' started (par {}, limit {}, {} objectives)", index + 1, StationCount(),
            station.Name, FormatClock(station.Par), station.TimeLimit > 0 ? FormatClock(station.TimeLimit) : "none",
            station.Objectives.size());
}

void CourseRunner::SpawnGroups(const CourseStation& station, const TriggerSystem& triggers, UnitSpawner& spawner) {
    m_SpawnedGroups.clear();
    for (const CourseSpawnGroup& group : station.Spawns) {
        SpawnRequest request{.Kind = group.Kind,
                             .Name = group.Name,
                             .Class = group.Class,
                             .Loadout = group.Loadout,
                             .Faction = group.Faction,
                             .Count = group.Count,
                             .Marker = group.Marker};
        // The marker is optional: without one the group is still requested, just with no place
        // filled in.
        if (const int marker = triggers.Find(group.Marker, TriggerKind::Marker); marker >= 0) {
            request.HasPlace = true;
            request.Position = triggers.Zones()[marker].Position;
            request.Yaw = triggers.Zones()[marker].Yaw;
        }
        const int spawned = spawner.SpawnGroup(request);
        // Groups that share a name add up: 3 and then 2 units make 5, which FinishStation compares
        // with the living under that name. A group that didn't come gets no entry, so it yields no
        // kills.
        if (spawned > 0) m_SpawnedGroups[group.Name] += spawned;
        LogGame("Course: station {} '{}': spawn group '{}' ({} x {}{}): {}", StationIndex + 1, station.Name, group.Name,
                group.Count, group.Kind, group.Marker.empty() ? "" : fmt::format(" at marker '{}'", group.Marker),
                spawned > 0 ? fmt::format("{} spawned", spawned) : "not spawned");
    }
}

void CourseRunner::HandleEvents(const CourseFrame& frame, TriggerSystem& triggers, UnitSpawner& spawner) {
    // Cleared before any early return, so the events of one step are never seen twice.
    Events.clear();
    // A negative step counts as zero; the clock never runs backwards.
    const float seconds = std::max(frame.Seconds, 0.0f);
    if (State == CourseRunnerState::Waiting || State == CourseRunnerState::BetweenStations) {
        const int next = StationIndex + 1;
        if (next >= StationCount()) return;
        const std::string& gate = Course.Stations[next].StartGate;
        // A station without a start gate begins at once. After a start the code runs on, so the
        // starting step already counts towards the station's time.
        if (!gate.empty() && !HasPassed(frame.Triggers, GateNumber(gate, triggers))) return;
        StartStation(next, triggers, spawner);
    }
    if (State != CourseRunnerState::Running) return;

    StationClock += seconds;
    std::vector<CourseTarget> targets;
    spawner.AppendTargets(targets);
    // Updated before IsFinished, so an objective met in the same step as the end gate still
    // counts.
    Tracker.Update({seconds, frame.Player, frame.PlayerAlive, targets, frame.ProvokedFactions}, triggers);

    const CourseStation& station = Course.Stations[StationIndex];
    const bool done = IsFinished(frame, triggers);
    // With a time limit only the clock ends an unfinished station, even if its objectives are
    // lost; without one, lost objectives do. Finishing in the very step in which time runs out
    // still counts as done.
    const bool isOver = station.TimeLimit > 0 ? StationClock >= station.TimeLimit : Tracker.IsLost();
    if (!done && !isOver) return;

    // The gate that ends a station opens the next one when that one starts there, and without gates one follows the
    // other. After a time-out he may stand there, too.
    const std::string endGate = station.EndGate;
    FinishStation(done, triggers, spawner);
    // After the last station the state is Finished, and there is no StationIndex + 1 to look at
    // below.
    if (State != CourseRunnerState::BetweenStations) return;
    if (done && Engine::EqualsIgnoringCase(Course.Stations[StationIndex + 1].StartGate, endGate))
        StartStation(StationIndex + 1, triggers, spawner);
    else
        triggers.EnterAgain(ExpectedGate);
}

bool CourseRunner::IsFinished(const CourseFrame& frame, TriggerSystem& triggers) {
    const CourseStation& station = Course.Stations[StationIndex];
    if (station.EndGate.empty()) return Tracker.AllDone();

    const int end = GateNumber(station.EndGate, triggers);
    // Each match moves ExpectedGate on, so two gates passed in one step both count if their events
    // come in order. The end gate is left to the check below, which also needs the objectives.
    for (const TriggerEvent& event : frame.Triggers)
        if (event.Kind == TriggerEvent::Type::GatePassed && event.Gate == ExpectedGate && event.Gate != end)
            Expect(GateOnTheWay(event.Gate, end, triggers), triggers);
    if (!HasPassed(frame.Triggers, end)) return false;
    if (Tracker.AllDone()) return true;

    // The end gate stays the expected one, so the player can finish the objectives and come back
    // through it.
    Expect(end, triggers);
    Events.push_back({CourseEvent::Type::EndGateRefused, StationIndex});
    LogGame("Course: end gate '{}' passed with objectives left: finish them first", station.EndGate);
    return false;
}

void CourseRunner::FinishStation(bool done, TriggerSystem& triggers, UnitSpawner& spawner) {
    const CourseStation& station = Course.Stations[StationIndex];
    // Settles the open objectives before they are counted into the result.
    if (!done) Tracker.FailOpen();

    StationResult result{.Name = station.Name,
                         .Time = StationClock,
                         .Par = station.Par,
                         .TimedOut = !done && station.TimeLimit > 0,
                         .Failed = !done && !(station.TimeLimit > 0),
                         .ObjectivesDone = Tracker.DoneCount(),
                         .ObjectivesTotal = static_cast<int>(Tracker.States().size()),
                         .Hits = Hits,
                         .Sections = Sections,
                         .PropsKnocked = PropsKnocked,
                         .PenaltyTime = PenaltyTime,
                         .WithWingmen = ParScaled};
    // Whoever destroyed them, units no longer alive count as kills: 4 spawned and 1 alive make 3.
    // This must come before ClearGroups, which removes the units and the counts.
    for (const auto& [group, spawned] : m_SpawnedGroups)
        result.Kills += std::max(spawned - spawner.CountAlive(group), 0);

    float points = static_cast<float>(result.Kills) * station.PointsPerKill +
                   static_cast<float>(result.ObjectivesDone) * station.PointsPerObjective +
                   static_cast<float>(Hits) * station.PointsPerHit +
                   static_cast<float>(Sections) * station.PointsPerSection;
    if (done) {
        points += station.PointsForFinish;
        // With par 90, a clock of 80 and 5 points a second, this adds 50. Over par it adds nothing
        // rather than taking points away, and penalties eat into the bonus because they are on the
        // clock.
        if (station.Par > 0) points += std::max(station.Par - StationClock, 0.0f) * station.PointsPerSecondUnderPar;
    }
    result.Points = RoundPoints(points);

    CourseTime += StationClock;
    ClearGroups(spawner);
    RepairZone = triggers.Find(station.RepairStation, TriggerKind::RepairStation);
    Events.push_back({CourseEvent::Type::StationFinished, StationIndex});
    LogGame("Course: station {}/{} '{}' {} after {} (par {}): {} of {} objectives, {} kills, {} hits, {} penalties, "
            "{} points",
            StationIndex + 1, StationCount(), station.Name, result.Outcome(), FormatClock(StationClock),
            FormatClock(station.Par), result.ObjectivesDone, result.ObjectivesTotal, result.Kills, Hits, PropsKnocked,
            result.Points);
    m_Results.push_back(std::move(result));

    if (StationIndex + 1 < StationCount()) {
        State = CourseRunnerState::BetweenStations;
        Expect(GateNumber(Course.Stations[StationIndex + 1].StartGate, triggers), triggers);
    } else {
        FinishCourse();
        Expect(-1, triggers);
    }
}

void CourseRunner::FinishCourse() {
    State = CourseRunnerState::Finished;
    // Summed in 64 bits, so that large station scores can't overflow before the total is clamped
    // to an int.
    std::int64_t total = 0;
    for (const StationResult& result : m_Results) total += result.Points;
    TotalPoints = Engine::SaturateToInt(static_cast<double>(total));
    RankIndex = CourseRankIndex(TotalPoints, Course.RankThresholds);
    const bool allDone = std::ranges::all_of(m_Results, &StationResult::IsDone);
    // A lower index is a better rank: index 2 passes where PassRank is 3, index 4 doesn't.
    Passed = RankIndex <= Course.PassRank && (allDone || !Course.PassAllStations);

    Events.push_back({CourseEvent::Type::CourseFinished, -1});
    LogGame("Course: {} finished in {} (par {}): {} points, rank {}, {}", Course.Name, FormatClock(CourseTime),
            FormatClock(Course.TotalPar()), TotalPoints, RankLetter(RankIndex), Passed ? "passed" : "failed");
}

// ---- What others tell it -------------------------------------------------------------------------------------------

bool CourseRunner::RecordHit(bool sectionDestroyed) {
    const CourseStation* station = CurrentStation();
    // The state is tested first because CurrentStation is null before the first station; while
    // running it is not.
    if (State != CourseRunnerState::Running || !(station->PointsPerHit > 0 || station->PointsPerSection > 0))
        return false;
    ++Hits;
    // The destroying hit counts twice, as a hit and as a section: at 2 and 10 points it brings 12.
    Sections += sectionDestroyed;
    return true;
}

bool CourseRunner::KnockedProp() {
    const CourseStation* station = CurrentStation();
    if (State != CourseRunnerState::Running || !(station->PenaltySeconds > 0)) return false;
    ++PropsKnocked;
    PenaltyTime += station->PenaltySeconds;
    // The penalty goes on the clock itself, so it costs par bonus and can use up the time limit:
    // at 57 of 60 seconds a penalty of 5 gives 62, and the next step ends the station unless it is
    // done by then. PenaltyTime only keeps the share for the result.
    StationClock += station->PenaltySeconds;
    LogGame("Course: {} knocked over: +{:.0f} s ({} so far)", station->PenaltyProp, station->PenaltySeconds,
            PropsKnocked);
    return true;
}

// Results and clocks stay readable until the next Load. In Idle, HandleEvents does no more than
// clear its events.
void CourseRunner::Abandon(UnitSpawner& spawner) {
    ClearGroups(spawner);
    if (State != CourseRunnerState::Idle)
        LogGame("Course: {} abandoned ({})", Course.Name, kStateNames[static_cast<std::size_t>(State)]);
    State = CourseRunnerState::Idle;
}

void CourseRunner::ClearGroups(UnitSpawner& spawner) {
    for (const auto& [group, spawned] : m_SpawnedGroups) spawner.ClearGroup(group);
    m_SpawnedGroups.clear();
}
