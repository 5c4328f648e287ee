/*
 * Plays the game's stage without a window and checks what the player sees and reads: camera and
 * zoom, demo and title, the pose that a scripted run opens with, and the news. One helper struct
 * owns options, settings, input and stage, brings them into play on one map and sends named
 * actions through a view step. Some tests press actions through it, others fill a Feedback, pass
 * it to the stage and read the news from the overlay.
 */
#include "App/GameStage.h"

#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Input/InputDevices.h"
#include "Input/InputSystem.h"

#include "Core/Paths.h"

#include <gtest/gtest.h>

namespace {

/// The game in play behind its views, without a window.
struct PlayedStage {
    // The order matters: the map is loaded before the mech is placed, because the spawn is looked
    // for in Field.World, and the profiles before Classic is looked up among them.
    explicit PlayedStage(GameOptions options) : Options(std::move(options)) {
        Options.MapName = "ProvingGround";
        Input.LoadBindingsFile(Engine::FindAssetPath("Input/Tarvek.json"));
        Stage.Lobby.Finish();
        Stage.Sortie.LoadMap(Options.MapName);
        You.Mech.LoadClasses();
        You.Mech.PlaceAtSpawn(Stage.Sortie.Field.World);
        You.Controls.Load();
        You.SwitchControlProfile(You.Controls.Profiles.Find("Classic"), Input, true, Stage.Sortie.Field);
        Stage.Prepare();
        View.ChooseStartView(You);
    }

    void Press(std::string_view name) {
        // The action has to exist in Input, as the result is dereferenced at once.
        Engine::InputAction& action = *Input.FindAction(name);
        action.Active = action.Pressed = action.Down = true;
        UpdateView();
        // No step follows here, so the next UpdateView is the first to find the key up.
        action.Pressed = action.Down = false;
    }
    void UpdateView() {
        Feedback feedback;
        Stage.UpdateView(Stage.BeginStep(1.0f / 60, feedback), Engine::GraphicsPreset::Minimum);
    }

    // Members are built in this order: Stage is given the four above it, and the two references
    // below it are bound to parts of Stage.
    GameOptions Options;
    GameSettings Settings;
    Engine::InputSystem Input;
    Engine::InputDevices Devices;
    GameStage Stage{Options, Settings, Input, Devices};
    Player& You = Stage.Sortie.You;
    PlayerView& View = Stage.Seat.View;
};

GameOptions Scripted() {
    GameOptions options;
    options.FrameLimit = 1;
    options.AimPitch = -3;
    return options;
}

} // namespace

TEST(GameStage, TheDemoIsSeenFromBehindWhateverThePlayerLookedThrough) {
    PlayedStage game({.CockpitView = true});
    game.Press("Zoom");
    game.Stage.Reset(0);
    EXPECT_TRUE(game.Stage.CameraCut) << "nothing smears from one to the other";
    float bars = 0;
    // Only records the height it is called with, so a value above 0 proves that the demo asked for
    // the instruments.
    game.Stage.DrawHud = [&](const GameStep&, float height) { bars = height; };
    game.Stage.Lobby.Shot.ShowHud = true;
    game.Stage.PlayDemo(0);
    EXPECT_GT(bars, 0) << "it shows the instruments, too";
    EXPECT_FALSE(game.View.InCockpit());
    EXPECT_EQ(game.View.Chase.ZoomLevel, 0);
    game.Stage.Reset(0);
    game.View.StopWatching();
    EXPECT_TRUE(game.View.InCockpit()) << "his own view is back";
}

TEST(GameStage, TheSideScreensSwitchIsInTheCockpit) {
    PlayedStage game({});
    // From behind the mech this press changes nothing. After ToggleCamera the same press turns the
    // feeds off.
    game.Press("SideScreens");
    EXPECT_TRUE(game.View.FeedsOnSideScreens);
    game.Press("ToggleCamera");
    game.Press("SideScreens");
    EXPECT_FALSE(game.View.FeedsOnSideScreens);
}

TEST(GameStage, OtherControlsBeginWithoutAZoom) {
    PlayedStage game({});
    game.Press("Zoom");
    game.View.TakeProfile(game.You.Controls.Profiles.CurrentProfile());
    EXPECT_EQ(game.View.Chase.ZoomLevel, 0);
}

TEST(GameStage, AZoomThatIsHeldEndsWithItsKeyEvenInAMenu) {
    PlayedStage game({});
    game.Settings.Options.Accessibility.HoldZoom = true;
    game.Press("Zoom");
    EXPECT_EQ(game.View.Chase.ZoomLevel, 1);
    game.UpdateView(); // the menu, where it was let go, kept that to itself
    EXPECT_EQ(game.View.Chase.ZoomLevel, 0);
}

TEST(GameStage, APilotWhoLooksOutOfTheHatchSwitchesNoCameras) {
    PlayedStage game({.CockpitView = true});
    game.You.Mech.Sight.ByEye = true;
    // -1 means that no camera is selected. It has to stay while he looks by eye, and the same
    // press has to change it afterwards.
    game.Press("CameraNext");
    EXPECT_EQ(game.View.Chase.SelectedCamera, -1);
    game.You.Mech.Sight.ByEye = false;
    game.Press("CameraNext");
    EXPECT_NE(game.View.Chase.SelectedCamera, -1);
}

TEST(GameStage, TheMechLooksAboutBehindTheTitleWhateverThePlayersControls) {
    PlayedStage game({});
    game.You.SwitchControlProfile(game.You.Controls.Profiles.Find("KF-Faithful"), game.Input, true,
                                  game.Stage.Sortie.Field);
    game.Stage.Reset(0);
    game.Stage.Lobby.ReturnToMenu();
    for (int frame = 0; frame < 180; ++frame) {
        game.Stage.Lobby.Update(Lobby::kDemoStep, game.Devices);
        game.Stage.PlayTitle(Lobby::kDemoStep);
    }
    const MechState& mech = game.You.Mech.Controller.State();
    // Headings are angles, so their difference is wrapped first: 350 and 10 lie 20 apart, not 340.
    EXPECT_GT(std::abs(Wrap180(mech.TorsoHeading - mech.LegHeading)), 10);
}

TEST(GameStage, GunsReloadThemselvesUnderControlsWithoutAReloadKey) {
    PlayedStage game({});
    game.Settings.Options.Gameplay.AutoReload = false;
    ControlProfileList& profiles = game.You.Controls.Profiles;
    const int classic = profiles.Find("Classic");
    const auto reloadsUnderClassic = [&] {
        EXPECT_TRUE(game.You.SwitchControlProfile(classic, game.Input, false, game.Stage.Sortie.Field));
        return game.You.Mech.Weapons.AutoReload;
    };
    EXPECT_FALSE(reloadsUnderClassic());
    // The key is taken from the profile and from the action itself, so that none is left when
    // Classic is put on again. Then the guns reload themselves although the option is still off.
    profiles.Profiles[static_cast<std::size_t>(classic)].Bindings = {};
    game.Input.FindAction("ManualReload")->Bindings.clear();
    EXPECT_TRUE(reloadsUnderClassic());
}

TEST(GameStage, ARunForALookAtTheFactionsStandsBeforeThem) {
    GameOptions options = Scripted();
    options.FactionLineup = true;
    PlayedStage game(options);
    game.Stage.TakeOpeningPose();
    EXPECT_EQ(game.You.Controls.AimYawLeft, 0);
    // The pitch from Scripted is kept, while the yaw is 0.
    EXPECT_EQ(game.You.Controls.AimPitchLeft, -3);
    EXPECT_EQ(game.You.Mech.Controller.State().Throttle, 0);
}

TEST(GameStage, WhatEndedThePlayerStaysToBeRead) {
    PlayedStage game({});
    const auto news = [&] { return game.Stage.Seat.Overlay.News(); };
    // Hits the player, then adds a later message to the same Feedback. After 40 damage that
    // message is the news. After 5000 he is destroyed, and his end has to stay in front of it.
    const auto strike = [&](float damage) {
        WeaponDef gun{.Name = "Test gun"};
        gun.Damage = damage;
        const Hit where{.TargetId = kPlayerId, .Section = MechSection::CenterTorso};
        Feedback feedback;
        game.Stage.Sortie.Field.Strike(
            {.Where = where, .Damage = damage, .Weapon = &gun, .Attacker = kFirstEnemyId, .From = {100, 0, 0}},
            feedback);
        feedback.Show("Cannon hit the enemy", 2); // his last shells are still on their way, and the others fight on
        game.Stage.PassOn(feedback);
    };
    strike(40);
    EXPECT_EQ(news(), "Cannon hit the enemy");
    strike(5000);
    const std::string end = news();
    EXPECT_TRUE(end.ends_with("YOUR MECH IS DESTROYED")) << end;
    strike(40);
    EXPECT_EQ(news(), end);
    // The repair ends this hold on the news, so the next strike is told again.
    game.You.Repair();
    strike(40);
    EXPECT_EQ(news(), "Cannon hit the enemy");
    strike(5000);
    game.Stage.Briefing.Open(BriefingMode::Debrief, game.Stage.Sortie, game.Stage.Seat, "");
    EXPECT_EQ(news(), "") << "that has more to tell";
}

TEST(GameStage, WhatAFightBringsAllTheTimeCoversNoNews) {
    PlayedStage game({});
    const auto hear = [&](void (*say)(Feedback&)) {
        Feedback feedback;
        say(feedback);
        game.Stage.PassOn(feedback);
        return game.Stage.Seat.Overlay.News();
    };
    // A mention shows only where nothing weightier stands: it gives way to the status and can't
    // replace it until the news is forgotten.
    const auto mention = [](Feedback& out) { out.Mention("The enemy hit Wingman 1"); };
    EXPECT_EQ(hear(mention), "The enemy hit Wingman 1");
    EXPECT_EQ(hear([](Feedback& out) { out.ShowStatus("ENEMY DESTROYED"); }), "ENEMY DESTROYED");
    EXPECT_EQ(hear(mention), "ENEMY DESTROYED");
    game.Stage.Seat.Overlay.ForgetNews();
    EXPECT_EQ(hear(mention), "The enemy hit Wingman 1");
}

TEST(GameStage, OnlyWhatThePlayerIsToldReachesHisFirstGame) {
    PlayedStage game({});
    game.Stage.Lobby.ReturnToMenu();
    game.Stage.ShowStatus("New graphics card");
    // The status was shown before both resets and still has to be there when the first game
    // starts.
    for (const int enemies : {3, 0}) game.Stage.Reset(enemies); // the demo's, and the scene behind the menu
    game.Stage.Lobby.Finish();
    game.Stage.Start();
    EXPECT_EQ(game.Stage.Seat.Overlay.News(), "New graphics card");
}

TEST(GameStage, AFilmOfTwoSidesHasBothInThePicture) {
    GameOptions options = Scripted();
    options.CaptureVideoPath = "clip.mp4";
    options.GameClip = options.Enemy = true;
    options.EnemyCount = 2;
    options.ThirdFaction = "authority";
    PlayedStage game(options);
    game.Stage.TakeOpeningPose();
    const MechState& you = game.You.Mech.Controller.State();
    // The way he will face once the turn that is still left has been made.
    const float heading = you.TorsoHeading + game.You.Controls.AimYawLeft;
    std::vector<float> sides;
    for (EnemyMech* enemy : game.Stage.Sortie.Enemies.Mechs()) {
        const DirectX::XMFLOAT3& at = enemy->Controller.State().Position;
        const GroundVector right = RightOf(heading);
        // The dot product with the right-hand direction gives how far the enemy stands to the
        // side, negative on the left. Places of -30 and 30 add up to 0.
        sides.push_back((at.x - you.Position.x) * right.X + (at.z - you.Position.z) * right.Z);
    }
    ASSERT_EQ(sides.size(), 2u);
    EXPECT_NEAR(sides[0] + sides[1], 0, 1) << "as far to the left as to the right";
    // Two mechs straight ahead would also add up to 0, so the distance is checked as well.
    EXPECT_GT(std::abs(sides[0]), 10);
    EXPECT_GE(game.View.Chase.ZoomLevel, 1);
}
