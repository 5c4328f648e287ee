#pragma once

#include "Assets/TextureImportSettings.h"
#include "View/TextureData.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace Engine {

/// What an import cost and brought.
struct TextureCookStats {
    bool Reused = false; ///< Nothing was encoded: the texture came from the cache, or was stored ready for use.
    double Seconds = 0;
    std::uint64_t StoredBytes = 0; ///< Of all levels.
    std::uint64_t RgbaBytes = 0;   ///< Of all levels, had they not been compressed.
    double Psnr = 0;               ///< Of the largest level against the picture, in dB; only when it was encoded now.
    std::string Error;             ///< Why there is no texture.
};

/// Loads a texture from a PNG, JPEG or DDS file, compressed and with its smaller levels. Pictures are encoded once and
/// then come from the cache. `bytes` are the file's, when the caller has them; pictures inside other files have no
/// path. Nothing for a file that can't be read. Safe to call from any thread.
std::optional<TextureData> ImportTexture(const std::filesystem::path& path, std::optional<std::string_view> bytes = {},
                                         TextureCookStats* stats = nullptr, TextureUsage usage = TextureUsage::Color);

} // namespace Engine
