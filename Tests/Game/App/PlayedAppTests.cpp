/*
 * Plays whole games through PlayedApp and checks what reaches the picture, the sound, the mech and
 * the saved files. Each test hands over a script that clicks widgets, presses keys and runs the
 * frames itself, so effects that take time are read after a number of frames or through WaitFor.
 * References into the stage show the current state, while copies keep an earlier one to compare
 * with. The first test starts the program twice, and the second start has to find the choices of
 * the first. Helpers before the tests hold steps that scripts share, such as launching a mission
 * or leaving by the pause menu.
 */
#include "PlayedApp.h"

#include "Controls/CameraOverrides.h"
#include "Hud/HudStyle.h"
#include "Missions/CourseRecords.h"
#include "Screens/WarningLamps.h"

#include "Platform/Direct3D12/SoftwareDevice.h"

#include <fmt/format.h>

namespace {

// The matrix keeps its translation in the fourth row, so these three are x, y and z.
DirectX::XMFLOAT3 PlaceOf(const GreyboxPart& part) {
    return {part.World(3, 0), part.World(3, 1), part.World(3, 2)};
}

// Function keys have consecutive codes: F1 + 9 is F10, and F1 + 5 is F6.
constexpr int kResume = Platform::VK_F1 + 9, kOtherControls = Platform::VK_F1 + 5;

/// Whether a key lets the mech brace. It stands again afterwards.
bool Braces(PlayedApp& game, int key) {
    // Both stances count, since two frames may not be enough to finish the movement.
    const auto isBraced = [&] {
        const MechStance stance = game.Stage().Sortie.You.Mech.Controller.State().Stance;
        return stance == MechStance::Bracing || stance == MechStance::Braced;
    };
    game.Press(key, 2);
    // A key that does nothing isn't pressed again. For one that works the second press is needed,
    // as the same key also ends the stance.
    if (!isBraced()) return false;
    game.Press(key, 2);
    EXPECT_FALSE(isBraced());
    return true;
}

/// Moves rows of the options one step each.
void MoveOptions(PlayedApp& game, OptionsTab tab, std::initializer_list<const char*> rows,
                 int key = Platform::VK_RIGHT) {
    // The tabs are named by the number of their enum value, so a change of the enum's order moves
    // these names with it.
    game.Click(fmt::format("tab.{}", static_cast<int>(tab)));
    for (const char* row : rows) {
        // The key acts on the row that has the focus. A row that is listed twice moves two steps,
        // and VK_LEFT moves back.
        game.Menus().Options.GetScreen().SetFocus(row);
        game.Press(key);
    }
}

/// What the player of the next test has chosen.
void ExpectChoices(PlayedApp& game) {
    // Called in both starts of the program: first for what was just chosen, then for the same
    // choices as they come back from the saved files. It begins in the main menu and ends in play,
    // seen from behind.
    game.Click("provingGround");
    ASSERT_TRUE(game.Stage().IsPlaying());
    const PlayerMech& mech = game.Stage().Sortie.You.Mech;
    EXPECT_EQ(mech.Class().Name, "Light");
    EXPECT_EQ(mech.Weapons.Mounts.front().Group, 2);
    // The paint is dereferenced below, so without one the helper ends here.
    ASSERT_TRUE(mech.Paint);
    EXPECT_EQ(game.Menus().Hangar.PaintColour("tide")->x, mech.Paint->x);
    // Looks in the last frame for a part that the camera sees and whose colour equals the paint
    // exactly.
    const auto seesPaint = [&] {
        return std::ranges::any_of(game.Seen.Items, [&](const auto& part) {
            return part.VisibleToCamera && part.Color.x == mech.Paint->x && part.Color.y == mech.Paint->y &&
                   part.Color.z == mech.Paint->z;
        });
    };
    EXPECT_TRUE(seesPaint());
    game.Frames(2);
    EXPECT_EQ(game.Stage().Seat.View.Chase.Idle.IdleTime, 0) << "no look around who stands";
    game.Press('V');
    EXPECT_FALSE(seesPaint()) << "from within";
    game.Press('V');
    // N was bound to Brace in place of Shift, so the new key has to work and the old one must not.
    EXPECT_TRUE(Braces(game, 'N'));
    EXPECT_FALSE(Braces(game, Platform::VK_SHIFT));

    EXPECT_EQ(game.Settings().Graphics.Preset, Engine::GraphicsPreset::Minimum);
    const PlayerView& view = game.Stage().Seat.View;
    // Each override points to a member of the tuning. The script moved these rows one step to the
    // right, so each value has to lie above that of the profile.
    for (const CameraOverride& each : kCameraOverrides)
        EXPECT_GT(view.Chase.Tuning.*each.Target, view.GetProfileTuning().*each.Target) << each.Key;
    EXPECT_TRUE(Engine::Audio::Get().System->Spatial().Headphones);
    EXPECT_EQ(game.Stage().Sortie.Enemies.Tuning.Difficulty, 2);
    EXPECT_FLOAT_EQ(game.Pads().StickDeadZone, 0.16f);
    EXPECT_FLOAT_EQ(GetHudStyle().Scale, 1.05f);
    EXPECT_FLOAT_EQ(GetHudStyle().Opacity, 0.95f);
    EXPECT_TRUE(GetHudStyle().FlashReduction);
    EXPECT_TRUE(GetHudStyle().DamageNumbers && !GetHudStyle().HitMarkers);
    EXPECT_GT(game.Ui().UserScale, 1);
    EXPECT_EQ(game.Ui().GetTheme().GetPalette(), "colorblind");
}

/// Who has something unfinished is asked first.
void LeaveByPauseMenu(PlayedApp& game, bool unfinished = false) {
    // Tries both ways back into the game, F10 and Escape, before it leaves. Each has to close the
    // menu and capture the mouse again.
    EXPECT_TRUE(game.IsMouseCaptured());
    for (const int key : {kResume, int{Platform::VK_ESCAPE}}) {
        game.Press(Platform::VK_ESCAPE);
        EXPECT_TRUE(game.Menus().IsOpen());
        EXPECT_FALSE(game.IsMouseCaptured());
        game.Press(key);
        EXPECT_FALSE(game.Menus().IsOpen());
        EXPECT_TRUE(game.IsMouseCaptured());
    }
    game.Press(Platform::VK_ESCAPE);
    game.Click("options");
    // Closes the options only: the pause menu below them still has to offer mainMenu.
    game.Press(Platform::VK_ESCAPE);
    game.Click("mainMenu");
    // With an unfinished mission the click only brings the question, so the game is still on here.
    // The right arrow and Return then confirm it.
    EXPECT_EQ(game.Stage().IsPlaying(), unfinished);
    if (unfinished)
        for (const int key : {Platform::VK_RIGHT, Platform::VK_RETURN}) game.Press(key);
    EXPECT_FALSE(game.Stage().IsPlaying());
}

/// From the map on which the mission is planned.
void Launch(PlayedApp& game) {
    // A failed ASSERT ends only this helper, not the script that called it. Return is pressed one
    // frame after the map has opened, and the mission has begun once its state is scoring.
    ASSERT_TRUE(game.WaitFor([&] { return game.Stage().Briefing.IsOpen(); }));
    game.Frames(1);
    game.Press(Platform::VK_RETURN);
    ASSERT_TRUE(game.WaitFor([&] { return game.Stage().Sortie.Mission.State.IsScoring(); }));
}

} // namespace

TEST(PlayedGame, WhatThePlayerChoosesIsInPlayAndThereAtTheNextStart) {
    // Files from an earlier run could otherwise pass for the choices made here.
    std::filesystem::remove_all(Engine::GetSavedFolder());
    // This list belongs to the software device and outlives both games, so the added card is taken
    // out again at the end.
    std::vector<SoftwareDevice::Adapter>& cards = SoftwareDevice::GetSettings().Adapters;
    cards.push_back({.Name = "Other card", .DeviceId = 13});
    PlayedApp::Play({}, [](PlayedApp& game) {
        game.Click("hangar");
        game.Click("mech.0");
        game.Click("tab.3");
        game.Click("paint.tide");
        game.Click("tab.1");
        game.Menus().Hangar.GetScreen().SetFocus("group.0");
        game.Press(Platform::VK_RIGHT);
        game.Press(Platform::VK_ESCAPE);
        game.Frames(1);
        EXPECT_EQ(game.Focus(), "hangar");
        game.PointAt("provingGround");
        EXPECT_NE(game.TextOf("hint").find("with the Light"), std::string::npos);

        game.Click("options");
        // Two steps lead to another profile, where Map gets the key M, and two steps back to
        // Classic, where the other keys are changed. The M is looked for in the second start,
        // under the controls of the mission.
        MoveOptions(game, TabControls, {"opt.controlProfile", "opt.controlProfile"});
        game.Click("tab.3");
        game.Click("bind.Map.k.0");
        game.Press('M');
        MoveOptions(game, TabControls, {"opt.controlProfile", "opt.controlProfile"}, Platform::VK_LEFT);
        game.Click("tab.3");
        EXPECT_EQ(game.Stage().Sortie.You.Controls.Profiles.CurrentProfile()->Id, "Classic");
        game.Click("bind.Brace.k.0");
        game.Press('N');
        game.Click("bind.Brace.k.0");
        EXPECT_TRUE(game.Input().IsCapturing());
        // One frame of seven seconds lets the wait for a key run out. That Brace is still on N
        // afterwards is checked in ExpectChoices.
        game.Wait(7);
        EXPECT_FALSE(game.Input().IsCapturing()) << "who presses nothing keeps his key";
        const Engine::InputAction &drive = *game.Input().FindAction("Drive"),
                                  &crouch = *game.Input().FindAction("Crouch"), &aim = *game.Input().FindAction("Aim");
        game.Click("bind.Drive.k.0");
        game.Press('T');
        // Only the code of the key changes. Part has to stay that of the default binding, else T
        // would move the mech another way.
        EXPECT_EQ(drive.Bindings[0].Code, 'T');
        EXPECT_EQ(drive.Bindings[0].Part, drive.DefaultBindings[0].Part) << "it still drives ahead";
        game.Menus().Options.GetScreen().SetFocus("bind.Crouch.p.1");
        game.Press(Platform::VK_DELETE);
        // The next line reads the first element, so the size is asserted and not only expected.
        ASSERT_EQ(crouch.Bindings.size(), 1u);
        EXPECT_EQ(crouch.Bindings[0], crouch.DefaultBindings[0]);
        game.Click("reset.Crouch");
        EXPECT_EQ(crouch.Bindings, crouch.DefaultBindings);
        EXPECT_EQ(game.Focus(), "bind.Crouch.p.1") << "still in this row";
        game.Menus().Options.GetScreen().SetFocus("bind.Aim.p.1");
        game.Press(Platform::VK_DELETE);
        EXPECT_EQ(aim.Bindings.size(), 1u);
        Engine::FakePad& pad = game.TakePad();
        // Starts listening for a new binding. The stick is pushed fully for two frames and centred
        // again, and what was heard has to equal the deleted default in full.
        game.Click("add.Aim.p");
        pad.Axes[Engine::PadRightStickX] = 1;
        game.Frames(2);
        pad.Axes = {};
        game.Frames(2);
        EXPECT_EQ(aim.Bindings, aim.DefaultBindings) << "as fast as it was, and the same way up";
        MoveOptions(game, TabGraphics, {"opt.preset"});
        MoveOptions(game, TabDisplay, {"opt.gpu", "opt.gpu"}); // the first row is automatic
        EXPECT_NE(game.Card(), "Other card") << "it takes another start";
        game.Click("opt.benchmark");
        EXPECT_TRUE(game.Measures());
        game.Press(Platform::VK_ESCAPE);
        // Escape only asks the benchmark to end, so the script waits before it clicks in the menu
        // again.
        ASSERT_TRUE(game.WaitFor([&] { return !game.Measures(); }));
        game.Click("options");
        MoveOptions(game, TabGame, {"opt.skipIntros"});
        MoveOptions(game, TabCamera,
                    {"opt.chaseFov", "opt.chaseDistance", "opt.chaseHeight", "opt.cockpitFov", "opt.headForward",
                     "opt.headUp", "opt.lookCone", "opt.lookYaw", "opt.lookUp", "opt.lookDown", "opt.padDeadZone"});
        MoveOptions(game, TabCamera, {"opt.idleOrbit"}, Platform::VK_LEFT);
        MoveOptions(game, TabGameplay, {"opt.difficulty"});
        MoveOptions(game, TabHud, {"opt.hudScale", "opt.palette"});
        MoveOptions(game, TabHud, {"opt.hudOpacity", "opt.hitMarkers"}, Platform::VK_LEFT);
        MoveOptions(game, TabAccessibility, {"opt.flashReduction", "opt.textSize"});
        MoveOptions(game, TabAudio, {"opt.spatial"}, Platform::VK_LEFT);
        game.Press(Platform::VK_ESCAPE);
        game.Frames(1);
        EXPECT_EQ(game.Focus(), "options");
        ExpectChoices(game);
        LeaveByPauseMenu(game);

        game.Settings().Options.Gameplay.MissionStart = 2; // at once
        MissionPlan crowded;                               // more marks than 16 bits can count the corners of
        crowded.EnsureTeam(0).Points.resize(1000);
        SaveMissionPlan(crowded, MissionPlanPath("ProvingGround"));
        game.Click("campaign");
        game.Click("launch");
        Launch(game);
        // Marks the lead enemy as destroyed instead of fighting him, and the mission then has to
        // be won by its own rules.
        game.Stage().Sortie.Enemies.Lead().Health.Destroyed = true;
        ASSERT_TRUE(game.WaitFor([&] { return game.Stage().Briefing.IsOpen(); }));
        EXPECT_TRUE(game.Hears("MissionWon") && !game.Hears("MissionLost"));
        game.Frames(1);
        EXPECT_FALSE(game.Stage().Sortie.You.Mech.Sounds.Reactor.Hum.Playing) << "the game stands still";
        game.Press(Platform::VK_RETURN);
        EXPECT_FALSE(game.Stage().IsPlaying() || game.IsMouseCaptured()) << "the menu has the pointer";

        // As after a start with other graphics for once: his own are kept.
        game.Presets().Saved = {game.Settings().Graphics, game.Settings().Render};
        // This comes after his own graphics were put into Saved, so High must not reach the file:
        // the next start expects Minimum.
        game.Settings().Graphics.Preset = Engine::GraphicsPreset::High;
    });
    // Written between the two games, when neither is running. The second one has to read the 1234
    // points and show them as 1,234.
    CourseRecords records;
    records.Record("challenge", 300, 1234, 2, true);
    records.Save(CourseRecordsPath());
    // The audio object outlives the first game. With its mode left over, headphones in the second
    // game would prove nothing about the saved option.
    Engine::Audio::Get().Mode = {}; // all that a new process knows
    // With Boot set, Play doesn't choose the menu as the first stage, so the game begins with its
    // titles. As the intros are to be skipped, that has to be the title screen.
    PlayedApp::Play({.Boot = true}, [](PlayedApp& game) {
        EXPECT_EQ(game.Stage().Lobby.Boot.Stage, BootStage::Title) << "without the cards";
        game.Press(Platform::VK_RETURN);
        game.PointAt("challengeCourse");
        EXPECT_NE(game.TextOf("hint").find("1,234 pts"), std::string::npos) << game.TextOf("hint");
        // The card was chosen in the first start, which still ran on the old one.
        EXPECT_EQ(game.Card(), "Other card");
        ExpectChoices(game);
        EXPECT_TRUE(game.Stage().Seat.Overlay.News().starts_with("New graphics card"));
        game.Press(Platform::VK_ESCAPE);
        game.Click("report");
        EXPECT_TRUE(game.Reports());
        game.Press(Platform::VK_ESCAPE);
        EXPECT_FALSE(game.Reports());

        // In play they count at once.
        const Player& you = game.Stage().Sortie.You;
        game.Click("options");
        // One step to the right of Classic. The same row goes one step back below, before the game
        // is resumed.
        MoveOptions(game, TabControls, {"opt.controlProfile"});
        EXPECT_EQ(you.Controls.Profiles.CurrentProfile()->Id, "KF-Faithful");
        MoveOptions(game, TabGameplay, {"opt.autoReload"}, Platform::VK_LEFT);
        // The option is obeyed only because these controls have a key for reloading.
        EXPECT_FALSE(you.Mech.Weapons.AutoReload) << "there is a key for it";
        MoveOptions(game, TabAi, {"opt.aiTier", "opt.aiTier"});
        // It was 2 when ExpectChoices looked, and now the change has to arrive without a new game.
        EXPECT_EQ(game.Stage().Sortie.Enemies.Tuning.Difficulty, 0);
        MoveOptions(game, TabHud, {"opt.damageNumbers"}, Platform::VK_LEFT);
        EXPECT_FALSE(GetHudStyle().DamageNumbers);
        MoveOptions(game, TabDisplay, {"opt.overlay"});
        EXPECT_GT(game.Ui().RightInset, 0) << "the menu makes room for it";
        MoveOptions(game, TabDisplay, {"opt.overlay"}, Platform::VK_LEFT);
        MoveOptions(game, TabControls, {"opt.controlProfile"}, Platform::VK_LEFT);
        game.Press(Platform::VK_ESCAPE);
        game.Press(kResume);
        game.Menus().OpenHangar(1);
        game.Frames(2);
        game.Menus().Hangar.GetScreen().SetFocus("group.0");
        game.Press(Platform::VK_RIGHT);
        game.Press(Platform::VK_ESCAPE);
        // The first start had moved this mount to group 2, and one more press makes it 3.
        EXPECT_EQ(game.Stage().Sortie.You.Mech.Weapons.Mounts.front().Group, 3);
        LeaveByPauseMenu(game);
        game.Click("hangar");
        // Counts the mission that was won in the first start.
        EXPECT_EQ(game.Settings().Hangar.MissionsCompleted, 1);
        game.Press(Platform::VK_ESCAPE);
        game.Click("continue");
        ASSERT_TRUE(game.Menus().Campaign.Running);
        // The saved progress leads on to the second mission.
        EXPECT_EQ(game.Menus().Campaign.Running->Number, 2);
        Launch(game);
        EXPECT_EQ(game.Input().BindingText("Map", false), "M");
        game.Press(kOtherControls);
        EXPECT_NE(game.Settings().ControlProfile, game.Stage().Sortie.You.Controls.Profiles.CurrentProfile()->Id)
            << "those are only for the mission";
        // This mission is still running, so the helper has to expect the question.
        LeaveByPauseMenu(game, true);
        EXPECT_FALSE(game.Stage().Sortie.Mission.State.IsActive());

        game.Click("challengeCourse");
        EXPECT_EQ(game.Stage().Sortie.Field.MapStem(), "ChallengeCourse");
        LeaveByPauseMenu(game);
        for (const char* button : {"campaign", "newCampaign", "confirm"}) game.Click(button);
        // Read into a new object straight from the file, so that nothing still held by the menus
        // can hide a failed save.
        CampaignProgress saved;
        saved.Load(CampaignProgressPath());
        EXPECT_FALSE(saved.IsStarted());
        // A folder in the place of the file makes saving fail. On the second pass remove takes the
        // empty folder away, so saving works again and the complaint has to be gone.
        for (const bool writable : {false, true}) {
            std::filesystem::remove(CampaignProgressPath());
            if (!writable) std::filesystem::create_directory(CampaignProgressPath());
            for (const char* button : {"newCampaign", "confirm"}) game.Click(button);
            EXPECT_EQ(game.TextOf("tagline").find("Couldn't save") == std::string::npos, writable);
        }
        game.Press(Platform::VK_ESCAPE);
        game.Click("quit");
        EXPECT_TRUE(game.WantsToEnd());
    });
    cards.pop_back();
}

TEST(PlayedGame, ALostMissionIsThreeKeysFromItsNextTry) {
    std::filesystem::remove_all(Engine::GetSavedFolder());
    PlayedApp::Play({}, [](PlayedApp& game) {
        Sortie& sortie = game.Stage().Sortie;
        const MissionState& mission = sortie.Mission.State;
        const PlayerView& view = game.Stage().Seat.View;
        const ControlProfileList& profiles = sortie.You.Controls.Profiles;
        game.Settings().Options.Gameplay.MissionStart = 2; // at once
        // Loses the mission by marking the mech as destroyed, waits for the debriefing and starts
        // the next try with F7. The mech has to be whole again, and the next Launch finds the map
        // open.
        const auto lose = [&] {
            sortie.You.Mech.Health.Destroyed = true;
            ASSERT_TRUE(game.WaitFor([&] { return mission.State == MissionPhase::Debrief; }));
            game.Frames(2);
            EXPECT_TRUE(game.Hears("MissionLost"));
            game.Press(Platform::VK_F1 + 6);
            EXPECT_FALSE(sortie.You.Mech.Health.IsDestroyed());
        };
        game.Click("campaign");
        game.Click("launch");
        ASSERT_TRUE(game.WaitFor([&] { return game.Stage().Briefing.IsOpen(); }));
        game.Press(Platform::VK_ESCAPE);
        game.Press(kResume);
        EXPECT_FALSE(game.IsMouseCaptured()) << "it points at the map";
        // The second round begins with the retry from lose, so all that holds for the first try
        // has to hold again: controls, camera and mouse.
        for (int attempt = 0; attempt < 2; ++attempt) {
            Launch(game);
            ASSERT_TRUE(game.Menus().Campaign.Running);
            EXPECT_NE(game.Stage().Seat.Overlay.News().find("Controls: "), std::string::npos) << "not the player's own";
            EXPECT_EQ(view.GetProfileTuning().Distance, profiles.CurrentProfile()->Camera.Distance);
            game.Press('V');
            // Thirty frames of 1/30 second give the mech one second to come to rest.
            game.Frames(30); // a mech that stands
            const float heading = sortie.You.Mech.Controller.State().TorsoHeading;
            game.MoveMouse(50, 0, 4);
            EXPECT_GT(sortie.You.Mech.Controller.State().TorsoHeading, heading + 2)
                << "without a click, from behind as from the cockpit";
            lose();
        }
        Launch(game);
        // The names of begun actions pile up over the frames, so the earlier ones are cleared
        // first.
        game.HandWork.clear();
        game.Press('T');
        game.Frames(15);
        EXPECT_EQ(game.HandWork, "CycleSensors");
        // A reference to the squad's own value, so both checks below see the order as it then
        // stands.
        const std::optional<SquadCommand>& order = sortie.Wingmen.Squad.LastCommand;
        game.PressAcrossWindows(Platform::VK_MENU);
        EXPECT_FALSE(order) << "Alt+Tab is none";
        game.Press(Platform::VK_MENU);
        EXPECT_TRUE(order);
        EXPECT_EQ(game.Settings().ControlProfile, "") << "a mission's are no choice";
        game.Press(Platform::VK_ESCAPE);
        game.Click("options");
        // The mission brought its own controls without touching the setting. A step made by the
        // player himself does change it, and the step back leaves it on Classic.
        MoveOptions(game, TabControls, {"opt.controlProfile"}, Platform::VK_LEFT);
        EXPECT_EQ(game.Settings().ControlProfile, profiles.CurrentProfile()->Id) << "unless he takes them himself";
        MoveOptions(game, TabControls, {"opt.controlProfile"});
        EXPECT_EQ(game.Settings().ControlProfile, "Classic") << "for afterwards";
        // The first Escape closes the options, the second the pause menu.
        for (int menu = 0; menu < 2; ++menu) game.Press(Platform::VK_ESCAPE);
        EXPECT_TRUE(view.InCockpit());
        // Leaves a message and a hit mark behind, so that the next game can show that it begins
        // without them.
        game.Stage().ShowStatus("Hit");
        sortie.You.Hits.Add(MechFacing::Front, 0);
        LeaveByPauseMenu(game, true);
        game.Click("campaign");
        game.Click("launch");
        ASSERT_TRUE(game.WaitFor([&] { return game.Stage().Briefing.IsOpen(); }));
        // Leaves while the map is still open, which must not follow him into the proving ground.
        game.Press(Platform::VK_ESCAPE);
        game.Click("mainMenu");
        game.Click("provingGround");
        EXPECT_FALSE(game.Stage().Briefing.IsOpen()) << "that was another game";
        EXPECT_TRUE(game.Stage().Seat.Overlay.News().empty() && sortie.You.Hits.Incoming.empty());
        EXPECT_TRUE(view.InCockpit()) << "as he left it, whatever the title showed";

        // Here nobody tells him how it ended.
        const PlayOverlay& overlay = game.Stage().Seat.Overlay;
        Feedback feedback;
        const Hit where{.TargetId = kPlayerId, .Section = MechSection::CenterTorso};
        // Enough damage to destroy him, outside a mission, so no debriefing takes the message
        // away. F8 covers it with a message of its own, and within three seconds it has to be
        // back. Only the repair with F7 removes it.
        sortie.Field.Strike({.Where = where, .Damage = 5000, .Attacker = kFirstEnemyId}, feedback);
        game.Stage().PassOn(feedback);
        const std::string end = overlay.News();
        game.Press(Platform::VK_F1 + 7);
        EXPECT_EQ(overlay.News(), "Static dummies: front") << "his keys still answer";
        EXPECT_TRUE(game.WaitFor([&] { return overlay.News() == end; }, 3));
        game.Press(Platform::VK_F1 + 6);
        EXPECT_EQ(overlay.News(), "Dummies reset, your mech repaired");

        // The revision has to change with the controls, since shown texts contain the names of
        // keys.
        const int texts = game.Ui().GetContext().TextRevision;
        game.Press(kOtherControls);
        EXPECT_NE(game.Ui().GetContext().TextRevision, texts) << "they name other keys";
        // Outside a mission the same key does change the setting, unlike in the campaign.
        EXPECT_EQ(game.Settings().ControlProfile, profiles.CurrentProfile()->Id) << "for the next start, too";
        Launch(game); // these come with a mission on every map
        lose();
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
        /// How far away most rain falls.
        const auto rainFrom = [&](const DirectX::XMFLOAT3& place) {
            std::vector<float> distances;
            for (const auto& drop : game.Seen.Particles) distances.push_back(GroundDistance(place, drop.Position));
            const auto middle = distances.begin() + static_cast<std::ptrdiff_t>(distances.size() / 2);
            // Puts only the middle distance in its place, without sorting the rest. Half of the
            // drops are at least as near, and a few far ones don't matter.
            std::ranges::nth_element(distances, middle);
            // Without rain there is no middle to read. 1000 then fails the comparisons with 12.
            return middle == distances.end() ? 1000 : *middle;
        };
        EXPECT_LT(rainFrom(game.Stage().Lobby.Camera.Position), 12);
        Engine::SoundSystem& sound = *Engine::Audio::Get().System;
        // Kept to see later that this music has stopped.
        const Engine::SoundHandle music = sound.PlayMusic("TitleMusic", 1); // the one that plays
        game.Click("provingGround");
        PilotSeat& seat = game.Stage().Seat;
        const ChaseCamera& view = seat.View.Chase;
        const MechState& mech = game.Stage().Sortie.You.Mech.Controller.State();
        EXPECT_TRUE(game.Seen.CameraFeeds.empty());
        EXPECT_GT(game.Seen.AtmosphereA, 0) << "the ground is wet";
        const float exposure = game.Post().ExposureCompensation;
        game.Press('V');
        ASSERT_TRUE(seat.View.InCockpit());
        // The eye has just jumped from behind the mech into the cabin. That jump must not count as
        // a movement of the listener.
        EXPECT_LT(Engine::Length(sound.Spatial().Listener.Velocity), 2) << "it would bend the pitch of every sound";
        game.Frames(1);
        EXPECT_LT(game.Post().ExposureCompensation, exposure - 0.3f) << "the lit cabin is no reason to open the eyes";
        /// Presses a key. Gives the work that the pilot's hands and feet begin.
        const auto work = [&](int key) {
            // An empty result means that the key moved neither hand nor foot, as with U below.
            game.HandWork.clear();
            game.Press(key);
            game.Frames(15);
            return game.HandWork;
        };

        game.Frames(10);
        ASSERT_EQ(game.Seen.CameraFeeds.size(), 2u);
        // References, so the comparisons below use the places of the last frame that was run.
        const DirectX::XMFLOAT3 &eye = seat.View.Camera.Position,
                                &ear = Engine::Audio::Get().System->Spatial().Listener.Position;
        EXPECT_LT(rainFrom(eye), 12);
        EXPECT_LT(GroundDistance(eye, ear), 0.01f);
        EXPECT_EQ(eye.y, ear.y);
        EXPECT_GT(sound.Spatial().Listener.Up.y, 0) << "else left is right";
        for (const Engine::CameraFeedView& feed : game.Seen.CameraFeeds) {
            ASSERT_TRUE(feed.Lens && !feed.Lens->Drops.empty()) << "it rains on every lens";
            EXPECT_TRUE(feed.Lens->EffectSwitchB) << "they see only green";
            // The third column of the view matrix holds the direction of sight, of which x and z
            // are taken here. More than 0.9 along the right-hand direction means within about 26
            // degrees of straight sideways, and the sign is turned for the first feed.
            const GroundVector way{feed.View(0, 2), feed.View(2, 2)};
            const float right = way.Dot(RightOf(mech.TorsoHeading));
            EXPECT_GT(&feed == &game.Seen.CameraFeeds.front() ? -right : right, 0.9f) << "the left one comes first";
            EXPECT_GT(feed.Rate, 5);
        }
        ASSERT_TRUE(game.Seen.Lens && !game.Seen.Lens->Drops.empty());
        EXPECT_GT(game.Seen.Lens->GlassDistance, 0) << "the cabin is dry";
        for (const Engine::ParticleDraw& drop : game.Seen.Particles)
            ASSERT_GT(Engine::Length(drop.Position - game.Seen.CameraPosition), 1.3f) << "no rain in the cabin";
        for (const GreyboxPart& part : game.Seen.Items) {
            const float distance = Engine::Length(PlaceOf(part) - game.Seen.CameraPosition);
            ASSERT_TRUE(!part.VisibleToCamera || distance >= 0.8f || part.Shelter == 1) << "nor sun";
        }
        for (const auto& [slot, name] : {std::pair{FeedSlot::Left, "LEFT FLANK"}, {FeedSlot::Right, "RIGHT FLANK"}}) {
            const FeedScreen& screen = seat.Feeds.Screens[static_cast<std::size_t>(slot)];
            EXPECT_TRUE(screen.Live);
            EXPECT_EQ(screen.Name, name);
        }
        EXPECT_TRUE(game.Draws(&seat.Cockpit));
        EXPECT_TRUE(game.Draws(&seat.Cockpit.Body));
        // The switch turns the side screens off without work for the hands. Their cameras then go
        // on at a rate of 2 at most, where it was above 5.
        EXPECT_EQ(work('U'), "");
        EXPECT_FALSE(seat.View.FeedsOnSideScreens);
        for (const Engine::CameraFeedView& feed : game.Seen.CameraFeeds) EXPECT_LE(feed.Rate, 2) << "nobody looks";
        game.Press('U');
        // Health 0 loses the left camera, and its feed disappears. With 1 left the other still has
        // a picture, but a disturbed one.
        seat.Cameras.Health.SetHealth("flank-left", 0);
        seat.Cameras.Health.SetHealth("flank-right", 1);
        game.Frames(2);
        EXPECT_TRUE(seat.Feeds.Screens[static_cast<std::size_t>(FeedSlot::Left)].Lost);
        ASSERT_EQ(game.Seen.CameraFeeds.size(), 1u) << "the lost one has nothing to show";
        EXPECT_GT(game.Seen.CameraFeeds.front().Lens->EffectA, 0.1f) << "the damaged one flickers";

        PlayerOptions& options = game.Settings().Options;
        options.Hud.Diegetic = false;
        options.Camera.LensEffects = 2; // none
        game.Frames(2);
        EXPECT_FALSE(seat.Displays.CarryHud(seat.View));
        EXPECT_TRUE(!game.Seen.Lens || game.Seen.Lens->Drops.empty());
        options = {};

        Engine::RenderOptions& render = game.Settings().Render;
        // A copy, put back at the end of the night, because render refers to the settings
        // themselves.
        const Engine::RenderOptions chosen = render;
        // The green part of the light serves as a measure of brightness.
        const float day = game.LightAtEye().y;
        render.TimeOfDay = 0;
        render.SunSize = 2;
        render.AnimateTime = true;
        game.Frames(2);
        EXPECT_EQ(game.Seen.SunSizeDegrees, 2);
        EXPECT_EQ(game.Seen.NightFactor, 1);
        EXPECT_LT(game.LightAtEye().y, 0.5f * day) << "by night the cabin is darker";
        // Copied, since Seen is replaced with each frame.
        const DirectX::XMFLOAT3 moon = game.Seen.SunDirection;
        game.Frames(5);
        EXPECT_GT(Engine::Length(game.Seen.SunDirection - moon), 0);
        StartupState& reactor = game.Stage().Sortie.You.Mech.Heat.Startup;
        reactor.GoDark(true);
        game.Frames(2);
        EXPECT_GT(game.LightAtEye().x, 5 * game.LightAtEye().y) << "the emergency lamp is red, and all else is off";
        EXPECT_FALSE(seat.Feeds.Screens[static_cast<std::size_t>(FeedSlot::Right)].Bound);
        reactor.GoRunning();
        render = chosen;

        game.Press(Platform::VK_OEM_6);
        EXPECT_GE(view.SelectedCamera, 0);
        PlayerMech& own = game.Stage().Sortie.You.Mech;
        EXPECT_TRUE(own.Sounds.Reactor.Hum.Playing);
        game.Press(Platform::VK_ESCAPE);
        EXPECT_FALSE(own.Sounds.Reactor.Hum.Playing) << "menus are silent";
        game.Press(Platform::VK_ESCAPE);
        own.Heat.Heat = 50;
        for (const auto& [key, action] : {std::pair<int, const char*>{'K', "CleanLens"},
                                          {'H', "CoolantFlush"},
                                          {'O', "Override"},
                                          {Platform::VK_CONTROL, "Crouch"},
                                          {Platform::VK_SHIFT, "Brace"}})
            EXPECT_EQ(work(key), action);
        // Sets the split at once, yet the hands still have to reach for the knobs, so work must be
        // waiting for one of them.
        own.Power.SetNow({4, 1, 1});
        game.Frames(5);
        EXPECT_GT(seat.Cockpit.Hands.QueueLength(0) + seat.Cockpit.Hands.QueueLength(1), 0) << "at the three knobs";
        // Without free look the mouse turns the torso, while the head stays straight.
        const float head = view.Look.Yaw, torso = mech.TorsoHeading;
        game.MoveMouse(50, 0, 4);
        EXPECT_EQ(view.Look.Yaw, head);
        EXPECT_GT(mech.TorsoHeading, torso + 2);
        EXPECT_GT(seat.Cockpit.Controls.Stick[1].x, 0.1f);

        // The same with a gamepad.
        Engine::FakePad& pad = game.TakePad();
        CameraOptions& camera = game.Settings().Options.Camera;
        // Holds the stick for 8 frames, lets it go and gives the torso 15 more to come to rest.
        // The result is the change of heading and pitch against the copy made before.
        const auto aim = [&](float x, float y) {
            const MechState before = mech;
            pad.Axes[Engine::PadRightStickX] = x;
            pad.Axes[Engine::PadRightStickY] = y;
            game.Frames(8);
            pad.Axes = {};
            game.Frames(15);
            return std::pair(mech.TorsoHeading - before.TorsoHeading, mech.AimPitch - before.AimPitch);
        };
        game.ReleaseMouse(); // as another window does
        const float left = aim(-1, 0).first, up = aim(0, 0.5f).second;
        EXPECT_LT(left, -2);
        camera.PadSensitivity = 0.3f;
        camera.InvertPad = true;
        // With a sensitivity of 0.3 the turn has to stay well below the first one: if that was
        // -10, this one must be under 6.
        EXPECT_LT(aim(1, 0).first, -0.6f * left);
        // A negative product means that the two pitches went opposite ways, as they should once
        // the stick is inverted.
        EXPECT_LT(aim(0, 0.5f).second * up, 0);
        camera.PadSensitivity = 1;
        pad.Axes[Engine::PadLeftStickY] = 1;
        game.Frames(10);
        EXPECT_GT(mech.Throttle, 0);
        pad.Axes = {};
        for (const int freeLook : {2, 0}) { // off, and with this button
            camera.PadFreeLook = freeLook;
            // One frame with the button up makes the next one a new press. The last round leaves
            // the button down, which the layer check below needs.
            pad.Held = 0;
            game.Frames(1);
            pad.Held = 1 << Engine::PadView;
            game.Frames(15);
            EXPECT_EQ(view.Look.Held, freeLook == 0);
        }
        const PadLayer& layer = game.Stage().Sortie.You.Controls.Layer;
        EXPECT_TRUE(layer.Raised);
        game.Press(Platform::VK_ESCAPE);
        EXPECT_FALSE(layer.Raised) << "menus have their own buttons";
        pad.Held = 0;
        game.Press(Platform::VK_ESCAPE);
        game.Press('X');

        // The click that brings the mouse back doesn't fire.
        const int& loaded = own.Weapons.Mounts.front().Loaded;
        const int before = loaded;
        // With the mouse released, the first click may only capture it, so the count of loaded
        // rounds stays. The second click fires.
        game.ReleaseMouse();
        game.PressMouse(5);
        EXPECT_TRUE(game.IsMouseCaptured());
        EXPECT_EQ(loaded, before);
        game.PressMouse(5);
        EXPECT_LT(loaded, before);

        camera.FreeLook = 1; // while the key is held
        game.Press('L');
        EXPECT_FALSE(view.Look.Held);
        camera.FreeLook = 2; // by a tap
        // Fifteen frames are too long for a tap, so the head ends where it was although the mouse
        // moved.
        game.Press('L', 15, 50);
        EXPECT_EQ(view.Look.Yaw, head);
        camera.FreeLook = 0;
        // Here the short press leaves free look on: the mouse then turns the head, and the torso
        // stays within 0.1.
        game.Press('L');
        game.Frames(15); // until the torso has come to rest
        const float rest = mech.TorsoHeading;
        game.MoveMouse(50, 0, 4);
        EXPECT_GT(view.Look.Yaw, head + 10);
        EXPECT_NEAR(mech.TorsoHeading, rest, 0.1f);

        const CockpitControlState& hands = seat.Cockpit.Hands;
        const ControlDeflections& controls = seat.Cockpit.Controls;
        // Work that is still under way would mix with what the next messages start.
        EXPECT_TRUE(game.WaitFor([&] { return !hands.HandBusy(0) && !hands.HandBusy(1); }));
        const float shake = view.Shake.Trauma;
        game.Settings().CameraShake = 0; // who gets sick of it
        Feedback news;
        news.Shakes = 1;
        game.Stage().PassOn(news);
        EXPECT_EQ(view.Shake.Trauma, shake);
        game.Settings().CameraShake = 0.5f;
        news.Shakes = 0.2f;
        game.Stage().PassOn(news);
        // The setting scales the shake: 0.5 times 0.2 adds 0.1. No frame runs in between, so
        // nothing of it can fade before the comparison.
        EXPECT_FLOAT_EQ(view.Shake.Trauma, shake + 0.1f);
        game.Settings().CameraShake = 1;
        // One message with something for each receiver: camera, hands, reticle, radio and gamepad.
        // PassOn has to hand out all of it, and takes the jolts out so that they aren't felt
        // twice.
        news.Shakes = 1;
        news.Jolts = {1};
        news.Works = {"OrderRally"};
        news.Landed = {{.Damage = 5}};
        news.Radio = true;
        news.Rumbles = {{.Low = 1, .High = 0.5f, .Seconds = 1}};
        game.HandWork.clear();
        game.Stage().PassOn(news);
        EXPECT_TRUE(news.Jolts.empty()) << "it is told once";
        EXPECT_EQ(pad.RumbleLow, 1);
        EXPECT_NE(own.Sounds.EventSummary().find("RadioBlip"), std::string::npos);
        EXPECT_TRUE(game.Stage().Sortie.You.Hits.Reticle.Active);
        game.Frames(2);
        EXPECT_GT(view.Shake.Trauma, 0);
        EXPECT_GT(hands.Reach().Flinch, 0);
        game.Settings().CameraShake = 0;
        game.Frames(1);
        // The setting also stops a shake that has already begun.
        EXPECT_EQ(view.Shake.Intensity, 0);
        game.Settings().CameraShake = 1;
        game.Press('W', 15);
        EXPECT_GT(controls.Throttle, 0);
        // The order from the message reaches the hands only over the following frames, so it is
        // looked for after the key was held.
        EXPECT_NE(game.HandWork.find("OrderRally"), std::string::npos);
        game.Press('Z', 3);
        EXPECT_GT(*std::ranges::max_element(controls.Press[0]) + *std::ranges::max_element(controls.Press[1]), 0);
        own.Heat.Heat = 95;
        EXPECT_TRUE(game.WaitFor([&] { return controls.Lamps[static_cast<int>(WarningLamp::Overheat)] > 0; }, 2));
        EXPECT_TRUE(game.WaitFor([&] { return !hands.HandBusy(0) && !hands.HandBusy(1); }));
        EXPECT_NE(own.Sounds.EventSummary().find("Click"), std::string::npos);
        EXPECT_EQ(work('J'), "Hatch");
        // The hatch needs time to open, and the view changes only then.
        EXPECT_TRUE(game.WaitFor([&] { return seat.Cameras.IsHatchOpen(); }));
        game.Frames(2);
        EXPECT_EQ(view.SelectedCamera, -1) << "he looks with his own eyes";
        EXPECT_FALSE(game.Seen.Lens) << "and through no lens";
        EXPECT_GT(game.LightAtEye().y, 1) << "the day shines in";

        game.Press('V');
        // Emptied so that the change of map can be seen to load the gun again.
        own.Weapons.Mounts.front().Loaded = 0;
        /// Whether a key puts the view where it stays.
        const auto cuts = [&](int key) {
            // Compares the view right after the key with that of 15 frames later. A camera that
            // glides over from its old place would still have moved between them.
            game.Press(key);
            const Engine::Camera first = seat.View.Camera;
            game.Frames(15);
            const Engine::Camera& then = seat.View.Camera;
            return GroundDistance(first.Position, then.Position) < 0.1f && std::abs(first.Yaw - then.Yaw) < 0.001f;
        };
        EXPECT_FALSE(music.IsPlaying()) << "that was the title's";
        Battlefield& field = game.Stage().Sortie.Field;
        // Built first, otherwise its absence on the next map would prove nothing.
        field.BuildMechNavmesh();
        EXPECT_TRUE(cuts(Platform::VK_F1 + 8));
        EXPECT_EQ(field.MapStem(), "TestGround");
        EXPECT_FALSE(field.Navmesh.IsBuilt()) << "the ways of another map";
        EXPECT_EQ(sound.Spatial().Zones.back().Max.x, 2 * field.World.HalfExtent) << "and its echo";
        EXPECT_GT(own.Weapons.Mounts.front().Loaded, 0);
        // Only the address is kept, and another class has to bring another grip.
        const Grip* grip = controls.Grips[0];
        game.Press(Platform::VK_F1);
        game.Frames(2);
        EXPECT_NE(controls.Grips[0], grip) << "each class has its own";
        EXPECT_TRUE(cuts(Platform::VK_F1 + 2));

        // Hits cost him his cameras, too. Without them he picks no target.
        const std::vector<CockpitCamera>& lenses = seat.Cameras.Cockpit().Cameras;
        // Damage to the part of the mech that carries the lens has to reach the camera as well.
        own.Health.DamageStructure(lenses.front().Section, 1);
        game.Frames(1);
        EXPECT_LT(seat.Cameras.Health.Fraction(lenses.front().Id), 1);
        // With no camera left the lock has to go. F7 then repairs mech and cameras together.
        for (const CockpitCamera& lens : lenses) seat.Cameras.Health.SetHealth(lens.Id, 0);
        game.Frames(2);
        EXPECT_TRUE(own.IsCameraLost(lenses.front()));
        EXPECT_FALSE(own.Sight.Lock);
        game.Press(Platform::VK_F1 + 6);
        EXPECT_FALSE(own.IsCameraLost(lenses.front())) << "a repaired mech sees";
    });
}

TEST(PlayedGame, ThePointerChoosesNothingThatItOnlyPasses) {
    PlayedApp::Play({.UnlockAll = true}, [](PlayedApp& game) {
        game.Click("campaign");
        game.Click("mission.c1-lantern-hill");
        // Pointing at a mission shows its title without picking it. Once the pointer has moved on,
        // the picked one has to be back.
        game.PointAt("mission.c1-anchorage");
        EXPECT_EQ(game.TextOf("missionTitle"), "Three Scouts") << "who looks may read";
        game.PointAt("launch");
        EXPECT_EQ(game.TextOf("missionTitle"), "Lantern Hill");
        EXPECT_EQ(game.Menus().FrontEnd.Campaign.Picked->Id, "c1-lantern-hill");
        game.Click("back");

        game.Click("hangar");
        EXPECT_FALSE(game.Post().AutoExposure) << "paints look like their swatches";
        // Makes sure that the other class differs from the one on show: 1 if that is 0, else 0.
        const int shown = game.Menus().Hangar.Hall.ShownClass, other = shown == 0 ? 1 : 0;
        EXPECT_EQ(shown, game.Stage().Sortie.You.Mech.ClassIndex);
        // The pointer crosses this button on its way to the tab and must not change the mech in
        // the hall. Only the click below does.
        game.PointAt("mech." + std::to_string(other));
        game.PointAt("tab.1");
        EXPECT_EQ(game.Menus().Hangar.Hall.ShownClass, shown);
        game.Click("tab.0");
        game.Click("mech." + std::to_string(other));
        EXPECT_EQ(game.Menus().Hangar.Hall.ShownClass, other);
    });
}
