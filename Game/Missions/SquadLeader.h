#pragma once

class Battlefield;
class Player;
class Wingmen;
struct EnemyPilotTuning;
struct GameStep;
struct MechInput;
struct WingmenLeader;

// The player as the leader of his wingmen: what they are told of him, and his orders.

WingmenLeader DescribeLeader(const Player& player);
/// While the menu of orders is open, the sticks pick an order instead of moving the mech.
void GiveOrders(const GameStep& step, const Player& player, Wingmen& wingmen, MechInput& drive);
/// Sends them at what the player has locked.
void OrderAttack(const Player& player, Wingmen& wingmen);
/// They form up in Medium mechs.
void FormUpWingmen(const GameStep& step, const Player& player, Wingmen& wingmen, const EnemyPilotTuning& pilots,
                   Battlefield& battlefield);
