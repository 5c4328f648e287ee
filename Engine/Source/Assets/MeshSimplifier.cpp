/*
 * Simplifies a triangle mesh by moving vertices onto their neighbours, at a cost that quadrics
 * measure from the planes around both. The constructor merges identical vertices, locks the
 * outlines and fills the quadrics, in that order. Run then repeats passes of Collapse, which lists
 * neighbours, gathers candidates, accepts the cheapest that don't get in each other's way, and
 * rewrites the triangles through m_Remap. Indices refer to the caller's vertices throughout, so a
 * level is just a shorter index list with its error.
 */
#include "Assets/MeshLods.h"

#include "Core/ContentHash.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <numeric>

namespace Engine {

namespace {

/// How far a point lies from some planes: a weighted sum of their squared distances as one quadratic form.
struct Quadric {
    std::array<double, 10> Terms{}; ///< Of a plane ax + by + cz + d: aa, ab, ac, bb, bc, cc, ad, bd, cd, dd.
    double Area = 0;

    // The normal (a, b, c) must have length 1, or the terms don't give a squared distance. The
    // weight by area keeps many small triangles from outvoting a large one in the same place.
    void AddPlane(double a, double b, double c, double d, double area) {
        const std::array<double, 10> terms{a * a, a * b, a * c, b * b, b * c, c * c, a * d, b * d, c * d, d * d};
        for (std::size_t i = 0; i < terms.size(); ++i) Terms[i] += area * terms[i];
        Area += area;
    }
    Quadric& operator+=(const Quadric& other) {
        for (std::size_t i = 0; i < Terms.size(); ++i) Terms[i] += other.Terms[i];
        Area += other.Area;
        return *this;
    }
    /// The mean squared distance, never negative.
    float At(const XMFLOAT3& p) const {
        // Without area there is no plane to be away from, and the division below would give NaN.
        if (!(Area > 0)) return 0;
        const double x = p.x, y = p.y, z = p.z;
        const auto& q = Terms;
        const double sum = x * x * q[0] + y * y * q[3] + z * z * q[5] + q[9] +
                           2 * (x * y * q[1] + x * z * q[2] + y * z * q[4] + x * q[6] + y * q[7] + z * q[8]);
        const auto cost = static_cast<float>(sum / Area);
        // Rounding can push the sum a little below zero. Candidate needs a cost without a sign
        // bit, so such values, and NaN, become 0.
        return cost > 0 ? cost : 0;
    }
};

/// For each vertex the first one whose `Size` bytes at the offset are the same.
template <std::size_t Offset, std::size_t Size>
std::vector<std::uint32_t> FindFirstEqual(std::span<const MeshVertex> vertices) {
    // A hash table with linear probing. It has at least twice as many slots as there are vertices,
    // so a search always meets a free one: 5 vertices give bit_ceil(10) = 16 slots and a mask of
    // 15.
    constexpr std::uint32_t kFree = 0xFFFFFFFF;
    const auto bytesOf = [&](std::size_t i) { return reinterpret_cast<const char*>(&vertices[i]) + Offset; };
    const std::size_t mask = std::bit_ceil(2 * vertices.size()) - 1;
    std::vector<std::uint32_t> table(mask + 1, kFree), first(vertices.size());
    for (std::size_t i = 0; i < vertices.size(); ++i) {
        std::size_t slot = ContentHash(bytesOf(i), Size) & mask;
        while (table[slot] != kFree && std::memcmp(bytesOf(table[slot]), bytesOf(i), Size) != 0)
            slot = (slot + 1) & mask;
        // Vertices are entered in ascending order, so the slot holds the lowest index of its
        // group, and a vertex without an earlier twin maps to itself.
        if (table[slot] == kFree) table[slot] = static_cast<std::uint32_t>(i);
        first[i] = table[slot];
    }
    return first;
}

/// One run of the simplification. Vertices in the same place share a quadric, which the first of them keeps.
class MeshSimplifier {
public:
    MeshSimplifier(std::span<const MeshVertex> vertices, std::span<const std::uint32_t> indices)
        : m_Vertices(vertices),
          m_Places(FindFirstEqual<offsetof(MeshVertex, Position), sizeof(XMFLOAT3)>(vertices)),
          m_Quadrics(vertices.size()) {
        const std::vector<std::uint32_t> canonical = FindFirstEqual<0, sizeof(MeshVertex)>(vertices);
        // Starting at the third corner leaves out an incomplete triangle at the end: 7 indices are
        // visited at i = 2 and i = 5 only.
        for (std::size_t i = 2; i < indices.size(); i += 3) {
            Triangle triangle{indices[i - 2], indices[i - 1], indices[i]};
            // Has to come before the lookup in canonical, which such an index would overrun.
            if (std::ranges::max(triangle) >= vertices.size()) continue;
            // Merged corners make triangles that touch share their indices, so that a collapse
            // moves all of them together. It can also make two corners equal, which is why IsFlat
            // is asked afterwards.
            for (std::uint32_t& corner : triangle) corner = canonical[corner];
            if (!IsFlat(triangle)) m_Triangles.push_back(triangle);
        }
        LockOutlines(canonical);
        for (const Triangle& triangle : m_Triangles) AddToQuadrics(triangle);
    }

    std::vector<SimplifiedMesh> Run(std::span<const std::uint32_t> targets, float maxError, std::size_t sourceCount) {
        constexpr int kMostPasses = 64;
        std::vector<SimplifiedMesh> levels;
        // Targets that the mesh meets before any collapse are skipped and give no level.
        auto target = targets.begin();
        while (target != targets.end() && *target >= m_Triangles.size()) ++target;

        bool hasChanged = true;
        // A vertex moves or is moved onto at most once a pass, so a strong reduction takes
        // several. A pass that removes nothing did no collapse, and the next would find the same
        // candidates.
        for (int pass = 0; pass < kMostPasses && target != targets.end() && hasChanged; ++pass) {
            // Costs are mean squared distances, so the limit is squared as well.
            hasChanged = Collapse(*target, double{maxError} * maxError);
            // A pass can end below more than one target; each of these then gets the same
            // triangles.
            for (; target != targets.end() && *target >= m_Triangles.size(); ++target) levels.push_back(Snapshot());
        }

        // As far as it went, when that is a step at all.
        const std::size_t last = levels.empty() ? sourceCount : levels.back().Indices.size() / 3;
        // With targets of 500 and 250 and the error limit reached at 310 triangles, the 310 become
        // the last level. If no level came before, they are compared with the triangle count of
        // the source.
        if ((target != targets.end() || !hasChanged) && !m_Triangles.empty() && m_Triangles.size() < last)
            levels.push_back(Snapshot());
        return levels;
    }

private:
    using Triangle = std::array<std::uint32_t, 3>;
    /// Moving one vertex onto a neighbour. A cost is never negative, so its bits sort as it does.
    struct Candidate {
        // The bits of the cost fill the upper half and the moving vertex the lower one: cost 1 and
        // vertex 7 give 0x3F80000000000007. Equal costs are thus ordered by From and then by To,
        // which keeps the result the same from run to run.
        std::uint64_t CostAndFrom;
        std::uint32_t To;

        std::uint32_t From() const { return static_cast<std::uint32_t>(CostAndFrom); }
        float Cost() const { return std::bit_cast<float>(static_cast<std::uint32_t>(CostAndFrom >> 32)); }
        auto operator<=>(const Candidate&) const = default;
    };

    // Looks at indices only. Three different vertices on one line pass as a triangle here;
    // AddToQuadrics and CountVanishing deal with those by their normal.
    static bool IsFlat(const Triangle& t) { return t[0] == t[1] || t[1] == t[2] || t[2] == t[0]; }
    const XMFLOAT3& PositionOf(std::uint32_t vertex) const { return m_Vertices[vertex].Position; }
    Quadric& QuadricOf(std::uint32_t vertex) { return m_Quadrics[m_Places[vertex]]; }
    // Not normalised: its length is twice the area of the triangle, which AddToQuadrics uses as
    // the weight.
    XMFLOAT3 NormalOf(const Triangle& t) const {
        const XMFLOAT3& origin = PositionOf(t[0]);
        return Cross(PositionOf(t[1]) - origin, PositionOf(t[2]) - origin);
    }

    /// What must stay: open edges, edges where more than two triangles meet, and seams, where the vertices of one place
    /// differ.
    void LockOutlines(const std::vector<std::uint32_t>& canonical) {
        std::vector<std::uint64_t> edges;
        edges.reserve(3 * m_Triangles.size());
        for (const Triangle& t : m_Triangles)
            for (std::size_t k = 0; k < 3; ++k) {
                // Edges are named by places with the lower one first, so both directions of an
                // edge, and both sides of a seam, give the same key.
                const auto [low, high] = std::minmax({m_Places[t[k]], m_Places[t[(k + 1) % 3]]});
                edges.push_back(std::uint64_t{low} << 32 | high);
            }
        std::ranges::sort(edges);
        std::vector<char> isFixed(m_Vertices.size());
        for (auto edge = edges.begin(); edge != edges.end();) {
            const auto next = std::find_if(edge, edges.end(), [&](std::uint64_t other) { return other != *edge; });
            // Equal keys are neighbours after the sort, so the distance to the next key is the
            // number of triangles at this edge.
            if (next - edge != 2) isFixed[*edge >> 32] = isFixed[static_cast<std::uint32_t>(*edge)] = true;
            edge = next;
        }

        // A vertex that is the first of its kind but not the first in its place differs from
        // another one there in something other than its position.
        for (std::uint32_t i = 0; i < canonical.size(); ++i)
            if (canonical[i] == i && m_Places[i] != i) isFixed[m_Places[i]] = true;
        m_Locked.resize(m_Vertices.size());
        // Duplicates are locked too, since no triangle uses them after the merge. A lock only
        // keeps a vertex from leaving: others may still move onto it.
        for (std::uint32_t i = 0; i < m_Locked.size(); ++i) m_Locked[i] = canonical[i] != i || isFixed[m_Places[i]];
    }

    void AddToQuadrics(const Triangle& triangle) {
        const XMFLOAT3 normal = NormalOf(triangle);
        const double x = normal.x, y = normal.y, z = normal.z;
        const double length = std::sqrt(x * x + y * y + z * z);
        // A triangle without area has no plane, and dividing by its length would spoil the
        // quadrics of its corners.
        if (!(length > 0)) return;
        const double a = x / length, b = y / length, c = z / length;
        const XMFLOAT3& p = PositionOf(triangle[0]);
        // Chosen so that the plane passes through the first corner: a point on it gives ax + by +
        // cz + d = 0.
        const double d = -(a * p.x + b * p.y + c * p.z);
        for (const std::uint32_t corner : triangle) QuadricOf(corner).AddPlane(a, b, c, d, length / 2);
    }

    SimplifiedMesh Snapshot() const {
        SimplifiedMesh level;
        level.Indices.reserve(3 * m_Triangles.size());
        for (const Triangle& triangle : m_Triangles)
            level.Indices.insert(level.Indices.end(), triangle.begin(), triangle.end());
        // The largest cost so far is a squared distance, hence the root. As it never falls,
        // neither does the error from level to level.
        level.Error = static_cast<float>(std::sqrt(m_LargestCost));
        return level;
    }

    // ---- One pass: every vertex takes part in at most one collapse ----

    /// Whether any collapse was done.
    bool Collapse(std::size_t target, double maxCost) {
        // Comes first, because FindCandidates and CountVanishing walk these lists. They hold for
        // the whole pass, since m_Triangles is rewritten only at its end.
        ListNeighbours();
        FindCandidates(maxCost);
        m_Remap.resize(m_Vertices.size());
        std::iota(m_Remap.begin(), m_Remap.end(), 0u);
        m_Touched.assign(m_Vertices.size(), false);

        std::size_t left = m_Triangles.size(), sorted = 0;
        for (std::size_t next = 0; next < m_Candidates.size(); ++next) {
            if (next == sorted) sorted = SortMore(sorted);
            const Candidate candidate = m_Candidates[next];
            const std::uint32_t from = candidate.From(), to = candidate.To;
            // The costs were computed from the quadrics at the start of the pass. Once a vertex
            // has taken part in a collapse they no longer hold for it, so it waits for the next
            // pass.
            if (m_Touched[from] || m_Touched[to]) continue;
            const std::size_t vanishing = CountVanishing(from, to);
            if (vanishing == 0) continue;
            m_Remap[from] = to;
            m_Touched[from] = m_Touched[to] = true;
            // The vertex that stays inherits the planes of the one that goes, so later passes
            // still measure against the source surface and not against the last result.
            QuadricOf(to) += QuadricOf(from);
            m_LargestCost = std::max<double>(m_LargestCost, candidate.Cost());
            left -= vanishing;
            if (left <= target) break;
        }

        const std::size_t before = m_Triangles.size();
        // One lookup is enough: a vertex that others moved onto is marked as touched and can't
        // move itself in this pass, so there are no chains to follow.
        for (Triangle& triangle : m_Triangles) triangle = Remapped(triangle);
        std::erase_if(m_Triangles, IsFlat);
        return m_Triangles.size() < before;
    }

    void ListNeighbours() {
        // A counting sort into one flat list. The extra last entry becomes the total: counts of 2,
        // 1 and 3 turn into offsets 0, 2, 3 and 6.
        m_Offsets.assign(m_Vertices.size() + 1, 0);
        for (const Triangle& triangle : m_Triangles)
            for (const std::uint32_t corner : triangle) ++m_Offsets[corner];
        std::exclusive_scan(m_Offsets.begin(), m_Offsets.end(), m_Offsets.begin(), 0u);
        m_Neighbours.resize(3 * m_Triangles.size());
        // A copy serves as the write positions, because m_Offsets must keep the starts.
        std::vector<std::uint32_t> next(m_Offsets.begin(), m_Offsets.end() - 1);
        for (std::uint32_t i = 0; i < m_Triangles.size(); ++i)
            for (const std::uint32_t corner : m_Triangles[i]) m_Neighbours[next[corner]++] = i;
    }

    /// Puts the cheapest of the candidates that aren't sorted yet in order, and returns where they end. The target is
    /// often reached long before the dear ones.
    std::size_t SortMore(std::size_t sorted) {
        constexpr std::size_t kLeast = 4096;
        // An eighth of the rest, but at least 4096 while there are that many: of 80000 unsorted
        // candidates the next 10000 are put in order.
        const std::size_t left = m_Candidates.size() - sorted, count = std::min(left, std::max(left / 8, kLeast));
        const auto begin = m_Candidates.begin() + static_cast<std::ptrdiff_t>(sorted);
        const auto end = begin + static_cast<std::ptrdiff_t>(count);
        // Afterwards the dearest of this batch stands at its end and nothing dearer before it, so
        // only the part in front still needs sorting.
        std::nth_element(begin, end - 1, m_Candidates.end());
        std::sort(begin, end - 1);
        return sorted + count;
    }

    void FindCandidates(double maxCost) {
        // A hub of so many triangles can't go without folding one, and looking at all of them for each would take long.
        constexpr std::uint32_t kHub = 1024;
        m_Candidates.clear();
        m_Candidates.reserve(3 * m_Triangles.size());
        std::vector<std::uint32_t> around;
        for (std::uint32_t from = 0; from < m_Locked.size(); ++from) {
            if (m_Locked[from] || m_Offsets[from + 1] - m_Offsets[from] > kHub) continue;
            around.clear();
            for (std::uint32_t i = m_Offsets[from]; i < m_Offsets[from + 1]; ++i)
                for (const std::uint32_t corner : m_Triangles[m_Neighbours[i]])
                    if (corner != from) around.push_back(corner);
            std::ranges::sort(around);
            // A neighbour turns up once for each triangle that it shares with the vertex, so
            // without this the same move would be listed several times.
            around.erase(std::unique(around.begin(), around.end()), around.end());

            for (const std::uint32_t to : around) {
                Quadric both = QuadricOf(from);
                both += QuadricOf(to);
                // Measured where the neighbour is, as that is where the moved vertex ends up. The
                // opposite direction has a cost of its own and is listed when its vertex comes up.
                const float cost = both.At(PositionOf(to));
                if (cost <= maxCost)
                    m_Candidates.push_back({std::uint64_t{std::bit_cast<std::uint32_t>(cost)} << 32 | from, to});
            }
        }
    }

    Triangle Remapped(const Triangle& t) const { return {m_Remap[t[0]], m_Remap[t[1]], m_Remap[t[2]]}; }

    /// How many triangles a collapse removes; 0 when it would fold the surface.
    std::size_t CountVanishing(std::uint32_t from, std::uint32_t to) const {
        // Allows a turn of up to about 75 degrees.
        constexpr float kSmallestTurn = 0.25f; ///< Cosine between a triangle before and after.
        std::size_t vanishing = 0;
        for (std::uint32_t i = m_Offsets[from]; i < m_Offsets[from + 1]; ++i) {
            // Takes the collapses accepted earlier in this pass into account. A triangle that one
            // of them has already flattened must not be counted again, or the count of those left
            // in Collapse would be too low.
            const Triangle before = Remapped(m_Triangles[m_Neighbours[i]]);
            if (IsFlat(before)) continue;
            if (std::ranges::find(before, to) != before.end()) {
                ++vanishing;
                continue;
            }
            Triangle after = before;
            std::ranges::replace(after, from, to);
            const XMFLOAT3 was = NormalOf(before), is = NormalOf(after);
            // Multiplying by the lengths avoids a division by zero. A triangle without area before
            // or after the move compares 0 with 0, which fails and refuses the collapse.
            if (!(Dot(was, is) > kSmallestTurn * Length(was) * Length(is))) return 0;
        }
        return vanishing;
    }

    // Not owned: the caller's vertices must outlive the object.
    const std::span<const MeshVertex> m_Vertices;
    const std::vector<std::uint32_t> m_Places; ///< The first vertex in the same place.
    std::vector<Quadric> m_Quadrics;           ///< By place.
    std::vector<char> m_Locked;
    // Their corners are always the first of identical vertices.
    std::vector<Triangle> m_Triangles;
    // Squared, and kept across all passes.
    double m_LargestCost = 0;

    // Of one pass.
    std::vector<std::uint32_t> m_Offsets, m_Neighbours; ///< The triangles around vertex v, from m_Offsets[v] on.
    // In order only as far as SortMore has come in the pass.
    std::vector<Candidate> m_Candidates;                ///< The cheapest first.
    std::vector<std::uint32_t> m_Remap;
    std::vector<char> m_Touched;
};

} // namespace

std::vector<SimplifiedMesh> SimplifyMesh(std::span<const MeshVertex> vertices, std::span<const std::uint32_t> indices,
                                         std::span<const std::uint32_t> triangleCounts, float maxError) {
    if (vertices.empty() || indices.size() < 3 || triangleCounts.empty()) return {};
    return MeshSimplifier(vertices, indices).Run(triangleCounts, maxError, indices.size() / 3);
}

} // namespace Engine
