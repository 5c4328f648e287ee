/*
 * Builds the benchmark's scene list with empty hooks and a player's options that have VSync and
 * dynamic resolution on, then checks that both stay off through each listed test and that VSync
 * returns after the end.
 */
#include "App/BenchmarkScenes.h"

#include <gtest/gtest.h>

TEST(BenchmarkScenes, LetNothingHideWhatTheyCost) {
    Engine::RenderOptions players;
    players.Vsync = players.DynamicResolution = true;
    BenchmarkScenes scenes({.Load = [](std::string_view, int, float) {},
                            .Play = [](int) {},
                            .Leave = [] {},
                            .DescribePreset = [] { return "High"; },
                            .Options = players});
    EXPECT_NE(scenes.DescribeSettings().find("VSync off"), std::string::npos) << scenes.DescribeSettings();
    for (const Engine::BenchmarkTest& test : scenes.ListTests()) {
        // A test without steps is loaded with -1, others with their first step, 0.
        scenes.LoadTest(test, test.Steps.empty() ? -1 : 0);
        EXPECT_FALSE(scenes.GetOptions().Vsync || scenes.GetOptions().DynamicResolution) << test.Id;
    }
    scenes.End(false);
    EXPECT_TRUE(scenes.GetOptions().Vsync) << "the player has his own picture back";
}
