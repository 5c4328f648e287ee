/*
 * Times the building of a mech's body from simple parts for three classes, and that of a complete
 * model.
 */
#include "Bodies/CyclopsModel.h"
#include "Bodies/MechBody.h"

#include "Mech/MechController.h"

#include <benchmark/benchmark.h>

namespace {

void BuildBody(benchmark::State& state, const char* name) {
    MechController mech;
    mech.Reset(StandardClass(name), {}, 30);
    GreyboxParts parts;
    for (auto _ : state) {
        // Without this the parts of earlier iterations would pile up and each build would add to a
        // longer list.
        parts.clear();
        BuildGreybox(mech.State(), parts, {});
        benchmark::DoNotOptimize(parts.data());
    }
}
BENCHMARK_CAPTURE(BuildBody, Medium, "Medium");
BENCHMARK_CAPTURE(BuildBody, Paragon, "Paragon");
BENCHMARK_CAPTURE(BuildBody, Cyclops, "Cyclops");

void BuildModel(benchmark::State& state) {
    // The qualifier picks the global function; the bare name would mean this benchmark.
    for (auto _ : state) benchmark::DoNotOptimize(::BuildModel());
}
BENCHMARK(BuildModel)->Unit(benchmark::kMillisecond);

} // namespace
