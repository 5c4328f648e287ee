#pragma once

class MechHeat;
class MechPower;
namespace Engine::UI {
struct PaintContext;
class TextCache;
} // namespace Engine::UI

/// The panel of the power menu, while it is held open: how the reactor's pips are shared out, what is about to change,
/// and the keys that change it.
void DrawPowerRouting(const MechPower& power, const MechHeat& heat, int row, Engine::UI::PaintContext& context,
                      Engine::UI::TextCache& texts);
