/*
 * Puts damaged, misshapen or too new JSON where the game keeps its campaign, course records,
 * settings and key rebinds, then checks what loading and saving make of it. Loading goes back to
 * the previous save where there is one and reports failure where there is none. Saving must leave
 * the unreadable text beside the new file, under the same name with ".unread" added. The tests
 * share one folder, which is emptied before each of them.
 */
#include "Controls/Rebinds.h"
#include "Core/Files.h"
#include "Core/Paths.h"
#include "Input/InputSystem.h"
#include "Menus/CampaignProgress.h"
#include "Missions/CourseRecords.h"
#include "Settings/SettingsFile.h"

#include <gtest/gtest.h>

#include <limits>

// What the player has done and chosen outlives files that this build can't read.

namespace {

// The first text breaks off inside a key and is no JSON at all; the second is well formed and
// fails by its version alone.
constexpr const char *kBroken = R"({"version": 1, "missi)", *kNewer = R"({"version": 99, "missions": {}})";
// The last two parse as JSON. One has its missions under a misspelt key, the other has a list
// where an object belongs, so a successful parse must not count as a successful load.
constexpr const char* kDamaged[] = {kBroken, R"({"version": 1, "mission": {"first": {"done": true}}})",
                                    R"({"version": 1, "missions": [{"done": true}], "courses": []})"};

struct PlayerFilesTest : testing::Test {
    PlayerFilesTest() { std::filesystem::remove_all(Folder); }

    // After the folder is emptied nothing here creates it again, so the write has to. A failed
    // ASSERT leaves only this helper; the test itself runs on.
    void Write(const std::filesystem::path& file, std::string_view text) const {
        ASSERT_TRUE(Engine::WriteFileAtomic(file, text, false));
    }
    /// Whether the text is still there, beside the file that took its place.
    static bool IsKept(std::filesystem::path file, std::string_view text) {
        // The suffix goes after the whole name, as in Campaign.json.unread. The path is taken by
        // value, so the caller's stays as it was.
        return Engine::ReadFile(file += ".unread") == text;
    }

    const std::filesystem::path Folder = Engine::GetUserFolder() / "PlayerFiles";
};

} // namespace

TEST_F(PlayerFilesTest, ABrokenCampaignGoesOnFromItsBackup) {
    const std::filesystem::path file = Folder / "Campaign.json";
    CampaignProgress progress;
    progress.Missions["first"] = {.Done = true, .Plays = 1, .BestRank = 2, .BestScore = 4000};
    ASSERT_TRUE(progress.Save(file));
    // The next save turns this state into the backup, so this is what a damaged file falls back
    // to; the play of "second" is lost with it.
    const CampaignProgress before = progress;
    progress.CountPlay("second");
    ASSERT_TRUE(progress.Save(file));
    for (const char* text : kDamaged) {
        SCOPED_TRACE(text);
        Write(file, text);
        EXPECT_TRUE(progress.Load(file));
        EXPECT_EQ(progress, before);
        // A launched mission saves twice.
        EXPECT_TRUE(progress.Save(file) && progress.Save(file));
        EXPECT_TRUE(IsKept(file, text));
        // Otherwise the copy kept in this round would still lie there in the next one.
        std::filesystem::remove(Folder / "Campaign.json.unread");
        EXPECT_TRUE(progress.Load(file));
        EXPECT_EQ(progress, before);
    }
}

TEST_F(PlayerFilesTest, UnlocksThatCannotBeReadCostNoMission) {
    const std::filesystem::path file = Folder / "Campaign.json";
    Write(file, R"({"version": 1, "missions": {"first": {"done": true}}, "unlocks": "chassis:Medium"})");
    CampaignProgress progress;
    EXPECT_TRUE(progress.Load(file));
    EXPECT_TRUE(progress.IsDone("first"));
    EXPECT_TRUE(progress.Unlocks.empty());
}

TEST_F(PlayerFilesTest, BrokenCourseRecordsGoOnFromTheirBackup) {
    const std::filesystem::path file = Folder / "Courses.json";
    CourseRecords records;
    records.Record("Yard", 60, 900, 1, true);
    ASSERT_TRUE(records.Save(file) && records.Save(file));
    const CourseRecords before = records;
    Write(file, kBroken);
    EXPECT_TRUE(records.Load(file));
    EXPECT_EQ(records, before);
    EXPECT_TRUE(records.Save(file) && records.Save(file));

    // Without a "courses" key the file still counts as readable, so the older records in the
    // backup must not replace it.
    Write(file, R"({"version": 1})");
    EXPECT_TRUE(records.Load(file)) << "whole, but nothing was ever finished";
    EXPECT_TRUE(records.Courses.empty());
    std::filesystem::remove(file);
    EXPECT_FALSE(records.Load(file)) << "who removes it wants to begin anew";
}

TEST_F(PlayerFilesTest, WhatCannotBeReadStaysBesideTheNewFile) {
    for (const char* text : {kBroken, kNewer}) {
        SCOPED_TRACE(text);
        // A backup left by the first text would let the loads of the second succeed.
        std::filesystem::remove_all(Folder);

        const std::filesystem::path campaign = Folder / "Campaign.json";
        Write(campaign, text);
        CampaignProgress progress;
        EXPECT_FALSE(progress.Load(campaign));
        EXPECT_TRUE(progress.Save(campaign) && progress.Save(campaign));
        EXPECT_TRUE(IsKept(campaign, text));

        const std::filesystem::path courses = Folder / "Courses.json";
        Write(courses, text);
        CourseRecords records;
        EXPECT_FALSE(records.Load(courses));
        EXPECT_TRUE(records.Save(courses) && records.Save(courses));
        EXPECT_TRUE(IsKept(courses, text));

        const std::filesystem::path settings = Folder / "Settings.json";
        Write(settings, text);
        Engine::SettingsFile file;
        file.Enabled = true;
        EXPECT_FALSE(file.Load(settings));
        file.Document.Set("volume", 1);
        file.SaveNow();
        file.Document.Set("volume", 2);
        file.SaveNow();
        EXPECT_TRUE(IsKept(settings, text));

        const std::filesystem::path rebinds = RebindFilePath(Folder, "Classic");
        Write(rebinds, text);
        Engine::InputSystem input;
        // Nothing is loaded first here, so the save must notice by itself that it would replace a
        // text it can't read.
        EXPECT_TRUE(SaveRebinds(input, "Classic", Folder));
        EXPECT_TRUE(IsKept(rebinds, text));
    }
}

TEST_F(PlayerFilesTest, TheCountOfPlaysStaysAtItsLimit) {
    constexpr int kMost = std::numeric_limits<int>::max();
    CampaignProgress progress;
    progress.Missions["first"].Plays = kMost;
    // One more would overflow a signed int, which is undefined in C++.
    progress.CountPlay("first");
    EXPECT_EQ(progress.Missions["first"].Plays, kMost);
}
