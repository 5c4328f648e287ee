/*
 * Measures the distance between two convex views by searching the differences of their points, A -
 * B, for the one closest to the origin. GjkDistance asks SupportPoint for the vertices that face
 * each other, adds their difference to a Simplex, and lets Solve cut the simplex down to the
 * vertices that carry its closest point. That point is the next search direction, until no vertex
 * gets nearer or the origin turns out to be enclosed. The simplex's weights then give the matching
 * point on each view. Radius isn't read, so the distance is between the bare hulls.
 */
#include "Physics/ConvexQueries.h"
#include "Physics/DoubleMath.h"

#include <algorithm>
#include <cmath>

namespace Engine {
namespace {

/// The closest point to the origin on up to four differences of support points.
class Simplex {
public:
    struct Vertex {
        Double3 A, B; ///< The support points.
        Double3 W;    ///< A - B.
    };

    explicit Simplex(const Vertex& first) { m_Vertices[0] = first; }

    // There is room for four. Each Solve that returns true leaves at most three, so the next
    // vertex fits.
    void Add(const Vertex& vertex) { m_Vertices[m_Count++] = vertex; }
    bool HasNear(const Double3& w, double distanceSquared) const {
        for (int i = 0; i < m_Count; ++i)
            if (LengthSquared(m_Vertices[i].W - w) <= distanceSquared) return true;
        return false;
    }

    /// Keeps the vertices that carry the closest point. False when the origin lies inside.
    bool Solve(Double3& closest);

    Double3 PointA() const { return Weighted(&Vertex::A); }
    Double3 PointB() const { return Weighted(&Vertex::B); }

private:
    // A, B and W share the same weights, so PointA - PointB is the closest point itself, up to
    // rounding.
    Double3 Weighted(Double3 Vertex::*point) const {
        Double3 sum;
        for (int i = 0; i < m_Count; ++i) sum = sum + m_Vertices[i].*point * m_Weights[i];
        return sum;
    }
    Double3 Keep(std::initializer_list<int> vertices, std::initializer_list<double> weights);
    Double3 SolveSegment();
    Double3 SolveTriangle(int a, int b, int c);
    bool SolveTetrahedron(Double3& closest);

    Vertex m_Vertices[4];
    double m_Weights[4] = {1, 0, 0, 0};
    int m_Count = 1;
};

// Copied through a buffer because the indices may come in any order, such as 0, 3, 1; writing in
// place could overwrite a vertex still to be read.
Double3 Simplex::Keep(std::initializer_list<int> vertices, std::initializer_list<double> weights) {
    Vertex kept[3];
    std::transform(vertices.begin(), vertices.end(), kept, [&](int i) { return m_Vertices[i]; });
    m_Count = static_cast<int>(vertices.size());
    std::copy_n(kept, m_Count, m_Vertices);
    std::copy(weights.begin(), weights.end(), m_Weights);
    return Weighted(&Vertex::W);
}

Double3 Simplex::SolveSegment() {
    const Double3 start = m_Vertices[0].W, edge = m_Vertices[1].W - start;
    const double lengthSquared = LengthSquared(edge);
    // Where the origin projects onto the edge. From (-1, 1, 0) to (3, 1, 0), t = 4 / 16 = 0.25,
    // and the weights 0.75 and 0.25 give (0, 1, 0). Ends that coincide give 0, which keeps the
    // first.
    const double t = lengthSquared > 0 ? -Dot(start, edge) / lengthSquared : 0;
    if (t <= 0) return Keep({0}, {1});
    if (t >= 1) return Keep({1}, {1});
    return Keep({0, 1}, {1 - t, t});
}

/// By the region of the triangle's plane that the origin is closest to: a corner, an edge or the face.
Double3 Simplex::SolveTriangle(int ia, int ib, int ic) {
    const Double3 a = m_Vertices[ia].W, b = m_Vertices[ib].W, c = m_Vertices[ic].W;
    const Double3 ab = b - a, ac = c - a;
    const double d1 = -Dot(ab, a), d2 = -Dot(ac, a);
    if (d1 <= 0 && d2 <= 0) return Keep({ia}, {1});

    const double d3 = -Dot(ab, b), d4 = -Dot(ac, b);
    if (d3 >= 0 && d4 <= d3) return Keep({ib}, {1});

    // The unscaled weight of c. When it isn't positive, the origin lies beyond ab, and the signs
    // of d1 and d3 tell that it projects between the two ends. vb and va do the same for the other
    // edges.
    const double vc = d1 * d4 - d3 * d2;
    if (vc <= 0 && d1 >= 0 && d3 <= 0) {
        const double t = d1 / (d1 - d3);
        return Keep({ia, ib}, {1 - t, t});
    }

    const double d5 = -Dot(ab, c), d6 = -Dot(ac, c);
    if (d6 >= 0 && d5 <= d6) return Keep({ic}, {1});

    const double vb = d5 * d2 - d1 * d6;
    if (vb <= 0 && d2 >= 0 && d6 <= 0) {
        const double t = d2 / (d2 - d6);
        return Keep({ia, ic}, {1 - t, t});
    }

    const double va = d3 * d6 - d5 * d4;
    if (va <= 0 && d4 - d3 >= 0 && d5 - d6 >= 0) {
        const double t = (d4 - d3) / ((d4 - d3) + (d5 - d6));
        return Keep({ib, ic}, {1 - t, t});
    }

    const double sum = va + vb + vc, v = vb / sum, w = vc / sum;
    return Keep({ia, ib, ic}, {1 - v - w, v, w});
}

bool Simplex::SolveTetrahedron(Double3& closest) {
    const Double3 origin = m_Vertices[0].W;
    // Scaled by three edge lengths, like the triple product `inside` it is compared with, so the
    // test for flatness doesn't depend on the size of the shapes.
    const double flat =
        1e-12 * std::sqrt(LengthSquared(m_Vertices[1].W - origin) * LengthSquared(m_Vertices[2].W - origin) *
                          LengthSquared(m_Vertices[3].W - origin));

    // Only faces that the origin looks at from outside can carry the closest point.
    constexpr int kFaces[4][4] = {{0, 1, 2, 3}, {0, 2, 3, 1}, {0, 3, 1, 2}, {1, 3, 2, 0}};
    // Each face is solved from all four vertices, while *this already holds the best face so far.
    const Simplex whole = *this;
    double best = HUGE_VAL;
    for (const auto& [i, j, k, opposite] : kFaces) {
        const Double3 corner = whole.m_Vertices[i].W;
        const Double3 normal = Cross(whole.m_Vertices[j].W - corner, whole.m_Vertices[k].W - corner);
        const double inside = Dot(normal, whole.m_Vertices[opposite].W - corner);
        const double side = -Dot(normal, corner);
        // Equal signs put the origin on the same side as the opposite vertex, whichever way the
        // face winds. In a flat tetrahedron the signs are mostly rounding, so no face is skipped.
        if (std::fabs(inside) > flat && side * inside >= 0) continue;

        Simplex face = whole;
        const Double3 point = face.SolveTriangle(i, j, k);
        if (LengthSquared(point) < best) {
            best = LengthSquared(point);
            closest = point;
            *this = face;
        }
    }
    // With every face skipped the origin is enclosed, and `closest` was never written.
    return best < HUGE_VAL;
}

bool Simplex::Solve(Double3& closest) {
    switch (m_Count) {
    case 1:
        closest = m_Vertices[0].W;
        return true;
    case 2:
        closest = SolveSegment();
        return true;
    case 3:
        closest = SolveTriangle(0, 1, 2);
        return true;
    default:
        return SolveTetrahedron(closest);
    }
}

} // namespace

// The offset moves all vertices alike and can't change which is farthest, so it is added only to
// the winner. The first of equals wins.
Double3 SupportPoint(const ConvexView& view, const Double3& direction) {
    const DirectX::XMFLOAT3* best = &view.Vertices[0];
    double farthest = -HUGE_VAL;
    for (const DirectX::XMFLOAT3& vertex : view.Vertices) {
        const double distance = Dot(ToDouble(vertex), direction);
        if (distance > farthest) {
            farthest = distance;
            best = &vertex;
        }
    }
    return ToDouble(*best) + ToDouble(view.Offset);
}

GjkResult GjkDistance(const ConvexView& a, const ConvexView& b) {
    // Compared with squared lengths, so it stands for a distance of 1e-7.
    constexpr double kTouching = 1e-14;

    const Double3 firstA = ToDouble(a.Vertices[0]) + ToDouble(a.Offset);
    const Double3 firstB = ToDouble(b.Vertices[0]) + ToDouble(b.Offset);
    Simplex simplex({firstA, firstB, firstA - firstB});
    Double3 v = firstA - firstB;
    GjkResult result;
    for (int iteration = 0; iteration < 64; ++iteration) {
        const double lengthSquared = LengthSquared(v);
        if (lengthSquared <= kTouching) break;

        const Double3 pointA = SupportPoint(a, -v), pointB = SupportPoint(b, v), w = pointA - pointB;
        // No point of the difference lies nearer along v than w. With v = (2, 0, 0) and w = (2, 5,
        // 0), 4 - 4 = 0: nothing is left to gain.
        if (lengthSquared - Dot(v, w) <= 1e-12 * lengthSquared) break;
        // A vertex that is already there would only make the simplex degenerate.
        if (simplex.HasNear(w, 1e-20 * lengthSquared)) break;

        simplex.Add({pointA, pointB, w});
        if (!simplex.Solve(v)) {
            result.Overlapping = true;
            return result;
        }
        // Rounding can stall the search; without real progress it ends here.
        if (lengthSquared - LengthSquared(v) <= 1e-14 * lengthSquared) break;
    }

    const double lengthSquared = LengthSquared(v);
    if (lengthSquared <= kTouching) {
        result.Overlapping = true;
        return result;
    }
    result.Distance = std::sqrt(lengthSquared);
    result.PointA = simplex.PointA();
    result.PointB = simplex.PointB();
    return result;
}

} // namespace Engine
