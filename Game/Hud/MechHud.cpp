/*
 * Draws one frame of the pilot's overlay. The helpers in the unnamed namespace each paint one
 * piece, while Draw sets layout, scale and opacity, then paints the marks over the view, the heat
 * warning and the panels. The marks share one canvas that collects the places of their texts. The
 * warning's place is kept for the next frame, so frames depend on each other.
 */
#include "Hud/MechHud.h"

#include "Cockpit/ScreenPlane.h"
#include "Hud/FacingWords.h"
#include "Hud/HeatWarning.h"
#include "Hud/HudPanels.h"
#include "Hud/HudStyle.h"
#include "Hud/SightMarks.h"
#include "Mech/MechHeat.h"
#include "Mech/MechPower.h"
#include "Mech/MechState.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

namespace {

/// Marks over the whole view.
SightCanvas MakeCanvas(Engine::UI::PaintContext& context, Engine::UI::TextCache& texts,
                       const ScreenReadouts& readouts) {
    const float width = context.ViewWidth, height = context.ViewHeight;
    // The projection keeps a reference to the readouts, so the canvas must not outlive them. The
    // last value converts the tangent of an angle from the view's centre to pixels: a height of
    // 1080 and 60 degrees give 540 / 0.577, about 935.
    return {context,
            texts,
            [&readouts, width, height](const DirectX::XMFLOAT3& point) {
                return PlaceInWindow(point, readouts.ViewProjection, width, height);
            },
            {0, 0, width, height},
            context.Scale,
            height / 2 / std::tan(readouts.FovDegrees / 2 * kRadiansPerDegree)};
}

/// For a text. A pad has some keys only while its view button is held.
std::string NameKey(const HudPainter& painter, const std::string& action) {
    const auto& label = painter.Context().Hooks.KeyLabel;
    // The layered name is used only if the plain action's label is "-" and the layered one's
    // isn't. Without a label hook the plain name stays.
    const bool isInLayer = label && label(action) == "-" && label("Layer" + action) != "-";
    return (isInLayer ? "<key=ToggleCamera> + <key=Layer" : "<key=") + action + ">";
}

/// What the pilot reads when his cameras are gone.
void DrawLostCameras(const HudPainter& painter, bool all) {
    const float x = painter.Context().ViewWidth / 2, y = 0.42f * painter.Context().ViewHeight, scale = painter.Scale();
    if (all)
        return void(painter.Text("CAMERAS LOST", x, 40 * scale, painter.Named("danger", 0.9f), HudPainter::Centre));
    painter.Text("NO SIGNAL", x, y, painter.Named("danger"), HudPainter::Centre, "hudSmall", 44);
    painter.Text(fmt::format("Main camera lost: open the hatch ({}) or switch cameras ({})", NameKey(painter, "Hatch"),
                             NameKey(painter, "CameraNext")),
                 x, y + 60 * scale, painter.Named("textDim"), HudPainter::Centre);
}

// Needs Health, which the caller checks. Destruction outranks the last hit in both note and
// colour.
void DrawStatusPanel(const HudPainter& painter, const Rect& rect, const ScreenReadouts& readouts) {
    const std::optional<int>& facing = readouts.LastHitFacing;
    const bool destroyed = readouts.Health->IsDestroyed();
    const std::string note = destroyed ? "DESTROYED" : facing ? fmt::format("hit: {}", FacingWord(*facing)) : "";
    DrawDollPanel(painter, rect, fmt::format("YOU ({})", readouts.Mech->Class.Name), note,
                  destroyed || !facing ? "danger" : FacingColor(*facing), *readouts.Health, facing);
}

void DrawTargetPanel(const HudPainter& painter, const Rect& rect, const TargetReadout& target) {
    const std::string note =
        target.Destroyed ? "DESTROYED" : fmt::format("{:.0f} m, {} to you", target.Distance, FacingWord(target.Facing));
    DrawDollPanel(painter, rect, target.Label, note, target.Destroyed ? "textMuted" : FacingColor(target.Facing),
                  *target.Health, target.Facing);
}

void DrawThrottle(const HudPainter& painter, const Rect& rect, const MechState& mech, Engine::UI::HudGauges& gauges) {
    constexpr float kDetents[] = {-1, 0, 1 / 3.0f, 2 / 3.0f, 1};
    const float dx = 4 * painter.Scale(), dy = 8 * painter.Scale();
    painter.Panel(rect);
    // The speed loses its sign, so -10 shows as 36, while the throttle keeps its own for the
    // detent below zero.
    gauges.DrawThrottle(painter.Context(), {rect.X + dx, rect.Y + dy, rect.Width - 2 * dx, rect.Height - 2 * dy},
                        {mech.Throttle, std::abs(mech.Speed) * 3.6f, kDetents});
}

void DrawLegs(const HudPainter& painter, const Rect& rect, const MechState& mech, Engine::UI::HudGauges& gauges) {
    const float inset = 6 * painter.Scale();
    painter.List().FillCircle(rect.CentreX(), rect.CentreY(), rect.Width / 2, painter.Named("hudPanel"));
    gauges.DrawHeadingDial(painter.Context(),
                           {rect.X + inset, rect.Y + inset, rect.Width - 2 * inset, rect.Height - 2 * inset},
                           mech.TorsoHeading * kRadiansPerDegree, mech.LegHeading * kRadiansPerDegree);
    // The label sits outside the rect, one pixel above it. The smallest letter sets a floor for
    // its height: at scale 0.5, a letter of 10 gives 15 instead of 9.5.
    const float height = std::max(19 * painter.Scale(), 1.5f * SmallestLetter(painter.Scale())),
                top = rect.Y - height - 1;
    const float width = 3 * height;
    painter.Panel({rect.CentreX() - width / 2, top, width, height});
    painter.Text("LEGS", rect.CentreX(), top, painter.Named("textDim"), HudPainter::Centre);
}

} // namespace

void MechHud::Draw(Engine::UI::PaintContext& context, const ScreenReadouts& readouts, float bars) {
    // Without a mech, Layout, Marks and the warning's place stay as the last drawn frame left
    // them.
    if (!readouts.Mech) return;
    const HudStyle& style = GetHudStyle();
    const float scaleBefore = context.Scale;
    // Bars of 0.1 leave the layout 900 of 1000 pixels, but the marks still use the whole view.
    Layout = ComputeHudLayout(context.ViewWidth, context.ViewHeight * (1 - bars), style.Scale * context.Scale);
    // Must come before the canvas is made, which takes its scale from the context.
    context.Scale = Layout.Scale;
    context.Draw.PushOpacity(std::clamp(style.Opacity, 0.0f, 1.0f));
    const HudPainter painter(context, m_Texts);
    SightCanvas canvas = MakeCanvas(context, m_Texts, readouts);
    // The warning is drawn after the marks, so its place from the last frame stands in for it
    // here.
    canvas.Written.push_back(m_Warning);
    if (readouts.ViewLost) DrawLostCameras(painter, readouts.AllCamerasLost);
    if (readouts.ShowsSight()) DrawSight(canvas, readouts);
    DrawIncomingHits(canvas, readouts, 200 * Layout.Scale);
    if (readouts.ShowsSight()) DrawTargetMarker(canvas, readouts);

    // Without heat the place becomes empty, or the next frame's marks would still find a warning
    // that is gone.
    m_Warning =
        readouts.Heat ? DrawHeatWarning(*readouts.Heat, readouts.Clock, readouts.Panels, context, m_Texts) : Rect{};
    Marks = std::move(canvas.Written);
    if (readouts.Heat && !readouts.Heat->IsRunning() && !readouts.Mech->Destroyed) // a wreck never starts
        DrawStartupPanel(painter, *readouts.Heat, readouts.RestartWindow, readouts.Clock);
    if (readouts.Health) DrawStatusPanel(painter, Layout.Status, readouts);
    if (readouts.Power) DrawPowerPanel(painter, Layout.Power, *readouts.Power);
    if (readouts.Heat) DrawCoolantPanel(painter, Layout.Coolant, *readouts.Heat, m_Gauges);
    DrawThrottle(painter, Layout.Throttle, *readouts.Mech, m_Gauges);
    if (!readouts.PowerMenuOpen) DrawLegs(painter, Layout.Legs, *readouts.Mech, m_Gauges);
    DrawWeaponsPanel(painter, Layout.Weapons, readouts);
    // A target without a health record counts as none, because its panel dereferences that record.
    if (readouts.Target && readouts.Target->Health)
        DrawTargetPanel(painter, Layout.Target, *readouts.Target);
    else
        DrawNoTargetPanel(painter, Layout.Target);

    // An early return between the push and here would leave the caller's opacity and scale
    // changed.
    context.Draw.PopOpacity();
    context.Scale = scaleBefore;
}
