#include "AI/EnemyPilot.h"

#include "AI/PilotMath.h"

#include <fmt/format.h>

using DirectX::XMFLOAT3;

// The choice of a state of those who are led: wingmen.

namespace {

constexpr float kBoundMeters = 40;    ///< That he comes nearer at a time.
constexpr float kInTheWaySeconds = 1; ///< That he stands in his leader's line of fire.
constexpr float kBlockedSeconds = 1;  ///< That he has no shot, before he looks whether he has one at somebody else.
constexpr float kPassOverSeconds = 6; ///< For so long then.

/// Whether he would stand there before a teammate's guns, or he before his.
bool IsCrowded(const PilotFrame& now, const PilotTarget& target, const XMFLOAT3& place) {
    const SquadMemberPlan* squad = now.World.Squad;
    return squad && (IsInLeadersWay(now, target, place) || std::ranges::any_of(squad->Mates, [&](const XMFLOAT3& mate) {
                         return GroundDistance(mate, place) < squad->Spacing;
                     }));
}

/// From where he fights somebody whom he is sent at: at the range for it, beside the others, and past a house that
/// stands there.
XMFLOAT3 ChaseSpot(const PilotFrame& now, const PilotTarget& target, const XMFLOAT3& place, float slack) {
    const float range = now.World.Directive->ChaseRange, bearing = BearingTo(place, now.Here());
    const XMFLOAT3 below{place.x, 0, place.z}; // he may jump
    std::optional<XMFLOAT3> crowded;
    for (float distance = range; distance > 0; distance -= kBoundMeters)
        for (const float turn : {0.0f, 8.0f, -8.0f, 16.0f, -16.0f}) {
            const auto spot = now.World.Snap(Offset(below, bearing + turn, distance, 0), 12);
            if (!spot || GroundDistance(*spot, place) > range + slack) continue;
            if (!IsCrowded(now, target, *spot)) return *spot;
            if (!crowded) crowded = spot;
        }
    return crowded.value_or(Offset(place, bearing, range, 0));
}

} // namespace

/// To the directive's post, when it is far enough away.
void EnemyPilot::GoToPost(const PilotFrame& now) {
    const PilotDirective& directive = *now.World.Directive;
    Legs.Approach(now, *directive.Post, std::max(directive.PostRadius, directive.ArrivalRadius), directive.PostMoves);
    if (Legs.Active) Legs.Pace = directive.SpeedScale;
}

/// To where the target was last, while he doesn't know better. False when there is no way, or nobody there.
bool EnemyPilot::LookFor(const PilotFrame& now) {
    if (GroundDistance(now.Here(), Foe.LastKnown) > kArrivedMeters) {
        Legs.Approach(now, Foe.LastKnown, kArrivedMeters);
        if (Legs.Active) return true;
    }
    Senses.Lose(Foe.Id);
    Foe.Known = false;
    return false;
}

/// Somebody could see him, and he may not fire: behind something tall near his post, else at it.
void EnemyPilot::LieLow(const PilotFrame& now) {
    if (State == PilotState::SeekCover && Legs.Active) return;
    if (Cover.Timer <= 0) {
        Cover.Timer = Tuning.CoverRecheckSeconds;
        Cover.Covered = FindCover(now.Self, now.World, now.Here(), false).HidesAll();
        const auto spot = Cover.Covered ? std::nullopt : SearchCover(now.Self, now.World, false);
        if (spot && GroundDistance(*spot, now.Here()) > 1) {
            Legs.GoTo(now, *spot);
            SetState(PilotState::SeekCover, "holds its fire: it looks for cover");
            return;
        }
    }
    if (Cover.Covered)
        Legs.Stop();
    else if (now.World.Directive->Post)
        GoToPost(now);
    SetState(PilotState::Engage, Cover.Covered ? "holds its fire, in cover" : "holds its fire");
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
               (directive.Chase || distance <= directive.EngageRange * (Engaging ? kLeaveRange : 1) ||
                Senses.Remember(Foe.Id).SinceHitMe < directive.ReturnFireSeconds);
    FirePermitted =
        Engaging && !hot &&
        (directive.WeaponsFree || (directive.ReturnFire && Senses.SinceHitTaken < directive.ReturnFireSeconds));

    if (Foe.Seen && (Cover.NoShotFor > kBlockedSeconds || (Aim.Aligned && Guns.BlockedFor > kBlockedSeconds)))
        Senses.Remember(Foe.Id).PassedOverFor = kPassOverSeconds;

    if (directive.Halt) {
        Legs.Stop();
        Cover.Covered = false;
        become(Engaging ? PilotState::Engage : PilotState::Hold, Engaging ? "halted, engaging" : "halted");
        return;
    }
    const float slack = std::max(directive.ArrivalRadius, 4.0f);
    const bool seeksShot = State == PilotState::Engage && Legs.Active; // first he gets there
    if (Engaging && directive.Chase && !seeksShot && distance > directive.ChaseRange + slack) {
        Legs.Approach(now, ChaseSpot(now, *Foe.Target, point, slack), slack);
        if (Legs.Active) {
            Cover.Covered = false;
            become(PilotState::Advance, fmt::format("closing on the target ({:.0f} m)", distance));
            return;
        }
    }
    // An order to go far away counts in a fight too: he fires on the way, and stops well inside.
    const float near = State == PilotState::Advance ? kFarPost / 2 : kFarPost;
    if (Engaging && !directive.Chase && directive.Post && GroundDistance(now.Here(), *directive.Post) > near) {
        GoToPost(now);
        if (Legs.Active) {
            Cover.Covered = false;
            become(PilotState::Advance, "to its post, fighting on the way");
            return;
        }
    }
    const bool holdsFire = !directive.WeaponsFree && !directive.ReturnFire;
    if (Engaging && holdsFire && !hot) return LieLow(now);
    if (Engaging) {
        if (State == PilotState::SeekCover) {
            if (Legs.Active) {
                if (Status.starts_with("holds its fire")) SetState(State, "exposed"); // not any more
                return;
            }
            Cover.Covered = !Legs.Unreachable;
            become(PilotState::Engage, Legs.Unreachable ? "cover unreachable: fighting from here" : "in cover");
            Legs.Unreachable = false;
            Cover.Timer = Tuning.CoverRecheckSeconds;
            Guns.BlockedFor = 0;
            return;
        }
        if (State != PilotState::Engage && !hot) Legs.Stop();
        // The distance is one of now, and who held his fire doesn't any more.
        if ((State != PilotState::Engage || Status.starts_with("target ") || Status.starts_with("holds its fire")) &&
            !hot)
            SetState(PilotState::Engage, DescribeSight(now));
        if (directive.CoverShots && Foe.Seen && !hot && Cover.Timer <= 0 && SeekBetterCover(now)) return;
        const bool blocksLeader = Foe.Seen && !Legs.Active && IsInLeadersWay(now, *Foe.Target, now.Here());
        m_InTheWayFor = blocksLeader ? m_InTheWayFor + now.Dt : 0;
        if (hot || !Foe.Seen || Legs.Active || (!FightsInVain() && m_InTheWayFor < kInTheWaySeconds)) return;
        m_InTheWayFor = 0;
        if (StepAside(now)) return;
        if (distance < kPointBlank) return StepBack(now);
        Cover.NoShotFor = 0; // He looks again in a while.
        Guns.ForgetBlocks();
        // He works his way round the cover between them, as far as he may go.
        const XMFLOAT3 nearer = Offset(now.Here(), BearingTo(now.Here(), point), kBoundMeters, 0);
        if (distance < 2 * kBoundMeters || !(directive.Chase || now.MayFightAt(nearer))) {
            if (directive.Post) GoToPost(now);
            SetState(PilotState::Engage,
                     Legs.Active ? "no shot from here: back to its post" : "no shot from where it may go");
            m_SeeksShot = Legs.Active;
            return;
        }
        Legs.GoTo(now, nearer);
        SetState(PilotState::Engage, fmt::format("comes nearer ({:.0f} m)", distance));
        m_SeeksShot = true;
        return;
    }
    if (directive.Chase && Foe.Known && LookFor(now)) {
        Cover.Covered = false;
        become(PilotState::Advance, fmt::format("looking for {}", Foe.Target->Label));
        return;
    }

    // He doesn't step out again before he has to.
    const bool staysHidden = holdsFire && Cover.Covered && directive.Post && now.MayFightAt(now.Here());
    if (directive.Post && !staysHidden) GoToPost(now);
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
