/*
 * Ties the recorder to the offline sound, so that each picture gets one frame of the mix.
 */
#include "Recordings/FilmStudio.h"

#include "Controls/GameOptions.h"
#include "Mech/GameLog.h"

std::filesystem::path PosterPathOf(const std::filesystem::path& videoPath) {
    std::filesystem::path poster = videoPath;
    poster.replace_extension(".jpg");
    // A film called clip.jpg gets clip.jpg.jpg as its cover.
    if (poster == videoPath) poster += ".jpg"; // a film of that name must not be painted over
    return poster;
}

FilmStudio::~FilmStudio() {
    if (!Recorder.IsActive()) return;
    WarnGame("{}: the game ends before the film is whole", Recorder.Name);
    Finish();
}

void FilmStudio::Start(const std::string& name, const std::filesystem::path& videoPath) {
    Engine::VideoEncoderDesc desc;
    desc.VideoBitrate = static_cast<std::uint32_t>(m_Options.VideoBitrate);
    // Open has to come first: until then Rate is only the default of 48000, not the mixer's own.
    desc.SampleRate = m_Sound.Rate();
    Recorder.Name = name;
    Recorder.Start(m_Renderer, videoPath, PosterPathOf(videoPath), desc);
}

void FilmStudio::AddSound() {
    const std::span<const float> samples = m_Sound.NextFrame();
    Recorder.AddAudio(samples.data(), samples.size() / 2);
}
