#include "HudStage.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <cstdlib>

namespace {

using Engine::UI::Rect;

constexpr std::pair<int, int> kSizes[] = {{960, 540}, {1280, 720}, {1920, 1080}, {2560, 1080}, {3840, 2160}};

struct Scene {
    const char* Name;
    GameOptions Options;
};

GameOptions Fight(std::string profile, std::string mech) {
    GameOptions options;
    options.MapName = "ProvingGround";
    options.ControlProfile = std::move(profile);
    options.MechClass = std::move(mech);
    options.MechClassGiven = true;
    options.MissionStart = 2;
    options.Enemy = options.Shoot = options.HitMe = true;
    return options;
}

/// For whoever wants to look at them.
void Keep(const HudStage& stage, const std::string& name) {
    if (const char* folder = std::getenv("HUD_PICTURES"))
        stage.Painter.SavePng(std::filesystem::path(folder) / (name + ".png"));
}

/// The texts that cover each other, in pairs.
std::string FindClashes(const HudStage& stage) {
    const auto overlaps = [](const Rect& a, const Rect& b) {
        constexpr float kTouch = 1.5f; // pixels
        return a.X + kTouch < b.Right() && b.X + kTouch < a.Right() && a.Y + kTouch < b.Bottom() &&
               b.Y + kTouch < a.Bottom();
    };
    std::string clashes;
    for (std::size_t i = 0; i < stage.Texts.size(); ++i)
        for (std::size_t k = i + 1; k < stage.Texts.size(); ++k)
            if (const Rect& a = stage.Texts[i].Box, &b = stage.Texts[k].Box; overlaps(a, b))
                clashes += fmt::format("({:.0f}, {:.0f}, {:.0f} x {:.0f}) and ({:.0f}, {:.0f}, {:.0f} x {:.0f})\n", a.X,
                                       a.Y, a.Width, a.Height, b.X, b.Y, b.Width, b.Height);
    return clashes;
}

TEST(Instruments, NoTextCoversAnotherAtAnySize) {
    Scene scenes[] = {{"kyrell", Fight("KF-Modern", "Cyclops")},
                      {"keys", Fight("KF-Modern", "Cyclops")},
                      {"classic", Fight("Classic", "Medium")},
                      {"course", Fight("Classic", "Heavy")}};
    scenes[0].Options.Wingmen = scenes[1].Options.Wingmen = 3;
    scenes[3].Options.MapName = "ChallengeCourse";
    for (const Scene& scene : scenes)
        for (const auto& [width, height] : kSizes) {
            const std::string name = fmt::format("{}-{}x{}", scene.Name, width, height);
            HudStage stage(scene.Options, width, height);
            stage.Play(4);
            if (name.starts_with("keys")) {
                stage.Game.Hold("HudPanel");
                stage.Play(ScriptedGame::kStep);
                stage.Game.Hold("HudPanel", false);
            }
            stage.Play(1);
            Keep(stage, name);
            EXPECT_GT(stage.Texts.size(), 30u) << name;
            EXPECT_EQ(FindClashes(stage), "") << name;
        }
}

} // namespace
