/*
 * Composes the looping title theme and three short pieces for synthesised instruments.
 * ComposeTitleTheme walks through kForm, and for each section the Play functions place chords,
 * drums, engines and tune at absolute times in one Hall. The Hall gathers a direct stereo sound
 * and a mono send; Ring turns the send into reverb, so it has to run once, after the last section
 * and before the peak is measured. Whatever sounds past the end is folded back into the loop.
 * Pitches are semitones above a low D until Note turns them into hertz.
 */
#include "Recipes.h"

#include "Audio/Reverb.h"

#include <array>
#include <cmath>

using namespace Synth;

// A march in D minor: the machines come over the ridge.
//
//     opening  a horn calls over a drone, drums far off; played once
//     march    the tune in low brass over drums and an engine's figure
//     again    horns double it, strings answer
//     waiting  the drums fall back to a pulse, calls climb, everything holds its breath
//     charge   the tune with all hands and a choir
//     past     they have gone by; the march comes round again

namespace {

// At 84 beats a minute a beat lasts 0.714 s and a bar of four beats 2.857 s.
constexpr float kBeat = 60.0f / 84, kBar = 4 * kBeat;

enum class Part { Opening, March, Again, Waiting, Charge, Past };
struct Section {
    Part Name;
    int First, Bars;
    float Force; ///< Of drums and basses.
};
// Each section begins where the one before it ends: the march starts at bar 4 and has 8 bars, so
// the next starts at 12.
constexpr std::array<Section, 6> kForm{{{Part::Opening, 0, 4, 0.5f},
                                        {Part::March, 4, 8, 0.75f},
                                        {Part::Again, 12, 8, 0.9f},
                                        {Part::Waiting, 20, 8, 0.5f},
                                        {Part::Charge, 28, 8, 1},
                                        {Part::Past, 36, 4, 0.6f}}};
// kBars is the sum of the sections and kLoopBar the first bar of the march. Change them along with
// kForm, or Hall folds the music in the wrong place. The loop starts 11.43 s into a piece of
// 114.29 s.
constexpr int kBars = 40, kLoopBar = 4;

/// Two bars each: the bass, and three voices above it, in semitones from the D below the bass stave.
struct Chord {
    int Root;
    std::array<int, 3> Voices;
};
// Four chords of two bars fill a section of eight. The voices move in small steps: from D minor at
// 12, 15, 19 to B flat at 12, 15, 20 only the top one shifts.
constexpr std::array<Chord, 4> kTuneChords{
    {{0, {12, 15, 19}}, {-4, {12, 15, 20}}, {5, {12, 17, 20}}, {-5, {11, 14, 19}}}};
constexpr std::array<Chord, 4> kWaitingChords{
    {{-4, {12, 15, 20}}, {-2, {14, 17, 22}}, {2, {14, 17, 20}}, {-5, {14, 19, 23}}}};
constexpr std::array<Chord, 2> kDroneChords{{{0, {12, 15, 19}}, {0, {12, 14, 19}}}};

Chord ChordAt(const Section& section, int bar) {
    // In the march, bars 4 and 5 take the first chord, bars 6 and 7 the second. The two sections
    // of four bars, the opening and the last, get the drone.
    const std::size_t pair = static_cast<std::size_t>(bar - section.First) / 2;
    if (section.Name == Part::Waiting) return kWaitingChords[pair % 4];
    if (section.Bars == 4) return kDroneChords[pair % 2];
    return kTuneChords[pair % 4];
}

struct Tone {
    int Pitch;
    float Beats;
};
constexpr int kRest = -100;
// Beats add up to 32 here and in kAnswer and kCalls, for eight bars, and to 16 in kFarCall, for
// four. Any other sum would leave a gap or run into the next section.
constexpr Tone kTune[] = {{12, 1.5f}, {14, 0.5f}, {15, 1}, {12, 1},    {19, 3},    {17, 0.5f}, {15, 0.5f},
                          {15, 1.5f}, {17, 0.5f}, {19, 1}, {15, 1},    {12, 4},    {17, 1.5f}, {19, 0.5f},
                          {20, 1},    {17, 1},    {24, 3}, {22, 0.5f}, {20, 0.5f}, {19, 1.5f}, {20, 0.5f},
                          {19, 1},    {17, 1},    {14, 2}, {11, 2}};
constexpr Tone kAnswer[] = {{kRest, 4}, {27, 2}, {26, 2}, {kRest, 4}, {24, 2}, {20, 2},
                            {kRest, 4}, {29, 2}, {27, 2}, {kRest, 4}, {26, 2}, {31, 2}};
constexpr Tone kCalls[] = {{kRest, 2}, {12, 0.5f}, {15, 1.5f}, {20, 4}, {kRest, 2}, {10, 0.5f}, {17, 1.5f}, {22, 4},
                           {kRest, 2}, {14, 0.5f}, {20, 1.5f}, {26, 4}, {23, 2},    {24, 1},    {26, 1},    {31, 4}};
constexpr Tone kFarCall[] = {{kRest, 4}, {12, 1.5f}, {14, 0.5f}, {15, 2}, {kRest, 2}, {12, 1.5f}, {14, 0.5f}, {19, 4}};

float Note(int semitones) {
    // An octave doubles the frequency: 12 gives 146.8 Hz, and -5 gives 55 Hz.
    return 73.416f * std::pow(2.0f, static_cast<float>(semitones) / 12);
}

/// The piece as it grows: what is heard straight, and what the hall gets.
struct Hall {
    Samples Left, Right, Send;

    Hall() {
        const std::size_t length = static_cast<std::size_t>(kBars * kBar * kRate);
        Left.resize(length), Right.resize(length), Send.resize(length);
    }
    /// What rings past the end rings on where the loop goes on.
    static std::size_t Wrap(std::size_t frame) {
        constexpr auto kEnd = static_cast<std::size_t>(kBars * kBar * kRate);
        constexpr auto kLoop = static_cast<std::size_t>(kLoopBar * kBar * kRate);
        // The first frame past the end lands on the first frame of the march. The remainder keeps
        // even a very long tail inside the loop, and the opening gets none of it.
        return frame < kEnd ? frame : kLoop + (frame - kEnd) % (kEnd - kLoop);
    }
    void Add(const Samples& part, float level, float at, float pan, float distance) {
        const std::size_t first = static_cast<std::size_t>(at * kRate);
        for (std::size_t i = 0; i < part.size(); ++i) {
            const std::size_t frame = Wrap(first + i);
            const float sample = part[i] * level;
            // The side panned towards stays at full level and the other drops: a pan of 0.5 gives
            // 0.5 left and 1 right. A distance of 1 halves the direct sound and sends the part to
            // the hall in full, so far things are mostly echo.
            Left[frame] += sample * (1 - 0.5f * distance) * std::min(1.0f, 1 - pan);
            Right[frame] += sample * (1 - 0.5f * distance) * std::min(1.0f, 1 + pan);
            Send[frame] += sample * distance;
        }
    }
    void Ring() {
        Engine::Reverb reverb(kRate);
        reverb.SetParams({.Decay = 2.8f, .Damping = 0.6f, .Wet = 0.5f, .PreDelay = 0.03f}, true);
        Samples input = Pass(Filter::Highpass, Send, 140);
        // Four more seconds of silence let a decay of 2.8 s run out; Wrap then carries that tail
        // into the loop.
        input.resize(input.size() + 4 * kRate);
        Samples wet(2 * input.size());
        reverb.Process(input.data(), wet.data(), static_cast<std::uint32_t>(input.size()));
        for (std::size_t i = 0; i < input.size(); ++i) {
            Left[Wrap(i)] += wet[2 * i];
            Right[Wrap(i)] += wet[2 * i + 1];
        }
    }
};

// The lower ramp wins, so a short note never gets to full level: 0.55 s with an attack of 0.35 and
// a release of 0.6 peaks at about 0.58. The inner maximum keeps the curve from going negative past
// the end.
Curve Swell(float seconds, float attack, float release) {
    return [=](float t) { return std::min({1.0f, t / attack, std::max(0.0f, (seconds - t) / release)}); };
}

// ---- Instruments ---------------------------------------------------------------------------------------------------

/// Several players who never quite agree.
Samples Strings(float frequency, float seconds, float bright, Seed seed) {
    Samples sound = Silence(seconds);
    for (Seed player = 0; player < 4; ++player) {
        // The players are tuned 0.63 and 0.21 percent below and above the note: at 440 Hz the
        // outer two play about 437.2 and 442.8. Their vibratos differ in phase too, and the seed
        // picks only the speed.
        const float apart = 0.0042f * (static_cast<float>(player) - 1.5f), rate = Between(4.6f, 5.8f, seed + player);
        Synth::Add(
            sound,
            Buzz(
                seconds,
                [=](float t) { return frequency * (1 + apart + 0.003f * std::sin(6.2832f * rate * t + apart * 900)); },
                0.95f),
            0.5f);
    }
    sound = Pass(Filter::Lowpass, sound, bright, 0.6f);
    return Shape(sound, Swell(seconds, 0.35f, 0.6f));
}

/// Voices on "oh".
Samples Choir(float frequency, float seconds, Seed seed) {
    // The bands stay put whatever the note is, as those of a mouth do, and this turns strings into
    // a vowel. All three filter the same strings, so they fuse into one voice.
    const Samples throats = Strings(frequency, seconds, 4200, seed);
    Samples sound = Pass(Filter::Bandpass, throats, 430, 4);
    Synth::Add(sound, Pass(Filter::Bandpass, throats, 820, 5), 0.7f);
    Synth::Add(sound, Pass(Filter::Bandpass, throats, 2700, 6), 0.25f);
    return sound;
}

/// The harder it is blown, the brighter; it finds its pitch from below.
Samples Brass(float frequency, float seconds, float force) {
    // The note starts 2 percent flat and closes in within a few hundredths of a second, while the
    // vibrato takes a whole second to reach its full width.
    const Curve pitch = [=](float t) {
        return frequency * (1 - 0.02f * std::exp(-t / 0.025f) + 0.004f * std::sin(32 * t) * std::min(1.0f, t));
    };
    Samples sound = Buzz(seconds, pitch, 0.97f);
    Synth::Add(sound,
               Buzz(
                   seconds, [=](float t) { return 1.0035f * pitch(t); }, 0.97f),
               0.7f);
    // The cut-off opens within 0.07 s, then settles: at a force of 1 it peaks near 4620 Hz and
    // sinks towards 2570, at 0.35 it sinks towards 1225.
    sound = Pass(
        Filter::Lowpass, sound,
        [=](float t) { return 500 + 4600 * force * std::min(1.0f, t / 0.07f) * (0.45f + 0.55f * std::exp(-3 * t)); },
        0.9f);
    Synth::Add(sound, Pass(Filter::Bandpass, sound, 1150, 1.2f), 0.9f); // the bell
    return Shape(sound, Swell(seconds, 0.045f, 0.14f));
}

/// One stroke of an engine, for the figure that drives the march.
Samples Piston(float frequency) {
    // A stroke of 0.3 s is over before the next one is due, half a beat or 0.357 s later.
    const Samples sound = Buzz(
        0.3f, [=](float) { return frequency; }, 0.97f);
    return Shape(Pass(Filter::Lowpass, sound, Glide(3200, 500, 0.16f), 1.6f), Burst(0.006f, 0.34f));
}

/// The stick slaps, the skin rings, the barrel booms.
Samples WarDrum(float low, Seed seed) {
    // The seed changes only the stick's noise. A drum of 46 Hz drops into its note from 101 Hz,
    // and its skin is tuned to 147 Hz.
    Samples sound = Shape(Sweep(1.1f, Glide(low * 2.2f, low, 0.07f)), Burst(0.002f, 0.7f));
    Synth::Add(sound, Strike(0.8f, SkinModes(low * 3.2f, 0.6f)), 1.5f);
    Synth::Add(
        sound,
        Shape(Pass(Filter::Bandpass, WhiteNoise(0.2f, seed), Glide(3600, 1100, 0.06f), 0.7f), Burst(0.0008f, 0.16f)),
        4.5f);
    return Drive(sound, 0.9f);
}

/// A field drum's stroke: the skin, and the wires under it.
Samples Snare(Seed seed) {
    Samples sound = Shape(Pass(Filter::Bandpass, WhiteNoise(0.22f, seed), 3100, 0.5f), Burst(0.001f, 0.17f));
    return Synth::Add(sound, Strike(0.15f, SkinModes(185, 0.12f)), 0.5f);
}

/// A hull plate, struck and left to ring.
Samples Plate(Seed seed) {
    const Samples sound = Strike(3, MetalModes(174, 22, 2.8f, seed));
    // The plate starts at 0.4 and is full after 0.075 s, so it swells instead of banging.
    return Shape(sound, [](float t) { return std::min(1.0f, 0.4f + 8 * t); });
}

/// Steam from a valve.
Samples Valve(Seed seed) {
    return Shape(Pass(Filter::Bandpass, WhiteNoise(0.16f, seed), 4800, 0.7f), Burst(0.008f, 0.15f));
}

// ---- Players -------------------------------------------------------------------------------------------------------

template <std::size_t N, typename Play>
void PlayTones(const Tone (&tones)[N], int bar, Play play) {
    float at = static_cast<float>(bar) * kBar;
    for (const Tone& tone : tones) {
        // A rest moves the time on without a call. It is tested before the player transposes, so
        // kRest can't be shifted into a real pitch.
        if (tone.Pitch != kRest) play(tone.Pitch, at, tone.Beats * kBeat);
        at += tone.Beats * kBeat;
    }
}

void PlayChords(Hall& hall, const Section& section) {
    const bool isFull = section.Name == Part::Charge || section.Name == Part::Again;
    for (int bar = section.First; bar < section.First + section.Bars; bar += 2) {
        const Chord chord = ChordAt(section, bar);
        // Half a second more than two bars lets each chord fade while the next one swells in.
        const float at = static_cast<float>(bar) * kBar, length = 2 * kBar + 0.5f;
        // While waiting, the upper voices grow from chord to chord: 1.3, 1.6, 1.9, 2.2.
        const float growth =
            section.Name == Part::Waiting ? 1.3f + 1.2f * static_cast<float>(bar - section.First) / 8 : 1;
        const Seed seed = 300 + static_cast<Seed>(bar);
        hall.Add(Strings(Note(chord.Root), length, 900, seed), 0.075f * section.Force, at, 0, 0.15f);
        for (std::size_t voice = 0; voice < 3; ++voice) {
            // The strings stand left, centre and right; the choir sings each voice from the
            // opposite side.
            const float pan = 0.65f * (static_cast<float>(voice) - 1);
            hall.Add(Strings(Note(chord.Voices[voice] + (isFull ? 12 : 0)), length, 2400 + 1600 * section.Force,
                             seed + 10 * static_cast<Seed>(voice)),
                     0.035f * growth, at, pan, 0.5f);
            if (section.Name == Part::Charge || section.Name == Part::Opening)
                hall.Add(Choir(Note(chord.Voices[voice] + 12), length, seed + 50 + static_cast<Seed>(voice)),
                         section.Name == Part::Charge ? 0.085f : 0.045f, at, -pan, 0.8f);
        }
    }
}

void PlayDrums(Hall& hall, const Section& section) {
    // The drums are rendered once, on the first call, and then shared by all sections, since the
    // same few strokes return in every bar.
    static const Samples s_Low = WarDrum(46, 311), s_High = WarDrum(78, 312), s_Plate = Plate(314);
    static const std::array<Samples, 3> s_Snares{Snare(315), Snare(316), Snare(317)};
    // Only the march, its repeat and the charge get past the continue below. The other sections
    // keep the first beat, a plate at the start of each four bars and, while waiting, a second
    // soft beat.
    const bool marches = section.Bars == 8 && section.Name != Part::Waiting;
    const float force = section.Force;
    for (int bar = section.First; bar < section.First + section.Bars; ++bar) {
        const float at = static_cast<float>(bar) * kBar;
        const int within = bar - section.First;
        hall.Add(s_Low, 0.62f * force, at, 0, 0.25f);
        if (within % 4 == 0) hall.Add(s_Plate, 0.15f * force, at, -0.5f, 0.6f);
        if (!marches) {
            if (section.Name == Part::Waiting) hall.Add(s_Low, 0.4f * force, at + 0.5f * kBeat, 0, 0.25f); // a heart
            continue;
        }
        hall.Add(s_Low, 0.45f * force, at + 2.5f * kBeat, 0.1f, 0.25f);
        hall.Add(s_High, 0.3f * force, at + 1.5f * kBeat, -0.35f, 0.3f);
        hall.Add(s_High, 0.38f * force, at + 3 * kBeat, 0.35f, 0.3f);
        // The field drum's figure: one, two-and, three, four-e-and-a.
        struct Stroke {
            float Beat, Level;
        };
        constexpr Stroke kFigure[] = {{0, 0.5f}, {1, 1},         {1.5f, 0.5f}, {1.75f, 0.4f}, {2, 0.55f},
                                      {3, 1},    {3.25f, 0.35f}, {3.5f, 0.5f}, {3.75f, 0.6f}};
        for (std::size_t i = 0; i < std::size(kFigure); ++i)
            hall.Add(s_Snares[i % 3], 0.13f * force * kFigure[i].Level, at + kFigure[i].Beat * kBeat, 0.2f, 0.35f);
        // The last of each four bars runs out in four quick strokes that grow from 0.22 to 0.43
        // and wander from left to right.
        if (within % 4 == 3)
            for (int i = 0; i < 4; ++i)
                hall.Add(s_High, force * (0.22f + 0.07f * static_cast<float>(i)),
                         at + (3 + 0.25f * static_cast<float>(i)) * kBeat, -0.3f + 0.2f * static_cast<float>(i), 0.3f);
    }
    if (section.Name != Part::Waiting) return;
    // Before the charge a roll grows out of nothing, and the air with it.
    const float roll = static_cast<float>(section.First + section.Bars - 2) * kBar;
    // 64 strokes an eighth of a beat apart fill the 8 beats of the last two bars. Squaring the
    // share holds the roll back: halfway through it has a quarter of its level.
    for (int i = 0; i < 64; ++i) {
        const float share = static_cast<float>(i) / 64;
        hall.Add(s_Snares[static_cast<std::size_t>(i) % 3], 0.17f * share * share,
                 roll + 0.125f * kBeat * static_cast<float>(i), 0.2f, 0.4f);
        if (i % 4 == 0)
            hall.Add(s_High, 0.35f * share * share, roll + 0.125f * kBeat * static_cast<float>(i), -0.2f, 0.3f);
    }
    // The band of noise climbs from 300 to 4300 Hz, and its envelope reaches 1 just as the charge
    // begins.
    hall.Add(Shape(Pass(
                       Filter::Bandpass, WhiteNoise(2 * kBar, 318), [](float t) { return 300 + 700 * t; }, 1.2f),
                   [](float t) { return t * t / (4 * kBar * kBar); }),
             0.22f, roll, 0, 0.5f);
}

void PlayEngines(Hall& hall, const Section& section) {
    constexpr int kFigure[] = {0, 0, 12, 0, 0, 7, 0, 12};
    if (section.Name == Part::Opening) return;
    const bool isWaiting = section.Name == Part::Waiting;
    for (int bar = section.First; bar < section.First + section.Bars; ++bar)
        for (int i = 0; i < 8; ++i) {
            const float at = static_cast<float>(bar) * kBar + 0.5f * static_cast<float>(i) * kBeat;
            const float side = i % 2 ? 0.4f : -0.4f;
            const int root = ChordAt(section, bar).Root;
            // The last section fades bar by bar: 1, 0.75, 0.5, 0.25.
            const float fade = section.Name == Part::Past ? 1 - 0.25f * static_cast<float>(bar - section.First) : 1;
            // While waiting, the pistons keep to the four beats and the chord's root; the valves
            // go on at each half beat.
            if (!isWaiting || i % 2 == 0)
                hall.Add(Piston(Note(root + (isWaiting ? 0 : kFigure[i]))), 0.19f * section.Force * fade, at, side,
                         0.1f);
            hall.Add(Valve(330 + static_cast<Seed>(i)), (i % 2 ? 0.2f : 0.09f) * fade, at, -side, 0.2f);
        }
}

void PlayTune(Hall& hall, const Section& section) {
    const auto brass = [&](int up, float level, float force, float pan, float distance) {
        // The player is called after brass has returned, so it copies its settings and refers only
        // to the hall. Notes last 0.08 s longer than written, which joins them up.
        return [=, &hall](int pitch, float at, float seconds) {
            hall.Add(Brass(Note(pitch + up), seconds + 0.08f, force), level, at, pan, distance);
        };
    };
    const auto strings = [&](int pitch, float at, float seconds) {
        hall.Add(Strings(Note(pitch), seconds + 0.4f, 4200, 360), 0.05f, at, 0.45f, 0.5f);
    };
    switch (section.Name) {
    case Part::Opening:
        return PlayTones(kFarCall, section.First, brass(12, 0.075f, 0.35f, 0.3f, 1));
    case Part::March:
        PlayTones(kTune, section.First, brass(0, 0.15f, 0.7f, -0.15f, 0.3f));
        return PlayTones(kTune, section.First, brass(-12, 0.07f, 0.6f, 0.2f, 0.3f));
    case Part::Again:
        PlayTones(kTune, section.First, brass(0, 0.14f, 0.85f, -0.15f, 0.3f));
        PlayTones(kTune, section.First, brass(12, 0.07f, 0.6f, 0.4f, 0.5f));
        return PlayTones(kAnswer, section.First, strings);
    case Part::Waiting:
        return PlayTones(kCalls, section.First, brass(0, 0.1f, 0.5f, 0.35f, 0.8f));
    case Part::Charge:
        PlayTones(kTune, section.First, brass(0, 0.15f, 1, -0.25f, 0.3f));
        PlayTones(kTune, section.First, brass(12, 0.11f, 1, 0.25f, 0.4f));
        PlayTones(kTune, section.First, brass(-12, 0.09f, 0.8f, 0, 0.3f));
        return PlayTones(kAnswer, section.First, strings);
    case Part::Past:
        return PlayTones(kFarCall, section.First, brass(0, 0.08f, 0.4f, -0.3f, 0.9f));
    }
}

/// The tune's first leap, answered by everybody; or what is left of it.
Samples Verdict(bool won) {
    Samples sound = WarDrum(46, 311);
    const auto play = [&](int pitch, float at, float seconds, float level) {
        // The strings added next double the brass an octave higher, at 0.3 of its level and a
        // little longer.
        Synth::Add(sound, Brass(Note(pitch), seconds, won ? 0.9f : 0.45f), level, at);
        Synth::Add(sound, Strings(Note(pitch + 12), seconds + 0.3f, 2600, 370), 0.3f * level, at);
    };
    if (won) {
        play(12, 0, 0.5f, 0.5f);
        play(19, 0.5f, 0.25f, 0.5f);
        for (const int pitch : {12, 16, 19, 24}) play(pitch, 0.75f, 1.7f, 0.32f); // in the major, at last
        Synth::Add(sound, WarDrum(46, 312), 0.9f, 0.75f);
    } else {
        // The chords sink from D and F to B flat and D, and end on a bare fifth, with no third to
        // make it major or minor.
        for (const int pitch : {12, 15}) play(pitch, 0, 0.7f, 0.35f);
        for (const int pitch : {8, 12}) play(pitch, 0.7f, 0.7f, 0.35f);
        for (const int pitch : {0, 7}) play(pitch, 1.4f, 1.2f, 0.4f);
    }
    return Finish(Synth::Add(sound, Diffuse(sound, 1.2f, 0.7f), 0.35f), 0.7f);
}

/// Behind the first card: the plate is struck, and a horn far off tries the tune's first leap.
Samples Call() {
    Samples sound = Shape(WarDrum(46, 311), [](float) { return 1.2f; });
    Synth::Add(sound, Plate(314), 0.35f);
    for (const int pitch : {0, 7, 12}) Synth::Add(sound, Strings(Note(pitch), 3.4f, 1100, 380), 0.16f);
    for (const int pitch : {12, 19, 24}) Synth::Add(sound, Choir(Note(pitch), 3.4f, 390), 0.22f);
    // This note ends at 1.45 s, exactly where the leap to the next one comes.
    Synth::Add(sound, Brass(Note(12), 0.75f, 0.5f), 0.25f, 0.7f);
    Synth::Add(sound, Brass(Note(19), 1.6f, 0.6f), 0.3f, 1.45f);
    return Finish(Synth::Add(sound, Diffuse(sound, 2.6f, 0.6f), 0.6f), 2);
}

} // namespace

std::vector<Recipe> MusicRecipes() {
    const auto piece = [](const char* name, const char* file, float loudness, std::function<Samples()> make) {
        return Recipe{.Name = name,
                      .Make = [make = std::move(make)](Seed) { return make(); },
                      .File = file,
                      .Bus = "Music",
                      .Loudness = loudness,
                      .Priority = 95,
                      .MaxInstances = 1};
    };
    return {piece("StudioSting", "title_theme_call.ogg", -17, Call),
            piece("MissionWon", "title_theme_won.ogg", -16, [] { return Verdict(true); }),
            piece("MissionLost", "title_theme_lost.ogg", -16, [] { return Verdict(false); })};
}

Theme ComposeTitleTheme() {
    Hall hall;
    for (const Section& section : kForm) {
        PlayChords(hall, section);
        PlayDrums(hall, section);
        PlayEngines(hall, section);
        PlayTune(hall, section);
    }
    hall.Ring();

    float peak = 0;
    for (std::size_t i = 0; i < hall.Left.size(); ++i)
        peak = std::max({peak, std::abs(hall.Left[i]), std::abs(hall.Right[i])});
    Theme theme;
    theme.LoopStart = kLoopBar * kBar;
    // Dividing by the peak keeps the input within 1, so the loudest sample comes out at 0.85 while
    // soft ones are lifted: half the peak becomes 0.64 instead of 0.425. One peak for both sides
    // keeps their balance.
    for (std::size_t i = 0; i < hall.Left.size(); ++i)
        for (const float side : {hall.Left[i], hall.Right[i]})
            theme.Stereo.push_back(0.85f * std::tanh(1.8f * side / peak) / std::tanh(1.8f));
    return theme;
}
