/*
 * Checks where the cockpit's displays land on a 1080p screen, and that what is drawn on their
 * glass follows the perspective and is cut by things in front of it. Each check builds a view,
 * lays out the screens for it and measures the result in pixels. ScreensAtLook does this for a
 * turned head. The drawing checks share one DrawList and one MonitorCanvas: they begin the list,
 * project onto a panel, draw in glass coordinates and copy the result back before they measure its
 * triangles.
 */
#include "Checks/CockpitFixtures.h"
#include "Checks/ScreenChecks.h"

#include "Cockpit/ControlShapes.h"
#include "Cockpit/GripShapes.h"
#include "Cockpit/PilotFigure.h"
#include "Cockpit/ScreenLayout.h"

#include <algorithm>
#include <cmath>

using namespace DirectX;
using Engine::Dot;
using Engine::operator-;
using Engine::UI::DrawList;
using Engine::UI::DrawVertex;
using Engine::UI::Rect;

namespace {

constexpr float kWidth = 1920, kHeight = 1080;
// Read with the layout's index, so the entries must follow the order of the displays and there
// must be one for each.
constexpr Rect kSmallest[] = {{0, 0, 900, 500}, {0, 0, 500, 30}, {0, 0, 180, 130}, {0, 0, 180, 130}, {0, 0, 300, 100},
                              {0, 0, 300, 90},  {0, 0, 90, 90},  {0, 0, 90, 90},   {0, 0, 500, 22}};

/// The screens as a pilot sees them who has turned his head.
struct ScreensAtLook {
    ScreensAtLook(const MechClass& mechClass, const CameraTuning& tuning, float yaw, float pitch)
        : View(mechClass, tuning) {
        // The look is marked as held before the turn is added, and the step then lets the camera
        // take it up. The matrices and the layout are read only after that, so they belong to the
        // turned head.
        View.Camera.Look.Held = true;
        View.Camera.AddLook(yaw, pitch);
        View.Step();
        XMStoreFloat4x4(&ViewProjection, View.ViewProjection());
        Layout = LayoutCockpitScreens(
            StandardCockpitDimensions(), View.Camera.Cabin, ViewProjection, kWidth, kHeight,
            {.HeadOffset = {0, tuning.CockpitHeadUp, tuning.CockpitHeadForward}, .FieldOfView = tuning.CockpitFov});
    }
    const ScreenPanel& Panel(CockpitDisplay display) const { return Layout[static_cast<std::size_t>(display)].Panel; }

    CockpitView View;
    XMFLOAT4X4 ViewProjection;
    CockpitScreenLayout Layout;
};

// Works with the resting view and measures rectangles on the screen; CheckMapping does the same
// for the glass itself.
void CheckPlaces(Checker& checker, const CockpitView& view) {
    XMFLOAT4X4 viewProjection;
    XMStoreFloat4x4(&viewProjection, view.ViewProjection());
    const CockpitDimensions& cabin = StandardCockpitDimensions();
    const CockpitScreenLayout layout = LayoutCockpitScreens(cabin, view.Camera.Cabin, viewProjection, kWidth, kHeight);
    for (std::size_t i = 0; i < layout.size(); ++i) {
        const auto [x, y, w, h] = layout[i].Rect;
        const Rect& least = kSmallest[i];
        // A display passes when it is bound, its face is turned to the eye, its rectangle is
        // wholly on the screen and both sides reach the minimum.
        CheckReport(checker,
                    fmt::format("the {} resolves and is bound inside the 1080p screen at ({:.0f}, {:.0f}) {:.0f} x "
                                "{:.0f} px (at least {:.0f} x {:.0f})",
                                CockpitDisplayName(static_cast<int>(i)), x, y, w, h, least.Width, least.Height),
                    layout[i].Bound && FacesPoint(cabin.Displays[i], cabin.Eye) && x >= 0 && y >= 0 &&
                        x + w <= kWidth && y + h <= kHeight && w >= least.Width && h >= least.Height);
    }

    std::string overlap;
    // Compares each pair once and stops at the first overlap, which is enough to fail. Rectangles
    // that merely share an edge don't overlap, as the comparisons are strict.
    for (std::size_t i = 0; i < layout.size() && overlap.empty(); ++i)
        for (std::size_t j = i + 1; j < layout.size() && overlap.empty(); ++j) {
            const Rect &a = layout[i].Rect, &b = layout[j].Rect;
            const bool tape = i == 0 && j == 1; // it lies on the main screen
            if (!tape && layout[i].Bound && layout[j].Bound && a.X < b.Right() && b.X < a.Right() && a.Y < b.Bottom() &&
                b.Y < a.Bottom())
                overlap = fmt::format(" ({} and {} overlap)", CockpitDisplayName(static_cast<int>(i)),
                                      CockpitDisplayName(static_cast<int>(j)));
        }
    CheckReport(checker, "no display is over another" + overlap, overlap.empty());

    const XMFLOAT3 sight = TransformPoint(view.Camera.Target, view.ViewProjection());
    // Turns the projected range of -1 to 1 into pixels, with y flipped because the screen counts
    // downwards: (0, 0) becomes (960, 540).
    const float x = (sight.x * 0.5f + 0.5f) * kWidth, y = (0.5f - sight.y * 0.5f) * kHeight;
    const Rect &main = layout[0].Rect, &tape = layout[1].Rect;
    // The tape must also stay in the top quarter of the main screen: with a height of 500 px its
    // lower edge may be at most 125 px below the top.
    CheckReport(checker,
                fmt::format("the sight ({:.0f}, {:.0f}) is on the main screen, clear of the heading tape", x, y),
                main.Contains(x, y) && !tape.Contains(x, y) && tape.Y >= main.Y &&
                    tape.Bottom() <= main.Y + 0.25f * main.Height);
    // A lamp takes 7/55 of the last display's width, so a row of 500 px gives lamps of 63.6 px,
    // just above the limit.
    const float lamp = layout.back().Rect.Width * 7 / 55;
    CheckReport(checker, fmt::format("each warning lamp is {:.0f} px wide for its legend (at least 60)", lamp),
                lamp >= 60);
}

/// How far a mapped point is off, in pixels.
float OffBy(const std::optional<XMFLOAT2>& point, const XMFLOAT2& expected) {
    // A point that can't be mapped counts as a million pixels off, so it fails any limit instead
    // of being passed over.
    return point ? std::hypot(point->x - expected.x, point->y - expected.y) : 1000000;
}

// Takes the glass sizes at rest as the reference, then turns the head and checks that the sizes
// hold while the corners follow the faces.
void CheckMapping(Checker& checker, const MechClass& mechClass, const CameraTuning& tuning) {
    const ScreensAtLook rest(mechClass, tuning, 0, 0);
    const ScreenPlacement& main = rest.Layout[0];
    const bool mapped =
        std::ranges::all_of(rest.Layout, [](const ScreenPlacement& placement) { return placement.Panel.Mapped; });
    // The glass may be up to one pixel narrower than the inscribed rectangle, which leaves room
    // for rounding.
    CheckReport(
        checker,
        fmt::format("at rest every face is mapped; the main screen's glass is {:.0f} x {:.0f} px (its inscribed "
                    "rectangle {:.0f} x {:.0f})",
                    main.Panel.Glass.Width, main.Panel.Glass.Height, main.Rect.Width, main.Rect.Height),
        mapped && main.Panel.Glass.Width >= main.Rect.Width - 1);

    // Pairs of yaw and pitch in degrees. The first repeats the resting view, which has to agree
    // with the reference.
    constexpr float kLooks[][2] = {{0, 0}, {-45, 0}, {30, 40}, {0, 60}, {0, -35}, {90, 10}};
    for (const auto& [yaw, pitch] : kLooks) {
        const ScreensAtLook look(mechClass, tuning, yaw, pitch);
        bool sameSize = true;
        int seen = 0;
        float worst = 0;
        for (std::size_t i = 0; i < look.Layout.size(); ++i) {
            const ScreenPlacement& placement = look.Layout[i];
            const ScreenPanel& panel = placement.Panel;
            // Compared before the skip below, so a face that is out of view must keep its glass
            // size too.
            sameSize &= panel.Glass == rest.Layout[i].Panel.Glass;
            if (!placement.Bound || !panel.Mapped) continue;
            ++seen;
            const float w = panel.Glass.Width, h = panel.Glass.Height;
            // The corners run around the glass in the same order as placement.Corners; another
            // order would compare different corners.
            const XMFLOAT2 ends[] = {{0, 0}, {w, 0}, {w, h}, {0, h}};
            for (std::size_t k = 0; k < 4; ++k)
                worst = std::max(worst, OffBy(panel.GlassToScreen(ends[k]), placement.Corners[k]));
            // Also takes the corner opposite the origin back from the screen to the glass, where
            // it must come out as (w, h).
            if (const auto back = panel.ScreenToGlass(placement.Corners[2]))
                worst = std::max(worst, OffBy(back, {w, h}));
        }
        // At least one face must have been seen, otherwise a worst error of 0 would pass without
        // anything measured.
        CheckReport(checker,
                    fmt::format("looking {:.0f} / {:.0f} degrees: {} faces in view keep their size and their glass's "
                                "corners land on the face's ({:.3f} px off at most, under 1)",
                                yaw, pitch, seen, worst),
                    sameSize && seen > 0 && worst < 1);
    }
}

// ---- What is drawn on the glass ----

double TriangleArea(const DrawList& list, std::size_t first) {
    // Adds up the triangles from the given index on. Overlapping triangles count twice, so the sum
    // is the covered area only when the shapes lie apart.
    double area = 0;
    for (std::size_t i = first; i + 2 < list.Indices.size(); i += 3) {
        const DrawVertex &a = list.Vertices[list.Indices[i]], &b = list.Vertices[list.Indices[i + 1]],
                         &c = list.Vertices[list.Indices[i + 2]];
        // Half the absolute cross product of two edges, so the winding doesn't matter: (0, 0), (4,
        // 0), (0, 4) gives 8.
        area += std::abs(double(b.X - a.X) * (c.Y - a.Y) - double(b.Y - a.Y) * (c.X - a.X)) / 2;
    }
    return area;
}

/// Small squares over the whole glass. Gives where their indices begin.
std::size_t DrawCheckerOnPanel(DrawList& list, MonitorCanvas& canvas, const ScreenPanel& panel,
                               std::span<const ScreenOccluder> occluders) {
    // Noted before anything is drawn. When the projection fails, no indices follow it, and the
    // caller measures an area of 0.
    const std::size_t first = list.Indices.size();
    if (!ProjectOntoMonitor(canvas, list, panel, occluders)) return first;
    // Squares of 4 px stand 8 px apart, beginning 2 px from the edge. On a glass 20 px wide, x
    // takes 2 and 10; 18 is dropped because 18 + 4 passes the edge.
    for (float y = 2; y + 4 < panel.Glass.Height; y += 8)
        for (float x = 2; x + 4 < panel.Glass.Width; x += 8) list.FillRect({x, y, 4, 4}, {});
    panel.CopyDrawList(canvas, list);
    return first;
}

// Draws an image over the whole glass from an oblique view, where plain interpolation across large
// triangles would visibly bend the texture. The error is largest away from the corners, so it is
// measured in the middle of each triangle.
void CheckPerspective(Checker& checker, const MechClass& mechClass, const CameraTuning& tuning, DrawList& list,
                      MonitorCanvas& canvas) {
    constexpr std::uint64_t kPicture = 7;
    const ScreensAtLook look(mechClass, tuning, 40, 35);
    const ScreenPanel& panel = look.Panel(CockpitDisplay::WeaponsDisplay);
    list.Begin(kWidth, kHeight);
    const bool bound = ProjectOntoMonitor(canvas, list, panel);
    list.AddImage(panel.Glass, kPicture);
    panel.CopyDrawList(canvas, list);
    float worst = 0;
    for (std::size_t i = 0; i + 2 < list.Indices.size(); i += 3) {
        // Averages the corners' positions and texture coordinates, which is what linear
        // interpolation gives at the middle.
        DrawVertex middle;
        for (std::size_t k = 0; k < 3; ++k) {
            const DrawVertex& corner = list.Vertices[list.Indices[i + k]];
            middle.X += corner.X / 3;
            middle.Y += corner.Y / 3;
            middle.U += corner.U / 3;
            middle.V += corner.V / 3;
        }
        // The middle is taken back to the glass, and its share of the width and height is the
        // texture coordinate it should have. At 100 px across a glass 400 px wide, U should be
        // 0.25.
        if (const auto glass = panel.ScreenToGlass({middle.X, middle.Y}))
            worst = std::max({worst, std::abs(middle.U - glass->x / panel.Glass.Width),
                              std::abs(middle.V - glass->y / panel.Glass.Height)});
    }
    const std::size_t triangles = list.Indices.size() / 3;
    // More than two triangles are required, since two are just the image's rectangle without any
    // subdivision.
    CheckReport(checker,
                fmt::format("an image on the weapons display seen from 40 / 35 degrees: {} triangles, its texture off "
                            "the perspective by {:.4f} at most (under 0.005)",
                            triangles, worst),
                bound && triangles > 2 && worst < 0.005f && list.Commands.back().Texture == kPicture);
}

/// Whether an occluder's outline holds the middle of a triangle.
bool Covers(const ScreenOccluder& occluder, double x, double y) {
    // One bit for each side of an edge. A point that is on the left of one edge and on the right
    // of another sets both and is outside, so the outline must be convex but may run either way.
    int sides = 0;
    for (std::size_t i = 0; i < occluder.Outline.size(); ++i) {
        const XMFLOAT2 &a = occluder.Outline[i], &b = occluder.Outline[(i + 1) % occluder.Outline.size()];
        const double cross = double(b.x - a.x) * (y - a.y) - double(b.y - a.y) * (x - a.x);
        // A point almost on an edge's line sets no bit, so that edge can't rule it out.
        if (std::abs(cross) > 0.5) sides |= cross > 0 ? 1 : 2;
    }
    return sides != 3;
}

// Draws the same squares on each lower display with and without occluders. The area lost shows
// that the hands and sticks cut the picture, and each remaining triangle is tested to lie under
// none of them.
void CheckOccluders(Checker& checker, const MechClass& mechClass, const CameraTuning& tuning, DrawList& list,
                    MonitorCanvas& canvas) {
    // The clock starts before the view is built, so the reported time includes the layout and the
    // posing of the pilot as well as the drawing.
    const double start = ThreadMilliseconds();
    const ScreensAtLook look(mechClass, tuning, 0, 45);
    const XMMATRIX cabin = XMLoadFloat4x4(&look.View.Camera.Cabin);
    GreyboxParts parts;
    const ControlDeflections controls;
    // Pilot, grips and controls go into one list of parts, from which all occluders are built at
    // once for this view. They hold for this camera only.
    DrawPilot(cabin, PosePilot(&controls, 0), parts);
    DrawCockpitGrips(CockpitKind::Monitor, cabin, controls, {}, 1, {}, parts);
    DrawCockpitControls(cabin, controls, 1, parts);
    const std::vector<ScreenOccluder> occluders = BuildScreenSurfaces(parts, look.ViewProjection, kWidth, kHeight);

    std::ptrdiff_t most = 0;
    double whole = 0, left = 0;
    int pieces = 0;
    for (const CockpitDisplay display : {CockpitDisplay::WeaponsDisplay, CockpitDisplay::MissionDisplay,
                                         CockpitDisplay::SpeedGauge, CockpitDisplay::HeatGauge}) {
        const ScreenPanel& panel = look.Panel(display);
        const auto inFront = [&](const ScreenOccluder& occluder) {
            // Only an occluder whose reference point is more than 3 mm in front of the face is
            // expected to cut it; those on or behind the face are left out of the counts.
            return Dot(occluder.Reference - panel.FacePoint, panel.FaceNormal) > 0.003f;
        };
        most = std::max(most, std::ranges::count_if(occluders, inFront));
        list.Begin(kWidth, kHeight);
        // The squares are drawn before the area is summed, and the list is begun again for the
        // second drawing so that the two don't add up.
        whole += TriangleArea(list, DrawCheckerOnPanel(list, canvas, panel, {}));
        list.Begin(kWidth, kHeight);
        const std::size_t first = DrawCheckerOnPanel(list, canvas, panel, occluders);
        left += TriangleArea(list, first);
        for (std::size_t i = first; i + 2 < list.Indices.size(); i += 3) {
            const DrawVertex &a = list.Vertices[list.Indices[i]], &b = list.Vertices[list.Indices[i + 1]],
                             &c = list.Vertices[list.Indices[i + 2]];
            // This is twice the area, so triangles below one square pixel are skipped: the middle
            // of such a sliver says little about which side of a cut it is on.
            if (std::abs((b.X - a.X) * (c.Y - a.Y) - (b.Y - a.Y) * (c.X - a.X)) < 2) continue;
            // Adds one for each triangle that is covered, however many occluders lie over it.
            pieces += std::ranges::any_of(occluders, [&](const ScreenOccluder& occluder) {
                return inFront(occluder) && Covers(occluder, (a.X + b.X + c.X) / 3, (a.Y + b.Y + c.Y) / 3);
            });
        }
    }
    const double time = ThreadMilliseconds() - start;
    CheckReport(checker,
                fmt::format("looking down 45 degrees: {} occluders (the pilot, the sticks and grips, the console "
                            "controls), up to {} of them in front of a lower console display",
                            occluders.size(), most),
                occluders.size() > 20 && most >= 1);
    // Between 20% and 97% must be left: of 10000 px, 9800 would mean hardly any cut and 1500 that
    // too much is gone.
    CheckReport(
        checker,
        fmt::format("the hands and the sticks cut the lower console's UI: {:.0f} of {:.0f} px left ({:.0f}%), no "
                    "UI left under them ({} pieces)",
                    left, whole, whole > 0 ? 100 * left / whole : 0, pieces),
        whole > 0 && left < 0.97 * whole && left > 0.2 * whole && pieces == 0);
    CheckReport(checker,
                fmt::format("binding, occluders and warping four displays of {} squares: {:.3f} ms on the CPU (logged; "
                            "the game logs its own per frame)",
                            canvas.Total().TrianglesIn, time),
                time < 50);
}

// Puts one box behind the main screen's glass and one before it, and compares the area left of a
// full fill. This shows that depth decides about a cut, not just overlap on the screen.
void CheckGlassDepth(Checker& checker, const MechClass& mechClass, const CameraTuning& tuning, DrawList& list,
                     MonitorCanvas& canvas) {
    const ScreensAtLook look(mechClass, tuning, 0, 0);
    const ScreenPanel& panel = look.Panel(CockpitDisplay::MainScreen);
    const auto occluderAt = [&](const XMFLOAT3& size, const XMFLOAT3& place) {
        GreyboxParts parts;
        // The order is scale, place in the cabin, then cabin to world; the sizes and places below
        // are therefore in cabin coordinates.
        XMStoreFloat4x4(&AddGreyboxPart(parts).World, XMMatrixScaling(size.x, size.y, size.z) *
                                                          XMMatrixTranslation(place.x, place.y, place.z) *
                                                          XMLoadFloat4x4(&look.View.Camera.Cabin));
        return BuildScreenSurfaces(parts, look.ViewProjection, kWidth, kHeight);
    };
    const auto area = [&](std::span<const ScreenOccluder> occluders) {
        list.Begin(kWidth, kHeight);
        // With no projection all three areas are 0, and the check fails because the cut area is
        // then not below the whole.
        if (!ProjectOntoMonitor(canvas, list, panel, occluders)) return 0.0;
        list.FillRect(panel.Glass, {});
        panel.CopyDrawList(canvas, list);
        return TriangleArea(list, 0);
    };
    // Both boxes are near the cabin's middle line, at z 1.6 and 0.6, and the check relies on the
    // glass lying between them.
    const std::vector<ScreenOccluder> behind = occluderAt({0.6f, 0.4f, 0.1f}, {0, 1.25f, 1.6f}),
                                      before = occluderAt({0.3f, 0.2f, 0.05f}, {0, 1.2f, 0.6f});
    const double whole = area({}), uncut = area(behind), cut = area(before);
    // Each box must give exactly one occluder, so that an uncut picture can't come from a box that
    // was dropped. The near one has to take more than 1% of the area.
    CheckReport(
        checker,
        fmt::format("something behind the main screen's glass doesn't cut it ({:.0f} of {:.0f} px), something in "
                    "front of it does ({:.0f})",
                    uncut, whole, cut),
        behind.size() == 1 && before.size() == 1 && std::abs(uncut - whole) < 1 && cut < 0.99 * whole);
}

} // namespace

int RunCockpitScreenChecks(const CheckRun& run) {
    Checker checker{"Cockpit"};
    const MechClass cyclops = ClassOrDesign(run.Classes, "Cyclops");
    CheckPlaces(checker, CockpitView(cyclops, run.Camera));
    CheckMapping(checker, cyclops, run.Camera);
    // One list and one canvas serve all the drawing checks. Each begins the list itself, so none
    // depends on what the one before it left there.
    DrawList list;
    MonitorCanvas canvas;
    CheckPerspective(checker, cyclops, run.Camera, list, canvas);
    CheckOccluders(checker, cyclops, run.Camera, list, canvas);
    CheckGlassDepth(checker, cyclops, run.Camera, list, canvas);
    CheckWarningLamps(checker, cyclops);
    CheckControlDeflections(checker, cyclops);
    return checker.Failures;
}
