/*
 * Converts between DDS files in memory and TextureData. ReadDds takes the records off the front of
 * a view one by one, so that what is left after ReadFormat begins with the first level, and
 * ReadLevels cuts the levels from it. WriteDds puts the same records and levels back in that
 * order, with the newer format header in every file. Both directions share the record layouts and
 * the format table, so a change there affects reading and writing alike.
 */
#include "Assets/DdsFile.h"

#include "Platform/System/LargeMemory.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cstring>

namespace Engine {

namespace {

// The first character ends up in the lowest byte, so a little-endian machine stores the code in
// reading order: "DDS " is 0x20534444.
constexpr std::uint32_t FourCc(const char (&code)[5]) {
    std::uint32_t value = 0;
    for (int i = 3; i >= 0; --i) value = value << 8 | static_cast<unsigned char>(code[i]);
    return value;
}

/// The start of every file, word for word as it is stored.
struct Header {
    // The size stored in the file leaves out the four bytes of Magic: 128 - 4 = 124.
    static constexpr std::uint32_t kSize = 124, kPixelFormatSize = 32;
    static constexpr std::uint32_t kHasFourCc = 4;                    // PixelFormatFlags
    static constexpr std::uint32_t kCube = 0x200, kVolume = 0x200000; // Caps2
    // These flags are for writing; ReadDds looks at neither Flags, Pitch nor Caps.
    static constexpr std::uint32_t kPixelFlags = 0x2100F, kBlockFlags = 0xA1007;
    static constexpr std::uint32_t kTexture = 0x1000, kTextureWithMips = 0x401008;

    // The defaults already describe a file with a FormatHeader, so WriteDds fills in just what
    // depends on the texture.
    std::uint32_t Magic = FourCc("DDS "), Size = kSize, Flags = 0;
    std::uint32_t Height = 0, Width = 0;
    std::uint32_t Pitch = 0; ///< Of a row, or the bytes of the whole first level for blocks.
    std::uint32_t Depth = 0, LevelCount = 0;
    std::uint32_t Reserved[11] = {};
    std::uint32_t PixelFormatSize = kPixelFormatSize, PixelFormatFlags = kHasFourCc, Code = FourCc("DX10");
    std::uint32_t BitCountAndMasks[5] = {};
    std::uint32_t Caps = kTexture, Caps2 = 0;
    std::uint32_t Unused[3] = {};
};
// Records are copied to and from the file as raw memory, so a field added or padded would shift
// everything behind it.
static_assert(sizeof(Header) == 128);

/// Follows when the code is "DX10".
struct FormatHeader {
    static constexpr std::uint32_t kTexture2D = 3, kCube = 4;

    std::uint32_t Format = 0, Dimension = kTexture2D, Flags = 0, ArraySize = 1, Flags2 = 0;
};
static_assert(sizeof(FormatHeader) == 20);

struct Format {
    std::uint32_t Number; ///< In the platform's list of formats, or an older code.
    TextureKind Kind;
    bool Srgb;
};

// Serves both directions: ReadFormat looks up the number, FormatNumber the kind and colour space.
constexpr Format kFormats[] = {
    {28, TextureKind::Rgba8, false}, {29, TextureKind::Rgba8, true}, {71, TextureKind::Bc1, false},
    {72, TextureKind::Bc1, true},    {77, TextureKind::Bc3, false},  {78, TextureKind::Bc3, true},
    {80, TextureKind::Bc4, false},   {83, TextureKind::Bc5, false},  {98, TextureKind::Bc7, false},
    {99, TextureKind::Bc7, true},
};
// These codes don't tell the colour space, so the colour kinds count as sRGB. Used for reading
// alone: a "DXT1" file is written back as format 72.
constexpr Format kOldFormats[] = {
    {FourCc("DXT1"), TextureKind::Bc1, true},  {FourCc("DXT5"), TextureKind::Bc3, true},
    {FourCc("ATI1"), TextureKind::Bc4, false}, {FourCc("BC4U"), TextureKind::Bc4, false},
    {FourCc("ATI2"), TextureKind::Bc5, false}, {FourCc("BC5U"), TextureKind::Bc5, false},
};

template <std::size_t N>
const Format* FindFormat(const Format (&formats)[N], std::uint32_t number) {
    const auto found = std::find_if(std::begin(formats), std::end(formats),
                                    [number](const Format& format) { return format.Number == number; });
    return found == std::end(formats) ? nullptr : found;
}

std::uint32_t FormatNumber(const TextureData& texture) {
    // The kinds without colour have one format.
    const Format* best = nullptr;
    // The first entry of the kind is taken for a start, and a later one replaces it if its colour
    // space fits. Bc7 with sRGB goes from 98 to 99, while Bc4 stays at 80 either way.
    for (const Format& format : kFormats)
        if (format.Kind == texture.Kind && (!best || format.Srgb == texture.Srgb)) best = &format;
    return best ? best->Number : 0;
}

/// Copies the next record out of the file, if there is enough left.
template <typename Record>
bool Take(std::string_view& file, Record& record) {
    // On failure neither the view nor the record has changed.
    if (file.size() < sizeof record) return false;
    std::memcpy(&record, file.data(), sizeof record);
    file.remove_prefix(sizeof record);
    return true;
}

/// The file's format, with the file's rest being its levels; or why it can't be used.
const Format* ReadFormat(std::string_view& file, const Header& header, std::string& error) {
    // The view stands right behind the header here. Only a "DX10" code moves it on, by the 20
    // bytes of the second header; with an older code the levels follow at once.
    const Format* format = nullptr;
    if (!(header.PixelFormatFlags & Header::kHasFourCc)) {
        error = "its pixel format has no code";
    } else if (header.Code != FourCc("DX10")) {
        format = FindFormat(kOldFormats, header.Code);
        // Ten characters with the prefix, so "DXT3" is shown as 0x33545844.
        if (!format) error = fmt::format("format code {:#010x}", header.Code);
    } else if (FormatHeader extra; !Take(file, extra)) {
        error = "the file ends too early";
    } else if (extra.Dimension != FormatHeader::kTexture2D || extra.ArraySize > 1 ||
               extra.Flags & FormatHeader::kCube) {
        error = "not a single two-dimensional texture";
    } else {
        format = FindFormat(kFormats, extra.Format);
        if (!format) error = fmt::format("format {}", extra.Format);
    }
    return format;
}

// The view is a copy, so cutting levels off it leaves the caller's alone. On failure the texture
// may hold some of its levels, and ReadDds drops it.
bool ReadLevels(std::string_view file, const Header& header, TextureData& texture) {
    // A count of 0 means one level; one above the limit is cut down to it.
    const std::size_t count = std::clamp<std::size_t>(header.LevelCount, 1, TextureData::kMaxLevels);
    std::uint32_t width = header.Width, height = header.Height;
    while (texture.Levels.size() < count) {
        const std::uint64_t size = TextureLevelBytes(texture.Kind, width, height);
        // Compared before anything is reserved, so a header that claims huge sides can't make us
        // allocate more than the file holds.
        if (file.size() < size) return false;
        TextureLevel& level = texture.Levels.emplace_back(TextureLevel{width, height, {}});
        Platform::ReserveLarge(level.Bytes, size);
        level.Bytes.assign(file.begin(), file.begin() + static_cast<std::ptrdiff_t>(size));
        file.remove_prefix(size);
        // No device takes levels below the last one of a chain.
        if (width == 1 && height == 1) break;
        // Sides halve, rounding down, but not below 1: 8 x 2 goes to 4 x 1, 2 x 1 and 1 x 1, where
        // the chain ends whatever the header's count.
        width = std::max(1u, width / 2);
        height = std::max(1u, height / 2);
    }
    return true;
}

} // namespace

std::optional<TextureData> ReadDds(std::string_view file, std::string* error) {
    constexpr std::uint32_t kMaxSide = 16384;
    std::string ignored;
    // Lets every branch write its reason without asking whether the caller wants it. Nothing is
    // written on success.
    std::string& reason = error ? *error : ignored;

    Header header;
    // The order matters: Take moves the view, and the header's size means something only after it
    // has been read.
    const bool whole = IsDds(file) && Take(file, header) && header.Size == Header::kSize;
    if (!whole) {
        reason = "not a DDS file";
    } else if (header.Width == 0 || header.Height == 0 || header.Width > kMaxSide || header.Height > kMaxSide) {
        reason = fmt::format("{} x {} texels: sides go from 1 to {}", header.Width, header.Height, kMaxSide);
    } else if (header.Caps2 & (Header::kCube | Header::kVolume)) {
        reason = "not a single two-dimensional texture";
    } else if (const Format* format = ReadFormat(file, header, reason)) {
        TextureData texture{format->Kind, format->Srgb, {}};
        if (ReadLevels(file, header, texture)) return texture;
        reason = "the file ends too early";
    }
    // When ReadFormat found no format, it has set the reason itself.
    return std::nullopt;
}

std::string WriteDds(const TextureData& texture) {
    const bool blocks = IsBlockKind(texture.Kind);
    Header header;
    header.Flags = blocks ? Header::kBlockFlags : Header::kPixelFlags;
    header.LevelCount = static_cast<std::uint32_t>(texture.Levels.size());
    // A texture without levels becomes a file of 0 x 0 texels, which ReadDds refuses.
    if (!texture.Levels.empty()) {
        const TextureLevel& level = texture.Levels.front();
        header.Width = level.Width;
        header.Height = level.Height;
        // The block kinds store the bytes of the first level, the other a row of four bytes a
        // texel: 256 texels make 1024.
        header.Pitch = blocks ? static_cast<std::uint32_t>(TextureLevelBytes(texture.Kind, level.Width, level.Height))
                              : level.Width * 4;
    }
    if (texture.Levels.size() > 1) header.Caps = Header::kTextureWithMips;
    const FormatHeader format{.Format = FormatNumber(texture)};

    std::string file;
    file.reserve(sizeof header + sizeof format + texture.ByteCount());
    file.append(reinterpret_cast<const char*>(&header), sizeof header);
    file.append(reinterpret_cast<const char*>(&format), sizeof format);
    // Sizes of the smaller levels aren't stored. ReadLevels works them out, so the levels must run
    // from the largest down, each half the one before.
    for (const TextureLevel& level : texture.Levels)
        file.append(reinterpret_cast<const char*>(level.Bytes.data()), level.Bytes.size());
    return file;
}

} // namespace Engine
