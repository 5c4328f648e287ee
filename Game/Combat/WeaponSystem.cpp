/*
 * Runs a mech's weapons frame by frame and keeps their ammunition, cooldowns and heat. Update
 * clears the last frame's events, moves the shields, then lets each remaining mount cool down and
 * either swing or go through UpdateGun, which calls Fire when everything allows a shot. Fire pays
 * in rounds and heat and hands the shot to the Flight, which Update steps at the end. The Flight
 * has one muzzle per mount, matched by index, so its count must follow Mounts. Heat and Power are
 * optional and are checked before use.
 */
#include "Combat/WeaponSystem.h"

#include "Combat/WeaponFlight.h"
#include "Combat/WeaponFrame.h"

#include "Mech/BodyGeometry.h"
#include "Mech/MechHeat.h"
#include "Mech/MechPower.h"
#include "Mech/WorldCast.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>
#include <utility>

using DirectX::XMFLOAT3;
using Engine::operator-;

namespace {

constexpr float kLongAgo = 1'000'000; ///< Seconds since the shot of a weapon that never fired.
constexpr float kBurstPause = 0.5f;   ///< A longer pause ends a burst, and its growing heat.
constexpr float kHotHeat = 80;        ///< From here on a shot that would trip the reactor is held back.
// Counted from the last frame with a swing; after that UpdateEngagement treats the blades as put
// away.
constexpr float kBladeAwaySeconds = 5;

bool IsExplosive(const WeaponDef& weapon) {
    return weapon.BlastRadius > 0 || weapon.DamageType == static_cast<int>(DamageType::Explosive);
}
// An Ammo or Magazine of zero or less means that this limit doesn't apply, not that the weapon is
// empty.
bool HasRounds(const WeaponMount& mount) {
    return (mount.Def.Ammo <= 0 || mount.AmmoLeft >= 1) && (mount.Def.Magazine <= 0 || mount.Loaded >= 1);
}
// What a reload puts in: with a magazine of 10 and 4 rounds left it is 4. The rounds passed in
// include the loaded ones, as AmmoLeft does.
int FullMagazine(const WeaponDef& weapon, int rounds) {
    if (weapon.Magazine <= 0) return 0;
    return weapon.Ammo > 0 ? std::min(rounds, weapon.Magazine) : weapon.Magazine;
}
float ReloadTime(const WeaponMount& mount, float seconds) {
    const bool last = WeaponSystem::IsLastMagazine(mount) && mount.Def.LastReloadSeconds > 0;
    return last ? mount.Def.LastReloadSeconds : seconds;
}

/// Whether a shot now would trip the reactor, or there is no reactor running.
bool IsHeatLocked(const WeaponMount& mount, const MechState& mech, const MechHeat* heat, const MechPower* power) {
    if (mech.Stance == MechStance::PoweredDown) return true;
    if (!heat) return false;
    if (!heat->IsRunning()) return true;
    if (heat->Heat < kHotHeat) return false;
    const float sustained =
        mount.Def.Is(WeaponKind::Melee) ? 1.0f : mount.Def.SustainedHeatFactor(mount.SustainedSeconds);
    const float shot = (power ? power->Factors().ShotHeat : 1.0f) * mount.Def.HeatPerShot * sustained;
    // Heat is a percentage, a shot's heat is not. With a capacity of 50 a shot of 5 adds 10
    // points: it may be fired at 85, but at 90 it would reach 100 and is held back.
    return heat->Heat + shot * 100.0f / std::max(1.0f, heat->Class.HeatCapacity) >= 100.0f;
}

void SpinBarrels(WeaponMount& mount, bool trigger, float dt) {
    mount.Spinning = trigger && HasRounds(mount) && !mount.HeatLocked;
    if (mount.Spinning) {
        // Divides by SpinUpSeconds, so callers must make sure that it is above zero, as UpdateGun
        // does.
        mount.Spin += dt / mount.Def.SpinUpSeconds;
        // Firing needs a spin of 1; snapping to it keeps rounding in the sum from costing another
        // frame, and caps the spin as well.
        if (mount.Spin >= 0.9999f) mount.Spin = 1;
    } else {
        mount.Spin = std::max(0.0f, mount.Spin - dt / std::max(0.001f, mount.Def.SpinDownSeconds));
    }
    // At full spin 1440 degrees a second, four turns.
    mount.BarrelAngle = std::fmod(mount.BarrelAngle + mount.Spin * 1440.0f * dt, 360.0f);
}

/// Where a barrel must point to hit: straight, or along the low arc of a thrown charge.
XMFLOAT3 AimDirection(const WeaponDef& weapon, const XMFLOAT3& muzzle, const XMFLOAT3& aimPoint) {
    const XMFLOAT3 offset = aimPoint - muzzle;
    if (!weapon.Thrown) return Engine::NormalizeOr(offset, {0, 0, 1});

    const float speed = std::max(1.0f, weapon.ShellSpeed), gravity = std::max(0.01f, weapon.Gravity);
    const float distance = std::hypot(offset.x, offset.z);
    std::optional<float> angle;
    // No angle comes back when the point is out of reach, and none is asked for when it lies
    // straight above or below. Both cases throw at 45 degrees.
    if (distance > 0.001f) angle = Engine::LobAngle(distance, offset.y, speed, gravity, false);
    const float elevation = angle.value_or(DirectX::XM_PIDIV4); // the farthest throw
    const float ahead = std::cos(elevation);
    const GroundVector level =
        distance > 0.001f ? GroundVector{offset.x / distance, offset.z / distance} : GroundVector{0, 1};
    return Engine::Normalize({ahead * level.X, std::sin(elevation), ahead * level.Z});
}

} // namespace

// These are defined here and not in the header, where Flight is an incomplete type that a
// unique_ptr couldn't delete.
WeaponSystem::WeaponSystem() = default;
WeaponSystem::~WeaponSystem() = default;
WeaponSystem::WeaponSystem(WeaponSystem&&) noexcept = default;
WeaponSystem& WeaponSystem::operator=(WeaponSystem&&) noexcept = default;

// ---- Mounts --------------------------------------------------------------------------------------------------------

void WeaponSystem::SetMounts(std::vector<WeaponMount> mounts) {
    Mounts = std::move(mounts);
    for (WeaponMount& mount : Mounts) {
        // Starting from a fresh mount drops cooldowns, swing phases, held triggers and whatever
        // else the old one carried; the definition, slot and group are all that is kept.
        WeaponMount fresh;
        fresh.Def = std::move(mount.Def);
        fresh.Slot = mount.Slot;
        fresh.Group = mount.Group;
        fresh.AmmoLeft = fresh.Def.Ammo;
        fresh.Loaded = FullMagazine(fresh.Def, fresh.Def.Ammo);
        fresh.SinceShot = kLongAgo;
        if (fresh.Def.Is(WeaponKind::Shield)) {
            fresh.ShieldHealth = fresh.Def.ShieldArmor;
            fresh.Raised = fresh.Def.Passive ? 1.0f : 0.0f;
        }
        mount = std::move(fresh);
    }
    // A set without guns gets no Flight of its own accord, but one that exists is kept and reset.
    if (!m_Flight && std::ranges::any_of(Mounts, [](const WeaponMount& mount) { return mount.Def.IsGun(); }))
        m_Flight = std::make_unique<Flight>(*this);
    if (m_Flight) {
        m_Flight->SetOwner(*this);
        m_Flight->Reset(Mounts.size());
        m_Flight->Reseed(Seed);
    }
    Shots.clear();
    Impacts.clear();
    MeleeEngagement = -1;
    SinceSwing = 0;
}

void WeaponSystem::EnsureFlight() {
    // Mounts is public and can change size without SetMounts, so the count is compared before each
    // launch.
    if (m_Flight && m_Flight->MuzzleCount() == Mounts.size()) return;
    if (!m_Flight) m_Flight = std::make_unique<Flight>(*this);
    m_Flight->Reset(Mounts.size());
    m_Flight->Reseed(Seed);
}

void WeaponSystem::Reseed(int seed) {
    Seed = seed;
    if (m_Flight) m_Flight->Reseed(seed);
}

bool WeaponSystem::IsReloading(const WeaponMount& mount) {
    // A cooldown alone may just be the pause between shots; Reload above zero marks it as a
    // reload.
    return mount.Def.Magazine > 0 && mount.Loaded <= 0 && mount.Cooldown > 0 && mount.Reload > 0;
}
bool WeaponSystem::IsLastMagazine(const WeaponMount& mount) {
    // AmmoLeft counts the loaded rounds too, so this holds both for the last rounds in the weapon
    // and for the last ones about to be loaded.
    return mount.Def.Magazine >= 1 && mount.Def.Ammo >= 1 && mount.AmmoLeft <= mount.Def.Magazine;
}
int WeaponSystem::MagazinesLeft(const WeaponMount& mount) {
    const int magazine = mount.Def.Magazine, spare = mount.AmmoLeft - std::max(0, mount.Loaded);
    if (magazine <= 0 || mount.Def.Ammo <= 0 || spare <= 0) return 0;
    // Rounds up: with magazines of 10, 25 rounds left and 4 of them loaded, the 21 spare ones make
    // 3 magazines.
    return (spare - 1) / magazine + 1;
}

bool WeaponSystem::ManualReload() {
    bool any = false;
    for (WeaponMount& mount : Mounts) {
        const WeaponDef& weapon = mount.Def;
        if (!weapon.IsGun() || weapon.Magazine < 1 || mount.Destroyed || mount.BeamLeft > 0) continue;
        if (mount.Loaded >= FullMagazine(weapon, mount.AmmoLeft) || IsReloading(mount)) continue;
        if (weapon.Ammo > 0) {
            // The loaded rounds are thrown away, unless they are the last.
            const int rest = mount.AmmoLeft - std::max(0, mount.Loaded);
            // With 25 rounds left and 4 loaded, 21 remain and the 4 are lost. When nothing would
            // remain, the weapon keeps what it has.
            if (rest <= 0) continue;
            mount.AmmoLeft = rest;
        }
        mount.Loaded = 0;
        float seconds = weapon.ManualReloadSeconds > 0 ? weapon.ManualReloadSeconds : weapon.ReloadSeconds;
        if (IsLastMagazine(mount)) seconds = std::max(seconds, weapon.LastReloadSeconds);
        // Reload above zero also makes UpdateGun fill the magazine when AutoReload is off.
        mount.Cooldown = mount.Reload = std::max(weapon.CooldownSeconds, seconds);
        any = true;
    }
    return any;
}

void WeaponSystem::RefillMagazines() {
    for (WeaponMount& mount : Mounts) {
        if (!mount.Def.IsGun()) continue;
        mount.AmmoLeft = mount.Def.Ammo;
        // Ends a running reload, while the pause after an ordinary shot goes on.
        if (mount.Def.Magazine > 0 && mount.Loaded <= 0) mount.Cooldown = 0;
        mount.Loaded = FullMagazine(mount.Def, mount.Def.Ammo);
        mount.Reload = 0;
    }
}

// ---- The frame -----------------------------------------------------------------------------------------------------

void WeaponSystem::Update(float dt, MechController& controller, const MechHealth* health,
                          const WeaponTriggers& triggers, const XMFLOAT3& aimPoint, const ShotWorld& world) {
    // Events last from one update to the next, so they have to be read in between.
    MeleeHits.clear();
    Shots.clear();
    Impacts.clear();
    // After a move of this object the Flight came along from another address; this gives it the
    // present owner before anything uses it.
    if (m_Flight) m_Flight->SetOwner(*this);
    Steadiness.Update(dt, controller.State());
    ShotsThisFrame = SwingsThisFrame = MeleeHitsThisFrame = 0;
    HeavyShotThisFrame = false;

    Frame frame{.Dt = dt,
                .Controller = controller,
                .Health = health,
                .Triggers = triggers,
                .AimPoint = aimPoint,
                .World = world};
    // Shields go first, because the guns and blades below need the finished ShieldedSections.
    for (WeaponMount& mount : Mounts) {
        if (!mount.Def.Is(WeaponKind::Shield)) continue;
        mount.Cooldown = 0;
        mount.Destroyed = frame.IsDestroyed(mount.Slot);
        if (mount.Destroyed) {
            mount.Raised = 0;
            continue;
        }
        UpdateShield(mount, controller.State(), mount.RaiseHeld && frame.AreWeaponsOn(), dt);
        // A shield gets in the way of its own section's weapons as soon as it leaves the side,
        // well before it is up. The slot must be a valid bit number here.
        if (!mount.Def.Passive && mount.Raised > 0 && mount.ShieldHealth > 0)
            frame.ShieldedSections |= 1u << mount.Slot;
    }

    for (std::size_t i = 0; i < Mounts.size(); ++i) {
        WeaponMount& mount = Mounts[i];
        if (mount.Def.Is(WeaponKind::Shield)) continue;
        mount.Fired = false;
        // The part of the frame after the cooldown ran out: 0.02 s left in a frame of 0.05 s gives
        // 0.03, which Fire takes off the next cooldown. It must be worked out before the cooldown
        // is reduced.
        mount.Overdue = mount.Cooldown > 0 ? std::max(0.0f, dt - mount.Cooldown) : 0.0f;
        mount.Cooldown = std::max(0.0f, mount.Cooldown - dt);
        mount.Destroyed = frame.IsDestroyed(mount.Slot);
        if (mount.Def.IsGun() && m_Flight && i < m_Flight->MuzzleCount()) {
            const XMFLOAT3 muzzle = BodyPoint(controller.State(), mount.Slot);
            m_Flight->AimMuzzle(i, muzzle, AimDirection(mount.Def, muzzle, aimPoint));
            if (mount.Destroyed || frame.IsShutDown()) m_Flight->StopBeams(i);
        }
        mount.SinceShot = std::min(kLongAgo, mount.SinceShot + dt);
        // A lost weapon is put to rest completely, so that no beam, spin or swing stays frozen in
        // its mount.
        if (mount.Destroyed) {
            mount.BeamLeft = mount.Spin = mount.BladeAngle = 0;
            mount.Spinning = mount.TargetInReach = mount.Blocked = mount.HeatLocked = false;
            mount.Phase = SwingPhase::Idle;
            continue;
        }

        if (frame.IsShutDown()) mount.BeamLeft = 0;
        mount.HeatLocked = IsHeatLocked(mount, controller.State(), Heat, Power);
        switch (mount.Def.Use()) {
        case WeaponUse::Blade:
            // Left alone during a swing, so a shield that comes up then doesn't mark the running
            // blow as blocked.
            if (mount.Phase == SwingPhase::Idle) mount.Blocked = frame.IsShielded(mount.Slot) || mount.HandFull;
            Swing(mount, frame);
            break;
        case WeaponUse::Gun:
            UpdateGun(mount, i, frame);
            break;
        case WeaponUse::Shield:
        case WeaponUse::None:
            break;
        }
    }
    UpdateEngagement(dt);
    // Last, so that the shots launched above are already part of the flight.
    if (m_Flight) m_Flight->Step(dt, world);
}

void WeaponSystem::UpdateGun(WeaponMount& mount, std::size_t index, const Frame& frame) {
    const WeaponDef& weapon = mount.Def;
    mount.Blocked = frame.IsShielded(mount.Slot) ||
                    IsFireLineBlocked(BodyPoint(frame.Controller.State(), mount.Slot), frame.AimPoint, frame.World);
    const bool trigger = frame.Triggers.Holds(mount.Group);
    // A trigger pulled just now earns no credit for the time the weapon stood ready; that is for
    // fire held from the frame before.
    if (!std::exchange(mount.TriggerHeld, trigger)) mount.Overdue = 0;
    const bool weaponsOn = frame.AreWeaponsOn();

    // Without AutoReload, just a reload asked for through ManualReload, which left Reload above
    // zero, ends in a full magazine. This runs before the checks below, so the weapon can fire in
    // the same frame.
    if (weapon.Magazine > 0 && mount.Loaded < 1 && mount.Cooldown <= 0 && (AutoReload || mount.Reload > 0)) {
        mount.Loaded = FullMagazine(weapon, mount.AmmoLeft);
        mount.Reload = 0;
    }
    if (weapon.SpinUpSeconds > 0) {
        SpinBarrels(mount, trigger && weaponsOn, frame.Dt);
        if (mount.Spinning) AddWeaponHeat(frame.Dt * weapon.SpinHeat);
    }

    const bool ready = HasRounds(mount) && (weapon.SpinUpSeconds <= 0 || mount.Spin >= 1) && !mount.Blocked &&
                       !mount.HeatLocked && mount.Cooldown <= 0 && weaponsOn;
    if (trigger && ready) Fire(mount, index, frame.Controller);
}

void WeaponSystem::UpdateEngagement(float dt) {
    const bool swinging = std::ranges::any_of(Mounts, [](const WeaponMount& mount) {
        return mount.Def.Is(WeaponKind::Melee) && !mount.Destroyed && mount.Phase != SwingPhase::Idle;
    });
    if (swinging) {
        SinceSwing = 0;
        // The clock keeps running through the breaks between swings. It starts again from 0 only
        // after more than five seconds without one have set it back to -1.
        MeleeEngagement = MeleeEngagement < 0 ? 0.0f : MeleeEngagement + dt;
        return;
    }
    SinceSwing += dt;
    if (MeleeEngagement < 0) return;
    MeleeEngagement = SinceSwing > kBladeAwaySeconds ? -1.0f : MeleeEngagement + dt;
}

// ---- Heat ----------------------------------------------------------------------------------------------------------

void WeaponSystem::AddWeaponHeat(float heat) {
    // Summed even without a MechHeat, so owners can still read what the weapons produced.
    HeatGenerated += heat;
    if (Heat) Heat->AddHeat(heat, HeatSource::Weapons);
}

// ---- Firing --------------------------------------------------------------------------------------------------------

void WeaponSystem::Fire(WeaponMount& mount, std::size_t index, MechController& controller) {
    const WeaponDef& weapon = mount.Def;
    mount.Fired = true;
    // Sustained fire keeps its rate, wherever the frames fall.
    mount.Cooldown = std::max(0.0f, weapon.CooldownSeconds - mount.Overdue);
    mount.Reload = 0;
    if (weapon.Ammo > 0) --mount.AmmoLeft;
    // A loaded round counts in both numbers, so each shot lowers both. Loaded is touched only for
    // weapons with a magazine.
    if (weapon.Magazine >= 1 && --mount.Loaded <= 0 && AutoReload) {
        const float seconds = ReloadTime(mount, weapon.ReloadSeconds);
        // Replaces the cooldown set above: a reload takes its full time, without the overdue
        // credit.
        mount.Cooldown = std::max(weapon.CooldownSeconds, seconds);
        // With the last round gone there is nothing to load; zero keeps IsReloading false, so the
        // weapon shows as empty.
        mount.Reload = weapon.Ammo > 0 && mount.AmmoLeft <= 0 ? 0.0f : mount.Cooldown;
    }

    // Shots 0.1 s apart give 0, 0.1, 0.2 and so on, and a pause of half a second or more starts
    // over at 0. SinceShot has to be read before it is reset.
    mount.SustainedSeconds = mount.SinceShot < kBurstPause ? mount.SustainedSeconds + mount.SinceShot : 0.0f;
    mount.SinceShot = 0;
    const PowerEffect power = Power ? Power->Factors() : PowerEffect{};
    const float heat = weapon.SustainedHeatFactor(mount.SustainedSeconds) * power.ShotHeat * weapon.HeatPerShot;
    AddWeaponHeat(heat);
    if (Heat && IsExplosive(weapon)) Heat->FireFlash = std::max(Heat->FireFlash, Limit(heat / 20, 0, 1));

    ++ShotsThisFrame;
    const XMFLOAT3 muzzle = BodyPoint(controller.State(), mount.Slot);
    // Update could not aim the muzzles of a Flight that is made or reset just now, so this shot
    // gets a default direction. The check must come before EnsureFlight, which makes the counts
    // match.
    const bool newFlight = !m_Flight || m_Flight->MuzzleCount() != Mounts.size();
    EnsureFlight();
    if (newFlight) m_Flight->AimMuzzle(index, muzzle, {0, 0, 1});
    m_Flight->Launch(index, power.Damage);
    switch (weapon.Kind) {
    case WeaponKind::Beam:
        mount.BeamLeft = weapon.BeamSeconds;
        mount.BeamStart = mount.BeamEnd = muzzle; // no longer where it burnt the last time
        mount.BeamDamageScale = power.Damage;
        break;
    case WeaponKind::Shell:
        controller.Recoil(weapon.RecoilDegrees, weapon.RecoilSeconds);
        HeavyShotThisFrame |= weapon.Damage >= kHeavyDamage;
        break;
    case WeaponKind::Melee:
    case WeaponKind::Shield:
        break;
    }
}

float WeaponSystem::Spread(const WeaponMount& mount) const {
    return Steadiness.SpreadOf(mount.Def) * SpreadScale;
}

bool IsFireLineBlocked(const XMFLOAT3& from, const XMFLOAT3& to, const ShotWorld& world) {
    constexpr float kLevelReach = 15; ///< What stands farther away is a target, not an obstacle.
    const XMFLOAT3 line = to - from;
    const float length = Engine::Length(line);
    // Too short a line has no useful direction and counts as free; the negated test also catches a
    // NaN.
    if (!(length >= 0.5f)) return false;
    const XMFLOAT3 direction{line.x / length, line.y / length, line.z / length};
    // Ends a little before the aim, so the surface aimed at doesn't block its own shot. With the
    // aim 100 away, the mech's own boxes are tested up to 99.75, but the level just for the first
    // 15.
    const float reach = length - 0.25f;
    if (std::ranges::any_of(world.OwnBoxes, [&](const SectionBox& box) {
            return RaySectionBox(from, direction, reach, box).has_value();
        }))
        return true;
    return world.Collision && CastRay(from, direction, std::min(reach, kLevelReach), world.Collision, {}).has_value();
}

// ---- Kinds of weapons ---------------------------------------------------------------------------------------------

bool HasActiveShield(std::span<const WeaponMount> mounts) {
    return std::ranges::any_of(
        mounts, [](const WeaponMount& mount) { return mount.Def.Is(WeaponKind::Shield) && !mount.Def.Passive; });
}

std::string_view WeaponClassName(int weaponClass) {
    // Indexed by the numbers that ClassifyWeapon returns, 0 to 6; keep the two in step.
    constexpr std::string_view kNames[] = {"small arms", "automatic", "medium", "explosive",
                                           "thrown",     "melee",     "shield"};
    return weaponClass >= 0 && weaponClass < static_cast<int>(std::size(kNames)) ? kNames[weaponClass]
                                                                                 : std::string_view{};
}

int ClassifyWeapon(const WeaponDef& weapon) {
    switch (weapon.Use()) {
    case WeaponUse::Shield:
        return 6;
    case WeaponUse::Blade:
        return 5;
    case WeaponUse::Gun:
    case WeaponUse::None:
        break;
    }
    // The first match wins: a thrown charge that explodes with damage 25 is class 4, not 3 or 2.
    // What is left is told apart by whether its heat grows under sustained fire.
    if (weapon.Thrown) return 4;
    if (IsExplosive(weapon)) return 3;
    if (weapon.Damage >= kHeavyDamage) return 2;
    return weapon.SustainedHeatGrowth > 0 ? 1 : 0;
}
