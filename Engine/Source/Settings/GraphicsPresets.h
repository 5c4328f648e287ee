#pragma once

#include "Core/GpuClasses.h"
#include "Settings/RenderOptions.h"

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace Engine {

/// Auto takes what is recommended for the machine; Custom is what the player made of the options.
enum class GraphicsPreset : std::uint8_t { Auto, Minimum, Low, Medium, High, Ultra, Custom };
constexpr int kGraphicsPresets = 7;

constexpr bool IsFixedPreset(GraphicsPreset preset) {
    return preset >= GraphicsPreset::Minimum && preset <= GraphicsPreset::Ultra;
}
/// "low", for files.
const char* GraphicsPresetName(GraphicsPreset preset);
/// "Low", for players.
const char* GraphicsPresetLabel(GraphicsPreset preset);
std::optional<GraphicsPreset> ParseGraphicsPreset(std::string_view text);

/// What the presets file says: each fixed preset as changes to the options, and which one suits which class of GPU.
struct GraphicsPresetTable {
    struct Entry {
        JsonValue Render = JsonValue::MakeObject();
        JsonValue WithoutRaytracing = JsonValue::MakeObject(); ///< on top, when there is no ray tracing
        JsonValue Pending = JsonValue::MakeObject();           ///< what the preset will bring one day
        std::uint32_t MinBudgetMB = 0;                         ///< of video memory
        std::uint32_t MinPerformanceCores = 0;
        bool Defined = false;
    };

    std::array<Entry, kGraphicsPresets> Presets;
    std::vector<std::pair<std::string, std::string>> PendingFeatures;
    std::array<GraphicsPreset, kGpuClassCount> RaytracingPresetByClass, RasterPresetByClass;
    std::uint64_t LargeDisplayPixels = 8'000'000;
    GpuClass LargeDisplayClass = GpuClass::DiscreteHigh; ///< weaker GPUs step down on a display of that size

    GraphicsPresetTable() {
        RaytracingPresetByClass.fill(GraphicsPreset::Ultra);
        RasterPresetByClass.fill(GraphicsPreset::Ultra);
    }
};

/// Every mistake is told in `errors`, and the rest of the file holds.
void ParseGraphicsPresetTable(GraphicsPresetTable& table, const JsonValue& root, std::string* errors = nullptr);
/// Reads Assets/Render/GraphicsPresets.json; without it every preset is the defaults.
GraphicsPresetTable LoadGraphicsPresets();

/// Changes the options to what a fixed preset says; Auto and Custom change nothing.
void ApplyGraphicsPreset(const GraphicsPresetTable& table, GraphicsPreset preset, bool raytracing,
                         RenderOptions& options);
/// Whether a fixed preset would change nothing about the options.
bool MatchesGraphicsPreset(const GraphicsPresetTable& table, GraphicsPreset preset, bool raytracing,
                           const RenderOptions& options);

} // namespace Engine
