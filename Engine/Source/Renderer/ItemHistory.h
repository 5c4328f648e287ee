#pragma once

#include "Renderer/MeshTable.h"
#include "View/SceneItems.h"

#include <functional>

namespace Engine {

/// The items of the last frame, and which of this frame's they are: for whatever looks back at single things.
class ItemHistory {
public:
    static constexpr std::uint32_t kNone = 0xFFFFFFFF;

    struct Item {
        std::uint32_t Mesh;
        bool CastsIntoMaps;
        bool Skinned;
        RendererDetail::Bounds Box; ///< Of the mesh, which may be gone by now.
        DirectX::XMFLOAT4X4 World;
    };

    /// Finds this frame's items among those that were kept.
    void Match(const SceneItems& items);
    /// The items as they are now, for the next frame.
    void Keep(const SceneItems& items, const MeshTable& meshes,
              const std::function<bool(const GreyboxPart&)>& castsIntoMaps);

    /// An item's number in the last frame; kNone when it is new or has become another mesh.
    std::uint32_t LastNumber(std::uint32_t item) const { return m_LastNumbers[item]; }
    /// An item as it was; null for the same reasons.
    const Item* Find(std::uint32_t item) const {
        return m_LastNumbers[item] == kNone ? nullptr : &m_Items[m_LastNumbers[item]];
    }
    /// Those that aren't there any more.
    std::span<const Item> GetGone() const { return m_Gone; }

private:
    struct Run : SceneItems::Run {
        std::uint32_t Count = 0;
    };

    static void SortRuns(const SceneItems& items, std::vector<Run>& runs);
    void MatchRun(const Run& run, const Run& last, const SceneItems& items);

    std::vector<Item> m_Items, m_Gone;
    std::vector<Run> m_Runs, m_LastRuns; ///< By owner.
    std::vector<std::uint32_t> m_LastNumbers;
};

} // namespace Engine
