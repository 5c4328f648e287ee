/*
 * Applies to a mech what happens to it between frames: a reset, a shove, a stagger, a claw, loss
 * of power, damage. Most operations only write fields of the MechState base, and the next Update
 * turns them into motion. Where the engine's walker is driving, the ones that change pose or
 * stance also hand the new state on through PushWalkerState.
 */
#include "Mech/MechController.h"

#include "Mech/GameLog.h"
#include "Mech/MechHealth.h"

#include "Gameplay/Walker.h"

#include <cmath>
#include <utility>

void MechController::Reset(const MechClass& mechClass, const DirectX::XMFLOAT3& position, float heading) {
    // The class may be this controller's own.
    MechState fresh;
    fresh.Class = mechClass;
    // The assignment below replaces the whole MechState part, so Handling has to be carried over
    // by hand. Any field not set here falls back to its default.
    fresh.Handling = Handling;
    fresh.Position = position;
    fresh.LegHeading = fresh.TorsoHeading = fresh.SightHeading = Wrap180(heading);
    // Only the base part is assigned; m_Walker keeps its mode and world.
    static_cast<MechState&>(*this) = std::move(fresh);
    m_Walker.DeleteWalker();
    if (m_Walker.IsDriving()) m_Walker.PushWalkerState(*this);
}

GroundVector MechState::Velocity() const {
    GroundVector velocity = FromLegs(LateralSpeed, Speed) + DriftVelocity + PushVelocity;
    if (KnockTimer > 0) velocity += KnockVelocity;
    return velocity;
}

void MechController::SetThrottle(float value) {
    Throttle = Limit(value, -1, 1);
    if (Engine::Walker* walker = m_Walker.Get()) walker->SetThrottle(value);
}

float MechController::Push(float amount, float directionX, float directionZ) {
    // The direction needn't have unit length. A push of 2 m adds 8 m/s on top of any slide still
    // running. The length comes back even when nothing was pushed.
    const float length = std::hypot(directionX, directionZ);
    // The slide dies down at 4 per second, so four times the distance is the speed to start with.
    if (length >= 1e-6f && amount > 0 && !Held)
        PushVelocity += GroundVector{directionX / length, directionZ / length} * (amount * 4.0f);
    return length;
}

void MechController::StepOver() {
    // Update uses this distance up by the ground walked, not by time. A second call starts the
    // stride afresh instead of adding to it.
    SlowDistance = Class.StrideLength;
    SlowFactor = 0.7f;
}

void MechController::StandUp() {
    if (Stance == MechStance::Bracing || Stance == MechStance::Braced) {
        // The legs aren't free yet: UpdateStance waits for BraceSeconds from this zero before it
        // sets Free.
        Stance = MechStance::LeavingBrace;
        StanceTimer = 0;
    }
    Crouching = false;
    if (m_Walker.IsDriving()) m_Walker.PushWalkerState(*this);
}

void MechController::Stagger(float seconds) {
    // Written this way round, the test also turns NaN away.
    if (!(seconds > 0) || Destroyed) return;
    if (!m_Walker.IsDriving()) {
        StaggerTimer = std::max(StaggerTimer, seconds);
    } else if (!StaggerWarned) {
        StaggerWarned = true;
        WarnGame("Stagger: the engine walker trial has none; the mech keeps taking orders. Use Tarvek's drive");
    }
}

void MechController::Recoil(float degrees, float seconds) {
    constexpr float kMost = 10;
    const float share = Stance == MechStance::Braced ? 0.6f : 1.0f;
    // Kicks add up to the cap, while the timer below keeps the longer time. A braced mech takes 5
    // degrees as 3; on top of 8 that gives 10, not 11.
    HitJolt = std::min(kMost, HitJolt + share * degrees);
    JoltTimer = std::max(JoltTimer, share * seconds);
}

void MechController::SetHeld(bool held) {
    Speed = Throttle = LateralSpeed = WindUp = VerticalSpeed = 0;
    PushVelocity = DriftVelocity = KnockVelocity = {};
    KnockTimer = 0;
    Airborne = Boosting = false;
    Struggle = BoostAmount = ThrustShare = Shake = 0;
    m_Walker.Moved = true;
    Held = held;
    // CarryTo may have left the mech at some height, and Update doesn't move a held mech
    // vertically.
    if (!held) Position.y = 0;
}

void MechController::FeelDamage(const MechHealth& health) {
    SpeedCap = health.SpeedCap();
    // True only when a wreck becomes whole again: exchange returns the old flag and stores the new
    // one before the right side reads it.
    const bool rises = std::exchange(Destroyed, health.IsDestroyed()) && !Destroyed;
    if (rises && m_Walker.IsDriving()) m_Walker.PushWalkerState(*this);
}

void MechController::PowerDown() {
    if (Stance == MechStance::PoweredDown) return;
    Stance = MechStance::PoweredDown;
    Centring = false;
}

void MechController::PowerUp() {
    if (Stance != MechStance::PoweredDown) return;
    Stance = MechStance::Free;
    StanceTimer = 0;
    Crouching = false;
    // The lever may still stand where it was at power-down, and the mech would walk off. Slump is
    // left alone; StepSlump raises the body from wherever it hangs.
    Throttle = 0;
}

void MechController::StartActuators(float seconds) {
    ActuatorsStarting = seconds > 0;
    if (ActuatorsStarting) ActuatorsStageSeconds = seconds;
}

void MechController::SetSystems(bool weapons, float twist) {
    WeaponsOff = !weapons;
    TwistFactor = twist;
}

void MechController::SetFactors(float speed, float turn) {
    SpeedFactor = speed;
    TurnFactor = turn;
}

void MechController::SetWalkerMode(DriveMode mode) {
    m_Walker.Mode = mode;
    if (m_Walker.IsDriving())
        m_Walker.PushWalkerState(*this);
    else
        m_Walker.DeleteWalker();
}

void MechController::SetWalker(const Engine::CollisionWorld* world, std::size_t firstDynamic) {
    m_Walker.World = world;
    m_Walker.FirstDynamic = firstDynamic;
    if (Engine::Walker* walker = m_Walker.Get()) walker->Collision.Clear();
}
