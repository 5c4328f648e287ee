#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Platform {

/// R, G, B, A bytes with straight alpha, rows from the top without gaps.
struct Picture {
    /// Larger sides are refused: nothing could show them.
    static constexpr std::uint32_t kMaxSide = 16384;

    std::uint32_t Width = 0, Height = 0;
    std::vector<std::uint8_t> Pixels;
};

/// Reads a PNG, JPEG, GIF, TIFF or BMP file from memory, its first frame. Colours stay as stored, whatever profile
/// comes with them. Files that are cut short or damaged give nothing, as does everything else; `error` then says why.
std::optional<Picture> DecodePicture(std::string_view file, std::string* error = nullptr);

/// Pixels to be written, wherever they lie.
struct PictureRows {
    std::uint32_t Width = 0, Height = 0;
    const std::uint8_t* Pixels = nullptr; ///< R, G, B, A.
    std::size_t Pitch = 0;                ///< Bytes from one row to the next.
};

/// Writes a PNG file. Speed comes first: screenshots are taken while the game runs.
bool SavePng(const std::filesystem::path& path, const PictureRows& picture, std::string* error = nullptr);
/// The bytes of a JPEG file; alpha is left out. The quality goes from 0 to 1.
std::optional<std::string> EncodeJpeg(const PictureRows& picture, float quality, std::string* error = nullptr);

} // namespace Platform
