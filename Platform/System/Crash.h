#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>

namespace Platform {

// The codes by which the system reports hardware exceptions.
inline constexpr std::uint32_t kExceptionBreakpoint = 0x80000003;
inline constexpr std::uint32_t kExceptionAccessViolation = 0xC0000005;
inline constexpr std::uint32_t kExceptionInPageError = 0xC0000006;
inline constexpr std::uint32_t kExceptionIllegalInstruction = 0xC000001D;
inline constexpr std::uint32_t kExceptionIntegerDivide = 0xC0000094;
inline constexpr std::uint32_t kExceptionPrivilegedInstruction = 0xC0000096;
inline constexpr std::uint32_t kExceptionStackOverflow = 0xC00000FD;
inline constexpr std::uint32_t kExceptionHeapCorruption = 0xC0000374;
inline constexpr std::uint32_t kExceptionStackOverrun = 0xC0000409;
inline constexpr std::uint32_t kExceptionCpp = 0xE06D7363;

struct ExceptionRecord {
    std::uint32_t Code = 0;
    const void* Address = nullptr; ///< Of the instruction.
    /// For access violations: 0 reading, 1 writing, 8 executing, and the address that was touched.
    std::array<std::uint64_t, 2> Information{};
    int InformationCount = 0;
};

/// The way in which the program ended itself.
enum class FatalCause { None, Terminate, PureCall, Abort };

/// A crashed thread, which waits while its crash is reported.
struct Crash {
    FatalCause Cause = FatalCause::None; ///< None: the exception below.
    ExceptionRecord Exception;
    int Signal = 0; ///< By which the system told of the exception.
    std::uint32_t ThreadId = 0;
    std::array<const void*, 64> Stack{}; ///< Innermost first.
    int StackSize = 0;
    std::array<std::uint64_t, 17> Registers{}; ///< As the processor numbers them, then the instruction pointer.
    std::uint32_t Flags = 0;
};

/// Calls the reporter once, on a thread of its own, when the program crashes; the program then ends. The reporter may
/// allocate and write files, but whatever the crashed thread holds stays locked.
void InstallCrashHandlers(std::function<void(const Crash&)> reporter);

/// Lets the calling thread report even the overflow of its stack. The installing thread has this already.
void GuardThreadStack();

/// The module, the function and the place in it, as far as they are known: "Tarvek!Walk(float)+0x12".
std::string DescribeStackFrame(const void* address);
/// "Tarvek+0x1234", or "0x1234" when no module holds the address.
std::string DescribeCodeAddress(const void* address);

/// Writes the threads, the modules and the stacks for a debugger. Gives 0 or the system's error number.
int WriteMinidump(const std::filesystem::path& path, const Crash& crash);

} // namespace Platform
