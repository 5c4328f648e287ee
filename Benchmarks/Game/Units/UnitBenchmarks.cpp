/*
 * Times one 60 Hz update of a unit manager filled with kMaxUnits units of two hostile factions.
 * Each iteration rebuilds the contacts and hit targets from the units, hands both to the update
 * through a frame, and leaves the units as they are for the next.
 */
#include "Factions/FactionRelations.h"
#include "Mech/FighterIds.h"
#include "Mech/MechMath.h"
#include "Units/UnitManager.h"

#include "Physics/CollisionWorld.h"

#include <benchmark/benchmark.h>

/// A full map: two sides of all kinds that fight each other.
static void FullMap(benchmark::State& state) {
    UnitManager units;
    units.SoundsEnabled = false;
    for (int i = 0; i < kMaxUnits; ++i) {
        // Parity picks the side and the remainder by 3 the kind, so both sides get all three
        // kinds. Unit 7 is kind 1 of corvane at x = 7 * 12 - 380 = -296, z = 120.
        const float side = i % 2 ? 1.0f : -1.0f;
        units.Spawn({static_cast<UnitKind>(i % 3),
                     {static_cast<float>(i) * 12 - 380, 0, side * 120},
                     side > 0 ? 180.0f : 0.0f,
                     "360",
                     i % 2 ? "corvane" : "authority"});
    }
    FactionRelations relations;
    // Relations are entered per direction, so hostility is set both ways.
    relations.Set("corvane", "authority", Relation::Hostile);
    relations.Set("authority", "corvane", Relation::Hostile);
    Engine::CollisionWorld world;

    std::vector<UnitContact> contacts;
    std::vector<HitTarget> targets;
    for (auto _ : state) {
        // Clearing keeps the capacity, so refilling need not allocate again.
        contacts.clear();
        targets.clear();
        for (const auto& unit : units.Units)
            contacts.push_back({.Id = unit->Id,
                                .AimPoint = unit->AimPoint(),
                                .Position = unit->Position,
                                .Facing = unit->Yaw,
                                .Radius = unit->Radius(),
                                .Faction = unit->Faction});
        units.AppendHitTargets(targets);
        UnitFrame frame{.Dt = 1 / 60.0f, .Collision = &world, .Contacts = contacts, .Relations = &relations};
        frame.Shots.Collision = &world;
        frame.Shots.Targets = targets;
        units.Update(frame);
    }
}
BENCHMARK(FullMap)->Unit(benchmark::kMicrosecond);
