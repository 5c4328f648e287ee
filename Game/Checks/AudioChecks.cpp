/*
 * Checks the game's audio in two stages that report to one checker. First the bank is loaded into
 * a sound system of its own and its events, loops, lengths and file sizes are compared with fixed
 * lists and budgets; then come the director's choices, which need no system. The checks that mix
 * sound come last, because they need the loaded system, and some of them the weapons too. Without
 * a sound bank the run ends before the mixing.
 */
#include "Checks/AudioChecks.h"

#include "Checks/AudioFixtures.h"
#include "Mech/GameLog.h"

#include "Core/Paths.h"

#include <algorithm>
#include <cmath>
#include <set>

// The count is written here and in the header, so a new name changes both. With fewer names than
// the count, the array would end in null pointers, which CheckEvents would take for names.
const std::array<const char*, 53> kSoundEvents{
    "MechFootstep",   "MechHiss",         "TorsoServo",        "ReactorHum",       "CannonFire",      "LaserFire",
    "LaserBeam",      "ImpactShellArmor", "ImpactShellGround", "LaserBurnArmor",   "LaserBurnGround", "HitOnYou",
    "BurnOnYou",      "HeatWarning",      "HeatDanger",        "OverrideAlarm",    "Shutdown",        "Startup",
    "CoolantFlush",   "MachineGunFire",   "HeatAxeFire",       "RotaryCannonFire", "PowerClawFire",   "ClawGrab",
    "RadioBlip",      "ClassicUnlock",    "CyclopsFootstep",   "GroundThud",       "CyclopsServo",    "VernierThrust",
    "CabinRumble",    "MonoEyeServo",     "MonoEyeSnap",       "CabinAmbience",    "HeatAxeIgnite",   "ReactorTrip",
    "ReactorSpoolUp", "RelayClick",       "LampTest",          "SystemsOnline",    "HatchOpen",       "HatchClose",
    "CameraLost",     "CameraStatic",     "FootstepDirt",      "FootstepSand",     "FootstepMud",     "FootstepWater",
    "FootstepRubble", "StepOverCrunch",   "CarCrush",          "Stagger",          "ShieldBash"};

namespace {

constexpr std::size_t kMusicBudget = 1536 * 1024;

// Holds string views so that a lookup compares the text of a name, not its pointer.
const std::set<std::string_view> kLoops{"TorsoServo",   "ReactorHum",   "LaserBeam",     "OverrideAlarm",
                                        "CyclopsServo", "MonoEyeServo", "CabinAmbience", "CameraStatic"};

void CheckEvents(Checker& checker, const Engine::SoundBank& bank) {
    std::string missing, wrong;
    const char* longestName = "";
    float longest = 0;
    for (const char* name : kSoundEvents) {
        const Engine::SoundDef* sound = bank.Find(name);
        if (!sound || sound->Buffers.empty()) {
            // A missing sound is reported once, and skips the tests of looping and length, which
            // need its definition.
            missing += fmt::format(" {}", name);
            continue;
        }
        // Unequal in either direction is wrong: a listed sound that doesn't loop, or an unlisted
        // one that does.
        if (sound->Loop != kLoops.contains(name)) wrong += fmt::format(" {}", name);
        if (const float seconds = SoundSeconds(*sound); seconds > longest) {
            longest = seconds;
            longestName = name;
        }
    }
    CheckReport(checker,
                fmt::format("every event's sound is in the bank ({}){}", kSoundEvents.size(),
                            missing.empty() ? "" : ", missing:" + missing),
                missing.empty());
    CheckReport(checker,
                fmt::format("the servos, reactor hum, beam, override alarm, cabin ambience and camera static loop, "
                            "the rest don't{}",
                            wrong.empty() ? "" : ": wrong:" + wrong),
                wrong.empty());
    CheckReport(checker,
                fmt::format("the longest sound is {:.2f} s ({}), at most {:.1f}", longest, longestName, kLongestSound),
                longest <= kLongestSound);
}

// Adds up the sizes of the files on disk, not of the decoded sound, with music and effects kept
// apart because each has its own budget.
void CheckSizes(Checker& checker, const std::filesystem::path& folder) {
    std::size_t soundBytes = 0, musicBytes = 0;
    int sounds = 0, music = 0;
    for (const SoundFile& file : ListSoundFiles(folder)) {
        (file.IsMusic() ? musicBytes : soundBytes) += file.Bytes;
        ++(file.IsMusic() ? music : sounds);
    }
    // At least one file is demanded, as an empty folder would otherwise pass. The text rounds down
    // to whole KB but the test uses bytes: 1048577 bytes print as 1024 KB and still fail.
    CheckReport(checker,
                fmt::format("the sound files are small: {} files, {} KB (at most {} KB)", sounds, soundBytes / 1024,
                            kSoundBudget / 1024),
                sounds > 0 && soundBytes <= kSoundBudget);
    // Music may be absent: no files at all keep within the budget.
    CheckReport(checker,
                fmt::format("the music is small: {} files, {} KB (at most {} KB)", music, musicBytes / 1024,
                            kMusicBudget / 1024),
                musicBytes <= kMusicBudget);
}

/// The game's sounds in a system of their own, for the checks that mix them.
std::unique_ptr<Engine::SoundSystem> CheckSoundBank(Checker& checker) {
    const std::filesystem::path path = Engine::FindAssetPath("Sounds/sounds.json");
    // Made absolute and written with forward slashes, so that the search for the engine's asset
    // folder below works on Windows paths too.
    const std::string text = path.empty() ? "none" : std::filesystem::absolute(path).generic_string();
    CheckReport(checker, fmt::format("the sound bank is Tarvek's ({})", text),
                !path.empty() && text.find("/Engine/Assets/") == std::string::npos);
    // The failure is already reported above; null tells RunAudioChecks to leave out the checks
    // that mix.
    if (path.empty()) return nullptr;

    auto system = std::make_unique<Engine::SoundSystem>(48000, 64);
    std::vector<std::string> errors;
    const bool loaded = system->LoadBankFile(path, errors);
    for (const std::string& error : errors) ErrorGame("Audio: sound bank: {}", error);
    const Engine::SoundBank& bank = system->Bank;
    // A bank can load and still list errors for some sounds, so both results count.
    CheckReport(checker,
                fmt::format("the bank loads: {} sounds, {:.1f} MB decoded", bank.Sounds().size(),
                            static_cast<double>(bank.DecodedBytes()) / 1048576),
                loaded && errors.empty());
    CheckEvents(checker, bank);
    CheckSizes(checker, path.parent_path());
    return system;
}

} // namespace

int RunAudioChecks(const CheckRun& run) {
    Checker checker{"Audio"};
    const MechClass medium = run.Medium();
    const std::unique_ptr<Engine::SoundSystem> system = CheckSoundBank(checker);
    CheckFootsteps(checker, run.Classes);
    CheckTorsoServo(checker, medium);
    CheckHitsOnYou(checker, medium);
    CheckReactorSounds(checker, medium);

    // Filled when both definitions load, since the checks that take it use the cannon and the
    // laser together.
    std::optional<AudioWeapons> weapons;
    const std::optional<WeaponDef> cannon = LoadWeaponDef("Cannon"), laser = LoadWeaponDef("Laser");
    if (cannon && laser) weapons = AudioWeapons{*cannon, *laser};
    if (weapons) {
        CheckWeaponSounds(checker, medium, *weapons);
        CheckEnemySounds(checker, medium, *weapons);
    }
    // The checks above choose sounds without a mixer, so they have run even when the bank wasn't
    // found.
    if (!system) return checker.Failures;

    system->VariationState = 33; // the same variations on every run
    CheckFireSoundFallback(checker, *system);
    CheckLoudness(checker, *system);
    if (weapons) {
        CheckFiringSequence(checker, *system, medium, *weapons);
        CheckPanAndDistance(checker, *system, medium, weapons->Cannon);
    }
    return checker.Failures;
}
