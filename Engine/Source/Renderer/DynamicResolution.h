#pragma once

#include "Renderer/RendererSettings.h"
#include "View/SceneView.h"

#include <array>
#include <cstdint>

namespace Engine::RendererDetail {

/// A scale in percent, 50..100; 100 for one that is no number.
std::int32_t RenderScalePercent(float scale);

/// Moves the render size so that the GPU's time stays below nine tenths of the budget: down by up to 15 % as soon as
/// eight frames show it must, up by 5 % when thirty frames say that it will still fit.
class DynamicResolutionController {
public:
    static constexpr std::uint32_t kWindow = 30;

    /// Takes one frame's GPU time and the percentage that it was drawn at. True when the percentage changed.
    bool AddSample(float gpuMilliseconds, std::int32_t percentOfThatFrame, bool reset);
    /// Nine of ten frames took no longer than this; 0 without any.
    float Percentile90() const;

    void SetRange(std::int32_t minimum, std::int32_t maximum, float budgetMilliseconds);
    /// From now on, beginning with the upper bound.
    void Start();
    void ResetWindow() { m_Count = m_Next = 0; }

    std::int32_t Percent() const { return m_Percent; }
    std::int32_t MinimumPercent() const { return m_Minimum; }
    std::int32_t MaximumPercent() const { return m_Maximum; }
    float Budget() const { return m_Budget; }
    std::uint32_t Changes() const { return m_Changes; }
    float LastPercentile90() const { return m_LastP90; } ///< That caused the last change.

private:
    std::array<float, kWindow> m_Samples{};
    std::uint32_t m_Count = 0, m_Next = 0;
    std::int32_t m_Minimum = 50, m_Maximum = 100, m_Percent = 100;
    float m_Budget = 1000.0f / 60;
    bool m_Initialised = false;
    std::uint32_t m_Changes = 0;
    float m_LastP90 = 0;
};

/// For measurements: runs through all sizes, from the largest to the smallest and back.
struct ResolutionSweep {
    std::int32_t Percent = 0; ///< 0: not begun.
    std::int32_t Direction = -1;
    std::uint32_t Frames = 0;

    std::int32_t Step(std::int32_t minimum, std::int32_t maximum, std::uint32_t framesPerStep);
};

/// Milliseconds that a frame may take.
float FrameBudget(float targetFps, float frameRateCap, bool vsync, std::uint32_t refreshRate);

/// One side of the scene at a percentage of the picture: even, and at most `allocated`.
std::uint32_t ScaledTargetSize(std::uint32_t output, std::int32_t percent, std::uint32_t allocated);

/// What the renderer keeps from frame to frame.
struct DynamicResolution {
    struct Slot {
        std::int32_t Percent = 0;
        bool Skip = false; ///< Its GPU time tells nothing: a camera cut, or uploads.
    };

    DynamicResolutionController Controller;
    ResolutionSweep Sweep;
    bool Active = false;
    std::int32_t Percent = 100; ///< Of this frame.
    std::array<Slot, 3> Slots;  ///< Frames in flight.
    std::uint32_t RefreshRate = 0;
    double RefreshRateTime = -1e9;
};

} // namespace Engine::RendererDetail
