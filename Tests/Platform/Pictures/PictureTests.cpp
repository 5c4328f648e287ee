/*
 * Makes tiny pictures of each kind, as files in memory, and checks that DecodePicture turns them
 * into RGBA bytes, row after row without gaps and with colours not multiplied by alpha. PNG and
 * TIFF files come from their own libraries, BMP and GIF from literal bytes. SavePng and EncodeJpeg
 * are tested by decoding what they write. The last test cuts or alters such files and expects a
 * refusal that gives its reason.
 */
#include "Platform/Pictures/Picture.h"
#include "Support/TemporaryFolder.h"

#include <gmock/gmock.h>

#include <png.h>
#include <tiffio.h>

#include <cstdlib>

namespace Platform {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// The format says how libpng reads the pixels. Palette and colors matter just for formats with a
// colour map, where the pixels are indices.
std::string EncodePngFile(std::uint32_t width, std::uint32_t height, std::uint32_t format, const void* pixels,
                          const void* palette = nullptr, std::uint32_t colors = 0) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = width;
    image.height = height;
    image.format = format;
    image.colormap_entries = colors;
    png_alloc_size_t size = 0;
    // The first call has no buffer and only finds the size, the second writes into a string of
    // that size. The row stride of 0 stands for rows without gaps.
    EXPECT_TRUE(png_image_write_get_memory_size(image, size, 0, pixels, 0, palette));
    std::string file(size, '\0');
    EXPECT_TRUE(png_image_write_to_memory(&image, file.data(), &size, 0, pixels, 0, palette));
    file.resize(size);
    return file;
}

TEST(PictureTest, EveryPngBecomesRgba) {
    const std::uint8_t translucent[] = {10, 20, 30, 40};
    EXPECT_THAT(DecodePicture(EncodePngFile(1, 1, PNG_FORMAT_RGBA, translucent))->Pixels, ElementsAre(10, 20, 30, 40));
    const std::uint8_t grey[] = {77};
    EXPECT_THAT(DecodePicture(EncodePngFile(1, 1, PNG_FORMAT_GRAY, grey))->Pixels, ElementsAre(77, 77, 77, 255));
    // The first pixel has index 1 and so takes the second entry of the palette, 4, 5, 6, 128.
    const std::uint8_t indices[] = {1, 0}, palette[] = {1, 2, 3, 255, 4, 5, 6, 128};
    EXPECT_THAT(DecodePicture(EncodePngFile(2, 1, PNG_FORMAT_RGBA_COLORMAP, indices, palette, 2))->Pixels,
                ElementsAre(4, 5, 6, 128, 1, 2, 3, 255));
    // 16 bits become 8 by dividing by 257: 0x8080 gives 128. Converting from linear light to sRGB
    // would have given about 188.
    const std::uint16_t deep[] = {0x8080, 0xFFFF, 0, 0xFFFF};
    EXPECT_THAT(DecodePicture(EncodePngFile(1, 1, PNG_FORMAT_LINEAR_RGB_ALPHA, deep))->Pixels,
                ElementsAre(128, 255, 0, 255))
        << "the values as stored, whatever their curve";
}

// The length is passed along because the bytes contain zeros, and a view made from the pointer
// alone would end at the first.
constexpr std::string_view kBmp("BM\x3e\0\0\0\0\0\0\0\x36\0\0\0\x28\0\0\0\x01\0\0\0\x02\0\0\0\x01\0\x18\0"
                                "\0\0\0\0\x08\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\x03\x02\x01\0\x06\x05\x04\0",
                                62);
/// Its first colour is transparent.
constexpr std::string_view kGif("GIF89a\x02\0\x01\0\x80\0\0\x01\x02\x03\x04\x05\x06!\xf9\x04\x01\0\0\0\0"
                                ",\0\0\0\0\x02\0\x01\0\0\x02\x02\x0c\x0a\0;",
                                43);

// Writes two pixels of four samples through a temporary file and returns its bytes. The kind of
// alpha says whether the colours count as multiplied with it; the stored bytes are the same either
// way.
std::string EncodeTiffFile(std::uint16_t alphaKind) {
    const TemporaryFolder folder;
    TIFF* tiff = TIFFOpen((folder / "a.tif").c_str(), "w");
    for (const auto& [tag, value] : {std::pair{TIFFTAG_IMAGEWIDTH, 2},
                                     {TIFFTAG_IMAGELENGTH, 1},
                                     {TIFFTAG_BITSPERSAMPLE, 8},
                                     {TIFFTAG_SAMPLESPERPIXEL, 4},
                                     {TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_RGB},
                                     {TIFFTAG_COMPRESSION, COMPRESSION_LZW}})
        TIFFSetField(tiff, static_cast<std::uint32_t>(tag), value);
    // This tag takes a count and a pointer, so it can't go through the loop of single values.
    TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, 1, &alphaKind);
    std::uint8_t pixels[] = {10, 20, 30, 51, 40, 50, 60, 255};
    EXPECT_EQ(TIFFWriteScanline(tiff, pixels, 0), 1);
    // Closing writes the directory of the file, so it has to come before reading the file back.
    TIFFClose(tiff);
    return TextOf(folder / "a.tif");
}

TEST(PictureTest, OtherKindsBecomeRgba) {
    EXPECT_THAT(DecodePicture(kBmp)->Pixels, ElementsAre(4, 5, 6, 255, 1, 2, 3, 255));
    // The transparent pixel keeps its colour and gets alpha 0.
    EXPECT_THAT(DecodePicture(kGif)->Pixels, ElementsAre(4, 5, 6, 255, 1, 2, 3, 0));
    EXPECT_THAT(DecodePicture(EncodeTiffFile(EXTRASAMPLE_UNASSALPHA))->Pixels,
                ElementsAre(10, 20, 30, 51, 40, 50, 60, 255));
    // Alpha 51 is a fifth of 255, so 10, 20, 30 become 50, 100, 150. The opaque pixel stays as it
    // is.
    EXPECT_THAT(DecodePicture(EncodeTiffFile(EXTRASAMPLE_ASSOCALPHA))->Pixels,
                ElementsAre(50, 100, 150, 51, 40, 50, 60, 255))
        << "stored multiplied with alpha";
}

TEST(PictureTest, SavedPngsReadBack) {
    const TemporaryFolder folder;
    const std::uint8_t pixels[] = {1, 2, 3, 4, 0, 0, 0, 0, 5, 6, 7, 8}; // The middle one is a gap.
    // One pixel wide and two high, with 8 bytes from row to row: the second row starts at the 5,
    // and the four zeros must not reach the file.
    ASSERT_TRUE(SavePng(folder / "a.png", {1, 2, pixels, 8}));
    EXPECT_THAT(DecodePicture(TextOf(folder / "a.png"))->Pixels, ElementsAre(1, 2, 3, 4, 5, 6, 7, 8));
    std::string error;
    // The folder "none" doesn't exist, so the file can't be created.
    EXPECT_FALSE(SavePng(folder / "none/a.png", {1, 2, pixels, 8}, &error));
    EXPECT_NE(error, "");
}

TEST(PictureTest, JpegKeepsThePictureByItsQuality) {
    constexpr std::uint32_t kSize = 64;
    std::vector<std::uint8_t> pixels(kSize * kSize * 4);
    // Red grows by 4 with each column and green with each row, up to 252. So smooth a picture
    // loses little in JPEG. Alpha stays 0 here, but JPEG has none, and decoding has to fill in
    // 255.
    for (std::uint32_t i = 0; i < kSize * kSize; ++i) {
        pixels[4 * i] = static_cast<std::uint8_t>(i % kSize * 4);
        pixels[4 * i + 1] = static_cast<std::uint8_t>(i / kSize * 4);
        pixels[4 * i + 2] = 100;
    }
    const PictureRows rows{kSize, kSize, pixels.data(), kSize * 4};
    const std::string fine = EncodeJpeg(rows, 1).value(), coarse = EncodeJpeg(rows, 0.1f).value();
    EXPECT_LT(coarse.size(), fine.size());

    const Picture picture = DecodePicture(fine).value();
    ASSERT_EQ(picture.Pixels.size(), pixels.size());
    for (std::size_t i = 0; i < pixels.size(); ++i)
        ASSERT_LE(std::abs(picture.Pixels[i] - (i % 4 == 3 ? 255 : pixels[i])), 8) << i;

    std::string error;
    // Empty rows describe a picture without any size, which can't be encoded.
    EXPECT_FALSE(EncodeJpeg({}, 0.9f, &error));
    EXPECT_FALSE(error.empty());
}

TEST(PictureTest, DamagedFilesAreRefusedWithAReason) {
    const std::vector<std::uint8_t> pixels(100 * 100 * 4, 90);
    const std::string png = EncodePngFile(100, 100, PNG_FORMAT_RGBA, pixels.data());
    const std::string jpeg = EncodeJpeg({100, 100, pixels.data(), 400}, 0.9f).value();
    const std::string tiff = EncodeTiffFile(EXTRASAMPLE_UNASSALPHA);
    const auto reasonOf = [](const std::string& file) {
        std::string error;
        EXPECT_FALSE(DecodePicture(file, &error));
        return error;
    };
    for (const std::string& file : {png, jpeg})
        for (const std::size_t size : {file.size() / 4, file.size() / 2, file.size() - 40})
            EXPECT_NE(reasonOf(file.substr(0, size)), "") << size;
    // These files are small enough to try every length from 4 up to one byte short. The GIF gives
    // up its last byte beforehand, so a file that lacks nothing but its end mark isn't among those
    // tried.
    for (const std::string_view file : {kBmp, kGif.substr(0, kGif.size() - 1), std::string_view(tiff)})
        for (std::size_t size = 4; size < file.size(); ++size)
            EXPECT_NE(reasonOf(std::string(file.substr(0, size))), "") << file.substr(0, 2) << " " << size;
    EXPECT_EQ(reasonOf("P6"), "no PNG, JPEG, GIF, TIFF or BMP file");

    // A few bytes that claim a huge picture cost nothing.
    std::string huge = jpeg;
    // The frame header has its marker (2 bytes), its length (2) and the sample depth (1) before
    // height and width, hence the 5.
    const std::size_t size = huge.find("\xff\xc0") + 5;
    // Both sides become 0x3FFF = 16383, about 268 million pixels.
    huge.replace(size, 4, "\x3f\xff\x3f\xff");
    EXPECT_THAT(reasonOf(huge), HasSubstr("more than the file can hold"));
    // Now 32767 high and 16 wide: few pixels, but one side is too long, which is refused for a
    // reason of its own. The count is needed because the bytes contain a zero.
    huge.replace(size, 4, "\x7f\xff\x00\x10", 4);
    EXPECT_THAT(reasonOf(huge), HasSubstr("sides"));
    huge = kGif;
    // A comma starts the image's description, and two positions of 2 bytes each come before width
    // and height. GIF stores the low byte first, so the bytes are the other way round than in the
    // JPEG.
    huge.replace(huge.find(',') + 5, 4, "\xff\x3f\xff\x3f");
    EXPECT_THAT(reasonOf(huge), HasSubstr("more than the file can hold"));
    huge = kBmp;
    // Width and height are 4 bytes each from offset 18, the low byte first.
    huge.replace(18, 8, std::string_view("\xff\x3f\0\0\xff\x3f\0\0", 8));
    EXPECT_THAT(reasonOf(huge), HasSubstr("larger than it can hold"));
    huge = tiff;
    for (const char* tag : {"\0\x01", "\x01\x01"}) { // its width and height
        // An entry has its tag (2 bytes), type (2) and count (4) before the value, which is why
        // the new value goes in at 8. The search expects the low byte first, as libtiff writes on
        // little-endian machines.
        const std::size_t entry = huge.find(std::string(tag, 2) + std::string("\x03\0\x01\0\0\0", 6));
        ASSERT_NE(entry, std::string::npos);
        huge.replace(entry + 8, 2, "\xff\x3f");
    }
    EXPECT_THAT(reasonOf(huge), HasSubstr("more than the file can hold"));
}

} // namespace
} // namespace Platform
