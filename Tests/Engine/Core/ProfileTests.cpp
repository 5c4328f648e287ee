/*
 * Times nested scopes frame by frame and records frames into a trace file, then reads both back. A
 * request comes before BeginProfileFrame, scopes run up to EndProfileFrame, and only then are the
 * published zones or the finished trace read. The table of zones outlives a frame and a test, so
 * the test that fills it runs in a child process.
 */
#include "Core/JobSystem.h"
#include "Core/Json.h"
#include "Core/Profile.h"
#include "Support/TemporaryFolder.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <thread>

namespace Engine {
namespace {

using namespace std::chrono_literals;

struct ProfileTest : testing::Test {
    void SetUp() override { JobSystem::Start(2); }
    void TearDown() override { JobSystem::Stop(); }

    // Returns -1 for a name without a zone, which the tests tell apart from 0, a zone that
    // measured nothing.
    static float Milliseconds(std::string_view name) {
        const ProfileZones zones = PublishedProfileZones();
        for (std::size_t i = 0; i < zones.Names.size(); ++i)
            if (zones.Names[i] == name) return zones.Milliseconds[i];
        return -1;
    }
};

TEST_F(ProfileTest, AZoneExcludesWhatIsNestedInIt) {
    RequestProfileZones(true);
    const auto start = std::chrono::steady_clock::now();
    BeginProfileFrame();
    {
        const ProfileScope outer("Update");
        std::this_thread::sleep_for(2ms);
        const ProfileScope inner("Physics");
        std::this_thread::sleep_for(20ms);
    }
    std::thread([] { const ProfileScope foreign("Foreign"); }).join();
    EndProfileFrame();
    const std::chrono::duration<float, std::milli> elapsed = std::chrono::steady_clock::now() - start;
    EXPECT_GE(Milliseconds("Physics"), 20);
    EXPECT_GE(Milliseconds("Update"), 2);
    // Were Physics counted in Update as well, the sum would be at least 22 + 20 = 42 ms against
    // some 22 ms elapsed.
    EXPECT_LE(Milliseconds("Update") + Milliseconds("Physics"), elapsed.count());
    EXPECT_EQ(Milliseconds("Foreign"), -1);

    // Without a request the next frame measures nothing.
    RequestProfileZones(false);
    BeginProfileFrame();
    { const ProfileScope outer("Update"); }
    EndProfileFrame();
    // 0 and not -1: the name keeps its zone from the earlier frame.
    EXPECT_EQ(Milliseconds("Update"), 0);
}

TEST_F(ProfileTest, ACaptureWritesOneFileAfterItsLastFrame) {
    const TemporaryFolder folder;
    const std::filesystem::path file = folder / "Traces/trace.json";
    ASSERT_TRUE(RequestTrace(2, file));
    EXPECT_FALSE(RequestTrace(2, file));
    for (int frame = 0; frame < 2; ++frame) {
        EXPECT_FALSE(std::filesystem::exists(file));
        BeginProfileFrame();
        { const ProfileScope scope("A \"quoted\" name"); }
        JobCounter counter(50);
        for (int i = 0; i < 50; ++i) JobSystem::Submit(Job::Make(nullptr, &counter, [] {}));
        // Waiting before the frame ends puts all 50 jobs inside it, which makes the 100 below
        // exact, and lets no job outlive its counter.
        counter.Wait();
        EndProfileFrame();
    }
    EXPECT_FALSE(IsRecordingTrace());

    const auto trace = JsonValue::Parse(TextOf(file));
    ASSERT_TRUE(trace);
    int jobs = 0, scopes = 0, threads = 0;
    for (const JsonValue& event : trace->Find("traceEvents")->AsArray()) {
        const std::string& name = event.Find("name")->AsString();
        jobs += name == "Job";
        scopes += name == "A \"quoted\" name";
        threads += name == "thread_name";
    }
    EXPECT_EQ(jobs, 100);
    EXPECT_EQ(scopes, 2);
    // The two workers from SetUp and the thread of the test.
    EXPECT_EQ(threads, 3);
}

// Fills the table of zones, which lasts as long as the process: a child has a table of its own.
TEST(Profile, ASeventeenthNameGetsNoZone) {
    const auto fill = [] {
        // Static, so the pointers given to ProfileScope stay valid after the frame.
        static std::array<std::string, 17> s_Names;
        RequestProfileZones(true);
        BeginProfileFrame();
        for (std::size_t i = 0; i < s_Names.size(); ++i) {
            s_Names[i] = "Zone " + std::to_string(i);
            const ProfileScope scope(s_Names[i].c_str());
        }
        EndProfileFrame();
        const ProfileZones zones = PublishedProfileZones();
        return zones.Names.size() == 16 && std::ranges::find(zones.Names, "Zone 16") == zones.Names.end();
    };
    // The exit code carries the child's result back to the test.
    EXPECT_EXIT(std::_Exit(fill() ? 0 : 1), testing::ExitedWithCode(0), "");
}

} // namespace
} // namespace Engine
