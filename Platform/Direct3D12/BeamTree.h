#pragma once

#include "Platform/Direct3D12/Lanes.h"
#include "Platform/Direct3D12/Types.h"

#include <array>
#include <span>
#include <vector>

/// Shadows of a light that is far away. Its rays all run the same way, so those of neighbouring pixels are one thin
/// beam: what the beam misses, all of them miss. That takes half the time of a search that is ready for any rays.
namespace SoftwareDevice {

using Platform::Shaders::RayPacket;

struct Box {
    float Low[3], High[3];

    void Add(const Box& other);
    bool IsPlace() const;  ///< false for corners that overflowed or aren't numbers
    float GetArea() const; ///< half of it
};
inline constexpr Box kNoBox = {{1e30f, 1e30f, 1e30f}, {-1e30f, -1e30f, -1e30f}};

/// Parallel rays: where they start, and how far they reach.
struct Beam {
    static constexpr UINT kPackets = 2; ///< of eight rays, at most

    float Centre[3], Extent[3]; ///< of a box around the origins
    float Direction[3];
    float Least, Most;           ///< distances, counted in the direction's length
    UINT Mask;                   ///< stopped by instances that share a bit
    Float8 Offsets[kPackets][3]; ///< from the centre to the origins
    UINT Open[kPackets] = {};    ///< rays that nothing has stopped yet

    /// Takes rays that run the same way and equally far. False when they don't.
    bool Gather(std::span<const RayPacket> packets);
    bool IsStopped() const { return !(Open[0] | Open[1]); }
};

/// Boxes in boxes, eight to a node.
class BoxTree {
public:
    /// Sorts boxes into leaves of up to `most` each, and gives the leaves: the boxes' numbers, and -1 in empty places.
    std::vector<INT> Build(std::span<const Box> boxes, int most);
    /// Keeps the leaves while their boxes move.
    void Refit(std::span<const Box> leaves);

    /// Calls visit(leaf) for each leaf that the beam may touch, until that gives true.
    template <typename Visit>
    bool Walk(const Beam& beam, const Visit& visit) const;

private:
    struct alignas(32) Node {
        Float8 Low[3], High[3];
        INT Children[8]; ///< a node, or the complement of a leaf; 0: none
    };
    struct Item {
        Box Around;
        INT Index;
    };

    INT BuildNode(std::span<Item> items, int depth, std::vector<INT>& leaves);

    std::vector<Node> m_Nodes; ///< each before its children
    int m_Most = 1;
};

/// A mesh's triangles.
class BeamMesh {
public:
    using Triangle = std::array<std::array<float, 3>, 3>;

    void Build(std::span<const Triangle> triangles);
    /// Takes the same triangles at other places.
    void Refit(std::span<const Triangle> triangles);

    const Box& GetBounds() const { return m_Bounds; }
    /// Closes the rays that a triangle stops.
    void Stop(Beam& beam) const;

private:
    /// Eight triangles: a corner and the ways to the other two.
    struct Leaf {
        Float8 Corner[3], First[3], Second[3];
    };

    /// Gives the leaves' boxes.
    std::vector<Box> Fill(std::span<const Triangle> triangles);

    BoxTree m_Tree;
    std::vector<INT> m_Order; ///< the triangles of each leaf
    std::vector<Leaf> m_Leaves;
    Box m_Bounds = kNoBox;
};

/// Where a mesh stands.
struct BeamInstance {
    const BeamMesh* Mesh = nullptr;
    UINT Mask = 0; ///< 0: nothing is there
    Box Bounds = kNoBox;
    float ToMesh[3][4] = {}; ///< from the world to the mesh's own space

    BeamInstance() = default;
    BeamInstance(const BeamMesh& mesh, UINT mask, const float toWorld[3][4]);
};

/// The scene over its instances.
class BeamScene {
public:
    void Build(std::span<const BeamInstance> instances);
    void Refit(std::span<const BeamInstance> instances);
    void Stop(std::span<const BeamInstance> instances, Beam& beam) const;

private:
    /// Instances that had the same mask when the scene was built: a beam passes by all that can't stop it.
    struct Group {
        std::vector<INT> Order; ///< the instance of each leaf
        BoxTree Tree;
        UINT Mask = 0; ///< of any of them
    };
    std::vector<Group> m_Groups;
};

} // namespace SoftwareDevice
