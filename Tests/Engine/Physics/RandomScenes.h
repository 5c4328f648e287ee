/*
 * Builds repeatable geometry for physics tests: a regular terrain grid from a height function, and
 * random numbers, poses, convex shapes and triangle meshes. The random members all draw from one
 * engine, so a value depends on the draws made before it, and an added or moved call shifts what
 * follows. A new RandomScenes begins the sequence again.
 */
#pragma once

#include "Physics/CollisionWorld.h"
#include "Physics/TriangleMesh.h"
#include "Physics/VectorMath.h"

#include <random>

namespace Engine {

/// Squares of two triangles around the origin, with heightOf(x, z) at their corners.
template <typename HeightOf>
std::shared_ptr<const TriangleMesh> MakeTerrain(std::uint32_t squares, float size, const HeightOf& heightOf) {
    std::vector<XMFLOAT3> vertices;
    std::vector<std::uint32_t> indices;
    for (std::uint32_t j = 0; j <= squares; ++j)
        for (std::uint32_t i = 0; i <= squares; ++i) {
            const float x = size * (i - 0.5f * squares), z = size * (j - 0.5f * squares);
            vertices.push_back({x, heightOf(x, z), z});
            if (i == squares || j == squares) continue;
            // With 2 squares a row has 3 vertices, so the first square gives triangles 0, 3, 4 and
            // 0, 4, 1, whose cross products point to +y on flat ground. Some of these vertices are
            // pushed later, which is fine because the mesh is built after the loops.
            const std::uint32_t corner = j * (squares + 1) + i, above = corner + squares + 1;
            for (const std::uint32_t index : {corner, above, above + 1, corner, above + 1, corner + 1})
                indices.push_back(index);
        }
    return MakeTriangleMesh(vertices, indices);
}

/// Random shapes and places, the same in every run.
class RandomScenes {
public:
    float Number(float low, float high) { return std::uniform_real_distribution<float>(low, high)(m_Engine); }
    XMFLOAT3 Point(float reach) { return {Number(-reach, reach), Number(-reach, reach), Number(-reach, reach)}; }
    XMFLOAT3 Direction() { return NormalizeOr(Point(1), {0, 0, 1}); }
    Pose MakePose(float reach) {
        return {Point(reach), NormalizeQuaternion({Number(-1, 1), Number(-1, 1), Number(-1, 1), Number(-1, 1)})};
    }

    CollisionShape ConvexShape() {
        switch (std::uniform_int_distribution(0, 2)(m_Engine)) {
        case 0:
            return CollisionShape::MakeSphere(Number(0.2f, 1.5f));
        case 1:
            return CollisionShape::MakeCapsule(Number(0.2f, 1), Number(0, 1.5f));
        default:
            return CollisionShape::MakeBox({Number(0.2f, 1.5f), Number(0.2f, 1.5f), Number(0.2f, 1.5f)});
        }
    }

    /// Loose triangles of all sizes.
    std::shared_ptr<const TriangleMesh> Mesh(int triangles, float reach, float size) {
        std::vector<XMFLOAT3> vertices;
        std::vector<std::uint32_t> indices;
        for (int i = 0; i < triangles; ++i) {
            const XMFLOAT3 corner = Point(reach);
            // The other two corners lie within size of the first on each axis. Triangles never
            // share a vertex index.
            for (const XMFLOAT3& vertex : {corner, corner + Point(size), corner + Point(size)}) {
                indices.push_back(static_cast<std::uint32_t>(vertices.size()));
                vertices.push_back(vertex);
            }
        }
        return MakeTriangleMesh(vertices, indices);
    }

private:
    std::mt19937 m_Engine{12345};
};

} // namespace Engine
