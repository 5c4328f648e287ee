/*
 * Times a frame's worth of gameplay work: shells flying through a level, particles of several
 * effects, and hitboxes that follow animated models. Each benchmark builds its world first and
 * keeps the load steady during timing, by resetting the shells, by letting the particles run
 * beforehand or by moving the models on. Shells and Particles take the number of threads as their
 * argument; the hitboxes are posed without starting workers.
 */
#include "Core/JobSystem.h"
#include "Gameplay/EffectLibrary.h"
#include "Gameplay/Firing.h"
#include "Gameplay/Hitboxes.h"
#include "Gameplay/ParticleEffectInstance.h"
#include "Gameplay/WalkerCollision.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <memory>
#include <vector>

namespace Engine {
namespace {

// Holds the workers for the length of a benchmark. The argument counts the calling thread too, so
// 8 starts seven workers and 1 starts none. Declared first in a function, it is destroyed last,
// after the objects that use the workers.
struct Workers {
    explicit Workers(const benchmark::State& state) { JobSystem::Start(static_cast<int>(state.range(0)) - 1); }
    ~Workers() { JobSystem::Stop(); }
};

/// A level with some houses and 21 targets with nine hitboxes each.
void FillLevel(CollisionWorld& world) {
    AddBoxCollider(world, {0, -1, 0}, {500, 1, 500}, false);
    // Ten houses to a row of x, each 3 further along z than the one before: house 25 stands at x =
    // 20, z = 75.
    for (int i = 0; i < 100; ++i)
        AddBoxCollider(world, {static_cast<float>(i % 10) * 40 - 180, 5, static_cast<float>(i) * 3}, {6, 5, 6}, false);
    // i / 9 is the target and i % 9 the box within it: box 20 belongs to target 2 and sits at x =
    // -160, y = 3. The boxes of one target share their owner.
    for (std::uint32_t i = 0; i < 21 * 9; ++i)
        world.AddCollider({.Shape = CollisionShape::MakeBox({1, 1, 1}),
                           .Position = {static_cast<float>(i / 9) * 20 - 200, static_cast<float>(i % 9) + 1, 200},
                           .Layer = kLayerHitboxes,
                           .Owner = {i / 9, 1},
                           .Moving = true});
}

/// One frame of 300 shells in flight.
void Shells(benchmark::State& state) {
    const Workers workers(state);
    CollisionWorld world;
    FillLevel(world);
    ProjectileSystem system;
    system.World = &world;
    // With practically endless range and lifetime and no gravity, the shells don't expire or sink
    // while they are timed. They refer to this definition by address, so it must live as long as
    // they are stepped.
    const ShotDef shot{.Range = 1e9f, .GravityScale = 0, .Lifetime = 1e9f};
    for (int i = 0; i < 300; ++i) {
        const float angle = static_cast<float>(i) * 0.02f;
        system.SpawnProjectile(
            {.Shot = &shot, .Position = {0, 20, 0}, .Velocity = {std::sin(angle) * 400, 0, std::cos(angle) * 400}});
    }
    const std::vector<ProjectileSystem::Projectile> start = system.Projectiles;
    int steps = 0;
    for (auto _ : state) {
        system.Step();
        // Puts the shells back to their start every 60 steps, so that those which hit something or
        // flew far away don't thin out the load. The copy is part of the timed work.
        if (++steps % 60 == 0) system.Projectiles = start;
    }
    state.counters["shells"] = static_cast<double>(system.Projectiles.size());
}
BENCHMARK(Shells)->Arg(1)->Arg(8)->Unit(benchmark::kMicrosecond)->UseRealTime();

/// One update and one list of draws for 20,000 particles of weather, fire and sparks.
void Particles(benchmark::State& state) {
    const Workers workers(state);
    ParticleEffect effect;
    for (const char* name : {"Rain", "Snow", "Campfire", "Spark Fountain"}) {
        const ParticleEffect part = *LoadEffect(name);
        // Repeats each effect's emitters four times to reach the wanted number of particles.
        for (int copy = 0; copy < 4; ++copy)
            effect.Emitters.insert(effect.Emitters.end(), part.Emitters.begin(), part.Emitters.end());
    }
    ParticleEffectInstance instance(3);
    // Ten seconds of simulated time before the measurement, so that the emitters have filled up.
    for (int i = 0; i < 300; ++i) instance.Update(effect, {}, 1.0f / 30);
    std::vector<ParticleDraw> draws;
    std::vector<Light> lights;
    for (auto _ : state) {
        // Clearing a vector keeps its capacity, so the lists stop allocating once they have
        // reached their size.
        draws.clear();
        lights.clear();
        instance.Update(effect, {}, 1.0f / 60);
        instance.AppendDraws(effect, draws, lights);
    }
    state.counters["particles"] = static_cast<double>(instance.ParticleCount());
}
BENCHMARK(Particles)->Arg(1)->Arg(8)->Unit(benchmark::kMicrosecond)->UseRealTime();

/// Poses nine hitboxes of each of 21 walking models.
void PosedHitboxes(benchmark::State& state) {
    CollisionWorld world;
    Skeleton skeleton;
    HitboxSetDef def;
    def.Zones.resize(7);
    for (int i = 0; i < 4; ++i) skeleton.Joints.push_back({std::string(1, static_cast<char>('a' + i)), -1, {}});
    // Three boxes go to each of the joints a, b and c, and d has none. Zones run from 0 to 6 and
    // start again, so box 8 is in zone 1; they must stay below the size set above.
    for (int i = 0; i < 9; ++i)
        def.Hitboxes.push_back({.Zone = i % 7,
                                .Joint = skeleton.Joints[static_cast<std::size_t>(i) / 3].Name,
                                .Kind = HitboxDef::Shape::Box,
                                .Centre = {0, static_cast<float>(i), 0}});
    def.Generation = 1;
    std::vector<std::unique_ptr<Hitboxes>> sets(21);
    // The sets keep pointers to the world, definition and skeleton, which are declared earlier and
    // so outlive them.
    for (auto& set : sets) {
        set = std::make_unique<Hitboxes>();
        set->World = &world;
        set->Def = &def;
        set->Skeleton = &skeleton;
    }
    std::vector<DirectX::XMFLOAT4X4> joints(4, DirectX::kIdentity4x4);
    float time = 0;
    for (auto _ : state) {
        // The models turn and walk on in each iteration, so no pose equals the last one.
        time += 1.0f / 60;
        for (std::size_t i = 0; i < sets.size(); ++i) {
            DirectX::XMFLOAT4X4 place;
            // Rotation comes first, so each model turns about its own origin and not about that of
            // the world.
            DirectX::XMStoreFloat4x4(&place, DirectX::XMMatrixRotationY(time) *
                                                 DirectX::XMMatrixTranslation(static_cast<float>(i) * 20, 0, time * 7));
            sets[i]->Update(joints, place);
        }
    }
}
BENCHMARK(PosedHitboxes)->Unit(benchmark::kMicrosecond);

} // namespace
} // namespace Engine
