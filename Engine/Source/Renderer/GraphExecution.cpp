#include "Core/Files.h"
#include "Core/Log.h"
#include "Core/Profile.h"
#include "Renderer/RendererImpl.h"

#include <fstream>
#include <stdexcept>

namespace Engine {

namespace {

double ToMegabytes(std::uint64_t bytes) {
    return static_cast<double>(bytes) / 1048576.0;
}

void WriteText(const std::filesystem::path& path, const std::string& text) {
    std::ofstream file(path, std::ios::binary);
    file << text;
    file.close();
    if (!file) throw std::runtime_error(fmt::format("can't write {}", ToUtf8(path)));
}

} // namespace

void Renderer::Impl::ExecuteGraph(FrameContext& frame) {
    {
        TraceScope scope("Render graph compile");
        const bool sound = m_Graph.Compile(
            [this](const RenderGraph::TextureDesc& desc) { return m_TransientHeaps.AllocationInfo(desc); },
            m_TransientHeaps.HasMixedHeaps(), true);
        if (!sound && !m_GraphErrorsReported) {
            for (const std::string& message : m_Graph.GetMessages())
                Log(LogLevel::Error, LogCategory::Renderer, "Render graph: {}", message);
            m_GraphErrorsReported = true;
        }

        m_TransientHeaps.Allocate(m_Graph, frame.Retire);
        for (std::uint32_t i = 0; i < kTargetCount; ++i) {
            TargetRecord& target = m_Targets[i];
            if (GetTargetInfo(static_cast<Target>(i)).Persistent || target.Graph == RenderGraph::kNone) continue;
            ID3D12Resource* placed = m_Graph.GetResources()[target.Graph].Native;
            if (!placed || placed == target.Resource) continue;
            target.Resource = placed;
            RefreshViews(static_cast<Target>(i));
        }
        m_Graph.PlanBarriers(true);
    }
    if (m_MemoryReportPending) ReportTargetMemory();
    if (!m_GraphDumpPath.empty()) DumpGraph();
    m_Graph.Execute(m_CommandList, [this](const char* name) { WriteTimestamp(name); });
}

void Renderer::Impl::ReportTargetMemory() {
    std::uint64_t imported = 0, transient = 0;
    for (const RenderGraph::Resource& resource : m_Graph.GetResources()) {
        if (!resource.Transient)
            imported += resource.Size;
        else if (resource.FirstPass >= 0)
            transient += RHI::AlignUp(resource.Size, 64 * 1024);
    }
    const std::uint64_t heaps = m_TransientHeaps.TotalSize();
    m_MemoryStatistics.Targets = imported + heaps;
    m_MemoryReportPending = false;
    Log(LogLevel::Info, LogCategory::Renderer,
        "Render targets at {}x{} (render {}x{}): {:.0f} MB (persistent {:.0f} MB + transient heaps {:.0f} MB; the "
        "transient targets alone would take {:.0f} MB; every target as its own resource, as before the render graph: "
        "{:.0f} MB)",
        m_OutputSize.Width, m_OutputSize.Height, m_RenderSize.Width, m_RenderSize.Height, ToMegabytes(imported + heaps),
        ToMegabytes(imported), ToMegabytes(heaps), ToMegabytes(transient), ToMegabytes(m_EveryTargetSize));
}

void Renderer::Impl::DumpGraph() {
    const std::filesystem::path path = std::exchange(m_GraphDumpPath, {});
    try {
        if (path.has_parent_path()) std::filesystem::create_directories(path.parent_path());
        WriteText(path, m_Graph.DumpText());
        std::filesystem::path drawing = path;
        drawing.replace_extension(".dot");
        WriteText(drawing, m_Graph.DumpGraphviz());
        Log(LogLevel::Info, LogCategory::Renderer, "Render graph of frame {} written to {} and {}", m_FrameNumber,
            ToUtf8(path), ToUtf8(drawing));
    } catch (const std::exception& error) {
        Log(LogLevel::Error, LogCategory::Renderer, "Render graph dump failed ({}): {}", ToUtf8(path), error.what());
    }
}

// ---- Bindings ----------------------------------------------------------------------------------------------------

void Renderer::Impl::BindHeap(ID3D12DescriptorHeap* heap) {
    if (heap == m_BoundHeap) return;
    m_CommandList->SetDescriptorHeaps(1, &heap);
    m_BoundHeap = heap;
}

void Renderer::Impl::BindMainRootSignature(ID3D12GraphicsCommandList4* list, const FrameContext& frame) {
    if (list == m_CommandList.Get()) {
        BindHeap(m_Bindless.GetHeap());
    } else {
        ID3D12DescriptorHeap* heap = m_Bindless.GetHeap();
        list->SetDescriptorHeaps(1, &heap);
    }
    list->SetGraphicsRootSignature(m_RootSignature.Get());
    list->SetGraphicsRootConstantBufferView(0, frame.ConstantBuffer->GetGPUVirtualAddress());
    if (m_RayTracing) list->SetGraphicsRootShaderResourceView(2, m_Tlas.GetAddress());
    list->SetGraphicsRootShaderResourceView(3, frame.Instances.Address());
    list->SetGraphicsRootDescriptorTable(4, m_Bindless.GetStart());
    list->IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
}

void Renderer::Impl::BindMainCompute(ID3D12GraphicsCommandList4* list, const FrameContext& frame, std::uint32_t table) {
    BindHeap(m_Bindless.GetHeap());
    list->SetComputeRootSignature(m_RootSignature.Get());
    list->SetComputeRootConstantBufferView(0, frame.ConstantBuffer->GetGPUVirtualAddress());
    if (m_RayTracing) list->SetComputeRootShaderResourceView(2, m_Tlas.GetAddress());
    list->SetComputeRootShaderResourceView(3, frame.Instances.Address());
    list->SetComputeRootDescriptorTable(4, m_Bindless.GetStart());
    list->SetComputeRootDescriptorTable(5, m_Bindless.At(table).Gpu);
}

void Renderer::Impl::BindPassRootSignature(bool compute, const FrameContext& frame) {
    BindHeap(m_Ring.Get());
    const D3D12_GPU_VIRTUAL_ADDRESS constants = frame.ConstantBuffer->GetGPUVirtualAddress();
    if (compute) {
        m_CommandList->SetComputeRootSignature(m_PassRootSignature.Get());
        m_CommandList->SetComputeRootConstantBufferView(0, constants);
    } else {
        m_CommandList->SetGraphicsRootSignature(m_PassRootSignature.Get());
        m_CommandList->SetGraphicsRootConstantBufferView(0, constants);
        m_CommandList->IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
    }
}

void Renderer::Impl::BindPassDescriptors(bool compute, std::span<const D3D12_CPU_DESCRIPTOR_HANDLE> reads,
                                         std::span<const D3D12_CPU_DESCRIPTOR_HANDLE> writes) {
    const auto copy = [this](std::span<const D3D12_CPU_DESCRIPTOR_HANDLE> views, std::uint32_t count,
                             D3D12_CPU_DESCRIPTOR_HANDLE empty) {
        if (m_RingCursor + count > m_RingStart + kRingDescriptors)
            throw std::runtime_error("Descriptor ring is full for this frame.");
        const D3D12_GPU_DESCRIPTOR_HANDLE table = m_Ring.At(m_RingCursor).Gpu;
        for (std::uint32_t i = 0; i < count; ++i) {
            const bool given = i < views.size() && views[i].ptr;
            Device()->CopyDescriptorsSimple(1, m_Ring.Cpu(m_RingCursor++), given ? views[i] : empty,
                                            D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
        }
        return table;
    };
    const D3D12_GPU_DESCRIPTOR_HANDLE readTable = copy(reads, kPassReads, m_NullSrv);
    const D3D12_GPU_DESCRIPTOR_HANDLE writeTable = copy(writes, kPassWrites, m_NullUav);
    if (compute) {
        m_CommandList->SetComputeRootDescriptorTable(2, readTable);
        m_CommandList->SetComputeRootDescriptorTable(3, writeTable);
    } else {
        m_CommandList->SetGraphicsRootDescriptorTable(2, readTable);
        m_CommandList->SetGraphicsRootDescriptorTable(3, writeTable);
    }
}

void Renderer::Impl::BindTargets(bool compute, std::span<const Target> reads, std::span<const Target> writes) {
    std::array<D3D12_CPU_DESCRIPTOR_HANDLE, kPassReads> readViews{};
    std::array<D3D12_CPU_DESCRIPTOR_HANDLE, kPassWrites> writeViews{};
    for (std::size_t i = 0; i < reads.size(); ++i)
        if (reads[i] != Target::None) readViews[i] = GetTarget(reads[i]).Srv;
    for (std::size_t i = 0; i < writes.size(); ++i)
        if (writes[i] != Target::None) writeViews[i] = GetTarget(writes[i]).Uav;
    BindPassDescriptors(compute, readViews, writeViews);
}

D3D12_RECT Renderer::Impl::SetViewport(ID3D12GraphicsCommandList4* list, std::uint32_t x, std::uint32_t y,
                                       std::uint32_t width, std::uint32_t height) {
    const D3D12_VIEWPORT viewport{
        static_cast<float>(x), static_cast<float>(y), static_cast<float>(width), static_cast<float>(height), 0, 1};
    const D3D12_RECT scissor{static_cast<INT>(x), static_cast<INT>(y), static_cast<INT>(x + width),
                             static_cast<INT>(y + height)};
    list->RSSetViewports(1, &viewport);
    list->RSSetScissorRects(1, &scissor);
    return scissor;
}

void Renderer::Impl::WriteTimestamp(const char* name) {
    FrameContext& frame = *m_CurrentFrame;
    if (frame.TimestampCount == kMaxTimestamps) return;
    frame.TimestampNames[frame.TimestampCount] = name;
    m_CommandList->EndQuery(m_TimestampHeap.Get(), D3D12_QUERY_TYPE_TIMESTAMP,
                            frame.Index * kMaxTimestamps + frame.TimestampCount++);
}

} // namespace Engine
