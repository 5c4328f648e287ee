#include "Mech/MechController.h"

#include <cmath>

// The frame of the game's own drive: orders, throttle, legs, torso. MechMotion.cpp moves the body.

namespace {

struct Detent {
    float Throttle;
    std::string_view Name;
};
constexpr Detent kDetents[] = {
    {-1.0f, "Full Reverse"}, {0.0f, "Stop"}, {1.0f / 3.0f, "1/3"}, {2.0f / 3.0f, "2/3"}, {1.0f, "Full"}};

/// Seconds that the walls' and the twist limit's warnings stay on.
constexpr float kTwistLimitSeconds = 0.6f;

float NextDetent(float throttle, float direction) {
    if (direction > 0) {
        for (const Detent& detent : kDetents)
            if (detent.Throttle > throttle + 0.001f) return detent.Throttle;
    } else {
        for (auto detent = std::rbegin(kDetents); detent != std::rend(kDetents); ++detent)
            if (detent->Throttle < throttle - 0.001f) return detent->Throttle;
    }
    return throttle;
}

void CountDown(float& timer, float dt) {
    timer = std::max(0.0f, timer - dt);
}

void UpdateStance(MechState& mech, float dt, const MechInput& input) {
    mech.StanceTimer += dt;
    if (mech.StanceTimer >= mech.Class.BraceSeconds) {
        if (mech.Stance == MechStance::Bracing) mech.Stance = MechStance::Braced;
        if (mech.Stance == MechStance::LeavingBrace) mech.Stance = MechStance::Free;
    }
    if (input.CrouchToggle) mech.Crouching = !mech.Crouching;
    mech.CrouchAmount =
        MoveToward(mech.CrouchAmount, mech.Crouching ? 1.0f : 0.0f, dt / std::max(0.001f, mech.Class.CrouchSeconds));
}

void StepSlump(MechState& mech, float dt) {
    if (mech.Stance != MechStance::PoweredDown)
        mech.Slump = MoveToward(mech.Slump, 0, dt / std::max(0.05f, mech.Class.StartupTimeScale * 1.2f));
    else if (mech.ActuatorsStarting)
        mech.Slump = MoveToward(mech.Slump, 0, dt / std::max(0.05f, mech.ActuatorsStageSeconds));
    else
        mech.Slump = MoveToward(mech.Slump, 1, dt / std::max(0.05f, mech.Class.PowerDownSeconds));
}

} // namespace

void MechController::Update(float dt, const MechInput& input, std::span<const Aabb> obstacles, float halfExtent) {
    if (!(dt > 0)) dt = 0;
    Footsteps.clear();
    if (m_Walker.IsDriving()) {
        if (!m_Walker.Update(*this, dt, input, obstacles, halfExtent)) return;
        StepSlump(*this, dt);
        CountDown(JoltTimer, dt);
        HitJolt *= std::exp(-dt / 0.15f);
        return;
    }
    const MechInput orders = MakeWorkingInput(input);
    const DirectX::XMFLOAT3 before = Position;
    const float headingBefore = LegHeading;

    // Stance, then the drive.
    UpdateStance(*this, dt, orders);
    DriftDistance = 0;
    if (orders.SpeedMode) {
        DriveBySpeeds(dt, orders);
    } else {
        Boosting = false;
        BoostAmount = 0;
        StepThrottle(dt, orders);
        if (StumbleTimer <= 0) StepSpeed(dt);
    }

    // Legs and torso. Turning on the spot is walking too.
    const float turn = Stance == MechStance::Free ? TurnLegs(dt, orders.TurnAxis) : 0;
    Clocks.Turn.Measure(dt, std::abs(turn), std::abs(orders.TurnAxis) >= 0.99f && Stance == MechStance::Free);
    const float pivotStep = std::abs(turn) * kRadiansPerDegree * 1.5f * Class.Height / 12.0f;
    if (Stance != MechStance::PoweredDown) StepTorso(dt, orders);
    StepSlump(*this, dt);

    // The move.
    const bool wasAirborne = Airborne;
    const float knockSeconds = std::min(dt, KnockTimer);
    if (!Held) {
        MoveAndCollide(dt, obstacles, halfExtent);
        StepVertical(dt, orders, obstacles);
    }

    if (!KeepFinite(before, headingBefore)) return;

    // Only ground that the legs covered makes footsteps.
    const GroundVector moved{Position.x - before.x, Position.z - before.z};
    float walked;
    if (LateralSpeed == 0 && knockSeconds <= 0 && DriftDistance == 0)
        walked = std::abs(ForwardOf(LegHeading).Dot(moved));
    else
        walked = std::max(0.0f, moved.Length() - KnockVelocity.Length() * knockSeconds - DriftDistance);
    if (std::abs(Speed) > 0.05f) GaitDirection = Speed > 0 ? 1.0f : -1.0f;
    if (!wasAirborne && !Airborne) StepFootsteps(walked + pivotStep);

    SlowDistance = std::max(0.0f, SlowDistance - walked);
    for (float* timer : {&StumbleTimer, &BumpTimer, &JoltTimer, &TwistLimitTimer, &StaggerTimer}) CountDown(*timer, dt);
    HitJolt *= std::exp(-dt / 0.15f);
}

bool MechState::KeepFinite(const DirectX::XMFLOAT3& position, float legHeading) {
    const float places = Position.x + Position.y + Position.z + LegHeading + TorsoHeading + SightHeading;
    const float speeds = Speed + LateralSpeed + VerticalSpeed + DriftVelocity.X + DriftVelocity.Z + Throttle;
    if (std::isfinite(places + speeds)) return true;

    Position = position;
    LegHeading = TorsoHeading = SightHeading = legHeading;
    Speed = LateralSpeed = VerticalSpeed = Throttle = WindUp = StepDistance = KnockTimer = 0;
    KnockVelocity = DriftVelocity = PushVelocity = {};
    Footsteps.clear();
    return false;
}

/// What the mech makes of its orders: a wreck and a powered-down mech hear nothing, a held one only struggles and aims,
/// a staggered one doesn't drive and a stumbling one slides on.
MechInput MechController::MakeWorkingInput(const MechInput& input) {
    MechInput orders = Destroyed || Stance == MechStance::PoweredDown ? MechInput{} : input;
    if (Held) {
        Struggle = Limit(std::max(std::abs(orders.ThrottleAxis), std::abs(orders.TurnAxis)), 0, 1);
        MechInput held;
        held.AimYawDelta = orders.AimYawDelta;
        held.AimPitchDelta = orders.AimPitchDelta;
        held.CentreTorso = orders.CentreTorso;
        held.FullStop = true;
        return held;
    }
    if (StaggerTimer > 0) {
        orders.ThrottleAxis = orders.TurnAxis = 0;
        orders.BraceToggle = orders.CrouchToggle = false;
        orders.RequestedSpeed = orders.RequestedLateral = 0;
        orders.DashDistance = orders.Boost = orders.DriftToWalk = 0;
        orders.JumpSpeed = orders.HoverThrust = orders.AirLateral = orders.AirForward = 0;
        return orders;
    }
    if (StumbleTimer > 0) {
        orders.RequestedSpeed = Speed;
        orders.RequestedLateral = LateralSpeed;
        orders.ThrottleAxis = orders.TurnAxis = 0;
        orders.FullStop = false;
        orders.DashDistance = orders.JumpSpeed = 0;
    }
    if (orders.BraceToggle) {
        const bool bracing = Stance == MechStance::Bracing || Stance == MechStance::Braced;
        Stance = bracing ? MechStance::LeavingBrace : MechStance::Bracing;
        StanceTimer = 0;
    }
    return orders;
}

void MechController::StepThrottle(float dt, const MechInput& input) {
    if (input.FullStop) Throttle = 0;

    const float push = Limit(input.ThrottleAxis, -1, 1);
    const float last = std::exchange(LastThrottleInput, push);
    if (std::abs(push) > Handling.ThrottleStep) {
        if (std::abs(last) > Handling.ThrottleStep) {
            // Held: after a moment the lever slides on.
            NudgeTimer += dt;
            if (NudgeTimer > Handling.ThrottleNudgeDelay)
                Throttle += std::copysign(Handling.ThrottleNudgeRate, push) * dt;
        } else {
            NudgeTimer = 0;
            Throttle = NextDetent(Throttle, push);
        }
    } else if (std::abs(push) > Handling.ThrottleDeadZone) {
        Throttle += push * Handling.ThrottleNudgeRate * dt;
    }
    Throttle = Limit(Throttle, -1, 1);
}

void MechController::StepSpeed(float dt) {
    const float top = TopSpeed();
    const float reverse = Class.ReverseSpeedKmh / 3.6f * SpeedFactor;

    // The speed that throttle, ground and stance ask for.
    const float slow = SlowDistance > 0 ? SlowFactor : 1.0f;
    float target = slow * Ground.Speed * Throttle * (Throttle >= 0 ? top : reverse);
    if (Crouching) target = Limit(target, -Class.CrouchSpeedCap * top, Class.CrouchSpeedCap * top);
    target = Limit(target, -SpeedCap * top, SpeedCap * top);
    if (Stance != MechStance::Free || Destroyed) target = 0;
    WantedSpeed = target;

    Clocks.Start(Speed, target, top);
    WindUp = std::abs(Speed) < 0.01f && std::abs(target) < 0.01f ? 0 : WindUp + dt;

    // Seventy tonnes get going slowly and stop sooner.
    const bool speedingUp = Speed * target >= 0 && std::abs(Speed) < std::abs(target);
    float rate;
    if (speedingUp)
        rate = top / std::max(0.1f, Class.AccelerationSeconds - 0.5f * Class.WindUpSeconds) *
               std::min(1.0f, WindUp / std::max(0.001f, Class.WindUpSeconds)) * Ground.Acceleration;
    else
        rate = top / std::max(0.05f, Class.BrakeFraction * Class.AccelerationSeconds) * Ground.Traction;

    const float before = Speed;
    Speed = MoveToward(Speed, target, rate * dt);
    if (before * Speed < 0) Speed = WindUp = 0;
    Clocks.Finish(dt, Speed, target, top);
}

float MechController::TurnLegs(float dt, float turnAxis) {
    const float top = TopSpeed();
    const float share = top > 0 ? Limit(std::abs(Speed) / top, 0, 1) : 0;
    const float turn = ((Class.FullSpeedTurn - 1.0f) * share + 1.0f) * TurnFactor * Class.LegTurnRate *
                       Handling.TurnScale * Ground.Turn * Limit(turnAxis, -1, 1) * dt;
    LegHeading = Wrap180(LegHeading + turn);
    return turn;
}

void MechController::StepTorso(float dt, const MechInput& input) {
    const float range = std::max(0.0f, Class.TorsoTwistRange);
    if (std::abs(input.AimYawDelta) > 0.01f) Centring = false;
    if (input.CentreTorso) Centring = true;

    // The sight goes where the pilot looks, as far as the torso could follow.
    if (Centring) {
        SightHeading = LegHeading;
    } else {
        const float wanted = Wrap180(SightHeading - LegHeading) + input.AimYawDelta;
        const float twist = Limit(wanted, -range, range);
        if (twist != wanted) TwistLimitTimer = kTwistLimitSeconds;
        SightHeading = Wrap180(LegHeading + twist);
    }
    AimPitch = Limit(AimPitch + input.AimPitchDelta, -Handling.AimPitchUp, Handling.AimPitchDown);

    // The torso follows at its own pace.
    const bool shaken = JoltTimer > 0 || StaggerTimer > 0;
    float goal = SightHeading;
    float rate =
        (Centring ? Class.CenterTorsoRate : 1.0f) * Class.TorsoTwistRate * (shaken ? 0.5f : 1.0f) * TwistFactor * dt;
    if (input.AimAbsolute) {
        goal = input.AimHeading;
        rate = std::max(rate, input.AimRate * dt);
    }
    const float step = Limit(Wrap180(goal - TorsoHeading), -rate, rate);
    TorsoHeading = Wrap180(TorsoHeading + step);
    Clocks.Twist.Measure(dt, std::abs(step),
                         std::abs(step) >= rate - 1e-5f && rate > 0 && !Centring && !input.AimAbsolute);

    TorsoHeading = Wrap180(LegHeading + Limit(Wrap180(TorsoHeading - LegHeading), -range, range));
    if (Centring && std::abs(Wrap180(TorsoHeading - LegHeading)) < 0.5f) Centring = false;
    if (Handling.TorsoLocked) TorsoHeading = LegHeading;
}

std::string_view ThrottleDetentName(const MechState& mech) {
    for (const Detent& detent : kDetents)
        if (std::abs(mech.Throttle - detent.Throttle) < 0.001f) return detent.Name;
    return {};
}
