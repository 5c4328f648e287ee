#include "RHI/Events.h"
#include "RHI/Resources.h"
#include "Renderer/PipelineQueue.h"
#include "Renderer/RendererImpl.h"
#include "Renderer/UIRenderer.h"

#include "Core/Log.h"

namespace Engine {

namespace {

using Clock = std::chrono::steady_clock;

double Milliseconds(Clock::time_point start, Clock::time_point end) {
    return std::chrono::duration<double, std::milli>(end - start).count();
}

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
    options.Limits.VramBudget = std::uint64_t{desc.VramBudgetMB} << 20;
    return options;
}

bool SupportsMixedHeaps(ID3D12Device* device) {
    D3D12_FEATURE_DATA_D3D12_OPTIONS options;
    return SUCCEEDED(device->CheckFeatureSupport(D3D12_FEATURE_D3D12_OPTIONS, &options, sizeof options)) &&
           options.ResourceHeapTier >= D3D12_RESOURCE_HEAP_TIER_2;
}

} // namespace

double SecondsSinceStart() {
    return Logger::Get().SecondsSinceStart();
}

Renderer::Impl::Impl(const RendererDesc& desc) : m_Desc(desc), m_PresentWatch(desc.Unattended) {
    m_Settings.VSync = desc.VSync;
    const Clock::time_point start = Clock::now();
    m_Device = std::make_unique<RHI::Device>(MakeDeviceOptions(desc));
    m_Device->CheckPresentAdapter(desc.Window);
    m_Queue = std::make_unique<RHI::CommandQueue>(Device(), D3D12_COMMAND_LIST_TYPE_DIRECT);
    m_SwapChain = std::make_unique<RHI::SwapChain>(*m_Device, m_Queue->Get(), desc.Window, desc.Width, desc.Height);
    const Clock::time_point afterDevice = Clock::now();
    Log(LogLevel::Info, LogCategory::Renderer, "Swap chain: {}x{}, {} buffers, VSync {}", desc.Width, desc.Height,
        kFramesInFlight,
        desc.Unattended
            ? "off (unattended run: frames don't wait for the display, so a sleeping one can't slow it down)"
        : desc.VSync ? "on"
                     : "off");

    CreateDescriptorHeaps();
    CreateFrameContexts();
    CreateCommandLists();
    CreateQueriesAndReadbacks();
    m_Graph.EnableCaches(true);
    m_TransientHeaps.SetDevice(Device(), SupportsMixedHeaps(Device()));
    m_OutputSize = {desc.Width, desc.Height};
    ApplyOutputMode();
    CreateRenderTargets();
    const Clock::time_point afterResources = Clock::now();

    PipelineQueue pipelines(Device());
    CreateAllPipelines(pipelines);
    pipelines.Run();
    pipelines.Install();
    LoadUpscalerModules();
    m_Ui = std::make_unique<UIRenderer>(Device(), m_UiHeap, RHI::SwapChain::kFormat);
    const Clock::time_point afterPipelines = Clock::now();
    CreateBuiltinMeshes();
    const Clock::time_point afterMeshes = Clock::now();
    RegisterBudgetNotification();
    UpdateVramBudget(SecondsSinceStart());

    Log(LogLevel::Info, LogCategory::Renderer,
        "Renderer initialized in {:.0f} ms (ray tracing: {}): device and swap chain {:.0f} ms, resources {:.0f} ms, "
        "shaders and pipelines {:.0f} ms, meshes {:.0f} ms",
        Milliseconds(start, Clock::now()),
        m_RayTracing     ? "inline DXR 1.1"
        : m_ShaderModel6 ? "off, raster path with Shader Model 6.0 (DXC)"
                         : "off, raster path with Shader Model 5.1",
        Milliseconds(start, afterDevice), Milliseconds(afterDevice, afterResources),
        Milliseconds(afterResources, afterPipelines), Milliseconds(afterPipelines, afterMeshes));
}

Renderer::Impl::~Impl() {
    if (m_BudgetEvent) {
        ComPtr<IDXGIAdapter3> adapter;
        if (SUCCEEDED(m_Device->GetAdapter()->QueryInterface(IID_PPV_ARGS(&adapter))))
            adapter->UnregisterVideoMemoryBudgetChangeNotification(m_BudgetCookie);
        CloseHandle(m_BudgetEvent);
    }
    // After a lost device this throws, possibly while that loss already unwinds the stack.
    try {
        if (m_Queue) WaitForGpu();
    } catch (const std::exception& error) {
        Log(LogLevel::Warn, LogCategory::Renderer, "The renderer ends without the GPU: {}", error.what());
    }
    if (m_Occlusion.FramesChecked > 0)
        Log(LogLevel::Info, LogCategory::Renderer,
            "Occlusion check: {} frames, {} with culled draws in view ({} samples in all, {} at most)",
            m_Occlusion.FramesChecked, m_Occlusion.FramesWithSamples, m_Occlusion.Samples, m_Occlusion.MostSamples);
}

void Renderer::Impl::CreateDescriptorHeaps() {
    constexpr auto kViews = D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV;
    m_DsvHeap.Create(Device(), D3D12_DESCRIPTOR_HEAP_TYPE_DSV, 1, false, "DSV Heap");
    m_UiHeap.Create(Device(), kViews, 256, true, "Shader Visible SRV Heap");
    m_RtvHeap.Create(Device(), D3D12_DESCRIPTOR_HEAP_TYPE_RTV, kTargetCount, false, "G-Buffer RTV Heap");
    m_StagingHeap.Create(Device(), kViews, 2 * kTargetCount + 3, false, "Staging SRV/UAV Heap");
    m_Ring.Create(Device(), kViews, kFramesInFlight * kRingDescriptors, true, "Pass Descriptor Ring");
    m_Bindless.Create(Device());

    m_NullSrv = m_StagingHeap.Cpu(2 * kTargetCount);
    m_NullUav = m_StagingHeap.Cpu(2 * kTargetCount + 1);
    m_DepthSrv = m_StagingHeap.Cpu(2 * kTargetCount + 2);
    m_DepthDsv = m_DsvHeap.Cpu(0);
    D3D12_SHADER_RESOURCE_VIEW_DESC srv{};
    srv.Format = DXGI_FORMAT_R16G16B16A16_FLOAT;
    srv.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2D;
    srv.Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING;
    srv.Texture2D = {0, 1, 0, 0};
    Device()->CreateShaderResourceView(nullptr, &srv, m_NullSrv);
    D3D12_UNORDERED_ACCESS_VIEW_DESC uav{};
    uav.Format = DXGI_FORMAT_R16G16B16A16_FLOAT;
    uav.ViewDimension = D3D12_UAV_DIMENSION_TEXTURE2D;
    uav.Texture2D = {};
    Device()->CreateUnorderedAccessView(nullptr, nullptr, &uav, m_NullUav);

    // Neighbouring places, so that the constants name one and the frame's index does the rest.
    const std::uint32_t decals = m_Bindless.AllocateRange(kFramesInFlight);
    const std::uint32_t particles = m_Bindless.AllocateRange(kFramesInFlight);
    m_Shadow.DsvHeap.Create(Device(), D3D12_DESCRIPTOR_HEAP_TYPE_DSV, 1, false, "Shadow Map DSV Heap");
    m_Shadow.Slot = m_Bindless.AllocateRange(1);
    m_LocalShadow.DsvHeap.Create(Device(), D3D12_DESCRIPTOR_HEAP_TYPE_DSV, 1, false, "Local Shadow Atlas DSV Heap");
    m_LocalShadow.AtlasSlot = m_Bindless.AllocateRange(1);
    m_LocalShadow.RecordsSlot = m_Bindless.AllocateRange(kFramesInFlight);
    m_SsaoSlot = m_Bindless.AllocateRange(1);
    m_Occlusion.DescriptorBase = m_Bindless.AllocateRange(19);
    m_Irradiance.ShadowSlot = m_Bindless.AllocateRange(1);
    m_Irradiance.FaceSlots = m_Bindless.AllocateRange(kFramesInFlight);
    m_Irradiance.VolumeSlots = m_Bindless.AllocateRange(IrradianceProbes::kVolumes);
    m_Reflections.ArraySlot = m_Bindless.AllocateRange(1);
    m_Reflections.ShadowSlot = m_Bindless.AllocateRange(1);
    m_Feeds.ShadowSlot = m_Bindless.AllocateRange(1);
    m_Reflections.ListSlots = m_Bindless.AllocateRange(kFramesInFlight);
    m_Ssr.Views.Create(Device(), kViews, 1 + ScreenReflections::kMostLevels, false, "SSR Pyramid Views");
    m_Ssr.HistorySlots = m_Bindless.AllocateRange(2);
    m_Ssr.NormalDepthSlots = m_Bindless.AllocateRange(2);
    m_Ssr.ApplySlots = m_Bindless.AllocateRange(3 * kFramesInFlight);
    m_CausticSlots = m_Bindless.AllocateRange(3 * kFramesInFlight);
    for (std::uint32_t i = 0; i < kFramesInFlight; ++i) {
        m_Frames[i].Index = i;
        m_Frames[i].DecalSlot = decals + i;
        m_Frames[i].ParticleSlot = particles + i;
    }
}

void Renderer::Impl::CreateFrameContexts() {
    ID3D12Device5* device = Device();
    for (FrameContext& frame : m_Frames) {
        D3D_CHECK(
            device->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT, IID_PPV_ARGS(&frame.CommandAllocator)));
        D3D_CHECK(device->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT, IID_PPV_ARGS(&frame.PostAllocator)));
        for (ComPtr<ID3D12CommandAllocator>& allocator : frame.DrawAllocators)
            D3D_CHECK(device->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT, IID_PPV_ARGS(&allocator)));

        frame.ConstantBuffer =
            RHI::CreateUploadBuffer(device, RendererDetail::kFrameConstantsStride, "Frame Constants");
        const D3D12_RANGE noRead{};
        D3D_CHECK(frame.ConstantBuffer->Map(0, &noRead, reinterpret_cast<void**>(&frame.ConstantBufferMapped)));
    }
}

void Renderer::Impl::CreateCommandLists() {
    ID3D12Device5* device = Device();
    const auto create = [device](ComPtr<ID3D12GraphicsCommandList4>& list, const std::string& name) {
        D3D_CHECK(device->CreateCommandList1(0, D3D12_COMMAND_LIST_TYPE_DIRECT, D3D12_COMMAND_LIST_FLAG_NONE,
                                             IID_PPV_ARGS(&list)));
        list->SetName(name.c_str());
    };
    create(m_CommandList, "Main Command List");
    create(m_PostCommandList, "Main Command List 2");
    for (std::uint32_t i = 0; i < kMaxDrawLists; ++i) create(m_DrawLists[i], fmt::format("Draw List {}", i));
    D3D_CHECK(device->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT, IID_PPV_ARGS(&m_UploadAllocator)));
    create(m_UploadList, "Upload Command List");
}

void Renderer::Impl::CreateQueriesAndReadbacks() {
    ID3D12Device5* device = Device();
    D3D12_QUERY_HEAP_DESC queryDesc;
    queryDesc.Type = D3D12_QUERY_HEAP_TYPE_TIMESTAMP;
    queryDesc.Count = kMaxTimestamps * kFramesInFlight;
    D3D_CHECK(device->CreateQueryHeap(&queryDesc, IID_PPV_ARGS(&m_TimestampHeap)));
    m_TimestampHeap->SetName("Timestamp Queries");

    const auto createReadback = [device](std::uint64_t size, const char* name) {
        return RHI::CreateBuffer(device, size, D3D12_HEAP_TYPE_READBACK, D3D12_RESOURCE_FLAG_NONE,
                                 D3D12_RESOURCE_STATE_COPY_DEST, name);
    };
    m_TimestampReadback = createReadback(sizeof(std::uint64_t) * queryDesc.Count, "Timestamp Readback");
    void* mapped = nullptr;
    D3D_CHECK(m_TimestampReadback->Map(0, nullptr, &mapped));
    m_Timestamps = static_cast<const std::uint64_t*>(mapped);
    UINT64 frequency = 1;
    D3D_CHECK(m_Queue->Get()->GetTimestampFrequency(&frequency));
    m_TimestampFrequency = static_cast<double>(frequency);

    for (FrameContext& frame : m_Frames) {
        frame.ExposureReadback = createReadback(256, "Exposure Readback");
        frame.CausticReadback = createReadback(128, "Caustic Hits Readback");
    }
}

/// Without notifications the budget is asked for four times a second all the same.
void Renderer::Impl::RegisterBudgetNotification() {
    ComPtr<IDXGIAdapter3> adapter;
    if (FAILED(m_Device->GetAdapter()->QueryInterface(IID_PPV_ARGS(&adapter)))) return;
    m_BudgetEvent = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    if (m_BudgetEvent &&
        FAILED(adapter->RegisterVideoMemoryBudgetChangeNotificationEvent(m_BudgetEvent, &m_BudgetCookie))) {
        CloseHandle(m_BudgetEvent);
        m_BudgetEvent = nullptr;
    }
}

void Renderer::Impl::RunUpload(const std::function<void(ID3D12GraphicsCommandList4*)>& record) {
    D3D_CHECK(m_UploadAllocator->Reset());
    D3D_CHECK(m_UploadList->Reset(m_UploadAllocator.Get(), nullptr));
    RHI::ResetEventNames(m_UploadList.Get());
    ID3D12DescriptorHeap* heap = m_Bindless.GetHeap();
    m_UploadList->SetDescriptorHeaps(1, &heap);
    record(m_UploadList.Get());
    D3D_CHECK(m_UploadList->Close());
    ID3D12CommandList* list = m_UploadList.Get();
    m_Queue->Get()->ExecuteCommandLists(1, &list);
    WaitForGpu();
}

VideoMemory Renderer::Impl::QueryVideoMemory() const {
    ComPtr<IDXGIAdapter3> adapter;
    DXGI_QUERY_VIDEO_MEMORY_INFO info;
    if (FAILED(m_Device->GetAdapter()->QueryInterface(IID_PPV_ARGS(&adapter))) ||
        FAILED(adapter->QueryVideoMemoryInfo(0, DXGI_MEMORY_SEGMENT_GROUP_LOCAL, &info)))
        return {};
    const std::uint64_t limit = m_Device->GetLimits().VramBudget;
    if (limit) info.Budget = info.Budget ? std::min(limit, info.Budget) : limit;
    return {info.CurrentUsage, info.Budget};
}

} // namespace Engine
