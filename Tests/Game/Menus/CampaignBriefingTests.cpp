/*
 * Opens the briefing of every campaign mission in three mechs and checks that its words are drawn
 * whole, then checks the marker colours of the briefing map. Open begins a mission in the stage's
 * round and draws it, and the tests read back the texts, colours and windows that the stage drew.
 * Where the cockpit's displays carry the HUD the texts are looked for there, otherwise in the
 * ImGui windows.
 */
#include "Game/Screens/HudStage.h"
#include "Menus/CampaignRun.h"

#include <gtest/gtest.h>
#include <imgui_internal.h>

namespace {

/// The missions of the campaign, told in the cockpit of a mech.
struct CampaignBriefing : testing::TestWithParam<const char*> {
    static GameOptions Cockpit() {
        GameOptions options;
        options.MapName = "ProvingGround";
        options.ControlProfile = "KF-Modern";
        options.CockpitView = options.FlatScreens = true; // upright texts
        return options;
    }
    // The chassis is set on a copy, so the campaign's own data stays as loaded, and Told keeps
    // that copy for the rest of the test.
    void Open(CampaignMission mission) {
        mission.Chassis = GetParam();
        Told = std::move(mission);
        Campaign.Begin(Told, Stage.Game.Round);
        Stage.Game.Round.Mission.Restart();
        Stage.Seat.View.ChooseStartView(Stage.Game.Round.You);
        Stage.Play(ScriptedGame::kStep);
        Stage.Briefing.Open(BriefingMode::Briefing, Stage.Game.Round, Stage.Seat);
        // ImGui works out a window's ScrollMax from the content measured in the frame before, so
        // one frame would not be enough.
        for (int i = 0; i < 3; ++i) Stage.Draw();
    }

    HudStage Stage{Cockpit(), 1280, 720};
    CampaignRun Campaign{Stage.Game.Options};
    CampaignMission Told;
};
INSTANTIATE_TEST_SUITE_P(Cockpits, CampaignBriefing, testing::Values("Medium", "Light", "Paragon"));

} // namespace

TEST_P(CampaignBriefing, StandsThereWhole) {
    Campaign.Load();
    ASSERT_TRUE(Campaign.Data);
    const MissionRun& run = Stage.Game.Round.Mission;
    const CockpitDisplays& displays = Stage.Seat.Displays;
    for (int number = 1; const CampaignMission* mission = Campaign.Data->At(number); ++number) {
        SCOPED_TRACE(mission->Title);
        Open(*mission);
        if (displays.CarryHud(Stage.Seat.View)) {
            const MissionRun::BriefingText text = run.WriteBriefing();
            for (const auto* lines : {&text.Orders, &text.Conditions, &text.Squad})
                for (const std::string& line : *lines) EXPECT_TRUE(Stage.Says(line)) << line;
            // Only texts that begin inside the panel are judged; those must also end before its
            // right edge.
            const Engine::UI::Rect panel = displays.PlaceOf(CockpitDisplay::MissionDisplay);
            for (const Engine::UI::Rect& row : Stage.Texts)
                EXPECT_TRUE(!panel.Contains(row.X, row.Y) || row.Right() <= panel.Right());
        } else {
            EXPECT_TRUE(Stage.Says(run.Plan.Orders)) << run.Plan.Orders;
            for (const MissionObjective& objective : run.Plan.Objectives) EXPECT_TRUE(Stage.Says(objective.Text));
            // A ScrollMax of 0 means that the whole content fits its window without scrolling.
            for (const ImGuiWindow* window : ImGui::GetCurrentContext()->Windows)
                EXPECT_EQ(window->ScrollMax.y, 0) << window->Name;
        }
    }
}

TEST(CampaignBriefingMap, MarksOnlyTheEnemysGunsInRed) {
    constexpr ImU32 kRed = IM_COL32(0xFF, 0x50, 0x50, 230), kAmber = IM_COL32(0xF0, 0xB4, 0x3C, 230);
    for (const char* player : {"greyline", "corvane"}) {
        GameOptions options;
        options.MapName = "PumpSevenLost"; // everybody there is of one side
        options.PlayerFaction = player;
        options.EnemyFaction = player == std::string_view("greyline") ? "corvane" : "greyline";
        HudStage stage(options, 1280, 720);
        stage.Play(ScriptedGame::kStep);
        stage.Briefing.Open(BriefingMode::Briefing, stage.Game.Round, stage.Seat);
        for (int i = 0; i < 3; ++i) stage.Draw();
        // Those on this map are enemies to greyline only: greyline must see red and no amber,
        // corvane amber and no red.
        const bool areEnemies = options.EnemyFaction == "corvane";
        EXPECT_EQ(stage.FindColour(kRed).Width > 0, areEnemies) << player;
        EXPECT_EQ(stage.FindColour(kAmber).Width > 0, !areEnemies) << player;
    }
}
