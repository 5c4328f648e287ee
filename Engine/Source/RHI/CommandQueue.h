#pragma once

#include "RHI/Direct3D.h"

namespace Engine::RHI {

/// A queue of the GPU with the fence that tells how far it has come.
class CommandQueue {
public:
    CommandQueue(ID3D12Device* device, D3D12_COMMAND_LIST_TYPE type);
    /// Waits until the GPU is idle.
    ~CommandQueue();
    CommandQueue(const CommandQueue&) = delete;
    CommandQueue& operator=(const CommandQueue&) = delete;

    ID3D12CommandQueue* Get() const { return m_Queue.Get(); }

    /// Marks the end of the work given so far; wait for the value that it returns.
    std::uint64_t Signal();
    /// Returns the value reached, once that is at least `value`. Throws when the device is lost.
    std::uint64_t WaitForFence(std::uint64_t value);
    /// Waits for everything given so far.
    void Flush() { WaitForFence(Signal()); }
    /// How far the GPU is right now.
    std::uint64_t GetCompletedValue() const { return m_Fence->GetCompletedValue(); }

private:
    void ThrowIfLost(std::uint64_t completed) const;

    ComPtr<ID3D12CommandQueue> m_Queue;
    ComPtr<ID3D12Fence> m_Fence;
    HANDLE m_FenceEvent = nullptr;
    std::uint64_t m_NextValue = 1;
};

} // namespace Engine::RHI
