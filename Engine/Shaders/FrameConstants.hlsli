// The record that every shader of a frame reads. The renderer's C++ includes this file as well, so both sides have the
// same names at the same places. No member may straddle 16 bytes; arrays are of float4, uint4 or whole records.
// FRAME_CONSTANTS stands for what opens the record in each language.

struct PackedLight {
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

struct IrradianceVolumeGpu {
    float3 Origin;
    int TextureIndex;
    float3 CellSize;
    float Parameter;
    float3 Counts;
    float EdgeWidth;
};

FRAME_CONSTANTS {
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
    PackedLight Lights[128];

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
    float ShadowBlendBand; // share of a cascade over which the next one takes over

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
    float Snow; // how much lies on the ground
    uint IrradianceUnused;
    IrradianceVolumeGpu IrradianceVolumes[32];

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

    // What the sky sends down and the ground sends back, and the colours of the sky: the same for every pixel.
    float3 LightFromAbove; // on what faces up, without the sun
    float ClosedSky;       // how much of the sky is closed by clouds
    float3 LightFromBelow;
    float SunStrength; // what the clouds leave of the sun or the moon, and so of the shadows
    float3 SkyTop;
    float SunSide; // the horizon glows towards the sun or, by moonlight, away from the moon
    float3 SkyRim; // the horizon where it doesn't glow
    float SunDiscEdge; // cosine of the disc's radius
    float3 SkyGlowingRim;
    float BackdropLight; // how much is seen of what lies beyond a distance
    float3 SkyGlow; // around the sun
    float BackdropDistance;
};

// Bits of RayTracingFlags.
static const uint kRayShadows = 1;
static const uint kRayReflections = 2;
static const uint kRayRefraction = 4;
static const uint kRaySoftShadows = 8;
static const uint kRayAmbientOcclusion = 16;
static const uint kRayGlobalIllumination = 32;
static const uint kRayGlossyReflections = 64;
static const uint kRayCaustics = 128;

// Bits of PostFlags.
static const uint kPostAutoExposure = 1;
static const uint kPostBloom = 2;
static const uint kPostColorGrading = 4;
static const uint kPostVignette = 8;
static const uint kPostFilmGrain = 16;
static const uint kPostHdr = 32;
static const uint kPostHdrLinear = 64;
static const uint kPostHistoryInvalid = 128;
static const uint kPostTaa = 256;
