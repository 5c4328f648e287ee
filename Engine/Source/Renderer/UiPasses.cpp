/*
 * Adds up to two passes to the frame's graph that draw UI through one UIRenderer: first the
 * game's, then Dear ImGui's debug windows on top. The font atlas is uploaded while the passes are
 * being added, but the windows' triangles are converted and appended only when their pass is
 * recorded, just before that layer is drawn. Both passes share one lambda, which binds either the
 * back buffer or a separate target.
 */
#include "Core/Profile.h"
#include "Renderer/RendererImpl.h"
#include "Renderer/UIRenderer.h"

#include <cmath>
#include <imgui.h>

namespace Engine {

namespace {

/// The debug windows' triangles in the form of the game's UI.
void AppendDebugWindows(UIRenderer& ui, const ImDrawData& data) {
    // All lists are gathered into one set of arrays, so a single Append hands over the whole
    // picture.
    std::vector<UiVertex> vertices;
    std::vector<std::uint32_t> indices;
    std::vector<UiCommand> commands;
    for (int i = 0; i < data.CmdListsCount; ++i) {
        const ImDrawList& list = *data.CmdLists[i];
        // Each list counts its vertices from zero. If 100 vertices came before, index 5 with a
        // VtxOffset of 0 becomes 105.
        const auto firstVertex = static_cast<std::uint32_t>(vertices.size());
        for (const ImDrawVert& vertex : list.VtxBuffer)
            vertices.push_back({vertex.pos.x - data.DisplayPos.x, vertex.pos.y - data.DisplayPos.y, vertex.uv.x,
                                vertex.uv.y, vertex.col});
        for (const ImDrawCmd& command : list.CmdBuffer) {
            const ImVec4& clip = command.ClipRect;
            // Left and top lose their fraction while right and bottom round up, so partly covered
            // pixels stay inside: 10.6 to 20.2 becomes 10 to 21.
            const auto left = static_cast<std::int32_t>(clip.x - data.DisplayPos.x);
            const auto top = static_cast<std::int32_t>(clip.y - data.DisplayPos.y);
            const auto right = static_cast<std::int32_t>(std::ceil(clip.z - data.DisplayPos.x));
            const auto bottom = static_cast<std::int32_t>(std::ceil(clip.w - data.DisplayPos.y));
            // Skipped commands leave their indices out too, which is why a command starts at
            // indices.size() and not at ImGui's own IdxOffset.
            if (left >= right || top >= bottom || command.UserCallback) continue;
            commands.push_back({reinterpret_cast<std::uint64_t>(command.GetTexID()),
                                static_cast<std::uint32_t>(indices.size()), command.ElemCount, left, top, right,
                                bottom});
            // Indices have 16 bits, and long lists several ranges of vertices.
            for (std::uint32_t k = 0; k < command.ElemCount; ++k)
                indices.push_back(firstVertex + command.VtxOffset +
                                  list.IdxBuffer[static_cast<int>(command.IdxOffset + k)]);
        }
    }
    ui.Append(vertices, indices, commands);
}

void UploadDebugFont(UIRenderer& ui) {
    ImFontAtlas& fonts = *ImGui::GetIO().Fonts;
    // A set TexID marks the atlas as uploaded, so later frames return here.
    if (fonts.TexID) return;
    unsigned char* pixels = nullptr;
    int width = 0, height = 0;
    fonts.GetTexDataAsAlpha8(&pixels, &width, &height);
    const std::span bytes(reinterpret_cast<const std::byte*>(pixels), static_cast<std::size_t>(width) * height);
    fonts.SetTexID(reinterpret_cast<ImTextureID>(ui.CreateTexture(static_cast<std::uint32_t>(width),
                                                                  static_cast<std::uint32_t>(height),
                                                                  UiTextureFormat::Coverage8, bytes, "Debug font")));
}

} // namespace

/// The game's UI, then the debug windows, over the back buffer or into a target of their own.
void Renderer::Impl::AddUiPasses(FrameContext& frame, Target target) {
    const ImDrawData* windows = nullptr;
    // ImGui::GetIO needs a context; without one there are no debug windows and the pointer stays
    // null.
    if (ImGui::GetCurrentContext()) {
        UploadDebugFont(*m_Ui);
        // ImGui owns this data and keeps it until its next frame begins, so the graph has to be
        // recorded before that.
        windows = ImGui::GetDrawData();
    }
    const bool overlay = target != Target::None;
    // The frame is captured by reference and must live until the passes are recorded; the other
    // captures are copies.
    const auto record = [this, &frame, target, overlay](ID3D12GraphicsCommandList4* list, UiLayer layer) {
        const D3D12_CPU_DESCRIPTOR_HANDLE view =
            overlay ? m_Context.GetTarget(target).Rtv
                    : m_Context.SwapChain->GetView(m_Context.SwapChain->GetCurrentIndex());
        list->OMSetRenderTargets(1, &view, FALSE, nullptr);
        // Its memory held other targets a moment ago, and the final picture takes whatever is in it.
        constexpr float kNothing[4] = {};
        // Only the game's layer clears, since the debug windows come later and would wipe it out.
        if (overlay && layer == UiLayer::Game) list->ClearRenderTargetView(view, kNothing, 0, nullptr);
        m_Context.BindHeap(m_Context.Heaps.Ui.Get());
        m_Ui->Record(list, frame.Index, layer, m_Context.Targets.Output.Width, m_Context.Targets.Output.Height);
    };
    const std::uint32_t resource = overlay ? m_Context.GraphOf(target) : m_Context.Shared.BackBuffer;

    // A target of its own needs the pass even when the game draws nothing, because this pass
    // clears it.
    if (m_Ui->HasWork() || overlay)
        m_Context.Graph
            .AddPass(
                "Game UI",
                [record](ID3D12GraphicsCommandList4* list) {
                    TraceScope scope("Game UI pass");
                    record(list, UiLayer::Game);
                },
                RenderGraph::Timed)
            .Use(resource, D3D12_RESOURCE_STATE_RENDER_TARGET, overlay ? RenderGraph::Clear : RenderGraph::ReadWrite);
    if (windows && windows->Valid && windows->TotalIdxCount > 0)
        m_Context.Graph
            .AddPass(
                "UI",
                [this, record, windows](ID3D12GraphicsCommandList4* list) {
                    ProfileScope scope("UI");
                    AppendDebugWindows(*m_Ui, *windows);
                    record(list, UiLayer::DebugWindows);
                },
                RenderGraph::Timed)
            .Use(resource, D3D12_RESOURCE_STATE_RENDER_TARGET, RenderGraph::ReadWrite);
}

} // namespace Engine
