#pragma once

#include "Audio/AudioMixer.h"

#include <array>

struct WeatherPreset;

/// The air of the map as it is heard: wind that comes in gusts, and rain; dull through the walls of a cabin.
class WeatherSounds {
public:
    /// After each step; the first one lets it begin.
    void Update(float dt, const WeatherPreset& weather, bool inCabin);
    void Stop();

private:
    /// One direction from which it blows or falls.
    struct Side {
        Engine::SoundHandle Handle;
        float Level = 0;
    };
    struct Wish {
        const char* Sound;
        float Heading; ///< As a share of the full circle.
        float Level;
        float Pitch = 1;
        bool IsOutside = false; ///< Behind the cabin's walls.
    };
    static void Follow(Side& side, float dt, const Wish& wish);

    std::array<Side, 6> m_Sides;
    float m_Clock = 0;
};
