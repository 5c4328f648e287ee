/*
 * Runs the audio output against a scripted device in place of real sound hardware. A test sets
 * results and raises events in the shared Script, the output meets them through the device, and
 * the counters in the Script show how it reacted. With Fixture, time moves on just by the amount
 * passed to Step, so waits of seconds cost nothing; the offline test lets real time pass instead.
 */
#include "Audio/AudioOutput.h"

#include <gtest/gtest.h>

using namespace Engine;
using namespace std::chrono_literals;

namespace {

/// What the scripted device does next, shared with the test.
struct Script {
    // Zero is success. Another value makes the call fail until the test sets it back.
    std::uint32_t EngineResult = 0, SubmitResult = 0;
    int Opened = 0, Queued = 0;
    bool IsOpen = false;
    // Callbacks handed over by the output, kept so that the test can raise them itself.
    Platform::SoundDeviceEvents Events;
};

class ScriptedDevice final : public Platform::SoundDevice {
public:
    explicit ScriptedDevice(Script& script) : m_Script(script) {}

    std::uint32_t CreateEngine(const Platform::SoundDeviceEvents& events) override {
        m_Script.Events = events;
        return m_Script.EngineResult;
    }
    std::uint32_t CreateMasteringVoice() override { return 0; }
    std::uint32_t CreateSourceVoice(std::uint32_t) override { return 0; }
    std::uint32_t Start() override {
        ++m_Script.Opened;
        m_Script.IsOpen = true;
        return 0;
    }
    Platform::SoundDeviceFormat GetFormat() const override { return {"Speakers", 44100, 6, false}; }
    // Buffers are counted but not played, so the queue empties on Close alone and its fill level
    // can be checked exactly.
    std::uint32_t Submit(const float*, std::uint32_t) override {
        ++m_Script.Queued;
        return m_Script.SubmitResult;
    }
    int QueuedBuffers() const override { return m_Script.Queued; }
    void Close() override {
        m_Script.IsOpen = false;
        m_Script.Queued = 0;
    }

private:
    Script& m_Script;
};

struct Fixture {
    // Members are destroyed in reverse order, so Device has to stay above Output: the scripted
    // device inside Output holds a reference to it.
    Script Device;
    std::shared_ptr<AudioMixer> Mixer = std::make_shared<AudioMixer>(48000, 4);
    AudioOutput Output;
    AudioOutput::Clock::time_point Now = AudioOutput::Clock::now();

    explicit Fixture(std::string silentReason = {})
        : Output(AudioOutput::Manual{}, Mixer, std::move(silentReason), std::make_unique<ScriptedDevice>(Device)) {}

    void Step(std::chrono::milliseconds later) { Output.Step(Now += later); }
};

} // namespace

TEST(AudioOutput, SurvivesLossAndChangeOfTheDevice) {
    Fixture f;
    f.Step(1ms);
    EXPECT_EQ(f.Device.Opened, 1);
    // The output stops filling at four queued buffers.
    EXPECT_EQ(f.Device.Queued, 4);
    EXPECT_EQ(f.Output.Status(), "XAudio2: Speakers, 44100 Hz, 6 channels");

    f.Device.Events.CriticalError(0x88960004);
    f.Step(10ms);
    EXPECT_EQ(f.Device.Opened, 2);
    f.Device.Events.DefaultDeviceChanged();
    f.Step(10ms);
    EXPECT_EQ(f.Device.Opened, 3);
    // The first opening doesn't count: opened three times, reopened twice.
    EXPECT_EQ(f.Output.ReopenCount(), 2);

    // Nothing left to play on: retries every 3 seconds, and the sounds go on meanwhile.
    f.Device.EngineResult = 0x8007007E;
    f.Device.Events.VoiceError(1);
    f.Step(10ms);
    EXPECT_EQ(f.Output.Status(), "silent (no output device: XAudio2Create failed, 0x8007007E)");
    const std::uint64_t mixed = f.Mixer->GetStats().FramesMixed;
    // At 48000 Hz, 100 ms are 4800 frames.
    f.Step(100ms);
    EXPECT_EQ(f.Mixer->GetStats().FramesMixed - mixed, 4800u);
    f.Device.EngineResult = 0;
    // The device would open again now, but 2600 ms after the failed attempt is too early. The next
    // step makes it 3100 ms.
    f.Step(2500ms);
    EXPECT_FALSE(f.Device.IsOpen);
    f.Step(500ms);
    EXPECT_TRUE(f.Device.IsOpen);
}

TEST(AudioOutput, StaysSilentWhenToldTo) {
    Fixture f("unattended run");
    for (int i = 0; i < 10; ++i) f.Step(1000ms);
    EXPECT_EQ(f.Device.Opened, 0);
    EXPECT_EQ(f.Output.Status(), "silent (unattended run)");
    // That is 250 ms of sound for a step of 1000 ms: a long gap is cut short and not caught up in
    // full.
    EXPECT_EQ(f.Mixer->GetStats().FramesMixed, 10 * 12000u);
}

TEST(AudioOutput, GivesTheMixAwayWhileOffline) {
    Script device;
    const auto mixer = std::make_shared<AudioMixer>(48000, 4);
    // Without Manual nobody has to call Step. The Script is declared first because it has to
    // outlive the output that uses it.
    AudioOutput output(mixer, "", std::make_unique<ScriptedDevice>(device));
    output.SetOffline(true);
    EXPECT_TRUE(output.IsOffline());
    EXPECT_EQ(output.Status(), "offline (the app pulls the mix)");
    // Read after SetOffline has returned, since the count has to stand still from then on.
    const std::uint64_t mixed = mixer->GetStats().FramesMixed;
    std::this_thread::sleep_for(30ms);
    EXPECT_EQ(mixer->GetStats().FramesMixed, mixed);
    output.SetOffline(false);
    EXPECT_FALSE(output.IsOffline());
}
