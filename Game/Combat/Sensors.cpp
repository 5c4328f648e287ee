/*
 * Decides what a mech's sensors find and runs the items that help or disturb them. SensorState
 * holds the player's side: Reset fills the stock, UseSupportItem spends it, and Tick lets
 * boosters, jams, clouds and pods run out. MakePilotSensing turns the player's pods into jam times
 * for an enemy pilot's SensorHead. Sense then takes a head and a contact, gets the reach from
 * SensorRange and applies the rules of the mode. Smoke and line of sight are separate queries that
 * Sense doesn't make itself.
 */
#include "Combat/Sensors.h"

#include "Combat/Targeting.h"

#include "Mech/MechMath.h"
#include "Physics/CollisionWorld.h"
#include "Physics/VectorMath.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

using DirectX::XMFLOAT3;
using Engine::operator-;

namespace {

constexpr std::string_view kItemNames[] = {"SENSOR BOOSTER", "SENSOR POD", "SMOKE"};

// The order of the arguments matters: NaN compares false, so std::max returns the first one, 0.
float Positive(float value) {
    return std::max(0.0f, value);
}
// Limits before rounding, so that a huge tuning value can't overflow the int. 2.6 gives 3,
// negative values give 0.
int RoundedCount(float value) {
    return std::max(0, static_cast<int>(std::lround(Limit(value, -1, 1e6f))));
}

/// Whether the mode would find a contact that is near enough.
bool IsFoundBy(int mode, const SensorContact& contact, const KyrellSensorTuning& tuning) {
    switch (mode) {
    case SensorMode::Radar:
        return !contact.HiddenFromRadar;
    case SensorMode::Thermal: {
        // Only a contact that is both stopped and cold escapes; a hot one is found standing still.
        // The <= lets a speed of 0 count as stopped even when the tuning is 0.
        const bool stopped = contact.SpeedShare <= Positive(tuning.ThermalStoppedShare);
        const bool cold = contact.Heat < Positive(tuning.ThermalColdHeat);
        return !contact.ThermalBlocked && !(stopped && cold);
    }
    case SensorMode::Sonar: {
        const bool slow = contact.SpeedShare < Positive(tuning.SonarMovingShare);
        // A shot gives away a slow contact until SonarFiredSeconds have passed.
        const bool quiet = contact.SecondsSinceShot > Positive(tuning.SonarFiredSeconds);
        return !(slow && quiet);
    }
    default:
        return false;
    }
}

/// Boxes and loose things have an end to look over; the ground has none.
bool IsProp(const Engine::ColliderDesc& collider) {
    return collider.Shape.Kind == Engine::ShapeKind::Box || collider.Layer == Engine::kLayerProps;
}
// Measured on the world bounds, so a tipped box counts with the height it has as it lies.
float HeightOf(const Engine::ColliderDesc& collider) {
    const Engine::Bounds box = collider.Shape.WorldBounds(collider.GetPose());
    return box.Max.y - box.Min.y;
}

// The negated test also drops records whose time is NaN, which would otherwise never run out.
template <typename Record>
void Age(std::vector<Record>& records, float dt) {
    for (Record& record : records) record.SecondsLeft -= dt;
    std::erase_if(records, [](const Record& record) { return !(record.SecondsLeft > 0); });
}

} // namespace

std::string_view SensorModeName(int mode) {
    constexpr std::string_view kNames[] = {"OFF", "RADAR", "THERMAL", "SONAR"};
    return mode > 0 && mode < SensorMode::Count ? kNames[mode] : kNames[0];
}

int NextSensorMode(int mode) {
    return (mode + 1) % SensorMode::Count;
}

std::string_view SupportItemName(int item) {
    return kItemNames[std::clamp(item, 0, SupportItem::Count - 1)];
}

int NextSensitivity(int sensitivity) {
    return (sensitivity + 1) % 3;
}

// The tuning is a float: 1.6 rounds to mode 2, and values outside the modes are pulled to the
// nearest one.
int AiSensorMode(const KyrellSensorTuning& tuning) {
    return static_cast<int>(std::lround(Limit(tuning.AiSensor, 0, SensorMode::Count - 1)));
}

float HalvorneNoise(float density, const KyrellSensorTuning& tuning) {
    return Positive(tuning.HalvorneNoiseScale) * Limit(density, 0, 1);
}

void SensorState::Reset(float halvorneDensity, const KyrellSensorTuning& tuning) {
    *this = {};
    HalvorneDensity = Limit(halvorneDensity, 0, 1);
    ItemsLeft = {RoundedCount(tuning.BoosterCount), RoundedCount(tuning.PodCount), RoundedCount(tuning.SmokeCount)};
}

void SensorState::Tick(float dt, bool running) {
    Running = running;
    BoosterSeconds = Positive(BoosterSeconds - dt);
    for (float& seconds : JamSeconds) seconds = Positive(seconds - dt);
    Age(SmokeClouds, dt);
    Age(Pods, dt);
}

// Refusals return before the count goes down, so an item is spent only when it takes effect. The
// message may be null.
bool SensorState::UseSupportItem(const XMFLOAT3& position, int enemyMode, const KyrellSensorTuning& tuning,
                                 std::string* message) {
    const auto tell = [message](std::string text) {
        if (message) *message = std::move(text);
    };
    const auto item = static_cast<std::size_t>(std::clamp(SelectedItem, 0, SupportItem::Count - 1));
    if (ItemsLeft[item] <= 0) {
        tell(fmt::format("No {} left", kItemNames[item]));
        return false;
    }
    switch (item) {
    case SupportItem::Booster:
        if (Mode == SensorMode::Off) {
            tell("Sensor booster: no sensor on");
            return false;
        }
        // Sets the time instead of adding to it: a second booster restarts the clock.
        BoosterSeconds = std::max(1.0f, tuning.BoosterSeconds);
        tell(fmt::format("Sensor booster: {} +{:.0f}% for {:.0f} s", SensorModeName(Mode),
                         tuning.BoosterRangeBonus * 100, tuning.BoosterSeconds));
        break;
    case SupportItem::Pod:
        if (enemyMode == SensorMode::Off) {
            tell("Sensor pod: the enemy runs no sensor");
            return false;
        }
        // The pod keeps the mode that the enemy runs now; it doesn't follow a later switch.
        Pods.push_back({position, std::max(1.0f, tuning.PodRangeMeters), enemyMode, std::max(1.0f, tuning.PodSeconds)});
        tell(fmt::format("Sensor pod: jams enemy {} within {:.0f} m for {:.0f} s", SensorModeName(enemyMode),
                         tuning.PodRangeMeters, tuning.PodSeconds));
        break;
    default:
        SmokeClouds.push_back(
            {position, std::max(1.0f, tuning.SmokeRadiusMeters), std::max(1.0f, tuning.SmokeSeconds)});
        tell(fmt::format("Smoke: a {:.0f} m cloud for {:.0f} s", tuning.SmokeRadiusMeters, tuning.SmokeSeconds));
        break;
    }
    --ItemsLeft[item];
    return true;
}

bool SensorState::InSmoke(const XMFLOAT3& point) const {
    return SmokeCoversPoint(point, SmokeClouds);
}

// The floor of 0.1 keeps a bad tuning value from switching the sensor off or turning its range
// negative.
float SensitivityFactor(int sensitivity, const KyrellSensorTuning& tuning) {
    if (sensitivity == Sensitivity::Low) return std::max(0.1f, tuning.SensitivityLow);
    if (sensitivity == Sensitivity::High) return std::max(0.1f, tuning.SensitivityHigh);
    return 1;
}

// The mode is checked first because it indexes JamSeconds; a jammed mode has no range at all. For
// radar, 1000 m with a loss of 0.6 at density 0.5 leaves 700 m, before sensitivity and booster.
float SensorRange(int mode, const SensorHead& head, const KyrellSensorTuning& tuning) {
    if (mode <= SensorMode::Off || mode >= SensorMode::Count) return 0;
    if (head.JamSeconds[static_cast<std::size_t>(mode)] > 0) return 0;
    float range = 0;
    switch (mode) {
    case SensorMode::Radar: {
        const float loss = Positive(tuning.RadarHalvorneLoss) * Limit(head.HalvorneDensity, 0, 1);
        range = Positive(tuning.RadarRangeMeters) * Limit(1 - loss, 0, 1);
        break;
    }
    case SensorMode::Thermal:
        range = Positive(tuning.ThermalRangeMeters);
        break;
    default:
        range = Positive(tuning.SonarRangeMeters) * (head.Running ? Limit(tuning.SonarRunFactor, 0, 1) : 1.0f);
        break;
    }
    range *= SensitivityFactor(head.Sensitivity, tuning);
    // The booster helps only the mode that is switched on, so asking about another mode gives its
    // plain range.
    if (head.BoosterSeconds > 0 && mode == head.Mode) range *= 1 + Positive(tuning.BoosterRangeBonus);
    return range;
}

SensorResult Sense(const SensorContact& contact, const SensorHead& head, const KyrellSensorTuning& tuning) {
    if (contact.Id < 0) return {};
    // Direct sight needs no sensor, so neither jamming nor range matters here.
    if (contact.Visible) return {.Detected = true, .SeenDirectly = true, .Identified = true};
    const float range = SensorRange(head.Mode, head, tuning);
    // A range of 0 finds nothing, not even at distance 0, and a NaN distance fails as well.
    if (!(range > 0 && range >= contact.Distance) || !IsFoundBy(head.Mode, contact, tuning)) return {};
    return {.Detected = true, .Identified = contact.Distance <= tuning.IdentifyMeters, .Mode = head.Mode};
}

SensorSight SensorLineOfSight(const Engine::CollisionWorld* world, const XMFLOAT3& from, const XMFLOAT3& to,
                              float blockHeight) {
    const XMFLOAT3 line = to - from;
    const float distance = Engine::Length(line);
    if (!world || !(distance >= 0.001f)) return {};

    constexpr std::uint32_t kLevel = 1u << Engine::kLayerWorld | 1u << Engine::kLayerProps;
    std::vector<Engine::QueryHit> hits;
    // Ends half a metre short, so that a surface right at the far point doesn't count.
    world->RayCastAll(from, line, distance - 0.5f, hits, {.LayerMask = kLevel, .Accept = {}});
    SensorSight sight;
    for (const Engine::QueryHit& hit : hits) {
        sight.AnythingHit = true;
        const Engine::ColliderDesc* collider = world->FindCollider(hit.Collider);
        // A low prop is looked over wherever the line crosses it, but AnythingHit stays set. Other
        // colliders block at any height, and so does a hit whose collider can't be found.
        if (collider && IsProp(*collider) && HeightOf(*collider) < blockHeight) continue;
        sight.Blocked = true;
        break;
    }
    return sight;
}

bool SmokeCoversPoint(const XMFLOAT3& point, std::span<const SmokeCloud> clouds) {
    // A line of no length: SmokeBlocksLine then measures from the point itself.
    return SmokeBlocksLine(point, point, clouds);
}

// Works on the ground plane and ignores height. It takes the point of the line nearest to the
// cloud: from (0, 0) to (100, 0) with a cloud at (40, 10), along is 0.4 and the gap 10, so a
// radius of 12 blocks.
bool SmokeBlocksLine(const XMFLOAT3& from, const XMFLOAT3& to, std::span<const SmokeCloud> clouds) {
    const GroundVector line{to.x - from.x, to.z - from.z};
    const float length = line.Length();
    return std::ranges::any_of(clouds, [&](const SmokeCloud& cloud) {
        if (!(cloud.SecondsLeft > 0)) return false;
        const GroundVector toCloud{cloud.Position.x - from.x, cloud.Position.z - from.z};
        // The length test avoids dividing by zero, and the limit keeps the nearest point between
        // the two ends.
        const float along = length > 0.001f ? Limit(toCloud.Dot(line) / (length * length), 0, 1) : 0.0f;
        const GroundVector apart = toCloud - line * along;
        return apart.Dot(apart) <= cloud.Radius * cloud.Radius;
    });
}

SensorHead MakePilotSensing(const SensorState& player, const XMFLOAT3& position, const KyrellSensorTuning& tuning) {
    SensorHead head;
    head.Mode = AiSensorMode(tuning);
    head.HalvorneDensity = player.HalvorneDensity;
    for (const SensorPod& pod : player.Pods) {
        // Rejects modes that would index JamSeconds wrongly.
        if (!(pod.SecondsLeft > 0) || pod.Mode <= SensorMode::Off || pod.Mode >= SensorMode::Count) continue;
        if (GroundDistance(pod.Position, position) > pod.Radius) continue;
        float& jam = head.JamSeconds[static_cast<std::size_t>(pod.Mode)];
        // Overlapping pods don't add up: 5 s and 8 s on the same mode jam it for 8 s. SensorRange
        // gives 0 for that mode as long as the time is above 0.
        jam = std::max(jam, pod.SecondsLeft);
    }
    return head;
}
