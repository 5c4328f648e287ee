#pragma once

#include "Platform/Direct3D12/Device.h"

/// The debug layer, its messages, and what a removed device leaves behind.

/// Gives ID3D12Debug1 or ID3D12DeviceRemovedExtendedDataSettings1. Set both before the device is made.
HRESULT D3D12GetDebugInterface(REFIID id, void** debug);

/// Turns on the checks of resource states, descriptor use and lifetimes for devices made afterwards.
struct ID3D12Debug1 : IUnknown {
    D3D12_INTERFACE_ID(50);
    virtual void EnableDebugLayer() = 0;
    virtual void SetEnableGPUBasedValidation(BOOL enable) = 0;
};

enum D3D12_RLDO_FLAGS : UINT {
    D3D12_RLDO_NONE = 0,
    D3D12_RLDO_SUMMARY = 1,
    D3D12_RLDO_DETAIL = 2,
    D3D12_RLDO_IGNORE_INTERNAL = 4
};
D3D12_DEFINE_FLAGS(D3D12_RLDO_FLAGS)

struct ID3D12DebugDevice : IUnknown {
    D3D12_INTERFACE_ID(51);

    /// Sends one message for every object that the program still holds, the device itself left out.
    virtual HRESULT ReportLiveDeviceObjects(D3D12_RLDO_FLAGS flags) = 0;
};

// ---- Messages ----------------------------------------------------------------------------------------------------

enum D3D12_MESSAGE_CATEGORY : UINT {
    D3D12_MESSAGE_CATEGORY_APPLICATION_DEFINED = 0,
    D3D12_MESSAGE_CATEGORY_MISCELLANEOUS = 1,
    D3D12_MESSAGE_CATEGORY_INITIALIZATION = 2,
    D3D12_MESSAGE_CATEGORY_CLEANUP = 3,
    D3D12_MESSAGE_CATEGORY_COMPILATION = 4,
    D3D12_MESSAGE_CATEGORY_STATE_CREATION = 5,
    D3D12_MESSAGE_CATEGORY_STATE_SETTING = 6,
    D3D12_MESSAGE_CATEGORY_STATE_GETTING = 7,
    D3D12_MESSAGE_CATEGORY_RESOURCE_MANIPULATION = 8,
    D3D12_MESSAGE_CATEGORY_EXECUTION = 9,
    D3D12_MESSAGE_CATEGORY_SHADER = 10,
};

enum D3D12_MESSAGE_SEVERITY : UINT {
    D3D12_MESSAGE_SEVERITY_CORRUPTION = 0,
    D3D12_MESSAGE_SEVERITY_ERROR = 1,
    D3D12_MESSAGE_SEVERITY_WARNING = 2,
    D3D12_MESSAGE_SEVERITY_INFO = 3,
    D3D12_MESSAGE_SEVERITY_MESSAGE = 4,
};

/// The mistakes that the layer finds, and the object report.
enum D3D12_MESSAGE_ID : UINT {
    D3D12_MESSAGE_ID_UNKNOWN = 0,
    D3D12_MESSAGE_ID_LIVE_OBJECT_SUMMARY = 255,
    D3D12_MESSAGE_ID_RESOURCE_BARRIER_BEFORE_AFTER_MISMATCH = 527,
    D3D12_MESSAGE_ID_INVALID_SUBRESOURCE_STATE = 538,
    D3D12_MESSAGE_ID_COMMAND_LIST_CLOSED = 547,
    D3D12_MESSAGE_ID_COMMAND_ALLOCATOR_SYNC = 552,
    D3D12_MESSAGE_ID_COMMAND_LIST_DRAW_INCOMPLETE = 700,
    D3D12_MESSAGE_ID_DESCRIPTOR_INVALID = 701,
    D3D12_MESSAGE_ID_ROOT_ARGUMENT_MISSING = 702,
    D3D12_MESSAGE_ID_COPY_OUT_OF_RANGE = 703,
    D3D12_MESSAGE_ID_CREATION_INVALID = 704,
    D3D12_MESSAGE_ID_CREATERESOURCE_STATE_IGNORED = 1328,
    D3D12_MESSAGE_ID_OBJECT_DELETED_WHILE_STILL_IN_USE = 921,
};

struct D3D12_MESSAGE {
    D3D12_MESSAGE_CATEGORY Category = {};
    D3D12_MESSAGE_SEVERITY Severity = {};
    D3D12_MESSAGE_ID ID = {};
    const char* pDescription = nullptr;
    SIZE_T DescriptionByteLength = 0;
};

struct D3D12_INFO_QUEUE_FILTER_DESC {
    UINT NumCategories = 0;
    D3D12_MESSAGE_CATEGORY* pCategoryList = nullptr;
    UINT NumSeverities = 0;
    D3D12_MESSAGE_SEVERITY* pSeverityList = nullptr;
    UINT NumIDs = 0;
    D3D12_MESSAGE_ID* pIDList = nullptr;
};

struct D3D12_INFO_QUEUE_FILTER {
    D3D12_INFO_QUEUE_FILTER_DESC AllowList, DenyList;
};

/// Keeps the debug layer's messages. A device without the layer doesn't have it.
struct ID3D12InfoQueue : IUnknown {
    D3D12_INTERFACE_ID(52);
    virtual UINT64 GetNumStoredMessages() = 0;

    /// Without a message it gives the bytes needed; the text lies behind the record.
    virtual HRESULT GetMessage(UINT64 index, D3D12_MESSAGE* message, SIZE_T* size) = 0;
    virtual void ClearStoredMessages() = 0;
    virtual HRESULT PushStorageFilter(D3D12_INFO_QUEUE_FILTER* filter) = 0;
    virtual void PopStorageFilter() = 0;
    virtual HRESULT SetBreakOnSeverity(D3D12_MESSAGE_SEVERITY severity, BOOL enable) = 0;
    virtual void SetMuteDebugOutput(BOOL mute) = 0;
};

using D3D12MessageFunc = void (*)(D3D12_MESSAGE_CATEGORY category, D3D12_MESSAGE_SEVERITY severity, D3D12_MESSAGE_ID id,
                                  LPCSTR description, void* context);
enum D3D12_MESSAGE_CALLBACK_FLAGS : UINT { D3D12_MESSAGE_CALLBACK_FLAG_NONE = 0 };

/// Hands every message that passes the filter to a function, on the thread that made the mistake or on the queue's.
struct ID3D12InfoQueue1 : ID3D12InfoQueue {
    D3D12_INTERFACE_ID(53);
    virtual HRESULT RegisterMessageCallback(D3D12MessageFunc callback, D3D12_MESSAGE_CALLBACK_FLAGS flags,
                                            void* context, DWORD* cookie) = 0;
    virtual HRESULT UnregisterMessageCallback(DWORD cookie) = 0;
};

// ---- After a removal ---------------------------------------------------------------------------------------------

enum D3D12_DRED_ENABLEMENT : UINT {
    D3D12_DRED_ENABLEMENT_SYSTEM_CONTROLLED = 0,
    D3D12_DRED_ENABLEMENT_FORCED_OFF = 1,
    D3D12_DRED_ENABLEMENT_FORCED_ON = 2,
};

struct ID3D12DeviceRemovedExtendedDataSettings1 : IUnknown {
    D3D12_INTERFACE_ID(54);
    virtual void SetAutoBreadcrumbsEnablement(D3D12_DRED_ENABLEMENT enablement) = 0;
    virtual void SetPageFaultEnablement(D3D12_DRED_ENABLEMENT enablement) = 0;
    virtual void SetBreadcrumbContextEnablement(D3D12_DRED_ENABLEMENT enablement) = 0;
};

enum D3D12_AUTO_BREADCRUMB_OP : UINT {
    D3D12_AUTO_BREADCRUMB_OP_SETMARKER = 0,
    D3D12_AUTO_BREADCRUMB_OP_BEGINEVENT = 1,
    D3D12_AUTO_BREADCRUMB_OP_ENDEVENT = 2,
    D3D12_AUTO_BREADCRUMB_OP_DRAWINSTANCED = 3,
    D3D12_AUTO_BREADCRUMB_OP_DRAWINDEXEDINSTANCED = 4,
    D3D12_AUTO_BREADCRUMB_OP_EXECUTEINDIRECT = 5,
    D3D12_AUTO_BREADCRUMB_OP_DISPATCH = 6,
    D3D12_AUTO_BREADCRUMB_OP_COPYBUFFERREGION = 7,
    D3D12_AUTO_BREADCRUMB_OP_COPYTEXTUREREGION = 8,
    D3D12_AUTO_BREADCRUMB_OP_COPYRESOURCE = 9,
    D3D12_AUTO_BREADCRUMB_OP_RESOLVESUBRESOURCE = 11,
    D3D12_AUTO_BREADCRUMB_OP_CLEARRENDERTARGETVIEW = 12,
    D3D12_AUTO_BREADCRUMB_OP_CLEARUNORDEREDACCESSVIEW = 13,
    D3D12_AUTO_BREADCRUMB_OP_CLEARDEPTHSTENCILVIEW = 14,
    D3D12_AUTO_BREADCRUMB_OP_RESOURCEBARRIER = 15,
    D3D12_AUTO_BREADCRUMB_OP_PRESENT = 17,
    D3D12_AUTO_BREADCRUMB_OP_RESOLVEQUERYDATA = 18,
    D3D12_AUTO_BREADCRUMB_OP_BUILDRAYTRACINGACCELERATIONSTRUCTURE = 31,
    D3D12_AUTO_BREADCRUMB_OP_EMITRAYTRACINGACCELERATIONSTRUCTUREPOSTBUILDINFO = 32,
    D3D12_AUTO_BREADCRUMB_OP_COPYRAYTRACINGACCELERATIONSTRUCTURE = 33,
};

/// One executed command list: its operations and how many of them finished.
struct D3D12_AUTO_BREADCRUMB_NODE1 {
    const char* pCommandListDebugNameA = nullptr;
    const char* pCommandListDebugNameW = nullptr; ///< UTF-8 as well
    const char* pCommandQueueDebugNameA = nullptr;
    const char* pCommandQueueDebugNameW = nullptr;
    ID3D12GraphicsCommandList* pCommandList = nullptr;
    ID3D12CommandQueue* pCommandQueue = nullptr;
    UINT BreadcrumbCount = 0;
    const UINT* pLastBreadcrumbValue = nullptr;
    const D3D12_AUTO_BREADCRUMB_OP* pCommandHistory = nullptr;
    const D3D12_AUTO_BREADCRUMB_NODE1* pNext = nullptr;
};

struct D3D12_DRED_AUTO_BREADCRUMBS_OUTPUT1 {
    const D3D12_AUTO_BREADCRUMB_NODE1* pHeadAutoBreadcrumbNode = nullptr;
};

enum D3D12_DRED_ALLOCATION_TYPE : UINT {
    D3D12_DRED_ALLOCATION_TYPE_COMMAND_QUEUE = 19,
    D3D12_DRED_ALLOCATION_TYPE_COMMAND_ALLOCATOR = 20,
    D3D12_DRED_ALLOCATION_TYPE_PIPELINE_STATE = 21,
    D3D12_DRED_ALLOCATION_TYPE_COMMAND_LIST = 22,
    D3D12_DRED_ALLOCATION_TYPE_FENCE = 23,
    D3D12_DRED_ALLOCATION_TYPE_DESCRIPTOR_HEAP = 24,
    D3D12_DRED_ALLOCATION_TYPE_HEAP = 25,
    D3D12_DRED_ALLOCATION_TYPE_QUERY_HEAP = 27,
    D3D12_DRED_ALLOCATION_TYPE_COMMAND_SIGNATURE = 28,
    D3D12_DRED_ALLOCATION_TYPE_RESOURCE = 34,
};

struct D3D12_DRED_ALLOCATION_NODE1 {
    const char* ObjectNameA = nullptr;
    const char* ObjectNameW = nullptr; ///< UTF-8 as well
    D3D12_DRED_ALLOCATION_TYPE AllocationType = {};
    const D3D12_DRED_ALLOCATION_NODE1* pNext = nullptr;
    const IUnknown* pObject = nullptr;
};

struct D3D12_DRED_PAGE_FAULT_OUTPUT1 {
    D3D12_GPU_VIRTUAL_ADDRESS PageFaultVA = 0;
    const D3D12_DRED_ALLOCATION_NODE1* pHeadExistingAllocationNode = nullptr;
    const D3D12_DRED_ALLOCATION_NODE1* pHeadRecentFreedAllocationNode = nullptr;
};

/// Whether a debugger watches the program.
BOOL IsDebuggerPresent();

/// What a removed device was doing. Both calls fail while the device works or when the data wasn't asked for.
struct ID3D12DeviceRemovedExtendedData1 : IUnknown {
    D3D12_INTERFACE_ID(55);
    virtual HRESULT GetAutoBreadcrumbsOutput1(D3D12_DRED_AUTO_BREADCRUMBS_OUTPUT1* output) = 0;
    virtual HRESULT GetPageFaultAllocationOutput1(D3D12_DRED_PAGE_FAULT_OUTPUT1* output) = 0;
};
