/*
 * Spawns a course's ground units through the UnitManager and keeps a record of each by group,
 * label and unit name. Counting, clearing and listing targets start from those records and look
 * the unit up again each time, because it may have gone in the meantime. Kinds that don't parse as
 * ground units go to the optional second spawner, which is also asked in the other calls.
 */
#include "Missions/CourseUnitSpawner.h"

#include "Core/NameTable.h"
#include "Factions/FactionTag.h"
#include "Mech/GameLog.h"
#include "Mech/MechMath.h"
#include "Units/UnitManager.h"

namespace {

constexpr float kSpacing = 14;                       // metres
constexpr std::string_view kAllRoundMark = " (360)"; // a turret of that name turns all the way round

} // namespace

// The pointer belongs to the manager's list, so use it at once and don't store it.
const GroundUnit* CourseUnitSpawner::FindUnit(const Entry& entry) const {
    const auto unit =
        std::ranges::find_if(m_Units.Units, [&](const auto& other) { return other->Spawn.Name == entry.UnitName; });
    return unit == m_Units.Units.end() ? nullptr : unit->get();
}

int CourseUnitSpawner::SpawnGroup(const SpawnRequest& request) {
    const auto kind = ParseUnitKind(request.Kind);
    if (!kind) return m_Others ? m_Others->SpawnGroup(request) : 0;
    if (!request.HasPlace) {
        WarnGame("Course: spawn group '{}' ({}): {}", request.Name, request.Kind,
                 request.Marker.empty() ? "no marker to spawn at"
                                        : fmt::format("no marker '{}' on the map", request.Marker));
        return 0;
    }

    const bool allRound = request.Class.find("360") != std::string::npos;
    const GroundVector across = RightOf(request.Yaw);
    // Numbers go on from the group's remaining records: with "Guns 1" and "Guns 2" recorded, the
    // next is "Guns 3".
    auto number = std::ranges::count_if(
        m_Spawned, [&](const Entry& entry) { return Engine::EqualsIgnoringCase(entry.Group, request.Name); });
    int spawned = 0;
    for (; spawned < request.Count; ++spawned) {
        // Centres the row on the marker: three units stand at -14, 0 and 14, two at -7 and 7.
        const float offset = (static_cast<float>(spawned) - static_cast<float>(request.Count - 1) * 0.5f) * kSpacing;
        const std::string label = fmt::format("{} {}", request.Name, ++number);
        const GroundUnit* unit = m_Units.Spawn(
            {.Kind = *kind,
             .Position = {request.Position.x + offset * across.X, 0, request.Position.z + offset * across.Z},
             .Yaw = request.Yaw,
             .Name = allRound ? label + std::string(kAllRoundMark) : label,
             .Faction = request.Faction});
        // The first failure ends the group, and the caller gets the number that did spawn.
        if (!unit) break;
        // The name is read back from the unit because FindUnit compares with exactly that. It can
        // carry the turret mark that the label lacks.
        m_Spawned.push_back({request.Name, label, unit->Spawn.Name});
    }
    return spawned;
}

void CourseUnitSpawner::ClearGroup(std::string_view group) {
    int removed = 0;
    std::erase_if(m_Spawned, [&](const Entry& entry) {
        if (!Engine::EqualsIgnoringCase(entry.Group, group)) return false;
        removed += m_Units.Despawn(entry.UnitName);
        return true;
    });
    if (removed > 0) LogGame("Course: spawn group '{}' cleared ({} units)", group, removed);
    if (m_Others) m_Others->ClearGroup(group);
}

int CourseUnitSpawner::CountAlive(std::string_view group) const {
    int alive = m_Others ? m_Others->CountAlive(group) : 0;
    for (const Entry& entry : m_Spawned) {
        const GroundUnit* unit = FindUnit(entry);
        alive += unit && !unit->Destroyed && Engine::EqualsIgnoringCase(entry.Group, group);
    }
    return alive;
}

void CourseUnitSpawner::AppendTargets(std::vector<CourseTarget>& targets) const {
    for (const Entry& entry : m_Spawned)
        if (const GroundUnit* unit = FindUnit(entry))
            targets.push_back({entry.Label, unit->Position, !unit->Destroyed, unit->Id});
    // The map's own, by the names that their author gave them.
    for (const auto& unit : m_Units.Units) {
        // Units listed above are skipped by their id, so a course's own unit isn't listed twice.
        if (std::ranges::find(targets, unit->Id, &CourseTarget::Id) != targets.end()) continue;
        const std::string name = StripFactionTag(unit->Spawn.Name);
        // Without the mark, find gives npos and substr keeps the whole name.
        targets.push_back({name.substr(0, name.find(kAllRoundMark)), unit->Position, !unit->Destroyed, unit->Id, true});
    }
    if (m_Others) m_Others->AppendTargets(targets);
}
