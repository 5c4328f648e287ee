#include "AI/EnemyPilot.h"

#include "AI/PilotMath.h"

#include <fmt/format.h>

using DirectX::XMFLOAT3;

// The choice of a state of those who are led: wingmen, and enemies with a mission's orders.

/// Routes to the directive's post when it is far enough away. False when it is there.
bool EnemyPilot::GoToPost(const PilotSelf& self, const PilotWorld& world) {
    const PilotDirective& directive = *world.Directive;
    const bool far = RouteActive ? GroundDistance(RouteGoal, *directive.Post) > directive.ArrivalRadius
                                 : GroundDistance(self.Mech.Position, *directive.Post) >
                                       std::max(directive.PostRadius, directive.ArrivalRadius);
    if (far) RouteTo(self, world, *directive.Post);
    m_PostSpeed = directive.SpeedScale;
    return RouteActive;
}

void EnemyPilot::FollowDirective(const PilotSelf& self, const PilotWorld& world) {
    const PilotDirective& directive = *world.Directive;
    MovingToPost = false;
    if (!Target || Target->Destroyed) TargetKnown = false;
    const XMFLOAT3 point = Target && TargetSeen ? Target->Position : LastKnown;
    const float distance = TargetKnown ? GroundDistance(self.Mech.Position, point) : 1e9f;

    // Heat comes before orders for the triggers, not for the legs.
    const bool hot = self.Heat.Heat > (State == PilotState::Cool ? Tuning.ResumeHeat : Tuning.CoolAboveHeat);
    if (hot && State != PilotState::Cool)
        SetState(PilotState::Cool, fmt::format("heat {:.0f} above {:.0f}", self.Heat.Heat, Tuning.CoolAboveHeat));
    const auto become = [&](PilotState state, std::string status) {
        if (!hot) SetState(state, std::move(status));
    };

    Engaging = TargetKnown && (TargetSeen || TargetSensed || UnseenFor < directive.MemorySeconds) &&
               (directive.Chase || distance <= directive.EngageRange);
    FirePermitted = Engaging && !hot &&
                    (directive.WeaponsFree || (directive.ReturnFire && SinceHitTaken < directive.ReturnFireSeconds));

    if (directive.Halt) {
        EndRoute();
        InCover = false;
        become(Engaging ? PilotState::Engage : PilotState::Hold, Engaging ? "halted, engaging" : "halted");
        return;
    }
    if (Engaging && directive.Chase && distance > directive.ChaseRange + 4) {
        const XMFLOAT3 spot = Offset(point, BearingTo(point, self.Mech.Position), directive.ChaseRange, 0);
        const bool far = RouteActive
                             ? GroundDistance(RouteGoal, spot) > directive.ArrivalRadius
                             : GroundDistance(self.Mech.Position, spot) > std::max(directive.ArrivalRadius, 4.0f);
        if (far) RouteTo(self, world, spot);
        InCover = false;
        become(PilotState::Advance, fmt::format("closing on the target ({:.0f} m)", distance));
        return;
    }
    if (Engaging) {
        if (State == PilotState::SeekCover) {
            if (RouteActive) return;
            InCover = !CoverUnreachable;
            become(PilotState::Engage, CoverUnreachable ? "cover unreachable: fighting from here" : "in cover");
            CoverUnreachable = false;
            CoverTimer = Tuning.CoverRecheckSeconds;
            return;
        }
        if (State != PilotState::Engage && !hot) {
            EndRoute();
            SetState(PilotState::Engage, TargetSeen ? fmt::format("target in sight ({:.0f} m)", distance)
                                                    : std::string("target known, not in sight"));
        }
        if (directive.CoverShots && TargetSeen && !hot && CoverTimer <= 0) SeekBetterCover(self, world);
        return;
    }

    if (directive.Post && GoToPost(self, world)) {
        MovingToPost = true;
        InCover = false;
        become(PilotState::Advance, "to its post");
        return;
    }
    EndRoute();
    become(PilotState::Hold, directive.AwaitBattleCode ? "waiting for the battle code"
                             : directive.Post          ? "at its post"
                                                       : "nothing to do");
}
