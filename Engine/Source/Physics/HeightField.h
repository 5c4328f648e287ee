#pragma once

#include "Physics/CollisionShape.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace Engine {

/// Ground over a grid: sample (i, j) stands at (i * Spacing, height, j * Spacing) in the shape's frame. Each cell is
/// two triangles.
struct HeightField {
    HeightField(std::uint32_t countX, std::uint32_t countZ, float spacing, std::vector<float> heights);

    float At(int i, int j) const { return Heights[static_cast<std::size_t>(j) * CountX + i]; }

    /// Calls visit(a, b, c, index) for the triangles of every cell that the box may touch.
    template <typename Visitor>
    void ForTrianglesInBox(const Bounds& box, const Visitor& visit) const;

    /// Distance in lengths of the direction; the normal faces the ray.
    bool RayCast(const DirectX::XMFLOAT3& origin, const DirectX::XMFLOAT3& direction, float maxDistance,
                 RayHit& hit) const;

    std::uint32_t CountX = 0, CountZ = 0; ///< Samples, at least 2 each.
    float Spacing = 1;
    std::vector<float> Heights; ///< Row by row along x.
    Bounds LocalBounds;
};

template <typename Visitor>
void HeightField::ForTrianglesInBox(const Bounds& box, const Visitor& visit) const {
    if (!box.Overlaps(LocalBounds)) return;
    const auto cell = [&](float along, std::uint32_t count) {
        return static_cast<int>(std::clamp(std::floor(along / Spacing), 0.0f, static_cast<float>(count) - 2));
    };
    const int firstX = cell(box.Min.x, CountX), lastX = cell(box.Max.x, CountX);
    const int firstZ = cell(box.Min.z, CountZ), lastZ = cell(box.Max.z, CountZ);
    for (int j = firstZ; j <= lastZ; ++j) {
        for (int i = firstX; i <= lastX; ++i) {
            const float h00 = At(i, j), h10 = At(i + 1, j), h01 = At(i, j + 1), h11 = At(i + 1, j + 1);
            if (box.Min.y > std::max({h00, h10, h01, h11}) || box.Max.y < std::min({h00, h10, h01, h11})) continue;
            const float x0 = i * Spacing, x1 = (i + 1) * Spacing, z0 = j * Spacing, z1 = (j + 1) * Spacing;
            const std::uint32_t index = 2 * (static_cast<std::uint32_t>(j) * (CountX - 1) + i);
            visit(DirectX::XMFLOAT3{x0, h00, z0}, DirectX::XMFLOAT3{x0, h01, z1}, DirectX::XMFLOAT3{x1, h11, z1},
                  index);
            visit(DirectX::XMFLOAT3{x0, h00, z0}, DirectX::XMFLOAT3{x1, h11, z1}, DirectX::XMFLOAT3{x1, h10, z0},
                  index + 1);
        }
    }
}

} // namespace Engine
