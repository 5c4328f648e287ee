#include "AI/PilotGuns.h"

#include "AI/PilotMath.h"
#include "AI/PilotTuning.h"
#include "Combat/WeaponSystem.h"
#include "Mech/BodyGeometry.h"

using DirectX::XMFLOAT3;
using Engine::operator-;

namespace {

constexpr float kHotHeat = 80;
constexpr float kUnitRange = 200;     ///< From farther off he hardly hits a tank.
constexpr float kTurnSeconds = 1;     ///< Between the shots of two who fight side by side.
constexpr float kPatienceSeconds = 2; ///< That he waits for his turn, in a crowd.
constexpr float kOwnCover = 50;       ///< What stands nearer than this he could walk round.
constexpr float kOtherPlace = 6;
constexpr float kBodyReach = 10;      ///< From a mech's place to whatever it stretches out into a shot's way.
constexpr float kRapidSeconds = 0.5f; ///< Guns quicker than this fire as long as the trigger is held.
constexpr float kElbowRoom = 5;       ///< From a shot's way to a mech's middle, arms and all.
constexpr float kArmSide = 3.5f;      ///< From a mech's middle to its guns.
constexpr float kStray = 1.5f;        ///< Degrees, of a shot from where the gun points.
constexpr float kMissMeters = 80;     ///< That a shot flies past its target.

bool IsRapid(const WeaponMount& mount) {
    return mount.Def.CooldownSeconds < kRapidSeconds;
}
/// Shells whose blast reaches far enough to be kept at a distance.
bool IsSplash(const WeaponMount& mount) {
    return mount.Def.BlastRadius > 0 && !mount.Def.Thrown;
}

/// Whether the gun rests between two bursts, or is too hot for the first shot of a salvo.
bool HoldsBurst(const PilotFrame& now, const WeaponMount& mount) {
    const bool rests = mount.Def.FiresShells() && mount.SustainedSeconds >= now.Tuning.Of(now.Tuning.BurstSeconds) &&
                       mount.SinceShot < std::max(0.5f, now.Tuning.BurstPauseSeconds);
    return rests || (IsSplash(mount) && mount.SinceShot > mount.Def.CooldownSeconds + 1 &&
                     now.Self.Heat.Heat > now.Tuning.BazookaStartMaxHeat);
}

void Pull(WeaponTriggers& triggers, int group) {
    (group == 1   ? triggers.Group1
     : group == 3 ? triggers.Melee
     : group == 4 ? triggers.Group4
                  : triggers.Group2) = true;
}

/// The way of a shot over the ground.
struct ShotLine {
    XMFLOAT3 From;
    float Heading = 0, Reach = 0;
    float Width = kElbowRoom; ///< To either side.
    float Stray = kStray;
};
/// Whether the shot could strike a mech at the place.
bool IsInLine(const ShotLine& shot, const XMFLOAT3& place) {
    const GroundVector way{place.x - shot.From.x, place.z - shot.From.z};
    const float along = way.Dot(ForwardOf(shot.Heading)), across = std::abs(way.Dot(RightOf(shot.Heading)));
    return along > -kElbowRoom && along < shot.Reach &&
           across < shot.Width + std::max(0.0f, along) * std::tan(shot.Stray * kRadiansPerDegree);
}

/// The gun points at somebody whom the pilot spares, or past the target at him.
bool PointsAtMate(const PilotFrame& now, const PilotTarget& target, const WeaponMount& mount) {
    const SquadMemberPlan* squad = now.World.Squad;
    if (!squad || squad->Spared.empty()) return false;
    // All barrels meet where the sight rests: on a mate, if he stands before it.
    const float distance = GroundDistance(now.Here(), target.Position);
    const ShotLine sight{now.Here(), now.Self.Mech.SightHeading, distance + kMissMeters};
    const XMFLOAT3 muzzle = BodyPoint(now.Self.Mech, mount.Slot);
    const ShotLine shot{muzzle, BearingTo(muzzle, Offset(sight.From, sight.Heading, distance, 0)), sight.Reach};
    return std::ranges::any_of(squad->Spared,
                               [&](const XMFLOAT3& mate) { return IsInLine(sight, mate) || IsInLine(shot, mate); });
}

/// The sight may clear a wall that the muzzle doesn't.
bool IsLineOfFireFree(const PilotFrame& now, const PilotTarget& target, const WeaponMount& mount) {
    if (!now.World.Collision) return true;
    constexpr std::uint32_t kLayers =
        1u << Engine::kLayerWorld | 1u << Engine::kLayerProps | 1u << Engine::kLayerPlayer;
    const XMFLOAT3 muzzle = BodyPoint(now.Self.Mech, mount.Slot);
    const XMFLOAT3 line = Above(target.Position, kMechBody * target.Height / 12) - muzzle;
    const auto hit = now.World.Collision->RayCast(muzzle, line, Engine::Length(line) - 0.2f,
                                                  {.LayerMask = kLayers, .Ignore = now.Self.Collider});
    return !hit || hit->Collider == target.Collider || now.World.IsTarget(hit->Collider);
}

} // namespace

/// The ways of all his shots from there at the target, strays and those of either arm included.
static ShotLine AllShots(const PilotFrame& now, const XMFLOAT3& from, const PilotTarget& target) {
    return {.From = from,
            .Heading = BearingTo(from, target.Position),
            .Reach = GroundDistance(from, target.Position) + target.Radius,
            .Width = kElbowRoom + kArmSide,
            .Stray = now.Tuning.Of(now.Tuning.AimError)};
}

bool EndangersMate(const PilotFrame& now, const PilotTarget& target, const XMFLOAT3& from) {
    const SquadMemberPlan* squad = now.World.Squad;
    ShotLine shots = AllShots(now, from, target);
    shots.Reach += kMissMeters;
    return squad && std::ranges::any_of(squad->Spared, [&](const XMFLOAT3& mate) { return IsInLine(shots, mate); });
}

bool IsInLeadersWay(const PilotFrame& now, const PilotTarget& target, const XMFLOAT3& place) {
    const SquadMemberPlan* squad = now.World.Squad;
    return squad && squad->Leader && IsInLine(AllShots(now, *squad->Leader, target), place);
}

bool HasUsableGun(const PilotSelf& self) {
    return std::ranges::any_of(self.Weapons.Mounts, IsUsableGun);
}

float ShotHeat(const PilotSelf& self, const WeaponMount& mount) {
    return mount.Def.HeatPerShot * self.Power.Factors().ShotHeat * 100 / std::max(1.0f, self.Heat.Class.HeatCapacity);
}

bool SuitsRange(const PilotFrame& now, const WeaponMount& mount, float distance) {
    if (mount.Def.Thrown) return true;
    const bool hasOther = std::ranges::any_of(now.Self.Weapons.Mounts, [&](const WeaponMount& other) {
        return IsUsableGun(other) && !other.Def.Thrown && IsSplash(other) != IsSplash(mount) &&
               distance <= other.Def.Range;
    });
    return !hasOther || IsSplash(mount) == (distance > now.Tuning.BazookaPreferMeters);
}

float FightRange(const PilotFrame& now, const PilotFoe& foe) {
    float range = 0;
    for (const WeaponMount& mount : now.Self.Weapons.Mounts)
        if (IsUsableGun(mount) && !mount.Def.Thrown) range = std::max(range, mount.Def.Range);
    range = range > 0 ? std::min(now.Tuning.EngageRange, range / kLeaveRange) : now.Tuning.EngageRange;
    // A tank behind its breastwork is all but invisible from afar: there he would only plough up the ground.
    return foe.Target && !foe.Target->Mech ? std::min(range, kUnitRange) : range;
}

bool PilotGuns::IsKillShot(const PilotFrame& now, const PilotFoe& foe) {
    if (!now.Tuning.OverrideForKill || !foe.Target || !foe.Target->Health || !foe.Seen) return false;
    if (now.Self.Heat.Heat >= now.Tuning.OverrideMaxHeat) return false;
    const MechHealth& health = *foe.Target->Health;
    return health.Armour[MechSection::CenterTorso][MechFacing::Front] <= 0 &&
           health.Structure[MechSection::CenterTorso] <=
               now.Tuning.OverrideKillShare * health.MaxStructure[MechSection::CenterTorso];
}

bool PilotGuns::ComesUp(const PilotFrame& now, const PilotFoe& foe, bool kill, float seconds) {
    const float distance = GroundDistance(now.Here(), foe.LastKnown);
    return std::ranges::any_of(now.Self.Weapons.Mounts, [&](const WeaponMount& mount) {
        return IsUsableGun(mount) && mount.Cooldown <= seconds && distance <= mount.Def.Range &&
               SuitsRange(now, mount, distance) &&
               (kill || now.Self.Heat.Heat + ShotHeat(now.Self, mount) <= now.Tuning.CoolAboveHeat);
    });
}

/// The heat of the strike that he asks for.
float PilotGuns::Strike(const PilotFrame& now, PilotOrders& orders) const {
    const WeaponMount* blade = BestBlade(now.Self);
    if (!blade || blade->Cooldown > 0 || !blade->TargetInReach) return 0;
    const float heat = ShotHeat(now.Self, *blade);
    if (now.Self.Heat.Heat + heat > now.Tuning.CoolAboveHeat) return 0;
    Pull(orders.Triggers, blade->Group);
    return heat;
}

/// Where the eye has a free line, a shell that strays a little may end in the corner beside it.
void PilotGuns::WatchShots(const PilotFrame& now, const PilotFoe& foe) {
    m_SinceCoverHit += now.Dt;
    if (GroundDistance(now.Here(), m_FiredFrom) > kOtherPlace) {
        m_FiredFrom = now.Here();
        m_CoverHits = 0;
    }
    const float distance = GroundDistance(now.Here(), foe.LastKnown);
    const auto strikesEnemy = [&](const XMFLOAT3& point) {
        return std::ranges::any_of(now.World.Mechs, [&](const WorldMech& mech) {
            return mech.Alive && GroundDistance(mech.Position, point) < kBodyReach;
        });
    };
    const auto fellShort = [&](const ShotImpact& impact) {
        const float flight = GroundDistance(now.Here(), impact.Point);
        // A wreck between them takes as much as a wall does.
        return impact.HitTarget ? flight < distance - kBodyReach && !strikesEnemy(impact.Point)
                                : flight <= std::min(kOwnCover, distance / 2);
    };
    for (const ShotImpact& impact : now.Self.Weapons.Impacts) {
        if (impact.Melee) continue;
        if (!fellShort(impact)) {
            m_CoverHits = 0;
        } else if (m_SinceCoverHit > kTurnSeconds) { // a beam burns on, and a rapid gun fires on
            ++m_CoverHits;
            m_SinceCoverHit = 0;
        }
    }
}

void PilotGuns::Fire(const PilotFrame& now, const PilotFoe& foe, const Permit& permit, PilotAim& aim,
                     PilotOrders& orders) {
    WatchShots(now, foe);
    m_OverrideTimer = std::max(0.0f, m_OverrideTimer - now.Dt);
    orders.Override = m_OverrideTimer > 0;
    const EnemyPilotTuning& tuning = now.Tuning;
    const bool reacted = foe.Seen && foe.SeenFor - now.Dt >= tuning.Of(tuning.Reaction);
    if (!reacted || now.Self.Mech.Stance == MechStance::PoweredDown) return;
    float heat = now.Self.Heat.Heat + (permit.Strike ? Strike(now, orders) : 0);
    if (!aim.Aligned || !(permit.Fire || permit.Kill)) return;

    // A squad fires by turns: whoever it shoots at has the time to do something about it. Aces don't wait.
    const SquadMemberPlan* squad = now.World.Squad;
    const bool waits = tuning.Difficulty < 2 && !permit.Kill && squad && squad->SinceMateOpened < kTurnSeconds &&
                       m_HeldFor < kPatienceSeconds;
    const float distance = GroundDistance(now.Here(), foe.LastKnown);
    bool fired = false, blocked = false, held = false;
    for (const WeaponMount& mount : now.Self.Weapons.Mounts) {
        if (!IsUsableGun(mount) || mount.BeamLeft > 0 || (mount.Cooldown > 0 && !IsRapid(mount))) continue;
        if (distance > mount.Def.Range || !SuitsRange(now, mount, distance) || HoldsBurst(now, mount)) continue;
        // Two guns that each fit under the line may not fit together.
        const float shot = ShotHeat(now.Self, mount);
        const bool fits = heat + shot <= tuning.CoolAboveHeat;
        if (!fits && (!permit.Kill || (heat >= kHotHeat && heat + shot >= 100))) continue;
        if (waits && mount.SinceShot > kTurnSeconds && !mount.Spinning) {
            held = true;
            continue;
        }
        if (PointsAtMate(now, *foe.Target, mount) || !IsLineOfFireFree(now, *foe.Target, mount)) {
            blocked = true;
            continue;
        }
        // The line is free, but this guess at it ends in the cover before the gun.
        if (mount.Blocked) {
            aim.Doubt(now.Dt);
            blocked = true;
            continue;
        }

        if (!fits) {
            m_OverrideTimer = 1;
            orders.Override = true;
        }
        heat += shot;
        Pull(orders.Triggers, mount.Group);
        fired = true;
    }
    OpenedFire |= fired;
    m_HeldFor = fired ? 0 : held ? m_HeldFor + now.Dt : m_HeldFor;
    // At a corner one arm is always blocked. The other one reloads.
    const auto isFree = [&](const WeaponMount& mount) {
        return IsUsableGun(mount) && mount.Cooldown > 0 && distance <= mount.Def.Range &&
               !PointsAtMate(now, *foe.Target, mount) && IsLineOfFireFree(now, *foe.Target, mount);
    };
    const bool inVain = blocked && std::ranges::none_of(now.Self.Weapons.Mounts, isFree);
    BlockedFor = fired ? 0 : inVain ? BlockedFor + now.Dt : BlockedFor;
}

// ---- Blades and claws ----------------------------------------------------------------------------------------------

const WeaponMount* BestBlade(const PilotSelf& self) {
    const WeaponMount* best = nullptr;
    for (const WeaponMount& mount : self.Weapons.Mounts)
        if (mount.Def.Is(WeaponKind::Melee) && !mount.Destroyed && (!best || mount.Def.Reach > best->Def.Reach))
            best = &mount;
    return best;
}

void UseClaw(const PilotFrame& now, const PilotFoe& foe, PilotOrders& orders) {
    const ClawGrab* claw = now.Self.Claw;
    if (!now.Tuning.Grab || !claw || !claw->HasClaw || !foe.Target) return;
    if (now.Self.Mech.Stance == MechStance::PoweredDown) return;
    if (claw->IsHolding()) {
        orders.LetGo = claw->HeldSeconds >= now.Tuning.GrabHoldSeconds;
    } else if (claw->Cooldown <= 0 && foe.Seen && !foe.Target->Destroyed) {
        const float gap = GroundDistance(now.Here(), foe.Target->Position) - foe.Target->Radius;
        orders.Grab = gap <= claw->Grab.GrabReach;
    }
    if (orders.Grab || orders.LetGo) orders.Triggers.Melee = false;
}
