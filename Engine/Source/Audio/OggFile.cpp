#include "Audio/SoundFile.h"

#include <fmt/format.h>

#include <algorithm>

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

VorbisDecoder OpenVorbis(std::string_view bytes, std::string* error) {
    const auto fail = [&](std::string text) {
        if (error) *error = std::move(text);
        return VorbisDecoder();
    };
    if (bytes.size() >= 1ull << 31) return fail("Ogg file too large");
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
            const int got = stb_vorbis_get_samples_float_interleaved(
                m_Decoder.get(), m_Channels, output + written * m_Channels, wanted * m_Channels);
            if (got <= 0) break;
            written += static_cast<std::uint64_t>(got);
        }
        return written;
    }

    bool Seek(std::uint64_t frame) override {
        if (frame == 0) return stb_vorbis_seek_start(m_Decoder.get()) != 0;
        return stb_vorbis_seek(m_Decoder.get(), static_cast<unsigned>(std::min<std::uint64_t>(frame, 0xFFFFFFFF))) != 0;
    }

private:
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
    buffer.Samples.reserve(std::min<std::uint64_t>(
        stb_vorbis_stream_length_in_samples(decoder.get()) * std::uint64_t(channels), kLargestReservation));
    std::vector<float> block(static_cast<std::size_t>(channels) * kFramesPerCall);
    for (int got; (got = stb_vorbis_get_samples_float_interleaved(decoder.get(), channels, block.data(),
                                                                  static_cast<int>(block.size()))) > 0;)
        buffer.Samples.insert(buffer.Samples.end(), block.begin(), block.begin() + got * channels);
    return buffer;
}

std::unique_ptr<AudioStream> OpenOggStream(std::string bytes, std::string* error) {
    auto owned = std::make_unique<std::string>(std::move(bytes));
    VorbisDecoder decoder = OpenVorbis(*owned, error);
    if (!decoder) return nullptr;
    return std::make_unique<OggStream>(std::move(owned), std::move(decoder));
}

} // namespace Engine
