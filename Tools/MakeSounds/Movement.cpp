#include "Recipes.h"

#include <cmath>

using namespace Synth;

namespace {

Curve Constant(float value) {
    return [=](float) { return value; };
}

/// Tonnes on concrete: a low body that drops in pitch, the slap of the sole, and the leg's frame ringing.
Samples Thud(float low, float slap, float ring, std::uint32_t seed) {
    Samples sound = Shape(Sweep(0.55f, Glide(low * 2.6f, low, 0.12f)), Burst(0.004f, 0.5f));
    Add(sound, Shape(Pass(Filter::Lowpass, WhiteNoise(0.3f, seed), Glide(2600, 180, 0.16f)), Burst(0.002f, 0.22f)),
        slap);
    Add(sound, Strike(0.45f, MetalModes(low * 4.7f, 7, 0.4f, seed + 1)), ring, 0.006f);
    return Drive(sound, 1.8f);
}

/// What the foot does to the ground: grains thrown about for a while.
Samples Grains(float seconds, float from, float to, float density, std::uint32_t seed) {
    Noise noise(seed);
    Samples sound = Silence(seconds);
    for (float at = 0.004f; at < seconds * 0.8f; at += (0.35f + 0.65f * std::abs(noise())) / density) {
        const float share = at / seconds, pitch = from + (to - from) * std::abs(noise());
        Add(sound,
            Shape(Pass(Filter::Bandpass, WhiteNoise(0.03f, seed + static_cast<std::uint32_t>(at * 9000)), pitch, 2),
                  Burst(0.001f, 0.025f)),
            (1 - share) * (0.5f + 0.5f * noise()), at);
    }
    return sound;
}

Samples Step(const Samples& ground, float groundLevel, float low, std::uint32_t seed) {
    Samples sound = Thud(low, 0.35f, 0.05f, seed);
    Add(sound, ground, groundLevel);
    return Finish(sound, 0.9f, 0.08f);
}

/// An electric drive under load: motor whine, gear mesh and the bearings' noise.
Samples Servo(float seconds, float whine, float mesh, float rough, std::uint32_t seed) {
    const float overlap = 0.12f, length = seconds + overlap;
    const Curve pitch = [=](float t) { return whine * (1 + 0.006f * std::sin(41 * t) + 0.004f * std::sin(23 * t)); };
    Samples sound = Shape(Buzz(length, pitch, 0.55f), Constant(0.5f));
    Add(sound, Pass(Filter::Bandpass, Buzz(length, Constant(mesh), 0.9f), mesh * 6, 1.4f), 0.7f);
    Add(sound, Pass(Filter::Bandpass, WhiteNoise(length, seed), whine * 2.1f, 3), rough);
    return FinishLoop(MakeLoop(Pass(Filter::Lowpass, sound, 5200), overlap), 0.6f);
}

Samples Thruster(float seconds) {
    const float overlap = 0.2f, length = seconds + overlap;
    Samples roar = Pass(Filter::Lowpass, WhiteNoise(length, 41), 900, 0.8f);
    Add(roar, Pass(Filter::Bandpass, WhiteNoise(length, 42), 2600, 0.8f), 0.35f);
    roar = Shape(roar, [](float t) {
        return 1 + 0.18f * std::sin(2 * 3.14159f * 31 * t) + 0.1f * std::sin(2 * 3.14159f * 47 * t);
    });
    Add(roar, Sweep(length, Constant(58)), 0.35f);
    return FinishLoop(MakeLoop(Drive(roar, 2.2f), overlap), 0.85f);
}

} // namespace

std::vector<Recipe> MovementRecipes() {
    const float steps = 0.12f;
    return {
        {"MechFootstep", [] { return Finish(Thud(46, 0.5f, 0.11f, 11), 0.9f, 0.08f); }, "", false, "SFX", 0.56f, steps,
         0.05f, 45, 12, 10, 350},
        {"CyclopsFootstep", [] { return Finish(Thud(39, 0.55f, 0.2f, 12), 0.92f, 0.08f); }, "cyclops_footstep.wav",
         false, "SFX", 0.56f, steps, 0.05f, 48, 12, 12, 450},
        {"GroundThud",
         [] {
             Samples sound = Shape(Sweep(0.8f, Glide(70, 27, 0.2f)), Burst(0.006f, 0.8f));
             Add(sound, Shape(Pass(Filter::Lowpass, WhiteNoise(0.7f, 13), Glide(500, 60, 0.3f)), Burst(0.01f, 0.6f)),
                 0.6f);
             return Finish(Drive(sound, 1.6f), 0.9f, 0.1f);
         },
         "", false, "SFX", 0.56f, steps, 0.04f, 44, 10, 14, 450},
        {"MechHiss",
         [] {
             Samples sound = Shape(Pass(Filter::Bandpass, WhiteNoise(0.5f, 14), Glide(5200, 2400, 0.3f), 0.9f),
                                   Burst(0.05f, 0.45f));
             Add(sound, Shape(Pass(Filter::Highpass, WhiteNoise(0.06f, 15), 3000), Burst(0.002f, 0.05f)), 0.5f);
             return Finish(sound, 0.5f, 0.08f);
         },
         "", false, "SFX", 0.25f, 0.2f, 0.12f, 30, 8, 6, 90},
        {"FootstepDirt", [] { return Step(Grains(0.4f, 400, 1800, 130, 21), 0.9f, 44, 21); }, "", false, "SFX", 0.6f,
         steps, 0.06f, 45, 12, 10, 320},
        {"FootstepSand",
         [] {
             return Step(
                 Shape(Pass(Filter::Bandpass, WhiteNoise(0.5f, 22), Glide(3600, 900, 0.3f), 0.7f), Burst(0.03f, 0.4f)),
                 0.9f, 42, 22);
         },
         "", false, "SFX", 0.53f, steps, 0.06f, 45, 12, 8, 260},
        {"FootstepMud",
         [] {
             Samples mud = Shape(Pass(
                                     Filter::Bandpass, WhiteNoise(0.5f, 23),
                                     [](float t) { return 300 + 900 * t + 500 * std::sin(50 * t); }, 3),
                                 Burst(0.04f, 0.45f));
             Add(mud, Shape(Sweep(0.18f, Glide(160, 420, 0.15f)), Burst(0.02f, 0.15f)), 0.4f, 0.3f);
             return Step(mud, 1.1f, 41, 23);
         },
         "", false, "SFX", 0.56f, steps, 0.06f, 45, 12, 8, 260},
        {"FootstepWater",
         [] {
             Samples splash =
                 Shape(Pass(Filter::Highpass, WhiteNoise(0.6f, 24), Glide(900, 3200, 0.4f)), Burst(0.03f, 0.55f));
             Add(splash, Grains(0.6f, 900, 3600, 90, 25), 0.8f);
             return Step(splash, 0.8f, 43, 24);
         },
         "", false, "SFX", 0.56f, steps, 0.06f, 45, 12, 10, 320},
        {"FootstepRubble",
         [] {
             Samples stones = Grains(0.55f, 700, 4200, 110, 26);
             Add(stones, Strike(0.3f, MetalModes(310, 5, 0.12f, 27)), 0.2f, 0.05f);
             return Step(stones, 1.2f, 45, 26);
         },
         "", false, "SFX", 0.6f, steps, 0.06f, 45, 12, 10, 350},
        {"StepOverCrunch", [] { return Finish(Drive(Grains(0.5f, 500, 3000, 150, 28), 2), 0.85f, 0.06f); }, "", false,
         "SFX", 0.49f, 0.1f, 0.08f, 45, 4, 8, 200},
        {"CarCrush",
         [] {
             Samples sound = Thud(60, 0.8f, 0.1f, 29);
             Add(sound, Strike(0.8f, MetalModes(210, 12, 0.5f, 30)), 0.22f, 0.02f);
             Add(sound, Grains(0.8f, 1800, 7000, 140, 31), 0.8f, 0.05f);
             return Finish(Drive(sound, 2), 0.92f, 0.1f);
         },
         "", false, "SFX", 0.6f, 0.05f, 0.06f, 55, 3, 12, 350},
        {"Stagger",
         [] {
             Samples sound = Thud(40, 0.6f, 0.16f, 32);
             Add(sound,
                 Shape(Pass(Filter::Bandpass, Buzz(0.7f, Glide(240, 90, 0.5f), 0.9f), 900, 2), Burst(0.08f, 0.6f)),
                 0.5f, 0.04f);
             return Finish(sound, 0.9f, 0.1f);
         },
         "", false, "SFX", 0.63f, 0.05f, 0.05f, 55, 3, 10, 300},
        {"TorsoServo", [] { return Servo(0.8f, 230, 37, 0.5f, 33); }, "torso_servo_loop.wav", true, "SFX", 0.28f, 0, 0,
         40, 4, 6, 120},
        {"CyclopsServo", [] { return Servo(0.9f, 168, 29, 0.8f, 34); }, "cyclops_servo_loop.wav", true, "SFX", 0.35f, 0,
         0, 40, 4, 8, 160},
        {"VernierThrust", [] { return Thruster(1.1f); }, "vernier_thrust.wav", false, "SFX", 0.6f, 0, 0.02f, 55, 8, 14,
         500},
        {"ClawGrab",
         [] {
             Samples sound = Strike(0.7f, MetalModes(170, 12, 0.55f, 35));
             Add(sound, Shape(Pass(Filter::Lowpass, WhiteNoise(0.1f, 36), 1800), Burst(0.002f, 0.08f)), 2.2f);
             Add(sound, Shape(Buzz(0.4f, Glide(420, 130, 0.3f), 0.8f), Burst(0.1f, 0.3f)), 0.6f, 0.1f);
             return Finish(Drive(sound, 1.6f), 0.9f, 0.08f);
         },
         "", false, "SFX", 0.63f, 0, 0.04f, 58, 3, 10, 300},
    };
}
