/*
 * Mixes all active voices into interleaved stereo. Mix sets the bus gains to reach and cuts the
 * block into chunks; MixChunk renders each voice, adds flat ones straight to the output and lines
 * up 3D ones in a batch, which FilterBatch filters and sums eight ears at a time. Gains, delays
 * and cutoffs glide from their current to their target values across the whole block, so both sets
 * must stay unchanged until the last chunk is done. The batch buffers are shared scratch space,
 * guarded by the mixer's mutex.
 */
#include "Audio/Transpose.h"
#include "Audio/Voice.h"

#include <algorithm>
#include <cmath>
#include <immintrin.h>
#include <numbers>

namespace Engine {
namespace {

/// How quickly an ear's low-pass follows: 1 lets everything through.
float LowpassShare(float cutoff, float rate) {
    // Outside the useful range the filter is switched off. Inside it, 1000 Hz at a rate of 48000
    // gives a share of about 0.12 per sample.
    if (cutoff <= 0 || cutoff >= 20000 || cutoff >= 0.45f * rate) return 1;
    return 1 - std::exp(-2 * std::numbers::pi_v<float> * cutoff / rate);
}

/// Samples that lie `fraction` of the way back to their predecessors.
void ReadBetween(const float* __restrict source, float fraction, float* __restrict output, std::uint32_t count) {
    // Reads one sample before source, so the caller must have a valid one there. A fraction of
    // 0.25 takes three quarters of the sample and a quarter of the one before.
    for (std::uint32_t i = 0; i < count; ++i)
        output[i] = source[i] + (source[static_cast<std::ptrdiff_t>(i) - 1] - source[i]) * fraction;
}

} // namespace

void AudioMixer::FilterBatch(Batch& batch, float* output, std::uint32_t frames) {
    if (batch.Count == 0) return;
    // Silences the lanes a partly filled batch leaves over; they would otherwise repeat sound from
    // an earlier batch. With input and state at zero, their old gains don't matter.
    for (int lane = 2 * batch.Count; lane < 2 * Batch::kVoices; ++lane) {
        std::fill_n(batch.Ears[lane], frames, 0.0f);
        batch.State[lane] = 0;
    }
    __m256 state = _mm256_load_ps(batch.State);
    __m256 gain = _mm256_load_ps(batch.Gain), share = _mm256_load_ps(batch.Share);
    const __m256 gainStep = _mm256_load_ps(batch.GainStep), shareStep = _mm256_load_ps(batch.ShareStep);
    for (std::uint32_t first = 0; first < frames; first += 8) {
        __m256 rows[8];
        // Loads eight samples per ear and turns them, so that each row holds one frame of all
        // eight ears. Whole rows are read even when fewer frames are left, so the ear buffers need
        // room up to a multiple of eight.
        for (int ear = 0; ear < 8; ++ear) rows[ear] = _mm256_load_ps(batch.Ears[ear] + first);
        Transpose(rows);
        const std::uint32_t count = std::min(frames - first, 8u);
        for (std::uint32_t i = 0; i < count; ++i) {
            gain = _mm256_add_ps(gain, gainStep);
            share = _mm256_add_ps(share, shareStep);
            // One-pole low-pass: the state moves towards the input by the share, and with a share
            // of 1 it equals the input.
            state = _mm256_add_ps(state, _mm256_mul_ps(_mm256_sub_ps(rows[i], state), share));
            const __m256 heard = _mm256_mul_ps(state, gain);
            // Even lanes are left ears, odd ones right. Adding the halves and then the upper pair
            // leaves the two sums in the lowest two floats, which are added to the output as one
            // 64-bit value.
            const __m128 pairs = _mm_add_ps(_mm256_castps256_ps128(heard), _mm256_extractf128_ps(heard, 1));
            const __m128 both = _mm_add_ps(pairs, _mm_movehl_ps(pairs, pairs));
            float* target = output + 2 * (first + i);
            const __m128 sum = _mm_add_ps(both, _mm_castpd_ps(_mm_load_sd(reinterpret_cast<const double*>(target))));
            _mm_store_sd(reinterpret_cast<double*>(target), _mm_castps_pd(sum));
        }
    }
    _mm256_store_ps(batch.State, state);
    for (int i = 0; i < batch.Count; ++i)
        for (int ear = 0; ear < 2; ++ear) {
            const float kept = batch.State[2 * i + ear];
            // A fading state would shrink into denormal numbers, which are slow to compute with.
            batch.Voices[i]->Lowpass[ear] = std::abs(kept) < 1e-20f ? 0 : kept;
        }
    batch.Count = 0;
}

void AudioMixer::MixChunk(float* output, std::uint32_t offset, std::uint32_t frames, std::uint32_t blockFrames) {
    Batch& batch = *m_Batch;
    const float rate = static_cast<float>(m_Rate);
    // Positions run from 0 to 1 over the whole block, not the chunk: 120 frames at offset 240 of
    // 480 cover 0.5 to 0.75. Glides thus continue smoothly from chunk to chunk.
    const float step = 1 / static_cast<float>(blockFrames), begin = static_cast<float>(offset) * step;
    const float end = static_cast<float>(offset + frames) * step;
    bool hasReverbInput = false;

    for (const auto& entry : m_Voices) {
        Voice& voice = *entry;
        if (!voice.Active) continue;
        const auto at = [&](float SpatialMix::*member, float t) {
            return voice.Current.*member + (voice.Target.*member - voice.Current.*member) * t;
        };
        const std::size_t bus = static_cast<std::size_t>(voice.Start.Bus);
        const float busStep = (m_NextBusGain[bus] - m_BusGain[bus]) * step;
        // The extra step makes the block's last frame land exactly on the new gain: from 0 to 1
        // over 480 frames, the first gets 1/480 and the last 1.
        const float busBegin = m_BusGain[bus] + (m_NextBusGain[bus] - m_BusGain[bus]) * begin + busStep;
        const bool isStereo = voice.Channels == 2;
        // Doppler is taken from the middle of the chunk and held for all of it.
        const float pitch = voice.Start.Pitch * (voice.Start.Is3D ? at(&SpatialMix::Doppler, 0.5f * (begin + end)) : 1);
        const std::uint32_t played = voice.Render(batch.Left, isStereo ? batch.Right : nullptr, frames, pitch);

        if (!voice.Start.Is3D) {
            const float pan = voice.Start.Pan;
            // Pan only lowers the far side: 0.5 gives left 0.5 and right 1, and the centre leaves
            // both at full volume.
            const float left = pan > 0 ? 1 - pan : 1, right = pan < 0 ? 1 + pan : 1;
            const float* other = isStereo ? batch.Right : batch.Left;
            for (std::uint32_t i = 0; i < played; ++i) {
                const float gain = busBegin + busStep * static_cast<float>(i);
                output[2 * i] += batch.Left[i] * gain * left;
                output[2 * i + 1] += other[i] * gain * right;
            }
        } else {
            // The voice's latest samples are placed ahead of the new ones, so that a delayed ear
            // can read back into the previous chunk.
            float* line = batch.Line + kVoiceHistory;
            std::copy_n(voice.History, kVoiceHistory, batch.Line);
            if (isStereo)
                for (std::uint32_t i = 0; i < played; ++i) batch.Left[i] = 0.5f * (batch.Left[i] + batch.Right[i]);
            for (std::uint32_t i = 0; i < played; ++i)
                line[i] = batch.Left[i] * (busBegin + busStep * static_cast<float>(i));
            // When the voice ended early, the rest is silence, while the ears still play what
            // their delay holds back.
            std::fill(line + played, line + frames, 0.0f);
            // Saves the last kVoiceHistory samples of old and new together, which also holds when
            // the chunk is shorter than the history.
            std::copy_n(batch.Line + frames, kVoiceHistory, voice.History);

            const float send = at(&SpatialMix::ReverbSend, begin), sendEnd = at(&SpatialMix::ReverbSend, end);
            if (voice.Current.ReverbSend > 0 || voice.Target.ReverbSend > 0) {
                // Cleared by the first voice that sends. If none does, the buffer keeps old data
                // and the reverb gets null instead.
                if (!hasReverbInput) std::fill_n(batch.ReverbInput, frames, 0.0f);
                hasReverbInput = true;
                const float sendStep = (sendEnd - send) / static_cast<float>(frames);
                for (std::uint32_t i = 0; i < frames; ++i)
                    batch.ReverbInput[i] += line[i] * (send + sendStep * static_cast<float>(i));
            }

            constexpr float SpatialMix::*kDelays[] = {&SpatialMix::LeftDelay, &SpatialMix::RightDelay};
            constexpr float SpatialMix::*kGains[] = {&SpatialMix::LeftGain, &SpatialMix::RightGain};
            constexpr float SpatialMix::*kCutoffs[] = {&SpatialMix::LeftCutoff, &SpatialMix::RightCutoff};
            for (int ear = 0; ear < 2; ++ear) {
                const int lane = 2 * batch.Count + ear;
                float* heard = batch.Ears[lane];
                // Interpolation reads one sample beyond the whole delay, so this limit keeps even
                // the first frame's read inside the history.
                constexpr float kLongest = kVoiceHistory - 2;
                const float delay = std::min(at(kDelays[ear], begin) * rate, kLongest);
                const float delayEnd = std::min(at(kDelays[ear], end) * rate, kLongest);
                // A steady delay has one fraction for all samples. A delay of 0.0003 s at 48000 Hz
                // is 14.4 samples: 0.6 of the sample 14 back and 0.4 of the one 15 back. A moving
                // delay needs its own position for each sample.
                if (delay == delayEnd) {
                    const int whole = static_cast<int>(delay);
                    const float fraction = delay - static_cast<float>(whole);
                    ReadBetween(line - whole, fraction, heard, frames);
                } else {
                    const float delayStep = (delayEnd - delay) / static_cast<float>(frames);
                    for (std::uint32_t i = 0; i < frames; ++i) {
                        const float now = delay + delayStep * static_cast<float>(i);
                        const int whole = static_cast<int>(now);
                        const float* source = line + static_cast<int>(i) - whole;
                        heard[i] = source[0] + (source[-1] - source[0]) * (now - static_cast<float>(whole));
                    }
                }
                const float perFrame = 1 / static_cast<float>(frames);
                batch.State[lane] = voice.Lowpass[ear];
                batch.Gain[lane] = at(kGains[ear], begin);
                batch.GainStep[lane] = (at(kGains[ear], end) - batch.Gain[lane]) * perFrame;
                const auto share = [&](float cutoff) {
                    // Keeps the last result, so a steady cutoff costs no exponential per chunk.
                    if (cutoff != voice.LastCutoff[ear]) {
                        voice.LastCutoff[ear] = cutoff;
                        voice.LastShare[ear] = LowpassShare(cutoff, rate);
                    }
                    return voice.LastShare[ear];
                };
                batch.Share[lane] = share(at(kCutoffs[ear], begin));
                batch.ShareStep[lane] = (share(at(kCutoffs[ear], end)) - batch.Share[lane]) * perFrame;
            }
            batch.Voices[batch.Count++] = &voice;
            if (batch.Count == Batch::kVoices) FilterBatch(batch, output, frames);
        }
        // The batch may still point to this voice. That works because Release just marks it, and
        // its place can't be reused while Mix holds the mutex.
        if (voice.Finished) Release(voice);
    }
    // Brings in the voices of a batch that didn't fill up; with none waiting it returns at once.
    FilterBatch(batch, output, frames);
    m_Reverb.Process(hasReverbInput ? batch.ReverbInput : nullptr, output, frames);
}

void AudioMixer::Mix(float* output, std::uint32_t frames) {
    std::fill_n(output, std::size_t{frames} * 2, 0.0f);
    // Must return before MixChunk, which divides by the block length.
    if (frames == 0) return;
    std::lock_guard lock(m_Mutex);
    const float master = m_BusMuted[0] ? 0 : m_BusVolume[0];
    m_NextBusGain[0] = master;
    // Bus 0 is the master and scales all the others: 0.8 under a master of 0.5 gives 0.4. Muting
    // sets the goal to zero, so it fades over the block too.
    for (std::size_t bus = 1; bus < kAudioBusCount; ++bus)
        m_NextBusGain[bus] = (m_BusMuted[bus] ? 0 : m_BusVolume[bus]) * master;

    for (std::uint32_t done = 0; done < frames; done += kMixChunk)
        MixChunk(output + 2 * done, done, std::min(frames - done, kMixChunk), frames);

    // Only after the last chunk, since each chunk works out its part of the glide from the same
    // two ends.
    for (const auto& voice : m_Voices) voice->Current = voice->Target;
    m_BusGain = m_NextBusGain;
    for (std::size_t i = 0; i < std::size_t{frames} * 2; ++i) output[i] = std::clamp(output[i], -1.0f, 1.0f);
    m_Stats.FramesMixed += frames;
}

} // namespace Engine
