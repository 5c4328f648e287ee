#include "AI/EnemyPilot.h"

#include "AI/PilotMath.h"

using DirectX::XMFLOAT3;
using Engine::operator-;

// What a spot is worth, and where a better one is.

namespace {

constexpr std::uint32_t kLevel = 1u << Engine::kLayerWorld | 1u << Engine::kLayerProps;
constexpr std::uint32_t kLevelAndMechs = kLevel | 1u << Engine::kLayerPlayer;
constexpr float kJudgeSeconds = 0.5f;
constexpr float kEyeShare = 0.92f;   ///< Of the height.
constexpr float kBodyPoint = 8.3f;   ///< Of a 12 m mech: where it is shot at.
constexpr float kFirepowerScore = 6; ///< At a corner one arm peeks out: better the one with the heavier gun.

std::optional<XMFLOAT3> Snap(MechNavmesh* navmesh, const XMFLOAT3& point) {
    if (!navmesh || !navmesh->IsBuilt()) return point;
    XMFLOAT3 nearest = point;
    if (navmesh->GetNavigation().Mesh.FindNearestPoly(point, {3, 2, 3}, &nearest) == Engine::kNoNavPoly)
        return std::nullopt;
    return nearest;
}

} // namespace

/// Whom he hides from: his target, and before he has one the first hostile there is.
const PilotTarget* EnemyPilot::Threat(const PilotWorld& world) {
    if (Target) return &*Target;
    m_FirstHostile.reset();
    if (!world.Mechs.empty()) m_FirstHostile = MakePilotTarget(world.Mechs.front());
    return m_FirstHostile ? &*m_FirstHostile : nullptr;
}

XMFLOAT3 EnemyPilot::ThreatPosition() const {
    return Target && TargetSeen ? Target->Position : LastKnown;
}

/// Of the front armour and the structure.
float EnemyPilot::DamageShare(const MechHealth& health) const {
    float now = 0, full = 0;
    for (int section = 0; section < MechSection::Count; ++section) {
        now += health.Armour[section][MechFacing::Front] + health.Structure[section];
        full += health.MaxArmour[section][MechFacing::Front] + health.MaxStructure[section];
    }
    return 1 - now / std::max(1.0f, full);
}

/// What the place where he stands is worth, and for how long it has been worth nothing.
void EnemyPilot::JudgeSpot(float dt, const PilotSelf& self, const PilotWorld& world) {
    m_JudgeTimer -= dt;
    if (TargetKnown && m_JudgeTimer <= 0) {
        m_JudgeTimer = kJudgeSeconds;
        m_Upright = FindCover(self, world, self.Mech.Position, false);
        m_Crouched = FindCover(self, world, self.Mech.Position, true);
    }
    const bool armed = std::ranges::any_of(self.Weapons.Mounts, IsUsableGun);
    m_HasShot = !armed || !TargetSeen || m_Upright.ArmShot || m_Crouched.ArmShot;
    m_NoShotFor = State == PilotState::Engage && !m_HasShot ? m_NoShotFor + dt : 0;
}

CoverSpot EnemyPilot::FindCover(const PilotSelf& self, const PilotWorld& world, const XMFLOAT3& spot, bool crouched) {
    const PilotTarget* enemy = Threat(world);
    if (!enemy) return {};
    const MechClass& own = self.Mech.Class;
    // Bent legs take the whole upper body down by the same way, guns included.
    const float scale = own.Height / 12, drop = crouched ? own.CrouchHeight * own.Height : 0;
    const XMFLOAT3 threat = Target ? ThreatPosition() : enemy->Position;
    const XMFLOAT3 eye = Above(threat, kEyeShare * enemy->Height);
    const float toThreat = BearingTo(spot, threat);

    const auto hidden = [&](float height) {
        for (const float side : {0.0f, -1.0f, 1.0f}) {
            const XMFLOAT3 probe = Above(Offset(spot, toThreat, 0, side * 0.6f * own.Radius()), height);
            if (IsLineClear(world.Collision, eye, probe, 0.2f)) return false;
        }
        return true;
    };
    CoverSpot cover;
    cover.LegsHidden = hidden(3 * scale * (crouched ? 1 - own.CrouchHeight : 1));
    cover.BodyHidden = hidden(8.3f * scale - drop);
    cover.EyeHidden = !IsLineClear(world.Collision, eye, Above(spot, 10.9f * scale - drop), 0.2f);

    const float range = GroundDistance(spot, threat);
    float all = 0;
    const XMFLOAT3 body = Above(threat, kBodyPoint * enemy->Height / 12);
    for (const int arm : {MechSection::LeftArm, MechSection::RightArm}) {
        float power = 0;
        for (const WeaponMount& mount : self.Weapons.Mounts)
            if (mount.Slot == arm && IsUsableGun(mount) && mount.Def.Range >= range)
                power += mount.Def.Damage / std::max(0.1f, mount.Def.CooldownSeconds);
        if (power <= 0) continue;
        all += power;
        const float side = arm == MechSection::LeftArm ? -3.1f : 3.1f;
        // Half a metre lower than he stands: he will brace there.
        const XMFLOAT3 muzzle = Above(Offset(spot, toThreat, 3.3f * scale, side * scale), 7.7f * scale - drop);
        if (world.Collision) {
            const XMFLOAT3 line = body - muzzle;
            const auto hit = world.Collision->RayCast(muzzle, line, Engine::Length(line) - 0.2f,
                                                      {.LayerMask = kLevelAndMechs, .Ignore = self.Collider});
            if (hit && hit->Collider != enemy->Collider) continue;
        }
        cover.ArmShot = true;
        cover.Firepower += power;
    }
    cover.Firepower /= std::max(0.1f, all);
    return cover;
}

std::optional<XMFLOAT3> EnemyPilot::SearchCover(const PilotSelf& self, const PilotWorld& world, bool firingSpot) {
    const PilotTarget* enemy = Threat(world);
    if (!enemy || !world.Collision) return std::nullopt;
    const MechController& mech = self.Mech;
    const XMFLOAT3& here = mech.Position;
    const XMFLOAT3 threat = Target ? ThreatPosition() : enemy->Position;
    const float radius = mech.Class.Radius();
    const float clearance =
        world.Navmesh && world.Navmesh->IsBuilt() ? world.Navmesh->GetNavigation().Settings.AgentRadius : 4;
    const float cone = Tuning.FrontConeDegrees + mech.Class.TorsoTwistRange;

    const auto isTaken = [&](const XMFLOAT3& spot) {
        return world.Squad && std::ranges::any_of(world.Squad->Mates, [&](const XMFLOAT3& mate) {
                   return GroundDistance(mate, spot) < 2 * radius + 2;
               });
    };
    std::optional<XMFLOAT3> best;
    float bestScore = 0;
    const auto consider = [&](const XMFLOAT3& wish) {
        const float walk = GroundDistance(here, wish), range = GroundDistance(threat, wish);
        if (walk > Tuning.CoverRadius || range < Tuning.MinRange) return;
        if (m_FailedCover && m_FailedCoverFor > 0 && GroundDistance(*m_FailedCover, wish) <= 6) return;
        if (enemy->Braced && std::abs(Wrap180(BearingTo(threat, wish) - enemy->LegHeading)) <= enemy->TwistRange + 10)
            return;
        const auto spot = Snap(world.Navmesh, wish);
        if (!spot || isTaken(*spot)) return;

        const CoverSpot cover = FindCover(self, world, *spot, firingSpot);
        const float hides = (cover.BodyHidden ? 14.0f : 0.0f) + (cover.LegsHidden ? 10.0f : 0.0f);
        if (hides == 0 || (firingSpot && !cover.ArmShot)) return;
        float score;
        if (firingSpot)
            score = hides - std::abs(range - Tuning.PreferredRange) * 0.01f + kFirepowerScore * cover.Firepower;
        else
            score = (cover.BodyHidden && cover.LegsHidden ? 40 : cover.EyeHidden ? 6 + hides : hides) + 0.02f * range;

        // A long way costs, above all one that he walks backward.
        float cost = 0.15f * walk;
        if (Tuning.KeepFront && std::abs(Wrap180(BearingTo(here, *spot) - BearingTo(here, threat))) > cone)
            cost *= mech.Class.TopSpeedKmh / std::max(1.0f, mech.Class.ReverseSpeedKmh);
        score -= cost;
        if (world.Squad)
            for (const XMFLOAT3& mate : world.Squad->Mates)
                score -= 0.5f * std::max(0.0f, world.Squad->Spacing - GroundDistance(mate, *spot));
        if (!best || score > bestScore) {
            best = spot;
            bestScore = score;
        }
    };

    const float reach = Tuning.CoverRadius + 40;
    const Engine::Bounds area{{here.x - reach, -1, here.z - reach}, {here.x + reach, 60, here.z + reach}};
    world.Collision->ForEachInBox(area, [&](std::uint32_t, const Engine::ColliderDesc& collider) {
        if (collider.Shape.Kind != Engine::ShapeKind::Box || (kLevel >> collider.Layer & 1) == 0) return;
        const Engine::Bounds box = collider.Shape.WorldBounds(collider.GetPose());
        if (box.Max.y - box.Min.y < Tuning.CoverMinHeight) return;
        const XMFLOAT3 centre{(box.Min.x + box.Max.x) / 2, 0, (box.Min.z + box.Max.z) / 2};
        const float heading = BearingTo(threat, centre);
        const GroundVector along = ForwardOf(heading);
        const float halfX = (box.Max.x - box.Min.x) / 2, halfZ = (box.Max.z - box.Min.z) / 2;
        const float depth = std::abs(along.X) * halfX + std::abs(along.Z) * halfZ + clearance + 1;
        const float width = std::abs(along.Z) * halfX + std::abs(along.X) * halfZ;
        consider(Offset(centre, heading, depth, 0));
        for (const float side : {width / 2, width - 0.6f * radius - 0.5f, width, width + 0.7f * clearance}) {
            consider(Offset(centre, heading, depth, side));
            consider(Offset(centre, heading, depth, -side));
        }
    });
    return best;
}
