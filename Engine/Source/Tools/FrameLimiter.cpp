/*
 * Delays the caller until a deadline that advances by one period per frame, sleeping for most of
 * the wait and spinning for the rest.
 */
#include "Tools/FrameLimiter.h"

#include "Platform/System/Threads.h"

#include <thread>

namespace Engine {

void FrameLimiter::Wait(float framesPerSecond) {
    // The system wakes a sleeper a little late: the last bit is waited out awake.
    constexpr std::chrono::microseconds kAwake{500};

    // Also catches NaN. Clearing the cap makes the next capped call start a new deadline.
    if (!(framesPerSecond > 0)) {
        m_Cap = 0;
        return;
    }
    const auto period = std::chrono::duration_cast<Clock::duration>(
        std::chrono::duration<double>(1.0 / static_cast<double>(framesPerSecond)));
    const Clock::time_point now = Clock::now();
    if (m_Cap != framesPerSecond) {
        m_Cap = framesPerSecond;
        m_Deadline = now + period;
    }
    if (now >= m_Deadline) {
        // A slightly late frame keeps the rhythm: at 50 FPS, 5 ms late leaves 15 ms for the next.
        // More than a whole period late, it restarts from now, so no burst of frames catches up.
        m_Deadline = now - m_Deadline > period ? now + period : m_Deadline + period;
        return;
    }
    if (m_Deadline - now > kAwake) std::this_thread::sleep_until(m_Deadline - kAwake);
    while (Clock::now() < m_Deadline) Platform::PauseProcessor();
    m_Deadline += period;
}

} // namespace Engine
