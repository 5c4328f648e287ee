/*
 * These tests draw small scenes with the renderer and judge the pictures that come back by a few
 * chosen pixels, by the mean difference of two pictures or by how soft their edges are. Many
 * compare two pictures that differ in one setting or one object, so that the expectation is
 * relative. Settings are copied from the renderer, changed and handed back with ApplySettings, and
 * frames are rendered without being looked at wherever an effect gathers over time. History,
 * probes and exposure carry over from frame to frame, so the order of draws within a test matters.
 * The tests of HDR output listen at the software device's shared settings instead and put these
 * back at the end.
 */
#include "Engine/Renderer/SceneFixture.h"

#include "Platform/Direct3D12/SoftwareDevice.h"
#include "Renderer/UIRenderer.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <immintrin.h>

namespace Engine {
namespace {

using DirectX::XMFLOAT3;

// Tests that pass this check shadow maps, screen-space effects and probes. With a plain
// RendererDesc, or none, the renderer may trace rays instead.
RendererDesc WithoutRays() {
    RendererDesc desc;
    desc.NoRayTracing = true;
    return desc;
}

/// Nothing but the light on the surfaces: no exposure that follows it, no glow, no darker corners.
RendererSettings PlainPost(RendererSettings settings) {
    // The settings came in by value, so nothing changes for the caller or the renderer until the
    // result goes to ApplySettings.
    RenderSettings& post = settings.Post;
    // Several of these mix neighbouring pixels or earlier frames, which would carry light from one
    // measured point to another.
    post.Taa = post.Bloom = post.AutoExposure = post.MotionBlur = post.Vignette = post.Sharpen = false;
    settings.Ssao.Enabled = false;
    return settings;
}

// The mean is taken over all four channels, so a change in green alone counts for a quarter of its
// size: 8 levels more green in each pixel give 2. Both pictures must have the same size, since the
// loop runs over the length of the first one, and an empty picture would divide zero by zero.
double MeanDifference(const Picture& a, const Picture& b) {
    double sum = 0;
    for (std::size_t i = 0; i < a.Rgba.size(); ++i) sum += std::abs(int{a.Rgba[i]} - int{b.Rgba[i]});
    return sum / static_cast<double>(a.Rgba.size());
}

SceneView GroundFromAbove() {
    // The camera is moved 1 cm off the vertical because a view straight down has no defined
    // direction for the top of the picture when up is the y axis.
    SceneView view = LookAt({0, 20, -0.01f}, {0, 0, 0});
    // This points towards the sun, at 45 degrees: whatever is h metres up throws its shadow h
    // metres towards -x. Tests below rely on that to know where to look.
    view.SunDirection = {1, 1, 0};
    AddPart(view, kPlaneMesh, {0, 0, 0}, {200, 1, 200}, {0.4f, 0.4f, 0.4f, 1});
    return view;
}

TEST(Pictures, ShadowsLieWhereTheSunCantReach) {
    SceneRenderer renderer(320, 180, WithoutRays());
    renderer->ApplySettings(PlainPost(renderer->GetSettings()));
    SceneView view = GroundFromAbove();
    // The picture without the slab is the reference, so it has to be drawn before the slab is
    // added.
    const Picture open = renderer.Draw(view);
    // A slab 4 m up, shone on at 45 degrees: its shadow lies 4 m towards -x, which is on the left.
    AddPart(view, kCubeMesh, {0, 4, 0}, {2, 0.2f, 2}, {0.4f, 0.4f, 0.4f, 1}).VisibleToCamera = false;
    const Picture picture = renderer.Draw(view);
    // This is the width of one metre of ground as a share of the picture. The field of view is
    // 1.2217305 radians, or 70 degrees, from 20 m up: 2 * 20 * tan(35 degrees) is 28.0 m from top
    // to bottom, times 16 / 9 is 49.8 m across, so a metre is about 0.02, or 6.4 of the 320
    // pixels.
    const float metre = 1 / (2 * 20 * std::tan(1.2217305f / 2) * 16 / 9);
    // 0.5 is the point right under the camera. Four metres to its left is about 0.42, the middle
    // of the shadow.
    const float shaded = 0.5f - 4 * metre;
    EXPECT_LT(picture.At(shaded, 0.5f).G, open.At(shaded, 0.5f).G * 0.75);
    // No acne on the open ground, and no gap under the slab's edge.
    for (const float x : {-8.0f, -5.6f, -2.4f, 0.0f, 6.0f})
        EXPECT_NEAR(picture.At(0.5f + x * metre, 0.5f).G, open.At(0.5f + x * metre, 0.5f).G, 2) << x;

    // The slab was added last, so this is its index. With its shadow off it must leave no mark at
    // all, as the camera doesn't see it either.
    view.Items[view.Items.size() - 1].CastsShadows = false;
    EXPECT_NEAR(renderer.Draw(view).At(shaded, 0.5f).G, open.At(shaded, 0.5f).G, 2);
}

TEST(Pictures, GlassTooThinToSeeCastsNoShadow) {
    for (const bool rays : {false, true}) {
        SceneRenderer renderer(160, 90, rays ? RendererDesc{} : WithoutRays());
        renderer->ApplySettings(PlainPost(renderer->GetSettings()));
        SceneView view = GroundFromAbove();
        const auto draw = [&] {
            // The lambda reads the view by reference, so changes made to it between two calls show
            // in the next picture.
            for (int i = 0; i < 12; ++i) renderer->Render(view); // traced light settles
            return int{renderer.Draw(view).At(0.5f, 0.5f).G};
        };
        const int open = draw();
        // The slab is 4 m up and 4 m to the right, so its shadow falls on the middle of the
        // picture, where draw looks, while the slab itself stands clear of that point.
        AddPart(view, kCubeMesh, {4, 4, 0}, {2, 0.2f, 2}, {1, 1, 1, 0.9f}).AlphaCutoff = 0.5f;
        EXPECT_LT(draw(), open * 0.8) << rays;
        // The ground is item 0 and the slab item 1. Its alpha goes from 0.9, above the cutoff of
        // 0.5, to 0.25, below it, and the shadow has to vanish with it.
        view.Items[1].Color.w = 0.25f;
        EXPECT_NEAR(draw(), open, 4) << rays;
    }
}

// Each cascade knows only its own part of the world: none may darken what lies outside.
TEST(Pictures, OpenGroundIsLitInEveryCascade) {
    SceneRenderer renderer(320, 180, WithoutRays());
    RendererSettings settings = PlainPost(renderer->GetSettings());
    SceneView view = LookAt({0, 8, 0}, {0, 4, 30});
    AddPart(view, kPlaneMesh, {0, 0, 0}, {900, 1, 900}, {0.4f, 0.4f, 0.4f, 1});
    // The first sun stands behind the camera, which looks towards +z, and the second one before
    // it, so the cascades are laid out for light from both ends of the view.
    for (const XMFLOAT3 sun : {XMFLOAT3{0.5f, 0.4f, -0.6f}, XMFLOAT3{-0.3f, 0.8f, 0.9f}}) {
        view.SunDirection = sun;
        settings.ShadowMaps.Enabled = true;
        renderer->ApplySettings(settings);
        const Picture mapped = renderer.Draw(view);
        // With fewer cascades in use, the comparison below would pass without having tested all of
        // them.
        EXPECT_EQ(renderer->GetStatistics().SunCascades, 4u);
        settings.ShadowMaps.Enabled = false;
        renderer->ApplySettings(settings);
        // Nothing stands on the ground, so shadow maps may change next to nothing. For 320 * 180
        // pixels of four channels, 0.01 allows about 2300 levels in the whole picture, far less
        // than a darkened cascade would take away.
        EXPECT_LT(MeanDifference(mapped, renderer.Draw(view)), 0.01);
    }
}

TEST(Pictures, CornersGetLessOfTheLightFromEverywhere) {
    SceneRenderer renderer(320, 180, WithoutRays());
    RendererSettings settings = PlainPost(renderer->GetSettings());
    SceneView view = LookAt({0, 2, -6}, {0, 0.5f, 0});
    // Without the sun only the light from everywhere is left, which is what the occlusion takes
    // away in corners.
    view.SunIntensity = 0;
    AddPart(view, kPlaneMesh, {0, 0, 0}, {200, 1, 200}, {0.4f, 0.4f, 0.4f, 1});
    // The box reaches from z = 0.5 to 10.5 and stands on the floor, so its front is a wall whose
    // foot forms the corner with the floor.
    AddPart(view, kCubeMesh, {0, 5, 5.5f}, {40, 10, 10}, {0.4f, 0.4f, 0.4f, 1});
    renderer->ApplySettings(settings);
    const Picture open = renderer.Draw(view);
    settings.Ssao.Enabled = true;
    renderer->ApplySettings(settings);
    const Picture occluded = renderer.Draw(view);
    // This is the share of light that occlusion takes at a height of the picture: 0 for none, 0.1
    // when 200 falls to 180.
    const auto lost = [&](float y) { return 1 - static_cast<double>(occluded.At(0.5f, y).G) / open.At(0.5f, y).G; };
    float darkest = 0;
    // The foot of the wall lies 17.1 degrees below the horizon and the camera looks down by 14.0,
    // which puts the corner at about 0.54. The search runs over a band around it, so the darkest
    // line may lie a little off.
    for (float y = 0.4f; y < 0.75f; y += 0.01f) darkest = std::max(darkest, static_cast<float>(lost(y)));
    EXPECT_GT(darkest, 0.08f);
    // Near the bottom is floor close to the camera and near the top is high wall. Both lie far
    // from the corner and may lose less than 2 percent.
    EXPECT_LT(lost(0.95f), 0.02);
    EXPECT_LT(lost(0.05f), 0.02);
}

// A lamp 4 m up, a slab 2 m beneath it: its shadow is twice as wide and lies right under it.
TEST(Pictures, LampsThrowShadows) {
    SceneRenderer renderer(320, 180, WithoutRays());
    RendererSettings settings = PlainPost(renderer->GetSettings());
    SceneView view = GroundFromAbove();
    view.SunIntensity = 0;
    // With neither sun nor sky, the lamp is the only light, so its shadow can be expected to be
    // deep.
    view.SkyColors = {};
    // The reference stays valid because no other light is added to the list after it. The loop
    // below changes the cone through it.
    Light& lamp = view.Lights.emplace_back();
    lamp.Position = {0, 4, 0};
    lamp.Range = 20;
    lamp.Intensity = 20;
    AddPart(view, kCubeMesh, {0, 2, 0}, {2, 0.1f, 2}, {0.4f, 0.4f, 0.4f, 1}).VisibleToCamera = false;
    const float metre = 1 / (2 * 20 * std::tan(1.2217305f / 2) * 16 / 9);
    for (const float cone : {0.0f, 50.0f, 80.0f}) {
        lamp.OuterCone = cone;
        const auto draw = [&](std::uint32_t lights) {
            // With 0 lights allowed a shadow the picture serves as the reference, and with 8 the
            // lamp is among those that get one. The scene itself stays the same.
            settings.LocalShadows.Lights = lights;
            renderer->ApplySettings(settings);
            for (int i = 0; i < 12; ++i) renderer->Render(view); // The shadow fades in.
            return renderer.Draw(view);
        };
        const Picture open = draw(0), shaded = draw(8);
        // The lamp is twice as high as the slab, so the half width of 1 m becomes about 2 m on the
        // ground. Points at 1.6 m lie inside the shadow, and those at 3 m below lie outside it.
        for (const float x : {-1.6f, 0.0f, 1.6f})
            EXPECT_LT(shaded.At(0.5f + x * metre, 0.5f).G, open.At(0.5f + x * metre, 0.5f).G * 0.4) << cone << " " << x;
        for (const float x : {-3.0f, 3.0f})
            EXPECT_NEAR(shaded.At(0.5f + x * metre, 0.5f).G, open.At(0.5f + x * metre, 0.5f).G, 2) << cone << " " << x;
    }
}

TEST(Pictures, ShadowsOfLampsGoWithTheThingsThatThrewThem) {
    SceneRenderer renderer(320, 180, WithoutRays());
    renderer->ApplySettings(PlainPost(renderer->GetSettings()));
    SceneView view = GroundFromAbove();
    view.SunIntensity = 0;
    view.SkyColors = {};
    view.Lights.push_back({.Position = {0, 4, 0}, .Intensity = 20, .Range = 20});
    // This copy is made before the slab is added, so it can still be drawn after the slab's mesh
    // has been released.
    SceneView open = view;
    // A flat square of 2 by 2 m, made from two triangles that share the diagonal from corner 0 to
    // corner 2. It is a mesh of the test's own so that it can be released.
    const MeshVertex corners[] = {{{-1, 0, -1}}, {{-1, 0, 1}}, {{1, 0, 1}}, {{1, 0, -1}}};
    const std::uint32_t indices[] = {0, 1, 2, 0, 2, 3};
    const MeshHandle slab = renderer->CreateMesh(corners, indices, "Slab");
    AddPart(view, static_cast<std::int32_t>(slab), {0, 2, 0}, {1, 1, 1}, {1, 1, 1, 1}).VisibleToCamera = false;
    // The lamp's shadow fades in over frames, so it needs time to become dark before it is
    // measured.
    for (int i = 0; i < 12; ++i) renderer->Render(view);
    const int shaded = renderer.Draw(view).At(0.5f, 0.5f).G;
    renderer->ReleaseMesh(slab);
    // The light has to be back in the first frame after the release: there are no frames in
    // between for the old shadow to fade.
    EXPECT_GT(renderer.Draw(open).At(0.5f, 0.5f).G, 2 * shaded);
}

// A slab that goes away in one step is nowhere near the lamp any more, yet its shadow has to go.
TEST(Pictures, WhatLeavesALampsLightTakesItsShadowAlong) {
    SceneRenderer renderer(320, 180, WithoutRays());
    renderer->ApplySettings(PlainPost(renderer->GetSettings()));
    // Each call builds a new scene, so between two calls the slab jumps without passing through
    // the places in between.
    const auto drawWithSlabAt = [&](float x) {
        SceneView view = GroundFromAbove();
        view.SunIntensity = 0;
        view.SkyColors = {};
        view.Lights.push_back({.Position = {0, 4, 0}, .Intensity = 20, .Range = 20});
        AddPart(view, kCubeMesh, {x, 2, 0}, {2, 0.1f, 2}, {0.4f, 0.4f, 0.4f, 1}).VisibleToCamera = false;
        for (int i = 0; i < 12; ++i) renderer->Render(view);
        return int{renderer.Draw(view).At(0.5f, 0.5f).G};
    };
    // The order matters: the shadow must exist before the slab leaves. At 60 m the slab is well
    // outside the lamp's range of 20 m.
    const int shaded = drawWithSlabAt(0), open = drawWithSlabAt(60);
    EXPECT_GT(open, 2 * shaded);
    // The slab comes back, which shows that the shadow can also return after it has been dropped.
    EXPECT_LT(drawWithSlabAt(0), open / 2);
}

/// How many pixels in a part of the middle row are neither bright nor dark: none at sharp edges.
int CountSoft(const Picture& picture, std::uint32_t from, std::uint32_t to) {
    std::vector<int> row;
    for (std::uint32_t x = from; x < to; ++x)
        row.push_back(picture.Rgba[(picture.Height / 2 * picture.Width + x) * 4 + 1]);
    const auto [dark, bright] = std::minmax_element(row.begin(), row.end());
    // An eighth of the contrast at either end still counts as dark or bright. With values from 20
    // to 120 the margin is 12, and 33 to 107 count as soft.
    const int margin = (*bright - *dark) / 8;
    // A margin above 4 needs a contrast of at least 40 levels. On an even surface the count would
    // be 0 as well and would pass for a sharp edge.
    EXPECT_GT(margin, 4) << "there is an edge between " << from << " and " << to;
    return static_cast<int>(
        std::count_if(row.begin(), row.end(), [low = *dark + margin, high = *bright - margin](int value) {
            return value > low && value < high;
        }));
}

// Before a wall stand, from left to right: a post at the camera, a leg that its joints swing, one that stands, one that
// swings as a whole, and a lamp; and close to the camera two parts of a cabin, which stand still.
TEST(Pictures, EachEffectOfTheLensShowsWhereItBelongs) {
    SceneRenderer renderer(320, 180, WithoutRays());
    const MeshVertex corners[] = {
        {{-1, -4, 0}, {0, 0, -1}}, {{-1, 4, 0}, {0, 0, -1}}, {{1, 4, 0}, {0, 0, -1}}, {{1, -4, 0}, {0, 0, -1}}};
    const std::uint32_t indices[] = {0, 1, 2, 0, 2, 3};
    // All four corners hang with their full weight on joint 0, so the leg moves exactly as that
    // joint does.
    const std::vector<MeshSkin> skin(4, {{0, 0, 0, 0}, {1, 0, 0, 0}});
    const MeshHandle leg = renderer->CreateSkinnedMesh(corners, indices, skin, "Leg");
    RendererSettings plain = PlainPost(renderer->GetSettings());
    plain.Post.MotionBlurStrength = 1;
    // Each call starts from the plain settings, so changes don't pile up. With cut set, each of
    // the three frames counts as a camera cut and has no motion to show.
    const auto draw = [&](const auto& change, bool cut = false) {
        RendererSettings settings = plain;
        change(settings.Post);
        renderer->ApplySettings(settings);
        Picture picture;
        // The moving parts go 2 m per frame and end at 0. The last frame thus shows the same
        // arrangement in all calls, yet things were in motion just before it, so pictures can be
        // compared pixel by pixel.
        for (const float swing : {-4.0f, -2.0f, 0.0f}) {
            SceneView view = LookAt({0, 2, -10}, {0, 2, 0});
            view.CameraCut = cut;
            view.SunIntensity = view.FogDensity = 0;
            const DirectX::XMFLOAT4 dark{0.02f, 0.02f, 0.02f, 1};
            // The wall glows by itself because the sun is off, and so gives the dark posts a
            // bright background with clear edges.
            AddPart(view, kCubeMesh, {0, 0, 30}, {200, 200, 1}, {0.4f, 0.3f, 0.2f, 1}).Emission = 0.5f;
            AddPart(view, kCubeMesh, {-0.9f, 2, -9}, {0.3f, 4, 0.02f}, dark);
            // The part keeps its place, and the movement comes from the joint below. Its motion
            // can therefore be known only from the skinned corners, not from the part's own
            // position.
            AddPart(view, static_cast<std::int32_t>(leg), {-4, 2, 0}, {1, 1, 1}, dark);
            AddPart(view, kCubeMesh, {0, 2, 0}, {2, 8, 1}, dark);
            AddPart(view, kCubeMesh, {4 + swing, 2, 0}, {2, 8, 1}, dark);
            AddPart(view, kCubeMesh, {9, 2, 0}, {1, 1, 1}, {1, 1, 1, 1}).Emission = 20;
            const DirectX::XMFLOAT4 light{0.4f, 0.3f, 0.2f, 1};
            AddPart(view, kCubeMesh, {0, 1.37f, -9}, {0.1f, 0.1f, 0.02f}, dark);
            // This patch glows like the wall and appears at about (0.67, 0.36), in front of the
            // leg that moves as a whole. A pixel right beside it is checked further down.
            AddPart(view, kCubeMesh, {0.42f, 2.2f, -9}, {0.03f, 0.03f, 0.02f}, light).Emission = 0.5f;
            DirectX::XMFLOAT4X4 joint;
            DirectX::XMStoreFloat4x4(&joint, DirectX::XMMatrixTranslation(swing, 0, 0));
            // The joint has to be set before each frame is drawn, or the leg would stand still.
            renderer->SkinMesh(leg, {&joint, 1});
            picture = renderer.Draw(view);
        }
        return picture;
    };
    const Picture none = draw([](RenderSettings&) {});
    // The columns follow from the scene. At 1 m the near post covers about 25 to 64. The jointed
    // leg's right edge is near 121, the standing leg covers about 146 to 174, and the right edge
    // of the one that moves as a whole is near 228. More than 2 soft pixels count as blurred.
    const auto expectSoft = [&](const Picture& picture, bool nearPost, bool legs) {
        EXPECT_EQ(CountSoft(picture, 10, 80) > 2, nearPost);
        EXPECT_EQ(CountSoft(picture, 110, 140) > 2, legs) << "moved by its joints";
        EXPECT_EQ(CountSoft(picture, 140, 185), 0) << "in focus, and still";
        EXPECT_EQ(CountSoft(picture, 220, 250) > 2, legs) << "moved as a whole";
    };
    expectSoft(none, false, false);
    expectSoft(draw([](RenderSettings& post) { post.DepthOfField = true; }), true, false);
    const auto blur = [](RenderSettings& post) { post.MotionBlur = true; };
    const Picture blurred = draw(blur);
    expectSoft(blurred, false, true);
    // The same movement with a cut in each frame must stay sharp, as a cut leaves nothing to blur
    // from.
    expectSoft(draw(blur, true), false, false);
    const auto blurLittle = [](RenderSettings& post) {
        post.MotionBlur = true;
        // Two metres at a distance of 9.5 m are about 27 pixels, and 0.02 of that is about half a
        // pixel, too little to soften an edge.
        post.MotionBlurStrength = 0.02f;
    };
    expectSoft(draw(blurLittle), false, false);
    const auto enlarge = [&](bool sharpen) {
        return draw([sharpen](RenderSettings& post) {
            post.RenderScale = 0.5f;
            post.Taa = true;
            post.Upscaler = "spatial";
            post.Sharpen = sharpen;
        });
    };
    const Picture enlarged = enlarge(false);
    const Picture sharpened = enlarge(true);
    EXPECT_GT(MeanDifference(sharpened, enlarged), 0.1);
    // Sharpening has to narrow the edges that drawing at half the size has widened.
    EXPECT_LT(CountSoft(sharpened, 140, 185), CountSoft(enlarged, 140, 185));
    // The frames before this call were sharpened ones, unlike those before the first call. An
    // exact match shows that nothing of them is carried over.
    EXPECT_EQ(MeanDifference(enlarge(false), enlarged), 0) << "it needs no frames before";

    const auto green = [](const Picture& picture, float x, float y) { return int{picture.At(x, y).G}; };
    // The point lies on the moving leg, just right of the glowing patch. Were the patch taken into
    // the leg's blur, the pixel would turn brighter than without blur.
    EXPECT_EQ(green(blurred, 0.68f, 0.36f), green(none, 0.68f, 0.36f)) << "the cabin leaves no trace on what moves";
    const Picture bloom = draw([](RenderSettings& post) { post.Bloom = true; });
    // The lamp's right edge is at about 0.90, so 0.91 is just outside it and can gain light only
    // from the glow.
    EXPECT_GT(green(bloom, 0.91f, 0.5f), green(none, 0.91f, 0.5f) + 8) << "beside the lamp";
    EXPECT_NEAR(green(bloom, 0.3f, 0.5f), green(none, 0.3f, 0.5f), 3) << "far from it";
    // The lamp is as high as the camera and so lies in the middle row. Points at 0.4 and 0.6 are
    // equally far above and below it, and a shifted glow would make them differ.
    EXPECT_NEAR(green(bloom, 0.87f, 0.4f), green(bloom, 0.87f, 0.6f), 3) << "above it as below";
    const Picture vignette = draw([](RenderSettings& post) { post.Vignette = true; });
    EXPECT_LT(green(vignette, 0, 0), green(none, 0, 0) - 10);
    EXPECT_NEAR(green(vignette, 0.4f, 0.4f), green(none, 0.4f, 0.4f), 2);
    const Picture tunnel = draw([](RenderSettings& post) {
        post.Vignette = true;
        post.VignetteStrength = 1;
    });
    EXPECT_LT(green(tunnel, 0, 0), green(vignette, 0, 0) - 10);
    // Red minus blue in the top left corner, where the evenly glowing wall is seen.
    const auto warmth = [](const Picture& picture) { return picture.At(0, 0).R - picture.At(0, 0).B; };
    EXPECT_GT(warmth(draw([](RenderSettings& post) { post.Temperature = 1; })), warmth(none) + 20);
    // With grading off, the temperature must have no effect, down to the last level.
    EXPECT_EQ(warmth(draw([](RenderSettings& post) {
                  post.Temperature = 1;
                  post.ColorGrading = false;
              })),
              warmth(none));
    // The temperature is so close to 0 that any visible difference would come from the grading
    // step itself, for example from values that are rounded too coarsely.
    EXPECT_LT(MeanDifference(draw([](RenderSettings& post) { post.Temperature = 0.001f; }), none), 0.1)
        << "grading leaves no steps";
    const Picture contrast = draw([](RenderSettings& post) { post.Contrast = 1.5f; });
    EXPECT_LT(green(contrast, 0, 0), green(none, 0, 0) - 5);
    const auto exposed = [&](float stops, float least) {
        return green(draw([=](RenderSettings& post) {
                         post.AutoExposure = true;
                         post.ExposureCompensation = stops;
                         post.MinimumExposure = least;
                     }),
                     0.3f, 0.5f);
    };
    // With a lower limit of -4 the automatic exposure is the reference. A stop more of
    // compensation has to brighten the picture, and so does a lower limit raised to 4.
    const int usual = exposed(0, -4);
    EXPECT_GT(exposed(1, -4), usual + 10);
    EXPECT_GT(exposed(0, 4), usual + 10);
    const Picture close = draw([](RenderSettings& post) {
        post.DepthOfField = true;
        // The near post stands 1 m from the camera, so the focus moves to it and the standing leg,
        // 9.5 m away, has to become soft.
        post.FocusDistance = 1;
    });
    EXPECT_GT(CountSoft(close, 140, 185), 2) << "the focus is at the near post";
    const Picture grain = draw([](RenderSettings& post) { post.FilmGrain = true; });
    EXPECT_GT(MeanDifference(grain, none), 0.5);
}

TEST(Pictures, TheSunCloudsAndSnowAreAsLargeAsTheSceneSays) {
    SceneRenderer renderer(160, 90, WithoutRays());
    renderer->ApplySettings(PlainPost(renderer->GetSettings()));
    SceneView view = LookAt({0, 2, 0}, {0, 4, 10});
    // The direction rises 0.2 for each metre forward, just like the camera's view from (0, 2, 0)
    // to (0, 4, 10), so the sun stands in the middle of the picture.
    view.SunDirection = {0, 0.2f, 1};
    GreyboxPart& land = AddPart(view, kPlaneMesh, {0, 0, 0}, {900, 1, 900}, {0.1f, 0.1f, 0.1f, 1});
    land.IsGround = true;
    land.Roughness = 0.9f;
    const auto countBright = [&] {
        const Picture picture = renderer.Draw(view);
        int bright = 0;
        // Only green is looked at, and pixels above 250 are counted, which are those next to full
        // white.
        for (std::size_t i = 0; i < picture.Rgba.size(); i += 4) bright += picture.Rgba[i + 1] > 250;
        return bright;
    };
    view.SunSizeDegrees = 1;
    const int small = countBright();
    view.SunSizeDegrees = 8;
    // In 90 rows over 70 degrees, a sun of 1 degree is about one pixel wide. One of 8 degrees is
    // about 9 pixels wide and covers some 60, hence at least 50 more.
    EXPECT_GT(countBright(), small + 50);
    view.AtmosphereB = 1;
    EXPECT_LE(countBright(), small) << "clouds hide it";
    view.AtmosphereB = 0;
    const int ground = renderer.Draw(view).At(0.5f, 0.95f).G;
    view.Snow = 1;
    EXPECT_GT(renderer.Draw(view).At(0.5f, 0.95f).G, ground + 20);
}

// A wet floor before a red wall.
TEST(Pictures, WetGroundMirrorsWhatStandsOnIt) {
    SceneRenderer renderer(320, 180, WithoutRays());
    RendererSettings settings = PlainPost(renderer->GetSettings());
    // Without probes, the wall can reach the floor's mirror image only through the screen-space
    // reflections that are switched on and off below.
    settings.ReflectionProbes.Enabled = settings.IrradianceProbes.Enabled = false;
    SceneView view = LookAt({0, 2, -8}, {0, 1, 4});
    // The sun stands behind the camera and lights the side of the wall that the floor mirrors.
    view.SunDirection = {0, 1, -1};
    view.AtmosphereA = 1;
    AddPart(view, kPlaneMesh, {0, 0, 0}, {200, 1, 200}, {0.1f, 0.1f, 0.1f, 1});
    AddPart(view, kCubeMesh, {0, 3, 4}, {30, 6, 1}, {0.8f, 0.02f, 0.02f, 1});
    const auto redness = [&](bool mirrors) {
        settings.Ssr.Enabled = mirrors;
        renderer->ApplySettings(settings);
        for (int i = 0; i < 8; ++i) renderer->Render(view);
        // The view ray through this point meets the floor about 5.4 m ahead, at 20 degrees.
        // Mirrored, it reaches the wall 6 m further on at a height of about 2.3 m, well below its
        // top at 6 m.
        const Pixel ground = renderer.Draw(view).At(0.5f, 0.7f);
        // The ratio to blue tells a red tint from mere brightness. Blue is raised to at least 1 so
        // that a black pixel can't cause a division by zero.
        return static_cast<double>(ground.R) / std::max<int>(ground.B, 1);
    };
    const double plain = redness(false);
    EXPECT_GT(redness(true), 1.25 * plain);
}

/// A hall with a red wall, open to the sun on its other side, or closed.
SceneView Hall(bool open) {
    SceneView view = LookAt({0, 2, -5}, {0, 1.5f, 3});
    // The sun stands low towards +x, where the hall may be open. Passing under the roof's edge,
    // its light drops 1.6 m over the 8 m to the red wall and meets it below about 2.4 m. The back
    // wall lies parallel to the rays and gets no sun of its own, so light from the red wall shows
    // there.
    view.SunDirection = {1, 0.2f, 0};
    const DirectX::XMFLOAT4 white{0.6f, 0.6f, 0.6f, 1};
    AddPart(view, kPlaneMesh, {0, 0, 0}, {200, 1, 200}, white);
    AddPart(view, kCubeMesh, {-4, 2, 0}, {1, 4, 14}, {0.8f, 0.03f, 0.03f, 1});
    AddPart(view, kCubeMesh, {0, 4.4f, 0}, {9, 0.8f, 14}, white);
    AddPart(view, kCubeMesh, {0, 2, 6.5f}, {9, 4, 1}, white);
    AddPart(view, kCubeMesh, {0, 2, -6.5f}, {9, 4, 1}, white);
    if (!open) AddPart(view, kCubeMesh, {4, 2, 0}, {1, 4, 14}, white);
    // 4.5 and 7 are half of the hall's 9 by 14 m, so the volume spans it from wall to wall.
    view.IrradianceVolumes.push_back({1, {0, 2, 0}, {4.5f, 3, 7}, 0.1f});
    return view;
}

TEST(Pictures, LightBouncesOffWallsAndStaysOutOfClosedRooms) {
    SceneRenderer renderer(320, 180, WithoutRays());
    RendererSettings settings = PlainPost(renderer->GetSettings());
    settings.Post.ManualExposure = -0.5f;
    settings.Ssr.Enabled = settings.ReflectionProbes.Enabled = false;
    const auto backWall = [&](bool open, bool probes) {
        settings.IrradianceProbes.Enabled = probes;
        settings.IrradianceProbes.FitsTime = false;
        renderer->ApplySettings(settings);
        SceneView view = Hall(open);
        // The open hall gets id 1 and the closed one id 0, which keeps apart the volumes of two
        // halls that lie in the same place.
        view.IrradianceVolumes[0].Id = open;
        // Light in the probes gathers over many frames, so the picture is taken only after these.
        for (int i = 0; i < 40; ++i) renderer->Render(view);
        return renderer.Draw(view).At(0.4f, 0.45f);
    };
    const Pixel bounced = backWall(true, true), plain = backWall(true, false);
    // Without probes the wall has its plain colour. Bounced light must raise the ratio of red to
    // blue by at least 30 percent.
    EXPECT_GT(static_cast<float>(bounced.R) / bounced.B, 1.3f * static_cast<float>(plain.R) / plain.B);
    // In the closed hall the probes find little light, so the wall must get less than half of what
    // it gets without them.
    EXPECT_LT(backWall(false, true).G, backWall(false, false).G / 2);
}

// Rows of boxes behind a wall: most aren't drawn, and the picture doesn't tell.
TEST(Pictures, LeavingOutHiddenThingsChangesNothing) {
    SceneRenderer renderer(320, 180, WithoutRays());
    RendererSettings settings = PlainPost(renderer->GetSettings());
    settings.Ssr.Enabled = false; // These change from frame to frame.
    settings.LocalShadows.Lights = 0;
    SceneView view = LookAt({0, 6, -12}, {0, 5, 10});
    AddProvingGround(view);
    AddPart(view, kCubeMesh, {0, 5, 30}, {60, 12, 1}, {0.4f, 0.4f, 0.4f, 1});
    // The boxes stand 0 to 4 m high, 40 m and more along z and within 21 m of the middle. From the
    // camera the wall at z = 30, which is 60 m wide and reaches 11 m up, covers all 300 of them.
    for (int i = 0; i < 300; ++i)
        AddPart(view, kCubeMesh, {static_cast<float>(i % 20) * 2 - 20, 2, 40 + static_cast<float>(i)}, {1, 4, 1},
                {1, 1, 0, 1});
    const auto draw = [&](bool gpuDriven, bool culling = true) {
        settings.GpuDrivenDrawing = settings.CheckOcclusion = gpuDriven;
        settings.Culling = culling;
        renderer->ApplySettings(settings);
        for (int i = 0; i < 8; ++i) renderer->Render(view); // Until the counts have come back.
        return renderer.Draw(view);
    };
    // With culling off nothing is left out, so this is the reference for the pictures below. The
    // statistics must show that all items were drawn, or the comparison would prove nothing.
    const Picture all = draw(true, false);
    EXPECT_EQ(renderer->GetStatistics().Drawn, view.Items.size());
    // The pictures must match in each byte, so an object left out wrongly shows even if it covers
    // a single pixel.
    EXPECT_TRUE(draw(false).Rgba == all.Rgba);
    const Picture culled = draw(true);
    // 300 boxes are hidden. The limit of 250 leaves room for some that the test doesn't catch.
    EXPECT_GT(renderer->GetStatistics().Occluded, 250u);
    EXPECT_TRUE(culled.Rgba == all.Rgba);

    // The counts of a frame come with the fourth one. Nothing is known before a rest, and what comes first in the list
    // moves everything behind it.
    const auto countHidden = [&](const SceneView& scene) {
        for (int i = 0; i < 4; ++i) renderer->Render(scene);
        return renderer->GetStatistics().Occluded;
    };
    // This run without GPU-driven drawing is the rest: afterwards the occlusion test has to start
    // again without results from recent frames.
    draw(false);
    settings.GpuDrivenDrawing = settings.CheckOcclusion = true;
    renderer->ApplySettings(settings);
    EXPECT_GT(countHidden(view), 250u);
    SceneView next = LookAt({0, 6, -12}, {0, 5, 10});
    // Only its address is used, as a key that differs from the null one under which the other
    // parts are kept.
    const char shot = 0;
    for (int i = 0; i < 2; ++i) AddPart(next, kCubeMesh, {0, 1, -5}, {0.1f, 0.1f, 0.1f}, {1, 1, 1, 1}, &shot);
    // The same parts follow behind the two new ones, so each has moved two places. Results kept by
    // place in the list would now belong to the wrong parts.
    for (const GreyboxPart& part : view.Items) next.Items.Of(nullptr).push_back(part);
    EXPECT_GT(countHidden(next), 250u);
}

TEST(Pictures, ReflectionsCanBeShownAlone) {
    SceneRenderer renderer(160, 90, WithoutRays());
    RendererSettings settings = PlainPost(renderer->GetSettings());
    settings.DebugView = 7;
    renderer->ApplySettings(settings);
    SceneView view = LookAt({0, 2, -8}, {0, 1, 4});
    view.AtmosphereA = 1;
    AddPart(view, kPlaneMesh, {0, 0, 0}, {200, 1, 200}, {0.1f, 0.1f, 0.1f, 1});
    AddPart(view, kCubeMesh, {0, 3, 4}, {30, 6, 1}, {0.8f, 0.02f, 0.02f, 1});
    for (int i = 0; i < 8; ++i) renderer->Render(view);
    const Pixel ground = renderer.Draw(view).At(0.5f, 0.7f);
    // This is the scene of the wet floor before the red wall, so red must appear at the same
    // point. The upper limit makes sure that the reflection isn't simply clipped to white or full
    // red.
    EXPECT_GT(ground.R, 60);
    EXPECT_LT(ground.R, 250);
}

// A picture says which places of a material glow: rays and probes must heed it as well.
TEST(Pictures, OnlyGlowingPlacesOfMaterialsGlowInReflections) {
    for (const bool rays : {false, true}) {
        SceneRenderer renderer(64, 36, rays ? RendererDesc{} : WithoutRays());
        RendererSettings settings = PlainPost(renderer->GetSettings());
        // Without screen-space reflections, the red in the floor has to come from rays or from the
        // probe.
        settings.Ssr.Enabled = false;
        renderer->ApplySettings(settings);
        std::uint64_t probe = 0; // A new one each time, which has seen nothing yet.
        const auto mirrored = [&](float glow, std::uint32_t picture) {
            MaterialData material;
            material.BaseColorFactor = {0.05f, 0.05f, 0.05f, 1};
            material.EmissiveColor = {1, 0, 0};
            material.EmissiveStrength = glow;
            material.EmissiveTexture = picture;
            SceneView view = LookAt({0, 2, -8}, {0, 1, 4});
            view.ReflectionProbes.push_back({++probe, {0, 3, 0}, {20, 10, 20}});
            GreyboxPart& floor = AddPart(view, kPlaneMesh, {0, 0, 0}, {200, 1, 200}, {0.1f, 0.1f, 0.1f, 1});
            floor.Roughness = 0.1f;
            floor.Reflectivity = 0.9f;
            AddPart(view, kCubeMesh, {0, 3, 4}, {30, 6, 1}, {1, 1, 1, 1}).Material = renderer->AddMaterial(material);
            for (int i = 0; i < 12; ++i) {
                // The cut in the first frame drops what the previous call left behind, and the
                // frames after it may gather again.
                view.CameraCut = i == 0;
                renderer->Render(view);
            }
            return int{renderer.Draw(view).At(0.5f, 0.7f).R};
        };
        const std::uint32_t black =
            renderer->CreateTexture({TextureKind::Rgba8, true, {{1, 1, {0, 0, 0, 255}}}}, "Nothing glows");
        const int dark = mirrored(0, kNoTexture);
        EXPECT_GT(mirrored(5, kNoTexture), dark + 40) << rays;
        // The black picture takes the place of the glow's strength of 5 everywhere, so the floor
        // must look as it does with a strength of 0.
        EXPECT_NEAR(mirrored(5, black), dark, 4) << rays;
    }
}

// One wall of each colour around a mirror.
TEST(Pictures, ProbesReflectWhatStandsOnEachSide) {
    SceneRenderer renderer(64, 36, WithoutRays());
    RendererSettings settings = PlainPost(renderer->GetSettings());
    settings.Ssr.Enabled = false;
    renderer->ApplySettings(settings);
    // The same order holds in both lists: red stands at +x, green at -x, blue at +z and yellow at
    // -z.
    const XMFLOAT3 sides[] = {{1, 0, 0}, {-1, 0, 0}, {0, 0, 1}, {0, 0, -1}};
    const DirectX::XMFLOAT4 colors[] = {{1, 0, 0, 1}, {0, 1, 0, 1}, {0, 0, 1, 1}, {1, 1, 0, 1}};
    for (int side = 0; side < 4; ++side) {
        SceneView view = LookAt({0, 2, 0}, {sides[side].x * 8, 0, sides[side].z * 8});
        view.ReflectionProbes.push_back({1, {0, 3, 0}, {20, 10, 20}});
        GreyboxPart& floor = AddPart(view, kPlaneMesh, {0, 0, 0}, {200, 1, 200}, {0.1f, 0.1f, 0.1f, 1});
        floor.Roughness = 0.1f;
        floor.Reflectivity = 0.9f;
        for (int i = 0; i < 4; ++i) {
            // The first two walls stand across the x axis and are thin along it, the other two
            // across the z axis. Each is 40 m long, so together they close the square.
            const XMFLOAT3 size{i < 2 ? 1.0f : 40.0f, 20, i < 2 ? 40.0f : 1.0f};
            AddPart(view, kCubeMesh, {sides[i].x * 20, 10, sides[i].z * 20}, size, colors[i]).Emission = 1;
        }
        for (int i = 0; i < 4; ++i) renderer->Render(view);
        const Pixel ground = renderer.Draw(view).At(0.5f, 0.6f);
        // Each channel must be bright exactly when the wall ahead has it, so a probe with sides
        // swapped or turned fails. Yellow is the one colour that needs two channels at once.
        EXPECT_EQ(ground.R > 150, colors[side].x > 0) << side;
        EXPECT_EQ(ground.G > 150, colors[side].y > 0) << side;
        EXPECT_EQ(ground.B > 150, colors[side].z > 0) << side;
    }
}

TEST(Pictures, ExposureSettlesOnDarkScenes) {
    SceneRenderer renderer(160, 90, WithoutRays());
    SceneView day = LookAt({0, 6, -12}, {0, 5, 10});
    AddProvingGround(day);
    // Lamps would not be dimmed with the rest and would spoil the step to a tenth of the light.
    day.Lights.clear();
    day.DeltaTime = 0.2f;
    SceneView dusk = day;
    dusk.SunIntensity *= 0.1f;
    dusk.Daylight *= 0.1f;
    for (XMFLOAT3& color : dusk.SkyColors) color = {color.x * 0.1f, color.y * 0.1f, color.z * 0.1f};
    renderer.Draw(day);
    // The exposure is still the one for the day here, so this first frame is dark.
    const int before = renderer.Draw(dusk).At(0.5f, 0.9f).G;
    int last = before;
    // At 0.2 s a frame this gives the exposure 8 s to adapt.
    for (int i = 0; i < 40; ++i) renderer->Render(dusk);
    last = renderer.Draw(dusk).At(0.5f, 0.9f).G;
    EXPECT_GT(last, before * 1.5);
    for (int i = 0; i < 5; ++i) renderer->Render(dusk);
    // Another second later the brightness must stay within 2 levels: the exposure has come to rest
    // and neither creeps on nor swings.
    EXPECT_NEAR(renderer.Draw(dusk).At(0.5f, 0.9f).G, last, 2);
}

// A post before the sky, in a picture that comes back as it was.
TEST(Pictures, ShadedBackdropsLeaveWhatIsNearAndTheExposure) {
    SceneRenderer renderer(160, 90, WithoutRays());
    SceneView view = LookAt({0, 6, -12}, {0, 5, 10});
    AddProvingGround(view);
    // The front of the post is 1.3 m from the camera, nearer than the distance of 2 m set below.
    // It therefore keeps its light while the rest goes dark.
    AddPart(view, kCubeMesh, {0, 6, -10.5f}, {0.4f, 4, 0.4f}, {0.8f, 0.8f, 0.8f, 1});
    view.DeltaTime = 0.2f;
    for (int i = 0; i < 20; ++i) renderer->Render(view);
    const Picture open = renderer.Draw(view);
    view.BackdropLight = 0;
    view.BackdropDistance = 2;
    for (int i = 0; i < 20; ++i) renderer->Render(view);
    const Picture shaded = renderer.Draw(view);
    // Most of the picture has turned black for 4 s. If the exposure took that into account, it
    // would rise and the post would become too bright.
    EXPECT_NEAR(shaded.At(0.5f, 0.5f).G, open.At(0.5f, 0.5f).G, 8);
    for (const float y : {0.05f, 0.95f}) {
        EXPECT_GT(open.At(0.1f, y).G, 60);
        EXPECT_LT(shaded.At(0.1f, y).G, 10);
    }
    view.BackdropLight = 1;
    view.CameraCut = true; // without the frames before it
    EXPECT_NEAR(renderer.Draw(view).At(0.1f, 0.95f).G, open.At(0.1f, 0.95f).G, 8);
}

// Two scales: plain anti-aliasing and upscaling. What was before the cut must not show after it.
TEST(Pictures, NothingSmearsAfterACameraCut) {
    for (const float scale : {1.0f, 0.5f}) {
        SceneRenderer renderer(320, 180, WithoutRays());
        RendererSettings settings = renderer->GetSettings();
        settings.Post.RenderScale = scale;
        // Otherwise the exposure could adapt to the new view over the later frames and cause a
        // difference that has nothing to do with smearing.
        settings.Post.AutoExposure = false;
        renderer->ApplySettings(settings);
        SceneView there = LookAt({60, 10, 40}, {0, 5, 10}), here = LookAt({0, 6, -12}, {0, 5, 10});
        AddProvingGround(there);
        AddProvingGround(here);
        for (int i = 0; i < 7; ++i) renderer->Render(there);
        // The test sets no CameraCut, so the jump has to be told from the views themselves. This
        // is the first frame after it.
        const Picture afterCut = renderer.Draw(here);
        for (int i = 0; i < 31; ++i) renderer->Render(here);
        // After 32 frames in the same place nothing can be left of the other view, so this picture
        // is the reference.
        EXPECT_LT(MeanDifference(afterCut, renderer.Draw(here)), 3) << scale;
    }
}

TEST(Pictures, ClosedRoomsAreLitByTheirOwnLampsOnly) {
    SceneRenderer renderer(160, 90, WithoutRays());
    renderer->ApplySettings(PlainPost(renderer->GetSettings()));
    SceneView view = GroundFromAbove();
    view.SunIntensity = view.Daylight = 0;
    const auto draw = [&](float range, bool sheltered) {
        // The lamp hangs 3 m above the ground, so both ranges, 4 m and 20 m, reach the point that
        // is measured.
        view.Lights = {{.Position = {0, 3, 0}, .Intensity = 10, .Range = range}};
        view.Items[0].Shelter = sheltered;
        return int{renderer.Draw(view).At(0.5f, 0.5f).G};
    };
    EXPECT_GT(draw(20, false), 50);
    EXPECT_GT(draw(4, true), 50);
    // A sheltered surface takes light from the lamp with the short range but must refuse the one
    // with the long range, though that lamp hangs in the same place.
    EXPECT_LT(draw(20, true), 20);
}

// A hull that the camera doesn't see, before a floor: a puddle mirrors it, a cabin's floor doesn't.
TEST(Pictures, ClosedRoomsMirrorNothingOutside) {
    SceneRenderer renderer(64, 36);
    renderer->ApplySettings(PlainPost(renderer->GetSettings()));
    SceneView view = LookAt({0, 2, -8}, {0, 1, 4});
    // With a cut in each frame, the reflection seen in the first picture can't live on in the
    // second one.
    view.CameraCut = true;
    AddPart(view, kPlaneMesh, {0, 0, 0}, {200, 1, 200}, {0.1f, 0.1f, 0.1f, 1}).Roughness = 0.1f;
    GreyboxPart& hull = AddPart(view, kCubeMesh, {0, 3, 4}, {30, 6, 1}, {1, 0, 0, 1});
    hull.Emission = 5;
    // The camera doesn't see the hull, so its red can get into the floor only through rays that
    // hit it.
    hull.VisibleToCamera = false;
    const auto redness = [&](float shelter) {
        view.Items[0].Shelter = shelter;
        const Pixel floor = renderer.Draw(view).At(0.5f, 0.7f);
        return floor.R - floor.B;
    };
    EXPECT_GT(redness(0), 40);
    EXPECT_LT(redness(1), 10);
}

// The filter of traced light has to cope with surfaces that mirror nothing and get next to no light.
TEST(Pictures, NightsHaveNoHoles) {
    SceneRenderer renderer(320, 180);
    RendererSettings settings = PlainPost(renderer->GetSettings());
    settings.RayTracing.Reflections = false;
    // 11 stops multiply the light by 2048. The sky's 0.0003 becomes about 0.6, so ground under it
    // is clearly visible and a value of exactly 0 means that the filter has lost the pixel.
    settings.Post.ManualExposure = 11;
    renderer->ApplySettings(settings);
    SceneView view = LookAt({0, 1.5f, 0}, {0, 1.2f, 10});
    view.SunIntensity = 0;
    for (XMFLOAT3& color : view.SkyColors) color = {0.0003f, 0.0003f, 0.0003f};
    AddPart(view, kPlaneMesh, {0, 0, 0}, {900, 1, 900}, {0.4f, 0.4f, 0.4f, 1});
    for (int i = 0; i < 40; ++i)
        AddPart(view, kCubeMesh, {static_cast<float>(i % 8) * 3 - 11, 0.5f, 4 + static_cast<float>(i / 8) * 4},
                {1, 1, 1}, {0.4f, 0.4f, 0.4f, 1});
    for (GreyboxPart& part : view.Items) {
        part.Roughness = 0.9f;
        part.Reflectivity = 0;
    }
    for (int i = 0; i < 6; ++i) renderer->Render(view);
    const Picture picture = renderer.Draw(view);
    int holes = 0;
    for (std::size_t i = 0; i < picture.Rgba.size(); i += 4) holes += picture.Rgba[i + 1] == 0;
    EXPECT_EQ(holes, 0);
}

// By day and by night, with shadows that are traced and gathered over frames.
TEST(Pictures, MovingShadowsLeaveNoTrace) {
    for (const float light : {1.0f, 0.01f}) {
        SceneRenderer renderer(320, 180);
        RendererSettings settings = PlainPost(renderer->GetSettings());
        settings.Post.Taa = true;
        // The exposure makes up for the dimmer light: for 0.01 it is about 6.6 stops. Both rounds
        // then show the same brightness and the same limits fit.
        settings.Post.ManualExposure = -std::log2(light);
        renderer->ApplySettings(settings);
        SceneView view = GroundFromAbove();
        view.SunIntensity *= light;
        for (XMFLOAT3& color : view.SkyColors) color = {color.x * light, color.y * light, color.z * light};
        const float metre = 1 / (2 * 20 * std::tan(1.2217305f / 2) * 16 / 9);
        const auto drawWithSlabAt = [&](float x) {
            // This keeps the ground, which is the first part, and drops the slab of the previous
            // call.
            view.Items.Of(nullptr).resize(1);
            AddPart(view, kCubeMesh, {x, 4, 0}, {3, 0.2f, 3}, {0.4f, 0.4f, 0.4f, 1}).VisibleToCamera = false;
            for (int i = 0; i < 7; ++i) renderer->Render(view);
            return renderer.Draw(view).At(0.5f - 4 * metre, 0.5f).G;
        };
        // At 12 m the slab's shadow falls 8 m to the right, far from the point 4 m to the left
        // that is measured. At 0 it covers that point.
        const int open = drawWithSlabAt(12);
        EXPECT_LT(drawWithSlabAt(0), open * 0.75) << light;
        // The slab has been gone for 8 frames. A trace of its shadow in the gathered light would
        // keep this darker than the first picture.
        EXPECT_NEAR(drawWithSlabAt(12), open, 6) << light;
    }
}

// Where light and dark lie side by side, a dark trace would pass for a part of them.
TEST(Pictures, MovingPostsLeaveNoTrace) {
    SceneRenderer renderer(320, 180, WithoutRays());
    RendererSettings settings = PlainPost(renderer->GetSettings());
    settings.Post.Taa = true;
    renderer->ApplySettings(settings);
    const auto draw = [&](bool hasPost) {
        Picture picture;
        // Each call starts with a cut and then runs on without one, so history gathers over the
        // frames but not over the two calls.
        for (int frame = 0; frame < 12; ++frame) {
            SceneView view = LookAt({0, 2, -10}, {0, 2, 0});
            view.CameraCut = frame == 0;
            for (int i = 0; i < 40; ++i)
                AddPart(view, kCubeMesh, {static_cast<float>(i) * 0.5f - 10, 2, 0}, {0.25f, 20, 0.1f}, {1, 1, 1, 1});
            if (hasPost)
                AddPart(view, kCubeMesh, {0.6f - 0.1f * static_cast<float>(frame), 2, -8}, {0.3f, 8, 0.1f},
                        {0, 0, 0, 1});
            picture = renderer.Draw(view);
        }
        return picture;
    };
    const Picture with = draw(true), without = draw(false);
    int worst = 0;
    // The post ends with its right edge at about 0.43. From 0.47 on lies what it has passed over,
    // in steps just below a pixel's width. Only points darker than without the post count, since
    // its trace would be dark.
    for (float x = 0.47f; x < 0.7f; x += 0.003f) worst = std::max(worst, without.At(x, 0.5f).G - with.At(x, 0.5f).G);
    EXPECT_LT(worst, 15);
}

TEST(Pictures, FarWiresStayInOnePiece) {
    SceneRenderer renderer(320, 180, WithoutRays());
    renderer->ApplySettings(PlainPost(renderer->GetSettings()));
    SceneView view = LookAt({0, 0, 0}, {0, 0, 1});
    const Picture sky = renderer.Draw(view);
    // At 100 m a wire of 0.1 m is only about 0.13 pixels thick and would fall between the samples
    // in many places if it were drawn as it is.
    GreyboxPart& wire = AddPart(view, kCubeMesh, {}, {90, 0.1f, 0.1f}, {0, 0, 0, 1});
    // The matrix holds only the wire's size so far. It is tilted first and moved afterwards, as
    // the other way round would swing it about the camera. The tilt takes it across about six rows
    // of pixels.
    DirectX::XMStoreFloat4x4(&wire.World, DirectX::XMLoadFloat4x4(&wire.World) * DirectX::XMMatrixRotationZ(0.05f) *
                                              DirectX::XMMatrixTranslation(0, 20, 100));
    const Picture picture = renderer.Draw(view);
    for (float x = 0.35f; x < 0.65f; x += 1 / 320.0f) {
        int most = 0;
        // In each column the strongest darkening against the sky is looked for, as the row changes
        // with the tilt. A single column without the wire is a gap and fails.
        for (float y = 0.2f; y < 0.5f; y += 1 / 180.0f) most = std::max(most, sky.At(x, y).B - picture.At(x, y).B);
        EXPECT_GT(most, 20) << x;
    }
}

TEST(Pictures, ThinThingsStayCalmWhileTheCameraStands) {
    SceneRenderer renderer(320, 180, WithoutRays());
    SceneView view = LookAt({0, 2, -10}, {0, 2, 0});
    for (int i = 0; i < 30; ++i)
        AddPart(view, kCubeMesh, {static_cast<float>(i) * 0.5f - 7.5f, 2, 0}, {0.02f, 6, 0.02f},
                {0.02f, 0.02f, 0.02f, 1});
    for (int i = 0; i < 40; ++i) renderer->Render(view);
    Picture last = renderer.Draw(view);
    for (int i = 0; i < 8; ++i) {
        const Picture next = renderer.Draw(view);
        EXPECT_LT(MeanDifference(last, next), 0.6);
        // Each picture is compared with the one right before it, so this measures flicker from
        // frame to frame.
        last = next;
    }
}

TEST(Pictures, GoBeyondWhiteOnDisplaysThatCan) {
    // These settings are shared by all users of the device, so they have to be put back before the
    // test ends.
    SoftwareDevice::Settings& device = SoftwareDevice::GetSettings();
    DXGI_FORMAT format = DXGI_FORMAT_UNKNOWN;
    device.HdrSupported = true;
    device.OnPresent = [&](const SoftwareDevice::Picture& picture) { format = picture.Format; };
    {
        // The renderer lives in its own scope so that it is gone before the callback, which writes
        // to a local variable, is taken away.
        SceneRenderer renderer(64, 36, WithoutRays());
        RendererSettings settings = renderer->GetSettings();
        for (const bool hdr : {true, false}) {
            settings.Post.HdrOutput = hdr;
            renderer->ApplySettings(settings);
            for (int i = 0; i < 4; ++i) renderer->Render(LookAt({0, 2, -5}, {0, 2, 0}));
            EXPECT_EQ(format, hdr ? DXGI_FORMAT_R16G16B16A16_FLOAT : DXGI_FORMAT_R8G8B8A8_UNORM);
        }
    }
    device.HdrSupported = false;
    device.OnPresent = {};
}

TEST(Pictures, TheUiLiesOverLinearLightForOneFrame) {
    SoftwareDevice::Settings& device = SoftwareDevice::GetSettings();
    std::vector<XMFLOAT3> shown; // The middle of each frame; the device writes it until the renderer goes.
    device.HdrSupported = true;
    device.OnPresent = [&](const SoftwareDevice::Picture& picture) {
        std::uint16_t pixel[4] = {};
        // A failed assertion leaves only this callback. The frame is then missing from the list,
        // which the check of the count below notices.
        ASSERT_EQ(picture.Format, DXGI_FORMAT_R16G16B16A16_FLOAT);
        std::memcpy(pixel, picture.Pixels + picture.Height / 2 * picture.RowPitch + picture.Width / 2 * sizeof pixel,
                    sizeof pixel);
        // The channels are half floats, which are widened here. Values above 1 survive, unlike in
        // a format with 8 bits.
        shown.push_back({_cvtsh_ss(pixel[0]), _cvtsh_ss(pixel[1]), _cvtsh_ss(pixel[2])});
    };
    {
        SceneRenderer renderer(64, 36, WithoutRays());
        RendererSettings settings = PlainPost(renderer->GetSettings());
        settings.Post.HdrOutput = true;
        settings.Post.PaperWhite = 160; // 2 in linear light
        const auto draw = [&](bool withUi, std::uint32_t debugView) {
            settings.DebugView = debugView;
            renderer->ApplySettings(settings);
            UI::DrawList list;
            list.Begin(64, 36);
            if (withUi) list.FillRect({0, 0, 64, 36}, {1, 0, 0, 0.5f});
            renderer->GetUi().Append(list.Vertices, list.Indices, list.Commands);
            renderer->Render(GroundFromAbove());
        };
        // The frames land in the list in this order: 0 plain, 1 with the UI, 2 plain again, then 3
        // and 4 without and with the UI over a debug view.
        draw(false, 0);
        draw(true, 0);
        draw(false, 0);
        draw(false, 2);
        draw(true, 2);
    }
    device.HdrSupported = false;
    device.OnPresent = {};

    ASSERT_EQ(shown.size(), 5u);
    EXPECT_NEAR(shown[2].x, shown[0].x, 0.01f) << "nothing stays of the UI";
    for (const std::size_t plain : {0, 3}) {
        EXPECT_GT(shown[plain].y, 0.05f);
        // Half transparent red of strength 2 adds 1 to half of what lies beneath: 0.4 becomes 1.2
        // in red and 0.2 in green. Mixing in any other space than linear light would miss these
        // values.
        EXPECT_NEAR(shown[plain + 1].x, 0.5f * shown[plain].x + 1, 0.02f) << plain;
        EXPECT_NEAR(shown[plain + 1].y, 0.5f * shown[plain].y, 0.02f) << plain;
    }
}

TEST(Pictures, CameraFeedsOutliveNewTargets) {
    SceneRenderer renderer(160, 90, WithoutRays());
    SceneView view = GroundFromAbove();
    view.DeltaTime = 0.1f;
    const std::int32_t feed = renderer->CreateCameraFeed("Feed");
    // The view below names feed 0 directly, so the new feed must have got that number.
    ASSERT_EQ(feed, 0);
    view.CameraFeeds.push_back({.Feed = 0,
                                .View = view.View,
                                .Projection = view.Projection,
                                .CameraPosition = view.CameraPosition,
                                .Rate = 10});
    const auto drawFeed = [&](float width, float height, std::int32_t shown = 0) {
        UI::DrawList list;
        list.Begin(width, height);
        // The feed covers the whole picture, so the middle pixel shows the middle of the feed and
        // not the scene behind it.
        list.AddImage({0, 0, width, height}, renderer->GetCameraFeed(shown).Texture);
        renderer->GetUi().Append(list.Vertices, list.Indices, list.Commands);
        return renderer.Draw(view, true).At(0.5f, 0.5f).G;
    };
    for (int i = 0; i < 4; ++i) renderer->Render(view);
    const int before = drawFeed(160, 90);
    EXPECT_GT(before, 60);
    renderer->Resize(192, 108);
    // The new size has the same proportions, so the feed must look as it did before the targets
    // were made anew.
    EXPECT_NEAR(drawFeed(192, 108), before, 12);

    RendererSettings settings = renderer->GetSettings();
    for (const bool on : {false, true}) {
        settings.CameraFeeds.Enabled = on;
        renderer->ApplySettings(settings);
        for (int i = 0; i < 4; ++i) renderer->Render(view);
        EXPECT_EQ(renderer->GetCameraFeed(feed).Live, on);
    }

    const std::int32_t narrow = renderer->CreateCameraFeed("Narrow", {8, 40});
    EXPECT_NEAR(drawFeed(192, 108, narrow), 10, 2) << "a dark screen until somebody asks for its picture";
    // The second feed uses the same camera as the first, so both must show the same ground.
    view.CameraFeeds.push_back(view.CameraFeeds[0]);
    view.CameraFeeds[1].Feed = static_cast<std::uint32_t>(narrow);
    for (int i = 0; i < 4; ++i) renderer->Render(view);
    EXPECT_NEAR(drawFeed(192, 108, narrow), before, 12) << "a size of its own changes nothing but the size";
    EXPECT_NEAR(drawFeed(192, 108), before, 12);

    // A smaller camera's lens bends nothing of the larger one's picture into view.
    const SceneView overPlate = LookAt({60, 20, -0.01f}, {60, 0, 0});
    // The black plate reaches from x = 30 to 90, while the first camera sees only about 25 m to
    // each side. It therefore fills the second camera's view without entering the first one's.
    AddPart(view, kCubeMesh, {60, 0, 0}, {60, 0.2f, 60}, {0, 0, 0, 1});
    LensLayers lens;
    lens.Fog = 0.01f;
    view.CameraFeeds[1].View = overPlate.View;
    view.CameraFeeds[1].CameraPosition = overPlate.CameraPosition;
    // Only the address is kept here, so the lens has to live for as long as this entry is in the
    // list.
    view.CameraFeeds[1].Lens = &lens;
    for (int i = 0; i < 4; ++i) renderer->Render(view);
    EXPECT_LT(drawFeed(192, 108, narrow), before / 2);
    view.CameraFeeds.pop_back();

    // Its owner may go between the drawing of a screen and the frame that shows it, and another one take its place.
    UI::DrawList list;
    list.Begin(192, 108);
    list.AddImage({0, 0, 192, 108}, renderer->GetCameraFeed(feed).Texture);
    renderer->GetUi().Append(list.Vertices, list.Indices, list.Commands);
    renderer->ReleaseCameraFeed(feed);
    EXPECT_EQ(renderer->CreateCameraFeed("Next"), feed);
    // The list that was handed over before the release still has to show the old feed's picture,
    // though its number now belongs to another one.
    EXPECT_NEAR(renderer.Draw(view, true).At(0.5f, 0.5f).G, before, 12);
    for (int i = 0; i < 4; ++i) renderer->Render(view);

    // This comes last because the renderer can't draw after its device is gone. Making a feed must
    // then fail with -1.
    SoftwareDevice::RemoveDevices(DXGI_ERROR_DEVICE_HUNG);
    EXPECT_EQ(renderer->CreateCameraFeed("No room"), -1);
}

TEST(Pictures, SurfacesShowCameraFeedsEvenWithoutRoomInTheUi) {
    SceneRenderer renderer(160, 90);
    // Textures are made until the UI has no room left, so that the feed created next gets none
    // there.
    while (renderer->GetUi().CreateTexture(1, 1, UiTextureFormat::Coverage8, {}, "Letter")) {
    }
    const std::int32_t feed = renderer->CreateCameraFeed("Feed", {4000, 10});
    ASSERT_EQ(feed, 0);
    const CameraFeedPicture shown = renderer->GetCameraFeed(feed);
    EXPECT_EQ(shown.Texture, 0u);

    SceneView view = LookAt({0, 0, -2}, {0, 0, 0});
    // The second camera stands 100 m to the side, before a red box that fills its view. Red in the
    // main picture can therefore only come through the feed on the white box.
    const SceneView other = LookAt({100, 0, -2}, {100, 0, 0});
    AddPart(view, kCubeMesh, {0, 0, 1}, {4, 4, 1}, {1, 1, 1, 1}).Texture =
        static_cast<std::int32_t>(shown.SceneTexture);
    AddPart(view, kCubeMesh, {100, 0, 1}, {9, 9, 1}, {0.8f, 0.02f, 0.02f, 1});
    view.DeltaTime = 0.1f;
    view.CameraFeeds.push_back({.Feed = 0,
                                .View = other.View,
                                .Projection = other.Projection,
                                .CameraPosition = other.CameraPosition,
                                .Rate = 10});
    for (int i = 0; i < 6; ++i) renderer->Render(view);
    const Pixel red = renderer.Draw(view).At(0.5f, 0.5f);
    EXPECT_GT(red.R, 2 * red.G);
    EXPECT_TRUE(std::ranges::any_of(renderer->GpuPassTimings(), [](const PassTiming& pass) {
        return std::string_view(pass.Name) == "Camera feed shadow";
    })) << "the main picture has no shadow maps while rays cast its shadows";
}

TEST(Pictures, DirtyLensesAndEveryOptionAreDrawn) {
    SceneRenderer renderer(160, 90, WithoutRays());
    SceneView view = LookAt({0, 6, -12}, {0, 5, 10});
    AddProvingGround(view);
    const Picture clean = renderer.Draw(view);
    LensLayers lens;
    lens.EffectC = 1; // Whiteout.
    // The view points to the lens, so the changes made to it below take effect without setting it
    // again.
    view.Lens = &lens;
    const Pixel white = renderer.Draw(view).At(0.5f, 0.5f);
    EXPECT_GT(white.R, 225);
    EXPECT_GT(white.B, 225);
    EXPECT_EQ(renderer->GetStatistics().LensUploads, 1u);
    lens.EffectC = 0;
    EXPECT_LT(MeanDifference(renderer.Draw(view), clean), 6);
    lens.Fog = 1;
    // The glass is 500 m away: only what lies behind it, such as the sky, is seen through the
    // mist.
    lens.GlassDistance = 500;
    const Picture misted = renderer.Draw(view);
    EXPECT_NEAR(misted.At(0.5f, 0.9f).B, clean.At(0.5f, 0.9f).B, 12) << "the ground stands before the glass";
    EXPECT_GT(misted.At(0.5f, 0.05f).R, clean.At(0.5f, 0.05f).R + 12) << "the sky behind it";
    view.Lens = nullptr;

    RendererSettings settings = renderer->GetSettings();
    settings.Post.DepthOfField = settings.Post.FilmGrain = true;
    settings.Post.Saturation = 0;
    settings.Ssao.FullResolution = true;
    settings.ShadowMaps.Cascades = 2;
    settings.DynamicResolution.Enabled = true;
    settings.DynamicResolution.FixedScale = 0.7f;
    renderer->ApplySettings(settings);
    for (int i = 0; i < 4; ++i) renderer->Render(view);
    const Pixel grey = renderer.Draw(view).At(0.5f, 0.2f);
    // Without saturation red and blue must agree, even with grain and depth of field on.
    EXPECT_NEAR(grey.R, grey.B, 3);
    EXPECT_EQ(renderer->GetStatistics().RenderPercent, 70u);
}

} // namespace
} // namespace Engine
