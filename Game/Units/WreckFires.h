#pragma once

#include "Gameplay/ParticleEffectInstance.h"

#include <optional>
#include <vector>

class UnitManager;

/// The fires in the wrecks of ground units. Each rolls on with its wreck and burns down.
class WreckFires {
public:
    void Ignite(int unitId);
    /// After the units have moved. The fires of those that are gone or repaired go out.
    void Update(float dt, const UnitManager& units);
    void AppendDraws(std::vector<Engine::ParticleDraw>& particles, std::vector<Engine::Light>& lights) const;

private:
    struct Fire {
        int UnitId = -1;
        Engine::ParticleEffectInstance Flames;
    };

    std::optional<Engine::ParticleEffect> m_Effect; ///< Read with the first fire.
    std::vector<Fire> m_Fires;                      ///< The oldest first.
    std::uint32_t m_Lit = 0;
};
