/*
 * Checks the Paragon from its data files through to its behaviour: class numbers, loadout, fire,
 * shield, body, and its use as an enemy mech. RunParagonChecks loads the class and the loadout
 * first and stops if either fails, because the later checks read through both. Weapon behaviour is
 * measured, not read off the files: Fired and ShieldRig run small fights in steps, and the results
 * are held against the weapon's own numbers. Each fight sets up its own mechs and weapons, so
 * heat, ammo and damage don't carry over from one measurement to another.
 */
#include "Checks/PatrolChecks.h"

#include "Checks/ClassFixtures.h"
#include "Checks/MeleeFixtures.h"

#include "AI/EnemyMech.h"
#include "Bodies/MechBody.h"
#include "Combat/PlayerTriggers.h"
#include "Combat/WeaponState.h"
#include "Mech/BodyGeometry.h"
#include "Mech/GameLog.h"
#include "Mech/Loadout.h"
#include "Platform/Math/DirectXMath.h"
#include "View/SceneView.h"

using DirectX::XMFLOAT3;
using namespace MechSection;

// Gives the highest world Y that the parts reach, taking each as a unit cube placed by its World
// matrix. Half the sum of the absolute Y terms of the three axes is the cube's reach upwards, also
// when it is turned. An upright part 2 m high at Y = 5 has a reach of 1 and a top of 6. Without
// parts the result is -1e9.
float TopOf(const GreyboxParts& parts) {
    float top = -1e9f;
    for (const GreyboxPart& part : parts) {
        const DirectX::XMFLOAT4X4& m = part.World;
        const float reach = (std::abs(m.m[0][1]) + std::abs(m.m[1][1]) + std::abs(m.m[2][1])) / 2;
        top = std::max(top, m.m[3][1] + reach);
    }
    return top;
}

namespace {

/// The Paragon's weapons; null for one that its loadout lacks.
struct ParagonArms {
    // The pointers lead into the given vector, so it must outlive this object and must not grow or
    // shrink meanwhile. Names have to match exactly, and the first mount with the name wins.
    explicit ParagonArms(const std::vector<WeaponMount>& mounts) {
        // The return type is spelled out because the two returns, a pointer and nullptr, wouldn't
        // deduce to one type.
        const auto find = [&](std::string_view name) -> const WeaponMount* {
            for (const WeaponMount& mount : mounts)
                if (mount.Def.Name == name) return &mount;
            return nullptr;
        };
        Rifle = find("Beam Rifle");
        Guns = find("Head Guns");
        Blade = find("Beam Blade");
        Shield = find("Arm Shield");
    }
    const WeaponMount *Rifle, *Guns, *Blade, *Shield;
};

void CheckClass(Checker& checker, std::span<const MechClass> classes, const MechClass& p, const MechClass& m) {
    // Held against StandardClass("Paragon") with exact equality, so a change to one of these
    // numbers in the class file needs the same change in the code's standard class, and the other
    // way round.
    constexpr float MechClass::*kDrive[] = {&MechClass::Height,
                                            &MechClass::Mass,
                                            &MechClass::TopSpeedKmh,
                                            &MechClass::ReverseSpeedKmh,
                                            &MechClass::AccelerationSeconds,
                                            &MechClass::LegTurnRate,
                                            &MechClass::TorsoTwistRange,
                                            &MechClass::TorsoTwistRate,
                                            &MechClass::StrideLength,
                                            &MechClass::StepOverHeight};
    const MechClass design = StandardClass("Paragon");
    CheckReport(checker,
                fmt::format("class file: {:.0f} m, {:.0f} t, {:.0f} km/h, legs {:.0f} deg/s, twist +/-{:.0f} at {:.0f} "
                            "deg/s (spec 13 m, 60 t)",
                            p.Height, p.Mass, p.TopSpeedKmh, p.LegTurnRate, p.TorsoTwistRange, p.TorsoTwistRate),
                p.Height == 13 && p.Mass == 60 &&
                    std::ranges::all_of(kDrive, [&](auto number) { return p.*number == design.*number; }));
    // Acceleration is the time it takes, so here the smaller number is the better one. The armor
    // must equal the medium's exactly, section by section.
    CheckReport(checker,
                "faster and more agile than the medium (top speed, acceleration, leg turn, twist rate and range), "
                "medium armor",
                p.TopSpeedKmh > m.TopSpeedKmh && p.LegTurnRate > m.LegTurnRate && p.TorsoTwistRate > m.TorsoTwistRate &&
                    p.TorsoTwistRange > m.TorsoTwistRange && p.AccelerationSeconds < m.AccelerationSeconds &&
                    p.CenterTorsoArmor == m.CenterTorsoArmor && p.HeadArmor == m.HeadArmor &&
                    p.ArmArmor == m.ArmArmor && p.LegsArmor == m.LegsArmor);

    // Not the same list as kDrive: it leaves out StepOverHeight and adds WindUpSeconds,
    // BrakeFraction and FullSpeedTurn.
    constexpr float MechClass::*kWalk[] = {&MechClass::Height,
                                           &MechClass::Mass,
                                           &MechClass::TopSpeedKmh,
                                           &MechClass::ReverseSpeedKmh,
                                           &MechClass::AccelerationSeconds,
                                           &MechClass::LegTurnRate,
                                           &MechClass::TorsoTwistRange,
                                           &MechClass::TorsoTwistRate,
                                           &MechClass::StrideLength,
                                           &MechClass::WindUpSeconds,
                                           &MechClass::BrakeFraction,
                                           &MechClass::FullSpeedTurn};
    constexpr const char* kOrder[] = {"Light", "Medium", "Heavy", "Paragon"};
    // The size test guards classes[i] in the loop below. Classes after the fourth are allowed and
    // not looked at.
    bool inOrder = classes.size() >= 4;
    for (std::size_t i = 0; i < 4 && inOrder; ++i) {
        inOrder = classes[i].Name == kOrder[i];
        // The Paragon is tested for its place only; its numbers are checked above, and unlike the
        // first three it must have a loadout file.
        if (i == 3) break;
        const MechClass standard = StandardClass(kOrder[i]);
        inOrder = inOrder && !LoadoutExists(kOrder[i]) &&
                  std::ranges::all_of(kWalk, [&](auto number) { return classes[i].*number == standard.*number; });
    }
    CheckReport(checker,
                fmt::format("{} classes: Light, Medium, Heavy first (keys 1-3) with their #4 numbers and the prototype "
                            "loadout, then the Paragon",
                            classes.size()),
                inOrder);
}

void CheckLoadout(Checker& checker, const std::vector<WeaponMount>& mounts) {
    const ParagonArms arms(mounts);
    const bool complete = arms.Rifle && arms.Guns && arms.Blade && arms.Shield;
    // Slot and group together. The shield is tested for its slot alone, further down, as its group
    // isn't part of the check.
    const auto sits = [](const WeaponMount& mount, int slot, int group) {
        return mount.Slot == slot && mount.Group == group;
    };
    // complete stands first in the condition, so the mounts are read only when all four pointers
    // are set. With exactly 4 mounts, there can be no extra weapon beside the four named.
    CheckReport(checker,
                fmt::format("loadout: {} mounts: the beam rifle (right arm, group 1), head guns (head, 2), beam blade "
                            "(right arm, 3), arm shield (left arm)",
                            mounts.size()),
                complete && mounts.size() == 4 && sits(*arms.Rifle, RightArm, 1) && sits(*arms.Guns, Head, 2) &&
                    sits(*arms.Blade, RightArm, 3) && arms.Shield->Slot == LeftArm);
    // From here on the four mounts are read without a test.
    if (!complete) return;
    const auto laser = LoadWeaponDef("Laser"), cannon = LoadWeaponDef("Cannon"), test = LoadWeaponDef("TestBlade");
    if (!laser || !cannon || !test)
        return CheckReport(checker, "the laser, cannon and test blade files load (to compare with)", false);

    const WeaponDef &rifle = arms.Rifle->Def, &guns = arms.Guns->Def, &blade = arms.Blade->Def,
                    &shield = arms.Shield->Def;
    // The laser is the yardstick, so tuning the laser up can fail this check with the rifle
    // unchanged. DamageType is a plain number in the weapon's data; CheckFire and CheckBlade
    // confirm that the 1 of the rifle and the blade arrives as DamageType::Energy.
    CheckReport(checker,
                fmt::format("beam rifle: an energy pulse ({:.2f} s), {:.0f} damage at once, {:.0f} m, {:.0f} heat: "
                            "longer reach, more damage and heat a shot than the laser ({:.0f}, {:.0f} m, {:.0f})",
                            rifle.BeamSeconds, rifle.Damage, rifle.Range, rifle.HeatPerShot, laser->Damage,
                            laser->Range, laser->HeatPerShot),
                rifle.Is(WeaponKind::Beam) && rifle.DamageType == 1 && rifle.BeamSeconds <= 0.3f &&
                    rifle.Damage > laser->Damage && rifle.Range > laser->Range &&
                    rifle.HeatPerShot > laser->HeatPerShot && rifle.Ammo == 0);
    // Rounds a second are 1 divided by the cooldown, so the limit of 0.2 s means at least 5 a
    // second.
    CheckReport(checker,
                fmt::format("head guns: ballistic shells, {:.0f} damage, {:.1f} a second, {:.0f} m, {} rounds: rapid, "
                            "light, short range",
                            guns.Damage, 1 / guns.CooldownSeconds, guns.Range, guns.Ammo),
                guns.Is(WeaponKind::Shell) && guns.DamageType == 0 && guns.Damage <= 5 &&
                    guns.CooldownSeconds <= 0.2f && guns.Range <= 300 && guns.HeatPerShot < 1 && guns.Ammo > 0);
    CheckReport(checker,
                fmt::format("beam blade: energy melee, {:.0f} damage, {:.0f} m reach (the test blade's {:.0f}), {:.0f} "
                            "heat a swing",
                            blade.Damage, blade.Reach, test->Reach, blade.HeatPerShot),
                blade.Is(WeaponKind::Melee) && blade.DamageType == 1 && blade.Damage >= 100 &&
                    blade.Reach > test->Reach && blade.HeatPerShot > 0);
    // An arc of 120 degrees with no offset reaches 60 to either side of straight ahead, which
    // CheckArmShield then measures hit by hit.
    CheckReport(checker,
                fmt::format("arm shield: raised, a {:.0f} pool, a {:.0f} degree front arc, {:.1f} s to raise, not the "
                            "legs",
                            shield.ShieldArmor, shield.BlockArc, shield.RaiseSeconds),
                shield.Is(WeaponKind::Shield) && !shield.Passive && shield.ShieldArmor > 0 && shield.BlockArc == 120 &&
                    shield.BlockOffset == 0 && !shield.CoversLegs && !shield.SideOnly);
}

// ---- Fire ----------------------------------------------------------------------------------------------------------

/// What one weapon does to a mech of the same class that faces it.
struct Fired {
    // Stands the target straight ahead on +Z, turned by 180 degrees to face the shooter, and runs
    // the one weapon for the given seconds. With tap the triggers are held for the first step
    // only, otherwise for the whole time. The results are totals over the run.
    Fired(const MechClass& mechClass, const WeaponMount& mount, float distance, const WeaponTriggers& triggers,
          float seconds, bool tap) {
        TargetMech shooter(mechClass, {}, 0, 1), target(mechClass, {0, 0, distance}, 180);
        MechHeat heat;
        heat.Reset(mechClass);
        WeaponSystem weapons;
        weapons.SetMounts({mount});
        weapons.Heat = &heat;
        // Declared before the world because the hit callback takes it by reference: each hit is
        // stamped with the time of the step it falls in.
        float time = 0;
        const ShotWorld world{nullptr,
                              {&target.Target, 1},
                              1,
                              shooter.Boxes,
                              [&](const Hit& hit, float damage, DamageType type, const WeaponDef&) {
                                  // Hits on anything but the target don't count.
                                  if (hit.TargetId != target.Target.Id) return;
                                  ++Hits;
                                  Damage += damage;
                                  Type = type;
                                  // A hit in the first step has time 0, so a negative value has to
                                  // mark "none yet".
                                  if (FirstHit < 0) FirstHit = time;
                                  LastHit = time;
                              }};
        for (; time < seconds; time += kCheckStep) {
            // Half a step divides the first step from the second: the times are 0, 1 step, 2
            // steps, and only 0 is below half a step.
            const bool held = !tap || time < kCheckStep / 2;
            // Box 2 is the centre torso, by the order that CheckBody tests.
            weapons.Update(kCheckStep, shooter.Mech, nullptr, held ? triggers : WeaponTriggers{},
                           target.Boxes[2].Centre, world);
            // Both counts are for one frame, so they must be added up after every update. A gun
            // adds shots and a blade adds swings.
            Shots += weapons.ShotsThisFrame + weapons.SwingsThisFrame;
        }
        Heat = heat.Heat;
    }

    int Shots = 0, Hits = 0;
    // FirstHit and LastHit stay at -1 when nothing hits, so their difference is then 0; look at
    // the hits or the damage as well before trusting a short pulse.
    float Damage = 0, Heat = 0, FirstHit = -1, LastHit = -1;
    // Holds the type of the latest hit. Without a hit it stays Ballistic, so a test for Energy
    // also fails when everything misses.
    DamageType Type = DamageType::Ballistic;
};

void CheckBlade(Checker& checker, const MechClass& paragon, const WeaponMount& blade) {
    const WeaponDef& def = blade.Def;
    // A whole swing and 0.1 s more, so that one tap has run its course before Fired stops
    // counting.
    const float swing = def.StrikeSeconds + def.WindUpSeconds + def.RecoverySeconds + 0.1f;
    // The two distances lie on either side of the blade's reach between mechs: 10 m has to hit
    // exactly once, 14 m not at all.
    const Fired near(paragon, blade, 10, {.Melee = true}, swing, true),
        far(paragon, blade, 14, {.Melee = true}, swing, true);
    // A second weapon system, without a target, serves only to count what is drawn. The fights
    // inside Fired are over by now and can't be looked at in mid-swing.
    MechController mech = PlaceMech(paragon);
    WeaponSystem weapons;
    weapons.SetMounts({blade});
    const auto step = [&](bool trigger) {
        weapons.Update(kCheckStep, mech, nullptr, {.Melee = trigger}, {0, 8, 100}, {});
    };
    const auto drawn = [&] {
        Engine::SceneItems items;
        weapons.CollectDrawItems(items);
        return items.size();
    };
    // One step without the trigger gives the blade at rest, which must draw nothing.
    step(false);
    const std::size_t ready = drawn();
    // The trigger is down in the first step alone, and the loop ends halfway through the strike.
    // With a wind-up of 0.4 s and a strike of 0.2 s it would stop at about 0.5 s. Running on past
    // the strike would count the items of another phase.
    for (float time = 0; time < def.WindUpSeconds + def.StrikeSeconds * 0.5f; time += kCheckStep) step(time == 0);
    const std::size_t striking = drawn();
    CheckReport(checker,
                fmt::format("beam blade at 10 m: {} hit for {:.0f} {} ({:.0f} heat a swing); at 14 m {} hits; drawn: "
                            "{} items ready, {} striking",
                            near.Hits, near.Damage, near.Type == DamageType::Energy ? "energy" : "other", near.Heat,
                            far.Hits, ready, striking),
                near.Hits == 1 && IsNear(near.Damage, def.Damage, 0.01f) && near.Type == DamageType::Energy &&
                    IsNear(near.Heat, def.HeatPerShot) && far.Hits == 0 && ready == 0 && striking == 1);
}

void CheckFire(Checker& checker, const MechClass& paragon, const ParagonArms& arms) {
    // Returns without a report, since CheckLoadout has already failed for the same mounts.
    if (!arms.Rifle || !arms.Guns || !arms.Blade) return;
    const WeaponDef& rifle = arms.Rifle->Def;
    // A tap and half a second: longer than the 0.3 s that CheckLoadout allows a pulse, so the
    // whole pulse falls within the run.
    const Fired near(paragon, *arms.Rifle, 800, {.Group1 = true}, 0.5f, true);
    const Fired far(paragon, *arms.Rifle, 1000, {.Group1 = true}, 0.5f, true);
    // The time between the first and the last hit. The text adds one step, because the step of the
    // last hit counts too: hits in 5 steps in a row lie only 4 steps apart. The test uses the
    // plain difference, with 0.001 s for rounding.
    const float pulse = near.LastHit - near.FirstHit;
    CheckReport(checker,
                fmt::format("beam rifle at 800 m: {} shot, {:.1f} energy damage in {:.2f} s (one pulse of {:.0f}), "
                            "{:.0f} heat; at 1,000 m {} hits",
                            near.Shots, near.Damage, pulse + kCheckStep, rifle.Damage, near.Heat, far.Hits),
                near.Shots == 1 && IsNear(near.Damage, rifle.Damage, 0.01f) && near.Type == DamageType::Energy &&
                    pulse <= rifle.BeamSeconds + 0.001f && IsNear(near.Heat, rifle.HeatPerShot) && far.Hits == 0);

    const WeaponDef& guns = arms.Guns->Def;
    const Fired burst(paragon, *arms.Guns, 150, {.Group2 = true}, 1, false);
    const Fired wide(paragon, *arms.Guns, 400, {.Group2 = true}, 1, false);
    const float rate = 1 / guns.CooldownSeconds;
    // Rounded down, and one round more is accepted. With a cooldown of 0.125 s the rate is 8, so 8
    // or 9 shots pass: the first may leave at time 0, and the step decides whether a last one
    // still fits.
    const int rounds = static_cast<int>(rate);
    // Only half the rounds need to hit at 150 m, but each hit must do the full damage: 6 hits of 3
    // make 18. At 400 m, past the 300 m limit on the guns' range, none may hit.
    CheckReport(checker,
                fmt::format("head guns held 1 s at 150 m: {} rounds ({:.0f} a second), {} hits for {:.0f}, {:.1f} "
                            "heat; at 400 m {} hits",
                            burst.Shots, rate, burst.Hits, burst.Damage, burst.Heat, wide.Hits),
                burst.Shots >= rounds && burst.Shots <= rounds + 1 && burst.Hits >= burst.Shots / 2 &&
                    IsNear(burst.Damage, static_cast<float>(burst.Hits) * guns.Damage, 0.01f) && burst.Heat < 5 &&
                    wide.Hits == 0);

    const TargetMech body(paragon, {}, 0);
    const SectionBox& head = body.Boxes[4];
    // Muzzle points in the world. The body stands at the origin with no turn, so z is the distance
    // ahead and x the distance from the middle.
    const XMFLOAT3 face = BodyPoint(body.Mech.State(), Head), arm = BodyPoint(body.Mech.State(), RightArm);
    const float front = head.Centre.z + head.HalfExtents.z;
    // The muzzle must be ahead of the head's box, not inside it, within the box's height, and more
    // than 2 m above the arm's muzzle.
    CheckReport(
        checker,
        fmt::format("head guns fire from the face: {:.1f} m up, {:.1f} m ahead (head box to {:.1f} m; the arms' "
                    "muzzles {:.1f} m up)",
                    face.y, face.z, front, arm.y),
        head.Section == Head && face.z > front && std::abs(face.x) < 0.01f &&
            std::abs(face.y - head.Centre.y) < head.HalfExtents.y && face.y > arm.y + 2);
    CheckBlade(checker, paragon, *arms.Blade);
}

// ---- Shield and body -----------------------------------------------------------------------------------------------

void CheckArmShield(Checker& checker, const MechClass& paragon, const std::vector<WeaponMount>& mounts) {
    const ParagonArms arms(mounts);
    if (!arms.Shield) return;
    const WeaponMount& shield = *arms.Shield;
    // A little longer than the shield takes to raise, so that it is fully up before the first hit.
    const float raise = shield.Def.RaiseSeconds + 0.05f;

    bool fits = true;
    std::string bearings;
    // Every 5 degrees round the mech, from -180 to 175. A new rig for each bearing keeps one hit
    // from draining the pool that the next one meets.
    for (int bearing = -180; bearing < 180; bearing += 5) {
        ShieldRig rig(paragon, {shield});
        rig.Raise(raise);
        const DamageResult result = rig.TakeFrom(static_cast<float>(bearing), CenterTorso, 30);
        const bool taken = result.ShieldAbsorbed > 0;
        if (taken) bearings += fmt::format("{}{}", bearings.empty() ? "" : " ", bearing);
        // The edges belong to the arc: -60 and 60 are taken, -65 and 65 are not, which makes 25
        // bearings. A hit goes wholly one way: the armor loses 0 behind the shield and the full 30
        // outside it.
        fits &= taken == (std::abs(bearing) <= 60) && result.ArmourTaken == (taken ? 0 : 30);
    }
    CheckReport(checker,
                fmt::format("arm shield, front hits only: raised, it takes hits from {} degrees (the front arc: -60 to "
                            "60)",
                            bearings),
                fits);

    ShieldRig rig(paragon, {shield});
    rig.Raise(raise);
    // Energy costs the shield 80% of the damage: 75 * 0.8 = 60, and nothing may get through to the
    // arm.
    const DamageResult pulse = rig.TakeFrom(0, LeftArm, 75, DamageType::Energy);
    const float legs = rig.TakeFrom(0, Legs, 30).ShieldAbsorbed;
    // The shield needs time to come down as well, so the rig is stepped on before the last hit.
    // Letting go and hitting at once would test a shield still on its way.
    HoldShields(rig.Weapons, false);
    rig.StepFor(raise);
    const float lowered = rig.TakeFrom(0, CenterTorso, 30).ShieldAbsorbed;
    CheckReport(checker,
                fmt::format("arm shield pool {:.0f}: a 75 energy pulse takes {:.0f} (80%); the legs {:.0f}; lowered, a "
                            "front hit {:.0f}",
                            shield.Def.ShieldArmor, pulse.ShieldAbsorbed, legs, lowered),
                IsNear(pulse.ShieldAbsorbed, 60) && pulse.ArmourTaken == 0 && legs == 0 && lowered == 0);

    // This rig carries the whole loadout, as the one above has no guns that the shield could
    // block.
    ShieldRig armed(paragon, mounts);
    armed.Raise(raise);
    // A single step with both triggers: one shot from the rifle and one from the head guns make
    // the 2 expected below.
    armed.Step({.Group1 = true, .Group2 = true});
    // Looked up in the rig's own mounts. Those are the ones that were stepped and hold the
    // shield's state and the Blocked flags; the mounts passed in are const and unchanged.
    const ParagonArms carried(armed.Weapons.Mounts);
    const WeaponState state = WeaponStateOf(*carried.Shield, &armed.Health, false);
    CheckReport(checker,
                fmt::format("shield up ({}): the rifle and the head guns fire behind it ({} shots)",
                            WeaponStateName(state), armed.Weapons.ShotsThisFrame),
                state == WeaponState::Up && armed.Weapons.ShotsThisFrame == 2 && carried.Rifle && carried.Guns &&
                    !carried.Rifle->Blocked && !carried.Guns->Blocked);
}

void CheckBody(Checker& checker, const MechClass& paragon, const MechClass& medium,
               const std::vector<WeaponMount>& mounts) {
    const TargetMech own(paragon, {}, 0);
    const MechController standard = PlaceMech(medium);
    // parts belongs to the Paragon and greybox to the medium, which serves only to compare the
    // number of parts.
    GreyboxParts parts, greybox;
    BuildGreyboxWithHatch(own.Mech.State(), parts, {});
    BuildGreyboxWithHatch(standard.State(), greybox, {});
    const auto& boxes = own.Boxes;
    const float top = TopOf(parts), head = boxes[4].Centre.y + boxes[4].HalfExtents.y;
    // From the left edge of the left torso, box 1, to the right edge of the right torso, box 3.
    // Centres at -2 and 2 with half widths of 0.75 give 2.75 - (-2.75) = 5.5 m.
    const float chest = (boxes[3].Centre.x + boxes[3].HalfExtents.x) - (boxes[1].Centre.x - boxes[1].HalfExtents.x);
    // The crest may miss the class height by 0.4 m, and must still rise more than 0.4 m above the
    // head's section box.
    CheckReport(checker,
                fmt::format("its own greybox: {} parts (the medium's {}), the crest's tips at {:.2f} m (class {:.0f} "
                            "m), the head's top {:.2f} m, the chest {:.1f} m wide",
                            parts.size(), greybox.size(), top, paragon.Height, head, chest),
                own.Mech.State().Class.Name == "Paragon" && parts.size() > greybox.size() + 10 &&
                    IsNear(top, paragon.Height, 0.4f) && top - 0.4f > head && chest > 5);

    // Other checks rely on these positions: Fired aims at box 2, and CheckFire reads the head from
    // box 4. The two side torsos come twice, at 1 and 3 and again at 7 and 8.
    constexpr int kOrder[] = {Legs, LeftTorso, CenterTorso, RightTorso, Head, LeftArm, RightArm, LeftTorso, RightTorso};
    // The comparison also fails on a different length, so there must be exactly nine boxes. The
    // right arm is lined up with its muzzle and the left arm, which carries the shield, with its
    // shoulder joint.
    CheckReport(checker,
                "its nine section boxes in the usual order, the head on top, the arms where the muzzles and the "
                "shoulder joints are",
                std::ranges::equal(boxes, kOrder, {}, &SectionBox::Section) && boxes[4].Centre.y > boxes[2].Centre.y &&
                    IsNear(boxes[6].Centre.x, BodyPoint(own.Mech.State(), RightArm).x, 0.01f) &&
                    IsNear(boxes[5].Centre.x, ShoulderPoint(own.Mech.State(), LeftArm).x, 0.01f));

    EnemyMech enemy;
    enemy.Setup(paragon, mounts, {0, 0, 60}, 180, {}, {});
    // The same class at the same place and turn as the enemy, so the height of the two head boxes
    // can be compared directly.
    const TargetMech twin(paragon, {0, 0, 60}, 180);
    const bool sameHead = IsNear(enemy.Boxes[4].Centre.y, twin.Boxes[4].Centre.y);
    Engine::SceneView view;
    enemy.Draw(view, nullptr);
    // At least as many items as the greybox has parts; more are accepted, so whatever else the
    // enemy draws doesn't fail the check.
    CheckReport(checker,
                fmt::format("as the enemy mech: a {} with {} mounts, {} section boxes (the head's like the player's: "
                            "{}), {} parts drawn",
                            enemy.Controller.State().Class.Name, enemy.Weapons.Mounts.size(), enemy.Boxes.size(),
                            YesNo(sameHead), view.Items.size()),
                enemy.Alive && enemy.Controller.State().Class.Name == "Paragon" &&
                    enemy.Weapons.Mounts.size() == mounts.size() && sameHead && view.Items.size() >= parts.size());
}

} // namespace

int RunParagonChecks(const CheckRun& run) {
    Checker checker{"Paragon"};
    const MechClass *paragon = FindClass(run.Classes, "Paragon"), *medium = FindClass(run.Classes, "Medium");
    const auto mounts = LoadLoadout("Paragon");
    const bool complete = paragon && medium && mounts;
    CheckReport(checker,
                "the Paragon's class (Assets/Mechs/Paragon.json) and loadout (Assets/Loadouts/Paragon.json) load",
                complete);
    // Returns the failure just reported; the lines below read through all three.
    if (!complete) return checker.Failures;
    CheckClass(checker, run.Classes, *paragon, *medium);
    CheckLoadout(checker, *mounts);
    // The temporary ParagonArms is enough here, because its pointers lead into mounts, which lives
    // until this function ends.
    CheckFire(checker, *paragon, ParagonArms(*mounts));
    CheckArmShield(checker, *paragon, *mounts);
    CheckBody(checker, *paragon, *medium, *mounts);
    if (checker.Failures == 0) LogGame("Paragon: all checks pass");
    return checker.Failures;
}
