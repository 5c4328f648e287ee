/*
 * Picks each impact's effect; beams share one timer, which must be run down with Advance between
 * frames.
 */
#include "Combat/ImpactEffects.h"

#include "Combat/ShotRecords.h"

ImpactEffect ImpactEffects::Choose(const ShotImpact& impact) {
    if (impact.Melee) return ImpactEffect::Burn;
    if (!impact.Beam) return impact.Small ? ImpactEffect::Burn : ImpactEffect::Explosion;
    if (m_BeamTimer > 0) return ImpactEffect::None;
    m_BeamTimer = 0.08f;
    return ImpactEffect::Burn;
}
