#pragma once

#include "Combat/WeaponSystem.h"

#include "Mech/MechController.h"

/// What the steps of one update share.
struct WeaponSystem::Frame {
    float Dt = 0;
    MechController& Controller;
    const MechHealth* Health = nullptr;
    const WeaponTriggers& Triggers;
    const DirectX::XMFLOAT3& AimPoint;
    const ShotWorld& World;
    unsigned ShieldedSections = 0; ///< Bit n: a raised shield stands before section n.

    /// Without power, or a wreck: nothing fires, swings or blocks.
    bool IsShutDown() const {
        return Controller.State().Stance == MechStance::PoweredDown || Controller.State().Destroyed;
    }
    bool AreWeaponsOn() const { return !IsShutDown() && !Controller.State().WeaponsOff; }
    bool IsShielded(int section) const { return (ShieldedSections >> section & 1) != 0; }
    bool IsDestroyed(int section) const {
        return Health && section >= 0 && section < MechSection::Count &&
               Health->Structure[static_cast<std::size_t>(section)] <= 0;
    }
};

/// Raises or lowers a shield and puts it before its holder.
void UpdateShield(WeaponMount& mount, const MechState& mech, bool raise, float dt);
