/*
 * Simulates sight and hearing for a list of watchers on one shared clock. An update advances the
 * clock, lets each active watcher look when its countdown runs out and listen every time, then
 * moves the reported noises into a short history. Results stay in the watchers, stamped with the
 * clock, so an old sighting or noise can be told from a fresh one.
 */
#include "Scene/Perception.h"

#include "Physics/VectorMath.h"

#include <algorithm>

namespace Engine {
namespace {

// Props hide a target but don't muffle a noise.
constexpr std::uint32_t kSightLayers = 1u << kLayerWorld | 1u << kLayerProps;
constexpr std::uint32_t kHearingLayers = 1u << kLayerWorld;
constexpr std::size_t kHistorySize = 16;

} // namespace

bool HasLineOfSight(const CollisionWorld* world, const XMFLOAT3& start, const XMFLOAT3& end, std::uint32_t layerMask,
                    int* rayCount) {
    constexpr float kTargetSkin = 0.15f;
    if (!world) return true;
    const XMFLOAT3 way = end - start;
    const float length = Length(way);
    // Points this close are in sight without a ray, so the counter stays as it was.
    if (length < 0.001f) return true;
    if (rayCount) ++*rayCount;
    return !world->RayCast(start, way, std::max(0.0f, length - kTargetSkin), {.LayerMask = layerMask});
}

std::uint32_t Perception::AddWatcher(const WatcherSettings& settings) {
    auto slot = std::find_if(Watchers.begin(), Watchers.end(), [](const Watcher& watcher) { return !watcher.Active; });
    // Growing the list can move the watchers, so hold on to the index and not to a reference.
    if (slot == Watchers.end()) slot = Watchers.emplace(slot);
    *slot = {.Settings = settings, .Active = true};
    // Spreads first looks over eighths of the interval: at 0.2 s the third watcher added waits 2 *
    // 0.2 / 8 = 0.05 s, and the ninth starts at 0 again.
    slot->Countdown = static_cast<float>(m_Added++ % 8) * settings.Interval * 0.125f;
    return static_cast<std::uint32_t>(slot - Watchers.begin());
}

void Perception::ReportEvent(const XMFLOAT3& position, float strength, std::string name) {
    m_Events.push_back({position, strength, std::move(name), m_Clock});
}

void Perception::Update(float seconds, const CollisionWorld* world) {
    m_Clock += seconds;
    m_RaysCast = 0;
    for (Watcher& watcher : Watchers) {
        if (!watcher.Active) continue;
        watcher.Countdown -= seconds;
        if (watcher.Countdown <= 0) {
            // Carries the overshoot over to keep the rhythm: at -0.05 with an interval of 0.2 the
            // next look is due in 0.15 s. After a long frame it stops at 0, so there is at most
            // one look per update.
            watcher.Countdown = std::max(0.0f, watcher.Countdown + std::max(0.0f, watcher.Settings.Interval));
            Look(watcher, world);
        }
        Listen(watcher, world);
    }

    // Must follow the loop over the watchers, because the move takes the events' contents away.
    for (Event& event : m_Events) {
        m_History.push_back(std::move(event));
        if (m_History.size() > kHistorySize) m_History.pop_front();
    }
    m_Events.clear();
}

// The first visible target in list order wins, not the nearest. When none is visible only
// SeesTarget is cleared; the other fields keep the last sighting.
void Perception::Look(Watcher& watcher, const CollisionWorld* world) {
    const WatcherSettings& settings = watcher.Settings;
    const XMFLOAT3 eye = watcher.Position + XMFLOAT3{0, settings.EyeHeight, 0};
    const float coneCosine = std::cos(settings.HalfAngleDegrees * 0.017453292f);
    const XMFLOAT3 forward{std::sin(watcher.Yaw), 0, std::cos(watcher.Yaw)};

    watcher.SeesTarget = false;
    for (const Target& target : Targets) {
        // The head first, then the chest: half a target behind a wall is still seen.
        for (const float share : {0.9f, 0.6f}) {
            const XMFLOAT3 aim = target.Position + XMFLOAT3{0, share * target.Height, 0};
            const float distance = Length(aim - eye);
            if (distance > settings.SightRange) break;
            // Compares cosines: 60 degrees gives 0.5, so a point 3 m ahead and 4 m up, at 3 / 5 =
            // 0.6, is inside the cone. Failing here gives up the whole target, while a blocked ray
            // goes on to the chest.
            if (distance > settings.NearDistance && Dot(forward, aim - eye) / std::max(1e-4f, distance) < coneCosine)
                break;
            if (!HasLineOfSight(world, eye, aim, kSightLayers, &m_RaysCast)) continue;
            watcher.SeesTarget = true;
            watcher.SeenId = target.Id;
            watcher.SeenPosition = target.Position;
            watcher.SeenTime = m_Clock;
            return;
        }
    }
}

void Perception::Listen(Watcher& watcher, const CollisionWorld* world) {
    const XMFLOAT3 ear = watcher.Position + XMFLOAT3{0, watcher.Settings.EyeHeight, 0};
    for (const Event& event : m_Events) {
        float reach = event.Strength * watcher.Settings.HearingScale;
        const float distance = Length(event.Position - ear);
        if (distance > reach) continue;
        if (!HasLineOfSight(world, event.Position, ear, kHearingLayers, &m_RaysCast)) {
            // A wall halves the reach: a noise of strength 10 at 4 m has loudness 0.6 in the open
            // and 0.2 behind a wall, and at 6 m the wall silences it.
            reach *= 0.5f;
            if (distance > reach) continue;
        }
        const float loudness = 1 - distance / std::max(0.001f, reach);
        // Equal times mean that something was already heard at this clock reading, so only a
        // louder noise replaces it. An older one gives way to any noise.
        if (watcher.HeardTime == m_Clock && loudness <= watcher.Loudness) continue;
        watcher.HeardPosition = event.Position;
        watcher.HeardTime = m_Clock;
        watcher.HeardName = event.Name;
        watcher.Loudness = loudness;
    }
}

} // namespace Engine
