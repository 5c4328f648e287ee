/*
 * Drives the mixer by hand, block after block, and compares the stereo it returns with values
 * worked out from the source. Voices start from a sound in memory or from a stream and move on
 * when Mix is called, so a stopped or replaced voice needs a further Mix to fade out. Tones show
 * whether samples arrive unchanged, constants make jumps in volume visible, and ramps reveal which
 * frame was played.
 */
#include "Audio/AudioMixer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

using namespace Engine;

namespace {

std::shared_ptr<const SoundBuffer> MakeTone(std::uint32_t frames, float frequency = 441, std::uint32_t rate = 48000) {
    auto buffer = std::make_shared<SoundBuffer>();
    buffer->SampleRate = rate;
    for (std::uint32_t i = 0; i < frames; ++i)
        buffer->Samples.push_back(0.5f * std::sin(2 * std::numbers::pi_v<float> * frequency * static_cast<float>(i) /
                                                  static_cast<float>(rate)));
    return buffer;
}

std::shared_ptr<const SoundBuffer> MakeConstant(std::uint32_t frames, float value) {
    auto buffer = std::make_shared<SoundBuffer>();
    buffer->Samples.assign(frames, value);
    return buffer;
}

// The output holds two floats a frame, left then right. The last block may be shorter: 1200 frames
// in blocks of 480 are mixed as 480, 480 and 240.
std::vector<float> Mix(AudioMixer& mixer, std::uint32_t frames, std::uint32_t block = 480) {
    std::vector<float> output(frames * 2);
    for (std::uint32_t done = 0; done < frames; done += block)
        mixer.Mix(output.data() + done * 2, std::min(block, frames - done));
    return output;
}

float Peak(const std::vector<float>& samples) {
    float peak = 0;
    for (const float sample : samples) peak = std::max(peak, std::abs(sample));
    return peak;
}

/// Counts what is asked of it and plays a ramp.
class RampStream final : public AudioStream {
public:
    explicit RampStream(std::uint64_t frames) : m_Frames(frames) {}
    std::uint32_t SampleRate() const override { return 48000; }
    std::uint32_t ChannelCount() const override { return 1; }
    std::uint64_t FrameCount() const override { return m_Frames; }
    // Returns fewer frames than asked when less is left, and 0 at the end. Dividing by 8192, a
    // power of two, loses no precision, so a sample times 8192 gives its frame number back.
    std::uint64_t Read(float* output, std::uint64_t frames) override {
        const std::uint64_t count = std::min(frames, m_Frames - m_Position);
        for (std::uint64_t i = 0; i < count; ++i) output[i] = static_cast<float>(m_Position + i) / 8192;
        m_Position += count;
        return count;
    }
    // Stopping at the end keeps m_Frames - m_Position in Read from wrapping around.
    bool Seek(std::uint64_t frame) override {
        m_Position = std::min(frame, m_Frames);
        return true;
    }

private:
    std::uint64_t m_Frames, m_Position = 0;
};

} // namespace

TEST(AudioMixer, PlaysEverySampleOnceAndThenEnds) {
    AudioMixer mixer(48000, 4);
    const auto tone = MakeTone(1000);
    const VoiceId voice = mixer.StartVoice({}, tone);
    const std::vector<float> output = Mix(mixer, 1200);
    for (std::size_t i = 0; i < 1000; ++i) {
        // A voice with default settings reaches both ears at full gain, so the output can be
        // compared with the source directly.
        ASSERT_NEAR(output[2 * i], tone->Samples[i], 1e-6f) << i;
        ASSERT_EQ(output[2 * i], output[2 * i + 1]);
    }
    // Index 2010 is frame 1005, which leaves five frames of slack after the last sample.
    EXPECT_EQ(Peak({output.begin() + 2010, output.end()}), 0);
    EXPECT_FALSE(mixer.IsPlaying(voice));
    EXPECT_EQ(mixer.GetStats().ActiveVoices, 0);
}

TEST(AudioMixer, LoopsWithoutASeamFromMemoryAndFromAStream) {
    AudioMixer mixer(48000, 4);
    VoiceStart start;
    start.Loop = true;
    // The first pass plays frames 0 to 2999 and later ones 1000 to 2999, so the loop is 2000
    // frames long.
    start.LoopStart = 1000;
    mixer.StartVoice(start, std::make_unique<RampStream>(3000));
    const std::vector<float> streamed = Mix(mixer, 8000);

    auto ramp = std::make_shared<SoundBuffer>();
    for (int i = 0; i < 3000; ++i) ramp->Samples.push_back(static_cast<float>(i) / 8192);
    AudioMixer other(48000, 4);
    other.StartVoice(start, ramp);
    EXPECT_EQ(streamed, Mix(other, 8000));
    // The frames around both wraps: 3000 plays 1000, 4999 plays 1000 + 1999 = 2999, and 5000 plays
    // 1000 again.
    for (const std::size_t frame : {2999u, 3000u, 4999u, 5000u})
        EXPECT_NEAR(streamed[2 * frame] * 8192, static_cast<float>(frame < 3000 ? frame : 1000 + (frame - 3000) % 2000),
                    0.01f);
}

TEST(AudioMixer, TheBlockSizeDoesNotChangeTheSound) {
    const auto play = [](std::uint32_t block) {
        AudioMixer mixer(48000, 4);
        VoiceStart start;
        start.Pitch = 1.37f;
        start.Pan = 0.25f;
        // An output frame advances 1.37 * 22050 / 48000 = 0.629 source frames, so blocks end
        // between two samples and the fraction has to carry over. The 4800 frames use about 3021
        // of the 9000, so the voice doesn't run out.
        mixer.StartVoice(start, MakeTone(9000, 300, 22050));
        return Mix(mixer, 4800, block);
    };
    const std::vector<float> whole = play(4800), small = play(100);
    for (std::size_t i = 0; i < whole.size(); ++i) ASSERT_NEAR(whole[i], small[i], 1e-4f) << i;
}

TEST(AudioMixer, TheLeastImportantVoiceMakesRoom) {
    AudioMixer mixer(48000, 2);
    const auto start = [&](int priority, float volume, int soundId = 0, int maxInstances = 0) {
        VoiceStart voice;
        voice.Priority = priority;
        voice.Volume = volume;
        voice.SoundId = soundId;
        voice.MaxInstances = maxInstances;
        return mixer.StartVoice(voice, MakeTone(48000));
    };
    const VoiceId loud = start(50, 1), quiet = start(50, 0.2f);
    // Both voices are taken and outrank 49, so the newcomer gets id 0, however loud it is.
    EXPECT_EQ(start(49, 1), 0u);
    // Priorities are equal, so the quieter voice has to go. It stops counting as playing at once,
    // before the next Mix.
    const VoiceId third = start(50, 1, 7, 1);
    EXPECT_TRUE(mixer.IsPlaying(loud));
    EXPECT_FALSE(mixer.IsPlaying(quiet));
    // At its own limit a sound replaces itself, although the other voice is older.
    const VoiceId fourth = start(50, 1, 7, 1);
    EXPECT_TRUE(mixer.IsPlaying(loud));
    EXPECT_FALSE(mixer.IsPlaying(third));
    EXPECT_TRUE(mixer.IsPlaying(fourth));
    // NeedsFreeVoice rules out stealing, so even priority 99 is refused while both voices are
    // taken.
    EXPECT_EQ(mixer.StartVoice({.Priority = 99, .NeedsFreeVoice = true}, MakeTone(48000)), 0u);
    EXPECT_EQ(mixer.GetStats().Stolen, 2u);
    EXPECT_EQ(mixer.GetStats().Refused, 2u);
}

TEST(AudioMixer, WhoMakesRoomFadesOut) {
    AudioMixer mixer(48000, 1);
    mixer.StartVoice({}, MakeConstant(48000, 0.5f));
    Mix(mixer, 480);
    // The newcomer is silent, so what is heard from here on is the old voice fading. That voice no
    // longer counts as active while it fades.
    mixer.StartVoice({}, MakeConstant(48000, 0));
    EXPECT_EQ(mixer.GetStats().ActiveVoices, 1);
    const std::vector<float> output = Mix(mixer, 480);
    EXPECT_NEAR(output[0], 0.5f, 0.01f);
    // A step of at most 0.01 a frame rules out a hard cut from 0.5. By frame 300, or 6.25 ms, the
    // fade has to be over.
    for (std::size_t i = 2; i < output.size(); i += 2) ASSERT_NEAR(output[i], output[i - 2], 0.01f) << i;
    EXPECT_EQ(output[2 * 300], 0);
    EXPECT_EQ(mixer.GetStats().ActiveVoices, 1);
}

TEST(AudioMixer, VolumesRampInsteadOfClicking) {
    AudioMixer mixer(48000, 2);
    VoiceStart start;
    start.Loop = true;
    start.Bus = AudioBus::Music;
    const VoiceId voice = mixer.StartVoice(start, MakeConstant(480, 0.5f));
    Mix(mixer, 480);
    // Even a fade time of 0 is smoothed: the drop from 0.5 to 0.25 has to spread over more than 50
    // frames to stay below 0.005 a frame.
    mixer.SetVolume(voice, 0.5f, 0);
    std::vector<float> output = Mix(mixer, 480);
    mixer.SetBus(AudioBus::Master, 1, true);
    const std::vector<float> muted = Mix(mixer, 960);
    // Joining the two pieces lets the loop check the seam where the mute begins. It compares two
    // indices apart to stay within one ear.
    output.insert(output.end(), muted.begin(), muted.end());
    for (std::size_t i = 2; i < output.size(); ++i) ASSERT_LT(std::abs(output[i] - output[i - 2]), 0.005f) << i;
    EXPECT_EQ(output.back(), 0);

    mixer.Stop(voice, 0);
    // A volume set after Stop must not bring the voice back.
    mixer.SetVolume(voice, 1, 0);
    Mix(mixer, 480);
    EXPECT_EQ(mixer.GetStats().ActiveVoices, 0);
}

TEST(AudioMixer, SoundsInSpaceReachEachEarByItself) {
    AudioMixer mixer(48000, 8);
    VoiceStart start;
    start.Is3D = true;
    start.Spatial.RightGain = 0.25f;
    // The right ear lags by 48 frames, or 1 ms, and is compared with the source that far back, at
    // a quarter of its level.
    start.Spatial.RightDelay = 48.0f / 48000;
    const auto tone = MakeTone(4800);
    mixer.StartVoice(start, tone);
    const std::vector<float> output = Mix(mixer, 4800);
    // Starting at 100 keeps i - 48 in range and skips the onset; stopping at 4700 skips the end.
    for (std::size_t i = 100; i < 4700; ++i) {
        ASSERT_NEAR(output[2 * i], tone->Samples[i], 1e-4f) << i;
        ASSERT_NEAR(output[2 * i + 1], 0.25f * tone->Samples[i - 48], 1e-4f) << i;
    }
}

TEST(AudioMixer, RoomsRingOutAndFallAsleep) {
    AudioMixer mixer(48000, 8);
    mixer.SetReverb({0.5f, 0.5f, 1, 0}, true);
    VoiceStart start;
    start.Is3D = true;
    start.Spatial.ReverbSend = 1;
    mixer.StartVoice(start, MakeTone(4800));
    // This uses up the tone exactly, so what follows is reverb alone.
    Mix(mixer, 4800);
    EXPECT_TRUE(mixer.GetStats().ReverbRunning);
    // The two are initialised in order: early covers the first 0.1 seconds after the tone, late
    // the 0.5 seconds after that, in one large block.
    const float early = Peak(Mix(mixer, 4800)), late = Peak(Mix(mixer, 24000, 24000));
    EXPECT_GT(early, 0.001f);
    EXPECT_GT(early, late * 0.5f);
    Mix(mixer, 48000);
    EXPECT_FALSE(mixer.GetStats().ReverbRunning);
}
