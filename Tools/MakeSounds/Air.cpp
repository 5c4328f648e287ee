/*
 * Synthesizes the sounds of the open air, from wind and rain to fire, steam and far guns, almost
 * wholly out of filtered noise. Each maker derives its random choices from a seed, layers its
 * parts with Add, and ends in Finish or, if it repeats, in MakeLoop and FinishLoop. A loop is
 * rendered longer than it is meant to last by the overlap that MakeLoop then receives. Flames is
 * the exception: it returns raw samples, which WreckFire and Blaze end in their own ways.
 * AirRecipes binds the makers to names, loudness and reach.
 */
#include "Recipes.h"

#include <cmath>

using namespace Synth;

namespace {

/// Air over open ground, with a voice of its own where it finds an edge.
Samples Wind(Seed seed) {
    const float overlap = 1.2f, length = 5.5f + overlap;
    // Swings around middle by up to width. The inner sine shifts the phase by as much as 0.7
    // radians, so the swing doesn't repeat evenly.
    const auto wander = [](float middle, float width, float period) {
        return [=](float t) { return middle + width * std::sin(6.2832f * t / period + 0.7f * std::sin(t)); };
    };
    // The cutoff wanders between 260 and 580 Hz. The three layers have periods of 3.1, 4.3 and 2.7
    // seconds, so they don't swell together, and seeds of their own, so they aren't one noise
    // heard through three filters.
    Samples sound = Pass(Filter::Lowpass, WhiteNoise(length, seed), wander(420, 160, 3.1f));
    Add(sound, Pass(Filter::Bandpass, WhiteNoise(length, seed + 1), wander(560, 170, 4.3f), 7), 0.35f);
    Add(sound, Pass(Filter::Bandpass, WhiteNoise(length, seed + 2), wander(1500, 500, 2.7f), 1), 0.16f);
    // Two passes in a row cut more steeply than one.
    sound = Pass(Filter::Lowpass, Pass(Filter::Lowpass, sound, 2400), 2400);
    return FinishLoop(MakeLoop(Pass(Filter::Highpass, sound, 90), overlap));
}

/// Countless drops far away, and some near ones.
Samples Rain(Seed seed) {
    const float overlap = 0.5f, length = 3.5f + overlap;
    Samples sound = Pass(Filter::Bandpass, WhiteNoise(length, seed), 3800, 0.4f);
    for (int layer = 0; layer < 4; ++layer) { // each layer thins out: four that begin in turn don't
        const auto drop = [](Seed s) {
            return Shape(Pass(Filter::Bandpass, WhiteNoise(0.01f, s), Between(1800, 6500, s), 3),
                         Burst(0.0004f, 0.009f));
        };
        const Samples drops = Scatter(length, 160, drop, seed + 1000 * static_cast<Seed>(layer + 1));
        // Layer 2, for instance, is read from the middle of its buffer and wraps round to its
        // beginning, so its thin end falls elsewhere than that of layer 0.
        const std::size_t first = drops.size() * static_cast<std::size_t>(layer) / 4;
        // The second condition guards the read when the drops come out shorter, and keeps an empty
        // buffer away from the modulo below.
        for (std::size_t i = 0; i < sound.size() && i < drops.size(); ++i)
            sound[i] += 1.4f * drops[(i + first) % drops.size()];
    }
    sound = Pass(Filter::Lowpass, Pass(Filter::Lowpass, sound, 5200), 5200);
    return FinishLoop(MakeLoop(sound, overlap));
}

/// The same drops on plates above one's head.
Samples RainOnHull(Seed seed) {
    const float overlap = 0.3f, length = 2.6f + overlap;
    Samples sound = Pass(Filter::Bandpass, WhiteNoise(length, seed), 520, 0.7f);
    for (float& sample : sound) sample *= 0.25f;
    Noise noise(seed + 1);
    // With noise within ±1 the drops follow each other by 4 to 18 ms. The fixed 4 ms guarantee
    // that the loop ends, and the margin of 0.06 leaves room for a strike of 0.05 seconds.
    for (float at = 0; at < length - 0.06f; at += 0.004f + 0.014f * std::abs(noise())) {
        // A new seed for each drop, or they would all ring with the same modes.
        ++seed;
        // The product of two draws is mostly small: many light drops near 0.25, few near 0.5.
        const float weight = 0.25f + 0.25f * std::abs(noise() * noise());
        Add(sound, Strike(0.05f, MetalModes(Between(380, 1100, seed), 4, 0.04f, seed)), weight, at);
    }
    sound.resize(static_cast<std::size_t>(length * kRate));
    return FinishLoop(MakeLoop(Pass(Filter::Lowpass, sound, 2600), overlap));
}

/// The draught, and now and then something that bursts.
Samples Flames(float seconds, float draught, float flutter, Seed seed) {
    // The level moves between draught * (1 - 2 * flutter) and draught: 0.4 to 1 for the wreck,
    // 2.52 to 3 for the blaze.
    Samples sound = Shape(Pass(Filter::Lowpass, WhiteNoise(seconds, seed), 330), [=](float t) {
        return draught * (1 - flutter + flutter * std::sin(23 * t + 3 * std::sin(7 * t)));
    });
    Noise noise(seed + 1);
    for (float at = 0; at < seconds - 0.05f; at += 0.01f + 0.09f * std::abs(noise())) {
        ++seed;
        // Squared once more below, so that loud cracks stay rare: a weight of 0.5 gives 0.3 + 0.75
        // = 1.05, a weight of 1 gives 3.3. The draught doesn't scale them, which is why they sink
        // into the roar of a blaze.
        const float weight = noise() * noise();
        Add(sound,
            Shape(Pass(Filter::Bandpass, WhiteNoise(0.03f, seed), Between(700, 3000, seed), 2), Burst(0.0005f, 0.02f)),
            0.3f + 3 * weight * weight, at);
    }
    sound.resize(static_cast<std::size_t>(seconds * kRate));
    return Pass(Filter::Lowpass, Pass(Filter::Lowpass, sound, 2300), 2300);
}

/// What is left in a wreck.
Samples WreckFire(Seed seed) {
    // constexpr, so that the lambda may use both without capturing them.
    constexpr float kSeconds = 2.3f, kOverlap = 0.5f;
    return Finish(Shape(Flames(kSeconds, 1, 0.3f, seed), [](float t) {
        // Square-root ramps at both ends: a quarter of the way in, the level is already a half.
        // Where the end of one take lies over the beginning of another for kOverlap seconds, their
        // powers add up to a constant.
        return std::sqrt(std::min({1.0f, t / kOverlap, (kSeconds - t) / kOverlap}));
    }));
}

/// A building that burns: more roar than crackle, and so even that its loop shows no pattern.
Samples Blaze(Seed seed) {
    constexpr float kOverlap = 0.6f;
    return FinishLoop(MakeLoop(Flames(2.3f + kOverlap, 3, 0.08f, seed), kOverlap));
}

/// A boiler's vent: what rushes out throbs with the pipe.
Samples Steam(Seed seed) {
    constexpr float kOverlap = 0.3f, kLength = 1.2f + kOverlap;
    Samples sound = Pass(Filter::Bandpass, WhiteNoise(kLength, seed), 1900, 0.5f);
    Add(sound, Pass(Filter::Bandpass, WhiteNoise(kLength, seed + 1), 420, 2), 0.7f);
    // A throb of 12 percent, about six times a second, whose pace the slower inner sine keeps
    // shifting.
    sound = Shape(Pass(Filter::Lowpass, Pass(Filter::Lowpass, sound, 2300), 2300),
                  [](float t) { return 1 + 0.12f * std::sin(37 * t + 2 * std::sin(5 * t)); });
    return FinishLoop(MakeLoop(sound, kOverlap));
}

/// A heavy gun beyond the hills: the blow comes first, then every slope gives it back.
Samples DistantGun(float pitch, float seconds, float spread, Seed seed) {
    // For a pitch of 110 the noise's cutoff falls from 660 to 220 Hz, and the tone added below it
    // from 176 to 88 Hz.
    Samples blow =
        Shape(Pass(Filter::Lowpass, WhiteNoise(0.5f, seed), Glide(6 * pitch, 2 * pitch, 0.15f)), Burst(0.012f, 0.45f));
    Add(blow, Shape(Sweep(0.4f, Glide(1.6f * pitch, 0.8f * pitch, 0.12f)), Burst(0.01f, 0.35f)), 0.5f);
    // The echoes gather in a buffer of their own, since they are diffused later and the direct
    // blow is not.
    Samples slopes = Silence(seconds);
    Noise noise(seed + 1);
    // The first echo waits for one spread, which leaves the blow alone at the start. With noise
    // within ±1 the steps are 0.3 to 1.3 spreads, so they stay positive and the loop ends.
    for (float at = spread; at < 0.75f * seconds; at += spread * (0.8f + 0.5f * noise())) {
        // Later echoes are duller and weaker. Halfway through, with a pitch of 110, the cutoff is
        // 110 * 4.25 = 467.5 Hz and the gain has a factor of 0.25.
        const float share = at / seconds;
        Add(slopes, Pass(Filter::Lowpass, blow, pitch * (7 - 5.5f * share)),
            (0.55f + 0.35f * noise()) * (1 - share) * (1 - share), at);
    }
    Samples sound = blow;
    Add(sound, Diffuse(slopes, 0.9f * seconds, 0.5f), 1.1f);
    Add(sound, slopes, 0.35f);
    // Cuts off what the last echoes and the diffusion add beyond the length asked for.
    sound.resize(static_cast<std::size_t>(seconds * kRate));
    // Small loudspeakers lose the thunder's ground: what they keep has to carry it.
    Add(sound, Pass(Filter::Bandpass, sound, 3.2f * pitch, 0.5f), 2);
    return Finish(Drive(sound, 1.3f), 0.4f * seconds);
}

} // namespace

// Three helpers hold what a family of sounds has in common, so that the table below shows the
// differences. Designated initializers have to follow the order in which Recipe declares its
// members, and members left out keep their defaults.
std::vector<Recipe> AirRecipes() {
    // Takes a plain function pointer, so a lambda with captures doesn't fit here. The guns need
    // one and have their own helper.
    const auto air = [](const char* name, Samples (*make)(Seed), float loudness) {
        return Recipe{.Name = name,
                      .Make = make,
                      .Loop = true,
                      .IsNoisy = true,
                      .Bus = "Ambience",
                      .Loudness = loudness,
                      .Priority = 72,
                      .MaxInstances = 3,
                      .Carries = {.MaxDistance = 1000, .Dulling = 10, .Reverb = 0, .IsAir = true}};
    };
    const auto source = [](const char* name, Samples (*make)(Seed), float loudness, Reach reach) {
        return Recipe{.Name = name,
                      .Make = make,
                      .Loop = true,
                      .IsNoisy = true,
                      .Bus = "Ambience",
                      .Loudness = loudness,
                      .Priority = 35,
                      .MaxInstances = 4,
                      .Carries = reach};
    };
    const auto distant = [](const char* name, float pitch, float seconds, float spread, float loudness, int instances,
                            float minDistance) {
        // The lambda copies pitch, seconds and spread, because the recipe outlives this call. The
        // values of Carries go by position and depend on the order of Reach's members.
        return Recipe{.Name = name,
                      .Make = [=](Seed seed) { return DistantGun(pitch, seconds, spread, seed); },
                      .Takes = 2,
                      .Loudness = loudness,
                      .VolumeVariation = 0.1f,
                      .PitchVariation = 0.08f,
                      .Priority = 40,
                      .MaxInstances = instances,
                      .Carries = {minDistance, 6000, 0.4f, 1, 0.5f}};
    };
    // The two guns share one maker: the automatic one is higher and shorter, and its echoes come
    // closer together, at a spread of 0.11 instead of 0.19 seconds.
    return {
        air("Wind", Wind, -30),
        air("Rain", Rain, -30),
        air("RainOnHull", RainOnHull, -31),
        {.Name = "WreckFire",
         .Make = WreckFire,
         .Takes = 2,
         .Loudness = -24,
         .VolumeVariation = 0.1f,
         .PitchVariation = 0.15f,
         .Priority = 35,
         .MaxInstances = 6,
         .Carries = {25, 400, 0.6f}},
        source("Blaze", Blaze, -26, {.MinDistance = 30, .MaxDistance = 600, .Rolloff = 0.6f, .Towers = true}),
        source("Steam", Steam, -33, {.MinDistance = 40, .MaxDistance = 500, .Rolloff = 0.6f, .Towers = true}),
        distant("CannonRoll", 110, 2.8f, 0.19f, -22, 5, 160),
        distant("AutomaticRoll", 170, 1.1f, 0.11f, -29, 5, 130),
    };
}
