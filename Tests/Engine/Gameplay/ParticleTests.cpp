/*
 * Runs particle effects in small fixed steps and checks counts, bursts, collisions, draws and
 * lights, then the textures and effect files they draw on. An effect only describes its emitters;
 * a ParticleEffectInstance holds the living particles, is moved on by Update with that effect, and
 * fills lists through AppendDraws. Reset takes an instance back to its start before it is used for
 * another case. Many expected numbers rest on the emitters' default values, so changing a default
 * can fail tests that never mention it. Absurd numbers are fed in on purpose, to see limits hold
 * rather than values be refused.
 */
#include "Core/JobSystem.h"
#include "Gameplay/EffectLibrary.h"
#include "Gameplay/ParticleEffectInstance.h"
#include "Gameplay/ParticleTextureRegistry.h"
#include "Gameplay/WalkerCollision.h"
#include "Support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cmath>

namespace Engine {
namespace {

constexpr float kDt = 1.0f / 60;

ParticleEffect MakeEffect(ParticleEmitter emitter) {
    ParticleEffect effect;
    effect.Emitters.push_back(std::move(emitter));
    return effect;
}

// Rounds the number of steps, because 0.05 s at 60 steps a second may come out just below 3 in
// floats, and cutting it off would lose a step.
void Advance(ParticleEffectInstance& instance, const ParticleEffect& effect, float seconds, float dt = kDt) {
    for (int i = 0; i < std::lround(seconds / dt); ++i) instance.Update(effect, {}, dt);
}

TEST(ParticleTest, EmitsAtItsRateAndStopsAtItsCap) {
    ParticleEffect effect = MakeEffect({.Rate = 20, .MaxParticles = 12, .LifeMin = 5, .LifeMax = 5});
    ParticleEffectInstance instance;
    Advance(instance, effect, 0.05f);
    // Three steps make 0.05 s, and at 20 a second that is one particle.
    EXPECT_EQ(instance.ParticleCount(), 1u);
    Advance(instance, effect, 0.35f);
    EXPECT_NEAR(static_cast<double>(instance.ParticleCount()), 8, 1);
    Advance(instance, effect, 2);
    // By now 2.4 s would have given 48 particles. None has died, as each lives 5 s, so the cap of
    // 12 is what holds the number.
    EXPECT_EQ(instance.ParticleCount(), 12u);

    const float time = instance.Time;
    // A negative step is ignored, and the long one below counts as 0.1 s.
    instance.Update(effect, {}, -1);
    EXPECT_EQ(instance.Time, time);
    instance.Update(effect, {}, 0.5f);
    EXPECT_FLOAT_EQ(instance.Time, time + 0.1f);
}

TEST(ParticleTest, BurstsComeOnTimeInEveryCycle) {
    ParticleEffect effect = MakeEffect({.Rate = 0, .BurstCount = 10, .BurstInterval = 0.5f, .Duration = 1.2f});
    ParticleEffectInstance instance;
    Advance(instance, effect, 3);
    // Bursts come at 0, 0.5 and 1 s. The next would be due at 1.5 s, after the emitter's 1.2 s
    // have ended, and nothing follows in the rest of the 3 s.
    EXPECT_EQ(instance.EmitterStates[0].BurstsTotal, 3);
    effect.Duration = 2;
    instance.Reset();
    Advance(instance, effect, 2.1f);
    EXPECT_EQ(instance.Cycles, 2) << "the start and one turn";
    // The effect now starts over every 2 s: three bursts in the first cycle and one at the start
    // of the second.
    EXPECT_EQ(instance.EmitterStates[0].BurstsTotal, 4);

    effect = MakeEffect({.Rate = 0, .BurstCount = 4, .StartDelay = 0.5f});
    instance.Reset();
    Advance(instance, effect, 0.45f);
    // The delay of 0.5 s isn't over at 0.45 s; at 0.9 s the single burst of 4 has come.
    EXPECT_EQ(instance.ParticleCount(), 0u);
    Advance(instance, effect, 0.45f);
    EXPECT_EQ(instance.ParticleCount(), 4u);
}

TEST(ParticleTest, AbsurdBurstsNeitherHangNorOverflow) {
    const ParticleEffect effect =
        MakeEffect({.Rate = 1e30f, .BurstCount = 2000000000, .BurstInterval = 1e-30f, .LifeMin = 1e9f});
    ParticleEffectInstance instance;
    const auto start = std::chrono::steady_clock::now();
    Advance(instance, effect, 5);
    // At this interval 5 s hold some 5e30 bursts, so a loop over each of them would never finish.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    // MaxParticles is left at its default, and the number of particles stops there.
    EXPECT_EQ(instance.ParticleCount(), 1000u);
    // The largest int: the count stays at the top and doesn't wrap to a negative number.
    EXPECT_EQ(instance.EmitterStates[0].BurstsTotal, 2147483647);
}

TEST(ParticleTest, BouncesOffTheGroundAndTellsOfHardTouchesOnly) {
    ParticleEmitter falling{.Rate = 0,
                            .BurstCount = 1,
                            .Offset = {0, 0.001f, 0},
                            .Direction = {0, -1, 0},
                            .Spread = 0,
                            .Collide = true,
                            .Bounce = 0.5f,
                            .LifeMin = 9,
                            .LifeMax = 9};
    for (const float speed : {2.0f, 0.3f}) {
        // The same value for both ends leaves nothing to chance, so the speed after the bounce can
        // be compared exactly.
        falling.SpeedMin = falling.SpeedMax = speed;
        const ParticleEffect effect = MakeEffect(falling);
        ParticleEffectInstance instance;
        instance.Update(effect, {}, kDt);
        // Starting 0.001 above the ground, even the slow particle gets there within a step: 0.3 /
        // 60 = 0.005.
        instance.Update(effect, {}, kDt);
        const Particle& particle = instance.EmitterStates[0].Particles.at(0);
        EXPECT_FLOAT_EQ(particle.Velocity.y, speed * 0.5f);
        // Both speeds bounce, with half the speed upwards, but just the touch at 2 is told as a
        // collision; the one at 0.3 is too soft. The 1 here merely tells the two cases apart.
        EXPECT_EQ(particle.Collided, speed > 1);
    }
}

TEST(ParticleTest, CollidesWithTheSceneWithinItsRayBudget) {
    CollisionWorld world;
    // The box turns its near face to the emitter at z = 4.
    AddBoxCollider(world, {0, 0, 5}, {10, 10, 1}, false);
    const ParticleEffect effect = MakeEffect({.Rate = 300,
                                              .Direction = {0, 0, 1},
                                              .Spread = 20,
                                              .SpeedMin = 8,
                                              .SpeedMax = 10,
                                              .CollideScene = true,
                                              .OnCollision = CollisionResponse::Stick,
                                              .CollisionRays = 50,
                                              .LifeMin = 3,
                                              .LifeMax = 3});
    ParticleEffectInstance instance;
    Advance(instance, effect, 0.5f);
    EXPECT_EQ(instance.RaysCast, 0) << "no world, no rays";
    instance.World = &world;
    // Without a world some particles have already flown up to 10 * 0.5 = 5, past the face of the
    // box. Left in place, they would fail the check on the position below.
    instance.Reset();
    Advance(instance, effect, 2);
    // RaysCast is compared after many updates and still equals the budget, so it counts a single
    // update and not the whole run.
    EXPECT_EQ(instance.RaysCast, 50);
    int stuck = 0;
    for (const Particle& particle : instance.EmitterStates[0].Particles) {
        EXPECT_LT(particle.Position.z, 4.01f);
        stuck += particle.Stuck;
    }
    // About 600 particles are emitted in 2 s, and the slowest need roughly half a second to reach
    // the box. Well over 300 should be stuck despite the limited rays.
    EXPECT_GT(stuck, 300);
}

TEST(ParticleTest, SubEmittersEndAfterThreeGenerations) {
    ParticleEmitter emitter{.Name = "Self",
                            .Rate = 0,
                            .BurstCount = 1,
                            .LifeMin = 0.05f,
                            .LifeMax = 0.05f,
                            .SubEmitters = {{.Emitter = "Self", .Count = 2}, {.Emitter = "Nobody", .Count = 2}}};
    const ParticleEffect effect = MakeEffect(emitter);
    ParticleEffectInstance instance;
    int emitted = 0, dropped = 0;
    for (int i = 0; i < 60; ++i) {
        instance.Update(effect, {}, kDt);
        // Both counters tell of the latest update alone, so they are added up step by step.
        emitted += instance.SubEmitted;
        dropped += instance.SubDropped;
    }
    // One particle starts 2, these start 4 and those 8. The last 8 ask for two more each, which
    // are dropped as a fourth generation. The sub-emitter that names "Nobody" shows up in neither
    // count.
    EXPECT_EQ(emitted, 2 + 4 + 8);
    EXPECT_EQ(dropped, 8 * 2);
    EXPECT_EQ(instance.ParticleCount(), 0u);
}

TEST(ParticleTest, AnyNumberOfWorkersGivesTheSameParticles) {
    // Plays three effects as one, so that there are many emitters to share out, and lists the
    // place, alpha and size of each draw. The fixed seed of 42 leaves the number of workers as the
    // one difference between runs.
    const auto run = [](int workers) {
        JobSystem::Stop();
        JobSystem::Start(workers);
        ParticleEffect effect = *LoadEffect("Rain");
        for (const char* name : {"Explosion", "Summoning Circle"}) {
            const ParticleEffect more = *LoadEffect(name);
            effect.Emitters.insert(effect.Emitters.end(), more.Emitters.begin(), more.Emitters.end());
        }
        CollisionWorld world;
        AddBoxCollider(world, {3, 0, 0}, {1, 2, 4}, false);
        ParticleEffectInstance instance(42);
        instance.World = &world;
        Advance(instance, effect, 2);
        JobSystem::Stop();
        std::vector<ParticleDraw> draws;
        std::vector<Light> lights;
        instance.AppendDraws(effect, draws, lights);
        std::vector<float> story;
        for (const ParticleDraw& draw : draws)
            story.insert(story.end(), {draw.Position.x, draw.Position.y, draw.Position.z, draw.Alpha, draw.Size});
        return story;
    };
    const std::vector<float> alone = run(0);
    // Five numbers a draw make this more than 2000 draws; without it two empty lists would count
    // as equal.
    EXPECT_GT(alone.size(), 10000u);
    // Compared exactly and in order, so neither rounding nor the order of the draws may depend on
    // which worker finishes first.
    EXPECT_EQ(alone, run(3));
}

TEST(ParticleDrawTest, FadesColoursAndLights) {
    ParticleEmitter emitter{.Rate = 0, .BurstCount = 1, .ColorMidPoint = 0.5f, .Opacity = 0.8f};
    emitter.LifeMin = emitter.LifeMax = 1;
    emitter.ColorStart = {0, 0, 0};
    emitter.SizeRandom = 0;
    emitter.EmitLight = true;
    emitter.LightFade = 0.5f;
    const ParticleEffect effect = MakeEffect(emitter);
    ParticleEffectInstance instance;
    // A step of no time still releases the burst, so the particle has an age of 0 and no opacity
    // yet, while its light is already at full strength.
    instance.Update(effect, {1, 2, 3}, 0);
    std::vector<ParticleDraw> draws;
    std::vector<Light> lights;
    instance.AppendDraws(effect, draws, lights);
    EXPECT_TRUE(draws.empty()) << "still invisible";
    ASSERT_EQ(lights.size(), 1u);
    EXPECT_FLOAT_EQ(lights[0].Intensity, 5);

    instance.Update(effect, {1, 2, 3}, 0.05f);
    instance.AppendDraws(effect, draws, lights);
    ASSERT_EQ(draws.size(), 1u);
    // At 0.05 of its life the particle has half of its opacity of 0.8.
    EXPECT_NEAR(draws[0].Alpha, 0.4f, 1e-4f);
    // 0.05 is a tenth of the way to the middle colour at 0.5, starting from black.
    EXPECT_NEAR(draws[0].Color.x, 0.1f, 1e-4f);
    EXPECT_NEAR(draws[0].Size, 0.21f, 1e-4f);
    EXPECT_EQ(draws[0].TextureSlot, -1);
    for (int i = 0; i < 9; ++i) instance.Update(effect, {1, 2, 3}, 0.05f);
    instance.AppendDraws(effect, draws, lights);
    // Ten steps of 0.05 s make 0.5 s, as long as LightFade, in which the light falls to 1/e.
    // AppendDraws adds to the lists without emptying them, so the latest light is the last.
    EXPECT_NEAR(lights.back().Intensity, 5 * std::exp(-1.0f), 1e-3f);
}

TEST(ParticleDrawTest, FlipbooksWrapBlendAndEnd) {
    ParticleEmitter emitter{.FlipbookColumns = 8, .FlipbookRows = 4, .FlipbookPlay = FlipbookPlay::FrameRate};
    // Eight columns by four rows give frames 0 to 31. At the default rate, which the results put
    // at 24 a second, 1.3 s is frame 31.2: frame 31, a fifth of the way to frame 0. At 1.34 s it
    // is 32.16, which wraps to 0.
    FlipbookFrame frame = ChooseFlipbookFrame(emitter, 1.3f, 9, 0);
    EXPECT_EQ(frame.Frame, 31);
    EXPECT_EQ(frame.Next, 0);
    EXPECT_NEAR(frame.Blend, 0.2f, 1e-3f);
    EXPECT_EQ(ChooseFlipbookFrame(emitter, 1.34f, 9, 0).Frame, 0);

    emitter.FlipbookPlay = FlipbookPlay::OverLife;
    // At the very end of its life the particle would be at frame 32. It stays on 31 without a
    // blend, so the first picture doesn't flash up again.
    frame = ChooseFlipbookFrame(emitter, 9, 9, 0);
    EXPECT_EQ(frame.Frame, 31);
    EXPECT_EQ(frame.Blend, 0);
    emitter.FlipbookColumns = emitter.FlipbookRows = 2147483647;
    // Columns times rows would overflow an int; the number of frames is limited to 65536.
    EXPECT_EQ(ChooseFlipbookFrame(emitter, 9, 9, 0).Frame, 65535);
}

TEST(ParticleTextureTest, LoadsEachNameOnceWhileFramesGoOn) {
    ParticleTextureRegistry registry;
    EXPECT_EQ(registry.FindSlot("fire_8x4.png"), -1);
    std::promise<void> disk;
    int loads = 0;
    registry.SetLoader(
        [&](const std::filesystem::path&, std::string&) {
            // Blocks until the test lets go, so the frames below can go on only if loading happens
            // on another thread. A promise gives out its future once, so a second load would
            // throw.
            disk.get_future().wait();
            return std::optional(TextureData{});
        },
        [&loads](TextureData&&, const std::string&) { return ++loads + 6; });
    for (int frame = 0; frame < 3; ++frame) {
        EXPECT_EQ(registry.FindSlot("fire_8x4.png"), -1);
        EXPECT_EQ(registry.FindSlot("no such file.png"), -1);
        // With false it must return at once: the loader can't finish before set_value is called
        // below.
        registry.LoadPending(false);
    }
    disk.set_value();
    // With true it waits for the loader and hands the texture on. The second call shows that
    // nothing is loaded again.
    registry.LoadPending(true);
    registry.LoadPending(true);
    EXPECT_EQ(registry.FindSlot("no such file.png"), -1);
    EXPECT_EQ(loads, 1);
    // The first upload returns 1 + 6, and that number is the slot.
    EXPECT_EQ(registry.FindSlot("fire_8x4.png"), 7);
}

// ---- Effect files --------------------------------------------------------------------------------------------------

TEST(EffectFileTest, NamesBecomeFileStems) {
    EXPECT_EQ(EffectFileStem("Spark Shower"), "spark_shower");
    // A run of other characters becomes one underscore, and none stays at either end. A name with
    // nothing left gets a stem all the same.
    EXPECT_EQ(EffectFileStem("Sparks & explosions!!"), "sparks_explosions");
    EXPECT_EQ(EffectFileStem("__Rain__"), "rain");
    EXPECT_EQ(EffectFileStem("&&&"), "effect");
}

TEST(EffectFileTest, ReadsWhatFitsAndKeepsTheDefaultsElsewhere) {
    TemporaryFolder folder;
    // Mixes good and bad values to show how far a bad one reaches. It costs no more than its own
    // field, and in the offset just the one number that is text.
    const auto effect = LoadEffectFile(folder.Write("a.effect.json", R"({"name": "A", "duration": 3, "emitters": [
        {"name": "E", "shape": "Ring", "offset": [1, "x", 3], "extent": [1, 2], "maxParticles": 250.9, "rate": "many",
         "blend": "additive", "dieOnGround": true,
         "subEmitters": [{"event": "Birth", "emitter": "E", "count": 2, "chance": 0.5, "inheritVelocity": 0.25}]},
        7]})"));
    ASSERT_TRUE(effect);
    EXPECT_EQ(effect->Name, "A");
    EXPECT_EQ(effect->Duration, 3);
    // The bare 7 isn't dropped but becomes an emitter with default values.
    ASSERT_EQ(effect->Emitters.size(), 2u);
    const ParticleEmitter& emitter = effect->Emitters[0];
    EXPECT_EQ(emitter.Shape, EmitterShape::Ring);
    EXPECT_EQ(emitter.Offset, (DirectX::XMFLOAT3{1, 0, 3}));
    // Two numbers are too few for an extent, so the whole default stays.
    EXPECT_EQ(emitter.Extent, ParticleEmitter{}.Extent);
    EXPECT_EQ(emitter.MaxParticles, 250);
    EXPECT_EQ(emitter.Rate, 20);
    // The name is written in lower case and matches no blend, so the default stays.
    EXPECT_EQ(emitter.Blend, ParticleBlend::Alpha);
    EXPECT_TRUE(emitter.Collide) << "what the first version of the format meant";
    EXPECT_EQ(emitter.OnCollision, CollisionResponse::Die);
    ASSERT_EQ(emitter.SubEmitters.size(), 1u);
    EXPECT_EQ(emitter.SubEmitters[0].Event, ParticleEvent::Birth);
    EXPECT_EQ(emitter.SubEmitters[0].InheritVelocity, 0.25f);
    EXPECT_EQ(effect->Emitters[1].Name, "Emitter");
}

TEST(EffectFileTest, RefusesBrokenFiles) {
    TemporaryFolder folder;
    // Broken JSON, a root that is no object, and versions that are too new, fractional or zero. A
    // file without a version still loads, as the test above shows.
    for (const char* text : {"", "[1]", "{\"version\": 3}", "{\"version\": 1.5}", "{\"version\": 0}", "{"})
        EXPECT_FALSE(LoadEffectFile(folder.Write("b.effect.json", text))) << text;
    EXPECT_FALSE(LoadEffectFile(folder / "missing.effect.json"));
}

TEST(EffectFileTest, LeavesValuesAsTheyAreButNotTheMemory) {
    TemporaryFolder folder;
    // Repeats one emitter text as often as asked, so limits on the whole effect can be reached
    // with little text.
    const auto load = [&](int emitters, const std::string& emitter) {
        std::string list = emitter;
        for (int i = 1; i < emitters; ++i) list += ", " + emitter;
        return LoadEffectFile(folder.Write("c.effect.json", "{\"version\": 2, \"emitters\": [" + list + "]}"));
    };
    const auto large = load(100, R"({"sizeEnd": 2000, "lifeMax": 9000, "wind": [0, -20000, 0], "maxParticles": 2500})");
    ASSERT_TRUE(large);
    ASSERT_EQ(large->Emitters.size(), 100u);
    EXPECT_EQ(large->Emitters[99].SizeEnd, 2000);
    EXPECT_EQ(large->Emitters[99].LifeMax, 9000);
    EXPECT_EQ(large->Emitters[99].Wind.y, -20000);
    // 100 emitters of 2500 come to 250000, just what the limit below allows in total, so nothing
    // is cut.
    EXPECT_EQ(large->Emitters[99].MaxParticles, 2500);

    const auto greedy = load(10, R"({"rate": 3e38, "burstCount": 2e9, "burstInterval": 1e-30, "maxParticles": 2e9,
        "speedMax": 3e38, "outwardSpeed": 3e38, "gravity": -3e38, "wind": [3e38, 3e38, 0], "sizeEnd": 3e38,
        "lifeMin": 3e38, "spin": 3e38, "emitLight": true, "lightIntensity": 3e38, "offset": [3e38, 3e38, 3e38]})");
    ASSERT_TRUE(greedy);
    ParticleEffectInstance instance;
    // 3e38 is close to the largest float, so adding the place to the offset already gives
    // infinity.
    for (int i = 0; i < 4; ++i) instance.Update(*greedy, {3e38f, 0, 0}, 0.05f);
    // Ten emitters ask for 2e9 particles each; together they get 250000.
    EXPECT_EQ(instance.ParticleCount(), 250000u);
    std::vector<ParticleDraw> draws;
    std::vector<Light> lights;
    instance.AppendDraws(*greedy, draws, lights);
    EXPECT_TRUE(lights.empty()) << "endless places and light would spread over the picture";
    // Whatever is drawn must be finite; an empty list would pass as well.
    for (const ParticleDraw& draw : draws)
        ASSERT_TRUE(std::isfinite(draw.Position.x + draw.Velocity.y + draw.Size + draw.Rotation));
}

TEST(EffectLibraryTest, FindsEffectsByAnySpelling) {
    EXPECT_EQ(BuiltInEffects().size(), 13u);
    for (const BuiltInEffect& builtIn : BuiltInEffects()) {
        const auto effect = LoadEffect(builtIn.Effect.Name);
        ASSERT_TRUE(effect);
        ParticleEffectInstance instance;
        // A full second gives slow or delayed effects time to show something.
        Advance(instance, *effect, 1);
        EXPECT_GT(instance.ParticleCount(), 0u) << builtIn.Effect.Name;
    }
    for (const char* name : {"Laser Burn", "Thruster Flame", "Footstep Dust", "Footstep Sand", "Footstep Mud",
                             "Footstep Splash", "Footstep Snow", "Footstep Rubble", "Ground Burst", "Wreck Fire"}) {
        const auto effect = LoadEffect(name);
        ASSERT_TRUE(effect);
        ParticleEffectInstance instance;
        // Six steps: these effects have to be visible almost at once.
        Advance(instance, *effect, 0.1f);
        EXPECT_GT(instance.ParticleCount(), 10u) << name;
    }
    // Capitals and the space at the end don't matter, as names are compared in a simpler form.
    const auto fireworks = LoadEffect("FIREWORKS ");
    ASSERT_TRUE(fireworks);
    EXPECT_EQ(fireworks->Emitters.size(), 3u);
    EXPECT_EQ(fireworks->Duration, 5);
    EXPECT_FALSE(LoadEffect("&"));
}

} // namespace
} // namespace Engine
