#pragma once

#include "Tools/FrameTimings.h"

#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace Engine {

/// Averages over an interval, in milliseconds.
struct FrameSample {
    static constexpr int kPasses = 32, kZones = 16;

    float FrameMs = 0;
    float MaxFrameMs = 0; ///< The longest frame, no average.
    float CpuBusyMs = 0;
    float GpuMs = 0;
    std::array<float, kPasses> GpuPassMs{}; ///< By place in the renderer's list.
    std::array<float, kZones> CpuZoneMs{};  ///< By place in the profile's list.
};

struct FrameAccumulator {
    FrameSample Sums;
    std::uint32_t Frames = 0;

    void Add(float frameMs, float cpuBusyMs, float gpuMs, std::span<const float> passMs, std::span<const float> zoneMs);
    FrameSample Average() const;
};

/// What one job thread did since the last frame.
struct JobThreadLoad {
    float BusyMs = 0;
    int Jobs = 0;
};

/// The frame rate over the slowest share of the frames, one at least. Moves them to the end of the list.
float LowFps(std::span<float> frameMs, float fraction);

/// How long frames take and where the time goes: a summary twice a second, and a short history for graphs.
class FrameStats {
public:
    static constexpr int kHistory = 160;

    FrameStats();

    /// Once a frame, after it was presented. A hidden overlay keeps no history.
    void Record(const FrameTimings& frame, std::span<const JobThreadLoad> jobThreads, bool overlayVisible);
    /// The length of window and history; a change clears the history.
    void SetWindow(float seconds);
    void ResetHistory();

    float GetWindow() const { return m_WindowSeconds; }
    /// The frames of the window that ends now, oldest first.
    std::vector<float> WindowFrameMs() const;
    /// Oldest first: 0 to HistoryCount() - 1.
    const FrameSample& HistoryAt(int index) const;
    int HistoryCount() const { return m_HistoryCount; }

    // The summary, rewritten every half second.
    float Fps = 0;
    float AverageFps = 0, OnePercentLowFps = 0, MaxFrameMs = 0; ///< Over the window.
    std::uint32_t WindowFrames = 0;
    float ProcessCpuPercent = 0; ///< Of all processors.
    FrameSample Average;
    std::vector<float> JobThreadMs; ///< A frame, by thread.
    float JobThreadMsTotal = 0, JobsPerFrame = 0;

    // Names for the history's passes; they belong to the renderer and hold for the frame.
    std::array<const char*, FrameSample::kPasses> GpuPassNames{};
    int GpuPassCount = 0;

private:
    static constexpr std::uint32_t kFrames = 32768;

    void AddToHistory(double now);
    void Summarize(double now);
    void SummarizeWindow(double now);

    float m_WindowSeconds = 5;
    std::vector<float> m_FrameMs, m_Scratch;
    std::vector<double> m_Times;
    std::uint32_t m_Write = 0, m_Count = 0;

    std::vector<FrameSample> m_History;
    int m_HistoryWrite = 0, m_HistoryCount = 0;
    FrameAccumulator m_HistorySums;
    double m_LastHistory = -1;

    FrameAccumulator m_PeriodSums;
    std::uint32_t m_PeriodFrames = 0;
    std::vector<float> m_JobThreadSums;
    double m_JobsSum = 0;
    double m_LastSummary = -1;
    std::uint64_t m_LastCpuTime = 0;
    double m_LastCpuSample = -1;
};

} // namespace Engine
