#pragma once

#include "Platform/Direct3D12/DescriptorHeap.h"

#include <deque>
#include <mutex>

namespace SoftwareDevice {

class PipelineState;
struct BoundProgram;

/// The debug layer's messages. Part of the device: its references are the device's.
class InfoQueue final : public ID3D12InfoQueue1 {
public:
    explicit InfoQueue(Device& device) : m_Device(device) {}

    void Add(D3D12_MESSAGE_CATEGORY category, D3D12_MESSAGE_SEVERITY severity, D3D12_MESSAGE_ID id,
             const std::string& text);

    HRESULT QueryInterface(REFIID id, void** object) override;
    ULONG AddRef() override;
    ULONG Release() override;
    UINT64 GetNumStoredMessages() override;
    HRESULT GetMessage(UINT64 index, D3D12_MESSAGE* message, SIZE_T* size) override;
    void ClearStoredMessages() override;
    HRESULT PushStorageFilter(D3D12_INFO_QUEUE_FILTER* filter) override;
    void PopStorageFilter() override;
    HRESULT SetBreakOnSeverity(D3D12_MESSAGE_SEVERITY severity, BOOL enable) override;
    void SetMuteDebugOutput(BOOL) override {}
    HRESULT RegisterMessageCallback(D3D12MessageFunc callback, D3D12_MESSAGE_CALLBACK_FLAGS flags, void* context,
                                    DWORD* cookie) override;
    HRESULT UnregisterMessageCallback(DWORD cookie) override;

private:
    struct Message {
        D3D12_MESSAGE_CATEGORY Category;
        D3D12_MESSAGE_SEVERITY Severity;
        D3D12_MESSAGE_ID Id;
        std::string Text;
    };
    struct Condition {
        std::vector<D3D12_MESSAGE_CATEGORY> Categories;
        std::vector<D3D12_MESSAGE_SEVERITY> Severities;
        std::vector<D3D12_MESSAGE_ID> Ids;

        explicit Condition(const D3D12_INFO_QUEUE_FILTER_DESC& description);
        bool IsEmpty() const { return Categories.empty() && Severities.empty() && Ids.empty(); }
        bool Names(const Message& message) const;
    };
    struct Filter {
        Condition Allow, Deny;
    };
    struct Callback {
        DWORD Cookie;
        D3D12MessageFunc Function;
        void* Context;
    };

    Device& m_Device;
    std::mutex m_Mutex;
    std::deque<Message> m_Messages;
    std::vector<Filter> m_Filters;
    std::vector<Callback> m_Callbacks;
    DWORD m_LastCookie = 0;
    UINT m_BreakSeverities = 0;
};

/// Lists the program's objects. Part of the device, as the info queue is.
class DebugDevice final : public ID3D12DebugDevice {
public:
    explicit DebugDevice(Device& device) : m_Device(device) {}
    HRESULT QueryInterface(REFIID id, void** object) override;
    ULONG AddRef() override;
    ULONG Release() override;
    HRESULT ReportLiveDeviceObjects(D3D12_RLDO_FLAGS flags) override;

private:
    Device& m_Device;
};

/// Follows the states of resources while a queue executes, and checks every use against them.
class StateChecker {
public:
    explicit StateChecker(Device& device) : m_Device(device) {}

    void SetList(const std::string& name) {
        m_List = name;
        SetHeaps(nullptr, nullptr);
    }
    void SetHeaps(const DescriptorHeap* first, const DescriptorHeap* second) {
        m_Heaps[0] = first, m_Heaps[1] = second;
    }
    void Apply(const D3D12_RESOURCE_BARRIER& barrier);

    /// Checks that subresources are in a state that allows the use. Buffers, and textures in the common state, take on
    /// read states by themselves.
    void Use(Resource& resource, UINT firstLevel, UINT levels, UINT firstSlice, UINT slices,
             D3D12_RESOURCE_STATES needed, const char* what);
    void UseAll(Resource& resource, D3D12_RESOURCE_STATES needed, const char* what);
    void UseSubresource(Resource& resource, UINT subresource, D3D12_RESOURCE_STATES needed, const char* what);

    /// Checks the descriptors of a table that a program reads.
    void UseTable(SIZE_T table, const BoundProgram& program, UINT entry, D3D12_RESOURCE_STATES readState);

    void Report(D3D12_MESSAGE_ID id, const std::string& text);

    /// At the end of an execution buffers fall back to the common state, and so do textures that came from it by use.
    void Decay();

private:
    Device& m_Device;
    std::string m_List;
    const DescriptorHeap* m_Heaps[2] = {};
    /// Without references: the program may have released them, but they outlive the execution.
    std::vector<Resource*> m_Promoted;
};

/// The names of a state's bits.
std::string DescribeState(D3D12_RESOURCE_STATES state);

} // namespace SoftwareDevice
