#pragma once

#include <cstdint>

namespace Engine {
class Renderer;
}
class CockpitDisplays;
class PlayerLenses;
class WeatherState;

/// What the pilot's view costs: the glass he looks through, the pictures of the other cameras, and his screens.
/// A scripted run tells it at its end.
class ViewCosts {
public:
    /// Once a frame.
    void Count(const Engine::Renderer& renderer, bool feedsWanted);
    void Report(const Engine::Renderer& renderer, const PlayerLenses& lenses, const WeatherState& weather,
                const CockpitDisplays& displays) const;

private:
    /// Time on the graphics device.
    struct DeviceCost {
        double Milliseconds = 0;
        std::uint64_t Frames = 0;

        void Add(double milliseconds) {
            Milliseconds += milliseconds;
            Frames += milliseconds > 0;
        }
        double PerFrame() const { return Frames ? Milliseconds / static_cast<double>(Frames) : 0; }
    };

    DeviceCost m_LensPass, m_FeedPasses;
    std::uint64_t m_FeedFrames = 0;
    std::uint32_t m_MostFeeds = 0; ///< In one frame.
};
