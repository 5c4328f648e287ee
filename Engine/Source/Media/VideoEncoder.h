#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace Platform {
class ClipWriter;
struct PicturePlanes;
struct VideoResult;
} // namespace Platform

namespace Engine {

struct VideoEncoderDesc {
    std::uint32_t Width = 1920, Height = 1080;
    std::uint32_t Fps = 60;
    std::uint32_t VideoBitrate = 0; ///< Bits per second; 0: as the size needs.
    std::uint32_t SampleRate = 48000;
    std::uint32_t AudioBitrate = 160000;
    bool Faststart = true; ///< The finished file can be watched while it loads.
};

/// Writes one MP4 film with stereo sound:
///
///     encoder->Open(path, {.Width = 1280, .Height = 720});
///     encoder->AddVideoFrame(pixels, pitch); // ... and AddAudio, each in its own time
///     if (!encoder->Finalize()) report(encoder->GetError());
///
/// The first failure ends the film: everything after it does nothing and returns false. One thread uses an encoder.
class VideoEncoder {
public:
    VideoEncoder();
    /// Finishes the film if nobody has.
    ~VideoEncoder();
    VideoEncoder(const VideoEncoder&) = delete;
    VideoEncoder& operator=(const VideoEncoder&) = delete;

    /// A file that is there stays until the new film is whole.
    bool Open(const std::filesystem::path& path, const VideoEncoderDesc& desc);
    /// The next picture: rows of R, G, B, A bytes from the top, `pitch` bytes apart.
    bool AddVideoFrame(const std::uint8_t* pixels, std::uint32_t pitch);
    /// The next sound: left and right in turn, from -1 to 1. No samples are silence.
    bool AddAudio(const float* samples, std::uint64_t frameCount);
    bool Finalize();

    bool IsOpen() const { return m_Writer != nullptr; }
    const VideoEncoderDesc& GetDesc() const { return m_Desc; }
    /// The first failure; empty while all is well.
    const std::string& GetError() const { return m_Error; }

private:
    bool Start();
    void PutInPlace();
    bool Check(std::string_view step, const Platform::VideoResult& result);
    bool Fail(std::string error);

    VideoEncoderDesc m_Desc;
    std::filesystem::path m_Path, m_PartPath; ///< Where the film goes, and where it grows.
    std::unique_ptr<Platform::ClipWriter> m_Writer;
    std::uint64_t m_Frames = 0, m_AudioFrames = 0; ///< Written.
    std::string m_Error;
    std::vector<std::int16_t> m_Samples; ///< Reused.
};

std::unique_ptr<VideoEncoder> CreateVideoEncoder();

/// What a film of this size needs to look well, in bits per second.
std::uint32_t AutomaticVideoBitrate(const VideoEncoderDesc& desc);

/// Where picture or sample `index` begins in a film, in units of 100 ns.
std::int64_t FilmTime(std::uint64_t index, std::uint32_t rate);

/// Turns R, G, B, A pixels into the planes that encoders take (BT.709, limited range). Sizes are even.
void ConvertToPlanes(const std::uint8_t* pixels, std::size_t pitch, std::uint32_t width, std::uint32_t height,
                     const Platform::PicturePlanes& planes);

} // namespace Engine
