/*
 * Checks frustum culling with the static item tree, and the bounds and distances that go with it.
 * The tree is compared with testing each box by itself, over random boxes and cameras with a fixed
 * seed, so a failure can be repeated. The bounds tests use transforms simple enough to work out by
 * hand.
 */
#include "Renderer/Culling.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>

namespace Engine::RendererDetail {
namespace {

using namespace DirectX;

// A yaw of 0 looks along +z and a growing yaw turns towards +x. The angle is in radians and may
// have any size, so the test can pass its random places as angles.
Frustum CameraAt(float x, float yaw) {
    const XMVECTOR eye = XMVectorSet(x, 2, 0, 1), forward = XMVectorSet(std::sin(yaw), 0, std::cos(yaw), 0);
    XMFLOAT4X4 viewProjection;
    XMStoreFloat4x4(&viewProjection, XMMatrixLookToLH(eye, forward, XMVectorSet(0, 1, 0, 0)) *
                                         XMMatrixPerspectiveFovLH(1.2f, 1.7f, 0.05f, 150));
    return ExtractFrustum(viewProjection);
}

// The tree must find what testing every box finds, and mark nothing as inside that isn't.
TEST(StaticItemTree, FindsWhatTestingEveryBoxFinds) {
    std::mt19937 random(7);
    std::uniform_real_distribution<float> place(-100, 100), size(0.1f, 6);
    for (const std::size_t count : {1u, 8u, 9u, 700u}) {
        std::vector<Bounds> boxes(count);
        for (Bounds& box : boxes)
            box = {{place(random), place(random) * 0.1f, place(random)}, {size(random), size(random), size(random)}};
        StaticItemTree tree;
        tree.Build(boxes);
        for (int view = 0; view < 20; ++view) {
            const Frustum frustum = CameraAt(place(random), place(random));
            std::vector<ItemRange> ranges;
            tree.Query(frustum, {0, 2, 0}, ranges);
            std::vector<bool> found(count);
            for (const ItemRange& range : ranges) {
                // Ranges count places in the tree's own order, so an item must be looked up
                // through GetOrder before it can index boxes.
                for (const std::uint32_t item : tree.GetOrder().subspan(range.First, range.Count)) {
                    // Fails when a visible item turns up in two ranges, which would draw it twice.
                    EXPECT_FALSE(found[item]);
                    found[item] = BoxInFrustum(boxes[item], frustum);
                    // Items of such a range may go without a test of their own, so each must
                    // really be visible.
                    if (range.Inside) {
                        EXPECT_TRUE(found[item]);
                    }
                }
            }
            for (std::size_t i = 0; i < count; ++i) EXPECT_EQ(found[i], BoxInFrustum(boxes[i], frustum));
        }
    }
}

TEST(Bounds, FollowTheirTransform) {
    XMFLOAT4X4 world;
    XMStoreFloat4x4(&world, XMMatrixScaling(2, 1, 1) * XMMatrixRotationY(XM_PIDIV2) * XMMatrixTranslation(10, 0, 0));
    // The centre goes from (1, 0, 0) to (2, 0, 0) by scaling, to (0, 0, -2) by the quarter turn
    // and to (10, 0, -2) by moving. The doubled x extent of 1 ends up along z.
    const Bounds box = TransformBounds(world, {{1, 0, 0}, {0.5f, 0.5f, 0.5f}});
    EXPECT_NEAR(box.Center.x, 10, 1e-5f);
    EXPECT_NEAR(box.Center.z, -2, 1e-5f);
    EXPECT_NEAR(box.Extent.z, 1, 1e-5f);
    EXPECT_NEAR(MaxScale(world), 2, 1e-5f);
    EXPECT_EQ(DistanceToBox({10, 0, -2}, box), 0);
    EXPECT_NEAR(DistanceToBox({10, 3.5f, -2}, box), 3, 1e-5f);
}

TEST(Bounds, TellHowFarATurnedWallIs) {
    const Bounds cube{{}, {0.5f, 0.5f, 0.5f}};
    XMFLOAT4X4 wall;
    XMStoreFloat4x4(&wall, XMMatrixScaling(2, 2, 0.1f) * XMMatrixTranslation(0, 0, 1) * XMMatrixRotationY(XM_PIDIV4) *
                               XMMatrixTranslation(7, 0, 0));
    EXPECT_EQ(DistanceToBox({7, 0, 0.1f}, TransformBounds(wall, cube)), 0) << "its upright box holds the point";
    // Measured in the wall's own frame, the point is the origin and the wall's near face lies at 1
    // - 0.1 / 2 = 0.95. The upright box around the turned wall would say 0.
    EXPECT_NEAR(DistanceToBox({7, 0, 0}, cube, wall), 0.95f, 1e-5f);
}

} // namespace
} // namespace Engine::RendererDetail
