/*
 * Loads small maps from a temporary folder and checks what the world makes of them: spawn,
 * obstacles, dummies, ground patches, loose props, light and weather. The fixture writes its scene
 * file before each test, but nothing is loaded until the test calls LoadMap. After that the tests
 * drive the world by hand, through StepOnProps with a mech's state or through Update in steps of
 * 1/60 s, and read the outcome from its public fields or by casting rays. Ground surfaces, mech
 * colliders and the cars of named maps are tested without the fixture.
 */
#include "Core/Paths.h"
#include "Mech/MechController.h"
#include "Scene/SceneFile.h"
#include "Support/TemporaryFolder.h"
#include "View/SceneView.h"
#include "World/GameWorld.h"
#include "World/GroundSurfaces.h"
#include "World/MechColliders.h"
#include "World/MechNavmesh.h"
#include "World/Weather.h"

#include <gtest/gtest.h>

namespace {

// The tests count on these numbers. Car 1 has its origin in the middle of its box, 0.75 up, while
// Car 2 has it at the foot and lifts the box by the collider's offset.
constexpr std::string_view kScene = R"json({
    "schemaVersion": 1,
    "ground": {"surface": "sand"},
    "weather": {"preset": "rain", "temperature": 3},
    "entities": [
        {"name": "Ground", "transform": {"scale": [300, 1, 200]}},
        {"name": "Mech Spawn", "transform": {"position": [5, 2, -40], "rotation": [0, 90, 0]}},
        {"name": "Ground: mud (deep)",
                           "transform" : {
    "position" : [ 0, 0, 20 ], "scale" : [ 10, 0.2, 20 ]
}
},
        {"name": "Ground: lava", "transform": {"position": [0, 0, 60]}},
        {"name": "Target dummy 1", "transform": {"position": [10, 0, 50], "rotation": [0, 180, 0]}},
        {"name": "Target dummy 2 (moving)", "transform": {"position": [30, 0, 50], "scale": [1, 1, 40]}},
        {"name": "Car 1", "transform": {"position": [-20, 0.75, 0], "scale": [2, 1.5, 4]},
         "components": {"mesh": {"shape": "cube"}, "collider": {"shape": "box", "size": [2, 1.5, 4]}}},
        {"name": "Car 2", "transform": {"position": [-20, 0, 50]},
         "components": {"collider": {"shape": "box", "size": [2, 1.5, 4], "offset": [0, 0.75, 0]}}},
        {"name": "Wall", "transform": {"position": [-40, 3, 0], "scale": [2, 6, 20]},
         "components": {"collider": {"shape": "box", "size": [2, 6, 20]}}}
    ]
})json";

// GoogleTest makes a new fixture for each test, so no crushed car or moved prop carries over.
class GameWorldTest : public testing::Test {
protected:
    // Must be declared before m_Path, whose initializer writes into this folder.
    TemporaryFolder m_Folder;
    GameWorld m_World;
    std::filesystem::path m_Path = m_Folder.Write("Test.scene.json", kScene);
};

} // namespace

TEST_F(GameWorldTest, NamesGiveEntitiesTheirFunction) {
    ASSERT_TRUE(m_World.LoadMap(m_Path));
    // Half of the ground's shorter side: 200 / 2, not 300 / 2.
    EXPECT_EQ(m_World.HalfExtent, 100);
    // The height of 2 in the file is dropped, and the rotation of 90 about y becomes the heading.
    EXPECT_EQ(m_World.Spawn, (DirectX::XMFLOAT3{5, 0, -40}));
    EXPECT_NEAR(m_World.SpawnHeading, 90, 0.01f);
    // The two cars and the wall; the other entities have no collider.
    EXPECT_EQ(m_World.Obstacles.size(), 3u);

    ASSERT_EQ(m_World.Dummies.size(), 2u);
    EXPECT_EQ(m_World.Dummies[0].Motion, DummyMotion::Static);
    EXPECT_EQ(m_World.Dummies[1].Motion, DummyMotion::Moving);
    // The patrol length is the z scale of the moving dummy.
    EXPECT_NEAR(m_World.Dummies[1].PatrolLength, 40, 0.01f);

    // The mud is 10 by 20 around (0, 20), so it covers x from -5 to 5 and z from 10 to 30. The
    // second point, at x = 8, lies beside it and gets the map's own ground.
    EXPECT_EQ(SurfaceAt(m_World.SurfaceUnder({2, 0, 25})).Name, "mud");
    EXPECT_EQ(SurfaceAt(m_World.SurfaceUnder({8, 0, 25})).Name, "sand");
    EXPECT_EQ(m_World.Patches.size(), 1u) << "an unknown surface gives no patch";
}

TEST_F(GameWorldTest, AMechCrushesACarOnceAndLeavesRubble) {
    ASSERT_TRUE(m_World.LoadMap(m_Path));
    for (const float z : {0.0f, 50.0f}) { // the first has its origin in its middle, the second at its foot
        MechController mech;
        mech.Reset(StandardClass("Medium"), {-20, 0, z}, 0);
        m_World.StepOnProps(mech.State());
        ASSERT_EQ(m_World.CrushEvents.size(), 1u);
        EXPECT_TRUE(m_World.CrushEvents[0].Crushed);
        // This point is 2 and 3 from the car's centre, while its box reaches only 1 and 2, so the
        // rubble spreads beyond the car.
        EXPECT_EQ(SurfaceAt(m_World.SurfaceUnder({-18, 0, z + 3})).Name, "rubble");
        // An intact car would stop the ray at 1.5.
        const std::optional<Engine::QueryHit> top = m_World.Collision.RayCast({-20, 10, z}, {0, -1, 0}, 20);
        ASSERT_TRUE(top);
        EXPECT_NEAR(top->Point.y, 0.35f, 0.02f) << "its collider sank with it";

        m_World.StepOnProps(mech.State());
        EXPECT_TRUE(m_World.CrushEvents.empty()) << "it stands on it still";
    }
    EXPECT_EQ(m_World.CrushedCount(), 2u);
}

TEST_F(GameWorldTest, AMechThatLandsOnACarCrushesIt) {
    ASSERT_TRUE(m_World.LoadMap(m_Path));
    MechController mech;
    // The mech starts 9 up and 2.2 beside the car's near side at x = -19, so its centre comes down
    // next to the car.
    mech.Reset(StandardClass("Medium"), {-16.8f, 9, 0}, 0); // one foot meets it
    int crushed = 0;
    // 180 frames are 3 s, enough to fall and come to rest.
    for (int frame = 0; frame < 180; ++frame) {
        mech.Update(1 / 60.0f, {}, m_World.Obstacles, m_World.HalfExtent);
        m_World.StepOnProps(mech.State());
        // CrushEvents holds only what the last StepOnProps found, so it has to be read in every
        // frame.
        for (const GameWorld::CrushEvent& event : m_World.CrushEvents) crushed += event.Crushed;
    }
    EXPECT_EQ(crushed, 1);
    EXPECT_NEAR(mech.State().Position.y, 0.35f, 0.01f);
}

TEST(Maps, EveryMechStepsOnParkedCars) {
    int cars = 0;
    for (const char* map : {"FiringRange", "ProvingGround", "TestGround"}) {
        Engine::Scene scene;
        ASSERT_TRUE(Engine::LoadSceneFile(FindMapPath(map), scene));
        // An entity whose name starts with "Car" must have a collider, since its size is read
        // straight from the pointer.
        scene.Walk(scene.FirstRoot(), [&](Engine::Entity entity) {
            if (!scene.Get(entity).Name.starts_with("Car")) return;
            ++cars;
            for (const MechClass& mech : LoadMechClasses())
                EXPECT_LE(scene.Find<Engine::ColliderComponent>(entity)->Size.y, mech.StepOverHeight) << mech.Name;
        });
    }
    // Without this the test would pass with nothing checked if no name matched.
    EXPECT_GT(cars, 0);
}

TEST_F(GameWorldTest, AMissingMapLeavesAnEmptyWorld) {
    // The good map comes first so that the failed loads have something to clear.
    ASSERT_TRUE(m_World.LoadMap(m_Path));
    EXPECT_FALSE(m_World.LoadMap(m_Folder / "None.scene.json"));
    EXPECT_FALSE(m_World.LoadMap({}));
    // The fallback size, in place of the 100 that the first map gave.
    EXPECT_EQ(m_World.HalfExtent, 500);
    EXPECT_TRUE(m_World.Obstacles.empty() && m_World.Dummies.empty());
    EXPECT_EQ(m_World.Collision.ColliderCount(), 0u);
}

TEST_F(GameWorldTest, LightBouncesWhereTheMapSaysSoElseAroundTheStart) {
    const std::filesystem::path roof = m_Folder.Write("Roof.scene.json", R"json({"schemaVersion": 1, "entities": [
        {"name": "Roof", "transform": {"position": [20, 50, 0]},
         "components": {"reflectionProbe": {"size": [30, 40, 200]}}}]})json");
    const auto surroundings = [&](const std::filesystem::path& map) {
        EXPECT_TRUE(m_World.LoadMap(map));
        Engine::SceneView view;
        m_World.AppendDraws(view);
        EXPECT_EQ(view.IrradianceVolumes.size(), 1u);
        return view.IrradianceVolumes.at(0);
    };
    const Engine::IrradianceVolume around = surroundings(m_Path), above = surroundings(roof);
    // With no probe in the map, the volume is centred 7 above the spawn at (5, 0, -40).
    EXPECT_EQ(around.Center, (DirectX::XMFLOAT3{5, 7, -40}));
    EXPECT_EQ(above.Center, (DirectX::XMFLOAT3{20, 47, 0}));
    // Half the probe's size would be 15, 20 and 100. The width is kept, but height and length come
    // out smaller, at 9 and 60.
    EXPECT_EQ(above.HalfExtents, (DirectX::XMFLOAT3{15, 9, 60}));
    // The content is the same and only the path differs, so the id can't come from the scene's
    // content alone.
    const auto copy = surroundings(m_Folder.Write("Copy.scene.json", kScene));
    EXPECT_NE(copy.Id, around.Id) << "another map has other walls, even if it starts at the same point";
    EXPECT_EQ(surroundings(m_Path).Id, around.Id);
}

TEST_F(GameWorldTest, WaysLeadAroundWhatAMechCannotStepOver) {
    ASSERT_TRUE(m_World.LoadMap(m_Path));
    MechNavmesh navmesh;
    // The navmesh is built from the world's colliders, so the map has to be loaded first.
    navmesh.Build(m_World.Collision, m_World.HalfExtent, StandardClass("Medium"));
    ASSERT_TRUE(navmesh.IsBuilt());
    // The wall is 2 thick around x = -40, so this asks for a point inside it. The answer must keep
    // 2 clear of the wall's sides, which leaves room for the mech's width.
    const auto beside = navmesh.NearestPoint({-40, 0, 0});
    ASSERT_TRUE(beside);
    EXPECT_GT(std::abs(beside->x + 40), 3) << "not in the wall";

    std::vector<DirectX::XMFLOAT3> path;
    // The straight line at z = 0 runs into the wall, which spans z from -10 to 10.
    ASSERT_TRUE(navmesh.GetNavigation().FindPath({-60, 0, 0}, {-20, 0, 0}, path));
    EXPECT_GT(path.size(), 1u) << "the wall is in the way";
}

TEST_F(GameWorldTest, WeatherComesFromThePresetAndTheMap) {
    const WeatherPreset weather = LoadWeatherPreset(m_Path);
    // The map names only the preset and a temperature, so the rain comes from the preset and the 3
    // degrees from the map.
    EXPECT_EQ(weather.Rain, 0.8f);
    EXPECT_EQ(weather.Temperature, 3);
    EXPECT_TRUE(LoadWeatherPreset(m_Folder / "None.json").IsClear());
    // Case doesn't matter in a preset's name, and an unknown name gives an empty result.
    EXPECT_EQ(MakeWeatherPreset("FOG")->Fog, 1);
    EXPECT_FALSE(MakeWeatherPreset("hail"));
}

TEST_F(GameWorldTest, SnowFallsBeforeTheEyeOfAWalkingMech) {
    WeatherState weather;
    weather.Apply(*MakeWeatherPreset("snow"));
    DirectX::XMFLOAT3 camera{0, 14, 0};
    // The state is kept between the passes: first a single step, then 600 more, in which the eye
    // walks 600 * 5 / 60 = 50 forward. Flakes must be there at once and must keep up with the
    // walker.
    for (const int steps : {1, 600}) {
        for (int i = 0; i < steps; ++i) {
            camera.z += 5.0f / 60;
            weather.Update(1.0f / 60, camera, {0, 0, 1}, 0);
        }
        Engine::SceneView view;
        weather.AppendDraws(view);
        // Only flakes ahead of the eye and below it count.
        EXPECT_GT(std::ranges::count_if(view.Particles,
                                        [&](const Engine::ParticleDraw& flake) {
                                            return flake.Position.z > camera.z && flake.Position.y < camera.y;
                                        }),
                  300)
            << steps;
    }
}

TEST(GroundSurfaces, HeavyMechsSufferMoreOnSoftGround) {
    // The fallback of -1 can't be mistaken for a found surface, whose index is 0 or more.
    for (const char* name : {"hard", "dirt", "sand", "mud", "water", "snow", "rubble"})
        EXPECT_GE(FindSurface(name, -1), 0) << name;
    // If the capital letter kept the name from being found, the fallback 0 would give hard ground,
    // where the heavy mech isn't slowed and the comparison below would fail.
    const GroundSurface& mud = SurfaceAt(FindSurface("Mud", 0));
    EXPECT_EQ(FindSurface("lava", 2), 2);
    const GroundFactors heavy = SurfaceFactors(mud, StandardClass("Heavy"), 0, 0);
    const GroundFactors light = SurfaceFactors(mud, StandardClass("Light"), 0, 0);
    EXPECT_LT(heavy.Speed, light.Speed);
    EXPECT_LT(SurfaceFactors(mud, StandardClass("Heavy"), 0, 1).Traction, heavy.Traction) << "rain makes it slippery";
    EXPECT_LT(SurfaceFactors(mud, StandardClass("Heavy"), 25, 0).Speed, heavy.Speed) << "uphill";

    // Full wetness must leave hard ground unchanged, even for the heavy mech.
    const GroundFactors hard = SurfaceFactors(SurfaceAt(0), StandardClass("Heavy"), 0, 1);
    EXPECT_EQ(hard.Speed, 1);
    EXPECT_EQ(hard.Traction, 1);
}

TEST(MechColliders, ProxiesFollowAndAreRebuiltWhenTheMechChanges) {
    Engine::CollisionWorld world;
    MechColliders colliders;
    MechState mech;
    mech.Class = StandardClass("Medium");
    const Engine::ColliderId first = colliders.Sync(world, 7, mech);
    mech.Position = {10, 0, 0};
    // Small enough to keep the collider and its id; the full crouch further down forces a new one.
    mech.CrouchAmount = 0.05f;
    EXPECT_EQ(colliders.Sync(world, 7, mech), first) << "a small change moves it";
    EXPECT_EQ(world.FindCollider(first)->Position.x, 10);

    mech.CrouchAmount = 1;
    const Engine::ColliderId crouched = colliders.Sync(world, 7, mech);
    EXPECT_NE(crouched, first);
    // Taken out of the world without telling MechColliders, so the next Sync must notice that its
    // id is stale.
    world.RemoveCollider(crouched);
    EXPECT_TRUE(world.FindCollider(colliders.Sync(world, 7, mech))) << "one that was taken away comes back";

    colliders.Remove(world, 7);
    // Nothing was ever synced under 8, and removing it must do no harm.
    colliders.Remove(world, 8);
    EXPECT_FALSE(colliders.Find(7));
    // Also shows that the rebuilding left no old collider behind.
    EXPECT_EQ(world.ColliderCount(), 0u);
}

TEST_F(GameWorldTest, LooseThingsLieOnWhateverIsSolid) {
    const std::filesystem::path late = Engine::FindAssetPath("Models/Soil2.glb");
    // Set before LoadMap so that the map gets these models: a flat 4 by 4 square at height 2, or
    // nothing yet for the late one.
    m_World.Models.LoadModel = [&](const std::filesystem::path& file) -> std::optional<Engine::SceneModel> {
        if (file == late) return std::nullopt;
        const std::vector<DirectX::XMFLOAT3> corners = {{-2, 2, -2}, {-2, 2, 2}, {2, 2, 2}, {2, 2, -2}};
        return Engine::SceneModel{.Collision =
                                      Engine::MakeTriangleMesh(corners, std::vector<std::uint32_t>{0, 1, 2, 0, 2, 3})};
    };
    ASSERT_TRUE(m_World.LoadMap(m_Folder.Write("Table.scene.json", R"json({"schemaVersion": 1, "entities": [
        {"name": "Ground", "transform": {"scale": [300, 1, 200]}},
        {"name": "Table", "transform": {"position": [40, 0, 0]},
         "components": {"mesh": {"model": "Models/Soil1.glb"}, "collider": {"shape": "mesh"}}},
        {"name": "Crate", "transform": {"position": [40, 3.1, 0], "scale": [2, 2, 2]},
         "components": {"collider": {"size": [2, 2, 2]}, "physicsBody": {}}},
        {"name": "Late", "transform": {"position": [60, 5, 0]},
         "components": {"mesh": {"model": "Models/Soil2.glb"}, "physicsBody": {}}}]})json")));
    // Only the crate; the other body has to wait for its model.
    ASSERT_EQ(m_World.Props.size(), 1u);
    const auto rest = [&](std::size_t body) {
        for (int i = 0; i < 120; ++i) m_World.Update(1.0f / 60, {}, {});
        return m_World.Physics.Bodies()[body].Position.y;
    };
    // The table's top at 2 plus half the crate's height of 2.
    EXPECT_NEAR(rest(0), 3, 0.01f);
    // The crate has to be asleep here, or the next part wouldn't show that a sleeping body falls
    // once its support is gone.
    ASSERT_FALSE(m_World.Physics.Bodies()[0].Awake);

    m_World.Scene.SetEnabled(m_World.Scene.FindByName("Table"), false);
    m_World.ReplaceModel(late, {});
    // Half the crate's height above ground at y = 0.
    EXPECT_NEAR(rest(0), 1, 0.01f) << "the table went";
    ASSERT_EQ(m_World.Props.size(), 2u) << "its model came";
    EXPECT_NEAR(rest(1), 0.5f, 0.01f);
    m_World.StandUpProps();
    // Back to the place in the file, not to where it came to rest on the table.
    EXPECT_NEAR(m_World.Physics.Bodies()[0].Position.y, 3.1f, 0.01f);
}

TEST_F(GameWorldTest, ALooseCrateIsHitWhereItLies) {
    ASSERT_TRUE(m_World.LoadMap(m_Folder.Write("Crate.scene.json", R"json({"schemaVersion": 1, "entities": [
        {"name": "Ground", "transform": {"scale": [300, 1, 200]}},
        {"name": "Crate", "transform": {"position": [10, 1, 40], "rotation": [0, 0, 90], "scale": [2, 2, 2]},
         "components": {"collider": {"size": [2, 2, 2]}, "physicsBody": {"mass": 800}}}]})json")));
    ASSERT_EQ(m_World.Props.size(), 1u);
    EXPECT_NEAR(m_World.Physics.Bodies()[0].Mass, 800, 0.1f);
    // Height of the first thing below (x, 40). A miss gives 0, the same as bare ground.
    const auto top = [&](float x) {
        const auto hit = m_World.Collision.RayCast({x, 10, 40}, {0, -1, 0}, 20, {.LayerMask = 1});
        return hit ? hit->Point.y : 0;
    };
    EXPECT_NEAR(top(10), 2, 0.1f);

    // Thrown sideways and a little up, then given 300 / 60 = 5 s to slide and settle.
    m_World.Physics.SetBodyVelocity(0, {12, 3, 0}, {});
    for (int i = 0; i < 300; ++i) m_World.Update(1.0f / 60, {}, {});
    const float x = m_World.Physics.Bodies()[0].Position.x;
    ASSERT_GT(x, 14);
    EXPECT_GT(top(x), 1.5f);
    // The collider must have left the old place along with the body.
    EXPECT_LT(top(10), 0.1f);
    m_World.StandUpProps();
    EXPECT_NEAR(top(10), 2, 0.1f);
}
