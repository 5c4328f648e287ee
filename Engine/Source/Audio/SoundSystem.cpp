/*
 * Turns a sound's name into a running voice and a handle to it. Play, Play3D and PlayMusic look
 * the name up in the bank and lead to Start, which varies volume and pitch, picks a variant,
 * computes the first spatial mix and asks the mixer for a voice. Play3D can also queue a second,
 * distant sound, which Update starts when its travel time has run out.
 */
#include "Audio/SoundSystem.h"

#include "Core/Files.h"
#include "Core/Log.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

namespace Engine {

// Refers to the caller's parameters and emitter, so it must not outlive the call to Start. A null
// Emitter means a sound without a place.
struct SoundSystem::Request {
    const SoundParams& Params;
    const EmitterState* Emitter = nullptr;
    bool IsMusic = false;
};

// m_Spatial is built from m_Mixer, so m_Mixer has to stay declared before it.
SoundSystem::SoundSystem(std::uint32_t sampleRate, std::uint32_t voices)
    : m_Mixer(std::make_shared<AudioMixer>(sampleRate, voices)), m_Spatial(std::make_shared<SpatialAudio>(m_Mixer)) {}

/// About -1 to 1.
float SoundSystem::DrawVariation() {
    // A xorshift step. A state of 0 would stay 0 and draw -1 each time.
    std::uint32_t& x = VariationState;
    x ^= x << 13;
    x ^= x >> 17;
    x ^= x << 5;
    // The low 24 bits give -1 up to a hair over 1, so callers can't count on staying below 1.
    return static_cast<float>(x & 0xFFFFFF) / 8388607.0f - 1;
}

const SoundDef* SoundSystem::FindOrWarn(std::string_view name, std::string_view kind) {
    const SoundDef* sound = Bank.Find(name);
    // emplace tells whether the name is new. Sounds, music and failed streams share this set, so a
    // name is logged once among them.
    if (!sound && m_Warned.emplace(name).second)
        Log(LogLevel::Warn, LogCategory::Audio, "No {} named '{}' (Assets/Sounds/sounds.json)", kind, name);
    return sound;
}

SoundHandle SoundSystem::Start(const SoundDef& sound, const Request& request) {
    const SoundParams& params = request.Params;
    VoiceStart start;
    // A VolumeVariation of 0.1 scales by about 0.9 to 1.1. The order of draws, volume, pitch, then
    // variant, is part of what makes equal states play equal sounds.
    start.Volume = (DrawVariation() * sound.VolumeVariation + 1) * (sound.Volume * params.Volume);
    start.Pitch = (DrawVariation() * sound.PitchVariation + 1) * (sound.Pitch * params.Pitch);
    start.Bus = request.IsMusic ? AudioBus::Music : sound.Bus;
    start.Pan = params.Pan;
    start.Loop = params.Loop.value_or(sound.Loop);
    start.Priority = params.Priority.value_or(sound.Priority);
    start.SoundId = sound.Id;
    start.MaxInstances = sound.MaxInstances;
    start.NeedsFreeVoice = params.NeedsFreeVoice;
    start.FadeIn = params.FadeIn;

    const std::size_t variants = sound.Stream ? sound.Paths.size() : sound.Buffers.size();
    if (variants == 0) return {};
    std::size_t variant = 0;
    // With 3 variants a draw of 0.2 gives 0.6 * 3 = 1.8, so index 1. A draw of 1 would give 3,
    // which the remainder turns into 0.
    if (variants > 1)
        variant = static_cast<std::size_t>((DrawVariation() * 0.5f + 0.5f) * static_cast<float>(variants)) % variants;

    const Sound3DParams& spatial = params.Spatial ? *params.Spatial : sound.Spatial;
    float occlusion = 0;
    if (request.Emitter) {
        if (spatial.Occlusion && m_Spatial->IsBlocked) {
            // ComputeOcclusion writes its ray results into an emitter, and this sound has no slot
            // until its voice exists. Starting with the result means a sound behind a wall is
            // muffled from its first sample.
            SpatialAudio::Emitter probe;
            probe.State = *request.Emitter;
            if (DistanceTo(probe.State) < spatial.MaxDistance) occlusion = m_Spatial->ComputeOcclusion(probe);
        }
        start.Is3D = true;
        start.Spatial =
            ComputeSpatialMix(m_Spatial->Listener, *request.Emitter, spatial, occlusion, m_Spatial->Headphones);
    }

    VoiceId voice = 0;
    if (sound.Stream) {
        std::string error;
        std::unique_ptr<AudioStream> stream = OpenSoundStream(sound.Paths[variant], &error);
        if (!stream) {
            if (m_Warned.insert(sound.Name).second)
                Log(LogLevel::Warn, LogCategory::Audio, "Sound '{}' can't be streamed from {}: {}", sound.Name,
                    ToUtf8(sound.Paths[variant]), error);
            return {};
        }
        // Seconds become frames at the file's own rate: 1.5 s at 44100 Hz is frame 66150.
        start.LoopStart = static_cast<std::uint64_t>(static_cast<float>(stream->SampleRate()) * sound.LoopStart);
        voice = m_Mixer->StartVoice(start, std::move(stream));
    } else {
        const std::shared_ptr<const SoundBuffer>& buffer = sound.Buffers[variant];
        start.LoopStart = static_cast<std::uint64_t>(static_cast<float>(buffer->SampleRate) * sound.LoopStart);
        voice = m_Mixer->StartVoice(start, buffer);
    }
    if (voice == 0) return {};
    if (request.Emitter) m_Spatial->AddEmitter(voice, spatial, *request.Emitter, sound.Name, occlusion);
    // The varied volume and pitch become the handle's base, so SetVolume(1) returns to the level
    // of this very play. Without a place the handle gets no spatial audio, and SetPosition does
    // nothing.
    return {m_Mixer, request.Emitter ? m_Spatial : nullptr, voice, start.Volume, start.Pitch};
}

SoundHandle SoundSystem::Play(std::string_view name, const SoundParams& params) {
    const SoundDef* sound = FindOrWarn(name, "sound");
    return sound ? Start(*sound, {params}) : SoundHandle();
}

float SoundSystem::DistanceTo(const EmitterState& emitter) const {
    return Length(emitter.Position - m_Spatial->Listener.Position);
}

SoundHandle SoundSystem::Play3D(std::string_view name, const EmitterState& emitter, const SoundParams& params) {
    const SoundDef* sound = FindOrWarn(name, "sound");
    if (!sound) return {};
    if (const SoundDef* far = sound->Far.empty() ? nullptr : FindOrWarn(sound->Far, "sound")) {
        // What distance takes from the one it gives to the other.
        constexpr float kFaintest = 0.05f, kSpeedOfSound = 343, kNearestSlope = 0.3f; // seconds
        // A near gain of 0.7 leaves a share of 0.3. An Answer of 0.4 is larger, so it becomes the
        // volume factor and adds 0.3 s: from 34.3 m the sound arrives after 0.1 + 0.3 = 0.4 s.
        const float distance = DistanceTo(emitter), share = 1 - DistanceGain(distance, sound->Spatial);
        const bool isAnswer = share < sound->Answer;
        SoundParams rest = params;
        rest.Loop = false; // nobody holds a handle to it
        rest.Volume *= isAnswer ? sound->Answer : share;
        if (rest.Volume > kFaintest && distance < far->Spatial.MaxDistance)
            m_Travelling.push_back({far, emitter, rest, distance / kSpeedOfSound + (isAnswer ? kNearestSlope : 0)});
    }
    return StartAt(*sound, emitter, params);
}

SoundHandle SoundSystem::StartAt(const SoundDef& sound, const EmitterState& emitter, const SoundParams& params) {
    const Sound3DParams& spatial = params.Spatial ? *params.Spatial : sound.Spatial;
    // A loop starts even out of range, as the listener may come nearer while it runs.
    if (!params.Loop.value_or(sound.Loop) && DistanceTo(emitter) >= spatial.MaxDistance) return {};
    return Start(sound, {params, &emitter});
}

void SoundSystem::Update(float dt) {
    // Starts and removes what is due in one pass. The list must not grow meanwhile, which holds
    // for StartAt but not for Play3D. StartAt also checks the range again, from where the listener
    // is now.
    std::erase_if(m_Travelling, [&](Travelling& sound) {
        sound.Seconds -= dt;
        if (sound.Seconds <= 0) StartAt(*sound.Sound, sound.Emitter, sound.Params);
        return sound.Seconds <= 0;
    });
    // Comes last, so that sounds started just above are placed in the same frame.
    m_Spatial->Update(dt);
}

SoundHandle SoundSystem::PlayMusic(std::string_view name, float fadeSeconds) {
    if (!m_MusicName.empty() && m_MusicName == name && m_Music.IsPlaying()) return m_Music;
    const SoundDef* sound = FindOrWarn(name, "music");
    if (!sound) return {};
    const float fade = ClampFinite(fadeSeconds, 0, 1e6f, 0);
    // Must happen before m_Music is replaced below, since that handle is what reaches the old
    // piece.
    m_Music.Stop(fade);
    SoundParams params;
    params.FadeIn = fade;
    params.Priority = std::max(sound->Priority, 1000);
    m_Music = Start(*sound, {params, nullptr, true});
    // Stays empty if no voice was started, so the next call with this name tries again.
    m_MusicName = m_Music.Voice() != 0 ? name : std::string_view();
    if (!m_MusicName.empty()) Log(LogLevel::Info, LogCategory::Audio, "Music: {} ({:.1f} s crossfade)", name, fade);
    return m_Music;
}

void SoundSystem::StopMusic(float fadeSeconds) {
    if (!m_MusicName.empty()) Log(LogLevel::Info, LogCategory::Audio, "Music stopped ({:.1f} s fade)", fadeSeconds);
    m_Music.Stop(fadeSeconds);
    m_Music = {};
    m_MusicName.clear();
}

} // namespace Engine
