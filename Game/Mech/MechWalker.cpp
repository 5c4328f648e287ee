/*
 * Runs a mech on the engine's walker. Each frame DriveWalker hands over outside moves, the scaled
 * class and any change of state, applies the push slide, updates the walker, and copies the result
 * back before stance, gait and clocks are read from it. The controller's fields are the lasting
 * copy: PushWalkerState can rebuild the walker from them at any time, and does so when there is
 * none, after a power-down and after a result that was not finite.
 */
#include "Mech/MechController.h"

#include "Gameplay/Walker.h"

#include <cmath>

// The engine's walker in place of the game's own drive: the mech's class and state go in, the frame's result comes back
// into the controller's members, so that everything else reads a mech the same way.

using Engine::WalkerRequest;
using Engine::WalkerState;

// These are defined here because destroying or moving the owned walker needs Engine::Walker as a
// complete type.
WalkerSlot::WalkerSlot() = default;
WalkerSlot::~WalkerSlot() = default;
WalkerSlot::WalkerSlot(WalkerSlot&& other) noexcept = default;
WalkerSlot& WalkerSlot::operator=(WalkerSlot&& other) noexcept = default;

// A copy gets a walker of its own, so two controllers never step the same one; an empty slot
// copies as empty.
WalkerSlot::WalkerSlot(const WalkerSlot& other)
    : m_Walker(other.m_Walker ? std::make_unique<Engine::Walker>(*other.m_Walker) : nullptr) {}

WalkerSlot& WalkerSlot::operator=(const WalkerSlot& other) {
    // The temporary picks the move assignment, so this does not call itself. As the copy is
    // finished first, assigning a slot to itself works.
    return *this = WalkerSlot(other);
}

void WalkerSlot::Create() {
    m_Walker = std::make_unique<Engine::Walker>();
}
void WalkerSlot::Delete() {
    m_Walker.reset();
}

Engine::WalkerParams MakeWalkerClass(const MechClass& mechClass) {
    // Sizes the class does not give grow with its height: a height of 12 makes the radius 2.5 and
    // the hip offset 1.3, a height of 6 makes them 1.25 and 0.65.
    const float unit = mechClass.Height / 12.0f;
    Engine::WalkerParams params;
    params.ClassName = mechClass.Name;
    params.Height = mechClass.Height;
    params.Mass = mechClass.Mass;
    params.Radius = unit * 2.5f;
    // A stride of next to nothing would be walked in millions of steps.
    params.Stride = mechClass.StrideLength >= 0.01f ? mechClass.StrideLength : 0;
    params.HipOffset = unit * 1.3f;
    params.StepHeight = mechClass.StepOverHeight;
    params.MaxSlope = mechClass.MaxSlope;
    params.TopSpeed = mechClass.TopSpeedKmh;
    params.ReverseSpeed = mechClass.ReverseSpeedKmh;
    params.AccelSeconds = mechClass.AccelerationSeconds;
    params.BrakeFactor = mechClass.BrakeFraction;
    params.WindUpSeconds = mechClass.WindUpSeconds;
    params.TurnRate = mechClass.LegTurnRate;
    params.TurnAtSpeed = mechClass.FullSpeedTurn;
    // PushWalkerState uses this as both ends of a range, minus and plus, so a negative value would
    // turn the range inside out.
    params.TwistLimit = std::max(0.0f, mechClass.TorsoTwistRange);
    params.TwistRate = mechClass.TorsoTwistRate;
    params.CenteringFactor = mechClass.CenterTorsoRate;
    params.BraceSeconds = mechClass.BraceSeconds;
    params.CrouchDrop = mechClass.CrouchHeight;
    params.CrouchSeconds = mechClass.CrouchSeconds;
    params.RestartSeconds = 0;
    params.States[static_cast<int>(WalkerState::Crouched)].SpeedFactor = mechClass.CrouchSpeedCap;
    params.SourcePath = mechClass.File.string();
    return params;
}

void MechController::SetWalkerMode(DriveMode mode) {
    // Setting the same mode again must not restart a walker in mid-step. Leaving the walker needs
    // no copying back, because DriveWalker has already written its results into the controller.
    if (mode == WalkerMode) return;
    WalkerMode = mode;
    if (mode == DriveMode::EngineWalker)
        PushWalkerState();
    else
        Walker.Delete();
}

void MechController::SetWalker(const Engine::CollisionWorld* world, std::uint64_t firstDynamic) {
    // Kept as a bare pointer: the world must outlive its use here or be replaced by another call.
    // Null is allowed, and the push slide then meets no obstacle.
    WalkerWorld = world;
    WalkerFirstDynamic = firstDynamic;
    if (Walker) Walker->Collision.Clear();
}

void MechController::PushWalkerState() {
    if (!Walker) Walker.Create();
    Engine::Walker& walker = *Walker;
    // The reset has to come before the copying, which it would otherwise undo, and Params before
    // the twist, which is limited by them.
    walker.ResetState();
    walker.Params = MakeWalkerClass(Class);
    walker.Position = Position;
    walker.LegYaw = Wrap180(LegHeading);
    // The walker keeps the torso relative to its legs, the controller as a heading. With the legs
    // at 170 and the torso at -170 the difference of -340 wraps to a twist of 20.
    walker.TorsoTwist = Limit(Wrap180(TorsoHeading - LegHeading), -walker.Params.TwistLimit, walker.Params.TwistLimit);
    walker.AimYaw = Wrap180(SightHeading);
    walker.AimPitch = AimPitch;
    walker.Centering = Centring;
    walker.Throttle = Throttle;
    walker.Speed = Speed;
    walker.WindUp = WindUp;
    walker.SpeedCap = SpeedCap;
    walker.Crouching = Crouching;
    walker.CrouchAmount = CrouchAmount;
    walker.StepDistance = StepDistance;
    walker.LeftNext = LeftNext;
    walker.GaitDirection = GaitDirection;

    // Turns seconds into a share, and ReadWalkerStance turns it back. With BraceSeconds 2, a timer
    // of 0.5 gives 0.25 while bracing and 0.75 while leaving. The floor avoids a division by zero.
    const float braced = StanceTimer / std::max(0.001f, Class.BraceSeconds);
    switch (Stance) {
    case MechStance::Bracing:
        walker.State = WalkerState::Braced;
        walker.BraceAmount = std::min(1.0f, braced);
        break;
    case MechStance::Braced:
        walker.State = WalkerState::Braced;
        walker.BraceAmount = 1;
        break;
    case MechStance::LeavingBrace:
        walker.State = WalkerState::Braced;
        walker.BraceAmount = std::max(0.0f, 1.0f - braced);
        walker.LeavingBrace = true;
        break;
    // A powered-down mech also lands here and starts as standing, crouched or walking;
    // RequestWalkerState then sends it the power-down.
    default:
        walker.State = Crouching                  ? WalkerState::Crouched
                       : std::abs(Speed) >= 0.01f ? WalkerState::Walking
                                                  : WalkerState::Standing;
    }
    // Comes last so that the state chosen above cannot overwrite it.
    if (Destroyed) walker.Request(WalkerRequest::Destroy);
}

void MechController::DriveWalker(float dt, const MechInput& input, std::span<const Aabb> obstacles, float halfExtent) {
    Footsteps.clear();
    if (!Walker) PushWalkerState();
    // Wrecks and powered-down mechs still go through the whole step, only with empty input, so
    // that slides, timers and the slump carry on.
    const MechInput orders = Destroyed || Stance == MechStance::PoweredDown ? MechInput{} : input;
    // The place and heading to fall back on, for a held mech and for a result that is not finite.
    const DirectX::XMFLOAT3 before = Position;
    const float headingBefore = LegHeading;
    TakeWalkerPosition();

    // The class of this frame, with what power, heat and jolts do to it.
    Walker->Params = MakeWalkerClass(Class);
    // Params were just rebuilt from the class, so these factors act on fresh numbers and do not
    // pile up from frame to frame.
    Walker->Params.TopSpeed *= SpeedFactor;
    Walker->Params.ReverseSpeed *= SpeedFactor;
    Walker->Params.TurnRate *= TurnFactor;
    Walker->Params.TwistRate *= TwistFactor * (JoltTimer > 0 ? 0.5f : 1.0f);
    Walker->SpeedCap = SpeedCap;
    RequestWalkerState();
    Engine::Walker& walker = *Walker;

    Engine::WalkerInput step;
    // In a claw the drive axes only measure the struggle, the stronger of the two counting:
    // throttle -0.4 and turn 0.7 give 0.7. Brace and crouch are dropped, while torso and sight
    // still answer the pilot.
    if (Held) {
        Struggle = Limit(std::max(std::abs(orders.ThrottleAxis), std::abs(orders.TurnAxis)), 0, 1);
        step.Stop = true;
    } else {
        step.ThrottleAxis = orders.ThrottleAxis;
        step.TurnAxis = orders.TurnAxis;
        step.Stop = orders.FullStop;
        step.Brace = orders.BraceToggle;
        step.Crouch = orders.CrouchToggle;
    }
    step.TorsoAxis = orders.AimYawDelta;
    step.PitchAxis = orders.AimPitchDelta;
    step.Centre = orders.CentreTorso;

    const Engine::CollisionWorld* world =
        walker.SyncCollision(obstacles, halfExtent, WalkerWorld, static_cast<std::size_t>(WalkerFirstDynamic));
    // Slides before the update, so that the walker takes its own step from the pushed place and
    // against the same world.
    SlideWalker(dt, world);

    // Taken after the slide and before the update, because the clocks below compare both sides of
    // the step.
    const float startSpeed = walker.Speed;
    const float startTwist = walker.TorsoTwist;
    const bool wasCentring = walker.Centering;
    walker.Update(dt, step, world);

    // Everyone else reads the controller.
    Position = Held ? before : walker.Position;
    LegHeading = walker.LegYaw;
    TorsoHeading = Wrap180(walker.TorsoTwist + walker.LegYaw);
    SightHeading = walker.AimYaw;
    AimPitch = walker.AimPitch;
    Centring = walker.Centering;
    Throttle = Held ? 0 : walker.Throttle;
    Speed = Held ? 0 : walker.Speed;
    // The flag refills the timer, and without it the timer runs down, so a warning outlasts its
    // cause by 0.6 seconds here and 0.3 for a bump.
    TwistLimitTimer = walker.AimLimited ? 0.6f : std::max(0.0f, TwistLimitTimer - dt);
    BumpTimer = walker.Bumped ? 0.3f : std::max(0.0f, BumpTimer - dt);
    // The mech is put back, but the walker still holds the bad numbers and is rebuilt from the
    // controller. Returning here keeps them out of the gait and the clocks.
    if (!KeepFinite(before, headingBefore)) {
        PushWalkerState();
        return;
    }
    // Must run before MeasureTurn, which asks for the stance of this frame.
    ReadWalkerStance();
    ReadWalkerGait();

    // Measured times and rates.
    const float top = Class.TopSpeed() * SpeedFactor;
    // A clock below 0 is not running. This one starts when a standing mech is asked to move, the
    // next when one at top speed is asked to stop.
    if (std::abs(startSpeed) < 0.01f && walker.TargetSpeed > 0.01f && TopSpeedClock < 0) TopSpeedClock = 0;
    if (startSpeed >= top - 0.001f && std::abs(walker.TargetSpeed) < 0.01f && StopClock < 0) StopClock = 0;
    FinishClocks(dt, walker.TargetSpeed, top);
    MeasureTurn(dt, std::abs(walker.TurnRate) * dt, std::abs(step.TurnAxis) >= 0.99f && Stance == MechStance::Free);
    // The furthest the torso can twist in this frame: a rate of 60 with AimFactor 1 and 0.05
    // seconds gives 3 degrees. Only frames at that full rate count as a measurement, and none in
    // which the torso centres.
    const float fullTwist = walker.Params.TwistRate * walker.Params.Rules(walker.State).AimFactor * dt;
    const float twist = std::abs(walker.TorsoTwist - startTwist);
    MeasureTwist(dt, twist,
                 !wasCentring && !Centring && !orders.CentreTorso && fullTwist > 0 && twist >= fullTwist - 0.0001f);

    StepSlump(dt);
    JoltTimer = std::max(0.0f, JoltTimer - dt);
    // An exponential decay does not depend on the frame rate; about 63 percent is gone after 0.15
    // seconds.
    HitJolt *= std::exp(-dt / 0.15f);
}

/// Hands over a position that a claw or a teleport gave the mech.
void MechController::TakeWalkerPosition() {
    if (!Held && !WalkerDirty) return;
    Walker->Position.x = Position.x;
    Walker->Position.z = Position.z;
    // A claw sets only the place on the ground, and the walker keeps its own height and loses its
    // motion. A teleport gives the height too and leaves the speed alone.
    if (Held)
        Walker->Throttle = Walker->Speed = Walker->WindUp = 0;
    else
        Walker->Position.y = Position.y;
    WalkerDirty = false;
}

/// Wrecks and powered-down mechs tell their walker once; one that comes back up starts from the controller's state.
void MechController::RequestWalkerState() {
    const WalkerState state = Walker->State;
    if (Destroyed) {
        // The state is checked first so that the request is not sent again each frame.
        if (state != WalkerState::Destroyed) Walker->Request(WalkerRequest::Destroy);
    } else if (Stance == MechStance::PoweredDown) {
        if (state != WalkerState::PoweredDown && state != WalkerState::Destroyed)
            Walker->Request(WalkerRequest::PowerDown);
    } else if (state == WalkerState::PoweredDown) {
        PushWalkerState();
    }
}

/// The push slide, stopped short of what stands in its way.
void MechController::SlideWalker(float dt, const Engine::CollisionWorld* world) {
    if (PushVelocity.IsZero()) return;
    const float left = std::exp(-4.0f * dt);
    // The exact distance covered by a speed that fades with exp(-4t), hence the quarter. A push of
    // 8 m/s slides about 2 metres in all, however the frames divide it.
    GroundVector step = PushVelocity * ((1.0f - left) * 0.25f);
    const float length = step.Length();
    if (world && length > 1e-6f) {
        const float radius = Walker->Params.Radius;
        // Crouching lowers the capsule, but not below two radii, where it is a sphere.
        const float height =
            std::max(2.0f * radius, Walker->Params.Height * (1.0f - Walker->CrouchAmount * Class.CrouchHeight));
        const DirectX::XMFLOAT3& feet = Walker->Position;
        const Engine::CollisionShape capsule =
            Engine::CollisionShape::MakeCapsule(radius, std::max(0.0f, height * 0.5f - radius));
        // Raised by 0.1 so that the cast does not begin in the ground under the feet.
        const Engine::Pose start{{feet.x, feet.y + 0.1f + height * 0.5f, feet.z}, {0, 0, 0, 1}};
        if (const auto hit = world->ShapeCast(capsule, start, {step.X, 0, step.Z}, length))
            step = step * (std::max(0.0f, hit->Distance - 0.01f) / length);
    }
    Walker->Position.x += step.X;
    Walker->Position.z += step.Z;
    // Fades even when the way is blocked, so a push against a wall ends by itself. Below 0.02 m/s
    // only about 5 millimetres would be left.
    PushVelocity = PushVelocity * left;
    if (PushVelocity.Length() < 0.02f) PushVelocity = {};
}

void MechController::ReadWalkerStance() {
    const Engine::Walker& walker = *Walker;
    Crouching = walker.State == WalkerState::Crouched;
    CrouchAmount = walker.CrouchAmount;
    // The walker does not end a power-down; the controller does. The crouch above is still read,
    // as the body's height depends on it.
    if (Stance == MechStance::PoweredDown) return;
    if (walker.State == WalkerState::Braced) {
        Stance = walker.LeavingBrace       ? MechStance::LeavingBrace
                 : walker.BraceAmount >= 1 ? MechStance::Braced
                                           : MechStance::Bracing;
        StanceTimer = (walker.LeavingBrace ? 1.0f - walker.BraceAmount : walker.BraceAmount) * Class.BraceSeconds;
    } else {
        Stance = MechStance::Free;
        StanceTimer = walker.StateSeconds;
    }
}

void MechController::ReadWalkerGait() {
    const Engine::Walker& walker = *Walker;
    // Near standstill the last direction stays, so it does not flicker while the mech stops.
    if (std::abs(Speed) > 0.05f) GaitDirection = Speed > 0 ? 1.0f : -1.0f;
    // MakeWalkerClass turns a stride below 0.01 into 0, which must not be divided by.
    StepDistance = walker.Params.Stride > 0 ? walker.StepDistance / walker.Params.Stride * Class.StrideLength : 0;
    LeftNext = walker.LeftNext;
    const float top = Class.TopSpeed();
    for (const Engine::Footfall& foot : walker.Footfalls) {
        const float share = top > 0 ? Limit(foot.Speed / top, 0, 1) : 0;
        // For a mass of 95 and a Footfall of 1 this runs from 0.35 at a crawl to 1 at top speed.
        // Half that mass at half speed gives about 0.34.
        const float strength = (0.35f + 0.65f * share) * Class.Mass * Class.Footfall / 95.0f;
        Footsteps.push_back({foot.Position, foot.Left, Limit(strength, 0, 1), Ground.Surface});
    }
}
