/*
 * Eases a mech's pace and bracing into two factors that scale a weapon's spread.
 */
#include "Combat/GunSteadiness.h"

#include "Mech/MechState.h"
#include "Mech/WeaponDef.h"

#include <cmath>

float MotionSpreadOf(const MechState& mech) {
    const float spread = std::abs(mech.Speed) > mech.TopSpeed() / 3 + 0.001f ? 1.5f : 1.0f;
    return mech.Stance == MechStance::Braced ? spread * 0.75f : spread;
}

void GunSteadiness::Update(float dt, const MechState& mech) {
    const float share = BlendShare(dt, 0.3f);
    Motion += (MotionSpreadOf(mech) - Motion) * share;
    Brace += ((mech.Stance == MechStance::Braced ? 1.0f : 0.0f) - Brace) * share;
}

float GunSteadiness::SpreadOf(const WeaponDef& weapon) const {
    // Motion settles with the general 0.75 of bracing in it, so this swaps in the weapon's own:
    // for 0.6 it reaches 0.8, and 0.75 * 0.8 is 0.6.
    const float braced = weapon.BracedSpread > 0 ? (weapon.BracedSpread / 0.75f - 1) * Brace + 1 : 1.0f;
    return weapon.BaseSpread * Motion * braced;
}
