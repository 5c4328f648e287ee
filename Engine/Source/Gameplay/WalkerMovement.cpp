/*
 * Turns throttle and input into speed, leg yaw and torso twist, then moves the walker on the plane
 * or through a collision world and places its footfalls. Both kinds of move report the horizontal
 * distance covered, from which UpdateGait counts strides. Contact with the ground passes through
 * LeaveGround and Land, and contact with obstacles in the world through Bump. SlopeLimited, found
 * while moving, limits the speed of the next step.
 */
#include "Gameplay/Angles.h"
#include "Gameplay/Walker.h"

#include <algorithm>
#include <cmath>

// How a walker gains speed, turns, aims, moves over the ground and puts down its feet.

namespace Engine {

namespace {

// Zero counts as forwards.
float SignOf(float value) {
    return value < 0 ? -1.0f : 1.0f;
}

/// What lies below the mover's own capsule.
std::optional<QueryHit> CastDown(const CollisionWorld& world, const GroundMover& mover, float distance) {
    // The mover's position is at its feet, so the capsule's centre lies half its height above.
    const float half = mover.Height / 2;
    const DirectX::XMFLOAT3 centre{mover.Position.x, mover.Position.y + half, mover.Position.z};
    return world.ShapeCast(CollisionShape::MakeCapsule(mover.Radius, std::max(0.0f, half - mover.Radius)),
                           {.Position = centre}, {0, -1, 0}, distance, {.LayerMask = mover.LayerMask, .Accept = {}});
}

} // namespace

float SpeedAgainstObstacle(float speed, float wanted, float squareness) {
    const float left = 1.0f - std::clamp(squareness, 0.0f, 1.0f);
    // The limit comes from the wanted speed, so it doesn't shrink with each step. At speed 10,
    // wanted 10 and squareness 0.5 the first contact leaves 5, and the next again leaves 5 where
    // halving would give 2.5. A speed against the wanted direction gets no such floor.
    const float sliding = speed * wanted > 0 ? std::min(std::fabs(speed), std::fabs(wanted) * left) : 0.0f;
    return std::copysign(std::max(std::fabs(speed) * left, sliding), speed);
}

void Walker::UpdateSpeed(float dt) {
    const float top = Params.TopSpeed / 3.6f;
    const float commanded = Throttle * (Throttle < 0 ? Params.ReverseSpeed / 3.6f : top);
    float cap = std::max(0.0f, top * std::min(Params.Rules(State).SpeedFactor, SpeedCap));
    if (SlopeLimited) cap = std::min(cap, top * Params.SlopeSpeedFactor);
    // Caps limit the target and not the speed itself, so a walker above a new cap brakes down to
    // it.
    TargetSpeed = std::clamp(commanded, -cap, cap);

    // Has to follow the new target, which IsMoving reads: from rest it is what starts the wind-up.
    WindUp = IsMoving() ? WindUp + dt : 0.0f;

    const bool speedingUp = Speed * TargetSpeed >= 0 && std::fabs(Speed) < std::fabs(TargetSpeed);
    // Acceleration grows over the wind-up, which therefore yields half the speed that full
    // acceleration would. Taking half of WindUpSeconds off makes up for it: with AccelSeconds 4
    // and wind-up 1 the full rate is top / 3.5, so the first second gives 0.5 / 3.5 and the next
    // three 3 / 3.5, the whole top speed after 4 s. Braking has no wind-up.
    const float rate = speedingUp ? top / std::max(0.1f, Params.AccelSeconds - 0.5f * Params.WindUpSeconds) *
                                        std::min(1.0f, WindUp / std::max(0.001f, Params.WindUpSeconds))
                                  : top / std::max(0.05f, Params.BrakeFactor * Params.AccelSeconds);
    const float speed = Approach(Speed, TargetSpeed, rate * dt);
    // A change of direction stops at exactly zero for one step and winds up anew: from 0.2, a step
    // that would reach -0.1 gives 0.
    if (speed * Speed < 0) {
        Speed = 0;
        WindUp = 0;
    } else {
        Speed = speed;
    }
}

void Walker::UpdateTurn(float dt, const WalkerInput& input) {
    // The speed blends the turn rate from its full value at rest to TurnAtSpeed times that at top
    // speed: with 0.4, half speed gives 0.7.
    LegTurn = (SpeedFraction() * (Params.TurnAtSpeed - 1.0f) + 1.0f) * Params.TurnRate *
              Params.Rules(State).TurnFactor * std::clamp(input.TurnAxis, -1.0f, 1.0f) * dt;
    LegYaw = WrapDegrees(LegYaw + LegTurn);
    TurnRate = LegTurn / dt;
}

void Walker::UpdateAim(float dt, const WalkerInput& input) {
    // Moving the torso by hand cancels centring, but a centre command in the same step wins.
    if (std::fabs(input.TorsoAxis) > 0.01f) Centering = false;
    if (input.Centre) Centering = true;

    const float limit = std::max(0.0f, Params.TwistLimit);
    if (Centering) {
        AimYaw = LegYaw;
    } else {
        // The aim keeps its world direction while the legs turn, until the limit drags it along.
        // With a limit of 90, an aim 80 degrees off the legs and an axis of 20 want 100, get 90
        // and set AimLimited. The axis is added as degrees for this step, without dt.
        const float wanted = WrapDegrees(AimYaw - LegYaw) + input.TorsoAxis;
        const float allowed = std::clamp(wanted, -limit, limit);
        AimLimited = std::fabs(wanted - allowed) > 1e-4f;
        AimYaw = WrapDegrees(LegYaw + allowed);
    }
    AimPitch = std::min(std::max(AimPitch + input.PitchAxis, -Params.PitchDown), Params.PitchUp);

    const float target = std::clamp(WrapDegrees(AimYaw - LegYaw), -limit, limit);
    const float step =
        (Centering ? Params.CenteringFactor : 1.0f) * Params.TwistRate * Params.Rules(State).AimFactor * dt;
    // The torso follows the aim at its own rate. The twist is approached as a plain number within
    // the limits, so from 110 to -110 it swings 220 degrees across the front and never through the
    // back.
    TorsoTwist = std::clamp(Approach(TorsoTwist, target, step), -limit, limit);
    if (Centering && std::fabs(TorsoTwist) < 0.001f) Centering = false;
}

float Walker::ForwardDistance(float dt) const {
    return MotionHook ? MotionHook(dt, *this) : dt * Speed;
}

float Walker::MoveOnPlane(float dt) {
    const float yaw = DirectX::XMConvertToRadians(LegYaw);
    const float forward = ForwardDistance(dt);
    const float dx = m_BoostAdvance * BoostDirection.x + forward * std::sin(yaw);
    const float dz = m_BoostAdvance * BoostDirection.y + forward * std::cos(yaw);
    Position.x += dx;
    Position.z += dz;
    Bumped = false;
    SlopeLimited = false;
    GroundNormal = {0, 1, 0};

    if (Grounded) {
        // Up to a step's height above the plane the walker is set down on it; higher up, where its
        // owner may have put it, it starts to fall.
        if (Position.y <= Params.StepHeight)
            Position.y = 0;
        else
            LeaveGround();
    } else {
        VerticalSpeed -= Params.Gravity * dt;
        Position.y += VerticalSpeed * dt;
        if (Position.y <= 0) {
            Position.y = 0;
            // Downward speed is negative, so the impact is its opposite.
            Land(-VerticalSpeed);
        }
    }
    return std::hypot(dx, dz);
}

float Walker::MoveThroughWorld(float dt, const CollisionWorld& world) {
    GroundMover& mover = m_Mover;
    mover.Radius = Params.Radius;
    // A capsule can't be lower than its two round ends. With CrouchDrop 0.3 and a Height of 10, a
    // full crouch leaves 7, unless twice the radius is more.
    mover.Height = std::max(2.0f * Params.Radius, (1.0f - Params.CrouchDrop * CrouchAmount) * Params.Height);
    mover.StepHeight = Params.StepHeight + 0.02f;
    mover.MaxSlope = Params.MaxSlope;
    mover.Skin = 0.05f;
    mover.Mass = Params.Mass * 1000.0f;
    mover.LayerMask = 1;
    mover.Position = Position; // The owner may have moved the walker.
    mover.Grounded = Grounded;

    const DirectX::XMFLOAT3 start = Position;
    const bool wasGrounded = Grounded;
    const float yaw = DirectX::XMConvertToRadians(LegYaw);
    const float sine = std::sin(yaw), cosine = std::cos(yaw);
    const float forward = ForwardDistance(dt);
    if (!wasGrounded) VerticalSpeed -= Params.Gravity * dt;
    const DirectX::XMFLOAT3 displacement{m_BoostAdvance * BoostDirection.x + sine * forward,
                                         wasGrounded ? 0.0f : VerticalSpeed * dt,
                                         m_BoostAdvance * BoostDirection.y + cosine * forward};

    // A slow walker's step is too short to reach the top of a ledge: try it with a longer one.
    const GroundMover before = mover;
    MoveResult result = mover.Move(world, displacement);
    const float length = std::hypot(displacement.x, displacement.z);
    const float stretched = 0.15f * Params.Radius;
    // With a Radius of 2 the longer step is 0.3 m, so one of 0.05 m is stretched sixfold. It
    // counts only if it ends grounded and at least 5 cm higher; otherwise a plain wall would give
    // the walker extra way.
    if (result.HitSteep && wasGrounded && length > 1e-4f && length < stretched) {
        GroundMover second = before;
        const float factor = stretched / length;
        const MoveResult longer =
            second.Move(world, {displacement.x * factor, displacement.y, displacement.z * factor});
        if (second.Grounded && second.Position.y - start.y >= 0.05f) {
            mover = std::move(second);
            result = longer;
        }
    }

    Position = mover.Position;
    if (result.HitSteep)
        Bump(Position.x - (start.x + displacement.x), Position.z - (start.z + displacement.z));
    else if (std::fabs(Speed) > 0.01f)
        Bumped = false;

    // Small gaps and edges don't make a walker fall.
    bool grounded = mover.Grounded;
    if (wasGrounded && !grounded) {
        // Starts a little above the feet so as not to begin inside the ground, and reaches one
        // StepHeight below them.
        const DirectX::XMFLOAT3 origin{Position.x, Position.y + 0.1f, Position.z};
        const auto ground =
            world.RayCast(origin, {0, -1, 0}, Params.StepHeight + 0.1f, {.LayerMask = mover.LayerMask, .Accept = {}});
        // Ground steeper than MaxSlope doesn't hold the walker: at 45 degrees the normal's y must
        // be about 0.707 or more.
        if (ground && ground->Normal.y >= std::cos(DirectX::XMConvertToRadians(Params.MaxSlope)) - 0.001f) {
            // Beside the edge of a step that carries the walker, the ground lies lower than it can stand.
            const float drop = Position.y - ground->Point.y;
            const auto edge = drop > 0 ? CastDown(world, mover, drop) : std::nullopt;
            Position.y -= edge ? edge->Distance : drop;
            mover.Position = Position;
            mover.Grounded = grounded = true;
            mover.GroundNormal = {0, 1, 0};
            mover.GroundCollider = {};
        }
    }
    // LeaveGround and Land compare the step's start with its end, so Grounded is written only
    // after them. Land gets the speed of the fall before it clears it.
    if (wasGrounded && !grounded) LeaveGround();
    if (!wasGrounded && grounded) Land(-VerticalSpeed);
    Grounded = grounded;

    GroundNormal = mover.GroundNormal;
    // Rounding can push the normal's y just past 1, where acos gives NaN.
    const float slope = DirectX::XMConvertToDegrees(std::acos(std::clamp(GroundNormal.y, -1.0f, 1.0f)));
    // The normal leans downhill. Steep ground is walked down with care.
    const float downhill = SignOf(Speed) * (sine * GroundNormal.x + cosine * GroundNormal.z);
    // Read by UpdateSpeed in the next step. Walking backwards down the same slope counts as well,
    // through the sign of the speed.
    SlopeLimited = std::fabs(Speed) > 0.01f && grounded && slope >= Params.SlopeLimitAngle && downhill > 0;

    // The way really covered, so a walker held by a wall doesn't march on the spot.
    return std::hypot(Position.x - start.x, Position.z - start.z);
}

void Walker::LeaveGround() {
    Grounded = false;
    VerticalSpeed = 0;
    // These states stay as they are while the body drops; a knocked-down walker keeps its flag and
    // will still get up.
    if (State == WalkerState::Falling || State == WalkerState::PoweredDown || State == WalkerState::Destroyed) return;
    SetState(WalkerState::Falling);
    KnockedDown = false;
}

void Walker::Land(float impactSpeed) {
    VerticalSpeed = 0;
    Grounded = true;
    AddEvent(WalkerEvent::Type::Landing, Position, impactSpeed);
    if (State != WalkerState::Falling || KnockedDown) return;
    if (impactSpeed > Params.KnockdownSpeed) {
        KnockedDown = true;
        Crouching = false;
        // The state stays Falling, so SetState wouldn't restart the clock. GetUpDelay has to count
        // from the impact and not from the start of the fall.
        StateSeconds = 0;
    } else {
        EndCrouchedOrByMotion();
    }
}

void Walker::Bump(float blockedX, float blockedZ) {
    const float length = std::hypot(blockedX, blockedZ);
    // One that still pushes against the obstacle it stands at has hardly any speed, and doesn't bump into it anew.
    if (Bumped && (length <= 1e-4f || std::fabs(Speed) <= 0.01f)) return;
    if (length > 1e-4f && std::fabs(Speed) > 0.01f) {
        const float yaw = DirectX::XMConvertToRadians(LegYaw);
        // How squarely the obstacle is met: 1 when the move was pushed straight back against its
        // direction, 0 when sideways. Heading +Z with a blocked Z of -0.1 gives 1. Zero or less
        // means that nothing stood in the way of the motion.
        const float against = -(std::cos(yaw) * blockedZ + std::sin(yaw) * blockedX) / length * SignOf(Speed);
        if (against > 0) {
            const float before = std::fabs(Speed);
            Speed = SpeedAgainstObstacle(Speed, TargetSpeed, against);
            // Speed is taken at every contact, but the event comes only with the first.
            if (!Bumped) AddEvent(WalkerEvent::Type::Bump, Position, before - std::fabs(Speed));
            Bumped = true;
            return;
        }
    }
    Bumped = false;
}

void Walker::UpdateGait(float distance) {
    // Without a positive stride the loop below would never use up its distance.
    if (!Grounded || State == WalkerState::Falling || State == WalkerState::GettingUp || !(Params.Stride > 0)) return;
    // At rest the last direction stays, for the feet of a turn on the spot.
    if (std::fabs(Speed) > 0.01f) GaitDirection = SignOf(Speed);

    StepDistance += distance;
    const float yaw = DirectX::XMConvertToRadians(LegYaw);
    const float sine = std::sin(yaw), cosine = std::cos(yaw);
    // A step of many strides is a jump in the walker's place, not a run: it leaves no trail of feet.
    constexpr int kMostFootfalls = 64;
    for (int i = 0; StepDistance >= Params.Stride && i < kMostFootfalls; ++i) {
        // The rest carries over: 9 m with a stride of 4 puts down two feet and keeps 1 m.
        StepDistance -= Params.Stride;
        // With a hook no footfalls are listed, but strides and the change of feet still count.
        if (!MotionHook) {
            // At yaw 0 the left foot lands at -HipOffset on x, half a stride ahead in the
            // direction of walking.
            const float lateral = LeftNext ? -Params.HipOffset : Params.HipOffset;
            const float ahead = Params.Stride * GaitDirection * 0.5f;
            Footfalls.push_back({.Position = {Position.x + lateral * cosine + ahead * sine, Position.y,
                                              Position.z - lateral * sine + ahead * cosine},
                                 .Left = LeftNext,
                                 .Mass = Params.Mass,
                                 .Speed = std::fabs(Speed),
                                 .SpeedFraction = SpeedFraction()});
        }
        LeftNext = !LeftNext;
    }
    // Drops what is left after the limit of feet, and a NaN too, which would otherwise stay in the
    // sum for good.
    if (!(StepDistance < Params.Stride)) StepDistance = 0;
}

} // namespace Engine
