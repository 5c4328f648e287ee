/*
 * Times whole frames of the renderer at 1280 by 720 under three groups of settings, and the way
 * from a new renderer to its first picture. Each frame benchmark passes a function to DrawFrames
 * that takes the renderer's own settings and returns them changed. The engine folder and the
 * workers are set up once for the process and stay for the benchmarks that follow.
 */
#include "Tests/Engine/Renderer/SceneFixture.h"

#include "Core/Paths.h"

#include <benchmark/benchmark.h>

namespace Engine {
namespace {

constexpr std::uint32_t kWidth = 1280, kHeight = 720;

void Prepare() {
    // A static initializer runs once, so repeated calls neither start the workers again nor set
    // the folder anew.
    [[maybe_unused]] static const bool kReady = [] {
        SetEngineFolder("Engine");
        JobSystem::Start(-1);
        return true;
    }();
}

/// What GraphicsPresets.json asks of a frame in the presets Minimum and Medium.
RendererSettings MinimumSettings(RendererSettings settings) {
    // The values go to the ray tracing switches by position, so this list and the one in
    // MediumSettings depend on the order of the fields.
    settings.RayTracing = {false, false, false, false, false, false, false, false};
    settings.Post.RenderScale = 0.5f;
    settings.Post.Bloom = settings.Post.MotionBlur = false;
    settings.ShadowMaps.Cascades = 2;
    settings.ShadowMaps.Resolution = 1024;
    settings.ShadowMaps.Distance = 300;
    settings.LocalShadows.Lights = 0;
    settings.LodErrorPixels = 4;
    settings.Ssao.Enabled = settings.Ssr.Enabled = false;
    return settings;
}
RendererSettings MediumSettings(RendererSettings settings) {
    settings.RayTracing = {true, false, false, false, false, false, false, false};
    settings.LodErrorPixels = 1.5f;
    return settings;
}
// Returns the settings as they came, so FrameWithRays measures the renderer's defaults.
RendererSettings AllRays(RendererSettings settings) {
    return settings;
}

void DrawFrames(benchmark::State& state, RendererSettings (*preset)(RendererSettings)) {
    Prepare();
    SceneRenderer renderer(kWidth, kHeight);
    renderer->ApplySettings(preset(renderer->GetSettings()));
    SceneView view = LookAt({0, 6, -12}, {0, 5, 10});
    AddProvingGround(view);
    // The first frames on a new renderer are left out of the timing.
    for (int i = 0; i < 4; ++i) renderer->Render(view);
    float gpu = 0;
    for (auto _ : state) {
        renderer->Render(view);
        // Summed over the timed frames; the counter divides the sum by the number of iterations.
        gpu += renderer->GetStatistics().GpuMilliseconds;
    }
    state.counters["GPU ms"] = benchmark::Counter(gpu, benchmark::Counter::kAvgIterations);
}

void FrameMinimum(benchmark::State& state) {
    DrawFrames(state, MinimumSettings);
}
void FrameMedium(benchmark::State& state) {
    DrawFrames(state, MediumSettings);
}
void FrameWithRays(benchmark::State& state) {
    DrawFrames(state, AllRays);
}
BENCHMARK(FrameMinimum)->Unit(benchmark::kMillisecond)->UseRealTime()->MinTime(2);
BENCHMARK(FrameMedium)->Unit(benchmark::kMillisecond)->UseRealTime()->MinTime(2);
BENCHMARK(FrameWithRays)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(5);

/// From nothing to the first frame on the screen, with the shaders in the cache.
void FirstFrame(benchmark::State& state) {
    Prepare();
    const SceneView view = LookAt({0, 6, -12}, {0, 5, 10});
    for (auto _ : state) {
        // The renderer is made and destroyed within the iteration, so both are part of the time.
        SceneRenderer renderer(kWidth, kHeight);
        benchmark::DoNotOptimize(renderer.Draw(view).Rgba.data());
    }
}
BENCHMARK(FirstFrame)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
} // namespace Engine
