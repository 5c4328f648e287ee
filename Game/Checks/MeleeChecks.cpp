/*
 * Checks a melee blade by swinging it at dummies in small fixed steps and comparing hits, heat and
 * timing with the numbers of its weapon definition. RunMeleeChecks loads the definitions, places a
 * medium mech at the origin and hands both to one check after another. Reach and arc are judged
 * against a second measurement, a fan of rays from the shoulder, so that the expected result
 * follows the shape of the dummy and not just its distance. Most checks build a fresh rig for a
 * swing, since heat and cooldown stay with the rig.
 */
#include "Checks/CombatChecks.h"
#include "Checks/MeleeFixtures.h"

#include "Mech/BodyGeometry.h"
#include "Mech/GameLog.h"
#include "Mech/WorldCast.h"

#include <algorithm>
#include <cmath>

namespace {

// The values are compared exactly, so a change to one of these test weapons has to be made here as
// well. The timing, reach and heat checks further down take their expectations from the loaded
// blade instead.
void CheckWeaponFiles(Checker& checker, const WeaponDef& blade, const WeaponDef& shield, const WeaponDef& shoulder) {
    CheckReport(checker,
                "test blade: melee, 90 melee damage, 9 m reach, 100 degree arc, 0.35 / 0.25 / 0.5 s, 2.5 s cooldown, 8 "
                "heat, 10 heat burst, 3 m knockback",
                blade.Is(WeaponKind::Melee) && blade.DamageType == static_cast<int>(DamageType::Impact) &&
                    blade.Damage == 90 && blade.Reach == 9 && blade.Arc == 100 && blade.WindUpSeconds == 0.35f &&
                    blade.StrikeSeconds == 0.25f && blade.RecoverySeconds == 0.5f && blade.CooldownSeconds == 2.5f &&
                    blade.HeatPerShot == 8 && blade.HitHeat == 10 && blade.Knockback == 3);
    CheckReport(checker, "test shield: raised, a 200 pool, a 120 degree front arc, 0.4 s to raise, not the legs",
                shield.Is(WeaponKind::Shield) && !shield.Passive && shield.ShieldArmor == 200 &&
                    shield.BlockArc == 120 && shield.BlockOffset == 0 && shield.RaiseSeconds == 0.4f &&
                    !shield.CoversLegs && !shield.SideOnly);
    CheckReport(checker,
                "test shoulder shield: passive, a 120 pool, its own side (120 degrees turned 90 out), its side's torso "
                "and arm",
                shoulder.Is(WeaponKind::Shield) && shoulder.Passive && shoulder.ShieldArmor == 120 &&
                    shoulder.BlockOffset == 90 && shoulder.SideOnly);
    const std::optional<WeaponDef> cannon = LoadWeaponDef("Cannon"), laser = LoadWeaponDef("Laser");
    CheckReport(checker, "the cannon and laser are still a shell and a beam, with no reach or shield",
                cannon && laser && cannon->Is(WeaponKind::Shell) && laser->Is(WeaponKind::Beam) && cannon->Reach == 0 &&
                    laser->ShieldArmor == 0);
}

// ---- The phases of a swing -----------------------------------------------------------------------------------------

struct StateChange {
    WeaponState State;
    float Time;
};

// Gives the first time the state was entered, or -1 if it never was. The -1 needs no case of its
// own in CheckStates: it lies at least 1 s from an expected time, far outside the slack of 0.02 s.
float TimeOf(std::span<const StateChange> changes, WeaponState state) {
    const auto change = std::ranges::find(changes, state, &StateChange::State);
    return change != changes.end() ? change->Time : -1;
}

void CheckStates(Checker& checker, const MechClass& mechClass, const WeaponDef& blade, const HitTarget& dummy) {
    BladeRig rig(PlaceMech(mechClass).State(), blade, {&dummy, 1});
    // One step without the trigger lets the weapon find the dummy first. This state stays out of
    // the list of changes, so the InReach found there later is the one after the cooldown.
    rig.Step();
    const WeaponState before = rig.State();
    CheckReport(checker, fmt::format("before: {} (a dummy 10 m ahead)", WeaponStateName(before)),
                before == WeaponState::InReach);

    std::vector<StateChange> changes;
    std::string text;
    for (float time = 0; time < 3; time += kCheckStep) {
        rig.Step(time == 0);
        const WeaponState state = rig.State();
        // Only changes are kept. A state that comes back later gets a second entry, but TimeOf
        // gives the first.
        if (!changes.empty() && changes.back().State == state) continue;
        text += fmt::format("{}{} at {:.2f} s", changes.empty() ? "" : ", ", WeaponStateName(state), time);
        changes.push_back({state, time});
    }
    // The slack is a little over two steps of 1/120 s, as a change can only be seen at a step.
    const auto comesAt = [&](WeaponState state, float time) { return std::abs(TimeOf(changes, state) - time) < 0.02f; };
    const float windingUp = TimeOf(changes, WeaponState::WindingUp);
    const float struck = blade.WindUpSeconds + blade.StrikeSeconds;
    // With the test blade the strike is due at 0.35 s, the recovery at 0.35 + 0.25 = 0.6 s, the
    // reloading at 1.1 s and the next readiness at 2.5 s. The cooldown thus counts from the start
    // of the swing, not from the end of the recovery.
    CheckReport(checker, fmt::format("the weapon list through a swing: {}", text),
                windingUp >= 0 && windingUp < 0.01f && comesAt(WeaponState::Striking, blade.WindUpSeconds) &&
                    comesAt(WeaponState::Recovering, struck) &&
                    comesAt(WeaponState::Reloading, struck + blade.RecoverySeconds) &&
                    comesAt(WeaponState::InReach, blade.CooldownSeconds));
    CheckReport(checker, fmt::format("one hit in the swing ({}), none while recovering or reloading", rig.Hits),
                rig.Hits == 1);
    CheckMelee(checker, "heat made by the swing (at its start)", rig.Weapons.HeatGenerated, blade.HeatPerShot);
    // The rig's Step doesn't call Heat.Update, as ReactorMech::Step does, so the 8 heat of the
    // swing can still be compared after 3 s.
    CheckMelee(checker, "the mech's heat: up by the swing's", rig.Heat.Heat, blade.HeatPerShot);
}

void CheckHeldBack(Checker& checker, const MechClass& mechClass, const WeaponDef& blade, const HitTarget& dummy) {
    const MechController mech = PlaceMech(mechClass);
    BladeRig held(mech.State(), blade);
    // The trigger stays down in every step. With a cooldown of 2.5 s the third swing starts at 5
    // s, so the run goes on a little longer to let it begin, and ends well before a fourth at 7.5
    // s.
    for (float time = 0; time < 5.1f; time += kCheckStep) held.Step(true);
    CheckReport(checker, fmt::format("held for 5.1 s: swings at 0, 2.5 and 5 s: {}", held.Swings), held.Swings == 3);

    BladeRig hot(mech.State(), blade, {&dummy, 1}), warm(mech.State(), blade, {&dummy, 1});
    hot.Heat.Heat = 95;
    hot.Swing();
    warm.Heat.Heat = 85;
    warm.Swing();
    // A separate rig is read right after its first step with the trigger down, since the hot one
    // has already run through the full length of a swing.
    BladeRig lit(mech.State(), blade);
    lit.Heat.Heat = 95;
    lit.Step(true);
    const auto nameOf = [](const BladeRig& rig) { return rig.Swings > 0 ? "swung" : "held"; };
    CheckReport(checker,
                fmt::format("at 95 heat no swing ({}), the list says {}; at 85 it swings ({})", nameOf(hot),
                            WeaponStateName(lit.State()), nameOf(warm)),
                hot.Swings == 0 && hot.Hits == 0 && lit.State() == WeaponState::TooHot && warm.Swings > 0 &&
                    warm.Hits == 1);

    MechHealth health;
    health.Reset(mechClass);
    // Armour and structure together are just what it takes to destroy the arm in one hit.
    health.ApplyDamage(MechSection::RightArm, MechFacing::Front, mechClass.ArmArmor + mechClass.ArmStructure,
                       DamageType::Ballistic);
    BladeRig armless(mech.State(), blade, {&dummy, 1});
    // The rig keeps only a pointer, so the health has to outlive it.
    armless.Health = &health;
    armless.Swing();
    CheckReport(checker, "a destroyed right arm's blade doesn't swing", armless.Swings == 0 && armless.Hits == 0);

    BladeRig failing(mech.State(), blade, {&dummy, 1});
    failing.Step(true);
    // The shutdown comes one step into a wind-up of 0.35 s. The second that follows is longer than
    // wind-up and strike together, 0.6 s, so a swing that went on would have landed its hit by
    // then.
    failing.Mech.PowerDown();
    for (float time = 0; time < 1; time += kCheckStep) failing.Step();
    // The phase is read from the mount itself, because State also takes the stance into account
    // and wouldn't show whether the blade is still moving.
    const SwingPhase phase = failing.Weapons.Mounts.front().Phase;
    const bool moves = phase == SwingPhase::WindUp || phase == SwingPhase::Strike;
    CheckReport(checker,
                fmt::format("shut down in the wind-up: no hit ({}), the list says {}", failing.Hits,
                            moves ? WeaponStateName(phase == SwingPhase::WindUp ? WeaponState::WindingUp
                                                                                : WeaponState::Striking)
                                  : "shut down"),
                failing.Hits == 0 && !moves);
}

// ---- Reach and arc -------------------------------------------------------------------------------------------------

/// How near the target comes to the right shoulder anywhere within the arc; very far when it doesn't.
float NearestInArc(const MechState& mech, float halfArc, const HitTarget& target) {
    const DirectX::XMFLOAT3 shoulder = ShoulderPoint(mech, MechSection::RightArm);
    const float pitch = Limit(mech.AimPitch, -25, 25) * kRadiansPerDegree;
    float nearest = 1e9f;
    // One ray for each quarter of a degree: a half arc of 50 degrees takes 401 rays. The extra
    // 0.001 keeps the ray at the far edge when the summed angle lands slightly above it.
    for (float angle = -halfArc; angle <= halfArc + 0.001f; angle += 0.25f) {
        const GroundVector way = ForwardOf(mech.TorsoHeading + angle) * std::cos(pitch);
        // The ground part was shortened by the cosine of the pitch, so together with the sine the
        // direction keeps a length of 1 and the distance comes out in metres. A positive pitch
        // looks down.
        const auto hit = CastRay(shoulder, {way.X, -std::sin(pitch), way.Z}, 100, nullptr, {&target, 1});
        if (hit) nearest = std::min(nearest, hit->Distance);
    }
    return nearest;
}

// Each call gets its own rig, so no cooldown or heat from an earlier swing can hold this one back.
int CountHits(const MechState& mech, const WeaponDef& blade, const TargetMech& dummy) {
    BladeRig rig(mech, blade, {&dummy.Target, 1});
    rig.Swing();
    return rig.Hits;
}

void CheckReach(Checker& checker, const MechState& mech, const WeaponDef& blade) {
    float farthestHit = 0, nearestMiss = 1e9f;
    int agreeing = 0, counted = 0;
    // That makes 49 dummies, from well within reach to well beyond it. The distance runs to the
    // middle of the dummy, while the gap runs from the shoulder to the nearest section a ray
    // meets, and only the gap is compared with the reach.
    for (float distance = 6; distance <= 18; distance += 0.25f) {
        const TargetMech dummy = MakeDummy(mech.Class, distance);
        const float gap = NearestInArc(mech, blade.Arc * 0.5f, dummy.Target);
        const bool hits = CountHits(mech, blade, dummy) == 1;
        if (std::abs(gap - blade.Reach) < 0.05f) continue; // too close to call
        ++counted;
        // A miss beyond the reach agrees just as a hit within it does: a gap of 9.2 m against a
        // reach of 9 m counts when nothing was hit.
        agreeing += hits == (gap <= blade.Reach);
        if (hits)
            farthestHit = std::max(farthestHit, gap);
        else
            nearestMiss = std::min(nearestMiss, gap);
    }
    // More than 30 counted samples keep the check from passing on next to nothing. The margins of
    // 0.3 m are the spacing of 0.25 m plus the 0.05 m left out around the reach, so one sample
    // should fall into each: above 8.7 up to 9 m for the farthest hit, above 9 and below 9.3 m for
    // the nearest miss.
    CheckReport(checker,
                fmt::format("reach: a dummy ahead at 6 to 18 m: the swing lands exactly when a section is within "
                            "{:.0f} m of the shoulder ({} of {}); the farthest hit {:.2f} m, the nearest miss {:.2f} m",
                            blade.Reach, agreeing, counted, farthestHit, nearestMiss),
                agreeing == counted && counted > 30 && farthestHit > blade.Reach - 0.3f && farthestHit <= blade.Reach &&
                    nearestMiss > blade.Reach && nearestMiss < blade.Reach + 0.3f);
}

void CheckArc(Checker& checker, const MechState& mech, const WeaponDef& blade) {
    const float half = blade.Arc * 0.5f;
    bool fits = true;
    std::string bearings;
    for (int bearing = -180; bearing < 180; bearing += 10) {
        const TargetMech dummy = MakeDummy(mech.Class, 10, static_cast<float>(bearing));
        const int hits = CountHits(mech, blade, dummy);
        if (hits == 1) bearings += fmt::format("{}{}", bearings.empty() ? "" : " ", bearing);
        // The two tests leave a band at the edge where either result will do. For an arc of 100
        // degrees, a dummy within 8.95 m inside 49 degrees to a side has to be hit, and one with
        // nothing within 9.05 m inside 53 degrees must not be.
        if (NearestInArc(mech, half - 1, dummy.Target) <= blade.Reach - 0.05f && hits != 1) fits = false;
        if (NearestInArc(mech, half + 3, dummy.Target) > blade.Reach + 0.05f && hits != 0) fits = false;
    }
    // At least one bearing has to be hit, or a swing and a fan of rays that both found nothing
    // would agree all round.
    CheckReport(checker,
                fmt::format("arc: a dummy 10 m out all round: hit only from inside the {:.0f} degree arc (at {} "
                            "degrees)",
                            blade.Arc, bearings),
                fits && !bearings.empty());

    const auto hitsAt = [&](const MechState& from, float bearing) {
        // The dummy is a temporary that lives until the call has returned, which is long enough
        // because the rig that points at it is gone by then.
        return CountHits(from, blade, MakeDummy(mech.Class, 10, bearing));
    };
    CheckReport(checker,
                "a dummy ahead is hit, one beside on the far side (left of the right arm's swing) or behind isn't",
                hitsAt(mech, 0) == 1 && hitsAt(mech, -90) == 0 && hitsAt(mech, 180) == 0);

    MechController twisted = mech;
    // The turn is given in one step only. The 3 s without input that follow leave the torso time
    // to come round to it.
    twisted.Update(kCheckStep, {.AimYawDelta = 70}, {}, kOpenGround);
    DriveFor(twisted, 3);
    // Wrapped, so that headings on either side of the turnover still give the short way: 10 - 300
    // = -290 becomes 70.
    const float twist = Wrap180(twisted.State().TorsoHeading - twisted.State().LegHeading);
    const int there = hitsAt(twisted.State(), 70), ahead = hitsAt(twisted.State(), 0);
    // The bearings count from the origin and not from the torso. After the twist, 0 degrees lies
    // 70 to the side of the torso, outside the half arc of 50.
    CheckReport(checker,
                fmt::format("torso twisted {:.0f} degrees: the dummy that way is hit ({}), the one straight ahead "
                            "isn't ({})",
                            twist, there, ahead),
                std::abs(twist - 70) <= 0.5f && there == 1 && ahead == 0);
}

void CheckTargetChoice(Checker& checker, const MechState& mech, const WeaponDef& blade) {
    const auto inReach = [&](float distance) {
        const TargetMech dummy = MakeDummy(mech.Class, distance);
        return MeleeTargetInReach(mech, MechSection::RightArm, blade, {.Targets = {&dummy.Target, 1}, .OwnId = 1});
    };
    CheckReport(checker, "in reach: a dummy 10 m ahead yes, 16 m no", inReach(10) && !inReach(16));

    // Both stand equally far out, 25 degrees to either side. The left one keeps the default id of
    // 7 and comes first in the list, so simply taking the first target would show up as a 7.
    const TargetMech left = MakeDummy(mech.Class, 10, -25), right = MakeDummy(mech.Class, 10, 25, 0, 8);
    // Copied targets still point at the boxes inside left and right, so both dummies have to
    // outlive the rig.
    const std::array targets{left.Target, right.Target};
    BladeRig rig(mech, blade, targets);
    rig.Swing();
    CheckReport(checker,
                fmt::format("two dummies in the arc: one hit ({}), on the right-hand one (id {})", rig.Hits,
                            rig.LastHit.TargetId),
                rig.Hits == 1 && rig.LastHit.TargetId == 8);
}

} // namespace

int RunMeleeChecks(const CheckRun& run) {
    Checker checker{"Melee"};
    const std::optional<WeaponDef> blade = LoadWeaponDef("TestBlade"), shield = LoadWeaponDef("TestShield"),
                                   shoulder = LoadWeaponDef("TestShoulderShield"), laser = LoadWeaponDef("Laser");
    const bool loaded = blade && shield && shoulder && laser;
    CheckReport(checker, "the test blade, shield and shoulder shield files load", loaded);
    // The definitions are dereferenced from here on, so nothing further can run without all four.
    if (!loaded) return checker.Failures;

    const MechClass medium = run.Medium();
    const MechController mech = PlaceMech(medium);
    // This dummy is shared by two checks and has to stay alive through both, because its target
    // points at its boxes.
    const TargetMech dummy = MakeDummy(medium, 10);
    CheckWeaponFiles(checker, *blade, *shield, *shoulder);
    CheckStates(checker, medium, *blade, dummy.Target);
    CheckHeldBack(checker, medium, *blade, dummy.Target);
    CheckReach(checker, mech.State(), *blade);
    CheckArc(checker, mech.State(), *blade);
    CheckTargetChoice(checker, mech.State(), *blade);
    CheckStrikes(checker, medium, *blade);
    CheckMeleePower(checker, medium, *blade);
    CheckHitEffects(checker, medium, *blade);
    CheckShields(checker, medium, *blade, *shield, *shoulder, *laser);
    CheckShieldBash(checker, medium, *shield, *shoulder);
    if (checker.Failures == 0) LogGame("Melee: all checks pass");
    return checker.Failures;
}
