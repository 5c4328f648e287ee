#pragma once

#include "Renderer/RenderContext.h"

namespace Engine {

/// Makes the frame's targets, and runs the passes that were declared over them.
class FrameGraph {
public:
    explicit FrameGraph(RenderContext& context);

    /// Takes the size at which the scene is drawn from the output and the settings.
    void FollowOutput();
    /// Makes every target anew, while the GPU is idle. Two passes lay theirs out by the scene's size.
    void CreateTargets(RenderSize ssao, RenderSize ssr);
    /// Whether the targets still fit the render scale, the depth of field and the output that they were made for.
    bool FitsOutput() const;

    /// Begins a frame: passes can name the targets now.
    void DeclareTargets();
    void Execute(FrameContext& frame);
    /// Writes the next frame's graph to a file.
    void RequestDump(const std::filesystem::path& file) { m_DumpPath = file; }

private:
    RenderSize SizeOf(const TargetInfo& info) const;
    void CreateTarget(Target target);
    void RefreshViews(Target target);
    void MeasureMemory();
    void Dump();

    RenderContext& m_Context;
    TransientHeaps m_Heaps;
    RenderSize m_SsaoSize, m_SsrSize;
    float m_AllocatedScale = 0;
    bool m_AllocatedHdr = false, m_AllocatedDepthOfField = false;
    bool m_ErrorsReported = false, m_ReportPending = false;
    std::filesystem::path m_DumpPath;
};

} // namespace Engine
