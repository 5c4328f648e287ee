/*
 * Checks how a sound is placed around a listener. Two tests work out a mix or a distance gain from
 * plain values, with the listener left at its defaults; the last one runs the live path. There a
 * voice must be started in the mixer before it gets an emitter, and updates then carry occlusion,
 * velocity and the end of the voice from step to step.
 */
#include "Audio/SpatialAudio.h"

#include <gtest/gtest.h>

using namespace Engine;

namespace {

SpatialMix Hear(const DirectX::XMFLOAT3& position, bool headphones = false, const Sound3DParams& values = {1, 200}) {
    return ComputeSpatialMix({}, {position, {}, {0, 0, 1}}, values, 0, headphones);
}

} // namespace

TEST(SpatialAudio, SidesDistancesAndMotionAreHeard) {
    const SpatialMix ahead = Hear({0, 0, 10}), left = Hear({-10, 0, 0}), behind = Hear({0, 0, -10});
    EXPECT_NEAR(ahead.LeftGain, ahead.RightGain, 1e-5f);
    EXPECT_GT(left.LeftGain, 10 * left.RightGain);
    EXPECT_LT(behind.LeftCutoff, ahead.LeftCutoff);
    EXPECT_GT(ahead.LeftGain, Hear({0, 0, 50}).LeftGain);
    EXPECT_EQ(Hear({0, 0, 200}).LeftGain, 0);
    // A sound at the ear has no side.
    EXPECT_NEAR(Hear({0.01f, 0, 0}).LeftGain, Hear({0.01f, 0, 0}).RightGain, 0.05f);

    const SpatialMix worn = Hear({10, 0, 0}, true);
    EXPECT_GT(worn.LeftDelay, 0.0005f);
    EXPECT_EQ(worn.RightDelay, 0);
    EXPECT_LT(worn.LeftCutoff, worn.RightCutoff);

    const EmitterState coming{{0, 0, 50}, {0, 0, -30}, {0, 0, 1}};
    // The sound closes in at 30 units per second; with sound in air at about 343 m/s that gives
    // 343 / 313, or 1.096.
    EXPECT_GT(ComputeSpatialMix({}, coming, {1, 200}, 0, false).Doppler, 1.05f);
}

TEST(SpatialAudio, CurvesReachSilenceAtTheirEnd) {
    const Sound3DParams inverse{2, 100}, linear{2, 100, 1, RolloffCurve::Linear}, none{2, 100, 1, RolloffCurve::None};
    for (const Sound3DParams& values : {inverse, linear, none}) {
        EXPECT_EQ(DistanceGain(2, values), 1);
        EXPECT_EQ(DistanceGain(100, values), 0);
    }
    EXPECT_EQ(DistanceGain(99, none), 1);
    EXPECT_NEAR(DistanceGain(51, linear), 0.5f, 1e-5f);
    // A plain 2 / 51 is 0.039, but at 99.9 it would still be 0.02, so the curve must fade further
    // to reach its end without a step.
    EXPECT_LT(DistanceGain(51, inverse), 0.05f);
    EXPECT_LT(DistanceGain(99.9f, inverse), 0.001f);
}

TEST(SpatialAudio, WallsMuffleAndTeleportsDoNotHowl) {
    const auto mixer = std::make_shared<AudioMixer>(48000, 8);
    SpatialAudio spatial(mixer);
    spatial.SetListener({}, {0, 0, 1}, {0, 1, 0});
    auto tone = std::make_shared<SoundBuffer>();
    tone->Samples.assign(48000, 0.5f);
    VoiceStart start;
    start.Is3D = true;
    const VoiceId voice = mixer->StartVoice(start, tone);
    spatial.AddEmitter(voice, {1, 200}, {{0, 0, 20}, {}, {0, 0, 1}}, "Tone", 0);

    spatial.IsBlocked = [](const auto&, const auto& to) { return to.z > 10; };
    for (int i = 0; i < 60; ++i) spatial.Update(1 / 60.0f);
    ASSERT_TRUE(spatial.FindEmitter(voice));
    EXPECT_NEAR(spatial.FindEmitter(voice)->Occlusion, 1, 1e-3f);
    EXPECT_EQ(spatial.GetStats().Rays, 3);

    // Five hundred units in 1/60 s would read as 30000 units per second, so such a jump must count
    // as no motion.
    spatial.SetListener({0, 0, -500}, {0, 0, 1}, {0, 1, 0});
    spatial.Update(1 / 60.0f);
    EXPECT_EQ(spatial.Listener.Velocity, DirectX::XMFLOAT3{});

    mixer->Stop(voice, 0);
    spatial.Update(1 / 60.0f);
    EXPECT_FALSE(spatial.FindEmitter(voice));
}
