/*
 * Lets enemy pilots act in small worlds in fixed steps and checks what they come to do: whom they
 * notice, where they go, when they fire. An Encounter holds one enemy, a player and the walls; a
 * test sets plans, directives, senses or relations through its pointers, calls Run and looks at
 * shots, state and position. Other tests hand a PilotFrame straight to the parts that look for
 * cover, aim or walk round a target. The last ones check the enemy's mech and how a squad shares
 * out roles and places.
 */
#include "AI/EnemySquad.h"
#include "AI/Hearing.h"
#include "AI/PilotMath.h"
#include "AI/Sides.h"
#include "Controls/GameOptions.h"
#include "Mech/Loadout.h"
#include "Mech/WorldCast.h"
#include "View/SceneView.h"
#include "World/Battlefield.h"

#include "Game/Mech/ChangeMech.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <limits>

using DirectX::XMFLOAT3;

namespace {

constexpr float kStep = 1.0f / 60;

/// An enemy at the origin that looks along +z and knows of nobody, a player, and boxes around them.
struct Encounter {
    explicit Encounter(const XMFLOAT3& place, std::vector<Aabb> boxes = {}) : Boxes(std::move(boxes)) {
        // The colliders must stand before the navmesh is built from them. The player faces 180,
        // towards the enemy when he stands on +z.
        const MechClass medium = StandardClass("Medium");
        BuildBoxColliders(Collision, Boxes);
        Navmesh.Build(Collision, 300, medium);
        Player.Reset(medium, place, 180);
        Health.Reset(medium);
        Enemy.Setup(medium, DefaultLoadout(), {}, 0, {}, {});
        Enemy.Pilot.ResetForMission();
    }

    // Nothing here drives the player or the wingman: they stay where they are unless a test moves
    // them or the claw takes hold.
    void Run(float seconds) {
        // Runs at least one step for any positive time, so Run(kStep / 2) is exactly one step.
        for (float t = 0; t < seconds; t += kStep) {
            std::vector<WorldMech> mechs;
            AddWorldMech(mechs, kPlayerId, Player.State(), &Health,
                         Colliders.Sync(Collision, kPlayerId, Player.State()), "greyline", "you");
            const Engine::ColliderId own = Colliders.Sync(Collision, Enemy.Id, Enemy.Controller.State());
            // Refreshed before the target list points at them, as the player may have been moved
            // since the last step.
            Player.State().SectionBoxes(PlayerBoxes);
            std::vector<HitTarget> targets{
                {kPlayerId, PlayerBoxes.data(), PlayerBoxes.size(), Player.State().TorsoHeading}};
            // Declared outside the condition because the target list keeps a pointer to it until
            // the enemy has been updated.
            std::array<SectionBox, 9> otherBoxes;
            // The wingman shares the player's health, so neither can be judged by it alone.
            if (Other) {
                AddWorldMech(mechs, kFirstWingmanId, Other->State(), &Health,
                             Colliders.Sync(Collision, kFirstWingmanId, Other->State()), "greyline", "Wingman 1");
                Other->State().SectionBoxes(otherBoxes);
                targets.push_back({kFirstWingmanId, otherBoxes.data(), otherBoxes.size(), 0});
            }
            const ShotWorld shots{&Collision, targets, -1, {}, {}};
            // The pointers are read anew in every step, so a test can change a directive or a
            // relation between two runs without telling the pilot.
            const PilotWorld world{.Collision = &Collision,
                                   .Navmesh = &Navmesh,
                                   .Directive = Directive,
                                   .Sensing = Sensing,
                                   .Mechs = mechs,
                                   .Squad = Squad,
                                   .Relations = Relations};
            Enemy.Update(kStep, world, own, Boxes, 300, shots);
            const MechState& player = Player.State();
            // Taken after the enemy's update. Only the player is offered to the claw, never the
            // wingman.
            const GrabTarget prey{
                .Id = kPlayerId, .Mech = &Player, .Position = player.Position, .Mass = player.Class.Mass};
            Enemy.UpdateClaw(kStep, {&prey, 1}, nullptr, {});
            // Added up over all steps, as the weapons tell only of the current one.
            Shots += Enemy.Weapons.ShotsThisFrame;
        }
    }

    /// Puts the enemy into a mech that strikes, too.
    void GiveBlade(const char* mech) {
        EnemyPilotTuning tuning;
        tuning.Melee = true;
        // Sets the enemy up anew with a tuning of its own, so changes to the pilot or the claw
        // belong after this call.
        Enemy.Setup(StandardClass(mech), *LoadLoadout(mech), {}, 0, tuning, {});
    }

    // Gathers what the parts of a pilot need to know of his mech, for tests that call them without
    // Run.
    PilotSelf Self() const { return {Enemy.Controller.State(), Enemy.Health, Enemy.Heat, Enemy.Weapons, Enemy.Power}; }

    std::vector<Aabb> Boxes;
    Engine::CollisionWorld Collision;
    MechNavmesh Navmesh;
    MechColliders Colliders;
    MechController Player;
    std::optional<MechController> Other; ///< A wingman of the player's.
    MechHealth Health;
    std::array<SectionBox, 9> PlayerBoxes;
    EnemyMech Enemy;
    // The test owns what these pointers lead to and must keep it alive while it runs. Without
    // relations the player counts as an enemy.
    const FactionRelations* Relations = nullptr;
    const SquadMemberPlan* Squad = nullptr;
    const PilotDirective* Directive = nullptr;
    const PilotSensing* Sensing = nullptr; ///< With it he sees through his cameras alone.
    // A test may set it back to 0 to count from a certain moment.
    int Shots = 0;
};

TEST(PilotTuning, TakesWhatTheFileHasInTheRightType) {
    const auto read = [](const char* text) {
        EnemyPilotTuning tuning;
        ReadEnemyPilotTuning(*Engine::JsonValue::Parse(text), tuning);
        return tuning;
    };
    const EnemyPilotTuning tuning =
        read(R"({"difficulty": 2.9, "hardAimError": 0.25, "melee": 1, "squadFlankers": "all",
                                             "coolPowerLegs": 1, "coolPowerSystems": 5, "nobody": 3})");
    // Fractions are cut off, not rounded. One difficulty's error replaces that entry alone and
    // leaves 3 and 1.6.
    EXPECT_EQ(tuning.Difficulty, 2);
    EXPECT_EQ(tuning.AimError, (ByDifficulty{3, 1.6f, 0.25f}));
    // A number is no boolean and a word is no number, so both keep their defaults. Keys that
    // nobody knows are passed over.
    EXPECT_FALSE(tuning.Melee);
    EXPECT_EQ(tuning.SquadFlankers, 1);
    EXPECT_EQ(tuning.CoolPower, (PowerSplit{0, 1, 5}));
    // Too large for an int, so it ends at the limit; a plain conversion would be undefined.
    EXPECT_EQ(read(R"({"difficulty": 1e300})").Difficulty, std::numeric_limits<int>::max());

    EXPECT_EQ(DifficultyName(5), "normal");

    // The shipped file has the defaults, so that what the checks say of pilots holds in play.
    const EnemyPilotTuning shipped = LoadEnemyPilotTuning();
    // Shows that a file was really read. Without it the comparisons below would only set defaults
    // against defaults.
    EXPECT_FALSE(shipped.Source.empty());
    EXPECT_EQ(shipped.AimError, EnemyPilotTuning().AimError);
    EXPECT_EQ(shipped.SpawnDistance, EnemyPilotTuning().SpawnDistance);
    EXPECT_EQ(shipped.Reaction, EnemyPilotTuning().Reaction);
    EXPECT_EQ(shipped.BurstSeconds, EnemyPilotTuning().BurstSeconds);
    EXPECT_EQ(shipped.FightPower, EnemyPilotTuning().FightPower);
}

TEST(EnemyPilot, KnowsOnlyWhatReachesHim) {
    // Behind him, and beyond what a mech feels through the ground.
    Encounter behind({0, 0, -150});
    behind.Run(3);
    EXPECT_FALSE(behind.Enemy.Pilot.Foe.Known);
    EXPECT_EQ(behind.Enemy.Pilot.State, PilotState::Hold);

    // A footstep out of earshot tells nothing, a near one turns him round.
    behind.Enemy.Hear("footstep", behind.Player.State().Position, 100, kPlayerId);
    behind.Run(0.5f);
    EXPECT_FALSE(behind.Enemy.Pilot.Foe.Known);
    // They are 150 m apart, so a noise that carries 100 m falls short and one of 200 m arrives.
    behind.Enemy.Hear("footstep", behind.Player.State().Position, 200, kPlayerId);
    behind.Run(0.5f);
    EXPECT_TRUE(behind.Enemy.Pilot.Foe.Known);
    behind.Run(8);
    // To know of him takes a moment, to see him takes the turn.
    EXPECT_TRUE(behind.Enemy.Pilot.Foe.Seen);

    // A noise of somebody who isn't an enemy means nothing.
    Encounter friendly({0, 0, -150});
    // Near and loud enough to be heard, so only the one who made it can be the reason for ignoring
    // it.
    friendly.Enemy.Hear("shot", {0, 0, -50}, 800, 51);
    friendly.Run(0.5f);
    EXPECT_FALSE(friendly.Enemy.Pilot.Foe.Known);

    // A hit tells where it came from.
    Encounter hit({0, 0, -150});
    // No noise comes with the hit: the hit alone must tell him.
    hit.Enemy.Pilot.FeelHitFrom(kPlayerId, hit.Player.State().Position);
    hit.Run(0.1f);
    EXPECT_TRUE(hit.Enemy.Pilot.Foe.Known);

    // One of somebody who isn't his enemy tells nothing of who is.
    Encounter stray({0, 0, -150});
    stray.Enemy.Pilot.FeelHitFrom(kFirstUnitId, {0, 0, 50});
    stray.Run(0.1f);
    EXPECT_FALSE(stray.Enemy.Pilot.Foe.Known);
}

TEST(EnemyPilot, SetsOffToWhereHeIsToldThatTheEnemyIs) {
    Encounter search({0, 0, -290});
    search.Enemy.Setup(StandardClass("Medium"), DefaultLoadout(), {0, 0, -100}, 0, {}, {});
    search.Run(15);
    // The player really stands at z -290, far behind. Walking forward past -50 shows that he
    // follows what he was told and not the truth.
    EXPECT_GT(search.Enemy.Controller.State().Position.z, -50) << search.Enemy.Pilot.Status;
}

TEST(EnemyPilot, ForgetsWhomHeLooksForInVain) {
    const XMFLOAT3 place{0, 0, 100};
    // Four walls without a gap around the place, so that he can come near but never stand on it.
    const std::vector<Aabb> yard{{{-20, 0, 80}, {20, 12, 82}},
                                 {{-20, 0, 118}, {20, 12, 120}},
                                 {{-20, 0, 82}, {-18, 12, 118}},
                                 {{18, 0, 82}, {20, 12, 118}}};
    // Once in the open and once with the yard, where a search that ends only on arrival would
    // never end.
    for (const std::vector<Aabb>& walls : {std::vector<Aabb>(), yard}) {
        Encounter search({0, 0, -290}, walls);
        // His mates believe what he has found to be wrong.
        const SharedContact old{kPlayerId, place, 20};
        // The plan only looks at the contact, which must therefore live as long as the run.
        const SquadMemberPlan plan{.Contacts = {&old, 1}};
        search.Squad = &plan;
        search.Run(40);
        const EnemyPilot& pilot = search.Enemy.Pilot;
        const MechState& mech = search.Enemy.Controller.State();
        // In both worlds he must first have gone there, up to the wall at z 80 at least nearly,
        // before he may give up.
        EXPECT_GT(mech.Position.z, 60) << "he has not looked";
        EXPECT_FALSE(pilot.Foe.Known);
        EXPECT_EQ(pilot.State, PilotState::Hold) << pilot.Status;
        EXPECT_NEAR(mech.AimPitch, 0, 1) << "he stares at his feet";
    }
}

TEST(Hearing, TellsOfEnemiesWhateverFriendsDo) {
    const GameOptions options;
    // At 290 m a step of usual loudness isn't heard and one of twice that is. The third case adds
    // a friend firing 20 m away, whose noise may not cover the enemy's.
    for (const auto& [loudness, friendFires, hears] :
         {std::tuple{1.0f, false, false}, std::tuple{2.0f, false, true}, std::tuple{2.0f, true, true}}) {
        Encounter behind({0, 0, -290});
        behind.Run(0.1f);
        Battlefield field(options);
        Sides sides(options);
        sides.Current.Player = "greyline";
        WeaponSystem silent, firing;
        firing.ShotsThisFrame = 1;
        MechController mate;
        mate.Reset(StandardClass("Medium"), {20, 0, 0}, 0);
        // The step is written into the state by hand, since nobody drives the player here.
        ChangeMech(behind.Player,
                   [](MechState& state) { state.Footsteps = {{.Position = state.Position, .Strength = 1}}; });
        field.Enter({.Id = kPlayerId,
                     .Kind = FighterKind::Player,
                     .Mech = &behind.Player,
                     .Weapons = &silent,
                     .FootstepLoudness = loudness});
        field.Enter({.Id = kFirstEnemyId + 1,
                     .Kind = FighterKind::Enemy,
                     .Faction = "corvane",
                     .Mech = &mate,
                     .Weapons = friendFires ? &firing : &silent});
        EnemyMech* const listener = &behind.Enemy;
        // Comes before the run, in which the pilot takes in what he has heard.
        HearFighters(field, sides, {&listener, 1});
        behind.Run(0.1f);
        EXPECT_EQ(behind.Enemy.Pilot.Foe.Known, hears) << loudness << (friendFires ? " beside a friend" : "");
    }
}

TEST(EnemyPilot, LeavesNeutralFactionsAlone) {
    FactionRelations peace;
    peace.Set("corvane", "greyline", Relation::Neutral);
    Encounter meeting({0, 0, 150});
    meeting.Relations = &peace;
    meeting.Run(5);
    EXPECT_EQ(meeting.Shots, 0);
    // No foe at all, not merely one he doesn't shoot at.
    EXPECT_EQ(meeting.Enemy.Pilot.Foe.Id, -1);
    // The encounter holds a pointer to these relations, so the war reaches him with the next step.
    peace.Set("corvane", "greyline", Relation::Hostile);
    meeting.Run(10);
    EXPECT_GT(meeting.Shots, 0);

    // What he heard in peace tells him nothing once there is war.
    peace.Set("corvane", "greyline", Relation::Neutral);
    Encounter passing({0, 0, -150});
    passing.Relations = &peace;
    // Each noise carries 400 m over a distance of 150, so he would know of the player had they
    // been enemies.
    for (int i = 0; i < 3; ++i) {
        passing.Enemy.Hear("footstep", passing.Player.State().Position, 400, kPlayerId);
        passing.Run(0.5f);
    }
    peace.Set("corvane", "greyline", Relation::Hostile);
    passing.Run(0.5f);
    EXPECT_FALSE(passing.Enemy.Pilot.Foe.Known);
}

TEST(EnemyPilot, GoesToAPostWhileHeKnowsOfNobody) {
    // The code is awaited at the post and not on the way: he sets off at once and holds only after
    // arriving.
    PilotDirective route{.Post = XMFLOAT3{0, 0, 60}, .AwaitBattleCode = true};
    Encounter fight({0, 0, -150});
    fight.Directive = &route;
    const EnemyPilot& pilot = fight.Enemy.Pilot;
    fight.Run(1);
    EXPECT_EQ(pilot.Status, "route: to the operation point");
    fight.Run(20);
    EXPECT_EQ(pilot.Status, "route: holding for the battle code");
    // Changed through the pointer while he stands there; the next steps pick it up.
    route.AwaitBattleCode = false;
    fight.Run(1);
    EXPECT_EQ(pilot.Status, "route: at the operation point");

    fight.Enemy.Hear("shot", fight.Player.State().Position, 800, kPlayerId);
    fight.Run(30);
    // The route doesn't bind him once he knows of an enemy, who is behind him here.
    EXPECT_GT(fight.Shots, 0) << pilot.Status;
}

TEST(EnemyPilot, HoldsHisFireOnlyForMatesWhomHeSpares) {
    // He stands still, so the angles between him, the mate and the target remain those of the
    // table.
    const PilotDirective halt{.Halt = true, .WeaponsFree = true};
    // The target is at z 150. The first two cases differ only in whether the mate is spared, which
    // shows that the place alone doesn't stop him. A mate 40 m behind the target does, since shots
    // may fly on.
    const struct {
        XMFLOAT3 Mate;
        bool Spares, Fires;
    } kCases[] = {
        {{5, 0, 60}, false, true},
        {{5, 0, 60}, true, false},
        {{0, 0, 190}, true, false}, // behind the target
        {{6, 0, 2}, true, true},    // at his right elbow: his left arm is free
    };
    for (const auto& [mate, spares, fires] : kCases) {
        SCOPED_TRACE(mate.z);
        // The mate is in the plan in every case, but the list of the spared is empty when he isn't
        // to be spared.
        const SquadMemberPlan plan{.Mates = {&mate, 1}, .Spared = {&mate, spares ? 1u : 0u}};
        Encounter fight({0, 0, 150});
        fight.Enemy.Pilot.Directed = true;
        fight.Directive = &halt;
        fight.Squad = &plan;
        fight.Run(10);
        // He sees the target even when silent, so the mate is what holds his fire.
        EXPECT_TRUE(fight.Enemy.Pilot.Foe.Seen);
        EXPECT_EQ(fight.Shots > 0, fires);
    }
}

TEST(EnemyPilot, KeepsAPlaceFromWhichHeStrikesSomebodyElse) {
    // The wingman stands nearer and right in the line of fire, so shots at the marked player meet
    // him first. The pilot must neither change his foe nor walk about for a better line.
    const SquadMemberPlan plan{.MarkedTarget = kPlayerId};
    Encounter fight({0, 0, 200});
    fight.Other.emplace().Reset(StandardClass("Medium"), {0, 0, 120}, 180);
    fight.Squad = &plan;
    fight.Run(15);
    EXPECT_EQ(fight.Enemy.Pilot.Foe.Id, kPlayerId);
    EXPECT_GT(fight.Shots, 2);
    EXPECT_LT(GroundDistance(fight.Enemy.Controller.State().Position, {}), 2) << fight.Enemy.Pilot.Status;
}

TEST(EnemyPilot, SpinsHisGunUpWhileOthersFire) {
    // Stays at 0 throughout, as if a mate opened fire in every step. A pilot who waits for a pause
    // before spinning up would never shoot.
    const SquadMemberPlan plan{.SinceMateOpened = 0};
    Encounter fight({0, 0, 150});
    fight.Enemy.Setup(StandardClass("Bulwark"), BulwarkLoadout(), {}, 0, {}, {});
    fight.Squad = &plan;
    fight.Run(15);
    EXPECT_GT(fight.Shots, 0) << fight.Enemy.Pilot.Status;
}

TEST(EnemyPilot, FightsOnWithADeadCamera) {
    const PilotSensing sensing;
    for (const float distance : {30.0f, 150.0f}) {
        Encounter fight({0, 0, distance});
        fight.Sensing = &sensing;
        EnemyPilotTuning seated;
        seated.Seated = true;
        fight.Enemy.Setup(StandardClass("Paragon"), DefaultLoadout(), {}, 0, seated, {});
        // The cockpit is there because of the seated tuning, so this must come after Setup. With
        // sensing set, the lost camera takes away his view ahead.
        fight.Enemy.Cockpit->Cameras.SetHealth("front", 0);
        fight.Run(15);
        EXPECT_GT(fight.Shots, 2) << distance << " m off: " << fight.Enemy.Pilot.Status;
    }
}

TEST(EnemyPilot, ShootsWhomHisBladeDoesNotReach) {
    // The wall beside him stops every swing.
    Encounter fight({0, 0, 9}, {{{3.5f, 0, -20}, {6, 20, 20}}});
    fight.GiveBlade("Paragon");
    fight.Run(15);
    // The player is within a few steps, so the pilot has to give up the blade by himself and turn
    // to his guns.
    EXPECT_GT(fight.Shots, 0) << fight.Enemy.Pilot.Status;
}

TEST(EnemyPilot, FightsWhomHisClawCannotHold) {
    const std::vector<Aabb> beside{{{-6, 0, -20}, {-3.5f, 20, 120}}};
    // Two reasons why a grab fails: a wall along his side leaves the claw no room, or the player
    // weighs more than it lifts.
    for (const bool isTooHeavy : {false, true}) {
        Encounter fight({0, 0, 100}, isTooHeavy ? std::vector<Aabb>() : beside);
        fight.GiveBlade("Bulwark");
        // After GiveBlade, which replaces the tuning.
        fight.Enemy.Pilot.Tuning.Grab = true;
        fight.Enemy.Claw.Level = &fight.Collision;
        if (isTooHeavy) fight.Enemy.Claw.Grab.GrabMaxMass = 50;
        fight.Run(2);
        // He must be on his way with the blade first; otherwise the rest would say nothing about
        // giving it up.
        ASSERT_EQ(fight.Enemy.Pilot.State, PilotState::CloseIn) << fight.Enemy.Pilot.Status;
        fight.Player.CarryTo({0, 0, fight.Enemy.Controller.State().Position.z + 10}); // he runs up himself
        fight.Shots = 0;
        bool strikes = false;
        // Goes step by step so that no hit of a single step is missed.
        for (float t = 0; t < 8; t += kStep) {
            fight.Run(kStep / 2);
            strikes |= !fight.Enemy.Weapons.MeleeHits.empty();
        }
        // In the open the blade can still strike a player too heavy to hold. Beside the wall it
        // can't, which leaves the guns.
        EXPECT_TRUE(isTooHeavy ? strikes : fight.Shots > 0) << fight.Enemy.Pilot.Status;
    }
}

TEST(EnemyPilot, RunsAfterNobodyWhoOutrunsHisBlade) {
    Encounter fight({0, 0, 120});
    fight.GiveBlade("Paragon");
    fight.Run(4);
    for (float t = 0; t < 14; t += kStep) {
        // The player runs off at 0.6 of the enemy's top speed, moved by speed times step before
        // each update.
        ChangeMech(fight.Player,
                   [&](MechState& state) { state.Position.z += 0.6f * fight.Enemy.Class.TopSpeed() * kStep; });
        fight.Run(kStep / 2);
    }
    EXPECT_GT(fight.Shots, 0) << fight.Enemy.Pilot.Status;
}

TEST(EnemyPilot, ShootsWhoSlipsFromPillarToPillarBeforeHisBlade) {
    std::vector<Aabb> pillars;
    // Nine pillars 8 m wide with gaps of 14 m, across the straight way to the player.
    for (float x = -88; x <= 88; x += 22) pillars.push_back({{x - 4, 0, 58}, {x + 4, 20, 62}});
    Encounter fight({0, 0, 100}, pillars);
    fight.GiveBlade("Bulwark");
    for (float t = 0; t < 60; t += kStep) {
        // Swings 50 m to either side in about 31 seconds, so that he keeps passing behind pillars.
        fight.Player.CarryTo({50 * std::sin(0.2f * t), 0, 100});
        fight.Run(kStep / 2);
    }
    EXPECT_GT(fight.Shots, 20) << fight.Enemy.Pilot.Status;
}

TEST(EnemyPilot, RunsAtTheNextOneWhenHisBladeHasDoneItsWork) {
    Encounter fight({0, 0, 20});
    fight.GiveBlade("Bulwark");
    // Waits up to 15 seconds for the first hit, one step at a time to stop right at it.
    for (int i = 0; i < 900 && fight.Enemy.Weapons.MeleeHits.empty(); ++i) fight.Run(kStep / 2);
    ASSERT_FALSE(fight.Enemy.Weapons.MeleeHits.empty());
    fight.Player.CarryTo({0, 0, -250});
    ChangeMech(fight.Player, [](MechState& state) { state.Destroyed = true; });
    // Appears only now, so that the pilot had nobody else to choose before.
    fight.Other.emplace();
    fight.Other->Reset(StandardClass("Medium"), {0, 0, 90}, 180);
    fight.Run(4);
    // He must take the new foe and go for him with the blade, not remain with the wreck.
    EXPECT_EQ(fight.Enemy.Pilot.Foe.Id, kFirstWingmanId);
    EXPECT_EQ(fight.Enemy.Pilot.State, PilotState::CloseIn) << fight.Enemy.Pilot.Status;
}

TEST(EnemyPilot, AnswersFromHisPostWhoHitsHimFromAfar) {
    // The post is the origin itself, which is not the same as having no post.
    const PilotDirective stay{.Post = XMFLOAT3{}, .WeaponsFree = true};
    Encounter fight({0, 0, 450});
    fight.Enemy.Pilot.Directed = true;
    fight.Directive = &stay;
    fight.Run(5);
    EXPECT_EQ(fight.Shots, 0) << "beyond his leave";
    // Being hit is what changes his mind, as nothing else differs from the silent seconds before.
    fight.Enemy.Pilot.FeelHitFrom(kPlayerId, fight.Player.State().Position);
    fight.Run(4);
    EXPECT_GT(fight.Shots, 0) << fight.Enemy.Pilot.Status;
}

TEST(PilotCover, FindsAPlaceToShootFromInACloseFight) {
    // The wall is too high for the guns, and nowhere within reach is the usual distance from the target.
    Encounter fight({0, 0, 50}, {{{-16, 0, 20}, {16, 9.5f, 24}}});
    const PilotSelf self = fight.Self();
    const PilotWorld world{.Collision = &fight.Collision, .Navmesh = &fight.Navmesh};
    const EnemyPilotTuning tuning;
    const PilotTarget threat{.Position = {0, 0, 50}};
    const PilotFrame now{kStep, self, world, tuning};
    // Makes sure that he has no shot from where he stands, or a found place would prove nothing.
    ASSERT_FALSE(JudgeSpot(self, world, threat, now.Here(), false).ArmShot);
    const auto spot = PilotCover().SearchShot(now, threat);
    ASSERT_TRUE(spot);
    // The fight is only 50 m wide, so the search has to accept less than the usual distance but
    // may not run into the target.
    EXPECT_GE(GroundDistance(*spot, threat.Position), 20);
}

TEST(PilotCover, LiesWhereAPilotMayFight) {
    // Beyond that he would turn back to his post at once.
    Encounter fight({0, 0, 200}, {{{-10, 0, 20}, {10, 7, 24}}});
    const PilotSelf self = fight.Self();
    const EnemyPilotTuning tuning;
    const PilotTarget threat{.Position = {0, 0, 200}};
    // The pilot and the wall stay put and only the post moves. From 20 m the cover is within his
    // bounds, from 90 m it is too far from the post to be offered.
    for (const float post : {20.0f, 90.0f}) {
        const PilotDirective directive{.Post = XMFLOAT3{post, 0, 0}};
        const PilotWorld world{.Collision = &fight.Collision, .Navmesh = &fight.Navmesh, .Directive = &directive};
        const PilotFrame now{.Dt = kStep, .Self = self, .World = world, .Tuning = tuning, .Directed = true};
        EXPECT_EQ(PilotCover().Search(now, threat, false).has_value(), post < 60);
    }
}

TEST(EnemyPilot, StandsDownWithHisFaction) {
    FactionRelations relations;
    relations.Set("corvane", "greyline", Relation::Hostile);
    // Off to the side, so that he has to turn his sight about 15 degrees away from his legs. The
    // last check needs that.
    Encounter grudge({40, 0, 150});
    grudge.Relations = &relations;
    EnemyMech& enemy = grudge.Enemy;
    // Hurts his legs little by little until he crouches, for 20 seconds at most.
    for (int i = 0; i < 100 && !enemy.Controller.State().IsCrouched(); ++i) {
        enemy.Health.ApplyDamage(MechSection::Legs, MechFacing::Front, 2, DamageType::Ballistic);
        grudge.Run(0.2f);
    }
    ASSERT_TRUE(enemy.Controller.State().IsCrouched());
    relations.Set("corvane", "greyline", Relation::Neutral);
    grudge.Run(4);
    // Peace has to undo the whole fight: he rises, forgets his foe and looks ahead again.
    EXPECT_FALSE(enemy.Controller.State().IsCrouched());
    EXPECT_EQ(enemy.Pilot.State, PilotState::Hold);
    EXPECT_FALSE(enemy.Pilot.Foe.Known);
    EXPECT_NEAR(enemy.Controller.State().SightHeading, enemy.Controller.State().LegHeading, 1);
}

TEST(EnemyPilot, BreaksOffWhenHotAndComesBackCool) {
    Encounter fight({0, 0, 200});
    fight.Run(6);
    ASSERT_GT(fight.Shots, 0);
    fight.Enemy.Heat.Heat = 80;
    const int shots = fight.Shots;
    const EnemyPilot& pilot = fight.Enemy.Pilot;
    // From 80 down to about 41 he must remain in this state in every sample, without wavering when
    // the heat has fallen a little.
    for (int i = 0; i < 100 && fight.Enemy.Heat.Heat > 41; ++i) {
        fight.Run(0.2f);
        ASSERT_EQ(pilot.State, PilotState::Cool) << "at heat " << fight.Enemy.Heat.Heat;
    }
    EXPECT_EQ(fight.Shots, shots);
    // He began at the origin with the player on +z, so a negative z means backwards.
    EXPECT_LT(fight.Enemy.Controller.State().Position.z, -10) << "he has not fallen back";
    fight.Run(5);
    EXPECT_GT(fight.Shots, shots);
}

TEST(EnemyPilot, GoesRoundATargetThatCannotTurn) {
    const auto angleAfter = [](MechStance stance) {
        Encounter fight({0, 0, 150});
        ChangeMech(fight.Player, [&](MechState& state) { state.Stance = stance; });
        fight.Run(45);
        EXPECT_GT(fight.Shots, 0);
        // Seen from the target, 0 is straight before its legs. The larger the angle, the farther
        // round the pilot has gone.
        const float bearing = BearingTo(fight.Player.State().Position, fight.Enemy.Controller.State().Position);
        return std::abs(Wrap180(bearing - fight.Player.State().LegHeading));
    };
    EXPECT_LT(angleAfter(MechStance::Free), 60);
    // A braced target covers only what its torso reaches, so he should end outside that. A free
    // one could simply turn with him, and he stays in front.
    EXPECT_GT(angleAfter(MechStance::Braced), StandardClass("Medium").TorsoTwistRange);
}

TEST(PilotLegs, LeadNowhereFromStraightBehindATarget) {
    Encounter fight({0, 0, 150});
    const PilotSelf self = fight.Self();
    const PilotWorld world{.Navmesh = &fight.Navmesh};
    PilotFoe foe;
    // The target looks away from him, so he is at its back already, and an angle beyond 180 can't
    // lead farther round.
    foe.Target = PilotTarget{.Position = {0, 0, 150}};
    foe.LastKnown = foe.Target->Position;
    EnemyPilotTuning tuning;
    tuning.FlankDegrees = 250; // as a modder may write
    EXPECT_FALSE(PilotLegs().GoRound({kStep, self, world, tuning}, foe, 1));
}

TEST(PilotAim, TurnsTheTorsoRoundTheFront) {
    // He looks as far to the left as he can. The short way to the target leads through his back.
    Encounter fight({150, 0, -26});
    const MechClass paragon = StandardClass("Paragon");
    fight.Enemy.Setup(paragon, DefaultLoadout(), {}, 0, {}, {});
    // The target is about 100 degrees to the right. From the left stop the shorter turn would go
    // on leftwards, where the torso can't follow, so the yaw has to be positive.
    ChangeMech(fight.Enemy.Controller,
               [&](MechState& state) { state.SightHeading = state.TorsoHeading = -paragon.TorsoTwistRange; });
    const PilotSelf self = fight.Self();
    const PilotWorld world;
    const EnemyPilotTuning tuning;
    PilotFoe foe;
    foe.Known = foe.Seen = true;
    foe.Target = PilotTarget{.Position = fight.Player.State().Position};
    PilotOrders orders;
    PilotAim(1).Point({kStep, self, world, tuning}, foe, false, orders);
    EXPECT_GT(orders.Drive.AimYawDelta, 0);
}

TEST(PilotAim, SweepsABurningBeamFromTargetToTarget) {
    Encounter fight({0, 0, 150});
    // Nothing updates the weapons here, so the beam burns through all frames.
    fight.Enemy.Weapons.Mounts.back().BeamLeft = 1;
    const PilotSelf self = fight.Self();
    const PilotWorld world;
    EnemyPilotTuning tuning;
    tuning.AimRate = 1e5f; // The orders show the beam itself.
    const PilotFrame now{kStep, self, world, tuning};
    PilotFoe foe;
    foe.Known = foe.Seen = true;
    foe.Target = PilotTarget{.Position = {0, 0, 150}};
    // One object for all frames, since the sweep depends on where the beam was before.
    PilotAim aim(1);
    for (int frame = 0; frame < 120; ++frame) {
        // From straight ahead to 90 degrees on the right in a single frame.
        if (frame == 30) foe.Target->Position = {150, 0, 0};
        PilotOrders orders;
        aim.Point(now, foe, true, orders);
        // Allows -6 to 96 degrees: the beam may be anywhere between the two targets but not swing
        // out beyond them. The mech itself never turns, so all deltas count from the same heading.
        ASSERT_NEAR(orders.Drive.AimYawDelta, 45, 45 + 6) << "frame " << frame;
        ASSERT_NEAR(orders.Drive.AimPitchDelta, 0, 6) << "frame " << frame;
    }
}

TEST(EnemyMech, IsSeenToDoWhatItDoes) {
    // Flattens all drawn parts into numbers, the 16 of each matrix and the glow, so that two looks
    // can be compared at once.
    const auto look = [](const EnemyMech& mech) {
        Engine::SceneView view;
        mech.Draw(view, nullptr);
        std::vector<float> numbers;
        for (const GreyboxPart& part : view.Items) {
            numbers.insert(numbers.end(), &part.World.m[0][0], &part.World.m[0][0] + 16);
            numbers.push_back(part.Emission);
        }
        return numbers;
    };
    const auto mountOf = [](EnemyMech& mech, auto&& isWanted) -> WeaponMount& {
        // Takes for granted that the mech has such a mount; the table names only mechs that do.
        return *std::ranges::find_if(mech.Weapons.Mounts, isWanted, &WeaponMount::Def);
    };
    const struct {
        const char *What, *Class;
        std::function<void(EnemyMech&)> Act;
    } kActs[] = {
        {"strikes", "Bulwark",
         [&](EnemyMech& mech) {
             WeaponMount& claw = mountOf(mech, [](const WeaponDef& def) { return def.Is(WeaponKind::Melee); });
             claw.Phase = SwingPhase::WindUp;
             claw.BladeAngle = 40;
         }},
        {"shuts its claw", "Bulwark", [](EnemyMech& mech) { mech.Claw.ClawClose = 1; }},
        {"spins its barrels", "Bulwark",
         [&](EnemyMech& mech) {
             mountOf(mech, [](const WeaponDef& def) { return def.SpinUpSeconds > 0; }).BarrelAngle = 30;
         }},
        {"looks aside", "Cyclops", [](EnemyMech& mech) { mech.Eye.Yaw = 40; }},
        {"goes dark", "Cyclops", [](EnemyMech& mech) { mech.Heat.Startup.Phase = StartupPhase::Dark; }},
        {"loses its gun", "Cyclops", [](EnemyMech& mech) { mech.Weapons.Mounts.front().Destroyed = true; }},
    };
    for (const auto& [what, name, act] : kActs) {
        EnemyMech mech;
        mech.Setup(StandardClass(name), *LoadLoadout(name), {}, 0, {}, {});
        // No update runs between the two looks, so a difference can come only from the act.
        const std::vector<float> before = look(mech);
        act(mech);
        EXPECT_NE(look(mech), before) << "a " << name << " " << what;
    }
}

TEST(EnemyMech, LocksItsEyeOnceEvenIfItDiesOfThat) {
    Encounter fight({0, 0, 100});
    // Stops at the very step of the lock, within 10 seconds.
    for (int i = 0; i < 600 && !fight.Enemy.Eye.JustLocked; ++i) fight.Run(kStep / 2);
    ASSERT_TRUE(fight.Enemy.Eye.JustLocked);
    const float yaw = fight.Enemy.Eye.Yaw;
    // Kills the mech right after the lock. The flag must still fall in the next step, or
    // everything that reads it would see a new lock each time.
    fight.Enemy.Health.Structure[MechSection::CenterTorso] = 0;
    fight.Run(kStep / 2);
    EXPECT_FALSE(fight.Enemy.Eye.JustLocked);
    EXPECT_EQ(fight.Enemy.Eye.Yaw, yaw);
}

TEST(EnemyMech, GrabsHisFoeAndNotWhoeverIsNearer) {
    const MechClass medium = StandardClass("Medium");
    MechController mate, player;
    mate.Reset(medium, {0, 0, 5}, 0);
    player.Reset(medium, {0, 0, 8}, 180);
    // The mate is both nearer and first in the list, so neither distance nor order may decide.
    const GrabTarget targets[] = {
        {.Id = kFirstEnemyId + 1, .Mech = &mate, .Position = mate.State().Position, .Mass = medium.Mass},
        {.Id = kPlayerId, .Mech = &player, .Position = player.State().Position, .Mass = medium.Mass}};
    EnemyMech mech;
    mech.Setup(StandardClass("Bulwark"), BulwarkLoadout(), {}, 0, {}, {});
    mech.Pilot.Foe.Id = kPlayerId;
    // Given by hand, as the pilot isn't updated here.
    mech.Orders.Grab = true;
    mech.UpdateClaw(kStep, targets, nullptr, {});
    EXPECT_EQ(mech.Claw.HeldId, kPlayerId);
}

TEST(EnemySquad, SendsTheOneFarthestRoundToTheFlank) {
    EnemySquad squad;
    squad.Spawn(3, StandardClass("Medium"), DefaultLoadout(), {{0, 0, 200}, 180}, {}, {}, nullptr);
    // Only the lead knows of a target, which looks along +z and so has him before it.
    squad.Members[0]->Mech.Pilot.Foe.Target = PilotTarget{.LegHeading = 0};
    // Far out to the target's side, which makes the second the natural one to flank.
    squad.Members[1]->Mech.Controller.CarryTo({200, 0, 20});
    squad.Plan(0.1f, {});
    EXPECT_EQ(squad.RolesText(), "lead suppress, enemy 2 flank, enemy 3 suppress");
    // Who is left alone has nobody to keep the enemy busy.
    for (const std::size_t i : {1, 2}) squad.Members[i]->Mech.Health.Structure[MechSection::CenterTorso] = 0;
    squad.Plan(0.1f, {});
    EXPECT_EQ(squad.RolesText(), "lead none, enemy 2 none, enemy 3 none");
}

TEST(EnemySquad, PlansForThoseWhoFightBesideThoseAtPeace) {
    EnemySquad squad;
    squad.Spawn(4, StandardClass("Medium"), DefaultLoadout(), {{0, 0, 200}, 180}, {}, {}, nullptr);
    // Two of the four belong to another faction and have no part in the lead's fight.
    for (const std::size_t i : {2, 3}) squad.Members[i]->Mech.Pilot.Faction = "authority";
    squad.Plan(0.1f, {});
    // Without a target there is nothing to plan, so the number doesn't move.
    EXPECT_EQ(squad.PlanNumber(), 0);
    squad.Members[0]->Mech.Pilot.Foe.Target.emplace();
    squad.Plan(0.1f, {});
    // Each faction's pair has one who flanks and one who suppresses, so roles are shared out among
    // friends and not over the whole squad.
    EXPECT_EQ(squad.RolesText(), "lead suppress, enemy 2 flank, enemy 3 flank, enemy 4 suppress");
}

TEST(EnemySquad, GivesEverybodyHisTurnBesideARapidGun) {
    EnemySquad squad;
    squad.Spawn(2, StandardClass("Medium"), DefaultLoadout(), {{0, 0, 200}, 180}, {}, {}, nullptr);
    squad.Plan(0.1f, {});
    WeaponMount& gun = squad.Members[0]->Mech.Weapons.Mounts.front();
    // A shot just now counts as a mate who has just opened fire.
    gun.SinceShot = 0.1f;
    EXPECT_LT(squad.Members[1]->SinceMateOpened(), 1);
    gun.SustainedSeconds = 3;
    // Time runs from the start of the burst and not from its last shot: 3 + 0.1 seconds. Otherwise
    // a gun that never pauses would keep the others waiting for good.
    EXPECT_GT(squad.Members[1]->SinceMateOpened(), 3);
}

TEST(EnemySquad, StartsWhereItCanWalk) {
    // A hill lies to the right of their place.
    Encounter field({0, 0, -200}, {{{10, 0, -80}, {150, 40, 80}}});
    EnemySquad squad;
    squad.Spawn(6, StandardClass("Medium"), DefaultLoadout(), {{}, 180}, {}, {}, &field.Navmesh);
    for (const auto& member : squad.Members) {
        const EnemyMech& mech = member->Mech;
        EXPECT_TRUE(field.Navmesh.HasWay(mech.Start, {})) << mech.Id;
        const auto crowds = [&](const auto& other) {
            // Moving out of the hill may not put two of them into the same spot.
            return other != member && GroundDistance(mech.Start, other->Mech.Start) < 9;
        };
        EXPECT_TRUE(std::ranges::none_of(squad.Members, crowds)) << mech.Id;
    }
}

TEST(EnemySquad, StandsAbreast) {
    EnemySquad squad;
    squad.Spawn(12, StandardClass("Medium"), DefaultLoadout(), {{0, 0, 100}, 0}, {}, {}, nullptr);
    // Twelve are asked for, but a squad ends at eight.
    ASSERT_EQ(squad.Members.size(), 8u);
    EXPECT_EQ(squad.Members.back()->Mech.Id, 57);
    // Places alternate to the right and the left of the lead, 20 m farther each time.
    for (const auto& [i, side] : {std::pair{0, 0.0f}, {1, 20.0f}, {2, -20.0f}, {3, 40.0f}})
        EXPECT_FLOAT_EQ(squad.Members[static_cast<std::size_t>(i)]->Mech.Start.x, side);
    // A negative number counts as none, and the earlier squad is gone.
    squad.Spawn(-3, StandardClass("Medium"), {}, {}, {}, {}, nullptr);
    EXPECT_TRUE(squad.Members.empty());
}

} // namespace
