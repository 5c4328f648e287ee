/*
 * Plays out the rules of mech combat on small scenes built by hand: where body parts stand, what a
 * ray meets first, how melee blows, shields and knockback work, and how a claw grabs, holds and
 * throws. Mechs come from MakeMech at heading 0, looking along +z, and targets mostly stand ahead
 * on that axis, so distances can be read off their z. Rays and blows see targets as HitTarget
 * entries, the claw as GrabTarget entries that point at a live MechController. The last tests
 * cover loadouts, weapon files and the effect pool.
 */
#include "Mech/BodyGeometry.h"
#include "Mech/ClawGrab.h"
#include "Mech/CockpitCabin.h"
#include "Mech/HitEffectPool.h"
#include "Mech/Loadout.h"
#include "Mech/MechController.h"
#include "Mech/Melee.h"
#include "Mech/WorldCast.h"

#include "Physics/CollisionWorld.h"
#include "Physics/PhysicsWorld.h"

#include "Game/Mech/ChangeMech.h"

#include <gtest/gtest.h>

#include <fmt/format.h>

#include <cmath>

namespace {

using namespace MechSection;

MechController MakeMech(std::string_view name, DirectX::XMFLOAT3 position = {}, float heading = 0) {
    MechController mech;
    mech.Reset(StandardClass(name), position, heading);
    return mech;
}

/// A mech that can be hit on its section boxes.
struct Dummy {
    // Heading 180 turns the dummy to face a shooter at the origin. The boxes are worked out once,
    // so they don't follow if Mech is changed later.
    Dummy(int id, DirectX::XMFLOAT3 position, float heading = 180, std::string_view name = "Medium")
        : Mech(MakeMech(name, position, heading)) {
        Mech.State().SectionBoxes(Boxes);
        // Target points into this object's own Boxes. A copied or moved Dummy would still refer to
        // the boxes of the first one, so keep it in place while its Target is in use.
        Target = {id, Boxes.data(), Boxes.size(), heading, nullptr};
    }

    MechController Mech;
    std::array<SectionBox, 9> Boxes;
    HitTarget Target;
};

} // namespace

TEST(BodyGeometry, PointsFollowThePose) {
    MechState mech = MakeMech("Medium").State();
    EXPECT_FLOAT_EQ(mech.HipHeight(), 5.6f);
    EXPECT_FLOAT_EQ(mech.CockpitHeight(), 6.5f);
    EXPECT_NEAR(BodyPoint(mech, 0).y, 10.7f, 0.001f);
    // Point 4 is on the left side, which is negative x at heading 0.
    EXPECT_NEAR(BodyPoint(mech, 4).x, -3.1f, 0.001f);
    mech.Stance = MechStance::Braced;
    // Bracing lowers the hips by half a metre, from 5.6 to 5.1.
    EXPECT_FLOAT_EQ(mech.HipHeight(), 5.1f);
    EXPECT_NEAR(BodyPoint(MakeMech("Bulwark").State(), 0).x, 3.4f, 0.001f);

    // Only the torso turns. The legs' box keeps its yaw of 0, while the head, which sits 0.7 m
    // ahead of the middle, swings round to +x.
    mech.TorsoHeading = 90;
    std::array<SectionBox, 9> boxes;
    mech.SectionBoxes(boxes);
    EXPECT_EQ(boxes[0].YawDegrees, 0);
    EXPECT_EQ(boxes[0].Section, Legs);
    EXPECT_EQ(boxes[4].Section, Head);
    EXPECT_NEAR(boxes[4].Centre.x, 0.7f, 0.001f) << "the head turned to the right";
}

TEST(WorldCast, BoxesAreHitWhereTheyStand) {
    const Aabb unit{{-0.5f, -0.5f, -0.5f}, {0.5f, 0.5f, 0.5f}};
    const auto hit = RayAabb({-5, 0, 0}, {1, 0, 0}, 100, unit);
    ASSERT_TRUE(hit);
    // From -5 to the near face at -0.5.
    EXPECT_EQ(hit->Distance, 4.5f);
    EXPECT_EQ(hit->Normal, (DirectX::XMFLOAT3{-1, 0, 0}));
    // A ray that starts inside the box still hits, with a normal that points back against it.
    EXPECT_EQ(RayAabb({0, 0, 0}, {1, 0, 0}, 100, unit)->Normal, (DirectX::XMFLOAT3{-1, 0, 0}));
    EXPECT_FALSE(RayAabb({-5, 0.6f, 0}, {1, 0, 0}, 100, unit));
    EXPECT_FALSE(RayAabb({5, 0, 0}, {1, 0, 0}, 100, unit)) << "behind the origin";

    // The long half of 3 m lies along x after the quarter turn, so a ray at x = 2.5 hits and one
    // at 3.5 misses. Unturned, the box would reach only to x = 1.
    const SectionBox turned{.HalfExtents = {1, 1, 3}, .YawDegrees = 90};
    EXPECT_TRUE(RaySectionBox({2.5f, 0, -9}, {0, 0, 1}, 100, turned));
    EXPECT_FALSE(RaySectionBox({3.5f, 0, -9}, {0, 0, 1}, 100, turned));
}

TEST(WorldCast, TheNearestOfLevelAndMechsWins) {
    Engine::CollisionWorld level;
    BuildBoxColliders(level, std::vector<Aabb>{{{-10, 0, 30}, {10, 20, 32}}});
    // The wall stands at z = 30, between the two dummies. The shooter's own boxes surround the
    // start of the ray and must be skipped by its id, 0.
    const Dummy far(100, {0, 0, 60}), near(101, {0, 0, 15}), self(0, {0, 0, 0}, 0);
    const std::vector<HitTarget> all{far.Target, near.Target, self.Target};

    const auto hit = CastRay({0, 8.5f, 0}, {0, 0, 1}, 200, &level, all, 0);
    ASSERT_TRUE(hit);
    EXPECT_EQ(hit->TargetId, 101);
    EXPECT_EQ(hit->Section, CenterTorso);
    EXPECT_EQ(hit->Facing, MechFacing::Front);
    // With the near dummy gone the wall stops the ray before the far one; -1 marks a hit on the
    // level.
    EXPECT_EQ(CastRay({0, 8.5f, 0}, {0, 0, 1}, 200, &level, {&far.Target, 1}, 0)->TargetId, -1);
    EXPECT_FALSE(CastRay({0, 8.5f, 0}, {0, 0, 1}, 200, nullptr, {}, 0));
}

TEST(WorldCast, HitboxCollidersBelongToTheirTarget) {
    Engine::CollisionWorld world;
    const auto add = [&](float z, Engine::Entity owner) {
        // UserData carries the section and Owner the entity, which is how a bare collider is
        // turned into a hit on a target's arm.
        world.AddCollider({.Shape = Engine::CollisionShape::MakeBox({1, 1, 1}),
                           .Position = {0, 1, z},
                           .Layer = Engine::kLayerHitboxes,
                           .Owner = owner,
                           .UserData = RightArm});
    };
    const Engine::Entity stranger{3, 1}, owner{4, 1};
    add(5, stranger);
    add(10, owner);
    const HitboxRegistration registration{&world, owner};
    // The target has no section boxes here, so a hit can come only from its colliders.
    const HitTarget target{.Id = 50, .Hitboxes = &registration};

    // Once in the given world, once in a world of its own; the stranger's box is passed through.
    for (const Engine::CollisionWorld* level : {&world, static_cast<Engine::CollisionWorld*>(nullptr)}) {
        const auto hit = CastRay({0, 1, 0}, {0, 0, 1}, 100, level, {&target, 1});
        ASSERT_TRUE(hit);
        EXPECT_EQ(hit->TargetId, 50);
        EXPECT_EQ(hit->Section, RightArm);
        // The owner's box is centred at z = 10 with a half size of 1, so its face is at 9.
        EXPECT_NEAR(hit->Distance, 9, 0.001f);
    }
    // The target's own id leaves out its colliders too, though they are still in the world, and
    // the stranger's box belongs to no target given.
    EXPECT_FALSE(CastRay({0, 1, 0}, {0, 0, 1}, 100, &world, {&target, 1}, 50));
}

TEST(Melee, SwingsMirrorAndSweepWhatTheyReach) {
    WeaponDef axe;
    axe.Kind = WeaponKind::Melee;
    axe.Arc = 120;
    axe.Reach = 9;
    // An arc of 120 runs from -60 to 60. Point 5 ends at 60, and point 4, on the other side,
    // starts there.
    EXPECT_EQ(SwingAngle(axe, 5, SwingPhase::Strike, axe.StrikeSeconds), 60);
    EXPECT_EQ(SwingAngle(axe, 5, SwingPhase::Strike, 0), -60);
    EXPECT_EQ(SwingAngle(axe, 4, SwingPhase::Strike, 0), 60);
    EXPECT_EQ(SwingAngle(axe, 5, SwingPhase::Idle, 0), 0);

    const Dummy near(100, {0, 0, 9}), far(101, {0, 0, 30});
    const MechController mech = MakeMech("Medium");
    // The dummy's middle is 9 m away, equal to the reach.
    EXPECT_TRUE(MeleeTargetInReach(mech.State(), 5, axe, {.Targets = {&near.Target, 1}, .OwnId = 0}));
    EXPECT_FALSE(MeleeTargetInReach(mech.State(), 5, axe, {.Targets = {&far.Target, 1}, .OwnId = 0}));
}

TEST(Melee, ShieldsCoverTheirArc) {
    WeaponDef shield;
    shield.Kind = WeaponKind::Shield;
    shield.BlockArc = 120;
    shield.BlockOffset = 30;
    const auto covers = [&](int point, int section, float from) {
        // The bearing tells where the blow comes from, but a hit stores the way it travels, so the
        // vector is reversed.
        const GroundVector back = ForwardOf(from);
        return ShieldCovers(shield, point, {.Section = section, .Direction = {-back.X, 0, -back.Z}}, 0);
    };
    // The arc's half of 60 about an offset of 30 covers -30 to 90 for point 5, so 89 and -29 are
    // in and -32 is out. For point 4 it is mirrored to -90 to 30.
    EXPECT_TRUE(covers(5, CenterTorso, 89));
    EXPECT_TRUE(covers(5, CenterTorso, -29));
    EXPECT_FALSE(covers(5, CenterTorso, -32));
    EXPECT_TRUE(covers(4, CenterTorso, -89));
    // The legs aren't covered, even by a blow from straight ahead.
    EXPECT_FALSE(covers(5, Legs, 0));
    shield.SideOnly = true;
    // With SideOnly a shield on the left covers the left arm but not the right one.
    EXPECT_FALSE(covers(4, RightArm, 0));
    EXPECT_TRUE(covers(4, LeftArm, 0));
}

TEST(Melee, HitsGoThroughShieldsAndTheOpenHatch) {
    struct Wall : ShieldSet {
        // Stands in for real shields by taking a fixed 80, reported through the out parameter, and
        // passing on the remainder.
        float AbsorbWithShields(const Hit&, float damage, DamageType, float, const MechHealth*, float* taken) override {
            *taken = 80;
            return damage - 80;
        }
    } wall;
    MechHealth health;
    health.Reset(StandardClass("Medium"));
    MechController mech = MakeMech("Medium");
    const HatchOpening hatch = CockpitFrame(mech.State());
    // The blow lands on the middle of the hatch and travels against the way it faces, so only the
    // hatch's state decides whether it gets through.
    const Hit hit{.Point = hatch.Centre,
                  .Section = CenterTorso,
                  .Direction = {-hatch.Forward.x, -hatch.Forward.y, -hatch.Forward.z}};
    DamageResult result = ApplyMeleeHit(health, &wall, hit, 100, DamageType::Ballistic, 0, &mech.State());
    // The shields take 80 of 100, a share of 0.8, and the remaining 20 go to the armour.
    EXPECT_NEAR(result.ShieldShare, 0.8f, 0.0001f);
    EXPECT_EQ(result.ArmourTaken, 20);

    mech.SetHatch(1);
    // With the hatch open even 5 points kill the pilot and so the mech, and the armour isn't
    // touched.
    result = ApplyMeleeHit(health, nullptr, hit, 5, DamageType::Ballistic, 0, &mech.State());
    EXPECT_TRUE(result.PilotKilled && result.MechDestroyed && health.IsDestroyed());
    EXPECT_EQ(result.ArmourTaken, 0);
}

TEST(Melee, KnockbackAndBashWeighTheMechs) {
    WeaponDef axe;
    axe.Kind = WeaponKind::Melee;
    axe.Knockback = 10;
    axe.HitStagger = 0.5f;
    // Heavy mechs are moved less: 150 halves the 10. In plain inverse proportion a mass of 20
    // would then give 37.5, but it gets 20, twice the base.
    EXPECT_EQ(KnockbackAmount(axe, 150), 5);
    EXPECT_EQ(KnockbackAmount(axe, 20), 20);
    MechController mech = MakeMech("Medium");
    mech.Knockback({.Direction = {0, 0, 1}}, axe);
    EXPECT_EQ(mech.State().PushVelocity.Z, 40);
    EXPECT_EQ(mech.State().StaggerTimer, 0.5f);
    EXPECT_EQ(mech.State().HitJolt, 6);

    WeaponDef shield;
    shield.Kind = WeaponKind::Shield;
    shield.BashDamage = 30;
    // Damage depends on speed and on both masses. The second ram is only half as fast, yet does
    // more because 100 runs into 25; at a speed of 5 there is no damage at all.
    EXPECT_EQ(BashDamage(shield, 32, 75, 75), 45);
    EXPECT_EQ(BashDamage(shield, 16, 100, 25), 60);
    EXPECT_EQ(BashDamage(shield, 5, 75, 75), 0);
    EXPECT_EQ(BashWeapon(shield).Name, "Weapon bash");

    const Dummy near(100, {0, 0, 6}), far(101, {0, 0, 20});
    EXPECT_TRUE(ShieldBash(mech.State(), 0, 1, 0, {.Targets = {&near.Target, 1}, .OwnId = 0}));
    EXPECT_FALSE(ShieldBash(mech.State(), 0, 1, 0, {.Targets = {&far.Target, 1}, .OwnId = 0}));
    EXPECT_EQ(mech.State().TorsoHeadingToward(90, 0), -90);
}

namespace {

// Position is copied now, while Mech points at the live controller. The controller must outlive
// the target, and a later move doesn't change Position.
GrabTarget AsTarget(MechController& mech, int id, float mass = 55) {
    return {.Id = id, .Mech = &mech, .Position = mech.State().Position, .Radius = 2, .Mass = mass};
}

// A claw does nothing until it is armed; TryGrab on a fresh one answers NoClaw.
ClawGrab MakeClaw() {
    ClawGrab claw;
    claw.Arm(GrabDef{}, {});
    return claw;
}

} // namespace

TEST(ClawGrab, TakesWhatIsNearInFrontAndLight) {
    const MechState grabber = MakeMech("Bulwark").State();
    MechController near = MakeMech("Light", {0, 0, 9}), side = MakeMech("Light", {9, 0, 1}),
                   away = MakeMech("Light", {0, 0, 11.5f});
    ClawGrab claw = MakeClaw();
    EXPECT_EQ(ClawGrab().TryGrab(grabber, {}, false), GrabResult::NoClaw);
    // One stands beside the grabber and the other too far ahead, so neither is in reach.
    const GrabTarget out[] = {AsTarget(side, 1), AsTarget(away, 2)};
    EXPECT_EQ(claw.TryGrab(grabber, out, false), GrabResult::NothingInReach);
    // The same mech at the same place as in the next grab, but with a mass of 120 in place of 55.
    // The failed tries must not hold it, or the last one couldn't succeed.
    const GrabTarget heavy[] = {AsTarget(near, 3, 120)};
    EXPECT_EQ(claw.TryGrab(grabber, heavy, false), GrabResult::TooHeavy);
    const GrabTarget light[] = {AsTarget(near, 3)};
    EXPECT_EQ(claw.TryGrab(grabber, light, true), GrabResult::NotReady);
    EXPECT_EQ(claw.TryGrab(grabber, light, false), GrabResult::Grabbed);
    EXPECT_TRUE(near.State().Held);
    EXPECT_EQ(claw.HoldTotal, 8);
}

TEST(ClawGrab, CrushesUntilTheTargetBreaksFree) {
    const MechState grabber = MakeMech("Bulwark").State();
    MechController victim = MakeMech("Light", {0, 0, 8});
    const GrabTarget targets[] = {AsTarget(victim, 3)};
    ClawGrab claw = MakeClaw();
    claw.TryGrab(grabber, targets, false);
    int ticks = 0;
    const HitHandler count = [&](const Hit& hit, float damage, DamageType type, const WeaponDef&) {
        ++ticks;
        EXPECT_EQ(damage, 15);
        EXPECT_EQ(type, DamageType::Impact);
        EXPECT_EQ(hit.TargetId, 3);
    };
    // One long step must still deal both crushes that fall within its 1.2 seconds, rather than one
    // for each call.
    claw.Update(1.2f, grabber, targets, nullptr, count);
    EXPECT_EQ(ticks, 2);
    EXPECT_EQ(victim.State().Position.y, 1);
    // Struggling has to free it early: 1.2 + 3 seconds is well short of the 8 a hold may last.
    ChangeMech(victim, [](MechState& state) { state.Struggle = 1; });
    for (int second = 0; second < 3; ++second) claw.Update(1, grabber, targets, nullptr, count);
    EXPECT_FALSE(victim.State().Held);
    EXPECT_EQ(claw.LastEvent, GrabEvent::BrokeFree);
    EXPECT_EQ(claw.TryGrab(grabber, targets, false), GrabResult::NotReady) << "cooling down";
}

TEST(ClawGrab, ReachesAndHoldsThroughNoWall) {
    // Near is where the front of a wall 1 m thick stands. A wall 1 m high doesn't bar the grab,
    // one 9 m high does. At 7.8 the mech is held at 5.7 and not at the usual 6.1, which keeps it
    // 2.1 m off the wall. With the wall at 7 the same gap would put it at 4.9, and the grab is
    // refused.
    constexpr struct {
        float Near, Height;
        GrabResult Result;
        float HeldAt = 0;                             ///< Metres ahead.
    } kCases[] = {{5, 9, GrabResult::NothingInReach}, // between the two
                  {5, 1, GrabResult::Grabbed, 6.1f},
                  {30, 9, GrabResult::Grabbed, 6.1f},
                  {7.8f, 9, GrabResult::Grabbed, 5.7f}, // the other one stands beside it
                  {7, 9, GrabResult::NothingInReach}};
    for (const auto& [near, height, result, heldAt] : kCases) {
        SCOPED_TRACE(fmt::format("{} m ahead, {} m high", near, height));
        const Aabb wall{{-3, 0, near}, {20, height, near + 1}};
        Engine::CollisionWorld level;
        BuildBoxColliders(level, {&wall, 1});
        const MechState grabber = MakeMech("Bulwark").State();
        // The wall starts at x = -3, so in the cases where it is further off than 5 m the mech
        // stands to its left, with nothing between it and the grabber.
        MechController victim = MakeMech("Light", {near > 5 ? -5.2f : 0, 0, 8});
        const GrabTarget targets[] = {AsTarget(victim, 3)};
        ClawGrab claw = MakeClaw();
        // Walls reach the claw through this pointer; TryGrab and Update take none.
        claw.Level = &level;
        EXPECT_EQ(claw.TryGrab(grabber, targets, false), result);
        if (!victim.State().Held) continue;
        EXPECT_NEAR(victim.State().Position.z, heldAt, 0.1f);
    }
}

TEST(ClawGrab, AWallTakesAMechOutOfIt) {
    const Aabb wall{{-20, 0, 20}, {20, 9, 20.3f}};
    Engine::CollisionWorld level;
    BuildBoxColliders(level, {&wall, 1});
    MechState grabber = MakeMech("Bulwark").State();
    MechController victim = MakeMech("Light", {0, 0, 9});
    const GrabTarget targets[] = {AsTarget(victim, 3)};
    ClawGrab claw = MakeClaw();
    claw.Level = &level;
    ASSERT_EQ(claw.TryGrab(grabber, targets, false), GrabResult::Grabbed);
    // Walks the grabber towards the wall at 0.1 m a frame until the claw lets go. The limit of 16
    // only keeps the loop from running on if it never does.
    for (; claw.IsHolding() && grabber.Position.z < 16; grabber.Position.z += 0.1f)
        claw.Update(1 / 60.0f, grabber, targets, nullptr, {});
    EXPECT_EQ(claw.LastEvent, GrabEvent::LetGo);
    // At the usual 6.1 m ahead and 2.1 m off the wall, the mech would be stopped with the grabber
    // at 11.8. Getting past 12 shows that it is first drawn closer and let go only later.
    EXPECT_GT(grabber.Position.z, 12);

    // The grabber is an obstacle too, so the thrown mech is penned in between it and the wall.
    const Aabb boxes[] = {wall, ObstacleBox(grabber)};
    victim.Push(14, 0, 1);
    for (int frame = 0; frame < 60; ++frame) victim.Update(1 / 60.0f, {}, boxes, 1000);
    EXPECT_LT(victim.State().Position.z, 19) << "thrown against it, it stays on this side";
}

TEST(ClawGrab, ThrowsMechsAndProps) {
    const MechState grabber = MakeMech("Bulwark").State();
    MechController victim = MakeMech("Light", {0, 0, 8});
    ClawGrab claw = MakeClaw();
    const GrabTarget mech[] = {AsTarget(victim, 3, 27.5f)};
    claw.TryGrab(grabber, mech, false);
    EXPECT_EQ(claw.Throw(grabber, mech, nullptr), 28);
    EXPECT_GT(victim.State().PushVelocity.Z, 100);

    // A prop has no controller: its Body is the index of a physics body, and the throw shows in
    // that body's velocity.
    Engine::PhysicsWorld physics;
    const std::uint32_t crate = physics.AddBox({0, 1, 7}, {1, 1, 1});
    const GrabTarget prop[] = {{.Id = 1000,
                                .Kind = GrabKind::Prop,
                                .Body = static_cast<int>(crate),
                                .Owner = {1, 1},
                                .Position = {0, 1, 7},
                                .Radius = 0.5f,
                                .Mass = 0.15f}};
    Engine::CollisionWorld level; // where the crate is solid, too
    // The crate's own collider fills the very place the claw reaches for. It shares the prop's
    // Owner, and the grab has to succeed in spite of it.
    level.AddCollider({.Shape = Engine::CollisionShape::MakeBox({0.5f, 0.5f, 0.5f}),
                       .Position = prop[0].Position,
                       .Owner = prop[0].Owner});
    claw.Level = &level;
    // Cleared so that the second grab needn't wait.
    claw.Cooldown = 0;
    ASSERT_EQ(claw.TryGrab(grabber, prop, false), GrabResult::Grabbed);
    claw.Update(1 / 60.0f, grabber, prop, &physics, {});
    EXPECT_EQ(claw.Throw(grabber, prop, &physics), 22);
    // Thrown at 22, 30 degrees upwards: 22 × 0.5 = 11 up and 22 × 0.866 = 19.05 ahead.
    EXPECT_NEAR(physics.Bodies()[crate].LinearVelocity.y, 11, 0.01f);
    EXPECT_NEAR(physics.Bodies()[crate].LinearVelocity.z, 19.05f, 0.01f);
}

TEST(Loadout, MountsNeedTheirFiles) {
    EXPECT_TRUE(LoadoutExists("Cyclops"));
    EXPECT_TRUE(LoadoutExists("Cyclops", "kyrell"));
    EXPECT_FALSE(LoadoutExists("Medium"));
    // A name that is a path is refused, so a loadout can't be reached by way of other folders.
    EXPECT_FALSE(LoadoutExists("../../Assets/Loadouts/Cyclops"));
    EXPECT_FALSE(LoadLoadout("Medium"));
    // An unknown variant falls back to the unit's own loadout rather than failing.
    const auto warden = LoadLoadout("Warden", "no-such-variant");
    ASSERT_TRUE(warden);
    EXPECT_LE(warden->size(), 2u);
}

TEST(WeaponDef, ReadsWhatFits) {
    WeaponDef weapon;
    // Each key is judged alone: a kind with a fraction is still taken, a text for damage and a
    // number for name leave the defaults, and a negative ammo is kept as it is.
    ParseWeaponDef(*Engine::JsonValue::Parse(R"({"kind": 2.9, "damage": "5", "thrown": true, "ammo": -3, "name": 4})"),
                   weapon);
    EXPECT_TRUE(weapon.Is(WeaponKind::Melee));
    EXPECT_EQ(weapon.Damage, 100);
    EXPECT_TRUE(weapon.Thrown);
    EXPECT_EQ(weapon.Ammo, -3);
    EXPECT_EQ(weapon.Name, "Weapon");
    weapon.CooldownSeconds = 0.2f;
    // The heat is spread over 1.05 seconds, not just over the cooldown of 0.2.
    EXPECT_NEAR(weapon.HeatPerSecond(), 10 / 1.05f, 0.001f);
    weapon.SustainedHeatGrowth = 0.5f;
    // 1 + 0.5 × 0.5 = 1.25. The growth is capped, so 9 gives no more than 1 + 0.5.
    EXPECT_EQ(weapon.SustainedHeatFactor(0.5f), 1.25f);
    EXPECT_EQ(weapon.SustainedHeatFactor(9), 1.5f);
}

TEST(HitEffectPool, TheOldestSlotStartsAgain) {
    HitEffectPool pool;
    ASSERT_TRUE(pool.Init("Explosion", 6, 3.5f));
    // Seven hits for six slots: the last, at x = 6, takes over slot 0.
    for (int hit = 0; hit < 7; ++hit) pool.Spawn({static_cast<float>(hit), 0, 0});
    EXPECT_EQ(pool.Slots[0].Position.x, 6);
    // 220 frames are about 3.67 seconds, just beyond the 3.5 an effect lives. An age of -1 marks a
    // free slot.
    for (int frame = 0; frame < 220; ++frame) pool.Update(1 / 60.0f);
    for (const HitEffectPool::Slot& slot : pool.Slots) EXPECT_EQ(slot.Age, -1);
    EXPECT_FALSE(pool.Init("No such effect", 2, 1));
    // After a failed Init both calls must do no harm, so callers needn't check for a missing
    // effect.
    pool.Spawn({});
    pool.Update(1);
}
