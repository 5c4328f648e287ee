/*
 * Tests the cockpit view by building cameras and mechs, measuring where the eye, the screens and
 * the cabin end up, and reporting each expectation with its measured numbers. RunCockpitChecks
 * hands one Checker to the suites, which count their failures in it, and adds the screen suite's
 * failures before it returns the total. The suites that only measure the view share one const
 * CockpitView of a Cyclops. Those that turn the head, add a hit or switch views build their own,
 * so none depends on what another did to a camera. The furniture and the interior are tested in
 * cabin coordinates alone, without a mech.
 */
#include "Checks/CockpitChecks.h"
#include "Checks/CockpitFixtures.h"
#include "Checks/ScreenChecks.h"

#include "Cockpit/CockpitInterior.h"
#include "Mech/GameLog.h"

#include <algorithm>
#include <cmath>

using namespace DirectX;
using Engine::Dot;
using Engine::Length;
using Engine::operator-;

namespace {

// Has to stay a name that CockpitKindOf doesn't know. CheckKinds asserts that it resolves to the
// plain kind, and the two plain-view suites rest on that.
constexpr const char* kPlainUnit = "Plain-view test unit";

float Degrees(float radians) {
    return radians * kDegreesPerRadian;
}

/// The near plane that the view is drawn with, read back from its projection.
float ViewNearPlane(const ChaseCamera& view) {
    // Goes through MakeCamera and the finished matrix instead of the tuning, so the checks see the
    // value that really reaches the projection.
    Engine::Camera camera;
    view.MakeCamera(camera);
    const XMFLOAT4X4 projection = camera.ProjectionMatrix(16.0f / 9);
    // In a left-handed perspective matrix (2, 2) is f / (f - n) and (3, 2) is -n * f / (f - n), so
    // the negated quotient leaves n. With n = 0.3 and f = 1000 that is 0.30009 / 1.0003 = 0.3. The
    // aspect ratio touches neither element. A zero (2, 2) gives 0 instead of a division by zero.
    return projection(2, 2) != 0 ? -projection(3, 2) / projection(2, 2) : 0;
}

bool ShowsMonitorCockpit(const ChaseCamera& view) {
    return view.View == ViewMode::Cockpit && view.Cockpit == CockpitKind::Monitor;
}

// ---- The cabin in the Cyclops's chest ----

void CheckKinds(Checker& checker, const CheckRun& run, const MechClass& cyclops) {
    CheckReport(checker, "the Cyclops has the monitor cockpit", CockpitKindOf(cyclops.Name) == CockpitKind::Monitor);
    const bool asDesigned = std::ranges::all_of(run.Classes, [](const MechClass& mechClass) {
        return DesignCockpit(mechClass.Name).Kind == CockpitKindOf(mechClass.Name);
    });
    // Takes the Cyclops off the count only if the run has one, so the message stays right for a
    // run without it.
    const std::size_t others = run.Classes.size() - (FindClass(run.Classes, "Cyclops") ? 1 : 0);
    CheckReport(checker,
                fmt::format("the other {} classes have #192's cockpits; an unknown unit the plain view", others),
                asDesigned && CockpitKindOf(kPlainUnit) == CockpitKind::Plain);
}

// Turns the offset from the box's centre back by the box's yaw, then compares each local axis with
// its half extent; points on the surface count as inside. At a yaw of 90 degrees an offset of (1,
// 0, 0) becomes local (0, 0, 1), so a step along world X is measured against the box's depth.
bool IsInsideBox(const SectionBox& box, const XMFLOAT3& point) {
    const XMFLOAT3 off = point - box.Centre;
    const float yaw = box.YawDegrees * kRadiansPerDegree;
    return std::abs(std::cos(yaw) * off.x - std::sin(yaw) * off.z) <= box.HalfExtents.x &&
           std::abs(off.y) <= box.HalfExtents.y &&
           std::abs(std::sin(yaw) * off.x + std::cos(yaw) * off.z) <= box.HalfExtents.z;
}

/// Whether a point lies in the hull of any section from the first to the last.
bool IsInSections(const MechState& mech, const XMFLOAT3& point, int first, int last) {
    std::array<SectionBox, 9> boxes;
    mech.SectionBoxes(boxes);
    // The range is inclusive and compares section indices, so it depends on the order of the
    // MechSection constants. Passing the same section twice tests that one alone. The point has to
    // lie in one box; which one doesn't matter.
    return std::ranges::any_of(boxes, [&](const SectionBox& box) {
        return box.Section >= first && box.Section <= last && IsInsideBox(box, point);
    });
}

void CheckEyeInHull(Checker& checker, const CockpitView& view) {
    const MechState& mech = view.Mech.State();
    const CameraTuning& tuning = view.Camera.Tuning;
    const XMFLOAT3 eye = view.Camera.Position;
    CheckReport(checker, "the cockpit camera shows the interior in a Cyclops", ShowsMonitorCockpit(view.Camera));
    CheckReport(checker,
                fmt::format("the eye ({:.2f}, {:.2f}, {:.2f}) is inside the hull (the center torso's section box)",
                            eye.x, eye.y, eye.z),
                IsInSections(mech, eye, MechSection::CenterTorso, MechSection::CenterTorso));
    const float height = mech.CurrentHeight();
    // Both limits scale with the mech's current height: at 12 m the eye must lie between 6 m and
    // 11.04 m. The factor 0.92 is the cockpit height that CheckEyes in the cockpit file suite
    // expects of a head cockpit.
    CheckReport(checker, "the eye is in the chest, below the head's cockpit height",
                eye.y < 0.92f * height && eye.y > 0.5f * height);
    // A head offset in the tuning moves the camera away from the seat eye on purpose, so the
    // distance is only held to 1 mm when both offsets are zero.
    const bool headMoved = tuning.CockpitHeadForward != 0 || tuning.CockpitHeadUp != 0;
    CheckReport(checker, "the eye is the layout's seat eye through the torso (no head offset)",
                headMoved || Length(eye - CockpitEyeTransform(mech)) < 0.001f);
}

void CheckScreenInView(Checker& checker, const CockpitView& view) {
    const ChaseCamera& camera = view.Camera;
    const CameraTuning& tuning = camera.Tuning;
    const CockpitDimensions& cabin = StandardCockpitDimensions();
    const XMFLOAT3 toScreen = view.FromCabin(cabin.MainPanel.Centre) - camera.Position;
    const XMFLOAT3 forward = camera.Target - camera.Position;
    const float distance = Length(toScreen);
    // The angle comes from the dot product over both lengths. Rounding can push that quotient just
    // past 1 when the vectors are parallel, and acos would then return NaN, which fails every
    // comparison; the clamp prevents it.
    const float angle =
        Degrees(std::acos(std::clamp(Dot(toScreen, forward) / (distance * Length(forward)), -1.0f, 1.0f)));
    CheckReport(checker,
                fmt::format("the main screen is {:.2f} m ahead of the eye, {:.1f} degrees off the view (inside the "
                            "{:.0f} degree field)",
                            distance, angle, camera.EffectiveFov()),
                distance > tuning.CockpitNear && distance < 2 && angle < camera.EffectiveFov() / 2);

    const CockpitRect& screen = cabin.MainPanel;
    // From here on the measurements are in cabin coordinates, with Z ahead and Y up, so the mech's
    // pose has no part in them.
    const float ahead = screen.Centre.z - cabin.Eye.z, rise = screen.Centre.y - cabin.Eye.y;
    // The screen's centre needn't be level with the eye, so the upper and lower halves span
    // different angles. With a height of 1, a rise of 0.1 and 0.8 ahead, the top edge is 0.6 above
    // the eye (37 degrees) and the bottom edge 0.4 below it (27 degrees). The larger of the two
    // must stay under half the field of view, or an edge of the screen would be cut off.
    const float up = Degrees(std::atan2(rise + screen.Height / 2, ahead));
    const float down = Degrees(std::atan2(screen.Height / 2 - rise, ahead));
    const float side = Degrees(std::atan2(screen.Width / 2, ahead));
    CheckReport(checker,
                fmt::format("the screen fills the view: {:.0f} degrees up, {:.0f} down, {:.0f} to each side of the eye",
                            up, down, side),
                std::max(up, down) < tuning.CockpitFov / 2 && up > 25 && down > 15 && side > 35);
    CheckReport(checker,
                fmt::format("the monitor cockpit's near plane is {:.2f} m (set {:.2f})", ViewNearPlane(camera),
                            tuning.CockpitNear),
                IsNear(ViewNearPlane(camera), tuning.CockpitNear));
}

void CheckCabinFrame(Checker& checker, const CockpitView& view) {
    const XMMATRIX cabin = XMLoadFloat4x4(&view.Camera.Cabin);
    // Rows 0 to 2 are the cabin's axes in the world; row 3 is its position, which the eye check
    // below covers.
    const bool unit = std::ranges::all_of(
        std::array{0, 1, 2}, [&](int row) { return IsNear(XMVectorGetX(XMVector3Length(cabin.r[row])), 1); });
    // The triple product of the axes is 1 for a right-angled frame that keeps its handedness and
    // -1 for a mirrored one. With unit axes it also drops below 1 as soon as they are skewed, so
    // this one number tests for both.
    const float volume = XMVectorGetX(XMVector3Dot(XMVector3Cross(cabin.r[0], cabin.r[1]), cabin.r[2]));
    CheckReport(checker, "the cabin frame's axes are unit and it isn't mirrored",
                unit && volume > 0.99f && volume < 1.01f);
    CheckReport(checker, "the layout's eye through the cabin frame is the camera's eye",
                Length(view.FromCabin(StandardCockpitDimensions().Eye) - view.Camera.Position) < 0.001f);
}

// Carries the cell's eight corners into the world and asks for each to lie in one of the torso's
// boxes. Different corners may lie in different boxes, so a cell wider than the center torso can
// still pass. The range relies on the side torsos' indices running from CenterTorso up to
// RightTorso.
void CheckCell(Checker& checker, const CockpitView& view) {
    const CockpitDimensions& cabin = StandardCockpitDimensions();
    bool fits = true;
    for (const float x : {-0.5f, 0.5f})
        for (const float y : {0.0f, cabin.CabinSize.y})
            for (const float z : {cabin.BackZ, cabin.FrontZ})
                fits &= IsInSections(view.Mech.State(), view.FromCabin({x * cabin.CabinSize.x, y, z}),
                                     MechSection::CenterTorso, MechSection::RightTorso);
    CheckReport(checker,
                fmt::format("the cell ({:.1f} x {:.1f} x {:.1f} m) fits inside the torso's section boxes",
                            cabin.CabinSize.x, cabin.CabinSize.y, cabin.CabinSize.z),
                fits);
}

// ---- The cabin by itself ----

void CheckFurniture(Checker& checker, const CameraTuning& tuning) {
    const CockpitDimensions& cabin = StandardCockpitDimensions();
    const XMFLOAT3& eye = cabin.Eye;
    const auto& [leftStick, rightStick] = cabin.HandRests;
    const auto& [leftPedal, rightPedal] = cabin.Pedals;
    // Each face is tested against the eye, so a panel that is turned away from the pilot fails
    // even if its place is right.
    const bool proper = std::ranges::all_of(
        std::array{cabin.MainPanel, cabin.SidePanels[0], cabin.SidePanels[1], cabin.LowerConsole, cabin.OverheadPanel},
        [&](const CockpitRect& face) { return FacesPoint(face, eye); });
    CheckReport(checker, "the screens and consoles are proper rectangles facing the seat", proper);
    CheckReport(checker, "the side screens stand left and right of the main screen",
                cabin.SidePanels[0].Centre.x < -0.3f && cabin.SidePanels[1].Centre.x > 0.3f);
    CheckReport(checker, "the lower console and the sticks are below the eye, the overhead console and the lamp above",
                eye.y > std::max({cabin.LowerConsole.Centre.y, leftStick.Point.y, rightStick.Point.y}) &&
                    eye.y < std::min(cabin.OverheadPanel.Centre.y, cabin.DomeLight.Point.y));
    CheckReport(checker, "the pedals are on the floor ahead of the seat, the sticks left and right",
                std::max(leftPedal.Point.y, rightPedal.Point.y) < 0.3f && leftPedal.Point.z > cabin.Seat.z &&
                    leftStick.Point.x < 0 && rightStick.Point.x > 0);

    const CockpitRect& screen = cabin.MainPanel;
    // Both angles are measured downward from the eye's level, so the larger one is lower in the
    // view. A stick 0.5 below and 0.5 ahead of the eye is 45 degrees down; a screen edge 0.4 below
    // and 0.9 ahead is 24. The stick has to be past the edge, so that it doesn't cover the screen,
    // yet within half the field of view.
    const float stick = Degrees(std::atan2(eye.y - leftStick.Point.y, leftStick.Point.z - eye.z));
    const float edge = Degrees(std::atan2(eye.y - (screen.Centre.y - screen.Height / 2), screen.Centre.z - eye.z));
    CheckReport(checker,
                fmt::format("the sticks ({:.0f} degrees down) sit under the screen's bottom edge ({:.0f}) inside the "
                            "view",
                            stick, edge),
                stick > edge && stick < tuning.CockpitFov / 2);
    const XMFLOAT3 head{eye.x, eye.y + tuning.CockpitHeadUp, eye.z + tuning.CockpitHeadForward};
    // The head's reach around the seat eye: its scaled sway plus the full jolt, with 5 cm to
    // spare. The second test starts from the tuned head position and so adds only the jolt.
    // Raising one of these tunings can make this check fail without a change to the furniture.
    const float sway = tuning.CockpitHeadMotion * tuning.CockpitSway + tuning.CockpitJolt + 0.05f;
    CheckReport(checker,
                "nothing solid within the head's reach of the eye (the near plane never cuts the seat or the sticks)",
                !InsideCabinFurniture(eye, sway) && !InsideCabinFurniture(head, tuning.CockpitJolt + 0.05f));
}

void CheckInterior(Checker& checker) {
    const CockpitDimensions& cabin = StandardCockpitDimensions();
    GreyboxParts parts;
    std::vector<Engine::Light> lights;
    // With the identity as the cabin's frame the parts come out in cabin coordinates and can be
    // compared with the cell directly.
    BuildCockpitInterior(XMMatrixIdentity(), {.DisplaysLight = 1, .BusLight = 1}, parts, lights);
    const bool inside = std::ranges::all_of(parts, [&](const GreyboxPart& part) {
        // Row 3 of a part's matrix is its origin, so this tests where the parts are placed, not
        // how far they extend. The 0.1 m margin leaves room for parts mounted on the walls.
        const float x = part.World(3, 0), y = part.World(3, 1), z = part.World(3, 2);
        return std::abs(x) <= cabin.CabinSize.x / 2 + 0.1f && y >= -0.1f && y <= cabin.CabinSize.y + 0.1f &&
               z >= cabin.BackZ - 0.1f && z <= cabin.FrontZ + 0.1f;
    });
    CheckReport(checker,
                fmt::format("the interior is {} parts and {} lights, all within the cell", parts.size(), lights.size()),
                parts.size() >= 80 && lights.size() >= 2 && inside);
    CheckReport(checker, "the main screen faces the seat (its normal toward -Z) with U to the pilot's right",
                cabin.MainPanel.Normal().z < -0.99f && cabin.MainPanel.Right.x > 0.99f);
}

// ---- The view ----

void CheckLookAround(Checker& checker, const MechClass& cyclops, const CameraTuning& tuning) {
    CockpitView view(cyclops, tuning);
    ChaseCamera& camera = view.Camera;
    // Taken before the head turns, as the reference for the last check, which wants the eye back
    // in the seat.
    const XMFLOAT3 seat = camera.Position;
    camera.Look.Held = true;
    // Asks for far more than the limits, so what remains after the step is the limit itself.
    // Negative pitch looks up, which is why it is compared with -CockpitLookUp and the view must
    // then point above the horizon.
    camera.AddLook(200, -200);
    view.Step();
    CheckReport(checker,
                fmt::format("the look-around clamps to the interior's {:.0f} degrees each way and {:.0f} up (asked "
                            "200: got {:.0f} / {:.0f})",
                            tuning.CockpitLookYaw, tuning.CockpitLookUp, camera.Look.Yaw, camera.Look.Pitch),
                IsNear(camera.Look.Yaw, tuning.CockpitLookYaw) && IsNear(camera.Look.Pitch, -tuning.CockpitLookUp) &&
                    IsNear(camera.LookYawLimit(), tuning.CockpitLookYaw));
    const XMFLOAT3 forward = camera.Target - camera.Position;
    // Yaw 0 looks along +Z and grows toward +X, hence x before z. The angle is taken from the
    // drawn view, so it shows that the look reached the camera, while Follow.Yaw shows that it
    // didn't leak into the torso's heading.
    const float yaw = Degrees(std::atan2(forward.x, forward.z));
    CheckReport(checker,
                fmt::format("the view turned with the head ({:.0f} degrees) while the camera's own yaw stayed the "
                            "torso's ({:.0f})",
                            yaw, camera.Follow.Yaw),
                IsNear(yaw, tuning.CockpitLookYaw, 0.5f) && IsNear(camera.Follow.Yaw, 0) && forward.y > 0);
    // The pitch still stands at the upper limit here, so the request has to cross the whole range
    // before it meets the lower one.
    camera.AddLook(0, 400);
    view.Step();
    CheckReport(checker, fmt::format("and {:.0f} degrees down at most", camera.Look.Pitch),
                IsNear(camera.Look.Pitch, tuning.CockpitLookDown));

    // The head only has to be within 5 percent of each limit after these 120 steps: with a limit
    // of 100 degrees, less than 5 may be left.
    camera.Look.Held = false;
    view.Step(120);
    CheckReport(checker,
                fmt::format("released, the head is back near center after 1 s ({:.2f} degrees)", camera.Look.Yaw),
                std::abs(camera.Look.Yaw) < 0.05f * tuning.CockpitLookYaw &&
                    std::abs(camera.Look.Pitch) < 0.05f * tuning.CockpitLookDown);
    const float off = Length(camera.Position - seat);
    CheckReport(checker, fmt::format("and the eye is back in the seat ({:.3f} m off)", off), off < 0.01f);
}

void CheckPlainLook(Checker& checker, const MechClass& plain, const CameraTuning& tuning) {
    CockpitView view(plain, tuning);
    view.Camera.Look.Held = true;
    view.Camera.AddLook(200, 200);
    view.Step();
    // The plain view has one limit for yaw and pitch alike. Its head offset is compared with
    // exactly 0, as the eye mustn't move at all there.
    CheckReport(
        checker,
        fmt::format("a plain cockpit view keeps the {:.0f} degree cone and a fixed eye", tuning.CockpitLookCone),
        IsNear(view.Camera.Look.Yaw, tuning.CockpitLookCone) &&
            IsNear(view.Camera.Look.Pitch, tuning.CockpitLookCone) && Length(view.Camera.HeadOffset) == 0);
}

void CheckHitShake(Checker& checker, const MechClass& cyclops, const CameraTuning& tuning) {
    CockpitView view(cyclops, tuning);
    view.Camera.AddHitShake(1);
    view.Step();
    CheckReport(checker,
                fmt::format("a full hit shakes the cabin (shake {:.2f} the next frame)", view.Camera.Shake.Trauma),
                view.Camera.Shake.Trauma > 0.05f);
    // A camera that is never toggled stays in the chase view. It is updated once before the hit,
    // so the second update shows the effect of the hit alone.
    ChaseCamera chase;
    chase.Tuning = tuning;
    chase.Update(kCheckStep, view.Mech.State(), nullptr, 1);
    chase.AddHitShake(1);
    chase.Update(kCheckStep, view.Mech.State(), nullptr, 1);
    CheckReport(checker, "the same hit adds nothing to the chase cam", chase.Shake.Trauma == 0);
}

void CheckChaseAfterVisit(Checker& checker, const MechClass& cyclops, const CameraTuning& tuning) {
    const MechController mech = PlaceMech(cyclops, {3, 0, -2}, 25);
    // The first pass toggles into the cockpit and the second back out. Anything the cockpit leaves
    // behind, such as its near plane or the eye's position, would show as a difference from the
    // camera that stayed.
    ChaseCamera stayed, visited;
    stayed.Tuning = visited.Tuning = tuning;
    stayed.Update(kCheckStep, mech.State(), nullptr, 1);
    for (int visit = 0; visit < 2; ++visit) {
        visited.ToggleView();
        visited.Update(kCheckStep, mech.State(), nullptr, 1);
    }
    CheckReport(checker, "the Cyclops's chase cam is the same after a visit to the cockpit",
                Length(visited.Position - stayed.Position) < 0.001f &&
                    Length(visited.Target - stayed.Target) < 0.001f && IsNear(ViewNearPlane(visited), 0.3f) &&
                    !ShowsMonitorCockpit(visited));
    const XMFLOAT3 offset = stayed.Position - stayed.Anchor;
    // Comparing the horizontal distance as one length keeps the mech's 25 degree heading out of
    // it. With 18 behind and 2 to the right it is 18.11.
    CheckReport(checker, "the Cyclops's chase cam sits 18 m behind, 6 m above the cockpit (unchanged)",
                IsNear(std::hypot(offset.x, offset.z), std::hypot(tuning.Distance, tuning.RightOffset), 0.05f) &&
                    IsNear(offset.y, tuning.Height, 0.05f));
}

void CheckPlainEye(Checker& checker, const MechClass& plain, const CameraTuning& tuning) {
    const CockpitView view(plain, tuning);
    // The offset's Z can stand for the distance ahead because this mech isn't turned.
    // CockpitForward applies to a 12 m mech and scales with height, so a 9 m one gets three
    // quarters of it.
    const XMFLOAT3 ahead = view.Camera.Position - view.Camera.Anchor;
    CheckReport(checker,
                fmt::format("the plain cockpit view (an unknown unit): the eye {:.2f} m ahead of the cockpit at its "
                            "height, near plane {:.2f} m",
                            ahead.z, ViewNearPlane(view.Camera)),
                !ShowsMonitorCockpit(view.Camera) && IsNear(ahead.z, tuning.CockpitForward * plain.Height / 12) &&
                    IsNear(ahead.y, 0) && IsNear(ViewNearPlane(view.Camera), 0.3f));
}

} // namespace

int RunCockpitChecks(const CheckRun& run) {
    Checker checker{"Cockpit"};
    const MechClass cyclops = ClassOrDesign(run.Classes, "Cyclops"), plain = run.MediumAs(kPlainUnit);
    CheckKinds(checker, run, cyclops);
    // Const, so the suites that share it can't disturb each other's measurements.
    const CockpitView view(cyclops, run.Camera);
    CheckEyeInHull(checker, view);
    CheckScreenInView(checker, view);
    CheckCabinFrame(checker, view);
    CheckCell(checker, view);
    CheckFurniture(checker, run.Camera);
    CheckInterior(checker);

    CheckLookAround(checker, cyclops, run.Camera);
    CheckPlainLook(checker, plain, run.Camera);
    CheckHitShake(checker, cyclops, run.Camera);
    CheckChaseAfterVisit(checker, cyclops, run.Camera);
    CheckPlainEye(checker, plain, run.Camera);

    // The screen suite counts on its own, so its result must be added here or its failures would
    // be missing from both the log and the returned total.
    const int failures = checker.Failures + RunCockpitScreenChecks(run);
    LogGame("Cockpit: {} checks failed", failures);
    return failures;
}
