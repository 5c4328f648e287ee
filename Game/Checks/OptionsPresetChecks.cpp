/*
 * Tests how graphics presets are chosen and recognized, and how a player's camera and palette
 * choices lie over the defaults. The preset checks run once as a ray tracing card and once as a
 * raster card, with made-up recommendations, so the machine's own card doesn't decide the outcome.
 * They drive one selector through a chain of changes to the same settings, so each step starts
 * from what the last one left. The two functions at the end are the way in for the options checks.
 */
#include "Checks/Checker.h"
#include "Checks/MenuChecks.h"

#include "Core/HardwareProfile.h"
#include "Hud/HudPalette.h"
#include "Hud/HudOptions.h"
#include "Menus/GameSettingsFile.h"
#include "Settings/GraphicsPresetSelector.h"

#include <algorithm>

using namespace Engine;

namespace {

// Ambient occlusion and global illumination count as ray traced here as well, so a raster preset
// may turn on none of the four.
bool HasRaytracedFeature(const RenderOptions& render) {
    return render.RaytracedShadows || render.RaytracedReflections || render.AmbientOcclusion ||
           render.GlobalIllumination;
}

/// On one kind of graphics card.
void CheckPresetsOn(Checker& checker, const GraphicsPresetTable& table, bool raytracing, GraphicsPreset recommended) {
    const char* kind = raytracing ? "ray traced" : "raster";
    GraphicsPresetSelector selector;
    selector.Arguments.emplace(); // this run's own must not count
    GraphicsRecommendation recommendation;
    recommendation.Preset = recommended;
    selector.Init(table, recommendation, raytracing, {});
    GraphicsSettings graphics;
    RenderOptions render;
    selector.ChooseAtStart(graphics, render, true);
    // Noting a change right after selecting is the real test: the selector compares the settings
    // with the preset and must not call its own values Custom.
    const auto select = [&](GraphicsPreset preset) {
        selector.Select(graphics, render, preset);
        selector.NoteChange(graphics, render);
    };
    const auto matches = [&](GraphicsPreset preset) {
        return MatchesGraphicsPreset(table, preset, raytracing, render);
    };

    // Starts at 1 and ends with Ultra, so it relies on the enum's order: a preset placed after
    // Ultra wouldn't be tested.
    for (int index = 1; index <= static_cast<int>(GraphicsPreset::Ultra); ++index) {
        const auto preset = static_cast<GraphicsPreset>(index);
        const char* label = GraphicsPresetLabel(preset);
        select(preset);
        CheckReport(checker, fmt::format("{} ({}): applies and stays {}", label, kind, label),
                    graphics.Preset == preset && matches(preset));
        if (!raytracing)
            CheckReport(checker, fmt::format("{} (raster): no ray traced feature on", label),
                        !HasRaytracedFeature(render));
    }

    select(GraphicsPreset::Low);
    // Whatever scale the preset chose, this gives another one: 100 becomes 95, anything else
    // becomes 100.
    render.RenderScale = render.RenderScale == 100 ? 95 : 100;
    selector.NoteChange(graphics, render);
    CheckReport(checker, fmt::format("changing the render scale makes it Custom ({})", kind),
                graphics.Preset == GraphicsPreset::Custom);

    // VSync is flipped before the selection and again after it, so it differs between the two
    // calls. The settings were Custom until here, so ending at Medium also shows that selecting a
    // preset leaves Custom.
    render.Vsync = !render.Vsync;
    selector.Select(graphics, render, GraphicsPreset::Medium);
    render.Vsync = !render.Vsync;
    selector.NoteChange(graphics, render);
    CheckReport(checker, fmt::format("VSync doesn't make it Custom ({})", kind),
                graphics.Preset == GraphicsPreset::Medium);

    // Auto is a choice of its own, so the check asks for the preset it stands for and compares the
    // render options with that one.
    selector.Select(graphics, render, GraphicsPreset::Auto);
    CheckReport(checker, fmt::format("Auto applies its pick ({}: {})", kind, GraphicsPresetLabel(recommended)),
                selector.EffectivePreset(graphics.Preset) == recommended && matches(recommended));
}

void CheckCameraOverrides(Checker& checker) {
    CameraTuning profile;
    profile.Fov = 72;
    profile.Distance = 20;
    profile.CockpitLookCone = 25;

    CameraOptions options;
    options.ChaseFov = 90;
    options.Distance = 500;
    const CameraTuning changed = ApplyCameraOptions(options, profile);
    CheckReport(checker,
                "camera overrides layer over the profile's camera (FOV 90 set, distance clamped to 40, the look cone "
                "untouched)",
                changed.Fov == 90 && changed.Distance == 40 && changed.CockpitLookCone == 25 &&
                    ApplyCameraOptions({}, profile).Fov == 72);

    // A turn of 200 is cut to 150, a downward look of 70 is within range and kept, and the upward
    // look isn't set, so the profile's value must come through.
    CameraOptions look;
    look.LookYaw = 200;
    look.LookDown = 70;
    const CameraTuning around = ApplyCameraOptions(look, profile);
    CheckReport(checker,
                "the look-around overrides (#193): turn clamped to 150, down 70, up the profile's; the pad's free look "
                "defaults to hold View",
                around.CockpitLookYaw == 150 && around.CockpitLookDown == 70 &&
                    around.CockpitLookUp == profile.CockpitLookUp && look.PadFreeLook == 0);
}

void CheckPalettes(Checker& checker) {
    constexpr int kStandard = 0, kRedGreen = 1, kBlueYellow = 2;
    // All palette conditions are folded into one result, so a failure doesn't tell which of them
    // broke.
    bool holds =
        !ParseHudPalette("rainbow") && !PaletteOverride(kStandard, "enemy") && !PaletteOverride(kRedGreen, "panel");
    for (int index = 0; index < 3; ++index) holds &= ParseHudPalette(HudPaletteName(index)) == index;
    for (const int palette : {kRedGreen, kBlueYellow}) {
        const auto enemy = PaletteOverride(palette, "enemy"), friendly = PaletteOverride(palette, "friendly");
        // Both colors must exist before they are compared: if just one were missing, the two would
        // differ and the comparison alone would pass.
        holds &= enemy && friendly && enemy != friendly;
    }
    holds &= PaletteOverride(kRedGreen, "enemy") != PaletteOverride(kBlueYellow, "enemy");
    CheckReport(checker,
                "three HUD palettes read back by id; standard overrides nothing; the safe ones keep enemy and friendly "
                "apart",
                holds);
}

} // namespace

// The recommendations differ, Ultra and Medium, so Auto can't pass on both cards by picking one
// fixed preset.
void CheckGraphicsPresets(Checker& checker) {
    const GraphicsPresetTable table = LoadGraphicsPresets();
    CheckPresetsOn(checker, table, true, GraphicsPreset::Ultra);
    CheckPresetsOn(checker, table, false, GraphicsPreset::Medium);
}

void CheckCameraAndPalettes(Checker& checker) {
    CheckCameraOverrides(checker);
    CheckPalettes(checker);
    // Size 1 is the neutral one and must scale by exactly 1, with size 0 below it and size 2
    // above.
    CheckReport(checker, "difficulty ids and text sizes",
                ParseDifficulty("Hard") == 2 && !ParseDifficulty("brutal") && DifficultyName(0) == "easy" &&
                    TextSizeScale(0) < TextSizeScale(1) && TextSizeScale(1) == 1 && TextSizeScale(2) > 1);
}
