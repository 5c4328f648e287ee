/*
 * Steps a simulated sight past a few contacts and reads the lock that results: how it is taken,
 * kept, broken, cycled, and how its circle widens and shrinks. Each scene builds its own LockRig,
 * changes the heading, the contacts or the buttons, steps, and looks at rig.State. Within a scene
 * the order counts, because a step starts from the lock the one before left behind.
 * CheckKyrellLock tests the range by itself first, runs the four scenes, and ends with the weapon
 * system's spread scale.
 */
#include "Checks/TargetingFixtures.h"

#include "Combat/Sensors.h"
#include "Combat/WeaponSystem.h"

namespace {

// Works on its own copy, so the scene's tuning stays as it was. With the flag the 1,200 m range
// becomes 300 m, which is why 400 m fails and 250 m locks further down.
KyrellLockTuning WithKfScale(KyrellLockTuning tuning) {
    tuning.KfScaleRanges = 1;
    return tuning;
}

/// One enemy, first near the sight, then out of sight, on a sensor and in smoke.
void CheckHoldingOn(Checker& checker, const TargetingScene& scene) {
    const KyrellLockTuning& tuning = scene.Faithful;
    LockRig rig(scene.Kit.Guns(), {MakeLockContact(kFirstEnemyId, 400, 0, "ENEMY MECH")});
    const KyrellLockState& lock = rig.State;
    // A reference into the rig: changing its flags changes what the next step sees.
    LockContact& enemy = rig.Contact();

    rig.AimAt(enemy);
    // 5 degrees off must give neither a lock nor a candidate; taking 3 back leaves 2, which is
    // close enough.
    rig.Heading += 5;
    rig.Step(tuning);
    const bool missed = !lock.HasTarget() && !lock.Candidate;
    rig.Heading -= 3;
    rig.Step(tuning);
    CheckReport(checker,
                fmt::format("the sight 5 deg off a visible enemy at 400 m doesn't lock; 2 deg off it locks (locked {}, "
                            "{:.0f} m)",
                            lock.HasTarget(), lock.Distance),
                missed && lock.TargetId == kFirstEnemyId && lock.InSight && IsNear(lock.Distance, 400, 0.5f));
    CheckReport(checker, "the lock starts the circle at 3x", IsNear(lock.CircleSpread, 3, 0.0001f));

    // Taking a lock needs the sight near the target, keeping it doesn't: here the sight ends up 62
    // degrees off for 3 s.
    rig.Heading += 60;
    rig.Run(tuning, 3);
    CheckReport(checker, "the lock holds with the sight 60 deg away while the target is in sight",
                lock.HasTarget() && lock.InSight);

    enemy.InSight = false;
    // Two looks close around the limit, 0.05 s before it and 0.05 s after: for a limit of 1 s, at
    // 0.95 s and 1.05 s. The same pattern serves for smoke and wreck below.
    rig.Run(tuning, tuning.LockBreakSeconds - 0.05f);
    const bool held = lock.HasTarget() && !lock.InSight && lock.OutOfSightSeconds > 0.5f;
    rig.Run(tuning, 0.1f);
    CheckReport(checker, fmt::format("out of sight the lock holds for {:.1f} s, then breaks", tuning.LockBreakSeconds),
                held && !lock.HasTarget());

    // The enemy is still out of sight here, so the sensor alone must not give a lock. It has to be
    // seen for one step first; after that the sensor keeps the lock.
    enemy.OnSensor = true;
    rig.AimAt(enemy);
    rig.Step(tuning);
    const bool unseen = !lock.HasTarget();
    enemy.InSight = true;
    rig.Step(tuning);
    enemy.InSight = false;
    rig.Run(tuning, 3);
    // lock.InSight stays true although enemy.InSight is false: for a lock already held, the sensor
    // counts as sight.
    CheckReport(checker,
                "an unseen target can't be acquired, but one on a sensor (#121 hook) keeps its lock out of sight",
                unseen && lock.HasTarget() && lock.InSight);

    // The sensor flag is still set from above, so the smoke has to break the lock against both
    // sight and sensor.
    enemy.InSight = enemy.InSmoke = true;
    rig.Run(tuning, tuning.LockBreakSeconds - 0.05f);
    const bool heldInSmoke = lock.HasTarget();
    rig.Run(tuning, 0.1f);
    CheckReport(checker, "in smoke (#121 hook) the lock breaks after the same second",
                heldInSmoke && !lock.HasTarget());

    // The first point is about 21 m from the middle of the live cloud, the second 40 m. The third
    // is the exact centre of the cloud whose last value is 0, so only its being spent can leave it
    // uncovered.
    const std::array clouds{SmokeCloud{{100, 0, 100}, 30, 10}, SmokeCloud{{-500, 0, 0}, 30, 0}};
    CheckReport(checker, "a smoke cloud covers its radius (30 m) and no more, and a spent one nothing",
                SmokeCoversPoint({120, 5, 100}, clouds) && !SmokeCoversPoint({140, 0, 100}, clouds) &&
                    !SmokeCoversPoint({-500, 0, 0}, clouds));
}

// Separates being sighted from being locked: a contact beyond the range shows up as the candidate
// but doesn't become the target.
void CheckRangeAndKill(Checker& checker, const TargetingScene& scene) {
    const KyrellLockTuning& tuning = scene.Faithful;
    LockRig rig(scene.Kit.Guns(), {MakeLockContact(kFirstEnemyId, 1300, 0, "ENEMY MECH")});
    const KyrellLockState& lock = rig.State;
    rig.AimAt(rig.Contact());
    rig.Step(tuning);
    CheckReport(checker,
                fmt::format("an enemy at 1,300 m (past the cannon's 1,200) is sighted ({}, {:.0f} m, out of range) but "
                            "not locked",
                            lock.Candidate ? lock.Candidate->Label : "none", lock.CandidateDistance),
                !lock.HasTarget() && lock.Candidate && lock.Candidate->Id == kFirstEnemyId && !lock.CandidateInRange);

    const KyrellLockTuning kfScale = WithKfScale(tuning);
    // Replaces the contact under the same id, aims at it and takes one step with the scale on.
    const auto meetAt = [&](float distance) {
        rig.Contact() = MakeLockContact(kFirstEnemyId, distance, 0, "ENEMY");
        rig.AimAt(rig.Contact());
        rig.Step(kfScale);
    };
    // The far distance has to come first: a lock from 250 m would make the test for no target at
    // 400 m meaningless.
    meetAt(400);
    const bool tooFar = !lock.HasTarget() && lock.Candidate && !lock.CandidateInRange;
    meetAt(250);
    CheckReport(checker, "with the KF scale on, 400 m is out of lock range and 250 m locks",
                tooFar && lock.HasTarget());

    // The sight stays on the wreck throughout, so the missing candidate at the end shows that a
    // wreck isn't even sighted any more.
    rig.Contact().Destroyed = true;
    rig.Run(kfScale, tuning.KillBreakSeconds - 0.05f);
    const bool onWreck = lock.HasTarget() && lock.Locked && lock.Locked->Destroyed;
    rig.Run(kfScale, 0.1f);
    CheckReport(checker,
                fmt::format("after the kill the lock stays {:.0f} s on the wreck, then breaks, and the wreck isn't "
                            "locked again",
                            tuning.KillBreakSeconds),
                onWreck && !lock.HasTarget() && !lock.Candidate);
}

void CheckCycling(Checker& checker, const TargetingScene& scene) {
    const KyrellLockTuning& tuning = scene.Faithful;
    // Listed out of order by distance (600, 300, 900), so that stepping outwards can't come from
    // the order of the list.
    LockRig rig(scene.Kit.Guns(), {MakeLockContact(101, 600, 10, "DUMMY 2"), MakeLockContact(100, 300, -10, "DUMMY 1"),
                                   MakeLockContact(102, 900, 20, "DUMMY 3")});
    const auto press = [&](int cycle) {
        rig.Step(tuning, {.Cycle = cycle});
        return rig.State.TargetId;
    };
    // Declared one after the other, the presses are made from left to right. As arguments of one
    // call their order would be unspecified. They go 300, 600, 900 and back to 600 m, which is id
    // 101.
    const int first = press(1), second = press(1), third = press(1), back = press(-1);
    CheckReport(checker,
                fmt::format("E takes the nearest in front ({}), then the next out ({}, {}); T goes back ({})", first,
                            second, third, back),
                first == 100 && second == 101 && third == 102 && back == 101);
    rig.Run(tuning, 1);
    CheckReport(checker, "a cycled lock holds with the sight off it (in sight)", rig.State.TargetId == 101);
    // Nothing is in front now, so the press finds no next target and must leave 101 in place.
    rig.Heading = 180;
    CheckReport(checker, "E with nothing lockable in front (aiming away) keeps the lock", press(1) == 101);
}

void CheckCircle(Checker& checker, const TargetingScene& scene) {
    const KyrellLockTuning& tuning = scene.Faithful;
    LockRig rig(scene.Kit.Guns(), {MakeLockContact(kFirstEnemyId, 400, 0, "ENEMY")});
    // Runs on from wherever the previous call left the circle. The calls with 0 s rely on the rig
    // still taking a step, or the new buttons would have no effect on the factor.
    const auto spreadAfter = [&](float seconds, const LockButtons& buttons) {
        rig.Run(tuning, seconds, buttons);
        return rig.State.SpreadFactor;
    };
    rig.AimAt(rig.Contact());
    // From 3 to 1 in 1.5 s is 1.33 per second, so 0.75 s takes off 1 and leaves 2. The last run
    // goes slightly past 1.5 s in total, so the circle has surely reached 1.
    const float locked = spreadAfter(0, kWalking), half = spreadAfter(0.75f, kWalking),
                settled = spreadAfter(0.7833f, kWalking);
    CheckReport(checker,
                fmt::format("the circle is 3x at the lock, {:.2f}x after 0.75 s and {:.2f}x after 1.5 s (set 3 -> 1 "
                            "over 1.5 s)",
                            half, settled),
                IsNear(locked, 3) && IsNear(half, 2, 0.1f) && IsNear(settled, 1));
    // At the same rate the way from 2 back to 1 takes 0.75 s; 0.7833 s leaves a small margin.
    const float running = spreadAfter(0.5f, kRunning), again = spreadAfter(0.7833f, kWalking);
    CheckReport(checker,
                fmt::format("running puts it back to {:.1f}x and holds it; walking again it shrinks to 1x in 0.75 s "
                            "({:.2f}x)",
                            running, again),
                IsNear(running, 2) && IsNear(again, 1));
    // The circle is at 1 from the walk before, so the reduction shows by itself: 1 x 0.75.
    const float still = spreadAfter(0, {});
    CheckReport(checker, fmt::format("standing still takes 25% off: spread scale {:.2f}", still), IsNear(still, 0.75f));

    rig.Heading += 90;
    rig.Contacts.clear();
    // The lock doesn't end with the contact; the run has to outlast the break time before the
    // circle can be back at 3.
    rig.Run(tuning, 1.5f, kWalking);
    CheckReport(checker, "without a lock the circle is the lock spread (3x)",
                !rig.State.HasTarget() && IsNear(rig.State.CircleSpread, 3));
}

} // namespace

void CheckKyrellLock(Checker& checker, const TargetingScene& scene) {
    const std::vector<WeaponMount> guns = scene.Kit.Guns();
    const float range = KyrellLockRange(guns, scene.Faithful);
    CheckReport(checker,
                fmt::format("the lock range is the longest gun's ({:.0f} m: the cannon's 1,200), 300 m with the KF "
                            "scale",
                            range),
                IsNear(range, 1200) && IsNear(KyrellLockRange(guns, WithKfScale(scene.Faithful)), 300));
    CheckHoldingOn(checker, scene);
    CheckRangeAndKill(checker, scene);
    CheckCycling(checker, scene);
    CheckCircle(checker, scene);

    WeaponSystem weapons;
    weapons.SetMounts(guns);
    const WeaponMount& cannon = weapons.Mounts.front();
    // Also compared with BaseSpread below, which shows that the scale starts out neutral.
    const float plain = weapons.Spread(cannon);
    weapons.SpreadScale = 2.5f;
    const float wide = weapons.Spread(cannon);
    CheckReport(checker,
                fmt::format("the spread scale multiplies the cannon's dispersion ({:.2f} -> {:.2f} deg)", plain, wide),
                IsNear(wide, plain * 2.5f, 0.0001f) && IsNear(plain, cannon.Def.BaseSpread, 0.0001f));
}
