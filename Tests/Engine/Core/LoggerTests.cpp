/*
 * Tests the log files, the removal of old ones, and the command line options that steer both. The
 * logger tests write to a temporary folder and read the finished files back, which needs a Flush
 * or Shutdown first, since lines may still be on their way. Two tests need a second process: a
 * forked one stands for another running program, and a new run of this test binary gets its own
 * command line. The last tests cover the sorting of arguments and the detection of unattended
 * runs.
 */
#include "Core/CommandLine.h"
#include "Core/Log.h"
#include "Support/TemporaryFolder.h"

#include <gmock/gmock.h>

#include <csignal>
#include <thread>

#include <sys/wait.h>
#include <unistd.h>

namespace Engine {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::MatchesRegex;

struct LoggerTest : testing::Test {
    // Declared first because Options takes its path from here. Members are destroyed in reverse,
    // so the folder also outlives the logger that writes into it.
    const TemporaryFolder Folder;
    LogOptions Options{.Folder = Folder, .ApplicationName = "Test"};
    Logger Log;

    // A file that can't be opened gives no lines.
    std::vector<std::string> Lines(const std::filesystem::path& file) const {
        std::vector<std::string> lines;
        std::ifstream stream(file);
        for (std::string line; std::getline(stream, line);) lines.push_back(line);
        return lines;
    }

    void Warn(std::string text) { Log.Write(LogLevel::Warn, LogCategory::Game, std::move(text)); }
};

TEST_F(LoggerTest, EarlyLinesComeFirstAndRepeatsAreFolded) {
    // Written before there is a file, so it is held back and then goes ahead of the line that
    // names the log file. The General category isn't printed.
    Log.Write(LogLevel::Info, LogCategory::General, "early");
    Log.Open(Options);
    // Kept now, because FilePath is empty after Shutdown.
    const std::filesystem::path file = Log.FilePath();
    // The first of the five is written, and the other four become one line of summary ahead of the
    // next different message.
    for (int i = 0; i < 5; ++i) Warn("again");
    Warn("twice");
    Warn("twice");
    // Fatal lines aren't folded, so both must appear.
    for (int i = 0; i < 2; ++i) Log.Write(LogLevel::Fatal, LogCategory::Game, "fatal");
    std::thread([&] { Warn("from a thread"); }).join();
    Log.Shutdown();
    EXPECT_EQ(Log.FilePath(), "");

    EXPECT_THAT(Lines(file),
                ElementsAre(MatchesRegex("....-..-.. ..:..:..\\.... \\[ *[0-9.]+\\] \\[INFO \\] early"),
                            EndsWith("] [INFO ] [Core] Log file: " + file.string()), EndsWith("] [WARN ] [Game] again"),
                            EndsWith("] [WARN ] [Game] (previous message repeated 4 more times)"),
                            EndsWith("] [WARN ] [Game] twice"),
                            EndsWith("] [WARN ] [Game] (previous message repeated 1 more time)"),
                            EndsWith("] [FATAL] [Game] fatal"), EndsWith("] [FATAL] [Game] fatal"),
                            MatchesRegex(".*\\] \\[WARN \\] \\[Game\\] \\[T:[0-9]+\\] from a thread")));
}

TEST_F(LoggerTest, ALongLogContinuesInParts) {
    Options.PartSizeBytes = 200;
    Log.Open(Options);
    // Has to be asked before the long line, since FilePath moves on to the new part.
    const std::filesystem::path first = Log.FilePath();
    Warn("one line that is long enough to go past the limit of a hundred bytes, with its date");
    Warn("two");
    Log.Flush();
    const std::filesystem::path second = Log.FilePath();
    EXPECT_EQ(second.filename(), first.stem().string() + "_part2.log");
    // A new part opens with a bare line that names the part before it. The long line went past the
    // 200 bytes, so "two" is the first message here.
    EXPECT_THAT(Lines(second), ElementsAre("Log continued from " + first.filename().string(), EndsWith("two")));
}

TEST_F(LoggerTest, NoLineIsLostBetweenThreadsAndOpening) {
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([this, thread] {
            // The texts all differ, so none is folded away: 4 * 500 lines and the one that names
            // the log file make 2001. Some may be written before Open and some after it.
            for (int i = 0; i < 500; ++i) Warn(fmt::format("{}:{}", thread, i));
        });
    Log.Open(Options);
    for (std::thread& thread : threads) thread.join();
    Log.Flush();
    EXPECT_EQ(Lines(Log.FilePath()).size(), 2001u);
}

TEST_F(LoggerTest, OldSessionsGoWithAllTheirParts) {
    const auto make = [&](const char* name, int daysOld) {
        // At 1000 bytes apiece, the bytes removed also tell the number of files.
        const std::filesystem::path file = Folder.Write(name, std::string(1000, 'x'));
        std::filesystem::last_write_time(file, std::filesystem::file_time_type::clock::now() -
                                                   std::chrono::hours(24 * daysOld));
    };
    make("Test_4.log", 1);
    make("Test_3.log", 2);
    make("Test_2.log", 3);
    make("Test_2_part2.log", 3);
    make("Test_1.log", 20);
    make("other.txt", 99);
    // Keeps sessions 4 and 3. Session 2 goes with both its files, and session 1 makes three.
    // other.txt isn't named like a log, so its age doesn't matter.
    Options.SessionsKept = 2;
    const RemovedLogs removed = CleanOldLogs(Options);
    EXPECT_EQ(removed.Files, 3);
    EXPECT_EQ(removed.Bytes, 3000u);
    EXPECT_TRUE(std::filesystem::exists(Folder / "Test_3.log"));
    EXPECT_TRUE(std::filesystem::exists(Folder / "other.txt"));

    // Two logs of 1000 bytes are left, so one has to go. It must be the older Test_3, or the next
    // cleaning would find two files past their age.
    Options.MaximumTotalBytes = 1500;
    EXPECT_EQ(CleanOldLogs(Options).Files, 1);
    Options.MaximumAgeDays = 0; // Means one day.
    make("Test_4.log", 2);
    EXPECT_EQ(CleanOldLogs(Options).Files, 1);

    // The log of a running program stays, whatever its age. One with this run's own number is a dead run's.
    const pid_t other = fork();
    // The child just sleeps until it is killed. The _exit keeps it from running on into the rest
    // of the test.
    if (other == 0) {
        pause();
        _exit(0);
    }
    // The number in a log's name is matched with the ids of running processes.
    make(fmt::format("Test_{}.log", other).c_str(), 99);
    make(fmt::format("Test_{}.log", getpid()).c_str(), 99);
    EXPECT_EQ(CleanOldLogs(Options).Files, 1);
    EXPECT_TRUE(std::filesystem::exists(Folder / fmt::format("Test_{}.log", other)));
    // Reached even when a check above fails, as those don't return early. The waitpid then
    // collects the dead child.
    kill(other, SIGKILL);
    waitpid(other, nullptr, 0);
}

TEST(LogNames, AreFoundInAnyCase) {
    EXPECT_EQ(ParseLogLevel("Warning"), LogLevel::Warn);
    EXPECT_EQ(ParseLogLevel("FATAL"), LogLevel::Fatal);
    // Case is ignored but spaces aren't.
    EXPECT_EQ(ParseLogLevel("info "), std::nullopt);
    EXPECT_EQ(ParseLogCategory("physics"), LogCategory::Physics);
    EXPECT_EQ(ParseLogCategory("bogus"), std::nullopt);
}

// Runs in a process of its own, which has the options on its command line.
TEST(LogOptions, DISABLED_OfThisProcess) {
    LogOptions options;
    ReadLogOptions(options);
    // The command line gives the level twice, Warning and then info, and the first one holds.
    EXPECT_EQ(options.DefaultLevel, LogLevel::Warn);
    EXPECT_EQ(options.CategoryLevels[static_cast<int>(LogCategory::Physics)], LogLevel::Trace);
    EXPECT_EQ(options.CategoryLevels[static_cast<int>(LogCategory::UI)], LogLevel::Error);
    // "game" was given without a level and stays unset. The unknown category is passed over
    // without disturbing the others.
    EXPECT_EQ(options.CategoryLevels[static_cast<int>(LogCategory::Game)], std::nullopt);
    // -3 is raised to 0, "2x" counts as 2 megabytes, and "soon" as 0 days.
    EXPECT_EQ(options.SessionsKept, 0);
    EXPECT_EQ(options.MaximumTotalBytes, 2u << 20);
    EXPECT_EQ(options.MaximumAgeDays, 0);
}

TEST(LogOptions, ComeFromTheCommandLine) {
    // The link leads to the running test binary, wherever it was built.
    const std::string program = std::filesystem::read_symlink("/proc/self/exe").string();
    // The filter picks the disabled test alone, so the new process doesn't come back here. Its
    // exit code is 0 only when that test passes. The quotes keep a path with spaces in one piece.
    EXPECT_EQ(std::system(("'" + program +
                           "' --gtest_also_run_disabled_tests --gtest_filter=LogOptions.DISABLED_OfThisProcess"
                           " --log-level=Warning --log-level=info --log=physics:trace,ui:error,bogus:info,game"
                           " --log-keep=-3 --log-max-mb=2x --log-max-days=soon")
                              .c_str()),
              0);
}

TEST(CommandLine, SortsOutUnknownAndMergedArguments) {
    using Texts = std::vector<std::string>;
    // Merged arguments have a space, tab or comma right before a further "--", as in "--volume=1
    // --mute". Without such a separator "--log--mute" is merely unknown. Names must match in full,
    // so "--log-levels" doesn't pass for "--log-level".
    const Texts arguments = {"--log=x",     "--log-levels", "--log-level=info", "--volume=1 --mute", "--volume,--mute",
                             "--log--mute", "plain",        "--volume\t--x",    "a-- b--log --log",  "--volume"};
    const ArgumentCheck check = ClassifyArguments(arguments, Texts{"--log", "--log-level", "--volume"});
    EXPECT_EQ(check.Merged, (Texts{"--volume=1 --mute", "--volume,--mute", "--volume\t--x", "a-- b--log --log"}));
    EXPECT_EQ(check.Unknown, (Texts{"--log-levels", "--log--mute", "plain"}));
}

TEST(CommandLine, KnowsUnattendedRuns) {
    using Texts = std::vector<std::string>;
    // One such option among the arguments is enough, and a value after the "=" doesn't matter.
    EXPECT_TRUE(HasUnattendedOption(Texts{"x", "--capture-video=clip"}));
    EXPECT_TRUE(HasUnattendedOption(Texts{"--showcase"})) << "a dialog would lie over its films";
    EXPECT_FALSE(HasUnattendedOption(Texts{"--captures", "--frames=3"}));
    const char* kName = "MIREVAULT_UNATTENDED";
    // An empty value and "0" count as not set, but "00" does count as set.
    for (const auto& [value, expected] : {std::pair("0", false), {"", false}, {"00", true}, {"yes", true}}) {
        setenv(kName, value, 1);
        EXPECT_EQ(UnattendedVariableSet(), expected) << value;
    }
    // The environment belongs to the whole process, so the variable mustn't stay behind for later
    // tests.
    unsetenv(kName);
    EXPECT_FALSE(UnattendedVariableSet());
}

} // namespace
} // namespace Engine
