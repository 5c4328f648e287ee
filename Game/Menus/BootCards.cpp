/*
 * Paints the boot's screens from the stage and its clock. Draw picks the painter for the stage,
 * hands it a Canvas with the paint context, draw list, text cache and scale, and at the end lays a
 * black fade over the picture. The painters keep no state of their animations: each turns the
 * stage's time into shares from 0 to 1 with Linear, EaseOut and Smooth. What they draw later
 * covers what they drew before, so the order of the calls matters.
 */
#include "Menus/BootCards.h"

#include "Hud/ClassicBadge.h"
#include "Hud/SpacedText.h"
#include "UI/PaintContext.h"
#include "UI/TextLayout.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <fmt/format.h>

using Engine::Color;
using Engine::UI::Rect;
using Engine::UI::TextAlign;
using Engine::UI::TextLayout;

namespace {

constexpr const char* kNarrow = "Bahnschrift";
constexpr const char* kPlain = "Segoe UI";
constexpr const char* kStudio = "Ossel Vantry";
constexpr const char* kNotice =
    "A very small percentage of people may experience a seizure when exposed to certain visual images, including "
    "flashing lights or patterns that may appear in video games. Even people with no history of seizures or epilepsy "
    "may have an undiagnosed condition that can cause these photosensitive epileptic seizures while playing video "
    "games.\n\nImmediately stop playing and consult a doctor if you experience any symptoms such as lightheadedness, "
    "altered vision, eye or face twitching, jerking or shaking of arms or legs, disorientation, confusion, or "
    "momentary loss of awareness.";

constexpr Color Rgb(std::uint32_t hex) {
    return {static_cast<float>(hex >> 16 & 255) / 255, static_cast<float>(hex >> 8 & 255) / 255,
            static_cast<float>(hex & 255) / 255};
}
constexpr Color kDark = Rgb(0x161B20), kEngineDark = Rgb(0x0D1117), kPlate = Rgb(0x1D2328);
constexpr Color kAccent = Rgb(0xEE7448), kText = Rgb(0xE4E9ED), kMuted = Rgb(0xA7B2BB);
constexpr Color kEngineFace = Rgb(0x161B22), kEngineLine = Rgb(0x5CC8FF), kRecord = Rgb(0xE53A2F);
constexpr Color kBlack{0, 0, 0}, kWhite;

// The clamp lets callers write (time - start) / duration without a check: the result stays 0
// before the start and 1 after the end.
float Linear(float x) {
    return std::clamp(x, 0.0f, 1.0f);
}
// Starts fast and settles slowly: halfway through the time, 1 - 0.5 * 0.5 * 0.5 = 0.875 of the way
// is done.
float EaseOut(float x) {
    const float left = 1 - Linear(x);
    return 1 - left * left * left;
}
// Slow at both ends: a quarter of the time gives about 0.16, half of it gives 0.5.
float Smooth(float x) {
    x = Linear(x);
    return x * x * (3 - 2 * x);
}

} // namespace

/// One card in the making. Lengths are pixels of a 1920 x 1080 picture times Scale.
struct BootCards::Canvas {
    Engine::UI::PaintContext& Context;
    Engine::UI::DrawList& List;
    Engine::UI::TextCache& Texts;
    float Time = 0;
    float Width = 0, Height = 0, Scale = 1;

    // Size and wrap go in without the scale, unlike lengths for the draw list, because Draw has
    // put the scale into the context. The layout's width and height are then used next to scaled
    // lengths.
    const TextLayout& Text(std::string_view text, const char* family, int weight, float size, float wrap = 0,
                           TextAlign align = TextAlign::Left) {
        return Texts.GetInFamily(Context, text, family, weight, size, wrap, align);
    }
    // The painters pass an anchor of 0 with a left edge as x and 0.5 with a middle.
    float Spaced(std::string_view text, const char* family, int weight, float size, float tracking, float x, float y,
                 const Color& color, float anchor) {
        return DrawSpaced(Context, Texts, {text, family, weight, size, tracking}, x, y, color, anchor);
    }
    void Fill(const Color& color) { List.FillRect({0, 0, Width, Height}, color); }
};

void BootCards::Draw(Engine::UI::PaintContext& context, const BootSequence& boot, bool padPrompt) {
    if (boot.Stage == BootStage::Game) return;
    // The smaller ratio keeps the whole layout inside the view: 2560 x 1080 gives min(1.33, 1) =
    // 1, and the extra width stays as margin.
    const float scale = std::min(context.ViewWidth / 1920, context.ViewHeight / 1080);
    // The context belongs to the caller, so its scale is kept here and put back at the end. A
    // return in between would leave it changed.
    const float previousScale = std::exchange(context.Scale, scale);
    Canvas canvas{context, context.Draw, m_Texts, boot.StageTime, context.ViewWidth, context.ViewHeight, scale};

    // Stays 0 for the title and the menu, which have no set end and so no fade out.
    float length = 0;
    switch (boot.Stage) {
    case BootStage::Studio:
        DrawStudio(canvas);
        length = boot.Timings.Studio;
        break;
    case BootStage::Engine:
        DrawEngine(canvas);
        length = boot.Timings.Engine;
        break;
    case BootStage::Notice:
        DrawNotice(canvas);
        length = boot.Timings.Notice;
        break;
    case BootStage::Attract:
        DrawDemoFrame(canvas, padPrompt);
        length = boot.Timings.Attract;
        break;
    // Title and menu share a painter, so the menu lies over the same picture without the title's
    // texts.
    default:
        DrawTitle(canvas, boot, boot.Stage == BootStage::Menu, padPrompt);
        break;
    }

    // Keeps the divisions below from dividing by zero when the fade is set to 0.
    const float fade = std::max(boot.Timings.Fade, 0.001f);
    const float in = Linear(canvas.Time / fade);
    // With a length of 3.6 and a fade of 0.5 this starts at 3.1 seconds, is half black at 3.35 and
    // black at 3.6.
    const float out = length > 0 ? Linear((canvas.Time - (length - fade)) / fade) : 0;
    // Where the two fades overlap, the darker one counts. The menu is left out because entering it
    // sets the clock back to 0, which would turn the picture black for a moment.
    if (const float black = std::max(out, 1 - in); black > 0 && boot.Stage != BootStage::Menu)
        canvas.Fill(kBlack.WithAlpha(black));
    context.Scale = previousScale;
}

// ---- The studio ----

void BootCards::DrawStudio(Canvas& canvas) {
    const float s = canvas.Scale, t = canvas.Time;
    canvas.Fill(kDark);
    const TextLayout& name = canvas.Text(kStudio, kNarrow, 700, 128);
    const float plate = 150 * s, gap = 44 * s;
    // Plate, gap and name are centred as one block, so the left edge depends on the measured width
    // of the name.
    const float left = (canvas.Width - (gap + plate + name.Width)) / 2, top = (canvas.Height - plate) / 2;
    const float centreY = top + plate / 2;
    DrawMonogram(canvas, left + plate / 2, centreY, plate);

    const float nameLeft = left + plate + gap;
    const float nameTop = std::round(centreY - name.Height / 2);
    // The name is uncovered from left to right between 0.7 and 1.5 seconds by a widening clip. The
    // clip reaches 4 units past the name on both sides when it is fully open, and has to be popped
    // before the line below is drawn.
    if (const float shown = Smooth((t - 0.7f) / 0.8f); shown > 0) {
        canvas.List.PushClip({nameLeft - 4 * s, 0, (8 * s + name.Width) * shown, canvas.Height});
        canvas.List.AddText(name, std::round(nameLeft), nameTop, kText);
        canvas.List.PopClip();
    }
    if (const float drawn = EaseOut((t - 1.2f) / 0.7f); drawn > 0)
        canvas.List.FillRect({nameLeft, nameTop + name.Height + 6 * s, drawn * name.Width, 5 * s}, kAccent);
    if (const float shown = Linear((t - 1.7f) / 0.6f); shown > 0)
        canvas.Spaced("PRESENTS", kPlain, 600, 20, 6, canvas.Width / 2, top + plate + 70 * s, kMuted.WithAlpha(shown),
                      0.5f);
}

/// The studio's sign on a grid of 32 units; its strokes grow one after the other.
void BootCards::DrawMonogram(Canvas& canvas, float centreX, float centreY, float size) {
    const float t = canvas.Time;
    const float shown = EaseOut((t - 0.1f) / 0.6f);
    // The sign grows from 85 to 100 percent of its size while it appears. As x and y measure from
    // grid point 16, it grows about its centre.
    const float unit = size / 32 * (0.85f + 0.15f * shown);
    const auto x = [&](float grid) { return centreX + (grid - 16) * unit; };
    const auto y = [&](float grid) { return centreY + (grid - 16) * unit; };
    Engine::UI::DrawList& list = canvas.List;

    list.PushOpacity(shown);
    list.FillRect({x(0), y(0), 32 * unit, 32 * unit}, kPlate, 6 * unit);
    const float first = EaseOut((t - 0.35f) / 0.3f);
    // Top and height change together, so the foot stays at 24 and the stroke grows upward: half
    // done, it reaches from 16 to 24.
    list.FillRect({x(8), y(24 - 16 * first), 4 * unit, 16 * first * unit}, kAccent);
    const float middle = EaseOut((t - 0.55f) / 0.35f);
    // The slanting stroke's right end moves from (12, 8) to (20, 18.5) and keeps its height of
    // 5.5. Half done, it stands at x 16 and reaches from 13.25 to 18.75. The two triangles below
    // make up the band between both ends.
    const float endX = x(12 + 8 * middle), endTop = y(8 + 10.5f * middle), endBottom = y(13.5f + 10.5f * middle);
    list.FillTriangle(x(12), y(8), endX, endTop, endX, endBottom, kAccent);
    list.FillTriangle(x(12), y(8), endX, endBottom, x(12), y(13.5f), kAccent);
    const float last = EaseOut((t - 0.8f) / 0.3f);
    // This one grows downward, from where its top stands at 8.
    list.FillRect({x(20), y(8), 4 * unit, 16 * last * unit}, kAccent);
    list.PopOpacity();
}

// ---- The engine ----

void BootCards::DrawEngine(Canvas& canvas) {
    const float s = canvas.Scale, t = canvas.Time;
    Engine::UI::DrawList& list = canvas.List;
    canvas.Fill(kEngineDark);
    const TextLayout& brand = canvas.Text("Mirevault", kPlain, 700, 96);
    // Laid out just for its height, which places the two lines of text as one block.
    const float lineHeight = canvas.Text("P", kPlain, 600, 24).Height;
    const float emblem = 150 * s, gap = 40 * s;
    const float left = (canvas.Width - (gap + emblem + brand.Width)) / 2, top = (canvas.Height - emblem) / 2;
    const float unit = emblem / 32;
    const auto x = [&](float grid) { return left + grid * unit; };
    const auto y = [&](float grid) { return top + grid * unit; };
    constexpr std::array<std::array<float, 2>, 6> kCorners{
        {{16, 2}, {29, 9.5f}, {29, 22.5f}, {16, 30}, {3, 22.5f}, {3, 9.5f}}};

    if (const float shown = Linear((t - 0.6f) / 0.4f); shown > 0) {
        // Six triangles around the middle fill the hexagon; the remainder leads the last corner
        // back to the first.
        for (std::size_t i = 0; i < 6; ++i) {
            const auto &a = kCorners[i], &b = kCorners[(i + 1) % 6];
            list.FillTriangle(x(16), y(16), x(a[0]), y(a[1]), x(b[0]), y(b[1]), kEngineFace.WithAlpha(shown));
        }
        const Color line = kEngineLine.WithAlpha(0.6f * shown);
        list.AddLine(x(16), y(2), x(16), y(30), 1.5f * unit, line);
        list.AddLine(x(3), y(9.5f), x(16), y(17), 1.5f * unit, line);
        list.AddLine(x(16), y(17), x(29), y(9.5f), 1.5f * unit, line);
    }
    // The outline is traced from corner to corner.
    const float traced = 6 * EaseOut((t - 0.1f) / 0.7f);
    // Each side takes one unit of the traced length: at 2.5, two sides are whole and the third is
    // half drawn. Sides not yet reached are skipped, so the share stays above 0.
    for (std::size_t i = 0; i < 6 && traced > static_cast<float>(i); ++i) {
        const auto &a = kCorners[i], &b = kCorners[(i + 1) % 6];
        const float share = std::min(1.0f, traced - static_cast<float>(i));
        list.AddLine(x(a[0]), y(a[1]), x(a[0] + (b[0] - a[0]) * share), y(a[1] + (b[1] - a[1]) * share), 2 * unit,
                     kEngineLine);
        list.FillCircle(x(a[0]), y(a[1]), unit, kEngineLine);
    }

    const float shown = Smooth((t - 0.7f) / 0.6f);
    if (shown <= 0) return;
    // The text slides in from 16 units to the right as it appears.
    const float textLeft = left + emblem + gap + 16 * s * (1 - shown);
    const float textTop = top + (emblem - (brand.Height + lineHeight)) / 2;
    canvas.Spaced("POWERED BY", kPlain, 600, 24, 5, textLeft + 4 * s, textTop, kEngineLine.WithAlpha(shown), 0);
    list.AddText(brand, std::round(textLeft), std::round(textTop + lineHeight), kWhite.WithAlpha(shown));
}

// ---- The notice ----

void BootCards::DrawNotice(Canvas& canvas) {
    const float s = canvas.Scale, middle = canvas.Width / 2;
    canvas.Fill(kDark);
    const TextLayout& body = canvas.Text(kNotice, kPlain, 400, 27, 1080, TextAlign::Centre);
    // The heading takes 84 units above the body. Both are centred together and then raised by 20.
    const float top = (canvas.Height - (84 * s + body.Height)) / 2 - 20 * s;
    canvas.Spaced("PHOTOSENSITIVE SEIZURE WARNING", kNarrow, 700, 44, 3, middle, top, kAccent, 0.5f);
    canvas.List.FillRect({middle - 60 * s, top + 60 * s, 120 * s, 3 * s}, kAccent.WithAlpha(0.7f));
    canvas.List.AddText(body, std::round(middle - body.Width / 2), std::round(top + 84 * s), kText);
    const TextLayout& studio = canvas.Text(MakeStudioLine(), kPlain, 400, 22);
    canvas.List.AddText(studio, std::round(middle - studio.Width / 2), std::round(canvas.Height - 80 * s), kMuted);
}

// ---- Title, menu and demo ----

void BootCards::DrawTitle(Canvas& canvas, const BootSequence& boot, bool behindMenu, bool padPrompt) {
    const float s = canvas.Scale, t = canvas.Time, middle = canvas.Width / 2;
    Engine::UI::DrawList& list = canvas.List;

    // The picture darkens downward, so that the texts stand out from any scene.
    constexpr int kBands = 160; // no step larger than a shade
    // Rounded down to whole pixels, and each band ends where the next begins, so no seam is left
    // or painted twice. At a height of 1080 the first band starts at 324 and the second at 328.
    const auto bandTop = [&](int band) {
        return std::floor((0.3f + 0.7f * static_cast<float>(band) / kBands) * canvas.Height);
    };
    for (int band = 0; band < kBands; ++band) {
        // The last band ends on the view's own edge rather than on a computed one.
        const float bottom = band + 1 < kBands ? bandTop(band + 1) : canvas.Height;
        list.FillRect({0, bandTop(band), canvas.Width, bottom - bandTop(band)},
                      kBlack.WithAlpha(0.62f * Smooth(static_cast<float>(band + 1) / kBands)));
    }
    canvas.Fill(kBlack.WithAlpha(behindMenu ? 0.45f : 0.08f));
    // Drawn before the return below, so it shows behind the menu too. Its clock isn't set back by
    // a change of stage, so going from title to menu doesn't start it again.
    if (boot.ClassicBadge)
        DrawClassicBadge(canvas.Context, canvas.Texts, 28 * s, canvas.Height - 66 * s, behindMenu ? 0.85f : 1.0f,
                         boot.BadgeTime / 0.6f);
    if (behindMenu) return;

    const float shown = Smooth(t - 0.2f);
    const TextLayout& name = canvas.Text("TARVEK", kNarrow, 700, 200);
    const float left = middle - name.Width / 2, top = 0.56f * canvas.Height - name.Height;
    list.AddText(name, std::round(left + 5 * s), std::round(top + 6 * s), kBlack.WithAlpha(0.5f * shown));
    // The name sinks 10 units into place while its shadow, drawn first, stays where it is.
    list.AddText(name, std::round(left), std::round(top - 10 * s * (1 - shown)), kWhite.WithAlpha(shown));
    const float line = EaseOut((t - 0.6f) / 0.8f) * name.Width;
    // Grows from the middle to both sides, as half its present length is taken off the left.
    list.FillRect({middle - line / 2, top + name.Height + 2 * s, line, 6 * s}, kAccent);
    canvas.Spaced("WALKING-TANK MECH COMBAT", kNarrow, 600, 30, 9, middle, top + name.Height + 26 * s,
                  kText.WithAlpha(Linear((t - 0.9f) / 0.7f)), 0.5f);
    if (t >= 1.2f) DrawPrompt(canvas, 0.8f * canvas.Height, Linear((t - 1.2f) / 0.6f), padPrompt);
    const TextLayout& studio = canvas.Text(MakeStudioLine(), kPlain, 400, 18);
    list.AddText(studio, std::round(canvas.Width - 28 * s - studio.Width), std::round(canvas.Height - 44 * s),
                 kMuted.WithAlpha(0.8f));
}

void BootCards::DrawDemoFrame(Canvas& canvas, bool padPrompt) {
    const float s = canvas.Scale;
    // At a height of 1080 the bar is 92 pixels. The second value is the middle line of the lower
    // bar, here 1034, on which the name is centred.
    const float bar = std::round(kDemoBar * canvas.Height), bottom = canvas.Height - bar / 2;
    canvas.List.FillRect({0, 0, canvas.Width, bar}, kBlack);
    canvas.List.FillRect({0, canvas.Height - bar, canvas.Width, bar}, kBlack);
    // Bright for 0.8 seconds, then dim for 0.4.
    canvas.List.FillCircle(48 * s, bar / 2, 9 * s,
                           kRecord.WithAlpha(std::fmod(canvas.Time, 1.2f) < 0.8f ? 1.0f : 0.25f));
    canvas.Spaced("DEMO", kNarrow, 700, 30, 6, 68 * s, bar / 2 - 18 * s, kWhite, 0);
    const TextLayout& name = canvas.Text("TARVEK", kNarrow, 700, 40);
    const float left = canvas.Width - 36 * s - name.Width;
    canvas.List.AddText(name, std::round(left), std::round(bottom - name.Height / 2), kWhite);
    canvas.List.FillRect({left, std::round(name.Height / 2 + bottom), name.Width, 3 * s}, kAccent);
    DrawPrompt(canvas, bottom - 18 * s, 1, padPrompt);
}

void BootCards::DrawPrompt(Canvas& canvas, float y, float brightness, bool padPrompt) {
    const char* text = padPrompt ? "PRESS ANY BUTTON" : "PRESS ANY KEY";
    // The cosine is brought from -1..1 to 0..1 and then to 0.35..1, so the prompt dims but doesn't
    // vanish. It is brightest at 0 seconds, dimmest at 0.8 and bright again at 1.6.
    const float pulse = (std::cos(6.2831855f * canvas.Time / 1.6f) * 0.5f + 0.5f) * 0.65f + 0.35f;
    const float middle = canvas.Width / 2, shadow = 2 * canvas.Scale;
    // The shadow takes the same pulse and brightness as the text, so that both dim together.
    canvas.Spaced(text, kNarrow, 600, 30, 6, middle + shadow, y + shadow, kBlack.WithAlpha(0.55f * brightness * pulse),
                  0.5f);
    canvas.Spaced(text, kNarrow, 600, 30, 6, middle, y, kWhite.WithAlpha(brightness * pulse), 0.5f);
}

std::string MakeStudioLine() {
    // The clock is cut to whole days because a calendar date is made from days. The year is that
    // of UTC, not of the player's time zone.
    const auto today = std::chrono::floor<std::chrono::days>(std::chrono::system_clock::now());
    return fmt::format("\u00A9 {} {}", static_cast<int>(std::chrono::year_month_day(today).year()), kStudio);
}

std::string_view StudioName() {
    return kStudio;
}

std::string_view NoticeText() {
    return kNotice;
}
