#pragma once

#include "Media/VideoEncoder.h"

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>

namespace Engine {
class Renderer;
}

/// A number for bytes, the same for the same ones: it tells whether two films show the same.
struct FilmHash {
    /// Eight bytes at a time, then what is left one by one.
    void Add(const void* bytes, std::size_t count);

    std::uint64_t Value = 0x14650fb0739d0383;
};

/// Turns what the renderer draws and the game mixes into a film with a picture for its cover, and proves what it wrote:
///
///     recorder.Start(&renderer, "clip.mp4", "clip.jpg", desc);
///     recorder.AddAudio(samples, 800); // each frame
///     const bool saved = recorder.Finish(&renderer);
///
/// It records one film after another. A failure ends the film, never the game.
class AttractRecorder {
public:
    AttractRecorder();

    /// The film takes its size from the first frame. Without a renderer the caller brings the frames.
    void Start(Engine::Renderer* renderer, const std::filesystem::path& videoPath,
               const std::filesystem::path& posterPath, const Engine::VideoEncoderDesc& desc);
    /// Rows of R, G, B, A bytes from the top, `pitch` bytes apart.
    void OnFrame(std::uint32_t width, std::uint32_t height, const std::uint8_t* pixels, std::uint32_t pitch);
    /// Left and right samples in turn. A frame's sound is mixed before its picture is drawn, so that of the first frame
    /// belongs before the film and is dropped.
    void AddAudio(const float* samples, std::uint64_t frameCount);
    /// Ends the film and reads it back. True when it is sound, or when nothing was being recorded.
    bool Finish(Engine::Renderer* renderer);

    bool IsActive() const { return m_Active; }
    /// Of the last film.
    const Engine::VideoEncoderDesc& GetDesc() const { return m_Desc; }

    std::string Name = "Attract video"; ///< Before every line in the log.
    bool PosterRequested = false;       ///< The next frame becomes the cover.

private:
    void Open(std::uint32_t width, std::uint32_t height);
    void TakePoster(std::uint32_t width, std::uint32_t height, const std::uint8_t* pixels, std::uint32_t pitch);
    /// Keeps the first failure.
    void Fail(const std::string& error);
    bool Report() const;

    std::unique_ptr<Engine::VideoEncoder> m_Encoder;
    Engine::VideoEncoderDesc m_Desc;
    std::filesystem::path m_VideoPath, m_PosterPath;
    bool m_Active = false, m_Opened = false, m_PosterTaken = false;
    std::string m_Error;
    std::uint64_t m_Frames = 0;
    FilmHash m_FrameHash, m_AudioHash;
    double m_EncodeSeconds = 0;
};
