/*
 * Reads and writes JPEG files with libjpeg, whose errors leave by longjmp instead of returning.
 * DecodeJpeg and EncodeJpeg therefore create the objects that own memory, and pass them to Decode
 * and Encode, which set the jump target before their first library call. On an error control comes
 * back there, the functions return false, and the owners clean up in their callers as usual.
 */
#include "Platform/Pictures/Formats.h"

#include <algorithm>
#include <cmath>
#include <csetjmp>
#include <cstdio>
#include <utility>

#include <jpeglib.h>

#include <jerror.h>

namespace Platform {

namespace {

/// The library's errors and warnings, and the way out of it.
struct Errors {
    Errors() {
        // Fills in the default handlers first, so the two below must be replaced afterwards. The
        // default error_exit would end the process.
        jpeg_std_error(&Base);
        Base.error_exit = [](j_common_ptr info) {
            auto* errors = reinterpret_cast<Errors*>(info->err);
            info->err->format_message(info, errors->Message);
            std::longjmp(errors->Out, 1);
        };
        Base.emit_message = [](j_common_ptr info, int level) {
            // Levels from 0 up are mere traces. Warnings other than the three below are ignored,
            // and decoding goes on.
            if (level >= 0) return;
            // The library would go on and fill what is missing with grey.
            const int code = info->err->msg_code;
            if (code == JWRN_HIT_MARKER || code == JWRN_HUFF_BAD_CODE || code == JWRN_MUST_RESYNC)
                info->err->error_exit(info);
        };
    }

    jpeg_error_mgr Base{}; ///< First, so that the library's pointer to it leads to the rest.
    std::jmp_buf Out{};
    char Message[JMSG_LENGTH_MAX] = "out of memory";
};

/// Every scan goes through the whole picture, however few bytes it takes. Real files have about ten.
void LimitScans(j_common_ptr info) {
    constexpr std::uint64_t kMostPixels = std::uint64_t{16} * Picture::kMaxSide * Picture::kMaxSide;
    const auto* reader = reinterpret_cast<j_decompress_ptr>(info);
    const auto scans = static_cast<std::uint64_t>(reader->input_scan_number);
    // A picture with both sides at the maximum gets 16 scans; with half the sides it gets 64.
    if (scans * reader->image_width * reader->image_height > kMostPixels)
        ERREXIT1(info, JERR_BAD_PROG_SCRIPT, reader->input_scan_number);
}

/// Ink to light. Files with the Adobe marker, as good as all of them, store how much ink is missing.
void ConvertInks(Picture& picture, bool inverted) {
    // Xor with 255 is 255 - x, so ink becomes light; values that are light already pass unchanged.
    const unsigned flip = inverted ? 0 : 255;
    for (std::size_t i = 0; i < picture.Pixels.size(); i += 4) {
        std::uint8_t* pixel = &picture.Pixels[i];
        // Black is read before the loop's results and the opaque alpha replace it. Colour 200
        // under light 128 gives (25600 + 127) / 255 = 100, and the 127 rounds to nearest.
        const unsigned light = pixel[3] ^ flip;
        for (int c = 0; c < 3; ++c) pixel[c] = static_cast<std::uint8_t>(((pixel[c] ^ flip) * light + 127) / 255);
        pixel[3] = 255;
    }
}

// The constructor calls nothing in the library, since no jump target is set yet. The zeroed base
// lets the destructor run even if creation failed. Copying is barred because the library keeps
// pointers into the object.
struct Decompressor : jpeg_decompress_struct {
    explicit Decompressor(Errors& errors) : jpeg_decompress_struct{} {
        err = &errors.Base;
        Monitor.progress_monitor = LimitScans;
    }
    ~Decompressor() { jpeg_destroy_decompress(this); }
    Decompressor(const Decompressor&) = delete;
    Decompressor& operator=(const Decompressor&) = delete;

    jpeg_progress_mgr Monitor{};
};

/// Kept free of objects with destructors: mistakes jump out.
bool Decode(Decompressor& info, Errors& errors, std::string_view file, Picture& picture, std::string& error) {
    if (setjmp(errors.Out)) {
        error = errors.Message;
        return false;
    }
    jpeg_create_decompress(&info);
    // Has to follow the creation, which clears the structure except for a few fields such as err.
    info.progress = &info.Monitor;
    jpeg_mem_src(&info, reinterpret_cast<const unsigned char*>(file.data()), file.size());
    jpeg_read_header(&info, TRUE);
    if (info.arith_code) ERREXIT(&info, JERR_ARITH_NOTIMPL); // Hardly anything reads it, and its bits have no limit.

    // A block of 8 x 8 pixels takes a bit at least.
    if (!CheckSize(info.image_width, info.image_height, std::uint64_t{file.size()} * 8 * 64, error)) return false;
    picture.Width = info.image_width;
    picture.Height = info.image_height;
    const std::size_t pitch = std::size_t{4} * picture.Width;
    picture.Pixels.resize(pitch * picture.Height);

    const bool inks = info.jpeg_color_space == JCS_CMYK || info.jpeg_color_space == JCS_YCCK;
    // Chosen between header and start, when the library fixes its conversion. It can't turn inks
    // into RGB itself, so they come out as CMYK, which also takes four bytes a pixel and fits the
    // same rows.
    info.out_color_space = inks ? JCS_CMYK : JCS_EXT_RGBA;
    jpeg_start_decompress(&info);
    // The library advances output_scanline itself.
    while (info.output_scanline < info.output_height) {
        JSAMPROW row = &picture.Pixels[info.output_scanline * pitch];
        jpeg_read_scanlines(&info, &row, 1);
    }
    if (inks) ConvertInks(picture, info.saw_Adobe_marker);
    return true;
}

/// Where the library writes the file: a text that grows.
struct Destination : jpeg_destination_mgr {
    Destination() : jpeg_destination_mgr{} {
        init_destination = [](j_compress_ptr info) { From(info).Grow(); };
        empty_output_buffer = [](j_compress_ptr info) -> boolean {
            From(info).Grow();
            return TRUE;
        };
        term_destination = [](j_compress_ptr info) {
            Destination& self = From(info);
            // Cuts off the part of the last buffer that was not written.
            self.File.resize(self.File.size() - self.free_in_buffer);
        };
    }

    static Destination& From(j_compress_ptr info) { return static_cast<Destination&>(*info->dest); }
    // Expects the text to be full: all of it counts as used, and writing goes on behind it. The
    // size goes from 0 to 65536, then 131072 and so on. Resizing may move the text, so the
    // library's pointer is set anew.
    void Grow() {
        const std::size_t used = File.size();
        File.resize(std::max<std::size_t>(2 * used, 1 << 16));
        next_output_byte = reinterpret_cast<JOCTET*>(&File[used]);
        free_in_buffer = File.size() - used;
    }

    std::string File;
};

struct Compressor : jpeg_compress_struct {
    explicit Compressor(Errors& errors) : jpeg_compress_struct{} { err = &errors.Base; }
    ~Compressor() { jpeg_destroy_compress(this); }
    Compressor(const Compressor&) = delete;
    Compressor& operator=(const Compressor&) = delete;

    Destination Target;
};

bool Encode(Compressor& info, Errors& errors, const PictureRows& picture, int quality) {
    if (setjmp(errors.Out)) return false;
    jpeg_create_compress(&info);
    // After the creation, which would clear it.
    info.dest = &info.Target;
    info.image_width = picture.Width;
    info.image_height = picture.Height;
    info.input_components = 4;
    // The fourth byte is skipped, so alpha is lost. jpeg_set_defaults derives the file's colour
    // space from this, and so comes after it.
    info.in_color_space = JCS_EXT_RGBX;
    jpeg_set_defaults(&info);
    jpeg_set_quality(&info, quality, TRUE);
    jpeg_start_compress(&info, TRUE);
    while (info.next_scanline < info.image_height) {
        // The library's type lacks const, but it does not write to the row.
        JSAMPROW row = const_cast<JSAMPROW>(picture.Pixels + info.next_scanline * picture.Pitch);
        jpeg_write_scanlines(&info, &row, 1);
    }
    jpeg_finish_compress(&info);
    return true;
}

} // namespace

std::optional<Picture> DecodeJpeg(std::string_view file, std::string& error) {
    // Declared first so that it is destroyed last: `info` points to it.
    Errors errors;
    Decompressor info(errors);
    std::optional<Picture> picture(std::in_place);
    if (!Decode(info, errors, file, *picture, error)) picture.reset();
    return picture;
}

std::optional<std::string> EncodeJpeg(const PictureRows& picture, float quality, std::string* error) {
    Errors errors;
    Compressor info(errors);
    // 0.75 becomes 75 and anything above 1 becomes 100. NaN fails the comparison and ends as 0,
    // like negative values.
    const int percent = quality > 0 ? static_cast<int>(std::lround(std::min(quality, 1.0f) * 100)) : 0;
    if (Encode(info, errors, picture, percent)) return std::move(info.Target.File);
    if (error) *error = errors.Message;
    return std::nullopt;
}

} // namespace Platform
