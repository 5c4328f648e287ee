#pragma once

namespace Engine::UI {
struct PaintContext;
class TextCache;
} // namespace Engine::UI

/// The sign of the unlocked Classic controls, which pops up while its progress runs from 0 to 1. Returns its width in
/// pixels.
float DrawClassicBadge(Engine::UI::PaintContext& context, Engine::UI::TextCache& texts, float x, float y, float opacity,
                       float progress);
/// Tells the player about them, for some seconds after the unlock.
void DrawUnlockBanner(float seconds, Engine::UI::PaintContext& context, Engine::UI::TextCache& texts);
