/*
 * Checks how resources are created, filled, shared, tracked and released. Contents travel from an
 * upload buffer through a recorded copy into a texture or buffer and come back through a readback,
 * and barriers between the steps must name the states that are really current. Tests of refusals
 * and wrong use look for a piece of text in the collected messages. The last two tests drive the
 * queue with fences of their own, so that an object can be released while work that uses it is
 * still waiting.
 */
#include "DeviceFixture.h"
#include "TestShaders.h"

#include <algorithm>
#include <numeric>

namespace {

class Resources : public DeviceFixture {
protected:
    /// Puts tightly packed rows into a subresource.
    void Upload(ID3D12Resource* texture, UINT subresource, const std::vector<BYTE>& rows) {
        // The texture must be a copy destination when the list runs; the callers create it in that
        // state and change it afterwards.
        const D3D12_RESOURCE_DESC d = texture->GetDesc();
        D3D12_TEXTURE_COPY_LOCATION to = {texture}, from = {nullptr, D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT};
        UINT rowCount = 0;
        UINT64 rowBytes = 0, total = 0;
        // Gives the layout a copy needs, with rows padded to multiples of 256 bytes: 37 RGBA
        // texels take 148 bytes but a pitch of 256. For block formats a row is a row of blocks.
        Device->GetCopyableFootprints(&d, subresource, 1, 0, &from.PlacedFootprint, &rowCount, &rowBytes, &total);
        std::vector<BYTE> padded(total);
        for (UINT y = 0; y < rowCount; ++y)
            std::copy_n(&rows[y * rowBytes], rowBytes, &padded[SIZE_T(y) * from.PlacedFootprint.Footprint.RowPitch]);
        // The copy is only recorded here, so its source has to outlive this function.
        Kept.push_back(MakeBuffer(padded));
        from.pResource = Kept.back().Get();
        to.SubresourceIndex = subresource;
        List->CopyTextureRegion(&to, 0, 0, 0, &from, nullptr);
    }
    std::vector<ComPtr<ID3D12Resource>> Kept;
};

TEST_F(Resources, CopiesEveryLevelAndSlice) {
    const auto texture = MakeTexture(37, 21, DXGI_FORMAT_R8G8B8A8_UNORM, {}, D3D12_RESOURCE_STATE_COPY_DEST, 0, 3);
    const D3D12_RESOURCE_DESC d = texture->GetDesc();
    // The sizes are 37, 18, 9, 4, 2 and 1, which with three slices makes the 18 subresources
    // below.
    ASSERT_EQ(d.MipLevels, 6);
    std::vector<std::vector<BYTE>> contents;
    for (UINT i = 0; i < 18; ++i) {
        // Subresources count through the levels of a slice before the next slice, so i % 6 is the
        // level. For i = 8 that is level 2 with 9 by 5 texels. The maximum keeps the height at 1
        // when the width still shrinks.
        const UINT width = std::max(1u, 37u >> i % 6), height = std::max(1u, 21u >> i % 6);
        contents.emplace_back(width * height * 4);
        // Starts from a different byte in each subresource, also after wrapping at 256, so
        // mixed-up levels or slices don't compare equal.
        std::iota(contents.back().begin(), contents.back().end(), BYTE(i * 31));
        Upload(texture.Get(), i, contents.back());
    }
    // Reading starts after all uploads are recorded, so a copy that spilled into another
    // subresource would be noticed.
    Transition(texture.Get(), D3D12_RESOURCE_STATE_COPY_DEST, kCopySource);
    for (UINT i = 0; i < 18; ++i) EXPECT_EQ(ReadTexture(texture.Get(), kCopySource, i), contents[i]) << i;
}

TEST_F(Resources, DecodesBlocksOnTheirWayIn) {
    // One block each: a BC1 block of red and blue in stripes, a BC4 ramp, a BC7 block of one colour.
    struct Case {
        DXGI_FORMAT Format;
        std::vector<BYTE> Block;
        std::array<BYTE, 4> First, Last;
    };
    const Case cases[] = {
        {DXGI_FORMAT_BC1_UNORM, {0x00, 0xF8, 0x1F, 0x00, 0x44, 0x44, 0x44, 0x44}, {255, 0, 0, 255}, {0, 0, 255, 255}},
        {DXGI_FORMAT_BC4_UNORM, {200, 100, 0, 0, 0, 0, 0, 0x20}, {200, 0, 0, 255}, {100, 0, 0, 255}},
        // Mode 6 with ends 2 * 10 + 1 and 2 * 100 + 1 in every channel; the last index is 15.
        {DXGI_FORMAT_BC7_UNORM, {}, {21, 21, 21, 21}, {201, 201, 201, 201}},
    };
    // A copy, because the empty block of the last case is filled in here.
    for (Case c : cases) {
        if (c.Block.empty()) {
            // Sets the mode bit in the low half; in the high half, bit 0 is the lowest bit of the
            // second end, and the last index takes the top four bits.
            UINT64 low = 0x40, high = 1 | UINT64(15) << 60;
            // The two ends have seven bits each and alternate, channel after channel, from bit 7
            // to bit 62.
            for (int channel = 0; channel < 4; ++channel)
                low |= UINT64(10) << (7 + 14 * channel) | UINT64(100) << (14 + 14 * channel);
            // The shared lowest bit of the first end, which turns 10 into 21.
            low |= UINT64(1) << 63;
            c.Block.resize(16);
            std::memcpy(c.Block.data(), &low, 8);
            std::memcpy(c.Block.data() + 8, &high, 8);
        }
        const auto packed = MakeTexture(4, 4, c.Format, {}, D3D12_RESOURCE_STATE_COPY_DEST);
        Upload(packed.Get(), 0, c.Block);
        Transition(packed.Get(), D3D12_RESOURCE_STATE_COPY_DEST, D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE);
        // Runs the copy now, because the texels are read below straight from memory and not by a
        // recorded command.
        Run();

        const auto heap = MakeHeap(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 1);
        Device->CreateShaderResourceView(packed.Get(), nullptr, GetHandle(heap));
        // On this device a descriptor handle points at the view structure itself, so the test can
        // look at what a shader would get.
        const auto& view = *reinterpret_cast<const Platform::Shaders::ResourceView*>(GetHandle(heap).ptr);
        // The view has the uncompressed format whatever block format the texture was created with.
        EXPECT_EQ(view.Format, DXGI_FORMAT_R8G8B8A8_UNORM);
        const auto texel = [&](int x, int y) {
            std::array<BYTE, 4> t;
            std::memcpy(t.data(), view.Levels[0].Data + y * view.Levels[0].RowPitch + x * 4, 4);
            return t;
        };
        EXPECT_EQ(texel(0, 0), c.First) << c.Format;
        EXPECT_EQ(texel(3, 3), c.Last) << c.Format;
    }
}

TEST_F(Resources, PlacedTexturesShareMemory) {
    const D3D12_RESOURCE_DESC d = {D3D12_RESOURCE_DIMENSION_TEXTURE2D,
                                   0,
                                   300,
                                   200,
                                   1,
                                   1,
                                   DXGI_FORMAT_R16G16B16A16_FLOAT,
                                   {1, 0},
                                   D3D12_TEXTURE_LAYOUT_UNKNOWN,
                                   D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET};
    const D3D12_RESOURCE_ALLOCATION_INFO info = Device->GetResourceAllocationInfo(0, 1, &d);
    // Eight bytes per texel make 480000, and rounding up to whole units of 65536 gives at least
    // 524288.
    EXPECT_GE(info.SizeInBytes, 300u * 200 * 8);
    EXPECT_EQ(info.SizeInBytes % 65536, 0u);
    // Exactly as large as one texture, which the refused placement at the end relies on.
    const D3D12_HEAP_DESC heapDescription = {
        info.SizeInBytes, {D3D12_HEAP_TYPE_DEFAULT}, 65536, D3D12_HEAP_FLAG_ALLOW_ONLY_RT_DS_TEXTURES};
    ComPtr<ID3D12Heap> heap;
    ASSERT_EQ(Device->CreateHeap(&heapDescription, IID_PPV_ARGS(&heap)), S_OK);
    ComPtr<ID3D12Resource> a, b, c;
    EXPECT_EQ(
        Device->CreatePlacedResource(heap.Get(), 0, &d, D3D12_RESOURCE_STATE_RENDER_TARGET, nullptr, IID_PPV_ARGS(&a)),
        S_OK);
    // Placed at the same offset as the first, so both textures cover the same memory.
    EXPECT_EQ(
        Device->CreatePlacedResource(heap.Get(), 0, &d, D3D12_RESOURCE_STATE_COPY_SOURCE, nullptr, IID_PPV_ARGS(&b)),
        S_OK);
    const auto views = MakeHeap(D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 1);
    Device->CreateRenderTargetView(a.Get(), nullptr, GetHandle(views));
    const float colour[] = {0.5f, 1, 2, 65504};
    List->ClearRenderTargetView(GetHandle(views), colour, 0, nullptr);
    // Written through one texture and read through the other; the clear colour can arrive only if
    // they share their bytes.
    const auto bytes = ReadTexture(b.Get(), kCopySource);
    // The clear colour as half floats; 65504 is the largest finite one. The last texel is
    // compared, which shows that the clear reached the end.
    const UINT16 halves[] = {0x3800, 0x3C00, 0x4000, 0x7BFF};
    EXPECT_EQ(std::memcmp(&bytes[bytes.size() - 8], halves, 8), 0);

    // The offset is properly aligned, but the texture would end 65536 bytes behind the heap.
    EXPECT_EQ(Device->CreatePlacedResource(heap.Get(), 65536, &d, D3D12_RESOURCE_STATE_RENDER_TARGET, nullptr,
                                           IID_PPV_ARGS(&c)),
              E_INVALIDARG);
    EXPECT_NE(TakeMessages().find("leaves heap"), std::string::npos);
}

TEST_F(Resources, RefusesWhatItCannotHold) {
    struct Case {
        D3D12_RESOURCE_DESC Description;
        const char* Why;
    };
    const auto texture = [](UINT64 width, UINT height, UINT16 levels, DXGI_FORMAT format, D3D12_RESOURCE_FLAGS flags,
                            UINT samples = 1) {
        return D3D12_RESOURCE_DESC{
            D3D12_RESOURCE_DIMENSION_TEXTURE2D, 0, width, height, 1, levels, format, {samples, 0}, {}, flags};
    };
    // Each entry is paired with a part of the message it must cause. The third, for example, asks
    // for four levels where 4, 2 and 1 allow three.
    const Case cases[] = {
        {texture(0, 4, 1, DXGI_FORMAT_R8_UNORM, {}), "size is 0"},
        {texture(20000, 4, 1, DXGI_FORMAT_R8_UNORM, {}), "too large"},
        {texture(4, 4, 4, DXGI_FORMAT_R8_UNORM, {}), "more mip levels"},
        {texture(6, 8, 1, DXGI_FORMAT_BC1_UNORM, {}), "whole blocks"},
        {texture(4, 4, 1, DXGI_FORMAT(95), {}), "doesn't have the format"},
        {texture(4, 4, 1, DXGI_FORMAT_R8_UNORM, {}, 4), "one sample"},
        {texture(4, 4, 1, DXGI_FORMAT_R16_FLOAT, D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL), "depth is"}};
    const D3D12_HEAP_PROPERTIES heap = {D3D12_HEAP_TYPE_DEFAULT};
    for (const Case& c : cases) {
        ComPtr<ID3D12Resource> resource;
        EXPECT_EQ(Device->CreateCommittedResource(&heap, D3D12_HEAP_FLAG_NONE, &c.Description,
                                                  D3D12_RESOURCE_STATE_COMMON, nullptr, IID_PPV_ARGS(&resource)),
                  E_INVALIDARG);
        EXPECT_NE(TakeMessages().find(c.Why), std::string::npos) << c.Why;
    }
    // All bits set is how this call reports a description that can't be allocated, as it has no
    // error code to return.
    EXPECT_EQ(Device->GetResourceAllocationInfo(0, 1, &cases[0].Description).SizeInBytes, ~UINT64(0));
    TakeMessages();
}

TEST_F(Resources, FootprintsFollowThePlatformsRules) {
    // In blocks of 4 by 4 texels and 8 bytes, the first level has 25 blocks in a row, which is 200
    // bytes, and 15 rows.
    const D3D12_RESOURCE_DESC d = {D3D12_RESOURCE_DIMENSION_TEXTURE2D, 0, 100, 60, 1, 3, DXGI_FORMAT_BC1_UNORM, {1, 0}};
    D3D12_PLACED_SUBRESOURCE_FOOTPRINT layouts[3];
    UINT rows[3];
    UINT64 rowBytes[3], total = 0;
    Device->GetCopyableFootprints(&d, 0, 3, 0, layouts, rows, rowBytes, &total);
    EXPECT_EQ(layouts[0].Footprint.RowPitch, 256u);
    EXPECT_EQ(rowBytes[0], 200u);
    EXPECT_EQ(rows[0], 15u);
    EXPECT_EQ(layouts[1].Offset % 512, 0u);
    // The last row needs no padding, so the first level ends at 14 * 256 + 200 = 3784. The next
    // multiple of 512 is 4096.
    EXPECT_GE(layouts[1].Offset, 14u * 256 + 200);
    EXPECT_EQ(layouts[2].Footprint.Width, 28u); // 25 texels take seven blocks
    // The total too ends with the last row's own bytes and not with a full pitch.
    EXPECT_EQ(total, layouts[2].Offset + 256 * (rows[2] - 1) + rowBytes[2]);
}

// ---- The debug layer's eyes --------------------------------------------------------------------------------------

TEST_F(Resources, ReportsWrongStates) {
    const auto texture = MakeTexture(8, 8, DXGI_FORMAT_R8G8B8A8_UNORM, D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET,
                                     D3D12_RESOURCE_STATE_RENDER_TARGET);
    texture->SetName("Shadow");
    // Names COPY_DEST although the texture was created as a render target.
    Transition(texture.Get(), D3D12_RESOURCE_STATE_COPY_DEST, kCopySource);
    Run();
    // Compares the whole text, so a second message would fail the test as well.
    EXPECT_EQ(TakeMessages(), "Command list 'Test List': a barrier takes 'Shadow' (subresource 0) from COPY_DEST to "
                              "COPY_SOURCE, but it is in RENDER_TARGET\n");

    const auto views = MakeHeap(D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 1);
    Device->CreateRenderTargetView(texture.Get(), nullptr, GetHandle(views));
    const float colour[4] = {};
    // After the wrong barrier the checker goes on with the state it led to, so this clear finds a
    // copy source.
    List->ClearRenderTargetView(GetHandle(views), colour, 0, nullptr);
    Run();
    EXPECT_NE(TakeMessages().find("uses 'Shadow' (subresource 0) in RENDER_TARGET, but it is in COPY_SOURCE"),
              std::string::npos);
}

TEST_F(Resources, BuffersNeedNoBarrierOutOfTheCommonState) {
    const auto from = MakeBuffer(std::vector<UINT>{1, 2, 3, 4}), to = MakeBuffer(16, D3D12_HEAP_TYPE_DEFAULT),
               back = MakeBuffer(16, D3D12_HEAP_TYPE_READBACK);
    // Using the buffer as a destination promotes it from the common state, so the barrier below
    // may start from COPY_DEST.
    List->CopyBufferRegion(to.Get(), 0, from.Get(), 0, 16);
    Transition(to.Get(), D3D12_RESOURCE_STATE_COPY_DEST, kCopySource);
    // Skips the first four bytes, so the readback begins with the second number, 2.
    List->CopyBufferRegion(back.Get(), 0, to.Get(), 4, 12);
    Run();
    List->CopyBufferRegion(to.Get(), 0, from.Get(), 0, 16); // fallen back to the common state
    Run();
    void* data = nullptr;
    back->Map(0, nullptr, &data);
    EXPECT_EQ(static_cast<UINT*>(data)[0], 2u);
}

TEST_F(Resources, ReportsObjectsThatWentTooEarly) {
    auto buffer = MakeBuffer(16, D3D12_HEAP_TYPE_DEFAULT);
    const auto from = MakeBuffer(std::vector<UINT>{1});
    List->CopyBufferRegion(buffer.Get(), 0, from.Get(), 0, 4);
    // Drops the last reference while the copy is recorded but not yet run. Recording doesn't hold
    // the resource, so the program has to.
    buffer = nullptr;
    Run();
    EXPECT_NE(TakeMessages().find("released before the list ran"), std::string::npos);
}

TEST_F(Resources, ListsWhatIsStillHeld) {
    const auto buffer = MakeBuffer(16, D3D12_HEAP_TYPE_DEFAULT);
    buffer->SetName("Forgotten");
    ComPtr<ID3D12DebugDevice> debug;
    ASSERT_EQ(Device.As(&debug), S_OK);
    debug->ReportLiveDeviceObjects(D3D12_RLDO_SUMMARY);
    const std::string messages = TakeMessages();
    // One reference is the one held by the variable here, so the device and the report must not
    // add their own to the count.
    EXPECT_NE(messages.find("resource 'Forgotten', 1 references"), std::string::npos) << messages;
    EXPECT_NE(messages.find("command list 'Test List'"), std::string::npos);
}

// The checker puts states back behind the last list, when the program may hold the resource no more.
TEST_F(Resources, GoOnceWhenReleasedWhileTheQueueUsesThem) {
    ComPtr<ID3D12Fence> gate;
    Device->CreateFence(0, D3D12_FENCE_FLAG_NONE, IID_PPV_ARGS(&gate));
    for (UINT64 i = 1; i <= 8; ++i) {
        auto buffer = MakeBuffer(256, D3D12_HEAP_TYPE_DEFAULT);
        Transition(buffer.Get(), D3D12_RESOURCE_STATE_COMMON, kCopySource);
        // Holds the queue back before the list, so the buffer is certain to be released while its
        // list still waits.
        Queue->Wait(gate.Get(), i);
        ASSERT_EQ(List->Close(), S_OK);
        ID3D12CommandList* list = List.Get();
        Queue->ExecuteCommandLists(1, &list);
        buffer = nullptr;
        // Follows the release at once and lets the list run. Eight rounds give the release and the
        // end of the list several chances to overlap.
        gate->Signal(i);
        Queue->Signal(Fence.Get(), ++FenceValue);
        // Without an event this call blocks until the value is reached, which has to happen before
        // the allocator may be reset.
        Fence->SetEventOnCompletion(FenceValue, nullptr);
        ASSERT_EQ(Allocator->Reset(), S_OK);
        ASSERT_EQ(List->Reset(Allocator.Get(), nullptr), S_OK);
    }
}

// Work already given to the queue keeps what it needs, also when the program lets go at once.
TEST_F(Resources, SubmittedWorkKeepsItsObjects) {
    const auto back = MakeBuffer(4, D3D12_HEAP_TYPE_READBACK);
    ComPtr<ID3D12Fence> gate;
    Device->CreateFence(0, D3D12_FENCE_FLAG_NONE, IID_PPV_ARGS(&gate));
    auto from = MakeBuffer(std::vector<UINT>{77});
    List->CopyBufferRegion(back.Get(), 0, from.Get(), 0, 4);
    ASSERT_EQ(List->Close(), S_OK);
    Queue->Wait(gate.Get(), 1);
    ID3D12CommandList* list = List.Get();
    Queue->ExecuteCommandLists(1, &list);
    Queue->Signal(Fence.Get(), ++FenceValue);
    // The list is already submitted but held by the gate, so the source is released before the
    // copy has happened.
    from = nullptr;
    // The allocator still holds commands of the waiting list and must refuse. The fence at 0
    // confirms that the work hadn't finished by then.
    EXPECT_EQ(Allocator->Reset(), E_FAIL);
    EXPECT_EQ(Fence->GetCompletedValue(), 0u);
    gate->Signal(1);
    Fence->SetEventOnCompletion(FenceValue, nullptr);
    void* data = nullptr;
    back->Map(0, nullptr, &data);
    // The number arrives although the program had released its source before the copy ran.
    EXPECT_EQ(*static_cast<UINT*>(data), 77u);
}

} // namespace
