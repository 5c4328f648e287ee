/*
 * Converts between a matrix and a position, angles in degrees and a scale. Both directions depend
 * on the same row-vector order of turns, so the formulas that read angles back must change
 * together with the order used to build the matrix.
 */
#include "Scene/Transform.h"

#include "Platform/Math/DirectXMath.h"

namespace Engine {
namespace {

constexpr float kRadians = 0.017453292f, kDegrees = 57.295776f;

/// Rounds a value that lies almost on the grid of 1 / steps; adding 0 turns -0 into 0.
float SnapToGrid(float value, float steps) {
    // With 1000 steps the tolerance is 0.00005: 89.99998 becomes 90, while 12.3456 is 0.0004 away
    // from 12.346 and stays as it is.
    const float rounded = std::round(value * steps) / steps;
    return std::fabs(value - rounded) < 0.05f / steps ? rounded + 0.0f : value;
}

DirectX::XMFLOAT3 SnapToGrid(const DirectX::XMFLOAT3& v, float steps) {
    return {SnapToGrid(v.x, steps), SnapToGrid(v.y, steps), SnapToGrid(v.z, steps)};
}

/// Pitch, yaw and roll in degrees of a rotation matrix.
DirectX::XMFLOAT3 AnglesOf(const DirectX::XMFLOAT4X4& r) {
    float pitch, yaw, roll = 0;
    // Element (2, 1) is minus the sine of pitch. Near 1 or -1 the cosine of pitch vanishes, and
    // with it both arguments of each atan2 below, so yaw and roll would be noise.
    if (std::fabs(r(2, 1)) < 0.99999f) {
        pitch = std::asin(-r(2, 1));
        yaw = std::atan2(r(2, 0), r(2, 2));
        roll = std::atan2(r(0, 1), r(1, 1));
    } else { // Straight up or down, yaw and roll are one turn.
        pitch = r(2, 1) < 0 ? DirectX::XM_PIDIV2 : -DirectX::XM_PIDIV2;
        yaw = std::atan2(-r(0, 2), r(0, 0));
    }
    return {pitch * kDegrees, yaw * kDegrees, roll * kDegrees};
}

} // namespace

DirectX::XMFLOAT4X4 MakeTransformMatrix(const Transform& transform) {
    const auto& [position, rotation, scale] = transform;
    DirectX::XMFLOAT4X4 result;
    DirectX::XMStoreFloat4x4(&result, DirectX::XMMatrixScaling(scale.x, scale.y, scale.z) *
                                          DirectX::XMMatrixRotationRollPitchYaw(
                                              rotation.x * kRadians, rotation.y * kRadians, rotation.z * kRadians) *
                                          DirectX::XMMatrixTranslation(position.x, position.y, position.z));
    return result;
}

Transform TransformFromMatrix(const DirectX::XMFLOAT4X4& matrix) {
    Transform result;
    DirectX::XMVECTOR scale, rotation, translation;
    // Decomposing can fail, but the translation row can still be read directly.
    if (!DirectX::XMMatrixDecompose(&scale, &rotation, &translation, DirectX::XMLoadFloat4x4(&matrix))) {
        result.Position = {matrix(3, 0), matrix(3, 1), matrix(3, 2)};
        return result;
    }
    // Rebuilt from the rotation alone, because AnglesOf expects a matrix without scale.
    DirectX::XMFLOAT4X4 turn;
    DirectX::XMStoreFloat4x4(&turn, DirectX::XMMatrixRotationQuaternion(rotation));
    DirectX::XMStoreFloat3(&result.Position, translation);
    DirectX::XMStoreFloat3(&result.Scale, scale);
    result.Position = SnapToGrid(result.Position, 10000);
    result.Rotation = SnapToGrid(AnglesOf(turn), 1000);
    result.Scale = SnapToGrid(result.Scale, 10000);
    return result;
}

} // namespace Engine
