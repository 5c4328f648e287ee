/*
 * Reads PNG files from memory and writes them to disk through libpng. Reader and Writer own the
 * library's structures and name Fail as error handler, which stores the message in the caller's
 * string and jumps back to the setjmp in Decode or Encode. Buffers, strings and the file are held
 * by DecodePng and SavePng, outside the functions that are jumped out of, so their destructors
 * still run.
 */
#include "Platform/Pictures/Formats.h"

#include <png.h>
#include <zlib.h>

#include <csetjmp>
#include <cstdio>
#include <cstring>
#include <memory>

namespace Platform {

namespace {

/// The unread rest of a file.
struct Source {
    const char* Bytes;
    std::size_t Left;
};

// Called by libpng for each piece it wants. png_error does not return, so a request beyond the end
// copies nothing.
void ReadBytes(png_structp png, png_bytep target, std::size_t count) {
    auto* source = static_cast<Source*>(png_get_io_ptr(png));
    if (count > source->Left) png_error(png, "the file ends too early");
    std::memcpy(target, source->Bytes, count);
    source->Bytes += count;
    source->Left -= count;
}

// The message is stored first, as nothing here runs after the jump. libpng needs an error handler
// that does not return.
[[noreturn]] void Fail(png_structp png, png_const_charp message) {
    *static_cast<std::string*>(png_get_error_ptr(png)) = message;
    png_longjmp(png, 1);
}

void Ignore(png_structp, png_const_charp) {}

struct Reader {
    explicit Reader(std::string& error)
        : Png(png_create_read_struct(PNG_LIBPNG_VER_STRING, &error, Fail, Ignore)),
          Info(Png ? png_create_info_struct(Png) : nullptr) {}
    ~Reader() { png_destroy_read_struct(&Png, &Info, nullptr); }
    Reader(const Reader&) = delete;
    Reader& operator=(const Reader&) = delete;

    png_structp Png;
    png_infop Info;
};

/// Kept free of objects with destructors: the library reports mistakes by jumping out.
bool Decode(png_structp png, png_infop info, std::size_t fileSize, Picture& picture, std::vector<png_bytep>& rows,
            std::string& error) {
    if (setjmp(png_jmpbuf(png))) return false;
    // Texts and profiles can unpack to far more than the file; only what makes the picture is read.
    png_set_keep_unknown_chunks(png, PNG_HANDLE_CHUNK_NEVER, nullptr, -1);
    png_read_info(png, info);

    // Deflate makes at most 1032 bytes of one.
    const std::uint64_t pixelBits = std::uint64_t{png_get_bit_depth(png, info)} * png_get_channels(png, info);
    picture.Width = png_get_image_width(png, info);
    picture.Height = png_get_image_height(png, info);
    // The size is held against the file's length before memory is taken: 100 bytes of 8-bit RGBA
    // make at most 100 * 1032 * 8 / 32 = 25800 pixels.
    if (!CheckSize(picture.Width, picture.Height, fileSize * 1032 * 8 / pixelBits, error)) return false;
    const std::size_t pitch = std::size_t{4} * picture.Width;
    picture.Pixels.resize(pitch * picture.Height);
    rows.resize(picture.Height);
    for (std::size_t y = 0; y < rows.size(); ++y) rows[y] = &picture.Pixels[y * pitch];

    // Whatever the file holds comes out as four bytes a pixel.
    png_set_expand(png);
    png_set_scale_16(png);
    png_set_gray_to_rgb(png);
    png_set_add_alpha(png, 255, PNG_FILLER_AFTER);
    png_set_interlace_handling(png);
    // Makes the rows the four bytes a pixel that `pitch` counts on, so it has to come after the
    // conversions and before the first row is read.
    png_read_update_info(png, info);
    png_read_image(png, rows.data());
    return true;
}

struct Writer {
    explicit Writer(std::string& error)
        : Png(png_create_write_struct(PNG_LIBPNG_VER_STRING, &error, Fail, Ignore)),
          Info(Png ? png_create_info_struct(Png) : nullptr) {}
    ~Writer() { png_destroy_write_struct(&Png, &Info); }
    Writer(const Writer&) = delete;
    Writer& operator=(const Writer&) = delete;

    png_structp Png;
    png_infop Info;
};

bool Encode(png_structp png, png_infop info, std::FILE* file, const PictureRows& picture) {
    if (setjmp(png_jmpbuf(png))) return false;
    png_init_io(png, file);
    // Each pixel beside the one before, and runs of the same differences: about as small as with every filter tried, in
    // a third of the time.
    png_set_filter(png, PNG_FILTER_TYPE_BASE, PNG_FILTER_SUB);
    png_set_compression_level(png, 1);
    png_set_compression_strategy(png, Z_RLE);
    png_set_IHDR(png, info, picture.Width, picture.Height, 8, PNG_COLOR_TYPE_RGB_ALPHA, PNG_INTERLACE_NONE,
                 PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    png_write_info(png, info);
    // Pitch may be more than four bytes times the width; what lies between rows is passed over.
    for (std::uint32_t y = 0; y < picture.Height; ++y) png_write_row(png, picture.Pixels + y * picture.Pitch);
    png_write_end(png, info);
    return true;
}

} // namespace

std::optional<Picture> DecodePng(std::string_view file, std::string& error) {
    const Reader reader(error);
    if (!reader.Info) return std::nullopt;
    // libpng keeps a pointer to this, so it has to live until Decode is done.
    Source source{file.data(), file.size()};
    png_set_read_fn(reader.Png, &source, ReadBytes);
    std::optional<Picture> picture(std::in_place);
    std::vector<png_bytep> rows;
    if (!Decode(reader.Png, reader.Info, file.size(), *picture, rows, error)) picture.reset();
    return picture;
}

bool SavePng(const std::filesystem::path& path, const PictureRows& picture, std::string* error) {
    std::string reason = "the file can't be written";
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path.c_str(), "wb"), std::fclose);
    if (file) {
        const Writer writer(reason);
        // fflush brings out write errors, such as a full disk, while they can still be reported;
        // fclose runs later and its result is dropped.
        if (writer.Info && Encode(writer.Png, writer.Info, file.get(), picture) && std::fflush(file.get()) == 0)
            return true;
        std::error_code ignored;
        // Only a regular file is removed, so a path that names a device stays.
        if (std::filesystem::is_regular_file(path, ignored)) std::filesystem::remove(path, ignored); // half a picture
    }
    if (error) *error = reason;
    return false;
}

} // namespace Platform
