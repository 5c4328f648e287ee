#pragma once

#include <cstdint>
#include <span>
#include <vector>

// Which of the cameras beside the main one are drawn in a frame. Each has a rate of its own, and a frame takes only as
// many as the rates ask for on average, the one that waits longest first.

namespace Engine {

inline constexpr std::uint32_t kMaxCameraFeeds = 8;

/// Of a feed's picture, in pixels.
std::uint32_t ClampCameraFeedSize(std::uint32_t height);
/// Pictures a second, 1..60.
float ClampCameraFeedRate(float rate);
/// How many seconds old the picture of a feed may be to count as live.
float CameraFeedRateFactor(float rate);

/// When a feed was last due.
struct CameraFeedTimer {
    float Seconds = 0;
    bool Started = false; ///< It has been drawn.
};
/// Advances the timers and gives the positions of the feeds to draw now.
void ChooseDueCameraFeeds(std::span<CameraFeedTimer> timers, std::span<const float> rates, float frameTime,
                          std::vector<std::uint32_t>& due);

} // namespace Engine
