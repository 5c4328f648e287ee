/*
 * Reads the weather of a scene, lets rain and snow fall around the camera, and tints the view to
 * match. A preset comes from a name or a scene file, and Apply builds the particle effects from
 * it. Update then moves them with the camera, while ApplyToView and AppendDraws hand the result to
 * the view. An empty Effect means that this kind doesn't fall, and each step checks for it.
 */
#include "World/Weather.h"

#include "Mech/GameLog.h"

#include "Core/Files.h"
#include "Core/Json.h"
#include "Core/NameTable.h"
#include "Gameplay/EffectLibrary.h"
#include "View/SceneView.h"

#include <algorithm>
#include <cmath>

std::optional<WeatherPreset> MakeWeatherPreset(std::string_view name) {
    // Values stand by position, so their order must follow the fields of WeatherPreset. The first
    // entry is the default weather.
    static const WeatherPreset kPresets[] = {
        {},
        {"mist", 0, 0, 0.25f, 8, 0.9f, 0},
        {"rain", 0.8f, 0, 0.15f, 10, 1, 2},
        {"snow", 0, 0.7f, 0.2f, -6, 0.8f, 1},
        {"fog", 0, 0, 1, 6, 0.95f, 0},
    };
    for (const WeatherPreset& preset : kPresets)
        if (Engine::EqualsIgnoringCase(preset.Name, name)) return preset;
    return std::nullopt;
}

WeatherPreset LoadWeatherPreset(const std::filesystem::path& sceneFile) {
    WeatherPreset weather;
    // With no file, no valid JSON or no "weather" object the default weather stands.
    if (sceneFile.empty()) return weather;
    const std::optional<std::string> text = Engine::ReadFile(sceneFile);
    const std::optional<Engine::JsonValue> root = text ? Engine::JsonValue::Parse(*text) : std::nullopt;
    const Engine::JsonValue* object = root ? root->Find("weather") : nullptr;
    if (!object || !object->IsObject()) return weather;

    // The preset comes first, so that the single values below can change parts of it.
    if (const Engine::JsonValue* name = object->Find("preset"); name && name->IsString()) {
        if (const std::optional<WeatherPreset> preset = MakeWeatherPreset(name->AsString()))
            weather = *preset;
        else
            WarnGame("Weather: no preset '{}': clear", name->AsString());
    }
    const auto read = [&](const char* key, float& value, float low, float high) {
        Engine::GetJsonFloat(*object, key, value);
        // Clamps the value whether or not the file gave one: a rain of 1.5 becomes 1.
        value = std::clamp(value, low, high);
    };
    read("rain", weather.Rain, 0, 1);
    read("snow", weather.Snow, 0, 1);
    read("fog", weather.Fog, 0, 1);
    read("temperatureC", weather.Temperature, -60, 60);
    // Both keys set the same field. This one is read last and wins if a file has both.
    read("temperature", weather.Temperature, -60, 60);
    read("humidity", weather.Humidity, 0, 1);
    read("wind", weather.Wind, -40, 40);
    Engine::GetJsonString(*object, "name", weather.Name);
    return weather;
}

void WeatherState::Start(Precipitation& precipitation, const char* effect, float amount, std::uint32_t seed) {
    // Clears the old effect first, so that an amount of 0, or NaN, ends what was falling.
    precipitation.Effect.reset();
    precipitation.Instance = Engine::ParticleEffectInstance(seed);
    if (!(amount > 0)) return;
    precipitation.Effect = Engine::LoadEffect(effect);
    if (precipitation.Effect)
        for (Engine::ParticleEmitter& emitter : precipitation.Effect->Emitters) emitter.Rate *= amount;
}

void WeatherState::Apply(const WeatherPreset& preset) {
    m_Preset = preset;
    Start(m_Rain, "Rain", preset.Rain, 189);
    Start(m_Snow, "Snow", preset.Snow, 190);
    // Must follow both Starts, which load the effects anew. The wind adds to what each emitter has
    // of its own.
    for (Precipitation* precipitation : {&m_Rain, &m_Snow})
        if (precipitation->Effect)
            for (Engine::ParticleEmitter& emitter : precipitation->Effect->Emitters) emitter.Wind.x += preset.Wind;
}

// Needs a loaded Effect. A fresh instance first runs 100 steps of 0.1 s, ten seconds of falling,
// before its normal step.
void WeatherState::Precipitation::Update(const DirectX::XMFLOAT3& centre, float dt) {
    // It has been falling for a while when the view opens.
    if (Instance.TotalTime == 0)
        for (int i = 0; i < 100; ++i) Instance.Update(*Effect, centre, 0.1f);
    Instance.Update(*Effect, centre, dt);

    // What falls behind a moving view comes in again ahead: flakes sink too slowly to reach the eye of a walking mech.
    const auto wrap = [](float& place, float middle, float extent) {
        // The extent is a half width. With the middle at 0 and an extent of 10, a particle at 12
        // comes in again at -8. An extent of 0 leaves particles where they are.
        if (extent > 0 && std::abs(place - middle) > extent)
            place = middle + std::remainder(place - middle, 2 * extent);
    };
    // States and emitters are matched by index.
    for (std::size_t i = 0; i < Instance.EmitterStates.size(); ++i) {
        const DirectX::XMFLOAT3& extent = Effect->Emitters[i].Extent;
        for (Engine::Particle& particle : Instance.EmitterStates[i].Particles) {
            wrap(particle.Position.x, centre.x, extent.x);
            wrap(particle.Position.z, centre.z, extent.z);
        }
    }
}

void WeatherState::Update(float dt, const DirectX::XMFLOAT3& cameraPosition, const DirectX::XMFLOAT3& viewDirection,
                          float groundHeight) {
    // Leaves before the cost is measured, so clear weather adds nothing to the meter.
    if (!m_Rain.Effect && !m_Snow.Effect) return;
    const CostMeter::Scope scope(Cost);
    constexpr float kAhead = 7; // metres: most drops fall where the camera looks
    // Looking straight down leaves no level direction; the floor avoids a division by zero, and
    // the centre stays under the camera.
    const float length = std::max(std::hypot(viewDirection.x, viewDirection.z), 0.0001f);
    const DirectX::XMFLOAT3 centre{cameraPosition.x + kAhead * viewDirection.x / length, groundHeight,
                                   cameraPosition.z + kAhead * viewDirection.z / length};
    // A camera 10 m above the ground gives 17; one at or below it still gives 9.
    const float height = std::max(2.0f, cameraPosition.y - groundHeight) + kAhead;

    if (m_Rain.Effect) {
        // Only the falling drops start overhead. Other emitters of the rain keep their own height.
        for (Engine::ParticleEmitter& emitter : m_Rain.Effect->Emitters)
            if (emitter.Name == "Drops") emitter.Offset.y = height;
        m_Rain.Update(centre, dt);
    }
    if (m_Snow.Effect) {
        for (Engine::ParticleEmitter& emitter : m_Snow.Effect->Emitters) emitter.Offset.y = height;
        m_Snow.Update(centre, dt);
    }
}

void WeatherState::ApplyToView(Engine::SceneView& view) const {
    // Rain of 0.8 with fog of 0.15 makes 1 + 1.6 + 1.8 = 4.4 times the density. It multiplies what
    // the view holds, so a second call on the same view would thicken it again.
    view.FogDensity *= 1 + 2 * m_Preset.Rain + 3 * m_Preset.Snow + 12 * m_Preset.Fog;
    // From here on the stronger value wins, so weather never weakens what the view already has.
    view.AtmosphereA = std::max(view.AtmosphereA, m_Preset.Rain);
    view.Snow = std::max(view.Snow, m_Preset.Snow);
    view.AtmosphereB = std::clamp(std::max({view.AtmosphereB, m_Preset.Rain, m_Preset.Snow, m_Preset.Fog}), 0.0f, 1.0f);
}

void WeatherState::AppendDraws(Engine::SceneView& view) const {
    for (const Precipitation* precipitation : {&m_Rain, &m_Snow})
        if (precipitation->Effect)
            precipitation->Instance.AppendDraws(*precipitation->Effect, view.Particles, view.Lights);
}
