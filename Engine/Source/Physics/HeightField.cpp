/*
 * Computes the bounds of a height field and casts rays against its triangles. RayCast clips the
 * ray to the bounds, then walks it in stretches of one cell along its faster horizontal axis.
 * ForTrianglesInBox supplies the triangles around each stretch, and the walk ends after the first
 * stretch with a hit.
 */
#include "Physics/HeightField.h"

#include "Physics/RayTests.h"
#include "Physics/VectorMath.h"

namespace Engine {

HeightField::HeightField(std::uint32_t countX, std::uint32_t countZ, float spacing, std::vector<float> heights)
    : CountX(countX), CountZ(countZ), Spacing(spacing), Heights(std::move(heights)) {
    // Both are iterators that get dereferenced, so there must be at least one height.
    const auto [lowest, highest] = std::minmax_element(Heights.begin(), Heights.end());
    LocalBounds = {{0, *lowest, 0},
                   {static_cast<float>(CountX - 1) * Spacing, *highest, static_cast<float>(CountZ - 1) * Spacing}};
}

bool HeightField::RayCast(const XMFLOAT3& origin, const XMFLOAT3& direction, float maxDistance, RayHit& hit) const {
    // From column to column of cells, along the axis on which the ray moves faster.
    const int axis = std::fabs(direction.x) >= std::fabs(direction.z) ? 0 : 2;
    const float speed = std::fabs(Engine::At(direction, axis));
    // In lengths of the direction: with a spacing of 2 and a speed of 0.5, a step of 4 crosses one
    // cell. A vertical ray is done in a single step.
    const float step = speed > 0 ? Spacing / speed : maxDistance;
    const float extent = static_cast<float>(std::max(CountX, CountZ)) * Spacing;

    // The part of the ray outside the field is skipped in one go.
    float start = 0, end = maxDistance;
    // The margin keeps rounding from losing rays along the rim, or on level ground, whose box has
    // no height.
    if (!ClipRayToBox(LocalBounds.Grown(1e-4f * extent), origin, direction, start, end)) return false;

    bool found = false;
    for (float from = start; from <= end && !found; from += step) {
        const float to = std::min(from + step, end);
        const XMFLOAT3 a = origin + direction * from, b = origin + direction * to;
        const Bounds box{{std::min(a.x, b.x), std::min(a.y, b.y), std::min(a.z, b.z)},
                         {std::max(a.x, b.x), std::max(a.y, b.y), std::max(a.z, b.z)}};
        ForTrianglesInBox(box.Grown(1e-4f * extent),
                          [&](const XMFLOAT3& p, const XMFLOAT3& q, const XMFLOAT3& r, std::uint32_t i) {
                              float distance;
                              if (!RayTriangle(origin, direction, p, q, r, maxDistance, distance)) return;
                              const XMFLOAT3 normal = Normalize(Cross(q - p, r - p));
                              hit = {distance, Dot(normal, direction) > 0 ? -normal : normal, i};
                              // The shortened distance applies to the triangles that follow, so a
                              // farther one doesn't replace this hit.
                              maxDistance = distance;
                              found = true;
                          });
        if (to >= end) break;
    }
    return found;
}

} // namespace Engine
