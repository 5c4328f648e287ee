/*
 * Times reading and writing JSON, the cost of a log line to its caller, and the overhead and
 * scaling of the job system. The two JSON benchmarks share one generated text, built on first use
 * and kept for the rest of the process. The job benchmarks start their workers from the argument
 * and stop them again. LogLine redirects the standard output of the whole process and opens the
 * shared logger, so its place among the registrations matters.
 */
#include "Core/Json.h"
#include "Core/Log.h"
#include "Core/ParallelFor.h"
#include "Platform/System/Process.h"

#include <benchmark/benchmark.h>

#include <filesystem>

namespace Engine {
namespace {

// A scene file like the game's, of about 2 MB.
const std::string& SceneText() {
    static const std::string kText = [] {
        JsonValue root = JsonValue::MakeObject();
        root.Set("schemaVersion", 1);
        JsonValue entities = JsonValue::MakeArray();
        for (int i = 0; i < 4000; ++i) {
            // Append and Set return references to the stored values, so the calls below fill the
            // tree itself and not a copy.
            JsonValue& entity = entities.Append(JsonValue::MakeObject());
            entity.Set("id", 1000 + i);
            entity.Set("name", "Container " + std::to_string(i));
            JsonValue& transform = entity.Set("transform", JsonValue::MakeObject());
            for (const char* key : {"position", "rotation", "scale"}) {
                JsonValue& vector = transform.Set(key, JsonValue::MakeArray());
                // Entity 30 gets 1110 % 1000 = 110, hence about 40.7, 41.7 and 42.7; the fractions
                // give the parser and writer real decimals to handle.
                for (int axis = 0; axis < 3; ++axis) vector.Append(static_cast<float>(i * 37 % 1000) * 0.37f + axis);
            }
            JsonValue& mesh = entity.Set("mesh", JsonValue::MakeObject());
            mesh.Set("model", "Models/Yard/Container.glb");
            mesh.Set("castShadows", true);
            JsonValue& collider = entity.Set("collider", JsonValue::MakeObject());
            collider.Set("shape", "box");
            collider.Set("layer", "world");
            collider.Set("friction", 0.6);
        }
        root.Set("entities", std::move(entities));
        Platform::KeepFreedMemory(); // As in the game.
        return root.Dump();
    }();
    return kText;
}

void ParseJson(benchmark::State& state) {
    const std::string& text = SceneText();
    for (auto _ : state) benchmark::DoNotOptimize(JsonValue::Parse(text));
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * text.size()));
}
BENCHMARK(ParseJson)->Unit(benchmark::kMillisecond);

void WriteJson(benchmark::State& state) {
    // Parsing happens once and outside the loop, so that the time is that of Dump alone.
    const JsonValue value = *JsonValue::Parse(SceneText());
    for (auto _ : state) benchmark::DoNotOptimize(value.Dump());
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * SceneText().size()));
}
BENCHMARK(WriteJson)->Unit(benchmark::kMillisecond);

// What a line costs its caller while the writer thread keeps up.
void LogLine(benchmark::State& state) {
    const std::filesystem::path folder = std::filesystem::temp_directory_path() / "tarvek-log-benchmark";
    if (!std::freopen("/dev/null", "w", stdout)) state.SkipWithError("no console");
    Logger::Get().Open({.Folder = folder, .ApplicationName = "Benchmark"});
    int number = 0;
    for (auto _ : state)
        Log(LogLevel::Info, LogCategory::Game, "Shell {} hit the {} at {:.1f} m", ++number, "Cyclops", 12.5);
    // The logger is shut down before its folder is deleted.
    Logger::Get().Shutdown();
    std::filesystem::remove_all(folder);
}

// The same message as in LogLine, but at Trace level and without opening the logger first.
void RejectedLogLine(benchmark::State& state) {
    for (auto _ : state) Log(LogLevel::Trace, LogCategory::Game, "Shell {} hit the {} at {:.1f} m", 1, "Cyclops", 12.5);
}
BENCHMARK(RejectedLogLine);

void MillionEmptyJobs(benchmark::State& state) {
    JobSystem::Start(static_cast<int>(state.range(0)));
    for (auto _ : state) {
        // The counter starts at the number of jobs, so it must equal the loop's bound for Wait to
        // return at the right time. The jobs hold its address, so it has to outlive them, which
        // Wait ensures.
        JobCounter counter(1'000'000);
        for (int i = 0; i < 1'000'000; ++i) JobSystem::Submit(Job::Make("Empty", &counter, [] {}));
        counter.Wait();
    }
    JobSystem::Stop();
}
BENCHMARK(MillionEmptyJobs)->Arg(1)->Arg(7)->Unit(benchmark::kMillisecond)->UseRealTime();

// 800 pieces of 100 microseconds, as the game's frames have them.
void FanOut(benchmark::State& state) {
    JobSystem::Start(static_cast<int>(state.range(0)));
    for (auto _ : state)
        ParallelFor("Work", 800, 1, [](int, int) {
            // 1 is the fixed point of the formula below, so the value stays near 1 however long it
            // runs. Each step needs the one before, and DoNotOptimize keeps the compiler from
            // folding the chain.
            float value = 1;
            for (int i = 0; i < 75'000; ++i) benchmark::DoNotOptimize(value = value * 0.999f + 0.001f);
        });
    JobSystem::Stop();
}
BENCHMARK(FanOut)->Arg(0)->Arg(7)->Unit(benchmark::kMillisecond)->UseRealTime();

// Last, since it takes the console away.
BENCHMARK(LogLine);

} // namespace
} // namespace Engine
