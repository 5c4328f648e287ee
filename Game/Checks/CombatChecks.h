#pragma once

#include "Checks/CheckDispatcher.h"

// The suites of weapons and damage. They drive the game's own rules in memory: no window, no sound, no player.

/// The proving ground: its layout, its target dummies, shots at them, their reset and the list of hits.
int RunRangeChecks(const CheckRun& run);
/// Blades and shields, and the bash.
int RunMeleeChecks(const CheckRun& run);
/// Shells and beams fly as a single shell does, on both maps.
int RunProjectileChecks(const CheckRun& run);
/// The heavy assault design: its class, its armour, its rotary cannon and the grab of its claw.
int RunBulwarkChecks(const CheckRun& run);
/// Hitboxes stand where the section boxes stand, and follow what only the pose moves.
int RunHitboxChecks(const CheckRun& run);
/// What weapons heat, and the books that a mech keeps of its heat.
int RunHeatChecks(const CheckRun& run);
/// The reactor's trip, its dark time and its startup.
int RunReactorChecks(const CheckRun& run);
/// The lock-on of the Kyrell control models, and their rules for weapons, magazines, armour and shields.
int RunKyrellTargetingChecks(const CheckRun& run);
