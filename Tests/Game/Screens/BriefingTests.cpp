#include "Hud/BriefingScreen.h"
#include "Platform/Window/Messages.h"

#include <gtest/gtest.h>
#include <imgui.h>

namespace {

/// The briefing with a pad in hand.
struct BriefingTest : testing::Test {
    BriefingTest() {
        ImGui::CreateContext();
        ImGuiIO& io = ImGui::GetIO();
        io.IniFilename = nullptr;
        io.DisplaySize = {1280, 720};
        io.DeltaTime = 1 / 60.0f;
        unsigned char* pixels = nullptr;
        int width = 0, height = 0;
        io.Fonts->GetTexDataAsAlpha8(&pixels, &width, &height);
        Plan.EnsureTeam(0);
        Screen.Open(BriefingMode::Briefing, {{}, 1000}, &Plan, {.MaxOperationPoints = 4});
    }
    ~BriefingTest() override { ImGui::DestroyContext(); }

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
    for (int time = 0; time < 2; ++time) {
        // Launch in the menu, then Resume in the pause menu, or the key that closes it.
        escape = true;
        for (int frame = 0; frame < 5; ++frame) {
            const BriefingScreenOutput asked = Hold(kA | kMenu);
            EXPECT_FALSE(asked.Launch || asked.Close);
        }
        escape = false;
        EXPECT_FALSE(Hold(0).Launch);
        EXPECT_EQ(CountPoints(), 0u);
        Screen.IgnoreHeldButtons();
    }
    Hold(0);
    Hold(kA);
    EXPECT_EQ(CountPoints(), 1u);
    EXPECT_FALSE(Hold(kMenu).Launch);
    EXPECT_TRUE(Hold(0).Launch);
    escape = true;
    EXPECT_TRUE(Hold(0).Close);
}

TEST_F(BriefingTest, OrdersKeepTheLineBreaksOfThePlayer) {
    Click(100, 75);
    ImGuiIO& io = ImGui::GetIO();
    io.AddInputCharactersUTF8("Two walkers. \nBoth told.");
    Hold(0);
    EXPECT_EQ(Plan.Orders, "Two walkers.\nBoth told.");
}

TEST_F(BriefingTest, TheEnterThatEndsAnEditLaunchesNothing) {
    ImGuiIO& io = ImGui::GetIO();
    io.KeyMap[ImGuiKey_Enter] = Platform::VK_RETURN;
    bool& enter = io.KeysDown[Platform::VK_RETURN];
    Click(100, 75);
    ASSERT_TRUE(io.WantTextInput);
    io.KeyCtrl = enter = true;
    for (int frame = 0; frame < 80; ++frame) EXPECT_FALSE(Hold(0).Launch);
    io.KeyCtrl = enter = false;
    EXPECT_FALSE(Hold(0).Launch);
    ASSERT_FALSE(io.WantTextInput);
    enter = true;
    Hold(0);
    enter = false;
    EXPECT_TRUE(Hold(0).Launch);
}

TEST_F(BriefingTest, AClickBesideAnOpenListOnlyClosesIt) {
    const auto isListOpen = [] { return ImGui::IsPopupOpen("", ImGuiPopupFlags_AnyPopup); };
    for (float y = 100; y < 400 && !isListOpen(); y += 10) Click(60, y);
    ASSERT_TRUE(isListOpen()) << "the teams";
    Click(900, 300);
    EXPECT_FALSE(isListOpen());
    EXPECT_EQ(CountPoints(), 0u);
    Click(900, 300);
    EXPECT_EQ(CountPoints(), 1u);
}
