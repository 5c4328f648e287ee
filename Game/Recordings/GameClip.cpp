/*
 * Counts frames through a warm-up and then a film of fixed length, and ends both the film and the
 * offline sound in the step after the last picture.
 */
#include "Recordings/GameClip.h"

#include "Controls/GameOptions.h"
#include "Mech/GameLog.h"

#include "Core/Files.h"

#include <algorithm>
#include <cmath>

void GameClip::StartGameClip() {
    constexpr int kRate = FilmSound::kFramesPerSecond;
    m_Path = m_Options.CaptureVideoPath;
    if (m_Path.filename() == "attract.mp4") m_Path.replace_filename("clip.mp4"); // that name belongs to the boot's film
    // 10 s make 600 frames; a length that rounds to 0 or below still gives one.
    m_Length = std::max(1, static_cast<int>(std::lround(m_Options.ClipSeconds * kRate)));
    if (m_Options.CaptureAfterGiven)
        m_WarmUp = std::max(0, static_cast<int>(std::lround(m_Options.CaptureAfterSeconds * kRate)));
    m_Studio.Open();
    LogGame("Game clip ({}): {:.0f} s ({} frames) from {:.1f} s -> {}",
            m_Options.GameClip ? "--game-clip" : "game options", m_Options.ClipSeconds, m_Length,
            static_cast<float>(m_WarmUp) / kRate, Engine::ToUtf8(m_Path));
}

FilmOutcome GameClip::StepGameClip(int sideHits) {
    if (m_Finished) return {};
    if (m_WarmUp == 0 && !m_Studio.Recorder.IsActive()) m_Studio.Start("Game clip", m_Path);
    // Pulled in the warm-up too, so the mix keeps pace with the game; the idle recorder drops it.
    // In the closing step, this adds the sound of the last picture before Finish.
    m_Studio.AddSound();
    if (m_WarmUp > 0) {
        --m_WarmUp;
        return {};
    }
    if (m_Recorded < m_Length) {
        if (++m_Recorded == m_Length / 2) m_Studio.Recorder.PosterRequested = true;
        return {};
    }

    m_Finished = true;
    const bool saved = m_Studio.Finish();
    m_Studio.Close();
    LogGame("Game clip: {}{}", saved ? "saved" : "NOT saved",
            sideHits > 0 ? fmt::format(" ({} side hits between factions)", sideHits) : "");
    return {.Done = true, .Failed = !saved};
}
