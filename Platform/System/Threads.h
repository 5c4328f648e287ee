#pragma once

#include <cstdint>
#include <string_view>

namespace Platform {

/// The number by which the system and the log know the calling thread.
std::uint32_t CurrentThreadId();
/// What every new thread calls first: names it for debuggers and traces, by up to 15 bytes, and lets it report even the
/// overflow of its stack.
void BeginThread(std::string_view name);

enum class ThreadPriority { Background, Normal, High };
/// A machine that refuses leaves the thread as it is.
void SetThreadPriority(ThreadPriority priority);

/// Completes the pending writes of all the process's threads, so that the others need no barriers of their own. False
/// when the system can't.
bool FlushProcessWriteBuffers();

/// Tells the processor that this is a spinning loop.
inline void PauseProcessor() {
    __builtin_ia32_pause();
}

} // namespace Platform
