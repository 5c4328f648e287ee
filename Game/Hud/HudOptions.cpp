/*
 * Carries the player's options over to the HUD's style, the UI's palette and the UI's text scale,
 * with numbers held to their ranges.
 */
#include "Hud/HudOptions.h"

#include "Controls/GameSettings.h"
#include "Core/Log.h"
#include "Hud/HudStyle.h"
#include "UI/System.h"

#include <algorithm>

float TextSizeScale(int textSize) {
    constexpr float kScales[] = {0.85f, 1, 1.2f};
    return kScales[std::clamp(textSize, 0, 2)];
}

void HudOptionsTaker::Apply(const PlayerOptions& options, Engine::UI::System& ui) {
    HudStyle& hud = GetHudStyle();
    // Filled by position, so the values must keep the order of the fields in HudStyle.
    hud = {std::clamp(options.Hud.Scale, 0.5f, 1.5f),
           std::clamp(options.Hud.Opacity, 0.2f, 1.0f),
           options.Hud.HitMarkers,
           options.Hud.DamageNumbers,
           std::clamp(options.Hud.Palette, 0, 2),
           options.Accessibility.FlashReduction};
    // The UI's own colours follow the HUD's.
    const char* palette = hud.Palette == 0 ? "default" : "colorblind";
    if (ui.GetTheme().GetPalette() != palette && ui.SetPalette(palette))
        Engine::LogInfo(Engine::LogCategory::UI, "UI palette: {}", palette);

    const int size = options.Accessibility.TextSize;
    // The last size starts at 1, so a player who keeps that size leaves the UI's scale as it was
    // set elsewhere.
    if (size == m_TextSize) return;
    m_TextSize = size;
    ui.UserScale = TextSizeScale(size);
}
