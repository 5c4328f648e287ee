#include "AI/EnemyPilot.h"

#include "AI/PilotMath.h"
#include "Mech/BodyGeometry.h"

using DirectX::XMFLOAT3;
using Engine::operator-;

// Triggers, blades, the claw and the stance.

namespace {

constexpr float kHotHeat = 80;
constexpr float kUnitRange = 200;     ///< From farther off he hardly hits a tank.
constexpr float kTurnSeconds = 1;     ///< Between the shots of two who fight side by side.
constexpr float kBodyHeight = 8.3f;   ///< Of the point that a line of fire must reach, on a 12 m mech.
constexpr float kRapidSeconds = 0.5f; ///< Guns quicker than this fire as long as the trigger is held.

float ShotHeat(const PilotSelf& self, const WeaponMount& mount) {
    return mount.Def.HeatPerShot * self.Power.Factors().ShotHeat * 100 / std::max(1.0f, self.Heat.Class.HeatCapacity);
}
bool IsRapid(const WeaponMount& mount) {
    return mount.Def.CooldownSeconds < kRapidSeconds;
}
/// Shells whose blast reaches far enough to be kept at a distance.
bool IsSplash(const WeaponMount& mount) {
    return mount.Def.BlastRadius > 0 && !mount.Def.Thrown;
}
void Pull(WeaponTriggers& triggers, int group) {
    (group == 1   ? triggers.Group1
     : group == 3 ? triggers.Melee
     : group == 4 ? triggers.Group4
                  : triggers.Group2) = true;
}

} // namespace

// ---- Guns ----------------------------------------------------------------------------------------------------------

/// How near he must be for his guns, the ones that still have rounds.
float EnemyPilot::FightRange(const PilotSelf& self) const {
    float range = 0;
    for (const WeaponMount& mount : self.Weapons.Mounts)
        if (IsUsableGun(mount) && !mount.Def.Thrown) range = std::max(range, mount.Def.Range);
    range = range > 0 ? std::min(Tuning.EngageRange, range / kLeaveRange) : Tuning.EngageRange;
    // A tank behind its breastwork is all but invisible from afar: there he would only plough up the ground.
    return Target && !Target->Mech ? std::min(range, kUnitRange) : range;
}

/// With blasts and plain shots to choose from, blasts are for those far off.
bool EnemyPilot::SuitsRange(const PilotSelf& self, const WeaponMount& mount, float distance) const {
    if (mount.Def.Thrown) return true;
    const bool hasOther = std::ranges::any_of(self.Weapons.Mounts, [&](const WeaponMount& other) {
        return IsUsableGun(other) && !other.Def.Thrown && IsSplash(other) != IsSplash(mount) &&
               distance <= other.Def.Range;
    });
    return !hasOther || IsSplash(mount) == (distance > Tuning.BazookaPreferMeters);
}

/// Whether the gun rests between two bursts, or is too hot for the first shot of a salvo.
bool EnemyPilot::HoldsBurst(const PilotSelf& self, const WeaponMount& mount) const {
    if (IsRapid(mount))
        return mount.SustainedSeconds >= Tuning.Of(Tuning.BurstSeconds) &&
               mount.SinceShot < std::max(0.5f, Tuning.BurstPauseSeconds);
    return IsSplash(mount) && mount.SinceShot > mount.Def.CooldownSeconds + 1 &&
           self.Heat.Heat > Tuning.BazookaStartMaxHeat;
}

/// Whether some gun could fire within the time: until then the torso may turn its good side to the threat.
bool EnemyPilot::GunComesUp(const PilotSelf& self, float seconds) const {
    const float distance = GroundDistance(self.Mech.Position, LastKnown);
    return std::ranges::any_of(self.Weapons.Mounts, [&](const WeaponMount& mount) {
        return IsUsableGun(mount) && mount.Cooldown <= seconds && distance <= mount.Def.Range &&
               SuitsRange(self, mount, distance) &&
               (IsKillShot(self) || self.Heat.Heat + ShotHeat(self, mount) <= Tuning.CoolAboveHeat);
    });
}

/// The target is all but dead: one more hit on its open chest is worth the heat.
bool EnemyPilot::IsKillShot(const PilotSelf& self) const {
    if (!Tuning.OverrideForKill || !Target || !Target->Health || !TargetSeen) return false;
    if (self.Heat.Heat >= Tuning.OverrideMaxHeat || (Directed && !FirePermitted)) return false;
    const MechHealth& health = *Target->Health;
    return health.Armour[MechSection::CenterTorso][MechFacing::Front] <= 0 &&
           health.Structure[MechSection::CenterTorso] <=
               Tuning.OverrideKillShare * health.MaxStructure[MechSection::CenterTorso];
}

bool EnemyPilot::MayFire() const {
    if (!TargetSeen || Directed) return TargetSeen && FirePermitted;
    // He holds his fire on the way to cover only until he has opened fire.
    const bool onTheWay = State == PilotState::SeekCover && (!Tuning.CoverBeforeEngage || m_OpenedFire);
    return State == PilotState::Advance || State == PilotState::Engage || State == PilotState::Flank || onTheWay;
}

/// The sight may clear a wall that the muzzle doesn't.
bool EnemyPilot::IsLineOfFireFree(const PilotSelf& self, const PilotWorld& world, const WeaponMount& mount) const {
    if (!world.Collision) return true;
    constexpr std::uint32_t kLayers =
        1u << Engine::kLayerWorld | 1u << Engine::kLayerProps | 1u << Engine::kLayerPlayer;
    const XMFLOAT3 muzzle = BodyPoint(self.Mech, mount.Slot);
    const XMFLOAT3 line = Above(Target->Position, kBodyHeight * Target->Height / 12) - muzzle;
    const auto hit = world.Collision->RayCast(muzzle, line, Engine::Length(line) - 0.2f,
                                              {.LayerMask = kLayers, .Ignore = self.Collider});
    return !hit || hit->Collider == Target->Collider;
}

void EnemyPilot::Fire(float dt, const PilotSelf& self, const PilotWorld& world, PilotOrders& orders) {
    if (!TargetSeen || SeenFor - dt < Tuning.Of(Tuning.Reaction) || self.Mech.Stance == MechStance::PoweredDown) return;
    const bool kill = IsKillShot(self);
    const float distance = GroundDistance(self.Mech.Position, LastKnown);
    float heat = self.Heat.Heat;

    if (const WeaponMount* blade = Tuning.Melee && CanStrike(self) ? BestBlade(self) : nullptr)
        if (blade->Cooldown <= 0 && blade->TargetInReach && heat + ShotHeat(self, *blade) <= Tuning.CoolAboveHeat) {
            Pull(orders.Triggers, blade->Group);
            heat += ShotHeat(self, *blade);
        }

    if (!FireAligned || !(MayFire() || kill)) return;
    // A squad fires by turns: whoever it shoots at has the time to do something about it. Aces don't wait.
    const bool waits = Tuning.Difficulty < 2 && !kill && world.Squad && world.Squad->SinceMateShot < kTurnSeconds;
    bool fired = false, blocked = false;
    for (const WeaponMount& mount : self.Weapons.Mounts) {
        if (!IsUsableGun(mount) || mount.BeamLeft > 0 || (mount.Cooldown > 0 && !IsRapid(mount))) continue;
        if (waits && mount.SinceShot > kTurnSeconds) continue;
        if (distance > mount.Def.Range || !SuitsRange(self, mount, distance) || HoldsBurst(self, mount)) continue;
        // Two guns that each fit under the line may not fit together.
        const float shot = ShotHeat(self, mount);
        const bool fits = heat + shot <= Tuning.CoolAboveHeat;
        if (!fits && (!kill || (heat >= kHotHeat && heat + shot >= 100))) continue;
        if (!IsLineOfFireFree(self, world, mount)) {
            blocked = true;
            continue;
        }
        // The line is free, but this guess at it ends in the cover before the gun: guess again, or it never would.
        if (mount.Blocked) {
            m_MisaimedFor += dt;
            if (m_MisaimedFor > 0.5f) m_Rolled = false;
            continue;
        }

        if (!fits) m_OverrideTimer = 1;
        heat += shot;
        Pull(orders.Triggers, mount.Group);
        fired = true;
    }
    m_OpenedFire |= fired;
    m_BlockedFor = fired ? 0 : blocked ? m_BlockedFor + dt : m_BlockedFor;
}

// ---- Blades and claws ----------------------------------------------------------------------------------------------

const WeaponMount* EnemyPilot::BestBlade(const PilotSelf& self) const {
    const WeaponMount* best = nullptr;
    for (const WeaponMount& mount : self.Weapons.Mounts)
        if (mount.Def.Is(WeaponKind::Melee) && !mount.Destroyed && (!best || mount.Def.Reach > best->Def.Reach))
            best = &mount;
    return best;
}

bool EnemyPilot::CanStrike(const PilotSelf& self) const {
    const bool wants = Tuning.Melee || (Tuning.Grab && self.Claw && self.Claw->HasClaw);
    if (!wants || !TargetSeen || Target->Destroyed || !BestBlade(self)) return false;
    const float range = Tuning.MeleeCloseRange * (State == PilotState::CloseIn ? 1.3f : 1.0f);
    return GroundDistance(self.Mech.Position, LastKnown) <= range;
}

void EnemyPilot::UseClaw(const PilotSelf& self, PilotOrders& orders) const {
    const ClawGrab* claw = self.Claw;
    if (!Tuning.Grab || !claw || !claw->HasClaw || !Target || self.Mech.Stance == MechStance::PoweredDown) return;
    if (claw->IsHolding()) {
        orders.LetGo = claw->HeldSeconds >= Tuning.GrabHoldSeconds;
    } else if (claw->Cooldown <= 0 && TargetSeen && !Target->Destroyed) {
        const float gap = GroundDistance(self.Mech.Position, Target->Position) - Target->Radius;
        orders.Grab = gap <= claw->Grab.GrabReach;
    }
    if (orders.Grab || orders.LetGo) orders.Triggers.Melee = false;
}

// ---- Stance --------------------------------------------------------------------------------------------------------

void EnemyPilot::ChooseStance(float dt, const PilotSelf& self, PilotOrders& orders) {
    const MechController& mech = self.Mech;
    if (mech.Stance == MechStance::PoweredDown) return;
    const bool still = !RouteActive && !BackingOff && std::abs(mech.Speed) < 0.1f;
    m_StillFor = still ? m_StillFor + dt : 0;

    bool wantsCrouch = false, wantsBrace = false;
    const bool braced = mech.Stance == MechStance::Bracing || mech.Stance == MechStance::Braced;
    if (Tuning.Stance && still && TargetKnown) {
        const bool hidesMore = m_Crouched.Hides() > m_Upright.Hides();
        const bool underFire = SinceHitTaken < Tuning.UnderFireSeconds;
        const bool heavyFire = SinceHeavyHit < Tuning.UnderFireSeconds;
        const bool engaged = State == PilotState::Engage && TargetSeen;
        const bool openStance = Tuning.OpenStance && !Directed;
        if (State == PilotState::Cool)
            wantsCrouch = hidesMore;
        else if (engaged && InCover)
            wantsCrouch =
                hidesMore && (m_Crouched.ArmShot || (underFire && !GunComesUp(self, mech.Class.CrouchSeconds)));
        else if (engaged && openStance)
            wantsCrouch = underFire && m_Crouched.ArmShot;

        const float off = std::abs(Wrap180(BearingTo(mech.Position, ThreatPosition()) - mech.LegHeading));
        const bool faces = off <= (braced ? 60 : mech.Class.TorsoTwistRange / 2);
        if (engaged && faces)
            wantsBrace = InCover ? m_StillFor >= Tuning.BraceAfterSeconds && (m_Upright.ArmShot || m_Crouched.ArmShot)
                                 : openStance && heavyFire;
    }

    // Both requests toggle, and a brace that is being left can't be asked for again.
    orders.Drive.CrouchToggle = wantsCrouch != mech.IsCrouched();
    const bool settled = mech.Stance != MechStance::LeavingBrace;
    orders.Drive.BraceToggle = settled && wantsBrace != braced;
}
