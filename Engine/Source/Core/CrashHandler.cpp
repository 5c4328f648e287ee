/*
 * Records a crash in stages, from what is cheapest to learn to what is most likely to fail.
 * InstallCrashHandler registers ReportCrash with the platform; when that runs, it first logs and
 * records the bare numbers, then looks up names for the stack, and writes the dump last. Each
 * stage leaves its result behind before the next begins, so a second failure costs only the rest.
 * TrimCrashDumps limits the dumps that pile up, and CrashOnPurpose sets off the different kinds of
 * crash to try the path out.
 */
#include "Core/CrashHandler.h"

#include "Core/CommandLine.h"
#include "Core/Files.h"
#include "Core/Log.h"
#include "Core/Paths.h"
#include "Core/Session.h"
#include "Platform/System/Process.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <stdexcept>

#include <cxxabi.h>

namespace Engine {

namespace {

// Applied by TrimCrashDumps only; WriteDump doesn't count, so more may lie there until the next
// trim.
constexpr std::size_t kDumpsKept = 5;

std::filesystem::path CrashFolder() {
    return GetLogsFolder() / "Crashes";
}

std::string DescribeCrash(const Platform::Crash& crash) {
    switch (crash.Cause) {
    case Platform::FatalCause::None:
        // Without a special cause the exception record tells what happened, so this falls to the
        // description below.
        break;
    case Platform::FatalCause::Terminate:
        return "std::terminate (an exception escaped a thread or a noexcept function)";
    case Platform::FatalCause::PureCall:
        return "Pure virtual function call";
    case Platform::FatalCause::Abort:
        return "abort() called";
    }
    return DescribeException(crash.Exception);
}

std::filesystem::path WriteDump(const Platform::Crash& crash) {
    std::error_code ignored;
    std::filesystem::create_directories(CrashFolder(), ignored);
    // The process id keeps two instances that crash at the same moment from writing to one file.
    const std::filesystem::path path =
        CrashFolder() /
        FromUtf8(fmt::format("{}_{}_{}.dmp", SessionProductName(), FormatLocalTime(true), Platform::ProcessId()));
    if (const int error = Platform::WriteMinidump(path, crash)) {
        Log(LogLevel::Error, LogCategory::Core, "Could not write a crash dump (error {})", error);
        // An empty path tells ReportCrash that there is no dump; the crash is still recorded.
        return {};
    }
    Log(LogLevel::Fatal, LogCategory::Core, "Crash dump written: {}", ToUtf8(path));
    return path;
}

/// What is known without names: finding those takes locks that the crashed thread may hold.
std::string DescribePlainly(const Platform::Crash& crash) {
    // The innermost frame is preferred, and the exception's address serves when no stack was
    // captured.
    const void* place = crash.StackSize > 0 ? crash.Stack[0] : crash.Exception.Address;
    return fmt::format("exception 0x{:08X}, signal {} at {} in thread {}", crash.Exception.Code, crash.Signal,
                       fmt::ptr(place), crash.ThreadId);
}

// Keep the order of the steps: whatever comes after DescribePlainly may hang or crash again.
void ReportCrash(const Platform::Crash& crash) {
    Logger::Get().BeginCrash();
    const std::string plain = DescribePlainly(crash);
    WriteSessionRecord("crashed", "Crash: " + plain, {});
    Log(LogLevel::Fatal, LogCategory::Core, "The program has crashed: {}", plain);
    // Pushes the plain report out before the name lookup, which may never return.
    Logger::Get().DrainForCrash();

    const std::string description = DescribeCrash(crash);
    std::string stack;
    for (int i = 0; i < crash.StackSize; ++i)
        stack += fmt::format("  #{:02} {}\n", i, Platform::DescribeStackFrame(crash.Stack[i]));
    Log(LogLevel::Fatal, LogCategory::Core, "CRASH: {}\nStack (thread {}):\n{}", description, crash.ThreadId, stack);

    const std::filesystem::path dump = WriteDump(crash);
    // Records the crash again, now with the readable description and the dump's path.
    WriteSessionRecord("crashed", "Crash: " + description, dump);
    Logger::Get().DrainForCrash();
}

// The sanitizers would catch it first.
[[gnu::no_sanitize("undefined", "address")]] void WriteNowhere() {
    // The pointer itself is volatile so that the compiler can't conclude it is null, and its
    // target is volatile so that the write isn't dropped.
    volatile int* volatile nowhere = nullptr;
    *nowhere = 42;
}

} // namespace

void InstallCrashHandler() {
    Platform::InstallCrashHandlers(ReportCrash);
}

std::string DescribeAddress(const void* address) {
    return Platform::DescribeCodeAddress(address);
}

std::string DescribeException(const Platform::ExceptionRecord& exception) {
    const std::string place = DescribeAddress(exception.Address);
    const auto at = [&](std::string_view what) {
        return fmt::format("{} (0x{:08X}) at {}", what, exception.Code, place);
    };
    const auto touching = [&](std::string_view what) {
        // The two values are read only when the record holds both: the kind of access, then the
        // address. With 1 and 0x10 the line ends in "writing address 0x10".
        const bool isKnown = exception.InformationCount >= 2;
        const std::uint64_t access = isKnown ? exception.Information[0] : 0;
        return fmt::format("{}: {} address 0x{:X}", at(what),
                           access == 0   ? "reading"
                           : access == 1 ? "writing"
                                         : "executing",
                           isKnown ? exception.Information[1] : 0);
    };
    switch (exception.Code) {
    case Platform::kExceptionBreakpoint:
        return at("Breakpoint");
    case Platform::kExceptionAccessViolation:
        return touching("Access violation");
    case Platform::kExceptionInPageError:
        return touching("In-page error");
    case Platform::kExceptionIllegalInstruction:
        return at("Illegal instruction");
    case Platform::kExceptionIntegerDivide:
        return at("Integer divide by zero");
    case Platform::kExceptionPrivilegedInstruction:
        return at("Privileged instruction");
    case Platform::kExceptionStackOverflow:
        return at("Stack overflow");
    case Platform::kExceptionHeapCorruption:
        return at("Heap corruption");
    case Platform::kExceptionStackOverrun:
        return at("Stack buffer overrun");
    case Platform::kExceptionCpp:
        return at("Unhandled C++ exception");
    default:
        return fmt::format("Exception 0x{:08X} at {}", exception.Code, place);
    }
}

void TrimCrashDumps() {
    namespace fs = std::filesystem;
    std::vector<std::pair<fs::file_time_type, fs::path>> dumps;
    std::error_code error, ignored;
    // A missing folder sets the error at once, so the loop doesn't run. Files are only collected
    // here, because removing them would change the folder while it is being walked.
    for (fs::directory_iterator entry(CrashFolder(), error), end; !error && entry != end; entry.increment(error)) {
        if (entry->path().extension() != ".dmp") continue;
        const fs::file_time_type time = entry->last_write_time(ignored);
        // A dump whose time can't be read counts as the oldest and is the first to go.
        dumps.emplace_back(ignored ? fs::file_time_type::min() : time, entry->path());
    }
    // Sorting backwards puts the newest first; of eight dumps, those at 5, 6 and 7 are then
    // removed.
    std::sort(dumps.rbegin(), dumps.rend());
    for (std::size_t i = kDumpsKept; i < dumps.size(); ++i) fs::remove(dumps[i].second, ignored);
}

TestCrash RequestedTestCrash() {
    if (!CommandLine::Has("--test-crash")) return TestCrash::None;
    const std::string way = CommandLine::Value("--test-crash=").value_or("");
    // A bare "--test-crash" gives an empty text and, like an unknown word, ends in the access
    // violation.
    return way == "terminate"   ? TestCrash::Terminate
           : way == "purecall"  ? TestCrash::PureCall
           : way == "exception" ? TestCrash::Exception
           : way == "abort"     ? TestCrash::Abort
                                : TestCrash::AccessViolation;
}

void CrashOnPurpose(TestCrash crash) {
    Log(LogLevel::Warn, LogCategory::Core, "Crashing on purpose (--test-crash)");
    // What follows doesn't come back, so waiting log lines have to go out now.
    Logger::Get().Flush();
    switch (crash) {
    case TestCrash::None:
    case TestCrash::AccessViolation:
        WriteNowhere();
        break;
    case TestCrash::Terminate:
        std::terminate();
    case TestCrash::PureCall:
        abi::__cxa_pure_virtual(); // Where such a call ends up.
        break;
    case TestCrash::Exception:
        // Leaves as an ordinary exception: a caller that catches it keeps the program running.
        throw std::runtime_error("Test exception (--test-crash=exception)");
    case TestCrash::Abort:
        break;
    }
    // Serves TestCrash::Abort, and also ends the program if one of the other ways returns, as
    // [[noreturn]] demands.
    std::abort();
}

} // namespace Engine
