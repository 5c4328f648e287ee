/*
 * Runs the AI pilots' scenarios in a fixed order with the medium class, then one scenario on each
 * of two maps, and returns the failures that the shared checker counted.
 */
#include "Checks/AiChecks.h"

int RunAiChecks(const CheckRun& run) {
    Checker checker{"AI"};
    const MechClass medium = run.Medium();
    for (const auto check :
         {CheckSameRules, CheckCover, CheckFacing, CheckPilotHeat, CheckPaths, CheckFlank, CheckShutDownTarget,
          CheckKeepFront, CheckDifficulty, CheckTargetChoice, CheckOpenGround, CheckEnemySquad, CheckPilotMelee,
          CheckPilotLaser, CheckPilotStance, CheckPilotPower, CheckTimeToKill})
        check(checker, medium);
    for (const char* map : {"TestGround", "ProvingGround"}) CheckPilotOnMap(checker, medium, map);
    return checker.Failures;
}
