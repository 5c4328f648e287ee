/*
 * Keeps events in a table under numbered handles and lets threads set, reset and wait on them. A
 * wait without a time limit can spend its time on the work given by SetWaitingWork. One mutex
 * guards the table and another each event's state. Find hands out shared ownership, so an event
 * closed during a wait lives until that wait ends.
 */
#include "Platform/Direct3D12/Event.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <utility>

namespace {

struct Event {
    std::mutex Mutex;
    std::condition_variable Changed;
    bool ManualReset = false;
    std::atomic<bool> Set = false;
    WaitingWork Work;
};

// A handle is a number in this list, so that one closed too early is harmless.
std::mutex g_Mutex;
std::unordered_map<HANDLE, std::shared_ptr<Event>> g_Events;
std::uintptr_t g_LastHandle = 0;

std::shared_ptr<Event> Find(HANDLE handle) {
    std::lock_guard lock(g_Mutex);
    const auto found = g_Events.find(handle);
    return found == g_Events.end() ? nullptr : found->second;
}

} // namespace

HANDLE CreateEventW(const void*, BOOL manualReset, BOOL initialState, LPCSTR) {
    auto event = std::make_shared<Event>();
    event->ManualReset = manualReset;
    event->Set = initialState;
    std::lock_guard lock(g_Mutex);
    // The first handles are 4, 8 and 12, so null stays free.
    const auto handle = reinterpret_cast<HANDLE>(++g_LastHandle * 4);
    g_Events.emplace(handle, std::move(event));
    return handle;
}

BOOL SetEvent(HANDLE handle) {
    const auto event = Find(handle);
    if (!event) return FALSE;
    {
        std::lock_guard lock(event->Mutex);
        event->Set = true;
        event->Work = {};
    }
    event->Changed.notify_all();
    return TRUE;
}

BOOL ResetEvent(HANDLE handle) {
    const auto event = Find(handle);
    if (!event) return FALSE;
    std::lock_guard lock(event->Mutex);
    event->Set = false;
    return TRUE;
}

BOOL CloseHandle(HANDLE handle) {
    std::lock_guard lock(g_Mutex);
    return g_Events.erase(handle) ? TRUE : FALSE;
}

void SetWaitingWork(HANDLE handle, WaitingWork work) {
    const auto event = Find(handle);
    if (!event) return;
    std::lock_guard lock(event->Mutex);
    event->Work = std::move(work);
}

DWORD WaitForSingleObject(HANDLE handle, DWORD milliseconds) {
    const auto event = Find(handle);
    if (!event) return WAIT_FAILED;
    std::unique_lock lock(event->Mutex);
    const auto set = [&] { return event->Set.load(); };
    while (milliseconds == INFINITE && !set() && event->Work) {
        const auto work = event->Work;
        // The work runs unlocked and on a copy, since SetEvent needs the lock and drops the stored
        // work. The condition can be read without the lock because Set is atomic.
        lock.unlock();
        work(set);
        lock.lock();
        // Work that returns early is tried again after about a millisecond, so the loop doesn't
        // spin.
        event->Changed.wait_for(lock, std::chrono::milliseconds(1), set);
    }
    if (milliseconds == INFINITE)
        event->Changed.wait(lock, set);
    else if (!event->Changed.wait_for(lock, std::chrono::milliseconds(milliseconds), set))
        return WAIT_TIMEOUT;
    if (!event->ManualReset) event->Set = false;
    return WAIT_OBJECT_0;
}
