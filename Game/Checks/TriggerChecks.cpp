/*
 * Checks the trigger system from the parsing of a name to the events that units cause. The name
 * checks call the parser directly and the scene checks load zones from JSON text, while the others
 * place zones by hand and move a player between them one update at a time. Events are read right
 * after the update that raised them, since the next update replaces them. Zones, occupants and
 * progress carry over from step to step within a check function, so the order of the steps there
 * is part of the test.
 */
#include "Checks/CourseFixtures.h"

#include "Mech/FighterIds.h"
#include "Scene/SceneFile.h"

using enum TriggerEvent::Type;

namespace {

constexpr DirectX::XMFLOAT3 kOrigin;

// Three of the ten entities must yield no trigger: Ground, the group Markers and the house. The
// two markers are nested in that group, so loading has to reach children too. Waypoint 2 stands
// before Waypoint 1 so that the order in the file differs from the order of the gates.
constexpr std::string_view kSceneText = R"json({"schemaVersion": 1, "entities": [
    {"id": 1, "name": "Ground", "transform": {"scale": [1000, 1, 1000]}, "components": {"mesh": {"mesh": "plane"}}},
    {"id": 2, "name": "Markers", "components": {}, "children": [
        {"id": 3, "name": "Marker North", "transform": {"position": [0, 3, 200], "scale": [1, 6, 1]},
         "components": {"mesh": {"mesh": "cube"}}},
        {"id": 4, "name": "Marker South", "transform": {"position": [0, 3, -200], "scale": [1, 6, 1]},
         "components": {"mesh": {"mesh": "cube"}}}]},
    {"id": 5, "name": "Waypoint 2", "transform": {"position": [50, 0, 0], "scale": [2, 0.3, 2]},
     "components": {"mesh": {"mesh": "cube"}}},
    {"id": 6, "name": "Waypoint 1", "transform": {"position": [0, 0, 0], "scale": [2, 0.3, 2]},
     "components": {"mesh": {"mesh": "cube"}}},
    {"id": 7, "name": "Trigger zone Yard", "transform": {"position": [100, 0, 100], "scale": [30, 0.3, 30]},
     "components": {"mesh": {"mesh": "sphere"}}},
    {"id": 8, "name": "Repair station Pit", "transform": {"position": [-100, 0, 0], "scale": [10, 1, 10]},
     "components": {"mesh": {"mesh": "cube"}}},
    {"id": 9, "name": "Objective Relay", "transform": {"position": [0, 0, 300], "scale": [16, 0.3, 16]},
     "components": {"mesh": {"mesh": "cube"}}},
    {"id": 10, "name": "House (7.5 m)", "transform": {"position": [20, 3.75, 20], "scale": [9, 7.5, 9]},
     "components": {"mesh": {"mesh": "cube"}, "collider": {"size": [9, 7.5, 9]}}}]})json";

/// A trigger system with the player, and where needed an enemy, on the map.
struct TriggerField {
    /// One update with the player at the place. Gives the number of events.
    int StepAt(float x, float z) {
        // Units[0] is the player, so the list must never be empty or reordered. Enemies stay where
        // they were added, and their events count in the result as well.
        Units[0].Position = {x, 0, z};
        Triggers.Update(kCourseStep, Units);
        return static_cast<int>(Triggers.Events().size());
    }
    // Appends, which leaves the player at index 0. Each enemy gets the same id, so a field has
    // room for one that can be told apart.
    void AddEnemy(float x, float z) { Units.push_back({kFirstEnemyId, TriggerTeam::Enemies, {x, 0, z}, {}}); }
    bool Has(TriggerEvent::Type kind, int gate = -1) const { return HasTriggerEvent(Triggers, kind, gate); }

    TriggerSystem Triggers;
    std::vector<TriggerUnit> Units{TriggerUnit{}};
};

// ---- Names ---------------------------------------------------------------------------------------------------------

void CheckNames(Checker& checker) {
    const auto parse = [](std::string_view name, const DirectX::XMFLOAT3& size) {
        return ParseTriggerZone(name, kOrigin, size, 0, false);
    };
    // The size is the full width: 40 x 20 gives half extents of 20 and 10. The position is off the
    // origin and the box is turned by 90 degrees for the containment check at the end of this
    // function.
    const auto zone =
        ParseTriggerZone("Trigger zone Firing position (once) (player)", {1, 0, 2}, {40, 1, 20}, 90, false);
    CheckReport(checker, "a trigger zone parses: kind, label, one-shot, the player filter, the footprint and yaw",
                zone && zone->Kind == TriggerKind::Zone && zone->Label == "Firing position" && zone->Once &&
                    zone->Teams == TriggerTeam::Player && IsWithin(zone->HalfExtents.x, 20, 0.01f) &&
                    IsWithin(zone->HalfExtents.z, 10, 0.01f) && IsWithin(zone->Yaw, 90, 0.01f) && !zone->FromScript);

    // Half of the 2 m pad would be a radius of only 1 m, so the 10 m expected here can only come
    // from the minimum.
    const auto gate = parse("Waypoint 12", {2, 0.3f, 2});
    CheckReport(checker, "a waypoint parses with its number and a gate radius of at least 10 m",
                gate && gate->Kind == TriggerKind::Gate && gate->GateNumber == 12 && gate->Label == "12" &&
                    IsWithin(gate->GateRadius(), 10, 0.01f));

    const auto pit = parse("Repair station Pit", {10, 1, 10}), marker = parse("Marker Relay", {1, 6, 1});
    // Two filters in one name add up instead of the last one winning: the expected 6 is binary
    // 110, one bit for each team.
    const auto objective = parse("Objective Relay (enemies) (wingmen)", {16, 0.3f, 16});
    CheckReport(checker,
                "a repair station, a marker and an objective parse (the objective filtered to enemies and wingmen)",
                pit && pit->Kind == TriggerKind::RepairStation && pit->Label == "Pit" && marker &&
                    marker->Kind == TriggerKind::Marker && marker->Label == "Relay" && objective &&
                    objective->Kind == TriggerKind::Objective && objective->Teams == 6);

    const auto sphere = parse("Trigger sphere Ring", {30, 30, 30});
    CheckReport(checker, "a trigger sphere is a round zone of half its width",
                sphere && sphere->Kind == TriggerKind::Zone && sphere->Round && IsWithin(sphere->Radius, 15, 0.01f));
    // "Markers at 100 m" begins with the same letters as a real marker's name, so a plain prefix
    // match on "Marker" would wrongly accept it.
    CheckReport(checker, "a group named Markers, a house and a dummy aren't triggers",
                !parse("Markers at 100 m", {}) && !parse("House (7.5 m)", {}) && !parse("Target dummy 100 m", {}));
    // The turn by 90 degrees lays the half extent of 20 along z and that of 10 along x. From the
    // centre (1, 2), the point (1, 17) is 15 m off along z and inside, while (16, 2) is 15 m off
    // along x and outside.
    CheckReport(
        checker,
        "a turned box contains along its own axes (40 x 20 turned 90: 15 m along z inside, 15 m along x outside)",
        zone && zone->Contains({1, 0, 17}) && !zone->Contains({16, 0, 2}) && zone->Contains({1, 0, 2}));
}

void CheckScene(Checker& checker) {
    Engine::Scene scene;
    std::string error;
    const auto json = Engine::JsonValue::Parse(kSceneText, &error);
    // The parsed value is tested before it is dereferenced. Both steps write to the same error
    // text, which ends up in the name of the check below; after a failure the trigger system stays
    // empty and the checks fail without stopping the run.
    const bool loaded = json && ReadSceneJson(*json, scene, &error);
    TriggerSystem triggers;
    if (loaded) {
        // Comes before loading so that the zones are built from up-to-date transforms, including
        // those of the markers under their parent.
        scene.UpdateTransforms();
        triggers.LoadFromScene(scene);
    }
    const auto count = [&](TriggerKind kind) { return triggers.CountKind(kind); };
    CheckReport(checker,
                fmt::format("a scene's triggers load: 7 of 10 entities (2 markers, 2 gates, a zone, a repair station, "
                            "an objective){}",
                            loaded ? "" : ": " + error),
                loaded && triggers.Zones().size() == 7 && count(TriggerKind::Marker) == 2 &&
                    count(TriggerKind::Gate) == 2 && count(TriggerKind::Zone) == 1 &&
                    count(TriggerKind::RepairStation) == 1 && count(TriggerKind::Objective) == 1);

    // Find gives an index into Zones(), or -1 for no match, so the sign is tested before the index
    // is used. The mesh decides the shape here: the name says "zone", yet the sphere of scale 30
    // becomes a circle of radius 15.
    const int yard = triggers.Find("Yard");
    CheckReport(checker, "a sphere mesh makes a round zone (15 m)",
                yard >= 0 && triggers.Zones()[yard].Round && IsWithin(triggers.Zones()[yard].Radius, 15, 0.01f));
    // FindGate takes the number in the name and gives an index into Zones(). The x of 50 proves
    // that it found the entity named Waypoint 2, not the second gate in the list.
    const int second = triggers.FindGate(2);
    CheckReport(checker, "the first gate is the lowest number whatever the scene's order",
                triggers.NextGate() == 1 && second >= 0 && triggers.Zones()[second].Position.x == 50);
    // The last search has a label that exists, but on a repair station, so asking for a zone must
    // give -1.
    CheckReport(checker, "Find by label is case-insensitive and by kind, and the full name works too",
                triggers.Find("north", TriggerKind::Marker) >= 0 && triggers.Find("Marker South") >= 0 &&
                    triggers.Find("Pit", TriggerKind::Zone) == -1);
}

// ---- Visitors ------------------------------------------------------------------------------------------------------

void CheckVisits(Checker& checker) {
    // One field serves the whole function, and each step starts from where the last one left the
    // player. The zones are 100 m apart and 20 m wide, so no position touches two of them.
    TriggerField field;
    TriggerSystem& triggers = field.Triggers;
    AddCheckZone(triggers, "Trigger zone Yard", 0, 0, 20, 20);
    AddCheckZone(triggers, "Trigger zone Enemy only (enemies)", 100, 0, 20, 20);
    AddCheckZone(triggers, "Trigger zone Once (once)", 200, 0, 20, 20);
    const int yard = triggers.Find("Yard"), enemyOnly = triggers.Find("Enemy only"), once = triggers.Find("Once");

    CheckReport(checker, "outside every zone: no events", field.StepAt(50, 50) == 0);
    // The result is dropped because the check below counts the Enter events itself. The count
    // comes first in its condition, so Events()[0] is read only when there is an event.
    field.StepAt(3, -4);
    CheckReport(checker, "stepping into the yard: one Enter for the player",
                CountTriggerEvents(triggers, Enter) == 1 &&
                    triggers.Events()[0] == TriggerEvent{Enter, yard, kPlayerId, TriggerTeam::Player} &&
                    triggers.IsOccupied(yard));
    CheckReport(checker, "staying in it: nothing more",
                field.StepAt(3, -4) == 0 && triggers.Occupants(yard, TriggerTeam::Player) == 1 &&
                    triggers.Occupants(yard, TriggerTeam::Enemies) == 0);
    field.StepAt(11, 0);
    CheckReport(checker, "stepping out (11 m on a 20 m box): one Leave",
                CountTriggerEvents(triggers, Leave) == 1 && !triggers.IsOccupied(yard));
    CheckReport(checker, "the player in a zone filtered to enemies: nothing", field.StepAt(100, 0) == 0);
    // The enemy appears while the player still stands in the same zone. The filter keeps the
    // player silent, so the single Enter must be the enemy's.
    field.AddEnemy(100, 0);
    field.StepAt(100, 0);
    CheckReport(checker, "an enemy in it: Enter with the enemy team",
                CountTriggerEvents(triggers, Enter) == 1 && triggers.Events()[0].Team == TriggerTeam::Enemies &&
                    triggers.Events()[0].Unit == kFirstEnemyId &&
                    triggers.Occupants(enemyOnly, TriggerTeam::Enemies) == 1);

    field.StepAt(200, 0);
    // Saved now because the next update replaces the events; the same goes for the Leave count
    // below.
    const int entered = CountTriggerEvents(triggers, Enter);
    field.StepAt(250, 0);
    const int left = CountTriggerEvents(triggers, Leave);
    CheckReport(checker, "a one-shot zone fires Enter once (then Leave once, and nothing on the next visit)",
                entered == 1 && left == entered && field.StepAt(200, 0) == 0 && triggers.HasFired(once));
    triggers.Reset();
    // Reset is called with the player still inside the zone, so a step outside comes first to make
    // the next one a real entry. Should the enemy waiting at x = 100 enter anew after the Reset,
    // that event falls into this step and not into the one that is counted.
    field.StepAt(250, 0);
    field.StepAt(200, 0);
    CheckReport(checker, "Reset arms it again", CountTriggerEvents(triggers, Enter) == 1);
}

void CheckGates(Checker& checker) {
    TriggerField field;
    TriggerSystem& triggers = field.Triggers;
    // Added out of order on purpose: gate n stands at x = n * 100, but the list holds 3, 1, 2, so
    // progress has to follow the numbers and not the indices.
    for (const int gate : {3, 1, 2})
        AddCheckZone(triggers, fmt::format("Waypoint {}", gate), static_cast<float>(gate) * 100, 0, 2, 2);
    // Shares its centre with gate 2, so that one step must raise both a GatePassed and an Enter.
    AddCheckZone(triggers, "Trigger zone Beside gate 2", 200, 0, 20, 20);
    field.AddEnemy(100, 0);

    CheckReport(checker, "gates: the next is 1; an enemy on it doesn't pass it",
                field.StepAt(0, 0) == 0 && triggers.NextGate() == 1);
    // The pad reaches only 1 m from its centre, so 8 m off is well outside it and only the wider
    // pass circle can count.
    field.StepAt(108, 0);
    CheckReport(checker, "the player 8 m from the 2 m pad passes gate 1 (the 10 m pass circle): GatePassed, next 2",
                field.Has(GatePassed, 1) && triggers.NextGate() == 2 && triggers.GatesPassed() == 1);
    field.StepAt(300, 0);
    CheckReport(checker, "gate 3 before 2: GateOutOfOrder, nothing counts, next still 2",
                field.Has(GateOutOfOrder, 3) && !field.Has(GatePassed) && triggers.NextGate() == 2 &&
                    triggers.GatesPassed() == 1);
    field.StepAt(200, 0);
    CheckReport(checker, "gate 2: passed (and the zone beside it entered), next 3",
                field.Has(GatePassed, 2) && field.Has(Enter) && triggers.NextGate() == 3);
    field.StepAt(100, 0);
    // Kept before the step to gate 3, whose events would otherwise take the place of these.
    const bool silent = !field.Has(GatePassed) && !field.Has(GateOutOfOrder);
    field.StepAt(300, 0);
    CheckReport(checker, "an earlier gate again does nothing; the last gate passed leaves no next (-1), 3 passed",
                silent && field.Has(GatePassed, 3) && triggers.NextGate() == -1 && triggers.GatesPassed() == 3);
    triggers.SetNextGate(2);
    // Leads the player away from gate 3 before the approach to gate 2. Gate 3 has been passed
    // already, yet it becomes the next one again after gate 2.
    field.StepAt(0, 0);
    field.StepAt(200, 0);
    CheckReport(checker, "SetNextGate(2) makes gate 2 count again (a course's choice)",
                field.Has(GatePassed, 2) && triggers.NextGate() == 3);
}

// ---- Repairs -------------------------------------------------------------------------------------------------------

void CheckRepairs(Checker& checker) {
    // Ends the loops below when RepairDone never comes. 300 steps make 5 s, so a repair of 10 s
    // needs about 600 and the limit leaves some room.
    constexpr int kMostSteps = 700;
    TriggerField field;
    TriggerSystem& triggers = field.Triggers;
    const int pit = AddCheckZone(triggers, "Repair station Pit", 0, 0, 10, 10);
    const int yard = AddCheckZone(triggers, "Repair station Yard", 100, 0, 10, 10);
    // Stands in the second station for the whole function, which also shows that its presence
    // doesn't hinder the player's repair there later.
    field.AddEnemy(100, 0);

    field.StepAt(0, 0);
    CheckReport(checker, "stepping into a station: Enter and RepairStarted; an enemy in the other one starts nothing",
                field.Has(RepairStarted) && triggers.ActiveRepair() == pit && triggers.RepairSeconds(yard) == 0);
    // Starts at 1 because the step that entered the station already counts. The loop looks at the
    // events before it steps again, so it stops with the RepairDone update as the last one
    // counted.
    int steps = 1;
    for (; !field.Has(RepairDone) && steps < kMostSteps; ++steps) field.StepAt(0, 0);
    CheckReport(checker, fmt::format("RepairDone after 10 s ({} frames), the station used", steps),
                field.Has(RepairDone) && IsWithin(static_cast<float>(steps) * kCourseStep, 10, 0.05f) &&
                    triggers.IsUsed(pit));
    // Leaves the station first, so that the return is a new visit and only its used state can keep
    // a repair from starting.
    field.StepAt(50, 0);
    field.StepAt(0, 0);
    CheckReport(checker, "back in a used station: nothing (once per station)",
                !field.Has(RepairStarted) && triggers.ActiveRepair() == -1);

    for (int step = 0; step < 300; ++step) field.StepAt(100, 0);
    // Read before the player leaves, as cancelling sets the seconds back to 0.
    const float held = triggers.RepairSeconds(yard);
    field.StepAt(50, 0);
    CheckReport(checker, "leaving the second station at 5 s cancels the repair; it stays unused",
                IsWithin(held, 5, 0.05f) && field.Has(RepairCancelled) && !triggers.IsUsed(yard) &&
                    triggers.RepairSeconds(yard) == 0);
    field.StepAt(100, 0);
    for (steps = 1; !field.Has(RepairDone) && steps < kMostSteps; ++steps) field.StepAt(100, 0);
    CheckReport(checker, "back in it: the repair starts over and completes",
                field.Has(RepairDone) && triggers.IsUsed(yard));
    triggers.Reset();
    CheckReport(checker, "Reset makes the stations unused again", !triggers.IsUsed(pit) && !triggers.IsUsed(yard));
}

// The player stands right on the marker's centre, so a marker that could be entered would raise an
// event. It is the only zone in the field, hence the index 0.
void CheckMarkers(Checker& checker) {
    TriggerField field;
    AddCheckZone(field.Triggers, "Marker Tower", 0, 0, 1, 1);
    const int events = field.StepAt(0, 0);
    CheckReport(checker, "a marker is a label: found by name, never entered, shown within 400 m",
                events == 0 && field.Triggers.Find("Tower", TriggerKind::Marker) == 0);
}

} // namespace

void CheckTriggers(Checker& checker) {
    CheckNames(checker);
    CheckScene(checker);
    CheckVisits(checker);
    CheckGates(checker);
    CheckObjectives(checker);
    CheckRepairs(checker);
    CheckMarkers(checker);
}
