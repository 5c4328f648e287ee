#pragma once

#include "Platform/Math/Storage.h"

namespace Engine {

/// A point or spot light of one frame.
struct Light {
    DirectX::XMFLOAT3 Position;
    DirectX::XMFLOAT3 Color{1, 1, 1};
    float Intensity = 10;
    float Range = 10; ///< Metres; the light fades to nothing there.
    float Radius = 0; ///< Of the glowing body, metres: soft shadows and highlights.
    DirectX::XMFLOAT3 Direction{0, -1, 0};
    float OuterCone = 0; ///< Degrees from the axis; 0 is a point light.
    float InnerCone = 0; ///< Degrees; 0 is three quarters of the outer cone.
    bool CastsShadows = true;
};

} // namespace Engine
