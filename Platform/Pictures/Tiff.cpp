#include "Platform/Pictures/Formats.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <memory>

#include <tiffio.h>

namespace Platform {

namespace {

struct TiffFree {
    void operator()(TIFF* tiff) const { TIFFClose(tiff); }
    void operator()(TIFFOpenOptions* options) const { TIFFOpenOptionsFree(options); }
};
using TiffOwner = std::unique_ptr<TIFF, TiffFree>;

/// The file in memory, for the library to read.
struct Source {
    static Source& From(thandle_t handle) { return *static_cast<Source*>(handle); }
    static tmsize_t Read(thandle_t handle, void* target, tmsize_t count) {
        Source& self = From(handle);
        const std::size_t at = std::min<std::uint64_t>(self.Position, self.File.size());
        const std::size_t read = std::min({static_cast<std::size_t>(count), self.File.size() - at, self.Budget});
        self.Budget -= read;
        std::memcpy(target, self.File.data() + at, read);
        self.Position += read;
        self.IsCut = self.IsCut || read < static_cast<std::size_t>(count);
        return static_cast<tmsize_t>(read);
    }
    static toff_t Seek(thandle_t handle, toff_t offset, int from) {
        Source& self = From(handle);
        const std::uint64_t start = from == SEEK_CUR ? self.Position : from == SEEK_END ? self.File.size() : 0;
        return self.Position = start + offset;
    }

    std::string_view File;
    std::size_t Budget = 4 * File.size() + 4096; ///< Bytes still to be read: tiles that share theirs take minutes.
    std::uint64_t Position = 0;
    bool IsCut = false; ///< Something lay beyond its end. The library goes on without a palette.
};

int KeepMessage(TIFF*, void* error, const char*, const char* format, va_list values) {
    std::array<char, 256> text{};
    std::vsnprintf(text.data(), text.size(), format, values);
    *static_cast<std::string*>(error) = text.data();
    return 1; // nothing for the terminal
}
int Ignore(TIFF*, void*, const char*, const char*, va_list) {
    return 1;
}

TiffOwner Open(Source& source, std::uint64_t mostPixels, std::string& error) {
    const std::unique_ptr<TIFFOpenOptions, TiffFree> options(TIFFOpenOptionsAlloc());
    // A strip or tile can claim any size. A pixel takes eight bytes at most, and the library's tables some kilobytes.
    TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), static_cast<tmsize_t>(8 * mostPixels + (1 << 20)));
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), KeepMessage, &error);
    TIFFOpenOptionsSetWarningHandlerExtR(options.get(), Ignore, nullptr);
    return TiffOwner(TIFFClientOpenExt(
        "picture", "rm", &source, Source::Read, [](thandle_t, void*, tmsize_t) -> tmsize_t { return 0; }, Source::Seek,
        [](thandle_t) { return 0; }, [](thandle_t handle) -> toff_t { return Source::From(handle).File.size(); },
        nullptr, nullptr, options.get()));
}

/// Whether colours were stored multiplied with their alpha. From now on the library leaves them as they are: otherwise
/// it would multiply the others.
bool TakeColorsAsStored(TIFF* tiff) {
    std::uint16_t count = 0, *kinds = nullptr;
    if (!TIFFGetField(tiff, TIFFTAG_EXTRASAMPLES, &count, &kinds) || count == 0) return false;
    std::vector<std::uint16_t> given(kinds, kinds + count);
    const bool multiplied = given[0] == EXTRASAMPLE_ASSOCALPHA;
    given[0] = EXTRASAMPLE_ASSOCALPHA;
    TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, count, given.data());
    return multiplied;
}

void DivideByAlpha(std::vector<std::uint8_t>& pixels) {
    for (std::size_t i = 0; i < pixels.size(); i += 4) {
        const unsigned alpha = pixels[i + 3];
        if (alpha == 0 || alpha == 255) continue;
        for (std::size_t c = i; c < i + 3; ++c)
            pixels[c] = static_cast<std::uint8_t>(std::min((pixels[c] * 255 + alpha / 2) / alpha, 255u));
    }
}

} // namespace

std::optional<Picture> DecodeTiff(std::string_view file, std::string& error) {
    // The closest packing makes 4096 bytes, each of eight pixels, of a code of twelve bits.
    const std::uint64_t mostPixels = std::min<std::uint64_t>(file.size() * 8 * 2731, kMostPixels);
    Source source{file};
    std::string reason = "the file is damaged";
    const TiffOwner tiff = Open(source, mostPixels, reason);
    std::optional<Picture> picture(std::in_place);
    if (tiff) {
        TIFFGetField(tiff.get(), TIFFTAG_IMAGEWIDTH, &picture->Width);
        TIFFGetField(tiff.get(), TIFFTAG_IMAGELENGTH, &picture->Height);
        if (!CheckSize(picture->Width, picture->Height, mostPixels, error)) return std::nullopt;
        const bool multiplied = TakeColorsAsStored(tiff.get());
        picture->Pixels.resize(std::size_t{4} * picture->Width * picture->Height);
        if (TIFFReadRGBAImageOriented(tiff.get(), picture->Width, picture->Height,
                                      reinterpret_cast<std::uint32_t*>(picture->Pixels.data()), ORIENTATION_TOPLEFT,
                                      1) &&
            !source.IsCut) {
            if (multiplied) DivideByAlpha(picture->Pixels);
            return picture;
        }
    }
    error = reason;
    return std::nullopt;
}

} // namespace Platform
