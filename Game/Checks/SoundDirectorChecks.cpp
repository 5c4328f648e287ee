/*
 * Puts a MechSoundDirector through walking, twisting, being hit, overheating and shooting, and
 * compares the events it logs with what should be heard. A step moves the mech, its heat or its
 * weapons first and updates the director last, so the director sees what happened in that same
 * step. The events pile up in a Recorder for as long as it lives. Counts are therefore totals
 * since the start of a check, and later phases build on the earlier ones.
 */
#include "Checks/AudioFixtures.h"

#include "Combat/WeaponSystem.h"
#include "Mech/BodyGeometry.h"
#include "Mech/MechHeat.h"
#include "Mech/MechMath.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

namespace {

using Events = std::vector<SoundEventRecord>;

// Far out of reach: a mech would need 500 m/s to get there in the longest walk here, 20 s.
constexpr float kMapEdge = 10000;

/// A director that only writes down what it would play.
struct Recorder {
    Events Heard;
    MechSoundDirector Director;

    explicit Recorder(bool cockpit) : Director("", cockpit) { Director.EventLog = &Heard; }
    // The director keeps a pointer to Heard, so a copy would go on writing into the first
    // recorder's list.
    Recorder(const Recorder&) = delete;

    int Count(std::string_view name) const { return CountEvents(Heard, name); }
};

/// Calls the body once a step until the time is over.
template <typename Body>
void Run(float seconds, const Body& body) {
    // The body gets the time at the start of its step, and the first is exactly 0, which lets a
    // body test t == 0 to act once.
    for (float t = 0; t < seconds; t += kAudioStep) body(t);
}

bool IsInWorld(const SoundEventRecord& event) {
    return event.HasPosition;
}

// Steps is counted from the mech, Thuds and Hisses from the director's log, so comparing them
// shows a sound that is missing or doubled.
struct FootstepRun {
    int Steps = 0, Thuds = 0, Hisses = 0;
    bool AllInWorld = true;
    float Volume = 0, Pitch = 0; ///< Of the last four steps.
};

// Walks straight ahead from a standstill at full throttle. The throttle is set once and the empty
// input leaves it alone.
FootstepRun RunFootsteps(const MechClass& mechClass, float seconds) {
    MechController mech;
    mech.Reset(mechClass, {0, 0, 0}, 0);
    mech.SetThrottle(1);
    Recorder recorder(true);
    const WeaponSystem weapons;
    FootstepRun result;
    Run(seconds, [&](float) {
        mech.Update(kAudioStep, {}, {}, kMapEdge);
        // Added up on each step, so Footsteps has to hold just the steps of the latest update.
        result.Steps += static_cast<int>(mech.State().Footsteps.size());
        recorder.Director.Update(kAudioStep, mech.State(), weapons, nullptr, nullptr);
    });
    // A class may thud under either name, so the sum is what has to match the footsteps.
    result.Thuds = recorder.Count("MechFootstep") + recorder.Count("CyclopsFootstep");
    result.Hisses = recorder.Count("MechHiss");
    result.AllInWorld = std::ranges::all_of(recorder.Heard, IsInWorld);
    // Goes backward from the end of the log, so that the steps taken while still gaining speed are
    // left out. Each of the four adds a quarter: four volumes of 0.8 give 0.2 * 4 = 0.8. Only
    // MechFootstep counts, so a mech that thuds under the other name leaves both averages at 0.
    int left = 4;
    for (auto event = recorder.Heard.rbegin(); event != recorder.Heard.rend() && left > 0; ++event) {
        if (event->Name != "MechFootstep") continue;
        result.Volume += event->Volume / 4;
        result.Pitch += event->Pitch / 4;
        --left;
    }
    return result;
}

} // namespace

void CheckFootsteps(Checker& checker, std::span<const MechClass> classes) {
    for (const MechClass& mechClass : classes) {
        const FootstepRun run = RunFootsteps(mechClass, 20);
        // The demand for at least one step matters: with an empty log the counts would match at 0
        // and AllInWorld would be true.
        CheckReport(checker,
                    fmt::format("{}: a thud and a hiss at the foot for each of {} footsteps in 20 s ({} and {})",
                                mechClass.Name, run.Steps, run.Thuds, run.Hisses),
                    run.Steps > 0 && run.Thuds == run.Steps && run.Hisses == run.Steps && run.AllInWorld);
    }
    const FootstepRun light = RunFootsteps(ClassOrDesign(classes, "Light"), 20);
    const FootstepRun heavy = RunFootsteps(ClassOrDesign(classes, "Heavy"), 20);
    CheckReport(
        checker,
        fmt::format("a heavy's steps are louder and lower than a light's at top speed (volume {:.2f} vs {:.2f}, "
                    "pitch {:.2f} vs {:.2f})",
                    heavy.Volume, light.Volume, heavy.Pitch, light.Pitch),
        heavy.Volume > light.Volume && light.Pitch > heavy.Pitch);
}

// The phases share one mech and one recorder: start the twist, run into the limit, let go. The
// last count of 1 thus also proves that the loop was not restarted on the way.
void CheckTorsoServo(Checker& checker, const MechClass& medium) {
    MechController mech;
    mech.Reset(medium, {0, 0, 0}, 0);
    Recorder recorder(true);
    const WeaponSystem weapons;
    MechInput twist;
    // Asks for twice the angle that TorsoTwistRate covers in one step, so the aim stays ahead of
    // the torso and keeps it turning.
    twist.AimYawDelta = 2 * medium.TorsoTwistRate * kAudioStep;
    const auto step = [&](const MechInput& input) {
        mech.Update(kAudioStep, input, {}, kMapEdge);
        recorder.Director.Update(kAudioStep, mech.State(), weapons, nullptr, nullptr);
    };

    Run(0.3f, [&](float) { step(twist); });
    // Searches by the Name field and gives the end of the list if there was no servo event, which
    // is why the check compares with end() before it reads the event.
    const auto first = std::ranges::find(recorder.Heard, "TorsoServo", &SoundEventRecord::Name);
    CheckReport(checker, "twisting the torso starts the servo (a loop, in the cockpit)",
                recorder.Director.Servo.Playing && first != recorder.Heard.end() && first->Loop && !first->HasPosition);

    // The pitch has to be read here, after a short twist and before the torso gets near its limit.
    // With a range of 100 degrees the limit would be 95.
    const float centre = recorder.Director.ServoPitch, limit = 0.95f * medium.TorsoTwistRange;
    float near = 0;
    // Stops at the first pitch heard past the limit, or after 4 s. If the limit is not reached,
    // near stays 0 and the comparison with 1.3 times a positive centre fails.
    for (float t = 0; t < 4 && near == 0; t += kAudioStep) {
        step(twist);
        // Wrap180 keeps the difference right across the seam: a torso at 170 and legs at -170 are
        // 20 degrees apart, not 340.
        if (std::abs(Wrap180(mech.State().TorsoHeading - mech.State().LegHeading)) >= limit &&
            recorder.Director.Servo.Playing)
            near = recorder.Director.ServoPitch;
    }
    CheckReport(checker,
                fmt::format("the servo pitches up near the twist limit ({:.2f} at {:.0f} deg, {:.2f} near the center)",
                            near, limit, centre),
                near >= 1.3f * centre);

    Run(2, [&](float) { step({}); });
    CheckReport(checker,
                fmt::format("the servo stops when the torso does (started {} time)", recorder.Count("TorsoServo")),
                !recorder.Director.Servo.Playing && recorder.Count("TorsoServo") == 1);
}

void CheckHitsOnYou(Checker& checker, const MechClass& medium) {
    MechController mech;
    mech.Reset(medium, {0, 0, 0}, 0);
    Recorder recorder(true);
    const WeaponSystem weapons;
    // The event is expected at once, without an update of the director in between.
    recorder.Director.PlayHitOnYou(DamageType::Ballistic, false);
    CheckReport(checker, "a shell on you: a clang in the cockpit",
                recorder.Heard.size() == 1 && recorder.Heard[0].Name == "HitOnYou" && !recorder.Heard[0].HasPosition);

    // Reports a burn on each step, far more often than it should be heard. The update before it
    // passes the time by which the director thins them out. The mech is not stepped, so it adds no
    // footsteps.
    Run(1, [&](float) {
        recorder.Director.Update(kAudioStep, mech.State(), weapons, nullptr, nullptr);
        recorder.Director.PlayHitOnYou(DamageType::Energy, false);
    });
    const int burns = recorder.Count("BurnOnYou");
    CheckReport(checker, fmt::format("a laser burning on you: a sizzle a few times a second ({} in 1 s)", burns),
                burns >= 3 && burns <= 6);
}

// One heat state goes through the whole story, from cool through shutdown and restart to override
// and flush. Both directors get it on each step, so the enemy's silence at the end covers all the
// phases.
void CheckReactorSounds(Checker& checker, const MechClass& medium) {
    MechController mech;
    mech.Reset(medium, {0, 0, 0}, 0);
    MechHeat heat;
    heat.Reset(medium);
    const WeaponSystem weapons;
    Recorder you(true), enemy(false);
    const MechSoundDirector& director = you.Director;
    // With a held value the heat is pinned again on each step; without one it is left to
    // StepShutdown. That runs before the directors, so they hear a trip or a restart in the step
    // in which it happens.
    const auto drive = [&](float seconds, std::optional<float> held = {}, bool overrideHeld = false) {
        Run(seconds, [&](float) {
            if (held) heat.Heat = std::clamp(*held, 0.0f, 100.0f);
            heat.StepShutdown(kAudioStep, 0, 1, overrideHeld);
            you.Director.Update(kAudioStep, mech.State(), weapons, &heat, nullptr);
            enemy.Director.Update(kAudioStep, mech.State(), weapons, &heat, nullptr);
        });
    };

    drive(0.5f, 30);
    CheckReport(checker, "cool: the reactor hums, no alarm",
                director.Reactor.Hum.Playing && you.Count("ReactorHum") == 1 && you.Count("HeatWarning") == 0 &&
                    you.Count("HeatDanger") == 0);
    drive(0.5f, 65);
    CheckReport(checker, fmt::format("60 heat: the warning alarm, once ({})", you.Count("HeatWarning")),
                you.Count("HeatWarning") == 1);
    // Stops just short of the 2.5 s repeat, where one alarm is due. The next 0.6 s bring the total
    // to 3 s: alarms at 0 and 2.5, with the third not due until 5. The first count has to be taken
    // between the two drives.
    drive(2.4f, 85);
    const bool once = you.Count("HeatDanger") == 1;
    drive(0.6f, 85);
    CheckReport(checker,
                fmt::format("80 heat: the danger alarm, again after {:.1f} s while it stays ({} in 3 s)", 2.5f,
                            you.Count("HeatDanger")),
                once && you.Count("HeatDanger") == 2);

    // Set once and not held, so that the heat can fall again and the reactor can restart.
    heat.Heat = 100;
    drive(0.5f);
    CheckReport(checker, "100 heat: the reactor trips: its alarm, the shutdown sound, the reactor's hum stops",
                !heat.IsRunning() && you.Count("ReactorTrip") == 1 && you.Count("Shutdown") == 1 &&
                    !director.Reactor.Hum.Playing);
    // Waits in quarter seconds, for 30 s at most. A reactor that stays off ends the loop too, and
    // the check below then fails on IsRunning.
    for (float waited = 0; waited < 30 && !heat.IsRunning(); waited += 0.25f) drive(0.25f);
    // Taken from the start-up style in use, so the number of relay clicks expected follows that
    // style.
    const int stages = static_cast<int>(heat.Startup.CurrentStyle().Stages.size());
    CheckReport(
        checker,
        fmt::format("back online (#187): the spool-up, the lamp test, the start-up at the actuators, a relay per "
                    "stage ({} of {}), systems online, the hum again",
                    you.Count("RelayClick"), stages),
        heat.IsRunning() && you.Count("ReactorSpoolUp") == 1 && you.Count("LampTest") == 1 &&
            you.Count("Startup") == 1 && you.Count("RelayClick") == stages && you.Count("SystemsOnline") == 1 &&
            director.Reactor.Hum.Playing);

    // The same heat that tripped the reactor above, but now with the override held, which has to
    // keep it running. The empty value means that the heat is not pinned.
    heat.Heat = 100;
    drive(0.5f, {}, true);
    CheckReport(checker, "override held at 100: the klaxon loops",
                heat.Override && director.Reactor.Klaxon.Playing && you.Count("OverrideAlarm") == 1);
    // The override is still held in this drive; the heat below 90 has to end it.
    heat.Heat = 50;
    drive(0.2f, {}, true);
    CheckReport(checker, "override over (below 90): the klaxon stops",
                !heat.Override && !director.Reactor.Klaxon.Playing);

    heat.Heat = 70;
    // Without a charge nothing is flushed and the check fails. The director is not told of the
    // flush: all it gets is the changed heat state in its next update.
    const bool flushed = heat.CoolantCharges > 0;
    if (flushed) {
        --heat.CoolantCharges;
        heat.AddHeat(-medium.CoolantFlushHeat, HeatSource::Weapons);
    }
    drive(0.1f);
    CheckReport(checker, "coolant flush: its sound", flushed && you.Count("CoolantFlush") == 1);
    CheckReport(checker,
                fmt::format("an enemy's mech (no cockpit) makes none of these ({} sounds)", enemy.Heard.size()),
                enemy.Heard.empty());
}

void CheckWeaponSounds(Checker& checker, const MechClass& medium, const AudioWeapons& weapons) {
    FiringRange range(medium);
    WeaponSystem arms;
    arms.SetMounts(
        {MakeMount(weapons.Cannon, MechSection::RightArm, 1), MakeMount(weapons.Laser, MechSection::LeftArm, 2)});
    Recorder recorder(true);
    bool loopFollowsBeam = true;
    Run(9.5f, [&](float t) {
        WeaponTriggers triggers;
        // The triggers are let go after 8.5 s, and the last second gives the third beam time to
        // burn out, since the loop has to be silent at the end.
        triggers.Group1 = triggers.Group2 = t < 8.5f;
        arms.Update(kAudioStep, range.Shooter, nullptr, triggers, {0, 8.3f, 100}, range.World());
        recorder.Director.Update(kAudioStep, range.Shooter.State(), arms, nullptr, nullptr);
        const bool burns =
            std::ranges::any_of(arms.Mounts, [](const WeaponMount& mount) { return mount.BeamLeft > 0; });
        // Compares the beams and the loop after both were updated in this step. A single mismatch
        // keeps the flag false for the rest of the run.
        loopFollowsBeam = loopFollowsBeam && burns == recorder.Director.Beam.Playing;
    });
    const int cannon = recorder.Count("CannonFire"), laser = recorder.Count("LaserFire");
    CheckReport(checker,
                fmt::format("each shot's fire sound: the cannon 3 times, the laser 3 ({} and {})", cannon, laser),
                cannon == 3 && laser == 3);
    // Tests the first event of that name. The muzzle is worked out after the run, which is right
    // only because the shooter is not stepped in this check and still stands where it fired.
    const auto isAtMuzzle = [&](std::string_view name, int slot) {
        const auto event = std::ranges::find(recorder.Heard, name, &SoundEventRecord::Name);
        if (event == recorder.Heard.end() || !event->HasPosition) return false;
        const DirectX::XMFLOAT3 muzzle = BodyPoint(range.Shooter.State(), slot), &heard = event->Position;
        return std::hypot(heard.x - muzzle.x, heard.y - muzzle.y, heard.z - muzzle.z) < 0.5f;
    };
    CheckReport(checker, "the shots are heard at their arm's muzzle (cannon right, laser left)",
                isAtMuzzle("CannonFire", MechSection::RightArm) && isAtMuzzle("LaserFire", MechSection::LeftArm));
    const int beams = recorder.Count("LaserBeam");
    CheckReport(checker, fmt::format("the beam's loop plays exactly while a beam burns (started {} times)", beams),
                loopFollowsBeam && beams == 3 && !recorder.Director.Beam.Playing);
    const int clangs = recorder.Count("ImpactShellArmor");
    // Shells may also land beside the target, so one clang is enough, but clangs and ground bursts
    // together cannot exceed the three shots.
    CheckReport(checker, fmt::format("shells on the target clang on armor ({} of 3)", clangs),
                clangs >= 1 && clangs + recorder.Count("ImpactShellGround") <= 3);
    const int sizzles = recorder.Count("LaserBurnArmor");
    CheckReport(checker,
                fmt::format("the laser sizzles on armor a few times a second while it burns ({} over 3 s)", sizzles),
                sizzles >= 3 && sizzles <= 28);

    FiringRange open(medium);
    WeaponSystem single;
    single.SetMounts({MakeMount(weapons.Cannon, MechSection::RightArm, 1)});
    Recorder missed(false);
    Run(1, [&](float t) {
        WeaponTriggers triggers;
        // True in the first step alone, so one shell is fired, at a point on the ground.
        triggers.Group1 = t == 0;
        single.Update(kAudioStep, open.Shooter, nullptr, triggers, {30, 0, 60}, open.World());
        missed.Director.Update(kAudioStep, open.Shooter.State(), single, nullptr, nullptr);
    });
    CheckReport(checker, "a shell on the ground bursts there (not a clang)",
                missed.Count("ImpactShellGround") == 1 && missed.Count("ImpactShellArmor") == 0);

    Recorder told(false);
    // Gives x and z the same number, so that an event's position tells which impact it came from.
    const auto impact = [](float at, bool beam, bool target) {
        ShotImpact record;
        record.Point = {at, 0, at};
        record.Beam = beam;
        record.HitTarget = target;
        return record;
    };
    const ShotImpact several[] = {impact(1, false, true), impact(2, false, false), impact(3, true, true)};
    told.Director.PlayImpacts(several);
    const MechController idle;
    const WeaponSystem unarmed;
    // These steps put time between the two batches of impacts, because sizzles are limited to a
    // few a second. The idle mech and the empty weapon system add no events of their own.
    for (int i = 0; i < 30; ++i) told.Director.Update(kAudioStep, idle.State(), unarmed, nullptr, nullptr);
    // Two burns in one frame have to give one sound: five impacts went in, and four names are
    // expected.
    const ShotImpact burns[] = {impact(4, true, false), impact(4, true, false)};
    told.Director.PlayImpacts(burns);
    const char* expected[] = {"ImpactShellArmor", "ImpactShellGround", "LaserBurnArmor", "LaserBurnGround"};
    CheckReport(
        checker,
        "impacts by hit type: shell on armor, shell on the ground, laser on armor, laser on the ground (once a frame)",
        std::ranges::equal(told.Heard, expected, {}, &SoundEventRecord::Name) &&
            std::abs(told.Heard.back().Position.x - 4) < 0.001f && std::abs(told.Heard.back().Position.z - 4) < 0.001f);
}

// The mech walks, twists its torso and shoots at once, so that sounds of each kind are due. The
// constant yaw is there to show that an enemy's servo is not heard. In 2 s of held triggers each
// weapon fires once.
void CheckEnemySounds(Checker& checker, const MechClass& medium, const AudioWeapons& weapons) {
    FiringRange range(medium);
    range.Shooter.SetThrottle(2 / 3.0f);
    WeaponSystem arms;
    arms.SetMounts(
        {MakeMount(weapons.Cannon, MechSection::RightArm, 1), MakeMount(weapons.Laser, MechSection::LeftArm, 2)});
    Recorder recorder(false);
    MechInput input;
    input.AimYawDelta = 1 / 6.0f;
    WeaponTriggers triggers;
    triggers.Group1 = triggers.Group2 = true;
    Run(2, [&](float) {
        range.Shooter.Update(kAudioStep, input, {}, kMapEdge);
        arms.Update(kAudioStep, range.Shooter, nullptr, triggers, {0, 8.3f, 100}, range.World());
        recorder.Director.Update(kAudioStep, range.Shooter.State(), arms, nullptr, nullptr);
    });
    const int cannon = recorder.Count("CannonFire"), laser = recorder.Count("LaserFire");
    CheckReport(checker,
                fmt::format("an enemy's footsteps, shots and impacts are all in the world ({} sounds, {} shots)",
                            recorder.Heard.size(), cannon + laser),
                !recorder.Heard.empty() && std::ranges::all_of(recorder.Heard, IsInWorld) && cannon == 1 &&
                    laser == 1 && recorder.Count("TorsoServo") == 0);
}
