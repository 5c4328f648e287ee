/*
 * Computes skin weights from the distances between vertices and bones. ComputeAutomaticWeights
 * joins all parts into one vertex list, leaves out the root joint, has BoneWeights weigh each
 * vertex, and then evens the result out along the triangle edges. BoneWeights prepares its bones
 * in the constructor and is only read afterwards, so blocks of vertices can be weighed in
 * parallel. The weights come out in the order of the parts and their vertices, which is how the
 * caller has to hand them back out.
 */
#include "Characters/AutomaticWeights.h"

#include "Characters/BakedCharacter.h"

#include "Core/ParallelFor.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <array>
#include <cfloat>
#include <cmath>

namespace Engine {

namespace {

constexpr float kFalloff = 0.2f;                                    ///< Of the distance to the nearest bone.
constexpr float kNarrowestFalloff = 0.008f, kWidestFalloff = 0.02f; ///< Metres.
constexpr float kWeakest = 0.1f; ///< Weaker joints, against the strongest, are dropped.
// Each pass carries a weight one edge further, so it reaches four edges at most.
constexpr int kSmoothingPasses = 4;

// A straight piece from the head of a joint to the head of a child, or to a made-up tail. A joint
// with several children has several of them.
struct Bone {
    int Joint;
    XMFLOAT3 From, To;

    // Projects the point onto the bone and clamps to its ends. For a bone from (0, 0, 0) to (0, 2,
    // 0) and the point (1, 3, 0), the share is 6 / 4, clamped to 1, so the distance is measured
    // from (0, 2, 0): about 1.41.
    float DistanceTo(const XMFLOAT3& point) const {
        const XMFLOAT3 along = To - From;
        const float lengthSquared = LengthSquared(along);
        // A bone whose ends coincide counts as a point; otherwise this would divide by zero.
        const float share =
            lengthSquared < 1e-12f ? 0 : std::clamp(Dot(along, point - From) / lengthSquared, 0.0f, 1.0f);
        return Length(point - (From + along * share));
    }
};

struct Influence {
    float Weight = 0;
    int Joint = 0;
};

/// Strongest first; equal ones keep their order. They are few, and almost sorted.
void SortByWeight(std::span<Influence> influences) {
    for (std::size_t i = 1; i < influences.size(); ++i)
        for (std::size_t at = i; at > 0 && influences[at].Weight > influences[at - 1].Weight; --at)
            std::swap(influences[at], influences[at - 1]);
}

class BoneWeights {
public:
    // Keeps a reference to the skeleton, which has to outlive this object. The heads must be
    // complete before the vertices are grouped, and the groups before the tails are looked for.
    BoneWeights(const Skeleton& skeleton, std::span<const MeshVertex> vertices, std::span<const int> excluded)
        : m_Skeleton(skeleton), m_Excluded(skeleton.Joints.size()) {
        for (const int joint : excluded) m_Excluded[static_cast<std::size_t>(joint)] = true;
        std::vector<DirectX::XMFLOAT4X4> places;
        skeleton.ModelSpaceMatrices({}, places);
        // Row 3 of a DirectXMath matrix holds the translation, here the joint's place in the
        // model.
        for (const DirectX::XMFLOAT4X4& place : places) m_Heads.push_back({place(3, 0), place(3, 1), place(3, 2)});

        std::vector<VertexGroup> owned = GroupByNearestHead(vertices);
        const int count = static_cast<int>(skeleton.Joints.size());
        for (int joint = 0; joint < count; ++joint) {
            if (m_Excluded[static_cast<std::size_t>(joint)]) continue;
            const std::size_t before = m_Bones.size();
            // Excluded children count here too: they get no bone of their own, but still end that
            // of their parent.
            for (int child = 0; child < count; ++child)
                if (ParentOf(child) == joint) m_Bones.push_back({joint, Head(joint), Head(child)});
            if (m_Bones.size() == before)
                m_Bones.push_back({joint, Head(joint), FindTail(joint, owned[static_cast<std::size_t>(joint)])});
        }
    }

    // Takes each joint's distance to the closest of its bones, turns it into a weight and keeps
    // the four strongest. The distances are scratch memory of the caller, overwritten for each
    // vertex, so that there is no allocation per vertex.
    VertexWeights Weigh(const XMFLOAT3& point, float falloff, std::vector<float>& distances) const {
        // FLT_MAX stays on joints without a bone, which are the excluded ones, and marks them to
        // be skipped below.
        distances.assign(m_Heads.size(), FLT_MAX);
        float nearest = FLT_MAX;
        for (const Bone& bone : m_Bones) {
            float& distance = distances[static_cast<std::size_t>(bone.Joint)];
            distance = std::min(distance, bone.DistanceTo(point));
            nearest = std::min(nearest, distance);
        }
        if (nearest == FLT_MAX) return FollowJoint(0);

        // With a falloff of 0.2, a nearest bone at 0.05 gives a width of 0.01. At 0.02 the width
        // would be 0.004 and is raised to 0.008; at 0.5 it would be 0.1 and is cut to 0.02.
        const float width = std::clamp(falloff * nearest, kNarrowestFalloff, kWidestFalloff);
        Slots slots;
        for (std::size_t joint = 0; joint < distances.size(); ++joint) {
            if (distances[joint] == FLT_MAX) continue;
            // The nearest joint gets 1, however far away it is. At a width of 0.01, a joint 0.01
            // further away gets exp(-1), about 0.37.
            const float weight = std::exp(-(distances[joint] - nearest) / width);
            // The slots stay sorted, so the last one is the weakest and the one to replace. Empty
            // slots weigh 0 and are filled first.
            if (!(weight > slots[3].Weight)) continue;
            slots[3] = {weight, static_cast<int>(joint)};
            SortByWeight(slots);
        }
        Normalize(slots);
        ShareWithAncestor(slots);
        // The slots are still sorted, so the first is the strongest. Of 0.70, 0.20, 0.06 and 0.04,
        // the last two are below 0.07 and go; Store then scales the rest to about 0.78 and 0.22.
        for (Influence& slot : slots)
            if (slot.Weight < kWeakest * slots[0].Weight) slot.Weight = 0;
        return Store(slots);
    }

private:
    using Slots = std::array<Influence, 4>;

    int ParentOf(int joint) const { return m_Skeleton.Joints[static_cast<std::size_t>(joint)].Parent; }
    const XMFLOAT3& Head(int joint) const { return m_Heads[static_cast<std::size_t>(joint)]; }
    // Climbs the parents until there is none. A joint is not its own ancestor.
    bool IsAncestor(int ancestor, int joint) const {
        for (joint = ParentOf(joint); joint >= 0; joint = ParentOf(joint))
            if (joint == ancestor) return true;
        return false;
    }

    struct VertexGroup {
        XMFLOAT3 Sum;
        std::size_t Count = 0;
    };

    /// For each joint, the vertices that have no joint nearer.
    std::vector<VertexGroup> GroupByNearestHead(std::span<const MeshVertex> vertices) const {
        // The vector value-initialises its groups, so each Sum starts at zero although it has no
        // initialiser.
        std::vector<VertexGroup> groups(m_Heads.size());
        for (const MeshVertex& vertex : vertices) {
            float nearest = FLT_MAX;
            for (std::size_t joint = 0; joint < m_Heads.size(); ++joint)
                if (!m_Excluded[joint]) nearest = std::min(nearest, LengthSquared(vertex.Position - m_Heads[joint]));
            for (std::size_t joint = 0; joint < m_Heads.size(); ++joint) {
                // Joints that tie for the smallest distance all get the vertex, such as two whose
                // heads coincide. The exact comparison works because both loops compute the same
                // expression.
                if (m_Excluded[joint] || LengthSquared(vertex.Position - m_Heads[joint]) != nearest) continue;
                groups[joint].Sum += vertex.Position;
                ++groups[joint].Count;
            }
        }
        return groups;
    }

    /// A last bone runs through the middle of the vertices nearest to its head.
    XMFLOAT3 FindTail(int joint, const VertexGroup& owned) const {
        const XMFLOAT3& head = Head(joint);
        // Twice the mean minus the head puts the mean halfway along the bone: a head at height 1.7
        // and a mean at 1.8 give a tail at 1.9.
        if (owned.Count > 0) return owned.Sum * (2 / static_cast<float>(owned.Count)) - head;

        // Without vertices the bone goes on in the direction from the parent's head, half as long
        // as that distance but at least 0.08: 0.3 gives 0.15, and 0.1 gives 0.08. A joint without
        // a parent points up.
        const int parent = ParentOf(joint);
        const XMFLOAT3 onwards = parent < 0 ? XMFLOAT3{0, 0.1f, 0} : head - Head(parent);
        // The static Normalize of this class hides the one for vectors, hence the qualified name.
        return head + Engine::Normalize(onwards) * std::max(0.08f, Length(onwards) / 2);
    }

    // Returns the sum from before the scaling, by which Store notices that there was no weight at
    // all.
    static float Normalize(Slots& slots) {
        float sum = 0;
        for (const Influence& slot : slots) sum += slot.Weight;
        for (Influence& slot : slots) slot.Weight = sum > 0 ? slot.Weight / sum : 0;
        return sum;
    }

    /// Between two limbs, such as the thighs, the joint that carries both takes what they would pull apart.
    void ShareWithAncestor(Slots& slots) const {
        // Expects sorted slots. The second joint gives all its weight and the first gives as much:
        // thighs with 0.6 and 0.4 become 0.2 for the first thigh and 0.8 for the pelvis. At 0.5
        // each, the pelvis takes everything.
        const int first = slots[0].Joint, second = slots[1].Joint;
        const float given = slots[1].Weight;
        // Joints on one chain, such as thigh and shin, keep their blend: one already carries the
        // other.
        if (!(given > 0) || first == second || IsAncestor(second, first) || IsAncestor(first, second)) return;
        // Climbs from the first joint to the closest one that also carries the second.
        int ancestor = ParentOf(first);
        while (ancestor >= 0 && ancestor != second && !IsAncestor(ancestor, second)) ancestor = ParentOf(ancestor);
        // Joints of separate roots have no common ancestor, and an excluded one must not get
        // weight; the slots then stay as they are.
        if (ancestor < 0 || m_Excluded[static_cast<std::size_t>(ancestor)]) return;

        // Can't fall below zero, since the second slot is never heavier than the first.
        slots[0].Weight -= given;
        slots[1].Weight = 0;
        // The ancestor may already be in one of the last two slots and must not appear twice.
        // Otherwise it takes the second slot, which has just been emptied.
        const auto holder = std::ranges::find_if(
            slots, [&](const Influence& slot) { return slot.Weight > 0 && slot.Joint == ancestor; });
        if (holder != slots.end())
            holder->Weight += 2 * given;
        else
            slots[1] = {2 * given, ancestor};
        SortByWeight(slots);
    }

    static VertexWeights Store(Slots& slots) {
        VertexWeights result;
        if (!(Normalize(slots) > 0)) slots[0].Weight = 1;
        for (std::size_t i = 0; i < slots.size(); ++i) {
            result.Joints[i] = static_cast<std::uint16_t>(slots[i].Joint);
            result.Weights[i] = slots[i].Weight;
        }
        return result;
    }

    const Skeleton& m_Skeleton;
    std::vector<bool> m_Excluded;
    std::vector<XMFLOAT3> m_Heads;
    std::vector<Bone> m_Bones;
};

/// For each vertex, the vertices at the other ends of its triangles' edges.
class NeighbourLists {
public:
    // Packs all lists into one array; the list of a vertex runs from its start to the start of the
    // next one. A first walk over the edges counts, the second fills. For a single triangle the
    // starts are 0, 2, 4, 6. An edge that two triangles share is entered twice, so that neighbour
    // weighs double in the smoothing.
    NeighbourLists(std::size_t vertexCount, std::span<const std::uint32_t> indices) : m_Starts(vertexCount + 1) {
        const auto forEachEdge = [&](const auto& visit) {
            for (std::size_t i = 0; i + 2 < indices.size(); i += 3)
                for (std::size_t corner = 0; corner < 3; ++corner) {
                    const std::uint32_t from = indices[i + corner], to = indices[i + (corner + 1) % 3];
                    // Edges to vertices that don't exist are left out, in both walks alike, so the
                    // counts match what is filled in.
                    if (from < vertexCount && to < vertexCount) visit(from, to);
                }
        };
        forEachEdge([&](std::uint32_t from, std::uint32_t to) {
            // Counted one place further on, so that the running sum below turns the counts into
            // starts.
            ++m_Starts[from + 1];
            ++m_Starts[to + 1];
        });
        for (std::size_t i = 0; i < vertexCount; ++i) m_Starts[i + 1] += m_Starts[i];
        m_Neighbours.resize(m_Starts.back());
        // A copy that moves along while the lists fill; m_Starts itself has to stay as it is for
        // Of.
        std::vector<std::size_t> next(m_Starts.begin(), m_Starts.end() - 1);
        forEachEdge([&](std::uint32_t from, std::uint32_t to) {
            m_Neighbours[next[from]++] = to;
            m_Neighbours[next[to]++] = from;
        });
    }

    std::span<const std::uint32_t> Of(std::size_t vertex) const {
        return std::span(m_Neighbours).subspan(m_Starts[vertex], m_Starts[vertex + 1] - m_Starts[vertex]);
    }

private:
    std::vector<std::size_t> m_Starts;
    std::vector<std::uint32_t> m_Neighbours;
};

// Adds the vertex's weights, scaled by the factor, to the list, with one entry for each joint.
// Search and insertion are linear, which suits the few joints around a vertex.
void AddInfluences(const VertexWeights& vertex, float factor, std::vector<Influence>& influences) {
    for (int slot = 0; slot < 4; ++slot) {
        if (!(vertex.Weights[slot] > 0)) continue;
        const int joint = vertex.Joints[slot];
        auto known = std::ranges::find(influences, joint, &Influence::Joint);
        if (known == influences.end()) known = influences.insert(known, {0, joint});
        known->Weight += factor * vertex.Weights[slot];
    }
}

} // namespace

std::vector<VertexWeights> ComputeBoneWeights(const Skeleton& skeleton, std::span<const MeshVertex> vertices,
                                              std::span<const int> excluded, float falloff) {
    const BoneWeights bones(skeleton, vertices, excluded);
    std::vector<VertexWeights> weights(vertices.size());
    // Each block writes only the weights of its own vertices and has its own distances, so the
    // blocks share nothing that changes.
    ParallelFor("Skin weights", static_cast<int>(vertices.size()), 256, [&](int first, int end) {
        std::vector<float> distances;
        for (auto i = static_cast<std::size_t>(first); i < static_cast<std::size_t>(end); ++i)
            weights[i] = bones.Weigh(vertices[i].Position, falloff, distances);
    });
    return weights;
}

// A vertex keeps half of its own weights and takes the other half from the mean of its neighbours.
// If it follows joint A, as do three of its four neighbours, and the fourth follows B, it gets
// 0.875 of A and 0.125 of B.
void SmoothSkinWeights(std::vector<VertexWeights>& weights, std::span<const std::uint32_t> indices) {
    const NeighbourLists neighbours(weights.size(), indices);
    // Each pass reads the old weights and writes here, so the result doesn't depend on the order
    // of the vertices.
    std::vector<VertexWeights> smoothed(weights.size());
    std::vector<Influence> influences;
    for (int pass = 0; pass < kSmoothingPasses; ++pass) {
        for (std::size_t i = 0; i < weights.size(); ++i) {
            const std::span<const std::uint32_t> around = neighbours.Of(i);
            influences.clear();
            // A vertex without edges has nobody to take the other half from and keeps its weights
            // whole.
            AddInfluences(weights[i], around.empty() ? 1.0f : 0.5f, influences);
            for (const std::uint32_t neighbour : around)
                AddInfluences(weights[neighbour], 0.5f / static_cast<float>(around.size()), influences);
            SortByWeight(influences);
            // More than four joints can meet here. The weakest are cut off, and the division by
            // the sum below makes up for them.
            influences.resize(std::min<std::size_t>(influences.size(), 4));

            float sum = 0;
            for (const Influence& influence : influences) sum += influence.Weight;
            smoothed[i] = sum > 0 ? VertexWeights() : FollowJoint(0);
            for (std::size_t slot = 0; slot < influences.size() && sum > 0; ++slot) {
                smoothed[i].Joints[slot] = static_cast<std::uint16_t>(influences[slot].Joint);
                smoothed[i].Weights[slot] = influences[slot].Weight / sum;
            }
        }
        std::swap(weights, smoothed);
    }
}

SkinWeights ComputeAutomaticWeights(const CharacterFile& file, const CharacterMesh& mesh,
                                    std::span<const CharacterMeshPart> parts) {
    const Skeleton skeleton = BuildSkeleton(file);
    std::vector<int> excluded;
    const int root = file.FindJoint(file.Roles.Root);
    // A skeleton of a single joint keeps it even if it is the root, or there would be no bone to
    // follow.
    if (root >= 0 && skeleton.Joints.size() > 1) excluded.push_back(root);

    std::vector<MeshVertex> vertices;
    std::vector<std::uint32_t> indices;
    for (const CharacterMeshPart& part : parts) {
        // The indices of a part start at its own first vertex: after a part of 100 vertices, index
        // 3 of the next becomes 103. No edge joins two parts, so weights don't spread from one to
        // another.
        const auto first = static_cast<std::uint32_t>(vertices.size());
        vertices.insert(vertices.end(), part.Vertices.begin(), part.Vertices.end());
        for (const std::uint32_t index : part.Indices) indices.push_back(first + index);
    }

    SkinWeights weights{.Name = mesh.Name};
    // In the order of the skeleton, since the weights refer to joints by number.
    for (const Joint& joint : skeleton.Joints) weights.JointNames.push_back(joint.Name);
    weights.Vertices = ComputeBoneWeights(skeleton, vertices, excluded, kFalloff);
    SmoothSkinWeights(weights.Vertices, indices);
    return weights;
}

} // namespace Engine
