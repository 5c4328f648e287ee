/*
 * Drives a lens through fixed steps in a chosen weather and reads back what it asked for or
 * collected. Inputs wraps a weather in the inputs of one step, and RunFor and Blast feed these to
 * the lens together with the shared Numbers. The lens keeps its state between calls, so the order
 * of runs on one lens matters.
 */
#pragma once

#include "Cockpit/LensState.h"

#include "Checks/Checker.h"
#include "Mech/CockpitDef.h"

/// What the lens checks share: the built-in numbers, the weathers and the steps on them.
struct LensRun {
    Checker Checks{"Lens"};
    LensWeather Numbers;
    // HeavyRain starts as a copy of Rain, so Rain has to stay declared before it: members are
    // initialised in the order of declaration.
    WeatherPreset Clear, Mist = *MakeWeatherPreset("mist"), Rain = *MakeWeatherPreset("rain"),
                         Snow = *MakeWeatherPreset("snow"), HeavyRain = Rain, Cold, Everything;
    LensState MudLens{BuiltInLensKit("Cyclops"), 11};

    LensRun() {
        HeavyRain.Rain = 1;
        Cold.Temperature = -5;
        Everything = HeavyRain;
        Everything.Fog = 1;
        Everything.Temperature = -2;
    }

    static constexpr float kStep = 0.016666668f;
    static LensInputs Inputs(const WeatherPreset& weather) {
        return {.Dt = kStep, .Weather = weather, .Position = {0, 11, 0}, .Forward = {0, 0, 1}, .MaxDrops = 512};
    }
    /// Gives the heat that the lens asked for.
    float RunFor(LensState& lens, const LensInputs& inputs, float seconds) const {
        float heat = 0;
        // Rounds to the nearest whole step: 1 s gives 60 steps, where a quotient just under 60
        // would be cut to 59.
        for (int steps = static_cast<int>(seconds / kStep + 0.5f); steps > 0; --steps)
            heat += lens.Step(inputs, Numbers);
        return heat;
    }
    float RunFor(LensState& lens, const WeatherPreset& weather, float seconds) const {
        return RunFor(lens, Inputs(weather), seconds);
    }
    /// Gives how much mud one blast threw.
    float Blast(LensState& lens, const WeatherPreset& weather, const DirectX::XMFLOAT3& point, float strength) const {
        const float before = lens.MudCover();
        const LensBlast blast{point, strength};
        LensInputs inputs = Inputs(weather);
        inputs.Blasts = {&blast, 1};
        lens.Step(inputs, Numbers);
        // The net change over the whole step, so whatever else the step does to the mud is counted
        // too.
        return lens.MudCover() - before;
    }
    static LensState Make(std::string_view unit, std::uint32_t seed) { return LensState(BuiltInLensKit(unit), seed); }

    void CheckWeather();
    void CheckMist();
    void CheckFrost();
    void CheckMud();
    void CheckWipes();
    void CheckKits();
    void CheckLayers();
};
