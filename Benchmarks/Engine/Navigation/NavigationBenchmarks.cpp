/*
 * Times the building of a navigation mesh for a whole level, and the search for a path across it.
 * Both benchmarks load the scene, turn it into colliders and set the bounds and agent size before
 * timing starts. The path search also needs a finished mesh, so it builds one first.
 */
#include "Core/JobSystem.h"
#include "Core/Paths.h"
#include "Navigation/Navigation.h"
#include "Scene/SceneColliders.h"
#include "Scene/SceneFile.h"

#include <benchmark/benchmark.h>

namespace {

using namespace Engine;

/// The proving ground as a mech of 12 m walks it.
struct ProvingGround {
    ProvingGround() {
        SetEngineFolder("Engine");
        Scene scene;
        LoadSceneFile(FindAssetPath("Scenes/ProvingGround.scene.json"), scene);
        SceneColliders().Sync(scene, World);

        NavMeshSettings& settings = Nav.Settings;
        settings.BoundsMin = {-700, -2, -700};
        settings.BoundsMax = {700, 20, 700};
        // The bounds are 1400 m a side, which makes 2800 cells in each direction; halving the size
        // would quadruple their number.
        settings.CellSize = 0.5f;
        settings.TileSize = 128;
        settings.AgentRadius = 4;
        settings.AgentHeight = 12;
        settings.GroundHeight = 0;
    }

    CollisionWorld World;
    Navigation Nav;
};

void BuildProvingGround(benchmark::State& state) {
    ProvingGround level;
    // Ends workers that may already be running, so that the argument alone decides the number: 8
    // means seven workers and the calling thread.
    JobSystem::Stop();
    JobSystem::Start(static_cast<int>(state.range(0)) - 1);
    for (auto _ : state) benchmark::DoNotOptimize(level.Nav.Build(level.World));
    JobSystem::Stop();
}
BENCHMARK(BuildProvingGround)->ArgName("threads")->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);

void FindPathAcrossProvingGround(benchmark::State& state) {
    ProvingGround level;
    level.Nav.Build(level.World);
    std::vector<DirectX::XMFLOAT3> path;
    // From one corner of the level to the opposite one, about 1,810 m as the crow flies and 60 m
    // inside the bounds.
    for (auto _ : state) benchmark::DoNotOptimize(level.Nav.FindPath({-640, 0, -640}, {640, 0, 640}, path));
    state.counters["corners"] = static_cast<double>(path.size());
}
BENCHMARK(FindPathAcrossProvingGround)->Unit(benchmark::kMicrosecond);

} // namespace
