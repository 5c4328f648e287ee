/*
 * Keeps the gauge and the heat of the thrusters: Update opens a frame and clears Thrust, Burn sets
 * it again if they burn, and Spend takes the price of a short burn.
 */
#include "Controls/KyrellThrusters.h"

#include <algorithm>
#include <cmath>

// The squares of a unit direction add up to 1, so this blends the shares. Halfway between ahead
// and sideways, with a side share of 0.5, it gives 0.5 * 0.5 + 0.5 = 0.75.
float BoostShare(float side, float forward, const KyrellDriveTuning& tuning) {
    return side * side * tuning.DashSideShare + forward * forward * (forward < 0 ? tuning.DashBackShare : 1.0f);
}

void KyrellThrusters::Update(float dt, bool burning, bool refills, const KyrellDriveTuning& tuning) {
    SinceUse += dt;
    Lockout = std::max(0.0f, Lockout - dt);
    if (refills && Lockout <= 0 && SinceUse >= tuning.ThrusterRecoveryDelay) Gauge += dt * tuning.ThrusterRecoveryRate;
    Gauge = std::min(Gauge, tuning.ThrusterCapacity);
    if (!burning) BurnMemory = std::max(0.0f, BurnMemory - dt * tuning.BoostBurnRecovery);
    Thrust = 0;
    Sputtering = false;
}

void KyrellThrusters::Spend(float cost, const KyrellDriveTuning& tuning) {
    Gauge -= cost;
    // A burn that costs nothing starts no lockout, even on an empty gauge.
    if (Gauge > 0.001f || !(cost > 0)) return;
    Gauge = 0;
    Lockout = tuning.ThrusterEmptyLockout;
}

float KyrellThrusters::Burn(float dt, float mechHeat, const KyrellDriveTuning& tuning) {
    Sputtering = mechHeat >= tuning.BoostSputterHeat;
    Thrust = Sputtering ? tuning.BoostSputterThrust : 1;
    // The exact area under the growing heat, however long the frame.
    const float growth = std::max(0.01f, tuning.BoostHeatGrowth);
    const float before = BurnMemory;
    BurnMemory += dt;
    return (std::exp(BurnMemory / growth) - std::exp(before / growth)) * growth * tuning.BoostHeatRate * ClassHeat;
}

float KyrellThrusters::BurnHeatRate(const KyrellDriveTuning& tuning) const {
    return std::exp(BurnMemory / std::max(0.01f, tuning.BoostHeatGrowth)) * tuning.BoostHeatRate * ClassHeat;
}
