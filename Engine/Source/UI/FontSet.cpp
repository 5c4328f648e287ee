/*
 * Finds the UI's fonts among the installed ones and turns characters into glyphs in a shared
 * atlas, keeping what it finds. AddFont opens a face and hands out an index that the other calls
 * take. Glyph looks in m_Glyphs first, then resolves the character to a face and glyph index,
 * through fallback families if needed, and rasterises it into the atlas. Faces and fonts are only
 * appended, so indices into m_Faces and m_Fonts stay good for the set's life. When the atlas fills
 * up, the glyphs are dropped and the generation goes up.
 */
#include "UI/FontSet.h"

#include "Core/Log.h"
#include "Platform/Fonts/FontFace.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace Engine::UI {

namespace {

/// Where a character comes from that the font itself lacks, in this order.
constexpr const char* kFallbackFamilyNames[] = {
    "Segoe UI",           "Segoe UI Symbol",       "Segoe UI Emoji",  "Segoe UI Historic",
    "Microsoft YaHei UI", "Yu Gothic UI",          "Malgun Gothic",   "Microsoft JhengHei UI",
    "Nirmala UI",         "Leelawadee UI",         "Ebrima",          "Gadugi",
    "Myanmar Text",       "Javanese Text",         "Mongolian Baiti", "Microsoft Himalaya",
    "Microsoft Tai Le",   "Microsoft New Tai Lue", "Sylfaen",         "Cambria Math",
};
// Both are negative, so that one test for a face below 0 covers them. Only kNotLookedUp makes
// Search open the family, so a missing one is tried once per font.
constexpr std::int32_t kNotLookedUp = -1, kNotInstalled = -2;

// Pixels per font unit: with 2048 units to the em and a size of 16, 1/128. The max keeps a face
// that reports 0 units from dividing by zero.
float PerUnit(const Platform::FontFace& face, int size) {
    return static_cast<float>(size) / static_cast<float>(std::max(1, face.GetUnitsPerEm()));
}

} // namespace

// NaN counts as 0 and so becomes 4, as neither clamp nor lround gives a useful result for it.
// Halves round up: 12.5 gives 13.
int FontPixelSize(float size) {
    return static_cast<int>(std::lround(std::clamp(std::isnan(size) ? 0.0f : size, 4.0f, 512.0f)));
}

FontSet::FontSet(TextureSink* sink) : m_Atlas(sink) {
    static_assert(std::size(kFallbackFamilyNames) == kFallbackFamilies);
}

FontSet::~FontSet() = default;

std::uint32_t FontSet::AddFont(std::string_view family, int weight, bool italic) {
    // Compares the family as it was asked for, not the face found, so asking again for a family
    // that was replaced returns the same index without another warning.
    const auto same = std::ranges::find_if(m_Fonts, [&](const Font& font) {
        return font.Family == family && font.Weight == weight && font.Italic == italic;
    });
    if (same != m_Fonts.end()) return static_cast<std::uint32_t>(same - m_Fonts.begin());

    std::int32_t face = FindFace(family, weight, italic);
    if (face < 0) {
        Log(LogLevel::Warn, LogCategory::UI, "Font '{}' isn't installed: using Segoe UI", family);
        face = FindFace("Segoe UI", weight, italic);
        if (face < 0) face = FindFace("Arial", weight, italic);
        if (face < 0) throw std::runtime_error("Neither the UI font, Segoe UI nor Arial is installed.");
    }
    Font& font = m_Fonts.emplace_back();
    font.Family = family;
    font.Weight = weight;
    font.Italic = italic;
    font.Face = face;
    font.Fallbacks.fill(kNotLookedUp);
    return static_cast<std::uint32_t>(m_Fonts.size() - 1);
}

std::int32_t FontSet::FindFace(std::string_view family, int weight, bool italic) {
    std::unique_ptr<Platform::FontFace> face = Platform::FontFace::Open(std::string(family), weight, italic);
    if (!face) return kNotInstalled;
    m_Faces.push_back(std::move(face));
    return static_cast<std::int32_t>(m_Faces.size() - 1);
}

FontMetrics FontSet::Metrics(std::uint32_t font, float size) const {
    const Platform::FontFace& face = *m_Faces[static_cast<std::size_t>(m_Fonts.at(font).Face)];
    const float scale = PerUnit(face, FontPixelSize(size));
    return {static_cast<float>(face.GetAscent()) * scale, static_cast<float>(face.GetDescent()) * scale,
            static_cast<float>(face.GetLineGap()) * scale};
}

// ---- Characters ----

FontSet::ResolvedGlyph FontSet::Resolve(Font& font, char32_t character) {
    const auto [place, isNew] = font.Characters.try_emplace(character);
    // A failed search is kept too, so a character that no family has costs the walk through the
    // fallbacks only once per font.
    if (isNew) place->second = Search(font, character);
    return place->second;
}

FontSet::ResolvedGlyph FontSet::Search(Font& font, char32_t character) {
    const auto in = [&](std::int32_t face) -> std::uint32_t {
        return face < 0 ? 0 : m_Faces[static_cast<std::size_t>(face)]->FindGlyph(character);
    };
    if (const std::uint32_t glyph = in(font.Face)) return {font.Face, glyph};
    for (std::size_t i = 0; i < kFallbackFamilies; ++i) {
        std::int32_t& face = font.Fallbacks[i];
        if (face == kNotLookedUp) face = FindFace(kFallbackFamilyNames[i], font.Weight, font.Italic);
        if (const std::uint32_t glyph = in(face)) {
            ++m_FallbackHits;
            return {face, glyph};
        }
    }
    return {font.Face, 0};
}

const GlyphInfo& FontSet::Glyph(std::uint32_t fontIndex, char32_t character, float size) {
    const int pixels = FontPixelSize(size);
    // Character in bits 0 to 21, pixel size from 22 and font from 42. Sizes that round to the same
    // pixels, such as 15.8 and 16.2, share one entry.
    const std::uint64_t key =
        (character & 0x3FFFFF) | static_cast<std::uint64_t>(pixels) << 22 | static_cast<std::uint64_t>(fontIndex) << 42;
    if (const auto known = m_Glyphs.find(key); known != m_Glyphs.end()) return known->second;

    const ResolvedGlyph glyph = Resolve(m_Fonts.at(fontIndex), character);
    GlyphInfo info;
    if (!Rasterise(glyph, pixels, info)) {
        Log(LogLevel::Info, LogCategory::UI, "Glyph atlas full ({} pages): starting it over", m_Atlas.GetPageCount());
        // The map is cleared along with the atlas, since old entries would point at texels that
        // other glyphs take over. The atlas is full only with all its pages made, so the second
        // try finds an empty page for whatever passed the size check.
        m_Atlas.StartOver();
        m_Glyphs.clear();
        ++m_Generation;
        Rasterise(glyph, pixels, info);
    }
    info.Missing = glyph.Index == 0;
    return m_Glyphs.emplace(key, info).first->second;
}

bool FontSet::Rasterise(const ResolvedGlyph& glyph, int size, GlyphInfo& info) {
    Platform::FontFace& face = *m_Faces[static_cast<std::size_t>(glyph.Face)];
    info = {};
    // Set before drawing, so that a space or an oversized glyph still moves the pen.
    info.Advance = static_cast<float>(face.GetAdvance(glyph.Index)) * PerUnit(face, size);
    if (!face.Draw(glyph.Index, size, m_Bitmap)) return true;

    // No page could ever hold it.
    constexpr int kLargest = GlyphAtlas::kPageSize - 2;
    // Returns true, as false would make Glyph empty the atlas in vain.
    if (m_Bitmap.Width > kLargest || m_Bitmap.Height > kLargest) return true;
    const std::optional<GlyphAtlas::Place> place = m_Atlas.Add(m_Bitmap.Width, m_Bitmap.Height, m_Bitmap.Coverage);
    if (!place) return false;
    info.Left = static_cast<float>(m_Bitmap.Left);
    info.Top = static_cast<float>(m_Bitmap.Top);
    info.Width = static_cast<float>(m_Bitmap.Width);
    info.Height = static_cast<float>(m_Bitmap.Height);
    constexpr float kTexel = 1.0f / GlyphAtlas::kPageSize;
    info.U0 = static_cast<float>(place->X) * kTexel;
    info.V0 = static_cast<float>(place->Y) * kTexel;
    info.U1 = static_cast<float>(place->X + m_Bitmap.Width) * kTexel;
    info.V1 = static_cast<float>(place->Y + m_Bitmap.Height) * kTexel;
    info.Texture = m_Atlas.GetTexture(place->Page);
    return true;
}

float FontSet::Kerning(std::uint32_t fontIndex, char32_t first, char32_t second, float size) {
    Font& font = m_Fonts.at(fontIndex);
    const ResolvedGlyph left = Resolve(font, first), right = Resolve(font, second);
    // Glyph indices mean something only within their own face, so a pair split between a font and
    // its fallback isn't kerned.
    if (left.Face != right.Face || left.Face < 0) return 0;
    const Platform::FontFace& face = *m_Faces[static_cast<std::size_t>(left.Face)];
    // Keyed by face and glyph indices and kept in font units, so one entry serves all sizes.
    const std::uint64_t key =
        static_cast<std::uint64_t>(left.Face) << 32 | (left.Index & 0xFFFF) << 16 | (right.Index & 0xFFFF);
    const auto [place, isNew] = m_Kerning.try_emplace(key);
    if (isNew) place->second = face.GetKerning(left.Index, right.Index);
    return static_cast<float>(place->second) * PerUnit(face, FontPixelSize(size));
}

} // namespace Engine::UI
