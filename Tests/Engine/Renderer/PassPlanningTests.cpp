/*
 * Checks the decisions made before passes are recorded: which camera feeds are drawn, how shadow
 * cascades are placed, how ambient occlusion spreads its samples, which resolution is used and
 * which upscaler runs. Most of these are plain functions of their arguments, so tables of cases
 * with expected results cover them. The resolution controller and the sweep keep state, and there
 * the order of calls matters. Upscaler modules are compiled from C while the test runs and then
 * loaded like real ones.
 */
#include "Renderer/AmbientOcclusion.h"
#include "Renderer/CameraFeeds.h"
#include "Renderer/DynamicResolution.h"
#include "Renderer/SunShadows.h"
#include "Renderer/UpscalerModule.h"

#include "Core/Files.h"

#include <cstdlib>
#include <fmt/format.h>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <limits>
#include <set>

namespace Engine {
namespace {

using namespace DirectX;
using namespace RendererDetail;

constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();

// ---- Camera feeds ------------------------------------------------------------------------------------------------

TEST(CameraFeeds, TakeTurnsAtTheirRates) {
    using Due = std::vector<std::uint32_t>;
    // One call with the timers before it, the feeds expected to be due, and the first timer after
    // it.
    struct Frame {
        const char* What;
        float Time;
        std::vector<CameraFeedTimer> Timers;
        std::vector<float> Rates;
        Due Expected;
        float FirstTimer; ///< Afterwards.
    };
    constexpr float kFrame = 1.0f / 60;
    // At 10 pictures a second the period is 0.1 s. With 0.09 and 0.12 s on the clock, a frame of
    // 1/60 s makes both feeds due, but only the later one is drawn and the other keeps its 0.107
    // s. The next frame brings that to 0.123 s, so it is drawn and carries 0.023 s over, which
    // keeps the average rate. At 0.217 s more than two periods have passed, and the timer starts
    // from 0 instead of catching up.
    const Frame frames[] = {
        {"one of the new ones", kFrame, {{}, {}, {}}, {10, 10, 10}, {0}, 0},
        {"then the next", kFrame, {{0, true}, {}, {}}, {10, 10, 10}, {1}, kFrame},
        {"a pause draws only new ones", 0, {{0.05f, true}, {}}, {10, 10}, {1}, 0.05f},
        {"and nothing else", 0, {{0.05f, true}, {0, true}}, {10, 10}, {}, 0.05f},
        {"the latest first", kFrame, {{0.09f, true}, {0.12f, true}}, {10, 10}, {1}, 0.09f + kFrame},
        {"who was left out is next",
         kFrame,
         {{0.09f + kFrame, true}, {0.02f, true}},
         {10, 10},
         {0},
         0.09f + kFrame * 2 - 0.1f},
        {"two periods late begins afresh", kFrame, {{0.2f, true}}, {10}, {0}, 0},
        {"long frames count as a quarter of a second", 5, {{0, true}}, {3}, {}, 0.25f},
        {"no number is no time", kNaN, {{}}, {10}, {0}, 0},
    };
    for (const Frame& frame : frames) {
        std::vector<CameraFeedTimer> timers = frame.Timers;
        // Filled beforehand to show that old contents are cleared, even when no feed is due.
        Due due{7};
        ChooseDueCameraFeeds(timers, frame.Rates, frame.Time, due);
        EXPECT_EQ(due, frame.Expected) << frame.What;
        EXPECT_NEAR(timers[0].Seconds, frame.FirstTimer, 1e-5f) << frame.What;
        for (const std::uint32_t i : due) EXPECT_TRUE(timers[i].Started) << frame.What;
    }
}

// ---- Sun shadows -------------------------------------------------------------------------------------------------

XMFLOAT3 Project(const ShadowCascade& cascade, XMFLOAT3 point) {
    // Gives the place in the cascade's clip space, where x and y from -1 to 1 and z from 0 to 1
    // are inside.
    XMFLOAT3 result;
    XMStoreFloat3(&result, XMVector3TransformCoord(XMLoadFloat3(&point), XMLoadFloat4x4(&cascade.ViewProjection)));
    return result;
}

TEST(SunShadows, SplitTheRangeIntoGrowingSlices) {
    // Each split is 95% logarithmic and 5% even. The first is 0.95 * 0.05 * 20000^(1/4) + 0.05 *
    // 250.04, about 0.56 + 12.5 = 13.1.
    const std::array<float, 4> splits = SplitShadowRange(0.05f, 1000, 4, 0.95f);
    EXPECT_NEAR(splits[0], 13.1f, 0.1f);
    EXPECT_NEAR(splits[1], 31.7f, 0.1f);
    EXPECT_NEAR(splits[2], 117.4f, 0.1f);
    // The last split must be the range itself, without rounding, so the slices end exactly where
    // shadows do.
    EXPECT_EQ(splits[3], 1000);
    EXPECT_EQ(SplitShadowRange(0.1f, 300, 1, 0.95f)[0], 300);
}

TEST(SunShadows, HoldTheWholeSliceWhateverTheSun) {
    const ShadowCamera camera{{10, 5, -3}, {0, 0, 1}, 1.2f, 0.7f};
    // Directions needn't have length 1. Straight up is parallel to the usual up vector, and a zero
    // vector is no direction at all, yet both must give a usable cascade.
    for (const XMFLOAT3 sun : {XMFLOAT3{0.4f, 0.5f, 0.7f}, XMFLOAT3{0, 1, 0}, XMFLOAT3{0, 0, 0}, XMFLOAT3{-3, 0.1f, 0}})
        for (const bool snap : {false, true}) {
            const ShadowCascade cascade = FitShadowCascade(camera, 5, 40, sun, 1024, snap, 20);
            // Goes through the eight corners of the slice. At depth 40 they lie 40 * 1.2 = 48 to
            // the sides and 40 * 0.7 = 28 up and down from the view axis.
            for (const float depth : {5.0f, 40.0f})
                for (const float x : {-1.0f, 1.0f})
                    for (const float y : {-1.0f, 1.0f}) {
                        const XMFLOAT3 place =
                            Project(cascade, {10 + x * camera.TanX * depth, 5 + y * camera.TanY * depth, -3 + depth});
                        EXPECT_LT(std::abs(place.x), 1);
                        EXPECT_LT(std::abs(place.y), 1);
                        EXPECT_GT(place.z, -0.001f);
                        EXPECT_LT(place.z, 1);
                    }
        }
    // What is nearer to the sun has the greater depth.
    const ShadowCascade noon = FitShadowCascade(camera, 5, 40, {0, 1, 0}, 1024, true, 0);
    EXPECT_GT(Project(noon, {10, 8, 15}).z, Project(noon, {10, 2, 15}).z);
}

TEST(SunShadows, MoveByWholeTexels) {
    ShadowCamera camera{{0, 2, 0}, {0, 0, 1}, 1, 0.6f};
    const auto fit = [&](float x) {
        camera.Position.x = x;
        return FitShadowCascade(camera, 0.1f, 30, {0, 1, 0}, 1024, true, 0);
    };
    const ShadowCascade first = fit(0.5f);
    std::set<float> places;
    for (int i = 0; i < 10; ++i) {
        // Ten steps of a fifth of a texel move the camera by 1.8 texels in all. Snapped to whole
        // texels, the centre can only take two or three places; without snapping the distances
        // wouldn't be whole, and shadow edges would crawl as the camera moves.
        const ShadowCascade moved = fit(0.5f + static_cast<float>(i) * first.TexelSize * 0.2f);
        const float texels = (moved.Center.x - first.Center.x) / first.TexelSize;
        EXPECT_NEAR(texels, std::round(texels), 0.01f);
        places.insert(std::round(texels));
    }
    EXPECT_LE(places.size(), 3u);
    EXPECT_GE(places.size(), 2u);
}

// ---- Ambient occlusion -------------------------------------------------------------------------------------------

TEST(Ssao, ShapesItsSamplesIntoSlicesAndSteps) {
    struct Case {
        std::int32_t Samples;
        std::uint32_t Slices, Steps;
    };
    // A slice of four steps uses 8 samples, two for each step, so 16 samples make 2 slices. The
    // number of slices is held to 1 to 4, and below 8 samples a single slice gets by with two
    // steps, even for counts that make no sense.
    for (const Case& test : {Case{8, 1, 4}, Case{16, 2, 4}, Case{24, 3, 4}, Case{32, 4, 4}, Case{100, 4, 4},
                             Case{4, 1, 2}, Case{1, 1, 2}, Case{-5, 1, 2}}) {
        const SsaoLayout layout(1921, 1080, true, test.Samples);
        EXPECT_EQ(layout.Slices, test.Slices) << test.Samples;
        EXPECT_EQ(layout.Steps, test.Steps) << test.Samples;
        // Half size rounds up, so the odd last column of 1921 is still covered.
        EXPECT_EQ(layout.Width, 961u);
        EXPECT_EQ(layout.Height, 540u);
    }
    EXPECT_EQ(SsaoLayout(1, 1, true, 16).Width, 1u);
    // Even an empty picture gives a size of 1, since a texture can't have a size of 0.
    EXPECT_EQ(SsaoLayout(0, 0, false, 16).Height, 1u);
}

TEST(Ssao, JitterRepeatsAfter64Frames) {
    const auto first = [](std::uint32_t frame, bool jittered) { return SsaoSamplePattern(frame, jittered)[0]; };
    EXPECT_EQ(first(0, true).x, first(64, true).x);
    EXPECT_NE(first(1, true).x, first(2, true).x);
    // Without jitter the frame number has no influence.
    EXPECT_EQ(first(1, false).y, first(2, false).y);
    EXPECT_FLOAT_EQ(first(0, false).y, 5.5f / 16);
}

// ---- Dynamic resolution ------------------------------------------------------------------------------------------

TEST(DynamicResolution, FollowsTheGpuTime) {
    DynamicResolutionController controller;
    controller.SetRange(50, 100, 1000.0f / 60);
    // Reports each frame as drawn at the current percentage, so the samples always count.
    const auto feed = [&](int frames, float milliseconds) {
        for (int i = 0; i < frames; ++i) controller.AddSample(milliseconds, controller.Percent(), false);
    };
    feed(7, 20);
    EXPECT_EQ(controller.Percent(), 100);
    // The eighth slow frame is enough to act. At 85% a frame has about 72% of the pixels, which
    // would bring 20 ms down to some 14.5 ms, below the 16.7 ms allowed.
    feed(1, 20);
    EXPECT_EQ(controller.Percent(), 85);
    EXPECT_EQ(controller.LastPercentile90(), 20);
    // Going up is slower than going down: it takes 30 fast frames at the new size and moves by
    // only 5%, which keeps the size from swinging back and forth.
    feed(29, 10);
    EXPECT_EQ(controller.Percent(), 85);
    feed(1, 10);
    EXPECT_EQ(controller.Percent(), 90);

    // Frames drawn at another size, and times that are none, tell nothing.
    for (int i = 0; i < 40; ++i) controller.AddSample(50, 85, false);
    for (const float time : {0.0f, -1.0f, kNaN}) EXPECT_FALSE(controller.AddSample(time, 90, false));
    // 0 means that no samples are held, so none of those above was kept.
    EXPECT_EQ(controller.Percentile90(), 0);
    // However slow the frames are, the lower end of the range holds.
    feed(400, 500);
    EXPECT_EQ(controller.Percent(), 50);

    // A new range keeps what lies in it.
    controller.SetRange(50, 80, 10);
    EXPECT_EQ(controller.Percent(), 50);
    controller.SetRange(60, 80, 10);
    EXPECT_EQ(controller.Percent(), 60);
}

TEST(DynamicResolution, KnowsBudgetsAndSizes) {
    // The refresh rate of 144 sets the budget when no limit is given, and 60 stands in when it
    // isn't known. A limit of 30 prevails over both 144 and 120. One frame a second would allow
    // 1000 ms, but the budget stops at 100.
    EXPECT_FLOAT_EQ(FrameBudget(0, 0, true, 144), 1000.0f / 144);
    EXPECT_FLOAT_EQ(FrameBudget(0, 0, true, 0), 1000.0f / 60);
    EXPECT_FLOAT_EQ(FrameBudget(0, 30, true, 144), 1000.0f / 30);
    EXPECT_FLOAT_EQ(FrameBudget(120, 30, false, 0), 1000.0f / 30);
    EXPECT_FLOAT_EQ(FrameBudget(1, 0, false, 0), 100);

    EXPECT_EQ(ScaledTargetSize(1920, 85, 1920), 1632u);
    // Full size is kept even when odd, while half of 1281 becomes 640. Half of 2 would be 1, but 2
    // is the least.
    EXPECT_EQ(ScaledTargetSize(1281, 100, 1281), 1281u);
    EXPECT_EQ(ScaledTargetSize(1281, 50, 1281), 640u);
    EXPECT_EQ(ScaledTargetSize(2, 50, 2), 2u);
    // A scale that is no number counts as full size; others are rounded to whole percents and not
    // let below 50.
    EXPECT_EQ(RenderScalePercent(kNaN), 100);
    EXPECT_EQ(RenderScalePercent(0.1f), 50);
    EXPECT_EQ(RenderScalePercent(0.666f), 67);

    ResolutionSweep sweep;
    std::vector<std::int32_t> percents;
    // The sweep starts from the upper end, goes down in steps of 5 and turns round at each end
    // without repeating it.
    for (int i = 0; i < 8; ++i) percents.push_back(sweep.Step(90, 100, 1));
    EXPECT_THAT(percents, testing::ElementsAre(95, 90, 95, 100, 95, 90, 95, 100));
}

// ---- Upscalers ---------------------------------------------------------------------------------------------------

TEST(Upscalers, AreChosenByWhatTheyCanDo) {
    std::vector<UpscalerEntry> entries = BuiltInUpscalers();
    // A temporal upscaler that can't go below 67%, so it can be turned down both for lack of TAA
    // and for the scale.
    entries.push_back({"module", "Module", true, false, false, false, 0.67f, 1});
    struct Case {
        const char* Requested;
        bool Taa, Upscaling;
        float Scale;
        const char *Chosen, *Reason;
    };
    // Without TAA the choice falls to "spatial", otherwise to "temporal". Without upscaling,
    // "temporal" still runs as long as TAA is on, and with neither there is none. A reason is
    // given when a module is passed over for something it lacks, but not when the settings simply
    // call for no upscaling.
    for (const Case& test : {
             Case{"temporal", true, true, 0.5f, "temporal", ""},
             Case{"temporal", false, true, 0.5f, "spatial", ""},
             Case{"module", false, true, 0.8f, "spatial", "'module' needs TAA"},
             Case{"module", true, true, 0.8f, "module", ""},
             Case{"module", true, true, 0.5f, "temporal", "'module' handles 67-100%, not 50%"},
             Case{"module", true, false, 1, "temporal", ""},
             Case{"gone", true, true, 0.5f, "temporal", "'gone' isn't loaded"},
             Case{"spatial", true, true, 0.5f, "spatial", ""},
             Case{"temporal", false, false, 1, "", ""},
         }) {
        const UpscalerChoice choice = SelectUpscaler(entries, test.Requested, test.Taa, test.Upscaling, test.Scale);
        // Index is only used when InUse is set; an empty name in the table means none.
        EXPECT_EQ(choice.InUse ? entries[choice.Index].Id : "", test.Chosen) << test.Requested;
        EXPECT_EQ(choice.Reason, test.Reason);
    }
}

TEST(Upscalers, JitterCoversThePixel) {
    EXPECT_FLOAT_EQ(TemporalJitter(0, 1).x, 0);
    EXPECT_FLOAT_EQ(TemporalJitter(0, 1).y, 1.0f / 3 - 0.5f);
    // The pattern repeats after 8 frames at a ratio of 1 and after 32 at 2, growing with the
    // square: each pixel of the output needs its share of samples, and there are four times as
    // many.
    EXPECT_EQ(TemporalJitter(3, 1).x, TemporalJitter(11, 1).x);
    EXPECT_NE(TemporalJitter(3, 2).x, TemporalJitter(11, 2).x);
    EXPECT_EQ(TemporalJitter(3, 2).x, TemporalJitter(35, 2).x);
}

/// Builds a module from what makes it differ, as someone else's compiler would.
class UpscalerModules : public testing::Test {
protected:
    void SetUp() override {
        // The process id keeps test runs at the same time out of each other's folders.
        m_Folder = std::filesystem::temp_directory_path() / fmt::format("upscalers-{}", getpid());
        std::filesystem::create_directories(m_Folder);
    }
    void TearDown() override { std::filesystem::remove_all(m_Folder); }

    // Writes a module in C, compiles it into a shared library and loads it, returning the loader's
    // message, which is empty on success. The arguments are put into the source, so create may be
    // "0" for a missing function and exported may be a name the loader doesn't look for.
    std::string Load(const std::string& file, const std::string& name, const std::string& create = "Make",
                     int version = 1, const std::string& exported = "MRVT_GetUpscalerModule") {
        // Doubled braces are single ones after formatting. The structure repeats the interface by
        // hand, and its size of 88 holds for 8-byte pointers: 40 bytes up to unused and six
        // pointers. The display name, jitter and reset are left null, and the scales 0.1 and 7 lie
        // outside what is allowed, so loading shows how gaps and excesses are handled.
        std::ofstream(m_Folder / "module.c") << fmt::format(R"(
            struct Module {{
                unsigned version, size; const char *name, *display; unsigned flags; float low, high; unsigned unused;
                void *create, *destroy, *resize, *jitter, *record, *reset;
            }};
            static void* Make(const void* arguments) {{ return (void*)1; }}
            static int Work(void) {{ return 1; }}
            static struct Module module = {{{}, 88, "{}", 0, 9, 0.1f, 7, 0, {}, Work, Work, 0, Work, 0}};
            struct Module* {}(unsigned version) {{ return &module; }})",
                                                            version, name, create, exported);
        const std::filesystem::path path = m_Folder / file;
        const std::string command =
            fmt::format("cc -w -shared -fPIC -o '{}' '{}'", path.string(), (m_Folder / "module.c").string());
        EXPECT_EQ(std::system(command.c_str()), 0);
        std::string message;
        // Replaces the module of an earlier call; after a refusal the pointer is null.
        m_Module = LoadUpscalerModule(path, message);
        return message;
    }

    std::filesystem::path m_Folder;
    std::unique_ptr<UpscalerModule> m_Module;
};

TEST_F(UpscalerModules, LoadWithTheirFactsHeldInRange) {
    EXPECT_EQ(Load("b.DLL", "sharp-2"), "");
    ASSERT_TRUE(m_Module);
    const UpscalerEntry& entry = m_Module->Entry;
    // The module gives no display name, so its id takes that place.
    EXPECT_EQ(entry.DisplayName, "sharp-2");
    EXPECT_TRUE(entry.Temporal && entry.SharpensItself && !entry.AntiAliasesAtNative);
    // The scales of 0.1 and 7 are brought into the range from 0.5 to 1.
    EXPECT_EQ(entry.MinScale, 0.5f);
    EXPECT_EQ(entry.MaxScale, 1);
    std::ofstream(m_Folder / "a.dll") << "no library";
    // The list is sorted, takes the ending in any case and leaves out module.c. It doesn't open
    // the files, so a.dll is listed although it is no library.
    EXPECT_THAT(ListUpscalerModuleFiles(m_Folder), testing::ElementsAre(m_Folder / "a.dll", m_Folder / "b.DLL"));
    EXPECT_TRUE(ListUpscalerModuleFiles(m_Folder / "none").empty());
}

TEST_F(UpscalerModules, ThatDontFitAreRefusedWithTheReason) {
    EXPECT_EQ(Load("a.dll", "ok", "Make", 1, "Other"),
              "a.dll is not an upscaler module (no MRVT_GetUpscalerModule export)");
    EXPECT_EQ(Load("b.dll", "ok", "Make", 2),
              "b.dll is built for upscaler interface version 2 (the engine has 1): rebuild it");
    EXPECT_EQ(Load("c.dll", "ok", "0"), "c.dll: create, destroy, resize and record are required");
    int i = 0;
    // One name is taken by a built-in upscaler, one has a capital, one is empty and one is 34
    // characters long. Each gets a file of its own, so no library loaded before from the same path
    // can answer instead.
    for (const std::string name : {"temporal", "Sharp", "", "a234567890123456789012345678901234"})
        EXPECT_THAT(Load(fmt::format("name{}.dll", ++i), name), testing::HasSubstr("invalid name '" + name + "'"));
    std::ofstream(m_Folder / "text.dll") << "no library";
    std::string message;
    EXPECT_FALSE(LoadUpscalerModule(m_Folder / "text.dll", message));
    EXPECT_EQ(message, "can't load text.dll (error 126)");
}

} // namespace
} // namespace Engine
