#include "Platform/Pictures/Picture.h"

#include "Platform/Pictures/Formats.h"

#include <fmt/format.h>

namespace Platform {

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
    reason = "neither a PNG nor a JPEG file";
    return std::nullopt;
}

} // namespace Platform
