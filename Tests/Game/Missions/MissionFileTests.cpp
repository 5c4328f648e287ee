/*
 * Checks how mission data is read from disk and edited on the briefing map. Course records come
 * back from their ".bak" copy, and single bad values in a record or plan cost only themselves. The
 * map tests place, pick and remove route points in a plan held in memory and read the reason for a
 * refusal from the map's status. The last test covers how map names are shown.
 */
#include "Missions/BriefingMap.h"
#include "Missions/CourseRecords.h"
#include "Missions/MissionText.h"

#include <fstream>
#include <gtest/gtest.h>

namespace {

struct MissionFileTest : testing::Test {
    MissionFileTest() { std::filesystem::create_directories(Folder); }
    ~MissionFileTest() override { std::filesystem::remove_all(Folder); }

    // The stream is a temporary and closes at the end of the statement, so the text is on disk
    // before anything loads it.
    void Write(const char* name, std::string_view text) const { std::ofstream(Folder / name) << text; }

    // Named after the running test, so no two tests of this fixture share files.
    const std::filesystem::path Folder =
        std::filesystem::path(testing::TempDir()) / testing::UnitTest::GetInstance()->current_test_info()->name();
};

constexpr std::string_view kSeason =
    R"({"version": 1, "courses": {"challenge": {"bestSeconds": 700, "bestPoints": 9000, "bestRank": "A", "plays": 4}}})";

} // namespace

TEST_F(MissionFileTest, BrokenRecordsComeBackFromTheCopy) {
    // Cut right after "700,", with every brace still open.
    Write("Courses.json", kSeason.substr(0, 60));
    Write("Courses.json.bak", kSeason);
    CourseRecords records;
    EXPECT_TRUE(records.Load(Folder / "Courses.json"));
    ASSERT_TRUE(records.Find("challenge"));
    // 700 seconds are 11 minutes and 40 seconds.
    EXPECT_EQ(FormatCourseBest(records.Find("challenge")), "Best 11:40, 9,000 pts, rank A");

    // They are whole again after the next save.
    records.Record("challenge", 650, 100, 5, true);
    EXPECT_TRUE(records.Save(Folder / "Courses.json"));
    CourseRecords again;
    EXPECT_TRUE(again.Load(Folder / "Courses.json"));
    EXPECT_EQ(again, records);
}

TEST_F(MissionFileTest, ARecordWithoutARankCanBeBeaten) {
    Write("Courses.json", R"({"courses": {"test": {"bestPoints": 1e300, "plays": -1e300}}})");
    CourseRecords records;
    ASSERT_TRUE(records.Load(Folder / "Courses.json"));
    EXPECT_EQ(FormatCourseBest(records.Find("test")), "No best yet");
    // The absurd points in the file must not stand as a best, or a run of 5 points could never
    // beat them.
    EXPECT_TRUE(records.Record("test", 10, 5, 5, true));
}

TEST_F(MissionFileTest, BadValuesInAPlanTakeTheirDefaults) {
    Write("Range.plan.json",
          R"({"map": "Range", "objectives": [{"text": "?"}, {"kind": "destory"}, {"kind": "survive"}], "teams": [
        {"name": "A", "points": [{"x": 3, "z": "?", "code": "FAST-ATTACK", "battle": "E"}, {"battle": "none"}]}]})");
    const auto plan = LoadMissionPlan(Folder / "Range.plan.json");
    ASSERT_TRUE(plan);
    EXPECT_EQ(plan->Halvorne, -1);
    // The objective without a kind is dropped, but a misspelt kind stays as written.
    EXPECT_EQ(plan->Objectives, (std::vector<MissionObjective>{{"destory"}, {"survive"}}))
        << "the next save keeps both";
    // The first point keeps its x of 3, while its z and both codes fall back to the defaults.
    EXPECT_EQ(plan->TeamAt(0).Points, (std::vector<RoutePoint>{{{3, 0, 0}}, {}}));
    EXPECT_TRUE(plan->TeamAt(-1).Points.empty());

    Write("List.plan.json", "[]");
    EXPECT_FALSE(LoadMissionPlan(Folder / "List.plan.json"));
}

// ---- The briefing map ----------------------------------------------------------------------------------------------

TEST(BriefingMapTest, SaysWhyAPointCannotBePlaced) {
    MissionPlan plan;
    plan.EnsureTeam(0);
    BriefingMap map;
    map.Build(BriefingMode::Briefing, {{}, 2000}, &plan, {});
    // The view doesn't open on the whole 2000 of this map.
    EXPECT_EQ(map.ViewSpan, 600);
    // Turned by 90, the house has its side of 30 along x instead of the one of 10.
    map.Build(BriefingMode::Briefing, {{{.Name = "House", .Size = {10, 8, 30}, .Yaw = 90, .Solid = true}}, 200}, &plan,
              {.MaxOperationPoints = 2});
    EXPECT_FALSE(map.PlacePoint({15, 0, 0})); // the house stands along x
    EXPECT_EQ(map.Status, "That cell is blocked (an obstacle)");
    // A map 200 wide has its middle at 0 and ends at 100.
    EXPECT_FALSE(map.PlacePoint({101, 0, 50}));
    EXPECT_EQ(map.Status, "Off the map");

    EXPECT_TRUE(map.PlacePoint({50, 0, 50}));
    EXPECT_TRUE(map.PlacePoint({51, 0, 51})); // the same cell: picked, not placed again
    EXPECT_TRUE(map.PlacePoint({50, 0, -50}));
    // Only two of the three successful calls added a point, so this would be the third.
    EXPECT_FALSE(map.PlacePoint({-50, 0, -50}));
    EXPECT_EQ(map.Status, "No more than 2 operation points a team");
    const std::vector<RoutePoint>& points = plan.Teams[0].Points;
    ASSERT_EQ(points.size(), 2u);
    // A team's first point starts as a slow attack, the next one as Keep.
    EXPECT_EQ(points[0].Code, static_cast<int>(MovementCode::SlowAttack));
    EXPECT_EQ(points[1].Code, static_cast<int>(MovementCode::Keep));

    // Works on the selected point, here the one placed last. Once that is removed, the selection
    // goes back to the first.
    map.CycleBattleCode();
    EXPECT_EQ(map.Status, "Point 2: KEEP  battle code A");
    EXPECT_TRUE(map.RemovePoint({50, 0, -50}));
    EXPECT_EQ(map.Selected, 0);
}

TEST(BriefingMapTest, ChangesNothingDuringPlay) {
    MissionPlan plan;
    plan.EnsureTeam(0);
    BriefingMap map;
    map.Build(BriefingMode::Map, {}, &plan, {});
    EXPECT_FALSE(map.PlacePoint({0, 0, 0}));
    EXPECT_TRUE(plan.Teams[0].Points.empty());
}

TEST(MissionText, PlayersReadNamesOfMapsNotFiles) {
    EXPECT_EQ(MapName("LanternHillSnow"), "Lantern Hill Snow");
    // A name that already has spaces gets no more of them.
    EXPECT_EQ(MapName("My Map 2"), "My Map 2");
}
