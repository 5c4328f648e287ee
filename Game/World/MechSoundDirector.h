#pragma once

#include "Audio/AudioMixer.h"
#include "Combat/ShotRecords.h"
#include "Mech/MechHealth.h"
#include "Mech/StartupState.h"

#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {
class SoundSystem;
}
struct MechState;
class MechHeat;
class WeaponSystem;
struct EyeTracker;
struct WeaponDef;

/// One sound as it was asked for.
struct SoundEventRecord {
    std::string Name;
    bool HasPosition = false;
    DirectX::XMFLOAT3 Position;
    float Volume = 1;
    float Pitch = 1;
    bool Loop = false;
};

/// Turns what happens to one mech into sounds: steps, servos, thrusters, shots and impacts in the world, and for the
/// player's own mech the reactor, the alarms and the cabin around the pilot.
class MechSoundDirector {
public:
    /// The name stands in the log; the cockpit's director belongs to the player's mech.
    MechSoundDirector(std::string name, bool cockpit);

    /// After each step of the mech. Heat and eye are optional.
    void Update(float dt, const MechState& mech, const WeaponSystem& weapons, const MechHeat* heat,
                const EyeTracker* eye);

    /// At a point of the world, or in the cockpit.
    Engine::SoundHandle Play(std::string_view name, const std::optional<DirectX::XMFLOAT3>& position = {},
                             float volume = 1, float pitch = 1, bool loop = false);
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
    /// "MechFootstep 12, MechHiss 12", in the order of their first play; "none" after silence.
    std::string EventSummary() const;

    /// A sound that goes on until its reason ends.
    struct Loop {
        Engine::SoundHandle Handle;
        bool Playing = false;
        float StartVolume = 1, StartPitch = 1;

        void Set(float volume, float rampSeconds, float pitch) const;
    };

    bool InCockpitView = false;
    Engine::SoundSystem* System = nullptr;             ///< None: the process-wide one.
    std::vector<SoundEventRecord>* EventLog = nullptr; ///< Gets a record of every sound when set.

    Loop Servo, Beam, Hum, Thrust, Ambience, EyeServo, Klaxon;
    Loop CameraStatic; ///< Started and faded by the cockpit's camera damage.
    float ServoPitch = 1;

private:
    void Start(Loop& loop, std::string_view name, const std::optional<DirectX::XMFLOAT3>& position, float volume = 1,
               float pitch = 1);
    static void Stop(Loop& loop, float fadeSeconds);
    Engine::SoundSystem* FindSystem() const;

    void UpdateFootsteps(const MechState& mech);
    void UpdateTorsoServo(float dt, const MechState& mech);
    void UpdateThrusters(const MechState& mech);
    void UpdateAmbience(const MechState& mech);
    void UpdateMonoEye(const MechState& mech, const EyeTracker& eye);
    void UpdateWeapons(const MechState& mech, const WeaponSystem& weapons);
    void UpdateReactor(float dt, const MechHeat& heat);
    void PlayStartupChange(const StartupState& startup);
    void PlayHeatAlarms(float dt, const MechHeat& heat);

    std::string m_Name;
    bool m_Cockpit;
    std::map<std::string, int, std::less<>> m_PlayCounts;
    std::vector<std::string> m_FirstPlayOrder;

    // What the last update saw; sounds start on changes.
    std::vector<float> m_Cooldowns;
    float m_MeleeEngagement = -1;
    std::optional<float> m_Twist;
    float m_ServoIdle = 0, m_ServoVolume = 1;
    float m_BurnImpactTimer = 0, m_BurnOnYouTimer = 0;
    bool m_HopSeen = false;
    int m_Landings = -1, m_Stumbles = -1;
    int m_HeatLevel = 0;
    bool m_NotRunning = false;
    StartupPhase m_Phase = StartupPhase::Running;
    int m_Stage = -1;
    std::optional<int> m_Coolant;
    float m_DangerRepeat = 0;
};

/// The weapon's own sound when the bank has one, else its kind's.
std::string WeaponFireSound(const WeaponDef& weapon, const Engine::SoundSystem* system);
/// Empty when the weapon makes none.
std::string WeaponIgniteSound(const WeaponDef& weapon, const Engine::SoundSystem* system);
