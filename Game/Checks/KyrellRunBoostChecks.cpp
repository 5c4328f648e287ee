/*
 * Checks how a boost ends in the modern scheme: handed off into a run, in a recovery, or as a
 * shield bash that hits or misses. ProbeHandOff and ProbeBash each drive a new rig through a fixed
 * script and give back a small record, and the two public checks compare such records. A probe
 * gets a rig of its own, so no speed, heat or armed bash carries over from one case to the next.
 * The phases of a script must keep their order, since the counters are read at set points between
 * them.
 */
#include "Checks/KyrellRig.h"

#include <algorithm>

// What a boost turns into: a run that takes its speed over, or a bash with the shoulder's shield.

namespace {

/// A boost out of a run or a walk, and back into it.
struct HandOff {
    bool HandedOff = false, Recovered = false;
    float RunSpeed = 0;
    float SlowestShare = 0; ///< Of the run's speed, while the boost's speed bleeds off.
    float SlowestSpeed = 0;
    float ExcessAtStart = 0, ExcessAtEnd = 0; ///< Of the boost over the run, m/s.
    float FirstFootfall = -1;                 ///< Seconds after the boost.
    float Legs = 0;

    // Both tests need one ending and the absence of the other, so a probe that saw both, or
    // neither, passes as neither.
    bool Runs() const { return HandedOff && !Recovered; }
    bool Recovers() const { return Recovered && !HandedOff; }
};

// Runs for 5 s to get up to speed, boosts for half a second past the ignition, then goes back to
// the run's keys and watches. withRun only chooses the speed to compare with, the top speed or the
// walk's share of it; the keys themselves come from run and boost.
HandOff ProbeHandOff(KyrellScene& scene, const PlayerInput& run, const PlayerInput& boost, bool withRun,
                     const KyrellTuning& tuning = KyrellTuning::Defaults(KyrellControlModel::kModern)) {
    KyrellRig rig(scene, kModernProfile);
    rig.Model->SetTuning(tuning);
    rig.Run(5, run);
    rig.Run(tuning.BoostIgnitionSeconds + 0.5f, boost);

    HandOff result;
    result.RunSpeed = rig.Mech.State().TopSpeed() * (withRun ? 1.0f : tuning.WalkShare);
    // A start well above the speeds measured, so that the first frame replaces it in the minimum.
    result.SlowestSpeed = 1000;
    // Taken after the boost phase, so that only hand-offs and footfalls after the boost's keys are
    // let go count.
    const int handOffs = rig.Model->Moves().HandOffs, footfalls = rig.Footfalls;
    // Three times the glide time, in frames. A speed that decays with that time constant is down
    // to e^-3, about 5%, by then.
    const long bleeding = std::lround(3 * tuning.BoostGlideSeconds / kPlayStep);
    // The 61 frames past the bleeding add nothing to the speeds; they leave time for a late
    // recovery or first footfall to show.
    for (long frame = 1; frame <= bleeding + 61; ++frame) {
        rig.Step(run);
        result.Recovered |= rig.Action() == KyrellAction::Recovery;
        if (result.FirstFootfall < 0 && rig.Footfalls > footfalls)
            result.FirstFootfall = static_cast<float>(frame) * kPlayStep;
        if (frame > bleeding) continue;
        const float speed =
            rig.Mech.State().Speed + ForwardOf(rig.Mech.State().LegHeading).Dot(rig.Mech.State().DriftVelocity);
        result.SlowestSpeed = std::min(result.SlowestSpeed, speed);
        result.ExcessAtEnd = speed - result.RunSpeed;
        // The excess at the start is that of the first frame after the boost, so one frame of
        // bleeding is already in it.
        if (frame == 1) result.ExcessAtStart = result.ExcessAtEnd;
    }
    // The floor of 0.001 keeps the division defined if the run's speed is 0.
    result.SlowestShare = result.SlowestSpeed / std::max(result.RunSpeed, 0.001f);
    // Exactly one more: none at all fails, and so does a second hand-off while the probe watches.
    result.HandedOff = rig.Model->Moves().HandOffs == handOffs + 1;
    result.Legs = rig.Mech.State().LegHeading;
    return result;
}

/// The left stick pushed out at an angle from straight ahead, with Run held.
PlayerInput PadRun(float angle, bool boost) {
    // At 20 degrees this is about (0.34, 0.94), a push of length 1, so the angle changes the
    // direction and not how far the stick is out.
    const GroundVector stick = ForwardOf(angle);
    return {.LeftX = stick.X,
            .LeftY = stick.Z,
            .PadButtons = PadBit(Engine::PadLeftShoulder) | (boost ? PadBit(Engine::PadA) : 0)};
}

/// How a boost went with Melee pressed a moment before it.
struct Bash {
    bool Armed = false;
    float Twist = 0, Lead = 0; ///< While armed.
    float Recovery = 0;
    int Misses = 0, Hits = 0;
};

struct BashScript {
    const char* Profile = kModernProfile;
    bool HasShield = true;
    float MeleeLead = 0;    ///< Seconds before the boost; below 0: not at all.
    float ContactTime = -1; ///< Into the burn, when the shield meets something.
};

// Plays Melee, the boost and, if asked, a contact, then lets go of everything and times the
// recovery. Twist and sight lead are read while the boost still burns, before the contact or the
// release ends it.
Bash ProbeBash(KyrellScene& scene, const BashScript& script) {
    KyrellRig rig(scene, script.Profile);
    rig.ShieldCanBash = script.HasShield;
    // The shield sits 90 degrees to one side, so the torso has to turn by -90 to bring it to the
    // front.
    rig.ShieldLeadAngle = 90;
    const std::uint32_t melee = PadBit(Engine::PadRightShoulder);
    if (script.MeleeLead > 0) {
        rig.Step({.PadButtons = melee});
        // The press took one frame of the lead, so the wait is one shorter. Run plays at least one
        // frame, so a lead of up to one and a half frames skips the wait altogether.
        if (script.MeleeLead > 1.5f * kPlayStep) rig.Run(script.MeleeLead - kPlayStep);
    }

    constexpr float kBurn = 0.4f;
    const float ignition = rig.Model->Tuning().BoostIgnitionSeconds;
    const PlayerInput boost{.Keys = "W Space"};
    // A lead of exactly 0 puts Melee into the boost's own first frame; a lead above 0 was played
    // earlier, and one below 0 presses nothing.
    rig.Step({.Keys = boost.Keys, .PadButtons = script.MeleeLead == 0 ? melee : 0});
    // The frame above belongs to the boost, so it is taken off here. Without a contact the burn
    // lasts 0.4 s past the ignition, otherwise up to the contact.
    rig.Run(ignition + (script.ContactTime < 0 ? kBurn : script.ContactTime) - kPlayStep, boost);
    Bash bash{.Armed = rig.AskedBash, .Twist = rig.TorsoTwist(), .Lead = rig.SightLead()};
    // The rig has nothing for the shield to hit, so the script reports the contact to the model by
    // hand.
    if (script.ContactTime >= 0) rig.Model->Moves().EndBoostOnBash();

    for (int frame = 0; frame < 120; ++frame) {
        rig.Step();
        // Adds up whole frames spent in the recovery, so the time is exact only to about a frame;
        // kSlack in CheckBoostBash covers that.
        if (rig.Action() == KyrellAction::Recovery) bash.Recovery += kPlayStep;
    }
    // Read only after the 120 idle frames, so that a boost which ends on release has had time to
    // be counted as a miss.
    bash.Misses = rig.Model->Moves().Bash.Misses;
    bash.Hits = rig.Model->Moves().Bash.Hits;
    return bash;
}

} // namespace

void CheckRunBoost(Checker& checker, KyrellScene& scene) {
    const KyrellTuning tuning = KyrellTuning::Defaults(KyrellControlModel::kModern);
    const HandOff run = ProbeHandOff(scene, {.Keys = "W Shift"}, {.Keys = "W Shift Space"}, true);
    CheckReport(checker,
                fmt::format("Modern: run (W + Shift) and boost forward: no recovery ({}), the speed after the burn at "
                            "least {:.2f} m/s ({:.2f}x the run, want >= 0.98)",
                            run.Recovered ? "recovered" : "handed off", run.SlowestSpeed, run.SlowestShare),
                run.Runs() && run.SlowestShare >= 0.98f);
    const float glide = 3 * tuning.BoostGlideSeconds;
    CheckReport(checker,
                fmt::format("Modern: the run boost's excess over the run ({:.2f} m/s) bleeds to {:.2f} within 3 x "
                            "boostGlideSeconds ({:.2f} s; e^-3: {:.2f})",
                            run.ExcessAtStart, run.ExcessAtEnd, glide, 0.0498f * run.ExcessAtStart),
                run.ExcessAtStart > 1 && run.ExcessAtEnd >= 0 && run.ExcessAtEnd <= 0.06f * run.ExcessAtStart);
    // The distance is the run's speed times the time to the footfall, which leaves out the boost's
    // excess. The check allows one frame's travel on top of half a stride, since the footfall is
    // timed in whole frames.
    const float stride = scene.Mech.StrideLength, walked = run.RunSpeed * run.FirstFootfall;
    CheckReport(
        checker,
        fmt::format("Modern: after the run boost the first footfall comes {:.2f} s ({:.2f} m) on, within half a "
                    "stride ({:.2f} m); the heading {:.1f} deg unchanged",
                    run.FirstFootfall, walked, stride / 2, run.Legs),
        run.FirstFootfall > 0 && walked <= run.RunSpeed * kPlayStep + stride / 2 && std::abs(run.Legs) < 0.5f);

    const HandOff walk = ProbeHandOff(scene, {.Keys = "W"}, {.Keys = "W Space"}, false);
    const HandOff side = ProbeHandOff(scene, {.Keys = "D Shift"}, {.Keys = "D Shift Space"}, true);
    const HandOff diagonal = ProbeHandOff(scene, {.Keys = "W D Shift"}, {.Keys = "W D Shift Space"}, true);
    const auto recovery = [](const HandOff& probe) { return probe.Recovered ? "recovery" : "no recovery"; };
    CheckReport(checker,
                fmt::format("Modern: boosting forward without Run ({}), sideways with Run ({}) and at 45 deg with Run "
                            "({}) ends in the recovery",
                            recovery(walk), recovery(side), recovery(diagonal)),
                walk.Recovers() && side.Recovers() && diagonal.Recovers());

    // The two angles must lie on either side of RunHandoffDegrees. If that default moves below 20
    // or to 40 and beyond, the angles have to move with it.
    const HandOff near = ProbeHandOff(scene, PadRun(20, false), PadRun(20, true), true);
    const HandOff far = ProbeHandOff(scene, PadRun(40, false), PadRun(40, true), true);
    const auto ending = [](const HandOff& probe) { return probe.HandedOff ? "handed off" : "recovered"; };
    CheckReport(
        checker,
        fmt::format("Modern: on the pad, a run boost 20 deg forward-right hands off ({}), a 40 deg one recovers "
                    "({}; within {:.0f} deg)",
                    ending(near), ending(far), tuning.RunHandoffDegrees),
        near.Runs() && far.Recovers());

    // Each copy changes a single switch from the defaults, so a different ending can be put down
    // to that switch.
    KyrellTuning without = tuning, walking = tuning;
    without.RunHandoff = 0;
    walking.RunHandoffWalk = 1;
    const HandOff off = ProbeHandOff(scene, {.Keys = "W Shift"}, {.Keys = "W Shift Space"}, true, without);
    const HandOff intoWalk = ProbeHandOff(scene, {.Keys = "W"}, {.Keys = "W Space"}, false, walking);
    CheckReport(checker,
                fmt::format("Modern: runHandoff 0 recovers after a run boost ({}); runHandoffWalk 1 hands a walking "
                            "boost into the walk ({}, at least {:.2f}x the walk)",
                            ending(off), ending(intoWalk), intoWalk.SlowestShare),
                off.Recovers() && intoWalk.Runs() && intoWalk.SlowestShare >= 0.98f);
}

void CheckBoostBash(Checker& checker, KyrellScene& scene) {
    // kSlack is about 0.042 s, so the extra time of a miss may be from 0.208 to 0.292 s and the
    // recovery of a hit from 0.308 to 0.392 s.
    constexpr float kSoon = 0.1f, kLate = 0.3f, kMissRecovery = 0.25f, kHitRecovery = 0.35f, kSlack = 1 / 24.0f;
    const Bash bash = ProbeBash(scene, {});
    CheckReport(checker,
                fmt::format("Modern: Boost + Melee (RB) with a shoulder shield arms the bash; the torso leads with the "
                            "shoulder (twist {:.1f}, want -90) and the sight stays (lead {:.1f})",
                            bash.Twist, bash.Lead),
                bash.Armed && IsNear(bash.Twist, -90, 1) && std::abs(bash.Lead) < 1);

    // Each probe differs from the first one in a single setting. The one without Melee also serves
    // below as the plain boost's recovery time.
    const Bash soon = ProbeBash(scene, {.MeleeLead = kSoon}), late = ProbeBash(scene, {.MeleeLead = kLate}),
               boost = ProbeBash(scene, {.MeleeLead = -1}), bare = ProbeBash(scene, {.HasShield = false}),
               faithful = ProbeBash(scene, {.Profile = kFaithfulProfile});
    const auto armed = [](const Bash& probe) { return probe.Armed ? "armed" : "not"; };
    CheckReport(checker,
                fmt::format("Modern: Melee {:.2f} s before the boost arms it ({}); {:.2f} s before doesn't ({}); a "
                            "boost without Melee doesn't ({}), nor one without a shield ({}); KF-Faithful never bashes "
                            "({})",
                            kSoon, armed(soon), kLate, armed(late), armed(boost), armed(bare), armed(faithful)),
                soon.Armed && !late.Armed && !boost.Armed && !bare.Armed && !faithful.Armed);

    const Bash hit = ProbeBash(scene, {.ContactTime = 0.2f});
    // The recovery of a miss is judged by what it adds to a plain boost's, while that of a hit is
    // compared with 0.35 s as it stands.
    const float extra = bash.Recovery - boost.Recovery;
    CheckReport(checker,
                fmt::format("Modern: an armed boost that ends with no contact recovers {:.2f} s ({:.2f} more than "
                            "without the bash: bashMissRecovery 0.25, {} miss); a connect recovers in {:.2f} s (the "
                            "shield's 0.35)",
                            bash.Recovery, extra, bash.Misses, hit.Recovery),
                IsNear(extra, kMissRecovery, kSlack) && bash.Misses == 1 &&
                    IsNear(hit.Recovery, kHitRecovery, kSlack) && hit.Misses == 0 && hit.Hits == 1);
}
