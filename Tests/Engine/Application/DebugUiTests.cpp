/*
 * Feeds window messages straight to the debug UI and checks what it leaves for the game's own UI.
 * Frame plays one frame, with or without an ImGui window, and returns the pointer that the game
 * would get. Without windows ImGui must stand still, so several tests compare its frame count or
 * its draw data. A message counts from the next call of Frame on.
 */
#include "Application/DebugUi.h"

#include "Platform/Window/Monitors.h"
#include "Platform/Window/Window.h"

#include <gtest/gtest.h>

#include <imgui.h>

using namespace Engine;
using namespace Platform;

namespace {

class DebugUiTest : public testing::Test {
protected:
    DebugUiTest() {
        DisableDisplay();
        Window = Platform::Window::Create({});
        Ui = std::make_unique<DebugUi>(*Window);
    }

    /// Returns what the game's UI hears of the pointer.
    UI::PointerState Frame(bool showWindow) {
        Ui->BeginFrame({800, 600}, 0.01f);
        // Asked before the window of this frame is built, so it rests on the frames before. That
        // is why some tests play a few frames first.
        const UI::PointerState pointer = Ui->GetPointer();
        if (showWindow) {
            Ui->OpenWindows();
            ImGui::SetNextWindowPos({0, 0});
            ImGui::SetNextWindowSize({200, 200});
            ImGui::Begin("Window");
            ImGui::InputText("Text", Text, sizeof Text);
            // Puts the focus on the text field just built, until it is active, so that typed
            // characters land in Text.
            if (!ImGui::IsItemActive()) ImGui::SetKeyboardFocusHere(-1);
            ImGui::End();
        }
        Ui->EndFrame();
        return pointer;
    }

    // Declared before Ui, which is given a reference to it, so it is destroyed after Ui.
    std::unique_ptr<Platform::Window> Window;
    std::unique_ptr<DebugUi> Ui;
    char Text[16] = "";
};

TEST_F(DebugUiTest, TellsClicksWithoutWindows) {
    EXPECT_FALSE(Frame(false).Valid) << "the pointer was never there";
    Ui->HandleMessage(WM_MOUSEMOVE, 0, MakeWords(30, 40));
    Ui->HandleMessage(WM_LBUTTONDOWN, 0, 0);
    Ui->HandleMessage(WM_LBUTTONUP, 0, 0);
    // The wheel's turn lies in the upper 16 bits, and 120 is one notch, so Wheel becomes 1.
    Ui->HandleMessage(WM_MOUSEWHEEL, std::uintptr_t{120} << 16, 0);
    UI::PointerState pointer = Frame(false);
    // Press and release came before the same frame. The release waits for the next one, or the
    // game would miss the button being down.
    EXPECT_TRUE(pointer.Valid && pointer.PrimaryClicked && pointer.PrimaryDown);
    EXPECT_EQ(pointer.X, 30);
    EXPECT_EQ(pointer.Wheel, 1);
    pointer = Frame(false);
    EXPECT_TRUE(pointer.PrimaryReleased && !pointer.PrimaryClicked && !pointer.PrimaryDown);
    EXPECT_EQ(pointer.Wheel, 0);
    EXPECT_FALSE(Frame(false).PrimaryReleased);

    Ui->HandleMessage(WM_RBUTTONDOWN, 0, 0);
    pointer = Frame(false);
    EXPECT_TRUE(pointer.SecondaryClicked && pointer.SecondaryDown);
    pointer = Frame(false);
    EXPECT_TRUE(!pointer.SecondaryClicked && pointer.SecondaryDown);
    Ui->HandleMessage(WM_RBUTTONUP, 0, 0);
    EXPECT_FALSE(Frame(false).SecondaryDown);
    // No frame had a window, so ImGui must not have begun a single one.
    EXPECT_EQ(ImGui::GetFrameCount(), 0);
}

TEST_F(DebugUiTest, AltEnterIsNoEnter) {
    // Bit 30 of a key message's lParam tells that the key was already down.
    constexpr std::intptr_t kRepeat = 1 << 30;
    const auto isDown = [&](int key) {
        Frame(true);
        return ImGui::IsKeyDown(ImGuiKey(key));
    };
    Ui->HandleMessage(WM_SYSKEYDOWN, VK_MENU, 1);
    Ui->HandleMessage(WM_SYSKEYDOWN, VK_RETURN, 1);
    EXPECT_TRUE(isDown(VK_MENU) && !isDown(VK_RETURN));
    Ui->HandleMessage(WM_KEYUP, VK_MENU, 1);
    // Alt is up, so the held Enter now repeats as a plain key. Only a new press, after its
    // release, may count.
    Ui->HandleMessage(WM_KEYDOWN, VK_RETURN, kRepeat);
    EXPECT_FALSE(isDown(VK_RETURN)) << "held since then";
    Ui->HandleMessage(WM_KEYUP, VK_RETURN, 1);
    Ui->HandleMessage(WM_KEYDOWN, VK_RETURN, 1);
    EXPECT_TRUE(isDown(VK_RETURN));
}

TEST_F(DebugUiTest, WindowsTakeInputOnlyWhileTheyAreThere) {
    Ui->HandleMessage(WM_CHAR, 'x', 0);
    Frame(false);
    Ui->HandleMessage(WM_MOUSEMOVE, 0, MakeWords(30, 40));
    // Gives the window time to appear and take the pointer, which lies inside its 200x200 area,
    // and the field time to become active.
    for (int i = 0; i < 4; ++i) Frame(true);
    EXPECT_FALSE(Frame(true).Valid);
    Ui->HandleMessage(WM_CHAR, 'y', 0);
    Frame(true);
    EXPECT_STREQ(Text, "y") << "what was typed before belongs to nobody";

    for (int i = 0; i < 4; ++i) Frame(false);
    EXPECT_FALSE(ImGui::GetIO().WantTextInput || ImGui::GetIO().WantCaptureKeyboard) << "nobody types any more";
    // The frames above let ImGui let go of its input. From here on its count must stay the same.
    const int frames = ImGui::GetFrameCount();
    EXPECT_TRUE(Frame(false).Valid);
    EXPECT_EQ(ImGui::GetFrameCount(), frames);
    EXPECT_EQ(ImGui::GetDrawData()->CmdListsCount, 0) << "the renderer must not draw the last windows again";
}

} // namespace
