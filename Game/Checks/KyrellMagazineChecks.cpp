/*
 * Follows a cannon's ammunition through its magazines, from the plan that sets their sizes to the
 * empty gun and the resupply. CheckPlan returns the cannon it has converted, and
 * CheckKyrellMagazines puts it in a MagazineRig that CheckReloads and CheckLastMagazine share.
 * Those two have to run in that order, as the second counts on the 20 rounds the first leaves.
 * CheckReloadUnderLock stands apart and tests with a LockRig whether the request to reload gets
 * through.
 */
#include "Checks/TargetingFixtures.h"

#include "Combat/KyrellWeapons.h"

namespace {

/// Fires the cannon fast and cold, to see its magazines.
class MagazineRig {
public:
    // Takes the mount by value, so the faster firing stays in this rig. At 0.1 s a shot a magazine
    // of 5 is gone in 0.5 s, and without heat no overheating can get in the way of the count.
    MagazineRig(const MechClass& mechClass, WeaponMount cannon) : m_Mech(PlaceMech(mechClass)) {
        cannon.Def.CooldownSeconds = 0.1f;
        cannon.Def.HeatPerShot = 0;
        Weapons.SetMounts({std::move(cannon)});
    }

    // Adds up frames until the time is reached, so a run may go over by up to a frame. The checks
    // on a running cooldown allow 0.1 s for that.
    void RunFor(float seconds, bool trigger) {
        constexpr float kFrame = 1 / 60.0f;
        for (float time = 0; time < seconds; time += kFrame)
            Weapons.Update(kFrame, m_Mech, nullptr, {.Group1 = trigger}, {0, 10, 500}, {.OwnId = 1});
    }
    // Refers to the live mount, so a check can hold on to it across runs as long as the mounts
    // aren't set again.
    const WeaponMount& Gun() const { return Weapons.Mounts.front(); }

    WeaponSystem Weapons;

private:
    MechController m_Mech;
};

/// The gun as the plan made it.
WeaponMount CheckPlan(Checker& checker, const TargetingScene& scene) {
    const KyrellLockTuning& tuning = scene.Faithful;
    std::vector<WeaponMount> mounts = scene.Kit.Guns();
    const bool changed = ApplyKyrellMagazines(mounts, tuning);
    // Relies on the kit listing the cannon first and the laser second.
    const WeaponDef &cannon = mounts[0].Def, &laser = mounts[1].Def;
    // 30 rounds at 5 each make 6 magazines. The max keeps the report from dividing by zero if the
    // plan leaves the magazine at 0.
    CheckReport(checker,
                fmt::format("the KF magazines on the cannon: {} rounds x {} = {} ammo, reload {:.0f} / manual {:.0f} / "
                            "last {:.0f} s; the laser untouched",
                            cannon.Magazine, cannon.Ammo / std::max(1, cannon.Magazine), cannon.Ammo,
                            cannon.ReloadSeconds, cannon.ManualReloadSeconds, cannon.LastReloadSeconds),
                changed && cannon.Magazine == 5 && cannon.Ammo == 30 && cannon.ReloadSeconds == 4 &&
                    cannon.ManualReloadSeconds == 5 && cannon.LastReloadSeconds == 8 && laser.Magazine == 0 &&
                    laser.Ammo == 0 && laser.ReloadSeconds == 0);
    CheckReport(checker, "applying them again changes nothing (idempotent), and a fresh loadout needs them",
                !ApplyKyrellMagazines(mounts, tuning) && !KyrellMagazinesDiffer(mounts, tuning) &&
                    KyrellMagazinesDiffer(scene.Kit.Guns(), tuning));

    WeaponMount light = MakeMount(scene.Kit.Cannon, MechSection::RightArm, 1);
    // A damage of 9 is enough to put the same cannon under the other plan: 6 magazines of 100. It
    // is passed as a span of one mount.
    light.Def.Damage = 9;
    ApplyKyrellMagazines({&light, 1}, tuning);
    CheckReport(checker,
                fmt::format("a light gun (9 damage) gets the autocannon's {} x {} at {:.0f} s", light.Def.Magazine,
                            light.Def.Ammo / 100, light.Def.ReloadSeconds),
                light.Def.Magazine == 100 && light.Def.Ammo == 600 && light.Def.ReloadSeconds == 3 &&
                    light.Def.ManualReloadSeconds == 3);
    return mounts[0];
}

void CheckReloads(Checker& checker, MagazineRig& rig) {
    const WeaponMount& gun = rig.Gun();
    // Spare magazines, without the loaded one, while AmmoLeft includes the loaded rounds: 30 left
    // with 5 loaded gives 5, and 25 left with 5 loaded gives 4.
    const auto left = [&] { return WeaponSystem::MagazinesLeft(gun); };
    CheckReport(checker,
                fmt::format("fresh: {} / 5 loaded, {} ammo, {} magazines left", gun.Loaded, gun.AmmoLeft, left()),
                gun.Loaded == 5 && gun.AmmoLeft == 30 && left() == 5);

    // Five shots at 0, 0.1, 0.2, 0.3 and 0.4 s. The reload begins with the fifth, so Cooldown is
    // already a little under 4, while Reload keeps the full length for the bar.
    rig.RunFor(0.5f, true);
    CheckReport(checker,
                fmt::format("5 shots empty the magazine ({} ammo left) and start the {:.1f} s auto reload (bar length "
                            "{:.1f} s)",
                            gun.AmmoLeft, gun.Cooldown, gun.Reload),
                gun.Loaded == 0 && gun.AmmoLeft == 25 && WeaponSystem::IsReloading(gun) &&
                    IsNear(gun.Cooldown, 4, 0.1f) && IsNear(gun.Reload, 4));

    rig.RunFor(4.2f, false);
    CheckReport(checker, fmt::format("after it the next magazine is in ({} / 5, {} left)", gun.Loaded, left()),
                gun.Loaded == 5 && !WeaponSystem::IsReloading(gun) && left() == 4 && gun.Reload == 0);

    // Long enough for two shots, at 0 and 0.1 s: 25 goes to 23, with 3 still loaded.
    rig.RunFor(0.15f, true);
    rig.RunFor(0.2f, false);
    const int before = gun.AmmoLeft;
    // The 3 loaded rounds are lost, so 23 becomes 20. No frame runs between this call and the
    // check, which is why the cooldown can be compared with the full 5 s.
    const bool reloads = rig.Weapons.ManualReload();
    CheckReport(checker,
                fmt::format("a manual reload after 2 shots discards the 3 left ({} -> {} ammo) and takes {:.1f} s",
                            before, gun.AmmoLeft, gun.Cooldown),
                reloads && before == 23 && gun.AmmoLeft == 20 && gun.Loaded == 0 && IsNear(gun.Cooldown, 5) &&
                    IsNear(gun.Reload, 5));
    CheckReport(checker, "a second manual reload while reloading does nothing", !rig.Weapons.ManualReload());

    rig.RunFor(5.1f, false);
    // With the magazine full again a manual reload is refused, so the 20 rounds stay for
    // CheckLastMagazine.
    CheckReport(checker, fmt::format("then a full magazine again ({} / 5, {} ammo)", gun.Loaded, gun.AmmoLeft),
                gun.Loaded == 5 && gun.AmmoLeft == 20 && !rig.Weapons.ManualReload());
}

void CheckLastMagazine(Checker& checker, MagazineRig& rig) {
    const WeaponMount& gun = rig.Gun();
    // Starts with 20 rounds, 5 of them loaded. Two magazines with their ordinary 4 s reloads bring
    // it to 10, and the burst after the loop to 5, which is the last magazine and takes 8 s.
    for (int magazine = 0; magazine < 2; ++magazine) {
        rig.RunFor(0.5f, true);
        rig.RunFor(4.1f, false);
    }
    rig.RunFor(0.5f, true);
    CheckReport(
        checker,
        fmt::format("loading the last magazine takes {:.1f} s (set 8; {} ammo left)", gun.Cooldown, gun.AmmoLeft),
        gun.AmmoLeft == 5 && WeaponSystem::IsLastMagazine(gun) && IsNear(gun.Cooldown, 8, 0.1f));

    rig.RunFor(8.1f, false);
    // Nothing is left to load after these five, so neither the automatic nor the manual reload may
    // start, and the bar stays at 0.
    rig.RunFor(0.5f, true);
    const bool reloads = rig.Weapons.ManualReload();
    CheckReport(checker,
                fmt::format("the last 5 fired: empty, no reload ({} ammo, bar {:.0f})", gun.AmmoLeft, gun.Reload),
                gun.AmmoLeft == 0 && gun.Loaded == 0 && gun.Reload == 0 && !reloads);

    // Has to end the empty state at once: what may remain on the cooldown is the 0.1 s between
    // shots, not a reload.
    rig.Weapons.RefillMagazines();
    CheckReport(checker, fmt::format("a resupply fills it again ({} / 5, {} ammo)", gun.Loaded, gun.AmmoLeft),
                gun.Loaded == 5 && gun.AmmoLeft == 30 && gun.Cooldown <= 0.1f);
}

void CheckReloadUnderLock(Checker& checker, const TargetingScene& scene) {
    constexpr LockButtons kReload{.ManualReload = true};
    KyrellLockTuning strict = scene.Faithful;
    strict.NoManualReloadWhileLocked = 1;
    LockRig rig(scene.Kit.Guns(), {MakeLockContact(50, 400, 0, "ENEMY")});
    rig.AimAt(rig.Contact());
    // This one step both takes the lock and passes the request. The result has to be read before
    // the next step, which sets ManualReload anew.
    rig.Step(scene.Faithful, kReload);
    const bool passes = rig.State.HasTarget() && rig.State.ManualReload;
    rig.Step(strict, kReload);
    const bool refused = !rig.State.ManualReload;
    rig.Contacts.clear();
    rig.Heading = 180;
    // Long enough for the lock on the vanished contact to break; until then the strict rule would
    // go on refusing.
    rig.Run(strict, 1.5f);
    rig.Step(strict, kReload);
    CheckReport(checker,
                "R reloads while locked by default; with noManualReloadWhileLocked it's refused until the lock is gone",
                passes && refused && !rig.State.HasTarget() && rig.State.ManualReload);
}

} // namespace

void CheckKyrellMagazines(Checker& checker, const TargetingScene& scene) {
    MagazineRig rig(scene.Mech, CheckPlan(checker, scene));
    CheckReloads(checker, rig);
    CheckLastMagazine(checker, rig);
    CheckReloadUnderLock(checker, scene);
}
