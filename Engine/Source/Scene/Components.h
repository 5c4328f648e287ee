#pragma once

#include "Core/Json.h"
#include "Physics/CollisionShape.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace Engine {

// What an entity can carry. The members and defaults are those of the scene files; members below "At run time" belong
// to the system that brings the component to life.

struct SceneModel;
class SceneEffectInstance;

/// A sound that a scene started, as the application plays it.
class SceneSound {
public:
    virtual ~SceneSound() = default;
    virtual bool IsPlaying() const = 0;
    virtual void Stop(float fadeSeconds) = 0;
    virtual void SetPosition(const DirectX::XMFLOAT3& position) = 0;
};

struct MeshComponent {
    enum class Primitive : std::uint8_t {
        Plane,
        Cube,
        Sphere
    } Shape = Primitive::Cube; ///< Drawn when no model is named.
    std::string Model;         ///< File under Assets.
    std::string ModelId;       ///< Its asset id, which finds it after a move.
    DirectX::XMFLOAT4 Color{1, 1, 1, 1};
    float Reflectivity = 0;
    float Emission = 0;
    float Ior = 0;
    float Roughness = 0;
    float AlphaCutoff = 0;
    bool GridPattern = false;
    bool DoubleSided = false;
    bool CastsShadows = true;
    bool VisibleToCamera = true;
    std::string Texture;

    // At run time.
    const SceneModel* LoadedModel = nullptr;
    std::int32_t TextureIndex = -1;
    bool IsMissed = false; ///< Its entity was switched off for want of the model or texture.
};

struct LightComponent {
    DirectX::XMFLOAT3 Color{1, 1, 1};
    float Intensity = 10;
    float Range = 10;
    float Radius = 0;
    DirectX::XMFLOAT3 Direction{0, -1, 0};
    float OuterConeDegrees = 0; ///< 0 is a point light.
    float InnerConeDegrees = 0;
    bool CastsShadows = true;
};

struct EffectComponent {
    std::string Effect;
    float ActiveRange = 45; ///< Metres from the camera.
    std::uint32_t Seed = 1;

    // At run time.
    std::shared_ptr<SceneEffectInstance> Instance;
    bool Active = false;
    std::shared_ptr<SceneSound> Sound;
    float SoundRetry = 0; ///< Seconds until a loop that lost its voice asks for another; 0 before its first.
    std::int32_t CycleCount = 0;
    std::vector<std::int32_t> SpawnCounts; ///< By emitter.
};

struct ColliderComponent {
    enum class Form : std::uint8_t { Box, Sphere, Capsule, Mesh } Shape = Form::Box;
    DirectX::XMFLOAT3 Size{1, 1, 1}; ///< Full size in metres, whatever the entity's scale.
    DirectX::XMFLOAT3 Offset;
    bool Oriented = false;  ///< Turns with the entity; else it stays in line with the world's axes.
    std::uint8_t Layer = 0; ///< CollisionLayer.
};

struct RoomComponent {
    std::string Description;
    DirectX::XMFLOAT3 Size{1, 1, 1};
    float TourHour = -1;
};

struct CameraComponent {
    float FocusDistance = 10;
    float FovDegrees = 0;
};

struct PhysicsBodyComponent {
    enum class Form : std::uint8_t { Box, Sphere } Shape = Form::Box;
    float Mass = 0;
};

struct TriggerComponent {
    enum class Form : std::uint8_t { Box, Sphere, Capsule } Shape = Form::Box;
    DirectX::XMFLOAT3 Size{1, 1, 1};
    float Radius = 0.5f;
    float Height = 2;
    DirectX::XMFLOAT3 Offset;
    std::string Tag;
    std::vector<std::string> Filter; ///< Names that it reacts to; empty for all.
    bool OneShot = false;
    float Cooldown = 0;
    float StayInterval = 0;
    bool Log = true;
    JsonValue Actions = JsonValue::MakeArray();

    // At run time.
    std::vector<std::uint64_t> Inside; ///< Who is in it.
    double LastEnter = -1e30;
    double LastStay = -1e30;
    std::uint64_t FireCount = 0;
};

struct TerrainComponent {
    std::string Heightmap;
    std::string Generator = "range";
    std::uint32_t Seed = 1;
    std::uint32_t Samples = 2049;
    float CellSize = 1;
    float HeightScale = 256;
    float HeightOffset = 0;
    std::string SplatMap;
    std::uint32_t TileCells = 128;
    std::uint32_t LodCount = 4;
    float LodDistanceScale = 1;
};

struct AnimationComponent {
    struct Key {
        float Time = 0;
        DirectX::XMFLOAT3 Position;
        DirectX::XMFLOAT3 Rotation; ///< Degrees.
    };

    std::vector<Key> Keys;
    enum class Mode : std::uint8_t { Loop, PingPong, Once } Playback = Mode::Loop;
    bool Smooth = true;
    float Speed = 1;
    bool Playing = true;

    // At run time.
    std::int32_t CurrentKey = 0;
    bool Started = false;
    DirectX::XMFLOAT3 BasePosition; ///< The entity's own transform, under the animation.
    DirectX::XMFLOAT3 BaseRotation;
    DirectX::XMFLOAT3 BaseScale{1, 1, 1};
};

struct DestructibleComponent {
    std::uint32_t Stories = 2;
    DirectX::XMFLOAT3 Size{10, 3.2f, 8};
    std::uint32_t Seed = 1;
    float Health = 0;
    float DamagedAt = 0.6f;
    float CrushMassTonnes = 40;
    std::uint32_t CrushStories = 3;
    DirectX::XMFLOAT4 Color{0.62f, 0.55f, 0.47f, 1};
};

struct BehaviourComponent {
    std::string Class;
    JsonValue Params = JsonValue::MakeObject();

    // At run time.
    std::int32_t Binding = -1;
};

struct SoundSourceComponent {
    std::string Sound;
    bool Loop = true;
    float Interval = 0;
    float Volume = 1;
    float Pitch = 1;
    float MinDistance = 0;
    float MaxDistance = 0;
    bool Occlusion = true;

    // At run time.
    std::shared_ptr<SceneSound> Voice;
    float NextPlay = 0;
};

struct PrefabComponent {
    std::string Prefab;
    std::string PrefabId;
    JsonValue Overrides = JsonValue::MakeObject();
};

struct ReflectionProbeComponent {
    enum class Form : std::uint8_t { Box, Sphere } Shape = Form::Box;
    DirectX::XMFLOAT3 Size{10, 4, 10};
    float Radius = 5;
    float BlendDistance = 1;
    std::int32_t Priority = 0;
    float Intensity = 1;
};

} // namespace Engine
