#pragma once

#include "Audio/SoundBank.h"
#include "Audio/SpatialAudio.h"

#include <set>

namespace Engine {

/// The bank's sounds on a mixer: picks variants, varies volume and pitch, and keeps one piece of music playing. Main
/// thread only.
class SoundSystem {
public:
    SoundSystem(std::uint32_t sampleRate, std::uint32_t voices);

    bool LoadBankFile(const std::filesystem::path& path, std::vector<std::string>& errors) {
        return Bank.LoadFile(path, errors);
    }

    /// Without a place, in the listener's head. An unknown name is reported once and gives an empty handle.
    SoundHandle Play(std::string_view name, const SoundParams& params = {});
    /// At a place. A single sound too far away to be heard isn't started. What it turns into with distance comes later,
    /// as slowly as sound travels: first the crack, then the roll.
    SoundHandle Play3D(std::string_view name, const EmitterState& emitter, const SoundParams& params = {});
    /// Crossfades to another piece; the one that already plays goes on.
    SoundHandle PlayMusic(std::string_view name, float fadeSeconds);
    void StopMusic(float fadeSeconds);

    /// Once a frame: starts what has travelled far enough, and places everything around the listener.
    void Update(float dt);

    /// What is still on its way to the listener never arrives: the scene is another one.
    void ForgetTravelling() { m_Travelling.clear(); }

    AudioMixer& Mixer() { return *m_Mixer; }
    const std::shared_ptr<AudioMixer>& SharedMixer() const { return m_Mixer; }
    SpatialAudio& Spatial() { return *m_Spatial; }

    SoundBank Bank;
    std::uint32_t VariationState = 0x2545F491; ///< Equal states play equal sounds.

private:
    struct Request;

    struct Travelling {
        const SoundDef* Sound;
        EmitterState Emitter;
        SoundParams Params;
        float Seconds; ///< Until it reaches the listener.
    };

    float DrawVariation();
    const SoundDef* FindOrWarn(std::string_view name, std::string_view kind);
    SoundHandle Start(const SoundDef& sound, const Request& request);
    float DistanceTo(const EmitterState& emitter) const;
    SoundHandle StartAt(const SoundDef& sound, const EmitterState& emitter, const SoundParams& params);

    std::shared_ptr<AudioMixer> m_Mixer;
    std::shared_ptr<SpatialAudio> m_Spatial;
    std::vector<Travelling> m_Travelling;
    std::string m_MusicName;
    SoundHandle m_Music;
    std::set<std::string, std::less<>> m_Warned;
};

} // namespace Engine
