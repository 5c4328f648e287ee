/*
 * Turns a scene file into ground to walk on, solids to hit and loose things to push, and keeps
 * scene, collision world and physics in agreement. Loading gathers obstacles and patches first,
 * then solids, bodies and the spawn. In each frame the player's mech acts on the physics, awake
 * bodies are written back into the scene, and effects run last. Props, m_PropPlaces and the
 * physics bodies share one index, and m_Debris refers to Obstacles by index, so none of these
 * lists may be reordered alone.
 */
#include "World/GameWorld.h"

#include "Audio/Audio.h"
#include "Core/Files.h"
#include "Core/Paths.h"
#include "Gameplay/EffectLibrary.h"
#include "Mech/GameLog.h"
#include "Mech/MechState.h"
#include "Scene/SceneFile.h"
#include "Scene/SceneLights.h"
#include "Scene/SceneProbes.h"
#include "View/SceneView.h"
#include "World/GroundSurfaces.h"

#include <algorithm>
#include <cmath>

namespace {

// Below the 0.4 m that AddObstacles and StepOnProps ask for: a flattened car is no longer gathered
// as debris, nor stepped on by a mech that stands level with its foot.
constexpr float kCrushedHeight = 0.35f; // metres
constexpr float kRubbleBorder = 1.5f;   // metres around what was crushed

Engine::Transform PlaceOf(const Engine::Scene& scene, Engine::Entity entity) {
    return Engine::TransformFromMatrix(scene.GetWorldMatrix(entity));
}

/// A particle effect as scenes play it.
class SceneParticles : public Engine::SceneEffectInstance {
public:
    SceneParticles(std::shared_ptr<const Engine::ParticleEffect> effect, std::uint32_t seed)
        : m_Effect(std::move(effect)), m_Instance(seed) {}

    void Reset() override { m_Instance.Reset(); }
    void Update(const DirectX::XMFLOAT3& position, float seconds, const Engine::CollisionWorld* world,
                std::uint32_t collisionMask) override {
        m_Instance.World = world;
        m_Instance.CollisionMask = collisionMask;
        m_Instance.Update(*m_Effect, position, seconds);
    }
    std::size_t ParticleCount() const override { return m_Instance.ParticleCount(); }
    std::int32_t CycleCount() const override { return m_Instance.Cycles; }
    std::int32_t SpawnCount(std::size_t emitter) const override {
        // An emitter without a state counts as zero bursts.
        return emitter < m_Instance.EmitterStates.size() ? m_Instance.EmitterStates[emitter].BurstsTotal : 0;
    }
    void AppendDraws(Engine::SceneView& view) const { m_Instance.AppendDraws(*m_Effect, view.Particles, view.Lights); }

private:
    // Shared with the factory in LoadSceneEffect and its other instances; the last holder frees
    // it.
    std::shared_ptr<const Engine::ParticleEffect> m_Effect;
    Engine::ParticleEffectInstance m_Instance;
};

std::optional<Engine::SceneEffect> LoadSceneEffect(const std::string& name) {
    std::optional<Engine::ParticleEffect> loaded = Engine::LoadEffect(name);
    if (!loaded) return std::nullopt;
    const auto effect = std::make_shared<const Engine::ParticleEffect>(std::move(*loaded));
    Engine::SceneEffect result;
    result.Sound = effect->Sound;
    // One entry for each emitter, in the effect's order, so that an index means the same emitter
    // in both lists.
    for (const Engine::ParticleEmitter& emitter : effect->Emitters) result.EmitterSounds.push_back(emitter.BurstSound);
    result.MakeInstance = [effect](std::uint32_t seed) { return std::make_shared<SceneParticles>(effect, seed); };
    return result;
}

/// A loop of the bank as scenes hold it. It ends with its scene.
class PlayingLoop : public Engine::SceneSound {
public:
    explicit PlayingLoop(Engine::SoundHandle handle) : m_Handle(std::move(handle)) {}
    // Letting go of the last pointer is enough to end the loop, with a fade of 0.2 seconds.
    ~PlayingLoop() override { m_Handle.Stop(0.2f); }

    bool IsPlaying() const override { return m_Handle.IsPlaying(); }
    void Stop(float fadeSeconds) override { m_Handle.Stop(fadeSeconds); }
    void SetPosition(const DirectX::XMFLOAT3& position) override { m_Handle.SetPosition(position); }

private:
    Engine::SoundHandle m_Handle;
};

std::shared_ptr<Engine::SceneSound> PlaySceneSound(const std::string& name, const DirectX::XMFLOAT3& position,
                                                   Engine::SceneEffects::SoundStart start) {
    using enum Engine::SceneEffects::SoundStart;
    const bool loop = start != Once;
    Engine::SoundParams params;
    params.Loop = loop;
    params.NeedsFreeVoice = start == LoopAgain;
    Engine::SoundHandle sound = Engine::PlaySound3D(name, position, params);
    // Only loops come back as something to stop or move. Null is the normal answer for Once, not a
    // failure.
    return loop ? std::make_shared<PlayingLoop>(std::move(sound)) : nullptr;
}

std::optional<bool> IsLoopingSound(const std::string& name) {
    const Engine::SoundSystem* system = Engine::Audio::Get().System.get();
    const Engine::SoundDef* sound = system ? system->Bank.Find(name) : nullptr;
    // Three answers: loops, doesn't loop, or nothing at all when there is no sound system or the
    // bank lacks the name.
    return sound ? std::optional(sound->Loop) : std::nullopt;
}

/// The surface that an entity's name asks for: "Ground: mud (deep)" gives "mud".
std::string_view PatchSurface(std::string_view name) {
    // The colon and the space keep the entity "Ground", which Build measures for the map's size,
    // from counting as a patch.
    constexpr std::string_view kPrefix = "Ground: ";
    if (name == "Debris field") return "rubble";
    if (!name.starts_with(kPrefix)) return {};
    name.remove_prefix(kPrefix.size());
    // Without a bracket find gives npos and substr takes the whole rest, so "Ground: mud" gives
    // "mud" as well. The view points into the name it was given and is valid only as long as that.
    return name.substr(0, name.find(" ("));
}

} // namespace

std::filesystem::path FindMapPath(std::string_view name) {
    // Maps comes first and wins where both folders have the name. An empty path means that neither
    // has it, which LoadMap reports as not found.
    for (const char* folder : {"Maps", "Scenes"}) {
        const std::string file = fmt::format("{}/{}.scene.json", folder, name);
        if (std::filesystem::path path = Engine::FindAssetPath(Engine::FromUtf8(file)); !path.empty()) return path;
    }
    return {};
}

int MapGroundSurface(const std::filesystem::path& sceneFile) {
    const std::optional<std::string> text = Engine::ReadFile(sceneFile);
    // Each step hands its failure on to the next: an unreadable file, broken JSON or a missing key
    // all end at surface 0.
    const std::optional<Engine::JsonValue> root = text ? Engine::JsonValue::Parse(*text) : std::nullopt;
    const Engine::JsonValue* ground = root ? root->Find("ground") : nullptr;
    const Engine::JsonValue* surface = ground ? ground->Find("surface") : nullptr;
    return surface ? FindSurface(surface->AsString(), 0) : 0;
}

std::vector<DummyPlacement> FindTargetDummies(const Engine::Scene& scene) {
    std::vector<DummyPlacement> dummies;
    scene.Walk(scene.FirstRoot(), [&](Engine::Entity entity) {
        const Engine::Scene::EntityRecord& record = scene.Get(entity);
        if (!record.Name.starts_with("Target dummy") || !record.VisibleInHierarchy) return;
        const Engine::Transform place = PlaceOf(scene, entity);
        DummyPlacement& dummy = dummies.emplace_back();
        dummy.Name = record.Name;
        dummy.Position = place.Position;
        dummy.Heading = place.Rotation.y;
        if (record.Name.find("(rotating)") != std::string::npos) dummy.Motion = DummyMotion::Rotating;
        // Tested after "(rotating)", so a name with both words moves. The entity's depth is the
        // length of the patrol: a scale of 20 along z gives 20.
        if (record.Name.find("(moving)") != std::string::npos) {
            dummy.Motion = DummyMotion::Moving;
            dummy.PatrolLength = place.Scale.z;
        }
    });
    return dummies;
}

GameWorld::GameWorld() {
    Effects.LoadEffect = LoadSceneEffect;
    Effects.PlaySound = PlaySceneSound;
    Effects.IsLoopingSound = IsLoopingSound;
    // Effects and Physics hold pointers to this object's own Collision, which ties them to its
    // address.
    Effects.World = &Collision;
    Physics.Surroundings = &Collision;
}

// ---- Loading ----

bool GameWorld::LoadMap(const std::filesystem::path& path) {
    // Stays as it is for an empty path, because LoadSceneFile isn't called then.
    std::string error = "not found";
    const bool loaded = !path.empty() && Engine::LoadSceneFile(path, Scene, &error);
    if (!loaded) {
        ErrorGame("Could not load the map {}: {}", Engine::ToUtf8(path), error);
        // A failed load may leave parts of a scene behind. Build runs all the same and makes an
        // empty map with default ground, so callers still have a consistent world when this
        // returns false.
        Scene.Clear();
    }
    Path = loaded ? path : std::filesystem::path();
    Ground = loaded ? MapGroundSurface(path) : 0;
    Build(loaded ? Engine::ToUtf8(path.filename()) : "an empty map");
    return loaded;
}

void GameWorld::Build(std::string_view mapName) {
    Patches.clear();
    CrushEvents.clear();
    // A negative age marks a free slot, so dust of the old map is neither updated nor drawn.
    for (DustSlot& slot : m_Dust) slot.Age = -1;

    Models.Load(Scene);
    // Everything below reads world matrices, which are current only after this.
    Scene.UpdateTransforms();

    HalfExtent = 500;
    if (const Engine::Entity ground = Scene.FindByName("Ground"); Scene.IsValid(ground)) {
        const DirectX::XMFLOAT3 scale = PlaceOf(Scene, ground).Scale;
        // Half the shorter side, and at least 10: ground of 800 x 600 m gives 300, ground of 15 x
        // 15 m gives 10. Without a "Ground" entity the 500 above stays.
        HalfExtent = std::max(10.0f, 0.5f * std::min(scale.x, scale.z));
    }
    AddObstacles();
    AddPatches();

    Collision.Clear();
    // Emptied together with Collision, so that the Sync in RebuildSolids starts from nothing on
    // both sides.
    m_Colliders = {};
    RebuildSolids();
    // An empty list tells AddProps to clear the physics too. It comes after RebuildSolids, which
    // still wakes the former bodies by their index.
    Props.clear();
    AddProps();
    FindSpawn(mapName);
    Dummies = FindTargetDummies(Scene);

    LogGame("Loaded {}: {} entities, {} colliders ({} in the collision world), {} props, {} target dummies, {:.0f} x "
            "{:.0f} m",
            mapName, Scene.EntityCount(), Obstacles.size(), Collision.ColliderCount(), Props.size(), Dummies.size(),
            2 * HalfExtent, 2 * HalfExtent);
}

void GameWorld::ReplaceModel(const std::filesystem::path& file, Engine::SceneModel model) {
    Models.Replace(file, std::move(model));
    Models.Load(Scene);
    // Props isn't cleared here, unlike in Build: things that have a body keep it and lie where
    // they are, and AddProps only adds those that had none. Obstacles and solids are made anew.
    AddObstacles();
    RebuildSolids();
    AddProps();
}

void GameWorld::AddObstacles() {
    Obstacles.clear();
    m_Debris.clear();
    const auto& colliders = Scene.All<Engine::ColliderComponent>();
    for (std::size_t i = 0; i < colliders.Size(); ++i) {
        const Engine::Entity owner = colliders.Owner(i);
        // Loose things move, so a fixed box would soon be in the wrong place; they are left to the
        // physics.
        const bool isProp = Scene.Find<Engine::PhysicsBodyComponent>(owner) != nullptr;
        if (colliders[i].Shape != Engine::ColliderComponent::Form::Box || isProp) continue;
        if (colliders[i].Layer == Engine::kLayerTriggers || !Scene.Get(owner).VisibleInHierarchy) continue;
        Engine::ColliderDesc desc;
        if (!m_Colliders.MakeCollider(colliders[i], Scene.GetWorldMatrix(owner), nullptr, desc)) continue;
        const Aabb box = desc.Shape.WorldBounds(desc.GetPose());
        // What a foot can come down on: it begins near the ground, is higher than a kerb and no
        // higher than 3.5 m. A car from 0 to 1.5 m counts; a wall of 4 m or a slab of 0.3 m
        // doesn't.
        if (box.Min.y < 0.5f && box.Max.y - box.Min.y > 0.4f && box.Max.y <= 3.5f)
            m_Debris.push_back({Obstacles.size(), owner, Scene.Get(owner).Name.starts_with("Car")});
        // Must directly follow the debris entry, which took the list's size as the index of this
        // box. An index also survives the growth of the vector, where a pointer wouldn't.
        Obstacles.push_back(box);
    }
}

void GameWorld::AddPatches() {
    Scene.Walk(Scene.FirstRoot(), [&](Engine::Entity entity) {
        const std::string& name = Scene.Get(entity).Name;
        const std::string_view surface = PatchSurface(name);
        if (surface.empty()) return;
        // The fallback of -1 tells an unknown name apart from surface 0, so that it can be
        // reported and skipped.
        const int index = FindSurface(surface, -1);
        if (index < 0)
            return WarnGame("\"{}\": no ground surface called \"{}\" (Assets/World/Surfaces.json)", name, surface);
        const Engine::Transform place = PlaceOf(Scene, entity);
        float halfX = place.Scale.x / 2, halfZ = place.Scale.z / 2;
        // Patches are rectangles along the axes, so a quarter turn only swaps the sides. At 90 or
        // 270 degrees, give or take one, a patch of 20 x 6 m covers 6 m along x and 20 m along z.
        if (std::abs(std::remainder(place.Rotation.y - 90, 180.0f)) <= 1) std::swap(halfX, halfZ);
        Patches.push_back({place.Position.x - halfX, place.Position.z - halfZ, place.Position.x + halfX,
                           place.Position.z + halfZ, place.Position.y + place.Scale.y / 2, index});
    });
}

/// Gives a body to everything loose that has none yet.
void GameWorld::AddProps() {
    // No props means a fresh start, and bodies from before must go, or the new ones would get
    // indices that don't match Props.
    if (Props.empty()) {
        m_PropPlaces.clear();
        Physics.Clear();
    }
    const auto& bodies = Scene.All<Engine::PhysicsBodyComponent>();
    for (std::size_t i = 0; i < bodies.Size(); ++i) {
        const Engine::Entity owner = bodies.Owner(i);
        // Whatever has a body already is passed over, which lets ReplaceModel call this again
        // without doubling anything.
        if (!Scene.Get(owner).VisibleInHierarchy || std::ranges::count(Props, owner) > 0) continue;
        const Engine::Transform place = PlaceOf(Scene, owner);
        const bool isSphere = bodies[i].Shape == Engine::PhysicsBodyComponent::Form::Sphere;
        const DirectX::XMFLOAT4X4& world = Scene.GetWorldMatrix(owner);
        // Starts as no rotation, which remains if XMMatrixDecompose can't take the matrix apart,
        // as with a sheared one.
        DirectX::XMVECTOR scale, turned = DirectX::XMVectorSet(0, 0, 0, 1), position;
        DirectX::XMMatrixDecompose(&scale, &turned, &position, DirectX::XMLoadFloat4x4(&world));
        DirectX::XMFLOAT4 rotation;
        DirectX::XMStoreFloat4(&rotation, turned);
        // Scale is the full size, so a sphere's radius is half of it: 2 along x gives a radius of
        // 1.
        const std::uint32_t body = isSphere ? Physics.AddSphere(place.Position, place.Scale.x / 2, {}, bodies[i].Mass)
                                            : Physics.AddBox(place.Position, place.Scale, rotation, {}, bodies[i].Mass);
        // Leaves before either list grows; otherwise every later prop would be moved by its
        // neighbour's body.
        if (body == Engine::PhysicsWorld::kNoBody) continue;
        Props.push_back(owner);
        // The place at the time the body is made, to which StandUpProps returns it.
        m_PropPlaces.push_back(Scene.GetWorldMatrix(owner));
    }
}

void GameWorld::StandUpProps() {
    // The scene goes back first, because AddProps reads the new bodies' places from its world
    // matrices. Clearing Props then replaces the old bodies, and their speed and spin go with
    // them.
    for (std::size_t body = 0; body < Props.size(); ++body) Scene.SetWorldTransform(Props[body], m_PropPlaces[body]);
    Scene.UpdateTransforms();
    m_Colliders.Sync(Scene, Collision);
    Props.clear();
    AddProps();
}

void GameWorld::FindSpawn(std::string_view mapName) {
    constexpr const char* kSpawn = "Mech Spawn";
    Spawn = {};
    SpawnHeading = 0;
    const Engine::Entity entity = Scene.FindByName(kSpawn);
    if (!Scene.IsValid(entity))
        return WarnGame("{} has no \"{}\" entity: the mech starts at the origin", mapName, kSpawn);
    const Engine::Transform place = PlaceOf(Scene, entity);
    // Only the place on the ground counts; the entity's height is dropped.
    Spawn = {place.Position.x, 0, place.Position.z};
    SpawnHeading = place.Rotation.y;
}

/// Brings the solid copies of the scene up to date.
void GameWorld::RebuildSolids() {
    // AppendDraws passes this on as StaticVersion, so every change to the fixed parts has to come
    // through here to be noticed.
    ++m_SolidVersion;
    Scene.UpdateTransforms();
    m_Colliders.Sync(Scene, Collision);
    // Whatever lay on something that is gone now falls.
    for (std::uint32_t body = 0; body < Props.size(); ++body) Physics.WakeBody(body);
}

// ---- Frames ----

int GameWorld::SurfaceUnder(const DirectX::XMFLOAT3& position) const {
    const GroundPatch* found = nullptr;
    for (const GroundPatch& patch : Patches)
        if (patch.Contains(position.x, position.z) && (!found || patch.Top >= found->Top)) found = &patch;
    return found ? found->Surface : Ground;
}

void GameWorld::StopSounds() {
    Engine::SceneEffects::StopSounds(Scene);
    if (Engine::SoundSystem* system = Engine::Audio::Get().System.get()) system->ForgetTravelling();
}

void GameWorld::PushProps(const MechState& player) {
    Engine::PhysicsWorld::CharacterCapsule& capsule = Physics.Character;
    const float radius = player.Class.Radius(), height = player.CurrentHeight();
    // Written with "not greater" so that NaN ends here too. Resetting the capsule also makes it
    // inactive, so the next call doesn't work out a speed from a stale place.
    if (!(radius > 0) || !(height > 0)) {
        capsule = {};
        return;
    }
    constexpr float kFastest = 30; // m/s: beyond, the mech was placed, not moved
    // The speed is the way since the last call over the time since then: 0.5 m in 0.05 s is 10
    // m/s. If no time has passed, the former speed stays and nothing is divided by zero.
    if (capsule.Active && capsule.Elapsed > 0) {
        const DirectX::XMFLOAT3 &to = player.Position, &from = capsule.Position;
        const float rate = 1 / capsule.Elapsed;
        capsule.Velocity = {(to.x - from.x) * rate, (to.y - from.y) * rate, (to.z - from.z) * rate};
        const DirectX::XMFLOAT3& v = capsule.Velocity;
        // A respawn that carries the mech 100 m in one step would otherwise fling away whatever it
        // lands beside.
        if (v.x * v.x + v.y * v.y + v.z * v.z > kFastest * kFastest) capsule.Velocity = {};
        capsule.Elapsed = 0;
    }
    // Only after the speed, which needs the former position.
    capsule.Position = player.Position;
    capsule.Radius = radius;
    // A capsule can't be lower than its two round ends.
    capsule.Height = std::max(2 * radius, height);
    capsule.PushLimit = 80;
    capsule.Active = true;
}

void GameWorld::Update(float dt, const MechState& player, const DirectX::XMFLOAT3& camera) {
    // Capsule, crushing and the blasts of footsteps all come before Physics.Step, so that bodies
    // answer to them in this same step.
    PushProps(player);
    StepOnProps(player);
    for (const FootstepEvent& step : player.Footsteps) {
        Physics.ApplyBlast(step.Position, 3, step.Strength * 4);
        RaiseDust(step.Position, step.Strength, step.Surface);
    }

    Physics.Step(dt);
    // Syncing the colliders is put off until all bodies are written back, and left out when
    // nothing awake has a collider.
    bool solidsMoved = false;
    for (std::size_t body = 0; body < Props.size(); ++body)
        if (Physics.Bodies()[body].Awake) {
            Scene.SetWorldTransform(Props[body], Physics.GetInterpolatedPose(static_cast<std::uint32_t>(body)));
            solidsMoved = solidsMoved || Scene.Find<Engine::ColliderComponent>(Props[body]);
        }
    Scene.UpdateTransforms();
    if (solidsMoved) m_Colliders.Sync(Scene, Collision); // shots and sight meet a crate where it lies now

    for (DustSlot& slot : m_Dust) {
        if (slot.Age < 0) continue;
        slot.Age += dt;
        slot.Instance.Update(slot.Effect, slot.Position, dt);
        // The half second gives emitters time to begin; a slot that has no particles yet would
        // otherwise be freed at once.
        if (slot.Age >= 0.5f && slot.Instance.ParticleCount() == 0) slot.Age = -1;
    }
    // Comes last, so that effects meet the props and colliders where they are after this step.
    Effects.Update(Scene, dt, camera);
}

void GameWorld::StepOnProps(const MechState& mech) {
    CrushEvents.clear();
    bool crushed = false;
    const float reach = mech.Class.Radius();
    for (Debris& debris : m_Debris) {
        // A copy on purpose: Crush lowers the original, while the event below reports the roof as
        // the foot met it.
        const Aabb box = Obstacles[debris.Obstacle];
        const float rise = box.Max.y - mech.Position.y;
        // How far the mech's centre is outside the box along x, and 0 within its width. With the
        // same along z this gives the squared distance to the nearest edge.
        const float x = std::max({box.Min.x - mech.Position.x, mech.Position.x - box.Max.x, 0.0f});
        const float z = std::max({box.Min.z - mech.Position.z, mech.Position.z - box.Max.z, 0.0f});
        const float apart = x * x + z * z;
        const bool onTop = debris.Crushable && !debris.Crushed && std::abs(rise) < 0.01f; // it came down on the roof
        // A mech that came down on a car's roof crushes it within its whole radius. One that walks
        // must have the roof between 0.4 m and its step height above its feet, and be closer: half
        // the squared radius means about 0.71 of it, so 1.41 m for a radius of 2.
        const bool under =
            !mech.Airborne && (onTop ? apart < reach * reach
                                     : rise > 0.4f && rise <= mech.Class.StepOverHeight && apart < reach * reach / 2);
        // Brought up to date before anything is skipped, so that an event comes only in the step
        // when the foot arrives and again only after it has left.
        const bool wasUnder = std::exchange(debris.UnderMech, under);
        if (!under || wasUnder) continue;

        const bool crushes = debris.Crushable && !debris.Crushed;
        // Debris that can't be crushed, or already is, raises an event too, with false.
        CrushEvents.push_back({{(box.Min.x + box.Max.x) / 2, box.Max.y, (box.Min.z + box.Max.z) / 2}, crushes});
        if (crushes) Crush(debris);
        crushed = crushed || crushes;
    }
    // Once for all cars of this step. Crush alone leaves world matrices and the collision world as
    // they were.
    if (crushed) RebuildSolids();
}

std::size_t GameWorld::CrushedCount() const {
    return static_cast<std::size_t>(std::ranges::count(m_Debris, true, &Debris::Crushed));
}

/// Flattens a car under a foot and spreads its rubble.
void GameWorld::Crush(Debris& debris) {
    debris.Crushed = true;
    Aabb& box = Obstacles[debris.Obstacle];
    // AddObstacles took only boxes higher than 0.4 m, so this never divides by zero and is below
    // 1. A car of 1.4 m gives 0.25.
    const float ratio = kCrushedHeight / (box.Max.y - box.Min.y);
    box.Max.y = box.Min.y + kCrushedHeight;
    // The box has been lowered already, so the patch's top is the flattened roof.
    Patches.push_back({box.Min.x - kRubbleBorder, box.Min.z - kRubbleBorder, box.Max.x + kRubbleBorder,
                       box.Max.z + kRubbleBorder, box.Max.y, FindSurface("rubble", 0)});

    // Its foot stays on the ground, wherever the model has its origin. The collider doesn't take the entity's scale.
    Engine::Transform place = Scene.Get(debris.Entity).Local;
    place.Scale.y *= ratio;
    // Scaling draws the model towards its origin, so the origin has to sink by the same share. If
    // it was 0.7 m above the foot and the ratio is 0.25, it sinks 0.525 m and ends 0.175 m above.
    // An origin at the foot doesn't move.
    place.Position.y -= (Scene.GetWorldMatrix(debris.Entity)(3, 1) - box.Min.y) * (1 - ratio);
    Scene.SetTransform(debris.Entity, place);
    if (auto* collider = Scene.Find<Engine::ColliderComponent>(debris.Entity)) {
        collider->Size.y = kCrushedHeight;
        collider->Offset.y *= ratio;
    }
    LogGame("Crushed {} at ({:.0f}, {:.0f})", Scene.Get(debris.Entity).Name, (box.Min.x + box.Max.x) / 2,
            (box.Min.z + box.Max.z) / 2);
}

// ---- Dust of footsteps ----

const Engine::ParticleEffect* GameWorld::FindDust(const std::string& name) {
    const auto [entry, isNew] = m_DustEffects.try_emplace(name);
    // A failed load stays in the map as an empty entry, so that a missing file isn't looked for
    // again at each footstep.
    if (isNew) entry->second = Engine::LoadEffect(name);
    return entry->second ? &*entry->second : nullptr;
}

bool GameWorld::RetryMissingEffects() {
    // Forgetting the empty entries makes FindDust try again. It happens ahead of the return, where
    // || could skip it.
    const bool missedDust = std::erase_if(m_DustEffects, [](const auto& entry) { return !entry.second; }) > 0;
    return Effects.RetryMissing() || missedDust;
}

void GameWorld::RaiseDust(const DirectX::XMFLOAT3& point, float strength, int surface) {
    const Engine::ParticleEffect* dust = FindDust(SurfaceAt(surface).Dust);
    if (!dust) dust = FindDust("Footstep Dust");
    if (!dust) return;

    // The slots are used in turn, and the oldest dust gives way even if it is still in the air.
    DustSlot& slot = m_Dust[m_NextDust];
    m_NextDust = (m_NextDust + 1) % m_Dust.size();
    // A copy, because the lines below scale it for this one footstep and the loaded effect has to
    // keep its values.
    slot.Effect = *dust;
    // A strength of 0.79 leaves the effect as it is. Weak steps stop at 0.6 and heavy ones at 1.4:
    // 0.3 would give 0.38 and becomes 0.6.
    const float amount = std::clamp(strength / 0.79f, 0.6f, 1.4f);
    for (Engine::ParticleEmitter& emitter : slot.Effect.Emitters) {
        emitter.Rate *= amount;
        emitter.BurstCount = static_cast<int>(std::lround(static_cast<float>(emitter.BurstCount) * amount));
        // Sizes change by the root, less than the number of particles: at 1.4 they grow to about
        // 1.18.
        emitter.SizeStart *= std::sqrt(amount);
        emitter.SizeEnd *= std::sqrt(amount);
    }
    slot.Instance.Reset();
    slot.Position = point;
    slot.Age = 0;
}

// ---- The picture ----

/// Where surroundings are worth mirroring, light bounces between them too. Maps that name no such place have one around
/// the point where the player starts.
void GameWorld::AppendSurroundings(Engine::SceneView& view) const {
    Engine::SceneProbes::Gather(Scene, view.ReflectionProbes);
    // Volumes are made from probes, so without this one such a map would have neither.
    if (view.ReflectionProbes.empty()) {
        Engine::ReflectionProbe& probe = view.ReflectionProbes.emplace_back();
        probe.Center = {Spawn.x, 10, Spawn.z};
        probe.Extents = {60, 20, 60};
        probe.BlendDistance = 15;
    }
    const std::uint64_t map = hash_value(Path); // Another map's entities have the same numbers.
    for (Engine::ReflectionProbe& probe : view.ReflectionProbes) {
        probe.Id += map;
        // Probes stand about ten metres up. Bounced light matters near the ground; higher up, the sky is all there is.
        constexpr float kDown = 12, kUp = 6, kAcross = 60;
        const DirectX::XMFLOAT3 &center = probe.Center, &reach = probe.Extents;
        // The reach is cut off separately below and above, so the volume's middle shifts. For the
        // probe made above, at 10 m with a reach of 20, low is 12 and high is 6: the middle lies
        // at 7 m and the volume goes from -2 to 16 m.
        const float low = std::min(reach.y, kDown), high = std::min(reach.y, kUp);
        Engine::IrradianceVolume& volume = view.IrradianceVolumes.emplace_back();
        volume.Id = probe.Id;
        volume.Center = {center.x, center.y + (high - low) / 2, center.z};
        volume.HalfExtents = {std::min(reach.x, kAcross), (high + low) / 2, std::min(reach.z, kAcross)};
        const DirectX::XMFLOAT3& half = volume.HalfExtents;
        // Two thirds of the smallest of the three measures, and at most 12: half sizes of 6, 3 and
        // 6 give 4.
        volume.VolumeParam = std::min(12.0f, std::min({half.x, half.z, 2 * half.y}) * 2 / 3);
        volume.Priority = probe.Priority;
    }
}

void GameWorld::AppendDraws(Engine::SceneView& view) const {
    AppendSurroundings(view);
    GreyboxParts& parts = view.Items.Of(this);
    // Taken before gathering, because the list may already hold parts.
    view.StaticFirst = static_cast<std::uint32_t>(parts.size());
    Models.GatherDraws(Scene, parts);
    // Iterators are made only now, since gathering may move the list to new memory.
    const auto first = parts.begin() + view.StaticFirst;
    // Fixed parts go to the front as one unbroken range, with the loose ones behind it. The stable
    // partition keeps their order, so the range stays the same while StaticVersion does. Without
    // props everything counts as fixed.
    const auto last = Props.empty() ? parts.end()
                                    : std::stable_partition(first, parts.end(),
                                                            [](const GreyboxPart& part) { return part.SceneStatic; });
    view.StaticCount = static_cast<std::uint32_t>(last - first);
    view.StaticVersion = m_SolidVersion;
    Engine::SceneLights::Gather(Scene, view.Lights);
    for (const Engine::EffectComponent& effect : Scene.All<Engine::EffectComponent>())
        if (effect.Active && effect.Instance) static_cast<const SceneParticles&>(*effect.Instance).AppendDraws(view);
    for (const DustSlot& slot : m_Dust)
        if (slot.Age >= 0) slot.Instance.AppendDraws(slot.Effect, view.Particles, view.Lights);
}
