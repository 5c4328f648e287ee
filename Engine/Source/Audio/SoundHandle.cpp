/*
 * Steers a voice that is already started, without keeping the mixer or the spatial audio alive.
 * Each call locks a weak pointer first and does nothing, or answers false, once the object is
 * gone.
 */
#include "Audio/AudioMixer.h"
#include "Audio/SpatialAudio.h"

namespace Engine {

SoundHandle::SoundHandle(std::weak_ptr<AudioMixer> mixer, std::weak_ptr<SpatialAudio> spatial, VoiceId voice,
                         float volume, float pitch)
    : m_Mixer(std::move(mixer)),
      m_Spatial(std::move(spatial)),
      m_Voice(voice),
      m_BaseVolume(volume),
      m_BasePitch(pitch) {}

bool SoundHandle::IsPlaying() const {
    const auto mixer = m_Mixer.lock();
    return mixer && mixer->IsPlaying(m_Voice);
}

void SoundHandle::Stop(float fadeSeconds) const {
    if (const auto mixer = m_Mixer.lock()) mixer->Stop(m_Voice, fadeSeconds);
}

void SoundHandle::SetVolume(float volume, float rampSeconds) const {
    // Relative to the starting volume: 0.8 on a base of 0.5 asks for 0.4.
    if (const auto mixer = m_Mixer.lock()) mixer->SetVolume(m_Voice, volume * m_BaseVolume, rampSeconds);
}

void SoundHandle::SetPitch(float pitch) const {
    if (const auto mixer = m_Mixer.lock()) mixer->SetPitch(m_Voice, pitch * m_BasePitch);
}

void SoundHandle::SetPosition(const DirectX::XMFLOAT3& position) const {
    if (!IsFinite(position)) return;
    const auto spatial = m_Spatial.lock();
    // Null once the slot is freed or reused, so an old handle moves no other sound.
    if (SpatialAudio::Emitter* emitter = spatial ? spatial->FindEmitter(m_Voice) : nullptr)
        emitter->State.Position = position;
}

} // namespace Engine
