/*
 * Picks the decoder for a file by its first bytes, and holds the size check that the PNG and TIFF
 * decoders make before they set aside room for pixels.
 */
#include "Platform/Pictures/Picture.h"

#include "Platform/Pictures/Formats.h"

#include <fmt/format.h>

namespace Platform {

using namespace std::string_view_literals;

// The sides are checked first, so the product stays at or below 16384 * 16384 = 2^28 and can't
// overflow.
bool CheckSize(std::uint64_t width, std::uint64_t height, std::uint64_t mostPixels, std::string& error) {
    if (width == 0 || height == 0 || width > Picture::kMaxSide || height > Picture::kMaxSide)
        error = fmt::format("{} x {} pixels: sides go from 1 to {}", width, height, Picture::kMaxSide);
    else if (width * height > mostPixels)
        error = fmt::format("{} x {} pixels are more than the file can hold", width, height);
    else
        return true;
    return false;
}

std::optional<Picture> DecodePicture(std::string_view file, std::string* error) {
    std::string ignored;
    std::string& reason = error ? *error : ignored;
    if (file.starts_with("\x89PNG\r\n\x1a\n")) return DecodePng(file, reason);
    if (file.starts_with("\xff\xd8\xff")) return DecodeJpeg(file, reason);
    if (file.starts_with("GIF87a") || file.starts_with("GIF89a")) return DecodeGif(file, reason);
    // The sv literals keep the zero byte: as plain C strings these would end at it, and "MM" alone
    // would pass for TIFF.
    if (file.starts_with("II*\0"sv) || file.starts_with("MM\0*"sv)) return DecodeTiff(file, reason);
    if (file.starts_with("BM")) return DecodeBmp(file, reason);
    reason = "no PNG, JPEG, GIF, TIFF or BMP file";
    return std::nullopt;
}

} // namespace Platform
