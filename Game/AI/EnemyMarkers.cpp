/*
 * Reads from a scene's entity names where enemy mechs and wingmen are to stand. Both searches walk
 * the tree through ForEachMarker and know their entities by how the name begins. FindEnemyMarkers
 * splits a name into class and faction and, once the list is complete, has GroupEnemyMarkers
 * number the squads in place.
 */
#include "AI/EnemyMarkers.h"

#include "AI/PilotMath.h"
#include "Factions/FactionTag.h"
#include "Scene/Scene.h"

namespace {

constexpr std::string_view kEnemyMech = "Enemy mech";
constexpr float kSquadRadius = 40;

/// Calls visit(name, place) for every enabled entity.
template <typename Visitor>
void ForEachMarker(const Engine::Scene& scene, const Visitor& visit) {
    scene.Walk(scene.FirstRoot(), [&](Engine::Entity entity) {
        const Engine::Scene::EntityRecord& record = scene.Get(entity);
        if (record.VisibleInHierarchy) visit(record.Name, Engine::TransformFromMatrix(scene.GetWorldMatrix(entity)));
    });
}

} // namespace

// Skips blanks, dashes and colons after the prefix, then takes the first run of letters and
// digits: "Enemy mech Cyclops 2" gives "Cyclops". A run of digits alone is a number, not a class,
// so "Enemy mech 2" gives an empty string, as does a bare "Enemy mech".
std::string EnemyMarkerClass(std::string_view name) {
    const std::string text = StripFactionTag(name);
    if (!text.starts_with(kEnemyMech)) return {};
    const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
    const auto isLetter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); };
    const auto start = std::find_if_not(text.begin() + kEnemyMech.size(), text.end(),
                                        [](char c) { return c == ' ' || c == '-' || c == ':'; });
    const auto end = std::find_if_not(start, text.end(), [&](char c) { return isDigit(c) || isLetter(c); });
    return std::all_of(start, end, isDigit) ? std::string() : std::string(start, end);
}

std::vector<EnemyMarker> FindEnemyMarkers(const Engine::Scene& scene) {
    std::vector<EnemyMarker> markers;
    ForEachMarker(scene, [&](const std::string& name, const Engine::Transform& place) {
        if (!name.starts_with(kEnemyMech)) return;
        // Height is dropped here; only the place on the ground is kept.
        markers.push_back({.Position = {place.Position.x, 0, place.Position.z},
                           .Yaw = place.Rotation.y,
                           .Name = name,
                           .Class = EnemyMarkerClass(name),
                           .Faction = FactionTagOf(name)});
    });
    GroupEnemyMarkers(markers, kSquadRadius);
    return markers;
}

// Floods outward from each marker that has no squad yet. With a radius of 40, markers at 0, 30 and
// 60 m in a row become one squad, though the ends are 60 m apart. Old numbers are cleared first
// because 0 stands for "not reached yet".
int GroupEnemyMarkers(std::span<EnemyMarker> markers, float radius) {
    for (EnemyMarker& marker : markers) marker.Squad = 0;
    int squads = 0;
    std::vector<const EnemyMarker*> open;
    for (EnemyMarker& first : markers) {
        if (first.Squad) continue;
        first.Squad = ++squads;
        open.push_back(&first);
        while (!open.empty()) {
            const EnemyMarker& member = *open.back();
            open.pop_back();
            for (EnemyMarker& other : markers) {
                if (other.Squad || GroundDistance(member.Position, other.Position) > radius) continue;
                // Numbered when it is put on the list, not when taken off, so no marker gets there
                // twice and the loop ends.
                other.Squad = squads;
                open.push_back(&other);
            }
        }
    }
    return squads;
}

std::vector<DirectX::XMFLOAT3> FindWingmanSpawns(const Engine::Scene& scene) {
    std::vector<DirectX::XMFLOAT3> places;
    ForEachMarker(scene, [&](const std::string& name, const Engine::Transform& place) {
        if (name.starts_with("Wingman spawn")) places.push_back(place.Position);
    });
    return places;
}
