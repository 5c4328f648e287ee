/*
 * Tests the layers above the mixer: a sound bank read from JSON, the system that plays its sounds
 * by name, distance or as music, and the player's volume settings. WriteBank puts a short tone and
 * a bank into the user folder, and the tests load it from there. Faulty values in a bank or in
 * settings fall back or are clamped, while sounds without a usable file are left out and reported.
 * Voices move on when the mixer mixes and delayed sounds when Update is called, so the two clocks
 * can be advanced apart.
 */
#include "Audio/AudioSettings.h"
#include "Audio/SoundSystem.h"

#include "Core/Files.h"
#include "Core/Json.h"
#include "Core/Paths.h"

#include <gtest/gtest.h>

using namespace Engine;

namespace {

std::filesystem::path WriteBank(std::string_view json) {
    const std::filesystem::path folder = GetUserFolder() / "bank";
    // The tone lasts 0.1 seconds. It lies beside the bank because the names in the bank are looked
    // up from its folder.
    WriteFileAtomic(folder / "tone.wav", EncodeWav({48000, 1, std::vector<float>(4800, 0.5f)}), false);
    WriteFileAtomic(folder / "sounds.json", json, false);
    return folder / "sounds.json";
}

} // namespace

TEST(SoundBank, ReadsWhatIsGoodAndReportsTheRest) {
    SoundBank bank;
    std::vector<std::string> errors;
    ASSERT_TRUE(bank.LoadFile(WriteBank(R"({"version": 1, "sounds": {
        "Odd": {"file": "tone.wav", "bus": "music", "priority": 5000, "maxInstances": 2.9, "volume": "loud",
                "minDistance": 80, "coneInner": 90, "coneOuter": 10},
        "Empty": {"file": ""},
        "Lost": {"files": ["", "gone.wav"]},
        "Radio": {"file": "tone.wav", "bus": "Radio", "stream": true}}})"),
                              errors));
    // Just the missing files are reported. The text given as a volume and the unknown bus Radio
    // are replaced without a message, as is the empty name in the list of Lost.
    EXPECT_EQ(errors,
              (std::vector<std::string>{"sound 'Empty' has no file", "sound 'Lost': gone.wav: can't read the file"}));
    ASSERT_EQ(bank.Sounds().size(), 2u);
    const SoundDef& odd = *bank.Find("Odd");
    EXPECT_EQ(odd.Bus, AudioBus::Music);
    // Out of range, the priority is clamped from 5000 to 1000, and 2.9 instances are cut down to
    // 2.
    EXPECT_EQ(odd.Priority, 1000);
    EXPECT_EQ(odd.MaxInstances, 2);
    EXPECT_EQ(odd.Volume, 1);
    // Outer limits can't lie inside inner ones: the greatest distance ends up at the least
    // distance of 80, and the outer cone of 10 is raised to the inner 90.
    EXPECT_EQ(odd.Spatial.MaxDistance, 80);
    EXPECT_EQ(odd.Spatial.ConeOuter, 90);
    EXPECT_EQ(bank.Find("Radio")->Bus, AudioBus::SFX);
    // Sounds that were left out use up no number, so Radio comes right after Odd.
    EXPECT_EQ(bank.Find("Radio")->Id, 2);
    // Just Odd counts here: Radio is streamed and keeps no decoded samples.
    EXPECT_EQ(bank.DecodedBytes(), 4800 * sizeof(float));

    EXPECT_FALSE(bank.LoadFile(WriteBank(R"({"version": 2, "sounds": {}})"), errors));
    // New messages are appended to the earlier ones, so the latest is at the back.
    EXPECT_EQ(errors.back(), "sound bank version 2 is newer than this build reads (up to 1)");
}

TEST(SoundSystem, StartsSoundsWithinEarshotAndOnePieceOfMusic) {
    SoundSystem system(48000, 8);
    std::vector<std::string> errors;
    system.LoadBankFile(WriteBank(R"({"sounds": {
        "Shot": {"file": "tone.wav", "maxDistance": 50}, "Hum": {"file": "tone.wav", "loop": true, "maxDistance": 50},
        "Calm": {"file": "tone.wav", "loop": true}, "Storm": {"file": "tone.wav", "loop": true, "stream": true}}})"),
                        errors);
    EXPECT_FALSE(system.Play("Nothing").IsPlaying());
    // The greatest distance itself is already out of earshot; 49 is within it.
    EXPECT_FALSE(system.Play3D("Shot", {{0, 0, 50}, {}, {}}).IsPlaying());
    EXPECT_TRUE(system.Play3D("Shot", {{0, 0, 49}, {}, {}}).IsPlaying());
    // A loop starts even far outside its range, since it may come into earshot later.
    EXPECT_TRUE(system.Play3D("Hum", {{0, 0, 500}, {}, {}}).IsPlaying());

    const SoundHandle calm = system.PlayMusic("Calm", 1);
    // Asking for the music that already plays must not restart it, so the same voice comes back.
    EXPECT_EQ(system.PlayMusic("Calm", 1).Voice(), calm.Voice());
    const SoundHandle storm = system.PlayMusic("Storm", 1);
    // The old piece counts as stopped at once, although its fade takes a second.
    EXPECT_FALSE(calm.IsPlaying());
    EXPECT_TRUE(storm.IsPlaying());
    system.StopMusic(0);
    EXPECT_FALSE(storm.IsPlaying());
}

TEST(SoundSystem, LetsADistantSoundTurnIntoAnother) {
    SoundSystem system(48000, 8);
    std::vector<std::string> errors;
    system.LoadBankFile(WriteBank(R"({"sounds": {
        "Shot": {"file": "tone.wav", "minDistance": 10, "maxDistance": 100, "far": "Roll"},
        "Gun": {"file": "tone.wav", "minDistance": 10, "maxDistance": 100, "far": "Roll", "answer": 0.3},
        "Roll": {"file": "tone.wav", "minDistance": 10, "maxDistance": 1000}}})"),
                        errors);
    // Counts the voices a given time after a shot. Nothing is mixed before the count, so the 0.1
    // second tone can't end even when seconds pass.
    const auto voices = [&](float distance, float seconds, std::string_view name = "Shot") {
        system.Play3D(name, {{0, 0, distance}, {}, {}});
        system.Update(seconds);
        const int active = system.Mixer().GetStats().ActiveVoices;
        // Clears up for the next call: a late roll is started now so that it can't turn up there,
        // then stopped with the rest, and the mix lets the stopped voices finish fading.
        system.Update(10);
        system.Mixer().StopAll(0);
        std::vector<float> rest(2 * 4800);
        system.Mixer().Mix(rest.data(), 4800);
        return active;
    };
    EXPECT_EQ(voices(5, 1), 1);      // the shot
    // The roll arrives at about the speed of sound: 50 away takes some 0.15 seconds, and 500 away
    // some 1.47, between the 1.4 and 1.5 tried below.
    EXPECT_EQ(voices(50, 0.1f), 1);  // the shot, and the roll is on its way
    EXPECT_EQ(voices(50, 0.2f), 2);  // both
    EXPECT_EQ(voices(500, 1.4f), 0); // too far for the shot
    EXPECT_EQ(voices(500, 1.5f), 1); // the roll
    EXPECT_EQ(voices(2000, 9), 0);   // nothing

    // The country answers a gun nearby, too, a moment later.
    EXPECT_EQ(voices(5, 0.2f, "Gun"), 1);
    // At 5 the gun is nearer than its least distance of 10, where Shot got no roll; with answer
    // set, the roll comes between 0.2 and 0.4 seconds.
    EXPECT_EQ(voices(5, 0.4f, "Gun"), 2);
}

TEST(AudioSettings, KeepsWhatTheFileGetsWrong) {
    AudioSettings settings;
    // 1.5 is clamped to full volume, the text is ignored, and Headphones with a capital isn't
    // recognised, so the output stays on auto.
    settings.Read(*JsonValue::Parse(R"({"musicVolume": 1.5, "sfxVolume": "high", "uiMuted": true,
                                        "spatialOutput": "Headphones"})"));
    EXPECT_EQ(settings.Describe(), "Master 100%, Music 100%, SFX 100%, UI 100% (muted), Ambience 100%");
    AudioSettings changed = settings;
    // Both values round to 100%, so there is no change worth telling.
    changed.Volume[1] = 0.996f;
    EXPECT_EQ(DescribeAudioChange(settings, changed), "");
    changed.Volume[1] = 0.5f;
    changed.Muted[3] = false;
    changed.Output = SpatialOutput::Headphones;
    EXPECT_EQ(DescribeAudioChange(settings, changed), "Music 100% -> 50%, UI unmuted, 3D for auto -> headphones");

    JsonValue json;
    changed.Write(json);
    AudioSettings again;
    again.Read(json);
    EXPECT_EQ(DescribeAudioChange(changed, again), "");

    // What the command line gave for one run stays out of the file.
    changed.Volume[0] = 0.75f;
    // The 0.75 has to be set first: the command line covers it for this run, and Write still
    // stores the covered value.
    changed.ApplyCommandLine(std::vector<std::string>{"--volume=25"});
    EXPECT_EQ(changed.Volume[0], 0.25f);
    changed.Write(json);
    again.Read(json);
    EXPECT_EQ(again.Volume[0], 0.75f);
}
