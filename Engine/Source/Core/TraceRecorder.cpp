/*
 * Records timed events of several threads over a requested number of frames and writes them as
 * trace event JSON. A request only notes the frame count and the file; the next frame begin
 * allocates a buffer for each thread and raises the recording flag, and the last frame end lowers
 * it, waits for threads that are still adding, and saves. Threads need no lock, since each adds to
 * the buffer of its own index.
 */
#include "Core/TraceRecorder.h"

#include "Core/Files.h"
#include "Core/JobSystem.h"
#include "Core/Log.h"
#include "Core/Profile.h"

#include <atomic>
#include <fstream>
#include <memory>
#include <thread>
#include <vector>

namespace Engine {

namespace {

constexpr std::size_t kEventsPerThread = 65536;

// The name is kept as a pointer, so its text must live until the trace file is written, as a
// string literal does.
struct TraceEvent {
    const char* Name;
    ProfileClock::time_point Start, End;
};

/// The events of one thread. Only that thread adds to it.
struct alignas(64) TraceBuffer {
    std::atomic<bool> IsBusy = false; ///< Set while an event is added, so that the buffer isn't taken away meanwhile.
    std::vector<TraceEvent> Events;
};

std::atomic<bool> s_IsRecording = false;
// Plain variables that other threads read: they are set before s_IsRecording is raised, and a
// thread looks at them only after it has seen the flag.
std::unique_ptr<TraceBuffer[]> s_Buffers;
int s_BufferCount = 0;

// Only the frame thread touches these.
int s_FramesLeft = 0;
bool s_IsCapturing = false;
std::filesystem::path s_File;
ProfileClock::time_point s_CaptureStart;

// A backslash before quotes and backslashes keeps a name from ending its JSON string early.
std::string Escaped(const char* name) {
    std::string text;
    for (; *name; ++name) {
        if (*name == '"' || *name == '\\') text += '\\';
        text += *name;
    }
    return text;
}

void WriteTraceFile() {
    using Microseconds = std::chrono::duration<double, std::micro>;
    std::string text = "{\"traceEvents\":[\n";
    const auto out = std::back_inserter(text);
    std::size_t events = 0;
    for (int thread = 0; thread < s_BufferCount; ++thread) {
        fmt::format_to(out, R"({{"name":"thread_name","ph":"M","pid":1,"tid":{},"args":{{"name":"{}"}}}},)", thread,
                       thread == 0 ? std::string("Main thread") : fmt::format("Job worker {}", thread));
        text += '\n';
        for (const TraceEvent& event : s_Buffers[thread].Events) {
            // "X" is a complete event: start and duration in microseconds. The start counts from
            // the beginning of the capture, so an event that was already running then gets a
            // negative one.
            fmt::format_to(out, R"({{"name":"{}","ph":"X","pid":1,"tid":{},"ts":{:.3f},"dur":{:.3f}}},)",
                           Escaped(event.Name), thread, Microseconds(event.Start - s_CaptureStart).count(),
                           Microseconds(event.End - event.Start).count());
            text += '\n';
        }
        events += s_Buffers[thread].Events.size();
    }
    // Each entry before this ends in a comma, so one entry without it has to close the list.
    text += R"({"name":"process_name","ph":"M","pid":1,"args":{"name":"Mirevault"}})";
    text += "\n]}\n";

    std::error_code ignored;
    if (s_File.has_parent_path()) std::filesystem::create_directories(s_File.parent_path(), ignored);
    std::ofstream file(s_File, std::ios::binary);
    file << text;
    file.close();
    // Checked after close, which flushes, so a write that fails only then is noticed too.
    if (file)
        Log(LogLevel::Info, LogCategory::Perf, "Trace saved: {} ({} events on {} threads)", ToUtf8(s_File), events,
            s_BufferCount);
    else
        Log(LogLevel::Error, LogCategory::Perf, "Could not save the trace to {}", ToUtf8(s_File));
}

} // namespace

bool IsRecordingTrace() {
    return s_IsRecording.load(std::memory_order_relaxed);
}

void RecordTraceEvent(const char* name, ProfileClock::time_point start, ProfileClock::time_point end) {
    // Without workers the thread that records is the only one there is.
    const int thread = JobSystem::CurrentThread();
    if (!s_IsRecording || thread < 0 || thread >= s_BufferCount) return;

    TraceBuffer& buffer = s_Buffers[thread];
    buffer.IsBusy = true;
    // The flag is read again after IsBusy is set. Either this sees it lowered, or EndTraceFrame
    // sees the buffer busy and waits. A full buffer drops further events.
    if (s_IsRecording && buffer.Events.size() < kEventsPerThread) buffer.Events.push_back({name, start, end});
    buffer.IsBusy = false;
}

bool RequestTrace(int frames, const std::filesystem::path& file) {
    // A second request is refused until the first is done, as it would change the file and the
    // count under a running capture.
    if (s_FramesLeft > 0 || frames <= 0) return false;
    s_FramesLeft = frames;
    s_File = file;
    return true;
}

void BeginTraceFrame() {
    if (s_FramesLeft == 0 || s_IsCapturing) return;
    s_BufferCount = std::max(JobSystem::ThreadCount(), 1);
    s_Buffers = std::make_unique<TraceBuffer[]>(static_cast<std::size_t>(s_BufferCount));
    // Reserving the full limit means that adding an event never reallocates while frames are being
    // measured.
    for (int i = 0; i < s_BufferCount; ++i) s_Buffers[i].Events.reserve(kEventsPerThread);
    s_CaptureStart = ProfileClock::now();
    s_IsCapturing = true;
    s_IsRecording = true;
}

void EndTraceFrame() {
    if (!s_IsCapturing || --s_FramesLeft > 0) return;
    s_IsRecording = false;
    for (int i = 0; i < s_BufferCount; ++i)
        while (s_Buffers[i].IsBusy) std::this_thread::yield();
    s_IsCapturing = false;
    WriteTraceFile();
    for (int i = 0; i < s_BufferCount; ++i) s_Buffers[i].Events = {};
}

} // namespace Engine
