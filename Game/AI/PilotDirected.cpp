#include "AI/EnemyPilot.h"

#include "AI/PilotMath.h"

#include <fmt/format.h>

using DirectX::XMFLOAT3;

// The choice of a state of those who are led: wingmen, and enemies with a mission's orders.

namespace {

constexpr float kInTheWaySeconds = 1; ///< That he stands in his leader's line of fire.

/// From where he fights somebody whom he is sent at: at the range for it, and past a house that stands there.
XMFLOAT3 ChaseSpot(const PilotFrame& now, const XMFLOAT3& target, float slack) {
    const float range = now.World.Directive->ChaseRange, bearing = BearingTo(target, now.Here());
    const XMFLOAT3 below{target.x, 0, target.z}; // he may jump
    for (float distance = range; distance > 0; distance -= EnemyPilot::kBoundMeters) {
        const auto spot = now.World.Snap(Offset(below, bearing, distance, 0), 12);
        if (spot && GroundDistance(*spot, target) <= range + slack) return *spot;
    }
    return Offset(target, bearing, range, 0);
}

} // namespace

/// To the directive's post, when it is far enough away.
void EnemyPilot::GoToPost(const PilotFrame& now) {
    const PilotDirective& directive = *now.World.Directive;
    Legs.Approach(now, *directive.Post, std::max(directive.PostRadius, directive.ArrivalRadius), directive.PostMoves);
    if (Legs.Active) Legs.Pace = directive.SpeedScale;
}

/// To where the target was last, while he doesn't know better. False when there is no way, or he is there.
bool EnemyPilot::LookFor(const PilotFrame& now) {
    if (GroundDistance(now.Here(), Foe.LastKnown) <= kArrivedMeters) return false;
    Legs.Approach(now, Foe.LastKnown, kArrivedMeters);
    return Legs.Active;
}

void EnemyPilot::FollowDirective(const PilotFrame& now) {
    const PilotDirective& directive = *now.World.Directive;
    if (!Foe.Target || Foe.Target->Destroyed) Foe.Known = false;
    const XMFLOAT3 point = Foe.Place();
    const float distance = Foe.Known ? GroundDistance(now.Here(), point) : 1e9f;

    // Heat comes before orders for the triggers, not for the legs.
    const bool hot = now.Self.Heat.Heat > (State == PilotState::Cool ? Tuning.ResumeHeat : Tuning.CoolAboveHeat);
    if (hot && State != PilotState::Cool)
        SetState(PilotState::Cool, fmt::format("heat {:.0f} above {:.0f}", now.Self.Heat.Heat, Tuning.CoolAboveHeat));
    const auto become = [&](PilotState state, std::string status) {
        if (!hot) SetState(state, std::move(status));
    };

    Engaging = Foe.Known && (Foe.Seen || Foe.Sensed || Foe.UnseenFor < directive.MemorySeconds) &&
               (directive.Chase || distance <= directive.EngageRange * (Engaging ? kLeaveRange : 1));
    FirePermitted =
        Engaging && !hot &&
        (directive.WeaponsFree || (directive.ReturnFire && Senses.SinceHitTaken < directive.ReturnFireSeconds));

    if (directive.Halt) {
        Legs.Stop();
        Cover.Covered = false;
        become(Engaging ? PilotState::Engage : PilotState::Hold, Engaging ? "halted, engaging" : "halted");
        return;
    }
    const float slack = std::max(directive.ArrivalRadius, 4.0f);
    const bool seeksShot = State == PilotState::Engage && Legs.Active; // first he gets there
    if (Engaging && directive.Chase && !seeksShot && distance > directive.ChaseRange + slack) {
        Legs.Approach(now, ChaseSpot(now, point, slack), slack);
        if (Legs.Active) {
            Cover.Covered = false;
            become(PilotState::Advance, fmt::format("closing on the target ({:.0f} m)", distance));
            return;
        }
    }
    // An order to go far away counts in a fight too: he fires on the way, and stops well inside.
    const float near = State == PilotState::Advance ? kFarPost / 2 : kFarPost;
    if (Engaging && directive.Post && GroundDistance(now.Here(), *directive.Post) > near) {
        GoToPost(now);
        if (Legs.Active) {
            Cover.Covered = false;
            become(PilotState::Advance, "to its post, fighting on the way");
            return;
        }
    }
    if (Engaging) {
        if (State == PilotState::SeekCover) {
            if (Legs.Active) return;
            Cover.Covered = !Legs.Unreachable;
            become(PilotState::Engage, Legs.Unreachable ? "cover unreachable: fighting from here" : "in cover");
            Legs.Unreachable = false;
            Cover.Timer = Tuning.CoverRecheckSeconds;
            Guns.BlockedFor = 0;
            return;
        }
        if (State != PilotState::Engage && !hot) {
            Legs.Stop();
            SetState(PilotState::Engage, Foe.Seen ? fmt::format("target in sight ({:.0f} m)", distance)
                                                  : std::string("target known, not in sight"));
        }
        if (directive.CoverShots && Foe.Seen && !hot && Cover.Timer <= 0 && SeekBetterCover(now)) return;
        const bool blocksLeader = Foe.Seen && !Legs.Active && IsInLeadersWay(now, *Foe.Target, now.Here());
        m_InTheWayFor = blocksLeader ? m_InTheWayFor + now.Dt : 0;
        if (hot || !Foe.Seen || Legs.Active || (!FightsInVain() && m_InTheWayFor < kInTheWaySeconds)) return;
        m_InTheWayFor = 0;
        if (StepAside(now)) return;
        if (distance < kPointBlank) return StepBack(now);
        Cover.NoShotFor = 0; // He looks again in a while.
        Guns.BearWithBlocks();
        // He works his way round the cover between them, as far as he may go.
        const XMFLOAT3 nearer = Offset(now.Here(), BearingTo(now.Here(), point), kBoundMeters, 0);
        if (distance < 2 * kBoundMeters || !(directive.Chase || now.MayFightAt(nearer))) {
            if (directive.Post) GoToPost(now);
            SetState(PilotState::Engage,
                     Legs.Active ? "no shot from here: back to its post" : "no shot from where it may go");
            return;
        }
        Legs.GoTo(now, nearer);
        SetState(PilotState::Engage, fmt::format("comes nearer ({:.0f} m)", distance));
        return;
    }
    if (directive.Chase && Foe.Known && LookFor(now)) {
        Cover.Covered = false;
        become(PilotState::Advance, fmt::format("looking for {}", Foe.Target->Label));
        return;
    }

    if (directive.Post) GoToPost(now);
    if (directive.Post && Legs.Active) {
        Cover.Covered = false;
        become(PilotState::Advance, "to its post");
        return;
    }
    Legs.Stop();
    become(PilotState::Hold, directive.AwaitBattleCode ? "waiting for the battle code"
                             : directive.Post          ? "at its post"
                                                       : "nothing to do");
}
