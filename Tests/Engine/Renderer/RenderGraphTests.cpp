/*
 * Declares small frames to a render graph and checks what it plans for them: memory offsets,
 * barriers, messages and text dumps. No device is needed, because the graph asks a callback for
 * texture sizes and imported resources may be null. A test declares textures and passes, then
 * calls Compile, which checks the uses and places the textures, and then PlanBarriers, which fills
 * the barrier lists of the passes. Reset starts the next frame on the same graph.
 */
#include "Renderer/RenderGraph.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace Engine {
namespace {

using Kind = RenderGraph::BarrierKind;
using testing::HasSubstr;

constexpr auto kTarget = D3D12_RESOURCE_STATE_RENDER_TARGET;
constexpr auto kUav = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
constexpr auto kPixel = D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE;
constexpr auto kCompute = D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE;

/// A graph whose textures take a byte a texel, so that sizes are easy to read.
class RenderGraphTest : public testing::Test {
protected:
    // The width alone sets the size in memory, as Compile answers with it as the byte count. The
    // returned number is also the index into GetResources.
    std::uint32_t Texture(const char* name, std::uint32_t size,
                          D3D12_RESOURCE_FLAGS flags = D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS) {
        return Graph.CreateTransientTexture(name, {size, 1, DXGI_FORMAT_R8G8B8A8_UNORM, flags});
    }
    RenderGraph::PassHandle Pass(const char* name, std::uint32_t flags = 0) { return Graph.AddPass(name, {}, flags); }
    bool Compile(bool aliasing = true) {
        return Graph.Compile(
            [](const RenderGraph::TextureDesc& desc) {
                // The alignment of 256 decides the offsets that the tests expect: a texture after
                // one of 1000 bytes starts at 1024.
                return D3D12_RESOURCE_ALLOCATION_INFO{desc.Width, 256};
            },
            true, aliasing);
    }
    // Gives the kinds only, in the order in which the pass issues them, so a test can compare a
    // whole list at once. Valid after PlanBarriers.
    std::vector<Kind> BarriersOf(std::size_t pass) const {
        std::vector<Kind> kinds;
        for (const RenderGraph::Barrier& barrier : Graph.GetPasses()[pass].Barriers) kinds.push_back(barrier.Kind);
        return kinds;
    }

    RenderGraph Graph;
};

TEST_F(RenderGraphTest, NamesStates) {
    EXPECT_EQ(RenderGraph::StateName(0), "COMMON/PRESENT");
    EXPECT_EQ(RenderGraph::StateName(0xC0), "SRV_NON_PIXEL|SRV_PIXEL");
    EXPECT_EQ(RenderGraph::StateName(0x1000), "0x1000");
    // A bit without a name appears as a number when it stands alone, and is left out beside one
    // that has a name.
    EXPECT_EQ(RenderGraph::StateName(0x1080), "SRV_PIXEL");
}

TEST_F(RenderGraphTest, MergesReadsAndReportsConflictingUses) {
    const std::uint32_t texture = Texture("Color", 64);
    Pass("Write").Use(texture, kUav, RenderGraph::Clear);
    // Two reads in one pass are no conflict, since read states can be combined. They become a
    // single use with both bits set.
    Pass("Read").Use(texture, kPixel, RenderGraph::Read).Use(texture, kCompute, RenderGraph::Read);
    // A write state can't be combined with another one. The first use stays as it was, and the
    // clash is kept as a message that makes Compile fail.
    Pass("Both").Use(texture, kTarget, RenderGraph::Write).Use(texture, kPixel, RenderGraph::Read);
    // kNone stands for a texture that a frame does without. Using it adds nothing to the pass, so
    // callers need no branch of their own.
    Pass("None").Use(RenderGraph::kNone, kPixel, RenderGraph::Read);

    ASSERT_EQ(Graph.GetPasses()[1].Uses.size(), 1u);
    EXPECT_EQ(Graph.GetPasses()[1].Uses[0].State, std::uint32_t{kPixel | kCompute});
    EXPECT_EQ(Graph.GetPasses()[2].Uses[0].State, std::uint32_t{kTarget});
    EXPECT_TRUE(Graph.GetPasses()[3].Uses.empty());
    EXPECT_FALSE(Compile());
    EXPECT_THAT(Graph.GetMessages(),
                testing::ElementsAre("Pass \"Both\" uses \"Color\" in two states (RENDER_TARGET and SRV_PIXEL)"));
}

TEST_F(RenderGraphTest, ReportsReadsOfWhatNobodyWrote) {
    Pass("Early").Use(Texture("Nothing", 64), kPixel, RenderGraph::Read);
    EXPECT_FALSE(Compile());
    EXPECT_THAT(Graph.GetMessages(),
                testing::ElementsAre("Pass \"Early\" reads \"Nothing\" before any pass writes it"));
}

TEST_F(RenderGraphTest, SharesMemoryBetweenTexturesThatNeverMeet) {
    // First lives in passes 0 and 1, Third in 1 and 2, Second in 2 alone. First and Second never
    // meet and may share a place, while Third meets both. The order of creation fixes the indices
    // 0 to 3 used below.
    const auto declare = [this] {
        Graph.Reset();
        const std::uint32_t first = Texture("First", 1000), second = Texture("Second", 900),
                            third = Texture("Third", 800);
        Texture("Unused", 5000);
        Pass("A").Use(first, kUav, RenderGraph::Clear);
        Pass("B").Use(first, kPixel, RenderGraph::Read).Use(third, kUav, RenderGraph::Clear);
        Pass("C").Use(second, kUav, RenderGraph::Clear).Use(third, kPixel, RenderGraph::Read);
    };
    declare();
    EXPECT_TRUE(Compile());
    // This reference is read again after the second Compile, so it has to show the graph's own
    // list and not a copy of the first plan.
    const std::vector<RenderGraph::Resource>& resources = Graph.GetResources();
    EXPECT_EQ(resources[0].Offset, 0u);
    EXPECT_EQ(resources[1].Offset, 0u);
    EXPECT_TRUE(resources[0].Aliased && resources[1].Aliased);
    EXPECT_EQ(resources[2].Offset, 1024u);
    EXPECT_FALSE(resources[2].Aliased);
    EXPECT_EQ(resources[3].FirstPass, -1);
    // The textures end at 1024 + 800 = 1824 bytes. The heap is rounded up to 64 KB, and the 5000
    // bytes of the texture without a pass don't count.
    EXPECT_EQ(Graph.GetHeapSize(0), 65536u);

    declare();
    EXPECT_TRUE(Compile(false));
    EXPECT_EQ(resources[1].Offset, 1024u);
    // Without sharing they follow each other: 1024 + 900 = 1924, which the alignment of 256 raises
    // to 2048.
    EXPECT_EQ(resources[2].Offset, 2048u);
}

TEST_F(RenderGraphTest, SplitsTransitionsOverThePassesBetween) {
    for (const bool parallel : {false, true}) {
        Graph.Reset();
        const std::uint32_t texture = Texture("Light", 64);
        Pass("Write").Use(texture, kUav, RenderGraph::Clear);
        Pass("Again").Use(texture, kUav, RenderGraph::ReadWrite);
        // The pass in the middle doesn't touch the texture, which makes it the place for the first
        // half of a split transition. With parallel command lists it gets no half, and the whole
        // transition waits for the reader.
        Pass("Other", parallel ? std::uint32_t{RenderGraph::ParallelCommandLists} : 0);
        Pass("Read").Use(texture, kPixel | kCompute, RenderGraph::Read);
        Pass("Read less").Use(texture, kPixel, RenderGraph::Read);
        Compile();
        Graph.PlanBarriers(true);
        // The state stays the same here, but the second pass must see what the first one wrote,
        // hence a UAV barrier.
        EXPECT_THAT(BarriersOf(1), testing::ElementsAre(Kind::Uav));
        EXPECT_THAT(BarriersOf(2),
                    testing::ElementsAreArray(parallel ? std::vector<Kind>{} : std::vector{Kind::Begin}));
        EXPECT_THAT(BarriersOf(3), testing::ElementsAre(parallel ? Kind::Transition : Kind::End));
        // The pixel state is already part of the combined state that the pass before asked for, so
        // no transition is due.
        EXPECT_TRUE(BarriersOf(4).empty());
    }
}

TEST_F(RenderGraphTest, TakesOverSharedMemoryBeforeItsFirstUse) {
    for (const std::uint32_t access : {std::uint32_t{RenderGraph::Clear}, std::uint32_t{RenderGraph::Write}}) {
        Graph.Reset();
        const std::uint32_t texture = Texture("Color", 64, D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET);
        Pass("Draw").Use(texture, kTarget, access);
        Compile();
        D3D12_RESOURCE_STATES state = kTarget;
        // These fields are set between Compile and PlanBarriers, since they describe the real
        // resource behind the plan. The tracked state is the wanted one already, so no transition
        // mixes with the barriers under test.
        Graph.GetResources()[texture].Tracker = &state;
        Graph.GetResources()[texture].Fresh = true;
        Graph.PlanBarriers(true);
        // Memory taken over from another texture holds leftovers. A clear overwrites them, but a
        // plain write to a render target needs a discard first, and it must come after the
        // aliasing barrier.
        if (access == RenderGraph::Clear)
            EXPECT_THAT(BarriersOf(0), testing::ElementsAre(Kind::Aliasing));
        else
            EXPECT_THAT(BarriersOf(0), testing::ElementsAre(Kind::Aliasing, Kind::Discard));
    }
}

TEST_F(RenderGraphTest, ReturnsTheBackBufferToItsFinalState) {
    const std::uint32_t buffer =
        Graph.ImportWithStates("Back buffer", nullptr, D3D12_RESOURCE_STATE_PRESENT, D3D12_RESOURCE_STATE_PRESENT);
    Pass("Final").Use(buffer, kTarget, RenderGraph::Write);
    Compile();
    Graph.PlanBarriers(true);
    ASSERT_EQ(Graph.GetEndBarriers().size(), 1u);
    EXPECT_EQ(Graph.GetEndBarriers()[0].Before, std::uint32_t{kTarget});
    // Zero is the value of D3D12_RESOURCE_STATE_PRESENT, the final state given at the import.
    EXPECT_EQ(Graph.GetEndBarriers()[0].After, 0u);
}

// A frame that is like an earlier one takes its plan from the cache: it must be the very same plan.
TEST_F(RenderGraphTest, CachedFramesEqualFreshOnes) {
    Graph.EnableCaches(true);
    D3D12_RESOURCE_STATES history = kPixel;
    // Shapes differ by one texel in the width of B, and odd ones have one more pass that reads an
    // unwritten texture. A cache that takes similar frames for equal ones would hand out the wrong
    // plan.
    const auto frame = [&](int shape) {
        Graph.Reset();
        const std::uint32_t imported = Graph.ImportResource("History", nullptr, &history, 128);
        const std::uint32_t a = Texture("A", 512), b = Texture("B", 256 + static_cast<std::uint32_t>(shape));
        Pass("One").Use(a, kUav, RenderGraph::Clear).Use(imported, kPixel, RenderGraph::Read);
        Pass("Two").Use(a, kPixel, RenderGraph::Read).Use(b, kUav, RenderGraph::Clear);
        if (shape % 2) Pass("Wrong").Use(Texture("C", 64), kPixel, RenderGraph::Read);
        Pass("Three").Use(b, kPixel, RenderGraph::Read).Use(imported, kUav, RenderGraph::Write);
        Compile();
        Graph.PlanBarriers(true);
        return Graph.DumpText();
    };
    std::vector<std::string> fresh;
    for (int shape = 0; shape < 12; ++shape) fresh.push_back(frame(shape));
    for (int shape = 0; shape < 12; ++shape) EXPECT_EQ(frame(shape), fresh[static_cast<std::size_t>(shape)]);
    // Going backwards changes which plan was used last, so a hit can't depend on the order of the
    // frames.
    for (int shape = 11; shape >= 0; --shape) EXPECT_EQ(frame(shape), fresh[static_cast<std::size_t>(shape)]);
    history = kUav;
    // The state in which an imported resource arrives belongs to what makes frames alike. A plan
    // made for kPixel would begin with the wrong barriers for kUav.
    EXPECT_NE(frame(0), fresh[0]);
}

TEST_F(RenderGraphTest, DumpsReadLikeAReport) {
    // 1 << 20 texels of one byte each make the 1.0 MB that the memory line shows.
    const std::uint32_t color = Texture("Color", 1 << 20, D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET);
    Graph.BeginGroup("Sky", true);
    Pass("Clouds", RenderGraph::Timed).Use(color, kTarget, RenderGraph::Clear);
    Graph.EndGroup();
    Pass("Final", RenderGraph::Timed).Use(color, kPixel, RenderGraph::Read);
    Compile();
    Graph.PlanBarriers(true);

    const std::string text = Graph.DumpText();
    EXPECT_THAT(text,
                HasSubstr("Render graph: 2 passes, 1 resources (1 transient textures), 2 barriers (2 transitions"));
    // Inside a timed group the pass shows no mark of its own, although it has the Timed flag too.
    // The pass after the group shows it.
    EXPECT_THAT(text,
                HasSubstr("  [group \"Sky\", timed]\n        | transition Color: COMMON/PRESENT -> RENDER_TARGET\n"
                          "     0 Clouds\n         clear      Color (RENDER_TARGET)\n  [end of group \"Sky\"]\n"));
    EXPECT_THAT(text, HasSubstr("   1 Final [timed]\n       read       Color (SRV_PIXEL)\n"));
    EXPECT_THAT(text,
                HasSubstr("Memory: transient textures 1.0 MB in the heaps (without aliasing: 1.0 MB, saved 0.0 MB)"));
    const std::string drawing = Graph.DumpGraphviz();
    // An arrow runs from a pass to what it writes, and from a resource to the pass that reads it.
    EXPECT_THAT(drawing, HasSubstr("  p0 -> r0 [color=\"#c0392b\"];\n  r0 -> p1;\n"));
}

} // namespace
} // namespace Engine
