#pragma once

#include "Gameplay/ParticleEffectInstance.h"

#include <functional>
#include <optional>
#include <vector>

/// Fires in wrecks. Each rolls on with its wreck and burns down.
class WreckFires {
public:
    void Ignite(int wreckId);
    /// Where a wreck burns; nowhere once it is gone or repaired.
    using Finder = std::function<std::optional<DirectX::XMFLOAT3>(int wreckId)>;
    /// After everybody has moved.
    void Update(float dt, const Finder& find);
    void AppendDraws(std::vector<Engine::ParticleDraw>& particles, std::vector<Engine::Light>& lights) const;

private:
    struct Fire {
        int WreckId = -1;
        Engine::ParticleEffectInstance Flames;
    };

    std::optional<Engine::ParticleEffect> m_Effect; ///< Read with the first fire.
    std::vector<Fire> m_Fires;                      ///< The oldest first.
    std::uint32_t m_Lit = 0;
};
