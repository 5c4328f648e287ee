#include "Mech/MechController.h"

#include "Mech/GameLog.h"
#include "Mech/MechHealth.h"

#include "Gameplay/Walker.h"

#include <cmath>
#include <utility>

namespace {

DriveMode g_DefaultDriveMode = DriveMode::Game;

bool EqualsIgnoringCase(std::string_view text, std::string_view lower) {
    return std::ranges::equal(text, lower, {}, [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; });
}

struct Detent {
    float Throttle;
    std::string_view Name;
};
constexpr Detent kDetents[] = {
    {-1.0f, "Full Reverse"}, {0.0f, "Stop"}, {1.0f / 3.0f, "1/3"}, {2.0f / 3.0f, "2/3"}, {1.0f, "Full"}};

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

void MechController::Reset(const MechClass& mechClass, const DirectX::XMFLOAT3& position, float heading) {
    // The class may be this controller's own.
    MechController fresh;
    fresh.Class = mechClass;
    fresh.Handling = Handling;
    fresh.WalkerMode = WalkerMode;
    fresh.WalkerWorld = WalkerWorld;
    fresh.WalkerFirstDynamic = WalkerFirstDynamic;
    fresh.Position = position;
    fresh.LegHeading = fresh.TorsoHeading = fresh.SightHeading = Wrap180(heading);
    *this = std::move(fresh);
    if (WalkerMode == DriveMode::EngineWalker) PushWalkerState();
}

GroundVector MechController::Velocity() const {
    GroundVector velocity = FromLegs(LateralSpeed, Speed) + DriftVelocity + PushVelocity;
    if (KnockTimer > 0) velocity += KnockVelocity;
    return velocity;
}

GroundVector MechController::FromLegs(float lateral, float forward) const {
    return RightOf(LegHeading) * lateral + ForwardOf(LegHeading) * forward;
}

void MechController::SetThrottle(float value) {
    Throttle = Limit(value, -1, 1);
    if (Walker) Walker->SetThrottle(value);
}

float MechController::Push(float amount, float directionX, float directionZ) {
    const float length = std::hypot(directionX, directionZ);
    // The slide dies down at 4 per second, so four times the distance is the speed to start with.
    if (length >= 1e-6f && amount > 0 && !Held)
        PushVelocity += GroundVector{directionX / length, directionZ / length} * (amount * 4.0f);
    return length;
}

void MechController::Stagger(float seconds) {
    if (!(seconds > 0) || Destroyed) return;
    if (WalkerMode == DriveMode::Game) {
        StaggerTimer = std::max(StaggerTimer, seconds);
    } else if (!StaggerWarned) {
        StaggerWarned = true;
        WarnGame("Stagger: the engine walker trial has none; the mech keeps taking orders. Use Tarvek's drive");
    }
}

void MechController::Recoil(float degrees, float seconds) {
    constexpr float kMost = 10;
    const float share = Stance == MechStance::Braced ? 0.6f : 1.0f;
    HitJolt = std::min(kMost, HitJolt + share * degrees);
    JoltTimer = std::max(JoltTimer, share * seconds);
}

void MechController::StopMoving() {
    Speed = Throttle = LateralSpeed = WindUp = VerticalSpeed = 0;
    PushVelocity = DriftVelocity = KnockVelocity = {};
    KnockTimer = 0;
    Airborne = false;
    Struggle = 0;
    WalkerDirty = true;
}

void MechController::Seize() {
    StopMoving();
    Held = true;
}

void MechController::Release() {
    StopMoving();
    Held = false;
}

void MechController::FeelDamage(const MechHealth& health) {
    SpeedCap = health.SpeedCap();
    const bool rises = std::exchange(Destroyed, health.IsDestroyed()) && !Destroyed;
    if (rises && WalkerMode == DriveMode::EngineWalker) PushWalkerState();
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
    Throttle = 0;
}

void MechController::SetFactors(float speed, float turn) {
    SpeedFactor = speed;
    TurnFactor = turn;
}

std::string_view ThrottleDetentName(const MechController& mech) {
    for (const Detent& detent : kDetents)
        if (std::abs(mech.Throttle - detent.Throttle) < 0.001f) return detent.Name;
    return {};
}
