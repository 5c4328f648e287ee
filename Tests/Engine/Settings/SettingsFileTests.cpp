/*
 * Exercises loading, migrating and saving of the settings document against real files in a folder
 * per test. A load parses the file, falls back to its backup and migrates older versions; a save
 * happens at once with SaveNow, or in the background after SavePeriodically has seen the document
 * rest. The tests drive time through the step they pass in, and poll the disk where a background
 * write has to finish.
 */
#include "Settings/SettingsFile.h"

#include "Core/Files.h"

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <thread>

using namespace Engine;

namespace {

class SettingsFileTest : public testing::Test {
protected:
    SettingsFileTest() {
        std::filesystem::remove_all(Folder);
        // While this is off nothing is written, as the end of SavesAChangeOnceItRests shows.
        Settings.Enabled = true;
    }
    ~SettingsFileTest() override { std::filesystem::remove_all(Folder); }

    bool Load(const char* text) {
        EXPECT_TRUE(WriteFileAtomic(File, text, false));
        return Settings.Load(File);
    }

    // The name of the running test keeps tests apart that run at the same time in several
    // processes. File is built from Folder and so must be declared after it.
    const std::filesystem::path Folder =
        std::filesystem::path(testing::TempDir()) /
        (std::string("settings-") + testing::UnitTest::GetInstance()->current_test_info()->name());
    const std::filesystem::path File = Folder / "Settings.json";
    SettingsFile Settings;
};

TEST_F(SettingsFileTest, FallsBackToTheDefaults) {
    EXPECT_FALSE(Settings.Load(File));
    // Refused are broken JSON, a document that is no object, a version above 3, and versions that
    // aren't whole numbers. The document must end up empty rather than keep what an earlier load
    // left.
    for (const char* text : {"{", "[1]", R"({"version": 4})", R"({"version": 2.5})", R"({"version": "3"})"}) {
        EXPECT_FALSE(Load(text)) << text;
        EXPECT_TRUE(Settings.Document.AsObject().empty()) << text;
    }
    EXPECT_TRUE(Load(R"({"version": 3, "window": {}})"));
}

TEST_F(SettingsFileTest, ABrokenFileCostsOnlyItsLastChange) {
    ASSERT_TRUE(Load(R"({"version": 3, "volume": 1})"));
    Settings.Document.Set("volume", 2);
    // This save makes the file with volume 1 the backup, and the file itself now holds volume 2.
    Settings.SaveNow();
    const std::string whole = *ReadFile(File);
    for (int round = 0; round < 2; ++round) { // the broken half must not take the backup's place either
        EXPECT_TRUE(Load(whole.substr(0, whole.size() / 2).c_str()));
        EXPECT_EQ(Settings.Document.Find("volume")->AsInt(), 1);
        // Saving right after the recovery is the moment when the cut file could replace the good
        // backup. The second round would then find no volume 1.
        if (round == 0) Settings.SaveNow();
    }
    EXPECT_TRUE(std::filesystem::exists(Folder / "Settings.json.unread"));
}

TEST_F(SettingsFileTest, MigratesOlderVersions) {
    int told = 0;
    Settings.Migrate = [&](JsonValue& document, int version) {
        told = version;
        document.Set("moved", true);
    };
    // A document without a version counts as version 1.
    EXPECT_TRUE(Load(R"({"mine": 1})"));
    EXPECT_EQ(told, 1);
    EXPECT_EQ(SettingsFile::Serialize(Settings.Document),
              JsonValue::Parse(R"({"version": 3, "mine": 1, "moved": true})")->Dump());
    told = 0;
    EXPECT_TRUE(Load(R"({"version": 3})"));
    EXPECT_EQ(told, 0);
}

TEST_F(SettingsFileTest, SavesAChangeOnceItRests) {
    ASSERT_TRUE(Load(R"({"version": 3, "unknown": {"kept": [1]}})"));
    const auto text = [&] { return *ReadFile(File); };
    const std::string original = text();

    // Saves go on in the background.
    const auto waitForChange = [&](const std::string& before) {
        for (int i = 0; i < 2000 && text() == before; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        Settings.SaveNow(); // with nothing new this only waits
        return text();
    };

    // Equal in meaning, other in form: the file is rewritten once.
    for (int i = 0; i < 5; ++i) Settings.SavePeriodically(0.25f, 1);
    const std::string rewritten = waitForChange(original);
    EXPECT_NE(rewritten, original);
    // The comparison is with the text last saved, not with the disk, so a deleted file isn't
    // written again while the document stays the same.
    std::filesystem::remove(File);
    for (int i = 0; i < 9; ++i) Settings.SavePeriodically(0.25f, 1);
    Settings.SaveNow();
    EXPECT_FALSE(std::filesystem::exists(File)) << "nothing new to write";
    ASSERT_TRUE(WriteFileAtomic(File, rewritten, false));

    Settings.Document.Set("volume", 1);
    for (int i = 0; i < 4; ++i) Settings.SavePeriodically(0.25f, 1);
    // The second change restarts the count. Eight calls have gone by since the first one, yet only
    // the fifth after this line may save.
    Settings.Document.Set("volume", 2);
    for (int i = 0; i < 4; ++i) Settings.SavePeriodically(0.25f, 1);
    EXPECT_EQ(text(), rewritten) << "still changing";
    Settings.SavePeriodically(0.25f, 1);
    const JsonValue saved = *JsonValue::Parse(waitForChange(rewritten));
    EXPECT_EQ(saved.Find("volume")->AsInt(), 2);
    EXPECT_TRUE(saved.Find("unknown"));

    Settings.Document.Set("volume", 3);
    Settings.Enabled = false;
    Settings.SaveNow();
    EXPECT_EQ(JsonValue::Parse(text())->Find("volume")->AsInt(), 2);
    Settings.Enabled = true;
    // The document hasn't changed since the refused save, but it still differs from what was last
    // written.
    Settings.SaveNow();
    EXPECT_EQ(JsonValue::Parse(text())->Find("volume")->AsInt(), 3);
    EXPECT_TRUE(std::filesystem::exists(Folder / "Settings.json.bak"));
}

TEST_F(SettingsFileTest, TriesAgainOnlyWhatHasChanged) {
    // A directory in the file's place makes each write fail, whatever rights the user has.
    std::filesystem::create_directories(File); // where the file should go
    Settings.Load(File);
    // The condition is tested before each step and once more at the end, so a single step is
    // enough if it brings the result.
    const auto goOn = [&](int steps, const auto& isDone) {
        for (int i = 0; i < steps && !isDone(); ++i) {
            Settings.SavePeriodically(0.25f, 1);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return isDone();
    };
    const auto isSaved = [&] { return std::filesystem::is_regular_file(File); };
    EXPECT_TRUE(goOn(2000, [&] { return Settings.Untold; }));
    Settings.Untold = false;
    Settings.Document.Set("volume", 1);
    // This fails again, but the player was already told of it, so the flag must stay down.
    Settings.SaveNow();
    EXPECT_FALSE(Settings.Untold) << "he knows";
    std::filesystem::remove(File);
    // The way is free now. Still, fifty steps, 12.5 seconds of the file's own time, must not
    // repeat an attempt with the same content.
    EXPECT_FALSE(goOn(50, isSaved)) << "nothing has changed";
    Settings.Document.Set("volume", 2);
    EXPECT_TRUE(goOn(2000, isSaved));

    // A change that couldn't be saved, taken back and made again.
    std::filesystem::remove(File);
    std::filesystem::create_directories(File);
    Settings.Document.Set("volume", 3);
    EXPECT_TRUE(goOn(2000, [&] { return Settings.Untold; }));
    Settings.Document.Set("volume", 2);
    EXPECT_TRUE(goOn(1, [&] { return !Settings.Untold; })) << "nothing is unsaved";
    std::filesystem::remove(File);
    // Volume 3 is also the content that failed last. Going back to the saved 2 has to forget that
    // failure, or this change would never be tried.
    Settings.Document.Set("volume", 3);
    EXPECT_TRUE(goOn(2000, isSaved));
}

} // namespace
