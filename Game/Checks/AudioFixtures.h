#pragma once

#include "Audio/SoundSystem.h"
#include "Checks/Checker.h"
#include "Checks/MechFixtures.h"
#include "Mech/WeaponDef.h"
#include "World/MechSoundDirector.h"

#include <array>
#include <filesystem>
#include <memory>
#include <vector>

// What the audio checks share: the list of sounds, a firing range, and a meter on the mixed sound.

inline constexpr float kAudioStep = 1 / 120.0f;

/// Every sound event that the game's mechs and cockpits play.
extern const std::array<const char*, 53> kSoundEvents;

struct LevelReading {
    float Peak = 0;
    float Rms = 0, RmsLeft = 0, RmsRight = 0;
    std::uint64_t Clipped = 0;
};
LevelReading MeasureLevels(const std::vector<float>& capture);
float ToDecibels(float level);

/// Sound pulled from a system's mixer step by step, as interleaved stereo.
class Capture {
public:
    explicit Capture(Engine::SoundSystem& system);
    void Step();
    const std::vector<float>& Samples() const { return m_Samples; }

private:
    Engine::SoundSystem& m_System;
    std::vector<float> m_Samples;
};
void PlaceListener(Engine::SoundSystem& system, const DirectX::XMFLOAT3& position);

/// A shooter and a target of one class, 100 m apart and facing each other.
class FiringRange {
public:
    explicit FiringRange(const MechClass& mechClass);
    FiringRange(const FiringRange&) = delete;

    ShotWorld World() const;

    MechController Shooter, Target;

private:
    std::array<SectionBox, 9> m_Boxes;
    HitTarget m_Target;
};

/// Seconds of a sound's longest variant, 0 when none was loaded.
float SoundSeconds(const Engine::SoundDef& sound);
inline constexpr float kLongestSound = 1.5f;

/// An audio file beside the game's sound bank.
struct SoundFile {
    std::string Name;
    std::size_t Bytes = 0;
    bool IsMusic() const { return Name.starts_with("title_theme"); }
};
std::vector<SoundFile> ListSoundFiles(const std::filesystem::path& folder);
/// Bytes that the sound effects may take in all.
inline constexpr std::size_t kSoundBudget = 1024 * 1024;

int CountEvents(const std::vector<SoundEventRecord>& events, std::string_view name);

struct AudioWeapons {
    WeaponDef Cannon, Laser;
};

// SoundDirectorChecks.cpp: which sounds the director chooses.
void CheckFootsteps(Checker& checker, std::span<const MechClass> classes);
void CheckTorsoServo(Checker& checker, const MechClass& medium);
void CheckHitsOnYou(Checker& checker, const MechClass& medium);
void CheckReactorSounds(Checker& checker, const MechClass& medium);
void CheckWeaponSounds(Checker& checker, const MechClass& medium, const AudioWeapons& weapons);
void CheckEnemySounds(Checker& checker, const MechClass& medium, const AudioWeapons& weapons);

// MixedSoundChecks.cpp: what of them can be heard.
void CheckFireSoundFallback(Checker& checker, const Engine::SoundSystem& system);
void CheckLoudness(Checker& checker, Engine::SoundSystem& system);
void CheckFiringSequence(Checker& checker, Engine::SoundSystem& system, const MechClass& medium,
                         const AudioWeapons& weapons);
void CheckPanAndDistance(Checker& checker, Engine::SoundSystem& system, const MechClass& medium,
                         const WeaponDef& cannon);
