#pragma once

#include "Core/Json.h"
#include "RHI/Direct3D.h"

#include <string>
#include <vector>

namespace Engine::RHI {

/// One display on the chosen adapter.
struct DisplayInfo {
    std::string Name;
    std::uint32_t Width = 0, Height = 0;
    bool Hdr = false;
    std::uint32_t BitsPerColor = 0;
    float MaxLuminance = 0; ///< Nits.
};

/// What the chosen GPU can do, and how it came to be chosen. Tiers are tens: 11 is tier 1.1.
struct GpuInfo {
    std::string Name;
    std::uint32_t VendorId = 0, DeviceId = 0;
    std::string Driver;
    std::uint64_t DedicatedVideoMemory = 0;
    D3D_FEATURE_LEVEL FeatureLevel = D3D_FEATURE_LEVEL_12_0;
    D3D_SHADER_MODEL ShaderModel = D3D_SHADER_MODEL_5_1;
    std::uint32_t ResourceBindingTier = 1;
    std::uint32_t RaytracingTier = 0;
    std::uint32_t MeshShaderTier = 0;
    std::uint32_t VariableShadingRateTier = 0; ///< 0, 1 or 2.
    std::uint32_t SamplerFeedbackTier = 0;     ///< 90 is tier 0.9.
    bool Tearing = false;
    bool DebugLayer = false, GpuDiagnostics = false;
    std::vector<DisplayInfo> Displays;
    std::string AdapterReason;
    bool Software = false;
    bool CrossAdapterPresent = false;
    std::string PresentAdapterName;
    std::string Simulated; ///< The simulated limits in words; empty when there are none.
};

/// Makes the GPU look weaker than it is, to test on one machine what players see on others.
struct SimulatedLimits {
    bool NoRaytracing = false;
    D3D_FEATURE_LEVEL FeatureLevel = {}; ///< 0 simulates none.
    std::uint64_t VramBudget = 0;        ///< Bytes; 0 simulates none.

    bool Any() const { return NoRaytracing || FeatureLevel || VramBudget; }
};

/// "12_1".
std::string FeatureLevelName(D3D_FEATURE_LEVEL level);
/// "1.1", or "Not supported".
std::string TierName(std::uint32_t tier);

void QueryCapabilities(ID3D12Device* device, IDXGIFactory6* factory, GpuInfo& info);
/// Weakens the record; true when that took ray tracing away.
bool ApplySimulatedLimits(const SimulatedLimits& limits, GpuInfo& info);
void ListDisplays(IDXGIAdapter1* adapter, GpuInfo& info);
void LogCapabilities(const GpuInfo& info, bool raytracingSimulatedAway);

/// The record for reports.
JsonValue DescribeGpu(const GpuInfo& info);

} // namespace Engine::RHI
