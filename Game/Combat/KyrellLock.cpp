/*
 * Runs one pilot's lock for a frame: a short-lived LockStep reads the input and tuning and writes
 * its decisions into the state, which is all that lasts between frames. The steps depend on their
 * order. The lock range is worked out first, then the old target is kept or dropped, and a new one
 * may be taken in the same frame. Only with the target settled are the lead, the spread circle,
 * the melee strike and the triggers judged. Mount phases in the input tell whether a swing is
 * under way, which holds the guns back.
 */
#include "Combat/KyrellLock.h"

#include "Combat/Targeting.h"

#include "Mech/MechMath.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

using DirectX::XMFLOAT3;
using Engine::operator-;
using Engine::operator+;
using Engine::operator*;

namespace {

constexpr float kSwitchedOn = 0.5f;
constexpr float kVelocitySeconds = 0.2f; ///< Time constant of the observed velocity.
constexpr float kLungeOverlap = 2;       ///< A lunge ends so far inside the blade's reach.

/// Whether the lock's range and lead go by this weapon.
bool ShootsAtLock(const WeaponMount& mount) {
    return mount.Def.IsGun() && !mount.Def.Thrown && !mount.Destroyed;
}

/// The steps of one frame, in their order.
class LockStep {
public:
    // A negative time step counts as zero, so no clock runs backwards.
    LockStep(KyrellLockState& state, const KyrellLockInput& input, const KyrellLockTuning& tuning)
        : m_State(state), m_Input(input), m_Tuning(tuning), m_Dt(std::max(0.0f, input.Dt)) {}

    void Run() {
        Begin();
        Hold();
        if (m_Input.Cycle != 0) Cycle();
        FindCandidate();
        if (!m_State.HasTarget()) TakeEnemy();
        Lead();
        ShrinkCircle();
        const WeaponMount* blade = JudgeMelee();
        GateTriggers(blade);
        // Judged after the target is settled, so a lock taken in this frame already forbids the
        // reload.
        m_State.ManualReload =
            m_Input.ManualReload && !(m_Tuning.NoManualReloadWhileLocked >= kSwitchedOn && m_State.HasTarget());
        AssistAim();
    }

private:
    void Begin() {
        m_State.Triggers = {};
        m_State.LungeRequested = false;
        m_State.LungeDistance = m_State.LungeSeconds = 0;
        m_State.ManualReload = false;
        m_State.SpreadFactor = 1;
        m_State.AimAssist = 0;
        // Lost camera coverage shortens the lock in proportion: guns that reach 800 m lock to 400
        // m at a coverage of 0.5. The later steps compare distances with this value, so it must be
        // set before them.
        m_State.LockRange = KyrellLockRange(m_Input.Mounts, m_Tuning) * Limit(m_Input.CameraCoverage, 0, 1);
    }

    float DistanceTo(const LockContact& contact) const { return GroundDistance(contact.Position, m_Input.Position); }
    float WideCircle() const { return std::max(1.0f, m_Tuning.CircleLockSpread); }

    // The spread circle isn't touched here; ShrinkCircle opens it again once it finds no target.
    void Break() {
        m_State.TargetId = -1;
        m_State.LockSeconds = m_State.OutOfSightSeconds = m_State.OutOfCoverageSeconds = m_State.DestroyedSeconds = 0;
        m_State.InSight = false;
        m_State.Locked.reset();
        m_State.Tracked = {};
        m_State.LeadValid = false;
    }

    // Both callers pass only contacts that can be locked, which is why sight is taken for granted.
    // The track starts at the contact's own place with no velocity, so a change of target doesn't
    // look like a huge leap.
    void Take(const LockContact& contact, float distance) {
        m_State.TargetId = contact.Id;
        m_State.LockSeconds = m_State.OutOfSightSeconds = m_State.OutOfCoverageSeconds = m_State.DestroyedSeconds = 0;
        m_State.CircleSpread = WideCircle();
        m_State.Tracked = {contact.Id, contact.Position, {}};
        m_State.Locked = contact;
        m_State.InSight = true;
        m_State.Distance = distance;
    }

    void Hold() {
        if (!m_State.HasTarget()) return;
        const auto contact = std::ranges::find(m_Input.Contacts, m_State.TargetId, &LockContact::Id);
        if (contact == m_Input.Contacts.end()) {
            Break();
            return;
        }
        m_State.LockSeconds += m_Dt;
        m_State.Distance = DistanceTo(*contact);
        m_State.Locked = *contact;
        // A wreck stays locked for KillBreakSeconds. The return skips the sight and coverage
        // rules, so neither can end the lock sooner.
        if (contact->Destroyed) {
            m_State.DestroyedSeconds += m_Dt;
            if (m_State.DestroyedSeconds >= m_Tuning.KillBreakSeconds) Break();
            return;
        }
        // Plain sight counts only within the lock range, a sensor at any distance, and smoke
        // defeats both.
        m_State.InSight =
            ((contact->InSight && m_State.LockRange >= m_State.Distance) || contact->OnSensor) && !contact->InSmoke;
        // Without coverage the sight clock stands still instead of resetting. After 1 s out of
        // sight and 2 s uncovered the clocks read 1 and 2, and each is held against its own limit.
        if (contact->Covered) {
            m_State.OutOfCoverageSeconds = 0;
            m_State.OutOfSightSeconds = m_State.InSight ? 0.0f : m_State.OutOfSightSeconds + m_Dt;
        } else {
            m_State.OutOfCoverageSeconds += m_Dt;
        }
        if (m_State.OutOfSightSeconds >= m_Tuning.LockBreakSeconds ||
            m_State.OutOfCoverageSeconds >= m_Tuning.LockHoldOutOfCoverage)
            Break();
    }

    void Cycle() {
        std::vector<AheadCandidate> candidates;
        // Hostility isn't asked here, so stepping through is the way to lock a contact who isn't
        // an enemy.
        for (const LockContact& contact : m_Input.Contacts)
            if (contact.CanBeLocked()) candidates.push_back({contact.Id, contact.Position});
        const std::optional<int> id =
            StepThrough(NearestAhead(candidates, m_Input.Position, m_Input.SightHeading, m_State.LockRange),
                        m_State.TargetId, m_Input.Cycle);
        if (!id || *id == m_State.TargetId) return;
        const auto contact = std::ranges::find(m_Input.Contacts, *id, &LockContact::Id);
        Take(*contact, DistanceTo(*contact));
    }

    // Nearest means ground distance, not the smallest angle to the sight. Of two equally near
    // contacts the earlier in the list wins.
    const LockContact* NearestInCone(bool onlyEnemies) const {
        const float cone = std::max(0.1f, m_Tuning.LockConeDegrees);
        const LockContact* nearest = nullptr;
        for (const LockContact& contact : m_Input.Contacts) {
            if ((onlyEnemies && !contact.Hostile) || !contact.CanBeLocked() || AngleTo(contact) > cone) continue;
            if (!nearest || DistanceTo(contact) < DistanceTo(*nearest)) nearest = &contact;
        }
        return nearest;
    }

    void FindCandidate() {
        const LockContact* candidate = NearestInCone(false);
        m_State.Candidate = candidate ? std::optional(*candidate) : std::nullopt;
        m_State.CandidateDistance = candidate ? DistanceTo(*candidate) : 0.0f;
        m_State.CandidateInRange = candidate && m_State.LockRange >= m_State.CandidateDistance;
    }

    /// Also past a candidate who keeps out of the fight.
    void TakeEnemy() {
        // The cone is searched again for enemies alone, so a friend at 100 m doesn't hide an enemy
        // at 300 m.
        const LockContact* enemy = NearestInCone(true);
        if (enemy && m_State.LockRange >= DistanceTo(*enemy)) Take(*enemy, DistanceTo(*enemy));
    }

    float AngleTo(const LockContact& contact) const {
        return SightAngleTo(m_Input.Eye, m_Input.SightHeading, m_Input.SightPitch, contact.Position);
    }

    void Lead() {
        m_State.LeadValid = false;
        if (!m_State.HasTarget() || !m_State.Locked || m_State.Locked->Destroyed) return;
        KyrellLockState::Track& track = m_State.Tracked;
        const XMFLOAT3& position = m_State.Locked->Position;
        // A frame without time gives no speed and would divide by zero. The observed velocity is
        // blended in, as a single frame's step is too jumpy to aim by.
        if (m_Dt > 0) {
            const XMFLOAT3 observed = (position - track.Position) * (1 / m_Dt);
            track.Velocity = track.Velocity + (observed - track.Velocity) * BlendShare(m_Dt, kVelocitySeconds);
        }
        track.Position = position;
        // The track is kept up even with the indicator off, so the velocity is already settled
        // when it is switched on.
        if (m_Tuning.LeadIndicator < kSwitchedOn) return;

        // Zero means that no shell gun has been found yet. Among several the slowest shell sets
        // the lead, so faster ones need less than is shown.
        float speed = 0;
        for (const WeaponMount& mount : m_Input.Mounts)
            if (ShootsAtLock(mount) && mount.Def.FiresShells())
                speed = speed > 0 ? std::min(speed, mount.Def.ShellSpeed) : mount.Def.ShellSpeed;
        if (!(speed > 0)) return;
        // The flight time comes from the present distance and isn't refined for the target's way
        // meanwhile. At 300 m with shells of 600 m/s it is 0.5 s, so a target at 10 m/s is led by
        // 5 m.
        m_State.LeadPoint = position + track.Velocity * (Engine::Length(position - m_Input.Eye) / speed);
        m_State.LeadValid = true;
    }

    void ShrinkCircle() {
        const float wide = WideCircle();
        float& circle = m_State.CircleSpread;
        // A target taken in this frame has no lock time yet, so its circle starts fully wide.
        // Running never narrows the circle and may widen it. Otherwise it shrinks evenly: from 3
        // to 1 in 2 s is 1 per second, or 0.1 in a frame of 0.1 s.
        if (!m_State.HasTarget() || !(m_State.LockSeconds > 0))
            circle = wide;
        else if (m_Input.Running)
            circle = std::max(circle, std::max(1.0f, m_Tuning.CircleRunSpread));
        else
            circle = std::max(1.0f, circle - (wide - 1) / std::max(0.05f, m_Tuning.CircleShrinkSeconds) * m_Dt);
        // The bonus for standing goes into the factor alone, so it ends at once on moving and the
        // circle's own progress isn't changed.
        const bool still = m_Input.StandingStill && !m_Input.Running;
        m_State.SpreadFactor = circle * (still ? Limit(m_Tuning.CircleStandingFactor, 0.1f, 1) : 1.0f);
    }

    // Returns the first intact blade of the melee group, or null. Its phases are gathered from all
    // melee mounts, so a swing of another group holds the guns too.
    const WeaponMount* JudgeMelee() {
        const WeaponMount* blade = nullptr;
        m_Swinging = m_State.MeleeRecovering = false;
        for (const WeaponMount& mount : m_Input.Mounts) {
            if (!mount.Def.Is(WeaponKind::Melee)) continue;
            // A strike of the lock's pulls the melee trigger; blades of other groups swing by their own.
            if (!blade && !mount.Destroyed && mount.Group == 3) blade = &mount;
            m_Swinging |= mount.Phase != SwingPhase::Idle;
            m_State.MeleeRecovering |= mount.Phase == SwingPhase::Recovery;
        }
        m_State.MeleeReach = blade ? std::max(0.0f, m_Tuning.AutoMeleeExtraMeters) + blade->Def.Reach : 0.0f;
        m_State.DamageFactor = m_State.MeleeRecovering ? std::max(1.0f, m_Tuning.RecoveryDamageMultiplier) : 1.0f;
        // Ready implies a blade and a living target; GateTriggers relies on that when it reads the
        // blade without a check.
        m_State.MeleeReady = blade && blade->Phase == SwingPhase::Idle && blade->Cooldown <= 0 && !blade->Blocked &&
                             !blade->HeatLocked && m_State.HasTarget() && m_State.Locked &&
                             !m_State.Locked->Destroyed && m_State.Distance <= m_State.MeleeReach;
        // The latch holds the guns between asking for a strike and seeing the swing in the mounts.
        // It is set to 2, falls to 1 in the next frame and to 0 in the one after, and then lets go
        // unless something still swings.
        if (m_State.MeleeLatched) {
            m_State.LatchFrames = std::max(0, m_State.LatchFrames - 1);
            if (m_State.LatchFrames == 0 && !m_Swinging) m_State.MeleeLatched = false;
        }
        return blade;
    }

    void GateTriggers(const WeaponMount* blade) {
        const WeaponTriggers& pressed = m_Input.Triggers;
        WeaponTriggers& triggers = m_State.Triggers;
        // The pilot's triggers pass through unless a case below takes them away. The order
        // matters: a strike that is ready comes before the hold of a running one, and both before
        // the rule on locks.
        triggers = pressed;
        m_State.HoldText = "";
        if (pressed.Group1 && m_State.MeleeReady) {
            // The trigger turns into a strike, with a lunge when the target is a little too far.
            triggers = {.Melee = true};
            // The lunge ends 2 m inside the reach: for a target at 14 m and a reach of 10 m it is
            // 6 m, if LungeMeters allows. At 7 m the sum is negative and there is none.
            const float lunge =
                Limit(m_State.Distance - blade->Def.Reach + kLungeOverlap, 0, std::max(0.0f, m_Tuning.LungeMeters));
            if (lunge > 0.1f) {
                m_State.LungeRequested = true;
                m_State.LungeDistance = lunge;
                m_State.LungeSeconds = std::max(0.05f, m_Tuning.LungeSeconds);
            }
            // The count isn't renewed while latched, so a held trigger can't keep it from running
            // out.
            if (!m_State.MeleeLatched) m_State.LatchFrames = 2;
            m_State.MeleeLatched = true;
            if (pressed.Group2) m_State.HoldText = "melee";
        } else if (m_State.MeleeLatched || m_Swinging) {
            // Only the melee trigger survives, so blades can still be worked while the guns are
            // held.
            triggers = {.Melee = pressed.Melee};
            if (pressed.Group1 || pressed.Group2) m_State.HoldText = "melee";
        } else if (m_Tuning.FireOnlyWhenLocked >= kSwitchedOn && !m_State.HasTarget()) {
            // Just the two gun groups are shut; the other triggers stay as pressed.
            triggers.Group1 = triggers.Group2 = false;
            if (pressed.Group1 || pressed.Group2) m_State.HoldText = "no lock";
        }
    }

    void AssistAim() {
        if (!(m_Tuning.AimAssistSlowdown > 0) || !(m_Tuning.AimAssistDegrees > 0)) return;
        // Any lockable contact near the sight slows it, whether it is the target or an enemy or
        // neither.
        const bool near = std::ranges::any_of(m_Input.Contacts, [this](const LockContact& contact) {
            return contact.CanBeLocked() && DistanceTo(contact) <= m_State.LockRange &&
                   AngleTo(contact) <= m_Tuning.AimAssistDegrees;
        });
        if (near) m_State.AimAssist = m_Tuning.AimAssistSlowdown;
    }

    KyrellLockState& m_State;
    const KyrellLockInput& m_Input;
    const KyrellLockTuning& m_Tuning;
    float m_Dt;
    bool m_Swinging = false;
};

} // namespace

const char* AlertColorName(int alert) {
    return alert == AlertLevel::Alerted ? "warn" : alert == AlertLevel::Engaged ? "danger" : "friendly";
}
const char* ContactColorName(const LockContact& contact) {
    if (contact.ShownFriendly) return "warn";
    return contact.Provoked ? "danger" : AlertColorName(contact.Alert);
}
const char* AlertName(int alert) {
    return alert == AlertLevel::Alerted ? "alerted" : alert == AlertLevel::Engaged ? "engaged" : "unaware";
}

void KyrellLockState::Reset() {
    const float circle = CircleSpread, range = LockRange;
    const XMFLOAT3 lead = LeadPoint;
    *this = {};
    // These stand until the next update sets them.
    CircleSpread = circle;
    LockRange = range;
    LeadPoint = lead;
}

void UpdateKyrellLock(KyrellLockState& state, const KyrellLockInput& input, const KyrellLockTuning& tuning) {
    LockStep(state, input, tuning).Run();
}

float KyrellLockRange(std::span<const WeaponMount> mounts, const KyrellLockTuning& tuning) {
    float range = 0;
    // The longest gun counts, so a lock may lie beyond the reach of the others. Guns of 600 and
    // 900 m give 900, or 500 under a scaled cap of 500.
    for (const WeaponMount& mount : mounts)
        if (ShootsAtLock(mount)) range = std::max(range, mount.Def.Range);
    if (!(range > 0)) range = kTargetRange;
    return tuning.KfScaleRanges >= kSwitchedOn ? std::min(range, std::max(1.0f, tuning.KfScaleRangeMeters)) : range;
}

float SightAngleTo(const XMFLOAT3& eye, float heading, float pitch, const XMFLOAT3& point) {
    const XMFLOAT3 way = point - eye;
    const float distance = Engine::Length(way);
    // A point at the eye has no direction and counts as dead ahead. The negated test catches a
    // distance that isn't a number too.
    if (!(distance >= 0.001f)) return 0;
    const GroundVector forward = ForwardOf(heading);
    const float down = pitch * kRadiansPerDegree, level = std::cos(down);
    const XMFLOAT3 sight{forward.X * level, -std::sin(down), forward.Z * level};
    // Rounding can push the cosine just past 1, where acos gives no number, hence the limit.
    return std::acos(Limit(Engine::Dot(sight, way) / distance, -1, 1)) * kDegreesPerRadian;
}
