/*
 * Keeps a linked list of breadcrumb nodes, one for each interrupted command list, and hands out
 * its head once the device is removed. Each node owns copies of the names and operations that its
 * public part points to.
 */
#include "Platform/Direct3D12/RemovedData.h"

#include "Platform/Direct3D12/DeviceImpl.h"

namespace SoftwareDevice {

RemovalSettings& GetRemovalSettings() {
    static RemovalSettings settings;
    return settings;
}

void RemovedData::Add(ID3D12GraphicsCommandList* list, const std::string& listName, ID3D12CommandQueue* queue,
                      const std::string& queueName, const std::vector<D3D12_AUTO_BREADCRUMB_OP>& operations,
                      UINT finished) {
    std::lock_guard lock(m_Mutex);
    // A deque leaves its nodes in place as it grows, so the pointers into this node and the pNext
    // links stay valid.
    Node& node = m_Nodes.emplace_back();
    node.List = listName;
    node.Queue = queueName;
    node.Operations = operations;
    node.Finished = finished;
    const char *listText = node.List.empty() ? nullptr : node.List.c_str(),
               *queueText = node.Queue.empty() ? nullptr : node.Queue.c_str();
    node.Public = {listText,
                   listText,
                   queueText,
                   queueText,
                   list,
                   queue,
                   UINT(node.Operations.size()),
                   &node.Finished,
                   node.Operations.data(),
                   nullptr};
    // The new node ends the list; its predecessor, if there is one, now points to it.
    if (m_Nodes.size() > 1) m_Nodes[m_Nodes.size() - 2].Public.pNext = &node.Public;
}

// References count on the device, which this object is part of.
HRESULT RemovedData::QueryInterface(REFIID id, void** object) {
    return m_Device.QueryInterface(id, object);
}
ULONG RemovedData::AddRef() {
    return m_Device.AddRef();
}
ULONG RemovedData::Release() {
    return m_Device.Release();
}

HRESULT RemovedData::GetAutoBreadcrumbsOutput1(D3D12_DRED_AUTO_BREADCRUMBS_OUTPUT1* output) {
    if (!output) return E_INVALIDARG;
    if (!m_Device.IsRemoved()) return DXGI_ERROR_INVALID_CALL;
    // Waits before it takes the lock, so that a thread still in Add can finish.
    m_Device.WaitForQueuesToStop();
    std::lock_guard lock(m_Mutex);
    output->pHeadAutoBreadcrumbNode = m_Nodes.empty() ? nullptr : &m_Nodes.front().Public;
    return S_OK;
}

// Succeeds with an empty output, as nothing here records page faults.
HRESULT RemovedData::GetPageFaultAllocationOutput1(D3D12_DRED_PAGE_FAULT_OUTPUT1* output) {
    if (!output) return E_INVALIDARG;
    if (!m_Device.IsRemoved()) return DXGI_ERROR_INVALID_CALL;
    *output = {};
    return S_OK;
}

} // namespace SoftwareDevice
