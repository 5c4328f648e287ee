#pragma once

#include "Combat/WeaponTriggers.h"

#include "Controls/KyrellTuning.h"
#include "Mech/WeaponMount.h"

#include <optional>
#include <span>
#include <string>

// The lock-on of the Kyrell control models: it takes the nearest target in the sight, holds it by rules, and decides
// what the triggers may do.

namespace AlertLevel {
inline constexpr int Unaware = 0;
inline constexpr int Alerted = 1;
inline constexpr int Engaged = 2;
} // namespace AlertLevel
/// The theme's colour for an alert: "warn", "danger", else "friendly".
const char* AlertColorName(int alert);
/// "unaware", "alerted" or "engaged".
const char* AlertName(int alert);

/// One possible target, as the player's mech knows it in this frame.
struct LockContact {
    int Id = -1;
    std::string Label;
    DirectX::XMFLOAT3 Position;
    bool Destroyed = false;
    bool InSight = false; ///< A line of sight leads there.
    bool OnSensor = false;
    bool InSmoke = false;
    bool Detected = false;
    int Sensor = 0; ///< The mode that detects it.
    int Alert = AlertLevel::Unaware;
    bool ShownFriendly = false;
    bool Provoked = false;
    bool Hostile = true;   ///< To the pilot's side; the lock takes the others only when he asks for them.
    bool Covered = false;  ///< By some camera.
    bool Lockable = false; ///< By the main camera.
    bool Unidentified = false;

    bool CanBeLocked() const { return Id >= 0 && !Destroyed && InSight && Lockable && !InSmoke; }
};
/// The theme's colour for a contact: amber for who isn't hostile, red for who is provoked, else that of his alert.
const char* ContactColorName(const LockContact& contact);

struct KyrellLockInput {
    float Dt = 0;
    DirectX::XMFLOAT3 Eye, Position;
    float SightHeading = 0;
    float SightPitch = 0; ///< Positive down.
    bool Running = false;
    bool StandingStill = false;
    std::span<const LockContact> Contacts;
    std::span<const WeaponMount> Mounts;
    int Cycle = 0; ///< 1 next, -1 previous.
    WeaponTriggers Triggers;
    bool ManualReload = false;
    float CameraCoverage = 1; ///< 0..1.
};

/// The lock of one pilot, kept from frame to frame.
struct KyrellLockState {
    /// Lets go of the target and clears what the last frame said.
    void Reset();
    bool HasTarget() const { return TargetId >= 0; }

    // What this frame decided.
    WeaponTriggers Triggers;
    bool LungeRequested = false;
    float LungeDistance = 0, LungeSeconds = 0;
    bool ManualReload = false;
    float SpreadFactor = 1;
    float AimAssist = 0; ///< Degrees per second that the sight slows down by.

    int TargetId = -1;
    float LockSeconds = 0, OutOfSightSeconds = 0, OutOfCoverageSeconds = 0, DestroyedSeconds = 0;
    bool InSight = false;
    float Distance = 0; ///< On the ground.
    float LockRange = 0;
    std::optional<LockContact> Locked;
    std::optional<LockContact> Candidate; ///< The nearest in the sight, whoever he is.
    float CandidateDistance = 0;
    bool CandidateInRange = false;

    DirectX::XMFLOAT3 LeadPoint;
    bool LeadValid = false;
    float CircleSpread = 3;
    const char* HoldText = ""; ///< Why the guns are held: "no lock" or "melee".

    bool MeleeReady = false;
    bool MeleeLatched = false;
    int LatchFrames = 0;
    bool MeleeRecovering = false;
    float MeleeReach = 0;
    float DamageFactor = 1; ///< Of the damage that the pilot's mech takes.

    struct Track {
        int Id = -1;
        DirectX::XMFLOAT3 Position, Velocity;
    };
    Track Tracked;
};

/// One frame of the lock.
void UpdateKyrellLock(KyrellLockState& state, const KyrellLockInput& input, const KyrellLockTuning& tuning);

/// How far the mounted guns can lock, in metres.
float KyrellLockRange(std::span<const WeaponMount> mounts, const KyrellLockTuning& tuning);
/// Degrees between the sight and the way to a point.
float SightAngleTo(const DirectX::XMFLOAT3& eye, float heading, float pitch, const DirectX::XMFLOAT3& point);
