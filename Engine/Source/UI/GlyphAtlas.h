#pragma once

#include "UI/Output.h"

#include <climits>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace Engine::UI {

/// Packs small coverage bitmaps onto a few large pages. Page 0 begins with a white block, from which solid shapes take
/// their colour, so that they share draw commands with text.
class GlyphAtlas {
public:
    static constexpr int kPageSize = 1024;
    static constexpr std::size_t kMaxPages = 8;
    /// The centre of the white block on page 0.
    static constexpr float kWhiteTexel = 1.0f / 512;

    struct Place {
        std::size_t Page = 0;
        int X = 0, Y = 0;
    };

    /// Without a sink, the pages have no textures.
    explicit GlyphAtlas(TextureSink* sink);
    ~GlyphAtlas();
    GlyphAtlas(const GlyphAtlas&) = delete;
    GlyphAtlas& operator=(const GlyphAtlas&) = delete;

    /// Copies a bitmap into the atlas; nothing when it is full.
    std::optional<Place> Add(int width, int height, std::span<const std::uint8_t> coverage);
    /// Empties every page but keeps the textures.
    void StartOver();
    /// Sends the rows that changed since the last upload.
    void Upload();

    std::size_t GetPageCount() const { return m_Pages.size(); }
    std::uint64_t GetTexture(std::size_t page) const { return m_Pages[page].Texture; }
    std::span<const std::uint8_t> GetPixels(std::size_t page) const { return m_Pages[page].Pixels; }

private:
    struct Shelf {
        int Y = 0, Height = 0, UsedWidth = 0;
    };
    struct Page {
        std::uint64_t Texture = 0;
        std::vector<std::uint8_t> Pixels;
        std::vector<Shelf> Shelves;
        int ShelfBottom = 0; ///< Where the next shelf begins.
        int FirstDirtyRow = INT_MAX, LastDirtyRow = -1;
    };

    void AddPage();
    void AddWhiteBlock();
    std::optional<Place> Pack(int width, int height);

    TextureSink* m_Sink;
    std::vector<Page> m_Pages;
};

} // namespace Engine::UI
