/*
 * Builds a coarser copy of a skinned mesh in three steps: weld vertices that share a place,
 * simplify the triangles, then keep only the vertices still referenced. Vertices and weights are
 * parallel arrays and are always appended together.
 */
#include "Characters/DistantMesh.h"

#include "Assets/MeshLods.h"
#include "Physics/VectorMath.h"

#include <cmath>
#include <map>
#include <tuple>

namespace Engine {

namespace {

constexpr std::uint32_t kNone = 0xFFFFFFFF;

/// Joins vertices that only the texture tells apart. What is left of their seams would keep the triangles there.
class VertexWelder {
public:
    /// The vertex of the welded mesh that takes the place of this one.
    std::uint32_t Add(const MeshVertex& vertex, const VertexWeights& weights, BakedMesh& welded) {
        constexpr float kSteps = 1e4f; // a tenth of a millimetre
        const auto step = [](float value) { return std::lround(value * kSteps); };
        const XMFLOAT3& at = vertex.Position;
        // Positions are rounded to a grid: 0.12344 and 0.12336 both become 1234. The first joint
        // is part of the key, so vertices led by different joints stay apart.
        std::vector<std::uint32_t>& here = m_Places[{step(at.x), step(at.y), step(at.z), weights.Joints[0]}];
        for (const std::uint32_t known : here) {
            XMFLOAT3& normal = welded.Vertices[known].Normal;
            // Below 0.5 the unit normals are more than 60 degrees apart. The stored normal is a
            // running sum, hence the Normalize.
            if (Dot(Normalize(normal), vertex.Normal) < 0.5f) continue; // an edge
            normal += vertex.Normal;
            return known;
        }
        here.push_back(static_cast<std::uint32_t>(welded.Vertices.size()));
        welded.Vertices.push_back(vertex);
        welded.Weights.push_back(weights);
        return here.back();
    }

private:
    std::map<std::tuple<long, long, long, std::uint16_t>, std::vector<std::uint32_t>> m_Places;
};

} // namespace

BakedMesh MakeDistantMesh(const BakedMesh& mesh, float error) {
    BakedMesh welded{.Name = mesh.Name, .Color = mesh.Color, .Roughness = mesh.Roughness};
    VertexWelder welder;
    std::vector<std::uint32_t> places(mesh.Vertices.size());
    for (std::size_t i = 0; i < places.size(); ++i) places[i] = welder.Add(mesh.Vertices[i], mesh.Weights[i], welded);
    // Turns the sums left by the welder back into unit normals.
    for (MeshVertex& vertex : welded.Vertices) vertex.Normal = Normalize(vertex.Normal);
    for (std::size_t i = 0; i + 2 < mesh.Indices.size(); i += 3) {
        const std::uint32_t a = places[mesh.Indices[i]], b = places[mesh.Indices[i + 1]],
                            c = places[mesh.Indices[i + 2]];
        // Welding can give two corners the same vertex, which leaves a triangle without area.
        if (a != b && b != c && c != a) welded.Indices.insert(welded.Indices.end(), {a, b, c});
    }

    // A tenth of the triangles, rounded down: 3000 indices are 1000 triangles, so 100.
    const std::uint32_t fewest[] = {static_cast<std::uint32_t>(welded.Indices.size() / 3 / 10)};
    const std::vector<SimplifiedMesh> simplified = SimplifyMesh(welded.Vertices, welded.Indices, fewest, error);
    const std::vector<std::uint32_t>& indices = simplified.empty() ? welded.Indices : simplified.back().Indices;

    // Only the vertices that are still in use.
    BakedMesh distant{.Name = mesh.Name, .Color = mesh.Color, .Roughness = mesh.Roughness};
    // From here places maps welded vertices to distant ones, numbered by first use: indices 7, 2,
    // 7 become 0, 1, 0.
    places.assign(welded.Vertices.size(), kNone);
    for (const std::uint32_t index : indices) {
        if (places[index] == kNone) {
            places[index] = static_cast<std::uint32_t>(distant.Vertices.size());
            distant.Vertices.push_back(welded.Vertices[index]);
            distant.Weights.push_back(welded.Weights[index]);
        }
        distant.Indices.push_back(places[index]);
    }
    return distant;
}

} // namespace Engine
