/*
 * Advances the mech by one frame. The raw input first becomes the orders that its condition
 * allows; these drive stance, speed, legs and torso, and then the body is moved. The order counts:
 * the torso is limited against the new leg heading, and footsteps need the distance that the move
 * really covered. The helpers work directly on the shared MechState. While the engine's walker
 * drives, it takes over nearly all of this, and only the slump and the jolt are stepped here.
 */
#include "Mech/MechController.h"

#include <cmath>

// The frame of the game's own drive: orders, throttle, legs, torso. MechMotion.cpp moves the body.

namespace {

struct Detent {
    float Throttle;
    std::string_view Name;
};
// Must stay in ascending order: NextDetent takes the first match from either end.
constexpr Detent kDetents[] = {
    {-1.0f, "Full Reverse"}, {0.0f, "Stop"}, {1.0f / 3.0f, "1/3"}, {2.0f / 3.0f, "2/3"}, {1.0f, "Full"}};

// Returns the nearest detent beyond the lever, or the lever's own place when there is none. From
// 0.5 it goes up to 2/3 or down to 1/3. The margin of 0.001 keeps a lever that rests on a detent,
// give or take rounding, from finding that same detent again.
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
    // Runs on in every stance. Whoever starts a change of stance sets it to zero, and the change
    // is complete after BraceSeconds, in either direction.
    mech.StanceTimer += dt;
    if (mech.StanceTimer >= mech.Class.BraceSeconds) {
        if (mech.Stance == MechStance::Bracing) mech.Stance = MechStance::Braced;
        if (mech.Stance == MechStance::LeavingBrace) mech.Stance = MechStance::Free;
    }
    if (input.CrouchToggle) mech.Crouching = !mech.Crouching;
}

// Slump goes from 0, upright, to 1, hanging. Each divisor is the time for the whole way, so a
// StartupTimeScale of 0.75 raises the mech in 0.9 seconds. The floor of 0.05 prevents a division
// by zero.
void StepSlump(MechState& mech, float dt) {
    if (mech.Stance != MechStance::PoweredDown)
        mech.Slump = MoveToward(mech.Slump, 0, dt / std::max(0.05f, mech.Class.StartupTimeScale * 1.2f));
    else if (mech.ActuatorsStarting)
        mech.Slump = MoveToward(mech.Slump, 0, dt / std::max(0.05f, mech.ActuatorsStageSeconds));
    else
        mech.Slump = MoveToward(mech.Slump, 1, dt / std::max(0.05f, mech.Class.PowerDownSeconds));
}

/// What the mech makes of its orders: a wreck and a powered-down mech hear nothing, a held one only struggles and aims,
/// a staggered one doesn't drive and a stumbling one slides on.
MechInput WorkingInput(MechState& mech, const MechInput& input) {
    MechInput orders = mech.Destroyed || mech.Stance == MechStance::PoweredDown ? MechInput{} : input;
    if (mech.Held) {
        // Taken from the filtered orders, so a wreck or a mech without power doesn't struggle.
        mech.Struggle = Limit(std::max(std::abs(orders.ThrottleAxis), std::abs(orders.TurnAxis)), 0, 1);
        MechInput held;
        held.AimYawDelta = orders.AimYawDelta;
        held.AimPitchDelta = orders.AimPitchDelta;
        held.CentreTorso = orders.CentreTorso;
        // Keeps the throttle at zero, so that the mech doesn't set off when it is let go.
        held.FullStop = true;
        return held;
    }
    // The aim is left in the orders; StepTorso halves the twist rate meanwhile.
    if (mech.StaggerTimer > 0) {
        orders.ThrottleAxis = orders.TurnAxis = 0;
        orders.BraceToggle = orders.CrouchToggle = false;
        orders.RequestedSpeed = orders.RequestedLateral = 0;
        orders.DashDistance = orders.Boost = orders.DriftToWalk = 0;
        orders.JumpSpeed = orders.HoverThrust = orders.AirLateral = orders.AirForward = 0;
        return orders;
    }
    if (mech.StumbleTimer > 0) {
        // Asking for the speed it already has lets the mech slide on when it is driven by speeds.
        // For the throttle drive, Update skips StepSpeed instead.
        orders.RequestedSpeed = mech.Speed;
        orders.RequestedLateral = mech.LateralSpeed;
        orders.ThrottleAxis = orders.TurnAxis = 0;
        orders.FullStop = false;
        orders.DashDistance = orders.JumpSpeed = 0;
    }
    // A toggle during the change turns it round: Bracing becomes LeavingBrace, and the full
    // BraceSeconds run again.
    if (orders.BraceToggle) {
        const bool bracing = mech.Stance == MechStance::Bracing || mech.Stance == MechStance::Braced;
        mech.Stance = bracing ? MechStance::LeavingBrace : MechStance::Bracing;
        mech.StanceTimer = 0;
    }
    return orders;
}

void StepThrottle(MechState& mech, float dt, const MechInput& input) {
    // Comes before the axis, so a push in the same frame still moves the lever from zero.
    if (input.FullStop) mech.Throttle = 0;

    const float push = Limit(input.ThrottleAxis, -1, 1);
    // The last push is stored in every frame, even a zero one. That tells a fresh push, which
    // jumps one detent, from a held one.
    const float last = std::exchange(mech.LastThrottleInput, push);
    if (std::abs(push) > mech.Handling.ThrottleStep) {
        if (std::abs(last) > mech.Handling.ThrottleStep) {
            // Held: after a moment the lever slides on.
            mech.NudgeTimer += dt;
            if (mech.NudgeTimer > mech.Handling.ThrottleNudgeDelay)
                mech.Throttle += std::copysign(mech.Handling.ThrottleNudgeRate, push) * dt;
        } else {
            mech.NudgeTimer = 0;
            mech.Throttle = NextDetent(mech.Throttle, push);
        }
    } else if (std::abs(push) > mech.Handling.ThrottleDeadZone) {
        // A light push moves the lever in proportion: at a quarter push it slides at a quarter of
        // ThrottleNudgeRate.
        mech.Throttle += push * mech.Handling.ThrottleNudgeRate * dt;
    }
    mech.Throttle = Limit(mech.Throttle, -1, 1);
}

// Finds the speed asked for, then moves Speed towards it at a rate that depends on whether the
// mech speeds up or brakes.
void StepSpeed(MechState& mech, float dt) {
    const float top = mech.TopSpeed();
    // From km/h to m/s: 12 km/h are 3.33 m/s.
    const float reverse = mech.Class.ReverseSpeedKmh / 3.6f * mech.SpeedFactor;

    // The speed that throttle, ground and stance ask for.
    const float slow = mech.SlowDistance > 0 ? mech.SlowFactor : 1.0f;
    float target = slow * mech.Ground.Speed * mech.Throttle * (mech.Throttle >= 0 ? top : reverse);
    // Both caps are shares of the forward top speed, in reverse too. They are applied one after
    // the other, so the tighter one wins.
    if (mech.IsLow()) target = Limit(target, -mech.Class.CrouchSpeedCap * top, mech.Class.CrouchSpeedCap * top);
    target = Limit(target, -mech.SpeedCap * top, mech.SpeedCap * top);
    // Outside the Free stance, and as a wreck, the mech brakes to a stop instead of halting at
    // once.
    if (mech.Stance != MechStance::Free || mech.Destroyed) target = 0;
    mech.WantedSpeed = target;

    mech.Clocks.Start(mech.Speed, target, top);
    // Time since the mech got going. It returns to zero only at rest with no speed asked for, or
    // when Speed changes sign below.
    mech.WindUp = std::abs(mech.Speed) < 0.01f && std::abs(target) < 0.01f ? 0 : mech.WindUp + dt;

    // Seventy tonnes get going slowly and stop sooner.
    const bool speedingUp = mech.Speed * target >= 0 && std::abs(mech.Speed) < std::abs(target);
    const float braking =
        top / std::max(0.05f, mech.Class.BrakeFraction * mech.Class.AccelerationSeconds) * mech.Ground.Traction;
    float rate = braking;
    // The rate grows in a straight line during WindUpSeconds, which costs half that time; the
    // divisor gives it back. With 4 seconds and a wind-up of 0.4 it is 3.8: the wind-up yields 0.2
    // of the full rate, the other 3.6 seconds the rest, so top speed comes after 4 seconds.
    if (speedingUp)
        rate = top / std::max(0.1f, mech.Class.AccelerationSeconds - 0.5f * mech.Class.WindUpSeconds) *
               std::min(1.0f, mech.WindUp / std::max(0.001f, mech.Class.WindUpSeconds)) * mech.Ground.Acceleration;

    const float before = mech.Speed;
    mech.Speed = MoveToward(mech.Speed, target, rate * dt);
    // Reversing goes through a real stop, and the other direction begins with a wind-up of its
    // own.
    if (before * mech.Speed < 0) mech.Speed = mech.WindUp = 0;
    mech.LateralSpeed = MoveToward(mech.LateralSpeed, 0, braking * dt); // what is left of a strafe
    mech.WantedLateral = 0;
    mech.Clocks.Finish(dt, mech.Speed, target, top);
}

// Returns the turn of this frame in signed degrees; Update makes footsteps from it. The rate falls
// in a straight line with speed: with FullSpeedTurn at 0.65, half of top speed leaves 0.825 of it.
float TurnLegs(MechState& mech, float dt, float turnAxis) {
    const float top = mech.TopSpeed();
    const float share = top > 0 ? Limit(std::abs(mech.Speed) / top, 0, 1) : 0;
    const float turn = ((mech.Class.FullSpeedTurn - 1.0f) * share + 1.0f) * mech.TurnFactor * mech.Class.LegTurnRate *
                       mech.Handling.TurnScale * mech.Ground.Turn * Limit(turnAxis, -1, 1) * dt;
    mech.LegHeading = Wrap180(mech.LegHeading + turn);
    return turn;
}

void StepTorso(MechState& mech, float dt, const MechInput& input) {
    const float range = std::max(0.0f, mech.Class.TorsoTwistRange);
    // Looking around ends the centring, but an order to centre in the same frame wins because it
    // is tested second.
    if (std::abs(input.AimYawDelta) > 0.01f) mech.Centring = false;
    if (input.CentreTorso) mech.Centring = true;

    // The sight goes where the pilot looks, as far as the torso could follow.
    if (mech.Centring) {
        mech.SightHeading = mech.LegHeading;
    } else {
        // The sum isn't wrapped again before the limit. With a range of 120, a sight at 100 moved
        // by 90 wants 190 and stops at 120; wrapped, it would be -170 and jump to the other side.
        const float wanted = Wrap180(mech.SightHeading - mech.LegHeading) + input.AimYawDelta;
        const float twist = Limit(wanted, -range, range);
        if (twist != wanted) mech.TwistLimitTimer = kTwistLimitSeconds;
        mech.SightHeading = Wrap180(mech.LegHeading + twist);
    }
    mech.AimPitch = Limit(mech.AimPitch + input.AimPitchDelta, -mech.Handling.AimPitchUp, mech.Handling.AimPitchDown);

    // The torso follows at its own pace.
    const bool shaken = mech.JoltTimer > 0 || mech.StaggerTimer > 0;
    float goal = mech.SightHeading;
    float rate = (mech.Centring ? mech.Class.CenterTorsoRate : 1.0f) * mech.Class.TorsoTwistRate *
                 (shaken ? 0.5f : 1.0f) * mech.TwistFactor * dt;
    if (input.AimAbsolute) {
        goal = input.AimHeading;
        // An absolute aim brings its own rate, which neither a jolt nor heat can push down.
        rate = std::max(rate, input.AimRate * dt);
    }
    const float step = Limit(Wrap180(goal - mech.TorsoHeading), -rate, rate);
    mech.TorsoHeading = Wrap180(mech.TorsoHeading + step);
    mech.Clocks.Twist.Measure(dt, std::abs(step),
                              std::abs(step) >= rate - 1e-5f && rate > 0 && !mech.Centring && !input.AimAbsolute);

    // The legs may have turned away beneath the torso; at the end of its range it is carried along
    // with them.
    mech.TorsoHeading = Wrap180(mech.LegHeading + Limit(Wrap180(mech.TorsoHeading - mech.LegHeading), -range, range));
    if (mech.Centring && std::abs(Wrap180(mech.TorsoHeading - mech.LegHeading)) < 0.5f) mech.Centring = false;
    if (mech.Handling.TorsoLocked) mech.TorsoHeading = mech.LegHeading;
}

} // namespace

void MechController::Update(float dt, const MechInput& input, std::span<const Aabb> obstacles, float halfExtent) {
    // NaN and negative times become a frame of no length.
    if (!(dt > 0)) dt = 0;
    // The list holds the footsteps of one frame only, so they have to be read before the next
    // Update.
    Footsteps.clear();
    if (m_Walker.IsDriving()) {
        if (!m_Walker.DriveWalker(*this, dt, input, obstacles, halfExtent)) return;
        StepSlump(*this, dt);
        CountDown(JoltTimer, dt);
        HitJolt *= std::exp(-dt / 0.15f);
        return;
    }
    const MechInput orders = WorkingInput(*this, input);
    // Kept for two uses: measuring the distance moved, and going back if the numbers break.
    const DirectX::XMFLOAT3 before = Position;
    const float headingBefore = LegHeading;

    // Stance, then the drive.
    UpdateStance(*this, dt, orders);
    StepCrouch(dt, obstacles);
    DriftDistance = 0;
    if (orders.SpeedMode) {
        DriveBySpeeds(dt, orders);
    } else {
        // Clears what a boost in speed mode left behind when the drive changes to the throttle.
        Boosting = false;
        BoostAmount = 0;
        StepThrottle(*this, dt, orders);
        if (StumbleTimer <= 0) StepSpeed(*this, dt);
    }

    // Legs and torso. Turning on the spot is walking too.
    const float turn = Stance == MechStance::Free ? TurnLegs(*this, dt, orders.TurnAxis) : 0;
    Clocks.Turn.Measure(dt, std::abs(turn), std::abs(orders.TurnAxis) >= 0.99f && Stance == MechStance::Free);
    // The feet go round an arc whose radius is 1.5 m for a mech 12 m high and grows with height.
    // At that height a turn of 10 degrees counts as 0.26 m walked.
    const float pivotStep = std::abs(turn) * kRadiansPerDegree * 1.5f * Class.Height / 12.0f;
    if (Stance != MechStance::PoweredDown) StepTorso(*this, dt, orders);
    StepSlump(*this, dt);

    // The move.
    const bool wasAirborne = Airborne;
    // A knock that ends within the frame counts only for the time it had left. Read before the
    // move, so that the value is the one from the start of the frame.
    const float knockSeconds = std::min(dt, KnockTimer);
    // A held mech stays where CarryTo puts it.
    if (!Held) {
        MoveAndCollide(dt, obstacles, halfExtent);
        StepVertical(dt, orders, obstacles);
    }

    if (!KeepFinite(before, headingBefore)) return;

    // Only ground that the legs covered makes footsteps.
    const GroundVector moved{Position.x - before.x, Position.z - before.z};
    float walked;
    // With the legs alone at work, only the way along their heading counts, so a sideways slide
    // makes no steps. Otherwise the knock and the drift are taken off the whole distance, which
    // can't fall below zero.
    if (LateralSpeed == 0 && knockSeconds <= 0 && DriftDistance == 0)
        walked = std::abs(ForwardOf(LegHeading).Dot(moved));
    else
        walked = std::max(0.0f, moved.Length() - KnockVelocity.Length() * knockSeconds - DriftDistance);
    // Near a standstill the last direction stays.
    if (std::abs(Speed) > 0.05f) GaitDirection = Speed > 0 ? 1.0f : -1.0f;
    // Neither the frame of a take-off nor that of a landing adds to the stride.
    if (!wasAirborne && !Airborne) StepFootsteps(walked + pivotStep);

    SlowDistance = std::max(0.0f, SlowDistance - walked);
    for (float* timer : {&StumbleTimer, &BumpTimer, &JoltTimer, &TwistLimitTimer, &StaggerTimer}) CountDown(*timer, dt);
    // Falls to about 37 % in 0.15 seconds, whatever the frame rate.
    HitJolt *= std::exp(-dt / 0.15f);
}

// Puts the mech back to the given place and at rest when a number has become NaN or infinite.
// Returns false in that case, and Update ends the frame there.
bool MechState::KeepFinite(const DirectX::XMFLOAT3& position, float legHeading) {
    const float places = Position.x + Position.y + Position.z + LegHeading + TorsoHeading + SightHeading;
    const float speeds = Speed + LateralSpeed + VerticalSpeed + DriftVelocity.X + DriftVelocity.Z + Throttle;
    // One test serves for all: a NaN or an infinity in any term leaves the sum not finite.
    if (std::isfinite(places + speeds)) return true;

    Position = position;
    LegHeading = TorsoHeading = SightHeading = legHeading;
    Speed = LateralSpeed = VerticalSpeed = Throttle = WindUp = StepDistance = KnockTimer = 0;
    KnockVelocity = DriftVelocity = PushVelocity = {};
    Footsteps.clear();
    return false;
}

// Empty while the lever stands between two detents.
std::string_view ThrottleDetentName(const MechState& mech) {
    for (const Detent& detent : kDetents)
        if (std::abs(mech.Throttle - detent.Throttle) < 0.001f) return detent.Name;
    return {};
}
