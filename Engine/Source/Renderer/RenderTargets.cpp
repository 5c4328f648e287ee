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
    const RenderSize output = m_Context.Targets.Output, render = m_Context.Targets.Allocated;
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
        const RendererDetail::SsaoLayout layout = m_AmbientOcclusion.TargetLayout();
        return {std::max(1u, layout.Width), std::max(1u, layout.Height)};
    }
    case TargetSize::Ssr: {
        const RendererDetail::SsrLayout layout = m_ScreenReflections.TargetLayout();
        return {std::max(1u, layout.Width), std::max(1u, layout.Height)};
    }
    case TargetSize::SsrResult:
        return m_Context.Settings.Ssr.Enabled ? render : RenderSize{1, 1};
    }
    return {1, 1};
}

void Renderer::Impl::CreateRenderTargets() {
    m_AllocatedScale = m_Context.RenderScale();
    m_AllocatedHdr = m_Context.SwapChain->GetFormat() == RHI::SwapChain::kHdrFormat;
    m_Context.Targets.Allocated = {ScaleSize(m_Context.Targets.Output.Width, m_AllocatedScale),
                                   ScaleSize(m_Context.Targets.Output.Height, m_AllocatedScale)};
    m_Context.Targets.Render = m_Context.Targets.Allocated;

    RHI::RetireList released; // The GPU is idle: freed on return.
    m_TransientHeaps.ReleaseAll(released);
    m_Context.Targets.SizeOfAll = 0;
    std::uint32_t renderTargets = 0;
    for (std::uint32_t i = 0; i < kTargetCount; ++i) {
        const auto target = static_cast<Target>(i);
        const TargetInfo& info = GetTargetInfo(target);
        TargetRecord& record = m_Context.GetTarget(target);
        record = {};
        record.Srv = m_Context.Heaps.Staging.Cpu(2 * i);
        if (info.RenderTarget) record.Rtv = m_Context.Heaps.Rtv.Cpu(renderTargets++);
        if (info.Flags() & D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS)
            record.Uav = m_Context.Heaps.Staging.Cpu(2 * i + 1);
        CreateTarget(target);
    }
    m_Context.Targets.Depth.Create(m_Context.Device(), m_Context.Targets.Allocated.Width,
                                   m_Context.Targets.Allocated.Height, "Depth Buffer", m_Context.Targets.DepthDsv,
                                   m_Context.Targets.DepthSrv);
    m_Context.Targets.SizeOfAll += m_Context.Targets.Depth.Size;
    m_OcclusionCulling.CreateHiZ(m_Context.Targets.Allocated.Width, m_Context.Targets.Allocated.Height);
    m_AmbientOcclusion.FollowTargets();
    m_ScreenReflections.CreatePyramid();
    m_Caustics.FollowTargets();

    m_Context.History.HasTaa = m_Context.History.HasDepth = m_Context.History.HasExposure = false;
    m_Context.History.HasDenoise = m_Context.History.HasSsr = false;
    m_MemoryReportPending = true;
}

void Renderer::Impl::CreateTarget(Target target) {
    const TargetInfo& info = GetTargetInfo(target);
    TargetRecord& record = m_Context.GetTarget(target);
    const RenderSize size = SizeOf(info);
    record.Width = size.Width;
    record.Height = size.Height;
    record.Size = m_TransientHeaps.AllocationInfo({size.Width, size.Height, info.Format, info.Flags()}).SizeInBytes;
    m_Context.Targets.SizeOfAll += record.Size;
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
    D3D_CHECK(m_Context.Device()->CreateCommittedResource(&heap, D3D12_HEAP_FLAG_NONE, &desc, kShaderRead,
                                                          info.RenderTarget ? &clear : nullptr,
                                                          IID_PPV_ARGS(&record.Owned)));
    record.Owned->SetName(info.Name);
    record.State = kShaderRead;
    record.Resource = record.Owned.Get();
    RefreshViews(target);
}

void Renderer::Impl::RefreshViews(Target target) {
    const TargetRecord& record = m_Context.GetTarget(target);
    m_Context.Device()->CreateShaderResourceView(record.Resource, nullptr, record.Srv);
    if (record.Rtv.ptr) m_Context.Device()->CreateRenderTargetView(record.Resource, nullptr, record.Rtv);
    if (record.Uav.ptr) m_Context.Device()->CreateUnorderedAccessView(record.Resource, nullptr, nullptr, record.Uav);
}

void Renderer::Impl::Resize(std::uint32_t width, std::uint32_t height) {
    if (width == 0 || height == 0) return;
    m_Context.WaitForGpu();
    m_Context.SwapChain->Resize(width, height);
    m_Context.Targets.Output = {width, height};
    CreateRenderTargets();
    Log(LogLevel::Info, LogCategory::Renderer, "Swap chain resized to {}x{} (scene rendered at {}x{})", width, height,
        m_Context.Targets.Render.Width, m_Context.Targets.Render.Height);
}

/// The targets follow the settings that their sizes depend on.
void Renderer::Impl::UpdateRenderSize() {
    const float scale = m_Context.RenderScale();
    const bool hdr = m_Context.SwapChain->GetFormat() == RHI::SwapChain::kHdrFormat;
    const bool sameSsao =
        std::max(1u, m_AmbientOcclusion.TargetLayout().Width) == m_Context.GetTarget(Target::Ssao).Width;
    const bool sameSsr =
        std::max(1u, m_ScreenReflections.TargetLayout().Width) == m_Context.GetTarget(Target::SsrRaw).Width;
    if (scale == m_AllocatedScale && hdr == m_AllocatedHdr && sameSsao && sameSsr) return;
    m_Context.WaitForGpu();
    CreateRenderTargets();
    Log(LogLevel::Info, LogCategory::Renderer, "Render scale {:.0f}%{}: the scene renders at {}x{} for {}x{}",
        scale * 100, m_Context.Settings.DynamicResolution.Enabled ? " (dynamic resolution's upper bound)" : "",
        m_Context.Targets.Allocated.Width, m_Context.Targets.Allocated.Height, m_Context.Targets.Output.Width,
        m_Context.Targets.Output.Height);
}

} // namespace Engine
