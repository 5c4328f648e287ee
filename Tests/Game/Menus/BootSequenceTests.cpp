/*
 * Steps the boot sequence through its cards, title, demo and menu, and checks how long each wait
 * lasts, what a key does and which events come with a change. The lobby tests then drive the same
 * sequence from real key states and from the options. Events belong to the one update that returns
 * them, so the tests catch them at the moment a stage is reached.
 */
#include "Controls/GameOptions.h"
#include "Input/InputDevices.h"
#include "Menus/Lobby.h"

#include "Platform/Window/Messages.h"

#include <gtest/gtest.h>

namespace {

constexpr float kStep = 1.0f / 60;

/// Runs without a key until a stage is reached and gives the seconds that it took.
float RunTo(BootSequence& boot, BootStage stage, BootEvents* events = nullptr) {
    // The update that reaches the stage is counted too. The search gives up after 300 s, so a
    // sequence that is stuck fails instead of hanging.
    for (int frame = 1; frame < 60 * 300; ++frame) {
        const BootEvents now = boot.Update(kStep, false);
        if (boot.Stage != stage) continue;
        if (events) *events = now;
        return static_cast<float>(frame) * kStep;
    }
    ADD_FAILURE() << "never reached " << BootStageName(stage);
    return 0;
}

} // namespace

TEST(BootSequence, CardsTakeTheirTimeOrAKey) {
    BootSequence boot;
    EXPECT_EQ(boot.Start(BootStage::Studio, {}, false), (BootEvents{.Studio = true}));
    // A run begins where the one before ended, so each time is that of a single card.
    EXPECT_NEAR(RunTo(boot, BootStage::Engine), 3.6f, 0.05f);
    EXPECT_NEAR(RunTo(boot, BootStage::Notice), 3.0f, 0.05f);
    BootEvents title;
    EXPECT_NEAR(RunTo(boot, BootStage::Title, &title), 5.5f, 0.05f);
    EXPECT_EQ(title, (BootEvents{.Title = true}));

    boot.Start(BootStage::Studio, {}, false);
    for (const BootStage next : {BootStage::Engine, BootStage::Notice, BootStage::Title, BootStage::Menu}) {
        boot.Update(kStep, true);
        EXPECT_EQ(boot.Stage, next);
    }
    EXPECT_EQ(boot.Update(kStep, true), BootEvents{}) << "the menu leaves by itself";
    EXPECT_TRUE(boot.BackToTitle().Title);
}

TEST(BootSequence, AnIdleTitleShowsTheDemoAndAKeyEndsIt) {
    BootSequence boot;
    boot.Start(BootStage::Title, {}, false);
    EXPECT_NEAR(RunTo(boot, BootStage::Attract), 30, 0.1f);
    // The key cuts the demo short. The title comes back, but the loop doesn't count as done.
    const BootEvents back = boot.Update(kStep, true);
    EXPECT_TRUE(back.Title && back.BackFromDemo && !back.LoopDone);
    EXPECT_FALSE(boot.DemoPlayedThrough);
    EXPECT_NEAR(RunTo(boot, BootStage::Attract), 30, 0.1f) << "the wait starts again";
}

TEST(BootSequence, AnUnattendedRunSeesEverythingOnceAndIgnoresKeys) {
    BootSequence boot;
    // The short times keep the run brief; the last argument makes it unattended.
    boot.Start(BootStage::Studio, {.TitleIdle = 0.5f, .Attract = 1}, true);
    boot.Update(kStep, true);
    EXPECT_EQ(boot.Stage, BootStage::Studio);
    RunTo(boot, BootStage::Attract);
    BootEvents events;
    RunTo(boot, BootStage::Title, &events);
    EXPECT_TRUE(events.LoopDone);
    // Ten seconds are twenty times the idle wait, so a second demo would have started by now.
    for (int frame = 0; frame < 600; ++frame) boot.Update(kStep, false);
    EXPECT_EQ(boot.Stage, BootStage::Title) << "it has seen the demo";
}

TEST(Lobby, AltAloneSkipsNoCard) {
    const GameOptions options;
    Lobby lobby(options);
    lobby.StartBoot(BootStage::Studio);
    lobby.Update(kStep, {});
    const auto stageAfter = [&](std::size_t key) {
        // New devices for each call, so the key of the call before isn't still down.
        Engine::InputDevices devices;
        devices.KeyPressed[key] = 1;
        lobby.Update(kStep, devices);
        return lobby.Boot.Stage;
    };
    EXPECT_EQ(stageAfter(Platform::VK_MENU), BootStage::Studio);
    EXPECT_EQ(stageAfter('A'), BootStage::Engine);
}

TEST(Lobby, TheDemoAfterAGameKeepsTheTimesOfTheCommandLine) {
    GameOptions options;
    options.AttractIdleSeconds = 0.5f;
    options.AttractSeconds = 1;
    Lobby lobby(options);
    // The title is reached here without StartBoot, so the times have to come from the options.
    lobby.ReturnToMenu();
    lobby.ReturnToTitle();
    const auto secondsUntil = [&](bool inDemo) {
        float seconds = 0;
        // The clock goes on from the last call, so the second wait measures the demo alone. It
        // gives up after 60 s.
        for (; seconds < 60 && lobby.IsInDemo() != inDemo; seconds += kStep) lobby.Update(kStep, {});
        return seconds;
    };
    EXPECT_NEAR(secondsUntil(true), 0.5f, 0.05f);
    EXPECT_NEAR(secondsUntil(false), 1, 0.05f);
}
