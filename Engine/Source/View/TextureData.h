#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace Engine {

enum class TextureKind : std::uint32_t { Rgba8, Bc1, Bc3, Bc4, Bc5, Bc7 };

/// "RGBA8", "BC1" ... ; "?" for no kind.
std::string_view TextureKindName(TextureKind kind);
/// 4x4 blocks in place of single texels.
constexpr bool IsBlockKind(TextureKind kind) {
    return kind != TextureKind::Rgba8;
}
/// Bytes of one level, rows from the top without gaps.
std::uint64_t TextureLevelBytes(TextureKind kind, std::uint32_t width, std::uint32_t height);

struct TextureLevel {
    std::uint32_t Width = 0, Height = 0;
    std::vector<std::uint8_t> Bytes;
};

/// A texture in memory with its levels, the largest first.
struct TextureData {
    static constexpr std::size_t kMaxLevels = 16;

    TextureKind Kind = TextureKind::Rgba8;
    bool Srgb = false;
    std::vector<TextureLevel> Levels;

    /// Whether every level has the size and the bytes that its place in the chain asks for.
    bool IsValid() const;
    std::uint64_t ByteCount() const;
};

/// All levels of an RGBA8 picture down to 1 x 1, averaged in linear light when the picture is sRGB.
std::vector<TextureLevel> GenerateMips(std::span<const std::uint8_t> pixels, std::uint32_t width, std::uint32_t height,
                                       bool srgb);

/// How a texture is kept: whole, or only in the levels that the picture needs and the memory budget allows.
enum class TextureResidency : std::uint8_t { Resident, Streamed };

} // namespace Engine
