#pragma once

#include "Controls/KyrellTuning.h"

#include "Platform/Math/Storage.h"

#include <array>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {
class CollisionWorld;
}

namespace SensorMode {
inline constexpr int Off = 0;
inline constexpr int Radar = 1;
inline constexpr int Thermal = 2;
inline constexpr int Sonar = 3;
inline constexpr int Count = 4;
} // namespace SensorMode
/// "RADAR", "THERMAL", "SONAR"; "OFF" for anything else.
std::string_view SensorModeName(int mode);
/// Off, radar, thermal, sonar, and off again.
int NextSensorMode(int mode);

namespace Sensitivity {
inline constexpr int Low = 0;
inline constexpr int Normal = 1;
inline constexpr int High = 2;
} // namespace Sensitivity
/// Low, normal, high, and low again.
int NextSensitivity(int sensitivity);

namespace SupportItem {
inline constexpr int Booster = 0;
inline constexpr int Pod = 1;
inline constexpr int Smoke = 2;
inline constexpr int Count = 3;
} // namespace SupportItem
/// "SENSOR BOOSTER", "SENSOR POD" or "SMOKE".
std::string_view SupportItemName(int item);

/// What one mech senses with, the player's or an enemy's.
struct SensorHead {
    int Mode = SensorMode::Radar;
    int Sensitivity = Sensitivity::Normal;
    float BoosterSeconds = 0;
    std::array<float, SensorMode::Count> JamSeconds{}; ///< By mode.
    bool Running = false;
    float HalvorneDensity = 0; ///< 0..1; blinds the radar.
};

/// What can be known of one contact before it is sensed.
struct SensorContact {
    int Id = -1;
    float Distance = 0;
    bool Visible = false; ///< To the naked eye.
    bool HiddenFromRadar = false;
    bool ThermalBlocked = false;
    float SpeedShare = 0; ///< Of its top speed.
    float SecondsSinceShot = 0;
    float Heat = 0;
};

struct SensorResult {
    bool Detected = false;
    bool SeenDirectly = false;
    bool Identified = false;    ///< Seen, or near enough for the sensor to tell what it is.
    int Mode = SensorMode::Off; ///< That detects it.
};

struct SmokeCloud {
    DirectX::XMFLOAT3 Position;
    float Radius = 0;
    float SecondsLeft = 0;
};

/// Jams one mode of the enemies around it.
struct SensorPod {
    DirectX::XMFLOAT3 Position;
    float Radius = 0;
    int Mode = SensorMode::Off;
    float SecondsLeft = 0;
};

/// The player's sensors and support items.
struct SensorState : SensorHead {
    void Reset(float halvorneDensity, const KyrellSensorTuning& tuning);
    void Tick(float dt, bool running);
    /// Uses the selected item. False when that can't be; the message says why, or what it does.
    bool UseSupportItem(const DirectX::XMFLOAT3& position, int enemyMode, const KyrellSensorTuning& tuning,
                        std::string* message = nullptr);
    bool InSmoke(const DirectX::XMFLOAT3& point) const;

    int SelectedItem = SupportItem::Smoke;
    std::array<int, SupportItem::Count> ItemsLeft{};
    std::vector<SmokeCloud> SmokeClouds;
    std::vector<SensorPod> Pods;
};

/// What a head's sensitivity does to its range.
float SensitivityFactor(int sensitivity, const KyrellSensorTuning& tuning);
/// How far a mode of a head reaches now, in metres; 0 when it is jammed or off.
float SensorRange(int mode, const SensorHead& head, const KyrellSensorTuning& tuning);
/// Whether the head's active mode finds the contact.
SensorResult Sense(const SensorContact& contact, const SensorHead& head, const KyrellSensorTuning& tuning);

struct SensorSight {
    bool AnythingHit = false;
    bool Blocked = false; ///< By something as tall as the block height.
};
/// What stands between two points. Low boxes hide from the radar but don't stop the thermal sight.
SensorSight SensorLineOfSight(const Engine::CollisionWorld* world, const DirectX::XMFLOAT3& from,
                              const DirectX::XMFLOAT3& to, float blockHeight);

bool SmokeBlocksLine(const DirectX::XMFLOAT3& from, const DirectX::XMFLOAT3& to, std::span<const SmokeCloud> clouds);
bool SmokeCoversPoint(const DirectX::XMFLOAT3& point, std::span<const SmokeCloud> clouds);

/// The sensing head of an enemy at a place, under the player's pods.
SensorHead MakePilotSensing(const SensorState& player, const DirectX::XMFLOAT3& position,
                            const KyrellSensorTuning& tuning);
/// The mode that enemies use.
int AiSensorMode(const KyrellSensorTuning& tuning);
/// Metres by which positions jitter at a density.
float HalvorneNoise(float density, const KyrellSensorTuning& tuning);
