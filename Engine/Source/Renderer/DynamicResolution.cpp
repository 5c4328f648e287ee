/*
 * Chooses the size at which the scene is drawn, and switches the swap chain between HDR and SDR.
 * UpdateDynamicResolution hands the controller the allowed range and a time budget, then the GPU
 * time of the frame that last used the same slot. The controller collects such times in a ring and
 * moves its percentage when their 90th percentile calls for it. The percentage, or a fixed or
 * sweeping one in its place, becomes the width and height of the render target. What was drawn is
 * then noted in the slot, so that the time read back later can be matched to its size.
 */
#include "Renderer/DynamicResolution.h"

#include "Core/Log.h"
#include "Platform/Window/Monitors.h"
#include "Platform/Window/Window.h"
#include "Renderer/RendererImpl.h"

#include <algorithm>
#include <cmath>

namespace Engine {

namespace RendererDetail {

namespace {

constexpr float kBudgetShare = 0.9f; ///< Of the frame's time that the GPU may take.
constexpr std::uint32_t kFewSamples = 8;

} // namespace

std::int32_t RenderScalePercent(float scale) {
    // Without this, a NaN would pass through the clamp and leave lround with no defined result.
    if (!std::isfinite(scale)) return 100;
    return static_cast<std::int32_t>(std::lround(std::clamp(scale * 100, 50.0f, 100.0f)));
}

// The smallest sample that at least nine tenths of the samples don't exceed. With 8 samples the
// rank is (72 + 9) / 10 = 8, the largest one; with 30 it is 27, so three slower frames are
// ignored. The partial sort works on a copy, because m_Samples has to keep its ring order.
float DynamicResolutionController::Percentile90() const {
    if (m_Count == 0) return 0;
    std::array<float, kWindow> sorted = m_Samples;
    const std::uint32_t rank = (m_Count * 9 + 9) / 10;
    std::nth_element(sorted.begin(), sorted.begin() + rank - 1, sorted.begin() + m_Count);
    return sorted[rank - 1];
}

bool DynamicResolutionController::AddSample(float gpuMilliseconds, std::int32_t percentOfThatFrame, bool reset) {
    if (reset) {
        ResetWindow();
        return false;
    }
    // Frames still in flight when the percentage changed were drawn at the old size. Their times
    // would distort the new window, so they are left out.
    if (percentOfThatFrame != m_Percent || !std::isfinite(gpuMilliseconds) || gpuMilliseconds <= 0) return false;
    m_Samples[m_Next] = gpuMilliseconds;
    m_Next = (m_Next + 1) % kWindow;
    m_Count = std::min(m_Count + 1, kWindow);
    if (m_Count < kFewSamples) return false;

    const float p90 = Percentile90(), goal = kBudgetShare * m_Budget, percent = static_cast<float>(m_Percent);
    std::int32_t next = m_Percent;
    // At 100 % with a goal of 15 ms and a p90 of 20 ms, sqrt(0.75) gives 86.6 %, an excess of
    // 13.4. That is rounded up to three steps of 5, so the next size is 85 %.
    if (p90 > goal && m_Percent > m_Minimum) {
        // The time goes with the number of pixels, the square of the percentage.
        const float excess = percent - std::sqrt(goal / p90) * percent;
        const float steps = std::clamp(std::ceil(excess / 5), 1.0f, 3.0f);
        next = std::max(m_Minimum, m_Percent - 5 * static_cast<std::int32_t>(steps));
    } else if (m_Count == kWindow && m_Percent < m_Maximum) {
        // Growing waits for a full window and has to leave 5 % of the goal spare, which keeps the
        // size from swinging back and forth. From 85 to 90 % the pixels grow by 1.121, so with a
        // goal of 15 ms the p90 may be at most about 12.7 ms.
        const std::int32_t larger = std::min(m_Percent + 5, m_Maximum);
        const float growth = static_cast<float>(larger) / percent;
        if (0.95f * goal >= p90 * growth * growth) next = larger;
    }
    if (next == m_Percent) return false;
    m_Percent = next;
    ++m_Changes;
    m_LastP90 = p90;
    // The samples belong to the old size, so the next decision needs at least eight new ones.
    ResetWindow();
    return true;
}

// The first call starts at the maximum. Later ones keep the current percentage if it still lies in
// the range, and then the samples stay too, even under a new budget. Needs minimum <= maximum for
// the clamp.
void DynamicResolutionController::SetRange(std::int32_t minimum, std::int32_t maximum, float budgetMilliseconds) {
    if (m_Initialised && minimum == m_Minimum && maximum == m_Maximum && budgetMilliseconds == m_Budget) return;
    m_Minimum = minimum;
    m_Maximum = maximum;
    m_Budget = budgetMilliseconds;
    if (!m_Initialised) {
        m_Initialised = true;
        m_Percent = maximum;
        ResetWindow();
        return;
    }
    const std::int32_t held = std::clamp(m_Percent, minimum, maximum);
    if (held == m_Percent) return;
    m_Percent = held;
    ++m_Changes;
    ResetWindow();
}

void DynamicResolutionController::Start() {
    m_Percent = m_Maximum;
    m_Changes = 0;
    ResetWindow();
}

// Holds a size for framesPerStep calls, then moves by 5. With 10 frames per step and a maximum of
// 100, nine calls return 100 and the tenth returns 95. The direction turns at a bound before the
// step is taken, and the final clamp catches steps that overshoot, such as 52 to 47 with a minimum
// of 50.
std::int32_t ResolutionSweep::Step(std::int32_t minimum, std::int32_t maximum, std::uint32_t framesPerStep) {
    if (Percent == 0) *this = {maximum};
    if (++Frames >= framesPerStep) {
        Frames = 0;
        if (Direction < 0 && Percent <= minimum)
            Direction = 1;
        else if (Direction > 0 && Percent >= maximum)
            Direction = -1;
        Percent += 5 * Direction;
    }
    Percent = std::clamp(Percent, minimum, maximum);
    return Percent;
}

// A target rate comes first, lowered to the cap if there is one; then the cap alone, then the
// refresh rate under vsync, then 60. A target of 144 with a cap of 60 gives 16.7 ms. The clamp
// keeps the result between 1 and 100 ms.
float FrameBudget(float targetFps, float frameRateCap, bool vsync, std::uint32_t refreshRate) {
    float goal = 60;
    if (targetFps > 0)
        goal = frameRateCap > 0 ? std::min(frameRateCap, targetFps) : targetFps;
    else if (frameRateCap > 0)
        goal = frameRateCap;
    else if (vsync && refreshRate > 0)
        goal = static_cast<float>(refreshRate);
    const float budget = 1000 / std::clamp(goal, 10.0f, 1000.0f);
    return std::isfinite(budget) && budget > 0 ? budget : 1000.0f / 60;
}

std::uint32_t ScaledTargetSize(std::uint32_t output, std::int32_t percent, std::uint32_t allocated) {
    // An odd size as well: a pixel less would be scaled up to blur the whole picture.
    if (percent >= 100) return std::min(output, allocated);
    // 900 at 85 % is 765, and clearing the lowest bit makes it 764. The limit to the allocated
    // size comes last, since the target can't hold more.
    const auto scaled = static_cast<std::uint32_t>(std::lround(static_cast<double>(output) * percent / 100));
    return std::min(std::max(2u, scaled & ~1u), allocated);
}

} // namespace RendererDetail

using namespace RendererDetail;

/// Settles how large this frame draws the scene, from the GPU's time for the frame that last used the same slot. The
/// time of a frame with a camera cut or with uploads counts for nothing.
void Renderer::Impl::UpdateDynamicResolution(std::uint32_t frameSlot, float gpuMilliseconds, bool cameraCut,
                                             bool uploads) {
    DynamicResolution& state = m_DynamicResolution;
    const DynamicResolutionSettings& settings = m_Context.Settings.DynamicResolution;
    if (!settings.Enabled) {
        if (state.Active)
            Log(LogLevel::Info, LogCategory::Renderer, "Dynamic resolution off: the scene renders at {}x{}",
                m_Context.Targets.Allocated.Width, m_Context.Targets.Allocated.Height);
        state.Active = false;
        // Cleared slots have percentage 0, which the controller's percentage can't equal. Times of
        // frames drawn before the next activation are therefore rejected.
        state.Slots = {};
        state.Percent = RenderScalePercent(m_Context.RenderScale());
        m_Context.Targets.Render = m_Context.Targets.Allocated;
        return;
    }

    const double now = SecondsSinceStart();
    // The monitor is asked at most once in three seconds. RefreshRateTime starts far in the past,
    // so the first call asks at once.
    if (now - state.RefreshRateTime >= 3) {
        state.RefreshRateTime = now;
        HWND window = nullptr;
        const bool isShown =
            Platform::HasDisplay() && SUCCEEDED(m_Context.SwapChain->Get()->GetHwnd(&window)) && window;
        const int rate = isShown ? Platform::NearestMonitor(window->GetClientArea()).RefreshRate : 0;
        // A rate below 2 is kept as 0, which FrameBudget takes as unknown.
        state.RefreshRate = rate >= 2 ? static_cast<std::uint32_t>(rate) : 0;
    }
    const std::int32_t highest = RenderScalePercent(m_Context.RenderScale());
    // A minimum set above the render scale is lowered to it, so that the clamps below get a valid
    // range.
    const std::int32_t lowest = std::min(highest, RenderScalePercent(settings.MinScale));
    DynamicResolutionController& controller = state.Controller;
    controller.SetRange(
        lowest, highest,
        FrameBudget(settings.TargetFps, m_Context.Settings.FrameRateCap, m_Context.Settings.VSync, state.RefreshRate));
    const float budget = controller.Budget();
    if (!state.Active) {
        // Has to follow SetRange, because Start takes the upper bound that was set there.
        controller.Start();
        state.Slots = {};
        state.Active = true;
        Log(LogLevel::Info, LogCategory::Renderer,
            "Dynamic resolution on: {}-{}%, holding {:.1f} ms ({:.0f} FPS; GPU time under {:.1f} ms)", lowest, highest,
            budget, 1000 / budget, 0.9f * budget);
    }

    DynamicResolution::Slot& slot = state.Slots[frameSlot];
    const std::int32_t before = controller.Percent();
    // The slot still describes the earlier frame that this GPU time belongs to, so it must be read
    // before the end of the method overwrites it.
    if (gpuMilliseconds > 0 && !slot.Skip) controller.AddSample(gpuMilliseconds, slot.Percent, false);
    // Times from before the cut tell little about the new view.
    if (cameraCut) controller.ResetWindow();

    if (settings.FixedScale > 0) {
        state.Percent = std::clamp(RenderScalePercent(settings.FixedScale), lowest, highest);
    } else if (settings.SweepFrames > 0) {
        state.Percent = state.Sweep.Step(lowest, highest, settings.SweepFrames);
    } else {
        // A later sweep begins again at the largest size.
        state.Sweep = {};
        state.Percent = controller.Percent();
        if (state.Percent != before)
            Log(LogLevel::Info, LogCategory::Renderer,
                "Dynamic resolution: {}% -> {}% (GPU p90 {:.2f} ms, budget {:.2f} ms)", before, state.Percent,
                controller.LastPercentile90(), 0.9f * budget);
    }
    m_Context.Targets.Render = {
        ScaledTargetSize(m_Context.Targets.Output.Width, state.Percent, m_Context.Targets.Allocated.Width),
        ScaledTargetSize(m_Context.Targets.Output.Height, state.Percent, m_Context.Targets.Allocated.Height)};
    slot = {state.Percent, cameraCut || uploads};
}

/// Follows the setting for HDR output where the display can show it.
void Renderer::Impl::ApplyOutputMode() {
    ComPtr<IDXGIOutput> output;
    ComPtr<IDXGIOutput6> output6;
    // Filled only when all three queries succeed. Its fields are read only where that is known:
    // capable tests known first, and the peak is logged only if HDR is wanted, which implies
    // capable.
    DXGI_OUTPUT_DESC1 display;
    const bool known = SUCCEEDED(m_Context.SwapChain->Get()->GetContainingOutput(&output)) &&
                       SUCCEEDED(output.As(&output6)) && SUCCEEDED(output6->GetDesc1(&display));
    const bool capable = known && display.ColorSpace == DXGI_COLOR_SPACE_RGB_FULL_G2084_NONE_P2020;
    const bool hdr = m_Context.SwapChain->GetFormat() == RHI::SwapChain::kHdrFormat;
    const bool wanted = m_Context.Settings.Post.HdrOutput && capable;
    if (wanted == hdr) return;

    // The GPU may still be using the back buffers, which must be idle before the swap chain
    // changes.
    m_Context.WaitForGpu();
    if (m_Context.SwapChain->SetHdrOutput(wanted))
        Log(LogLevel::Info, LogCategory::Renderer, "Output: {}",
            wanted ? fmt::format("HDR (scRGB), display peak {:.0f} nits", display.MaxLuminance) : "SDR");
    else
        Log(LogLevel::Warn, LogCategory::Renderer, "Could not switch the swap chain to {}", wanted ? "HDR" : "SDR");
}

} // namespace Engine
