#pragma once

#include "Checks/CheckDispatcher.h"
#include "Checks/Checker.h"

// The AI pilots' self-checks. Their fights are the same in every run: each pilot has a fixed seed.

int RunAiChecks(const CheckRun& run);
/// The player's wingmen and their orders.
int RunKyrellSquadChecks(const CheckRun& run);

// The scenarios, in their order.
void CheckSameRules(Checker& checker, const MechClass& mechClass);
void CheckCover(Checker& checker, const MechClass& mechClass);
void CheckFacing(Checker& checker, const MechClass& mechClass);
void CheckPilotHeat(Checker& checker, const MechClass& mechClass);
void CheckPaths(Checker& checker, const MechClass& mechClass);
void CheckFlank(Checker& checker, const MechClass& mechClass);
void CheckShutDownTarget(Checker& checker, const MechClass& mechClass);
void CheckKeepFront(Checker& checker, const MechClass& mechClass);
void CheckDifficulty(Checker& checker, const MechClass& mechClass);
void CheckTargetChoice(Checker& checker, const MechClass& mechClass);
void CheckOpenGround(Checker& checker, const MechClass& mechClass);
void CheckEnemySquad(Checker& checker, const MechClass& mechClass);
void CheckPilotMelee(Checker& checker, const MechClass& mechClass);
void CheckPilotLaser(Checker& checker, const MechClass& mechClass);
void CheckPilotStance(Checker& checker, const MechClass& mechClass);
void CheckPilotPower(Checker& checker, const MechClass& mechClass);
void CheckTimeToKill(Checker& checker, const MechClass& mechClass);
void CheckPilotOnMap(Checker& checker, const MechClass& mechClass, const char* map);

/// Whether a cannon's hit did its damage times one of the power splits that pilots use.
bool IsSplitDamage(float damage, const MechClass& mechClass);
