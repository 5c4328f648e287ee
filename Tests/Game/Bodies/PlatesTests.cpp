/*
 * Builds every listed plate shape at four levels of detail and checks the triangles that come out.
 * Each shape is a function that draws into a mesher, which then hands over vertices and indices.
 * The surface has to be closed, with faces and normals agreeing, and may not gain triangles from
 * one level to the next.
 */
#include "Bodies/PlateMesher.h"
#include "Bodies/Plates.h"

#include "Physics/VectorMath.h"

#include <gtest/gtest.h>

#include <cmath>

using DirectX::XMFLOAT3;
using Engine::operator+;
using Engine::operator-;

namespace {

TEST(Plates, EveryShapeIsClosedAndGetsCoarser) {
    using namespace Plates;
    // Failures name a shape by its place in this list, counted from 0: 11 is Foot.
    constexpr PlateShape kShapes[] = {
        Plain,  Chest,      LeftFlank, RightFlank, Cabin,  Launcher, GunArm,   LensArm, Pelvis,      Thigh, Shin,
        Foot,   ThighGuard, ShinGuard, Barrel,     Stack,  Vent,     Fist,     Bust,    Breast,      Helm,  Pauldron,
        Sleeve, Pack,       Nozzle,    Glass,      Aerial, Blade,    HotBlade, Shield,  EnergyBlade, Beam,  Tracer};
    // Three different lengths, so that mixed-up axes can't go unnoticed as in a cube.
    const XMFLOAT3 size{1.4f, 2, 2.6f};
    for (std::size_t shape = 0; shape < std::size(kShapes); ++shape) {
        std::size_t finer = 100000;
        for (const int level : {0, 1, 2, 3}) {
            PlateMesher mesher(level);
            kShapes[shape](mesher, size);
            const auto vertices = mesher.GetVertices();
            const auto indices = mesher.GetIndices();
            // Equal counts pass, since a simple shape may have nothing left to leave out.
            EXPECT_TRUE(!indices.empty() && indices.size() <= finer) << shape << " level " << level;
            finer = indices.size();

            // The faces of closed solids balance each other, and each looks where its normals point.
            XMFLOAT3 sum;
            int turned = 0;
            for (std::size_t i = 0; i < indices.size(); i += 3) {
                const auto &a = vertices[indices[i]], &b = vertices[indices[i + 1]], &c = vertices[indices[i + 2]];
                const XMFLOAT3 face = Engine::Cross(b.Position - a.Position, c.Position - a.Position);
                sum = sum + face;
                // A face turned against the sum of its corner normals gives a negative product.
                turned += Engine::Dot(face, a.Normal + b.Normal + c.Normal) < 0;
            }
            EXPECT_LT(Engine::Length(sum), 1e-3f) << shape << " level " << level;
            EXPECT_EQ(turned, 0) << shape << " level " << level;
            for (const Engine::MeshVertex& vertex : vertices) {
                EXPECT_NEAR(Engine::Length(vertex.Normal), 1, 0.01f) << shape;
                // The first coordinate may run past 1, the second may not.
                EXPECT_TRUE(std::isfinite(vertex.Uv.x) && vertex.Uv.y >= 0 && vertex.Uv.y <= 1) << shape;
            }
        }
    }
}

} // namespace
