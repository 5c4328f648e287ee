#pragma once

#include "Assets/ModelData.h"

#include <optional>
#include <string>
#include <string_view>

namespace Engine {

/// A model as the cache keeps it.
std::string WriteModelFile(const ModelData& model);
/// Nothing unless the bytes are a whole model file of this version whose triangles all have their vertices.
std::optional<ModelData> ReadModelFile(std::string_view bytes);

} // namespace Engine
