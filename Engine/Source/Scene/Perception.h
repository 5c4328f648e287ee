#pragma once

#include "Physics/CollisionWorld.h"

#include <deque>
#include <string>
#include <vector>

namespace Engine {

/// Whether nothing on the layers stands between two points. The last 15 cm don't count, so that the thing looked at
/// doesn't hide itself. Without a world everything is in sight. Each cast ray adds 1 to the counter.
bool HasLineOfSight(const CollisionWorld* world, const DirectX::XMFLOAT3& start, const DirectX::XMFLOAT3& end,
                    std::uint32_t layerMask, int* rayCount = nullptr);

/// Eyes and ears for AI pilots. Each frame the owner moves its watchers, lists what can be seen, reports noises and
/// calls Update; then each watcher knows what it sees and the loudest thing it heard.
class Perception {
public:
    struct WatcherSettings {
        float SightRange = 20;       ///< Metres.
        float HalfAngleDegrees = 60; ///< Of the view cone.
        float NearDistance = 1.5f;   ///< Nearer things are seen all round.
        float EyeHeight = 1.6f;      ///< Above the position.
        float Interval = 0.2f;       ///< Seconds between looks.
        float HearingScale = 1;      ///< On the strength of every noise.
    };

    struct Watcher {
        WatcherSettings Settings;

        // Set by the owner each frame.
        DirectX::XMFLOAT3 Position;
        float Yaw = 0; ///< Radians; forward is (sin, 0, cos).

        bool SeesTarget = false;
        std::uint64_t SeenId = 0;
        DirectX::XMFLOAT3 SeenPosition;
        double SeenTime = -1; ///< On the perception's clock.

        DirectX::XMFLOAT3 HeardPosition;
        double HeardTime = -1;
        std::string HeardName;
        float Loudness = 0; ///< 0 to 1.

        bool Active = false; ///< An inactive slot is given to the next watcher.
        float Countdown = 0; ///< Seconds to the next look.
    };

    struct Target {
        std::uint64_t Id = 0;
        DirectX::XMFLOAT3 Position; ///< Its base.
        float Height = 0;
    };

    struct Event {
        DirectX::XMFLOAT3 Position;
        float Strength = 0; ///< Metres at which it can just be heard.
        std::string Name;
        double Time = 0;
    };

    /// Returns the watcher's index in Watchers. Watchers look at different times, to share the work between frames.
    std::uint32_t AddWatcher(const WatcherSettings& settings);
    /// A noise, heard in the next update only.
    void ReportEvent(const DirectX::XMFLOAT3& position, float strength, std::string name);
    void Update(float seconds, const CollisionWorld* world);

    std::vector<Watcher> Watchers;
    std::vector<Target> Targets;
    const std::vector<Event>& Events() const { return m_Events; }  ///< Since the last update.
    const std::deque<Event>& History() const { return m_History; } ///< The last 16, the oldest first.
    double Clock() const { return m_Clock; }
    int RaysCast() const { return m_RaysCast; } ///< By the last update.

private:
    void Look(Watcher& watcher, const CollisionWorld* world);
    void Listen(Watcher& watcher, const CollisionWorld* world);

    int m_RaysCast = 0;
    std::vector<Event> m_Events;
    std::deque<Event> m_History;
    double m_Clock = 0;
    std::uint32_t m_Added = 0;
};

} // namespace Engine
