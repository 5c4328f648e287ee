#pragma once

#include "Recordings/FilmStudio.h"

/// One film of play, as the command line drives it. The run ends with it.
class GameClip {
public:
    GameClip(const GameOptions& options, FilmStudio& studio) : m_Options(options), m_Studio(studio) {}

    void StartGameClip();
    /// Before each frame's step. The hits between factions other than the player's go into the log.
    FilmOutcome StepGameClip(int sideHits);
    bool IsFinished() const { return m_Finished; }

private:
    const GameOptions& m_Options;
    FilmStudio& m_Studio;
    std::filesystem::path m_Path;
    int m_WarmUp = 0;                 ///< Frames until the film begins.
    int m_Length = 0, m_Recorded = 0; ///< Frames.
    bool m_Finished = false;
};
