#include "Renderer/RenderGraph.h"

#include <gtest/gtest.h>

namespace Engine {
namespace {

TEST(RenderGraph, NamesStates) {
    EXPECT_EQ(RenderGraph::StateName(0), "COMMON/PRESENT");
    EXPECT_EQ(RenderGraph::StateName(0xC0), "SRV_NON_PIXEL|SRV_PIXEL");
    EXPECT_EQ(RenderGraph::StateName(0x1000), "0x1000");
    EXPECT_EQ(RenderGraph::StateName(0x1080), "SRV_PIXEL");
}

} // namespace
} // namespace Engine
