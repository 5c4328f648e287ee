/*
 * Decides which graphics preset a run uses and keeps the player's settings apart from what the
 * command line imposes. Init supplies the table and the recommendation, ChooseAtStart then turns
 * the settings into options, and Select and NoteChange follow the player from there. They share
 * m_Applied, the options last seen, which tells a new change from an old one, and Saved, which
 * exists only while the command line has a say. The helpers above the class compare options
 * through their JSON form, field by field.
 */
#include "Settings/GraphicsPresetSelector.h"

#include "Core/CommandLine.h"
#include "Core/HardwareProfile.h"
#include "Core/Log.h"

namespace Engine {

namespace {

std::string ValueText(const JsonValue& value) {
    if (value.IsBool()) return value.AsBool() ? "on" : "off";
    return value.IsNumber() ? fmt::format("{:g}", value.AsNumber()) : value.AsString();
}

/// What the player changed against the preset: "renderScale 100 -> 80".
std::string DescribeChanges(const RenderOptions& preset, const RenderOptions& options) {
    const JsonValue before = preset.ToJson(), after = options.ToJson();
    std::string changes;
    for (const auto& [name, value] : after.AsObject()) {
        // The result of Find is dereferenced at once, which relies on ToJson writing the same
        // names for both sets of options.
        const std::string from = ValueText(*before.Find(name)), to = ValueText(value);
        if (from != to) changes += fmt::format("{}{} {} -> {}", changes.empty() ? "" : ", ", name, from, to);
    }
    return changes;
}

/// Gives a third set of options what changed between two.
void TakeChanges(const RenderOptions& before, const RenderOptions& after, RenderOptions& target) {
    // Only fields that differ enter the object, so the target keeps its own values elsewhere. If
    // just renderScale went from 100 to 80, the target gets 80 and nothing more.
    const JsonValue old = before.ToJson(), now = after.ToJson();
    JsonValue changes = JsonValue::MakeObject();
    for (const auto& [name, value] : now.AsObject())
        if (ValueText(*old.Find(name)) != ValueText(value)) changes.Set(name, value);
    target.FromJson(changes);
}

} // namespace

JsonValue GraphicsSettingsToJson(const GraphicsSettings& settings) {
    JsonValue object = JsonValue::MakeObject();
    object.Set("preset", GraphicsPresetName(settings.Preset));
    if (!settings.Recommended.empty()) object.Set("recommended", settings.Recommended);
    if (!settings.RecommendedFor.empty()) object.Set("recommendedFor", settings.RecommendedFor);
    return object;
}

void GraphicsSettingsFromJson(const JsonValue& object, GraphicsSettings& settings) {
    // Starts from the defaults, so nothing of the earlier contents survives where a key is absent.
    // A preset name that can't be parsed gives Auto.
    settings = {};
    std::string preset;
    GetJsonString(object, "preset", preset);
    settings.Preset = ParseGraphicsPreset(preset).value_or(GraphicsPreset::Auto);
    GetJsonString(object, "recommended", settings.Recommended);
    GetJsonString(object, "recommendedFor", settings.RecommendedFor);
}

// An existing graphics section wins and is left as it stands. Otherwise saved options that agree
// with Ultra, ray tracing included, become Auto, and options that differ become Custom, which
// keeps them from being overwritten by a preset. Without a render section the result is Auto.
GraphicsPreset MigrateGraphicsSection(JsonValue& settings, const GraphicsPresetTable& table) {
    GraphicsSettings graphics;
    if (const JsonValue* section = settings.Find("graphics"); section && section->IsObject()) {
        GraphicsSettingsFromJson(*section, graphics);
        return graphics.Preset;
    }
    if (const JsonValue* section = settings.Find("render"); section && section->IsObject()) {
        RenderOptions saved;
        saved.FromJson(*section);
        graphics.Preset = MatchesGraphicsPreset(table, GraphicsPreset::Ultra, true, saved) ? GraphicsPreset::Auto
                                                                                           : GraphicsPreset::Custom;
    }
    settings.Set("graphics", GraphicsSettingsToJson(graphics));
    return graphics.Preset;
}

bool MigrateRenderSection(JsonValue& settings) {
    const JsonValue* section = settings.Find("render");
    const JsonValue* target = section ? section->Find("dynamicResolutionTarget") : nullptr;
    if (!target || !target->IsNumber() || target->AsNumber() > 0) return false;
    // Find gives read-only access, so the section is copied, changed and set again. A target of 0
    // becomes 60; a positive one has returned above.
    JsonValue render = *section;
    render.Set("dynamicResolutionTarget", 60);
    settings.Set("render", std::move(render));
    return true;
}

void GraphicsPresetSelector::Init(GraphicsPresetTable table, GraphicsRecommendation recommendation, bool raytracing,
                                  const HardwareProfile& profile) {
    m_Table = std::move(table);
    m_Recommendation = std::move(recommendation);
    m_Raytracing = raytracing;
    m_Simulated = profile.Simulated;
    const GpuInfo& gpu = profile.Gpu;
    // This text is the key that ChooseAtStart compares with the saved one, so a new driver alone
    // counts as a change of adapter. The ids are written as four hex digits, 0x1A as 001A.
    m_Adapter = fmt::format("{} ({:04X}:{:04X}), driver {}", gpu.Name, gpu.VendorId, gpu.DeviceId,
                            gpu.Driver.empty() ? "unknown" : gpu.Driver);
    m_Ready = true;
}

std::string GraphicsPresetSelector::PresetLabel(GraphicsPreset preset) const {
    if (preset != GraphicsPreset::Auto) return GraphicsPresetLabel(preset);
    return fmt::format("Auto ({})", GraphicsPresetLabel(m_Recommendation.Preset));
}

GraphicsPreset GraphicsPresetSelector::EffectivePreset(GraphicsPreset preset) const {
    return preset == GraphicsPreset::Auto ? m_Recommendation.Preset : preset;
}

void GraphicsPresetSelector::ChooseAtStart(GraphicsSettings& settings, RenderOptions& options, bool savedSettings,
                                           const std::function<void(RenderOptions&)>& hook) {
    const std::vector<std::string>& arguments = Arguments ? *Arguments : CommandLine::Arguments();
    // Without saved settings the run takes Ultra, whatever the recommendation, and records no
    // adapter. A simulated profile skips the other branch, so it neither raises the notice nor
    // overwrites the adapter on record.
    if (!savedSettings) {
        settings.Preset = GraphicsPreset::Ultra;
    } else if (!m_Simulated) {
        const char* recommended = GraphicsPresetName(m_Recommendation.Preset);
        // An empty RecommendedFor means that there is nothing to compare with, so no notice is
        // raised.
        if (!settings.RecommendedFor.empty() && settings.RecommendedFor != m_Adapter) {
            LogInfo(LogCategory::Renderer,
                    "Graphics: the GPU or driver changed ({} -> {}): {} recommended now (was {})",
                    settings.RecommendedFor, m_Adapter, recommended,
                    settings.Recommended.empty() ? "-" : settings.Recommended);
            GpuChangeNotice = m_Recommendation.Preset;
        }
        settings.Recommended = recommended;
        settings.RecommendedFor = m_Adapter;
    }

    constexpr std::string_view kOption = "--graphics-preset=";
    for (const std::string& argument : arguments) {
        if (!argument.starts_with(kOption)) continue;
        const std::string_view name = std::string_view(argument).substr(kOption.size());
        if (const auto preset = ParseGraphicsPreset(name)) {
            // Copied before the preset is replaced, so that the player's own choice is what
            // remains for the settings file.
            Saved = SavedChoice{settings, options};
            settings.Preset = *preset;
            LogInfo(LogCategory::Renderer, "Graphics preset {} for this run (--graphics-preset)",
                    GraphicsPresetLabel(*preset));
        } else {
            Log(LogLevel::Warn, LogCategory::Renderer,
                "Ignoring --graphics-preset={}: expected auto, minimum, low, medium, high, ultra or custom", name);
        }
        // The first such argument decides, even when its name was rejected; later ones aren't
        // looked at.
        break;
    }

    // The saved options are brought in line with their own preset too, not with the one from the
    // command line. Custom isn't a fixed preset, so its options stay untouched.
    if (Saved) ApplyGraphicsPreset(m_Table, EffectivePreset(Saved->Graphics.Preset), m_Raytracing, Saved->Render);
    ApplyGraphicsPreset(m_Table, EffectivePreset(settings.Preset), m_Raytracing, options);
    const RenderOptions before = options;
    options.ApplyCommandLine(arguments);
    // If the preset argument has filled Saved already, it must not be replaced here: settings now
    // holds the command line's preset. The hook runs after this comparison, so its changes alone
    // don't create a Saved.
    if (!Saved && options != before) Saved = SavedChoice{settings, before}; // arguments count for this run only
    if (hook) hook(options);
    // Taken after the hook, so that NoteChange doesn't mistake the start's own changes for the
    // player's.
    m_Applied = options;
    LogInfo(LogCategory::Renderer, "Graphics preset: {}{}; recommended {}", PresetLabel(settings.Preset),
            m_Raytracing ? "" : " (no ray tracing: raster)", DescribeGraphicsRecommendation(m_Recommendation));
}

void GraphicsPresetSelector::Select(GraphicsSettings& settings, RenderOptions& options, GraphicsPreset preset) {
    const std::string before = PresetLabel(settings.Preset);
    settings.Preset = preset;
    ApplyGraphicsPreset(m_Table, EffectivePreset(preset), m_Raytracing, options);
    // Recorded at once, or the next NoteChange would take the preset's values for edits by hand.
    // Choosing Custom leaves the options as they are.
    m_Applied = options;
    if (Saved) { // what the command line rules stays out of the file
        Saved->Graphics.Preset = preset;
        ApplyGraphicsPreset(m_Table, EffectivePreset(preset), m_Raytracing, Saved->Render);
    }
    LogInfo(LogCategory::Renderer, "Graphics preset: {} -> {}", before, PresetLabel(preset));
}

void GraphicsPresetSelector::NoteChange(GraphicsSettings& settings, const RenderOptions& options) {
    // Returns early in frames where nothing changed, and before Init, when there is no table to
    // compare with.
    if (!m_Ready || (m_Applied && *m_Applied == options)) return;
    // Must run before m_Applied is updated, since the player's change is the difference between
    // the two. With Low from the command line and High saved, a new renderScale moves into the
    // saved options by itself; the rest of Low stays out, and the saved preset becomes Custom if
    // High no longer matches.
    if (Saved && m_Applied) {
        // What the player changes stays, also when the command line rules the rest of this run.
        TakeChanges(*m_Applied, options, Saved->Render);
        const GraphicsPreset kept = EffectivePreset(Saved->Graphics.Preset);
        if (IsFixedPreset(kept) && !MatchesGraphicsPreset(m_Table, kept, m_Raytracing, Saved->Render))
            Saved->Graphics.Preset = GraphicsPreset::Custom;
    }
    m_Applied = options;

    const GraphicsPreset preset = EffectivePreset(settings.Preset);
    if (!IsFixedPreset(preset) || MatchesGraphicsPreset(m_Table, preset, m_Raytracing, options)) return;
    // Applying the preset again to a copy gives the values it asks for, so the log lists just the
    // fields that depart from it.
    RenderOptions untouched = options;
    ApplyGraphicsPreset(m_Table, preset, m_Raytracing, untouched);
    LogInfo(LogCategory::Renderer, "Graphics preset: {} -> Custom ({})", PresetLabel(settings.Preset),
            DescribeChanges(untouched, options));
    // Set after the log line, which still needs the old label. From now on the check for a fixed
    // preset ends this method early, until another preset is selected.
    settings.Preset = GraphicsPreset::Custom;
}

} // namespace Engine
