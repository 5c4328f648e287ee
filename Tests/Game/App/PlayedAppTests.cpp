#include "PlayedApp.h"

namespace {

/// Whether a key lets the mech brace. It stands again afterwards.
bool Braces(PlayedApp& game, int key) {
    const auto isBraced = [&] {
        const MechStance stance = game.Stage().Sortie.You.Mech.Controller.State().Stance;
        return stance == MechStance::Bracing || stance == MechStance::Braced;
    };
    game.Press(key, 2);
    if (!isBraced()) return false;
    game.Press(key, 2);
    EXPECT_FALSE(isBraced());
    return true;
}

/// What the player of the next test has chosen.
void ExpectChoices(PlayedApp& game) {
    game.Click("provingGround");
    ASSERT_TRUE(game.Stage().IsPlaying());
    const PlayerMech& mech = game.Stage().Sortie.You.Mech;
    EXPECT_TRUE(Braces(game, 'N'));
    EXPECT_FALSE(Braces(game, Platform::VK_SHIFT));
    ASSERT_TRUE(mech.Paint);
    EXPECT_EQ(game.Menus().Hangar.PaintColour("tide")->x, mech.Paint->x);
    EXPECT_EQ(mech.Weapons.Mounts.front().Group, 2);
}

void LeaveByPauseMenu(PlayedApp& game) {
    EXPECT_TRUE(game.IsMouseCaptured());
    game.Press(Platform::VK_ESCAPE);
    EXPECT_FALSE(game.IsMouseCaptured());
    game.Click("mainMenu");
    EXPECT_FALSE(game.Stage().IsPlaying());
}

} // namespace

TEST(PlayedGame, WhatThePlayerChoosesIsInPlayAndThereAtTheNextStart) {
    std::filesystem::remove_all(Engine::GetSavedFolder());
    PlayedApp::Play({}, [](PlayedApp& game) {
        game.Click("hangar");
        game.Click("tab.3");
        game.Click("paint.tide");
        game.Click("tab.1");
        game.Menus().Hangar.GetScreen().SetFocus("group.0");
        game.Press(Platform::VK_RIGHT);
        game.Press(Platform::VK_ESCAPE);

        game.Click("options");
        game.Click("tab.3");
        game.Click("bind.Brace.k.0");
        game.Press('N');
        game.Press(Platform::VK_ESCAPE);
        ExpectChoices(game);
        LeaveByPauseMenu(game);

        game.Settings().Options.Gameplay.MissionStart = 2; // at once
        game.Click("campaign");
        game.Click("launch");
        Sortie& round = game.Stage().Sortie;
        ASSERT_TRUE(game.WaitFor([&] { return game.Stage().Briefing.IsOpen(); }));
        game.Frames(1);
        game.Press(Platform::VK_RETURN);
        ASSERT_TRUE(game.WaitFor([&] { return round.Mission.AllowsFire(); }));
        round.Enemies.Lead.Health.Destroyed = true;
        ASSERT_TRUE(game.WaitFor([&] { return game.Stage().Briefing.IsOpen(); }));
        game.Press(Platform::VK_RETURN);
        EXPECT_FALSE(game.Stage().IsPlaying());
    });
    PlayedApp::Play({}, [](PlayedApp& game) {
        ExpectChoices(game);
        LeaveByPauseMenu(game);
        game.Click("continue");
        ASSERT_TRUE(game.Menus().Campaign.Running);
        EXPECT_EQ(game.Menus().Campaign.Running->Number, 2);
    });
}

TEST(PlayedGame, ThePilotWorksHisCockpit) {
    std::filesystem::remove_all(Engine::GetSavedFolder());
    GameOptions options;
    options.MechClass = "Cyclops";
    options.MechClassGiven = true;
    options.Weather = "rain";
    PlayedApp::Play(options, [](PlayedApp& game) {
        game.Settings().Render.LensQuality = 1;
        game.Click("provingGround");
        PilotSeat& seat = game.Stage().Seat;
        const ChaseCamera& view = seat.View.Chase;
        const MechState& mech = game.Stage().Sortie.You.Mech.Controller.State();
        EXPECT_TRUE(game.Seen.CameraFeeds.empty());
        game.Press('V');
        ASSERT_TRUE(seat.View.InCockpit());
        /// Presses a key. Gives the work that the pilot's hands begin.
        const auto work = [&](int key) {
            std::string actions;
            game.Press(key);
            for (int i = 0; i < 15; ++i) {
                for (const ControlEvent& event : seat.Cockpit.Hands.Events()) actions += event.Action;
                game.Frames(1);
            }
            return actions;
        };

        game.Frames(10);
        ASSERT_EQ(game.Seen.CameraFeeds.size(), 2u);
        for (const Engine::CameraFeedView& feed : game.Seen.CameraFeeds)
            EXPECT_TRUE(feed.Lens && feed.Lens->HasAny()) << "it rains on every lens";
        for (const auto& [slot, name] : {std::pair{FeedSlot::Left, "LEFT FLANK"}, {FeedSlot::Right, "RIGHT FLANK"}}) {
            const FeedScreen& screen = seat.Feeds.Screens[static_cast<std::size_t>(slot)];
            EXPECT_TRUE(screen.Live);
            EXPECT_EQ(screen.Name, name);
        }
        EXPECT_EQ(work('U'), "");
        EXPECT_FALSE(seat.View.FeedsOnSideScreens);

        game.Press(Platform::VK_OEM_6);
        EXPECT_GE(view.SelectedCamera, 0);
        EXPECT_EQ(work('K'), "CleanLens");
        const float head = view.Look.Yaw, torso = mech.TorsoHeading;
        game.MoveMouse(50, 0, 4);
        EXPECT_EQ(view.Look.Yaw, head);
        EXPECT_GT(mech.TorsoHeading, torso + 2);
        game.Press('L');
        game.Frames(15); // until the torso has come to rest
        const float rest = mech.TorsoHeading;
        game.MoveMouse(50, 0, 4);
        EXPECT_GT(view.Look.Yaw, head + 10);
        EXPECT_NEAR(mech.TorsoHeading, rest, 0.1f);

        EXPECT_EQ(work('J'), "Hatch");
        EXPECT_TRUE(game.WaitFor([&] { return seat.Cameras.IsHatchOpen(); }));
        game.Frames(2);
        EXPECT_EQ(view.SelectedCamera, -1) << "he looks with his own eyes";
    });
}
