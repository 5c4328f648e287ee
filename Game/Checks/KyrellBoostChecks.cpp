/*
 * Plays scripted keys and sticks through the modern profile of a simulated mech and compares what
 * comes out with the tuning figures. The probes and checks build rigs of their own, so a burn in
 * one leaves no speed, recovery or gauge behind for another. CheckBoost covers how far, how long
 * and which way a Space boost carries; CheckDoublePush covers burns lit without Space and then the
 * thruster gauge; CheckModernBody covers turning, the camera's side and the bindings. Within a
 * check the order of runs matters, since later readings build on the state that earlier input
 * left. Tolerances allow for motion that advances in fixed steps.
 */
#include "Checks/KyrellRig.h"

#include <algorithm>
#include <numbers>

// The modernised scheme: the torso leads the body, and thrusters push it any way the stick points.

namespace {

using DirectX::XMFLOAT3;

// Height is left out, so a hop or uneven ground does not count as distance.
float GroundLength(const XMFLOAT3& vector) {
    return std::hypot(vector.x, vector.z);
}

GroundVector GroundBetween(const XMFLOAT3& from, const XMFLOAT3& to) {
    return {to.x - from.x, to.z - from.z};
}

/// How far a forward burn carries by the laws of motion: up to speed, on at that speed, and the glide after it.
float BoostDistance(const KyrellTuning& tuning, float burn) {
    // The burn splits at the moment top speed is reached. With made-up figures of 40 m/s² up to 20
    // m/s and a 0.25 s glide, a 1 s burn rises for 0.5 s (5 m), holds for 0.5 s (10 m) and glides
    // 20 * 0.25 = 5 m, 20 m in all. A burn shorter than toTop has no middle part, and its glide
    // starts from accel * burn.
    const float toTop = tuning.BoostTopSpeed / tuning.BoostAccel, rising = std::min(burn, toTop);
    // The glide is speed times BoostGlideSeconds because the speed decays exponentially with that
    // time constant, and the area under such a decay is exactly that product. CheckHeldBurn tests
    // the same decay from the other side, by its 1/e point.
    return tuning.BoostAccel / 2 * rising * rising + (burn - rising) * tuning.BoostTopSpeed +
           std::min(tuning.BoostTopSpeed, tuning.BoostAccel * burn) * tuning.BoostGlideSeconds;
}

/// Where a boost ends that burns for a time; a burn of 0 is a tap.
XMFLOAT3 ProbeBoost(KyrellScene& scene, const char* keys, float burn) {
    KyrellRig rig(scene, kModernProfile);
    // Ignition comes before thrust, so its time is added; without it a 0.5 s probe would burn for
    // less than 0.5 s and miss the formula.
    rig.Run(burn > 0 ? burn + rig.Model->Tuning().BoostIgnitionSeconds : 0, {.Keys = keys});
    // Three seconds without input let the glide and the recovery run out, so the position read
    // next is where the mech came to rest. Callers take that position as a distance, which relies
    // on the rig starting at the origin and facing +z.
    rig.Run(3);
    return rig.Mech.State().Position;
}

void CheckBoostDistances(Checker& checker, KyrellScene& scene) {
    const KyrellTuning tuning = KyrellTuning::Defaults(KyrellControlModel::kModern);
    const float tap = ProbeBoost(scene, "W Space", 0).z, half = ProbeBoost(scene, "W Space", 0.5f).z,
                longer = ProbeBoost(scene, "W Space", 1.5f).z;
    // A tap is measured against a burn of BoostMinBurn, not of 0: even the shortest press is
    // expected to burn that long.
    const float tapSet = BoostDistance(tuning, tuning.BoostMinBurn), halfSet = BoostDistance(tuning, 0.5f),
                longerSet = BoostDistance(tuning, 1.5f);
    // The tap and the half-second burn must pass twice, against fixed metres and against the
    // formula. The formula moves with the tuning, so the fixed metres are what catches a tuning
    // change that alters the feel.
    CheckReport(checker,
                fmt::format("Modern: a tap of W + Space boosts {:.2f} m (about 2.5, +/-0.5; {:.2f} by the physics); a "
                            "0.5 s burn {:.1f} m (9-10; {:.1f}); a 1.5 s burn {:.1f} m ({:.1f})",
                            tap, tapSet, half, halfSet, longer, longerSet),
                IsNear(tap, 2.5f, 0.5f) && IsWithinShare(tap, tapSet, 0.1f) && half > 8.5f && half < 10.5f &&
                    IsWithinShare(half, halfSet, 0.1f) && IsWithinShare(longer, longerSet, 0.1f));

    constexpr struct {
        const char* Name;
        const char* Keys;
        GroundVector Way;
    } kWays[] = {{"forward", "W Space", {0, 1}},
                 {"right", "D Space", {1, 0}},
                 {"back", "S Space", {0, -1}},
                 {"diagonal", "W D Space", {0.7071f, 0.7071f}}};
    for (const auto& [name, keys, way] : kWays) {
        // The squares of a unit vector add up to 1, so the share is a weighted mean of the two
        // axes. With a side share of 0.8 the diagonal gives 0.5 * 0.8 + 0.5 * 1 = 0.9. The back
        // share applies just when Z is negative.
        const float share =
            way.X * way.X * tuning.DashSideShare + way.Z * way.Z * (way.Z < 0 ? tuning.DashBackShare : 1.0f);
        const float tapped = GroundLength(ProbeBoost(scene, keys, 0));
        const XMFLOAT3 end = ProbeBoost(scene, keys, 0.5f);
        const float burned = GroundLength(end);
        // The floor of 0.001 keeps a mech that never moved from dividing by zero; the cosine is
        // then 0, the angle 90 degrees, and the check fails as it should.
        const float straight = way.Dot({end.x, end.z}) / std::max(burned, 0.001f);
        // Rounding can push a cosine slightly past 1, where acos returns NaN, hence the clamp.
        // Writing the diagonal as 0.7071 costs about 0.26 degrees here, well inside the limit of
        // 2.
        const float off = std::acos(std::clamp(straight, -1.0f, 1.0f)) * kDegreesPerRadian;
        CheckReport(checker,
                    fmt::format("Modern: boost {} (share {:.3f}): a tap {:.2f} m ({:.0f}% of forward's), a 0.5 s burn "
                                "{:.2f} m ({:.0f}%), {:.1f} deg off the stick's way",
                                name, share, tapped, tapped / tap * 100, burned, burned / half * 100, off),
                    IsWithinShare(tapped, share * tap, 0.05f) && IsWithinShare(burned, share * half, 0.05f) && off < 2);
    }
}

void CheckHeldBurn(Checker& checker, KyrellScene& scene) {
    KyrellRig rig(scene, kModernProfile);
    const KyrellTuning& tuning = rig.Model->Tuning();
    // A reference, not a snapshot: the readings below depend on it following the rig through later
    // runs.
    const MechState& mech = rig.Mech.State();
    rig.Run(tuning.BoostIgnitionSeconds + 1.5f, {.Keys = "W Space"});
    // The shake must equal a single HopShake, so one that repeated during the burn would fail.
    // Speed is the walking speed and stays 0 though W is held; the boost shows up in the drift
    // velocity instead.
    CheckReport(checker,
                fmt::format("Modern: W + Space held burns on and the thrust builds to {:.1f} m/s (set {:.0f}); no "
                            "footsteps during the burn ({}), the heading {:.1f} deg and the sight {:.1f} deg "
                            "unchanged, the shake {:.2f} once",
                            rig.HighestThrust, tuning.BoostTopSpeed, rig.BurnFootfalls, mech.LegHeading,
                            mech.SightHeading, rig.Shake),
                rig.Action() == KyrellAction::Boost && mech.Boosting &&
                    IsWithinShare(rig.HighestThrust, tuning.BoostTopSpeed, 0.03f) && rig.BurnFootfalls == 0 &&
                    std::abs(mech.LegHeading) < 0.5f && std::abs(mech.SightHeading) < 0.5f &&
                    IsNear(rig.Shake, tuning.HopShake) && mech.Speed == 0);

    // Space is let go while W stays down, and recovery must begin on this very step. The release
    // speed and the burn time are copied now, before the glide changes them.
    rig.Step({.Keys = "W"});
    const bool recovers = rig.Action() == KyrellAction::Recovery;
    const float released = mech.DriftSpeed(), burn = rig.Model->Moves().Boost.Time;
    rig.Run(tuning.BoostGlideSeconds, {.Keys = "W"});
    // After one time constant an exponential glide is down to 1/e of its start, so 20 m/s should
    // read about 7.4.
    const float gliding = mech.DriftSpeed(), expected = released / std::numbers::e_v<float>;
    // Recovery grows with the length of the burn up to a cap of RecoverySeconds.
    const float recovery =
        std::min(tuning.BoostRecoveryBase + tuning.BoostRecoveryPerSecond * burn, tuning.RecoverySeconds);
    // Two steps are held back: one was spent on the release above, the other stops just short of
    // the end, so the mech must still be recovering and not walking. The recovery has to be longer
    // than the glide plus those steps, or this time turns negative.
    rig.Run(recovery - tuning.BoostGlideSeconds - 2 * kPlayStep, {.Keys = "W"});
    const bool stands = rig.Action() == KyrellAction::Recovery && mech.Speed == 0;
    rig.Run(1, {.Keys = "W"});
    CheckReport(checker,
                fmt::format("Modern: let go after a {:.2f} s burn, it glides from {:.1f} to {:.1f} m/s in {:.2f} s "
                            "(1/e: {:.1f}) through a {:.2f} s recovery; then W walks ({:.1f} m/s)",
                            burn, released, gliding, tuning.BoostGlideSeconds, expected, recovery, mech.Speed),
                recovers && IsWithinShare(gliding, expected, 0.1f) && stands && rig.Action() == KyrellAction::Free &&
                    mech.Speed > 0.5f);
}

void CheckBoostWays(Checker& checker, KyrellScene& scene) {
    {
        KyrellRig rig(scene, kModernProfile);
        const MechState& mech = rig.Mech.State();
        rig.Run(rig.Model->Tuning().BoostIgnitionSeconds + 0.6f, {.Keys = "W Space"});
        rig.Run(1.2f, {.Keys = "D Space"});
        // X goes first in atan2, so 0 is straight ahead (+z) and 90 is right (+x), as for the
        // headings of the mech.
        const float heading = std::atan2(mech.DriftVelocity.X, mech.DriftVelocity.Z) * kDegreesPerRadian;
        CheckReport(checker,
                    fmt::format("Modern: the stick steers the burn: forward, then right, and after 1.2 s the boost "
                                "heads {:.0f} deg (90: right) at {:.1f} m/s; the legs {:.1f} deg, the sight {:.1f}",
                                heading, mech.DriftSpeed(), mech.LegHeading, mech.SightHeading),
                    IsNear(heading, 90, 8) && std::abs(mech.LegHeading) < 0.5f && std::abs(mech.SightHeading) < 0.5f);
    }
    KyrellRig rig(scene, kModernProfile);
    const MechState& mech = rig.Mech.State();
    rig.Run(1, {.RightX = 1});
    // The idle time lets the legs catch up with the sight; the boost below needs a settled heading
    // to be measured against.
    rig.Run(3);
    const float legs = mech.LegHeading, sight = mech.SightHeading;
    const bool turned = IsNear(sight, 90, 2.5f) && std::abs(rig.SightLead()) < 1.5f;
    const XMFLOAT3 start = mech.Position;
    rig.Run(rig.Model->Tuning().BoostIgnitionSeconds + 0.5f, {.Keys = "D Space"});
    rig.Run(2);
    const GroundVector way = GroundBetween(start, mech.Position);
    // The travel is split along the mech's own axes. At a heading of 90 degrees its right is world
    // -z, so a boost that ignored the heading would go along +x and show up as metres ahead
    // instead of right.
    const float right = RightOf(legs).Dot(way), ahead = ForwardOf(legs).Dot(way);
    // Headings are compared through Wrap180 so that a small turn across the 180 degree seam does
    // not read as almost a full circle.
    CheckReport(checker,
                fmt::format("Modern: with the sight at {:.0f} deg, a held boost right goes {:.1f} m along the mech's "
                            "right axis ({:.1f} m along its heading); the legs ({:.1f} -> {:.1f} deg) and the sight "
                            "({:.1f} -> {:.1f}) stay on the target",
                            sight, right, ahead, legs, mech.LegHeading, sight, mech.SightHeading),
                turned && right > 4 && std::abs(ahead) < 0.3f && std::abs(Wrap180(mech.LegHeading - legs)) <= 0.5f &&
                    std::abs(Wrap180(mech.SightHeading - sight)) <= 0.5f);
}

void CheckThrusterGauge(Checker& checker, KyrellScene& scene) {
    KyrellRig rig(scene, kModernProfile);
    KyrellTuning& tuning = rig.Model->Tuning();
    // Read before the cost is overwritten below; afterwards the defaults could no longer be
    // checked.
    const bool free =
        tuning.ThrusterDashCost == 0 && tuning.ThrusterSideDashCost == 0 && tuning.ThrusterBackstepCost == 0;
    // One forward dash now costs the whole gauge, so a single double push is enough to empty it.
    // The change goes into this rig's model through the reference.
    tuning.ThrusterDashCost = tuning.ThrusterCapacity;
    const PlayerInput forward{.LeftY = 1};
    rig.Run(0.1f, forward);
    rig.Run(0.1f);
    rig.Run(0.1f, forward);
    const bool emptied = rig.Model->Moves().Thrusters.IsLockedOut() && IsNear(rig.Model->Moves().Thrusters.Gauge, 0);
    // Long enough for the first burn and its recovery to end, since the refused push must find the
    // mech Free, yet short enough that the lockout still stands.
    rig.Run(1.5f);
    rig.Run(0.1f, forward);
    rig.Run(0.1f);
    rig.Step(forward);
    const bool lockedOut = rig.Action() == KyrellAction::Free && rig.Model->Moves().Refusal == "lockout";
    rig.Run(0.1f);
    rig.Step({.Keys = "D Space"});
    CheckReport(checker,
                "Modern: the thruster costs are 0 by default; set, an emptied gauge locks out the double push, and "
                "Space still boosts (heat is the limit)",
                free && emptied && lockedOut && rig.Action() == KyrellAction::BoostIgnition);
}

} // namespace

// Turns the sight for one second and follows the legs behind it. At a rate of 40 deg/s the legs
// must stand between 24 and 40.8 degrees after 1 s, which leaves room for a slow start but none
// for overshooting the rate, and past 64 after 2 s. The twist is sampled during the chase and
// again at rest, because leading and settling are separate claims.
void CheckModernBody(Checker& checker, KyrellScene& scene) {
    KyrellRig rig(scene, kModernProfile);
    const float rate = scene.Mech.LegTurnRate * rig.Model->Tuning().TurnFactor;
    rig.Run(1, {.RightX = 1});
    const float legs = rig.Mech.State().LegHeading, twist = rig.TorsoTwist();
    rig.Run(1);
    const float later = rig.Mech.State().LegHeading;
    rig.Run(3);
    CheckReport(checker,
                fmt::format("Modern: the body follows at 1.5x ({:.0f} deg after 1 s, {:.0f} after 2 s; set {:.1f} "
                            "deg/s)",
                            legs, later, rate),
                legs > 0.6f * rate && legs <= 1.02f * rate && later > 1.6f * rate && std::abs(rig.SightLead()) < 1.5f);
    CheckReport(checker,
                fmt::format("Modern: the torso leads the body toward the sight ({:.0f} deg of twist after 1 s), then "
                            "settles",
                            twist),
                twist > 10 && twist < scene.Mech.TorsoTwistRange && std::abs(rig.TorsoTwist()) < 1.5f);
    const GroundVector toCamera = GroundBetween(rig.Camera.Anchor, rig.Camera.Position);
    // The side is judged along the camera's own yaw, since the turn above has left it facing away
    // from +z.
    CheckReport(checker, "Modern: the chase cam sits 1 m over the right shoulder",
                IsNear(scene.Camera.RightOffset, 1) && RightOf(rig.Camera.Follow.Yaw).Dot(toCamera) > 0);

    const Engine::InputSystem& input = scene.Input;
    const Engine::InputAction *boost = input.FindAction("Vernier"), *radial = input.FindAction("OrderRadial");
    const auto isFree = [&](const Engine::InputAction& action, const Engine::InputBinding& binding) {
        return input.FindConflicts(action, binding).empty();
    };
    // Both actions must exist before the lines below dereference them; their leading test of clear
    // keeps a null pointer from being reached. Requiring pad A here also means the list is not
    // empty, as all_of would pass an empty one.
    bool clear = boost && radial && std::ranges::any_of(boost->Bindings, [](const Engine::InputBinding& binding) {
                     return binding.Type == Engine::BindingType::PadButton && binding.Code == Engine::PadA;
                 });
    clear = clear && std::ranges::all_of(boost->Bindings, [&](const auto& binding) { return isFree(*boost, binding); });
    // Keyboard bindings of the radial pass unexamined; at least one pad binding must exist, and
    // those present must be buttons that clash with nothing.
    clear = clear && std::ranges::any_of(radial->Bindings, &Engine::InputBinding::IsPad) &&
            std::ranges::all_of(radial->Bindings, [&](const Engine::InputBinding& binding) {
                return !binding.IsPad() ||
                       (binding.Type == Engine::BindingType::PadButton && binding.Code != Engine::PadA &&
                        binding.Code != Engine::PadView && isFree(*radial, binding));
            });
    CheckReport(checker,
                "Modern: Boost is on Space and the pad's A with no clash; the pad's order radial is on its own button "
                "(not A, not View: the free look)",
                clear);
}

void CheckBoost(Checker& checker, KyrellScene& scene) {
    CheckBoostDistances(checker, scene);
    CheckHeldBurn(checker, scene);
    CheckBoostWays(checker, scene);
}

void CheckDoublePush(Checker& checker, KyrellScene& scene) {
    KyrellRig right(scene, kModernProfile);
    const KyrellTuning& tuning = right.Model->Tuning();
    // Push, release, push: the second press has to light the burn on its first step. D then stays
    // down well past BoostFixedBurn, and the count of one burst shows that holding neither
    // prolongs nor relights it.
    right.Run(0.1f, {.Keys = "D"});
    right.Run(0.1f);
    right.Step({.Keys = "D"});
    const bool rightLit = right.Action() == KyrellAction::BoostIgnition && right.Model->Moves().Boost.Side > 0.99f;
    right.Run(tuning.BoostIgnitionSeconds + 1, {.Keys = "D"});

    KyrellRig back(scene, kModernProfile);
    const PlayerInput pulled{.LeftY = -1, .PadButtons = PadBit(Engine::PadLeftShoulder)};
    // The shoulder button is held before the stick moves, so a single push of the stick lights the
    // burn with no double push.
    back.Run(0.2f, {.PadButtons = PadBit(Engine::PadLeftShoulder)});
    back.Run(0.1f, pulled);
    const bool backLit = back.Action() == KyrellAction::BoostIgnition && back.Model->Moves().Boost.Forward < -0.99f;
    back.Run(2, pulled);
    CheckReport(checker,
                fmt::format("Modern: D pushed twice is a {:.2f} s burn right (set {:.2f}); on the pad, Run + the stick "
                            "down a back burn ({:.1f} m back)",
                            right.Model->Moves().Boost.Time, tuning.BoostFixedBurn, -back.Mech.State().Position.z),
                rightLit && right.Bursts == 1 && backLit && back.Bursts == 1 && -back.Mech.State().Position.z > 4);

    KyrellRig forward(scene, kModernProfile);
    forward.Run(0.1f, {.Keys = "W"});
    forward.Run(0.1f);
    forward.Run(tuning.BoostIgnitionSeconds + 1, {.Keys = "W"});
    // Burn time advances in whole steps, so it may miss the set value by up to one step; the extra
    // 0.0001 absorbs float rounding.
    CheckReport(checker,
                fmt::format("Modern: the double push burns {:.3f} s (set {:.2f})", forward.Model->Moves().Boost.Time,
                            tuning.BoostFixedBurn),
                forward.Bursts == 1 &&
                    IsNear(forward.Model->Moves().Boost.Time, tuning.BoostFixedBurn, kPlayStep + 0.0001f));
    CheckThrusterGauge(checker, scene);
}
