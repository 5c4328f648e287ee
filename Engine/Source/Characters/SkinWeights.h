#pragma once

#include "Gameplay/Skeleton.h"
#include "View/MeshData.h"

#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {

/// Up to four joints that move a vertex, each with its weight.
using VertexWeights = MeshSkin;

/// How the vertices of one mesh follow the joints of a skeleton that is known by its joints' names.
struct SkinWeights {
    std::string Name;                    ///< Of the mesh; empty for a set from a file.
    std::vector<std::string> JointNames; ///< What the vertices' joint numbers stand for.
    std::vector<VertexWeights> Vertices; ///< In the order of the mesh's parts.
};

/// Reads a ".chwt" file. Nothing, with a message, when it isn't a whole and sound one.
std::optional<SkinWeights> ReadSkinWeightsFile(const std::filesystem::path& path, std::string* error = nullptr);

/// The same weights for the joints of this skeleton. They add up to 1; a vertex without a known joint follows joint 0.
std::vector<VertexWeights> BindSkinWeights(const SkinWeights& weights, const Skeleton& skeleton);

/// A vertex that follows one joint.
inline VertexWeights FollowJoint(int joint) {
    return {{static_cast<std::uint16_t>(joint)}, {1}};
}

} // namespace Engine
