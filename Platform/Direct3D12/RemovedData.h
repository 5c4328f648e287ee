#pragma once

#include "Platform/Direct3D12/Debug.h"

#include <deque>
#include <mutex>
#include <string>
#include <vector>

namespace SoftwareDevice {

class Device;

/// What the command lists at work were doing when the device was removed. Part of the device, as the info queue is.
class RemovedData final : public ID3D12DeviceRemovedExtendedData1 {
public:
    explicit RemovedData(Device& device) : m_Device(device) {}

    /// Adds an interrupted command list.
    void Add(ID3D12GraphicsCommandList* list, const std::string& listName, ID3D12CommandQueue* queue,
             const std::string& queueName, const std::vector<D3D12_AUTO_BREADCRUMB_OP>& operations, UINT finished);

    HRESULT QueryInterface(REFIID id, void** object) override;
    ULONG AddRef() override;
    ULONG Release() override;
    HRESULT GetAutoBreadcrumbsOutput1(D3D12_DRED_AUTO_BREADCRUMBS_OUTPUT1* output) override;
    HRESULT GetPageFaultAllocationOutput1(D3D12_DRED_PAGE_FAULT_OUTPUT1* output) override;

private:
    struct Node {
        D3D12_AUTO_BREADCRUMB_NODE1 Public;
        std::string List, Queue;
        std::vector<D3D12_AUTO_BREADCRUMB_OP> Operations;
        UINT Finished = 0;
    };

    Device& m_Device;
    std::mutex m_Mutex;
    std::deque<Node> m_Nodes;
};

/// Which diagnostics devices made from now on collect.
struct RemovalSettings {
    bool Breadcrumbs = false;
};
RemovalSettings& GetRemovalSettings();

} // namespace SoftwareDevice
