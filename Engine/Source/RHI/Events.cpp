/*
 * Passes event marks on to command lists and keeps their names on the side for the report of a
 * lost device. BeginEvent appends to the list's current buffer, ResetEventNames turns to the other
 * buffer for a new recording, and FindRecordedEvents copies both out. One mutex guards the map of
 * all lists; it isn't recursive, so code that holds it must not reach FindRecordedEvents.
 */
#include "RHI/Events.h"

#include <array>
#include <cstring>
#include <map>
#include <mutex>

namespace Engine::RHI {

namespace {

/// Two recordings' names: while the device runs one, the next is being made.
struct ListEvents {
    std::array<std::vector<std::string>, 2> Names;
    // How many names in each buffer are valid; strings beyond that are left from earlier
    // recordings and get overwritten.
    std::array<std::size_t, 2> Used{};
    int Current = 0;
    std::string DebugName;
};

std::mutex g_Mutex;
std::map<const ID3D12GraphicsCommandList*, ListEvents> g_Lists;

std::string ReadDebugName(ID3D12GraphicsCommandList* list) {
    char text[128];
    UINT size = sizeof text;
    // A name too long for the buffer fails as well. The "?" isn't empty, so BeginEvent won't ask
    // again for this list.
    if (FAILED(list->GetPrivateData(WKPDID_D3DDebugObjectNameW, &size, text))) return "?";
    while (size > 0 && text[size - 1] == 0) --size;
    return size ? std::string(text, size) : "?";
}

std::vector<std::string> UsedNames(const ListEvents& events, int buffer) {
    const auto first = events.Names[buffer].begin();
    return {first, first + static_cast<std::ptrdiff_t>(events.Used[buffer])};
}

} // namespace

void BeginEvent(ID3D12GraphicsCommandList* list, const char* name) {
    if (!list) return;
    // The device gets at most 127 characters and a terminator; the name kept below stays whole.
    const std::size_t length = std::min<std::size_t>(std::strlen(name), 127);
    char text[128];
    std::memcpy(text, name, length);
    text[length] = 0;
    list->BeginEvent(0, text, static_cast<UINT>(length + 1));

    std::scoped_lock lock(g_Mutex);
    ListEvents& events = g_Lists[list];
    if (events.DebugName.empty()) events.DebugName = ReadDebugName(list);
    std::vector<std::string>& names = events.Names[events.Current];
    std::size_t& used = events.Used[events.Current];
    if (used < names.size())
        names[used] = name;
    else
        names.emplace_back(name);
    ++used;
}

void EndEvent(ID3D12GraphicsCommandList* list) {
    if (list) list->EndEvent();
}

void ResetEventNames(ID3D12GraphicsCommandList* list) {
    std::scoped_lock lock(g_Mutex);
    const auto found = g_Lists.find(list);
    if (found == g_Lists.end()) return;
    ListEvents& events = found->second;
    // Swaps only if names were recorded, so a second reset in a row doesn't push out those of the
    // recording before.
    if (events.Used[events.Current] != 0) events.Current ^= 1;
    events.Used[events.Current] = 0;
}

RecordedEvents FindRecordedEvents(const ID3D12GraphicsCommandList* list, const char* debugName) {
    std::scoped_lock lock(g_Mutex);
    const ListEvents* events = nullptr;
    if (const auto found = g_Lists.find(list); found != g_Lists.end()) {
        events = &found->second;
    } else if (debugName) {
        const std::string_view wanted = debugName;
        // The longest recorded name that begins the wanted one wins: for "Shadow 2", "Shadow"
        // beats "Sha".
        for (const auto& [key, candidate] : g_Lists)
            if (wanted.starts_with(candidate.DebugName) &&
                (!events || candidate.DebugName.size() > events->DebugName.size()))
                events = &candidate;
    }
    if (!events) return {};
    return {UsedNames(*events, events->Current), UsedNames(*events, events->Current ^ 1)};
}

} // namespace Engine::RHI
