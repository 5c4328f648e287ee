#include "Hud/HeatWarning.h"

#include "Hud/HudLayout.h"
#include "Hud/HudStyle.h"
#include "Hud/PaletteColour.h"
#include "Mech/MechHeat.h"
#include "UI/Context.h"
#include "UI/TextCache.h"
#include "UI/TextLayout.h"

#include <cmath>
#include <fmt/format.h>

Engine::UI::Rect DrawHeatWarning(const MechHeat& heat, float clock, std::span<const Engine::UI::Rect> panels,
                                 Engine::UI::Context& context, Engine::UI::TextCache& texts) {
    constexpr float kWarm = 60, kDangerous = 80;
    if (!heat.IsRunning() || (heat.Heat < kWarm && !heat.Override)) return {};
    const bool danger = heat.Override || heat.Heat >= kDangerous;
    const std::string text = heat.Override ? fmt::format("OVERRIDE  HEAT {:.0f}  CENTER TORSO DAMAGE", heat.Heat)
                             : danger      ? fmt::format("HEAT {:.0f}  DANGER", heat.Heat)
                                           : fmt::format("HEAT {:.0f}", heat.Heat);

    const bool pulses = heat.Override && !GetHudStyle().FlashReduction;
    const float alpha = pulses ? std::abs(std::sin(5 * clock)) * 0.35f + 0.65f : 1.0f;
    const Engine::Color color = PaletteColour(context, danger ? "danger" : "warn", alpha);
    const Engine::UI::TextLayout& line = texts.Get(context, text, "hudLarge");
    const float left = (context.ViewWidth - line.Width) / 2;
    float top = 0.33f * context.ViewHeight - line.Height / 2;
    if (IsCovered({left, top, line.Width, line.Height}, panels)) top -= 0.07f * context.ViewHeight;
    context.Draw.AddText(line, left + 2, top + 2, Engine::Color{0, 0, 0, 0.75f * color.A}); // over snow and sky
    context.Draw.AddText(line, left, top, color);
    return {left, top, line.Width, line.Height};
}
