/*
 * Gives each test a new Direct3D 12 device and fails it at the end if the debug layer still holds
 * messages. A test records into List and calls Run, which submits the commands, blocks until they
 * are done and opens the list again. The Make functions create resources with the few settings
 * that tests vary and report a failure through EXPECT_EQ, so the test goes on. ReadTexture calls
 * Run itself and so also submits whatever was recorded before it.
 */
#pragma once

#include "Platform/Direct3D12/Direct3D12.h"
#include "Platform/Direct3D12/SoftwareDevice.h"
#include "Platform/Direct3D12/TestPrograms.h"

#include <gtest/gtest.h>

#include <cstring>
#include <functional>

/// A device with one queue and one command list, and short ways to the things that tests need of it.
class DeviceFixture : public testing::Test {
protected:
    static constexpr D3D12_RESOURCE_STATES kCopySource = D3D12_RESOURCE_STATE_COPY_SOURCE;

    void SetUp() override { MakeDevice(); }
    // A test that provokes messages on purpose has to take them itself before it ends.
    void TearDown() override { EXPECT_EQ(TakeMessages(), ""); }

    void MakeDevice() {
        ComPtr<ID3D12Debug1> debug;
        // The debug layer must be enabled before the device is created. If it can't be had, the
        // device is made without it.
        if (SUCCEEDED(D3D12GetDebugInterface(IID_PPV_ARGS(&debug)))) debug->EnableDebugLayer();
        ASSERT_EQ(D3D12CreateDevice(nullptr, D3D_FEATURE_LEVEL_12_0, IID_PPV_ARGS(&Device)), S_OK);
        // Without the debug layer this query may fail and leave Messages null, which TakeMessages
        // allows for.
        Device.As(&Messages);
        const D3D12_COMMAND_QUEUE_DESC queue;
        ASSERT_EQ(Device->CreateCommandQueue(&queue, IID_PPV_ARGS(&Queue)), S_OK);
        ASSERT_EQ(Device->CreateFence(0, D3D12_FENCE_FLAG_NONE, IID_PPV_ARGS(&Fence)), S_OK);
        ASSERT_EQ(Device->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT, IID_PPV_ARGS(&Allocator)), S_OK);
        // A new list is already open for recording, so a test can start at once and Run can begin
        // with Close.
        ASSERT_EQ(
            Device->CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT, Allocator.Get(), nullptr, IID_PPV_ARGS(&List)),
            S_OK);
        List->SetName("Test List");
    }

    /// Runs what was recorded, waits for it, and starts the next recording.
    void Run() {
        ASSERT_EQ(List->Close(), S_OK);
        ID3D12CommandList* list = List.Get();
        Queue->ExecuteCommandLists(1, &list);
        // The value grows with each run, so the wait can't be satisfied by an earlier signal.
        Queue->Signal(Fence.Get(), ++FenceValue);
        // With a null event the call itself blocks until the fence reaches the value.
        Fence->SetEventOnCompletion(FenceValue, nullptr);
        // An allocator may be reset only when the device has finished with its commands, hence the
        // wait above.
        ASSERT_EQ(Allocator->Reset(), S_OK);
        // The list starts without a pipeline state, and root signature, heaps and targets have to
        // be set again after each Run.
        ASSERT_EQ(List->Reset(Allocator.Get(), nullptr), S_OK);
    }

    /// The debug layer's messages since the last call, one a line.
    std::string TakeMessages() {
        std::string all;
        for (UINT64 i = 0; Messages && i < Messages->GetNumStoredMessages(); ++i) {
            SIZE_T size = 0;
            // Messages vary in length: the first call asks for the size, the second fills a buffer
            // of that size.
            Messages->GetMessage(i, nullptr, &size);
            std::vector<std::byte> bytes(size);
            auto* message = reinterpret_cast<D3D12_MESSAGE*>(bytes.data());
            Messages->GetMessage(i, message, &size);
            all += std::string(message->pDescription) + "\n";
        }
        // Cleared so that the next call, or TearDown, sees only newer messages.
        if (Messages) Messages->ClearStoredMessages();
        return all;
    }

    ComPtr<ID3D12Resource> MakeBuffer(UINT64 size, D3D12_HEAP_TYPE heap,
                                      D3D12_RESOURCE_FLAGS flags = D3D12_RESOURCE_FLAG_NONE) {
        // Direct3D 12 wants a buffer described like this: the size as width, every other extent 1,
        // no format and row-major layout.
        const D3D12_RESOURCE_DESC d = {
            D3D12_RESOURCE_DIMENSION_BUFFER, 0,    size, 1, 1, 1, DXGI_FORMAT_UNKNOWN, {1, 0},
            D3D12_TEXTURE_LAYOUT_ROW_MAJOR,  flags};
        const D3D12_HEAP_PROPERTIES properties = {heap};
        // Upload and readback heaps prescribe these initial states; a buffer on the default heap
        // starts as common and is transitioned by its user.
        const auto state = heap == D3D12_HEAP_TYPE_UPLOAD     ? D3D12_RESOURCE_STATE_GENERIC_READ
                           : heap == D3D12_HEAP_TYPE_READBACK ? D3D12_RESOURCE_STATE_COPY_DEST
                                                              : D3D12_RESOURCE_STATE_COMMON;
        ComPtr<ID3D12Resource> buffer;
        EXPECT_EQ(Device->CreateCommittedResource(&properties, D3D12_HEAP_FLAG_NONE, &d, state, nullptr,
                                                  IID_PPV_ARGS(&buffer)),
                  S_OK);
        return buffer;
    }

    /// An upload buffer that holds the values.
    template <typename T>
    ComPtr<ID3D12Resource> MakeBuffer(const std::vector<T>& values) {
        // The values mustn't be empty, since a buffer of size 0 can't be created.
        auto buffer = MakeBuffer(values.size() * sizeof(T), D3D12_HEAP_TYPE_UPLOAD);
        void* data = nullptr;
        buffer->Map(0, nullptr, &data);
        std::memcpy(data, values.data(), values.size() * sizeof(T));
        return buffer;
    }

    // The flags have to allow whatever the state and later views need, such as use as a render
    // target. With 0 levels Direct3D 12 makes the full mip chain.
    ComPtr<ID3D12Resource> MakeTexture(UINT width, UINT height, DXGI_FORMAT format, D3D12_RESOURCE_FLAGS flags,
                                       D3D12_RESOURCE_STATES state, UINT16 levels = 1, UINT16 slices = 1) {
        const D3D12_RESOURCE_DESC d = {
            D3D12_RESOURCE_DIMENSION_TEXTURE2D, 0,    width, height, slices, levels, format, {1, 0},
            D3D12_TEXTURE_LAYOUT_UNKNOWN,       flags};
        const D3D12_HEAP_PROPERTIES properties = {D3D12_HEAP_TYPE_DEFAULT};
        ComPtr<ID3D12Resource> texture;
        EXPECT_EQ(Device->CreateCommittedResource(&properties, D3D12_HEAP_FLAG_NONE, &d, state, nullptr,
                                                  IID_PPV_ARGS(&texture)),
                  S_OK);
        return texture;
    }

    // Only heaps for shader resources or samplers may be visible to shaders.
    ComPtr<ID3D12DescriptorHeap> MakeHeap(D3D12_DESCRIPTOR_HEAP_TYPE type, UINT count, bool visible = false) {
        const D3D12_DESCRIPTOR_HEAP_DESC d = {
            type, count, visible ? D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE : D3D12_DESCRIPTOR_HEAP_FLAG_NONE};
        ComPtr<ID3D12DescriptorHeap> heap;
        EXPECT_EQ(Device->CreateDescriptorHeap(&d, IID_PPV_ARGS(&heap)), S_OK);
        return heap;
    }
    // The step between descriptors depends on the device and the heap's type, so it is asked for
    // each time. With a step of 32, index 3 lies 96 bytes after the start. The index isn't checked
    // against the heap's size.
    D3D12_CPU_DESCRIPTOR_HANDLE GetHandle(const ComPtr<ID3D12DescriptorHeap>& heap, UINT index = 0) {
        return {heap->GetCPUDescriptorHandleForHeapStart().ptr +
                SIZE_T(index) * Device->GetDescriptorHandleIncrementSize(heap->GetDesc().Type)};
    }

    // Descriptor ranges that a parameter points to must stay alive until this returns, as only the
    // parameters themselves are copied.
    ComPtr<ID3D12RootSignature> MakeSignature(std::vector<D3D12_ROOT_PARAMETER> parameters,
                                              std::vector<D3D12_STATIC_SAMPLER_DESC> samplers = {}) {
        const D3D12_ROOT_SIGNATURE_DESC d = {UINT(parameters.size()), parameters.data(), UINT(samplers.size()),
                                             samplers.data(),
                                             D3D12_ROOT_SIGNATURE_FLAG_ALLOW_INPUT_ASSEMBLER_INPUT_LAYOUT};
        ComPtr<ID3DBlob> blob, error;
        EXPECT_EQ(D3D12SerializeRootSignature(&d, D3D_ROOT_SIGNATURE_VERSION_1, &blob, &error), S_OK);
        ComPtr<ID3D12RootSignature> signature;
        EXPECT_EQ(
            Device->CreateRootSignature(0, blob->GetBufferPointer(), blob->GetBufferSize(), IID_PPV_ARGS(&signature)),
            S_OK);
        return signature;
    }

    // All subresources change together, so they must all be in the state given as before.
    void Transition(ID3D12Resource* resource, D3D12_RESOURCE_STATES before, D3D12_RESOURCE_STATES after) {
        D3D12_RESOURCE_BARRIER barrier = {};
        barrier.Transition = {resource, D3D12_RESOURCE_BARRIER_ALL_SUBRESOURCES, before, after};
        List->ResourceBarrier(1, &barrier);
    }

    /// The texels of a subresource, rows packed. The texture is taken from the state to copying and stays there.
    std::vector<BYTE> ReadTexture(ID3D12Resource* texture, D3D12_RESOURCE_STATES state, UINT subresource = 0) {
        // A transition between equal states isn't valid, so it is left out.
        if (state != kCopySource) Transition(texture, state, kCopySource);
        const D3D12_RESOURCE_DESC d = texture->GetDesc();
        D3D12_PLACED_SUBRESOURCE_FOOTPRINT footprint;
        UINT rows = 0;
        UINT64 rowBytes = 0, total = 0;
        // Rows in the buffer are padded to a multiple of 256 bytes. For 10 texels of 4 bytes,
        // rowBytes is 40 but RowPitch is 256.
        Device->GetCopyableFootprints(&d, subresource, 1, 0, &footprint, &rows, &rowBytes, &total);
        const auto readback = MakeBuffer(total, D3D12_HEAP_TYPE_READBACK);
        // The type of the source is left at zero, which means a subresource index.
        D3D12_TEXTURE_COPY_LOCATION to = {readback.Get(), D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT}, from = {texture};
        to.PlacedFootprint = footprint;
        from.SubresourceIndex = subresource;
        List->CopyTextureRegion(&to, 0, 0, 0, &from, nullptr);
        // Waits for the copy, so the data is there when the buffer is mapped.
        Run();
        void* data = nullptr;
        readback->Map(0, nullptr, &data);
        std::vector<BYTE> bytes;
        // Copies rowBytes from each row and skips the padding. For block-compressed formats a row
        // is a row of blocks.
        for (UINT y = 0; y < rows; ++y) {
            const auto* row = static_cast<const BYTE*>(data) + SIZE_T(y) * footprint.Footprint.RowPitch;
            bytes.insert(bytes.end(), row, row + rowBytes);
        }
        return bytes;
    }

    /// Puts the settings back once the device is gone.
    struct SettingsReset {
        // Members are destroyed in reverse order, so Reset must stay declared before the device
        // and everything made from it.
        ~SettingsReset() {
            SoftwareDevice::GetSettings() = {};
            SoftwareDevice::ResetDebugSettings();
        }
    } Reset;
    ComPtr<ID3D12Device5> Device;
    ComPtr<ID3D12InfoQueue> Messages;
    ComPtr<ID3D12CommandQueue> Queue;
    ComPtr<ID3D12Fence> Fence;
    ComPtr<ID3D12CommandAllocator> Allocator;
    ComPtr<ID3D12GraphicsCommandList4> List;
    // The last value signalled; Run raises it before each signal.
    UINT64 FenceValue = 0;
};
