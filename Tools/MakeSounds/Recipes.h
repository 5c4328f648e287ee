#pragma once

#include "Synth.h"

#include <string>
#include <vector>

/// How far a sound carries.
struct Reach {
    float MinDistance = 8, MaxDistance = 400; ///< Metres: full level up to the first, silence from the second.
    float Rolloff = 1;                        ///< Below 1 it fades more slowly.
    float Dulling = 1;                        ///< How much of its highs the air takes.
    float Reverb = 1;                         ///< The place's answer, which stands out from afar.
};

/// One entry of the sound bank and how its samples are made.
struct Recipe {
    const char* Name;
    std::function<Synth::Samples(Synth::Seed)> Make;
    int Takes = 1;         ///< Recordings to choose from: different in detail, equal in weight.
    const char* File = ""; ///< Of the first take. Without one the name decides, and the type is Ogg.
    bool Loop = false;
    const char* Bus = "SFX";
    float Loudness = -20; ///< LUFS at which it plays from nearby; the cannon has -17.
    float VolumeVariation = 0, PitchVariation = 0;
    int Priority = 50;
    int MaxInstances = 0;
    Reach Carries = {};
};

std::vector<Recipe> MovementRecipes(); ///< Steps, servos, thrusters.
std::vector<Recipe> WeaponRecipes();   ///< Guns, blades and what they hit.
std::vector<Recipe> CockpitRecipes();  ///< Reactor, alarms, cabin, interface.

/// The title theme, interleaved stereo at kRate.
Synth::Samples ComposeTitleTheme();
