#pragma once

#include "Platform/Video/VideoResult.h"

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <span>

namespace Platform {

/// A picture of a film to be filled: rows of brightness, and half as many rows of colour, each a blue and a red
/// difference for two pixels.
struct PicturePlanes {
    std::uint8_t* Luma = nullptr;
    std::uint8_t* Chroma = nullptr;
    std::size_t LumaPitch = 0, ChromaPitch = 0; ///< Bytes from row to row.
};

/// Writes an MP4 file of H.264 pictures and AAC stereo sound. A thread of its own encodes and writes, so a failure
/// shows in one of the calls after it; the file is then gone, for nothing plays half a film. Every call after a failure
/// gives the same result. Times are in units of 100 ns.
class ClipWriter {
public:
    struct VideoFormat {
        std::uint32_t Width = 0, Height = 0; ///< Even.
        std::uint32_t FrameRate = 0;
        std::uint32_t Bitrate = 0; ///< Bits per second, on average.
    };
    struct AudioFormat {
        std::uint32_t SampleRate = 0;
        std::uint32_t Bitrate = 0;
    };

    ClipWriter();
    /// Ends an unfinished film without its index.
    ~ClipWriter();
    ClipWriter(const ClipWriter&) = delete;
    ClipWriter& operator=(const ClipWriter&) = delete;

    // ---- In this order ----

    VideoResult Create(const std::filesystem::path& path);
    VideoResult AddVideo(const VideoFormat& format);
    VideoResult AddAudio(const AudioFormat& format);
    VideoResult BeginWriting();
    /// Waits while the encoder is several pictures behind.
    VideoResult WritePicture(std::int64_t time, const std::function<void(const PicturePlanes&)>& fill);
    /// Left and right samples in turn.
    VideoResult WriteSound(std::int64_t time, std::span<const std::int16_t> samples);
    /// Encodes what is left and ends the file, its index last.
    VideoResult Finish();

private:
    class Impl;
    std::unique_ptr<Impl> m_Impl;
};

} // namespace Platform
