/*
 * Checks that the game's settings survive being written as JSON and read again, and that bad
 * values do no harm. Most tests go through WriteGameSettings and ReadGameSettings with a document
 * in memory. One also moves a row of the real options page to see what is saved, and the last
 * applies camera options to a tuning directly.
 */
#include "Menus/GameSettingsFile.h"

#include "Core/JsonMember.h"
#include "Menus/OptionsPages.h"

#include <gtest/gtest.h>

#include <limits>

namespace {

// Reads into default settings, so whatever the text leaves out keeps its default. Text that
// doesn't parse fails the test and gives the defaults.
GameSettings Read(std::string_view text) {
    GameSettings settings;
    const auto document = Engine::JsonValue::Parse(text);
    EXPECT_TRUE(document);
    if (document) ReadGameSettings(*document, settings);
    return settings;
}

} // namespace

TEST(GameSettingsFile, WhatIsWrittenReadsBack) {
    GameSettings settings;
    settings.CameraShake = 0.5f;
    settings.ControlProfile = "KF-Modern";
    settings.ClassicUnlocked = true;
    settings.Ai = AiTier::High;
    settings.Options.Camera.ChaseFov = 80;
    settings.Options.Camera.PadFreeLook = 2;
    settings.Options.Hud.Palette = 2;
    settings.Options.Accessibility.TextSize = 2;
    settings.Options.Gameplay.Difficulty = 0;
    settings.Options.Gameplay.MissionStart = 1;
    settings.Hangar.Mech = "Cyclops";
    settings.Hangar.Groups["Cyclops.kyrell"] = {1, 4, 0};
    settings.Hangar.Armor["Medium"]["head"] = 70;
    settings.Hangar.MissionsCompleted = 3;

    Engine::JsonValue root = Engine::JsonValue::MakeObject();
    WriteGameSettings(settings, settings.Graphics, settings.Render, root);
    GameSettings back;
    ReadGameSettings(root, back);
    EXPECT_EQ(back.Options, settings.Options);
    EXPECT_EQ(back.Hangar, settings.Hangar);
    EXPECT_EQ(back.ControlProfile, settings.ControlProfile);
    EXPECT_EQ(back.CameraShake, settings.CameraShake);
    EXPECT_EQ(back.Ai, settings.Ai);
    EXPECT_TRUE(back.ClassicUnlocked);
    EXPECT_EQ(back.Render, settings.Render);

    // Writing what was read must give the same text, which also covers members that are not
    // compared one by one above.
    Engine::JsonValue again = Engine::JsonValue::MakeObject();
    WriteGameSettings(back, back.Graphics, back.Render, again);
    EXPECT_EQ(again.Dump(), root.Dump()) << "else every run would write the file anew";
}

TEST(GameSettingsFile, APaletteForOneRunIsNotKept) {
    const auto write = [](const GameSettings& settings) {
        Engine::JsonValue root = Engine::JsonValue::MakeObject();
        WriteGameSettings(settings, settings.Graphics, settings.Render, root);
        return Engine::JsonMember(Engine::JsonMember(Engine::JsonMember(root, "options"), "hud"), "palette").AsString();
    };
    GameSettings settings;
    settings.Options.Hud.Palette = 2;
    // Palette is the one in use and SavedPalette the one for the file. With 2 in use and 1 saved,
    // "red-green" is written and not "blue-yellow".
    settings.Options.Hud.SavedPalette = 1;
    EXPECT_EQ(write(settings), "red-green");

    OptionsState state;
    state.Context.Settings = &settings;
    state.Tab = TabHud;
    OptionsPages pages(state);
    Engine::UI::Widget list(Engine::UI::WidgetKind::Stack);
    pages.BuildList(list);
    const auto* row = dynamic_cast<Engine::UI::ChoiceWidget*>(list.Find("opt.palette"));
    ASSERT_TRUE(row);
    for (const auto& [palette, name] : {std::pair{0, "standard"}, std::pair{2, "blue-yellow"}}) {
        // Setting the row counts as the player's choice, so it must replace the saved palette too:
        // 2 now gives "blue-yellow".
        row->Set(palette);
        EXPECT_EQ(write(settings), name) << "the player's own choice";
    }
}

TEST(GameSettingsFile, NonsenseLeavesWhatWasThere) {
    const GameSettings settings = Read(R"({
        "game": {"cameraShake": 2.5, "skipIntros": "yes", "controlProfile": ""},
        "ai": {"tier": "ultra"},
        "hangar": {"groups": {"Cyclops": [1, 9, -2, "x"]}, "armor": {"Medium": {"head": 95}}, "paint": "",
                   "missionsCompleted": -3},
        "options": {"camera": {"freeLook": 2.9, "mouseSensitivity": 99, "chaseFov": "wide"},
                    "hud": {"palette": "sepia"}, "accessibility": {"textSize": -3},
                    "gameplay": {"difficulty": "hard", "missionStart": "Short"}}})");
    // Numbers out of range go to the nearest limit: 2.5 becomes 1 here, and further down 95
    // becomes 80 and 99 becomes 3.
    EXPECT_EQ(settings.CameraShake, 1);
    EXPECT_FALSE(settings.SkipIntros);
    EXPECT_EQ(settings.ControlProfile, GameSettings{}.ControlProfile);
    EXPECT_EQ(settings.Ai, AiTier::Auto);
    // Each entry is mended by itself, so the list keeps its length: 9 drops to 4, -2 rises to 0
    // and "x" turns into 1.
    EXPECT_EQ(settings.Hangar.Groups.at("Cyclops"), (std::vector<int>{1, 4, 0, 1}));
    EXPECT_EQ(settings.Hangar.Armor.at("Medium").at("head"), 80);
    EXPECT_EQ(settings.Hangar.Paint, "stock");
    EXPECT_EQ(settings.Hangar.MissionsCompleted, 0);
    // A fraction is cut off, not rounded: 2.9 gives 2.
    EXPECT_EQ(settings.Options.Camera.FreeLook, 2);
    EXPECT_EQ(settings.Options.Camera.MouseSensitivity, 3);
    EXPECT_FALSE(settings.Options.Camera.ChaseFov);
    EXPECT_EQ(settings.Options.Accessibility.TextSize, 0);
    // "hard" is a proper name and is read as 2 amid the bad values around it. "Short" is not,
    // because the written name is "short" in small letters.
    EXPECT_EQ(settings.Options.Gameplay.Difficulty, 2);
    EXPECT_EQ(settings.Options.Gameplay.MissionStart, 0);

    EXPECT_EQ(Read(R"({"options": {"version": 2, "hud": {"scale": 0.8}}})").Options, PlayerOptions{})
        << "options of a newer build aren't read";
}

TEST(GameSettingsFile, CameraOptionsStayWithinTheirLimits) {
    const CameraTuning base;
    CameraOptions options;
    options.ChaseFov = 120;
    // NaN compares false with both limits, so clamping alone would let it through; the base
    // distance has to stand in for it. The field of view of 120 is simply cut to 100.
    options.Distance = std::numeric_limits<float>::quiet_NaN();
    const CameraTuning tuning = ApplyCameraOptions(options, base);
    EXPECT_EQ(tuning.Fov, 100);
    EXPECT_EQ(tuning.Distance, base.Distance);
    EXPECT_EQ(tuning.CockpitLookYaw, base.CockpitLookYaw);
}
