/*
 * The briefing is tested by feeding it pad, keys and mouse one frame at a time and looking at the
 * plan it edits and at what it asks for. The fixture runs the screen alone in a Dear ImGui context
 * that nothing renders. The two tests at the end open it inside a whole game on a HudStage, where
 * the words on the picture can be read. Many checks turn on when a press begins and when it ends,
 * so the number and order of frames matter.
 */
#include "HudStage.h"

#include "Hud/BriefingScreen.h"
#include "Platform/Window/Messages.h"

#include <gtest/gtest.h>
#include <imgui.h>
#include <imgui_internal.h>

namespace {

/// The briefing with a pad in hand.
struct BriefingTest : testing::Test {
    BriefingTest() {
        ImGui::CreateContext();
        ImGuiIO& io = ImGui::GetIO();
        // Without a settings file, no window places from an earlier run can shift what the clicks
        // hit.
        io.IniFilename = nullptr;
        io.DisplaySize = {1280, 720};
        io.DeltaTime = 1 / 60.0f;
        unsigned char* pixels = nullptr;
        int width = 0, height = 0;
        // Asking for the pixels builds the font atlas, and Dear ImGui can't begin a frame before
        // that. The pixels themselves aren't needed.
        io.Fonts->GetTexDataAsAlpha8(&pixels, &width, &height);
        // CountPoints looks into the first team, so it has to exist from the start.
        Plan.EnsureTeam(0);
        Screen.BuildMap(BriefingMode::Briefing, {{}, 1000}, &Plan, {.MaxOperationPoints = 4});
    }
    ~BriefingTest() override { ImGui::DestroyContext(); }

    // One call is one frame, and the buttons given replace those of the frame before: Hold(kA) and
    // then Hold(0) is a press and its release.
    BriefingScreenOutput Hold(std::uint32_t buttons) {
        Pad.Buttons = buttons;
        ImGui::NewFrame();
        const BriefingScreenOutput asked = Screen.Draw({.Pad = Pad});
        ImGui::EndFrame();
        return asked;
    }
    void Click(float x, float y) {
        ImGuiIO& io = ImGui::GetIO();
        io.MousePos = {x, y};
        // A frame with the pointer in place and the button up comes first, so that the widget
        // below it is known before the press.
        Hold(0);
        for (const bool down : {true, false}) {
            io.MouseDown[0] = down;
            Hold(0);
        }
    }
    std::size_t CountPoints() const { return Plan.Teams[0].Points.size(); }

    static constexpr std::uint32_t kA = 1u << Engine::PadA, kMenu = 1u << Engine::PadMenu;
    Engine::GamepadState Pad;
    MissionPlan Plan;
    BriefingScreen Screen;
};

} // namespace

TEST_F(BriefingTest, WhatIsHeldFromAnotherScreenDoesNothing) {
    bool& escape = ImGui::GetIO().KeysDown[Platform::VK_ESCAPE];
    // The first round meets a fresh screen, the second one that was told to ignore what is held.
    for (int time = 0; time < 2; ++time) {
        // Launch in the menu, then Resume in the pause menu, or the key that closes it.
        escape = true;
        for (int frame = 0; frame < 5; ++frame) {
            const BriefingScreenOutput asked = Hold(kA | kMenu);
            EXPECT_FALSE(asked.Launch || asked.Close);
        }
        escape = false;
        // Launching happens on release, so letting go of a button that was held from before must
        // do nothing either.
        EXPECT_FALSE(Hold(0).Launch);
        EXPECT_EQ(CountPoints(), 0u);
        // Nothing is held at this moment. The buttons that go down in the next round must still
        // count as held from before.
        Screen.IgnoreHeldButtons();
    }
    // A frame with everything released ends the ignoring, and the next press counts.
    Hold(0);
    Hold(kA);
    EXPECT_EQ(CountPoints(), 1u);
    // The menu button launches when it is let go, not when it goes down.
    EXPECT_FALSE(Hold(kMenu).Launch);
    EXPECT_TRUE(Hold(0).Launch);
    escape = true;
    EXPECT_TRUE(Hold(0).Close);
}

TEST_F(BriefingTest, OrdersKeepTheLineBreaksOfThePlayer) {
    // The click lands in the field for the orders, which then takes the typed characters.
    Click(100, 75);
    ImGuiIO& io = ImGui::GetIO();
    io.AddInputCharactersUTF8("Two walkers. \nBoth told.");
    Hold(0);
    // The blank before the line break is dropped, the break itself stays.
    EXPECT_EQ(Plan.Orders, "Two walkers.\nBoth told.");
}

TEST_F(BriefingTest, LettersAreAsLargeAsEverAfterACockpitsScreen) {
    // Draws one frame in the given layout and reads the size of letters the map's window ended up
    // with.
    const auto letters = [&](BriefingScreen::Layout place) {
        Screen.Place = place;
        Hold(0);
        return ImGui::FindWindowByName("##BriefingMap")->CalcFontSize();
    };
    const float usual = letters(BriefingScreen::Layout::Full);
    Screen.Rect = {300, 100, 900, 400};
    EXPECT_LT(letters(BriefingScreen::Layout::Monitor), usual);
    // Exactly the same size as before: a scale left over from the small screen would show here.
    EXPECT_EQ(letters(BriefingScreen::Layout::Full), usual);
}

TEST_F(BriefingTest, TheEnterThatEndsAnEditLaunchesNothing) {
    ImGuiIO& io = ImGui::GetIO();
    // Dear ImGui finds Enter through this map, and the fixture doesn't fill it.
    io.KeyMap[ImGuiKey_Enter] = Platform::VK_RETURN;
    bool& enter = io.KeysDown[Platform::VK_RETURN];
    Click(100, 75);
    ASSERT_TRUE(io.WantTextInput);
    // Ctrl and Enter together end the edit. They stay down for 80 frames, over a second, and
    // neither that nor the release may launch.
    io.KeyCtrl = enter = true;
    for (int frame = 0; frame < 80; ++frame) EXPECT_FALSE(Hold(0).Launch);
    io.KeyCtrl = enter = false;
    EXPECT_FALSE(Hold(0).Launch);
    ASSERT_FALSE(io.WantTextInput);
    // Only a new press, made with no edit open, launches, and again on release.
    enter = true;
    Hold(0);
    enter = false;
    EXPECT_TRUE(Hold(0).Launch);
}

TEST_F(BriefingTest, NorthIsUpForPadKeysAndMouse) {
    const DirectX::XMFLOAT3 start = Screen.Map.Cursor;
    // The stick pushed right and up must move the cursor towards greater x and z.
    Pad.Axes[Engine::PadLeftStickX] = Pad.Axes[Engine::PadLeftStickY] = 1;
    Hold(0);
    EXPECT_GT(Screen.Map.Cursor.x, start.x);
    EXPECT_GT(Screen.Map.Cursor.z, start.z);
    Pad = {};
    // The keys move the view and not the cursor, so it is the centre that is compared.
    const float centre = Screen.Map.ViewCentre.z;
    ImGui::GetIO().KeysDown['W'] = true;
    Hold(0);
    EXPECT_GT(Screen.Map.ViewCentre.z, centre);
    const MapCanvas canvas{.Width = 100, .Height = 100};
    // North is greater z, but the y of a screen grows downwards, so the northern point must have
    // the smaller one.
    EXPECT_LT(canvas.ToScreen({0, 0, 10}).Y, canvas.ToScreen({}).Y);
    EXPECT_EQ(canvas.ToGround(canvas.ToScreen({7, 0, 10})).z, 10);
}

TEST_F(BriefingTest, AClickBesideAnOpenListOnlyClosesIt) {
    const auto isListOpen = [] { return ImGui::IsPopupOpen("", ImGuiPopupFlags_AnyPopup); };
    // Goes down the left side in steps of 10 until some list opens, so the test needn't know the
    // exact row.
    for (float y = 100; y < 400 && !isListOpen(); y += 10) Click(60, y);
    ASSERT_TRUE(isListOpen()) << "the teams";
    // The first click is spent on closing the list. The same click again reaches the map and sets
    // a point.
    Click(900, 300);
    EXPECT_FALSE(isListOpen());
    EXPECT_EQ(CountPoints(), 0u);
    Click(900, 300);
    EXPECT_EQ(CountPoints(), 1u);
}

TEST(MissionBriefing, TellsOfTheMissionBeforeInAndAfterIt) {
    GameOptions options;
    options.MapName = "ProvingGround";
    options.ControlProfile = "KF-Modern";
    options.MissionStart = 0; // the whole startup
    options.Wingmen = 2;
    HudStage stage(options, 1600, 900);
    Sortie& round = stage.Game.Round;
    MissionRun& mission = round.Mission;
    // Three frames are drawn because the windows need some to settle before their words can be
    // looked for.
    const auto open = [&](BriefingMode mode) {
        stage.Briefing.Open(mode, round, stage.Seat, "Careful");
        for (int i = 0; i < 3; ++i) stage.Draw();
        EXPECT_TRUE(stage.Says("Careful"));
    };
    const auto expect = [&](std::initializer_list<std::string_view> texts) {
        for (const std::string_view text : texts) EXPECT_TRUE(stage.Says(text)) << text;
    };
    stage.Play(0.1f);
    // A copy of where the player stands. The three points are laid out around it, and they are the
    // 3 in "3/8" below.
    const auto [x, y, z] = round.You.Mech.Controller.State().Position;
    mission.Plan.EnsureTeam(0).Points = {
        {.Position = {x, 0, z + 80}}, {.Position = {x + 40, 0, z + 120}}, {.Position = {x + 80, 0, z + 80}}};
    open(BriefingMode::Briefing);
    expect({"LAUNCH", "3/8", "Spawn", "123"});
    EXPECT_NE(TeamColour(0), TeamColour(1));
    // Presses the button by its id, as keyboard navigation would, so its place needn't be known.
    // One frame takes the press, the next shows the answer.
    ImGui::GetCurrentContext()->NavNextActivateId = ImGui::FindWindowByName("##BriefingMap")->GetID("Save");
    stage.Draw();
    stage.Draw();
    expect({"Plan saved"});
    ImGui::GetIO().KeysDown[Platform::VK_RETURN] = true;
    // Enter stays down until the briefing has closed by itself. The limit of 90 frames keeps a
    // briefing that never closes from hanging the test.
    for (int i = 0; i < 90 && stage.Briefing.IsOpen(); ++i) stage.Draw();
    ImGui::GetIO().KeysDown[Platform::VK_RETURN] = false;
    EXPECT_FALSE(stage.Briefing.IsOpen());
    EXPECT_TRUE(round.You.Mech.Heat.Startup.ShortStartup) << "for who holds the key";

    stage.Play(0.1f);
    mission.State.Progress.front().Done = true;
    // 100 seconds are 1 minute and 40, which the timer has to show as 01:40.
    mission.State.TimeLeft = 100;
    open(BriefingMode::Map);
    expect({"[done]", "You", "Wingman 1", "Spawn", "TIMER 01:40"});
    open(BriefingMode::Debrief);
    expect({"DEBRIEF", "[done]", "RANK"});
}

TEST(MissionBriefing, ItsMapCoversNoneOfTheRangesNotesWhileItLeaves) {
    GameOptions options;
    options.MapName = "ProvingGround";
    options.ControlProfile = "KF-Modern";
    options.CockpitView = true;
    options.MissionStart = 0; // the whole startup
    HudStage stage(options, 960, 540);
    MissionRun& mission = stage.Game.Round.Mission;
    stage.Play(0.1f);
    mission.LaunchMission(false, stage.Game.Said);
    stage.Play(0.1f);
    // The briefing must still be fading out at this moment, or the check below would prove
    // nothing.
    ASSERT_TRUE(mission.Start.BriefingFade(stage.Game.Round.You.Mech.Heat.Startup));
    const Engine::UI::Rect map = stage.Seat.Displays.MainScreenRect();
    // An empty map would lie to the left of almost anything, so its width is checked first.
    ASSERT_GT(map.Width, 0);
    EXPECT_GE(ImGui::FindWindowByName("##RangeHud")->Pos.x, map.Right());
}
