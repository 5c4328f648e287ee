#include "AI/EnemyPilot.h"

#include "AI/PilotMath.h"

#include <fmt/format.h>

using DirectX::XMFLOAT3;

// One decision step, and the choice of a state of those who fight for themselves.

namespace {

constexpr float kLostSeconds = 6;
constexpr float kPointBlank = 20;                         ///< No nearer, whatever is in the way.
constexpr float kArrivedMeters = 12, kCrowdedMeters = 40; ///< From where somebody was known last.
constexpr float kNoShotSeconds = 3;
constexpr float kSpacingSeconds = 5; ///< Between two tries to make room for a teammate.
constexpr float kBlockedSeconds = 8; ///< Longer than any gun reloads: at a corner one arm is always blocked.

} // namespace

const char* PilotStateName(PilotState state) {
    constexpr const char* kNames[] = {"hold", "advance", "seek cover", "engage",
                                      "cool", "flank",   "close in",   "destroyed"};
    const auto index = static_cast<std::size_t>(state);
    return kNames[index < std::size(kNames) ? index : 0];
}

void EnemyPilot::Brief(int seed, const XMFLOAT3& enemyPosition) {
    EnemyPilot fresh;
    fresh.Tuning = std::move(Tuning);
    fresh.Faction = std::move(Faction);
    fresh.Directed = Directed;
    *this = std::move(fresh);
    m_Random.seed(static_cast<std::uint32_t>(seed));
    if (Directed) {
        SetState(PilotState::Hold, "wingman: forming up");
        return;
    }
    m_PendingHit = HitReport{0, enemyPosition};
    LastKnown = enemyPosition;
    TargetKnown = true;
    SetState(PilotState::Advance, "briefed: the player's start");
}

void EnemyPilot::ResetForMission() {
    if (Directed) return;
    for (PilotContact& contact : Memory) contact.Known = false;
    TargetKnown = false;
    m_PendingHit.reset();
    EndRoute();
    Target.reset();
    TargetId = -1;
    SetState(PilotState::Hold, "mission: not briefed");
}

void EnemyPilot::SetState(PilotState state, std::string status) {
    if (state != State) TimeInState = 0;
    State = state;
    Status = std::move(status);
}

PilotOrders EnemyPilot::Think(float dt, const PilotSelf& self, const PilotWorld& everything) {
    PilotOrders orders;
    PilotWorld world = everything;
    world.Mechs = FindHostiles(everything);
    TimeInState += dt;
    m_SinceFlush += dt;
    CoverTimer -= dt;
    m_RethinkTimer -= dt;
    m_OverrideTimer = std::max(0.0f, m_OverrideTimer - dt);
    m_FailedCoverFor = std::max(0.0f, m_FailedCoverFor - dt);
    m_SpacingWait = std::max(0.0f, m_SpacingWait - dt);
    if (Directed ? !world.Directive : world.Mechs.empty()) return orders;
    if (self.Health.IsDestroyed()) {
        SetState(PilotState::Destroyed, "center torso or head destroyed");
        Engaging = FirePermitted = false;
        return orders;
    }

    FeelDamage(dt, self);
    RollAimError(self);
    Blind = self.Cockpit && self.Cockpit->Report(self.Mech).Blind;
    ByEye = self.Mech.HatchOpen >= 0.5f;
    Sense(dt, self, world);
    ChooseTarget(self, world);
    if (UnseenFor > kLostSeconds) m_OpenedFire = false;
    JudgeVulnerability(dt, self, world);
    JudgeSpot(dt, self, world);
    if (Directed)
        FollowDirective(self, world);
    else
        ChooseState(self, world);
    Move(dt, self, world, orders);
    Aim(dt, self, orders);
    Fire(dt, self, world, orders);
    UseClaw(self, orders);
    ChooseStance(dt, self, orders);

    orders.ClosingIn = State == PilotState::CloseIn;
    orders.OpenHatch = Blind && Tuning.Difficulty > 0;
    if (Tuning.RoutePower && State != PilotState::Hold) {
        const PowerSplit& split = State == PilotState::Cool ? Tuning.CoolPower
                                  : RouteActive             ? Tuning.MovePower
                                                            : Tuning.FightPower;
        if (IsValidPowerSplit(split)) orders.Power = split;
    }
    if (self.Heat.Heat >= Tuning.FlushHeat && self.Heat.CoolantCharges > 0 && m_SinceFlush > 1) {
        orders.FlushCoolant = true;
        m_SinceFlush = 0;
    }
    orders.Override = m_OverrideTimer > 0;
    return orders;
}

// ---- The state -----------------------------------------------------------------------------------------------------

/// The first rule that applies decides. Heat comes before blades, blades before flanks, flanks before cover.
void EnemyPilot::ChooseState(const PilotSelf& self, const PilotWorld& world) {
    const float heat = self.Heat.Heat;
    MovingToPost = false;
    if (Blind && Tuning.Difficulty <= 0) {
        if (State != PilotState::Cool) StartCooling(self, world, "blind: its main camera is lost, it falls back");
        return;
    }
    if (State == PilotState::Cool) {
        if (heat > Tuning.ResumeHeat) return;
        SetState(PilotState::Engage, fmt::format("cooled to {:.0f}", heat));
        EndRoute();
        CoverTimer = 0;
    } else if (heat > Tuning.CoolAboveHeat) {
        StartCooling(self, world, fmt::format("heat {:.0f} above {:.0f}", heat, Tuning.CoolAboveHeat));
        return;
    }
    if (CloseIn(self, world) || Flank(self, world)) return;
    if (!TargetKnown || !Target)
        Idle(self, world);
    else if (std::ranges::any_of(self.Weapons.Mounts, IsUsableGun))
        Pursue(self, world);
    else
        Hide(self, world);
}

/// Nothing left to shoot with: out of sight, and away from whoever comes after it.
void EnemyPilot::Hide(const PilotSelf& self, const PilotWorld& world) {
    if ((State == PilotState::SeekCover && RouteActive) || CoverTimer > 0) return;
    CoverTimer = Tuning.CoverRecheckSeconds;
    const bool hidden = FindCover(self, world, self.Mech.Position, false).HidesAll();
    const std::optional<XMFLOAT3> cover = hidden ? std::nullopt : SearchCover(self, world, false);
    if (cover && GroundDistance(*cover, self.Mech.Position) > 1) {
        RouteTo(self, world, *cover);
        SetState(PilotState::SeekCover, "nothing to shoot with: it looks for cover");
        return;
    }
    EndRoute();
    BackingOff = !hidden;
    InCover = hidden;
    SetState(PilotState::Hold, hidden ? "nothing to shoot with: it hides" : "nothing to shoot with: it backs off");
}

void EnemyPilot::StartCooling(const PilotSelf& self, const PilotWorld& world, std::string why) {
    SetState(PilotState::Cool, std::move(why));
    EndRoute();
    if (!TargetKnown) return;
    const CoverSpot here = FindCover(self, world, self.Mech.Position, false);
    if (here.HidesAll()) return;
    if (const auto cover = SearchCover(self, world, false)) {
        const CoverSpot there = FindCover(self, world, *cover, false);
        if (there.HidesAll() || !here.BodyHidden || !here.LegsHidden) {
            InCover = false;
            RouteTo(self, world, *cover);
        }
    }
    // Nowhere to hide: out of the way, front to the threat.
    if (!RouteActive) BackingOff = true;
}

bool EnemyPilot::CloseIn(const PilotSelf& self, const PilotWorld& world) {
    if (!CanStrike(self)) {
        if (State == PilotState::CloseIn) {
            SetState(PilotState::Engage, "the target is out of melee range");
            EndRoute();
            CoverTimer = 0;
        }
        return false;
    }
    const float distance = GroundDistance(self.Mech.Position, LastKnown);
    if (State != PilotState::CloseIn) {
        SetState(PilotState::CloseIn, fmt::format("{} within {:.0f} m: closing in to strike", Target->Label, distance));
        InCover = false;
        EndRoute();
    }
    const float standOff = Tuning.MeleeStandOff * BestBlade(self)->Def.Reach + 2;
    if (distance <= standOff + 0.5f) {
        EndRoute();
    } else if (!RouteActive || GroundDistance(m_MeleeAnchor, LastKnown) > 3) {
        m_MeleeAnchor = LastKnown;
        RouteTo(self, world, Offset(LastKnown, BearingTo(LastKnown, self.Mech.Position), standOff, 0));
    }
    return true;
}

bool EnemyPilot::Flank(const PilotSelf& self, const PilotWorld& world) {
    const bool canTurn = Target && CanTargetTurnTo(self);
    if (State == PilotState::Flank) {
        if (!Vulnerability.empty() && canTurn && (RouteActive || PlanFlankRoute(self, world))) return true;
        SetState(PilotState::Engage, Vulnerability.empty() ? std::string("the target moved again")
                                                           : fmt::format("round the {} target's flank", Vulnerability));
        m_FlankSide = 0;
        EndRoute();
        CoverTimer = 0;
        return false;
    }

    const float willingness = Tuning.Of(Tuning.Flank);
    if (willingness <= 0.0001f || !canTurn || Vulnerability.empty()) return false;
    const float reaction = Tuning.Of(Tuning.Reaction);
    const float wait = Target->ShutDown ? reaction : std::max(reaction, Tuning.FlankAfterSeconds / willingness);
    if (VulnerableFor < wait) return false;

    const XMFLOAT3& centre = Target->Position;
    m_FlankSide = Wrap180(BearingTo(centre, self.Mech.Position) - Target->LegHeading) >= 0 ? 1.0f : -1.0f;
    if (!PlanFlankRoute(self, world)) {
        m_FlankSide = 0;
        return false;
    }
    SetState(PilotState::Flank, fmt::format("target {} for {:.1f} s{}", Vulnerability, VulnerableFor,
                                            Role == SquadRole::Flank ? " (the flank role)" : ""));
    return true;
}

bool EnemyPilot::CanTargetTurnTo(const PilotSelf& self) const {
    const float off = Wrap180(BearingTo(Target->Position, self.Mech.Position) - Target->LegHeading);
    return std::abs(off) <= Target->TwistRange + 10;
}

/// Nobody is where he should be, or the others crowd there already.
bool EnemyPilot::HasLookedThere(float distance) const {
    return !TargetSeen && distance <= (CoverUnreachable ? kCrowdedMeters : kArrivedMeters);
}

void EnemyPilot::Pursue(const PilotSelf& self, const PilotWorld& world) {
    const float distance = GroundDistance(self.Mech.Position, LastKnown);
    const float range = FightRange(self);
    const bool noShot =
        (State == PilotState::Advance ? !m_HasShot : m_NoShotFor > kNoShotSeconds) || m_BlockedFor > kBlockedSeconds;
    const std::string& label = Target->Label;

    if (!TargetSeen && UnseenFor > kLostSeconds && State != PilotState::Advance && State != PilotState::SeekCover) {
        if (distance > kArrivedMeters) {
            RouteTo(self, world, LastKnown);
            SetState(PilotState::Advance, UnseenFor > 1e8f ? fmt::format("{}: known, never seen", label)
                                                           : fmt::format("lost sight for {:.0f} s", UnseenFor));
        } else {
            SetState(PilotState::Hold, fmt::format("lost {}", label));
            EndRoute();
            TargetKnown = Remember(TargetId).Known = false;
        }
        return;
    }

    if (State == PilotState::SeekCover) {
        if (RouteActive) return;
        InCover = !CoverUnreachable;
        CoverExposed = CoverUnreachable;
        SetState(PilotState::Engage, CoverUnreachable ? "cover unreachable: fighting from here" : "in cover");
        CoverTimer = Tuning.CoverRecheckSeconds;
        m_BlockedFor = 0;
        return;
    }

    if (TargetSeen && SeenFor < 0.0176667f) CoverTimer = std::min(CoverTimer, 0.0f);
    if (CoverTimer <= 0 && SeekBetterCover(self, world)) return;
    if (State == PilotState::Engage && KeepSpacing(self, world)) return;

    switch (State) {
    case PilotState::Advance:
        if (TargetSeen && distance <= range && (!noShot || distance < kPointBlank)) {
            SetState(PilotState::Engage, fmt::format("in range ({:.0f} m)", distance));
            EndRoute();
        } else if ((!RouteActive && !HasLookedThere(distance)) || GroundDistance(RouteGoal, LastKnown) > 25) {
            RouteTo(self, world, LastKnown);
        }
        break;
    case PilotState::Engage:
        // One that sees over a wall which its guns can't clear would stand there for ever.
        if (distance <= range * kLeaveRange && !noShot) break;
        if (distance <= range * kLeaveRange) {
            m_FailedCover = self.Mech.Position;
            m_FailedCoverFor = 20;
        }
        InCover = false;
        RouteTo(self, world, LastKnown);
        SetState(PilotState::Advance, distance > range * kLeaveRange ? fmt::format("out of range ({:.0f} m)", distance)
                                                                     : std::string("no shot from here"));
        break;
    default:
        RouteTo(self, world, LastKnown);
        SetState(PilotState::Advance, fmt::format("heard or saw {}", label));
        break;
    }
}

/// Every check ends in one of three: covered here, on the way to cover, or exposed and fighting anyway.
bool EnemyPilot::SeekBetterCover(const PilotSelf& self, const PilotWorld& world) {
    CoverTimer = Tuning.CoverRecheckSeconds;
    if (!TargetSeen || GroundDistance(self.Mech.Position, LastKnown) > FightRange(self)) return false;
    if (DamageShare(self.Health) < Tuning.Of(Tuning.CoverDamage)) return false;

    const CoverSpot here = FindCover(self, world, self.Mech.Position, false);
    const CoverSpot ducked = FindCover(self, world, self.Mech.Position, true);
    // A spot that hides it crouched and leaves it a shot is as good as any; one where it has to stand up to shoot will
    // do when there is nothing better.
    const bool fair = here.LegsHidden && (here.ArmShot || ducked.ArmShot);
    if (ducked.LegsHidden && ducked.ArmShot) {
        if (!RouteActive) InCover = true;
        CoverExposed = false;
        return false;
    }
    const std::optional<XMFLOAT3> cover = SearchCover(self, world, true);
    const bool isHere = cover && GroundDistance(*cover, self.Mech.Position) <= 1;
    const bool isSame = cover && m_CoverPoint && GroundDistance(*cover, *m_CoverPoint) < 2 &&
                        GroundDistance(self.Mech.Position, *m_CoverPoint) < 4;
    if (!cover || isHere || isSame) {
        InCover = fair;
        CoverExposed = !fair;
        return false;
    }
    // What he gives up he doesn't come back to at once, or a target that walks would send him to and fro.
    if (m_CoverPoint && GroundDistance(self.Mech.Position, *m_CoverPoint) < 6) {
        m_FailedCover = m_CoverPoint;
        m_FailedCoverFor = 20;
    }
    m_CoverPoint = cover;
    InCover = CoverExposed = false;
    RouteTo(self, world, *cover);
    SetState(PilotState::SeekCover, here.LegsHidden ? "its cover has no shot" : "exposed");
    return true;
}

/// Away from a teammate who stands too near, to where nobody else stands.
bool EnemyPilot::KeepSpacing(const PilotSelf& self, const PilotWorld& world) {
    if (!world.Squad || RouteActive || InCover || m_SpacingWait > 0) return false;
    const std::span<const XMFLOAT3> mates = world.Squad->Mates;
    const XMFLOAT3& here = self.Mech.Position;
    const float spacing = world.Squad->Spacing;
    const auto room = [&](const XMFLOAT3& point) {
        float nearest = spacing;
        for (const XMFLOAT3& mate : mates) nearest = std::min(nearest, GroundDistance(mate, point));
        return nearest;
    };
    for (const XMFLOAT3& mate : mates) {
        const float distance = GroundDistance(mate, here);
        if (distance >= spacing || distance <= 0.001f) continue;
        m_SpacingWait = kSpacingSeconds;
        std::optional<XMFLOAT3> best;
        float most = room(here) + 1;
        for (const float turn : {0.0f, 50.0f, -50.0f, 100.0f, -100.0f}) {
            XMFLOAT3 point = Offset(mate, BearingTo(mate, here) + turn, spacing + 3, 0);
            if (world.Navmesh && world.Navmesh->IsBuilt() &&
                world.Navmesh->GetNavigation().Mesh.FindNearestPoly(point, {10, 2, 10}, &point) == Engine::kNoNavPoly)
                continue;
            if (room(point) <= most) continue;
            best = point;
            most = room(point);
        }
        if (!best) return false;
        RouteTo(self, world, *best);
        SetState(PilotState::Engage, fmt::format("squad spacing: {:.0f} m from a teammate", distance));
        return true;
    }
    return false;
}

/// Nobody to fight: to the post, if a mission gave it one.
void EnemyPilot::Idle(const PilotSelf& self, const PilotWorld& world) {
    const PilotDirective* directive = world.Directive;
    if (directive && directive->Post && !directive->AwaitBattleCode) {
        GoToPost(self, world);
        MovingToPost = RouteActive;
        SetState(RouteActive ? PilotState::Advance : PilotState::Hold,
                 RouteActive ? "route: to the operation point" : "route: at the operation point");
        return;
    }
    const bool waits = directive && directive->AwaitBattleCode;
    SetState(PilotState::Hold, waits ? "route: holding for the battle code" : "doesn't know where anyone is");
    EndRoute();
}
