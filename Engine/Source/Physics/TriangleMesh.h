#pragma once

#include "Physics/AabbTree.h"

#include <span>
#include <vector>

namespace Engine {

/// A fixed triangle mesh with a tree over it, shared between the colliders that stand for it. It never changes, so any
/// number of threads may ask it at once.
class TriangleMesh {
public:
    struct Triangle {
        DirectX::XMFLOAT3 A, B, C;
        std::uint32_t Source = 0; ///< The number of the index triple that it came from.
    };

    /// The triangles must be finite; there must be at least one.
    explicit TriangleMesh(std::vector<Triangle> triangles);

    /// A copy with every corner moved by the matrix. Null when no triangle stays finite.
    std::shared_ptr<const TriangleMesh> Transformed(const DirectX::XMFLOAT4X4& matrix) const;

    const std::vector<Triangle>& Triangles() const { return m_Triangles; }
    const Bounds& GetBounds() const { return m_Bounds; }

    /// The nearest triangle that the ray meets from either side, with the normal towards the ray.
    bool RayCast(const DirectX::XMFLOAT3& origin, const DirectX::XMFLOAT3& direction, float maxDistance,
                 RayHit& hit) const;

    /// Calls visit(triangle) for every triangle whose own box touches the box.
    template <typename Visitor>
    void ForTrianglesInBox(const Bounds& box, const Visitor& visit) const;

    /// Calls visit(triangle, maxDistance) for every triangle whose own box a moving box may meet, roughly the nearest
    /// first. The visitor returns how far the walk still has to look, in lengths of the direction.
    template <typename Visitor>
    void ForEachAlong(const DirectX::XMFLOAT3& center, const DirectX::XMFLOAT3& halfSize,
                      const DirectX::XMFLOAT3& direction, float maxDistance, const Visitor& visit) const;

private:
    static constexpr int kWidth = 8;       ///< Children of a node and triangles of a leaf: one vector register.
    static constexpr int kStackSize = 256; ///< The tree is never deeper than a 7th of it.

    /// The boxes of eight children side by side. An unused one is inside out and never met.
    struct alignas(32) Node {
        float Min[3][kWidth], Max[3][kWidth];
        std::int32_t Children[kWidth]; ///< A node, or ~ a leaf.
    };
    /// Its triangles side by side: a corner and the edges to the others. They stand together in m_Triangles too.
    struct alignas(32) Leaf {
        float Corner[3][kWidth], Edge1[3][kWidth], Edge2[3][kWidth];
        std::uint32_t Sources[kWidth];
        std::uint32_t First = 0;
        std::uint32_t Used = 0; ///< Bit i for triangle i.
    };
    /// A child on its way to be visited.
    struct Pending {
        std::int32_t Child;
        float Distance;
    };
    class Builder;

    // Bit i for child i or triangle i.
    static unsigned FindInBox(const Node& node, const Bounds& box);
    static unsigned FindInBox(const Leaf& leaf, const Bounds& box);
    static unsigned FindAlong(const Leaf& leaf, const BoxSweep& sweep, float maxDistance);
    /// Puts the children that the sweep enters on the stack, the nearest on top, and returns the new stack size.
    static int PushChildren(const Node& node, const BoxSweep& sweep, float maxDistance, Pending* stack, int count);

    std::vector<Triangle> m_Triangles; ///< In the order of the leaves.
    std::vector<Node> m_Nodes;
    std::vector<Leaf> m_Leaves;
    Bounds m_Bounds;
};

/// Makes a mesh of index triples. Triples with an unknown index, a corner that isn't finite or no area are left out;
/// null when none is left.
std::shared_ptr<const TriangleMesh> MakeTriangleMesh(std::span<const DirectX::XMFLOAT3> vertices,
                                                     std::span<const std::uint32_t> indices);

template <typename Visitor>
void TriangleMesh::ForTrianglesInBox(const Bounds& box, const Visitor& visit) const {
    std::int32_t stack[kStackSize] = {0};
    for (int count = 1; count > 0;) {
        const std::int32_t child = stack[--count];
        if (child < 0) {
            const Leaf& leaf = m_Leaves[~child];
            for (unsigned hits = FindInBox(leaf, box); hits; hits &= hits - 1)
                visit(m_Triangles[leaf.First + __builtin_ctz(hits)]);
            continue;
        }
        const Node& node = m_Nodes[child];
        for (unsigned hits = FindInBox(node, box); hits; hits &= hits - 1)
            stack[count++] = node.Children[__builtin_ctz(hits)];
    }
}

template <typename Visitor>
void TriangleMesh::ForEachAlong(const DirectX::XMFLOAT3& center, const DirectX::XMFLOAT3& halfSize,
                                const DirectX::XMFLOAT3& direction, float maxDistance, const Visitor& visit) const {
    const BoxSweep sweep(center, halfSize, direction);
    Pending stack[kStackSize] = {{0, 0}};
    for (int count = 1; count > 0;) {
        const Pending next = stack[--count];
        if (next.Distance > maxDistance) continue;
        if (next.Child >= 0) {
            count = PushChildren(m_Nodes[next.Child], sweep, maxDistance, stack, count);
            continue;
        }
        const Leaf& leaf = m_Leaves[~next.Child];
        for (unsigned hits = FindAlong(leaf, sweep, maxDistance); hits; hits &= hits - 1)
            maxDistance = visit(m_Triangles[leaf.First + __builtin_ctz(hits)], maxDistance);
    }
}

} // namespace Engine
