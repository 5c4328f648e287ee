/*
 * Builds small WAV files byte by byte and reads them back as whole buffers and as streams, then
 * feeds the Ogg decoder cut and damaged data. Both ways of opening a file have to refuse it with
 * the same reason. Saved files go to the user folder under names that later cases reuse, so each
 * has to be read before the next is written. Samples are expected as floats from -1 to 1, whatever
 * form the file holds.
 */
#include "Audio/SoundFile.h"

#include "Core/Files.h"
#include "Core/Paths.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <sstream>

using namespace Engine;

namespace {

struct WavFields {
    std::uint16_t Format = 1, Channels = 1;
    std::uint32_t Rate = 48000;
    std::uint16_t Bits = 16;
    // A negative value means that MakeWav works it out; 0 has to stay available as a bad value to
    // test.
    int BlockAlign = -1;
};

// Appends the bytes as they lie in memory, which matches WAV on a little-endian machine.
template <typename T>
void Put(std::string& file, T value) {
    file.append(reinterpret_cast<const char*>(&value), sizeof value);
}

// Without an extra chunk the samples begin at byte 44: 12 for RIFF, 24 for fmt and 8 for the data
// header. The RIFF size and the byte rate stay 0, so the reader must get by without them.
std::string MakeWav(const WavFields& fields, std::string_view data, std::string_view extraChunk = {}) {
    std::string file = "RIFF";
    Put(file, std::uint32_t{0});
    file += "WAVE";
    file += extraChunk;
    file += "fmt ";
    Put(file, std::uint32_t{16});
    Put(file, fields.Format);
    Put(file, fields.Channels);
    Put(file, fields.Rate);
    Put(file, std::uint32_t{0});
    Put(file,
        static_cast<std::uint16_t>(fields.BlockAlign >= 0 ? fields.BlockAlign : fields.Bits / 8 * fields.Channels));
    Put(file, fields.Bits);
    file += "data";
    Put(file, std::uint32_t{0xFFFFFFFF}); // claims more than there is
    file += data;
    return file;
}

std::filesystem::path Save(const char* name, const std::string& bytes) {
    const std::filesystem::path path = GetUserFolder() / name;
    WriteFileAtomic(path, bytes, false);
    return path;
}

} // namespace

TEST(SoundFile, ReadsEverySampleForm) {
    struct Case {
        const char* Name;
        WavFields Fields;
        std::string Bytes;
        float Expected;
    };
    const float huge = 1.5f, none = std::numeric_limits<float>::quiet_NaN();
    // 8-bit samples are unsigned around 128, so 0 gives -1. The others are signed and
    // little-endian: 0x4000 is 16384 / 32768 = 0.5, and 0xC00000 is -4194304 / 8388608 = -0.5.
    // Floats beyond 1 are clamped, and a value that is no number becomes silence. Lengths are
    // given because the bytes contain zeros.
    for (const Case& c : {Case{"8 bit", {1, 1, 8000, 8}, std::string(1, '\0'), -1.0f},
                          Case{"16 bit", {1, 1, 8000, 16}, {"\x00\x40", 2}, 0.5f},
                          Case{"24 bit", {1, 1, 8000, 24}, {"\x00\x00\xC0", 3}, -0.5f},
                          Case{"32 bit", {1, 1, 8000, 32}, {"\x00\x00\x00\x20", 4}, 0.25f},
                          Case{"float", {3, 1, 8000, 32}, {reinterpret_cast<const char*>(&huge), 4}, 1.0f},
                          Case{"not a number", {3, 1, 8000, 32}, {reinterpret_cast<const char*>(&none), 4}, 0.0f}}) {
        std::string error;
        // The capital letters check that the case of the extension doesn't matter.
        const auto buffer = DecodeSoundFile(Save("sample.WAV", MakeWav(c.Fields, c.Bytes)), &error);
        ASSERT_TRUE(buffer) << c.Name << ": " << error;
        ASSERT_EQ(buffer->Samples.size(), 1u) << c.Name;
        EXPECT_EQ(buffer->Samples[0], c.Expected) << c.Name;
    }
}

TEST(SoundFile, RefusesBadFilesWithTheReason) {
    struct Case {
        const char* File;
        std::string Bytes;
        const char* Error;
    };
    const std::string good = MakeWav({}, "abcd");
    // The contents of fmt run from byte 20 to 36, so a cut at 30 leaves 10 of the 16 bytes, and a
    // cut at 36 leaves a whole chunk with nothing behind it. The name is judged before the
    // contents: a.wave holds a good file and is still refused.
    for (const Case& c :
         {Case{"a.wave", good, "unknown sound file type '.wave' (use .wav or .ogg)"},
          Case{"a.wav", "RIFFxxxx", "not a WAV file (no RIFF/WAVE header)"},
          Case{"a.wav", std::string("RIFF\0\0\0\0WAVE", 12), "no fmt chunk"},
          Case{"a.wav", good.substr(0, 30), "broken fmt chunk"}, Case{"a.wav", good.substr(0, 36), "no data chunk"},
          Case{"a.wav", MakeWav({1, 1, 48000, 12}, ""),
               "unsupported WAV encoding (format 1, 12 bits): use PCM 8/16/24/32-bit or 32-bit float"},
          Case{"a.wav", MakeWav({1, 9, 48000, 16}, ""), "bad WAV format (9 channels, 48000 Hz, block 18)"},
          Case{"a.wav", MakeWav({1, 1, 999, 16}, ""), "bad WAV format (1 channels, 999 Hz, block 2)"},
          Case{"a.wav", MakeWav({1, 1, 48000, 16, 0}, ""), "bad WAV format (1 channels, 48000 Hz, block 0)"},
          Case{"a.ogg", "Ogg?", "not a readable Ogg Vorbis file (stb_vorbis error 30)"},
          Case{"a.ogg", "OggS?", "not a readable Ogg Vorbis file (stb_vorbis error 10)"}}) {
        std::string decoded, opened;
        const std::filesystem::path path = Save(c.File, c.Bytes);
        EXPECT_FALSE(DecodeSoundFile(path, &decoded));
        EXPECT_FALSE(OpenSoundStream(path, &opened));
        EXPECT_EQ(decoded, c.Error);
        EXPECT_EQ(opened, c.Error);
    }
}

TEST(SoundFile, PlaysWhatIsLeftOfAnOggFileButNoDamage) {
    const std::string whole = ReadFile("Assets/Sounds/cannon_fire.ogg").value();
    const std::optional<SoundBuffer> sound = DecodeOgg(whole, nullptr);
    ASSERT_TRUE(sound);
    // A missing end is tolerated: the decoder keeps what came before the cut.
    const std::optional<SoundBuffer> cut = DecodeOgg(whole.substr(0, whole.size() - 100), nullptr);
    ASSERT_TRUE(cut);
    EXPECT_LE(cut->FrameCount(), sound->FrameCount());

    std::string error;
    EXPECT_FALSE(DecodeOgg(whole.substr(0, 3000), &error)); // in the middle of the headers
    EXPECT_EQ(error, "not a readable Ogg Vorbis file (stb_vorbis error 10)");
    // One flipped bit leaves the size as it was, yet has to be noticed by the page checksums of
    // Ogg. The last place lies near the end, where a plain cut would be accepted.
    for (const std::size_t at : {std::size_t{40}, std::size_t{120}, std::size_t{2000}, whole.size() - 200}) {
        std::string damaged = whole;
        damaged[at] ^= 0x10;
        EXPECT_FALSE(DecodeOgg(damaged, nullptr)) << at;
    }
}

TEST(SoundFile, StreamsTheFirstTwoChannelsAndSeeks) {
    // The chunk states a size of 1, but 2 bytes follow. A reader that forgets the pad byte would
    // look for fmt one byte too early.
    const std::string odd("LIST\x01\0\0\0x\0", 10); // an odd chunk with its pad byte
    std::string data;
    // Samples count up by 1024, so sample i reads as i / 32. Eighteen of them make three frames of
    // six channels.
    for (std::int16_t i = 0; i < 18; ++i) Put(data, static_cast<std::int16_t>(i * 1024));
    const auto stream = OpenSoundStream(Save("six.wav", MakeWav({1, 6, 48000, 16}, data, odd)));
    ASSERT_TRUE(stream);
    EXPECT_EQ(stream->ChannelCount(), 2u);
    EXPECT_EQ(stream->FrameCount(), 3u);
    float frames[8];
    EXPECT_EQ(stream->Read(frames, 4), 3u);
    // Frame 1 starts with samples 6 and 7, and its second channel lands at index 3 because the
    // other four channels are dropped.
    EXPECT_EQ(frames[3], 7 / 32.0f);
    EXPECT_TRUE(stream->Seek(2));
    EXPECT_EQ(stream->Read(frames, 4), 1u);
    EXPECT_EQ(frames[0], 12 / 32.0f);
    // Seeking past the end succeeds and leaves nothing to read.
    EXPECT_TRUE(stream->Seek(99));
    EXPECT_EQ(stream->Read(frames, 4), 0u);
}

TEST(SoundFile, WritesRoundedSamples) {
    const std::string file = EncodeWav({22050, 2, {0.5f, -1, 2, std::nanf("")}});
    ASSERT_EQ(file.size(), 52u);
    std::int16_t samples[4];
    std::memcpy(samples, file.data() + 44, 8);
    // 0.5 * 32767 = 16383.5 rounds up. The same factor makes -1 into -32767, 2 is clamped to full
    // scale, and the value that is no number is written as 0.
    EXPECT_EQ(samples[0], 16384);
    EXPECT_EQ(samples[1], -32767);
    EXPECT_EQ(samples[2], 32767);
    EXPECT_EQ(samples[3], 0);
}
