#pragma once

#include <array>
#include <cstdint>
#include <vector>

namespace Engine {

struct ReverbParams {
    float Decay = 0.5f; ///< Seconds until the sound has died away.
    float Damping = 0.5f;
    float Wet = 0;
    float PreDelay = 0.01f; ///< Seconds.
    bool operator==(const ReverbParams&) const = default;
};

/// The room around the listener: combs and allpasses in each ear, fed by one mono signal. Sleeps while nothing rings.
class Reverb {
public:
    explicit Reverb(std::uint32_t sampleRate);

    /// Glides to the new values, or takes them at once.
    void SetParams(const ReverbParams& params, bool immediate);
    /// Adds the reverberation of the mono input (or of silence) to the stereo output. Allocates nothing.
    void Process(const float* input, float* stereo, std::uint32_t frames);
    void Clear();
    bool IsIdle() const { return m_Idle; }

private:
    struct Allpass {
        std::vector<float> Buffer;
        std::uint32_t Position = 0;
    };
    /// The combs run side by side, one in each lane.
    struct Ear {
        std::array<std::vector<float>, 8> Combs;
        std::array<std::uint32_t, 8> Positions{};
        std::array<float, 8> State{}, Feedback{};
        std::array<Allpass, 4> Allpasses;
    };

    void UpdateFeedback();
    void RunCombs(Ear& ear, const float* input, std::uint32_t frames, float* sums) const;

    float m_Rate;
    ReverbParams m_Target, m_Current;
    std::array<Ear, 2> m_Ears;
    std::vector<float> m_PreDelay;
    std::uint32_t m_PreDelayPosition = 0;
    float m_WetGain = 0, m_PreDelaySamples = 0; ///< As the last block ended.
    float m_Damping = 0;
    bool m_Idle = true;
    std::uint64_t m_SilentFrames = 0;
};

} // namespace Engine
