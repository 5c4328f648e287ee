#pragma once

#include "Renderer/Culling.h"
#include "Renderer/RenderContext.h"

namespace Engine {

/// The items that never move, sorted in space.
struct StaticItems {
    RendererDetail::StaticItemTree Tree;
    std::vector<RendererDetail::Bounds> Bounds;
    std::uint32_t First = 0; ///< In the scene view's list.
    std::uint64_t Version = 0;
};

/// Finds what the camera sees, and how finely each thing must be drawn.
class SceneCulling {
public:
    explicit SceneCulling(RenderContext& context) : m_Context(context) {}

    void Cull(const SceneView& view);
    /// The frame's draws, near ones first.
    const std::vector<CameraDraw>& GetDraws() const { return m_Draws; }
    const StaticItems& GetStaticItems() const { return m_Static; }

private:
    struct LodState {
        std::uint8_t Level = 0, Previous = 0;
        bool Known = false;
        double FadeEnd = 0;
        std::uint32_t Frame = 0; ///< The last one that looked at the item.
    };
    struct CullJob {
        std::vector<CameraDraw> Draws;
        std::uint32_t Candidates = 0, Passed = 0, LowerLod = 0, Fading = 0;
        std::uint64_t Triangles = 0;
    };

    void FollowItems(const SceneView& view);
    void CullStatic(const SceneView& view, std::uint32_t first, std::uint32_t count,
                    const RendererDetail::Frustum& frustum);
    void RefreshStaticLods(const SceneView& view);
    template <typename Call>
    void RunJobs(std::uint32_t count, const Call& cull);
    void CullItem(const SceneView& view, std::uint32_t item, const RendererDetail::Bounds& box, bool visible,
                  CullJob& job);
    void ChooseLod(const MeshEntry& mesh, LodState& state, float scale) const;

    RenderContext& m_Context;
    StaticItems m_Static;
    std::uint32_t m_StaticCursor = 0;
    std::vector<RendererDetail::ItemRange> m_StaticRanges;
    std::vector<std::uint32_t> m_StaticCandidates;
    std::vector<LodState> m_LodStates, m_LastLodStates;
    std::vector<CullJob> m_CullJobs;
    std::vector<CameraDraw> m_Draws;
};

} // namespace Engine
