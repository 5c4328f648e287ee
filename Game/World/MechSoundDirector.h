#pragma once

#include "Combat/ShotRecords.h"
#include "Mech/MechHealth.h"
#include "World/ReactorSounds.h"

#include <span>

struct MechState;
class MechHeat;
class WeaponSystem;
struct EyeTracker;
struct WeaponDef;

/// Turns what happens to one mech into sounds: steps, servos, thrusters, shots and impacts in the world, and for the
/// player's own mech the reactor, the alarms and the cabin around the pilot.
class MechSoundDirector : public MechSpeaker {
public:
    /// The name stands in the log; the cockpit's director belongs to the player's mech.
    MechSoundDirector(std::string name, bool cockpit);

    /// After each step of the mech. Heat and eye are optional.
    void Update(float dt, const MechState& mech, const WeaponSystem& weapons, const MechHeat* heat,
                const EyeTracker* eye);

    void PlayImpacts(std::span<const ShotImpact> impacts);
    /// `whole` is false for one tick of a burning beam.
    void PlayHitOnYou(DamageType type, bool whole);
    void PlayClawGrab(const DirectX::XMFLOAT3& point);
    void PlayShieldBash(const DirectX::XMFLOAT3& point);
    void PlayRadioBlip();

    /// The hiss of a broken camera picture, 0..1, after each step.
    void PlayCameraStatic(float strength);

    /// Fades every loop out.
    void StopAll();
    /// The mech was put somewhere else, repaired or armed anew: what changed by that makes no sound.
    void Forget(const WeaponSystem& weapons, const MechHeat& heat);
    bool InCockpitView = false;
    SoundLoop Servo, Beam, Thrust, Ambience, EyeServo;
    SoundLoop CameraStatic; ///< Started and faded by the cockpit's camera damage.
    float ServoPitch = 1;
    ReactorSounds Reactor;

private:
    void UpdateFootsteps(const MechState& mech);
    void UpdateTorsoServo(float dt, const MechState& mech);
    void UpdateThrusters(const MechState& mech);
    void UpdateAmbience(const MechState& mech);
    void UpdateMonoEye(const MechState& mech, const EyeTracker& eye);
    void UpdateWeapons(const MechState& mech, const WeaponSystem& weapons);
    /// What narrowly misses the listener is heard when it does.
    void PlayPassingShells(float dt, const WeaponSystem& weapons);

    struct PassingShell {
        DirectX::XMFLOAT3 Nearest;
        float Seconds; ///< Until it is there.
        std::uint32_t Shell;
    };

    bool m_Cockpit;

    // What the last update saw; sounds start on changes.
    std::vector<float> m_Cooldowns;
    float m_MeleeEngagement = -1;
    std::optional<float> m_Twist;
    float m_ServoIdle = 0, m_ServoVolume = 1;
    float m_BurnImpactTimer = 0, m_BurnOnYouTimer = 0;
    std::vector<PassingShell> m_PassingShells;
    bool m_HopSeen = false;
    int m_Landings = -1, m_Stumbles = -1;
    bool m_NotRunning = false;
};

/// The weapon's own sound when the bank has one, else its kind's.
std::string WeaponFireSound(const WeaponDef& weapon, const Engine::SoundSystem* system);
/// Empty when the weapon makes none.
std::string WeaponIgniteSound(const WeaponDef& weapon, const Engine::SoundSystem* system);
