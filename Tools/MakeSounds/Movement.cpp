/*
 * Builds the sounds of walking, servos, jets and crushing out of noise, buzzes, sweeps and struck
 * modes, and lists them as recipes. Small pieces are mixed into larger ones: Footfall lays Knocks
 * over a low sweep, and Step adds a ground such as Dirt or Mud. Times are in seconds and pitches
 * in hertz. Variation is drawn from the seed, to which layers add different offsets, so a repeated
 * seed repeats the sound. MovementRecipes only hands over functions; samples are made when Make is
 * called.
 */
#include "Recipes.h"

#include <cmath>

using namespace Synth;

namespace {

Curve Constant(float value) {
    return [=](float) { return value; };
}

// ---- What a foot is made of ----------------------------------------------------------------------------------------

struct Foot {
    // Brace lists fill the fields in this order, so {54, 255, 1} means a weight of 54 Hz, steel at
    // 255 Hz and a full knock. Reordering the fields would swap the values silently.
    float Weight; ///< Pitch of the mass as it settles: felt more than heard.
    float Steel;  ///< Pitch of the leg's frame.
    // Values above 1 are used too: the Cyclops and the stagger pass 1.2.
    float Knock;  ///< What the ground gives back: 1 on concrete, next to nothing in a swamp.
};

/// Thick plates meet: many modes, none of which rings for long.
Samples Knock(float steel, Seed seed) {
    // The modes are what rings; the noise added next is the contact itself, centred at five times
    // the steel's pitch, or 1275 Hz for 255.
    Samples sound = Strike(0.3f, MetalModes(steel, 12, 0.24f, seed));
    Add(sound, Shape(Pass(Filter::Bandpass, WhiteNoise(0.06f, seed), steel * 5, 0.8f), Burst(0.0008f, 0.045f)), 2);
    return sound;
}

/// Heel, sole, then the joints take the load and the ankle locks.
Samples Footfall(const Foot& foot, Seed seed) {
    // Both times count from the heel's contact. Offsets up to seed + 6 are taken in this function,
    // and callers that add layers go on from seed + 10 or higher.
    const float sole = Between(0.05f, 0.075f, seed), locked = Between(0.2f, 0.27f, seed + 1);
    // Both feet of a landing sound at once: begun anywhere in the wave, their lows don't pile up.
    Samples sound = Shape(Sweep(0.42f, Glide(foot.Weight * 2.4f, foot.Weight, 0.09f), Between(0, 1, seed + 6)),
                          Burst(0.008f, 0.34f));
    // Hard ground answers brighter and louder: with Knock at 1 the band falls from 1300 to 330 Hz
    // at level 2.6, with 0.05 from about 493 to 207 Hz at level 1.08.
    const Curve slap = Glide(450 + 850 * foot.Knock, 200 + 130 * foot.Knock, 0.1f);
    Add(sound, Shape(Pass(Filter::Bandpass, WhiteNoise(0.3f, seed + 2), slap, 1.1f), Burst(0.003f, 0.24f)),
        1 + 1.6f * foot.Knock);
    Add(sound, Knock(foot.Steel * 1.2f, seed + 3), 0.4f * foot.Knock);
    Add(sound, Knock(foot.Steel, seed + 4), 0.65f * foot.Knock, sole);
    // The load on the joints comes from the machine and not from the ground, so its level leaves
    // Knock out.
    Add(sound, Shape(Pass(Filter::Bandpass, Buzz(0.32f, Glide(165, 92, 0.28f), 0.93f), 820, 2), Burst(0.09f, 0.22f)),
        0.6f, sole);
    // The lock sits in the ankle, so 0.05 of it remains even where the ground gives nothing back.
    Add(sound, Knock(foot.Steel * 3.1f, seed + 5), 0.05f + 0.08f * foot.Knock, locked);
    return Drive(sound, 1.6f);
}

// ---- What the ground answers ---------------------------------------------------------------------------------------

Samples Grain(float pitch, float seconds, Seed seed) {
    return Shape(Pass(Filter::Bandpass, WhiteNoise(seconds, seed), pitch, 2), Burst(0.001f, seconds));
}

// The partials stand in no whole-number ratio, so a stone clacks instead of singing: 1000 Hz
// brings 1830 and 2910 with it, weaker and sooner gone. The grain of noise an octave up is the
// contact.
Samples Stone(float pitch, Seed seed) {
    Samples sound = Strike(0.05f, {{pitch, 1, 0.04f}, {pitch * 1.83f, 0.7f, 0.025f}, {pitch * 2.91f, 0.5f, 0.015f}});
    return Add(sound, Grain(pitch * 2, 0.008f, seed));
}

/// Air closes in: the smaller the bubble gets, the higher it sounds.
Samples Bubble(float pitch, float seconds) {
    // The pitch ends at 1.9 times its start: 400 Hz climbs to 760.
    return Shape(Sweep(seconds, [=](float t) { return pitch * (1 + 0.9f * t / seconds); }), Burst(0.004f, seconds));
}

/// Clods crumble: dull and dry.
Samples Dirt(Seed seed) {
    const Samples clods = Scatter(
        0.4f, 150, [](Seed s) { return Grain(Between(220, 900, s), 0.035f, s); }, seed);
    return Pass(Filter::Lowpass, clods, 1000);
}

/// It gives way without a knock and runs on.
Samples Sand(Seed seed) {
    return Shape(Pass(Filter::Bandpass, WhiteNoise(0.65f, seed), Glide(3000, 1000, 0.5f), 0.7f), Burst(0.08f, 0.65f));
}

/// The foot sinks, the mud closes over it, and bubbles come up.
Samples Mud(Seed seed) {
    // The band climbs from 330 to about 735 Hz in 0.45 s while it swings by 170 Hz either way,
    // roughly 10 to 13 times a second; this makes the gurgle. The bubbles wait 0.14 s, until the
    // foot is in.
    const float wobble = Between(60, 85, seed);
    Samples sound = Shape(Pass(
                              Filter::Bandpass, WhiteNoise(0.45f, seed),
                              [=](float t) { return 330 + 900 * t + 170 * std::sin(wobble * t); }, 5),
                          Burst(0.06f, 0.5f));
    return Add(sound,
               Scatter(
                   0.4f, 24, [](Seed s) { return Bubble(Between(190, 520, s), 0.09f); }, seed + 1),
               0.5f, 0.14f);
}

/// A crown of spray rises and falls back as drops.
Samples Water(Seed seed) {
    // The rising cut-off thins the spray out, and the drops follow 0.08 s later, higher and
    // shorter than the bubbles in mud.
    Samples sound = Shape(Pass(Filter::Highpass, WhiteNoise(0.6f, seed), Glide(500, 2600, 0.4f)), Burst(0.025f, 0.6f));
    return Add(sound,
               Scatter(
                   0.6f, 90, [](Seed s) { return Bubble(Between(520, 2100, s), 0.045f); }, seed + 1),
               0.9f, 0.08f);
}

/// Blocks break and roll away.
Samples Rubble(Seed seed) {
    Samples sound = Scatter(
        0.55f, 70, [](Seed s) { return Stone(Between(480, 2600, s), s); }, seed);
    // This 500 comes on top of the 100 that the step recipes add, and the sum stays below the 1000
    // between two takes.
    return Add(sound, Dirt(seed + 500), 0.5f);
}

// The level only sets the ground against the foot; how loud the whole is gets settled by Balance
// and the bank's volume. The ground waits 0.03 s, so the heel is heard first.
Samples Step(const Foot& foot, const Samples& ground, float level, Seed seed) {
    Samples sound = Footfall(foot, seed);
    Add(sound, ground, level, 0.03f);
    return Finish(Drive(sound, 1.2f), 0.08f);
}

// ---- Drives --------------------------------------------------------------------------------------------------------

/// An electric drive under load: motor whine, gear mesh and the bearings' noise.
Samples Servo(float seconds, float whine, float mesh, float rough, Seed seed) {
    // The sound is rendered 0.12 s longer than the loop, because MakeLoop needs that much to join
    // the end to the start.
    const float overlap = 0.12f, length = seconds + overlap;
    // Two slow wobbles of unrelated rates keep the motor from sounding like a fixed tone. Together
    // they reach 1 percent at most, 2.3 Hz for a whine of 230.
    const Curve pitch = [=](float t) { return whine * (1 + 0.006f * std::sin(41 * t) + 0.004f * std::sin(23 * t)); };
    Samples sound = Shape(Buzz(length, pitch, 0.7f), Constant(0.2f));
    // The mesh itself is very low, so the filter picks out its overtones around the 14th: 37 Hz
    // gives a band at 518 Hz.
    Add(sound, Pass(Filter::Bandpass, Buzz(length, Constant(mesh), 0.95f), mesh * 14, 1.2f), 1.4f);
    Add(sound, Pass(Filter::Bandpass, WhiteNoise(length, seed), whine * 4, 1.5f), rough);
    // The converter that feeds it: little power, but it is heard through everything.
    Add(sound,
        Buzz(
            length, [=](float t) { return 6 * pitch(t); }, 0.4f),
        0.1f);
    return FinishLoop(MakeLoop(Pass(Filter::Lowpass, sound, 4200), overlap));
}

/// The pumps that carry the other leg forward: they spin up, strain and let go.
Samples LegSwing(float seconds, Seed seed) {
    const float base = Between(82, 96, seed);
    // Half a sine wave, 0 at both ends and 1 in the middle. It drives pitch, filters and loudness
    // alike, so pumps at 90 Hz climb to 157.5 Hz and come back.
    const auto effort = [=](float t) { return std::sin(3.14159f * t / seconds); };
    Samples sound = Pass(
        Filter::Bandpass,
        Buzz(
            seconds, [=](float t) { return base * (1 + 0.75f * effort(t)); }, 0.92f),
        [=](float t) { return 420 + 520 * effort(t); }, 1.4f);
    Add(sound,
        Pass(
            Filter::Bandpass, WhiteNoise(seconds, seed + 1), [=](float t) { return 900 + 900 * effort(t); }, 1.6f),
        0.3f);
    // Squaring makes the swing begin and end softly at silence, so it can be laid into another
    // sound without a click.
    return Shape(sound, [=](float t) { return effort(t) * effort(t); });
}

/// The fuel catches: a blow, then the flame tears at the air.
Samples Ignition(Seed seed) {
    Samples sound = Shape(Pass(Filter::Lowpass, WhiteNoise(0.6f, seed), Glide(5200, 420, 0.22f)), Burst(0.004f, 0.5f));
    Add(sound, Shape(Sweep(0.35f, Glide(150, 48, 0.1f)), Burst(0.003f, 0.3f)), 0.45f);
    Add(sound,
        Shape(Pass(Filter::Bandpass, WhiteNoise(0.4f, seed + 1), Glide(2600, 900, 0.3f), 1.5f), Burst(0.03f, 0.35f)),
        0.8f);
    return Finish(Drive(sound, 2.2f), 0.1f);
}

/// The flame goes out and the nozzle breathes on.
Samples Flameout(Seed seed) {
    Samples sound = Shape(Pass(Filter::Bandpass, WhiteNoise(0.8f, seed), Glide(900, 170, 0.5f), 0.8f), [](float t) {
        // It rises in 0.02 s, then falls to about a third every 0.2 s. The flutter slows down on
        // the way, from about 19 swings a second at the start to about 4 at 0.8 s.
        return std::min(1.0f, t / 0.02f) * std::exp(-5 * t) * (1 + 0.5f * std::sin(120 * t * (1 - 0.5f * t)));
    });
    return Finish(sound, 0.2f);
}

Samples Thruster(float seconds, Seed seed) {
    const float overlap = 0.2f, length = seconds + overlap;
    Samples roar = Pass(Filter::Bandpass, WhiteNoise(length, seed), 240, 0.5f);
    Add(roar, Pass(Filter::Bandpass, WhiteNoise(length, seed + 1), 1500, 0.6f), 0.5f);
    roar = Shape(roar, [](float t) {
        // The two beats move the level between 0.72 and 1.28 at most, so the roar flutters without
        // ever cutting out.
        return 1 + 0.18f * std::sin(2 * 3.14159f * 31 * t) + 0.1f * std::sin(2 * 3.14159f * 47 * t);
    });
    Add(roar, Sweep(length, Constant(62)), 0.12f);
    return FinishLoop(MakeLoop(Drive(roar, 1.8f), overlap));
}

} // namespace

std::vector<Recipe> MovementRecipes() {
    const float vary = 0.08f, pitch = 0.05f;
    const Reach steps{18, 800, 0.55f, 1.5f};
    // Make captures by copy, because it is called after this function has returned. The named
    // initialisers have to keep the order in which Recipe declares its members.
    const auto step = [=](const char* name, Foot foot, Samples (*ground)(Seed), float level) {
        return Recipe{.Name = name,
                      .Make = [=](Seed seed) { return Step(foot, ground(seed + 100), level, seed); },
                      .Takes = 3,
                      .Loudness = -20,
                      .VolumeVariation = vary,
                      .PitchVariation = pitch,
                      .Priority = 45,
                      .MaxInstances = 12,
                      .Carries = steps};
    };
    // Here the rubble is mere grit at 0.15; FootstepRubble uses the same weight and steel with
    // rubble at 1.7.
    Recipe concrete = step("MechFootstep", {54, 255, 1}, Rubble, 0.15f);
    concrete.Takes = 4;
    return {
        concrete,
        {.Name = "CyclopsFootstep",
         .Make =
             [](Seed seed) {
                 // The first take goes to the fixed WAV name, the other three to
                 // cyclops_footstep_2.ogg and onwards. IsNoisy gives the WAV 8 bits and lets
                 // ChooseRate drop more from the Oggs.
                 return Finish(Footfall({50, 205, 1.2f}, seed), 0.08f);
             },
         .Takes = 4,
         .File = "cyclops_footstep.wav",
         .IsNoisy = true,
         .Loudness = -20,
         .VolumeVariation = vary,
         .PitchVariation = pitch,
         .Priority = 48,
         .MaxInstances = 12,
         .Carries = steps},
        {.Name = "GroundThud", // the earth under the foot, a moment after it
         .Make =
             [](Seed seed) {
                 // As in Footfall, the sweep starts anywhere in its wave, so thuds that sound at
                 // once don't pile up their lows.
                 Samples sound = Shape(Sweep(0.6f, Glide(150, 68, 0.2f), Between(0, 1, seed + 2)), Burst(0.035f, 0.4f));
                 for (float& sample : sound) sample *= 0.6f;
                 Add(sound,
                     Shape(Pass(Filter::Bandpass, WhiteNoise(0.6f, seed), Glide(950, 210, 0.25f), 0.8f),
                           Burst(0.03f, 0.5f)),
                     2.6f);
                 Add(sound, Dirt(seed + 1), 1.6f, 0.07f);
                 return Finish(Drive(sound, 1.2f), 0.1f);
             },
         .Takes = 4, // a landing plays three at once
         .Loudness = -25,
         .VolumeVariation = vary,
         .PitchVariation = pitch,
         .Priority = 44,
         .MaxInstances = 10,
         .Carries = steps},
        {.Name = "MechHiss", // the dampers let go of their pressure, once the leg has taken the load
         .Make =
             [](Seed seed) {
                 const float seconds = Between(0.26f, 0.4f, seed);
                 // The wait is part of the sound: 0.17 to 0.23 s of silence, near the moment when
                 // Footfall's ankle locks. The layers begin where the silence ends, so this relies
                 // on Add to lengthen the sound.
                 Samples sound = Silence(Between(0.17f, 0.23f, seed + 2));
                 const float at = static_cast<float>(sound.size()) / kRate;
                 Add(sound,
                     Shape(Pass(Filter::Bandpass, WhiteNoise(seconds, seed), Glide(4200, 1500, seconds), 0.8f),
                           Burst(0.03f, seconds)),
                     1, at);
                 Add(sound, Knock(900, seed + 1), 0.05f, at);
                 Add(sound, LegSwing(Between(0.5f, 0.62f, seed + 3), seed + 4), 0.42f, at + 0.1f);
                 return Finish(sound, 0.08f);
             },
         .Takes = 4,
         .Loudness = -28,
         .VolumeVariation = 0.2f,
         .PitchVariation = 0.1f,
         .Priority = 30,
         .MaxInstances = 8,
         .Carries = {10, 120}},
        step("FootstepDirt", {52, 235, 0.1f}, Dirt, 9),
        step("FootstepSand", {50, 220, 0.06f}, Sand, 2.4f),
        step("FootstepMud", {48, 210, 0.05f}, Mud, 3),
        step("FootstepWater", {50, 230, 0.15f}, Water, 1.3f),
        step("FootstepRubble", {54, 255, 0.6f}, Rubble, 1.7f),
        {.Name = "StepOverCrunch",
         .Make = [](Seed seed) { return Finish(Drive(Rubble(seed), 1.5f), 0.06f); },
         .Takes = 2,
         .Loudness = -21,
         .VolumeVariation = 0.1f,
         .PitchVariation = 0.08f,
         .Priority = 45,
         .MaxInstances = 4,
         .Carries = {12, 300}},
        {.Name = "CarCrush", // the roof gives way, then the glass
         .Make =
             [](Seed seed) {
                 // Four layers start 0.02 s apart: the foot, the long ring of the roof, smaller
                 // sheets buckling, and glass made of stones at 2600 to 6000 Hz.
                 Samples sound = Footfall({60, 230, 0.8f}, seed);
                 Add(sound, Strike(0.7f, MetalModes(210, 14, 0.4f, seed + 10)), 0.3f, 0.02f);
                 Add(sound,
                     Scatter(
                         0.5f, 45, [](Seed s) { return Strike(0.12f, MetalModes(Between(350, 900, s), 6, 0.1f, s)); },
                         seed + 11),
                     0.3f, 0.04f);
                 Add(sound,
                     Scatter(
                         0.7f, 90, [](Seed s) { return Stone(Between(2600, 6000, s), s); }, seed + 12),
                     0.25f, 0.06f);
                 return Finish(Drive(sound, 1.4f), 0.1f);
             },
         .Loudness = -16,
         .VolumeVariation = 0.05f,
         .PitchVariation = 0.06f,
         .Priority = 55,
         .MaxInstances = 3,
         .Carries = {18, 500, 0.7f}},
        {.Name = "Stagger", // a foot lands wrong and the frame groans
         .Make =
             [](Seed seed) {
                 Samples sound = Footfall({48, 190, 1.2f}, seed);
                 // The groan slides from 210 to 75 Hz behind a band fixed at 640 Hz, so the frame
                 // keeps its size while the pitch sinks.
                 Add(sound,
                     Shape(Pass(Filter::Bandpass, Buzz(0.7f, Glide(210, 75, 0.5f), 0.95f), 640, 2), Burst(0.08f, 0.6f)),
                     0.8f, 0.05f);
                 Add(sound, Knock(220, seed + 10), 0.25f, 0.3f);
                 return Finish(sound, 0.1f);
             },
         .Loudness = -16,
         .VolumeVariation = 0.05f,
         .PitchVariation = pitch,
         .Priority = 55,
         .MaxInstances = 3,
         .Carries = steps},
        {.Name = "TorsoServo",
         .Make = [](Seed seed) { return Servo(0.8f, 230, 37, 0.5f, seed); },
         .Loop = true,
         .Loudness = -25.5f,
         .Priority = 40,
         .MaxInstances = 4,
         .Carries = {8, 150}},
        {.Name = "CyclopsServo",
         .Make = [](Seed seed) { return Servo(0.9f, 168, 29, 0.7f, seed); },
         .Loop = true,
         .Loudness = -25.5f,
         .Priority = 40,
         .MaxInstances = 4,
         .Carries = {10, 200}},
        {.Name = "VernierThrust",
         .Make = [](Seed seed) { return Thruster(1.1f, seed); },
         .File = "vernier_thrust.wav",
         .IsNoisy = true,
         .Loudness = -17,
         .PitchVariation = 0.02f,
         .Priority = 55,
         .MaxInstances = 8,
         .Carries = {20, 700, 0.7f}},
        {.Name = "VernierIgnite",
         .Make = Ignition,
         .Loudness = -18,
         .PitchVariation = 0.06f,
         .Priority = 54,
         .MaxInstances = 6,
         .Carries = {20, 700, 0.7f}},
        {.Name = "VernierCut",
         .Make = Flameout,
         .Loudness = -23,
         .PitchVariation = 0.06f,
         .Priority = 42,
         .MaxInstances = 6,
         .Carries = {16, 400, 0.7f}},
        {.Name = "ClawGrab",
         .Make =
             [](Seed seed) {
                 // The jaws ring and thud together; the motor joins 0.1 s later and runs down from
                 // 420 to 130 Hz.
                 Samples sound = Strike(0.7f, MetalModes(170, 12, 0.5f, seed));
                 Add(sound, Shape(Pass(Filter::Lowpass, WhiteNoise(0.1f, seed + 1), 1800), Burst(0.002f, 0.08f)), 2.2f);
                 Add(sound, Shape(Buzz(0.4f, Glide(420, 130, 0.3f), 0.8f), Burst(0.1f, 0.3f)), 0.6f, 0.1f);
                 return Finish(Drive(sound, 1.6f), 0.08f);
             },
         .Loudness = -16,
         .PitchVariation = 0.04f,
         .Priority = 58,
         .MaxInstances = 3,
         .Carries = {14, 400, 0.8f}},
    };
}
