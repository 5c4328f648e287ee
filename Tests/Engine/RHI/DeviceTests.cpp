/*
 * Runs the Direct3D 12 wrappers on a software device whose adapters and failures the tests
 * control. It covers error messages, losing a device, choosing and describing adapters, handing
 * out descriptors, and when a top level acceleration structure is refitted instead of rebuilt. The
 * adapter settings are shared by the whole process, so tests that change them keep a copy and put
 * it back at the end. Failure turns an exception into text, which lets a test compare the message
 * directly.
 */
#include "Platform/Direct3D12/SoftwareDevice.h"
#include "RHI/AccelerationStructure.h"
#include "RHI/CommandQueue.h"
#include "RHI/Device.h"
#include "RHI/HardwareDescription.h"
#include "RHI/Resources.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace Engine::RHI {
namespace {

using testing::HasSubstr;

/// What an exception says, or nothing when there was none.
template <typename Call>
std::string Failure(const Call& call) {
    // Only exceptions derived from std::exception become text; others pass through and fail the
    // test.
    try {
        call();
    } catch (const std::exception& error) {
        return error.what();
    }
    return {};
}

TEST(Direct3D, ChecksCalls) {
    // S_FALSE is a success code although it isn't S_OK, so the check must not throw.
    EXPECT_EQ(Failure([] { D3D_CHECK(S_FALSE); }), "");
    // The regex has to match the whole message: name and value of the code, then the checked
    // expression as written, then file and line.
    EXPECT_THAT(Failure([] { D3D_CHECK(E_OUTOFMEMORY); }),
                testing::MatchesRegex("D3D12 call failed: E_OUTOFMEMORY \\(0x8007000E\\)\n  E_OUTOFMEMORY\n  at "
                                      ".*DeviceTests.cpp:[0-9]+"));
    // A code that isn't known by name is given as its value.
    EXPECT_EQ(HResultName(static_cast<HRESULT>(0x887A0003)), "0x887A0003");
    EXPECT_EQ(AlignUp(257, 256), 512u);
    // An alignment needn't be a power of two: masking bits would give (5 + 2) & ~2 = 5 here
    // instead of 6. An alignment of 0 leaves the value alone instead of dividing by it.
    EXPECT_EQ(AlignUp(5, 3), 6u);
    EXPECT_EQ(AlignUp(7, 0), 7u);
}

TEST(Device, ReportsALostDeviceOnceAndEndsCleanly) {
    const DeviceOptions options{.GpuDiagnostics = true};
    Device device(options);
    CommandQueue queue(device.Get(), D3D12_COMMAND_LIST_TYPE_DIRECT);
    EXPECT_EQ(queue.Signal(), 1u);
    EXPECT_GE(queue.WaitForFence(1), 1u);
    SoftwareDevice::RemoveDevices(DXGI_ERROR_DEVICE_HUNG);
    // The fence then reports the largest value, which must not pass for finished work.
    EXPECT_THAT(Failure([&] { queue.WaitForFence(1); }), HasSubstr("DXGI_ERROR_DEVICE_REMOVED"));
    // Flush waits too, so it must also fail rather than return as if the work were done.
    EXPECT_NE(Failure([&] { queue.Flush(); }), "");
}

TEST(Device, RefusesAMachineWithoutAdapters) {
    const std::vector<SoftwareDevice::Adapter> adapters = SoftwareDevice::GetSettings().Adapters;
    // Turns the adapter into a software one, which a default request must refuse and a request for
    // "warp" accepts.
    SoftwareDevice::GetSettings().Adapters[0].Software = true;
    EXPECT_EQ(Failure([] { Device device({}); }), "No D3D12 (feature level 12_0) capable GPU found.");
    DeviceOptions warp;
    warp.Adapter = ParseAdapterRequest("warp");
    EXPECT_TRUE(Device(warp).GetInfo().Software);
    SoftwareDevice::GetSettings().Adapters = adapters;
}

// Also where the platform's own software adapter doesn't say what it is.
TEST(Device, DescribesSoftwareAdaptersForTheHardwareProfile) {
    const std::vector<SoftwareDevice::Adapter> adapters = SoftwareDevice::GetSettings().Adapters;
    // Only the two ids are set, so they must be enough to recognise it as software.
    SoftwareDevice::Adapter basic;
    basic.VendorId = 0x1414;
    basic.DeviceId = 0x8C;
    SoftwareDevice::GetSettings().Adapters.push_back(basic);
    {
        DeviceOptions warp;
        warp.Adapter = ParseAdapterRequest("warp");
        // Lives in a scope of its own, so it is gone before the ordinary device is made below.
        const Device device(warp);
        const Engine::GpuInfo gpu = DescribeHardware(device);
        EXPECT_TRUE(gpu.Software);
        EXPECT_FALSE(gpu.DrivesDisplay);
        EXPECT_GT(gpu.SharedMemory, 0u);
        EXPECT_GT(gpu.LocalBudget, 0u);
        const std::vector<Engine::AdapterInfo> list = ListHardwareAdapters(device);
        ASSERT_EQ(list.size(), 2u);
        EXPECT_EQ(list[0].Kind, AdapterKind::Gpu);
        EXPECT_EQ(list[1].Kind, AdapterKind::Software);
        // The device runs on warp, so the GPU must not be marked as in use, and the software entry
        // isn't either.
        for (const Engine::AdapterInfo& adapter : list) EXPECT_FALSE(adapter.InUse);
    }
    EXPECT_TRUE(ListHardwareAdapters(Device({}))[0].InUse);
    SoftwareDevice::GetSettings().Adapters = adapters;
}

TEST(DescriptorHeap, HandsOutPlacesInOrder) {
    const Device device({});
    DescriptorHeap heap;
    heap.Create(device.Get(), D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 3, false);
    const Descriptor first = heap.Allocate(), second = heap.Allocate(), third = heap.Allocate();
    EXPECT_EQ(first.Cpu, heap.Cpu(0));
    EXPECT_EQ(third.Cpu, heap.Cpu(2));
    // The heap was created with false as its last argument, and its descriptors have no GPU
    // handle.
    EXPECT_EQ(third.Gpu.ptr, 0u);
    EXPECT_EQ(Failure([&] { heap.Allocate(); }), "Descriptor heap is full.");
    // A freed place is handed out again before the heap counts as full, here the middle one of
    // three.
    heap.Free(second.Cpu);
    EXPECT_EQ(heap.Allocate().Cpu, heap.Cpu(1));
}

TEST(TopLevelAccelerationStructure, RefitsWhileMostMeshesStay) {
    const Device device({});
    CommandQueue queue(device.Get(), D3D12_COMMAND_LIST_TYPE_DIRECT);
    ComPtr<ID3D12CommandAllocator> allocator;
    ComPtr<ID3D12GraphicsCommandList4> list;
    D3D_CHECK(device.Get()->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT, IID_PPV_ARGS(&allocator)));
    D3D_CHECK(device.Get()->CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT, allocator.Get(), nullptr,
                                              IID_PPV_ARGS(&list)));

    TopLevelAccelerationStructure tlas;
    RetireList retire;
    std::vector<D3D12_RAYTRACING_INSTANCE_DESC> instances(8);
    // Gives the first instances another acceleration structure address, 256 bytes on to keep the
    // alignment, and returns whether Build refitted. All calls share the same tlas, so their order
    // matters.
    const auto build = [&](std::size_t changed) {
        for (std::size_t i = 0; i < changed; ++i) instances[i].AccelerationStructure += 256;
        return tlas.Build(device.Get(), list.Get(), instances, true, 0, retire);
    };
    EXPECT_FALSE(build(0));
    EXPECT_EQ(tlas.GetCapacity(), 256u);
    // Two of eight changed still allows a refit, while three of eight forces a full build.
    EXPECT_TRUE(build(2));
    EXPECT_FALSE(build(3));
    // The full build just before starts the count afresh. Sixty refits in a row are allowed, and
    // the next build is a full one even though nothing changed.
    for (int i = 0; i < 60; ++i) EXPECT_TRUE(build(0));
    EXPECT_FALSE(build(0));

    EXPECT_TRUE(retire.empty());
    // 300 instances exceed the capacity of 256, which grows to 512. Until here the buffers were
    // reused, so nothing had been retired.
    instances.resize(300);
    EXPECT_FALSE(build(0));
    EXPECT_EQ(tlas.GetCapacity(), 512u);
    EXPECT_EQ(retire.size(), 3u); // the GPU may still read the old buffers
}

} // namespace
} // namespace Engine::RHI
