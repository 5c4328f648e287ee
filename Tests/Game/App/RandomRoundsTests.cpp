/*
 * Plays one short, random round through PlayedApp, with options and input all drawn from a single
 * seeded generator. Since each draw advances that generator, adding, removing or reordering a roll
 * changes everything chosen after it for the same seed.
 */
#include "Game/App/PlayedApp.h"

#include <fmt/format.h>

#include <random>

namespace {

constexpr const char* kMaps[] = {"Anchorage",   "AnchorageRain", "Breakwater",      "ChallengeCourse",
                                 "CustomsYard", "LanternHill",   "LanternHillSnow", "ProvingGround",
                                 "PumpSeven",   "SaltPansWar",   "TestGround",      "UnitsTest"};
constexpr const char* kMechs[] = {"Light", "Medium", "Heavy", "Paragon", "Warden", "Cyclops", "Bulwark"};
constexpr const char* kProfiles[] = {"Classic", "KF-Faithful", "KF-Modern"};

// A child at the keyboard. Always the same one, but for many others:
//
//     AppTests --gtest_filter=RandomRound.* --gtest_shuffle --gtest_repeat=1000
TEST(RandomRound, NoKeysEndTheGame) {
    const int seed = testing::UnitTest::GetInstance()->random_seed();
    // The engine replaces a seed of 0 with 1, so without the added 1 the seeds 0 and 1 would play
    // the same round.
    std::minstd_rand random(static_cast<std::uint32_t>(seed) + 1);
    // Gives 0 to sides - 1, so sides must not be zero.
    const auto roll = [&](int sides) { return static_cast<int>(random() / 8 % static_cast<std::uint32_t>(sides)); };
    const auto any = [&](const auto& names) { return names[static_cast<std::size_t>(roll(std::size(names)))]; };

    GameOptions options{.CockpitView = roll(2) == 0, .MechClass = any(kMechs), .MechClassGiven = true};
    options.ControlProfile = any(kProfiles);
    options.MapName = any(kMaps);
    options.Enemy = roll(2) == 0;
    options.EnemyCount = 1 + roll(3);
    options.Wingmen = roll(3);
    options.MissionStart = 2;
    options.FirstStage = BootStage::Game;
    // Any failure below then names the seed and the main choices needed to replay the round.
    SCOPED_TRACE(
        fmt::format("seed {}: {} on {}, {}", seed, options.MechClass, options.MapName, options.ControlProfile));
    PlayedApp::Play(options, [&](PlayedApp& game) {
        for (int press = 0; press < 40 && !game.WantsToEnd(); ++press) {
            // Of ten kinds, 0 moves the mouse, 1 and 2 press it, and the other seven press a key.
            const int kind = roll(10);
            const int frames = 1 + roll(6);
            if (kind == 0)
                game.MoveMouse(static_cast<float>(roll(101) - 50), static_cast<float>(roll(101) - 50), frames);
            else if (kind <= 2)
                game.PressMouse(frames);
            else
                game.Press(0x08 + roll(0xDF - 0x08), frames);
        }
    });
}

} // namespace
