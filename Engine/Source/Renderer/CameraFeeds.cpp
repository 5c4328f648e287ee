/*
 * Picks the camera feeds to draw in a frame. Each timer gains the frame time, feeds whose period
 * has passed are sorted by lateness, and the list is cut to a budget. A feed that is cut keeps its
 * time, so its lateness goes on growing.
 */
#include "Renderer/CameraFeeds.h"

#include <algorithm>
#include <cmath>

namespace Engine {

namespace {

constexpr float kSlack = 1e-4f; // seconds by which a feed may come early

} // namespace

std::uint32_t ClampCameraFeedSize(std::uint32_t height) {
    return std::clamp<std::uint32_t>(height, 72, 1080);
}

float ClampCameraFeedRate(float rate) {
    return std::isfinite(rate) ? std::clamp(rate, 1.0f, 60.0f) : 60;
}

// Two periods, but at least one second: a rate of 1 gives 2 s, a rate of 60 gives 1 s.
float CameraFeedRateFactor(float rate) {
    return std::max(2 / ClampCameraFeedRate(rate), 1.0f);
}

void ChooseDueCameraFeeds(std::span<CameraFeedTimer> timers, std::span<const float> rates, float frameTime,
                          std::vector<std::uint32_t>& due) {
    due.clear();
    const std::size_t count = std::min(timers.size(), rates.size());
    if (count == 0) return;
    const float step = std::isfinite(frameTime) ? std::clamp(frameTime, 0.0f, 0.25f) : 0;

    std::vector<float> lateness(count, 0); // in periods
    double sum = 0;
    for (std::size_t i = 0; i < count; ++i) {
        timers[i].Seconds += step;
        const float rate = ClampCameraFeedRate(rates[i]);
        sum += rate;
        if (timers[i].Started && timers[i].Seconds + kSlack < 1 / rate) continue;
        lateness[i] = timers[i].Started ? timers[i].Seconds * rate : 1e30f;
        due.push_back(static_cast<std::uint32_t>(i));
    }
    std::ranges::stable_sort(due, [&](std::uint32_t a, std::uint32_t b) { return lateness[a] > lateness[b]; });
    // At a step of 1/60 s, rates of 30 and 60 ask for 1.5 pictures, so 2. The 0.001 keeps a
    // rounding error from adding one.
    const double budget = std::clamp(std::ceil(step * sum - 0.001), 1.0, static_cast<double>(count));
    due.resize(std::min(due.size(), static_cast<std::size_t>(budget)));

    for (const std::uint32_t i : due) {
        const float period = 1 / ClampCameraFeedRate(rates[i]);
        // Time past the period carries over to hold the average rate; two periods late or more
        // starts from zero.
        const bool inStep = timers[i].Started && timers[i].Seconds < 2 * period;
        timers[i] = {inStep ? std::max(0.0f, timers[i].Seconds - period) : 0, true};
    }
}

} // namespace Engine
