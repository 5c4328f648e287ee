/*
 * Plays scripted games with the audio mixed offline and judges the samples themselves. Hear runs
 * the game step by step, moves the listener along with the pilot, updates the audio and appends
 * one step of sound, which the tests then measure for peaks or average loudness. Audio is started
 * and shut down around each test.
 */
#include "ScriptedGame.h"

#include "Audio/Audio.h"
#include "World/Acoustics.h"

#include <gtest/gtest.h>

namespace {

struct BattleSoundTest : testing::Test {
    BattleSoundTest() {
        Engine::StartAudio({.SilentReason = "test", .BankPath = {}});
        Engine::Audio::Get().Output->SetOffline(true);
    }
    ~BattleSoundTest() override { Engine::ShutdownAudio(); }

    /// What the pilot hears of the next seconds, left and right in turn.
    std::vector<float> Hear(ScriptedGame& game, float seconds) {
        // At 48,000 frames a second, 800 frames last a sixtieth of a second, so the sound keeps
        // pace only with a game step of that length.
        constexpr std::uint32_t kFrames = 800;
        std::vector<float> heard;
        game.Play(seconds, [&] {
            const MechState& mech = game.Round.You.Mech.Controller.State();
            const GroundVector ahead = ForwardOf(mech.TorsoHeading);
            Engine::Audio::Get().System->Spatial().SetListener(PilotEye(mech), {ahead.X, 0, ahead.Z}, {0, 1, 0});
            Engine::UpdateAudio(game.kStep);
            // Two samples a frame. Growing may move the buffer, so the write position is worked
            // out afterwards.
            heard.resize(heard.size() + 2 * kFrames);
            EXPECT_TRUE(Engine::PullAudioMix(heard.data() + heard.size() - 2 * kFrames, kFrames));
            return false;
        });
        return heard;
    }
};

TEST_F(BattleSoundTest, NothingClipsUnderFire) {
    GameOptions options;
    options.MapName = "ProvingGround";
    options.MechClass = "Cyclops";
    options.MechClassGiven = options.Enemy = options.Shoot = true;
    options.EnemyCount = 3;
    ScriptedGame game{options};
    ShapeAcoustics(game.Round.Field.World);
    game.Drive = [&](MechInput&) { game.Round.You.Mech.Controller.SetThrottle(0.7f); };
    std::vector<float> heard = Hear(game, 40);
    ForgetAcoustics();
    for (float& sample : heard) sample = std::abs(sample);
    EXPECT_GT(std::ranges::max(heard), 0.3f);
    // A sample of exactly 1 is at full scale. The check above makes sure that a silent mix can't
    // pass.
    EXPECT_LT(std::ranges::count(heard, 1.0f), 10);
}

TEST_F(BattleSoundTest, RainIsHeardUntilTheGameRests) {
    const auto loudness = [](const std::vector<float>& heard) {
        float sum = 0;
        for (const float sample : heard) sum += std::abs(sample);
        return sum / static_cast<float>(heard.size());
    };
    GameOptions options;
    options.MapName = "TestGround";
    options.Weather = "clear";
    // This game is gone before the rainy one is made, so the two are never heard together.
    const float clear = [&] {
        ScriptedGame game{options};
        return loudness(Hear(game, 3));
    }();
    options.Weather = "rain";
    ScriptedGame game{options};
    EXPECT_GT(loudness(Hear(game, 3)), 1.2f * clear);
    Engine::AudioSettings silent, muted, parts;
    silent.Volume[0] = 0;
    muted.Muted[0] = true;
    parts.Muted.fill(true);
    parts.Muted[0] = false;
    for (const Engine::AudioSettings& settings : {silent, muted, parts}) {
        Engine::ApplyAudioSettings(settings);
        // The first second is thrown away, as it may still hold the end of what sounded before.
        Hear(game, 1);
        EXPECT_LT(loudness(Hear(game, 1)), 0.0001f) << "for who wants to hear nothing";
        Engine::ApplyAudioSettings({});
        Hear(game, 1);
    }
    std::vector<float> rest(2 * 48000);
    // Each pull overwrites the buffer, so only the second one is measured and the first may still
    // fade out.
    for (int second = 0; second < 2; ++second) {
        game.Round.StopSounds();
        Engine::PullAudioMix(rest.data(), 48000);
    }
    EXPECT_LT(loudness(rest), 0.0001f);
}

} // namespace
