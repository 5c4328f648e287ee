/*
 * Feeds a flame with a mech's state and a strength each frame and looks at the particles it hands
 * over for drawing. Loading has to come first, as before it nothing is drawn. The second test
 * tells fire from smoke by its glow.
 */
#include "Bodies/ThrusterFlame.h"

#include "Mech/MechState.h"

#include <gtest/gtest.h>

namespace {

TEST(ThrusterFlame, BurnsWithItsStrengthAndFlickers) {
    MechState mech;
    mech.Class = StandardClass("Medium");
    mech.Position = {0, 5, 0};
    mech.LegHeading = mech.TorsoHeading = 90;
    std::vector<Engine::ParticleDraw> particles;
    std::vector<Engine::Light> lights;

    ThrusterFlame flame;
    flame.Emit(mech, 1, false, 0.1f);
    flame.AppendDraws(particles, lights);
    EXPECT_TRUE(particles.empty()) << "nothing is loaded yet";

    ASSERT_TRUE(flame.Load());
    for (int i = 0; i < 30; ++i) flame.Emit(mech, 0, false, 1.0f / 60);
    flame.AppendDraws(particles, lights);
    EXPECT_TRUE(particles.empty());

    // A strength above 1 is cut down to 1.
    for (int i = 0; i < 30; ++i) flame.Emit(mech, 2, false, 1.0f / 60);
    flame.AppendDraws(particles, lights);
    EXPECT_FALSE(particles.empty());
    EXPECT_EQ(flame.Strength, 1);
    EXPECT_NEAR(flame.Position.x, -2.4f, 0.001f); // behind a mech that faces +x
    // The nozzle sits at 0.68 of a height of 12: 5 + 8.16 = 13.16.
    EXPECT_NEAR(flame.Position.y, 5 + 12 * 0.68f, 0.001f);

    int weak = 0;
    for (int i = 0; i < 60; ++i) {
        flame.Emit(mech, 1, true, 1.0f / 60);
        // With the flag set, the flame has to be weak in some frames and strong in others, from 11
        // to 49 weak ones out of 60.
        weak += flame.Strength < 0.2f;
    }
    EXPECT_TRUE(weak > 10 && weak < 50) << weak;
}

TEST(ThrusterFlame, StaysAtTheNozzleOfAMechThatDriftsSideways) {
    MechState mech;
    mech.Class = StandardClass("Medium");
    ThrusterFlame flame;
    ASSERT_TRUE(flame.Load());
    for (int i = 0; i < 60; ++i) {
        // 20 a second to the side, while the mech faces along z.
        mech.Position.x += 20.0f / 60;
        flame.Emit(mech, 1, false, 1.0f / 60);
    }
    std::vector<Engine::ParticleDraw> particles;
    std::vector<Engine::Light> lights;
    flame.AppendDraws(particles, lights);
    int burning = 0;
    float left = 0, smokeLeft = 0;
    for (const Engine::ParticleDraw& particle : particles) {
        const float behind = flame.Position.x - particle.Position.x;
        // Smoke doesn't glow and may trail behind; the fire has to keep up with the nozzle on
        // average.
        if (particle.Emission <= 0) {
            smokeLeft = std::max(smokeLeft, behind);
            continue;
        }
        ++burning;
        left += behind;
    }
    ASSERT_GT(burning, 20);
    EXPECT_NEAR(left / static_cast<float>(burning), 0, 0.4f);
    EXPECT_GT(smokeLeft, 5);
}

} // namespace
