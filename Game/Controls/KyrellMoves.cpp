/*
 * Runs the state machine that takes a mech's legs from walking for a hop, boost, jump or landing.
 * Each Update first lets time pass: timers, landings and actions that have run out. Then a press
 * becomes a Request, which Serve starts or refuses, and at last the burn and the flight write the
 * frame's thrust and heat into Input and Requests. Begin moves from one action to the next and
 * restarts the clock. The order matters, since later steps act on the action that earlier ones
 * left.
 */
#include "Controls/KyrellMoves.h"

#include <cmath>
#include <utility>

namespace {

/// Frames add up to a burn's limit only nearly.
constexpr float kBurnSlack = 0.0001f;

void Steer(float& side, float& forward, const KyrellPilot& pilot, float degreesPerSecond) {
    const float angle = std::atan2(side, forward);
    const float wanted = std::atan2(pilot.MoveSide, pilot.MoveForward);
    const float most = degreesPerSecond * DirectX::XM_PI / 180.0f * pilot.Dt;
    const float steered = angle + Limit(std::remainder(wanted - angle, DirectX::XM_2PI), -most, most);
    side = std::sin(steered);
    forward = std::cos(steered);
}

} // namespace

// With a soft speed of 5, 0.1 seconds per unit above it, a base of 0.2 and a cap of 1, a landing
// at 10 takes 0.7 seconds. The cap comes before mass and heat, so these can push the result past
// LandRecoveryMax: at mass 300 the factor is 2, and 0.7 becomes 1.4.
float LandingRecoverySeconds(const KyrellDriveTuning& tuning, float landingSpeed, float mass, bool overheated) {
    const float seconds = std::max(0.0f, landingSpeed - tuning.LandRecoverySoftSpeed) * tuning.LandRecoveryPerMps +
                          tuning.LandRecoveryBase;
    return std::min(tuning.LandRecoveryMax, seconds) * std::sqrt(std::max(1.0f, mass) / 75.0f) *
           (overheated ? tuning.LandOverheatFactor : 1.0f);
}

void KyrellMoves::Update(const KyrellFrame& frame) {
    const KyrellPilot& pilot = frame.Pilot;

    // What time brings.
    StepTimers(frame);
    if (pilot.Mech) WatchLandings(frame);
    FinishTimedAction(frame);

    // What the pilot wants.
    const Request request = ReadRequest(frame);
    if (request.Kind != Move::None && pilot.Mech) Serve(request, frame);
    // Comes after Serve, which clears the bash for a new boost; a melee press shortly before the
    // boost can thus still arm it in the frame it starts.
    ArmBash(frame);

    // What the thrusters do.
    StepBurn(frame);
    if (Action == KyrellAction::JumpIgnition && ActionLength > 0)
        frame.Input.Shake = Limit(ActionTime / ActionLength, 0, 1) * 0.8f;
    StepFlight(frame);
    if (Bash.Armed && pilot.Mech) LeadShoulder(frame);

    // A lunge that finds the legs busy is forgotten.
    const Lunge lunge = std::exchange(m_Lunge, {});
    if (Action != KyrellAction::Free || !(lunge.Distance > 0) || !(lunge.Seconds > 0)) return;
    LungeLeft = lunge.Seconds;
    frame.Input.DashDistance = lunge.Distance;
    frame.Input.DashSeconds = lunge.Seconds;
    frame.Input.DashForward = 1;
    frame.Input.DashLateral = 0;
}

// A length of 0 goes with an action that has no end of its own. m_Landed falls here, so a landing
// has to set it again after the call.
void KyrellMoves::Begin(KyrellAction action, float length) {
    Action = action;
    ActionTime = 0;
    ActionLength = length;
    m_Landed = false;
}

void KyrellMoves::StepTimers(const KyrellFrame& frame) {
    const float dt = frame.Pilot.Dt;
    Bash.SinceMelee += dt;
    HopCooldown = std::max(0.0f, HopCooldown - dt);
    HandOffLeft = std::max(0.0f, HandOffLeft - dt);
    LungeLeft = std::max(0.0f, LungeLeft - dt);
    m_RefusalLeft = std::max(0.0f, m_RefusalLeft - dt);
    if (m_RefusalLeft <= 0) Refusal = "";
    Thrusters.Update(dt, Action == KyrellAction::Boost || Flight.Thrusting, frame.Modern, frame.Tuning);
    Thrusters.ClassHeat = frame.Pilot.Mech ? frame.Pilot.Mech->State().Class.ThrusterHeat : 1;
}

void KyrellMoves::WatchLandings(const KyrellFrame& frame) {
    const MechState& mech = frame.Pilot.Mech->State();
    // Jump sets the flag after this step has run, and on the next frame the mech may still stand
    // on the ground. Launching carries the action over that one frame; without it the last check
    // here would end the jump at once.
    const bool launching = std::exchange(Flight.Launching, false);
    // A count that fell belongs to a mech that was put somewhere else.
    const bool landed = m_LandingsSeen >= 0 && mech.Landings > m_LandingsSeen;
    m_LandingsSeen = mech.Landings;

    const bool interruptible =
        Action == KyrellAction::Free || Action == KyrellAction::Recovery || Action == KyrellAction::Airborne;
    if (landed && frame.Modern && interruptible) {
        const bool overheated = Flight.Overheated || mech.Stance == MechStance::PoweredDown;
        LandingSpeed = mech.LandingSpeed;
        LastLandingRecovery =
            LandingRecoverySeconds(frame.Tuning, mech.LandingSpeed, mech.Class.Mass, overheated) * mech.Ground.Landing;
        Begin(KyrellAction::Recovery, LastLandingRecovery);
        m_Landed = true;
        Flight.Thrusting = Flight.Climbing = false;
        frame.ShakeCamera(frame.Tuning.HopShake * mech.Class.ThrusterShake * std::min(1.5f, mech.LandingSpeed / 10.0f));
    }

    if (frame.Modern && Action == KyrellAction::Free && mech.Airborne) {
        Begin(KyrellAction::Airborne);
        Flight.Overheated = false;
    }
    if (Action == KyrellAction::Airborne && !mech.Airborne && !launching) {
        Begin(KyrellAction::Free);
        Flight.Thrusting = Flight.Climbing = false;
    }
}

void KyrellMoves::FinishTimedAction(const KyrellFrame& frame) {
    if (Action == KyrellAction::Free || Action == KyrellAction::Boost || Action == KyrellAction::Airborne) return;
    ActionTime += frame.Pilot.Dt;
    if (ActionTime < ActionLength) return;

    // What is left of the frame belongs to the next action.
    const float rest = ActionTime - ActionLength;
    const MechController* mech = frame.Pilot.Mech;
    switch (Action) {
    case KyrellAction::Balance:
        Hop(frame);
        break;
    case KyrellAction::Hop: {
        // A hop off an edge stiffens the legs for longer.
        const KyrellDriveTuning& tuning = frame.Tuning;
        // A hop that ends 5 lower, with LandingStiffnessHeight 10 and LandingStiffnessMax 2, has a
        // share of 0.5 and recovers 1.5 times as long. Ending higher counts as no fall.
        const float fall = mech ? std::max(0.0f, m_StartHeight - mech->State().Position.y) : 0;
        const float share = Limit(fall / std::max(0.01f, tuning.LandingStiffnessHeight), 0, 1);
        Begin(KyrellAction::Recovery, ((tuning.LandingStiffnessMax - 1.0f) * share + 1.0f) * tuning.RecoverySeconds);
        break;
    }
    case KyrellAction::BoostIgnition:
        Begin(KyrellAction::Boost);
        Boost.Time = 0;
        if (mech) frame.ShakeCamera(frame.Tuning.HopShake * mech->State().Class.ThrusterShake);
        break;
    case KyrellAction::JumpIgnition:
        Jump(frame);
        break;
    default:
        Begin(KyrellAction::Free);
        // A bash still armed when the recovery runs out has hit nothing; a hit disarms in
        // EndBoostOnBash and isn't counted here.
        if (std::exchange(Bash.Armed, false)) ++Bash.Misses;
    }
    // Begin has set the clock to 0, so the rest goes in afterwards: 0.27 seconds of a 0.25 action
    // start the next one at 0.02.
    ActionTime = rest;
}

// ---- What the pilot wants ------------------------------------------------------------------------------------------

KyrellMoves::Request KyrellMoves::ReadRequest(const KyrellFrame& frame) {
    // The button comes first: it says how long to burn.
    const KyrellPilot& pilot = frame.Pilot;
    if (pilot.BoostPressed && pilot.Mech) return frame.Modern ? PressBoost(frame) : Request{Move::Backstep, 0, -1};
    if (pilot.BoostPressed) return {};
    if (pilot.DoublePushed) return {Move::Boost, pilot.MoveSide, pilot.MoveForward};
    if (pilot.PulledBack) return {frame.Modern ? Move::Boost : Move::Backstep, 0, -1};
    return {};
}

/// The boost button: out of a landing, into a jump, a burn against the fall, or a boost.
KyrellMoves::Request KyrellMoves::PressBoost(const KyrellFrame& frame) {
    const KyrellPilot& pilot = frame.Pilot;
    Request boost{Move::Boost, pilot.MoveSide, pilot.MoveForward, true};
    if (pilot.IsCentred()) {
        boost.Side = 0;
        boost.Forward = 1;
    }
    if (!pilot.Able) return boost;

    const MechState& mech = pilot.Mech->State();
    const float ignitionHeat = Thrusters.ClassHeat * frame.Tuning.BoostIgnitionHeat;
    if (CanStepOut(frame.Tuning) && !pilot.IsCentred()) {
        // Freeing the legs here lets Serve accept the boost in this same frame; otherwise it would
        // be refused as busy.
        Begin(KyrellAction::Free);
        frame.Requests.ThrusterHeat += frame.Tuning.StepOutHeat;
        ++StepOuts;
    } else if (Action == KyrellAction::Free && pilot.IsCentred() && mech.Class.JumpFactor > 0 && !mech.Airborne) {
        Begin(KyrellAction::JumpIgnition, frame.Tuning.JumpIgnitionSeconds);
        Flight.ClimbTime = 0;
        Flight.Overheated = false;
        frame.Requests.ThrusterHeat += ignitionHeat;
        return {};
    } else if (Action == KyrellAction::Airborne && mech.Airborne) {
        // A second press during a burn costs no further ignition heat. With Climbing off, letting
        // go of the button ends the burn.
        if (!Flight.Thrusting) {
            Flight.Thrusting = true;
            Flight.Climbing = false;
            frame.Requests.ThrusterHeat += ignitionHeat;
        }
        return {};
    }
    return boost;
}

void KyrellMoves::Serve(const Request& request, const KyrellFrame& frame) {
    if (const char* refusal = WhyRefused(request, frame)) {
        Refusal = refusal;
        m_RefusalLeft = 1;
        return;
    }
    const KyrellDriveTuning& tuning = frame.Tuning;
    Thrusters.SinceUse = 0;
    if (request.Kind == Move::Backstep) {
        // Hop reads its direction from Boost once the balance time is over.
        Boost = {.Side = request.Side, .Forward = request.Forward};
        Begin(KyrellAction::Balance, tuning.BalanceSeconds);
        m_StartHeight = frame.Pilot.Mech->State().Position.y;
        HopCooldown = tuning.HopCooldownSeconds;
        return;
    }
    Boost = {request.Side, request.Forward, request.Held, request.Held ? 0 : tuning.BoostFixedBurn};
    Begin(KyrellAction::BoostIgnition, tuning.BoostIgnitionSeconds);
    Bash.Armed = Bash.ArmedThisBoost = false;
    if (!request.Held) Thrusters.Spend(CostOf(request, tuning), tuning);
    frame.Requests.ThrusterHeat += Thrusters.ClassHeat * tuning.BoostIgnitionHeat;
}

// The first reason that applies is the one shown. Needs a mech, which Update checks before Serve.
// Only a fixed burn is measured against lockout and gauge; a held one passes.
const char* KyrellMoves::WhyRefused(const Request& request, const KyrellFrame& frame) const {
    if (Action != KyrellAction::Free || frame.Pilot.Mech->State().Held) return "busy";
    if (!frame.Modern && HopCooldown > 0) return "cooldown";
    if (frame.Pilot.ShutDown) return "shut down";
    if (request.Kind == Move::Boost && !request.Held) {
        if (Thrusters.IsLockedOut()) return "lockout";
        if (Thrusters.Gauge < CostOf(request, frame.Tuning) - 0.001f) return "thrusters";
    }
    return nullptr;
}

// Squares of a unit direction add up to 1, so they blend the costs: side 0.6 and forward 0.8, with
// a side cost of 20 and a dash cost of 30, give 0.36 * 20 + 0.64 * 30 = 26.4.
float KyrellMoves::CostOf(const Request& request, const KyrellDriveTuning& tuning) {
    const float forward = request.Forward * request.Forward;
    return request.Side * request.Side * tuning.ThrusterSideDashCost +
           forward * (request.Forward < 0 ? tuning.ThrusterBackstepCost : tuning.ThrusterDashCost);
}

// ---- Hops and boosts -----------------------------------------------------------------------------------------------

void KyrellMoves::Hop(const KyrellFrame& frame) {
    const KyrellDriveTuning& tuning = frame.Tuning;
    const MechController* mech = frame.Pilot.Mech;
    Begin(KyrellAction::Hop, tuning.HopSeconds);
    frame.Input.DashDistance = (mech ? mech->State().Class.ThrusterDistance : 1) * tuning.HopDistance;
    frame.Input.DashSeconds = tuning.HopSeconds;
    frame.Input.DashForward = Boost.Forward;
    frame.Input.DashLateral = Boost.Side;
    frame.Requests.HopHeat = tuning.HopHeat;
    frame.ShakeCamera((mech ? mech->State().Class.ThrusterShake : 1) * tuning.HopShake);
}

void KyrellMoves::StepBurn(const KyrellFrame& frame) {
    if (Action != KyrellAction::Boost) return;
    const KyrellPilot& pilot = frame.Pilot;
    const KyrellDriveTuning& tuning = frame.Tuning;
    const float shortest = std::max(Boost.Fixed, tuning.BoostMinBurn);
    // A held burn lasts as long as the button but at least BoostMinBurn; a fixed one ignores the
    // button. The slack keeps frame times that sum to a hair below the limit from adding one more
    // frame.
    const bool burning = (Boost.Held && pilot.BoostHeld) || Boost.Time < shortest - kBurnSlack;
    if (!pilot.Able || !burning) return EndBurn(frame);

    if (!pilot.IsCentred()) Steer(Boost.Side, Boost.Forward, pilot, tuning.BoostSteerDegrees);
    frame.Requests.ThrusterHeat += Thrusters.Burn(pilot.Dt, pilot.Heat, tuning);
    Boost.Time += pilot.Dt;
    const float share = BoostShare(Boost.Side, Boost.Forward, tuning) * pilot.Mech->State().Class.ThrusterDistance;
    frame.Input.Boost = Thrusters.Thrust;
    frame.Input.BoostLateral = Boost.Side;
    frame.Input.BoostForward = Boost.Forward;
    frame.Input.BoostSpeed = share * tuning.BoostTopSpeed;
    frame.Input.BoostAccel = share * tuning.BoostAccel;
}

/// The boost's speed goes on into a run, or ends in a recovery.
void KyrellMoves::EndBurn(const KyrellFrame& frame) {
    const KyrellPilot& pilot = frame.Pilot;
    const KyrellDriveTuning& tuning = frame.Tuning;
    const float angle = std::abs(std::atan2(Boost.Side, Boost.Forward)) * kDegreesPerRadian;
    // Going on into a run takes a forward stick and a boost near enough to straight ahead: 45
    // degrees off is too far for a RunHandoffDegrees of 30. An armed bash goes to recovery
    // instead, where its miss is counted.
    const bool runs = pilot.Able && !Bash.Armed && tuning.RunHandoff >= 0.5f &&
                      (pilot.Run || tuning.RunHandoffWalk >= 0.5f) && pilot.Forward >= 0.5f &&
                      angle <= tuning.RunHandoffDegrees;
    if (runs) {
        Begin(KyrellAction::Free);
        frame.Input.DriftToWalk = pilot.Mech->State().TopSpeed() * (pilot.Run ? 1.0f : tuning.WalkShare);
        ++HandOffs;
        HandOffLeft = 0.8f;
        return;
    }
    // A burn of 1 second at 0.1 per second over a base of 0.2 costs 0.3 seconds, and
    // RecoverySeconds caps it. The miss penalty comes on top of the cap.
    float recovery =
        std::min(tuning.RecoverySeconds, Boost.Time * tuning.BoostRecoveryPerSecond + tuning.BoostRecoveryBase);
    if (Bash.Armed) recovery += frame.Control.BashMissRecovery;
    Begin(KyrellAction::Recovery, recovery);
}

// ---- The shield bash -----------------------------------------------------------------------------------------------

void KyrellMoves::ArmBash(const KyrellFrame& frame) {
    const ControlFrame& control = frame.Control;
    const bool melee = control.Input && control.Input->GetAction("FireGroup3").IsPressed();
    if (melee || control.ScriptedMelee) Bash.SinceMelee = 0;
    Bash.HitRecovery = control.BashHitRecovery;

    const bool boosting = Action == KyrellAction::BoostIgnition || Action == KyrellAction::Boost;
    if (frame.Modern && control.ShieldCanBash && frame.Pilot.Able && boosting) {
        // Checked in each frame of the boost, so the melee press counts shortly before it as well
        // as during it. ArmedThisBoost keeps a bash that lost its arming from getting it back in
        // the same boost.
        if (!Bash.ArmedThisBoost && Bash.SinceMelee <= frame.Tuning.BashWindowSeconds + kBurnSlack)
            Bash.Armed = Bash.ArmedThisBoost = true;
    } else if (Action != KyrellAction::Recovery) {
        // Recovery is left out so that the bash stays armed until FinishTimedAction counts the
        // miss.
        Bash.Armed = false;
    }
}

// Does nothing unless a boost is igniting or burning. Disarms before the recovery, or its end
// would count the hit as a miss too.
void KyrellMoves::EndBoostOnBash() {
    if (Action != KyrellAction::BoostIgnition && Action != KyrellAction::Boost) return;
    Bash.Armed = false;
    ++Bash.Hits;
    Begin(KyrellAction::Recovery, Bash.HitRecovery);
}

/// The torso turns the shield into the way of the charge.
void KyrellMoves::LeadShoulder(const KyrellFrame& frame) const {
    const MechState& mech = frame.Pilot.Mech->State();
    const float lead = frame.Control.ShieldLeadAngle;
    const GroundVector velocity = mech.Velocity();
    // At a speed of 1 or less the boost's own direction stands in for the velocity, turned out of
    // the body's frame by LegHeading.
    const float heading = velocity.Length() > 1
                              ? std::atan2(velocity.X, velocity.Z) * kDegreesPerRadian
                              : std::atan2(Boost.Side, Boost.Forward) * kDegreesPerRadian + mech.LegHeading;
    frame.Input.AimAbsolute = true;
    frame.Input.AimHeading = mech.TorsoHeadingToward(lead, heading);
    // Brings the shield round within the ignition: a lead of 30 over 0.3 seconds counts as 90 and
    // gives 300 degrees per second, a lead of 120 gives 400.
    frame.Input.AimRate = std::max(std::abs(lead), 90.0f) / std::max(0.05f, frame.Tuning.BoostIgnitionSeconds);
}

// ---- In the air ----------------------------------------------------------------------------------------------------

void KyrellMoves::Jump(const KyrellFrame& frame) {
    if (!frame.Pilot.Able) return Begin(KyrellAction::Free);
    const MechClass& mechClass = frame.Pilot.Mech->State().Class;
    Begin(KyrellAction::Airborne);
    frame.Input.JumpSpeed = frame.Tuning.JumpKickSpeed * mechClass.JumpFactor;
    Flight.Thrusting = Flight.Climbing = Flight.Launching = true;
    Flight.ClimbTime = 0;
    frame.ShakeCamera(frame.Tuning.HopShake * mechClass.ThrusterShake);
}

void KyrellMoves::StepFlight(const KyrellFrame& frame) {
    const KyrellPilot& pilot = frame.Pilot;
    const KyrellDriveTuning& tuning = frame.Tuning;
    if (!frame.Modern || Action != KyrellAction::Airborne || !pilot.Mech) return;
    // Stays set until the next jump or fall, so the landing takes the overheated recovery even if
    // the pilot is able again by then.
    if (!pilot.Able) Flight.Overheated = true;
    // Goes before the steering, which has to know whether the thrust ended in this frame.
    if (Flight.Thrusting) StepThrust(frame);

    // Steering, weaker without thrust.
    const GroundVector stick = PastDeadZone(pilot.MoveX, pilot.MoveY, tuning.StickDeadZone);
    const float length = stick.Length();
    if (length <= 0) return;
    const float share =
        BoostShare(stick.X / length, stick.Z / length, tuning) * pilot.Mech->State().Class.ThrusterDistance;
    frame.Input.AirLateral = stick.X;
    frame.Input.AirForward = stick.Z;
    frame.Input.AirSpeed = share * tuning.BoostTopSpeed;
    frame.Input.AirAccel = share * tuning.BoostAccel * (Flight.Thrusting ? tuning.AirControl : tuning.AirControlCoast);
}

void KyrellMoves::StepThrust(const KyrellFrame& frame) {
    const KyrellPilot& pilot = frame.Pilot;
    const KyrellDriveTuning& tuning = frame.Tuning;
    // A tap climbs for a moment; a landing burn lasts only while the button is held.
    const bool tapClimbs = Flight.Climbing && Flight.ClimbTime < tuning.BoostMinBurn - kBurnSlack;
    // With BoostMinBurn 0.2 and JumpMaxBurnSeconds 1, a tap climbs for 0.2 seconds and a held
    // button for 1. After that only a new press lights the thrusters again, as a landing burn.
    const bool climbedOut = Flight.Climbing && Flight.ClimbTime >= tuning.JumpMaxBurnSeconds - kBurnSlack;
    if (!pilot.Able || (!pilot.BoostHeld && !tapClimbs) || climbedOut) {
        Flight.Thrusting = Flight.Climbing = false;
        return;
    }
    frame.Requests.ThrusterHeat += Thrusters.Burn(pilot.Dt, pilot.Heat, tuning);
    if (Flight.Climbing) Flight.ClimbTime += pilot.Dt;
    // Gravity is added so that full thrust leaves JumpFactor * JumpThrust to climb with: 8 and a
    // gravity of 10 give 18. Half thrust gives 9, which no longer outweighs gravity.
    frame.Input.HoverThrust =
        (pilot.Mech->State().Class.JumpFactor * tuning.JumpThrust + tuning.Gravity) * Thrusters.Thrust;
    frame.Input.HoverSinkLimit = Flight.Climbing ? 0 : std::max(0.01f, tuning.LandingBurnDescent);
}
