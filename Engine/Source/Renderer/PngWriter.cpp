/*
 * Writes an image of four bytes per pixel, blue first, to a PNG file through libpng. WritePng
 * opens the file and lays out the row pointers, and EncodePng does the encoding; failures of
 * either end in CheckD3D12Call. A file that could not be finished is not removed.
 */
#include "Renderer/PngWriter.h"

#include "RHI/Direct3D.h"

#include <csetjmp>
#include <cstdio>
#include <memory>
#include <png.h>
#include <vector>

namespace Engine::RendererDetail {

namespace {

// Closes the file on every way out; unique_ptr does not call it for null.
struct CloseFile {
    void operator()(std::FILE* file) const { std::fclose(file); }
};

/// Kept free of objects with destructors: the library reports mistakes by jumping out.
bool EncodePng(std::FILE* file, std::uint32_t width, std::uint32_t height, png_bytepp rows) {
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    if (!png) return false;
    png_infop info = png_create_info_struct(png);
    // An error in any later call of the library comes back to this point with a nonzero value, so
    // this must precede them.
    if (!info || setjmp(png_jmpbuf(png))) {
        png_destroy_write_struct(&png, &info);
        return false;
    }
    png_init_io(png, file);
    png_set_compression_level(png, 3);
    png_set_IHDR(png, info, width, height, 8, PNG_COLOR_TYPE_RGB_ALPHA, PNG_INTERLACE_NONE,
                 PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    // PNG stores red first; this makes the library swap the channels as it writes.
    png_set_bgr(png);
    png_write_info(png, info);
    png_write_image(png, rows);
    png_write_end(png, info);
    png_destroy_write_struct(&png, &info);
    return true;
}

} // namespace

void WritePng(const std::filesystem::path& path, std::uint32_t width, std::uint32_t height,
              std::span<const std::uint8_t> pixels) {
    const std::unique_ptr<std::FILE, CloseFile> file(std::fopen(path.c_str(), "wb"));
    RHI::CheckD3D12Call(file ? S_OK : E_FAIL, "stream->InitializeFromFilename(path.c_str(), GENERIC_WRITE)", __FILE__,
                        __LINE__);
    std::vector<png_bytep> rows(height);
    // Rows are packed without gaps, so pixels must hold width * height * 4 bytes: at width 100,
    // row 2 begins at byte 800.
    for (std::uint32_t y = 0; y < height; ++y)
        rows[y] = const_cast<png_bytep>(pixels.data() + std::size_t{y} * width * 4);
    // Flushing brings out write errors, such as a full disk, that buffering would hide.
    const bool written = EncodePng(file.get(), width, height, rows.data()) && std::fflush(file.get()) == 0;
    RHI::CheckD3D12Call(written ? S_OK : E_FAIL, "encoder->Commit()", __FILE__, __LINE__);
}

} // namespace Engine::RendererDetail
