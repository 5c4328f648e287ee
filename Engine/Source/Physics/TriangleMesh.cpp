/*
 * Builds a tree with eight children per node over the triangles and searches it eight boxes or
 * triangles at a time. While it builds, only small items of box and triangle number are reordered;
 * nodes and leaf ranges refer to that order, and at the end the triangles and leaves are written
 * out in it. Large parts are cut by a cost of area times triangles, small or deep ones into even,
 * full pieces. A search starts at node 0, keeps a stack of children and tells a leaf from a node
 * by its negative number. A ray visits near children first, so that an early hit rules out much of
 * the rest.
 */
#include "Physics/TriangleMesh.h"

#include "Core/ParallelTasks.h"
#include "Physics/Lanes.h"
#include "Physics/VectorMath.h"
#include "Platform/Math/DirectXMath.h"
#include "Platform/System/LargeMemory.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace Engine {
namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();

[[gnu::always_inline]] inline void Grow(Bounds& box, const XMFLOAT3& low, const XMFLOAT3& high) {
    box.Min = {std::min(box.Min.x, low.x), std::min(box.Min.y, low.y), std::min(box.Min.z, low.z)};
    box.Max = {std::max(box.Max.x, high.x), std::max(box.Max.y, high.y), std::max(box.Max.z, high.z)};
}

// Inside out, so growing it by a first box yields just that box. As the box of an unused child it
// fails the overlap test, because its low side lies above everything.
constexpr Bounds kNothing{{kInfinity, kInfinity, kInfinity}, {-kInfinity, -kInfinity, -kInfinity}};

// Half the surface of the box, which is enough since areas are only compared with each other. For
// kNothing the sizes are minus infinity and their products come out as plus infinity, so callers
// must not multiply it by a count of 0.
float Area(const Bounds& box) {
    const XMFLOAT3 size = box.Max - box.Min;
    return size.x * size.y + size.y * size.z + size.z * size.x;
}

bool IsFinite(const XMFLOAT3& v) {
    return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z);
}

bool IsFinite(const TriangleMesh::Triangle& triangle) {
    return IsFinite(triangle.A) && IsFinite(triangle.B) && IsFinite(triangle.C);
}

// The constructor needs at least one triangle, so an empty list has to end here as null.
std::shared_ptr<const TriangleMesh> MakeMeshIfAny(std::vector<TriangleMesh::Triangle> triangles) {
    return triangles.empty() ? nullptr : std::make_shared<const TriangleMesh>(std::move(triangles));
}

// The array sizes are part of the parameter type, so a node or leaf whose width differs from
// kLaneCount won't compile.
Lanes3 LoadLanes3(const float (&values)[3][kLaneCount]) {
    return {Lanes::Load(values[0]), Lanes::Load(values[1]), Lanes::Load(values[2])};
}

/// Eight boxes side by side.
struct LaneBoxes {
    // Boxes that merely touch count as overlapping.
    unsigned Overlaps(const Bounds& box) const {
        return ((Low.x <= box.Max.x) & (High.x >= box.Min.x) & (Low.y <= box.Max.y) & (High.y >= box.Min.y) &
                (Low.z <= box.Max.z) & (High.z >= box.Min.z))
            .Bits();
    }

    /// Which boxes the sweep enters within the distance, and where.
    unsigned Enters(const BoxSweep& sweep, float maxDistance, Lanes& entry) const {
        // Narrows the stretch from 0 to maxDistance by the three pairs of box sides. What remains
        // is where the sweep is inside on all axes. A box around the start keeps entry 0.
        Lanes exit = maxDistance;
        entry = 0;
        const auto clip = [&](Lanes low, Lanes high, float from, float half, float inverse) {
            // Instead of moving a box, the target grows by the half size and a point moves. With
            // low 5, high 7, from 0, half 1 and inverse 1, entry is (5 - 1) * 1 = 4 and exit (7 +
            // 1) * 1 = 8. Against the axis the sides swap roles, so that entry is still the nearer
            // one.
            const bool forwards = inverse > 0;
            entry = Max(entry, (forwards ? low - (from + half) : high - (from - half)) * inverse);
            exit = Min(exit, (forwards ? high - (from - half) : low - (from + half)) * inverse);
        };
        clip(Low.x, High.x, sweep.Center.x, sweep.HalfSize.x, sweep.InverseDirection.x);
        clip(Low.y, High.y, sweep.Center.y, sweep.HalfSize.y, sweep.InverseDirection.y);
        clip(Low.z, High.z, sweep.Center.z, sweep.HalfSize.z, sweep.InverseDirection.z);
        // A hair longer, so that rounding never lets a ray slip through between two boxes.
        return (entry <= exit * 1.000001f).Bits();
    }

    Lanes3 Low, High;
};

// A template because Leaf is private to TriangleMesh and can't be named out here.
template <typename Leaf>
LaneBoxes TriangleBoxes(const Leaf& leaf) {
    const Lanes3 a = LoadLanes3(leaf.Corner), b = a + LoadLanes3(leaf.Edge1), c = a + LoadLanes3(leaf.Edge2);
    return {{Min(a.x, Min(b.x, c.x)), Min(a.y, Min(b.y, c.y)), Min(a.z, Min(b.z, c.z))},
            {Max(a.x, Max(b.x, c.x)), Max(a.y, Max(b.y, c.y)), Max(a.z, Max(b.z, c.z))}};
}

} // namespace

/// Splits the triangles where a ray is likely to meet only one side, and keeps eight parts at a time.
class TriangleMesh::Builder {
public:
    // Each item starts as the box of one triangle and remembers its number, which still finds the
    // triangle after the items have been reordered.
    explicit Builder(TriangleMesh& mesh) : m_Mesh(mesh) {
        Platform::ReserveLarge(m_Items, mesh.m_Triangles.size());
        for (const Triangle& triangle : mesh.m_Triangles) {
            Item& item = m_Items.emplace_back(Item{kNothing, static_cast<std::uint32_t>(m_Items.size())});
            for (const XMFLOAT3& corner : {triangle.A, triangle.B, triangle.C}) Grow(item.Box, corner, corner);
        }
    }

    // The leaves come last, because their ranges point into m_Items, whose order is final only
    // when the whole tree stands.
    void Build() {
        const Part all = MakePart(0, static_cast<std::uint32_t>(m_Items.size()));
        Branch tree;
        BuildNode(all, 0, tree);
        m_Mesh.m_Nodes = std::move(tree.Nodes);
        m_Mesh.m_Bounds = all.Box;
        FillLeaves(tree.Leaves);
    }

private:
    static constexpr int kBins = 16;
    static constexpr std::uint32_t kSmall = 4096;
    static constexpr std::uint32_t kLarge = 32768;
    static constexpr int kMaxClevernessDepth = 12; ///< Cuts that come below halve their part, so 10 more levels do.

    struct Item {
        Bounds Box;
        std::uint32_t Triangle;
        float Middle(int axis) const { return (At(Box.Min, axis) + At(Box.Max, axis)) * 0.5f; }
    };
    // The items from First up to, but not including, Last. Box encloses them whole and goes into
    // the nodes; Middles encloses only their centers and decides where to cut.
    struct Part {
        std::uint32_t First, Last;
        Bounds Box, Middles;
        std::uint32_t Count() const { return Last - First; }
    };

    struct ItemRange {
        std::uint32_t First, Last;
    };

    /// What a part has become: a node with all below it.
    struct Branch {
        /// Takes over another branch and returns where its node is now.
        std::int32_t Append(const Branch& other) {
            // Numbers in the other branch count from its own start, so they shift by what is
            // already here. A leaf is stored as ~number, hence the subtraction: leaf 2 is -3, and
            // behind 10 leaves it becomes -13, which is ~12.
            const auto firstNode = static_cast<std::int32_t>(Nodes.size());
            const auto firstLeaf = static_cast<std::int32_t>(Leaves.size());
            for (Node node : other.Nodes) {
                for (std::int32_t& child : node.Children)
                    if (child) child = child < 0 ? child - firstLeaf : child + firstNode; // 0: unused
                Nodes.push_back(node);
            }
            Leaves.insert(Leaves.end(), other.Leaves.begin(), other.Leaves.end());
            return firstNode;
        }

        std::vector<Node> Nodes;
        std::vector<ItemRange> Leaves;
    };

    Part MakePart(std::uint32_t first, std::uint32_t last) const {
        Part part{first, last, kNothing, kNothing};
        for (std::uint32_t i = first; i < last; ++i) {
            Grow(part.Box, m_Items[i].Box.Min, m_Items[i].Box.Max);
            const XMFLOAT3 middle = (m_Items[i].Box.Min + m_Items[i].Box.Max) * 0.5f;
            Grow(part.Middles, middle, middle);
        }
        return part;
    }

    std::int32_t BuildNode(const Part& whole, int depth, Branch& tree) {
        // Small parts are cut so that everything below them is full.
        const bool isSmall = whole.Count() <= kSmall || depth >= kMaxClevernessDepth;
        // For small parts this becomes the largest full subtree that fits below one child. 1000
        // items give 512, so the children get 512 and 488; the 512 then split into 8 times 64, and
        // those into 8 full leaves each. Large parts keep 8 and are cut until there are eight
        // children.
        std::uint32_t childSize = kWidth;
        while (isSmall && childSize * kWidth < whole.Count()) childSize *= kWidth;

        Part parts[kWidth] = {whole};
        int count = 1;
        while (count < kWidth) {
            int largest = -1;
            float largestArea = -1;
            // The part with the largest area is cut next, as it is the one most likely to be met.
            // Parts that already fit are left alone. Starting at -1 lets even a part without area
            // be chosen.
            for (int i = 0; i < count; ++i) {
                if (parts[i].Count() <= childSize || Area(parts[i].Box) <= largestArea) continue;
                largest = i;
                largestArea = Area(parts[i].Box);
            }
            if (largest < 0) break;
            const Part part = parts[largest];
            const std::uint32_t middle = isSmall ? SplitEvenly(part, childSize) : SplitCleverly(part);
            parts[largest] = MakePart(part.First, middle);
            parts[count++] = MakePart(middle, part.Last);
        }

        // The branches of a large mesh grow side by side. Put together in their order, they are the same tree.
        Branch branches[kWidth];
        // Only the root can be large, so tasks never start further tasks. The parts don't share
        // items, and each task reorders only its own and writes only its own branch. Parts that
        // fit into a leaf are skipped here and handled below.
        const bool isLarge = depth == 0 && whole.Count() >= kLarge;
        const auto grow = [&](std::size_t i) {
            if (parts[i].Count() > kWidth) BuildNode(parts[i], 1, branches[i]);
        };
        if (isLarge) ParallelTasks(static_cast<std::size_t>(count), grow, "Collision mesh");

        // The node takes its place before its children do, which puts the root at 0. No child can
        // therefore have the number 0, and it is free to mean unused.
        const auto index = static_cast<std::int32_t>(tree.Nodes.size());
        tree.Nodes.emplace_back();
        for (int i = 0; i < kWidth; ++i) {
            const Bounds& box = i < count ? parts[i].Box : kNothing;
            const std::int32_t child = i >= count                   ? 0
                                       : parts[i].Count() <= kWidth ? ~MakeLeaf(parts[i], tree)
                                       : isLarge                    ? tree.Append(branches[i])
                                                                    : BuildNode(parts[i], depth + 1, tree);
            // Fetched anew for each child and only after the child is built, because building it
            // adds nodes and may move the whole vector.
            Node& node = tree.Nodes[static_cast<std::size_t>(index)];
            for (int axis = 0; axis < 3; ++axis) {
                node.Min[axis][i] = At(box.Min, axis);
                node.Max[axis][i] = At(box.Max, axis);
            }
            node.Children[i] = child;
        }
        return index;
    }

    // Leaf 0 is the first, so callers store ~index: -1, -2 and so on, which stay apart from nodes
    // and from the 0 of unused children.
    static std::int32_t MakeLeaf(const Part& part, Branch& tree) {
        tree.Leaves.push_back({part.First, part.Last});
        return static_cast<std::int32_t>(tree.Leaves.size()) - 1;
    }

    /// Fills the leaves when the tree stands: triangles take far more memory than nodes, so they move only once.
    void FillLeaves(const std::vector<ItemRange>& ranges) {
        // Takes the old triangles out, so that m_Triangles can be refilled in leaf order while
        // they are still read.
        const std::vector<Triangle> source = std::exchange(m_Mesh.m_Triangles, {});
        Platform::ReserveLarge(m_Mesh.m_Triangles, source.size());
        Platform::ReserveLarge(m_Mesh.m_Leaves, ranges.size());
        for (const ItemRange& range : ranges) {
            // Starts out zeroed. Lanes without a triangle keep edges of length zero, which RayCast
            // relies on to pass over them.
            Leaf& leaf = m_Mesh.m_Leaves.emplace_back();
            leaf.First = static_cast<std::uint32_t>(m_Mesh.m_Triangles.size());
            // A range holds at most eight items, so this fits easily: 5 triangles give 31, the
            // lowest five bits.
            leaf.Used = (1u << (range.Last - range.First)) - 1;
            for (std::uint32_t i = 0; i < range.Last - range.First; ++i) {
                const Triangle& triangle = source[m_Items[range.First + i].Triangle];
                // Pushed in the same order as the lanes, so that First + i is the triangle of bit
                // i.
                m_Mesh.m_Triangles.push_back(triangle);
                leaf.Sources[i] = triangle.Source;
                for (int axis = 0; axis < 3; ++axis) {
                    leaf.Corner[axis][i] = At(triangle.A, axis);
                    leaf.Edge1[axis][i] = At(triangle.B, axis) - At(triangle.A, axis);
                    leaf.Edge2[axis][i] = At(triangle.C, axis) - At(triangle.A, axis);
                }
            }
        }
    }

    // Measures the centers rather than the box, because items are divided by their centers. One
    // huge triangle would otherwise suggest an axis along which nothing can be separated.
    static int WidestAxis(const Part& part) {
        const XMFLOAT3 extent = part.Middles.Max - part.Middles.Min;
        return extent.x >= extent.y && extent.x >= extent.z ? 0 : extent.y < extent.z ? 2 : 1;
    }

    /// Both reorder the part's items and return where its second half begins. This one leaves a multiple of the unit in
    /// the first half.
    std::uint32_t SplitEvenly(const Part& part, std::uint32_t unit) {
        // Rounds up to whole units and gives half of them to the front: 20 items in units of 8 are
        // 3 units, so 8 go first and 12 remain. The part must hold more than one unit, or the
        // first half would be empty.
        const std::uint32_t units = (part.Count() + unit - 1) / unit;
        const std::uint32_t middle = part.First + units / 2 * unit;
        const auto begin = m_Items.begin();
        // A full sort isn't needed: it is enough that no center before the middle lies beyond one
        // after it.
        std::nth_element(
            begin + part.First, begin + middle, begin + part.Last,
            [axis = WidestAxis(part)](const Item& a, const Item& b) { return a.Middle(axis) < b.Middle(axis); });
        return middle;
    }

    /// This one cuts where a ray is least likely to meet both halves.
    std::uint32_t SplitCleverly(const Part& part) {
        const int axis = WidestAxis(part);
        const float start = At(part.Middles.Min, axis), extent = At(part.Middles.Max, axis) - start;
        const auto binOf = [&](const Item& item) {
            // The factor just below 1 keeps the farthest center in the last bin: with start 2 and
            // extent 8, a center at 10 gives 15.9984 and so bin 15, not 16.
            return std::clamp(static_cast<int>((item.Middle(axis) - start) * (kBins * 0.9999f / extent)), 0, kBins - 1);
        };
        // When all centers coincide along the widest axis, there is nothing to tell them apart and
        // the extent can't be divided by. Bin 0 then leads to the even cut, which always makes
        // progress.
        const int bin = extent > 0 ? FindCheapestBin(part, binOf) : 0;
        if (bin == 0) return SplitEvenly(part, kWidth);
        const auto begin = m_Items.begin();
        // Must use the same bins as the search for the cost. The chosen cut had triangles on both
        // sides, so neither half is empty.
        const auto middle =
            std::partition(begin + part.First, begin + part.Last, [&](const Item& item) { return binOf(item) < bin; });
        return static_cast<std::uint32_t>(middle - begin);
    }

    /// The bin before which a cut leaves the least area times triangles; 0 when there is none.
    template <typename BinOf>
    int FindCheapestBin(const Part& part, const BinOf& binOf) const {
        Bounds boxes[kBins];
        std::uint32_t counts[kBins] = {};
        std::fill_n(boxes, kBins, kNothing);
        for (std::uint32_t i = part.First; i < part.Last; ++i) {
            const int bin = binOf(m_Items[i]);
            Grow(boxes[bin], m_Items[i].Box.Min, m_Items[i].Box.Max);
            ++counts[bin];
        }

        // Costs of the left side for a cut before each bin, gathered from left to right. The
        // second loop comes from the right and adds the other side, so each bin is visited just
        // once per direction.
        float leftCost[kBins] = {};
        Bounds box = kNothing;
        std::uint32_t count = 0;
        for (int bin = 1; bin < kBins; ++bin) {
            Grow(box, boxes[bin - 1].Min, boxes[bin - 1].Max);
            count += counts[bin - 1];
            // An empty side has infinite area, and infinity times 0 is not a number. Infinity as
            // the cost rules the cut out instead.
            leftCost[bin] = count ? Area(box) * static_cast<float>(count) : kInfinity;
        }
        int best = 0;
        float bestCost = kInfinity;
        box = kNothing;
        count = 0;
        for (int bin = kBins - 1; bin > 0; --bin) {
            Grow(box, boxes[bin].Min, boxes[bin].Max);
            count += counts[bin];
            // With area 2 around 3 triangles on the left and area 4 around 5 on the right, the
            // cost is 2 * 3 + 4 * 5 = 26.
            const float cost = count ? leftCost[bin] + Area(box) * static_cast<float>(count) : kInfinity;
            if (cost < bestCost) {
                bestCost = cost;
                best = bin;
            }
        }
        return best;
    }

    TriangleMesh& m_Mesh;
    std::vector<Item> m_Items;
};

TriangleMesh::TriangleMesh(std::vector<Triangle> triangles) : m_Triangles(std::move(triangles)) {
    Builder(*this).Build();
}

std::shared_ptr<const TriangleMesh> TriangleMesh::Transformed(const DirectX::XMFLOAT4X4& matrix) const {
    const DirectX::XMMATRIX transform = DirectX::XMLoadFloat4x4(&matrix);
    // The copy keeps each Source, so hits on the new mesh still name the original index triple.
    // The tree is built anew, since the old boxes don't fit moved corners.
    std::vector<Triangle> triangles = m_Triangles;
    for (Triangle& triangle : triangles)
        for (XMFLOAT3* corner : {&triangle.A, &triangle.B, &triangle.C})
            DirectX::XMStoreFloat3(corner, DirectX::XMVector3TransformCoord(DirectX::XMLoadFloat3(corner), transform));
    // TransformCoord divides by w, so a matrix with perspective can send corners to infinity.
    std::erase_if(triangles, [](const Triangle& triangle) { return !IsFinite(triangle); });
    return MakeMeshIfAny(std::move(triangles));
}

std::shared_ptr<const TriangleMesh> MakeTriangleMesh(std::span<const XMFLOAT3> vertices,
                                                     std::span<const std::uint32_t> indices) {
    std::vector<TriangleMesh::Triangle> triangles;
    Platform::ReserveLarge(triangles, indices.size() / 3);
    // Indices left over after the last whole triple are ignored. Source is k, the position among
    // all triples, so it stays right when some are left out.
    for (std::uint32_t k = 0; k < indices.size() / 3; ++k) {
        const std::uint32_t* triple = &indices[3 * static_cast<std::size_t>(k)];
        // Has to come before the vertices are read.
        if (std::max({triple[0], triple[1], triple[2]}) >= vertices.size()) continue;
        const TriangleMesh::Triangle triangle{vertices[triple[0]], vertices[triple[1]], vertices[triple[2]], k};
        const auto& [a, b, c, source] = triangle;
        // The cross product is twice the area. Two perpendicular edges of 0.001 give a square of
        // 1e-12 and stay; edges of 0.00001 give 1e-20 and are dropped.
        if (IsFinite(triangle) && LengthSquared(Cross(c - a, b - a)) > 1e-18f) triangles.push_back(triangle);
    }
    return MakeMeshIfAny(std::move(triangles));
}

unsigned TriangleMesh::FindInBox(const Node& node, const Bounds& box) {
    return LaneBoxes{LoadLanes3(node.Min), LoadLanes3(node.Max)}.Overlaps(box);
}

unsigned TriangleMesh::FindInBox(const Leaf& leaf, const Bounds& box) {
    // Unused lanes look like a triangle at the origin, and a box there would find them without the
    // mask.
    return TriangleBoxes(leaf).Overlaps(box) & leaf.Used;
}

unsigned TriangleMesh::FindAlong(const Leaf& leaf, const BoxSweep& sweep, float maxDistance) {
    Lanes entry;
    return TriangleBoxes(leaf).Enters(sweep, maxDistance, entry) & leaf.Used;
}

int TriangleMesh::PushChildren(const Node& node, const BoxSweep& sweep, float maxDistance, Pending* stack, int count) {
    Lanes entry;
    unsigned hits = LaneBoxes{LoadLanes3(node.Min), LoadLanes3(node.Max)}.Enters(sweep, maxDistance, entry);
    if (!hits) return count;

    alignas(32) float distances[kWidth];
    entry.Store(distances);
    // Only the new children are sorted among themselves; what was on the stack before stays below
    // them.
    const int bottom = count;
    do {
        const int child = __builtin_ctz(hits);
        const float distance = distances[child];
        int at = count++;
        // Farther children sink and nearer ones move up. Distances 5, 2 and 3 end as 5, 3, 2 with
        // 2 on top, to be taken first.
        for (; at > bottom && stack[at - 1].Distance < distance; --at) stack[at] = stack[at - 1];
        stack[at] = {node.Children[child], distance};
        hits &= hits - 1;
    } while (hits);
    return count;
}

[[gnu::flatten]] bool TriangleMesh::RayCast(const XMFLOAT3& origin, const XMFLOAT3& direction, float maxDistance,
                                            RayHit& hit) const {
    const Lanes3 from{origin.x, origin.y, origin.z}, along{direction.x, direction.y, direction.z};
    // A sweep of a box without size is a ray.
    const BoxSweep sweep(origin, {}, direction);
    const Leaf* nearestLeaf = nullptr;
    int nearest = 0;

    Pending stack[kStackSize];
    stack[0] = {0, 0};
    for (int count = 1; count > 0;) {
        const Pending next = stack[--count];
        // maxDistance may have shrunk since this child was pushed. The walk goes on rather than
        // ends, because the stack isn't sorted as a whole and a nearer child may lie deeper.
        if (next.Distance > maxDistance) continue;
        if (next.Child >= 0) {
            count = PushChildren(m_Nodes[next.Child], sweep, maxDistance, stack, count);
            continue;
        }

        // RayTriangle for eight triangles at once, without a division before there is a hit. They are a hair wider than
        // they look, so that no ray slips through between two of them.
        const Leaf& leaf = m_Leaves[~next.Child];
        const Lanes3 edge1 = LoadLanes3(leaf.Edge1), edge2 = LoadLanes3(leaf.Edge2);
        const Lanes3 way = from - LoadLanes3(leaf.Corner);
        const Lanes3 p = Cross(along, edge2), q = Cross(way, edge1);
        // Everything stays multiplied by size until a hit is likely. For edges (2,0,0) and (0,2,0)
        // and a ray from (0.5,0.5,1) along (0,0,-1), size is 4, u and v are 1 and t is 4, so the
        // distance is 1. From behind the determinant is negative, and side turns the signs back.
        const Lanes determinant = Dot(edge1, p), size = Absolute(determinant);
        const Lanes side = Select(determinant < 0, -1, 1);
        const Lanes u = Dot(way, p) * side, v = Dot(along, q) * side, t = Dot(edge2, q) * side;
        const Lanes hair = size * 1e-6f;
        // The lower limit on size drops triangles seen edge-on, and with them the unused lanes,
        // whose edges are zero. That is why leaf.Used isn't needed here.
        unsigned hits =
            ((Min(u, v) >= -hair) & (u + v <= size + hair) & (t >= 0) & (t <= size * maxDistance) & (size >= 1e-20f))
                .Bits();
        if (!hits) continue;
        alignas(32) float distances[kWidth];
        (t / size).Store(distances);
        for (; hits; hits &= hits - 1) {
            const int i = __builtin_ctz(hits);
            // An earlier lane of this leaf may have just brought maxDistance down.
            if (distances[i] > maxDistance) continue;
            maxDistance = distances[i];
            nearestLeaf = &leaf;
            nearest = i;
        }
    }
    // On a miss, hit is left as it was.
    if (!nearestLeaf) return false;

    const auto edge = [&](const float(&v)[3][kWidth]) { return XMFLOAT3{v[0][nearest], v[1][nearest], v[2][nearest]}; };
    // Worked out only for the final winner. The ray may come from either side, so a normal that
    // points along it is turned around.
    const XMFLOAT3 normal = Normalize(Cross(edge(nearestLeaf->Edge1), edge(nearestLeaf->Edge2)));
    hit = {maxDistance, Dot(normal, direction) > 0 ? -normal : normal, nearestLeaf->Sources[nearest]};
    return true;
}

} // namespace Engine
