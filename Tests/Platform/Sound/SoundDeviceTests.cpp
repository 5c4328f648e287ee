/*
 * Runs a sound device on SDL's dummy driver and counts how often it reports a new default output.
 * The test changes the name held in s_Default, the SDL_GetDefaultAudioInfo defined here hands that
 * name out, and submitting buffers gives the device its chance to notice.
 */
#include "Platform/Sound/SoundDevice.h"

#include <SDL2/SDL.h>
#include <gtest/gtest.h>

#include <array>
#include <cstdlib>

namespace {

std::string s_Default = "Speakers";

} // namespace

/// The library asks no real machine: this program's own answer comes before the library's.
extern "C" int SDL_GetDefaultAudioInfo(char** name, SDL_AudioSpec* format, int) {
    *name = SDL_strdup(s_Default.c_str());
    format->freq = 44100;
    format->channels = 2;
    return 0;
}

TEST(SoundDevice, TellsWhenThePlayerChoosesAnotherDefault) {
    setenv("SDL_AUDIODRIVER", "dummy", 1);
    const auto device = Platform::CreateSoundDevice();
    int changes = 0;
    Platform::SoundDeviceEvents events;
    events.DefaultDeviceChanged = [&] { ++changes; };
    const auto open = [&] {
        return device->CreateEngine(events) + device->CreateMasteringVoice() + device->CreateSourceVoice(48000) +
               device->Start();
    };
    // 960 floats make 480 frames of two channels, or 10 ms at 48000 Hz, so play(250) submits 2.5
    // seconds of silence.
    static constexpr std::array<float, 960> kSilence{};
    const auto play = [&](int buffers) {
        for (int i = 0; i < buffers; ++i) EXPECT_EQ(device->Submit(kSilence.data(), 480), 0u);
    };
    ASSERT_EQ(open(), 0u);
    EXPECT_FALSE(device->GetFormat().Headphones);
    play(250);
    EXPECT_EQ(changes, 0);

    s_Default = "USB Headset";
    play(250);
    EXPECT_EQ(changes, 1);
    device->Close();
    ASSERT_EQ(open(), 0u);
    EXPECT_TRUE(device->GetFormat().Headphones);
    play(250);
    // The reopened device starts out with the headset as its default, so the same name isn't
    // reported again and the count stays at 1.
    EXPECT_EQ(changes, 1);
    device->Close();
}
