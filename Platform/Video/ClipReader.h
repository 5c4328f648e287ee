#pragma once

#include "Platform/Video/VideoResult.h"

#include <cstdint>
#include <filesystem>
#include <functional>
#include <span>
#include <vector>

namespace Platform {

/// The first field of a media subtype's GUID: a four-character code, or a number for sound.
enum MediaSubtype : std::uint32_t {
    MediaPcm = 1,
    MediaFloatPcm = 3,
    MediaAac = 0x1610,
    MediaH264 = 0x34363248, // "H264"
    MediaHevc = 0x43564548, // "HEVC"
};

/// One track of a film, as the file describes it. What it doesn't say is 0.
struct ClipTrack {
    bool IsVideo = false, IsAudio = false;
    std::uint32_t Subtype = 0;
    std::uint32_t Width = 0, Height = 0;
    double FrameRate = 0;
    std::uint32_t Channels = 0, SampleRate = 0;
};

struct ClipContents {
    double Seconds = 0;
    std::vector<ClipTrack> Tracks;
};

/// What an MP4 file holds.
VideoResult ReadClip(const std::filesystem::path& path, ClipContents& contents);

/// Takes interleaved samples.
using SoundSink = std::function<void(std::span<const float> samples, std::uint32_t channels, std::uint32_t rate)>;

/// Decodes the first sound track. A file without one fails with kNoSuchTrack.
VideoResult DecodeSound(const std::filesystem::path& path, const SoundSink& sink);
inline constexpr std::uint32_t kNoSuchTrack = 0xC00D36B3;

} // namespace Platform
