/*
 * Checks that an explosion leaves a scorch mark on dry ground but not on water, and that loading a
 * map takes away marks and particles. Stub loaders stand in for the texture files.
 */
#include "World/Battlefield.h"

#include "Controls/GameOptions.h"
#include "Gameplay/ParticleTextureRegistry.h"
#include "Support/TemporaryFolder.h"
#include "View/SceneView.h"

#include <gtest/gtest.h>

TEST(Battlefield, ShellsScorchEarthButNoWaterUntilTheMapIsLeft) {
    auto& pictures = Engine::ParticleTextureRegistry::Instance();
    pictures.SetLoader([](const auto&, std::string&) { return Engine::TextureData(); },
                       [](Engine::TextureData&&, const std::string&) { return 1; });
    pictures.FindSlot("scorch.png");
    pictures.LoadPending(true);

    const TemporaryFolder folder;
    const std::string map = folder
                                .Write("Pool.scene.json", R"json({"schemaVersion": 1, "entities": [
        {"name": "Ground: water (a pool)", "transform": {"position": [0, 0.07, 0], "scale": [30, 0.14, 30]}}]})json")
                                .string();
    const GameOptions options;
    Battlefield field(options);
    field.LoadEffects();
    field.LoadMap(map);
    // Each call also moves the effects on by 0.1 s, so the calls can't be reordered freely.
    const auto draw = [&] {
        Engine::SceneView view;
        field.UpdateEffects(0.1f);
        field.AppendDraws(view);
        return std::pair(view.Decals.size(), !view.Particles.empty());
    };
    EXPECT_EQ(draw(), std::pair(std::size_t{0}, false));
    // The pool reaches 15 from the origin and its top is at 0.07 + 0.14 / 2 = 0.14, so this hits
    // water.
    field.ShowImpact(ImpactEffect::Explosion, {5, 0.14f, 5});
    EXPECT_EQ(draw(), std::pair(std::size_t{0}, true));
    field.ShowImpact(ImpactEffect::Explosion, {50, 0, 5});
    EXPECT_EQ(draw(), std::pair(std::size_t{1}, true));
    field.LoadMap(map);
    EXPECT_EQ(draw(), std::pair(std::size_t{0}, false));
    // The registry is shared by the whole process, so the stubs would otherwise outlive this test.
    pictures.SetLoader({}, {});
}
