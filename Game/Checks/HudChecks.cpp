/*
 * Checks what the display tells the player: the lock, the marks of hits given and taken, the state
 * of the weapons, the panel layout and when the sight is hidden. RunHudChecks passes one
 * HudChecker through the groups, and its counts are the only state they share. Time is stepped by
 * hand, mostly frame by frame, so a duration is a number of frames times kFrame. Within a group
 * the order counts, since many checks go on from the state the one before left.
 */
#include "Checks/HudChecks.h"

#include "Checks/Checker.h"
#include "Checks/MechFixtures.h"

#include "Combat/HitMarkers.h"
#include "Combat/Targeting.h"
#include "Combat/WeaponState.h"
#include "Combat/WeaponSystem.h"
#include "Hud/HudLayout.h"
#include "Hud/ScreenReadouts.h"
#include "Mech/BodyGeometry.h"
#include "Mech/GameLog.h"
#include "Mech/MechPower.h"
#include "Mech/WorldCast.h"

#include "Physics/CollisionWorld.h"

using DirectX::XMFLOAT3;

namespace {

constexpr float kFrame = 1 / 60.0f;

/// Also counts what was right, for the suite's last line.
struct HudChecker : Checker {
    HudChecker() : Checker{"Hud"} {}
    void Expect(std::string_view label, bool ok) {
        CheckReport(*this, label, ok);
        Passes += ok;
    }
    int Passes = 0;
};

std::string FormatIdList(std::span<const int> ids) {
    std::string text;
    for (const int id : ids) text += fmt::format("{}{}", text.empty() ? "" : ", ", id);
    return text.empty() ? "none" : text;
}

// ---- The lock ------------------------------------------------------------------------------------------------------

std::vector<TargetContact> MakeLockTargets() {
    // Id, position, destroyed, visible. Apart from 1, 2 and 8, each contact fails one test: 3 is
    // behind, 4 at 1,600 m, 5 destroyed, 6 hidden, and 7 lies 60 degrees to the right. 8 passes at
    // 45 degrees and about 141 m, which puts it between 1 at 100 and 2 at 300.
    return {{1, {0, 8, 100}, false, true},      {2, {20, 8, 300}, false, true}, {3, {0, 8, -50}, false, true},
            {4, {0, 8, 1600}, false, true},     {5, {0, 8, 200}, true, true},   {6, {10, 8, 150}, false, false},
            {7, {173.2f, 8, 100}, false, true}, {8, {100, 8, 100}, false, true}};
}

void CheckLockKeys(HudChecker& checker) {
    const std::vector<TargetContact> targets = MakeLockTargets();
    const std::vector<int> ahead = VisibleContacts(targets, {}, 0);
    checker.Expect(
        fmt::format("lock: in front, nearest first: {} (1, 8, 2: not behind, past 1,500 m, destroyed, behind "
                    "cover or more than 50 degrees off the aim)",
                    FormatIdList(ahead)),
        ahead == std::vector{1, 8, 2});

    TargetSelection lock;
    // Presses go on from the lock the last one left. Over the order 1, 8, 2, a step of 1 goes
    // further out and -1 comes back, so from 1 a step of -1 wraps to 2.
    const auto press = [&](int step, float heading = 0) {
        CycleTarget(lock, targets, {}, heading, step);
        return lock.Id;
    };
    std::vector<int> taken;
    for (int i = 0; i < 4; ++i) taken.push_back(press(1));
    checker.Expect(
        fmt::format("lock: E four times: {} (the nearest, then further out, wrapping round)", FormatIdList(taken)),
        taken == std::vector{1, 8, 2, 1});
    const int back = press(-1);
    checker.Expect(fmt::format("lock: then R: {} (back the other way, wrapping)", back), back == 2);
    const int further = press(-1);
    checker.Expect(fmt::format("lock: R again: {}", further), further == 8);
    lock.Clear();
    checker.Expect("lock: R with nothing locked takes the nearest too", press(-1) == 1);
    lock.Clear();
    // At -90 each contact is at least 90 degrees off the aim. An empty list must not give a lock,
    // nor clear one that's held.
    checker.Expect("lock: nothing in front (aiming west): no lock taken", press(1, -90) == -1);
    lock.Select(1);
    checker.Expect("lock: nothing in front: E keeps the lock it has", press(1, -90) == 1);
}

void CheckLockHolds(HudChecker& checker) {
    std::vector<TargetContact> targets = MakeLockTargets();
    TargetSelection lock;
    // Steps KeepTarget and says whether 1 is still locked. No heading is passed, so the aim can't
    // make it drop the target.
    const auto keep = [&](int frames = 1) {
        for (int i = 0; i < frames; ++i) KeepTarget(lock, targets, {}, kFrame);
        return lock.Id == 1;
    };
    lock.Select(1);
    targets[0].Visible = false;
    checker.Expect("lock: kept behind cover and out of the cone", keep(60));
    targets[0].Destroyed = true;
    // Starts at one frame because the call to keep that ends the loop has stepped time as well.
    // The 10 s limit ends the loop if the lock is never dropped.
    float dropped = kFrame;
    while (keep() && dropped < 10) dropped += kFrame;
    checker.Expect(fmt::format("lock: a destroyed target is dropped after {:.2f} s (2 s)", dropped),
                   std::abs(dropped - 2) <= 2 * kFrame);
    // Visible and straight ahead again, so that only Destroyed can keep it off the list.
    targets[0].Visible = true;
    checker.Expect("lock: a destroyed target can't be locked again",
                   VisibleContacts(std::span(targets).first(1), {}, 0).empty());

    targets = MakeLockTargets();
    lock.Select(1);
    targets[0].Position.z = 1499;
    const bool near = keep();
    targets[0].Position.z = 1501;
    checker.Expect("lock: kept at 1,499 m, dropped past 1,500 m", near && !keep());
    lock.Select(1);
    targets.erase(targets.begin());
    checker.Expect("lock: dropped when the target is gone (a map change)", !keep());
}

// ---- Marks of hits -------------------------------------------------------------------------------------------------

void Run(HitMarkers& markers, int frames) {
    for (int i = 0; i < frames; ++i) markers.Update(kFrame);
}

void CheckSightMark(HudChecker& checker) {
    HitMarkers markers;
    markers.Mark(MechFacing::Side, 0);
    // 0.4 s, then 0.6 s in all: a tenth of a second on either side of the limit, so frame rounding
    // can't decide the result.
    Run(markers, 24);
    const bool shows = markers.Reticle.Active && markers.Reticle.Kind == MechFacing::Side;
    Run(markers, 12);
    checker.Expect("marker: a side hit shows on the reticle in the side colour for 0.5 s (there at 0.4 s, gone at 0.6 "
                   "s)",
                   shows && !markers.Reticle.Active);

    // One hit a frame for 60 frames, like a beam. The hits must renew the mark, or it would go out
    // halfway through the second.
    bool throughout = true;
    for (int i = 0; i < 60; ++i) {
        markers.Mark(MechFacing::Rear, 0);
        Run(markers, 1);
        throughout &= markers.Reticle.Active;
    }
    // One frame has already run since the last Mark, in the loop above. The tolerance of 0.025 s
    // is a frame and a half.
    float after = kFrame;
    while (markers.Reticle.Active && after < 5) {
        Run(markers, 1);
        after += kFrame;
    }
    checker.Expect(fmt::format("marker: up through a 1 s laser burn, gone {:.2f} s after its last hit (0.5 s)", after),
                   throughout && std::abs(after - 0.5f) <= 0.025f);

    // A second argument of 1 asks for the big mark, which the plain hit a frame later must not
    // shrink.
    markers.Mark(MechFacing::Front, 1);
    Run(markers, 1);
    markers.Mark(MechFacing::Front, 0);
    checker.Expect("marker: a section destroyed stays the big mark through the burn's next ticks",
                   markers.Reticle.Size != 0);
    Run(markers, 40);
    markers.Mark(MechFacing::Front, 0);
    checker.Expect("marker: ...and a new hit once it's gone is a plain one", markers.Reticle.Size == 0);
}

void CheckIncomingMarks(HudChecker& checker) {
    HitMarkers markers;
    markers.Add(MechFacing::Rear, 90);
    Run(markers, 114);
    const bool shows = markers.Incoming.size() == 1;
    Run(markers, 12);
    checker.Expect("incoming: shows for 2 s (there at 1.9 s, gone at 2.1 s)", shows && markers.Incoming.empty());

    // The list is empty here. The second hit is 15 degrees from the first and so takes over its
    // entry, with the age back at 0; the one at -100 is 155 degrees or more from both and gets its
    // own.
    markers.Add(MechFacing::Rear, 90);
    markers.Update(1);
    markers.Add(MechFacing::Side, 105);
    const bool refreshed =
        markers.Incoming.size() == 1 && markers.Incoming[0].Age == 0 && markers.Incoming[0].Kind == MechFacing::Side;
    markers.Add(MechFacing::Front, -100);
    checker.Expect("incoming: a hit within 20 degrees of one showing refreshes it (its facing too); another direction "
                   "adds one",
                   refreshed && markers.Incoming.size() == 2);
    // Eight directions, 45 degrees apart. 90 and -90 fall within 20 degrees of the two marks
    // already there, so without the limit eight would show.
    for (int bearing = -180; bearing < 180; bearing += 45) markers.Add(MechFacing::Front, static_cast<float>(bearing));
    checker.Expect(fmt::format("incoming: at most {} at once ({})", 6, markers.Incoming.size()),
                   markers.Incoming.size() == 6);

    HitMarkers west;
    // The shot comes from x = -100, a bearing of -90. The screen angle should be that less the
    // camera's yaw: -90 - 90 gives -180, the same direction as 180, hence the abs.
    west.AddShot(MechFacing::Front, {}, {-100, 0, 0});
    const auto onScreen = [&](float cameraYaw) { return west.Incoming[0].ScreenAngle(cameraYaw); };
    checker.Expect(fmt::format("incoming: a shot from the west, camera north: {:.0f} degrees (-90, left)", onScreen(0)),
                   IsNear(onScreen(0), -90, 0.01f));
    checker.Expect(fmt::format("incoming: camera east: {:.0f} (180, behind)", std::abs(onScreen(90))),
                   IsNear(std::abs(onScreen(90)), 180, 0.01f));
    checker.Expect("incoming: camera west: 0 (in front)", IsNear(onScreen(-90), 0, 0.01f));
}

void CheckStruckFacing(HudChecker& checker, const MechClass& mechClass) {
    const TargetMech mech(mechClass, {}, 0, 0);
    const XMFLOAT3 aim = TargetPoint(mech.Boxes, {});
    // Shoots level at the aim point's height, so only the bearing differs between the shots. The
    // ray may run 10 m past the aim point, with no world to stop it, and a miss gives -1, so that
    // the check fails.
    const auto facingFrom = [&](float x, float z) {
        const float length = std::hypot(aim.x - x, aim.z - z);
        const std::optional<Hit> hit = CastRay({x, aim.y, z}, {(aim.x - x) / length, 0, (aim.z - z) / length},
                                               length + 10, nullptr, {&mech.Target, 1});
        return hit ? hit->Facing : -1;
    };
    checker.Expect("incoming: a shot from in front hits your front armor", facingFrom(0, 200) == MechFacing::Front);
    checker.Expect("incoming: from the right, your side armor", facingFrom(200, 0) == MechFacing::Side);
    checker.Expect("incoming: from behind, your rear armor", facingFrom(0, -200) == MechFacing::Rear);
}

// ---- Weapons -------------------------------------------------------------------------------------------------------

/// A mech with a cannon in its right hand and a laser in its left.
struct WeaponRig {
    WeaponRig(const MechClass& mechClass, const WeaponDef& cannon, const WeaponDef& laser, float heat,
              const PowerSplit& split = {2, 2, 2}) {
        Mech.Reset(mechClass, {}, 0);
        Health.Reset(mechClass);
        Heat.Reset(mechClass);
        Heat.Heat = heat;
        Power.Reset(mechClass);
        Power.SetNow(split);
        Weapons.Heat = &Heat;
        Weapons.Power = &Power;
        Weapons.SetMounts({MakeMount(cannon, MechSection::RightArm, 1), MakeMount(laser, MechSection::LeftArm, 2)});
    }
    // Weapons holds pointers to this rig's Heat and Power; a copy's would still point at the first
    // rig.
    WeaponRig(const WeaponRig&) = delete;

    // Advances the weapons only. The heat doesn't cool and the mech doesn't move unless a check
    // calls their own Update, as the shutdown check does.
    void Step(const WeaponTriggers& triggers = {}, const XMFLOAT3& aim = {0, 8, 200}, const ShotWorld& world = {}) {
        Weapons.Update(kFrame, Mech, &Health, triggers, aim, world);
    }
    WeaponState StateOf(std::size_t mount) const {
        return WeaponStateOf(Weapons.Mounts[mount], &Health, Mech.State().Stance == MechStance::PoweredDown);
    }
    bool Is(WeaponState cannon, WeaponState laser) const { return StateOf(0) == cannon && StateOf(1) == laser; }
    std::string Readout() const {
        return fmt::format("cannon {}, laser {}", WeaponStateName(StateOf(0)), WeaponStateName(StateOf(1)));
    }

    MechController Mech;
    MechHealth Health;
    MechHeat Heat;
    MechPower Power;
    WeaponSystem Weapons;
};

void CheckWeaponHeat(HudChecker& checker, const MechClass& mechClass, const WeaponDef& cannon, const WeaponDef& laser) {
    using enum WeaponState;
    // A shot is refused if it would bring the heat to 100: 85 + 18 = 103 but 85 + 12 = 97; 75 + 18
    // = 93; 89 + 12 = 101.
    const struct {
        float Heat;
        const char* Label;
        WeaponState Cannon, Laser;
    } kCases[] = {{85, "weapons: heat 85: {} (the laser's 18 would reach 100, the cannon's 12 not)", Ready, TooHot},
                  {75, "weapons: heat 75: {}", Ready, Ready},
                  {89, "weapons: heat 89: {} (both would reach 100)", TooHot, TooHot}};
    for (const auto& [heat, label, first, second] : kCases) {
        WeaponRig rig(mechClass, cannon, laser, heat);
        rig.Step();
        checker.Expect(fmt::format(fmt::runtime(label), rig.Readout()), rig.Is(first, second));
    }
    // 80.5 + 18 = 98.5 leaves the laser ready at an even split. With four points in weapons its
    // shot must come out hotter by at least 1.5 to reach 100.
    WeaponRig even(mechClass, cannon, laser, 80.5f), heavy(mechClass, cannon, laser, 80.5f, {4, 1, 1});
    even.Step();
    heavy.Step();
    checker.Expect(fmt::format("weapons: heat 80.5: weapons 2: {}; weapons 4: {}", even.Readout(), heavy.Readout()),
                   even.StateOf(1) == Ready && heavy.StateOf(1) == TooHot);
}

void CheckWeaponReadouts(HudChecker& checker, const MechClass& mechClass) {
    using enum WeaponState;
    const std::optional<WeaponDef> cannon = LoadWeaponDef("Cannon"), laser = LoadWeaponDef("Laser");
    if (!cannon || !laser) return checker.Expect("weapons: the cannon and laser files load", false);

    WeaponRig rig(mechClass, *cannon, *laser, 0);
    rig.Step();
    checker.Expect(fmt::format("weapons: cold: {}", rig.Readout()), rig.Is(Ready, Ready));
    rig.Step({.Group1 = true, .Group2 = true});
    checker.Expect(fmt::format("weapons: both fired: {} (the beam burns 1 s)", rig.Readout()),
                   rig.Is(Reloading, Firing));
    // No trigger is held, so the beam has to finish by itself: after 1 s it stops and the laser
    // reloads, while the cannon is still reloading from its shot.
    for (float time = 0; time < 1.2f; time += kFrame) rig.Step();
    checker.Expect(fmt::format("weapons: 1.2 s later: {}", rig.Readout()), rig.Is(Reloading, Reloading));
    CheckWeaponHeat(checker, mechClass, *cannon, *laser);

    WeaponRig hot(mechClass, *cannon, *laser, 100);
    // Full heat has to shut the mech down before the weapons are asked: first the heat is updated,
    // then the mech, whose stance StateOf reads, then the weapons.
    hot.Heat.Update(hot.Mech, hot.Health, kFrame, false);
    hot.Mech.Update(kFrame, {}, {}, kOpenGround);
    hot.Step();
    checker.Expect(fmt::format("weapons: shut down: {}", hot.Readout()),
                   !hot.Heat.IsRunning() && hot.Is(ShutDown, ShutDown));

    // A copy with one round, so the first shot empties it and the loaded cannon stays as it is for
    // the rig after it.
    WeaponDef single = *cannon;
    single.Ammo = 1;
    WeaponRig spent(mechClass, single, *laser, 0);
    spent.Step({.Group1 = true});
    spent.Health.ApplyDamage(MechSection::LeftArm, MechFacing::Front, mechClass.ArmArmor + mechClass.ArmStructure,
                             DamageType::Ballistic);
    spent.Step();
    checker.Expect(fmt::format("weapons: no ammo, left arm gone: {}", spent.Readout()), spent.Is(Empty, Destroyed));

    WeaponRig blocked(mechClass, *cannon, *laser, 0);
    // Starts at the right arm, from where the wall is measured: it stands 5 to 6 m ahead. Only
    // then does aim move 200 m out, so the line to it runs through the wall.
    XMFLOAT3 aim = BodyPoint(blocked.Mech.State(), MechSection::RightArm);
    const Aabb wall{{-10, 0, aim.z + 5}, {10, 20, aim.z + 6}};
    Engine::CollisionWorld level;
    BuildBoxColliders(level, {&wall, 1});
    std::array<SectionBox, 9> boxes;
    blocked.Mech.State().SectionBoxes(boxes);
    ShotWorld world;
    world.Collision = &level;
    world.OwnBoxes = boxes;
    aim.z += 200;
    blocked.Step({}, aim, world);
    checker.Expect(fmt::format("weapons: a building 5 m in front: {}", blocked.Readout()),
                   blocked.Is(Blocked, Blocked));
}

// ---- Layout --------------------------------------------------------------------------------------------------------

bool Overlap(const Engine::UI::Rect& a, const Engine::UI::Rect& b) {
    // Edges that only touch don't overlap: a panel ending at 100 and one starting there may stand
    // side by side.
    return a.X < b.Right() && b.X < a.Right() && a.Y < b.Bottom() && b.Y < a.Bottom();
}

std::string FindLayoutProblems(const HudLayout& layout, float width, float height) {
    const struct {
        const char* Name;
        const Engine::UI::Rect& Rect;
    } kPanels[] = {{"power", layout.Power},       {"your doll", layout.Status},  {"heat", layout.Coolant},
                   {"throttle", layout.Throttle}, {"heading", layout.Legs},      {"power menu", layout.Routing},
                   {"weapons", layout.Weapons},   {"target doll", layout.Target}};
    std::string problems;
    for (std::size_t i = 0; i < std::size(kPanels); ++i) {
        const auto& [name, rect] = kPanels[i];
        if (rect.X < 0 || rect.Y < 0 || rect.Right() > width || rect.Bottom() > height || rect.Width <= 0 ||
            rect.Height <= 0)
            problems += fmt::format(" {} off the screen;", name);
        if (Overlap(rect, layout.Side)) problems += fmt::format(" {} under the damage log;", name);
        if (Overlap(rect, layout.Centre)) problems += fmt::format(" {} over the reticle's middle;", name);
        // Starting after i takes each pair once, 28 for the eight panels.
        for (std::size_t j = i + 1; j < std::size(kPanels); ++j) {
            // The heading and the power menu may share space. They are recognised by address,
            // which works because kPanels holds references into layout; heading comes first in the
            // list, so one order is enough.
            const bool mayOverlap = &rect == &layout.Legs && &kPanels[j].Rect == &layout.Routing;
            if (!mayOverlap && Overlap(rect, kPanels[j].Rect))
                problems += fmt::format(" {} over {};", name, kPanels[j].Name);
        }
    }
    if (layout.Side.Height < 200) problems += fmt::format(" the damage log has only {:.0f} px;", layout.Side.Height);
    return problems;
}

void CheckHudLayout(HudChecker& checker) {
    constexpr std::array<float, 3> kScreens[] = {
        {1600, 900, 1},  {1600, 900, 1.5f}, {1280, 720, 1},  {1280, 720, 2},  {1920, 1080, 1}, {1920, 1080, 1.5f},
        {2560, 1440, 1}, {3440, 1440, 1},   {3840, 2160, 1}, {3840, 2160, 2}, {5120, 2160, 1}, {5120, 2160, 1.5f}};
    for (const auto& [width, height, dpi] : kScreens) {
        // The larger of what the DPI asks for and what fits the screen, measured against
        // 1920x1080: 1280x720 at 2 gives max(1.5, 0.67) = 1.5, 3440x1440 at 1 gives max(0.75,
        // 1.33) = 1.33.
        const float wanted = std::clamp(std::max(0.75f * dpi, std::min(height / 1080, width / 1920)), 0.35f, 8.0f);
        const HudLayout layout = ComputeHudLayout(width, height, wanted);
        const std::string problems = FindLayoutProblems(layout, width, height);
        checker.Expect(
            fmt::format("layout at {:.0f}x{:.0f}, {:.0f}% DPI (HUD scale {:.2f}): every panel on screen, none "
                        "overlapping, the damage log ({:.0f} px tall) and the hit indicators' ring clear{}",
                        width, height, dpi * 100, layout.Scale, layout.Side.Height,
                        problems.empty() ? "" : ":" + problems),
            problems.empty());
    }
}

} // namespace

int RunHudChecks(const CheckRun& run) {
    const MechClass mechClass = run.Medium();
    HudChecker checker;
    CheckLockKeys(checker);
    CheckLockHolds(checker);
    CheckSightMark(checker);
    CheckIncomingMarks(checker);
    CheckStruckFacing(checker, mechClass);
    CheckWeaponReadouts(checker, mechClass);
    CheckHudLayout(checker);

    // Everything but the hatch keeps its default, so the hatch alone decides. The values tried lie
    // on either side of 0.02: 0 and 0.01 must show the sight, 0.05 and up must hide it.
    const auto hides = [](float hatch) { return !ScreenReadouts{.HatchOpen = hatch}.ShowsSight(); };
    checker.Expect(fmt::format("hatch open (from {:.2f}, as its screens swing away, to fully open): no reticle, torso "
                               "ring, lock or target box, in either view",
                               0.02f),
                   hides(0.05f) && hides(0.25f) && hides(0.5f) && hides(1));
    checker.Expect("hatch shut (or just cracked, 0.01): the sight and the lock are drawn; a lost camera still hides "
                   "them",
                   !hides(0) && !hides(0.01f) && !ScreenReadouts{.ViewLost = true}.ShowsSight());
    LogGame("Hud checks: {} pass, {} fail", checker.Passes, checker.Failures);
    return checker.Failures;
}
