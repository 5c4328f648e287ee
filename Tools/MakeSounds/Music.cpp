#include "Recipes.h"

#include <cmath>

using namespace Synth;

// A slow march in D minor: the machines come over the ridge. Two bars of drums and a drone, two more with an engine's
// figure, then a brass line, played twice, the second time with horns above it. The end runs into the start.

namespace {

constexpr float kBeat = 60.0f / 76, kBar = 4 * kBeat;
constexpr int kIntro = 4, kVerse = 8, kBars = kIntro + 2 * kVerse;

/// The brass plays, and everything else with it.
bool IsFull(int bar) {
    return bar >= kIntro && bar < kBars - 4;
}
/// Of the four chords; the last two of them lead from the end and the intro back to the first.
int ChordOf(int bar) {
    return (bar + kVerse - kIntro) / 2 % 4;
}

float Note(int semitonesFromD) {
    return 73.416f * std::pow(2.0f, static_cast<float>(semitonesFromD) / 12);
}

struct Stereo {
    Samples Left, Right;

    void Add(const Samples& part, float level, float at, float pan) {
        // Late parts wrap to the beginning, so that the loop has no edge.
        const std::size_t length = static_cast<std::size_t>(kBars * kBar * kRate);
        if (Left.empty()) Left.resize(length), Right.resize(length);
        const std::size_t first = static_cast<std::size_t>(at * kRate);
        for (std::size_t i = 0; i < part.size(); ++i) {
            Left[(first + i) % length] += part[i] * level * std::min(1.0f, 1 - pan);
            Right[(first + i) % length] += part[i] * level * std::min(1.0f, 1 + pan);
        }
    }
};

Curve Swell(float seconds, float attack, float release) {
    return [=](float t) { return std::min({1.0f, t / attack, std::max(0.0f, (seconds - t) / release)}); };
}

/// Makes room for the low drum, which strikes on the first beat and the off-beat after the third.
float Duck(float seconds) {
    const float beat = std::fmod(seconds / kBeat, 4.0f), since = beat < 2.5f ? beat : beat - 2.5f;
    return 1 - 0.45f * std::exp(-5 * since);
}

Samples Pad(float frequency, float seconds, float bright, Seed seed) {
    Samples sound = Buzz(
        seconds, [=](float) { return frequency * 1.003f; }, 0.93f);
    Synth::Add(sound, Buzz(
                          seconds, [=](float) { return frequency * 0.997f; }, 0.93f));
    Synth::Add(sound, Pass(Filter::Bandpass, WhiteNoise(seconds, seed), frequency * 6, 2), 0.25f);
    sound = Pass(Filter::Lowpass, sound, [=](float t) { return bright * (0.7f + 0.3f * std::sin(0.8f * t)); });
    return Shape(Shape(sound, Duck), Swell(seconds, 0.5f, 1.1f));
}

Samples Brass(float frequency, float seconds) {
    Samples sound = Buzz(
        seconds, [=](float t) { return frequency * (1 + 0.004f * std::sin(32 * t) * std::min(1.0f, t)); }, 0.97f);
    sound = Pass(
        Filter::Lowpass, sound, [=](float t) { return 700 + 5200 * std::min(1.0f, t / 0.12f) * std::exp(-0.6f * t); },
        1.1f);
    Synth::Add(sound, Pass(Filter::Bandpass, sound, 1150, 1.2f), 1.2f); // the bell
    return Shape(sound, Swell(seconds, 0.06f, 0.25f));
}

/// One stroke of an engine, for the figure that drives the march.
Samples Engine(float frequency) {
    Samples sound = Buzz(
        0.3f, [=](float) { return frequency; }, 0.97f);
    return Shape(Pass(Filter::Lowpass, sound, Glide(3200, 500, 0.16f), 1.6f), Burst(0.006f, 0.34f));
}

/// The stick slaps, the skin rings, the barrel booms.
Samples WarDrum(float low, Seed seed) {
    Samples sound = Shape(Sweep(1.1f, Glide(low * 2.2f, low, 0.07f)), Burst(0.002f, 0.7f));
    Synth::Add(sound, Strike(0.8f, SkinModes(low * 3.2f, 0.6f)), 1.5f);
    Synth::Add(
        sound,
        Shape(Pass(Filter::Bandpass, WhiteNoise(0.2f, seed), Glide(3600, 1100, 0.06f), 0.7f), Burst(0.0008f, 0.16f)),
        4.5f);
    return Echoes(Drive(sound, 0.9f), 0.9f, 0.07f, 0.2f, seed);
}

Samples Anvil(Seed seed) {
    return Echoes(Strike(0.9f, MetalModes(520, 12, 0.7f, seed)), 0.8f, 0.08f, 0.25f, seed + 1);
}

/// A hull plate, struck and left to ring.
Samples Plate(Seed seed) {
    Samples sound = Strike(3, MetalModes(174, 22, 2.8f, seed));
    return Shape(sound, [](float t) { return std::min(1.0f, 0.4f + 8 * t); });
}

/// Steam from a valve.
Samples Valve(Seed seed) {
    return Shape(Pass(Filter::Bandpass, WhiteNoise(0.16f, seed), 4800, 0.7f), Burst(0.008f, 0.15f));
}

} // namespace

Samples ComposeTitleTheme() {
    Stereo mix;
    // i - VI - iv - V, two bars each.
    const int roots[] = {0, -4, 5, -5};
    const int chords[4][3] = {{12, 15, 19}, {8, 12, 15}, {5, 8, 12}, {7, 11, 14}};
    for (int bar = 0; bar < kBars; bar += 2) {
        const int step = ChordOf(bar);
        const float at = static_cast<float>(bar) * kBar, length = 2 * kBar + 1;
        const bool isFull = IsFull(bar);
        mix.Add(Pad(Note(roots[step] - (roots[step] > 0 ? 12 : 0)), length, isFull ? 1600 : 1000, 301), 0.09f, at, 0);
        for (int voice = 0; voice < 3; ++voice)
            mix.Add(Pad(Note(chords[step][voice]), length, isFull ? 5200 : 3400, 302 + static_cast<Seed>(voice)), 0.07f,
                    at, 0.7f * static_cast<float>(voice - 1));
    }

    const Samples low = WarDrum(46, 311), high = WarDrum(78, 312), anvil = Anvil(313), plate = Plate(314);
    for (int bar = 0; bar < kBars; ++bar) {
        const float at = static_cast<float>(bar) * kBar;
        const bool isFull = IsFull(bar);
        const float level = bar < 2 ? 0.55f : 0.75f;
        mix.Add(low, level, at, 0);
        mix.Add(low, level * 0.7f, at + 2.5f * kBeat, 0.1f);
        if (bar >= 2) {
            mix.Add(high, level * 0.5f, at + 1.5f * kBeat, -0.35f);
            mix.Add(high, level * 0.6f, at + 3 * kBeat, 0.35f);
            if (bar % 4 == 3)
                for (int i = 0; i < 4; ++i)
                    mix.Add(high, level * (0.3f + 0.08f * static_cast<float>(i)),
                            at + (3 + 0.25f * static_cast<float>(i)) * kBeat, -0.3f + 0.2f * static_cast<float>(i));
        }
        if (bar % 2 == 0) mix.Add(plate, isFull ? 0.16f : 0.13f, at, -0.5f);
        for (const float beat : {1.0f, 3.0f})
            if (isFull || beat == 1) mix.Add(anvil, isFull ? 0.2f : 0.14f, at + beat * kBeat, 0.6f);
        if (bar < 2 || bar >= kBars - 2) continue;
        const int figure[] = {0, 0, 12, 0, 0, 7, 0, 12};
        for (int i = 0; i < 8; ++i) {
            const float when = at + 0.5f * static_cast<float>(i) * kBeat, side = i % 2 ? 0.4f : -0.4f;
            mix.Add(Engine(Note(roots[ChordOf(bar)] + figure[i])), isFull ? 0.2f : 0.15f, when, side);
            mix.Add(Valve(330 + static_cast<Seed>(i)), i % 2 ? 0.4f : 0.18f, when, -side);
        }
    }

    struct Tone {
        int Pitch;
        float Beats;
    };
    const Tone melody[] = {{12, 3}, {14, 1}, {15, 4}, {12, 3}, {10, 1}, {8, 4},
                           {17, 3}, {15, 1}, {12, 4}, {14, 2}, {11, 2}, {7, 4}};
    for (const int start : {kIntro, kIntro + kVerse}) {
        float at = static_cast<float>(start) * kBar;
        for (const Tone& tone : melody) {
            const float seconds = tone.Beats * kBeat + 0.15f;
            mix.Add(Echoes(Brass(Note(tone.Pitch), seconds), 0.7f, 0.09f, 0.14f, 321), 0.17f, at, -0.15f);
            mix.Add(Brass(Note(tone.Pitch - 12), seconds), 0.08f, at, 0.2f);
            if (start != kIntro)
                mix.Add(Echoes(Brass(Note(tone.Pitch + 12), seconds), 0.7f, 0.09f, 0.2f, 322), 0.085f, at, 0.5f);
            at += tone.Beats * kBeat;
        }
    }

    float peak = 0;
    for (std::size_t i = 0; i < mix.Left.size(); ++i)
        peak = std::max({peak, std::abs(mix.Left[i]), std::abs(mix.Right[i])});
    Samples result;
    for (std::size_t i = 0; i < mix.Left.size(); ++i)
        for (const float side : {mix.Left[i], mix.Right[i]})
            result.push_back(0.85f * std::tanh(1.4f * side / peak) / std::tanh(1.4f));
    return result;
}
