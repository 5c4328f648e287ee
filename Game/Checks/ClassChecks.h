#pragma once

#include "Checks/CheckDispatcher.h"

// The suites of the mech classes: how they drive, what they take, and the ground that they walk on. They drive the
// game's own rules in memory: no window, no sound, no player.

/// Every class against its file: speeds, turns, stances, readouts; its file and the chase camera behind it.
int RunClassChecks(const CheckRun& run);
/// Facings, armour and sections; cannon and laser; heat, shutdown and coolant.
int RunDamageChecks(const CheckRun& run);
/// The power split between weapons, legs and systems.
int RunPowerSplitChecks(const CheckRun& run);
/// Shots and camera meet the collision world where they meet its plain boxes.
int RunCollisionChecks(const CheckRun& run);
/// The chase camera's orbit about a standing mech.
int RunOrbitChecks(const CheckRun& run);
/// Ground surfaces and slopes, and the lane of them on the proving ground.
int RunGroundChecks(const CheckRun& run);

/// Logs how the run's drive moves every class. It compares nothing.
int RunWalkerTrial(const CheckRun& run);
/// Logs what a step of the Medium costs on the test ground.
int MeasureTestGround(const CheckRun& run);
