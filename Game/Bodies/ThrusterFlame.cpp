/*
 * Burns a particle effect behind a mech's torso. Load keeps the effect twice: m_Effect stays as
 * loaded, and Emit works out the strength, speeds and sizes in m_Scaled from it each frame, so
 * that scaling never builds up. Emit also carries the burning particles along before it updates
 * the instance. Until an effect is loaded, Emit and AppendDraws do nothing.
 */
#include "Bodies/ThrusterFlame.h"

#include "Gameplay/EffectLibrary.h"
#include "Mech/MechState.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

using Engine::operator-;
using Engine::operator+=;

bool ThrusterFlame::Load() {
    m_Effect = Engine::LoadEffect("Thruster Flame");
    if (m_Effect) m_Scaled = *m_Effect;
    Reset();
    return m_Effect.has_value();
}

void ThrusterFlame::Emit(const MechState& mech, float strength, bool flicker, float dt) {
    if (!m_Effect) return;
    Time += dt;
    // Two sines of unlike pace make the gaps uneven. At Time 0 their sum is 0, not above 0.2, so a
    // strength of 0.8 gutters to 0.12.
    const bool guttering = flicker && strength > 0 && !(std::sin(37 * Time) + std::sin(23 * Time) > 0.2f);
    Strength = (guttering ? 0.15f : 1.0f) * std::clamp(strength, 0.0f, 1.0f);

    // Behind the torso, pointing down and back.
    const float unit = mech.Class.Height / 12;
    const GroundVector forward = ForwardOf(mech.TorsoHeading);
    const DirectX::XMFLOAT3 last = Position;
    Position = {mech.Position.x - forward.X * 2.4f * unit, mech.CurrentHeight() * 0.68f + mech.Position.y,
                mech.Position.z - forward.Z * 2.4f * unit};
    CarryFlame(Position - last);
    for (std::size_t i = 0; i < m_Effect->Emitters.size(); ++i) {
        const Engine::ParticleEmitter& full = m_Effect->Emitters[i];
        Engine::ParticleEmitter& emitter = m_Scaled.Emitters[i];
        // At strength 0.5 particles leave at 0.75 of their speed but half their rate.
        const float pace = (0.5f + 0.5f * Strength) * unit;
        emitter.Direction = {-forward.X * 0.55f, -0.83f, -forward.Z * 0.55f};
        emitter.Rate = full.Rate * Strength;
        emitter.SpeedMin = full.SpeedMin * pace;
        emitter.SpeedMax = full.SpeedMax * pace;
        emitter.SizeStart = full.SizeStart * unit;
        emitter.SizeEnd = full.SizeEnd * unit;
    }
    m_Instance.Update(m_Scaled, Position, dt);
}

void ThrusterFlame::CarryFlame(const DirectX::XMFLOAT3& way) {
    for (std::size_t i = 0; i < m_Instance.EmitterStates.size(); ++i) {
        // Only emitters that glow are carried; the others' particles keep their place in the
        // world.
        if (m_Scaled.Emitters[i].EmissionStart <= 0) continue;
        Engine::ParticleEmitterState& state = m_Instance.EmitterStates[i];
        state.Position += way;
        for (Engine::Particle& particle : state.Particles) particle.Position += way;
    }
}

void ThrusterFlame::AppendDraws(std::vector<Engine::ParticleDraw>& particles,
                                std::vector<Engine::Light>& lights) const {
    // Goes by the particles left, not by Strength, so the last ones still show after the thrust
    // ends.
    if (m_Effect && m_Instance.ParticleCount() > 0) m_Instance.AppendDraws(m_Scaled, particles, lights);
}
