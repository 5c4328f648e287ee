/*
 * Swings a blade at dummy mechs and compares where it lands, what it costs in armour and heat, and
 * how far it pushes with values worked out from the class and the weapon. A scenario puts its
 * target first and then builds a BladeRig over it, which records the hit and passes it to OnHit.
 * The handlers there apply the hit to a separate MechHealth, MechHeat or the dummy's controller,
 * so a handler has to be assigned before Swing, in which the strike lands. Results go to the
 * shared Checker.
 */
#include "Checks/MeleeFixtures.h"

#include "Mech/WorldCast.h"
#include "Physics/CollisionWorld.h"

#include <cmath>

namespace {

constexpr float kBladeReferenceMass = 75; ///< Tonnes that a blade pushes back by its own knockback.

// One row of the table in CheckStrikes. Section is compared only if it isn't None, while Facing
// always has to match.
struct FacingCase {
    float Turned; ///< The dummy, away from looking at the blade.
    int Blade;    ///< The arm that carries it.
    int Section;  ///< None: any.
    int Facing;
    const char* Label;
};

// Swings once at a dummy 9 m ahead and sees that the whole 90 damage is accounted for on the
// expected facing.
void CheckFacing(Checker& checker, const MechState& mech, const WeaponDef& blade, const FacingCase& expected) {
    const TargetMech dummy = MakeDummy(mech.Class, 9, 0, expected.Turned);
    MechHealth health;
    health.Reset(mech.Class);
    DamageResult result;
    BladeRig rig(mech, blade, {&dummy.Target, 1}, expected.Blade);
    // The handler overwrites result at each call but wears down the same health. The two agree
    // only after a single hit, which is why the report also asks for Hits == 1.
    rig.OnHit = [&](const Hit& hit, float damage, DamageType type, const WeaponDef&) {
        result = ApplyMeleeHit(health, nullptr, hit, damage, type, dummy.Target.Heading, nullptr);
    };
    rig.Swing();

    const int section = rig.LastHit.Section, facing = expected.Facing;
    // The range test keeps a section that isn't on the mech from indexing the armour tables. After
    // a miss the report fails on Hits.
    const bool onSection = section >= 0 && section < MechSection::Count;
    // Reads the facing that the case expects, not the one that was hit. Damage to another facing
    // therefore shows up as no loss here.
    const float whole = onSection ? health.MaxArmour[section][facing] : 0;
    const float lost = onSection ? whole - health.Armour[section][facing] : 0;
    // Armour takes the blow first and structure the rest. A facing with 60 armour must lose 60 and
    // leave 30 to the structure; one with 100 loses 90 and leaves none. Either way the two parts
    // add up to 90.
    CheckReport(
        checker,
        fmt::format("{}: {} ({}), its {} armor -{:.0f}, structure -{:.0f}", expected.Label, SectionName(section),
                    FacingName(rig.LastHit.Facing), FacingName(facing), lost, result.StructureTaken),
        rig.Hits == 1 && (expected.Section == MechSection::None || section == expected.Section) &&
            rig.LastHit.Facing == facing && std::abs(lost - std::min(whole, 90.0f)) <= 0.01f &&
            std::abs(result.ArmourTaken + result.StructureTaken - 90) <= 0.01f && rig.Type == DamageType::Impact);
}

// Puts a box 1 m thick between the mech and the dummy, from z = 3.5 to 4.5, and varies only its
// height.
void CheckWalls(Checker& checker, const MechState& mech, const WeaponDef& blade) {
    const TargetMech dummy = MakeDummy(mech.Class, 10);
    const auto swingBehind = [&](float height) {
        Engine::CollisionWorld level;
        // The rig keeps just a pointer to this level, so the level is declared before it and
        // outlives it.
        BuildBoxColliders(level, std::array{Aabb{{-10, 0, 3.5f}, {10, height, 4.5f}}});
        BladeRig rig(mech, blade, {&dummy.Target, 1});
        rig.World.Collision = &level;
        rig.Swing();
        return std::array{rig.LevelHits, rig.Hits};
    };
    // The pairs come back as level hits, then dummy hits. At 20 m the box has to stop the blade,
    // at 2 m the blade has to pass over it.
    const auto [onWall, pastWall] = swingBehind(20);
    const auto [onCar, pastCar] = swingBehind(2);
    CheckReport(checker,
                fmt::format("a wall between: the blade stops on it ({} on the wall, {} on the dummy); a 2 m car: {} on "
                            "the dummy",
                            onWall, pastWall, pastCar),
                onWall == 1 && pastWall == 0 && pastCar == 1 && onCar == 0);
}

} // namespace

void CheckStrikes(Checker& checker, const MechClass& mechClass, const WeaponDef& blade) {
    using namespace MechSection;
    const MechController mech = PlaceMech(mechClass);
    // With Turned 0 the two mechs face each other, so a right arm strikes the side where the dummy
    // has its left. At 180 both look the same way and right meets right. Side on, the section is
    // left open and only the facing counts.
    constexpr FacingCase kCases[] = {
        {0, RightArm, LeftArm, MechFacing::Front, "facing: the right arm's swing lands on its left arm, front armor"},
        {0, LeftArm, RightArm, MechFacing::Front, "facing: the left arm's swing lands on its right arm, front armor"},
        {180, RightArm, RightArm, MechFacing::Rear, "its back turned: on its right arm, rear armor"},
        {90, RightArm, None, MechFacing::Side, "side on: side armor"},
    };
    for (const FacingCase& expected : kCases) CheckFacing(checker, mech.State(), blade, expected);

    // A copy takes the downward aim, so mech keeps its level aim for CheckWalls below.
    MechController stooping = mech;
    stooping.Update(kCheckStep, {.AimPitchDelta = 20}, {}, kOpenGround);
    const TargetMech near = MakeDummy(mechClass, 7.5f);
    BladeRig low(stooping.State(), blade, {&near.Target, 1});
    low.Swing();
    CheckReport(checker,
                fmt::format("aimed 20 degrees down: the strike lands on the {}", SectionName(low.LastHit.Section)),
                low.Hits == 1 && low.LastHit.Section == Legs);
    CheckWalls(checker, mech.State(), blade);
}

// Swings under several power splits and compares damage and heat with the factors of the mech's
// class. The first number of a split is the weapons' share, and 2 is the neutral one.
void CheckMeleePower(Checker& checker, const MechClass& mechClass, const WeaponDef& blade) {
    const MechController mech = PlaceMech(mechClass);
    const TargetMech dummy = MakeDummy(mechClass, 10);
    struct Strike {
        float Damage, Heat, WeaponDamage;
    };
    const auto swingWith = [&](const PowerSplit& split) {
        BladeRig rig(mech.State(), blade, {&dummy.Target, 1});
        // The split is in place before the trigger is pulled, because a swing keeps the damage of
        // the split it started with.
        rig.Power.SetNow(split);
        rig.Swing();
        return Strike{rig.Damage, rig.Weapons.HeatGenerated, rig.HitWeapon.Damage};
    };
    const Strike even = swingWith({2, 2, 2}), full = swingWith({4, 1, 1}), none = swingWith({0, 3, 3});
    CheckMelee(checker, "power: weapons 2: damage", even.Damage, blade.Damage);
    // Four is two points above neutral, hence the factor 2. With 0.1 per point a blade of 90 has
    // to deal 1.2 * 90 = 108. The percentage in the label is fixed text and holds for 0.1 only.
    CheckMelee(checker, "power: weapons 4: damage (+20%)", full.Damage,
               (1 + 2 * mechClass.PowerDamageUp) * blade.Damage);
    // Two points below neutral: at 0.15 per point, 90 becomes 0.7 * 90 = 63.
    CheckMelee(checker, "power: weapons 0: damage (-30%)", none.Damage,
               (1 - 2 * mechClass.PowerDamageDown) * blade.Damage);
    CheckMelee(checker, "power: weapons 2: heat per swing", even.Heat, blade.HeatPerShot);
    CheckMelee(checker, "power: weapons 4: heat per swing (+10%)", full.Heat,
               (1 + 2 * mechClass.PowerShotHeatUp) * blade.HeatPerShot);
    // Heat isn't symmetric with damage: more power raises it, less power leaves it at HeatPerShot.
    CheckMelee(checker, "power: weapons 0: heat per swing (unchanged)", none.Heat, blade.HeatPerShot);
    CheckReport(checker, "the hit handler gets the powered weapon (its Damage the strike's)",
                std::abs(full.WeaponDamage - full.Damage) <= 0.001f);

    // Swing would run through to the end in one call, so the wind-up is stepped by hand to change
    // the split in the middle.
    BladeRig changed(mech.State(), blade, {&dummy.Target, 1});
    changed.Step(true);
    changed.Power.SetNow({4, 1, 1});
    // These 1.5 s have to cover the rest of the swing. If the blade hadn't landed by then, Damage
    // would still be 0 and the check would fail.
    for (float time = 0; time < 1.5f; time += kCheckStep) changed.Step();
    CheckMelee(checker, "the split changed to 4/1/1 in the wind-up: the swing keeps weapons 2's damage", changed.Damage,
               blade.Damage);
}

namespace {

void CheckHeatBurst(Checker& checker, const MechState& mech, const WeaponDef& blade) {
    TargetMech dummy = MakeDummy(mech.Class, 10);
    MechHealth health;
    health.Reset(mech.Class);
    MechHeat heat;
    // The starting heat is written after Reset, so a strike doesn't inherit the heat of the one
    // before. The health isn't reset and keeps its damage across the strikes.
    const auto strike = [&](const WeaponDef& weapon, float before) {
        heat.Reset(mech.Class);
        heat.Heat = before;
        BladeRig rig(mech, weapon, {&dummy.Target, 1});
        rig.OnHit = [&](const Hit& hit, float damage, DamageType type, const WeaponDef& with) {
            const DamageResult result =
                ApplyMeleeHit(health, nullptr, hit, damage, type, dummy.Target.Heading, nullptr);
            heat.AddHeat(HitHeat(result, damage, with), HeatSource::Weapons);
        };
        rig.Swing();
    };
    strike(blade, 0);
    CheckMelee(checker, "heat burst: the target's heat after a hit", heat.Heat, blade.HitHeat);

    WeaponDef baton = blade;
    baton.Name = "Stun baton";
    baton.Damage = 20;
    baton.HitHeat = 30;
    // 75 + 30 = 105, which takes the target past the 100 that the report asks for.
    strike(baton, 75);
    // Taken before the update below, so the figure is the heat right after the hit.
    const float burst = heat.Heat;
    // The shutdown shows in two places, the heat's IsRunning and the mech's stance, so both get a
    // step before they are read.
    heat.Update(dummy.Mech, health, kCheckStep, false);
    dummy.Mech.Update(kCheckStep, {}, {}, kOpenGround);
    CheckReport(
        checker,
        fmt::format("a 30 heat burst on a target at 75: {:.0f}, shut down: {}", burst, YesNo(!heat.IsRunning())),
        burst >= 100 && !heat.IsRunning() && dummy.Mech.State().Stance == MechStance::PoweredDown);

    WeaponDef cold = blade;
    cold.HitHeat = 0;
    strike(cold, 0);
    CheckReport(checker, "no burst: a melee hit adds no heat of its own (melee damage has none)", heat.Heat == 0);
}

// Strikes a dummy of the given class and measures how far, and which way, it slides.
void CheckKnockback(Checker& checker, const MechState& mech, const WeaponDef& blade, const MechClass& struck) {
    TargetMech dummy = MakeDummy(struck, 8.5f);
    BladeRig rig(mech, blade, {&dummy.Target, 1});
    rig.OnHit = [&](const Hit& hit, float, DamageType, const WeaponDef& weapon) { dummy.Mech.Knockback(hit, weapon); };
    const DirectX::XMFLOAT3 start = dummy.Mech.State().Position;
    rig.Swing();
    // The slide takes time. Two seconds let it run out, and the report also wants the push and the
    // speed back at zero.
    DriveFor(dummy.Mech, 2);

    const GroundVector way{dummy.Mech.State().Position.x - start.x, dummy.Mech.State().Position.z - start.z};
    const GroundVector blow{rig.LastHit.Direction.x, rig.LastHit.Direction.z};
    // The cosine between the slide and the blow, 1 when they point the same way. The floor of 1e-6
    // avoids dividing by zero when nothing moved; along is then 0 and the check fails.
    const float moved = way.Length(), along = way.Dot(blow) / std::max(1e-6f, moved * blow.Length());
    // Lighter mechs go farther, within limits: 50 t gives 75 / 50 = 1.5 times the blade's
    // knockback, 37.5 t and less give 2, and 300 t and more give 0.25.
    const float expected = Limit(kBladeReferenceMass / struck.Mass, 0.25f, 2) * blade.Knockback;
    CheckReport(checker,
                fmt::format("knockback on the {} ({:.0f} t): {:.2f} m (expected {:.2f}), along the blade ({:.2f}), at "
                            "rest after 2 s",
                            struck.Name, struck.Mass, moved, expected, along),
                std::abs(moved - expected) <= 0.03f * expected && along > 0.99f &&
                    dummy.Mech.State().PushVelocity.IsZero() && std::abs(dummy.Mech.State().Speed) < 0.0001f);
}

void CheckShoveAtWall(Checker& checker, const MechClass& mechClass, const WeaponDef& blade) {
    TargetMech dummy = MakeDummy(mechClass, 10);
    const float back = 10 + mechClass.Radius();
    // The near side of the wall is 1 m behind the dummy's edge, not its center. With a radius of 2
    // the edge is at 12 and the wall runs from 13 to 14.
    const Aabb wall{{-10, 0, back + 1}, {10, 20, back + 2}};
    // Pushes straight along +z without a swing, so only the push and the wall are at work.
    dummy.Mech.Push(blade.Knockback, 0, 1);
    for (float time = 0; time < 2; time += kCheckStep) dummy.Mech.Update(kCheckStep, {}, {&wall, 1}, kOpenGround);
    const float moved = dummy.Mech.State().Position.z - 10;
    // The lower bound shows that the push really reached the wall, the upper one leaves 1 mm for
    // rounding.
    CheckReport(checker, fmt::format("shoved toward a wall 1 m behind: moved {:.2f} m (stopped by it)", moved),
                moved > 0.9f && moved <= 1.001f);
}

} // namespace

void CheckHitEffects(Checker& checker, const MechClass& mechClass, const WeaponDef& blade) {
    const MechController mech = PlaceMech(mechClass);
    CheckHeatBurst(checker, mech.State(), blade);
    for (const char* name : {"Light", "Medium", "Heavy"})
        CheckKnockback(checker, mech.State(), blade, StandardClass(name));

    WeaponDef soft = blade;
    soft.Knockback = 0;
    TargetMech dummy = MakeDummy(mechClass, 10);
    BladeRig rig(mech.State(), soft, {&dummy.Target, 1});
    rig.OnHit = [&](const Hit& hit, float, DamageType, const WeaponDef& weapon) { dummy.Mech.Knockback(hit, weapon); };
    const DirectX::XMFLOAT3 start = dummy.Mech.State().Position;
    rig.Swing();
    dummy.Mech.Update(kCheckStep, {}, {}, kOpenGround);
    CheckReport(checker, "no knockback: the target stays put",
                dummy.Mech.State().Position.x == start.x && dummy.Mech.State().Position.z == start.z);

    // Folds two amounts into one figure. For a knockback of 2 m that is 10 * 0.5 + 4 = 9.
    CheckMelee(checker, "knockback numbers: 37.5 t twice as far, 300 t a quarter (the floor)",
               10 * KnockbackAmount(blade, 300) + KnockbackAmount(blade, 37.5f),
               10 * 0.25f * blade.Knockback + 2 * blade.Knockback);
    CheckShoveAtWall(checker, mechClass, blade);
}
