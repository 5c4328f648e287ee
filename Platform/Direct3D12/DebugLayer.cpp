/*
 * Keeps the debug layer's messages in a bounded queue and checks the barriers and resource uses of
 * a command list against the state tracked for each subresource. A message must pass the newest
 * filter and the limit on repeats before it is stored, handed to the callbacks and, for chosen
 * severities, turned into a trap. The checker reads and writes the states held by the resources
 * themselves, so its calls must follow the order of the commands, with Decay afterwards to take
 * promoted resources back to the common state. The queue and the debug device forward their
 * reference counting to the device.
 */
#include "Platform/Direct3D12/DebugLayer.h"

#include "Platform/Direct3D12/DeviceImpl.h"
#include "Platform/Direct3D12/PipelineState.h"
#include "Platform/Direct3D12/ResourceImpl.h"

#include <fmt/format.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <fstream>
#include <string_view>

namespace SoftwareDevice {

namespace {
// When the queue is full the oldest message makes room for the new one, so memory stays bounded
// and indices shift down by one.
constexpr SIZE_T kMostMessages = 1024;
constexpr UINT kMostSame = 8; ///< a mistake made in every frame is told a few times, not for ever
} // namespace

} // namespace SoftwareDevice

// Linux names the tracing process in this status file, with 0 for none. A line "TracerPid:\t1234"
// gives 1234 and so a true result; atoi skips the tab. If the file can't be opened, the loop never
// runs and the answer is FALSE.
BOOL IsDebuggerPresent() {
    constexpr std::string_view kTracer = "TracerPid:";
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with(kTracer)) return std::atoi(line.c_str() + kTracer.size()) != 0;
    return FALSE;
}

namespace SoftwareDevice {

// ---- Messages ----------------------------------------------------------------------------------------------------

InfoQueue::Condition::Condition(const D3D12_INFO_QUEUE_FILTER_DESC& d)
    : Categories(d.pCategoryList, d.pCategoryList + d.NumCategories),
      Severities(d.pSeverityList, d.pSeverityList + d.NumSeverities),
      Ids(d.pIDList, d.pIDList + d.NumIDs) {}

// One match in one of the three lists is enough, and an empty list matches nothing. A condition
// with the severity INFO and the id 527 therefore names every INFO message as well as every
// message with that id.
bool InfoQueue::Condition::Names(const Message& message) const {
    return std::ranges::find(Categories, message.Category) != Categories.end() ||
           std::ranges::find(Severities, message.Severity) != Severities.end() ||
           std::ranges::find(Ids, message.Id) != Ids.end();
}

// A message that is filtered out or repeated too often returns early, so it reaches neither the
// store nor the callbacks, and it can't cause a break.
void InfoQueue::Add(D3D12_MESSAGE_CATEGORY category, D3D12_MESSAGE_SEVERITY severity, D3D12_MESSAGE_ID id,
                    const std::string& text) {
    const Message message = {category, severity, id, text};
    // Copied under the lock and called after it is released, so that a callback may use the queue
    // itself and a slow one doesn't hold up other threads.
    std::vector<Callback> callbacks;
    {
        std::lock_guard lock(m_Mutex);
        if (!m_Filters.empty()) {
            // Only the filter on top of the stack counts; those below wait until it is popped.
            // Denying wins over allowing, and an empty allow list lets everything through that
            // isn't denied.
            const Filter& filter = m_Filters.back();
            if (filter.Deny.Names(message) || (!filter.Allow.IsEmpty() && !filter.Allow.Names(message))) return;
        }
        // Counts equal texts among the messages still stored: with eight of them there, the ninth
        // is dropped. Clearing the queue, or pushing old messages out of it, lets the same text in
        // again. INFO messages are exempt from the limit.
        if (severity != D3D12_MESSAGE_SEVERITY_INFO &&
            std::ranges::count(m_Messages, text, &Message::Text) >= kMostSame)
            return;
        if (m_Messages.size() == kMostMessages) m_Messages.pop_front();
        m_Messages.push_back(message);
        callbacks = m_Callbacks;
    }
    for (const Callback& callback : callbacks)
        callback.Function(category, severity, id, text.c_str(), callback.Context);
    // The shift binds before the mask, so this tests the bit numbered by the severity: ERROR is 1
    // and looks at mask 0x2. The trap comes last, when the message is already stored and the
    // callbacks have seen it.
    if (m_BreakSeverities >> severity & 1) std::raise(SIGTRAP);
}

// The queue acts as another face of the device: references taken or released here count as the
// device's own.
HRESULT InfoQueue::QueryInterface(REFIID id, void** object) {
    return m_Device.QueryInterface(id, object);
}
ULONG InfoQueue::AddRef() {
    return m_Device.AddRef();
}
ULONG InfoQueue::Release() {
    return m_Device.Release();
}

UINT64 InfoQueue::GetNumStoredMessages() {
    std::lock_guard lock(m_Mutex);
    return m_Messages.size();
}

// Meant to be called twice, first without a message to learn the size, then with a buffer of that
// size. Between the calls another thread may clear the queue or push out its oldest message, so
// the index can then mean another message; the size is therefore checked again. On failure the
// caller's size stays as it was.
HRESULT InfoQueue::GetMessage(UINT64 index, D3D12_MESSAGE* message, SIZE_T* size) {
    std::lock_guard lock(m_Mutex);
    if (!size || index >= m_Messages.size()) return E_INVALIDARG;
    const Message& stored = m_Messages[index];
    // The record, the text and its terminating zero. Where the record takes 32 bytes, as on usual
    // 64-bit platforms, the text "abc" needs 32 + 3 + 1 = 36.
    const SIZE_T needed = sizeof(D3D12_MESSAGE) + stored.Text.size() + 1;
    if (message) {
        if (*size < needed) return E_INVALIDARG;
        // The text starts right behind the record in the caller's buffer, and pDescription points
        // there. A copy of the record alone still depends on that buffer.
        char* text = reinterpret_cast<char*>(message + 1);
        std::memcpy(text, stored.Text.c_str(), stored.Text.size() + 1);
        *message = {stored.Category, stored.Severity, stored.Id, text, stored.Text.size() + 1};
    }
    *size = needed;
    return S_OK;
}

void InfoQueue::ClearStoredMessages() {
    std::lock_guard lock(m_Mutex);
    m_Messages.clear();
}

// The new filter replaces the one below it until it is popped; the two are not combined.
HRESULT InfoQueue::PushStorageFilter(D3D12_INFO_QUEUE_FILTER* filter) {
    if (!filter) return E_INVALIDARG;
    std::lock_guard lock(m_Mutex);
    m_Filters.push_back({Condition(filter->AllowList), Condition(filter->DenyList)});
    return S_OK;
}

void InfoQueue::PopStorageFilter() {
    std::lock_guard lock(m_Mutex);
    // Popping without a filter does nothing.
    if (!m_Filters.empty()) m_Filters.pop_back();
}

HRESULT InfoQueue::SetBreakOnSeverity(D3D12_MESSAGE_SEVERITY severity, BOOL enable) {
    // One bit for each severity, the same layout that Add tests: WARNING is 2 and gives 0x4. The
    // other severities keep their setting.
    const UINT bit = 1u << severity;
    m_BreakSeverities = enable ? m_BreakSeverities | bit : m_BreakSeverities & ~bit;
    return S_OK;
}

// The cookie is the only handle for removal. Registering the same function twice gives two entries
// with different cookies, and both are called.
HRESULT InfoQueue::RegisterMessageCallback(D3D12MessageFunc callback, D3D12_MESSAGE_CALLBACK_FLAGS, void* context,
                                           DWORD* cookie) {
    if (!callback || !cookie) return E_INVALIDARG;
    std::lock_guard lock(m_Mutex);
    *cookie = ++m_LastCookie;
    m_Callbacks.push_back({*cookie, callback, context});
    return S_OK;
}

// Doesn't wait for calls under way: Add may have copied the list just before, so the context must
// outlive such a call. A cookie that matches no entry gives E_INVALIDARG.
HRESULT InfoQueue::UnregisterMessageCallback(DWORD cookie) {
    std::lock_guard lock(m_Mutex);
    return std::erase_if(m_Callbacks, [&](const Callback& c) { return c.Cookie == cookie; }) ? S_OK : E_INVALIDARG;
}

HRESULT DebugDevice::QueryInterface(REFIID id, void** object) {
    return m_Device.QueryInterface(id, object);
}
ULONG DebugDevice::AddRef() {
    return m_Device.AddRef();
}
ULONG DebugDevice::Release() {
    return m_Device.Release();
}
HRESULT DebugDevice::ReportLiveDeviceObjects(D3D12_RLDO_FLAGS) {
    m_Device.ReportLiveObjects();
    return S_OK;
}

// ---- States ------------------------------------------------------------------------------------------------------

std::string DescribeState(D3D12_RESOURCE_STATES state) {
    static constexpr std::pair<UINT, const char*> kNames[] = {{0x1, "VERTEX_AND_CONSTANT_BUFFER"},
                                                              {0x2, "INDEX_BUFFER"},
                                                              {0x4, "RENDER_TARGET"},
                                                              {0x8, "UNORDERED_ACCESS"},
                                                              {0x10, "DEPTH_WRITE"},
                                                              {0x20, "DEPTH_READ"},
                                                              {0x40, "NON_PIXEL_SHADER_RESOURCE"},
                                                              {0x80, "PIXEL_SHADER_RESOURCE"},
                                                              {0x200, "INDIRECT_ARGUMENT"},
                                                              {0x400, "COPY_DEST"},
                                                              {0x800, "COPY_SOURCE"},
                                                              {0x1000, "RESOLVE_DEST"},
                                                              {0x2000, "RESOLVE_SOURCE"},
                                                              {0x400000, "RAYTRACING_ACCELERATION_STRUCTURE"}};
    std::string text;
    // A combined state joins its names: 0xC0 becomes
    // "NON_PIXEL_SHADER_RESOURCE|PIXEL_SHADER_RESOURCE". Zero has no bit to match and ends up as
    // "COMMON".
    for (const auto& [bit, name] : kNames)
        if (state & bit) text += (text.empty() ? "" : "|") + std::string(name);
    return text.empty() ? "COMMON" : text;
}

namespace {

// The states that only read: 0x1, 0x2, 0x20, 0x40, 0x80, 0x200, 0x800 and 0x2000 together. A new
// read state must be added here, or IsRead rejects each combination with it.
constexpr UINT kReadStates = 0x2AE3;
// True only if no writing bit is set. The common state is zero and doesn't count as reading.
bool IsRead(UINT state) {
    return state && !(state & ~kReadStates);
}

/// Whether a resource in one state may be used as if it were in another.
bool Allows(const Resource& resource, UINT state, UINT needed) {
    // All needed bits must be present: 0xC0 serves a need for 0x40, but not the reverse. Since
    // zero is contained in everything, a need for the common state is met only by the common state
    // itself.
    if ((state & needed) == needed && (needed || !state)) return true;
    if (needed == D3D12_RESOURCE_STATE_DEPTH_READ && state == D3D12_RESOURCE_STATE_DEPTH_WRITE) return true;
    // Outside the common state a buffer may still move between reading states, say from 0x1 to
    // 0x800; a texture needs a barrier for that.
    if (state != D3D12_RESOURCE_STATE_COMMON) return resource.IsBuffer() && IsRead(state) && IsRead(needed);
    // From the common state buffers go anywhere by themselves, textures to what only reads and to copies.
    return resource.IsBuffer() || IsRead(needed) || needed == D3D12_RESOURCE_STATE_COPY_DEST;
}

} // namespace

void StateChecker::Report(D3D12_MESSAGE_ID id, const std::string& text) {
    m_Device.ReportMistake(D3D12_MESSAGE_CATEGORY_EXECUTION, id, fmt::format("Command list '{}': {}", m_List, text));
}

void StateChecker::Apply(const D3D12_RESOURCE_BARRIER& barrier) {
    // The Transition part is meaningful only for this type; other barriers change no tracked
    // state.
    if (barrier.Type != D3D12_RESOURCE_BARRIER_TYPE_TRANSITION) return;
    auto& resource = *static_cast<Resource*>(barrier.Transition.pResource);
    const D3D12_RESOURCE_STATES before = barrier.Transition.StateBefore, after = barrier.Transition.StateAfter;
    const bool all = barrier.Transition.Subresource == D3D12_RESOURCE_BARRIER_ALL_SUBRESOURCES;
    const auto tell = [&](const char* why) {
        Report(D3D12_MESSAGE_ID_RESOURCE_BARRIER_BEFORE_AFTER_MISMATCH,
               fmt::format("a barrier takes '{}' from {} to {}, but {}", resource.GetName(), DescribeState(before),
                           DescribeState(after), why));
    };
    if (before == after) return tell("these are the same");
    if (resource.GetHeapType() != D3D12_HEAP_TYPE_DEFAULT) return tell("upload and readback buffers keep their state");
    // One barrier over all subresources gives at most one message, however many of them are in the
    // wrong state.
    bool told = false;
    // A buffer decays even after an explicit barrier, so it is noted for Decay. A texture keeps
    // the state that a barrier gave it and is taken off the list.
    if (resource.IsBuffer())
        m_Promoted.push_back(&resource);
    else
        std::erase(m_Promoted, &resource);
    for (UINT i = 0; i < resource.GetStates().size(); ++i) {
        if (!all && i != barrier.Transition.Subresource) continue;
        D3D12_RESOURCE_STATES& state = resource.GetStates()[i];
        // A state that the resource could have reached by itself is accepted too: a buffer still
        // tracked as common may name COPY_DEST as its state before. After a mismatch the new state
        // is set all the same, so that later commands are judged by what the barrier declared.
        if (state != before && !Allows(resource, state, before) && !told) {
            Report(D3D12_MESSAGE_ID_RESOURCE_BARRIER_BEFORE_AFTER_MISMATCH,
                   fmt::format("a barrier takes '{}' (subresource {}) from {} to {}, but it is in {}",
                               resource.GetName(), i, DescribeState(before), DescribeState(after),
                               DescribeState(state)));
            told = true;
        }
        // The first half of a split barrier leaves the resource in no usable state; its end sets the new one.
        if (barrier.Flags != D3D12_RESOURCE_BARRIER_FLAG_BEGIN_ONLY) state = after;
    }
}

void StateChecker::Use(Resource& resource, UINT firstLevel, UINT levels, UINT firstSlice, UINT slices,
                       D3D12_RESOURCE_STATES needed, const char* what) {
    const UINT levelCount = resource.GetDescription().MipLevels;
    for (UINT slice = firstSlice; slice < firstSlice + slices; ++slice)
        for (UINT level = firstLevel; level < firstLevel + levels; ++level) {
            // Mip levels run fastest: with 4 levels, level 1 of slice 2 is subresource 2 * 4 + 1 =
            // 9. UseSubresource takes the same number apart again, 9 % 4 = 1 and 9 / 4 = 2.
            const UINT subresource = slice * levelCount + level;
            if (subresource >= resource.GetStates().size()) return;
            D3D12_RESOURCE_STATES& state = resource.GetStates()[subresource];
            if (!Allows(resource, state, needed)) {
                Report(D3D12_MESSAGE_ID_INVALID_SUBRESOURCE_STATE,
                       fmt::format("{} uses '{}' (subresource {}) in {}, but it is in {}", what, resource.GetName(),
                                   subresource, DescribeState(needed), DescribeState(state)));
                // One message per use is enough; the remaining subresources are neither checked
                // nor promoted.
                return;
            }
            // The first use out of the common state promotes the subresource without a barrier,
            // and Decay must later undo this.
            if (state == D3D12_RESOURCE_STATE_COMMON && needed) {
                state = needed;
                m_Promoted.push_back(&resource);
            } else if (resource.IsBuffer()) {
                // Reading states of a buffer add up: 0x1 followed by a use as 0x800 leaves 0x801,
                // so both uses are allowed from then on.
                state = state | needed;
            }
        }
}

void StateChecker::UseAll(Resource& resource, D3D12_RESOURCE_STATES needed, const char* what) {
    Use(resource, 0, resource.GetDescription().MipLevels, 0, resource.GetArraySize(), needed, what);
}

void StateChecker::UseSubresource(Resource& resource, UINT subresource, D3D12_RESOURCE_STATES needed,
                                  const char* what) {
    const UINT levels = resource.GetDescription().MipLevels;
    Use(resource, subresource % levels, 1, subresource / levels, 1, needed, what);
}

// Checks the descriptors that one shader resource reads through a table, from the heap down to the
// state of the resource shown. The entries of the program and the resources of its code share one
// index, so both lists must keep the same order.
void StateChecker::UseTable(SIZE_T table, const BoundProgram& program, UINT entry, D3D12_RESOURCE_STATES readState) {
    const BoundProgram::Entry& e = program.Entries[entry];
    const Platform::Shaders::ShaderResource& named = program.Code->Resources[entry];
    DescriptorHeap* heap = m_Device.FindDescriptorHeap(table);
    if (!heap)
        return Report(D3D12_MESSAGE_ID_DESCRIPTOR_INVALID,
                      fmt::format("the table of {} lies in no descriptor heap", named.Name));
    // Reported without returning, since the descriptors in the unbound heap can still be checked.
    if (heap != m_Heaps[0] && heap != m_Heaps[1])
        Report(D3D12_MESSAGE_ID_DESCRIPTOR_INVALID,
               fmt::format("the table of {} lies in '{}', which isn't bound", named.Name, heap->GetName()));
    // Which descriptors of an array without a length the shader reads can't be told.
    if (named.Count == 0) return;

    // The offset counts descriptors, not bytes: offset 3 with a descriptor size of 32 lies 96
    // bytes behind the start of the table.
    const SIZE_T address = table + SIZE_T(e.Source.Offset) * GetDescriptorSize(heap->GetDescription().Type);
    const auto notes = heap->GetNotes(address);
    if (notes.size() < named.Count)
        return Report(D3D12_MESSAGE_ID_DESCRIPTOR_INVALID,
                      fmt::format("the table of {} reaches beyond '{}'", named.Name, heap->GetName()));
    for (UINT i = 0; i < named.Count; ++i) {
        const DescriptorNote& note = notes[i];
        using Kind = DescriptorNote::Kind;
        // A null descriptor is accepted for any kind of resource and has no state to check.
        if (note.What == Kind::Null) continue;
        const Kind wanted = e.Kind == ResourceKind::ConstantBuffer    ? Kind::Constants
                            : e.Kind == ResourceKind::ShaderResource  ? Kind::ShaderResource
                            : e.Kind == ResourceKind::UnorderedAccess ? Kind::UnorderedAccess
                                                                      : Kind::Sampler;
        if (note.What != wanted) {
            Report(D3D12_MESSAGE_ID_DESCRIPTOR_INVALID,
                   fmt::format("the descriptor of {} in '{}' {}", named.Name, heap->GetName(),
                               note.What == Kind::Empty ? "was never written" : "is of another kind"));
            continue;
        }
        if (!note.Shown) continue;
        // Must come before the resource is touched below, because the note may still point to one
        // that is gone.
        if (!m_Device.IsAlive(note.Shown, note.Serial)) {
            Report(D3D12_MESSAGE_ID_DESCRIPTOR_INVALID,
                   fmt::format("the descriptor of {} shows a resource that was released", named.Name));
            continue;
        }
        // This also promotes, so checking a table can change the tracked states that later
        // commands meet.
        Use(*note.Shown, note.FirstLevel, note.LevelCount, note.FirstSlice, note.SliceCount,
            wanted == Kind::UnorderedAccess ? D3D12_RESOURCE_STATE_UNORDERED_ACCESS : readState, named.Name);
    }
}

// Buffers return to the common state from everything but the acceleration structure state,
// textures only from states that read; a texture promoted to COPY_DEST stays there. A resource may
// be listed more than once, and the second pass then finds its states already reset.
void StateChecker::Decay() {
    for (Resource* resource : m_Promoted)
        for (D3D12_RESOURCE_STATES& state : resource->GetStates())
            if ((resource->IsBuffer() && state != D3D12_RESOURCE_STATE_RAYTRACING_ACCELERATION_STRUCTURE) ||
                IsRead(state))
                state = D3D12_RESOURCE_STATE_COMMON;
    m_Promoted.clear();
}

} // namespace SoftwareDevice
