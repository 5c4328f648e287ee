#pragma once

#include "UI/DrawList.h"

#include <span>

namespace Engine::UI {
struct PaintContext;
class TextCache;
} // namespace Engine::UI
class PlayerCockpit;
class PlayerView;

/// What stands printed beside the grips' buttons and the consoles' controls, as far as the pilot sees them. Texts that
/// would lie on what is taken, such as a gauge, are left out.
void DrawCockpitLabels(const PlayerCockpit& cockpit, const PlayerView& view, std::span<const Engine::UI::Rect> taken,
                       Engine::UI::PaintContext& context, Engine::UI::TextCache& texts);
/// Says that the pilot looks through a camera that his guns don't aim by. Gives the pixels where it ends.
float DrawAimingCameraNotice(const PlayerView& view, float top, Engine::UI::PaintContext& context,
                             Engine::UI::TextCache& texts);
