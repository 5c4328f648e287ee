/*
 * Tests that player settings survive being written to JSON and read back, and that old, newer or
 * damaged files still give usable values. Write and Read are the two halves of the round trip that
 * most checks here use: settings become a document, its text is parsed again, and the result is
 * compared with what went in. The options block gets the closest look, down to single keys.
 * RunOptionsChecks runs these groups and those for presets, cameras and palettes on one Checker,
 * whose failure count is the result.
 */
#include "Checks/Checker.h"
#include "Checks/MenuChecks.h"

#include "Core/Log.h"
#include "Menus/GameSettingsFile.h"
#include "Menus/MenuNames.h"
#include "Menus/OptionsMenu.h"

#include <algorithm>
#include <cmath>

using Engine::GraphicsPreset;
using Engine::JsonValue;

namespace {

// For single floats that have been through decimal text, where the last digits may differ.
bool IsNear(float value, float expected) {
    return std::abs(value - expected) < 0.0001f;
}

// Graphics and render settings are separate arguments of the writer, so the ones inside the
// settings are passed along.
JsonValue Write(const GameSettings& settings) {
    JsonValue document = JsonValue::MakeObject();
    WriteGameSettings(settings, settings.Graphics, settings.Render, document);
    return document;
}

/// Defaults, with what the text holds.
GameSettings Read(const std::string& text, bool* parsed = nullptr) {
    GameSettings settings;
    const std::optional<JsonValue> document = JsonValue::Parse(text);
    // Text that doesn't parse leaves the defaults untouched. That looks the same as a file with
    // nothing in it, so a caller that must tell them apart asks for parsed.
    if (document) ReadGameSettings(*document, settings);
    if (parsed) *parsed = document.has_value();
    return settings;
}

void CheckSections(Checker& checker) {
    GameSettings saved;
    saved.CameraShake = 0.35f;
    saved.SkipIntros = true;
    saved.Ai = AiTier::High;
    saved.Graphics.Preset = GraphicsPreset::Low;
    saved.Render.RenderScale = 75;
    saved.Render.ShadowCascades = 3;
    saved.Render.Vsync = false;
    const JsonValue document = Write(saved);
    bool parsed = false;
    // Goes through the dumped text and not the document itself, so number formatting and parsing
    // are tested as well.
    const GameSettings loaded = Read(document.Dump(), &parsed);

    CheckReport(checker, "game, ai, graphics and render sections written",
                document.Find("game") && document.Find("ai") && document.Find("graphics") && document.Find("render"));
    CheckReport(checker, "camera shake saved and loaded", parsed && IsNear(loaded.CameraShake, 0.35f));
    CheckReport(checker, "skip intros saved and loaded (#108)", loaded.SkipIntros);
    CheckReport(checker, "AI tier saved and loaded (high)", loaded.Ai == AiTier::High);
    CheckReport(checker, "graphics preset saved and loaded (low)", loaded.Graphics.Preset == GraphicsPreset::Low);
    CheckReport(checker, "render options saved and loaded (scale 75, 3 cascades, no VSync)",
                loaded.Render.RenderScale == 75 && loaded.Render.ShadowCascades == 3 && !loaded.Render.Vsync);
}

void CheckOldFiles(Checker& checker) {
    bool parsed = false;
    // Here the camera shake sits at the top level, where the current layout has it inside "game".
    // The file also has a tier nobody defines and no graphics section, so one text covers three
    // fallbacks.
    const GameSettings old = Read(R"({ "cameraShake": 0.4, "ai": { "tier": "turbo" } })", &parsed);
    CheckReport(checker, "a pre-#91 file keeps its camera shake (0.4)", parsed && IsNear(old.CameraShake, 0.4f));
    CheckReport(checker, "an unknown AI tier is Auto", old.Ai == AiTier::Auto);
    CheckReport(checker, "no graphics section: Auto", old.Graphics.Preset == GraphicsPreset::Auto);
}

void CheckNames(Checker& checker) {
    // The cast ties the names to the enum's order: the name of tier n must parse to the enum value
    // n.
    for (int tier = 0; tier < 5; ++tier) {
        const std::string_view name = AiTierName(tier);
        CheckReport(checker, fmt::format("AI tier '{}' reads back", name),
                    ParseAiTier(name) == static_cast<AiTier>(tier));
    }
}

// The ids are matched without regard to case ("AI" is 11, "Camera" is 5), and an unknown name
// gives -1. The numbers are positions of tabs, so moving a tab means changing them here.
void CheckTabs(Checker& checker) {
    CheckReport(checker, "--options tab names",
                ParseOptionsTab("graphics") == 10 && ParseOptionsTab("AI") == 11 &&
                    ParseOptionsTab("controller") == 4 && ParseOptionsTab("nope") == -1);
    CheckReport(checker, "twelve tabs; keybindings, camera, hud, accessibility and gameplay by id (#156)",
                ParseOptionsTab("keybindings") == 3 && ParseOptionsTab("Camera") == 5 && ParseOptionsTab("hud") == 6 &&
                    ParseOptionsTab("accessibility") == 7 && ParseOptionsTab("gameplay") == 1 &&
                    OptionsTabName(3) == "keybindings");
}

/// Every option at another value than a fresh install's.
PlayerOptions ChangedOptions() {
    // An option that is written to the file needs a value here that differs from its default. If
    // it keeps the default, its text in both documents is equal and HaveOwnKeys fails for the
    // whole group.
    PlayerOptions options;
    options.Camera = {.ChaseFov = 85,
                      .CockpitFov = 95,
                      .Distance = 24,
                      .Height = 8.5f,
                      .HeadForward = 0.1f,
                      .HeadUp = -0.05f,
                      .LookCone = 45,
                      .LookYaw = 100,
                      .LookUp = 40,
                      .LookDown = 60,
                      .FreeLook = 2,
                      .PadFreeLook = 1,
                      .LensEffects = 1,
                      .IdleOrbit = false,
                      .InvertMouse = true,
                      .InvertPad = true,
                      .MouseSensitivity = 1.5f,
                      .PadSensitivity = 0.75f,
                      .PadDeadZone = 0.2f};
    options.Hud = {.Scale = 1.15f,
                   .Opacity = 0.6f,
                   .Hints = false,
                   .HitMarkers = false,
                   .DamageNumbers = false,
                   .Palette = 2,
                   .Diegetic = false,
                   .Reticle = 1};
    options.Accessibility = {.FlashReduction = true,
                             .HoldBrace = true,
                             .HoldCrouch = true,
                             .HoldZoom = true,
                             .TextSize = 2,
                             .Subtitles = true};
    options.Gameplay = {.Difficulty = 2,
                        .AimAssist = true,
                        .AutoReload = false,
                        .FireOnlyWhenLocked = 1,
                        .TutorialHints = false,
                        .MissionStart = 1};
    return options;
}

/// The text of a member of the options block.
std::string_view OptionText(const JsonValue& document, const char* group, const char* key) {
    // Any missing level ends the search and gives an empty text, so a lost key shows up as a
    // failed comparison and not as a crash.
    const JsonValue* value = document.Find("options");
    if (value) value = value->Find(group);
    if (value) value = value->Find(key);
    return value ? std::string_view(value->AsString()) : std::string_view();
}

/// Whether each option of a group has a key of its own: in a file that holds nothing else, it alone changes.
bool HaveOwnKeys(const JsonValue& document, const char* group) {
    // Comparing whole groups after a round trip can't show two options sharing a key or a reader
    // filling the wrong one. So each member is put alone in a file, read, and written again. With
    // just "scale" in "hud", the new document must have the changed scale and the default text for
    // every other member.
    const JsonValue defaults = Write({});
    const auto textOf = [&](const JsonValue& settings, const std::string& key) {
        // The block and the group are followed without a null test, so both documents must contain
        // them. Just the last key may be absent, which gives an empty text.
        const JsonValue* value = settings.Find("options")->Find(group)->Find(key);
        return value ? value->Dump() : std::string();
    };
    const JsonValue::Object& members = document.Find("options")->Find(group)->AsObject();
    return std::ranges::all_of(members, [&](const JsonValue::Member& lone) {
        JsonValue options, block, file;
        options.Set(lone.first, lone.second);
        block.Set(group, std::move(options));
        // This file has no version, so the check also relies on the reader accepting a block
        // without one.
        file.Set("options", std::move(block));
        const JsonValue written = Write(Read(file.Dump()));
        // The value must first differ from the default; otherwise a key that is never read would
        // look right.
        return textOf(document, lone.first) != textOf(defaults, lone.first) &&
               std::ranges::all_of(members, [&](const JsonValue::Member& other) {
                   const JsonValue& expected = other.first == lone.first ? document : defaults;
                   return textOf(written, other.first) == textOf(expected, other.first);
               });
    });
}

void CheckOptionsBlock(Checker& checker) {
    const PlayerOptions defaults;
    GameSettings saved;
    saved.Options = ChangedOptions();
    // A reference, not a copy: the resets at the end of this function change it too, so every
    // comparison with it has to come before them.
    const PlayerOptions& changed = saved.Options;
    CheckReport(checker, "the new tabs' values differ from the defaults (the round trip means something)",
                changed.Camera != defaults.Camera && changed.Hud != defaults.Hud &&
                    changed.Accessibility != defaults.Accessibility && changed.Gameplay != defaults.Gameplay);

    const JsonValue document = Write(saved);
    const JsonValue* block = document.Find("options");
    // Null when either the block or its version is absent, so testing version alone also covers
    // the block in the check below.
    const JsonValue* version = block ? block->Find("version") : nullptr;
    CheckReport(checker, "the options block is written with its version (#156)",
                version && version->AsInt() == 1 && block->Find("camera") && block->Find("hud") &&
                    block->Find("accessibility") && block->Find("gameplay"));

    bool parsed = false;
    const PlayerOptions loaded = Read(document.Dump(), &parsed).Options;
    // These comparisons are exact, floats included, unlike IsNear: a value such as 0.1 has to come
    // back from the text as the very same float.
    CheckReport(checker,
                "camera options saved and loaded (seven overrides, free look, invert, sensitivities, dead zone)",
                parsed && loaded.Camera == changed.Camera && HaveOwnKeys(document, "camera"));
    CheckReport(checker,
                "HUD options saved and loaded (scale, opacity, hints, markers, numbers, palette blue-yellow, diegetic "
                "off, reticle)",
                loaded.Hud == changed.Hud && HaveOwnKeys(document, "hud"));
    CheckReport(checker,
                "accessibility options saved and loaded (flash reduction, three holds, text size large, subtitles)",
                loaded.Accessibility == changed.Accessibility && HaveOwnKeys(document, "accessibility"));
    CheckReport(checker,
                "gameplay options saved and loaded (hard, aim assist, no auto-reload, fire only when locked, no "
                "tutorial hints, mission start short)",
                loaded.Gameplay == changed.Gameplay && HaveOwnKeys(document, "gameplay"));
    // The settings hold numbers, palette 2 for instance, but the file holds words. A saved choice
    // thus keeps its meaning if the numbers are ever reordered.
    CheckReport(checker, "the palette, difficulty and mission start are saved by id",
                OptionText(document, "hud", "palette") == "blue-yellow" &&
                    OptionText(document, "gameplay", "difficulty") == "hard" &&
                    OptionText(document, "gameplay", "missionStart") == "short");

    CheckReport(checker, "a file without the options block keeps the defaults",
                Read(R"({ "game": { "cameraShake": 1 } })").Options == defaults);
    // The scale of 1.25 is within range, so it can only be the version, 99, that keeps it from
    // being taken.
    CheckReport(checker, "a newer options block is left at the defaults",
                Read(R"({ "options": { "version": 99, "hud": { "scale": 1.25 } } })").Options.Hud == defaults.Hud);
    // The two raw strings join into one JSON text. Numbers go to the nearest limit, scale 9 to
    // 1.25 and dead zone 2 to 0.4, while unknown words become palette 0 and difficulty 1.
    const PlayerOptions odd = Read(R"({ "options": { "version": 1, "hud": { "scale": 9, "palette": "nope" }, )"
                                   R"("gameplay": { "difficulty": "brutal" }, "camera": { "padDeadZone": 2 } } })")
                                  .Options;
    CheckReport(checker, "out-of-range values are clamped, unknown ids fall back",
                odd.Hud.Scale == 1.25f && odd.Hud.Palette == 0 && odd.Gameplay.Difficulty == 1 &&
                    odd.Camera.PadDeadZone == 0.4f);
    // A reset works on one tab at a time, so it takes a pass over all tabs to bring every option
    // back.
    for (int tab = 0; tab < kOptionsTabs; ++tab) ResetSettings(saved, tab);
    CheckReport(checker, "reset restores every default", saved.Options == defaults);
}

} // namespace

// The groups add to the same Checker, so a new one must run before the log line and the return to
// be counted.
int RunOptionsChecks(const CheckRun&) {
    Checker checker{"Options"};
    CheckSections(checker);
    CheckOldFiles(checker);
    CheckNames(checker);
    CheckGraphicsPresets(checker);
    CheckTabs(checker);
    CheckOptionsBlock(checker);
    CheckCameraAndPalettes(checker);
    CheckRebinding(checker);
    CheckPadOutline(checker);
    Engine::Log(Engine::LogLevel::Info, Engine::LogCategory::Game, "Options: {} failed", checker.Failures);
    return checker.Failures;
}
