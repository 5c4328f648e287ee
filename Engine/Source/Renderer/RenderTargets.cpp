#include "Core/Log.h"
#include "RHI/Resources.h"
#include "Renderer/RendererImpl.h"

#include <cmath>

namespace Engine {

namespace {

constexpr D3D12_RESOURCE_STATES kShaderRead = D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE;

std::uint32_t ScaleSize(std::uint32_t size, float scale) {
    const auto scaled = static_cast<std::uint32_t>(std::lround(static_cast<float>(size) * scale));
    return std::max(2u, scaled & ~1u);
}

} // namespace

RenderSize Renderer::Impl::SizeOf(const TargetInfo& info) const {
    const RenderSize output = m_OutputSize, render = m_AllocatedSize;
    switch (info.Size) {
    case TargetSize::Render:
        return render;
    case TargetSize::Output:
        return {std::max(1u, output.Width >> info.Value), std::max(1u, output.Height >> info.Value)};
    case TargetSize::Fixed:
        return {info.Value, info.Height};
    case TargetSize::RenderTiles:
        return {(render.Width + 15) / 16, (render.Height + 15) / 16};
    case TargetSize::UiOverlay:
        return m_AllocatedHdr ? output : RenderSize{1, 1};
    case TargetSize::Ssao: {
        const RendererDetail::SsaoLayout layout = SsaoTargetLayout();
        return {std::max(1u, layout.Width), std::max(1u, layout.Height)};
    }
    case TargetSize::Ssr: {
        const RendererDetail::SsrLayout layout = SsrTargetLayout();
        return {std::max(1u, layout.Width), std::max(1u, layout.Height)};
    }
    case TargetSize::SsrResult:
        return m_Settings.Ssr.Enabled ? render : RenderSize{1, 1};
    }
    return {1, 1};
}

void Renderer::Impl::CreateRenderTargets() {
    m_AllocatedScale = RenderScale();
    m_AllocatedHdr = m_SwapChain->GetFormat() == RHI::SwapChain::kHdrFormat;
    m_AllocatedSize = {ScaleSize(m_OutputSize.Width, m_AllocatedScale),
                       ScaleSize(m_OutputSize.Height, m_AllocatedScale)};
    m_RenderSize = m_AllocatedSize;

    RetireList released; // The GPU is idle: freed on return.
    m_TransientHeaps.ReleaseAll(released);
    m_EveryTargetSize = 0;
    std::uint32_t renderTargets = 0;
    for (std::uint32_t i = 0; i < kTargetCount; ++i) {
        const auto target = static_cast<Target>(i);
        const TargetInfo& info = GetTargetInfo(target);
        TargetRecord& record = GetTarget(target);
        record = {};
        record.Srv = m_StagingHeap.Cpu(2 * i);
        if (info.RenderTarget) record.Rtv = m_RtvHeap.Cpu(renderTargets++);
        if (info.Flags() & D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS) record.Uav = m_StagingHeap.Cpu(2 * i + 1);
        CreateTarget(target);
    }
    m_Depth.Create(Device(), m_AllocatedSize.Width, m_AllocatedSize.Height, "Depth Buffer", m_DepthDsv, m_DepthSrv);
    m_EveryTargetSize += m_Depth.Size;
    CreateHiZPyramid(m_AllocatedSize.Width, m_AllocatedSize.Height);
    m_Bindless.SetTexture(m_SsaoSlot, GetTarget(Target::Ssao).Resource);
    CreateSsrPyramid();
    const std::uint64_t causticBytes = std::uint64_t{m_AllocatedSize.Width} * m_AllocatedSize.Height * 12 + 128;
    m_CausticBuffer =
        RHI::CreateBuffer(Device(), causticBytes, D3D12_HEAP_TYPE_DEFAULT, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS,
                          D3D12_RESOURCE_STATE_UNORDERED_ACCESS, "Caustic Buffer");
    m_CausticState = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;

    m_TaaHistoryValid = m_PreviousDepthValid = m_ExposureInitialised = false;
    m_HasDenoiseHistory = m_HasSsrHistory = false;
    m_MemoryReportPending = true;
}

void Renderer::Impl::CreateTarget(Target target) {
    const TargetInfo& info = GetTargetInfo(target);
    TargetRecord& record = GetTarget(target);
    const RenderSize size = SizeOf(info);
    record.Width = size.Width;
    record.Height = size.Height;
    record.Size = m_TransientHeaps.AllocationInfo({size.Width, size.Height, info.Format, info.Flags()}).SizeInBytes;
    m_EveryTargetSize += record.Size;
    if (!info.Persistent) return;

    D3D12_HEAP_PROPERTIES heap;
    heap.Type = D3D12_HEAP_TYPE_DEFAULT;
    D3D12_RESOURCE_DESC desc;
    desc.Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE2D;
    desc.Width = size.Width;
    desc.Height = size.Height;
    desc.DepthOrArraySize = 1;
    desc.MipLevels = 1;
    desc.Format = info.Format;
    desc.SampleDesc.Count = 1;
    desc.Flags = info.Flags();
    D3D12_CLEAR_VALUE clear{};
    clear.Format = info.Format;
    D3D_CHECK(Device()->CreateCommittedResource(&heap, D3D12_HEAP_FLAG_NONE, &desc, kShaderRead,
                                                info.RenderTarget ? &clear : nullptr, IID_PPV_ARGS(&record.Owned)));
    record.Owned->SetName(info.Name);
    record.State = kShaderRead;
    record.Resource = record.Owned.Get();
    RefreshViews(target);
}

void Renderer::Impl::RefreshViews(Target target) {
    const TargetRecord& record = GetTarget(target);
    Device()->CreateShaderResourceView(record.Resource, nullptr, record.Srv);
    if (record.Rtv.ptr) Device()->CreateRenderTargetView(record.Resource, nullptr, record.Rtv);
    if (record.Uav.ptr) Device()->CreateUnorderedAccessView(record.Resource, nullptr, nullptr, record.Uav);
}

void Renderer::Impl::Resize(std::uint32_t width, std::uint32_t height) {
    if (width == 0 || height == 0) return;
    WaitForGpu();
    m_SwapChain->Resize(width, height);
    m_OutputSize = {width, height};
    CreateRenderTargets();
    Log(LogLevel::Info, LogCategory::Renderer, "Swap chain resized to {}x{} (scene rendered at {}x{})", width, height,
        m_RenderSize.Width, m_RenderSize.Height);
}

/// The targets follow the settings that their sizes depend on.
void Renderer::Impl::UpdateRenderSize() {
    const float scale = RenderScale();
    const bool hdr = m_SwapChain->GetFormat() == RHI::SwapChain::kHdrFormat;
    const bool sameSsao = std::max(1u, SsaoTargetLayout().Width) == GetTarget(Target::Ssao).Width;
    const bool sameSsr = std::max(1u, SsrTargetLayout().Width) == GetTarget(Target::SsrRaw).Width;
    if (scale == m_AllocatedScale && hdr == m_AllocatedHdr && sameSsao && sameSsr) return;
    WaitForGpu();
    CreateRenderTargets();
    Log(LogLevel::Info, LogCategory::Renderer, "Render scale {:.0f}%{}: the scene renders at {}x{} for {}x{}",
        scale * 100, m_Settings.DynamicResolution.Enabled ? " (dynamic resolution's upper bound)" : "",
        m_AllocatedSize.Width, m_AllocatedSize.Height, m_OutputSize.Width, m_OutputSize.Height);
}

} // namespace Engine
