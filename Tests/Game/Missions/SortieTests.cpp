/*
 * Plays sorties without a window and checks how mission, fighters, units, wingmen, courses and
 * controls act on one another. A test usually fills GameOptions, builds a ScriptedGame from them
 * and reaches straight into its Round to set the scene. Then Step or Play runs frames of a
 * sixtieth of a second until a condition holds, and the test reads live state or the messages in
 * Said. Step empties Said before it does anything else, so a message has to be read before the
 * next step, while a direct Strike writes into Said without one. Tests that launch a mission run a
 * step first, so that the round has been in play once before it is told to begin.
 */
#include "Game/Mech/ChangeMech.h"
#include "Game/Missions/ScriptedGame.h"

#include "AI/PilotMath.h"
#include "Combat/KyrellLock.h"
#include "Controls/KyrellControlModel.h"
#include "Mech/WorldCast.h"
#include "Missions/SquadLeader.h"
#include "View/SceneView.h"

#include <gtest/gtest.h>

#include <set>

namespace {

// Enemy and EnemyCount are set together, so a count of 0 also switches the enemy off. Callers who
// need more, such as a third faction or another mech class, change the returned options before
// they build the game, because the constructor loads map and profile from them.
GameOptions OnProvingGround(std::string profile, int enemies) {
    GameOptions options;
    options.MapName = "ProvingGround";
    options.ControlProfile = std::move(profile);
    options.Enemy = enemies > 0;
    options.EnemyCount = enemies;
    return options;
}

/// Where everybody stands, and how hurt he is.
std::vector<float> Describe(const Sortie& round) {
    // The numbers are laid end to end in list order: id and position, then structure and armour.
    // Two fights compare equal only if the same fighters stand in the same order, since one who is
    // missing shortens the list and shifts whatever follows him.
    std::vector<float> numbers;
    for (const Fighter& fighter : round.Field.Fighters()) {
        const DirectX::XMFLOAT3& at = fighter.Position();
        numbers.insert(numbers.end(), {static_cast<float>(fighter.Id), at.x, at.y, at.z});
        // A fighter may have no health record; he then adds just the four numbers of his id and
        // position.
        if (!fighter.Health) continue;
        for (const float structure : fighter.Health->Structure) numbers.push_back(structure);
        for (const auto& armour : fighter.Health->Armour) numbers.insert(numbers.end(), armour.begin(), armour.end());
    }
    return numbers;
}

} // namespace

// Nobody touches the sticks here: the course pilot named in the options drives and shoots through
// every station by himself.
TEST(SortieTest, APilotCanRunTheWholeChallengeCourse) {
    GameOptions options;
    options.MapName = "ChallengeCourse";
    options.CoursePilot = "kill";
    ScriptedGame game{std::move(options)};
    const CourseRun& course = game.Round.Course;
    // The 900 seconds are game time, about 54,000 steps. Play returns in the very step in which
    // JustFinished holds, so the runner still describes the run that just ended. The index counts
    // from zero, hence the one added for the message.
    ASSERT_TRUE(game.Play(900, [&] { return course.JustFinished; }))
        << "stuck at station " << course.Runner.StationIndex + 1;
    EXPECT_TRUE(course.Runner.Passed);
    EXPECT_LT(course.Runner.CourseTime, course.Runner.Course.TotalPar());
}

// The player is killed twice in the same game, once with a cold mech and once at heat 100, because
// a wreck must stay dark whatever its heat was. The references to mech and body are taken once and
// serve both passes, as the mech is made whole in place.
TEST(SortieTest, ThePlayersWreckBurnsAndStaysDark) {
    ScriptedGame game{OnProvingGround("KF-Modern", 1)};
    Sortie& round = game.Round;
    PlayerMech& mech = round.You.Mech;
    const MechState& body = mech.Controller.State();
    WeaponDef cannon;
    cannon.Name = "Cannon";
    Hit hit;
    hit.TargetId = kPlayerId;
    hit.Section = MechSection::CenterTorso;
    for (const float heat : {0, 100}) {
        game.Step();
        round.Mission.LaunchMission(true, game.Said);
        // The blow has to wait until the mission allows fire, which it doesn't at the moment of
        // launch; 20 seconds are the limit for that.
        ASSERT_TRUE(game.Play(20, [&] { return round.Mission.AllowsFire(); }));
        mech.Heat.Heat = heat;
        // Strike is called between two steps and fills Said at once, so the status below is the
        // one from this hit and nothing else has run yet.
        round.Field.Strike({.Where = hit, .Damage = 500, .Weapon = &cannon, .Attacker = kFirstEnemyId}, game.Said);
        EXPECT_TRUE(game.Said.Status.starts_with("Enemy Cannon hit you: Center torso (front)") &&
                    game.Said.Status.ends_with(", YOUR MECH IS DESTROYED"))
            << game.Said.Status;
        // Step clears Said first. If the status is still empty afterwards, no part of the round
        // has written a message that would take the place of the news of his death. The shake and
        // the fire, by contrast, have to come from this step.
        game.Step();
        EXPECT_EQ(game.Said.Status, "") << "nothing covers that";
        EXPECT_GE(game.Said.Shakes, 1);
        Engine::SceneView view;
        round.Wrecks.AppendDraws(view);
        EXPECT_FALSE(view.Lights.empty()) << "it burns";

        EXPECT_TRUE(game.Play(5, [&] { return round.Mission.TakeEnd(); }));
        EXPECT_EQ(body.Slump, 1);
        const auto runs = [&] { return mech.Heat.Startup.SystemsUp() != 0; };
        // Play must run out its 30 seconds here: it returns false only if the systems were down
        // after each of about 1,800 steps. The same is asked for another second once the mission
        // has ended, when a reset could wake the wreck.
        EXPECT_FALSE(game.Play(30, runs)) << "after " << heat;
        round.Mission.EndMission();
        EXPECT_FALSE(game.Play(1, runs)) << "nor does it when its mission is over";
        // Starting the round and rearming the player undo the wreck; without them the second pass
        // would strike a mech that is already dead.
        round.Start(game.Said);
        round.You.Rearm(round.Field);
    }
}

TEST(SortieTest, DeathByOnesOwnHeatIsTold) {
    ScriptedGame game{OnProvingGround("Classic", 0)};
    game.Step();
    PlayerMech& mech = game.Round.You.Mech;
    // No one strikes the player in this test. The centre torso is left with a thousandth of a
    // point, so the harm that heat 95 does within one step is enough to kill, and the message must
    // name the heat as the cause.
    mech.Heat.Heat = 95;
    mech.Health.Structure[MechSection::CenterTorso] = 0.001f;
    game.Step();
    EXPECT_EQ(game.Said.Status, "Overheated: YOUR MECH IS DESTROYED");
}

// The list points at the fighters, so whoever is deleted must be gone from it at once.
TEST(SortieTest, NobodyStaysOnTheListWhoIsGone) {
    ScriptedGame game{OnProvingGround("KF-Modern", 3)};
    // Half a second of play comes first so that enemies and wingmen are on the field's list; the
    // counts below make sure of it before anybody is removed.
    game.Play(0.5f);
    Sortie& round = game.Round;
    const auto count = [&](FighterKind kind) {
        return std::ranges::count(round.Field.Fighters(), kind, &Fighter::Kind);
    };
    ASSERT_EQ(count(FighterKind::Enemy), 3);
    ASSERT_EQ(count(FighterKind::Wingman), 2);
    // Clear and Dismiss are given the field so that they can take their fighters off its list
    // themselves. There is no step between the call and the count, because a list that is put
    // right only in the next step would hold dangling pointers until then.
    round.Enemies.Clear(round.Field);
    EXPECT_EQ(count(FighterKind::Enemy), 0);
    round.Wingmen.Dismiss(round.Field);
    EXPECT_EQ(count(FighterKind::Wingman), 0);
}

TEST(SortieTest, EnemiesWhoAreHeldBackDontRepeatTheirLastShot) {
    ScriptedGame game{OnProvingGround("KF-Modern", 3)};
    game.Step();
    game.Round.Mission.LaunchMission(true, game.Said);
    const WeaponSystem& weapons = game.Round.Enemies.Lead().Weapons;
    const auto fires = [&] { return weapons.ShotsThisFrame > 0; };
    // Play stops in the step in which the lead fires, so his shot flags are still set when he is
    // held back. That makes the next step the one that has to clear them.
    ASSERT_TRUE(game.Play(120, fires));
    // Beginning the start sequence again holds everybody back in the middle of a fight. The step
    // after it must leave neither a shot count nor a mount marked as fired, or whoever reads those
    // would take the old shot for a new one.
    game.Round.Mission.Start.Begin({}, game.Round.You.Mech.Heat.Startup);
    game.Step();
    EXPECT_FALSE(fires());
    EXPECT_TRUE(std::ranges::none_of(weapons.Mounts, &WeaponMount::Fired));
}

// The fight is run twice in one process, each time in a game of its own, and the floats are
// compared exactly. State that survives from the first game, or chance that is not seeded alike,
// would tip the two apart over about 2,400 steps.
TEST(SortieTest, TheSameFightEndsTheSame) {
    const auto fight = [] {
        ScriptedGame game{OnProvingGround("KF-Modern", 3)};
        game.Step();
        game.Round.Mission.LaunchMission(true, game.Said);
        game.Play(40);
        // This guards against an empty success: two games in which nobody met would also end the
        // same.
        EXPECT_TRUE(game.Round.Enemies.Lead().Pilot.Foe.Known);
        return Describe(game.Round);
    };
    const std::vector<float> once = fight();
    EXPECT_EQ(once, fight());
}

TEST(SortieTest, ARepairedMechIsSilentAboutWhatItWasAt) {
    ScriptedGame game{OnProvingGround("Classic", 0)};
    PlayerMech& mech = game.Round.You.Mech;
    std::vector<SoundEventRecord> heard;
    mech.Sounds.EventLog = &heard;
    // The sounds are updated by hand and without a game step, so the log holds what a single
    // update has played. It is cleared first, as the log would otherwise mix in what was heard
    // before.
    const auto listen = [&] {
        heard.clear();
        mech.Sounds.Update(ScriptedGame::kStep, mech.Controller.State(), mech.Weapons, &mech.Heat, nullptr);
    };
    // Three things are left under way at once: a reactor start, a coolant flush and weapons that
    // still cool down. The repair then ends all of them, and the sounds must not take that for
    // their ordinary end.
    mech.Heat.Startup.GoDark(true);
    mech.Heat.Startup.BeginStartup(false);
    mech.Heat.FlushCoolant();
    for (WeaponMount& mount : mech.Weapons.Mounts) mount.Cooldown = 2;
    listen();
    ASSERT_TRUE(std::ranges::count(heard, "ReactorSpoolUp", &SoundEventRecord::Name));
    game.Round.You.Rearm(game.Round.Field);
    listen();
    // Loops may go on after the repair, but a sound that plays once would announce something that
    // was cut short, not finished.
    for (const SoundEventRecord& sound : heard) EXPECT_TRUE(sound.Loop) << sound.Name;

    // The silence must not last: the same start as before, now from a repaired mech, has to be
    // heard again.
    mech.Heat.Startup.GoDark(true);
    mech.Heat.Startup.BeginStartup(false);
    listen();
    EXPECT_TRUE(std::ranges::count(heard, "ReactorSpoolUp", &SoundEventRecord::Name)) << "the next start is heard";
}

TEST(SortieTest, PilotsWalkRoundADummyInTheirWay) {
    ScriptedGame game{OnProvingGround("Classic", 0)};
    const DirectX::XMFLOAT3 dummy = game.Round.Range.Dummies.Placements.front().Position;
    // The player stands 950 beyond the dummy and the enemy 15 before it, facing the player and
    // briefed on where he is. The straight way therefore leads through the dummy. The enemy has
    // passed once he is 50 beyond it, which is 65 from where he began.
    game.Round.You.Mech.PlaceAt({dummy.x, 0, dummy.z + 950}, 180);
    game.Round.SpawnEnemy({.Place = SpawnPoint{{dummy.x, 0, dummy.z - 15}, 0},
                           .Count = 1,
                           .Briefed = game.Round.You.Mech.Controller.State().Position},
                          game.Said);
    EXPECT_TRUE(game.Play(40, [&] { return game.Round.Enemies.Lead().Controller.State().Position.z > dummy.z + 50; }));
}

TEST(SortieTest, ADummyThatWalksStopsBeforeAMech) {
    ScriptedGame game{OnProvingGround("Classic", 0)};
    const auto& dummies = game.Round.Range.Dummies.Placements;
    const auto walker = std::ranges::find(dummies, DummyMotion::Moving, &DummyPlacement::Motion);
    // The search may find no moving dummy on the map; the assertion ends the test before the
    // iterator is used.
    ASSERT_NE(walker, dummies.end());
    // The player is put in the walker's path, 12 away by the walker's own heading, and his sticks
    // are left alone. Should he have moved by half a metre after 30 seconds, it was the dummy that
    // pushed him.
    const DirectX::XMFLOAT3 place = Offset(walker->Position, walker->Heading, 12, 0);
    game.Round.You.Mech.PlaceAt(place, 0);
    game.Play(30);
    EXPECT_LT(GroundDistance(game.Round.You.Mech.Controller.State().Position, place), 0.5f);
}

TEST(SortieTest, ANeutralTurretWarnsFightsBackAndStandsDown) {
    GameOptions options = OnProvingGround("Classic", 0);
    options.ThirdFaction = "authority";
    options.ThirdRelation = "neutral";
    options.Provoke = true; // short grudges
    ScriptedGame game{std::move(options)};
    Sortie& round = game.Round;
    const DirectX::XMFLOAT3 you = round.You.Mech.Controller.State().Position;
    // The turret stands 60 ahead and is turned towards the player, so that when it doesn't aim at
    // him this is its choice and not a matter of range or facing.
    const GroundUnit& turret = *round.Units.Manager.Spawn(
        {.Kind = UnitKind::Turret, .Position = {you.x, 0, you.z + 60}, .Yaw = 180, .Faction = "Tide Authority"});
    const auto isHostile = [&] { return round.Sides.IsHostileToPlayer(turret.Faction); };
    const auto aimsAtYou = [&] { return turret.TargetId == kPlayerId; };
    // Hits the turret in the player's name and gives back the message as it stands right after the
    // strike, before a step can clear it.
    const auto hit = [&](float damage) {
        Hit where;
        where.TargetId = turret.Id;
        where.Section = MechSection::CenterTorso;
        round.Field.Strike({.Where = where, .Damage = damage, .Attacker = kPlayerId}, game.Said);
        return game.Said.Status;
    };

    // The order of the steps tells the story: peace for 5 seconds, a warning after 14 damage, war
    // after another 30. Then the turret aims back, the grudge runs out within 15 seconds, and two
    // more seconds leave it time to drop its target.
    EXPECT_FALSE(game.Play(5, aimsAtYou));
    EXPECT_EQ(hit(14), "TIDE AUTHORITY: Greyline, hold your fire");
    EXPECT_FALSE(isHostile());
    EXPECT_EQ(hit(30), "TIDE AUTHORITY IS HOSTILE");
    EXPECT_TRUE(isHostile());
    EXPECT_TRUE(game.Play(5, aimsAtYou));
    EXPECT_TRUE(game.Play(15, [&] { return !isHostile(); }));
    game.Play(2);
    EXPECT_FALSE(aimsAtYou());
}

TEST(SortieTest, AShellThatMeetsAnotherUnitHurtsOnlyAnEnemy) {
    // Both factions stand in the way of a corvane gun. The shell has to end there in either case,
    // but the number of hits differs: 0 for a unit of the gun's own side, 1 for the other.
    for (const auto& [faction, hits] : {std::pair{"corvane", 0}, std::pair{"authority", 1}}) {
        ScriptedGame game{OnProvingGround("Classic", 0)};
        UnitManager& units = game.Round.Units.Manager;
        const DirectX::XMFLOAT3 you = game.Round.You.Mech.Controller.State().Position;
        const auto place = [&](float ahead, const char* side) {
            return units.Spawn({UnitKind::Turret, {you.x, 0, you.z + ahead}, 180, {}, side});
        };
        const GroundUnit& gun = *place(160, "corvane");
        // The second unit may not be there before the shell is in flight, so the test waits for
        // the first shot. It then appears at 144, which is 16 in front of the gun at 160, and a
        // tenth of a second is enough for the shell to reach it. The reference to the gun is used
        // across the second Spawn, so units must keep their address when others are added.
        ASSERT_TRUE(game.Play(5, [&] { return gun.Weapon.TotalShots == 1; }));
        const GroundUnit& between = *place(144, faction);
        game.Play(0.1f);
        EXPECT_TRUE(gun.Weapon.Shells.empty()) << "it stops the shell";
        EXPECT_EQ(between.HitsTaken, hits) << faction;
    }
}

TEST(SortieTest, AShellHurtsThePlayerWhoeverFiredIt) {
    ScriptedGame game{OnProvingGround("Classic", 0)};
    const PlayerMech& mech = game.Round.You.Mech;
    const DirectX::XMFLOAT3 you = mech.Controller.State().Position;
    GroundUnit& gun = *game.Round.Units.Manager.Spawn({UnitKind::Turret, {you.x, 0, you.z + 160}, 180, {}, "corvane"});
    ASSERT_TRUE(game.Play(5, [&] { return gun.Weapon.TotalShots == 1; }));
    // The gun changes to the player's side while its shell is still on the way. Whether a shell
    // hurts the player must not hang on the side its gun has when it lands.
    gun.Faction = game.Round.Sides.Current.Player;
    EXPECT_TRUE(game.Play(1, [&] { return mech.Health.Armour != mech.Health.MaxArmour; }));
}

TEST(SortieTest, AnEnemyMechSparesItsOwnUnits) {
    ScriptedGame game{OnProvingGround("Classic", 1)};
    UnitManager& units = game.Round.Units.Manager;
    // The same enemy strikes a tank of his own faction and one of greyline with equal damage; only
    // the second may count a hit.
    for (const auto& [faction, hits] : {std::pair{"corvane", 0}, std::pair{"greyline", 1}}) {
        const GroundUnit& tank = *units.Spawn({.Kind = UnitKind::Tank, .Position = {300, 0, 300}, .Faction = faction});
        game.Step();
        Hit where;
        where.TargetId = tank.Id;
        where.Section = MechSection::CenterTorso;
        game.Round.Field.Strike({.Where = where, .Damage = 50, .Attacker = game.Round.Enemies.Lead().Id}, game.Said);
        EXPECT_EQ(tank.HitsTaken, hits) << faction;
    }
}

TEST(SortieTest, AWingmanDiesOnce) {
    ScriptedGame game{OnProvingGround("KF-Modern", 0)};
    game.Play(0.5f);
    ASSERT_FALSE(game.Round.Wingmen.Squad.Members.empty());
    Hit where;
    where.TargetId = game.Round.Wingmen.Squad.Members[0]->Mech.Id;
    where.Section = MechSection::CenterTorso;
    // Tells whether the status ends with the news of the wingman's death. That alone does not show
    // that this strike wrote it, since Said keeps an older message until something replaces or
    // clears it; the checks below use both cases.
    const auto strike = [&](float damage = 5000) {
        game.Round.Field.Strike({.Where = where, .Damage = damage, .Attacker = kFirstEnemyId}, game.Said);
        return game.Said.Status.ends_with("WINGMAN DESTROYED");
    };
    EXPECT_FALSE(strike(5));
    EXPECT_EQ(game.Said.Status, "The enemy hit Wingman 1: Center torso (front)");
    game.Said.ShowStatus("Enemy Cannon hit you");
    EXPECT_FALSE(strike(5));
    EXPECT_EQ(game.Said.Status, "Enemy Cannon hit you") << "a mere hit covers no news";
    // The first deadly hit may replace the message that a mere hit had to leave alone. The second
    // finds a wreck and writes nothing, so the news is still standing.
    EXPECT_TRUE(strike());
    EXPECT_TRUE(strike()) << "hits on his wreck cover no news: " << game.Said.Status;
    // With the old message wiped, another blow to the wreck must stay without news. The mission
    // has lost one wingman although 5000 damage struck him three times.
    game.Said = {};
    EXPECT_FALSE(strike()) << game.Said.Status;
    EXPECT_EQ(game.Round.Wingmen.Lost, 1);
}

TEST(SortieTest, WalkingPicksNoOrder) {
    ScriptedGame game{OnProvingGround("KF-Modern", 0)};
    game.Play(0.5f);
    const WingmanSquad& squad = game.Round.Wingmen.Squad;
    ASSERT_FALSE(squad.Members.empty());
    // One posture of the hands, kept for 0.15 seconds or about nine steps. Stick is how far the
    // left stick is pushed ahead, and Mouse is the sideways motion that is fed in again in each of
    // those steps.
    struct Moment {
        const char* Keys;
        float Stick = 0, Mouse = 0;
    };
    // The cases run in one game and in this order, and each starts from the order that the one
    // before left behind. Retreat, for instance, is picked in the third case and must merely be
    // repeated in the fourth, and Scatter from the fifth has to survive the sixth and seventh.
    // Moving a case changes what the next ones should expect.
    const std::tuple<const char*, std::vector<Moment>, SquadCommand> cases[] = {
        {"a tap repeats the last order", {{"W"}, {"W Alt"}, {"W"}}, SquadCommand::Rally},
        {"the mouse picks", {{"W"}, {"W Alt", 0, 30}, {"W Alt"}, {"W"}}, SquadCommand::Halt},
        {"another way does, too", {{"W"}, {"W Alt"}, {"S Alt"}, {"S"}}, SquadCommand::Retreat},
        {"stopping doesn't", {{"", 1}, {"Alt", 1}, {"Alt", 0.7f}, {"Alt"}, {""}}, SquadCommand::Retreat},
        {"he lets go of what he added", {{"W"}, {"W Alt"}, {"W D Alt"}, {"W Alt"}, {"W"}}, SquadCommand::Scatter},
        {"fingers stop one by one", {{"W D"}, {"W D Alt"}, {"W Alt"}, {"Alt"}, {""}}, SquadCommand::Scatter},
        {"a slow walk wavers", {{"", 0.45f}, {"Alt", 0.45f}, {"Alt", 0.6f}, {""}}, SquadCommand::Scatter},
        {"who stood picks ahead", {{""}, {"Alt"}, {"W Alt"}, {"W"}}, SquadCommand::Attack}};
    for (const auto& [why, moments, command] : cases) {
        for (const Moment& moment : moments) {
            Engine::InputState hands = Hands(moment.Keys);
            hands.FrameTime = game.kStep;
            hands.MouseX = moment.Mouse;
            hands.Pad.Axes[Engine::PadLeftStickY] = moment.Stick;
            // The hands are fed in before each step, since Step itself doesn't update the input.
            // The empty function means that nothing ends the wait early.
            game.Play(0.15f, {}, [&] { game.Input.Update(hands); });
        }
        EXPECT_EQ(squad.LastCommand, command) << why;
    }
}

TEST(SortieTest, AUnitIsAsLoudAndAlertAsItLooks) {
    ScriptedGame game{OnProvingGround("Classic", 0)};
    const DirectX::XMFLOAT3 you = game.Round.You.Mech.Controller.State().Position;
    const GroundUnit& raider =
        *game.Round.Units.Manager.Spawn({.Kind = UnitKind::LightVehicle, .Position = {you.x, 0, you.z + 80}});
    // This puts the raider on the list without a step, so it is read before it could move, notice
    // anybody or shoot.
    game.Round.GatherFighters();
    // The record is looked up and copied at each call. A copy kept from the first call would still
    // show the raider as unaware after the fight has begun.
    const auto record = [&] { return *game.Round.Field.Find(raider.Id); };
    EXPECT_EQ(record().Alert, AlertLevel::Unaware);
    EXPECT_EQ(record().PaceShare(), 0);
    // A unit that has not fired yet reports a very long time and not zero, which would mean a shot
    // just now.
    EXPECT_GT(record().SecondsSinceShot(), 1e6f);
    ASSERT_TRUE(game.Play(20, [&] { return raider.Weapon.TotalShots > 0; }));
    EXPECT_EQ(record().Alert, AlertLevel::Engaged);
    EXPECT_GT(record().PaceShare(), 0.2f);
    EXPECT_LT(record().SecondsSinceShot(), 1);
}

TEST(SortieTest, AWreckTakesItsFireAlong) {
    ScriptedGame game{OnProvingGround("Classic", 0)};
    Units& units = game.Round.Units;
    const auto smoke = [&] {
        Engine::SceneView view;
        units.AppendDraws(view);
        return view.Particles.size();
    };
    // There are two ways for a wreck to go: by its name in the middle of a game, or with all units
    // when the map spawns its own. The tank is called Wreck so that the first way can find it.
    for (const bool newMap : {false, true}) {
        GroundUnit& tank = *units.Manager.Spawn({.Kind = UnitKind::Tank, .Position = {300, 0, 300}, .Name = "Wreck"});
        Hit where;
        where.TargetId = tank.Id;
        where.Section = MechSection::CenterTorso;
        units.TakeHit(tank.Id, {.Where = where, .Damage = 5000, .Attacker = kPlayerId}, game.Said);
        game.Play(1);
        EXPECT_GT(smoke(), 0u);
        if (newMap)
            units.SpawnFromMap(game.Round.Field);
        else
            units.Manager.Despawn("Wreck");
        // After a despawn the units get one step to drop the fire. After a new map there is none,
        // so the smoke has to be gone as soon as SpawnFromMap returns.
        if (!newMap) game.Step();
        EXPECT_EQ(smoke(), 0u) << (newMap ? "on a new map" : "of a wreck that is gone");
    }
}

TEST(SortieTest, AShieldBashDestroysALightVehicle) {
    GameOptions options = OnProvingGround("KF-Modern", 0);
    options.MechClass = "Paragon";
    options.MechClassGiven = true;
    ScriptedGame game{std::move(options)};
    game.Step();
    Player& you = game.Round.You;
    const DirectX::XMFLOAT3 place = you.Mech.Controller.State().Position;
    const GroundUnit& car = *game.Round.Units.Manager.Spawn(
        {.Kind = UnitKind::LightVehicle, .Position = {place.x, 0, place.z + 12}, .Faction = "corvane"});
    // Drive is called in each step after the sticks are read and before the round moves. The bash
    // is therefore armed anew and the drift set to 16 a second each time, and the 12 to the car
    // are covered in about three quarters of a second.
    game.Drive = [&](MechInput&) {
        you.Controls.Requests.BashArmed = true;
        ChangeMech(you.Mech.Controller, [](MechState& mech) { mech.DriftVelocity = {0, 16}; });
    };
    ASSERT_TRUE(game.Play(1, [&] { return car.HitsTaken > 0; }));
    EXPECT_TRUE(car.Destroyed);
    // Play stopped in the step of the blow, so Said still lists whom it struck. Exactly one entry
    // is wanted: a second one for the same car would count twice.
    ASSERT_EQ(game.Said.Struck.size(), 1u) << "courses count it";
    EXPECT_EQ(game.Said.Struck[0].Id, car.Id);
}

TEST(SortieTest, EverythingThatAClawCanTakeHasItsName) {
    ScriptedGame game{OnProvingGround("KF-Modern", 2)};
    const GroundUnit& tank =
        *game.Round.Units.Manager.Spawn({.Kind = UnitKind::Tank, .Position = {300, 0, 300}, .Faction = "corvane"});
    game.Play(0.1f);
    const Battlefield& field = game.Round.Field;
    // Ids count up from the first of their kind while names count from one, so the first enemy id
    // plus 1 is ENEMY 2 and the first dummy id plus 2 is dummy 3. The lead of the enemies and the
    // props go without a number.
    for (const auto& [id, name] : {std::pair{kPlayerId, "you"},
                                   {kFirstEnemyId, "the enemy mech"},
                                   {kFirstEnemyId + 1, "ENEMY 2"},
                                   {kFirstWingmanId, "Wingman 1"},
                                   {kFirstDummyId + 2, "dummy 3"},
                                   {tank.Id, "TANK 1"},
                                   {kFirstPropId + 3, "a prop"}})
        EXPECT_EQ(field.GrabTargetLabel(id), name);

    // The count must be exactly one, so an id that is offered twice fails just like one that is
    // missing.
    const auto canTake = [&](int grabber, int id) {
        return std::ranges::count(field.GrabTargets(grabber), id, &GrabTarget::Id) == 1;
    };
    EXPECT_TRUE(canTake(kPlayerId, kFirstEnemyId));
    EXPECT_FALSE(canTake(kPlayerId, kFirstWingmanId));
    EXPECT_TRUE(canTake(kFirstEnemyId, kFirstWingmanId));
}

TEST(SortieTest, WhoHoldsAKeyToBraceStandsUpOnceHeHasLetGo) {
    ScriptedGame game{OnProvingGround("Classic", 0)};
    AccessibilityOptions& holds = game.Settings.Options.Accessibility;
    holds.HoldBrace = holds.HoldCrouch = true;
    MechController& mech = game.Round.You.Mech.Controller;
    game.Hold("Brace");
    game.Play(4);
    EXPECT_EQ(mech.State().Stance, MechStance::Braced);
    mech.Stagger(0.5f); // a staggering mech takes no orders
    // Letting go marks the action as released, and the step that sees it falls into the stagger.
    // Calling Hold again finds the key already up and so clears the released flag. From then on
    // the mech can learn that it should stand up only from the key not being held.
    game.Hold("Brace", false);
    game.Step();
    game.Hold("Brace", false);
    game.Play(4);
    EXPECT_EQ(mech.State().Stance, MechStance::Free);
    for (const bool isHeld : {true, false}) {
        game.Hold("Crouch", isHeld);
        game.Play(1);
        EXPECT_EQ(mech.State().IsCrouched(), isHeld);
    }
}

TEST(SortieTest, OtherControlsBringTheMechOutOfItsStance) {
    for (const auto& [stance, profile] : {std::pair{"Brace", "KF-Modern"}, {"Crouch", "KF-Faithful"}}) {
        SCOPED_TRACE(stance);
        GameOptions options = OnProvingGround("Classic", 0);
        options.MissionStart = 2; // at once
        ScriptedGame game{std::move(options)};
        Player& you = game.Round.You;
        you.Mech.ClassChosen = true; // he keeps it
        // A tap of the stance key takes two calls, one down and one up, with a step after each.
        // The accessibility options are left as they are here, so the stance has to outlast the
        // key.
        const auto press = [&](bool down) {
            game.Hold(stance, down);
            game.Input.FindAction(stance)->Pressed = down;
            game.Step();
        };
        press(true);
        press(false);
        game.Play(4);
        const MechState& mech = you.Mech.Controller.State();
        ASSERT_TRUE(mech.Stance == MechStance::Braced || mech.CrouchAmount == 1);
        // The controls are exchanged while the mech is braced or crouched, and the new ones never
        // saw the key that brought it there. They still have to get it up and walking: ten seconds
        // later it must move with no crouch left.
        you.SwitchControlProfile(you.Controls.Profiles.Find(profile), game.Input, true, game.Round.Field);
        game.Options.Walk = true;
        game.Play(10);
        EXPECT_GT(mech.Speed, 1);
        EXPECT_EQ(mech.CrouchAmount, 0);
    }
}

TEST(SortieTest, APowerMenuThatIsHeldOpenGivesWayToOtherScreens) {
    ScriptedGame game{OnProvingGround("Classic", 0)};
    Player& you = game.Round.You;
    using Contexts = std::vector<std::string>;
    game.Hold("PowerMenu");
    // The key is held down once, before the loop, and stays down. The menu must therefore open at
    // the first update, close when another screen asks for it, and open again at the next update;
    // the second pass proves the last part.
    for (int time = 0; time < 2; ++time) {
        you.UpdatePowerMenu(game.Input);
        EXPECT_EQ(game.Input.ContextStack(), (Contexts{"Playing", "PowerMenu"})) << "the key is still held";
        you.ClosePowerMenu(game.Input);
        EXPECT_EQ(game.Input.ContextStack(), Contexts{"Playing"});
        EXPECT_FALSE(you.PowerMenuRow());
    }
}

TEST(SortieTest, AStumbleIsFeltAlsoWhereTheMechWasPut) {
    ScriptedGame game{OnProvingGround("Classic", 0)};
    PlayerMech& mech = game.Round.You.Mech;
    // Stumbles is a counter, so a stumble is felt by its change. If a placement starts the count
    // afresh, the second pass reaches the same number as the first and must be felt all the same.
    for (int time = 0; time < 2; ++time) {
        mech.PlaceAt({}, 0);
        ChangeMech(mech.Controller, [](MechState& state) { ++state.Stumbles; });
        game.Step();
        EXPECT_GT(game.Said.Shakes, 0);
    }
}

// The pilot sits where the new mech has its cockpit, behind the armour that the old one had left.
TEST(SortieTest, AnotherMechInPlayHasItsOwnCockpit) {
    ScriptedGame game{OnProvingGround("Classic", 0)};
    Player& you = game.Round.You;
    you.Mech.Health.DamageStructure(MechSection::LeftArm, 10);
    // This is a copy and not a reference, since the mech's own health is changed by the new class.
    // Afterwards the kill section must be the new mech's, while the damaged arm is carried over as
    // it was.
    const MechHealth hurt = you.Mech.Health;
    for (const auto& [name, section] :
         {std::pair{"Cyclops", MechSection::CenterTorso}, std::pair{"Medium", MechSection::Head}}) {
        you.SetMechClass(you.Mech.FindClass(name), game.Round.Field);
        EXPECT_EQ(you.Mech.Health.KillSection, section) << name;
        EXPECT_EQ(you.Mech.Health.Structure, hurt.Structure);
    }
}

TEST(SortieTest, EveryMissionBeginsWithFreshSensors) {
    ScriptedGame game{OnProvingGround("KF-Modern", 0)};
    // FillPlan lets the test write into the mission's plan. The density that the sensors show
    // after a step proves that the plan has reached them.
    game.Round.Mission.FillPlan = [](MissionPlan& plan) { plan.Halvorne = 0.3f; };
    SensorState& sensors = game.Round.You.Targeting.Sensors;
    game.Step();
    EXPECT_FLOAT_EQ(sensors.HalvorneDensity, 0.3f);
    const auto items = sensors.ItemsLeft;
    // Three things are upset on purpose: an item is used, its smoke hangs in the air and the
    // sensors are off. The clouds must be gone as soon as the round starts, while items and mode
    // are looked at after a step.
    EXPECT_TRUE(sensors.UseSupportItem({}, SensorMode::Radar, {}));
    sensors.Mode = SensorMode::Off;
    game.Round.Start(game.Said);
    EXPECT_TRUE(sensors.SmokeClouds.empty());
    game.Step();
    EXPECT_EQ(sensors.ItemsLeft, items);
    EXPECT_EQ(sensors.Mode, SensorMode::Radar);
}

TEST(SortieTest, ASmokeChargeLaysACloudThatIsSeen) {
    ScriptedGame game{OnProvingGround("KF-Modern", 0)};
    const auto countPuffs = [&game] {
        Engine::SceneView view;
        game.Round.Field.AppendDraws(view);
        return view.Particles.size();
    };
    game.Play(1);
    const std::size_t before = countPuffs();
    // This Play reports the key as pressed in the first frame only and then as held, and lets go
    // of it at the end. One tap thus lays one cloud, however many frames it lasts.
    game.Play(Hands("Y"), 0.1f);
    game.Play(1);
    ASSERT_EQ(game.Round.You.Targeting.Sensors.SmokeClouds.size(), 1u);
    EXPECT_GT(countPuffs(), before + 20);
}

TEST(SortieTest, APilotLocksWhomHisPictureShowsThoughTheTorsoStillTurns) {
    GameOptions options = OnProvingGround("KF-Faithful", 0);
    options.MissionStart = 2; // at once
    ScriptedGame game{std::move(options)};
    PlayerMech& you = game.Round.You.Mech;
    you.PlaceAt({0, 0, -650}, 180); // with his back to the dummies
    Units& units = game.Round.Units;
    units.Manager.Spawn({.Kind = UnitKind::Tank, .Position = {69, 0, -690}, .Faction = "corvane"});
    game.Play(1);
    // The tank is 69 to the side and 40 ahead of a pilot who looks along 180, which puts it at a
    // bearing of about 120. The function gives the degrees that a heading still lacks to get
    // there.
    const auto stillTo = [](float heading) { return std::abs(Wrap180(heading - 120)); };
    Engine::InputState mouse;
    mouse.MouseX = -60;
    // Play ends as soon as the sight is within 10 degrees of the tank. The torso, which follows
    // more slowly, must then still be more than 35 away, or the test could not tell a lock by
    // sight from a lock by torso.
    ASSERT_TRUE(game.Play(mouse, 1, [&] { return stillTo(you.Controller.State().SightHeading) < 10; }));
    ASSERT_GT(stillTo(you.Controller.State().TorsoHeading), 35);
    game.Hold("TargetNext");
    game.Step();
    EXPECT_EQ(game.Round.You.Targeting.Lock.TargetId, units.Manager.Units.back()->Id);
}

TEST(SortieTest, APilotLocksWhomHisPictureShowsThoughTooNearForItsCameras) {
    GameOptions options = OnProvingGround("KF-Modern", 0);
    options.MissionStart = 2; // at once
    ScriptedGame game{std::move(options)};
    Sortie& round = game.Round;
    round.You.SetMechClass(round.You.Mech.FindClass("Heavy"), round.Field);
    for (const float aside : {0.0f, 45.0f}) {
        // The enemy appears 9 from the player: straight ahead at heading 180, then at 225, which
        // is about 6.4 to the side and 6.4 ahead.
        const GroundVector way = ForwardOf(180 + aside) * 9;
        round.You.Mech.PlaceAt({0, 0, -650}, 180); // with his back to the dummies
        round.SpawnEnemy({.Place = SpawnPoint{{way.X, 0, -650 + way.Z}}, .Count = 1, .Class = "Bulwark"}, game.Said);
        // The lock of the first pass is dropped so that it can't pass for one of the second.
        // Letting go of the key at the end of the pass serves the same purpose, as Hold reports a
        // press only for a key that was up.
        round.You.Targeting.Lock.Reset();
        game.Hold("TargetNext");
        game.Step();
        game.Hold("TargetNext", false);
        EXPECT_EQ(round.You.Targeting.Lock.TargetId, round.Enemies.Lead().Id) << aside;
    }
}

TEST(SortieTest, APilotLocksWhoseChestHeSees) {
    constexpr float kAll = 20;
    const struct {
        const char* Shows;
        float Left, Top; // of the wall, from him on and from the ground
        bool Locks;
    } kWalls[] = {{"his chest", -kAll, 0.4f, true}, {"his head", -kAll, 0.8f, false}, {"an arm", -1.5f, kAll, false}};
    // The wall stands 4 in front of the enemy. Top is a share of his height: 0.4 leaves his chest
    // in view, 0.8 just his head. In the third case the wall is far higher than he is but begins
    // 1.5 to one side of his middle, so that an arm sticks out. Only the first may be locked.
    for (const auto& [shows, left, top, locks] : kWalls) {
        GameOptions options = OnProvingGround("KF-Modern", 0);
        options.MissionStart = 2; // at once
        ScriptedGame game{std::move(options)};
        Sortie& round = game.Round;
        round.You.Mech.PlaceAt({0, 0, -650}, 180); // with his back to the dummies
        round.SpawnEnemy({.Place = SpawnPoint{{0, 0, -690}}, .Count = 1, .Class = "Medium"}, game.Said);
        const float height = round.Enemies.Lead().Controller.State().CurrentHeight();
        const Aabb wall{{left, 0, -686}, {kAll, top * height, -685}};
        BuildBoxColliders(round.Field.World.Collision, {&wall, 1});
        game.Hold("TargetNext");
        game.Step();
        EXPECT_EQ(round.You.Targeting.Lock.TargetId == round.Enemies.Lead().Id, locks) << shows;
    }
}

TEST(SortieTest, OnlyWhoAsksForANeutralOneLocksHim) {
    GameOptions options = OnProvingGround("KF-Modern", 0);
    options.MissionStart = 2; // at once
    options.ThirdFaction = "authority";
    options.ThirdRelation = "neutral";
    ScriptedGame game{std::move(options)};
    Sortie& round = game.Round;
    round.You.Mech.PlaceAt({0, 0, -650}, 180); // with his back to the dummies
    const int turret =
        round.Units.Manager.Spawn({.Kind = UnitKind::Turret, .Position = {0, 0, -690}, .Faction = "authority"})->Id;
    // A reference to the live lock, so the conditions below see each change; a value below zero
    // means that nothing is locked.
    const int& locked = round.You.Targeting.Lock.TargetId;
    EXPECT_FALSE(game.Play(1, [&] { return locked >= 0; }));
    // Provoking the faction marks its turret among the contacts but must not lock it by itself. It
    // takes the key to do that.
    round.Sides.ProvokeFaction({.Faction = "authority", .Amount = 15}, game.Said);
    EXPECT_FALSE(game.Play(0.1f, [&] { return locked >= 0; })) << "a stray shot, and he warns";
    EXPECT_TRUE(round.You.Targeting.Contacts.back().Provoked);
    game.Hold("TargetNext");
    game.Step();
    EXPECT_EQ(locked, turret);
    EXPECT_FALSE(round.You.Mech.Eye.Tracking) << "it follows mechs only";
}

TEST(SortieTest, HitsOfWhoIsntNoticedHurtMoreOnlyOnAMission) {
    // Both passes run the same game and differ only in whether a mission is on or has been ended.
    // The wingmen are handed the player's factor through DescribeLeader, so the two must agree in
    // either pass.
    for (const bool onMission : {false, true}) {
        ScriptedGame game{OnProvingGround("KF-Modern", 0)};
        game.Step();
        if (onMission)
            game.Round.Mission.LaunchMission(true, game.Said);
        else
            game.Round.Mission.EndMission();
        game.Step();
        const Player& you = game.Round.You;
        EXPECT_EQ(you.SurpriseFactor(), onMission ? 2 : 1);
        EXPECT_EQ(DescribeLeader(you).SurpriseFactor, you.SurpriseFactor());
        EXPECT_EQ(you.SurpriseFactor(true), 2) << "dummies never notice anybody";
    }
}

TEST(SortieTest, OnlyUnitsOfEnemiesScore) {
    GameOptions options = OnProvingGround("Classic", 0);
    options.ThirdFaction = "authority";
    options.ThirdRelation = "neutral";
    ScriptedGame game{std::move(options)};
    Units& units = game.Round.Units;
    // Both tanks stay on the list and stand on the same spot, so the strike has to name its target
    // by the id of the newest one. Each kill is recorded, in order, but the neutral one is worth
    // no points.
    for (const char* faction : {"corvane", "authority"}) {
        units.Manager.Spawn({.Kind = UnitKind::Tank, .Position = {300, 0, 300}, .Faction = faction});
        game.Step();
        Hit where;
        where.TargetId = units.Manager.Units.back()->Id;
        where.Section = MechSection::CenterTorso;
        game.Round.Field.Strike({.Where = where, .Damage = 5000, .Attacker = kPlayerId}, game.Said);
    }
    ASSERT_EQ(units.Kills.size(), 2u);
    EXPECT_EQ(units.Kills[0].Points, 200);
    EXPECT_EQ(units.Kills[1].Points, 0);
}

TEST(SortieTest, AHitHurtsMoreThanItsDamageOnlyWhenItSurprises) {
    ScriptedGame game{OnProvingGround("Classic", 1)};
    EnemyMech& enemy = game.Round.Enemies.Lead();
    WeaponDef cannon; // fired 300 metres away
    cannon.Kind = WeaponKind::Shell;
    // At 600 a second the shell needs half a second for the 300 metres. The checks below rest on
    // this time.
    cannon.ShellSpeed = 600;
    const DirectX::XMFLOAT3 gun{enemy.Start.x + 300, 0, enemy.Start.z};
    // Gives back how much front armour one hit of 10 takes off. With the surprise factor of 3 that
    // is 30 for a victim who knows nothing and 10 for one who does. Without a weapon there is no
    // flight time to reckon with.
    const auto hit = [&](const WeaponDef* weapon = nullptr) {
        const float& armour = enemy.Health.Armour[MechSection::CenterTorso][MechFacing::Front];
        const float before = armour;
        Hit where;
        where.TargetId = enemy.Id;
        where.Section = MechSection::CenterTorso;
        game.Round.Field.Strike(
            {.Where = where, .Damage = 10, .Weapon = weapon, .Attacker = kPlayerId, .From = gun, .SurpriseFactor = 3},
            game.Said);
        return before - armour;
    };
    game.Step();
    enemy.Pilot.ResetForMission();
    EXPECT_FLOAT_EQ(hit(), 30);
    game.Step(); // He felt it, and knows from where.
    EXPECT_FLOAT_EQ(hit(), 10);
    EXPECT_FLOAT_EQ(hit(&cannon), 30) << "it was fired before he knew";
    // After 0.6 seconds a shell that arrives now was fired half a second ago, when he already
    // knew, so it does its plain 10.
    game.Play(0.6f);
    EXPECT_FLOAT_EQ(hit(&cannon), 10);
}

// From behind this wall one used to go from cover to cover where he saw nobody to shoot at.
TEST(SortieTest, EverybodyOfASquadJoinsTheFight) {
    ScriptedGame game{OnProvingGround("Classic", 0)};
    game.Round.SpawnEnemy({.Place = SpawnPoint{{-138, 0, -326}, 153},
                           .Count = 3,
                           .Briefed = game.Round.You.Mech.Controller.State().Position},
                          game.Said);
    // The squad need not fire in the same step, so the ids are gathered over the whole fight. A
    // set keeps one who fires often from counting more than once.
    std::set<int> fighting;
    const auto everybodyFired = [&] {
        // The condition runs after each step and also mends the player, who would otherwise fall
        // to three enemies before all of them have had their turn.
        game.Round.You.Mech.Repair();
        for (const EnemyMech* enemy : game.Round.Enemies.Mechs())
            if (enemy->Weapons.ShotsThisFrame > 0) fighting.insert(enemy->Id);
        return fighting.size() == 3;
    };
    EXPECT_TRUE(game.Play(40, everybodyFired)) << "only " << fighting.size() << " of 3";
}

// Only their lead can grab; a second Bulwark used to wait for that too.
TEST(SortieTest, ASecondBulwarkStrikes) {
    ScriptedGame game{OnProvingGround("Classic", 0)};
    const DirectX::XMFLOAT3 you = game.Round.You.Mech.Controller.State().Position;
    game.Round.SpawnEnemy(
        {.Place = SpawnPoint{{you.x, 0, you.z + 60}, 180}, .Count = 2, .Class = "Bulwark", .Briefed = you}, game.Said);
    const WeaponSystem& second = game.Round.Enemies.Squad.Members[1]->Mech.Weapons;
    EXPECT_TRUE(game.Play(40, [&] { return second.MeleeHitsThisFrame > 0; }));
}

TEST(SortieTest, ADestroyedMechSinksDownAndBurnsUntilItIsWhole) {
    ScriptedGame game{OnProvingGround("Classic", 1)};
    EnemyMech& enemy = game.Round.Enemies.Lead();
    const auto smoke = [&] {
        Engine::SceneView view;
        game.Round.Wrecks.AppendDraws(view);
        return view.Particles.size();
    };
    game.Play(1);
    EXPECT_EQ(smoke(), 0u);
    // The structure is emptied by hand, so nothing reports a hit. Fire and slump have to follow
    // from the state of the mech itself, and vanish again when Rebuild has made it whole.
    enemy.Health.Structure[MechSection::CenterTorso] = 0;
    game.Play(3);
    EXPECT_GT(smoke(), 0u);
    EXPECT_EQ(enemy.Controller.State().Slump, 1);
    enemy.Rebuild(game.Round.You.Mech.Controller.State().Position);
    game.Step();
    EXPECT_EQ(smoke(), 0u);
    EXPECT_EQ(enemy.Controller.State().Slump, 0);
}

TEST(SortieTest, OnlyKillsOfEnemiesCountForTheMission) {
    ScriptedGame game{OnProvingGround("KF-Modern", 1)};
    game.Step();
    game.Round.Mission.LaunchMission(true, game.Said);
    // The kills are written by hand, one of a hostile mech that was never alerted and one of a
    // neutral. The step lets the mission read them: the first counts as blue, the second becomes a
    // line without points.
    game.Round.Enemies.Kills = {{.Faction = "corvane", .Alert = 0}, {.Faction = "authority", .Hostile = false}};
    game.Step();
    const MissionTally& tally = game.Round.Mission.State.Tally;
    EXPECT_EQ(tally.KillsBlue, 1);
    EXPECT_EQ(tally.KillsYellow + tally.KillsRed, 0);
    ASSERT_EQ(tally.Extras.size(), 1u);
    EXPECT_EQ(tally.Extras[0].Name, "Neutral destroyed (no score)");
    EXPECT_EQ(tally.Extras[0].Points, 0);
}

TEST(SortieTest, AMissionIsAboutThoseWhoAreHostile) {
    GameOptions options;
    options.MapName = "SaltPansWar";
    options.ControlProfile = "KF-Modern";
    options.ThirdFaction = "authority";
    options.ThirdRelation = "neutral";
    ScriptedGame game{std::move(options)};
    Sortie& round = game.Round;
    game.Step();
    round.Mission.LaunchMission(true, game.Said);
    const MissionState& mission = round.Mission.State;

    const auto isFighting = [](const EnemyMech* mech) { return mech->Pilot.Foe.Seen; };
    // The wait is for any mech that sees a foe. The two factions are near each other, and their
    // fight must not count as the player being detected.
    ASSERT_TRUE(game.Play(10, [&] { return std::ranges::any_of(round.Enemies.Mechs(), isFighting); }));
    game.Step();
    EXPECT_TRUE(mission.Tally.Undetected) << "they fight each other";
    EXPECT_EQ(mission.EnemiesMax, 3);
    // Just the mechs hostile to the player are destroyed. The mission has to be complete although
    // the neutral ones still stand.
    for (EnemyMech* mech : round.Enemies.Mechs())
        if (round.Sides.IsHostileToPlayer(mech->Pilot.Faction)) mech->Health.Destroyed = true;
    game.Step();
    EXPECT_EQ(mission.EndReason, MissionEnd::Complete);

    const std::vector<EnemyMech*> mechs = round.Enemies.Mechs();
    EnemyMech& neutral = **std::ranges::find_if(
        mechs, [&](const EnemyMech* mech) { return !round.Sides.IsHostileToPlayer(mech->Pilot.Faction); });
    const HatchOpening hatch = CockpitFrame(neutral.Controller.State());
    // The shot comes from the front, straight into the middle of the hatch, as its direction is
    // the reverse of the way the cockpit faces. Whether the hatch is open then decides between the
    // two messages.
    const Hit where{.Point = hatch.Centre,
                    .TargetId = neutral.Id,
                    .Section = MechSection::CenterTorso,
                    .Direction = {-hatch.Forward.x, -hatch.Forward.y, -hatch.Forward.z}};
    for (const auto& [open, news] : {std::pair{1.0f, "PILOT KILLED: a shot through the open hatch"},
                                     std::pair{0.0f, "You destroyed a neutral Tide Authority mech"}}) {
        neutral.Controller.SetHatch(open);
        round.Field.Strike({.Where = where, .Damage = 5000, .Attacker = kPlayerId}, game.Said);
        EXPECT_EQ(game.Said.Status, news);
        // The mech is made whole and the grudge forgotten, because shooting a neutral turns his
        // faction against the player and the second message would no longer call him neutral.
        neutral.Rebuild({});
        round.Sides.ForgetGrudges();
    }
}

TEST(SortieTest, AGunThatAimsAtThePilotHasDetectedHim) {
    ScriptedGame game{OnProvingGround("KF-Modern", 0)};
    game.Step();
    game.Round.Mission.LaunchMission(true, game.Said);
    const DirectX::XMFLOAT3 you = game.Round.You.Mech.Controller.State().Position;
    const bool& undetected = game.Round.Mission.State.Tally.Undetected;
    // Ten seconds alone show that the launch itself detects nobody. After that the turret is the
    // only thing that can end it.
    game.Play(10);
    EXPECT_TRUE(undetected);
    game.Round.Units.Manager.Spawn({UnitKind::Turret, {you.x, 0, you.z + 160}, 180, {}, "corvane"});
    EXPECT_TRUE(game.Play(5, [&] { return !undetected; }));
}

TEST(SortieTest, NeutralMechsDontFollowTheEnemysRoute) {
    GameOptions options;
    options.MapName = "SaltPansWar";
    options.ControlProfile = "KF-Modern";
    options.ThirdFaction = "authority";
    options.ThirdRelation = "neutral";
    ScriptedGame game{std::move(options)};
    game.Step();
    // Team 1 is the enemy's. Its route becomes a post for the members of the enemy's own faction,
    // and the neutral mechs in the same squad must have none.
    game.Round.Mission.Plan.EnsureTeam(1).Points = {RoutePoint{{0, 0, 0}}};
    game.Round.Mission.LaunchMission(true, game.Said);
    game.Play(1);
    for (const auto& member : game.Round.Enemies.Squad.Members)
        EXPECT_EQ(member->Directive.Post.has_value(), member->Mech.Pilot.Faction == "corvane");
}

TEST(SortieTest, ALedTeamOfEnemiesReachesEveryPoint) {
    // Between the wrecks nobody sees anybody whom they would stop to fight.
    GameOptions options;
    options.MapName = "Anchorage";
    options.ControlProfile = "KF-Modern";
    options.Enemy = true;
    options.Wingmen = 0;
    options.HalvorneDensity = 1;
    ScriptedGame game{std::move(options)};
    game.Step();
    Sortie& round = game.Round;
    const DirectX::XMFLOAT3 start = round.Enemies.Lead().Start;
    const auto point = [&](float x) { return RoutePoint{{start.x + x, 0, start.z}}; };
    round.Mission.Plan.EnsureTeam(1).Points = {point(80), point(140)};
    round.Mission.LaunchMission(true, game.Said);
    // The lead is out from the start, so the route has to be walked to its end by those who are
    // left. Both points, 80 and 140 from where he stood, must be reached within 90 seconds.
    round.Enemies.Lead().Health.Destroyed = true;
    EXPECT_TRUE(game.Play(90, [&] { return round.Mission.EnemyRoute.Finished; }));
}

TEST(SortieTest, WhoSendsTheEnemyAwayHasNotBeatenHim) {
    ScriptedGame game{OnProvingGround("KF-Modern", 1)};
    game.Step();
    const MissionState& mission = game.Round.Mission.State;
    game.Round.Mission.LaunchMission(true, game.Said);
    game.Play(1);
    // The first toggle takes the enemy away alive, which must not end the mission; the second
    // brings him back. Only when he is then destroyed is the mission complete.
    game.Round.ToggleEnemy(game.Said);
    game.Play(1);
    EXPECT_EQ(mission.EndReason, MissionEnd::None);
    game.Round.ToggleEnemy(game.Said);
    game.Round.Enemies.Lead().Health.Destroyed = true;
    game.Play(1);
    EXPECT_EQ(mission.EndReason, MissionEnd::Complete);
}

TEST(SortieTest, EnemiesTakeThePlayersVariantOfALoadout) {
    for (const char* profile : {"Classic", "KF-Modern"}) {
        GameOptions options = OnProvingGround(profile, 2);
        options.EnemyMech = "Cyclops";
        ScriptedGame game{std::move(options)};
        const PlayerMech& you = game.Round.You.Mech;
        // The number of weapons is taken from the player's list for that mech in his own variant,
        // which may differ between the profiles. Only the count is compared, not the weapons
        // themselves.
        const std::size_t weapons = you.LoadoutMounts("Cyclops", you.LoadoutVariant).size();
        for (const EnemyMech* enemy : game.Round.Enemies.Mechs())
            EXPECT_EQ(enemy->Weapons.Mounts.size(), weapons) << profile;
    }
}

TEST(SortieTest, WingmenAreSentWhereThePlayerLooks) {
    ScriptedGame game{OnProvingGround("KF-Modern", 0)};
    game.Step();
    const MechState& you = game.Round.You.Mech.Controller.State();
    const DirectX::XMFLOAT3 mark = DescribeLeader(game.Round.You).Mark;
    EXPECT_GT(GroundDistance(you.Position, mark), 20);
    EXPECT_NEAR(BearingTo(you.Position, mark), you.SightHeading, 1);
}

TEST(SortieTest, WingmenAttackOnlyWhomTheyFight) {
    ScriptedGame game{OnProvingGround("KF-Modern", 1)};
    game.Step();
    Sortie& round = game.Round;
    const int turret = round.Units.Manager.Spawn({UnitKind::Turret, {0, 0, 200}, 180, {}, "corvane"})->Id;
    const int own = round.Units.Manager.Spawn({UnitKind::Turret, {0, 0, 250}, 180, {}, "greyline"})->Id;
    const int enemy = round.Enemies.Lead().Id;
    round.GatherFighters();
    // A target is passed on to the squad only if it is one they fight. With the player's own
    // turret locked the order falls back to -1, as if he had locked nothing, and the reply says
    // so. The step is left out here so that the lock set by hand stays.
    for (const auto& [lock, target, reply] :
         {std::tuple{own, -1, "Wingman 1: No target locked: engaging what we find"},
          std::tuple{turret, turret, "Wingman 1: Roger, attacking your target"},
          std::tuple{enemy, enemy, "Wingman 1: Roger, attacking your target"},
          std::tuple{-1, -1, "Wingman 1: No target locked: engaging what we find"}}) {
        round.You.Targeting.Lock.TargetId = lock;
        OrderAttack(round.You, round.Wingmen, round.Field);
        EXPECT_EQ(round.Wingmen.Squad.Orders.TargetId, target);
        EXPECT_EQ(round.Wingmen.Squad.Reports.back(), reply);
    }
}

TEST(SortieTest, AWingmanSurprisesLikeHisLeader) {
    GameOptions options = OnProvingGround("KF-Modern", 0);
    options.Wingmen = 1;
    ScriptedGame game{std::move(options)};
    game.Step();
    Sortie& round = game.Round;
    round.Mission.LaunchMission(true, game.Said);
    game.Play(1);
    round.You.Targeting.Lock.TargetId = kFirstDummyId; // one never notices who shoots at it
    OrderAttack(round.You, round.Wingmen, round.Field);
    const MechHealth& dummy = round.Range.Dummies.Find(kFirstDummyId)->Health;
    const float shell = round.Wingmen.Squad.Members[0]->Mech.Weapons.Mounts[0].Def.Damage;
    float before = 0;
    // Each call sums up what is left of the dummy and compares it with the sum one step earlier.
    // The first call compares with 0 and so can't succeed. With a shell of 10, a plain hit takes
    // 10 and fails the limit of 15, while a surprising one takes 20 and passes. A single wingman
    // keeps two shells from being added up.
    EXPECT_TRUE(game.Play(30, [&] {
        float now = 0;
        for (const float structure : dummy.Structure) now += structure;
        for (const auto& section : dummy.Armour)
            for (const float armour : section) now += armour;
        return std::exchange(before, now) - now > 1.5f * shell;
    }));
}

TEST(SortieTest, ACourseTakesOnlyItsOwnEnemiesWithIt) {
    GameOptions options;
    options.MapName = "ChallengeCourse";
    options.Station = 4;
    options.CoursePilot = "drive";
    ScriptedGame game{std::move(options)};
    Sortie& round = game.Round;
    // The course has to be running before the map changes, since it is a running course that has
    // enemies of its own to take along.
    ASSERT_TRUE(game.Play(30, [&] { return round.Course.Runner.State == CourseRunnerState::Running; }));
    round.LoadMap("LanternHill");
    round.Start(game.Said);
    EXPECT_TRUE(round.Enemies.IsActive());
}

TEST(SortieTest, EnemiesOfACourseHaveToFindThePilotInAMission) {
    for (const auto& [profile, isMission] : {std::pair{"Classic", false}, std::pair{"KF-Modern", true}}) {
        GameOptions options;
        options.MapName = "ChallengeCourse";
        options.ControlProfile = profile;
        options.Station = 4;
        options.CoursePilot = "drive";
        ScriptedGame game{std::move(options)};
        Sortie& round = game.Round;
        // The mesh must be there before any enemy is, because building it takes time that would be
        // felt in play.
        EXPECT_TRUE(round.Field.Navmesh.IsBuilt()) << "or the game stutters when they come";
        game.Step();
        if (isMission) round.Mission.LaunchMission(true, game.Said);
        ASSERT_TRUE(game.Play(30, [&] { return round.Enemies.IsActive(); }));
        // Without a mission the course tells its enemies where the pilot is; in a mission they
        // have yet to find him.
        EXPECT_EQ(round.Enemies.Lead().Pilot.Foe.Known, !isMission);
    }
}

TEST(SortieTest, ANewCourseFindsItsBarrelsUpright) {
    GameOptions options;
    options.MapName = "ChallengeCourse";
    ScriptedGame game{std::move(options)};
    Sortie& round = game.Round;
    GameWorld& world = round.Field.World;
    ASSERT_FALSE(world.Props.empty());
    const auto place = [&] { return Engine::TransformFromMatrix(world.Scene.GetWorldMatrix(world.Props[0])).Position; };
    const DirectX::XMFLOAT3 before = place();
    world.Physics.WakeBody(0);
    world.Physics.SetBodyVelocity(0, {20, 5, 0}, {});
    // The physics are moved on by FollowView alone, sixty times a sixtieth of a second. No game
    // step runs in between, so nothing can reset the barrel before its new place has been read.
    for (int frame = 0; frame < 60; ++frame) round.Field.FollowView(ScriptedGame::kStep, {}, {}, {0, 0, 1});
    EXPECT_GT(GroundDistance(place(), before), 3);

    // The player is a wreck when the key is pressed, as after a failed run, and the course begins
    // anew. The barrel must then be back within a hundredth of its old place.
    round.You.Mech.Health.Destroyed = true;
    game.Hold("ResetDummies");
    game.Step();
    EXPECT_LT(GroundDistance(place(), before), 0.01f);
}

TEST(SortieTest, WingmenKeepToTheirRouteUntilTheyGetAnotherOrder) {
    ScriptedGame game{OnProvingGround("KF-Modern", 0)};
    game.Step();
    MissionRun& mission = game.Round.Mission;
    WingmanSquad& squad = game.Round.Wingmen.Squad;
    mission.LaunchMission(true, game.Said);
    mission.Tuning.RouteArriveMeters = 4;                                              // nearer than they go
    game.Round.You.Mech.PlaceAt(game.Round.You.Mech.Controller.State().Position, 180); // he looks the other way
    game.Play(5);
    // Holding fire is an order too, but says nothing about where to go. The squad must keep to its
    // route, and the route must not give them leave to fire again.
    squad.Command(SquadCommand::ToggleFire, {}, -1);

    const auto hasSaid = [&](std::string_view text) { return game.Said.Status.starts_with(text); };
    ASSERT_TRUE(game.Play(120, [&] { return hasSaid("Route: point 3 (KEEP, battle code A)"); }));
    EXPECT_FALSE(squad.Orders.FireAtWill);
    game.Play(5);
    EXPECT_TRUE(mission.Route.IsHolding());
    // The third point holds the team until its letter is given. The step after that finishes the
    // route, and the next order from the player frees the pace that the route had set.
    mission.LaunchBattleCode(game.Said);
    game.Step();
    EXPECT_TRUE(mission.Route.Finished);
    EXPECT_EQ(squad.Orders.Pace, SquadPace::Walk);
    squad.Command(SquadCommand::Rally, {}, -1);
    EXPECT_EQ(squad.Orders.Pace, SquadPace::Free);

    mission.LaunchMission(true, game.Said);
    game.Play(1);
    // This time the order comes in the middle of the route, and the route is given up at once
    // instead of pulling the wingmen back.
    squad.Command(SquadCommand::Rally, {}, -1);
    game.Step();
    EXPECT_FALSE(mission.Route.HasRoute);
    EXPECT_EQ(squad.Orders.Pace, SquadPace::Free);
}

TEST(SortieTest, NothingOfAMissionOutlivesIt) {
    ScriptedGame game{OnProvingGround("KF-Modern", 0)};
    Sortie& round = game.Round;
    const float& density = round.You.Targeting.Sensors.HalvorneDensity;
    game.Step();
    // The usual density is copied while the name above refers to the live one, so the two can be
    // compared after the mission has changed it.
    const float usual = density;
    round.Mission.Plan.Halvorne = usual + 0.5f;
    round.Mission.Plan.EnsureTeam(0).Points = {{.Code = static_cast<int>(MovementCode::SlowAttack), .Battle = 1}};
    round.Mission.LaunchMission(true, game.Said);
    game.Step();
    const WingmanOrders& orders = round.Wingmen.Squad.Orders;
    // Both changes are checked before the mission ends, or the test could pass without anything to
    // undo. EndMission then has to undo them itself, as no step follows.
    ASSERT_TRUE(orders.BattleCodeArmed);
    ASSERT_NE(density, usual);
    round.Mission.EndMission();
    EXPECT_FALSE(orders.BattleCodeArmed);
    EXPECT_EQ(orders.Pace, SquadPace::Free);
    EXPECT_EQ(density, usual);
}

TEST(SortieTest, WhoHasNoWingmenFollowsTheRouteHimself) {
    for (const int wingmen : {0, 2}) {
        GameOptions options = OnProvingGround("KF-Modern", 1);
        options.Wingmen = wingmen;
        ScriptedGame game{std::move(options)};
        game.Step();
        MissionRun& mission = game.Round.Mission;
        const DirectX::XMFLOAT3 you = game.Round.You.Mech.Controller.State().Position;
        const DirectX::XMFLOAT3 next{you.x, 0, you.z + 60};
        // The first point is where the player stands, so it is passed at once and the index moves
        // to 1. The second lies 60 ahead and waits for a letter. In the second pass the wingmen
        // are destroyed right after the launch, which must leave him to follow the route just as
        // if he had none.
        mission.Plan.EnsureTeam(0).Points = {{.Position = you}, {.Position = next, .Battle = 1}};
        mission.Plan.EnsureTeam(1).Points = {{.Position = game.Round.Enemies.Lead().Start, .Battle = 1}};
        mission.LaunchMission(true, game.Said);
        for (const auto& member : game.Round.Wingmen.Squad.Members) member->Mech.Health.Destroyed = true;
        game.Play(0.1f);
        EXPECT_EQ(mission.Route.Index, 1);
        game.Round.You.Mech.PlaceAt(next, 0);
        game.Step();
        EXPECT_FALSE(mission.Route.Finished);
        mission.LaunchBattleCode(game.Said);
        game.Step();
        EXPECT_TRUE(mission.Route.Finished);
    }
}

TEST(SortieTest, ALetterReleasesAlsoAnEnemyTeamThatComesLate) {
    ScriptedGame game{OnProvingGround("KF-Modern", 1)};
    game.Step();
    MissionRun& mission = game.Round.Mission;
    const DirectX::XMFLOAT3 there = game.Round.Enemies.Lead().Start;
    mission.Plan.EnsureTeam(0).Points = {{.Battle = 1}};
    mission.Plan.EnsureTeam(1).Points = {{.Position = there}, {.Position = there, .Battle = 1}};
    mission.LaunchMission(true, game.Said);
    // At the first letter the enemy team has not reached its holding point yet, so only the
    // player's team is released. Giving the letter again once the enemies hold must reach them as
    // well, and the message has to name both.
    mission.LaunchBattleCode(game.Said);
    EXPECT_EQ(game.Said.Status, "Battle code A launched: your team");
    ASSERT_TRUE(game.Play(20, [&] { return mission.EnemyRoute.IsHolding(); }));
    mission.LaunchBattleCode(game.Said);
    EXPECT_EQ(game.Said.Status, "Battle code A launched: your team and the enemy team");
}

TEST(SortieTest, OnlyHitsOnThoseWhoStandCountForACourse) {
    GameOptions options = OnProvingGround("KF-Modern", 0);
    options.MissionStart = 2; // at once
    ScriptedGame game{std::move(options)};
    game.Step();
    Sortie& round = game.Round;
    const PlayerMech& you = round.You.Mech;
    // Puts the player 25 before the target and fires until a shot lands. Play ends in the step of
    // the impact, so Said still holds what that step struck. It is empty for a hit that doesn't
    // count, such as one on a wingman or on a dummy's wreck.
    const auto countsHit = [&](const DirectX::XMFLOAT3& target) {
        round.You.Mech.PlaceAt({target.x, 0, target.z - 25}, 0);
        game.Hold("FireGroup1");
        EXPECT_TRUE(game.Play(10, [&] { return std::ranges::any_of(you.Weapons.Impacts, &ShotImpact::HitTarget); }));
        return !game.Said.Struck.empty();
    };
    // The wingman is told to halt so that he is still where he was measured when the shots arrive.
    round.Wingmen.Squad.Command(SquadCommand::Halt, {}, -1);
    EXPECT_FALSE(countsHit(round.Wingmen.Squad.Members[0]->Mech.Controller.State().Position));

    const DirectX::XMFLOAT3 dummy = round.Range.Dummies.Placements.front().Position;
    EXPECT_TRUE(countsHit(dummy));
    const Hit chest{.TargetId = kFirstDummyId, .Section = MechSection::CenterTorso};
    round.Field.Strike({.Where = chest, .Damage = 5000, .Attacker = kPlayerId}, game.Said);
    EXPECT_FALSE(countsHit(dummy));
}

TEST(SortieTest, WingmenStayWithThePilotOnACourse) {
    GameOptions options;
    options.MapName = "ChallengeCourse";
    options.ControlProfile = "KF-Modern";
    options.Station = 4;
    ScriptedGame game{std::move(options)};
    Sortie& round = game.Round;
    // The second pass launches after a fresh start of the round, so what the first mission left
    // behind must not send the wingmen off along their route.
    for (int time = 0; time < 2; ++time) {
        game.Step();
        round.Mission.LaunchMission(true, game.Said);
        game.Play(20);
        ASSERT_FALSE(round.Wingmen.Squad.Members.empty());
        const DirectX::XMFLOAT3 you = round.You.Mech.Controller.State().Position;
        for (const auto& member : round.Wingmen.Squad.Members) {
            const DirectX::XMFLOAT3& at = member->Mech.Controller.State().Position;
            EXPECT_LT(std::hypot(at.x - you.x, at.z - you.z), 80) << member->Name;
        }
        // Without the course they have their route again.
        EXPECT_EQ(LoadMissionPlan(MissionPlanPath("ChallengeCourse"))->TeamAt(0).Points.size(), 3u);
        round.Start(game.Said);
    }
}

TEST(SortieTest, ACourseBeginsOnceThePilotCanMove) {
    ScriptedGame game{OnProvingGround("KF-Modern", 0)};
    game.Step();
    MissionRun& mission = game.Round.Mission;
    CourseRun& run = game.Round.Course;
    Course course;
    // A station without anything to do is over as soon as the course runs. Had the course begun
    // during the startup, it would have finished before the pilot was allowed to drive, and the
    // check below would fail.
    course.Stations = {{.Name = "Over at once"}};
    course.PassRank = 0; // more than he can reach
    run.Runner.Load(course, run.Triggers);
    mission.State.Progress = {{MissionGoal::Course, "Run it"}};
    mission.LaunchMission(false, game.Said);
    ASSERT_TRUE(game.Play(20, [&] { return run.JustFinished; }));
    EXPECT_TRUE(mission.AllowsDrive());
    // The mission ends as complete because the course was run to its end, but the debrief calls it
    // merely over, since the rank it asks for is out of reach.
    EXPECT_EQ(mission.State.EndReason, MissionEnd::Complete);
    EXPECT_EQ(mission.State.DebriefLines(mission.Tuning)[0], "MISSION OVER");
}

TEST(SortieTest, OnlyARetryHasTheShortStartup) {
    ScriptedGame game{OnProvingGround("KF-Modern", 0)};
    // Starts the round once more and gives the style of the startup after a step. Each call is
    // measured against what the one before left: the same map again is a retry, a new map is none,
    // and neither is a new story mission on the same map.
    const auto startAgain = [&] {
        game.Round.Start(game.Said);
        game.Step();
        return game.Round.Mission.Start.Options.Style;
    };
    game.Step();
    const int full = game.Round.Mission.Start.Options.Style;
    EXPECT_NE(startAgain(), full);
    game.Round.LoadMap("LanternHill");
    EXPECT_EQ(startAgain(), full);
    game.Round.Mission.StoryMission = "on the same map";
    EXPECT_EQ(startAgain(), full);
}

TEST(SortieTest, TheMapRemembersWhomTheSensorsLost) {
    SightingLog log;
    LockContact contact{.Id = kFirstEnemyId, .Position = {5, 0, 5}, .Detected = true};
    log.Update(1, {{contact}});
    EXPECT_EQ(log.Entries().at(0).Age, 0);
    // A contact that is still reported but no longer detected must not bring its new position to
    // the map. The entry keeps the place of the last real sighting and grows older, by one second
    // here and by another when the contact is missing altogether.
    contact.Detected = false;
    contact.Position = {90, 0, 90};
    log.Update(1, {{contact}});
    log.Update(1, {});
    EXPECT_EQ(log.Entries().at(0).Age, 2);
    EXPECT_EQ(log.Entries().at(0).Contact.Position.x, 5);
}

TEST(SortieTest, TheResetKeyMakesEverybodyWholeButNotInAMission) {
    const auto press = [](ScriptedGame& game) {
        game.Hold("ResetDummies");
        game.Step();
        game.Hold("ResetDummies", false);
        return game.Said.Status;
    };
    ScriptedGame range{OnProvingGround("Classic", 2)};
    range.Step();
    for (const Fighter& fighter : range.Round.Field.Fighters())
        fighter.Health->ApplyDamage(MechSection::Legs, MechFacing::Front, 500, DamageType::Ballistic);
    // Nothing steps between the damage and this check, so a mech must stop being an obstacle as
    // soon as its legs are gone.
    for (const Fighter& fighter : range.Round.Field.Fighters())
        EXPECT_FALSE(fighter.Blocks()) << fighter.Name << "'s wreck is in the way";
    EXPECT_EQ(press(range), "Dummies and the enemy mech reset, your mech repaired");
    for (const Fighter& fighter : range.Round.Field.Fighters())
        EXPECT_EQ(fighter.Health->Structure, fighter.Health->MaxStructure) << fighter.Name;

    ScriptedGame mission{OnProvingGround("KF-Modern", 1)};
    mission.Step();
    mission.Round.Mission.LaunchMission(true, mission.Said);
    mission.Step();
    mission.Round.You.Mech.Heat.Heat = 50;
    EXPECT_EQ(press(mission), "Repair: use a repair station (F7 is a dev key in a course or mission)");
    // Heat was set to 50, and one step may cool the mech a little. Still being above 40 shows that
    // no repair took place.
    EXPECT_GT(mission.Round.You.Mech.Heat.Heat, 40);
}

TEST(SortieTest, HandsThatPickAnOrderMoveNothingElse) {
    GameOptions options = OnProvingGround("KF-Modern", 0);
    options.MissionStart = 2; // at once
    ScriptedGame game{std::move(options)};
    const PlayerMech& mech = game.Round.You.Mech;
    // Keeps a posture for 30 frames, half a second. The input has to be updated before each step
    // because Step doesn't do so, and a button is a bit in the pad's mask at the place its number
    // gives.
    const auto hold = [&](std::initializer_list<Engine::PadButton> buttons, float stick) {
        Engine::InputState hands{.FrameTime = ScriptedGame::kStep, .UsingPad = true};
        for (const Engine::PadButton button : buttons) hands.Pad.Buttons |= 1u << button;
        hands.Pad.Axes[Engine::PadLeftStickY] = stick;
        for (int frame = 0; frame < 30; ++frame) {
            game.Input.Update(hands);
            game.Step();
        }
    };
    hold({}, 0);
    const DirectX::XMFLOAT3 start = mech.Controller.State().Position;
    game.Round.You.Mech.Heat.Heat = 50;
    const int coolant = mech.Heat.CoolantCharges;

    using enum Engine::PadButton;
    hold({PadY}, 1);
    hold({PadY, PadDown, PadB}, 0); // which also crouch and flush the coolant
    hold({PadY, PadLeftShoulder}, -1);
    // The positions are compared exactly, as stick and buttons belong to the order menu while its
    // button is down and may not move the mech at all.
    EXPECT_EQ(mech.Controller.State().Position, start);
    EXPECT_FALSE(mech.Controller.State().Crouching);
    EXPECT_EQ(mech.Heat.CoolantCharges, coolant);
    hold({PadLeftShoulder}, -1);
    EXPECT_TRUE(game.Round.Wingmen.Squad.LastCommand);
    EXPECT_EQ(game.Round.You.Controls.Kyrell()->Action(), KyrellAction::Free) << "a stick held back is no hop";
    EXPECT_LT(GroundDistance(mech.Controller.State().Position, start), 10);

    // These are the same buttons as before but without the one that opens the menu. Now they do
    // crouch and flush the coolant, which shows that it was the menu that held them back.
    hold({PadB, PadDown}, 0);
    EXPECT_TRUE(mech.Controller.State().Crouching);
    EXPECT_EQ(mech.Heat.CoolantCharges, coolant - 1);

    // Who lets go of the menu first still holds what has picked.
    const int& sensitivity = game.Round.You.Targeting.Sensors.Sensitivity;
    const int before = sensitivity;
    hold({PadY, PadUp}, 0);
    hold({PadUp}, 0);
    EXPECT_EQ(game.Round.Wingmen.Squad.LastCommand, SquadCommand::Attack);
    EXPECT_EQ(sensitivity, before);
    // The button has to come up once before it works again on its own; the next press then changes
    // the sensitivity that the one left over from the menu did not.
    hold({}, 0);
    hold({PadUp}, 0);
    EXPECT_NE(sensitivity, before);

    // A tap of Alt repeats the last order, but Alt+Enter is the window's.
    ASSERT_TRUE(game.Input.LoadBindingsFile(Engine::FindAssetPath("Input/Engine.json")));
    Player& you = game.Round.You;
    for (const char* profile : {"KF-Faithful", "KF-Modern"}) {
        you.SwitchControlProfile(you.Controls.Profiles.Find(profile), game.Input, true, game.Round.Field);
        for (const auto& [keys, gives] : {std::pair{"Alt", true}, {"Alt Enter", false}}) {
            // With the last order wiped, any value found afterwards was given by these keys.
            game.Round.Wingmen.Squad.LastCommand.reset();
            game.Play(Hands(keys), 0.1f);
            // Play lets go of the keys after its last step, so one more step is needed for the
            // game to see the release that ends a tap.
            game.Step();
            EXPECT_EQ(game.Round.Wingmen.Squad.LastCommand.has_value(), gives) << profile << ": " << keys;
        }
    }
}

TEST(SortieTest, EveryMechFallsSilentWithTheGame) {
    ScriptedGame game{OnProvingGround("KF-Modern", 2)};
    game.Step();
    game.Round.Mission.LaunchMission(true, game.Said);
    game.Step();
    const SoundLoop& enemy = game.Round.Enemies.Squad.Members[1]->Sounds.Beam;
    const SoundLoop& wingman = game.Round.Wingmen.Squad.Members[0]->Sounds.Beam;
    // An enemy and a wingman are tried in turn. The lasers and the reactor hum must be off as soon
    // as StopSounds returns, and in the second pass the hum has to be playing again before it is
    // stopped.
    for (const SoundLoop* laser : {&enemy, &wingman}) {
        ASSERT_TRUE(game.Play(120, [&] { return laser->Playing; }));
        EXPECT_TRUE(game.Round.You.Mech.Sounds.Reactor.Hum.Playing);
        game.Round.StopSounds();
        EXPECT_FALSE(laser->Playing || game.Round.You.Mech.Sounds.Reactor.Hum.Playing);
    }
}
