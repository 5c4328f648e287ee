#ifndef FRAME_HLSLI
#define FRAME_HLSLI

// What every shader of a frame reads. FrameConstants.h declares the same record: change both together.

struct Light {
    float3 Position;
    float Range;
    float3 Color;
    float Intensity;
    float3 Direction;
    float CosOuter; // -2 for a point light
    float CosInner;
    float Radius;
    uint NoShadow;
    uint Unused;
};

struct IrradianceVolume {
    float3 Origin;
    int TextureIndex;
    float3 CellSize;
    float Parameter;
    float3 Counts;
    float EdgeWidth;
};

cbuffer Frame : register(b0) {
    float4x4 ViewProjection; // with the frame's jitter; depth is 1 at the near plane and 0 at the far one
    float4x4 InverseViewProjection;
    float4x4 PreviousViewProjection;
    float3 CameraPosition;
    float Time;
    float3 PreviousCameraPosition;
    uint FrameNumber;
    float3 SunDirection; // towards the sun
    float FogDensity;
    float SunIntensity;
    float Daylight;
    uint LightCount;
    uint RayTracingFlags;
    uint MaxBounces;
    float SunSize;
    float2 RenderSize;
    float2 InverseRenderSize;
    float SplitScreen;
    uint DecalBuffer;
    float3 SunColor;
    float NightFactor;
    float3 SkyZenith;
    float Wetness;
    float3 SkyHorizon;
    float CloudCover;
    float4 SkyAmbient;
    float4 GroundAmbient;
    float4x4 UnjitteredViewProjection;
    float4x4 PreviousUnjitteredViewProjection;
    float2 Jitter;
    float2 PreviousJitter;
    float2 OutputSize;
    float2 InverseOutputSize;
    float MipBias;
    float RenderScale;
    float DeltaTime;
    uint DecalCount;
    float BloomStrength;
    float ExposureValue;
    float2 ExposureLimits;
    float AdaptationSpeed;
    uint PostFlags;
    float MotionBlurStrength;
    float FocusDistance;
    float Aperture;
    float VignetteStrength;
    float FilmGrainStrength;
    float Saturation;
    float Contrast;
    float Temperature;
    float PaperWhite;
    float PeakBrightness;
    Light Lights[128];

    // The sun's shadow maps.
    float4x4 CascadeViewProjection[4];
    float4 CascadeTexelSize;
    float3 CameraForward;
    uint CascadeCount; // 0: none this frame
    uint ShadowMapIndex;
    float ShadowMapResolution;
    float ShadowFilterRadius;
    uint ShadowFilterSamples;
    float ShadowFadeStart;
    float ShadowDistance;
    float ShadowBias;
    float ShadowConstant;

    // Ambient occlusion.
    float3 CameraRight;
    uint OcclusionIndex;
    float3 CameraUp;
    uint OcclusionMode; // 0 off, 1 half resolution, 2 full resolution
    float2 OcclusionSize;
    float2 InverseOcclusionSize;
    float OcclusionRadius;
    float OcclusionIntensity;
    float OcclusionRadiusScale;
    float OcclusionRadiusLimit;
    uint OcclusionSlices;
    uint OcclusionSteps;
    uint2 OcclusionUnused;
    float4 OcclusionPattern[8]; // two points each

    // Reflection probes.
    uint ProbeArrayIndex;
    uint ProbeListIndex;
    uint ProbeCount;
    int ProbeGlobalSlot;
    float ProbeMaxMip;
    uint ProbeFirstEntry;
    uint2 ProbeUnused;

    float2 AllocatedSize;
    float2 AllocatedScale; // this frame's render size in the allocated targets
    float2 PreviousRenderSize;
    float2 PreviousScale;

    // Irradiance volumes.
    uint IrradianceCount;
    uint IrradianceFaceBuffer;
    uint2 IrradianceUnused;
    IrradianceVolume IrradianceVolumes[32];

    // Shadows of the frame's lights.
    uint LocalShadowAtlas;
    uint LocalShadowRecords;
    uint LocalShadowCount; // 0: none this frame
    uint LocalShadowSamples;
    float LocalShadowRadius;
    float LocalShadowTexel;
    uint2 LocalShadowUnused;
    uint4 LocalShadowMask;

    // Screen-space reflections.
    uint SsrMode; // 0 off, 1 half resolution, 2 full resolution
    uint SsrSteps;
    uint SsrPyramidLevels;
    uint SsrFlags;
    float2 SsrSize;
    float2 InverseSsrSize;
    float2 SsrAllocatedSize;
    float2 SsrHistorySize;
    float SsrMaxRoughness;
    float SsrThickness;
    float2 SsrValues;
};

static const uint kRayShadows = 1;
static const uint kRayReflections = 2;
static const uint kRayRefraction = 4;
static const uint kRaySoftShadows = 8;
static const uint kRayAmbientOcclusion = 16;
static const uint kRayGlobalIllumination = 32;
static const uint kRayGlossyReflections = 64;
static const uint kRayCaustics = 128;

static const uint kPostAutoExposure = 1;
static const uint kPostBloom = 2;
static const uint kPostColorGrading = 4;
static const uint kPostVignette = 8;
static const uint kPostFilmGrain = 16;
static const uint kPostHdr = 32;
static const uint kPostHdrOption = 64;
static const uint kPostHistoryInvalid = 128;
static const uint kPostTaa = 256;

// ---- Small tools ----

float Square(float x) { return x * x; }
float Luminance(float3 color) { return dot(color, float3(0.2126, 0.7152, 0.0722)); }

// The direction from the eye through a place of the picture (0..1, y downward), not normalised.
float3 ViewRay(float2 uv) {
    const float4 clip = float4(uv.x * 2 - 1, 1 - uv.y * 2, 0.5, 1);
    const float4 world = mul(clip, InverseViewProjection);
    return world.xyz / world.w - CameraPosition;
}

// A number 0..1 for a pixel that looks random beside its neighbours and changes from frame to frame.
float PixelNoise(float2 pixel, uint frame) {
    pixel += 5.588238 * float(frame & 63);
    return frac(52.9829189 * frac(0.06711056 * pixel.x + 0.00583715 * pixel.y));
}

#endif
