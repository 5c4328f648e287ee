/*
 * Hits a small target with rays, direct hits and blasts, and checks which zone and side is struck
 * and what the damage leaves. Def describes zones and hitboxes, Boxes turns the hitboxes into
 * colliders in World, and Zones holds the armour and structure left. System leads from a collider
 * back to its zone, applies the damage and adds a report. Boxes and System hold pointers into the
 * fixture, and Pose must run before HitOn, which reads the colliders it makes.
 */
#include "Gameplay/DamageSystem.h"
#include "Gameplay/Shot.h"

#include <gtest/gtest.h>

#include <cmath>

namespace Engine {
namespace {

constexpr Entity kTarget{3, 1};

/// A body (box), a head (sphere) and an arm (capsule) on one joint at the origin.
struct DamageTest : testing::Test {
    DamageTest() {
        Bones.Joints = {{"body", -1, {}}};
        Bones.ComputeInverseBind();
        Def.Name = "Test";
        Def.ReferenceJoint = "body";
        // As the tests below show, 10, 8 and 5 are the armour of the three sides, 10 at the front,
        // and 20 is the structure.
        for (const char* name : {"body", "head", "arm"}) Def.Zones.push_back({name, name, 10, 8, 5, 20});
        Def.Hitboxes = {{.Zone = 0, .Joint = "body", .Kind = HitboxDef::Shape::Box, .HalfExtents = {1, 1, 1}},
                        {.Zone = 1, .Joint = "body", .Centre = {0, 2, 0}, .Radius = 0.5f},
                        {.Zone = 2,
                         .Joint = "body",
                         .Kind = HitboxDef::Shape::Capsule,
                         .PointA = {2, 1, 0},
                         .PointB = {2, -1, 0},
                         .Radius = 0.25f}};
        Def.Generation = 1;
        Boxes.World = &World;
        Boxes.Def = &Def;
        Boxes.Skeleton = &Bones;
        Boxes.Owner = kTarget;
        Pose(1);
        Zones.Init(Def);
        System.Register(kTarget, &Boxes, &Zones, "Target");
    }

    // The scale works about the origin, so it moves the shapes as well as sizing them.
    void Pose(float scale) {
        DirectX::XMFLOAT4X4 world;
        DirectX::XMStoreFloat4x4(&world, DirectX::XMMatrixScaling(scale, scale, scale));
        Boxes.Update({&DirectX::kIdentity4x4, 1}, world);
    }

    // A hit without a ray: it takes the zone's collider directly. The default direction, along -z,
    // strikes the front.
    ProjectileHit HitOn(int zone, float damage, DirectX::XMFLOAT3 direction = {0, 0, -1}) const {
        return {.Target = kTarget,
                .Collider = Boxes.Instances[static_cast<std::size_t>(zone)].Collider,
                .Direction = direction,
                .Damage = damage};
    }

    CollisionWorld World; // First: the hitboxes remove their colliders from it.
    Skeleton Bones;
    HitboxSetDef Def;
    Hitboxes Boxes;
    ZoneDamageState Zones;
    DamageSystem System;
};

TEST_F(DamageTest, ARayFindsZoneAndSide) {
    const auto query = World.RayCast({0, 2, 9}, {0, 0, -1}, 20);
    ASSERT_TRUE(query);
    const auto hit = System.ResolveHitbox(*query, {0, 0, -1});
    ASSERT_TRUE(hit);
    EXPECT_EQ(hit->Zone, 1);
    EXPECT_EQ(hit->Facing, HitArc::Front);
    // From z = 9 to the head's surface at z = 0.5.
    EXPECT_FLOAT_EQ(hit->Distance, 8.5f);

    // The arm reaches out to x = 2.25, so the ray meets it before the body, whose side is at x =
    // 1.
    const auto arm = World.RayCast({9, 0.9f, 0}, {-1, 0, 0}, 20);
    ASSERT_TRUE(arm);
    EXPECT_EQ(System.ResolveHitbox(*arm, {-1, 0, 0})->Zone, 2);
    EXPECT_EQ(System.ResolveHitbox(*arm, {-1, 0, 0})->Facing, HitArc::Side);
    // The same touch seen along another direction: the side comes from where the shot is heading,
    // not from the surface it met.
    EXPECT_EQ(System.ResolveHitbox(*arm, {0, 0, 1})->Facing, HitArc::Rear);
}

TEST_F(DamageTest, ArmourFirstThenStructureThenNothing) {
    Def.Factors[1] = {.Armour = 0.5f, .Structure = 1};
    ProjectileHit hit = HitOn(0, 30);
    hit.DamageType = 1;
    // At a factor of 0.5 the 10 points of armour use up 20 of the 30 damage. The other 10 go to
    // the structure at full strength and leave 10 of its 20.
    EXPECT_EQ(System.Apply(hit), 1u);
    const DamageReport& report = System.Reports.back();
    EXPECT_FLOAT_EQ(report.ArmourTaken, 10);
    EXPECT_TRUE(report.ArmourBroken);
    EXPECT_FLOAT_EQ(report.StructureTaken, 10);
    EXPECT_FLOAT_EQ(report.StructureLeft, 10);
    EXPECT_FLOAT_EQ(Zones.Values[0].Armour[1], 8) << "the other sides keep theirs";

    System.Apply(HitOn(0, 15));
    EXPECT_TRUE(System.Reports.back().StructureDestroyed);
    // The front armour is gone, so 15 meets the remaining 10 of structure and 5 is left over.
    EXPECT_FLOAT_EQ(System.Reports.back().LeftOver, 5);
    System.Apply(HitOn(0, 7, {0, 0, 1}));
    EXPECT_FLOAT_EQ(System.Reports.back().LeftOver, 7) << "a dead zone lets everything through";

    // At a factor of 0 the armour neither wears nor shields: all 6 reach the structure.
    Def.Factors[2].Armour = 0;
    const DamageReport through = Zones.ApplyDamage(1, 6, 2, HitArc::Front);
    EXPECT_EQ(through.ArmourTaken, 0);
    EXPECT_FLOAT_EQ(through.StructureTaken, 6);
}

TEST_F(DamageTest, BlastsShareTheirDamageAmongTheZonesInReach) {
    // The radius of 5 takes in all three zones, so each gets 9 / 3 = 3.
    EXPECT_EQ(System.ApplySplash(kTarget, {1.2f, 1.2f, 0}, 5, 9, 0, 0, {}, nullptr), 3u);
    for (const DamageReport& report : System.Reports) EXPECT_FLOAT_EQ(report.Damage, 3);

    System.Reports.clear();
    // The head's top, at y = 2.5, is 1.5 away and within reach; the body's, at y = 1, is 3 away
    // and the arm is farther still.
    EXPECT_EQ(System.ApplySplash(kTarget, {0, 4, 0}, 1.9f, 9, 1, 0, {}, nullptr), 1u);
    EXPECT_EQ(System.Reports[0].Zone, 1);
    EXPECT_EQ(System.Reports[0].Facing, HitArc::Side) << "from straight above";

    // Out of reach of every hitbox, but something was touched: that takes it all.
    ProjectileHit hit = HitOn(2, 4);
    hit.Splash = true;
    hit.Radius = 0.1f;
    hit.Origin = {50, 0, 0};
    EXPECT_EQ(System.Apply(hit), 1u);
    EXPECT_EQ(System.Reports.back().Zone, 2);
    EXPECT_TRUE(System.Reports.back().Splash);
    // With no collider either, there is no zone to fall back on.
    hit.Collider = {};
    EXPECT_EQ(System.Apply(hit), 0u);
}

TEST_F(DamageTest, StrangersGoToTheOtherReceivers) {
    struct Counter : DamageReceiver {
        void ReceiveHit(const ProjectileHit&) override { ++Hits; }
        int Hits = 0;
    } first, second;
    System.Receivers = {&first, &second};
    // System knows this target, so it deals with the hit itself and passes it to nobody.
    System.ReceiveHit(HitOn(0, 1));
    EXPECT_EQ(first.Hits, 0);
    System.Unregister(kTarget);
    System.ReceiveHit(HitOn(0, 1));
    EXPECT_EQ(first.Hits, 1);
    EXPECT_EQ(second.Hits, 1);
    // Still the one report from before: a hit that is passed on adds none.
    EXPECT_EQ(System.Reports.size(), 1u);
}

TEST_F(DamageTest, OnlyTheLatestReportsStayInTheList) {
    for (int i = 0; i < 33; ++i) System.Apply(HitOn(0, 0.1f));
    // Reports keeps growing until someone clears it, while Recent stops at 32.
    EXPECT_EQ(System.Reports.size(), 33u);
    EXPECT_EQ(System.Recent.size(), 32u);
}

TEST_F(DamageTest, ValuesFromOutsideStayWithinTheZone) {
    // Values are held between 0 and the zone's own maximum, so 99 becomes 5. Infinity and NaN
    // become 0, not the maximum.
    EXPECT_TRUE(Zones.Set(0, {{INFINITY, -3, 99}, NAN}));
    EXPECT_EQ(Zones.Values[0], (ZoneValues{{0, 0, 5}, 0}));
    EXPECT_FALSE(Zones.Set(3, {}));
    EXPECT_FALSE(Zones.Set(-1, {}));
}

TEST_F(DamageTest, CollidersFollowScaleAndDefinition) {
    const ColliderId old = Boxes.Instances[1].Collider;
    Pose(2);
    const ColliderId scaled = Boxes.Instances[1].Collider;
    // A new scale replaces the colliders, so an id kept from before no longer belongs to the
    // hitbox.
    EXPECT_NE(scaled, old);
    // Twice the size: the radius goes from 0.5 to 1 and the centre from y = 2 to y = 4.
    EXPECT_FLOAT_EQ(World.FindCollider(scaled)->Shape.Radius, 1);
    EXPECT_FLOAT_EQ(World.FindCollider(scaled)->Position.y, 4);
    Pose(2);
    EXPECT_EQ(Boxes.Instances[1].Collider, scaled) << "the same scale only moves them";

    Def.Hitboxes.push_back({.Zone = 0, .Joint = "tail"});
    // The raised generation marks the definition as edited, and the next Update takes up its new
    // list.
    ++Def.Generation;
    Pose(2);
    EXPECT_EQ(Boxes.Instances.size(), 3u) << "no such joint";
    EXPECT_EQ(World.ColliderCount(), 3u);
    Boxes.RemoveColliders();
    EXPECT_EQ(World.ColliderCount(), 0u);
}

TEST(HitboxFitTest, ShapesTakeTheirPlace) {
    // The first three numbers of a row; row 3 is the translation in DirectXMath's row-vector
    // layout.
    const auto row = [](const DirectX::XMFLOAT4X4& m, int i) { return DirectX::XMFLOAT3{m(i, 0), m(i, 1), m(i, 2)}; };
    // A capsule whose ends coincide has no axis to turn to, so it becomes a sphere at that point.
    const auto point = Hitboxes::FitShape(
        {.Kind = HitboxDef::Shape::Capsule, .PointA = {1, 2, 3}, .PointB = {1, 2, 3}, .Radius = 0.7f});
    EXPECT_EQ(point.Shape.Kind, ShapeKind::Sphere);
    EXPECT_EQ(row(point.Local, 3), (DirectX::XMFLOAT3{1, 2, 3}));

    // PointA lies above PointB, exactly opposite to the upright axis, where no single turning axis
    // follows from the two directions. The length of 2 gives a half height of 1.
    const auto down = Hitboxes::FitShape({.Kind = HitboxDef::Shape::Capsule, .PointA = {0, 2, 0}, .PointB = {}});
    EXPECT_FLOAT_EQ(down.Shape.HalfHeight, 1);
    EXPECT_FLOAT_EQ(down.Local(1, 1), -1) << "half a turn";
    EXPECT_FLOAT_EQ(down.Local(0, 0), 1) << "about x";

    const auto turned = Hitboxes::FitShape({.Kind = HitboxDef::Shape::Box, .Angles = {0, 90, 0}});
    // A quarter turn about y takes x onto the z axis; the test leaves open which way.
    EXPECT_NEAR(std::fabs(turned.Local(0, 2)), 1, 1e-6f);
}

} // namespace
} // namespace Engine
