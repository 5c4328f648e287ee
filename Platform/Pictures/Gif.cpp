/*
 * Decodes the first frame of a GIF with giflib into RGBA, at the size of that frame rather than of
 * the canvas. The library pulls its bytes through ReadBytes from a view that shrinks as it is
 * read. FindFrame must come before ReadRows, as it skips to the image and notes the transparent
 * colour on the way.
 */
#include "Platform/Pictures/Formats.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <span>

#include <gif_lib.h>

namespace Platform {

namespace {

struct GifFree {
    void operator()(GifFileType* gif) const { DGifCloseFile(gif, nullptr); }
};

int ReadBytes(GifFileType* gif, GifByteType* target, int count) {
    // UserData is the `rest` of DecodeGif, which is declared before the library's handle and so
    // outlives it.
    auto& rest = *static_cast<std::string_view*>(gif->UserData);
    // At the end of the file fewer bytes are returned than asked for, which the library takes as a
    // read error.
    const std::size_t read = std::min(static_cast<std::size_t>(count), rest.size());
    std::memcpy(target, rest.data(), read);
    rest.remove_prefix(read);
    return static_cast<int>(read);
}

/// Goes on to the first frame. Before it stands which colour is transparent: an index, or -1.
bool FindFrame(GifFileType& gif, int& transparent) {
    GifRecordType record = UNDEFINED_RECORD_TYPE;
    while (DGifGetRecordType(&gif, &record) == GIF_OK && record == EXTENSION_RECORD_TYPE) {
        int kind = 0;
        GifByteType* block = nullptr;
        if (DGifGetExtension(&gif, &kind, &block) != GIF_OK) return false;
        GraphicsControlBlock control;
        // block[0] is the length of the block and the data follows. If several such blocks come,
        // the last valid one counts.
        if (block && kind == GRAPHICS_EXT_FUNC_CODE && DGifExtensionToGCB(block[0], block + 1, &control) == GIF_OK)
            transparent = control.TransparentColor;
        // The remaining blocks have to be drained, or the next record would be read from the
        // middle of this one.
        while (block)
            if (DGifGetExtensionNext(&gif, &block) != GIF_OK) return false;
    }
    return record == IMAGE_DESC_RECORD_TYPE && DGifGetImageDesc(&gif) == GIF_OK;
}

bool ReadRows(GifFileType& gif, int transparent, Picture& picture) {
    struct Pass {
        std::uint32_t First, Step;
    };
    // First row and step of each pass. Ten interlaced rows arrive as 0, 8, then 4, then 2, 6, then
    // 1, 3, 5, 7, 9.
    constexpr Pass kInterlaced[] = {{0, 8}, {4, 8}, {2, 4}, {1, 2}}, kPlain[] = {{0, 1}};
    // The frame's own palette goes before the shared one. An index beyond the palette, or no
    // palette at all, gives black.
    const ColorMapObject* colors = gif.Image.ColorMap ? gif.Image.ColorMap : gif.SColorMap;
    std::vector<GifPixelType> row(picture.Width);
    for (const Pass& pass : gif.Image.Interlace ? std::span<const Pass>(kInterlaced) : kPlain)
        for (std::uint32_t y = pass.First; y < picture.Height; y += pass.Step) {
            if (DGifGetLine(&gif, row.data(), gif.Image.Width) != GIF_OK) return false;
            std::uint8_t* pixel = &picture.Pixels[std::size_t{4} * picture.Width * y];
            for (const int index : row) {
                const GifColorType color =
                    colors && index < colors->ColorCount ? colors->Colors[index] : GifColorType();
                *pixel++ = color.Red;
                *pixel++ = color.Green;
                *pixel++ = color.Blue;
                *pixel++ = index == transparent ? 0 : 255;
            }
        }
    return true;
}

} // namespace

std::optional<Picture> DecodeGif(std::string_view file, std::string& error) {
    int code = 0, transparent = NO_TRANSPARENT_COLOR;
    std::string_view rest = file;
    const std::unique_ptr<GifFileType, GifFree> gif(DGifOpen(&rest, ReadBytes, &code));
    std::optional<Picture> picture(std::in_place);
    if (gif && FindFrame(*gif, transparent)) {
        // Twelve bits are 1.5 bytes, so the limit below is 4096 / 1.5 = 2730.7 pixels a byte,
        // rounded up.
        picture->Width = static_cast<std::uint32_t>(gif->Image.Width);
        picture->Height = static_cast<std::uint32_t>(gif->Image.Height);
        // A code of twelve bits makes 4096 pixels at most.
        if (!CheckSize(picture->Width, picture->Height, file.size() * 2731, error)) return std::nullopt;
        picture->Pixels.resize(std::size_t{4} * picture->Width * picture->Height);
        if (ReadRows(*gif, transparent, *picture)) return picture;
    }
    // Without a handle the reason is in `code`. A file that merely ends without an image sets no
    // error, and the fallback text is used.
    const char* reason = GifErrorString(gif ? gif->Error : code);
    error = reason ? reason : "no picture in the file";
    return std::nullopt;
}

} // namespace Platform
