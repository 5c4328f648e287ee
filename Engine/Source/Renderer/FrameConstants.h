#pragma once

#include "Platform/Math/Storage.h"
#include "View/Light.h"

#include <cstddef>
#include <cstdint>

namespace Engine::RendererDetail {

// The shaders' names for the types of their record.
using uint = std::uint32_t;
using float2 = DirectX::XMFLOAT2;
using float3 = DirectX::XMFLOAT3;
using float4 = DirectX::XMFLOAT4;
using float4x4 = DirectX::XMFLOAT4X4; ///< Transposed.
struct uint2 {
    uint x = 0, y = 0;
};
struct uint4 {
    uint x = 0, y = 0, z = 0, w = 0;
};

/// What every shader of a frame reads at b0. The shaders' own file declares it.
#define FRAME_CONSTANTS struct FrameConstants
#include "../../Shaders/FrameConstants.hlsli"
#undef FRAME_CONSTANTS

static_assert(sizeof(PackedLight) == 64);
static_assert(offsetof(FrameConstants, SkyAmbient) == 336);
static_assert(offsetof(FrameConstants, Jitter) == 496);
static_assert(offsetof(FrameConstants, Lights) == 608);
static_assert(offsetof(FrameConstants, CascadeViewProjection) == 8800);
static_assert(offsetof(FrameConstants, CameraRight) == 9120);
static_assert(offsetof(FrameConstants, ProbeArrayIndex) == 9328);
static_assert(offsetof(FrameConstants, AllocatedSize) == 9360);
static_assert(offsetof(FrameConstants, IrradianceCount) == 9392);
static_assert(offsetof(FrameConstants, LocalShadowAtlas) == 10944);
static_assert(offsetof(FrameConstants, SsrMode) == 10992);
static_assert(offsetof(FrameConstants, LightFromAbove) == 11056);
static_assert(sizeof(FrameConstants) == 11152);

/// Bytes between two frame constant records in one buffer.
inline constexpr std::uint32_t kFrameConstantsStride = 11264;

inline constexpr std::uint32_t kMaxLights = 128;

PackedLight PackLight(const Light& light);

constexpr std::uint32_t FlagIf(bool condition, std::uint32_t flag) {
    return condition ? flag : 0;
}

} // namespace Engine::RendererDetail
