/*
 * Turns the data that Direct3D 12 keeps about a removed device (DRED) into log lines that show
 * where the GPU stopped. LogDeviceRemovedData looks for command lists that didn't finish,
 * ReportNode prints each with its open events and the operations around the stop, and a page fault
 * is followed by the allocations at its address. The history holds only operation numbers, so
 * event names come from FindRecordedEvents and are matched by order: the nth BeginEvent takes the
 * nth recorded name.
 */
#include "Core/Log.h"
#include "RHI/Device.h"
#include "RHI/Events.h"

#include <algorithm>

namespace Engine::RHI {

namespace {

template <typename... Arguments>
void Report(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    Log(LogLevel::Error, LogCategory::RHI, format, std::forward<Arguments>(arguments)...);
}

// The numbers are those of D3D12_AUTO_BREADCRUMB_OP. One without a case still shows up as its
// number, so 10 gives "op 10".
std::string OperationName(std::uint32_t operation) {
    switch (operation) {
    case 0:
        return "SetMarker";
    case 1:
        return "BeginEvent";
    case 2:
        return "EndEvent";
    case 3:
        return "DrawInstanced";
    case 4:
        return "DrawIndexedInstanced";
    case 5:
        return "ExecuteIndirect";
    case 6:
        return "Dispatch";
    case 7:
        return "CopyBufferRegion";
    case 8:
        return "CopyTextureRegion";
    case 9:
        return "CopyResource";
    case 11:
        return "ResolveSubresource";
    case 12:
        return "ClearRenderTargetView";
    case 13:
        return "ClearUnorderedAccessView";
    case 14:
        return "ClearDepthStencilView";
    case 15:
        return "ResourceBarrier";
    case 16:
        return "ExecuteBundle";
    case 17:
        return "Present";
    case 18:
        return "ResolveQueryData";
    case 19:
        return "BeginSubmission";
    case 20:
        return "EndSubmission";
    case 26:
        return "WriteBufferImmediate";
    case 31:
        return "BuildRaytracingAccelerationStructure";
    case 33:
        return "CopyRaytracingAccelerationStructure";
    case 34:
        return "DispatchRays";
    case 39:
        return "SetPipelineState1";
    case 42:
        return "DispatchMesh";
    default:
        return fmt::format("op {}", operation);
    }
}

// The numbers are those of D3D12_DRED_ALLOCATION_TYPE; one without a case is just an "object".
const char* AllocationKind(std::uint32_t type) {
    switch (type) {
    case 19:
        return "command queue";
    case 20:
        return "command allocator";
    case 21:
        return "pipeline state";
    case 22:
        return "command list";
    case 23:
        return "fence";
    case 24:
        return "descriptor heap";
    case 25:
        return "heap";
    case 27:
        return "query heap";
    case 28:
        return "command signature";
    case 34:
        return "resource";
    case 42:
        return "state object";
    default:
        return "object";
    }
}

// Null and empty names count alike: the wide one wins, then the narrow one, then "(unnamed)".
const char* NameOf(const char* wide, const char* narrow) {
    return wide && *wide ? wide : narrow && *narrow ? narrow : "(unnamed)";
}

bool IsBegin(const D3D12_AUTO_BREADCRUMB_NODE1& node, std::uint32_t index) {
    return node.pCommandHistory[index] == D3D12_AUTO_BREADCRUMB_OP_BEGINEVENT;
}

// Counts the BeginEvents before an index, which is also the place of the name for a BeginEvent at
// that index. For Begin, Draw, Begin it gives 1 at index 2, so the second event takes names[1].
std::uint32_t CountBegins(const D3D12_AUTO_BREADCRUMB_NODE1& node, std::uint32_t end) {
    std::uint32_t begins = 0;
    for (std::uint32_t i = 0; i < end; ++i) begins += IsBegin(node, i);
    return begins;
}

/// The events that were open when the GPU stopped, outermost first.
std::vector<std::string> OpenEvents(const D3D12_AUTO_BREADCRUMB_NODE1& node, std::uint32_t end,
                                    const std::vector<std::string>& names) {
    std::vector<std::string> open;
    // Moves on at each BeginEvent and never back, since names are stored in the order of the
    // begins. With names A, B, C, the history Begin, End, Begin, Begin leaves B and C open.
    std::size_t next = 0;
    for (std::uint32_t i = 0; i < end; ++i) {
        if (IsBegin(node, i)) {
            open.push_back(next < names.size() ? names[next] : "?");
            ++next;
        } else if (node.pCommandHistory[i] == D3D12_AUTO_BREADCRUMB_OP_ENDEVENT && !open.empty()) {
            open.pop_back();
        }
    }
    return open;
}

void ReportNode(const D3D12_AUTO_BREADCRUMB_NODE1& node, std::uint32_t completed) {
    const std::uint32_t count = node.BreadcrumbCount, stopped = std::min(completed, count);
    Report("  DRED: command list '{}' on '{}': {} of {} operations finished",
           NameOf(node.pCommandListDebugNameW, nullptr), NameOf(node.pCommandQueueDebugNameW, nullptr), completed,
           count);

    // The device knows only that events began; their names are those recorded with the list.
    const std::uint32_t total = CountBegins(node, count);
    const RecordedEvents recorded = FindRecordedEvents(node.pCommandList, node.pCommandListDebugNameW);
    // The list may have been recorded anew since the GPU got it, so the recording with as many
    // names as the history has BeginEvents is taken. With 5 begins, 3 current names and 5 previous
    // ones, the previous are used; if both fit, the current ones win.
    const std::vector<std::string>* names = recorded.Current.size() == total    ? &recorded.Current
                                            : recorded.Previous.size() == total ? &recorded.Previous
                                                                                : nullptr;
    // The equal count keeps every index into the names in range. Without any BeginEvent there is
    // nothing to name, and neither branch logs.
    if (total && names) {
        const std::vector<std::string> open = OpenEvents(node, stopped, *names);
        const std::uint32_t begun = CountBegins(node, stopped);
        if (!open.empty())
            Report("    In event: {}", fmt::join(open, " > "));
        else if (begun)
            Report("    Between events, after: {}", (*names)[begun - 1]);
    } else if (total) {
        Report("    Event names unknown ({} recorded for {} BeginEvents)",
               std::max(recorded.Current.size(), recorded.Previous.size()), total);
    }

    // Shows up to four finished operations and up to eight from the stop on: with 100 finished of
    // 300, those are 96 to 107. The test for small values keeps the unsigned subtraction from
    // wrapping.
    const std::uint32_t first = completed < 5 ? 0 : completed - 4;
    for (std::uint32_t i = first; i < std::min(completed + 8, count); ++i) {
        std::string text = OperationName(node.pCommandHistory[i]);
        if (IsBegin(node, i) && total && names) text += fmt::format(" \"{}\"", (*names)[CountBegins(node, i)]);
        Report("    [{:4}] {}{}", i, text, i == completed ? "   <-- the GPU stopped here (or in the next few)" : "");
    }
}

void ReportAllocations(const D3D12_DRED_ALLOCATION_NODE1* node, const char* label) {
    // A null head logs nothing, and the cap of 20 nodes keeps a long list from flooding the log.
    for (int i = 0; node && i < 20; ++i, node = node->pNext)
        Report("  {}: '{}' ({})", label, NameOf(node->ObjectNameW, node->ObjectNameA),
               AllocationKind(node->AllocationType));
}

} // namespace

void LogDeviceRemovedData(ID3D12Device* device) {
    ComPtr<ID3D12DeviceRemovedExtendedData1> data;
    if (FAILED(device->QueryInterface(IID_PPV_ARGS(&data)))) {
        Report("  No DRED data: GPU diagnostics were off");
        return;
    }

    D3D12_DRED_AUTO_BREADCRUMBS_OUTPUT1 breadcrumbs;
    if (SUCCEEDED(data->GetAutoBreadcrumbsOutput1(&breadcrumbs))) {
        bool any = false;
        for (const auto* node = breadcrumbs.pHeadAutoBreadcrumbNode; node; node = node->pNext) {
            const std::uint32_t completed = node->pLastBreadcrumbValue ? *node->pLastBreadcrumbValue : 0;
            // A list that finished, or that holds no operations, has nothing to explain. A missing
            // counter was read as 0, so such a list is reported from its first operation.
            if (completed >= node->BreadcrumbCount) continue;
            ReportNode(*node, completed);
            any = true;
        }
        if (!any)
            Report("  DRED: every command list finished (the fault was outside recorded work, e.g. Present or the "
                   "driver)");
    }

    D3D12_DRED_PAGE_FAULT_OUTPUT1 fault;
    // An address of 0 means that no fault was recorded; a failed query ends in the same message.
    if (SUCCEEDED(data->GetPageFaultAllocationOutput1(&fault)) && fault.PageFaultVA) {
        Report("  DRED: page fault at GPU address 0x{:X}", fault.PageFaultVA);
        ReportAllocations(fault.pHeadExistingAllocationNode, "allocation there");
        ReportAllocations(fault.pHeadRecentFreedAllocationNode, "recently freed there");
    } else {
        Report("  DRED: no page fault recorded");
    }
}

} // namespace Engine::RHI
