#pragma once

#include <cstdint>
#include <filesystem>
#include <istream>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {

/// Decoded sound: interleaved floats with one or two channels.
struct SoundBuffer {
    std::uint32_t SampleRate = 48000;
    std::uint32_t Channels = 1;
    std::vector<float> Samples;

    std::uint64_t FrameCount() const { return Channels ? Samples.size() / Channels : 0; }
};

/// Sound that is read while it plays. Read by one voice at a time.
class AudioStream {
public:
    virtual ~AudioStream() = default;

    virtual std::uint32_t SampleRate() const = 0;
    /// What Read delivers: 1 or 2.
    virtual std::uint32_t ChannelCount() const = 0;
    virtual std::uint64_t FrameCount() const = 0;
    /// Writes up to `frames` interleaved frames and returns their number; 0 at the end.
    virtual std::uint64_t Read(float* output, std::uint64_t frames) = 0;
    virtual bool Seek(std::uint64_t frame) = 0;
};

// Both read .wav and .ogg files. On failure they give nothing and the error text.
std::optional<SoundBuffer> DecodeSoundFile(const std::filesystem::path& path, std::string* error = nullptr);
std::unique_ptr<AudioStream> OpenSoundStream(const std::filesystem::path& path, std::string* error = nullptr);

/// The bytes of a 16-bit WAV file.
std::string EncodeWav(const SoundBuffer& buffer);

/// The header of a WAV file. The sample data lies within the file, whatever the header claims.
struct WavInfo {
    std::uint16_t Format = 0; ///< 1: whole numbers, 3: floats.
    std::uint16_t Channels = 0;
    std::uint32_t SampleRate = 0;
    std::uint16_t BitsPerSample = 0;
    std::uint16_t BlockAlign = 0; ///< Bytes a frame.
    std::uint64_t DataOffset = 0;
    std::uint64_t DataSize = 0;

    std::uint64_t FrameCount() const { return BlockAlign ? DataSize / BlockAlign : 0; }
};
std::optional<WavInfo> ReadWavInfo(std::istream& input, std::uint64_t fileSize, std::string* error);
/// Converts the first two channels.
void ConvertWavSamples(const char* bytes, std::uint64_t frames, const WavInfo& info, float* output);

std::optional<SoundBuffer> DecodeOgg(std::string_view bytes, std::string* error);
std::unique_ptr<AudioStream> OpenOggStream(std::string bytes, std::string* error);

} // namespace Engine
