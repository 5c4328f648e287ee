/*
 * Adds a reverberation tail to a stereo mix from one mono signal. Process moves the current
 * parameters towards those set by SetParams, sends the input through a pre-delay ring, and hands
 * it in blocks of up to eight frames to RunCombs for each ear; four allpasses in series then smear
 * the sum of the combs. All buffers get their size in the constructor, so Process only reads and
 * writes them. Once a tail has died away, Clear empties everything and Process returns early until
 * a sample other than zero arrives. The methods share their state without locks, so calls must not
 * overlap.
 */
#include "Audio/Reverb.h"

#include "Audio/SoundTypes.h"
#include "Audio/Transpose.h"

#include <algorithm>
#include <cmath>

namespace Engine {
namespace {

constexpr float kInputGain = 0.015f, kWetScale = 3, kLongestPreDelay = 0.1f;
constexpr int kCombLengths[] = {1116, 1188, 1277, 1356, 1422, 1491, 1557, 1617}; // at 44100 Hz
constexpr int kAllpassLengths[] = {556, 441, 341, 225};
constexpr int kEarSpread = 23; // the right ear hears a slightly larger room

// Moves the value even when it is already close, and returns whether it has arrived within the
// given distance.
bool MoveTowards(float& value, float target, float share, float close) {
    value += (target - value) * share;
    return std::abs(target - value) <= close;
}

} // namespace

Reverb::Reverb(std::uint32_t sampleRate) : m_Rate(static_cast<float>(std::max(sampleRate, 1000u))) {
    // Scales a length to the real rate: 1116 becomes 1215 at 48000 Hz. At the lowest rate of 1000
    // Hz the shortest comb still has 25 samples, more than the eight that RunCombs reads before it
    // writes.
    const auto length = [&](int tuning) {
        return static_cast<std::size_t>(std::max(1L, std::lround(tuning * m_Rate / 44100.0f)));
    };
    for (int ear = 0; ear < 2; ++ear) {
        for (int i = 0; i < 8; ++i) m_Ears[ear].Combs[i].resize(length(kCombLengths[i] + ear * kEarSpread));
        for (int i = 0; i < 4; ++i)
            m_Ears[ear].Allpasses[i].Buffer.resize(length(kAllpassLengths[i] + ear * kEarSpread));
    }
    // The spare samples leave room for the older neighbour that Process blends in at the longest
    // delay. At 48000 Hz the ring has 4804 samples for a delay of up to 4800.
    m_PreDelay.resize(static_cast<std::size_t>(m_Rate * kLongestPreDelay) + 4);
    SetParams({}, true);
}

void Reverb::SetParams(const ReverbParams& params, bool immediate) {
    // The lower bound matters: UpdateFeedback divides by the decay.
    m_Target.Decay = ClampFinite(params.Decay, 0.1f, 10, 0.5f);
    m_Target.Damping = ClampFinite(params.Damping, 0, 1, 0.5f);
    m_Target.Wet = ClampFinite(params.Wet, 0, 1, 0);
    m_Target.PreDelay = ClampFinite(params.PreDelay, 0, kLongestPreDelay, 0);
    if (!immediate) return;
    // The gain and the delay in samples must jump too, or the next Process would still ramp from
    // the old ones.
    m_Current = m_Target;
    m_WetGain = m_Current.Wet * kWetScale;
    m_PreDelaySamples = m_Current.PreDelay * m_Rate;
    UpdateFeedback();
}

// Sets each comb's gain so that its passes within Decay seconds multiply to a thousandth. 1116
// samples at 44100 Hz with a decay of 0.5 give 10^-0.152, about 0.705. With a decay of 10 it would
// be 0.983, so the cap of 0.98 applies.
void Reverb::UpdateFeedback() {
    m_Damping = m_Current.Damping * 0.4f;
    for (Ear& ear : m_Ears)
        for (std::size_t i = 0; i < ear.Combs.size(); ++i)
            ear.Feedback[i] = std::min(
                0.98f, std::pow(10.0f, -3 * static_cast<float>(ear.Combs[i].size()) / m_Rate / m_Current.Decay));
}

// The positions may stay where they are, since a ring full of zeros is the same from any start.
void Reverb::Clear() {
    for (Ear& ear : m_Ears) {
        for (std::vector<float>& comb : ear.Combs) std::fill(comb.begin(), comb.end(), 0.0f);
        ear.State = {};
        for (Allpass& allpass : ear.Allpasses) std::fill(allpass.Buffer.begin(), allpass.Buffer.end(), 0.0f);
    }
    std::fill(m_PreDelay.begin(), m_PreDelay.end(), 0.0f);
    m_Idle = true;
    m_SilentFrames = 0;
}

/// Up to eight frames, fewer than the shortest comb is long. Gives the sum of the combs for each.
void Reverb::RunCombs(Ear& ear, const float* input, std::uint32_t frames, float* sums) const {
    __m256 rows[8];
    __m256 sum = _mm256_setzero_ps();
    for (std::size_t i = 0; i < 8; ++i) {
        const std::vector<float>& comb = ear.Combs[i];
        const std::uint32_t position = ear.Positions[i], size = static_cast<std::uint32_t>(comb.size());
        // Eight samples are read even for a shorter block. With a size of 1116 and position 1110
        // they run over the end, so 1110 to 1115 and then 0 and 1 are gathered singly.
        if (position + 8 <= size) {
            rows[i] = _mm256_loadu_ps(comb.data() + position);
        } else {
            float samples[8];
            for (std::uint32_t k = 0; k < 8; ++k) samples[k] = comb[(position + k) % size];
            rows[i] = _mm256_loadu_ps(samples);
        }
        sum = _mm256_add_ps(sum, rows[i]);
    }
    _mm256_storeu_ps(sums, sum);

    // Rows change from one comb over eight frames to one frame over eight combs. The damping
    // filter needs the frame before, so it can't run along time in parallel, but the combs don't
    // depend on each other.
    Transpose(rows);
    const __m256 feedback = _mm256_loadu_ps(ear.Feedback.data());
    const __m256 damping = _mm256_set1_ps(m_Damping), fresh = _mm256_set1_ps(1 - m_Damping);
    __m256 state = _mm256_loadu_ps(ear.State.data());
    for (std::uint32_t k = 0; k < frames; ++k) {
        state = _mm256_add_ps(_mm256_mul_ps(fresh, rows[k]), _mm256_mul_ps(damping, state));
        rows[k] = _mm256_add_ps(_mm256_mul_ps(state, feedback), _mm256_set1_ps(input[k]));
    }
    _mm256_storeu_ps(ear.State.data(), state);

    Transpose(rows);
    for (std::size_t i = 0; i < 8; ++i) {
        std::vector<float>& comb = ear.Combs[i];
        std::uint32_t& position = ear.Positions[i];
        const std::uint32_t size = static_cast<std::uint32_t>(comb.size());
        // A whole row is only stored when all eight samples are new and none wraps.
        if (frames == 8 && position + 8 <= size) {
            _mm256_storeu_ps(comb.data() + position, rows[i]);
        } else {
            float samples[8];
            _mm256_storeu_ps(samples, rows[i]);
            for (std::uint32_t k = 0; k < frames; ++k) comb[(position + k) % size] = samples[k];
        }
        position = (position + frames) % size;
    }
}

void Reverb::Process(const float* input, float* stereo, std::uint32_t frames) {
    if (frames == 0) return;
    if (m_Current != m_Target) {
        // Depends on the time passed, not on the block size: at 48000 Hz, 480 frames move about
        // 3.9% of the way, and two blocks of 240 get equally far.
        const float share = 1 - std::exp(-static_cast<float>(frames) / (m_Rate * 0.25f));
        // All four results are taken before they are combined; calls chained with && would stop at
        // the first false and leave the later values unmoved.
        const bool decay = MoveTowards(m_Current.Decay, m_Target.Decay, share, 0.002f);
        const bool damping = MoveTowards(m_Current.Damping, m_Target.Damping, share, 0.0005f);
        const bool wet = MoveTowards(m_Current.Wet, m_Target.Wet, share, 0.001f);
        const bool preDelay = MoveTowards(m_Current.PreDelay, m_Target.PreDelay, share, 0.0001f);
        // Approaching by shares might never quite arrive. The snap makes both sets equal, which
        // ends the glide and its powers in UpdateFeedback.
        if (decay && damping && wet && preDelay) m_Current = m_Target;
        UpdateFeedback();
    }

    if (input && std::any_of(input, input + frames, [](float sample) { return sample != 0; })) {
        m_Idle = false;
        m_SilentFrames = 0;
    }
    const float wetEnd = m_Current.Wet * kWetScale, preDelayEnd = m_Current.PreDelay * m_Rate;
    // Nothing rings, so gain and delay can jump unheard.
    if (m_Idle) {
        m_WetGain = wetEnd;
        m_PreDelaySamples = preDelayEnd;
        return;
    }

    const std::uint32_t ringSize = static_cast<std::uint32_t>(m_PreDelay.size());
    const float wetStep = (wetEnd - m_WetGain) / static_cast<float>(frames);
    const float preDelayStep = (preDelayEnd - m_PreDelaySamples) / static_cast<float>(frames);
    float loudest = 0;
    for (std::uint32_t first = 0; first < frames; first += 8) {
        const std::uint32_t count = std::min(frames - first, 8u);
        float samples[8] = {}, wet[8];
        for (std::uint32_t k = 0; k < count; ++k) {
            wet[k] = m_WetGain += wetStep;
            m_PreDelaySamples += preDelayStep;
            m_PreDelay[m_PreDelayPosition] = input ? input[first + k] : 0;
            // The blend reads one sample further back than the whole delay, so ringSize - 2 is the
            // most that doesn't wrap round to the newest sample. A delay of 2.25 takes 0.75 of the
            // sample two back and 0.25 of the one three back.
            const float delay = std::clamp(m_PreDelaySamples, 0.0f, static_cast<float>(ringSize - 2));
            const std::uint32_t whole = static_cast<std::uint32_t>(delay);
            const std::uint32_t near =
                m_PreDelayPosition >= whole ? m_PreDelayPosition - whole : m_PreDelayPosition + ringSize - whole;
            const std::uint32_t far = near == 0 ? ringSize - 1 : near - 1;
            const float fraction = delay - static_cast<float>(whole);
            samples[k] = (m_PreDelay[near] + (m_PreDelay[far] - m_PreDelay[near]) * fraction) * kInputGain;
            if (++m_PreDelayPosition == ringSize) m_PreDelayPosition = 0;
        }
        for (int ear = 0; ear < 2; ++ear) {
            float sums[8];
            RunCombs(m_Ears[ear], samples, count, sums);
            for (std::uint32_t k = 0; k < count; ++k) {
                float sum = sums[k];
                for (Allpass& allpass : m_Ears[ear].Allpasses) {
                    float& stored = allpass.Buffer[allpass.Position];
                    // Kept before the slot is overwritten, as both results need it: with 0.8
                    // stored and 0.1 coming in, 0.5 is stored and 0.7 goes on to the next allpass.
                    const float out = stored;
                    stored = out * 0.5f + sum;
                    sum = out - sum;
                    if (++allpass.Position == allpass.Buffer.size()) allpass.Position = 0;
                }
                const float heard = sum * wet[k];
                loudest = std::max(loudest, std::abs(heard));
                stereo[2 * (first + k) + ear] += heard;
            }
        }
    }

    // Only calls without input count as silence; a buffer of zeros neither adds to the count nor
    // resets it.
    if (input) return;
    m_SilentFrames += frames;
    const float silence = static_cast<float>(m_SilentFrames);
    // Ends after the decay time and a margin, or sooner if nothing is audible. The 0.15 seconds
    // outlast the longest pre-delay (0.1) plus the longest comb (about 0.037), so a sound still on
    // its way isn't cut off.
    if (silence > (m_Current.Decay + 0.1f) * m_Rate || (loudest < 1e-6f && silence > 0.15f * m_Rate)) Clear();
}

} // namespace Engine
