#pragma once

#include "Physics/CollisionShape.h"

#include <cstdint>
#include <vector>

namespace Engine {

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

} // namespace Engine
