/*
 * Decodes .wav and .ogg sounds, either whole into a SoundBuffer or as an AudioStream that is read
 * piece by piece, and encodes 16-bit WAV. Both WAV routes first have ReadWavInfo check the header
 * and then pass raw bytes through ConvertWavSamples, so both turn the same bytes into the same
 * samples. The converter tests nothing itself and relies on what the header check has established.
 * Failures come back as an empty result, with the reason in the optional error string.
 */
#include "Audio/SoundFile.h"

#include "Core/Files.h"
#include "Core/Pcm.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <fstream>
#include <sstream>

namespace Engine {
namespace {

// Copies instead of casting the pointer, since fields and samples can lie at odd addresses. The
// bytes are taken in the machine's own order, so the machine has to be little-endian.
template <typename T>
T ReadLittleEndian(const char* bytes) {
    T value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
}

// Lets a function that returns an optional fail in one statement. Those that return a pointer or a
// string call it for the text alone and then return their own empty value. `error` may be null.
std::nullopt_t Fail(std::string* error, std::string text) {
    if (error) *error = std::move(text);
    return std::nullopt;
}

/// ".wav" or ".ogg", in lower case; empty with the error text for any other.
std::string SoundFileType(const std::filesystem::path& path, std::string* error) {
    std::string type = ToUtf8(path.extension());
    // Only A to Z change, so the bytes of multi-byte UTF-8 characters stay as they are.
    for (char& c : type)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    if (type == ".wav" || type == ".ogg") return type;
    Fail(error, fmt::format("unknown sound file type '{}' (use .wav or .ogg)", type));
    return {};
}

/// Bytes in memory as a stream, without a copy of them.
class MemoryStream final : public std::istream {
public:
    // The base is built before m_Buffer exists, so it starts without a buffer and gets the real
    // one in the body. Setting it there also clears the bad state that a null buffer causes;
    // otherwise good() would fail in OpenWavStream.
    explicit MemoryStream(std::string bytes) : std::istream(nullptr), m_Buffer(std::move(bytes)) { rdbuf(&m_Buffer); }

private:
    std::stringbuf m_Buffer;
};

// Reads WAV frames on demand from a file or from memory. Seek sets m_Position and the input's read
// position together, and Read moves both on.
class WavFileStream final : public AudioStream {
public:
    WavFileStream(std::unique_ptr<std::istream> input, const WavInfo& info) : m_Input(std::move(input)), m_Info(info) {
        m_Bytes.reserve(std::size_t{2048} * info.BlockAlign); // what a voice asks for, on the audio thread
        Seek(0);
    }

    std::uint32_t SampleRate() const override { return m_Info.SampleRate; }
    std::uint32_t ChannelCount() const override { return std::min<std::uint32_t>(m_Info.Channels, 2); }
    std::uint64_t FrameCount() const override { return m_Info.FrameCount(); }

    std::uint64_t Read(float* output, std::uint64_t frames) override {
        // Cuts the request to the frames that are left: at frame 900 of 1000, a request for 512
        // gives 100. The inner min keeps the subtraction from wrapping below zero.
        const std::uint64_t wanted = std::min(frames, FrameCount() - std::min(m_Position, FrameCount()));
        if (wanted == 0) return 0;
        m_Bytes.resize(wanted * m_Info.BlockAlign);
        m_Input->read(m_Bytes.data(), static_cast<std::streamsize>(m_Bytes.size()));
        // Only whole frames count: 10 bytes of 4-byte frames give 2.
        const std::uint64_t got = static_cast<std::uint64_t>(m_Input->gcount()) / m_Info.BlockAlign;
        // A short read leaves the input in a failed state, in which later reads would deliver
        // nothing.
        if (got < wanted) m_Input->clear();
        ConvertWavSamples(m_Bytes.data(), got, m_Info, output);
        m_Position += got;
        return got;
    }

    // A frame past the end lands on the end, where Read gives 0. The state is cleared first
    // because seekg does nothing on a failed stream.
    bool Seek(std::uint64_t frame) override {
        m_Position = std::min(frame, FrameCount());
        m_Input->clear();
        m_Input->seekg(static_cast<std::streamoff>(m_Info.DataOffset + m_Position * m_Info.BlockAlign));
        return !m_Input->fail();
    }

private:
    std::unique_ptr<std::istream> m_Input;
    WavInfo m_Info;
    std::uint64_t m_Position = 0;
    // Raw bytes of the latest Read, kept between calls so that up to 2048 frames fit in the memory
    // reserved by the constructor.
    std::string m_Bytes;
};

// A file found on disk is read from there while it plays; one that isn't found is asked of
// ReadFile and held in memory. If the existence check itself fails, neither is tried and opening
// fails.
std::unique_ptr<AudioStream> OpenWavStream(const std::filesystem::path& path, std::string* error) {
    std::unique_ptr<std::istream> input;
    std::uint64_t size = 0;
    std::error_code status;
    if (std::filesystem::exists(path, status)) {
        size = std::filesystem::file_size(path, status);
        if (!status) input = std::make_unique<std::ifstream>(path, std::ios::binary);
    } else if (!status) {
        if (std::optional<std::string> bytes = ReadFile(path)) {
            size = bytes->size();
            input = std::make_unique<MemoryStream>(std::move(*bytes));
        }
    }
    if (!input || !input->good()) {
        Fail(error, "can't open the file");
        return nullptr;
    }
    const std::optional<WavInfo> info = ReadWavInfo(*input, size, error);
    if (!info) return nullptr;
    return std::make_unique<WavFileStream>(std::move(input), *info);
}

} // namespace

// Walks the chunks after the 12-byte header until fmt and data are both found, in either order,
// and skips others. On success BlockAlign isn't zero and the sample data ends within fileSize,
// which must be the real length of the input.
std::optional<WavInfo> ReadWavInfo(std::istream& input, std::uint64_t fileSize, std::string* error) {
    constexpr std::uint64_t kChunkHeader = 8;
    char header[12];
    if (fileSize < sizeof header || !input.read(header, sizeof header) || std::memcmp(header, "RIFF", 4) != 0 ||
        std::memcmp(header + 8, "WAVE", 4) != 0)
        return Fail(error, "not a WAV file (no RIFF/WAVE header)");
    // The header and one 8-byte chunk header make 20 bytes.
    if (fileSize < 20) return Fail(error, "no fmt chunk");

    WavInfo info;
    bool hasFormat = false, hasData = false;
    // The offset has 64 bits, so adding a 32-bit chunk size can't wrap, and each turn moves on by
    // at least 8 bytes, so the loop ends.
    for (std::uint64_t offset = sizeof header; !(hasFormat && hasData) && offset + kChunkHeader <= fileSize;) {
        char chunk[kChunkHeader];
        input.clear();
        input.seekg(static_cast<std::streamoff>(offset));
        if (!input.read(chunk, sizeof chunk)) break;
        const std::uint64_t size = ReadLittleEndian<std::uint32_t>(chunk + 4), body = offset + kChunkHeader;
        if (std::memcmp(chunk, "fmt ", 4) == 0) {
            char format[40] = {};
            // Reads no more than the buffer holds. Bytes that a shorter chunk lacks stay zero, but
            // the first 16 are required.
            const std::streamsize wanted = static_cast<std::streamsize>(std::min<std::uint64_t>(size, sizeof format));
            if (size < 16 || !input.read(format, wanted)) return Fail(error, "broken fmt chunk");
            info.Format = ReadLittleEndian<std::uint16_t>(format);
            info.Channels = ReadLittleEndian<std::uint16_t>(format + 2);
            info.SampleRate = ReadLittleEndian<std::uint32_t>(format + 4);
            info.BlockAlign = ReadLittleEndian<std::uint16_t>(format + 12);
            info.BitsPerSample = ReadLittleEndian<std::uint16_t>(format + 14);
            // The extensible form keeps the real tag in its sub-format.
            if (info.Format == 0xFFFE) info.Format = wanted >= 26 ? ReadLittleEndian<std::uint16_t>(format + 24) : 0;
            hasFormat = true;
        } else if (std::memcmp(chunk, "data", 4) == 0) {
            info.DataOffset = body;
            // A claim of 5000 bytes with 1000 left in the file becomes 1000.
            info.DataSize = std::min(size, fileSize - body);
            hasData = true;
        }
        // Chunks are padded to an even length that their size leaves out: a 5-byte body at 20 puts
        // the next chunk at 26.
        offset = body + size + (size & 1);
    }
    input.clear();
    if (!hasFormat) return Fail(error, "no fmt chunk");
    if (!hasData) return Fail(error, "no data chunk");

    const int bits = info.BitsPerSample;
    // Format 0, set above when an extensible chunk is too short for its sub-format, is turned down
    // here too.
    const bool known =
        info.Format == 1 ? bits == 8 || bits == 16 || bits == 24 || bits == 32 : info.Format == 3 && bits == 32;
    if (!known)
        return Fail(error, fmt::format("unsupported WAV encoding (format {}, {} bits): use PCM 8/16/24/32-bit or "
                                       "32-bit float",
                                       info.Format, bits));
    // The block must be packed tightly, 4 bytes for two 16-bit channels, because ConvertWavSamples
    // finds each channel by that spacing.
    if (info.Channels < 1 || info.Channels > 8 || info.SampleRate < 1000 || info.SampleRate > 384000 ||
        info.BlockAlign != bits / 8 * info.Channels)
        return Fail(error, fmt::format("bad WAV format ({} channels, {} Hz, block {})", info.Channels, info.SampleRate,
                                       info.BlockAlign));
    return info;
}

// `bytes` must hold frames * BlockAlign bytes, and `output` needs room for one or two floats a
// frame. Stepping by whole blocks skips further channels: with six 16-bit channels, frame 1 is
// read at bytes 12 and 14.
void ConvertWavSamples(const char* bytes, std::uint64_t frames, const WavInfo& info, float* output) {
    const int sampleBytes = info.BitsPerSample / 8, channels = std::min<int>(info.Channels, 2);
    // Takes the sample conversion as a parameter, so the format is chosen once and not again for
    // each sample.
    const auto convert = [&](auto toFloat) {
        for (std::uint64_t i = 0; i < frames; ++i)
            for (int channel = 0; channel < channels; ++channel)
                *output++ = toFloat(bytes + i * info.BlockAlign + channel * sampleBytes);
    };
    if (info.Format == 3)
        convert([](const char* p) {
            // Not-a-number and infinities become silence, so they can't spread through the mix.
            const float value = ReadLittleEndian<float>(p);
            return std::isfinite(value) ? std::clamp(value, -1.0f, 1.0f) : 0.0f;
        });
    else if (sampleBytes == 1)
        convert([](const char* p) { return (static_cast<unsigned char>(*p) - 128) * (1 / 128.0f); });
    else if (sampleBytes == 2)
        convert([](const char* p) { return ReadLittleEndian<std::int16_t>(p) * (1 / 32768.0f); });
    else if (sampleBytes == 3)
        convert([](const char* p) {
            // The three bytes fill the top of a 32-bit value, so that shifting back by 8 carries
            // the sign down: FF FF FF becomes 0xFFFFFF00 and then -1.
            const std::uint32_t high = static_cast<unsigned char>(p[2]);
            const std::uint32_t value = high << 24 | static_cast<std::uint32_t>(ReadLittleEndian<std::uint16_t>(p))
                                                         << 8;
            return (static_cast<std::int32_t>(value) >> 8) * (1 / 8388608.0f);
        });
    else
        convert(
            [](const char* p) { return static_cast<float>(ReadLittleEndian<std::int32_t>(p) * (1 / 2147483648.0)); });
}

std::optional<SoundBuffer> DecodeSoundFile(const std::filesystem::path& path, std::string* error) {
    const std::string type = SoundFileType(path, error);
    if (type.empty()) return std::nullopt;
    std::optional<std::string> bytes = ReadFile(path);
    if (!bytes) return Fail(error, "can't read the file");
    if (type == ".ogg") return DecodeOgg(*bytes, error);

    const std::uint64_t size = bytes->size();
    // The stream works on its own copy; `bytes` stays whole for the conversion below.
    std::istringstream input(*bytes);
    const std::optional<WavInfo> info = ReadWavInfo(input, size, error);
    if (!info) return std::nullopt;
    SoundBuffer buffer;
    buffer.SampleRate = info->SampleRate;
    buffer.Channels = std::min<std::uint32_t>(info->Channels, 2);
    buffer.Samples.resize(info->FrameCount() * buffer.Channels);
    // Stays inside `bytes` because ReadWavInfo has cut DataSize to the end of the file. FrameCount
    // drops an incomplete last frame.
    ConvertWavSamples(bytes->data() + info->DataOffset, info->FrameCount(), *info, buffer.Samples.data());
    return buffer;
}

std::unique_ptr<AudioStream> OpenSoundStream(const std::filesystem::path& path, std::string* error) {
    const std::string type = SoundFileType(path, error);
    if (type.empty()) return nullptr;
    if (type == ".wav") return OpenWavStream(path, error);
    // Ogg data is loaded whole before the stream opens, and the stream is given the bytes.
    std::optional<std::string> bytes = ReadFile(path);
    if (!bytes) {
        Fail(error, "can't read the file");
        return nullptr;
    }
    return OpenOggStream(std::move(*bytes), error);
}

// Writes a 44-byte header and 2 bytes a sample: one second of stereo at 48000 Hz gives 192000 data
// bytes and 192044 in all. The size fields have 32 bits, so the whole must fit in them.
std::string EncodeWav(const SoundBuffer& buffer) {
    const std::uint32_t dataBytes = static_cast<std::uint32_t>(buffer.Samples.size() * 2);
    std::string file;
    file.reserve(44 + dataBytes);
    // Appends the value's own bytes, so the argument's type sets the width of the field. That is
    // why the calls below spell out their types.
    const auto put = [&](auto value) { file.append(reinterpret_cast<const char*>(&value), sizeof value); };
    file += "RIFF";
    // This size leaves out the first 8 bytes of the file: 44 - 8 = 36.
    put(36 + dataBytes);
    file += "WAVEfmt ";
    put(std::uint32_t{16});
    put(std::uint16_t{1});
    put(static_cast<std::uint16_t>(buffer.Channels));
    put(buffer.SampleRate);
    put(buffer.SampleRate * buffer.Channels * 2);
    put(static_cast<std::uint16_t>(buffer.Channels * 2));
    put(std::uint16_t{16});
    file += "data";
    put(dataBytes);
    for (const float sample : buffer.Samples) put(ToPcm16(sample));
    return file;
}

} // namespace Engine
