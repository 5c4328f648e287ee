#pragma once

#include "Controls/KyrellTuning.h"

/// The thrusters of a Kyrell mech. Short burns are paid from a gauge, which refills; held ones only in heat, which
/// grows the longer they burn.
struct KyrellThrusters {
    /// The start of a frame. `burning`: they did at the end of the last one.
    void Update(float dt, bool burning, bool refills, const KyrellDriveTuning& tuning);
    bool IsLockedOut() const { return Lockout > 0; }
    /// A gauge that is emptied locks the thrusters for a time.
    void Spend(float cost, const KyrellDriveTuning& tuning);
    /// Burns for a frame and gives the heat that it makes.
    float Burn(float dt, float mechHeat, const KyrellDriveTuning& tuning);
    /// Heat per second of a burn now.
    float BurnHeatRate(const KyrellDriveTuning& tuning) const;

    float Gauge = 0;
    float Lockout = 0; ///< Seconds.
    float SinceUse = 0;
    float BurnMemory = 0;    ///< Seconds of burning that they still feel.
    float Thrust = 0;        ///< In this frame, 0..1.
    bool Sputtering = false; ///< Too hot to give their whole thrust.
    float ClassHeat = 1;     ///< What the mech's class makes of their heat.
};

/// The share of the forward boost that a direction gets.
float BoostShare(float side, float forward, const KyrellDriveTuning& tuning);
