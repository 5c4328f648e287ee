#pragma once

#include "Platform/Direct3D12/CommandStream.h"

#include <condition_variable>
#include <deque>
#include <functional>
#include <thread>

namespace SoftwareDevice {

class CommandProcessor;

class Fence final : public DeviceChild<ID3D12Fence> {
public:
    Fence(Device* device, UINT64 value);
    ~Fence() override;

    /// Holds the calling thread until the value is reached or the device is removed.
    void Wait(UINT64 value);
    /// Lets everybody go who still waits, because the device was removed.
    void Abandon();

    UINT64 GetCompletedValue() override;
    HRESULT SetEventOnCompletion(UINT64 value, HANDLE event) override;
    HRESULT Signal(UINT64 value) override;

private:
    std::mutex m_Mutex;
    UINT64 m_Value;
    std::vector<std::pair<UINT64, HANDLE>> m_Events;
};

class CommandQueue final : public DeviceChild<ID3D12CommandQueue> {
public:
    CommandQueue(Device* device, const D3D12_COMMAND_QUEUE_DESC& description);
    ~CommandQueue() override;

    /// Does something on the queue's thread once everything before it has finished.
    void Add(std::function<void(CommandProcessor&)> work);

    // Work counts up as it is given; an object can go once all work given until then has finished.
    UINT64 GetGiven() const { return m_Given; }
    UINT64 GetFinished() const { return m_Finished; }
    /// Waits until the queue has nothing to do.
    void WaitUntilIdle();

    void ExecuteCommandLists(UINT count, ID3D12CommandList* const* lists) override;
    HRESULT Signal(ID3D12Fence* fence, UINT64 value) override;
    HRESULT Wait(ID3D12Fence* fence, UINT64 value) override;
    HRESULT GetTimestampFrequency(UINT64* ticksPerSecond) override;
    HRESULT GetClockCalibration(UINT64* gpuTimestamp, UINT64* cpuTimestamp) override;
    D3D12_COMMAND_QUEUE_DESC GetDesc() override { return m_Description; }

private:
    void ThreadMain();

    /// With the debug layer: whether everything that the recording uses still exists.
    bool CheckLifetimes(const Recording& recording, const std::string& list);

    D3D12_COMMAND_QUEUE_DESC m_Description;
    std::mutex m_Mutex;
    std::condition_variable m_Changed;
    std::deque<std::function<void(CommandProcessor&)>> m_Work;
    std::atomic<UINT64> m_Given = 0, m_Finished = 0;
    bool m_Stop = false;
    std::thread m_Thread;
};

/// The device's clock: nanoseconds.
UINT64 ReadTimestamp();

} // namespace SoftwareDevice
