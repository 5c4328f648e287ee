#pragma once

#include "AI/PilotTuning.h"

struct Faction;

/// The tuning of a faction's pilots: the usual one with its doctrine on top. The difficulty stays.
EnemyPilotTuning PaintOver(const Faction& faction, const EnemyPilotTuning& base);
