#include "Recipes.h"

#include <cmath>

using namespace Synth;

namespace {

struct Gun {
    float Low;     ///< Pitch of the body that the charge shakes.
    float Crack;   ///< Level of the muzzle's crack.
    float Seconds; ///< Until the blast itself is over.
    float Tail;    ///< Seconds that the country answers.
    float Metal;   ///< Level of the breech.
    std::uint32_t Seed;
};

Samples Fire(const Gun& gun) {
    // The shock first, then the burning charge, then the mass of the barrel running back.
    Samples sound = Shape(Pass(Filter::Highpass, WhiteNoise(0.05f, gun.Seed), 1200), Burst(0.0006f, 0.03f));
    sound = Shape(sound, [&](float) { return gun.Crack; });
    Add(sound,
        Shape(Pass(Filter::Lowpass, WhiteNoise(gun.Seconds, gun.Seed + 1), Glide(5500, 160, gun.Seconds * 0.5f)),
              Burst(0.001f, gun.Seconds)),
        1.5f);
    Add(sound, Shape(Sweep(gun.Seconds, Glide(gun.Low * 4, gun.Low, 0.08f)), Burst(0.002f, gun.Seconds)), 1.1f);
    Add(sound, Strike(0.25f, MetalModes(gun.Low * 9, 8, 0.2f, gun.Seed + 2)), gun.Metal, 0.03f);
    sound = Drive(sound, 2.6f);
    if (gun.Tail > 0) sound = Echoes(sound, gun.Tail, 0.045f, 0.4f, gun.Seed + 3);
    return Finish(sound, 0.92f, 0.25f * gun.Tail + 0.03f);
}

/// A beam weapon: capacitors let go, then the air closes behind the beam.
Samples Zap(float from, float to, float seconds, std::uint32_t seed) {
    Samples sound = Shape(Buzz(seconds, Glide(from, to, seconds * 0.5f), 0.85f), Burst(0.004f, seconds));
    Add(sound,
        Shape(Pass(Filter::Bandpass, WhiteNoise(seconds, seed), Glide(from * 3, to * 4, seconds), 2),
              Burst(0.002f, seconds * 0.7f)),
        0.9f);
    Add(sound, Shape(Sweep(0.25f, Glide(260, 55, 0.08f)), Burst(0.002f, 0.22f)), 0.8f);
    return Finish(Drive(sound, 1.8f), 0.85f, 0.05f);
}

Samples Sizzle(float seconds, float tone, std::uint32_t seed) {
    Noise noise(seed);
    Samples sound = Shape(Pass(Filter::Highpass, WhiteNoise(seconds, seed), tone), Burst(0.01f, seconds));
    for (float at = 0; at < seconds * 0.7f; at += 0.006f + 0.016f * std::abs(noise()))
        Add(sound,
            Shape(Pass(Filter::Bandpass, WhiteNoise(0.01f, seed + static_cast<std::uint32_t>(at * 5000) + 1),
                       tone * 1.4f, 3),
                  Burst(0.0005f, 0.008f)),
            1.6f * std::abs(noise()), at);
    return Finish(sound, 0.7f, 0.05f);
}

Samples Clang(float low, float ring, float blast, std::uint32_t seed) {
    Samples sound = Strike(ring + 0.1f, MetalModes(low, 14, ring, seed));
    Add(sound, Shape(Pass(Filter::Lowpass, WhiteNoise(0.3f, seed + 1), Glide(7000, 250, 0.1f)), Burst(0.0008f, 0.2f)),
        blast);
    Add(sound, Shape(Sweep(0.3f, Glide(low, low * 0.3f, 0.1f)), Burst(0.002f, 0.25f)), blast * 0.8f);
    return Finish(Drive(sound, 1.9f), 0.9f, 0.08f);
}

Samples BeamLoop() {
    const float overlap = 0.1f, length = 0.7f + overlap;
    Samples sound = Buzz(
        length, [](float t) { return 118 + 2 * std::sin(90 * t); }, 0.93f);
    Add(sound, Pass(Filter::Bandpass, WhiteNoise(length, 61), 3400, 2), 0.6f);
    sound = Shape(sound, [](float t) { return 1 + 0.25f * std::sin(2 * 3.14159f * 60 * t); });
    return FinishLoop(MakeLoop(Pass(Filter::Highpass, Drive(sound, 1.6f), 140), overlap), 0.7f);
}

} // namespace

std::vector<Recipe> WeaponRecipes() {
    const auto gun = [](Gun g) { return [=] { return Fire(g); }; };
    const float vary = 0.05f, pitch = 0.04f;
    return {
        {"CannonFire", gun({36, 1.6f, 0.55f, 0.85f, 0.3f, 101}), "", false, "SFX", 0.4f, vary, pitch, 70, 10, 25, 3000},
        {"LaserFire", [] { return Zap(1500, 220, 0.5f, 102); }, "", false, "SFX", 0.39f, vary, pitch, 66, 10, 18, 1500},
        {"LaserBeam", BeamLoop, "laser_beam_loop.wav", true, "SFX", 0.25f, 0, 0, 62, 8, 12, 600},
        {"MachineGunFire", gun({95, 1.4f, 0.14f, 0.22f, 0.5f, 103}), "", false, "SFX", 0.34f, 0.1f, 0.06f, 52, 8, 14,
         900},
        {"RotaryCannonFire", gun({78, 1.5f, 0.16f, 0.2f, 0.45f, 104}), "", false, "SFX", 0.36f, 0.1f, 0.05f, 54, 8, 16,
         1200},
        {"RevolverCannonFire", gun({52, 1.7f, 0.32f, 0.5f, 0.6f, 105}), "", false, "SFX", 0.45f, vary, pitch, 66, 8, 20,
         2000},
        {"TankGunFire", gun({44, 1.8f, 0.42f, 0.75f, 0.25f, 106}), "", false, "SFX", 0.47f, vary, pitch, 66, 6, 22,
         2400},
        {"TurretCannonFire", gun({58, 1.6f, 0.3f, 0.5f, 0.5f, 107}), "", false, "SFX", 0.47f, vary, pitch, 62, 6, 18,
         1800},
        {"LightGunFire", gun({120, 1.3f, 0.1f, 0.18f, 0.4f, 108}), "", false, "SFX", 0.28f, 0.1f, 0.06f, 46, 6, 10,
         700},
        {"HeadGunsFire", gun({170, 1.2f, 0.06f, 0.12f, 0.35f, 109}), "", false, "SFX", 0.22f, 0.1f, 0.06f, 44, 6, 10,
         700},
        {"CrackerFire", // thrown by hand: the arm swings, the charge rattles out of its fingers
         [] {
             Samples sound =
                 Shape(Pass(Filter::Bandpass, WhiteNoise(0.4f, 110), Glide(1600, 300, 0.2f), 1.2f), Burst(0.06f, 0.3f));
             Add(sound, Strike(0.2f, MetalModes(320, 7, 0.12f, 116)), 0.5f, 0.08f);
             return Finish(sound, 0.8f, 0.06f);
         },
         "", false, "SFX", 0.4f, vary, pitch, 56, 4, 10, 250},
        {"BeamBladeFire",
         [] {
             const Curve swing = [](float t) { return std::exp(-30 * (t - 0.26f) * (t - 0.26f)); };
             Samples sound = Shape(Buzz(
                                       0.6f, [=](float t) { return 105 + 75 * swing(t); }, 0.9f),
                                   [=](float t) { return std::min(1.0f, t / 0.04f) * (0.25f + swing(t)); });
             Add(sound, Shape(Pass(Filter::Highpass, WhiteNoise(0.6f, 117), 2600), swing), 0.3f);
             return Finish(Drive(sound, 1.4f), 0.8f, 0.15f);
         },
         "", false, "SFX", 0.43f, vary, pitch, 60, 4, 10, 300},
        {"HeatAxeFire",
         [] {
             Samples sound =
                 Shape(Pass(
                           Filter::Bandpass, WhiteNoise(0.6f, 111),
                           [](float t) { return 300 + 2600 * std::exp(-40 * (t - 0.24f) * (t - 0.24f)); }, 1.2f),
                       [](float t) { return std::exp(-30 * (t - 0.26f) * (t - 0.26f)); });
             Add(sound,
                 Shape(Buzz(
                           0.6f, [](float t) { return 70 + 60 * t; }, 0.9f),
                       [](float t) { return std::exp(-18 * (t - 0.28f) * (t - 0.28f)); }),
                 0.35f);
             return Finish(sound, 0.8f, 0.06f);
         },
         "", false, "SFX", 0.47f, vary, pitch, 60, 4, 10, 300},
        {"HeatAxeIgnite",
         [] {
             Samples sound = Shape(Pass(Filter::Bandpass, WhiteNoise(0.8f, 112), Glide(600, 3400, 0.4f), 1.5f),
                                   [](float t) { return std::min(1.0f, t / 0.12f) * std::exp(-2.5f * t); });
             Add(sound,
                 Shape(Buzz(0.8f, Glide(45, 96, 0.3f), 0.92f),
                       [](float t) { return std::min(1.0f, t / 0.2f) * std::exp(-2 * t); }),
                 0.5f);
             return Finish(Drive(sound, 1.7f), 0.8f, 0.15f);
         },
         "heat_axe_ignite.wav", false, "SFX", 0.45f, 0, 0.03f, 60, 4, 10, 250},
        {"PowerClawFire",
         [] {
             Samples sound = Shape(Buzz(0.45f, Glide(90, 480, 0.25f), 0.8f), Burst(0.03f, 0.4f));
             Add(sound, Strike(0.4f, MetalModes(260, 9, 0.25f, 113)), 0.8f, 0.16f);
             return Finish(Drive(sound, 1.5f), 0.85f, 0.06f);
         },
         "", false, "SFX", 0.47f, vary, pitch, 60, 4, 10, 260},
        {"StunBatonFire",
         [] {
             Samples sound = Sizzle(0.5f, 1800, 114);
             Add(sound,
                 Shape(Buzz(
                           0.5f, [](float) { return 100.0f; }, 0.96f),
                       Burst(0.004f, 0.4f)),
                 0.35f);
             return Finish(Drive(sound, 2), 0.85f, 0.05f);
         },
         "", false, "SFX", 0.47f, vary, pitch, 60, 4, 10, 260},
        {"ShieldBash", [] { return Clang(74, 0.9f, 3.2f, 115); }, "", false, "SFX", 0.45f, vary, pitch, 66, 4, 14, 450},
        {"ImpactShellArmor", [] { return Clang(142, 0.7f, 2.6f, 121); }, "", false, "SFX", 0.45f, 0.1f, 0.08f, 56, 10,
         14, 900},
        {"ImpactShellGround",
         [] {
             Samples sound =
                 Shape(Pass(Filter::Lowpass, WhiteNoise(0.8f, 122), Glide(3800, 130, 0.25f)), Burst(0.002f, 0.7f));
             Add(sound, Shape(Sweep(0.5f, Glide(150, 34, 0.1f)), Burst(0.002f, 0.45f)), 0.9f);
             return Finish(Drive(sound, 2.4f), 0.9f, 0.12f);
         },
         "", false, "SFX", 0.43f, 0.1f, 0.08f, 52, 10, 14, 900},
        {"LaserBurnArmor", [] { return Sizzle(0.28f, 3200, 123); }, "", false, "SFX", 0.34f, 0.1f, 0.08f, 44, 6, 10,
         300},
        {"LaserBurnGround", [] { return Sizzle(0.3f, 1500, 124); }, "", false, "SFX", 0.28f, 0.1f, 0.08f, 42, 6, 8,
         250},
        {"HitOnYou",
         [] {
             Samples sound = Clang(58, 0.8f, 3.4f, 125);
             Add(sound, Strike(0.3f, MetalModes(900, 8, 0.2f, 126)), 0.05f, 0.05f);
             return Finish(sound, 0.93f, 0.08f);
         },
         "", false, "SFX", 0.47f, 0.05f, 0.06f, 90, 4},
        {"BurnOnYou", [] { return Sizzle(0.4f, 900, 127); }, "", false, "SFX", 0.45f, 0.1f, 0.06f, 80, 3},
        {"UnitHit", [] { return Clang(230, 0.4f, 1.8f, 128); }, "", false, "SFX", 0.45f, 0.1f, 0.08f, 50, 6, 10, 500},
        {"UnitWreck",
         [] {
             Samples sound = Fire({32, 1.2f, 0.7f, 0.5f, 0.3f, 129});
             Add(sound, Strike(0.8f, MetalModes(120, 12, 0.6f, 130)), 0.12f, 0.12f);
             return Finish(sound, 0.93f, 0.15f);
         },
         "", false, "SFX", 0.47f, 0.05f, 0.06f, 64, 4, 20, 1500},
    };
}
