#pragma once

#include "Mech/MechClass.h"

#include <array>

class MechController;
class MechHeat;

/// Pips of weapons, legs and systems.
using PowerSplit = std::array<int, 3>;

namespace PowerSystem {
inline constexpr int Weapons = 0;
inline constexpr int Legs = 1;
inline constexpr int Systems = 2;
} // namespace PowerSystem

/// Each value 0..4 and six in all.
bool IsValidPowerSplit(const PowerSplit& split);

/// What a split gives. Cooling is heat points per second, the others are factors.
struct PowerEffect {
    float Damage = 1;
    float ShotHeat = 1;
    float Speed = 1;
    float Turn = 1;
    float Cooling = 0;
};
PowerEffect PowerFactors(const PowerSplit& split, const MechClass& mechClass);

/// The power split of one mech. A new split takes its time and waits for a running reactor.
class MechPower {
public:
    void Reset(const MechClass& mechClass);

    /// False when locked, invalid or already asked for.
    bool Request(const PowerSplit& split);
    /// Moves one pip into or out of a system; works on what is already asked for.
    bool AddPip(int system);
    bool RemovePip(int system);
    /// A valid split counts at once.
    void SetNow(const PowerSplit& split);
    bool PendingChange() const { return Requested != Split; }
    PowerEffect Factors() const { return PowerFactors(Split, Class); }

    void Update(MechController& controller, MechHeat& heat, float dt);

    MechClass Class;
    PowerSplit Split = {2, 2, 2};
    PowerSplit Requested = {2, 2, 2};
    float ChangeTimer = 0; ///< Seconds until the requested split counts.
    bool Locked = false;
};
