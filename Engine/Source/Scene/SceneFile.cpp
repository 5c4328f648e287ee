/*
 * Builds a scene from JSON. LoadSceneFile reads and parses the text, ReadSceneJson checks the
 * version and walks the top entities, and ReadSceneEntity creates one entity with its components
 * and then calls itself for the children. Below that, overloads of Read fill one component or one
 * value each, chosen by the type of the target. They write over defaults, so a missing or
 * unsuitable value leaves the default in place.
 */
#include "Scene/SceneFile.h"

#include "Core/Files.h"
#include "Core/Log.h"

#include <algorithm>

namespace Engine {
namespace {

constexpr int kNewestVersion = 1;

// The current value goes in as the fallback, which is how a default survives a value of the wrong
// type.
void Read(const JsonValue& value, bool& target) {
    target = value.AsBool(target);
}
void Read(const JsonValue& value, float& target) {
    target = value.AsFloat(target);
}
void Read(const JsonValue& value, std::string& target) {
    if (value.IsString()) target = value.AsString();
}
void Read(const JsonValue& value, std::uint32_t& target) {
    // Negative numbers leave the target alone, and so does NaN, for which the comparison is false.
    // Numbers that are too large end at the limit.
    if (value.IsNumber() && value.AsNumber() >= 0) target = SaturateToUint(value.AsNumber(), target);
}

/// An array of exactly that many elements; those that are numbers count.
void ReadVector(const JsonValue& value, float* target, std::size_t size) {
    const JsonValue::Array& elements = value.AsArray();
    // The count must fit exactly: [1, 2] changes nothing in a vector of three. With [1, "a", 3]
    // the first and third element are taken and the second keeps its default.
    if (elements.size() != size) return;
    for (std::size_t i = 0; i < size; ++i) Read(elements[i], target[i]);
}
void Read(const JsonValue& value, DirectX::XMFLOAT3& target) {
    // Relies on x, y and z lying one after another in memory, as they do in the DirectXMath types.
    ReadVector(value, &target.x, 3);
}
void Read(const JsonValue& value, DirectX::XMFLOAT4& target) {
    ReadVector(value, &target.x, 4);
}

/// Fills the members of a component from a JSON object: a key that is missing or of another type leaves the default.
class Reader {
public:
    // Only a reference is kept, so the JSON object has to outlive the reader.
    explicit Reader(const JsonValue& object) : m_Object(object) {}

    // The type of the target selects one of the overloads above, so a member of another type needs
    // an overload of its own. Returning the reader lets calls be chained.
    template <typename T>
    const Reader& operator()(const char* key, T& target) const {
        if (const JsonValue* value = m_Object.Find(key)) Read(*value, target);
        return *this;
    }
    /// The target becomes the position of the text among the names.
    template <typename Enumeration>
    const Reader& operator()(const char* key, Enumeration& target,
                             std::initializer_list<std::string_view> names) const {
        // The names must stand in the order of the enumerators, which have to count up from 0:
        // "sphere" in {"plane", "cube", "sphere"} becomes 2. An unknown name keeps the default
        // without a warning.
        const JsonValue* value = m_Object.Find(key);
        if (!value || !value->IsString()) return *this;
        const auto found = std::find(names.begin(), names.end(), value->AsString());
        if (found != names.end()) target = static_cast<Enumeration>(found - names.begin());
        return *this;
    }
    // Copies the whole subtree, so the component can keep it after the document is gone. Anything
    // but an object is ignored.
    const Reader& Object(const char* key, JsonValue& target) const {
        if (const JsonValue* value = m_Object.Find(key); value && value->IsObject()) target = *value;
        return *this;
    }
    const Reader& Array(const char* key, JsonValue& target) const {
        if (const JsonValue* value = m_Object.Find(key); value && value->IsArray()) target = *value;
        return *this;
    }
    const JsonValue* Find(const char* key) const { return m_Object.Find(key); }

private:
    const JsonValue& m_Object;
};

void Read(const Reader& read, MeshComponent& mesh) {
    // The position of the shape name matters beyond this enumeration: SceneModels::GatherDraws
    // uses the shape as the mesh number of the draw.
    read("mesh", mesh.Shape, {"plane", "cube", "sphere"})("model", mesh.Model)("modelId", mesh.ModelId);
    read("color", mesh.Color)("reflectivity", mesh.Reflectivity)("emission", mesh.Emission)("ior", mesh.Ior);
    read("roughness", mesh.Roughness)("alphaCutoff", mesh.AlphaCutoff)("gridPattern", mesh.GridPattern);
    read("doubleSided", mesh.DoubleSided)("castsShadows", mesh.CastsShadows);
    read("visibleToCamera", mesh.VisibleToCamera)("texture", mesh.Texture);
}

void Read(const Reader& read, LightComponent& light) {
    read("color", light.Color)("intensity", light.Intensity)("range", light.Range)("radius", light.Radius);
    read("direction", light.Direction)("outerConeDegrees", light.OuterConeDegrees);
    read("innerConeDegrees", light.InnerConeDegrees)("castsShadows", light.CastsShadows);
}

void Read(const Reader& read, EffectComponent& effect) {
    read("effect", effect.Effect)("activeRange", effect.ActiveRange);
    // Doesn't use the unsigned overload, which would ignore negative seeds. Here they wrap to 32
    // bits, so -1 becomes 4294967295 and still gives a seed of its own.
    if (const JsonValue* seed = read.Find("seed"); seed && seed->IsNumber())
        effect.Seed = static_cast<std::uint32_t>(SaturateToInt64(seed->AsNumber(), effect.Seed));
}

void Read(const Reader& read, ColliderComponent& collider) {
    read("shape", collider.Shape, {"box", "sphere", "capsule", "mesh"});
    read("size", collider.Size)("offset", collider.Offset)("oriented", collider.Oriented);
    // The position in this list becomes the layer value, "props" being 3 for example, so a new
    // name has to follow the order of the enumeration.
    read("layer", collider.Layer,
         {"world", "player", "characters", "props", "triggers", "camera", "projectiles", "hitboxes"});
}

void Read(const Reader& read, RoomComponent& room) {
    read("description", room.Description)("size", room.Size)("tourHour", room.TourHour);
}

void Read(const Reader& read, CameraComponent& camera) {
    read("focusDistance", camera.FocusDistance)("fovDegrees", camera.FovDegrees);
}

// An empty object is enough to add the component, and its mere presence counts elsewhere:
// SceneColliders marks the collider as loose, and SceneModels no longer marks the draws as static.
void Read(const Reader& read, PhysicsBodyComponent& body) {
    read("shape", body.Shape, {"box", "sphere"})("mass", body.Mass);
}

void Read(const Reader& read, TriggerComponent& trigger) {
    read("shape", trigger.Shape, {"box", "sphere", "capsule"})("size", trigger.Size)("radius", trigger.Radius);
    read("height", trigger.Height)("offset", trigger.Offset)("tag", trigger.Tag)("oneShot", trigger.OneShot);
    read("cooldown", trigger.Cooldown)("stayInterval", trigger.StayInterval)("log", trigger.Log);
    read.Array("actions", trigger.Actions);
    const JsonValue* filter = read.Find("filter");
    if (!filter) return;
    // The filter may be one name or a list of names. "player" gives a single entry, while
    // ["player", 3, "guard"] adds two, since entries that aren't strings are skipped.
    if (filter->IsString()) trigger.Filter = {filter->AsString()};
    for (const JsonValue& name : filter->AsArray())
        if (name.IsString()) trigger.Filter.push_back(name.AsString());
}

void Read(const Reader& read, TerrainComponent& terrain) {
    read("heightmap", terrain.Heightmap)("generator", terrain.Generator)("seed", terrain.Seed);
    read("samples", terrain.Samples)("cellSize", terrain.CellSize)("heightScale", terrain.HeightScale);
    read("heightOffset", terrain.HeightOffset)("splatMap", terrain.SplatMap)("tileCells", terrain.TileCells);
    read("lodCount", terrain.LodCount)("lodDistanceScale", terrain.LodDistanceScale);
}

void Read(const Reader& read, AnimationComponent& animation) {
    if (const JsonValue* keys = read.Find("keys")) {
        for (const JsonValue& key : keys->AsArray()) {
            // The key is added before its members are read, so an element that lacks some of them
            // still counts and has defaults there. Keys keep the order of the file; nothing sorts
            // them by time.
            AnimationComponent::Key& target = animation.Keys.emplace_back();
            Reader{key}("time", target.Time)("position", target.Position)("rotation", target.Rotation);
        }
    }
    read("playback", animation.Playback, {"loop", "pingpong", "once"})("smooth", animation.Smooth);
    read("speed", animation.Speed)("playing", animation.Playing);
}

void Read(const Reader& read, DestructibleComponent& building) {
    read("stories", building.Stories)("size", building.Size)("seed", building.Seed)("health", building.Health);
    read("damagedAt", building.DamagedAt)("crushMassTonnes", building.CrushMassTonnes);
    read("crushStories", building.CrushStories)("color", building.Color);
}

// The parameters stay as JSON here. Mistakes inside them don't show while the scene is read.
void Read(const Reader& read, BehaviourComponent& behaviour) {
    read("class", behaviour.Class).Object("params", behaviour.Params);
}

void Read(const Reader& read, SoundSourceComponent& source) {
    read("sound", source.Sound)("loop", source.Loop)("interval", source.Interval)("volume", source.Volume);
    read("pitch", source.Pitch)("minDistance", source.MinDistance)("maxDistance", source.MaxDistance);
    read("occlusion", source.Occlusion);
}

// Stores the reference and the overrides only. No entities are created from the prefab at this
// point.
void Read(const Reader& read, PrefabComponent& prefab) {
    read("prefab", prefab.Prefab)("prefabId", prefab.PrefabId).Object("overrides", prefab.Overrides);
}

void Read(const Reader& read, ReflectionProbeComponent& probe) {
    read("shape", probe.Shape, {"box", "sphere"})("size", probe.Size)("radius", probe.Radius);
    read("blendDistance", probe.BlendDistance)("intensity", probe.Intensity);
    // Goes through an unsigned value, so a negative priority in the file is ignored and gives 0. A
    // missing key gives 0 as well, whatever default the component has. The last step limits
    // numbers too large for the signed member.
    std::uint32_t priority = 0;
    read("priority", priority);
    probe.Priority = SaturateToInt(priority);
}

template <typename Component>
void ReadComponent(const JsonValue& components, const char* key, Scene& scene, Entity entity) {
    const JsonValue* object = components.Find(key);
    // The component is added with its defaults first and then filled in place. So "light": {}
    // gives a default light, while "light": true gives none.
    if (object && object->IsObject()) Read(Reader(*object), scene.AddComponent(entity, Component{}));
}

// Keys that aren't listed here are passed over silently. A new component type needs a line here
// and a Read overload above ReadComponent.
void ReadSceneComponents(const JsonValue& components, Scene& scene, Entity entity) {
    ReadComponent<MeshComponent>(components, "mesh", scene, entity);
    ReadComponent<LightComponent>(components, "light", scene, entity);
    ReadComponent<EffectComponent>(components, "effect", scene, entity);
    ReadComponent<ColliderComponent>(components, "collider", scene, entity);
    ReadComponent<RoomComponent>(components, "room", scene, entity);
    ReadComponent<CameraComponent>(components, "camera", scene, entity);
    ReadComponent<PhysicsBodyComponent>(components, "physicsBody", scene, entity);
    ReadComponent<TriggerComponent>(components, "trigger", scene, entity);
    ReadComponent<TerrainComponent>(components, "terrain", scene, entity);
    ReadComponent<AnimationComponent>(components, "animation", scene, entity);
    ReadComponent<DestructibleComponent>(components, "destructible", scene, entity);
    ReadComponent<BehaviourComponent>(components, "behaviour", scene, entity);
    ReadComponent<SoundSourceComponent>(components, "soundSource", scene, entity);
    ReadComponent<PrefabComponent>(components, "prefab", scene, entity);
    ReadComponent<ReflectionProbeComponent>(components, "reflectionProbe", scene, entity);
}

/// The id that the file gives, or 0 for the next free one.
std::uint64_t ReadId(const JsonValue& object, const Scene& scene, const std::string& name) {
    const JsonValue* value = object.Find("id");
    // Written as a negation so that NaN is turned down together with zero and negative numbers.
    if (!value || !(value->AsNumber() >= 1)) return 0;
    const auto id = static_cast<std::uint64_t>(SaturateToInt64(value->AsNumber()));
    // The first entity read keeps a disputed id. Parents are created before their children, so a
    // parent wins over its own descendants.
    if (!scene.IsIdTaken(id)) return id;
    Log(LogLevel::Warn, LogCategory::Assets, "Scene: entity id {} is used twice; '{}' gets a new one", id, name);
    return 0;
}

// Always returns false, so a caller can store the reason and leave in one statement. The error
// pointer may be null.
bool Fail(std::string* error, std::string_view text) {
    if (error) *error = text;
    return false;
}

} // namespace

Entity ReadSceneEntity(const JsonValue& object, Scene& scene, Entity parent) {
    std::string name;
    const Reader read(object);
    read("name", name);
    // The entity has to exist before its components and children can be attached. The name is read
    // first because ReadId puts it in its warning.
    const Entity entity = scene.CreateEntity(name, parent, ReadId(object, scene, name));

    bool enabled = true, persistent = false;
    read("enabled", enabled)("persistent", persistent);
    if (!enabled) scene.SetEnabled(entity, false);
    scene.SetPersistent(entity, persistent);
    // Members missing from the transform object take the defaults of Transform. Without the
    // object, the entity keeps what CreateEntity gave it.
    if (const JsonValue* value = object.Find("transform")) {
        Transform transform;
        Reader{*value}("position", transform.Position)("rotation", transform.Rotation)("scale", transform.Scale);
        scene.SetTransform(entity, transform);
    }
    if (const JsonValue* components = object.Find("components")) ReadSceneComponents(*components, scene, entity);

    // Each child gets this entity as its parent, so the recursion goes as deep as the file nests.
    // Elements that aren't objects are skipped.
    if (const JsonValue* children = object.Find("children"))
        for (const JsonValue& child : children->AsArray())
            if (child.IsObject()) ReadSceneEntity(child, scene, entity);
    return entity;
}

bool ReadSceneJson(const JsonValue& document, Scene& scene, std::string* error) {
    // Clearing comes before the checks, so a document that is turned down leaves an empty scene,
    // not the old one.
    scene.Clear();
    const JsonValue* version = document.Find("schemaVersion");
    const JsonValue* entities = document.Find("entities");
    if (!version || !version->IsNumber() || !entities || !entities->IsArray())
        return Fail(error, "not a scene file (no schemaVersion or entities)");
    // The version is checked before the first entity is read, so a version that isn't accepted
    // gives no half-read scene.
    if (!CheckJsonVersion(document, "scene file", kNewestVersion, error, "schemaVersion").Ok) return false;

    for (const JsonValue& entity : entities->AsArray())
        if (entity.IsObject()) ReadSceneEntity(entity, scene);
    // Brings the cached world matrices up to date once for the whole tree. ReadSceneEntity doesn't
    // do this, so whoever calls it directly has to do it afterwards.
    scene.UpdateTransforms();
    return true;
}

bool LoadSceneFile(const std::filesystem::path& path, Scene& scene, std::string* error) {
    const std::optional<std::string> text = ReadFile(path);
    if (!text) {
        Log(LogLevel::Error, LogCategory::Assets, "Could not open scene file {}", ToUtf8(path));
        return Fail(error, "file not found");
    }
    // A local string, because the log needs the reason even when the caller passed no error
    // pointer.
    std::string reason;
    const std::optional<JsonValue> document = JsonValue::Parse(*text, &reason);
    // Text that can't be parsed doesn't reach ReadSceneJson, so in that case the scene still holds
    // what it had.
    if (!document || !ReadSceneJson(*document, scene, &reason)) {
        Log(LogLevel::Error, LogCategory::Assets, "Invalid scene file {}: {}", ToUtf8(path), reason);
        return Fail(error, reason);
    }
    Log(LogLevel::Info, LogCategory::Assets, "Loaded scene {} ({} entities)", ToUtf8(path), scene.EntityCount());
    return true;
}

} // namespace Engine
