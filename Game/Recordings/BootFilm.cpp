/*
 * Films the boot from the first BeginFrame until End, which closes the file and gives the sound
 * back.
 */
#include "Recordings/BootFilm.h"

#include "Controls/GameOptions.h"
#include "Menus/BootSequence.h"

#include <algorithm>

void BootFilm::BeginFrame() {
    if (m_Ended) return;
    if (!m_Studio.Recorder.IsActive()) m_Studio.Start("Attract video", m_Options.CaptureVideoPath);
    m_Studio.AddSound();
}

void BootFilm::ChoosePoster(const BootSequence& boot) {
    constexpr float kStill = 2.5f, kLastMoment = 1.0f / 30; // before the demo starts
    if (m_PosterChosen || boot.Stage != BootStage::Title) return;
    // With a TitleIdle of 10 the cover is taken at 2.5 s; with 2 it is taken at about 1.97 s, just
    // before the title gives way.
    if (boot.StageTime < std::min(boot.Timings.TitleIdle - kLastMoment, kStill)) return;
    m_Studio.Recorder.PosterRequested = true;
    m_PosterChosen = true;
}

FilmOutcome BootFilm::End() {
    m_Ended = true;
    const bool saved = m_Studio.Finish();
    m_Studio.Close();
    return {.Done = true, .Failed = !saved};
}
