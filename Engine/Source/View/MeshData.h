#pragma once

#include "Platform/Math/Storage.h"

#include <cstdint>

namespace Engine {

/// A mesh of the renderer. The first three are always there, 1 m across and centred at the origin.
using MeshHandle = std::uint32_t;
inline constexpr MeshHandle kPlaneMesh = 0, kCubeMesh = 1, kSphereMesh = 2;
inline constexpr MeshHandle kNoMesh = 0xFFFFFFFF;

struct MeshVertex {
    DirectX::XMFLOAT3 Position;
    DirectX::XMFLOAT3 Normal;
    DirectX::XMFLOAT2 Uv;
    DirectX::XMFLOAT4 Tangent{1, 0, 0, 1}; ///< w is the sign of the bitangent.
};
static_assert(sizeof(MeshVertex) == 48);

/// The joints that move a vertex; the weights add up to 1.
struct MeshSkin {
    std::uint16_t Joints[4] = {};
    float Weights[4] = {};
};
static_assert(sizeof(MeshSkin) == 24);

/// A coarser mesh to draw in place of another when its error is small enough on the screen.
struct MeshLevel {
    MeshHandle Mesh = kNoMesh;
    float Error = 0; ///< Metres between the two surfaces.
};

inline constexpr std::uint32_t kNoTexture = 0xFFFFFFFF;

/// A surface as the shaders read it and as cooked models store it.
struct MaterialData {
    DirectX::XMFLOAT4 BaseColorFactor{1, 1, 1, 1};
    float Metallic = 0;
    float Roughness = 1;
    float NormalScale = 1;
    float OcclusionStrength = 1;
    DirectX::XMFLOAT3 EmissiveColor;
    float EmissiveStrength = 1;
    float AlphaCutoff = 0;
    float Transmission = 0; ///< Above 0 the surface lets light through and casts no mapped shadow.
    std::uint8_t DoubleSided = 0;
    std::uint8_t RendererFlag = 1;
    std::uint8_t IsGround = 0; ///< See GreyboxPart.
    std::uint8_t Padding = 0;
    std::uint32_t BaseColorTexture = kNoTexture;
    std::uint32_t MetallicRoughnessTexture = kNoTexture;
    std::uint32_t NormalTexture = kNoTexture;
    std::uint32_t OcclusionTexture = kNoTexture;
    std::uint32_t EmissiveTexture = kNoTexture;
};
static_assert(sizeof(MaterialData) == 80);

} // namespace Engine
