// Draws particles as sprites that face the camera, the farthest first.

#include "Lighting.hlsli"

static const uint kParticleBytes = 80;

// The two root constants of the pass lie where a draw has its world matrix.
uint ParticleBuffer() { return asuint(World[0][0]); }
uint NormalDepthSlot() { return asuint(World[1][0]); }

struct Sprite {
    float4 Position : SV_Position;
    float3 Color : COLOR0;
    float2 Opacity : COLOR1; // alpha, and how much of it covers what is behind
    float2 Uv : TEXCOORD0;
    nointerpolation uint4 Look : TEXCOORD1; // kind, texture, columns and rows, frames
    nointerpolation float2 Blend : TEXCOORD2; // of two frames; how steeply it fades towards surfaces behind it
};

// Two triangles: corner 0..5 of a sprite as -1 or 1 on each axis.
float2 Corner(uint vertex) {
    const uint corner = vertex < 3 ? vertex : (vertex == 3 ? 2 : (vertex == 4 ? 1 : 3));
    return float2(corner & 1 ? 1 : -1, corner & 2 ? 1 : -1);
}

// Smoke and rain take light from all sides, and scatter it.
float3 LampLight(float3 position) {
    float3 light = 0;
    for (uint i = 0; i < LightCount; ++i) {
        const PackedLight lamp = Lights[i];
        const float3 offset = lamp.Position - position;
        const float squared = dot(offset, offset);
        if (squared >= Square(lamp.Range)) continue;
        const float3 toLamp = offset * rsqrt(max(squared, 1e-4));
        light += lamp.Color * (0.25 * lamp.Intensity * min(1, squared) * LightFalloff(lamp, offset, toLamp));
    }
    return light;
}

Sprite VSMain(uint vertex : SV_VertexID) {
    const uint at = (vertex / 6) * kParticleBytes;
    const float2 corner = Corner(vertex % 6);
    const float4 a = LoadFloats4(ParticleBuffer(), at);      // position, size
    const float4 b = LoadFloats4(ParticleBuffer(), at + 16); // colour, alpha
    const float4 c = LoadFloats4(ParticleBuffer(), at + 32); // velocity, rotation
    const uint4 d = LoadWords4(ParticleBuffer(), at + 48);   // emission, stretch, random, kind and blend
    const uint4 e = LoadWords4(ParticleBuffer(), at + 64);   // texture, columns and rows, frames, frame blend

    // What glows a few metres before the eye would blind it: sparks become thin there, and flashes stay small.
    const float emission = asfloat(d.x), away = distance(a.xyz, CameraPosition);
    const float thinner = emission > 0 ? min(1, Square(away / 8)) : 1;
    const float largest = emission > 0 ? 0.025 * Square(away) * max(1, Square(away / 5)) : 1e9;

    // Along its velocity when it is stretched, else upright and turned.
    float3 right = CameraRight, up = CameraUp;
    const float3 stretch = c.xyz * asfloat(d.y);
    float width = min(a.w, largest), length = width;
    const float3 across = cross(normalize(a.xyz - CameraPosition), stretch);
    if (dot(across, across) > 1e-8) {
        right = normalize(across);
        up = normalize(stretch);
        width *= thinner;
        length = width + sqrt(dot(stretch, stretch));
    } else {
        const float s = sin(c.w), t = cos(c.w);
        right = CameraRight * t + CameraUp * s;
        up = CameraUp * t - CameraRight * s;
    }
    const float3 world = a.xyz + right * (corner.x * width * 0.5) + up * (corner.y * length * 0.5);

    Sprite sprite;
    sprite.Position = mul(float4(world, 1), ViewProjection);
    float3 light = AmbientLight(float3(0, 1, 0)) + SunColor * (SunStrength * 0.5) + emission;
    if (emission <= 0) light += LampLight(a.xyz);
    sprite.Color = b.rgb * light;
    const uint blend = d.w >> 16;
    // What passes right before the eye would cover half the picture.
    const float nearFade = saturate((away - 0.5) * 0.5);
    sprite.Opacity = float2(b.w * nearFade, blend == 1 ? 0 : 1); // additive sprites cover nothing
    sprite.Uv = float2(corner.x * 0.5 + 0.5, 0.5 - corner.y * 0.5);
    sprite.Look = uint4(d.w & 0xFFFF, e.x, e.y, e.z);
    // What shines lights up the surface that it touches: only what covers thins out there.
    sprite.Blend = float2(asfloat(e.w), blend == 1 ? 0 : 1 / clamp(a.w * 0.35, 0.01, 2));
    return sprite;
}

// A frame of a flipbook.
float4 SampleFrame(uint picture, float2 uv, uint grid, uint frame) {
    const float2 cells = float2(grid & 0xFFFF, grid >> 16);
    const float2 cell = float2(frame % (grid & 0xFFFF), frame / (grid & 0xFFFF));
    return Textures[picture].SampleLevel(LinearClamp, (cell + clamp(uv, 0.01, 0.99)) / cells, 0);
}

// How much a built-in sprite covers at a point of its square from -1 to 1.
float BuiltInSprite(uint kind, float2 p) {
    const float fade = saturate(1 - dot(p, p));
    if (kind == 0) return fade * fade; // glow
    if (kind == 1) {                   // smoke: a puff with an uneven edge
        const float2 bent = p + 0.14 * sin(p.yx * 5 + float2(1, 4));
        const float puff = saturate(1 - dot(bent, bent) * 1.15);
        return puff * sqrt(puff) * 0.9;
    }
    if (kind == 2) return saturate(fade * 3); // spark
    if (kind == 3) {                          // ring
        const float band = saturate(1 - abs(sqrt(dot(p, p)) - 0.84) * 6.5);
        return band * band;
    }
    if (kind == 4) { // star
        const float rays = saturate(1 - 9 * abs(p.x * p.y));
        return rays * rays * fade;
    }
    return saturate(fade * 1.7); // flake
}

float4 PSMain(Sprite input) : SV_Target0 {
    float4 color = float4(input.Color, 1);
    if (int(input.Look.y) >= 0) {
        float4 texel = SampleFrame(input.Look.y, input.Uv, input.Look.z, input.Look.w & 0xFFFF);
        if (input.Blend.x > 0)
            texel = lerp(texel, SampleFrame(input.Look.y, input.Uv, input.Look.z, input.Look.w >> 16), input.Blend.x);
        color *= texel;
    } else {
        color.a = BuiltInSprite(input.Look.x, input.Uv * 2 - 1);
    }
    // Where a cloud dips into the ground or a wall it thins out, or one would see the flat sprite cut off.
    float fade = 1;
    if (input.Blend.y > 0) {
        const float behind = Textures[NormalDepthSlot()].Load(int3(input.Position.xy, 0)).w;
        if (behind > 0) fade = saturate((behind - input.Position.w) * input.Blend.y);
    }
    const float alpha = color.a * input.Opacity.x * fade;
    return float4(color.rgb * alpha, alpha * input.Opacity.y);
}
