/*
 * Exercises small application services from outside: text becomes a render size, writes on disk
 * become settled files, an hour becomes a sun, and a player's options become renderer settings.
 * The watcher's first test touches the disk and sleeps, so its writes and polls must stay in
 * order; the others are plain calls with literal answers. The two option tests complete each
 * other: one pins exact values, the other walks the field table and asks only that a changed
 * option changes the result.
 */
#include "Application/FileWatcher.h"
#include "Application/RenderOptionsApply.h"
#include "Application/RenderSizes.h"
#include "Application/SunAndSky.h"
#include "Settings/RenderOptionFields.h"
#include "Support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <set>

using namespace Engine;

namespace {

TEST(RenderSizes, AreTwoPlainNumbers) {
    EXPECT_EQ(ParseRenderSize("1280x720"), (RenderSize{1280, 720}));
    EXPECT_EQ(ParseRenderSize("16X16384"), (RenderSize{16, 16384}));
    // The sizes above are the ends of the range, so 15 and 16385 fall just outside it. The rest
    // are near misses in form: a missing number, a space, leading zeros, a sign, a third number.
    for (const char* text :
         {"", "x", "1280", "1280x", "15x100", "100x16385", "1280 x720", "001280x720", "-20x20", "20x20x20"})
        EXPECT_FALSE(ParseRenderSize(text)) << text;
}

TEST(FileWatcher, ReportsSavedFilesOnceTheyRest) {
    using namespace std::chrono_literals;
    const TemporaryFolder folder;
    folder.Write("Shaders/Sky.hlsl", "");
    // The second folder doesn't exist, and the watcher has to serve the first one all the same.
    FileWatcher watcher({folder, folder / "missing"});
    // Polls up to 200 times with 10 ms between, so at least two seconds pass before it gives up.
    // An empty result means that nothing settled in that time.
    const auto wait = [&] {
        std::vector<std::filesystem::path> files;
        for (int i = 0; i < 200 && files.empty(); ++i) {
            std::this_thread::sleep_for(10ms);
            files = watcher.TakeSettled();
        }
        return files;
    };
    folder.Write("Shaders/Sky.hlsl", "half");
    folder.Write("Shaders/Sky.hlsl", "whole");
    // The file was written a moment ago and hasn't rested yet. The two writes must then arrive as
    // one entry, not two.
    EXPECT_TRUE(watcher.TakeSettled().empty());
    EXPECT_EQ(wait(), (std::vector{folder / "Shaders/Sky.hlsl"}));

    // A folder that is dropped in brings its files.
    const TemporaryFolder elsewhere;
    elsewhere.Write("Models/Crane/Crane.glb", "");
    // The rename moves the whole tree in one step, with no write to the file inside the watched
    // folder, so the watcher has to look into the new folder itself.
    std::filesystem::rename(elsewhere / "Models", folder / "Models");
    EXPECT_EQ(wait(), (std::vector{folder / "Models/Crane/Crane.glb"}));

    // An hour of age rules out that these are still resting: the result is empty because one path
    // is missing and the other is a folder.
    watcher.Add(folder / "gone.json", FileWatcher::Clock::now() - 1h);
    watcher.Add(folder / "Shaders", FileWatcher::Clock::now() - 1h);
    EXPECT_TRUE(watcher.TakeSettled().empty());
}

TEST(FileWatcher, KnowsWhatAFileMeans) {
    const auto classify = [](const char* file) { return ClassifyChangedFile(file, "/game/Engine/Shaders"); };
    EXPECT_EQ(classify("/game/Engine/Shaders/Post/Bloom.hlsl"), ChangedFile::Shader);
    EXPECT_EQ(classify("/game/Engine/Shaders/Readme.txt"), ChangedFile::Ignored);
    // The last extension decides, so a temporary copy of a shader doesn't count as a shader.
    EXPECT_EQ(classify("/game/Engine/Shaders/Bloom.hlsl.tmp"), ChangedFile::Ignored);
    EXPECT_EQ(classify("/game/Assets/Tank.json"), ChangedFile::Asset);
    EXPECT_EQ(classify("/game/Assets/Tank.json.bak"), ChangedFile::Ignored);
}

TEST(SunAndSky, FollowTheHour) {
    const auto at = [](float hours) {
        SceneView view;
        ComputeSunAndSky(hours, view);
        return view;
    };
    const SceneView noon = at(12), dawn = at(6), midnight = at(0);
    // With y at 0.866 and z at -0.5 nothing is left for x in a unit vector: the noon sun stands 60
    // degrees high.
    EXPECT_NEAR(noon.SunDirection.y, 0.8660f, 1e-4f);
    EXPECT_NEAR(noon.SunDirection.z, -0.5f, 1e-4f);
    EXPECT_NEAR(noon.SunIntensity, 1.6f, 1e-5f);
    EXPECT_NEAR(noon.SunColor.y, 0.92f, 1e-5f);
    // 7/27 is a smoothstep at one third: 1/9 * (3 - 2/3). It leaves about 0.415 of the noon's 1.6.
    EXPECT_NEAR(dawn.SunIntensity, 1.6f * 7 / 27, 1e-4f);
    EXPECT_NEAR(dawn.SunColor.z, 0.18f, 1e-5f);
    EXPECT_NEAR(midnight.SunDirection.y, 0.8660f, 1e-4f) << "the moon";
    EXPECT_NEAR(midnight.SunIntensity, 0.12f, 1e-5f);
    EXPECT_EQ(midnight.NightFactor, 1);
    EXPECT_NEAR(midnight.Daylight, 0.06f, 1e-6f);
    // Hours wrap around the day in both directions: 25 is 1 and -1 is 23, the latter but for
    // rounding.
    EXPECT_EQ(at(25).SunDirection.x, at(1).SunDirection.x);
    EXPECT_NEAR(at(-1).SunDirection.x, at(23).SunDirection.x, 1e-6f);
}

TEST(RenderOptionsApply, SpeaksTheRenderersLanguage) {
    // The defaults of both records mean the same, but for the target that only options know.
    const RendererSettings defaults = ToRendererSettings({}, {}, 0);
    // The last argument is a peak brightness: 0 leads to 1000 here, while the 600 given below
    // arrives as it is.
    EXPECT_EQ(defaults.Post.PeakBrightness, 1000);
    EXPECT_EQ(defaults.Ssao.Samples, SsaoSettings{}.Samples);
    EXPECT_EQ(defaults.RayTracing.MaxBounces, 6u);
    EXPECT_EQ(defaults.DynamicResolution.TargetFps, 60);

    RenderOptions options;
    options.AutoExposure = false;
    options.Exposure = 1.5f;
    options.RenderScale = 67;
    options.CameraFeeds = 0;
    options.TexturePoolMB = 512;
    options.RaytracedRefraction = false;
    RendererSettings current;
    // No option sets this, so the value must come through from the current settings.
    current.ReflectionProbes.CapturesPerFrame = 7;
    const RendererSettings settings = ToRendererSettings(options, current, 600);
    EXPECT_EQ(settings.Post.ManualExposure, 1.5f);
    EXPECT_EQ(settings.Post.ExposureCompensation, 0);
    // The option is in percent: 67 becomes 0.67.
    EXPECT_FLOAT_EQ(settings.Post.RenderScale, 0.67f);
    EXPECT_EQ(settings.Post.PeakBrightness, 600);
    EXPECT_FALSE(settings.CameraFeeds.Enabled || settings.RayTracing.Refraction);
    EXPECT_TRUE(settings.RayTracing.Reflections);
    EXPECT_EQ(settings.Textures.PoolBytes, 512u << 20);
    EXPECT_EQ(settings.ReflectionProbes.CapturesPerFrame, 7u) << "not the player's to choose";
}

TEST(RenderOptionsApply, TakesEveryOptionToTheRenderer) {
    // The sun and its clock go to the scene, the quality stands for a render scale, and any peak is allowed.
    const std::set<std::string_view> others{"timeOfDay", "animateTime", "sunSize", "upscalerQuality", "peakNits"};
    const RendererSettings defaults = ToRendererSettings({}, {}, 0);
    for (const RenderOptionField& field : RenderOptionFields()) {
        // A field may have no key. That is asked first because a string_view can't be made from a
        // null pointer; such fields are still tested.
        if (field.Key && others.contains(field.Key)) continue;
        // Fresh options for each field, so that a difference can only come from that one.
        RenderOptions options;
        std::visit(
            [&](auto member) {
                auto& value = options.*member;
                using Value = std::remove_reference_t<decltype(value)>;
                // Each kind of value is moved off its default. A number goes to its minimum, or to
                // its maximum if it is there already: in a range of 0 to 100, 60 becomes 0 and 0
                // becomes 100. The comparison is between whole numbers, so 0.5 counts as 0 and
                // goes to 100.
                if constexpr (std::is_same_v<Value, bool>)
                    value = !value;
                else if constexpr (std::is_same_v<Value, std::string>)
                    value += "x";
                else
                    value = static_cast<Value>(
                        static_cast<int>(value) == static_cast<int>(field.Minimum) ? field.Maximum : field.Minimum);
            },
            field.Value);
        EXPECT_FALSE(ToRendererSettings(options, {}, 0) == defaults) << (field.Key ? field.Key : field.Label);
    }
}

} // namespace
