/*
 * Describes the machine, can lower that description to imitate a weaker one, and renders it as
 * text lines or JSON. BuildHardwareProfile fills in the processor, memory, system and displays
 * from a SystemInfo; the graphics part keeps its defaults until someone else sets it.
 * ApplySimulatedLimits then changes a profile in place and notes what it was asked for.
 * SetHardwareProfile stores the finished profile for the whole program, and GetHardwareProfile
 * lends it out read-only. The describing functions work on whatever profile they are given, not on
 * the stored one.
 */
#include "Core/HardwareProfile.h"

#include "Core/Json.h"
#include "Core/SystemInfo.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <cmath>

namespace Engine {

namespace {

std::unique_ptr<const HardwareProfile> s_Profile;

// For enumerations that count up from 0: the value is the index, so the names must stand in the
// order of the enumerators. A value past the end gives "Unknown".
template <typename Value, std::size_t Count>
std::string_view NameOf(const std::string_view (&names)[Count], Value value) {
    const auto index = static_cast<std::size_t>(value);
    return index < Count ? names[index] : "Unknown";
}

std::string_view SimdName(SimdLevel level) {
    constexpr std::string_view kNames[] = {"SSE2", "SSE4.2", "AVX", "AVX2", "AVX-512"};
    return NameOf(kNames, level);
}

std::string_view KindName(AdapterKind kind) {
    constexpr std::string_view kNames[] = {"GPU", "Software", "NPU", "Compute"};
    return NameOf(kNames, kind);
}

// Units of 2^20 bytes, rounded down: one byte less than a megabyte gives 0.
std::uint64_t Megabytes(std::uint64_t bytes) {
    return bytes >> 20;
}

// The two highest of the four hexadecimal digits count: 0xC200 gives 12 and 2, hence "12_2".
std::string FeatureLevelText(std::uint32_t level) {
    return fmt::format("{}_{}", level >> 12 & 15, level >> 8 & 15);
}
// One hexadecimal digit on each side of the point: 0x65 becomes "6.5".
std::string ShaderModelText(std::uint32_t model) {
    return fmt::format("{}.{}", model >> 4, model & 15);
}
std::string TierText(std::uint32_t tier) {
    return fmt::format("{}.{}", tier / 10, tier % 10);
}
// For the text lines only; the JSON keeps "0.0" for a missing feature.
std::string TierOrDash(std::uint32_t tier) {
    return tier == 0 ? "-" : TierText(tier);
}
// At least four digits, so 0xAB becomes "0x00AB". ParseHexId reads this form back.
std::string IdText(std::uint32_t id) {
    return fmt::format("0x{:04X}", id);
}

// Lowers the level and whatever a GPU of that level shouldn't offer. Taking the minimum means that
// a limit above the real level raises nothing.
void LimitFeatureLevel(HardwareProfile& profile, std::uint32_t level) {
    constexpr std::uint32_t kLevel12_2 = 0xC200, kLevel12_1 = 0xC100;
    GpuInfo& gpu = profile.Gpu;
    gpu.FeatureLevel = std::min(gpu.FeatureLevel, level);
    // Level 12_2 demands mesh shaders, sampler feedback and ray tracing 1.1, so a GPU below it is
    // shown without them. Limited to 0xC100, a GPU with tier 11 and model 0x66 ends with tier 10
    // and model 0x65; limited to 0xC000 it loses ray tracing altogether. Tier 10 also keeps
    // ClassifyByRule from going above DiscreteMid.
    if (gpu.FeatureLevel < kLevel12_2) {
        gpu.MeshShaderTier = gpu.SamplerFeedbackTier = 0;
        gpu.RaytracingTier = std::min(gpu.RaytracingTier, 10u);
        gpu.ShaderModel = std::min(gpu.ShaderModel, 0x65u);
    }
    if (gpu.FeatureLevel < kLevel12_1) gpu.RaytracingTier = 0;
    profile.SimulatedNotes.push_back(fmt::format("feature level {} (--feature-level)", FeatureLevelText(level)));
}

// Fast cores are taken first and slow ones fill the rest. Of 8 fast cores with 16 threads and 8
// slow ones, a request for 12 leaves 8 fast and 4 slow with 20 threads; a request for 4 slow ones
// leaves just those, with 4 threads. The machine never gets more cores than it had, and a request
// below 1 counts as 1.
void LimitCores(HardwareProfile& profile, int requested, bool slowCores) {
    CpuInfo& cpu = profile.Cpu;
    const auto count = static_cast<std::uint32_t>(std::max(requested, 1));
    // Must be worked out before the counts below are overwritten.
    const std::uint32_t threadsPerCore =
        cpu.PerformanceCores > 0 && cpu.PerformanceThreads > 0 ? cpu.PerformanceThreads / cpu.PerformanceCores : 1;
    // Without efficiency cores the wish for slow ones is ignored; otherwise no core would be left.
    const bool onlySlow = slowCores && cpu.EfficiencyCores > 0;
    const std::uint32_t fast = onlySlow ? 0 : std::min(count, cpu.PerformanceCores);
    // `fast` is at most `count`, so the unsigned subtraction can't wrap around.
    cpu.EfficiencyCores = std::min(cpu.EfficiencyCores, count - fast);
    cpu.PerformanceCores = fast;
    cpu.PerformanceThreads = threadsPerCore * fast;
    // Counts one thread for each efficiency core.
    cpu.LogicalProcessors = cpu.EfficiencyCores + cpu.PerformanceThreads;
    profile.SimulatedNotes.push_back(
        fmt::format("{} {}CPU cores (--cpu-cores)", count, slowCores ? "efficiency " : ""));
}

// Ids and tiers are written as text and memory in whole megabytes, so the exact byte counts can't
// be had back from the JSON.
JsonValue GpuToJson(const GpuInfo& gpu) {
    JsonValue object = JsonValue::MakeObject();
    object.Set("name", gpu.Name);
    object.Set("vendor", gpu.Vendor);
    object.Set("vendorId", IdText(gpu.VendorId));
    object.Set("deviceId", IdText(gpu.DeviceId));
    object.Set("driver", gpu.Driver);
    object.Set("dedicatedMB", Megabytes(gpu.DedicatedMemory));
    object.Set("sharedMB", Megabytes(gpu.SharedMemory));
    object.Set("budgetLocalMB", Megabytes(gpu.LocalBudget));
    object.Set("budgetNonLocalMB", Megabytes(gpu.NonLocalBudget));
    object.Set("software", gpu.Software);
    object.Set("uma", gpu.Uma);
    object.Set("cacheCoherentUma", gpu.CacheCoherentUma);
    object.Set("drivesDisplay", gpu.DrivesDisplay);
    object.Set("featureLevel", FeatureLevelText(gpu.FeatureLevel));
    object.Set("shaderModel", ShaderModelText(gpu.ShaderModel));
    object.Set("raytracingTier", TierText(gpu.RaytracingTier));
    object.Set("meshShaderTier", TierText(gpu.MeshShaderTier));
    object.Set("variableRateShadingTier", TierText(gpu.VariableRateShadingTier));
    object.Set("samplerFeedbackTier", TierText(gpu.SamplerFeedbackTier));
    object.Set("class", GpuClassName(gpu.Class));
    object.Set("classSource", gpu.ClassSource);
    return object;
}

JsonValue AdapterToJson(const AdapterInfo& adapter) {
    JsonValue object = JsonValue::MakeObject();
    object.Set("index", adapter.Index);
    object.Set("name", adapter.Name);
    object.Set("vendor", adapter.Vendor);
    object.Set("vendorId", IdText(adapter.VendorId));
    object.Set("deviceId", IdText(adapter.DeviceId));
    object.Set("driver", adapter.Driver);
    object.Set("kind", KindName(adapter.Kind));
    object.Set("dedicatedMB", Megabytes(adapter.DedicatedMemory));
    object.Set("sharedMB", Megabytes(adapter.SharedMemory));
    object.Set("inUse", adapter.InUse);
    return object;
}

JsonValue CpuToJson(const CpuInfo& cpu) {
    JsonValue object = JsonValue::MakeObject();
    object.Set("name", cpu.Name);
    object.Set("performanceCores", cpu.PerformanceCores);
    object.Set("efficiencyCores", cpu.EfficiencyCores);
    object.Set("performanceThreads", cpu.PerformanceThreads);
    object.Set("logicalProcessors", cpu.LogicalProcessors);
    object.Set("simd", SimdName(cpu.Simd));
    object.Set("coreDetection", cpu.CoreDetection);
    return object;
}

JsonValue DisplayToJson(const DisplayInfo& display) {
    JsonValue object = JsonValue::MakeObject();
    object.Set("name", display.Name);
    object.Set("width", display.Width);
    object.Set("height", display.Height);
    object.Set("refreshHz", display.RefreshRate);
    object.Set("primary", display.Primary);
    return object;
}

} // namespace

HardwareProfile BuildHardwareProfile(const SystemInfo& system) {
    // Gpu.Class starts as Software, which means nothing until the adapter has been filled in and
    // classified.
    HardwareProfile profile;
    profile.Cpu = DetectCpu(system);
    profile.Ram = system.MemoryTotal;
    profile.OsName = system.OsName;
    profile.OsDisplayVersion = system.OsDisplayVersion;
    profile.OsVersion = system.OsVersion;
    // The values go in by position. Width, height and refresh rate share a type, so reordering the
    // fields of DisplayInfo would mix them up without a compile error.
    for (const MonitorInfo& monitor : system.Monitors)
        profile.Displays.push_back({monitor.Name, monitor.Width, monitor.Height, monitor.RefreshRate, monitor.Primary});
    return profile;
}

CpuInfo DetectCpu(const SystemInfo& system) {
    // SplitCores returns a fresh CpuInfo, so the name and the SIMD level have to be set after it.
    CpuInfo cpu = SplitCores(Platform::ListProcessorCores(), system.LogicalProcessors);
    cpu.Name = system.CpuName;
    cpu.Simd = Platform::DetectSimdLevel();
    return cpu;
}

// Tells the cores apart by efficiency class where these differ, else by which cores run several
// threads, else takes all as fast. Six cores with two threads and eight with one, all of one
// class, become 6 performance cores with 12 threads and 8 efficiency cores, 20 logical processors
// in all.
CpuInfo SplitCores(std::span<const Platform::ProcessorCore> cores, std::uint32_t logicalProcessors) {
    CpuInfo cpu;
    // Has to return here, since the iterators of minmax_element are dereferenced below. At least
    // one processor is reported even when the count is 0.
    if (cores.empty()) {
        cpu.LogicalProcessors = cpu.PerformanceCores = cpu.PerformanceThreads = std::max(logicalProcessors, 1u);
        cpu.CoreDetection = "fallback";
        return cpu;
    }

    using Core = Platform::ProcessorCore;
    const auto byClass = [](const Core& a, const Core& b) { return a.EfficiencyClass < b.EfficiencyClass; };
    const auto [slowest, fastest] = std::minmax_element(cores.begin(), cores.end(), byClass);
    const auto isDouble = [](const Core& core) { return core.Threads > 1; };
    const bool hasClasses = slowest->EfficiencyClass != fastest->EfficiencyClass;
    // Some cores with several threads and some without. If all are alike, this says nothing about
    // their speed.
    const bool isMixed =
        std::any_of(cores.begin(), cores.end(), isDouble) && !std::all_of(cores.begin(), cores.end(), isDouble);
    cpu.CoreDetection = hasClasses ? "efficiency class" : isMixed ? "SMT" : "uniform";

    for (const Core& core : cores) {
        // A core that reports no threads still counts as one.
        const auto threads = static_cast<std::uint32_t>(std::max(core.Threads, 1));
        // With classes only the highest is fast: of classes 0, 1 and 2, both 0 and 1 count as
        // efficiency cores.
        const bool isFast = hasClasses ? core.EfficiencyClass == fastest->EfficiencyClass : !isMixed || isDouble(core);
        cpu.LogicalProcessors += threads;
        if (isFast) {
            ++cpu.PerformanceCores;
            cpu.PerformanceThreads += threads;
        } else {
            ++cpu.EfficiencyCores;
        }
    }
    return cpu;
}

// Each limit only lowers what is there, apart from an unknown video memory budget. Gpu.Class isn't
// worked out anew, so classify the GPU after this call if the class should follow the limits.
void ApplySimulatedLimits(HardwareProfile& profile, const SimulatedLimits& limits) {
    if (limits.FeatureLevel) LimitFeatureLevel(profile, *limits.FeatureLevel);
    if (limits.NoRaytracing) {
        profile.Gpu.RaytracingTier = 0;
        profile.SimulatedNotes.push_back("no ray tracing (--no-raytracing)");
    }
    if (limits.VramBudget) {
        GpuInfo& gpu = profile.Gpu;
        // A budget of 0 counts as not known and takes the limit as it is; the minimum would leave
        // it at 0. With a limit of 4096 MB, a budget of 7000 MB becomes 4096 MB, and so does 0.
        gpu.LocalBudget = gpu.LocalBudget == 0 ? *limits.VramBudget : std::min(gpu.LocalBudget, *limits.VramBudget);
        // ClassifyByRule looks at the dedicated memory and not at the budget, so this has to
        // shrink too.
        gpu.DedicatedMemory = std::min(gpu.DedicatedMemory, *limits.VramBudget);
        profile.SimulatedNotes.push_back(
            fmt::format("VRAM budget {} MB (--vram-budget-mb)", Megabytes(*limits.VramBudget)));
    }
    if (limits.CpuCores) LimitCores(profile, *limits.CpuCores, limits.EfficiencyCores);
    // Keeps the mark of an earlier call. EfficiencyCores alone doesn't set it, as it changes
    // nothing without CpuCores.
    profile.Simulated |= limits.Any();
}

const HardwareProfile* GetHardwareProfile() {
    return s_Profile.get();
}

// Destroys the previous profile, so pointers that GetHardwareProfile gave out before are no longer
// valid.
void SetHardwareProfile(HardwareProfile profile) {
    s_Profile = std::make_unique<const HardwareProfile>(std::move(profile));
}

std::vector<std::string> DescribeHardwareProfile(const HardwareProfile& profile) {
    const GpuInfo& gpu = profile.Gpu;
    const CpuInfo& cpu = profile.Cpu;
    // Software is tested before UMA, so an adapter with both flags is called "software".
    std::vector<std::string> lines = {
        fmt::format("GPU: {} ({} {:04X}:{:04X}, driver {}), {}, class {} ({})", gpu.Name, gpu.Vendor, gpu.VendorId,
                    gpu.DeviceId, gpu.Driver,
                    gpu.Software ? "software"
                    : gpu.Uma    ? "integrated (UMA)"
                                 : "discrete",
                    GpuClassName(gpu.Class), gpu.ClassSource),
        fmt::format("  Memory: {} MB dedicated, {} MB shared; budget at start {} MB local, {} MB non-local{}",
                    Megabytes(gpu.DedicatedMemory), Megabytes(gpu.SharedMemory), Megabytes(gpu.LocalBudget),
                    Megabytes(gpu.NonLocalBudget), gpu.DrivesDisplay ? "; drives a display" : "; no display connected"),
        fmt::format(
            "  Features: feature level {}, Shader Model {}, DXR {}, mesh shaders {}, VRS {}, sampler feedback {}",
            FeatureLevelText(gpu.FeatureLevel), ShaderModelText(gpu.ShaderModel), TierOrDash(gpu.RaytracingTier),
            TierOrDash(gpu.MeshShaderTier), TierOrDash(gpu.VariableRateShadingTier),
            TierOrDash(gpu.SamplerFeedbackTier))};
    for (const AdapterInfo& adapter : profile.Adapters)
        lines.push_back(fmt::format("Adapter {}: {} ({} {:04X}:{:04X}, {}, {} MB dedicated, {} MB shared, driver {}){}",
                                    adapter.Index, adapter.Name, adapter.Vendor, adapter.VendorId, adapter.DeviceId,
                                    KindName(adapter.Kind), Megabytes(adapter.DedicatedMemory),
                                    Megabytes(adapter.SharedMemory), adapter.Driver, adapter.InUse ? " - in use" : ""));
    lines.push_back(fmt::format(
        "CPU: {}: {} performance + {} efficiency cores, {} threads ({} on performance cores), {} (cores by {})",
        cpu.Name, cpu.PerformanceCores, cpu.EfficiencyCores, cpu.LogicalProcessors, cpu.PerformanceThreads,
        SimdName(cpu.Simd), cpu.CoreDetection));
    // In units of 2^30 bytes: 17000000000 bytes are shown as 15.8 GB.
    lines.push_back(fmt::format("RAM: {:.1f} GB", static_cast<double>(profile.Ram) / (1 << 30)));
    lines.push_back(fmt::format("OS: {} {} (build {})", profile.OsName, profile.OsDisplayVersion, profile.OsVersion));
    for (const DisplayInfo& display : profile.Displays)
        lines.push_back(fmt::format("Display: {} {}x{} @ {} Hz{}", display.Name, display.Width, display.Height,
                                    display.RefreshRate, display.Primary ? " (primary)" : ""));
    // Gives, for example, "Simulated: no ray tracing (--no-raytracing), 4 CPU cores
    // (--cpu-cores)".
    if (profile.Simulated) lines.push_back(fmt::format("Simulated: {}", fmt::join(profile.SimulatedNotes, ", ")));
    return lines;
}

JsonValue HardwareProfileToJson(const HardwareProfile& profile) {
    JsonValue root = JsonValue::MakeObject();
    root.Set("simulated", profile.Simulated);
    // Set returns the stored value, which is filled in place. Each such reference is used only up
    // to the next Set on the root, so it doesn't matter whether adding a member moves the earlier
    // ones.
    JsonValue& notes = root.Set("simulatedNotes", JsonValue::MakeArray());
    for (const std::string& note : profile.SimulatedNotes) notes.Append(note);
    root.Set("gpu", GpuToJson(profile.Gpu));
    JsonValue& adapters = root.Set("adapters", JsonValue::MakeArray());
    for (const AdapterInfo& adapter : profile.Adapters) adapters.Append(AdapterToJson(adapter));
    root.Set("cpu", CpuToJson(profile.Cpu));
    root.Set("ramMB", Megabytes(profile.Ram));
    JsonValue& os = root.Set("os", JsonValue::MakeObject());
    os.Set("name", profile.OsName);
    os.Set("displayVersion", profile.OsDisplayVersion);
    os.Set("build", profile.OsVersion);
    JsonValue& displays = root.Set("displays", JsonValue::MakeArray());
    for (const DisplayInfo& display : profile.Displays) displays.Append(DisplayToJson(display));
    return root;
}

// Wrong or missing ids become 0, which IsSet reads as not given, so an identity may rest on the
// name alone.
AdapterIdentity ReadAdapterIdentity(const JsonValue& value) {
    const auto id = [&](const char* key) -> std::uint32_t {
        const JsonValue* member = value.Find(key);
        const double number = member ? member->AsNumber() : 0;
        // The range is checked before the cast, because converting a double that doesn't fit is
        // undefined. Thus -1 and 70000 give 0, as does NaN, which fails both comparisons; a
        // fraction is cut off.
        return number >= 0 && number <= 65535 ? static_cast<std::uint32_t>(number) : 0;
    };
    AdapterIdentity identity{id("vendorId"), id("deviceId"), {}};
    GetJsonString(value, "name", identity.Name);
    return identity;
}

} // namespace Engine
