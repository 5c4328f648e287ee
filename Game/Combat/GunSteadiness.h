#pragma once

struct MechState;
struct WeaponDef;

/// What a mech's pace and stance make of its guns' spread. It eases in: legs don't stop at once.
struct GunSteadiness {
    void Update(float dt, const MechState& mech);
    /// Degrees that a shot of this weapon may stray now.
    float SpreadOf(const WeaponDef& weapon) const;

    float Motion = 1; ///< Factor of the spread.
    float Brace = 0;  ///< 0..1.
};

/// The factor that the pace and stance come to, once they have settled.
float MotionSpreadOf(const MechState& mech);
