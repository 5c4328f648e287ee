#pragma once

#include "Platform/Math/Storage.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

/// What a marked place of a map is for. The names of the things on the map begin with the kind's word.
enum class TriggerKind : std::int32_t { Zone, Objective, Gate, RepairStation, Marker };
inline constexpr int kTriggerKinds = 5;

/// "Trigger zone", "Objective", "Waypoint", "Repair station" or "Marker".
std::string_view TriggerKindName(TriggerKind kind);

/// Who counts in a zone, as bits.
namespace TriggerTeam {
inline constexpr int Player = 1;
inline constexpr int Wingmen = 2;
inline constexpr int Enemies = 4;
inline constexpr int All = 7;
} // namespace TriggerTeam

/// A marked place: a circle or a turned box on the ground. Height never counts.
struct TriggerZone {
    /// Whether the point lies inside, edges included. With an extra radius, also whether it is that near to the centre.
    bool Contains(const DirectX::XMFLOAT3& point, float extraRadius = 0) const;
    /// How near one must come to pass the gate: its own reach, but never less than ten metres.
    float GateRadius() const;
    /// Whether this is its label or its whole name, in any case.
    bool IsCalled(std::string_view name) const;
    bool operator==(const TriggerZone&) const = default;

    TriggerKind Kind = TriggerKind::Zone;
    std::string Name;  ///< As the map writes it.
    std::string Label; ///< What players read: the name without kind, faction and options.
    DirectX::XMFLOAT3 Position;
    DirectX::XMFLOAT3 HalfExtents{0.05f, 0.05f, 0.05f};
    float Radius = 0.05f;
    bool Round = false;
    float Yaw = 0;
    int GateNumber = -1;
    bool Once = false;            ///< "(once)": notices the first visitor only.
    int Teams = TriggerTeam::All; ///< "(player)", "(wingmen)" and "(enemies)" choose who counts.
    std::string Faction;          ///< Only this faction's units count; empty for everybody's.
    bool FromScript = false;      ///< Added by a course, not read from the map.
};

/// Reads a zone from the name and the place of a thing on the map; nothing when its name begins with no kind's word.
/// The scale is the zone's full size.
std::optional<TriggerZone> ParseTriggerZone(std::string_view name, const DirectX::XMFLOAT3& position,
                                            const DirectX::XMFLOAT3& scale, float yaw, bool forceRound);

/// Whether a unit has the name or is one of the group: "Guards 12" is one of the "guards".
bool UnitMatches(std::string_view unit, std::string_view group);
