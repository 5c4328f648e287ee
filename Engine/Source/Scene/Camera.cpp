/*
 * Turns a position and yaw, pitch and roll angles into left-handed matrices for row vectors, which
 * is why the view stands before the projection in their product. Nothing is cached: each matrix is
 * built from the fields as they are at the call.
 */
#include "Scene/Camera.h"

#include "Platform/Math/DirectXMath.h"

#include <algorithm>

namespace Engine {

void Camera::LookAt(const DirectX::XMFLOAT3& eye, const DirectX::XMFLOAT3& target) {
    constexpr float kSteepest = 1.553343f; // 89 degrees: at 90 the picture would have no up.
    const float x = target.x - eye.x, y = target.y - eye.y, z = target.z - eye.z;
    Position = eye;
    Yaw = std::atan2(x, z);
    // A target straight above gives atan2(10, 0), 90 degrees, which is cut to 89. With eye and
    // target at one point, yaw and pitch both come out as 0.
    Pitch = std::clamp(std::atan2(y, std::sqrt(x * x + z * z)), -kSteepest, kSteepest);
    Roll = 0;
}

DirectX::XMFLOAT4X4 Camera::ViewMatrix() const {
    const DirectX::XMVECTOR forward =
        DirectX::XMVectorSet(std::sin(Yaw) * std::cos(Pitch), std::sin(Pitch), std::cos(Yaw) * std::cos(Pitch), 0);
    DirectX::XMMATRIX view =
        DirectX::XMMatrixLookToLH(DirectX::XMLoadFloat3(&Position), forward, DirectX::XMVectorSet(0, 1, 0, 0));
    // In view space z is the line of sight, so a turn about z after the view tilts the picture
    // without moving its centre.
    if (Roll != 0) view = view * DirectX::XMMatrixRotationZ(Roll);
    DirectX::XMFLOAT4X4 result;
    DirectX::XMStoreFloat4x4(&result, view);
    return result;
}

DirectX::XMFLOAT4X4 Camera::ProjectionMatrix(float aspect) const {
    DirectX::XMFLOAT4X4 result;
    // The projection divides by the aspect, so a width of 0 must not reach it.
    DirectX::XMStoreFloat4x4(&result,
                             DirectX::XMMatrixPerspectiveFovLH(FovY, aspect > 0.01f ? aspect : 0.01f, NearZ, FarZ));
    return result;
}

DirectX::XMFLOAT4X4 Camera::ViewProjection(float aspect) const {
    const DirectX::XMFLOAT4X4 view = ViewMatrix(), projection = ProjectionMatrix(aspect);
    DirectX::XMFLOAT4X4 result;
    DirectX::XMStoreFloat4x4(&result, DirectX::XMLoadFloat4x4(&view) * DirectX::XMLoadFloat4x4(&projection));
    return result;
}

} // namespace Engine
