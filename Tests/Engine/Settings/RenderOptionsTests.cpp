/*
 * Checks how render options are read from JSON and the command line, held in range, compared and
 * put into words. Both helpers begin with default options, so a case states just what it changes
 * and whatever it leaves out keeps its default. The table of fields is tested against the raw
 * bytes of the record, which ties the list of rows to the record's equality operator. The
 * remaining cases pin down rules between options, such as render scale with upscaler quality, and
 * the exact texts of the diff and the description.
 */
#include "Settings/RenderOptionFields.h"

#include <gtest/gtest.h>

using namespace Engine;

namespace {

// The parse result is dereferenced unchecked, so a case has to pass well-formed JSON. What is
// tested here is wrong values, not wrong syntax.
RenderOptions Read(const char* json) {
    RenderOptions options;
    options.FromJson(*JsonValue::Parse(json));
    return options;
}

RenderOptions FromArguments(std::vector<std::string> arguments) {
    RenderOptions options;
    options.ApplyCommandLine(arguments);
    return options;
}

TEST(RenderOptions, ReadBackWhatTheyWrite) {
    EXPECT_EQ(Read("{}"), RenderOptions{});
    // A scale of 70 belongs to no quality preset, so reading it also turns the quality to custom.
    // The round trip below has to bring back that derived value along with the ones given here.
    RenderOptions changed =
        Read(R"({"bloom": false, "shadowDistance": 333, "exposure": -1.25, "upscaler": "plain", "renderScale": 70})");
    EXPECT_EQ(changed.ShadowDistance, 333);
    RenderOptions again;
    again.FromJson(changed.ToJson());
    EXPECT_EQ(again, changed);
}

TEST(RenderOptions, EveryOptionHasItsRow) {
    RenderOptions options;
    auto* bytes = reinterpret_cast<unsigned char*>(&options);
    // One flag per byte of the record. Bytes that belong to a member with a row, or to one of the
    // exceptions, are marked; a byte still unmarked must not influence equality.
    std::vector<bool> known(sizeof(options));
    const auto mark = [&](const auto& member) {
        const auto first = reinterpret_cast<const unsigned char*>(&member) - bytes;
        std::fill_n(known.begin() + first, sizeof(member), true);
    };
    // Each row holds a pointer to a member in a variant. Visiting it gives the member its real
    // type, so that sizeof in mark covers the whole member and not just its first byte.
    for (const RenderOptionField& field : RenderOptionFields())
        std::visit([&](auto member) { mark(options.*member); }, field.Value);
    // Not the player's: measurements, and what goes with other options.
    mark(options.DynamicResolutionSweepFrames);
    mark(options.DynamicResolutionFixedPercent);
    mark(options.HdrOutputFlag);
    mark(options.PostFlag);

    // Whatever else changes the record is an option that was forgotten; the rest is padding.
    for (std::size_t i = 0; i < known.size(); ++i) {
        if (known[i]) continue;
        // Flipping the lowest bit turns a bool into its other valid value. The second flip
        // restores the byte, so the next round again differs from the defaults in a single place.
        bytes[i] ^= 1;
        EXPECT_EQ(options, RenderOptions()) << "the member at byte " << i << " has no row in RenderOptionFields.cpp";
        bytes[i] ^= 1;
    }
}

TEST(RenderOptions, HoldEveryValueInItsRange) {
    // Exactly one of the two member pointers is set in a case. Sizes snap to a supported step
    // (3000 to 2048, 300 to 256), the time of day wraps (-1 + 24 = 23, 49.5 - 48 = 1.5), and other
    // numbers stop at their limits. Peak nits of 0 stay 0, although 100 is raised to 200. A whole
    // number such as 1e300 has to be limited before its conversion, since an int can't hold it.
    const struct {
        const char* Json;
        float RenderOptions::*Real;
        int RenderOptions::*Whole;
        double Expected;
    } cases[] = {
        {R"({"localShadowAtlas": 3000})", nullptr, &RenderOptions::LocalShadowAtlas, 2048},
        {R"({"localShadowAtlas": 0})", nullptr, &RenderOptions::LocalShadowAtlas, 1024},
        {R"({"reflectionProbeResolution": 300})", nullptr, &RenderOptions::ReflectionProbeResolution, 256},
        {R"({"timeOfDay": -1})", &RenderOptions::TimeOfDay, nullptr, 23},
        {R"({"timeOfDay": 49.5})", &RenderOptions::TimeOfDay, nullptr, 1.5},
        {R"({"textureResolution": 26})", nullptr, &RenderOptions::TextureResolution, 50},
        {R"({"textureResolution": 0})", nullptr, &RenderOptions::TextureResolution, 25},
        {R"({"peakNits": 100})", nullptr, &RenderOptions::PeakNits, 200},
        {R"({"peakNits": 0})", nullptr, &RenderOptions::PeakNits, 0},
        {R"({"maxBounces": 1e300})", nullptr, &RenderOptions::MaxBounces, 12},
        {R"({"ssaoRadius": 1e300})", &RenderOptions::SsaoRadius, nullptr, 1.5},
        {R"({"sunSize": -3})", &RenderOptions::SunSize, nullptr, 0.05f},
        {R"({"dynamicResolutionMin": 90, "dynamicResolutionMax": 70})", nullptr, &RenderOptions::DynamicResolutionMin,
         70},
        {R"({"dynamicResolutionTarget": 5})", nullptr, &RenderOptions::DynamicResolutionTarget, 20},
    };
    for (const auto& test : cases) {
        const RenderOptions options = Read(test.Json);
        // The comparison is exact: a float widens to double without loss, which is why the
        // expected sun size is written as 0.05f and not as 0.05.
        EXPECT_EQ(test.Real ? options.*test.Real : options.*test.Whole, test.Expected) << test.Json;
    }
    EXPECT_TRUE(Read(R"({"vsync": 0})").Vsync) << "a number is no switch";
    EXPECT_EQ(Read(R"({"upscaler": ""})").Upscaler, "temporal");
}

TEST(RenderOptions, TieRenderScaleAndQuality) {
    // A scale that equals a preset selects it (67 is Quality), any other becomes Custom. Where
    // both are given, the named preset wins: 90 with "performance" ends at 50.
    const struct {
        const char* Json;
        UpscalerQuality Quality;
        int Scale;
    } cases[] = {
        {R"({"renderScale": 67})", UpscalerQuality::Quality, 67},
        {R"({"renderScale": 70})", UpscalerQuality::Custom, 70},
        {R"({"renderScale": 90, "upscalerQuality": "performance"})", UpscalerQuality::Performance, 50},
        {R"({"renderScale": 58, "upscalerQuality": 3})", UpscalerQuality::Balanced, 58},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(Read(test.Json).UpscalerQuality, test.Quality) << test.Json;
        EXPECT_EQ(Read(test.Json).RenderScale, test.Scale) << test.Json;
    }
    RenderOptions options;
    // Set directly, the two members can contradict each other, as nothing has tied them yet.
    // Writing must notice that 80 isn't the scale of Quality and store "custom".
    options.UpscalerQuality = UpscalerQuality::Quality;
    options.RenderScale = 80;
    EXPECT_EQ(options.ToJson().Find("upscalerQuality")->AsString(), "custom");
}

TEST(RenderOptions, RefuseOverridesThatAreNone) {
    std::string errors;
    // Just the ssao entry survives. The others are dropped with a message that begins with the
    // given name, and the messages are joined by semicolons.
    const JsonValue accepted = FilterRenderOptionOverrides(
        *JsonValue::Parse(R"({"ssao": false, "glow": 1, "maxBounces": true})"), "high", &errors);
    EXPECT_EQ(accepted.AsObject().size(), 1u);
    EXPECT_EQ(errors, "high: 'glow' isn't a render option; high: 'maxBounces' has the wrong type");
}

TEST(RenderOptions, FollowTheCommandLine) {
    // A switch ignores a value behind it (--no-taa=whatever), and its name must match as a whole,
    // so --no-bloomers leaves bloom on. Neither "yes" for dynamic resolution nor "nan" for the
    // probe spacing changes the default.
    const RenderOptions options = FromArguments(
        {"--no-taa=whatever", "--no-rt-ao", "--render-scale=40", "--dynamic-res=yes", "--dynamic-res-min=90",
         "--dynamic-res-max=70", "--exposure=9", "--lens-quality=LOW", "--shadow-cascades=nine", "--shadow-cascades=3",
         "--ssr-resolution=full", "--no-bloomers", "--irradiance-probe-spacing=nan"});
    RenderOptions expected;
    expected.Taa = expected.AmbientOcclusion = expected.GlobalIllumination = expected.AutoExposure = false;
    // 40 is raised to 50, and 50 is the Performance preset, so one argument changes two options.
    // In the same way the minimum of 90 comes down to the maximum of 70.
    expected.RenderScale = 50;
    expected.UpscalerQuality = UpscalerQuality::Performance;
    expected.DynamicResolutionMin = expected.DynamicResolutionMax = 70;
    expected.Exposure = 4;
    expected.LensQuality = 1;
    expected.ShadowCascades = 1;
    expected.SsrFullResolution = true;
    // The diff goes first because its text names the options that went wrong. Equality then also
    // covers members that the diff leaves out, such as PostFlag.
    EXPECT_EQ(DiffRenderOptions(expected, options), "");
    EXPECT_EQ(options, expected);
    EXPECT_EQ(FromArguments({"--upscaler-quality=Balanced"}).RenderScale, 100) << "names are exact";
}

TEST(RenderOptions, TellTheirChanges) {
    RenderOptions before, after;
    after.Bloom = false;
    after.FrameRateCap = 144;
    after.Exposure = 0.5f;
    after.LensQuality = 0;
    after.SsaoBlur = false;
    after.PostFlag = true;
    // The order is the diff's own and not that of the assignments: bloom was changed first and
    // comes third. PostFlag has no text.
    EXPECT_EQ(
        DiffRenderOptions(before, after),
        "frame cap 0 -> 144, SSAO blur on -> off, bloom on -> off, exposure 0.00 -> 0.50, lens quality high -> off");
    after = before;
    after.TimeOfDay = 3;
    EXPECT_EQ(DiffRenderOptions(before, after), "time of day 12.50 -> 3.00");
    after.AnimateTime = true;
    // The time still differs, 12.5 against 3, but isn't told once the clock runs.
    EXPECT_EQ(DiffRenderOptions(before, after), "run the clock off -> on");

    after.FrameRateCap = 144;
    // 0.75 of an hour is 45 minutes, hence 06:45 in the text.
    after.TimeOfDay = 6.75f;
    const std::string text = DescribeRenderOptions(after);
    EXPECT_TRUE(text.starts_with("VSync on (capped at 144 FPS), shadows on, ")) << text;
    EXPECT_NE(text.find(", time 06:45 (running), sun size 0.80, "), std::string::npos) << text;
    EXPECT_NE(text.find(", camera feeds 6 (854 x 480 at 30 Hz), textures 100% (streaming on, pool from the budget), "),
              std::string::npos)
        << text;
    EXPECT_TRUE(text.ends_with(", upscaler temporal (native), dynamic resolution off")) << text;
}

} // namespace
