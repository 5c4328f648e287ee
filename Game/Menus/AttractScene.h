#pragma once

#include "Menus/AttractDemo.h"

class Battlefield;
class Player;

// The fight that the demo is played in.

/// What its script sees: the player's mech and his nearest enemy.
AttractView WatchFight(const Player& player, const Battlefield& battlefield);
/// Tells whether two runs of the demo are the same.
std::uint64_t HashFight(const Player& player, const Battlefield& battlefield);
