#pragma once

#include "Renderer/Culling.h"
#include "Renderer/MeshTable.h"
#include "View/GreyboxPart.h"

namespace Engine {

/// The built-in sphere with fewer triangles, 12 * cells * cells, and how far they are off the finest one's.
struct CoarseSphere {
    MeshShape Shape;
    float Error = 0; ///< Metres, of a sphere 1 m across.
};
CoarseSphere MakeCoarseSphere(int cells);

/// The coarsest form of a part's mesh that is off by no more than so many metres.
inline std::uint32_t ChooseMeshLevel(const MeshTable& meshes, const GreyboxPart& part, float tolerance) {
    auto chosen = static_cast<std::uint32_t>(part.Mesh);
    const std::vector<MeshLevel>& levels = meshes.Entries[chosen].Lods;
    if (levels.empty()) return chosen;
    const float scale = RendererDetail::MaxScale(part.World);
    for (const MeshLevel& level : levels)
        if (level.Error * scale <= tolerance && meshes.IsValid(level.Mesh)) chosen = level.Mesh;
    return chosen;
}

} // namespace Engine
