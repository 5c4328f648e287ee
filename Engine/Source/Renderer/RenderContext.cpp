/*
 * Sets up the D3D12 objects that rendering shares and gives passes the calls by which they bind
 * views, constants and targets, declare compute work and time themselves. The constructor goes
 * from device to queue to swap chain, then to heaps, frames and lists. While a frame is recorded,
 * passes work on Commands.List and Commands.Current. Their views are copied from a staging heap
 * into the frame's part of a descriptor ring, and Heaps.Bound remembers which heap the main list
 * has. Uploads go through a list of their own that waits for the GPU. The rest turns settings,
 * materials and items into pipelines, flags and draw constants.
 */
#include "Renderer/RenderContext.h"

#include "Core/Log.h"
#include "RHI/Events.h"
#include "RHI/Resources.h"
#include "Renderer/DynamicResolution.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace Engine {

using namespace DirectX;
using namespace RendererDetail;

namespace {

constexpr D3D12_RESOURCE_STATES kShaderRead = D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE;

// A request for WARP overrides the named adapter. Level 0 and numbers past the table both end at
// the zero entry, which names no feature level.
RHI::DeviceOptions MakeDeviceOptions(const RendererDesc& desc) {
    constexpr D3D_FEATURE_LEVEL kLevels[] = {
        {}, D3D_FEATURE_LEVEL_12_0, D3D_FEATURE_LEVEL_12_1, D3D_FEATURE_LEVEL_12_2};
    RHI::DeviceOptions options;
    options.DebugLayer = desc.DebugLayer;
    options.GpuDiagnostics = desc.GpuDiagnostics;
    options.Adapter = RHI::ParseAdapterRequest(desc.Warp ? "warp" : desc.Adapter);
    if (desc.Warp) options.Adapter.Text.clear();
    options.Adapter.SavedVendorId = desc.PreferredVendor;
    options.Adapter.SavedDeviceId = desc.PreferredDevice;
    options.Adapter.SavedName = desc.PreferredName;
    options.Limits.NoRaytracing = desc.NoRayTracing;
    options.Limits.FeatureLevel = desc.FeatureLevel < std::size(kLevels) ? kLevels[desc.FeatureLevel] : kLevels[0];
    // Widened to 64 bits before the shift: 4096 MB is 4294967296 bytes, one more than 32 bits can
    // hold.
    options.Limits.VramBudget = std::uint64_t{desc.VramBudgetMB} << 20;
    return options;
}

ComPtr<ID3D12Resource> CreateReadback(ID3D12Device* device, std::uint64_t size, const char* name) {
    return RHI::CreateBuffer(device, size, D3D12_HEAP_TYPE_READBACK, D3D12_RESOURCE_FLAG_NONE,
                             D3D12_RESOURCE_STATE_COPY_DEST, name);
}

void CreateFrames(ID3D12Device5* device, BindlessTable& bindless, std::span<FrameContext> frames) {
    // Neighbouring places, so that the constants name one and the frame's index does the rest.
    const std::uint32_t decals = bindless.AllocateRange(kFramesInFlight);
    // A range that starts at 10 gives frame 0 place 10 and frame 1 place 11, so a frame never
    // rewrites a view that the GPU may still read for another.
    const std::uint32_t particles = bindless.AllocateRange(kFramesInFlight);
    const auto create = [device](ComPtr<ID3D12CommandAllocator>& allocator) {
        D3D_CHECK(device->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT, IID_PPV_ARGS(&allocator)));
    };
    for (std::uint32_t i = 0; i < frames.size(); ++i) {
        FrameContext& frame = frames[i];
        frame.Index = i;
        frame.DecalSlot = decals + i;
        frame.ParticleSlot = particles + i;
        // An allocator can't be reset while the GPU runs its commands, and serves one recording
        // list at a time. Hence a set for each frame, with one for each list that may be open at
        // once.
        create(frame.CommandAllocator);
        create(frame.PostAllocator);
        for (ComPtr<ID3D12CommandAllocator>& allocator : frame.DrawAllocators) create(allocator);

        frame.ConstantBuffer = RHI::CreateUploadBuffer(device, kFrameConstantsStride, "Frame Constants");
        // The empty range says that the CPU won't read this memory. The buffer stays mapped, and
        // ConstantBufferMapped is valid as long as the buffer lives.
        const D3D12_RANGE noRead{};
        D3D_CHECK(frame.ConstantBuffer->Map(0, &noRead, reinterpret_cast<void**>(&frame.ConstantBufferMapped)));
        frame.ExposureReadback = CreateReadback(device, 256, "Exposure Readback");
        frame.CausticReadback = CreateReadback(device, 128, "Caustic Hits Readback");
    }
}

void CreateLists(ID3D12Device5* device, FrameCommands& commands) {
    const auto create = [device](ComPtr<ID3D12GraphicsCommandList4>& list, const std::string& name) {
        // Lists made this way start out closed and without an allocator, so the first use has to
        // be a Reset, as in RunUpload.
        D3D_CHECK(device->CreateCommandList1(0, D3D12_COMMAND_LIST_TYPE_DIRECT, D3D12_COMMAND_LIST_FLAG_NONE,
                                             IID_PPV_ARGS(&list)));
        list->SetName(name.c_str());
    };
    create(commands.List, "Main Command List");
    create(commands.PostList, "Main Command List 2");
    for (std::size_t i = 0; i < commands.DrawLists.size(); ++i)
        create(commands.DrawLists[i], fmt::format("Draw List {}", i));
    D3D_CHECK(device->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT, IID_PPV_ARGS(&commands.UploadAllocator)));
    create(commands.UploadList, "Upload Command List");
}

// Vectors are rows here and the translation is in row 3, so columns 0 to 2 carry the whole affine
// transform, with the translation in their w.
XMFLOAT4 Column(const XMFLOAT4X4& m, int column) {
    return {m(0, column), m(1, column), m(2, column), m(3, column)};
}

/// A wire, thin, square and long, breaks into pieces where it is thinner than a pixel: it is drawn as thick as one is
/// at its farther end.
void ThickenWire(const GreyboxPart& item, const XMFLOAT3& camera, float pixelsPerMetre, XMFLOAT4X4& world,
                 XMFLOAT4X4& previous) {
    constexpr float kThickest = 0.2f, kShortest = 20; // metres
    float size[3];
    // The lengths of the three axis rows are the size in metres, for a mesh that is one unit wide.
    for (int i = 0; i < 3; ++i) size[i] = XMVectorGetX(XMVector3Length(XMLoadFloat4x4(&world).r[i]));
    const auto along = std::max_element(size, size + 3) - size;
    const float thick = size[(along + 1) % 3], other = size[(along + 2) % 3];
    // Leaves alone what is shorter than 20 m, thicker than 0.2 m, or not square to within one
    // percent.
    if (size[along] < kShortest || thick > kThickest || std::abs(thick - other) > 0.01f * thick) return;
    const XMMATRIX place = XMLoadFloat4x4(&world);
    // Measured from the camera. The ends lie half an axis row to either side of the centre, and
    // the farther one decides.
    const XMVECTOR centre = XMVectorSubtract(place.r[3], XMLoadFloat3(&camera));
    float away = 0;
    for (const float end : {-0.5f, 0.5f})
        away = std::max(away, XMVectorGetX(XMVector3Length(XMVectorAdd(centre, XMVectorScale(place.r[along], end)))));
    // Metres that one pixel covers at that end: 100 m away with 1000 pixels per metre it is 0.1 m,
    // so a wire of 0.02 m is widened five times.
    const float pixel = away / pixelsPerMetre;
    // The test for a positive thickness also keeps a flattened item from dividing by zero below.
    if (thick >= pixel || !(thick > 0) || item.Emission > 0) return;
    // Both matrices get the same factor, so that the widening doesn't look like movement since the
    // last frame. The long axis and the translation row stay as they are.
    for (XMFLOAT4X4* const matrix : {&world, &previous})
        for (int i = 0; i < 3; ++i)
            for (int j = 0; j < 3 && i != along; ++j) matrix->m[i][j] *= pixel / thick;
}

} // namespace

double SecondsSinceStart() {
    return Logger::Get().SecondsSinceStart();
}

// ---- Start-up ----------------------------------------------------------------------------------------------------

RenderContext::RenderContext(const RendererDesc& desc) {
    Settings.VSync = desc.VSync;
    // The order matters from here on: the queue needs the device, the swap chain needs both, and
    // the frames take places in the bindless table, which must exist by then.
    Gpu = std::make_unique<RHI::Device>(MakeDeviceOptions(desc));
    Gpu->CheckPresentAdapter(desc.Window);
    Queue = std::make_unique<RHI::CommandQueue>(Device(), D3D12_COMMAND_LIST_TYPE_DIRECT);
    SwapChain = std::make_unique<RHI::SwapChain>(*Gpu, Queue->Get(), desc.Window, desc.Width, desc.Height);
    Log(LogLevel::Info, LogCategory::Renderer, "Swap chain: {}x{}, {} buffers, VSync {}", desc.Width, desc.Height,
        kFramesInFlight,
        desc.Unattended
            ? "off (unattended run: frames don't wait for the display, so a sleeping one can't slow it down)"
        : desc.VSync ? "on"
                     : "off");

    Heaps.Create(Device());
    Bindless.Create(Device());
    // The last place of the staging heap. With 10 targets, 20 and 21 hold the null views that
    // FrameHeaps::Create writes, and 22 is this one.
    Targets.DepthSrv = Heaps.Staging.Cpu(2 * kTargetCount + 2);
    Targets.DepthDsv = Heaps.Dsv.Cpu(0);
    Targets.Output = {desc.Width, desc.Height};
    CreateFrames(Device(), Bindless, Commands.Frames);
    // Two places that take turns by the lowest bit of FrameNumber, see NormalDepthSlot.
    Targets.NormalDepthSlots = Bindless.AllocateRange(2);
    CreateLists(Device(), Commands);
    Timer.Create(Device(), Queue->Get());
    Graph.EnableCaches(true);
}

void FrameHeaps::Create(ID3D12Device* device) {
    constexpr auto kViews = D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV;
    Dsv.Create(device, D3D12_DESCRIPTOR_HEAP_TYPE_DSV, 1, false, "DSV Heap");
    Ui.Create(device, kViews, 256, true, "Shader Visible SRV Heap");
    Rtv.Create(device, D3D12_DESCRIPTOR_HEAP_TYPE_RTV, kTargetCount, false, "G-Buffer RTV Heap");
    // Shaders can't see this heap: descriptors are copied out of it into the ring, and D3D12
    // doesn't allow a shader-visible heap as the source of a copy.
    Staging.Create(device, kViews, 2 * kTargetCount + 3, false, "Staging SRV/UAV Heap");
    // One heap for all frames in flight, since switching between shader-visible heaps while
    // recording can be costly. Each frame may write only its own part.
    Ring.Create(device, kViews, kFramesInFlight * kRingDescriptors, true, "Pass Descriptor Ring");

    NullSrv = Staging.Cpu(2 * kTargetCount);
    NullUav = Staging.Cpu(2 * kTargetCount + 1);
    const D3D12_SHADER_RESOURCE_VIEW_DESC srv = RHI::DescribeView(DXGI_FORMAT_R16G16B16A16_FLOAT);
    // Views of no resource: reads give zero and writes are dropped. The description must state
    // format and dimension, as there is no resource to take them from.
    device->CreateShaderResourceView(nullptr, &srv, NullSrv);
    D3D12_UNORDERED_ACCESS_VIEW_DESC uav{};
    uav.Format = DXGI_FORMAT_R16G16B16A16_FLOAT;
    uav.ViewDimension = D3D12_UAV_DIMENSION_TEXTURE2D;
    uav.Texture2D = {};
    device->CreateUnorderedAccessView(nullptr, nullptr, &uav, NullUav);
}

// ---- Times of passes ---------------------------------------------------------------------------------------------

void PassTimer::Create(ID3D12Device* device, ID3D12CommandQueue* queue) {
    D3D12_QUERY_HEAP_DESC desc;
    desc.Type = D3D12_QUERY_HEAP_TYPE_TIMESTAMP;
    // Each frame in flight has 64 stamps of its own: frame 1 begins at 64. WriteTimestamp and Read
    // count on the same layout.
    desc.Count = FrameContext::kMaxTimestamps * kFramesInFlight;
    D3D_CHECK(device->CreateQueryHeap(&desc, IID_PPV_ARGS(&Queries)));
    Queries->SetName("Timestamp Queries");
    Readback = CreateReadback(device, sizeof(std::uint64_t) * desc.Count, "Timestamp Readback");
    void* mapped = nullptr;
    // Stays mapped, so that Read can take the stamps straight from memory.
    D3D_CHECK(Readback->Map(0, nullptr, &mapped));
    Stamps = static_cast<const std::uint64_t*>(mapped);
    UINT64 frequency = 1;
    D3D_CHECK(queue->GetTimestampFrequency(&frequency));
    Frequency = static_cast<double>(frequency);
}

// To be called once the GPU has finished the frame. It also sets the frame's count back to zero,
// so a second call gives 0 until new stamps are written.
float PassTimer::Read(FrameContext& frame) {
    const std::uint32_t count = std::exchange(frame.TimestampCount, 0);
    // One stamp alone spans no time. Passes then keeps the times of an earlier frame.
    if (count < 2) return 0;
    const std::uint64_t* stamps = Stamps + std::size_t{frame.Index} * FrameContext::kMaxTimestamps;
    const auto milliseconds = [&](std::uint32_t from, std::uint32_t to) {
        // Frequency is in ticks per second: 25000 ticks at 10 MHz are 2.5 ms.
        return static_cast<float>(static_cast<double>(stamps[to] - stamps[from]) * 1000 / Frequency);
    };
    Passes.clear();
    // A stamp closes the stretch that the one before it opened, so the name belongs to the later
    // stamp. The name of stamp 0 is never shown; it only marks the start.
    for (std::uint32_t i = 1; i < count; ++i) Passes.push_back({frame.TimestampNames[i], milliseconds(i - 1, i)});
    return milliseconds(0, count - 1);
}

// When several passes share a name, the first one counts.
float PassTimer::TimeOf(std::string_view name) const {
    for (const PassTiming& timing : Passes)
        if (timing.Name == name) return timing.Milliseconds;
    return -1;
}

// ---- Materials ---------------------------------------------------------------------------------------------------

std::int32_t MaterialTable::Add(const MaterialData& material) {
    // Numbers are places in the vector and must not shift, so released places are filled again,
    // the latest first, before the vector grows.
    if (m_Free.empty()) {
        m_Entries.push_back(material);
        return static_cast<std::int32_t>(m_Entries.size() - 1);
    }
    const std::int32_t index = m_Free.back();
    m_Free.pop_back();
    m_Entries[index] = material;
    return index;
}

void MaterialTable::Release(std::int32_t material) {
    // Unknown numbers and second releases are ignored. A number that stood twice in the free list
    // would be given to two materials.
    if (!Find(material) || std::ranges::find(m_Free, material) != m_Free.end()) return;
    m_Entries[material] = {};
    m_Free.push_back(material);
}

// A released number still finds its cleared entry. The pointer leads into the vector, so don't
// keep it across Add, which may move the entries.
const MaterialData* MaterialTable::Find(std::int32_t material) const {
    return material >= 0 && static_cast<std::size_t>(material) < m_Entries.size() ? &m_Entries[material] : nullptr;
}

// ---- What passes call --------------------------------------------------------------------------------------------

void RenderContext::RunUpload(const std::function<void(ID3D12GraphicsCommandList4*)>& record) {
    // Allowed because the run before this one waited for the GPU, so nothing still uses the
    // allocator's memory.
    D3D_CHECK(Commands.UploadAllocator->Reset());
    D3D_CHECK(Commands.UploadList->Reset(Commands.UploadAllocator.Get(), nullptr));
    RHI::ResetEventNames(Commands.UploadList.Get());
    ID3D12DescriptorHeap* heap = Bindless.GetHeap();
    // A reset list has no heaps bound, so the bindless one is set for each upload.
    Commands.UploadList->SetDescriptorHeaps(1, &heap);
    record(Commands.UploadList.Get());
    D3D_CHECK(Commands.UploadList->Close());
    ID3D12CommandList* list = Commands.UploadList.Get();
    Queue->Get()->ExecuteCommandLists(1, &list);
    // After this the caller may free what the recorded commands read, such as staging buffers. It
    // stalls the CPU until the queue is empty, so it is costly within a frame.
    WaitForGpu();
}

VideoMemory RenderContext::QueryVideoMemory() const {
    ComPtr<IDXGIAdapter3> adapter;
    DXGI_QUERY_VIDEO_MEMORY_INFO info;
    if (FAILED(Gpu->GetAdapter()->QueryInterface(IID_PPV_ARGS(&adapter))) ||
        FAILED(adapter->QueryVideoMemoryInfo(0, DXGI_MEMORY_SEGMENT_GROUP_LOCAL, &info)))
        return {};
    const std::uint64_t limit = Gpu->GetLimits().VramBudget;
    // A limit of 0 means none. A limit of 4 GB under a system budget of 6 GB gives 4 GB; if the
    // system reports 0, the limit alone stands.
    if (limit) info.Budget = info.Budget ? std::min(limit, info.Budget) : limit;
    return {info.CurrentUsage, info.Budget};
}

// Bound describes Commands.List alone. When that list is reset or exchanged, Bound has to be
// cleared too, or the early return leaves the new recording without a heap.
void RenderContext::BindHeap(ID3D12DescriptorHeap* heap) {
    if (heap == Heaps.Bound) return;
    Commands.List->SetDescriptorHeaps(1, &heap);
    Heaps.Bound = heap;
}

void RenderContext::BindMainRootSignature(ID3D12GraphicsCommandList4* list, const FrameContext& frame) {
    // Other lists set the heap directly and leave Bound alone, since it says nothing about them
    // and they may be recorded in parallel.
    if (list == Commands.List.Get()) {
        BindHeap(Bindless.GetHeap());
    } else {
        ID3D12DescriptorHeap* heap = Bindless.GetHeap();
        list->SetDescriptorHeaps(1, &heap);
    }
    list->SetGraphicsRootSignature(RootSignature.Get());
    list->SetGraphicsRootConstantBufferView(0, frame.ConstantBuffer->GetGPUVirtualAddress());
    // Without ray tracing parameter 2 stays unset. Parameter 1 isn't set here in either case.
    if (RayTracing) list->SetGraphicsRootShaderResourceView(2, Tlas.GetAddress());
    list->SetGraphicsRootShaderResourceView(3, frame.Instances.Address());
    list->SetGraphicsRootDescriptorTable(4, Bindless.GetStart());
    list->IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
}

void RenderContext::BindMainCompute(ID3D12GraphicsCommandList4* list, const FrameContext& frame, std::uint32_t table) {
    BindHeap(Bindless.GetHeap());
    list->SetComputeRootSignature(RootSignature.Get());
    list->SetComputeRootConstantBufferView(0, frame.ConstantBuffer->GetGPUVirtualAddress());
    if (RayTracing) list->SetComputeRootShaderResourceView(2, Tlas.GetAddress());
    list->SetComputeRootShaderResourceView(3, frame.Instances.Address());
    list->SetComputeRootDescriptorTable(4, Bindless.GetStart());
    list->SetComputeRootDescriptorTable(5, Bindless.At(table).Gpu);
}

void RenderContext::BindPassRootSignature(bool compute, const FrameContext& frame) {
    // Only one heap of this type can be bound at a time, so tables set from the bindless heap are
    // no longer valid after this. The heap comes first because the tables that BindPassDescriptors
    // sets point into it.
    BindHeap(Heaps.Ring.Get());
    const D3D12_GPU_VIRTUAL_ADDRESS constants = frame.ConstantBuffer->GetGPUVirtualAddress();
    if (compute) {
        Commands.List->SetComputeRootSignature(PassRootSignature.Get());
        Commands.List->SetComputeRootConstantBufferView(0, constants);
    } else {
        Commands.List->SetGraphicsRootSignature(PassRootSignature.Get());
        Commands.List->SetGraphicsRootConstantBufferView(0, constants);
        Commands.List->IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
    }
}

// Fills both tables completely, 12 reads and 5 writes, on every call, so that shaders never meet a
// descriptor left over from another pass. Views beyond those numbers are dropped.
void RenderContext::BindPassDescriptors(bool compute, std::span<const D3D12_CPU_DESCRIPTOR_HANDLE> reads,
                                        std::span<const D3D12_CPU_DESCRIPTOR_HANDLE> writes) {
    const auto copy = [this](std::span<const D3D12_CPU_DESCRIPTOR_HANDLE> views, std::uint32_t count,
                             D3D12_CPU_DESCRIPTOR_HANDLE empty) {
        // One call takes 17 places, so 2048 are enough for 120 calls in a frame. Going on would
        // overwrite descriptors that the GPU may be reading for another frame.
        if (Heaps.RingCursor + count > Heaps.RingStart + FrameHeaps::kRingDescriptors)
            throw std::runtime_error("Descriptor ring is full for this frame.");
        // Taken before the cursor moves on, as the table starts at its first descriptor.
        const D3D12_GPU_DESCRIPTOR_HANDLE table = Heaps.Ring.At(Heaps.RingCursor).Gpu;
        for (std::uint32_t i = 0; i < count; ++i) {
            const bool given = i < views.size() && views[i].ptr;
            Device()->CopyDescriptorsSimple(1, Heaps.Ring.Cpu(Heaps.RingCursor++), given ? views[i] : empty,
                                            D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
        }
        return table;
    };
    const D3D12_GPU_DESCRIPTOR_HANDLE readTable = copy(reads, kPassReads, Heaps.NullSrv);
    const D3D12_GPU_DESCRIPTOR_HANDLE writeTable = copy(writes, kPassWrites, Heaps.NullUav);
    if (compute) {
        Commands.List->SetComputeRootDescriptorTable(2, readTable);
        Commands.List->SetComputeRootDescriptorTable(3, writeTable);
    } else {
        Commands.List->SetGraphicsRootDescriptorTable(2, readTable);
        Commands.List->SetGraphicsRootDescriptorTable(3, writeTable);
    }
}

// Takes at most kPassReads reads and kPassWrites writes. None keeps its place with an empty
// handle, which becomes a null view: after PostA and None, a third target is still at t2.
void RenderContext::BindTargets(bool compute, std::span<const Target> reads, std::span<const Target> writes) {
    std::array<D3D12_CPU_DESCRIPTOR_HANDLE, kPassReads> readViews{};
    std::array<D3D12_CPU_DESCRIPTOR_HANDLE, kPassWrites> writeViews{};
    for (std::size_t i = 0; i < reads.size(); ++i)
        if (reads[i] != Target::None) readViews[i] = GetTarget(reads[i]).Srv;
    for (std::size_t i = 0; i < writes.size(); ++i)
        if (writes[i] != Target::None) writeViews[i] = GetTarget(writes[i]).Uav;
    BindPassDescriptors(compute, readViews, writeViews);
}

void RenderContext::WriteTimestamp(const char* name) {
    FrameContext& frame = *Commands.Current;
    // Stamps beyond the 64th are dropped, and those passes are missing from the times.
    if (frame.TimestampCount == FrameContext::kMaxTimestamps) return;
    // Keeps the pointer and not the text, so the name must live until PassTimer::Read has taken
    // it; string literals do.
    frame.TimestampNames[frame.TimestampCount] = name;
    // The third stamp of frame 1 goes to query 64 + 2 = 66.
    Commands.List->EndQuery(Timer.Queries.Get(), D3D12_QUERY_TYPE_TIMESTAMP,
                            frame.Index * FrameContext::kMaxTimestamps + frame.TimestampCount++);
}

D3D12_RECT SetViewport(ID3D12GraphicsCommandList4* list, std::uint32_t x, std::uint32_t y, std::uint32_t width,
                       std::uint32_t height) {
    const D3D12_VIEWPORT viewport{
        static_cast<float>(x), static_cast<float>(y), static_cast<float>(width), static_cast<float>(height), 0, 1};
    // Right and bottom are exclusive: x = 100 with a width of 200 covers pixels 100 to 299. D3D12
    // always clips to the scissor, so it has to follow the viewport.
    const D3D12_RECT scissor{static_cast<INT>(x), static_cast<INT>(y), static_cast<INT>(x + width),
                             static_cast<INT>(y + height)};
    list->RSSetViewports(1, &viewport);
    list->RSSetScissorRects(1, &scissor);
    return scissor;
}

Target RenderContext::AddPostPass(FrameContext& frame, PostPass pass) {
    if (pass.Writes.empty()) {
        // Two take turns: a pass reads the picture before it and none from further back.
        const bool readsA = std::find(pass.Reads.begin(), pass.Reads.end(), Target::PostA) != pass.Reads.end();
        // A chain of passes that each read the result of the last one thus writes PostA, PostB,
        // PostA and so on.
        pass.Writes = {readsA ? Target::PostB : Target::PostA};
    }
    const Target result = pass.Writes.front();
    const TargetRecord& written = GetTarget(result);
    const bool isTiny = std::max(Targets.Allocated.Width, Targets.Allocated.Height) <= 2; // half of it is one texel
    // Catches a pass that writes an optional target which the settings have left at one texel or
    // none. The comparison relies on the optional sizes standing last in TargetSize.
    if (written.Width * written.Height <= 1 && !isTiny && GetTargetInfo(result).Size >= TargetSize::FirstOptional)
        throw std::logic_error(
            fmt::format("{} writes {}, which has no size with these settings", pass.Name, GetTargetInfo(result).Name));
    // Rounds up, so that the edge is covered: 1920 x 1081 gives 240 x 136 groups. Rows is replaced
    // along with Columns, so a caller sets both or neither.
    if (pass.Columns == 0) {
        pass.Columns = (written.Width + 7) / 8;
        pass.Rows = (written.Height + 7) / 8;
    }
    // The callback has its own copy of the pass but refers to the frame, which must outlive the
    // graph's recording. Views are looked up when it runs, not when the pass is declared. Inside,
    // the root signature comes first, as the constants and tables are set against it.
    RenderGraph::PassHandle handle = Graph.AddPass(
        pass.Name,
        [this, &frame, pass](ID3D12GraphicsCommandList4* list) {
            BindPassRootSignature(true, frame);
            list->SetPipelineState(pass.Pipeline);
            BindTargets(true, pass.Reads, pass.Writes);
            list->SetComputeRoot32BitConstants(1, 4, pass.Constants.data(), 0);
            list->Dispatch(pass.Columns, pass.Rows, 1);
        },
        pass.Flags);
    // These states must fit the views that BindTargets sets: shader resources for reads, unordered
    // access for writes.
    for (const Target target : pass.Reads) handle.Use(GraphOf(target), kShaderRead, RenderGraph::Read);
    for (const Target target : pass.Writes)
        handle.Use(GraphOf(target), D3D12_RESOURCE_STATE_UNORDERED_ACCESS,
                   pass.KeepsWritten ? RenderGraph::ReadWrite : RenderGraph::Write);
    return result;
}

// Hard shadows alone don't need the parts. A debug view does, even without ray tracing.
bool RenderContext::NeedsLightParts() const {
    const RayTracingSettings& rays = Settings.RayTracing;
    return Settings.DebugView != 0 ||
           (RayTracing && ((rays.Shadows && rays.SoftShadows) || rays.Reflections || rays.Refraction ||
                           rays.AmbientOcclusion || rays.GlobalIllumination));
}

// The parts are asked for first, so a debug view picks AllRays whatever else is set. Rays for hard
// shadows only give ShadowRays.
const LitPipelines& RenderContext::GetLitPipelines() const {
    if (NeedsLightParts()) return Pipelines.AllRays;
    return RayTracing && Settings.RayTracing.Shadows ? Pipelines.ShadowRays : Pipelines.WithoutRays;
}

// A material decides alone when there is one; the item's own Ior counts only without it.
bool RenderContext::IsSeeThrough(const GreyboxPart& item) const {
    const MaterialData* const material = Materials.Find(item.Material);
    return (material ? material->Transmission : item.Ior) > 0;
}

bool RenderContext::CastsIntoMaps(const GreyboxPart& item) const {
    const auto mesh = static_cast<MeshHandle>(item.Mesh);
    // The handle is checked before it is used as an index, so keep this order. A mesh without
    // indices has nothing to draw.
    return item.CastsShadows && item.Shelter < 1 && Meshes.IsValid(mesh) && Meshes.Entries[mesh].IndexCount > 0 &&
           !IsSeeThrough(item);
}

// The item's mesh must be valid, as it is used as an index unchecked. The bits don't match the
// order of MeshPipelines::Depth and Check: clipped alone is flag 1 but pipeline 2.
std::uint32_t RenderContext::ItemFlags(const GreyboxPart& item) const {
    const MaterialData* const material = Materials.Find(item.Material);
    const bool clipped = (material ? material->AlphaCutoff : item.AlphaCutoff) > 0;
    const bool doubleSided = material ? material->DoubleSided : item.DoubleSided;
    return FlagIf(clipped, kItemAlphaTested) | FlagIf(doubleSided, kItemDoubleSided) |
           FlagIf(Meshes.Entries[item.Mesh].Skinned, kItemSkinned);
}

float RenderContext::PixelsPerMetre(const SceneView& view) const {
    // Half the height times the projection's vertical scale: 1080 lines at a field of view of 90
    // degrees, where the scale is 1, give 540. The lower bound of one line keeps it from becoming
    // zero, as ThickenWire divides by it.
    return static_cast<float>(std::max(1u, Targets.Render.Height)) * 0.5f * view.Projection(1, 1);
}

float RenderContext::MipBias() const {
    // Half the output's width gives log2(0.5) = -1, one level sharper; equal widths give 0.
    return Settings.Post.Taa
               ? std::log2(static_cast<float>(Targets.Render.Width) / static_cast<float>(Targets.Output.Width))
               : 0;
}

void RenderContext::FillDrawConstants(const SceneView& view, const CameraDraw& draw, DrawConstants& constants) const {
    const GreyboxPart& item = view.Items[draw.Item];
    // An item that is new, or any item after a history reset, takes its present place as the
    // previous one and so shows no movement.
    const ItemHistory::Item* const last = View.HistoryReset ? nullptr : History.Items.Find(draw.Item);
    XMFLOAT4X4 world = item.World, previous = last ? last->World : world;
    ThickenWire(item, view.CameraPosition, PixelsPerMetre(view), world, previous);
    XMStoreFloat4x4(&constants.World, XMMatrixTranspose(XMLoadFloat4x4(&world)));
    // The three columns leave out the last one, which is constant for an affine matrix. Value
    // isn't touched here.
    for (int i = 0; i < 3; ++i) constants.PreviousWorld[i] = Column(previous, i);
    constants.Item = draw.Item;
    constants.Fade = draw.Fade;
}

// With dynamic resolution its upper bound counts and Post.RenderScale is ignored. The budget's cap
// comes last: a setting of 1.0 under a cap of 75 percent gives 0.75, and a setting of 0.3 is first
// raised to 0.5.
float RenderContext::RenderScale() const {
    const DynamicResolutionSettings& dynamic = Settings.DynamicResolution;
    const float scale = dynamic.Enabled ? static_cast<float>(RenderScalePercent(dynamic.MaxScale)) / 100
                                        : std::clamp(Settings.Post.RenderScale, 0.5f, 1.0f);
    return std::min(scale, static_cast<float>(RenderScalePercent(Budget.RenderScaleCap)) / 100);
}

void ChangeState(ID3D12GraphicsCommandList4* list, DepthMap& map, D3D12_RESOURCE_STATES state) {
    // D3D12 rejects a transition between equal states, so repeated requests must end here.
    if (map.State == state) return;
    ChangeState(list, map.Texture.Get(), map.State, state);
    // The state is noted at recording, not when the GPU gets there, so lists that change the same
    // map have to run in the order they were recorded.
    map.State = state;
}

// Nothing is remembered here: the caller must know the true state before, and bring the resource
// back to what the graph expects.
void ChangeState(ID3D12GraphicsCommandList4* list, ID3D12Resource* resource, D3D12_RESOURCE_STATES before,
                 D3D12_RESOURCE_STATES after, std::uint32_t subresource) {
    const D3D12_RESOURCE_BARRIER barrier = RHI::Transition(resource, before, after, subresource);
    list->ResourceBarrier(1, &barrier);
}

} // namespace Engine
