#pragma once

#include "Audio/SoundTypes.h"

#include <array>
#include <optional>
#include <span>
#include <string>

namespace Engine {

class JsonValue;

enum class SpatialOutput : std::uint8_t { Auto, Speakers, Headphones };
std::string_view SpatialOutputName(SpatialOutput output);

/// The player's choices for sound, by bus.
struct AudioSettings {
    std::array<float, kAudioBusCount> Volume{1.0f, 0.8f, 1.0f, 1.0f, 1.0f};
    std::array<bool, kAudioBusCount> Muted{};
    SpatialOutput Output = SpatialOutput::Auto;

    /// A master volume given for one run. Unless the player changes it, the file keeps its own.
    struct RunVolume {
        float Given = 1, Saved = 1;
        bool operator==(const RunVolume&) const = default;
    };
    std::optional<RunVolume> MasterForRun;

    void Read(const JsonValue& json);
    void Write(JsonValue& json) const;
    /// Takes --volume= (a percentage) for this run.
    void ApplyCommandLine(std::span<const std::string> arguments);
    /// "Master 100%, Music 80%, ..."
    std::string Describe() const;

    bool operator==(const AudioSettings&) const = default;
};

/// "Music 80% -> 50%, UI muted"; empty when nothing audible changed.
std::string DescribeAudioChange(const AudioSettings& before, const AudioSettings& after);

} // namespace Engine
