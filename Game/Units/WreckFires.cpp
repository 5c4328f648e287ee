#include "Units/WreckFires.h"

#include "Audio/Audio.h"
#include "Gameplay/EffectLibrary.h"

#include <cmath>

namespace {

constexpr std::size_t kMost = 8; ///< Smoke is dear to draw: then the oldest fire goes out.
constexpr float kSeconds = 55;   ///< Until the last smoke of the effect is gone.

/// A few seconds of crackling at a time, each running into the next: no loop has to be stopped when the game rests.
void Crackle(float before, float now, const DirectX::XMFLOAT3& place) {
    constexpr float kEvery = 1.8f;
    if (before > 0 && std::floor(before / kEvery) == std::floor(now / kEvery)) return;
    Engine::PlaySound3D("WreckFire", place, {.Volume = 1 - 0.8f * now / kSeconds});
}

} // namespace

void WreckFires::Ignite(int wreckId) {
    if (m_Lit++ == 0) m_Effect = Engine::LoadEffect("Wreck Fire");
    if (!m_Effect) return;
    if (m_Fires.size() == kMost) m_Fires.erase(m_Fires.begin());
    m_Fires.push_back({wreckId, Engine::ParticleEffectInstance(m_Lit)});
}

void WreckFires::Update(float dt, const Finder& find) {
    std::erase_if(m_Fires, [&](Fire& fire) {
        const std::optional<DirectX::XMFLOAT3> place = find(fire.WreckId);
        if (!place || fire.Flames.TotalTime > kSeconds) return true;
        const float before = fire.Flames.TotalTime;
        fire.Flames.Update(*m_Effect, *place, dt);
        Crackle(before, fire.Flames.TotalTime, *place);
        return false;
    });
}

void WreckFires::AppendDraws(std::vector<Engine::ParticleDraw>& particles, std::vector<Engine::Light>& lights) const {
    for (const Fire& fire : m_Fires) fire.Flames.AppendDraws(*m_Effect, particles, lights);
}
