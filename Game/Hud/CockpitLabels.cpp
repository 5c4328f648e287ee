/*
 * Writes the legends of the cockpit's controls over the picture, and a two-line notice about the
 * camera in use. Legends arrive with a place and size in pixels and pass through one lambda, which
 * drops those that would be cut off or covered. The grips' legends go first, while the list of
 * limbs is still empty; the consoles' follow once it is filled. The notice takes a top edge and
 * returns the next free one, so a caller can stack things below it.
 */
#include "Hud/CockpitLabels.h"

#include "Cockpit/ControlShapes.h"
#include "Cockpit/GripShapes.h"
#include "Cockpit/PlayerCockpit.h"
#include "Cockpit/PlayerView.h"
#include "Mech/CockpitDef.h"
#include "UI/TextCache.h"

#include <algorithm>
#include <cmath>

using namespace DirectX;

void DrawCockpitLabels(const PlayerCockpit& cockpit, const PlayerView& view, std::span<const Engine::UI::Rect> taken,
                       Engine::UI::PaintContext& context, Engine::UI::TextCache& texts) {
    const ChaseCamera& chase = view.Chase;
    if (!chase.IsInCabin()) return;
    // The height is held to at least 1, so an empty view doesn't divide by zero.
    const XMFLOAT4X4 viewProjection =
        view.Camera.ViewProjection(context.ViewWidth / std::max(1.0f, context.ViewHeight));
    const XMMATRIX cabin = XMLoadFloat4x4(&chase.Cabin), projection = XMLoadFloat4x4(&viewProjection);
    std::vector<ScreenOccluder> limbs;
    // The places are in pixels, the fonts in layout units.
    const auto write = [&](float x, float y, float size, const std::string& text, const Engine::Color& color,
                           float depth = 0) {
        // Rounded in pixels before the change to layout units: 15.6 at a Scale of 1.5 asks for 16
        // / 1.5, about 10.67.
        const Engine::UI::TextLayout& line = texts.Get(context, text, "hudSmall", std::round(size) / context.Scale);
        const Engine::UI::Rect place{x, y, line.Width, line.Height};
        // A limb hides a text only if it is nearer than the text's depth and covers its place.
        // Texts aren't tested against each other, since what is written doesn't join the taken
        // places.
        const bool hidden =
            // Half a word at the picture's edge helps nobody.
            place.X < 0 || place.Y < 0 || place.Right() > context.ViewWidth || place.Bottom() > context.ViewHeight ||
            std::ranges::any_of(taken, [&](const Engine::UI::Rect& other) { return AreOverlapping(place, other); }) ||
            std::ranges::any_of(limbs,
                                [&](const ScreenOccluder& limb) { return limb.Depth < depth && limb.Covers(place); });
        if (!hidden) context.Draw.AddText(line, x, y, color);
    };
    for (const GripLegendLabel& label :
         GripLegendLabels(chase.Cockpit, cockpit.Controls, cabin, projection, chase.Position, context.ViewWidth,
                          context.ViewHeight, cockpit.LiveActions()))
        write(label.X, label.Y, label.Size, label.Legend, {label.Color.x, label.Color.y, label.Color.z, label.Color.w});
    if (chase.Cockpit != CockpitKind::Monitor) return;
    // The grips are in the pilot's hands, but the consoles lie under his arms.
    limbs = cockpit.OutlinePilot(chase, viewProjection, context.ViewWidth, context.ViewHeight);
    // The lambda holds limbs by reference, so from here on it tests against the outline just
    // assigned. These legends pass their own depth for that.
    for (const ControlLabel& label :
         ControlLegends(cabin, projection, chase.Position, context.ViewWidth, context.ViewHeight))
        write(label.X, label.Y, label.Size, label.Text, {1, 0.75f, 0.4f, 1}, label.Depth);
}

float DrawAimingCameraNotice(const PlayerView& view, float top, Engine::UI::PaintContext& context,
                             Engine::UI::TextCache& texts) {
    if (!view.InCockpit()) return top;
    const std::string label = FormatCameraLabel(view.Chase, CockpitFor(view.Unit).Cameras);
    if (label.empty()) return top;
    // In layout units, 3.5% of the view's height but at least 22: at Scale 1, a height of 1080
    // gives 37.8 and one of 600 gives 22.
    const float size = std::max(22.0f, 0.035f * context.ViewHeight / context.Scale);
    const Engine::UI::TextLayout name = texts.Get(context, label, "hud", size);
    const Engine::UI::TextLayout& line =
        texts.Get(context, "NOT THE AIMING CAMERA - LOCK-ON HOLDS ON MAIN", "hud", 0.55f * size);
    const float width = std::max(name.Width, line.Width), height = name.Height + line.Height + 22;
    context.Draw.FillRect({(context.ViewWidth - width) / 2 - 14, top - 8, width + 28, height}, {0, 0, 0, 150 / 255.0f},
                          4);
    context.Draw.AddText(name, (context.ViewWidth - name.Width) / 2, top, {1, 200 / 255.0f, 60 / 255.0f, 1});
    context.Draw.AddText(line, (context.ViewWidth - line.Width) / 2, top + name.Height + 4,
                         {1, 120 / 255.0f, 80 / 255.0f, 1});
    // The plate began 8 pixels above top, so this lies 8 pixels below its lower edge.
    return top + height;
}
