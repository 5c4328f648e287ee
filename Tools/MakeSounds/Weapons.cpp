#include "Recipes.h"

#include <cmath>

using namespace Synth;

namespace {

struct Gun {
    float Low;     ///< Pitch of the body that the charge shakes.
    float Bark;    ///< Pitch of the muzzle's voice: what carries far and what small loudspeakers keep.
    float Crack;   ///< Level of the shock in front of it.
    float Seconds; ///< Until the blast itself is over.
    float Tail;    ///< Seconds that the country answers.
    float Metal;   ///< Level of the breech.
};

Samples Fire(const Gun& gun, Seed seed) {
    // The shock first, then the burning charge, then the mass of the barrel running back.
    Samples sound = Shape(Pass(Filter::Highpass, WhiteNoise(0.05f, seed), 1200), Burst(0.0006f, 0.03f));
    sound = Shape(sound, [&](float) { return gun.Crack; });
    Add(sound,
        Shape(Pass(Filter::Lowpass, WhiteNoise(gun.Seconds, seed + 1), Glide(6500, 260, gun.Seconds * 0.5f)),
              Burst(0.001f, gun.Seconds)),
        1.2f);
    Add(sound,
        Shape(Pass(Filter::Bandpass, WhiteNoise(gun.Seconds, seed + 2), Glide(gun.Bark * 2.2f, gun.Bark, 0.05f), 1.4f),
              Burst(0.0015f, gun.Seconds * 0.8f)),
        3.2f);
    Add(sound, Shape(Sweep(gun.Seconds, Glide(gun.Low * 4, gun.Low, 0.08f)), Burst(0.002f, gun.Seconds * 0.7f)), 0.8f);
    sound = Drive(sound, 3.5f);
    Add(sound, Strike(0.25f, MetalModes(gun.Bark * 1.3f, 9, 0.18f, seed + 3)), 0.22f * gun.Metal,
        gun.Seconds * Between(0.3f, 0.36f, seed));
    sound = Echoes(sound, gun.Tail, 0.045f, 0.85f, seed + 4);
    return Finish(Drive(sound, 1.5f), 0.25f * gun.Tail + 0.03f);
}

/// A beam weapon: capacitors let go, then the air closes behind the beam.
Samples Zap(float from, float to, float seconds, Seed seed) {
    Samples sound = Shape(Buzz(seconds, Glide(from, to, seconds * 0.5f), 0.85f), Burst(0.004f, seconds));
    Add(sound,
        Shape(Pass(Filter::Bandpass, WhiteNoise(seconds, seed), Glide(from * 3, to * 4, seconds), 2),
              Burst(0.002f, seconds * 0.7f)),
        0.9f);
    Add(sound, Shape(Sweep(0.25f, Glide(260, 70, 0.08f)), Burst(0.002f, 0.22f)), 0.8f);
    return Finish(Drive(sound, 1.8f), 0.05f);
}

Samples Sizzle(float seconds, float tone, Seed seed) {
    Samples sound = Shape(Pass(Filter::Bandpass, WhiteNoise(seconds, seed), tone, 0.6f), Burst(0.01f, seconds));
    const auto spark = [=](Seed s) {
        return Shape(Pass(Filter::Bandpass, WhiteNoise(0.012f, s), tone * Between(0.5f, 1.8f, s), 3),
                     Burst(0.0005f, 0.01f));
    };
    return Finish(Add(sound, Scatter(seconds, 90, spark, seed + 1), 2.5f), 0.05f);
}

/// Something heavy meets a hull: the blow, the plates, and what was loose on them.
Samples Clang(float low, float ring, float blast, Seed seed) {
    Samples sound = Strike(ring + 0.1f, MetalModes(low * Between(0.94f, 1.06f, seed), 16, ring, seed));
    Add(sound, Shape(Pass(Filter::Lowpass, WhiteNoise(0.3f, seed + 1), Glide(7000, 350, 0.1f)), Burst(0.0008f, 0.2f)),
        blast);
    Add(sound, Shape(Sweep(0.3f, Glide(low * 1.4f, low * 0.5f, 0.1f)), Burst(0.002f, 0.22f)), blast * 0.5f);
    Add(sound,
        Scatter(
            0.3f, 30, [=](Seed s) { return Strike(0.06f, MetalModes(low * Between(6, 14, s), 4, 0.05f, s)); },
            seed + 2),
        0.25f, 0.08f);
    return Finish(Drive(sound, 3), 0.08f);
}

/// The ground is thrown up and comes down again.
Samples ThrownEarth(Seed seed) {
    Samples sound = Shape(Pass(Filter::Lowpass, WhiteNoise(0.7f, seed), Glide(4800, 260, 0.25f)), Burst(0.002f, 0.6f));
    Add(sound, Shape(Sweep(0.4f, Glide(170, 52, 0.1f)), Burst(0.002f, 0.35f)), 0.6f);
    const auto clod = [](Seed s) {
        return Shape(Pass(Filter::Bandpass, WhiteNoise(0.03f, s), Between(300, 1600, s), 2), Burst(0.001f, 0.03f));
    };
    sound = Drive(sound, 2);
    Add(sound, Scatter(0.6f, 80, clod, seed + 1), 2.5f, 0.2f);
    return Finish(Drive(sound, 1.6f), 0.12f);
}

/// What misses narrowly: its shock, and the air that it tears, lower as it goes.
Samples ShellPass(Seed seed) {
    constexpr float kThere = 0.07f;
    const auto swell = [](float t) { return std::exp(-std::abs(t - kThere) * (t < kThere ? 55.0f : 16.0f)); };
    const float high = Between(2300, 2900, seed), low = Between(620, 800, seed + 1);
    const auto pitch = [=](float t) { return low + (high - low) / (1 + std::exp((t - kThere) * 45)); };
    Samples sound = Shape(Pass(Filter::Bandpass, WhiteNoise(0.5f, seed), pitch, 2.5f), swell);
    Add(sound, Shape(Pass(Filter::Highpass, WhiteNoise(0.03f, seed + 2), 1500), Burst(0.0005f, 0.02f)), 0.8f, kThere);
    Add(sound, Shape(Pass(Filter::Lowpass, WhiteNoise(0.4f, seed + 3), 420), Burst(0.02f, 0.35f)), 0.9f, kThere);
    return Finish(Drive(sound, 3), 0.1f);
}

Samples BeamLoop(Seed seed) {
    const float overlap = 0.1f, length = 0.7f + overlap;
    Samples sound = Buzz(
        length, [](float t) { return 118 + 2 * std::sin(90 * t); }, 0.93f);
    Add(sound, Pass(Filter::Bandpass, WhiteNoise(length, seed), 3400, 2), 0.6f);
    sound = Shape(sound, [](float t) { return 1 + 0.25f * std::sin(2 * 3.14159f * 60 * t); });
    return FinishLoop(MakeLoop(Pass(Filter::Highpass, Drive(sound, 1.6f), 140), overlap));
}

} // namespace

std::vector<Recipe> WeaponRecipes() {
    const auto gun = [](const char* name, Gun g, int takes, float loudness, int priority, Reach reach) {
        const bool isSmall = g.Seconds < 0.2f;
        return Recipe{.Name = name,
                      .Make = [=](Seed seed) { return Fire(g, seed); },
                      .Takes = takes,
                      .Loudness = loudness,
                      .VolumeVariation = isSmall ? 0.1f : 0.05f,
                      .PitchVariation = isSmall ? 0.05f : 0.04f,
                      .Priority = priority,
                      .MaxInstances = 8,
                      .Carries = reach};
    };
    const auto blade = [](const char* name, std::function<Samples(Seed)> make, float loudness) {
        return Recipe{.Name = name,
                      .Make = std::move(make),
                      .Loudness = loudness,
                      .VolumeVariation = 0.05f,
                      .PitchVariation = 0.04f,
                      .Priority = 60,
                      .MaxInstances = 4,
                      .Carries = {14, 400, 0.8f}};
    };
    const auto hit = [](const char* name, std::function<Samples(Seed)> make, int takes, float loudness, int priority,
                        int instances, Reach reach) {
        return Recipe{.Name = name,
                      .Make = std::move(make),
                      .Takes = takes,
                      .Loudness = loudness,
                      .VolumeVariation = 0.1f,
                      .PitchVariation = 0.07f,
                      .Priority = priority,
                      .MaxInstances = instances,
                      .Carries = reach};
    };
    // A battle is heard across the whole map: slower to fade, but dull and with the country's answer.
    const Reach cannons{50, 4000, 0.5f, 2.5f, 2, "CannonRoll"}, automatics{40, 2500, 0.5f, 2, 2, "AutomaticRoll"},
        blasts{25, 2000, 0.5f, 2, 2}, burns{12, 350}, beams{40, 2500, 0.5f, 2, 2};
    return {
        gun("CannonFire", {54, 240, 1.6f, 0.5f, 0.95f, 0.5f}, 3, -17, 70, cannons),
        {.Name = "LaserFire",
         .Make = [](Seed seed) { return Zap(1500, 220, 0.5f, seed); },
         .Loudness = -19,
         .VolumeVariation = 0.05f,
         .PitchVariation = 0.04f,
         .Priority = 66,
         .MaxInstances = 10,
         .Carries = beams},
        {.Name = "LaserBeam",
         .Make = BeamLoop,
         .Loop = true,
         .Loudness = -25,
         .Priority = 62,
         .MaxInstances = 8,
         .Carries = {18, 800, 0.8f}},
        gun("MachineGunFire", {95, 420, 1.4f, 0.14f, 0.22f, 0.8f}, 4, -22, 52, automatics),
        gun("RotaryCannonFire", {78, 360, 1.5f, 0.16f, 0.2f, 0.6f}, 3, -21, 54, automatics),
        gun("RevolverCannonFire", {62, 290, 1.7f, 0.3f, 0.5f, 1}, 2, -17, 66, cannons),
        gun("TankGunFire", {54, 260, 1.8f, 0.4f, 0.75f, 0.4f}, 2, -17, 66, cannons),
        gun("TurretCannonFire", {64, 310, 1.6f, 0.3f, 0.5f, 0.8f}, 2, -17, 62, cannons),
        gun("LightGunFire", {120, 560, 1.3f, 0.1f, 0.18f, 0.6f}, 2, -24, 46, automatics),
        gun("HeadGunsFire", {170, 700, 1.2f, 0.06f, 0.12f, 0.5f}, 2, -27, 44, automatics),
        blade(
            "CrackerFire", // thrown by hand: the arm swings, the charge rattles out of its fingers
            [](Seed seed) {
                Samples sound = Shape(Pass(Filter::Bandpass, WhiteNoise(0.4f, seed), Glide(1600, 300, 0.2f), 1.2f),
                                      Burst(0.06f, 0.3f));
                Add(sound, Strike(0.2f, MetalModes(320, 7, 0.12f, seed + 1)), 0.5f, 0.08f);
                return Finish(sound, 0.06f);
            },
            -27),
        blade(
            "BeamBladeFire",
            [](Seed seed) {
                const Curve swing = [](float t) { return std::exp(-30 * (t - 0.26f) * (t - 0.26f)); };
                Samples sound = Shape(Buzz(
                                          0.6f, [=](float t) { return 105 + 75 * swing(t); }, 0.95f),
                                      [=](float t) { return std::min(1.0f, t / 0.04f) * (0.25f + swing(t)); });
                sound = Pass(Filter::Bandpass, sound, 700, 0.6f);
                Add(sound, Shape(Pass(Filter::Highpass, WhiteNoise(0.6f, seed), 2600), swing), 0.15f);
                return Finish(Drive(sound, 1.4f), 0.15f);
            },
            -17),
        blade(
            "HeatAxeFire",
            [](Seed seed) {
                Samples sound =
                    Shape(Pass(
                              Filter::Bandpass, WhiteNoise(0.6f, seed),
                              [](float t) { return 300 + 2600 * std::exp(-40 * (t - 0.24f) * (t - 0.24f)); }, 1.2f),
                          [](float t) { return std::exp(-30 * (t - 0.26f) * (t - 0.26f)); });
                Add(sound,
                    Shape(Buzz(
                              0.6f, [](float t) { return 85 + 70 * t; }, 0.95f),
                          [](float t) { return std::exp(-18 * (t - 0.28f) * (t - 0.28f)); }),
                    0.2f);
                return Finish(sound, 0.06f);
            },
            -18),
        {.Name = "HeatAxeIgnite",
         .Make =
             [](Seed seed) {
                 Samples sound = Shape(Pass(Filter::Bandpass, WhiteNoise(0.8f, seed), Glide(600, 3400, 0.4f), 1.5f),
                                       [](float t) { return std::min(1.0f, t / 0.12f) * std::exp(-2.5f * t); });
                 Add(sound,
                     Shape(Buzz(0.8f, Glide(60, 120, 0.3f), 0.95f),
                           [](float t) { return std::min(1.0f, t / 0.2f) * std::exp(-2 * t); }),
                     0.3f);
                 return Finish(Drive(sound, 1.7f), 0.15f);
             },
         .File = "heat_axe_ignite.wav",
         .IsNoisy = true,
         .Loudness = -18,
         .PitchVariation = 0.03f,
         .Priority = 60,
         .MaxInstances = 4,
         .Carries = {14, 350, 0.8f}},
        blade(
            "PowerClawFire",
            [](Seed seed) {
                Samples sound = Shape(Buzz(0.45f, Glide(90, 480, 0.25f), 0.8f), Burst(0.03f, 0.4f));
                Add(sound, Strike(0.4f, MetalModes(260, 9, 0.25f, seed)), 0.8f, 0.16f);
                return Finish(Drive(sound, 1.5f), 0.06f);
            },
            -17),
        blade(
            "StunBatonFire",
            [](Seed seed) {
                Samples sound = Sizzle(0.5f, 1800, seed);
                Add(sound,
                    Shape(Buzz(
                              0.5f, [](float) { return 100.0f; }, 0.96f),
                          Burst(0.004f, 0.4f)),
                    0.25f);
                return Finish(Drive(sound, 2), 0.05f);
            },
            -18),
        hit(
            "ShieldBash", [](Seed seed) { return Clang(96, 0.9f, 2.6f, seed); }, 1, -16, 66, 4, blasts),
        hit(
            "ImpactShellArmor", [](Seed seed) { return Clang(150, 0.6f, 2.4f, seed); }, 3, -20, 56, 10, blasts),
        hit("ImpactShellGround", ThrownEarth, 3, -20, 52, 10, blasts),
        hit(
            "LaserBurnArmor", [](Seed seed) { return Sizzle(0.28f, 2600, seed); }, 2, -28, 44, 6, burns),
        hit(
            "LaserBurnGround", [](Seed seed) { return Sizzle(0.3f, 1100, seed); }, 2, -29, 42, 6, burns),
        hit("HitOnYou", [](Seed seed) { return Clang(105, 0.7f, 2.6f, seed); }, 3, -18, 90, 3, {}),
        hit("ShellPass", ShellPass, 2, -27, 68, 3, {14, 200}),
        hit("BurnOnYou", [](Seed seed) { return Sizzle(0.4f, 900, seed); }, 1, -24, 80, 3, {}),
        hit(
            "UnitHit", [](Seed seed) { return Clang(230, 0.4f, 1.8f, seed); }, 2, -18, 50, 6, blasts),
        hit(
            "UnitWreck", // the load goes up, then the hull comes apart
            [](Seed seed) {
                Samples sound = Fire({56, 220, 1.2f, 0.65f, 0.45f, 0}, seed);
                Add(sound, Strike(0.7f, MetalModes(120, 14, 0.5f, seed + 10)), 0.12f, 0.12f);
                Add(sound,
                    Scatter(
                        0.6f, 22, [](Seed s) { return Strike(0.15f, MetalModes(Between(280, 900, s), 6, 0.12f, s)); },
                        seed + 11),
                    0.12f, 0.3f);
                return Finish(sound, 0.15f);
            },
            2, -16, 64, 4, cannons),
    };
}
