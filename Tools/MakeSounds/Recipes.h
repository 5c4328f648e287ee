#pragma once

#include "Synth.h"

#include <string>
#include <vector>

/// One entry of the sound bank and how its samples are made.
struct Recipe {
    const char* Name;
    std::function<Synth::Samples()> Make; ///< Empty: another entry's file, named by File.
    const char* File = "";                ///< Without one the name decides, and the type is Ogg.
    bool Loop = false;
    const char* Bus = "SFX";
    float Volume = 1;
    float VolumeVariation = 0, PitchVariation = 0;
    int Priority = 50;
    int MaxInstances = 0;
    float MinDistance = 8, MaxDistance = 400;
};

std::vector<Recipe> MovementRecipes(); ///< Steps, servos, thrusters.
std::vector<Recipe> WeaponRecipes();   ///< Guns, blades and what they hit.
std::vector<Recipe> CockpitRecipes();  ///< Reactor, alarms, cabin, interface.

/// The title theme, interleaved stereo at kRate.
Synth::Samples ComposeTitleTheme();
