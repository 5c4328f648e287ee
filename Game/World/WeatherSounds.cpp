/*
 * Keeps six sounds in a circle around the listener and steers them by the weather: three winds,
 * two rains and rain on the hull. Update works out a Wish for each place and Follow moves the Side
 * of the same index towards it. A sound's name is read when its handle starts, so the order of the
 * wishes has to stay the same from step to step.
 */
#include "World/WeatherSounds.h"

#include "Audio/Audio.h"
#include "World/Weather.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr float kTau = 2 * std::numbers::pi_v<float>;

/// How hard it blows from one side, 0..1: a gust reaches one after the other. No period is a multiple of another, so
/// that it doesn't repeat.
float Gust(float clock, float side) {
    const auto wave = [&](float seconds, float lag) { return std::sin(kTau * (clock - lag * side) / seconds); };
    // The waves together swing by 0.65 around 0.5, from -0.15 to 1.15, which is why the result is
    // clamped.
    const float gust = 0.5f + 0.3f * wave(23, 1.5f) + 0.2f * wave(7.3f, 1) + 0.15f * wave(3.1f, 0.8f);
    return std::clamp(gust, 0.0f, 1.0f);
}

} // namespace

void WeatherSounds::Update(float dt, const WeatherPreset& weather, bool inCabin) {
    m_Clock += dt;
    const float strength =
        std::min(1.0f, 0.45f + 0.12f * std::abs(weather.Wind) + 0.15f * weather.Rain + 0.3f * weather.Snow);
    const auto wind = [&](float side) {
        const float gust = Gust(m_Clock, side);
        return Wish{"Wind", side / 3, strength * (0.2f + 0.9f * gust * gust),
                    0.82f + 0.09f * side + 0.2f * strength * gust, inCabin};
    };
    const Wish wishes[] = {wind(0),
                           wind(1),
                           wind(2),
                           {"Rain", 0.25f, weather.Rain, 1, inCabin},
                           {"Rain", 0.75f, weather.Rain, 0.87f, inCabin},
                           {"RainOnHull", 0, inCabin ? weather.Rain : 0}};
    for (std::size_t i = 0; i < m_Sides.size(); ++i) Follow(m_Sides[i], dt, wishes[i]);
}

void WeatherSounds::Follow(Side& side, float dt, const Wish& wish) {
    // No distance takes these sounds' level: it only dulls them.
    constexpr float kOpen = 5, kBehindWalls = 300; // metres
    constexpr float kFadeSeconds = 1.5f;
    Engine::SoundSystem* system = Engine::Audio::Get().System.get();
    if (!system) return;
    // The level moves by at most dt / 1.5, so going from silence to 1 takes 1.5 seconds however
    // suddenly the weather changes.
    side.Level += std::clamp(wish.Level - side.Level, -dt / kFadeSeconds, dt / kFadeSeconds);
    if (side.Level <= 0) return side.Handle.Stop(0);

    const float distance = wish.IsOutside ? kBehindWalls : kOpen;
    DirectX::XMFLOAT3 place = system->Spatial().Listener.Position;
    place.x += distance * std::sin(kTau * wish.Heading);
    place.z += distance * std::cos(kTau * wish.Heading);
    // Starts the sound at first, and again whenever its handle no longer plays while a level is
    // left.
    if (!side.Handle.IsPlaying()) side.Handle = system->Play3D(wish.Sound, {place, {}}, {.FadeIn = kFadeSeconds});
    side.Handle.SetPosition(place);
    side.Handle.SetVolume(side.Level, 0.05f);
    side.Handle.SetPitch(wish.Pitch);
}

void WeatherSounds::Stop() {
    for (Side& side : m_Sides) side.Handle.Stop(0.2f);
    m_Sides = {};
}
