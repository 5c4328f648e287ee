/*
 * Draws a gamepad and lights up the controls in use. DrawPadOutline has BuildPadOutline copy a
 * style's measurements from a fixed table and compute the closed body line, then hands a Painter
 * to one helper per kind of control. All positions stay in canvas units of 300 x 200 with y
 * downward; only the Painter turns them into places in the target rectangle. The helpers fill
 * first and stroke afterwards, so that the lines stay visible on top of a lit control.
 */
#include "Menus/PadOutline.h"

#include <algorithm>
#include <cmath>
#include <numbers>

using namespace Engine;
using UI::Rect;

namespace {

using Point = PadOutline::Point;

constexpr float kWidth = 300, kHeight = 200;
constexpr float kDegree = std::numbers::pi_v<float> / 180;

/// The left half of a body; the right half mirrors it.
struct Body {
    float Top;
    float CornerX, CornerRadius;
    Point Side; ///< Where the side ends and the grip begins.
    Point Grip;
    float GripRadius;
    Point Inner; ///< Where the grip ends.
    // The lower middle edge is an arc about a centre on the pad's middle line at MiddleY.
    // MiddleRadius has to match the distance from there to Inner, or the outline gets a step: for
    // the first style that distance is hypot(47, 62), about 77.8, against a radius of 78.
    float MiddleY, MiddleRadius;
};

struct Style {
    Body Outline;
    // Its Body stays empty in the table; BuildPadOutline fills it in a copy.
    PadOutline Controls;
};

// The table's order has to follow the numbers of PadStyle, since the style is the index. Anything
// past the end is held at 2 and gets the third entry.
const Style& StyleOf(PadStyle style) {
    constexpr Rect kLeftShoulder{62, 22, 62, 12}, kRightShoulder{176, 22, 62, 12};
    constexpr Rect kLeftTrigger{70, 4, 46, 16}, kRightTrigger{184, 4, 46, 16};
    // clang-format off
    static const std::array<Style, 3> s_Styles{{
        {{35, 80, 40, {28, 165}, {56, 167}, 28, {103, 160}, 222, 78},
         {{}, {80, 76}, {182, 116}, 15, {118, 116}, 13, {222, 76}, 13, 7, {{{136, 72}, {164, 72}}}, {140, 46, 20, 10},
          kLeftShoulder, kRightShoulder, kLeftTrigger, kRightTrigger}},
        {{38, 70, 32, {26, 161}, {52, 163}, 26, {107, 150}, 205, 70},
         {{}, {112, 122}, {188, 122}, 15, {78, 84}, 14, {222, 84}, 13, 7, {{{112, 62}, {188, 62}}}, {122, 52, 56, 30},
          kLeftShoulder, kRightShoulder, kLeftTrigger, kRightTrigger}},
        {{40, 60, 24, {30, 152}, {54, 152}, 24, {112, 150}, 190, 55},
         {{}, {112, 118}, {188, 118}, 14, {78, 82}, 13, {222, 82}, 12, 6.5f, {{{132, 74}, {168, 74}}}, {},
          kLeftShoulder, kRightShoulder, kLeftTrigger, kRightTrigger}},
    }};
    // clang-format on
    return s_Styles[std::min<std::size_t>(static_cast<std::size_t>(style), 2)];
}

// Adds segments + 1 points, both ends included; segments must not be 0. As y points downward,
// growing angles run clockwise on the screen: 0 is right, 90 bottom, 180 left and 270 top.
void AddArc(std::vector<Point>& points, Point centre, float radius, float from, float to, int segments) {
    for (int i = 0; i <= segments; ++i) {
        const float angle = (from + static_cast<float>(i) * (to - from) / static_cast<float>(segments)) * kDegree;
        points.push_back({centre.X + std::cos(angle) * radius, centre.Y + std::sin(angle) * radius});
    }
}

/// Draws canvas shapes into the rectangle.
class Painter {
public:
    // One zoom for both axes keeps the proportions, and the spare room is split evenly. A
    // rectangle of 600 x 300 gives min(2, 1.5) = 1.5, so the drawing is 450 wide with 75 free on
    // either side. The lower bound keeps the zoom positive in an empty rectangle.
    Painter(UI::DrawList& draw, const Rect& rect, float scale)
        : m_Draw(draw),
          m_Zoom(std::max(std::min(rect.Width / kWidth, rect.Height / kHeight), 0.01f)),
          m_X(rect.X + (rect.Width - kWidth * m_Zoom) / 2),
          m_Y(rect.Y + (rect.Height - kHeight * m_Zoom) / 2),
          m_Detail(std::max(1.5f * scale, 1.0f)) {}

    // The ends are canvas points, but the width is passed on without the zoom, so lines keep their
    // thickness however large the pad is drawn.
    void Line(Point a, Point b, float width, const Color& color) {
        m_Draw.AddLine(X(a.X), Y(a.Y), X(b.X), Y(b.Y), width, color);
    }
    void Detail(Point a, Point b, const Color& color) { Line(a, b, m_Detail, color); }
    void Ring(Point centre, float radius, const Color& color) {
        m_Draw.StrokeCircle(X(centre.X), Y(centre.Y), radius * m_Zoom, m_Detail, color);
    }
    void Disc(Point centre, float radius, const Color& color) {
        m_Draw.FillCircle(X(centre.X), Y(centre.Y), radius * m_Zoom, color);
    }
    void Box(const Rect& rect, const Color& color) { m_Draw.StrokeRect(Place(rect), color, m_Detail, 4 * m_Zoom); }
    void Fill(const Rect& rect, const Color& color, float radius = 4) {
        m_Draw.FillRect(Place(rect), color, radius * m_Zoom);
    }

private:
    float X(float x) const { return m_X + m_Zoom * x; }
    float Y(float y) const { return m_Y + m_Zoom * y; }
    Rect Place(const Rect& rect) const { return {X(rect.X), Y(rect.Y), rect.Width * m_Zoom, rect.Height * m_Zoom}; }

    UI::DrawList& m_Draw;
    // m_Zoom must stay declared before m_X and m_Y: members are initialised in this order, and
    // both are computed from it.
    float m_Zoom, m_X, m_Y, m_Detail;
};

// Line strokes the shapes, Lit fills what is pressed, and Faint fills a stick that is moved but
// not clicked.
struct Inks {
    Color Line, Lit, Faint;
};

void DrawStick(Painter& painter, Point centre, float radius, float x, float y, bool clicked, const Inks& inks) {
    constexpr float kTravel = 0.4f; // of the radius
    // A stick's positive y means up, hence the minus. With a radius of 15, full deflection along
    // one axis shifts the cap by 6 units.
    const Point cap{centre.X + x * radius * kTravel, centre.Y - y * radius * kTravel};
    painter.Ring(centre, radius, inks.Line);
    // The small threshold keeps a stick that rests slightly off centre from looking used. A click
    // fills the cap even at rest.
    if (clicked || std::hypot(x, y) > 0.02f) painter.Disc(cap, radius * 0.62f, clicked ? inks.Lit : inks.Faint);
    painter.Ring(cap, radius * 0.62f, inks.Line);
}

void DrawDirectionalPad(Painter& painter, const PadOutline& outline, const GamepadState& pad, const Inks& inks) {
    // Half is half the width of an arm. An arm of 13 gives 4.68, so each lit part is 9.36 wide and
    // 8.32 long and leaves the square in the middle unfilled.
    const float arm = outline.PadArm, half = arm * 0.36f;
    const auto [x, y] = outline.Pad;
    if (pad.IsDown(PadUp)) painter.Fill({x - half, y - arm, 2 * half, arm - half}, inks.Lit, 1);
    if (pad.IsDown(PadDown)) painter.Fill({x - half, y + half, 2 * half, arm - half}, inks.Lit, 1);
    if (pad.IsDown(PadLeft)) painter.Fill({x - arm, y - half, arm - half, 2 * half}, inks.Lit, 1);
    if (pad.IsDown(PadRight)) painter.Fill({x + half, y - half, arm - half, 2 * half}, inks.Lit, 1);

    // The cross clockwise from the upper left corner of its top arm, relative to the centre. The
    // order matters, as each corner is joined to the next and the last to the first.
    const Point corners[] = {{-half, -arm}, {half, -arm}, {half, -half}, {arm, -half}, {arm, half},   {half, half},
                             {half, arm},   {-half, arm}, {-half, half}, {-arm, half}, {-arm, -half}, {-half, -half}};
    for (std::size_t i = 0; i < std::size(corners); ++i) {
        const Point a = corners[i], b = corners[(i + 1) % std::size(corners)];
        painter.Detail({x + a.X, y + a.Y}, {x + b.X, y + b.Y}, inks.Line);
    }
}

void DrawButtons(Painter& painter, const PadOutline& outline, const GamepadState& pad, const Inks& inks) {
    // The distance from the group's centre to each button's. Neighbours are 1.41 times as far
    // apart: 13 gives about 18.4, which leaves a gap between circles of radius 7.
    const float far = outline.FaceSpacing;
    const std::pair<PadButton, Point> face[] = {
        {PadA, {0, far}}, {PadB, {far, 0}}, {PadX, {-far, 0}}, {PadY, {0, -far}}};
    for (const auto& [button, offset] : face) {
        const Point centre{outline.Face.X + offset.X, outline.Face.Y + offset.Y};
        if (pad.IsDown(button)) painter.Disc(centre, outline.FaceRadius, inks.Lit);
        painter.Ring(centre, outline.FaceRadius, inks.Line);
    }
    // Runs parallel to outline.Middle: the first place shows PadView, the second PadMenu.
    constexpr PadButton kMiddle[] = {PadView, PadMenu};
    for (std::size_t i = 0; i < outline.Middle.size(); ++i) {
        if (pad.IsDown(kMiddle[i])) painter.Disc(outline.Middle[i], 4.5f, inks.Lit);
        painter.Ring(outline.Middle[i], 4.5f, inks.Line);
    }
    if (outline.Badge.Width > 0) painter.Box(outline.Badge, inks.Line);
}

void DrawShoulder(Painter& painter, const Rect& rect, bool pressed, const Inks& inks) {
    if (pressed) painter.Fill(rect, inks.Lit);
    painter.Box(rect, inks.Line);
}

/// Fills up as it is pulled.
void DrawTrigger(Painter& painter, const Rect& rect, float pull, const Inks& inks) {
    // The fill grows from the bottom edge, so its top is computed from the height. A trigger 16
    // high at a pull of 0.25 fills its lowest 4 units.
    const float height = rect.Height * std::clamp(pull, 0.0f, 1.0f);
    if (pull > 0.02f) painter.Fill({rect.X, rect.Bottom() - height, rect.Width, height}, inks.Lit, 2);
    painter.Box(rect, inks.Line);
}

} // namespace

std::string_view PadStyleName(PadStyle style) {
    return style == PadStyle::Xbox ? "Xbox-style" : style == PadStyle::PlayStation ? "PlayStation-style" : "Generic";
}

// Walks the body clockwise, starting at the left end of the upper left corner. Only left-hand
// measurements are stored; mirrored() reflects them about x = 150, so 80 becomes 220.
PadOutline BuildPadOutline(PadStyle style) {
    const auto& [body, controls] = StyleOf(style);
    const auto mirrored = [](Point point) { return Point{kWidth - point.X, point.Y}; };
    PadOutline outline = controls;
    std::vector<Point>& points = outline.Body;

    // One radius below the top, so that the arc ends exactly on the top edge. In the first style
    // it runs from (40, 75) to (80, 35).
    const Point corner{body.CornerX, body.Top + body.CornerRadius};
    AddArc(points, corner, body.CornerRadius, 180, 270, 10);
    points.push_back({kWidth - body.CornerX, body.Top});
    AddArc(points, mirrored(corner), body.CornerRadius, 270, 360, 10);
    points.push_back(mirrored(body.Side));
    AddArc(points, mirrored(body.Grip), body.GripRadius, 0, 180, 12);
    points.push_back(mirrored(body.Inner));
    // The angle at which the middle circle meets the right grip's inner end. For the first style
    // atan2(-62, 47) is about -53 degrees, so the arc goes from -53 over the top at -90 to -127,
    // its mirror image on the left.
    const float end = std::atan2(body.Inner.Y - body.MiddleY, kWidth / 2 - body.Inner.X) / kDegree;
    AddArc(points, {kWidth / 2, body.MiddleY}, body.MiddleRadius, end, -180 - end, 16);
    points.push_back({body.Grip.X + body.GripRadius, body.Grip.Y});
    // Ends at the left grip's outer edge. The left side has no point of its own here: it appears
    // when the last point is joined to the first.
    AddArc(points, body.Grip, body.GripRadius, 0, 180, 12);
    return outline;
}

void DrawPadOutline(UI::DrawList& draw, const Rect& rect, PadStyle style, const GamepadState* pad, const Color& line,
                    const Color& highlight, float scale) {
    const PadOutline outline = BuildPadOutline(style);
    const Inks inks{pad ? line : line.WithAlpha(0.35f), highlight, highlight.WithAlpha(0.45f)};
    // A default state stands in for a missing pad, so that the calls below need no null checks.
    const GamepadState state = pad ? *pad : GamepadState{};
    Painter painter(draw, rect, scale);

    // The modulo closes the body. Its line is a little thicker than the controls' details, 2
    // against 1.5 times the scale, and no thinner than 1.
    for (std::size_t i = 0; i < outline.Body.size(); ++i)
        painter.Line(outline.Body[i], outline.Body[(i + 1) % outline.Body.size()], std::max(2 * scale, 1.0f),
                     inks.Line);
    DrawShoulder(painter, outline.LeftShoulder, state.IsDown(PadLeftShoulder), inks);
    DrawShoulder(painter, outline.RightShoulder, state.IsDown(PadRightShoulder), inks);
    DrawTrigger(painter, outline.LeftTrigger, state.Axes[PadLeftTrigger], inks);
    DrawTrigger(painter, outline.RightTrigger, state.Axes[PadRightTrigger], inks);
    DrawStick(painter, outline.LeftStick, outline.StickRadius, state.Axes[PadLeftStickX], state.Axes[PadLeftStickY],
              state.IsDown(PadLeftStickClick), inks);
    DrawStick(painter, outline.RightStick, outline.StickRadius, state.Axes[PadRightStickX], state.Axes[PadRightStickY],
              state.IsDown(PadRightStickClick), inks);
    DrawDirectionalPad(painter, outline, state, inks);
    DrawButtons(painter, outline, state, inks);
}
