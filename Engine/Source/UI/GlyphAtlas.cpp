/*
 * Keeps bitmaps in memory copies of its pages and sends what changed to textures through an
 * optional sink. Pack cuts each page into horizontal shelves that fill from left to right, Add
 * copies a bitmap into the place it gets, and Upload sends the rows touched since the last one. A
 * texture of 0 means the page has none, so the sink is used only where it exists, and it must
 * outlive the atlas.
 */
#include "UI/GlyphAtlas.h"

#include <algorithm>
#include <array>

namespace Engine::UI {

// The white block has to be packed first, to land in the corner of page 0 where kWhiteTexel
// expects it: 1/512 of 1024 is 2, the middle of its 4 texels.
GlyphAtlas::GlyphAtlas(TextureSink* sink) : m_Sink(sink) {
    AddPage();
    AddWhiteBlock();
}

GlyphAtlas::~GlyphAtlas() {
    for (const Page& page : m_Pages)
        if (page.Texture != 0) m_Sink->ReleaseTexture(page.Texture);
}

void GlyphAtlas::AddPage() {
    Page& page = m_Pages.emplace_back();
    page.Pixels.resize(std::size_t{kPageSize} * kPageSize);
    if (m_Sink) page.Texture = m_Sink->CreateTexture(kPageSize, kPageSize, "UI Glyph Atlas");
}

/// The block's empty border is white as well, so that filtering at its centre finds nothing else.
void GlyphAtlas::AddWhiteBlock() {
    Pack(2, 2);
    Page& page = m_Pages.front();
    for (std::size_t row = 0; row < 4; ++row) std::fill_n(page.Pixels.begin() + row * kPageSize, 4, 255);
    page.FirstDirtyRow = 0;
    page.LastDirtyRow = std::max(page.LastDirtyRow, 3);
}

std::optional<GlyphAtlas::Place> GlyphAtlas::Pack(int width, int height) {
    const int cellWidth = width + 2, cellHeight = height + 2;
    // Refuses what not even an empty page holds; without this the loop would add pages up to the
    // limit for nothing.
    if (cellWidth > kPageSize || cellHeight > kPageSize) return std::nullopt;
    for (std::size_t index = 0;; ++index) {
        if (index == m_Pages.size()) {
            if (m_Pages.size() == kMaxPages) return std::nullopt;
            AddPage();
        }
        Page& page = m_Pages[index];

        // The lowest shelf that wastes no more than a third.
        Shelf* best = nullptr;
        for (Shelf& shelf : page.Shelves) {
            // A cell 20 high takes shelves from 20 to 28 high (20 + 6 + 2).
            const bool fits = shelf.Height >= cellHeight && shelf.Height <= cellHeight + cellHeight / 3 + 2 &&
                              shelf.UsedWidth + cellWidth <= kPageSize;
            if (fits && (!best || shelf.Height < best->Height)) best = &shelf;
        }
        if (!best && page.ShelfBottom + cellHeight <= kPageSize) {
            best = &page.Shelves.emplace_back(Shelf{page.ShelfBottom, cellHeight, 0});
            page.ShelfBottom += cellHeight;
        }
        if (!best) continue;
        const Place place{index, best->UsedWidth + 1, best->Y + 1};
        best->UsedWidth += cellWidth;
        return place;
    }
}

std::optional<GlyphAtlas::Place> GlyphAtlas::Add(int width, int height, std::span<const std::uint8_t> coverage) {
    const std::optional<Place> place = Pack(width, height);
    if (!place) return std::nullopt;
    // Taken after Pack, which may add a page and so move the others in memory.
    Page& page = m_Pages[place->Page];
    for (int row = 0; row < height; ++row) {
        std::copy_n(coverage.begin() + std::ptrdiff_t{row} * width, width,
                    page.Pixels.begin() + std::ptrdiff_t{place->Y + row} * kPageSize + place->X);
    }
    page.FirstDirtyRow = std::min(page.FirstDirtyRow, place->Y);
    page.LastDirtyRow = std::max(page.LastDirtyRow, place->Y + height - 1);
    return place;
}

void GlyphAtlas::StartOver() {
    for (Page& page : m_Pages) {
        std::ranges::fill(page.Pixels, std::uint8_t{0});
        page.Shelves.clear();
        page.ShelfBottom = 0;
        // Marks the whole page as changed, so that the next upload also wipes the old glyphs from
        // the texture.
        page.FirstDirtyRow = 0;
        page.LastDirtyRow = kPageSize - 1;
    }
    AddWhiteBlock();
}

void GlyphAtlas::Upload() {
    for (Page& page : m_Pages) {
        if (page.FirstDirtyRow > page.LastDirtyRow) continue;
        const auto first = static_cast<std::uint32_t>(page.FirstDirtyRow);
        const auto rows = static_cast<std::uint32_t>(page.LastDirtyRow - page.FirstDirtyRow + 1);
        const std::span changed =
            std::span(page.Pixels).subspan(std::size_t{first} * kPageSize, std::size_t{rows} * kPageSize);
        if (page.Texture != 0)
            m_Sink->UpdateTexture(page.Texture, 0, first, kPageSize, rows, std::as_bytes(changed), kPageSize);
        // First above last stands for nothing to send, and the min and max in Add widen the range
        // correctly from here.
        page.FirstDirtyRow = INT_MAX;
        page.LastDirtyRow = -1;
    }
}

} // namespace Engine::UI
