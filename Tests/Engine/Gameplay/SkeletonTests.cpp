/*
 * Checks how joint poses become model-space matrices and how limbs are bent to reach targets. Most
 * tests start from the leg of MakeLeg, whose ankle rests at the origin, and pass a pose through
 * ModelSpaceMatrices or ApplyLimbIk, then read joint positions out of the resulting matrices.
 * SolveTwoBoneIk is also tested alone, on plain points.
 */
#include "Gameplay/Skeleton.h"
#include "Physics/VectorMath.h"

#include <gtest/gtest.h>

namespace Engine {
namespace {

constexpr float kTolerance = 1e-3f;

void ExpectNear(const XMFLOAT3& a, const XMFLOAT3& b) {
    EXPECT_NEAR(a.x, b.x, kTolerance);
    EXPECT_NEAR(a.y, b.y, kTolerance);
    EXPECT_NEAR(a.z, b.z, kTolerance);
}

// DirectXMath multiplies row vectors from the left, so the translation is in the fourth row.
XMFLOAT3 PositionOf(const DirectX::XMFLOAT4X4& matrix) {
    return {matrix(3, 0), matrix(3, 1), matrix(3, 2)};
}

/// A hip at height 2 with a leg of two metre-long bones.
Skeleton MakeLeg() {
    Skeleton skeleton;
    // Each position is relative to the parent, whose index comes second, with -1 for the root. The
    // ankle ends up at 2 - 1 - 1 = 0.
    skeleton.Joints = {{"hip", -1, {{0, 2, 0}}}, {"knee", 0, {{0, -1, 0}}}, {"ankle", 1, {{0, -1, 0}}}};
    skeleton.ComputeInverseBind();
    return skeleton;
}

TEST(SkeletonTest, MatricesFollowTheHierarchyAndTakeTheBindPoseForMissingJoints) {
    Skeleton skeleton = MakeLeg();
    EXPECT_EQ(skeleton.FindJoint("knee"), 1);
    EXPECT_EQ(skeleton.FindJoint("Knee"), -1);
    EXPECT_EQ(Skeleton{}.FindJoint("knee"), -1);

    const float half = DirectX::XM_PIDIV4; // A quarter turn about x carries -y onto -z.
    const JointPose hip{{0, 2, 0}, {std::sin(half), 0, 0, std::cos(half)}};
    std::vector<DirectX::XMFLOAT4X4> matrices;
    // Only the hip's pose is passed; knee and ankle fall back to the bind pose, so the whole leg
    // swings with the hip.
    skeleton.ModelSpaceMatrices({&hip, 1}, matrices);
    ExpectNear(PositionOf(matrices[2]), {0, 2, -2});

    // With row vectors the inverse bind comes first: it takes the point into the ankle's space,
    // and the current matrix carries it to the new place.
    const DirectX::XMMATRIX skinned =
        DirectX::XMLoadFloat4x4(&skeleton.Joints[2].InverseBind) * DirectX::XMLoadFloat4x4(&matrices[2]);
    XMFLOAT3 sole;
    DirectX::XMStoreFloat3(&sole, DirectX::XMVector3Transform(DirectX::XMVectorSet(0, 0, 0.2f, 1), skinned));
    ExpectNear(sole, {0, 1.8f, -2}); // A point of the foot goes where the ankle goes.
}

TEST(SkeletonTest, TwoBonesReachWhatTheyCanAndPointAtTheRest) {
    const XMFLOAT3 root{0, 2, 0}, mid{0, 1, 0}, end{0, 0, 0}, pole{0, 0, 1};
    // MidRotation is applied after RootRotation, to a shin that the root has already turned.
    // Swapping the two would put the foot elsewhere.
    const auto solve = [&](const XMFLOAT3& target) {
        const TwoBoneIkResult result = SolveTwoBoneIk(root, mid, end, target, pole);
        const XMFLOAT3 knee = root + RotateByQuaternion(result.RootRotation, mid - root);
        const XMFLOAT3 shin =
            RotateByQuaternion(result.MidRotation, RotateByQuaternion(result.RootRotation, end - mid));
        return std::tuple(result.Reached, knee, knee + shin);
    };
    const auto [reached, knee, foot] = solve({0.3f, 0.6f, 0.2f});
    EXPECT_TRUE(reached);
    ExpectNear(foot, {0.3f, 0.6f, 0.2f});
    EXPECT_GT(knee.z, 0.3f) << "the straight leg bends towards the pole";

    // The first value is the Reached flag, so it is false here. The target is 10 away, the leg
    // only 2 long, and the foot stops at 2 in its direction.
    const auto [tooFar, straightKnee, farFoot] = solve({10, 2, 0});
    EXPECT_FALSE(tooFar);
    ExpectNear(farFoot, {2, 2, 0});
    EXPECT_NEAR(straightKnee.x, 1, kTolerance) << "all but straight";
    // With root and mid at one point the upper bone has no length, and the solver reports failure.
    EXPECT_FALSE(SolveTwoBoneIk(root, root, end, end, pole).Reached);
}

TEST(SkeletonTest, LimbIkPlantsTheFootWithItsOrientation) {
    const Skeleton skeleton = MakeLeg();
    SkeletonPose pose;
    skeleton.BindPose(pose);
    const DirectX::XMFLOAT4 tilted{std::sin(0.2f), 0, 0, std::cos(0.2f)};
    pose[2].Rotation = tilted;
    std::vector<DirectX::XMFLOAT4X4> matrices;
    const LimbChain leg{0, 1, 2};
    const LimbTarget target{.Position = {0, 0, 0}, .Weight = 1};

    // The hip sinks by half a metre, the foot stays where it was.
    EXPECT_EQ(skeleton.ApplyLimbIk(pose, matrices, 0, -0.5f, {&leg, 1}, {&target, 1}), 1u);
    ExpectNear(PositionOf(matrices[0]), {0, 1.5f, 0});
    ExpectNear(PositionOf(matrices[2]), {0, 0, 0});
    DirectX::XMVECTOR scale, rotation, translation;
    ASSERT_TRUE(DirectX::XMMatrixDecompose(&scale, &rotation, &translation, DirectX::XMLoadFloat4x4(&matrices[2])));
    // A quaternion and its negative are the same rotation, so only the size of x is compared. Hip
    // and knee have bent, yet the foot keeps its tilt in model space.
    EXPECT_NEAR(std::fabs(DirectX::XMVectorGetX(rotation)), std::sin(0.2f), kTolerance);

    // Joint 7 does not exist in a skeleton of three, so the limb is left out of the returned
    // count. A pose with too few joints likewise solves none.
    const LimbChain outside{0, 1, 7};
    EXPECT_EQ(skeleton.ApplyLimbIk(pose, matrices, -1, 0, {&outside, 1}, {&target, 1}), 0u);
    SkeletonPose tooShort(2);
    EXPECT_EQ(skeleton.ApplyLimbIk(tooShort, matrices, 0, 1, {&leg, 1}, {&target, 1}), 0u);
}

TEST(SkeletonTest, HalfTheWeightGoesHalfWay) {
    const Skeleton skeleton = MakeLeg();
    SkeletonPose pose;
    skeleton.BindPose(pose);
    std::vector<DirectX::XMFLOAT4X4> matrices;
    const LimbChain leg{0, 1, 2};
    const LimbTarget target{{0, 1, 0}, {0, std::sin(0.5f), 0, std::cos(0.5f)}, 0.5f};
    skeleton.ApplyLimbIk(pose, matrices, -1, 0, {&leg, 1}, {&target, 1});
    ExpectNear(PositionOf(matrices[2]), {0, 0.5f, 0});
    EXPECT_NEAR(matrices[2](0, 0), std::cos(0.5f), kTolerance) << "half of a turn by one radian";
}

// Opposite vectors have a zero cross product, which gives no axis to turn about. Trying all three
// axes catches a substitute axis that happens to be parallel to the input.
TEST(SkeletonTest, OppositeDirectionsAreHalfATurnApart) {
    for (const XMFLOAT3& from : {XMFLOAT3{1, 0, 0}, XMFLOAT3{0, 1, 0}, XMFLOAT3{0, 0, 1}})
        ExpectNear(RotateByQuaternion(RotationBetween(from, -from), from), -from);
}

} // namespace
} // namespace Engine
