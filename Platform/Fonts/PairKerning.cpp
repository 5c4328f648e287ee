/*
 * Reads pair kerning from the big-endian bytes of a GPOS table. The constructor walks the lookups
 * once and keeps the offsets of the pair lists that change the first glyph's advance; Get then
 * searches those lists in order until one answers. Reads go through Number, which gives 0 past the
 * end, so an empty table simply yields no lists.
 */
#include "Platform/Fonts/PairKerning.h"

#include <algorithm>
#include <bit>

namespace Platform {

namespace {

constexpr std::size_t kPairLookup = 2, kExtensionLookup = 9;
constexpr std::size_t kMostPairLists = 256; // a damaged table could name millions

// The values that a pair list has for a glyph: two offsets, then the advances, each there when its bit is set.
constexpr std::size_t kAdvance = 4, kBeforeAdvance = 3;

// Two bytes for each set bit: format 5 has two bits and takes 4 bytes.
std::size_t SizeOfValues(std::size_t format) {
    return 2 * static_cast<std::size_t>(std::popcount(format));
}

} // namespace

PairKerning::PairKerning(std::vector<std::uint8_t> table) : m_Table(std::move(table)) {
    const std::size_t lookups = Number(8), lookupCount = Number(lookups);
    for (std::size_t i = 0; i < lookupCount; ++i) {
        const std::size_t lookup = lookups + Number(lookups + 2 + 2 * i);
        // The limit holds for all lookups together, so the subtraction can't go below zero.
        const std::size_t count = std::min(Number(lookup + 4), kMostPairLists - m_PairLists.size());
        for (std::size_t j = 0; j < count; ++j) {
            std::size_t type = Number(lookup), list = lookup + Number(lookup + 6 + 2 * j);
            // An extension wraps the real list: it names the true type and a 32-bit offset counted
            // from its own start.
            if (type == kExtensionLookup) {
                type = Number(list + 2);
                list += LongNumber(list + 4);
            }
            // The lists of one lookup share a type, so the others needn't be looked at.
            if (type != kPairLookup) break;
            if (Number(list + 4) & kAdvance) m_PairLists.push_back(list);
        }
    }
}

int PairKerning::Get(std::uint32_t first, std::uint32_t second) const {
    for (const std::size_t list : m_PairLists) {
        const int covered = FindCovered(list + Number(list + 2), first);
        if (covered < 0) continue;

        // Each record holds the values of both glyphs, so both formats count towards its size.
        const std::size_t format = Number(list + 4), valueSize = SizeOfValues(format) + SizeOfValues(Number(list + 6));
        std::size_t values = 0;
        if (Number(list) == 1) {
            // Pairs by glyph.
            const std::size_t pairs = list + Number(list + 10 + 2 * static_cast<std::size_t>(covered));
            const std::size_t pair = FindRecord({pairs + 2, Number(pairs), 2 + valueSize}, second);
            // FindRecord may return a lower neighbour. Without an exact match, a later list may
            // still have the pair.
            if (pair == 0 || Number(pair) != second) continue;
            values = pair + 2;
        } else {
            // Pairs by classes of glyphs.
            const std::size_t row = FindClass(list + Number(list + 8), first);
            const std::size_t column = FindClass(list + Number(list + 10), second);
            if (row >= Number(list + 12) || column >= Number(list + 14)) continue;
            // Rows of fixed-size records: row 2, column 3 of 5 columns with 2-byte values lies at
            // 16 + 13 * 2 = 42.
            values = list + 16 + (row * Number(list + 14) + column) * valueSize;
        }
        // Skips the placements stored before the advance. The number is signed: 0xFFCE means -50.
        return static_cast<std::int16_t>(Number(values + SizeOfValues(format & kBeforeAdvance)));
    }
    return 0;
}

std::size_t PairKerning::Number(std::size_t offset) const {
    return offset + 2 <= m_Table.size() ? std::size_t{m_Table[offset]} << 8 | m_Table[offset + 1] : 0;
}

std::size_t PairKerning::FindRecord(const Records& records, std::uint32_t glyph) const {
    std::size_t low = 0, high = records.Count;
    // Records before low begin at or below the glyph, those from high on above it. With starts 10,
    // 20, 30 and glyph 25, low ends at 2 and the record of 20 is returned.
    while (low < high) {
        const std::size_t middle = (low + high) / 2;
        if (Number(records.Start + middle * records.Size) <= glyph)
            low = middle + 1;
        else
            high = middle;
    }
    return low == 0 ? 0 : records.Start + (low - 1) * records.Size;
}

int PairKerning::FindCovered(std::size_t coverage, std::uint32_t glyph) const {
    const std::size_t count = Number(coverage + 2);
    if (Number(coverage) == 1) {
        const std::size_t place = FindRecord({coverage + 4, count, 2}, glyph);
        return place && Number(place) == glyph ? static_cast<int>((place - coverage - 4) / 2) : -1;
    }
    const std::size_t range = FindRecord({coverage + 4, count, 6}, glyph);
    if (range == 0 || glyph > Number(range + 2)) return -1;
    // A range stores the place of its first glyph: if it begins at glyph 40 with place 12, glyph
    // 43 has place 15.
    return static_cast<int>(Number(range + 4) + glyph - Number(range));
}

std::size_t PairKerning::FindClass(std::size_t classes, std::uint32_t glyph) const {
    // This form is an array of classes from a first glyph on; the other is a list of ranges.
    // Glyphs in neither belong to class 0.
    if (Number(classes) == 1) {
        const std::size_t first = Number(classes + 2);
        return glyph >= first && glyph - first < Number(classes + 4) ? Number(classes + 6 + 2 * (glyph - first)) : 0;
    }
    const std::size_t range = FindRecord({classes + 4, Number(classes + 2), 6}, glyph);
    return range && glyph <= Number(range + 2) ? Number(range + 4) : 0;
}

} // namespace Platform
