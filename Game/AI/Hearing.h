#pragma once

#include <span>

class Battlefield;
class EnemyMech;
class Sides;

/// Lets AI mechs hear what their enemies on the battlefield do: shots, strikes and footsteps. After everybody has
/// moved.
void HearFighters(const Battlefield& battlefield, const Sides& sides, std::span<EnemyMech* const> listeners);
