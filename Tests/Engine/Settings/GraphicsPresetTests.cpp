/*
 * Checks how a graphics preset is read, recommended, applied and tracked. A table parsed from JSON
 * holds the render options and requirements of each preset; the recommendation starts from the GPU
 * class and steps down where the machine falls short. The selector then writes a preset into the
 * player's settings and watches later edits, which can turn it Custom. Choices from the command
 * line apply to the running settings, while a separate saved copy keeps what the player wants.
 */
#include "Settings/GraphicsPresetSelector.h"

#include "Core/HardwareProfile.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace Engine;

namespace {

constexpr std::uint64_t kGigabyte = 1ull << 30;

// A machine with one full HD display, on which only the class, the memory budget and the cores
// vary between tests. The name and ids turn up again in the texts that the tests expect.
HardwareProfile Machine(GpuClass gpuClass, std::uint64_t budget, std::uint32_t cores = 8) {
    HardwareProfile profile;
    profile.Gpu.Name = "Test GPU";
    profile.Gpu.VendorId = 0x10DE;
    profile.Gpu.DeviceId = 0x2786;
    profile.Gpu.RaytracingTier = 11;
    profile.Gpu.LocalBudget = budget;
    profile.Gpu.Class = gpuClass;
    profile.Cpu.PerformanceCores = cores;
    profile.Displays = {{"Display", 1920, 1080, 60, true}};
    return profile;
}

TEST(GraphicsPresets, ShippedFileFollowsItsRules) {
    const GraphicsPresetTable table = LoadGraphicsPresets();
    const auto keys = [&](GraphicsPreset preset) {
        std::vector<std::string> names;
        for (const auto& [name, value] : table.Presets[static_cast<std::size_t>(preset)].Render.AsObject())
            names.push_back(name);
        return names;
    };
    // A key that one preset leaves out would keep the value of the preset before it.
    const std::vector<std::string> ultra = keys(GraphicsPreset::Ultra);
    for (const GraphicsPreset preset :
         {GraphicsPreset::Minimum, GraphicsPreset::Low, GraphicsPreset::Medium, GraphicsPreset::High})
        EXPECT_EQ(keys(preset), ultra) << GraphicsPresetName(preset);
    EXPECT_EQ(std::count(ultra.begin(), ultra.end(), "vsync"), 0) << "it must not turn a preset Custom";
    EXPECT_EQ(std::count(ultra.begin(), ultra.end(), "renderScale"), 1);
    // Default render options must equal Ultra, so a changed default needs the same change in the
    // shipped file.
    EXPECT_TRUE(MatchesGraphicsPreset(table, GraphicsPreset::Ultra, true, {})) << "Ultra is the defaults";
    EXPECT_FALSE(MatchesGraphicsPreset(table, GraphicsPreset::High, true, {}));
    EXPECT_EQ(RecommendGraphicsPreset(Machine(GpuClass::Software, 0), table).Preset, GraphicsPreset::Minimum);
}

TEST(GraphicsPresets, TellEveryMistakeAndKeepTheRest) {
    GraphicsPresetTable table;
    std::string errors;
    // Holds one mistake or more in each part of the table. Names are matched without regard to
    // case: "High" and "LOW" are accepted.
    ParseGraphicsPresetTable(table, *JsonValue::Parse(R"({
        "presets": {"High": {"render": {"ssao": false, "glow": 1}, "pending": {"rain": 1}, "minBudgetMB": 2000000,
                             "minPerformanceCores": -5},
                    "Custom": {}},
        "auto": {"byClass": {"discretemid": {"raytracing": "LOW"}, "Abacus": {}}, "largeDisplayPixels": -1,
                 "largeDisplayClass": 3}})"),
                             &errors);
    // All mistakes land in one string, joined by semicolons, in the order in which the parts are
    // checked.
    EXPECT_EQ(errors,
              "High: 'glow' isn't a render option; "
              "'Custom' isn't a fixed preset (minimum, low, medium, high, ultra); "
              "high: pending 'rain' isn't in pendingFeatures; "
              "auto.byClass.discretemid: 'raster' needs a fixed preset; auto.byClass: unknown GPU class 'Abacus'; "
              "auto.largeDisplayClass: unknown GPU class ''");
    const GraphicsPresetTable::Entry& high = table.Presets[static_cast<std::size_t>(GraphicsPreset::High)];
    // Numbers out of range are moved to the nearest limit: 2000000 to 1000000, -5 to 0.
    EXPECT_EQ(high.MinBudgetMB, 1'000'000u);
    EXPECT_EQ(high.MinPerformanceCores, 0u);
    // Entry 4 belongs to discretemid. Its ray tracing preset is taken although the raster one is
    // missing, which keeps its earlier value.
    EXPECT_EQ(table.RaytracingPresetByClass[4], GraphicsPreset::Low);
    EXPECT_EQ(table.RasterPresetByClass[4], GraphicsPreset::Ultra);
    EXPECT_EQ(table.LargeDisplayPixels, 0u);

    errors.clear();
    ParseGraphicsPresetTable(table, *JsonValue::Parse(R"({"version": 2, "presets": {"nonsense": 1}})"), &errors);
    // A newer version ends the reading at once, so the faulty presets behind it aren't mentioned.
    EXPECT_EQ(errors, "graphics preset table version 2 is newer than this build reads (up to 1)");
}

// Gives the selection tests a small table, in which memory and cores limit only the upper presets,
// and the settings that the selector works on.
class Selection : public testing::Test {
protected:
    Selection() {
        ParseGraphicsPresetTable(Table, *JsonValue::Parse(R"({
            "presets": {"low": {"render": {"renderScale": 67, "bloom": false}}, "medium": {"render": {"renderScale": 100, "bloom": false}},
                        "high": {"render": {"renderScale": 100, "bloom": true}, "withoutRaytracing": {"ssrSteps": 99}, "minBudgetMB": 6000},
                        "ultra": {"render": {"renderScale": 100, "bloom": true}, "minBudgetMB": 9000, "minPerformanceCores": 6}}})"));
        // An argument list that is there but empty, so no option overrides the preset unless a
        // test sets one.
        Selector.Arguments.emplace();
    }
    // Goes through a game start: recommend for the machine, hand the result to the selector, then
    // let it choose. A test that wants other settings or arguments must set them before this.
    void Start(bool raytracing = true, const HardwareProfile& machine = Machine(GpuClass::DiscreteMid, 7 * kGigabyte)) {
        Selector.Init(Table, RecommendGraphicsPreset(machine, Table), raytracing, machine);
        Selector.ChooseAtStart(Graphics, Render, true);
    }

    GraphicsPresetTable Table;
    GraphicsPresetSelector Selector;
    GraphicsSettings Graphics;
    RenderOptions Render;
};

TEST_F(Selection, RecommendsWhatTheMachineCarries) {
    HardwareProfile machine = Machine(GpuClass::DiscreteMid, 7 * kGigabyte);
    // Ultra asks for 9000 MB, which is 8.8 GB, so 7 GB isn't enough. High asks for 6000 MB, which
    // fits, and the steps down end there.
    EXPECT_EQ(
        DescribeGraphicsRecommendation(RecommendGraphicsPreset(machine, Table)),
        "High (Test GPU, 7.0 GB: DiscreteMid with ray tracing: Ultra; VRAM budget 7.0 GB < 8.8 GB for Ultra: High)");
    machine = Machine(GpuClass::DiscreteMid, 16 * kGigabyte, 4);
    machine.Displays.push_back({"Second", 7680, 4320, 60, false});
    // Memory now suffices for Ultra, but four cores don't. The larger second display has no say,
    // as it isn't the main one.
    EXPECT_EQ(RecommendGraphicsPreset(machine, Table).Reasons.back(), "4 performance cores < 6 for Ultra: High");
    machine.Displays[0] = {"First", 3840, 2160, 60, true};
    // Once the main display itself is 4K, the result drops below what the cores allow.
    EXPECT_EQ(RecommendGraphicsPreset(machine, Table).Reasons.back(), "3840x2160 display: Medium");
    machine.Gpu.Class = GpuClass::DiscreteHigh;
    // This class isn't lowered for a 4K display, so only the step for the cores remains.
    EXPECT_EQ(RecommendGraphicsPreset(machine, Table).Preset, GraphicsPreset::High);
    // A class outside the known ones must give the lowest preset and not read past the tables.
    machine.Gpu.Class = static_cast<GpuClass>(9);
    EXPECT_EQ(RecommendGraphicsPreset(machine, Table).Preset, GraphicsPreset::Minimum);
}

TEST_F(Selection, FollowsThePlayersEdits) {
    Start();
    // Auto stays the player's choice, and the label adds what it led to.
    EXPECT_EQ(Selector.PresetLabel(Graphics.Preset), "Auto (High)");
    Selector.Select(Graphics, Render, GraphicsPreset::Low);
    EXPECT_EQ(Render.RenderScale, 67);
    // The preset names only the scale of 67; the matching upscaler quality is derived from it.
    EXPECT_EQ(Render.UpscalerQuality, UpscalerQuality::Quality);

    Render.Vsync = false;
    Selector.NoteChange(Graphics, Render);
    EXPECT_EQ(Graphics.Preset, GraphicsPreset::Low) << "the preset doesn't speak of it";
    Render.RenderScale = 80;
    Selector.NoteChange(Graphics, Render);
    EXPECT_EQ(Graphics.Preset, GraphicsPreset::Custom);
    Selector.Select(Graphics, Render, GraphicsPreset::Auto);
    // Back on Auto, the recommended High is applied again, with its bloom.
    EXPECT_TRUE(Render.Bloom);
}

TEST_F(Selection, ReplacesRaysWithoutThem) {
    Graphics.Preset = GraphicsPreset::High;
    Start(false);
    // Taken from the withoutRaytracing part, which is laid over the preset's render options when
    // there are no rays.
    EXPECT_EQ(Render.SsrSteps, 99);
    EXPECT_FALSE(Render.RaytracedShadows || Render.GlobalIllumination || Render.Caustics);
    EXPECT_TRUE(Render.Denoise);
    // The comparison makes the same replacements; otherwise the preset would turn Custom on such a
    // machine.
    EXPECT_TRUE(MatchesGraphicsPreset(Table, GraphicsPreset::High, false, Render));
}

TEST_F(Selection, LetsTheCommandLineRuleOneRun) {
    Selector.Arguments = {"--frames=3", "--graphics-preset=LOW", "--no-ssr"};
    Graphics.Preset = GraphicsPreset::High;
    Graphics.RecommendedFor = "Old GPU";
    Start();
    EXPECT_EQ(Graphics.Preset, GraphicsPreset::Low);
    // Bloom is off because of Low, reflections because of their own argument.
    EXPECT_FALSE(Render.Bloom || Render.Ssr);
    ASSERT_TRUE(Selector.Saved);
    // The saved copy holds the player's High and not the Low of this run.
    EXPECT_EQ(Selector.Saved->Graphics.Preset, GraphicsPreset::High);
    EXPECT_TRUE(Selector.Saved->Render.Bloom);
    // The settings were recommended for another GPU, so the player is told what suits the new one,
    // and the new name is stored.
    EXPECT_EQ(Selector.GpuChangeNotice, GraphicsPreset::High);
    EXPECT_EQ(Graphics.RecommendedFor, "Test GPU (10DE:2786), driver unknown");

    // What the player changes meanwhile is kept, and nothing else.
    Selector.NoteChange(Graphics, Render);
    Render.RenderScale = 80;
    Selector.NoteChange(Graphics, Render);
    // Only the scale has changed since the last note, so only that goes into the copy. Bloom and
    // reflections, off just for this run, stay on there.
    EXPECT_EQ(Selector.Saved->Graphics.Preset, GraphicsPreset::Custom);
    EXPECT_EQ(Selector.Saved->Render.RenderScale, 80);
    EXPECT_TRUE(Selector.Saved->Render.Bloom && Selector.Saved->Render.Ssr);
    Selector.Select(Graphics, Render, GraphicsPreset::Low);
    EXPECT_EQ(Selector.Saved->Graphics.Preset, GraphicsPreset::Low);
    // A preset picked by the player is saved with its bloom off, but --no-ssr still counts for
    // this run alone.
    EXPECT_TRUE(!Selector.Saved->Render.Bloom && Selector.Saved->Render.Ssr);
}

TEST_F(Selection, DerivesThePresetOfOldSettings) {
    // Migrates a settings text and checks that a graphics section exists afterwards, whichever
    // preset comes out.
    const auto migrate = [&](const char* text) {
        JsonValue settings = *JsonValue::Parse(text);
        const GraphicsPreset preset = MigrateGraphicsSection(settings, Table);
        EXPECT_TRUE(settings.Find("graphics"));
        return preset;
    };
    EXPECT_EQ(migrate("{}"), GraphicsPreset::Auto);
    // Old values that agree with a full preset count as untouched and give Auto; one that departs
    // gives Custom. A preset already stored wins over both, even if the render values contradict
    // it.
    EXPECT_EQ(migrate(R"({"render": {"bloom": true}})"), GraphicsPreset::Auto);
    EXPECT_EQ(migrate(R"({"render": {"bloom": false}})"), GraphicsPreset::Custom);
    EXPECT_EQ(migrate(R"({"render": {"bloom": false}, "graphics": {"preset": "HIGH"}})"), GraphicsPreset::High);

    JsonValue settings = *JsonValue::Parse(R"({"render": {"dynamicResolutionTarget": 0, "bloom": true}})");
    EXPECT_TRUE(MigrateRenderSection(settings));
    // The old 0 becomes 60. A second call finds nothing to change and returns false, so it can run
    // at each start.
    EXPECT_EQ(settings.Find("render")->Find("dynamicResolutionTarget")->AsInt(), 60);
    EXPECT_FALSE(MigrateRenderSection(settings));
}

} // namespace
