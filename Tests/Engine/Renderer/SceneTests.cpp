/*
 * Draws small scenes and judges the finished pictures, the statistics and the memory counts. A
 * test builds a SceneView, renders it for some frames so that temporal effects, streaming and late
 * statistics can settle, and then looks at a few places of the picture. Often the same scene is
 * drawn twice with one difference, so that the limits needn't know exact colours. The thread
 * count, the memory budget and the job system are global, so tests that set them put them back at
 * their end.
 */
#include "Engine/Renderer/SceneFixture.h"

#include "Core/Files.h"
#include "Platform/Direct3D12/SoftwareDevice.h"
#include "RHI/Device.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace Engine {
namespace {

using DirectX::XMFLOAT3;
using DirectX::XMFLOAT4;

constexpr XMFLOAT4 kRed{0.8f, 0.02f, 0.02f, 1}, kGreen{0.02f, 0.7f, 0.02f, 1}, kBlue{0.02f, 0.02f, 0.8f, 1};

// The channels are compared with each other, so shading and exposure matter little. Black is no
// colour here, because 0 > 0 fails.
bool IsRed(Pixel p) {
    return p.R > 2 * p.G && p.R > 2 * p.B;
}
bool IsGreen(Pixel p) {
    return p.G > 2 * p.R && p.G > 2 * p.B;
}
bool IsBlue(Pixel p) {
    return p.B > 1.5 * p.R && p.B > 1.5 * p.G;
}

RendererDesc WithoutRays() {
    RendererDesc desc;
    desc.NoRayTracing = true;
    return desc;
}

TEST(Scene, ShowsNearThingsBeforeFarOnesInTheirColours) {
    SceneRenderer renderer(320, 180, WithoutRays());
    SceneView view = LookAt({0, 1, -5}, {0, 1, 0});
    AddPart(view, kCubeMesh, {0, 1, 8}, {6, 6, 0.5f}, kGreen);
    AddPart(view, kCubeMesh, {0, 1, 0}, {1, 1, 1}, kRed);
    AddPart(view, kSphereMesh, {3, 1, 2}, {2, 2, 2}, kBlue);
    AddPart(view, kPlaneMesh, {0, -2, 0}, {100, 1, 100}, {0.3f, 0.3f, 0.3f, 1});
    // It stands right before the red cube and would hide it, so the red middle proves that the
    // flag works. It is also the one of five parts that the count of 4 leaves out.
    AddPart(view, kCubeMesh, {0, 1, -3}, {1, 1, 1}, kGreen).VisibleToCamera = false;
    for (int i = 0; i < 3; ++i) renderer->Render(view); // counts come back with the fourth frame
    const Picture picture = renderer.Draw(view);
    ASSERT_EQ(picture.Width, 320u);
    EXPECT_TRUE(IsRed(picture.At(0.5f, 0.5f)));
    // The red cube ends at about 0.42 from the top and the green wall behind it at about 0.33, so
    // 0.37 meets the wall just above the cube.
    EXPECT_TRUE(IsGreen(picture.At(0.5f, 0.37f)));
    EXPECT_TRUE(IsBlue(picture.At(0.72f, 0.5f)));
    const Pixel sky = picture.At(0.95f, 0.05f);
    EXPECT_GT(sky.B, 1.2 * sky.R);
    const Pixel ground = picture.At(0.1f, 0.95f);
    EXPECT_LT(ground.B, 1.4 * ground.R);
    EXPECT_EQ(renderer->GetStatistics().Drawn, 4u);
}

TEST(Scene, IsTheSameForAnyNumberOfThreads) {
    std::vector<std::uint8_t> first;
    for (const int threads : {1, 3, 8}) {
        SoftwareDevice::GetSettings().Threads = static_cast<UINT>(threads);
        // The calling thread works too, so one worker less than the wanted number is started. This
        // happens before the renderer exists.
        if (threads > 1) JobSystem::Start(threads - 1);
        {
            // The inner scope destroys the renderer before the job system stops.
            SceneRenderer renderer(320, 180, WithoutRays());
            SceneView view = LookAt({0, 6, -12}, {0, 5, 10});
            AddProvingGround(view);
            for (int i = 0; i < 200; ++i)
                view.Particles.push_back({{static_cast<float>(i % 20) - 10, 3, 5}, 1, {1, 1, 1}, 0.3f});
            // Light by way of probes, shadows and the last frame's picture.
            view.AtmosphereA = 1;
            view.IrradianceVolumes.push_back({1, {0, 2, 10}, {4, 2, 4}});
            view.ReflectionProbes.push_back({1, {0, 3, 10}, {20, 10, 20}});
            // Several frames, because probes and history feed each picture from earlier ones. A
            // difference in one frame would carry on into the last.
            for (int i = 0; i < 4; ++i) renderer->Render(view);
            const Picture picture = renderer.Draw(view);
            // The picture of a single thread is the measure for the others, which must match it
            // byte for byte.
            if (first.empty()) first = picture.Rgba;
            EXPECT_TRUE(picture.Rgba == first) << threads;
        }
        if (threads > 1) JobSystem::Stop();
    }
    // The setting is global and would otherwise stay at 8 for the tests that follow.
    SoftwareDevice::GetSettings().Threads = 0;
}

// Shots come and go in the middle of the list, among parts that look like them.
TEST(Scene, PartsKeepTheirPastWhenOthersComeAndGo) {
    SceneRenderer renderer(160, 90, WithoutRays());
    const MeshVertex corners[] = {{{-1, -1, 0}, {0, 0, -1}}, {{-1, 1, 0}, {0, 0, -1}}, {{1, 1, 0}, {0, 0, -1}}};
    const std::uint32_t indices[] = {0, 1, 2};
    const auto mesh = static_cast<std::int32_t>(renderer->CreateMesh(corners, indices, "Fine"));
    // Both levels have the same shape, so a wrong change of level doesn't show in the picture. The
    // Fading count below reveals it.
    const MeshLevel coarser[] = {{renderer->CreateMesh(corners, indices, "Coarse"), 0.5f}};
    renderer->SetMeshLods(static_cast<MeshHandle>(mesh), coarser);

    // Only the addresses matter. Three separate variables give three owners that stay the same
    // from frame to frame.
    const char land = 0, shot = 0, cabin = 0;
    const auto makeView = [&](bool fires) {
        SceneView view = LookAt({0, 1, -5}, {0, 1, 0});
        AddPart(view, kPlaneMesh, {0, 0, 0}, {100, 1, 100}, {0.35f, 0.33f, 0.26f, 1}, &land);
        // The shot lies behind the camera and casts no shadow, so it can't change the picture
        // itself. It goes into the list before the cabin's parts and shifts them by one, and what
        // changes then comes from parts matched with the wrong past.
        if (fires) AddPart(view, mesh, {0, 50, -60}, {0.1f, 0.1f, 4}, kRed, &shot).CastsShadows = false;
        for (const float distance : {2.0f, 200.0f}) AddPart(view, mesh, {3, 1, distance}, {1, 1, 1}, kGreen, &cabin);
        // Sizes repeat every three cubes and colours every five, so many neighbours look alike and
        // can't be told apart by looks alone.
        for (int i = 0; i < 24; ++i)
            AddPart(view, kCubeMesh,
                    {-1.5f + 0.6f * static_cast<float>(i % 6), 0.2f + 0.5f * static_cast<float>(i / 6), -3.6f},
                    {0.1f + 0.05f * static_cast<float>(i % 3), 0.3f, 0.1f},
                    {0.2f + 0.1f * static_cast<float>(i % 5), 0.3f, 0.5f, 1}, &cabin);
        view.Lights.push_back({.Position = {0, 4, -3}, .Color = {1, 1, 1}, .Intensity = 20, .Range = 10});
        return view;
    };
    for (const bool fires : {true, false}) {
        Picture before;
        // Sixteen frames without the change let the history settle. The very next frame is then
        // compared, before anything could fade away again.
        for (int i = 0; i < 16; ++i) before = renderer.Draw(makeView(!fires));
        const Picture after = renderer.Draw(makeView(fires));
        int changed = 0;
        // Counts channel values, not pixels, that moved by more than 8 steps. Fewer than 20 of 160
        // * 90 * 4 = 57600 may do so.
        for (std::size_t i = 0; i < after.Rgba.size(); ++i) changed += std::abs(after.Rgba[i] - before.Rgba[i]) > 8;
        EXPECT_LT(changed, 20);
        // Makes sure that the lamp is there at all. Without it the zero draws below would prove
        // nothing.
        EXPECT_GT(renderer->GetStatistics().LocalLightsShown, 0u);
        EXPECT_EQ(renderer->GetStatistics().LocalTileDraws, 0u);
        EXPECT_EQ(renderer->GetStatistics().Fading, 0u);
    }
}

TEST(Scene, SticksInAClosedCabinDisturbNoLamp) {
    SceneRenderer renderer(160, 90, WithoutRays());
    const auto countDraws = [&](float shelter) {
        for (int i = 0; i < 16; ++i) {
            SceneView view = LookAt({0, 1, -5}, {0, 1, 0});
            AddPart(view, kPlaneMesh, {0, 0, 0}, {100, 1, 100}, {0.35f, 0.33f, 0.26f, 1});
            // The stick moves 0.01 units in each frame, up to the last one. Counts arrive some
            // frames late, so it must not rest before they are read.
            AddPart(view, kCubeMesh, {0.01f * static_cast<float>(i), 1, -4}, {0.1f, 0.3f, 0.1f}, kRed).Shelter =
                shelter;
            view.Lights.push_back({.Position = {0, 4, -3}, .Color = {1, 1, 1}, .Intensity = 20, .Range = 10});
            renderer->Render(view);
        }
        return renderer->GetStatistics().LocalTileDraws;
    };
    EXPECT_EQ(countDraws(1), 0u);
    // The counterpart: the same movement without shelter has to redraw the lamp's shadow, else the
    // zero above would be worth nothing.
    EXPECT_GT(countDraws(0), 0u);
}

// Else smoke ends in a straight line where its sprite dips into the ground.
TEST(Scene, ParticlesThinOutTowardsWhatStandsBehindThem) {
    SceneRenderer renderer(160, 90, WithoutRays());
    const auto redness = [&](float distanceToWall, bool additive = false) {
        SceneView view = LookAt({0, 2, 0}, {0, 2, 10});
        // The centre at 11 and a depth of 2 put the front of the wall at 10, from where the
        // distance of the particle is measured.
        AddPart(view, kCubeMesh, {0, 2, 11}, {40, 40, 2}, {0.4f, 0.4f, 0.4f, 1});
        view.Particles.push_back({{0, 2, 10 - distanceToWall}, 3, {1, 0, 0}, 1});
        view.Particles.back().Blend = additive;
        renderer->Render(view);
        const Pixel middle = renderer.Draw(view).At(0.5f, 0.5f);
        // The wall is grey and gives about zero, so what remains is how strongly the red particle
        // covers it.
        return middle.R - middle.G;
    };
    const int free = redness(2), near = redness(0.3f), touching = redness(0.01f);
    EXPECT_GT(free, near + 20);
    EXPECT_GT(near, touching + 20);
    // Additive particles keep their strength close to a surface, so both distances must give
    // nearly the same.
    EXPECT_NEAR(redness(0.01f, true), redness(2, true), 20) << "a flash";
}

// Else the pilot sees nothing when the hull around him is hit.
TEST(Scene, GlowsRightBeforeTheEyeStaySmall) {
    SceneRenderer renderer(160, 90, WithoutRays());
    const auto countRed = [&](float distance, float emission) {
        SceneView view = LookAt({0, 2, 0}, {0, 2, 10});
        AddPart(view, kCubeMesh, {0, 2, 31}, {80, 80, 2}, {0.4f, 0.4f, 0.4f, 1});
        view.Particles.push_back({{0, 2, distance}, 2, {1, 0, 0}, 1});
        view.Particles.back().Emission = emission;
        renderer->Render(view);
        const Picture picture = renderer.Draw(view);
        int red = 0;
        // Counts pixels clearly redder than the grey wall, which measures the area that the glow
        // covers.
        for (std::size_t i = 0; i < picture.Rgba.size(); i += 4) red += picture.Rgba[i] > picture.Rgba[i + 1] + 40;
        return red;
    };
    const int near = countRed(3, 4), far = countRed(12, 4);
    EXPECT_GT(near, 0);
    // At a quarter of the distance the same sprite would cover about 16 times the area. A glow
    // must cover even less than the far one, so it has to shrink.
    EXPECT_LT(near, far);
    // Without emission the particle keeps its full size at the same place, so the limit is for
    // glows only.
    EXPECT_LT(4 * near, countRed(3, 0)) << "smoke";
}

// Every feature at once, over enough frames to come round to the first frame's memory. There are enough items to record
// them on several lists.
TEST(Scene, GivesTheDebugLayerNothingToSay) {
    JobSystem::Start(2);
    for (const bool rays : {false, true}) {
        RendererDesc desc;
        desc.NoRayTracing = !rays;
        SceneRenderer renderer(160, 90, desc);
        SceneView view = LookAt({0, 6, -12}, {0, 5, 10});
        AddProvingGround(view);
        AddPart(view, kSphereMesh, {0, 3, 0}, {2, 2, 2}, {1, 1, 1, 1}).Ior = 1.5f;
        view.IrradianceVolumes.push_back({1, {0, 2, 10}, {4, 2, 4}});
        view.ReflectionProbes.push_back({1, {0, 3, 10}, {20, 10, 20}});
        RendererSettings settings = renderer->GetSettings();
        settings.CheckOcclusion = true;
        settings.RayTracing.Reflections = settings.RayTracing.GlobalIllumination = false;
        renderer->ApplySettings(settings);
        for (int i = 0; i < 400; ++i)
            AddPart(view, kCubeMesh, {static_cast<float>(i % 20) - 10, 1, 20 + static_cast<float>(i) * 0.1f}, {1, 1, 1},
                    kRed);
        // The range begins after the ground at index 0 and ends among the parts of the figures, so
        // static and moving items both occur.
        view.StaticFirst = 1;
        view.StaticCount = 200;
        view.Particles.resize(50, {{0, 5, 5}, 1, {1, 0.5f, 0}, 0.5f});
        Decal& decal = view.Decals.emplace_back();
        decal.Width = decal.Height = 4;
        const std::uint8_t pixels[16] = {255, 255, 255, 255};
        view.Items[0].Texture = static_cast<std::int32_t>(renderer->QueueTexture(
            {TextureKind::Rgba8, true, GenerateMips(pixels, 2, 2, true)}, "White", TextureResidency::Resident));
        for (int frame = 0; frame < 6; ++frame) {
            // Resizing in the middle replaces the targets while earlier frames may still use the
            // old ones.
            if (frame == 3) renderer->Resize(200, 120);
            // From here on the particle work has nothing to do, a case that must not upset the
            // debug layer either.
            if (frame == 4) view.Particles.clear();
            renderer.Draw(view);
        }
        EXPECT_TRUE(renderer->GetDevice().GetInfo().DebugLayer) << "whose messages fail any test";
        EXPECT_EQ(renderer->SupportsRayTracing(), rays);
        EXPECT_GT(renderer->GetStatistics().Drawn, 400u);
    }
    JobSystem::Stop();
}

/// 2048 texels wide. The device keeps both kinds in the same form.
TextureData LargeTexture(TextureKind kind) {
    const std::vector<std::uint8_t> pixels(std::size_t{2048} * 2048 * 4, 200);
    TextureData data{kind, false, GenerateMips(pixels, 2048, 2048, false)};
    // Cuts each level to the size that its kind needs. The largest one takes 16 MB as Rgba8 and 2
    // MB as Bc1. The bytes are no real Bc1 picture, which is enough for tests of sizes.
    for (TextureLevel& level : data.Levels) level.Bytes.resize(TextureLevelBytes(kind, level.Width, level.Height));
    return data;
}

TEST(Scene, StreamsTexturesWithinTheMemoryBudget) {
    for (const TextureKind kind : {TextureKind::Rgba8, TextureKind::Bc1}) {
        SceneRenderer renderer(160, 90, WithoutRays());
        const TextureData data = LargeTexture(kind);
        SceneView view = LookAt({0, 0, -0.1f}, {0, 0, 1});
        // The front faces lie at 0.401 - 0.5 = -0.099, a thousandth before the eye at -0.1. So
        // near, the textures are wanted at their full size, and any smaller one is due to the
        // memory.
        for (int i = 0; i < 6; ++i)
            AddPart(view, kCubeMesh, {static_cast<float>(i) * 0.1f, 0, 0.401f}, {1, 1, 1}, {1, 1, 1, 1}).Texture =
                static_cast<std::int32_t>(
                    renderer->CreateTexture(TextureData(data), "Wall", TextureResidency::Streamed));

        // Each budget is told to the renderer, which follows within some frames.
        const auto settle = [&](std::uint64_t budget) {
            SoftwareDevice::SetMemoryBudget(budget);
            for (int i = 0; i < 12; ++i) renderer->Render(view);
            return renderer->GetMemoryStatistics();
        };
        const MemoryStatistics ample = settle(4ull << 30);
        EXPECT_EQ(ample.StreamedTextures, 6u);
        EXPECT_EQ(ample.TexturesBelowFull, 0u);
        const MemoryStatistics tight = settle(200ull << 20);
        EXPECT_GT(tight.TexturesBelowFull, 0u);
        EXPECT_LT(tight.Textures, ample.Textures * 3 / 4);
        const MemoryStatistics again = settle(4ull << 30);
        EXPECT_EQ(again.TexturesBelowFull, 0u);
        // The largest level was gone under the tight budget, so at least one must have been loaded
        // again.
        EXPECT_GE(again.LoadedBytes, TextureLevelBytes(kind, 2048, 2048));
        EXPECT_GT(again.StreamingMillisecondsSum, 0);
        // Zero takes the set budget away. It is global and would otherwise reach the next tests.
        SoftwareDevice::SetMemoryBudget(0);
    }
}

TEST(Scene, TexturesKeepToTheirQualityAndTheirPool) {
    SceneRenderer renderer(160, 90, WithoutRays());
    const TextureData data = LargeTexture(TextureKind::Rgba8);
    SceneView view = LookAt({0, 0, -0.1f}, {0, 0, 1});
    const auto add = [&] {
        const std::uint64_t before = renderer->QueryVideoMemory().Usage;
        AddPart(view, kCubeMesh, {0, 0, 0.401f}, {1, 1, 1}, {1, 1, 1, 1}).Texture =
            static_cast<std::int32_t>(renderer->CreateTexture(TextureData(data), "Wall", TextureResidency::Streamed));
        for (int i = 0; i < 4; ++i) renderer.Draw(view); // waits for the GPU, which may still hold what it copied from
        // What the new texture added to the memory in use, in whole megabytes.
        return (renderer->QueryVideoMemory().Usage - before) >> 20;
    };
    // A pool of 0 megabytes sets no limit of its own, as the steps below with full quality show.
    const auto settle = [&](std::uint32_t percent, std::uint64_t poolMegabytes) {
        RendererSettings settings = renderer->GetSettings();
        settings.GpuDrivenDrawing = false; // takes memory too
        settings.Textures.ResolutionPercent = percent;
        settings.Textures.PoolBytes = poolMegabytes << 20;
        renderer->ApplySettings(settings);
        for (int i = 0; i < 12; ++i) renderer->Render(view);
        return renderer->GetMemoryStatistics().Textures >> 20;
    };
    settle(50, 0);
    // With all levels a texture takes 16 * 4 / 3, about 21.3 MB. Without the largest it is about
    // 5.3 MB, so 8 tells the two apart.
    for (int i = 0; i < 4; ++i) EXPECT_LT(add(), 8u) << "without the largest level";
    // Four textures make about 85 MB in full and about 21 MB at half the resolution. The steps go
    // up and down to show that the setting also works on textures already loaded.
    EXPECT_GT(settle(100, 0), 80u);
    EXPECT_LT(settle(50, 0), 32u);
    EXPECT_GT(settle(100, 0), 80u);
    EXPECT_LE(settle(100, 40), 40u);
}

// Temporal anti-aliasing makes up for the smaller picture, and reads the same levels for it.
TEST(Scene, TexturesStayAsFineAtHalfTheRenderSize) {
    SceneRenderer renderer(320, 180, WithoutRays());
    // The front of the cube is 0.9 units away and spans about 143 of the 180 rows. 512 texels are
    // more than that needs, so the level depends on the render size.
    SceneView view = LookAt({0, 0, -0.9f}, {0, 0, 0});
    const std::vector<std::uint8_t> pixels(std::size_t{512} * 512 * 4, 200);
    AddPart(view, kCubeMesh, {0, 0, 0.5f}, {1, 1, 1}, {1, 1, 1, 1}).Texture =
        static_cast<std::int32_t>(renderer->CreateTexture(
            {TextureKind::Rgba8, false, GenerateMips(pixels, 512, 512, false)}, "Wall", TextureResidency::Streamed));
    const auto settle = [&](float scale, bool taa) {
        RendererSettings settings = renderer->GetSettings();
        settings.Post.RenderScale = scale;
        settings.Post.Taa = taa;
        renderer->ApplySettings(settings);
        for (int i = 0; i < 6; ++i) renderer->Render(view);
        return renderer->GetMemoryStatistics().Textures;
    };
    const std::uint64_t full = settle(1, true);
    EXPECT_EQ(settle(0.5f, true), full);
    // Without temporal anti-aliasing nothing makes up for the smaller picture, and coarser levels
    // do. This also shows that the scale has an effect at all.
    EXPECT_LT(settle(0.5f, false), full);
}

// Each save of a model in a running game brings its textures and materials anew.
TEST(Scene, GivesTheMemoryOfReleasedTexturesBackAfterTheirLastFrame) {
    SceneRenderer renderer(64, 36, WithoutRays());
    RendererSettings settings = renderer->GetSettings();
    settings.GpuDrivenDrawing = false; // takes memory too
    renderer->ApplySettings(settings);
    // The second view is copied before the wall is added, so it stays empty and uses none of the
    // textures.
    SceneView view = LookAt({0, 0, -2}, {0, 0, 0}), empty = view;
    GreyboxPart& wall = AddPart(view, kCubeMesh, {0, 0, 0}, {2, 2, 2}, {1, 1, 1, 1});
    // Does what loading a model does: queues a texture of one colour, makes a material with it and
    // gives that to the wall. Nothing is uploaded before the next frame.
    const auto add = [&](std::vector<std::uint8_t> colour) {
        std::vector<std::uint8_t> pixels;
        for (int i = 0; i < 512 * 512; ++i) pixels.insert(pixels.end(), colour.begin(), colour.end());
        MaterialData material;
        material.BaseColorTexture = renderer->QueueTexture(
            {TextureKind::Rgba8, true, GenerateMips(pixels, 512, 512, true)}, "Wall", TextureResidency::Streamed);
        wall.Material = renderer->AddMaterial(material);
        return material.BaseColorTexture;
    };
    const auto settle = [&] {
        for (int i = 0; i < 4; ++i) renderer.Draw(empty); // waits for the GPU, which keeps what it still works with
        return renderer->QueryVideoMemory().Usage;
    };

    // Measured after some empty frames, so that the renderer's own targets are already part of it.
    const std::uint64_t before = settle();
    for (int save = 0; save < 4; ++save) {
        const std::uint32_t texture = add({220, 10, 10, 255});
        const std::int32_t material = wall.Material;
        EXPECT_TRUE(IsRed(renderer.Draw(view).At(0.5f, 0.5f)));
        renderer->Render(view);       // still at work when its texture goes
        for (int i = 0; i < 2; ++i) { // the second time says nothing new
            renderer->ReleaseMaterial(material);
            renderer->ReleaseTexture(texture);
        }
        const std::uint32_t next = add({10, 200, 10, 255});
        // The freed numbers are used again at once, though the GPU may still read the old texture.
        // The memory must therefore wait for the last frame while the handle doesn't.
        EXPECT_EQ(next, texture);
        EXPECT_EQ(wall.Material, material);
        if (save % 2) { // every other time it goes before its upload
            EXPECT_TRUE(IsGreen(renderer.Draw(view).At(0.5f, 0.5f)));
        }
        renderer->ReleaseMaterial(wall.Material);
        renderer->ReleaseTexture(next);
        // The wall still names the released material here. It may look like anything but the
        // texture that has gone.
        EXPECT_FALSE(IsGreen(renderer.Draw(view).At(0.5f, 0.5f)));
    }
    // One texture with its levels takes about 1.3 MB, so even a single one left behind would
    // exceed this limit.
    EXPECT_LT(settle(), before + (1 << 20));
}

TEST(Scene, RaysCastShadowsAndFindMirrors) {
    SceneRenderer renderer(320, 180);
    ASSERT_TRUE(renderer->SupportsRayTracing());
    SceneView view = LookAt({0, 8, -8}, {0, 0, 0});
    view.SunDirection = {0, 1, 0};
    AddPart(view, kPlaneMesh, {0, 0, 0}, {100, 1, 100}, {0.5f, 0.5f, 0.5f, 1});

    // While no effect sends rays, a new mesh costs nothing for them. It casts its shadow all the same once one does.
    const RendererSettings settings = renderer->GetSettings();
    RendererSettings without = settings;
    // Every effect that could send rays is off, else one of them would ask for the structures.
    without.RayTracing.Shadows = without.RayTracing.AmbientOcclusion = without.RayTracing.GlobalIllumination =
        without.RayTracing.Reflections = without.RayTracing.Refraction = false;
    const auto countStructures = [&] {
        without.Textures.Streaming = !without.Textures.Streaming; // brings the statistics up to date
        renderer->ApplySettings(without);
        return renderer->GetMemoryStatistics().AccelerationStructures;
    };
    const std::uint64_t before = countStructures();
    const MeshVertex corners[] = {{{-0.5f, 0, -0.5f}}, {{-0.5f, 0, 0.5f}}, {{0.5f, 0, 0.5f}}, {{0.5f, 0, -0.5f}}};
    const std::uint32_t indices[] = {0, 1, 2, 0, 2, 3};
    const auto roof = static_cast<std::int32_t>(renderer->QueueMesh(corners, indices, "Roof"));
    renderer->Render(view);
    EXPECT_EQ(countStructures(), before);
    // Back to the settings with rays. The roof came while they were off, so its structure has to
    // be made now.
    renderer->ApplySettings(settings);

    const Picture open = renderer.Draw(view);
    // The roof lies far above the camera and out of the picture, so only its shadow can show. It
    // reaches from -3 to 3 along x, with the sun straight above.
    AddPart(view, roof, {0, 30, 0}, {6, 1, 6}, kRed).DoubleSided = true;
    // Without the cut, temporal effects would mix the picture without shadow into this one.
    view.CameraCut = true;
    const Picture shaded = renderer.Draw(view);
    EXPECT_LT(shaded.At(0.5f, 0.5f).G, open.At(0.5f, 0.5f).G * 0.8);
    // The left edge shows ground about 12.7 units from the middle, far outside the roof. It must
    // stay as bright as before, so the scene hasn't just become darker.
    EXPECT_NEAR(shaded.At(0.05f, 0.5f).G, open.At(0.05f, 0.5f).G, 8);
}

// In a small picture the coarse mesh that is drawn lies farther beneath the fine one that rays meet.
TEST(Scene, SmoothThingsCastNoShadowOnThemselves) {
    SceneRenderer renderer(160, 90);
    RendererSettings settings = renderer->GetSettings();
    // Anything else that darkens or smooths the picture is off, so the two pictures differ by
    // nothing but the traced shadows.
    settings.Post.Taa = settings.ShadowMaps.Enabled = settings.RayTracing.SoftShadows =
        settings.RayTracing.AmbientOcclusion = settings.RayTracing.GlobalIllumination = false;
    SceneView view = LookAt({0, 0, -9}, {0, 0, 0});
    // The vector has length 1 and points to the sun, which stands behind the eye, above and to the
    // right.
    view.SunDirection = {0.48f, 0.36f, -0.8f};
    AddPart(view, kSphereMesh, {0, 0, 0}, {9, 9, 9}, {0.5f, 0.5f, 0.5f, 1});
    Picture pictures[2];
    for (const bool shadows : {false, true}) {
        settings.RayTracing.Shadows = shadows;
        renderer->ApplySettings(settings);
        pictures[shadows] = renderer.Draw(view);
    }
    // This part of the ball faces the sun: the point turned straight to it shows at about 0.66,
    // 0.29. Nothing stands in between, so turning shadows on must change nothing here.
    for (float y = 0.2f; y < 0.6f; y += 0.02f)
        for (float x = 0.45f; x < 0.65f; x += 0.01f)
            ASSERT_NEAR(pictures[1].At(x, y).G, pictures[0].At(x, y).G, 4) << x << ' ' << y;
}

/// How much the pixels of a film go to and fro, each two frames in a row.
double MeasureFlicker(const std::vector<Picture>& film) {
    double sum = 0;
    for (std::size_t i = 1; i < film[0].Rgba.size(); i += 4) {
        int last = 0;
        for (std::size_t f = 2; f < film.size(); ++f) {
            const int a = film[f - 1].Rgba[i] - film[f - 2].Rgba[i], b = film[f].Rgba[i] - film[f - 1].Rgba[i];
            // A negative product means that the pixel went one way and then the other.
            const int flip = a * b < 0 ? std::min(std::abs(a), std::abs(b)) : 0;
            if (std::min(flip, last) > 5) sum += std::min(flip, last);
            last = flip;
        }
    }
    return sum / static_cast<double>(film.size());
}

// The eye follows a walker over open ground towards a wall with rails on it, thinner than a pixel.
TEST(Scene, WalkingLeavesThePictureStill) {
    for (const float scale : {1.0f, 0.5f}) {
        SceneRenderer renderer(320, 180, {.NoRayTracing = true});
        RendererSettings settings = renderer->GetSettings();
        settings.DynamicResolution.Enabled = scale < 1;
        settings.DynamicResolution.FixedScale = scale;
        // Both change the picture by themselves while the camera moves and would be counted as
        // flicker.
        settings.Post.MotionBlur = settings.Post.AutoExposure = false;
        renderer->ApplySettings(settings);
        std::vector<Picture> film;
        for (int i = 0; i < 40; ++i) {
            const float z = 0.05f * static_cast<float>(i);
            // Eye, target and walker advance together by 0.05 units a frame. The walker stays in
            // place on the screen while the ground slides past.
            SceneView view = LookAt({0, 10, z}, {0, 8, z + 10});
            view.SunDirection = {0.5f, 0.6f, -0.5f};
            AddPart(view, kPlaneMesh, {0, 0, 0}, {3000, 1, 3000}, {0.6f, 0.58f, 0.55f, 1});
            AddPart(view, kCubeMesh, {0, 4, z + 9}, {2, 4, 2}, {0.1f, 0.14f, 0.05f, 1});
            AddPart(view, kCubeMesh, {60, 9, 300}, {120, 18, 20}, {0.3f, 0.29f, 0.26f, 1});
            // About 290 units away a row of the full picture covers some 2.3 units, so a rail of
            // 0.2 fills less than a tenth of it.
            for (const float height : {20.0f, 25.0f, 30.0f})
                AddPart(view, kCubeMesh, {60, height, 292}, {120, 0.2f, 0.2f}, {0.1f, 0.1f, 0.1f, 1});
            Picture picture = renderer.Draw(view);
            // The first ten frames are left out, because the history is still building up.
            if (i >= 10) film.push_back(std::move(picture));
        }
        EXPECT_LT(MeasureFlicker(film), scale < 1 ? 135 : 110) << scale;
    }
}

TEST(Scene, GlassOfEitherKindBundlesTheSun) {
    SceneRenderer renderer(160, 90);
    MaterialData glass;
    glass.Transmission = 0.9f;
    const std::int32_t material = renderer->AddMaterial(glass);
    // Glass comes either from the part's own index of refraction or from a material that lets
    // light through. Here -1 stands for no material, and an index of 0 leaves the decision to the
    // material.
    const auto countPhotons = [&](float ior, std::int32_t surface) {
        SceneView view = LookAt({0, 6, -6}, {0, 0, 0});
        AddPart(view, kPlaneMesh, {0, 0, 0}, {100, 1, 100}, {0.5f, 0.5f, 0.5f, 1});
        GreyboxPart& ball = AddPart(view, kSphereMesh, {0, 2, 0}, {2, 2, 2}, {1, 1, 1, 1});
        ball.Ior = ior;
        ball.Material = surface;
        // The count comes back some frames late, so a single frame would not show it.
        for (int i = 0; i < 8; ++i) renderer->Render(view);
        return renderer->GetStatistics().CausticPhotons;
    };
    EXPECT_GT(countPhotons(1.5f, -1), 1000u);
    EXPECT_GT(countPhotons(0, material), 1000u);
}

/// A glass ball over a plane, under a sun that stands right above it.
SceneView BurningGlass(XMFLOAT3 eye, float height) {
    SceneView view = LookAt(eye, {0, 0, 0});
    view.SunDirection = {0, 1, 0};
    AddPart(view, kPlaneMesh, {0, 0, 0}, {100, 1, 100}, {0.5f, 0.5f, 0.5f, 1});
    AddPart(view, kSphereMesh, {0, height, 0}, {2, 2, 2}, {1, 1, 1, 1}).Ior = 1.5f;
    return view;
}

// The count of the photons lies beside what they brought to each pixel, and grows for as long as the game runs.
TEST(Scene, CountedPhotonsShineInNoPictureOfAnotherSize) {
    SceneRenderer renderer(160, 90);
    RendererSettings settings = renderer->GetSettings();
    // Both would smooth a wrong bright pixel away before the test could see it.
    settings.Post.Taa = settings.RayTracing.Denoise = false;
    settings.DynamicResolution.Enabled = true;
    settings.DynamicResolution.FixedScale = 0.5f;
    renderer->ApplySettings(settings);
    const SceneView view = BurningGlass({0, 6, -6}, 2);
    // Many frames at half size let the count grow large before the size changes.
    for (int i = 0; i < 40; ++i) renderer->Render(view);
    settings.DynamicResolution.FixedScale = 1;
    renderer->ApplySettings(settings);
    // The very first frame at the new size is the one in which old contents could show.
    const Picture picture = renderer.Draw(view);
    // Compares the left edge with the ground a little further in. A step of 0.01 is 0.89 of a row
    // in a picture of 90, so no row is skipped on the way down.
    for (float y = 0; y <= 1; y += 0.01f) EXPECT_NEAR(picture.At(0, y).R, picture.At(0.1f, y).R, 20) << y;
}

// One pixel with more light than the targets hold would spread over the picture and never go.
TEST(Scene, BurningGlassesLeaveThePictureWhole) {
    SceneRenderer renderer(64, 36);
    RendererSettings settings = renderer->GetSettings();
    // An automatic exposure would adapt to the glaring sun and hide the result, so it is fixed at
    // a low value.
    settings.Post.AutoExposure = false;
    settings.Post.ManualExposure = -9;
    renderer->ApplySettings(settings);
    SceneView view = BurningGlass({0, 8, -6}, 1.5f);
    view.SunIntensity = 1e4f;
    for (int i = 0; i < 8; ++i) renderer->Render(view);
    // A place in the corner, far from the bundled light. It must still be lit after the broken
    // values had several frames to spread.
    EXPECT_GT(renderer.Draw(view).At(0.1f, 0.9f).G, 50);
}

TEST(Scene, BendsSkinnedMeshes) {
    SceneRenderer renderer(160, 90, WithoutRays());
    const MeshVertex corners[] = {
        {{-1, -1, 0}, {0, 0, -1}}, {{-1, 1, 0}, {0, 0, -1}}, {{1, 1, 0}, {0, 0, -1}}, {{1, -1, 0}, {0, 0, -1}}};
    const std::uint32_t indices[] = {0, 1, 2, 0, 2, 3};
    // All four corners follow joint 1 with full weight, so joint 0 has no say.
    const std::vector<MeshSkin> skin(4, {{1, 0, 0, 0}, {1, 0, 0, 0}});
    const MeshHandle mesh = renderer->CreateSkinnedMesh(corners, indices, skin, "Flag");
    SceneView view = LookAt({0, 0, -5}, {0, 0, 0});
    AddPart(view, static_cast<std::int32_t>(mesh), {0, 0, 0}, {1, 1, 1}, kRed);
    EXPECT_TRUE(IsRed(renderer.Draw(view).At(0.5f, 0.5f)));

    DirectX::XMFLOAT4X4 joints[2];
    DirectX::XMStoreFloat4x4(&joints[0], DirectX::XMMatrixIdentity());
    DirectX::XMStoreFloat4x4(&joints[1], DirectX::XMMatrixTranslation(3, 0, 0));
    renderer->SkinMesh(mesh, joints);
    const Picture moved = renderer.Draw(view);
    EXPECT_FALSE(IsRed(moved.At(0.5f, 0.5f)));
    // Three units to the right at a distance of 5 the flag covers x from 2 to 4. The place 0.72
    // looks at about 2.7, while the middle is left free.
    EXPECT_TRUE(IsRed(moved.At(0.72f, 0.5f)));
}

TEST(Scene, DrawsCoarserMeshesFarAway) {
    SceneRenderer renderer(160, 90, WithoutRays());
    const MeshVertex corners[] = {{{-1, -1, 0}, {0, 0, -1}}, {{-1, 1, 0}, {0, 0, -1}}, {{1, 1, 0}, {0, 0, -1}}};
    // The fine mesh holds the same triangle twice. Both levels look the same, and the count of
    // triangles tells which one was drawn.
    const std::uint32_t fine[] = {0, 1, 2, 0, 1, 2}, coarse[] = {0, 1, 2};
    const MeshHandle mesh = renderer->CreateMesh(corners, fine, "Fine"),
                     low = renderer->CreateMesh(corners, coarse, "Coarse");
    // The last two levels name a built-in mesh and the mesh itself. Neither may be drawn as a
    // coarser level: a cube would show in the count of triangles.
    const MeshLevel levels[] = {{low, 0.05f}, {kCubeMesh, 1}, {mesh, 1}};
    renderer->SetMeshLods(mesh, levels);
    for (const float distance : {3.0f, 60.0f}) {
        SceneView view = LookAt({0, 0, -distance}, {0, 0, 0});
        view.CameraCut = true;
        AddPart(view, static_cast<std::int32_t>(mesh), {0, 0, 0}, {1, 1, 1}, kRed);
        // Enough frames for the change of level to end and for its counts to come back.
        for (int i = 0; i < 40; ++i) renderer->Render(view);
        EXPECT_EQ(renderer->GetStatistics().Triangles, distance < 10 ? 2u : 1u);
        EXPECT_EQ(renderer->GetStatistics().LowerLod, distance < 10 ? 0u : 1u);
    }

    // Its handle comes back once no frame needs the mesh, and the built-in ones never go.
    renderer->ReleaseMesh(mesh);
    renderer->ReleaseMesh(mesh);
    renderer->ReleaseMesh(kCubeMesh);
    SceneView view = LookAt({0, 0, -3}, {0, 0, 0});
    AddPart(view, kCubeMesh, {0, 0, 0}, {1, 1, 1}, kRed);
    for (int i = 0; i < 4; ++i) EXPECT_TRUE(IsRed(renderer.Draw(view).At(0.5f, 0.5f)));
    // Handles are given in rising order, so one that is not above the last shows that a released
    // number is used again.
    EXPECT_LE(renderer->CreateMesh(corners, fine, "Next"), low);
}

// Models of others come with all kinds of normals and tangents. One undefined pixel would spread over the picture.
TEST(Scene, ShowsSurfacesWithoutDirections) {
    SceneRenderer renderer(64, 36, WithoutRays());
    MaterialData material;
    material.BaseColorFactor = kRed;
    // The single texel tilts the normal, so the tangent really enters the shading.
    material.NormalTexture =
        renderer->CreateTexture({TextureKind::Rgba8, false, {{1, 1, {180, 128, 220, 255}}}}, "Normals");
    const std::int32_t index = renderer->AddMaterial(material);
    for (const XMFLOAT3 normal : {XMFLOAT3{0, 0, -1}, XMFLOAT3{0, 0, 0}}) {
        // This tangent is parallel to the first normal, so their cross product is zero and can't
        // be normalised. The second normal has no length at all.
        const XMFLOAT4 tangent{0, 0, 1, 1};
        const MeshVertex corners[] = {{{-2, -1, 0}, normal, {0, 0}, tangent},
                                      {{0, 3, 0}, normal, {0, 1}, tangent},
                                      {{2, -1, 0}, normal, {1, 1}, tangent}};
        const std::uint32_t indices[] = {0, 1, 2};
        SceneView view = LookAt({0, 0, -3}, {0, 0, 0});
        AddPart(view, static_cast<std::int32_t>(renderer->CreateMesh(corners, indices, "Triangle")), {0, 0, 0},
                {1, 1, 1}, kRed)
            .Material = index;
        EXPECT_TRUE(IsRed(renderer.Draw(view).At(0.5f, 0.5f))) << normal.z;
    }
}

TEST(Scene, DrawsOddSizesWholeOrAtHalfTheirSize) {
    SceneRenderer renderer(321, 181, WithoutRays());
    const SceneView view = LookAt({0, 1, -5}, {0, 1, 0});
    for (const float scale : {1.0f, 0.5f}) {
        RendererSettings settings = renderer->GetSettings();
        settings.Post.RenderScale = scale;
        renderer->ApplySettings(settings);
        testing::internal::CaptureStdout();
        testing::internal::CaptureStderr();
        renderer->Render(view);
        const std::string log = testing::internal::GetCapturedStdout() + testing::internal::GetCapturedStderr();
        EXPECT_THAT(log, testing::HasSubstr("Upscaler: Temporal")) << scale;
        // Half of 321 is cut to 160.
        EXPECT_EQ(renderer->GetStatistics().RenderWidth, scale < 1 ? 160u : 321u);
    }
}

/// The effects that have targets of their own sizes.
void AddScreenEffects(Renderer& renderer) {
    RendererSettings settings = renderer.GetSettings();
    settings.Ssao.Enabled = settings.Ssr.Enabled = true;
    renderer.ApplySettings(settings);
}

TEST(Scene, DrawsAFewPixelsWithEveryEffect) {
    SceneRenderer renderer(3, 3, WithoutRays());
    AddScreenEffects(*renderer);
    // Halving a side of 1 must not lead to a target without texels, which Direct3D refuses. The
    // long narrow sizes test width and height on their own.
    for (const auto& [width, height] : {std::pair{1, 1}, {2, 2}, {2, 1}, {1, 30}, {3, 1}}) {
        renderer->Resize(width, height);
        EXPECT_NO_THROW(renderer->Render(LookAt({0, 1, -5}, {0, 1, 0}))) << width << " x " << height;
    }
}

TEST(Scene, AWindowThatGrowsTallerKeepsItsLight) {
    SceneView view = LookAt({0, 6, -12}, {0, 5, 10});
    AddProvingGround(view);
    std::vector<Picture> pictures;
    // One renderer starts low and grows, the other has the final height from the start and serves
    // as the measure.
    for (const std::uint32_t height : {30u, 90u}) {
        SceneRenderer renderer(160, height, WithoutRays());
        AddScreenEffects(*renderer);
        renderer->Render(view);
        renderer->Resize(160, 90);
        // Time for history of the old size to fade, so that only a lasting difference counts.
        for (int frame = 0; frame < 20; ++frame) renderer->Render(view);
        pictures.push_back(renderer.Draw(view));
    }
    double difference = 0;
    for (std::size_t i = 0; i < pictures[0].Rgba.size(); ++i)
        difference += std::abs(pictures[0].Rgba[i] - pictures[1].Rgba[i]);
    // On average a channel may differ by less than one of its 255 steps.
    EXPECT_LT(difference / static_cast<double>(pictures[0].Rgba.size()), 1);
}

TEST(Scene, SavesScreenshotsAndGraphDumps) {
    const std::filesystem::path folder = std::filesystem::temp_directory_path() / "renderer-captures";
    // Files left by an earlier run would let the test pass without anything being written. The
    // folders a and b are not made here, so the renderer has to create them.
    std::filesystem::remove_all(folder);
    SceneRenderer renderer(64, 32, WithoutRays());
    renderer->RequestScreenshot(folder / "a" / "shot.png", false);
    renderer->RequestGraphDump(folder / "b" / "frame.txt");
    renderer->Render(LookAt({0, 1, -5}, {0, 1, 0}));
    EXPECT_FALSE(renderer->IsScreenshotPending());
    // A missing file gives an empty text and thus a failed check, not an exception.
    EXPECT_THAT(ReadFile(folder / "a" / "shot.png").value_or(""), testing::StartsWith("\x89PNG"));
    EXPECT_THAT(ReadFile(folder / "b" / "frame.txt").value_or(""), testing::HasSubstr("Tonemap + final [timed]"));
    EXPECT_THAT(ReadFile(folder / "b" / "frame.dot").value_or(""), testing::StartsWith("digraph RenderGraph"));

    // A file that can't be written is reported, not thrown.
    renderer->RequestScreenshot("/dev/null/shot.png", false);
    renderer->Render(LookAt({0, 1, -5}, {0, 1, 0}));
    std::filesystem::remove_all(folder);
}

TEST(Scene, ALostDeviceEndsTheFrameWithAnError) {
    SceneRenderer renderer(64, 32, WithoutRays());
    const SceneView view = LookAt({0, 1, -5}, {0, 1, 0});
    renderer->Render(view);
    SoftwareDevice::RemoveDevices(DXGI_ERROR_DEVICE_HUNG);
    EXPECT_THROW(
        {
            for (int i = 0; i < 4; ++i) renderer->Render(view);
        },
        std::runtime_error);
}

} // namespace
} // namespace Engine
