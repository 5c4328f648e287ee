/*
 * Reads back a film file, either to list its first picture and sound tracks or to measure how loud
 * its sound is. The platform's reader opens and decodes the file, and the results are copied into
 * plain structs. On failure both calls return a default struct, whose Ok is false, and put the
 * failed step into the caller's error text if there is one.
 */
#include "Media/FilmFile.h"

#include "Core/Files.h"
#include "Media/FailedStep.h"
#include "Media/Mp4Boxes.h"

#include "Platform/Video/ClipReader.h"

#include <algorithm>
#include <cmath>

namespace Engine {

namespace {

void Report(std::string* error, std::string text) {
    if (error) *error = std::move(text);
}

} // namespace

std::string MediaSubtypeName(std::uint32_t subtype) {
    switch (subtype) {
    case Platform::MediaH264:
        return "H.264";
    case Platform::MediaHevc:
        return "H.265";
    case Platform::MediaAac:
        return "AAC";
    case Platform::MediaPcm:
        return "PCM";
    case Platform::MediaFloatPcm:
        return "float PCM";
    default:
        // A subtype without a name here fills the first 32 bits of the GUID, and the rest is the
        // tail that Media Foundation's subtypes share: 0x55 gives
        // {00000055-0000-0010-8000-00AA00389B71}.
        return fmt::format("{{{:08X}-0000-0010-8000-00AA00389B71}}", subtype);
    }
}

Mp4ClipInfo ProbeMp4Clip(const std::filesystem::path& path, std::string* error) {
    std::error_code sizeError;
    const std::uintmax_t size = std::filesystem::file_size(path, sizeError);
    if (sizeError) {
        Report(error, fmt::format("{}: {}", ToUtf8(path), sizeError.message()));
        return {};
    }
    Platform::ClipContents contents;
    if (const Platform::VideoResult result = Platform::ReadClip(path, contents); result.Failed()) {
        Report(error, FailedStep("MFCreateSourceReaderFromURL", result));
        return {};
    }

    Mp4ClipInfo info;
    info.Duration = contents.Seconds;
    info.FileSize = static_cast<std::int64_t>(size);
    // Walks the file's boxes on its own, apart from the platform's reader. Boxes that can't be
    // walked give false here and don't fail the probe.
    info.IndexAtStart = Mp4IndexAtStart(path);
    info.Ok = true;
    for (const Platform::ClipTrack& track : contents.Tracks) {
        // The first track of a kind wins; later ones of the same kind are passed over.
        if (track.IsVideo && !info.HasVideo) {
            info.HasVideo = true;
            info.VideoCodec = MediaSubtypeName(track.Subtype);
            info.Width = track.Width;
            info.Height = track.Height;
            info.Fps = track.FrameRate;
        } else if (track.IsAudio && !info.HasAudio) {
            info.HasAudio = true;
            info.AudioCodec = MediaSubtypeName(track.Subtype);
            info.Channels = track.Channels;
            info.SampleRate = track.SampleRate;
        }
    }
    return info;
}

ClipAudioLevels MeasureClipAudio(const std::filesystem::path& path, std::string* error) {
    // The contents aren't used further. This call tells a file that can't be opened from one that
    // opens but has no sound track, which DecodeSound reports below.
    Platform::ClipContents contents;
    if (const Platform::VideoResult result = Platform::ReadClip(path, contents); result.Failed()) {
        Report(error, FailedStep("MFCreateSourceReaderFromURL", result));
        return {};
    }
    ClipAudioLevels levels;
    std::uint64_t count = 0;
    std::uint32_t channels = 1, rate = 48000;
    double squares = 0;
    const Platform::VideoResult result = Platform::DecodeSound(
        path, [&](std::span<const float> samples, std::uint32_t channelCount, std::uint32_t sampleRate) {
            // At least 1, because both numbers are divisors below. The last block's values are the
            // ones that stay.
            channels = std::max(1u, channelCount);
            rate = std::max(1u, sampleRate);
            count += samples.size();
            for (const float sample : samples) {
                levels.Peak = std::max(levels.Peak, std::abs(sample));
                // Summed as double, since a float would lose small squares once the sum of a long
                // track has grown large.
                squares += static_cast<double>(sample) * sample;
            }
        });
    if (result.Failed()) {
        Report(error,
               FailedStep(result.Code == Platform::kNoSuchTrack ? "SetStreamSelection (no audio track)" : "ReadSample",
                          result));
        return {};
    }
    // The count covers all channels together: 96000 samples in 2 channels are 48000 frames, at
    // 48000 Hz one second. Rms divides by the full count, so it is one level over all channels.
    levels.Duration = static_cast<double>(count / channels) / rate;
    if (count > 0) levels.Rms = static_cast<float>(std::sqrt(squares / static_cast<double>(count)));
    levels.Ok = true;
    return levels;
}

} // namespace Engine
