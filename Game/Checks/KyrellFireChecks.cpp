/*
 * Checks what happens to a pressed trigger: whether it fires, is held for want of a lock, or
 * becomes a melee strike, and how long a swing's phases last. The first two groups of checks step
 * a LockRig and read its lock state, with the blade's phase set by hand; the timing check runs a
 * real WeaponSystem frame by frame instead. A rig has to be aimed and stepped before its state
 * shows a target.
 */
#include "Checks/TargetingFixtures.h"

#include "Combat/KyrellWeapons.h"

#include <string_view>

namespace {

constexpr LockButtons kFire{.Triggers = {.Group1 = true}};
constexpr LockButtons kFireBoth{.Triggers = {.Group1 = true, .Group2 = true}};

// The rig comes back aimed but not yet stepped, so the caller's first Step is what takes the lock.
LockRig AimedRig(std::vector<WeaponMount> mounts, float distance) {
    LockRig rig(std::move(mounts), {MakeLockContact(50, distance, 0, "ENEMY")});
    rig.AimAt(rig.Contact());
    return rig;
}

// ---- Guns ----------------------------------------------------------------------------------------------------------

void CheckGating(Checker& checker, const TargetingScene& scene) {
    // Starts without contacts, so no lock is possible. The contact is added later to this same
    // rig, and lock keeps referring to its state.
    LockRig rig(scene.Kit.Guns());
    const KyrellLockState& lock = rig.State;
    const auto says = [&](std::string_view text) { return lock.HoldText == text; };
    rig.Step(scene.Faithful, kFireBoth);
    // Compared with an empty trigger set, so neither gun group nor the melee may slip through.
    const bool held = lock.Triggers == WeaponTriggers{} && says("no lock");
    rig.Step(scene.Modern, kFire);
    const bool free = lock.Triggers.Group1 && says("");
    // The new contact has to be in place and aimed at before the step. That single step must then
    // both take the lock and pass the fire on.
    rig.Contacts = {MakeLockContact(50, 400, 0, "ENEMY")};
    rig.AimAt(rig.Contact());
    rig.Step(scene.Faithful, kFireBoth);
    CheckReport(checker,
                "Faithful: fire without a lock is held (\"no lock\"); Modern fires free; with a lock Faithful fires",
                held && free && lock.HasTarget() && lock.Triggers.Group1 && lock.Triggers.Group2 && says(""));

    const auto assistAt = [&](float offset, const KyrellLockTuning& tuning) {
        // Works on a copy, so an offset doesn't add to the one before it. 4 degrees lies inside
        // the 5 degree cone and 10 outside.
        LockRig turned = rig;
        turned.Heading += offset;
        turned.Step(tuning);
        return turned.State.AimAssist;
    };
    LockRig far = AimedRig(scene.Kit.Guns(), 1300);
    far.Step(scene.Modern);
    const float assist = assistAt(4, scene.Modern);
    CheckReport(checker,
                fmt::format("Modern's aim assist: {:.0f} deg/s within 5 deg of a lockable enemy, 0 in Faithful, 0 at "
                            "10 deg off, 0 out of range",
                            assist),
                IsNear(assist, 15, 0.0001f) && assistAt(4, scene.Faithful) == 0 && assistAt(10, scene.Modern) == 0 &&
                    far.State.AimAssist == 0);
}

// ---- The strike that fire turns into -------------------------------------------------------------------------------

void CheckAutoMelee(Checker& checker, const TargetingScene& scene) {
    // Distances are set 1 m either side of the longest automatic strike. With a reach of 9 m and 3
    // m extra that limit is 12, so the near rig stands at 11 and the far one at 13.
    const KyrellLockTuning& tuning = scene.Faithful;
    const float reach = scene.Kit.Blade.Reach, most = reach + tuning.AutoMeleeExtraMeters;
    LockRig near = AimedRig(scene.Kit.GunsAndMelee(), most - 1);
    const KyrellLockState& lock = near.State;
    // A step without fire comes first: it takes the lock and shows that being ready for melee
    // doesn't by itself start a strike.
    near.Step(tuning);
    const bool ready = lock.HasTarget() && lock.MeleeReady && IsNear(lock.MeleeReach, most);
    near.Step(tuning, kFire);
    CheckReport(checker,
                fmt::format("fire held with the target at {:.0f} m (reach {:.0f} + {:.0f}) strikes instead: group 3 "
                            "on, group 1 off, a lunge of {:.1f} m over {:.2f} s",
                            most - 1, reach, tuning.AutoMeleeExtraMeters, lock.LungeDistance, lock.LungeSeconds),
                ready && lock.Triggers.Melee && !lock.Triggers.Group1 && lock.LungeRequested &&
                    IsNear(lock.LungeDistance, std::min(tuning.LungeMeters, most - 1 - reach + 2)) &&
                    IsNear(lock.LungeSeconds, tuning.LungeSeconds, 0.0001f) && lock.MeleeLatched);

    // A reference to the phase of the third mount, the blade. Setting it by hand takes the lock
    // logic through a swing without waiting for one; the mounts must not be replaced meanwhile.
    SwingPhase& phase = near.Mounts[2].Phase;
    phase = SwingPhase::Strike;
    near.Step(tuning, kFireBoth);
    const bool held = !lock.Triggers.Group1 && !lock.Triggers.Group2 && std::string_view(lock.HoldText) == "melee";
    phase = SwingPhase::Recovery;
    near.Step(tuning);
    // Copied, because lock is live and the step after the swing sets the factor back to 1.
    const float factor = lock.DamageFactor;
    phase = SwingPhase::Idle;
    // The return to idle is what must release the latch, which the first fire set.
    near.Step(tuning);
    CheckReport(checker,
                fmt::format("through the strike the guns hold (\"melee\"); in the recovery hits on you do x{:.1f}; "
                            "after it x1 and the attack is over",
                            factor),
                held && IsNear(factor, tuning.RecoveryDamageMultiplier, 0.0001f) && lock.DamageFactor == 1 &&
                    !lock.MeleeLatched);

    LockRig far = AimedRig(scene.Kit.GunsAndMelee(), most + 1);
    far.Step(tuning, kFire);
    CheckReport(checker,
                fmt::format("with the target at {:.0f} m (past reach + 3) fire fires the guns, no melee", most + 1),
                far.State.HasTarget() && far.State.Triggers.Group1 && !far.State.Triggers.Melee &&
                    !far.State.LungeRequested && !far.State.MeleeReady);
    // Still beyond the automatic limit, so the melee trigger passes through because it was pressed
    // and not because the target is near.
    far.Step(tuning, {.Triggers = {.Melee = true}});
    CheckReport(checker, "the dedicated melee swing (MMB / RB) passes through", far.State.Triggers.Melee);

    // The same distance that gave a strike above, so the missing blade is the one difference.
    LockRig bladeless = AimedRig(scene.Kit.Guns(), most - 1);
    bladeless.Step(tuning, kFire);
    CheckReport(checker, "without a melee weapon fire at 11 m just fires",
                bladeless.State.Triggers.Group1 && !bladeless.State.Triggers.Melee && bladeless.State.MeleeReach == 0);
}

// ---- The swing's timing --------------------------------------------------------------------------------------------

/// The seconds that one swing spends in each phase.
KyrellMeleeTiming TimeSwing(const TargetingScene& scene, const std::optional<KyrellMeleeTiming>& timing) {
    constexpr float kFrame = 1 / 60.0f;
    MechController mech = PlaceMech(scene.Mech);
    WeaponSystem weapons;
    // An empty value leaves the blade's own times in force.
    weapons.MeleeTimes = timing;
    weapons.SetMounts({MakeMount(scene.Kit.Blade, MechSection::RightArm, 3)});
    KyrellMeleeTiming spent;
    // Two seconds outlast the blade's own 0.35 + 0.25 + 0.5 = 1.1 s. Melee is pressed in the first
    // frame alone, so a second swing can't add to the sums.
    for (float time = 0; time < 2; time += kFrame) {
        weapons.Update(kFrame, mech, nullptr, {.Melee = time == 0}, {}, {.OwnId = 1});
        // Read after the update, so a whole frame is credited to the phase it ends in.
        const SwingPhase phase = weapons.Mounts.front().Phase;
        if (phase == SwingPhase::WindUp) spent.WindUp += kFrame;
        if (phase == SwingPhase::Strike) spent.Strike += kFrame;
        if (phase == SwingPhase::Recovery) spent.Recovery += kFrame;
    }
    return spent;
}

void CheckTiming(Checker& checker, const TargetingScene& scene) {
    // One and a half frames at 60 per second. Times are counted in whole frames of about 0.017 s,
    // so a phase can come out a frame too long or too short.
    constexpr float kSlack = 0.025f;
    const KyrellMeleeTiming set = KyrellMeleeTimingFor(scene.Faithful), spent = TimeSwing(scene, set);
    CheckReport(checker,
                fmt::format("with the Kyrell melee timing a swing winds up {:.2f} s, strikes {:.2f} s and recovers "
                            "{:.2f} s (set {:.2f} / {:.2f} / {:.2f}; the blade's own 0.35 / 0.25 / 0.5)",
                            spent.WindUp, spent.Strike, spent.Recovery, set.WindUp, set.Strike, set.Recovery),
                IsNear(spent.WindUp, set.WindUp, kSlack) && IsNear(spent.Strike, set.Strike, kSlack) &&
                    IsNear(spent.Recovery, set.Recovery, kSlack));
    const float own = TimeSwing(scene, std::nullopt).WindUp;
    CheckReport(checker, fmt::format("without it the blade's own wind-up ({:.2f} s) is back", own),
                IsNear(own, scene.Kit.Blade.WindUpSeconds, kSlack));
}

} // namespace

void CheckKyrellFire(Checker& checker, const TargetingScene& scene) {
    CheckGating(checker, scene);
    CheckAutoMelee(checker, scene);
    CheckTiming(checker, scene);
}
