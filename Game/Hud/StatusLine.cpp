#include "Hud/StatusLine.h"

#include "UI/Context.h"
#include "UI/TextCache.h"
#include "UI/TextLayout.h"

#include <cmath>

void DrawStatusLine(std::string_view text, float height, Engine::UI::Context& context, Engine::UI::TextCache& texts) {
    if (text.empty()) return;
    constexpr float kMostWidth = 0.5f; // of the view: key hints and the range's books stand beside it
    const float s = context.Scale;
    const Engine::UI::TextLayout& line = texts.GetInFamily(
        context, text, "Bahnschrift", 600, 24, kMostWidth * context.ViewWidth / s, Engine::UI::TextAlign::Centre);
    const float left = std::round((context.ViewWidth - line.Width) / 2), top = std::round(height * context.ViewHeight);
    context.Draw.FillRect({left - 14 * s, top - 6 * s, line.Width + 28 * s, line.Height + 12 * s}, {0, 0, 0, 0.45f},
                          6 * s);
    context.Draw.AddText(line, left, top);
}
