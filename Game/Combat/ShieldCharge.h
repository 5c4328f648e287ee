#pragma once

#include "Mech/Hit.h"
#include "Mech/MechMath.h"

#include <optional>

class MechController;
struct MechState;
class WeaponSystem;

/// The player's shield bash: a charge behind a raised shield, which ends in whatever stands in the way.
class ShieldCharge {
public:
    struct Contact {
        Hit Where;
        GroundVector Direction; ///< Of the charge, of length 1.
        GroundVector Velocity;  ///< Of the charging mech, m/s.
        std::size_t Shield = 0; ///< The mount that strikes.
    };

    /// Arms or disarms the charge and gives what the shield ran into in this frame.
    std::optional<Contact> Update(float dt, bool wanted, WeaponSystem& weapons, const MechState& mech,
                                  const ShotWorld& world);
    bool IsArmed() const { return m_Armed; }

private:
    bool m_Armed = false;
    bool m_RaisedShields = false;
};

/// The first shield that can strike now.
std::optional<std::size_t> FindBashShield(const WeaponSystem& weapons);

/// Stops a charge at a wall.
void BashLevel(const ShieldCharge::Contact& contact, const WeaponSystem& weapons, MechController& mech);

/// What the shield ran into, when it isn't the level.
struct BashTarget {
    GroundVector Velocity;
    float Mass = 75;             ///< Tonnes; units that are no mechs count as 75.
    bool IsLightVehicle = false; ///< A bash always destroys one.
};
/// The strike's damage; 0 when it was too slow to hurt.
float BashStrikeDamage(const ShieldCharge::Contact& contact, const WeaponSystem& weapons, const MechState& mech,
                       const BashTarget& target);
/// What the strike does to the striking mech, and the log's line about it.
void SettleBash(const ShieldCharge::Contact& contact, WeaponSystem& weapons, MechController& mech,
                const BashTarget& target, float damage);
