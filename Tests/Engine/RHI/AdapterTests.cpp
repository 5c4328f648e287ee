/*
 * Checks how a requested graphics adapter is parsed and matched against a list, and how simulated
 * limits lower what a GPU reports. Text goes through ParseAdapterRequest into ChooseAdapter, which
 * gives an index, the reason for it and warnings about a request it couldn't meet. The adapters
 * are made up by SomeAdapters, so the results don't depend on the machine.
 */
#include "RHI/Adapters.h"
#include "RHI/GpuInfo.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace Engine::RHI {
namespace {

using Kind = AdapterRequest::Kind;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Five adapters with a trap each: 1 and 2 share ids and memory, and the two with the most memory
// are unfit as a default, 3 for lacking the feature level and 4 for being software. Only the order
// of the memory sizes matters.
std::vector<AdapterInfo> SomeAdapters() {
    const auto make = [](std::uint32_t index, const char* name, std::uint32_t device, std::uint64_t memory) {
        AdapterInfo info;
        info.Index = index;
        info.Name = name;
        info.VendorId = 0x10DE;
        info.DeviceId = device;
        info.DedicatedVideoMemory = memory;
        info.FeatureLevel12 = true;
        return info;
    };
    std::vector<AdapterInfo> adapters{make(0, "Small 500", 1, 2), make(1, "Large", 2, 8), make(2, "Large Too", 2, 8),
                                      make(3, "Old", 3, 16), make(4, "Emulated", 4, 32)};
    adapters[3].FeatureLevel12 = false;
    adapters[4].Software = true;
    return adapters;
}

TEST(Adapters, ParsesRequests) {
    struct Case {
        const char* Text;
        Kind Type;
        std::uint32_t Index;
    };
    // Blanks around the text and leading zeros don't count, so " 01 " is index 1. A number as long
    // as 1234567 is taken for a name, and Index stays 0 for whatever isn't an index.
    for (const Case& c : {Case{"", Kind::Default, 0}, Case{"  \t", Kind::Default, 0}, Case{" 01 ", Kind::Index, 1},
                          Case{"1234567", Kind::Name, 0}, Case{"WARP", Kind::Warp, 0}, Case{"Large", Kind::Name, 0}}) {
        const AdapterRequest request = ParseAdapterRequest(c.Text);
        EXPECT_EQ(request.Type, c.Type) << c.Text;
        EXPECT_EQ(request.Index, c.Index) << c.Text;
    }
}

TEST(Adapters, ChoosesWhatWasAskedForElseTheMostMemory) {
    const std::vector<AdapterInfo> adapters = SomeAdapters();
    struct Case {
        const char* Text;
        std::uint32_t Chosen;
        const char* Reason;
        const char* Warning;
    };
    constexpr const char* kDefault = "default: the most dedicated VRAM";
    // "500" shows the order of the search: there is no adapter with that index, so the digits are
    // looked for in the names and found in "Small 500". Names match in part and in any case, as
    // "too" does. Software may be chosen when asked for by index, but an adapter without the
    // feature level may not.
    for (const Case& c : {
             // Adapters 1 and 2 tie at 8, the most among the fit ones, and the first wins.
             Case{"", 1, kDefault, nullptr},
             Case{"0", 0, "command line --adapter=0", nullptr},
             Case{"4", 4, "command line --adapter=4", nullptr},
             Case{"500", 0, "command line --adapter=500", nullptr},
             Case{"99", 1, kDefault, "There is no adapter 99 (5 listed) and no name contains it"},
             Case{"too", 2, "command line --adapter=too", nullptr},
             Case{"3", 1, kDefault, "adapter 3 (Old), asked for by command line --adapter=3, can't do D3D12"},
             Case{"nobody", 1, kDefault, "No adapter's name or vendor contains \"nobody\""},
         }) {
        const AdapterChoice choice = ChooseAdapter(adapters, ParseAdapterRequest(c.Text));
        EXPECT_TRUE(choice.Found) << c.Text;
        EXPECT_EQ(choice.Index, c.Chosen) << c.Text;
        EXPECT_EQ(choice.Reason, c.Reason);
        // ElementsAre with a single matcher also demands that there is no second warning.
        if (c.Warning)
            EXPECT_THAT(choice.Warnings, ElementsAre(HasSubstr(c.Warning)));
        else
            EXPECT_THAT(choice.Warnings, IsEmpty());
    }
}

TEST(Adapters, PrefersTheSavedGpuByItsName) {
    AdapterRequest request;
    request.SavedVendorId = 0x10DE;
    // These ids fit adapters 1 and 2 alike, so only the name can lead to 2.
    request.SavedDeviceId = 2;
    request.SavedName = "Large Too";
    EXPECT_EQ(ChooseAdapter(SomeAdapters(), request).Index, 2u);
    // With no name to decide, the expected 1 is the first with these ids, and also the default.
    request.SavedName = "Renamed";
    EXPECT_EQ(ChooseAdapter(SomeAdapters(), request).Index, 1u);
    // No adapter has device 77, which the warning writes as four hex digits, 004D. The choice then
    // falls back to the default.
    request.SavedDeviceId = 77;
    const AdapterChoice choice = ChooseAdapter(SomeAdapters(), request);
    EXPECT_EQ(choice.Index, 1u);
    EXPECT_THAT(choice.Warnings, ElementsAre(HasSubstr("(Renamed, 10DE:004D) isn't there any more")));
}

TEST(Adapters, NeverTakesSoftwareByItself) {
    std::vector<AdapterInfo> adapters = SomeAdapters();
    // Leaves only "Old" and "Emulated", neither of which may be taken without being asked for.
    adapters.erase(adapters.begin(), adapters.begin() + 3);
    EXPECT_FALSE(ChooseAdapter(adapters, {}).Found);
}

TEST(GpuInfo, SimulatesLesserHardware) {
    GpuInfo real;
    real.FeatureLevel = D3D_FEATURE_LEVEL_12_2;
    real.ShaderModel = D3D_SHADER_MODEL_6_6;
    real.RaytracingTier = 11;
    real.MeshShaderTier = 10;

    GpuInfo lowered = real;
    // Ray tracing isn't switched off here, yet its tier must fall to 0 along with mesh shaders and
    // the shader model, since a GPU held to 12_0 shouldn't report them. The budget is 2048 shifted
    // by 20 bits, which is 2048 MB in bytes.
    EXPECT_TRUE(ApplySimulatedLimits({false, D3D_FEATURE_LEVEL_12_0, 2048ull << 20}, lowered));
    EXPECT_EQ(lowered.FeatureLevel, D3D_FEATURE_LEVEL_12_0);
    EXPECT_EQ(lowered.ShaderModel, D3D_SHADER_MODEL_6_0);
    EXPECT_EQ(lowered.RaytracingTier + lowered.MeshShaderTier, 0u);
    EXPECT_EQ(lowered.Simulated, "feature level 12_0, VRAM budget 2048 MB");

    // More than the GPU has changes nothing, and what it lacks can't be taken away.
    GpuInfo old = real;
    old.FeatureLevel = D3D_FEATURE_LEVEL_12_1;
    old.RaytracingTier = 0;
    EXPECT_FALSE(ApplySimulatedLimits({true, D3D_FEATURE_LEVEL_12_2, 0}, old));
    EXPECT_EQ(old.FeatureLevel, D3D_FEATURE_LEVEL_12_1);
    // The text lists what was asked for even though nothing was lowered, and leaves out the
    // budget, as 0 sets none.
    EXPECT_EQ(old.Simulated, "no ray tracing, feature level 12_2");
}

} // namespace
} // namespace Engine::RHI
