/*
 * Checks the arithmetic behind reflection probes, irradiance volumes, screen reflections and the
 * occlusion pyramid with plain numbers, without drawing anything. Two helpers build probes and
 * volumes that lie on the x axis, so that one float tells their place. Stateless functions are
 * held against tables of sizes. The planner, the signature and the allocator remember earlier
 * calls, so the order of the calls in their tests is part of what is tested.
 */
#include "Renderer/IrradiancePlanning.h"
#include "Renderer/LightingSignature.h"
#include "Renderer/Occlusion.h"
#include "Renderer/ProbePlanning.h"
#include "Renderer/Ssr.h"

#include <gtest/gtest.h>

namespace Engine::RendererDetail {
namespace {

ReflectionProbe Probe(std::uint64_t id, float x, std::int32_t priority = 0) {
    ReflectionProbe probe;
    probe.Id = id;
    probe.Center = {x, 0, 0};
    probe.Priority = priority;
    return probe;
}

IrradianceVolume Volume(std::uint64_t id, float x, DirectX::XMFLOAT3 half = {8, 2, 8}) {
    IrradianceVolume volume;
    volume.Id = id;
    volume.Center = {x, 0, 0};
    volume.HalfExtents = half;
    return volume;
}

TEST(ReflectionProbes, FitTheirShareOfTheMemory) {
    EXPECT_EQ(ProbeCubeSize(100), 64u);
    EXPECT_EQ(ProbeCubeSize(513), 512u);
    // Both sums fit six faces of 4 bytes a texel with levels down to 8 texels: 64² + 32² + 16² +
    // 8² = 5440, and 5440 * 24 = 130560.
    EXPECT_EQ(ProbeCubeArrayBytes(64, 1), 130560u);
    EXPECT_EQ(ProbeCubeArrayBytes(512, 1), 8388096u);
    // Zero megabytes leave the request as it is. In the last case two cubes of 256 take 4193280
    // bytes, more than the one megabyte given, so shrinking has a lower bound.
    const struct {
        std::uint32_t Size, Count;
        std::uint64_t Megabytes;
        std::uint32_t FittedSize, FittedCount;
    } cases[] = {{256, 16, 4096, 256, 16}, {512, 64, 200, 128, 16}, {512, 64, 0, 512, 64}, {512, 2, 1, 256, 2}};
    for (const auto& test : cases) {
        const ProbeCubeFit fit = FitProbeCubes(test.Size, test.Count, test.Megabytes << 20);
        EXPECT_EQ(fit.Size, test.FittedSize) << test.Size << " " << test.Megabytes;
        EXPECT_EQ(fit.Count, test.FittedCount) << test.Size << " " << test.Megabytes;
    }
}

TEST(ReflectionProbes, ServeTheNearestPlaces) {
    ReflectionProbePlanner planner;
    planner.Reset(3);
    const std::vector<ReflectionProbe> probes{Probe(1, 0), Probe(2, 50), Probe(3, 100)};
    const auto capture = [&](float camera) {
        planner.Select(probes, {camera, 0, 0});
        std::vector<std::uint64_t> ids;
        for (const auto& chosen : planner.Choose(4, false, false, 1))
            ids.push_back(planner.GetRecords()[chosen.Record].Probe.Id);
        return ids;
    };
    EXPECT_EQ(capture(0), (std::vector<std::uint64_t>{0, 1, 2})) << "the sky first, then the nearer ones";
    // Nothing has gone stale and the same places are chosen, so there is nothing left to capture.
    EXPECT_TRUE(capture(0).empty());
    EXPECT_EQ(capture(100), (std::vector<std::uint64_t>{3})) << "the farthest one gave its cube away";
    planner.MarkStale(true, false);
    EXPECT_EQ(capture(100).size(), 3u);
}

TEST(LightingSignature, NoticesStepsThatAddUp) {
    LightingSignature signature;
    LightingSignature::Values light{0, 1, 0, 1, 1, 1};
    EXPECT_FALSE(signature.Update(light)) << "there was nothing to compare with";
    light[3] = 1.02f;
    EXPECT_FALSE(signature.Update(light));
    // This is only 0.02 more than the call before, but 0.04 more than the first one. A comparison
    // with the previous call alone would miss a slow change.
    light[3] = 1.04f;
    EXPECT_TRUE(signature.Update(light));
    light[0] = 0.035f; // two degrees
    light[1] = 0.9994f;
    EXPECT_TRUE(signature.Update(light));
}

TEST(IrradianceVolumes, SpreadTheirProbes) {
    // A corner at -4 and a spacing of 2 give 8 / 2 + 1 = 5 probes along x, and likewise 2 / 2 + 1
    // = 2 along y.
    const ProbeGrid grid = ComputeProbeGrid(IrradianceVolume{}, 2, 1024);
    EXPECT_EQ(grid.X, 5u);
    EXPECT_EQ(grid.Y, 2u);
    EXPECT_EQ(grid.PositionOf(0), (DirectX::XMFLOAT3{-4, -1, -4}));
    const float endless = std::numeric_limits<float>::infinity();
    for (const DirectX::XMFLOAT3 half :
         {DirectX::XMFLOAT3{900, 20, 900}, {1e9f, 1e9f, 1e9f}, {800, 4, 2}, {endless, 0, 1}}) {
        const ProbeGrid wide = ComputeProbeGrid(Volume(1, 0, half), 2, 1024);
        EXPECT_GE(wide.Count(), 1u);
        // Multiplied in 64 bits, because a 32-bit product of huge sides could wrap round to a
        // small number and pass.
        EXPECT_LE(std::uint64_t{wide.X} * wide.Y * wide.Z, 1024u);
        EXPECT_LE(6 * wide.X, 2048u) << "the width of a 3D texture";
    }
}

// The middle one of three goes: its place doesn't do for a larger one until all move together.
TEST(IrradianceVolumes, MoveTogetherWhenRoomIsScattered) {
    ProbeBufferAllocator buffer;
    buffer.Reset(512);
    const std::vector<float> distances{0, 1, 2, 3, 4, 5, 6, 7};
    std::vector<IrradianceVolume> volumes;
    for (std::uint64_t i = 0; i < 8; ++i) volumes.push_back(Volume(i + 1, static_cast<float>(i) * 40));
    const VolumePlan first = buffer.Plan(volumes, distances, 2, 32);
    ASSERT_EQ(first.Added.size(), 4u) << "128 probes each";

    volumes = {volumes[0], volumes[2], Volume(9, 900, {4, 2, 4}), Volume(10, 800, {4, 2, 4})};
    buffer.Plan(volumes, distances, 2, 32);
    volumes = {volumes[0], volumes[2], volumes[3], Volume(11, 700), Volume(12, 600)};
    const VolumePlan plan = buffer.Plan(volumes, distances, 2, 32);
    // Each of the 512 places has to belong to one layout or one free run: no place is taken twice,
    // and the counts add up to the size given to Reset.
    std::uint32_t used = 0;
    std::vector<bool> taken(512);
    for (const VolumeLayout& layout : buffer.GetLayouts())
        for (std::uint32_t i = 0; i < layout.Grid.Count(); ++i, ++used) {
            EXPECT_FALSE(taken[layout.Offset + i]);
            taken[layout.Offset + i] = true;
        }
    for (const ProbeBufferAllocator::Run& run : buffer.GetFreeRuns()) used += run.Count;
    EXPECT_EQ(used, 512u);
    EXPECT_EQ(plan.LaidOutAgain, !plan.Moves.empty());
}

TEST(IrradianceVolumes, AskTheMoreImportantOneFirst) {
    std::vector<IrradianceVolume> volumes{Volume(1, 0), Volume(2, 1), Volume(3, 500)};
    volumes[1].Priority = 1;
    const std::vector<float> distances{0, 5, 2};
    // Index 1 comes before 0, which it overlaps, although it is farther away. Index 2 overlaps
    // neither and leads with a lower priority than index 1, so priority alone doesn't sort the
    // list.
    EXPECT_EQ(OrderVolumesForShading(volumes, distances), (std::vector<std::uint32_t>{2, 1, 0}));
}

TEST(ScreenReflections, HaveTheirOwnSizes) {
    const struct {
        std::uint32_t Width, Height;
        bool Half;
        // The last two numbers are half the picture, rounded up to a multiple of 2^(n-1), where n
        // is the third number: 1080 / 2 = 540 becomes 9 * 64 = 576 for n = 7.
        SsrLayout Expected;
    } cases[] = {{1920, 1080, true, {960, 540, 7, 960, 576}},
                 {1921, 1081, true, {961, 541, 7, 1024, 576}},
                 {8, 8, false, {8, 8, 2, 4, 4}},
                 {3, 2, true, {2, 1, 1, 2, 1}}};
    for (const auto& test : cases)
        EXPECT_EQ(ScaledTargetSize(test.Width, test.Height, test.Half), test.Expected) << test.Width;
}

TEST(OcclusionPyramid, HalvesThePicture) {
    // Each side falls to the power of two at or below it, and the levels go down to one texel:
    // 1024 is 2^10, which makes 11.
    EXPECT_EQ(LayOutHiZ(1920, 1080), (HiZLayout{1024, 1024, 11}));
    EXPECT_EQ(LayOutHiZ(2560, 1440), (HiZLayout{2048, 1024, 12}));
    EXPECT_EQ(LayOutHiZ(3, 1), (HiZLayout{2, 1, 2}));
    EXPECT_EQ(LayOutHiZ(1, 1), (HiZLayout{1, 1, 1}));
}

} // namespace
} // namespace Engine::RendererDetail
