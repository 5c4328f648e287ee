#pragma once

#include "Platform/Math/Storage.h"

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {
class Scene;
}

/// Where a map puts an enemy mech: an entity that is called "Enemy mech", a class, a number and a faction, as in
/// "Enemy mech Cyclops 2 [authority]".
struct EnemyMarker {
    DirectX::XMFLOAT3 Position;
    float Yaw = 0;
    std::string Name;
    std::string Class; ///< Empty for the default one.
    std::string Faction;
    int Squad = 0; ///< From 1.
};

std::string EnemyMarkerClass(std::string_view name);
/// In the order of the scene's tree. Markers up to 40 m apart, or joined by a chain of such, are one squad.
std::vector<EnemyMarker> FindEnemyMarkers(const Engine::Scene& scene);
/// Numbers the squads and gives their count.
int GroupEnemyMarkers(std::span<EnemyMarker> markers, float radius);
/// The places of the enabled entities whose names begin with "Wingman spawn".
std::vector<DirectX::XMFLOAT3> FindWingmanSpawns(const Engine::Scene& scene);
