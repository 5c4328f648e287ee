/*
 * Brings a texture into memory ready for the renderer, and encodes a picture only when the cache
 * has no usable result for it. ImportTexture gets the bytes and settles the settings; CookTexture
 * then takes a DDS file as it is, looks in the cache, or decodes, encodes and stores. The cache
 * key comes from content and settings, so a change of either leads to a new entry.
 */
#include "Assets/TextureImport.h"

#include "Assets/DdsFile.h"
#include "Assets/TextureLevels.h"
#include "Core/AssetCache.h"
#include "Core/ContentHash.h"
#include "Core/Files.h"
#include "Platform/Pictures/Picture.h"

#include <chrono>
#include <exception>

namespace Engine {

namespace {

std::uint64_t CacheKey(std::string_view file, const TextureImportSettings& settings) {
    constexpr std::uint64_t kSeed = 0x9E3779B97F4A7C17;
    const std::string text = settings.KeyText();
    const std::uint64_t length = text.size();
    // The length marks where the file ends and the settings begin. Without it, "ab" with "c" would
    // feed the hasher the same bytes as "a" with "bc".
    return ContentHasher(kSeed).Update(file).Update(text).Update(&length, sizeof length).Finish();
}

// An entry that is missing, unreadable or invalid counts as a miss, so CookTexture encodes the
// picture again and writes over the same path.
std::optional<TextureData> ReadCooked(const std::filesystem::path& path) {
    std::optional<TextureData> texture;
    const bool isWhole = AssetCache::Visit(path, [&texture](std::string_view file) { texture = ReadDds(file); });
    return isWhole && texture && texture->IsValid() ? std::move(texture) : std::nullopt;
}

/// How much of the picture the compression kept, in the channels that the format has.
double MeasureQuality(const TextureData& texture, std::span<const std::uint8_t> pixels) {
    // One bit for each channel: 1 is red, 3 is red and green, 15 is all four. Channels that the
    // format lacks come back from decoding as 0 or 255 and would count as loss.
    const unsigned channels = texture.Kind == TextureKind::Bc4 ? 1 : texture.Kind == TextureKind::Bc5 ? 3 : 15;
    return TexturePsnr(pixels, DecodeTextureLevel(texture.Kind, texture.Levels.front()), channels);
}

/// Loads or makes the texture; `stats` gets what only this step knows.
std::optional<TextureData> CookTexture(std::string_view file, const TextureImportSettings& settings,
                                       TextureCookStats& stats, bool measure) {
    // Holds for both early returns below, the DDS file and the cache hit.
    stats.Reused = true;
    if (IsDds(file)) return ReadDds(file, &stats.Error);
    const std::filesystem::path path = AssetCache::PathFor("Textures", CacheKey(file, settings), ".dds");
    if (std::optional<TextureData> cooked = ReadCooked(path)) return cooked;

    stats.Reused = false;
    const std::optional<Platform::Picture> picture = Platform::DecodePicture(file, &stats.Error);
    if (!picture) return std::nullopt;
    TextureData texture = BuildTextureData(picture->Pixels, picture->Width, picture->Height, settings);
    AssetCache::Write(path, WriteDds(texture));
    if (measure) stats.Psnr = MeasureQuality(texture, picture->Pixels);
    return texture;
}

void CountBytes(const TextureData& texture, TextureCookStats& stats) {
    stats.StoredBytes = texture.ByteCount();
    stats.RgbaBytes = 0;
    for (const TextureLevel& level : texture.Levels)
        stats.RgbaBytes += TextureLevelBytes(TextureKind::Rgba8, level.Width, level.Height);
}

} // namespace

std::optional<TextureData> ImportTexture(const std::filesystem::path& path, std::optional<std::string_view> bytes,
                                         TextureCookStats* stats, TextureUsage usage) {
    TextureCookStats ignored;
    TextureCookStats& report = stats ? *stats : ignored;
    // Clears what an earlier import left, so that figures of steps not reached read zero.
    report = {};
    std::optional<std::string> file;
    if (!bytes) {
        file = ReadFile(path);
        if (!file) {
            report.Error = "it can't be read";
            return std::nullopt;
        }
        // A view into `file`, which is declared outside this block so that it lives until the
        // return.
        bytes = *file;
    }
    try {
        const TextureImportSettings settings = ResolveTextureUsage(LoadTextureSettings(path), usage);
        const auto start = std::chrono::steady_clock::now();
        // Only a caller who passes stats pays for the PSNR, which decodes the largest level again;
        // the measured time includes it.
        std::optional<TextureData> texture = CookTexture(*bytes, settings, report, stats != nullptr);
        report.Seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
        if (texture) CountBytes(*texture, report);
        return texture;
    } catch (const std::exception& error) {
        report.Error = error.what();
        return std::nullopt;
    }
}

} // namespace Engine
