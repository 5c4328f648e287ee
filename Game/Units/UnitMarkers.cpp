/*
 * Turns the scene's visible entities whose names begin with a unit kind into spawn descriptions,
 * in the order in which the walk from the first root meets them.
 */
#include "Units/UnitMarkers.h"

#include "Factions/FactionTag.h"
#include "Scene/Scene.h"

std::optional<UnitKind> UnitKindOf(std::string_view name) {
    if (name.starts_with("Turret")) return UnitKind::Turret;
    if (name.starts_with("Tank")) return UnitKind::Tank;
    if (name.starts_with("Light vehicle")) return UnitKind::LightVehicle;
    return std::nullopt;
}

std::vector<UnitSpawn> FindUnitMarkers(const Engine::Scene& scene) {
    std::vector<UnitSpawn> markers;
    scene.Walk(scene.FirstRoot(), [&](Engine::Entity entity) {
        const Engine::Scene::EntityRecord& record = scene.Get(entity);
        const std::optional<UnitKind> kind = UnitKindOf(record.Name);
        if (!kind || !record.VisibleInHierarchy) return;
        const Engine::Transform place = Engine::TransformFromMatrix(scene.GetWorldMatrix(entity));
        // Only x, z and the rotation about y come from the world matrix. The height is set to 0,
        // whatever the marker's own.
        markers.push_back(
            {*kind, {place.Position.x, 0, place.Position.z}, place.Rotation.y, record.Name, FactionTagOf(record.Name)});
    });
    return markers;
}
