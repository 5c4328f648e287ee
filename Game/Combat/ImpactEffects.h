#pragma once

struct ShotImpact;

enum class ImpactEffect { None, Burn, Explosion };
/// Chooses the effects of a frame's impacts. A beam that burns on shows a mark every 0.08 s.
class ImpactEffects {
public:
    void Advance(float dt) { m_BeamTimer -= dt; }
    ImpactEffect Choose(const ShotImpact& impact);

private:
    float m_BeamTimer = 0;
};
