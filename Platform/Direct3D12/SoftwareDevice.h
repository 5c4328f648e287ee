#pragma once

#include "Platform/Direct3D12/Device.h"
#include "Platform/Direct3D12/Dxgi.h"

#include <functional>
#include <string>
#include <vector>

/// What only this implementation has: switches that let tests (and the command line) choose the hardware it plays, make
/// it fail, and see what it shows.
namespace SoftwareDevice {

/// One adapter that the factory lists.
struct Adapter {
    std::string Name = "Mirevault Software Renderer";
    UINT VendorId = 0x4D56;
    UINT DeviceId = 0x0012;
    UINT64 DedicatedVideoMemory = 0; ///< 0: half of the machine's memory
    UINT64 SharedSystemMemory = 0;   ///< 0: half of the machine's memory
    UINT64 MemoryBudget = 0;         ///< 0: all of the dedicated memory
    bool Software = false;
    bool HasOutput = true; ///< the window's monitor hangs on this adapter

    /// Below 12_0 the adapter refuses to make a device.
    D3D_FEATURE_LEVEL FeatureLevel = D3D_FEATURE_LEVEL_12_0;
    D3D_SHADER_MODEL ShaderModel = D3D_SHADER_MODEL_6_5;
    D3D12_RAYTRACING_TIER RaytracingTier = D3D12_RAYTRACING_TIER_1_1;
    D3D12_MESH_SHADER_TIER MeshShaderTier = D3D12_MESH_SHADER_TIER_NOT_SUPPORTED;
    D3D12_VARIABLE_SHADING_RATE_TIER VariableShadingRateTier = D3D12_VARIABLE_SHADING_RATE_TIER_NOT_SUPPORTED;
    D3D12_SAMPLER_FEEDBACK_TIER SamplerFeedbackTier = D3D12_SAMPLER_FEEDBACK_TIER_NOT_SUPPORTED;
    D3D12_RESOURCE_HEAP_TIER ResourceHeapTier = D3D12_RESOURCE_HEAP_TIER_2;
};

/// A finished picture on its way to the window: rows of RGBA bytes, or of half floats for an HDR swap chain.
struct Picture {
    UINT Width = 0, Height = 0;
    DXGI_FORMAT Format = DXGI_FORMAT_UNKNOWN;
    UINT RowPitch = 0;
    const BYTE* Pixels = nullptr;
};

struct Settings {
    std::vector<Adapter> Adapters = {Adapter{}};
    UINT Threads = 0; ///< workers that draw; 0: one a core
    bool DebugLayerAvailable = true;
    bool DiagnosticsAvailable = true;
    bool TearingSupported = false;
    bool HdrSupported = false;     ///< the output shows linear scRGB
    float PresentDelaySeconds = 0; ///< every present blocks that long, as for a display asleep

    /// Removes the device when it has executed that many command lists; 0 never.
    UINT64 RemoveAfterCommandLists = 0;
    HRESULT RemovalReason = DXGI_ERROR_DEVICE_HUNG;

    /// Called on the queue's thread with every presented picture, in place of the window when set.
    std::function<void(const Picture&)> OnPresent;
};

/// The settings that factories and devices made from now on follow. Change them only while no device exists, except
/// where an operation below says otherwise.
Settings& GetSettings();

/// Turns the debug layer and the removal diagnostics off again for devices made from now on.
void ResetDebugSettings();

/// Makes running devices' memory budget another one and tells those who asked for changes.
void SetMemoryBudget(UINT64 bytes);

/// Removes every running device with this reason, in the middle of its work.
void RemoveDevices(HRESULT reason);

/// The last picture presented by any swap chain, as tightly packed RGBA bytes; empty before the first.
std::vector<BYTE> LastPicture(UINT& width, UINT& height);

} // namespace SoftwareDevice
