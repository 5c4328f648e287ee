#pragma once

// Everybody who can be hit, locked or grabbed has one number, wherever it is asked for.

inline constexpr int kPlayerId = 0;
inline constexpr int kFirstWingmanId = 20; ///< Wingman 1; at most four.
inline constexpr int kFirstEnemyId = 50;   ///< The first of their squad.
inline constexpr int kFirstDummyId = 100;
inline constexpr int kFirstUnitId = 300; ///< Tanks, turrets and light vehicles.
inline constexpr int kMaxUnits = 64;
inline constexpr int kFirstPropId = 1000; ///< Loose things, by their body's index.

inline constexpr bool IsWingmanId(int id) {
    return id >= kFirstWingmanId && id < kFirstEnemyId;
}
/// "Wingman 1" is the first.
inline constexpr int WingmanNumber(int id) {
    return id - kFirstWingmanId + 1;
}
inline constexpr bool IsEnemyId(int id) {
    return id >= kFirstEnemyId && id < kFirstDummyId;
}
inline constexpr bool IsDummyId(int id) {
    return id >= kFirstDummyId && id < kFirstUnitId;
}
inline constexpr bool IsUnitId(int id) {
    return id >= kFirstUnitId && id < kFirstUnitId + kMaxUnits;
}

/// The sections of a mech: the numbers that hits, mounts and files carry, and the places in every list by section.
namespace MechSection {
enum Id : int { Head, CenterTorso, LeftTorso, RightTorso, LeftArm, RightArm, Legs, Count, None = Count };
}

/// -1 for a section on the left, else 1.
inline constexpr float SideOfBodyPoint(int section) {
    return section == MechSection::LeftTorso || section == MechSection::LeftArm ? -1.0f : 1.0f;
}

/// The side of a section that a hit strikes.
namespace MechFacing {
enum Id : int { Front, Side, Rear, Count };
}

/// Where a blade is in its swing.
enum class SwingPhase : int { Idle, WindUp, Strike, Recovery };
