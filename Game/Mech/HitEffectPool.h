#pragma once

#include "Gameplay/ParticleEffect.h"
#include "Gameplay/ParticleEffectInstance.h"

#include <cstddef>
#include <optional>
#include <string_view>
#include <vector>

/// A fixed number of running copies of one particle effect, reused in turn: a hit restarts the oldest.
class HitEffectPool {
public:
    /// False when there is no such effect; the pool then stays silent.
    bool Init(std::string_view effectName, int count, float lifetime);
    /// Ends all that run.
    void Clear();
    void Spawn(const DirectX::XMFLOAT3& position);
    void Update(float dt);
    void AppendDraws(std::vector<Engine::ParticleDraw>& particles, std::vector<Engine::Light>& lights) const;

    struct Slot {
        Engine::ParticleEffectInstance Instance;
        DirectX::XMFLOAT3 Position;
        float Age = -1; ///< -1: idle.
    };

    std::optional<Engine::ParticleEffect> Effect;
    std::vector<Slot> Slots;
    std::size_t Next = 0;
    float Lifetime = 0;
};
