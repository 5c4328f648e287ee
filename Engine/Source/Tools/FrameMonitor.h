#pragma once

#include "Tools/FrameStats.h"

#include <array>
#include <cstdint>
#include <functional>

namespace Engine {

/// What the monitor wants to know of the renderer, now and then.
struct RendererReport {
    FrameStatistics Frame;
    MemoryStatistics Memory;
    VideoMemory Video;
    bool VsyncPaced = false;
};

/// Watches every frame for the log: single slow frames as they happen, video memory that runs out, and a summary every
/// half minute.
class FrameMonitor {
public:
    using AskRenderer = std::function<RendererReport()>;

    void Update(const FrameTimings& frame, const AskRenderer& askRenderer);

private:
    static constexpr int kBuckets = 2000; ///< Of 0.1 ms; the last one holds every longer frame.

    void CheckHitch(const FrameTimings& frame);
    void CheckMemory(const VideoMemory& memory);
    void LogPeriod(const FrameTimings& frame, const RendererReport& renderer);
    float OnePercentLowFps() const;
    float MedianMs() const;

    double m_PeriodStart = -1;
    std::uint64_t m_PeriodStartCpu = 0;
    std::array<std::uint32_t, kBuckets> m_Histogram{};
    std::uint32_t m_Frames = 0;
    double m_GpuMsSum = 0;
    std::array<float, FrameSample::kZones> m_ZoneMsSums{};
    float m_MaxFrameMs = 0;

    float m_TypicalMs = 0;
    std::uint32_t m_WarmupFrames = 0, m_Hitches = 0, m_SuppressedHitches = 0;
    double m_LastHitchReport = -1e9;

    double m_LastMemoryCheck = -1e9;
    VideoMemory m_VideoMemory;
    bool m_MemoryWarned = false;
};

} // namespace Engine
