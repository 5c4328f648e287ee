#pragma once

#include "Platform/Math/DirectXMath.h"

#include <cstdint>

namespace Engine::RendererDetail {

/// Which way a face of a cube looks and where its picture's top is, in the order +x, -x, +y, -y, +z, -z.
void CubeFaceBasis(std::uint32_t face, DirectX::XMFLOAT3& forward, DirectX::XMFLOAT3& up);

/// What a probe sees through one face, to 3 km. Culling takes ordinary depth, drawing reversed one.
DirectX::XMFLOAT4X4 CubeFaceViewProjection(const DirectX::XMFLOAT3& position, std::uint32_t face, bool reversed);

} // namespace Engine::RendererDetail
