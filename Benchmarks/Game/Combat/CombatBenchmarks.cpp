/*
 * Times combat between mechs: firing weapons, posing hitboxes and casting rays at them. The
 * benchmarks share a battle that sets up houses and a ring of mechs. PoseHitboxes must run before
 * Fire or a ray cast, since it fills both the section boxes and the list of targets that these
 * read. Targets point into the mechs and the hitbox table instead of holding copies, so they have
 * to be posed again whenever the mechs move.
 */
#include "Combat/MechHitboxes.h"
#include "Combat/WeaponFlight.h"
#include "Combat/WeaponSystem.h"

#include "Mech/Loadout.h"
#include "Mech/MechClass.h"
#include "Mech/MechController.h"
#include "Mech/WorldCast.h"

#include "Core/JobSystem.h"
#include "Core/Paths.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <memory>

namespace {

/// Mechs in a ring among houses, all aiming at their neighbours' middle.
struct Battle {
    explicit Battle(int count) {
        std::vector<Aabb> houses{{{-400, -1, -400}, {400, 0, 400}}};
        for (int i = 0; i < 200; ++i) {
            const float x = static_cast<float>(i % 20) * 40 - 400, z = static_cast<float>(i) * 4 - 400;
            // Keeps the middle free for the ring of mechs, whose radius is 80. Candidate 110 would
            // stand at (0, 40) and is dropped; candidate 0 at (-400, -400) stays.
            if (std::hypot(x, z) > 120) houses.push_back({{x, 0, z}, {x + 12, 10, z + 12}});
        }
        BuildBoxColliders(World, houses);
        for (int i = 0; i < count; ++i) {
            const float angle = static_cast<float>(i) * 360 / static_cast<float>(count);
            auto& mech = Mechs.emplace_back(std::make_unique<Mech>());
            // Going 80 backwards from the centre along its own heading leaves each mech facing the
            // centre.
            const GroundVector place = ForwardOf(angle) * -80;
            mech->Controller.Reset(StandardClass("Cyclops"), {place.X, 0, place.Z}, angle);
        }
    }

    struct Mech {
        MechController Controller;
        std::array<SectionBox, 9> Boxes;
        WeaponSystem Weapons;
    };

    // Rebuilds the targets from the mechs' present state. A target's id is the mech's index, the
    // same number that Fire passes as OwnId. Pruning comes last, when each mech has registered its
    // hitboxes for this round.
    void PoseHitboxes() {
        Targets.clear();
        for (std::size_t i = 0; i < Mechs.size(); ++i) {
            Mech& mech = *Mechs[i];
            mech.Controller.State().SectionBoxes(mech.Boxes);
            const MechHitboxSet* set =
                RegisterMechHitboxes(Hitboxes, World, static_cast<int>(i), mech.Controller.State());
            HitTarget& target = Targets.emplace_back();
            target.Id = static_cast<int>(i);
            target.Boxes = mech.Boxes.data();
            target.BoxCount = mech.Boxes.size();
            target.Heading = mech.Controller.State().TorsoHeading;
            target.Hitboxes = &set->Registration;
        }
        PruneMechHitboxes(Hitboxes);
    }

    void Fire(float dt) {
        for (std::size_t i = 0; i < Mechs.size(); ++i) {
            Mech& mech = *Mechs[i];
            // Describes the world as this mech sees it. The callback adds up the damage of the
            // hits, and since it captures the battle, it is valid only while the battle exists.
            const ShotWorld world{
                .Collision = &World,
                .Targets = Targets,
                .OwnId = static_cast<int>(i),
                .OwnBoxes = mech.Boxes,
                .OnHit = [this](const Hit&, float damage, DamageType, const WeaponDef&) { Damage += damage; }};
            // The target is half the ring away, so with eight mechs number 1 aims at number 5 and
            // number 6 at number 2. Section box 2 gives the point to aim at.
            const DirectX::XMFLOAT3& aim = Mechs[(i + Mechs.size() / 2) % Mechs.size()]->Boxes[2].Centre;
            mech.Weapons.Update(dt, mech.Controller, nullptr, {true, true, true, true}, aim, world);
        }
    }

    Engine::CollisionWorld World;
    MechHitboxTable Hitboxes;
    // Held by pointer so that a mech keeps its address when the vector grows; targets point at its
    // boxes.
    std::vector<std::unique_ptr<Mech>> Mechs;
    std::vector<HitTarget> Targets;
    double Damage = 0;
};

/// One frame of eight mechs that fire everything they can carry.
void EightMechsFiring(benchmark::State& state) {
    Engine::SetEngineFolder("Engine"); // next to it are the weapons' files
    Engine::JobSystem::Start(static_cast<int>(state.range(0)) - 1);
    Battle battle(8);
    for (auto& mech : battle.Mechs) {
        std::vector<WeaponMount> mounts;
        // Appends a mount and fills it in place. The weapon's file must load, since the result is
        // dereferenced unchecked.
        const auto add = [&mounts](const char* name, int slot, int group) {
            mounts.emplace_back();
            mounts.back().Def = *LoadWeaponDef(name);
            mounts.back().Def.Ammo = mounts.back().Def.Magazine = 0;
            mounts.back().Slot = slot;
            mounts.back().Group = group;
        };
        add("MachineGun", 5, 1);
        add("RotaryCannon", 5, 1);
        add("HeadGuns", 0, 1);
        add("Laser", 4, 2);
        add("Bazooka", 5, 2);
        add("HeatAxe", 4, 3);
        mech->Weapons.SetMounts(std::move(mounts));
    }
    // Once is enough here, because nothing in the loop moves the mechs.
    battle.PoseHitboxes();
    // Two simulated seconds of firing beforehand, so that the timed frames have shots in flight.
    for (int i = 0; i < 120; ++i) battle.Fire(1.0f / 60);
    for (auto _ : state) battle.Fire(1.0f / 60);
    // A sum over the warm-up and the timed frames, so it grows with the number of iterations.
    state.counters["damage"] = battle.Damage;
    Engine::JobSystem::Stop();
}
BENCHMARK(EightMechsFiring)->Arg(1)->Arg(8)->Unit(benchmark::kMicrosecond)->UseRealTime();

/// Poses the hitboxes of 21 walking mechs.
void MechHitboxesPosed(benchmark::State& state) {
    Battle battle(21);
    for (auto _ : state) {
        for (auto& mech : battle.Mechs) {
            DirectX::XMFLOAT3 position = mech->Controller.State().Position;
            // Moves each mech a little in every iteration, so that its hitboxes have to be placed
            // anew.
            position.x += 0.1f;
            mech->Controller.CarryTo(position);
        }
        battle.PoseHitboxes();
    }
}
BENCHMARK(MechHitboxesPosed)->Unit(benchmark::kMicrosecond);

/// A thousand rays at twelve mechs.
void ThousandRaysAtHitboxes(benchmark::State& state) {
    Battle battle(12);
    battle.PoseHitboxes();
    for (auto _ : state) {
        int hits = 0;
        for (int i = 0; i < 1000; ++i) {
            // Steps of 0.36 degrees take the thousand rays once around the circle. They start at
            // the centre, at a height of 8, and their range of 300 reaches well past the ring; no
            // house stands in between.
            const GroundVector direction = ForwardOf(static_cast<float>(i) * 0.36f);
            hits += CastRay({0, 8, 0}, {direction.X, 0, direction.Z}, 300, &battle.World, battle.Targets).has_value();
        }
        benchmark::DoNotOptimize(hits);
    }
}
BENCHMARK(ThousandRaysAtHitboxes)->Unit(benchmark::kMicrosecond);

} // namespace
