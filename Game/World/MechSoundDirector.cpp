/*
 * Compares the mech, its weapons and its eye with what the last update saw, and plays a sound
 * where something changed. Update runs the parts in turn; each reads its remembered value,
 * decides, then stores the new one, so that order must stay. Lasting sounds are loops that are
 * started, moved and stopped from the state of each step, while single ones go straight to Play.
 * The cockpit's director plays the pilot's own sounds without a position and also drives the
 * reactor; the others place their sounds in the world and listen for shells that pass.
 */
#include "World/MechSoundDirector.h"

#include "Audio/Audio.h"
#include "Combat/WeaponSystem.h"
#include "Gameplay/ProjectileSystem.h"
#include "Mech/BodyGeometry.h"
#include "Mech/EyeTracker.h"
#include "Mech/GameLog.h"
#include "Mech/MechHeat.h"
#include "Mech/MechMath.h"
#include "Mech/MechState.h"
#include "Physics/VectorMath.h"
#include "World/GroundSurfaces.h"

#include <algorithm>
#include <cmath>

namespace {

using DirectX::XMFLOAT3;
using Engine::operator+;
using Engine::operator-;
using Engine::operator*;

constexpr float kServoMotion = 2; // degrees per second that set the servo going

/// Light mechs sound higher, heavy ones lower.
float WeightPitch(float mass, float exponent) {
    // A mass of 75 gives 1. With an exponent of 0.25, 150 gives 0.5^0.25, about 0.84. The floor of
    // 1 under the mass keeps the division sound for a class without mass.
    return std::clamp(std::pow(75 / std::max(1.0f, mass), exponent), 0.75f, 1.3f);
}

/// A point of the mech's axis, as a share of its height now.
XMFLOAT3 Above(const MechState& mech, float share) {
    return {mech.Position.x, mech.Position.y + mech.CurrentHeight() * share, mech.Position.z};
}

bool IsCyclops(const MechState& mech) {
    return mech.Class.Name == "Cyclops";
}

// Bank names have no spaces: "Heat Axe" with "Ignite" becomes "HeatAxeIgnite".
std::string SoundName(const WeaponDef& weapon, std::string_view suffix) {
    std::string name = weapon.Name;
    std::erase(name, ' ');
    return name.append(suffix);
}

} // namespace

std::string WeaponFireSound(const WeaponDef& weapon, const Engine::SoundSystem* system) {
    if (system) {
        std::string own = SoundName(weapon, "Fire");
        if (system->Bank.Find(own)) return own;
    }
    return std::string(TraitsOf(weapon.Kind).FireSound);
}

std::string WeaponIgniteSound(const WeaponDef& weapon, const Engine::SoundSystem* system) {
    if (!weapon.Is(WeaponKind::Melee)) return {};
    std::string own = SoundName(weapon, "Ignite");
    // Without a sound system there is no bank to ask, so one name is taken as known; the speaker
    // can then still count and record it.
    const bool known = system ? system->Bank.Find(own) != nullptr : own == "HeatAxeIgnite";
    return known ? own : std::string();
}

MechSoundDirector::MechSoundDirector(std::string name, bool cockpit)
    : MechSpeaker(std::move(name)), m_Cockpit(cockpit) {}

// ---- Playing -------------------------------------------------------------------------------------------------------

void MechSoundDirector::PlayCameraStatic(float strength) {
    // Written as a negation so that NaN stops the loop too.
    if (!InCockpitView || !(strength > 0)) return Stop(CameraStatic, 0.15f);
    const float volume = 0.7f * strength + 0.3f;
    Start(CameraStatic, "CameraStatic", {}, volume);
    // Start leaves a running loop alone, so the new strength has to be set here on each call.
    CameraStatic.Set(volume, 0.1f, 1);
}

void MechSoundDirector::StopAll() {
    for (SoundLoop* loop : {&Servo, &Beam, &Reactor.Hum, &Reactor.Klaxon, &Ambience, &EyeServo, &Thrust, &CameraStatic})
        Stop(*loop, 0.1f);
    // Without a remembered twist the next update measures no turning, however far the torso has
    // moved meanwhile.
    m_Twist.reset();
}

void MechSoundDirector::Forget(const WeaponSystem& weapons, const MechHeat& heat) {
    m_Twist.reset();
    Stop(Thrust, 0.1f);
    m_Cooldowns.clear();
    // Taking over the present cooldowns keeps UpdateWeapons from hearing a swing or a finished
    // reload in the jump from old values to new.
    for (const WeaponMount& mount : weapons.Mounts) m_Cooldowns.push_back(mount.Cooldown);
    Reactor.Forget(heat);
}

// ---- The mech in the world ----------------------------------------------------------------------------------------

void MechSoundDirector::Update(float dt, const MechState& mech, const WeaponSystem& weapons, const MechHeat* heat,
                               const EyeTracker* eye) {
    // Both timers hold back repeated burn sounds, and run down before this step's impacts are
    // played.
    m_BurnImpactTimer = std::max(0.0f, m_BurnImpactTimer - dt);
    m_BurnOnYouTimer = std::max(0.0f, m_BurnOnYouTimer - dt);
    UpdateFootsteps(mech);
    if (m_Cockpit || IsCyclops(mech)) UpdateTorsoServo(dt, mech);
    UpdateThrusters(mech);
    if (m_Cockpit) UpdateAmbience(mech);
    if (eye) UpdateMonoEye(mech, *eye);
    UpdateWeapons(mech, weapons);
    PlayImpacts(weapons.Impacts);
    if (!m_Cockpit) PlayPassingShells(dt, weapons);
    // Reactor sounds belong to the cockpit alone, and need the heat.
    if (!m_Cockpit || !heat) return;
    Reactor.Update(dt, *heat, *this);
    const bool wasDark = std::exchange(m_NotRunning, !heat->IsRunning());
    // Acts only in the step in which the mech goes dark. It comes after UpdateTorsoServo, which
    // may have started the servo in this same step.
    if (m_NotRunning && !wasDark) Stop(Servo, 0.2f);
}

void MechSoundDirector::UpdateFootsteps(const MechState& mech) {
    const float mass = std::max(1.0f, mech.Class.Mass), load = mass * mech.Class.Footfall;
    // The footfall counts for loudness, not for this pitch: a load of 60 gives 0.8, and from 75 on
    // it is full.
    const float pitch = WeightPitch(mass, 0.35f), loudness = std::clamp(load / 75, 0.0f, 1.0f);
    for (const FootstepEvent& step : mech.Footsteps) {
        const GroundSurface& surface = SurfaceAt(step.Surface);
        const bool isPlain =
            &surface == &SurfaceAt(0) || surface.Footstep.empty() || surface.Footstep == "MechFootstep";
        const float volume = 0.65f * step.Strength + 0.35f;
        // The Cyclops sounds in layers: its own step, a thud by load, and the surface on top. Its
        // own step drops to 0.6 where the surface is heard as well. Other mechs play one sound,
        // the surface's or the plain one.
        if (IsCyclops(mech)) {
            Play("CyclopsFootstep", step.Position, isPlain ? volume : volume * 0.6f, pitch);
            Play("GroundThud", step.Position, (0.7f * step.Strength + 0.3f) * loudness, WeightPitch(load, 0.25f));
            if (!isPlain) Play(surface.Footstep, step.Position, volume, pitch);
        } else {
            Play(isPlain ? "MechFootstep" : surface.Footstep, step.Position, volume, pitch);
        }
        Play("MechHiss", XMFLOAT3{step.Position.x, step.Position.y + 3, step.Position.z}, 0.5f * step.Strength + 0.5f);
    }
    // A count of -1 means that none was seen yet, so the first update only takes the number over
    // and stumbles from before stay silent.
    if (m_Stumbles >= 0 && mech.Stumbles > m_Stumbles)
        Play("Stagger", mech.Position, 1, WeightPitch(mech.Class.Mass, 0.25f));
    m_Stumbles = mech.Stumbles;
}

void MechSoundDirector::UpdateTorsoServo(float dt, const MechState& mech) {
    // Measured against the legs: a mech that turns as a whole does not set the servo going.
    const float twist = Wrap180(mech.TorsoHeading - mech.LegHeading);
    // Degrees per second since the last update: 3 degrees in 0.02 s make 150. Without an earlier
    // twist, or with no time passed, it counts as standing still.
    const float rate = m_Twist && dt > 0 ? std::abs(twist - *m_Twist) / dt : 0;
    m_Twist = twist;
    const bool isTurning = rate > kServoMotion;
    m_ServoIdle = isTurning ? 0 : m_ServoIdle + dt;

    // The servo strains near the end of its travel.
    const float strain =
        std::clamp((std::abs(twist) / std::max(1.0f, mech.Class.TorsoTwistRange) - 0.6f) / 0.4f, 0.0f, 1.0f);
    // Strain is 0 up to 60 % of the twist range, 0.5 at 80 % and 1 at the end, so the pitch climbs
    // only in the last stretch.
    ServoPitch = 0.9f + 0.45f * SmoothStep(strain);
    const float volume = std::clamp(rate / std::max(1.0f, mech.Class.TorsoTwistRate), 0.3f, 1.0f);
    const std::optional<XMFLOAT3> point = m_Cockpit ? std::nullopt : std::optional(Above(mech, 0.6f));
    if (!isTurning) {
        if (!Servo.Playing) return;
        // The servo runs on through short pauses, so that a jerky turn doesn't restart it each
        // time. Outside it waits longer, 0.3 s against 0.08 s.
        if (m_ServoIdle > (m_Cockpit ? 0.08f : 0.3f)) {
            Stop(Servo, 0.12f);
            return;
        }
    } else {
        Start(Servo, IsCyclops(mech) ? "CyclopsServo" : "TorsoServo", point, volume, ServoPitch);
    }
    if (point) Servo.Handle.SetPosition(*point);
    // In a pause the rate would pull the volume down to its floor of 0.3, so the last volume of
    // the turn is held until the loop stops.
    if (isTurning) m_ServoVolume = volume;
    Servo.Set(m_ServoVolume, 0.05f, ServoPitch);
}

void MechSoundDirector::UpdateThrusters(const MechState& mech) {
    // The distance behind the axis grows with the mech: 2.4 at a height of 12, 3.6 at 18.
    const float heading = DirectX::XMConvertToRadians(mech.TorsoHeading), back = mech.Class.Height / 12 * 2.4f;
    XMFLOAT3 point = Above(mech, 0.72f);
    point.x -= std::sin(heading) * back;
    point.z -= std::cos(heading) * back;
    const float pitch = WeightPitch(mech.Class.Mass, 0.25f);
    const bool hearsCabin = m_Cockpit && InCockpitView;

    // A knock is heard once, when its timer first shows above zero. Another that comes before the
    // timer has run out adds no second burst.
    const bool isHopping = mech.KnockTimer > 0;
    if (isHopping && !m_HopSeen) {
        // The sound is made to loop: a single burst has to die away by itself.
        Play("VernierThrust", point, 1, pitch).Stop(0.9f);
        Play("VernierIgnite", point, 1, pitch);
        if (hearsCabin) Play("CabinRumble", {}, 1, pitch);
    }
    m_HopSeen = isHopping;

    // Boosting and other thrust share one loop, and the stronger sets its level. It ignites when
    // the level leaves zero and cuts when it is back there.
    const float level = std::max(mech.ThrustShare, mech.Boosting ? mech.BoostAmount : 0);
    if (level > 0 && !Thrust.Playing) {
        Start(Thrust, "VernierThrust", point, 1, pitch);
        Play("VernierIgnite", point, 1, pitch);
        if (hearsCabin) Play("CabinRumble", {}, 1, pitch);
    } else if (level <= 0 && Thrust.Playing) {
        Stop(Thrust, 0.15f);
        Play("VernierCut", point, 1, pitch);
    }
    if (Thrust.Playing) {
        Thrust.Handle.SetPosition(point);
        // Even the faintest thrust is heard at a little over 0.55 of full volume.
        Thrust.Set(0.55f + 0.45f * level, 0.05f, 0.9f + 0.1f * level);
    }

    if (m_Landings >= 0 && mech.Landings > m_Landings) {
        // A landing speed of 7 gives 0.5: the thud plays at 0.675 volume and 0.975 of the mech's
        // pitch. Harder landings sound louder and deeper. The cabin rumbles only above a speed of
        // 4.2.
        const float impact = std::clamp(mech.LandingSpeed / 14, 0.15f, 1.0f);
        const float thud = pitch * (1.05f - 0.15f * impact);
        Play("GroundThud", mech.Position, 0.65f * impact + 0.35f, thud);
        if (hearsCabin && impact > 0.3f) Play("CabinRumble", {}, impact, thud);
    }
    m_Landings = mech.Landings;
}

void MechSoundDirector::UpdateAmbience(const MechState& mech) {
    // Can run on every step, since starting a playing loop or stopping a silent one does nothing.
    if (InCockpitView && IsCyclops(mech))
        Start(Ambience, "CabinAmbience", {});
    else
        Stop(Ambience, 0.3f);
}

void MechSoundDirector::UpdateMonoEye(const MechState& mech, const EyeTracker& eye) {
    // Nothing here holds back repeats: the snap plays in each update that finds the flag set.
    if (eye.JustLocked) {
        if (m_Cockpit)
            Play("MonoEyeSnap", {}, 0.6f);
        else
            Play("MonoEyeSnap", Above(mech, 0.92f));
    }
    if (m_Cockpit && InCockpitView && eye.TurnSpeed > 15) {
        Start(EyeServo, "MonoEyeServo", {});
        EyeServo.Set(1, 0, eye.Snapping ? 1.35f : 1.0f);
    } else {
        Stop(EyeServo, 0.08f);
    }
}

void MechSoundDirector::UpdateWeapons(const MechState& mech, const WeaponSystem& weapons) {
    const auto muzzle = [&](const WeaponMount& mount) { return BodyPoint(mech, mount.Slot); };
    // Mounts that are new since the last update begin with a cooldown of 0.
    m_Cooldowns.resize(weapons.Mounts.size());
    std::optional<XMFLOAT3> beam;
    for (std::size_t i = 0; i < weapons.Mounts.size(); ++i) {
        const WeaponMount& mount = weapons.Mounts[i];
        // A blade tells of its swing only by having to wait for the next.
        const bool swings = mount.Def.Is(WeaponKind::Melee) && mount.Cooldown > m_Cooldowns[i] + 0.0001f;
        // Cooldowns otherwise run down, so a rise marks the swing; the small margin in the test
        // keeps rounding from passing for one.
        if (mount.Fired || swings) Play(WeaponFireSound(mount.Def, FindSystem()), muzzle(mount));
        const bool isFull = mount.Def.Magazine > 0 && mount.Loaded >= mount.Def.Magazine;
        // Heard once, as the wait ends with a full magazine. After a single shot from a magazine
        // of 6, 5 are left and the end of the wait stays silent. Guns without a magazine never
        // report.
        if (m_Cockpit && isFull && m_Cooldowns[i] > 0 && mount.Cooldown <= 0) Play("GunReady");
        // Must follow both tests above, which need the earlier value.
        m_Cooldowns[i] = mount.Cooldown;
        // There is one beam loop for the whole mech, so the first mount with a burning beam gives
        // its place.
        if (!beam && mount.BeamLeft > 0) beam = muzzle(mount);
    }

    // Below zero means no engagement. The blade ignites once, on the step that enters one, and the
    // first mount with an intact blade stands for all.
    if (weapons.MeleeEngagement >= 0 && m_MeleeEngagement < 0) {
        const auto blade = std::find_if(weapons.Mounts.begin(), weapons.Mounts.end(), [](const WeaponMount& mount) {
            return mount.Def.Is(WeaponKind::Melee) && !mount.Destroyed;
        });
        if (blade != weapons.Mounts.end())
            if (const std::string name = WeaponIgniteSound(blade->Def, FindSystem()); !name.empty())
                Play(name, muzzle(*blade));
    }
    m_MeleeEngagement = weapons.MeleeEngagement;

    if (beam) {
        Start(Beam, "LaserBeam", beam);
        // Start ignores the position when the loop plays already, so a moving muzzle has to be
        // followed here.
        Beam.Handle.SetPosition(*beam);
    } else {
        Stop(Beam, 0.06f);
    }
}

void MechSoundDirector::PlayImpacts(std::span<const ShotImpact> impacts) {
    for (const ShotImpact& impact : impacts) {
        // Each shell is heard, small ones quieter and higher. A beam can report an impact at every
        // step, so burns are held to one in 0.12 s, with one timer for all beams of this mech.
        if (!impact.Beam) {
            Play(impact.HitTarget ? "ImpactShellArmor" : "ImpactShellGround", impact.Point, impact.Small ? 0.3f : 1,
                 impact.Small ? 1.8f : 1);
        } else if (m_BurnImpactTimer <= 0) {
            Play(impact.HitTarget ? "LaserBurnArmor" : "LaserBurnGround", impact.Point);
            m_BurnImpactTimer = 0.12f;
        }
    }
}

void MechSoundDirector::PlayPassingShells(float dt, const WeaponSystem& weapons) {
    constexpr float kNear = 14, kLongestFlight = 6; // metres, seconds
    // A hit must be known before the shell could be heard passing: it starts with the next frame, and may strike the
    // mech that the camera follows just after it has passed the camera.
    constexpr float kPatience = 0.05f;
    Engine::SoundSystem* system = FindSystem();
    if (!system) return;
    const XMFLOAT3& ears = system->Spatial().Listener.Position;
    for (const ShotRecord& shot : weapons.Shots) {
        // Where it comes nearest is known when it leaves: on its last metres no shell falls far.
        const XMFLOAT3 way = ears - shot.Position;
        // The time at which a straight flight comes nearest to the listener. A shell at 100 m/s
        // with 200 m to go along its way gives 20000 / 10000 = 2 s. The floor of 1 guards against
        // a shell that stands still.
        const float seconds =
            Engine::Dot(way, shot.Velocity) / std::max(1.0f, Engine::Dot(shot.Velocity, shot.Velocity));
        const XMFLOAT3 nearest = shot.Position + shot.Velocity * seconds;
        // Zero or less means that it flies away from the listener or is already level with them.
        if (seconds <= 0 || seconds > kLongestFlight || Engine::Length(nearest - ears) > kNear) continue;
        const auto& isBlocked = system->Spatial().IsBlocked;
        // Without a test for obstacles the way counts as open.
        if (!isBlocked || !isBlocked(shot.Position, nearest))
            m_PassingShells.push_back({nearest, seconds + dt + kPatience, shot.Shell});
    }
    // One that strikes something flies no farther.
    for (const ShotImpact& impact : weapons.Impacts)
        if (impact.Shell)
            std::erase_if(m_PassingShells, [&](const PassingShell& s) { return s.Shell == impact.Shell; });
    // Runs after the struck shells are gone, or one that hit in this step could still be heard
    // passing. The predicate also counts down and plays, which works because erase_if asks it once
    // for each shell.
    std::erase_if(m_PassingShells, [&](PassingShell& shell) {
        shell.Seconds -= dt;
        if (shell.Seconds <= 0) Play("ShellPass", shell.Nearest);
        return shell.Seconds <= 0;
    });
}

void MechSoundDirector::PlayHitOnYou(DamageType type, bool whole) {
    // Whole hits, and all that isn't energy, sound each time. The ticks of a burning beam share
    // one sound in 0.24 s.
    if (type != DamageType::Energy || whole) {
        Play("HitOnYou");
    } else if (m_BurnOnYouTimer <= 0) {
        Play("BurnOnYou");
        m_BurnOnYouTimer = 0.24f;
    }
}

void MechSoundDirector::PlayClawGrab(const XMFLOAT3& point) {
    Play("ClawGrab", point);
}

void MechSoundDirector::PlayShieldBash(const XMFLOAT3& point) {
    Play("ShieldBash", point);
}

void MechSoundDirector::PlayRadioBlip() {
    if (m_Cockpit) Play("RadioBlip");
}
