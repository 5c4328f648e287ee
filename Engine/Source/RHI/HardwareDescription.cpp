/*
 * Translates what the device knows about its adapters into the types of the hardware profile, once
 * for the adapter in use and once for the whole list. Part of each record is copied from what the
 * device already holds; for the adapter in use, the rest is asked of DXGI and Direct3D during the
 * call. Both functions share one test for software adapters. Nothing is kept between calls, so the
 * budgets are as fresh as the call.
 */
#include "RHI/HardwareDescription.h"

namespace Engine::RHI {

namespace {

constexpr std::uint32_t kBasicRenderVendor = 0x1414, kBasicRenderDevice = 0x8C;

// Either sign is enough. The two numbers must match together, so another device of the same vendor
// still counts as a GPU.
bool IsSoftware(bool flagged, std::uint32_t vendor, std::uint32_t device) {
    return flagged || (vendor == kBasicRenderVendor && device == kBasicRenderDevice);
}

// The budget of the adapter's first node in bytes, or 0 when the query fails.
std::uint64_t Budget(IDXGIAdapter3* adapter, DXGI_MEMORY_SEGMENT_GROUP group) {
    DXGI_QUERY_VIDEO_MEMORY_INFO info;
    return SUCCEEDED(adapter->QueryVideoMemoryInfo(0, group, &info)) ? info.Budget : 0;
}

} // namespace

Engine::GpuInfo DescribeHardware(const Device& device) {
    const RHI::GpuInfo& info = device.GetInfo();
    Engine::GpuInfo gpu;
    gpu.Name = info.Name;
    gpu.Vendor = VendorName(info.VendorId);
    gpu.Driver = info.Driver;
    gpu.VendorId = info.VendorId;
    gpu.DeviceId = info.DeviceId;
    gpu.DedicatedMemory = info.DedicatedVideoMemory;
    gpu.DrivesDisplay = !info.Displays.empty();
    gpu.FeatureLevel = info.FeatureLevel;
    gpu.ShaderModel = info.ShaderModel;
    gpu.RaytracingTier = info.RaytracingTier;
    gpu.MeshShaderTier = info.MeshShaderTier;
    // The profile takes both tiers as tens: a shading rate tier of 2 becomes 20, and a sampler
    // feedback tier of 90, which is 0.9, becomes 9.
    gpu.VariableRateShadingTier = info.VariableShadingRateTier * 10;
    gpu.SamplerFeedbackTier = info.SamplerFeedbackTier / 10;

    // Each query from here on may fail by itself, and then leaves its fields as the new record had
    // them.
    DXGI_ADAPTER_DESC1 desc;
    if (SUCCEEDED(device.GetAdapter()->GetDesc1(&desc))) {
        gpu.SharedMemory = desc.SharedSystemMemory;
        gpu.Software = IsSoftware(desc.Flags & DXGI_ADAPTER_FLAG_SOFTWARE, desc.VendorId, desc.DeviceId);
    }
    ComPtr<IDXGIAdapter3> adapter;
    if (SUCCEEDED(device.GetAdapter()->QueryInterface(IID_PPV_ARGS(&adapter)))) {
        gpu.LocalBudget = Budget(adapter.Get(), DXGI_MEMORY_SEGMENT_GROUP_LOCAL);
        gpu.NonLocalBudget = Budget(adapter.Get(), DXGI_MEMORY_SEGMENT_GROUP_NON_LOCAL);
    }
    D3D12_FEATURE_DATA_ARCHITECTURE1 architecture;
    if (SUCCEEDED(device.Get()->CheckFeatureSupport(D3D12_FEATURE_ARCHITECTURE1, &architecture, sizeof architecture))) {
        gpu.Uma = architecture.UMA;
        gpu.CacheCoherentUma = architecture.CacheCoherentUMA;
    }
    return gpu;
}

std::vector<Engine::AdapterInfo> ListHardwareAdapters(const Device& device) {
    std::vector<Engine::AdapterInfo> list;
    for (const RHI::AdapterInfo& info : device.GetAdapters()) {
        Engine::AdapterInfo& adapter = list.emplace_back();
        adapter.Index = info.Index;
        adapter.Name = info.Name;
        adapter.Vendor = VendorName(info.VendorId);
        adapter.Driver = info.Driver;
        adapter.VendorId = info.VendorId;
        adapter.DeviceId = info.DeviceId;
        adapter.DedicatedMemory = info.DedicatedVideoMemory;
        adapter.SharedMemory = info.SharedSystemMemory;
        adapter.Kind =
            IsSoftware(info.Software, info.VendorId, info.DeviceId) ? AdapterKind::Software : AdapterKind::Gpu;
        adapter.InUse = device.GetAdapterIndex() == info.Index;
    }
    return list;
}

} // namespace Engine::RHI
