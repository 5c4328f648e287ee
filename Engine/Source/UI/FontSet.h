#pragma once

#include "Platform/Fonts/FontFace.h"
#include "UI/GlyphAtlas.h"

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace Engine::UI {

/// A glyph as it lies in the atlas, in pixels relative to the pen on the baseline. One without a bitmap, such as a
/// space, only has its advance.
struct GlyphInfo {
    float Advance = 0;
    float Left = 0, Top = 0, Width = 0, Height = 0; ///< The top is negative above the baseline.
    float U0 = 0, V0 = 0, U1 = 0, V1 = 0;
    std::uint64_t Texture = 0;
    bool Missing = false; ///< No installed font has the character.
};

/// In pixels.
struct FontMetrics {
    float Ascent = 0, Descent = 0, LineGap = 0;
};

/// A size in whole pixels as the fonts take it: from 4 to 512.
int FontPixelSize(float size);

/// The UI's fonts, found among the system's by family and weight, and their glyphs, drawn when first needed. What a
/// font lacks comes from other families. An index that no font has throws std::out_of_range.
class FontSet {
public:
    explicit FontSet(TextureSink* sink = nullptr);
    ~FontSet();
    FontSet(const FontSet&) = delete;
    FontSet& operator=(const FontSet&) = delete;

    /// The font's index, the same for the same font. A family that isn't installed is replaced by the UI's own.
    std::uint32_t AddFont(std::string_view family, int weight = 400, bool italic = false);

    /// Valid until the generation changes.
    const GlyphInfo& Glyph(std::uint32_t font, char32_t character, float size);
    FontMetrics Metrics(std::uint32_t font, float size) const;
    /// What to add to the first character's advance; negative brings the two closer.
    float Kerning(std::uint32_t font, char32_t first, char32_t second, float size);

    /// Changes when every glyph moved, so that texts have to be laid out again.
    std::uint32_t GetGeneration() const { return m_Generation; }
    GlyphAtlas& GetAtlas() { return m_Atlas; }
    std::uint32_t GetFallbackHits() const { return m_FallbackHits; }

private:
    static constexpr std::size_t kFallbackFamilies = 20;

    struct ResolvedGlyph {
        std::int32_t Face = -1;
        std::uint32_t Index = 0; ///< 0 is the font's sign for a missing character.
    };
    struct Font {
        std::string Family;
        int Weight = 400;
        bool Italic = false;
        std::int32_t Face = -1;
        std::array<std::int32_t, kFallbackFamilies> Fallbacks{};
        std::unordered_map<char32_t, ResolvedGlyph> Characters;
    };

    std::int32_t FindFace(std::string_view family, int weight, bool italic);
    ResolvedGlyph Resolve(Font& font, char32_t character);
    ResolvedGlyph Search(Font& font, char32_t character);
    /// False when the atlas is full.
    bool Rasterise(const ResolvedGlyph& glyph, int size, GlyphInfo& info);

    GlyphAtlas m_Atlas;
    std::vector<std::unique_ptr<Platform::FontFace>> m_Faces;
    std::vector<Font> m_Fonts;
    std::unordered_map<std::uint64_t, GlyphInfo> m_Glyphs;
    std::unordered_map<std::uint64_t, std::int32_t> m_Kerning; ///< In the face's own units.
    Platform::FontFace::Bitmap m_Bitmap;                       ///< Reused.
    std::uint32_t m_Generation = 1;
    std::uint32_t m_FallbackHits = 0;
};

} // namespace Engine::UI
