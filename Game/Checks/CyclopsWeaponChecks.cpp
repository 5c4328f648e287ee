/*
 * Measures the Cyclops's gun, axe, shield and eye against fixed design numbers. The entry point
 * loads the three weapon definitions and, once it has them all, first compares their fields with
 * the design and then fires, swings and blocks with those same definitions in small simulations.
 * Each simulation sets up its own mechs and weapons, so no heat, ammunition or shield charge
 * carries over from one to the next. The eye needs no weapon file and is checked in either case.
 */
#include "Checks/CyclopsChecks.h"

#include "Checks/ClassFixtures.h"
#include "Checks/GunFixtures.h"
#include "Checks/MeleeFixtures.h"

#include "Combat/MechHits.h"
#include "Combat/WeaponState.h"
#include "Mech/EyeTracker.h"
#include "Mech/Loadout.h"

using DirectX::XMFLOAT3;

// The Cyclops's machine gun, heat axe and shoulder shield, and its eye.

namespace {

// The order matters: CheckCyclopsWeapons fills the fields by position, and as all three have the
// same type, a swapped pair would still compile.
struct CyclopsArms {
    WeaponDef Gun, Axe, Shield;
};

// The comparisons are exact, so retuning a weapon file means changing the number here as well,
// along with the message that quotes it.
void CheckDesigns(Checker& checker, const CyclopsArms& arms) {
    const WeaponDef &gun = arms.Gun, &axe = arms.Axe, &shield = arms.Shield;
    CheckReport(checker,
                "machine gun: a ballistic gun, 5 a round, a round every 0.15 s, 60-round drums, 3.5 s to reload, 600 "
                "rounds, 1 heat a round growing to x1.5 in a long burst (#186), light rounds",
                gun.Is(WeaponKind::Shell) && gun.DamageType == 0 && gun.Damage == 5 && gun.CooldownSeconds == 0.15f &&
                    gun.Magazine == 60 && gun.ReloadSeconds == 3.5f && gun.Ammo == 600 && gun.HeatPerShot == 1 &&
                    gun.SustainedHeatGrowth == 0.1f && gun.SustainedHeatMax == 1.5f);
    CheckReport(checker, "heat axe: melee, 110 damage, 8.5 m reach, a 90 degree arc, 18 heat into the target on a hit",
                axe.Is(WeaponKind::Melee) && axe.DamageType == 3 && axe.Damage == 110 && axe.Reach == 8.5f &&
                    axe.Arc == 90 && axe.HitHeat == 18);
    CheckReport(checker,
                "shoulder shield: passive, a 140 pool, its own side (120 degrees turned 90 out), its side's torso and "
                "arm only",
                shield.Is(WeaponKind::Shield) && shield.Passive && shield.SideOnly && shield.ShieldArmor == 140 &&
                    shield.BlockArc == 120 && shield.BlockOffset == 90 && !shield.CoversLegs);
    const std::vector<WeaponMount> loadout = CyclopsLoadout();
    // Matches a mount by weapon name and slot. It indexes the loadout without a bounds check, so
    // the condition below tests for three mounts before it calls this.
    const auto carries = [&](std::size_t i, const WeaponDef& weapon, int slot) {
        return loadout[i].Def.Name == weapon.Name && loadout[i].Slot == slot;
    };
    CheckReport(checker,
                "its loadout: the machine gun on the right arm (group 1), the heat axe on the left (group 3), the "
                "shield on the right shoulder",
                loadout.size() == 3 && carries(0, gun, MechSection::RightArm) && loadout[0].Group == 1 &&
                    carries(1, axe, MechSection::LeftArm) && loadout[1].Group == 3 &&
                    carries(2, shield, MechSection::RightTorso));
}

// Holds the trigger for 140 s, long enough to empty the gun: ten drums of 8.85 s with nine reloads
// of 3.5 s between them take about 120 s. Samples taken as the 30th and 60th rounds leave describe
// the first drum; the rate and the reload gap come from the list of shot times.
void CheckHeldGun(Checker& checker, const MechClass& cyclops, const WeaponDef& gun) {
    GunStand stand(cyclops, gun);
    const WeaponMount& mount = stand.Weapons.Mounts.front();
    std::vector<float> shots;
    float drumHeat = 0, peak = 0;
    WeaponState afterDrum = WeaponState::Ready;
    int halfDrum = -1;
    bool heavy = false;
    for (float time = 0; time < 140; time += kCheckStep) {
        const std::size_t before = shots.size();
        // Step gives the number of rounds fired, so the time goes in once for each round and not
        // at all in a step without one.
        shots.insert(shots.end(), static_cast<std::size_t>(stand.Step(true)), time);
        heavy |= stand.Weapons.HeavyShotThisFrame;
        peak = std::max(peak, stand.Heat.Heat);
        // Comparing the counts before and after the step catches the crossing exactly once, even
        // if a step were to fire two rounds. With 30 of the 60 gone, the mount must show 30 still
        // loaded.
        if (before < 30 && shots.size() >= 30) halfDrum = mount.Loaded;
        if (before < 60 && shots.size() >= 60) {
            // HeatGenerated is a running total, so it has to be read as the 60th round leaves to
            // stand for one drum.
            drumHeat = stand.Weapons.HeatGenerated;
            afterDrum = WeaponStateOf(mount, nullptr, false);
        }
        stand.Heat.StepShutdown(kCheckStep, 0, 1, false);
        // Without this, peak could include heat left over from earlier drums, and the 20 to 30
        // range below is meant for a single one.
        if (WeaponSystem::IsReloading(mount)) stand.Heat.Heat = 0; // each drum starts cold
    }
    // The lines below read shots[60], so there must be at least 61 entries.
    if (shots.size() <= 60) return CheckReport(checker, "machine gun held: more than one drum", false);

    // Sixty rounds have 59 gaps between them: at 0.15 s each they span 8.85 s, which gives 6.67
    // rounds and about 33 damage a second. The gap from the 60th to the 61st round is the reload.
    const float drumSeconds = shots[59] - shots[0], rate = 59 / drumSeconds, gap = shots[60] - shots[59];
    const WeaponState end = WeaponStateOf(mount, nullptr, false);
    CheckReport(checker,
                fmt::format("machine gun held: {} rounds, {:.2f} a second in a drum ({:.0f} damage a second), {:.2f} s "
                            "between drums, then {}",
                            shots.size(), rate, rate * gun.Damage, gap, WeaponStateName(end)),
                shots.size() == 600 && IsNear(rate, 1 / gun.CooldownSeconds, 0.35f) &&
                    IsNear(gap, gun.ReloadSeconds, 0.03f) && afterDrum == WeaponState::Reloading && halfDrum == 30 &&
                    end == WeaponState::Empty);
    // The drum's heat must lie strictly between 60, which would mean no growth, and 90, which
    // would mean x1.5 on every round. The rate divides by one cooldown more than the drum's span,
    // 8.85 + 0.15 = 9 s, so that each of the 60 rounds has its interval.
    CheckReport(
        checker,
        fmt::format("heat (#186): a drum makes {:.1f} heat ({:.1f} a second firing, over the {:.0f} a second it "
                    "sheds at rest; 60 rounds x {:.3g} growing to x{:.3g}); one drum standing from cold peaks "
                    "at {:.1f}",
                    drumHeat, drumHeat / (drumSeconds + gun.CooldownSeconds), cyclops.HeatDissipationRest,
                    gun.HeatPerShot, gun.SustainedHeatMax, peak),
        drumHeat > 60 * gun.HeatPerShot && drumHeat < 60 * gun.HeatPerShot * gun.SustainedHeatMax &&
            cyclops.HeatDissipationRest < gun.HeatPerShot / gun.CooldownSeconds && peak >= 20 && peak <= 30);
    CheckReport(checker, "its rounds aren't the cannon's (no heavy rumble, heard less far)", !heavy);
}

// Fires a burst of known length and matches rounds, hits, damage and impacts against each other.
// One round in ten may miss, but each hit must bring the gun's full damage and a small impact.
void CheckBurst(Checker& checker, const MechClass& cyclops, const WeaponDef& gun) {
    MechController shooter = PlaceMech(cyclops);
    const TargetMech target(cyclops, {0, 0, 100}, 180);
    WeaponSystem weapons;
    weapons.SetMounts({MakeMount(gun, MechSection::RightArm, 1)});
    int rounds = 0, hits = 0, light = 0;
    float damage = 0;
    const ShotWorld world{
        nullptr, {&target.Target, 1}, -1, {}, [&](const Hit&, float amount, DamageType type, const WeaponDef&) {
            ++hits;
            if (type == DamageType::Ballistic) damage += amount;
        }};
    // The trigger is released at 1.45 s: rounds leave at 0, 0.15 and so on up to 1.35 s, which
    // makes ten, and the eleventh would be due at 1.5 s. The loop runs on for another second so
    // that later hits would still count.
    for (float time = 0; time < 2.5f; time += kCheckStep) {
        weapons.Update(kCheckStep, shooter, nullptr, {.Group1 = time < 1.45f}, {0, 7.5f, 100}, world);
        rounds += weapons.ShotsThisFrame;
        for (const ShotImpact& impact : weapons.Impacts) light += impact.HitTarget && impact.Small;
    }
    CheckReport(checker,
                fmt::format("a burst at a mech 100 m out: {} rounds, {} hits, {:.0f} ballistic damage, {} light "
                            "impacts",
                            rounds, hits, damage, light),
                rounds == 10 && hits > 8 && IsNear(damage, static_cast<float>(hits) * gun.Damage, 0.01f) &&
                    light == hits);
}

void CheckAxe(Checker& checker, const MechClass& cyclops, const WeaponDef& axe) {
    const MechClass medium = DesignClass("Medium");
    const TargetMech target(medium, {0, 0, 8}, 180);
    MechHealth health;
    MechHeat heat;
    health.Reset(medium);
    heat.Reset(medium);
    float taken = 0;
    BladeRig rig(PlaceMech(cyclops).State(), axe, {&target.Target, 1}, MechSection::LeftArm);
    // This must be set before the swing, because it is what turns the reported hit into damage and
    // heat on the target. Adding armour and structure together keeps the total right even if the
    // blow goes through the armour.
    rig.OnHit = [&](const Hit& hit, float damage, DamageType type, const WeaponDef& weapon) {
        const DamageResult result =
            ApplyMeleeHit(health, nullptr, hit, damage, type, target.Mech.State().TorsoHeading, nullptr);
        taken += result.ArmourTaken + result.StructureTaken;
        heat.AddHeat(HitHeat(result, damage, weapon), HeatSource::Weapons);
    };
    rig.Swing();
    const float cost = rig.Weapons.HeatGenerated;
    // The target's heat may be anywhere from the axe's own 18 up to 23, since HitHeat also takes
    // the damage result into account. The swing's cost is the attacker's heat and is compared
    // separately.
    CheckReport(checker,
                fmt::format("heat axe on a mech 8 m ahead: {} hit, {:.0f} damage, {:.0f} heat into the target ({:.0f} "
                            "burst); {:.0f} heat to swing",
                            rig.Hits, taken, heat.Heat, axe.HitHeat, cost),
                rig.Hits == 1 && IsNear(taken, axe.Damage, 0.5f) && heat.Heat >= axe.HitHeat - 0.01f &&
                    heat.Heat <= axe.HitHeat + 5.01f && IsNear(cost, axe.HeatPerShot, 0.01f));
}

void CheckShoulderShield(Checker& checker, const MechClass& cyclops, const WeaponDef& shield) {
    // Each shot gets a new rig, so the shield's pool has lost nothing to the shots before it. A
    // shot does 30, well under the pool of 140, so a block absorbs all of it.
    const auto absorbed = [&](float bearing, int section) {
        ShieldRig rig(cyclops, {MakeMount(shield, MechSection::RightTorso, 0)});
        rig.Step();
        return rig.TakeFrom(bearing, section, 30).ShieldAbsorbed;
    };
    // The arc is 120 degrees wide and turned 90 to the right, so it covers bearings from 30 to
    // 150. The shots from 90 and 60 fall inside it; those from 0 and -90 fall outside.
    const float torso = absorbed(90, MechSection::RightTorso), arm = absorbed(60, MechSection::RightArm);
    const float front = absorbed(0, MechSection::RightTorso), left = absorbed(-90, MechSection::RightTorso);
    // These two come from inside the arc, so it is the section struck that must rule the shield
    // out.
    const float other = absorbed(90, MechSection::LeftTorso), centre = absorbed(90, MechSection::CenterTorso);
    CheckReport(checker,
                fmt::format("shoulder shield (right): from the right on the right torso {:.0f}, right arm {:.0f}; from "
                            "the front {:.0f}, the left {:.0f}; the left torso {:.0f}, the center {:.0f}",
                            torso, arm, front, left, other, centre),
                torso == 30 && arm == 30 && front == 0 && left == 0 && other == 0 && centre == 0);
}

// ---- The eye -------------------------------------------------------------------------------------------------------

XMFLOAT3 TargetAt(float bearing) {
    const XMFLOAT3 point = PointAt(100, bearing);
    return {point.x, 8, point.z};
}

// Checks the eye first with a target and then without one. Yaw is measured from the torso, which
// keeps heading 0 except in the last sweep.
void CheckMonoEye(Checker& checker) {
    constexpr XMFLOAT3 kEye{0, 11, 0};
    constexpr float kTrackEnd = 75;
    const auto follow = [&](EyeTracker& eye, float bearing, int steps) {
        for (int i = 0; i < steps; ++i) TrackEye(eye, kCheckStep, 0, kEye, TargetAt(bearing));
    };
    EyeTracker eye;
    // A single step of 0.1 s has to cover the whole 50 degrees; the finer steps after it show that
    // the eye then stays there without drifting.
    TrackEye(eye, 0.1f, 0, kEye, TargetAt(50));
    const float snapped = eye.Yaw;
    follow(eye, 50, 30);
    const float held = eye.Yaw;
    const bool locked = eye.Tracking && eye.Locked;
    // A target at 120 lies beyond the track's end at 75, so the eye must stop there and drop its
    // lock.
    follow(eye, 120, 120);
    CheckReport(checker,
                fmt::format("mono-eye: a target 50 degrees right: it snaps to it within 0.1 s ({:.0f}, #145), then "
                            "stays on it ({:.1f}, {}); one at 120: the track's end, {:.0f}, not locked",
                            snapped, held, locked ? "locked" : "not locked", eye.Yaw),
                IsNear(snapped, 50, 0.5f) && IsNear(held, 50, 0.5f) && locked && IsNear(eye.Yaw, kTrackEnd, 0.5f) &&
                    !eye.Locked);

    EyeTracker idle;
    const auto sweep = [&](float heading, const std::optional<float>& look) {
        // The range starts at the yaw the eye already has, and both sweeps use the same eye. The
        // second therefore includes the point where the first one stopped, so changing the 8 s can
        // shift its lower limit.
        std::pair range{idle.Yaw, idle.Yaw};
        for (float time = 0; time < 8; time += kCheckStep) {
            TrackEye(idle, kCheckStep, heading, kEye, std::nullopt, look);
            range = {std::min(range.first, idle.Yaw), std::max(range.second, idle.Yaw)};
        }
        return range;
    };
    const auto [low, high] = sweep(0, std::nullopt);
    const bool searches = !idle.Tracking;
    // The look direction is a world heading: 120 with the torso at 30 is 90 to the right, past the
    // track's end. The expected range of -45 to 75 is still 120 degrees wide, like the free sweep,
    // but centred on 15 so that it fits the track.
    const auto [aboutLow, aboutHigh] = sweep(30, 120);
    CheckReport(checker,
                fmt::format("mono-eye with nothing to follow: it sweeps {:.0f} to {:.0f} degrees ({}); about a "
                            "direction 90 right, {:.0f} to {:.0f} (the track ends at {:.0f})",
                            low, high, searches ? "searching" : "not searching", aboutLow, aboutHigh, kTrackEnd),
                searches && IsNear(low, -60, 0.5f) && IsNear(high, 60, 0.5f) && IsNear(aboutHigh, kTrackEnd, 0.5f) &&
                    IsNear(aboutLow, -45, 0.5f));
}

} // namespace

void CheckCyclopsWeapons(Checker& checker, const MechClass& cyclops) {
    const std::optional<WeaponDef> gun = LoadWeaponDef("MachineGun"), axe = LoadWeaponDef("HeatAxe"),
                                   shield = LoadWeaponDef("CyclopsShield");
    const bool complete = gun && axe && shield;
    CheckReport(checker, "its weapon files load (MachineGun, HeatAxe, CyclopsShield)", complete);
    // The checks inside dereference all three definitions, so one failed load skips the lot and
    // leaves the failed report above to show it.
    if (complete) {
        CheckDesigns(checker, {*gun, *axe, *shield});
        CheckHeldGun(checker, cyclops, *gun);
        CheckBurst(checker, cyclops, *gun);
        CheckAxe(checker, cyclops, *axe);
        CheckShoulderShield(checker, cyclops, *shield);
    }
    CheckMonoEye(checker);
}
