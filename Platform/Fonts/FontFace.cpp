#include "Platform/Fonts/FontFace.h"

#include "Platform/Fonts/FontFiles.h"

#include <fcntl.h>
#include <ft2build.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <filesystem>
#include <span>
#include <string_view>

#include FT_FREETYPE_H
#include FT_ADVANCES_H

#define STBTT_STATIC
#define STB_TRUETYPE_IMPLEMENTATION
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-function"
#include <stb_truetype.h>
#pragma GCC diagnostic pop

namespace Platform {

namespace {

/// Free families that stand in for those of other systems, the best first.
struct StandIn {
    std::string_view Family;
    std::array<const char*, 3> Replacements;
};
constexpr StandIn kStandIns[] = {
    {"Segoe UI", {"Open Sans", "Inter", "DejaVu Sans"}},
    {"Arial", {"Liberation Sans", "Inter", "DejaVu Sans"}},
    {"Bahnschrift", {"Roboto Condensed", "Open Sans Condensed", "DejaVu Sans Condensed"}},
    {"Segoe UI Symbol", {"DejaVu Sans", "Symbola"}},
    {"Microsoft YaHei UI", {"Noto Sans CJK SC"}},
    {"Yu Gothic UI", {"Noto Sans CJK JP"}},
    {"Malgun Gothic", {"Noto Sans CJK KR"}},
    {"Microsoft JhengHei UI", {"Noto Sans CJK TC"}},
    {"Cambria Math", {"DejaVu Math TeX Gyre"}},
};

FontFile FindInstalled(const std::string& family, int weight, bool italic) {
    FontFile file = FindInstalledFont(family, weight, italic);
    const auto standIn = std::ranges::find(kStandIns, std::string_view(family), &StandIn::Family);
    if (standIn == std::end(kStandIns)) return file;
    for (const char* replacement : standIn->Replacements) {
        if (!file.Path.empty() || !replacement) break;
        file = FindInstalledFont(replacement, weight, italic);
    }
    return file;
}

/// A file's bytes, read when they are needed.
class MappedFile {
public:
    explicit MappedFile(const std::filesystem::path& path) {
        const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
        if (file < 0) return;
        struct stat facts {};
        if (fstat(file, &facts) == 0 && facts.st_size > 0) {
            const auto size = static_cast<std::size_t>(facts.st_size);
            void* bytes = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file, 0);
            if (bytes != MAP_FAILED) m_Bytes = {static_cast<const unsigned char*>(bytes), size};
        }
        close(file);
    }
    ~MappedFile() {
        if (!m_Bytes.empty()) munmap(const_cast<unsigned char*>(m_Bytes.data()), m_Bytes.size());
    }
    MappedFile(const MappedFile&) = delete;
    MappedFile& operator=(const MappedFile&) = delete;

    std::span<const unsigned char> Bytes() const { return m_Bytes; }

private:
    std::span<const unsigned char> m_Bytes;
};

FT_Library Library() {
    static const FT_Library library = [] {
        FT_Library made = nullptr;
        return FT_Init_FreeType(&made) == 0 ? made : nullptr;
    }();
    return library;
}

class FreeTypeFace : public FontFace {
public:
    explicit FreeTypeFace(const FontFile& file) : m_File(file.Path) {
        const std::span<const unsigned char> bytes = m_File.Bytes();
        if (bytes.empty() || !Library()) return;
        if (FT_New_Memory_Face(Library(), bytes.data(), static_cast<FT_Long>(bytes.size()), file.Index, &m_Face) != 0 ||
            !FT_IS_SCALABLE(m_Face)) {
            return;
        }
        // Newer fonts keep their kerning where FreeType doesn't look.
        if (!FT_HAS_KERNING(m_Face)) {
            const int offset = stbtt_GetFontOffsetForIndex(bytes.data(), file.Index);
            m_HasPairTable = offset >= 0 && stbtt_InitFont(&m_PairTable, bytes.data(), offset) != 0;
        }
        m_IsUsable = true;
    }
    ~FreeTypeFace() override {
        if (m_Face) FT_Done_Face(m_Face);
    }

    bool IsUsable() const { return m_IsUsable; }

    int GetUnitsPerEm() const override { return m_Face->units_per_EM; }
    int GetAscent() const override { return m_Face->ascender; }
    int GetDescent() const override { return -m_Face->descender; }
    int GetLineGap() const override { return std::max(0, m_Face->height - m_Face->ascender + m_Face->descender); }

    std::uint32_t FindGlyph(char32_t character) const override { return FT_Get_Char_Index(m_Face, character); }

    int GetAdvance(std::uint32_t glyph) const override {
        FT_Fixed advance = 0;
        return FT_Get_Advance(m_Face, glyph, FT_LOAD_NO_SCALE, &advance) == 0 ? static_cast<int>(advance) : 0;
    }

    int GetKerning(std::uint32_t first, std::uint32_t second) const override {
        if (m_HasPairTable)
            return stbtt_GetGlyphKernAdvance(&m_PairTable, static_cast<int>(first), static_cast<int>(second));
        FT_Vector kerning{};
        return FT_Get_Kerning(m_Face, first, second, FT_KERNING_UNSCALED, &kerning) == 0 ? static_cast<int>(kerning.x)
                                                                                         : 0;
    }

    bool Draw(std::uint32_t glyph, int size, Bitmap& bitmap) override {
        // Light hinting puts horizontal edges on whole pixels and leaves the widths alone.
        if (FT_Set_Pixel_Sizes(m_Face, 0, static_cast<FT_UInt>(size)) != 0 ||
            FT_Load_Glyph(m_Face, glyph, FT_LOAD_TARGET_LIGHT | FT_LOAD_NO_BITMAP) != 0 ||
            FT_Render_Glyph(m_Face->glyph, FT_RENDER_MODE_NORMAL) != 0) {
            return false;
        }
        const FT_GlyphSlot slot = m_Face->glyph;
        const FT_Bitmap& drawn = slot->bitmap;
        if (drawn.width == 0 || drawn.rows == 0 || drawn.pixel_mode != FT_PIXEL_MODE_GRAY) return false;
        bitmap.Left = slot->bitmap_left;
        bitmap.Top = -slot->bitmap_top;
        bitmap.Width = static_cast<int>(drawn.width);
        bitmap.Height = static_cast<int>(drawn.rows);
        bitmap.Coverage.resize(std::size_t{drawn.width} * drawn.rows);
        for (unsigned row = 0; row < drawn.rows; ++row) {
            std::memcpy(bitmap.Coverage.data() + std::size_t{row} * drawn.width,
                        drawn.buffer + static_cast<std::ptrdiff_t>(row) * drawn.pitch, drawn.width);
        }
        return true;
    }

private:
    MappedFile m_File;
    FT_Face m_Face = nullptr;
    stbtt_fontinfo m_PairTable{};
    bool m_HasPairTable = false, m_IsUsable = false;
};

} // namespace

std::unique_ptr<FontFace> FontFace::Open(const std::string& family, int weight, bool italic) {
    const FontFile file = FindInstalled(family, std::clamp(weight, 100, 950), italic);
    if (file.Path.empty()) return nullptr;
    auto face = std::make_unique<FreeTypeFace>(file);
    if (!face->IsUsable()) return nullptr;
    return face;
}

} // namespace Platform
