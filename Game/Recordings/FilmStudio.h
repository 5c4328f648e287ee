#pragma once

#include "Recordings/AttractRecorder.h"
#include "Recordings/FilmSound.h"

#include <string>

struct GameOptions;

/// What a film means for the run, after a frame.
struct FilmOutcome {
    bool Done = false, Failed = false;
};

/// What every film of the game takes: a recorder, and a sound that keeps time with the pictures.
class FilmStudio {
public:
    /// Without a renderer the caller brings the frames.
    FilmStudio(const GameOptions& options, Engine::Renderer* renderer) : m_Options(options), m_Renderer(renderer) {}
    /// Keeps what there is of a film that the run's end cuts short.
    ~FilmStudio();
    FilmStudio(const FilmStudio&) = delete;
    FilmStudio& operator=(const FilmStudio&) = delete;

    /// Before a run's first film: its frames all take FilmSound::kFrameTime.
    void Open() { m_Sound.Start(); }
    /// After its last one.
    void Close() { m_Sound.Stop(); }

    /// Begins a film, its cover beside it.
    void Start(const std::string& name, const std::filesystem::path& videoPath);
    /// Between two films.
    void Silence() { m_Sound.Silence(); }
    /// Before the frame's step: the sound of the step before, whose picture is already in the film.
    void AddSound();
    /// True when the film is sound.
    bool Finish() { return Recorder.Finish(m_Renderer); }

    AttractRecorder Recorder;

private:
    const GameOptions& m_Options;
    Engine::Renderer* m_Renderer;
    FilmSound m_Sound;
};

/// Where a film's cover goes.
std::filesystem::path PosterPathOf(const std::filesystem::path& videoPath);
