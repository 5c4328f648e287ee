#pragma once

#include "Platform/Fonts/FontFiles.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace Platform {

/// A typeface of the system, drawn glyph by glyph. Its measures are in design units, of which the em has a fixed
/// number.
class FontFace {
public:
    /// How much of each pixel a glyph covers, and where the bitmap lies relative to the pen on the baseline.
    struct Bitmap {
        int Left = 0, Top = 0; ///< The top is negative above the baseline.
        int Width = 0, Height = 0;
        std::vector<std::uint8_t> Coverage; ///< Rows from the top, without gaps.
    };

    /// The installed face nearest in weight (100 to 950) and slant. Null when the family isn't installed; a few
    /// families that come with other systems are served by free ones.
    static std::unique_ptr<FontFace> Open(const std::string& family, int weight = 400, bool italic = false);
    /// Null when the file holds no such face, or no outlines.
    static std::unique_ptr<FontFace> OpenFile(const FontFile& file);
    virtual ~FontFace() = default;

    virtual int GetUnitsPerEm() const = 0;
    virtual int GetAscent() const = 0;
    virtual int GetDescent() const = 0; ///< Positive.
    virtual int GetLineGap() const = 0;

    /// 0 when the face lacks the character.
    virtual std::uint32_t FindGlyph(char32_t character) const = 0;
    virtual int GetAdvance(std::uint32_t glyph) const = 0;
    /// What to add to the first glyph's advance when the second follows.
    virtual int GetKerning(std::uint32_t first, std::uint32_t second) const = 0;
    /// At this many pixels an em. False when there is nothing to draw.
    virtual bool Draw(std::uint32_t glyph, int size, Bitmap& bitmap) = 0;

protected:
    FontFace() = default;
};

} // namespace Platform
