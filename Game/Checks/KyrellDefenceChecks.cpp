/*
 * Checks what protects a mech and how targeting behaves over time: rear armour pools, the damage
 * bonus on unaware targets, the unraised shield's block arc, replayable lock states and the lead
 * mark. The targeting scene is const and shared, so each check builds its own health, weapons or
 * lock rig from it, or copies a tuning before changing it. No check depends on the result of
 * another.
 */
#include "Checks/TargetingFixtures.h"

#include "Combat/KyrellWeapons.h"

#include <string_view>

namespace {

using namespace MechSection;

void CheckRearArmour(Checker& checker, const TargetingScene& scene) {
    using namespace MechFacing;
    MechHealth health;
    health.Reset(scene.Mech);
    // References into health, so they show the pools after each later call. The starting values
    // are copied into front and rear below, before anything changes them.
    const auto& armour = health.Armour[CenterTorso];
    const auto& whole = health.MaxArmour[CenterTorso];
    const float front = whole[Front], rear = whole[Rear], share = scene.Mech.RearArmorShare;
    // Half the rear pool goes first, so that scaling what is left can be told apart from refilling
    // it.
    health.ApplyDamage(CenterTorso, Rear, rear * 0.5f, DamageType::Ballistic);
    // With a front of 100 and a class share of 0.4, the rear is 40 with 20 left. At a share of
    // 0.25 the maximum becomes 25 and what is left 12.5, still half.
    health.RescaleArmour(scene.Faithful.RearArmorShare);
    const float scaled = whole[Rear], left = armour[Rear];
    CheckReport(checker,
                fmt::format("the rear armor share: the class's {:.0f}% ({:.0f}) becomes 25% ({:.0f}) with what's left "
                            "scaled (half: {:.0f})",
                            rear / front * 100, rear, scaled, left),
                IsNear(rear, share * front) && IsNear(scaled, front * 0.25f) && IsNear(left, scaled * 0.5f) &&
                    IsNear(health.RearShare(), 0.25f, 0.0001f));

    // Rescaling to the share already in force must not shrink the pool a second time. Going back
    // to the class's share then restores the old maximum and half of it, so the damage survives
    // the round trip.
    health.RescaleArmour(0.25f);
    const bool unchanged = IsNear(armour[Rear], left, 0.0001f);
    health.RescaleArmour(share);
    CheckReport(checker,
                "setting it again changes nothing; the class's share brings the pools back (half of the old maximum), "
                "the front and sides untouched",
                unchanged && IsNear(whole[Rear], rear) && IsNear(armour[Rear], rear * 0.5f) &&
                    IsNear(whole[Front], front, 0.0001f) &&
                    IsNear(health.Armour[LeftTorso][Side], health.MaxArmour[LeftTorso][Side], 0.0001f));
}

void CheckAlerts(Checker& checker, const TargetingScene& scene) {
    // The alert level is reduced to detected or not, so yellow and red share one result.
    const auto factor = [&](int alert) { return UndetectedDamageFactor(alert != AlertLevel::Unaware, scene.Faithful); };
    CheckReport(checker, "the undetected multiplier: x2 on a blue (unaware) target, x1 on yellow and red",
                factor(AlertLevel::Unaware) == 2 && factor(AlertLevel::Alerted) == 1 &&
                    factor(AlertLevel::Engaged) == 1);
    const auto colour = [](int alert) { return std::string_view(AlertColorName(alert)); };
    CheckReport(checker, "the alert colours: blue / yellow / red are the theme's friendly / warn / danger",
                colour(AlertLevel::Unaware) == "friendly" && colour(AlertLevel::Alerted) == "warn" &&
                    colour(AlertLevel::Engaged) == "danger");
}

/// What a hit of 50 from a bearing leaves behind a shield that nobody raises.
float DamageThrough(const TargetingKit& kit, const std::optional<KyrellShieldBlock>& autoBlock, float bearing) {
    WeaponSystem weapons;
    weapons.SetMounts(kit.GunsAndMelee());
    // Nothing here raises the shield, so the auto-block is the one setting that can stop the hit;
    // nullopt turns it off.
    weapons.AutoBlock = autoBlock;
    // The bearing points from the mech to the shooter. The hit travels the opposite way, hence the
    // negated direction, and its facing is worked out from that same vector.
    const GroundVector from = ForwardOf(bearing);
    Hit hit;
    hit.TargetId = 7;
    hit.Section = CenterTorso;
    hit.Direction = {-from.X, 0, -from.Z};
    hit.Facing = FacingFromBearing(-from.X, -from.Z, 0);
    return weapons.AbsorbWithShields(hit, 50, DamageType::Ballistic, 0, nullptr, nullptr);
}

void CheckAutoBlock(Checker& checker, const TargetingScene& scene) {
    const std::optional<KyrellShieldBlock> block = KyrellShieldBlockFor(scene.Faithful);
    CheckReport(checker, "the auto-block arc is 90 degrees centered 45 to the left (front / front-left)",
                block && block->Arc == 90 && block->Centre == -45);
    // An arc of 90 centred on -45 runs from -90 to 0. So -30 lies inside, 0 sits on the edge and
    // still counts as blocked, and 30 and 180 are outside.
    const float left = DamageThrough(scene.Kit, block, -30), ahead = DamageThrough(scene.Kit, block, 0),
                right = DamageThrough(scene.Kit, block, 30), behind = DamageThrough(scene.Kit, block, 180);
    CheckReport(checker,
                fmt::format("unraised, the carried shield stops a hit from 30 deg left ({:.0f} through) and straight "
                            "ahead ({:.0f}), not from 30 deg right ({:.0f}) or behind ({:.0f})",
                            left, ahead, right, behind),
                left == 0 && ahead == 0 && right == 50 && behind == 50);
    // Uses a bearing that was blocked above, so the difference comes from the setting and not from
    // the angle.
    CheckReport(checker, "with the auto-block off an unraised shield stops nothing (Classic's rule)",
                DamageThrough(scene.Kit, std::nullopt, -30) == 50);
    KyrellLockTuning byHand = scene.Faithful;
    byHand.ShieldAutoBlock = 0;
    CheckReport(checker, "shieldAutoBlock 0 asks for no auto-block", !KyrellShieldBlockFor(byHand));
}

/// Four seconds of a scripted fight, as numbers.
std::vector<float> RunScript(const TargetingScene& scene) {
    LockRig rig(scene.Kit.Guns(), {MakeLockContact(50, 400, 0, "ENEMY"), MakeLockContact(100, 700, 20, "DUMMY 1")});
    LockContact& enemy = rig.Contact();
    std::vector<float> record;
    // 240 frames at 60 per second. The script mixes standing, firing, running, losing sight of the
    // enemy at half time and a one-frame target switch at frame 200, so the replay covers changes
    // of state and not just a steady lock.
    for (int frame = 0; frame < 240; ++frame) {
        enemy.Position.x += 0.1f;
        if (frame == 10) rig.AimAt(enemy);
        if (frame == 120) enemy.InSight = false;
        rig.Step(scene.Modern, {.Cycle = frame == 200,
                                .Triggers = {.Group1 = frame > 30},
                                .Running = frame > 60 && frame < 90,
                                .StandingStill = frame < 30});
        const KyrellLockState& lock = rig.State;
        // Six values per frame, 1440 in all. Without a valid lead -1 is stored, so a leftover
        // LeadPoint never enters the comparison.
        record.insert(record.end(), {static_cast<float>(lock.TargetId), lock.CircleSpread, lock.SpreadFactor,
                                     lock.OutOfSightSeconds, lock.LockSeconds, lock.LeadValid ? lock.LeadPoint.x : -1});
    }
    return record;
}

void CheckLead(Checker& checker, const TargetingScene& scene) {
    LockRig rig(scene.Kit.Guns(), {MakeLockContact(50, 400, 0, "ENEMY")});
    rig.AimAt(rig.Contact());
    for (int frame = 0; frame < 60; ++frame) {
        // 1/12 m per frame is 5 m/s at 60 frames per second. A shell at 600 m/s needs 400 / 600 =
        // 0.67 s, in which the target moves 3.3 m; that is the 2000 / ShellSpeed below.
        rig.Contact().Position.x += 1 / 12.0f;
        rig.Step(scene.Modern);
    }
    const float lead = rig.State.LeadValid ? rig.State.LeadPoint.x - rig.Contact().Position.x : 0;
    // A copy with its state cleared, so a lead seen after the Faithful step can't be left over
    // from Modern.
    LockRig plain = rig;
    plain.State = {};
    plain.Step(scene.Faithful);
    CheckReport(checker,
                fmt::format("Modern's lead marks {:.1f} m ahead of a target crossing at 5 m/s at 400 m (the shell's "
                            "600 m/s: about 3.3 m); Faithful marks none",
                            lead),
                rig.State.HasTarget() && IsNear(lead, 2000 / scene.Kit.Cannon.ShellSpeed, 0.5f) &&
                    !plain.State.LeadValid);
}

} // namespace

void CheckKyrellDefence(Checker& checker, const TargetingScene& scene) {
    CheckRearArmour(checker, scene);
    CheckAlerts(checker, scene);
    CheckAutoBlock(checker, scene);
    const std::vector<float> record = RunScript(scene);
    // Compared exactly, without a tolerance, since a replay has to give the same floats. The
    // second run takes place inside this call.
    CheckReport(checker, fmt::format("two replays of a 4 s targeting script are identical ({} values)", record.size()),
                !record.empty() && record == RunScript(scene));
    CheckLead(checker, scene);
}
