#pragma once

// Everybody who can be hit, locked or grabbed has one number, wherever it is asked for.

inline constexpr int kPlayerId = 0;
inline constexpr int kFirstWingmanId = 20; ///< Wingman 1; at most four.
inline constexpr int kFirstEnemyId = 50;   ///< The lone enemy, or the first of a squad.
inline constexpr int kFirstDummyId = 100;
inline constexpr int kFirstUnitId = 300; ///< Tanks, turrets and light vehicles.
inline constexpr int kMaxUnits = 64;
inline constexpr int kFirstPropId = 1000; ///< Loose things, by their body's index.

inline constexpr bool IsWingmanId(int id) { return id >= kFirstWingmanId && id < kFirstEnemyId; }
inline constexpr bool IsEnemyId(int id) { return id >= kFirstEnemyId && id < kFirstDummyId; }
inline constexpr bool IsDummyId(int id) { return id >= kFirstDummyId && id < kFirstUnitId; }
inline constexpr bool IsUnitId(int id) { return id >= kFirstUnitId && id < kFirstUnitId + kMaxUnits; }
