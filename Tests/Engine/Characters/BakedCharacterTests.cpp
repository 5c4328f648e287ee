/*
 * Bakes small characters and checks the outcome: shapes become meshes grouped by surface and
 * weighted to joints, and keyed clips become tracks that are sampled into a pose. Solids are also
 * added straight to a mesh, without a character, to check their winding, normals and weights.
 */
#include "Engine/Characters/TestPerson.h"

#include "Platform/Math/DirectXMath.h"

#include <gmock/gmock.h>

namespace Engine {
namespace {

using testing::ElementsAre;

TEST(BakedCharacterTest, ShapesOfOneSurfaceShareAMesh) {
    CharacterFile file = MakeTestPerson();
    const auto ball = [](std::string joint, float roughness) {
        return CharacterShape{.Type = ShapeType::Sphere, .Joint = std::move(joint), .Roughness = roughness};
    };
    // Three shapes have a roughness of 0.6, but the one on "tail" adds nothing, which leaves two
    // spheres for the first mesh. A difference of 0.01 is enough for a mesh of its own.
    file.Shapes = {ball("hip_l", 0.6f), ball("head", 0.61f), ball("hip_r", 0.6f), ball("tail", 0.6f)};
    const BakedCharacter character = BakeCharacter(file);
    ASSERT_EQ(character.Meshes.size(), 2u);
    EXPECT_EQ(character.Meshes[0].Name, "Pilot");
    EXPECT_EQ(character.Meshes[1].Name, "Pilot_1");
    // The counts fit a sphere of 11 rings with 17 vertices each. Its 16 segments need two
    // triangles in each of the 8 middle bands and one at each pole: 16 * 18 = 288.
    EXPECT_EQ(character.Meshes[0].Vertices.size(), 2 * 187u);
    EXPECT_EQ(character.Meshes[0].Indices.size(), 2 * 3 * 288u);
    EXPECT_NEAR(character.BoundsMax.y, 1.67f, 1e-4f);
    EXPECT_NEAR(character.BoundsMin.x, -0.15f, 1e-4f);

    file.Name = "";
    file.Shapes.resize(1);
    EXPECT_EQ(BakeCharacter(file).Meshes[0].Name, "Character");
    EXPECT_EQ(BakeCharacter({}).BoundsMax, XMFLOAT3());
}

/// Whatever its form, each triangle faces away from the solid's middle, and so do its normals.
TEST(BakedCharacterTest, SolidsFaceOutwards) {
    const XMFLOAT3 centre{0.3f, 1, -0.2f};
    DirectX::XMFLOAT4X4 place;
    DirectX::XMStoreFloat4x4(&place, EulerDegreesToMatrix({20, 50, -35}) *
                                         DirectX::XMMatrixTranslation(centre.x, centre.y, centre.z));
    BakedMesh solids[4];
    solids[0].AddSphere(centre, 0.2f, 1);
    // The negative width mirrors the box, which would turn its triangles inside out if baking did
    // not allow for it.
    solids[1].AddBox(place, {-0.2f, 0.3f, 0.1f}, 1);
    solids[2].AddTube(centre - XMFLOAT3{0, 0.3f, 0}, centre + XMFLOAT3{0, 0.3f, 0}, 0.05f, 0.1f, 1, -1);
    solids[3].AddTube(centre - XMFLOAT3{0, 0, 0.05f}, centre + XMFLOAT3{0, 0, 0.05f}, 0.2f, 0.2f, 1, -1);
    for (const BakedMesh& solid : solids) {
        EXPECT_EQ(solid.Weights.size(), solid.Vertices.size());
        for (std::size_t i = 0; i < solid.Indices.size(); i += 3) {
            const auto corner = [&](std::size_t n) { return solid.Vertices[solid.Indices[i + n]]; };
            const XMFLOAT3 middle = (corner(0).Position + corner(1).Position + corner(2).Position) * (1.0f / 3);
            // The cross product of two edges follows the order of the corners, so this tests the
            // winding itself. Comparing it with the direction from the centre works because each
            // solid is convex and has that point inside.
            const XMFLOAT3 normal =
                Cross(corner(1).Position - corner(0).Position, corner(2).Position - corner(0).Position);
            ASSERT_GT(Dot(normal, middle - centre), 0);
            for (std::size_t n = 0; n < 3; ++n) {
                ASSERT_GT(Dot(normal, corner(n).Normal), 0);
                ASSERT_NEAR(Length(corner(n).Normal), 1, 1e-4f);
            }
        }
    }
    EXPECT_EQ(solids[1].Indices.size(), 36u);
    EXPECT_EQ(solids[2].Vertices.size(), 169u);
}

TEST(BakedCharacterTest, ATubeSharesItsStartWithASecondJoint) {
    BakedMesh tube;
    tube.AddTube({}, {0, -1, 0}, 0.05f, 0.05f, 4, 2);
    // The first vertex is shared evenly by joints 4 and 2, so the surface bends softly there,
    // while the far end follows joint 4 alone.
    EXPECT_THAT(tube.Weights.front().Joints, ElementsAre(4, 2, 0, 0));
    EXPECT_THAT(tube.Weights.front().Weights, ElementsAre(0.5f, 0.5f, 0, 0));
    EXPECT_THAT(tube.Weights.back().Weights, ElementsAre(1, 0, 0, 0));
}

TEST(BakedCharacterTest, KeyedClipsEndWithTheirKeysOrTheirDuration) {
    CharacterFile file = MakeTestPerson();
    file.Clips = {{.Name = "nod",
                   .Keys = {{.Joint = "head", .Rotation = {{0.5f, {}}, {1.5f, {0, 90, 0}}}},
                            {.Joint = "chest",
                             .Interpolation = KeyInterpolation::Step,
                             .Translation = {{0, {1, 0, 0}}, {1, {2, 0, 0}}}},
                            {.Joint = "tail"}},
                   .Events = {{0.5f, "a"}, {0.2f, "b"}, {0.5f, "c"}}}};
    const BakedCharacter character = BakeCharacter(file);
    const AnimationClip& clip = character.Clips[0];
    // The length is the time of the last key. The "tail" entry has no keys and gets no track, and
    // events are sorted by time, those at 0.5 s staying in the order of the file.
    EXPECT_EQ(clip.Length, 1.5f);
    EXPECT_EQ(clip.Tracks.size(), 2u);
    EXPECT_EQ(clip.Events[0].Name + clip.Events[1].Name + clip.Events[2].Name, "bac");

    SkeletonPose pose;
    character.Skeleton.BindPose(pose);
    clip.Sample(0.99f, pose);
    EXPECT_EQ(pose[2].Position.x, 1) << "steps hold their value";
    clip.Sample(1, pose);
    EXPECT_EQ(pose[2].Position.x, 2);
    // At 1 s the head is half way between its keys at 0.5 and 1.5 s, so it has turned 45 degrees,
    // and a quaternion holds the sine of half that angle.
    EXPECT_NEAR(pose[3].Rotation.y, std::sin(DirectX::XM_PIDIV4 / 2), 1e-5f) << "half of a quarter turn";
    // Past the end the last key holds, here the full 90 degrees.
    clip.Sample(9, pose);
    EXPECT_NEAR(pose[3].Rotation.y, std::sin(DirectX::XM_PIDIV4), 1e-5f);

    // A duration in the file takes the place of the last key's time.
    file.Clips[0].Duration = 2;
    EXPECT_EQ(BakeCharacter(file).Clips[0].Length, 2);
}

} // namespace
} // namespace Engine
