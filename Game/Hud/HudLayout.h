#pragma once

#include "UI/DrawList.h"

#include <algorithm>
#include <array>
#include <span>

/// Where the panel of a starting mech begins at the right edge, as a share of the view's height.
inline constexpr float kStartupPanelTop = 0.3f;
/// Pixels: letters that can just be read.
inline constexpr float kSmallestLetter = 9;
/// Below which no text of the HUD goes, in pixels, for a scale of the HUD. Views too small for readable letters keep
/// the layout whole.
inline float SmallestLetter(float scale) {
    return std::min(kSmallestLetter, 16 * scale);
}

/// Where the mech HUD's panels stand, in whole pixels.
struct HudLayout {
    Engine::UI::Rect Power, Status, Coolant, Throttle, Legs;
    Engine::UI::Rect Routing; ///< The power menu, while it is open: over the legs.
    Engine::UI::Rect Weapons, Target;
    Engine::UI::Rect Side;   ///< Kept free for lists at the right edge.
    Engine::UI::Rect Centre; ///< Kept free around the sight.
    float Scale = 1;         ///< Pixels in a unit of the HUD.

    /// What stands there all the time.
    std::array<Engine::UI::Rect, 7> Panels() const { return {Power, Status, Coolant, Throttle, Legs, Weapons, Target}; }
};

/// Whether a mark or a text of the world would lie under one of the panels.
bool IsCovered(const Engine::UI::Rect& mark, std::span<const Engine::UI::Rect> panels);

/// The HUD is made for a view 1700 units wide: it shrinks on a narrower one and never outgrows the scale it is given.
HudLayout ComputeHudLayout(float width, float height, float maxScale);
