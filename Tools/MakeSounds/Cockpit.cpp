/*
 * Synthesizes what is heard in the cabin and in the menus, and returns it as a list of recipes.
 * Beep, Click, Relay and Rise give raw samples that others layer with Add at an offset in seconds,
 * while Alarm, Hum, Notch and Hatch return finished sounds. What just one recipe needs is written
 * as a lambda in the table itself. Layers in one sound take the seed plus a small offset, so that
 * they don't share their noise. Loops choose their lengths so that tones and tremolos complete
 * whole cycles.
 */
#include "Recipes.h"

#include <cmath>

using namespace Synth;

namespace {

// Ignores the time, so that a fixed pitch can stand where a curve is expected.
Curve Constant(float value) {
    return [=](float) { return value; };
}

/// A panel tone with soft edges.
Samples Beep(float frequency, float seconds, float shape = 0.35f) {
    // Rises within 6 ms and falls over the last 30 percent, whichever is lower at the time. A beep
    // of 0.16 seconds starts to fall at 0.112 and reaches zero at its end, so it doesn't click.
    return Shape(Buzz(seconds, Constant(frequency), shape), [=](float t) {
        return std::min({1.0f, t / 0.006f, (seconds - t) / (0.3f * seconds)});
    });
}

Samples Click(float frequency, float seconds, Seed seed) {
    // The upper mode is no whole multiple of the lower and dies in half the time, so this rings
    // like struck metal and not like a note.
    Samples sound = Strike(seconds, {{frequency, 1, seconds}, {frequency * 2.76f, 0.5f, seconds * 0.5f}});
    // The seed matters to this short burst of noise alone: clicks with different seeds keep the
    // same pitch.
    Add(sound, Shape(Pass(Filter::Highpass, WhiteNoise(0.006f, seed), 2500), Burst(0.0003f, 0.004f)), 0.8f);
    return sound;
}

/// Notes of equal length; 0 is a rest. It presses by rhythm and pitch, not by force.
Samples Alarm(std::initializer_list<float> notes, float each) {
    Samples sound;
    float at = 0;
    for (const float note : notes) {
        // A note sounds for 80 percent of its slot, which parts two equal ones. A rest adds
        // nothing, but the time below still moves on: with slots of 0.11 seconds, the note after a
        // rest in the third starts at 0.33.
        if (note > 0) Add(sound, Beep(note, each * 0.8f, 0.55f), 1, at);
        at += each;
    }
    return Finish(sound, 0.01f);
}

/// The reactor's voice: hum of the fields, slow beating, coolant in the pipes.
Samples Hum(Seed seed) {
    // 1.2 seconds hold 60 cycles of 50 Hz and 90 of 75 Hz. Another length has to keep both numbers
    // whole, or the hum jumps where the loop closes.
    const float overlap = 0.3f, length = 1.2f + overlap;
    Samples sound = Buzz(length, Constant(50), 0.85f);
    Add(sound, Buzz(length, Constant(75), 0.8f), 0.5f);
    // Weakens both fundamentals and leaves their overtones to carry the hum. The coolant's noise
    // comes after it and isn't touched.
    sound = Pass(Filter::Highpass, sound, 90);
    Add(sound, Pass(Filter::Bandpass, WhiteNoise(length, seed), 420, 1.5f), 0.18f);
    return FinishLoop(MakeLoop(Pass(Filter::Lowpass, sound, 1400), overlap));
}

// Glides by equal ratios in equal times, and falls as well as it rises: from 420 to 45 Hz it
// passes 137 Hz at half time. Both ends must be above zero. The noise follows at six times the
// pitch, so the two move as one machine.
Samples Rise(float from, float to, float seconds, Seed seed) {
    const auto pitch = [=](float t) { return from * std::pow(to / from, t / seconds); };
    Samples sound = Buzz(seconds, pitch, 0.85f);
    Add(sound,
        Pass(
            Filter::Bandpass, WhiteNoise(seconds, seed), [=](float t) { return 6 * pitch(t); }, 2),
        0.6f);
    sound = Pass(Filter::Highpass, sound, 70);
    // The product of two ramps: in over 0.1 seconds, out over the last 0.15.
    return Shape(sound, [=](float t) { return std::min(1.0f, t / 0.1f) * std::min(1.0f, (seconds - t) / 0.15f); });
}

// Two contacts 28 ms apart, the second lower and longer. It uses seed and seed + 1, so callers
// that add noise begin at seed + 2.
Samples Relay(Seed seed) {
    Samples sound = Click(820, 0.06f, seed);
    Add(sound, Click(510, 0.09f, seed + 1), 0.9f, 0.028f);
    return sound;
}

/// A lever's throw: it slides, and falls into its notch.
Samples Notch(float slide, float pitch, Seed seed) {
    // The scrape gets brighter and louder towards the notch and breaks off at its loudest, exactly
    // where the first click starts.
    Samples sound = Shape(Pass(Filter::Bandpass, WhiteNoise(slide, seed), Glide(700, 1500, slide), 1.5f),
                          [=](float t) { return 0.3f * t / slide; });
    Add(sound, Click(pitch, 0.12f, seed + 1), 1, slide);
    // Add returns the sound it added to, so the lower knock can go straight into Finish. A lever
    // with a slide of 0.09 and a pitch of 560 clicks at 0.09 and knocks at 0.102 seconds, at 263
    // Hz.
    return Finish(Add(sound, Click(0.47f * pitch, 0.16f, seed + 2), 0.9f, slide + 0.012f));
}

Samples Hatch(bool opens, Seed seed) {
    Samples sound = Relay(seed);
    // One recipe serves both ways: the motor speeds up to open and slows down to close.
    const Curve motor = opens ? Glide(90, 210, 0.4f) : Glide(210, 110, 0.5f);
    Add(sound,
        Shape(Pass(Filter::Bandpass, Buzz(0.8f, motor, 0.9f), 1000, 1.2f),
              [](float t) {
                  return std::min({1.0f, t / 0.05f, (0.8f - t) / 0.08f});
              }),
        0.6f, 0.08f);
    // The hiss tells them apart: the seal lets go at the start of opening and comes under pressure
    // at the end of closing.
    Add(sound, Shape(Pass(Filter::Highpass, WhiteNoise(0.4f, seed + 2), 2600), Burst(0.03f, 0.35f)), 0.4f,
        opens ? 0.02f : 0.75f);
    // The motor runs from 0.08 to 0.88 seconds, so the metal lands just before it stops.
    Add(sound, Strike(0.5f, MetalModes(95, 9, 0.4f, seed + 3)), 0.5f, opens ? 0.86f : 0.82f);
    return Finish(Drive(sound, 1.4f), 0.08f);
}

} // namespace

// Assembles the table. The notice and loop helpers allow one instance of a sound at a time, and
// recipes that need several instances, takes or variations are written out in full.
std::vector<Recipe> CockpitRecipes() {
    // Alarms stand at the guns' level, notices below it.
    const auto notice = [](const char* name, std::function<Samples(Seed)> make, float loudness, int priority) {
        // make arrives by value, so it can be moved on without a copy.
        return Recipe{
            .Name = name, .Make = std::move(make), .Loudness = loudness, .Priority = priority, .MaxInstances = 1};
    };
    const auto loop = [](const char* name, std::function<Samples(Seed)> make, float loudness, int priority) {
        return Recipe{.Name = name,
                      .Make = std::move(make),
                      .Loop = true,
                      .Loudness = loudness,
                      .Priority = priority,
                      .MaxInstances = 1};
    };
    // Built ahead of the table, because it sets three members that the loop helper has no
    // parameters for.
    Recipe ambience = loop(
        "CabinAmbience",
        [](Seed seed) {
            // Without the overlap the loop lasts 1.15 seconds, which is 115 whole cycles of the
            // 100 Hz buzz.
            const float overlap = 0.3f, length = 1.15f + overlap;
            Samples sound = Pass(Filter::Lowpass, WhiteNoise(length, seed), 380, 0.7f);
            Add(sound, Buzz(length, Constant(100), 0.4f), 0.05f);
            Add(sound, Pass(Filter::Bandpass, WhiteNoise(length, seed + 1), 2300, 1), 0.12f);
            return FinishLoop(MakeLoop(sound, overlap));
        },
        -33, 60);
    ambience.File = "cabin_ambience_loop.wav";
    ambience.Bus = "Ambience";
    ambience.IsNoisy = true;
    return {
        loop("ReactorHum", Hum, -27.5f, 75),
        notice(
            "HeatWarning",
            [](Seed) {
                return Alarm({587, 587, 0, 440, 440}, 0.11f);
            },
            -22, 92),
        notice(
            "HeatDanger",
            [](Seed) {
                // Three groups parted by rests, eleven slots of 70 ms: 0.77 seconds in all.
                return Alarm({880, 880, 1245, 0, 880, 880, 1245, 0, 880, 880, 1245}, 0.07f);
            },
            -22, 94),
        loop(
            "OverrideAlarm", // a horn that never comes to rest
            [](Seed) {
                // Climbs from 415 to 415 + 560 * 0.45 = 667 Hz and comes back to 415 at 0.9
                // seconds, so the end meets the beginning.
                Samples sound = Buzz(
                    0.9f, [](float t) { return t < 0.45f ? 415 + 560 * t : 667 - 560 * (t - 0.45f); }, 0.85f);
                // Ten throbs in 0.85 seconds, which is the length of 0.9 less the overlap of 0.05.
                // Change one of these numbers and the others have to follow, or the throb stumbles
                // at the seam.
                sound = Shape(Pass(Filter::Bandpass, sound, 1000, 0.8f),
                              [](float t) { return 0.6f + 0.4f * std::sin(2 * 3.14159f * 10 / 0.85f * t); });
                return FinishLoop(MakeLoop(sound, 0.05f));
            },
            -21, 95),
        notice(
            "ReactorTrip", // the breaker falls, the fields collapse
            [](Seed seed) {
                Samples sound = Relay(seed);
                // Starts 30 ms in, together with the metal below, so that the first contact of the
                // relay is heard alone.
                Add(sound, Shape(Buzz(0.7f, Glide(190, 46, 0.5f), 0.8f), Burst(0.004f, 0.7f)), 0.9f, 0.03f);
                Add(sound, Strike(0.6f, MetalModes(130, 10, 0.45f, seed + 2)), 0.5f, 0.03f);
                return Finish(Drive(sound, 1.5f), 0.1f);
            },
            -17, 93),
        notice(
            "Shutdown", [](Seed seed) { return Finish(Rise(420, 45, 1.3f, seed), 0.2f); }, -18, 90),
        notice(
            "Startup",
            [](Seed seed) {
                Samples sound = Rise(50, 210, 1.1f, seed);
                // Strikes at 0.95 seconds, just when Rise begins its fade of 0.15 before the end
                // at 1.1.
                Add(sound, Strike(0.4f, MetalModes(110, 9, 0.35f, seed + 1)), 0.6f, 0.95f);
                return Finish(sound, 0.1f);
            },
            -17, 90),
        notice(
            "ReactorSpoolUp", [](Seed seed) { return Finish(Rise(40, 360, 1.4f, seed), 0.1f); }, -18, 90),
        {.Name = "RelayClick",
         .Make = [](Seed seed) { return Finish(Relay(seed)); },
         .Takes = 3,
         .Loudness = -27,
         .VolumeVariation = 0.05f,
         .PitchVariation = 0.05f,
         .Priority = 85,
         .MaxInstances = 3},
        {.Name = "LeverClick",
         .Make = [](Seed seed) { return Notch(0.09f, 560, seed); },
         .Loudness = -26,
         .VolumeVariation = 0.05f,
         .PitchVariation = 0.05f,
         .Priority = 85,
         .MaxInstances = 3},
        {.Name = "GunReady", // the breech shuts: one can shoot again
         .Make =
             [](Seed seed) {
                 // Notch is finished already, but more is added and driven hard, so the whole goes
                 // through Finish again. The metal falls between the notch's click at 0.13 and its
                 // knock at 0.142 seconds.
                 Samples sound = Notch(0.13f, 410, seed);
                 Add(sound, Strike(0.2f, MetalModes(240, 7, 0.16f, seed + 5)), 0.5f, 0.14f);
                 return Finish(Drive(sound, 4), 0.04f);
             },
         .Loudness = -24,
         .PitchVariation = 0.04f,
         .Priority = 84,
         .MaxInstances = 2},
        notice(
            "LampTest",
            [](Seed seed) {
                Samples sound;
                // Six clicks 85 ms apart, climbing from 1500 to 2200 Hz. The last starts at 0.425
                // seconds, and the beep answers after a short pause at 0.56.
                for (int i = 0; i < 6; ++i)
                    Add(sound, Click(1500 + 140 * static_cast<float>(i), 0.05f, seed + static_cast<Seed>(i)), 0.8f,
                        0.085f * static_cast<float>(i));
                Add(sound, Beep(1250, 0.18f), 0.3f, 0.56f);
                return Finish(sound);
            },
            -26, 85),
        notice(
            "SystemsOnline",
            [](Seed) {
                Samples sound = Beep(392, 0.16f);
                // Each tone starts 20 ms before the last one ends, within its fade, so the three
                // run into each other without a gap.
                Add(sound, Beep(587, 0.16f), 1, 0.14f);
                Add(sound, Beep(784, 0.5f), 1, 0.28f);
                return Finish(sound, 0.06f);
            },
            -21, 92),
        {.Name = "CoolantFlush",
         .Make =
             [](Seed seed) {
                 Samples sound = Shape(Pass(Filter::Bandpass, WhiteNoise(1.3f, seed), Glide(5200, 1100, 0.9f), 0.8f),
                                       [](float t) { return std::min(1.0f, t / 0.05f) * std::exp(-2.2f * t); });
                 Add(sound, Relay(seed + 1), 0.5f);
                 return Finish(sound, 0.15f);
             },
         .Loudness = -19,
         .Priority = 84,
         .MaxInstances = 2},
        {.Name = "CabinRumble", // the cabin shakes, and everything in it that has a screw
         .Make =
             [](Seed seed) {
                 Samples sound = Pass(Filter::Lowpass, WhiteNoise(0.9f, seed), 190, 1);
                 const auto rattle = [](Seed s) {
                     return Strike(0.04f, MetalModes(Between(500, 1400, s), 4, 0.03f, s));
                 };
                 // Many rattles sound at once and add up, hence the small gain.
                 Add(sound, Scatter(0.8f, 60, rattle, seed + 1), 0.05f);
                 return Finish(Drive(Shape(sound, Burst(0.03f, 0.9f)), 3), 0.15f);
             },
         .Loudness = -24,
         .PitchVariation = 0.05f,
         .Priority = 70,
         .MaxInstances = 3},
        ambience,
        loop(
            "MonoEyeServo", // a small soft motor, heard through its mount
            [](Seed seed) {
                // Less the overlap, 0.9 seconds remain: 99 cycles of the 110 Hz buzz and ten of
                // the tremolo below, so both close at the seam.
                const float overlap = 0.1f, length = 0.9f + overlap;
                Samples sound = Buzz(length, Constant(110), 0.6f);
                Add(sound, Pass(Filter::Bandpass, WhiteNoise(length, seed), 520, 1), 0.4f);
                sound = Shape(Pass(Filter::Lowpass, sound, 900),
                              [](float t) { return 1 + 0.9f * std::sin(2 * 3.14159f * 10 / 0.9f * t); });
                return FinishLoop(MakeLoop(sound, overlap));
            },
            -34.5f, 60),
        {.Name = "MonoEyeSnap",
         .Make =
             [](Seed seed) {
                 Samples sound = Shape(Buzz(0.3f, Glide(240, 720, 0.09f), 0.5f), Burst(0.004f, 0.22f));
                 // The click comes at 0.08 seconds, as the glide is about to reach its top at
                 // 0.09.
                 Add(sound, Click(1500, 0.08f, seed), 0.7f, 0.08f);
                 return Finish(sound, 0.05f);
             },
         .Loudness = -25,
         .VolumeVariation = 0.05f,
         .PitchVariation = 0.03f,
         .Priority = 55,
         .MaxInstances = 4,
         .Carries = {10, 250}},
        {.Name = "CameraLost",
         .Make =
             [](Seed seed) {
                 Samples sound = Shape(Pass(Filter::Highpass, WhiteNoise(0.7f, seed), 1400), [](float t) {
                     // Chops the noise about 33 times a second. It is open a little more than half
                     // the time, and the gaps keep 15 percent, so the picture's loss stutters
                     // instead of falling silent.
                     return std::exp(-5 * t) * (std::sin(210 * t) > -0.2f ? 1.0f : 0.15f);
                 });
                 Add(sound, Shape(Buzz(0.5f, Glide(1600, 90, 0.3f), 0.8f), Burst(0.002f, 0.45f)), 0.5f);
                 return Finish(sound, 0.08f);
             },
         .Loudness = -21,
         .PitchVariation = 0.03f,
         .Priority = 82,
         .MaxInstances = 2},
        loop(
            "CameraStatic",
            [](Seed seed) {
                const float overlap = 0.1f, length = 0.8f + overlap;
                // A generator apart from the noise, so that the crackle doesn't depend on the
                // samples it scales.
                Noise crackle(seed + 1);
                Samples sound = Pass(Filter::Highpass, WhiteNoise(length, seed), 1800);
                // Drawn anew for each sample: if the draws are spread evenly over ±1, one in
                // twenty is raised and the rest are held down.
                for (float& sample : sound) sample *= crackle() > 0.9f ? 1.6f : 0.6f;
                return FinishLoop(MakeLoop(sound, overlap));
            },
            -33, 66),
        notice(
            "HatchOpen", [](Seed seed) { return Hatch(true, seed); }, -18, 86),
        notice(
            "HatchClose", [](Seed seed) { return Hatch(false, seed); }, -18, 86),
        {.Name = "RadioBlip", // the key is pressed, the channel opens
         .Make =
             [](Seed seed) {
                 Samples sound = Beep(880, 0.06f);
                 // Starts 10 ms after the first beep ends. The hiss added next runs from 0.02
                 // seconds and bridges that gap.
                 Add(sound, Beep(1175, 0.09f), 1, 0.07f);
                 Add(sound, Shape(Pass(Filter::Bandpass, WhiteNoise(0.2f, seed), 1700, 1), Burst(0.01f, 0.16f)), 0.6f,
                     0.02f);
                 return Finish(sound);
             },
         .File = "radio_blip.wav",
         .IsNoisy = true,
         .Bus = "UI",
         .Loudness = -23,
         .Priority = 88,
         .MaxInstances = 2},
        {.Name = "ClassicUnlock",
         .Make =
             [](Seed seed) {
                 Samples sound;
                 const float notes[] = {392, 523, 659, 784, 1047};
                 // Notes start 0.11 seconds apart but last 0.5, so they pile up into a chord. The
                 // count has to match the array above.
                 for (int i = 0; i < 5; ++i)
                     Add(sound, Shape(Buzz(0.5f, Constant(notes[i]), 0.5f), Burst(0.004f, 0.45f)), 0.8f,
                         0.11f * static_cast<float>(i));
                 return Finish(Echoes(sound, 0.4f, 0.06f, 0.2f, seed), 0.1f);
             },
         .Bus = "UI",
         .Loudness = -17,
         .Priority = 95,
         .MaxInstances = 1},
        {.Name = "MenuClick", // a heavy switch
         .Make =
             [](Seed seed) {
                 Samples sound = Click(760, 0.2f, seed);
                 // The second contact is higher and softer and comes 30 ms later, so that the two
                 // are heard as one switch.
                 return Finish(Add(sound, Click(1240, 0.16f, seed + 1), 0.7f, 0.03f));
             },
         .Bus = "UI",
         .Loudness = -20,
         .PitchVariation = 0.02f,
         .Priority = 90,
         .MaxInstances = 3},
        {.Name = "MenuTick",
         .Make = [](Seed seed) { return Finish(Click(1480, 0.14f, seed)); },
         .Bus = "UI",
         .Loudness = -22,
         .PitchVariation = 0.03f,
         .Priority = 85,
         .MaxInstances = 3},
    };
}
