#pragma once

#include "Settings/GraphicsPresets.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace Engine {

struct HardwareProfile;

/// The preset that suits the machine, and why.
struct GraphicsRecommendation {
    GraphicsPreset Preset = GraphicsPreset::Ultra;
    std::string Adapter;
    std::vector<std::string> Reasons;
};
GraphicsRecommendation RecommendGraphicsPreset(const HardwareProfile& profile, const GraphicsPresetTable& table);
/// "Medium (Some GPU, 8.0 GB: DiscreteMid with ray tracing: Medium)".
std::string DescribeGraphicsRecommendation(const GraphicsRecommendation& recommendation);

/// The "graphics" section of the settings.
struct GraphicsSettings {
    GraphicsPreset Preset = GraphicsPreset::Auto;
    std::string Recommended, RecommendedFor; ///< the last recommendation, and the adapter that it was made for
};
JsonValue GraphicsSettingsToJson(const GraphicsSettings& settings);
void GraphicsSettingsFromJson(const JsonValue& object, GraphicsSettings& settings);

// For settings files of older versions. The first derives the preset from the saved options; the second answers whether
// it changed anything.
GraphicsPreset MigrateGraphicsSection(JsonValue& settings, const GraphicsPresetTable& table);
bool MigrateRenderSection(JsonValue& settings);

/// Chooses the graphics preset of the run and notices when the player's changes make it Custom.
class GraphicsPresetSelector {
public:
    void Init(GraphicsPresetTable table, GraphicsRecommendation recommendation, bool raytracing,
              const HardwareProfile& profile);

    /// "Auto (Medium)" or "Low".
    std::string PresetLabel(GraphicsPreset preset) const;
    /// The recommended one for Auto.
    GraphicsPreset EffectivePreset(GraphicsPreset preset) const;

    /// At the game's start: the saved preset, or the command line's for this run, becomes the options. The hook sees
    /// them last.
    void ChooseAtStart(GraphicsSettings& settings, RenderOptions& options, bool savedSettings,
                       const std::function<void(RenderOptions&)>& hook = {});
    /// The player picked a preset.
    void Select(GraphicsSettings& settings, RenderOptions& options, GraphicsPreset preset);
    /// Each frame: options that no longer match their preset make it Custom.
    void NoteChange(GraphicsSettings& settings, const RenderOptions& options);

    const GraphicsRecommendation& GetRecommendation() const { return m_Recommendation; }
    bool HasRaytracing() const { return m_Raytracing; }

    /// The preset recommended now, when the GPU or its driver changed since the last run.
    std::optional<GraphicsPreset> GpuChangeNotice;

    /// What the settings file should hold while the command line's preset rules this run.
    struct SavedChoice {
        GraphicsSettings Graphics;
        RenderOptions Render;
    };
    std::optional<SavedChoice> Saved;

    /// Takes the place of the process's arguments, for checks.
    std::optional<std::vector<std::string>> Arguments;

private:
    GraphicsPresetTable m_Table;
    GraphicsRecommendation m_Recommendation;
    bool m_Ready = false;
    bool m_Raytracing = false, m_Simulated = false;
    std::string m_Adapter;
    std::optional<RenderOptions> m_Applied; ///< last applied or noted
};

} // namespace Engine
