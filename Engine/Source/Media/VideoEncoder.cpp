/*
 * Encodes pictures and stereo sound into an MP4 film through the platform's clip writer. Open
 * checks the format and starts the writer on a part file, the Add calls convert their input and
 * stamp it with a time derived from how much was written before, and Finalize closes the film and
 * moves it to its real name. The first error is kept in m_Error, which makes later Add calls
 * return at once and makes Finalize remove the part file.
 */
#include "Media/VideoEncoder.h"

#include "Core/Files.h"
#include "Core/Log.h"
#include "Core/Pcm.h"
#include "Media/FailedStep.h"
#include "Media/Mp4Boxes.h"

#include "Platform/Video/ClipWriter.h"

#include <algorithm>
#include <cmath>

namespace Engine {

VideoEncoder::VideoEncoder() = default;

VideoEncoder::~VideoEncoder() {
    if (m_Writer) Finalize();
}

std::unique_ptr<VideoEncoder> CreateVideoEncoder() {
    return std::make_unique<VideoEncoder>();
}

// Scales with pixels per second from 7 Mbit/s for 1920x1080 at 60 fps: 1280x720 at 60 gets about
// 3.1 Mbit/s. The result stays between 1 and 60 Mbit/s.
std::uint32_t AutomaticVideoBitrate(const VideoEncoderDesc& desc) {
    constexpr double kBitsPerPixel = 7'000'000.0 / (1920.0 * 1080 * 60);
    const double bits = kBitsPerPixel * desc.Width * desc.Height * desc.Fps;
    return static_cast<std::uint32_t>(std::clamp(bits, 1e6, 6e7));
}

// Computed afresh from the index, so that rounding errors don't add up as they would with a
// rounded step. At 60 per second, index 1 gives 166667 and index 3 exactly 500000. The rate must
// not be 0.
std::int64_t FilmTime(std::uint64_t index, std::uint32_t rate) {
    return static_cast<std::int64_t>((index * 10'000'000 + rate / 2) / rate);
}

// Keeps the first error, since later ones are often only its consequences. Returns false so that
// callers can fail and return in one statement.
bool VideoEncoder::Fail(std::string error) {
    if (m_Error.empty()) m_Error = std::move(error);
    return false;
}

bool VideoEncoder::Check(std::string_view step, const Platform::VideoResult& result) {
    if (!result.Failed()) return true;
    // Logged before Fail sets m_Error, because the empty error is what marks this as the first
    // failure.
    if (m_Error.empty()) Log(LogLevel::Warn, LogCategory::General, "Film {}: {}", ToUtf8(m_Path), result.Reason);
    return Fail(FailedStep(step, result));
}

// An encoder serves one film: the error and the counts of written frames aren't reset here.
bool VideoEncoder::Open(const std::filesystem::path& path, const VideoEncoderDesc& desc) {
    m_Desc = desc;
    m_Path = path;
    const bool fits = desc.Width >= 16 && desc.Height >= 16 && desc.Width <= 4096 && desc.Height <= 2304;
    // The colour planes hold one value for each 2x2 pixels, so odd sizes have no fitting plane.
    if (!fits || desc.Width % 2 != 0 || desc.Height % 2 != 0)
        return Fail(fmt::format("{}x{}: H.264 needs even sizes from 16x16 up to 4096x2304", desc.Width, desc.Height));
    if (desc.Fps == 0 || (desc.SampleRate != 44100 && desc.SampleRate != 48000))
        return Fail(fmt::format("{} fps, {} Hz: unsupported", desc.Fps, desc.SampleRate));

    std::error_code error, ignored;
    if (path.has_parent_path()) std::filesystem::create_directories(path.parent_path(), error);
    if (error) // the writer would only miss the folder
        Log(LogLevel::Warn, LogCategory::General, "Film {}: can't make its folder: {}", ToUtf8(path), error.message());
    m_PartPath = path;
    if (std::filesystem::is_regular_file(path, ignored) || !std::filesystem::exists(path, ignored))
        m_PartPath += ".part"; // a device can't be replaced
    m_Writer = std::make_unique<Platform::ClipWriter>();
    if (Start()) return true;
    m_Writer.reset();
    return false;
}

// The chain stops at the first step that fails. Both streams have to be added before writing
// begins.
bool VideoEncoder::Start() {
    const std::uint32_t bitrate = m_Desc.VideoBitrate != 0 ? m_Desc.VideoBitrate : AutomaticVideoBitrate(m_Desc);
    return Check("MFCreateSinkWriterFromURL", m_Writer->Create(m_PartPath)) &&
           Check("AddStream (H.264)", m_Writer->AddVideo({m_Desc.Width, m_Desc.Height, m_Desc.Fps, bitrate})) &&
           Check("AddStream (AAC)", m_Writer->AddAudio({m_Desc.SampleRate, m_Desc.AudioBitrate})) &&
           Check("BeginWriting", m_Writer->BeginWriting());
}

bool VideoEncoder::AddVideoFrame(const std::uint8_t* pixels, std::uint32_t pitch) {
    if (!m_Writer || !m_Error.empty() || !pixels) return false;
    // Handed to the writer, which supplies the planes to fill. It refers to this call's arguments
    // and so must not outlive the call.
    const auto fill = [&](const Platform::PicturePlanes& planes) {
        ConvertToPlanes(pixels, pitch, m_Desc.Width, m_Desc.Height, planes);
    };
    if (!Check("WriteSample", m_Writer->WritePicture(FilmTime(m_Frames, m_Desc.Fps), fill))) return false;
    ++m_Frames;
    return true;
}

bool VideoEncoder::AddAudio(const float* samples, std::uint64_t frameCount) {
    if (!m_Writer || !m_Error.empty() || frameCount == 0) return false;
    // Two samples for each frame, left and right, set to zero first; without input these zeros are
    // the silence that gets written. The time below counts frames, not single samples.
    m_Samples.assign(frameCount * 2, 0);
    if (samples) std::transform(samples, samples + m_Samples.size(), m_Samples.begin(), ToPcm16);
    if (!Check("WriteSample", m_Writer->WriteSound(FilmTime(m_AudioFrames, m_Desc.SampleRate), m_Samples)))
        return false;
    m_AudioFrames += frameCount;
    return true;
}

// A second call does no work and repeats the first outcome. After an earlier error the writer is
// still finished, but that error stays the one reported.
bool VideoEncoder::Finalize() {
    if (!m_Writer) return m_Error.empty();
    if (m_Frames != 0)
        Check("Finalize", m_Writer->Finish());
    else
        Fail("no frames were added");
    // The writer goes before the part file is renamed or removed, so that it no longer holds the
    // file.
    m_Writer.reset();
    if (m_Error.empty()) {
        PutInPlace();
    } else if (m_PartPath != m_Path) {
        std::error_code ignored;
        std::filesystem::remove(m_PartPath, ignored); // what is left of a failed film
    }
    return m_Error.empty();
}

// A failed index move is recorded, yet the film still gets its final name, so Finalize can return
// false with a playable film in place. A failed rename replaces an earlier error, because the
// caller has to learn where the film is.
void VideoEncoder::PutInPlace() {
    std::string message;
    if (m_Desc.Faststart && !RewriteMp4FastStart(m_PartPath, message)) Fail("faststart: " + message); // it still plays
    std::error_code error;
    std::filesystem::rename(m_PartPath, m_Path, error);
    if (error)
        m_Error =
            fmt::format("can't replace {}: {}; the film is in {}", ToUtf8(m_Path), error.message(), ToUtf8(m_PartPath));
}

void ConvertToPlanes(const std::uint8_t* pixels, std::size_t pitch, std::uint32_t width, std::uint32_t height,
                     const Platform::PicturePlanes& planes) {
    // Fixed point with 16 bits behind the point; a colour is that of four pixels, so it has 18.
    for (std::uint32_t y = 0; y < height; ++y) {
        const std::uint8_t* source = pixels + y * pitch;
        std::uint8_t* luma = planes.Luma + y * planes.LumaPitch;
        // The 32768 rounds to nearest. Black gives 16; for white the weights add up to 56284,
        // times 255 and shifted that is 219, plus 16 makes 235. Alpha is ignored.
        for (std::uint32_t x = 0; x < width; ++x, source += 4)
            luma[x] = static_cast<std::uint8_t>(
                ((11966 * source[0] + 40254 * source[1] + 4064 * source[2] + 32768) >> 16) + 16);
    }
    for (std::uint32_t y = 0; y < height; y += 2) {
        const std::uint8_t* upper = pixels + y * pitch;
        const std::uint8_t* lower = upper + pitch;
        std::uint8_t* chroma = planes.Chroma + y / 2 * planes.ChromaPitch;
        // Sums 2x2 pixels and writes the blue difference, then the red one, side by side. Grey
        // gives 128, as the weights cancel out to almost nothing. Full blue gives 112 + 128 = 240,
        // full yellow 16.
        for (std::uint32_t x = 0; x < width; x += 2, upper += 8, lower += 8) {
            const int r = upper[0] + upper[4] + lower[0] + lower[4];
            const int g = upper[1] + upper[5] + lower[1] + lower[5];
            const int b = upper[2] + upper[6] + lower[2] + lower[6];
            chroma[x] = static_cast<std::uint8_t>(((28785 * b - 6596 * r - 22189 * g + 131072) >> 18) + 128);
            chroma[x + 1] = static_cast<std::uint8_t>(((28785 * r - 2639 * b - 26145 * g + 131072) >> 18) + 128);
        }
    }
}

} // namespace Engine
