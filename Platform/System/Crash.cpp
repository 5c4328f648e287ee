#include "Platform/System/Crash.h"

#include "Platform/System/SafeMemory.h"
#include "Platform/System/Threads.h"

#include <algorithm>
#include <atomic>
#include <csetjmp>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <thread>

#include <semaphore.h>
#include <ucontext.h>
#include <unistd.h>
#include <unwind.h>

namespace Platform {

namespace {

constexpr int kFatalExitCode = 3;
constexpr int kReportSeconds = 30;

// A crashing thread can't start another one, so the reporter's thread stands by from the beginning.
std::function<void(const Crash&)> s_Reporter;
std::atomic<std::uint32_t> s_ReporterThread = 0;
sem_t s_CrashReady, s_ReportDone;

std::atomic<std::uint32_t> s_CrashedThread = 0; ///< 0: all is well.
Crash s_Crash;

// Where to go on when the unwinder itself stumbles over a broken stack.
sigjmp_buf s_AfterUnwinding;
volatile std::sig_atomic_t s_IsUnwinding = 0;

void RunReporter() {
    BeginThread("Crash reporter");
    s_ReporterThread = CurrentThreadId();
    s_ReporterThread.notify_all();
    while (sem_wait(&s_CrashReady) != 0) {
    }
    s_Reporter(s_Crash);
    sem_post(&s_ReportDone);
}

_Unwind_Reason_Code AddFrame(_Unwind_Context* context, void* crash) {
    Crash& c = *static_cast<Crash*>(crash);
    const auto address = reinterpret_cast<const void*>(_Unwind_GetIP(context));
    if (!address || c.StackSize == static_cast<int>(c.Stack.size())) return _URC_END_OF_STACK;
    c.Stack[c.StackSize++] = address;
    return _URC_NO_REASON;
}

// Follows the chain of frame pointers, for a stack without usable unwinding tables.
void WalkFramePointers(Crash& crash, const mcontext_t& context) {
    auto pointer = static_cast<std::uint64_t>(context.gregs[REG_RBP]);
    crash.StackSize = 0;
    crash.Stack[crash.StackSize++] = reinterpret_cast<const void*>(context.gregs[REG_RIP]);

    // A call to nowhere has just put its return address on the stack.
    std::uint64_t frame[2];
    if (!ReadMemory(static_cast<std::uint64_t>(context.gregs[REG_RIP]), frame, 1) &&
        ReadMemory(static_cast<std::uint64_t>(context.gregs[REG_RSP]), frame, 8))
        crash.Stack[crash.StackSize++] = reinterpret_cast<const void*>(frame[0]);

    while (crash.StackSize < static_cast<int>(crash.Stack.size()) && ReadMemory(pointer, frame, sizeof frame)) {
        if (frame[1] == 0) break;
        crash.Stack[crash.StackSize++] = reinterpret_cast<const void*>(frame[1]);
        if (frame[0] <= pointer) break; // Frames of callers lie higher.
        pointer = frame[0];
    }
}

// The stack begins at the given place: what lies further in belongs to the crash handling.
void CollectStack(Crash& crash, const void* begin, const mcontext_t* context) {
    s_IsUnwinding = 1;
    if (sigsetjmp(s_AfterUnwinding, 1) == 0) _Unwind_Backtrace(AddFrame, &crash);
    s_IsUnwinding = 0;

    const auto end = crash.Stack.begin() + crash.StackSize;
    const auto first = std::find(crash.Stack.begin(), end, begin);
    if (first != end) {
        std::copy(first, end, crash.Stack.begin());
        crash.StackSize = static_cast<int>(end - first);
    }
    if (context && (first == end || crash.StackSize < 2)) WalkFramePointers(crash, *context);
}

// Lets the first crashing thread through. The others wait here until the process ends, for they must not end it under
// the report.
void EnterCrash() {
    const std::uint32_t thread = CurrentThreadId();
    std::uint32_t none = 0;
    if (s_CrashedThread.compare_exchange_strong(none, thread)) return;
    if (thread != s_ReporterThread && thread != s_CrashedThread) sleep(kReportSeconds);
    _exit(kFatalExitCode);
}

void ReportAndWait() {
    sem_post(&s_CrashReady);
    timespec deadline;
    clock_gettime(CLOCK_REALTIME, &deadline);
    deadline.tv_sec += kReportSeconds;
    while (sem_timedwait(&s_ReportDone, &deadline) != 0 && errno == EINTR) {
    }
}

[[noreturn]] void EndFatally(FatalCause cause, const void* caller) {
    EnterCrash();
    s_Crash.Cause = cause;
    s_Crash.ThreadId = CurrentThreadId();
    CollectStack(s_Crash, caller, nullptr);
    s_Crash.Registers[4] = reinterpret_cast<std::uint64_t>(__builtin_frame_address(0));
    s_Crash.Registers[5] = s_Crash.Registers[4];
    s_Crash.Registers[16] = reinterpret_cast<std::uint64_t>(caller);
    ReportAndWait();
    _exit(kFatalExitCode);
}

ExceptionRecord DescribeSignal(int signal, const siginfo_t& info, const mcontext_t& context) {
    ExceptionRecord exception;
    exception.Address = reinterpret_cast<const void*>(context.gregs[REG_RIP]);
    switch (signal) {
    case SIGILL:
        exception.Code = kExceptionIllegalInstruction;
        return exception;
    case SIGFPE:
        exception.Code = kExceptionIntegerDivide;
        return exception;
    case SIGTRAP:
        exception.Code = kExceptionBreakpoint;
        return exception;
    case SIGBUS:
        exception.Code = kExceptionInPageError;
        break;
    default:
        exception.Code = kExceptionAccessViolation;
        break;
    }

    // The processor names no address for one that no page could ever have.
    const bool isKnown = info.si_code != SI_KERNEL;
    const std::uint64_t address = isKnown ? reinterpret_cast<std::uint64_t>(info.si_addr) : ~0ull;
    const auto error = static_cast<std::uint64_t>(context.gregs[REG_ERR]);
    exception.Information = {(error & 16) ? 8u : (error & 2) ? 1u : 0u, address};
    exception.InformationCount = 2;

    // Right around the stack pointer only the end of the stack can fault.
    constexpr std::uint64_t kReach = 64 << 10;
    const auto stack = static_cast<std::uint64_t>(context.gregs[REG_RSP]);
    if (signal == SIGSEGV && address + kReach > stack && address < stack + kReach)
        exception.Code = kExceptionStackOverflow;
    return exception;
}

void SaveRegisters(Crash& crash, const mcontext_t& context) {
    constexpr int kOrder[] = {REG_RAX, REG_RCX, REG_RDX, REG_RBX, REG_RSP, REG_RBP, REG_RSI, REG_RDI, REG_R8,
                              REG_R9,  REG_R10, REG_R11, REG_R12, REG_R13, REG_R14, REG_R15, REG_RIP};
    for (std::size_t i = 0; i < crash.Registers.size(); ++i)
        crash.Registers[i] = static_cast<std::uint64_t>(context.gregs[kOrder[i]]);
    crash.Flags = static_cast<std::uint32_t>(context.gregs[REG_EFL]);
}

void HandleSignal(int signal, siginfo_t* info, void* userContext) {
    if (s_IsUnwinding && s_CrashedThread == CurrentThreadId()) siglongjmp(s_AfterUnwinding, 1);
    EnterCrash();

    const mcontext_t& context = static_cast<const ucontext_t*>(userContext)->uc_mcontext;
    s_Crash.ThreadId = CurrentThreadId();
    s_Crash.Signal = signal;
    SaveRegisters(s_Crash, context);
    if (signal == SIGABRT)
        s_Crash.Cause = FatalCause::Abort;
    else
        s_Crash.Exception = DescribeSignal(signal, *info, context);
    CollectStack(s_Crash, reinterpret_cast<const void*>(context.gregs[REG_RIP]), &context);
    ReportAndWait();

    if (signal == SIGABRT) _exit(kFatalExitCode);
    // The system ends the process, and its parent sees why.
    std::signal(signal, SIG_DFL);
    std::raise(signal);
}

/// The stack on which a thread's own crash is handled: an overflown one has no room left.
class SignalStack {
public:
    SignalStack() : m_Memory(new char[kSize]) {
        const stack_t stack{.ss_sp = m_Memory, .ss_flags = 0, .ss_size = kSize};
        sigaltstack(&stack, nullptr);
    }
    ~SignalStack() {
        const stack_t none{.ss_sp = nullptr, .ss_flags = SS_DISABLE, .ss_size = 0};
        sigaltstack(&none, nullptr);
        delete[] m_Memory;
    }

private:
    static constexpr std::size_t kSize = 128 << 10;
    char* m_Memory;
};

} // namespace

void GuardThreadStack() {
    thread_local const SignalStack stack;
}

void InstallCrashHandlers(std::function<void(const Crash&)> reporter) {
    s_Reporter = std::move(reporter);
    sem_init(&s_CrashReady, 0, 0);
    sem_init(&s_ReportDone, 0, 0);
    std::thread(RunReporter).detach();
    s_ReporterThread.wait(0); // Whoever crashes next needs him.

    // The first walk loads the unwinder, which a crashing thread couldn't.
    Crash warmUp;
    _Unwind_Backtrace(AddFrame, &warmUp);

    GuardThreadStack();
    struct sigaction action {};
    action.sa_sigaction = HandleSignal;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
    for (const int signal : {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGTRAP, SIGABRT}) sigaction(signal, &action, nullptr);
    std::set_terminate([] { EndFatally(FatalCause::Terminate, __builtin_return_address(0)); });
}

} // namespace Platform

// Takes the place of the run time's own function, which only says so on the console.
extern "C" [[noreturn]] void __cxa_pure_virtual() {
    if (Platform::s_ReporterThread == 0) std::abort();
    Platform::EndFatally(Platform::FatalCause::PureCall, __builtin_return_address(0));
}
