#include "Audio/AudioSettings.h"
#include "Core/Log.h"
#include "Core/Paths.h"
#include "Engine/UI/UiFixture.h"
#include "Mech/Loadout.h"
#include "Menus/Hangar.h"
#include "Menus/MenuNames.h"
#include "Menus/OptionsMenu.h"
#include "Platform/Window/Messages.h"

#include <algorithm>
#include <cmath>

using namespace Engine::UI;

namespace {

/// The options and the hangar with the layouts and texts that players get.
class MenuListsTest : public UiFixture {
protected:
    MenuListsTest() : UiFixture(UiFolders::Find()) {
        Ui.HotReload = false;
        Options.Initialize(Ui);
        OptionsContext.Settings = &Settings;
        OptionsContext.Audio = &Audio;
        OptionsContext.Input = &Input;
        OptionsContext.HasRaytracing = OptionsContext.HasHdrOutput = true;
        OptionsContext.Profiles = {{"First", "One profile."}, {"Second", "Another one."}};

        Hall.Initialize(Ui);
        HallInfo.Classes = Classes;
        HallInfo.LoadoutOf = [](const MechClass&) { return DefaultLoadout(); };
        HallInfo.Devices = &Devices;
    }

    /// Every tab of both menus, in two sizes.
    template <typename Check>
    void ForEachTab(Check check) {
        for (const auto& [width, height] : {std::pair{1920.0f, 1080.0f}, std::pair{1280.0f, 720.0f}})
            for (int tab = 0; tab < kOptionsTabs + static_cast<int>(Hangar::kTabs); ++tab) {
                Width = width;
                Height = height;
                Pointer = {};
                Input.UsingPad = false;
                InHall = tab >= kOptionsTabs;
                if (InHall) {
                    Hall.Open(tab - kOptionsTabs, HallInfo, HallState);
                } else {
                    Options.Open(tab);
                }
                Shown = InHall ? &Hall.GetScreen() : &Options.GetScreen();
                for (int i = 0; i < 3; ++i) Frame();
                const std::string_view name = InHall ? HangarTabName(tab - kOptionsTabs) : OptionsTabName(tab);
                SCOPED_TRACE(fmt::format("{} of the {} at {}", name, InHall ? "hangar" : "options", height));
                check();
            }
    }
    /// True when the player has changed what is saved.
    bool Frame() {
        const auto pressed = Devices.KeyPressed;
        BeginFrame();
        Devices.KeyPressed = pressed; // the hangar reads what is typed
        const bool changed = InHall ? Hall.Update(1.0f / 60, HallState, HallInfo, Input).StateChanged
                                    : Options.Update(OptionsContext).SettingsChanged;
        Devices.KeyPressed.fill(0);
        return changed;
    }
    void OpenHall(int tab) {
        InHall = true;
        Shown = &Hall.GetScreen();
        Hall.Open(tab, HallInfo, HallState);
        Frame();
        Frame();
    }
    /// Holds a slider at three quarters of its row's width for a second. Gives the frames that changed something.
    int HoldSlider(std::string_view id) {
        Shown->Find(id)->ScrollIntoView();
        Frame();
        const Rect row = Shown->Find(id)->GetRect();
        Pointer = {.Valid = true,
                   .X = row.X + row.Width * 0.75f,
                   .Y = row.CentreY(),
                   .PrimaryDown = true,
                   .PrimaryClicked = true};
        int changes = Frame();
        Pointer.PrimaryClicked = false;
        for (int i = 0; i < 60; ++i) changes += Frame();
        Pointer.PrimaryDown = false;
        return changes + Frame();
    }
    void Press(int key) {
        const auto index = static_cast<std::size_t>(key);
        Devices.KeyDown[index] = Devices.KeyPressed[index] = 1;
        Frame();
        Devices.KeyDown[index] = 0;
        Frame();
    }
    /// The rows that the focus visits until it leaves the list.
    std::vector<std::string> Walk(int key) {
        std::vector<std::string> ids;
        for (int i = 0; i < 300 && List().Contains(Shown->GetFocus()); ++i) {
            if (ids.empty() || ids.back() != Shown->GetFocusId()) ids.push_back(Shown->GetFocusId());
            Press(key);
        }
        return ids;
    }
    Widget& List() { return *Shown->Find("list"); }
    std::vector<std::string> RowIds() {
        std::vector<Widget*> rows;
        List().CollectFocusable(rows);
        std::vector<std::string> ids;
        for (const Widget* row : rows) ids.push_back(row->Id);
        return ids;
    }
    bool IsInView(const Widget& widget) {
        return widget.GetRect().Y >= List().GetRect().Y && widget.GetRect().Bottom() <= List().GetRect().Bottom();
    }

    OptionsMenu Options;
    OptionsMenuContext OptionsContext;
    GameSettings Settings;
    Engine::AudioSettings Audio;

    Hangar Hall;
    HangarInfo HallInfo;
    HangarState HallState;
    std::vector<MechClass> Classes = LoadMechClasses();

    bool InHall = false;
    Screen* Shown = nullptr;
};

TEST_F(MenuListsTest, KeysVisitEveryRowAndBothEndsBeforeTheyLeaveAList) {
    ForEachTab([this] {
        std::vector<std::string> rows = RowIds();
        if (rows.empty()) return;
        EXPECT_EQ(Walk(Platform::VK_DOWN), rows);
        EXPECT_LE(List().GetChildren().back()->GetRect().Bottom(), List().GetRect().Bottom());

        Shown->SetFocus(rows.back());
        std::ranges::reverse(rows);
        EXPECT_EQ(Walk(Platform::VK_UP), rows);
        EXPECT_GE(List().GetChildren().front()->GetRect().Y, List().GetRect().Y);
    });
}

TEST_F(MenuListsTest, OnlyTheWheelScrollsUnderThePointer) {
    ForEachTab([this] {
        const Rect view = List().GetRect();
        Pointer.Valid = true;
        Pointer.X = view.CentreX();
        Pointer.Y = view.CentreY();
        Pointer.Wheel = -2;
        Frame();
        Pointer.Wheel = 0;
        Frame();
        const float offset = List().GetScrollOffset();
        for (Pointer.Y = view.Y + 1; Pointer.Y < view.Bottom(); Pointer.Y += 30) {
            Frame();
            Frame();
            ASSERT_EQ(List().GetScrollOffset(), offset) << "at " << Pointer.Y;
        }
    });
}

TEST_F(MenuListsTest, TheFocusedRowStaysInViewWhenTheDeviceChanges) {
    ForEachTab([this] {
        const std::vector<std::string> rows = RowIds();
        if (rows.empty()) return;
        for (std::size_t i = 0; i < rows.size() * 2 / 3; ++i) Press(Platform::VK_DOWN);
        const std::string focus = Shown->GetFocusId();
        Input.UsingPad = true;
        for (int i = 0; i < 3; ++i) Frame();
        EXPECT_EQ(Shown->GetFocusId(), focus);
        if (List().Contains(Shown->GetFocus())) {
            EXPECT_TRUE(IsInView(*Shown->GetFocus())) << focus;
        }
    });
}

TEST_F(MenuListsTest, TheKeyThatBringsTheHangarsPanelBackUsesNoRow) {
    OpenHall(Hangar::TabPaint);
    Press(Platform::VK_DOWN);
    const std::string paint = HallState.Paint;
    Hall.HidePanel(true);
    Press(Platform::VK_RETURN);
    EXPECT_EQ(HallState.Paint, paint);
    Press(Platform::VK_RETURN);
    EXPECT_NE(HallState.Paint, paint);
}

TEST_F(MenuListsTest, ASliderThatIsHeldStillChangesItsValueOnce) {
    OpenHall(Hangar::TabArmour);
    EXPECT_EQ(HoldSlider("armor.head"), 1);

    InHall = false;
    for (const auto& [tab, id] : {std::pair{TabGame, "opt.shake"}, std::pair{TabCamera, "opt.lookYaw"}}) {
        Options.Open(tab);
        Shown = &Options.GetScreen();
        Frame();
        Frame();
        EXPECT_EQ(HoldSlider(id), 1) << id;
    }
}

TEST_F(MenuListsTest, TheMechTurnsWhileTheFacingSliderIsHeld) {
    OpenHall(Hangar::TabMotions);
    HoldSlider("motions.facing");
    const Turntable& table = Hall.Hall.Viewer.Table;
    EXPECT_FALSE(table.Spinning);
    EXPECT_NEAR(std::remainder(table.Yaw - table.TargetYaw(), 360.0f), 0, 0.1f);
}

TEST_F(MenuListsTest, ACallsignIsTypedUntilEnter) {
    using namespace Platform;
    HallState.PilotName = "Zo\u00eb";
    OpenHall(Hangar::TabPilot);
    const auto type = [this](std::initializer_list<int> keys) {
        for (const int key : keys) Press(key);
        return HallState.PilotName;
    };
    EXPECT_EQ(type({VK_RETURN, VK_BACK}), "Zo") << "no half of a letter stays";
    EXPECT_EQ(type({'E', VK_SPACE, 'X', VK_OEM_MINUS, '7'}), "Zoex-7") << "a space is no end";
    EXPECT_EQ(type({VK_RETURN, '8'}), "Zoex-7");
    EXPECT_EQ(type({VK_SPACE, VK_BACK}), "Zoex-") << "begun by the space bar";

    HallState.PilotName = "\u00d8\u00d8\u00d8\u00d8\u00d8\u00d8\u00d8\u00d8\u00d8\u00d8\u00d8\u00d8";
    const std::string twelve = HallState.PilotName;
    OpenHall(Hangar::TabPilot);
    EXPECT_EQ(type({VK_RETURN, 'A', 'B', 'C'}), twelve + "ab") << "fourteen letters, whatever their bytes";
    EXPECT_EQ(type({VK_RETURN}), twelve + "ab");
}

TEST_F(MenuListsTest, ThePadsHintNamesThePauseOnlyWhereItPauses) {
    HallInfo.PadPrompts = true;
    for (int tab = 0; tab < Hangar::kTabs; ++tab) {
        OpenHall(tab);
        const std::string& hint = Shown->Find<TextWidget>("orbitHint")->Text;
        EXPECT_EQ(hint.find("X: pause") != std::string::npos, tab == Hangar::TabMotions) << HangarTabName(tab);
    }
}

TEST(HangarViewerTest, ThePreviousFacingStaysWhicheverKeyIsLetGoFirst) {
    Engine::InputSystem input;
    std::string error;
    ASSERT_TRUE(input.LoadBindingsFile(Engine::FindAssetPath("Input/Tarvek.json"), &error)) << error;
    input.SetActiveMap("Hangar");
    HangarViewer viewer;
    const auto press = [&](std::initializer_list<int> keys, int pressed) {
        Engine::InputState state;
        for (const int key : keys) state.KeyDown[static_cast<std::size_t>(key)] = 1;
        state.KeyPressed[static_cast<std::size_t>(pressed)] = pressed != 0;
        input.Update(state);
        viewer.ReadActions(1.0f / 60, input);
    };
    const auto facing = [&] { return TurntableFacingName(FacingAt(viewer.Table.TargetYaw(), viewer.View.Yaw, 1)); };
    press({}, 0);
    for (const int last : {int{Platform::VK_SHIFT}, int{'V'}}) {
        viewer.Reset();
        viewer.SetFacing(0);
        press({Platform::VK_SHIFT}, Platform::VK_SHIFT);
        press({Platform::VK_SHIFT, 'V'}, 'V');
        press({last}, 0);
        press({}, 0);
        EXPECT_EQ(facing(), "Front left") << last;
    }
    press({'V'}, 'V');
    press({}, 0);
    EXPECT_EQ(facing(), "Front");
}

} // namespace
