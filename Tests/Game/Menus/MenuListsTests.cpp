#include "Audio/AudioSettings.h"
#include "Core/Log.h"
#include "Engine/UI/UiFixture.h"
#include "Mech/Loadout.h"
#include "Menus/Hangar.h"
#include "Menus/OptionsMenu.h"
#include "Platform/Window/Messages.h"

#include <algorithm>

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
    void Frame() {
        BeginFrame();
        if (InHall) {
            Hall.Update(1.0f / 60, HallState, HallInfo, Input);
        } else {
            Options.Update(OptionsContext);
        }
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
    InHall = true;
    Shown = &Hall.GetScreen();
    Hall.Open(Hangar::TabPaint, HallInfo, HallState);
    Frame();
    Press(Platform::VK_DOWN);
    const std::string paint = HallState.Paint;
    Hall.HidePanel(true);
    Press(Platform::VK_RETURN);
    EXPECT_EQ(HallState.Paint, paint);
    Press(Platform::VK_RETURN);
    EXPECT_NE(HallState.Paint, paint);
}

} // namespace
