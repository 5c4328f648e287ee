/*
 * Compiles an HLSL pixel shader, runs it on the CPU over a whole frame and measures the time.
 * Textures, samplers, constants and one triangle's interpolation planes are built by hand before
 * timing starts. In each timed pass, worker threads take bands of rows from a shared counter,
 * shade blocks of 4 x 2 pixels and pack the six outputs into half-float targets. Workers share the
 * inputs for reading and write to separate rows, so they need no lock.
 */
#include "Platform/ShaderCompiler/ShaderCompiler.h"

#include <benchmark/benchmark.h>

#include <atomic>
#include <cstdio>
#include <immintrin.h>
#include <thread>

// Shades six half-float targets of 1280 x 720 pixels: a textured material, a shadow and four lights.

namespace Platform::Shaders {
namespace {

// ShadeMaterial mirrors these declarations by hand: Frame in the float array, the registers and
// spaces in the resource loop, and the PSIn fields after clip in the sixteen attribute planes. A
// change here needs the same change there.
constexpr const char* kMaterial = R"(
struct Light { float3 position; float range; float3 colour; float pad; };
cbuffer Frame : register(b0)
{
    float3 sunDirection; float time; float3 sunColour; uint lightCount; float3 ambient; float pad0;
    Light lights[4]; float4x4 shadowMatrix;
};
Texture2D<float4> textures[] : register(t0, space1);
Texture2D<float> shadowMap : register(t1);
SamplerState linearWrap : register(s0);
SamplerState pointClamp : register(s2);
struct PSIn
{
    float4 clip : SV_Position; float3 position : POSITION; float3 normal : NORMAL; float2 uv : TEXCOORD;
    float4 tangent : TANGENT; float3 previous : PREVPOSITION; nointerpolation uint material : MATERIAL;
};
struct PSOut
{
    float4 albedo : SV_Target0; float4 colour : SV_Target1; float4 specular : SV_Target2;
    float4 normalDepth : SV_Target3; float4 motion : SV_Target4; float4 light : SV_Target5;
};
float Shadow(float3 p)
{
    float4 s = mul(float4(p, 1), shadowMatrix);
    float lit = 0;
    [unroll] for (int i = 0; i < 4; i++)
        lit += shadowMap.SampleLevel(pointClamp, s.xy + float2(i & 1, i >> 1) * (1.0 / 2048), 0) < s.z ? 1.0 : 0.0;
    return lit * 0.25;
}
PSOut Main(PSIn input)
{
    float4 albedo = textures[input.material].Sample(linearWrap, input.uv);
    if (albedo.a < 0.001) discard;
    float3 n = textures[input.material + 1].Sample(linearWrap, input.uv).xyz * 2 - 1;
    float3 N = normalize(input.normal), T = normalize(input.tangent.xyz), B = cross(N, T) * input.tangent.w;
    n = normalize(T * n.x + B * n.y + N * n.z);
    float3 V = normalize(-input.position);
    float3 light = ambient;
    float facing = saturate(dot(n, sunDirection));
    float specular = 0;
    if (facing > 0)
    {
        float shadow = Shadow(input.position);
        light += sunColour * (facing * shadow);
        specular = pow(saturate(dot(n, normalize(V + sunDirection))), 64) * shadow;
    }
    for (uint i = 0; i < lightCount; i++)
    {
        float3 d = lights[i].position - input.position;
        float d2 = dot(d, d);
        float fade = saturate(1 - d2 / (lights[i].range * lights[i].range));
        if (fade <= 0) continue;
        light += lights[i].colour * (fade * fade * saturate(dot(n, d * rsqrt(d2))));
    }
    PSOut o;
    o.albedo = albedo; o.colour = float4(albedo.rgb * light, 1); o.specular = float4(specular.xxx, 1);
    o.normalDepth = float4(n, input.clip.z); o.motion = float4(input.position - input.previous, 0);
    o.light = float4(light, 1);
    return o;
}
)";

// View points at Level and Level at Texels, so a copied or moved Texture would still refer to the
// old object's Level. Texels take four bytes, so a row of 1024 is 4096 bytes.
struct Texture {
    std::vector<std::uint32_t> Texels;
    TextureLevel Level;
    ResourceView View;

    void Create(std::uint32_t size, std::uint16_t format) {
        Texels.resize(std::size_t(size) * size);
        Level = {reinterpret_cast<std::byte*>(Texels.data()), size, size, 1, size * 4, std::uint64_t(size) * size * 4};
        View.Levels = &Level;
        View.Kind = ViewKind::Texture2D;
        View.LevelCount = 1;
        View.Format = format;
    }
};

/// The four components of 4 x 2 pixels as halves, in two rows.
void StoreHalves(std::uint64_t* row, std::size_t pitch, const Float8 colour[4]) {
    // Each vector holds one component of eight pixels, lanes 0 to 3 for the upper row and 4 to 7
    // for the lower. Interleaving by 16 bits gives r0 g0 r1 g1 and b0 a0 b1 a1; interleaving those
    // by 32 bits gives r0 g0 b0 a0 r1 g1 b1 a1, two whole pixels per store. The pitch counts
    // pixels, not bytes.
    __m128i half[4];
    for (int i = 0; i < 4; ++i) half[i] = _mm256_cvtps_ph(reinterpret_cast<const __m256&>(colour[i]), 0);
    const __m128i redGreen[] = {_mm_unpacklo_epi16(half[0], half[1]), _mm_unpackhi_epi16(half[0], half[1])};
    const __m128i blueAlpha[] = {_mm_unpacklo_epi16(half[2], half[3]), _mm_unpackhi_epi16(half[2], half[3])};
    for (int y = 0; y < 2; ++y) {
        auto* target = reinterpret_cast<__m128i*>(row + std::size_t(y) * pitch);
        _mm_storeu_si128(target, _mm_unpacklo_epi32(redGreen[y], blueAlpha[y]));
        _mm_storeu_si128(target + 1, _mm_unpackhi_epi32(redGreen[y], blueAlpha[y]));
    }
}

void ShadeMaterial(benchmark::State& state) {
    constexpr int kWidth = 1280, kHeight = 720;
    CompileRequest request;
    request.File = "Material.hlsl";
    request.Text = kMaterial;
    request.EntryPoint = "Main";
    request.Target = "ps_5_1";
    const CompileResult compiled = Compile(request);
    const std::shared_ptr<const Program> program = Load(compiled.Bytecode);
    if (!program) {
        state.SkipWithError(compiled.Messages.c_str());
        return;
    }

    Texture textures[3];
    textures[0].Create(1024, 28);
    textures[1].Create(1024, 28);
    textures[2].Create(2048, 41);
    for (std::uint32_t i = 0; i < 1u << 20; ++i) {
        // The product wraps at 32 bits and gives neighbouring texels unlike colours. Setting the
        // top byte makes alpha 1, so no pixel leaves early through the shader's discard.
        textures[0].Texels[i] = i * 2654435761u | 0xFF000000u;
        textures[1].Texels[i] = 0xFFFF8080u ^ (i & 15);
    }
    std::ranges::fill(textures[2].Texels, 0x3F000000u);
    const ResourceView material[] = {textures[0].View, textures[1].View};
    SamplerState wrap, point;
    wrap.U = wrap.V = wrap.W = Address::Wrap;
    point.Minify = point.Magnify = point.Mip = Filter::Point;
    // Sixty floats fill the fifteen 16-byte registers of Frame: three before the lights, two for
    // each light and four for the matrix. The shader reads lightCount as an integer, so 4 is
    // stored by its bits, not as 4.0f.
    alignas(16) const float constants[] = {.41f, .5f,  .64f, 0, 1.6f, 1.5f, 1.3f, std::bit_cast<float>(4),
                                           .1f,  .1f,  .12f, 0, 0,    3,    5,    20,
                                           1,    .5f,  .2f,  0, 4,    3,    5,    20,
                                           1,    .5f,  .2f,  0, 0,    3,    15,   20,
                                           .2f,  .5f,  1,    0, -4,   3,    5,    20,
                                           1,    .5f,  .2f,  0, .05f, 0,    0,    0,
                                           0,    .05f, 0,    0, 0,    0,    .01f, 0,
                                           .5f,  .5f,  .4f,  1};
    std::vector<ResourceRange> ranges;
    // One range is pushed for each resource, so the list follows the order of program->Resources.
    // Of the textures, space 1 is the material array, with colour at 0 and normals at 1, and the
    // rest is the shadow map.
    for (const ShaderResource& resource : program->Resources) {
        if (resource.Kind == ResourceKind::ConstantBuffer)
            ranges.push_back({constants, 1});
        else if (resource.Kind == ResourceKind::Sampler)
            ranges.push_back({resource.Register == 0 ? &wrap : &point, 1});
        else if (resource.Space == 1)
            ranges.push_back({material, 2});
        else
            ranges.push_back({&textures[2].View, 1});
    }
    const ShaderContext context{ranges.data()};

    // Position, normal, texture coordinate, tangent, previous position, material: by component at the three corners.
    const float corners[16][3] = {{0, 1, 2}, {0, .5f, 0}, {3, 5, 9}, {0, .1f, 0}, {1, 1, 1}, {0, 0, .1f},
                                  {0, 3, 1}, {0, 1, 4},   {1, 1, 1}, {0, 0, 0},   {0, 0, 0}, {1, 1, 1},
                                  {0, 1, 2}, {0, .5f, 0}, {3, 5, 9}, {0, 0, 0}};
    AttributePlane planes[16];
    // A plane keeps the value at the first corner and the differences to the other two: 3, 5, 9
    // becomes 3, 2, 6. Equal corners, as for the material index, give a constant.
    for (int i = 0; i < 16; ++i)
        planes[i] = {corners[i][0], corners[i][1] - corners[i][0], corners[i][2] - corners[i][0]};

    std::vector<std::uint64_t> targets[6];
    for (auto& target : targets) target.resize(kWidth * kHeight);
    const auto shadeRows = [&](int from, int to) {
        PixelInput input;
        input.Attributes = planes;
        PixelOutput output;
        for (int y = from; y < to; y += 2)
            for (int x = 0; x < kWidth; x += 4) {
                const Float8 b0 = (Float8{0, 1, 2, 3, 0, 1, 2, 3} + (float(x) + .5f)) * (1.0f / kWidth);
                const Float8 b1 = (Float8{0, 0, 0, 0, 1, 1, 1, 1} + (float(y) + .5f)) * (1.0f / kHeight);
                const Float8 b2 = 1.0f - b0 * .5f - b1 * .5f;
                // The factors .1, .2 and .3 act as 1/w at the corners, and w turns the weights
                // into perspective-correct ones. With b0 and b1 near 0, b2 is near 1, w near 3.33
                // and Barycentric2 near 3.33 * .3 = 1. b0 and b1 stay below 1, so the sum stays
                // above 0.
                const Float8 w = 1.0f / (b0 * .1f + b1 * .2f + b2 * .3f);
                input.X = x;
                input.Y = y;
                input.Barycentric1 = b1 * w * .2f;
                input.Barycentric2 = b2 * w * .3f;
                input.W = w;
                input.Depth = b0;
                program->Pixel(context, input, output);
                const std::size_t place = std::size_t(y) * kWidth + std::size_t(x);
                for (int i = 0; i < 6; ++i) StoreHalves(&targets[i][place], kWidth, output.Colour[i]);
            }
    };

    const int threads = int(state.range(0));
    for (auto _ : state) {
        // The workers are declared after the counter, so they are joined before it is destroyed.
        // Starting and joining them is part of the measured time.
        std::atomic<int> next{0};
        std::vector<std::jthread> workers;
        for (int i = 0; i < threads; ++i)
            workers.emplace_back([&] {
                // Tickets 0 to 89 start at rows 0 to 712; ticket 90 gives 720 and ends the loop.
                // The atomic increment keeps two workers from getting the same band.
                for (int band; (band = next++ * 8) < kHeight;) shadeRows(band, band + 8);
            });
    }
    state.SetItemsProcessed(state.iterations() * kWidth * kHeight);
}
// The shading runs on worker threads, so CPU time is taken from the whole process and the rates
// rest on wall time.
BENCHMARK(ShadeMaterial)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

} // namespace
} // namespace Platform::Shaders
