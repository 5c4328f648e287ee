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
        const bool sound = m_Context.Graph.Compile(
            [this](const RenderGraph::TextureDesc& desc) { return m_TransientHeaps.AllocationInfo(desc); },
            m_TransientHeaps.HasMixedHeaps(), true);
        if (!sound && !m_GraphErrorsReported) {
            for (const std::string& message : m_Context.Graph.GetMessages())
                Log(LogLevel::Error, LogCategory::Renderer, "Render graph: {}", message);
            m_GraphErrorsReported = true;
        }

        m_TransientHeaps.Allocate(m_Context.Graph, frame.Retire);
        for (std::uint32_t i = 0; i < kTargetCount; ++i) {
            TargetRecord& target = m_Context.Targets.Records[i];
            if (GetTargetInfo(static_cast<Target>(i)).Persistent || target.Graph == RenderGraph::kNone) continue;
            ID3D12Resource* placed = m_Context.Graph.GetResources()[target.Graph].Native;
            if (!placed || placed == target.Resource) continue;
            target.Resource = placed;
            RefreshViews(static_cast<Target>(i));
        }
        m_Context.Graph.PlanBarriers(true);
    }
    if (m_MemoryReportPending) ReportTargetMemory();
    if (!m_GraphDumpPath.empty()) DumpGraph();
    m_Context.Graph.Execute(m_Context.Commands.List, [this](const char* name) { m_Context.WriteTimestamp(name); });
}

void Renderer::Impl::ReportTargetMemory() {
    std::uint64_t imported = 0, transient = 0;
    for (const RenderGraph::Resource& resource : m_Context.Graph.GetResources()) {
        if (!resource.Transient)
            imported += resource.Size;
        else if (resource.FirstPass >= 0)
            transient += RHI::AlignUp(resource.Size, 64 * 1024);
    }
    const std::uint64_t heaps = m_TransientHeaps.TotalSize();
    m_Context.Memory.Targets = imported + heaps;
    m_MemoryReportPending = false;
    Log(LogLevel::Info, LogCategory::Renderer,
        "Render targets at {}x{} (render {}x{}): {:.0f} MB (persistent {:.0f} MB + transient heaps {:.0f} MB; the "
        "transient targets alone would take {:.0f} MB; every target as its own resource, as before the render graph: "
        "{:.0f} MB)",
        m_Context.Targets.Output.Width, m_Context.Targets.Output.Height, m_Context.Targets.Render.Width,
        m_Context.Targets.Render.Height, ToMegabytes(imported + heaps), ToMegabytes(imported), ToMegabytes(heaps),
        ToMegabytes(transient), ToMegabytes(m_Context.Targets.SizeOfAll));
}

void Renderer::Impl::DumpGraph() {
    const std::filesystem::path path = std::exchange(m_GraphDumpPath, {});
    try {
        if (path.has_parent_path()) std::filesystem::create_directories(path.parent_path());
        WriteText(path, m_Context.Graph.DumpText());
        std::filesystem::path drawing = path;
        drawing.replace_extension(".dot");
        WriteText(drawing, m_Context.Graph.DumpGraphviz());
        Log(LogLevel::Info, LogCategory::Renderer, "Render graph of frame {} written to {} and {}",
            m_Context.FrameNumber, ToUtf8(path), ToUtf8(drawing));
    } catch (const std::exception& error) {
        Log(LogLevel::Error, LogCategory::Renderer, "Render graph dump failed ({}): {}", ToUtf8(path), error.what());
    }
}

} // namespace Engine
