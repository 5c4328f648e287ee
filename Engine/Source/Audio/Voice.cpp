#include "Audio/Voice.h"

#include <algorithm>
#include <cmath>

namespace Engine {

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
    Next[1] = frame[Channels - 1];
    ++Position;
    return true;
}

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
    Neighbours = !Ended && Position == before + 1 && Position >= 2;
}

std::uint32_t AudioMixer::Voice::Resample(float* left, float* right, std::uint32_t frames, double step) {
    std::uint32_t done = 0;
    while (done < frames && !Finished) {
        // Within the frames at hand no end and no seam can come: positions follow from the index alone.
        if (Neighbours) {
            const double room = static_cast<double>(Available - Position) - Fraction;
            const std::uint32_t count =
                room <= 0 ? 0 : static_cast<std::uint32_t>(std::min<double>(frames - done, std::floor(room / step)));
            if (count > 0) {
                constexpr double kOne = 4294967296.0;
                std::uint64_t place = static_cast<std::uint64_t>(Fraction * kOne);
                const std::uint64_t stride = static_cast<std::uint64_t>(step * kOne);
                const float* source = Samples + (Position - 2) * Channels;
                constexpr float kToFraction = 1 / 4294967296.0f;
                if (!right) {
                    for (std::uint32_t i = 0; i < count; ++i, place += stride) {
                        const float* pair = source + (place >> 32);
                        const float fraction =
                            static_cast<float>(static_cast<std::int64_t>(place & 0xFFFFFFFF)) * kToFraction;
                        left[done + i] = pair[0] + (pair[1] - pair[0]) * fraction;
                    }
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
