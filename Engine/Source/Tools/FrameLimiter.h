#pragma once

#include <chrono>

namespace Engine {

/// Holds the frame rate at a cap, in steady steps.
class FrameLimiter {
public:
    /// Waits until the next frame is due. 0: no cap.
    void Wait(float framesPerSecond);

private:
    using Clock = std::chrono::steady_clock;

    Clock::time_point m_Deadline;
    float m_Cap = 0; ///< That the deadline was computed for; 0: there is none.
};

} // namespace Engine
