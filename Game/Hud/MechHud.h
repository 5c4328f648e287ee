#pragma once

#include "Hud/HudLayout.h"
#include "Hud/ScreenReadouts.h"

#include "UI/HudGauges.h"
#include "UI/TextCache.h"

/// The mech's instruments over the view: the sight and its marks, the own mech and the target with their armour, power,
/// coolant, throttle, legs and weapons. A record that is missing from the readouts leaves its panel out.
///
///     hud.Draw(context, readouts); // every frame that isn't shown on the cockpit's screens
class MechHud {
public:
    /// The panels keep clear of a film's black bars: each hides that share of the view's height.
    void Draw(Engine::UI::PaintContext& context, const ScreenReadouts& readouts, float bars = 0);

    HudLayout Layout;                    ///< Of the last frame.
    std::vector<Engine::UI::Rect> Marks; ///< The places of the texts among the marks, in the last frame.

private:
    Engine::UI::Rect m_Warning; ///< Of heat.
    Engine::UI::HudGauges m_Gauges;
    Engine::UI::TextCache m_Texts{512};
};
