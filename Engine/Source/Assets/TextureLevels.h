#pragma once

#include "Assets/TextureImportSettings.h"
#include "View/TextureData.h"

#include <cstdint>
#include <span>
#include <vector>

namespace Engine {

/// All levels of an RGBA8 picture in the format that the settings choose. The settings must be settled.
TextureData BuildTextureData(std::span<const std::uint8_t> pixels, std::uint32_t width, std::uint32_t height,
                             const TextureImportSettings& settings);

/// RGBA8 pixels in a texture's format, on all workers.
std::vector<std::uint8_t> EncodeTextureLevel(TextureKind kind, std::span<const std::uint8_t> pixels,
                                             std::uint32_t width, std::uint32_t height);
/// The RGBA8 pixels of a level. Empty when its bytes are too few, or not ours.
std::vector<std::uint8_t> DecodeTextureLevel(TextureKind kind, const TextureLevel& level);

/// How alike two lists of RGBA8 pixels are, in dB, over the channels whose bits are set; 100 when there is no
/// difference.
double TexturePsnr(std::span<const std::uint8_t> a, std::span<const std::uint8_t> b, unsigned channels);

} // namespace Engine
