/*
 * Turns one frame's ScreenReadouts into marks on a SightCanvas: the sight, the target's brackets
 * or arrow, and the arcs of incoming hits. World points reach the canvas through its Place
 * function, which gives nothing for a point behind the camera, and a small painter then draws
 * strokes, rings and texts. The canvas carries state between calls: texts add themselves to
 * Written, and DrawSight sets Ring, which later texts avoid. So the order of drawing decides which
 * text keeps its place, and DrawSight has to come before DrawTargetMarker on the same canvas if
 * the target's texts are to leave the ring free.
 */
#include "Hud/SightMarks.h"

#include "Combat/HitMarkers.h"
#include "Hud/FacingWords.h"
#include "Hud/HudLayout.h"
#include "Hud/HudStyle.h"
#include "Hud/PaletteColour.h"
#include "Hud/WeaponReadout.h"
#include "Mech/Hit.h"
#include "Mech/MechState.h"
#include "Physics/VectorMath.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

using DirectX::XMFLOAT2;
using DirectX::XMFLOAT3;
using Engine::Color;
using Engine::UI::Rect;

namespace {

/// The canvas with shorthands.
struct MarkPainter {
    SightCanvas& Canvas;
    // Initialised from Canvas, as Line is, so Canvas must stay declared before both.
    Engine::UI::DrawList& List = Canvas.Paint.Draw;
    float Line = std::max(2 * Canvas.Scale, 1.5f);
    std::span<const Rect> Panels; ///< No text is written under them.

    Color Named(const char* name, float alpha = 1) const { return PaletteColour(Canvas.Paint, name, alpha); }
    /// `size` is in units of the HUD. Where another text stands already, this one moves on: up or down, as `way` says.
    void Text(std::string_view text, float x, float y, const Color& color, float size = 14, float way = 1) const {
        // The size is rounded in pixels of the canvas, then divided by the scale of the paint
        // context. At a canvas scale of 1.5, size 14 becomes 21 pixels, unless kSmallestLetter is
        // larger.
        const Engine::UI::TextLayout& layout =
            Canvas.Texts.Get(Canvas.Paint, text, "hudSmall",
                             std::max(kSmallestLetter, std::round(size * Canvas.Scale)) / Canvas.Paint.Scale);
        const Rect& area = Canvas.Area;
        // std::clamp needs a lower bound no greater than the upper one. The inner max ensures
        // that, and a text wider than the area starts at its left edge.
        const float left = std::clamp(x - layout.Width / 2, area.X, std::max(area.X, area.Right() - layout.Width));
        const float top = std::clamp(y - layout.Height / 2, area.Y, std::max(area.Y, area.Bottom() - layout.Height));
        Rect box{left, top, layout.Width, layout.Height};
        // Moves by whole lines, at most four times. After that the text stays where it has come
        // to, even if something else stands there.
        for (int line = 0; line < 4 && (IsCovered(box, Canvas.Written) || IsCovered(box, {&Canvas.Ring, 1})); ++line)
            box.Y += way * layout.Height;
        // A text that is dropped here is not entered in Written, so it takes no room from later
        // ones.
        if (IsCovered(box, Panels)) return;
        Canvas.Written.push_back(box);
        // The shadow keeps it readable over snow and sky.
        List.AddText(layout, box.X + 1, box.Y + 1, Color{0, 0, 0, 0.75f * color.A});
        List.AddText(layout, box.X, box.Y, color);
    }

    // Dark below bright, to be seen over snow and sky too.
    void Stroke(float x0, float y0, float x1, float y1, float width, const Color& color) const {
        // Two pixels wider than the bright line, so one shows on each side. Its alpha follows the
        // colour's, so both fade together.
        List.AddLine(x0, y0, x1, y1, width + 2, Color{0, 0, 0, 0.4f * color.A});
        List.AddLine(x0, y0, x1, y1, width, color);
    }
    void Ring(float x, float y, float radius, float width, const Color& color) const {
        List.StrokeCircle(x, y, radius, width + 2, Color{0, 0, 0, 0.4f * color.A});
        List.StrokeCircle(x, y, radius, width, color);
    }

    void DrawCross(float x, float y, const ScreenReadouts& readouts) const;
    void DrawGun(float x, float y, const WeaponMount& mount, WeaponState state) const;
    void DrawTwistLimit(float x, float y, const MechState& mech) const;
    void DrawHitMark(float x, float y, const HitMarkers::ReticleMark& mark) const;
    /// What the hits took off, beside the sight.
    void DrawDamage(float x, float y, const HitMarkers::ReticleMark& mark) const;
    void DrawBrackets(const Rect& box, const TargetReadout& target) const;
    void DrawArrow(const TargetReadout& target, const ScreenReadouts& readouts) const;
};

// The cross turns to the danger colour while the twist limit's timer runs or while at least one
// gun is blocked.
void MarkPainter::DrawCross(float x, float y, const ScreenReadouts& readouts) const {
    const bool blocked =
        readouts.Mech->TwistLimitTimer > 0 ||
        std::ranges::any_of(readouts.Mounts, [](const WeaponMount& m) { return m.Def.IsGun() && m.Blocked; });
    const Color color = Named(blocked ? "danger" : "good");
    // The strokes run from 5 to 14 units off the middle and leave the aim point itself open.
    const float near = 5 * Canvas.Scale, far = 14 * Canvas.Scale;
    for (const auto& [dx, dy] : {std::pair{1.0f, 0.0f}, {-1.0f, 0.0f}, {0.0f, 1.0f}, {0.0f, -1.0f}})
        Stroke(x + dx * near, y + dy * near, x + dx * far, y + dy * far, Line, color);
    // The tangent of the spread times the focal length gives pixels: 1 degree at a focal length of
    // 1000 is a radius of about 17.5. Under 4 pixels the ring would vanish in the cross.
    if (readouts.Spread > 0)
        Ring(x, y, std::max(4.0f, std::tan(readouts.Spread * kRadiansPerDegree) * Canvas.FocalLength), Line / 2,
             Named("good", 0.45f));
}

// States other than ready, firing and reloading show as danger. The stroke stands 20 units from
// the middle, outside the cross, which ends at 14: below it for the head, left for the left arm,
// right for every other slot.
void MarkPainter::DrawGun(float x, float y, const WeaponMount& mount, WeaponState state) const {
    const Color color = state == WeaponState::Ready || state == WeaponState::Firing ? Named("good")
                        : state == WeaponState::Reloading                           ? Named("good", 0.35f)
                                                                                    : Named("danger");
    const float away = 20 * Canvas.Scale, half = 7 * Canvas.Scale;
    if (mount.Slot == MechSection::Head) return Stroke(x - half, y + away, x + half, y + away, 1.5f * Line, color);
    x += mount.Slot == MechSection::LeftArm ? -away : away;
    Stroke(x, y - half, x, y + half, 1.5f * Line, color);
}

void MarkPainter::DrawTwistLimit(float x, float y, const MechState& mech) const {
    // The sign of side gives the direction and its size the scale. With the torso at 350 and the
    // legs at 10 degrees, the difference wraps to -20, so the triangles stand on the left and
    // point left.
    const float scale = Canvas.Scale, side = Wrap180(mech.TorsoHeading - mech.LegHeading) < 0 ? -scale : scale;
    for (const float away : {30.0f, 40.0f}) {
        const float base = x + side * away;
        List.FillTriangle(base, y - 4 * scale, base, y + 4 * scale, base + 8 * side, y, Named("danger"));
    }
    // Text centres on the y that it gets, so half a line is added to bring its top about 22 units
    // below the aim point.
    constexpr float kHalfLine = 9.5f;
    Text("TWIST LIMIT", x, y + (22 + kHalfLine) * scale, Named("danger"));
}

void MarkPainter::DrawHitMark(float x, float y, const HitMarkers::ReticleMark& mark) const {
    if (!mark.Active) return;
    // Full for 0.3 seconds, then gone by 0.5; at 0.4 it is half faded.
    const float fade = std::clamp(1 - (mark.Age - 0.3f) / 0.2f, 0.0f, 1.0f);
    const Color color = Named(FacingColor(mark.Kind), GetHudStyle().FlashReduction ? fade / 2 : fade);
    const float size = mark.Size != 0 ? 1.4f : 1.0f;
    // The factor 0.7071 splits a length along the diagonal into equal x and y parts. Strokes start
    // 9 units out and end at 21, or at 25.8 for the larger sizes, so the ring of 30 units below
    // encloses them.
    const float near = 9 * Canvas.Scale * 0.7071f, far = (12 * size + 9) * Canvas.Scale * 0.7071f;
    for (const auto& [dx, dy] : {std::pair{1.0f, 1.0f}, {-1.0f, 1.0f}, {1.0f, -1.0f}, {-1.0f, -1.0f}})
        Stroke(x + dx * near, y + dy * near, x + dx * far, y + dy * far, 1.2f * size * Line, color);
    if (mark.Size == 2) Ring(x, y, 30 * Canvas.Scale, Line, color);
}

void MarkPainter::DrawDamage(float x, float y, const HitMarkers::ReticleMark& mark) const {
    // Smaller damage is left out, as it could round to "-0".
    if (!mark.Active || mark.Damage < 1) return;
    Text(fmt::format("-{:.0f}", mark.Damage), x + 46 * Canvas.Scale, y - 22 * Canvas.Scale,
         Named(FacingColor(mark.Kind)), 16);
}

void MarkPainter::DrawBrackets(const Rect& box, const TargetReadout& target) const {
    const float scale = Canvas.Scale, alpha = target.Locked ? 1 : 0.7f;
    // Destroyed comes before the alert colour, so a wreck no longer looks like a threat.
    const Color color = Named(target.Destroyed ? "textMuted" : target.Alert ? target.Alert : "enemy", alpha);
    // Wide at first, they close on the target.
    const float grown = 1 + 0.6f * std::clamp(1 - target.Timer / 0.3f, 0.0f, 1.0f);
    // The smallest size keeps a distant target visible. At scale 1, a box 10 pixels wide counts as
    // 28: half of it is 14, times 1.6 when just picked, plus 6, gives 28.4, and it settles at 20
    // after 0.3 seconds.
    const float halfWidth = std::max(box.Width, 28 * scale) / 2 * grown + 6 * scale;
    const float halfHeight = std::max(box.Height, 28 * scale) / 2 * grown + 6 * scale;
    // Two arms on one side cover at most 45 percent of it, so the corners stay apart however
    // narrow the box is.
    const float arm = 0.45f * std::min(halfWidth, halfHeight), x = box.CentreX(), y = box.CentreY();
    for (const auto& [sx, sy] : {std::pair{1.0f, 1.0f}, {-1.0f, 1.0f}, {1.0f, -1.0f}, {-1.0f, -1.0f}}) {
        // The signs choose the corner, and subtracting them below turns both arms inwards.
        const float cx = x + sx * halfWidth, cy = y + sy * halfHeight;
        Stroke(cx, cy, cx - sx * arm, cy, Line, color);
        Stroke(cx, cy, cx, cy - sy * arm, Line, color);
    }

    // The label gives way upwards and the lines under the box downwards, so neither is pushed into
    // the target.
    Text(fmt::format("{}  {:.0f} m", target.Label, target.Distance), x, y - halfHeight - 12 * scale, color, 14, -1);
    float line = y + halfHeight + 12 * scale;
    if (target.Status) {
        Text(target.Status, x, line, Named("warn", alpha));
        line += 16 * scale;
    }
    if (target.Destroyed)
        Text("DESTROYED", x, line, Named("textMuted", alpha));
    else
        Text(FacingWord(target.Facing), x, line, Named(FacingColor(target.Facing), alpha));
}

void MarkPainter::DrawArrow(const TargetReadout& target, const ScreenReadouts& readouts) const {
    // Without a lock the arrow would give away where the target is.
    if (!target.Locked || target.Boxes.empty()) return;
    const XMFLOAT3 &from = readouts.Mech->Position, &to = target.Boxes.front().Centre;
    // Measured on the ground from the mech, with heading 0 along +z and growing towards +x; height
    // plays no part.
    const float bearing = std::atan2(to.x - from.x, to.z - from.z) - readouts.CameraHeading * kRadiansPerDegree;
    // Canvas y grows downwards, hence the minus: a target straight ahead is at the top, one at a
    // bearing of 90 degrees on the right.
    const float dx = std::sin(bearing), dy = -std::cos(bearing), size = 14 * Canvas.Scale;
    // On an ellipse; where the HUD's panels stand, nearer to the middle.
    float x = 0, y = 0, away = 1;
    const float room = 3 * size;
    // The first place is always tried, then each step pulls the arrow in by 4 percent until its
    // square is clear of the panels or away has come down to 0.4. On an area 1920 wide, a target
    // to the right starts 768 pixels from the middle, then 737.
    do {
        x = Canvas.Area.CentreX() + 0.4f * away * Canvas.Area.Width * dx;
        y = Canvas.Area.CentreY() + 0.36f * away * Canvas.Area.Height * dy;
        away -= 0.04f;
    } while (away > 0.4f && IsCovered({x - room, y - room, 2 * room, 2 * room}, Panels));
    const Color color = Named(target.Destroyed ? "textMuted" : target.Alert ? target.Alert : "enemy");
    // The tip lies outwards along the direction; the other two corners lie across it, half a size
    // to each side.
    List.FillTriangle(x + dx * size, y + dy * size, x - dy * size / 2, y + dx * size / 2, x + dy * size / 2,
                      y - dx * size / 2, color);
    Text(fmt::format("{:.0f} m", target.Distance), x - dx * 30 * Canvas.Scale, y - dy * 30 * Canvas.Scale, color);
}

} // namespace

// Needs readouts.Mech once the aim point has a place. The ring comes first because it also
// reserves its square, even when the weapons point behind the camera and nothing else is drawn.
void DrawSight(SightCanvas& canvas, const ScreenReadouts& readouts) {
    MarkPainter painter{canvas};
    painter.Panels = readouts.Panels;
    const float scale = canvas.Scale;
    if (const std::optional<XMFLOAT2> look = canvas.Place(readouts.FarAim)) {
        const float radius = 22 * scale;
        painter.Ring(look->x, look->y, radius, std::max(1.5f * scale, 1.0f), painter.Named("good", 0.9f));
        canvas.Ring = {look->x - radius, look->y - radius, 2 * radius, 2 * radius};
    }
    const std::optional<XMFLOAT2> aim = canvas.Place(readouts.AimPoint);
    if (!aim) return;
    const auto [x, y] = *aim;
    painter.DrawCross(x, y, readouts);
    bool inReach = false;
    for (const WeaponReadout& weapon : ReadWeapons(readouts)) {
        // Collected over all weapons, so the hint is written once however many are in reach.
        inReach |= weapon.State == WeaponState::InReach;
        if (weapon.Mount.Def.IsGun() && !weapon.IsDestroyed()) painter.DrawGun(x, y, weapon.Mount, weapon.State);
    }
    if (inReach) painter.Text("IN REACH  <key=FireGroup3>", x, y - 40 * scale, painter.Named("good"));
    if (readouts.Mech->TwistLimitTimer > 0) painter.DrawTwistLimit(x, y, *readouts.Mech);
    if (!readouts.Hits) return;
    if (GetHudStyle().HitMarkers) painter.DrawHitMark(x, y, readouts.Hits->Reticle);
    if (GetHudStyle().DamageNumbers) painter.DrawDamage(x, y, readouts.Hits->Reticle);
}

// Measures four points for each box instead of its eight corners: the middles of top and bottom,
// and two opposite corners at half height. For half extents of 1, 2, 1 these lie at (0, ±2, 0),
// (1, 0, 1) and (-1, 0, -1) from the centre.
std::optional<Rect> PlaceOfBody(std::span<const SectionBox> boxes, const PlaceOfPoint& placeOf) {
    if (boxes.empty()) return std::nullopt;
    // Start values beyond any place on a canvas, so that the first point replaces them.
    float left = 1e9f, top = 1e9f, right = -1e9f, bottom = -1e9f;
    for (const SectionBox& box : boxes)
        for (const float side : {-1.0f, 1.0f}) {
            const XMFLOAT3& half = box.HalfExtents;
            const std::optional<XMFLOAT2> corner = placeOf({box.Centre.x, box.Centre.y + side * half.y, box.Centre.z});
            const std::optional<XMFLOAT2> aside =
                placeOf({box.Centre.x + side * half.x, box.Centre.y, box.Centre.z + side * half.z});
            // One point without a place spoils the whole rectangle, so the caller gets nothing and
            // turns to the arrow.
            if (!corner || !aside) return std::nullopt;
            left = std::min({left, corner->x, aside->x});
            right = std::max({right, corner->x, aside->x});
            top = std::min({top, corner->y, aside->y});
            bottom = std::max({bottom, corner->y, aside->y});
        }
    return Rect{left, top, right - left, bottom - top};
}

void DrawTargetMarker(SightCanvas& canvas, const ScreenReadouts& readouts) {
    MarkPainter painter{canvas};
    painter.Panels = readouts.Panels;
    // The lead ring depends on the lock alone and is drawn without a target readout too.
    if (readouts.Lock && readouts.Lock->LeadValid)
        if (const std::optional<XMFLOAT2> lead = canvas.Place(readouts.Lock->LeadPoint))
            painter.Ring(lead->x, lead->y, 8 * canvas.Scale, painter.Line, painter.Named("accent", 0.9f));
    if (!readouts.Target) return;

    const TargetReadout& target = *readouts.Target;
    const std::optional<Rect> place = PlaceOfBody(target.Boxes, canvas.Place);
    // A body that has a place but lies outside the area gets the arrow, like one behind the
    // camera.
    if (place && IsCovered(*place, {&canvas.Area, 1}))
        painter.DrawBrackets(*place, target);
    else
        painter.DrawArrow(target, readouts);
}

void DrawIncomingHits(SightCanvas& canvas, const ScreenReadouts& readouts, float radius) {
    if (!readouts.Hits || !GetHudStyle().HitMarkers) return;
    const MarkPainter painter{canvas};
    const float x = canvas.Area.CentreX(), y = canvas.Area.CentreY(), scale = canvas.Scale;
    for (const HitMarkers::IncomingHit& hit : readouts.Hits->Incoming) {
        // Full for 1.2 seconds, then gone by 2; at 1.6 it is half faded.
        const float fade = std::clamp(1 - (hit.Age - 1.2f) / 0.8f, 0.0f, 1.0f);
        const Color color = painter.Named(FacingColor(hit.Kind), GetHudStyle().FlashReduction ? 0.6f * fade : fade);
        // Taking off 90 degrees turns an angle counted from the top into one that cosine and sine
        // count from the right, so 0 points up.
        const float angle = (hit.ScreenAngle(readouts.CameraHeading) - 90) * kRadiansPerDegree;
        // Spans 0.32 radians to each side, about 37 degrees in all.
        painter.List.AddArc(x, y, radius, angle - 0.32f, angle + 0.32f, 8 * scale, color);
        const float dx = std::cos(angle), dy = std::sin(angle), tip = radius + 10 * scale, half = 9 * scale;
        painter.List.FillTriangle(x + dx * tip, y + dy * tip, x + dx * radius - dy * half, y + dy * radius + dx * half,
                                  x + dx * radius + dy * half, y + dy * radius - dx * half, color);
    }
}
