/*
 * Checks the controller picture for each pad style, first as geometry and then as drawn vertices.
 * CheckLayout builds an outline and tests its shapes against the body, each other and the middle
 * line; CheckDrawing draws the same style with no pad, an idle pad and a pad in use, and compares
 * the three. Nothing is held against a stored picture, so positions may move as long as these
 * relations hold. The checks share nothing but the Checker.
 */
#include "Checks/Checker.h"
#include "Checks/ControlFixtures.h"
#include "Checks/MenuChecks.h"

#include "Menus/MenuNames.h"
#include "Menus/PadOutline.h"

#include <algorithm>
#include <cmath>

using namespace Engine;
using Point = PadOutline::Point;

namespace {

constexpr float kWidth = 300, kHeight = 200;

float Distance(Point a, Point b) {
    return std::hypot(a.X - b.X, a.Y - b.Y);
}

// Casts a ray from the point towards larger X and flips the answer at each edge it crosses. In a
// square from 0 to 10, (5, 5) crosses only the edge at X = 10 and is inside; (15, 5) crosses none.
// The index wraps, so the last point joins the first. Level edges fail the first test, so the
// divisor is never zero.
bool IsInside(const std::vector<Point>& outline, Point point) {
    bool inside = false;
    for (std::size_t i = 0; i < outline.size(); ++i) {
        const Point a = outline[i], b = outline[(i + 1) % outline.size()];
        if ((a.Y > point.Y) != (b.Y > point.Y) && point.X < (b.X - a.X) * (point.Y - a.Y) / (b.Y - a.Y) + a.X)
            inside = !inside;
    }
    return inside;
}

/// With what reaches to its four sides.
bool IsInside(const std::vector<Point>& outline, Point centre, float reach) {
    // Five points stand for the whole shape: a stick at (100, 80) with a reach of 20 is tested at
    // its centre, at X 80 and 120 and at Y 60 and 100. The diagonals aren't tested.
    return IsInside(outline, centre) && IsInside(outline, {centre.X - reach, centre.Y}) &&
           IsInside(outline, {centre.X + reach, centre.Y}) && IsInside(outline, {centre.X, centre.Y - reach}) &&
           IsInside(outline, {centre.X, centre.Y + reach});
}

// Two X values mirror each other about the middle, 150, when they add up to the width: 90 and 210
// make 300. An error of less than 1 unit is let through.
bool MirrorsInX(float left, float right) {
    return std::abs(left + right - kWidth) < 1;
}

void CheckLayout(Checker& checker, PadStyle style) {
    const PadOutline pad = BuildPadOutline(style);
    const auto expect = [&](std::string_view text, bool ok) {
        CheckReport(checker, fmt::format("controller ({}): {}", PadStyleName(style), text), ok);
    };
    const auto isOnCanvas = [](Point p) { return p.X >= 0 && p.X <= kWidth && p.Y >= 0 && p.Y <= kHeight; };
    expect(fmt::format("a closed body of {} points in the 300 x 200 space", pad.Body.size()),
           pad.Body.size() >= 40 && std::ranges::all_of(pad.Body, isOnCanvas));

    // How far the face buttons reach from their common centre: out to a button's centre, then on
    // by its radius.
    const float faceReach = pad.FaceSpacing + pad.FaceRadius;
    // The middle buttons and the badge are tested by their centres only, and a badge without width
    // counts as absent.
    expect("the sticks, the d-pad, the face buttons and the middle buttons sit in the body",
           IsInside(pad.Body, pad.LeftStick, pad.StickRadius) && IsInside(pad.Body, pad.RightStick, pad.StickRadius) &&
               IsInside(pad.Body, pad.Pad, pad.PadArm) && IsInside(pad.Body, pad.Face, faceReach) &&
               IsInside(pad.Body, pad.Middle[0]) && IsInside(pad.Body, pad.Middle[1]) &&
               (pad.Badge.Width <= 0 || IsInside(pad.Body, {pad.Badge.CentreX(), pad.Badge.CentreY()})));
    const float stick = pad.StickRadius;
    // Each shape is taken as a circle of its reach, so two are apart when their centres are
    // farther than both reaches together: sticks of radius 20 need more than 40. The six lines
    // cover every pair of the four shapes.
    expect("the sticks, the d-pad and the face buttons don't overlap",
           Distance(pad.LeftStick, pad.RightStick) > 2 * stick &&
               Distance(pad.LeftStick, pad.Pad) > stick + pad.PadArm &&
               Distance(pad.RightStick, pad.Face) > stick + faceReach &&
               Distance(pad.Pad, pad.Face) > pad.PadArm + faceReach &&
               Distance(pad.LeftStick, pad.Face) > stick + faceReach &&
               Distance(pad.RightStick, pad.Pad) > stick + pad.PadArm);

    bool placed = true;
    // An empty rectangle could meet the canvas limits too, so width and height must also be above
    // 0.
    for (const UI::Rect* rect : {&pad.LeftShoulder, &pad.RightShoulder, &pad.LeftTrigger, &pad.RightTrigger})
        placed &= rect->Width > 0 && rect->Height > 0 && rect->X >= 0 && rect->Y >= 0 && rect->Right() <= kWidth &&
                  rect->Bottom() <= kHeight;
    // Y grows downwards, so the trigger's bottom has to end at the shoulder's top; the 1 unit lets
    // the two overlap slightly.
    expect("the d-pad left of the middle, the face buttons right of it, the shoulders and triggers above the body, "
           "mirrored",
           pad.Pad.X < kWidth / 2 && pad.Face.X > kWidth / 2 && placed &&
               pad.LeftTrigger.Bottom() <= pad.LeftShoulder.Y + 1 &&
               MirrorsInX(pad.LeftShoulder.X, pad.RightShoulder.Right()) && pad.LeftStick.X > pad.LeftShoulder.X &&
               pad.Face.X < pad.RightShoulder.Right());

    // Used both ways below: the Xbox style fails if its sticks are mirrored, the other styles fail
    // if they aren't.
    const bool mirrored =
        MirrorsInX(pad.LeftStick.X, pad.RightStick.X) && std::abs(pad.LeftStick.Y - pad.RightStick.Y) < 1;
    if (style == PadStyle::Xbox)
        expect("the left stick above-left of the d-pad, the right stick below the face buttons, not symmetric",
               pad.LeftStick.X < pad.Pad.X && pad.LeftStick.Y < pad.Pad.Y && pad.RightStick.Y > pad.Face.Y &&
                   pad.RightStick.X < pad.Face.X && !mirrored);
    else
        expect("the sticks mirror each other below the d-pad and the face buttons",
               mirrored && pad.LeftStick.Y > pad.Pad.Y && pad.RightStick.Y > pad.Face.Y &&
                   pad.LeftStick.X > pad.Pad.X && pad.Face.X > pad.RightStick.X && MirrorsInX(pad.Pad.X, pad.Face.X) &&
                   std::abs(pad.Pad.Y - pad.Face.Y) < 1);
}

struct Drawing {
    std::size_t Vertices = 0;
    std::uint32_t LargestAlpha = 0;
};

// The other arguments stay fixed, so two results differ only through the style and the pad state.
// A null state stands for no pad.
Drawing Draw(PadStyle style, const GamepadState* state) {
    UI::DrawList list;
    list.Begin(600, 400);
    DrawPadOutline(list, {10, 10, 580, 380}, style, state, {1, 1, 1, 1}, {0.95f, 0.47f, 0.12f, 1}, 1);
    Drawing drawing{list.Vertices.size()};
    for (const UI::DrawVertex& vertex : list.Vertices)
        drawing.LargestAlpha = std::max(drawing.LargestAlpha, vertex.Color >> 24);
    return drawing;
}

void CheckDrawing(Checker& checker, PadStyle style) {
    GamepadState idle;
    idle.Connected = true;
    GamepadState pressed = idle;
    // Four buttons and two axes make six controls in use. The last check below expects exactly 24
    // more vertices for them, which comes to 4 for each.
    pressed.Buttons = PadBit(PadA) | PadBit(PadLeft) | PadBit(PadLeftShoulder) | PadBit(PadMenu);
    pressed.Axes[PadLeftStickX] = 0.7f;
    pressed.Axes[PadRightTrigger] = 0.5f;

    const Drawing absent = Draw(style, nullptr), resting = Draw(style, &idle), used = Draw(style, &pressed);
    const std::string_view name = PadStyleName(style);
    // Equal vertex counts with and without a pad show that the shapes stay and only their colours
    // dim.
    CheckReport(checker,
                fmt::format("controller ({}): the outline draws ({} vertices) and dims without a pad (alpha {} < {})",
                            name, resting.Vertices, absent.LargestAlpha, resting.LargestAlpha),
                resting.Vertices > 100 && absent.Vertices == resting.Vertices &&
                    absent.LargestAlpha < resting.LargestAlpha && resting.LargestAlpha == 255);
    CheckReport(checker,
                fmt::format("controller ({}): A, d-pad left, LB, Menu, the left stick and the right trigger light up "
                            "(+{} vertices)",
                            name, used.Vertices - resting.Vertices),
                used.Vertices == resting.Vertices + 24);
}

} // namespace

void CheckPadOutline(Checker& checker) {
    // The order is that of the ids: ParsePadStyle has to give 0, 1 and 2 for these three, and the
    // names are checked at the same positions.
    constexpr PadStyle kStyles[] = {PadStyle::Xbox, PadStyle::PlayStation, PadStyle::Generic};
    CheckReport(checker, "controller: --pad-style ids read back (xbox, PlayStation, GENERIC; not ps4)",
                ParsePadStyle("xbox") == 0 && ParsePadStyle("PlayStation") == 1 && ParsePadStyle("GENERIC") == 2 &&
                    !ParsePadStyle("ps4") && !ParsePadStyle(""));
    CheckReport(checker, "controller: style names",
                PadStyleName(kStyles[0]) == "Xbox-style" && PadStyleName(kStyles[1]) == "PlayStation-style" &&
                    PadStyleName(kStyles[2]) == "Generic");
    for (const PadStyle style : kStyles) CheckLayout(checker, style);
    for (const PadStyle style : kStyles) CheckDrawing(checker, style);
}
