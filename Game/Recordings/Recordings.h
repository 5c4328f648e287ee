#pragma once

#include "Recordings/BootFilm.h"
#include "Recordings/GameClip.h"
#include "Recordings/Showcase.h"

#include <cstdint>

/// What the command line wants filmed.
enum class FilmKind : std::uint8_t { None, Boot, GameClip, Showcase };
FilmKind ChooseFilm(const GameOptions& options);

/// The films of a run. While one is made, every frame takes FilmSound::kFrameTime, however long it is drawn.
class Recordings {
public:
    Recordings(const GameOptions& options, Engine::Renderer* renderer);

    bool IsFilming() const { return m_Kind != FilmKind::None; }
    bool Films(FilmKind kind) const { return m_Kind == kind; }
    /// A run that ends now cuts a film short.
    bool IsUnfinished() const;
    /// Once, when the game stands. It is over at once when there is nothing to film.
    FilmOutcome Start(const ControlProfileList& profiles);

    FilmStudio Studio;
    // Each only counts in a run that films it.
    BootFilm Boot;
    GameClip Clip;
    ::Showcase Showcase;

private:
    FilmKind m_Kind;
};
