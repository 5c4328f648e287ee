/*
 * Checks how a machine is described and put into a class. The GPU's class comes from a table of
 * known adapters or, where no row fits, from a rule on memory and features; the CPU's cores are
 * split into fast and slow ones. Other tests lower a profile to simulated limits, read a chosen
 * adapter from JSON and look at the machine the tests run on. Apart from that last one and the
 * check of the shipped table, the tests work on made-up values, so they don't depend on the
 * hardware.
 */
#include "Core/HardwareProfile.h"
#include "Core/Json.h"
#include "Core/SystemInfo.h"

#include <fmt/ranges.h>
#include <gmock/gmock.h>

namespace Engine {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// A profile with this GPU and defaults for the rest.
HardwareProfile WithGpu(GpuInfo gpu) {
    HardwareProfile profile;
    profile.Gpu = std::move(gpu);
    return profile;
}

constexpr std::uint64_t kGigabyte = 1ull << 30;

TEST(GpuClasses, TheTableNamesAdaptersAndSkipsBadRows) {
    // A vendor may be a hex text, with or without 0x, or a number: 4318 is 0x10DE. The case of a
    // class doesn't matter. An empty name or a device that can't be read is left out, and the row
    // stays as long as something else remains.
    const auto root = JsonValue::Parse(R"({"gpus": [
        {"vendor": "0x10de", "class": "discretehigh", "names": ["RTX 4070 Ti", ""]},
        {"vendor": 4318, "class": "DiscreteMid", "devices": ["0x2786", "nonsense"]},
        {"class": "DiscreteMid", "names": ["x"]},
        {"vendor": "10DE", "class": "Fast", "names": ["x"]},
        {"vendor": "10DE", "class": "Software", "names": [""]},
        "row"]})");
    std::string problems;
    const std::vector<GpuClassRow> rows = ParseGpuClassRows(*root, &problems);
    // Rows count from 1, bad ones included. Row 5 has only an empty name, which would be part of
    // any adapter's name.
    EXPECT_EQ(problems, "row 3: no vendor id; row 4: unknown class; row 5: no devices or names; row 6: no vendor id");
    ASSERT_EQ(rows.size(), 2u);
    EXPECT_EQ(rows[1].Label, "10DE:2786");

    std::string reason;
    GpuInfo gpu{.Name = "Some RTX 4070 TI SUPER", .VendorId = 0x10DE, .DedicatedMemory = 16 * kGigabyte};
    // The name in the table has to be a part of the adapter's name, whatever the case.
    EXPECT_EQ(ClassifyGpu(WithGpu(gpu), rows, true, &reason), GpuClass::DiscreteHigh);
    EXPECT_EQ(reason, "table: rtx 4070 ti");
    // With false the table is passed over, since a known name says nothing about a machine with
    // simulated limits. The rule then sees 16 GB but no ray tracing, and gives the middle class.
    EXPECT_EQ(ClassifyGpu(WithGpu(gpu), rows, false, &reason), GpuClass::DiscreteMid);
    EXPECT_EQ(reason, "rule (simulated limits)");
    // The name still fits, but a row counts only for its own vendor.
    gpu.VendorId = 0x1002;
    EXPECT_EQ(ClassifyGpu(WithGpu(gpu), rows, true, &reason), GpuClass::DiscreteMid);
    EXPECT_EQ(reason, "rule");
    // A software adapter is settled before the table and the rule.
    gpu.Software = true;
    EXPECT_EQ(ClassifyGpu(WithGpu(gpu), rows, true, &reason), GpuClass::Software);
}

TEST(GpuClasses, TheRuleGoesByMemoryAndFeatures) {
    const struct {
        bool Uma;
        double Gigabytes;
        std::uint32_t Tier, Level;
        GpuClass Class;
    } kCases[] = {
        {false, 12, 10, 0xC200, GpuClass::DiscreteMid},        {false, 12, 11, 0xC200, GpuClass::DiscreteHigh},
        {false, 24, 11, 0xC200, GpuClass::DiscreteEnthusiast}, {false, 4, 11, 0xC200, GpuClass::DiscreteEntry},
        {true, 0.5, 11, 0xC200, GpuClass::IntegratedHigh},     {true, 0.5, 11, 0xC100, GpuClass::IntegratedLow}};
    // The first two cases differ only in the ray tracing tier, which lifts 12 GB from the middle
    // class to the high one. With shared memory the size is 0.5 GB in both cases and the feature
    // level decides.
    for (const auto& c : kCases) {
        const GpuInfo gpu{.DedicatedMemory = static_cast<std::uint64_t>(c.Gigabytes * kGigabyte),
                          .Uma = c.Uma,
                          .FeatureLevel = c.Level,
                          .RaytracingTier = c.Tier};
        EXPECT_EQ(ClassifyGpu(WithGpu(gpu), {}, true), c.Class) << GpuClassName(c.Class);
    }
}

TEST(GpuClasses, TheShippedTableHasNoBadRow) {
    const std::vector<GpuClassRow> rows = LoadGpuClassTable();
    ASSERT_FALSE(rows.empty());
    // A name that a row further up holds a part of is never reached.
    for (std::size_t later = 0; later < rows.size(); ++later)
        for (std::size_t earlier = 0; earlier < later; ++earlier)
            for (const std::string& name : rows[later].Names)
                for (const std::string& part : rows[earlier].Names)
                    EXPECT_FALSE(rows[earlier].Vendor == rows[later].Vendor && name.find(part) != std::string::npos)
                        << name << " is hidden by " << part;
    for (const GpuClassRow& row : rows)
        for (const std::string& name : row.Names)
            EXPECT_EQ(name.find_first_of("\n\t"), std::string::npos) << name << " is broken over two lines";

    // Its whole name also holds that of a card.
    const GpuInfo gpu{.Name = "AMD Radeon(TM) RX Vega 11 Graphics", .VendorId = 0x1002};
    EXPECT_EQ(ClassifyGpu(WithGpu(gpu), rows, true, nullptr), GpuClass::IntegratedLow);
}

TEST(HardwareProfile, TellsFastCoresFromSlowOnes) {
    using Cores = std::vector<Platform::ProcessorCore>;
    // A core is its efficiency class and its number of threads, and the higher class is the faster
    // one. This makes 8 * 2 + 16 * 1 = 32 threads, 16 of them on fast cores.
    Cores hybrid(8, {1, 2});
    hybrid.insert(hybrid.end(), 16, {0, 1});
    const struct {
        Cores List;
        std::uint32_t Performance, Efficiency, Threads, PerformanceThreads;
        const char* Detection;
    } kCases[] = {{hybrid, 8, 16, 32, 16, "efficiency class"},
                  {Cores(4, {0, 2}), 4, 0, 8, 8, "uniform"},
                  {{{0, 2}, {0, 2}, {0, 1}, {0, 0}}, 2, 2, 6, 4, "SMT"},
                  {{}, 12, 0, 12, 12, "fallback"}};
    for (const auto& c : kCases) {
        // Where the classes are equal, cores with two threads count as fast beside those with
        // fewer. The SMT case gives 2 + 2 + 1 + 1 = 6 threads, as a core that reports none counts
        // for one. Without a list, the 12 passed here stands for both cores and threads.
        const CpuInfo cpu = SplitCores(c.List, 12);
        EXPECT_THAT(
            (std::vector{cpu.PerformanceCores, cpu.EfficiencyCores, cpu.LogicalProcessors, cpu.PerformanceThreads}),
            ElementsAre(c.Performance, c.Efficiency, c.Threads, c.PerformanceThreads))
            << c.Detection;
        EXPECT_EQ(cpu.CoreDetection, c.Detection);
    }
}

TEST(HardwareProfile, PretendsAWeakerMachine) {
    HardwareProfile profile = WithGpu({.DedicatedMemory = 8 * kGigabyte,
                                       .FeatureLevel = 0xC200,
                                       .ShaderModel = 0x66,
                                       .RaytracingTier = 11,
                                       .MeshShaderTier = 10,
                                       .SamplerFeedbackTier = 9});
    profile.Cpu = {.PerformanceCores = 8, .EfficiencyCores = 16, .PerformanceThreads = 16, .LogicalProcessors = 32};
    // Lowering the feature level takes other features down with it: Shader Model 6.6 becomes 6.5,
    // DXR 1.1 becomes 1.0, and mesh shaders and sampler feedback go. The four cores are taken from
    // the slow ones, so no fast core is left.
    ApplySimulatedLimits(profile,
                         {.FeatureLevel = 0xC100, .VramBudget = 4 * kGigabyte, .CpuCores = 4, .EfficiencyCores = true});
    EXPECT_THAT(fmt::format("{}", fmt::join(DescribeHardwareProfile(profile), "\n")),
                AllOf(HasSubstr("feature level 12_1, Shader Model 6.5, DXR 1.0, mesh shaders -, VRS -"),
                      HasSubstr("4096 MB dedicated"), HasSubstr("0 performance + 4 efficiency cores, 4 threads (0 on"),
                      HasSubstr("\nSimulated: feature level 12_1 (--feature-level), VRAM budget 4096 MB "
                                "(--vram-budget-mb), 4 efficiency CPU cores (--cpu-cores)")));
    // By the rule, as the limits are simulated: the 8 GB now count as 4.
    EXPECT_EQ(ClassifyGpu(profile, {}, false), GpuClass::DiscreteEntry);
    EXPECT_EQ(HardwareProfileToJson(profile).Find("gpu")->Find("samplerFeedbackTier")->AsString(), "0.0");
}

TEST(HardwareProfile, ReadsTheChosenAdapter) {
    const AdapterIdentity id =
        ReadAdapterIdentity(*JsonValue::Parse(R"({"vendorId": 4318, "deviceId": 1e9, "name": "X"})"));
    EXPECT_EQ(id.VendorId, 4318u);
    // The device id of 1e9 is out of range and reads as 0, while the other fields keep their
    // values. Something that isn't an object gives an identity that isn't set.
    EXPECT_EQ(id.DeviceId, 0u);
    EXPECT_EQ(id.Name, "X");
    EXPECT_EQ(ReadAdapterIdentity("text").VendorId, 0u);
    EXPECT_FALSE(AdapterIdentity().IsSet());
    // One field is enough to count as set.
    EXPECT_TRUE(AdapterIdentity{.DeviceId = 13}.IsSet());
}

TEST(SystemInfo, DescribesThisMachine) {
    // Reads the real machine, so the checks hold only relations and not values. At least one
    // monitor has to be listed.
    const SystemInfo info;
    EXPECT_GT(info.LogicalProcessors, 0u);
    EXPECT_GE(info.MemoryTotal, info.MemoryAvailable);
    EXPECT_GT(info.MemoryAvailable, 0u);
    EXPECT_FALSE(info.Monitors.empty());
    // Bytes shifted by 20 bits are whole megabytes, rounded down.
    EXPECT_EQ(SystemInfoToJson(info).Find("memoryTotalMB")->AsNumber(), static_cast<double>(info.MemoryTotal >> 20));

    // The build number decides, not the name: 22631 belongs to Windows 11 even where the system
    // calls itself 10. An empty name becomes plain "Windows".
    EXPECT_EQ(CorrectedOsName("Windows 10 Pro", 22631), "Windows 11 Pro");
    EXPECT_EQ(CorrectedOsName("Windows 10 Pro", 19045), "Windows 10 Pro");
    EXPECT_EQ(CorrectedOsName("", 0), "Windows");

    MonitorInfo monitor{.Device = "DP-1", .Name = "Panel", .Width = 2560, .Height = 1440, .RefreshRate = 144};
    // The scale is a factor and is shown in percent, 1.5 as 150%.
    monitor.Scale = 1.5f;
    EXPECT_EQ(FormatMonitor(monitor), "DP-1 Panel 2560x1440 @ 144 Hz, 150%");
}

} // namespace
} // namespace Engine
