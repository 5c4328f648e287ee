/*
 * Draws what the cockpit screens show while the mech starts up, shuts down or stands dark, and
 * also lays out a briefing as text. Two functions turn the startup phase and stage progress into a
 * brightness: one gives the displays their turns in the style's order, the other fades the main
 * screen. The drawing functions size their letters from the canvas and write through the
 * ScreenDrawer they are given. Nothing is kept between frames, so blinking and sweeping depend on
 * the clock passed in.
 */
#include "Screens/ScreenPanels.h"

#include "Cockpit/CockpitDimensions.h"
#include "Hud/HudStyle.h"
#include "Mech/MechHeat.h"
#include "UI/Utf8.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

using Engine::Color;
using Engine::UI::Rect;

// Turns the display's place in the style's screen order into a moment of the power-up or
// power-down, so the screens switch one after another. Outside those two phases the answer is
// plainly 0 or 1.
float ScreenPowerLevel(int display, const StartupState& startup, float clock) {
    // Heat gauge and lamps live on the battery.
    if (display == static_cast<int>(CockpitDisplay::HeatGauge) ||
        display == static_cast<int>(CockpitDisplay::WarningLamps))
        return 1;
    const std::vector<std::string>& order = startup.CurrentStyle().ScreenOrder;
    // The list may hold just the start of a display's name, and the first match counts. A display
    // that matches nothing gets the turn after the last name; the extra one in turns keeps turn /
    // turns below 1 even then.
    const auto place = std::ranges::find_if(
        order, [&](const std::string& name) { return CockpitDisplayName(display).starts_with(name); });
    const float turn = static_cast<float>(place - order.begin()), turns = static_cast<float>(order.size()) + 1;

    if (startup.Phase == StartupPhase::PoweringDown) {
        // With three names there are 4 turns: the first display is dark from 0.34 of the
        // power-down and an unlisted one from 0.9, so the whole row is out before the phase ends.
        // In the last 0.18 before its end a display flickers, and the 0.37 per turn keeps
        // neighbours from blinking in step.
        const float end = (turn + 1) * 0.75f / turns + 0.15f, progress = startup.PowerDownProgress();
        if (progress >= end) return 0;
        if (progress < end - 0.18f) return 1;
        return BlinksOn(0.37f * turn + 17 * clock, 1, 0.45f) ? 0.85f : 0.1f;
    }
    if (startup.Phase == StartupPhase::Dark) return 0;
    // Starts are spread over the first half of the Displays stage, with a ramp 0.06 long. Turn 3
    // of 4 begins at 0.375 and is full at 0.435; even the latest is up before 0.56, ahead of the
    // main screen's fade at 0.6.
    if (startup.Phase == StartupPhase::Starting && !(startup.SystemsUp() & MechSystem::Displays))
        return SmoothStep((startup.SystemProgress(MechSystem::Displays) - 0.5f * turn / turns) / 0.06f);
    return 1;
}

// The picture stays black for the first 0.6 of the Displays stage and fades in over the rest. A
// power-down does not dim it here: that phase falls through to 1.
float MainScreenBootFade(const StartupState& startup) {
    if (startup.Phase == StartupPhase::Dark) return 0;
    if (startup.Phase == StartupPhase::Starting && !(startup.SystemsUp() & MechSystem::Displays))
        return SmoothStep((startup.SystemProgress(MechSystem::Displays) - 0.6f) / 0.4f);
    return 1;
}

// Below full level this shows the logo and the boot lines, fading as the picture comes up: alpha
// is 1 at level 0 and 0.65 at level 0.5. At full level only the warning at the bottom is drawn.
// readouts.Heat must be set.
void DrawBootText(ScreenDrawer& draw, const Rect& canvas, const ScreenReadouts& readouts, float level) {
    const StartupState& startup = readouts.Heat->Startup;
    const StartupStyle& style = startup.CurrentStyle();
    const float size = std::clamp(0.045f * canvas.Height, 11.0f, 26.0f);
    if (level < 1) {
        const Color color = draw.Named("good", 1 - 0.7f * level);
        float y = canvas.Y + 0.18f * canvas.Height;
        draw.DrawText(style.Logo, canvas.CentreX(), y, 1.6f * size, color, ScreenDrawer::Centre, true);

        // StageTimer belongs to whichever stage is current, so it counts only while that stage is
        // the one that unlocks the displays. In another stage no line is typed yet.
        const bool booting = startup.CurrentStage == startup.StageUnlocking(MechSystem::Displays);
        const float seconds = booting ? startup.StageTimer : 0;
        // Whole lines only: 4 lines a second after 1.6 s gives 6.4, hence 6. The limit to the
        // text's length comes before the cast and keeps the loop within BootText; the floor of 0.1
        // keeps a zero or negative speed from stalling the text or making the count negative.
        const auto lines = static_cast<std::size_t>(std::min(static_cast<float>(style.BootText.size()),
                                                             std::max(0.1f, style.BootTextLinesPerSecond) * seconds));
        const float x = canvas.X + 0.28f * canvas.Width;
        y += 2.6f * size;
        for (std::size_t i = 0; i < lines; ++i, y += 1.3f * size) draw.DrawText(style.BootText[i], x, y, size, color);
        // After the loop y stands on the next free line, so the cursor waits where the next text
        // will appear, and it goes once the last line is out.
        if (lines < style.BootText.size() && BlinksOn(readouts.Clock, 0.5f, 0.25f))
            draw.List().FillRect({x, y + 0.1f * size, 0.6f * size, size}, color);
        return;
    }
    draw.DrawText("FCS OFFLINE", canvas.CentreX(), canvas.Bottom() - 2.5f * size, size, draw.Named("warn", 0.9f),
                  ScreenDrawer::Centre);
}

void DrawStandbyPanel(ScreenDrawer& draw, const Rect& canvas, std::string_view system, float progress, float clock) {
    const float size = std::clamp(0.1f * canvas.Height, 10.0f, 18.0f), x = canvas.CentreX(), y = canvas.CentreY();
    draw.List().FillRect(canvas, kScreenBackground);
    draw.DrawText(fmt::format("{} {}", progress > 0 ? "INIT" : "STANDBY", system), x, y - 1.2f * size, size,
                  draw.Named(progress > 0 ? "good" : "textDim"), ScreenDrawer::Centre);
    // Written as a negation so that a NaN progress also stops at the standby text instead of
    // reaching the bar.
    if (!(progress > 0)) return;
    const Rect bar{canvas.X + 0.2f * canvas.Width, y + 0.4f * size, 0.6f * canvas.Width, std::max(3.0f, 0.35f * size)};
    draw.List().StrokeRect(bar, draw.Named("good", 0.6f), 1);
    draw.List().FillRect({bar.X, bar.Y, bar.Width * std::min(1.0f, progress), bar.Height}, draw.Named("good"));
    // Matched by the exact word, so a caller that words the system differently gets no sweep. The
    // line turns 4 radians a second, about 1.6 s a round.
    if (system != "SENSORS") return;
    const float length = 0.12f * std::min(canvas.Width, canvas.Height), top = y + 2.5f * size;
    draw.List().AddLine(x, top, x + length * std::cos(4 * clock), top + length * std::sin(4 * clock), 1.5f,
                        draw.Named("good", 0.7f));
}

// Lists the stages with their marks and gives the current one a progress bar. Sizes scale from a
// 260 by 190 layout, but the letters stay between 10 and 17, so on a small canvas they shrink less
// than the margins.
void DrawStartupChecklist(ScreenDrawer& draw, const Rect& canvas, const ScreenReadouts& readouts) {
    const auto [x, y, w, h] = canvas;
    const float u = std::min(h / 190, w / 260), f = std::clamp(12 * u, 10.0f, 17.0f), m = 6 * u;
    const StartupStatus status = StartupStatusText(*readouts.Heat, readouts.RestartWindow);
    draw.List().FillRect(canvas, kScreenBackground);
    draw.DrawText(status.Title, x + m, y + m / 2, 1.1f * f,
                  draw.Named(readouts.Heat->Startup.Phase == StartupPhase::Starting ? "good" : "danger"),
                  ScreenDrawer::Left, true);
    float top = y + m / 2 + 1.4f * f;
    draw.DrawText(status.Detail, x + m, top, f, draw.Named("textDim"));
    top += 1.8f * f;

    using StageState = StartupStageLine::StageState;
    for (const StartupStageLine& line : status.Lines) {
        const bool done = line.State == StageState::Done, current = line.State == StageState::Current;
        const Color color = done ? draw.Named("good") : current ? draw.Named("warn") : draw.Named("textDim", 0.6f);
        draw.DrawText(done ? "OK" : current ? ">>" : "--", x + m, top, f, color);
        // DrawText returns the width it drew, which tells where the label ends and how far the bar
        // must give way.
        const float labelEnd = x + m + 2.2f * f + draw.DrawText(line.Label, x + m + 2.2f * f, top, f, color);
        if (current) {
            // The bar normally runs from 62% to 96% of the width, but a long label pushes its left
            // end on. The minimum width of one letter size keeps it from turning negative when the
            // label reaches past 96%.
            const float left = std::max(x + 0.62f * w, labelEnd + 0.5f * f);
            const Rect bar{left, top + 0.25f * f, std::max(f, x + 0.96f * w - left), 0.6f * f};
            draw.List().FillRect({bar.X, bar.Y, bar.Width * std::clamp(line.Progress, 0.0f, 1.0f), bar.Height},
                                 draw.Named("warn", 0.8f));
            draw.List().StrokeRect(bar, draw.Named("warn", 0.6f), 1);
            // The restart window is given in fractions of the bar, so it lines up with the
            // progress fill. Drawn last and 2 pixels taller at both edges, it stays visible over
            // the fill, and it brightens while a restart would count as in the window.
            if (status.ShowWindow)
                draw.List().FillRect({bar.X + bar.Width * status.WindowStart, bar.Y - 2,
                                      bar.Width * (status.WindowEnd - status.WindowStart), bar.Height + 4},
                                     draw.Named("good", status.InWindow ? 0.9f : 0.35f));
        }
        top += 1.35f * f;
    }
    if (status.InWindow)
        draw.DrawText("RESTART", canvas.CentreX(), canvas.Bottom() - 1.6f * f, 1.1f * f, draw.Named("good"),
                      ScreenDrawer::Centre, true);
}

namespace {

/// The bytes of a text that go on a line of so many characters: up to its break or the last space that fits, else
/// within the word.
std::size_t FitLine(std::string_view text, std::size_t characters) {
    // Here end and space are byte offsets while i counts characters, so a multi-byte letter takes
    // one place and is never split.
    std::size_t end = 0, space = 0;
    for (std::size_t i = 0;; ++i) {
        if (end == text.size() || text[end] == '\n') return end;
        if (text[end] == ' ') space = end;
        // The space is noted before this test, so one right behind the last fitting letter still
        // serves: "alpha beta" at 5 characters cuts at 5. A space at offset 0 is passed over, as a
        // cut there would give an empty row.
        if (i == characters) return space > 0 ? space : end;
        Engine::UI::DecodeUtf8(text, end);
    }
}

/// A row of the panel, with its colour.
using TextRow = std::pair<std::string_view, const char*>;

// The rows are views into the given strings, which must outlive them. The colour is judged on the
// whole line, so the wrapped rest of a "- " item stays in "danger".
std::vector<TextRow> BreakIntoRows(std::span<const std::string> lines, float characters) {
    std::vector<TextRow> rows;
    for (const std::string& line : lines) {
        std::string_view rest = line;
        // The body runs once even for an empty line, which thus keeps its blank row. Where the cut
        // is 0, the text starts with a break, and dropping that break below still moves the loop
        // on.
        do {
            const std::size_t cut = FitLine(rest, static_cast<std::size_t>(std::max(8.0f, characters)));
            rows.emplace_back(rest.substr(0, cut), line.starts_with("- ") ? "danger" : "text");
            rest.remove_prefix(cut);
            if (rest.starts_with(' ') || rest.starts_with('\n')) rest.remove_prefix(1);
        } while (!rest.empty());
    }
    return rows;
}

} // namespace

// Fits the text by trying smaller letters first, then moving the subtitle, then tightening the
// rows. Rows that would still pass the bottom are not drawn.
void DrawBriefingTextPanel(ScreenDrawer& draw, const Rect& canvas, std::string_view title,
                           std::span<const std::string> lines, std::string_view subtitle) {
    const auto [x, y, w, h] = canvas;
    const float u = std::min(h / 170, w / 300), m = 6 * u, bottom = y + h - 1.8f * u;
    draw.List().FillRect(canvas, kScreenBackground);

    // All lines stand on the panel. Where they are many, letters get smaller, then the subtitle stands beside the
    // title, and at last the rows close up.
    constexpr float kSmallest = 9, kSpacing = 1.25f;
    float f = std::clamp(12 * u, kSmallest, 17.0f);
    std::vector<TextRow> rows;
    const auto roomFor = [&](float headings) { return bottom - (y + m / 2 + headings * f); };
    const float apart = subtitle.empty() ? 1.45f : 2.75f, together = 1.45f;
    const auto fits = [&] { return static_cast<float>(rows.size()) * kSpacing * f <= roomFor(apart); };
    for (;; f = std::max(f - 1, kSmallest)) {
        // Smaller letters put more characters on a row, so the text is broken anew for each size,
        // reckoning 0.55 of the letter size per character. A canvas 300 by 170 starts at size 12
        // with 43 characters a row and, with a subtitle, room for 8 rows.
        rows = BreakIntoRows(lines, (w - 2 * m) / (0.55f * f));
        if (fits() || f <= kSmallest) break;
    }
    const bool isApart = fits();
    const float room = roomFor(isApart ? apart : together);
    // Rows close up from 1.25 to 1 letter size at the tightest. On that 300 by 170 canvas at size
    // 9, 16 rows get a step of about 9.5, while a 17th no longer fits. The floor of one row avoids
    // a division by zero.
    const float step = std::clamp(room / std::max(1.0f, static_cast<float>(rows.size())), f, kSpacing * f);

    float top = y + m / 2;
    const float titleWidth = draw.DrawText(title, x + m, top, 1.1f * f, draw.Named("good"), ScreenDrawer::Left, true);
    draw.DrawText(subtitle, x + m + (isApart ? 0 : titleWidth + f), top + (isApart ? 1.45f * f : 0), f,
                  draw.Named("warn"));
    top = bottom - room;
    for (const auto& [text, color] : rows) {
        if (top + step > bottom + 0.5f) return;
        draw.DrawText(text, x + m, top, f, draw.Named(color));
        top += step;
    }
}
