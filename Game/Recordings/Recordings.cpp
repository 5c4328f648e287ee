/*
 * Decides once, from the options, which film a run makes, and passes start and progress on to that
 * one alone.
 */
#include "Recordings/Recordings.h"

#include "Controls/GameOptions.h"

FilmKind ChooseFilm(const GameOptions& options) {
    if (options.CaptureVideoPath.empty() || options.HandlingReport) return FilmKind::None;
    if (options.Showcase) return FilmKind::Showcase;
    // The order of the tests decides: Showcase wins over GameClip, and playing directly counts as
    // a clip unless the boot is asked for.
    if (options.GameClip || (options.PlayDirectly && !options.Boot)) return FilmKind::GameClip;
    return FilmKind::Boot;
}

// Studio is declared before the films that refer to it, so it is built before them and destroyed
// after them.
Recordings::Recordings(const GameOptions& options, Engine::Renderer* renderer)
    : Studio(options, renderer),
      Boot(options, Studio),
      Clip(options, Studio),
      Showcase(options, Studio),
      m_Kind(ChooseFilm(options)) {}

bool Recordings::IsUnfinished() const {
    return (m_Kind == FilmKind::Boot && !Boot.IsFinished()) || (m_Kind == FilmKind::GameClip && !Clip.IsFinished()) ||
           (m_Kind == FilmKind::Showcase && !Showcase.IsFinished());
}

FilmOutcome Recordings::Start(const ControlProfileList& profiles) {
    if (m_Kind == FilmKind::Boot) Boot.Start();
    if (m_Kind == FilmKind::GameClip) Clip.StartGameClip();
    if (m_Kind == FilmKind::Showcase && !Showcase.Start(profiles)) return {.Done = true, .Failed = true};
    return {};
}
