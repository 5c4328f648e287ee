#pragma once

#include "Platform/Math/Storage.h"

namespace Engine {

/// Where a picture is taken from. Angles are in radians.
struct Camera {
    DirectX::XMFLOAT3 Position{0, 2, -5};
    float Yaw = 0;   ///< 0 looks along +z, positive turns towards +x.
    float Pitch = 0; ///< Positive looks up.
    float Roll = 0;
    float FovY = 1.2217305f; ///< Vertical field of view.
    float NearZ = 0.05f;
    float FarZ = 1000;

    /// Stands at the eye and aims at the target, level and never quite straight up or down.
    void LookAt(const DirectX::XMFLOAT3& eye, const DirectX::XMFLOAT3& target);
    DirectX::XMFLOAT4X4 ViewMatrix() const;
    /// The aspect is width over height.
    DirectX::XMFLOAT4X4 ProjectionMatrix(float aspect) const;
    /// Both in one: from the world into the picture.
    DirectX::XMFLOAT4X4 ViewProjection(float aspect) const;
};

} // namespace Engine
