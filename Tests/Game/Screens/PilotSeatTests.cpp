/*
 * Plays a scripted game step by step and checks what the pilot sees, hears and works in his
 * cockpit: cameras, lenses, hatch, sticks and HUD. The fixture steps its own cameras from inside
 * the game's Play, so both share one input and one place for messages. The free tests put a
 * PilotSeat or PlayerLenses beside a ScriptedGame and step it by hand, or use a HudStage, whose
 * draw list, texts and ImGui windows they read after playing or drawing. Damage, orders and
 * settings are mostly written straight into the state, and the next step or drawing must take them
 * up.
 */
#include "HudStage.h"

#include <gtest/gtest.h>
#include <imgui_internal.h>

#include <algorithm>
#include <functional>

namespace {

// The common start. Tests that need rain, a cockpit view or another mech change their copy before
// they build the game or stage, which takes the options in its constructor.
GameOptions Duel() {
    GameOptions options;
    options.MapName = "ProvingGround";
    options.ControlProfile = "KF-Modern";
    options.MissionStart = 2; // at once, with the sensors up
    return options;
}

/// The player on the proving ground, before its dummies, with the cameras of his cockpit.
struct PilotSeatTest : testing::Test {
    // Runs the game for at most the given time and returns whether isDone came true. The cameras
    // are stepped before isDone is asked, so a condition on them sees the current step. A test
    // that expects false therefore watches the whole span, not just its end.
    bool Play(float seconds, const std::function<bool()>& isDone) {
        return Game.Play(seconds, [&] {
            // Out is the game's own Said, so what the cameras report ends up in the Status that
            // Hear returns.
            const GameStep step{.Dt = Game.kStep, .Playing = true, .Input = Game.Input, .Out = Game.Said};
            Cameras.Step(step, You, View, Game.Round.Field);
            return isDone();
        });
    }
    bool IsLocked() const { return You.Targeting.Lock.HasTarget(); }
    /// What the next step tells the player, with an action's key pressed in it.
    std::string Hear(std::string_view key = {}) {
        Game.Hold(key);
        // A condition that is true at once ends the play after one step, so the key is down for
        // that step alone.
        Play(Game.kStep, [] { return true; });
        Game.Hold(key, false);
        return Game.Said.Status;
    }

    // Game has to stay first: members are initialised in this order, and You and Cameras are both
    // built from it.
    ScriptedGame Game{Duel()};
    Player& You = Game.Round.You;
    PlayerCameras Cameras{Game.Options};
    ChaseCamera View;
};

TEST_F(PilotSeatTest, LockFallsWithTheMainCameraAndRepairBringsBothBack) {
    // Without a lock to begin with, the fall of the lock below would prove nothing.
    ASSERT_TRUE(Play(5, [&] { return IsLocked(); }));
    // All the cameras go, so the test needn't know which one is the main one.
    for (const CockpitCamera& camera : Cameras.Cockpit().Cameras) Cameras.Health.SetHealth(camera.Id, 0);
    EXPECT_TRUE(Play(10, [&] { return !IsLocked(); }));
    EXPECT_FALSE(Play(2, [&] { return IsLocked(); })) << "a blind pilot locks nothing new";

    // This press falls in a plain Game.Step, which doesn't step the fixture's Cameras; they take
    // up the repair in the Play that follows.
    Game.Hold("ResetDummies");
    Game.Step();
    Game.Hold("ResetDummies", false);
    EXPECT_TRUE(Play(5, [&] { return IsLocked(); }));
}

TEST_F(PilotSeatTest, OnlyALivingPilotHearsOfHisCameras) {
    Hear();
    // The living pilot comes first. The ResetDummies at the end of his pass mends the cameras, so
    // the second pass can break them again.
    for (const bool dies : {false, true}) {
        for (const CockpitCamera& camera : Cameras.Cockpit().Cameras) Cameras.Health.SetHealth(camera.Id, 0);
        You.Mech.Health.Destroyed = dies;
        // A hint about the hatch may follow these words, so only the beginning is compared.
        EXPECT_EQ(Hear().starts_with("MAIN CAMERA LOST"), !dies);
        // The same key mends the cameras and revives the mech, but the good news goes only to a
        // pilot who was alive when he pressed it.
        EXPECT_EQ(Hear("ResetDummies") == "Main camera back", !dies);
        EXPECT_FALSE(You.Mech.Health.IsDestroyed());
    }
}

TEST_F(PilotSeatTest, WhoLooksOutIsNotToldToOpenTheHatch) {
    Hear();
    // One step is too short to open the hatch, so the wish to open it must be enough to keep the
    // hint out of the message.
    Cameras.ToggleHatch();
    for (const CockpitCamera& camera : Cameras.Cockpit().Cameras) Cameras.Health.SetHealth(camera.Id, 0);
    EXPECT_EQ(Hear(), "MAIN CAMERA LOST");
}

TEST_F(PilotSeatTest, NewMechForgetsTheOpenHatch) {
    Play(0.1f, [] { return false; });
    Cameras.ToggleHatch();
    ASSERT_TRUE(Play(10, [&] { return Cameras.IsHatchOpen(); }));
    You.Mech.PlaceAtSpawn(Game.Round.Field.World);
    // Asked after each step for three seconds: the hatch must be shut from the first step in the
    // new mech and not open again later.
    EXPECT_FALSE(Play(3, [&] { return Cameras.IsHatchOpen(); }));
    EXPECT_FALSE(Cameras.WantsHatchOpen());
}

TEST_F(PilotSeatTest, BlastOfATankDazzlesAndDirtiesItsCameras) {
    GroundUnit* tank = Game.Round.Units.Manager.Spawn({UnitKind::Tank, {0, 0, 300}, 0, "Tank", "greyline"});
    Hear();
    const DirectX::XMFLOAT3 eye = PilotEye(You.Mech.Controller.State());
    // The impact is written into the weapon by hand, and the game isn't stepped before the lenses
    // and cameras have read it.
    tank->Weapon.Impacts = {{.Point = eye, .BlastRadius = 6}};
    const GameStep step{.Dt = Game.kStep, .Playing = true, .Input = Game.Input, .Out = Game.Said};
    PlayerLenses lenses(Game.Options, Game.Settings);
    Engine::Camera camera;
    // Five metres behind the eye is still inside the blast radius of six.
    camera.Position = {eye.x, eye.y, eye.z - 5};
    lenses.Step(step, You, Game.Round.Field, camera, 256);
    EXPECT_FALSE(lenses.ViewLens()->Mud.empty());
    Cameras.Step(step, You, View, Game.Round.Field);
    EXPECT_EQ(Cameras.ViewCamera(View).Dazzle, 1);

    Game.Round.Units.Manager.Despawn("Tank");
    // Two seconds without the tank must bring the dazzle from 1 down to exactly 0.
    Play(2, [] { return false; });
    EXPECT_EQ(Cameras.ViewCamera(View).Dazzle, 0) << "a blast is over when its gun is gone";
}

TEST(PilotSeat, LeftHandDrivesWhateverGivesTheOrders) {
    ScriptedGame game(Duel());
    game.Step();
    PilotSeat seat(game.Options, game.Settings);
    const GameStep step{.Dt = game.kStep, .Playing = true, .Input = game.Input, .Out = game.Said};
    const float top = game.Round.You.Mech.Class().TopSpeed();
    // Each order stands beside the stick position it should give. The first steers by axes. The
    // second sets SpeedMode, so its full throttle is ignored and the requested speeds count as
    // shares of top speed: top / 2 gives 0.5 forward, -top / 4 gives -0.25 sideways. The empty
    // order brings the stick back to the centre.
    const std::pair<MechInput, DirectX::XMFLOAT2> orders[] = {
        {{.ThrottleAxis = 1, .TurnAxis = 0.5f}, {0.5f, 1}},
        {{.ThrottleAxis = 1, .SpeedMode = true, .RequestedSpeed = top / 2, .RequestedLateral = -top / 4},
         {-0.25f, 0.5f}},
        {{}, {0, 0}}};
    for (const auto& [drive, stick] : orders) {
        // The stick moves over several steps, and the seat is kept between orders, so each one
        // starts from where the last left it.
        for (int i = 0; i < 60; ++i) seat.Work(step, game.Round, drive);
        EXPECT_NEAR(seat.Cockpit.Controls.Stick[0].x, stick.x, 0.01f);
        EXPECT_NEAR(seat.Cockpit.Controls.Stick[0].y, stick.y, 0.01f);
    }
}

TEST(PilotSeat, DeadPilotSteersAndFiresNothing) {
    ScriptedGame game(Duel());
    game.Step();
    PilotSeat seat(game.Options, game.Settings);
    const GameStep step{.Dt = game.kStep, .Playing = true, .Input = game.Input, .Out = game.Said};
    game.Hold("FireGroup1");
    // Returns the left stick's forward push, the right stick's sideways push and the deepest press
    // of either hand. The orders and the held trigger are the same before and after death, so only
    // Destroyed can make the difference.
    const auto work = [&] {
        for (int i = 0; i < 60; ++i) seat.Work(step, game.Round, {.ThrottleAxis = 1, .AimYawDelta = 1});
        const ControlDeflections& controls = seat.Cockpit.Controls;
        float deepest = 0;
        for (const auto& hand : controls.Press) deepest = std::max(deepest, std::ranges::max(hand));
        return std::array{controls.Stick[0].y, controls.Stick[1].x, deepest};
    };
    for (const float deflection : work()) EXPECT_GT(deflection, 0.4f);
    game.Round.You.Mech.Health.Destroyed = true;
    for (const float deflection : work()) EXPECT_LT(deflection, 0.01f);
}

TEST(PilotSeat, ThrustersKickTheRightStick) {
    ScriptedGame game(Duel());
    game.Step();
    PilotSeat seat(game.Options, game.Settings);
    const GameStep step{.Dt = game.kStep, .Playing = true, .Input = game.Input, .Out = game.Said};
    MechController& mech = game.Round.You.Mech.Controller;
    // Puts the thrust in by hand, as the game itself isn't stepped here, and returns the greatest
    // offset within sixty steps, because a kick is over before they end.
    const auto hardestKick = [&](float thrust) {
        MechState state = mech.State();
        state.ThrustShare = thrust;
        mech = state;
        float kick = 0;
        for (int i = 0; i < 60; ++i) {
            seat.Work(step, game.Round, {});
            kick = std::max(kick, seat.Cockpit.Controls.StickOffset[1].y);
        }
        return kick;
    };
    // The order of the three calls matters, as the seat remembers the thrust it saw last: 0 gives
    // no kick, the rise from 0 to 1 gives one, and staying at 1 gives none.
    EXPECT_EQ(hardestKick(0), 0);
    EXPECT_GT(hardestKick(1), 0.3f);
    EXPECT_EQ(hardestKick(1), 0) << "only as they begin";
}

TEST(PilotSeat, LensesAreCleanWhileTheirEffectsAreOff) {
    GameOptions options = Duel();
    options.Weather = "rain";
    ScriptedGame game(options);
    game.Step();
    PlayerLenses lenses(game.Options, game.Settings);
    const GameStep step{.Dt = game.kStep, .Playing = true, .Input = game.Input, .Out = game.Said};
    // The second Off comes when drops already hang on the lens, so switching off must also remove
    // them, not just stop new ones.
    for (const LensEffects effects : {LensEffects::Off, LensEffects::Full, LensEffects::Off}) {
        game.Settings.Options.Camera.LensEffects = static_cast<int>(effects);
        for (int i = 0; i < 60; ++i) lenses.Step(step, game.Round.You, game.Round.Field, {}, 256);
        EXPECT_EQ(lenses.ViewLens()->Drops.empty(), effects == LensEffects::Off);
    }
}

TEST(PilotSeat, LostCameraShowsStaticWithoutInstrumentsOnTheScreens) {
    GameOptions options = Duel();
    options.CockpitView = true;
    HudStage stage(options, 640, 360);
    stage.Game.Settings.Options.Hud.Diegetic = false;
    stage.Play(0.5f);
    const std::size_t clear = stage.Ui.GetDrawList().Vertices.size();
    for (const CockpitCamera& camera : stage.Seat.Cameras.Cockpit().Cameras)
        stage.Seat.Cameras.Health.SetHealth(camera.Id, 0);
    stage.Draw();
    // Shapes have four corners each, so 500 vertices are 125 speckles.
    EXPECT_GT(stage.Ui.GetDrawList().Vertices.size(), clear + 500) << "the speckles";
    stage.Seat.Cameras.ToggleHatch();
    // Too short for the hatch to open, yet the static must already be gone.
    stage.Play(0.3f);
    EXPECT_FALSE(stage.Seat.Cameras.IsHatchOpen());
    EXPECT_LT(stage.Ui.GetDrawList().Vertices.size(), clear) << "the pilot begins to look past the screen";
}

TEST(PilotSeat, DarkMainScreenStaysDarkBehindAMenu) {
    GameOptions options = Duel();
    options.CockpitView = true;
    HudStage stage(options, 640, 360);
    stage.Play(0.1f);
    for (const CockpitCamera& camera : stage.Seat.Cameras.Cockpit().Cameras)
        stage.Seat.Cameras.Health.SetHealth(camera.Id, 0);
    stage.Draw(); // behind a menu it isn't drawn again
    // Asked twice with no drawing between, so the darkness must last beyond the first frame.
    for (int frame = 0; frame < 2; ++frame) EXPECT_EQ(stage.Seat.Displays.LightThroughMainScreen(stage.Seat.View), 0);
}

TEST(PilotSeat, APadIsToldWhatOpensTheHatch) {
    GameOptions options = Duel();
    options.CockpitView = true;
    HudStage stage(options, 960, 540);
    stage.Game.Settings.Options.Hud.Diegetic = false;
    stage.Play(0.5f);
    // The selected camera is the one that is lost; the others stay whole.
    stage.Seat.View.Chase.SelectedCamera = 1;
    stage.Seat.Cameras.Health.SetHealth(stage.Seat.Cameras.Cockpit().Cameras[1].Id, 0);
    stage.Game.Input.UsingPad = true;
    stage.Game.Input.PadLabelStyle = Engine::PadStyle::PlayStation;
    stage.Draw();
    for (const char* key : {"Create", "Triangle", "R1"}) EXPECT_TRUE(stage.Says(key)) << key;
}

TEST(PilotSeat, FrostKeepsToTheScreenWhenThePilotTurnsHisHead) {
    GameOptions options = Duel();
    options.CockpitView = true;
    HudStage stage(options, 1280, 720);
    stage.Seat.View.Chase.Look.Held = true;
    stage.Seat.View.Chase.AddLook(30, 0);
    stage.Play(1);
    Engine::LensLayers lens{.FrostColumns = 2, .FrostRows = 2, .Frost = {1, 1, 1, 1}};
    // Replaces the small grid, frosted all over, with one laid over the window, so FrostColumns
    // has to be read again afterwards.
    stage.Seat.Displays.PlaceOnMainScreen(lens);
    std::vector<float> heights(lens.FrostColumns);
    // Cells lie row by row, so the remainder gives the column. With frost of 1 across the screen,
    // a column's sum measures how tall the screen stands there.
    for (std::size_t cell = 0; cell < lens.Frost.size(); ++cell) heights[cell % lens.FrostColumns] += lens.Frost[cell];
    // Columns left at zero lie beside the screen.
    std::erase(heights, 0.0f);
    ASSERT_GT(heights.size(), lens.FrostColumns / 3) << "half of the window shows the screen";
    EXPECT_TRUE(std::ranges::is_sorted(heights, std::greater())) << "its far edge is the shorter one";
    EXPECT_LT(heights.back(), 0.7f * heights.front());
}

TEST(PilotSeat, ProfileChoosesTheHudOfItsControls) {
    HudStage stage(Duel(), 1280, 720);
    ControlProfileList& profiles = stage.Game.Round.You.Controls.Profiles;
    for (const auto& [hud, kyrell] : {std::pair{"kyrell", true}, {"classic", false}, {"unknown", false}}) {
        profiles.Profiles[static_cast<std::size_t>(profiles.Current)].Hud = hud;
        stage.Play(0.1f);
        const auto isShown = [](const char* name) {
            // ImGui keeps a window findable after it was last shown, so WasActive has to tell
            // whether it is still drawn. A window that was never made is null.
            const ImGuiWindow* window = ImGui::FindWindowByName(name);
            return window && window->WasActive;
        };
        EXPECT_EQ(isShown("##KyrellHud"), kyrell) << hud;
        EXPECT_EQ(isShown("##MechHud"), !kyrell) << hud;
    }
}

TEST(PilotSeat, GreenCameraShowsItsLinesInACanopy) {
    GameOptions options = Duel();
    options.MechClass = "Warden";
    options.MechClassGiven = options.CockpitView = true;
    HudStage stage(options, 640, 360);
    stage.Game.Settings.Render.LensQuality = 1;
    stage.Play(0.1f);
    const std::size_t before = stage.Ui.GetDrawList().Vertices.size();
    stage.Seat.View.Chase.SelectedCamera = 2;
    stage.Draw();
    EXPECT_GT(stage.Ui.GetDrawList().Vertices.size(), before + 300);
}

TEST(PilotSeat, RearPictureHangsInAViewThatNoScreenCarries) {
    GameOptions options = Duel();
    options.MechClass = "Warden";
    options.MechClassGiven = options.CockpitView = true;
    HudStage stage(options, 1280, 720);
    stage.Play(0.5f);
    const Engine::UI::Rect picture = stage.FindRearPicture();
    // Three tenths of the window's 1280, and four times as wide as high.
    EXPECT_EQ(picture.Width, 384);
    EXPECT_EQ(picture.Height, 96);
    stage.Seat.Cameras.ToggleHatch();
    stage.Play(5);
    // A width of zero means that no rear picture was found.
    EXPECT_EQ(stage.FindRearPicture().Width, 0) << "the pilot looks out himself";
}

} // namespace
