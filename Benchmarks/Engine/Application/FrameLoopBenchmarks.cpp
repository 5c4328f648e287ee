/*
 * Measures the main loop without the renderer's share, and how closely a frame limiter keeps to 60
 * frames a second. The first benchmark hands control to Application::Run, so its timing loop is
 * turned inside out: each Update reports the time since the previous one and asks the benchmark
 * whether to go on. The second is an ordinary benchmark loop. Both collect one value a frame and
 * reduce them to percentiles at the end.
 */
#include "Application/Application.h"
#include "Core/JobSystem.h"
#include "Core/Paths.h"
#include "Core/Profile.h"
#include "Tools/FrameLimiter.h"

#include "Platform/Window/Monitors.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <string_view>
#include <vector>

using namespace Engine;

namespace {

// Sorts the caller's vector in place. It must not be empty and percent must stay below 100, or the
// index leaves the vector; 300 values at 50 give index 150.
double Percentile(std::vector<double>& values, std::size_t percent) {
    std::sort(values.begin(), values.end());
    return values[values.size() * percent / 100];
}

/// An empty program: one iteration of the benchmark is one frame, without what the renderer takes of it.
class EmptyApplication : public Application {
public:
    explicit EmptyApplication(benchmark::State& state) : Application({"Benchmark", 320, 180}), m_State(state) {}

private:
    using Clock = std::chrono::steady_clock;

    void Update(float) override {
        const Clock::time_point now = Clock::now();
        // Time runs from the end of one Update to the start of the next, so the bookkeeping here
        // isn't counted. The first call has nothing to measure from: with 300 iterations, calls 2
        // to 301 give the 300 times, and call 301 also quits.
        if (m_Last != Clock::time_point{}) {
            const double seconds = std::chrono::duration<double>(now - m_Last).count() - RendererSeconds();
            m_State.SetIterationTime(seconds);
            m_Times.push_back(seconds * 1e6);
        }
        m_QuitRequested = !m_State.KeepRunning();
        m_Last = Clock::now();
    }
    void Shutdown() override { m_State.counters["median_us"] = Percentile(m_Times, 50); }

    /// Of the last frame: every zone that isn't the loop's own.
    static double RendererSeconds() {
        // These must match the loop's zone names exactly, since a zone that isn't listed is
        // subtracted as the renderer's.
        constexpr std::string_view kLoop[] = {"Messages", "Update", "Hot reload", "Scene build", "Overlay"};
        const ProfileZones zones = PublishedProfileZones();
        double milliseconds = 0;
        for (std::size_t i = 0; i < zones.Names.size(); ++i)
            if (std::find(std::begin(kLoop), std::end(kLoop), zones.Names[i]) == std::end(kLoop))
                milliseconds += static_cast<double>(zones.Milliseconds[i]);
        return milliseconds / 1000;
    }

    benchmark::State& m_State;
    std::vector<double> m_Times;
    Clock::time_point m_Last;
};

void FrameLoop(benchmark::State& state) {
    Platform::DisableDisplay();
    SetEngineFolder("Engine");
    SetUserRoot(std::filesystem::temp_directory_path() / "tarvek-benchmark");
    JobSystem::Start(-1);
    EmptyApplication(state).Run();
    JobSystem::Stop();
}
BENCHMARK(FrameLoop)->Unit(benchmark::kMicrosecond)->UseManualTime()->Iterations(300);

/// How far frames stray from a cap of 60, with 5 ms of work in each.
void FrameCap(benchmark::State& state) {
    using Clock = std::chrono::steady_clock;
    FrameLimiter limiter;
    limiter.Wait(60);
    std::vector<double> errors;
    Clock::time_point last = Clock::now();
    for (auto _ : state) {
        while (Clock::now() - last < std::chrono::milliseconds(5)) {
        }
        limiter.Wait(60);
        const Clock::time_point now = Clock::now();
        // Early and late frames count alike: the target is about 16,667 µs, so a frame of 17,000
        // µs errs by 333.
        errors.push_back(std::abs(std::chrono::duration<double, std::micro>(now - last).count() - 1e6 / 60));
        last = now;
    }
    state.counters["median_error_us"] = Percentile(errors, 50);
    state.counters["p95_error_us"] = Percentile(errors, 95);
}
BENCHMARK(FrameCap)->Unit(benchmark::kMillisecond)->Iterations(120);

} // namespace
