/*
 * Times the block compression of a texture level and the building of mips, both on a generated
 * picture of 1024 by 1024. The picture comes from a fixed seed, so runs encode the same texels.
 * Compression is measured per format, with the worker count as the benchmark's argument; the mips
 * are built without starting workers.
 */
#include "Assets/TextureLevels.h"
#include "Core/JobSystem.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <random>

namespace {

using namespace Engine;

constexpr std::uint32_t kSide = 1024;

/// Soft shapes with grain, as photographs have them.
std::vector<std::uint8_t> MakePicture(bool opaque) {
    std::mt19937 random(3);
    std::vector<std::uint8_t> pixels(std::size_t{4} * kSide * kSide);
    for (std::uint32_t i = 0; i < kSide * kSide; ++i) {
        const float x = static_cast<float>(i % kSide) / 40, y = static_cast<float>(i / kSide) / 40;
        for (std::uint32_t c = 0; c < 4; ++c) {
            // Each channel has its own phase and frequency, so the channels aren't copies of one
            // another.
            const float shape = std::sin(x + static_cast<float>(c)) * std::cos(y * (1 + 0.3f * static_cast<float>(c)));
            // The sum lies between 20 and 235, so it fits a byte without clamping.
            pixels[4 * i + c] = static_cast<std::uint8_t>(120 + 100 * shape + static_cast<float>(random() % 16));
        }
        // Alpha is overwritten only after its random number was drawn, so both kinds of picture
        // have the same colours.
        if (opaque) pixels[4 * i + 3] = 255;
    }
    return pixels;
}

/// Texels a second; with 0 workers on one core, else on all of them.
void EncodeTexture(benchmark::State& state, TextureKind kind, bool opaque) {
    const std::vector<std::uint8_t> pixels = MakePicture(opaque);
    JobSystem::Start(static_cast<int>(state.range(0)));
    for (auto _ : state) benchmark::DoNotOptimize(EncodeTextureLevel(kind, pixels, kSide, kSide));
    JobSystem::Stop();
    state.SetItemsProcessed(state.iterations() * kSide * kSide);
}

BENCHMARK_CAPTURE(EncodeTexture, Bc1, TextureKind::Bc1, true)->Arg(0)->UseRealTime();
BENCHMARK_CAPTURE(EncodeTexture, Bc5, TextureKind::Bc5, true)->Arg(0)->UseRealTime();
BENCHMARK_CAPTURE(EncodeTexture, Bc7, TextureKind::Bc7, true)->Arg(0)->Arg(-1)->UseRealTime();
BENCHMARK_CAPTURE(EncodeTexture, Bc7WithAlpha, TextureKind::Bc7, false)->Arg(0)->Arg(-1)->UseRealTime();

void BuildMips(benchmark::State& state) {
    const std::vector<std::uint8_t> pixels = MakePicture(true);
    for (auto _ : state) benchmark::DoNotOptimize(GenerateMips(pixels, kSide, kSide, true));
    state.SetItemsProcessed(state.iterations() * kSide * kSide);
}
BENCHMARK(BuildMips);

} // namespace
