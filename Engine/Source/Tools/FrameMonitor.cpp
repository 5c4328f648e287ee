/*
 * Gathers frame times in a histogram and sums, warns of single slow frames and of video memory
 * that fills up, and logs a summary for each period. Update drives it all and is to be called once
 * per frame: it adds the frame, looks for a hitch, checks memory every few seconds and, when the
 * period is over, logs and clears the totals. The renderer is asked for its report only on frames
 * where a memory check or a summary is due.
 */
#include "Tools/FrameMonitor.h"

#include "Core/Log.h"

#include "Platform/System/ProcessUsage.h"

#include <algorithm>

namespace Engine {

namespace {

constexpr double kPeriodSeconds = 30, kMemorySeconds = 5, kHitchSeconds = 1;
constexpr std::uint32_t kWarmupFrames = 30;
constexpr float kBucketMs = 0.1f;

std::uint64_t Megabytes(std::uint64_t bytes) {
    return bytes >> 20;
}

} // namespace

void FrameMonitor::Update(const FrameTimings& frame, const AskRenderer& askRenderer) {
    // A negative start marks the first call; the period is counted from that frame's time, not
    // from zero.
    if (m_PeriodStart < 0) {
        m_PeriodStart = frame.Now;
        m_PeriodStartCpu = Platform::ProcessCpuTime();
    }
    // A frame of 16.67 ms lands in bucket 166. The clamp puts frames from 199.9 ms up in the last
    // one, 1999, instead of past the end.
    ++m_Histogram[static_cast<std::size_t>(std::clamp(frame.FrameMs / kBucketMs, 0.0f, kBuckets - 1.0f))];
    ++m_Frames;
    m_MaxFrameMs = std::max(m_MaxFrameMs, frame.FrameMs);
    m_GpuMsSum += FrameGpuBusy(frame.GpuPasses).Milliseconds;
    for (std::size_t i = 0; i < frame.Zones.Milliseconds.size(); ++i) m_ZoneMsSums[i] += frame.Zones.Milliseconds[i];

    CheckHitch(frame);
    // The last check starts far in the past, so the first frame makes one and m_VideoMemory is
    // filled before a summary prints it.
    if (frame.Now - m_LastMemoryCheck >= kMemorySeconds) {
        m_LastMemoryCheck = frame.Now;
        CheckMemory(askRenderer().Video);
    }
    if (frame.Now - m_PeriodStart < kPeriodSeconds) return;

    // Must run before the totals are cleared, since it reads them. It moves the start of the CPU
    // time itself; the typical frame time and the suppressed hitches carry over into the next
    // period.
    LogPeriod(frame, askRenderer());
    m_PeriodStart = frame.Now;
    m_Histogram.fill(0);
    m_Frames = m_Hitches = 0;
    m_GpuMsSum = 0;
    m_ZoneMsSums.fill(0);
    m_MaxFrameMs = 0;
}

void FrameMonitor::CheckHitch(const FrameTimings& frame) {
    if (m_WarmupFrames < kWarmupFrames) {
        ++m_WarmupFrames;
        // The first frame sets the average and later ones count for a tenth, so it settles
        // quickly. Frames of the warm-up are never taken for hitches.
        m_TypicalMs = m_TypicalMs == 0 ? frame.FrameMs : m_TypicalMs * 0.9f + frame.FrameMs * 0.1f;
        return;
    }
    // A hitch must exceed both 50 ms and four times the typical frame: with 8 ms the limit is 50,
    // with 20 ms it is 80. Hitches don't enter the average, or a run of them would raise the limit
    // and hide the next.
    if (frame.FrameMs <= std::max(4 * m_TypicalMs, 50.0f)) {
        m_TypicalMs = m_TypicalMs * 0.98f + frame.FrameMs * 0.02f;
        return;
    }
    ++m_Hitches;
    if (frame.Now - m_LastHitchReport < kHitchSeconds) {
        // Still counted for the period; the next report names how many were held back.
        ++m_SuppressedHitches;
        return;
    }
    const CpuBusy cpu = FrameCpuBusy(frame.Zones);
    const GpuBusy gpu = FrameGpuBusy(frame.GpuPasses);
    Log(LogLevel::Warn, LogCategory::Perf,
        "Hitch: {:.1f} ms frame (typical {:.1f} ms). CPU busy {:.1f} ms, longest section {} {:.1f} ms; GPU {:.1f} ms, "
        "longest pass {} {:.1f} ms{}",
        frame.FrameMs, m_TypicalMs, cpu.Milliseconds, cpu.LongestZone, cpu.LongestMs, gpu.Milliseconds, gpu.LongestPass,
        gpu.LongestMs,
        m_SuppressedHitches ? fmt::format(" (+{} more hitches since the last report)", m_SuppressedHitches) : "");
    m_LastHitchReport = frame.Now;
    m_SuppressedHitches = 0;
}

void FrameMonitor::CheckMemory(const VideoMemory& memory) {
    // Stored before the test for a budget, as the summary prints these numbers too. A budget of 0
    // would make the ratio below meaningless.
    m_VideoMemory = memory;
    if (m_VideoMemory.Budget == 0) return;

    const double ratio = static_cast<double>(m_VideoMemory.Usage) / static_cast<double>(m_VideoMemory.Budget);
    // Warns above 90% and is armed again only below 80%, so usage that hovers around 90% doesn't
    // repeat the line.
    if (ratio > 0.9 && !m_MemoryWarned) {
        Log(LogLevel::Warn, LogCategory::Perf,
            "GPU memory almost full: {} MB used of a {} MB budget ({:.0f}%) - expect stutters as the OS pages memory",
            Megabytes(m_VideoMemory.Usage), Megabytes(m_VideoMemory.Budget), ratio * 100);
        m_MemoryWarned = true;
    }
    if (ratio < 0.8) m_MemoryWarned = false;
}

float FrameMonitor::OnePercentLowFps() const {
    // The slowest hundredth of the frames, at least one: 1800 frames give 18. The walk goes down
    // from the slowest bucket until it has that many. If all 18 sit in bucket 400, each counts as
    // 40.05 ms and the result is about 25 FPS.
    const std::uint32_t wanted = std::max(1u, m_Frames / 100);
    std::uint32_t left = wanted;
    double sum = 0;
    for (int bucket = kBuckets - 1; bucket >= 0 && left > 0; --bucket) {
        const std::uint32_t taken = std::min(left, m_Histogram[static_cast<std::size_t>(bucket)]);
        // A bucket's frames count as its middle. The last one has no upper end, so the slowest
        // frame stands for all in it.
        sum += taken * static_cast<double>(bucket == kBuckets - 1 ? m_MaxFrameMs : (bucket + 0.5f) * kBucketMs);
        left -= taken;
    }
    return sum > 0 ? static_cast<float>(1000 * wanted / sum) : 0;
}

float FrameMonitor::MedianMs() const {
    std::uint32_t seen = 0;
    for (int bucket = 0; bucket < kBuckets; ++bucket) {
        seen += m_Histogram[static_cast<std::size_t>(bucket)];
        // The bucket where the count passes half: of 5 frames, the third decides.
        if (seen > m_Frames / 2) return (static_cast<float>(bucket) + 0.5f) * kBucketMs;
    }
    // Reached only when no frames were counted.
    return m_MaxFrameMs;
}

void FrameMonitor::LogPeriod(const FrameTimings& frame, const RendererReport& renderer) {
    const std::uint64_t cpuTime = Platform::ProcessCpuTime();
    const double seconds = frame.Now - m_PeriodStart;
    const float cpuPercent = ProcessCpuPercent(cpuTime - m_PeriodStartCpu, seconds);
    // Moved on before the early return, so that the CPU time of a period that isn't logged doesn't
    // count towards the next one.
    m_PeriodStartCpu = cpuTime;
    if (m_Frames == 0 || !Logger::Get().Admits(LogLevel::Info, LogCategory::Perf)) return;

    // The sums of the whole period take the place of one frame's times; the division by the frame
    // count follows in the log line.
    const float cpuBusyMs = FrameCpuBusy({frame.Zones.Names, m_ZoneMsSums}).Milliseconds;
    LogInfo(LogCategory::Perf,
            "Last {:.0f} s: {:.1f} FPS avg, 1% low {:.1f} FPS, frame median {:.2f} ms / slowest {:.1f} ms, "
            "CPU busy {:.2f} ms, GPU {:.2f} ms, process CPU {:.0f}%, {} hitch{}",
            seconds, m_Frames / seconds, OnePercentLowFps(), MedianMs(), m_MaxFrameMs, cpuBusyMs / m_Frames,
            m_GpuMsSum / m_Frames, cpuPercent, m_Hitches, m_Hitches == 1 ? "" : "es");

    const Platform::ProcessMemory ram = Platform::MeasureProcessMemory();
    const FrameStatistics& scene = renderer.Frame;
    LogInfo(LogCategory::Perf,
            "  Memory: VRAM {} / {} MB, RAM working set {} MB (private {} MB). Scene: {} draw items, {} lights, "
            "{} particles, {} TLAS instances, {} drawn ({} culled, {} at a lower LOD), VSync {}",
            Megabytes(m_VideoMemory.Usage), Megabytes(m_VideoMemory.Budget), Megabytes(ram.WorkingSet),
            Megabytes(ram.Private), scene.DrawItems, scene.Lights, scene.Particles, scene.TlasInstances, scene.Drawn,
            scene.Culled, scene.LowerLod, renderer.VsyncPaced ? "on" : "off");

    const MemoryStatistics& memory = renderer.Memory;
    // Without a texture pool the detailed memory line is left out.
    if (memory.TexturePool == 0) return;
    LogInfo(
        LogCategory::Perf,
        "  GPU memory: textures {} MB (full {} MB; {} of {} streamed below full, {} on screen reduced; pool {} MB), "
        "meshes {} MB, BLAS {} MB, render targets {} MB, probes {} MB, other {} MB; budget {} MB{}; streaming {} "
        "evictions, {} loads ({} MB) since the start, CPU {:.3f} ms per frame on average (longest {:.2f} ms)",
        Megabytes(memory.Textures), Megabytes(memory.TexturesFull), memory.TexturesBelowFull, memory.StreamedTextures,
        memory.ReducedTextures, Megabytes(std::min(memory.TexturePool, m_VideoMemory.Budget)), Megabytes(memory.Meshes),
        Megabytes(memory.AccelerationStructures), Megabytes(memory.Targets), Megabytes(memory.Probes),
        Megabytes(memory.Other), Megabytes(m_VideoMemory.Budget),
        memory.RenderScaleCap < 1 ? fmt::format(", render scale capped at {:.0f}%", memory.RenderScaleCap * 100) : "",
        memory.Evictions, memory.Loads, Megabytes(memory.LoadedBytes),
        memory.StreamingFrames ? memory.StreamingMillisecondsSum / static_cast<double>(memory.StreamingFrames) : 0.0,
        memory.LongestStreamingMilliseconds);
}

} // namespace Engine
