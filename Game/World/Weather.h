#pragma once

#include "Gameplay/ParticleEffect.h"
#include "Gameplay/ParticleEffectInstance.h"
#include "Mech/CostMeter.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {
struct SceneView;
}

/// The weather of a map. The default is a clear day.
struct WeatherPreset {
    std::string Name = "clear";
    float Rain = 0, Snow = 0, Fog = 0; ///< 0..1.
    float Temperature = 15;            ///< Degrees Celsius.
    float Humidity = 0.5f;             ///< 0..1.
    float Wind = 0;

    bool IsClear() const { return Rain <= 0 && Snow <= 0 && Fog <= 0; }
    bool operator==(const WeatherPreset&) const = default;
};

/// "clear", "mist", "rain", "snow" or "fog" in any letter case.
std::optional<WeatherPreset> MakeWeatherPreset(std::string_view name);
/// The "weather" object of a scene file; clear when it has none.
WeatherPreset LoadWeatherPreset(const std::filesystem::path& sceneFile);

/// The weather in force, as it is seen: falling rain and snow around the camera, and haze.
class WeatherState {
public:
    void Apply(const WeatherPreset& preset);
    /// Moves the precipitation with the player's view.
    void Update(float dt, const DirectX::XMFLOAT3& cameraPosition, const DirectX::XMFLOAT3& viewDirection,
                float groundHeight);
    /// Thickens the haze, wets the ground and covers the sky.
    void ApplyToView(Engine::SceneView& view) const;
    void AppendDraws(Engine::SceneView& view) const;

    const WeatherPreset& Preset() const { return m_Preset; }

    CostMeter Cost; ///< Of the precipitation.

private:
    struct Precipitation {
        std::optional<Engine::ParticleEffect> Effect;
        Engine::ParticleEffectInstance Instance;

        void Update(const DirectX::XMFLOAT3& centre, float dt);
    };
    static void Start(Precipitation& precipitation, const char* effect, float amount, std::uint32_t seed);

    WeatherPreset m_Preset;
    Precipitation m_Rain, m_Snow;
};
