/*
 * Runs a whole user interface on a painter that keeps its picture, so that tests can read pixels,
 * sounds and widget states. A test sets the devices or the pointer and calls Frame, which begins
 * the frame, updates the screen and renders; Press, PointAt and Click are sequences of such
 * frames. Tests that lay out widgets themselves call BeginFrame alone.
 */
#pragma once

#include "UI/LayoutFile.h"
#include "UI/PicturePainter.h"
#include "UI/System.h"
#include "UI/WidgetBuilders.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

/// A user interface that draws into a picture, with devices that the test uses.
class UiFixture : public testing::Test {
protected:
    explicit UiFixture(Engine::UI::UiFolders folders = {}) : Ui(Painter, nullptr, std::move(folders)) {
        Ui.PlaySound = [this](std::string_view sound) { Sounds.emplace_back(sound); };
    }

    std::unique_ptr<Engine::UI::Widget> Parse(const std::string& text) {
        std::string error;
        // Both parsers write to the same error. A failure is noted but doesn't stop the test,
        // which goes on with whatever came back.
        std::unique_ptr<Engine::UI::Widget> widget =
            Engine::UI::ParseWidget(Engine::JsonValue::Parse(text, &error).value_or(Engine::JsonValue()), &error);
        EXPECT_EQ(error, "") << text;
        return widget;
    }

    void BeginFrame(float seconds = 1.0f / 60) {
        Painter.Begin(static_cast<int>(Width), static_cast<int>(Height));
        Engine::UI::FrameDesc frame{Devices, Input};
        frame.Pointer = Pointer;
        frame.FrameTime = seconds;
        frame.Width = Width;
        frame.Height = Height;
        Ui.BeginFrame(frame);
        // Cleared once the frame has begun, so that a press counts in one frame only, while
        // KeyDown lasts until the key is let go.
        Devices.KeyPressed.fill(0);
    }
    void Frame(Engine::UI::Screen& screen, float seconds = 1.0f / 60) {
        BeginFrame(seconds);
        Ui.UpdateScreen(screen, true);
        Ui.Render();
    }
    /// Presses a key for one frame and lets it go for another.
    void Press(Engine::UI::Screen& screen, int key) {
        Devices.KeyDown[static_cast<std::size_t>(key)] = Devices.KeyPressed[static_cast<std::size_t>(key)] = 1;
        Frame(screen);
        Devices.KeyDown[static_cast<std::size_t>(key)] = 0;
        Frame(screen);
    }
    void PointAt(Engine::UI::Screen& screen, float x, float y) {
        Pointer.Valid = true;
        Pointer.X = x;
        Pointer.Y = y;
        Frame(screen);
    }
    void Click(Engine::UI::Screen& screen, float x, float y) {
        // The first frame only moves the pointer there, then one presses and one releases.
        PointAt(screen, x, y);
        Pointer.PrimaryDown = Pointer.PrimaryClicked = true;
        Frame(screen);
        Pointer.PrimaryDown = Pointer.PrimaryClicked = false;
        Pointer.PrimaryReleased = true;
        Frame(screen);
        Pointer.PrimaryReleased = false;
    }

    float Width = 1920, Height = 1080;
    // Must stay above Ui, whose constructor takes it.
    Engine::UI::PicturePainter Painter;
    Engine::UI::System Ui;
    Engine::InputDevices Devices;
    Engine::InputSystem Input;
    Engine::UI::PointerState Pointer;
    std::vector<std::string> Sounds;
};
