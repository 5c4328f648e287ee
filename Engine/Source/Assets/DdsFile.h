#pragma once

#include "View/TextureData.h"

#include <optional>
#include <string>
#include <string_view>

namespace Engine {

/// Whether a file says that it is a DDS file.
inline bool IsDds(std::string_view file) {
    return file.starts_with("DDS ");
}

/// A two-dimensional texture of one of our kinds, as it is stored. Nothing for cubes, volumes, other formats and files
/// that are too short; `error` then says why.
std::optional<TextureData> ReadDds(std::string_view file, std::string* error = nullptr);
std::string WriteDds(const TextureData& texture);

} // namespace Engine
