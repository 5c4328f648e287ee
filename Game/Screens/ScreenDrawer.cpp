/*
 * Turns one frame's paint context into helpers for text, bars, tags and camera pictures, and maps
 * points between the window and a display. Begin has to come first in a frame, because the drawing
 * goes through the context pointer that it sets. OnGlass and Panel, which the caller sets, choose
 * the mapping: with both, positions go through the panel, otherwise window and canvas are the
 * same. Text is laid out in one place and cached, so measuring a string and then drawing it ask
 * for the same layout.
 */
#include "Screens/ScreenDrawer.h"

#include "Cockpit/ScreenPlane.h"
#include "Hud/PaletteColour.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

using DirectX::XMFLOAT2;
using Engine::Color;
using Engine::UI::Rect;
using Engine::UI::TextLayout;

namespace {

constexpr float kPictureAspect = 16.0f / 9;

} // namespace

// Cuts 2.8% of the width at each side and 3.2% of the height at top and bottom: 1000 x 500 at the
// origin gives {28, 16, 944, 468}.
Rect PictureOf(const Rect& mainScreen) {
    const float dx = 0.028f * mainScreen.Width, dy = 0.032f * mainScreen.Height;
    return {mainScreen.X + dx, mainScreen.Y + dy, std::max(0.0f, mainScreen.Width - 2 * dx),
            std::max(0.0f, mainScreen.Height - 2 * dy)};
}

void ScreenDrawer::Begin(Engine::UI::PaintContext& context) {
    m_Context = &context;
    // Both are filled anew during a frame, so what the last one left must go. Canvas, OnGlass,
    // Panel and the text cache stay as they are.
    Marks.clear();
    RearFeed = {};
}

Color ScreenDrawer::Named(std::string_view name, float alpha) const {
    return PaletteColour(*m_Context, name, alpha);
}

const TextLayout& ScreenDrawer::Text(std::string_view text, float size, bool bold) {
    // Whole pixels let close sizes share a layout: 12.6 and 13.4 both ask for 13. The cache gets
    // the size without the interface scale, so 13 pixels at a scale of 2 are asked for as 6.5.
    const float pixels = std::max(9.0f, std::round(size));
    return m_Texts.Get(*m_Context, text, bold ? "hudLarge" : "hud", pixels / m_Context->Scale);
}

float ScreenDrawer::DrawText(std::string_view text, float x, float y, float size, const Color& color, Anchor anchor,
                             bool bold) {
    if (text.empty()) return 0;
    const TextLayout& layout = Text(text, size, bold);
    // Relies on the order of Anchor: 0, 1 and 2 halves of the width go off x. A centred text 80
    // wide at x = 100 begins at 60.
    List().AddText(layout, x - static_cast<float>(anchor) / 2 * layout.Width, y, color);
    return layout.Width;
}

void ScreenDrawer::TextOverView(std::string_view text, float x, float y, float size, const Color& color, Anchor anchor,
                                bool bold) {
    // The shadow is drawn first so that the text covers it, and its alpha follows the text's so
    // that both fade together. A size of 24 moves it by 2 pixels.
    const float offset = std::max(1.0f, std::round(0.07f * size));
    DrawText(text, x + offset, y + offset, size, {0, 0, 0, 0.75f * color.A}, anchor, bold);
    DrawText(text, x, y, size, color, anchor, bold);
}

void ScreenDrawer::DrawTag(std::string_view text, float x, float y, float size, const Color& color) {
    // Measured with the size and weight that DrawText uses below, or the ground would not fit the
    // letters.
    List().FillRect({x - 2, y, Text(text, size, true).Width + 4, 1.25f * size + 2}, {0, 0, 0, 0.75f});
    DrawText(text, x, y, size, color, Left, true);
}

void ScreenDrawer::Bar(const Rect& rect, float share, const Color& fill, float trackAlpha) {
    List().FillRect(rect, Named("track", trackAlpha), rect.Height / 2);
    const float width = std::clamp(share, 0.0f, 1.0f) * rect.Width;
    // The radius follows the narrower side, so a short fill stays round: 5% of a 100 x 10 bar is 5
    // wide with a radius of 2.5. A share of 0 leaves the bare track.
    if (width > 0) List().FillRect({rect.X, rect.Y, width, rect.Height}, fill, std::min(width, rect.Height) / 2);
}

std::optional<XMFLOAT2> ScreenDrawer::PlaceOnCanvas(const DirectX::XMFLOAT3& point,
                                                    const DirectX::XMFLOAT4X4& viewProjection) const {
    // Two steps, from the world to a window pixel and from there to the glass. Either can fail,
    // and the result is then empty.
    const std::optional<XMFLOAT2> pixel = PlaceInWindow(point, viewProjection, List().GetWidth(), List().GetHeight());
    return pixel && OnGlass && Panel ? Panel->ScreenToGlass(*pixel) : pixel;
}

std::optional<Rect> ScreenDrawer::PlaceInView(const Rect& part) const {
    return OnGlass && Panel ? BoundsOnScreen(*Panel, part) : std::optional(part);
}

float ScreenDrawer::CanvasPixels() const {
    if (!OnGlass || !Panel) return 1;
    const float x = List().GetWidth() / 2, y = List().GetHeight() / 2;
    // Measures the scale by mapping two window pixels that lie one apart. If they land at (300,
    // 200) and (301.2, 201.6), the result is 2. A steep or missing mapping is held to 0.1 to 4, or
    // gives 1.
    const auto from = Panel->ScreenToGlass({x, y}), to = Panel->ScreenToGlass({x, y + 1});
    return from && to ? std::clamp(std::hypot(to->x - from->x, to->y - from->y), 0.1f, 4.0f) : 1;
}

std::optional<Rect> ScreenDrawer::WindowOnCanvas() const {
    const float width = List().GetWidth(), height = List().GetHeight();
    if (!OnGlass || !Panel) return Rect{0, 0, width, height};
    float left = 1e9f, top = 1e9f, right = -1e9f, bottom = -1e9f;
    for (const XMFLOAT2& corner : {XMFLOAT2{0, 0}, {width, 0}, {width, height}, {0, height}}) {
        const std::optional<XMFLOAT2> place = Panel->ScreenToGlass(corner);
        // One corner without a place on the glass leaves the bounds open, so the other three can't
        // stand in for it.
        if (!place) return std::nullopt;
        left = std::min(left, place->x);
        top = std::min(top, place->y);
        right = std::max(right, place->x);
        bottom = std::max(bottom, place->y);
    }
    return Rect{left, top, right - left, bottom - top};
}

void ScreenDrawer::DrawFeed(const Rect& rect, const FeedScreen& feed, float clock) {
    // Written as a negation so that NaN is turned away too; the aspect below divides by the
    // height.
    if (!(rect.Width > 0 && rect.Height > 0)) return;
    List().FillRect(rect, {0, 0, 0, 1});
    const float size = std::clamp(rect.Height * 0.11f, 9.0f, 15.0f);
    const float nameHeight = std::round(1.35f * size), timeTop = rect.Bottom() - 1.35f * size;
    if (feed.Live && !feed.Lost && feed.Texture) {
        // The middle of the picture, in the box's shape.
        const float aspect = rect.Width / rect.Height;
        // Half the share of the texture that is shown, across and down. A square box gives u =
        // 0.28 and v = 0.5, so the sides are cropped; a 32:9 box gives 0.5 and 0.25, so top and
        // bottom are.
        const float u = std::min(0.5f, aspect / kPictureAspect / 2), v = std::min(0.5f, kPictureAspect / aspect / 2);
        const Color tint = feed.Monochrome ? Color{0.55f, 1, 0.62f} : Color{};
        List().AddImage(rect, feed.Texture, tint, 0, 0.5f - u, 0.5f - v, 0.5f + u, 0.5f + v);
    } else {
        const float large = std::clamp(rect.Height * 0.16f, 10.0f, 22.0f);
        const float top = rect.CentreY() - 0.7f * large;
        const Color color = Named(feed.Lost ? "danger" : "textDim", 0.9f);
        // The large words must clear the name's band. A box 60 high has them start at 23, below a
        // band of 12; at 30 high they would start at 8, so the small line is used.
        if (top >= rect.Y + nameHeight) {
            DrawText("NO SIGNAL", rect.CentreX(), top, large, color, Centre, true);
            DrawText(feed.Lost ? "CAMERA LOST" : "FEED OFF", rect.CentreX(), rect.CentreY() + 0.45f * large, size,
                     Named("textDim", 0.8f), Centre);
        } else { // on a small window there is only room beside the time
            DrawText("NO SIGNAL", rect.X + 4, timeTop, size, color, Left, true);
        }
    }

    // These grounds come after the picture and before the name and time, which would otherwise be
    // hard to read on a bright picture.
    List().FillRect({rect.X, rect.Y, rect.Width, nameHeight}, {0, 0, 0, 0.35f});
    List().FillRect({rect.Right() - 4.6f * size, rect.Bottom() - 1.4f * size, 4.6f * size, 1.4f * size},
                    {0, 0, 0, 0.35f});
    DrawText(fmt::format("{}  {:.0f} Hz", feed.Name, feed.Rate), rect.X + 4, rect.Y + 2, size, Named("text", 0.9f));
    // The upper limit keeps the conversion to int in range. 3725 seconds read 01:02:05.
    const int seconds = static_cast<int>(std::clamp(clock, 0.0f, 3e6f));
    DrawText(fmt::format("{:02}:{:02}:{:02}", seconds / 3600, seconds / 60 % 60, seconds % 60), rect.Right() - 4,
             timeTop, size, Named("text", 0.9f), Right);
    List().StrokeRect(rect, {0.3f, 0.4f, 0.4f, 0.5f}, 1);
}
