#pragma once

#include "Audio/Reverb.h"
#include "Audio/SoundFile.h"
#include "Audio/SoundTypes.h"

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

namespace Engine {

/// What a new voice starts with.
struct VoiceStart {
    AudioBus Bus = AudioBus::SFX;
    float Volume = 1;
    float Pitch = 1;
    float Pan = 0;
    bool Loop = false;
    std::uint64_t LoopStart = 0; ///< Frames.
    int Priority = 50;
    int SoundId = 0;
    int MaxInstances = 0; ///< 0: no limit.
    bool NeedsFreeVoice = false;
    float FadeIn = 0; ///< Seconds.
    bool Is3D = false;
    SpatialMix Spatial;
};

struct AudioStats {
    int ActiveVoices = 0, PeakVoices = 0, Active3DVoices = 0;
    std::uint64_t Played = 0, Stolen = 0, Refused = 0;
    std::uint64_t FramesMixed = 0, SeekFailures = 0;
    bool ReverbRunning = false;
};

/// Names one playing voice: its place in the pool and the generation that tells successive owners apart. 0 names none.
using VoiceId = std::uint64_t;

/// A voice's new place in space. The mixer answers whether it still plays.
struct SpatialUpdate {
    VoiceId Voice = 0;
    SpatialMix Mix;
    bool Playing = false;
};

/// A fixed pool of voices, mixed into stereo whenever the audio thread (or a recording) asks. When the pool is full the
/// least important voice makes room. Every operation may be called from any thread.
class AudioMixer {
public:
    AudioMixer(std::uint32_t sampleRate, std::uint32_t voices);
    ~AudioMixer();

    std::uint32_t SampleRate() const { return m_Rate; }
    std::uint32_t VoiceCount() const { return static_cast<std::uint32_t>(m_PoolSize); }

    /// 0 when every voice is more important than this one. The source must have 1 or 2 channels and a rate.
    VoiceId StartVoice(const VoiceStart& start, std::shared_ptr<const SoundBuffer> buffer);
    VoiceId StartVoice(const VoiceStart& start, std::unique_ptr<AudioStream> stream);

    bool IsPlaying(VoiceId voice) const;
    void Stop(VoiceId voice, float fadeSeconds);
    void StopAll(float fadeSeconds);
    void SetVolume(VoiceId voice, float volume, float rampSeconds);
    void SetPitch(VoiceId voice, float pitch);

    void ApplySpatial(std::span<SpatialUpdate> updates);
    void SetReverb(const ReverbParams& params, bool immediate);
    void SetBus(AudioBus bus, float volume, bool muted);

    /// Writes interleaved stereo between -1 and 1. Allocates and frees nothing.
    void Mix(float* output, std::uint32_t frames);

    AudioStats GetStats() const;

private:
    struct Voice;
    struct Batch;

    VoiceId Start(const VoiceStart& start, std::shared_ptr<const SoundBuffer> buffer,
                  std::unique_ptr<AudioStream> stream);
    Voice* Find(VoiceId voice) const;
    std::span<const std::unique_ptr<Voice>> Pool() const { return {m_Voices.data(), m_PoolSize}; }
    Voice* PickVictim(int soundId) const;
    /// Lets a voice that made room fade out beside the pool: a sound cut short would click.
    void MoveAside(Voice& voice);
    void Ramp(Voice& voice, float target, float seconds) const;
    void StopVoice(Voice& voice, float fadeSeconds);
    void Release(Voice& voice);
    void FreeReleasedSources();

    void MixChunk(float* output, std::uint32_t offset, std::uint32_t frames, std::uint32_t blockFrames);
    void FilterBatch(Batch& batch, float* output, std::uint32_t frames);

    const std::uint32_t m_Rate;
    mutable std::mutex m_Mutex;
    const std::size_t m_PoolSize;
    std::vector<std::unique_ptr<Voice>> m_Voices; ///< The pool, then the places for those that made room.
    bool m_HoldsReleased = false;                 ///< Some voice has ended and still holds its sound.
    std::unique_ptr<Batch> m_Batch;
    std::array<float, kAudioBusCount> m_BusVolume, m_BusGain, m_NextBusGain;
    std::array<bool, kAudioBusCount> m_BusMuted{};
    std::uint64_t m_Starts = 0;
    Reverb m_Reverb;
    AudioStats m_Stats;
};

/// A caller's hold on one playing sound. Does nothing once the sound has ended.
class SpatialAudio;
class SoundHandle {
public:
    SoundHandle() = default;
    SoundHandle(std::weak_ptr<AudioMixer> mixer, std::weak_ptr<SpatialAudio> spatial, VoiceId voice, float volume,
                float pitch);

    bool IsPlaying() const;
    void Stop(float fadeSeconds = 0) const;
    /// A factor on the volume the sound started with.
    void SetVolume(float volume, float rampSeconds = 0) const;
    void SetPitch(float pitch) const;
    void SetPosition(const DirectX::XMFLOAT3& position) const;

    VoiceId Voice() const { return m_Voice; }

private:
    std::weak_ptr<AudioMixer> m_Mixer;
    std::weak_ptr<SpatialAudio> m_Spatial;
    VoiceId m_Voice = 0;
    float m_BaseVolume = 1, m_BasePitch = 1;
};

} // namespace Engine
