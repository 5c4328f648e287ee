#pragma once

namespace Engine::UI {
struct Context;
class TextCache;
} // namespace Engine::UI
class MechHeat;

/// Tells how hot the player's reactor is, once that matters. The clock drives its pulse, in seconds. The context has
/// the HUD's scale and opacity.
void DrawHeatWarning(const MechHeat& heat, float clock, Engine::UI::Context& context, Engine::UI::TextCache& texts);
