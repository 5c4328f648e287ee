/*
 * Opens scalable fonts through FreeType and supplies their measures, kerning and drawn glyphs.
 * Open looks a family up with FindInstalledFont, and OpenFile wraps the file found in a
 * FreeTypeFace. It hands that object out only when it is usable, so the getters and Draw read
 * m_Face without a null check. Measures stay in design units, and the pixel size matters to Draw
 * alone. The faces share one FreeType library.
 */
#include "Platform/Fonts/FontFace.h"

#include "Platform/Fonts/PairKerning.h"

#include <ft2build.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>

#include FT_FREETYPE_H
#include FT_ADVANCES_H
#include FT_TRUETYPE_TABLES_H
#include FT_TRUETYPE_TAGS_H

namespace Platform {

namespace {

/// Free families that stand in for those of other systems, the best first.
struct StandIn {
    std::string_view Family;
    // With fewer than three names the rest are null, which Open has to skip.
    std::array<const char*, 3> Replacements;
};
constexpr StandIn kStandIns[] = {
    {"Segoe UI", {"Open Sans", "Inter", "DejaVu Sans"}},
    {"Arial", {"Liberation Sans", "Inter", "DejaVu Sans"}},
    {"Bahnschrift", {"Roboto Condensed", "Open Sans Condensed", "DejaVu Sans Condensed"}},
    {"Segoe UI Symbol", {"DejaVu Sans", "Symbola"}},
    {"Microsoft YaHei UI", {"Noto Sans CJK SC", "WenQuanYi Micro Hei"}},
    {"Yu Gothic UI", {"Noto Sans CJK JP", "WenQuanYi Micro Hei"}},
    {"Malgun Gothic", {"Noto Sans CJK KR", "WenQuanYi Micro Hei"}},
    {"Microsoft JhengHei UI", {"Noto Sans CJK TC", "WenQuanYi Micro Hei"}},
    {"Cambria Math", {"DejaVu Math TeX Gyre"}},
};

/// No letter of a sound font is larger, in pixels.
constexpr FT_Pos kLargestGlyph = 2048;

// Made on the first call and kept until the process ends. After a failed start it stays null, and
// no face can be opened.
FT_Library Library() {
    static const FT_Library library = [] {
        FT_Library made = nullptr;
        return FT_Init_FreeType(&made) == 0 ? made : nullptr;
    }();
    return library;
}

// Asks twice: without a buffer FreeType only reports the size, then it fills the table. An empty
// result leaves PairKerning without lists, so its Get returns 0.
std::vector<std::uint8_t> ReadTable(FT_Face face, FT_ULong tag) {
    FT_ULong size = 0;
    if (FT_Load_Sfnt_Table(face, tag, 0, nullptr, &size) != 0) return {};
    std::vector<std::uint8_t> table(size);
    if (FT_Load_Sfnt_Table(face, tag, 0, table.data(), &size) != 0) return {};
    return table;
}

class FreeTypeFace : public FontFace {
public:
    explicit FreeTypeFace(const FontFile& file) {
        // Leaving early keeps m_IsUsable false, and OpenFile then drops the object.
        if (!Library() || FT_New_Face(Library(), file.Path.c_str(), file.Index, &m_Face) != 0) return;
        m_IsUsable = FT_IS_SCALABLE(m_Face);
        // GetKerning makes the same test, so the GPOS table is read only for faces that will ask
        // it.
        if (!FT_HAS_KERNING(m_Face)) m_PairKerning = PairKerning(ReadTable(m_Face, TTAG_GPOS));
    }
    ~FreeTypeFace() override {
        if (m_Face) FT_Done_Face(m_Face);
    }

    bool IsUsable() const { return m_IsUsable; }

    int GetUnitsPerEm() const override { return m_Face->units_per_EM; }
    int GetAscent() const override { return m_Face->ascender; }
    // FreeType's descender is negative below the baseline: -400 becomes 400.
    int GetDescent() const override { return -m_Face->descender; }
    // What the line height leaves after ascent and descent: 2400 - 1900 - 400 = 100. A smaller
    // height gives 0 instead of a negative gap.
    int GetLineGap() const override { return std::max(0, m_Face->height - m_Face->ascender + m_Face->descender); }

    std::uint32_t FindGlyph(char32_t character) const override { return FT_Get_Char_Index(m_Face, character); }

    int GetAdvance(std::uint32_t glyph) const override {
        FT_Fixed advance = 0;
        // Without scaling the advance comes in design units instead of 16.16 fixed point, so a
        // plain cast is enough.
        return FT_Get_Advance(m_Face, glyph, FT_LOAD_NO_SCALE, &advance) == 0 ? static_cast<int>(advance) : 0;
    }

    int GetKerning(std::uint32_t first, std::uint32_t second) const override {
        if (!FT_HAS_KERNING(m_Face)) return m_PairKerning.Get(first, second);
        FT_Vector kerning{};
        return FT_Get_Kerning(m_Face, first, second, FT_KERNING_UNSCALED, &kerning) == 0 ? static_cast<int>(kerning.x)
                                                                                         : 0;
    }

    bool Draw(std::uint32_t glyph, int size, Bitmap& bitmap) override {
        // Light hinting puts horizontal edges on whole pixels and leaves the widths alone.
        if (FT_Set_Pixel_Sizes(m_Face, 0, static_cast<FT_UInt>(size)) != 0 ||
            FT_Load_Glyph(m_Face, glyph, FT_LOAD_TARGET_LIGHT | FT_LOAD_NO_BITMAP) != 0) {
            return false;
        }
        // The slot belongs to the face and the next load overwrites it, which is why the pixels
        // are copied out below.
        const FT_GlyphSlot slot = m_Face->glyph;
        // Metrics are in 64ths of a pixel, so the limit is 2048 * 64 = 131072. Checking before
        // rendering avoids making a huge bitmap.
        if (slot->metrics.width > kLargestGlyph * 64 || slot->metrics.height > kLargestGlyph * 64 ||
            FT_Render_Glyph(slot, FT_RENDER_MODE_NORMAL) != 0) {
            return false;
        }
        const FT_Bitmap& drawn = slot->bitmap;
        // A space ends here, having no pixels; the caller's bitmap is left as it was.
        if (drawn.width == 0 || drawn.rows == 0 || drawn.pixel_mode != FT_PIXEL_MODE_GRAY) return false;
        bitmap.Left = slot->bitmap_left;
        // FreeType counts the top upwards from the baseline, so 20 becomes -20.
        bitmap.Top = -slot->bitmap_top;
        bitmap.Width = static_cast<int>(drawn.width);
        bitmap.Height = static_cast<int>(drawn.rows);
        bitmap.Coverage.resize(std::size_t{drawn.width} * drawn.rows);
        for (unsigned row = 0; row < drawn.rows; ++row) {
            // FreeType's rows may be padded to a pitch beyond their width; copying row by row
            // drops the padding.
            std::memcpy(bitmap.Coverage.data() + std::size_t{row} * drawn.width,
                        drawn.buffer + static_cast<std::ptrdiff_t>(row) * drawn.pitch, drawn.width);
        }
        return true;
    }

private:
    FT_Face m_Face = nullptr;
    PairKerning m_PairKerning; ///< Of a face whose kerning FreeType doesn't read.
    bool m_IsUsable = false;
};

} // namespace

std::unique_ptr<FontFace> FontFace::Open(const std::string& family, int weight, bool italic) {
    const auto open = [&](const char* name) {
        return OpenFile(FindInstalledFont(name, std::clamp(weight, 100, 950), italic));
    };
    std::unique_ptr<FontFace> face = open(family.c_str());
    // Compared by exact spelling, letter case included.
    const auto standIn = std::ranges::find(kStandIns, std::string_view(family), &StandIn::Family);
    if (standIn == std::end(kStandIns)) return face;
    // Stops opening once a face is found: "Arial" gives Inter when neither Arial nor Liberation
    // Sans can be opened.
    for (const char* replacement : standIn->Replacements)
        if (!face && replacement) face = open(replacement);
    return face;
}

std::unique_ptr<FontFace> FontFace::OpenFile(const FontFile& file) {
    if (file.Path.empty()) return nullptr;
    auto face = std::make_unique<FreeTypeFace>(file);
    if (!face->IsUsable()) return nullptr;
    return face;
}

} // namespace Platform
