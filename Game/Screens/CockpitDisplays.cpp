/*
 * Gathers the state of mech, target, cameras and lenses into one ScreenReadouts, and places and
 * paints the cockpit's screens from it. Layout stores the window size, the placements and the
 * occluders that the readouts and the drawing use, so it belongs ahead of them in a frame. Draw
 * and DrawOverView both go through DrawLensOnScreen, which also starts the shared drawer and
 * chooses between flat rectangles and warped glass. PlaceOnMainScreen bends finished lens layers
 * onto the same slanted screen, and the costs gathered on the way end up in ReportCosts.
 */
#include "Screens/CockpitDisplays.h"

#include "Cockpit/PlayerCameras.h"
#include "Cockpit/PlayerCockpit.h"
#include "Cockpit/PlayerLenses.h"
#include "Cockpit/PlayerView.h"
#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Controls/KyrellControlModel.h"
#include "Mech/GameLog.h"
#include "Player/Player.h"
#include "Screens/CockpitScreens.h"
#include "World/Battlefield.h"

#include <algorithm>
#include <cmath>
#include <utility>

using namespace DirectX;
using Engine::UI::Rect;

namespace {

// How far ahead MakeReadouts puts the point that shows where the torso aims.
constexpr float kSightDistance = 150; // metres

/// The fighter that the player picked, or that his lock holds.
std::optional<TargetReadout> MakeTarget(const DisplaySources& from) {
    const PlayerTargeting& targeting = from.Pilot.Targeting;
    const bool kyrell = from.Pilot.IsKyrell();
    const KyrellLockState& lock = targeting.Lock;
    // A held lock wins over the candidate. Both belong to the Kyrell controls; with other controls
    // the selection's id is used and this contact is ignored.
    const std::optional<LockContact>& contact = lock.HasTarget() ? lock.Locked : lock.Candidate;
    if (kyrell && !contact) return std::nullopt;
    const int id = kyrell ? contact->Id : targeting.Selection.Id;
    const Fighter* fighter = from.Field.Find(id);
    // The id may outlive its fighter, so a failed lookup means no target rather than an error.
    if (!fighter) return std::nullopt;

    const XMFLOAT3& own = from.Pilot.Mech.Controller.State().Position;
    const XMFLOAT3 point = fighter->AimPoint();
    // Distance and bearing run from the mech's position to the fighter's aim point. The facing
    // compares that bearing with the torso where the fighter has a mech, since the torso can point
    // elsewhere than the legs, and otherwise with the fighter's own facing.
    TargetReadout target{.Label = fighter->Label,
                         .Health = fighter->Health,
                         .Boxes = fighter->Boxes,
                         .Distance = GroundDistance(own, point),
                         .Facing =
                             FacingFromBearing(point.x - own.x, point.z - own.z,
                                               fighter->Mech ? fighter->Mech->State().TorsoHeading : fighter->Facing),
                         .Destroyed = fighter->IsDestroyed(),
                         .Timer = kyrell ? lock.LockSeconds : targeting.Selection.HeldSeconds};
    // A fighter that is not hostile gets the warning colour, but under Kyrell controls the
    // contact's colour replaces it just below.
    if (!fighter->Hostile) target.Alert = "warn";
    if (kyrell) {
        target.Alert = ContactColorName(*contact);
        target.Locked = lock.HasTarget();
        // Without a lock the status tells whether the candidate is in range. With one, a null
        // status means that all is well, and "LOST" that the lock is held while its target is out
        // of sight.
        target.Status = !target.Locked ? (lock.CandidateInRange ? "NO LOCK" : "OUT OF RANGE")
                        : lock.InSight ? nullptr
                                       : "LOST";
    }
    return target;
}

} // namespace

// The HUD moves onto the cockpit's own screens only if the view is inside, the cockpit has
// monitors and the option asks for it.
bool CockpitDisplays::CarryHud(const PlayerView& view) const {
    return view.InCockpit() && view.Chase.Cockpit == CockpitKind::Monitor && m_Settings.Options.Hud.Diegetic;
}

// The result points into the pilot's mech, hits, targeting and controls and into the feeds, so it
// must not outlive them. Every call also advances the frame counter, so calling twice in a frame
// would step the screen effect twice.
ScreenReadouts CockpitDisplays::MakeReadouts(const DisplaySources& from) {
    const PlayerMech& mech = from.Pilot.Mech;
    const MechState& controller = mech.Controller.State();
    const ChaseCamera& chase = from.View.Chase;
    ScreenReadouts r;
    r.Mech = &controller;
    r.Health = &mech.Health;
    r.Heat = &mech.Heat;
    r.Power = &mech.Power;
    r.Mounts = mech.Weapons.Mounts;
    r.Target = MakeTarget(from);

    r.Hits = &from.Pilot.Hits;
    // The hit with the smallest age is the latest one. On an empty list min_element returns the
    // end, which must not be read, hence the test.
    if (!r.Hits->Incoming.empty())
        r.LastHitFacing = std::ranges::min_element(r.Hits->Incoming, {}, &HitMarkers::IncomingHit::Age)->Kind;

    // The aspect comes from the size that Layout stored last, and Layout keeps both sides at 1 or
    // more, so this cannot divide by zero.
    r.ViewProjection = from.View.Camera.ViewProjection(m_Width / m_Height);
    r.AimPoint = from.Pilot.AimPoint;
    const float pitch = controller.AimPitch * kRadiansPerDegree;
    const GroundVector ahead = ForwardOf(controller.TorsoHeading) * (std::cos(pitch) * kSightDistance);
    const XMFLOAT3 eye = PilotEye(controller);
    // A positive pitch aims down. At 10 degrees the point lies about 148 m ahead and 26 m below
    // the eye, so it stays 150 m away at any pitch.
    r.FarAim = {eye.x + ahead.X, eye.y - std::sin(pitch) * kSightDistance, eye.z + ahead.Z};
    // Only the first mount's spread is shown, and a mech without mounts keeps the default.
    if (!r.Mounts.empty()) r.Spread = mech.Weapons.Spread(r.Mounts.front());
    r.FovDegrees = from.View.Camera.FovY * kDegreesPerRadian;
    r.CameraHeading = from.View.Camera.Yaw * kDegreesPerRadian;
    // Each level doubles the zoom: level 0 is 1x, level 2 is 4x.
    r.Zoom = static_cast<float>(1 << chase.ZoomLevel);

    const KyrellControlModel* kyrell = from.Pilot.Controls.Kyrell();
    // Lock, sensors and contacts are filled in for these controls alone; with others these fields
    // keep their defaults, so a display has to test the pointers before use.
    if (kyrell) {
        r.Kyrell = kyrell;
        r.Lock = &from.Pilot.Targeting.Lock;
        r.Sensors = &from.Pilot.Targeting.Sensors;
        r.SensorTuning = &kyrell->Tuning().Sensors;
        r.Contacts = from.Pilot.Targeting.Contacts;
        r.RestartWindow = kyrell->IsModern();
    }

    // What the pilot sees through decides what he has to aim with.
    const CameraView camera = from.Cameras.ViewCamera(chase);
    r.ScreenEffect =
        from.Cameras.ViewScreenEffect(chase, from.Step.Clock, m_Frame++, from.Pilot.Targeting.Sensors.HalvorneDensity);
    r.HatchOpen = controller.HatchOpen;
    // A lost camera blinds the pilot only while he depends on it: neither a direct view nor an
    // open hatch counts as lost.
    r.ViewLost = camera.State == CameraState::Lost && !camera.Direct && !r.IsHatchOpen();
    r.AllCamerasLost = AllMainCamerasLost(from.Cameras.Cockpit(), from.Cameras.Health);
    // The target was made before the state of the view was known, and is taken back here when the
    // pilot looks past the screen or has no picture.
    if (r.IsHatchOpen() || r.ViewLost) r.Target.reset();
    r.Wiping = from.Lenses.IsWiping();

    const std::optional<int> row = from.Pilot.PowerMenuRow();
    // Scripted steps can show the menu by option without a pilot's choice. Rows count from 1 here:
    // row 0 becomes 1, and so does a menu opened by the option alone.
    r.PowerMenuOpen = row || (m_Options.PowerMenu && from.Step.Scripted);
    r.PowerMenuRow = row.value_or(0) + 1;
    r.Mission = from.Mission;
    r.StartPage = from.StartPage;
    if (const ControlProfile* profile = from.Pilot.Controls.Profiles.CurrentProfile())
        r.ProfileName = profile->DisplayName;
    r.Feeds = &from.Feeds;
    r.FeedsOnSideScreens = from.View.FeedsOnSideScreens;
    r.Clock = from.Step.Clock;
    r.FrameCount = m_Frame;
    return r;
}

// ---- In the window ----

void CockpitDisplays::Layout(const PlayerView& view, const PlayerCockpit& cockpit, float width, float height) {
    m_Width = std::max(1.0f, width);
    m_Height = std::max(1.0f, height);
    const ChaseCamera& chase = view.Chase;
    // Emptying the placements keeps an outside view from using those of an earlier cockpit frame.
    // Returning before the cost scope leaves such frames out of the layout's time.
    if (!view.InCockpit() || chase.Cockpit != CockpitKind::Monitor) {
        m_Layout = {};
        return;
    }
    const CostMeter::Scope scope(m_LayoutCost);
    const XMFLOAT4X4 viewProjection = view.Camera.ViewProjection(m_Width / m_Height);
    m_Layout = LayoutCockpitScreens(StandardCockpitDimensions(), chase.Cabin, viewProjection, m_Width, m_Height,
                                    {.HeadOffset = {0, chase.Tuning.CockpitHeadUp, chase.Tuning.CockpitHeadForward},
                                     .FieldOfView = chase.Tuning.CockpitFov});
    m_Occluders = cockpit.FindOccluders(chase, viewProjection, m_Width, m_Height);
}

// The order is the stacking: lens drops go down first and the displays over them. The first call
// also starts the drawer, so it is needed even when no lens is in use.
void CockpitDisplays::Draw(const DisplaySources& from, const ScreenReadouts& readouts,
                           Engine::UI::PaintContext& context) {
    const CostMeter::Scope scope(m_DrawCost);
    DrawLensOnScreen(from, context);
    DrawCockpitScreens(m_Drawer, readouts, m_Layout, m_Occluders);
    m_MainScreenLight = MainScreenLight(readouts);
    LogPlaces();
}

/// Under everything that the main screen shows of its own.
void CockpitDisplays::DrawLensOnScreen(const DisplaySources& from, Engine::UI::PaintContext& context) {
    // This comes before the early return because the callers go on to use the drawer and its
    // OnGlass choice whether or not there are drops to draw.
    m_Drawer.Begin(context);
    m_Drawer.OnGlass = !m_Options.FlatScreens;
    const LensState* lens = from.Lenses.ViewLens();
    if (!lens || from.Lens.Mode != ViewLensMode::MainScreen) return;
    DrawOnMainScreen(context, [&](const Rect& screen) {
        DrawLensDrops(context.Draw, PictureOf(screen), *lens, LoadLensWeather(), from.Lenses.Effects(), true);
    });
}

// Hands the callback a rectangle to draw in: window pixels for a flat screen, the glass's own
// pixels for a warped one. In the second case the drawing reaches the window through CopyDrawList,
// and nothing is drawn if the projection fails. OnGlass must already be set for this frame.
void CockpitDisplays::DrawOnMainScreen(Engine::UI::PaintContext& context,
                                       const std::function<void(const Rect&)>& draw) {
    const ScreenPlacement& main = m_Layout.front();
    if (!m_Drawer.OnGlass) {
        if (main.Bound) draw(main.Rect);
    } else if (ProjectOntoMonitor(m_Drawer.Canvas, context.Draw, main.Panel, m_Occluders)) {
        draw(main.Panel.Glass);
        main.Panel.CopyDrawList(m_Drawer.Canvas, context.Draw);
    }
}

void CockpitDisplays::DrawOverView(const DisplaySources& from, const ScreenReadouts& readouts,
                                   Engine::UI::PaintContext& context) {
    const Rect window{0, 0, context.ViewWidth, context.ViewHeight};
    DrawLensOnScreen(from, context);
    // The main-screen mode was served by the call above, so the two tests on Mode keep the drops
    // from being drawn twice.
    if (const LensState* lens = from.Lenses.ViewLens(); lens && from.Lens.Mode == ViewLensMode::WholeView)
        DrawLensDrops(context.Draw, window, *lens, LoadLensWeather(), from.Lenses.Effects(), false);
    if (from.Lens.WithStatic) { // but for the tint and the lines of a green picture
        const CameraScreenEffect& effect = readouts.ScreenEffect;
        DrawCameraStatic(context.Draw, window, {.Monochrome = effect.Monochrome && !effect.NoSignal});
        return;
    }
    // Behind the mech a band round the edge tells of the cameras; past the open hatch only a blast blinds the pilot.
    const bool hasScreen = from.View.InCockpit() && from.View.Chase.Cockpit == CockpitKind::Monitor;
    // With the hatch shut the static stays on the main screen. Without such a screen it covers the
    // window, and with the hatch open it does so only during a whiteout.
    if (hasScreen && !readouts.IsHatchOpen())
        DrawOnMainScreen(context,
                         [&](const Rect& screen) { DrawCameraStatic(context.Draw, screen, readouts.ScreenEffect); });
    else if (!hasScreen || readouts.ScreenEffect.Whiteout > 0)
        DrawCameraStatic(context.Draw, window, readouts.ScreenEffect);
}

// Returns the strip it drew, or an empty rectangle when there is no feed to show, so the caller
// can tell which part of the window is taken.
Rect CockpitDisplays::DrawRearFeed(const DisplaySources& from, Engine::UI::PaintContext& context) {
    const FeedScreen& rear = from.Feeds[static_cast<std::size_t>(FeedSlot::Overhead)];
    const bool wanted = from.Step.Playing && !from.StartPage && from.View.InCockpit() && !from.Cameras.IsHatchOpen();
    if (!wanted || !rear.Live || rear.Lost) return {};
    const Rect strip = RearFeedRect({0, 0, context.ViewWidth, context.ViewHeight});
    m_Drawer.DrawFeed(strip, rear, from.Step.Clock);
    return strip;
}

// Gives the upright box round the main screen's picture, cut to the window. It is empty when the
// flat screen is unbound or a corner of the glass has no place in the window.
Rect CockpitDisplays::MainScreenRect() const {
    const ScreenPlacement& main = m_Layout.front();
    if (m_Options.FlatScreens) return main.Bound ? PictureOf(main.Rect) : Rect{};
    const Rect picture = PictureOf(main.Panel.Glass);
    // The box starts inside out, so the first corner sets all four sides. A screen wholly beside
    // the window ends with a width of 0, since the far side is held to the window and the
    // difference to 0 or more.
    float left = m_Width, top = m_Height, right = 0, bottom = 0;
    for (const XMFLOAT2& corner : {XMFLOAT2{picture.X, picture.Y},
                                   {picture.Right(), picture.Y},
                                   {picture.Right(), picture.Bottom()},
                                   {picture.X, picture.Bottom()}}) {
        const std::optional<XMFLOAT2> place = main.Panel.Mapped ? main.Panel.GlassToScreen(corner) : std::nullopt;
        if (!place) return {};
        left = std::min(left, place->x);
        top = std::min(top, place->y);
        right = std::max(right, place->x);
        bottom = std::max(bottom, place->y);
    }
    left = std::max(left, 0.0f);
    top = std::max(top, 0.0f);
    // Left is already cut here, so the width shrinks with it: a picture from -40 to 500 becomes 0
    // with a width of 500.
    return {left, top, std::max(0.0f, std::min(right, m_Width) - left),
            std::max(0.0f, std::min(bottom, m_Height) - top)};
}

// The layers arrive laid out for the upright box of MainScreenRect, in fractions of the window,
// and leave fitted to the slanted glass. They are changed in place, so a second call would bend
// them again.
void CockpitDisplays::PlaceOnMainScreen(Engine::LensLayers& layers) {
    const ScreenPanel& panel = m_Layout.front().Panel;
    const Rect bounds = MainScreenRect(), picture = PictureOf(panel.Glass);
    if (m_Options.FlatScreens || !(bounds.Width > 0 && bounds.Height > 0)) return;
    const auto place = [&](float& x, float& y) {
        // In a window 1000 wide with the box at 200 and 500 wide, x = 0.45 is pixel 450, half way
        // across, and so lands in the middle of the picture. A point that the glass cannot map
        // keeps its old place.
        const float across = (x * m_Width - bounds.X) / bounds.Width, down = (y * m_Height - bounds.Y) / bounds.Height;
        const std::optional<XMFLOAT2> pixel =
            panel.GlassToScreen({picture.X + across * picture.Width, picture.Y + down * picture.Height});
        if (!pixel) return;
        x = pixel->x / m_Width;
        y = pixel->y / m_Height;
    };
    for (Engine::LensDrop& drop : layers.Drops) place(drop.X, drop.Y);
    for (Engine::LensSplat& splat : layers.Splats) place(splat.X, splat.Y);

    // Frost comes as a grid over the window. As fine as it may be, its cells follow the slanted edges.
    if (layers.Frost.empty()) return;
    constexpr std::uint32_t kCells = 64;
    // The old grid moves to m_Frost to be read while the new one is written, and the swap lets the
    // buffers be used again. The exchanges below fetch the old dimensions as they store the new
    // ones.
    std::swap(m_Frost, layers.Frost);
    layers.Frost.assign(kCells * kCells, 0);
    const auto columns = static_cast<float>(std::exchange(layers.FrostColumns, kCells)),
               rows = static_cast<float>(std::exchange(layers.FrostRows, kCells));
    // Goes from the new cells back to the old ones, so the slant leaves no holes. Cell 130 is
    // column 2, row 2, and is sampled at its centre. Cells outside the picture stay at 0.
    for (std::uint32_t cell = 0; cell < kCells * kCells; ++cell) {
        const float x = (static_cast<float>(cell % kCells) + 0.5f) / kCells * m_Width,
                    y = (static_cast<float>(cell / kCells) + 0.5f) / kCells * m_Height;
        const std::optional<XMFLOAT2> glass = panel.ScreenToGlass({x, y});
        if (!glass || !picture.Contains(glass->x, glass->y)) continue;
        const float across = (glass->x - picture.X) / picture.Width, down = (glass->y - picture.Y) / picture.Height;
        // With the same box, half way across in a grid of 32 columns gives 0.45 * 32 = 14.4, so
        // column 14. At the window's far edge the product can reach the column count itself, and
        // the minimum keeps the index inside the grid.
        const float column = std::min(columns - 1, std::floor((bounds.X + across * bounds.Width) / m_Width * columns)),
                    row = std::min(rows - 1, std::floor((bounds.Y + down * bounds.Height) / m_Height * rows));
        layers.Frost[cell] = m_Frost[static_cast<std::size_t>(row * columns + column)];
    }
}

bool CockpitDisplays::IsInSight(CockpitDisplay display) const {
    // An empty placement or one that merely touches the window's edge does not count as in sight.
    const Rect& rect = PlaceOf(display);
    return rect.Width > 0 && rect.Height > 0 && rect.Right() > 0 && rect.Bottom() > 0 && rect.X < m_Width &&
           rect.Y < m_Height;
}

void CockpitDisplays::ReportCosts() const {
    // The averages divide by the number of Draw calls, so without one there is nothing to report.
    // Layout's time is shared over the same count, while the occluders are those of the latest
    // layout and not an average.
    if (!m_DrawCost.Times) return;
    const auto perFrame = [frames = static_cast<double>(m_DrawCost.Times)](double sum) { return sum / frames; };
    const MonitorCanvas::Counts& counts = m_Drawer.Canvas.Total();
    LogGame(
        "Cockpit screens (#257): {} frames; CPU (binding, occluders, drawing and warping the displays) {:.4f} ms a "
        "frame (the binding and the occluders {:.4f}, warping and cutting {:.4f}); {} occluders; {:.0f} triangles in "
        "and {:.0f} out a frame, {:.0f} cuts",
        m_DrawCost.Times, perFrame(m_LayoutCost.Milliseconds + m_DrawCost.Milliseconds),
        perFrame(m_LayoutCost.Milliseconds), perFrame(m_Drawer.Canvas.Cost.Milliseconds), m_Occluders.size(),
        perFrame(static_cast<double>(counts.TrianglesIn)), perFrame(static_cast<double>(counts.TrianglesOut)),
        perFrame(static_cast<double>(counts.Cuts)));
}

void CockpitDisplays::LogPlaces() {
    // The exchange sets the flag and returns its former value, so only the first Draw writes these
    // places; later changes of size or view are not logged.
    if (std::exchange(m_Logged, true)) return;
    for (int i = 0; i < kCockpitDisplays; ++i) {
        const ScreenPlacement& placement = m_Layout[static_cast<std::size_t>(i)];
        const auto [x, y, w, h] = placement.Rect;
        LogGame("Cockpit display {}: {} at ({:.0f}, {:.0f}) {:.0f} x {:.0f} px; on its glass {:.0f} x {:.0f} px (#257)",
                CockpitDisplayName(i), placement.Bound ? "bound" : "NOT BOUND", x, y, w, h, placement.Panel.Glass.Width,
                placement.Panel.Glass.Height);
    }
    LogGame("Cockpit occluders (#257): {} on the screen (the pilot, the sticks and grips, the console controls)",
            m_Occluders.size());
}
