#pragma once

namespace Engine::UI {
struct Context;
class TextCache;
} // namespace Engine::UI
class PlayerCockpit;
class PlayerView;

/// What stands printed beside the grips' buttons and the consoles' controls, as far as the pilot sees them.
void DrawCockpitLabels(const PlayerCockpit& cockpit, const PlayerView& view, Engine::UI::Context& context,
                       Engine::UI::TextCache& texts);
/// Says that the pilot looks through a camera that his guns don't aim by. Gives the pixels where it ends.
float DrawAimingCameraNotice(const PlayerView& view, float top, Engine::UI::Context& context,
                             Engine::UI::TextCache& texts);
