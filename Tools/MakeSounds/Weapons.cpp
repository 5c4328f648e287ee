/*
 * Builds the sounds of shots, hits and wrecks out of noise, buzzes, sweeps and struck metal, and
 * lists them as recipes. Each Make function starts from one layer, adds others with their own
 * level and delay, and closes the mix with Finish, or FinishLoop for the beam. WeaponRecipes only
 * stores these functions beside their playing settings; nothing is synthesised until a Make is
 * called. They share no state: takes differ by their seed, and offsets to it keep the layers of
 * one sound from using the same random numbers.
 */
#include "Recipes.h"

#include <cmath>

using namespace Synth;

namespace {

struct Gun {
    float Low;     ///< Pitch of the body that the charge shakes.
    float Bark;    ///< Pitch of the muzzle's voice: what carries far and what small loudspeakers keep.
    float Crack;   ///< Level of the shock in front of it.
    // Below 0.2 the recipe also counts as a small gun and varies more in volume and pitch.
    float Seconds; ///< Until the blast itself is over.
    float Tail;    ///< Seconds that the country answers.
    // 0 mutes the breech, as for both blasts in Wreck.
    float Metal;   ///< Level of the breech.
};

// Add changes `sound` in place, so the order matters: what is in it before a Drive or Echoes goes
// through them, what comes later stays outside. The offsets to seed stay below 20, which lets
// Wreck mix two of these without a shared seed.
Samples Fire(const Gun& gun, Seed seed) {
    // The shock first, then the burning charge, then the mass of the barrel running back. All of it is there at once:
    // what makes a gun heavy is how much it has lost a moment later.
    const float blast = gun.Seconds;
    Samples sound = Shape(Pass(Filter::Highpass, WhiteNoise(0.05f, seed), 1200), Burst(0.0004f, 0.03f));
    // The other layers are added to the shock, so it gets no level from an Add and is scaled here:
    // 2.08 for a Crack of 1.6.
    sound = Shape(sound, [&](float) { return 1.3f * gun.Crack; });
    // The lowpass closes within 0.3 of the blast, 0.15 s out of 0.5 s; after that only the dull
    // part is left.
    Add(sound,
        Shape(Pass(Filter::Lowpass, WhiteNoise(blast, seed + 1), Glide(7500, 240, 0.3f * blast)),
              Burst(0.0008f, blast)),
        1.3f);
    // Falls to Bark from 2.6 times as high, 624 to 240 for CannonFire.
    Add(sound,
        Shape(Pass(Filter::Bandpass, WhiteNoise(blast, seed + 2), Glide(gun.Bark * 2.6f, gun.Bark, 0.05f), 1.4f),
              Burst(0.001f, blast * 0.7f)),
        2.8f);
    Add(sound,
        Shape(Sweep(blast, Glide(gun.Low * 5, gun.Low, 0.07f), Between(0, 1, seed + 6)), Burst(0.001f, blast * 0.65f)),
        0.9f);
    sound = Drive(sound, 2.2f);
    // Added after the first Drive, so the breech isn't driven along with the blast. For a blast of
    // 0.5 s it comes in between 0.15 and 0.18 s, as the seed picks.
    Add(sound, Strike(0.25f, MetalModes(gun.Bark * 1.3f, 9, 0.18f, seed + 3)), 0.16f * gun.Metal,
        blast * Between(0.3f, 0.36f, seed));
    sound = Echoes(sound, gun.Tail, 0.07f, 0.3f, seed + 4);
    // This Drive takes in the echoes too. The closing value grows with the tail: 0.2675 for a Tail
    // of 0.95.
    return Finish(Drive(sound, 1.4f), 0.25f * gun.Tail + 0.03f);
}

/// The load goes up, what it leaves goes up after it, and the hull comes apart.
Samples Wreck(Seed seed) {
    Samples sound = Fire({46, 180, 1.2f, 0.75f, 0.8f, 0}, seed);
    // The second blast is shorter, higher and quieter and starts at 0.27 s, while the first one of
    // 0.75 s still sounds.
    Add(sound, Fire({72, 280, 0.8f, 0.4f, 0.4f, 0}, seed + 20), 0.6f, 0.27f);
    Add(sound, Shape(Pass(Filter::Bandpass, Buzz(0.9f, Glide(230, 70, 0.7f), 0.95f), 560, 2), Burst(0.15f, 0.8f)), 0.3f,
        0.35f);
    const auto scrap = [](Seed s) { return Strike(0.15f, MetalModes(Between(280, 1100, s), 6, 0.12f, s)); };
    Add(sound, Scatter(1.2f, 24, scrap, seed + 11), 0.13f, 0.45f);
    return Finish(sound, 0.3f);
}

/// A beam weapon: capacitors let go, then the air closes behind the beam.
Samples Zap(float from, float to, float seconds, Seed seed) {
    // The buzz gets down to its last pitch in half the time, 1500 to 220 within 0.25 s for
    // LaserFire; the hiss below takes the whole of it.
    Samples sound = Shape(Buzz(seconds, Glide(from, to, seconds * 0.5f), 0.85f), Burst(0.004f, seconds));
    Add(sound,
        Shape(Pass(Filter::Bandpass, WhiteNoise(seconds, seed), Glide(from * 3, to * 4, seconds), 2),
              Burst(0.002f, seconds * 0.7f)),
        0.9f);
    Add(sound, Shape(Sweep(0.25f, Glide(260, 70, 0.08f)), Burst(0.002f, 0.22f)), 0.8f);
    return Finish(Drive(sound, 1.8f), 0.05f);
}

// Serves burns on armour, on the ground and on the pilot's own hull, and the stun baton. The tone
// moves hiss and sparks together: at 2600 the sparks lie between 1300 and 4680.
Samples Sizzle(float seconds, float tone, Seed seed) {
    Samples sound = Shape(Pass(Filter::Bandpass, WhiteNoise(seconds, seed), tone, 0.6f), Burst(0.01f, seconds));
    const auto spark = [=](Seed s) {
        return Shape(Pass(Filter::Bandpass, WhiteNoise(0.012f, s), tone * Between(0.5f, 1.8f, s), 3),
                     Burst(0.0005f, 0.01f));
    };
    // Add also returns the mix, so it can go straight into Finish.
    return Finish(Add(sound, Scatter(seconds, 90, spark, seed + 1), 2.5f), 0.05f);
}

/// Something heavy meets a hull: the blow, the plates, and what was loose on them.
Samples Clang(float low, float ring, float blast, Seed seed) {
    // The pitch strays by up to 6 percent, 192.7 to 217.3 for a low of 205, so that takes of one
    // impact differ.
    Samples sound = Strike(ring + 0.1f, MetalModes(low * Between(0.94f, 1.06f, seed), 16, ring, seed));
    // `blast` scales the crack, the burst and the thump but not the plates: a higher value buries
    // the ring deeper under the shot.
    Add(sound, Shape(Pass(Filter::Highpass, WhiteNoise(0.03f, seed + 3), 1400), Burst(0.0004f, 0.02f)), 0.8f * blast);
    Add(sound, Shape(Pass(Filter::Lowpass, WhiteNoise(0.3f, seed + 1), Glide(7000, 350, 0.1f)), Burst(0.0008f, 0.2f)),
        blast);
    Add(sound, Shape(Sweep(0.3f, Glide(low * 1.4f, low * 0.5f, 0.1f), 0.2f), Burst(0.001f, 0.16f)), blast * 0.3f);
    Add(sound,
        Scatter(
            0.3f, 30, [=](Seed s) { return Strike(0.06f, MetalModes(low * Between(6, 14, s), 4, 0.05f, s)); },
            seed + 2),
        0.25f, 0.08f);
    sound = Drive(sound, 3);
    // The thin plates ring on above the thunder of the gun that did it: so one hears that one has hit.
    Add(sound, Strike(ring, MetalModes(low * Between(6.2f, 7.4f, seed + 4), 7, 0.9f * ring, seed + 4)), 0.3f, 0.004f);
    return Finish(sound, 0.08f);
}

/// The same from inside: the shell's own clang comes through the plates, then the hull pushes at the pilot, and
/// everything that isn't bolted down answers. A burst lets it sound several times a second, so all but the push dies
/// away at once.
Samples OwnHull(Seed seed) {
    Samples sound = Shape(Sweep(0.5f, Glide(150, 56, 0.1f), Between(0, 1, seed + 6)), Burst(0.012f, 0.42f));
    Add(sound,
        Shape(Pass(Filter::Bandpass, WhiteNoise(0.5f, seed + 2), Glide(900, 260, 0.12f), 0.7f), Burst(0.009f, 0.4f)),
        2.4f);
    Add(sound, Strike(0.5f, MetalModes(Between(240, 320, seed + 1), 14, 0.4f, seed + 1)), 0.7f, 0.004f);
    Add(sound,
        Scatter(
            0.4f, 30, [](Seed s) { return Strike(0.06f, MetalModes(Between(900, 2600, s), 4, 0.05f, s)); }, seed + 3),
        0.22f, 0.06f);
    sound = Drive(sound, 3.2f);
    // Splits the mix: what lies below 60 is set aside here, before the fade can touch it.
    const Samples push = Pass(Filter::Lowpass, sound, 60);
    // Adding push at -1 takes it out of sound. The remainder falls to 37 percent after 0.05 s and
    // to 5 percent after 0.15 s.
    sound = Shape(Add(sound, push, -1), [](float t) { return std::exp(-t / 0.05f); });
    // The push returns unfaded and so outlasts the rest.
    return Finish(Add(sound, push), 0.1f);
}

/// The ground is thrown up and comes down again.
Samples ThrownEarth(Seed seed) {
    Samples sound = Shape(Pass(Filter::Lowpass, WhiteNoise(0.7f, seed), Glide(4800, 260, 0.25f)), Burst(0.002f, 0.6f));
    Add(sound, Shape(Sweep(0.4f, Glide(170, 52, 0.1f)), Burst(0.002f, 0.35f)), 0.6f);
    const auto clod = [](Seed s) {
        return Shape(Pass(Filter::Bandpass, WhiteNoise(0.03f, s), Between(300, 1600, s), 2), Burst(0.001f, 0.03f));
    };
    // The blow is driven alone before the clods join it at 0.2 s; the second Drive then takes
    // both.
    sound = Drive(sound, 2);
    Add(sound, Scatter(0.6f, 80, clod, seed + 1), 2.5f, 0.2f);
    return Finish(Drive(sound, 1.6f), 0.12f);
}

/// What misses narrowly: its shock, and the air that it tears, lower as it goes.
Samples ShellPass(Seed seed) {
    // The moment when the shell is closest: the swell peaks, the pitch is halfway down, and the
    // shock and the rush of air begin.
    constexpr float kThere = 0.07f;
    // Rises faster than it falls: about 0.02 at the start, 1 at kThere, 0.37 a sixteenth of a
    // second later.
    const auto swell = [](float t) { return std::exp(-std::abs(t - kThere) * (t < kThere ? 55.0f : 16.0f)); };
    const float high = Between(2300, 2900, seed), low = Between(620, 800, seed + 1);
    // A smooth step from high to low: 96 percent of the way up at 0 s, half at kThere, 1 percent
    // 0.1 s after it.
    const auto pitch = [=](float t) { return low + (high - low) / (1 + std::exp((t - kThere) * 45)); };
    Samples sound = Shape(Pass(Filter::Bandpass, WhiteNoise(0.5f, seed), pitch, 2.5f), swell);
    Add(sound, Shape(Pass(Filter::Highpass, WhiteNoise(0.03f, seed + 2), 1500), Burst(0.0005f, 0.02f)), 0.8f, kThere);
    Add(sound, Shape(Pass(Filter::Lowpass, WhiteNoise(0.4f, seed + 3), 420), Burst(0.02f, 0.35f)), 0.9f, kThere);
    return Finish(Drive(sound, 3), 0.1f);
}

Samples BeamLoop(Seed seed) {
    // The overlap comes on top of the 0.7 s that are to be heard, as material for MakeLoop to join
    // the ends with.
    const float overlap = 0.1f, length = 0.7f + overlap;
    Samples sound = Buzz(
        length, [](float t) { return 118 + 2 * std::sin(90 * t); }, 0.93f);
    Add(sound, Pass(Filter::Bandpass, WhiteNoise(length, seed), 3400, 2), 0.6f);
    // The level swings between 0.75 and 1.25. At 60 a second, 0.7 s holds 42 whole swings, so they
    // meet at the seam.
    sound = Shape(sound, [](float t) { return 1 + 0.25f * std::sin(2 * 3.14159f * 60 * t); });
    // Drive and the highpass run before MakeLoop; run afterwards, the filter would start afresh at
    // the seam.
    return FinishLoop(MakeLoop(Pass(Filter::Highpass, Drive(sound, 1.6f), 140), overlap));
}

} // namespace

std::vector<Recipe> WeaponRecipes() {
    const auto gun = [](const char* name, Gun g, int takes, float loudness, int priority, Reach reach) {
        // True for the recipes from 0.06 to 0.16 s; TurretCannonFire with 0.24 s is not small.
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
    // Takes, File and IsNoisy keep the defaults of Recipe, so HeatAxeIgnite, which sets the last
    // two, is written out in the list.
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
    const Reach cannons{40, 4000, 0.5f, 2.5f, 2, "CannonRoll", 0.3f}, automatics{40, 2500, 0.5f, 2, 2, "AutomaticRoll"},
        blasts{50, 2000, 0.5f, 2, 2}, burns{35, 800, 0.6f}, beams{40, 2500, 0.5f, 2, 2};
    // hit() has no parameter for IsNoisy, so this recipe is made first, changed, and put into the
    // list by name.
    Recipe earth = hit("ImpactShellGround", ThrownEarth, 3, -21, 52, 10, blasts);
    earth.IsNoisy = true;
    return {
        gun("CannonFire", {54, 240, 1.6f, 0.5f, 0.95f, 0.5f}, 3, -18.5f, 70, cannons),
        {.Name = "LaserFire",
         .Make = [](Seed seed) { return Zap(1500, 220, 0.5f, seed); },
         .Takes = 2, // several mechs may shoot in the same step
         .Loudness = -20.5f,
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
        gun("MachineGunFire", {95, 420, 1.4f, 0.14f, 0.22f, 0.8f}, 4, -24.5f, 52, automatics),
        gun("RotaryCannonFire", {78, 360, 1.5f, 0.16f, 0.2f, 0.6f}, 3, -23.5f, 54, automatics),
        gun("RevolverCannonFire", {62, 290, 1.7f, 0.3f, 0.5f, 1}, 2, -19, 66, cannons),
        gun("TankGunFire", {54, 260, 1.8f, 0.4f, 0.75f, 0.4f}, 2, -19, 66, cannons),
        gun("TurretCannonFire", {82, 430, 1.4f, 0.24f, 0.6f, 1.6f}, 2, -19.5f, 62, cannons),
        gun("LightGunFire", {120, 560, 1.3f, 0.1f, 0.18f, 0.6f}, 2, -25.5f, 46, automatics),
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
                // A bell around 0.26 s, 0.13 at the start and 1 at its top. Pitch, level and hiss
                // all use it, so they peak together.
                const Curve swing = [](float t) { return std::exp(-30 * (t - 0.26f) * (t - 0.26f)); };
                // The pitch climbs from about 115 to 180 and back. The ramp over 0.04 s starts
                // from silence to avoid a click, and 0.25 is the hum that remains outside the
                // swing.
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
                // The noise is highest at 0.24 s with 2900, loudest at 0.26 s, and the buzz is
                // loudest at 0.28 s: close together, but one after another.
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
                 // The decay runs from the start, so the level peaks at 0.74 when the ramp ends at
                 // 0.12 s; the pitch climbs on until 0.4 s.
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
                // Sizzle returns a finished sound; with the hum of 100 added, it is driven and
                // finished once more.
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
            "ShieldBash", [](Seed seed) { return Clang(118, 0.9f, 2.6f, seed); }, 1, -16, 66, 4, blasts),
        hit(
            "ImpactShellArmor", [](Seed seed) { return Clang(205, 0.55f, 2.4f, seed); }, 3, -19, 56, 10, blasts),
        earth,
        hit(
            "LaserBurnArmor", [](Seed seed) { return Sizzle(0.28f, 2600, seed); }, 2, -28, 44, 6, burns),
        hit(
            "LaserBurnGround", [](Seed seed) { return Sizzle(0.3f, 1100, seed); }, 2, -29, 42, 6, burns),
        hit("HitOnYou", OwnHull, 3, -22.2f, 90, 3, {}),
        hit("ShellPass", ShellPass, 2, -24.5f, 68, 3, {14, 200}),
        hit("BurnOnYou", [](Seed seed) { return Sizzle(0.4f, 900, seed); }, 2, -24, 80, 3, {}),
        hit(
            "UnitHit", [](Seed seed) { return Clang(290, 0.4f, 1.8f, seed); }, 2, -18, 50, 6, blasts),
        hit("UnitWreck", Wreck, 1, -16.5f, 64, 4, cannons),
    };
}
