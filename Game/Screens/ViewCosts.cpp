/*
 * Adds up what the lens and the camera feeds cost on the GPU and writes averages to the game log.
 * Count is meant to run once a frame, since its calls serve as the number of frames; Report only
 * reads the sums. Lens and feeds keep separate frame counts, because feeds are counted only while
 * they are wanted.
 */
#include "Screens/ViewCosts.h"

#include "Cockpit/PlayerLenses.h"
#include "Mech/GameLog.h"
#include "Screens/CockpitDisplays.h"
#include "World/Weather.h"

#include "Renderer/CameraFeeds.h"
#include "Renderer/Renderer.h"

#include <algorithm>
#include <string_view>

namespace {

double PerFrame(const CostMeter& cost, std::uint64_t frames) {
    return frames ? cost.Milliseconds / static_cast<double>(frames) : 0;
}

} // namespace

void ViewCosts::Count(const Engine::Renderer& renderer, bool feedsWanted) {
    double lens = 0, feeds = 0;
    for (const Engine::PassTiming& pass : renderer.GpuPassTimings()) {
        const std::string_view name = pass.Name;
        if (name == "Lens") lens += pass.Milliseconds;
        // There can be several feed passes in a frame, so they are matched by prefix and summed.
        if (name.starts_with("Camera feed")) feeds += pass.Milliseconds;
    }
    // Comes before the early return, so the lens is measured without feeds too.
    m_LensPass.Add(lens);
    if (!feedsWanted) return;
    // Counts frames that wanted feeds even if none was drawn, so the average spreads updates over
    // the frames between them.
    ++m_FeedFrames;
    m_FeedPasses.Add(feeds);
    m_MostFeeds = std::max(m_MostFeeds, renderer.GetStatistics().FeedsRendered);
}

void ViewCosts::Report(const Engine::Renderer& renderer, const PlayerLenses& lenses, const WeatherState& weather,
                       const CockpitDisplays& displays) const {
    // Indexed by the value of Effects(), so the order must match it.
    constexpr const char* kEffects[] = {"full", "reduced", "off"};
    constexpr const char* kQualities[] = {"off", "low", "medium", "high"};
    const Engine::RendererSettings& settings = renderer.GetSettings();
    const Engine::FrameStatistics& statistics = renderer.GetStatistics();
    // No frames, no line. The weather's cost is divided by the lens's frames as well, so both
    // figures share one base.
    if (const std::uint64_t frames = lenses.Cost.Times)
        LogGame("Lens: {} frames; CPU (update and layers) {:.4f} ms a frame (the rain and snow particles {:.4f} more); "
                "the lens pass {:.4f} ms a frame on the GPU ({} frames with it); lens effects {}; quality {}; {} drops",
                frames, PerFrame(lenses.Cost, frames), PerFrame(weather.Cost, frames), m_LensPass.PerFrame(),
                m_LensPass.Frames, kEffects[static_cast<std::size_t>(lenses.Effects())],
                kQualities[std::clamp(settings.Post.LensQuality, 0, 3)],
                lenses.ViewLens() ? lenses.ViewLens()->Drops.size() : 0);
    if (m_FeedFrames) {
        const std::uint64_t updates = statistics.FeedsRenderedSinceStart;
        const std::uint32_t height = Engine::ClampCameraFeedSize(settings.CameraFeeds.Height);
        // One total, divided two ways: 300 ms over 600 frames and 200 updates read 0.5 ms a frame
        // and 1.5 ms an update. The width follows from the clamped height, 360 giving 640.
        LogGame("Feeds: {} frames with feeds; GPU {:.4f} ms a frame on average (the feed passes; {:.3f} ms an update); "
                "at most {} live of {}; {} x {}, {:.0f} Hz cap; {} updates",
                m_FeedFrames, m_FeedPasses.Milliseconds / static_cast<double>(m_FeedFrames),
                updates ? m_FeedPasses.Milliseconds / static_cast<double>(updates) : 0, m_MostFeeds,
                statistics.FeedsLive, height * 16 / 9, height, settings.CameraFeeds.Rate, updates);
    }
    displays.ReportCosts();
}
