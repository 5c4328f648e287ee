#include "Checks/CourseFixtures.h"

#include "Core/NameTable.h"
#include "Missions/MissionText.h"

std::string StationTime(const CourseRunner& runner, std::size_t station) {
    return station < runner.Results().size() ? FormatClock(runner.Results()[station].Time) : "-";
}

int CountTriggerEvents(const TriggerSystem& triggers, TriggerEvent::Type kind, int gate) {
    return static_cast<int>(std::ranges::count_if(triggers.Events(), [&](const TriggerEvent& event) {
        return event.Kind == kind && (gate < 0 || event.Gate == gate);
    }));
}

int AddCheckZone(TriggerSystem& triggers, std::string_view name, float x, float z, float width, float depth) {
    // Width runs along x and depth along z. A zone that the parser refuses makes value() throw, so
    // a bad fixture can't go unnoticed.
    return triggers.Add(ParseTriggerZone(name, {x, 0, z}, {width, 1, depth}, 0, false).value());
}

// ---- Opponents -----------------------------------------------------------------------------------------------------

int FakeSpawner::SpawnGroup(const SpawnRequest& request) {
    // Recorded before the kind is looked at, so a refused group can still be checked: two turrets
    // leave one request and no units.
    Requests.push_back(request);
    if (!Engine::EqualsIgnoringCase(request.Kind, "enemy-mech")) return 0;
    const DirectX::XMFLOAT3 place = request.HasPlace ? request.Position : DirectX::XMFLOAT3{0, 0, -250};
    // Numbered from 1, so a request for 2 Guards gives Guards 1 and Guards 2. All of them stand at
    // the same place.
    for (int n = 1; n <= request.Count; ++n) Spawned.push_back({fmt::format("{} {}", request.Name, n), place});
    return request.Count;
}

void FakeSpawner::ClearGroup(std::string_view group) {
    // Noted even when no unit matches. Dummies stay, as they belong to the map and not to a group.
    Cleared.emplace_back(group);
    std::erase_if(Spawned, [&](const CourseTarget& target) { return UnitMatches(target.Name, group); });
}

int FakeSpawner::CountAlive(std::string_view group) const {
    return static_cast<int>(std::ranges::count_if(
        Spawned, [&](const CourseTarget& target) { return target.Alive && UnitMatches(target.Name, group); }));
}

// Adds to the list without emptying it. Killed units go along with Alive false until their group
// is cleared.
void FakeSpawner::AppendTargets(std::vector<CourseTarget>& targets) const {
    targets.insert(targets.end(), Dummies.begin(), Dummies.end());
    targets.insert(targets.end(), Spawned.begin(), Spawned.end());
}

// Only marks the units as dead. A unit that is dead already stays dead, and names that match
// nothing change nothing.
void FakeSpawner::Kill(std::string_view name) {
    for (std::vector<CourseTarget>* targets : {&Spawned, &Dummies})
        for (CourseTarget& target : *targets) target.Alive = target.Alive && !UnitMatches(target.Name, name);
}

// ---- The player ----------------------------------------------------------------------------------------------------

void CourseFixture::Step(int frames) {
    for (int frame = 0; frame < frames; ++frame) {
        const TriggerUnit player{.Position = Player};
        // The triggers go first, so that the runner handles the events of this very frame. The
        // spawner is asked for through the virtual Spawner(), so a derived fixture can supply
        // another one.
        Triggers.Update(kCourseStep, {&player, 1});
        Runner.HandleEvents({.Seconds = kCourseStep, .Player = Player, .Triggers = Triggers.Events()}, Triggers,
                            Spawner());
        // Appended after every frame, so an event from the middle of a long Step isn't lost.
        Log.insert(Log.end(), Runner.Events.begin(), Runner.Events.end());
    }
}

// Searches everything since the fixture was made. An event once seen is found for good, so its
// absence can only be checked before it first happens.
bool CourseFixture::Has(CourseEvent::Type kind, int station) const {
    return std::ranges::any_of(
        Log, [&](const CourseEvent& event) { return event.Kind == kind && (station < 0 || event.Station == station); });
}
