/*
 * Flies simulated jumps step by step in a KyrellRig and compares what comes out with the laws of
 * motion, the tuning's own values and a few fixed numbers. ProbeJump turns a hold time and a burn
 * height into a Jump record, and Climb gives the calculated height and air time to set against it.
 * CheckJumps flies one full jump of the scene's mech and hands its record to three checks as their
 * common yardstick. The checks that need other input, such as running up, stepping out of a
 * landing or meeting a roof, drive rigs of their own.
 */
#include "Checks/KyrellRig.h"

#include <algorithm>
#include <limits>

// The modernised scheme's jump: the longer the button is held the higher, and the harder the landing.

namespace {

// Space with no direction key. The same press means different things below: a jump in the modern
// scheme, a forward boost on the Bulwark, a backstep in the faithful scheme.
constexpr PlayerInput kSpace{.Keys = "Space"};
// Has to be no shorter than JumpMaxBurnSeconds: the full-jump checks compare the climb with that
// cap, not with this hold.
constexpr float kFullHold = 1.5f;
/// Falling from any height at all: from the top.
constexpr float kFromTheTop = std::numeric_limits<float>::max();

/// What a jump came to.
struct Jump {
    // Peak starts at 0 and is raised step by step, so a mech that stays on the ground reports
    // exactly 0. CheckHeights compares with == on the strength of that.
    float Peak = 0, ClimbSeconds = 0, AirSeconds = 0;
    bool Landed = false;
    float LandingSpeed = 0, Recovery = 0;
    int AirFootfalls = 0, LandingFootfalls = 0;
    float BurnHeat = 0, BurnSeconds = 0, BurnMemory = 0; ///< Of the burn against the fall.
};

/// A jump of a class with the button held for a time (0: a tap), and pressed again in the fall below a height.
Jump ProbeJump(KyrellScene& scene, const MechClass& mechClass, float hold, float burnFrom = -1) {
    // A fresh rig for each probe, so no heat or recovery carries over from an earlier jump.
    KyrellRig rig(scene, kModernProfile, mechClass);
    // Has to follow the rig as a reference: the fall loop below ends early only because Landings
    // changes under it.
    const MechState& mech = rig.Mech.State();
    Jump jump;
    const auto step = [&](const PlayerInput& held) {
        rig.Step(held);
        jump.Peak = std::max(jump.Peak, mech.Position.y);
        jump.ClimbSeconds = std::max(jump.ClimbSeconds, rig.Model->Moves().Flight.ClimbTime);
    };
    // The ignition comes on top of the hold, so that hold counts seconds of thrust and not seconds
    // of button. Rounding to the nearest frame keeps a float quotient just under a whole number
    // from losing one: with a step of 1/60 s and an ignition of 0.1 s, a hold of 0.5 s would be 36
    // frames. A tap is a single frame.
    const long held = hold > 0 ? std::lround((rig.Model->Tuning().JumpIgnitionSeconds + hold) / kPlayStep) : 1;
    for (long frame = 0; frame < held; ++frame) step(kSpace);
    // One frame with the button up, so that a burn in the fall is a new press even when it is
    // wanted from the very top.
    step({});

    // Negative means that no burn has been pressed yet. The heat is taken once, at the first
    // burning frame.
    float heatBefore = -1;
    // The frame limit ends the probe for a class that doesn't jump: its Landings stays 0 and
    // Landed comes out false.
    for (int frame = 0; frame < 600 && mech.Landings == 0; ++frame) {
        // The default burnFrom of -1 lies under the ground at 0, so no height on the way down gets
        // below it and the button stays up. kFromTheTop is above every height, which leaves the
        // falling speed as the sole condition. It is asked anew each frame, so the button is let
        // go as soon as the mech stops sinking.
        const bool burning = mech.VerticalSpeed < 0 && mech.Position.y < burnFrom;
        // Heat and burn memory have to be read before the step that presses, since
        // CheckLandingBurn feeds this memory to the heat formula as the state at the press.
        if (burning && heatBefore < 0) {
            heatBefore = rig.BoostHeat;
            jump.BurnMemory = rig.Model->Moves().Thrusters.BurnMemory;
        }
        step(burning ? kSpace : PlayerInput{});
        // Counts the frames with real thrust after the press, so neither the climb's thrust nor
        // frames without thrust lengthen the burn.
        if (rig.Model->Moves().Flight.Thrusting && heatBefore >= 0) jump.BurnSeconds += kPlayStep;
    }
    jump.BurnHeat = heatBefore >= 0 ? rig.BoostHeat - heatBefore : 0;
    jump.Landed = mech.Landings == 1;
    jump.AirSeconds = mech.LastFlightSeconds;
    jump.LandingSpeed = mech.LandingSpeed;
    jump.AirFootfalls = rig.AirFootfalls;
    // Read before the next step, while Footsteps still holds what the landing step made.
    jump.LandingFootfalls = jump.Landed ? static_cast<int>(mech.Footsteps.size()) : 0;
    // The recovery is read one step after the touchdown, as in CheckOverheatedClimb. The step goes
    // past the lambda, after heat and footfalls have been taken, so it adds nothing to them.
    rig.Step();
    jump.Recovery = rig.Model->Moves().LastLandingRecovery;
    return jump;
}

/// The same climb by the laws of motion: a kick, a steady thrust, and the way up that is left.
struct Climb {
    // The thrust is taken as the net upward acceleration during the burn; gravity enters only
    // afterwards. Example with a factor of 1, kick 5, thrust 4, gravity 10 and a burn of 1 s: the
    // speed at burnout is 9, the height 5 + 2 + 81 / 20 = 11.05 m, and the air time 1 + 0.9 + 1.49
    // = 3.39 s.
    Climb(const KyrellTuning& tuning, float jumpFactor, float burn) {
        const float kick = tuning.JumpKickSpeed * jumpFactor, thrust = tuning.JumpThrust * jumpFactor;
        const float speed = kick + thrust * burn;
        Height = kick * burn + thrust * burn * burn / 2 + speed * speed / (2 * tuning.Gravity);
        // Burn, coasting up, then a free fall from the peak to the height of the take-off. It
        // reads Height, which has to be set first.
        AirSeconds = burn + speed / tuning.Gravity + std::sqrt(2 * Height / tuning.Gravity);
    }
    float Height, AirSeconds;
};

/// Holds the boost through a jump and gives the rig at its landing.
void JumpFully(KyrellRig& rig) {
    rig.Run(rig.Model->Tuning().JumpIgnitionSeconds + kFullHold, kSpace);
    rig.RunToLanding({}, 600);
    // Takes the rig one step past the touchdown, and the pauses in CheckStepOut count from here.
    rig.Step();
}

// Flies a tap, a half and a full hold for each class and folds the comparisons with Climb into one
// flag, so a failure has to be traced through the heights in the report.
void CheckHeights(Checker& checker, KyrellScene& scene) {
    const KyrellTuning tuning = KyrellTuning::Defaults(KyrellControlModel::kModern);
    std::vector<std::string> parts;
    std::vector<float> full;
    bool physical = true;
    float mediumTap = 0;
    // The order carries meaning: the first three are compared as full[0] to full[2], the second
    // gives the Medium's tap, and the last has to be the class that doesn't jump.
    for (const char* name : {"Light", "Medium", "Heavy", "Warden", "Paragon", "Cyclops", "Bulwark"}) {
        const MechClass mechClass = scene.Class(name);
        const float tap = ProbeJump(scene, mechClass, 0).Peak, half = ProbeJump(scene, mechClass, 0.5f).Peak,
                    most = ProbeJump(scene, mechClass, kFullHold).Peak;
        const auto matches = [&](float height, float burn, float share) {
            return IsWithinShare(height, Climb(tuning, mechClass.JumpFactor, burn).Height, share);
        };
        // The tap is measured against BoostMinBurn, because a one-frame press still burns for that
        // minimum. A class with a factor of 0 has a calculated height of 0, where a relative
        // tolerance means nothing, so its peaks have to be exactly 0.
        if (mechClass.JumpFactor > 0)
            physical &= matches(tap, tuning.BoostMinBurn, 0.06f) && matches(half, 0.5f, 0.05f) &&
                        matches(most, tuning.JumpMaxBurnSeconds, 0.05f);
        else
            physical &= tap == 0 && half == 0 && most == 0;
        // Asked before the push, so a size of 1 means the second class in the list.
        if (full.size() == 1) mediumTap = tap;
        full.push_back(most);
        parts.push_back(fmt::format("{} {:.1f} / {:.1f} / {:.1f} m", name, tap, half, most));
    }
    KyrellRig bulwark(scene, kModernProfile, scene.Class("Bulwark"));
    bulwark.Step(kSpace);
    CheckReport(checker,
                fmt::format("Modern: jump heights tap / 0.5 s / full per class: {}; Light > Medium > Heavy, the "
                            "Bulwark doesn't jump (its centred Space boosts forward); each within 5% of the physics",
                            Join(parts, ", ")),
                full[0] > full[1] && full[1] > full[2] && full.back() == 0 &&
                    bulwark.Action() == KyrellAction::BoostIgnition && !bulwark.WasAirborne && physical);
    CheckReport(checker,
                fmt::format("Modern: on a Medium a tap clears a car ({:.2f} m, at least 1.6) and the full climb "
                            "reaches {:.1f} m (10.5 +/- 0.5)",
                            mediumTap, full[1]),
                mediumTap >= 1.6f && IsNear(full[1], 10.5f, 0.5f));
}

// The jump passed in has to be a full one of scene.Mech, since the expected air time and recovery
// are worked out from that class's factor and mass.
void CheckFullJump(Checker& checker, KyrellScene& scene, const Jump& jump) {
    const KyrellControlModel model(KyrellControlModel::kModern);
    const KyrellTuning& tuning = model.Tuning();
    const float airSeconds = Climb(tuning, scene.Mech.JumpFactor, tuning.JumpMaxBurnSeconds).AirSeconds;
    // The climb is counted in whole steps, so it may miss the cap by one step, plus a little for
    // float error.
    CheckReport(checker,
                fmt::format("Modern: a full jump (Medium) climbs {:.2f} s and is up {:.2f} s ({:.2f} by the physics, "
                            "about 3.4), landing at {:.1f} m/s",
                            jump.ClimbSeconds, jump.AirSeconds, airSeconds, jump.LandingSpeed),
                IsNear(jump.ClimbSeconds, tuning.JumpMaxBurnSeconds, kPlayStep + 0.0001f) &&
                    IsWithinShare(jump.AirSeconds, airSeconds, 0.03f) && jump.Landed);
    CheckReport(checker,
                fmt::format("Modern: no footsteps while airborne ({}); the landing makes its pair ({})",
                            jump.AirFootfalls, jump.LandingFootfalls),
                jump.AirFootfalls == 0 && jump.LandingFootfalls == 2);

    // Asks the recovery formula directly, without flying, so that speed and mass can be chosen
    // freely.
    const auto recovery = [&](float speed, const MechClass& mechClass) {
        return LandingRecoverySeconds(model.Tuning(), speed, mechClass.Mass, false);
    };
    // The expected times fit 0.2 s plus 0.06 s for each m/s above 3: 14 m/s gives 0.2 + 0.66 =
    // 0.86, 8 m/s gives 0.2 + 0.3 = 0.5, and 2 m/s stays at 0.2.
    const float hard = recovery(14, scene.Mech), medium = recovery(8, scene.Mech), soft = recovery(2, scene.Mech);
    // The flown jump is held to two things: the formula at its own landing speed, which shows that
    // the model uses it, and the fixed 0.86 s, which notices when the tuning shifts the landing
    // itself.
    CheckReport(checker,
                fmt::format("Modern: landing recovery (Medium, hard ground) at 14 / 8 / 2 m/s: {:.2f} / {:.2f} / "
                            "{:.2f} s (0.86 / 0.50 / 0.20); the unbraked full jump's {:.2f} s at {:.1f} m/s",
                            hard, medium, soft, jump.Recovery, jump.LandingSpeed),
                IsNear(hard, 0.86f, 0.005f) && IsNear(medium, 0.5f, 0.005f) && IsNear(soft, 0.2f, 0.005f) &&
                    IsNear(jump.Recovery, recovery(jump.LandingSpeed, scene.Mech)) &&
                    IsNear(jump.Recovery, 0.86f, 0.05f));
    // The speed is the same as for hard, so the mass alone makes the difference.
    const float light = recovery(14, scene.Class("Light")), heavy = recovery(14, scene.Class("Heavy"));
    CheckReport(checker,
                fmt::format("Modern: heavier mechs land harder: at 14 m/s Light {:.2f} s < Medium {:.2f} < Heavy "
                            "{:.2f} ((mass / 75)^0.5)",
                            light, hard, heavy),
                light < hard && hard < heavy);
}

void CheckLandingBurn(Checker& checker, KyrellScene& scene, const Jump& unbraked) {
    const KyrellTuning tuning = KyrellTuning::Defaults(KyrellControlModel::kModern);
    // A full climb, then no button until the fall drops below 7 m.
    const Jump low = ProbeJump(scene, scene.Mech, kFullHold, 7);
    // Worked out from the memory and burn time the probe measured, so the check judges the heat
    // curve and not when or how long the burn ran.
    const float expected = BurnHeat(tuning, scene.Mech, low.BurnMemory, low.BurnSeconds);
    CheckReport(checker,
                fmt::format("Modern: a landing burn from 7 m ({:.2f} s) lands at {:.1f} m/s (under 3): recovery {:.2f} "
                            "s (0.2) instead of {:.2f}; its heat {:.1f} = the #182 curve's {:.1f} (memory {:.2f} at "
                            "the press)",
                            low.BurnSeconds, low.LandingSpeed, low.Recovery, unbraked.Recovery, low.BurnHeat, expected,
                            low.BurnMemory),
                low.LandingSpeed < 3 && IsNear(low.Recovery, tuning.LandRecoveryBase) &&
                    unbraked.Recovery > low.Recovery && low.BurnSeconds > 0.2f &&
                    IsWithinShare(low.BurnHeat, expected, 0.05f));

    // Both climbs are the same 0.5 s, so the difference in heat comes from where the burn starts.
    // Holding from the top has to cost more than twice the late burn.
    const Jump held = ProbeJump(scene, scene.Mech, 0.5f, kFromTheTop), late = ProbeJump(scene, scene.Mech, 0.5f, 3.2f);
    CheckReport(checker,
                fmt::format("Modern: held through from the top the landing burn costs {:.1f} heat ({:.2f} s, {:.1f} "
                            "m/s); let go and burned late from 3.2 m {:.1f} heat ({:.2f} s, {:.1f} m/s): the same soft "
                            "landing for less",
                            held.BurnHeat, held.BurnSeconds, held.LandingSpeed, late.BurnHeat, late.BurnSeconds,
                            late.LandingSpeed),
                held.LandingSpeed < 3 && late.LandingSpeed < 3 && held.BurnHeat > 2 * late.BurnHeat);
}

void CheckOverheatedClimb(Checker& checker, KyrellScene& scene, const Jump& full) {
    KyrellRig rig(scene, kModernProfile);
    const KyrellTuning& tuning = rig.Model->Tuning();
    // Stops 0.4 s into the climb, so the overheat strikes while the thrust is still on.
    rig.Run(tuning.JumpIgnitionSeconds + 0.4f, kSpace);
    rig.Heat.AddHeat(100, HeatSource::Weapons);
    // Space stays down to the ground, so it is the heat and not a released button that ends the
    // climb.
    rig.RunToLanding(kSpace, 600);
    rig.Step();
    const float climb = rig.Model->Moves().Flight.ClimbTime, peak = rig.Mech.State().PeakHeight,
                speed = rig.Mech.State().LandingSpeed;
    const float recovery = rig.Model->Moves().LastLandingRecovery;
    // The plain recovery for the speed this shorter jump really landed at, times the overheat
    // factor; the full jump's recovery would be the wrong base.
    const float expected =
        LandingRecoverySeconds(rig.Model->Tuning(), speed, scene.Mech.Mass, false) * tuning.LandOverheatFactor;
    CheckReport(checker,
                fmt::format("Modern: an overheat in the climb ({:.2f} s in) cuts the thrust ({:.1f} m up, against "
                            "{:.1f} for the full climb) and the landing at {:.1f} m/s stands it {:.2f} s (x{:.0f}: "
                            "{:.2f})",
                            climb, peak, full.Peak, speed, recovery, tuning.LandOverheatFactor, expected),
                climb < 0.5f && peak < full.Peak - 2 && IsNear(recovery, expected));
}

void CheckRunningJump(Checker& checker, KyrellScene& scene) {
    KyrellRig rig(scene, kModernProfile);
    const MechState& mech = rig.Mech.State();
    rig.Run(4, {.Keys = "W"});
    // Taken before Space goes down, as the pace the flight has to keep. W is let go from here on,
    // so what carries the mech forward is its momentum.
    const float speed = mech.Speed;
    while (!mech.Airborne && rig.Time < 5) rig.Step(kSpace);
    // Measured from the first airborne step, so the ground covered during the ignition doesn't
    // count as flight.
    const float start = mech.Position.z;
    rig.Run(0.5f, kSpace);
    rig.RunToLanding({}, 600);
    const float forward = mech.Position.z - start, seconds = mech.LastFlightSeconds;
    // At 10 m/s and 2 s in the air the mech would have to come more than 15 m forward. The limit
    // on x catches sideways drift.
    CheckReport(checker,
                fmt::format("Modern: a running jump carries forward: {:.1f} m/s on the ground, {:.1f} m forward over "
                            "{:.2f} s in the air",
                            speed, forward, seconds),
                speed > 2 && forward > 0.75f * speed * seconds && std::abs(mech.Position.x) < 0.1f);
}

// Two rigs make the same full jump and differ only in how long they wait before D and Space, one
// inside StepOutWindow and one 0.1 s past it. The late one must still be recovering at that
// moment, or the press would be an ordinary boost instead of a refusal.
void CheckStepOut(Checker& checker, KyrellScene& scene) {
    KyrellRig soon(scene, kModernProfile), late(scene, kModernProfile);
    const KyrellTuning& tuning = soon.Model->Tuning();
    JumpFully(soon);
    soon.Run(0.1f);
    // Read right before the press, which keeps the heat of the jump out of the difference.
    const float before = soon.BoostHeat;
    soon.Step({.Keys = "D Space"});
    const float heat = soon.BoostHeat - before, ignition = scene.Mech.ThrusterHeat * tuning.BoostIgnitionHeat;
    const float pause = tuning.StepOutWindow + 0.1f;
    JumpFully(late);
    late.Run(pause);
    late.Step({.Keys = "D Space"});
    CheckReport(checker,
                fmt::format("Modern: D + Space 0.1 s into a landing's recovery steps out into a boost right for {:.1f} "
                            "heat (+{:.0f} on the ignition's {:.1f}); {:.2f} s in it's refused (busy)",
                            heat, tuning.StepOutHeat, ignition, pause),
                soon.Action() == KyrellAction::BoostIgnition && soon.Model->Moves().StepOuts == 1 &&
                    IsNear(heat, ignition + tuning.StepOutHeat) && late.Action() == KyrellAction::Recovery &&
                    late.Model->Moves().StepOuts == 0 && late.Model->Moves().Refusal == "busy");
}

void CheckRoof(Checker& checker, KyrellScene& scene) {
    constexpr float kRoof = 5;
    KyrellRig rig(scene, kModernProfile);
    const MechState& mech = rig.Mech.State();
    // A box 20 m wide whose near edge is 8 m ahead of the start and whose top is at 5 m; it is 14
    // m deep.
    rig.Obstacles = {{{-10, 0, 8}, {10, kRoof, 22}}};
    // Climbs on the spot first; W comes afterwards, in the air, and steers the mech over the roof.
    rig.Run(rig.Model->Tuning().JumpIgnitionSeconds + 1, kSpace);
    rig.RunToLanding({.Keys = "W"}, 600);
    const float height = mech.Position.y, z = mech.Position.z;
    // Time without input for the landing's recovery to pass before the walk.
    rig.Run(1.5f);
    bool stays = mech.Position.y == kRoof && !mech.Airborne;
    // The count so far is the baseline, so the loop stops at the next landing, the one on the
    // ground.
    const int landings = mech.Landings;
    for (int frame = 0; frame < 900 && mech.Landings == landings; ++frame) {
        rig.Step({.Keys = "W"});
        // The step that lands on the ground is left out: the mech is no longer airborne then but
        // stands at 0, and would spoil the flag.
        if (!mech.Airborne && mech.Landings == landings) stays &= mech.Position.y == kRoof;
    }
    CheckReport(checker,
                fmt::format("Modern: a jump lands on a 5 m roof ({:.1f} m, at z {:.1f}) and stays up there walking; "
                            "walking off its edge falls {:.1f} m to the ground ({:.1f} m) with a landing ({:.1f} m/s)",
                            height, z, mech.LandingDrop, mech.Position.y, mech.LandingSpeed),
                IsNear(height, kRoof) && stays && mech.Landings == landings + 1 && IsNear(mech.Position.y, 0) &&
                    IsNear(mech.LandingDrop, kRoof, 0.1f));
}

} // namespace

// The full jump is flown once and shared, so these three checks judge the same flight.
void CheckJumps(Checker& checker, KyrellScene& scene) {
    CheckHeights(checker, scene);
    const Jump full = ProbeJump(scene, scene.Mech, kFullHold);
    CheckFullJump(checker, scene, full);
    CheckLandingBurn(checker, scene, full);
    CheckOverheatedClimb(checker, scene, full);
    CheckRunningJump(checker, scene);
}

void CheckLandings(Checker& checker, KyrellScene& scene) {
    CheckStepOut(checker, scene);
    CheckRoof(checker, scene);

    // The step with Space shows the action it starts, the one after it gives the mech a chance to
    // leave the ground.
    KyrellRig rig(scene, kFaithfulProfile);
    rig.Step(kSpace);
    const bool hops = rig.Action() == KyrellAction::Balance;
    rig.Step();
    CheckReport(checker, "Faithful: no jump (Space centred is the vernier backstep; the mech never leaves the ground)",
                hops && !rig.WasAirborne && rig.Mech.State().Position.y == 0 && !rig.Model->IsModern());
}
