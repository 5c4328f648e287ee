/*
 * Runs whole applications without a display and checks what the engine calls, saves and returns.
 * TestApplication writes each call into a string and gives every update to OnFrame, where a test
 * posts messages or changes the window. What is posted in one frame shows its effect in the next,
 * so most tests act in one frame and check in a later one. Settings pass from one application to
 * the next through the saved folder, which the fixture empties before each test.
 */
#include "Application/Application.h"
#include "Application/Launcher.h"
#include "Core/Files.h"
#include "Core/Log.h"
#include "Core/Paths.h"
#include "Core/Session.h"
#include "RHI/Device.h"

#include "Platform/Window/Monitors.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <thread>

using namespace Engine;

namespace {

/// A program that writes down what the engine calls, and runs a few frames.
class TestApplication : public Application {
public:
    explicit TestApplication(RenderSize size = {}) : Application({"Test", 800, 600, size}) {}

    std::string Calls;
    int FramesToRun = 2;
    // Runs inside Update after the frame's time was stored, so the first frame has number 1.
    std::function<void(TestApplication&, int frame)> OnFrame;
    std::vector<float> Times;

    using Application::ChangeRenderSize;
    using Application::m_Devices;
    using Application::m_ExitCode;
    using Application::m_Input;
    using Application::m_QuitRequested;
    using Application::m_Renderer;
    using Application::m_Settings;
    using Application::m_Window;
    using Application::RunFrame;

    // Goes through the queue, so the message is handled when the engine next takes messages, not
    // within this call.
    void Post(std::uint32_t message, std::uintptr_t wParam = 0, std::intptr_t lParam = 0) {
        Platform::PostMessage(*m_Window->GetHandle(), message, wParam, lParam);
    }

protected:
    void ReadSettings(const JsonValue&) override { Calls += "read "; }
    void OnStartup() override {
        Calls += "start ";
        // Update compares the count only after it has added a frame, so it could never meet a
        // target of 0.
        m_QuitRequested = FramesToRun == 0;
    }
    void Update(float frameTime) override {
        Calls += "update ";
        Times.push_back(frameTime);
        if (OnFrame) OnFrame(*this, static_cast<int>(Times.size()));
        // Comes after OnFrame, so the last frame's action still runs. RenderScene follows in the
        // same frame, as the expected call strings show.
        if (static_cast<int>(Times.size()) == FramesToRun) m_QuitRequested = true;
    }
    void RenderScene(SceneView& view) override {
        Calls += "scene ";
        EXPECT_EQ(view.CameraPosition.z, -8);
    }
    // The saved file must hold this member beside the engine's own, which shows that a program can
    // add to it.
    void WriteSettings(JsonValue& settings) override { settings.Set("mine", 1); }
    void Shutdown() override { Calls += "end"; }
};

class ApplicationTest : public testing::Test {
protected:
    ApplicationTest() {
        Platform::DisableDisplay();
        // A file left by an earlier test would otherwise set this one's window and options.
        std::filesystem::remove_all(GetSavedFolder());
    }
};

TEST_F(ApplicationTest, CallsTheProgramInOrder) {
    TestApplication application;
    EXPECT_EQ(application.Run(), 0);
    // Two frames give two pairs of update and scene. The settings are read before the start, and
    // the shutdown comes last.
    EXPECT_EQ(application.Calls, "read start update scene update scene end");

    const JsonValue saved = *JsonValue::Parse(*ReadFile(GetSavedFolder() / "Settings.json"));
    // Members keep their order, and the version has to be the first.
    EXPECT_EQ(saved.AsObject()[0].first, "version");
    EXPECT_EQ(saved.Find("window")->Find("width")->AsInt(), 800);
    EXPECT_EQ(saved.Find("mine")->AsInt(), 1);
    EXPECT_TRUE(saved.Find("display")->Find("adapter")->IsNull());
}

TEST_F(ApplicationTest, EndsBeforeTheFirstFrameWhenAsked) {
    TestApplication application;
    application.FramesToRun = 0;
    // Set before Run, which must hand it back unchanged even though no frame is played.
    application.m_ExitCode = 3;
    EXPECT_EQ(application.Run(), 3);
    EXPECT_EQ(application.Calls, "read start end");
}

TEST_F(ApplicationTest, EndsWithItsWindow) {
    TestApplication application;
    application.FramesToRun = 1000;
    application.OnFrame = [](TestApplication& self, int frame) {
        // The window closes between the third and the fourth update, so exactly three times are
        // stored, far from the 1000 frames allowed.
        if (frame == 3) self.Post(Platform::WM_CLOSE);
    };
    EXPECT_EQ(application.Run(), 0);
    EXPECT_EQ(application.Times.size(), 3u);
}

TEST_F(ApplicationTest, EndsInGoodOrderWhenTheGpuIsLost) {
    {
        TestApplication application;
        application.FramesToRun = 1000;
        application.OnFrame = [](TestApplication& self, int frame) {
            if (frame == 3) self.m_Renderer->GetDevice().Get()->RemoveDevice();
        };
        EXPECT_EQ(application.Run(), 4);
        // The loss may be noticed some frames after the third, so the test sets a bound and not an
        // exact count.
        EXPECT_LT(application.Times.size(), 10u);
        EXPECT_TRUE(application.Calls.ends_with("end"));
    }
    // The fixture removed the folder, so this file can only come from the application that lost
    // its device.
    EXPECT_TRUE(ReadFile(GetSavedFolder() / "Settings.json"));
}

TEST_F(ApplicationTest, RemembersItsWindow) {
    {
        TestApplication application;
        application.OnFrame = [](TestApplication& self, int) {
            self.m_Window->GetHandle()->SetClientArea({20, 30, 1044, 798});
        };
        application.Run();
    }
    TestApplication application;
    // The second application isn't run: its constructor alone must put the window back.
    EXPECT_EQ(application.m_Window->GetHandle()->GetClientArea(), (Platform::Rect{20, 30, 1044, 798}));
}

TEST_F(ApplicationTest, OneRunsPlaceForTheWindowIsNotThePlayers) {
    // Plays six frames in a fresh application and returns the window's part of the file it saved.
    // The runs share that file, so each begins with what the one before it left.
    const auto run = [](std::function<void(TestApplication&, int)> onFrame) {
        TestApplication application;
        // Holds even when the saved settings ask for fullscreen, since it is checked before Run.
        EXPECT_FALSE(application.m_Window->IsFullscreen());
        application.OnFrame = std::move(onFrame);
        application.FramesToRun = 6;
        application.Run();
        return *JsonValue::Parse(*ReadFile(GetSavedFolder() / "Settings.json"))->Find("window");
    };
    const JsonValue players = run([](TestApplication& self, int) { self.m_Window->SetFullscreen(true); });
    ASSERT_TRUE(players.Find("fullscreen")->AsBool());

    // With this variable the window stands at X 0 without fullscreen of its own accord, yet the
    // saved part must equal the player's to the letter.
    setenv("MIREVAULT_WINDOW_POS", "left", 1);
    EXPECT_EQ(run([](TestApplication& self, int) { EXPECT_EQ(self.m_Window->GetPlacement().X, 0); }).Dump(),
              players.Dump());
    const JsonValue moved = run([](TestApplication& self, int frame) {
        std::this_thread::sleep_for(std::chrono::milliseconds(100)); // the settings are looked at now and then
        // Moves the window in the last frame, after about 600 ms of sleep in all, so that the move
        // differs from the place that the variable gave.
        if (frame == 6) self.m_Window->GetHandle()->SetClientArea({20, 30, 1044, 798});
    });
    // The environment belongs to the process, and later tests would inherit the variable.
    unsetenv("MIREVAULT_WINDOW_POS");
    EXPECT_EQ(moved.Find("x")->AsInt(), 20) << "he moved it himself";
}

TEST_F(ApplicationTest, TurnsMessagesIntoActions) {
    using namespace Platform;
    TestApplication application;
    application.FramesToRun = 4;
    application.OnFrame = [](TestApplication& self, int frame) {
        if (frame == 1) {
            // Alt and Enter go down and no release is ever posted, so both count as held in the
            // frames that follow.
            self.Post(WM_SYSKEYDOWN, VK_MENU);
            self.Post(WM_SYSKEYDOWN, VK_RETURN);
            self.Post(WM_SYSCHAR, VK_RETURN);
        }
        if (frame == 2) {
            EXPECT_TRUE(self.m_Input.GetAction("ToggleFullscreen").IsPressed());
            EXPECT_TRUE(self.m_Window->IsFullscreen());
            EXPECT_FALSE(self.m_Devices.KeyPressed[VK_RETURN]) << "it was the engine's";
            self.Post(WM_KEYDOWN, 'W');
        }
        if (frame == 3) {
            // A second toggle by the held keys would have taken the window out of fullscreen by
            // now.
            EXPECT_TRUE(self.m_Window->IsFullscreen()) << "held, not pressed again";
            EXPECT_TRUE(self.m_Devices.KeyPressed['W']);
        }
    };
    application.Run();
}

TEST_F(ApplicationTest, DrawsAtItsOwnSizeOrTheWindows) {
    // Notes the output size at the start of each frame, before that frame's change, so entry n
    // shows what frame n-1 did. Without a size of its own the picture follows the window: 800x600,
    // then 400x300 after the resize, 64x32 after the change, and 400x300 again once an empty size
    // gives it back to the window.
    const auto drawn = [](RenderSize start, RenderSize changed) {
        TestApplication application(start);
        std::vector<RenderSize> sizes;
        application.FramesToRun = 4;
        application.OnFrame = [&](TestApplication& self, int frame) {
            sizes.push_back(self.m_Renderer->GetOutputSize());
            if (frame == 1) self.m_Window->GetHandle()->SetClientArea({0, 0, 400, 300});
            if (frame == 2) self.ChangeRenderSize(changed);
            if (frame == 3) self.ChangeRenderSize({});
        };
        application.Run();
        return sizes;
    };
    EXPECT_EQ(drawn({}, {64, 32}), (std::vector<RenderSize>{{800, 600}, {400, 300}, {64, 32}, {400, 300}}));
    // A fixed start size ignores the resize in frame 1, and the empty size in frame 3 returns to
    // 320x180 and not to the window's 400x300.
    EXPECT_EQ(drawn({320, 180}, {64, 32}), (std::vector<RenderSize>{{320, 180}, {320, 180}, {64, 32}, {320, 180}}));
}

TEST_F(ApplicationTest, RestsWhileMinimized) {
    TestApplication application;
    application.m_Devices.Pads.Start({.Backend = GamepadBackend::Fake});
    application.m_Devices.Pads.ConnectFakePad(0, PadStyle::Xbox, "Pad");
    // Frames are run by hand without Run, so the calls lack "read" and "start".
    application.RunFrame();
    application.m_Devices.Pads.Rumble(1, 1, 60);
    // Without this the later check for 0 would pass even if the pad had never rumbled.
    ASSERT_GT(application.m_Devices.Pads.GetFakePad(0)->RumbleLow, 0);
    const auto show = [&](Platform::ShowState state) {
        application.m_Window->GetHandle()->SetPlacement({{0, 0, 400, 300}, state}, false);
    };
    show(Platform::ShowState::Minimized);
    // A resting frame still returns true, for false would end the program, but it neither updates
    // nor draws.
    for (int frame = 0; frame < 3; ++frame) EXPECT_TRUE(application.RunFrame());
    EXPECT_EQ(application.Calls, "update scene ");
    EXPECT_EQ(application.m_Devices.Pads.GetFakePad(0)->RumbleLow, 0) << "nobody holds a game that he can't see";

    show(Platform::ShowState::Normal);
    EXPECT_TRUE(application.RunFrame());
    EXPECT_EQ(application.Calls, "update scene update scene ");
    // The size set while the window was minimised must have reached the renderer by the first
    // frame after it.
    EXPECT_EQ(application.m_Renderer->GetOutputSize(), (RenderSize{400, 300}));
}

TEST_F(ApplicationTest, GivesFixedOrMeasuredTime) {
    // A measured time is held between 0 and 0.1 s, so 2 becomes 0.1 and -1 becomes 0, as does one
    // that is no number. A fixed time above 0 wins over the measured one.
    EXPECT_EQ(Application::FrameTime(2, 0), 0.1f);
    EXPECT_EQ(Application::FrameTime(-1, 0), 0);
    EXPECT_EQ(Application::FrameTime(NAN, NAN), 0);
    EXPECT_EQ(Application::FrameTime(2, 1.0f / 60), 1.0f / 60);

    TestApplication application;
    application.SetFixedFrameTime(0.25f);
    application.Run();
    // 0.25 lies above the limit of 0.1, which shows that a fixed time isn't cut.
    EXPECT_EQ(application.Times, (std::vector<float>{0.25f, 0.25f}));
}

TEST(Launcher, TurnsAnExceptionIntoTheNextStartsReport) {
    Platform::DisableDisplay();
    LaunchDesc desc;
    desc.ProductName = GetProductName();
    desc.ShowFatalErrorDialog = false;
    desc.UserRoot = GetUserFolder();
    // The factory throws before there is an application, so the launcher itself has to catch it
    // and write the session file that is read below.
    const int result = RunApplication(
        "Tarvek", []() -> std::unique_ptr<Application> { throw std::runtime_error("no luck"); }, desc);
    EXPECT_EQ(result, -1);
    const SessionRecord record = ReadSessionRecord(GetSessionState().SessionFile);
    EXPECT_EQ(record.at("state"), "error");
    EXPECT_EQ(record.at("reason"), "Fatal error: no luck");

    // In one process nothing clears the error; the next run would.
    GetSessionState().FatalError.clear();
    desc.Headless = [] { return 17; };
    // The factory is null here: the headless function answers alone and its result becomes the
    // exit code.
    EXPECT_EQ(RunApplication("Tarvek", nullptr, desc), 17);
    EXPECT_FALSE(std::filesystem::exists(GetSessionState().SessionFile));
}

} // namespace
