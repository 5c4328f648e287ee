#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

namespace Engine {

/// Stores a picture as a JPEG file: rows of R, G, B, A bytes from the top, `pitch` bytes apart. The quality goes from 0
/// to 1.
bool WriteJpegStill(const std::filesystem::path& path, std::uint32_t width, std::uint32_t height,
                    const std::uint8_t* pixels, std::uint32_t pitch, float quality, std::string* error = nullptr);

} // namespace Engine
