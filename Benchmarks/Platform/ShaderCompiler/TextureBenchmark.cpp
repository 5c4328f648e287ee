/*
 * Times single texture operations on eight lanes, each registered case pairing an operation with a
 * texel format. A Scene builds a synthetic texture with its view, sampler and query before timing
 * starts. The timed loop shifts the query's coordinates, runs the chosen operation and keeps its
 * result alive, so the shift and the choice of branch are part of the measured time.
 */
#include "Platform/ShaderCompiler/Texturing.h"

#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

// What one texture operation costs for eight lanes.

namespace Platform::Shaders {
namespace {

// View points at Levels and Levels into Texels, so a Scene must stay where it was built.
struct Scene {
    // Room for 1024 x 1024 texels of 8 bytes, doubled for the smaller levels, which add less than
    // a third.
    std::vector<std::byte> Texels = std::vector<std::byte>(std::size_t(1024) * 1024 * 8 * 2);
    TextureLevel Levels[11];
    ResourceView View;
    SamplerState Sampler;
    TextureQuery Query;

    Scene(std::uint16_t format, std::uint32_t bytes, int levels, ViewKind kind = ViewKind::Texture2D) {
        const std::uint32_t width = kind == ViewKind::Texture2D ? 1024 : 64,
                            depth = kind == ViewKind::Texture3D ? 64 : 1;
        std::byte* next = Texels.data();
        for (std::uint32_t i = 0; i < std::uint32_t(levels); ++i) {
            const std::uint32_t size = width >> i;
            Levels[i] = {next, size, size, std::max(depth >> i, 1u), size * bytes, std::uint64_t(size) * size * bytes};
            // A level's faces or depth slices lie together before the next level: a cube of 64
            // texels a side at 8 bytes moves on by 32768 * 6 = 196608 bytes.
            next += Levels[i].SlicePitch * (kind == ViewKind::TextureCube ? 6 : Levels[i].Depth);
        }
        // Bytes stay within 0 to 59, so the top byte of a half or float can't reach the exponent
        // of infinity or NaN, and filtering works on finite numbers.
        for (std::size_t i = 0; i < Texels.size(); ++i) Texels[i] = std::byte(i * 7 % 60);
        View.Kind = kind;
        View.Levels = Levels;
        View.LevelCount = std::uint8_t(levels);
        View.Format = format;
        View.SliceCount = kind == ViewKind::TextureCube ? 6 : 1;
        Sampler.U = Sampler.V = Address::Wrap;
        Sampler.Compare = Comparison::GreaterEqual;
        // Over 1024 texels the lanes step 1.46 texels across and 1.71 down, so the wanted level
        // lies between 0 and 1 where the texture has several.
        Query.Coordinates[0] = Float8{0, 1, 2, 3, 0, 1, 2, 3} / 700 + 0.3f;
        Query.Coordinates[1] = Float8{0, 0, 0, 0, 1, 1, 1, 1} / 600 + 0.4f;
        Query.Coordinates[2] = Float8{} + 0.45f;
        Query.Reference = Float8{} + 0.5f;
        Query.Level = Float8{};
    }
    void Move() {
        Query.Coordinates[0] += 0.0013f;
        Query.Coordinates[1] += 0.0007f;
    }
};

enum Kind { kSample, kTrilinear, kAnisotropic, kLevel, kNearest, kCompare, kCube, kVolume, kFetch };

void AccessTexture(benchmark::State& state, Kind kind, std::uint16_t format, std::uint32_t bytes) {
    const bool mips = kind == kTrilinear || kind == kAnisotropic || kind == kCube;
    Scene scene(format, bytes, mips ? 6 : 1,
                kind == kCube     ? ViewKind::TextureCube
                : kind == kVolume ? ViewKind::Texture3D
                                  : ViewKind::Texture2D);
    if (kind == kAnisotropic) {
        scene.Sampler.MaxAnisotropy = 8;
        // Now 5.12 texels across against 1.71 down: a ratio of about 3, within the limit of 8.
        scene.Query.Coordinates[0] = Float8{0, 1, 2, 3, 0, 1, 2, 3} / 200 + 0.3f;
    }
    if (kind == kNearest) scene.Sampler.Minify = scene.Sampler.Magnify = Filter::Point;
    if (kind == kCube || kind == kVolume || kind == kLevel || kind == kNearest || kind == kCompare)
        scene.Query.Choice = LevelChoice::Level;
    Float8 result[4];
    int x = 0;
    for (auto _ : state) {
        scene.Move();
        if (kind == kCompare) {
            result[0] = CompareTexture(scene.View, scene.Sampler, scene.Query);
        } else if (kind == kFetch) {
            x = (x + 8) & 1015;
            const TexelPlace place{Int8{0, 1, 2, 3, 4, 5, 6, 7} + x, Int8{} + 7, {}, {}};
            FetchTexels(scene.View, place, result);
        } else if (kind == kLevel || kind == kNearest) {
            SampleTextureLevel2D(scene.View, scene.Sampler, scene.Query.Coordinates[0], scene.Query.Coordinates[1],
                                 Float8{}, result);
        } else {
            SampleTexture(scene.View, scene.Sampler, scene.Query, result);
        }
        benchmark::DoNotOptimize(result);
    }
}
// The last argument must be the format's texel size in bytes, because Scene derives its row and
// slice pitches from it.
BENCHMARK_CAPTURE(AccessTexture, Sample_RGBA8, kSample, 28, 4);
BENCHMARK_CAPTURE(AccessTexture, Sample_sRGB, kSample, 29, 4);
BENCHMARK_CAPTURE(AccessTexture, Trilinear_RGBA8, kTrilinear, 28, 4);
BENCHMARK_CAPTURE(AccessTexture, Anisotropic_RGBA8, kAnisotropic, 28, 4);
BENCHMARK_CAPTURE(AccessTexture, Level_RGBA16F, kLevel, 10, 8);
BENCHMARK_CAPTURE(AccessTexture, Level_RG16F, kLevel, 34, 4);
BENCHMARK_CAPTURE(AccessTexture, Nearest_R32F, kNearest, 41, 4);
BENCHMARK_CAPTURE(AccessTexture, Nearest_RGBA16F, kNearest, 10, 8);
BENCHMARK_CAPTURE(AccessTexture, Compare_D32F, kCompare, 40, 4);
BENCHMARK_CAPTURE(AccessTexture, Cube_RGBA16F, kCube, 10, 8);
BENCHMARK_CAPTURE(AccessTexture, Volume_RGBA16F, kVolume, 10, 8);
BENCHMARK_CAPTURE(AccessTexture, Fetch_RGBA16F, kFetch, 10, 8);
BENCHMARK_CAPTURE(AccessTexture, Fetch_R32F, kFetch, 41, 4);

} // namespace
} // namespace Platform::Shaders
