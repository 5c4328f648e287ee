/*
 * Checks the system layer against the real operating system: it starts processes, locks and maps
 * files in temporary folders, describes code addresses and writes a dump. ExitCodeOf is shared by
 * the child process test and the last crash test, which runs this executable a second time. Signal
 * handling and environment variables belong to the whole process, so tests that change them put
 * them back.
 */
#include "Platform/System/ChildProcess.h"
#include "Platform/System/Crash.h"
#include "Platform/System/Files.h"
#include "Platform/System/Process.h"
#include "Platform/System/Processor.h"
#include "Platform/System/Threads.h"
#include "Support/TemporaryFolder.h"

#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <thread>

#include <sys/wait.h>
#include <unistd.h>

namespace Platform {
namespace {

TEST(Process, KnowsItselfAndWhoHasEnded) {
    const std::filesystem::path executable = ExecutablePath();
    EXPECT_TRUE(IsProcessRunning(ProcessId(), executable));
    EXPECT_FALSE(IsProcessRunning(ProcessId(), "/bin/other"));
    EXPECT_FALSE(IsProcessRunning(0, executable));

    // A process that has ended but that nobody has asked for still has its number.
    const pid_t child = fork();
    // _exit ends the forked copy without running the test runner's exit handlers or flushing its
    // buffered output twice.
    if (child == 0) _exit(0);
    siginfo_t ignored;
    // WNOWAIT waits for the end but leaves the child unreaped, so its number can't be reused
    // before the check; the waitpid below then releases it.
    waitid(P_PID, static_cast<id_t>(child), &ignored, WEXITED | WNOWAIT);
    EXPECT_FALSE(IsProcessRunning(static_cast<std::uint32_t>(child), executable));
    waitpid(child, nullptr, 0);
}

// Polls every millisecond until the child's exit code is there, and gives -1 if it couldn't be
// started. There is no time limit, so a child that hangs also hangs the test.
int ExitCodeOf(const std::vector<std::string>& arguments) {
    ChildProcess child;
    if (!child.Start(arguments)) return -1;
    for (;;) {
        if (const std::optional<int> code = child.TakeExitCode()) return *code;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}

TEST(ChildProcess, NeverTakesAFailureForASuccess) {
    EXPECT_EQ(ExitCodeOf({"/bin/sh", "-c", "exit 7"}), 7);
    // The shell kills itself, so it has a signal but no exit code of its own; this must come out
    // as 1, not 0.
    EXPECT_EQ(ExitCodeOf({"/bin/sh", "-c", "kill -9 $$"}), 1);
    // Whoever started the program may have had it ignore its children's ends.
    const auto before = std::signal(SIGCHLD, SIG_IGN);
    // While SIGCHLD is ignored, the kernel discards a child's status and waiting for it fails with
    // ECHILD. The lost status mustn't be read as 0.
    EXPECT_EQ(ExitCodeOf({"/bin/false"}), 1);
    std::signal(SIGCHLD, before);
}

TEST(ExclusiveFile, LetsOneWriterIn) {
    const TemporaryFolder folder;
    const std::filesystem::path path = folder.Write("file", "old contents");
    ExclusiveFile first, second;
    ASSERT_EQ(first.Create(path), 0);
    EXPECT_EQ(second.Create(path), EWOULDBLOCK);
    EXPECT_EQ(first.Write("new"), 0);
    // Replaces one byte at offset 0, turning "new" into "New"; nothing of the longer "old
    // contents" may remain.
    EXPECT_EQ(first.Rewrite(0, "N"), 0);
    EXPECT_EQ(first.MoveTo(folder / "target"), 0);
    EXPECT_EQ(TextOf(folder / "target"), "New");

    // The name is free again, though the file that had it is still open.
    EXPECT_EQ(second.Create(path), 0);
    second.Discard();
    EXPECT_FALSE(std::filesystem::exists(path));
}

TEST(MappedFile, OpensFilesOnly) {
    const TemporaryFolder folder;
    MappedFile file;
    EXPECT_EQ(file.Open(folder), EISDIR);
    EXPECT_EQ(file.Open(folder / "missing"), ENOENT);
    EXPECT_FALSE(file.IsOpen());
    // mmap refuses a length of zero, yet an empty file has to count as open, with size 0.
    EXPECT_EQ(file.Open(folder.Write("empty", "")), 0);
    EXPECT_TRUE(file.IsOpen());
    EXPECT_EQ(file.Size(), 0u);
}

TEST(Processor, CountsItsCores) {
    int threads = 0;
    for (const ProcessorCore& core : ListProcessorCores()) threads += core.Threads;
    // A sum of 0 is accepted for a system that lists no cores; otherwise the threads of all cores
    // must add up to the logical processor count.
    EXPECT_TRUE(threads == 0 || threads == LogicalProcessorCount());
}

TEST(Crash, NamesFunctionsInStacks) {
    // As a char pointer, function + 1 lies one byte into the code, hence the "+0x1" below.
    const auto function = reinterpret_cast<const char*>(&ExecutablePath);
    EXPECT_TRUE(DescribeStackFrame(function + 1).ends_with("!Platform::ExecutablePath[abi:cxx11]()+0x1"))
        << DescribeStackFrame(function + 1);
    EXPECT_EQ(DescribeCodeAddress(reinterpret_cast<const void*>(16)), "0x10");
    EXPECT_EQ(DescribeStackFrame(reinterpret_cast<const void*>(16)), "? 0x10");
}

TEST(Crash, KeepsTheEnvironmentOutOfDumps) {
    // Only the variables that a program is started with lie beside its stack: the test starts itself again.
    constexpr const char* kVariable = "TARVEK_TEST_PASSWORD";
    const char* password = std::getenv(kVariable);
    if (!password) {
        setenv(kVariable, "nobody else may read this", 1);
        // The child finds the variable already set and goes on to the dump below. Its exit code is
        // 0 only if its own checks pass, which carries their result back here.
        EXPECT_EQ(ExitCodeOf({ExecutablePath(), "--gtest_filter=Crash.KeepsTheEnvironmentOutOfDumps"}), 0);
        unsetenv(kVariable);
        return;
    }
    const TemporaryFolder folder;
    Crash crash;
    crash.ThreadId = CurrentThreadId();
    crash.Registers[4] = reinterpret_cast<std::uint64_t>(&crash);
    ASSERT_EQ(WriteMinidump(folder / "dump", crash), 0);
    const std::string dump = TextOf(folder / "dump");
    // Finding the bytes of this local proves that the stack was written; without that, the
    // password's absence would prove nothing.
    EXPECT_NE(dump.find({reinterpret_cast<const char*>(&crash), sizeof crash}), dump.npos) << "the stack is there";
    EXPECT_EQ(dump.find(password), dump.npos);
}

} // namespace
} // namespace Platform
