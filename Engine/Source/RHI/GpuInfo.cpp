/*
 * Gathers what a GPU can do into a GpuInfo, lowers it on request to imitate a lesser GPU, and
 * writes it out as log lines or JSON. QueryCapabilities and ListDisplays fill the structure from
 * Direct3D and DXGI; ApplySimulatedLimits then edits it in place, so it has to run after the first
 * and before LogCapabilities or DescribeGpu for their output to show the limits. Tiers stay in
 * Direct3D's own numbers and are scaled only for printing.
 */
#include "RHI/GpuInfo.h"

#include "Core/Log.h"
#include "RHI/Adapters.h"

namespace Engine::RHI {

namespace {

// The major number sits above the low four bits, the minor in them: 0x67 gives "6.7".
std::string ShaderModelName(D3D_SHADER_MODEL model) {
    return fmt::format("{}.{}", model >> 4, model & 15);
}

std::string Join(const std::vector<std::string>& parts) {
    std::string joined;
    for (const std::string& part : parts) joined += (joined.empty() ? "" : ", ") + part;
    return joined;
}

} // namespace

std::string FeatureLevelName(D3D_FEATURE_LEVEL level) {
    // The two numbers are the top hex digits of a 16-bit value: 0xc100 gives "12_1".
    return fmt::format("{}_{}", level >> 12 & 15, level >> 8 & 15);
}

// Takes a tier as ten times its number: 11 gives "1.1", and 0 means none.
std::string TierName(std::uint32_t tier) {
    return tier ? fmt::format("{}.{}", tier / 10, tier % 10) : "Not supported";
}

// A query that fails leaves its field as the caller set it, so info must come in with usable
// defaults. Only Tearing is written either way.
void QueryCapabilities(ID3D12Device* device, IDXGIFactory6* factory, GpuInfo& info) {
    constexpr D3D_FEATURE_LEVEL kLevels[] = {D3D_FEATURE_LEVEL_12_2, D3D_FEATURE_LEVEL_12_1, D3D_FEATURE_LEVEL_12_0};
    D3D12_FEATURE_DATA_FEATURE_LEVELS levels{std::size(kLevels), kLevels};
    if (SUCCEEDED(device->CheckFeatureSupport(D3D12_FEATURE_FEATURE_LEVELS, &levels, sizeof levels)))
        info.FeatureLevel = levels.MaxSupportedFeatureLevel;

    // An older runtime refuses models that it doesn't know.
    for (UINT asked = D3D_SHADER_MODEL_6_7; asked >= D3D_SHADER_MODEL_6_0; --asked) {
        // The field goes in as the highest model asked about and comes back as the highest
        // supported up to that. If 6.7 is refused, 6.6 is asked next, and the answer may still be
        // 6.5.
        D3D12_FEATURE_DATA_SHADER_MODEL model{static_cast<D3D_SHADER_MODEL>(asked)};
        if (FAILED(device->CheckFeatureSupport(D3D12_FEATURE_SHADER_MODEL, &model, sizeof model))) continue;
        info.ShaderModel = model.HighestShaderModel;
        break;
    }

    D3D12_FEATURE_DATA_D3D12_OPTIONS options;
    if (SUCCEEDED(device->CheckFeatureSupport(D3D12_FEATURE_D3D12_OPTIONS, &options, sizeof options)))
        info.ResourceBindingTier = options.ResourceBindingTier;
    D3D12_FEATURE_DATA_D3D12_OPTIONS5 options5;
    if (SUCCEEDED(device->CheckFeatureSupport(D3D12_FEATURE_D3D12_OPTIONS5, &options5, sizeof options5)))
        info.RaytracingTier = options5.RaytracingTier;
    D3D12_FEATURE_DATA_D3D12_OPTIONS6 options6;
    if (SUCCEEDED(device->CheckFeatureSupport(D3D12_FEATURE_D3D12_OPTIONS6, &options6, sizeof options6)))
        info.VariableShadingRateTier = options6.VariableShadingRateTier;
    D3D12_FEATURE_DATA_D3D12_OPTIONS7 options7;
    if (SUCCEEDED(device->CheckFeatureSupport(D3D12_FEATURE_D3D12_OPTIONS7, &options7, sizeof options7))) {
        info.MeshShaderTier = options7.MeshShaderTier;
        info.SamplerFeedbackTier = options7.SamplerFeedbackTier;
    }

    BOOL tearing = FALSE;
    info.Tearing =
        SUCCEEDED(factory->CheckFeatureSupport(DXGI_FEATURE_PRESENT_ALLOW_TEARING, &tearing, sizeof tearing)) &&
        tearing;
}

// Lowers the values in info, not the device itself, so only code that goes by info sees a lesser
// GPU. Returns whether ray tracing of tier 1.1 or more was there and is now below that: from 11 to
// 0 gives true, from 10 to 0 false.
bool ApplySimulatedLimits(const SimulatedLimits& limits, GpuInfo& info) {
    if (!limits.Any()) return false;
    if (limits.FeatureLevel && info.FeatureLevel < limits.FeatureLevel)
        Log(LogLevel::Warn, LogCategory::RHI, "--feature-level={}: this GPU only has {}, so nothing changes",
            FeatureLevelName(limits.FeatureLevel), FeatureLevelName(info.FeatureLevel));

    const std::uint32_t realRaytracing = info.RaytracingTier;
    std::vector<std::string> changes;
    const auto takeRaytracingAway = [&](const std::string& reason) {
        // Notes a change only while there is a tier to take, so a lower feature level together
        // with --no-raytracing is listed once, under the feature level.
        if (info.RaytracingTier) changes.push_back(fmt::format("ray tracing (DXR) off ({})", reason));
        info.RaytracingTier = 0;
    };

    if (limits.FeatureLevel && limits.FeatureLevel < info.FeatureLevel) {
        const std::string level = FeatureLevelName(limits.FeatureLevel);
        changes.push_back(fmt::format("feature level {} instead of {}", level, FeatureLevelName(info.FeatureLevel)));
        info.FeatureLevel = limits.FeatureLevel;
        // Feature level 12_2 is the first to require ray tracing, mesh shaders, variable rate
        // shading and sampler feedback. Below it they are optional, and the simulated GPU goes
        // without them even if the real one has them.
        if (limits.FeatureLevel < D3D_FEATURE_LEVEL_12_2) {
            takeRaytracingAway("feature level " + level);
            if (info.MeshShaderTier || info.VariableShadingRateTier || info.SamplerFeedbackTier)
                changes.push_back("no mesh shaders, variable rate shading or sampler feedback");
            info.MeshShaderTier = info.VariableShadingRateTier = info.SamplerFeedbackTier = 0;
            if (info.ShaderModel > D3D_SHADER_MODEL_6_0) {
                changes.push_back("Shader Model 6.0");
                info.ShaderModel = D3D_SHADER_MODEL_6_0;
            }
        }
    }
    if (limits.NoRaytracing) takeRaytracingAway("--no-raytracing");

    std::vector<std::string> summary;
    if (limits.NoRaytracing) summary.push_back("no ray tracing");
    if (limits.FeatureLevel) summary.push_back("feature level " + FeatureLevelName(limits.FeatureLevel));
    // The budget is in bytes, and shifting by 20 makes megabytes: 4294967296 gives 4096. It
    // appears here only as text; no memory size in info is cut to it.
    if (limits.VramBudget) summary.push_back(fmt::format("VRAM budget {} MB", limits.VramBudget >> 20));
    info.Simulated = Join(summary);
    LogInfo(LogCategory::RHI, "Simulated: {} (testing a lesser GPU on this one)", info.Simulated);
    for (const std::string& change : changes) LogInfo(LogCategory::RHI, "  Simulated: {}", change);
    return realRaytracing >= 11 && info.RaytracingTier < 11;
}

// Appends to info.Displays, so a second call with the same info would list the displays twice. An
// output that can't give the newer description is skipped, so places in the list may differ from
// the adapter's output numbers.
void ListDisplays(IDXGIAdapter1* adapter, GpuInfo& info) {
    ComPtr<IDXGIOutput> output;
    for (UINT i = 0; SUCCEEDED(adapter->EnumOutputs(i, &output)); ++i) {
        ComPtr<IDXGIOutput6> output6;
        DXGI_OUTPUT_DESC1 desc;
        if (FAILED(output.As(&output6)) || FAILED(output6->GetDesc1(&desc))) continue;
        DisplayInfo& display = info.Displays.emplace_back();
        display.Name = desc.DeviceName;
        // Desktop coordinates span all displays, so one edge alone isn't a size: left 1920 and
        // right 4480 make a width of 2560.
        display.Width = static_cast<std::uint32_t>(desc.DesktopCoordinates.right - desc.DesktopCoordinates.left);
        display.Height = static_cast<std::uint32_t>(desc.DesktopCoordinates.bottom - desc.DesktopCoordinates.top);
        // This color space is reported while HDR is switched on, so false doesn't mean that the
        // display can't do it.
        display.Hdr = desc.ColorSpace == DXGI_COLOR_SPACE_RGB_FULL_G2084_NONE_P2020;
        display.BitsPerColor = desc.BitsPerColor;
        display.MaxLuminance = desc.MaxLuminance;
    }
}

void LogCapabilities(const GpuInfo& info, bool raytracingSimulatedAway) {
    LogInfo(LogCategory::RHI, "GPU: {} ({} MB VRAM, driver {})", info.Name, info.DedicatedVideoMemory >> 20,
            info.Driver);
    LogInfo(LogCategory::RHI, "  Feature level .......... {}", FeatureLevelName(info.FeatureLevel));
    LogInfo(LogCategory::RHI, "  Shader Model ........... {}", ShaderModelName(info.ShaderModel));
    LogInfo(LogCategory::RHI, "  Resource binding tier .. {}", info.ResourceBindingTier);
    LogInfo(LogCategory::RHI, "  Raytracing (DXR) ....... {}", TierName(info.RaytracingTier));
    LogInfo(LogCategory::RHI, "  Mesh shaders ........... {}", TierName(info.MeshShaderTier));
    // This tier counts in whole numbers, so it is multiplied to fit TierName: 2 becomes 20 and
    // prints as "2.0".
    LogInfo(LogCategory::RHI, "  Variable rate shading .. {}", TierName(info.VariableShadingRateTier * 10));
    // This tier counts in hundredths: 90 becomes 9 and prints as "0.9", 100 prints as "1.0".
    LogInfo(LogCategory::RHI, "  Sampler feedback ....... {}", TierName(info.SamplerFeedbackTier / 10));
    LogInfo(LogCategory::RHI, "  Tearing (VRR) present .. {}", info.Tearing ? "Yes" : "No");
    LogInfo(LogCategory::RHI, "  GPU diagnostics (DRED) . {}", info.GpuDiagnostics ? "On" : "Off");
    for (const DisplayInfo& display : info.Displays)
        LogInfo(LogCategory::RHI, "  Display {}: {}x{}, {} bpc, HDR {}{}", display.Name, display.Width, display.Height,
                display.BitsPerColor, display.Hdr ? "on" : "off",
                display.Hdr ? fmt::format(" (peak {:.0f} nits)", display.MaxLuminance) : "");
    LogInfo(LogCategory::RHI, "  Adapter chosen by ..... {}{}", info.AdapterReason,
            info.Software ? " (software rasterizer)" : "");
    if (!info.Simulated.empty()) LogInfo(LogCategory::RHI, "  Simulated limits ...... {}", info.Simulated);

    // Asked first, so that ray tracing taken away by the simulation isn't put down to the GPU in a
    // warning.
    if (raytracingSimulatedAway)
        LogInfo(LogCategory::RHI, "Ray tracing is off: simulated ({})", info.Simulated);
    else if (info.RaytracingTier < 10)
        Log(LogLevel::Warn, LogCategory::RHI, "This GPU does not support DXR - ray tracing features will be disabled.");
}

JsonValue DescribeGpu(const GpuInfo& info) {
    JsonValue object = JsonValue::MakeObject();
    object.Set("name", info.Name);
    object.Set("vendor", VendorName(info.VendorId));
    object.Set("deviceId", fmt::format("0x{:04X}", info.DeviceId));
    object.Set("driver", info.Driver);
    object.Set("vramMB", static_cast<double>(info.DedicatedVideoMemory >> 20));
    object.Set("featureLevel", FeatureLevelName(info.FeatureLevel));
    object.Set("shaderModel", ShaderModelName(info.ShaderModel));
    // Doesn't go through TierName, so a GPU without ray tracing gives "0.0" here and not "Not
    // supported".
    object.Set("raytracingTier", fmt::format("{}.{}", info.RaytracingTier / 10, info.RaytracingTier % 10));
    object.Set("tearing", info.Tearing);
    object.Set("debugLayer", info.DebugLayer);
    object.Set("gpuDiagnostics", info.GpuDiagnostics);
    object.Set("adapterReason", info.AdapterReason);
    object.Set("software", info.Software);
    object.Set("crossAdapterPresent", info.CrossAdapterPresent);
    // Set only when limits are simulated, so whoever reads the JSON must allow for its absence.
    if (!info.Simulated.empty()) object.Set("simulated", info.Simulated);

    JsonValue displays = JsonValue::MakeArray();
    for (const DisplayInfo& display : info.Displays) {
        JsonValue entry = JsonValue::MakeObject();
        entry.Set("device", display.Name);
        entry.Set("width", display.Width);
        entry.Set("height", display.Height);
        entry.Set("hdr", display.Hdr);
        entry.Set("bitsPerColor", display.BitsPerColor);
        displays.Append(std::move(entry));
    }
    object.Set("displays", std::move(displays));
    return object;
}

} // namespace Engine::RHI
