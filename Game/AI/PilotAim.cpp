#include "AI/EnemyPilot.h"

#include "AI/PilotMath.h"

using DirectX::XMFLOAT3;

// Where a pilot points his sight, and how his hand shakes.

namespace {

constexpr float kBodyHeight = 8.3f; ///< Of the point that he aims at, on a 12 m mech.
constexpr float kEyeShare = 0.92f;

bool IsBurning(const PilotSelf& self) {
    return std::ranges::any_of(self.Weapons.Mounts, [](const WeaponMount& mount) { return mount.BeamLeft > 0; });
}

} // namespace

std::optional<XMFLOAT3> HatchAimPoint(const MechController& target, const XMFLOAT3& eye, int difficulty,
                                      const EnemyPilotTuning& tuning) {
    const auto& find = GetMechCockpits().FindOpenHatch;
    if (difficulty <= 0 || !find || target.HatchOpen <= 0) return std::nullopt;
    const std::optional<OpenHatch> hatch = find(target);
    if (!hatch) return std::nullopt;
    using Engine::operator-;
    const XMFLOAT3 line = eye - hatch->Centre;
    const float distance = Engine::Length(line);
    if (distance < 0.001f || distance > (difficulty >= 2 ? tuning.HatchHardMeters : tuning.HatchNormalMeters))
        return std::nullopt;
    const float cosine = Engine::Dot(line, hatch->Forward) / distance;
    if (cosine < std::cos(hatch->KillArcDegrees * kRadiansPerDegree)) return std::nullopt;
    return hatch->Centre;
}

/// Every shot is a new guess at where the target is. A burning beam keeps the guess that it was fired with.
void EnemyPilot::RollAimError(const PilotSelf& self) {
    m_Cooldowns.resize(self.Weapons.Mounts.size());
    const Angles firedWith = m_AimError;
    for (std::size_t i = 0; i < m_Cooldowns.size(); ++i) {
        const WeaponMount& mount = self.Weapons.Mounts[i];
        const bool fired = mount.Cooldown > m_Cooldowns[i] + 0.01f;
        m_Cooldowns[i] = mount.Cooldown;
        if (!fired && m_Rolled) continue;
        if (mount.Def.Is(WeaponKind::Beam)) m_BeamOffset = firedWith;
        const float u = Roll(), v = Roll();
        const float radius = std::sqrt(u) * Tuning.Of(Tuning.AimError), angle = v * 2 * DirectX::XM_PI;
        m_AimError = {std::cos(angle) * radius, std::sin(angle) * radius * 0.5f};
        m_Rolled = true;
        m_MisaimedFor = 0;
    }
}

/// The point on the target, with the lead of the first shell weapon that is up.
XMFLOAT3 EnemyPilot::AimPoint(const PilotSelf& self, const XMFLOAT3& eye) {
    AimsAtHatch = AimsAtHead = false;
    XMFLOAT3 point = Above(ThreatPosition(), kBodyHeight * Target->Scale);
    if (TargetSeen && Target->Mech) {
        if (const auto hatch = HatchAimPoint(*Target->Mech, eye, Tuning.Difficulty, Tuning)) {
            point = *hatch;
            AimsAtHatch = true;
        } else if (Tuning.Difficulty >= 2 && Target->Cameras && Target->Cameras->Degraded) {
            // One more hit there, and it is blind.
            const float height = Target->Cameras->MainHeight;
            point = Above(ThreatPosition(), height > 0 ? height : kEyeShare * Target->Height);
            AimsAtHead = true;
        }
    }
    const float distance = GroundDistance(eye, point);
    for (const WeaponMount& mount : self.Weapons.Mounts) {
        if (!mount.Def.Is(WeaponKind::Shell) || mount.Def.Thrown || mount.Destroyed || mount.Cooldown > 0) continue;
        if (distance > mount.Def.Range || !SuitsRange(self, mount, distance)) continue;
        const float time = distance / std::max(1.0f, mount.Def.ShellSpeed);
        point.y += 0.5f * mount.Def.Gravity * time * time;
        if (TargetSeen) point = Offset(point, Target->LegHeading, Target->Speed * time, 0);
        break;
    }
    return point;
}

/// A burning beam follows the aim late, and sways.
EnemyPilot::Angles EnemyPilot::FollowWithBeam(float dt, const Angles& aim) {
    if (!m_Following) {
        m_Following = true;
        m_HeldAim = aim;
        m_BurnTime = 0;
        for (float& phase : m_Phases) phase = Roll() * 2 * DirectX::XM_PI;
    }
    m_BurnTime += dt;
    const float share = BlendShare(dt, Tuning.Of(Tuning.BeamLag));
    m_HeldAim.Yaw += Wrap180(aim.Yaw - m_HeldAim.Yaw) * share;
    m_HeldAim.Pitch += (aim.Pitch - m_HeldAim.Pitch) * share;
    const float p = Tuning.BeamWanderHz * 2 * DirectX::XM_PI * m_BurnTime;
    const float amplitude = Tuning.Of(Tuning.BeamWander) / 2;
    const auto sway = [&](float rate, float phase) { return std::sin(rate * p + phase) - std::sin(phase); };
    const Angles beam{m_HeldAim.Yaw + (sway(1.7f, m_Phases[1]) * 0.4f + sway(1, m_Phases[0]) * 0.6f) * amplitude,
                      m_HeldAim.Pitch +
                          (sway(1.9f, m_Phases[3]) * 0.4f + sway(0.8f, m_Phases[2]) * 0.6f) * amplitude / 2};
    BeamError = std::hypot(Wrap180(beam.Yaw - aim.Yaw), beam.Pitch - aim.Pitch);
    return beam;
}

/// How far he turns the torso to show the threat its better side: toward the damaged one.
float EnemyPilot::ProtectAngle(const MechHealth& health) const {
    const auto share = [&](int torso, int arm) {
        float now = 0, full = 0;
        for (const int section : {torso, arm}) {
            now += health.Armour[section][MechFacing::Front] + health.Structure[section];
            full += health.MaxArmour[section][MechFacing::Front] + health.MaxStructure[section];
        }
        return now / std::max(1.0f, full);
    };
    const float left = share(MechSection::LeftTorso, MechSection::LeftArm);
    const float right = share(MechSection::RightTorso, MechSection::RightArm);
    if (std::abs(left - right) <= Tuning.ProtectDifference) return 0;
    return left < right ? -Tuning.ProtectDegrees : Tuning.ProtectDegrees;
}

void EnemyPilot::Aim(float dt, const PilotSelf& self, PilotOrders& orders) {
    FireAligned = AimsAtHatch = AimsAtHead = false;
    BeamError = 0;
    const MechController& mech = self.Mech;
    const float step = Tuning.AimRate * dt;
    if (!TargetKnown || !Target) {
        m_HatchHeldFor = 0;
        if (!Directed || mech.Stance == MechStance::PoweredDown) return;
        orders.Drive.AimYawDelta = Limit(Wrap180(mech.LegHeading - mech.SightHeading), -step, step);
        orders.Drive.AimPitchDelta = Limit(-mech.AimPitch, -step, step);
        return;
    }

    const XMFLOAT3 eye = Above(mech.Position, kEyeShare * mech.CurrentHeight());
    const XMFLOAT3 point = AimPoint(self, eye);
    const bool burning = IsBurning(self);
    const Angles& error = burning ? m_BeamOffset : m_AimError;
    const float distance = std::max(0.01f, GroundDistance(eye, point));
    Angles aim{BearingTo(eye, point) - error.Yaw,
               std::atan2(eye.y - point.y, distance) * kDegreesPerRadian - error.Pitch};
    if (burning)
        aim = FollowWithBeam(dt, aim);
    else
        m_Following = false;

    // With nothing to fire he looks at the target straight, past his damaged side.
    const bool fires =
        burning || State == PilotState::CloseIn || ((MayFire() || IsKillShot(self)) && GunComesUp(self, 1));
    if (!fires) aim.Yaw += error.Yaw + ProtectAngle(self.Health);

    // Point-blank the body lies lower than the sight reaches.
    aim.Pitch = Limit(aim.Pitch, -mech.Handling.AimPitchUp, mech.Handling.AimPitchDown);

    orders.Drive.AimYawDelta = Limit(Wrap180(aim.Yaw - mech.SightHeading), -step, step);
    orders.Drive.AimPitchDelta = Limit(aim.Pitch - mech.AimPitch, -step, step);
    const float tolerance = Tuning.FireTolerance;
    FireAligned = fires && std::abs(Wrap180(aim.Yaw - mech.SightHeading)) <= tolerance &&
                  std::abs(Wrap180(aim.Yaw - mech.TorsoHeading)) <= tolerance &&
                  std::abs(aim.Pitch - mech.AimPitch) <= tolerance;
    m_HatchHeldFor = FireAligned && AimsAtHatch ? m_HatchHeldFor + dt : 0;
    if (AimsAtHatch && Tuning.Difficulty >= 2 && m_HatchHeldFor < Tuning.HatchHoldSeconds) FireAligned = false;
}
