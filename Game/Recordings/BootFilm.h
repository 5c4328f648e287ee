#pragma once

#include "Recordings/FilmStudio.h"

class BootSequence;

/// The film of the boot: its cards, the title, the demo and the title again.
class BootFilm {
public:
    static constexpr float kClosingSeconds = 3; ///< Of the title after the demo.

    BootFilm(const GameOptions& options, FilmStudio& studio) : m_Options(options), m_Studio(studio) {}

    void Start() { m_Studio.Open(); }
    /// Before each frame's step.
    void BeginFrame();
    /// After it: the title becomes the cover once it stands still.
    void ChoosePoster(const BootSequence& boot);
    FilmOutcome End();
    bool IsFinished() const { return m_Ended; }

private:
    const GameOptions& m_Options;
    FilmStudio& m_Studio;
    bool m_PosterChosen = false, m_Ended = false;
};
