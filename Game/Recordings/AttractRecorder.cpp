/*
 * Writes one film at a time from pictures and sound, then opens the finished file again to judge
 * it. Start only prepares; the first picture opens the encoder, and sound that comes earlier is
 * dropped. From then on OnFrame and AddAudio feed the encoder and keep a hash each, until Finish
 * closes the file and Report gives the verdict. The first error is kept in m_Error, which turns
 * further pictures and sound away and makes Finish return false.
 */
#include "Recordings/AttractRecorder.h"

#include "Mech/GameLog.h"

#include "Core/Files.h"
#include "Media/FilmFile.h"
#include "Media/JpegStill.h"
#include "Renderer/Renderer.h"

#include <chrono>
#include <cmath>
#include <cstring>

namespace {

using Clock = std::chrono::steady_clock;

// Full scale, 1, gives 0 dB and 0.5 gives about -6; a level of 0 gives minus infinity.
double ToDecibels(float level) {
    return 20 * std::log10(static_cast<double>(level));
}

} // namespace

// The order of the bytes counts, and so does their split into calls: 12 bytes at once are one word
// and four single bytes, while two calls of 6 are twelve single bytes and give another value.
// Films can be compared only if they were fed in the same portions.
void FilmHash::Add(const void* bytes, std::size_t count) {
    constexpr std::uint64_t kPrime = 0x100000001b3;
    const std::uint8_t* byte = static_cast<const std::uint8_t*>(bytes);
    for (; count >= 8; count -= 8, byte += 8) {
        std::uint64_t word;
        // The bytes may start at any address, so the word is copied rather than read through a
        // cast pointer.
        std::memcpy(&word, byte, sizeof word);
        Value = (Value ^ word) * kPrime;
    }
    for (; count > 0; --count, ++byte) Value = (Value ^ *byte) * kPrime;
}

AttractRecorder::AttractRecorder() : m_Encoder(Engine::CreateVideoEncoder()) {}

void AttractRecorder::Fail(const std::string& error) {
    if (m_Error.empty()) m_Error = error;
}

// The callback holds `this`, so the recorder must stay alive and in its place until Finish takes
// the callback away.
void AttractRecorder::Start(Engine::Renderer* renderer, const std::filesystem::path& videoPath,
                            const std::filesystem::path& posterPath, const Engine::VideoEncoderDesc& desc) {
    m_Desc = desc;
    m_VideoPath = videoPath;
    m_PosterPath = posterPath;
    m_Active = true;
    m_Opened = m_PosterTaken = PosterRequested = false;
    m_Error.clear();
    m_Frames = 0;
    m_FrameHash = m_AudioHash = {};
    m_EncodeSeconds = 0;
    if (renderer)
        renderer->SetFrameCallback([this](std::uint32_t width, std::uint32_t height, const std::uint8_t* pixels,
                                          std::uint32_t pitch) { OnFrame(width, height, pixels, pitch); },
                                   true);
    LogGame("{}: recording {}", Name, Engine::ToUtf8(videoPath));
}

void AttractRecorder::OnFrame(std::uint32_t width, std::uint32_t height, const std::uint8_t* pixels,
                              std::uint32_t pitch) {
    if (!m_Active || !m_Error.empty()) return;
    const Clock::time_point start = Clock::now();
    width &= ~1u; // as the encoder needs them
    height &= ~1u;
    if (!m_Opened) Open(width, height);
    // Both sizes are even by now: a change from 1920 to 1921 passes, as 1921 was cut to 1920.
    if (width != m_Encoder->GetDesc().Width || height != m_Encoder->GetDesc().Height) Fail("the frame size changed");
    if (!m_Error.empty()) return;

    if (PosterRequested && !m_PosterTaken && !m_PosterPath.empty()) TakePoster(width, height, pixels, pitch);
    // Row by row, without the padding up to pitch, whose content is no part of the picture and
    // could make equal films differ.
    for (std::uint32_t y = 0; y < height; ++y) m_FrameHash.Add(pixels + std::size_t{y} * pitch, std::size_t{width} * 4);
    if (!m_Encoder->AddVideoFrame(pixels, pitch)) Fail(m_Encoder->GetError());
    ++m_Frames;
    m_EncodeSeconds += std::chrono::duration<double>(Clock::now() - start).count();
}

void AttractRecorder::Open(std::uint32_t width, std::uint32_t height) {
    m_Opened = true;
    m_Desc.Width = width;
    m_Desc.Height = height;
    // Each film gets a fresh encoder. The size stays in m_Desc, where GetDesc still gives it out
    // after Finish.
    m_Encoder = Engine::CreateVideoEncoder();
    if (!m_Encoder->Open(m_VideoPath, m_Desc)) Fail(m_Encoder->GetError());
}

void AttractRecorder::TakePoster(std::uint32_t width, std::uint32_t height, const std::uint8_t* pixels,
                                 std::uint32_t pitch) {
    constexpr float kQuality = 0.9f;
    // Set before the writing: a cover that fails is warned about once, isn't tried again and
    // doesn't spoil the film.
    m_PosterTaken = true;
    std::string error;
    if (Engine::WriteJpegStill(m_PosterPath, width, height, pixels, pitch, kQuality, &error))
        LogGame("{}: poster {} (frame {})", Name, Engine::ToUtf8(m_PosterPath), m_Frames);
    else
        WarnGame("{}: the poster {} failed: {}", Name, Engine::ToUtf8(m_PosterPath), error);
}

void AttractRecorder::AddAudio(const float* samples, std::uint64_t frameCount) {
    if (!m_Active || !m_Opened || !m_Error.empty() || frameCount == 0) return;
    // Null samples go to the encoder but not into the hash. With two channels, 800 frames are 6400
    // bytes.
    if (samples) m_AudioHash.Add(samples, frameCount * 2 * sizeof(float));
    if (!m_Encoder->AddAudio(samples, frameCount)) Fail(m_Encoder->GetError());
}

bool AttractRecorder::Finish(Engine::Renderer* renderer) {
    if (!m_Active) return true;
    // The callback goes first, so that no picture comes in while the file is being closed. An open
    // encoder is finalized even after a failure. Once m_Active is false, another call returns
    // true, so the verdict has to be taken from this one.
    if (renderer) renderer->SetFrameCallback({}, false);
    m_Active = false;
    if (m_Frames == 0) Fail("no frames were drawn");
    if (m_Encoder->IsOpen() && !m_Encoder->Finalize()) Fail(m_Encoder->GetError());
    return Report();
}

// Both hashes are logged before the last two checks, so a film without sound still leaves them in
// the log. An index at the start lets a player begin before it has the whole file.
bool AttractRecorder::Report() const {
    const std::string path = Engine::ToUtf8(m_VideoPath);
    if (!m_Error.empty()) {
        ErrorGame("{}: {} failed: {}", Name, path, m_Error);
        return false;
    }
    std::string error;
    const Engine::Mp4ClipInfo film = Engine::ProbeMp4Clip(m_VideoPath, &error);
    if (!film.Ok) {
        ErrorGame("{}: {} can't be read back: {}", Name, path, error);
        return false;
    }
    double peak = 0, rms = 0;
    if (film.HasAudio)
        if (const Engine::ClipAudioLevels levels = Engine::MeasureClipAudio(m_VideoPath); levels.Ok) {
            peak = ToDecibels(levels.Peak);
            rms = ToDecibels(levels.Rms);
        }
    LogGame("{}: {} saved: {}x{} at {:.0f} fps, {:.2f} s, {:.2f} MB, audio {} (peak {:.1f} dBFS, RMS {:.1f} dBFS); {} "
            "frames, encoding took {:.1f} s",
            Name, path, film.Width, film.Height, film.Fps, film.Duration,
            static_cast<double>(film.FileSize) / (1 << 20), film.HasAudio ? film.AudioCodec : "none", peak, rms,
            m_Frames, m_EncodeSeconds);
    LogGame("{}: frame hash {:016x}, audio hash {:016x} ({} frames)", Name, m_FrameHash.Value, m_AudioHash.Value,
            m_Frames);
    if (film.HasAudio && film.IndexAtStart) return true;
    ErrorGame("{}: {}: {}", Name, path, film.HasAudio ? "the index isn't at the start" : "no audio track");
    return false;
}
