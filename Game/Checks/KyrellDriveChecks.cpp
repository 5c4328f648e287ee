/*
 * Drives a simulated mech with scripted input and compares its motion, camera and hop phases with
 * the tuning. A check builds a KyrellRig, holds keys or sticks for a number of seconds through Run
 * or for one frame through Step, and then reads the mech's live state and the rig's tallies.
 * Within a rig each stage starts from where the one before ended, so the order of the runs
 * matters. The walking speed comes from the scene and must be set before these checks start.
 */
#include "Checks/KyrellRig.h"

#include <cstring>

// The faithful scheme: the stick walks the body, the body turns after the sight, and verniers hop it back.

namespace {

// One rig goes from standing to walking, running and braking, so each stage needs the speed the
// previous one reached.
void CheckWalk(Checker& checker, KyrellScene& scene) {
    const float top = scene.TopSpeed(), walk = scene.Walk;
    KyrellRig rig(scene, kFaithfulProfile);
    // A reference to the live state: values to be compared later, such as early and running, have
    // to be copied out before the next Run.
    const MechState& mech = rig.Mech.State();
    rig.Run(1.5f, {.Keys = "W"});
    // After 1.5 s the mech must still be below 95% of the walk. Together with the 1.7 to 2.4 s
    // window this rules out a jump straight to full speed.
    const float early = mech.Speed;
    rig.Run(4.5f, {.Keys = "W"});
    CheckReport(checker,
                fmt::format("Faithful: W walks at {:.1f} km/h ({:.0f}% of the top speed), reached after {:.2f} s (set "
                            "2 s)",
                            mech.Speed * 3.6f, mech.Speed / top * 100, rig.WalkReachedAt),
                IsWithinShare(mech.Speed, walk, 0.03f) && early < 0.95f * walk && rig.WalkReachedAt > 1.7f &&
                    rig.WalkReachedAt < 2.4f);
    CheckReport(checker,
                "Faithful: walking straight: the body on +Z, no turn, the torso on the legs, no throttle detent",
                mech.Position.z > 10 && std::abs(mech.Position.x) < 0.1f && std::abs(mech.LegHeading) < 0.5f &&
                    std::abs(rig.TorsoTwist()) < 0.01f && ThrottleDetentName(mech).empty());
    // Read before Shift is pressed, because the same tally has to show the higher running value
    // afterwards.
    CheckReport(checker, "Faithful: walking is heard as usual (detectability 1)",
                IsNear(rig.HighestDetectability, 1, 0.0001f));

    rig.Run(5, {.Keys = "W Shift"});
    CheckReport(checker,
                fmt::format("Faithful: Shift held runs at the top speed ({:.1f} km/h) and is heard x{:.1f}",
                            mech.Speed * 3.6f, rig.HighestDetectability),
                IsWithinShare(mech.Speed, top, 0.02f) && rig.Model->IsRunning() &&
                    IsNear(rig.HighestDetectability, rig.Model->Tuning().RunDetectability, 0.0001f));

    const float running = mech.Speed;
    rig.Run(1);
    const float drop = running - mech.Speed;
    rig.Run(2);
    // The final speed must be exactly 0, so braking has to end in a real stop and not creep
    // towards one.
    CheckReport(checker,
                fmt::format("Faithful: let go, it brakes ({:.1f} m/s in the first second) to a stop within 3 s", drop),
                drop > 2 && drop < 4 && mech.Speed == 0);
}

// Strafing and backstepping each get a new rig, so their distances are measured from the start
// position. The two stick checks at the end share one.
void CheckOtherWays(Checker& checker, KyrellScene& scene) {
    const float walk = scene.Walk;
    {
        KyrellRig rig(scene, kFaithfulProfile);
        const MechState& mech = rig.Mech.State();
        rig.Run(4, {.Keys = "A"});
        const float speed = std::abs(mech.LateralSpeed);
        // Left is negative, so the signed LateralSpeed is negated and a strafe to the right would
        // fail. The absolute speed serves the message alone.
        CheckReport(checker,
                    fmt::format("Faithful: A strafes left at {:.1f} km/h ({:.0f}% of the walk) without turning the "
                                "body",
                                speed * 3.6f, speed / walk * 100),
                    IsWithinShare(-mech.LateralSpeed, walk * rig.Model->Tuning().StrafeShare, 0.03f) &&
                        mech.Position.x < -3 && std::abs(mech.Position.z) < 0.1f && std::abs(mech.LegHeading) < 0.5f &&
                        std::abs(mech.Speed) < 0.01f);
        CheckReport(checker, "Faithful: strafing makes footsteps", rig.Footfalls > 0);
    }
    {
        KyrellRig rig(scene, kFaithfulProfile);
        const MechState& mech = rig.Mech.State();
        rig.Run(4, {.Keys = "S"});
        // Backward motion shows as a negative Speed on an unchanged heading: the body must step
        // back rather than turn round and walk.
        CheckReport(checker,
                    fmt::format("Faithful: S backsteps at {:.1f} km/h ({:.0f}% of the walk), facing forward",
                                -mech.Speed * 3.6f, -mech.Speed / walk * 100),
                    IsWithinShare(-mech.Speed, walk * rig.Model->Tuning().BackstepShare, 0.03f) &&
                        mech.Position.z < -2 && std::abs(mech.LegHeading) < 0.5f);
    }
    KyrellRig rig(scene, kFaithfulProfile);
    const float deadZone = rig.Model->Tuning().StickDeadZone;
    rig.Run(5, {.LeftY = 0.5f});
    // The travel outside the dead zone is stretched back to 0..1. With a dead zone of 0.2, half
    // stick gives (0.5 - 0.2) / (1 - 0.2) = 37.5% of the walk, not 50%.
    CheckReport(checker,
                fmt::format("Faithful: the left stick half way walks at {:.0f}% of the walk (direct drive, no detents)",
                            rig.Mech.State().Speed / walk * 100),
                IsWithinShare(rig.Mech.State().Speed, walk * (0.5f - deadZone) / (1 - deadZone), 0.03f));
    rig.Run(6, {.LeftY = 1, .PadButtons = PadBit(Engine::PadLeftShoulder)});
    CheckReport(checker, "Faithful: LB + the stick forward runs at the top speed",
                IsWithinShare(rig.Mech.State().Speed, scene.TopSpeed(), 0.02f));
}

// Turns the sight for one second and lets the body catch up. The check at 2 s expects the body to
// be still turning, so 2 * rate must stay near or below 90. At 30 deg/s it is at 60 after 2 s and
// arrives after about 3 s, within the 5 s in total.
void CheckSight(Checker& checker, KyrellScene& scene) {
    const float rate = scene.Mech.LegTurnRate;
    KyrellRig rig(scene, kFaithfulProfile);
    const MechState& mech = rig.Mech.State();
    bool straight = true;
    // Reads the torso twist after each run; one miss keeps straight false for good.
    const auto run = [&](float seconds, const PlayerInput& held) {
        rig.Run(seconds, held);
        straight &= std::abs(rig.TorsoTwist()) < 0.01f;
    };
    run(1, {.RightX = 1});
    const float sight = mech.SightHeading, legs = mech.LegHeading;
    run(1, {});
    const float later = mech.LegHeading;
    run(3, {});
    // After the first second the body may have done as little as 60% of the rate, which leaves
    // room for it to get going, but hardly more than the full rate.
    CheckReport(checker,
                fmt::format("Faithful: the right stick turns the sight to {:.0f} deg in 1 s (the body already {:.0f} "
                            "deg after it)",
                            sight, legs),
                IsNear(sight, 90, 2) && legs > 0.6f * rate && legs <= 1.02f * rate);
    CheckReport(checker,
                fmt::format("Faithful: the body follows the sight at the leg turn rate ({:.0f} deg after 2 s, set "
                            "{:.0f} deg/s) and reaches it ({:.1f} deg lead left)",
                            later, rate, rig.SightLead()),
                IsNear(later, 2 * rate, 0.15f * rate) && std::abs(rig.SightLead()) < 1.5f &&
                    IsNear(mech.SightHeading, 90, 2.5f));
    CheckReport(checker, "Faithful: one yaw: the torso stays over the legs throughout", straight);

    const ChaseCamera& camera = rig.Camera;
    // Wrap180 makes this a difference between directions: yaws of 359 and -1 count as equal.
    CheckReport(checker,
                fmt::format("Faithful: the camera yaw is the sight's ({:.0f} vs {:.0f} deg) at FOV {:.0f}",
                            camera.Follow.Yaw, mech.SightHeading, camera.EffectiveFov()),
                std::abs(Wrap180(camera.Follow.Yaw - mech.SightHeading)) <= 1 &&
                    IsNear(camera.EffectiveFov(), 60, 0.05f));
    // Measured across both ground axes, because the camera has swung round with the sight and its
    // offset no longer lies along Z. This profile has no sideways offset that would lengthen the
    // distance.
    const float behind = std::hypot(camera.Position.x - camera.Anchor.x, camera.Position.z - camera.Anchor.z);
    const float above = camera.Position.y - camera.Anchor.y;
    CheckReport(checker,
                fmt::format("Faithful: the chase cam sits {:.1f} m behind and {:.1f} m above the cockpit (set 22 / 5)",
                            behind, above),
                IsNear(behind, 22, 0.3f) && IsNear(above, 5, 0.3f));

    // A second rig, so the sight starts from zero. 10 counts in each of 60 frames make 600, and 48
    // degrees from that is 0.08 per count.
    KyrellRig mouse(scene, kFaithfulProfile);
    mouse.Run(1, {.MouseX = 10});
    CheckReport(checker,
                fmt::format("Faithful: the mouse moves the sight too ({:.0f} deg from 600 counts)",
                            mouse.Mech.State().SightHeading),
                IsNear(mouse.Mech.State().SightHeading, 48, 2));
}

// Follows one hop from the key press to the next hop allowed. The waits are built from the tuning,
// give or take a frame or two, so each reading falls just before or just after a change of phase.
void CheckHopPhases(Checker& checker, KyrellScene& scene) {
    KyrellRig rig(scene, kFaithfulProfile);
    const KyrellTuning& tuning = rig.Model->Tuning();
    const MechState& mech = rig.Mech.State();
    rig.Run(0.5f);
    rig.Step({.Keys = "Space"});
    // With the frame that pressed Space this ends one frame short of the balance, the last moment
    // at which the mech must still stand.
    rig.Run(tuning.BalanceSeconds - 2 * kPlayStep);
    const bool balanced = rig.Action() == KyrellAction::Balance && std::abs(mech.Position.z) < 0.05f;
    // One frame makes up for the stop before the end of the balance, the other carries the rig
    // past the slide into the recovery.
    rig.Run(tuning.HopSeconds + 2 * kPlayStep);
    const float back = -mech.Position.z;
    CheckReport(checker,
                fmt::format("Faithful: Space stands {:.1f} s (balance), then slides {:.1f} m back over {:.1f} s (set "
                            "{:.0f} m), then recovers",
                            tuning.BalanceSeconds, back, tuning.HopSeconds, tuning.HopDistance),
                balanced && IsNear(back, tuning.HopDistance, 0.3f) && rig.Action() == KyrellAction::Recovery);
    CheckReport(checker,
                fmt::format("Faithful: the hop asks for {:.0f} heat and {:.2f} camera shake, makes no footsteps and "
                            "isn't invulnerable by default",
                            rig.HopHeat, rig.Shake),
                IsNear(rig.HopHeat, tuning.HopHeat) && IsNear(rig.Shake, tuning.HopShake) && rig.BurnFootfalls == 0 &&
                    !rig.WasInvulnerable);

    // Stops shortly before the recovery ends. W is held throughout, so a position that hasn't
    // changed shows that the input is ignored and not merely absent.
    rig.Run(tuning.RecoverySeconds - 0.05f, {.Keys = "W"});
    const bool stood = IsNear(-mech.Position.z, back, 0.05f) && rig.Action() == KyrellAction::Recovery;
    rig.Run(1.5f, {.Keys = "W"});
    CheckReport(checker, "Faithful: during the recovery the legs take no orders; after it W walks again",
                stood && rig.Action() == KyrellAction::Free && mech.Speed > 0.5f);

    rig.Step({.Keys = "W Space"});
    // Both parts are needed: the action shows that no hop began, and the refusal shows that the
    // cooldown was the cause.
    const bool refused = rig.Action() == KyrellAction::Free && rig.Model->Moves().Refusal == "cooldown";
    // The cooldown has to run out within this half second, so the recovery and cooldown times in
    // the tuning must fit the waits used here. Space is up meanwhile, which makes the next one a
    // new press.
    rig.Run(0.5f, {.Keys = "W"});
    rig.Step({.Keys = "W Space"});
    CheckReport(checker,
                fmt::format("Faithful: a second hop within {:.0f} s is refused (cooldown), one after it starts",
                            tuning.HopCooldownSeconds),
                refused && rig.Action() == KyrellAction::Balance);
}

void CheckHopInputs(Checker& checker, KyrellScene& scene) {
    {
        KyrellRig rig(scene, kFaithfulProfile);
        const PlayerInput pulled{.LeftY = -1, .PadButtons = PadBit(Engine::PadLeftShoulder)};
        // LB is held first with the stick at rest, so the pull that follows is what starts the
        // hop.
        rig.Run(0.2f, {.PadButtons = PadBit(Engine::PadLeftShoulder)});
        rig.Run(0.1f, pulled);
        CheckReport(checker, "Faithful: on the pad, LB + the left stick pulled down starts the vernier backstep",
                    rig.Action() == KyrellAction::Balance);
        rig.Run(1, pulled);
        // One second isn't derived from the phase times, so 90% of the distance is enough.
        CheckReport(checker, fmt::format("Faithful: ...and it slides back {:.1f} m", -rig.Mech.State().Position.z),
                    -rig.Mech.State().Position.z > 0.9f * rig.Model->Tuning().HopDistance);
    }
    {
        KyrellRig rig(scene, kFaithfulProfile);
        rig.Run(0.1f, {.Keys = "W"});
        rig.Step({.Keys = "W Space"});
        rig.Run(1, {.Keys = "W"});
        // The end position must lie well behind the start, although W was held before, during and
        // after the press.
        CheckReport(checker, "Faithful: Space with W still backsteps (no forward dash)",
                    rig.Mech.State().Position.z < -4);
    }
    {
        KyrellRig rig(scene, kFaithfulProfile);
        // Push, release and push again, 0.1 s each.
        rig.Run(0.1f, {.Keys = "W"});
        rig.Run(0.1f);
        rig.Run(0.1f, {.Keys = "W"});
        CheckReport(checker, "Faithful: a double tap of the stick forward is just walking",
                    rig.Action() == KyrellAction::Free);
    }
    KyrellRig rig(scene, kFaithfulProfile);
    rig.Model->Tuning().HopInvulnerable = 1;
    rig.Step({.Keys = "Space"});
    rig.Run(rig.Model->Tuning().BalanceSeconds - 2 * kPlayStep);
    // Taken at the end of the balance, before the slide, where the flag must still be unset.
    const bool early = rig.WasInvulnerable;
    rig.Run(0.3f);
    const bool immune = rig.WasInvulnerable;
    // Steps to the start of the recovery. The limit of 60 frames keeps a hop that never ends from
    // hanging the checks.
    for (int frame = 0; frame < 60 && rig.Action() != KyrellAction::Recovery; ++frame) rig.Step();
    // Cleared by hand, so that a value seen after the next run can come from the recovery alone.
    rig.WasInvulnerable = false;
    rig.Run(0.3f);
    CheckReport(checker, "Faithful: hopInvulnerable 1 makes the hop itself (not the balance) immune",
                !early && immune && !rig.WasInvulnerable);
}

void CheckKyrellReplay(Checker& checker, KyrellScene& scene) {
    // Each replay gets a new rig and holds six inputs for 1.5 s, which makes the 9 s. The fourth
    // includes a hop, so the special move is replayed along with the walking.
    const auto replay = [&] {
        KyrellRig rig(scene, kFaithfulProfile);
        for (const PlayerInput& held :
             {PlayerInput{.Keys = "W"}, PlayerInput{.Keys = "W Shift"}, PlayerInput{.RightX = 1},
              PlayerInput{.Keys = "Space"}, PlayerInput{}, PlayerInput{.Keys = "A"}})
            rig.Run(1.5f, held);
        return rig.Samples;
    };
    const std::vector<float> first = replay(), second = replay();
    // Compares bytes, which is stricter than == on floats: 0 and -0 would differ. The sizes are
    // compared first, because memcmp reads the first list's length from both.
    CheckReport(checker, fmt::format("Faithful: two replays of a 9 s script are identical ({} values)", first.size()),
                !first.empty() && first.size() == second.size() &&
                    std::memcmp(first.data(), second.data(), first.size() * sizeof first[0]) == 0);
}

} // namespace

void CheckFaithfulDrive(Checker& checker, KyrellScene& scene) {
    CheckWalk(checker, scene);
    CheckOtherWays(checker, scene);
    CheckSight(checker, scene);
}

void CheckFaithfulHop(Checker& checker, KyrellScene& scene) {
    CheckHopPhases(checker, scene);
    CheckHopInputs(checker, scene);
    CheckKyrellReplay(checker, scene);
}
