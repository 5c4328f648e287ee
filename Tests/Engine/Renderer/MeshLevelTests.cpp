/*
 * Checks that the error a coarse sphere states is the greatest depth of its flat triangles below
 * the true sphere of radius 0.5. Each triangle is sampled on a grid of points, and the deepest one
 * must match. Fewer cells must give a larger error.
 */
#include "Renderer/MeshLevels.h"

#include <gtest/gtest.h>

#include <cmath>

namespace Engine {

TEST(CoarseSphere, IsNeverFartherOffThanItSays) {
    float before = 0;
    for (const int cells : {8, 4, 2}) {
        const CoarseSphere sphere = MakeCoarseSphere(cells);
        const auto& [vertices, indices] = sphere.Shape;
        // Six sides of cells x cells squares, with two triangles of three indices each: 8 cells
        // give 2304.
        ASSERT_EQ(indices.size(), 36u * static_cast<std::size_t>(cells * cells));
        float deepest = 0;
        for (std::size_t i = 0; i < indices.size(); i += 3)
            for (int u = 0; u <= 4; ++u)
                for (int v = 0; u + v <= 4; ++v) {
                    // Weights of the three corners in quarters that add up to 1, giving 15 points
                    // for each triangle, corners and edge middles included.
                    const float shares[] = {u / 4.0f, v / 4.0f, 1 - (u + v) / 4.0f};
                    float point[3]{};
                    for (std::size_t k = 0; k < 3; ++k) {
                        const DirectX::XMFLOAT3& corner = vertices[indices[i + k]].Position;
                        point[0] += shares[k] * corner.x;
                        point[1] += shares[k] * corner.y;
                        point[2] += shares[k] * corner.z;
                    }
                    deepest = std::max(deepest, 0.5f - std::hypot(point[0], point[1], point[2]));
                }
        EXPECT_NEAR(sphere.Error, deepest, 1e-5f) << cells;
        EXPECT_GT(sphere.Error, before);
        before = sphere.Error;
    }
}

} // namespace Engine
