#include "Controls/KyrellControlModel.h"

#include <cmath>

// The modernised scheme's thrusters: held and fixed burns, the jump, the landing burn and the shield bash.

namespace {

/// Frames add up to a burn's limit only nearly.
constexpr float kBurnSlack = 0.0001f;

/// How long a boost's speed is said to have gone into the run.
constexpr float kHandOffSeconds = 0.8f;

} // namespace

float KyrellControlModel::BoostShare(float side, float forward) const {
    return side * side * m_Tuning.DashSideShare + forward * forward * (forward < 0 ? m_Tuning.DashBackShare : 1.0f);
}

float KyrellControlModel::BurnHeatRate() const {
    return std::exp(m_State.BurnMemory / std::max(0.01f, m_Tuning.BoostHeatGrowth)) * m_Tuning.BoostHeatRate *
           m_State.ClassThrustHeat;
}

float KyrellControlModel::LandingRecoverySeconds(float landingSpeed, float mass, bool overheated) const {
    const float seconds = std::max(0.0f, landingSpeed - m_Tuning.LandRecoverySoftSpeed) * m_Tuning.LandRecoveryPerMps +
                          m_Tuning.LandRecoveryBase;
    return std::min(m_Tuning.LandRecoveryMax, seconds) * std::sqrt(std::max(1.0f, mass) / 75.0f) *
           (overheated ? m_Tuning.LandOverheatFactor : 1.0f);
}

float KyrellControlModel::ThrusterCost(const MoveRequest& request) const {
    const float forward = request.Forward * request.Forward;
    return request.Side * request.Side * m_Tuning.ThrusterSideDashCost +
           forward * (request.Forward < 0 ? m_Tuning.ThrusterBackstepCost : m_Tuning.ThrusterDashCost);
}

/// The boost button: out of a landing, into a jump, a burn against the fall, or a boost.
KyrellControlModel::MoveRequest KyrellControlModel::PressBoost(const Pilot& pilot) {
    MoveRequest boost{KyrellMove::Boost, pilot.MoveSide, pilot.MoveForward, true};
    if (pilot.IsCentred()) {
        boost.Side = 0;
        boost.Forward = 1;
    }
    if (!pilot.Able) return boost;

    const float ignitionHeat = m_State.ClassThrustHeat * m_Tuning.BoostIgnitionHeat;
    if (CanStepOut() && !pilot.IsCentred()) {
        Begin(KyrellAction::Free);
        m_Requests.ThrusterHeat += m_Tuning.StepOutHeat;
        ++m_State.StepOuts;
    } else if (m_State.Action == KyrellAction::Free && pilot.IsCentred() && pilot.Mech->State().Class.JumpFactor > 0 &&
               !pilot.Mech->State().Airborne) {
        Begin(KyrellAction::JumpIgnition, m_Tuning.JumpIgnitionSeconds);
        m_State.Move = KyrellMove::None;
        m_State.ClimbTime = 0;
        m_State.OverheatedInAir = false;
        m_Requests.ThrusterHeat += ignitionHeat;
        return {};
    } else if (m_State.Action == KyrellAction::Airborne && pilot.Mech->State().Airborne) {
        if (!m_State.ThrustOn) {
            m_State.ThrustOn = true;
            m_State.Climbing = false;
            m_Requests.ThrusterHeat += ignitionHeat;
        }
        return {};
    }
    return boost;
}

void KyrellControlModel::StartBoost(const MoveRequest& request) {
    Begin(KyrellAction::BoostIgnition, m_Tuning.BoostIgnitionSeconds);
    m_State.HeldBoost = request.Held;
    m_State.FixedBurn = request.Held ? 0 : m_Tuning.BoostFixedBurn;
    m_State.BurnTime = 0;
    m_State.BashArmed = m_State.BashArmedThisBoost = false;
    if (!request.Held) {
        const float cost = ThrusterCost(request);
        m_State.ThrusterGauge -= cost;
        if (m_State.ThrusterGauge <= 0.001f && cost > 0) {
            m_State.ThrusterGauge = 0;
            m_State.Lockout = m_Tuning.ThrusterEmptyLockout;
        }
    }
    m_Requests.ThrusterHeat += m_State.ClassThrustHeat * m_Tuning.BoostIgnitionHeat;
}

void KyrellControlModel::StepBash(const Pilot& pilot, const ControlFrame& frame) {
    const bool melee = frame.Input && frame.Input->GetAction("FireGroup3").IsPressed();
    if (melee || frame.ScriptedMelee) m_State.SinceMelee = 0;
    m_State.ShieldLeadAngle = frame.ShieldLeadAngle;
    m_State.BashHitRecovery = frame.BashHitRecovery;
    m_State.BashMissRecovery = frame.BashMissRecovery;

    const bool boosting = m_State.Action == KyrellAction::BoostIgnition || m_State.Action == KyrellAction::Boost;
    if (IsModern() && frame.ShieldCanBash && pilot.Able && boosting) {
        if (!m_State.BashArmedThisBoost && m_State.SinceMelee <= m_Tuning.BashWindowSeconds + kBurnSlack)
            m_State.BashArmed = m_State.BashArmedThisBoost = true;
    } else if (m_State.Action != KyrellAction::Recovery) {
        m_State.BashArmed = false;
    }
}

void KyrellControlModel::EndBoostOnBash() {
    if (m_State.Action != KyrellAction::BoostIgnition && m_State.Action != KyrellAction::Boost) return;
    m_State.BashArmed = false;
    ++m_State.BashHits;
    Begin(KyrellAction::Recovery, m_State.BashHitRecovery);
}

void KyrellControlModel::StepBurn(const Pilot& pilot) {
    if (m_State.Action != KyrellAction::Boost) return;
    const float shortest = std::max(m_State.FixedBurn, m_Tuning.BoostMinBurn);
    const bool burning = (m_State.HeldBoost && pilot.BoostHeld) || m_State.BurnTime < shortest - kBurnSlack;
    if (!pilot.Able || !burning) {
        EndBurn(pilot);
        return;
    }

    if (!pilot.IsCentred()) SteerBurn(pilot);
    AddBurnHeat(pilot);
    m_State.BurnTime += pilot.Dt;
    const float share = BoostShare(m_State.MoveSide, m_State.MoveForward) * pilot.Mech->State().Class.ThrusterDistance;
    m_Input.Boost = m_State.ThrustFactor;
    m_Input.BoostLateral = m_State.MoveSide;
    m_Input.BoostForward = m_State.MoveForward;
    m_Input.BoostSpeed = share * m_Tuning.BoostTopSpeed;
    m_Input.BoostAccel = share * m_Tuning.BoostAccel;
}

void KyrellControlModel::SteerBurn(const Pilot& pilot) {
    const float angle = std::atan2(m_State.MoveSide, m_State.MoveForward);
    const float wanted = std::atan2(pilot.MoveSide, pilot.MoveForward);
    const float most = m_Tuning.BoostSteerDegrees * DirectX::XM_PI / 180.0f * pilot.Dt;
    const float steered = angle + Limit(std::remainder(wanted - angle, DirectX::XM_2PI), -most, most);
    m_State.MoveSide = std::sin(steered);
    m_State.MoveForward = std::cos(steered);
}

/// Whether the boost's speed goes on into a run instead of ending in a recovery.
bool KyrellControlModel::CanHandOff(const Pilot& pilot) const {
    const float angle = std::abs(std::atan2(m_State.MoveSide, m_State.MoveForward)) * kDegreesPerRadian;
    return pilot.Able && !m_State.BashArmed && m_Tuning.RunHandoff >= 0.5f &&
           (pilot.Run || m_Tuning.RunHandoffWalk >= 0.5f) && pilot.Forward >= 0.5f &&
           angle <= m_Tuning.RunHandoffDegrees;
}

void KyrellControlModel::EndBurn(const Pilot& pilot) {
    if (CanHandOff(pilot)) {
        Begin(KyrellAction::Free);
        m_State.Move = KyrellMove::None;
        m_State.CarryShare = pilot.Run ? 1.0f : m_Tuning.WalkShare;
        m_State.HandOffTimer = kHandOffSeconds;
        ++m_State.HandOffs;
        return;
    }
    float recovery = std::min(m_Tuning.RecoverySeconds,
                              m_State.BurnTime * m_Tuning.BoostRecoveryPerSecond + m_Tuning.BoostRecoveryBase);
    if (m_State.BashArmed) recovery += m_State.BashMissRecovery;
    Begin(KyrellAction::Recovery, recovery);
}

/// The longer the thrusters burn, the faster they heat; the frame takes the exact area under that curve.
void KyrellControlModel::AddBurnHeat(const Pilot& pilot) {
    m_State.Sputtering = pilot.Heat >= m_Tuning.BoostSputterHeat;
    m_State.ThrustFactor = m_State.Sputtering ? m_Tuning.BoostSputterThrust : 1;
    const float growth = std::max(0.01f, m_Tuning.BoostHeatGrowth);
    const float before = m_State.BurnMemory;
    m_State.BurnMemory += pilot.Dt;
    m_Requests.ThrusterHeat += (std::exp(m_State.BurnMemory / growth) - std::exp(before / growth)) * growth *
                               m_Tuning.BoostHeatRate * m_State.ClassThrustHeat;
}

void KyrellControlModel::Jump(const Pilot& pilot) {
    if (!pilot.Able) {
        Begin(KyrellAction::Free);
        return;
    }
    Begin(KyrellAction::Airborne);
    m_Input.JumpSpeed = m_Tuning.JumpKickSpeed * pilot.Mech->State().Class.JumpFactor;
    m_State.ThrustOn = m_State.Climbing = m_State.Launching = true;
    m_State.ClimbTime = 0;
    ShakeCamera(m_Tuning.HopShake * pilot.Mech->State().Class.ThrusterShake);
}

void KyrellControlModel::StepFlight(const Pilot& pilot) {
    if (!IsModern() || m_State.Action != KyrellAction::Airborne || !pilot.Mech) return;
    if (!pilot.Able) m_State.OverheatedInAir = true;
    StepThrust(pilot);

    // Steering, weaker without thrust.
    const GroundVector stick = PastDeadZone(pilot.MoveX, pilot.MoveY);
    const float length = stick.Length();
    if (length <= 0) return;
    const float share = BoostShare(stick.X / length, stick.Z / length) * pilot.Mech->State().Class.ThrusterDistance;
    m_Input.AirLateral = stick.X;
    m_Input.AirForward = stick.Z;
    m_Input.AirSpeed = share * m_Tuning.BoostTopSpeed;
    m_Input.AirAccel =
        share * m_Tuning.BoostAccel * (m_State.ThrustOn ? m_Tuning.AirControl : m_Tuning.AirControlCoast);
}

void KyrellControlModel::StepThrust(const Pilot& pilot) {
    if (!m_State.ThrustOn) return;
    // A tap climbs for a moment; a landing burn lasts only while the button is held.
    const bool tapClimbs = m_State.Climbing && m_State.ClimbTime < m_Tuning.BoostMinBurn - kBurnSlack;
    const bool climbedOut = m_State.Climbing && m_State.ClimbTime >= m_Tuning.JumpMaxBurnSeconds - kBurnSlack;
    if (!pilot.Able || (!pilot.BoostHeld && !tapClimbs) || climbedOut) {
        m_State.ThrustOn = m_State.Climbing = false;
        return;
    }
    AddBurnHeat(pilot);
    if (m_State.Climbing) m_State.ClimbTime += pilot.Dt;
    m_Input.HoverThrust =
        (pilot.Mech->State().Class.JumpFactor * m_Tuning.JumpThrust + m_Tuning.Gravity) * m_State.ThrustFactor;
    m_Input.HoverSinkLimit = m_State.Climbing ? 0 : std::max(0.01f, m_Tuning.LandingBurnDescent);
}

/// The torso turns the shield into the way of the charge.
void KyrellControlModel::LeadShoulder(const MechState& mech) {
    const GroundVector velocity = mech.Velocity();
    const float heading = velocity.Length() > 1
                              ? std::atan2(velocity.X, velocity.Z) * kDegreesPerRadian
                              : std::atan2(m_State.MoveSide, m_State.MoveForward) * kDegreesPerRadian + mech.LegHeading;
    m_Input.AimAbsolute = true;
    m_Input.AimHeading = mech.TorsoHeadingToward(m_State.ShieldLeadAngle, heading);
    m_Input.AimRate =
        std::max(std::abs(m_State.ShieldLeadAngle), 90.0f) / std::max(0.05f, m_Tuning.BoostIgnitionSeconds);
}
