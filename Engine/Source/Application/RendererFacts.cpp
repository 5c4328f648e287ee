/*
 * Copies what the renderer's device knows about its GPU into the hardware profile, then asks DXGI
 * and D3D12 for the memory budgets and whether the memory is unified. The adapter list is rebuilt
 * last, and the pass over it also finds the shared memory of the GPU in use.
 */
#include "Application/RendererFacts.h"

#include "Core/HardwareProfile.h"
#include "RHI/Device.h"
#include "Renderer/Renderer.h"

namespace Engine {

namespace {

// In bytes; 0 stands for an unknown budget, whether the adapter is missing or the query fails.
std::uint64_t MemoryBudget(IDXGIAdapter3* adapter, DXGI_MEMORY_SEGMENT_GROUP group) {
    DXGI_QUERY_VIDEO_MEMORY_INFO memory;
    return adapter && SUCCEEDED(adapter->QueryVideoMemoryInfo(0, group, &memory)) ? memory.Budget : 0;
}

} // namespace

void DescribeRenderer(const Renderer& renderer, HardwareProfile& hardware) {
    const RHI::Device& device = renderer.GetDevice();
    const RHI::GpuInfo& info = device.GetInfo();
    GpuInfo& gpu = hardware.Gpu;
    gpu.Name = info.Name;
    gpu.Vendor = RHI::VendorName(info.VendorId);
    gpu.Driver = info.Driver;
    gpu.VendorId = info.VendorId;
    gpu.DeviceId = info.DeviceId;
    gpu.DedicatedMemory = info.DedicatedVideoMemory;
    gpu.Software = info.Software;
    gpu.DrivesDisplay = !info.Displays.empty();
    gpu.FeatureLevel = static_cast<std::uint32_t>(info.FeatureLevel);
    gpu.ShaderModel = static_cast<std::uint32_t>(info.ShaderModel);
    gpu.RaytracingTier = info.RaytracingTier;
    gpu.MeshShaderTier = info.MeshShaderTier;
    // D3D12 numbers its tiers unevenly: shading rate tier 2 is 2 and becomes 20, sampler feedback
    // tier 0.9 is 90 and becomes 9. Both then count in tenths, as raytracing's 10 for tier 1.0
    // does.
    gpu.VariableRateShadingTier = info.VariableShadingRateTier * 10;
    gpu.SamplerFeedbackTier = info.SamplerFeedbackTier / 10;

    ComPtr<IDXGIAdapter3> adapter;
    // Without this interface the pointer stays null, and both budgets become 0.
    device.GetAdapter()->QueryInterface(IID_PPV_ARGS(&adapter));
    gpu.LocalBudget = MemoryBudget(adapter.Get(), DXGI_MEMORY_SEGMENT_GROUP_LOCAL);
    gpu.NonLocalBudget = MemoryBudget(adapter.Get(), DXGI_MEMORY_SEGMENT_GROUP_NON_LOCAL);
    D3D12_FEATURE_DATA_ARCHITECTURE1 architecture;
    if (SUCCEEDED(device.Get()->CheckFeatureSupport(D3D12_FEATURE_ARCHITECTURE1, &architecture, sizeof architecture))) {
        gpu.Uma = architecture.UMA;
        gpu.CacheCoherentUma = architecture.CacheCoherentUMA;
    }

    // Emptied first, so that a second call doesn't list the adapters twice.
    hardware.Adapters.clear();
    for (const RHI::AdapterInfo& other : device.GetAdapters()) {
        const bool inUse = device.GetAdapterIndex() == other.Index;
        if (inUse) gpu.SharedMemory = other.SharedSystemMemory;
        hardware.Adapters.push_back({other.Index, other.Name, RHI::VendorName(other.VendorId), other.Driver,
                                     other.VendorId, other.DeviceId, other.DedicatedVideoMemory,
                                     other.SharedSystemMemory,
                                     other.Software ? AdapterKind::Software : AdapterKind::Gpu, inUse});
    }
}

} // namespace Engine
