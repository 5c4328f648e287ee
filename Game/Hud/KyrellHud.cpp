/*
 * Draws what lies over the picture under the Kyrell controls: the wheel of orders, the shade of
 * the thermal sight and the contacts' marks, and then hands over to the panel of texts.
 * DrawKyrellHud fixes the order and decides which pieces appear. The pieces draw straight into
 * ImGui's foreground and background lists, so they need a running ImGui frame but no window of
 * their own. Rectangles already taken are passed along, so that marks and names keep off the
 * panels and off each other.
 */
#include "Hud/KyrellHud.h"

#include "AI/WingmanOrders.h"
#include "Cockpit/ScreenPlane.h"
#include "Controls/KyrellControlModel.h"
#include "Hud/ContactMarks.h"
#include "Hud/HudLayout.h"
#include "Hud/NotePanel.h"
#include "UI/PaintContext.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <numbers>

using Engine::UI::Rect;

namespace {

constexpr float kRadialSize = 0.16f; ///< Its radius, of the picture's smaller side.

}

Rect DrawKyrellHud(const KyrellHudInputs& inputs) {
    const ScreenReadouts& readouts = inputs.Readouts;
    // The wheel comes before the check for a mech, so it shows even without one.
    if (inputs.Orders) DrawOrderRadial(*inputs.Orders, inputs.Context);
    if (!readouts.Mech || !readouts.Kyrell) return {};
    const bool senses = readouts.Sensors && readouts.SensorTuning;
    if (senses) DrawThermalShade(*readouts.Sensors, *readouts.SensorTuning);
    // Only after the shade, which has to stay when the rest is suppressed.
    if (inputs.Suppressed) return {};
    if (senses && readouts.ShowsSight()) {
        const std::vector<Rect> marks = DrawContactMarkers(readouts, inputs.Context);
        // Appended to what the caller has already gathered; emptying the list is the caller's
        // task.
        if (inputs.Marks) inputs.Marks->insert(inputs.Marks->end(), marks.begin(), marks.end());
    }
    // On this page the texts go but the contacts' marks stay.
    constexpr int kHidden = 2;
    return readouts.Kyrell->HudPage() == kHidden ? Rect{} : DrawKyrellPanel(inputs);
}

// ---- Orders --------------------------------------------------------------------------------------------------------

Rect OrderRadialPlace(const Engine::UI::PaintContext& context) {
    // Radius, gap and label must match DrawOrderRadial. The height adds 1.1 letter heights because
    // the top label is pushed out by 0.6 of its height and reaches half its height further.
    const float radius = kRadialSize * std::min(context.ViewWidth, context.ViewHeight);
    const NoteLetters letters(context);
    const float width = radius + 14 * letters.Scale + letters.Measure("Fire at will / hold fire").x;
    const float height = radius + 14 * letters.Scale + 1.1f * letters.Height;
    return {context.ViewWidth / 2 - width, context.ViewHeight / 2 - height, 2 * width, 2 * height};
}

void DrawOrderRadial(const SquadOrderRadial& radial, const Engine::UI::PaintContext& context) {
    if (!radial.Open) return;
    const NoteLetters letters(context);
    // The index is the slice's number, clockwise from the top: 0 is up, 2 right, 4 down, 6 left.
    // The order must stay that of the radial's slices.
    constexpr const char* kLabels[] = {"Attack my target",         "Scatter",    "Halt",
                                       "Fire at will / hold fire", "Retreat",    "Move to the mark",
                                       ">ATTACK / >AVOID",         "Rally on me"};
    constexpr float kSlice = std::numbers::pi_v<float> / 4;
    constexpr ImU32 kRing = IM_COL32(200, 210, 220, 200);
    ImDrawList& list = *ImGui::GetForegroundDrawList();
    const ImVec2 size = ImGui::GetIO().DisplaySize, centre{size.x / 2, size.y / 2};
    const float radius = kRadialSize * std::min(size.x, size.y), inner = 0.28f * radius;
    // Angle 0 is up, growing clockwise.
    const auto at = [&](float angle, float distance) {
        // Screen y grows downwards, hence the minus: angle 0 gives a point above the centre, a
        // quarter turn one to its right.
        return ImVec2{centre.x + std::sin(angle) * distance, centre.y - std::cos(angle) * distance};
    };

    list.AddCircleFilled(centre, radius, IM_COL32(0, 0, 0, 110), 63);
    list.AddCircle(centre, radius - 0.5f, kRing, 63, 2);
    list.AddCircleFilled(centre, inner, IM_COL32(0, 0, 0, 160), 32);
    const bool picked = radial.Slice != SquadOrderRadial::kNoSlice;
    if (picked) {
        // The chosen slice is a fan from the centre over 13 points on the rim, from half a slice
        // before its middle to half a slice after, in steps of 3.75 degrees.
        const float middle = static_cast<float>(radial.Slice) * kSlice;
        list.PathLineTo(centre);
        for (int i = 0; i <= 12; ++i)
            list.PathLineTo(at(middle + (static_cast<float>(i) / 12 - 0.5f) * kSlice, radius));
        list.PathFillConvex(IM_COL32(110, 200, 255, 120));
    }
    for (int i = 0; i < 8; ++i) {
        // The dividing lines stand half a slice before the middle, so slice 0 reaches from -22.5
        // to 22.5 degrees with its label at the centre.
        const float angle = static_cast<float>(i) * kSlice, edge = angle - kSlice / 2;
        list.AddLine(at(edge, inner), at(edge, radius), IM_COL32(200, 210, 220, 90));
        const ImVec2 text = letters.Measure(kLabels[i]), place = at(angle, radius + 14 * letters.Scale);
        // Pushes a label outwards by its own size, so long words beside the wheel don't reach back
        // into it; straight above and below they stay centred.
        const float x = place.x + std::sin(angle) * text.x / 2, y = place.y - std::cos(angle) * 0.6f * text.y;
        letters.Add(list, {x - text.x / 2, y - text.y / 2},
                    radial.Slice == i ? IM_COL32_WHITE : IM_COL32(210, 215, 225, 220), kLabels[i]);
    }

    const char* hint = picked                        ? "release to order"
                       : radial.HeldSeconds <= 0.25f ? "tap: last order again"
                                                     : "pick with the stick / d-pad / mouse";
    letters.Add(list, {centre.x - letters.Measure(hint).x / 2, centre.y + radius + 36 * letters.Scale}, kRing, hint);
    if (radial.DirectionX != 0 || radial.DirectionY != 0)
        list.AddLine(centre,
                     {centre.x + radial.DirectionX * 0.9f * radius, centre.y - radial.DirectionY * 0.9f * radius},
                     IM_COL32(255, 255, 255, 220), 2);
}

// ---- Sensors -------------------------------------------------------------------------------------------------------

void DrawThermalShade(const SensorState& sensors, const KyrellSensorTuning& tuning) {
    // Written as a negation so that a tuning value that is not a number draws nothing either.
    if (sensors.Mode != SensorMode::Thermal || !(tuning.ThermalDim > 0)) return;
    // 0.5 gives an alpha of 127. The cap at 1 keeps larger values from spilling out of the
    // colour's alpha byte.
    const auto dark = static_cast<int>(std::min(tuning.ThermalDim, 1.0f) * 255);
    ImGui::GetBackgroundDrawList()->AddRectFilled({0, 0}, ImGui::GetIO().DisplaySize, IM_COL32(0, 0, 0, dark));
}

namespace {

// The first test that holds wins: an unidentified contact stays grey whatever its side or
// alertness, so the colour gives nothing away.
ImU32 ColorOfContact(const LockContact& contact) {
    if (contact.Unidentified) return IM_COL32(200, 200, 200, 220);
    if (contact.ShownFriendly) return IM_COL32(240, 180, 60, 230);
    if (contact.Provoked) return IM_COL32(255, 60, 40, 240);
    return contact.Alert == AlertLevel::Engaged   ? IM_COL32(255, 90, 74, 255)
           : contact.Alert == AlertLevel::Alerted ? IM_COL32(255, 200, 70, 255)
                                                  : IM_COL32(79, 195, 247, 255);
}

} // namespace

// Works in two passes: first the marks of all contacts claim their places, then the names take
// what is left. In one pass a name could cover the mark of a contact later in the list.
std::vector<Rect> DrawContactMarkers(const ScreenReadouts& readouts, const Engine::UI::PaintContext& context) {
    ImDrawList& list = *ImGui::GetForegroundDrawList();
    const NoteLetters letters(context);
    const float half = 9 * letters.Scale;
    constexpr float kOutside = 20; ///< Pixels that a mark may lie beside the window.
    const ImVec2 size = ImGui::GetIO().DisplaySize;
    const Rect window{-kOutside, -kOutside, size.x + 2 * kOutside, size.y + 2 * kOutside};
    std::vector<std::pair<const LockContact*, DirectX::XMFLOAT2>> shown;
    std::vector<Rect> taken; ///< By marks and names.
    for (const LockContact* contact : ListMarkedContacts(readouts)) {
        const auto place = PlaceInWindow(ShownPlace(*contact, readouts), readouts.ViewProjection, size.x, size.y);
        if (!place || !window.Contains(place->x, place->y)) continue;
        const Rect mark{place->x - half, place->y - half, 2 * half, 2 * half};
        if (IsCovered(mark, readouts.Panels)) continue;
        shown.emplace_back(contact, *place);
        taken.push_back(mark);
    }
    for (const auto& [marked, place] : shown) {
        const LockContact& contact = *marked;
        const ImU32 color = ColorOfContact(contact);
        const ImVec2 low{place.x - half, place.y - half}, high{place.x + half, place.y + half};
        if (!contact.InSight) list.AddRectFilled(low, high, IM_COL32(0, 0, 0, 90));
        list.AddRect(low, high, color, 0, 0, (contact.InSight ? 1.5f : 2) * letters.Scale);
        if (contact.Unidentified)
            letters.Add(list, {place.x - letters.Measure("?").x / 2, place.y - letters.Height / 2}, color, "?");
        const std::string_view name = contact.Unidentified ? std::string_view("UNKNOWN") : contact.Label;
        // The name starts 3 pixels to the right of its own mark, whose rectangle is already among
        // those taken.
        const ImVec2 corner{place.x + half + 3, place.y - letters.Height / 2}, room = letters.Measure(name);
        // A contact out of sight has a second row for the sensor that finds it, so it needs twice
        // the height.
        const Rect text{corner.x, corner.y, room.x, (contact.InSight ? 1 : 2) * room.y};
        // Only the name is given up here; the mark is already drawn. Contacts earlier in the list
        // get their names first.
        if (IsCovered(text, readouts.Panels) || IsCovered(text, taken)) continue;
        taken.push_back(text);
        letters.Add(list, corner, color, name);
        if (!contact.InSight)
            letters.Add(list, {corner.x, corner.y + letters.Height}, IM_COL32(180, 180, 180, 200),
                        SensorModeName(contact.Sensor));
    }
    return taken;
}
