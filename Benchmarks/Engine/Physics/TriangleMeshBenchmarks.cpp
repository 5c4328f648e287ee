/*
 * Times the building of a triangle mesh and ray casts against it, directly and through a collision
 * world. The benchmarks share one model, generated on first use. Both ray benchmarks make the same
 * rays from a fixed seed, so the difference between their times shows what the world adds to the
 * bare mesh.
 */
#include "Physics/CollisionWorld.h"
#include "Physics/TriangleMesh.h"
#include "Physics/VectorMath.h"

#include <benchmark/benchmark.h>

#include <random>

namespace {

using Engine::XMFLOAT3;
using namespace Engine;

struct Model {
    std::vector<XMFLOAT3> Vertices;
    std::vector<std::uint32_t> Indices;
};

/// A wavy ball of 100,352 triangles, 10 m across.
const Model& GetModel() {
    static const Model s_Model = [] {
        constexpr std::uint32_t kRows = 224, kColumns = 224;
        Model model;
        for (std::uint32_t row = 0; row <= kRows; ++row) {
            // One column more than there are quads: the last lies on the first, so each row has
            // 225 vertices and closes without wrapping indices.
            for (std::uint32_t column = 0; column <= kColumns; ++column) {
                // The small offsets keep the first and last row just off the poles, about 0.00014
                // radians away. On the poles themselves a row would shrink to a point and its
                // triangles would have no area.
                const float pitch = 3.1415927f * (static_cast<float>(row) + 0.01f) / (kRows + 0.02f);
                const float yaw = 6.2831853f * static_cast<float>(column) / kColumns;
                // Lies between 4.7 and 5.3. The factor of yaw must be a whole number, or the
                // surface would jump where the last column meets the first.
                const float radius = 5 + 0.3f * std::sin(9 * yaw) * std::sin(11 * pitch);
                model.Vertices.push_back(
                    XMFLOAT3{std::sin(pitch) * std::cos(yaw), std::cos(pitch), std::sin(pitch) * std::sin(yaw)} *
                    radius);
                if (row == kRows || column == kColumns) continue;
                // Row 1, column 0 gives i = 225 and below = 450, hence the triangles 225, 450, 451
                // and 225, 451, 226.
                const std::uint32_t i = row * (kColumns + 1) + column, below = i + kColumns + 1;
                for (const std::uint32_t index : {i, below, below + 1, i, below + 1, i + 1})
                    model.Indices.push_back(index);
            }
        }
        return model;
    }();
    return s_Model;
}

struct Ray {
    XMFLOAT3 Origin, Direction;
};

/// From all around towards points in the ball: most of them hit, none follows another.
std::vector<Ray> MakeRays() {
    std::mt19937 engine(7);
    std::normal_distribution<float> normal;
    // Normalizing three normally distributed numbers gives directions spread evenly over the
    // sphere.
    const auto direction = [&] { return Normalize(XMFLOAT3{normal(engine), normal(engine), normal(engine)}); };
    std::vector<Ray> rays(1 << 16);
    for (Ray& ray : rays) {
        // Rays start at 12, well outside the ball, and aim at points 4.5 from its centre, just
        // inside the smallest radius. Such a point is at most 16.5 away, so the casts' limit of
        // 100 doesn't cut a ray short.
        ray.Origin = direction() * 12;
        ray.Direction = Normalize(direction() * 4.5f - ray.Origin);
    }
    return rays;
}

void BuildMesh(benchmark::State& state) {
    const Model& model = GetModel();
    for (auto _ : state) benchmark::DoNotOptimize(MakeTriangleMesh(model.Vertices, model.Indices));
}

void RayCastMesh(benchmark::State& state) {
    const auto mesh = MakeTriangleMesh(GetModel().Vertices, GetModel().Indices);
    const std::vector<Ray> rays = MakeRays();
    std::size_t i = 0, hits = 0;
    for (auto _ : state) {
        const Ray& ray = rays[i++ % rays.size()];
        RayHit hit;
        hits += mesh->RayCast(ray.Origin, ray.Direction, 100, hit);
    }
    state.SetItemsProcessed(state.iterations());
    // The share of rays that hit, from 0 to 1. Summing the results also keeps the casts from being
    // optimized away.
    state.counters["hits"] = static_cast<double>(hits) / static_cast<double>(state.iterations());
}

void RayCastWorld(benchmark::State& state) {
    CollisionWorld world;
    world.AddCollider({.Shape = CollisionShape::MakeMesh(MakeTriangleMesh(GetModel().Vertices, GetModel().Indices))});
    const std::vector<Ray> rays = MakeRays();
    std::size_t i = 0;
    for (auto _ : state) {
        const Ray& ray = rays[i++ % rays.size()];
        benchmark::DoNotOptimize(world.RayCast(ray.Origin, ray.Direction, 100));
    }
    state.SetItemsProcessed(state.iterations());
}

BENCHMARK(BuildMesh)->Unit(benchmark::kMillisecond);
BENCHMARK(RayCastMesh);
BENCHMARK(RayCastWorld);

} // namespace
