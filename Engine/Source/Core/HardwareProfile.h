#pragma once

#include "Core/GpuClasses.h"
#include "Platform/System/Processor.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace Engine {

struct SystemInfo;

using Platform::SimdLevel;

/// The GPU in use. Tiers are in tenths: 11 means 1.1, 0 means none.
struct GpuInfo {
    std::string Name, Vendor, Driver;
    std::uint32_t VendorId = 0, DeviceId = 0;
    std::uint64_t DedicatedMemory = 0, SharedMemory = 0; ///< Bytes.
    std::uint64_t LocalBudget = 0, NonLocalBudget = 0;   ///< Bytes, at the start.
    bool Software = false;
    bool Uma = false; ///< Shares the processor's memory: an integrated GPU.
    bool CacheCoherentUma = false;
    bool DrivesDisplay = false;
    std::uint32_t FeatureLevel = 0; ///< 0xC200 means 12_2.
    std::uint32_t ShaderModel = 0;  ///< 0x66 means 6.6.
    std::uint32_t RaytracingTier = 0, MeshShaderTier = 0, VariableRateShadingTier = 0, SamplerFeedbackTier = 0;
    GpuClass Class = GpuClass::Software;
    std::string ClassSource;
};

enum class AdapterKind : std::uint8_t { Gpu, Software, Npu, Compute };

struct AdapterInfo {
    std::uint32_t Index = 0;
    std::string Name, Vendor, Driver;
    std::uint32_t VendorId = 0, DeviceId = 0;
    std::uint64_t DedicatedMemory = 0, SharedMemory = 0; ///< Bytes.
    AdapterKind Kind = AdapterKind::Gpu;
    bool InUse = false;
};

struct CpuInfo {
    std::string Name;
    std::uint32_t PerformanceCores = 0, EfficiencyCores = 0;
    std::uint32_t PerformanceThreads = 0; ///< On the performance cores.
    std::uint32_t LogicalProcessors = 0;
    SimdLevel Simd = SimdLevel::SSE2;
    std::string CoreDetection; ///< By what the two kinds of cores were told apart.
};

struct DisplayInfo {
    std::string Name;
    std::uint32_t Width = 0, Height = 0, RefreshRate = 0;
    bool Primary = false;
};

/// What the engine knows of its machine.
struct HardwareProfile {
    GpuInfo Gpu;
    std::vector<AdapterInfo> Adapters;
    CpuInfo Cpu;
    std::uint64_t Ram = 0; ///< Bytes.
    std::string OsName, OsDisplayVersion, OsVersion;
    std::vector<DisplayInfo> Displays;
    bool Simulated = false; ///< Some of the above was lowered to try out a weaker machine.
    std::vector<std::string> SimulatedNotes;
};

/// Everything but the GPU and the adapters, which the renderer fills in.
HardwareProfile BuildHardwareProfile(const SystemInfo& system);
CpuInfo DetectCpu(const SystemInfo& system);
/// Sorts cores into fast and slow ones. Without cores there are `logicalProcessors` equal ones.
CpuInfo SplitCores(std::span<const Platform::ProcessorCore> cores, std::uint32_t logicalProcessors);

/// A weaker machine to pretend.
struct SimulatedLimits {
    std::optional<std::uint32_t> FeatureLevel;
    std::optional<std::uint64_t> VramBudget; ///< Bytes.
    bool NoRaytracing = false;
    std::optional<int> CpuCores;
    bool EfficiencyCores = false; ///< The cores asked for are slow ones.

    bool Any() const { return FeatureLevel || VramBudget || NoRaytracing || CpuCores; }
};
void ApplySimulatedLimits(HardwareProfile& profile, const SimulatedLimits& limits);

/// The program's own profile; none until it is set.
const HardwareProfile* GetHardwareProfile();
void SetHardwareProfile(HardwareProfile profile);

std::vector<std::string> DescribeHardwareProfile(const HardwareProfile& profile);
JsonValue HardwareProfileToJson(const HardwareProfile& profile);

/// The adapter that the player chose, as the settings file names it.
struct AdapterIdentity {
    std::uint32_t VendorId = 0, DeviceId = 0;
    std::string Name;

    /// One of the three is enough.
    bool IsSet() const { return VendorId != 0 || DeviceId != 0 || !Name.empty(); }
};
AdapterIdentity ReadAdapterIdentity(const JsonValue& value);

} // namespace Engine
