#pragma once

#include "Hud/RangeHud.h"
#include "Hud/ScreenReadouts.h"

namespace Engine {
class InputSystem;
}
class SquadOrderRadial;

// What a pilot under the Kyrell controls reads over the picture: a panel of texts at the top left, markers on what his
// sensors find, and the wheel of orders while he holds it open.

struct KyrellHudInputs {
    const ScreenReadouts& Readouts;
    const Engine::InputSystem& Input;
    const Engine::UI::Theme& Theme;
    const SquadOrderRadial* Orders = nullptr;
    std::string_view Status; ///< What just happened.
    bool MouseCaptured = true;
    bool Hints = true;       ///< The options allow key hints.
    bool Suppressed = false; ///< Only the wheel and the dark of the thermal sight are drawn.
};

void DrawKyrellHud(const KyrellHudInputs& inputs);

// The pieces, in their order.
void DrawOrderRadial(const SquadOrderRadial& radial);
/// The outside is darker for a pilot who looks for heat.
void DrawThermalShade(const SensorState& sensors, const KyrellSensorTuning& tuning);
/// Leaves out what the panel covers.
void DrawContactMarkers(const ScreenReadouts& readouts, const HudRect& panel);
/// Gives the place that it took.
HudRect DrawKyrellPanel(const KyrellHudInputs& inputs);
