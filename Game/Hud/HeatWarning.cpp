/*
 * Writes the reactor's heat across the view once it matters. ReadHeatWarning decides whether there
 * is a line and in which colour; DrawHeatWarning measures it, moves it off the panels and draws it
 * with a shadow.
 */
#include "Hud/HeatWarning.h"

#include "Hud/HudLayout.h"
#include "Hud/HudStyle.h"
#include "Hud/PaletteColour.h"
#include "Mech/MechHeat.h"
#include "UI/PaintContext.h"
#include "UI/TextCache.h"
#include "UI/TextLayout.h"

#include <fmt/format.h>

std::optional<HeatWarning> ReadHeatWarning(const MechHeat& heat, float clock, const Engine::UI::PaintContext& context) {
    constexpr float kWarm = 60, kDangerous = 80;
    // An override is shown even on a cool reactor. The limits compare the exact heat, while the
    // text rounds it: 59.7 shows nothing, and 79.6 reads "HEAT 80" without the danger.
    if (!heat.IsRunning() || (heat.Heat < kWarm && !heat.Override)) return std::nullopt;
    if (heat.Override)
        return HeatWarning{fmt::format("OVERRIDE  HEAT {:.0f}  CENTER TORSO DAMAGE", heat.Heat),
                           PaletteColour(context, "danger", AlarmPulse(clock))};
    if (heat.Heat >= kDangerous)
        return HeatWarning{fmt::format("HEAT {:.0f}  DANGER", heat.Heat), PaletteColour(context, "danger")};
    return HeatWarning{fmt::format("HEAT {:.0f}", heat.Heat), PaletteColour(context, "warn")};
}

Engine::UI::Rect DrawHeatWarning(const MechHeat& heat, float clock, std::span<const Engine::UI::Rect> panels,
                                 Engine::UI::PaintContext& context, Engine::UI::TextCache& texts) {
    const std::optional<HeatWarning> warning = ReadHeatWarning(heat, clock, context);
    if (!warning) return {};
    const Engine::UI::TextLayout& line = texts.Get(context, warning->Text, "hudLarge");
    const float left = (context.ViewWidth - line.Width) / 2;
    // Centred at a third of the height, or 0.07 higher if a panel is there: at 330 or 260 in a
    // view 1000 pixels high.
    float top = 0.33f * context.ViewHeight - line.Height / 2;
    if (IsCovered({left, top, line.Width, line.Height}, panels)) top -= 0.07f * context.ViewHeight;
    // The shadow's alpha follows that of the text, so both fade together.
    context.Draw.AddText(line, left + 2, top + 2,
                         Engine::Color{0, 0, 0, 0.75f * warning->Color.A}); // over snow and sky
    context.Draw.AddText(line, left, top, warning->Color);
    return {left, top, line.Width, line.Height};
}
