#pragma once

#include <cstdint>
#include <functional>
#include <vector>

// A small synthesiser. Every sound is a list of samples at kRate; functions of time take seconds.

namespace Synth {

inline constexpr int kRate = 44100;

using Samples = std::vector<float>;
using Seed = std::uint32_t; ///< Another seed, another recording of the same event.
using Curve = std::function<float(float seconds)>;

/// White noise from a fixed seed: the same sounds on every run.
class Noise {
public:
    explicit Noise(Seed seed) : m_State(seed * 2654435761u + 1) {}
    float operator()();

private:
    std::uint32_t m_State;
};

// ---- Sources -------------------------------------------------------------------------------------------------------

Samples Silence(float seconds);
Samples WhiteNoise(float seconds, Seed seed);
/// Sine whose frequency follows a curve, begun at a share of its wave.
Samples Sweep(float seconds, const Curve& frequency, float phase = 0);
/// A bright tone with many partials, kept free of aliasing; `shape` from 0 (sine) to 1 (saw).
Samples Buzz(float seconds, const Curve& frequency, float shape);
/// A struck body: every mode is a frequency, a level and the seconds until it has died away.
struct Mode {
    float Frequency, Level, Seconds;
};
Samples Strike(float seconds, const std::vector<Mode>& modes);
/// The modes of a metal plate or beam, higher ones weaker and shorter.
std::vector<Mode> MetalModes(float lowest, int count, float ring, Seed seed);
/// The modes of a stretched skin, struck off its centre.
std::vector<Mode> SkinModes(float lowest, float ring);
/// A number of the range that belongs to a seed.
float Between(float low, float high, Seed seed);
/// Many short sounds at irregular times, ever weaker; each is made from a seed of its own.
Samples Scatter(float seconds, float perSecond, const std::function<Samples(Seed)>& make, Seed seed);

// ---- Shaping -------------------------------------------------------------------------------------------------------

enum class Filter { Lowpass, Highpass, Bandpass };
Samples Pass(Filter filter, const Samples& input, const Curve& frequency, float resonance = 0.7f);
Samples Pass(Filter filter, const Samples& input, float frequency, float resonance = 0.7f);

/// Multiplies by a curve of time.
Samples Shape(Samples input, const Curve& gain);
/// Rises over `attack`, then falls to a thousandth over `fall` seconds.
Curve Burst(float attack, float fall);
/// From one value to another over some seconds, quickly first.
Curve Glide(float from, float to, float seconds);

Samples Drive(Samples input, float amount);
/// Adds `other`, begun at a time.
Samples& Add(Samples& target, const Samples& other, float level = 1, float at = 0);
/// Reflections of an open place: they arrive later, duller and weaker the farther they come from.
Samples Echoes(const Samples& input, float tailSeconds, float spread, float level, Seed seed);

/// What a wide place makes of a sound: all of it, so dense that no echo stands out.
Samples Diffuse(const Samples& input, float decaySeconds, float damping);

/// Cuts the sound so that its end runs into its start.
Samples MakeLoop(const Samples& input, float overlap);
/// Fades the last moments, removes a constant part and fills the range of a file.
Samples Finish(Samples input, float fadeOut = 0.02f);
Samples FinishLoop(Samples input);

/// LUFS of the loudest 0.4 seconds, heard with both ears.
float Loudness(const Samples& input);
float ToLevel(float decibels);

/// Fewer samples a second, filtered first.
Samples Resample(const Samples& input, int rate);

} // namespace Synth
