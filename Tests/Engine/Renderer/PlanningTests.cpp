/*
 * Checks the renderer's planning on plain data, with no device: mip chains and their streaming
 * budget, mesh shapes, packed lights, decal binning and present timing. Each test builds its own
 * input and compares the result with numbers worked out by hand. Where a test passes the same
 * output to several calls, each call must replace what the last one left. The present tests pass
 * in the time themselves, so nothing waits on a real clock.
 */
#include "Renderer/DecalGrid.h"
#include "Renderer/FrameConstants.h"
#include "Renderer/MeshTable.h"
#include "Renderer/PresentWatch.h"
#include "Renderer/TextureMips.h"

#include <cmath>
#include <gtest/gtest.h>

namespace Engine {
namespace {

using namespace RendererDetail;

// Builds a zero-filled square texture with its whole mip chain: a size of 8 gives sides of 8, 4, 2
// and 1, and a size of 0 gives no levels.
TextureData MakeTexture(TextureKind kind, std::uint32_t size) {
    TextureData data;
    data.Kind = kind;
    for (std::uint32_t side = size; side > 0; side /= 2)
        data.Levels.push_back({side, side, std::vector<std::uint8_t>(TextureLevelBytes(kind, side, side))});
    return data;
}

// ---- Textures ----

TEST(TextureData, ChecksEveryLevel) {
    EXPECT_TRUE(MakeTexture(TextureKind::Bc1, 8).IsValid());
    // Six texels aren't a whole number of 4x4 blocks.
    EXPECT_FALSE(MakeTexture(TextureKind::Bc1, 6).IsValid());
    EXPECT_FALSE(TextureData{}.IsValid());
    TextureData texture = MakeTexture(TextureKind::Rgba8, 8);
    EXPECT_TRUE(texture.IsValid());
    // Level 2 is 2x2 and needs 16 bytes; with 15 it must fail although the levels above it are
    // intact.
    texture.Levels[2].Bytes.pop_back();
    EXPECT_FALSE(texture.IsValid());
}

TEST(TextureData, AveragesLevelsInLight) {
    const std::uint8_t checker[] = {0, 0, 0, 10, 255, 255, 255, 20, 255, 255, 255, 30, 0, 0, 0, 42};
    const std::vector<TextureLevel> srgb = GenerateMips(checker, 2, 2, true),
                                    linear = GenerateMips(checker, 2, 2, false);
    ASSERT_EQ(srgb.size(), 2u);
    // Half the light is 0.5, and 255 * 0.5^(1/2.2) gives 186; the exact sRGB curve would give 188.
    // Alpha is averaged as it stands: 102 / 4 = 25.5, rounded up to 26.
    EXPECT_EQ(srgb[1].Bytes, (std::vector<std::uint8_t>{186, 186, 186, 26}));
    EXPECT_EQ(linear[1].Bytes[0], 128);
    // The short side stops at 1 while the long one goes on halving: 4x1, 2x1, 1x1.
    EXPECT_EQ(GenerateMips(std::vector<std::uint8_t>(16), 4, 1, false).size(), 3u);
}

TEST(TextureMips, PlansWhatMayStream) {
    const TextureMipPlan large = PlanTextureMips(MakeTexture(TextureKind::Rgba8, 4096));
    // Level 6 is 64x64. From there down the chain holds 5461 texels of 4 bytes, which makes 21844.
    EXPECT_EQ(large.Tail, 6u);
    EXPECT_EQ(large.BytesFrom(6), 21844u);
    // A half of 50 texels can't begin a block-compressed texture, so all of it stays.
    EXPECT_EQ(PlanTextureMips(MakeTexture(TextureKind::Bc1, 100)).Tail, 0u);
}

TEST(TextureMips, DropsWhatNobodySeesFirst) {
    // The third plan keeps its default LastSeen and priority, so it is the one to give way first.
    std::vector<TextureMipPlan> plans(3, PlanTextureMips(MakeTexture(TextureKind::Rgba8, 1024)));
    plans[0].LastSeen = 100;
    plans[0].Priority = 0.9f;
    plans[1].LastSeen = 100;
    plans[1].Priority = 0.1f;
    std::vector<std::uint32_t> levels;
    const std::uint64_t one = plans[0].BytesFrom(0);

    TextureMipChoice choice = ChooseTextureMips(plans, one * 4, 100, 1, 0, levels);
    EXPECT_EQ(levels, (std::vector<std::uint32_t>{0, 0, 0}));
    // Three full chains don't fit in 2.5, but two and a 64x64 tail do.
    choice = ChooseTextureMips(plans, one * 5 / 2, 100, 1, 0, levels);
    EXPECT_EQ(levels, (std::vector<std::uint32_t>{0, 0, 4}));
    // Dropping the top level leaves about a quarter of a chain, so this comes to 1 + 0.25 + a
    // tail, within 1.5. The less important of the two visible textures pays for it.
    choice = ChooseTextureMips(plans, one * 3 / 2, 100, 1, 0, levels);
    EXPECT_EQ(levels, (std::vector<std::uint32_t>{0, 1, 4}));
    EXPECT_FALSE(choice.OverBudget);
    // Only the second texture counts as below target; the unseen one doesn't, though it is down to
    // its tail.
    EXPECT_EQ(choice.BelowTarget, 1u);
    // Even a budget of nothing can't push a texture below its tail.
    ChooseTextureMips(plans, 0, 100, 1, 0, levels);
    EXPECT_EQ(levels, (std::vector<std::uint32_t>{4, 4, 4}));

    // With room again, the most important one is restored first.
    for (TextureMipPlan& plan : plans) plan.Current = 4;
    ChooseTextureMips(plans, one + one / 3, 100, 1, 0, levels);
    EXPECT_EQ(levels, (std::vector<std::uint32_t>{0, 1, 4}));
}

// ---- Meshes and lights ----

TEST(MeshShapes, AreAMetreAcross) {
    const MeshShape plane = MakePlane(), cube = MakeCube(), sphere = MakeSphere();
    EXPECT_EQ(plane.Vertices.size(), 4u);
    EXPECT_EQ(cube.Indices.size(), 36u);
    // The counts fit six cube faces of 16x16 quads: 6 * 17 * 17 vertices and 6 * 16 * 16 * 6
    // indices.
    EXPECT_EQ(sphere.Vertices.size(), 1734u);
    EXPECT_EQ(sphere.Indices.size(), 9216u);
    EXPECT_NEAR(TexelDensity(cube.Vertices, cube.Indices), 1, 1e-5f);
    for (const MeshVertex& v : sphere.Vertices)
        EXPECT_NEAR(std::hypot(v.Position.x, v.Position.y, v.Position.z), 0.5f, 1e-5f);
    // Clockwise seen from outside: the triangle's normal points with the vertices' normals.
    for (std::size_t i = 0; i < sphere.Indices.size(); i += 3) {
        const auto &a = sphere.Vertices[sphere.Indices[i]].Position,
                   &b = sphere.Vertices[sphere.Indices[i + 1]].Position,
                   &c = sphere.Vertices[sphere.Indices[i + 2]].Position;
        const float ux = b.x - a.x, uy = b.y - a.y, uz = b.z - a.z, vx = c.x - a.x, vy = c.y - a.y, vz = c.z - a.z;
        // The sphere is centred on the origin, so a corner's position serves as its outward
        // normal. A triangle without area gives 0 and fails too.
        EXPECT_GT((uy * vz - uz * vy) * a.x + (uz * vx - ux * vz) * a.y + (ux * vy - uy * vx) * a.z, 0);
    }
}

TEST(PackLight, HoldsConesWithinEachOther) {
    const auto cosine = [](float degrees) { return std::cos(degrees * 3.14159265f / 180); };
    Light light;
    light.Range = 0;
    light.Direction = {};
    PackedLight packed = PackLight(light);
    EXPECT_EQ(packed.Range, 0.01f);
    // No cosine is as low as -2, so a cone test passes in every direction, and the inner value
    // stays above the outer one.
    EXPECT_EQ(packed.CosOuter, -2);
    EXPECT_EQ(packed.CosInner, -1);
    // A direction of no length must stay zero, where plain normalizing would divide by zero.
    EXPECT_EQ(packed.Direction, DirectX::XMFLOAT3());
    light.OuterCone = 40;
    EXPECT_NEAR(PackLight(light).CosInner, cosine(30), 1e-6f);
    light.InnerCone = 50;
    // An inner cone wider than the outer one is cut back to it, 50 to 40 degrees.
    EXPECT_NEAR(PackLight(light).CosInner, cosine(40), 1e-6f);
}

// ---- Decals ----

TEST(DecalGrid, ListsEachDecalOnceABucket) {
    Decal small;
    small.Position = {10.5f, 0, -3.5f};
    small.Width = small.Height = 2.5f;
    Decal huge;
    huge.Width = huge.Height = 40;
    huge.Depth = 40;
    const Decal decals[] = {small, huge};
    DecalGrid grid;
    BinDecals(decals, grid);
    EXPECT_EQ(grid.Dropped, 0u);
    std::uint32_t next = 0, smalls = 0;
    for (const DecalGrid::Bucket& bucket : grid.Buckets) {
        // The buckets' lists lie end to end in Entries, without gaps or overlap.
        EXPECT_EQ(bucket.First, next);
        next += bucket.Count;
        const std::uint32_t* list = &grid.Entries[bucket.First];
        // Entries are indices into decals, so 1 is the huge one. It covers many cells that hash to
        // the same bucket, yet may be listed there only once.
        EXPECT_EQ(std::count(list, list + bucket.Count, 1u), 1);
        const auto count = std::count(list, list + bucket.Count, 0u);
        EXPECT_LE(count, 1);
        smalls += static_cast<std::uint32_t>(count);
    }
    // The small decal touches 3 x 3 cells across and 2 in height, 18 in all; fewer buckets are
    // accepted because cells may share one.
    EXPECT_GT(smalls, 8u);
    // Cells are found by rounding down, so -3.5 lies in cell -4, not -3.
    const DecalGrid::Bucket& here = grid.Buckets[DecalGrid::HashCell(10, 0, -4)];
    EXPECT_EQ(here.Count, 2u);

    const auto rows = DecalProjection(small);
    const auto project = [&](int row, float x, float y, float z) {
        return rows[row].x * x + rows[row].y * y + rows[row].z * z + rows[row].w;
    };
    // The projection maps the decal's box to -0.5 to 0.5 on each axis, so half the width, 1.25,
    // lands on the edge.
    EXPECT_NEAR(project(0, 10.5f + 1.25f, 0, -3.5f), 0.5f, 1e-5f);
    EXPECT_NEAR(std::abs(project(1, 10.5f, 0, -3.5f + 1.25f)), 0.5f, 1e-5f);
    EXPECT_NEAR(project(2, 10.5f, -0.5f, -3.5f), 0.5f, 1e-5f);

    std::vector<Decal> many(5, huge);
    BinDecals(many, grid);
    EXPECT_EQ(grid.Entries.size(), DecalGrid::kMaxEntries);
    // Five entries a bucket are one too many for each, and Dropped counts entries, not decals.
    EXPECT_EQ(grid.Dropped, DecalGrid::kBuckets);

    // Numbers that aren't any take neither time nor room.
    Decal broken;
    broken.Position.x = -INFINITY;
    broken.Direction = {1, -2, 1};
    // Minus infinity plus an infinite extent is NaN, which fails every ordered comparison.
    broken.Width = broken.Height = broken.Depth = INFINITY;
    BinDecals({&broken, 1}, grid);
    EXPECT_TRUE(grid.Entries.empty());
}

// ---- Presents ----

TEST(PresentWatch, GoesOnWithoutASleepingDisplay) {
    PresentWatch watch;
    double now = 0;
    // Durations are in milliseconds and times in seconds. Three slow synced presents in a row
    // suspend syncing.
    for (int i = 0; i < 3; ++i) {
        EXPECT_TRUE(watch.ShouldSync(true, now));
        watch.Record(150, true, now += 0.15);
    }
    EXPECT_FALSE(watch.ShouldSync(true, now));
    watch.Record(5, false, now);
    // Still asleep at the next try, awake at the one after.
    now += 5.1;
    EXPECT_TRUE(watch.ShouldSync(true, now));
    // One slow retry is enough to start another five seconds' wait, counted from this present.
    watch.Record(150, true, now);
    EXPECT_FALSE(watch.ShouldSync(true, now + 4.9));
    EXPECT_TRUE(watch.ShouldSync(true, now + 5));
    // A single quick synced present ends the suspension.
    watch.Record(20, true, now + 5);
    EXPECT_FALSE(watch.IsSuspended());
    EXPECT_FALSE(watch.IsStalled());
}

TEST(PresentWatch, GivesUpAnUnattendedRun) {
    PresentWatch watch(true);
    EXPECT_FALSE(watch.ShouldSync(true, 0));
    // Presents without sync count as well; 49 slow ones are still one short of a stall.
    for (int i = 0; i < 49; ++i) watch.Record(101, false, i);
    EXPECT_FALSE(watch.IsStalled());
    watch.Record(100, false, 50); // just quick enough
    for (int i = 0; i < 50; ++i) watch.Record(101, false, i);
    EXPECT_TRUE(watch.IsStalled());
}

} // namespace
} // namespace Engine
