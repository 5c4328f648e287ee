#pragma once

#include "Platform/Math/Storage.h"
#include "View/Light.h"

#include <array>
#include <cstddef>
#include <cstdint>

/// What every shader of a frame reads at b0; Frame.hlsli declares the same record.
namespace Engine::RendererDetail {

inline constexpr std::uint32_t kMaxLights = 128;

/// A light as the shaders read it.
struct PackedLight {
    DirectX::XMFLOAT3 Position;
    float Range = 0;
    DirectX::XMFLOAT3 Color;
    float Intensity = 0;
    DirectX::XMFLOAT3 Direction;
    float CosOuter = 0; ///< -2 for a point light.
    float CosInner = 0;
    float Radius = 0;
    std::uint32_t NoShadow = 0;
    std::uint32_t Padding = 0;
};
static_assert(sizeof(PackedLight) == 64);

PackedLight PackLight(const Light& light);

struct SunShadowConstants {
    std::array<DirectX::XMFLOAT4X4, 4> ViewProjection; ///< Transposed, as all matrices here.
    std::array<float, 4> TexelSize;
    DirectX::XMFLOAT3 CameraForward;
    std::uint32_t CascadeCount; ///< 0: no shadow maps this frame.
    std::uint32_t MapIndex;
    float Resolution;
    float FilterRadius;
    std::uint32_t FilterSamples;
    float FadeStart, Distance;
    float Bias;
    float Constant;
};
static_assert(sizeof(SunShadowConstants) == 320);

struct AmbientOcclusionConstants {
    DirectX::XMFLOAT3 CameraRight;
    std::uint32_t TextureIndex;
    DirectX::XMFLOAT3 CameraUp;
    std::uint32_t Mode; ///< 0 off, 1 half resolution, 2 full resolution.
    DirectX::XMFLOAT2 Size, InverseSize;
    float Radius, Intensity, RadiusScale, RadiusLimit;
    std::uint32_t Slices, Steps;
    std::uint32_t Padding[2];
    std::array<DirectX::XMFLOAT2, 16> Pattern;
};
static_assert(sizeof(AmbientOcclusionConstants) == 208);

struct ReflectionProbeConstants {
    std::uint32_t ArrayIndex, ListIndex;
    std::uint32_t Count;
    std::int32_t GlobalSlot;
    float MaxMip;
    std::uint32_t FirstEntry;
};

struct IrradianceVolumeGpu {
    DirectX::XMFLOAT3 Origin;
    std::int32_t TextureIndex;
    DirectX::XMFLOAT3 CellSize;
    float Parameter;
    DirectX::XMFLOAT3 Counts;
    float EdgeWidth;
};

struct IrradianceConstants {
    std::uint32_t Count;
    std::uint32_t FaceBufferIndex;
    std::uint32_t Padding[2];
    std::array<IrradianceVolumeGpu, 32> Volumes;
};

struct LocalShadowConstants {
    std::uint32_t AtlasIndex, RecordsIndex;
    std::uint32_t RecordCount; ///< 0: no local shadows this frame.
    std::uint32_t FilterSamples;
    float FilterRadius;
    float AtlasTexel;
    std::uint32_t Padding[2];
    std::array<std::uint32_t, 4> LightMask;
};

struct SsrConstants {
    std::uint32_t Mode; ///< 0 off, 1 half resolution, 2 full resolution.
    std::uint32_t Steps, PyramidLevels, Flags;
    DirectX::XMFLOAT2 Size, InverseSize;
    DirectX::XMFLOAT2 AllocatedSize, HistorySize;
    float MaxRoughness, Thickness;
    float ValueA, ValueB;
};

constexpr std::uint32_t FlagIf(bool condition, std::uint32_t flag) {
    return condition ? flag : 0;
}

/// Bits of FrameConstants::RayTracingFlags.
enum RayTracingFlag : std::uint32_t {
    kRayShadows = 1,
    kRayReflections = 2,
    kRayRefraction = 4,
    kRaySoftShadows = 8,
    kRayAmbientOcclusion = 16,
    kRayGlobalIllumination = 32,
    kRayGlossyReflections = 64,
    kRayCaustics = 128,
};

/// Bits of FrameConstants::PostFlags.
enum PostFlag : std::uint32_t {
    kPostAutoExposure = 1,
    kPostBloom = 2,
    kPostColorGrading = 4,
    kPostVignette = 8,
    kPostFilmGrain = 16,
    kPostHdr = 32,
    kPostHdrOption = 64,
    kPostHistoryInvalid = 128,
    kPostTaa = 256,
};

/// Matrices are stored transposed. The main view's depth is reversed: 1 at the near plane, 0 at the far one.
struct FrameConstants {
    DirectX::XMFLOAT4X4 ViewProjection; ///< With the frame's jitter.
    DirectX::XMFLOAT4X4 InverseViewProjection;
    DirectX::XMFLOAT4X4 PreviousViewProjection;
    DirectX::XMFLOAT3 CameraPosition;
    float Time;
    DirectX::XMFLOAT3 PreviousCameraPosition;
    std::uint32_t Frame;
    DirectX::XMFLOAT3 SunDirection;
    float FogDensity;
    float SunIntensity, Daylight;
    std::uint32_t LightCount;
    std::uint32_t RayTracingFlags;
    std::uint32_t MaxBounces;
    float SunSize; ///< Radians.
    DirectX::XMFLOAT2 RenderSize, InverseRenderSize;
    float SplitScreen; ///< Pixels from the left; 0 for no comparison.
    std::uint32_t DecalBuffer;
    DirectX::XMFLOAT3 SunColor;
    float NightFactor;
    DirectX::XMFLOAT3 SkyZenith;
    float AtmosphereA;
    DirectX::XMFLOAT3 SkyHorizon;
    float AtmosphereB;
    DirectX::XMFLOAT4 SkyAmbient, GroundAmbient; ///< w is 0.
    DirectX::XMFLOAT4X4 UnjitteredViewProjection;
    DirectX::XMFLOAT4X4 PreviousUnjitteredViewProjection;
    DirectX::XMFLOAT2 Jitter, PreviousJitter; ///< Pixels.
    DirectX::XMFLOAT2 OutputSize, InverseOutputSize;
    float MipBias;
    float RenderScale;
    float DeltaTime;
    std::uint32_t DecalCount;
    float BloomStrength;
    float Exposure; ///< EV.
    DirectX::XMFLOAT2 ExposureLimits;
    float AdaptationSpeed;
    std::uint32_t PostFlags;
    float MotionBlur;
    float FocusDistance;
    float Aperture;
    float Vignette;
    float FilmGrain;
    float Saturation;
    float Contrast;
    float Temperature;
    float PaperWhite, PeakBrightness; ///< In multiples of 80 nits.
    std::array<PackedLight, kMaxLights> Lights;
    SunShadowConstants SunShadow;
    AmbientOcclusionConstants AmbientOcclusion;
    ReflectionProbeConstants ReflectionProbes;
    std::uint32_t Padding[2];
    DirectX::XMFLOAT2 AllocatedSize, AllocatedScale;
    DirectX::XMFLOAT2 PreviousRenderSize, PreviousScale;
    IrradianceConstants Irradiance;
    LocalShadowConstants LocalShadow;
    SsrConstants Ssr;
};
static_assert(offsetof(FrameConstants, SkyAmbient) == 336);
static_assert(offsetof(FrameConstants, Jitter) == 496);
static_assert(offsetof(FrameConstants, Lights) == 608);
static_assert(offsetof(FrameConstants, SunShadow) == 8800);
static_assert(offsetof(FrameConstants, AmbientOcclusion) == 9120);
static_assert(offsetof(FrameConstants, ReflectionProbes) == 9328);
static_assert(offsetof(FrameConstants, AllocatedSize) == 9360);
static_assert(offsetof(FrameConstants, Irradiance) == 9392);
static_assert(offsetof(FrameConstants, LocalShadow) == 10944);
static_assert(offsetof(FrameConstants, Ssr) == 10992);
static_assert(sizeof(FrameConstants) == 11056);

/// Bytes between two frame constant records in one buffer.
inline constexpr std::uint32_t kFrameConstantsStride = 11264;

} // namespace Engine::RendererDetail
