#pragma once

#include <cstdint>
#include <span>
#include <vector>

/// The sound of a film: mixed frame by frame, however long the pictures take to draw, instead of played.
class FilmSound {
public:
    static constexpr int kFramesPerSecond = 60;
    static constexpr float kFrameTime = 1.0f / kFramesPerSecond;

    /// Takes the mix from the loudspeakers.
    void Start();
    /// Gives it back.
    void Stop();
    /// Ends every sound at once, and its echo: nothing of one film is heard in the next.
    void Silence();
    /// Mixes a frame's sound, left and right in turn. Without audio it is silence.
    std::span<const float> NextFrame();
    /// Samples per second.
    std::uint32_t Rate() const { return m_Rate; }

private:
    std::uint32_t m_Rate = 48000;
    std::vector<float> m_Samples;
};
