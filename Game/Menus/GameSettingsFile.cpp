/*
 * Carries the player's settings between the JSON tree of the settings file and GameSettings, in
 * both directions. Reading changes the struct it is given: a missing member leaves the value
 * there, so the caller's starting values act as defaults, while ranged numbers are clamped and
 * unknown names fall back to a fixed choice. The options block has its own version and is skipped
 * as a whole when that doesn't fit. The write functions use the same keys as the read functions,
 * so a new setting needs a line on both sides.
 */
#include "Menus/GameSettingsFile.h"

#include "AI/PilotTuning.h"
#include "Controls/CameraOverrides.h"

#include "Core/JsonMember.h"
#include "Core/NameTable.h"
#include "Hud/HudPalette.h"
#include "Mech/GameLog.h"
#include "Menus/HangarStateFile.h"
#include "Missions/MissionStartMode.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace {

using Engine::JsonValue;

// Written into the options block and checked when it is read. The other blocks are read whatever
// this check says.
constexpr int kOptionsVersion = 1;
// A name's place is the number of its tier, as AiTierName(3) gives "medium", so the order has to
// match AiTier.
constexpr std::array<std::string_view, 5> kAiTiers{"auto", "off", "low", "medium", "high"};
constexpr std::array<std::string_view, 3> kDifficulties{"easy", "normal", "hard"};

/// The finite number of a member, or nothing.
std::optional<float> FiniteNumber(const JsonValue& object, const char* key) {
    // NaN has to be stopped here: comparisons with it are false, so the clamping in the callers
    // couldn't be relied on to catch it.
    const JsonValue* value = object.Find(key);
    if (!value || !value->IsNumber() || !std::isfinite(value->AsNumber())) return std::nullopt;
    return static_cast<float>(value->AsNumber());
}

// For options with the values 0, 1 and 2: a 7 in the file becomes 2 and a -1 becomes 0, while a
// missing or non-numeric member keeps the old choice. The conversion saturates because casting a
// number too large for an int would be undefined.
void ReadChoice(const JsonValue& object, const char* key, int& choice) {
    if (const std::optional<float> number = FiniteNumber(object, key))
        choice = std::clamp(Engine::SaturateToInt(static_cast<double>(*number)), 0, 2);
}

// Only a number from the file is clamped; without one the value stays as it is, even outside the
// range.
void ReadClamped(const JsonValue& object, const char* key, float& value, float min, float max) {
    if (const std::optional<float> number = FiniteNumber(object, key)) value = std::clamp(*number, min, max);
}

/// The text of a member, or null when it is none.
const std::string* Text(const JsonValue& object, const char* key) {
    // The pointer leads into the JSON tree, so it is good only while that tree stays unchanged.
    const JsonValue* value = object.Find(key);
    return value && value->IsString() ? &value->AsString() : nullptr;
}

// Unlike the other numbers, one that isn't finite sets full shake instead of keeping the old
// value.
void ReadCameraShake(const JsonValue& object, float& shake) {
    const JsonValue* value = object.Find("cameraShake");
    // Clamped while still a double, so a huge number becomes 1 before it is narrowed to float.
    if (value && value->IsNumber())
        shake = std::isfinite(value->AsNumber()) ? static_cast<float>(std::clamp(value->AsNumber(), 0.0, 1.0)) : 1;
    // Also brings a value that was already in the settings into range when the member is missing.
    shake = std::clamp(shake, 0.0f, 1.0f);
}

// ---- Options ----

void ReadCamera(const JsonValue& object, CameraOptions& camera) {
    // Three cases: null removes the override, a number sets it, and a missing key keeps what was
    // there. No range is applied to these here.
    for (const CameraOverride& entry : kCameraOverrides) {
        const JsonValue* value = object.Find(entry.Key);
        if (value && value->IsNull()) (camera.*entry.Option).reset();
        if (const std::optional<float> number = FiniteNumber(object, entry.Key)) camera.*entry.Option = *number;
    }
    ReadChoice(object, "freeLook", camera.FreeLook);
    ReadChoice(object, "padFreeLook", camera.PadFreeLook);
    ReadChoice(object, "lensEffects", camera.LensEffects);
    Engine::JsonGetBool(object, "idleOrbit", camera.IdleOrbit);
    Engine::JsonGetBool(object, "invertMouse", camera.InvertMouse);
    Engine::JsonGetBool(object, "invertPad", camera.InvertPad);
    // The lower limits keep a sensitivity from reaching zero: 0 in the file becomes 0.25, and 10
    // becomes 3.
    ReadClamped(object, "mouseSensitivity", camera.MouseSensitivity, 0.25f, 3);
    ReadClamped(object, "padSensitivity", camera.PadSensitivity, 0.25f, 3);
    ReadClamped(object, "padDeadZone", camera.PadDeadZone, 0.05f, 0.4f);
}

void ReadHud(const JsonValue& object, HudOptions& hud) {
    ReadClamped(object, "scale", hud.Scale, 0.75f, 1.25f);
    ReadClamped(object, "opacity", hud.Opacity, 0.4f, 1);
    Engine::JsonGetBool(object, "hints", hud.Hints);
    Engine::JsonGetBool(object, "hitMarkers", hud.HitMarkers);
    Engine::JsonGetBool(object, "damageNumbers", hud.DamageNumbers);
    // A missing name keeps the palette, but one that isn't recognised selects palette 0.
    // Difficulty and mission start work the same way, with 1 and 0 to fall back on.
    if (const std::string* name = Text(object, "palette")) hud.Palette = ParseHudPalette(*name).value_or(0);
    Engine::JsonGetBool(object, "diegetic", hud.Diegetic);
    ReadChoice(object, "reticle", hud.Reticle);
}

void ReadAccessibility(const JsonValue& object, AccessibilityOptions& options) {
    Engine::JsonGetBool(object, "flashReduction", options.FlashReduction);
    Engine::JsonGetBool(object, "holdBrace", options.HoldBrace);
    Engine::JsonGetBool(object, "holdCrouch", options.HoldCrouch);
    Engine::JsonGetBool(object, "holdZoom", options.HoldZoom);
    ReadChoice(object, "textSize", options.TextSize);
    Engine::JsonGetBool(object, "subtitles", options.Subtitles);
}

void ReadGameplay(const JsonValue& object, GameplayOptions& gameplay) {
    if (const std::string* name = Text(object, "difficulty")) gameplay.Difficulty = ParseDifficulty(*name).value_or(1);
    Engine::JsonGetBool(object, "aimAssist", gameplay.AimAssist);
    Engine::JsonGetBool(object, "autoReload", gameplay.AutoReload);
    ReadChoice(object, "fireOnlyWhenLocked", gameplay.FireOnlyWhenLocked);
    Engine::JsonGetBool(object, "tutorialHints", gameplay.TutorialHints);
    if (const std::string* name = Text(object, "missionStart"))
        gameplay.MissionStart = ParseMissionStart(*name).value_or(0);
}

// The version is checked before anything is read, so a refused block leaves the options wholly as
// they came in. The warning's "at their defaults" therefore holds if the caller passed fresh
// settings.
bool ReadOptions(const JsonValue& object, PlayerOptions& options) {
    std::string error;
    if (!Engine::CheckJsonVersion(object, "the options block of the settings", kOptionsVersion, &error).Ok) {
        WarnGame("Settings: {}: the Camera, HUD, Accessibility and Gameplay options are at their defaults", error);
        return false;
    }
    ReadCamera(Engine::JsonMember(object, "camera"), options.Camera);
    ReadHud(Engine::JsonMember(object, "hud"), options.Hud);
    ReadAccessibility(Engine::JsonMember(object, "accessibility"), options.Accessibility);
    ReadGameplay(Engine::JsonMember(object, "gameplay"), options.Gameplay);
    return true;
}

JsonValue WriteCamera(const CameraOptions& camera) {
    JsonValue object = JsonValue::MakeObject();
    // An override without a value is left out rather than written as null, and reading into fresh
    // settings then leaves it unset.
    for (const CameraOverride& entry : kCameraOverrides)
        if (const std::optional<float>& value = camera.*entry.Option) Engine::SetJsonFloat(object, entry.Key, *value);
    object.Set("freeLook", camera.FreeLook);
    object.Set("padFreeLook", camera.PadFreeLook);
    object.Set("lensEffects", camera.LensEffects);
    object.Set("idleOrbit", camera.IdleOrbit);
    object.Set("invertMouse", camera.InvertMouse);
    object.Set("invertPad", camera.InvertPad);
    Engine::SetJsonFloat(object, "mouseSensitivity", camera.MouseSensitivity);
    Engine::SetJsonFloat(object, "padSensitivity", camera.PadSensitivity);
    Engine::SetJsonFloat(object, "padDeadZone", camera.PadDeadZone);
    return object;
}

JsonValue WriteHud(const HudOptions& hud) {
    JsonValue object = JsonValue::MakeObject();
    Engine::SetJsonFloat(object, "scale", hud.Scale);
    Engine::SetJsonFloat(object, "opacity", hud.Opacity);
    object.Set("hints", hud.Hints);
    object.Set("hitMarkers", hud.HitMarkers);
    object.Set("damageNumbers", hud.DamageNumbers);
    // When SavedPalette holds a value, it goes to the file in place of the palette in use, so the
    // two can differ without the saved choice being lost.
    object.Set("palette", HudPaletteName(hud.SavedPalette.value_or(hud.Palette)));
    object.Set("diegetic", hud.Diegetic);
    object.Set("reticle", hud.Reticle);
    return object;
}

JsonValue WriteOptions(const PlayerOptions& options) {
    JsonValue accessibility = JsonValue::MakeObject();
    accessibility.Set("flashReduction", options.Accessibility.FlashReduction);
    accessibility.Set("holdBrace", options.Accessibility.HoldBrace);
    accessibility.Set("holdCrouch", options.Accessibility.HoldCrouch);
    accessibility.Set("holdZoom", options.Accessibility.HoldZoom);
    accessibility.Set("textSize", options.Accessibility.TextSize);
    accessibility.Set("subtitles", options.Accessibility.Subtitles);

    JsonValue gameplay = JsonValue::MakeObject();
    // Stored as a name, as are the mission start and the palette. The readers accept only text for
    // these, so a number would be ignored.
    gameplay.Set("difficulty", DifficultyName(options.Gameplay.Difficulty));
    gameplay.Set("aimAssist", options.Gameplay.AimAssist);
    gameplay.Set("autoReload", options.Gameplay.AutoReload);
    gameplay.Set("fireOnlyWhenLocked", options.Gameplay.FireOnlyWhenLocked);
    gameplay.Set("tutorialHints", options.Gameplay.TutorialHints);
    gameplay.Set("missionStart", MissionStartName(options.Gameplay.MissionStart));

    JsonValue object = JsonValue::MakeObject();
    object.Set("version", kOptionsVersion);
    object.Set("camera", WriteCamera(options.Camera));
    object.Set("hud", WriteHud(options.Hud));
    object.Set("accessibility", std::move(accessibility));
    object.Set("gameplay", std::move(gameplay));
    return object;
}

} // namespace

// False means only that an options block was there and its version was refused. A missing block,
// or one that isn't an object, counts as fine, and the settings outside it are read in either
// case.
bool ReadGameSettings(const JsonValue& root, GameSettings& settings) {
    const JsonValue& game = Engine::JsonMember(root, "game");
    // The order decides which wins: with 0.2 at the root and 0.8 under "game" the result is 0.8,
    // and with the root value alone it stays 0.2.
    ReadCameraShake(root, settings.CameraShake); // where older files keep it
    ReadCameraShake(game, settings.CameraShake);
    Engine::JsonGetBool(game, "skipIntros", settings.SkipIntros);
    // An empty name counts as none and keeps the current profile.
    if (const std::string* profile = Text(game, "controlProfile"); profile && !profile->empty())
        settings.ControlProfile = *profile;
    Engine::JsonGetBool(Engine::JsonMember(root, "controls"), "classicUnlocked", settings.ClassicUnlocked);
    // Without the member the tier stays as it was; an unknown name sets Auto.
    if (const JsonValue* tier = Engine::JsonMember(root, "ai").Find("tier"))
        settings.Ai = ParseAiTier(tier->AsString()).value_or(AiTier::Auto);
    if (const JsonValue* render = root.Find("render")) settings.Render.FromJson(*render);
    if (const JsonValue* graphics = root.Find("graphics"))
        Engine::GraphicsSettingsFromJson(*graphics, settings.Graphics);
    ReadHangarState(root, settings.Hangar);
    const JsonValue* options = root.Find("options");
    // ReadOptions runs as the last operand, so it is reached only when the block exists and is an
    // object.
    return !options || !options->IsObject() || ReadOptions(*options, settings.Options);
}

// Graphics and render options come from the parameters, not from the members of the same kind in
// settings, so the caller decides which values reach the file.
void WriteGameSettings(const GameSettings& settings, const Engine::GraphicsSettings& graphics,
                       const Engine::RenderOptions& render, JsonValue& root) {
    // Starts from an empty object, so just the keys set below go into it. An old cameraShake at
    // the root isn't touched, but this one is read after it and wins.
    JsonValue game = JsonValue::MakeObject();
    Engine::SetJsonFloat(game, "cameraShake", settings.CameraShake);
    game.Set("skipIntros", settings.SkipIntros);
    game.Set("controlProfile", settings.ControlProfile);
    JsonValue controls = JsonValue::MakeObject();
    controls.Set("classicUnlocked", settings.ClassicUnlocked);
    JsonValue ai = JsonValue::MakeObject();
    ai.Set("tier", AiTierName(static_cast<int>(settings.Ai)));

    root.Set("game", std::move(game));
    root.Set("controls", std::move(controls));
    root.Set("ai", std::move(ai));
    root.Set("graphics", Engine::GraphicsSettingsToJson(graphics));
    root.Set("render", render.ToJson());
    root.Set("hangar", WriteHangarState(settings.Hangar));
    root.Set("options", WriteOptions(settings.Options));
}

// Takes any int: 2 gives "low", 9 is cut to 4 and gives "high", and a negative number gives "high"
// too. The sign is tested before the cast, which would turn -1 into a huge index.
std::string_view AiTierName(int tier) {
    return kAiTiers[static_cast<std::size_t>(tier < 0 ? 4 : std::min(tier, 4))];
}

// The way back from AiTierName. An unknown name gives nothing, and the caller picks the fallback.
std::optional<AiTier> ParseAiTier(std::string_view name) {
    return Engine::FindName<AiTier>(kAiTiers, name);
}

std::optional<int> ParseDifficulty(std::string_view name) {
    return Engine::FindName<int>(kDifficulties, name);
}
