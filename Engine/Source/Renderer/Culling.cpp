/*
 * Tests boxes against view frustums, measures distances to them, and keeps static items in a
 * binary tree so that whole groups are accepted or rejected at once. Planes stay unnormalised, so
 * the tests go by the signs of plane values alone. Build sorts item numbers into m_Order so that
 * each node owns one unbroken run of it. Query walks the nodes from the root and gives back such
 * runs, to be looked up through GetOrder.
 */
#include "Renderer/Culling.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace Engine::RendererDetail {

using DirectX::XMFLOAT3;
using DirectX::XMFLOAT4;
using DirectX::XMFLOAT4X4;

namespace {

constexpr std::uint32_t kLeafItems = 8;

/// Where a box lies along a plane's normal: its centre's value, and how far its corners reach.
struct PlaneSide {
    float Center, Reach;
};

// The absolute values pick the corner farthest along the normal. For the plane (1, 0, 0, -2) and a
// box with centre x 5 and half size 1, Center is 3 and Reach 1: the corners' values run from 2 to
// 4.
PlaneSide SideOf(const Bounds& box, const XMFLOAT4& plane) {
    return {plane.x * box.Center.x + plane.y * box.Center.y + plane.z * box.Center.z + plane.w,
            std::abs(plane.x) * box.Extent.x + std::abs(plane.y) * box.Extent.y + std::abs(plane.z) * box.Extent.z};
}

float Axis(const XMFLOAT3& v, int axis) {
    return axis == 0 ? v.x : axis == 1 ? v.y : v.z;
}

/// The smallest box around everything added.
struct BoxBuilder {
    // Starts inside out, so the first Add sets both corners. Get without an Add gives no usable
    // box, so callers turn away empty input first.
    XMFLOAT3 Min{INFINITY, INFINITY, INFINITY}, Max{-INFINITY, -INFINITY, -INFINITY};

    void Add(const XMFLOAT3& low, const XMFLOAT3& high) {
        Min = {std::min(Min.x, low.x), std::min(Min.y, low.y), std::min(Min.z, low.z)};
        Max = {std::max(Max.x, high.x), std::max(Max.y, high.y), std::max(Max.z, high.z)};
    }
    Bounds Get() const {
        return {{(Min.x + Max.x) / 2, (Min.y + Max.y) / 2, (Min.z + Max.z) / 2},
                {(Max.x - Min.x) / 2, (Max.y - Min.y) / 2, (Max.z - Min.z) / 2}};
    }
};

} // namespace

Frustum ExtractFrustum(const XMFLOAT4X4& m) {
    const auto column = [&m](int c) { return XMFLOAT4{m(0, c), m(1, c), m(2, c), m(3, c)}; };
    const XMFLOAT4 x = column(0), y = column(1), z = column(2), w = column(3);
    const auto add = [](const XMFLOAT4& a, const XMFLOAT4& b) {
        return XMFLOAT4{a.x + b.x, a.y + b.y, a.z + b.z, a.w + b.w};
    };
    const auto subtract = [](const XMFLOAT4& a, const XMFLOAT4& b) {
        return XMFLOAT4{a.x - b.x, a.y - b.y, a.z - b.z, a.w - b.w};
    };
    // With row vectors each clip coordinate is a dot product with a column. -w <= x <= w thus
    // becomes w + x >= 0 and w - x >= 0. Depth starts at 0 in Direct3D, so the near plane is z
    // alone.
    return {add(w, x), subtract(w, x), add(w, y), subtract(w, y), z, subtract(w, z)};
}

bool BoxInFrustum(const Bounds& box, const Frustum& planes) {
    for (const XMFLOAT4& plane : planes) {
        const PlaneSide side = SideOf(box, plane);
        if (side.Reach + side.Center < 0) return false;
    }
    return true;
}

Bounds BoundsOf(std::span<const XMFLOAT3> points) {
    if (points.empty()) return {};
    BoxBuilder box;
    for (const XMFLOAT3& point : points) box.Add(point, point);
    return box.Get();
}

Bounds TransformBounds(const XMFLOAT4X4& m, const Bounds& box) {
    const XMFLOAT3 &c = box.Center, &e = box.Extent;
    const auto center = [&](int i) { return c.x * m(0, i) + c.y * m(1, i) + c.z * m(2, i) + m(3, i); };
    // Each world axis adds up what all three box axes can reach: a square of half size 1 turned by
    // 45 degrees gets about 1.41.
    const auto extent = [&](int i) {
        return e.x * std::abs(m(0, i)) + e.y * std::abs(m(1, i)) + e.z * std::abs(m(2, i));
    };
    return {{center(0), center(1), center(2)}, {extent(0), extent(1), extent(2)}};
}

Bounds PosedBounds(Bounds box) {
    for (float* extent : {&box.Extent.x, &box.Extent.y, &box.Extent.z}) *extent = 1.5f * *extent + 1;
    return box;
}

float MaxScale(const XMFLOAT4X4& m) {
    float largest = 0;
    for (int row = 0; row < 3; ++row)
        largest = std::max(largest, m(row, 0) * m(row, 0) + m(row, 1) * m(row, 1) + m(row, 2) * m(row, 2));
    return std::sqrt(largest);
}

float SquaredDistance(const XMFLOAT3& a, const XMFLOAT3& b) {
    const float x = a.x - b.x, y = a.y - b.y, z = a.z - b.z;
    return x * x + y * y + z * z;
}

float DistanceToBox(const XMFLOAT3& point, const Bounds& box) {
    const float x = std::max(0.0f, std::abs(point.x - box.Center.x) - box.Extent.x);
    const float y = std::max(0.0f, std::abs(point.y - box.Center.y) - box.Extent.y);
    const float z = std::max(0.0f, std::abs(point.z - box.Center.z) - box.Extent.z);
    return std::sqrt(x * x + y * y + z * z);
}

// Measures along the matrix rows, which are the box's axes in the world. Adding the squares holds
// only while these axes are perpendicular, so the matrix must not shear.
float DistanceToBox(const XMFLOAT3& point, const Bounds& box, const XMFLOAT4X4& m) {
    const XMFLOAT3 center = TransformBounds(m, box).Center;
    const XMFLOAT3 way{point.x - center.x, point.y - center.y, point.z - center.z};
    float squared = 0;
    for (int axis = 0; axis < 3; ++axis) {
        const float x = m(axis, 0), y = m(axis, 1), z = m(axis, 2), scale = std::sqrt(x * x + y * y + z * z);
        if (!(scale > 0)) continue;
        const float along = std::abs(way.x * x + way.y * y + way.z * z) / scale;
        // The half size is local but along is in world units: half size 1, scale 2 and along 5
        // leave 3 outside.
        const float outside = std::max(0.0f, along - Axis(box.Extent, axis) * scale);
        squared += outside * outside;
    }
    return std::sqrt(squared);
}

// ---- The tree ----------------------------------------------------------------------------------------------------

void StaticItemTree::Clear() {
    m_Nodes.clear();
    m_Order.clear();
}

void StaticItemTree::Build(std::span<const Bounds> items) {
    Clear();
    if (items.empty()) return;
    m_Order.resize(items.size());
    std::iota(m_Order.begin(), m_Order.end(), 0u);
    // Only a first guess: 1000 items reserve 252 nodes but make 255.
    m_Nodes.reserve(items.size() / 8 * 2 + 2);
    m_Nodes.push_back({{}, 0, static_cast<std::uint32_t>(items.size()), 0});
    // Children are appended behind their parents, so this visits every node once.
    for (std::uint32_t node = 0; node < m_Nodes.size(); ++node) Split(node, items);
}

void StaticItemTree::Split(std::uint32_t index, std::span<const Bounds> items) {
    // Copied rather than referenced, since push_back below may move the nodes.
    const std::uint32_t first = m_Nodes[index].First, count = m_Nodes[index].Count;
    const auto begin = m_Order.begin() + first, end = begin + count;
    BoxBuilder box, centers;
    for (auto i = begin; i != end; ++i) {
        const auto& [c, e] = items[*i];
        box.Add({c.x - e.x, c.y - e.y, c.z - e.z}, {c.x + e.x, c.y + e.y, c.z + e.z});
        centers.Add(c, c);
    }
    m_Nodes[index].Box = box.Get();
    if (count <= kLeafItems) return;

    // The median along the longest axis: both halves hold as many items.
    const XMFLOAT3 spread = centers.Get().Extent;
    int axis = 0;
    if (spread.y > spread.x) axis = 1;
    if (spread.z > Axis(spread, axis)) axis = 2;
    const std::uint32_t half = count / 2;
    // This shuffles only the node's own run, so the ranges of its ancestors still hold the same
    // items. Equal centres are ordered by item number.
    std::nth_element(begin, begin + half, end, [&](std::uint32_t a, std::uint32_t b) {
        const float x = Axis(items[a].Center, axis), y = Axis(items[b].Center, axis);
        return x != y ? x < y : a < b;
    });
    // The children sit side by side, so one index serves both. 0 can mark a leaf because node 0 is
    // the root and nobody's child.
    m_Nodes[index].Child = static_cast<std::uint32_t>(m_Nodes.size());
    m_Nodes.push_back({{}, first, half, 0});
    m_Nodes.push_back({{}, first + half, count - half, 0});
}

void StaticItemTree::Query(const Frustum& planes, const XMFLOAT3& eye, std::vector<ItemRange>& ranges) const {
    ranges.clear();
    if (m_Nodes.empty()) return;

    struct Entry {
        std::uint32_t Node, Planes; ///< Bit i: plane i still cuts through the node's parent.
    };
    std::vector<Entry> stack{{0, 0x3F}};
    while (!stack.empty()) {
        auto [index, mask] = stack.back();
        stack.pop_back();
        const Node& node = m_Nodes[index];

        bool outside = false;
        for (std::uint32_t i = 0; i < 6 && !outside; ++i) {
            if (!(mask & 1u << i)) continue;
            const PlaneSide side = SideOf(node.Box, planes[i]);
            outside = side.Center + side.Reach < 0;
            // Child boxes lie within this one, so a plane that has it wholly in front needs no
            // test further down. Once no plane is left, the whole subtree is taken as one range.
            if (side.Center - side.Reach >= 0) mask &= ~(1u << i);
        }
        if (outside) continue;

        if (mask && node.Child) {
            const bool firstNearer = SquaredDistance(m_Nodes[node.Child].Box.Center, eye) <=
                                     SquaredDistance(m_Nodes[node.Child + 1].Box.Center, eye);
            // The farther child goes on first, as the stack gives back the last one pushed.
            stack.push_back({node.Child + (firstNearer ? 1 : 0), mask});
            stack.push_back({node.Child + (firstNearer ? 0 : 1), mask});
            continue;
        }

        const bool inside = mask == 0;
        // Runs that touch and agree are joined: places 0 to 3 followed by 4 to 8 become First 0,
        // Count 9. Neighbours visited back to front stay apart.
        if (!ranges.empty() && ranges.back().Inside == inside &&
            ranges.back().First + ranges.back().Count == node.First)
            ranges.back().Count += node.Count;
        else
            ranges.push_back({node.First, node.Count, inside});
    }
}

} // namespace Engine::RendererDetail
