/*
 * Wraps the Linux calls for a thread's number, name and priority, and for a memory barrier across
 * the whole process.
 */
#include "Platform/System/Threads.h"

#include "Platform/System/Crash.h"

#include <string>

#include <linux/membarrier.h>
#include <pthread.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace Platform {

std::uint32_t CurrentThreadId() {
    // Kept per thread, so only the first call on each enters the kernel.
    thread_local const auto id = static_cast<std::uint32_t>(gettid());
    return id;
}

void BeginThread(std::string_view name) {
    GuardThreadStack();
    // Linux refuses a longer name outright instead of cutting it.
    pthread_setname_np(pthread_self(), std::string(name.substr(0, 15)).c_str());
}

void SetThreadPriority(ThreadPriority priority) {
    constexpr int kNice[] = {5, 0, -10};
    // Linux applies this to a single thread when given its number. The table follows the order of
    // ThreadPriority; lower values run first.
    setpriority(PRIO_PROCESS, CurrentThreadId(), kNice[static_cast<int>(priority)]);
}

bool FlushProcessWriteBuffers() {
    // The kernel accepts the command below only after this registration, which is made once.
    static const bool kIsRegistered = syscall(SYS_membarrier, MEMBARRIER_CMD_REGISTER_PRIVATE_EXPEDITED, 0, 0) == 0;
    return kIsRegistered && syscall(SYS_membarrier, MEMBARRIER_CMD_PRIVATE_EXPEDITED, 0, 0) == 0;
}

} // namespace Platform
