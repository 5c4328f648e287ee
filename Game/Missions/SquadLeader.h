#pragma once

class Battlefield;
class Player;
class Sides;
class Wingmen;
struct EnemyPilotTuning;
struct GameStep;
struct WingmenLeader;

// The player as the leader of his wingmen: what they are told of him, and his orders.

WingmenLeader DescribeLeader(const Player& player);
/// Before the player's drive is read: while the menu of orders is open, his sticks pick an order instead, and so do the
/// buttons that can.
void GiveOrders(const GameStep& step, Player& player, Wingmen& wingmen, const Battlefield& battlefield);
/// Sends them at what the player has locked.
void OrderAttack(const Player& player, Wingmen& wingmen, const Battlefield& battlefield);
/// They form up in Medium mechs.
void FormUpWingmen(const GameStep& step, const Player& player, Wingmen& wingmen, const Sides& sides,
                   const EnemyPilotTuning& pilots, Battlefield& battlefield);
