/*
 * Times one step of the physics world for three piles of boxes that load the solver differently:
 * one large island, many small ones, and a wide wall. Each benchmark passes its building function
 * to Run, which lets the pile settle before it times further steps. The argument is the number of
 * threads, including the calling one.
 */
#include "Core/JobSystem.h"
#include "Physics/PhysicsWorld.h"

#include <benchmark/benchmark.h>

namespace {

using Engine::PhysicsWorld;

/// A pyramid of 14 storeys, in which every box stands on four others: 1015 boxes, one island.
void BuildPyramid(PhysicsWorld& world) {
    constexpr float kPitch = 1.25f;
    for (int storey = 0; storey < 14; ++storey) {
        const int width = 14 - storey;
        // Centres each storey on the origin. The widest starts at -8.125 and the next at -7.5,
        // half a pitch further in, which puts each box above the middle of four.
        const float start = -0.5f * kPitch * static_cast<float>(width - 1);
        for (int x = 0; x < width; ++x)
            for (int z = 0; z < width; ++z)
                world.AddBox({start + kPitch * static_cast<float>(x), 0.5f + static_cast<float>(storey),
                              start + kPitch * static_cast<float>(z)},
                             {1, 1, 1});
    }
}

/// A hundred towers of ten boxes, each an island.
void BuildTowers(PhysicsWorld& world) {
    for (int tower = 0; tower < 100; ++tower)
        for (int storey = 0; storey < 10; ++storey)
            world.AddBox({2.0f * static_cast<float>(tower % 10), 0.5f + static_cast<float>(storey),
                          2.0f * static_cast<float>(tower / 10)},
                         {1, 1, 1});
}

/// A wall of 1,000 boxes in a running bond.
void BuildWall(PhysicsWorld& world) {
    for (int row = 0; row < 25; ++row)
        for (int i = 0; i < 40; ++i)
            world.AddBox(
                {1.05f * static_cast<float>(i) + 0.5f * static_cast<float>(row % 2), 0.5f + static_cast<float>(row), 0},
                {1, 1, 1});
}

void Run(benchmark::State& state, void (*build)(PhysicsWorld&)) {
    Engine::JobSystem::Start(static_cast<int>(state.range(0)) - 1);
    PhysicsWorld world;
    build(world);
    // Boxes at rest could otherwise fall asleep, and the steps would then measure next to nothing.
    for (std::uint32_t i = 0; i < world.Bodies().size(); ++i) world.GetBody(i).CanSleep = false;
    // Two simulated seconds in which the boxes settle, so that the timed steps see lasting
    // contacts.
    for (int i = 0; i < 120; ++i) world.Step(1.0f / 60);
    for (auto _ : state) world.Step(1.0f / 60);
    state.counters["contacts"] = world.Statistics().TouchingContacts;
    state.counters["pairs"] = world.Statistics().CandidatePairs;
    Engine::JobSystem::Stop();
}

void Pyramid(benchmark::State& state) {
    Run(state, BuildPyramid);
}
void Towers(benchmark::State& state) {
    Run(state, BuildTowers);
}
void Wall(benchmark::State& state) {
    Run(state, BuildWall);
}

BENCHMARK(Pyramid)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Towers)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Wall)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
