#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

namespace Engine {

/// What a finished MP4 film holds. What the file doesn't say is 0.
struct Mp4ClipInfo {
    double Duration = 0; ///< Seconds.
    bool HasVideo = false;
    std::string VideoCodec;
    std::uint32_t Width = 0, Height = 0;
    double Fps = 0;
    bool HasAudio = false;
    std::string AudioCodec;
    std::uint32_t Channels = 0, SampleRate = 0;
    std::int64_t FileSize = 0;
    bool IndexAtStart = false;
    bool Ok = false; ///< Else nothing else is set.
};

/// How loud a film's first sound track is.
struct ClipAudioLevels {
    double Duration = 0; ///< Seconds.
    float Peak = 0, Rms = 0;
    bool Ok = false;
};

Mp4ClipInfo ProbeMp4Clip(const std::filesystem::path& path, std::string* error = nullptr);
/// Decodes the whole track.
ClipAudioLevels MeasureClipAudio(const std::filesystem::path& path, std::string* error = nullptr);

/// "H.264", "AAC" and so on; another codec's GUID.
std::string MediaSubtypeName(std::uint32_t subtype);

} // namespace Engine
