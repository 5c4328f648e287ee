#pragma once

#include "Core/Json.h"
#include "View/TextureData.h"

#include <cstdint>
#include <filesystem>
#include <span>
#include <string>

namespace Engine {

/// What a texture is used for, as the one who imports it sees it.
enum class TextureUsage : std::int32_t { Color, Normal, Data };

/// How a texture is stored, from the "import" object of its meta file.
struct TextureImportSettings {
    std::string Compression = "auto"; ///< "auto", "none", "bc1", "bc3", "bc4", "bc5" or "bc7".
    bool Srgb = true;                 ///< The colours are encoded for displays.
    bool Mips = true;
    std::string Usage = "auto"; ///< "auto", "color", "normal" or "data".

    /// The format that suits the settings and the RGBA8 pixels. Sizes that blocks don't fill stay uncompressed.
    TextureKind ChooseKind(std::span<const std::uint8_t> pixels, std::uint32_t width, std::uint32_t height) const;
    /// The settings as a part of the cooked texture's key.
    std::string KeyText() const;
};

/// Takes over the members that are there with the right type.
void ReadTextureSettings(const JsonValue& import, TextureImportSettings& settings);
/// From the texture's meta file, which gets the defaults when it has none. An empty path gives the defaults.
TextureImportSettings LoadTextureSettings(const std::filesystem::path& texture);
/// Settles what "auto" left open.
TextureImportSettings ResolveTextureUsage(TextureImportSettings settings, TextureUsage hint);

} // namespace Engine
