/*
 * Draws a compass tape that slides under a fixed line in the middle, which stands for the torso's
 * heading. Marks, legs and target are all placed by their angle from that heading, at the same
 * number of pixels per degree, so they can be read against each other. What lies more than 45
 * degrees off is left out, except the target, which becomes an arrow at the edge.
 */
#include "Screens/ScreenPanels.h"

#include "Mech/Hit.h"
#include "Mech/MechState.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

using DirectX::XMFLOAT3;
using Engine::Color;
using Engine::UI::Rect;

namespace {

constexpr float kSpan = 90; // degrees across the tape

std::string HeadingLabel(int heading) {
    switch (heading) {
    case 0:
        return "N";
    case 90:
        return "E";
    case 180:
        return "S";
    case 270:
        return "W";
    default:
        return fmt::format("{:03d}", heading);
    }
}

/// The middle of the target's centre torso, else the first of its boxes.
const XMFLOAT3& AimPointOf(const TargetReadout& target) {
    // Needs at least one box, which DrawHeadingTape checks before it calls DrawTarget.
    const XMFLOAT3* point = &target.Boxes.front().Centre;
    for (const SectionBox& box : target.Boxes)
        if (box.Section == MechSection::CenterTorso) point = &box.Centre;
    return *point;
}

void DrawTarget(ScreenDrawer& draw, const Rect& canvas, const MechState& mech, const TargetReadout& target) {
    const XMFLOAT3& point = AimPointOf(target);
    // With x before z the angle counts from +z towards +x, as headings do: a target straight along
    // +x lies at 90, east.
    const float bearing =
        std::atan2(point.x - mech.Position.x, point.z - mech.Position.z) * kDegreesPerRadian - mech.TorsoHeading;
    // The difference can go the long way round: a bearing of -10 with the torso at 340 gives -350,
    // which has to become 10 to the right.
    const float off = Wrap180(bearing), size = 0.2f * canvas.Height;
    const Color color = draw.Named(target.Alert ? target.Alert : "enemy");
    if (std::abs(off) <= kSpan / 2) {
        const float x = canvas.CentreX() + off * canvas.Width / kSpan, y = canvas.Y + 0.35f * canvas.Height;
        const float corners[][2] = {{0, -size}, {size, 0}, {0, size}, {-size, 0}};
        for (int i = 0; i < 4; ++i) {
            const auto &from = corners[i], &to = corners[(i + 1) % 4];
            draw.List().AddLine(x + from[0], y + from[1], x + to[0], y + to[1], 1.5f, color);
        }
        return;
    }
    // The arrow's tip reaches one size further out than x, so it ends half a size inside the
    // tape's edge.
    const float side = off > 0 ? 1 : -1, x = canvas.CentreX() + side * (canvas.Width / 2 - 1.5f * size);
    const float base = x - side * size / 2, y = canvas.CentreY();
    draw.List().FillTriangle(x + side * size, y, base, y - size, base, y + size, color);
}

} // namespace

void DrawHeadingTape(ScreenDrawer& draw, const Rect& canvas, const ScreenReadouts& readouts) {
    const MechState& mech = *readouts.Mech;
    const auto [x, y, w, h] = canvas;
    const float cx = canvas.CentreX(), top = y + 0.15f * h, perDegree = w / kSpan, tick = 0.22f * h;
    const Color major = draw.Named("good", 0.85f), minor = draw.Named("good", 0.5f);
    draw.List().FillRect(canvas, {0, 0, 0, 0.3f});
    draw.List().FillRect({x, y + h - 1, w, 1}, minor);

    // The remainder keeps its sign, so -30 needs the full turn added to become 330.
    float heading = std::fmod(mech.TorsoHeading, 360.0f);
    if (heading < 0) heading += 360;
    for (int k = -45; k <= 45; k += 5) {
        // Rounds down to a multiple of 5 and places the mark by its distance from the true
        // heading. At 93 the first mark is 45, which is 48 degrees to the left and falls off the
        // tape.
        const float mark = std::floor((heading + static_cast<float>(k)) / 5) * 5,
                    at = (mark - heading) * perDegree + cx;
        if (at < x || at > canvas.Right()) continue;
        // Marks can be negative near north, and adding two turns keeps the remainder positive: -35
        // becomes 325.
        const int label = (static_cast<int>(mark) + 720) % 360;
        if (label % 15 != 0) {
            draw.List().FillRect({at - 0.5f, top, 1, tick}, minor);
            continue;
        }
        draw.List().FillRect({at - 0.5f, top, 1, 1.6f * tick}, major);
        draw.TextOverView(HeadingLabel(label), at, top + 1.6f * tick + 1, std::clamp(0.42f * h, 11.0f, 18.0f), major,
                          ScreenDrawer::Centre);
    }
    draw.List().FillRect({cx - 1, y, 2, h}, draw.Named("accent"));

    // Where the legs point.
    const float legs = Wrap180(mech.LegHeading - heading);
    if (std::abs(legs) <= kSpan / 2) {
        const float at = cx + legs * perDegree, size = 0.18f * h;
        draw.List().FillTriangle(at, y + h - 1.2f * size, at - size, y + h, at + size, y + h, draw.Named("friendly"));
    }
    if (readouts.Target && !readouts.Target->Boxes.empty()) DrawTarget(draw, canvas, mech, *readouts.Target);
}
