#pragma once

#include "Physics/CollisionShape.h"

#include <cstdint>
#include <utility>
#include <vector>

namespace Engine {

/// A box on a straight way, or a ray when it has no size. Distances are in lengths of the direction.
struct BoxSweep {
    BoxSweep(const DirectX::XMFLOAT3& center, const DirectX::XMFLOAT3& halfSize, const DirectX::XMFLOAT3& direction);

    /// Whether the way meets the box within the distance, and where.
    bool Enters(const Bounds& box, float maxDistance, float& distance) const;

    DirectX::XMFLOAT3 Center, HalfSize;
    DirectX::XMFLOAT3 InverseDirection; ///< Finite, also for a direction along an axis.
};

/// A binary tree of boxes that stays balanced while leaves come and go. Node indices stay valid while a node is in use.
class AabbTree {
public:
    struct Node {
        Bounds Box;
        std::int32_t Parent = -1; ///< The next free node while this one is free.
        std::int32_t Child1 = -1; ///< -1 for a leaf.
        std::int32_t Child2 = -1;
        std::int32_t Height = 0; ///< 0 for a leaf, -1 while free.
        std::int32_t Value = 0;  ///< A leaf's: the owner's index.

        bool IsLeaf() const { return Child1 < 0; }
    };

    /// Adds a leaf and returns its node.
    std::int32_t Add(const Bounds& box, std::int32_t value);
    void Remove(std::int32_t leaf);
    /// Takes the leaf out and puts it back with its new box.
    void Move(std::int32_t leaf, const Bounds& box);

    const std::vector<Node>& Nodes() const { return m_Nodes; }
    std::int32_t Root() const { return m_Root; } ///< -1 when empty.

    /// Calls visit(value) for every leaf whose box touches the query box.
    template <typename Visitor>
    void ForEachOverlap(const Bounds& box, const Visitor& visit) const;

    /// Calls visit(value, maxDistance) for every leaf whose box a moving box enters within the distance, the nearest
    /// first. The visitor returns how far the walk still has to look, in lengths of the direction.
    template <typename Visitor>
    void ForEachAlong(const DirectX::XMFLOAT3& center, const DirectX::XMFLOAT3& halfSize,
                      const DirectX::XMFLOAT3& direction, float maxDistance, const Visitor& visit) const;

private:
    static constexpr int kStackSize = 128;

    std::int32_t AllocateNode();
    void FreeNode(std::int32_t node);
    void InsertLeaf(std::int32_t leaf);
    void RemoveLeaf(std::int32_t leaf);
    void RefitUpwards(std::int32_t node);
    std::int32_t Balance(std::int32_t node);
    void ReplaceChild(std::int32_t parent, std::int32_t child, std::int32_t replacement);

    std::vector<Node> m_Nodes;
    std::int32_t m_Root = -1;
    std::int32_t m_FreeList = -1;
};

template <typename Visitor>
void AabbTree::ForEachOverlap(const Bounds& box, const Visitor& visit) const {
    if (m_Root < 0) return;
    std::int32_t stack[kStackSize] = {m_Root};
    for (int count = 1; count > 0;) {
        const Node& node = m_Nodes[stack[--count]];
        if (!node.Box.Overlaps(box)) continue;
        if (node.IsLeaf()) {
            visit(node.Value);
        } else if (count + 2 <= kStackSize) {
            stack[count++] = node.Child1;
            stack[count++] = node.Child2;
        }
    }
}

template <typename Visitor>
void AabbTree::ForEachAlong(const DirectX::XMFLOAT3& center, const DirectX::XMFLOAT3& halfSize,
                            const DirectX::XMFLOAT3& direction, float maxDistance, const Visitor& visit) const {
    const BoxSweep sweep(center, halfSize, direction);
    struct Pending {
        std::int32_t Node;
        float Distance;
    } stack[kStackSize];
    int count = 0;
    float distance;
    if (m_Root >= 0 && sweep.Enters(m_Nodes[m_Root].Box, maxDistance, distance)) stack[count++] = {m_Root, distance};

    while (count > 0) {
        const Pending next = stack[--count];
        if (next.Distance > maxDistance) continue;
        const Node& node = m_Nodes[next.Node];
        if (node.IsLeaf()) {
            maxDistance = visit(node.Value, maxDistance);
            if (maxDistance <= 0) return;
            continue;
        }
        if (count + 2 > kStackSize) continue;
        Pending near{node.Child1, 0}, far{node.Child2, 0};
        const bool entersNear = sweep.Enters(m_Nodes[near.Node].Box, maxDistance, near.Distance);
        const bool entersFar = sweep.Enters(m_Nodes[far.Node].Box, maxDistance, far.Distance);
        if (entersFar) stack[count++] = far;
        if (entersNear) stack[count++] = near;
        if (entersNear && entersFar && far.Distance < near.Distance) std::swap(stack[count - 1], stack[count - 2]);
    }
}

} // namespace Engine
