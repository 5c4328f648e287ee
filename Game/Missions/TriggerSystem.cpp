/*
 * Tracks who stands in each zone and turns changes into events. Update clears the last step's
 * events, compares the units inside each zone with the visitors kept from before, and then
 * advances the repair stations. Zones and occupancies share one index, so whatever changes the
 * list of zones calls Reset, which also drops pending events and progress. Gates count in rising
 * order of their numbers, with m_NextGate as the one that is due.
 */
#include "Missions/TriggerSystem.h"

#include "Core/NameTable.h"
#include "Mech/FighterIds.h"
#include "Mech/GameLog.h"
#include "Scene/Scene.h"

// ---- Zones ---------------------------------------------------------------------------------------------------------

void TriggerSystem::LoadFromScene(const Engine::Scene& scene) {
    std::vector<TriggerZone> zones;
    scene.Walk(scene.FirstRoot(), [&](Engine::Entity entity) {
        const Engine::Transform place = Engine::TransformFromMatrix(scene.GetWorldMatrix(entity));
        const auto* mesh = scene.Find<Engine::MeshComponent>(entity);
        const bool sphere = mesh && mesh->Shape == Engine::MeshComponent::Primitive::Sphere;
        if (auto zone = ParseTriggerZone(scene.Get(entity).Name, place.Position, place.Scale, place.Rotation.y, sphere))
            zones.push_back(std::move(*zone));
    });

    const std::size_t fromMap = zones.size();
    std::array<int, kTriggerKinds> counts{};
    for (const TriggerZone& zone : zones) ++counts[static_cast<std::size_t>(zone.Kind)];
    // Script zones are moved behind the map's before m_Zones is replaced, so that they outlive a
    // change of map. Their indices shift when the number of map zones differs.
    for (TriggerZone& zone : m_Zones)
        if (zone.FromScript) zones.push_back(std::move(zone));
    m_Zones = std::move(zones);
    Reset();

    const std::size_t fromScript = m_Zones.size() - fromMap;
    LogGame("Triggers: {} on the map ({} zones, {} objectives, {} gates, {} repair stations, {} markers){}", fromMap,
            counts[0], counts[1], counts[2], counts[3], counts[4],
            fromScript > 0 ? fmt::format(", {} from the script", fromScript) : "");
}

// The reset keeps the occupancies as long as the zones, but also forgets who was inside, which
// zones have fired and which gates were passed.
int TriggerSystem::Add(TriggerZone zone) {
    zone.FromScript = true;
    m_Zones.push_back(std::move(zone));
    Reset();
    return static_cast<int>(m_Zones.size()) - 1;
}

void TriggerSystem::Clear() {
    m_Zones.clear();
    Reset();
}

void TriggerSystem::Reset() {
    m_Occupancy.assign(m_Zones.size(), {});
    m_Events.clear();
    m_GatesPassed = 0;
    m_NextGate = GateAfter(-1);
}

int TriggerSystem::Find(std::string_view name, std::optional<TriggerKind> kind) const {
    // An empty name would otherwise match the first zone without a label.
    if (name.empty()) return -1;
    const auto found = std::find_if(m_Zones.begin(), m_Zones.end(), [&](const TriggerZone& zone) {
        return (!kind || zone.Kind == *kind) && zone.IsCalled(name);
    });
    return found == m_Zones.end() ? -1 : static_cast<int>(found - m_Zones.begin());
}

int TriggerSystem::FindGate(int number) const {
    if (number < 0) return -1; // gates without a number are no part of the way
    const auto found = std::find_if(m_Zones.begin(), m_Zones.end(), [&](const TriggerZone& zone) {
        return zone.Kind == TriggerKind::Gate && zone.GateNumber == number;
    });
    return found == m_Zones.end() ? -1 : static_cast<int>(found - m_Zones.begin());
}

int TriggerSystem::CountKind(TriggerKind kind) const {
    return static_cast<int>(std::ranges::count(m_Zones, kind, &TriggerZone::Kind));
}

// With gates 1, 3 and 7, -1 gives 1, 1 gives 3 and 7 gives -1. Numbers may have gaps and the zones
// may come in any order.
int TriggerSystem::GateAfter(int number) const {
    int next = -1;
    for (const TriggerZone& zone : m_Zones)
        if (zone.GateNumber > number && (next < 0 || zone.GateNumber < next)) next = zone.GateNumber;
    return next;
}

// ---- What happens in them ------------------------------------------------------------------------------------------

void TriggerSystem::Update(float dt, std::span<const TriggerUnit> units) {
    m_Events.clear();
    for (std::size_t i = 0; i < m_Zones.size(); ++i) {
        // Markers are places only: they never have occupants and raise no events.
        if (m_Zones[i].Kind == TriggerKind::Marker) continue;
        UpdateVisitors(static_cast<int>(i), units);
        // Runs after the visitors are updated, because the repair looks for the player among them.
        // A negative dt counts as 0, so a repair can't run backwards.
        if (m_Zones[i].Kind == TriggerKind::RepairStation) UpdateRepair(static_cast<int>(i), std::max(dt, 0.0f));
    }
}

void TriggerSystem::UpdateVisitors(int index, std::span<const TriggerUnit> units) {
    const TriggerZone& zone = m_Zones[index];
    Occupancy& occupancy = m_Occupancy[index];
    const bool isGate = zone.Kind == TriggerKind::Gate;
    // Gates and repair stations serve the player's team alone, whatever other teams the zone
    // names.
    const int teams = isGate || zone.Kind == TriggerKind::RepairStation ? zone.Teams & TriggerTeam::Player : zone.Teams;

    std::vector<Visitor> inside;
    for (const TriggerUnit& unit : units) {
        if ((unit.Team & teams) == 0 || !zone.Contains(unit.Position, isGate ? zone.GateRadius() : 0)) continue;
        if (!zone.Faction.empty() && !Engine::EqualsIgnoringCase(unit.Faction, zone.Faction)) continue;

        const auto known = std::ranges::find(occupancy.Inside, unit.Id, &Visitor::Id);
        // Who was inside already keeps his old record, with its Announced flag, and raises
        // nothing. Entering is thus an event of one step.
        if (known != occupancy.Inside.end()) {
            inside.push_back(*known);
            continue;
        }
        Visitor visitor{unit.Id, unit.Team};
        if (isGate) {
            EnterGate(index, unit);
        } else if (!zone.Once || !occupancy.Fired) {
            occupancy.Fired = zone.Once;
            visitor.Announced = true;
            m_Events.push_back({TriggerEvent::Type::Enter, index, unit.Id, unit.Team});
        }
        inside.push_back(visitor);
    }

    // Also catches units that are no longer in the list at all. Visitors of gates are never
    // announced, so gates raise no Leave.
    for (const Visitor& visitor : occupancy.Inside)
        if (visitor.Announced && std::ranges::find(inside, visitor.Id, &Visitor::Id) == inside.end())
            m_Events.push_back({TriggerEvent::Type::Leave, index, visitor.Id, visitor.Team});
    occupancy.Inside = std::move(inside);
}

void TriggerSystem::EnterGate(int index, const TriggerUnit& unit) {
    const int number = m_Zones[index].GateNumber;
    // Gates without a number, gates already behind the player and any gate after the last one are
    // passed over in silence.
    if (number < 0 || m_NextGate < 0 || number < m_NextGate) return;
    // With gate 3 due, entering 5 raises GateOutOfOrder and leaves 3 due; entering 3 counts it and
    // moves on to the next higher number.
    if (number > m_NextGate) {
        m_Events.push_back({TriggerEvent::Type::GateOutOfOrder, index, unit.Id, unit.Team, number});
        return;
    }
    ++m_GatesPassed;
    m_NextGate = GateAfter(number);
    m_Events.push_back({TriggerEvent::Type::GatePassed, index, unit.Id, unit.Team, number});
}

// A gate is checked only on entering, so one that the player already stands in when it falls due
// would not count. Forgetting its visitors makes the next Update see him enter.
void TriggerSystem::EnterAgain(int gate) {
    if (const int zone = FindGate(gate); zone >= 0) m_Occupancy[zone].Inside.clear();
}

// RepairTimer above 0 means that a repair is under way. With steps of 0.5 s the first raises
// RepairStarted and the twentieth reaches 10 s and raises RepairDone.
void TriggerSystem::UpdateRepair(int index, float dt) {
    Occupancy& station = m_Occupancy[index];
    const auto raise = [&](TriggerEvent::Type kind) {
        m_Events.push_back({kind, index, kPlayerId, TriggerTeam::Player});
    };
    if (station.Used) return;
    // Leaving loses all progress: the next visit starts from 0.
    if (std::ranges::find(station.Inside, kPlayerId, &Visitor::Id) == station.Inside.end()) {
        if (station.RepairTimer > 0) raise(TriggerEvent::Type::RepairCancelled);
        station.RepairTimer = 0;
        return;
    }
    if (dt == 0) return; // a repair that has no time yet would start again with the next step
    if (station.RepairTimer == 0) raise(TriggerEvent::Type::RepairStarted);
    station.RepairTimer += dt;
    if (station.RepairTimer < kRepairSeconds) return;
    // Stays set until Reset, so a station repairs once.
    station.Used = true;
    station.RepairTimer = 0;
    raise(TriggerEvent::Type::RepairDone);
}

// ---- Questions -----------------------------------------------------------------------------------------------------

const TriggerSystem::Occupancy* TriggerSystem::OccupancyOf(int zone) const {
    return zone >= 0 && zone < static_cast<int>(m_Occupancy.size()) ? &m_Occupancy[zone] : nullptr;
}

int TriggerSystem::Occupants(int zone, int teams) const {
    const Occupancy* occupancy = OccupancyOf(zone);
    if (!occupancy) return 0;
    return static_cast<int>(
        std::ranges::count_if(occupancy->Inside, [&](const Visitor& visitor) { return (visitor.Team & teams) != 0; }));
}

bool TriggerSystem::HasFired(int zone) const {
    const Occupancy* occupancy = OccupancyOf(zone);
    return occupancy && occupancy->Fired;
}

bool TriggerSystem::IsUsed(int zone) const {
    const Occupancy* occupancy = OccupancyOf(zone);
    return occupancy && occupancy->Used;
}

float TriggerSystem::RepairSeconds(int zone) const {
    const Occupancy* occupancy = OccupancyOf(zone);
    return occupancy ? occupancy->RepairTimer : 0;
}

int TriggerSystem::ActiveRepair() const {
    const auto active = std::ranges::find_if(
        m_Occupancy, [](const Occupancy& station) { return !station.Used && station.RepairTimer > 0; });
    return active == m_Occupancy.end() ? -1 : static_cast<int>(active - m_Occupancy.begin());
}
