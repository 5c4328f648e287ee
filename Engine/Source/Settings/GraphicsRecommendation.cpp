/*
 * Turns a hardware profile and the preset table into one recommended preset and the reasons for
 * it. The GPU class picks a starting preset; video memory, performance cores and display size can
 * then lower it, in that order. Each check starts from the preset the one before it left, and adds
 * a reason when it steps down.
 */
#include "Core/HardwareProfile.h"
#include "Settings/GraphicsPresetSelector.h"

#include <algorithm>
#include <fmt/format.h>

namespace Engine {

GraphicsRecommendation RecommendGraphicsPreset(const HardwareProfile& profile, const GraphicsPresetTable& table) {
    constexpr double kGigabyte = 1ull << 30;
    const GpuInfo& gpu = profile.Gpu;
    // A reported local budget wins; without one, a GPU that shares memory with the CPU counts both
    // pools. If the result is 0, the memory check below is skipped.
    const std::uint64_t budget = gpu.LocalBudget ? gpu.LocalBudget
                                 : gpu.Uma       ? gpu.DedicatedMemory + gpu.SharedMemory
                                                 : gpu.DedicatedMemory;
    const bool raytracing = gpu.RaytracingTier >= 11;

    GraphicsRecommendation result;
    result.Adapter = fmt::format("{}, {:.1f} GB", gpu.Name.empty() ? "unknown GPU" : gpu.Name,
                                 static_cast<double>(budget) / kGigabyte);
    GraphicsPreset& preset = result.Preset;
    const auto gpuClass = static_cast<std::size_t>(gpu.Class);
    // Guards the table index: a class outside the arrays starts at Minimum, and no later step goes
    // below that.
    const bool known = gpuClass < kGpuClassCount;
    preset = !known       ? GraphicsPreset::Minimum
             : raytracing ? table.RaytracingPresetByClass[gpuClass]
                          : table.RasterPresetByClass[gpuClass];
    result.Reasons.push_back(fmt::format("{} {}: {}", known ? GpuClassName(gpu.Class) : "Unknown",
                                         raytracing ? "with ray tracing" : "without ray tracing",
                                         GraphicsPresetLabel(preset)));

    const auto entry = [&]() -> const GraphicsPresetTable::Entry& {
        return table.Presets[static_cast<std::size_t>(preset)];
    };
    const auto lower = [&] { return preset = static_cast<GraphicsPreset>(static_cast<int>(preset) - 1); };

    // Minimum is the floor, so its own needs are not checked. With a 6 GB budget, a preset asking
    // for 8192 MB needs 8192 << 20 bytes, or 8.0 GB, and falls one step; the next preset is then
    // tested against its own entry.
    while (preset > GraphicsPreset::Minimum && budget != 0) {
        const std::uint64_t need = std::uint64_t{entry().MinBudgetMB} << 20;
        if (need <= budget) break;
        // Read before lower() changes the preset, because the order in which function arguments
        // are evaluated is not fixed.
        const char* label = GraphicsPresetLabel(preset);
        result.Reasons.push_back(
            fmt::format("VRAM budget {:.1f} GB < {:.1f} GB for {}: {}", static_cast<double>(budget) / kGigabyte,
                        static_cast<double>(need) / kGigabyte, label, GraphicsPresetLabel(lower())));
    }
    const std::uint32_t cores = profile.Cpu.PerformanceCores;
    while (preset > GraphicsPreset::Minimum && cores != 0) {
        const std::uint32_t need = entry().MinPerformanceCores;
        if (need <= cores) break;
        const char* label = GraphicsPresetLabel(preset);
        result.Reasons.push_back(
            fmt::format("{} performance cores < {} for {}: {}", cores, need, label, GraphicsPresetLabel(lower())));
    }

    const auto display = std::find_if(profile.Displays.begin(), profile.Displays.end(),
                                      [](const DisplayInfo& candidate) { return candidate.Primary; });
    const bool strained = gpu.Class < table.LargeDisplayClass && gpu.Class != GpuClass::Software;
    // One step at most. At the default threshold 3840 x 2160 = 8294400 pixels counts as large,
    // 2560 x 1440 = 3686400 does not.
    if (display != profile.Displays.end() && strained && table.LargeDisplayPixels != 0 &&
        std::uint64_t{display->Width} * display->Height >= table.LargeDisplayPixels && preset >= GraphicsPreset::Low)
        result.Reasons.push_back(
            fmt::format("{}x{} display: {}", display->Width, display->Height, GraphicsPresetLabel(lower())));
    return result;
}

std::string DescribeGraphicsRecommendation(const GraphicsRecommendation& recommendation) {
    return fmt::format("{} ({}: {})", GraphicsPresetLabel(recommendation.Preset), recommendation.Adapter,
                       fmt::join(recommendation.Reasons, "; "));
}

} // namespace Engine
