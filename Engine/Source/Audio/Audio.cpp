/*
 * Lets the whole program play sound through one shared object, which holds the sound system, the
 * output and the choice between headphones and speakers. StartAudio makes the system first,
 * because the output shares its mixer, and ShutdownAudio takes them down in reverse. In between,
 * the play functions pass their requests to the system, and UpdateAudio moves it on by a frame.
 * While there is no system, they return an empty handle or do nothing, so callers needn't ask
 * first.
 */
#include "Audio/Audio.h"

#include "Core/Files.h"
#include "Core/Log.h"
#include "Core/Paths.h"

#include <algorithm>

namespace Engine {

// Made at the first call and kept until the program ends; only its members come and go with
// StartAudio and ShutdownAudio.
Audio& Audio::Get() {
    static Audio audio;
    return audio;
}

void StartAudio(const AudioOptions& options) {
    Audio& audio = Audio::Get();
    // A second start changes nothing, and its options are ignored until a shutdown.
    if (audio.System) return;
    audio.System = std::make_unique<SoundSystem>(48000, options.Voices);

    const std::filesystem::path path =
        options.BankPath.empty() ? FindAssetPath("Sounds/sounds.json") : options.BankPath;
    if (path.empty()) {
        Log(LogLevel::Warn, LogCategory::Audio, "No sound bank (Assets/Sounds/sounds.json): every sound is missing");
    } else {
        std::vector<std::string> errors;
        // Errors are logged even when the bank loads, since it can have faults in part. A bank
        // that fails doesn't stop the start: mixer and output still come up.
        const bool loaded = audio.System->LoadBankFile(path, errors);
        for (const std::string& error : errors) Log(LogLevel::Warn, LogCategory::Audio, "Sound bank: {}", error);
        const SoundBank& bank = audio.System->Bank;
        if (loaded)
            Log(LogLevel::Info, LogCategory::Audio, "Sound bank: {} sounds ({} streamed), {:.1f} MB decoded, from {}",
                bank.Sounds().size(),
                std::count_if(bank.Sounds().begin(), bank.Sounds().end(), [](const auto& s) { return s->Stream; }),
                static_cast<double>(bank.DecodedBytes()) / 1048576, ToUtf8(path));
    }
    const AudioMixer& mixer = audio.System->Mixer();
    Log(LogLevel::Info, LogCategory::Audio, "Mixer: {} Hz stereo, {} voices, buses Master, Music, SFX, UI, Ambience",
        mixer.SampleRate(), mixer.VoiceCount());
    audio.Output = std::make_unique<AudioOutput>(audio.System->SharedMixer(), options.SilentReason);
}

void ShutdownAudio() {
    Audio& audio = Audio::Get();
    if (!audio.System) return;
    // Read before the output goes, as the count goes with it.
    const int reopened = audio.Output ? audio.Output->ReopenCount() : 0;
    audio.Output.reset();
    const AudioStats stats = audio.System->Mixer().GetStats();
    Log(LogLevel::Info, LogCategory::Audio,
        "Audio stopped: {} sounds played, {} stolen, {} refused, peak {} voices, output reopened {} times",
        stats.Played, stats.Stolen, stats.Refused, stats.PeakVoices, reopened);
    const SpatialStats& spatial = audio.System->Spatial().GetStats();
    // A run without 3D sounds gets no line. The averages are per update: 12000 rays in 600 updates
    // print as 20 a frame.
    if (spatial.MostSounds > 0) {
        const double updates = static_cast<double>(spatial.Updates);
        Log(LogLevel::Info, LogCategory::Audio,
            "3D sound: {} updates, {:.3f} ms average, {:.3f} ms at most, up to {} 3D sounds, {:.0f} rays a frame",
            spatial.Updates, spatial.TotalMilliseconds / updates, spatial.LongestMilliseconds, spatial.MostSounds,
            static_cast<double>(spatial.TotalRays) / updates);
    }
    audio.System.reset();
    // Lets the first update after another start report again. Mode is kept.
    audio.ReportedHeadphones.reset();
}

SoundHandle PlaySound(std::string_view name, const SoundParams& params) {
    SoundSystem* system = Audio::Get().System.get();
    return system ? system->Play(name, params) : SoundHandle();
}

SoundHandle PlaySound3D(std::string_view name, const DirectX::XMFLOAT3& position, const SoundParams& params) {
    SoundSystem* system = Audio::Get().System.get();
    return system ? system->Play3D(name, {position, {}, {0, 0, 1}}, params) : SoundHandle();
}

SoundHandle PlayMusic(std::string_view name, float fadeSeconds) {
    SoundSystem* system = Audio::Get().System.get();
    return system ? system->PlayMusic(name, fadeSeconds) : SoundHandle();
}

void StopMusic(float fadeSeconds) {
    if (SoundSystem* system = Audio::Get().System.get()) system->StopMusic(fadeSeconds);
}

void ApplyAudioSettings(const AudioSettings& settings) {
    Audio& audio = Audio::Get();
    // Kept even while audio isn't running, so a later start finds it. Volumes and mutes go only to
    // a running mixer, so they have to be applied after StartAudio.
    audio.Mode = settings.Output;
    if (!audio.System) return;
    for (int bus = 0; bus < kAudioBusCount; ++bus)
        audio.System->Mixer().SetBus(static_cast<AudioBus>(bus), settings.Volume[bus], settings.Muted[bus]);
}

void UpdateAudio(float dt) {
    Audio& audio = Audio::Get();
    if (!audio.System) return;
    // A fixed mode decides by itself; Auto asks the output at every update, so a change of device
    // takes effect with the next one.
    const bool headphones = audio.Mode == SpatialOutput::Headphones ||
                            (audio.Mode == SpatialOutput::Auto && audio.Output && audio.Output->IsHeadphones());
    audio.System->Spatial().Headphones = headphones;
    // An empty optional differs from both true and false, so the first update always logs, and
    // later ones only when the answer changes.
    if (audio.ReportedHeadphones != headphones) {
        audio.ReportedHeadphones = headphones;
        Log(LogLevel::Info, LogCategory::Audio, "3D sound for {} ({})", headphones ? "headphones" : "speakers",
            SpatialOutputName(audio.Mode));
    }
    // Comes after the choice of headphones, so that this frame already uses it.
    audio.System->Update(dt);
}

std::string AudioOutputStatus() {
    const Audio& audio = Audio::Get();
    return audio.Output ? audio.Output->Status() : "not running";
}

bool PullAudioMix(float* buffer, std::uint32_t frames) {
    Audio& audio = Audio::Get();
    // The caller may draw from the mixer only while the output is offline.
    if (audio.System && audio.Output && audio.Output->IsOffline()) {
        audio.System->Mixer().Mix(buffer, frames);
        return true;
    }
    // Two floats for each frame, so 480 frames clear 960. The buffer is filled either way, and the
    // result tells silence from a mix.
    std::fill_n(buffer, std::size_t{frames} * 2, 0.0f);
    return false;
}

} // namespace Engine
