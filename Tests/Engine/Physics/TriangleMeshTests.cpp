/*
 * Checks a triangle mesh's searches against a plain loop over its Triangles(), which is slow but
 * easy to trust as the measure. Source, the number of a triangle in the index list it was made
 * from, is what the two results are compared by. Hand-made meshes cover input that must be left
 * out or refused, and random ones cover rays, box walks and sweeps. A mesh that can't be made
 * comes back as null, so the tests check the pointer where that matters.
 */
#include "Physics/RayTests.h"
#include "RandomScenes.h"

#include <gmock/gmock.h>

#include <set>

namespace Engine {
namespace {

using ::testing::ElementsAre;

TEST(TriangleMesh, LeavesOutWhatIsNoTriangle) {
    const std::vector<XMFLOAT3> vertices = {{0, 0, 0}, {1, 0, 0}, {0, 0, 1}, {1, 0, 1}, {NAN, 0, 0}};
    // In order, the triples repeat a corner, name vertex 5 of only five, use the NaN vertex, and
    // then give two good triangles; the last 0 has no partners. The good ones are triples 3 and 4,
    // so leaving others out must not renumber them.
    const std::vector<std::uint32_t> indices = {0, 1,      1, /**/ 0, 1,      5, /**/ 0, 1,
                                                4, /**/ 0, 2, 1,      /**/ 1, 2, 3,      /**/ 0};
    const auto mesh = MakeTriangleMesh(vertices, indices);
    ASSERT_TRUE(mesh);
    std::vector<std::uint32_t> sources;
    for (const auto& triangle : mesh->Triangles()) sources.push_back(triangle.Source);
    EXPECT_THAT(sources, ::testing::UnorderedElementsAre(3, 4));
    EXPECT_EQ(mesh->GetBounds(), (Bounds{{0, 0, 0}, {1, 0, 1}}));

    // A triangle without area and a leftover index leave nothing to keep, which gives null rather
    // than an empty mesh.
    EXPECT_FALSE(MakeTriangleMesh(vertices, std::vector<std::uint32_t>{0, 1, 1, 2}));
    EXPECT_FALSE(MakeTriangleMesh({}, {}));
}

TEST(TriangleMesh, RaysAgreeWithTryingEveryTriangle) {
    RandomScenes random;
    for (const int size : {1, 5, 9, 3000, 40000}) {
        const auto mesh = random.Mesh(size, 10, 2);
        int hits = 0;
        for (int i = 0; i < 400; ++i) {
            const XMFLOAT3 origin = random.Point(12);
            // Each eighth ray is vertical, up for i = 8 and down for i = 16, because directions
            // with zero components are an edge case for box tests.
            const XMFLOAT3 direction = i % 8 ? random.Direction() : XMFLOAT3{0, i % 16 ? 1.0f : -1.0f, 0};
            // Serves as both limit and result below, so each hit shortens the ray for the
            // triangles after it and the last one accepted is the nearest.
            float nearest = 30;
            std::uint32_t source = 0;
            bool expected = false;
            for (const auto& t : mesh->Triangles())
                if (RayTriangle(origin, direction, t.A, t.B, t.C, nearest, nearest)) {
                    expected = true;
                    source = t.Source;
                }
            RayHit hit;
            ASSERT_EQ(mesh->RayCast(origin, direction, 30, hit), expected);
            if (expected) {
                EXPECT_NEAR(hit.Distance, nearest, 1e-4f);
                EXPECT_EQ(hit.Feature, source);
                EXPECT_LE(Dot(hit.Normal, direction), 0);
            }
            hits += expected;
        }
        // Large meshes must be hit often, or the comparison would mostly be of misses; -1 asks
        // nothing of the small ones.
        EXPECT_GT(hits, size >= 3000 ? 50 : -1);
    }
}

TEST(TriangleMesh, RaysDontSlipBetweenTriangles) {
    // A floor of 40 x 40 squares, looked at along its edges and corners.
    const auto mesh = MakeTerrain(40, 1, [](float, float) { return 0.0f; });
    RayHit hit;
    // Half steps from -19.5 to 19.5: even numbers fall on the lines between squares, odd ones on
    // the middles, where the diagonals pass. The outer rim is left out.
    for (int i = 1; i < 80; ++i)
        for (int j = 1; j < 80; ++j)
            ASSERT_TRUE(mesh->RayCast({0.5f * i - 20, 5, 0.5f * j - 20}, {0, -1, 0}, 10, hit)) << i << ", " << j;
}

TEST(TriangleMesh, WalksMeetEveryTriangleInReach) {
    RandomScenes random;
    const auto mesh = random.Mesh(2000, 10, 1);
    const auto boxOf = [](const TriangleMesh::Triangle& t) {
        return Bounds{
            {std::min({t.A.x, t.B.x, t.C.x}), std::min({t.A.y, t.B.y, t.C.y}), std::min({t.A.z, t.B.z, t.C.z})},
            {std::max({t.A.x, t.B.x, t.C.x}), std::max({t.A.y, t.B.y, t.C.y}), std::max({t.A.z, t.B.z, t.C.z})}};
    };
    for (int i = 0; i < 100; ++i) {
        const XMFLOAT3 center = random.Point(10), half{0.5f, random.Number(0, 2), 1}, direction = random.Direction();
        const Bounds box{center - half, center + half};
        std::set<std::uint32_t> inBox, along;
        mesh->ForTrianglesInBox(box, [&](const TriangleMesh::Triangle& t) { inBox.insert(t.Source); });
        // The callback hands back the distance it was given, and the walk must then still cover
        // its full reach.
        mesh->ForEachAlong(center, half, direction, 5, [&](const TriangleMesh::Triangle& t, float distance) {
            along.insert(t.Source);
            return distance;
        });
        const BoxSweep sweep(center, half, direction);
        float distance;
        for (const auto& triangle : mesh->Triangles()) {
            // Both checks only demand that nothing is missed; a walk may report more than it needs
            // to. The sweep is checked to 4.99 instead of 5, so rounding at the very end can't
            // decide.
            EXPECT_TRUE(!boxOf(triangle).Overlaps(box) || inBox.contains(triangle.Source));
            EXPECT_TRUE(!sweep.Enters(boxOf(triangle), 4.99f, distance) || along.contains(triangle.Source));
        }
        // Without this, a walk that simply visits all 2000 triangles would pass.
        EXPECT_LT(inBox.size(), 1000u);
    }
}

TEST(TriangleMesh, TransformedCopiesKeepTheirSources) {
    const auto mesh = RandomScenes().Mesh(50, 5, 1);
    const auto twice = mesh->Transformed({{{2, 0, 0, 0}, {0, 2, 0, 0}, {0, 0, 2, 0}, {0, 0, 0, 1}}});
    ASSERT_EQ(twice->Triangles().size(), mesh->Triangles().size());
    // Doubling is exact in floating point, so the bounds can be compared without a tolerance.
    EXPECT_EQ(twice->GetBounds(), (Bounds{mesh->GetBounds().Min * 2, mesh->GetBounds().Max * 2}));
    EXPECT_FALSE(mesh->Transformed({{{INFINITY, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}}));
}

} // namespace
} // namespace Engine
