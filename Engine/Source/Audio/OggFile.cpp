/*
 * Turns Ogg Vorbis bytes in memory into samples through stb_vorbis, either all at once (DecodeOgg)
 * or piece by piece (OpenOggStream). Both go through OpenVorbis, which has FindWholePages check
 * the page checksums and the comment header before the decoder sees a file that starts with
 * "OggS". The decoder keeps a pointer into the bytes instead of a copy, so they must outlive it
 * and must not move. A failure gives an empty result, with a message if the caller passed a string
 * for it.
 */
#include "Audio/SoundFile.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cstring>

#include <stb_vorbis.h>

namespace Engine {
namespace {

constexpr int kFramesPerCall = 4096;
/// A lying header must not decide how much memory is taken; longer sounds grow as they decode.
constexpr std::uint64_t kLargestReservation = 4u << 20;

struct VorbisCloser {
    void operator()(stb_vorbis* decoder) const { stb_vorbis_close(decoder); }
};
using VorbisDecoder = std::unique_ptr<stb_vorbis, VorbisCloser>;

// Entry i is the checksum of the single byte i, highest bit first, so that HasRightChecksum can
// take a byte per step instead of a bit. For i = 1, seven shifts bring the bit to the top; the
// eighth drops it and leaves 0x04C11DB7.
constexpr std::array<std::uint32_t, 256> kChecksumTable = [] {
    std::array<std::uint32_t, 256> table{};
    for (std::uint32_t i = 0; i < 256; ++i) {
        std::uint32_t value = i << 24;
        for (int bit = 0; bit < 8; ++bit) value = value << 1 ^ (value >> 31 ? 0x04C11DB7 : 0);
        table[i] = value;
    }
    return table;
}();

// Copies because the word may lie at an unaligned address. Nothing is checked here: callers make
// sure that at + 4 stays within the bytes.
std::uint32_t ReadWord(std::string_view bytes, std::size_t at) {
    std::uint32_t value;
    std::memcpy(&value, bytes.data() + at, sizeof value);
    return value;
}

bool HasRightChecksum(std::string_view page) {
    constexpr std::size_t kChecksum = 22;
    std::uint32_t sum = 0;
    for (std::size_t i = 0; i < page.size(); ++i) {
        const bool isChecksum = i >= kChecksum && i < kChecksum + 4; // counts as zeros
        sum = sum << 8 ^ kChecksumTable[(sum >> 24 ^ (isChecksum ? 0 : static_cast<unsigned char>(page[i]))) & 0xFF];
    }
    return sum == ReadWord(page, kChecksum);
}

/// Whether the texts of a comment header lie within it.
bool AreCommentsWhole(std::string_view packet) {
    std::size_t at = 7; // its kind and "vorbis"
    // Steps over one length word and its text. The length is compared with what is left instead of
    // being added first; since the position never passes the end, the subtraction can't wrap.
    const auto skipText = [&] {
        if (at + 4 > packet.size()) return false;
        const std::size_t length = ReadWord(packet, at);
        at += 4;
        if (length > packet.size() - at) return false;
        at += length;
        return true;
    };
    if (!skipText() || at + 4 > packet.size()) return false;
    // A huge count costs little: each text takes at least the four bytes of its length, so the
    // loop ends at the first one that doesn't fit.
    std::uint32_t count = ReadWord(packet, at);
    at += 4;
    while (count > 0 && skipText()) --count;
    return count == 0;
}

/// The decoder trusts what it reads and ignores checksums: a damaged header could make it write anywhere. So it only
/// gets the whole pages at the beginning of a file, and none when the headers aren't among them or a page is damaged.
std::string_view FindWholePages(std::string_view bytes) {
    constexpr std::size_t kHeader = 27;
    constexpr int kHeaderPackets = 3;
    std::size_t at = 0;
    int packets = 0;
    std::string comments;
    while (at + kHeader <= bytes.size() && bytes.substr(at, 4) == "OggS") {
        // If the file ends inside this table, substr gives a shorter one, but the size below still
        // counts its full length. Such a page is then too large for the rest of the file and is
        // left out.
        const std::string_view lengths = bytes.substr(at + kHeader, static_cast<unsigned char>(bytes[at + 26]));
        std::size_t size = kHeader + static_cast<unsigned char>(bytes[at + 26]);
        for (const unsigned char length : lengths) size += length;
        if (size > bytes.size() - at) break;
        const std::string_view page = bytes.substr(at, size);
        if (!HasRightChecksum(page)) return {};

        std::size_t segment = kHeader + lengths.size();
        // A packet ends with its first segment below 255 bytes: 600 bytes are stored as 255, 255
        // and 90, and 510 as 255, 255 and 0. The count lives outside the page loop because a
        // packet may run on into the next page.
        for (const unsigned char length : lengths) {
            if (packets == 1) comments.append(page.substr(segment, length));
            if (length < 255) ++packets;
            segment += length;
        }
        at += size;
    }
    return packets >= kHeaderPackets && AreCommentsWhole(comments) ? bytes.substr(0, at) : std::string_view();
}

VorbisDecoder OpenVorbis(std::string_view bytes, std::string* error) {
    const auto fail = [&](std::string text) {
        if (error) *error = std::move(text);
        return VorbisDecoder();
    };
    // The decoder takes the size as an int.
    if (bytes.size() >= 1ull << 31) return fail("Ogg file too large");
    if (bytes.starts_with("OggS")) bytes = FindWholePages(bytes);
    int code = 0;
    VorbisDecoder decoder(stb_vorbis_open_memory(reinterpret_cast<const unsigned char*>(bytes.data()),
                                                 static_cast<int>(bytes.size()), &code, nullptr));
    if (!decoder) return fail(fmt::format("not a readable Ogg Vorbis file (stb_vorbis error {})", code));
    const stb_vorbis_info info = stb_vorbis_get_info(decoder.get());
    if (info.channels < 1 || info.sample_rate < 1000)
        return fail(fmt::format("bad Ogg Vorbis format ({} channels, {} Hz)", info.channels, info.sample_rate));
    return decoder;
}

class OggStream final : public AudioStream {
public:
    OggStream(std::unique_ptr<std::string> bytes, VorbisDecoder decoder)
        : m_Bytes(std::move(bytes)), m_Decoder(std::move(decoder)) {
        const stb_vorbis_info info = stb_vorbis_get_info(m_Decoder.get());
        m_SampleRate = info.sample_rate;
        m_Channels = std::min(info.channels, 2);
        m_Frames = stb_vorbis_stream_length_in_samples(m_Decoder.get());
    }

    std::uint32_t SampleRate() const override { return m_SampleRate; }
    std::uint32_t ChannelCount() const override { return static_cast<std::uint32_t>(m_Channels); }
    std::uint64_t FrameCount() const override { return m_Frames; }

    std::uint64_t Read(float* output, std::uint64_t frames) override {
        std::uint64_t written = 0;
        while (written < frames) {
            const int wanted = static_cast<int>(std::min<std::uint64_t>(frames - written, kFramesPerCall));
            // The size goes in as floats, but the result counts frames. 10000 stereo frames take
            // calls for 4096, 4096 and 1808 if each is filled, the third writing at output +
            // 16384.
            const int got = stb_vorbis_get_samples_float_interleaved(
                m_Decoder.get(), m_Channels, output + written * m_Channels, wanted * m_Channels);
            if (got <= 0) break;
            written += static_cast<std::uint64_t>(got);
        }
        return written;
    }

    bool Seek(std::uint64_t frame) override {
        if (frame == 0) return stb_vorbis_seek_start(m_Decoder.get()) != 0;
        // The decoder takes a 32-bit position; without the cap, frame 2^32 + 5 would wrap to frame
        // 5.
        return stb_vorbis_seek(m_Decoder.get(), static_cast<unsigned>(std::min<std::uint64_t>(frame, 0xFFFFFFFF))) != 0;
    }

private:
    // Must stay above m_Decoder: members are destroyed in reverse order, so the decoder closes
    // while its bytes still exist.
    std::unique_ptr<std::string> m_Bytes; // the decoder reads from here
    VorbisDecoder m_Decoder;
    std::uint32_t m_SampleRate;
    int m_Channels;
    std::uint64_t m_Frames;
};

} // namespace

std::optional<SoundBuffer> DecodeOgg(std::string_view bytes, std::string* error) {
    const VorbisDecoder decoder = OpenVorbis(bytes, error);
    if (!decoder) return std::nullopt;
    const stb_vorbis_info info = stb_vorbis_get_info(decoder.get());
    const int channels = std::min(info.channels, 2);

    SoundBuffer buffer;
    buffer.SampleRate = info.sample_rate;
    buffer.Channels = static_cast<std::uint32_t>(channels);
    // Counted in samples, not frames. 30 seconds of stereo at 44100 Hz need 2646000 and are
    // reserved whole; a minute needs 5292000, is capped at 4194304 and grows from there.
    buffer.Samples.reserve(std::min<std::uint64_t>(
        stb_vorbis_stream_length_in_samples(decoder.get()) * std::uint64_t(channels), kLargestReservation));
    std::vector<float> block(static_cast<std::size_t>(channels) * kFramesPerCall);
    for (int got; (got = stb_vorbis_get_samples_float_interleaved(decoder.get(), channels, block.data(),
                                                                  static_cast<int>(block.size()))) > 0;)
        buffer.Samples.insert(buffer.Samples.end(), block.begin(), block.begin() + got * channels);
    return buffer;
}

std::unique_ptr<AudioStream> OpenOggStream(std::string bytes, std::string* error) {
    // The string moves to the heap before the decoder opens it. Handing over the pointer later
    // leaves the characters in place, while moving a short string itself could relocate them.
    auto owned = std::make_unique<std::string>(std::move(bytes));
    VorbisDecoder decoder = OpenVorbis(*owned, error);
    if (!decoder) return nullptr;
    return std::make_unique<OggStream>(std::move(owned), std::move(decoder));
}

} // namespace Engine
