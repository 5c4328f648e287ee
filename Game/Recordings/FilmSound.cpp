/*
 * Switches the game's audio between playing and being pulled, one film frame at a time. Start has
 * to come before NextFrame, as it sizes the buffer that each call fills anew.
 */
#include "Recordings/FilmSound.h"

#include "Audio/Audio.h"
#include "Core/Log.h"

void FilmSound::Start() {
    Engine::Audio& audio = Engine::Audio::Get();
    if (audio.System) m_Rate = audio.System->Mixer().SampleRate();
    // Rounded to whole frames, times two channels: 48000 gives 800 frames and 1600 floats, 44100
    // gives 735 and 1470.
    m_Samples.assign(std::size_t{(m_Rate + kFramesPerSecond / 2) / kFramesPerSecond} * 2, 0);
    if (!audio.Output || audio.Output->IsOffline()) return;
    audio.Output->SetOffline(true);
    Engine::LogInfo(Engine::LogCategory::Audio, "Audio: mixing offline (the app pulls the mix; nothing plays)");
}

void FilmSound::Stop() {
    Engine::Audio& audio = Engine::Audio::Get();
    if (!audio.Output || !audio.Output->IsOffline()) return;
    audio.Output->SetOffline(false);
    Engine::LogInfo(Engine::LogCategory::Audio, "Audio: mixing in real time again");
}

void FilmSound::Silence() {
    constexpr int kLongestEcho = 10 * kFramesPerSecond;
    const Engine::Audio& audio = Engine::Audio::Get();
    if (!audio.System) return;
    Engine::AudioMixer& mixer = audio.System->Mixer();
    mixer.StopAll(0);
    audio.System->ForgetTravelling();
    NextFrame();
    // Pulls the echo out unheard, but for 600 frames at most, so a reverb that never ends can't
    // hang the game.
    for (int frame = 0; frame < kLongestEcho && mixer.GetStats().ReverbRunning; ++frame) NextFrame();
}

std::span<const float> FilmSound::NextFrame() {
    Engine::PullAudioMix(m_Samples.data(), static_cast<std::uint32_t>(m_Samples.size() / 2));
    return m_Samples;
}
