#ifndef SCENE_HLSLI
#define SCENE_HLSLI

// The scene's tables, for every shader on the main root signature.

#include "Frame.hlsli"

// One draw's constants.
cbuffer Draw : register(b1) {
    float4x4 World;
    float4 PreviousWorld[3]; // columns: last frame's x, y and z
    uint ItemIndex;
    uint FadeLevel; // 0 solid; 1..63 of 64 pixels while it appears, plus 64 while it disappears
    uint DrawValue; // what a pass makes of it: a cascade, a face record
    uint DrawUnused;
};

// An item's surface; 112 bytes each, and behind the last one the items' light lists.
struct Surface {
    float4 Color;
    float HasMaterial;
    float Metallic;
    float NormalScale;
    float AlphaCutoff;
    float Roughness;
    float EmissiveStrength;
    float Reflectivity; // of a material: how much light passes through it
    float Ior;
    float3 Emissive; // without a material: x is 1 for metre lines, z half their width
    float Occlusion;
    int VertexBuffer;
    int IndexBuffer;
    int2 Textures0; // base colour, metallic and roughness
    int3 Textures1; // normal, occlusion, emissive
    uint Transform; // byte offset of the item's axes in the same buffer
    uint Flags;
    uint FirstLight; // byte offset in the same buffer
    uint LightListLength;
    float Shelter;
};

ByteAddressBuffer Items : register(t0);

// Every texture and mesh buffer of the scene: the same table, read as different kinds.
Texture2D<float4> Textures[] : register(t0, space1);
Buffer<uint4> Buffers[] : register(t0, space2); // raw buffers: read them with the functions below
Texture3D<float4> Volumes[] : register(t0, space4);
TextureCubeArray<float4> CubeArrays[] : register(t0, space5);

SamplerState SurfaceSampler : register(s0);
SamplerComparisonState ShadowSampler : register(s3);
SamplerState LinearClamp : register(s4);
SamplerState TileSampler : register(s5); // a single tap

// Words of a raw buffer of the table. A pair may not straddle 16 bytes, four words begin there.
uint4 LoadWords4(uint buffer, uint byte) { return Buffers[buffer].Load(int(byte >> 4)); }
uint2 LoadWords2(uint buffer, uint byte) {
    const uint4 words = LoadWords4(buffer, byte);
    return byte & 8 ? words.zw : words.xy;
}
uint LoadWord(uint buffer, uint byte) {
    const uint2 words = LoadWords2(buffer, byte);
    return byte & 4 ? words.y : words.x;
}
float4 LoadFloats4(uint buffer, uint byte) { return asfloat(LoadWords4(buffer, byte)); }

static const uint kSurfaceStride = 112;
static const uint kSurfaceHasMaterial = 1;
static const uint kSurfaceBlended = 2;
static const uint kSurfaceGround = 4;

Surface LoadSurface(uint item) {
    const uint at = item * kSurfaceStride;
    Surface s;
    s.Color = asfloat(Items.Load4(at));
    const float4 a = asfloat(Items.Load4(at + 16));
    s.HasMaterial = a.x;
    s.Metallic = a.y;
    s.NormalScale = a.z;
    s.AlphaCutoff = a.w;
    const float4 b = asfloat(Items.Load4(at + 32));
    s.Roughness = b.x;
    s.EmissiveStrength = b.y;
    s.Reflectivity = b.z;
    s.Ior = b.w;
    const float4 c = asfloat(Items.Load4(at + 48));
    s.Emissive = c.xyz;
    s.Occlusion = c.w;
    const int4 d = asint(Items.Load4(at + 64));
    s.VertexBuffer = d.x;
    s.IndexBuffer = d.y;
    s.Textures0 = d.zw;
    const uint4 e = Items.Load4(at + 80);
    s.Textures1 = asint(e.xyz);
    s.Transform = e.w;
    const uint4 f = Items.Load4(at + 96);
    s.Flags = f.x;
    s.FirstLight = f.y;
    s.LightListLength = f.z;
    s.Shelter = asfloat(f.w);
    return s;
}

// Behind closed walls neither sun nor rain reaches a surface, only a little of the light around.
static const float kShelteredLight = 0.35;
bool IsSheltered(Surface surface) { return surface.Shelter >= 1; }

float4 BaseColor(Surface surface, float2 uv) {
    float4 color = surface.Color;
    if (surface.Textures0.x >= 0) color *= Textures[surface.Textures0.x].SampleBias(SurfaceSampler, uv, MipBias);
    return color;
}

// A normal under a transform that may stretch or mirror.
float3 TransformNormal(float3 normal, float3 x, float3 y, float3 z) {
    const float3 yz = cross(y, z);
    const float side = dot(x, yz) < 0 ? -1 : 1;
    return (normal.x * yz + normal.y * cross(z, x) + normal.z * cross(x, y)) * side;
}

// 0..63, spread evenly over each 8 x 8 pixels.
uint DitherThreshold(uint2 pixel) {
    const uint x = pixel.x, y = pixel.x ^ pixel.y;
    return (y & 1) << 5 | (x & 1) << 4 | (y & 2) << 2 | (x & 2) << 1 | (y & 4) >> 1 | (x & 4) >> 2;
}

// Whether a pixel of a level of detail that is being exchanged belongs to the other one.
bool IsFadedOut(float2 pixel) {
    const uint threshold = DitherThreshold(uint2(pixel));
    return FadeLevel >= 64 ? threshold < FadeLevel - 64 : threshold >= FadeLevel;
}

#endif
