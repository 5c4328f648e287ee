#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace Platform {

/// The kerning of newer fonts, from their table of glyph positions ("GPOS"), where FreeType doesn't look. Whatever a
/// damaged table says, only its own bytes are read.
class PairKerning {
public:
    PairKerning() = default;
    explicit PairKerning(std::vector<std::uint8_t> table);

    /// What to add to the first glyph's advance when the second follows, in design units.
    int Get(std::uint32_t first, std::uint32_t second) const;

private:
    /// A list of records sorted by the number that each begins with.
    struct Records {
        std::size_t Start = 0, Count = 0, Size = 0;
    };

    std::size_t Number(std::size_t offset) const;
    std::size_t LongNumber(std::size_t offset) const { return Number(offset) << 16 | Number(offset + 2); }
    /// The offset of the last record that doesn't begin above the glyph; 0 when there is none.
    std::size_t FindRecord(const Records& records, std::uint32_t glyph) const;
    /// The glyph's place in a coverage list, or -1.
    int FindCovered(std::size_t coverage, std::uint32_t glyph) const;
    std::size_t FindClass(std::size_t classes, std::uint32_t glyph) const;

    std::vector<std::uint8_t> m_Table;
    std::vector<std::size_t> m_PairLists; ///< Where its lists of pairs begin.
};

} // namespace Platform
