/*
 * Draws the sensor display: a title, a round scope with the contacts turned to the torso's
 * heading, and a foot with air and support item. DrawSensorScreen first settles title, range and
 * foot, since the scope's size and scale depend on them. It then puts the results into one Scope,
 * which the grid and the contacts share, so both use the same centre, radius and range. Without
 * sensor state or tuning it still plots contacts, on a fixed range.
 */
#include "Screens/ScreenPanels.h"

#include "Hud/ContactMarks.h"
#include "Hud/HudStyle.h"
#include "Mech/MechState.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

using Engine::Color;
using Engine::UI::Rect;

namespace {

constexpr Color kRings{0.25f, 0.55f, 0.5f, 0.35f};

// The defaults are shown when there is no sensor state or no tuning. Color is a palette name,
// looked up when the title is drawn.
struct ScopeTitle {
    std::string Text = "SENSORS  VISUAL";
    const char* Color = "friendly";
};

ScopeTitle MakeTitle(const SensorState& sensors, const KyrellSensorTuning& tuning, float range) {
    // The order decides what is shown: off comes before jamming, and jamming hides sensitivity,
    // range and booster.
    if (sensors.Mode == SensorMode::Off) return {"SENSOR OFF", "textDim"};
    const std::string_view mode = SensorModeName(sensors.Mode);
    const float jam = sensors.JamSeconds[static_cast<std::size_t>(sensors.Mode)];
    if (jam > 0) return {fmt::format("{}  JAMMED {:.0f} s", mode, jam), "warn"};
    std::string text =
        fmt::format("{}  x{:.1f}  {:.0f} m", mode, SensitivityFactor(sensors.Sensitivity, tuning), range);
    if (sensors.BoosterSeconds > 0) text += fmt::format("  BOOST {:.0f}", sensors.BoosterSeconds);
    return {std::move(text), "friendly"};
}

/// The scope seen from above, the torso pointing up.
struct Scope {
    // References only, so a Scope must not outlive the call that builds it.
    ScreenDrawer& Draw;
    const ScreenReadouts& Readouts;
    float X, Y, Radius;
    float Range; ///< Metres at the rim.
    // Blip is half the side of a contact's square; marks on the rim and the lock's ring are sized
    // from it too.
    float Blip, TextSize;

    void DrawGrid() const;
    void DrawContact(const LockContact& contact) const;
};

void Scope::DrawGrid() const {
    Engine::UI::DrawList& list = Draw.List();
    for (int i = 1; i <= 3; ++i)
        list.StrokeCircle(X, Y, static_cast<float>(i) * Radius / 3, 1, i < 3 ? kRings : kScaleColor);
    list.FillRect({X - Radius, Y - 0.5f, 2 * Radius, 1}, kRings);
    list.FillRect({X - 0.5f, Y - Radius, 1, 2 * Radius}, kRings);
    // Two lines at 40 degrees to either side of straight ahead, ending on the rim: with a radius
    // of 100 they end 64 across and 77 ahead.
    const float across = std::sin(40 * kRadiansPerDegree) * Radius, ahead = std::cos(40 * kRadiansPerDegree) * Radius;
    for (const float side : {-1.0f, 1.0f}) list.AddLine(X, Y, X + side * across, Y - ahead, 1, kScaleColor);
}

void Scope::DrawContact(const LockContact& contact) const {
    if (contact.Destroyed || !(contact.InSight || contact.Detected)) return;
    // Read without a check, so Mech has to be set whenever a contact gets this far.
    const MechState& mech = *Readouts.Mech;
    const DirectX::XMFLOAT3 place = ShownPlace(contact, Readouts);
    const GroundVector way{place.x - mech.Position.x, place.z - mech.Position.z};
    // Height is left out: the way on the ground is split into parts along and across the torso's
    // heading, so the plot turns with the torso and not with the legs.
    const float ahead = way.Dot(ForwardOf(mech.TorsoHeading)), right = way.Dot(RightOf(mech.TorsoHeading));
    const float distance = std::hypot(ahead, right);

    const bool identified = !contact.Unidentified;
    // Identification is tested first, so an unidentified contact stays grey whatever its other
    // fields say.
    const Color color = !identified             ? Color{0.8f, 0.8f, 0.8f, 0.9f}
                        : contact.ShownFriendly ? Color{0.94f, 0.7f, 0.24f, 0.95f}
                                                : Draw.Named(AlertColorName(contact.Alert));
    Engine::UI::DrawList& list = Draw.List();
    // Beyond the range only the direction is shown: a triangle with its tip on the rim, pointing
    // outwards. The return also leaves out the lock's ring and the question mark. Range is at
    // least 100, so the division by distance can't meet zero.
    if (distance > Range) {
        const float nx = right / distance, ny = -ahead / distance, px = X + (Radius - Blip) * nx,
                    py = Y + (Radius - Blip) * ny;
        return list.FillTriangle(px + Blip * nx, py + Blip * ny, px - Blip * ny, py + Blip * nx, px + Blip * ny,
                                 py - Blip * nx, color);
    }
    // Ahead is subtracted because y grows downwards. With a range of 1500 and a radius of 90, a
    // contact 500 to the right and 1000 ahead lands 30 right of the centre and 60 above it.
    const float x = X + right / Range * Radius, y = Y - ahead / Range * Radius;
    const Rect blip{x - Blip, y - Blip, 2 * Blip, 2 * Blip};
    // An outline means in sight, a filled square means detected only.
    if (contact.InSight)
        list.StrokeRect(blip, color, 1.5f);
    else
        list.FillRect(blip, color);
    if (Readouts.Lock && Readouts.Lock->TargetId == contact.Id)
        list.StrokeCircle(x, y, 2.2f * Blip, 1.5f, Draw.Named("accent"));
    if (!identified) Draw.DrawText("?", x, y - 2.6f * Blip, std::max(9.0f, TextSize - 2), color, ScreenDrawer::Centre);
}

} // namespace

void DrawSensorScreen(ScreenDrawer& draw, const Rect& canvas, const ScreenReadouts& readouts) {
    const auto [x, y, w, h] = canvas;
    // The unit is 1 on a canvas of 260 x 190. Letters stop growing at 18 pixels while margins go
    // on: 520 x 380 gives u = 2, f = 18 and m = 12.
    const float u = std::min(h / 190, w / 260), f = std::clamp(13 * u, 11.0f, 18.0f), m = 6 * u;
    draw.List().FillRect(canvas, kPanelBackground);

    ScopeTitle title;
    float range = 0, foot = f; // the height of the lines below the scope
    // State without tuning counts as none here, because range, title and noise all need the
    // tuning.
    const SensorState* sensors = readouts.SensorTuning ? readouts.Sensors : nullptr;
    if (sensors) {
        const KyrellSensorTuning& tuning = *readouts.SensorTuning;
        range = SensorRange(sensors->Mode, *sensors, tuning);
        title = MakeTitle(*sensors, tuning, range);
        const float noise = HalvorneNoise(sensors->HalvorneDensity, tuning);
        // The clamp keeps the index inside ItemsLeft.
        const std::size_t item = static_cast<std::size_t>(std::clamp(sensors->SelectedItem, 0, SupportItem::Count - 1));
        const std::string air = fmt::format("HALVORNE {:.0f}%  NOISE {:.0f} m", sensors->HalvorneDensity * 100, noise),
                          support =
                              fmt::format("{} x{}", SupportItemName(sensors->SelectedItem), sensors->ItemsLeft[item]),
                          line = fmt::format("{}   {}", air, support);
        const float bottom = y + h - f - m / 2, size = std::max(10.0f, f - 2);
        const Color color = draw.Named("textDim");
        // When one line is too wide, the text is split and the foot doubled. This has to happen
        // before the scope is built, which takes its room from foot.
        if (draw.Text(line, size).Width <= w - 2 * m) {
            draw.DrawText(line, x + m, bottom, size, color);
        } else {
            foot = 2 * f;
            draw.DrawText(air, x + m, bottom - f, size, color);
            draw.DrawText(support, x + m, bottom, size, color);
        }
    }
    draw.DrawText(title.Text, x + m, y + m / 2, f, draw.Named(title.Color));

    // Blind means radar whose range has gone to nothing while there is halvorne in the air; a
    // radar without range for another reason gets no warning.
    const bool blind = sensors && sensors->Mode == SensorMode::Radar && range <= 0 && sensors->HalvorneDensity > 0;
    const bool senses = sensors && sensors->Mode != SensorMode::Off && range > 0;
    // Centres the scope between title and foot. At 260 x 190 with one foot line, Y is 95 and the
    // radius 73; with two lines they are 88.5 and 66.5. The range falls back to 1500 when nothing
    // senses, so contacts in sight keep a scale and DrawContact doesn't divide by zero.
    const Scope scope{.Draw = draw,
                      .Readouts = readouts,
                      .X = canvas.CentreX(),
                      .Y = y + f + m + (h - f - foot - 2 * m) / 2,
                      .Radius = std::min((h - f - foot - 3 * m) / 2, 0.4f * w),
                      .Range = senses ? std::max(100.0f, range) : 1500,
                      .Blip = std::max(3.0f, 4 * u),
                      .TextSize = f};
    scope.DrawGrid();
    draw.List().FillCircle(scope.X, scope.Y, std::max(2.0f, 3 * u), draw.Named("friendly"));
    if (blind && BlinksOn(readouts.Clock, 1, 0.6f))
        draw.DrawText("RADAR BLIND", scope.X, scope.Y - 0.6f * f, f, draw.Named("danger"), ScreenDrawer::Centre, true);
    for (const LockContact& contact : readouts.Contacts) scope.DrawContact(contact);
    // Asks the readouts and not the local pointer, so missing tuning alone doesn't bring up this
    // text.
    if (readouts.Contacts.empty() && !readouts.Sensors)
        draw.DrawText("NO SENSOR SUITE", scope.X, scope.Y + 0.45f * scope.Radius, f, draw.Named("textDim"),
                      ScreenDrawer::Centre);
}
