/*
 * Feeds argument lists to the game's command line parser and checks the options that come out:
 * defaults, limits, lists, menu and stage names, film sizes. Each case parses anew through one
 * helper, so nothing passes from one to the next. The last test joins the option names of game and
 * engine and lets the engine's classifier pick out the unknown argument.
 */
#include "App/GameCommandLine.h"

#include "Core/CommandLine.h"

#include <gtest/gtest.h>

namespace {

GameOptions Parse(std::vector<std::string> arguments) {
    return ParseGameCommandLine(arguments);
}

} // namespace

TEST(GameCommandLine, WithoutArgumentsNothingIsAskedFor) {
    const GameOptions options = Parse({});
    EXPECT_FALSE(options.PlayDirectly || options.Enemy || options.FirstStage || options.Power);
    EXPECT_EQ(options.MechClass, "Medium");
    EXPECT_EQ(options.AimYaw, 40);
    EXPECT_FALSE(options.IsScripted(false));
}

TEST(GameCommandLine, NamesMustMatchWholeAndTheFirstValueWins) {
    // Heavy stands because the later Light comes second, and the value of --enemy-mech doesn't
    // land in MechClass though its name ends alike.
    const GameOptions options = Parse({"--Mech=Heavy", "--mech=Heavy", "--mech=Light", "--enemy-mech=Cyclops"});
    EXPECT_EQ(options.MechClass, "Heavy");
    EXPECT_TRUE(options.PlayDirectly);
    EXPECT_TRUE(options.Enemy) << "naming the enemy's mech asks for the enemy";
    EXPECT_EQ(Parse({"--unit-editor=Light", "--mech=Heavy"}).MechClass, "Light");
    // An empty value still counts as given.
    EXPECT_TRUE(Parse({"--mech="}).MechClassGiven);
    EXPECT_FALSE(Parse({"--capture=x.png"}).PlayDirectly);
}

TEST(GameCommandLine, NumbersAreHeldWithinTheirRange) {
    const GameOptions options =
        Parse({"--heat=150", "--enemies=12", "--wingmen=-3", "--halvorne=35", "--time=nonsense", "--after=-1",
               "--video-bitrate=20", "--frames=99999999999999", "--temperature=nan", "--clip-seconds=1"});
    EXPECT_EQ(options.Heat, 100);
    EXPECT_EQ(options.EnemyCount, 8);
    EXPECT_EQ(options.Wingmen, 0);
    EXPECT_NEAR(*options.HalvorneDensity, 0.35f, 1e-6f);
    EXPECT_EQ(options.TimeOfDay, 0);
    EXPECT_EQ(options.CaptureAfterSeconds, 0);
    // The -1 was raised to 0, but the option remains marked as given.
    EXPECT_TRUE(options.CaptureAfterGiven);
    EXPECT_EQ(options.VideoBitrate, 300000);
    // The number doesn't fit into 32 bits: it stops at the largest int instead of wrapping around.
    EXPECT_EQ(options.FrameLimit, 2147483647);
    // NaN compares false with every limit, so a plain clamp would let it through.
    EXPECT_EQ(options.Temperature, 0);
    EXPECT_EQ(options.ClipSeconds, 5);
}

TEST(GameCommandLine, ListsPairsAndSplits) {
    const GameOptions options =
        Parse({"--shoot=1234", "--cockpit-action=,wipe,,reload,", "--power=4/1/1", "--look=30", "--orbit=150,20"});
    EXPECT_TRUE(options.Shoot);
    EXPECT_EQ(options.ShootTriggers, (std::vector<int>{1, 2, 4}));
    // The commas make five pieces, three of them empty, and those are dropped.
    EXPECT_EQ(options.CockpitActions, (std::vector<std::string>{"wipe", "reload"}));
    EXPECT_EQ(options.Power, (PowerSplit{4, 1, 1}));
    EXPECT_FALSE(options.Look) << "one angle isn't a direction";
    EXPECT_EQ(options.Orbit->Pitch, 20);
    // 5/1/0 and -1/4/3 add up to six like the good 4/1/1, so the sum alone doesn't decide. 2/2/1
    // makes only five, and 4/1 lacks a part.
    for (const char* bad : {"--power=5/1/0", "--power=2/2/1", "--power=4/1", "--power=-1/4/3"})
        EXPECT_FALSE(Parse({bad}).Power) << bad;
}

TEST(GameCommandLine, MenusAndStagesAreNamed) {
    const GameOptions hangar = Parse({"--menu=Hangar:LOADOUT"});
    EXPECT_TRUE(hangar.HangarMenu);
    EXPECT_EQ(hangar.HangarTab, 1);
    EXPECT_EQ(hangar.FirstStage, BootStage::Menu);
    EXPECT_EQ(Parse({"--menu=hangar", "--boot-stage=title"}).FirstStage, BootStage::Title);
    // An unknown stage leaves the one that --menu brought.
    EXPECT_EQ(Parse({"--menu=campaign", "--boot-stage=credits"}).FirstStage, BootStage::Menu);
    EXPECT_EQ(Parse({"--boot-stage=GAME"}).FirstStage, BootStage::Game);

    EXPECT_EQ(Parse({"--options=Audio"}).OptionsTab, 8);
    EXPECT_EQ(Parse({"--options=sound"}).OptionsTab, 10);
    EXPECT_EQ(Parse({"--options"}).OptionsTab, 10);
    // 400 wraps around to 40, and the two values left out become 0 and 1. Below, 90 and 3 are held
    // at 70 and 1.6 instead.
    EXPECT_EQ(Parse({"--hangar-view=400"}).HangarView, (HangarView{40, 0, 1}));
    EXPECT_EQ(Parse({"--hangar-view=10,90,3"}).HangarView, (HangarView{10, 70, 1.6f}));
    EXPECT_EQ(Parse({"--hangar-facing=LEFT"}).HangarFacing, 270);
    EXPECT_EQ(Parse({"--hangar-motion=Walk@2.5"}).HangarMotionTime, 2.5f);
    // None is a choice of its own, -1, while an unknown style leaves the option empty.
    EXPECT_EQ(Parse({"--pad-style=None"}).PadStyle, -1);
    EXPECT_FALSE(Parse({"--pad-style=ps4"}).PadStyle);
    EXPECT_EQ(Parse({"--startup"}).MissionStart, 0);
    EXPECT_FALSE(Parse({"--startup=Full"}).MissionStart);
}

TEST(GameCommandLine, FilmsHaveEvenSizesWithinLimits) {
    EXPECT_EQ(Parse({"--video-size=1281x721"}).VideoHeight, 720);
    // A size outside the limits is dropped whole: the width becomes 1920, not the nearest allowed
    // one.
    EXPECT_EQ(Parse({"--video-size=4097x100"}).VideoWidth, 1920);
    EXPECT_EQ(Parse({"--showcase"}).VideoWidth, 1280);
    EXPECT_EQ(Parse({"--showcase", "--video-size=broken"}).VideoWidth, 1920);
    EXPECT_EQ(Parse({"--capture-video"}).CaptureVideoPath.filename(), "attract.mp4");
    EXPECT_TRUE(Parse({"--capture-video="}).CaptureVideoPath.empty());
}

TEST(GameCommandLine, TheEngineKnowsEveryOption) {
    std::vector<std::string> known;
    for (const std::string_view name : GameOptionNames()) known.emplace_back(name);
    for (const std::string_view name : Engine::ApplicationOptionNames()) known.emplace_back(name);
    const std::vector<std::string> arguments{"--orbit=1,2", "--play", "--capture=x.png", "--no-such-thing"};
    EXPECT_EQ(Engine::ClassifyArguments(arguments, known).Unknown, (std::vector<std::string>{"--no-such-thing"}));
}
