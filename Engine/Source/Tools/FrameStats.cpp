/*
 * Keeps recent frames in rings and turns them into the numbers and graph samples of an overlay.
 * Record takes each frame: it stores time and duration, adds to two accumulators while the overlay
 * is visible, and calls Summarize twice a second. One accumulator feeds that summary, the other
 * the history, whose entries each cover an equal share of the window. Frame rates come from summed
 * frame times, so long frames weigh as much as they lasted.
 */
#include "Tools/FrameStats.h"

#include "Platform/System/ProcessUsage.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

namespace Engine {

namespace {

constexpr double kSummaryInterval = 0.5; // seconds

} // namespace

void FrameAccumulator::Add(float frameMs, float cpuBusyMs, float gpuMs, std::span<const float> passMs,
                           std::span<const float> zoneMs) {
    ++Frames;
    Sums.FrameMs += frameMs;
    Sums.MaxFrameMs = std::max(Sums.MaxFrameMs, frameMs);
    Sums.CpuBusyMs += cpuBusyMs;
    Sums.GpuMs += gpuMs;
    // The shorter of the two lengths counts: values beyond the sample's places are dropped, and
    // missing ones add nothing.
    for (std::size_t i = 0; i < std::min(passMs.size(), Sums.GpuPassMs.size()); ++i) Sums.GpuPassMs[i] += passMs[i];
    for (std::size_t i = 0; i < std::min(zoneMs.size(), Sums.CpuZoneMs.size()); ++i) Sums.CpuZoneMs[i] += zoneMs[i];
}

FrameSample FrameAccumulator::Average() const {
    if (Frames == 0) return {};
    // Starts from a copy of the sums, so MaxFrameMs remains the maximum; it must not be divided.
    FrameSample average = Sums;
    const auto frames = static_cast<float>(Frames);
    average.FrameMs /= frames;
    average.CpuBusyMs /= frames;
    average.GpuMs /= frames;
    for (float& value : average.GpuPassMs) value /= frames;
    for (float& value : average.CpuZoneMs) value /= frames;
    return average;
}

FrameStats::FrameStats() : m_FrameMs(kFrames), m_Scratch(kFrames), m_Times(kFrames), m_History(kHistory) {}

void FrameStats::SetWindow(float seconds) {
    seconds = std::clamp(seconds, 1.0f, 60.0f);
    // Compared after clamping, so a request that ends at the same length keeps the history. A new
    // length changes the time each entry stands for, and the old entries no longer fit.
    if (seconds == m_WindowSeconds) return;
    m_WindowSeconds = seconds;
    ResetHistory();
}

void FrameStats::ResetHistory() {
    std::fill(m_History.begin(), m_History.end(), FrameSample{});
    m_HistoryWrite = m_HistoryCount = 0;
    m_HistorySums = {};
    m_LastHistory = -1;
}

const FrameSample& FrameStats::HistoryAt(int index) const {
    // Index 0 is the oldest entry and the count less one the newest. Adding kHistory keeps the sum
    // from going negative once the write position has wrapped below the count.
    return m_History[static_cast<std::size_t>((m_HistoryWrite - m_HistoryCount + index + kHistory) % kHistory)];
}

void FrameStats::Record(const FrameTimings& frame, std::span<const JobThreadLoad> jobThreads, bool overlayVisible) {
    m_JobThreadSums.resize(jobThreads.size());
    for (std::size_t thread = 0; thread < jobThreads.size(); ++thread) {
        m_JobThreadSums[thread] += jobThreads[thread].BusyMs;
        m_JobsSum += jobThreads[thread].Jobs;
    }

    m_FrameMs[m_Write] = frame.FrameMs;
    m_Times[m_Write] = frame.Now;
    m_Write = (m_Write + 1) % kFrames;
    m_Count = std::min(m_Count + 1, kFrames);
    ++m_PeriodFrames;

    if (overlayVisible) {
        std::array<float, FrameSample::kPasses> passMs{};
        GpuPassCount = 0;
        for (const PassTiming& pass : frame.GpuPasses) {
            // Unnamed passes are skipped and the others packed together, so a name and its time
            // share an index. Passes beyond the fixed number of places are left out.
            if (!pass.Name || GpuPassCount == FrameSample::kPasses) continue;
            const auto index = static_cast<std::size_t>(GpuPassCount++);
            GpuPassNames[index] = pass.Name;
            passMs[index] = pass.Milliseconds;
        }
        const float cpuBusyMs = FrameCpuBusy(frame.Zones).Milliseconds;
        const float gpuMs = FrameGpuBusy(frame.GpuPasses).Milliseconds;
        for (FrameAccumulator* sums : {&m_PeriodSums, &m_HistorySums})
            sums->Add(frame.FrameMs, cpuBusyMs, gpuMs, passMs, frame.Zones.Milliseconds);
        AddToHistory(frame.Now);
    } else if (m_LastHistory >= 0) {
        // Hidden time would leave a hole in the graph, so the history starts afresh. The reset
        // makes m_LastHistory negative, which keeps this from running again every hidden frame.
        ResetHistory();
    }

    // The first frame only starts the clock, so Summarize always has at least half a second to
    // divide by.
    if (m_LastSummary < 0) m_LastSummary = frame.Now;
    if (frame.Now - m_LastSummary >= kSummaryInterval) Summarize(frame.Now);
}

void FrameStats::AddToHistory(double now) {
    if (m_LastHistory < 0) m_LastHistory = now;
    const double step = static_cast<double>(m_WindowSeconds) / kHistory;
    if (now - m_LastHistory < step) return;

    // A pause fills as many places as it lasted.
    const double steps = std::floor((now - m_LastHistory) / step);
    const FrameSample sample = m_HistorySums.Average();
    // No more than the whole ring is filled: further rounds would only write the same sample
    // again.
    for (int i = 0; i < static_cast<int>(std::min(steps, static_cast<double>(kHistory))); ++i) {
        m_History[static_cast<std::size_t>(m_HistoryWrite)] = sample;
        m_HistoryWrite = (m_HistoryWrite + 1) % kHistory;
        m_HistoryCount = std::min(m_HistoryCount + 1, kHistory);
    }
    m_HistorySums = {};
    // Advances by whole steps, not to the present. After 3.4 steps, three entries are written and
    // 0.4 carries over, so the entries don't drift against the clock.
    m_LastHistory += steps * step;
}

void FrameStats::Summarize(double now) {
    const auto frames = static_cast<float>(std::max(m_PeriodFrames, 1u));
    // Needs the time of the previous summary, which is therefore replaced only further down.
    Fps = static_cast<float>(m_PeriodFrames / (now - m_LastSummary));
    Average = m_PeriodSums.Average();
    JobThreadMs.resize(m_JobThreadSums.size());
    for (std::size_t thread = 0; thread < JobThreadMs.size(); ++thread)
        JobThreadMs[thread] = std::exchange(m_JobThreadSums[thread], 0.0f) / frames;
    JobThreadMsTotal = std::accumulate(JobThreadMs.begin(), JobThreadMs.end(), 0.0f);
    JobsPerFrame = static_cast<float>(std::exchange(m_JobsSum, 0.0)) / frames;
    m_PeriodFrames = 0;
    m_PeriodSums = {};
    m_LastSummary = now;

    SummarizeWindow(now);

    const std::uint64_t cpuTime = Platform::ProcessCpuTime();
    // A share of CPU time needs an earlier reading, so the first summary only takes one. The
    // function is qualified because the member of the same name hides it.
    if (m_LastCpuSample >= 0 && now > m_LastCpuSample)
        ProcessCpuPercent = Engine::ProcessCpuPercent(cpuTime - m_LastCpuTime, now - m_LastCpuSample);
    m_LastCpuSample = now;
    m_LastCpuTime = cpuTime;
}

std::vector<float> FrameStats::WindowFrameMs() const {
    std::vector<float> frames;
    // Age 0 is the newest frame. The unsigned subtraction wraps when the age passes the write
    // position, and the remainder then finds the right place only while kFrames is a power of two.
    const auto place = [this](std::uint32_t age) { return (m_Write - 1 - age) % kFrames; };
    // Measured back from the newest frame, not from the present. The walk collects newest first,
    // hence the reversal below.
    for (std::uint32_t age = 0; age < m_Count && m_Times[place(0)] - m_Times[place(age)] <= m_WindowSeconds; ++age)
        frames.push_back(m_FrameMs[place(age)]);
    std::reverse(frames.begin(), frames.end());
    return frames;
}

void FrameStats::SummarizeWindow(double now) {
    double sum = 0;
    WindowFrames = 0;
    MaxFrameMs = 0;
    while (WindowFrames < m_Count) {
        const std::uint32_t frame = (m_Write - 1 - WindowFrames) % kFrames;
        // Times only get older on the way back, so the first frame outside the window ends the
        // walk.
        if (now - m_Times[frame] > m_WindowSeconds) break;
        m_Scratch[WindowFrames++] = m_FrameMs[frame];
        sum += m_FrameMs[frame];
        MaxFrameMs = std::max(MaxFrameMs, m_FrameMs[frame]);
    }
    // Frames of 10 and 30 ms give 2 * 1000 / 40 = 50 FPS, not the mean of their two rates.
    AverageFps = sum > 0 ? static_cast<float>(WindowFrames * 1000.0 / sum) : 0;
    if (WindowFrames == 0) return;

    // Works on the scratch copy because LowFps reorders what it gets, and the ring must keep its
    // order.
    OnePercentLowFps = LowFps({m_Scratch.data(), WindowFrames}, 0.01f);
}

float LowFps(std::span<float> frameMs, float fraction) {
    if (frameMs.empty()) return 0;
    // Rounded down but at least one: a fraction of 0.01 takes 2 of 250 frames. If those took 20
    // and 30 ms, the result is 2000 / 50 = 40 FPS. The fraction must not exceed 1, or the range
    // would begin before the data.
    const auto slowest =
        std::max<std::size_t>(1, static_cast<std::size_t>(static_cast<float>(frameMs.size()) * fraction));
    const auto first = frameMs.end() - static_cast<std::ptrdiff_t>(slowest);
    // Moves the slowest frames to the end without sorting them, which is enough for a sum.
    std::nth_element(frameMs.begin(), first, frameMs.end());
    const double sum = std::accumulate(first, frameMs.end(), 0.0);
    return sum > 0 ? static_cast<float>(static_cast<double>(slowest) * 1000 / sum) : 0;
}

} // namespace Engine
