/*
 * Runs submitted work on one thread per queue, in the order given, and lets fences tell how far it
 * got. Command lists, fence signals and fence waits all become functions in one deque, which
 * ThreadMain empties from the front. The mutex is released while a function runs, so callers can
 * keep adding. A fence guards its value and its waiting events with a mutex of its own.
 */
#include "Platform/Direct3D12/CommandQueue.h"

#include "Platform/Direct3D12/CommandList.h"
#include "Platform/Direct3D12/CommandProcessor.h"
#include "Platform/Direct3D12/DeviceImpl.h"
#include "Platform/Direct3D12/Event.h"
#include "Platform/System/Threads.h"

#include <fmt/format.h>

#include <chrono>

namespace SoftwareDevice {

// Dividing one duration by another gives a plain count, so 3 microseconds come out as 3000
// whatever tick the clock uses.
UINT64 ReadTimestamp() {
    return UINT64(std::chrono::steady_clock::now().time_since_epoch() / std::chrono::nanoseconds(1));
}

// ---- Fence -------------------------------------------------------------------------------------------------------

Fence::Fence(Device* device, UINT64 value) : DeviceChild(device, D3D12_DRED_ALLOCATION_TYPE_FENCE), m_Value(value) {
    device->AddFence(*this);
}

Fence::~Fence() {
    GetOwner().RemoveFence(*this);
}

UINT64 Fence::GetCompletedValue() {
    if (GetOwner().IsRemoved()) return ~UINT64(0);
    std::lock_guard lock(m_Mutex);
    return m_Value;
}

HRESULT Fence::SetEventOnCompletion(UINT64 value, HANDLE event) {
    if (!event) {
        Wait(value);
        return S_OK;
    }
    std::lock_guard lock(m_Mutex);
    // Tested under the lock that Signal and Abandon take, so neither can slip in between this test
    // and the new entry and leave the event unset.
    if (m_Value >= value || GetOwner().IsRemoved()) {
        SetEvent(event);
        return S_OK;
    }
    m_Events.emplace_back(value, event);
    // Who waits for a picture may as well help to draw it.
    SetWaitingWork(event, [shared = GetOwner().ShareWorkers()](const std::function<bool()>& condition) {
        if (const auto workers = shared.lock()) workers->HelpUntil(condition);
    });
    return S_OK;
}

HRESULT Fence::Signal(UINT64 value) {
    if (GetOwner().IsRemoved()) return DXGI_ERROR_DEVICE_REMOVED;
    std::lock_guard lock(m_Mutex);
    m_Value = value;
    // The predicate also sets the event of each entry it removes: with waits for 3 and 7,
    // Signal(5) sets and drops the first and keeps the second.
    std::erase_if(m_Events,
                  [&](const auto& waiting) { return waiting.first <= value && (SetEvent(waiting.second), true); });
    return S_OK;
}

void Fence::Wait(UINT64 value) {
    const HANDLE event = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    SetEventOnCompletion(value, event);
    WaitForSingleObject(event, INFINITE);
    CloseHandle(event);
}

// IsRemoved must already be true by now, or a wait entered after the clearing would be left
// behind.
void Fence::Abandon() {
    std::lock_guard lock(m_Mutex);
    for (const auto& waiting : m_Events) SetEvent(waiting.second);
    m_Events.clear();
}

// ---- Queue -------------------------------------------------------------------------------------------------------

CommandQueue::CommandQueue(Device* device, const D3D12_COMMAND_QUEUE_DESC& description)
    : DeviceChild(device, D3D12_DRED_ALLOCATION_TYPE_COMMAND_QUEUE), m_Description(description) {
    device->AddQueue(*this);
    m_Thread = std::thread([this] { ThreadMain(); });
}

// Work already given still runs, because the thread leaves only when the deque is empty; a queued
// fence wait therefore holds up the destructor too.
CommandQueue::~CommandQueue() {
    {
        std::lock_guard lock(m_Mutex);
        m_Stop = true;
    }
    m_Changed.notify_all();
    m_Thread.join();
    GetOwner().RemoveQueue(*this);
}

void CommandQueue::ThreadMain() {
    Platform::BeginThread("Graphics queue");
    FlushDenormals();
    CommandProcessor processor(GetOwner());
    std::unique_lock lock(m_Mutex);
    while (true) {
        m_Changed.wait(lock, [&] { return m_Stop || !m_Work.empty(); });
        if (m_Work.empty()) return;
        {
            // The inner block destroys the function and its captures before the work counts as
            // finished, and without the mutex held.
            const auto work = std::move(m_Work.front());
            m_Work.pop_front();
            lock.unlock();
            work(processor);
        }
        ++m_Finished;
        lock.lock();
        // WaitUntilIdle sleeps on the same variable. Locking first keeps it from missing this
        // between its test and its sleep.
        if (m_Work.empty()) m_Changed.notify_all();
    }
}

void CommandQueue::Add(std::function<void(CommandProcessor&)> work) {
    {
        std::lock_guard lock(m_Mutex);
        m_Work.push_back(std::move(work));
        ++m_Given;
    }
    m_Changed.notify_all();
}

// Compares counts because the deque is already empty while the last function runs. Work on the
// queue's own thread must not call this: it would wait for itself.
void CommandQueue::WaitUntilIdle() {
    std::unique_lock lock(m_Mutex);
    m_Changed.wait(lock, [&] { return m_Finished == m_Given; });
}

bool CommandQueue::CheckLifetimes(const Recording& recording, const std::string& list) {
    for (const UsedObject& used : recording.Used) {
        if (GetOwner().IsAlive(used.Object, used.Serial)) continue;
        GetOwner().ReportMistake(
            D3D12_MESSAGE_CATEGORY_EXECUTION, D3D12_MESSAGE_ID_OBJECT_DELETED_WHILE_STILL_IN_USE,
            fmt::format("Command list '{}' uses an object that was released before the list ran; it is skipped", list));
        return false;
    }
    return true;
}

void CommandQueue::ExecuteCommandLists(UINT count, ID3D12CommandList* const* lists) {
    if (GetOwner().IsRemoved()) return;
    struct Job {
        CommandList* List;
        std::string Name;
        Recording* Commands;
    };
    std::vector<Job> jobs;
    for (UINT i = 0; i < count; ++i) {
        auto* list = static_cast<CommandList*>(lists[i]);
        Recording* recording = list->GetRecording();
        if (!recording || !recording->Mistake.empty()) {
            GetOwner().ReportMistake(D3D12_MESSAGE_CATEGORY_EXECUTION, D3D12_MESSAGE_ID_COMMAND_LIST_CLOSED,
                                     fmt::format("Command list '{}' is {} and isn't executed", list->GetName(),
                                                 recording ? "faulty" : "still open"));
            continue;
        }
        if (GetOwner().GetMessages() && !CheckLifetimes(*recording, list->GetName())) continue;
        // Raised before the job is queued, so the recording counts as in use from here until the
        // whole batch has passed Finish.
        ++recording->Pending;
        jobs.push_back({list, list->GetName(), recording});
    }
    Add([this, jobs = std::move(jobs)](CommandProcessor& processor) {
        for (const Job& job : jobs) processor.Execute(*job.Commands, job.List, job.Name, *this);
        processor.Finish();
        for (const Job& job : jobs) --job.Commands->Pending;
    });
    GetOwner().CollectRetired();
}

HRESULT CommandQueue::Signal(ID3D12Fence* fence, UINT64 value) {
    if (GetOwner().IsRemoved()) return DXGI_ERROR_DEVICE_REMOVED;
    if (!fence) return E_INVALIDARG;
    Add([fence = static_cast<Fence*>(fence), value](CommandProcessor&) { fence->Signal(value); });
    return S_OK;
}

// Blocks the queue's thread, not the caller. The value has to come from elsewhere: a signal given
// later to this same queue would stay stuck behind the wait.
HRESULT CommandQueue::Wait(ID3D12Fence* fence, UINT64 value) {
    if (GetOwner().IsRemoved()) return DXGI_ERROR_DEVICE_REMOVED;
    if (!fence) return E_INVALIDARG;
    Add([fence = static_cast<Fence*>(fence), value](CommandProcessor&) { fence->Wait(value); });
    return S_OK;
}

HRESULT CommandQueue::GetTimestampFrequency(UINT64* ticksPerSecond) {
    // Matches the nanoseconds of ReadTimestamp: 2'000'000 ticks are 2 ms.
    if (!ticksPerSecond) return E_INVALIDARG;
    *ticksPerSecond = 1'000'000'000;
    return S_OK;
}

HRESULT CommandQueue::GetClockCalibration(UINT64* gpuTimestamp, UINT64* cpuTimestamp) {
    // One reading serves both clocks, so there is no offset between them.
    if (!gpuTimestamp || !cpuTimestamp) return E_INVALIDARG;
    *gpuTimestamp = *cpuTimestamp = ReadTimestamp();
    return S_OK;
}

} // namespace SoftwareDevice
