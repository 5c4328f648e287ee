/*
 * Packs the state of the lens (drops, splats, frost, fog and effects) into one array of 32-bit
 * words for a shader. BuildItems first asks HasAny whether there is anything to show, then turns
 * the chosen splats and drops into fixed-size items with bounding boxes. It sorts them into a grid
 * of screen tiles, so that each tile lists only the items that may touch it. The array holds, in
 * order, the header, the frost cells, the tile table, the tile entries and the items. Values that
 * aren't finite are filtered out or replaced along most of the way, through SaturateFinite and
 * FiniteOr0.
 */
#include "View/LensLayers.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cctype>
#include <cmath>
#include <numeric>
#include <string>

namespace Engine {

namespace {

constexpr std::uint32_t kTileColumns = 32, kTileRows = 18, kTiles = kTileColumns * kTileRows;
// The shader finds its data by these word positions, so a change here has to be made on its side
// too.
constexpr std::uint32_t kHeaderWords = 32, kItemWords = 12;
constexpr std::uint32_t kMaxFrost = 64;
constexpr std::size_t kMaxSplats = 256;
// Indexed by the quality, from off to high.
constexpr std::array<std::size_t, 4> kMaxDrops{0, 128, 256, 512};

// Written as a plain integer into word 7 of an item, so the order of the names is part of the
// format.
enum ItemKind : std::uint32_t { kDrop, kBead, kSplat, kSmear };

float FiniteOr0(float value) {
    return std::isfinite(value) ? value : 0;
}

// Keeps the bits of the float and doesn't convert its value, so floats and integers can share one
// array.
std::uint32_t Word(float value) {
    return std::bit_cast<std::uint32_t>(value);
}

/// What the shader reads of one item, and the part of the picture that it touches.
struct PackedItem {
    std::array<std::uint32_t, kItemWords> Words{};
    // In parts of the picture, from 0 to 1. They have no defaults: a packer sets them before it
    // calls Include, which only widens them.
    float Left, Top, Right, Bottom;

    void Include(float x, float y, float width, float height) {
        Left = std::min(Left, x - width);
        Right = std::max(Right, x + width);
        Top = std::min(Top, y - height);
        Bottom = std::max(Bottom, y + height);
    }
    /// Calls touch(tile) for each tile under the item, row by row.
    template <typename Touch>
    void ForEachTile(const Touch& touch) const {
        // An item wholly outside must stop here, or the clamping below would put it on the tiles
        // at the edge.
        if (Right < 0 || Bottom < 0 || Left > 1 || Top > 1) return;
        const auto tile = [](float at, std::uint32_t count) {
            const float last = static_cast<float>(count - 1);
            // Clamped before the cast, since converting a float that is out of range is undefined.
            // With 32 columns, 0.5 gives 16, and 1.0 gives 32, held at 31.
            return static_cast<std::uint32_t>(std::clamp(std::floor(at * static_cast<float>(count)), 0.0f, last));
        };
        const std::uint32_t left = tile(Left, kTileColumns), right = tile(Right, kTileColumns);
        for (std::uint32_t row = tile(Top, kTileRows); row <= tile(Bottom, kTileRows); ++row)
            for (std::uint32_t column = left; column <= right; ++column) touch(column + row * kTileColumns);
    }
};

PackedItem PackSplat(const LensSplat& splat, float aspect) {
    PackedItem item;
    // A smeared splat has no drip and is flatter, as the smaller height factor below shows.
    const float drip = splat.Smeared || !std::isfinite(splat.Drip) ? 0 : std::max(0.0f, splat.Drip);
    // Sizes are measured in picture heights, so widths are divided by the aspect to become parts
    // of the width.
    const float width = (splat.Smeared ? 1.9f : 2.1f) * splat.Size / aspect;
    const float height = (splat.Smeared ? 0.5f : 2.1f) * splat.Size;
    item.Left = splat.X - width;
    item.Right = splat.X + width;
    item.Top = splat.Y - height;
    // The box grows downwards only if the drip passes the usual edge. At size 0.1, a drip of 0.3
    // reaches 0.4 below the centre, while one of 0.05 leaves it at 0.21.
    item.Bottom = splat.Y + (splat.Smeared ? height : std::max(splat.Size + drip, height));
    // Assigning the list also zeroes the remaining words, so it has to come before the single
    // writes below.
    item.Words = {Word(splat.X), Word(splat.Y), Word(splat.Size), Word(SaturateFinite(splat.Opacity))};
    item.Words[7] = splat.Smeared ? kSmear : kSplat;
    item.Words[8] = Word(drip);
    item.Words[9] = Word(splat.Shape);
    return item;
}

PackedItem PackDrop(const LensDrop& drop, float aspect) {
    PackedItem item;
    item.Left = item.Right = drop.X;
    item.Top = item.Bottom = drop.Y;
    item.Include(drop.X, drop.Y, drop.Radius / aspect, drop.Radius);

    float endX = drop.X, endY = drop.Y, width = 0, value = 0;
    // Squaring large velocities can overflow to infinity, so the speed is tested again before it
    // is used.
    const float vx = FiniteOr0(drop.VelocityX), vy = FiniteOr0(drop.VelocityY), speed = std::sqrt(vx * vx + vy * vy);
    if (drop.Running && std::isfinite(drop.Trail) && drop.Trail > 0 && std::isfinite(speed) && speed > 0.000001f) {
        // The trail runs against the motion, and the velocity gives only its direction. A drop
        // moving straight down with a trail of 0.2 ends it 0.2 above itself. Without a trail the
        // end stays on the drop with a width of 0.
        endX -= drop.Trail * vx / speed / aspect;
        endY -= drop.Trail * vy / speed;
        width = (drop.Variant ? 0.35f : 0.6f) * drop.Radius;
        value = drop.Variant ? 0.22f : 0.12f;
        item.Include(endX, endY, width / aspect, width);
    }
    item.Words = {Word(drop.X),
                  Word(drop.Y),
                  Word(drop.Radius),
                  Word(SaturateFinite(drop.Opacity)),
                  Word(endX),
                  Word(endY),
                  Word(width),
                  drop.Variant ? kBead : kDrop,
                  0,
                  0,
                  Word(value),
                  0};
    return item;
}

/// The drops that are drawn, in their order; of too many the largest.
std::vector<std::size_t> ChooseDrops(const std::vector<LensDrop>& drops, std::size_t most) {
    std::vector<std::size_t> chosen;
    for (std::size_t i = 0; i < drops.size(); ++i) {
        const LensDrop& drop = drops[i];
        if (std::isfinite(drop.Radius) && drop.Radius > 0 && SaturateFinite(drop.Opacity) > 0 &&
            std::isfinite(drop.X) && std::isfinite(drop.Y))
            chosen.push_back(i);
    }
    if (chosen.size() > most) {
        // Equal radii are decided by the index, so the same list always gives the same choice.
        const auto larger = [&](std::size_t a, std::size_t b) {
            return drops[a].Radius != drops[b].Radius ? drops[a].Radius > drops[b].Radius : a < b;
        };
        // This puts the largest drops first without ordering them, which is cheaper than a full
        // sort. Sorting the kept indices afterwards brings back the order of the list.
        std::nth_element(chosen.begin(), chosen.begin() + static_cast<std::ptrdiff_t>(most), chosen.end(), larger);
        chosen.resize(most);
        std::sort(chosen.begin(), chosen.end());
    }
    return chosen;
}

} // namespace

// The test comes first because std::clamp would pass NaN through. Infinity gives 0 too, not 1.
float SaturateFinite(float value) {
    return std::isfinite(value) ? std::clamp(value, 0.0f, 1.0f) : 0;
}

std::optional<std::uint32_t> ParseLensQuality(std::string_view text) {
    constexpr std::array<std::string_view, 4> kNames{"off", "low", "medium", "high"};
    std::string lower(text);
    // std::tolower is undefined for negative values, which a plain char can hold, hence the cast
    // to unsigned char.
    for (char& c : lower) c = static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
    // Accepts a name in any letter case or its number: "High" and "3" both give 3, while "4" gives
    // nothing.
    for (std::uint32_t i = 0; i < kNames.size(); ++i)
        if (lower == kNames[i] || lower == std::to_string(i)) return i;
    return std::nullopt;
}

bool LensLayers::HasAny() const {
    if (EffectSwitchA || EffectSwitchB) return true;
    for (const float effect : {EffectA, EffectB, EffectC, EffectD})
        if (SaturateFinite(effect) > 0) return true;
    // The switches and effects above count even at a strength of 0. Fog, drops, splats and frost
    // need a positive one.
    if (!std::isfinite(Strength) || Strength <= 0) return false;
    if (SaturateFinite(Fog) > 0) return true;
    if (std::any_of(Drops.begin(), Drops.end(), [](const LensDrop& d) { return d.Radius > 0 && d.Opacity > 0; }) ||
        std::any_of(Splats.begin(), Splats.end(), [](const LensSplat& s) { return s.Size > 0 && s.Opacity > 0; }))
        return true;
    // Multiplied in 64 bits so that large dimensions can't overflow. A grid with fewer cells than
    // it claims counts as no frost.
    const std::uint64_t cells = std::uint64_t{FrostColumns} * FrostRows;
    return cells > 0 && Frost.size() >= cells &&
           std::any_of(Frost.begin(), Frost.begin() + static_cast<std::ptrdiff_t>(cells),
                       [](float cover) { return cover > 0; });
}

bool LensLayers::BuildItems(std::uint32_t quality, std::uint32_t width, std::uint32_t height, float exposure,
                            std::vector<std::uint32_t>& words, LensBuildStats* stats) const {
    // On an early return the caller is left with an empty array and zeroed counts, not with those
    // of the last call.
    words.clear();
    LensBuildStats counts;
    if (stats) *stats = {};
    if (quality == 0 || width == 0 || height == 0 || !HasAny()) return false;
    const float w = static_cast<float>(width), h = static_cast<float>(height), aspect = w / h;

    std::vector<PackedItem> items;
    const std::size_t mostDrops = kMaxDrops[std::min<std::uint32_t>(quality, 3)];
    items.reserve(std::min(mostDrops, Drops.size()) + std::min(kMaxSplats, Splats.size()));
    for (const LensSplat& splat : Splats) {
        // Of too many splats the first usable ones in the list stay, while ChooseDrops keeps the
        // largest drops.
        if (items.size() == kMaxSplats) break;
        if (!std::isfinite(splat.Size) || splat.Size <= 0 || SaturateFinite(splat.Opacity) <= 0 ||
            !std::isfinite(splat.X) || !std::isfinite(splat.Y))
            continue;
        items.push_back(PackSplat(splat, aspect));
    }
    counts.Splats = static_cast<std::uint32_t>(items.size());
    for (const std::size_t drop : ChooseDrops(Drops, mostDrops)) items.push_back(PackDrop(Drops[drop], aspect));
    counts.Drops = static_cast<std::uint32_t>(items.size()) - counts.Splats;

    // How many items lie on each tile, then where each tile's entries begin.
    std::array<std::uint32_t, kTiles> firsts{}, lengths{};
    for (const PackedItem& item : items)
        item.ForEachTile([&](std::uint32_t tile) {
            // The limit is on the total over all tiles. Splats come before drops in the items, so
            // drops are the first to lose entries.
            if (counts.TileEntries < LensBuildStats::kMostTileEntries) {
                ++counts.TileEntries;
                ++lengths[tile];
            } else {
                ++counts.DroppedTileEntries;
            }
        });
    // Each tile begins where the ones before it end: lengths of 2, 0 and 3 give starts of 0, 2 and
    // 2.
    std::exclusive_scan(lengths.begin(), lengths.end(), firsts.begin(), 0u);

    std::uint32_t columns = std::min(FrostColumns, kMaxFrost), rows = std::min(FrostRows, kMaxFrost);
    if (columns == 0 || rows == 0 || Frost.size() < std::uint64_t{FrostColumns} * FrostRows) columns = rows = 0;
    // Offsets count words from the start of the array. Without frost the table starts at 32 and,
    // with two words for each of 576 tiles, the entries at 1184. With 100 entries the items then
    // start at 1284.
    const std::uint32_t tableStart = kHeaderWords + columns * rows;
    const std::uint32_t entryStart = tableStart + 2 * kTiles;
    const std::uint32_t itemStart = entryStart + counts.TileEntries;
    // The list fills the header up to GlassDistance, and the resize below adds zeros for its
    // unused end. An exposure that isn't positive and finite becomes 1.
    words = {kTileColumns,
             kTileRows,
             static_cast<std::uint32_t>(items.size()),
             quality,
             columns,
             rows,
             kHeaderWords,
             tableStart,
             entryStart,
             itemStart,
             (EffectSwitchA ? 1u : 0u) | (EffectSwitchB ? 2u : 0u),
             EffectWord,
             Word(w),
             Word(h),
             Word(1 / w),
             Word(1 / h),
             Word(SaturateFinite(Strength)),
             Word(SaturateFinite(Fog)),
             Word(SaturateFinite(EffectA)),
             Word(SaturateFinite(EffectB)),
             Word(SaturateFinite(EffectC)),
             Word(SaturateFinite(EffectD)),
             Word(FiniteOr0(EffectValue)),
             Word(std::isfinite(exposure) && exposure > 0 ? exposure : 1),
             Word(PictureLeft),
             Word(PictureTop),
             Word(PictureRight),
             Word(PictureBottom),
             Word(GlassDistance)};
    words.resize(itemStart + items.size() * kItemWords);
    for (std::uint32_t row = 0; row < rows; ++row)
        for (std::uint32_t column = 0; column < columns; ++column)
            words[kHeaderWords + column + row * columns] =
                Word(SaturateFinite(Frost[column + std::size_t{row} * FrostColumns]));
    // Has to run before the entries are written, because that pass moves firsts forward.
    for (std::uint32_t tile = 0; tile < kTiles; ++tile) {
        words[tableStart + 2 * tile] = firsts[tile];
        words[tableStart + 2 * tile + 1] = lengths[tile];
    }
    std::uint32_t written = 0;
    for (std::uint32_t i = 0; i < items.size(); ++i)
        items[i].ForEachTile([&](std::uint32_t tile) {
            // This pass visits the tiles in the same order as the count and stops at the same
            // total, so each tile gets exactly the number of entries in its table.
            if (written == counts.TileEntries) return;
            // firsts serves as a write position here. Within a tile the item indices rise, so
            // splats come before drops.
            words[entryStart + firsts[tile]++] = i;
            ++written;
        });
    for (std::size_t i = 0; i < items.size(); ++i)
        std::copy(items[i].Words.begin(), items[i].Words.end(), words.begin() + itemStart + i * kItemWords);

    counts.Words = static_cast<std::uint32_t>(words.size());
    if (stats) *stats = counts;
    return true;
}

} // namespace Engine
