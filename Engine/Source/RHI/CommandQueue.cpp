#include "RHI/CommandQueue.h"

#include "Core/Log.h"

#include <exception>
#include <stdexcept>

namespace Engine::RHI {

CommandQueue::CommandQueue(ID3D12Device* device, D3D12_COMMAND_LIST_TYPE type) {
    D3D12_COMMAND_QUEUE_DESC desc;
    desc.Type = type;
    D3D_CHECK(device->CreateCommandQueue(&desc, IID_PPV_ARGS(&m_Queue)));
    m_Queue->SetName("Graphics Queue");
    D3D_CHECK(device->CreateFence(0, D3D12_FENCE_FLAG_NONE, IID_PPV_ARGS(&m_Fence)));
    m_FenceEvent = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    if (!m_FenceEvent) throw std::runtime_error("Failed to create fence event.");
}

CommandQueue::~CommandQueue() {
    // A lost device makes the wait throw, and this may run while that same loss unwinds the stack.
    try {
        Flush();
    } catch (const std::exception& error) {
        Log(LogLevel::Warn, LogCategory::RHI, "The GPU could not be waited for: {}", error.what());
    }
    CloseHandle(m_FenceEvent);
}

std::uint64_t CommandQueue::Signal() {
    const std::uint64_t value = m_NextValue++;
    D3D_CHECK(m_Queue->Signal(m_Fence.Get(), value));
    return value;
}

std::uint64_t CommandQueue::WaitForFence(std::uint64_t value) {
    std::uint64_t completed = m_Fence->GetCompletedValue();
    ThrowIfLost(completed);
    if (completed >= value) return completed;
    D3D_CHECK(m_Fence->SetEventOnCompletion(value, m_FenceEvent));
    WaitForSingleObject(m_FenceEvent, INFINITE);
    completed = m_Fence->GetCompletedValue();
    ThrowIfLost(completed);
    return completed;
}

/// A removed device reports the largest value, which must not pass for finished work.
void CommandQueue::ThrowIfLost(std::uint64_t completed) const {
    if (completed == UINT64_MAX)
        CheckD3D12Call(DXGI_ERROR_DEVICE_REMOVED, "CommandQueue::WaitForFence (the fence reports a removed device)",
                       __FILE__, __LINE__);
}

} // namespace Engine::RHI
