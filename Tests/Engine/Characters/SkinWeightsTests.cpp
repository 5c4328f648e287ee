/*
 * Checks the weights that tie mesh vertices to joints, from reading them to making them. The first
 * tests write weights files byte by byte, read them back, and match their joints to a skeleton by
 * name. The others compute weights from the bones, smooth them over the triangles and run the
 * automatic weighting on the test person. A vertex has four slots of joint and weight, and the
 * results expected here add up to 1.
 */
#include "Engine/Characters/TestPerson.h"

#include "Characters/AutomaticWeights.h"

#include "Support/TemporaryFolder.h"

#include <gmock/gmock.h>

#include <cstring>

namespace Engine {
namespace {

using testing::ElementsAre;

/// The bytes of a weights file, value after value.
class WeightsFile {
public:
    // Appends the number's bytes as they lie in memory, so the width of the argument decides the
    // layout: 1u takes four bytes and 'x' one. It takes whole VertexWeights too, and suits only
    // types that may be copied byte by byte.
    template <typename Number>
    WeightsFile& operator<<(Number number) {
        char bytes[sizeof number];
        std::memcpy(bytes, &number, sizeof number);
        Bytes.append(bytes, sizeof number);
        return *this;
    }
    // A name is its length in 16 bits and then its characters, without a closing zero.
    WeightsFile& Name(std::string_view name) {
        *this << static_cast<std::uint16_t>(name.size());
        Bytes += name;
        return *this;
    }
    std::string Bytes = "CHWT";
};

TEST(SkinWeightsTest, FilesAreReadWholeOrNotAtAll) {
    const TemporaryFolder folder;
    const std::string name = (folder / "a.chwt").string();
    WeightsFile good, empty, badJoint, longName, manyVertices;
    // After the four letters come the version, the number of joints, their names, the number of
    // vertices and the vertices.
    good << 1u << 2u;
    // The extra byte at the end doesn't spoil the file, and neither does the joint 65535, because
    // its weight is 0.
    good.Name("hip").Name("knee") << 1u << VertexWeights{{1, 0, 65535}, {0.5f, 0.5f, 0}} << 'x';
    empty << 1u << 0u << 0u;
    // Names no joints at all, yet gives joint 1 half the weight.
    badJoint << 1u << 0u << 1u << VertexWeights{{1}, {0.5f}};
    // Promises a name of 900 characters and holds one.
    longName << 1u << 1u << std::uint16_t{900} << 'a';
    // Promises over four billion vertices and holds none, which has to end in an error and not in
    // a huge allocation.
    manyVertices << 1u << 0u << 0xFFFFFFFFu;
    WeightsFile newer;
    newer << 2u;

    // The text "CHWT\1\0" ends at its first zero when it becomes a string, so that file has five
    // bytes, and a version that isn't whole counts as 0. The empty file has 16 bytes; its first 12
    // lack the number of vertices.
    const struct {
        std::string Bytes, Error;
    } cases[] = {
        {good.Bytes, ""},
        {empty.Bytes, ""},
        {"CHW", name + " isn't a weights file"},
        {"CHWT\1\0", name + ": version 0 (this build reads 1)"},
        {newer.Bytes, name + ": version 2 (this build reads 1)"},
        {longName.Bytes, name + " is cut short"},
        {manyVertices.Bytes, name + " is cut short"},
        {empty.Bytes.substr(0, 12), name + " is cut short"},
        {badJoint.Bytes, name + ": a joint index out of range"},
    };
    for (const auto& [bytes, expected] : cases) {
        std::string error;
        const auto weights = ReadSkinWeightsFile(folder.Write("a.chwt", bytes), &error);
        EXPECT_EQ(error, expected);
        EXPECT_EQ(weights.has_value(), expected.empty());
    }
    // Written again, since the cases above left the last broken file under this name. The error
    // pointer may be left out.
    const auto weights = ReadSkinWeightsFile(folder.Write("a.chwt", good.Bytes));
    EXPECT_THAT(weights->JointNames, ElementsAre("hip", "knee"));
    EXPECT_EQ(weights->Vertices[0].Joints[2], 65535) << "a slot without weight may hold anything";
}

TEST(SkinWeightsTest, BindingKeepsWhatTheSkeletonKnows) {
    Skeleton skeleton;
    skeleton.Joints = {{"root"}, {"a", 0}, {"b", 0}};
    const SkinWeights weights{.JointNames = {"b", "unknown", "a"},
                              .Vertices = {{{2, 0, 1}, {0.2f, 0.2f, 0.6f}}, {{1}, {1}}, {{2}, {INFINITY}}}};
    // Joints are matched by name: "a" is 2 in the file and 1 in the skeleton. In the first vertex
    // the unknown joint's 0.6 is dropped, and the two 0.2 left are scaled to 0.5 each. The second
    // loses its only joint and the third has an infinite weight; both end with a full weight in
    // the first slot.
    const std::vector<VertexWeights> bound = BindSkinWeights(weights, skeleton);
    EXPECT_THAT(bound[0].Joints, ElementsAre(1, 2, 0, 0));
    EXPECT_THAT(bound[0].Weights, ElementsAre(0.5f, 0.5f, 0, 0));
    EXPECT_THAT(bound[1].Weights, ElementsAre(1, 0, 0, 0));
    EXPECT_THAT(bound[2].Weights, ElementsAre(1, 0, 0, 0)) << "no vertex flies off";
}

MeshVertex VertexAt(const XMFLOAT3& position) {
    return {.Position = position, .Normal = {0, 1, 0}, .Uv = {}};
}

TEST(SkinWeightsTest, VerticesFollowTheNearestBones) {
    Skeleton skeleton;
    skeleton.Joints = {{"pelvis", -1, {{0, 1, 0}}},
                       {"left", 0, {{-0.1f, 0, 0}}},
                       {"right", 0, {{0.1f, 0, 0}}},
                       {"shin", 1, {{0, -0.5f, 0}}},
                       {"calf", 2, {{0, -0.5f, 0}}}};
    // Comes after the joints are set, because the matrices follow from their offsets.
    skeleton.ComputeInverseBind();
    const MeshVertex vertices[] = {
        VertexAt({-0.1f, 0.8f, 0}),  // on the left thigh
        VertexAt({0, 0.7f, 0}),      // between the thighs
        VertexAt({-0.101f, 0.5f, 0}) // at the left knee
    };
    // The thighs hang from y = 1 to 0.5 at x = -0.1 and 0.1. The first vertex lies on the left
    // one; the second is 0.1 from both and goes to their common parent; the third is 1 mm beside
    // the knee, where up to two joints share it.
    const std::vector<VertexWeights> weights = ComputeBoneWeights(skeleton, vertices, {}, 0.2f);
    EXPECT_EQ(weights[0].Joints[0], 1);
    EXPECT_EQ(weights[0].Weights[0], 1);
    EXPECT_EQ(weights[1].Joints[0], 0) << "what the thighs would pull apart follows the pelvis";
    EXPECT_EQ(weights[1].Weights[0], 1);
    EXPECT_NEAR(weights[2].Weights[0] + weights[2].Weights[1], 1, 1e-6f);
}

TEST(SkinWeightsTest, SmoothingSpreadsAlongEdges) {
    std::vector<VertexWeights> weights = {FollowJoint(1), FollowJoint(2), FollowJoint(2), FollowJoint(3)};
    // The second triangle points past the four vertices and must be skipped. Vertex 3 is in no
    // triangle, so it has no neighbours.
    const std::uint32_t indices[] = {0, 1, 2, 7, 8, 9};
    SmoothSkinWeights(weights, indices);
    // Both neighbours of vertex 0 follow joint 2, which now outweighs its own joint 1: slots are
    // ordered by weight, the heaviest first.
    EXPECT_THAT(weights[0].Joints, ElementsAre(2, 1, 0, 0));
    EXPECT_GT(weights[0].Weights[1], 0.3f);
    EXPECT_THAT(weights[3].Weights, ElementsAre(1, 0, 0, 0)) << "a vertex without neighbours stays as it is";
    EXPECT_EQ(weights[3].Joints[0], 3);
}

TEST(SkinWeightsTest, TheRootMovesNothing) {
    const CharacterFile file = MakeTestPerson();
    CharacterMeshPart part;
    part.Vertices = {VertexAt({0, 0, 0}), VertexAt({0, 0.5f, 0}), VertexAt({0, 0.95f, 0})};
    part.Indices = {0, 1, 2};
    const SkinWeights weights = ComputeAutomaticWeights(file, {.Name = "suit"}, {&part, 1});
    EXPECT_EQ(weights.Name, "suit");
    // The root is joint 0, which is also what an unused slot may hold, so it is allowed only where
    // the weight is 0. The first vertex lies right at the root and still has to follow another
    // joint.
    for (const VertexWeights& vertex : weights.Vertices)
        for (int slot = 0; slot < 4; ++slot) EXPECT_TRUE(vertex.Weights[slot] == 0 || vertex.Joints[slot] != 0);
}

} // namespace
} // namespace Engine
