/*
 * Plays the engine's own windows as a user would: the problem report, the crash prompt and the
 * benchmark. A UsedProgram holds a list of steps, and its Update tries the current one each frame
 * until it gives true. Steps find ImGui windows by name, press their buttons or post keys, and the
 * tests then read the reports written to disk. The reports folder is emptied for each test, so
 * that FindReport has one report to find.
 */
#include "Application/Application.h"
#include "Application/BenchmarkOptions.h"
#include "Benchmarking/Benchmark.h"
#include "Core/Json.h"
#include "Core/Paths.h"
#include "Core/Session.h"
#include "Support/TemporaryFolder.h"

#include "Platform/Window/Monitors.h"

#include <gtest/gtest.h>

#include <fmt/format.h>
#include <imgui.h>
#include <imgui_internal.h>

#include <chrono>
#include <functional>
#include <map>
#include <sstream>
#include <thread>

using namespace Engine;
namespace fs = std::filesystem;

namespace {

/// Two short tests that are played by counting.
class TestScenes : public BenchmarkSource {
public:
    std::vector<BenchmarkTest> ListTests() override {
        // The first test has no steps and is loaded with step -1, the second has two and is loaded
        // with 0 and 1. The strings in Calls rest on this.
        return {{"range", "Range"}, {"ladder", "Ladder", "", {"Base", "Shadows"}}};
    }
    void Begin(double) override { Calls += "begin "; }
    void LoadTest(const BenchmarkTest& test, int step) override { Calls += fmt::format("{}{} ", test.Id, step); }
    void UpdateTest(const BenchmarkTest&, int, float, float) override { ++Frames; }
    // Writes no space after its word, so the end of Calls can be compared exactly.
    void End(bool quits) override { Calls += quits ? "quit" : "end"; }
    std::string DescribeSettings() override { return "as they come"; }

    std::string Calls;
    int Frames = 0;
};

/// A program that is used step by step: the next one comes when the last gave true.
class UsedProgram : public Application {
public:
    using Step = std::function<bool(UsedProgram&)>;

    explicit UsedProgram(std::vector<Step> steps) : Application({"Test", 640, 720, {}}), m_Steps(std::move(steps)) {}

    using Application::IsReportingProblem;
    using Application::m_Benchmark;
    using Application::m_Devices;
    using Application::m_Overlay;
    using Application::m_QuitRequested;
    using Application::m_Settings;

    // Gives the window only if it was shown in the last full frame, since ImGui keeps the records
    // of closed ones. Before ImGui's first frame there is nothing to search.
    static ImGuiWindow* FindWindow(const char* name) {
        ImGuiWindow* window = ImGui::GetFrameCount() > 0 ? ImGui::FindWindowByName(name) : nullptr;
        return window && window->WasActive ? window : nullptr;
    }
    static Step WaitFor(const char* window) {
        return [=](UsedProgram&) { return FindWindow(window) != nullptr; };
    }
    /// Presses a button of the engine's windows by its name, as soon as it is there.
    static Step Press(const char* window, const char* button) {
        return [=](UsedProgram&) {
            ImGuiWindow* found = FindWindow(window);
            if (found) {
                // ImGui activates the item with this id in its next frame, as if chosen by
                // keyboard. The id is made from the window and the label, so the label must match
                // the button's exactly.
                ImGui::GetCurrentContext()->NavNextActivateId = found->GetID(button);
                ImGui::GetCurrentContext()->NavNextActivateFlags = ImGuiActivateFlags_None;
            }
            return found != nullptr;
        };
    }
    // Posts the key and its character, as a real keyboard does: the first would reach the
    // program's keys if the engine let it through, the second fills the text field.
    static Step Type(char key) {
        return [key](UsedProgram& self) {
            self.Post(Platform::WM_KEYDOWN, static_cast<std::uintptr_t>(key));
            self.Post(Platform::WM_CHAR, static_cast<std::uintptr_t>(key));
            return true;
        };
    }
    static Step PressKey(std::uintptr_t key) {
        return [key](UsedProgram& self) {
            self.Post(Platform::WM_KEYDOWN, key);
            return true;
        };
    }
    // Gives true on every fifth call. The counter isn't reset, but each wait ends on a multiple of
    // 5, so the next one lasts five frames again.
    static bool Wait(UsedProgram& self) { return ++self.m_Waited % 5 == 0; }
    // The assignment is meant: it asks to quit, and its value true ends the step.
    static bool Quit(UsedProgram& self) { return self.m_QuitRequested = true; }
    static bool CloseWindow(UsedProgram& self) {
        self.Post(Platform::WM_CLOSE, 0);
        return true;
    }

protected:
    void Update(float) override {
        EXPECT_FALSE(m_Devices.KeyPressed['W']) << "who writes doesn't walk";
        // Ends a program whose step never comes true, so that a test fails instead of hanging.
        if (++m_Frames > 400) m_QuitRequested = true;
        // At most one step is finished in a frame, so what a step posts can be handled before the
        // next one is tried.
        if (m_Next < m_Steps.size() && m_Steps[m_Next](*this)) ++m_Next;
    }
    void RenderScene(SceneView&) override {
        // The check holds only while frames are measured; at other times the card may be on the
        // screen.
        if (m_Benchmark->GetState() != Benchmark::State::Measuring) return;
        EXPECT_FALSE(ImGui::FindWindowByName("##BenchmarkCard")->Active) << "it would count as the scene's cost";
    }
    JsonValue SettingsSnapshot() override { return "mine"; }

private:
    void Post(std::uint32_t message, std::uintptr_t wParam) {
        Platform::PostMessage(*m_Window->GetHandle(), message, wParam, 0);
    }

    std::vector<Step> m_Steps;
    std::size_t m_Next = 0;
    int m_Frames = 0, m_Waited = 0;
};

class EngineWindowsTest : public testing::Test {
protected:
    EngineWindowsTest() {
        Platform::DisableDisplay();
        fs::remove_all(GetReportsFolder());
    }
    static UsedProgram::Step Start(BenchmarkSource& source, BenchmarkPreset preset, bool quitsWhenDone = true) {
        // The source is captured by reference and must outlive the program, so the tests declare
        // it first.
        return [&source, preset, quitsWhenDone](UsedProgram& self) {
            self.m_Benchmark->Start(source, preset, quitsWhenDone);
            return true;
        };
    }
    /// The one report in a folder of reports.
    static fs::path FindReport(const char* kind) {
        // Skips entries whose names begin with an underscore, and gives an empty path when nothing
        // else is there.
        for (const fs::directory_entry& entry : fs::directory_iterator(GetReportsFolder() / kind))
            if (!entry.path().filename().string().starts_with("_")) return entry.path();
        return {};
    }
};

TEST_F(EngineWindowsTest, SavesWhatThePlayerReports) {
    constexpr std::uintptr_t kF12 = 0x7B;
    constexpr const char* kForm = "Report a problem##Report";
    const UsedProgram::Step wait = UsedProgram::Wait;
    // Waits, opens the form with the key, types one letter, saves, closes the result and quits.
    // The waits give the form time to take the focus and the text before the next step.
    UsedProgram program({wait, UsedProgram::PressKey(kF12), UsedProgram::WaitFor(kForm), wait, UsedProgram::Type('W'),
                         wait, UsedProgram::Press(kForm, "Save report"),
                         UsedProgram::Press("Report a problem##Result", "Close"), wait, UsedProgram::Quit});
    EXPECT_EQ(program.Run(), 0);
    EXPECT_FALSE(program.IsReportingProblem());
    const fs::path report = FindReport("Issues");
    // The one letter typed became the title, so the characters reached the form while Update saw
    // no W.
    EXPECT_EQ(JsonValue::Parse(TextOf(report / "report.json"))->Find("title")->AsString(), "W");
    for (const char* file : {"report.zip", "screenshot_ui.png", "perf.json"}) EXPECT_TRUE(fs::exists(report / file));
}

TEST_F(EngineWindowsTest, KeepsThePictureOfACancelledReport) {
    constexpr const char* kForm = "Report a problem##Report";
    UsedProgram program({UsedProgram::PressKey(0x7B), UsedProgram::WaitFor(kForm), UsedProgram::Press(kForm, "Cancel"),
                         UsedProgram::Wait, UsedProgram::Quit});
    program.Run();
    EXPECT_FALSE(program.IsReportingProblem());
    // The picture is on disk although nothing was saved, so it must have been written before the
    // form was answered.
    EXPECT_TRUE(fs::exists(FindReport("Issues") / "screenshot_ui.png"));
}

TEST_F(EngineWindowsTest, OffersToReportACrash) {
    SessionState& session = GetSessionState();
    // Plants a crashed session before the program exists, which then has to offer the report by
    // itself.
    session.Previous = {.Reason = "Crash: somewhere", .Crashed = true, .StartTime = "yesterday"};
    session.HasPrevious = true;
    UsedProgram program({UsedProgram::Press("Previous session##CrashPrompt", "Report it"),
                         UsedProgram::Press("Report a problem##Report", "Save report"),
                         UsedProgram::Press("Report a problem##Result", "Close"), UsedProgram::Wait,
                         UsedProgram::Quit});
    program.Run();
    // The session's state is shared by the whole process, and the next program would show the
    // prompt too.
    session.HasPrevious = false;
    const JsonValue report = *JsonValue::Parse(TextOf(FindReport("Issues") / "report.json"));
    EXPECT_EQ(report.Find("title")->AsString(), "Crash: somewhere");
    EXPECT_EQ(report.Find("type")->AsString(), "Crash");
}

TEST_F(EngineWindowsTest, KeepsThePadThatAnswersItFromTheProgram) {
    SessionState& session = GetSessionState();
    session.Previous = {.Reason = "Crash: somewhere", .Crashed = true, .StartTime = "yesterday"};
    session.HasPrevious = true;
    // Makes a step that sets the buttons the fake pad holds from now on; 0 lets go of them all.
    const auto hold = [](std::uint32_t buttons) {
        return [=](UsedProgram& self) {
            self.m_Devices.Pads.GetFakePad(0)->Held = buttons;
            return true;
        };
    };
    constexpr std::uint32_t kB = 1u << PadB;
    std::uint32_t seen = 0;
    // Gathers each button that the program gets to see over five frames, so that even a single
    // frame's leak is kept in seen.
    const auto look = [&](UsedProgram& self) {
        seen |= self.m_Devices.Pads.Merged().Buttons;
        return UsedProgram::Wait(self);
    };
    UsedProgram program({UsedProgram::WaitFor("Previous session##CrashPrompt"), UsedProgram::Wait, hold(kB),
                         [&](UsedProgram& self) {
                             // Looks in every frame while the prompt is open, and ends once the
                             // button has closed it. The result of look isn't needed here.
                             look(self);
                             return !self.IsReportingProblem();
                         },
                         look, hold(0), look,
                         [&](UsedProgram&) {
                             // The pad held the button while the prompt closed and for some frames
                             // after, then let go. None of this may have reached the program.
                             EXPECT_EQ(seen, 0u) << "it was still held";
                             return true;
                         },
                         hold(kB), look, UsedProgram::Quit});
    // Comes before Run, because the steps use pad 0 without asking whether it is there.
    program.m_Devices.Pads.Start({.Backend = GamepadBackend::Fake});
    program.m_Devices.Pads.ConnectFakePad(0, PadStyle::Xbox, "Pad");
    program.Run();
    session.HasPrevious = false;
    EXPECT_FALSE(program.IsReportingProblem());
    // The second press belongs to the program, which shows that the pad was given back after the
    // release.
    EXPECT_EQ(seen, kB);
}

TEST_F(EngineWindowsTest, MeasuresUntilItsReportIsRead) {
    TestScenes scenes;
    // Times this short keep the test quick, yet leave several frames for each run.
    const BenchmarkPreset preset{.WarmupSeconds = 0.05f, .MeasureSeconds = 0.1f, .Width = 64, .Height = 48};
    UsedProgram program({Start(scenes, preset), UsedProgram::Press("##BenchmarkReport", "Exit")});
    EXPECT_EQ(program.Run(), 0);
    EXPECT_EQ(scenes.Calls, "begin range-1 range-1 ladder0 ladder1 quit");
    EXPECT_GT(scenes.Frames, 12);
    const fs::path folder = FindReport("Benchmark");
    const JsonValue report = *JsonValue::Parse(TextOf(folder / "report.json"));
    for (const JsonValue& run : report.Find("runs")->AsArray()) {
        ASSERT_EQ(run.Find("status")->AsString(), "done");
        const std::string frames = TextOf(folder / run.Find("frameTimes")->AsString());
        // The table has a heading, so its line breaks less one must equal the frames in the
        // report: 3 frames make 4 lines.
        EXPECT_EQ(std::count(frames.begin(), frames.end(), '\n') - 1, run.Find("metrics")->Find("frames")->AsInt());
    }
    EXPECT_TRUE(fs::exists(folder / "screenshots/range.png"));
}

TEST_F(EngineWindowsTest, MeasuresSlowFramesByTheClock) {
    // Longer than the 0.1 s that an update may be told, so the sum of frame times given to the
    // scene falls behind the clock.
    static constexpr float kSlowFrame = 0.15f;
    struct : TestScenes {
        void UpdateTest(const BenchmarkTest&, int, float, float frameTime) override {
            EXPECT_LE(frameTime, 0.1f) << "the scene would jump";
            // Sleeps for real, so that measuring by the scene's shortened time and by the clock
            // give different results.
            std::this_thread::sleep_for(std::chrono::duration<float>(kSlowFrame));
        }
    } scenes;
    // One test and a single cap of 0 leave one run, whose table is the uncapped one read below.
    const BenchmarkPreset preset{
        .Tests = {"range"}, .Caps = {0}, .WarmupSeconds = 0.05f, .MeasureSeconds = 1, .Width = 64, .Height = 48};
    UsedProgram program({Start(scenes, preset), UsedProgram::Press("##BenchmarkReport", "Exit")});
    EXPECT_EQ(program.Run(), 0);

    std::istringstream frames(TextOf(FindReport("Benchmark") / "frametimes/range_uncapped.csv"));
    std::string line;
    std::getline(frames, line);
    int count = 0;
    // Each row begins with its time, and stof stops at the first character that is no part of the
    // number. Row 0 must be at 0 or later, row 1 at 0.15 and row 2 at 0.3, which fails if the
    // shortened 0.1 were added up.
    for (; std::getline(frames, line); ++count) EXPECT_GE(std::stof(line), static_cast<float>(count) * kSlowFrame);
    // Without this the loop above would also pass for a table with no rows.
    EXPECT_GT(count, 1);
}

TEST_F(EngineWindowsTest, TellsOfTestsThatDoNotExist) {
    TestScenes scenes;
    // Starts before the program is made, so that the message can't slip past.
    testing::internal::CaptureStdout();
    // The name is misspelt on purpose. The report window must still come, or the step that presses
    // Exit would wait until the frame limit.
    UsedProgram program({Start(scenes, {.Tests = {"rnage"}}), UsedProgram::Press("##BenchmarkReport", "Exit")});
    EXPECT_EQ(program.Run(), 1) << "nothing was measured";
    EXPECT_NE(testing::internal::GetCapturedStdout().find("\"rnage\", only range, ladder"), std::string::npos);
}

TEST_F(EngineWindowsTest, StopsABenchmarkWithEscape) {
    TestScenes scenes;
    UsedProgram program({Start(scenes, {.Width = 64, .Height = 48}), UsedProgram::Wait,
                         UsedProgram::PressKey(Platform::VK_ESCAPE), UsedProgram::Press("##BenchmarkReport", "Exit")});
    EXPECT_EQ(program.Run(), 1) << "it isn't whole";
    // A stopped benchmark still writes its report, marked as aborted, and the exit code is 1.
    EXPECT_TRUE(JsonValue::Parse(TextOf(FindReport("Benchmark") / "report.json"))->Find("aborted")->AsBool());
}

TEST_F(EngineWindowsTest, KeepsWhatABenchmarkMeasuredWhenTheProgramEnds) {
    // Plays the end in two ways: by closing the window, which gives 0, and by a request to quit
    // from a benchmark that was to end the program, which gives 1 because it wasn't finished.
    for (const bool quitsWhenDone : {false, true}) {
        // The second round would otherwise find the first one's report as well.
        fs::remove_all(GetReportsFolder());
        TestScenes scenes;
        const BenchmarkPreset preset{.WarmupSeconds = 0.05f, .MeasureSeconds = 0.1f, .Width = 64, .Height = 48};
        UsedProgram program({Start(scenes, preset, quitsWhenDone),
                             [&](UsedProgram&) { return scenes.Calls.starts_with("begin range-1 range-1"); },
                             quitsWhenDone ? UsedProgram::Quit : UsedProgram::CloseWindow});
        // Changed by the player during the run in effect, so it must be saved, unlike the
        // fullscreen that the benchmark may set.
        program.m_Overlay.Visible = true;
        EXPECT_EQ(program.Run(), quitsWhenDone ? 1 : 0);
        EXPECT_TRUE(scenes.Calls.ends_with("quit")) << "nobody goes back to a menu";
        const JsonValue& settings = program.m_Settings.Document;
        EXPECT_TRUE(settings.Find("overlay")->Find("visible")->AsBool());
        EXPECT_FALSE(settings.Find("window")->Find("fullscreen")->AsBool()) << "the next start would be, too";
        const JsonValue report = *JsonValue::Parse(TextOf(FindReport("Benchmark") / "report.json"));
        EXPECT_EQ(report.Find("runs")->AsArray()[0].Find("status")->AsString(), "done");
    }
}

TEST(BenchmarkOptions, FillThePlan) {
    // The comparison std::less<> lets the map be searched with a string_view, without making a
    // string for it.
    std::map<std::string, std::string, std::less<>> given;
    std::vector<std::string> problems;
    // Reads whatever given holds at the time of the call. Problems add up over the calls, so they
    // are checked to be empty before the bad options are tried.
    const auto read = [&] {
        return ReadBenchmarkOptions(
            [&](std::string_view option) -> std::optional<std::string> {
                const auto found = given.find(option);
                return found == given.end() ? std::nullopt : std::optional(found->second);
            },
            problems);
    };
    EXPECT_FALSE(read().StartsAtOnce);

    given = {{"--benchmark=", "full"},
             {"--benchmark-tests=", "range,,rain"},
             {"--benchmark-caps=", "0,60,30,60"},
             {"--benchmark-measure=", "1.5"},
             {"--benchmark-resolution=", "640x360"}};
    const BenchmarkOptions options = read();
    EXPECT_TRUE(options.StartsAtOnce);
    EXPECT_EQ(options.Preset.Tests, (std::vector<std::string>{"range", "rain"}));
    // Caps are sorted and doubles dropped, with 0 put last: 0, 60, 30, 60 becomes 30, 60, 0. The
    // empty name between two commas in the tests is dropped too.
    EXPECT_EQ(options.Preset.Caps, (std::vector{30, 60, 0}));
    // No option was given for the warm-up, so this is the plan's own value, while the measuring
    // time beside it was replaced.
    EXPECT_EQ(options.Preset.WarmupSeconds, 3);
    EXPECT_EQ(options.Preset.MeasureSeconds, 1.5f);
    EXPECT_EQ(options.Preset.Width, 640u);
    EXPECT_TRUE(problems.empty());

    given = {{"--benchmark=", "fast"},
             {"--benchmark-caps=", "-5"},
             {"--benchmark-warmup=", "nan"},
             {"--benchmark-resolution=", "big"}};
    EXPECT_EQ(read().Preset.Caps, BenchmarkPreset().Caps);
    // Each of the four options is wrong in its own way, and each adds one problem. The caps keep
    // their default instead of taking the negative number.
    EXPECT_EQ(problems.size(), 4u);
}

} // namespace
