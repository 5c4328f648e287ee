/*
 * Checks what the scene loader makes of flawed, refused and complete JSON. Mistakes inside a scene
 * cost only the value or entry concerned, while a wrong frame around it (version, entities,
 * syntax, missing file) makes the load fail with an error text. The first two tests go through
 * real files in a temporary folder; the last parses its text in memory and reads the scene
 * straight from the JSON value.
 */
#include "Scene/SceneFile.h"
#include "Support/TemporaryFolder.h"

#include <gmock/gmock.h>

namespace Engine {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

/// Every kind of mistake that a file can hold and still be loaded.
constexpr const char* kMistakes = R"({
  "schemaVersion": 1, "author": 5,
  "entities": [
    17, "text", null,
    {"id": 7, "name": "First", "transform": {"position": [1, "x", 3], "rotation": [1, 2], "scale": "big"}},
    {"id": 7, "name": "Double", "unknown": {}, "enabled": false, "children": [{"name": "Hidden"}, 4]},
    {"id": -3, "name": 12, "transform": 9, "components": [], "children": "none"},
    {"id": 1e300, "name": "Far", "components": {
      "mesh": {"mesh": "Cube", "color": [1, 0, 0], "ior": "glass", "castsShadows": 0, "texture": 3},
      "light": 5,
      "collider": {"shape": "Sphere", "layer": "nowhere", "size": [2, null, 4]},
      "trigger": {"filter": ["a", 1, "b"], "actions": {}, "cooldown": 1e39},
      "terrain": {"seed": -4, "samples": 1e20, "tileCells": 7.9, "lodCount": "two"},
      "animation": {"keys": [{"time": 2, "rotation": [0, 90, 0]}, 5], "playback": "backwards"},
      "effect": {"seed": -1}, "behaviour": {"params": 3}, "reflectionProbe": {"priority": -2},
      "spaceship": {"size": 1}}}
  ]})";

TEST(SceneFile, MistakesGiveDefaultsAndTheLoadGoesOn) {
    const TemporaryFolder folder;
    Scene scene;
    std::string error;
    // Both streams are captured and joined, so it doesn't matter which one the log uses. They are
    // released before the ASSERT, which could otherwise leave the test with the capture still
    // running.
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    const bool loaded = LoadSceneFile(folder.Write("Mistakes.scene.json", kMistakes), scene, &error);
    const std::string log = testing::internal::GetCapturedStdout() + testing::internal::GetCapturedStderr();
    ASSERT_TRUE(loaded) << error;
    // The first holder keeps id 7 and the second gets the next one, 8.
    EXPECT_THAT(log, HasSubstr("Scene: entity id 7 is used twice; 'Double' gets a new one"));
    EXPECT_THAT(log, HasSubstr("Mistakes.scene.json (5 entities)"));

    std::vector<std::string> names;
    scene.Walk(scene.FirstRoot(), [&](Entity entity) { names.push_back(scene.Get(entity).Name); });
    // Entries that aren't objects (17, "text", null and the child 4) vanish. The entity whose name
    // is 12 stays, with an empty name, which makes five in all.
    EXPECT_THAT(names, ElementsAre("First", "Double", "Hidden", "", "Far"));

    const Transform& transform = scene.Get(scene.FindByName("First")).Local;
    // A bad element costs only itself, so "x" becomes 0 between 1 and 3. A rotation of two numbers
    // and a scale that is text are dropped whole and leave the defaults.
    EXPECT_EQ(transform, (Transform{.Position = {1, 0, 3}}));
    EXPECT_EQ(scene.Get(scene.FindByName("Double")).Id, 8u);
    // Hidden has no flag of its own in the file; it is invisible because its parent Double is
    // disabled.
    EXPECT_FALSE(scene.Get(scene.FindByName("Hidden")).VisibleInHierarchy);

    const Entity far = scene.FindByName("Far");
    const auto& mesh = *scene.Find<MeshComponent>(far);
    EXPECT_EQ(mesh.Shape, MeshComponent::Primitive::Cube);
    // Three numbers don't make a colour here, so it stays white.
    EXPECT_EQ(mesh.Color, (DirectX::XMFLOAT4{1, 1, 1, 1}));
    // The 0 given for castsShadows isn't a boolean, so it doesn't switch shadows off.
    EXPECT_TRUE(mesh.CastsShadows && mesh.VisibleToCamera);
    // A component that isn't an object is not added at all, unlike one with bad values inside.
    EXPECT_EQ(scene.Find<LightComponent>(far), nullptr);
    const auto& collider = *scene.Find<ColliderComponent>(far);
    EXPECT_EQ(collider.Shape, ColliderComponent::Form::Box);
    // The null element keeps its default of 1, while its neighbours 2 and 4 are read.
    EXPECT_EQ(collider.Size, (DirectX::XMFLOAT3{2, 1, 4}));
    const auto& trigger = *scene.Find<TriggerComponent>(far);
    EXPECT_THAT(trigger.Filter, ElementsAre("a", "b"));
    EXPECT_TRUE(trigger.Actions.IsArray());
    // 1e39 is beyond the range of a float and must not arrive as infinity.
    EXPECT_EQ(trigger.Cooldown, 0);
    const auto& terrain = *scene.Find<TerrainComponent>(far);
    EXPECT_EQ(terrain.Seed, 1u);
    // Too large for 32 bits, so 1e20 ends at the highest value; the fraction of 7.9 below is cut
    // off, not rounded.
    EXPECT_EQ(terrain.Samples, 0xFFFFFFFFu);
    EXPECT_EQ(terrain.TileCells, 7u);
    EXPECT_EQ(terrain.LodCount, 4u);
    const auto& animation = *scene.Find<AnimationComponent>(far);
    // The 5 among the keys still makes a key, with time 0. It stays behind the key with time 2, so
    // keys keep the order of the file even if their times don't rise.
    ASSERT_EQ(animation.Keys.size(), 2u);
    EXPECT_EQ(animation.Keys[0].Rotation.y, 90);
    EXPECT_EQ(animation.Keys[1].Time, 0);
    EXPECT_EQ(scene.Find<EffectComponent>(far)->Seed, 0xFFFFFFFFu);
    EXPECT_TRUE(scene.Find<BehaviourComponent>(far)->Params.IsObject());
    EXPECT_EQ(scene.Find<ReflectionProbeComponent>(far)->Priority, 0);
}

TEST(SceneFile, RefusesWhatIsNoScene) {
    struct Case {
        const char* Text;
        const char* Error;
        std::size_t EntitiesLeft; ///< Of the one that was there before.
    };
    const TemporaryFolder folder;
    // Text that parses but isn't an acceptable scene leaves the scene empty (0). If the text can't
    // be parsed or the file doesn't exist, the entity from before survives (1).
    for (const Case& c :
         {Case{R"({"entities": []})", "not a scene file (no schemaVersion or entities)", 0},
          Case{R"({"schemaVersion": 1, "entities": {}})", "not a scene file (no schemaVersion or entities)", 0},
          Case{R"({"schemaVersion": 1.5, "entities": []})",
               "scene file has an invalid \"schemaVersion\" (a whole number from 1)", 0},
          Case{R"({"schemaVersion": 2, "entities": []})",
               "scene file version 2 is newer than this build reads (up to 1)", 0},
          Case{R"({"schemaVersion": 1, "entities": [)", "line 1", 1}, Case{nullptr, "file not found", 1}}) {
        Scene scene;
        scene.CreateEntity("before");
        std::string error;
        // A case without text stands for a file that was never written.
        const auto file = c.Text ? folder.Write("Case.scene.json", c.Text) : folder / "Missing.scene.json";
        EXPECT_FALSE(LoadSceneFile(file, scene, &error));
        EXPECT_THAT(error, HasSubstr(c.Error));
        EXPECT_EQ(scene.EntityCount(), c.EntitiesLeft);
    }
}

TEST(SceneFile, ReadsEveryComponent) {
    Scene scene;
    // Each component carries at least one value that differs from its default or needs converting,
    // so a reader that skips a component fails below.
    const auto document = JsonValue::Parse(R"({"schemaVersion": 1, "entities": [{"name": "all", "persistent": true,
        "components": {
          "mesh": {"mesh": "sphere", "model": "m.glb", "color": [0.1, 0.2, 0.3, 0.4], "gridPattern": true},
          "light": {"color": [1, 0, 0], "outerConeDegrees": 30}, "effect": {"effect": "Smoke", "activeRange": 20},
          "collider": {"shape": "capsule", "oriented": true, "layer": "props"}, "room": {"tourHour": 7},
          "camera": {"fovDegrees": 50}, "physicsBody": {"shape": "sphere", "mass": 12},
          "trigger": {"shape": "capsule", "filter": "player", "actions": [{"do": "open"}], "log": false},
          "terrain": {"generator": "dunes"}, "animation": {"playback": "once"}, "destructible": {"stories": 9},
          "behaviour": {"class": "Door", "params": {"speed": 2}}, "soundSource": {"sound": "Hum", "loop": false},
          "prefab": {"prefab": "Tent", "overrides": {"a": 1}}, "reflectionProbe": {"priority": 3.9}}}]})");
    ASSERT_TRUE(document && ReadSceneJson(*document, scene));
    const Entity all = scene.FindByName("all");
    EXPECT_TRUE(scene.Get(all).Persistent);
    EXPECT_EQ(scene.Find<MeshComponent>(all)->Shape, MeshComponent::Primitive::Sphere);
    EXPECT_FLOAT_EQ(scene.Find<MeshComponent>(all)->Color.w, 0.4f);
    EXPECT_EQ(scene.Find<LightComponent>(all)->OuterConeDegrees, 30);
    EXPECT_EQ(scene.Find<EffectComponent>(all)->Effect, "Smoke");
    // The layer is given by name; "props" is number 3.
    EXPECT_EQ(scene.Find<ColliderComponent>(all)->Layer, 3);
    EXPECT_EQ(scene.Find<RoomComponent>(all)->TourHour, 7);
    EXPECT_EQ(scene.Find<CameraComponent>(all)->FovDegrees, 50);
    EXPECT_EQ(scene.Find<PhysicsBodyComponent>(all)->Shape, PhysicsBodyComponent::Form::Sphere);
    // A single string is accepted in place of a list and becomes its only element.
    EXPECT_THAT(scene.Find<TriggerComponent>(all)->Filter, ElementsAre("player"));
    EXPECT_EQ(scene.Find<TriggerComponent>(all)->Actions.AsArray().size(), 1u);
    EXPECT_EQ(scene.Find<TerrainComponent>(all)->Generator, "dunes");
    EXPECT_EQ(scene.Find<AnimationComponent>(all)->Playback, AnimationComponent::Mode::Once);
    EXPECT_EQ(scene.Find<DestructibleComponent>(all)->Stories, 9u);
    EXPECT_EQ(scene.Find<BehaviourComponent>(all)->Params.Find("speed")->AsInt(), 2);
    EXPECT_FALSE(scene.Find<SoundSourceComponent>(all)->Loop);
    EXPECT_EQ(scene.Find<PrefabComponent>(all)->Prefab, "Tent");
    // Cut off from 3.9, not rounded to 4.
    EXPECT_EQ(scene.Find<ReflectionProbeComponent>(all)->Priority, 3);
}

} // namespace
} // namespace Engine
