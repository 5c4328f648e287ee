/*
 * Puts synthetic pictures and sound through the video encoder, the clip writer, the still writer
 * and the colour conversion, and checks what comes out. Finished films are probed, measured and
 * decoded again, so writing and reading are tested against each other. The failure tests compare
 * messages, many of them word for word, so a changed wording breaks them. Files go to a temporary
 * folder made anew in the tests that write any.
 */
#include "Media/FilmFile.h"
#include "Media/JpegStill.h"
#include "Media/VideoEncoder.h"

#include "Platform/Pictures/Picture.h"
#include "Platform/Video/ClipReader.h"
#include "Platform/Video/ClipWriter.h"
#include "Platform/Video/Libav.h"
#include "Support/TemporaryFolder.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <tuple>

using namespace Engine;

namespace {

// Both are even, as the encoder demands, and they differ, so that a swap of width and height would
// show.
constexpr std::uint32_t kWidth = 64, kHeight = 48;

// The rows follow each other without padding, four bytes a pixel, which is why callers pass kWidth
// * 4 as the length of a row.
std::vector<std::uint8_t> Fill(std::array<std::uint8_t, 4> colour) {
    std::vector<std::uint8_t> pixels;
    for (std::uint32_t i = 0; i < kWidth * kHeight; ++i) pixels.insert(pixels.end(), colour.begin(), colour.end());
    return pixels;
}

/// One frame of a tone at half the full level.
std::vector<float> MakeTone() {
    std::vector<float> samples(800 * 2);
    // Left and right lie side by side, and i / 2 drops the remainder so that both get the same
    // value. A wave lasts 40 samples, so the 800 of a frame hold 20 whole waves and repeated
    // frames join without a jump.
    for (std::size_t i = 0; i < samples.size(); ++i)
        samples[i] = 0.5f * std::sin(static_cast<float>(i / 2) / 40 * 2 * std::numbers::pi_v<float>);
    return samples;
}

} // namespace

TEST(Film, HoldsWhatWasPutIn) {
    const TemporaryFolder folder;
    const std::filesystem::path path = folder / "new" / "film.mp4";
    // The path is taken beforehand, to show that the encoder leaves an existing film alone until
    // its own is finished.
    folder.Write("new/film.mp4", "an older film");
    const auto red = Fill({200, 30, 20, 255}), black = Fill({0, 0, 0, 255});
    const std::vector<float> tone = MakeTone();
    const auto encoder = CreateVideoEncoder();
    ASSERT_TRUE(encoder->Open(path, {.Width = kWidth, .Height = kHeight})) << encoder->GetError();
    constexpr int kFrames = 120, kToneFrom = 90;
    for (int frame = 0; frame < kFrames; ++frame) {
        // Picture and sound change at the same frame, 90 of 120. At 60 frames a second that is 1.5
        // s into a film of 2 s.
        const bool on = frame >= kToneFrom;
        ASSERT_TRUE(encoder->AddVideoFrame((on ? red : black).data(), kWidth * 4));
        // Null adds silence of the given length. 800 samples are one frame's share of 48000 a
        // second at 60 frames a second.
        ASSERT_TRUE(encoder->AddAudio(on ? tone.data() : nullptr, 800));
    }
    EXPECT_EQ(TextOf(path), "an older film") << "it goes only for a whole one";
    ASSERT_TRUE(encoder->Finalize()) << encoder->GetError();

    std::string error;
    const Mp4ClipInfo info = ProbeMp4Clip(path, &error);
    ASSERT_TRUE(info.Ok) << error;
    EXPECT_EQ(info.VideoCodec, "H.264");
    EXPECT_EQ(info.AudioCodec, "AAC");
    EXPECT_EQ(std::tuple(info.Width, info.Height, info.Channels, info.SampleRate),
              std::tuple(kWidth, kHeight, 2u, 48000u));
    EXPECT_DOUBLE_EQ(info.Fps, 60);
    EXPECT_NEAR(info.Duration, 2, 1.0 / 60);
    EXPECT_TRUE(info.IndexAtStart);

    const ClipAudioLevels levels = MeasureClipAudio(path, &error);
    ASSERT_TRUE(levels.Ok) << error;
    EXPECT_NEAR(levels.Duration, 2, 1.0 / 60);
    EXPECT_NEAR(levels.Peak, 0.5, 0.05);
    // The tone's own level is 0.5 / sqrt(2), but it fills only the last quarter of the film. A
    // quarter of the power is half the level, hence 0.25 / sqrt(2).
    EXPECT_NEAR(levels.Rms, 0.25 / std::numbers::sqrt2, 0.01);

    // The tone begins with its picture.
    std::vector<float> sound;
    Platform::DecodeSound(path, [&](std::span<const float> samples, std::uint32_t, std::uint32_t) {
        sound.insert(sound.end(), samples.begin(), samples.end());
    });
    const auto loud = std::ranges::find_if(sound, [](float sample) { return std::abs(sample) > 0.25f; });
    // The index counts both channels, so it is halved before the division by the rate. If nothing
    // were loud, the search would end at the sound's end, near 2 s, and the check would fail. The
    // tolerance is half a frame.
    EXPECT_NEAR(static_cast<double>(loud - sound.begin()) / 2 / 48000, kToneFrom / 60.0, 1.0 / 120);
}

TEST(Film, SaysWhyThereIsNone) {
    const TemporaryFolder folder;
    const auto picture = Fill({1, 2, 3, 255});
    // Some failures show at Open, others only while frames are written, hence up to 300 of them;
    // the first failure ends the loop. The message is read after Finalize, which therefore mustn't
    // replace an earlier one with its own.
    const auto refusal = [&](const std::filesystem::path& path, const VideoEncoderDesc& desc) {
        const auto encoder = CreateVideoEncoder();
        bool ok = encoder->Open(path, desc);
        for (int frame = 0; ok && frame < 300; ++frame) ok = encoder->AddVideoFrame(picture.data(), kWidth * 4);
        EXPECT_FALSE(encoder->Finalize());
        return encoder->GetError();
    };
    const std::filesystem::path film = folder / "film.mp4";
    EXPECT_EQ(refusal(film, {.Width = 1921, .Height = 1080}),
              "1921x1080: H.264 needs even sizes from 16x16 up to 4096x2304");
    // Both numbers are even here, so it is the height, two above the limit, that is refused.
    EXPECT_EQ(refusal(film, {.Width = 4096, .Height = 2306}),
              "4096x2306: H.264 needs even sizes from 16x16 up to 4096x2304");
    EXPECT_EQ(refusal(film, {.Fps = 30, .SampleRate = 22050}), "30 fps, 22050 Hz: unsupported");
    // "file" is a plain file, so no film can be created beneath it. It stays in the folder, and
    // the loop below expects to find it there.
    EXPECT_EQ(refusal(folder.Write("file", "") / "film.mp4", {.Width = kWidth, .Height = kHeight}),
              "MFCreateSinkWriterFromURL failed (0x80070003)");
    // On Linux this device opens like a file but refuses what is written to it for lack of space.
    EXPECT_EQ(refusal("/dev/full", {.Width = kWidth, .Height = kHeight}), "BeginWriting failed (0x80070070)");

    const auto encoder = CreateVideoEncoder();
    ASSERT_TRUE(encoder->Open(film, {.Width = kWidth, .Height = kHeight}));
    EXPECT_FALSE(encoder->Finalize());
    EXPECT_EQ(encoder->GetError(), "no frames were added");
    for (const auto& left : std::filesystem::directory_iterator(folder))
        EXPECT_EQ(left.path().filename(), "file") << "nothing is left of a failed film";

    // Something else took the finished film's place.
    const auto blocked = CreateVideoEncoder();
    ASSERT_TRUE(blocked->Open(film, {.Width = kWidth, .Height = kHeight}));
    ASSERT_TRUE(blocked->AddVideoFrame(picture.data(), kWidth * 4));
    // This makes a folder with something in it at the film's path, which a finished file can't
    // replace. The film then has to survive under its temporary name, and the message has to say
    // where.
    folder.Write("film.mp4/in-the-way", "");
    EXPECT_FALSE(blocked->Finalize());
    EXPECT_TRUE(blocked->GetError().ends_with("; the film is in " + film.string() + ".part")) << blocked->GetError();
    EXPECT_TRUE(ProbeMp4Clip(film.string() + ".part").Ok);

    std::string error;
    EXPECT_FALSE(ProbeMp4Clip(folder / "none.mp4", &error).Ok);
    EXPECT_EQ(error, (folder / "none.mp4").string() + ": No such file or directory");
    EXPECT_FALSE(ProbeMp4Clip(folder.Write("junk.mp4", "no film at all"), &error).Ok);
    EXPECT_TRUE(error.starts_with("MFCreateSourceReaderFromURL failed (0x")) << error;
}

TEST(Film, EndsWhenMemoryRunsOut) {
    const TemporaryFolder folder;
    for (int round = 0; round < 5; ++round) {
        Platform::ClipWriter writer;
        writer.Create(folder / "film.mp4");
        writer.AddVideo({.Width = 160, .Height = 160, .FrameRate = 60, .Bitrate = 1'000'000});
        writer.AddAudio({.SampleRate = 48000, .Bitrate = 160000});
        ASSERT_FALSE(writer.BeginWriting().Failed());
        // The fill covers whole rows by their pitch, which may be wider than the picture. Chroma
        // has half as many rows, 80 for 160, and 16 and 128 are the values of black that
        // KeepsColours expects too.
        const auto black = [](const Platform::PicturePlanes& planes) {
            std::fill_n(planes.Luma, planes.LumaPitch * 160, std::uint8_t{16});
            std::fill_n(planes.Chroma, planes.ChromaPitch * 80, std::uint8_t{128});
        };
        constexpr int kFrames = 100; // the encoder looks far ahead before it writes the first
        for (int frame = 0; frame < kFrames; ++frame) writer.WritePicture(FilmTime(frame, 60), black);
        // The limit holds for a single block and for the whole process. Luma alone takes 160 * 160
        // = 25,600 bytes, so a new picture can't be had.
        av_max_alloc(20'000); // enough for the encoder, which is still writing, but for no picture
        EXPECT_TRUE(writer.WritePicture(FilmTime(kFrames, 60), black).Failed());
        // The limit has to go before anything else uses the library, or later rounds and tests
        // would fail as well.
        av_max_alloc(std::numeric_limits<int>::max());
        // A failed picture spoils the whole film: Finish must report it and leave nothing at the
        // path.
        EXPECT_TRUE(writer.Finish().Failed());
        EXPECT_FALSE(std::filesystem::exists(folder / "film.mp4"));
    }
}

TEST(Film, ChoosesTheBitrateByTheSize) {
    const auto rate = [](std::uint32_t width, std::uint32_t height, std::uint32_t fps) {
        return AutomaticVideoBitrate({.Width = width, .Height = height, .Fps = fps});
    };
    EXPECT_EQ(rate(1920, 1080, 60), 7'000'000u);
    // The rate follows the pixels per second: 1280 * 720 * 30 is two ninths of 1920 * 1080 * 60,
    // and two ninths of 7,000,000 is 1,555,555 rounded down. The tiny film below would get under
    // 1,000, so it shows the lower bound.
    EXPECT_EQ(rate(1280, 720, 30), 1'555'555u);
    EXPECT_EQ(rate(16, 16, 60), 1'000'000u);
}

TEST(Film, KeepsColours) {
    const struct {
        std::array<std::uint8_t, 4> Colour;
        std::array<int, 3> Planes; // brightness, blue and red difference
    } cases[] = {{{0, 0, 0, 255}, {16, 128, 128}},
                 {{255, 255, 255, 255}, {235, 128, 128}},
                 {{255, 0, 0, 255}, {63, 102, 240}},
                 {{0, 0, 255, 0}, {32, 240, 118}}};
    for (const auto& each : cases) {
        // A pair of colour bytes serves two by two pixels, so the chroma plane is half the size of
        // the luma plane.
        std::vector<std::uint8_t> luma(kWidth * kHeight), chroma(kWidth * kHeight / 2);
        ConvertToPlanes(Fill(each.Colour).data(), kWidth * 4, kWidth, kHeight,
                        {luma.data(), chroma.data(), kWidth, kWidth});
        // The last pixel and the last pair are compared, so a conversion that stops early fails.
        // The blue case has an alpha of 0, which mustn't change its colour.
        EXPECT_EQ((std::array<int, 3>{luma.back(), chroma[chroma.size() - 2], chroma.back()}), each.Planes);
    }
}

TEST(JpegStill, KeepsColours) {
    const TemporaryFolder folder;
    const std::filesystem::path path = folder / "new" / "still.jpg";
    const auto red = Fill({200, 30, 20, 0});
    std::string error;
    ASSERT_TRUE(WriteJpegStill(path, kWidth, kHeight, red.data(), kWidth * 4, 1.3f, &error)) << error;
    const std::optional<Platform::Picture> still = Platform::DecodePicture(TextOf(path), &error);
    ASSERT_TRUE(still) << error;
    EXPECT_EQ(std::tuple(still->Width, still->Height), std::tuple(kWidth, kHeight));
    // JPEG loses a little, so the colours may be off by up to three levels.
    EXPECT_NEAR(still->Pixels[0], 200, 3);
    EXPECT_NEAR(still->Pixels[1], 30, 3);
    EXPECT_NEAR(still->Pixels[2], 20, 3);

    // The still written above is a file by now, so it can't serve as a folder.
    EXPECT_FALSE(WriteJpegStill(path / "still.jpg", kWidth, kHeight, red.data(), kWidth * 4, 1, &error));
    EXPECT_EQ(error, "InitializeFromFilename failed (0x80070003)");
    EXPECT_FALSE(WriteJpegStill(folder / "empty.jpg", 0, 0, red.data(), 0, 1, &error));
    EXPECT_EQ(error, "WritePixels failed (0x80004005)");
}
