/*
 * Keeps boxes in a binary tree in which each inner node encloses its two children, and tests a
 * moving box against a resting one. The nodes lie in one array and refer to each other by index;
 * freed ones form a list for reuse. Add returns the index of the leaf, which stays the same
 * through Move and rebalancing until Remove. Each change to the tree ends in a walk to the root
 * that restores boxes, heights and balance.
 */
#include "Physics/AabbTree.h"

#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

namespace Engine {
namespace {

// The surface, by which InsertLeaf compares places: 1 x 2 x 3 gives 22.
float Area(const Bounds& box) {
    const float x = box.Max.x - box.Min.x, y = box.Max.y - box.Min.y, z = box.Max.z - box.Min.z;
    return 2 * (x * y + y * z + z * x);
}

/// Finite, also for 0: endless numbers would make a box that is met at its very edge vanish.
float InverseOf(float direction) {
    // With an infinite inverse, an edge at distance 0 would give 0 * infinity, which is not a
    // number; 0 * 1e30 stays 0.
    return std::clamp(1 / direction, -1e30f, 1e30f);
}

} // namespace

BoxSweep::BoxSweep(const DirectX::XMFLOAT3& center, const DirectX::XMFLOAT3& halfSize,
                   const DirectX::XMFLOAT3& direction)
    : Center(center),
      HalfSize(halfSize),
      InverseDirection{InverseOf(direction.x), InverseOf(direction.y), InverseOf(direction.z)} {}

bool BoxSweep::Enters(const Bounds& box, float maxDistance, float& distance) const {
    float entry = 0, exit = maxDistance;
    const auto clip = [&](float low, float high, float from, float half, float inverse) {
        // The resting box grows by the half size, so the moving one can be treated as a point.
        // From 0 with half size 1 and direction 1, a box from 5 to 7 is entered at 4 and left at
        // 8. With direction -1 both values are negative, and the exit falls below the entry.
        const float a = (low - half - from) * inverse, b = (high + half - from) * inverse;
        entry = std::max(entry, std::min(a, b));
        exit = std::min(exit, std::max(a, b));
    };
    clip(box.Min.x, box.Max.x, Center.x, HalfSize.x, InverseDirection.x);
    clip(box.Min.y, box.Max.y, Center.y, HalfSize.y, InverseDirection.y);
    clip(box.Min.z, box.Max.z, Center.z, HalfSize.z, InverseDirection.z);
    // Written on a miss too, and 0 when the boxes overlap at the start. A mere touch counts as a
    // hit.
    distance = entry;
    return entry <= exit;
}

std::int32_t AabbTree::Add(const Bounds& box, std::int32_t value) {
    const std::int32_t leaf = AllocateNode();
    m_Nodes[leaf].Box = box;
    m_Nodes[leaf].Value = value;
    InsertLeaf(leaf);
    return leaf;
}

void AabbTree::Remove(std::int32_t leaf) {
    RemoveLeaf(leaf);
    // Only after the leaf is unlinked, because FreeNode overwrites its Parent.
    FreeNode(leaf);
}

void AabbTree::Move(std::int32_t leaf, const Bounds& box) {
    RemoveLeaf(leaf);
    m_Nodes[leaf].Box = box;
    InsertLeaf(leaf);
}

std::int32_t AabbTree::AllocateNode() {
    if (m_FreeList < 0) {
        // May move all nodes in memory, so no reference to a node may be held across this call.
        m_Nodes.emplace_back();
        return static_cast<std::int32_t>(m_Nodes.size()) - 1;
    }
    const std::int32_t node = m_FreeList;
    m_FreeList = m_Nodes[node].Parent;
    m_Nodes[node] = {};
    return node;
}

void AabbTree::FreeNode(std::int32_t node) {
    // A free node has no parent, so the field links to the next free one; -1 ends the list.
    m_Nodes[node].Parent = m_FreeList;
    m_Nodes[node].Height = -1;
    m_FreeList = node;
}

/// In the place where `child` stands; the top of the tree when it has no parent.
void AabbTree::ReplaceChild(std::int32_t parent, std::int32_t child, std::int32_t replacement) {
    // Leaves the Parent of `child` as it was; the caller has to set or free it.
    m_Nodes[replacement].Parent = parent;
    if (parent < 0) {
        m_Root = replacement;
    } else if (m_Nodes[parent].Child1 == child) {
        m_Nodes[parent].Child1 = replacement;
    } else {
        m_Nodes[parent].Child2 = replacement;
    }
}

void AabbTree::InsertLeaf(std::int32_t leaf) {
    m_Nodes[leaf].Parent = -1;
    if (m_Root < 0) {
        m_Root = leaf;
        return;
    }

    // Down to where the boxes grow least.
    const Bounds box = m_Nodes[leaf].Box;
    std::int32_t sibling = m_Root;
    while (!m_Nodes[sibling].IsLeaf()) {
        const Node& node = m_Nodes[sibling];
        const float combined = Area(Union(node.Box, box));
        // A leaf placed anywhere below enlarges this node too, so both children are charged for
        // it. If the surface grows from 10 to 12, stopping here costs 24 and going down starts at
        // 4. A child that is a leaf adds its whole joined surface, as a new parent of that size
        // would be needed; an inner one adds only its growth.
        const float inherited = 2 * (combined - Area(node.Box));
        const auto childCost = [&](const Node& child) {
            const float grown = Area(Union(box, child.Box));
            return (child.IsLeaf() ? grown : grown - Area(child.Box)) + inherited;
        };
        const float cost1 = childCost(m_Nodes[node.Child1]), cost2 = childCost(m_Nodes[node.Child2]);
        if (2 * combined < cost1 && 2 * combined < cost2) break;
        sibling = cost1 < cost2 ? node.Child1 : node.Child2;
    }

    const std::int32_t parent = AllocateNode();
    // Taken after AllocateNode, which may have moved the array.
    Node& node = m_Nodes[parent];
    node.Box = Union(box, m_Nodes[sibling].Box);
    node.Height = m_Nodes[sibling].Height + 1;
    // Must come before the sibling's Parent is overwritten below. If the sibling was the root, the
    // new parent becomes the root.
    ReplaceChild(m_Nodes[sibling].Parent, sibling, parent);
    node.Child1 = sibling;
    node.Child2 = leaf;
    m_Nodes[sibling].Parent = m_Nodes[leaf].Parent = parent;
    RefitUpwards(parent);
}

void AabbTree::RemoveLeaf(std::int32_t leaf) {
    if (leaf == m_Root) {
        m_Root = -1;
        return;
    }
    const std::int32_t parent = m_Nodes[leaf].Parent, grandparent = m_Nodes[parent].Parent;
    // With one child left the parent has no use, so the sibling moves up into its place. If there
    // is no grandparent, the sibling becomes the root and the refit has nothing to do.
    const std::int32_t sibling = m_Nodes[parent].Child1 == leaf ? m_Nodes[parent].Child2 : m_Nodes[parent].Child1;
    ReplaceChild(grandparent, parent, sibling);
    FreeNode(parent);
    RefitUpwards(grandparent);
}

void AabbTree::RefitUpwards(std::int32_t index) {
    while (index >= 0) {
        // Going upwards, the children are already right when a node is computed from them. Balance
        // may put another node here, so the walk goes on from the one it returns.
        index = Balance(index);
        Node& node = m_Nodes[index];
        const Node &child1 = m_Nodes[node.Child1], &child2 = m_Nodes[node.Child2];
        node.Height = 1 + std::max(child1.Height, child2.Height);
        node.Box = Union(child1.Box, child2.Box);
        index = node.Parent;
    }
}

/// When one child is deeper than the other by more than 1, it takes the node's place and hands down its shallower
/// child. Returns the node that now stands here.
std::int32_t AabbTree::Balance(std::int32_t index) {
    Node& node = m_Nodes[index];
    if (node.IsLeaf() || node.Height < 2) return index;
    // Above 0 when Child2 is the deeper one.
    const int balance = m_Nodes[node.Child2].Height - m_Nodes[node.Child1].Height;
    if (balance >= -1 && balance <= 1) return index;

    const std::int32_t risenIndex = balance > 1 ? node.Child2 : node.Child1;
    Node& risen = m_Nodes[risenIndex];
    // Say Child1 has height 0 and Child2 height 2, with children of 1 and 0. Child2 rises and
    // keeps the 1, the old node takes the 0 and ends at height 1, and the whole is 2 high instead
    // of 3.
    const bool firstIsDeeper = m_Nodes[risen.Child1].Height > m_Nodes[risen.Child2].Height;
    const std::int32_t kept = firstIsDeeper ? risen.Child1 : risen.Child2;
    const std::int32_t given = firstIsDeeper ? risen.Child2 : risen.Child1;

    // Needs the node's old Parent, which is overwritten just below.
    ReplaceChild(node.Parent, index, risenIndex);
    risen.Child1 = index;
    risen.Child2 = kept;
    node.Parent = risenIndex;
    (balance > 1 ? node.Child2 : node.Child1) = given;
    m_Nodes[given].Parent = index;

    const Node &child1 = m_Nodes[node.Child1], &child2 = m_Nodes[node.Child2];
    // The sunken node is refitted here because RefitUpwards goes on from the risen one, whose own
    // box and height it then sets.
    node.Box = Union(child1.Box, child2.Box);
    node.Height = 1 + std::max(child1.Height, child2.Height);
    return risenIndex;
}

} // namespace Engine
