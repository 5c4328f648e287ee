/*
 * Puts a squad of wingmen through small staged fights and checks where they go, whom they shoot at
 * and what they report. Patrol turns a list of boxes into colliders and a navmesh, spawns the
 * squad and feeds it contacts at 60 frames a second. Between runs the tests change its public
 * fields or give an order, so each run carries on from the state the last one left. Shots adds up
 * over all runs of a patrol, so a later check may need an earlier count to compare with.
 */
#include "AI/PilotMath.h"
#include "AI/WingmanSquad.h"
#include "Mech/Loadout.h"
#include "Mech/WorldCast.h"

#include <gtest/gtest.h>

using DirectX::XMFLOAT3;

namespace {

/// A leader at the origin who looks along +z, one wingman or more in their places beside him, and somebody hostile who
/// only stands there.
struct Patrol {
    // The order matters: the boxes become colliders, the navmesh is built from those, and the
    // squad is then given the navmesh's address. The heading of 180 turns the foe towards the
    // leader.
    explicit Patrol(const XMFLOAT3& foe, std::vector<Aabb> boxes = {}, int wingmen = 1) : Boxes(std::move(boxes)) {
        const MechClass medium = StandardClass("Medium");
        BuildBoxColliders(Collision, Boxes);
        Navmesh.Build(Collision, 600, medium);
        Foe.Reset(medium, foe, 180);
        FoeHealth.Reset(medium);
        Squad.Spawn(wingmen, medium, DefaultLoadout(), Leader, {}, &Navmesh, Tuning, {});
    }

    void Run(float seconds, int leaderLock = -1) {
        constexpr float kStep = 1.0f / 60;
        // Any positive time gives at least one frame. 0.01 s is shorter than a step of 1/60 s and
        // so gives exactly one, which lets a test look at every single frame.
        for (float t = 0; t < seconds; t += kStep) {
            // The colliders take everybody's pose before the squad is updated, so it acts on where
            // the last frame left them.
            Colliders.Sync(Collision, kFirstEnemyId, Foe.State());
            for (const auto& member : Squad.Members)
                Colliders.Sync(Collision, member->Mech.Id, member->Mech.Controller.State());
            // Built anew each frame, so that a change to LeaderKnows, Vehicle or Other between two
            // runs takes effect at once.
            std::vector<HostileContact> contacts{
                {.Id = kFirstEnemyId, .Mech = &Foe.State(), .Health = &FoeHealth, .KnownToLeader = LeaderKnows}};
            if (Vehicle)
                contacts.push_back(
                    {.Id = kVehicleId,
                     .Unit = WorldMech{.Id = kVehicleId, .Position = *Vehicle, .Height = 3, .Weight = 0.3f},
                     .Label = "LIGHT VEHICLE 1"});
            if (Other) contacts.push_back({.Id = kFirstEnemyId + 1, .Mech = &Other->State(), .Health = &FoeHealth});
            Squad.Update({.Dt = kStep,
                          .Leader = Leader,
                          .LeaderLock = leaderLock,
                          .Contacts = contacts,
                          .Collision = &Collision,
                          .Navmesh = &Navmesh,
                          .Colliders = &Colliders,
                          .Obstacles = Boxes,
                          .HalfExtent = 600,
                          .Shots = {&Collision, {}, -1, {}, {}},
                          .Tuning = &Tuning},
                         {});
            // Only the first wingman's shots count, even in a patrol of two.
            Shots += Wingman().Weapons.ShotsThisFrame;
        }
    }
    static constexpr int kVehicleId = kFirstUnitId;
    EnemyMech& Wingman() { return Squad.Members.front()->Mech; }
    // Refers to the live position. A test that compares with an earlier place has to copy it
    // before it runs on.
    const XMFLOAT3& Place() { return Wingman().Controller.State().Position; }

    std::vector<Aabb> Boxes;
    Engine::CollisionWorld Collision;
    MechNavmesh Navmesh;
    MechColliders Colliders;
    MechController Foe;
    std::optional<MechController> Other; ///< Somebody else who is hostile.
    MechHealth FoeHealth;
    bool LeaderKnows = false;
    std::optional<XMFLOAT3> Vehicle; ///< A hostile one.
    LeaderState Leader;
    KyrellWingmenTuning Tuning;
    WingmanSquad Squad;
    int Shots = 0;
};

} // namespace

TEST(Wingmen, GoAfterWhomTheirLeaderSees) {
    // The wall is 20 m high and 120 m wide and stands between the squad and the foe, so the
    // wingman can't find him by himself.
    Patrol patrol({0, 0, 380}, {{{-60, 0, 300}, {60, 20, 306}}});
    patrol.Run(5, kFirstEnemyId);
    EXPECT_FALSE(patrol.Wingman().Pilot.Foe.Known) << "nobody told him";
    patrol.Squad.Order(SquadOrder::Attack, {}, kFirstEnemyId);
    // The lock lasts one second after the order, then Run falls back to -1. The order has to
    // outlive the lock.
    patrol.Run(1, kFirstEnemyId);
    patrol.Run(90); // the leader has turned to somebody else
    EXPECT_GT(patrol.Shots, 0) << "he stands " << GroundDistance(patrol.Place(), patrol.Foe.State().Position)
                               << " m off: " << patrol.Wingman().Pilot.Status;
}

TEST(Wingmen, FightTheVehicleThatTheirOrderNames) {
    Patrol patrol({0, 0, 120}); // a mech stands near him
    // About 45 m from the leader, against 120 m for the mech. The order names the vehicle, and its
    // label has to turn up in the status row.
    patrol.Vehicle = {20, 0, 40};
    patrol.Squad.Order(SquadOrder::Attack, {}, Patrol::kVehicleId);
    patrol.Run(8, Patrol::kVehicleId);
    EXPECT_EQ(patrol.Wingman().Pilot.Foe.Id, Patrol::kVehicleId);
    EXPECT_EQ(patrol.Squad.StatusRows().front().TargetName, "LIGHT VEHICLE 1");
    EXPECT_GT(patrol.Shots, 0) << patrol.Wingman().Pilot.Status;
}

TEST(Wingmen, WithoutATargetGoForWhomTheirLeaderKnowsOrWithHim) {
    for (const bool known : {true, false}) {
        Patrol patrol({0, 0, 380}, {{{-60, 0, 300}, {60, 20, 306}}});
        patrol.LeaderKnows = known;
        patrol.Squad.Order(SquadOrder::Attack, {}, -1);
        // The leader goes 300 m back, away from the foe, so a wingman who merely stays put fails
        // the check of 60 m.
        if (!known) patrol.Leader.Position = {0, 0, -300};
        patrol.Run(60);
        if (known)
            EXPECT_GT(patrol.Shots, 0) << patrol.Wingman().Pilot.Status;
        else
            EXPECT_LT(GroundDistance(patrol.Place(), patrol.Leader.Position), 60) << patrol.Wingman().Pilot.Status;
    }
}

TEST(Wingmen, TellHowFarTheirTargetIsNow) {
    Patrol patrol({0, 0, 200});
    patrol.Squad.Orders.Code = AdvanceCode::Avoid;
    patrol.Tuning.UseCover = 0;
    patrol.Run(5);
    // The wingman's place is near (-21, -21), so this puts the foe 79 + 21 = 100 m straight ahead
    // of him. He was about 222 m off before, and a stale distance would show.
    patrol.Foe.CarryTo({-21, 0, 79});
    patrol.Run(0.1f);
    EXPECT_EQ(patrol.Squad.StatusRows().front().StateText, "target in sight (100 m)");
}

TEST(Wingmen, LeaveAPlaceWhereTheirGunsAreBlocked) {
    // His eyes clear this wall, his guns don't.
    Patrol patrol({-21, 0, 200}, {{{-33, 0, -14}, {-9, 9.6f, -10}}});
    patrol.Tuning.UseCover = 0;
    patrol.Run(30);
    EXPECT_TRUE(patrol.Wingman().Pilot.Foe.Seen);
    EXPECT_GT(patrol.Shots, 0);
    // The leader is still at the origin, so this measures how far the wingman strayed to get his
    // shot.
    EXPECT_LT(GroundDistance(patrol.Place(), {}), 90) << "he has left his leader";
}

TEST(Wingmen, HoldTheirFireWhileAStrayCouldStrikeTheirLeader) {
    Patrol patrol({0, 0, 200});
    patrol.Squad.Order(SquadOrder::Halt, {}, -1);
    const XMFLOAT3 place = patrol.Place();
    const float line = BearingTo(place, patrol.Foe.State().Position);
    // 60 m ahead and 5 m aside is less than 5 degrees off the line to the foe. The 40 m further
    // down make it about 34 degrees, which leaves the line free.
    patrol.Leader.Position = Offset(place, line, 60, 5);
    patrol.Run(10);
    // Shows that he holds his fire although he sees the foe, and not because he has nobody to
    // shoot at.
    EXPECT_TRUE(patrol.Wingman().Pilot.Foe.Seen);
    EXPECT_EQ(patrol.Shots, 0);
    patrol.Leader.Position = Offset(place, line, 60, 40);
    patrol.Run(10);
    EXPECT_GT(patrol.Shots, 0);
}

TEST(Wingmen, TurnNoBurningBeamOverTheirLeader) {
    Patrol patrol({0, 0, 200});
    patrol.Squad.Order(SquadOrder::Halt, {}, -1);
    const XMFLOAT3 place = patrol.Place();
    patrol.Leader.Position = Offset(place, 0, 60, 0);
    patrol.Foe.CarryTo(Offset(place, -20, 150, 0));
    float side = -20, nearest = 1e9f;
    int beams = 0;
    // 1800 runs of one frame each, half a minute in all, so no frame of a burning beam goes
    // unseen.
    for (int frame = 0; frame < 60 * 30; ++frame) {
        patrol.Run(0.01f);
        for (const WeaponMount& mount : patrol.Wingman().Weapons.Mounts) {
            if (mount.BeamLeft <= 0) continue;
            const float off =
                Wrap180(BearingTo(mount.BeamStart, mount.BeamEnd) - BearingTo(mount.BeamStart, patrol.Leader.Position));
            // How far the beam passes from the leader, who stands 60 m off: 20 degrees give about
            // 20 m, and the 2.5 m demanded below are about 2.4 degrees.
            nearest = std::min(nearest, 60 * std::abs(std::sin(off * kRadiansPerDegree)));
            if (!mount.Fired) continue;
            ++beams; // his target crosses over while it burns
            side = -side;
            patrol.Foe.CarryTo(Offset(place, side, 150, 0));
        }
    }
    // Without any beam, nearest would keep its huge starting value and the next check would pass
    // for nothing.
    EXPECT_GT(beams, 2);
    EXPECT_GT(nearest, 2.5f);
}

TEST(Wingmen, ShootAtSomebodyElseWhileTheirLeaderStandsBeforeTheirTarget) {
    Patrol patrol({0, 0, 200});
    patrol.Squad.Order(SquadOrder::Halt, {}, -1);
    const XMFLOAT3 place = patrol.Place();
    patrol.Leader.Position = Offset(place, BearingTo(place, patrol.Foe.State().Position), 60, 0);
    // Seen from the wingman's place, this one stands at about 45 degrees and the first foe at
    // about 5, so the leader blocks only the line to the first.
    patrol.Other.emplace().Reset(StandardClass("Medium"), {150, 0, 150}, 180);
    patrol.Run(15, kFirstEnemyId);
    EnemyPilot& pilot = patrol.Wingman().Pilot;
    EXPECT_GT(patrol.Shots, 0) << pilot.Status;
    EXPECT_EQ(pilot.Senses.Remember(kFirstEnemyId + 1).PassedOverFor, 0) << "nobody stands before this one";
}

TEST(Wingmen, ShootAtSomebodyWhoStandsBesideAWreckOfTheirs) {
    Patrol patrol({0, 0, 150}, {}, 2);
    EnemyMech& lost = patrol.Squad.Members.back()->Mech;
    // A centre torso without structure makes him a wreck. He lies about 6 m from the foe, close to
    // the line of fire.
    lost.Health.Structure[MechSection::CenterTorso] = 0;
    lost.Controller.CarryTo({5, 0, 154});
    patrol.Run(10);
    EXPECT_GT(patrol.Shots, 0) << patrol.Wingman().Pilot.Status;
}

TEST(Wingmen, FightBesideEachOther) {
    Patrol patrol({0, 0, 400}, {}, 2);
    patrol.Squad.Order(SquadOrder::Attack, {}, kFirstEnemyId);
    patrol.Run(40, kFirstEnemyId);
    const XMFLOAT3& other = patrol.Squad.Members.back()->Mech.Controller.State().Position;
    EXPECT_GT(std::abs(patrol.Place().x - other.x), 20);
    // The foe stands 400 m from the leader, so the second wingman must have advanced as well
    // instead of leaving the fight to the first.
    EXPECT_LT(GroundDistance(other, patrol.Foe.State().Position), 260);
}

TEST(Wingmen, HideWhileTheyMustHoldTheirFire) {
    Patrol patrol({0, 0, 150}, {{{-60, 0, -45}, {-40, 20, -35}}});
    patrol.Squad.Orders.FireAtWill = false;
    patrol.Run(20);
    EXPECT_EQ(patrol.Shots, 0);
    EXPECT_TRUE(patrol.Wingman().Pilot.Cover.Covered) << patrol.Wingman().Pilot.Status;
    // A copy on purpose: a reference would follow him, and the distance below would be zero
    // wherever he went.
    const XMFLOAT3 hidden = patrol.Place();
    patrol.Run(20);
    EXPECT_LT(GroundDistance(patrol.Place(), hidden), 5) << "he doesn't step out again";
    const XMFLOAT3 mark{-63, 0, -90};
    patrol.Squad.Order(SquadOrder::MoveTo, mark, -1);
    patrol.Run(20);
    EXPECT_LT(GroundDistance(patrol.Place(), mark), 10) << "he goes where he is sent";
    // FireAtWill is still false as far as this test sets it. The order to attack a named foe has
    // to be enough to make him shoot.
    patrol.Squad.Order(SquadOrder::Attack, {}, kFirstEnemyId);
    patrol.Run(20, kFirstEnemyId);
    EXPECT_GT(patrol.Shots, 0);
    EXPECT_FALSE(patrol.Wingman().Pilot.Status.starts_with("holds its fire"));

    Patrol freed({0, 0, 150}, patrol.Boxes);
    freed.Squad.Orders.FireAtWill = false;
    const EnemyPilot& pilot = freed.Wingman().Pilot;
    // Waits up to 5 s, in steps of a tenth, until he heads for cover, so that the permission to
    // fire reaches him on his way there. The pilot is a reference and shows his current state
    // after each step.
    for (int i = 0; i < 50 && pilot.State != PilotState::SeekCover; ++i) freed.Run(0.1f);
    ASSERT_TRUE(pilot.Status.starts_with("holds its fire")) << pilot.Status;
    freed.Squad.Orders.FireAtWill = true;
    freed.Run(2);
    EXPECT_GT(freed.Shots, 0);
    EXPECT_FALSE(pilot.Status.starts_with("holds its fire"));
}

TEST(Wingmen, StepOutFromBehindTheirLeader) {
    Patrol patrol({0, 0, 200});
    const XMFLOAT3 place = patrol.Place();
    // The leader stands right in the line of fire, as in the tests with Halt, but here no order
    // keeps the wingman from stepping aside.
    patrol.Leader.Position = Offset(place, BearingTo(place, patrol.Foe.State().Position), 60, 0);
    patrol.Run(20);
    EXPECT_GT(patrol.Shots, 0) << patrol.Wingman().Pilot.Status;
}

TEST(Wingmen, GoRoundSomebodyWhoStandsRightBeforeTheirLeader) {
    Patrol patrol({0, 0, 150});
    // Only 12 m before the foe, so a small step aside hardly opens the line.
    patrol.Leader.Position = {0, 0, 138};
    patrol.Squad.Order(SquadOrder::Attack, {}, kFirstEnemyId);
    patrol.Run(45, kFirstEnemyId);
    EXPECT_GT(patrol.Shots, 0) << patrol.Wingman().Pilot.Status;
}

TEST(Wingmen, LeaveTheirLeadersLineOfFire) {
    Patrol patrol({0, 0, 200});
    // Right on the line from the leader to the foe. At 30 m, the 5 degrees demanded below are less
    // than 3 m to the side.
    patrol.Wingman().Controller.CarryTo({0, 0, 30});
    patrol.Run(15);
    const float line = BearingTo({}, patrol.Foe.State().Position);
    EXPECT_GT(std::abs(Wrap180(BearingTo({}, patrol.Place()) - line)), 5) << patrol.Wingman().Pilot.Status;
    EXPECT_GT(patrol.Shots, 0);
    // He must have come to rest beside the line, not just be crossing it when the time is up.
    EXPECT_FALSE(patrol.Wingman().Pilot.Legs.Active);
    EXPECT_TRUE(patrol.Wingman().Pilot.Status.starts_with("target in sight")) << patrol.Wingman().Pilot.Status;
}

TEST(Wingmen, SayOnlyWhatLasts) {
    // Somebody walks out of cover and back every few seconds.
    Patrol patrol({0, 0, 150}, {{{-40, 0, 120}, {-15, 20, 124}}});
    patrol.Squad.Order(SquadOrder::Halt, {}, -1);
    // Drops whatever was reported so far, since the check below compares the whole list.
    patrol.Squad.Reports.clear();
    for (int i = 0; i < 10; ++i) {
        // At x = 0 the wingman sees past the wall's edge at x = -15; at x = -28 the wall hides the
        // foe. Ten turns of 2 s may still bring only one report.
        patrol.Foe.CarryTo({i % 2 ? -28.0f : 0.0f, 0, 150});
        patrol.Run(2);
    }
    EXPECT_EQ(patrol.Squad.Reports, std::vector<std::string>{"Wingman 1: Contact, engaging"});
    patrol.Foe.CarryTo({0, 0, 590});
    patrol.Run(40);
    EXPECT_EQ(patrol.Squad.Reports.back(), "Wingman 1: Clear");
}

TEST(Wingmen, SpareNoLeaderWhomTheyCannotHurt) {
    for (const bool isWreck : {false, true}) {
        Patrol patrol({0, 0, 200});
        patrol.Squad.Order(SquadOrder::Halt, {}, -1);
        const XMFLOAT3 place = patrol.Place();
        // The same 5 m beside the line that make him hold his fire elsewhere. Here either the
        // tuning or the leader's state has to lift that.
        patrol.Leader.Position = Offset(place, BearingTo(place, patrol.Foe.State().Position), 60, 5);
        patrol.Leader.Destroyed = isWreck;
        if (!isWreck) patrol.Tuning.FriendlyFire = 0;
        patrol.Run(10);
        EXPECT_GT(patrol.Shots, 0) << (isWreck ? "a wreck" : "friendly fire is off");
    }
}

TEST(Wingmen, MoveToTheMarkUnderFire) {
    Patrol patrol({0, 0, 200});
    patrol.Run(6);
    EXPECT_GT(patrol.Shots, 0);
    const int before = patrol.Shots;
    patrol.Squad.Order(SquadOrder::MoveTo, {150, 0, 0}, -1);
    patrol.Run(45);
    EXPECT_LT(GroundDistance(patrol.Place(), {150, 0, 0}), 61);
    // Counted from the shots before the order, which would otherwise satisfy the check by
    // themselves.
    EXPECT_GT(patrol.Shots, before + 3) << "he fires on the way";
}

TEST(Wingmen, StopBeforeAHouseThatStandsInTheirPlace) {
    // The house is centred on his place at (-21, -21). He has to settle for a spot beside it and
    // still count as being at his post.
    Patrol patrol({0, 0, 580}, {{{-27, 0, -27}, {-15, 20, -15}}});
    patrol.Run(5);
    EXPECT_EQ(patrol.Wingman().Pilot.Status, "at its post");
}

TEST(Wingmen, GoAsNearAsTheyCanToAMarkOnAShip) {
    Patrol patrol({0, 0, 580}, {{{110, 0, -80}, {140, 20, 80}}});
    patrol.Squad.Order(SquadOrder::MoveTo, {125, 0, 0}, -1);
    patrol.Run(45);
    // The mark is 15 m inside the long sides, and the ends are 80 m away, so only a spot near the
    // middle of a long side will do.
    EXPECT_LT(GroundDistance(patrol.Place(), {125, 0, 0}), 30) << patrol.Wingman().Pilot.Status;
}

TEST(Wingmen, WorkTheirWayRoundAWallWhenTheyAreSentAtSomebody) {
    // It shows only his head, and from where they stand the way round it is long.
    Patrol patrol({0, 0, 230}, {{{-25, 0, 166}, {25, 9.6f, 170}}});
    patrol.Tuning.UseCover = 0;
    patrol.Squad.Order(SquadOrder::Attack, {}, kFirstEnemyId);
    patrol.Run(60, kFirstEnemyId);
    EXPECT_GT(patrol.Shots, 0) << patrol.Wingman().Pilot.Status;
}

TEST(Wingmen, FindAShotWhereHousesStandAtTheirRange) {
    // They see over the low ones, and can't shoot over them.
    const std::vector<Aabb> cases[] = {
        {{{-40, 0, 140}, {40, 9.6f, 160}}},
        {{{-40, 0, 120}, {40, 20, 180}}},
        // The way round both leads out of range for a while.
        {{{-25.4f, 0, 135.6f}, {-6.2f, 9.9f, 169.3f}}, {{-20.3f, 0, 228.7f}, {22.8f, 8.8f, 240.4f}}},
    };
    for (const std::vector<Aabb>& houses : cases) {
        Patrol patrol({0, 0, 400}, houses);
        patrol.Tuning.UseCover = 0;
        patrol.Squad.Order(SquadOrder::Attack, {}, kFirstEnemyId);
        patrol.Run(60, kFirstEnemyId);
        // The houses are taken by reference, so the difference of the addresses is the index of
        // the case.
        EXPECT_GT(patrol.Shots, 0) << "case " << &houses - cases << ": he stands at " << patrol.Place().z << ", "
                                   << patrol.Wingman().Pilot.Status;
    }
}

TEST(Wingmen, WaitWhileTheirPlaceBesideTheirLeaderLiesDeepInAHouse) {
    // The ground nearest to it is on the far side, a long way round.
    Patrol patrol({0, 0, 580}, {{{-30, 0, -60}, {-10, 20, 60}}});
    patrol.Wingman().Controller.CarryTo({0, 0, -40});
    patrol.Run(20);
    EXPECT_LT(GroundDistance(patrol.Place(), {0, 0, -40}), 5) << patrol.Wingman().Pilot.Status;
    // With the leader 120 m further on, the place beside him is clear of the house, and the
    // wingman has to stop waiting and follow.
    patrol.Leader.Position = {0, 0, 120};
    patrol.Run(40);
    EXPECT_LT(GroundDistance(patrol.Place(), patrol.Leader.Position), 40) << patrol.Wingman().Pilot.Status;
}

TEST(Wingmen, FallBackAsFarAsTheMapGoes) {
    Patrol patrol({0, 0, 580});
    patrol.Leader.Position = {0, 0, -540};
    patrol.Wingman().Controller.CarryTo({0, 0, -540});
    patrol.Squad.Order(SquadOrder::Retreat, {}, -1);
    patrol.Run(20);
    // From -540 he has to get at least 40 m further back, to within 20 m of the edge at -600.
    EXPECT_LT(patrol.Place().z, -580);
}
