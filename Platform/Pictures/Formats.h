#pragma once

#include "Platform/Pictures/Picture.h"

// The kinds of files behind Picture.h. A decoder may assume that the file begins as its kind does.
namespace Platform {

std::optional<Picture> DecodePng(std::string_view file, std::string& error);
std::optional<Picture> DecodeJpeg(std::string_view file, std::string& error);
std::optional<Picture> DecodeBmp(std::string_view file, std::string& error);
std::optional<Picture> DecodeGif(std::string_view file, std::string& error);
std::optional<Picture> DecodeTiff(std::string_view file, std::string& error);

/// With the longest sides that we take.
inline constexpr std::uint64_t kMostPixels = std::uint64_t{Picture::kMaxSide} * Picture::kMaxSide;

/// Whether a picture has sides that we take, and no more pixels than its file can hold when every byte makes as many of
/// them as the format allows. So a few bytes never cost gigabytes.
bool CheckSize(std::uint64_t width, std::uint64_t height, std::uint64_t mostPixels, std::string& error);

} // namespace Platform
