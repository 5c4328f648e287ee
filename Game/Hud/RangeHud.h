#pragma once

#include "Mech/HitLog.h"

#include <string_view>

namespace Engine::UI {
class Theme;
}

/// What the proving ground tells the player about its dummies.
struct RangeHudInputs {
    const HitLog* Log = nullptr;
    int Dummies = 0, Destroyed = 0;
    std::string_view Facing; ///< The side that the static dummies show.
    bool ProvingGround = false;
    float Now = 0;                  ///< On the clock of the log.
    float Top = 0, BottomLimit = 0; ///< Pixels; a top of 0 takes the panel's own place.
};

/// A rectangle of the picture, in pixels.
struct HudRect {
    float Left = 0, Top = 0, Width = 0, Height = 0;
};

/// Draws the panel at the top right and gives the place that it took; none on maps without dummies.
HudRect DrawRangeHud(const RangeHudInputs& inputs, const Engine::UI::Theme& theme);
