/*
 * Counts a run's frames and ends it at the frame limit or, when a picture is wanted, once the
 * renderer has had frames to write it.
 */
#include "App/RunCapture.h"

#include "Renderer/Renderer.h"

#include <filesystem>
#include <limits>

void RunCapture::Hold() {
    m_After = std::numeric_limits<float>::max();
}

RunCapture::Outcome RunCapture::CountFrame(float dt, Engine::Renderer& renderer) {
    constexpr int kFramesToWrite = 2; // that the renderer gets for the picture
    ++m_Frames;
    if (m_Options.CapturePath.empty()) return {.Done = m_Options.FrameLimit > 0 && m_Frames >= m_Options.FrameLimit};

    m_Clock += dt;
    if (m_FramesSince < 0) {
        if (m_Clock < m_After) return {};
        std::error_code ignored;
        std::filesystem::remove(m_Options.CapturePath, ignored); // an old picture must not pass for the new one
        renderer.RequestScreenshot(m_Options.CapturePath, true);
        // The frame of the request counts as 0; frames 1 and 2 wait, and 3 exceeds kFramesToWrite
        // and looks for the file.
        m_FramesSince = 0;
    } else if (++m_FramesSince > kFramesToWrite && !m_Done) {
        m_Done = true;
        return {.Done = true, .Failed = !std::filesystem::exists(m_Options.CapturePath)};
    }
    return {};
}
