/*
 * Loads a map with its dummies and prepares two lists of the same targets, one hit on section
 * boxes and one on registered hitboxes. It also collects the solid boxes and the area in which
 * shooters are placed.
 */
#include "Checks/ProjectileFixtures.h"

#include <algorithm>

std::unique_ptr<ShootingMap> ShootingMap::Load(std::string_view name, const MechClass& mechClass) {
    auto map = std::make_unique<ShootingMap>();
    map->Name = name;
    if (!map->World.LoadMap(FindMapPath(name))) return nullptr;

    // Placements and class go in before Reset, and the targets are read after it.
    map->Dummies.Placements = map->World.Dummies;
    map->Dummies.Class = mechClass;
    map->Dummies.Reset();
    // Both lists start equal; only OnHitboxes gets registrations below, paired with the dummies by
    // index.
    map->OnBoxes = map->OnHitboxes = map->Dummies.Targets();
    for (const Engine::ColliderDesc& collider : map->World.Collision.Colliders())
        if (collider.IsLive() && collider.Layer == Engine::kLayerWorld)
            map->Level.push_back(collider.Shape.WorldBounds(collider.GetPose()));
    for (std::size_t i = 0; i < map->OnHitboxes.size(); ++i) {
        const TargetDummy& dummy = map->Dummies.Dummies[i];
        HitTarget& target = map->OnHitboxes[i];
        const MechHitboxSet* set = RegisterMechHitboxes(map->Table, map->World.Collision, target.Id,
                                                        dummy.Controller.State(), {}, &dummy.Health, "Target dummy");
        // A pointer, not a copy, so the registration must last as long as the target.
        target.Hitboxes = &set->Registration;
    }

    constexpr float kMargin = 40;
    const auto cover = [&](float minX, float minZ, float maxX, float maxZ) {
        // The bounds start inverted, so the first box sets them: 10 to 30 in x gives -30 to 70.
        map->MinX = std::min(map->MinX, minX - kMargin);
        map->MinZ = std::min(map->MinZ, minZ - kMargin);
        map->MaxX = std::max(map->MaxX, maxX + kMargin);
        map->MaxZ = std::max(map->MaxZ, maxZ + kMargin);
    };
    for (const Aabb& box : map->Level) cover(box.Min.x, box.Min.z, box.Max.x, box.Max.z);
    for (const DummyPlacement& dummy : map->World.Dummies)
        cover(dummy.Position.x, dummy.Position.z, dummy.Position.x, dummy.Position.z);
    return map;
}

// Works on its own copy, so the caller's weapon keeps its values.
WeaponDef WithoutPauses(WeaponDef weapon) {
    weapon.CooldownSeconds = weapon.RecoilDegrees = weapon.RecoilSeconds = weapon.SpinUpSeconds = weapon.SpinHeat = 0;
    weapon.Ammo = weapon.Magazine = 0;
    return weapon;
}
