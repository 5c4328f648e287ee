#pragma once

#include <array>
#include <chrono>
#include <filesystem>
#include <span>

namespace Engine {

using ProfileClock = std::chrono::steady_clock;

/// Times a named zone of the main thread until its scope ends: ProfileScope scope("Culling"). Names are static text.
/// Only 16 names get a zone, so most code uses TraceScope.
class ProfileScope {
public:
    explicit ProfileScope(const char* name);
    ~ProfileScope();
    ProfileScope(const ProfileScope&) = delete;
    ProfileScope& operator=(const ProfileScope&) = delete;

private:
    const char* m_Name;
    ProfileClock::time_point m_Start;
    int m_Zone = -1; ///< -1: none.
    bool m_IsActive = false;
};

/// Whether a trace is being recorded right now.
bool IsRecordingTrace();
void RecordTraceEvent(const char* name, ProfileClock::time_point start, ProfileClock::time_point end);

/// Records an event while a trace is recorded, else costs one test.
class TraceScope {
public:
    explicit TraceScope(const char* name) : m_Name(IsRecordingTrace() ? name : nullptr) {
        if (m_Name) m_Start = ProfileClock::now();
    }
    ~TraceScope() {
        if (m_Name) RecordTraceEvent(m_Name, m_Start, ProfileClock::now());
    }
    TraceScope(const TraceScope&) = delete;
    TraceScope& operator=(const TraceScope&) = delete;

private:
    const char* m_Name;
    ProfileClock::time_point m_Start;
};

// The frame loop's side. Zones belong to the thread that begins the frames.

/// Whether the following frames measure their zones.
void RequestProfileZones(bool requested);
/// Records the next frames into a trace-event file. False when a capture is already on its way.
bool RequestTrace(int frames, const std::filesystem::path& file);
void BeginProfileFrame();
void EndProfileFrame();

/// The zones of the last finished frame: names, and their own milliseconds without those of nested zones.
struct ProfileZones {
    std::span<const char* const> Names;
    std::span<const float> Milliseconds;
};
ProfileZones PublishedProfileZones();

} // namespace Engine
