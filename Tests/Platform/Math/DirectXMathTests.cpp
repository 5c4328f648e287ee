/*
 * Pins down the conventions of the vector, matrix and quaternion functions: row vectors,
 * left-handed axes, the order of products and the depth range of projections. Each test sends
 * simple points or directions through a transform and compares them with results that can be
 * worked out by hand or by a longer way. A wrong sign or order shows as a swapped or negated
 * component.
 */
#include "Platform/Math/DirectXMath.h"

#include <gtest/gtest.h>

using namespace DirectX;

namespace {

// Compares within 1e-5 and leaves w out, so points and directions can both be checked whatever
// their w.
void ExpectVector(FXMVECTOR actual, float x, float y, float z) {
    EXPECT_NEAR(XMVectorGetX(actual), x, 1e-5f);
    EXPECT_NEAR(XMVectorGetY(actual), y, 1e-5f);
    EXPECT_NEAR(XMVectorGetZ(actual), z, 1e-5f);
}

const XMVECTOR kForward = XMVectorSet(0, 0, 1, 0);
const XMVECTOR kUp = XMVectorSet(0, 1, 0, 0);
const XMVECTOR kRight = XMVectorSet(1, 0, 0, 0);

} // namespace

TEST(DirectXMath, TurnsAreLeftHanded) {
    // A quarter turn about y carries forward to the right, one about x carries it down, and one
    // about z carries right to up.
    ExpectVector(XMVector3TransformNormal(kForward, XMMatrixRotationY(XM_PIDIV2)), 1, 0, 0);
    ExpectVector(XMVector3TransformNormal(kForward, XMMatrixRotationX(XM_PIDIV2)), 0, -1, 0);
    ExpectVector(XMVector3TransformNormal(kRight, XMMatrixRotationZ(XM_PIDIV2)), 0, 1, 0);
    ExpectVector(XMVector3Cross(kRight, kUp), 0, 0, 1);
}

TEST(DirectXMath, RollPitchYawMeansRollFirst) {
    const float pitch = 0.3f, yaw = -1.2f, roll = 0.7f;
    // Vectors are rows here, so the leftmost matrix acts first: roll, then pitch, then yaw. The
    // functions below take the angles in another order, pitch, yaw, roll.
    const XMMATRIX steps = XMMatrixRotationZ(roll) * XMMatrixRotationX(pitch) * XMMatrixRotationY(yaw);
    const XMMATRIX matrix = XMMatrixRotationRollPitchYaw(pitch, yaw, roll);
    const XMVECTOR quaternion = XMQuaternionRotationRollPitchYaw(pitch, yaw, roll);
    const XMVECTOR point = XMVectorSet(1, 2, 3, 0);
    XMFLOAT3 expected;
    XMStoreFloat3(&expected, XMVector3TransformNormal(point, steps));
    ExpectVector(XMVector3TransformNormal(point, matrix), expected.x, expected.y, expected.z);
    ExpectVector(XMVector3Rotate(point, quaternion), expected.x, expected.y, expected.z);
    ExpectVector(XMVector3TransformNormal(point, XMMatrixRotationQuaternion(quaternion)), expected.x, expected.y,
                 expected.z);
    ExpectVector(XMVector3InverseRotate(XMVector3Rotate(point, quaternion), quaternion), 1, 2, 3);
}

TEST(DirectXMath, ProductsApplyTheFirstFactorFirst) {
    const XMVECTOR yaw = XMQuaternionRotationAxis(kUp, XM_PIDIV2), pitch = XMQuaternionRotationAxis(kRight, XM_PIDIV2);
    // Yaw first turns forward to the right, which is the axis of the pitch and so stays put. With
    // pitch first, forward goes down, along the axis of the yaw.
    ExpectVector(XMVector3Rotate(kForward, XMQuaternionMultiply(yaw, pitch)), 1, 0, 0);
    ExpectVector(XMVector3Rotate(kForward, XMQuaternionMultiply(pitch, yaw)), 0, -1, 0);
    // The origin moves to (0, 0, 1) and is then turned to (1, 0, 0). The other order would leave
    // it at (0, 0, 1).
    const XMMATRIX moveThenTurn = XMMatrixTranslation(0, 0, 1) * XMMatrixRotationY(XM_PIDIV2);
    ExpectVector(XMVector3Transform(XMVectorZero(), moveThenTurn), 1, 0, 0);
}

TEST(DirectXMath, DecomposeFindsTheParts) {
    struct Case {
        XMFLOAT3 Scale;
        float Angle;
    };
    // The angles 2.9 and -3.1 are close to half a turn, where the quaternion's w is nearly zero
    // and a conversion that divides by it would lose its precision.
    for (const Case& c : {Case{{1, 1, 1}, 0.4f}, Case{{2, 0.5f, 3}, 2.9f}, Case{{1, 4, 1}, -3.1f}}) {
        const XMVECTOR rotation = XMQuaternionRotationAxis(XMVectorSet(1, 2, -1, 0), c.Angle);
        const XMMATRIX matrix = XMMatrixAffineTransformation(XMLoadFloat3(&c.Scale), rotation, XMVectorSet(5, 6, 7, 0));
        XMVECTOR scale, turn, offset;
        ASSERT_TRUE(XMMatrixDecompose(&scale, &turn, &offset, matrix));
        ExpectVector(scale, c.Scale.x, c.Scale.y, c.Scale.z);
        ExpectVector(offset, 5, 6, 7);
        // A quaternion and its negative are the same rotation, so the dot product may be 1 or -1.
        EXPECT_NEAR(std::abs(XMVectorGetX(XMQuaternionDot(turn, rotation))), 1, 1e-5f);
    }
    XMVECTOR scale, turn, offset;
    ASSERT_TRUE(XMMatrixDecompose(&scale, &turn, &offset, XMMatrixScaling(1, -2, 1)));
    // A mirroring can be split into scale and turn in more than one way, so the rebuilt transform
    // is compared and not its parts.
    const XMMATRIX again = XMMatrixAffineTransformation(scale, turn, offset);
    ExpectVector(XMVector3Transform(XMVectorSet(1, 1, 1, 0), again), 1, -2, 1);
}

TEST(DirectXMath, InverseUndoesATransform) {
    const XMMATRIX matrix = XMMatrixScaling(2, 3, 4) * XMMatrixRotationRollPitchYaw(0.1f, 0.2f, 0.3f) *
                            XMMatrixTranslation(-4, 5, 6);
    XMVECTOR determinant;
    const XMMATRIX inverse = XMMatrixInverse(&determinant, matrix);
    // Turning and moving leave the determinant alone, so it is that of the scaling, 2 * 3 * 4.
    EXPECT_NEAR(XMVectorGetX(determinant), 24, 1e-3f);
    ExpectVector(XMVector3Transform(XMVector3Transform(XMVectorSet(7, 8, 9, 0), matrix), inverse), 7, 8, 9);
}

TEST(DirectXMath, CamerasLookAlongPositiveZ) {
    const XMMATRIX view = XMMatrixLookToLH(XMVectorSet(1, 2, 3, 0), kRight, kUp);
    // The camera looks along x from (1, 2, 3), so a point 10 further along x has depth 10.
    ExpectVector(XMVector3Transform(XMVectorSet(11, 2, 3, 0), view), 0, 0, 10);
    // At 90 degrees the view reaches as far up as it is deep, and twice that sideways. So (0, 1,
    // 1) lies on the top edge at the near plane, depth 0, and (200, 0, 100) on the right edge at
    // the far plane, depth 1.
    const XMMATRIX projection = XMMatrixPerspectiveFovLH(XM_PIDIV2, 2, 1, 100);
    ExpectVector(XMVector3TransformCoord(XMVectorSet(0, 1, 1, 0), projection), 0, 1, 0);
    ExpectVector(XMVector3TransformCoord(XMVectorSet(200, 0, 100, 0), projection), 1, 0, 1);
}
