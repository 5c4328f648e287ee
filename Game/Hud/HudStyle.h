#pragma once

#include <algorithm>
#include <cmath>

/// How the player wants the HUD, for everything that draws it. The options write it.
struct HudStyle {
    float Scale = 1;   ///< 0.5..1.5.
    float Opacity = 1; ///< 0.2..1.
    bool HitMarkers = true;
    bool DamageNumbers = true;
    int Palette = 0; ///< Of the HUD's palettes, 0..2.
    bool FlashReduction = false;
};

inline HudStyle& GetHudStyle() {
    static HudStyle s_Style;
    return s_Style;
}

/// Whether a warning that blinks is to be seen now: for `on` seconds of each period, and always for who wants no
/// flashes. The clock is in seconds.
inline bool BlinksOn(float clock, float period, float on) {
    return GetHudStyle().FlashReduction || std::fmod(std::max(0.0f, clock), period) < on;
}
/// The opacity of what needs the pilot at once; steady for who wants no flashes.
inline float AlarmPulse(float clock) {
    return GetHudStyle().FlashReduction ? 1 : 0.65f + 0.35f * std::abs(std::sin(5 * clock));
}
