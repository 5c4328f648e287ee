/*
 * Moves the mech's body: drive input becomes velocities, velocities become positions, and boxes,
 * floors and the map's edge correct both. Motion is kept in separate parts that MoveAndCollide
 * adds up: Speed and LateralSpeed along the legs, and DriftVelocity, KnockVelocity and
 * PushVelocity over the ground. Boosts and flight shift the walking speed into the drift, so the
 * same motion must not stay in both. StepVertical handles falling, hovering and landing, and
 * footsteps come from the distance walked or from a landing.
 */
#include "Mech/MechController.h"

#include "Gameplay/Walker.h"

#include <cmath>
#include <limits>

// How the body moves through the world: requested speeds, boosts and hops, walls, flight, footsteps.

namespace {

constexpr float kStumbleSeconds = 0.4f;

/// No step is long enough for more; a class file with a tiny stride can't fill the memory with footsteps.
constexpr int kMaxFootsteps = 16;

/// How near a point comes to a box's rectangle on the ground, as the vector from the rectangle to the point.
GroundVector FromRectangle(const Aabb& box, float x, float z) {
    // The vector is zero when the point lies inside the rectangle, so a caller that needs a
    // direction has to handle that case itself.
    return {x - Limit(x, box.Min.x, box.Max.x), z - Limit(z, box.Min.z, box.Max.z)};
}

/// The next of a row of random shares, 0..1.
float NextShare(std::uint32_t& random) {
    // A state of 0 would stay 0 through these shifts, so the seed must be something else.
    random ^= random << 13;
    random ^= random >> 17;
    random ^= random << 5;
    // The upper 24 bits fit a float exactly, which keeps the result below 1.
    return static_cast<float>(random >> 8) * 0x1p-24f;
}

} // namespace

void MechController::Knock(float distance, float directionX, float directionZ, float seconds) {
    const float length = std::hypot(directionX, directionZ);
    // The negated comparisons also turn away not-a-number.
    if (length < 1e-6f || !(distance > 0) || !(seconds > 0) || Held) return;
    Speed = WindUp = LateralSpeed = 0;
    // The direction may have any length: 6 m over 0.5 s gives 12 m/s. A new knock replaces the one
    // under way.
    KnockVelocity = GroundVector{directionX / length, directionZ / length} * (distance / seconds);
    KnockTimer = seconds;
}

/// It stands up as far as what is overhead lets it.
void MechController::StepCrouch(float dt, std::span<const Aabb> obstacles) {
    const float wanted = Crouching ? 1.0f : 0.0f;
    HeldDown = false;
    if (CrouchAmount == wanted) return;
    const float before = CrouchAmount, height = CurrentHeight(), room = Headroom(obstacles);
    // The floor on the seconds avoids a division by zero.
    CrouchAmount = MoveToward(CrouchAmount, wanted, dt / std::max(0.001f, Class.CrouchSeconds));
    // The step is tried first and its growth compared with the room measured before it. If it
    // doesn't fit, the whole step is undone, so the mech can stop slightly short of the ceiling.
    if (CurrentHeight() - height <= room) return;
    CrouchAmount = before;
    HeldDown = true;
}

// Keeps the momentum but changes its owner. The leg speeds must drop to zero, or MoveAndCollide
// would apply the same motion twice.
void MechController::WalkIntoDrift() {
    DriftVelocity += FromLegs(LateralSpeed, Speed);
    Speed = WindUp = LateralSpeed = 0;
}

// Clears the vertical speed, so a jump has to set its own after this call. The heights stored here
// are what Land measures the flight by.
void MechController::StartFlight() {
    WalkIntoDrift();
    Airborne = true;
    VerticalSpeed = 0;
    JumpStartHeight = PeakHeight = Position.y;
    AirTime = 0;
}

void MechController::Burn(float dt, const MechInput& input) {
    const bool canMove = Stance == MechStance::Free && !Destroyed && !Held;
    if (!(input.Boost > 0) || !(input.BoostAccel > 0) || !canMove) {
        Boosting = false;
        BoostAmount = 0;
        return;
    }
    // Only the first frame of a boost takes over the walking speed; after that the drift carries
    // all of it.
    if (!Boosting) WalkIntoDrift();

    const float amount = Limit(input.Boost, 0, 1);
    GroundVector direction = FromLegs(input.BoostLateral, input.BoostForward);
    // With no direction given the vector stays zero, and the thrust then brakes the drift toward a
    // standstill.
    if (const float length = direction.Length(); length > 1e-6f) direction = direction * (1.0f / length);
    // A boost speed of 20 at half boost aims for 10 m/s. The gap is closed by at most one step, so
    // the drift doesn't overshoot.
    const GroundVector gap = direction * (std::max(0.0f, input.BoostSpeed) * amount) - DriftVelocity;
    const float length = gap.Length();
    const float step = input.BoostAccel * amount * dt;
    DriftVelocity += length > step ? gap * (step / length) : gap;
    Boosting = true;
    BoostAmount = amount;
}

void MechController::SteerInAir(float dt, const MechInput& input) {
    if (!Airborne || !(input.AirAccel > 0) || (input.AirLateral == 0 && input.AirForward == 0)) return;
    const GroundVector wanted = FromLegs(input.AirLateral, input.AirForward);
    const GroundVector change = wanted * input.AirSpeed - DriftVelocity;
    const float length = change.Length();
    // Steering doesn't brake a mech that already flies faster the same way: at a drift of 15 and
    // an air speed of 10 the change points backward and is dropped.
    if (length > 1e-4f && change.Dot(wanted) > 0)
        DriftVelocity += change * std::min(1.0f, input.AirAccel * dt / length);
}

void MechController::DriveBySpeeds(float dt, const MechInput& input) {
    const bool canMove = Stance == MechStance::Free && !Destroyed;
    if (input.DashDistance > 0 && canMove) {
        const GroundVector direction = FromLegs(input.DashLateral, input.DashForward);
        Knock(input.DashDistance, direction.X, direction.Z, input.DashSeconds);
    }
    // Less traction means a longer slide: a damping of 0.3 at traction 0.5 gives 0.6 s. The floors
    // keep the result above zero, because MoveAndCollide divides by it.
    DriftSeconds = std::max(0.01f, input.DriftDamping) / std::max(0.05f, Ground.Traction);

    // Thrusters.
    Burn(dt, input);
    if (input.JumpSpeed > 0 && !Airborne && canMove && !Held) {
        StartFlight();
        VerticalSpeed = input.JumpSpeed;
    }
    SteerInAir(dt, input);

    const float top = TopSpeed();
    float limit = top * SpeedCap;
    Shake = std::max(Limit(input.Shake, 0, 1), Shake);
    // The lower cap wins; the two don't multiply. With a top speed of 20, a speed cap of 0.5 and a
    // crouch cap of 0.6, the limit is 10.
    if (IsLow()) limit = std::min(limit, top * Class.CrouchSpeedCap);

    // A boost that ends in a run keeps its speed.
    if (input.DriftToWalk > 0 && !Boosting && canMove) {
        const GroundVector forward = ForwardOf(LegHeading);
        // Of a forward drift of 12, with DriftToWalk at 8 and a limit of 10, the legs take 8 and
        // the drift keeps 4. A backward drift yields nothing.
        const float carried = Limit(DriftVelocity.Dot(forward), 0, std::min(input.DriftToWalk, limit));
        LateralSpeed = 0;
        GaitDirection = 1;
        Speed = carried;
        DriftVelocity += forward * -carried;
        // At least half a stride is credited, so the first footstep of the run comes early.
        StepDistance = std::max(Class.StrideLength * 0.5f, StepDistance);
    }

    // What the legs are asked for.
    float forward = input.RequestedSpeed, lateral = input.RequestedLateral;
    // Both parts shrink by the same factor, so the direction asked for is kept.
    if (const float length = std::hypot(forward, lateral); length > limit) {
        const float scale = limit > 0 ? limit / length : 0;
        forward *= scale;
        lateral *= scale;
    }
    if (StumbleTimer <= 0) {
        const float factor = (SlowDistance > 0 ? SlowFactor : 1.0f) * Ground.Speed;
        forward *= factor;
        lateral *= factor;
    }
    // While something else moves the mech the legs are asked for nothing, and any speed left in
    // them brakes away below.
    if (!canMove || KnockTimer > 0 || Boosting || Airborne) forward = lateral = 0;
    WantedSpeed = forward;
    WantedLateral = lateral;
    Throttle = top > 0 ? Limit(forward / top, -1, 1) : 0;
    NudgeTimer = LastThrottleInput = 0;

    WindUp = std::abs(Speed) >= 0.01f || std::abs(forward) >= 0.01f ? WindUp + dt : 0;
    // Start needs the speed from before this frame's change and Finish the one after it, so the
    // two calls must enclose the change.
    Clocks.Start(Speed, forward, top);
    const float gap = std::hypot(forward - Speed, lateral - LateralSpeed);
    if (gap > 0) {
        // Turning back counts as braking: going from 5 to -8 gives a negative product, so traction
        // sets the rate and not acceleration.
        const bool speedingUp = Speed * forward + LateralSpeed * lateral >= 0 &&
                                std::hypot(forward, lateral) > std::hypot(Speed, LateralSpeed);
        const float rate = speedingUp ? Ground.Acceleration * input.AccelRate : Ground.Traction * input.BrakeRate;
        // The share of the gap closed this frame: a gap of 10 at a rate of 5 over 0.1 s gives
        // 0.05. Both axes use the same share, so the velocity heads straight for the wanted one.
        const float step = std::min(1.0f, std::max(0.01f, rate) * dt / gap);
        const auto approach = [step](float& speed, float wanted) {
            const float next = speed + (wanted - speed) * step;
            // A change of sign stops at zero first, so the next frame can start off at the
            // acceleration rate.
            speed = speed * next < 0 ? 0 : next;
        };
        approach(Speed, forward);
        approach(LateralSpeed, lateral);
    }
    Clocks.Finish(dt, Speed, forward, top);
}

void MechController::MoveAndCollide(float dt, std::span<const Aabb> obstacles, float halfExtent) {
    if (Destroyed && Velocity().IsZero()) return; // a wreck stays where it lies, whoever walks into it
    const DirectX::XMFLOAT3 start = Position;
    const auto move = [this](const GroundVector& step) {
        Position.x += step.X;
        Position.z += step.Z;
    };

    // Walking.
    move(ForwardOf(LegHeading) * (Speed * dt));
    if (LateralSpeed != 0) move(RightOf(LegHeading) * (LateralSpeed * dt));

    // A knock lasts its time at its speed.
    if (KnockTimer > 0) {
        // Only the time that is left counts, so a long last frame doesn't carry the knock beyond
        // its distance.
        const float seconds = std::min(dt, KnockTimer);
        KnockTimer -= seconds;
        move(KnockVelocity * seconds);
        if (KnockTimer <= 1e-6f) {
            KnockVelocity = {};
            KnockTimer = 0;
        }
    }

    // A drift holds in the air and under thrust, and dies down on the ground.
    if (!DriftVelocity.IsZero()) {
        GroundVector step = DriftVelocity * dt;
        if (!Boosting && !Airborne) {
            // The distance is the exact integral of the decay, so the slide is equally long at any
            // frame rate. A drift of 10 m/s with 0.5 s covers about 5 m in all.
            const float left = std::exp(-dt / DriftSeconds);
            step = DriftVelocity * ((1.0f - left) * DriftSeconds);
            DriftVelocity = DriftVelocity * left;
            if (DriftVelocity.Length() < 0.05f) DriftVelocity = {};
        }
        move(step);
        DriftDistance = step.Length();
    }

    if (!PushVelocity.IsZero()) {
        // The same decay with a fixed time constant of 0.25 s: a push of 4 m/s moves the mech
        // about 1 m.
        const float left = std::exp(-4.0f * dt);
        const GroundVector step = PushVelocity * ((1.0f - left) * 0.25f);
        move(step);
        if (Destroyed) DriftDistance += step.Length(); // the legs of a wreck take no steps
        PushVelocity = PushVelocity * left;
        if (PushVelocity.Length() < 0.02f) PushVelocity = {};
    }

    // A long way is gone in pieces, or it would end beyond a thin wall.
    constexpr float kMostPieces = 64;
    const GroundVector way{Position.x - start.x, Position.z - start.z};
    const float length = way.Length() / (0.5f * Class.Radius());
    // Pieces are at most half a radius long until the cap is reached. A way of 5 m at radius 2
    // makes five pieces of 1 m.
    const float pieces = length > 1 ? std::ceil(std::min(length, kMostPieces)) : 1.0f;
    const GroundVector piece = way * (1.0f / pieces);
    // The whole way has already been added, so this steps back to the end of the first piece. The
    // other pieces follow one by one, with a collision check after each.
    move(piece * (1.0f - pieces));
    int bumps = Collide(obstacles);
    for (float done = 1; done < pieces; ++done) {
        move(piece);
        bumps = Collide(obstacles);
    }
    // Wedged between two things, the legs can slide along neither.
    if (bumps > 1 &&
        std::hypot(Position.x - start.x, Position.z - start.z) < 0.1f * std::hypot(Speed, LateralSpeed) * dt)
        Speed = LateralSpeed = 0;

    // The map's edge is a wall, too.
    const float bound = std::max(0.0f, halfExtent - Class.Radius());
    const GroundVector beyond{Position.x - Limit(Position.x, -bound, bound),
                              Position.z - Limit(Position.z, -bound, bound)};
    move(beyond * -1);
    // The normal points back into the map, so the edge takes speed just as a box does.
    if (beyond.X != 0) WalkInto({beyond.X > 0 ? -1.0f : 1.0f, 0});
    if (beyond.Z != 0) WalkInto({0, beyond.Z > 0 ? -1.0f : 1.0f});
}

/// Returns how often something pushed the mech back.
int MechController::Collide(std::span<const Aabb> obstacles) {
    // Two passes, so that a corner between two boxes holds too.
    int bumps = 0;
    for (int pass = 0; pass < 2; ++pass)
        for (const Aabb& box : obstacles) {
            const DirectX::XMFLOAT3 before = Position;
            CollideWithBox(box);
            // CollideWithBox reports nothing, so a push is recognised by the changed position.
            bumps += Position.x != before.x || Position.z != before.z;
        }
    return bumps;
}

// Treats the mech as an upright cylinder and pushes it out sideways only; heights merely decide
// whether the box is in the way.
void MechController::CollideWithBox(const Aabb& box) {
    const float radius = Class.Radius();
    const GroundVector out = FromRectangle(box, Position.x, Position.z);
    const float squared = out.Dot(out);
    if (squared >= radius * radius) return;
    // A box whose top is within stepping height of the feet doesn't block, nor does one that
    // starts at or above the head.
    if (box.Max.y - Position.y <= Class.StepOverHeight || box.Min.y >= Position.y + CurrentHeight()) return;

    // Out across the nearest side.
    GroundVector normal;
    float depth;
    // With the centre outside, the push goes along the shortest way out: at radius 2 and 1.5 m
    // from the box it is 0.5 m. At almost no distance that direction can't be computed.
    if (squared > 1e-8f) {
        const float length = std::sqrt(squared);
        normal = out * (1.0f / length);
        depth = radius - length;
    } else {
        // With the centre inside, the nearest side is the way out, plus a full radius: 0.3 m from
        // a side at radius 2 means a push of 2.3 m. The order here must match that of the normals.
        const float sides[] = {Position.x - box.Min.x, box.Max.x - Position.x, Position.z - box.Min.z,
                               box.Max.z - Position.z};
        constexpr GroundVector normals[] = {{-1, 0}, {1, 0}, {0, -1}, {0, 1}};
        const auto nearest = std::min_element(std::begin(sides), std::end(sides));
        normal = normals[nearest - sides];
        depth = radius + *nearest;
    }
    Position.x += normal.X * depth;
    Position.z += normal.Z * depth;
    WalkInto(normal);
}

/// Takes the speed that a wall takes, given the way out of it.
void MechController::WalkInto(const GroundVector& normal) {
    const auto walkInto = [&](const GroundVector& direction, float& speed, float wanted) {
        // 1 when walking straight into the wall and about 0.71 at 45 degrees. The sign of the
        // speed is included, so walking backward into a wall counts too. The normal must have unit
        // length.
        const float squareness = -direction.Dot(normal) * (speed > 0 ? 1.0f : -1.0f);
        if (!(squareness > 0) || std::abs(speed) <= 0.01f) return;
        BumpTimer = kBumpSeconds;
        speed = Engine::SpeedAgainstObstacle(speed, wanted, squareness);
    };
    walkInto(ForwardOf(LegHeading), Speed, WantedSpeed);
    walkInto(RightOf(LegHeading), LateralSpeed, WantedLateral);
    // Only the part of the drift that points into the wall is removed, so the mech slides on along
    // it.
    if (const float into = DriftVelocity.Dot(normal); into < 0) {
        BumpTimer = kBumpSeconds;
        DriftVelocity += normal * -into;
    }
}

/// The metres free above the head.
float MechController::Headroom(std::span<const Aabb> obstacles) const {
    constexpr float kGap = 0.01f; // What touches the head would count as a wall.
    const float radius = Class.Radius(), top = Position.y + CurrentHeight();
    float lowest = std::numeric_limits<float>::infinity();
    for (const Aabb& box : obstacles) {
        // Skips undersides below the head, and those no lower than the best found so far.
        if (box.Min.y < top || box.Min.y >= lowest) continue;
        const GroundVector out = FromRectangle(box, Position.x, Position.z);
        if (out.Dot(out) < radius * radius) lowest = box.Min.y;
    }
    // With nothing overhead the result is infinite, which leaves the callers' comparisons
    // unlimited.
    return std::max(0.0f, lowest - top - kGap);
}

void MechController::StepVertical(float dt, const MechInput& input, std::span<const Aabb> obstacles) {
    Shake = std::max(0.0f, Shake - 2.5f * dt);
    ThrustShare = 0;
    if (input.SpeedMode) Gravity = std::max(0.1f, input.Gravity);
    // On the bottom plane nothing can be underfoot, so the search through the boxes is skipped.
    if (!Airborne && Position.y <= 0) {
        Position.y = GroundHeight = 0;
        return;
    }

    // The highest thing under the feet; in the air, a foot also finds what it could step on without hitting its head.
    const float room = Headroom(obstacles);
    const float reach = Airborne ? std::min(Class.StepOverHeight, room) : 0;
    const float radius = Class.Radius();
    float ground = 0;
    for (const Aabb& box : obstacles) {
        // Tops above the feet count only within reach, so a mech standing beside a tall box isn't
        // lifted onto it.
        if (box.Max.y <= ground || box.Max.y > Position.y + reach + 0.001f) continue;
        const GroundVector out = FromRectangle(box, Position.x, Position.z);
        if (out.Dot(out) < radius * radius) ground = box.Max.y;
    }
    GroundHeight = ground;
    if (!Airborne) {
        // The small tolerance keeps a standing mech from taking off over a rounding error.
        if (Position.y - 0.02f <= ground) {
            Position.y = ground;
            return;
        }
        // Walking off an edge becomes a flight without upward speed, and the walking speed carries
        // on as drift.
        StartFlight();
    }

    // Fall, against the thrust.
    const float before = VerticalSpeed;
    VerticalSpeed -= Gravity * dt;
    if (input.SpeedMode && input.HoverThrust > 0) {
        float thrust = input.HoverThrust;
        // Solves for the thrust that ends the frame at the sink limit: falling at 5 with a limit
        // of 3 over 0.1 s asks for 20 m/s², capped at the full thrust. A slower fall gets none.
        if (input.HoverSinkLimit > 0)
            thrust = Limit((-input.HoverSinkLimit - VerticalSpeed) / std::max(1e-4f, dt), 0, input.HoverThrust);
        // The share shown stays at 0.35 or more while hovering, even when no thrust is needed.
        ThrustShare = std::max(0.35f, thrust / input.HoverThrust);
        VerticalSpeed += thrust * dt;
    }
    AirTime += dt;
    // The mean of the old and new speed gives the exact height under constant acceleration,
    // whatever the frame length.
    float rise = (VerticalSpeed + before) * 0.5f * dt;
    // The head meets the ceiling: the climb ends there and any upward speed is lost.
    if (rise > room) {
        rise = room;
        VerticalSpeed = std::min(0.0f, VerticalSpeed);
    }
    Position.y += rise;
    PeakHeight = std::max(PeakHeight, Position.y);
    // Requiring no upward speed keeps a jump from landing again in its first frame.
    if (ground >= Position.y && VerticalSpeed <= 0) Land(ground);
}

void MechController::Land(float ground) {
    ++Landings;
    LandingHeight = ground;
    Position.y = ground;
    LastRise = PeakHeight - JumpStartHeight;
    LandingDrop = PeakHeight - ground;
    // Must be read before the vertical speed is cleared below. It is positive for a fall and
    // drives both the shake and the footsteps.
    LandingSpeed = -VerticalSpeed;
    LastFlightSeconds = AirTime;
    VerticalSpeed = 0;
    Airborne = false;
    // Falling at 6 m/s shakes by 0.5; soft landings still give 0.2, and 12 m/s or more gives 1. A
    // stronger shake already running is kept.
    Shake = std::max(Limit(LandingSpeed / 12.0f, 0.2f, 1), Shake);

    // Runs from 0.455 for the softest touch to 1.3 from 10 m/s up, so a hard landing outdoes a
    // walking step, which reaches 1 at most.
    const float strength = (std::min(1.0f, LandingSpeed / 10.0f) * 0.65f + 0.35f) * 1.3f;
    AddFootstep(true, 0, strength);
    AddFootstep(false, 0, strength);
}

void MechController::AddFootstep(bool left, float forward, float strength) {
    const float across = Class.Height / 12.0f * 1.3f;
    const GroundVector foot = FromLegs(left ? -across : across, forward);
    // The strength is weighted by mass: with a mass of 95 and a footfall of 1 it passes through
    // unchanged, up to the cap of 1.
    Footsteps.push_back({{Position.x + foot.X, Position.y, Position.z + foot.Z},
                         left,
                         Limit(strength * Class.Mass * Class.Footfall / 95.0f, 0, 1),
                         Ground.Surface});
}

void MechController::StepFootsteps(float distance) {
    // Without a positive stride the loop below would never use up the distance.
    if (!(Class.StrideLength > 0)) return;
    StepDistance += distance;
    for (int steps = 0; StepDistance >= Class.StrideLength; ++steps) {
        if (steps == kMaxFootsteps) {
            // Drops the surplus whole strides but keeps the remainder, so the rhythm carries on.
            StepDistance = std::fmod(StepDistance, Class.StrideLength);
            break;
        }
        StepDistance -= Class.StrideLength;
        const float top = Class.TopSpeed();
        const float share = top > 0 ? Limit(std::abs(Speed) / top, 0, 1) : 0;
        // The foot lands half a stride ahead in the direction of the gait. Strength grows from
        // 0.35 at a standstill to 1 at the class's top speed.
        AddFootstep(LeftNext, Class.StrideLength * GaitDirection * 0.5f, share * 0.65f + 0.35f);
        LeftNext = !LeftNext;

        // Fast feet may slip on loose ground.
        if (!(Ground.StumbleChance > 0) || StumbleTimer > 0) continue;
        if (std::hypot(Speed, LateralSpeed) <= TopSpeed() * 0.8f * Ground.Speed) continue;
        // The chance applies per fast footstep: 0.1 means about one in ten. Slow steps don't draw
        // a number.
        if (Ground.StumbleChance > NextShare(StumbleRandom)) Stumble();
    }
}

void MechController::Stumble() {
    ++Stumbles;
    StumbleTimer = kStumbleSeconds;
    Speed *= 0.5f;
    LateralSpeed *= 0.5f;
}
