#pragma once

#include "Gameplay/ParticleEffectInstance.h"

#include <optional>

struct MechState;

/// The flame of a mech's back thrusters:
///
///     flame.Load();
///     flame.Emit(mech, strength, flicker, dt);
///     flame.AppendDraws(view.Particles, view.Lights);
class ThrusterFlame {
public:
    /// False when there is no such effect; the flame then stays dark.
    bool Load();
    /// Puts it out at once.
    void Reset() {
        m_Instance.Reset();
        Strength = 0;
    }
    /// Moves the flame on by one frame: 0..1 strong, guttering when it flickers.
    void Emit(const MechState& mech, float strength, bool flicker, float dt);
    void AppendDraws(std::vector<Engine::ParticleDraw>& particles, std::vector<Engine::Light>& lights) const;

    DirectX::XMFLOAT3 Position;
    float Strength = 0; ///< 0..1, after the flicker.
    float Time = 0;

private:
    /// What burns stays at the nozzle of a moving mech; its smoke is left behind.
    void CarryFlame(const DirectX::XMFLOAT3& way);

    std::optional<Engine::ParticleEffect> m_Effect;
    Engine::ParticleEffect m_Scaled; ///< The effect at this frame's strength and size.
    Engine::ParticleEffectInstance m_Instance;
};
