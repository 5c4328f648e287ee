/*
 * Checks where a mech's cameras can see and what that means for sensors, locks and camera
 * switching. The run goes from the layouts as data to the geometry of sight, and from there to
 * locks, which take the sight results as input. A LookOut joins a placed mech to its cockpit and
 * section boxes; one Cyclops is shared, read only, by several checks. Damage to cameras is kept in
 * a separate CameraHealth for each check, so no loss carries over to another.
 */
#include "Checks/ClassFixtures.h"
#include "Checks/ScreenChecks.h"

#include "Cockpit/CockpitShell.h"
#include "Combat/KyrellLock.h"
#include "Combat/Sensors.h"
#include "Controls/ChaseCamera.h"
#include "Factions/FactionBook.h"
#include "Mech/CameraHealth.h"
#include "Mech/Loadout.h"

#include <algorithm>
#include <cmath>
#include <set>

using DirectX::XMFLOAT3;

namespace {

// Bearing 0 is +Z and positive bearings turn towards +X, the mech's right. The height is taken
// from the ground, not from the mech's eye.
XMFLOAT3 PointAtBearing(float bearing, float distance, float height) {
    const GroundVector way = ForwardOf(bearing) * distance;
    return {way.X, height, way.Z};
}

/// A mech at rest that looks out through its cameras.
struct LookOut {
    // The boxes are a snapshot of the pose after placing. If the mech were moved later they would
    // have to be filled again before See is called.
    explicit LookOut(const MechClass& mechClass) : Cockpit(CockpitFor(mechClass.Name)), Mech(PlaceMech(mechClass)) {
        Mech.State().SectionBoxes(Boxes);
    }
    // Without camera health the damage states play no part and only the geometry decides.
    CameraVisibility See(const XMFLOAT3& point, const CameraHealth* cameras = nullptr) const {
        return WhichCameraSees(Mech.State(), Cockpit, Boxes, point, cameras);
    }

    const CockpitDef& Cockpit;
    MechController Mech;
    std::array<SectionBox, 9> Boxes;
};

void CheckLayout(Checker& checks, const MechClass& mechClass) {
    const CockpitDef& cockpit = CockpitFor(mechClass.Name);
    std::set<std::string> ids;
    bool sound = !cockpit.Cameras.empty() && cockpit.Layout != "plain";
    for (const CockpitCamera& camera : cockpit.Cameras) {
        // The set drops duplicates, so its size equals the number of cameras only when the ids are
        // unique: five cameras with two called "rear" give four ids.
        ids.insert(camera.Id);
        sound &= camera.FovH > 0 && camera.FovV > 0 && camera.RefreshHz > 0 && camera.Health > 0;
    }
    const auto count = [&](CameraRole role) { return std::ranges::count(cockpit.Cameras, role, &CockpitCamera::Role); };
    CheckReport(checks,
                fmt::format("{}'s layout '{}' ({} cockpit): {} cameras, unique ids, {} main, {} emergency",
                            mechClass.Name, cockpit.Layout, CockpitKindName(cockpit.Kind), cockpit.Cameras.size(),
                            count(CameraRole::Main), count(CameraRole::Emergency)),
                sound && ids.size() == cockpit.Cameras.size() && count(CameraRole::Main) >= 1 &&
                    count(CameraRole::Emergency) == 1);

    // Writes the cockpit out and reads it back, which shows up a field that one side handles and
    // the other forgets. Numbers may lose their last digits on the way and are compared with a
    // tolerance. A camera gained or lost fails too, as the lists must have the same length.
    const CockpitDef copy = ReadCockpit(WriteCockpit(cockpit), mechClass.Name);
    const auto same = [](const CockpitCamera& a, const CockpitCamera& b) {
        const auto near = [](float x, float y) { return std::abs(x - y) < 1e-4f; };
        return a.Id == b.Id && a.Role == b.Role && a.Section == b.Section && a.Color == b.Color &&
               a.Direct == b.Direct && near(a.Yaw, b.Yaw) && near(a.FovH, b.FovH) && near(a.RefreshHz, b.RefreshHz) &&
               near(a.LowestPitch(), b.LowestPitch());
    };
    CheckReport(checks, fmt::format("{}'s cameras survive a round trip through the cockpit file", mechClass.Name),
                copy.Layout == cockpit.Layout && copy.Kind == cockpit.Kind &&
                    std::ranges::equal(copy.Cameras, cockpit.Cameras, same));
}

void CheckSignatures(Checker& checks) {
    FactionBook book;
    // Without factions the loop would report nothing and look like a pass, so a failed load is
    // reported as a failure of its own.
    if (!book.LoadFactions()) return CheckReport(checks, "the faction book loads", false);
    for (const Faction& faction : book.Factions)
        CheckReport(checks,
                    fmt::format("{}'s camera layout '{}' is a signature unit's", faction.Name, faction.CameraLayout),
                    std::ranges::any_of(faction.Signature, [&](const std::string& unit) {
                        return CockpitFor(unit).Layout == faction.CameraLayout;
                    }));
}

void CheckSights(Checker& checks, std::span<const MechClass> classes) {
    // The six answers of a row, the view names and the points below run in the same order; a
    // change to one has to be made in all three.
    struct Row {
        const char* Unit;
        std::array<bool, 6> Seen;
    };
    constexpr Row kRows[] = {
        {"Cyclops", {true, false, true, true, false, true}}, {"Paragon", {true, true, true, true, true, true}},
        {"Warden", {true, true, false, false, true, true}},  {"Bulwark", {true, false, false, false, false, false}},
        {"Light", {true, true, true, true, false, true}},    {"Medium", {true, false, true, true, true, false}},
        {"Heavy", {true, false, false, false, true, false}}};
    constexpr const char* kViews[] = {"front", "low front at 10 m", "left side", "right side",
                                      "rear",  "30 deg up at 40 m"};
    for (const auto& [unit, expected] : kRows) {
        const auto mechClass = std::ranges::find(classes, unit, &MechClass::Name);
        // A unit that isn't in the roster is passed over without a failure.
        if (mechClass == classes.end()) continue;
        const LookOut look(*mechClass);
        // The last point lies 30 degrees above the eye, which sits at 0.92 of the height. For a
        // mech of 10 m that is 23.1 + 9.2 = 32.3 m up at 40 m.
        const float h = mechClass->Height, up = std::tan(30 * kRadiansPerDegree) * 40 + 0.92f * h;
        const XMFLOAT3 points[] = {PointAtBearing(0, 100, 0.6f * h),   PointAtBearing(0, 10, 1.5f),
                                   PointAtBearing(-80, 100, 0.6f * h), PointAtBearing(80, 100, 0.6f * h),
                                   PointAtBearing(180, 100, 0.6f * h), PointAtBearing(0, 40, up)};
        std::string text;
        bool right = true;
        for (std::size_t i = 0; i < expected.size(); ++i) {
            const CameraVisibility sight = look.See(points[i]);
            // Goes through all six views even after a mismatch, so the report shows the whole row.
            // Only seen or not seen is compared; whether it is a slow feed appears in the text
            // alone.
            right &= sight.Seen == expected[i];
            // The camera index means something only when the point is seen, so it isn't used
            // otherwise.
            const std::string first =
                sight.Seen ? look.Cockpit.Cameras[static_cast<std::size_t>(sight.FirstCamera)].Id : std::string("hull");
            text += fmt::format("{}{} {}{}", i ? ", " : "", kViews[i],
                                !sight.Seen             ? "blind"
                                : sight.OnlySlowCameras ? "feed"
                                                        : "seen",
                                sight.Seen || sight.HiddenByHull ? fmt::format(" ({})", first) : "");
        }
        CheckReport(checks, fmt::format("{}: {}", unit, text), right);
    }
}

void CheckHull(Checker& checks, const LookOut& cyclops) {
    const XMFLOAT3 lens = ProjectIntoCamera(cyclops.Mech.State(), cyclops.Cockpit.Cameras.front(), cyclops.Boxes);
    CockpitDef test;
    // Borrows a real camera for the fields the test doesn't set: the second if there is one, else
    // the first. The cockpit needs at least one camera.
    test.Cameras = {cyclops.Cockpit.Cameras[std::min<std::size_t>(1, cyclops.Cockpit.Cameras.size() - 1)]};
    CockpitCamera& camera = test.Cameras.front();
    camera.Section = MechSection::LeftTorso;
    camera.Mount = "chest";
    camera.Pitch = 0;
    // A narrow view makes sure that only a point along the camera's own axis is tested.
    camera.FovH = camera.FovV = 40;
    // The camera is a reference into the test cockpit, so turning it here changes what
    // WhichCameraSees gets. The point starts at the lens and moves 50 m sideways, which keeps it
    // at the middle of the view; if it's hidden, the hull must be the reason.
    const auto look = [&](float yaw) {
        camera.Yaw = yaw;
        XMFLOAT3 point = ProjectIntoCamera(cyclops.Mech.State(), camera, cyclops.Boxes);
        point.x += yaw > 0 ? 50 : -50;
        return WhichCameraSees(cyclops.Mech.State(), test, cyclops.Boxes, point);
    };
    const CameraVisibility outward = look(-90), across = look(90);
    CheckReport(
        checks,
        fmt::format("self-occlusion: a left-torso camera sees 50 m out to its left ({}); looking across the body, "
                    "50 m to the right is hidden by the hull ({})",
                    outward.Seen, across.HiddenByHull),
        outward.Seen && !outward.HiddenByHull && across.HiddenByHull && !across.Seen);
    // The mech stands at the origin facing +Z, so the lens's own coordinates are its height and
    // its distance ahead of the feet.
    CheckReport(
        checks,
        fmt::format("the mono-eye's lens sits on the head ({:.2f} m up, {:.2f} m ahead of the feet)", lens.y, lens.z),
        lens.y > 0.7f * cyclops.Mech.State().CurrentHeight() && lens.z > 0);
}

void CheckCoverage(Checker& checks) {
    const CockpitDef& cockpit = CockpitFor("Paragon");
    // CameraCovering gives an index, or -1 when no camera covers the direction.
    const auto covered = [&](float yaw, float pitch = 0, const CameraHealth* cameras = nullptr) {
        return cockpit.CameraCovering(yaw, pitch, cameras) >= 0;
    };
    const std::vector<float> seams = CameraSeams(cockpit);
    // A seam must be blind itself but seen again 2 degrees further on, which shows both that the
    // gap is there and that it is narrow. A layout without seams fails.
    CheckReport(checks, fmt::format("the Paragon's {} seams are 1-degree dead wedges", seams.size()),
                !seams.empty() &&
                    std::ranges::all_of(seams, [&](float seam) { return !covered(seam) && covered(seam + 2); }));
    CheckReport(checks, "the Paragon's floor under the seat (-60) is blind, +65 seen",
                !covered(0, -60) && covered(0, 65));
    CameraHealth cameras;
    cameras.Reset(cockpit);
    // Far more damage than the camera can take, so it is lost at one blow.
    cameras.Damage("rear", 1000);
    CheckReport(
        checks,
        "a lost camera blacks out its segment: the Paragon's rear is blind with its rear camera lost, the front "
        "still seen",
        !covered(180, 0, &cameras) && covered(0, 0, &cameras) && cameras.StateOf("rear") == CameraState::Lost);
}

void CheckStates(Checker& checks, const LookOut& cyclops) {
    CameraHealth cameras;
    cameras.Reset(cyclops.Cockpit);
    // 20 of 40 leaves half, which is under the 60% limit but still working.
    cameras.Damage("main", 20);
    const bool degraded = cameras.StateOf("main") == CameraState::Degraded;
    // Looks 26 degrees down, where the main camera doesn't reach but the chest camera does. While
    // the mono-eye is merely degraded the answer must be -1, so the emergency camera isn't counted
    // too early.
    const int before = cyclops.Cockpit.CameraCovering(0, -26, &cameras);
    cameras.SetHealth("main", 0);
    const int after = cyclops.Cockpit.CameraCovering(0, -26, &cameras);
    CheckReport(checks,
                fmt::format("camera states: 20 damage of 40 degrades the mono-eye, 0 loses it; the chest camera counts "
                            "only then (before {}, after {})",
                            before, after),
                degraded && before == -1 && after >= 0 &&
                    cyclops.Cockpit.Cameras[static_cast<std::size_t>(after)].Role == CameraRole::Emergency);
    const CameraVisibility sight = cyclops.See(PointAtBearing(0, 100, 7), &cameras);
    CheckReport(checks, "with the mono-eye lost, ahead is seen through the emergency camera: slow, not lockable",
                sight.Seen && sight.OnlySlowCameras && !sight.SeenOnMain);
}

// ---- Sensors and locks through the cameras ----

struct LockTrial {
    // Looks once, when it is made, and turns the result into a contact: seen by some camera makes
    // it covered, seen on a main camera makes it lockable. Later changes are made to the contact
    // by hand. The LookOut is held by reference and must outlive the trial.
    LockTrial(const LookOut& look, int id, const XMFLOAT3& point, float heading, float pitch) : Look(look) {
        const CameraVisibility sight = look.See(point);
        Contact.Id = id;
        // Ids start at 100, so 100 becomes "DUMMY 1".
        Contact.Label = fmt::format("DUMMY {}", id - 99);
        Contact.Position = point;
        Contact.InSight = Contact.Covered = sight.Seen;
        Contact.Lockable = sight.SeenOnMain;
        Heading = heading;
        Pitch = pitch;
    }
    // The lock state is kept between calls, so 30 frames here are half a second of aiming that a
    // later call carries on from.
    void Step(int frames = 1) {
        const float eye = 0.92f * Look.Mech.State().CurrentHeight();
        for (int i = 0; i < frames; ++i)
            UpdateKyrellLock(State,
                             {.Dt = 1.0f / 60,
                              .Eye = {0, eye, 0},
                              .Position = {},
                              .SightHeading = Heading,
                              .SightPitch = Pitch,
                              .StandingStill = true,
                              .Contacts = {&Contact, 1},
                              .Mounts = Mounts},
                             Tuning);
    }

    const LookOut& Look;
    std::vector<WeaponMount> Mounts = DefaultLoadout();
    KyrellLockTuning Tuning = KyrellLockTuning::Defaults(0);
    LockContact Contact;
    KyrellLockState State;
    float Heading, Pitch;
};

// Radar only, with what the cameras see passed in as a flag, so the sensor's answer can be told
// apart from sight.
SensorResult SenseAt(int id, float distance, bool seen) {
    SensorHead radar;
    radar.Mode = SensorMode::Radar;
    return Sense({.Id = id, .Distance = distance, .Visible = seen}, radar, {});
}

void CheckLocks(Checker& checks, const LookOut& cyclops) {
    const float eye = 0.92f * cyclops.Mech.State().CurrentHeight();
    // Aims the sight right at the dummy, so that a missing lock comes from the missing sight and
    // not from poor aim. The angle is positive for a point below the eye: with the eye at 11 m it
    // is atan2(9.5, 6), about 58 degrees.
    LockTrial feet(cyclops, 100, PointAtBearing(0, 6, 1.5f), 0, std::atan2(eye - 1.5f, 6.0f) * kDegreesPerRadian);
    const bool seen = feet.Contact.InSight, onRadar = SenseAt(100, 6, seen).Detected && !seen;
    feet.Contact.OnSensor = onRadar;
    feet.Step(30);
    CheckReport(checks,
                fmt::format("a dummy at the Cyclops's feet (6 m ahead): on radar {}, seen {}, locked {}", onRadar, seen,
                            feet.State.HasTarget()),
                onRadar && !seen && !feet.State.HasTarget());

    const bool behind = cyclops.See(PointAtBearing(180, 120, 7)).Seen;
    const SensorResult sensed = SenseAt(101, 120, behind);
    CheckReport(checks,
                fmt::format("a dummy behind the Cyclops is sensors only (seen {}, on radar {}, identified {})", behind,
                            sensed.Detected, sensed.Identified),
                !behind && sensed.Detected && sensed.Identified);

    const XMFLOAT3 flankPoint = PointAtBearing(80, 150, 7);
    const CameraVisibility flankSight = cyclops.See(flankPoint);
    // The sight is turned to the same 80 degrees as the dummy. It is aimed at and seen, so only
    // the lack of a main camera can refuse the lock.
    LockTrial flank(cyclops, 102, flankPoint, 80, 0);
    flank.Step(30);
    CheckReport(checks,
                fmt::format("a dummy on the right flank feed: seen {}, slow feed {}, main camera {}, locked {}",
                            flankSight.Seen, flankSight.OnlySlowCameras, flankSight.SeenOnMain,
                            flank.State.HasTarget()),
                flankSight.Seen && flankSight.OnlySlowCameras && !flankSight.SeenOnMain && !flank.State.HasTarget());

    LockTrial leaving(cyclops, 103, PointAtBearing(0, 200, 7), 0, 0);
    // Set by hand, so the trial begins with a lock whatever the cameras would say.
    leaving.Contact.InSight = leaving.Contact.Covered = leaving.Contact.Lockable = true;
    leaving.Step();
    const bool locked = leaving.State.HasTarget();
    // All sight goes at once and only the radar contact stays, which is the case the hold time is
    // for.
    leaving.Contact.InSight = leaving.Contact.Covered = leaving.Contact.Lockable = false;
    leaving.Contact.OnSensor = true;
    float time = 0;
    // Counts the frames until the lock drops, for 5 s at most. The result may be off by two
    // frames, and a lock that never took fails the check as well.
    for (; leaving.State.HasTarget() && time < 5; time += 1.0f / 60) leaving.Step();
    const float hold = leaving.Tuning.LockHoldOutOfCoverage;
    CheckReport(checks,
                fmt::format("a lock out of coverage (on radar) is lost after {:.2f} s (lockHoldOutOfCoverage {:.1f})",
                            time, hold),
                locked && std::abs(time - hold) <= 1.0f / 30);
}

void CheckSwitching(Checker& checks, const LookOut& medium, const CameraTuning& tuning) {
    const std::vector<CockpitCamera>& cameras = medium.Cockpit.Cameras;
    // Each view starts with no camera selected, so the steps below can be counted from a known
    // place.
    const auto makeView = [&] {
        ChaseCamera view;
        view.Tuning = tuning;
        view.ToggleView();
        return view;
    };
    ChaseCamera view = makeView();
    std::vector<std::string> labels;
    // One step for each camera goes once round and ends where it began, with none selected. The
    // first step leads to the second camera, so the third label belongs to CAM 4.
    for (std::size_t i = 0; i < cameras.size(); ++i) {
        view.CycleCockpitCamera(cameras, 1, {});
        labels.push_back(FormatCameraLabel(view, cameras));
    }
    const bool round = view.SelectedCamera < 0 && labels.size() >= 4 && labels[2] == "CAM 4 - REAR";
    // Three more steps reach the rear camera again. The mech faces +Z, so looking back puts the
    // target at a smaller z than the camera.
    for (int i = 0; i < 3; ++i) view.CycleCockpitCamera(cameras, 1, {});
    view.Update(1.0f / 60, medium.Mech.State(), nullptr, 0);
    const bool back = view.Target.z < view.Position.z - 10;

    CameraHealth health;
    health.Reset(medium.Cockpit);
    health.SetHealth("side-left", 0);
    ChaseCamera skipping = makeView();
    // The predicate tells the view which cameras to pass over. With the left one lost, a single
    // step has to land on CAM 3.
    skipping.CycleCockpitCamera(cameras, 1, [&](const CockpitCamera& camera) { return health.IsLost(camera); });
    const std::string skipped = FormatCameraLabel(skipping, cameras);
    // Ends at the last label but one, because the last is the return to the start.
    const std::string list = labels.size() < 2 ? std::string() : labels.front() + " .. " + labels[labels.size() - 2];
    CheckReport(checks,
                fmt::format("camera switching: {}; the rear camera's view looks back {}; a lost camera is skipped ({})",
                            list, back, skipped),
                round && back && skipped == "CAM 3 - RIGHT");
}

void CheckInterior(Checker& checks, const MechClass& mechClass) {
    const CockpitDef& cockpit = CockpitFor(mechClass.Name);
    GreyboxParts parts;
    BuildShell(cockpit, DirectX::XMMatrixIdentity(), {}, {}, {}, parts);
    // Plain and monitor cockpits must build no parts at all, the other kinds at least one. The
    // comparison below holds in just these two cases, so an unexpected interior fails as surely as
    // a missing one.
    const bool hasShell = cockpit.Kind != CockpitKind::Plain && cockpit.Kind != CockpitKind::Monitor;
    CheckReport(checks,
                fmt::format("{}'s {} interior: {} parts", mechClass.Name, CockpitKindName(cockpit.Kind), parts.size()),
                hasShell != parts.empty());
}

} // namespace

int RunCamerasChecks(const CheckRun& run) {
    Checker checks{"Cameras"};
    for (const MechClass& mechClass : run.Classes) CheckLayout(checks, mechClass);
    CheckSignatures(checks);
    CheckSights(checks, run.Classes);
    // Built once, since the checks that take it only read it.
    const LookOut cyclops(ClassOrDesign(run.Classes, "Cyclops"));
    CheckHull(checks, cyclops);
    CheckCoverage(checks);
    CheckStates(checks, cyclops);
    CheckLocks(checks, cyclops);
    CheckEnemySight(checks, ClassOrDesign(run.Classes, "Heavy"), run.Medium());
    CheckSwitching(checks, LookOut(run.Medium()), run.Camera);
    for (const MechClass& mechClass : run.Classes) CheckInterior(checks, mechClass);
    return checks.Failures;
}
