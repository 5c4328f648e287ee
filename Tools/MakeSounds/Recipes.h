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
    const char* Far = "";                     ///< The sound that it turns into with distance.
    float Answer = 0;                         ///< How much of that is heard of a near one, too.
    bool Towers = false;                      ///< So large that nothing hides it.
    bool IsAir = false;                       ///< Round the listener: distance only dulls it, and nothing shades it.
};

/// One entry of the sound bank and how its samples are made.
struct Recipe {
    const char* Name;
    std::function<Synth::Samples(Synth::Seed)> Make;
    int Takes = 1;         ///< Recordings to choose from: different in detail, equal in weight.
    const char* File = ""; ///< Of the first take. Without one the name decides, and the type is Ogg.
    bool Loop = false;
    bool IsNoisy = false; ///< Hides the faults of a coarser file.
    const char* Bus = "SFX";
    float Loudness = -20; ///< LUFS at which it plays from nearby; the cannon has -18.5.
    float VolumeVariation = 0, PitchVariation = 0;
    int Priority = 50;
    int MaxInstances = 0;
    Reach Carries = {};
};

std::vector<Recipe> MovementRecipes(); ///< Steps, servos, thrusters.
std::vector<Recipe> WeaponRecipes();   ///< Guns, blades and what they hit.
std::vector<Recipe> CockpitRecipes();  ///< Reactor, alarms, cabin, interface.
std::vector<Recipe> AirRecipes();      ///< Weather, and what guns sound like from afar.
std::vector<Recipe> MusicRecipes();    ///< Short pieces that open or close something.

struct Theme {
    Synth::Samples Stereo; ///< Interleaved, at kRate.
    float LoopStart = 0;   ///< Seconds: what stands before it is heard once.
};
Theme ComposeTitleTheme();
