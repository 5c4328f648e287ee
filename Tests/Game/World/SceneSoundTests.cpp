/*
 * Mixes a map's sound offline beside a chimney and checks that it stops on StopSounds, returns
 * with the next world update and ends when another map is loaded.
 */
#include "World/GameWorld.h"

#include "Audio/Audio.h"
#include "Mech/MechState.h"

#include <gtest/gtest.h>

#include <algorithm>

TEST(SceneSound, ChimneysHissUntilTheGameRestsOrLeavesTheMap) {
    Engine::StartAudio({.SilentReason = "test", .BankPath = {}});
    Engine::Audio::Get().Output->SetOffline(true);
    {
        // The inner scope destroys the world before the audio is shut down.
        GameWorld world;
        ASSERT_TRUE(world.LoadMap(FindMapPath("PumpSeven")));
        const DirectX::XMFLOAT3 chimney{-82, 53, -38};
        Engine::Audio::Get().System->Spatial().SetListener(chimney, {0, 0, 1}, {0, 1, 0});
        const auto hear = [&](bool plays) {
            std::vector<float> heard(1600);
            // Each round overwrites the buffer, so only the last block is judged.
            for (int i = 0; i < 30; ++i) {
                if (plays) world.Update(1 / 60.0f, MechState(), chimney);
                Engine::UpdateAudio(1 / 60.0f);
                Engine::PullAudioMix(heard.data(), 800);
            }
            return std::ranges::max(heard);
        };
        EXPECT_GT(hear(true), 0.005f);
        world.StopSounds();
        // Gives the sound time to fade before the next call measures.
        hear(false);
        EXPECT_LT(hear(false), 0.001f);
        EXPECT_GT(hear(true), 0.005f);
        world.LoadMap(FindMapPath("ProvingGround"));
        hear(true);
        EXPECT_LT(hear(true), 0.001f);
    }
    Engine::ShutdownAudio();
}
