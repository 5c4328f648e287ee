/*
 * Times one 60 Hz step of a single mech as the number of boxes around it goes from none to 400.
 * The setup lies outside the timed loop, and the mech's state carries over from step to step.
 */
#include "Mech/Hit.h"
#include "Mech/MechController.h"
#include "Mech/MechHeat.h"
#include "Mech/MechPower.h"

#include <benchmark/benchmark.h>

#include <array>
#include <vector>

namespace {

/// One mech's whole step without a picture: power, heat, drive among a town's boxes, and its hit boxes.
void StepMech(benchmark::State& state) {
    const MechClass design = StandardClass("Medium");
    MechController mech;
    mech.Reset(design, {}, 0);
    MechHealth health;
    health.Reset(design);
    MechHeat heat;
    heat.Reset(design);
    MechPower power;
    power.Reset(design);
    std::vector<Aabb> boxes;
    for (int index = 0; index < state.range(0); ++index) {
        // Sixteen boxes to a row, 40 apart: index 17 gives x = 1 * 40 - 300 = -260 and z = 1 * 40
        // + 20 = 60.
        const float x = static_cast<float>(index % 16 * 40 - 300), z = static_cast<float>(index / 16 * 40 + 20);
        boxes.push_back({{x, 0, z}, {x + 12, 10, z + 12}});
    }
    std::array<SectionBox, 9> sections;
    mech.SetThrottle(1);
    for (auto _ : state) {
        power.Update(mech, heat, 1 / 60.0f);
        heat.Update(mech, health, 1 / 60.0f, false);
        mech.Update(1 / 60.0f, {.TurnAxis = 0.2f, .AimYawDelta = 0.1f}, boxes, 1000);
        mech.State().SectionBoxes(sections);
        // Keeps the optimiser from dropping the section boxes, which nothing else here reads.
        benchmark::DoNotOptimize(sections);
    }
}
BENCHMARK(StepMech)->Arg(0)->Arg(100)->Arg(400)->Unit(benchmark::kMicrosecond);

} // namespace
