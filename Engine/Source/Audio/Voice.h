#pragma once

#include "Audio/AudioMixer.h"

namespace Engine {

inline constexpr std::uint32_t kMixChunk = 240;     ///< Frames mixed at a time.
inline constexpr std::uint32_t kVoiceHistory = 128; ///< Frames an ear can look back.
inline constexpr std::uint32_t kStreamBlock = 2048; ///< Frames read from a stream at a time.

struct AudioMixer::Voice {
    std::uint32_t Generation = 0;
    bool Active = false;
    bool MadeRoom = false; ///< Fades out beside the pool and no longer counts.
    VoiceStart Start;
    std::uint64_t Sequence = 0;

    std::shared_ptr<const SoundBuffer> Buffer;
    std::unique_ptr<AudioStream> Stream;
    std::vector<float> StreamBlock;
    const float* Samples = nullptr;
    std::uint64_t Available = 0, Position = 0; ///< Frames at Samples, and the next one to read.
    std::uint32_t Channels = 1;
    bool Ended = false;      ///< The source has no more frames; what was read still plays out.
    bool Neighbours = false; ///< Previous and Next stand side by side just before Position.
    std::uint64_t SeekFailures = 0;

    double Step = 1;     ///< Source frames an output frame, at pitch 1.
    double Fraction = 0; ///< Between Previous and Next.
    float Previous[2] = {}, Next[2] = {};

    float Gain = 0, TargetGain = 1, GainStep = 0;
    bool Stopping = false, Finished = false;

    SpatialMix Current, Target;
    float Lowpass[2] = {};
    float LastCutoff[2] = {-1, -1}, LastShare[2] = {}; ///< The last answers of a costly function.
    float History[kVoiceHistory] = {};                 ///< The last mono frames, oldest first.

    /// Reads one frame into Next; false at the end.
    bool ReadSourceFrame();
    void Advance();
    /// Writes up to `frames` frames of the source with the voice's gain and returns how many play before it finishes.
    /// A source with one channel has no right side: pass none.
    std::uint32_t Render(float* left, float* right, std::uint32_t frames, float pitch);

private:
    std::uint32_t ApplyGain(float* left, float* right, std::uint32_t frames);
    std::uint32_t Resample(float* left, float* right, std::uint32_t frames, double step);
};

/// The ears of four voices: their low-passes run side by side, since each alone would only wait for itself.
struct AudioMixer::Batch {
    static constexpr int kVoices = 4;

    alignas(32) float Ears[2 * kVoices][kMixChunk] = {};
    alignas(32) float State[2 * kVoices] = {};
    alignas(32) float Gain[2 * kVoices] = {}, GainStep[2 * kVoices] = {};
    alignas(32) float Share[2 * kVoices] = {}, ShareStep[2 * kVoices] = {};
    Voice* Voices[kVoices] = {};
    int Count = 0;

    alignas(32) float Left[kMixChunk], Right[kMixChunk];
    alignas(32) float Line[kVoiceHistory + kMixChunk];
    alignas(32) float ReverbInput[kMixChunk];
};

} // namespace Engine
