#pragma once

#include "Mech/HitLog.h"

#include "UI/DrawList.h"

#include <string_view>

namespace Engine::UI {
struct PaintContext;
}

/// What the proving ground tells the player about its dummies.
struct RangeHudInputs {
    const HitLog* Log = nullptr;
    int Dummies = 0, Destroyed = 0;
    std::string_view Facing; ///< The side that the static dummies show.
    bool ProvingGround = false;
    float Now = 0;                  ///< On the clock of the log.
    float Top = 0, BottomLimit = 0; ///< Pixels; a top of 0 takes the panel's own place.
    float LeftLimit = 0;            ///< Lines break where they would reach beyond.
};

/// Draws the panel at the top right and gives the place that it took; none on maps without dummies.
Engine::UI::Rect DrawRangeHud(const RangeHudInputs& inputs, const Engine::UI::PaintContext& context);
