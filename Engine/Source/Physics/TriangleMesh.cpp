#include "Physics/TriangleMesh.h"

#include "Physics/VectorMath.h"
#include "Platform/Math/DirectXMath.h"

#include <algorithm>
#include <immintrin.h>
#include <limits>

namespace Engine {
namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();

void Grow(Bounds& box, const XMFLOAT3& low, const XMFLOAT3& high) {
    box.Min = {std::min(box.Min.x, low.x), std::min(box.Min.y, low.y), std::min(box.Min.z, low.z)};
    box.Max = {std::max(box.Max.x, high.x), std::max(box.Max.y, high.y), std::max(box.Max.z, high.z)};
}

constexpr Bounds kNothing{{kInfinity, kInfinity, kInfinity}, {-kInfinity, -kInfinity, -kInfinity}};

float Area(const Bounds& box) {
    const XMFLOAT3 size = box.Max - box.Min;
    return size.x * size.y + size.y * size.z + size.z * size.x;
}

bool IsFinite(const XMFLOAT3& v) {
    return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z);
}

} // namespace

/// Splits the triangles where a ray is likely to meet only one side, and keeps eight parts at a time.
class TriangleMesh::Builder {
public:
    explicit Builder(TriangleMesh& mesh) : m_Mesh(mesh), m_Items(mesh.m_Triangles.size()) {
        for (std::uint32_t i = 0; i < m_Items.size(); ++i) {
            const Triangle& triangle = mesh.m_Triangles[i];
            m_Items[i] = {kNothing, {}, i};
            for (const XMFLOAT3& corner : {triangle.A, triangle.B, triangle.C}) Grow(m_Items[i].Box, corner, corner);
            m_Items[i].Middle = (m_Items[i].Box.Min + m_Items[i].Box.Max) * 0.5f;
        }
    }

    void Build() {
        std::vector<Triangle> source = std::move(m_Mesh.m_Triangles);
        m_Mesh.m_Triangles.clear();
        m_Mesh.m_Triangles.reserve(source.size());
        m_Mesh.m_Nodes.reserve(source.size() / 16 + 1);
        m_Mesh.m_Leaves.reserve(source.size() / 4 + 1);
        m_Source = &source;
        const Part all = MakePart(0, static_cast<std::uint32_t>(m_Items.size()));
        m_Mesh.m_Bounds = all.Box;
        BuildNode(all, 0);
    }

private:
    static constexpr int kBins = 16;
    static constexpr int kMaxClevernessDepth = 12; ///< Below it parts are halved, which ends after 10 more levels.

    struct Item {
        Bounds Box;
        XMFLOAT3 Middle;
        std::uint32_t Triangle;
    };
    struct Part {
        std::uint32_t First, Last;
        Bounds Box, Middles;
        std::uint32_t Count() const { return Last - First; }
    };

    Part MakePart(std::uint32_t first, std::uint32_t last) const {
        Part part{first, last, kNothing, kNothing};
        for (std::uint32_t i = first; i < last; ++i) {
            Grow(part.Box, m_Items[i].Box.Min, m_Items[i].Box.Max);
            Grow(part.Middles, m_Items[i].Middle, m_Items[i].Middle);
        }
        return part;
    }

    std::int32_t BuildNode(const Part& whole, int depth) {
        Part parts[kWidth] = {whole};
        int count = 1;
        while (count < kWidth) {
            int largest = -1;
            for (int i = 0; i < count; ++i)
                if (parts[i].Count() > kWidth && (largest < 0 || Area(parts[i].Box) > Area(parts[largest].Box)))
                    largest = i;
            if (largest < 0) break;
            const Part part = parts[largest];
            const std::uint32_t middle = Split(part, depth);
            parts[largest] = MakePart(part.First, middle);
            parts[count++] = MakePart(middle, part.Last);
        }

        const auto index = static_cast<std::int32_t>(m_Mesh.m_Nodes.size());
        m_Mesh.m_Nodes.emplace_back();
        for (int i = 0; i < kWidth; ++i) {
            const Bounds& box = i < count ? parts[i].Box : kNothing;
            const std::int32_t child = i >= count                  ? 0
                                       : parts[i].Count() > kWidth ? BuildNode(parts[i], depth + 1)
                                                                   : ~MakeLeaf(parts[i]);
            Node& node = m_Mesh.m_Nodes[index];
            for (int axis = 0; axis < 3; ++axis) {
                node.Min[axis][i] = At(box.Min, axis);
                node.Max[axis][i] = At(box.Max, axis);
            }
            node.Children[i] = child;
        }
        return index;
    }

    std::int32_t MakeLeaf(const Part& part) {
        Leaf& leaf = m_Mesh.m_Leaves.emplace_back();
        leaf = {};
        leaf.First = static_cast<std::uint32_t>(m_Mesh.m_Triangles.size());
        leaf.Count = part.Count();
        for (std::uint32_t i = 0; i < leaf.Count; ++i) {
            const Triangle& triangle = (*m_Source)[m_Items[part.First + i].Triangle];
            m_Mesh.m_Triangles.push_back(triangle);
            for (int axis = 0; axis < 3; ++axis) {
                leaf.Corner[axis][i] = At(triangle.A, axis);
                leaf.Edge1[axis][i] = At(triangle.B, axis) - At(triangle.A, axis);
                leaf.Edge2[axis][i] = At(triangle.C, axis) - At(triangle.A, axis);
            }
        }
        return static_cast<std::int32_t>(m_Mesh.m_Leaves.size()) - 1;
    }

    /// Reorders the part's items and returns where its second half begins.
    std::uint32_t Split(const Part& part, int depth) {
        const XMFLOAT3 extent = part.Middles.Max - part.Middles.Min;
        const int axis = extent.x >= extent.y && extent.x >= extent.z ? 0 : extent.y < extent.z ? 2 : 1;
        const auto begin = m_Items.begin() + part.First, end = m_Items.begin() + part.Last;
        if (depth < kMaxClevernessDepth && At(extent, axis) > 0) {
            const float start = At(part.Middles.Min, axis), scale = kBins * 0.9999f / At(extent, axis);
            const auto binOf = [&](const Item& item) {
                return std::clamp(static_cast<int>((At(item.Middle, axis) - start) * scale), 0, kBins - 1);
            };
            if (const int bin = FindCheapestBin(part, binOf); bin > 0) {
                const auto middle = std::partition(begin, end, [&](const Item& item) { return binOf(item) < bin; });
                return static_cast<std::uint32_t>(middle - m_Items.begin());
            }
        }
        const auto middle = begin + (end - begin) / 2;
        std::nth_element(begin, middle, end,
                         [axis](const Item& a, const Item& b) { return At(a.Middle, axis) < At(b.Middle, axis); });
        return static_cast<std::uint32_t>(middle - m_Items.begin());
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

        float leftCost[kBins] = {};
        Bounds box = kNothing;
        std::uint32_t count = 0;
        for (int bin = 1; bin < kBins; ++bin) {
            Grow(box, boxes[bin - 1].Min, boxes[bin - 1].Max);
            count += counts[bin - 1];
            leftCost[bin] = count ? Area(box) * static_cast<float>(count) : kInfinity;
        }
        int best = 0;
        float bestCost = kInfinity;
        box = kNothing;
        count = 0;
        for (int bin = kBins - 1; bin > 0; --bin) {
            Grow(box, boxes[bin].Min, boxes[bin].Max);
            count += counts[bin];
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
    const std::vector<Triangle>* m_Source = nullptr;
};

TriangleMesh::TriangleMesh(std::vector<Triangle> triangles) : m_Triangles(std::move(triangles)) {
    Builder(*this).Build();
}

std::shared_ptr<const TriangleMesh> TriangleMesh::Transformed(const DirectX::XMFLOAT4X4& matrix) const {
    const DirectX::XMMATRIX transform = DirectX::XMLoadFloat4x4(&matrix);
    std::vector<Triangle> triangles = m_Triangles;
    for (Triangle& triangle : triangles)
        for (XMFLOAT3* corner : {&triangle.A, &triangle.B, &triangle.C})
            DirectX::XMStoreFloat3(corner, DirectX::XMVector3TransformCoord(DirectX::XMLoadFloat3(corner), transform));
    return std::make_shared<TriangleMesh>(std::move(triangles));
}

std::shared_ptr<const TriangleMesh> MakeTriangleMesh(std::span<const XMFLOAT3> vertices,
                                                     std::span<const std::uint32_t> indices) {
    std::vector<TriangleMesh::Triangle> triangles;
    triangles.reserve(indices.size() / 3);
    for (std::uint32_t k = 0; k < indices.size() / 3; ++k) {
        const std::uint32_t* triple = &indices[3 * static_cast<std::size_t>(k)];
        if (std::max({triple[0], triple[1], triple[2]}) >= vertices.size()) continue;
        const XMFLOAT3 &a = vertices[triple[0]], &b = vertices[triple[1]], &c = vertices[triple[2]];
        if (!IsFinite(a) || !IsFinite(b) || !IsFinite(c)) continue;
        if (!(LengthSquared(Cross(c - a, b - a)) > 1e-18f)) continue;
        triangles.push_back({a, b, c, k});
    }
    return triangles.empty() ? nullptr : std::make_shared<const TriangleMesh>(std::move(triangles));
}

unsigned TriangleMesh::ChildrenInBox(const Node& node, const Bounds& box) {
    __m256 inside = _mm256_castsi256_ps(_mm256_set1_epi32(-1));
    for (int axis = 0; axis < 3; ++axis) {
        const __m256 low = _mm256_load_ps(node.Min[axis]), high = _mm256_load_ps(node.Max[axis]);
        inside = _mm256_and_ps(inside, _mm256_cmp_ps(low, _mm256_set1_ps(At(box.Max, axis)), _CMP_LE_OQ));
        inside = _mm256_and_ps(inside, _mm256_cmp_ps(high, _mm256_set1_ps(At(box.Min, axis)), _CMP_GE_OQ));
    }
    return static_cast<unsigned>(_mm256_movemask_ps(inside));
}

int TriangleMesh::PushChildren(const Node& node, const BoxSweep& sweep, float maxDistance, Pending* stack, int count) {
    __m256 entry = _mm256_setzero_ps(), exit = _mm256_set1_ps(maxDistance);
    for (int axis = 0; axis < 3; ++axis) {
        const float inverse = At(sweep.InverseDirection, axis), center = At(sweep.Center, axis);
        const float half = At(sweep.HalfSize, axis);
        const bool forwards = inverse > 0;
        const __m256 near = _mm256_load_ps(forwards ? node.Min[axis] : node.Max[axis]);
        const __m256 far = _mm256_load_ps(forwards ? node.Max[axis] : node.Min[axis]);
        const __m256 scale = _mm256_set1_ps(inverse);
        const __m256 nearOrigin = _mm256_set1_ps(forwards ? center + half : center - half);
        const __m256 farOrigin = _mm256_set1_ps(forwards ? center - half : center + half);
        entry = _mm256_max_ps(entry, _mm256_mul_ps(_mm256_sub_ps(near, nearOrigin), scale));
        exit = _mm256_min_ps(exit, _mm256_mul_ps(_mm256_sub_ps(far, farOrigin), scale));
    }
    // A hair longer, so that rounding never lets a ray slip through between two boxes.
    exit = _mm256_mul_ps(exit, _mm256_set1_ps(1.000001f));

    alignas(32) float distances[kWidth];
    _mm256_store_ps(distances, entry);
    const int bottom = count;
    for (int hits = _mm256_movemask_ps(_mm256_cmp_ps(entry, exit, _CMP_LE_OQ)); hits; hits &= hits - 1) {
        const int child = __builtin_ctz(hits);
        int at = count++;
        for (; at > bottom && stack[at - 1].Distance < distances[child]; --at) stack[at] = stack[at - 1];
        stack[at] = {node.Children[child], distances[child]};
    }
    return count;
}

const TriangleMesh::Triangle* TriangleMesh::RayCast(const XMFLOAT3& origin, const XMFLOAT3& direction,
                                                    float maxDistance, float& distance) const {
    const auto dot = [](const __m256(&a)[3], const __m256(&b)[3]) {
        return _mm256_add_ps(_mm256_add_ps(_mm256_mul_ps(a[0], b[0]), _mm256_mul_ps(a[1], b[1])),
                             _mm256_mul_ps(a[2], b[2]));
    };
    const auto cross = [](const __m256(&a)[3], const __m256(&b)[3], __m256(&result)[3]) {
        for (int i = 0, j = 1, k = 2; i < 3; ++i, j = k, k = 3 - i - j)
            result[i] = _mm256_sub_ps(_mm256_mul_ps(a[j], b[k]), _mm256_mul_ps(a[k], b[j]));
    };

    const __m256 from[3] = {_mm256_set1_ps(origin.x), _mm256_set1_ps(origin.y), _mm256_set1_ps(origin.z)};
    const __m256 along[3] = {_mm256_set1_ps(direction.x), _mm256_set1_ps(direction.y), _mm256_set1_ps(direction.z)};
    const __m256 zero = _mm256_setzero_ps(), one = _mm256_set1_ps(1);
    const BoxSweep sweep(origin, {}, direction);
    const Triangle* nearest = nullptr;

    Pending stack[kStackSize];
    stack[0] = {0, 0};
    for (int count = 1; count > 0;) {
        const Pending next = stack[--count];
        if (next.Distance > maxDistance) continue;
        if (next.Child >= 0) {
            count = PushChildren(m_Nodes[next.Child], sweep, maxDistance, stack, count);
            continue;
        }

        // RayTriangle, for eight triangles at once.
        const Leaf& leaf = m_Leaves[~next.Child];
        __m256 edge1[3], edge2[3], s[3], p[3], q[3];
        for (int axis = 0; axis < 3; ++axis) {
            edge1[axis] = _mm256_load_ps(leaf.Edge1[axis]);
            edge2[axis] = _mm256_load_ps(leaf.Edge2[axis]);
            s[axis] = _mm256_sub_ps(from[axis], _mm256_load_ps(leaf.Corner[axis]));
        }
        cross(along, edge2, p);
        cross(s, edge1, q);
        const __m256 determinant = dot(edge1, p);
        const __m256 u = _mm256_div_ps(dot(s, p), determinant), v = _mm256_div_ps(dot(along, q), determinant);
        const __m256 t = _mm256_div_ps(dot(edge2, q), determinant);
        __m256 met =
            _mm256_cmp_ps(_mm256_andnot_ps(_mm256_set1_ps(-0.0f), determinant), _mm256_set1_ps(1e-20f), _CMP_GE_OQ);
        met = _mm256_and_ps(met, _mm256_cmp_ps(_mm256_min_ps(u, v), zero, _CMP_GE_OQ));
        met = _mm256_and_ps(met, _mm256_cmp_ps(_mm256_add_ps(u, v), one, _CMP_LE_OQ));
        met = _mm256_and_ps(met, _mm256_cmp_ps(t, zero, _CMP_GE_OQ));
        met = _mm256_and_ps(met, _mm256_cmp_ps(t, _mm256_set1_ps(maxDistance), _CMP_LE_OQ));
        int hits = _mm256_movemask_ps(met);
        if (!hits) continue;
        alignas(32) float distances[kWidth];
        _mm256_store_ps(distances, t);
        for (; hits; hits &= hits - 1) {
            const int i = __builtin_ctz(hits);
            if (distances[i] > maxDistance) continue;
            maxDistance = distances[i];
            nearest = &m_Triangles[leaf.First + i];
        }
    }
    if (nearest) distance = maxDistance;
    return nearest;
}

} // namespace Engine
