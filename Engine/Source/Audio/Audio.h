#pragma once

#include "Audio/AudioOutput.h"
#include "Audio/AudioSettings.h"
#include "Audio/SoundSystem.h"

// The way to sound for the whole program. Everything here does nothing harmful while audio isn't running.

namespace Engine {

struct AudioOptions {
    std::string SilentReason;       ///< Not empty: no device for the whole run.
    std::filesystem::path BankPath; ///< Empty: Sounds/sounds.json among the assets.
    std::uint32_t Voices = 64;
};

void StartAudio(const AudioOptions& options);
void ShutdownAudio();

SoundHandle PlaySound(std::string_view name, const SoundParams& params = {});
SoundHandle PlaySound3D(std::string_view name, const DirectX::XMFLOAT3& position, const SoundParams& params = {});
SoundHandle PlayMusic(std::string_view name, float fadeSeconds);
void StopMusic(float fadeSeconds);

void ApplyAudioSettings(const AudioSettings& settings);
/// Moves the world of sound on by a frame.
void UpdateAudio(float dt);
std::string AudioOutputStatus();

/// Mixes interleaved stereo while the output is offline; else writes silence and returns false.
bool PullAudioMix(float* buffer, std::uint32_t frames);

/// What the free functions work on.
class Audio {
public:
    static Audio& Get();

    std::unique_ptr<SoundSystem> System; ///< Absent while audio isn't running.
    std::unique_ptr<AudioOutput> Output;
    SpatialOutput Mode = SpatialOutput::Auto;
    std::optional<bool> ReportedHeadphones;
};

} // namespace Engine
