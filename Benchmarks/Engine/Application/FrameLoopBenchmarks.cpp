#include "Application/Application.h"
#include "Core/JobSystem.h"
#include "Tools/FrameLimiter.h"

#include "Platform/Window/Monitors.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <vector>

using namespace Engine;

namespace {

/// An empty program: one iteration of the benchmark is one frame.
class EmptyApplication : public Application {
public:
    explicit EmptyApplication(benchmark::State& state) : Application({"Benchmark", 800, 600}), m_State(state) {}

private:
    void Update(float) override { m_QuitRequested = !m_State.KeepRunning(); }

    benchmark::State& m_State;
};

void FrameLoop(benchmark::State& state) {
    Platform::DisableDisplay();
    JobSystem::Start(-1);
    EmptyApplication(state).Run();
    JobSystem::Stop();
}
BENCHMARK(FrameLoop)->Unit(benchmark::kMicrosecond);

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
        errors.push_back(std::abs(std::chrono::duration<double, std::micro>(now - last).count() - 1e6 / 60));
        last = now;
    }
    std::sort(errors.begin(), errors.end());
    state.counters["median_error_us"] = errors[errors.size() / 2];
    state.counters["p95_error_us"] = errors[errors.size() * 95 / 100];
}
BENCHMARK(FrameCap)->Unit(benchmark::kMillisecond)->Iterations(120);

} // namespace
