/*
 * Paints the cockpit's displays one after another, each onto its own glass or flat into its
 * rectangle in the window. For each placement a DisplayPainter is made, and its Paint picks one of
 * several faces: lamps, briefing, startup checklist, darkness or the normal panel. A main screen
 * with a working camera only sets ShowsOutside, and the writing over the outside follows as a
 * second pass with a finer panel. What the passes share is the ScreenDrawer: its Panel has to
 * point at the glass being painted, and its RearFeed tells others where the rear picture went.
 */
#include "Screens/CockpitScreens.h"

#include "Mech/MechHeat.h"
#include "Screens/ScreenPanels.h"
#include "Screens/WarningLamps.h"

#include <algorithm>
#include <array>
#include <cmath>

using DirectX::XMFLOAT2;
using Engine::Color;
using Engine::UI::Rect;

namespace {

constexpr float kPanelNeeds = 130; // pixels below a camera's picture

using Panel = void (*)(ScreenDrawer&, const Rect&, const ScreenReadouts&);
// PaintPanel takes the entry at the display's number, so the order here has to follow
// CockpitDisplay. Paint deals with the lamps and the main screen before it gets that far, but they
// need their entries to keep the others in step.
constexpr std::array<Panel, kCockpitDisplays> kPanels{DrawMainOverlay,  DrawHeadingTape,    DrawSensorScreen,
                                                      DrawStatusScreen, DrawWeaponsDisplay, DrawMissionDisplay,
                                                      DrawSpeedGauge,   DrawHeatGauge,      DrawWarningLampStrip};

/// One display of the frame.
struct DisplayPainter {
    ScreenDrawer& Draw;
    const ScreenReadouts& Readouts;
    const ScreenPlacement& Placement;
    CockpitDisplay Display;
    Rect Canvas;
    bool ShowsOutside = false; ///< After Paint: a main screen whose camera works.

    void Paint();
    void FillBackground(float alpha = 1) const;
    void PaintFlatLamps() const;
    bool PaintStartPage() const;
    void PaintMainScreen();
    void PaintPanel(float power) const;

    // Without a heat readout every system counts as up. So where this gives false, Readouts.Heat
    // is there and may be dereferenced, as PaintMainScreen does.
    bool IsUp(int system) const { return !Readouts.Heat || Readouts.Heat->Startup.SystemsUp() & system; }
    float ProgressOf(int system) const { return Readouts.Heat ? Readouts.Heat->Startup.SystemProgress(system) : 1; }
};

// An alpha below 1 darkens what is already drawn instead of hiding it. Off the glass a display may
// be slanted, so its four corners are filled as two triangles that share the diagonal from a to c.
void DisplayPainter::FillBackground(float alpha) const {
    const Color color = kScreenBackground.WithAlpha(alpha);
    if (Draw.OnGlass) return Draw.List().FillRect(Canvas, color);
    const auto& [a, b, c, d] = Placement.Corners;
    Draw.List().FillTriangle(a.x, a.y, b.x, b.y, c.x, c.y, color);
    Draw.List().FillTriangle(a.x, a.y, c.x, c.y, d.x, d.y, color);
}

/// On a slanted strip every lamp finds its own place.
void DisplayPainter::PaintFlatLamps() const {
    // Finds a point of the slanted strip: u goes along the edges a-b and d-c, v from the first of
    // these edges to the second. At u = 0.5 and v = 0.5 it is the mean of all four corners.
    const auto at = [&](float u, float v) {
        const auto mix = [](const XMFLOAT2& p, const XMFLOAT2& q, float t) {
            return XMFLOAT2{p.x + (q.x - p.x) * t, p.y + (q.y - p.y) * t};
        };
        const auto& [a, b, c, d] = Placement.Corners;
        return mix(mix(a, b, u), mix(d, c, u), v);
    };
    for (int lamp = 0; lamp < kWarningLamps; ++lamp) {
        // Each lamp takes 7/55 of the strip, about 0.127, around the middle of its equal share.
        const float middle = (static_cast<float>(lamp) + 0.5f) / kWarningLamps, half = 3.5f / 55;
        const Rect rect = LargestRectIn(
            {at(middle - half, 0.05f), at(middle + half, 0.05f), at(middle + half, 0.95f), at(middle - half, 0.95f)});
        // Written as a negation so that a size that is not a number is skipped, too.
        if (!(rect.Width > 0 && rect.Height > 0)) continue;
        Draw.List().PushClip(rect);
        DrawWarningLamp(Draw, rect, static_cast<WarningLamp>(lamp), Readouts);
        Draw.List().PopClip();
    }
}

/// The briefing's texts stand on the screens until the mission starts.
bool DisplayPainter::PaintStartPage() const {
    const MissionStartPage* page = Readouts.StartPage;
    if (!page) return false;
    // The main screen stays dark as long as there is a page at all, while the texts on the other
    // screens also need it to be active. False tells Paint to go on with the usual picture.
    if (Display == CockpitDisplay::MainScreen) {
        FillBackground();
        return true;
    }
    if (!page->Active) return false;
    if (Display == CockpitDisplay::SensorScreen)
        DrawBriefingTextPanel(Draw, Canvas, "CONDITIONS", page->Conditions);
    else if (Display == CockpitDisplay::StatusScreen)
        DrawBriefingTextPanel(Draw, Canvas, "SQUAD", page->Squad);
    else if (Display == CockpitDisplay::MissionDisplay)
        DrawBriefingTextPanel(Draw, Canvas, page->Title, page->Lines, page->Subtitle);
    else
        return false;
    return true;
}

// The order of the checks decides what wins. Lamps come first and so ignore briefing, startup and
// power; the checklist comes before the power check, so that the status screen can show a startup
// while the screens are still dark.
void DisplayPainter::Paint() {
    if (Display == CockpitDisplay::WarningLamps)
        return Draw.OnGlass ? DrawWarningLampStrip(Draw, Canvas, Readouts) : PaintFlatLamps();
    if (PaintStartPage()) return;
    if (Display == CockpitDisplay::StatusScreen && Readouts.Heat && !Readouts.Heat->IsRunning()) {
        if (Readouts.Mech && Readouts.Mech->Destroyed) return PaintPanel(1); // it won't start again, and says so
        return DrawStartupChecklist(Draw, Canvas, Readouts);
    }

    // Through the open hatch the pilot looks past these two.
    const bool overView = Display == CockpitDisplay::MainScreen || Display == CockpitDisplay::HeadingTape;
    // Nothing is filled here, and ShowsOutside stays false, so the main screen's overlay is left
    // out as well.
    if (overView && Readouts.IsHatchOpen()) return;
    const float power =
        Readouts.Heat ? ScreenPowerLevel(static_cast<int>(Display), Readouts.Heat->Startup, Readouts.Clock) : 1;
    if (power <= 0) {
        FillBackground();
        // A canvas 100 high gives letters of 12. The main screen and the heading tape go dark
        // without the words.
        const float size = std::clamp(0.12f * Canvas.Height, 9.0f, 16.0f);
        if (!overView)
            Draw.DrawText("NO POWER", Canvas.CentreX(), Canvas.CentreY() - 0.6f * size, size, {0.5f, 0.12f, 0.1f, 0.6f},
                          ScreenDrawer::Centre, true);
        return;
    }
    if (Display == CockpitDisplay::MainScreen) return PaintMainScreen();
    PaintPanel(power);
}

void DisplayPainter::PaintMainScreen() {
    // Most of the darkness lies on the scene itself, behind the hands. This hides the weather on the lens, too.
    if (const float light = MainScreenLight(Readouts); light < 1) FillBackground(1 - std::pow(light, 0.25f));
    if (!IsUp(MechSystem::Weapons))
        return DrawBootText(Draw, Canvas, Readouts, MainScreenBootFade(Readouts.Heat->Startup));

    // Drawn before the words, so that they stay readable on top of the static.
    DrawCameraStatic(Draw.List(), Canvas, Readouts.ScreenEffect);
    if (Readouts.ViewLost) {
        const float size = std::clamp(0.09f * Canvas.Height, 14.0f, 54.0f);
        Draw.DrawText("NO SIGNAL", Canvas.CentreX(), Canvas.CentreY() - 0.8f * size, size, Draw.Named("danger", 0.95f),
                      ScreenDrawer::Centre, true);
        Draw.DrawText("MAIN CAMERA LOST", Canvas.CentreX(), Canvas.CentreY() + 0.5f * size, 0.42f * size,
                      Draw.Named("textDim"), ScreenDrawer::Centre);
        return;
    }
    // Reached only with the weapons system up and the view not lost. DrawCockpitScreens reads it
    // after Paint to decide on the second pass.
    ShowsOutside = true;
}

void DisplayPainter::PaintPanel(float power) const {
    Rect rect = Canvas;
    const bool left = Display == CockpitDisplay::SensorScreen, right = Display == CockpitDisplay::StatusScreen;
    const FeedScreen* feed = left ? Readouts.Feed(FeedSlot::Left) : right ? Readouts.Feed(FeedSlot::Right) : nullptr;
    if (feed && feed->HasNews() && Readouts.FeedsOnSideScreens) {
        // On a small window the numbers come first.
        const float room = std::max(0.0f, rect.Height - kPanelNeeds);
        const float height = std::min({std::round(0.48f * rect.Height), std::round(rect.Width * 9 / 16), room});
        Draw.DrawFeed({rect.X, rect.Y, rect.Width, height}, *feed, Readouts.Clock);
        rect = {rect.X, rect.Y + height + 1, rect.Width, rect.Height - height - 1};
    }
    Draw.List().PushClip(rect);
    if (left && !IsUp(MechSystem::Sensors))
        DrawStandbyPanel(Draw, rect, "SENSORS", ProgressOf(MechSystem::Sensors), Readouts.Clock);
    else if (Display == CockpitDisplay::WeaponsDisplay && !IsUp(MechSystem::Weapons))
        DrawStandbyPanel(Draw, rect, "FCS", ProgressOf(MechSystem::Weapons), Readouts.Clock);
    else
        kPanels[static_cast<std::size_t>(Display)](Draw, rect, Readouts);
    Draw.List().PopClip();
    // Comes after the clip is popped, so that a camera's picture above the numbers dims with them.
    // A power of 0.7 lays a fill of 0.3 over both.
    if (power < 1) FillBackground(1 - power);
}

/// Unless the pilot zooms in so far that the window cuts it.
void DrawRearFeed(ScreenDrawer& draw, const Rect& canvas, const ScreenReadouts& readouts) {
    const FeedScreen* rear = readouts.Feed(FeedSlot::Overhead);
    if (!rear || !rear->HasNews()) return;
    const Rect strip = RearFeedRect(canvas);
    const std::optional<Rect> place = draw.PlaceInView(strip);
    // A negative Y means that the window's upper edge cuts the picture.
    if (!place || (readouts.Zoom > 1 && place->Y < 0)) return;
    // Kept in window pixels, while the drawing below uses the canvas's. The returns above leave
    // the old value standing.
    draw.RearFeed = *place;
    draw.DrawFeed(strip, *rear, readouts.Clock);
}

/// What the main screen writes over the outside. When the pilot zooms in, the glass grows in the window but not the
/// writing, so this is drawn in pixels as fine as the window's.
void DrawOverOutside(ScreenDrawer& draw, const ScreenReadouts& readouts, const ScreenPlacement& placement,
                     std::span<const ScreenOccluder> occluders) {
    const auto paint = [&](const Rect& canvas) {
        draw.List().PushClip(canvas);
        DrawMainOverlay(draw, canvas, readouts);
        DrawRearFeed(draw, canvas, readouts);
        draw.List().PopClip();
    };
    if (!draw.OnGlass) return paint(placement.Rect);
    // The finer the canvas lies in the window, the lower the factor, but never below 1. With half
    // a canvas pixel to each window pixel it is 2.
    const ScreenPanel fine = placement.Panel.Refined(std::max(1.0f, 1 / draw.CanvasPixels()));
    if (!ProjectOntoMonitor(draw.Canvas, draw.List(), fine, occluders)) return;
    // Points at a local, so the placement's own panel has to be put back before this function
    // ends.
    draw.Panel = &fine;
    paint(fine.Glass);
    fine.CopyDrawList(draw.Canvas, draw.List());
    draw.Panel = &placement.Panel;
}

} // namespace

// The open hatch is asked first and beats even a briefing or a lost camera. Otherwise the boot's
// fade and the screen's power multiply: 0.5 and 0.8 let 0.4 through.
float MainScreenLight(const ScreenReadouts& readouts) {
    if (readouts.IsHatchOpen()) return 1;
    if (readouts.StartPage || readouts.ViewLost) return 0;
    if (!readouts.Heat) return 1;
    const StartupState& startup = readouts.Heat->Startup;
    return MainScreenBootFade(startup) *
           ScreenPowerLevel(static_cast<int>(CockpitDisplay::MainScreen), startup, readouts.Clock);
}

void DrawCockpitScreens(ScreenDrawer& draw, const ScreenReadouts& readouts, const CockpitScreenLayout& layout,
                        std::span<const ScreenOccluder> occluders) {
    // The panels dereference Mech without asking.
    if (!readouts.Mech) return;
    for (std::size_t i = 0; i < layout.size(); ++i) {
        const ScreenPlacement& placement = layout[i];
        // On glass the projection has to succeed before anything is drawn, and CopyDrawList below
        // ends what it began. Flat displays need a bound placement instead.
        if (draw.OnGlass ? !ProjectOntoMonitor(draw.Canvas, draw.List(), placement.Panel, occluders) : !placement.Bound)
            continue;
        const Rect& canvas = draw.OnGlass ? placement.Panel.Glass : placement.Rect;
        draw.Panel = &placement.Panel;
        draw.List().PushClip(canvas);
        DisplayPainter painter{draw, readouts, placement, static_cast<CockpitDisplay>(i), canvas};
        painter.Paint();
        draw.List().PopClip();
        if (draw.OnGlass) placement.Panel.CopyDrawList(draw.Canvas, draw.List());
        // Has to wait until the first pass is copied, as it projects a panel of its own into the
        // same drawing list.
        if (painter.ShowsOutside) DrawOverOutside(draw, readouts, placement, occluders);
    }
    // Past an open hatch the whiteout isn't confined to the main screen. It covers the whole
    // list's area, and comes last to lie over the displays, too.
    if (readouts.HatchOpen > 0 && readouts.ScreenEffect.Whiteout > 0)
        DrawCameraStatic(draw.List(), {0, 0, draw.List().GetWidth(), draw.List().GetHeight()}, readouts.ScreenEffect);
}
