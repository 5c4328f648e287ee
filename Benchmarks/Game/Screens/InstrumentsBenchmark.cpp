/*
 * Times the HUD of a staged fight for two pairs of control profile and mech class. Each iteration
 * steps the game and then draws, but the time reported is only what the stage holds in Seconds.
 */
#include "Tests/Game/Screens/HudStage.h"

#include "Core/Paths.h"

#include <benchmark/benchmark.h>

namespace {

/// A frame of the player's whole HUD in a fight.
void DrawInstruments(benchmark::State& state, const char* profile, const char* mech) {
    Engine::SetEngineFolder("Engine");
    GameOptions options;
    options.MapName = "ProvingGround";
    options.ControlProfile = profile;
    options.MechClass = mech;
    options.MechClassGiven = options.Enemy = options.Shoot = options.HitMe = true;
    options.MissionStart = 2;
    options.Wingmen = 3;
    HudStage stage(options, 1280, 720);
    stage.Play(5);
    for (auto _ : state) {
        stage.Game.Step(); // so that numbers change as in play
        stage.Draw();
        state.SetIterationTime(stage.Seconds);
    }
}
// The fight moves on with every iteration, so a fixed count makes each run cover the same number
// of game steps.
BENCHMARK_CAPTURE(DrawInstruments, Kyrell, "KF-Modern", "Cyclops")
    ->UseManualTime()
    ->Iterations(2000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(DrawInstruments, Classic, "Classic", "Medium")
    ->UseManualTime()
    ->Iterations(2000)
    ->Unit(benchmark::kMillisecond);

} // namespace
