#pragma once

#include "Units/GroundUnit.h"

namespace Engine {
class Scene;
}

/// The kind that an entity's name begins with: "Turret", "Tank" or "Light vehicle".
std::optional<UnitKind> UnitKindOf(std::string_view name);
/// Every enabled entity that is named like a unit, with its faction in square brackets: "Tank 2 [authority]".
std::vector<UnitSpawn> FindUnitMarkers(const Engine::Scene& scene);
