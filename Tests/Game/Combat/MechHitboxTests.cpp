/*
 * Checks the hitboxes a mech registers in the collision world against the plain section boxes of
 * its state. RegisterMechHitboxes poses a set for an id and puts its colliders into World; a
 * HitTarget that points to the set's Registration is then tested through it. Registering the same
 * id again updates its set, and PruneMechHitboxes drops a set that wasn't registered since the
 * last pruning.
 */
#include "CombatFixture.h"

#include "Combat/MechHitboxes.h"

#include "Mech/WorldCast.h"
#include "Physics/VectorMath.h"

#include <random>

using Engine::operator-;

namespace {

struct MechHitboxTest : testing::Test {
    Engine::CollisionWorld World; // Outlives the table.
    MechHitboxTable Table;
};

TEST_F(MechHitboxTest, EveryClassIsHitWhereItsSectionBoxesStand) {
    int id = 0;
    for (const char* name : {"Light", "Medium", "Heavy", "Paragon", "Warden", "Cyclops", "Bulwark"}) {
        // The mech is moved, turned, twisted at the waist and half crouched, so a transform left
        // out of the hitboxes shows as an offset.
        MechState mech = PlaceMech(name, {20, 3, -7}, 50).State();
        mech.TorsoHeading = -35;
        mech.CrouchAmount = 0.5f;
        std::array<SectionBox, 9> boxes;
        mech.SectionBoxes(boxes);
        const MechHitboxSet* set = RegisterMechHitboxes(Table, World, ++id, mech);
        ASSERT_EQ(set->PosedBoxes.size(), boxes.size());
        for (std::size_t i = 0; i < boxes.size(); ++i) {
            EXPECT_EQ(set->PosedBoxes[i].Zone, boxes[i].Section);
            // Crouching keeps the legs' top in place and lets them sink into the ground.
            if (boxes[i].Section == MechSection::Legs) continue;
            EXPECT_LT(Engine::Length(set->PosedBoxes[i].Centre - boxes[i].Centre), 0.001f) << name << " " << i;
            EXPECT_LT(Engine::Length(set->PosedBoxes[i].HalfExtents - boxes[i].HalfExtents), 0.001f);
        }
    }
    // Seven mechs of nine boxes make 63 colliders, one for each box.
    EXPECT_EQ(World.ColliderCount(), 7u * 9);
}

TEST_F(MechHitboxTest, RaysAgreeWithTheSectionBoxes) {
    const TargetMech mech(7, {0, 0, 40}, 200);
    const MechHitboxSet* set = RegisterMechHitboxes(Table, World, 7, mech.Controller.State());
    HitTarget skinned = mech.Target;
    // Id and boxes are the same as the plain target's; the registration is the only difference
    // between the two casts.
    skinned.Hitboxes = &set->Registration;
    std::mt19937 random(9);
    // The upper 24 bits fit a float exactly and give -0.5 up to, but not including, 0.5. With that
    // x runs from -30 to 30 and aimY from -1 to 13. The fixed seed repeats the same rays in each
    // run.
    const auto draw = [&random] { return static_cast<float>(random() >> 8) * 0x1p-24f - 0.5f; };
    int hits = 0;
    for (int i = 0; i < 2000; ++i) {
        const float x = draw() * 60, y = draw() * 10 + 6, aimX = draw() * 10, aimY = draw() * 14 + 6;
        const DirectX::XMFLOAT3 origin{x, y, 0};
        const DirectX::XMFLOAT3 direction = Engine::Normalize(DirectX::XMFLOAT3{aimX, aimY, 40} - origin);
        const auto expected = CastRay(origin, direction, 100, &World, {&mech.Target, 1});
        const auto found = CastRay(origin, direction, 100, &World, {&skinned, 1});
        ASSERT_EQ(found.has_value(), expected.has_value());
        if (!found) continue;
        ++hits;
        EXPECT_EQ(found->Section, expected->Section);
        EXPECT_EQ(found->Facing, expected->Facing);
        EXPECT_NEAR(found->Distance, expected->Distance, 0.001f);
    }
    // Agreement on misses alone would say nothing about sections and distances.
    EXPECT_GT(hits, 500);
}

TEST_F(MechHitboxTest, ShotsStrikeTheSkinnedHitboxes) {
    const TargetMech mech(7, {0, 0, 60}, 180);
    const MechHitboxSet* set = RegisterMechHitboxes(Table, World, 7, mech.Controller.State());
    HitTarget target = mech.Target;
    target.Hitboxes = &set->Registration;
    Shooter shooter;
    shooter.World.Collision = &World;
    shooter.World.Targets = {&target, 1};
    // Box 2 is the centre torso, as the section expected below shows.
    shooter.Aim = mech.Boxes[2].Centre;
    for (const char* name : {"Cannon", "BeamRifle"}) {
        shooter.Hits.clear();
        shooter.Arm(LoadMount(name, 5, 1));
        shooter.Run(0.5f, {.Group1 = true});
        ASSERT_FALSE(shooter.Hits.empty());
        EXPECT_EQ(shooter.Hits[0].Where.TargetId, 7);
        EXPECT_EQ(shooter.Hits[0].Where.Section, MechSection::CenterTorso);
        EXPECT_EQ(shooter.Hits[0].Where.Facing, MechFacing::Front);
        // A beam can spread its damage over several hits, so the sum is compared and not a single
        // hit.
        EXPECT_NEAR(shooter.TotalDamage(), shooter.Mount().Def.Damage, 0.01f);
    }
    // The shooter takes the target's id, and its shots must then pass through those hitboxes.
    shooter.World.OwnId = 7;
    shooter.Hits.clear();
    shooter.Arm(LoadMount("Cannon", 5, 1));
    shooter.Run(0.5f, {.Group1 = true});
    EXPECT_TRUE(shooter.Hits.empty()) << "a mech never hits itself";
}

TEST_F(MechHitboxTest, SetsFollowTheirMechsAndGoWithThem) {
    MechController mech = PlaceMech("Medium", {}, 0);
    MechHealth health;
    health.Reset(mech.State().Class);
    // The arm is gone before the first registration, which has to carry the health into the set's
    // zones.
    health.Structure[MechSection::LeftArm] = 0;
    MechHitboxSet* set = RegisterMechHitboxes(Table, World, 7, mech.State(), {}, &health);
    EXPECT_EQ(Table.Damage.Registrations.size(), 1u);
    EXPECT_EQ(Table.Damage.Registrations[0].Name, "Mech 7");
    EXPECT_EQ(set->Zones.Values[MechSection::LeftArm].Structure, 0);
    const Engine::ColliderId first = set->Hitboxes.Instances[0].Collider;
    RegisterMechHitboxes(Table, World, 7, mech.State());
    EXPECT_EQ(set->Hitboxes.Instances[0].Collider, first) << "only moved";

    // Another class needs other boxes, so the colliders are made anew inside the same set, and the
    // pointer held here stays good. Nine colliders in the world mean that the old ones were
    // removed.
    mech.Reset(StandardClass("Heavy"), {}, 0);
    RegisterMechHitboxes(Table, World, 7, mech.State());
    EXPECT_EQ(set->Def.Name, "Heavy (greybox)");
    EXPECT_NE(set->Hitboxes.Instances[0].Collider, first);
    EXPECT_EQ(World.ColliderCount(), 9u);
    World.Clear();
    RegisterMechHitboxes(Table, World, 7, mech.State());
    EXPECT_EQ(World.ColliderCount(), 9u) << "a cleared world gets them again";

    // The first call spares the set because it was registered just before. No registration
    // follows, so the second call removes it together with its colliders and its damage entry.
    PruneMechHitboxes(Table);
    EXPECT_NE(FindMechHitboxes(Table, 7), nullptr);
    PruneMechHitboxes(Table);
    EXPECT_EQ(FindMechHitboxes(Table, 7), nullptr);
    EXPECT_EQ(World.ColliderCount(), 0u);
    EXPECT_TRUE(Table.Damage.Registrations.empty());
}

TEST_F(MechHitboxTest, AnArmSwingsOutAboutItsShoulder) {
    const MechController mech = PlaceMech("Medium", {}, 0);
    const MechHitboxSet* set = RegisterMechHitboxes(Table, World, 7, mech.State());
    const auto rightArm = [set] {
        for (const MechPosedBox& box : set->PosedBoxes)
            if (box.Zone == MechSection::RightArm) return box.Centre;
        return DirectX::XMFLOAT3{};
    };
    const DirectX::XMFLOAT3 straight = rightArm();
    RegisterMechHitboxes(Table, World, 7, mech.State(), {0, 90});
    // At heading 0 the mech's right is +x, so the arm's centre moves outwards and keeps its
    // height.
    EXPECT_GT(rightArm().x, straight.x + 1);
    EXPECT_NEAR(rightArm().y, straight.y, 0.001f);
}

} // namespace
