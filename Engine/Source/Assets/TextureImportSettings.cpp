/*
 * Decides how a texture is stored. Settings start as defaults, take over what the meta file says,
 * have an open usage settled by the importer's hint, and then choose a format from the pixels.
 * ChooseKind and KeyText look at the usage, so ResolveTextureUsage has to come before them.
 */
#include "Assets/TextureImportSettings.h"

#include "Core/AssetDatabase.h"

#include <fmt/format.h>

namespace Engine {

TextureKind TextureImportSettings::ChooseKind(std::span<const std::uint8_t> pixels, std::uint32_t width,
                                              std::uint32_t height) const {
    // Goes before any format asked for: 300 by 200 divides into blocks of 4 by 4, but 250 leaves a
    // rest of 2 and stays RGBA8.
    if (width % 4 != 0 || height % 4 != 0 || Compression == "none") return TextureKind::Rgba8;
    if (Compression == "bc1") return TextureKind::Bc1;
    if (Compression == "bc3") return TextureKind::Bc3;
    if (Compression == "bc4") return TextureKind::Bc4;
    if (Compression == "bc5") return TextureKind::Bc5;
    if (Compression == "bc7" || Usage == "data") return TextureKind::Bc7;
    // A single texel with alpha 254 is enough for Bc3. Data textures have returned above, whatever
    // their fourth channel holds.
    for (std::size_t alpha = 3; alpha < pixels.size(); alpha += 4)
        if (pixels[alpha] < 255) return TextureKind::Bc3;
    return TextureKind::Bc7;
}

std::string TextureImportSettings::KeyText() const {
    std::string text = fmt::format("compression={} srgb={} mips={}", Compression, Srgb, Mips);
    // "auto" and "color" give the same key; a normal map left on "auto" compression ends as
    // "compression=bc5 srgb=false mips=true usage=normal".
    if (Usage != "auto" && Usage != "color") text += " usage=" + Usage;
    return text;
}

void ReadTextureSettings(const JsonValue& import, TextureImportSettings& settings) {
    GetJsonString(import, "compression", settings.Compression);
    JsonGetBool(import, "srgb", settings.Srgb);
    JsonGetBool(import, "mips", settings.Mips);
    GetJsonString(import, "usage", settings.Usage);
}

TextureImportSettings LoadTextureSettings(const std::filesystem::path& texture) {
    TextureImportSettings settings;
    if (texture.empty()) return settings;
    AssetDatabase& database = AssetDatabase::Get();
    std::optional<AssetMeta> meta = database.LoadMeta(texture, "texture");
    if (!meta) return settings;
    ReadTextureSettings(meta->Import, settings);
    // An object with even one member stays as it was written.
    if (meta->Import.AsObject().empty()) {
        // Written down, so that whoever looks for the settings finds them.
        meta->Import.Set("compression", settings.Compression);
        meta->Import.Set("srgb", settings.Srgb);
        meta->Import.Set("mips", settings.Mips);
        meta->Import.Set("usage", settings.Usage);
        database.WriteMeta(texture, *meta);
    }
    return settings;
}

TextureImportSettings ResolveTextureUsage(TextureImportSettings settings, TextureUsage hint) {
    // A misspelled usage is treated like "auto" and follows the hint.
    if (settings.Usage != "color" && settings.Usage != "normal" && settings.Usage != "data")
        settings.Usage = hint == TextureUsage::Normal ? "normal" : hint == TextureUsage::Data ? "data" : "color";
    // Directions and data are plain numbers, which a conversion from sRGB would bend, so this
    // overrules the meta file.
    if (settings.Usage != "color") settings.Srgb = false;
    if (settings.Usage == "normal" && settings.Compression == "auto") settings.Compression = "bc5";
    return settings;
}

} // namespace Engine
