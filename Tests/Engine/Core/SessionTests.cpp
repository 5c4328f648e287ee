/*
 * Runs whole sessions in forked children, lets them end cleanly, fail or crash, and examines the
 * log, record and dump they leave in the logs folder. Run does the forking and collects the files
 * of one child; NextStart runs another session, whose log tells how the one before it ended. The
 * runs of a test share the folder, so their order matters: a start that reports a record also
 * removes it.
 */
#include "Core/CrashHandler.h"
#include "Core/Log.h"
#include "Core/Paths.h"
#include "Core/Session.h"
#include "Platform/System/Threads.h"
#include "Support/TemporaryFolder.h"

#include <gmock/gmock.h>

#include <csignal>
#include <cstring>
#include <thread>

#include <sys/wait.h>
#include <unistd.h>

namespace Engine {
namespace {

using testing::ContainsRegex;
using testing::HasSubstr;

/// Each run of the "game" is a process of its own, with an empty user folder for the first.
struct SessionTest : testing::Test {
    // A record left by an earlier test would be reported by the first start of this one.
    void SetUp() override { std::filesystem::remove_all(GetLogsFolder()); }

    struct Ended {
        // The raw status from waitpid, to be read with WIFEXITED, WIFSIGNALED and their like.
        int Status = 0;
        std::string Log;
        SessionRecord Record; ///< Empty when the run left none.
    };

    // The child starts a session and runs the body; the parent waits for it, then finds its files
    // by the process id in their names. A body that returns without EndSession ends with code 0
    // but no clean end.
    template <typename Body>
    static Ended Run(Body body, bool isUnattended = false) {
        // Output still buffered here would be copied into the child and could be printed twice.
        std::fflush(nullptr);
        const pid_t process = fork();
        if (process == 0) {
            if (!std::freopen("/dev/null", "w", stdout)) _exit(99);
            setenv("MIREVAULT_UNATTENDED", isUnattended ? "1" : "0", 1);
            StartSession("Game");
            body();
            // Leaves without the exit handlers and static destructors copied from the parent, and
            // keeps the child from going on with the remaining tests.
            _exit(0);
        }
        Ended ended;
        waitpid(process, &ended.Status, 0);
        for (const auto& entry : std::filesystem::directory_iterator(GetLogsFolder())) {
            const std::string name = entry.path().filename().string();
            // The underscore keeps process 23 from taking the log of process 123.
            if (name.ends_with("_" + std::to_string(process) + ".log")) ended.Log = TextOf(entry.path());
            if (name == "Game_" + std::to_string(process) + ".session") ended.Record = ReadSessionRecord(entry.path());
        }
        return ended;
    }

    static std::string NextStart(bool isUnattended = false) {
        return Run([] { EndSession(0); }, isUnattended).Log;
    }
};

TEST_F(SessionTest, ACleanEndLeavesNoRecord) {
    const Ended run = Run([] { EndSession(0); });
    EXPECT_TRUE(run.Record.empty());
    EXPECT_THAT(run.Log, HasSubstr("=== Game session started "));
    EXPECT_THAT(run.Log, HasSubstr("Logging warnings and errors only from here"));
    EXPECT_THAT(run.Log, testing::Not(HasSubstr("session ended")));
    EXPECT_THAT(NextStart(), testing::Not(HasSubstr("didn't end cleanly")));
}

TEST_F(SessionTest, AFatalErrorIsKeptForTheNextStart) {
    const Ended run = Run([] {
        // A record holds one key=value pair per line, so the line break has to become a space.
        RecordFatalError("two\nlines");
        EndSession(-1);
    });
    EXPECT_EQ(run.Record.at("state"), "error");
    EXPECT_EQ(run.Record.at("reason"), "Fatal error: two lines");
    EXPECT_THAT(NextStart(true), HasSubstr("didn't end cleanly: Fatal error: two lines"));
    // The start before this one used up the record, so the error is told once.
    EXPECT_THAT(NextStart(), testing::Not(HasSubstr("didn't end cleanly")));
}

TEST_F(SessionTest, OnlyTheLatestEndedRunOfThisGameIsReported) {
    const auto write = [](const char* name, const std::string& text) { std::ofstream(GetLogsFolder() / name) << text; };
    // The id and program of this very process make record 5 look like a session that is still
    // running.
    const std::string self =
        "pid=" + std::to_string(getpid()) + "\nexe=" + std::filesystem::read_symlink("/proc/self/exe").string();
    std::filesystem::create_directories(GetLogsFolder());
    // Linux gives out no process ids this high, so this run has surely ended.
    write("1.session", "app=Game\npid=999999999\nstart=2001-01-01 00:00:00\nreason=old\n");
    // The newest ended run of this game: an unreadable id counts as ended, and the log path keeps
    // the "=" within it.
    write("2.session", "app=Game\npid=what\nstart=2002-01-01 00:00:00\nlog=/a=b\n");
    write("3.session", "app=Game\nstart=2000-01-01 00:00:00\n");
    write("4.session", "app=Other\nstart=2003-01-01 00:00:00\n");
    write("5.session", "app=Game\nstart=2004-01-01 00:00:00\n" + self + "\n");
    // The length is given because the text begins with a zero byte, at which a plain string would
    // stop. Without a readable app the file belongs to nobody here and stays.
    write("6.session", std::string("\0=\n=\n\n", 6));

    const std::string log = NextStart();
    EXPECT_THAT(log,
                HasSubstr("The previous Game session (started 2002-01-01 00:00:00) didn't end cleanly: Ended without "
                          "shutting down (killed, hung, or the PC lost power)"));
    EXPECT_THAT(log, HasSubstr("  Its log: /a=b\n"));
    // Older ended runs are cleared away along with the reported one, though the log names just the
    // 2002 run.
    for (const char* name : {"1.session", "2.session", "3.session"})
        EXPECT_FALSE(std::filesystem::exists(GetLogsFolder() / name)) << name;
    for (const char* name : {"4.session", "5.session", "6.session"})
        EXPECT_TRUE(std::filesystem::exists(GetLogsFolder() / name)) << name;
}

TEST_F(SessionTest, ACrashLeavesAStackADumpAndARecord) {
    const auto crash = [](TestCrash way) { return [way] { CrashOnPurpose(way); }; };
    const auto overflow = [] {
        struct Deep {
            // Each call takes more than 4096 bytes of stack, and room is read after the deeper
            // call returns. The frame is therefore still needed during the call, and the frames
            // pile up until the stack ends.
            static int Fall(volatile int* depth) {
                volatile char room[4096];
                room[0] = static_cast<char>(*depth);
                if (++const_cast<int&>(*depth) < 0) return 0;
                return Fall(depth) + room[0];
            }
        };
        volatile int depth = 0;
        Deep::Fall(&depth);
    };
    const struct {
        std::function<void()> Body;
        int Signal; ///< 0: ends with exit code 3.
        // A regular expression, hence the escaped brackets; it has to match both the log and the
        // reason in the record.
        const char* Text;
        const char* Frame;
    } kCases[] = {
        {crash(TestCrash::AccessViolation), SIGSEGV, "Access violation \\(0xC0000005\\) at .*: writing address 0x0",
         "CrashOnPurpose"},
        {crash(TestCrash::Terminate), 0, "std::terminate \\(an exception escaped", "CrashOnPurpose"},
        {crash(TestCrash::PureCall), 0, "Pure virtual function call", "CrashOnPurpose"},
        {crash(TestCrash::Abort), 0, "abort\\(\\) called", "CrashOnPurpose"},
        {[] { std::thread([] { throw std::runtime_error("escaped"); }).join(); }, 0, "std::terminate",
         "ACrashLeavesAStack"},
        {[] {
             // Calls a function that isn't there, which leaves the unwinder without a place to begin.
             void (*volatile nowhere)() = nullptr;
             nowhere();
         },
         SIGSEGV, "Access violation \\(0xC0000005\\) at 0x0: executing address 0x0", "ACrashLeavesAStack"},
        {overflow, SIGSEGV, "Stack overflow \\(0xC00000FD\\)", "Fall"},
        {[overflow] {
             std::thread([overflow] {
                 // On Linux an alternate signal stack belongs to one thread, so an overflow here
                 // is a different case from one on the main thread.
                 Platform::BeginThread("Deep");
                 overflow();
             }).join();
         },
         SIGSEGV, "Stack overflow \\(0xC00000FD\\)", "Fall"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.Text);
        const Ended run = Run(c.Body);
        // Faults must end the child by their own signal, as the parent of a crashed program
        // expects; the other ways end with code 3.
        if (c.Signal)
            EXPECT_TRUE(WIFSIGNALED(run.Status) && WTERMSIG(run.Status) == c.Signal) << run.Status;
        else
            EXPECT_TRUE(WIFEXITED(run.Status) && WEXITSTATUS(run.Status) == 3) << run.Status;
        EXPECT_THAT(run.Log, ContainsRegex(std::string("CRASH: ") + c.Text));
        // The function has to be among the first ten frames, #00 to #09.
        EXPECT_THAT(run.Log, ContainsRegex(std::string("#0[0-9] CoreTests!.*") + c.Frame));
        // Stops here if there is no dump, since the lookup below would throw.
        ASSERT_TRUE(run.Record.contains("dump")) << run.Log;
        EXPECT_EQ(run.Record.at("state"), "crashed");
        EXPECT_THAT(run.Record.at("reason"), ContainsRegex(std::string("Crash: ") + c.Text));
        // MDMP is the signature at the start of a minidump.
        EXPECT_TRUE(TextOf(run.Record.at("dump")).starts_with("MDMP"));
    }
    const std::string log = NextStart();
    // The loop's last case was a stack overflow, so that is the run to be reported.
    EXPECT_THAT(log, HasSubstr("didn't end cleanly: Crash: Stack overflow"));
    EXPECT_THAT(log, HasSubstr(", crash dump: "));
}

TEST_F(SessionTest, ACrashInsideTheLogStillLeavesItsRecord) {
    const Ended run = Run([] {
        // Threads that log without pause hold the queue most of the time.
        for (int i = 0; i < 3; ++i)
            std::thread([] {
                for (int n = 0;; ++n) Log(LogLevel::Warn, LogCategory::Game, "line {}", n);
            }).detach();
        // Run waits without a time limit, so a crash handler stuck on the log's queue would show
        // as a test that never ends.
        CrashOnPurpose(TestCrash::AccessViolation);
    });
    EXPECT_EQ(run.Record.at("state"), "crashed");
}

TEST_F(SessionTest, OnlyTheNewestDumpsAreKept) {
    const std::filesystem::path folder = GetLogsFolder() / "Crashes";
    std::filesystem::create_directories(folder);
    for (int i = 0; i < 7; ++i) {
        const std::filesystem::path dump = folder / (std::to_string(i) + ".dmp");
        std::ofstream(dump) << i;
        // Dump i is i hours old, so 0 is the newest and 0 to 4 are the five to keep. The time is
        // set once the stream has closed, as writing would renew it.
        std::filesystem::last_write_time(dump, std::filesystem::file_time_type::clock::now() - std::chrono::hours(i));
    }
    TrimCrashDumps();
    EXPECT_TRUE(std::filesystem::exists(folder / "4.dmp"));
    EXPECT_FALSE(std::filesystem::exists(folder / "5.dmp"));
    EXPECT_FALSE(std::filesystem::exists(folder / "6.dmp"));
}

} // namespace
} // namespace Engine
