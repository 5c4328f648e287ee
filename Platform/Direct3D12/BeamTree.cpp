/*
 * Finds out for many parallel rays at once whether anything blocks them. Beam::Gather joins
 * packets of rays with one direction and range into a box of origins, and BeamScene::Stop takes
 * this beam through trees of instances into the mesh of each. BeamMesh::Stop clears a ray's bit in
 * Open as soon as a triangle is in its way; which triangle, and how near, isn't kept. Both levels
 * use BoxTree, whose nodes hold eight boxes to be tested together. Build has to come before Refit,
 * which moves the boxes but keeps the shape of the tree.
 */
#include "Platform/Direct3D12/BeamTree.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <map>

namespace SoftwareDevice {

namespace {

/// Anything farther away than this isn't a place.
constexpr float kFar = 1e18f;

} // namespace

void Box::Add(const Box& other) {
    for (int axis = 0; axis < 3; ++axis) {
        Low[axis] = std::min(Low[axis], other.Low[axis]);
        High[axis] = std::max(High[axis], other.High[axis]);
    }
}

// Written as a negated "less than" so that values that aren't numbers fail as well.
bool Box::IsPlace() const {
    for (int axis = 0; axis < 3; ++axis)
        if (!(std::abs(Low[axis]) < kFar && std::abs(High[axis]) < kFar)) return false;
    return true;
}

// Half of the surface, which is enough because areas are just compared with each other. A box
// without content has Low above High and counts as 0.
float Box::GetArea() const {
    if (Low[0] > High[0]) return 0;
    const float x = High[0] - Low[0], y = High[1] - Low[1], z = High[2] - Low[2];
    return x * y + y * z + z * x;
}

// ---- Beams -------------------------------------------------------------------------------------------------------

namespace {

/// The least of eight values.
float LeastOf(Float8 v) {
    // Folds eight values to four, to two and to one.
    __m128 half = _mm_min_ps(_mm256_castps256_ps128(Raw(v)), _mm256_extractf128_ps(Raw(v), 1));
    half = _mm_min_ps(half, _mm_movehl_ps(half, half));
    return _mm_cvtss_f32(_mm_min_ss(half, _mm_movehdup_ps(half)));
}

} // namespace

// Fills the beam from packets whose active rays share direction, range and mask. False means that
// they don't, that no ray is active or that numbers are out of range; the beam is then partly
// filled and not to be used. There may be at most kPackets packets, as Open and Offsets have no
// more places.
bool Beam::Gather(std::span<const RayPacket> packets) {
    const RayPacket* lead = nullptr;
    int lane = 0;
    for (const RayPacket& packet : packets)
        if (packet.Active && !lead) lead = &packet, lane = std::countr_zero(packet.Active);
    // The first active ray sets what the others have to match. Its lane is the lowest set bit:
    // Active = 0b1100 gives lane 2.
    if (!lead) return false;
    Least = std::max(lead->TMin[lane], 0.0f);
    Most = lead->TMax[lane];
    Mask = UINT(lead->InstanceMask[lane]);
    for (int axis = 0; axis < 3; ++axis) Direction[axis] = lead->Direction[axis][lane];

    Float8 low[3], high[3];
    std::fill_n(low, 3, Splat(kNoBox.Low[0]));
    std::fill_n(high, 3, Splat(kNoBox.High[0]));
    for (SIZE_T i = 0; i < packets.size(); ++i) {
        const RayPacket& packet = packets[i];
        const Int8 active = MaskFromBits(packet.Active);
        Int8 alike = (packet.TMin == Splat(lead->TMin[lane])) & (packet.TMax == Splat(Most)) &
                     (packet.InstanceMask == Splat(INT(Mask)));
        for (int axis = 0; axis < 3; ++axis) {
            alike &= packet.Direction[axis] == Splat(Direction[axis]);
            // Idle lanes keep the old bound, so whatever stands in their origins can't widen the
            // box.
            low[axis] = Min(low[axis], Select(low[axis], packet.Origin[axis], active));
            high[axis] = Max(high[axis], Select(high[axis], packet.Origin[axis], active));
        }
        // Idle lanes may differ, since just the active bits are looked at.
        if (packet.Active & ~SignBits(alike)) return false;
        Open[i] = packet.Active;
    }
    for (int axis = 0; axis < 3; ++axis) {
        // The greatest value is the negated least of the negated ones.
        const float first = LeastOf(low[axis]), last = -LeastOf(-high[axis]);
        Centre[axis] = (first + last) / 2;
        Extent[axis] = (last - first) / 2;
        // Origins are kept relative to the centre, so that what holds for the centre needs just a
        // small correction for each ray. Places without a packet get zeros.
        for (SIZE_T i = 0; i < kPackets; ++i)
            Offsets[i][axis] = i < packets.size() ? packets[i].Origin[axis] - Splat(Centre[axis]) : Splat(0.0f);
    }
    const auto isPlace = [](const float v[3]) {
        return std::abs(v[0]) < kFar && std::abs(v[1]) < kFar && std::abs(v[2]) < kFar;
    };
    // Most may be infinite, for rays without an end; comparing it with itself turns away what
    // isn't a number.
    return isPlace(Centre) && isPlace(Extent) && isPlace(Direction) && Least < kFar && Most == Most;
}

// ---- Tree --------------------------------------------------------------------------------------------------------

namespace {

/// Odd scenes can make cuts that hardly part anything. From this depth on each cut halves, so the tree has an end.
constexpr int kCarefulDepth = 20, kMostDepth = kCarefulDepth + 32;

template <typename Items>
Box Surround(const Items& items) {
    Box result = kNoBox;
    for (const auto& item : items) result.Add(item.Around);
    return result;
}

/// Cuts items in two where the halves' areas, weighted by their leaves, are least. Gives the length of the first half.
template <typename Item>
SIZE_T Cut(std::span<Item> items, int most) {
    constexpr int kBins = 16;
    // Twice the middle, in fact; the factor doesn't matter for sorting into bins.
    const auto middle = [](const Item& item, int axis) { return item.Around.Low[axis] + item.Around.High[axis]; };
    float best = std::numeric_limits<float>::max(), bestLow = 0, bestScale = 0;
    int bestAxis = -1, bestBin = 0;
    for (int axis = 0; axis < 3; ++axis) {
        float low = std::numeric_limits<float>::max(), high = -low;
        for (const Item& item : items) {
            low = std::min(low, middle(item, axis));
            high = std::max(high, middle(item, axis));
        }
        // An axis on which all middles agree can't part the items, and an infinite spread would
        // spoil the scale.
        if (!(high > low) || !std::isfinite(high - low)) continue;
        // The factor just below 1 keeps the greatest middle in the last bin: 16 * 0.9999 is 15.998
        // and gives bin 15, while a full 16 would lie behind the array.
        const float scale = kBins * 0.9999f / (high - low);
        Box boxes[kBins];
        int counts[kBins] = {};
        std::fill(std::begin(boxes), std::end(boxes), kNoBox);
        for (const Item& item : items) {
            const int bin = int((middle(item, axis) - low) * scale);
            boxes[bin].Add(item.Around);
            ++counts[bin];
        }
        // Counts begun leaves rather than items: with eight to a leaf, nine items cost as much as
        // sixteen.
        const auto cost = [most](const Box& box, int count) {
            return box.GetArea() * float((count + most - 1) / most);
        };
        // The cost of everything from bin i on, added up from the far end, so that the next loop
        // can price each cut in a single pass.
        float right[kBins];
        Box box = kNoBox;
        int count = 0;
        for (int i = kBins - 1; i > 0; --i) {
            box.Add(boxes[i]);
            count += counts[i];
            right[i] = count ? cost(box, count) : 0;
        }
        box = kNoBox;
        count = 0;
        for (int i = 0; i + 1 < kBins; ++i) {
            box.Add(boxes[i]);
            count += counts[i];
            // A cut that leaves one side empty would make no progress.
            if (count == 0 || count == int(items.size())) continue;
            const float total = cost(box, count) + right[i + 1];
            if (total >= best) continue;
            best = total, bestAxis = axis, bestBin = i, bestLow = low, bestScale = scale;
        }
    }
    if (bestAxis < 0) return items.size() / 2; // they lie at one place
    // Has to sort by the very formula that filled the bins; otherwise rounding could put an item
    // on the other side and leave a half empty.
    const auto end = std::partition(items.begin(), items.end(), [&](const Item& item) {
        return int((middle(item, bestAxis) - bestLow) * bestScale) <= bestBin;
    });
    return SIZE_T(end - items.begin());
}

} // namespace

// Builds the tree anew and gives the items in the order of its leaves, "most" places to a leaf,
// with -1 in places that stay free. Leaf n owns the places from n * most on. Without boxes there
// are no nodes, and the list is empty.
std::vector<INT> BoxTree::Build(std::span<const Box> boxes, int most) {
    m_Most = most;
    m_Nodes.clear();
    std::vector<Item> items;
    // What has no place, because its numbers overflowed or aren't numbers, is nowhere: no ray finds it.
    for (const Box& box : boxes) items.push_back({box.IsPlace() ? box : kNoBox, INT(items.size())});
    std::vector<INT> leaves;
    if (!items.empty()) BuildNode(items, 0, leaves);
    return leaves;
}

// Cuts the items into up to eight parts, writes a node for them and goes on with each part that is
// too big for a leaf. It reorders the items in place and gives the index of its node.
INT BoxTree::BuildNode(std::span<Item> items, int depth, std::vector<INT>& leaves) {
    struct Part {
        std::span<Item> Items;
        Box Around;
    };
    Part parts[8] = {{items, Surround(items)}};
    int count = 1;
    while (count < 8) {
        Part* largest = nullptr;
        // Cuts the part with the largest box next, as a ray is most likely to meet that one. Parts
        // that fit into a leaf are left alone.
        for (Part& part : std::span(parts, SIZE_T(count)))
            if (int(part.Items.size()) > m_Most && (!largest || part.Around.GetArea() > largest->Around.GetArea()))
                largest = &part;
        if (!largest) break;
        // Each node cuts its items at least once, so below kCarefulDepth every level at least
        // halves them.
        const SIZE_T first = depth < kCarefulDepth ? Cut(largest->Items, m_Most) : largest->Items.size() / 2;
        const std::span<Item> rest = largest->Items.subspan(first);
        parts[count++] = {rest, Surround(rest)};
        largest->Items = largest->Items.first(first);
        largest->Around = Surround(largest->Items);
    }

    // The node takes its place before its children do, so a child's index is greater than its
    // parent's. Refit relies on this. It also makes the root node 0, which is nobody's child, so
    // that 0 can mark a free place in Children.
    const auto self = INT(m_Nodes.size());
    Node node = {};
    for (int i = 0; i < 8; ++i)
        for (int axis = 0; axis < 3; ++axis) {
            node.Low[axis][i] = i < count ? parts[i].Around.Low[axis] : kNoBox.Low[axis];
            node.High[axis][i] = i < count ? parts[i].Around.High[axis] : kNoBox.High[axis];
        }
    m_Nodes.push_back(node);
    for (int i = 0; i < count; ++i) {
        INT child;
        if (int(parts[i].Items.size()) > m_Most) {
            child = BuildNode(parts[i].Items, depth + 1, leaves);
        } else {
            // Leaves are stored as the complement of their number, which is negative even for leaf
            // 0. With eight to a leaf and 16 places filled, the next one is leaf 2, stored as -3;
            // if it gets five items, the list is padded to 24.
            child = ~INT(leaves.size() / SIZE_T(m_Most));
            for (const Item& item : parts[i].Items) leaves.push_back(item.Index);
            leaves.resize(SIZE_T(~child + 1) * SIZE_T(m_Most), -1);
        }
        // Looks the node up again, because building the children may have moved the vector's
        // memory.
        m_Nodes[SIZE_T(self)].Children[i] = child;
    }
    return self;
}

// Takes one box per leaf, by leaf number, and renews all boxes without changing the tree. Going
// from the last node to the first meets children before their parents, so a parent reads boxes
// that are already new.
void BoxTree::Refit(std::span<const Box> leaves) {
    for (SIZE_T n = m_Nodes.size(); n-- > 0;) {
        Node& node = m_Nodes[n];
        for (int i = 0; i < 8; ++i) {
            if (node.Children[i] == 0) continue;
            Box box = kNoBox;
            if (node.Children[i] < 0) {
                box = leaves[SIZE_T(~node.Children[i])];
            } else {
                const Node& child = m_Nodes[SIZE_T(node.Children[i])];
                // A child's free places hold kNoBox and don't change the result.
                for (int axis = 0; axis < 3; ++axis)
                    for (int k = 0; k < 8; ++k) {
                        box.Low[axis] = std::min(box.Low[axis], child.Low[axis][k]);
                        box.High[axis] = std::max(box.High[axis], child.High[axis][k]);
                    }
            }
            for (int axis = 0; axis < 3; ++axis) node.Low[axis][i] = box.Low[axis], node.High[axis][i] = box.High[axis];
        }
    }
}

// Calls visit with the number of each leaf whose box some ray of the beam may cross, until visit
// returns true; that is also what Walk then returns. The leaves come in no order of distance,
// which is fine as any hit will do.
template <typename Visit>
bool BoxTree::Walk(const Beam& beam, const Visit& visit) const {
    if (m_Nodes.empty()) return false;
    // Where planes are crossed first by the foremost ray, and last by the hindmost.
    Float8 inverse[3], enter[3], leave[3];
    bool backwards[3];
    for (int axis = 0; axis < 3; ++axis) {
        const float d = beam.Direction[axis], c = beam.Centre[axis];
        // A direction of nearly zero becomes a tiny one of the same sign, so that the slope stays
        // finite.
        const float slope = 1 / (std::abs(d) < 1e-12f ? std::copysign(1e-12f, d) : d);
        // The margin covers rounding.
        const float reach = beam.Extent[axis] + 1e-6f * (std::abs(c) + beam.Extent[axis]);
        backwards[axis] = slope < 0;
        inverse[axis] = Splat(slope);
        // Together with the slope this gives the distance to a plane by one multiplication and one
        // addition. With direction 1, origins from 0 to 2 and a box from 10 to 12, the foremost
        // ray enters after 8 and the hindmost leaves after 12, leaving the margin aside.
        enter[axis] = Splat((backwards[axis] ? c - reach : c + reach) * -slope);
        leave[axis] = Splat((backwards[axis] ? c + reach : c - reach) * -slope);
    }

    // A visited node makes way for at most eight others, so eight places for each level of depth
    // are enough.
    INT waiting[8 * kMostDepth];
    int count = 0;
    waiting[count++] = 0;
    while (count) {
        const Node& node = m_Nodes[SIZE_T(waiting[--count])];
        Float8 first = Splat(beam.Least), last = Splat(beam.Most);
        for (int axis = 0; axis < 3; ++axis) {
            // A beam that runs backwards along an axis meets the high side of a box first.
            const Float8 &near = backwards[axis] ? node.High[axis] : node.Low[axis],
                         &far = backwards[axis] ? node.Low[axis] : node.High[axis];
            first = Max(Fma(near, inverse[axis], enter[axis]), first);
            last = Min(Fma(far, inverse[axis], leave[axis]), last);
        }
        for (unsigned hit = SignBits(first <= last); hit; hit &= hit - 1) {
            const INT child = node.Children[std::countr_zero(hit)];
            // Above 0 is a node, below 0 a leaf. A free place holds 0 and leads nowhere, whatever
            // the box test says.
            if (child > 0) waiting[count++] = child;
            if (child < 0 && visit(SIZE_T(~child))) return true;
        }
    }
    return false;
}

// ---- Meshes ------------------------------------------------------------------------------------------------------

namespace {

Box Surround(const BeamMesh::Triangle& triangle) {
    Box box = kNoBox;
    for (const auto& [x, y, z] : triangle) box.Add({{x, y, z}, {x, y, z}});
    return box;
}

} // namespace

// The 8 is the number of triangles in a Leaf, one to a lane. m_Order remembers which triangle sits
// in which lane, for Fill and for later refits.
void BeamMesh::Build(std::span<const Triangle> triangles) {
    std::vector<Box> boxes;
    for (const Triangle& triangle : triangles) boxes.push_back(Surround(triangle));
    m_Order = m_Tree.Build(boxes, 8);
    Fill(triangles);
}

// The triangles may have moved, but must be as many and in the same order as for Build, since
// m_Order still points at them.
void BeamMesh::Refit(std::span<const Triangle> triangles) {
    m_Tree.Refit(Fill(triangles));
}

// Writes the triangles into their leaves, renews the bounds of the mesh and gives the box of each
// leaf, as BoxTree::Refit wants them.
std::vector<Box> BeamMesh::Fill(std::span<const Triangle> triangles) {
    m_Leaves.assign(m_Order.size() / 8, {});
    std::vector<Box> boxes(m_Leaves.size(), kNoBox);
    m_Bounds = kNoBox;
    for (SIZE_T i = 0; i < m_Order.size(); ++i) {
        if (m_Order[i] < 0) continue; // stays a point, which nothing hits
        const Triangle& t = triangles[SIZE_T(m_Order[i])];
        boxes[i / 8].Add(Surround(t));
        Leaf& leaf = m_Leaves[i / 8];
        // A corner and the two sides that start there are all that Stop needs.
        for (SIZE_T axis = 0; axis < 3; ++axis) {
            leaf.Corner[axis][i % 8] = t[0][axis];
            leaf.First[axis][i % 8] = t[1][axis] - t[0][axis];
            leaf.Second[axis][i % 8] = t[2][axis] - t[0][axis];
        }
    }
    for (const Box& box : boxes) m_Bounds.Add(box);
    return boxes;
}

namespace {

struct Vector8 {
    Float8 X, Y, Z;
};
Vector8 Cross(const Vector8& a, const Vector8& b) {
    return {a.Y * b.Z - a.Z * b.Y, a.Z * b.X - a.X * b.Z, a.X * b.Y - a.Y * b.X};
}
Float8 Dot(const Vector8& a, const Vector8& b) {
    return Fma(a.X, b.X, Fma(a.Y, b.Y, a.Z * b.Z));
}
Vector8 operator*(const Vector8& a, Float8 b) {
    return {a.X * b, a.Y * b, a.Z * b};
}
Float8 Absolute(Float8 v) {
    // Clears the sign bit.
    return AsFloat(AsInt(v) & 0x7FFFFFFF);
}

} // namespace

// Clears the bits of all open rays that hit a triangle within their range. Each leaf is first
// tested for the beam as a whole, and single rays are looked at just for the triangles that are
// left.
void BeamMesh::Stop(Beam& beam) const {
    const Vector8 centre = {Splat(beam.Centre[0]), Splat(beam.Centre[1]), Splat(beam.Centre[2])};
    const Vector8 extent = {Splat(beam.Extent[0]), Splat(beam.Extent[1]), Splat(beam.Extent[2])};
    const Vector8 direction = {Splat(beam.Direction[0]), Splat(beam.Direction[1]), Splat(beam.Direction[2])};
    const Float8 least = Splat(beam.Least), most = Splat(beam.Most), zero = Splat(0.0f), one = Splat(1.0f);
    m_Tree.Walk(beam, [&](SIZE_T index) {
        const Leaf& leaf = m_Leaves[index];
        const Vector8 first = {leaf.First[0], leaf.First[1], leaf.First[2]};
        const Vector8 second = {leaf.Second[0], leaf.Second[1], leaf.Second[2]};
        const Vector8 corner = {leaf.Corner[0], leaf.Corner[1], leaf.Corner[2]};
        const Vector8 from = {centre.X - corner.X, centre.Y - corner.Y, centre.Z - corner.Z};

        // Where a ray meets a triangle's plane, and how far along its two sides, grows evenly with the ray's origin.
        Vector8 slopes[3] = {Cross(direction, second), Cross(first, direction), Cross(first, second)};
        // A lane without a triangle holds zeros: its inverse is infinite, zero times that isn't a
        // number, and so each comparison below fails.
        const Float8 inverse = one / Dot(first, slopes[0]);
        Float8 middle[3], reach[3];
        for (int i = 0; i < 3; ++i) {
            slopes[i] = slopes[i] * inverse;
            // The value for a ray from the centre, and how far it can differ for origins elsewhere
            // in the beam's box. The three values are the shares of the two sides and the
            // distance.
            middle[i] = Dot(slopes[i], from);
            reach[i] = Dot({Absolute(slopes[i].X), Absolute(slopes[i].Y), Absolute(slopes[i].Z)}, extent);
        }
        // Keeps a triangle if the ranges allow a hit, each tested on its own. A first share of
        // -0.2 with a reach of 0.3 goes up to 0.1 and stays in; with a reach of 0.1 it ends at
        // -0.1 and drops out.
        const Int8 near = (middle[0] + reach[0] >= zero) & (middle[1] + reach[1] >= zero) &
                          (middle[0] + middle[1] - reach[0] - reach[1] <= one) & (middle[2] + reach[2] > least) &
                          (middle[2] - reach[2] < most);
        for (unsigned left = SignBits(near); left; left &= left - 1) {
            const int i = std::countr_zero(left);
            for (UINT packet = 0; packet < Beam::kPackets; ++packet) {
                if (!beam.Open[packet]) continue;
                const Float8* offset = beam.Offsets[packet];
                // The exact value for eight rays: that of the centre plus the slope times each
                // ray's offset.
                const auto at = [&](int k) {
                    return Fma(offset[0], Splat(slopes[k].X[i]),
                               Fma(offset[1], Splat(slopes[k].Y[i]),
                                   Fma(offset[2], Splat(slopes[k].Z[i]), Splat(middle[k][i]))));
                };
                const Float8 u = at(0), v = at(1), distance = at(2);
                // Both ends of the range are left out, so a surface exactly at Least or Most
                // doesn't stop the ray.
                const Int8 hit = (u >= zero) & (v >= zero) & (u + v <= one) & (distance > least) & (distance < most);
                beam.Open[packet] &= ~SignBits(hit);
            }
            // Ends the whole walk, as nothing is left to find out.
            if (beam.IsStopped()) return true;
        }
        return false;
    });
}

// ---- Scenes ------------------------------------------------------------------------------------------------------

BeamInstance::BeamInstance(const BeamMesh& mesh, UINT mask, const float m[3][4]) : Mesh(&mesh), Mask(mask) {
    // The box around the mesh's own box.
    const Box& own = mesh.GetBounds();
    // Starts at the shift in the last column and adds for each entry the lesser product to the low
    // side and the greater one to the high side. A row of -2, 0, 0, 5 turns the range 1..3 into 5
    // - 6 = -1 and 5 - 2 = 3.
    for (int row = 0; row < 3; ++row) {
        Bounds.Low[row] = Bounds.High[row] = m[row][3];
        for (int column = 0; column < 3; ++column) {
            const float a = m[row][column] * own.Low[column], b = m[row][column] * own.High[column];
            Bounds.Low[row] += std::min(a, b);
            Bounds.High[row] += std::max(a, b);
        }
    }
    // Taking the next rows and columns in a circle gives the cofactors their signs without a case
    // for them.
    const auto cofactor = [m](int r, int c) {
        const int r1 = (r + 1) % 3, r2 = (r + 2) % 3, c1 = (c + 1) % 3, c2 = (c + 2) % 3;
        return m[r1][c1] * m[r2][c2] - m[r1][c2] * m[r2][c1];
    };
    const float determinant = m[0][0] * cofactor(0, 0) + m[0][1] * cofactor(0, 1) + m[0][2] * cofactor(0, 2);
    // A matrix that can't be inverted gets no mask, so that Stop passes the instance over and
    // doesn't use the infinite or undefined numbers that the division below then gives.
    if (!std::isnormal(determinant)) Mask = 0; // flat
    for (int row = 0; row < 3; ++row) {
        ToMesh[row][3] = 0;
        for (int column = 0; column < 3; ++column) {
            // The inverse is the transposed matrix of cofactors over the determinant, hence the
            // swapped column and row.
            ToMesh[row][column] = cofactor(column, row) / determinant;
            // The shift of the inverse is the original shift, turned by the inverse and negated.
            ToMesh[row][3] -= ToMesh[row][column] * m[column][3];
        }
    }
}

// Makes one tree for each different mask, so that a beam can pass over a whole group by a single
// test.
void BeamScene::Build(std::span<const BeamInstance> instances) {
    m_Groups.clear();
    std::map<UINT, std::vector<INT>> members;
    for (SIZE_T i = 0; i < instances.size(); ++i) members[instances[i].Mask].push_back(INT(i));
    for (const auto& [mask, indices] : members) {
        std::vector<Box> boxes;
        for (const INT index : indices) boxes.push_back(instances[SIZE_T(index)].Bounds);
        Group& group = m_Groups.emplace_back();
        group.Mask = mask;
        // Build gives places in the list of members; Order turns them into indices of instances.
        // With one item to a leaf there are no free places, so no -1 turns up here.
        for (const INT leaf : group.Tree.Build(boxes, 1)) group.Order.push_back(indices[SIZE_T(leaf)]);
    }
}

// Expects as many instances as Build had, in the same order. Their masks may have changed and may
// now differ within a group, so the group gets all their bits together and Stop still asks each
// instance.
void BeamScene::Refit(std::span<const BeamInstance> instances) {
    for (Group& group : m_Groups) {
        std::vector<Box> boxes;
        group.Mask = 0;
        for (const INT index : group.Order) {
            boxes.push_back(instances[SIZE_T(index)].Bounds);
            group.Mask |= instances[SIZE_T(index)].Mask;
        }
        group.Tree.Refit(boxes);
    }
}

// The instances must be those of the last Build or Refit, since the trees hold just their indices
// and boxes.
void BeamScene::Stop(std::span<const BeamInstance> instances, Beam& beam) const {
    const auto stop = [&](const BeamInstance& instance) {
        if (!(instance.Mask & beam.Mask)) return false;
        Beam own;
        const auto& m = instance.ToMesh;
        for (int row = 0; row < 3; ++row) {
            // The centre is a point and takes the shift; direction, extent and offsets are
            // differences and don't.
            own.Centre[row] = m[row][3];
            own.Extent[row] = own.Direction[row] = 0;
            for (int column = 0; column < 3; ++column) {
                own.Centre[row] += m[row][column] * beam.Centre[column];
                // Absolute values make the new box large enough for the old one in any rotation.
                own.Extent[row] += std::abs(m[row][column]) * beam.Extent[column];
                own.Direction[row] += m[row][column] * beam.Direction[column];
            }
            for (UINT packet = 0; packet < Beam::kPackets; ++packet) {
                const Float8* offset = beam.Offsets[packet];
                own.Offsets[packet][row] =
                    Fma(offset[0], Splat(m[row][0]), Fma(offset[1], Splat(m[row][1]), offset[2] * Splat(m[row][2])));
            }
        }
        // The direction isn't brought back to its old length, so distances along the ray mean the
        // same in the mesh, and the range can be copied as it is.
        own.Least = beam.Least, own.Most = beam.Most, own.Mask = beam.Mask;
        std::copy_n(beam.Open, Beam::kPackets, own.Open);
        instance.Mesh->Stop(own);
        // Hands back which rays are still open, so the next instance deals with those alone.
        std::copy_n(own.Open, Beam::kPackets, beam.Open);
        return beam.IsStopped();
    };
    for (const Group& group : m_Groups)
        if (group.Mask & beam.Mask &&
            group.Tree.Walk(beam, [&](SIZE_T leaf) { return stop(instances[SIZE_T(group.Order[leaf])]); }))
            return;
}

} // namespace SoftwareDevice
