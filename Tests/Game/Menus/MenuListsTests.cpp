/*
 * Drives the real options and hangar menus with simulated keys, pointer and pad, and checks focus,
 * scrolling, sliders, typed names and what each row changes. The fixture shares its settings,
 * audio, input and devices with both menus by pointer, so a test sets an input, runs Frame and
 * reads the effect in the same objects. InHall and Shown say which menu a frame updates and where
 * widgets are looked up, and have to be changed together. OptionRowsTest goes further and compares
 * all saved values before and after each key. The last test works on a HangarViewer alone, with
 * the real bindings file.
 */
#include "Audio/AudioSettings.h"
#include "Core/Log.h"
#include "Core/Paths.h"
#include "Engine/UI/UiFixture.h"
#include "Mech/Loadout.h"
#include "Menus/GameSettingsFile.h"
#include "Menus/Hangar.h"
#include "Menus/MenuNames.h"
#include "Menus/OptionsMenu.h"
#include "Platform/Window/Messages.h"
#include "Renderer/Renderer.h"

#include <algorithm>
#include <cmath>

using namespace Engine::UI;

namespace {

/// The options and the hangar with the layouts and texts that players get.
class MenuListsTest : public UiFixture {
protected:
    MenuListsTest() : UiFixture(UiFolders::Find()) {
        // Keeps the layouts as they were first loaded for the whole test.
        Ui.HotReload = false;
        Options.Initialize(Ui);
        // The menus get pointers to the fixture's own members: what a row changes can be read in
        // Settings and Audio right after a frame.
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
                // A check may leave the pointer in the list or the pad in use, which would carry
                // over to the next tab. The settings and the hangar's state are not reset.
                Pointer = {};
                Input.UsingPad = false;
                // Both menus are counted through in one go: the options come first, and
                // kOptionsTabs itself is the hangar's tab 0.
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
        // The pressed keys are kept aside and put back, so that the menu's Update finds them
        // whatever BeginFrame has done with them.
        const auto pressed = Devices.KeyPressed;
        BeginFrame();
        Devices.KeyPressed = pressed; // the hangar reads what is typed
        // Only the options fill Asked; after a frame of the hangar it still holds the requests of
        // an earlier one.
        const bool changed = InHall ? Hall.Update(1.0f / 60, HallState, HallInfo, Input).StateChanged
                                    : (Asked = Options.Update(OptionsContext)).SettingsChanged;
        // A key counts as pressed for one frame only, even if a test keeps it down longer.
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
        // The row's place is read a frame after scrolling, since the pointer would otherwise aim
        // at where the row was before.
        Shown->Find(id)->ScrollIntoView();
        Frame();
        const Rect row = Shown->Find(id)->GetRect();
        Pointer = {.Valid = true,
                   .X = row.X + row.Width * 0.75f,
                   .Y = row.CentreY(),
                   .PrimaryDown = true,
                   .PrimaryClicked = true};
        // The first frame carries the click, the next 60 at 1/60 each make up the second, and the
        // last is the one that lets go. Each adds 1 if it reports a change, so a slider that saves
        // once gives 1 in whichever frame that happens.
        int changes = Frame();
        Pointer.PrimaryClicked = false;
        for (int i = 0; i < 60; ++i) changes += Frame();
        Pointer.PrimaryDown = false;
        return changes + Frame();
    }
    // Runs one frame with the key down and one with it up, so that pressing the same key again
    // counts as a new press.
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
        // The limit of 300 ends the walk if the focus gets stuck in the list. A press that leaves
        // the focus on the same row adds no second entry, so a list may use some presses for
        // scrolling.
        for (int i = 0; i < 300 && List().Contains(Shown->GetFocus()); ++i) {
            if (ids.empty() || ids.back() != Shown->GetFocusId()) ids.push_back(Shown->GetFocusId());
            Press(key);
        }
        return ids;
    }
    // Every tab's layout needs a widget called "list", as the result is used without a check.
    Widget& List() { return *Shown->Find("list"); }
    std::vector<std::string> RowIds() {
        std::vector<Widget*> rows;
        List().CollectFocusable(rows);
        std::vector<std::string> ids;
        for (const Widget* row : rows) ids.push_back(row->Id);
        return ids;
    }
    // Compares heights only; a row that sticks out sideways still counts as in view.
    bool IsInView(const Widget& widget) {
        return widget.GetRect().Y >= List().GetRect().Y && widget.GetRect().Bottom() <= List().GetRect().Bottom();
    }

    OptionsMenu Options;
    OptionsMenuContext OptionsContext;
    OptionsMenuRequests Asked; ///< In the last frame.
    GameSettings Settings;
    Engine::AudioSettings Audio;

    Hangar Hall;
    HangarInfo HallInfo;
    HangarState HallState;
    std::vector<MechClass> Classes = LoadMechClasses();

    // Chooses the menu that Frame updates and must fit Shown.
    bool InHall = false;
    // The screen that the helpers search, null until a tab has been opened.
    Screen* Shown = nullptr;
};

TEST_F(MenuListsTest, KeysVisitEveryRowAndBothEndsBeforeTheyLeaveAList) {
    ForEachTab([this] {
        std::vector<std::string> rows = RowIds();
        if (rows.empty()) return;
        EXPECT_EQ(Walk(Platform::VK_DOWN), rows);
        // The last child needn't be a row that takes the focus. Its bottom has to be visible all
        // the same, so the keys must also bring up text below the last row.
        EXPECT_LE(List().GetChildren().back()->GetRect().Bottom(), List().GetRect().Bottom());

        Shown->SetFocus(rows.back());
        // Going up from the last row has to meet the same rows in reverse, and end with the first
        // child in view.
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
        // Scrolls part of the way first, so that rows may be cut off at both edges. Those are the
        // ones that a list would move if it followed the pointer's focus.
        Pointer.Wheel = -2;
        Frame();
        Pointer.Wheel = 0;
        Frame();
        const float offset = List().GetScrollOffset();
        // Goes down the visible part in steps of 30, with two frames at each place, so that a
        // scroll that comes a frame late is noticed too.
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
        // Goes two thirds down, rounded towards zero: with 10 rows that is 20 / 3 = 6 presses.
        // Further down the list has more likely been scrolled.
        for (std::size_t i = 0; i < rows.size() * 2 / 3; ++i) Press(Platform::VK_DOWN);
        const std::string focus = Shown->GetFocusId();
        Input.UsingPad = true;
        for (int i = 0; i < 3; ++i) Frame();
        EXPECT_EQ(Shown->GetFocusId(), focus);
        // The presses may have carried the focus out of the list, and then there is no row to be
        // in view.
        if (List().Contains(Shown->GetFocus())) {
            EXPECT_TRUE(IsInView(*Shown->GetFocus())) << focus;
        }
    });
}

TEST_F(MenuListsTest, TheKeyThatBringsTheHangarsPanelBackUsesNoRow) {
    OpenHall(Hangar::TabPaint);
    // Moves to a paint that isn't worn, as otherwise the last check could not tell whether a row
    // was used.
    Press(Platform::VK_DOWN);
    const std::string paint = HallState.Paint;
    Hall.HidePanel(true);
    // The first Enter only brings the panel back and must leave the paint alone; the second one
    // uses the row.
    Press(Platform::VK_RETURN);
    EXPECT_EQ(HallState.Paint, paint);
    Press(Platform::VK_RETURN);
    EXPECT_NE(HallState.Paint, paint);
}

TEST_F(MenuListsTest, TheTurntableShowsWhatThePlayerHasChosen) {
    const auto click = [this](const std::string& id) {
        Shown->SetFocus(id);
        Press(Platform::VK_RETURN);
    };
    // Finds the first mech that is still locked with 0 missions completed. Its index in Classes is
    // also the number in its row's id.
    const auto locked = std::ranges::find_if(
        Classes, [this](const MechClass& each) { return !Hall.Hall.Data.IsChassisUnlocked(each.Name, 0); });
    ASSERT_NE(locked, Classes.end());
    OpenHall(Hangar::TabMechs);
    click(fmt::format("mech.{}", locked - Classes.begin()));
    EXPECT_EQ(HallState.Mech, "") << "it may be looked at";
    EXPECT_NE(Shown->Find<TextWidget>("mechLine")->Text.find(fmt::format("{:.0f} km/h", locked->TopSpeedKmh)),
              std::string::npos);

    // Draws the hangar and lists the red part of each item's colour, which is enough to notice
    // that a paint has changed.
    const auto listColours = [this] {
        Engine::SceneView view;
        Hall.Draw(view);
        std::vector<float> reds;
        for (const GreyboxPart& part : view.Items) reds.push_back(part.Color.x);
        return reds;
    };
    OpenHall(Hangar::TabPaint);
    const std::vector<float> plain = listColours();
    click("paint.tide");
    EXPECT_NE(listColours(), plain);
    // No key is pressed in this frame, so the preview's time has to advance by itself.
    const float time = Hall.Hall.Preview.Time;
    Frame();
    EXPECT_NE(Hall.Hall.Preview.Time, time) << "it moves";

    OpenHall(Hangar::TabLoadout);
    Shown->SetFocus("group.0");
    Press(Platform::VK_RIGHT);
    // Notes the group after the key has changed it; opening the tab anew must not set it back.
    const int group = Hall.Hall.Mounts.front().Group;
    OpenHall(Hangar::TabLoadout);
    EXPECT_EQ(Hall.Hall.Mounts.front().Group, group) << "also when he comes back";
}

TEST_F(MenuListsTest, ASliderThatIsHeldStillChangesItsValueOnce) {
    OpenHall(Hangar::TabArmour);
    // Dragging to three quarters and holding there for a second may report one change only, not
    // one in each frame.
    EXPECT_EQ(HoldSlider("armor.head"), 1);
    EXPECT_TRUE(HallState.Armor.begin()->second.contains("head"));

    // The loop opens the options itself, so Frame has to be switched from the hangar to them here.
    InHall = false;
    for (const auto& [tab, id] : {std::pair{TabGame, "opt.shake"}, std::pair{TabCamera, "opt.lookYaw"}}) {
        Options.Open(tab);
        Shown = &Options.GetScreen();
        Frame();
        Frame();
        EXPECT_EQ(HoldSlider(id), 1) << id;
    }
}

/// The settings file's values by their paths.
void ListValues(const Engine::JsonValue& value, const std::string& path, std::map<std::string, std::string>& values) {
    // Keys are joined by dots, so the palette ends up under options.hud.palette. Whatever is not
    // an object, a list included, is one value, and only the first line of its text is kept.
    if (!value.IsObject()) values[path] = value.Dump().substr(0, value.Dump().find('\n'));
    for (const auto& [key, member] : value.AsObject())
        ListValues(member, path.empty() ? key : path + "." + key, values);
}

/// The options as a player moves their rows.
class OptionRowsTest : public MenuListsTest {
protected:
    OptionRowsTest() {
        OptionsContext.Adapters = m_Adapters;
        OptionsContext.ShowPerformance = &m_ShowsPerformance;
        Settings.Render.HdrOutput = true; // every row can be used
        // With a cap of 60 both rows for the frame rate have something to do: one takes the cap
        // off, giving 0, and the other moves it to 90.
        Settings.Render.FrameRateCap = 60;
    }

    void Open(int tab) {
        // Move needs the tab that was opened here to notice when a button leads to another one.
        m_Tab = tab;
        Options.Open(tab);
        Shown = &Options.GetScreen();
        Frame();
        Frame();
    }
    // Gives everything that can be saved as text by path. It hides the fixture's List, which
    // returns the widget; RowIds is a member of the fixture and still uses that one.
    std::map<std::string, std::string> List() const {
        Engine::JsonValue document = Engine::JsonValue::MakeObject(), audio = Engine::JsonValue::MakeObject();
        WriteGameSettings(Settings, Settings.Graphics, Settings.Render, document);
        Audio.Write(audio);
        document.Set("audio", std::move(audio));
        // The performance overlay is not among the written settings, so it gets an entry of its
        // own to show up in a comparison.
        document.Set("overlay", m_ShowsPerformance);
        std::map<std::string, std::string> values;
        ListValues(document, "", values);
        return values;
    }
    /// Gives what the key asked the game for.
    OptionsMenuRequests Press(int key) {
        const auto index = static_cast<std::size_t>(key);
        Devices.KeyDown[index] = Devices.KeyPressed[index] = 1;
        Frame();
        Devices.KeyDown[index] = 0;
        // The requests are copied before the second frame, because that frame overwrites Asked.
        OptionsMenuRequests asked = Asked;
        Frame();
        return asked;
    }
    // Leaves out SettingsChanged, which Move shows as the exclamation mark.
    static std::string DescribeRequests(const OptionsMenuRequests& asked) {
        std::string text;
        if (asked.Preset) text += fmt::format(" preset {}", static_cast<int>(*asked.Preset));
        if (asked.Profile) text += fmt::format(" profile {}", *asked.Profile);
        if (asked.Adapter) text += fmt::format(" GPU {}", asked.Adapter->Name);
        if (asked.BindingsChanged) text += " bindings";
        return text;
    }
    /// Moves a row, or presses its button. Says what that changes, with an exclamation mark when the game has to act.
    std::string Move(const std::string& id) {
        // Tries right, then left, then Enter, and stops at the first key that has an effect. A
        // slider that is already at its top can thus still go down, and a button answers to Enter.
        for (const int key : {Platform::VK_RIGHT, Platform::VK_LEFT, Platform::VK_RETURN}) {
            // The key tried before may have moved the focus away from the row.
            Shown->SetFocus(id);
            const std::map<std::string, std::string> before = List();
            const OptionsMenuRequests asked = Press(key);
            std::string changes = DescribeRequests(asked);
            for (const auto& [path, value] : List())
                if (const auto old = before.find(path); old == before.end() || old->second != value)
                    changes += fmt::format(" {} {}", path, value);
            // A button that leads elsewhere changes no value; it is recognised by another tab
            // being selected now.
            for (int tab = 0; tab < kOptionsTabs; ++tab)
                if (tab != m_Tab && Shown->Find(fmt::format("tab.{}", tab))->Selected)
                    changes += fmt::format(" opens {}", OptionsTabName(tab));
            if (!changes.empty()) return changes + (asked.SettingsChanged ? "!" : "");
        }
        return " nothing";
    }
    std::string LabelOf(const std::string& id) {
        // A row has its label in a member of its own; for anything else the id must belong to a
        // TextWidget, whose text is taken.
        const auto* row = Shown->Find<RowWidget>(id);
        return std::string(Ui.GetContext().Resolve(row ? row->Label : Shown->Find<TextWidget>(id)->Text));
    }

private:
    // The one card in the list, so that the row for the graphics card has something to ask for; it
    // appears as "GPU Card".
    const std::vector<Engine::GpuAdapterId> m_Adapters{{.Device = 7, .Name = "Card", .Supported = true}};
    bool m_ShowsPerformance = false;
    int m_Tab = 0;
};

TEST_F(OptionRowsTest, EachChangesItsOwnSetting) {
    // One line for each row in the order of the tabs: its label, then what Move reports. The text
    // begins with a line break, and so does the one it is compared with. A new, renamed or moved
    // row has to be entered here as well.
    constexpr const char* kExpected = R"(
Camera shake: game.cameraShake 0.95!
Open Accessibility: opens accessibility
Skip the intro cards: game.skipIntros true
Difficulty: options.gameplay.difficulty "hard"!
Aim assist (pad): options.gameplay.aimAssist true!
Auto-reload: options.gameplay.autoReload false!
Fire only when locked: options.gameplay.fireOnlyWhenLocked 1!
Mission start: options.gameplay.missionStart "short"!
Tutorial hints: options.gameplay.tutorialHints false!
Open Controls: opens controls
Profile: profile 1
Open Keybindings: opens keybindings
Field of view: options.camera.chaseFov 71!
Distance behind the cockpit: options.camera.distance 18.5!
Height above the cockpit: options.camera.height 6.5!
Orbit while standing: options.camera.idleOrbit false!
Field of view: options.camera.cockpitFov 81!
Head forward: options.camera.headForward 0.01!
Head up: options.camera.headUp 0.01!
Look-around cone: options.camera.lookCone 35!
Free look key: options.camera.freeLook 1!
Look around: turn (interior): options.camera.lookYaw 125!
Look around: up (interior): options.camera.lookUp 55!
Look around: down (interior): options.camera.lookDown 80!
Free look (pad): options.camera.padFreeLook 1!
Lens effects: options.camera.lensEffects 1!
Invert pitch (mouse): options.camera.invertMouse true!
Invert pitch (pad): options.camera.invertPad true!
Mouse sensitivity: options.camera.mouseSensitivity 1.05!
Pad sensitivity: options.camera.padSensitivity 1.05!
Stick dead zone: options.camera.padDeadZone 0.16!
HUD size: options.hud.scale 1.05!
HUD opacity: options.hud.opacity 0.95!
Key hints: options.hud.hints false!
Hit markers: options.hud.hitMarkers false!
Damage numbers: options.hud.damageNumbers false!
Colour-blind palette: options.hud.palette "red-green"!
Cockpit screens carry the HUD: options.hud.diegetic false!
Reticle style: options.hud.reticle 1!
Camera shake: game.cameraShake 0.95!
Flash reduction: options.accessibility.flashReduction true!
Brace while held: options.accessibility.holdBrace true!
Crouch while held: options.accessibility.holdCrouch true!
Zoom while held: options.accessibility.holdZoom true!
Text size: options.accessibility.textSize 2!
Colour-blind palette: options.hud.palette "red-green"!
Subtitles: options.accessibility.subtitles true!
Master: audio.masterVolume 0.95
Music: audio.musicVolume 0.85
Effects: audio.sfxVolume 0.95
Interface: audio.uiVolume 0.95
Ambience: audio.ambienceVolume 0.95
Spatial sound: audio.spatialOutput "speakers"
Frame rate: render.frameRateCap 0
Cap at: render.frameRateCap 90
Render scale: render.renderScale 95 render.upscalerQuality "custom"
HDR output: render.hdrOutput false
Paper white: render.paperWhiteNits 210
Graphics card: GPU Card
Show frame rate and times: overlay true
Graphics preset: preset 1
Shadows: render.raytracedShadows false
Soft shadows: render.softShadows false
Ambient occlusion: render.ambientOcclusion false
Reflections: render.raytracedReflections false
Glossy reflections: render.glossyReflections false
Refraction: render.raytracedRefraction false
Global illumination: render.globalIllumination false
Caustics: render.caustics false
Denoiser: render.denoise false
Light bounces: render.maxBounces 7
Shadow maps: render.shadowMaps false
Shadow cascades: render.shadowCascades 3
Shadow resolution: render.shadowResolution 4096
Shadow distance: render.shadowDistance 2100
Screen-space ambient occlusion (SSAO): render.ssao false
SSAO samples: render.ssaoSamples 20
Level-of-detail error: render.lodErrorPixels 1.5
Temporal anti-aliasing: render.taa false
Sharpening: render.sharpen false
Bloom: render.bloom false
Motion blur: render.motionBlur false
Depth of field: render.depthOfField true
Film grain: render.filmGrain true
Live camera feeds: render.cameraFeeds 7
Feed resolution: render.cameraFeedHeight 360
Feed refresh rate: render.cameraFeedRate 15
AI quality: ai.tier "off"!
)";
    const GameSettings start = Settings;
    std::string found = "\n";
    for (int tab = 0; tab < kOptionsTabs; ++tab) {
        if (tab == TabKeybindings) continue;
        Open(tab);
        for (const std::string& id : RowIds()) {
            // Each row starts from the same settings, so no line depends on the rows before it.
            // The tab is opened again afterwards because its widgets still stand at the old
            // values.
            Settings = start;
            Audio = {};
            Open(tab);
            const std::string label = LabelOf(id);
            found += fmt::format("{}:{}\n", label, Move(id));
        }
    }
    EXPECT_EQ(found, kExpected);
}

TEST_F(OptionRowsTest, EachTabIsResetByItself) {
    // Each line has the tab, what its reset asked the game for, and how many values changed in
    // each section. Camera shake has a row on two tabs and is reset by both, hence "game 1" under
    // accessibility. The palette has two rows as well, but only the hud tab resets it, as one of
    // its 8.
    constexpr const char* kExpected = R"(
game: game 2
gameplay: options.gameplay 6
controls: profile 0
keybindings: bindings
controller:
camera: options.camera 19
hud: options.hud 8
accessibility: game 1 options.accessibility 6
audio: audio 5
display: render 4
graphics: preset 0
ai: ai 1
)";
    for (int tab = 0; tab < kOptionsTabs; ++tab) {
        if (tab == TabKeybindings) continue;
        // Here nothing is put back between the rows, so the changes of all tabs pile up and each
        // reset has something to undo.
        Open(tab);
        for (const std::string& id : RowIds())
            if (!id.starts_with("opt.to")) Move(id);
    }
    Settings.CameraShake = 0.5f; // others would be back where they were by now
    Settings.Render.Vsync = false;
    Settings.Render.FrameRateCap = 60;
    Settings.Render.PaperWhiteNits = 300;
    const GameSettings changed = Settings;
    const Engine::AudioSettings loud = Audio;
    const std::map<std::string, std::string> before = List();
    std::string found = "\n";
    for (int tab = 0; tab < kOptionsTabs; ++tab) {
        // Every tab starts from the same changed state, which is what makes the one list in before
        // valid for all of them.
        Settings = changed;
        Audio = loud;
        Open(tab);
        Shown->SetFocus("resetTab");
        Press(Platform::VK_RETURN);
        Press(Platform::VK_RIGHT); // from "Cancel" to "Reset"
        found += fmt::format("{}:{}", OptionsTabName(tab), DescribeRequests(Press(Platform::VK_RETURN)));
        // The section is the path up to its last dot, so options.hud.palette counts for
        // options.hud. The map sorts the sections by name, which fixes their order in the text.
        std::map<std::string, int> reset; // by section
        const std::map<std::string, std::string> after = List();
        for (const auto& [path, value] : before)
            if (const auto now = after.find(path); now == after.end() || now->second != value)
                ++reset[path.substr(0, path.rfind('.'))];
        for (const auto& [section, count] : reset) found += fmt::format(" {} {}", section, count);
        found += "\n";
    }
    EXPECT_EQ(found, kExpected);
}

TEST_F(MenuListsTest, TheMechTurnsWhileTheFacingSliderIsHeld) {
    OpenHall(Hangar::TabMotions);
    HoldSlider("motions.facing");
    const Turntable& table = Hall.Hall.Viewer.Table;
    EXPECT_FALSE(table.Spinning);
    // The remainder folds the difference into -180 to 180 degrees, so a yaw of 359.95 with a
    // target of 0 is 0.05 away and not almost a full turn.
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
    // The last letter takes two bytes in UTF-8, and one backspace has to remove both. Enter comes
    // first because typing has to be begun.
    EXPECT_EQ(type({VK_RETURN, VK_BACK}), "Zo") << "no half of a letter stays";
    // Letters come out small without Shift. The space bar adds nothing here and doesn't end the
    // typing either, so X, the minus and 7 still follow.
    EXPECT_EQ(type({'E', VK_SPACE, 'X', VK_OEM_MINUS, '7'}), "Zoex-7") << "a space is no end";
    // This Enter ends the typing, so the 8 is no longer taken.
    EXPECT_EQ(type({VK_RETURN, '8'}), "Zoex-7");
    EXPECT_EQ(type({VK_SPACE, VK_BACK}), "Zoex-") << "begun by the space bar";

    // Twelve letters of two bytes each are 24 bytes. The limit counts letters, so A and B still
    // fit and C is dropped.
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
        // The hint must name the pause on the motions tab and on no other.
        EXPECT_EQ(hint.find("X: pause") != std::string::npos, tab == Hangar::TabMotions) << HangarTabName(tab);
    }
}

TEST_F(MenuListsTest, TheHangarsKeysAndCaptionStandBesideItsPanelInTheLargestText) {
    // A small window with enlarged text leaves the least room beside the panel; all three texts
    // must still begin to the right of its edge.
    Width = 960;
    Height = 540;
    Ui.UserScale = 1.2f;
    OpenHall(Hangar::TabMechs);
    for (const char* id : {"orbitHint", "mechName", "mechLine"})
        EXPECT_GT(Shown->Find(id)->GetRect().X, Shown->Find("panel")->GetRect().Right()) << id;
}

TEST(HangarViewerTest, ThePreviousFacingStaysWhicheverKeyIsLetGoFirst) {
    Engine::InputSystem input;
    std::string error;
    ASSERT_TRUE(input.LoadBindingsFile(Engine::FindAssetPath("Input/Tarvek.json"), &error)) << error;
    input.SetActiveMap("Hangar");
    HangarViewer viewer;
    // Feeds one frame: keys are those held down and pressed is the one that has just gone down,
    // with 0 for none.
    const auto press = [&](std::initializer_list<int> keys, int pressed) {
        Engine::InputState state;
        for (const int key : keys) state.KeyDown[static_cast<std::size_t>(key)] = 1;
        state.KeyPressed[static_cast<std::size_t>(pressed)] = pressed != 0;
        input.Update(state);
        viewer.ReadActions(1.0f / 60, input);
    };
    const auto facing = [&] { return TurntableFacingName(FacingAt(viewer.Table.TargetYaw(), viewer.View.Yaw, 1)); };
    press({}, 0);
    // Shift with V goes one facing back. The value is the key that is still held when the other
    // has been let go. If Shift goes first, V alone is left down and must not count as a step
    // forward, so both orders have to end at "Front left".
    for (const int last : {int{Platform::VK_SHIFT}, int{'V'}}) {
        viewer.Reset();
        viewer.SetFacing(0);
        press({Platform::VK_SHIFT}, Platform::VK_SHIFT);
        press({Platform::VK_SHIFT, 'V'}, 'V');
        press({last}, 0);
        press({}, 0);
        EXPECT_EQ(facing(), "Front left") << last;
    }
    // V by itself goes one facing forward, from the "Front left" that the loop ended with back to
    // "Front".
    press({'V'}, 'V');
    press({}, 0);
    EXPECT_EQ(facing(), "Front");
}

} // namespace
