/*
 * Checks texture sampling, loading, storing, gathering and comparing in two ways. Some tests
 * recompute the colours with a slow reference in doubles, or spell out the expected values. The
 * others let a shader read the same place twice, once by a route that may have a shortcut and once
 * by a more general one, and ask for nearly equal results. The textures live in plain vectors,
 * views and levels point into them, and the shaders get those views through TestShader. Fixed
 * seeds keep the random contents and places the same in each run.
 */
#include "ShaderFixture.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <random>

namespace Platform::Shaders {
namespace {

/// A texture of R32G32B32A32_FLOAT texels with random contents, its levels one after the other.
struct RandomTexture {
    std::vector<float> Texels;
    std::vector<TextureLevel> Levels;
    // Points to Levels, whose entries point into Texels, so a copy of this struct would still
    // refer to the vectors of the original.
    ResourceView View;

    // Works in two passes: the first lays out the levels and adds up their size, the second sets
    // their pointers. They can't be set sooner, because Texels gets its memory only in between.
    RandomTexture(ViewKind kind, std::uint32_t width, std::uint32_t height, std::uint32_t depth, std::uint32_t slices,
                  std::uint32_t levels) {
        std::size_t size = 0;
        std::vector<std::size_t> places;
        for (std::uint32_t i = 0; i < levels; ++i) {
            TextureLevel level;
            level.Width = std::max(width >> i, 1u);
            level.Height = std::max(height >> i, 1u);
            level.Depth = std::max(depth >> i, 1u);
            // Each row has 64 spare bytes, room for four texels, so code that steps by the width
            // instead of the pitch reads wrong values.
            level.RowPitch = level.Width * 16 + 64;
            level.SlicePitch = std::uint64_t(level.RowPitch) * level.Height;
            places.push_back(size);
            // Counted in floats, hence the division by 4. Array slices, cube faces and the layers
            // of a volume all lie one SlicePitch apart. For 16 by 11 texels in 3 slices the row
            // takes 320 bytes, the slice 3520, and the level 880 * 3 = 2640 floats.
            size += level.SlicePitch / 4 * std::max(level.Depth, slices);
            Levels.push_back(level);
        }
        Texels.resize(size);
        std::mt19937 random(5);
        for (float& texel : Texels) texel = float(random() % 1000) / 1000;
        for (std::uint32_t i = 0; i < levels; ++i) Levels[i].Data = reinterpret_cast<std::byte*>(&Texels[places[i]]);
        View.Kind = kind;
        View.Format = 2;
        View.Levels = Levels.data();
        View.LevelCount = std::uint8_t(levels);
        View.SliceCount = slices;
    }

    // Here z is a layer, a slice or a face alike. Nothing is checked, so the place must already
    // lie within the level.
    float At(int level, int x, int y, int z, int component) const {
        const TextureLevel& mip = Levels[level];
        return reinterpret_cast<const float*>(mip.Data + z * mip.SlicePitch + y * mip.RowPitch + x * 16)[component];
    }
};

// The slow reference: one place, in doubles, by the book.
int Wrapped(int texel, int size, Address mode) {
    // Turns any texel number into one from 0 to size - 1, or into -1 where the border colour is
    // meant.
    switch (mode) {
    case Address::Wrap:
        // The remainder keeps the sign of the texel in C++, so the size is added and the remainder
        // taken again: for 16 texels -1 becomes 15.
        return ((texel % size) + size) % size;
    case Address::Mirror: {
        // One period runs forth and back and is twice the size. With 5 texels, 5 turns into 4, and
        // -1 becomes 9 and then 0, so the texel at an edge appears twice.
        const int turn = ((texel % (2 * size)) + 2 * size) % (2 * size);
        return turn < size ? turn : 2 * size - 1 - turn;
    }
    case Address::MirrorOnce:
        // Mirrors about zero only, so -1 gives 0 and -2 gives 1; whatever is still too far out
        // stays at the last texel.
        return std::min(texel < 0 ? -1 - texel : texel, size - 1);
    case Address::Border:
        return texel < 0 || texel >= size ? -1 : texel;
    default:
        return std::clamp(texel, 0, size - 1);
    }
}

// Adds up the eight corners of a cube of texels, each with the product of its weights along the
// axes. The bits of corner say on which side it lies for each axis. Axes without filtering give
// their second side no weight, so point sampling is left with one corner and a flat image with
// four.
double ReadSlowly(const RandomTexture& texture, const SamplerState& sampler, int level, std::array<double, 3> place,
                  int slice, int component, Filter filter) {
    const TextureLevel& mip = texture.Levels[level];
    const int size[3] = {int(mip.Width), int(mip.Height), int(mip.Depth)};
    const Address modes[3] = {sampler.U, sampler.V, sampler.W};
    const int count = texture.View.Kind == ViewKind::Texture3D ? 3 : 2;
    double sum = 0;
    for (int corner = 0; corner < 8; ++corner) {
        double weight = 1;
        // In a flat texture the third number isn't wrapped and stays the slice.
        int texel[3] = {0, 0, slice};
        bool border = false;
        for (int i = 0; i < 3; ++i) {
            const int side = corner >> i & 1;
            if (i >= count || filter == Filter::Point) {
                weight *= side ? 0 : 1;
                if (i < count) texel[i] = Wrapped(int(std::floor(place[i] * size[i])), size[i], modes[i]);
            } else {
                // Texel centres lie at halves, hence the 0.5. At 3.25 / 8 of 8 texels x is 2.75,
                // so texel 2 gets a quarter and texel 3 the rest.
                const double x = place[i] * size[i] - 0.5, whole = std::floor(x);
                weight *= side ? x - whole : 1 - (x - whole);
                texel[i] = Wrapped(int(whole) + side, size[i], modes[i]);
            }
            // One axis outside is enough to make the whole corner border.
            border |= texel[i] < 0;
        }
        // The border is tested before the texel is read, as -1 is no valid index.
        if (weight > 0)
            sum += weight *
                   (border ? sampler.Border[component] : texture.At(level, texel[0], texel[1], texel[2], component));
    }
    return sum;
}

TEST(ShaderTextureTest, SamplesLikeTheSlowReference) {
    TestShader flat("cs_5_1", R"(
        Texture2DArray<float4> image : register(t0); SamplerState state : register(s0);
        StructuredBuffer<float4> places : register(t1); RWStructuredBuffer<float4> results : register(u0);
        [numthreads(64, 1, 1)] void Main(uint id : SV_GroupIndex)
        { results[id] = image.SampleLevel(state, places[id].xyz, places[id].w); })");
    TestShader solid("cs_5_1", R"(
        Texture3D image : register(t0); SamplerState state : register(s0);
        StructuredBuffer<float4> places : register(t1); RWStructuredBuffer<float4> results : register(u0);
        [numthreads(64, 1, 1)] void Main(uint id : SV_GroupIndex)
        { results[id] = image.SampleLevel(state, places[id].xyz, places[id].w); })");
    // The odd sizes matter: 11 and 5 don't halve evenly, so the levels have heights such as 11, 5,
    // 2 and 1, which the reference and the shader must round alike.
    const RandomTexture array(ViewKind::Texture2D, 16, 11, 1, 3, 4), volume(ViewKind::Texture3D, 8, 5, 6, 1, 3);

    for (Address mode : {Address::Wrap, Address::Mirror, Address::Clamp, Address::Border, Address::MirrorOnce})
        for (Filter filter : {Filter::Point, Filter::Linear})
            for (const bool is3D : {false, true}) {
                const RandomTexture& texture = is3D ? volume : array;
                TestShader& shader = is3D ? solid : flat;
                SamplerState sampler;
                sampler.U = sampler.V = sampler.W = mode;
                sampler.Minify = sampler.Magnify = sampler.Mip = filter;
                // Only component 1 is compared below, so only its border needs a value that stands
                // out.
                sampler.Border[1] = 0.5f;
                std::vector<std::array<float, 4>> places(64), results(64);
                // Seeded anew in each round, so the modes and filters are tried at the same
                // places.
                std::mt19937 random(9);
                const auto next = [&](float from, float to) {
                    return from + (to - from) * float(random() % 4096 + 0.37f) / 4096;
                };
                // The places reach more than a whole texture beyond either edge. The level runs
                // from below 0 to beyond the last one, and the slice may be 3 although the last is
                // 2.
                for (auto& place : places)
                    place = {next(-1.6f, 2.5f), next(-1.6f, 2.5f), is3D ? next(-1.5f, 2.5f) : float(random() % 4),
                             next(-1, 4)};
                shader.Bind(ResourceKind::ShaderResource, 0, &texture.View);
                shader.Bind(ResourceKind::Sampler, 0, &sampler);
                shader.BindBuffer(ResourceKind::ShaderResource, 1, places);
                shader.BindBuffer(ResourceKind::UnorderedAccess, 0, results);
                shader.Dispatch();

                for (std::size_t i = 0; i < places.size(); ++i) {
                    const auto& p = places[i];
                    const int last = int(texture.Levels.size()) - 1;
                    const double level = std::clamp<double>(p[3], 0, last);
                    // Point filtering takes the nearest level and linear the one below: 1.6 means
                    // level 2 for the first, but a blend of the levels 1 and 2 for the second.
                    const int lower = filter == Filter::Point ? int(level + 0.5) : int(level);
                    // Slices beyond the end are clamped: the random 3 reads slice 2.
                    const int slice = is3D ? 0 : std::min(int(p[2]), 2);
                    const auto read = [&](int at) {
                        return ReadSlowly(texture, sampler, at, {p[0], p[1], p[2]}, slice, 1, filter);
                    };
                    double expected = read(lower);
                    // At the last level nothing follows to blend with. In between, 1.6 takes the
                    // difference to level 2 times 0.6.
                    if (filter == Filter::Linear && lower < last)
                        expected += (read(lower + 1) - expected) * (level - lower);
                    ASSERT_NEAR(results[i][1], expected, 2e-4)
                        << "at " << p[0] << ", " << p[1] << ", " << p[2] << " level " << p[3] << ", mode " << int(mode)
                        << ", filter " << int(filter) << (is3D ? " (3D)" : "");
                }
            }
}

// The common cases have ways of their own, which must agree with the general one.
TEST(ShaderTextureTest, QuickWaysGiveTheSameColours) {
    // The first 256 results come from the plain image, the next 256 from an array view of the same
    // texels, so place i is compared between i and i + 256.
    TestShader shader("cs_5_1", R"(
        Texture2D<float4> image : register(t0); Texture2DArray<float4> slow : register(t2); SamplerState state : register(s0);
        StructuredBuffer<float2> places : register(t1); RWStructuredBuffer<float4> results : register(u0);
        [numthreads(256, 1, 1)] void Main(uint id : SV_GroupIndex)
        {
            results[id] = image.SampleLevel(state, places[id], 0);
            results[id + 256] = slow.SampleLevel(state, float3(places[id], 0), 0);
        })");
    std::mt19937 random(3);
    for (const std::uint16_t format : {10, 28, 29, 41, 61}) {
        const std::uint32_t bytes = format == 10 ? 8 : format == 61 ? 1 : 4;
        // The buffer is made of 16-bit halves, whatever the size of a texel: 32 * 16 texels of 8
        // bytes need 2048 of them.
        std::vector<std::uint16_t> texels(32 * 16 * bytes / 2);
        for (std::size_t i = 0; i < texels.size(); ++i) {
            texels[i] = std::uint16_t(random());
            // Free bits could form infinities or values that are no number, which can't be
            // compared. Fixing the upper bits prevents that for this format.
            if (format == 10) texels[i] = std::uint16_t(0x3800 | (texels[i] & 0x3FF)); // 0.5 to 1
            // Every second half is the upper one of a 32-bit float. 0x3F00 with seven free bits
            // keeps the value from 0.5 to just below 1.
            if (format == 41 && i % 2) texels[i] = std::uint16_t(0x3F00 | (texels[i] & 0x7F));
        }
        TextureLevel level{reinterpret_cast<std::byte*>(texels.data()), 32, 16, 1, 32 * bytes, 32 * 16 * bytes};
        ResourceView view;
        view.Kind = ViewKind::Texture2D;
        view.Levels = &level;
        view.LevelCount = 1;
        view.Format = format;
        ResourceView arrayView = view;
        arrayView.Swizzle[3] = 3;
        std::vector<std::array<float, 2>> places(256);
        // The places run from -1 to nearly 2, so both address modes have to act.
        for (auto& place : places)
            for (float& x : place) x = float(random() % 3000) / 1000 - 1;
        // A coordinate that is no number and an infinite one, in the same block of eight as
        // ordinary places.
        places[5] = {std::numeric_limits<float>::quiet_NaN(), std::numeric_limits<float>::infinity()};
        for (const Address mode : {Address::Wrap, Address::Clamp})
            for (const Filter filter : {Filter::Point, Filter::Linear}) {
                SamplerState sampler;
                sampler.U = sampler.V = mode;
                sampler.Minify = sampler.Magnify = filter;
                std::vector<std::array<float, 4>> results(512);
                shader.Bind(ResourceKind::ShaderResource, 0, &view);
                shader.Bind(ResourceKind::ShaderResource, 2, &arrayView);
                shader.Bind(ResourceKind::Sampler, 0, &sampler);
                shader.BindBuffer(ResourceKind::ShaderResource, 1, places);
                shader.BindBuffer(ResourceKind::UnorderedAccess, 0, results);
                shader.Dispatch();
                // The first eight results, place 5 among them, are computed but not compared.
                // Format 29 is given far more tolerance than the others.
                for (int i = 8; i < 256; ++i)
                    for (int j = 0; j < 4; ++j)
                        ASSERT_NEAR(results[i][j], results[i + 256][j], format == 29 ? 0.05 : 3e-4)
                            << "format " << format << ", component " << j << " at " << places[i][0] << ", "
                            << places[i][1];
            }
    }
}

TEST(ShaderTextureTest, TwoBlocksOfPixelsSeeWhatEachSeesAlone) {
    // Each of the four targets chooses its level differently: from the derivatives of uv, with a
    // bias, with derivatives given by hand and stretched three times in x, and with a bias that is
    // the root of a negative number.
    TestShader shader("ps_5_1", R"(
        Texture2D<float4> image : register(t0); SamplerState state : register(s0);
        struct Colours { float4 plain : SV_Target0; float4 biased : SV_Target1; float4 stretched : SV_Target2; float4 lost : SV_Target3; };
        Colours Main(float4 place : SV_Position, float2 uv : TEXCOORD)
        {
            Colours o; o.plain = image.Sample(state, uv); o.biased = image.SampleBias(state, uv, 0.7);
            o.stretched = image.SampleGrad(state, uv, ddx(uv) * 3, ddy(uv));
            o.lost = image.SampleBias(state, uv, sqrt(uv.x - 1e6)); return o; // by what is no number
        })");
    // Without an entry for pairs there is nothing to compare.
    if (!shader.Code->PixelPair) return;
    // Waves that go on over the edges.
    std::vector<std::uint32_t> texels;
    // The levels below take pointers into this vector while it still grows, so it must never move.
    // The four levels need 512 + 128 + 32 + 8 = 680 texels, and the space reserved is 1024.
    texels.reserve(2 * 32 * 16);
    std::vector<TextureLevel> levels;
    for (int i = 0; i < 4; ++i) {
        const int width = 32 >> i, height = std::max(16 >> i, 1);
        // The pointer is taken before the texels of its level are added, so it marks where they
        // will begin.
        levels.push_back({reinterpret_cast<std::byte*>(texels.data() + texels.size()), std::uint32_t(width),
                          std::uint32_t(height), 1, std::uint32_t(width * 4), 0});
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                // The angle goes once around over the width or height, so the last texel leads
                // smoothly back to the first when the address wraps.
                const float u = (float(x) + 0.5f) / float(width) * 6.2831853f,
                            v = (float(y) + 0.5f) / float(height) * 6.2831853f;
                // The result stays between 28 and 228, so each wave fits into its byte and can't
                // spill over into the next.
                const auto wave = [](float angle) { return std::uint32_t(128 + 100 * std::sin(angle)); };
                texels.push_back(wave(u) | wave(v) << 8 | wave(u + v) << 16 | wave(u - v) << 24);
            }
    }
    ResourceView view;
    view.Kind = ViewKind::Texture2D;
    view.Levels = levels.data();
    view.LevelCount = 4;
    shader.Bind(ResourceKind::ShaderResource, 0, &view);
    std::mt19937 random(9);
    for (int i = 0; i < 400; ++i) {
        // The bits of i choose the format, both address modes, the filter between levels and the
        // anisotropy. All combinations therefore come round every 32 turns, with new random planes
        // each time. The view is already bound, and changing it here is enough because only its
        // address was kept.
        view.Format = i & 1 ? 28 : 29;
        SamplerState sampler;
        sampler.U = i & 2 ? Address::Wrap : Address::Clamp;
        sampler.V = i & 4 ? Address::Wrap : Address::Clamp;
        sampler.Mip = i & 8 ? Filter::Linear : Filter::Point;
        // Alone, a block that an edge parts is filtered another way, which stretches samples differently.
        sampler.MaxAnisotropy = i & 16 && sampler.U == Address::Clamp ? 8 : 1;
        shader.Bind(ResourceKind::Sampler, 0, &sampler);
        // From magnified to the last levels.
        const float step = 0.004f * float(1 << random() % 8);
        const auto number = [&] { return float(random() % 1000) / 500 - 1; };
        // Here u grows by step per pixel to the right and v by step per pixel downwards. The
        // random slope makes v lean as well.
        const AttributePlane uv[] = {{number(), step, step * number()}, {number(), 0, step}};
        PixelInput blocks[2];
        for (int block = 0; block < 2; ++block) {
            blocks[block].Attributes = uv;
            // The second block starts four pixels further right, so the two lie side by side and
            // share one surface.
            blocks[block].Barycentric1 = Float8{0, 1, 2, 3, 0, 1, 2, 3} + float(block * 4);
            blocks[block].Barycentric2 = Float8{0, 0, 0, 0, 1, 1, 1, 1};
        }
        PixelOutput together[2], alone;
        // Both blocks run at once here, and below each runs again alone from the very same input.
        // Any value taken from the wrong block shows up as a difference.
        shader.Code->PixelPair(shader.Context(), blocks, together);
        for (int block = 0; block < 2; ++block) {
            shader.Code->Pixel(shader.Context(), blocks[block], alone);
            for (int target = 0; target < 4; ++target)
                for (int component = 0; component < 4; ++component)
                    for (int lane = 0; lane < 8; ++lane)
                        ASSERT_NEAR(together[block].Colour[target][component][lane],
                                    alone.Colour[target][component][lane], 0.03)
                            << "case " << i << ", target " << target << ", component " << component << ", lane "
                            << lane;
        }
    }
}

TEST(ShaderTextureTest, VolumesOfHalvesAreFilteredAsAnyOther) {
    // Both halves of the results come from one image at the same place and differ only in the
    // sampler: i is the quick one, i + 64 the slow one.
    TestShader shader("cs_5_1", R"(
        Texture3D<float4> image : register(t0); SamplerState quick : register(s0); SamplerState slow : register(s1);
        StructuredBuffer<float3> places : register(t1); RWStructuredBuffer<float4> results : register(u0);
        [numthreads(8, 1, 1)] void Main(uint3 id : SV_DispatchThreadID)
        {
            results[id.x] = image.SampleLevel(quick, places[id.x], 0);
            results[id.x + 64] = image.SampleLevel(slow, places[id.x], 0);
        })");
    std::mt19937 random(7);
    std::vector<std::uint16_t> texels(6 * 5 * 3 * 4);
    for (std::uint16_t& texel : texels) texel = std::uint16_t(0x3800 | (random() & 0x3FF)); // 0.5 to 1
    // A texel has 8 bytes, so a row takes 48 and a layer of five rows 240.
    TextureLevel level{reinterpret_cast<std::byte*>(texels.data()), 6, 5, 3, 6 * 8, 6 * 5 * 8};
    ResourceView view;
    view.Kind = ViewKind::Texture3D;
    view.Levels = &level;
    view.LevelCount = 1;
    view.Format = 10;
    // Coordinates run from 0 to 1 with both ends included. Those squeezed into 0.6 to 0.65 below
    // stand, across the width of 6, at 3.1 to 3.4 once the half texel is taken off, so always
    // between the texels 3 and 4.
    std::vector<std::array<float, 3>> places(64);
    for (auto& place : places)
        for (float& x : place) x = float(random() % 1001) / 1000;
    // The two opposite corners, where half of the neighbours lie outside along each axis.
    places[0] = {0, 0, 0}, places[1] = {1, 1, 1};
    // The second half lies between the same texels.
    for (int i = 32; i < 64; ++i)
        for (float& x : places[i]) x = 0.6f + 0.05f * x;
    // Up to the edges a mirrored texture is the same as a clamped one, but goes the general way.
    SamplerState clamped, mirrored;
    // Filtering reaches at most one texel beyond the edge here, and there both modes agree: -1
    // becomes 0, and 6 of 6 texels becomes 5.
    mirrored.U = mirrored.V = mirrored.W = Address::Mirror;
    std::vector<std::array<float, 4>> results(128);
    shader.Bind(ResourceKind::ShaderResource, 0, &view);
    shader.Bind(ResourceKind::Sampler, 0, &clamped);
    shader.Bind(ResourceKind::Sampler, 1, &mirrored);
    shader.BindBuffer(ResourceKind::ShaderResource, 1, places);
    shader.BindBuffer(ResourceKind::UnorderedAccess, 0, results);
    // The second round exchanges the first and third component in the view that is already bound,
    // so the quick way has to respect the swizzle as well.
    for (const bool isMixed : {false, true}) {
        if (isMixed) std::swap(view.Swizzle[0], view.Swizzle[2]);
        // Eight groups of eight threads, one for each of the 64 places.
        shader.Dispatch(8);
        for (int i = 0; i < 64; ++i)
            for (int j = 0; j < 4; ++j)
                ASSERT_NEAR(results[i][j], results[i + 64][j], 1e-5)
                    << "place " << i << (isMixed ? ", components mixed" : "");
    }
}

// The parameter is the processor level for which the shader is compiled, so a machine with the
// wider vectors tests the narrower code too.
class ShaderTexelTest : public testing::TestWithParam<SimdLevel> {};
INSTANTIATE_TEST_SUITE_P(, ShaderTexelTest, testing::Values(SimdLevel::AVX2, SimdLevel::AVX512), [](const auto& info) {
    return info.param == SimdLevel::AVX2 ? "EightLanes" : "SixteenLanes";
});

TEST_P(ShaderTexelTest, LanesReadAndWriteTheTexelsThatTheyName) {
    // Code for more lanes than the processor has couldn't run, so that case is skipped and not
    // failed.
    if (DetectSimdLevel() < GetParam()) GTEST_SKIP() << "this processor has too few lanes";
    // Neighbours in order, each twice as a larger picture reads them, backwards, far apart, and partly outside.
    TestShader shader("cs_5_1", R"(
        Texture2D<float4> image : register(t0); Texture2DArray<float4> slow : register(t1);
        RWTexture2D<float4> copy : register(u0); RWStructuredBuffer<float4> results : register(u1);
        [numthreads(8, 8, 1)] void Main(uint2 id : SV_DispatchThreadID)
        {
            const int x = int(id.x), y = int(id.y);
            const int2 places[6] = { int2(x, y), int2(x / 2, y / 2), int2(15 - x, y), int2(x * 5 % 16, x % 8), int2(x + 3, y - 2),
                                     int2(x, y + x / 4 % 2) };
            for (int i = 0; i < 6; ++i) {
                results[(y * 16 + x) * 12 + i * 2] = image.Load(int3(places[i], 0));
                results[(y * 16 + x) * 12 + i * 2 + 1] = slow.Load(int4(places[i], 0, 0));
            }
            copy[id] = image.Load(int3(x, y, 0));
        })",
                      "Main", GetParam());
    for (const std::uint16_t format : {10, 34, 28, 41}) {
        const std::uint32_t bytes = format == 10 ? 8 : 4;
        std::vector<std::uint16_t> texels(16 * 8 * bytes / 2), copied(texels.size());
        // The halves count upwards, so no two texels are alike and reading a wrong one can't go
        // unnoticed. All patterns used here are ordinary numbers, which the comparison for
        // equality needs.
        for (std::size_t i = 0; i < texels.size(); ++i) texels[i] = std::uint16_t(0x3400 + i);
        // The view stores the address of the level, so the caller provides the level and keeps it
        // alive; only the view itself is returned.
        const auto makeView = [&](TextureLevel& level, std::vector<std::uint16_t>& data) {
            level = {reinterpret_cast<std::byte*>(data.data()), 16, 8, 1, 16 * bytes, 16 * 8 * bytes};
            ResourceView view;
            view.Kind = ViewKind::Texture2D;
            view.Levels = &level;
            view.LevelCount = 1;
            view.Format = format;
            return view;
        };
        TextureLevel level, copyLevel;
        const ResourceView view = makeView(level, texels), copyView = makeView(copyLevel, copied);
        // There are 16 by 8 threads with six places each, and every place is read twice.
        std::vector<std::array<float, 4>> results(16 * 8 * 12);
        shader.Bind(ResourceKind::ShaderResource, 0, &view);
        // The same view serves as the plain image and as the array, so both reads see the same
        // memory.
        shader.Bind(ResourceKind::ShaderResource, 1, &view);
        shader.Bind(ResourceKind::UnorderedAccess, 0, &copyView);
        shader.BindBuffer(ResourceKind::UnorderedAccess, 1, results);
        // Two groups side by side make 16 by 8 threads, as many as the image has texels.
        shader.Dispatch(2);
        // Even entries come from the plain image and odd ones from the array. They must match
        // exactly, also at the places that lie outside.
        for (std::size_t i = 0; i < results.size(); i += 2)
            ASSERT_EQ(results[i], results[i + 1]) << "format " << format << ", read " << i / 2;
        // The shader copies each texel by loading and storing it, and the bytes must survive the
        // way through floats and back.
        EXPECT_EQ(copied, texels) << "format " << format;
    }
}

TEST_P(ShaderTexelTest, NeighboursAreFilteredAndComparedAsAnyOthers) {
    // The same rule as above: a level that this processor lacks is skipped.
    if (DetectSimdLevel() < GetParam()) GTEST_SKIP() << "this processor has too few lanes";
    // Beside each other, on one row or two, closer together, and far apart; some reach over the edges.
    TestShader shader("cs_5_1", R"(
        Texture2D<float4> image : register(t0); Texture2DArray<float4> slow : register(t1);
        Texture2D<float4> depth : register(t2); Texture2DArray<float4> slowDepth : register(t3);
        SamplerState state : register(s0); SamplerComparisonState shadow : register(s1);
        RWStructuredBuffer<float4> results : register(u0);
        [numthreads(8, 8, 1)] void Main(uint2 id : SV_DispatchThreadID)
        {
            const float x = float(id.x), y = float(id.y);
            const float2 places[5] = { float2(x + 20.3, y + 0.8), float2(x * 1.04 + 9.9, y + x * 0.07), float2(x * 0.4, y * 0.5),
                                       float2(x * 4 % 61, y + x), float2(x + 42, y - 3) };
            for (int i = 0; i < 5; ++i) {
                const float2 uv = places[i] / float2(64, 16);
                const uint at = ((id.y * 16 + id.x) * 5 + i) * 2;
                results[at] = float4(image.SampleLevel(state, uv, 0).rgb, depth.SampleCmpLevelZero(shadow, uv, 0.7));
                results[at + 1] = float4(slow.SampleLevel(state, float3(uv, 0), 0).rgb,
                                         slowDepth.SampleCmpLevelZero(shadow, float3(uv, 0), 0.7));
            }
        })",
                      "Main", GetParam());
    std::mt19937 random(11);
    std::vector<std::uint16_t> colours(64 * 16 * 4);
    std::vector<float> depths(64 * 16);
    for (std::uint16_t& colour : colours) colour = std::uint16_t(0x3800 | (random() & 0x3FF)); // 0.5 to 1
    for (float& value : depths) value = float(random() % 1000) / 1000;
    // The colours take 8 bytes per texel and the depths 4, and the pitches follow from that.
    TextureLevel image{reinterpret_cast<std::byte*>(colours.data()), 64, 16, 1, 64 * 8, 64 * 16 * 8};
    TextureLevel map{reinterpret_cast<std::byte*>(depths.data()), 64, 16, 1, 64 * 4, 64 * 16 * 4};
    ResourceView views[2];
    for (ResourceView& view : views) view.Kind = ViewKind::Texture2D, view.LevelCount = 1;
    views[0].Levels = &image, views[0].Format = 10;
    views[1].Levels = &map, views[1].Format = 41;
    SamplerState linear, compare;
    // The shader compares with 0.7, so a texel counts as 1 where 0.7 is greater or equal, and the
    // filter then blends these ones and zeros.
    compare.Compare = Comparison::GreaterEqual;
    // Two entries for each of five places in 16 by 8 threads: 128 * 10.
    std::vector<std::array<float, 4>> results(16 * 8 * 10);
    // Registers 0 and 1 get the colours and 2 and 3 the depths, each pair once as a plain image
    // and once as an array.
    for (std::uint32_t i = 0; i < 4; ++i) shader.Bind(ResourceKind::ShaderResource, i, &views[i / 2]);
    shader.Bind(ResourceKind::Sampler, 0, &linear);
    shader.Bind(ResourceKind::Sampler, 1, &compare);
    shader.BindBuffer(ResourceKind::UnorderedAccess, 0, results);
    for (const bool isMixed : {false, true}) {
        // Only the colours are mixed; the depths have one component to compare and stay as they
        // are.
        if (isMixed) std::swap(views[0].Swizzle[0], views[0].Swizzle[2]);
        shader.Dispatch(2);
        // Ten entries belong to a thread, so i / 10 is the thread and i / 2 % 5 its place, which
        // the message uses.
        for (std::size_t i = 0; i < results.size(); i += 2)
            for (int j = 0; j < 4; ++j)
                ASSERT_NEAR(results[i][j], results[i + 1][j], 1e-4)
                    << "place " << i / 2 % 5 << " of thread " << i / 10 << (isMixed ? ", components mixed" : "");
    }
}

TEST(ShaderTextureTest, GathersComparesLoadsAndMeasures) {
    RandomTexture texture(ViewKind::Texture2D, 8, 8, 1, 1, 2);
    SamplerState linear, compare;
    linear.Minify = linear.Magnify = Filter::Linear;
    compare.Compare = Comparison::GreaterEqual;
    // The place is 3.25, 5.75 in texels, or 2.75, 5.25 from their centres. It therefore lies
    // between the columns 2 and 3 and the rows 5 and 6, on which the expected values below are
    // built.
    TestShader shader("cs_5_1", R"(
        Texture2D<float4> image : register(t0); SamplerState state : register(s0);
        SamplerComparisonState shadow : register(s3); RWStructuredBuffer<float4> results : register(u0);
        [numthreads(1, 1, 1)] void Main()
        {
            float2 place = float2(3.25, 5.75) / 8;
            results[0] = image.GatherGreen(state, place);
            results[1] = image.SampleCmpLevelZero(shadow, place, 0.5);
            results[2] = image.Load(int3(2, 3, 1)) + image.Load(int3(2, 9, 0)) + image.Load(int3(1, 1, 5));
            uint width, height, levels;
            image.GetDimensions(1, width, height, levels);
            results[3] = float4(width, height, levels, image[uint2(7, 6)].z);
            results[4] = image.SampleLevel(state, place, 0, int2(1, -2));
        })");
    std::vector<std::array<float, 4>> results(5);
    shader.Bind(ResourceKind::ShaderResource, 0, &texture.View);
    shader.Bind(ResourceKind::Sampler, 0, &linear);
    shader.Bind(ResourceKind::Sampler, 3, &compare);
    shader.BindBuffer(ResourceKind::UnorderedAccess, 0, results);
    shader.Dispatch();

    const auto at = [&](int x, int y, int component) { return texture.At(0, x, y, 0, component); };
    // Gathering returns the lower left texel first and goes around: lower right, upper right,
    // upper left.
    EXPECT_EQ(results[0], (std::array{at(2, 6, 1), at(3, 6, 1), at(3, 5, 1), at(2, 5, 1)}));
    const auto lit = [&](int x, int y) { return 0.5f >= at(x, y, 0) ? 1.0f : 0.0f; };
    // The comparison comes before the filtering: each texel gives 1 or 0, and the weights are a
    // quarter and three quarters across, then three quarters for row 5 and a quarter for row 6.
    const float above = lit(2, 5) * .25f + lit(3, 5) * .75f, below = lit(2, 6) * .25f + lit(3, 6) * .75f;
    EXPECT_NEAR(results[1][0], above * .75f + below * .25f, 1e-5);
    // Two of the three loads that were added lie outside, one in row 9 of 8 and one on level 5 of
    // 2. They must give zero, so the sum is the first load alone.
    EXPECT_EQ(results[2][3], texture.At(1, 2, 3, 0, 3));
    // Level 1 of the 8 by 8 image is 4 by 4, and the number of levels is 2 whichever level is
    // asked about.
    EXPECT_EQ(results[3], (std::array{4.f, 4.f, 2.f, at(7, 6, 2)}));
    // The offset counts in texels: 3.25 + 1 and 5.75 - 2.
    EXPECT_NEAR(results[4][0], ReadSlowly(texture, linear, 0, {4.25 / 8, 3.75 / 8, 0}, 0, 0, Filter::Linear), 1e-5);
}

TEST(ShaderTextureTest, CubesShowTheFaceThatTheDirectionMeets) {
    RandomTexture cube(ViewKind::TextureCube, 4, 4, 1, 6, 1);
    // Writes into each texel its face, column and row, so a sampled colour says where it came
    // from. The fourth component keeps its random value and isn't compared.
    for (int face = 0; face < 6; ++face)
        for (int i = 0; i < 16; ++i) {
            auto* texel = reinterpret_cast<float*>(cube.Levels[0].Data + face * cube.Levels[0].SlicePitch +
                                                   i / 4 * cube.Levels[0].RowPitch + i % 4 * 16);
            texel[0] = float(face);
            texel[1] = float(i % 4);
            texel[2] = float(i / 4);
        }
    SamplerState point;
    // Point filtering, since a blend of two texels would no longer name one of them.
    point.Minify = point.Magnify = Filter::Point;
    // The largest part of each direction picks the face, in the order x, -x, y, -y, z, -z. The 0.6
    // leads to a texel near an edge: (0.6 + 1) / 2 * 4 = 3.2 is column 3, and -0.6 gives 0.8, so
    // column 0.
    std::vector<std::array<float, 3>> directions = {{1, .6f, -.6f},  {-1, .6f, -.6f}, {.6f, 1, -.6f},
                                                    {.6f, -1, -.6f}, {.6f, -.6f, 1},  {.6f, -.6f, -1}};
    std::vector<std::array<float, 4>> results(6);
    TestShader shader("cs_5_1", R"(
        TextureCube<float4> image : register(t0); SamplerState state : register(s0);
        StructuredBuffer<float3> directions : register(t1); RWStructuredBuffer<float4> results : register(u0);
        [numthreads(6, 1, 1)] void Main(uint id : SV_GroupIndex)
        { results[id] = image.SampleLevel(state, directions[id], 0); })");
    shader.Bind(ResourceKind::ShaderResource, 0, &cube.View);
    shader.Bind(ResourceKind::Sampler, 0, &point);
    shader.BindBuffer(ResourceKind::ShaderResource, 1, directions);
    shader.BindBuffer(ResourceKind::UnorderedAccess, 0, results);
    shader.Dispatch();
    // Right along (0, 0, -1), (0, 0, 1), x, x, x, -x; down along -y, but z and -z on the faces above and below.
    const float expected[6][3] = {{0, 3, 0}, {1, 0, 0}, {2, 3, 0}, {3, 3, 3}, {4, 3, 3}, {5, 0, 3}};
    for (int i = 0; i < 6; ++i)
        for (int j = 0; j < 3; ++j) EXPECT_EQ(results[i][j], expected[i][j]) << "face " << i;
}

TEST(ShaderTextureTest, EveryFormatComesBackAsStored) {
    // One shader does both halves of the work: with read at 0 it stores, otherwise it loads. The
    // middle one of every three texels gets the value in reverse order, so neighbours in one
    // vector differ. Nine threads in a row also leave one over after eight lanes.
    TestShader shader("cs_5_1", R"(
        RWTexture2D<float4> target : register(u0); Texture2D<float4> source : register(t0);
        RWStructuredBuffer<float4> results : register(u1); cbuffer Values : register(b0) { float4 value; uint read; };
        [numthreads(9, 2, 1)] void Main(uint2 id : SV_GroupThreadID, uint index : SV_GroupIndex)
        {
            if (read) results[index] = source[id];
            else target[id] = id.x % 3 == 1 ? value.wzyx : value;
        })");
    // The format, its texel's bytes and components, and the largest step between its values below 1.
    const struct {
        std::uint16_t Format, Bytes;
        int Components;
        float Step;
    } formats[] = {{2, 16, 4, 0},       {10, 8, 4, 1e-3f}, {11, 8, 4, 2e-5f}, {16, 8, 2, 0},     {24, 4, 3, 1e-3f},
                   {26, 4, 3, 1.6e-2f}, {28, 4, 4, 2e-3f}, {29, 4, 4, 6e-3f}, {31, 4, 4, 4e-3f}, {34, 4, 2, 1e-3f},
                   {41, 4, 1, 0},       {49, 2, 2, 2e-3f}, {54, 2, 1, 1e-3f}, {56, 2, 1, 1e-4f}, {61, 1, 1, 2e-3f},
                   {87, 4, 4, 2e-3f},   {91, 4, 4, 6e-3f}};
    for (const auto& format : formats) {
        // Large enough for the biggest format: two rows of ten texels with 16 bytes are 320 bytes.
        // It starts as zeros, so a store that does nothing is noticed.
        alignas(16) std::byte texels[512] = {};
        // The pitch has room for ten texels although the image is nine wide, so rows don't follow
        // each other directly.
        TextureLevel level{texels, 9, 2, 1, format.Bytes * 10u, 512};
        ResourceView view;
        view.Kind = ViewKind::Texture2D;
        view.Levels = &level;
        view.LevelCount = 1;
        view.Format = format.Format;
        std::vector<std::array<float, 4>> results(18);
        // The first four floats are value and the fifth is read, which is zero for the first run.
        float values[8] = {.25f, .6f, .9f, .4f, 0};
        // The same memory is bound for writing and for reading; the two runs use it one after the
        // other.
        shader.Bind(ResourceKind::UnorderedAccess, 0, &view);
        shader.Bind(ResourceKind::ShaderResource, 0, &view);
        shader.Bind(ResourceKind::ConstantBuffer, 0, values);
        shader.BindBuffer(ResourceKind::UnorderedAccess, 1, results);
        shader.Dispatch();
        // The shader reads this as a uint, so the bits of the integer 1 are stored and not the
        // float 1. The array stays bound, and the next run sees the change.
        values[4] = std::bit_cast<float>(1);
        shader.Dispatch();
        // Only the components that the format has are compared. The tolerance is one step of the
        // format; where the step is zero, only the tiny remainder of 1e-7 is allowed.
        for (int texel = 0; texel < 18; ++texel)
            for (int i = 0; i < format.Components; ++i)
                EXPECT_NEAR(results[texel][i], values[texel % 9 % 3 == 1 ? 3 - i : i], format.Step + 1e-7f)
                    << "format " << format.Format << ", texel " << texel << ", component " << i;
    }
}

} // namespace
} // namespace Platform::Shaders
