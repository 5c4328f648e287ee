/*
 * Turns what a pilot knows of his enemy into one frame's turn of the sight, and works out whether
 * his guns bear. An aiming error is rolled anew after a shot, or once the old guess has been
 * dropped, and Point subtracts it from the true bearing and pitch, so he stays off by the same
 * angles until then. A burning beam has an error of its own, and its aim also passes through a lag
 * and a sway. The turn is capped by the pilot's aim rate and goes into the drive orders, while the
 * public flags describe the result of the latest Point.
 */
#include "AI/PilotAim.h"

#include "AI/PilotGuns.h"
#include "AI/PilotMath.h"
#include "AI/PilotTuning.h"
#include "Combat/WeaponSystem.h"

using DirectX::XMFLOAT3;

namespace {

constexpr float kDoubtSeconds = 0.5f;
constexpr float kLookSeconds = 1.5f;
constexpr float kBeamRoom = 5;   ///< Metres from a beam to a mate's middle.
constexpr float kLookAside = 45; ///< Degrees that bring another camera before a target which the front one can't see.

bool IsBurning(const PilotSelf& self) {
    return std::ranges::any_of(self.Weapons.Mounts, [](const WeaponMount& mount) { return mount.BeamLeft > 0; });
}

/// How far he turns the torso to show the threat its better side: toward the damaged one.
float ProtectAngle(const MechHealth& health, const EnemyPilotTuning& tuning) {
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
    // A small difference gives no turn at all. With the left side at 0.4 of its full strength, the
    // right at 0.9 and a ProtectDifference of 0.2, he turns by -ProtectDegrees, to the left.
    if (std::abs(left - right) <= tuning.ProtectDifference) return 0;
    return left < right ? -tuning.ProtectDegrees : tuning.ProtectDegrees;
}

/// Where he turns his torso while he has nothing to fire. Whom no camera shows he looks for, straight and with those of
/// his side.
float AngleBesideTarget(const PilotFrame& now, const PilotFoe& foe) {
    if (foe.OffCameraFor <= 0) return ProtectAngle(now.Self.Health, now.Tuning);
    // The two looks alternate in a cycle of 3 seconds: after 2 seconds off camera he looks 45
    // degrees aside, after 3.2 seconds straight again.
    return std::fmod(foe.OffCameraFor, 2 * kLookSeconds) < kLookSeconds ? 0 : kLookAside;
}

/// The way from the sight to a heading, round the front: a torso can't turn past what is behind its legs.
float TurnOfSight(const MechState& mech, float heading) {
    const float range = mech.Class.TorsoTwistRange;
    if (range >= 180) return Wrap180(heading - mech.SightHeading);
    // Both angles are taken from the legs, so their difference may exceed 180 degrees. With the
    // legs at 0, a range of 120, the sight at 110 and a heading of -110, this gives -220, round
    // the front, where the shortest way would be 140 through the back.
    return Limit(Wrap180(heading - mech.LegHeading), -range, range) - Wrap180(mech.SightHeading - mech.LegHeading);
}

/// Whether a beam that turns by so much would pass over somebody whom the pilot spares.
bool SweepsOverMate(const PilotFrame& now, float turn) {
    const SquadMemberPlan* squad = now.World.Squad;
    // The room is an angle that grows as the mate gets nearer: 5 m at a distance of 50 m are about
    // 5.7 degrees. A turn of 10 degrees to the right then counts a mate up to 15.7 degrees to the
    // right, but none to the left.
    return squad && std::ranges::any_of(squad->Spared, [&](const XMFLOAT3& mate) {
               const float room = std::atan2(kBeamRoom, GroundDistance(now.Here(), mate)) * kDegreesPerRadian;
               const float off = Wrap180(BearingTo(now.Here(), mate) - now.Self.Mech.SightHeading);
               return turn > 0 ? off > 0 && off < turn + room : off < 0 && off > turn - room;
           });
}

} // namespace

std::optional<XMFLOAT3> HatchAimPoint(const MechState& target, const XMFLOAT3& eye, int difficulty,
                                      const EnemyPilotTuning& tuning) {
    if (difficulty <= 0 || target.HatchOpen <= 0) return std::nullopt;
    const CockpitHatch& hatch = CockpitFor(target.Class.Name).Hatch;
    if (target.HatchOpen < hatch.MinOpen) return std::nullopt;
    const HatchOpening opening = CockpitFrame(target);
    using Engine::operator-;
    const XMFLOAT3 line = eye - opening.Centre;
    const float distance = Engine::Length(line);
    if (distance < 0.001f || distance > (difficulty >= 2 ? tuning.HatchHardMeters : tuning.HatchNormalMeters))
        return std::nullopt;
    // The angle between the hatch's forward direction and the line to the eye has to be within
    // KillArcDegrees. A wider angle has a smaller cosine: with an arc of 30 degrees, anything
    // below about 0.866 is turned away too far.
    const float cosine = Engine::Dot(line, opening.Forward) / distance;
    if (cosine < std::cos(hatch.KillArcDegrees * kRadiansPerDegree)) return std::nullopt;
    return opening.Centre;
}

void PilotAim::Guess(const PilotFrame& now) {
    const std::vector<WeaponMount>& mounts = now.Self.Weapons.Mounts;
    m_Cooldowns.resize(mounts.size());
    // Kept from before the loop, because m_Error may be rolled anew for an earlier mount. A beam
    // fired together with another gun thus still gets the guess that both were fired with.
    const Angles firedWith = m_Error;
    for (std::size_t i = 0; i < mounts.size(); ++i) {
        const bool fired = mounts[i].Cooldown > m_Cooldowns[i] + 0.01f;
        m_Cooldowns[i] = mounts[i].Cooldown;
        if (!fired && m_Guessed) continue;
        if (mounts[i].Def.Burns()) m_BeamError = firedWith;
        const float u = Roll(), v = Roll();
        // The square root spreads the guesses evenly over the disc instead of crowding them in the
        // middle: a roll of 0.25 gives half the radius, and a quarter of the guesses lie within
        // that. The pitch is halved below, since a miss to the side may be twice as large as one
        // up or down.
        const float radius = std::sqrt(u) * now.Tuning.Of(now.Tuning.AimError), angle = v * 2 * DirectX::XM_PI;
        m_Error = {std::cos(angle) * radius, std::sin(angle) * radius * 0.5f};
        m_Guessed = true;
        m_DoubtedFor = 0;
    }
}

void PilotAim::Doubt(float dt) {
    m_DoubtedFor += dt;
    // Only the flag is dropped here. The error stays in use until the next Guess, which rolls a
    // new one and starts the doubt from zero.
    if (m_DoubtedFor > kDoubtSeconds) m_Guessed = false;
}

/// The point on the target, with the lead of the first shell weapon that is up.
XMFLOAT3 PilotAim::ChoosePoint(const PilotFrame& now, const PilotFoe& foe, const XMFLOAT3& eye) {
    const PilotTarget& target = *foe.Target;
    XMFLOAT3 point = Above(foe.Place(), kMechBody * target.Scale);
    if (foe.Seen && target.Mech) {
        if (const auto hatch = HatchAimPoint(*target.Mech, eye, now.Tuning.Difficulty, now.Tuning)) {
            point = *hatch;
            AtHatch = true;
        } else if (now.Tuning.Difficulty >= 2 && target.Cameras && target.Cameras->Degraded) {
            // One more hit there, and it is blind.
            const float height = target.Cameras->MainHeight;
            point = Above(foe.Place(), height > 0 ? height : kMechEye * target.Height);
            AtHead = true;
        }
    }
    const float distance = GroundDistance(eye, point);
    for (const WeaponMount& mount : now.Self.Weapons.Mounts) {
        if (!mount.Def.FiresShells() || mount.Def.Thrown || mount.Destroyed || mount.Cooldown > 0) continue;
        if (distance > mount.Def.Range || !SuitsRange(now, mount, distance)) continue;
        // The flight time sets both corrections. A shell at 150 m/s needs 2 seconds for 300 m:
        // with a gravity of 10 the point rises by 20 m, and a target walking at 10 m/s is led by
        // 20 m along its legs' heading. The lead needs a target in sight, the rise doesn't.
        const float time = distance / std::max(1.0f, mount.Def.ShellSpeed);
        point.y += 0.5f * mount.Def.Gravity * time * time;
        if (foe.Seen) point = Offset(point, target.LegHeading, target.Speed * time, 0);
        break;
    }
    return point;
}

/// A burning beam follows the aim late, and sways.
PilotAim::Angles PilotAim::FollowWithBeam(const PilotFrame& now, const Angles& aim) {
    const EnemyPilotTuning& tuning = now.Tuning;
    if (!m_Burns) {
        m_Burns = true;
        m_Held = aim;
        m_BurnTime = 0;
        for (float& phase : m_Phases) phase = Roll() * 2 * DirectX::XM_PI;
    }
    m_BurnTime += now.Dt;
    const float share = BlendShare(now.Dt, tuning.Of(tuning.BeamLag));
    m_Held.Yaw += Wrap180(aim.Yaw - m_Held.Yaw) * share;
    m_Held.Pitch += (aim.Pitch - m_Held.Pitch) * share;
    const float p = tuning.BeamWanderHz * 2 * DirectX::XM_PI * m_BurnTime;
    const float amplitude = tuning.Of(tuning.BeamWander) / 2;
    // Subtracting the sine of the phase makes each sway start at zero, so the beam doesn't jump
    // when it lights. The result lies within 2 either way, which is why the amplitude is half of
    // BeamWander.
    const auto sway = [&](float rate, float phase) { return std::sin(rate * p + phase) - std::sin(phase); };
    const Angles beam{m_Held.Yaw + (sway(1.7f, m_Phases[1]) * 0.4f + sway(1, m_Phases[0]) * 0.6f) * amplitude,
                      m_Held.Pitch + (sway(1.9f, m_Phases[3]) * 0.4f + sway(0.8f, m_Phases[2]) * 0.6f) * amplitude / 2};
    // Only the lag and the sway are measured, as the aim that came in already contains the error
    // of the guess.
    BeamError = std::hypot(Wrap180(beam.Yaw - aim.Yaw), beam.Pitch - aim.Pitch);
    return beam;
}

void PilotAim::Rest(const PilotFrame& now, PilotOrders& orders) {
    const MechState& mech = now.Self.Mech;
    if (mech.Stance == MechStance::PoweredDown) return;
    const float step = now.Tuning.AimRate * now.Dt;
    orders.Drive.AimYawDelta = Limit(Wrap180(mech.LegHeading - mech.SightHeading), -step, step);
    orders.Drive.AimPitchDelta = Limit(-mech.AimPitch, -step, step);
}

void PilotAim::Point(const PilotFrame& now, const PilotFoe& foe, bool toFire, PilotOrders& orders) {
    // Cleared before the early return, so that a pilot without a known target isn't left aligned
    // by an earlier frame.
    Aligned = AtHatch = AtHead = false;
    BeamError = 0;
    const EnemyPilotTuning& tuning = now.Tuning;
    const MechState& mech = now.Self.Mech;
    const float step = tuning.AimRate * now.Dt;
    if (!foe.Known || !foe.Target) {
        m_HatchHeldFor = 0;
        Rest(now, orders);
        return;
    }

    const XMFLOAT3 eye = Above(mech.Position, kMechEye * mech.CurrentHeight());
    const XMFLOAT3 point = ChoosePoint(now, foe, eye);
    const bool burning = IsBurning(now.Self);
    const Angles& error = burning ? m_BeamError : m_Error;
    const float distance = std::max(0.01f, GroundDistance(eye, point));
    Angles aim{BearingTo(eye, point) - error.Yaw,
               std::atan2(eye.y - point.y, distance) * kDegreesPerRadian - error.Pitch};
    if (burning)
        aim = FollowWithBeam(now, aim);
    else
        m_Burns = false;

    // With nothing to fire he looks at the target straight, past his damaged side.
    const bool fires = burning || toFire;
    if (!fires) aim.Yaw += error.Yaw + AngleBesideTarget(now, foe);

    // Point-blank the body lies lower than the sight reaches.
    aim.Pitch = Limit(aim.Pitch, -mech.Handling.AimPitchUp, mech.Handling.AimPitchDown);

    const float turn = TurnOfSight(mech, aim.Yaw);
    // The beam is tested against the whole turn still to go, not just this frame's step. If a mate
    // is in the way the yaw stands still, while the pitch goes on following.
    orders.Drive.AimYawDelta = burning && SweepsOverMate(now, turn) ? 0 : Limit(turn, -step, step);
    orders.Drive.AimPitchDelta = Limit(aim.Pitch - mech.AimPitch, -step, step);
    const float tolerance = tuning.FireTolerance;
    // This compares the angles that the mech has now, before the orders of this frame take effect.
    // The torso must have come round as well as the sight.
    Aligned = fires && std::abs(Wrap180(aim.Yaw - mech.SightHeading)) <= tolerance &&
              std::abs(Wrap180(aim.Yaw - mech.TorsoHeading)) <= tolerance &&
              std::abs(aim.Pitch - mech.AimPitch) <= tolerance;
    // The time has to be counted before the next line clears Aligned, or it would never grow. With
    // a hold of 0.5 seconds and frames of 0.1, a hard pilot must stay on the hatch for about five
    // frames, and one frame off it starts the count again.
    m_HatchHeldFor = Aligned && AtHatch ? m_HatchHeldFor + now.Dt : 0;
    if (AtHatch && tuning.Difficulty >= 2 && m_HatchHeldFor < tuning.HatchHoldSeconds) Aligned = false;
}
