/*
 * Builds sounds as lists of floats at kRate: sources such as Sweep, Buzz and Strike make them,
 * Pass, Shape and Drive alter them, and Add mixes them. Curves are read once per sample at the
 * time of that sample. Chance comes from Noise with a given seed, so one more draw, or another
 * order of draws, changes the sound that a seed stands for. Finish or FinishLoop comes last and
 * sets the level; a loop needs MakeLoop before it, as FinishLoop only turns the samples round and
 * doesn't blend their ends.
 */
#include "Synth.h"

#include "Audio/Reverb.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

namespace Synth {
namespace {

constexpr float kTau = 2 * std::numbers::pi_v<float>;

std::size_t Frames(float seconds) {
    return static_cast<std::size_t>(std::lround(seconds * kRate));
}
float Time(std::size_t frame) {
    return static_cast<float>(frame) / kRate;
}

void RemoveConstant(Samples& samples) {
    double sum = 0;
    for (const float sample : samples) sum += sample;
    const float mean = static_cast<float>(sum / static_cast<double>(std::max<std::size_t>(samples.size(), 1)));
    for (float& sample : samples) sample -= mean;
}

// Scales the peak to 0.9, so a peak of 0.45 is doubled. The tiny starting value keeps silence from
// dividing by zero.
void FillRange(Samples& samples) {
    float highest = 1e-9f;
    for (const float sample : samples) highest = std::max(highest, std::abs(sample));
    for (float& sample : samples) sample *= 0.9f / highest;
}

} // namespace

// A xorshift step; the 32-bit state is then mapped to the range from -1 to 1.
float Noise::operator()() {
    m_State ^= m_State << 13;
    m_State ^= m_State >> 17;
    m_State ^= m_State << 5;
    return static_cast<float>(m_State) / 2147483648.0f - 1;
}

Samples Silence(float seconds) {
    return Samples(Frames(seconds));
}

Samples WhiteNoise(float seconds, Seed seed) {
    Noise noise(seed);
    Samples result(Frames(seconds));
    for (float& sample : result) sample = noise();
    return result;
}

Samples Sweep(float seconds, const Curve& frequency, float start) {
    Samples result(Frames(seconds));
    double phase = kTau * start;
    for (std::size_t i = 0; i < result.size(); ++i) {
        result[i] = static_cast<float>(std::sin(phase));
        // Adding up the phase, instead of multiplying frequency by time, keeps the wave unbroken
        // while the frequency moves.
        phase += kTau * frequency(Time(i)) / kRate;
    }
    return result;
}

Samples Buzz(float seconds, const Curve& frequency, float shape) {
    Samples result(Frames(seconds));
    double phase = 0;
    for (std::size_t i = 0; i < result.size(); ++i) {
        const float pitch = frequency(Time(i));
        // The highest partial stays below 0.4 of the sample rate, 17640 Hz: a pitch of 440 gets 40
        // partials. From 367.5 Hz down the limit of 48 holds.
        const int partials = std::clamp(static_cast<int>(0.4f * kRate / std::max(pitch, 1.0f)), 1, 48);
        // Each partial follows from the two below it.
        const double turn = 2 * std::cos(phase);
        double below = 0, partial = std::sin(phase);
        float level = 1;
        for (int k = 1; k <= partials; ++k, level *= shape) {
            result[i] += level / static_cast<float>(k) * static_cast<float>(partial);
            // Uses sin((k+1)p) = 2cos(p)sin(kp) - sin((k-1)p), which saves a sine per partial. The
            // new value is worked out before exchange hands the old one to below.
            below = std::exchange(partial, turn * partial - below);
        }
        // Each partial goes round a whole number of times in one turn of the phase, so wrapping
        // makes no jump.
        phase = std::fmod(phase + kTau * pitch / kRate, static_cast<double>(kTau));
    }
    return result;
}

// Sums decaying sines. exp(-6.9) is about 0.001, so a mode is 60 dB down after its Seconds. The
// sum isn't levelled, so many modes may exceed 1.
Samples Strike(float seconds, const std::vector<Mode>& modes) {
    Samples result(Frames(seconds));
    for (const Mode& mode : modes)
        for (std::size_t i = 0; i < result.size(); ++i)
            result[i] +=
                mode.Level * std::exp(-6.9f * Time(i) / mode.Seconds) * std::sin(kTau * mode.Frequency * Time(i));
    return result;
}

std::vector<Mode> MetalModes(float lowest, int count, float ring, Seed seed) {
    Noise noise(seed);
    std::vector<Mode> modes;
    for (int i = 0; i < count; ++i) {
        const float ratio = 1 + 0.62f * static_cast<float>(i) + 0.11f * static_cast<float>(i * i) + 0.13f * noise();
        // Ratios rise by at least 0.73 before a jitter of at most 0.13 either way, so they stay in
        // order and all later modes would be too high as well. The list may thus be shorter than
        // count.
        if (lowest * ratio > 0.42f * kRate) break;
        modes.push_back({lowest * ratio, std::pow(ratio, -0.55f) * (0.75f + 0.25f * noise()), ring / std::sqrt(ratio)});
    }
    return modes;
}

std::vector<Mode> SkinModes(float lowest, float ring) {
    std::vector<Mode> modes;
    for (const float ratio : {1.0f, 1.59f, 2.14f, 2.3f, 2.65f, 2.92f, 3.5f, 4.06f})
        modes.push_back({lowest * ratio, 1 / ratio, ring / ratio});
    return modes;
}

// The same seed gives the same place in any range, so values that should vary apart need different
// seeds.
float Between(float low, float high, Seed seed) {
    return low + (high - low) * (0.5f + 0.5f * Noise(seed)());
}

Samples Scatter(float seconds, float perSecond, const std::function<Samples(Seed)>& make, Seed seed) {
    Noise noise(seed);
    Samples sound = Silence(seconds);
    // Gaps run from 0.3 to 1.7 times the mean: at 10 a second, 0.03 to 0.17 seconds. A sound that
    // starts near the end makes the result longer than asked.
    for (float at = 0.002f; at < seconds; at += (0.3f + 1.4f * std::abs(noise())) / perSecond)
        Add(sound, make(++seed), (1 - at / seconds) * (0.6f + 0.4f * noise()), at);
    return sound;
}

Samples Pass(Filter filter, const Samples& input, const Curve& frequency, float resonance) {
    // A state-variable filter stays stable while its frequency moves.
    Samples result(input.size());
    float low = 0, band = 0;
    for (std::size_t i = 0; i < input.size(); ++i) {
        // The tangent runs to infinity at half the sample rate, hence the upper limit of 0.45.
        const float g =
            std::tan(std::numbers::pi_v<float> * std::clamp(frequency(Time(i)), 10.0f, 0.45f * kRate) / kRate);
        const float k = 1 / resonance, a = 1 / (1 + g * (g + k));
        const float v3 = input[i] - low, v1 = a * (band + g * v3), v2 = low + g * v1;
        band = 2 * v1 - band;
        low = 2 * v2 - low;
        // The three outputs add up to the input; the factor k gives the band a gain of 1 at its
        // centre, whatever the resonance.
        result[i] = filter == Filter::Lowpass ? v2 : filter == Filter::Bandpass ? k * v1 : input[i] - k * v1 - v2;
    }
    return result;
}

Samples Pass(Filter filter, const Samples& input, float frequency, float resonance) {
    return Pass(
        filter, input, [=](float) { return frequency; }, resonance);
}

Samples Shape(Samples input, const Curve& gain) {
    for (std::size_t i = 0; i < input.size(); ++i) input[i] *= gain(Time(i));
    return input;
}

// With an attack of 0 the first branch isn't taken from time 0 on, so nothing is divided by zero
// and the curve starts at 1.
Curve Burst(float attack, float fall) {
    return [=](float t) { return t < attack ? t / attack : std::exp(-6.9f * (t - attack) / fall); };
}

// About 2% of the way is left after the given time: from 100 to 200 it has reached 198.2.
Curve Glide(float from, float to, float seconds) {
    return [=](float t) { return to + (from - to) * std::exp(-4 * t / seconds); };
}

// Dividing by tanh(amount) keeps a sample of 1 at 1, while quieter ones are lifted. The amount
// must not be 0.
Samples Drive(Samples input, float amount) {
    for (float& sample : input) sample = std::tanh(sample * amount) / std::tanh(amount);
    return input;
}

Samples& Add(Samples& target, const Samples& other, float level, float at) {
    const std::size_t first = Frames(at);
    // The target grows to hold the whole of the other sound, so callers needn't reserve room for
    // it.
    if (target.size() < first + other.size()) target.resize(first + other.size());
    for (std::size_t i = 0; i < other.size(); ++i) target[first + i] += other[i] * level;
    return target;
}

Samples Echoes(const Samples& input, float tailSeconds, float spread, float level, Seed seed) {
    Samples result = input;
    result.resize(input.size() + Frames(tailSeconds));
    Noise noise(seed);
    // Steps are 0.4 to 1 times the spread, which must be above 0 for the loop to end.
    for (float delay = spread; delay < tailSeconds; delay += spread * (0.7f + 0.3f * noise())) {
        const float share = delay / tailSeconds;
        // The cutoff falls from 4500 Hz towards 270 Hz. Halfway through the tail it is about 1100
        // Hz, and the gain is a quarter of the level.
        const Samples far = Pass(Filter::Lowpass, input, 4500 * std::pow(0.06f, share));
        const std::size_t offset = Frames(delay);
        const float gain = level * (1 - share) * (1 - share) * (noise() > 0 ? 1.0f : -1.0f);
        for (std::size_t i = 0; i < far.size() && offset + i < result.size(); ++i) result[offset + i] += far[i] * gain;
    }
    return result;
}

Samples Diffuse(const Samples& input, float decaySeconds, float damping) {
    Engine::Reverb reverb(kRate);
    reverb.SetParams({.Decay = decaySeconds, .Damping = damping, .Wet = 1, .PreDelay = 0}, true);
    Samples padded = input;
    // Silence is appended so that the reverb has time to ring out; of its stereo output only the
    // first channel is kept.
    padded.resize(input.size() + Frames(decaySeconds));
    Samples stereo(2 * padded.size());
    reverb.Process(padded.data(), stereo.data(), static_cast<std::uint32_t>(padded.size()));
    for (std::size_t i = 0; i < padded.size(); ++i) padded[i] = stereo[2 * i];
    return padded;
}

// Fades the last stretch of the input into its beginning. The first sample becomes input[length],
// which followed the last one kept, so the seam is unbroken. The input must be at least twice as
// long as the overlap, and the result is shorter by that overlap.
Samples MakeLoop(const Samples& input, float overlap) {
    const std::size_t blend = Frames(overlap), length = input.size() - blend;
    Samples result(input.begin(), input.begin() + static_cast<std::ptrdiff_t>(length));
    // Tones that go round in whole waves add up where noise doesn't: without this the loop would swell at its seam.
    double both = 0, single = 1e-12;
    for (std::size_t i = 0; i < blend; ++i) {
        both += static_cast<double>(input[i]) * input[length + i];
        single += 0.5 * (static_cast<double>(input[i]) * input[i] +
                         static_cast<double>(input[length + i]) * input[length + i]);
    }
    const float alike = std::clamp(static_cast<float>(both / single), -0.5f, 1.0f);
    for (std::size_t i = 0; i < blend; ++i) {
        const float t = static_cast<float>(i) / static_cast<float>(blend) * std::numbers::pi_v<float> / 2;
        const float in = std::sin(t), out = std::cos(t);
        // The root is the expected level of the sum. For identical stretches, in and out are both
        // 0.707 in the middle: the sum is 1.414 times the sample and the root 1.414, which leaves
        // it unchanged.
        result[i] = (input[i] * in + input[length + i] * out) / std::sqrt(1 + 2 * in * out * alike);
    }
    return result;
}

// The constant goes first, since taking it away after the fades would lift the silent ends off
// zero. The range is filled last because a fade may lower the peak.
Samples Finish(Samples input, float fadeOut) {
    RemoveConstant(input);
    const std::size_t in = std::min(input.size(), Frames(0.001f)), out = std::min(input.size(), Frames(fadeOut));
    for (std::size_t i = 0; i < in; ++i) input[i] *= static_cast<float>(i) / static_cast<float>(in);
    for (std::size_t i = 0; i < out; ++i)
        input[input.size() - 1 - i] *= static_cast<float>(i) / static_cast<float>(out);
    FillRange(input);
    return input;
}

// Has no fades, as they would be heard on every round.
Samples FinishLoop(Samples input) {
    RemoveConstant(input);
    FillRange(input);
    // A loop may begin anywhere: where it passes zero most gently, it starts without a click.
    const auto step = [&](std::size_t i) {
        // Neighbours wrap round; adding the size before taking 1 keeps the unsigned index from
        // running below zero at 0.
        const float before = input[(i + input.size() - 1) % input.size()], after = input[(i + 1) % input.size()];
        return std::abs(before) + std::abs(input[i]) + std::abs(after);
    };
    std::size_t quietest = 0;
    for (std::size_t i = 1; i < input.size(); ++i)
        if (step(i) < step(quietest)) quietest = i;
    std::rotate(input.begin(), input.begin() + static_cast<std::ptrdiff_t>(quietest), input.end());
    return input;
}

float Loudness(const Samples& input) {
    // The ear's weighting after ITU-R BS.1770: the highs count for more, the lowest bass for little.
    Samples heard = input;
    Add(heard, Pass(Filter::Highpass, input, 1682), 0.585f);
    Add(heard, Pass(Filter::Bandpass, input, 1682), 0.259f);
    heard = Pass(Filter::Highpass, heard, 38, 0.5f);
    const std::size_t window = Frames(0.4f);
    double sum = 0, most = 1e-12;
    for (std::size_t i = 0; i < heard.size(); ++i) {
        sum += static_cast<double>(heard[i]) * heard[i];
        // A running sum: the sample that leaves the window is taken off, which avoids adding up
        // every window anew.
        if (i >= window) sum -= static_cast<double>(heard[i - window]) * heard[i - window];
        most = std::max(most, sum);
    }
    // The factor 2 counts the one channel for both ears. A sound shorter than the window is still
    // divided by the whole of it and so measures quieter.
    return static_cast<float>(10 * std::log10(2 * most / static_cast<double>(window)) - 0.691);
}

// -20 gives 0.1, and 0 gives 1.
float ToLevel(float decibels) {
    return std::pow(10.0f, decibels / 20);
}

Samples Resample(const Samples& input, int rate) {
    const double step = static_cast<double>(kRate) / rate;
    const int reach = static_cast<int>(16 * step);
    // A share of half of kRate: for 22050 the step is 2 and the cutoff 0.46, or 10143 Hz, just
    // under the new limit of 11025 Hz. More would fold back as false tones.
    const double cutoff = 0.92 / step;
    const std::size_t length = static_cast<std::size_t>(std::llround(static_cast<double>(input.size()) / step));
    const std::ptrdiff_t size = static_cast<std::ptrdiff_t>(input.size());
    Samples result(length);
    for (std::size_t i = 0; i < length; ++i) {
        const double centre = static_cast<double>(i) * step;
        double sum = 0, weights = 0;
        for (std::ptrdiff_t k = static_cast<std::ptrdiff_t>(centre) - reach;
             k <= static_cast<std::ptrdiff_t>(centre) + reach; ++k) {
            const double x = static_cast<double>(k) - centre, y = std::numbers::pi * x * cutoff;
            const double weight =
                (std::abs(y) < 1e-9 ? 1 : std::sin(y) / y) * (0.5 + 0.5 * std::cos(std::numbers::pi * x / (reach + 1)));
            // Wrapping round keeps loops whole; single sounds begin and end in silence anyway.
            sum += weight * static_cast<double>(input[static_cast<std::size_t>((k % size + size) % size)]);
            weights += weight;
        }
        // Dividing by the sum of weights keeps a constant input at its level, wherever the centre
        // falls between samples.
        result[i] = static_cast<float>(sum / weights);
    }
    return result;
}

} // namespace Synth
