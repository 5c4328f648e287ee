#pragma once

#include <cstdint>
#include <filesystem>
#include <span>

namespace Engine::RendererDetail {

/// Writes a picture of B, G, R, A bytes, rows from the top. Throws when the file can't be written.
void WritePng(const std::filesystem::path& path, std::uint32_t width, std::uint32_t height,
              std::span<const std::uint8_t> pixels);

} // namespace Engine::RendererDetail
