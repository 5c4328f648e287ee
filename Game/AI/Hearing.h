#pragma once

#include <span>

class Battlefield;
class EnemyMech;

/// Lets AI mechs hear what the battlefield's others do: shots, strikes and footsteps. After everybody has moved.
void HearFighters(const Battlefield& battlefield, std::span<EnemyMech* const> listeners);
