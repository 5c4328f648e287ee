/*
 * Drives a mech with the engine's Walker and keeps the two states in step. DriveWalker is the
 * frame: it builds the walker from the mech if there is none, hands over moved positions, fresh
 * parameters and state requests, slides a pushed mech, updates the walker and copies the result
 * back into MechState. PushWalkerState goes from mech to walker, ReadStance and ReadGait part of
 * the way back, so their conversions must stay the inverse of each other.
 */
#include "Mech/WalkerDrive.h"

#include "Mech/MechInput.h"
#include "Mech/MechState.h"

#include "Gameplay/Walker.h"

#include <cmath>

using Engine::WalkerRequest;
using Engine::WalkerState;

namespace {

DriveMode g_DefaultDriveMode = DriveMode::Game;

bool EqualsIgnoringCase(std::string_view text, std::string_view lower) {
    return std::ranges::equal(text, lower, {}, [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; });
}

void ReadStance(const Engine::Walker& walker, MechState& mech) {
    mech.Crouching = walker.State == WalkerState::Crouched;
    mech.CrouchAmount = walker.CrouchAmount;
    // A powered-down mech keeps its stance whatever the walker reports, so the walker can't wake
    // it.
    if (mech.Stance == MechStance::PoweredDown) return;
    if (walker.State == WalkerState::Braced) {
        mech.Stance = walker.LeavingBrace       ? MechStance::LeavingBrace
                      : walker.BraceAmount >= 1 ? MechStance::Braced
                                                : MechStance::Bracing;
        // BraceAmount becomes seconds since the change began. Leaving with 0.25 still braced and
        // BraceSeconds at 2 gives 1.5 s, which PushWalkerState turns back into 0.25.
        mech.StanceTimer =
            (walker.LeavingBrace ? 1.0f - walker.BraceAmount : walker.BraceAmount) * mech.Class.BraceSeconds;
    } else {
        mech.Stance = MechStance::Free;
        mech.StanceTimer = walker.StateSeconds;
    }
}

void ReadGait(const Engine::Walker& walker, MechState& mech) {
    // Near standstill the last direction holds, so the gait doesn't flip on tiny speeds.
    if (std::abs(mech.Speed) > 0.05f) mech.GaitDirection = mech.Speed > 0 ? 1.0f : -1.0f;
    mech.StepDistance =
        walker.Params.Stride > 0 ? walker.StepDistance / walker.Params.Stride * mech.Class.StrideLength : 0;
    mech.LeftNext = walker.LeftNext;
    const float top = mech.Class.TopSpeed();
    for (const Engine::Footfall& foot : walker.Footfalls) {
        const float share = top > 0 ? Limit(foot.Speed / top, 0, 1) : 0;
        // A step at no speed still has 35 percent of full strength. With a mass of 95 and a
        // Footfall of 1, half of top speed gives 0.675; heavier mechs reach the limit of 1 at a
        // lower share of their speed.
        const float strength = (0.35f + 0.65f * share) * mech.Class.Mass * mech.Class.Footfall / 95.0f;
        mech.Footsteps.push_back({foot.Position, foot.Left, Limit(strength, 0, 1), mech.Ground.Surface});
    }
}

} // namespace

DriveMode GetDefaultDriveMode() {
    return g_DefaultDriveMode;
}
void SetDefaultDriveMode(DriveMode mode) {
    g_DefaultDriveMode = mode;
}

std::optional<DriveMode> ParseControllerKind(std::string_view text) {
    if (EqualsIgnoringCase(text, "tarvek")) return DriveMode::Game;
    if (EqualsIgnoringCase(text, "engine")) return DriveMode::EngineWalker;
    return std::nullopt;
}

Engine::WalkerParams MakeWalkerClass(const MechClass& mechClass) {
    // Radius and hip offset scale with height from a base of 12: a height of 18 gives a unit of
    // 1.5, a radius of 3.75 and an offset of 1.95.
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
    // A negative range would turn the limits in PushWalkerState around, lower above upper.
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

// Defined here, where Engine::Walker is complete, as the owning pointer needs that to delete it.
WalkerDrive::WalkerDrive() = default;
WalkerDrive::~WalkerDrive() = default;
WalkerDrive::WalkerDrive(WalkerDrive&& other) noexcept = default;
WalkerDrive& WalkerDrive::operator=(WalkerDrive&& other) noexcept = default;

// Each copy gets a walker of its own, so two drives never move the same one.
WalkerDrive::WalkerDrive(const WalkerDrive& other)
    : Mode(other.Mode),
      World(other.World),
      FirstDynamic(other.FirstDynamic),
      Moved(other.Moved),
      m_Walker(other.m_Walker ? std::make_unique<Engine::Walker>(*other.m_Walker) : nullptr) {}

WalkerDrive& WalkerDrive::operator=(const WalkerDrive& other) {
    // Copies first, then moves the copy in: assigning a drive to itself works, and a copy that
    // throws leaves this one as it was.
    return *this = WalkerDrive(other);
}

void WalkerDrive::DeleteWalker() {
    m_Walker.reset();
}

void WalkerDrive::PushWalkerState(const MechState& mech) {
    if (!m_Walker) m_Walker = std::make_unique<Engine::Walker>();
    Engine::Walker& walker = *m_Walker;
    // The reset comes first, before the mech's values go in. Params follow at once because the
    // twist limit below is read from them.
    walker.ResetState();
    walker.Params = MakeWalkerClass(mech.Class);
    walker.Position = mech.Position;
    walker.LegYaw = Wrap180(mech.LegHeading);
    // Wrapped, the difference takes the short way round: a torso at 170 over legs at -170 is a
    // twist of -20, not 340.
    walker.TorsoTwist =
        Limit(Wrap180(mech.TorsoHeading - mech.LegHeading), -walker.Params.TwistLimit, walker.Params.TwistLimit);
    walker.AimYaw = Wrap180(mech.SightHeading);
    walker.AimPitch = mech.AimPitch;
    walker.Centering = mech.Centring;
    walker.Throttle = mech.Throttle;
    walker.Speed = mech.Speed;
    walker.WindUp = mech.WindUp;
    walker.SpeedCap = mech.SpeedCap;
    walker.Crouching = mech.Crouching;
    walker.CrouchAmount = mech.CrouchAmount;
    walker.StepDistance = mech.StepDistance;
    walker.LeftNext = mech.LeftNext;
    walker.GaitDirection = mech.GaitDirection;

    const float braced = mech.StanceTimer / std::max(0.001f, mech.Class.BraceSeconds);
    switch (mech.Stance) {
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
    // A powered-down mech gets an ordinary state here; RequestState powers the walker down in
    // DriveWalker.
    case MechStance::Free:
    case MechStance::PoweredDown:
        walker.State = mech.Crouching                  ? WalkerState::Crouched
                       : std::abs(mech.Speed) >= 0.01f ? WalkerState::Walking
                                                       : WalkerState::Standing;
    }
    if (mech.Destroyed) walker.Request(WalkerRequest::Destroy);
}

bool WalkerDrive::DriveWalker(MechState& mech, float dt, const MechInput& input, std::span<const Aabb> obstacles,
                              float halfExtent) {
    if (!m_Walker) PushWalkerState(mech);
    const MechInput orders = mech.Destroyed || mech.Stance == MechStance::PoweredDown ? MechInput{} : input;
    const DirectX::XMFLOAT3 before = mech.Position;
    const float headingBefore = mech.LegHeading;
    TakePosition(mech);

    // The class of this frame, with what power, heat and jolts do to it.
    m_Walker->Params = MakeWalkerClass(mech.Class);
    // The factors can be multiplied in only because Params were just rebuilt. On values kept from
    // the last frame, a factor of 0.5 would halve the speed again and again.
    m_Walker->Params.TopSpeed *= mech.SpeedFactor;
    m_Walker->Params.ReverseSpeed *= mech.SpeedFactor;
    m_Walker->Params.TurnRate *= mech.TurnFactor;
    m_Walker->Params.TwistRate *= mech.TwistFactor * (mech.JoltTimer > 0 ? 0.5f : 1.0f);
    m_Walker->SpeedCap = mech.SpeedCap;
    RequestState(mech);
    Engine::Walker& walker = *m_Walker;

    Engine::WalkerInput step;
    // A held mech can't walk, but its axes count as struggling and the torso still takes the aim
    // orders.
    if (mech.Held) {
        mech.Struggle = Limit(std::max(std::abs(orders.ThrottleAxis), std::abs(orders.TurnAxis)), 0, 1);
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

    const Engine::CollisionWorld* world = walker.SyncCollision(obstacles, halfExtent, World, FirstDynamic);
    Slide(mech, dt, world);

    const float startSpeed = walker.Speed;
    const float startTwist = walker.TorsoTwist;
    const bool wasCentring = walker.Centering;
    walker.Update(dt, step, world);

    // Everyone else reads the controller.
    mech.Position = mech.Held ? before : walker.Position;
    mech.LegHeading = walker.LegYaw;
    mech.TorsoHeading = Wrap180(walker.TorsoTwist + walker.LegYaw);
    mech.SightHeading = walker.AimYaw;
    mech.AimPitch = walker.AimPitch;
    mech.Centring = walker.Centering;
    mech.Throttle = mech.Held ? 0 : walker.Throttle;
    mech.Speed = mech.Held ? 0 : walker.Speed;
    mech.TwistLimitTimer = walker.AimLimited ? kTwistLimitSeconds : std::max(0.0f, mech.TwistLimitTimer - dt);
    mech.BumpTimer = walker.Bumped ? kBumpSeconds : std::max(0.0f, mech.BumpTimer - dt);
    // Checked before stance and gait are read, so a failed frame adds no footsteps. The walker is
    // then rebuilt from the mech, as its own numbers can't be kept.
    if (!mech.KeepFinite(before, headingBefore)) {
        PushWalkerState(mech);
        return false;
    }
    ReadStance(walker, mech);
    ReadGait(walker, mech);

    // Measured times and rates.
    const float top = mech.TopSpeed();
    mech.Clocks.Start(startSpeed, walker.TargetSpeed, top);
    mech.Clocks.Finish(dt, mech.Speed, walker.TargetSpeed, top);
    mech.Clocks.Turn.Measure(dt, std::abs(walker.TurnRate) * dt,
                             std::abs(step.TurnAxis) >= 0.99f && mech.Stance == MechStance::Free);
    // The twist rate is measured only in frames where the torso turned as fast as it could and
    // nothing was centring it. At 60 degrees per second, an AimFactor of 1 and 1/60 s that means 1
    // degree; the small margin allows for rounding.
    const float fullTwist = walker.Params.TwistRate * walker.Params.Rules(walker.State).AimFactor * dt;
    const float twist = std::abs(walker.TorsoTwist - startTwist);
    mech.Clocks.Twist.Measure(dt, twist,
                              !wasCentring && !mech.Centring && !orders.CentreTorso && fullTwist > 0 &&
                                  twist >= fullTwist - 0.0001f);
    return true;
}

/// Hands over a position that a claw or a teleport gave the mech.
void WalkerDrive::TakePosition(const MechState& mech) {
    // A held mech hands over its position each frame, a moved one once. The held walker is stopped
    // and keeps its own height; one that was only moved takes the height too and keeps its speed.
    if (!mech.Held && !Moved) return;
    m_Walker->Position.x = mech.Position.x;
    m_Walker->Position.z = mech.Position.z;
    if (mech.Held)
        m_Walker->Throttle = m_Walker->Speed = m_Walker->WindUp = 0;
    else
        m_Walker->Position.y = mech.Position.y;
    Moved = false;
}

/// Wrecks and powered-down mechs tell their walker once; one that comes back up starts from the controller's state.
void WalkerDrive::RequestState(const MechState& mech) {
    const WalkerState state = m_Walker->State;
    if (mech.Destroyed) {
        if (state != WalkerState::Destroyed) m_Walker->Request(WalkerRequest::Destroy);
    } else if (mech.Stance == MechStance::PoweredDown) {
        if (state != WalkerState::PoweredDown && state != WalkerState::Destroyed)
            m_Walker->Request(WalkerRequest::PowerDown);
    } else if (state == WalkerState::PoweredDown) {
        PushWalkerState(mech);
    }
}

/// The push slide, stopped short of what stands in its way.
void WalkerDrive::Slide(MechState& mech, float dt, const Engine::CollisionWorld* world) {
    if (mech.PushVelocity.IsZero()) return;
    const float left = std::exp(-4.0f * dt);
    // The distance covered by a velocity that fades as exp(-4t), so the slide doesn't depend on
    // the frame rate. A push of 8 covers 2 in all, about 0.66 of it in the first 0.1 s.
    GroundVector step = mech.PushVelocity * ((1.0f - left) * 0.25f);
    const float length = step.Length();
    if (world && length > 1e-6f) {
        const float radius = m_Walker->Params.Radius;
        // Crouching lowers the capsule, but not below the two radii of its round ends.
        const float height = std::max(2.0f * radius, m_Walker->Params.Height *
                                                         (1.0f - m_Walker->CrouchAmount * mech.Class.CrouchHeight));
        const DirectX::XMFLOAT3& feet = m_Walker->Position;
        const Engine::CollisionShape capsule =
            Engine::CollisionShape::MakeCapsule(radius, std::max(0.0f, height * 0.5f - radius));
        const Engine::Pose start{{feet.x, feet.y + 0.1f + height * 0.5f, feet.z}, {0, 0, 0, 1}};
        // The step ends 0.01 before the contact: a step of 0.5 with a hit at 0.31 becomes 0.3. The
        // push itself isn't cut and fades as usual.
        if (const auto hit = world->ShapeCast(capsule, start, {step.X, 0, step.Z}, length))
            step = step * (std::max(0.0f, hit->Distance - 0.01f) / length);
    }
    m_Walker->Position.x += step.X;
    m_Walker->Position.z += step.Z;
    mech.PushVelocity = mech.PushVelocity * left;
    // Fading alone only nears zero; this cut ends the slide, and the early return above applies
    // again.
    if (mech.PushVelocity.Length() < 0.02f) mech.PushVelocity = {};
}
