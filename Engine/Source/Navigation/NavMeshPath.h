#pragma once

#include "Navigation/NavMesh.h"

#include <cstdint>
#include <vector>

namespace Engine {

/// A polygon as a search knows it.
struct NavNode {
    NavPolyRef Ref = kNoNavPoly;
    std::int32_t Parent = -1;   ///< The node that it was reached from.
    DirectX::XMFLOAT3 Position; ///< Where the path enters.
    float Cost = 0;             ///< Length of the path so far.
    float Total = 0;            ///< With the estimate of the rest.
    bool Closed = false;        ///< Its neighbours have been looked at.
};

/// The memory of path searches, one search at a time. It bounds how much ground a search can look at.
class NavNodePool {
public:
    explicit NavNodePool(std::uint32_t maxNodes);

    void Clear();
    /// The polygon's node, or -1.
    std::int32_t Find(NavPolyRef ref) const;
    /// A new node, or -1 when the pool is full. The polygon must not have one yet.
    std::int32_t AddNode(NavPolyRef ref);

    /// Waiting nodes, the one with the smallest total first.
    struct OpenEntry {
        float Total;
        std::int32_t Node;
    };
    void PushOpen(OpenEntry entry);
    OpenEntry PopOpen();
    bool HasOpen() const { return !m_Open.empty(); }

    std::vector<NavNode> Nodes; ///< In the order they were reached.

private:
    /// From the product's high bits: its low ones know only the polygon's own number, which is 0 on all open tiles.
    std::uint32_t HomeSlot(NavPolyRef ref) const { return (ref * 0x9E3779B1u) >> m_SlotShift; }

    std::uint32_t m_MaxNodes;
    int m_SlotShift;                    ///< 32 less the bits of a slot's number.
    std::vector<std::uint32_t> m_Slots; ///< Hash table: node + 1, 0 where free.
    std::vector<OpenEntry> m_Open;
};

enum class NavPathResult : std::uint8_t {
    None,    ///< A polygon isn't valid.
    Partial, ///< The corridor ends at the polygon that comes nearest to the end.
    Complete,
};

/// Finds the polygons to walk through from one to another, both included.
NavPathResult FindPolyPath(NavNodePool& pool, const NavMesh& mesh, NavPolyRef start, NavPolyRef end,
                           const DirectX::XMFLOAT3& startPosition, const DirectX::XMFLOAT3& endPosition,
                           std::vector<NavPolyRef>& corridor);

/// Turns a corridor into the corners of the shortest way through it, and its end; the start isn't one of them. Returns
/// their number, 256 at most.
std::size_t StraightenPath(const NavMesh& mesh, const DirectX::XMFLOAT3& start, const DirectX::XMFLOAT3& end,
                           const std::vector<NavPolyRef>& corridor, std::vector<DirectX::XMFLOAT3>& waypoints);

/// Leaves out the corners that one can walk past in a straight line. A corridor has some on open ground: the search
/// enters each polygon at one place, and may go by on the wrong side of where four of them meet.
void SkipNeedlessCorners(const NavMesh& mesh, const DirectX::XMFLOAT3& start,
                         std::vector<DirectX::XMFLOAT3>& waypoints);

} // namespace Engine
