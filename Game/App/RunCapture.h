#pragma once

#include "Controls/GameOptions.h"

#include <algorithm>

namespace Engine {
class Renderer;
}

/// Takes the picture that the command line asked for, and ends runs after their frames.
class RunCapture {
public:
    explicit RunCapture(const GameOptions& options) : m_Options(options), m_After(options.CaptureAfterSeconds) {}

    /// When the picture is taken: not before somebody calls TakeNow, or at once.
    void Hold();
    void TakeNow() { m_After = 0; }
    /// Not later than so many seconds from now.
    void EndWithin(float seconds) { m_After = std::min(m_After, m_Clock + seconds); }

    struct Outcome {
        bool Done = false, Failed = false;
    };
    /// Counts a frame and tells whether it was the last.
    Outcome CountFrame(float dt, Engine::Renderer& renderer);

private:
    const GameOptions& m_Options;
    float m_After;
    float m_Clock = 0;
    int m_Frames = 0;
    int m_FramesSince = -1; ///< -1: not asked for yet.
    bool m_Done = false;
};
