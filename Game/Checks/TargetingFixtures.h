#pragma once

#include "Checks/Checker.h"
#include "Checks/MechFixtures.h"

#include "Combat/KyrellLock.h"

#include <string_view>
#include <vector>

// What the checks of the Kyrell lock share: a pilot's sight with scripted contacts and buttons.

/// What the suite's mech can carry.
struct TargetingKit {
    std::vector<WeaponMount> Guns() const;
    std::vector<WeaponMount> GunsAndMelee() const;

    WeaponDef Cannon, Laser, Blade, Shield;
};

/// The pilot's controls in one frame.
struct LockButtons {
    int Cycle = 0;
    WeaponTriggers Triggers;
    bool ManualReload = false;
    bool Running = false;
    bool StandingStill = true;
};
inline constexpr LockButtons kWalking{.StandingStill = false};
inline constexpr LockButtons kRunning{.Running = true, .StandingStill = false};

/// A contact in plain sight, seen from the mech.
LockContact MakeLockContact(int id, float distance, float bearing, std::string_view name);

/// A pilot at the origin with a lock of his own.
struct LockRig {
    explicit LockRig(std::vector<WeaponMount> mounts, std::vector<LockContact> contacts = {});

    void AimAt(const LockContact& contact);
    /// One frame of 1/60 s.
    void Step(const KyrellLockTuning& tuning, const LockButtons& buttons = {});
    /// At least one frame.
    void Run(const KyrellLockTuning& tuning, float seconds, const LockButtons& buttons = {});
    LockContact& Contact() { return Contacts.front(); }

    std::vector<WeaponMount> Mounts;
    std::vector<LockContact> Contacts;
    float Heading = 0, Pitch = 0; ///< Of the sight.
    KyrellLockState State;
};

/// The suite's scene: the weapons, the class and the two schemes' numbers.
struct TargetingScene {
    const TargetingKit& Kit;
    const MechClass& Mech;
    KyrellLockTuning Faithful = KyrellLockTuning::Defaults(0), Modern = KyrellLockTuning::Defaults(1);
};

// In this order, each in a file of its own.
void CheckKyrellLock(Checker& checker, const TargetingScene& scene);
void CheckKyrellFire(Checker& checker, const TargetingScene& scene);
void CheckKyrellMagazines(Checker& checker, const TargetingScene& scene);
void CheckKyrellDefence(Checker& checker, const TargetingScene& scene);
