#pragma once

#include "Hud/PaletteColour.h"
#include "Hud/ScreenReadouts.h"

#include "UI/HudGauges.h"
#include "UI/TextCache.h"

#include <string_view>

/// Draws the panels of the mech HUD. Places are pixels, text sizes units of the HUD.
class HudPainter {
public:
    enum Anchor { Left, Centre, Right };

    HudPainter(Engine::UI::PaintContext& context, Engine::UI::TextCache& texts) : m_Context(context), m_Texts(texts) {}

    Engine::UI::PaintContext& Context() const { return m_Context; }
    Engine::UI::DrawList& List() const { return m_Context.Draw; }
    float Scale() const { return m_Context.Scale; }
    Engine::Color Named(std::string_view name, float alpha = 1) const { return PaletteColour(m_Context, name, alpha); }

    void Panel(const Engine::UI::Rect& rect) const;
    /// `y` is the text's top. Gives its width. A size of 0 is the font's own. "<key=Fire>" becomes that action's key.
    float Text(std::string_view text, float x, float y, const Engine::Color& color, Anchor anchor = Left,
               std::string_view font = "hudSmall", float size = 0) const;
    /// How wide a text of the font "hudSmall" would be.
    float Measure(std::string_view text) const;
    void Bar(const Engine::UI::Rect& rect, float share, const Engine::Color& fill) const;

private:
    Engine::UI::PaintContext& m_Context;
    Engine::UI::TextCache& m_Texts;
};

using Engine::UI::Rect;

/// A mech with its name, a note at the right, and its armour from three sides. The facing that was hit stands out.
void DrawDollPanel(const HudPainter& painter, const Rect& rect, std::string_view name, std::string_view note,
                   std::string_view noteColor, const MechHealth& health, std::optional<int> litFacing);
void DrawNoTargetPanel(const HudPainter& painter, const Rect& rect);
void DrawPowerPanel(const HudPainter& painter, const Rect& rect, const MechPower& power);
void DrawCoolantPanel(const HudPainter& painter, const Rect& rect, const MechHeat& heat, Engine::UI::HudGauges& gauges);
void DrawWeaponsPanel(const HudPainter& painter, const Rect& rect, const ScreenReadouts& readouts);
/// While the mech starts: what is done, what runs, and when a press of the override key hurries it.
void DrawStartupPanel(const HudPainter& painter, const MechHeat& heat, bool restartWindow, float clock);
