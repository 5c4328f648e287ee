#pragma once

#include "Missions/TriggerZone.h"

#include <span>
#include <vector>

namespace Engine {
class Scene;
}

/// Somebody on the map, as the zones see him.
struct TriggerUnit {
    int Id = 0;
    int Team = TriggerTeam::Player;
    DirectX::XMFLOAT3 Position;
    std::string Faction;
};

struct TriggerEvent {
    enum class Type : std::int32_t {
        Enter,
        Leave,
        GatePassed,     ///< The player reached the next gate.
        GateOutOfOrder, ///< He is on a later one.
        RepairStarted,
        RepairDone,
        RepairCancelled
    };

    Type Kind = Type::Enter;
    int Zone = -1;
    int Unit = 0;
    int Team = 0;
    int Gate = -1; ///< The gate's number, -1 for everything that is no gate.

    bool operator==(const TriggerEvent&) const = default;
};

/// How long one stands in a repair station.
inline constexpr float kRepairSeconds = 10;

/// Watches the marked places of a map: who enters and leaves them, which gate the player passes, how far a repair is.
/// It knows neither mechs nor courses: others tell it where everybody stands and act on its events.
///
///     triggers.LoadFromScene(world.Scene);
///     triggers.Update(dt, units);
///     for (const TriggerEvent& event : triggers.Events()) ...
///
/// Zones are known by their index, which holds until zones are loaded or cleared.
class TriggerSystem {
public:
    /// Reads the map's zones from the names of everything on it. Zones of a script stay, behind the map's. The scene's
    /// world matrices must be up to date.
    void LoadFromScene(const Engine::Scene& scene);
    /// Adds a zone of a script and starts afresh. Gives its index.
    int Add(TriggerZone zone);
    void Clear();
    /// Everybody is outside, nothing has fired or been used, and the lowest gate is next. Raises no events.
    void Reset();

    /// One step. Units that are gone leave their zones.
    void Update(float dt, std::span<const TriggerUnit> units);
    /// What the last step brought.
    const std::vector<TriggerEvent>& Events() const { return m_Events; }

    const std::vector<TriggerZone>& Zones() const { return m_Zones; }
    /// The first zone with this label or whole name, in any case; -1 without one.
    int Find(std::string_view name, std::optional<TriggerKind> kind = std::nullopt) const;
    int FindGate(int number) const;
    int CountKind(TriggerKind kind) const;
    /// The lowest gate number above this one, -1 when there is none.
    int GateAfter(int number) const;

    bool IsOccupied(int zone) const { return Occupants(zone, TriggerTeam::All) > 0; }
    int Occupants(int zone, int teams) const;
    bool HasFired(int zone) const;
    /// Whether a repair station has done its one repair.
    bool IsUsed(int zone) const;
    float RepairSeconds(int zone) const;
    /// The station that repairs the player now, -1 for none.
    int ActiveRepair() const;

    int NextGate() const { return m_NextGate; }
    void SetNextGate(int number) { m_NextGate = number; }
    /// Whoever stands in this gate enters it with the next step: he came before it counted.
    void EnterAgain(int gate);
    int GatesPassed() const { return m_GatesPassed; }

private:
    struct Visitor {
        int Id = 0, Team = 0;
        bool Announced = false; ///< His entering raised an event, so his leaving does too.
    };
    struct Occupancy {
        std::vector<Visitor> Inside;
        bool Fired = false, Used = false;
        float RepairTimer = 0;
    };

    const Occupancy* OccupancyOf(int zone) const;
    void UpdateVisitors(int index, std::span<const TriggerUnit> units);
    void EnterGate(int index, const TriggerUnit& unit);
    void UpdateRepair(int index, float dt);

    std::vector<TriggerZone> m_Zones;
    std::vector<Occupancy> m_Occupancy; ///< One for each zone.
    std::vector<TriggerEvent> m_Events;
    int m_NextGate = -1;
    int m_GatesPassed = 0;
};
