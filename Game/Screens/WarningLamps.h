#pragma once

#include "Screens/ScreenDrawer.h"

#include <cstdint>

enum class WarningLamp : std::int32_t { Overheat, ShutDown, LowAmmo, Damage, Lock, Halvorne };

struct LampState {
    bool Lit = false;
    bool Blinking = false; ///< A blinking lamp is lit.

    bool operator==(const LampState&) const = default;
};

/// What a lamp warns of in this frame. A lamp whose source the readouts lack is dark.
LampState WarningLampState(WarningLamp lamp, const ScreenReadouts& readouts);
/// 1 or 0, as a blinking lamp goes on and off.
float LampGlow(LampState lamp, float clock);
/// The lamp as it really shines, also in the startup's lamp test.
float ChecklistItemState(WarningLamp lamp, const ScreenReadouts& readouts);

void DrawWarningLamp(ScreenDrawer& draw, const Engine::UI::Rect& rect, WarningLamp lamp,
                     const ScreenReadouts& readouts);
/// All six in a row.
void DrawWarningLampStrip(ScreenDrawer& draw, const Engine::UI::Rect& canvas, const ScreenReadouts& readouts);
