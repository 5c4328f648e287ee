#pragma once

#include "Input/InputState.h"
#include "UI/DrawList.h"

#include <array>
#include <string_view>
#include <vector>

// The drawing of a gamepad on the options' controller page: its controls light up with what the game receives.

/// "Xbox-style", "PlayStation-style" or "Generic".
std::string_view PadStyleName(Engine::PadStyle style);

/// Where the controls of a style lie, on a canvas of 300 x 200 units with y downward.
struct PadOutline {
    struct Point {
        float X = 0, Y = 0;
    };

    std::vector<Point> Body; ///< Closed: the last point joins the first.
    Point LeftStick, RightStick;
    float StickRadius = 0;
    Point Pad; ///< The directional pad's centre.
    float PadArm = 0;
    Point Face; ///< The centre of the four face buttons.
    float FaceSpacing = 0, FaceRadius = 0;
    std::array<Point, 2> Middle;
    Engine::UI::Rect Badge; ///< Without width there is none.
    Engine::UI::Rect LeftShoulder, RightShoulder, LeftTrigger, RightTrigger;
};
PadOutline BuildPadOutline(Engine::PadStyle style);

/// Draws the pad as large as the rectangle allows. Without a state it is greyed. `scale` is that of the UI.
void DrawPadOutline(Engine::UI::DrawList& draw, const Engine::UI::Rect& rect, Engine::PadStyle style,
                    const Engine::GamepadState* pad, const Engine::Color& line, const Engine::Color& highlight,
                    float scale);
