#include "Core/Profile.h"

#include "Core/TraceRecorder.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>

namespace Engine {

namespace {

constexpr int kZones = 16;

// The thread that begins the frames, by the address of its marker.
thread_local char t_Marker;
std::atomic<const char*> s_FrameThread = nullptr;

// Only the frame thread touches these.
struct ZoneState {
    bool IsRequested = false, IsEnabled = false;
    int Count = 0, Depth = 0;
    std::array<const char*, kZones> Names{};
    std::array<ProfileClock::duration, kZones> Own{};      ///< Time of this frame, by zone.
    std::array<ProfileClock::duration, kZones> Children{}; ///< Time in nested zones, by depth.
    std::array<float, kZones> Published{};
} s_Zones;

bool MeasuresZones() {
    return s_FrameThread.load(std::memory_order_relaxed) == &t_Marker && s_Zones.IsEnabled;
}

// The zone of this name, made on first use; -1 when all are taken.
int FindZone(const char* name) {
    for (int i = 0; i < s_Zones.Count; ++i)
        if (s_Zones.Names[i] == name) return i;
    // Another file's literal may hold the same text.
    for (int i = 0; i < s_Zones.Count; ++i)
        if (std::strcmp(s_Zones.Names[i], name) == 0) return i;
    if (s_Zones.Count == kZones) return -1;
    s_Zones.Names[s_Zones.Count] = name;
    return s_Zones.Count++;
}

} // namespace

ProfileScope::ProfileScope(const char* name) : m_Name(name) {
    if (MeasuresZones() && s_Zones.Depth < kZones) {
        m_Zone = FindZone(name);
        if (m_Zone < 0) return;
        s_Zones.Children[s_Zones.Depth++] = {};
    } else if (!IsRecordingTrace()) {
        return;
    }
    m_IsActive = true;
    m_Start = ProfileClock::now();
}

ProfileScope::~ProfileScope() {
    if (!m_IsActive) return;
    const ProfileClock::time_point end = ProfileClock::now();
    // A frame that ended inside the scope has reset the depth.
    if (m_Zone >= 0 && s_Zones.Depth > 0) {
        const ProfileClock::duration duration = end - m_Start;
        s_Zones.Own[m_Zone] += duration - s_Zones.Children[--s_Zones.Depth];
        if (s_Zones.Depth > 0) s_Zones.Children[s_Zones.Depth - 1] += duration;
    }
    if (IsRecordingTrace()) RecordTraceEvent(m_Name, m_Start, end);
}

void RequestProfileZones(bool requested) {
    s_Zones.IsRequested = requested;
}

void BeginProfileFrame() {
    s_FrameThread = &t_Marker;
    s_Zones.IsEnabled = s_Zones.IsRequested;
    s_Zones.Own.fill({});
    s_Zones.Depth = 0;
    BeginTraceFrame();
}

void EndProfileFrame() {
    for (int i = 0; i < kZones; ++i)
        s_Zones.Published[i] = std::chrono::duration<float, std::milli>(s_Zones.Own[i]).count();
    s_Zones.IsEnabled = false;
    EndTraceFrame();
}

ProfileZones PublishedProfileZones() {
    const auto count = static_cast<std::size_t>(s_Zones.Count);
    return {{s_Zones.Names.data(), count}, {s_Zones.Published.data(), count}};
}

} // namespace Engine
