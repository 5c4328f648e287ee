/*
 * Checks the systems that turn scene components into draws, lights and running effects. Loading
 * files, creating effects and playing sounds go through replaceable functions, so the tests count
 * the calls and answer them without a renderer or audio. The model tests call Load, which finds
 * files and disables what lacks one, and then GatherDraws, or they set the loaded model by hand
 * and only gather. The effect tests move a camera along one axis and watch a single fake instance.
 */
#include "Core/Paths.h"
#include "Physics/VectorMath.h"
#include "Scene/SceneEffects.h"
#include "Scene/SceneLights.h"
#include "Scene/SceneModels.h"

#include <gmock/gmock.h>

namespace Engine {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

// ---- Models and lights --------------------------------------------------------------------------------------------

TEST(SceneModels, SwitchOffWhatIsIncomplete) {
    Scene scene;
    const Entity plain = scene.CreateEntity("plain"), lost = scene.CreateEntity("lost");
    const Entity painted = scene.CreateEntity("painted"), bare = scene.CreateEntity("bare");
    scene.AddComponent(plain, MeshComponent{.Shape = MeshComponent::Primitive::Sphere, .Color = {1, 0, 0, 1}});
    scene.AddComponent(lost, MeshComponent{.Model = "../outside.glb"});
    scene.AddComponent(painted, MeshComponent{.Texture = "Brick"});
    scene.AddComponent(bare, MeshComponent{.Texture = "Gold"});

    SceneModels models;
    // Brick is known beforehand under index 5; Gold isn't, and no loader is set that could fetch
    // it.
    models.Textures = {{"Brick", 5}};
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    const Entity unread = scene.CreateEntity("unread"); // there, though nobody reads it
    scene.AddComponent(unread, MeshComponent{.Model = "README.md"});
    models.Load(scene);
    const std::string log = testing::internal::GetCapturedStdout() + testing::internal::GetCapturedStderr();
    EXPECT_THAT(log, HasSubstr("Scene: 'lost' is disabled (missing model ../outside.glb)"));
    EXPECT_THAT(log, HasSubstr("Scene: 'bare' is disabled (missing texture Gold)"));
    // Its file exists but there is no loader to read it, so it isn't reported as missing. It stays
    // enabled and draws nothing.
    EXPECT_TRUE(scene.Get(unread).Enabled);

    // Starts with one part to show that gathering appends. With plain and painted that makes 3;
    // the two disabled entities and the unread one add nothing.
    GreyboxParts draws(1);
    models.GatherDraws(scene, draws);
    ASSERT_EQ(draws.size(), 3u);
    EXPECT_EQ(draws[1].Mesh, 2);
    EXPECT_EQ(draws[1].Color, (XMFLOAT4{1, 0, 0, 1}));
    EXPECT_EQ(draws[2].Texture, 5);
}

TEST(SceneModels, TakeAModelThatIsMendedWhileTheGameRuns) {
    Scene scene;
    const Entity mast = scene.CreateEntity("mast"), off = scene.CreateEntity("off");
    for (const Entity entity : {mast, off}) scene.AddComponent(entity, MeshComponent{.Model = "README.md"});
    scene.SetEnabled(off, false);
    SceneModels models;
    int loads = 0;
    // Counts how often it is asked and fails each time.
    models.LoadModel = [&](const std::filesystem::path&) { return ++loads, std::nullopt; };
    models.Load(scene);
    models.Load(scene);
    // Two entities name the file and Load ran twice, yet the loader was asked once: a failure is
    // remembered, not tried again in each Load.
    EXPECT_EQ(loads, 1);
    EXPECT_FALSE(scene.Get(mast).VisibleInHierarchy);

    // The full path, as models are looked up by it and not by the name in the component.
    const std::filesystem::path file = FindAssetPath("README.md");
    EXPECT_THAT(models.FindModelsOf(file), ElementsAre(file));
    EXPECT_THAT(models.FindModelsOf(file.parent_path() / "Other.glb"), IsEmpty());
    const std::filesystem::path picture = file.parent_path().parent_path() / "Shared/Rust.png";
    EXPECT_THAT(models.FindModelsOf(picture), IsEmpty());
    // Puts in the mended model without asking the loader. Its texture list is what lets a changed
    // picture lead back to the model.
    models.Replace(file, {.Parts = GreyboxParts(2), .Textures = {picture}});
    EXPECT_THAT(models.FindModelsOf(picture), ElementsAre(file));
    models.Load(scene);
    // Load switches on again what it had switched off itself, but leaves alone an entity that the
    // scene disabled.
    EXPECT_TRUE(scene.Get(mast).VisibleInHierarchy);
    EXPECT_FALSE(scene.Get(off).VisibleInHierarchy) << "the map's own wish";
    GreyboxParts draws;
    models.GatherDraws(scene, draws);
    EXPECT_EQ(draws.size(), 2u);
}

TEST(SceneModels, LoadTheTexturesThatShapesName) {
    Scene scene;
    // Every file is named twice, to show that a good result and a failed one are both kept after
    // the first request.
    for (int i = 0; i < 2; ++i) {
        scene.AddComponent(scene.CreateEntity("wall"), MeshComponent{.Texture = "README.md"});
        scene.AddComponent(scene.CreateEntity("broken"), MeshComponent{.Texture = "UI/Theme.json"});
        scene.AddComponent(scene.CreateEntity("lost"), MeshComponent{.Texture = "../README.md"});
    }
    SceneModels models;
    std::vector<std::string> loads;
    models.LoadTexture = [&](const std::filesystem::path& file) {
        loads.push_back(file.filename());
        // An index for the texture, or -1 for one that can't be read.
        return file.extension() == ".md" ? 7 : -1;
    };
    models.Load(scene);
    // "../README.md" leads out of the assets and never reaches the loader.
    EXPECT_THAT(loads, ElementsAre("README.md", "Theme.json"));
    GreyboxParts draws;
    models.GatherDraws(scene, draws);
    // Only the two walls are left; the other four entities lack a texture.
    ASSERT_EQ(draws.size(), 2u);
    EXPECT_EQ(draws[0].Texture, 7);
}

TEST(SceneModels, DrawEveryPartWhereTheEntityIs) {
    Scene scene;
    const Entity crate = scene.CreateEntity("crate"), house = scene.CreateEntity("house");
    SceneModel model;
    model.Parts = {{.Mesh = 10, .Color = {1, 0, 0, 1}},
                   {.Mesh = 11, .World = DirectX::kIdentity4x4, .Material = 3, .Color = {1, 0, 0, 1}}};
    // Row 3 holds the translation, so this part sits 2 to the side of the model's origin.
    model.Parts[1].World(3, 0) = 2;
    for (const Entity entity : {crate, house})
        scene.AddComponent(entity, MeshComponent{.Model = "m"}).LoadedModel = &model;
    // A physics body can move its entity, so none of the crate's parts may count as static; the
    // house without one does.
    scene.AddComponent(crate, PhysicsBodyComponent{});
    scene.Find<MeshComponent>(house)->Color = {0.5f, 1, 1, 1};
    scene.SetTransform(house, {.Position = {7, 0, 0}});
    scene.UpdateTransforms();

    GreyboxParts draws;
    SceneModels().GatherDraws(scene, draws);
    ASSERT_EQ(draws.size(), 4u);
    EXPECT_FALSE(draws[0].SceneStatic || draws[1].SceneStatic);
    EXPECT_TRUE(draws[2].SceneStatic);
    EXPECT_EQ(draws[0].Color, (XMFLOAT4{1, 0, 0, 1}));
    // The entity's colour multiplies the part's: {0.5 * 1, 1 * 0, 1 * 0}.
    EXPECT_EQ(draws[2].Color, (XMFLOAT4{0.5f, 0, 0, 1})); // Tinted where it stands.
    EXPECT_EQ(draws[3].Color, (XMFLOAT4{1, 1, 1, 1}));    // Its material has the colour.
    // The part's own offset of 2 plus the entity's 7.
    EXPECT_EQ(draws[3].World(3, 0), 9);
}

/// Dirt and rust belong to the map's own shapes and to models that ask for them, not to everything that is rough.
TEST(SceneModels, LeaveOtherPeoplesPaintClean) {
    Scene scene;
    SceneModel model;
    model.Parts = {{.Material = 3, .Roughness = 1},
                   {.Material = 3, .Roughness = 1, .IsGround = true},
                   {.Roughness = 1},
                   {.Roughness = 1, .IsGround = true}};
    scene.AddComponent(scene.CreateEntity("model"), MeshComponent{.Model = "m"}).LoadedModel = &model;
    scene.AddComponent(scene.CreateEntity("smooth"), MeshComponent{.Model = "m", .Roughness = 0.5f}).LoadedModel =
        &model;
    scene.AddComponent(scene.CreateEntity("wall"), MeshComponent{.Roughness = 0.9f});
    scene.AddComponent(scene.CreateEntity("car"), MeshComponent{.Roughness = 0.3f});
    scene.AddComponent(scene.CreateEntity("sign"), MeshComponent{.Emission = 1, .Roughness = 0.9f});
    scene.UpdateTransforms();
    GreyboxParts draws;
    SceneModels().GatherDraws(scene, draws);
    std::vector<bool> ground;
    for (const GreyboxPart& draw : draws) ground.push_back(draw.IsGround);
    // Four parts each from model and smooth, then wall, car and sign. The plain model passes on
    // IsGround as its parts state it. The entity roughness of 0.5 takes it from smooth's last
    // part, but not from the second, which has a material. Of the map's own shapes only the rough
    // wall gets it; the car is too smooth and the sign glows.
    EXPECT_THAT(ground, ElementsAre(false, true, false, true, false, true, false, false, true, false, false));
}

TEST(SceneLights, SpotsTurnWithTheirEntity) {
    Scene scene;
    const Entity spot = scene.CreateEntity("spot"), bulb = scene.CreateEntity("bulb"), off = scene.CreateEntity("off");
    scene.AddComponent(spot, LightComponent{.Direction = {0, -2, 0}, .OuterConeDegrees = 20});
    scene.AddComponent(bulb, LightComponent{.Direction = {0, -2, 0}});
    scene.AddComponent(off, LightComponent{});
    scene.SetTransform(spot, {.Position = {1, 2, 3}, .Rotation = {90, 0, 0}});
    scene.SetEnabled(off, false);
    scene.UpdateTransforms();
    std::vector<Light> lights;
    SceneLights::Gather(scene, lights);
    // The disabled light is left out.
    ASSERT_EQ(lights.size(), 2u);
    EXPECT_EQ(lights[0].Position, (XMFLOAT3{1, 2, 3}));
    // A quarter turn about X takes {0, -2, 0} to {0, 0, -2}, which is then brought to length 1.
    // The bulb has no cone, so its direction passes through untouched.
    EXPECT_NEAR(Length(lights[0].Direction - XMFLOAT3{0, 0, -1}), 0, 1e-5f);
    EXPECT_EQ(lights[1].Direction, (XMFLOAT3{0, -2, 0}));
}

// ---- Effects ------------------------------------------------------------------------------------------------------

struct FakeEffect : SceneEffectInstance {
    // Sets the count back, which is how the tests recognise that an effect was switched off.
    void Reset() override { Updates = 0; }
    void Update(const XMFLOAT3&, float, const CollisionWorld*, std::uint32_t) override { ++Updates; }
    std::size_t ParticleCount() const override { return 1; }
    std::int32_t CycleCount() const override { return Cycles; }
    std::int32_t SpawnCount(std::size_t) const override { return Bursts; }
    int Updates = 0, Cycles = 0, Bursts = 0;
};

// Puts one fire with a range of 10 at the origin and replaces the loader and the sound player with
// functions that record their calls. Each request for an instance returns the same fake, so a test
// can turn its counters while the effect runs.
class SceneEffectsTest : public ::testing::Test {
protected:
    void SetUp() override {
        const Entity fire = Map.CreateEntity("fire");
        Map.AddComponent(fire, EffectComponent{.Effect = "Fire", .ActiveRange = 10});
        Map.UpdateTransforms();
        Effects.LoadEffect = [this](const std::string& name) -> std::optional<SceneEffect> {
            ++Loads;
            if (name != "Fire") return std::nullopt;
            return SceneEffect{"Whoosh", {"", "Pop"}, [this](std::uint32_t) { return Instance; }};
        };
        Effects.PlaySound = [this](const std::string& sound, const XMFLOAT3&, SceneEffects::SoundStart) {
            Sounds.push_back(sound);
            return nullptr;
        };
    }
    // One step of 0.1 seconds with the camera on the X axis, so the number is its distance from
    // the fire.
    void Update(float distance) { Effects.Update(Map, 0.1f, {distance, 0, 0}); }

    Scene Map;
    SceneEffects Effects;
    std::shared_ptr<FakeEffect> Instance = std::make_shared<FakeEffect>();
    std::vector<std::string> Sounds;
    int Loads = 0;
};

TEST_F(SceneEffectsTest, RunNearTheCamera) {
    // Exactly at the range is still outside.
    Update(10);
    EXPECT_EQ(Instance->Updates, 0);
    Update(9.9f);
    EXPECT_EQ(Instance->Updates, 38 + 1); // It has burnt for a while already.
    // An effect starts below 10 but ends only between 11.9 and 12.1, so a camera at the border
    // doesn't switch it on and off in turn.
    Update(11.9f);
    EXPECT_EQ(Instance->Updates, 40);
    Update(12.1f);
    EXPECT_EQ(Instance->Updates, 0);
}

TEST_F(SceneEffectsTest, SoundWithEachCycleAndBurstButNotOnActivation) {
    // Counts that are already at 3 when the effect starts are its baseline and not three sounds to
    // catch up on.
    Instance->Cycles = Instance->Bursts = 3;
    Update(1);
    Update(1);
    EXPECT_THAT(Sounds, IsEmpty());
    ++Instance->Cycles;
    Update(1);
    ++Instance->Bursts;
    Update(1);
    // Neither counter has moved, so nothing sounds.
    Update(1);
    EXPECT_THAT(Sounds, ElementsAre("Whoosh", "Pop"));
}

TEST_F(SceneEffectsTest, LoopsSoundOnUntilTheSceneStandsStillOrIsLeft) {
    struct Voice : SceneSound {
        bool IsPlaying() const override { return Playing; }
        void Stop(float) override { Playing = false; }
        void SetPosition(const XMFLOAT3&) override {}
        bool Playing = true;
    };
    std::vector<std::shared_ptr<Voice>> loops;
    Effects.IsLoopingSound = [](const std::string& sound) { return sound == "Whoosh"; };
    using enum SceneEffects::SoundStart;
    std::vector<SceneEffects::SoundStart> starts;
    Effects.PlaySound = [&](const std::string&, const XMFLOAT3&, SceneEffects::SoundStart start) {
        starts.push_back(start);
        // The test keeps a share of each voice, so it can look at it or silence it from outside.
        return loops.emplace_back(std::make_shared<Voice>());
    };
    const auto playing = [&] { return std::ranges::count_if(loops, &Voice::IsPlaying); };
    for (int i = 0; i < 3; ++i) Update(5);
    // Three updates, but one voice: a loop that still plays isn't started again.
    EXPECT_EQ(loops.size(), 1u);
    SceneEffects::StopSounds(Map); // the game rests
    EXPECT_EQ(playing(), 0);
    Update(5);
    EXPECT_EQ(playing(), 1);
    loops.back()->Playing = false; // a louder sound took its voice
    // Ten steps are one second, during which the lost voice isn't replaced; within the next second
    // it is.
    for (int i = 0; i < 10; ++i) Update(5);
    EXPECT_EQ(playing(), 0) << "sounds at their limit would take each other's voices in every frame";
    for (int i = 0; i < 10; ++i) Update(5);
    EXPECT_EQ(playing(), 1);
    Update(50);
    EXPECT_EQ(playing(), 0);
    Update(5);
    EXPECT_EQ(playing(), 1);
    // In order: the first start, after the rest, after the voice was lost, and after the camera
    // came back. Only the third is marked as a repeat.
    EXPECT_THAT(starts, ElementsAre(Loop, Loop, LoopAgain, Loop));
}

TEST_F(SceneEffectsTest, AskOnceForUnknownEffectsUntilTheyMayHaveCome) {
    for (int i = 0; i < 3; ++i) Map.AddComponent(Map.CreateEntity("odd"), EffectComponent{.Effect = "Nonsense"});
    Map.UpdateTransforms();
    Update(1);
    Update(1);
    // One request for Fire and one for Nonsense, though three entities name the latter in two
    // updates.
    EXPECT_EQ(Loads, 2);
    // True as long as there was a failure to forget. The next Update asks for Nonsense once more
    // (3), but not for Fire, which was found.
    EXPECT_TRUE(Effects.RetryMissing());
    EXPECT_FALSE(Effects.RetryMissing());
    Update(1);
    EXPECT_EQ(Loads, 3);
}

} // namespace
} // namespace Engine
