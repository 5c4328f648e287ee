/*
 * Paints a badge that pops up, and a banner that sets the same badge beside two lines of text.
 * Places and boxes are in pixels, so plain lengths are multiplied by the context's Scale, while
 * font sizes go to the text cache without it. Each box takes its size from the laid-out texts,
 * which are therefore fetched before the box is filled.
 */
#include "Hud/ClassicBadge.h"

#include "Controls/UnlockCode.h"
#include "UI/PaintContext.h"
#include "UI/TextCache.h"
#include "UI/TextLayout.h"

#include <algorithm>
#include <cmath>

using Engine::Color;
using Engine::UI::TextLayout;

namespace {

constexpr Color kPlate{22 / 255.0f, 27 / 255.0f, 32 / 255.0f}, kAccent{238 / 255.0f, 116 / 255.0f, 72 / 255.0f};
constexpr Color kTitle{228 / 255.0f, 233 / 255.0f, 237 / 255.0f}, kLine{167 / 255.0f, 178 / 255.0f, 187 / 255.0f};

} // namespace

float DrawClassicBadge(Engine::UI::PaintContext& context, Engine::UI::TextCache& texts, float x, float y, float opacity,
                       float progress) {
    progress = std::clamp(progress, 0.0f, 1.0f);
    const float left = 1 - progress, s = context.Scale;
    // Grows from 0.7 to 1 but overshoots on the way: progress 0.5 gives 0.7 + 0.2625 + 0.15, about
    // 1.11, so the font runs from 15.4 through 24.5 to 22. The sine is back near 0 at the end.
    const float pop = 0.7f + 0.3f * (1 - left * left * left) + 0.15f * std::sin(3.14159f * progress);
    const TextLayout& text = texts.GetInFamily(context, kUnlockBadgeText, "Bahnschrift", 700, 22 * pop);
    const float across = 12 * pop * s, down = 5 * pop * s;
    const float width = text.Width + 2 * across, height = text.Height + 2 * down;
    context.Draw.FillRect({x + 2 * s, y + 3 * s, width, height}, {0, 0, 0, 0.4f * opacity}, 4 * s);
    context.Draw.FillRect({x, y, width, height}, kAccent.WithAlpha(opacity), 4 * s);
    context.Draw.AddText(text, std::round(x + across), std::round(y + down), kPlate.WithAlpha(opacity));
    return width;
}

void DrawUnlockBanner(float seconds, Engine::UI::PaintContext& context, Engine::UI::TextCache& texts) {
    const float opacity = UnlockBannerAlpha(seconds);
    if (opacity <= 0) return;
    const float s = context.Scale, padding = 18 * s, slot = 96 * s;
    const TextLayout& title = texts.GetInFamily(context, kUnlockTitleText, "Segoe UI", 600, 22);
    const TextLayout& line = texts.GetInFamily(context, kUnlockLineText, "Segoe UI", 400, 17);
    // Three paddings: before the badge's slot, between slot and texts, and after the texts. The
    // slot is fixed, whatever width the badge returns.
    const float width =
        std::min(std::max(title.Width, line.Width) + slot + 3 * padding, context.ViewWidth - 2 * padding);
    const float height = title.Height + line.Height + 6 * s + 2 * padding;
    const float left = std::round((context.ViewWidth - width) / 2);
    // Sits 12 units lower near opacity 0, so the banner rises as it appears.
    const float top = std::round(0.78f * context.ViewHeight - height / 2 + 12 * s * (1 - opacity));

    context.Draw.FillRect({left, top, width, height}, kPlate.WithAlpha(0.88f * opacity), 6 * s);
    context.Draw.FillRect({left, top, 4 * s, height}, kAccent.WithAlpha(opacity));
    DrawClassicBadge(context, texts, left + padding, top + (height - 32 * s) / 2, opacity, 1);
    const float textLeft = std::round(left + 2 * padding + slot);
    context.Draw.AddText(title, textLeft, std::round(top + padding), kTitle.WithAlpha(opacity));
    context.Draw.AddText(line, textLeft, std::round(top + padding + title.Height + 6 * s), kLine.WithAlpha(opacity));
}
