/*
 * Sends the sounds of a mech to the sound system and keeps count of them. Single sounds and loops
 * alike pass through Play; Start and Stop add a Playing flag to loops, so callers may repeat them
 * at every step.
 */
#include "World/MechSpeaker.h"

#include "Audio/Audio.h"
#include "Mech/GameLog.h"

using DirectX::XMFLOAT3;

Engine::SoundSystem* MechSpeaker::FindSystem() const {
    return System ? System : Engine::Audio::Get().System.get();
}

Engine::SoundHandle MechSpeaker::Play(std::string_view name, const std::optional<XMFLOAT3>& position, float volume,
                                      float pitch, bool loop) {
    // Recording and counting come before the search for a sound system, so both work without
    // audio.
    if (EventLog)
        EventLog->push_back(
            {std::string(name), position.has_value(), position.value_or(XMFLOAT3{}), volume, pitch, loop});
    auto count = m_PlayCounts.find(name);
    if (count == m_PlayCounts.end()) {
        count = m_PlayCounts.emplace(name, 0).first;
        m_FirstPlayOrder.emplace_back(name);
        if (!m_Name.empty()) LogGame("Sound event: {} ({}, {}, first time)", name, m_Name, position ? "3D" : "cockpit");
    }
    ++count->second;

    Engine::SoundSystem* system = FindSystem();
    if (!system) return {};
    Engine::SoundParams params;
    params.Volume = volume;
    params.Pitch = pitch;
    if (loop) params.Loop = true;
    return position ? system->Play3D(name, {*position, {}, {0, 0, 1}}, params) : system->Play(name, params);
}

void MechSpeaker::Start(SoundLoop& loop, std::string_view name, const std::optional<XMFLOAT3>& position, float volume,
                        float pitch) {
    if (loop.Playing) return;
    loop.Handle = Play(name, position, volume, pitch, true);
    // Set even if Play gave an empty handle: it tells that the loop was asked for, not that it can
    // be heard.
    loop.Playing = true;
    loop.StartVolume = volume;
    loop.StartPitch = pitch;
}

// A handle's factors stand on the values that the sound began with.
void SoundLoop::Set(float volume, float rampSeconds, float pitch) const {
    // A loop begun at 0.8 and set to 0.4 gets the factor 0.5. A loop must therefore not start with
    // a volume or pitch of 0.
    Handle.SetVolume(volume / StartVolume, rampSeconds);
    Handle.SetPitch(pitch / StartPitch);
}

void MechSpeaker::Stop(SoundLoop& loop, float fadeSeconds) {
    if (!loop.Playing) return;
    loop.Handle.Stop(fadeSeconds);
    loop.Playing = false;
}

std::string MechSpeaker::EventSummary() const {
    std::string text;
    for (const std::string& name : m_FirstPlayOrder)
        text += fmt::format("{}{} {}", text.empty() ? "" : ", ", name, m_PlayCounts.find(name)->second);
    // Every name in the order list has a count, since Play enters both together.
    return text.empty() ? "none" : text;
}
