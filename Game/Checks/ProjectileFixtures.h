#pragma once

#include "Checks/Checker.h"
#include "Checks/MechFixtures.h"

#include "Combat/MechHitboxes.h"
#include "Combat/TargetDummies.h"
#include "World/GameWorld.h"

#include <memory>
#include <string_view>
#include <vector>

// What the projectile checks share: a map to shoot over, and guns that fire at every pull.

/// A map with its target dummies, which can be hit on their section boxes or on their hitboxes.
struct ShootingMap {
    /// Null when the map can't be read.
    static std::unique_ptr<ShootingMap> Load(std::string_view name, const MechClass& mechClass);
    const std::vector<HitTarget>& Targets(bool onHitboxes) const { return onHitboxes ? OnHitboxes : OnBoxes; }

    std::string Name;
    GameWorld World; ///< Before the table, whose hitboxes live in it.
    TargetDummies Dummies;
    MechHitboxTable Table;
    std::vector<HitTarget> OnBoxes, OnHitboxes;
    std::vector<Aabb> Level; ///< What is solid.
    float MinX = 1e9f, MinZ = 1e9f, MaxX = -1e9f, MaxZ = -1e9f;
};

/// A mech that shoots over a map, and is in its own way.
struct Marksman : TargetMech {
    using TargetMech::TargetMech;
    ShotWorld See(const ShootingMap& map, bool onHitboxes) const {
        return {.Collision = &map.World.Collision,
                .Targets = map.Targets(onHitboxes),
                .OwnId = 1,
                .OwnBoxes = Boxes,
                .OnHit = {}};
    }
};

/// The weapon without anything that keeps it from firing in every frame.
WeaponDef WithoutPauses(WeaponDef weapon);

// GunChecks.cpp: the spread, the drop and the impacts of shells, and what they cost.
void CheckSpread(Checker& checker, const MechClass& mechClass);
void CheckDropAndImpacts(Checker& checker, const MechClass& mechClass);
void CheckShellCost(Checker& checker, const ShootingMap& map, const MechClass& mechClass, bool onHitboxes);

/// Ends the map's name in the labels of the checks that run twice.
inline std::string_view HitboxText(bool onHitboxes) {
    return onHitboxes ? " on the skinned hitboxes (#32)" : "";
}
