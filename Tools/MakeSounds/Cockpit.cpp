#include "Recipes.h"

#include <cmath>

using namespace Synth;

namespace {

Curve Constant(float value) {
    return [=](float) { return value; };
}

/// A panel tone with soft edges.
Samples Beep(float frequency, float seconds, float shape = 0.35f) {
    return Shape(Buzz(seconds, Constant(frequency), shape), [=](float t) {
        return std::min({1.0f, t / 0.004f, (seconds - t) / 0.012f});
    });
}

Samples Click(float frequency, float seconds, std::uint32_t seed) {
    Samples sound = Strike(seconds, {{frequency, 1, seconds}, {frequency * 2.76f, 0.5f, seconds * 0.5f}});
    Add(sound, Shape(Pass(Filter::Highpass, WhiteNoise(0.006f, seed), 2500), Burst(0.0003f, 0.004f)), 0.8f);
    return sound;
}

Samples Alarm(std::initializer_list<float> tones, float each, float gap) {
    Samples sound;
    float at = 0;
    for (const float tone : tones) {
        Add(sound, Beep(tone, each, 0.6f), 1, at);
        at += each + gap;
    }
    return Finish(Drive(sound, 1.3f), 0.7f, 0.01f);
}

/// The reactor's voice: hum of the fields, slow beating, coolant in the pipes.
Samples Hum() {
    const float overlap = 0.3f, length = 1.2f + overlap;
    Samples sound = Buzz(length, Constant(50), 0.72f);
    Add(sound, Buzz(length, Constant(75), 0.6f), 0.5f);
    Add(sound, Pass(Filter::Bandpass, WhiteNoise(length, 201), 420, 1.5f), 0.35f);
    return FinishLoop(MakeLoop(Pass(Filter::Lowpass, sound, 1400), overlap), 0.6f);
}

Samples Rise(float from, float to, float seconds, std::uint32_t seed) {
    Samples sound = Buzz(
        seconds, [=](float t) { return from * std::pow(to / from, t / seconds); }, 0.7f);
    Add(sound,
        Pass(
            Filter::Bandpass, WhiteNoise(seconds, seed),
            [=](float t) { return 6 * from * std::pow(to / from, t / seconds); }, 2),
        0.6f);
    return Shape(sound, [=](float t) { return std::min(1.0f, t / 0.1f) * std::min(1.0f, (seconds - t) / 0.15f); });
}

Samples Relay(std::uint32_t seed) {
    Samples sound = Click(820, 0.06f, seed);
    Add(sound, Click(510, 0.09f, seed + 1), 0.9f, 0.028f);
    return sound;
}

Samples Hatch(bool opens) {
    Samples sound = Relay(231);
    const Curve motor = opens ? Glide(90, 210, 0.4f) : Glide(210, 110, 0.5f);
    Add(sound,
        Shape(Pass(Filter::Bandpass, Buzz(0.8f, motor, 0.9f), 1000, 1.2f),
              [](float t) {
                  return std::min({1.0f, t / 0.05f, (0.8f - t) / 0.08f});
              }),
        0.6f, 0.08f);
    Add(sound, Shape(Pass(Filter::Highpass, WhiteNoise(0.4f, 232), 2600), Burst(0.03f, 0.35f)), 0.4f,
        opens ? 0.02f : 0.75f);
    Add(sound, Strike(0.5f, MetalModes(95, 9, 0.4f, 233)), 0.5f, opens ? 0.86f : 0.82f);
    return Finish(Drive(sound, 1.4f), 0.85f, 0.08f);
}

} // namespace

std::vector<Recipe> CockpitRecipes() {
    return {
        {"ReactorHum", Hum, "reactor_hum_loop.wav", true, "SFX", 0.2f, 0, 0, 75, 1},
        {"HeatWarning",
         [] {
             return Alarm({740, 740}, 0.16f, 0.09f);
         },
         "", false, "SFX", 0.43f, 0, 0, 92, 1},
        {"HeatDanger",
         [] {
             return Alarm({980, 740, 980, 740}, 0.13f, 0.02f);
         },
         "", false, "SFX", 0.58f, 0, 0, 94, 1},
        {"OverrideAlarm",
         [] {
             Samples sound = Buzz(
                 0.9f, [](float t) { return t < 0.45f ? 520 + 700 * t : 835 - 700 * (t - 0.45f); }, 0.8f);
             return FinishLoop(MakeLoop(Drive(Pass(Filter::Bandpass, sound, 1100, 0.8f), 1.6f), 0.05f), 0.75f);
         },
         "override_alarm_loop.wav", true, "SFX", 0.43f, 0, 0, 95, 1},
        {"ReactorTrip",
         [] {
             Samples sound = Relay(202);
             Add(sound, Shape(Sweep(0.7f, Glide(120, 28, 0.5f)), Burst(0.004f, 0.7f)), 1.3f, 0.03f);
             Add(sound, Strike(0.6f, MetalModes(130, 8, 0.5f, 203)), 0.4f, 0.03f);
             return Finish(Drive(sound, 1.7f), 0.9f, 0.1f);
         },
         "", false, "SFX", 0.68f, 0, 0, 93, 1},
        {"Shutdown", [] { return Finish(Rise(420, 32, 1.3f, 204), 0.75f, 0.2f); }, "", false, "SFX", 0.5f, 0, 0, 90, 1},
        {"Startup",
         [] {
             Samples sound = Rise(38, 190, 1.1f, 205);
             Add(sound, Strike(0.4f, MetalModes(88, 7, 0.35f, 206)), 0.6f, 0.95f);
             return Finish(sound, 0.85f, 0.1f);
         },
         "", false, "SFX", 0.58f, 0, 0, 90, 1},
        {"ReactorSpoolUp", [] { return Finish(Rise(26, 340, 1.4f, 207), 0.8f, 0.1f); }, "", false, "SFX", 0.54f, 0, 0,
         90, 1},
        {"RelayClick", [] { return Finish(Relay(208), 0.8f); }, "", false, "SFX", 0.5f, 0.05f, 0.05f, 85, 3},
        {"LampTest",
         [] {
             Samples sound;
             for (int i = 0; i < 6; ++i)
                 Add(sound, Click(1500 + 140 * static_cast<float>(i), 0.05f, 209 + static_cast<std::uint32_t>(i)), 0.8f,
                     0.085f * static_cast<float>(i));
             Add(sound, Beep(1250, 0.18f), 0.5f, 0.56f);
             return Finish(sound, 0.6f);
         },
         "", false, "SFX", 0.43f, 0, 0, 85, 1},
        {"SystemsOnline",
         [] {
             Samples sound = Beep(523, 0.14f);
             Add(sound, Beep(784, 0.14f), 1, 0.15f);
             Add(sound, Beep(1047, 0.34f), 1, 0.3f);
             return Finish(sound, 0.6f, 0.06f);
         },
         "", false, "SFX", 0.47f, 0, 0, 92, 1},
        {"CoolantFlush",
         [] {
             Samples sound = Shape(Pass(Filter::Bandpass, WhiteNoise(1.3f, 220), Glide(5200, 1100, 0.9f), 0.8f),
                                   [](float t) { return std::min(1.0f, t / 0.05f) * std::exp(-2.2f * t); });
             Add(sound, Relay(221), 0.5f);
             return Finish(sound, 0.8f, 0.15f);
         },
         "", false, "SFX", 0.54f, 0, 0, 84, 2},
        {"CabinRumble",
         [] {
             Samples sound = Pass(Filter::Lowpass, WhiteNoise(0.9f, 222), 140, 1.2f);
             Add(sound,
                 Shape(Pass(Filter::Bandpass, WhiteNoise(0.9f, 223), 1700, 4),
                       [](float t) { return 0.5f + 0.5f * std::sin(130 * t); }),
                 0.08f);
             return Finish(Drive(Shape(sound, Burst(0.03f, 0.9f)), 3), 0.85f, 0.15f);
         },
         "", false, "SFX", 0.5f, 0, 0.05f, 70, 3},
        {"CabinAmbience",
         [] {
             const float overlap = 0.3f, length = 1.15f + overlap;
             Samples sound = Pass(Filter::Lowpass, WhiteNoise(length, 224), 380, 0.7f);
             Add(sound, Buzz(length, Constant(100), 0.4f), 0.05f);
             Add(sound, Pass(Filter::Bandpass, WhiteNoise(length, 225), 2300, 1), 0.12f);
             return FinishLoop(MakeLoop(sound, overlap), 0.5f);
         },
         "cabin_ambience_loop.wav", true, "Ambience", 0.22f, 0, 0, 60, 1},
        {"MonoEyeServo",
         [] {
             const float overlap = 0.08f, length = 0.45f + overlap;
             Samples sound = Buzz(length, Constant(620), 0.5f);
             Add(sound, Pass(Filter::Bandpass, WhiteNoise(length, 226), 2600, 4), 0.3f);
             return FinishLoop(MakeLoop(sound, overlap), 0.5f);
         },
         "mono_eye_servo_loop.wav", true, "SFX", 0.18f, 0, 0, 60, 1},
        {"MonoEyeSnap",
         [] {
             Samples sound = Shape(Buzz(0.3f, Glide(300, 1150, 0.09f), 0.5f), Burst(0.004f, 0.28f));
             Add(sound, Click(1900, 0.08f, 227), 0.7f, 0.08f);
             return Finish(sound, 0.7f, 0.05f);
         },
         "", false, "SFX", 0.43f, 0.05f, 0.03f, 55, 4, 8, 220},
        {"CameraLost",
         [] {
             Samples sound = Shape(Pass(Filter::Highpass, WhiteNoise(0.7f, 228), 1400), [](float t) {
                 return std::exp(-5 * t) * (std::sin(210 * t) > -0.2f ? 1.0f : 0.15f);
             });
             Add(sound, Shape(Buzz(0.5f, Glide(1600, 90, 0.3f), 0.8f), Burst(0.002f, 0.45f)), 0.5f);
             return Finish(sound, 0.75f, 0.08f);
         },
         "", false, "SFX", 0.5f, 0, 0.03f, 82, 2},
        {"CameraStatic",
         [] {
             const float overlap = 0.1f, length = 0.8f + overlap;
             Noise crackle(229);
             Samples sound = Pass(Filter::Highpass, WhiteNoise(length, 230), 1800);
             for (float& sample : sound) sample *= crackle() > 0.9f ? 1.6f : 0.6f;
             return FinishLoop(MakeLoop(sound, overlap), 0.6f);
         },
         "camera_static_loop.wav", true, "SFX", 0.22f, 0, 0, 66, 1},
        {"HatchOpen", [] { return Hatch(true); }, "", false, "SFX", 0.58f, 0, 0, 86, 1},
        {"HatchClose", [] { return Hatch(false); }, "", false, "SFX", 0.58f, 0, 0, 86, 1},
        {"RadioBlip",
         [] {
             Samples sound = Beep(1320, 0.06f);
             Add(sound, Beep(1760, 0.08f), 1, 0.07f);
             Add(sound, Shape(Pass(Filter::Bandpass, WhiteNoise(0.2f, 234), 2000, 1), Burst(0.01f, 0.15f)), 0.25f,
                 0.02f);
             return Finish(sound, 0.6f);
         },
         "radio_blip.wav", false, "UI", 0.6f, 0, 0, 88, 2},
        {"ClassicUnlock",
         [] {
             Samples sound;
             const float notes[] = {392, 523, 659, 784, 1047};
             for (int i = 0; i < 5; ++i)
                 Add(sound, Shape(Buzz(0.5f, Constant(notes[i]), 0.5f), Burst(0.004f, 0.45f)), 0.8f,
                     0.11f * static_cast<float>(i));
             return Finish(Echoes(sound, 0.4f, 0.06f, 0.2f, 235), 0.75f, 0.1f);
         },
         "", false, "UI", 0.75f, 0, 0, 95, 1},
        {"StudioSting",
         [] {
             Samples sound = Shape(Sweep(2.2f, Glide(82, 41, 0.6f)), Burst(0.02f, 2.2f));
             for (const float note : {165.0f, 247.0f, 330.0f, 494.0f})
                 Add(sound,
                     Shape(Buzz(2.2f, Constant(note), 0.45f),
                           [](float t) { return std::min(1.0f, t / 0.25f) * std::exp(-1.8f * t); }),
                     0.22f);
             Add(sound, Strike(1.8f, MetalModes(220, 12, 1.6f, 236)), 0.1f, 0.02f);
             return Finish(sound, 0.8f, 0.4f);
         },
         "", false, "Music", 0.8f, 0, 0, 95, 1},
        {"MenuClick", [] { return Finish(Click(1150, 0.07f, 237), 0.6f); }, "", false, "UI", 0.55f, 0, 0.02f, 90, 3},
        {"MenuTick", [] { return Finish(Click(2100, 0.035f, 238), 0.5f); }, "", false, "UI", 0.35f, 0, 0.03f, 85, 3},
    };
}
