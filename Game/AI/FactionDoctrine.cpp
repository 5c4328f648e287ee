/*
 * Lays a faction's doctrine over the usual pilot tuning, whose difficulty and source are put back
 * afterwards.
 */
#include "AI/FactionDoctrine.h"

#include "Factions/FactionBook.h"

EnemyPilotTuning PaintOver(const Faction& faction, const EnemyPilotTuning& base) {
    EnemyPilotTuning tuning = base;
    if (faction.Doctrine.IsObject()) ReadEnemyPilotTuning(faction.Doctrine, tuning);
    tuning.Difficulty = base.Difficulty;
    tuning.Source = base.Source;
    return tuning;
}
