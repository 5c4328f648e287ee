/*
 * Runs what the shooting range is made of. TargetDummies moves three dummies, which are struck
 * through HitDummy and booked in a RangeRecord. On the player's side, PlayerTriggers turns keys
 * into weapon triggers and FindAimPoint ends the line of sight. ShieldCharge raises the shield and
 * reports a contact, which BashStrikeDamage values before SettleBash takes its cost. The loadout
 * helpers fit saved groups and find an approach.
 */
#include "CombatFixture.h"

#include "Combat/MechHits.h"
#include "Combat/PlayerLoadout.h"
#include "Combat/PlayerTriggers.h"
#include "Combat/ShieldCharge.h"
#include "Combat/TargetDummies.h"

#include "Mech/WorldCast.h"

#include <algorithm>

namespace {

TargetDummies MakeDummies() {
    TargetDummies dummies;
    dummies.Class = StandardClass("Medium");
    dummies.Placements = {{"Target dummy", {0, 0, 100}, 180, DummyMotion::Static},
                          {"Target dummy (rotating)", {-30, 0, 100}, 180, DummyMotion::Rotating},
                          {"Target dummy (moving)", {40, 0, 100}, 90, DummyMotion::Moving, 60}};
    dummies.Reset();
    return dummies;
}

TEST(TargetDummiesTest, StandTurnAndWalkTheirTrack) {
    TargetDummies dummies = MakeDummies();
    float low = 0, high = 0;
    // One minute of steps, time enough for the moving dummy to reach both ends of its track.
    for (int i = 0; i < 120 * 60; ++i) {
        dummies.Update(kStep, {}, 500);
        // Measured from the dummy's start at x = 40. Its track of 60 gives 30 to either side; the
        // turn may come up to 8 early but, at the high end, less than 1 late.
        const float along = dummies.Dummies[2].Controller.State().Position.x - 40;
        low = std::min(low, along);
        high = std::max(high, along);
    }
    EXPECT_NEAR(high, 30, 8);
    EXPECT_NEAR(low, -30, 8);
    EXPECT_LT(high, 31);
    EXPECT_EQ(dummies.Dummies[0].Controller.State().Position.z, 100);
    EXPECT_NEAR(dummies.Dummies[1].Controller.State().Position.x, -30, 0.5f);
    EXPECT_EQ(dummies.Dummies[1].Controller.State().TorsoHeading, dummies.Dummies[1].Controller.State().LegHeading);

    // Seen from the origin, dummy 0 has to show a side. The absolute value leaves open which one.
    dummies.SetFacing(DummyFacing::Side, {0, 0, 0});
    EXPECT_NEAR(std::abs(dummies.Dummies[0].Controller.State().TorsoHeading), 90, 1e-3f);
    EXPECT_EQ(dummies.Targets()[2].Id, 102);
}

TEST(TargetDummiesTest, WithoutLegsTheyLimpAtAThirdOfTheirTopSpeed) {
    TargetDummies dummies = MakeDummies();
    TargetDummy& dummy = dummies.Dummies[2];
    // Destroyed legs slow the dummy down but don't stop it.
    dummy.Health.Structure[MechSection::Legs] = 0;
    float fastest = 0;
    for (int i = 0; i < 120 * 10; ++i) {
        dummies.Update(kStep, {}, 500);
        fastest = std::max(fastest, dummy.Controller.State().Speed);
    }
    EXPECT_NEAR(fastest, dummies.Class.TopSpeed() / 3, 0.05f);
}

TEST(MechHitsTest, ADummyLosesSectionsAndTheRangeBooksThem) {
    TargetDummies dummies = MakeDummies();
    RangeRecord range;
    const WeaponDef cannon = LoadMount("Cannon", 5, 1).Def;
    Hit where;
    where.TargetId = 100;
    where.Section = MechSection::RightArm;
    where.Point = {0, 8, 98};
    // Captures where by reference, so a change of section below moves the next hit. Each call does
    // real damage, and so the order of the checks counts: the arm survives the first strike and
    // breaks at the second.
    const auto strike = [&] {
        return HitDummy(*dummies.Find(100), {where, cannon.Damage, DamageType::Ballistic, 0, &cannon}, {}, range);
    };
    EXPECT_EQ(strike().Status, "Cannon hit dummy 1: Right arm (front)");
    EXPECT_EQ(strike().Status, "Cannon hit dummy 1: Right arm (front), section destroyed");
    where.Section = MechSection::CenterTorso;
    const auto mark = [&] { return DescribeLanded({.Where = where}, strike().Result).Size; };
    // Ends up with the mark of the strike that killed, since the loop stops as soon as the dummy
    // is dead.
    int last = LandedHit::Struck;
    while (dummies.Find(100)->IsAlive()) last = mark();
    EXPECT_EQ(last, LandedHit::Destroyed);
    EXPECT_EQ(mark(), LandedHit::Struck) << "nothing is left to destroy there";
    EXPECT_FALSE(range.Log.Lines.empty());
    // Three dummies take the ids 100 to 102.
    EXPECT_EQ(dummies.Find(103), nullptr);
}

TEST(MechHitsTest, TheNearestLivingDummyShootsBack) {
    const TargetDummies dummies = MakeDummies();
    const TargetMech player(0, {0, 0, 0}, 0);
    const auto hit = CastTestShot(dummies, player.Target, {}, nullptr);
    ASSERT_TRUE(hit);
    EXPECT_EQ(hit->Section, MechSection::CenterTorso);
    EXPECT_EQ(hit->Facing, MechFacing::Front);
}

TEST(PlayerTriggersTest, TheClawsThrowDoesntSwingTheBlade) {
    PlayerTriggers triggers;
    const TriggerKeys held{.MouseOwned = true, .Melee = true}, released{.MouseOwned = true};
    // With true as the second argument the melee key throws. The press is then reported by
    // ThrowPressed, and Melee stays off until the key has been released, even once the argument is
    // false again.
    EXPECT_FALSE(triggers.Read(held, true).Melee);
    EXPECT_TRUE(triggers.ThrowPressed());
    EXPECT_FALSE(triggers.Read(held, false).Melee) << "thrown, but the key is still down";
    EXPECT_FALSE(triggers.ThrowPressed());
    triggers.Read(released, false);
    EXPECT_TRUE(triggers.Read(held, false).Melee);

    EXPECT_FALSE(triggers.Read({.Group1 = true}, false).Group1) << "nobody holds the mouse";
    EXPECT_TRUE(triggers.Read({.PadUsed = true, .Group1 = true}, false).Group1);
}

TEST(PlayerTriggersTest, TheSightEndsAtTargetsTheGroundOrFarAway) {
    const MechController mech = PlaceMech("Medium", {}, 0);
    const TargetMech target(100, {0, 0, 80}, 180);
    ShotWorld world{.Targets = {&target.Target, 1}, .OwnId = 0};
    const DirectX::XMFLOAT3 eye{0, 11.04f, 0};
    // The sight ends at the target's front, a little short of its centre at 80.
    EXPECT_NEAR(FindAimPoint(eye, mech.State(), world).z, 78, 2.5f);
    world.Targets = {};
    MechState down = mech.State();
    // Positive pitch looks down, so the sight meets the ground.
    down.AimPitch = 10;
    EXPECT_NEAR(FindAimPoint(eye, down, world).y, 0, 0.01f);
    // With nothing in the way the point lies 1500 ahead.
    EXPECT_NEAR(FindAimPoint(eye, mech.State(), world).z, 1500, 0.1f);
}

TEST(ShieldChargeTest, RamsWhatStandsInTheWay) {
    Shooter player;
    player.Weapons.SetMounts({LoadMount("TestShield", 4, 0)});
    player.World.OwnId = 0;
    const TargetMech target(100, {0, 0, 6}, 180);
    player.World.Targets = {&target.Target, 1};
    ShieldCharge charge;
    // Holding the key raises the shield even at rest, but a contact needs speed.
    EXPECT_FALSE(charge.Update(0.1f, true, player.Weapons, player.Mech.State(), player.World)) << "standing";
    EXPECT_TRUE(player.Weapons.ShieldHeld());
    ChangeMech(player.Mech, [](MechState& state) { state.DriftVelocity = {0, 16}; });
    const auto contact = charge.Update(0.1f, true, player.Weapons, player.Mech.State(), player.World);
    ASSERT_TRUE(contact);
    EXPECT_EQ(contact->Where.TargetId, 100);
    const float damage = BashStrikeDamage(*contact, player.Weapons, player.Mech.State(), {});
    EXPECT_NEAR(damage, 24, 0.01f);
    EXPECT_EQ(BashStrikeDamage(*contact, player.Weapons, player.Mech.State(), {.IsLightVehicle = true}), 10000);
    SettleBash(*contact, player.Weapons, player.Mech, {}, damage);
    // The shield pays 15 percent of the damage: 24 * 0.15 = 3.6 leaves 196.4 of 200.
    EXPECT_NEAR(player.Mount().ShieldHealth, 200 - 24 * 0.15f, 0.01f);
    EXPECT_LT(player.Mech.State().PushVelocity.Z, 0);
    charge.Update(0.1f, false, player.Weapons, player.Mech.State(), player.World);
    EXPECT_FALSE(player.Weapons.ShieldHeld());
}

TEST(PlayerLoadoutTest, EveryEndOfAGrabHasItsWords) {
    EXPECT_EQ(GrabEventText(GrabEvent::BrokeFree), "broke free");
    EXPECT_EQ(GrabEventText(GrabEvent::LetGo), "let go");
}

TEST(PlayerLoadoutTest, SavedGroupsFitOrAreIgnored) {
    std::vector<WeaponMount> mounts = DefaultMounts(true);
    ASSERT_EQ(mounts.size(), 4u);
    // A list shorter than the mounts is refused. Values are brought into 1 to 4, so 0 becomes 1
    // and 7 becomes 4.
    const int groups[] = {0, 7, 2, 3};
    EXPECT_FALSE(ApplySavedGroups(mounts, std::span(groups).first(3)));
    EXPECT_TRUE(ApplySavedGroups(mounts, groups));
    EXPECT_EQ(mounts[0].Group, 1);
    EXPECT_EQ(mounts[1].Group, 4);
    EXPECT_EQ(mounts[3].Group, 0) << "shields keep theirs";

    PowerMenu menu;
    for (int i = 0; i < 100; ++i) menu.Move(1);
    EXPECT_EQ(menu.System(), 2);
    const auto approach = FindApproach(MakeDummies(), {}, mounts, 0);
    ASSERT_TRUE(approach);
    // The dummy stands at z = 100, and the approach stops 9 before it, facing it.
    EXPECT_NEAR(approach->Position.z, 91, 0.01f);
    EXPECT_NEAR(approach->Heading, 0, 0.01f);
}

} // namespace
