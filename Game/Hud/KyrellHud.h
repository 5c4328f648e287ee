#pragma once

#include "Hud/ScreenReadouts.h"

namespace Engine {
class InputSystem;
namespace UI {
struct PaintContext;
}
} // namespace Engine
class SquadOrderRadial;

// What a pilot under the Kyrell controls reads over the picture: a panel of texts at the top left, markers on what his
// sensors find, and the wheel of orders while he holds it open.

struct KyrellHudInputs {
    const ScreenReadouts& Readouts;
    const Engine::InputSystem& Input;
    const Engine::UI::PaintContext& Context;
    const SquadOrderRadial* Orders = nullptr;
    std::string_view ViewLabel; ///< Where the pilot looks from.
    float Bottom = 0;           ///< Pixels: there the panel ends.
    bool MiddleFree = true;     ///< Nothing else stands near it: its lines may be long.
    bool MouseCaptured = true;
    bool Hints = true;                              ///< The options allow key hints.
    std::vector<Engine::UI::Rect>* Marks = nullptr; ///< Gets what the contacts' marks and names take.
    bool Suppressed = false; ///< The rest stands elsewhere: only the wheel and the dark of the thermal sight are drawn.
};

/// Gives the place that its panel took.
Engine::UI::Rect DrawKyrellHud(const KyrellHudInputs& inputs);

/// What the open wheel of orders takes, labels and all.
Engine::UI::Rect OrderRadialPlace(const Engine::UI::PaintContext& context);

// The pieces, in their order.
void DrawOrderRadial(const SquadOrderRadial& radial, const Engine::UI::PaintContext& context);
/// The outside is darker for a pilot who looks for heat.
void DrawThermalShade(const SensorState& sensors, const KyrellSensorTuning& tuning);
/// Leaves out what the HUD's panels cover. Gives what marks and names take.
std::vector<Engine::UI::Rect> DrawContactMarkers(const ScreenReadouts& readouts,
                                                 const Engine::UI::PaintContext& context);
Engine::UI::Rect DrawKyrellPanel(const KyrellHudInputs& inputs);
