/*
 * Checks that painted markings lie on the mech and go with the armour under them. The picture
 * registry is a shared instance, so the test gives it a loader that reads no files, paints once to
 * request the pictures, loads them and only then counts decals.
 */
#include "Bodies/Markings.h"

#include "Gameplay/ParticleTextureRegistry.h"
#include "Mech/MechController.h"
#include "Mech/MechHealth.h"
#include "View/SceneView.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

TEST(Markings, StandOnTheArmourThatIsLeft) {
    auto& pictures = Engine::ParticleTextureRegistry::Instance();
    pictures.SetLoader([](const auto&, std::string&) { return Engine::TextureData{}; },
                       [](Engine::TextureData&&, const std::string&) { return 3; });
    for (const char* name : {"Medium", "Paragon", "Warden", "Cyclops", "Bulwark"}) {
        MechController mech;
        mech.Reset(StandardClass(name), {100, 0, 50}, 30);
        MechHealth health;
        health.Reset(mech.State().Class);
        const auto paint = [&] {
            std::vector<Engine::Decal> decals;
            AppendMarkings(decals, mech.State(), &health, {}, 42, "corvane");
            return decals;
        };
        paint(); // asks for the pictures
        pictures.LoadPending(true);

        const std::vector<Engine::Decal> whole = paint();
        EXPECT_GE(whole.size(), 5u) << name;
        EXPECT_TRUE(std::ranges::all_of(whole, [](const Engine::Decal& decal) {
            // Near the place given to Reset, so markings left at the origin would fail.
            return std::abs(decal.Position.x - 100) < 6 && std::abs(decal.Position.z - 50) < 6 && decal.Position.y > 2;
        })) << name;
        // The damage adds up: a lost side takes some markings, the lost centre the rest.
        health.Structure[MechSection::LeftTorso] = 0;
        EXPECT_LT(paint().size(), whole.size()) << name;
        health.Structure[MechSection::CenterTorso] = 0;
        EXPECT_TRUE(paint().empty()) << name;
    }

    MechController stranger;
    stranger.Reset(StandardClass("Medium"), {}, 0);
    std::vector<Engine::Decal> decals;
    AppendMarkings(decals, stranger.State(), nullptr, {}, 42, "nobody");
    // Nothing was loaded after this emblem was asked for, unlike the other one.
    EXPECT_TRUE(RetryMissingEmblem("Textures/emblem_nobody.png"));
    EXPECT_FALSE(RetryMissingEmblem("Textures/emblem_corvane.png")) << "it is there";
    pictures.SetLoader({}, {});
}

} // namespace
