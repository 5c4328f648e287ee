/*
 * Tracks a list of objectives against the state of the world, step by step. Start copies the
 * definitions and fails those that the map can't support, Update advances the ones still open and
 * lists what is done, and the queries read the result. Done and Failed are final for every kind
 * but peace, which counts as done while it holds and can still fail.
 */
#include "Missions/ObjectiveTracker.h"

#include "Core/NameTable.h"
#include "Mech/GameLog.h"
#include "Mech/MechMath.h"
#include "Missions/TriggerSystem.h"

namespace {

constexpr float kScanSeconds = 5;
constexpr float kScanMeters = 30;

bool IsListed(const ObjectiveDef& objective, std::string_view unit) {
    return std::ranges::any_of(objective.Units, [&](const std::string& name) { return UnitMatches(unit, name); });
}

// Counts in one of two ways: with a list of units it goes by their names, without one it goes by
// the units that were seen alive inside the zone.
void CountTargets(ObjectiveState& state, const ObjectiveWorld& world, const TriggerZone* zone) {
    const bool byName = !state.Objective.Units.empty();
    int total = 0;
    state.Left = 0;
    for (const CourseTarget& target : world.Targets) {
        // Targets that belong to the map count only when an objective names them.
        if (!byName && target.OfMap) continue;
        // A unit is remembered once it has been inside alive, so it must still be destroyed if it
        // walks out again.
        if (!byName && zone && target.Alive && zone->Contains(target.Position) &&
            std::ranges::find(state.Seen, target.Name) == state.Seen.end())
            state.Seen.push_back(target.Name);
        const bool counts = byName ? IsListed(state.Objective, target.Name)
                                   : std::ranges::find(state.Seen, target.Name) != state.Seen.end();
        total += counts;
        state.Left += counts && target.Alive;
    }
    // The named total never drops: if three were present and two vanish from the list, one of
    // three is left. Seen never shrinks either.
    state.Total = byName ? std::max(state.Total, total) : static_cast<int>(state.Seen.size());
    // Without a total above zero, an objective would be done before its first target shows up.
    state.Done = state.Total > 0 && state.Left == 0;
}

/// Counts up while the condition holds and starts again when it doesn't.
void Accumulate(ObjectiveState& state, bool holds, float seconds, float needed) {
    state.Progress = holds ? state.Progress + seconds : 0;
    // The condition must hold in this very step, so even a needed time of 0 isn't met from
    // outside. Leaving after 4.9 of 5 s starts again at 0.
    state.Done = holds && state.Progress >= needed;
}

} // namespace

void ObjectiveTracker::Start(std::span<const ObjectiveDef> objectives, const TriggerSystem& triggers) {
    m_States.clear();
    m_Completed.clear();
    for (const ObjectiveDef& objective : objectives) {
        ObjectiveState& state = m_States.emplace_back(ObjectiveState{.Objective = objective});
        if (objective.Kind == ObjectiveKind::Survive) continue;
        if (objective.Kind == ObjectiveKind::Peace) {
            // With no name to compare, no provoked faction could be matched to this objective.
            state.Failed = objective.Faction.empty();
            if (state.Failed) WarnGame("Objective '{}': peace names no faction: failed", objective.Text);
            continue;
        }
        // Named units can be counted without a zone, so a missing one is no reason to fail.
        if (objective.Kind == ObjectiveKind::Destroy && !objective.Units.empty()) continue;
        // A scan needs a trigger of the marker kind; the kinds that are left accept any trigger
        // with the zone's name.
        state.Failed = objective.Kind == ObjectiveKind::Scan ? triggers.Find(objective.Marker, TriggerKind::Marker) < 0
                                                             : triggers.Find(objective.Zone) < 0;
        if (state.Failed)
            WarnGame("Objective '{}': no trigger '{}' on the map: failed", objective.Text,
                     objective.Zone.empty() ? objective.Marker : objective.Zone);
    }
}

void ObjectiveTracker::Update(const ObjectiveWorld& world, const TriggerSystem& triggers) {
    m_Completed.clear();
    for (std::size_t i = 0; i < m_States.size(); ++i) {
        ObjectiveState& state = m_States[i];
        const bool isPeace = state.Objective.Kind == ObjectiveKind::Peace;
        // Peace is checked again after it is done; otherwise the first quiet step would settle it
        // for good.
        if (state.Failed || (state.Done && !isPeace)) continue;
        Advance(state, world, triggers);
        // The list is cleared on each update, so other kinds appear in it only in the step that
        // completes them.
        if (state.Done) m_Completed.push_back(static_cast<int>(i));
    }
}

void ObjectiveTracker::Advance(ObjectiveState& state, const ObjectiveWorld& world, const TriggerSystem& triggers) {
    const ObjectiveDef& objective = state.Objective;
    const float seconds = std::max(world.Seconds, 0.0f);
    // Looks the trigger up by name on each step and gives null when there is none, which the cases
    // below treat as not being there.
    const auto zoneOf = [&](std::string_view name, std::optional<TriggerKind> kind = std::nullopt) {
        const int zone = triggers.Find(name, kind);
        return zone >= 0 ? &triggers.Zones()[zone] : nullptr;
    };
    switch (objective.Kind) {
    case ObjectiveKind::Destroy:
        CountTargets(state, world, zoneOf(objective.Zone));
        break;
    case ObjectiveKind::Reach: {
        const TriggerZone* zone = zoneOf(objective.Zone);
        // Being inside for a single step is enough.
        state.Done = zone && zone->Contains(world.Player);
        break;
    }
    case ObjectiveKind::Hold: {
        const TriggerZone* zone = zoneOf(objective.Zone);
        Accumulate(state, zone && zone->Contains(world.Player), seconds, objective.Seconds);
        break;
    }
    case ObjectiveKind::Survive:
        state.Failed = !world.PlayerAlive;
        // Death leaves the progress where it stood, and the failure set above keeps later updates
        // away.
        if (world.PlayerAlive) Accumulate(state, true, seconds, objective.Seconds);
        break;
    case ObjectiveKind::Scan: {
        const TriggerZone* marker = zoneOf(objective.Marker, TriggerKind::Marker);
        // Measured along the ground, with height left out: 18 m in x and 24 m in z make exactly 30
        // m, which still counts.
        const bool near =
            marker && GroundVector{world.Player.x - marker->Position.x, world.Player.z - marker->Position.z}.Length() <=
                          kScanMeters;
        Accumulate(state, near, seconds, kScanSeconds);
        break;
    }
    case ObjectiveKind::Peace:
        // One provocation is final, because Update skips failed objectives even if the faction
        // later leaves the list.
        state.Failed = std::ranges::any_of(world.ProvokedFactions, [&](const std::string& faction) {
            return Engine::EqualsIgnoringCase(faction, objective.Faction);
        });
        state.Done = !state.Failed;
        if (state.Failed) LogGame("Objective '{}': {} provoked: failed", objective.Text, objective.Faction);
        break;
    }
}

void ObjectiveTracker::FailOpen() {
    // Peace that still holds is already done and therefore passes.
    for (ObjectiveState& state : m_States) state.Failed = state.Failed || !state.Done;
}

bool ObjectiveTracker::AllDone() const {
    // Also true for an empty list, which is why IsLost asks this first: no objectives means none
    // lost.
    return std::ranges::all_of(m_States, &ObjectiveState::Done);
}

bool ObjectiveTracker::IsLost() const {
    return !AllDone() &&
           std::ranges::all_of(m_States, [](const ObjectiveState& state) { return state.Done || state.Failed; });
}

int ObjectiveTracker::DoneCount() const {
    return static_cast<int>(std::ranges::count_if(m_States, &ObjectiveState::Done));
}

std::vector<std::string> ObjectiveTracker::ProgressLines() const {
    std::vector<std::string> lines;
    for (const ObjectiveState& state : m_States) {
        const ObjectiveDef& objective = state.Objective;
        std::string suffix;
        // Only open objectives show their progress. Reach has none to show and keeps its bare
        // text.
        if (!state.Done && !state.Failed) {
            if (objective.Kind == ObjectiveKind::Destroy)
                suffix =
                    state.Total == 0 ? "  (none seen yet)" : fmt::format("  ({} of {} left)", state.Left, state.Total);
            else if (objective.Kind == ObjectiveKind::Hold)
                suffix = fmt::format("  {:.1f} / {:.0f} s", state.Progress, objective.Seconds);
            else if (objective.Kind == ObjectiveKind::Survive)
                suffix = fmt::format("  {:.0f} / {:.0f} s", state.Progress, objective.Seconds);
            else if (objective.Kind == ObjectiveKind::Scan)
                suffix = fmt::format("  {:.1f} / {:.0f} s within {:.0f} m", state.Progress, kScanSeconds, kScanMeters);
        }
        lines.push_back(fmt::format("{} {}{}",
                                    state.Done     ? "[x]"
                                    : state.Failed ? "[-]"
                                                   : "[ ]",
                                    objective.Text, suffix));
    }
    return lines;
}
