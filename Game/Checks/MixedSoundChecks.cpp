/*
 * Plays weapon and mech sounds through the mixer offline and judges the captured samples by their
 * levels. Each scene repeats one fixed step: the simulation moves first, then the sound director
 * turns its state into sounds, then the capture takes the mixed result, so a sound is heard in the
 * step that caused it. The checks share one sound system, and voices left over from one would
 * count in the next, which is why they clear the mixer around their captures. The long firing
 * scene also leaves a WAV to listen to.
 */
#include "Checks/AudioFixtures.h"

#include "Combat/WeaponSystem.h"
#include "Core/Files.h"
#include "Mech/GameLog.h"
#include "Mech/MechHeat.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kMapEdge = 10000;
constexpr float kQuietest = 0.0316f, kLoudest = 0.944f; // -30 and -0.5 dBFS

/// What a listener at the origin hears of one cannon shot.
LevelReading HearShotFrom(Engine::SoundSystem& system, const MechClass& medium, const WeaponDef& cannon,
                          const DirectX::XMFLOAT3& place) {
    // Callers compare two shots in a row, so the tail of the first must be cut before the second
    // is measured.
    system.Mixer().StopAll(0);
    PlaceListener(system, {0, 10, 0});
    Capture capture(system);
    MechController mech;
    mech.Reset(medium, place, 0);
    WeaponSystem weapons;
    weapons.SetMounts({MakeMount(cannon, MechSection::RightArm, 1)});
    MechSoundDirector director("", false);
    director.System = &system;
    for (float t = 0; t < 1.5f; t += kAudioStep) {
        WeaponTriggers triggers;
        // The loop starts at exactly 0 and only adds to it, so this equality holds for the first
        // step alone: one trigger pull, then about 1.5 s for the sound to ring out.
        triggers.Group1 = t == 0;
        // The aim point lies 200 along z while callers move the mech along x, so the shell doesn't
        // fly towards the listener and spoil the comparison of distances.
        weapons.Update(kAudioStep, mech, nullptr, triggers, {place.x, 30, place.z + 200}, {});
        director.Update(kAudioStep, mech.State(), weapons, nullptr, nullptr);
        capture.Step();
    }
    return MeasureLevels(capture.Samples());
}

void WriteSequence(Checker& checker, const std::vector<float>& samples) {
    const std::filesystem::path path = std::filesystem::path("Reports") / "Audio" / "FiringSequence.wav";
    const bool written = Engine::WriteFileAtomic(path, Engine::EncodeWav({48000, 2, samples}), false);
    // The samples are interleaved stereo, so the length is the count halved, then divided by the
    // rate: 672,000 samples are 336,000 frames, or 7.0 s.
    if (written)
        LogGame("Audio: the firing sequence ({:.1f} s) is in {}", static_cast<float>(samples.size()) / 2 / 48000,
                std::filesystem::absolute(path).generic_string());
    CheckReport(checker, "the firing sequence's WAV is written", written);
}

} // namespace

// "Pulse" and "Gauss" stand for weapons without a sound of their own and must fall back by kind.
// The last case passes no sound system at all and must still give the beam's fallback instead of
// failing.
void CheckFireSoundFallback(Checker& checker, const Engine::SoundSystem& system) {
    const auto weapon = [](const char* name, bool beam) {
        WeaponDef def;
        def.Name = name;
        if (beam) def.Kind = WeaponKind::Beam;
        return def;
    };
    CheckReport(
        checker,
        "each weapon's own fire sound when the bank has one, else its kind's (cannon, laser, a new beam, a new gun)",
        WeaponFireSound(weapon("Cannon", false), &system) == "CannonFire" &&
            WeaponFireSound(weapon("Laser", true), &system) == "LaserFire" &&
            WeaponFireSound(weapon("Pulse", true), &system) == "LaserFire" &&
            WeaponFireSound(weapon("Gauss", false), &system) == "CannonFire" &&
            WeaponFireSound(weapon("Pulse", true), nullptr) == "LaserFire");
}

// Plays every event by itself and holds its peak between kQuietest and kLoudest. A sound that
// would go on is stopped after 1 s with a 0.05 s fade, which leaves over half a second of capture
// for its end. The voice must also be nonzero, so an event that didn't start fails by itself.
void CheckLoudness(Checker& checker, Engine::SoundSystem& system) {
    PlaceListener(system, {0, 0, 0});
    for (const char* name : kSoundEvents) {
        system.Mixer().StopAll(0);
        Capture capture(system);
        const Engine::SoundHandle handle = system.Play(name);
        bool stopped = false;
        for (float t = 0; t < 1.6f; t += kAudioStep) {
            if (t >= 1 && !stopped) {
                handle.Stop(0.05f);
                stopped = true;
            }
            capture.Step();
        }
        const LevelReading level = MeasureLevels(capture.Samples());
        CheckReport(checker,
                    fmt::format("{} alone: peak {:.1f} dBFS, RMS {:.1f} dBFS (heard: peak -30 to -0.5 dBFS)", name,
                                ToDecibels(level.Peak), ToDecibels(level.Rms)),
                    handle.Voice() != 0 && level.Peak >= kQuietest && level.Peak <= kLoudest);
    }
    system.Mixer().StopAll(0);
}

void CheckFiringSequence(Checker& checker, Engine::SoundSystem& system, const MechClass& medium,
                         const AudioWeapons& weapons) {
    FiringRange range(medium);
    // The float divisor matters: 2 / 3 in integers is 0, and the mech would stand still without
    // footsteps.
    range.Shooter.SetThrottle(2 / 3.0f);
    WeaponSystem arms;
    arms.SetMounts(
        {MakeMount(weapons.Cannon, MechSection::RightArm, 1), MakeMount(weapons.Laser, MechSection::LeftArm, 2)});
    MechHeat heat;
    heat.Reset(medium);
    // There are 5.5 s of firing in which both heat alarms have to sound, so the run begins with
    // heat already built up.
    heat.Heat = 45;
    std::vector<SoundEventRecord> heard;
    MechSoundDirector director("", true);
    director.System = &system;
    director.EventLog = &heard;

    Capture capture(system);
    for (float t = 0; t < 7; t += kAudioStep) {
        MechInput input;
        // One second of turning, from 1 s to 2 s, gives the torso servo something to sound for.
        input.AimYawDelta = t >= 1 && t < 2 ? 0.25f : 0;
        WeaponTriggers triggers;
        // Both groups fire from 0.5 s until 6 s. The last second has no triggers held, so the
        // beam's end is in the capture too.
        triggers.Group1 = triggers.Group2 = t >= 0.5f && t < 6;
        MechController& mech = range.Shooter;
        mech.Update(kAudioStep, input, {}, kMapEdge);
        arms.Heat = &heat;
        arms.Update(kAudioStep, mech, nullptr, triggers,
                    {range.Target.State().Position.x, 8.3f, range.Target.State().Position.z}, range.World());
        heat.StepShutdown(kAudioStep, std::abs(mech.State().Speed) / mech.State().TopSpeed(), 1, false);
        director.Update(kAudioStep, mech.State(), arms, &heat, nullptr);
        PlaceListener(system, {mech.State().Position.x, mech.State().Position.y + 14, mech.State().Position.z - 18});
        capture.Step();
    }
    // The loops are told to stop, then 30 more steps record how they end, so the capture is
    // slightly longer than 7 s.
    director.StopAll();
    for (int i = 0; i < 30; ++i) capture.Step();

    // Gathers the names of absent events, so a failure says which ones are missing.
    std::string missing;
    for (const char* name : {"MechFootstep", "MechHiss", "TorsoServo", "ReactorHum", "CannonFire", "LaserFire",
                             "LaserBeam", "ImpactShellArmor", "LaserBurnArmor", "HeatWarning", "HeatDanger"})
        if (CountEvents(heard, name) == 0) missing += fmt::format(" {}", name);
    CheckReport(checker,
                fmt::format("the firing sequence plays footsteps, servo, hum, both weapons, the beam, impacts and both "
                            "alarms ({} sounds){}",
                            heard.size(), missing.empty() ? "" : ", missing:" + missing),
                missing.empty());

    const LevelReading level = MeasureLevels(capture.Samples());
    // The divisor is at least 1, so an empty capture gives 0 and not a division by zero. The
    // result is a fraction: 0.0001 is the 0.01% of the message, so of 700,000 samples 60 clipped
    // ones pass and 80 fail.
    const double clipped =
        static_cast<double>(level.Clipped) / static_cast<double>(std::max<std::size_t>(1, capture.Samples().size()));
    CheckReport(
        checker,
        fmt::format("the firing sequence mixed offline: peak {:.1f} dBFS, RMS {:.1f} dBFS, {:.3f}% clipped (heard, "
                    "under 0.01% clipped)",
                    ToDecibels(level.Peak), ToDecibels(level.Rms), 100 * clipped),
        level.Peak >= 0.1f && level.Rms >= 0.01f && clipped < 0.0001);
    WriteSequence(checker, capture.Samples());
}

// Fires the same cannon from two places on the left. The near shot must be over 1.2 times as loud
// on the left, about 1.6 dB, and the far one under 0.7 times the near one, about 3 dB less.
// Requiring the far level to be above 0 keeps plain silence from passing as "quieter".
void CheckPanAndDistance(Checker& checker, Engine::SoundSystem& system, const MechClass& medium,
                         const WeaponDef& cannon) {
    const LevelReading close = HearShotFrom(system, medium, cannon, {-150, 0, 0});
    const LevelReading distant = HearShotFrom(system, medium, cannon, {-1000, 0, 0});
    CheckReport(
        checker,
        fmt::format("an enemy's cannon 150 m to the left is heard on the left (left {:.1f} dB, right {:.1f} dB)",
                    ToDecibels(close.RmsLeft), ToDecibels(close.RmsRight)),
        close.RmsLeft > 1.2f * close.RmsRight);
    CheckReport(checker,
                fmt::format("and quieter from 1,000 m ({:.1f} dB) than from 150 m ({:.1f} dB)", ToDecibels(distant.Rms),
                            ToDecibels(close.Rms)),
                distant.Rms > 0 && distant.Rms < 0.7f * close.Rms);
    system.Mixer().StopAll(0);
}
