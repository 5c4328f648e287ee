#pragma once

#include "Platform/Math/DirectXMath.h"

#include <array>
#include <cstdint>
#include <span>
#include <vector>

/// Boxes, frustums and the tree of the items that never move. Shared by the main view, shadows, probes and feeds.
namespace Engine::RendererDetail {

struct Bounds {
    DirectX::XMFLOAT3 Center, Extent; ///< Half the size.
};

/// Six planes (a, b, c, d): a point is inside where a x + b y + c z + d >= 0. They aren't normalised.
using Frustum = std::array<DirectX::XMFLOAT4, 6>;

/// Left, right, bottom, top, near and far of a view-projection with ordinary depth.
Frustum ExtractFrustum(const DirectX::XMFLOAT4X4& viewProjection);
/// False only when the box lies wholly outside one plane.
bool BoxInFrustum(const Bounds& box, const Frustum& planes);

Bounds BoundsOf(std::span<const DirectX::XMFLOAT3> points);
/// The box around a transformed box.
Bounds TransformBounds(const DirectX::XMFLOAT4X4& world, const Bounds& box);
/// The box around a skinned mesh in any pose: its limbs reach out of the box of the pose that it was made in.
Bounds PosedBounds(Bounds box);
/// The longest axis of a transform.
float MaxScale(const DirectX::XMFLOAT4X4& world);
float SquaredDistance(const DirectX::XMFLOAT3& a, const DirectX::XMFLOAT3& b);
/// 0 inside the box.
float DistanceToBox(const DirectX::XMFLOAT3& point, const Bounds& box);
/// To a box that a matrix turns, scales and places, not to the larger upright one around it.
float DistanceToBox(const DirectX::XMFLOAT3& point, const Bounds& box, const DirectX::XMFLOAT4X4& world);

/// A run of places in the tree's order, and whether all of its items lie wholly inside the frustum.
struct ItemRange {
    std::uint32_t First = 0, Count = 0;
    bool Inside = false;
};

/// Finds the static items in a frustum without looking at all of them.
class StaticItemTree {
public:
    void Build(std::span<const Bounds> items);
    void Clear();
    bool IsEmpty() const { return m_Nodes.empty(); }

    /// The candidates, those near the eye first.
    void Query(const Frustum& planes, const DirectX::XMFLOAT3& eye, std::vector<ItemRange>& ranges) const;
    /// The items in the order that ranges refer to.
    std::span<const std::uint32_t> GetOrder() const { return m_Order; }
    std::size_t GetNodeCount() const { return m_Nodes.size(); }

private:
    struct Node {
        Bounds Box;
        std::uint32_t First, Count;
        std::uint32_t Child; ///< The first of two neighbours; 0 for a leaf.
    };

    void Split(std::uint32_t node, std::span<const Bounds> items);

    std::vector<Node> m_Nodes;
    std::vector<std::uint32_t> m_Order;
};

} // namespace Engine::RendererDetail
