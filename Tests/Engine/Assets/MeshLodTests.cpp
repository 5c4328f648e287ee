/*
 * Checks on generated shapes that simplification removes triangles level by level while vertices,
 * outlines and seams stay put, and that ParallelTasks runs each body once per call. MakeSheet
 * builds an indexed grid from a placing function, and MakeBall rolls that grid into a sphere. The
 * tests pass these shapes to BuildLodChain, SimplifyMesh or BuildMeshLods and judge the levels by
 * triangle counts, errors and corner places.
 */
#include "Assets/MeshLods.h"
#include "Core/ParallelTasks.h"

#include "Physics/VectorMath.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <set>
#include <thread>

namespace Engine {
namespace {

using testing::Each;
using testing::SizeIs;

struct Shape {
    std::vector<MeshVertex> Vertices;
    std::vector<std::uint32_t> Indices;
};

/// A sheet of cells, put where the function says.
template <typename Place>
Shape MakeSheet(int columns, int rows, const Place& place) {
    Shape shape;
    for (int z = 0; z <= rows; ++z)
        for (int x = 0; x <= columns; ++x) {
            MeshVertex& vertex = shape.Vertices.emplace_back();
            vertex.Position = place(x, z);
        }
    // Vertices lie row by row, columns + 1 to a row: with 12 columns, the corner at x = 3, z = 2
    // has the index 2 * 13 + 3 = 29.
    const auto at = [&](int x, int z) { return static_cast<std::uint32_t>(z * (columns + 1) + x); };
    for (int z = 0; z < rows; ++z)
        for (int x = 0; x < columns; ++x)
            for (const std::uint32_t i :
                 {at(x, z), at(x, z + 1), at(x + 1, z), at(x + 1, z), at(x, z + 1), at(x + 1, z + 1)})
                shape.Indices.push_back(i);
    return shape;
}

/// A closed ball, 1 m in radius, with vertices of its own at every place.
Shape MakeBall(int columns, int rows) {
    constexpr float kPi = 3.14159265f;
    return MakeSheet(columns, rows, [&](int x, int z) -> XMFLOAT3 {
        // The poles are given exactly, so all vertices of an end row share one place and one
        // triangle of each cell there has no area.
        if (z == 0 || z == rows) return {0, z ? -1.0f : 1.0f, 0};
        // The modulo puts the last column exactly on the first, where a full turn through sin and
        // cos would miss by rounding.
        const float turn = 2 * kPi * static_cast<float>(x % columns) / static_cast<float>(columns);
        const float fall = kPi * static_cast<float>(z) / static_cast<float>(rows);
        return {std::sin(fall) * std::cos(turn), std::cos(fall), std::sin(fall) * std::sin(turn)};
    });
}

TEST(MeshLods, HalveABallFourTimes) {
    const Shape ball = MakeBall(40, 26);
    const std::vector<MeshLod> levels = BuildLodChain(ball.Vertices, ball.Indices);
    ASSERT_THAT(levels, SizeIs(4));
    std::size_t previous = ball.Indices.size() / 3;
    float error = 0;
    for (const MeshLod& level : levels) {
        const std::size_t triangles = level.Indices.size() / 3;
        EXPECT_LE(static_cast<double>(triangles), 0.8 * static_cast<double>(previous));
        EXPECT_GE(level.Error, error);
        // The box around the ball has sides of 2 m, so sqrt(12) is its diagonal and the limit is
        // 5% of that, about 0.17 m.
        EXPECT_LE(level.Error, 0.05f * std::sqrt(12.0f));
        EXPECT_THAT(level.Indices, Each(testing::Lt(level.Vertices.size())));
        for (const MeshVertex& vertex : level.Vertices) EXPECT_NEAR(Length(vertex.Position), 1, 1e-4f) << "none moves";
        previous = triangles;
        error = level.Error;
    }
    // 40 * 26 cells give 2,080 triangles, so the last level may keep at most 130.
    EXPECT_LE(previous, ball.Indices.size() / 3 / 16);
    EXPECT_GT(previous, 80u);
}

TEST(MeshLods, KeepOutlinesAndSeams) {
    constexpr int kSize = 12;
    Shape sheet = MakeSheet(kSize, kSize, [](int x, int z) { return XMFLOAT3{float(x), 0, float(z)}; });
    // The middle row stands twice, with other texture coordinates for the far half.
    const auto middle = static_cast<std::uint32_t>((kSize + 1) * (kSize / 2));
    for (std::uint32_t i = 0; i <= kSize; ++i) {
        MeshVertex copy = sheet.Vertices[middle + i];
        copy.Uv = {1, 1};
        sheet.Vertices.push_back(copy);
    }
    // Indices run row by row, so the second half belongs to the cells from z = 6 on. Adding 156 -
    // 78 + 13 = 91 sends vertex 78, the first of the middle row, to its copy at 169.
    for (std::size_t t = sheet.Indices.size() / 2; t < sheet.Indices.size(); ++t)
        if (std::uint32_t& i = sheet.Indices[t]; i >= middle && i <= middle + kSize)
            i += kSize * (kSize + 1) - middle + kSize + 1;

    // A target this low can't end the work early, so what is left shows what simplification
    // refuses to remove.
    const std::uint32_t target = 1;
    const auto levels = SimplifyMesh(sheet.Vertices, sheet.Indices, {&target, 1}, 0.001f);
    ASSERT_THAT(levels, SizeIs(1));
    EXPECT_EQ(levels[0].Error, 0) << "a flat sheet loses nothing";
    std::set<std::pair<float, float>> left;
    for (const std::uint32_t i : levels[0].Indices)
        left.emplace(sheet.Vertices[i].Position.x, sheet.Vertices[i].Position.z);
    for (int i = 0; i <= kSize; ++i)
        for (const auto& place : {std::pair<float, float>(i, 0), {i, kSize}, {0, i}, {kSize, i}, {i, kSize / 2}})
            EXPECT_TRUE(left.contains(place)) << place.first << ", " << place.second;
    // The outline has 4 * 12 = 48 places and the seam adds 11 between its ends. Its doubled
    // vertices count once, as the set holds places.
    EXPECT_EQ(left.size(), 5u * kSize - 1) << "nothing else";
}

TEST(MeshLods, AreNotForSmallMeshesNorThoseWithHoles) {
    const auto flat = [](int x, int z) { return XMFLOAT3{float(x), 0, float(z)}; };
    const Shape small = MakeSheet(9, 7, flat), large = MakeSheet(16, 16, flat);
    EXPECT_TRUE(BuildLodChain(small.Vertices, small.Indices).empty());
    ModelData model;
    model.Parts.resize(2);
    model.Parts[1].AlphaCutoff = 0.5f;
    // Both meshes are the same 512 triangles, so only the cutoff can make the difference.
    model.Meshes.assign(2, {large.Vertices, large.Indices, "Sheet", {}});
    for (std::size_t i = 0; i < 2; ++i) BuildMeshLods(model, i);
    EXPECT_FALSE(model.Meshes[0].Lods.empty());
    EXPECT_TRUE(model.Meshes[1].Lods.empty());
}

TEST(ParallelTasks, RunsEveryBodyOnceWhoeverCalls) {
    std::vector<std::atomic<int>> runs(1000);
    const auto count = [&] {
        ParallelTasks(
            runs.size(), [&](std::size_t i) { ++runs[i]; }, "Count");
    };
    count();
    // The join comes before the counts are read, so the second call has ended and each body must
    // have run exactly twice.
    std::thread(count).join();
    for (const std::atomic<int>& run : runs) EXPECT_EQ(run, 2);
}

} // namespace
} // namespace Engine
