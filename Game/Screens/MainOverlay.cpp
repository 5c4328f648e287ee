/*
 * Writes the pilot's sight, target, contacts, hits, warnings and corner texts over the outside
 * view. Everything is laid out in the part of the screen that the window shows, and sizes follow
 * from its height or from the canvas pixels in a window pixel. The parts share a SightCanvas,
 * whose Written list holds the places of texts: contact names keep clear of them, and
 * DrawMainOverlay then passes them on as the drawer's Marks. So sight and target have to come
 * before the contacts, and the contacts before the Marks.
 */
#include "Screens/ScreenPanels.h"

#include "Hud/ConditionMarks.h"
#include "Hud/ContactMarks.h"
#include "Hud/FacingWords.h"
#include "Hud/HeatWarning.h"
#include "Hud/HudLayout.h"
#include "Hud/SightMarks.h"
#include "Mech/MechState.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

using DirectX::XMFLOAT2;
using DirectX::XMFLOAT3;
using Engine::Color;
using Engine::UI::Rect;

// The main screen shows the outside, so this panel fills nothing. Its marks keep their size in the window whatever the
// zoom, and its texts stay where the pilot sees them.

namespace {

// Of the seen area's height.
constexpr float kHandHeight = 0.085f; ///< As far up as the pilot's hands reach into its corners.
/// The arcs of hits lie between the picture of the rear and the news.
constexpr float kArcRadius = 0.285f, kArcDrop = 0.023f;

/// The screen without its frame, as far as the window shows it.
Rect SeenArea(const ScreenDrawer& draw, const Rect& canvas) {
    const Rect area = PictureOf(canvas);
    const std::optional<Rect> window = draw.WindowOnCanvas();
    if (!window) return area;
    const float left = std::max(area.X, window->X), top = std::max(area.Y, window->Y);
    const float right = std::min(area.Right(), window->Right()), bottom = std::min(area.Bottom(), window->Bottom());
    // When window and picture don't overlap, the whole picture serves, so that no size below comes
    // out zero or negative.
    return right > left && bottom > top ? Rect{left, top, right - left, bottom - top} : area;
}

/// The texts in the corners, from the bottom up, on a dark ground: they stand over sand and snow.
struct CornerTexts {
    ScreenDrawer& Draw;
    float X, Y, Size;
    ScreenDrawer::Anchor Anchor;

    void Add(std::string_view text, const Color& color) {
        if (text.empty()) return;
        // Moves up before it draws, so the first text added stands lowest. At a size of 12 a line
        // takes 17, and an empty text takes none.
        Y -= 1.25f * Size + 2;
        // Half the anchor's number is the share of the text's width that goes to the left of X: 0
        // starts the text there, 2 ends it there.
        Draw.DrawTag(text, X - static_cast<float>(Anchor) / 2 * Draw.Text(text, Size, true).Width, Y, Size, color);
    }
};

void DrawContacts(SightCanvas& sight, ScreenDrawer& draw, const ScreenReadouts& readouts, float textSize) {
    const float half = 9 * sight.Scale, size = 0.85f * textSize;
    for (const LockContact* marked : ListMarkedContacts(readouts)) {
        const LockContact& contact = *marked;
        const std::optional<XMFLOAT2> place = sight.Place(ShownPlace(contact, readouts));
        if (!place || !sight.Area.Contains(place->x, place->y)) continue;
        const Color color =
            contact.Unidentified ? Color{0.8f, 0.8f, 0.8f, 0.9f} : draw.Named(ContactColorName(contact), 0.9f);
        const Rect box{place->x - half, place->y - half, 2 * half, 2 * half};
        // Contacts out of sight get a dark ground and a thicker frame, and below their name the
        // sensor that finds them.
        if (!contact.InSight) draw.List().FillRect(box, {0, 0, 0, 0.35f});
        draw.List().StrokeRect(box, color, (contact.InSight ? 1.5f : 2) * sight.Scale);

        const std::string_view name =
            contact.Unidentified ? std::string_view("UNKNOWN") : std::string_view(contact.Label);
        const std::string_view sensor = contact.InSight ? std::string_view() : SensorModeName(contact.Sensor);
        const float width = std::max(draw.Text(name, size).Width, draw.Text(sensor, size).Width);
        const float top = place->y + 1.3f * half, line = 1.2f * size;
        // Pushes the text back inside the seen area: with the right edge at 800, a text 100 wide
        // for a contact at 790 is centred on 750. The left edge is applied last, so it wins when
        // the text is wider than the area.
        const float x = std::max(sight.Area.X + width / 2, std::min(place->x, sight.Area.Right() - width / 2));
        const Rect text{x - width / 2, top, width, sensor.empty() ? line : 2 * line};
        // A contact whose text would cover an earlier one keeps its box and loses only the words.
        // The order of the list thus decides who is named.
        if (IsCovered(text, sight.Written)) continue;
        sight.Written.push_back(text);
        draw.TextOverView(name, x, top, size, color, ScreenDrawer::Centre);
        draw.TextOverView(sensor, x, top + line, size, {0.7f, 0.7f, 0.7f, 0.8f}, ScreenDrawer::Centre);
    }
}

// Takes the texts by value, so moving up line by line doesn't touch the caller's. They are added
// from the bottom up: distance, name, then the lock's lines above.
void DrawTargetTexts(CornerTexts texts, const ScreenReadouts& readouts) {
    ScreenDrawer& draw = texts.Draw;
    if (readouts.Target) {
        const TargetReadout& target = *readouts.Target;
        texts.Add(target.Destroyed ? "DESTROYED"
                                   : fmt::format("{:.0f} m  {}", target.Distance, FacingWord(target.Facing)),
                  draw.Named("text"));
        texts.Add(target.Label, draw.Named(target.Alert ? target.Alert : "enemy"));
    } else {
        texts.Add("NO TARGET", draw.Named("text", 0.8f));
    }
    if (!readouts.Lock) return;
    const KyrellLockState& lock = *readouts.Lock;
    // The text may be null or empty, and both mean that there is nothing to tell.
    if (lock.HoldText && *lock.HoldText) texts.Add(fmt::format("GUNS HOLD: {}", lock.HoldText), draw.Named("warn"));
    // A candidate under the sight is named only while nothing is locked.
    if (lock.HasTarget())
        texts.Add(lock.InSight ? fmt::format("LOCK  {:.0f} m", lock.Distance) : "LOCK  LOST",
                  draw.Named(lock.InSight ? "accent" : "warn"));
    else if (lock.Candidate)
        texts.Add(fmt::format("SIGHT  {}  {:.0f} m", lock.Candidate->Label, lock.CandidateDistance),
                  draw.Named("textDim"));
    if (readouts.Sensors && readouts.SensorTuning)
        texts.Add(fmt::format("{}  {:.0f} m", SensorModeName(readouts.Sensors->Mode),
                              SensorRange(readouts.Sensors->Mode, *readouts.Sensors, *readouts.SensorTuning)),
                  draw.Named("friendly"));
}

void DrawDriveTexts(CornerTexts texts, const ScreenReadouts& readouts) {
    ScreenDrawer& draw = texts.Draw;
    texts.Add(fmt::format("{:.0f} km/h", std::abs(readouts.Mech->Speed) * 3.6f), draw.Named("text"));
    if (const MechHeat* heat = readouts.Heat)
        texts.Add(fmt::format("HEAT {:.0f}", heat->Heat), draw.Named(ColorOfHeat(heat->Heat)));
    if (readouts.Zoom > 1) texts.Add(fmt::format("ZOOM x{:.0f}", readouts.Zoom), draw.Named("accent"));
    if (readouts.Wiping) texts.Add("CLEANING", draw.Named("textDim"));
}

} // namespace

void DrawMainOverlay(ScreenDrawer& draw, const Rect& canvas, const ScreenReadouts& readouts) {
    const Rect area = SeenArea(draw, canvas);
    // A seen area 500 high gives a text size of 12; below 375 and above about 667 the limits hold.
    const float perPixel = draw.CanvasPixels(), size = std::clamp(0.024f * area.Height, 9.0f, 16.0f);
    // The focal length is half the window's height over the tangent of half the field of view,
    // turned into canvas pixels: 1080 high at 60 degrees is about 935 before the turning. Place
    // holds references to the drawer and the readouts, so the canvas must not outlive this call.
    SightCanvas sight{
        .Paint = draw.Context(),
        .Texts = draw.Texts(),
        .Place = [&](const XMFLOAT3& point) { return draw.PlaceOnCanvas(point, readouts.ViewProjection); },
        .Area = area,
        .Scale = perPixel * draw.Context().Scale,
        .FocalLength = perPixel * draw.List().GetHeight() / 2 / std::tan(readouts.FovDegrees * kRadiansPerDegree / 2)};
    DrawSight(sight, readouts);
    DrawTargetMarker(sight, readouts);
    DrawContacts(sight, draw, readouts, size);
    // Marks are wanted in window pixels. Texts without a place in the view are left out.
    for (const Rect& text : sight.Written)
        if (const std::optional<Rect> place = draw.PlaceInView(text)) draw.Marks.push_back(*place);
    // Moves only the sight's own copy of the area, and only now, so that the marks above and the
    // texts below keep to the real one. With a height of 600 the arcs lie 13.8 lower, with a
    // radius of 171 at most.
    sight.Area.Y += kArcDrop * area.Height;
    DrawIncomingHits(sight, readouts, std::min(200 * sight.Scale, kArcRadius * area.Height));
    if (readouts.Heat)
        if (const auto warning = ReadHeatWarning(*readouts.Heat, readouts.Clock, draw.Context()))
            draw.TextOverView(warning->Text, area.CentreX(), area.Y + 0.33f * area.Height, 1.6f * size, warning->Color,
                              ScreenDrawer::Centre, true);
    // At a height of 600 the lowest line ends 51 above the edge, clear of the hands.
    const float bottom = area.Bottom() - kHandHeight * area.Height;
    DrawTargetTexts({draw, area.X + size, bottom, size, ScreenDrawer::Left}, readouts);
    DrawDriveTexts({draw, area.Right() - size, bottom, size, ScreenDrawer::Right}, readouts);
}
