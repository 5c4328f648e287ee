#pragma once

#include "Platform/Math/Storage.h"

namespace Engine {

/// A place in the world as people write it. Scale comes first, then roll about z, pitch about x, yaw about y, then the
/// position.
struct Transform {
    DirectX::XMFLOAT3 Position;
    DirectX::XMFLOAT3 Rotation; ///< Degrees: pitch (positive tips the nose down), yaw, roll.
    DirectX::XMFLOAT3 Scale{1, 1, 1};

    bool operator==(const Transform&) const = default;
};

DirectX::XMFLOAT4X4 MakeTransformMatrix(const Transform& transform);

/// The transform of a matrix, in degrees, with values that are almost round made round. A matrix that has none (a
/// skewed one) gives its position only.
Transform TransformFromMatrix(const DirectX::XMFLOAT4X4& matrix);

} // namespace Engine
