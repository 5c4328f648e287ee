/*
 * Plays campaign missions in a scripted game without menus and checks how they start, end and
 * leave the round. CampaignGame takes the steps of the menu: it loads the campaign, begins the
 * mission in the round, loads the map, starts and launches. The tests then advance the game with
 * Play until a condition holds, or change the mission's state by hand to reach an end sooner.
 * Several of them also save and reload plan or progress files, to see what lasts beyond one
 * mission.
 */
#include "Game/Missions/ScriptedGame.h"
#include "Menus/CampaignRun.h"
#include "Menus/HangarData.h"

#include <gtest/gtest.h>

namespace {

/// A mission of the campaign, as the menu starts it.
struct CampaignGame : ScriptedGame {
    // Mission stays null, and the round unstarted, when the campaign's data is not there or has no
    // such number. The mech's name is taken before Begin, because a mission can put the pilot into
    // another one.
    explicit CampaignGame(int number) : ScriptedGame(MissionOptions()), Campaign(Options) {
        Campaign.Load();
        Mission = Campaign.Data ? Campaign.Data->At(number) : nullptr;
        if (!Mission) return;
        OwnMech = Round.You.Mech.Class().Name;
        Campaign.Begin(*Mission, Round);
        Round.LoadMap(Mission->Map);
        Round.Start(Said);
        // Gives the round an opponent when its start has left none active.
        if (!Round.Enemies.IsActive()) Round.SpawnEnemy({}, Said);
        Step();
        // A mission that asks for its briefing is launched at once, as nobody is there to close
        // the map.
        if (Round.Mission.TakeMapRequest() == BriefingMode::Briefing) Round.Mission.LaunchMission(false, Said);
    }
    static GameOptions MissionOptions() {
        GameOptions options;
        options.MapName = "ProvingGround";
        options.ControlProfile = "KF-Modern";
        return options;
    }

    CampaignRun Campaign;
    const CampaignMission* Mission = nullptr;
    std::string OwnMech; ///< Before the mission.
};

class CampaignMissionTest : public testing::TestWithParam<int> {};
// Range leaves out its end, so these are missions 1 to 12.
INSTANTIATE_TEST_SUITE_P(Campaign, CampaignMissionTest, testing::Range(1, 13));

} // namespace

TEST_P(CampaignMissionTest, IsNotWonByWhoStandsStill) {
    CampaignGame game(GetParam());
    ASSERT_TRUE(game.Mission);
    SCOPED_TRACE(game.Mission->Title);
    const MissionState& state = game.Round.Mission.State;
    // Runs to 16 * 60 = 960 at most and stops as soon as the mission is no longer running. Being
    // beaten, running out of time and still running all pass the next check; only Complete fails
    // it.
    game.Play(16 * 60, [&] { return state.State != MissionPhase::Running; });
    EXPECT_NE(state.EndReason, MissionEnd::Complete) << "after " << state.Elapsed << " s";
    EXPECT_GT(state.Elapsed, 20) << "he was shot before he could do anything";
}

TEST(CampaignPlayTest, NobodyFellsAWholeLightWithOneHitInTheFirstMissions) {
    for (int number = 1; number <= 3; ++number) {
        CampaignGame game(number);
        const MechHealth& light = game.Round.You.Mech.Health;
        // The limit is a copy made before the next step, so damage taken in that step can't lower
        // it. It adds the head's rear armour to the structure beneath. A weapon counts with a
        // fifth on top: one of 10 damage needs a head of more than 12.
        const float head = light.Armour[MechSection::Head][MechFacing::Rear] + light.Structure[MechSection::Head];
        game.Step();
        int armed = 0;
        for (const Fighter& fighter : game.Round.Field.Fighters()) {
            if (fighter.Kind != FighterKind::Enemy && fighter.Kind != FighterKind::Wingman) continue;
            ++armed;
            EXPECT_FALSE(fighter.Weapons->Mounts.empty());
            for (const WeaponMount& mount : fighter.Weapons->Mounts)
                EXPECT_LT(1.2f * mount.Def.Damage, head) << number << ": " << mount.Def.Name;
        }
        // Without this the test would also pass if the loop had found no armed fighter.
        EXPECT_GE(armed, 3);
    }
}

TEST(CampaignPlayTest, OnlyTheOwnTeamIsSentAbout) {
    MissionPlan plan{.Map = "ProvingGround"};
    plan.EnsureTeam(1).Points = {{.Position = {300, 0, 300}}};
    // The plan has to be on disk before the game is made, since the game loads this map while it
    // is constructed.
    const std::filesystem::path file = MissionPlanPath(plan.Map);
    ASSERT_TRUE(SaveMissionPlan(plan, file));
    CampaignGame game(1);
    EXPECT_FALSE(game.Round.Mission.EnemyRoute.IsActive()) << "as drawn for free play";
    EXPECT_EQ(LoadMissionPlan(file)->TeamAt(1), plan.TeamAt(1)) << "which keeps it";

    BriefingMap map;
    map.Build(BriefingMode::Briefing, {}, &plan, {});
    // The map edits the plan it was given, so the edited team is compared by address. Choosing
    // team 1 works in free play and has no effect once OnlyOwnTeam is set.
    for (const bool story : {false, true}) {
        map.OnlyOwnTeam = story;
        map.SelectTeam(1);
        EXPECT_EQ(map.EditedTeam() == &plan.Teams[1], !story);
    }
}

TEST(CampaignPlayTest, TheFirstLockOfTheFirstMissionIsItsObjective) {
    CampaignGame game(1);
    const KyrellLockState& lock = game.Round.You.Targeting.Lock;
    float asked = 0;
    EXPECT_TRUE(game.Play(
        60, [&] { return lock.HasTarget(); },
        [&] {
            // Presses the key for a single step and lets go until more than 1 has passed on the
            // clock. Holding it throughout would be one long press instead of repeated ones.
            const bool press = game.Clock > asked + 1;
            if (press) asked = game.Clock;
            game.Hold("TargetNext", press);
        }));
    EXPECT_EQ(lock.TargetId, kFirstEnemyId);
}

TEST(CampaignPlayTest, AMissionBeginsWhenThePilotCanAct) {
    CampaignGame game(1);
    const MissionRun& mission = game.Round.Mission;
    ASSERT_EQ(mission.State.State, MissionPhase::Running);
    const EnemyMech& enemy = game.Round.Enemies.Lead();
    bool tooEarly = false;
    ASSERT_TRUE(game.Play(20, [&] {
        // Looks at each step before fire is allowed and keeps a violation once seen: until then
        // the enemy must not know of the pilot and the mission's time must stand at 0.
        if (!mission.AllowsFire()) tooEarly |= enemy.Pilot.Foe.Known || mission.State.Elapsed > 0;
        return mission.AllowsFire();
    }));
    EXPECT_FALSE(tooEarly);
    EXPECT_TRUE(game.Play(10, [&] { return enemy.Pilot.Foe.Known; }));
    EXPECT_GT(mission.State.Elapsed, 0);
}

TEST(CampaignPlayTest, AWonMissionStaysWonAndThePilotHasHisOwnMechBack) {
    CampaignGame game(1);
    Sortie& round = game.Round;
    ASSERT_EQ(round.You.Mech.Class().Name, "Light");
    round.Enemies.Lead().Health.Destroyed = true;
    ASSERT_TRUE(game.Play(30, [&] { return round.Mission.TakeEnd(); }));
    ASSERT_EQ(round.Mission.State.EndReason, MissionEnd::Complete);
    // The result is read from the round's mission, so it is recorded before Leave turns the round
    // back to free play.
    game.Campaign.RecordResult(round.Mission);
    game.Campaign.Leave(round);
    EXPECT_EQ(round.You.Mech.Class().Name, game.OwnMech);
    EXPECT_TRUE(round.IsFreePlay());
    EXPECT_FALSE(round.Mission.FillPlan);
    EXPECT_TRUE(round.Sides.Loadout.empty());

    // A second run that loads for itself knows of the win only if the first one has stored it.
    CampaignRun nextStart(game.Options);
    nextStart.Load();
    EXPECT_TRUE(nextStart.Progress.IsDone(game.Mission->Id));
    EXPECT_EQ(NextMissionToPlay(nextStart.Progress, *nextStart.Data), nextStart.Data->At(2));
}

TEST(CampaignPlayTest, ANewCampaignTakesBackAMechThatIsLockedAgain) {
    ScriptedGame game(CampaignGame::MissionOptions());
    const CampaignRun fresh(game.Options);
    const HangarData rules = LoadHangarData();
    PlayerMech& mech = game.Round.You.Mech;
    const std::string own = mech.Class().Name;
    // The second value tells whether a fresh campaign lets the pilot keep the mech. Heavy is taken
    // back: the hangar's choice becomes empty, the pilot sits in his first mech again and
    // ClassChosen is cleared. For the other two nothing changes.
    for (const auto& [name, stays] : {std::pair{"Heavy", false}, {"Cyclops", true}, {"Light", true}}) {
        HangarState hangar{.Mech = name};
        game.Round.You.SetMechClass(mech.FindClass(name), game.Round.Field);
        mech.ClassChosen = true;
        fresh.TakeBackMech(rules, hangar, game.Round);
        EXPECT_EQ(hangar.Mech, stays ? name : "");
        EXPECT_EQ(mech.Class().Name, stays ? name : own);
        EXPECT_EQ(mech.ClassChosen, stays) << name;
    }
}

TEST(CampaignPlayTest, TheMechStartsUpAsItsSideDoes) {
    CampaignGame game(1);
    Sortie& round = game.Round;
    const auto startsLike = [&](const char* faction) {
        // Compares addresses, so the mech has to use the very style object that belongs to the
        // faction.
        return round.You.Mech.Heat.Startup.Style == &StartupStyleFor(round.Sides.Book.Find(faction)->Startup);
    };
    CampaignMission mission = *game.Mission;
    mission.Sides = MissionSides{.Player = "corvane", .Enemy = "greyline"};
    mission.WingmenHoldFire = true;
    // Begins a changed copy over the mission that is already running, with the sides swapped;
    // Leave must then undo both the sides and the held fire.
    game.Campaign.Begin(mission, round);
    EXPECT_TRUE(startsLike("corvane"));
    EXPECT_TRUE(round.Mission.WingmenHoldFire);
    game.Campaign.Leave(round);
    EXPECT_TRUE(startsLike("greyline"));
    EXPECT_FALSE(round.Mission.WingmenHoldFire);
}

TEST(CampaignPlayTest, AMissionBringsTheDensityThatItsPlanCountsOn) {
    CampaignGame game(8);
    MissionRun& mission = game.Round.Mission;
    const SensorState& sensors = game.Round.You.Targeting.Sensors;
    EXPECT_FLOAT_EQ(sensors.HalvorneDensity, 0.4f);
    const std::filesystem::path file = MissionPlanPath(mission.Plan.Map);
    // The file's -1 means that the map's plan sets no density, so the 0.4 above comes from the
    // mission.
    EXPECT_EQ(LoadMissionPlan(file)->Halvorne, -1) << "the map keeps its own";

    mission.Plan.Halvorne = 0.1f;
    mission.LaunchMission(true, game.Said);
    game.Step();
    EXPECT_FLOAT_EQ(sensors.HalvorneDensity, 0.1f) << "the player's choice";
    EXPECT_EQ(LoadMissionPlan(file)->Halvorne, -1) << "for this mission";
    mission.EndMission();

    MissionPlan own = mission.Plan;
    // The file gets its own density, while the mission starts with 0.4 and is then changed to 0.1.
    // Saving must write back what the file had. In the second round that is 0.4 as well, so the
    // file's value equals the mission's and must still not become 0.1.
    for (const float density : {0.2f, 0.4f}) {
        own.Halvorne = density;
        SaveMissionPlan(own, file);
        mission.StartMission(game.Said);
        EXPECT_FLOAT_EQ(sensors.HalvorneDensity, 0.4f) << "whatever the map's plan has";
        mission.Plan.Halvorne = 0.1f;
        mission.SavePlan();
        EXPECT_FLOAT_EQ(LoadMissionPlan(file)->Halvorne, density);
        mission.EndMission();
    }

    // With a FillPlan that does nothing, the density comes from the file, which the last round of
    // the loop left at 0.4.
    mission.FillPlan = [](MissionPlan&) {}; // one that brings none
    mission.StartMission(game.Said);
    EXPECT_FLOAT_EQ(sensors.HalvorneDensity, 0.4f) << "the map's";
    mission.SavePlan();
    EXPECT_FLOAT_EQ(LoadMissionPlan(file)->Halvorne, 0.4f);
}

TEST(CampaignPlayTest, AMissionTakesEveryKyrellProfile) {
    CampaignGame game(1);
    for (const auto& [model, allowed] :
         {std::pair{"kyrell-faithful", true}, {"Kyrell-Modern", true}, {"classic", false}})
        EXPECT_EQ(game.Campaign.Allows({.Model = model}), allowed) << model;
}

TEST(CampaignPlayTest, WhoHidesUntilTheTimeIsUpHasWonNothing) {
    CampaignGame game(2);
    MissionState& state = game.Round.Mission.State;
    // Ends the mission by hand, which spares playing it until its time runs out.
    state.End(MissionEnd::TimeUp);
    game.Campaign.RecordResult(game.Round.Mission);
    EXPECT_FALSE(game.Campaign.Progress.IsDone(game.Mission->Id));
}
