/*
 * Covers the path of a problem report: masking the user's name, gathering files by the form's
 * choices, packing them into a zip archive and reading what the upload program said. The archive
 * is compared byte by byte, the report by the set of files in its folder. The report tests share
 * the program's log and save folders and its session state, so their fixture sets these up anew
 * each time.
 */
#include "Core/Files.h"
#include "Core/Paths.h"
#include "Core/Session.h"
#include "RHI/GpuInfo.h"
#include "Support/TemporaryFolder.h"
#include "Tools/IssueUpload.h"
#include "Tools/ProblemReport.h"
#include "Tools/ReportArchive.h"
#include "Tools/UserNameMask.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <set>

using namespace Engine;
namespace fs = std::filesystem;

namespace {

std::set<std::string> FilesIn(const fs::path& folder) {
    std::set<std::string> files;
    // Folders are left out and paths are relative, so a result can be compared with a plain list
    // whatever the order on the disk.
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder))
        if (entry.is_regular_file()) files.insert(entry.path().lexically_relative(folder).string());
    return files;
}

// ---- The archive ----

TEST(ReportArchive, StoresFilesUnchanged) {
    using namespace std::string_literals;
    const TemporaryFolder folder;
    const fs::path zip = folder / "report.zip";
    std::string error;
    ASSERT_TRUE(WriteReportZip(folder, zip, &error)) << error;
    // An archive without entries is just the end record, a signature of 4 bytes and 18 zeros. The
    // s suffix matters throughout this test, as a plain literal would end at its first zero.
    EXPECT_EQ(TextOf(zip), "PK\5\6"s + std::string(18, '\0'));

    const fs::path file = folder.Write("a/b.txt", "hello");
    // The format counts years from 1980, so an earlier date is raised to 1 January 1980: 0 << 9 |
    // 1 << 5 | 1 = 0x21.
    fs::last_write_time(file, std::chrono::file_clock::from_sys(
                                  std::chrono::sys_seconds{std::chrono::sys_days{std::chrono::year{1975} / 6 / 1}}));
    // The archive lies in the folder that it packs. Neither the earlier archive nor this remainder
    // may appear in the new one.
    folder.Write("report.zip.tmp", "left over");
    ASSERT_TRUE(WriteReportZip(folder, zip, &error)) << error;
    // The version, a name in UTF-8, stored as it is, the format's first day, the sum, the size twice and the name's.
    const std::string entry = "\x14\0\0\x08\0\0\0\0\x21\0\x86\xa6\x10\x36\5\0\0\0\5\0\0\0\7\0\0\0"s;
    // The end record must agree with what precedes it. The directory starts at 0x2a = 42, after a
    // header of 30, the name of 7 and the data of 5 bytes, and is 4 + 2 + 26 + 14 + 7 = 53 = 0x35
    // bytes long.
    EXPECT_EQ(TextOf(zip), "PK\3\4"s + entry + "a/b.txthello" + "PK\1\2\x14\0"s + entry + std::string(14, '\0') +
                               "a/b.txt" + "PK\5\6\0\0\0\0\1\0\1\0\x35\0\0\0\x2a\0\0\0\0\0"s);
    EXPECT_FALSE(fs::exists(folder / "report.zip.tmp"));

    // 5 November 2024, 21:30:04 in local time, since tm counts months from 0 and years from 1900.
    // The -1 leaves daylight saving to mktime.
    std::tm evening{
        .tm_sec = 4, .tm_min = 30, .tm_hour = 21, .tm_mday = 5, .tm_mon = 10, .tm_year = 124, .tm_isdst = -1};
    fs::last_write_time(
        file, std::chrono::file_clock::from_sys(std::chrono::sys_seconds{std::chrono::seconds{std::mktime(&evening)}}));
    ASSERT_TRUE(WriteReportZip(folder, zip, &error)) << error;
    // Reads a little-endian 16-bit number. The casts keep a byte above 127 from becoming negative
    // before the shift.
    const auto word = [text = TextOf(zip)](std::size_t at) {
        return static_cast<std::uint8_t>(text[at]) | static_cast<std::uint8_t>(text[at + 1]) << 8;
    };
    // The header holds the time at offset 10 and the date at 12. Seconds are kept in steps of two,
    // so 4 is stored as 2.
    EXPECT_EQ(word(10), 21 << 11 | 30 << 5 | 4 / 2);
    EXPECT_EQ(word(12), (2024 - 1980) << 9 | 11 << 5 | 5);
}

TEST(ReportArchive, KeepsTheOldOneWhenItFails) {
    const TemporaryFolder folder;
    const fs::path zip = folder.Write("report.zip", "old");
    const fs::path huge = folder.Write("huge.dmp", "");
    // Five GiB don't fit the format's 32-bit sizes.
    fs::resize_file(huge, 5ull << 30); // takes no room on the disk
    std::string error;
    EXPECT_FALSE(WriteReportZip(folder, zip, &error));
    EXPECT_EQ(error, "The report is over 4 GB");
    // A failed attempt leaves no temporary file behind either.
    EXPECT_EQ(FilesIn(folder), (std::set<std::string>{"huge.dmp", "report.zip"}));
    EXPECT_EQ(TextOf(zip), "old");

    EXPECT_FALSE(WriteReportZip(folder / "gone", zip, &error));
    EXPECT_THAT(error, testing::StartsWith("Can't list "));
}

// ---- Names in paths ----

TEST(UserNameMask, HidesTheNameInPathsOnly) {
    const UserNameMask mask("max");
    // The name has to be a whole part of a path: a lone word and the longer /max-speed stay. It
    // gets one star per letter, so lengths don't change.
    EXPECT_EQ(mask.Apply("/home/max/.local: max speed, /max-speed, \"C:\\Users\\max\" /home/max"),
              "/home/***/.local: max speed, /max-speed, \"C:\\Users\\***\" /home/***");
    EXPECT_EQ(UserNameMask("").Apply("/home//a"), "/home//a");

    const TemporaryFolder folder;
    std::string bytes(1 << 20, 'x'); // the name lies across the border of two blocks
    bytes.replace(bytes.size() - 3, 3, "/ma");
    bytes += "x/ ";
    // The same name with two bytes per character, as UTF-16 text in a memory dump has it. It also
    // ends with the file, with no separator after it.
    for (const char character : std::string("/max")) bytes += {character, '\0'};
    ASSERT_TRUE(mask.CopyFile(folder.Write("from", bytes), folder / "to"));
    const std::string copy = TextOf(folder / "to");
    ASSERT_EQ(copy.size(), bytes.size());
    // The length is given because the text contains zeros: 6 bytes for the first name with its
    // slashes and blank, 8 for the wide one.
    EXPECT_EQ(copy.substr(copy.size() - 14), std::string("/***/ /\0*\0*\0*\0", 14));
    EXPECT_FALSE(mask.CopyFile(folder / "gone", folder / "copy"));
    EXPECT_FALSE(fs::exists(folder / "copy"));
}

TEST(UserNameMask, FindsTheName) {
    // Copied into a string, since setenv may invalidate the pointer that getenv returned. The
    // variable belongs to the whole process and is put back at the end.
    const std::string home = std::getenv("HOME") ? std::getenv("HOME") : "";
    // The slash at the end must not make the last part of the path, and so the name, empty.
    setenv("HOME", "/home/anna/", 1);
    EXPECT_EQ(UserNameMask().Apply("/home/anna/x"), "/home/****/x");
    unsetenv("HOME");
    setenv("USERPROFILE", "C:\\Users\\bert", 1);
    EXPECT_EQ(UserNameMask().Apply("C:\\Users\\bert\\x"), "C:\\Users\\****\\x");
    unsetenv("USERPROFILE");
    if (!home.empty()) setenv("HOME", home.c_str(), 1);
}

// ---- The report ----

class ProblemReportTest : public testing::Test {
protected:
    ProblemReportTest() {
        for (const fs::path& folder : {GetLogsFolder(), GetSavedFolder(), GetUserFolder() / "Saves"})
            fs::remove_all(folder);
        int age = 0;
        // One hour lies between neighbours, the newest first, so the order of this list decides
        // which logs are the previous ones. Files named _part2 belong to the session of the log
        // before them.
        for (const char* name : {"now.log", "now_part2.log", "crash.log", "b.log", "b_part2.log", "a.log"})
            WriteOlder(GetLogsFolder() / name, ++age);
        for (const char* name : {"Settings.json", "Settings.json.bak", "Input/Classic.json", "Campaign.json",
                                 "Courses.json", "Plans/Mine.plan.json"})
            WriteOlder(GetSavedFolder() / name, ++age);
        for (const char* name : {"new.save.json", "old.save.json"}) WriteOlder(GetUserFolder() / "Saves" / name, ++age);
        // This marks now.log as the running session, so it isn't counted among the previous logs.
        GetSessionState().LogFile = GetLogsFolder() / "now.log";
        for (const char* name : {"screenshot_ui.png", "screenshot.png"}) Folder.Write(name, "picture");
    }
    // The session state is global and would otherwise point later tests to a log of this one.
    ~ProblemReportTest() override { GetSessionState().LogFile.clear(); }

    static void WriteOlder(const fs::path& file, int hours) {
        // ASSERT_TRUE returns from its function and so works in a void one, but not in the
        // constructor that calls this.
        ASSERT_TRUE(WriteFileAtomic(file, "text", false));
        fs::last_write_time(file, fs::file_time_type::clock::now() - std::chrono::hours(hours));
    }

    std::set<std::string> Save(const ProblemForm& form) {
        std::string error;
        EXPECT_TRUE(SaveProblemReport(Folder, form, Facts, &error)) << error;
        return FilesIn(Folder);
    }

    const TemporaryFolder Folder;
    // Facts is built from Gpu, so Gpu has to be declared first.
    RHI::GpuInfo Gpu;
    ProblemFacts Facts{Gpu, JsonValue::MakeObject(), JsonValue::MakeObject(), std::nullopt};
};

TEST_F(ProblemReportTest, HoldsWhatItsFormSays) {
    // Two previous sessions are crash.log and both parts of b; a.log is the third and stays out.
    // Of the saved games just the newest comes along, and the settings' backup, the courses and
    // the plans aren't taken.
    EXPECT_EQ(Save({.Title = "Stuck", .PreviousLogs = 2}),
              (std::set<std::string>{"issue.md", "logs/b.log", "logs/b_part2.log", "logs/crash.log", "logs/now.log",
                                     "logs/now_part2.log", "perf.json", "report.json", "saved/Campaign.json",
                                     "saved/Input/Classic.json", "saved/Settings.json", "saved/new.save.json",
                                     "screenshot.png", "screenshot_ui.png", "settings.json", "system.json"}));
    const std::string issue = TextOf(Folder / "issue.md");
    EXPECT_THAT(issue, testing::HasSubstr("## What happened\n\n(not described)\n\n"));
    EXPECT_THAT(issue, testing::HasSubstr("\n- `logs/crash.log` (0 KB)"));
    const JsonValue summary = *JsonValue::Parse(TextOf(Folder / "report.json"));
    EXPECT_EQ(summary.Find("type")->AsString(), "Bug");
    EXPECT_EQ(summary.Find("labels")->AsArray().size(), 1u);
}

TEST_F(ProblemReportTest, HoldsNoMore) {
    Save({.Title = "Stuck"}); // as if its last file had not been written
    // Written into the same folder, so whatever the first report and the fixture's screenshots
    // left there has to be removed.
    EXPECT_EQ(Save({.Title = "Stuck",
                    .Type = 3,
                    .SessionLog = false,
                    .Screenshots = false,
                    .SystemInfo = false,
                    .SettingsAndSave = false,
                    .Performance = false}),
              (std::set<std::string>{"issue.md", "report.json"}));
    EXPECT_THAT(TextOf(Folder / "issue.md"), testing::HasSubstr("- **Command line:** `"))
        << "whoever looks into it must know the machine";
    EXPECT_EQ(JsonValue::Parse(TextOf(Folder / "report.json"))->Find("labels")->AsArray()[1].AsString(), "performance");
}

TEST_F(ProblemReportTest, CountsTheCrashedLogApart) {
    // Any existing file can stand for the dump, because it is stored as crash.dmp whatever its
    // name was.
    Facts.CrashedSession = {.LogFile = GetLogsFolder() / "crash.log", .CrashDump = GetLogsFolder() / "a.log"};
    ProblemForm form{.Title = "Crash",
                     .SessionLog = false,
                     .PreviousLogs = 1,
                     .Screenshots = false,
                     .SystemInfo = false,
                     .SettingsAndSave = false,
                     .Performance = false};
    // The crashed log comes as part of the crash and doesn't use up the one previous session, so b
    // follows with both its parts.
    EXPECT_EQ(Save(form), (std::set<std::string>{"crash.dmp", "issue.md", "logs/b.log", "logs/b_part2.log",
                                                 "logs/crash.log", "report.json"}));
    form.CrashFiles = false;
    EXPECT_EQ(Save(form), (std::set<std::string>{"issue.md", "logs/b.log", "logs/b_part2.log", "report.json"}))
        << "a refused log doesn't come as a previous one";
}

TEST_F(ProblemReportTest, SaysWhenItCannotBeWritten) {
    std::string error;
    // A regular file takes the place of the parent folder. Creating the report folder then fails
    // even for a user with all rights.
    const fs::path blocked = Folder.Write("file", "") / "report";
    EXPECT_FALSE(SaveProblemReport(blocked, {.Title = "Stuck"}, Facts, &error));
    EXPECT_EQ(error, "Could not write to " + (blocked / "report.json").string());
}

// ---- Issues made of reports ----

TEST(IssueUpload, TellsWhatCameOfIt) {
    const TemporaryFolder folder;
    // The text has Windows line ends and an empty line; neither may show up in the address or in
    // the message.
    const fs::path log = folder.Write("upload.log", "Signing in\r\n\nISSUE_URL=https://example.org/7\r\n");
    const IssueUpload::Result created = ReadUploadResult(log, 0);
    EXPECT_TRUE(created.IsCreated);
    EXPECT_EQ(created.Address, "https://example.org/7");
    // The exit code outweighs the address: a failed run is no created issue, and the address line
    // isn't quoted in the message.
    EXPECT_EQ(ReadUploadResult(log, 2).Text, "Creating the issue failed (exit code 2):\nSigning in\n");
    // Exit code 0 alone isn't success either, as there is no address to show.
    EXPECT_EQ(ReadUploadResult(folder / "gone", 0).Text, "Creating the issue failed (exit code 0):\n(no output)\n");
    // Of nine lines the last eight are quoted, so the text begins with 2. The 401 adds a hint
    // about the login.
    folder.Write("upload.log", "1\n2\n3\n4\n5\n6\n7\n8\nHTTP 401\n");
    EXPECT_THAT(ReadUploadResult(log, 1).Text, testing::AllOf(testing::HasSubstr("(exit code 1):\n2\n"),
                                                              testing::HasSubstr("The Gitea login has expired")));

    IssueUpload upload;
    EXPECT_FALSE(upload.Start("/no/such/program", folder));
    // The failed start before must leave the object ready for another one.
    ASSERT_TRUE(upload.Start("/bin/ls", folder));
    std::optional<IssueUpload::Result> result;
    while (!(result = upload.Poll())) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    // The program ran to its end but printed no ISSUE_URL line.
    EXPECT_FALSE(result->IsCreated) << "it made no issue";
}

} // namespace
