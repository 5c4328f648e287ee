/*
 * Plays one voice: takes frames from memory or a stream, interpolates them to the output rate and
 * applies a gain ramp. Render runs Resample and then ApplyGain over the frames that were produced.
 * Resample has a fast path for stretches of adjacent frames and a slow one that goes through
 * Advance and ReadSourceFrame, which handle ends, loops and block borders. Both paths share
 * Position, Fraction, Previous and Next, and must leave them in agreement.
 */
#include "Audio/Voice.h"

#include <algorithm>
#include <cmath>
#include <immintrin.h>

namespace Engine {
namespace {

/// Reads between the samples at `place`, a position with 32 binary places, four frames at a time.
void ResampleMono(const float* source, std::uint64_t place, std::uint64_t stride, float* output, std::uint32_t count) {
    // The low halves may wrap around: they hold just the fractions, while the whole samples are
    // carried in `place`.
    const std::uint32_t low = static_cast<std::uint32_t>(place), step = static_cast<std::uint32_t>(stride);
    __m128i fractions = _mm_setr_epi32(static_cast<int>(low), static_cast<int>(low + step),
                                       static_cast<int>(low + 2 * step), static_cast<int>(low + 3 * step));
    const __m128i advance = _mm_set1_epi32(static_cast<int>(4 * step));
    // One load fetches a sample and its successor, so the source must reach one sample past the
    // last index.
    const auto pair = [&](std::uint64_t at) { return reinterpret_cast<const __m64*>(source + (at >> 32)); };
    std::uint32_t i = 0;
    for (; i + 4 <= count; i += 4, place += 4 * stride) {
        const __m128 first = _mm_loadh_pi(_mm_loadl_pi(_mm_setzero_ps(), pair(place)), pair(place + stride));
        const __m128 second =
            _mm_loadh_pi(_mm_loadl_pi(_mm_setzero_ps(), pair(place + 2 * stride)), pair(place + 3 * stride));
        const __m128 near = _mm_shuffle_ps(first, second, _MM_SHUFFLE(2, 0, 2, 0));
        const __m128 far = _mm_shuffle_ps(first, second, _MM_SHUFFLE(3, 1, 3, 1));
        // The conversion is signed, so fractions from one half up would turn negative without the
        // shift. 0xC0000000 becomes 0x60000000, and divided by 2^31 that is 0.75.
        const __m128 share = _mm_mul_ps(_mm_cvtepi32_ps(_mm_srli_epi32(fractions, 1)), _mm_set1_ps(1 / 2147483648.0f));
        _mm_storeu_ps(output + i, _mm_add_ps(near, _mm_mul_ps(_mm_sub_ps(far, near), share)));
        fractions = _mm_add_epi32(fractions, advance);
    }
    for (; i < count; ++i, place += stride) {
        const float* at = source + (place >> 32);
        output[i] = at[0] + (at[1] - at[0]) * static_cast<float>((place & 0xFFFFFFFF) >> 1) * (1 / 2147483648.0f);
    }
}

} // namespace

// A looping stream is rewound when a read gives nothing, then read once more; a second empty read
// ends the source instead of retrying forever. Sources in memory just move Position back.
bool AudioMixer::Voice::ReadSourceFrame() {
    if (Position >= Available) {
        if (Stream) {
            Available = Stream->Read(StreamBlock.data(), kStreamBlock);
            if (Available == 0 && Start.Loop) {
                if (!Stream->Seek(Start.LoopStart)) {
                    ++SeekFailures;
                    return false;
                }
                Available = Stream->Read(StreamBlock.data(), kStreamBlock);
            }
            Position = 0;
            if (Available == 0) return false;
        } else {
            if (!Start.Loop) return false;
            Position = Start.LoopStart;
        }
    }
    const float* frame = Samples + Position * Channels;
    Next[0] = frame[0];
    // With one channel this is the same sample as the left one.
    Next[1] = frame[Channels - 1];
    ++Position;
    return true;
}

// Moves on by one source frame. The first failed read puts silence into Next so that the last
// frame can fade into it; the call after that finishes the voice.
void AudioMixer::Voice::Advance() {
    Fraction -= 1;
    Previous[0] = Next[0];
    Previous[1] = Next[1];
    const std::uint64_t before = Position;
    if (Ended) {
        Finished = true;
    } else if (!ReadSourceFrame()) {
        Next[0] = Next[1] = 0;
        Ended = true;
    }
    // A loop jump or a new block breaks the step of one. At least 2 is needed because the fast
    // path reads from Position - 2.
    Neighbours = !Ended && Position == before + 1 && Position >= 2;
}

std::uint32_t AudioMixer::Voice::Resample(float* left, float* right, std::uint32_t frames, double step) {
    std::uint32_t done = 0;
    while (done < frames && !Finished) {
        // Within the frames at hand no end and no seam can come: positions follow from the index alone.
        if (Neighbours) {
            // The distance in source frames that can be covered before Position would pass
            // Available. With 100 available, Position 90, Fraction 0.5 and step 2, room is 9.5 and
            // count 4, ending at Position 98 and Fraction 0.5.
            const double room = static_cast<double>(Available - Position) - Fraction;
            const std::uint32_t count =
                room <= 0 ? 0 : static_cast<std::uint32_t>(std::min<double>(frames - done, std::floor(room / step)));
            if (count > 0) {
                constexpr double kOne = 4294967296.0;
                std::uint64_t place = static_cast<std::uint64_t>(Fraction * kOne);
                // Cutting off the remainder rounds the stride down, so the block cannot run beyond
                // the room computed above.
                const std::uint64_t stride = static_cast<std::uint64_t>(step * kOne);
                const float* source = Samples + (Position - 2) * Channels;
                constexpr float kToFraction = 1 / 4294967296.0f;
                if (!right) {
                    ResampleMono(source, place, stride, left + done, count);
                    // ResampleMono advanced its own copy.
                    place += stride * count;
                } else {
                    for (std::uint32_t i = 0; i < count; ++i, place += stride) {
                        const float* pair = source + (place >> 32) * 2;
                        const float fraction =
                            static_cast<float>(static_cast<std::int64_t>(place & 0xFFFFFFFF)) * kToFraction;
                        left[done + i] = pair[0] + (pair[2] - pair[0]) * fraction;
                        right[done + i] = pair[1] + (pair[3] - pair[1]) * fraction;
                    }
                }
                done += count;
                const std::uint64_t passed = place >> 32;
                Fraction = static_cast<double>(place & 0xFFFFFFFF) / kOne;
                Position += passed;
                // Rebuilds the pair as Advance would have left it, so the slow path can take over
                // at the next frame. Neighbours stays true.
                const float* previous = Samples + (Position - 2) * Channels;
                Previous[0] = previous[0];
                Previous[1] = previous[Channels - 1];
                Next[0] = previous[Channels];
                Next[1] = previous[2 * Channels - 1];
                continue;
            }
        }
        const float fraction = static_cast<float>(Fraction);
        left[done] = Previous[0] + (Next[0] - Previous[0]) * fraction;
        if (right) right[done] = Previous[1] + (Next[1] - Previous[1]) * fraction;
        ++done;
        Fraction += step;
        while (Fraction >= 1 && !Finished) Advance();
    }
    return done;
}

std::uint32_t AudioMixer::Voice::ApplyGain(float* left, float* right, std::uint32_t frames) {
    std::uint32_t i = 0;
    for (; i < frames && GainStep != 0; ++i) {
        Gain += GainStep;
        // The ramp lands exactly on its target. From 1 to 0 with a step of -0.25 it takes four
        // frames, and a stopping voice then returns 4, cutting off the rest.
        if (GainStep > 0 ? Gain >= TargetGain : Gain <= TargetGain) {
            Gain = TargetGain;
            GainStep = 0;
        }
        left[i] *= Gain;
        if (right) right[i] *= Gain;
        if (Stopping && GainStep == 0) {
            Finished = true;
            return i + 1;
        }
    }
    if (Gain == 1) return frames;
    for (std::uint32_t k = i; k < frames; ++k) left[k] *= Gain;
    for (std::uint32_t k = i; right && k < frames; ++k) right[k] *= Gain;
    return frames;
}

std::uint32_t AudioMixer::Voice::Render(float* left, float* right, std::uint32_t frames, float pitch) {
    const std::uint32_t played = Resample(left, right, frames, Step * pitch);
    return ApplyGain(left, right, played);
}

} // namespace Engine
