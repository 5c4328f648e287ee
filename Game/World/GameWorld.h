#pragma once

#include "Combat/TargetDummies.h"
#include "Gameplay/ParticleEffect.h"
#include "Gameplay/ParticleEffectInstance.h"
#include "Mech/Aabb.h"
#include "Physics/CollisionWorld.h"
#include "Physics/PhysicsWorld.h"
#include "Scene/Scene.h"
#include "Scene/SceneColliders.h"
#include "Scene/SceneEffects.h"
#include "Scene/SceneModels.h"

#include <array>
#include <cstdint>
#include <filesystem>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {
struct SceneView;
}
struct MechState;

/// <name>.scene.json under Assets/Maps, else under Assets/Scenes; empty when there is none.
std::filesystem::path FindMapPath(std::string_view name);
/// The surface that a scene file names for its whole ground; 0 without one.
int MapGroundSurface(const std::filesystem::path& sceneFile);
/// Every enabled entity whose name begins with "Target dummy".
std::vector<DummyPlacement> FindTargetDummies(const Engine::Scene& scene);

/// A piece of ground with a surface of its own.
struct GroundPatch {
    float MinX = 0, MinZ = 0, MaxX = 0, MaxZ = 0;
    float Top = 0;
    int Surface = 0;

    bool Contains(float x, float z) const { return x >= MinX && x <= MaxX && z >= MinZ && z <= MaxZ; }
};

/// The map that the game plays on: its scene, what is solid in it, its loose things, its ground and its marked places.
/// The entities' names give them their function, such as "Mech Spawn" or "Ground: mud".
///
///     GameWorld world;
///     if (world.LoadMap(FindMapPath("ProvingGround"))) mech.Reset(mechClass, world.Spawn, world.SpawnHeading);
class GameWorld {
public:
    GameWorld();
    GameWorld(const GameWorld&) = delete;
    GameWorld& operator=(const GameWorld&) = delete;

    /// Replaces the map. When the file can't be read, that is logged and the world is empty.
    bool LoadMap(const std::filesystem::path& path);
    /// Sets the world up from the scene as it is now.
    void Build(std::string_view mapName);

    /// Puts a model that was loaded during play into the scene, and what is solid of it.
    void ReplaceModel(const std::filesystem::path& file, Engine::SceneModel model);

    /// Once a frame, after the player's mech has moved.
    void Update(float dt, const MechState& player, const DirectX::XMFLOAT3& camera);
    /// For a world that stands still: what goes on by itself, and what is still on its way to the listener.
    void StopSounds();
    /// What flies up from a surface that a foot or a shot strikes. The effect is made for a strength of 0.79.
    void RaiseDust(const DirectX::XMFLOAT3& point, float strength, int surface);
    /// Asks once more for the effects that there were none of. False when none is missing.
    bool RetryMissingEffects();
    /// Notes what the mech steps on, and crushes what gives way.
    void StepOnProps(const MechState& mech);
    /// Puts everything loose back to where the map has it.
    void StandUpProps();
    /// How much has been crushed since the map was built.
    std::size_t CrushedCount() const;

    /// The surface under a point.
    int SurfaceUnder(const DirectX::XMFLOAT3& position) const;

    void AppendDraws(Engine::SceneView& view) const;

    struct CrushEvent {
        DirectX::XMFLOAT3 Point;
        bool Crushed = false;
    };

    Engine::Scene Scene;
    Engine::SceneModels Models; ///< The application sets how models load.
    Engine::SceneEffects Effects;
    Engine::PhysicsWorld Physics;
    std::vector<Engine::Entity> Props; ///< By body index.
    std::vector<Aabb> Obstacles;       ///< What blocks mechs.
    Engine::CollisionWorld Collision;

    DirectX::XMFLOAT3 Spawn;
    float SpawnHeading = 0;
    float HalfExtent = 500; ///< The map reaches from -HalfExtent to HalfExtent.
    std::filesystem::path Path;
    std::vector<DummyPlacement> Dummies;
    std::vector<GroundPatch> Patches;
    int Ground = 0;                      ///< The surface outside the patches.
    std::vector<CrushEvent> CrushEvents; ///< Of this frame.

private:
    /// A low obstacle that a mech can stand on.
    struct Debris {
        std::size_t Obstacle = 0;
        Engine::Entity Entity;
        bool Crushable = false, Crushed = false;
        bool UnderMech = false;
    };
    struct DustSlot {
        Engine::ParticleEffect Effect;
        Engine::ParticleEffectInstance Instance;
        DirectX::XMFLOAT3 Position;
        float Age = -1; ///< -1: idle.
    };

    void AppendSurroundings(Engine::SceneView& view) const;
    void AddObstacles();
    void AddPatches();
    void AddProps();
    void FindSpawn(std::string_view mapName);
    void RebuildSolids();
    void PushProps(const MechState& player);
    void Crush(Debris& debris);
    const Engine::ParticleEffect* FindDust(const std::string& name);

    std::vector<DirectX::XMFLOAT4X4> m_PropPlaces; ///< On the untouched map, in the order of Props.
    Engine::SceneColliders m_Colliders;
    std::uint64_t m_SolidVersion = 0; ///< Changes with everything that otherwise stands still.
    std::vector<Debris> m_Debris;
    std::map<std::string, std::optional<Engine::ParticleEffect>> m_DustEffects;
    std::array<DustSlot, 8> m_Dust;
    std::size_t m_NextDust = 0;
};
