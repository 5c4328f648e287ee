/*
 * Builds the built-in effects in code and finds an effect by name. Each preset function takes
 * emitters from the Emitters helpers, overwrites single fields and returns an effect with its
 * name, duration, sound and emitters; a helper call made after an assignment may replace it, so
 * the order of the statements counts. MakeBuiltInEffects gathers the presets under categories, and
 * BuiltInEffects keeps that list for the whole run. LoadEffect reduces the name to a stem, tries
 * the asset file first and falls back to the list.
 */
#include "Core/Log.h"
#include "Core/Paths.h"
#include "Gameplay/EffectLibrary.h"
#include "Gameplay/EmitterFamilies.h"
#include "Gameplay/ParticleTextureRegistry.h"

#include <utility>

// The effects that need no file.

namespace Engine {

namespace {

using namespace Emitters;

// The duration is 0, as in the other presets that emit steadily; only Explosion and Fireworks give
// a length.
ParticleEffect Campfire() {
    ParticleEmitter flames = Flame("Flames", 0.25f, 22, 0.55f, 0.9f);
    flames.Offset = {0, 0.25f, 0};
    SetSize(flames, 0.8f, 0.45f);
    SetSpeed(flames, 0.3f, 0.6f);
    // Negative gravity lifts the particles; the splashes of Rain use a positive 9.8 to fall.
    flames.Gravity = -0.8f;
    flames.Spin = 0;
    SetColor(flames, {1, 0.9f, 0.75f}, {1, 0.7f, 0.45f}, {0.8f, 0.35f, 0.15f});
    SetEmission(flames, 1.3f, 0.5f);
    SetSheet(flames, kFireSheet, 8, 4);
    // Frames advance by time here and not with the particle's life: an 8 by 4 sheet has 32
    // pictures, which take 32 / 24 = 1.33 seconds. The random start keeps neighbouring flames from
    // showing the same picture in step.
    flames.FlipbookPlay = FlipbookPlay::FrameRate;
    flames.FlipbookFps = 24;
    flames.FlipbookRandomStart = true;
    SetLight(flames,
             {.Color = kFireLight, .Intensity = 6, .Range = 9, .Radius = 0.2f, .Flicker = 0.4f, .Height = 0.5f});
    return {"Campfire", 0, "", {flames, Smoke("Smoke", 0.8f, 0.2f, 8, 0.4f, 1.8f, 0.22f), Embers(0.3f, 12)}};
}

// Flame and embers start at heights 1.6 and 1.65, so the effect's origin is at the foot of the
// torch and not at its fire. Move both offsets together.
ParticleEffect Torch() {
    ParticleEmitter flame = Flame("Flame", 0.06f, 50, 0.25f, 0.6f);
    flame.Offset = {0, 1.6f, 0};
    flame.Gravity = -2;
    flame.TurbulenceScale = 0.3f;
    SetLight(flame,
             {.Color = kFireLight, .Intensity = 4, .Range = 7, .Radius = 0.2f, .Flicker = 0.35f, .Height = 0.2f});
    ParticleEmitter wisps = Smoke("Smoke wisps", 2, 0.04f, 4, 0.12f, 0.7f, 0.18f);
    wisps.Opacity = 0.3f;
    ParticleEmitter embers = Embers(0.06f, 4);
    embers.Offset = {0, 1.65f, 0};
    return {"Torch", 0, "", {flame, wisps, embers}};
}

ParticleEffect SmokeColumn() {
    ParticleEmitter fire = Flame("Fire at the base", 0.5f, 70, 0.7f, 0.8f);
    SetLight(fire,
             {.Color = kFireLight, .Intensity = 10, .Range = 12, .Radius = 0.2f, .Flicker = 0.4f, .Height = 0.6f});
    ParticleEmitter smoke = Smoke("Black smoke", 0.4f, 0.6f, 25, 1, 5, 0.06f);
    SetSpeed(smoke, 1, 1.8f);
    smoke.Gravity = -0.6f;
    // The wind has no vertical part, so it pushes the column sideways, mostly along x, over the
    // long life of 6 to 9 seconds set below.
    smoke.Wind = {0.6f, 0, 0.2f};
    smoke.Drag = 0.2f;
    SetTurbulence(smoke, 1.2f, 1.5f);
    SetLife(smoke, 6, 9);
    smoke.Opacity = 0.6f;
    smoke.Spin = 0.3f;
    return {"Smoke Column", 0, "", {fire, smoke}};
}

ParticleEffect SparkFountain() {
    ParticleEmitter sparks = Sparks("Sparks", 5, 7, 12);
    sparks.Rate = 200;
    sparks.Offset = {0, 0.1f, 0};
    SetLife(sparks, 1.5f, 2.5f);
    sparks.Bounce = 0.4f;
    // Designated initializers must keep the order in which the members are declared. A member left
    // out, here Radius, keeps its default.
    SetLight(sparks, {.Color = {1, 0.7f, 0.35f}, .Intensity = 4, .Range = 6, .Flicker = 0.3f, .Height = 0.3f});
    return {"Spark Fountain", 0, "", {sparks}};
}

ParticleEffect SparkShower() {
    ParticleEmitter sparks = Sparks("Sparks", 7, 10, 12);
    sparks.Rate = 120;
    sparks.Offset = {0, 1.2f, 0};
    // Mostly forward along z and a little up: 0.25 to 1 is a slope of about 14 degrees.
    sparks.Direction = {0, 0.25f, 1};
    SetLife(sparks, 1.2f, 1.8f);
    sparks.Bounce = 0.45f;
    sparks.Friction = 0.4f;
    sparks.CollideScene = true;
    // The sub-emitter is found by name, so this string must equal the name given to the wisps
    // below. With 120 sparks dying each second and a chance of 0.5, about 60 wisps appear per
    // second; at 1.4 seconds of life at most, that is some 84 at once, well below their maximum of
    // 400.
    sparks.SubEmitters = {{.Event = ParticleEvent::Death, .Emitter = "Wisps", .Count = 1, .Chance = 0.5f}};
    SetLight(sparks, {.Color = {1, 0.7f, 0.35f}, .Intensity = 3, .Range = 5, .Flicker = 0.4f});
    ParticleEmitter wisps = Smoke("Wisps", 0, 0, 0, 0.08f, 0.45f, 0.2f);
    wisps.Shape = EmitterShape::Point;
    wisps.MaxParticles = 400;
    SetSpeed(wisps, 0.05f, 0.2f);
    SetLife(wisps, 0.8f, 1.4f);
    wisps.Opacity = 0.35f;
    SetSheet(wisps, kSmokeSheet, 4, 4);
    return {"Spark Shower", 0, "", {sparks, wisps}};
}

// The stages overlap: the flash lasts 0.2 seconds at most, the shockwave 0.5 and the fireball up
// to 1.2, while the smoke starts after 0.15 seconds and stays for 3 to 4. Rate 0 with a burst
// count makes an emitter fire as a burst instead of a stream.
ParticleEffect Explosion() {
    ParticleEmitter flash = Plain("Flash");
    flash.Rate = 0;
    flash.BurstCount = 1;
    flash.Offset = {0, 0.8f, 0};
    SetSpeed(flash, 0, 0);
    SetLife(flash, 0.15f, 0.2f);
    SetSize(flash, 3, 4.5f);
    SetColor(flash, {1, 0.85f, 0.6f});
    flash.FadeIn = 0;
    flash.FadeOut = 1;
    flash.EmissionStart = 4;
    flash.Blend = ParticleBlend::Additive;
    SetLight(flash, {.Color = {1, 0.65f, 0.3f}, .Intensity = 40, .Range = 20, .Radius = 0.5f, .Fade = 0.35f});

    ParticleEmitter fireball = Plain("Fireball");
    fireball.Rate = 0;
    fireball.BurstCount = 60;
    fireball.Shape = EmitterShape::Sphere;
    fireball.Offset = {0, 0.8f, 0};
    fireball.Extent = {0.4f, 0.4f, 0.4f};
    // With a spread of 180 the particles leave in all directions, whatever the emitter's direction
    // is.
    fireball.Spread = 180;
    SetSpeed(fireball, 1.5f, 4);
    fireball.Gravity = -1.2f;
    fireball.Drag = 2.5f;
    fireball.Turbulence = 2;
    SetLife(fireball, 0.6f, 1.2f);
    SetSize(fireball, 0.8f, 1.6f);
    fireball.SizeRandom = 0.3f;
    fireball.Spin = 1;
    SetColor(fireball, {1, 0.85f, 0.5f}, {1, 0.35f, 0.05f}, {0.2f, 0.05f, 0.02f});
    // The middle colour is reached at 30% of the life, so the fire turns from yellow to orange
    // early and spends the rest darkening.
    fireball.ColorMidPoint = 0.3f;
    fireball.Opacity = 0.8f;
    fireball.FadeIn = 0;
    fireball.FadeOut = 0.5f;
    SetEmission(fireball, 2.5f, 0.4f);
    fireball.Sprite = ParticleSprite::Smoke;
    fireball.Blend = ParticleBlend::Additive;
    SetSheet(fireball, kFireSheet, 8, 4);

    ParticleEmitter smoke = Smoke("Smoke", 1, 0.6f, 0, 1, 3, 0.1f);
    smoke.BurstCount = 30;
    // The delay lets the flash show first, before smoke can cover it.
    smoke.StartDelay = 0.15f;
    smoke.Shape = EmitterShape::Sphere;
    smoke.Extent = {0.6f, 0.6f, 0.6f};
    smoke.Gravity = -0.8f;
    SetLife(smoke, 3, 4);
    SetSheet(smoke, kSmokeSheet, 4, 4);

    ParticleEmitter debris = Sparks("Debris sparks", 5, 11, 70);
    debris.Rate = 0;
    debris.BurstCount = 80;
    debris.Offset = {0, 0.6f, 0};
    debris.Stretch = 0.04f;
    debris.CollideScene = true;
    debris.CollisionRays = 128;
    // Both events feed the same emitter, whose name must match the one given below. Every one of
    // the 80 sparks leaves a puff when it dies, while a collision adds one in about three out of
    // ten cases. Only the puff at death inherits velocity: a tenth, so a spark moving at 5 passes
    // on 0.5.
    debris.SubEmitters = {
        {.Event = ParticleEvent::Death, .Emitter = "Debris smoke", .Count = 1, .Chance = 1, .InheritVelocity = 0.1f},
        {.Event = ParticleEvent::Collision, .Emitter = "Debris smoke", .Count = 1, .Chance = 0.3f}};

    ParticleEmitter debrisSmoke = Smoke("Debris smoke", 0, 0, 0, 0.15f, 0.7f, 0.16f);
    debrisSmoke.Spread = 40;
    debrisSmoke.Gravity = -0.3f;
    SetLife(debrisSmoke, 1, 1.6f);
    SetSheet(debrisSmoke, kSmokeSheet, 4, 4);

    ParticleEmitter shockwave = Plain("Shockwave");
    shockwave.Rate = 0;
    shockwave.BurstCount = 1;
    shockwave.Offset = {0, 0.8f, 0};
    // The ring doesn't travel: it is a single particle that seems to spread because its size grows
    // from 0.5 to 9 within half a second.
    SetSpeed(shockwave, 0, 0);
    SetLife(shockwave, 0.5f, 0.5f);
    SetSize(shockwave, 0.5f, 9);
    SetColor(shockwave, {1, 0.8f, 0.6f});
    shockwave.Opacity = 0.6f;
    shockwave.FadeOut = 1;
    shockwave.EmissionStart = 2;
    shockwave.Sprite = ParticleSprite::Ring;
    return {"Explosion", 4, "", {flash, fireball, smoke, debris, debrisSmoke, shockwave}};
}

// Three calls of one helper make up the whole effect, differing only in name, numbers and colour,
// so another shell takes one more call.
ParticleEffect Fireworks() {
    return {"Fireworks",
            5,
            "",
            {Shell("Red shell", -2.5f, 6, 0, {1, 0.15f, 0.1f}), Shell("Green shell", 2, 5, 1.2f, {0.2f, 1, 0.3f}),
             Shell("Blue shell", 0, 7, 2.4f, {0.3f, 0.45f, 1})}};
}

ParticleEffect MagicOrbs() {
    ParticleEmitter sparkles = Plain("Sparkles");
    sparkles.Rate = 25;
    sparkles.Shape = EmitterShape::Sphere;
    sparkles.Offset = {0, 1.2f, 0};
    sparkles.Extent = {1.4f, 1.4f, 1.4f};
    sparkles.Spread = 180;
    SetSpeed(sparkles, 0, 0.2f);
    SetLife(sparkles, 0.5f, 1);
    SetSize(sparkles, 0.14f, 0.05f);
    sparkles.Spin = 2;
    SetColor(sparkles, {0.8f, 0.9f, 1}, {0.8f, 0.9f, 1}, {0.5f, 0.6f, 1});
    sparkles.FadeIn = 0.2f;
    sparkles.FadeOut = 0.5f;
    sparkles.EmissionStart = 6;
    sparkles.Sprite = ParticleSprite::Star;
    sparkles.Blend = ParticleBlend::Additive;
    return {"Magic Orbs",
            0,
            "",
            {sparkles, Orb("Blue orb", 1.2f, {0.3f, 0.6f, 1}, {0.4f, 0.1f, 0.8f}),
             Orb("Pink orb", -1.2f, {0.6f, 0.1f, 0.9f}, {1, 0.3f, 0.7f})}};
}

ParticleEffect SummoningCircle() {
    ParticleEmitter circle = Plain("Circle");
    circle.Rate = 150;
    circle.MaxParticles = 400;
    circle.Shape = EmitterShape::Ring;
    circle.Offset = {0, 0.05f, 0};
    // Assigning braces replaces the whole vector, so z is read back to keep the value the helper
    // gave it. The ring of HealingAura does the same, and DustMotes does it with x.
    circle.Extent = {1.5f, 0.05f, circle.Extent.z};
    circle.Spread = 5;
    SetSpeed(circle, 0.1f, 0.3f);
    circle.Swirl = 2;
    SetLife(circle, 1, 1.5f);
    SetSize(circle, 0.12f, 0.05f);
    SetColor(circle, {0.7f, 0.4f, 1}, {0.55f, 0.25f, 1}, {0.3f, 0.1f, 0.8f});
    SetEmission(circle, 5, 2);
    circle.Blend = ParticleBlend::Additive;

    ParticleEmitter wisps = Plain("Rising wisps");
    wisps.Rate = 40;
    wisps.Shape = EmitterShape::Disc;
    wisps.Extent = {1.4f, 0, 1.4f};
    wisps.Spread = 5;
    SetSpeed(wisps, 0.5f, 1.2f);
    wisps.Turbulence = 0.5f;
    wisps.Swirl = 1.5f;
    wisps.Attraction = 0.6f;
    SetLife(wisps, 1.5f, 2.5f);
    SetSize(wisps, 0.25f, 0.05f);
    SetColor(wisps, {0.6f, 0.35f, 1}, {0.5f, 0.2f, 1}, {0.25f, 0.1f, 0.7f});
    wisps.EmissionStart = 3;
    wisps.Blend = ParticleBlend::Additive;

    ParticleEmitter pulse = Plain("Pulse");
    // One pulse starts every 1 / 0.7 = 1.43 seconds and lives 1.5, so the next begins just before
    // the last one ends. A lower rate or a shorter life would leave gaps in the ring and in the
    // light it carries.
    pulse.Rate = 0.7f;
    SetSpeed(pulse, 0, 0);
    SetLife(pulse, 1.5f, 1.5f);
    SetSize(pulse, 0.5f, 3);
    SetColor(pulse, {0.6f, 0.3f, 1});
    pulse.Opacity = 0.7f;
    pulse.FadeIn = 0.2f;
    pulse.FadeOut = 0.6f;
    pulse.EmissionStart = 2;
    pulse.Sprite = ParticleSprite::Ring;
    pulse.Blend = ParticleBlend::Additive;
    SetLight(pulse, {.Color = {0.55f, 0.3f, 1}, .Intensity = 6, .Range = 8, .Radius = 0.3f, .Flicker = 0.2f});
    return {"Summoning Circle", 0, "", {circle, wisps, pulse}};
}

ParticleEffect HealingAura() {
    // Shared by all three emitters, so that a change of tint stays consistent; the light has its
    // own, slightly paler green.
    constexpr DirectX::XMFLOAT3 kGreen{0.3f, 1, 0.4f};
    ParticleEmitter ring = Plain("Ground ring");
    ring.Rate = 80;
    ring.Shape = EmitterShape::Ring;
    ring.Offset = {0, 0.05f, 0};
    ring.Extent = {0.9f, 0.04f, ring.Extent.z};
    ring.Spread = 5;
    SetSpeed(ring, 0.02f, 0.08f);
    SetLife(ring, 0.8f, 0.8f);
    SetSize(ring, 0.1f, 0.05f);
    SetColor(ring, kGreen);
    SetEmission(ring, 4, 4);
    ring.Blend = ParticleBlend::Additive;

    ParticleEmitter sparkles = Plain("Rising sparkles");
    sparkles.Rate = 30;
    sparkles.Shape = EmitterShape::Disc;
    sparkles.Extent = {0.8f, 0, 0.8f};
    sparkles.Spread = 5;
    SetSpeed(sparkles, 0.8f, 1.4f);
    sparkles.Drag = 0.5f;
    sparkles.Swirl = 0.8f;
    SetLife(sparkles, 1.2f, 2);
    SetSize(sparkles, 0.14f, 0.04f);
    sparkles.Spin = 2;
    SetColor(sparkles, {0.7f, 1, 0.75f}, kGreen, {0.2f, 0.8f, 0.3f});
    sparkles.EmissionStart = 6;
    sparkles.Sprite = ParticleSprite::Star;
    sparkles.Blend = ParticleBlend::Additive;

    ParticleEmitter column = Plain("Glow column");
    column.Rate = 15;
    column.Shape = EmitterShape::Disc;
    column.Extent = {0.5f, 0, 0.5f};
    column.Spread = 5;
    SetSpeed(column, 0.4f, 0.8f);
    SetLife(column, 1.5f, 2.5f);
    SetSize(column, 0.6f, 0.2f);
    SetColor(column, kGreen);
    column.Opacity = 0.35f;
    column.EmissionStart = 1.5f;
    column.Blend = ParticleBlend::Additive;
    // Only the column carries a light, so the aura is lit once and not by each of its emitters.
    SetLight(column, {.Color = {0.35f, 1, 0.45f}, .Intensity = 3, .Range = 5, .Height = 1});
    return {"Healing Aura", 0, "", {ring, sparkles, column}};
}

ParticleEffect Rain() {
    ParticleEmitter drops = Plain("Drops");
    drops.Rate = 2500;
    // Has to exceed rate times life, or the rain would thin out: 2500 * 1.5 = 3750 drops are alive
    // at once.
    drops.MaxParticles = 8000;
    drops.Shape = EmitterShape::Box;
    drops.Offset = {0, 10, 0};
    drops.Extent = {8, 0.5f, 8};
    drops.Direction = {0, -1, 0};
    drops.Spread = 2;
    SetSpeed(drops, 10, 12);
    drops.Wind = {1, 0, 0};
    drops.Collide = true;
    drops.OnCollision = CollisionResponse::Die;
    // At a speed of 10 to 12 the drops cover 15 to 18 in this time, more than the height of 10
    // they start from, so they can reach the ground before their life ends.
    SetLife(drops, 1.5f, 1.5f);
    SetSize(drops, 0.012f, 0.012f);
    drops.SizeRandom = 0.2f;
    SetColor(drops, {0.6f, 0.65f, 0.7f});
    drops.Opacity = 0.35f;
    drops.FadeIn = 0.05f;
    drops.Sprite = ParticleSprite::Spark;
    drops.Stretch = 0.04f;

    // Not tied to the drops that land: the splashes appear on their own, spread over the same 8 by
    // 8 extent. Change both extents together, or it would splash where no rain falls.
    ParticleEmitter splashes = Plain("Splashes");
    splashes.Rate = 400;
    splashes.MaxParticles = 1000;
    splashes.Shape = EmitterShape::Disc;
    splashes.Offset = {0, 0.02f, 0};
    splashes.Extent = {8, 0, 8};
    splashes.Spread = 35;
    SetSpeed(splashes, 0.5f, 1.2f);
    splashes.Gravity = 9.8f;
    SetLife(splashes, 0.15f, 0.3f);
    SetSize(splashes, 0.04f, 0.01f);
    SetColor(splashes, {0.7f, 0.75f, 0.8f});
    splashes.Opacity = 0.5f;
    splashes.FadeIn = 0;
    return {"Rain", 0, "", {drops, splashes}};
}

ParticleEffect Snow() {
    ParticleEmitter flakes = Plain("Flakes");
    flakes.Rate = 350;
    // The long life needs this room: 350 flakes a second for up to 11 seconds make 3850.
    flakes.MaxParticles = 4000;
    flakes.Shape = EmitterShape::Box;
    flakes.Offset = {0, 9, 0};
    flakes.Extent = {8, 0.5f, 8};
    flakes.Direction = {0, -1, 0};
    flakes.Spread = 12;
    SetSpeed(flakes, 0.9f, 1.4f);
    flakes.Wind = {0.05f, 0, 0.02f};
    SetTurbulence(flakes, 0.5f, 2);
    flakes.Collide = true;
    flakes.OnCollision = CollisionResponse::Die;
    SetLife(flakes, 9, 11);
    SetSize(flakes, 0.05f, 0.05f);
    flakes.SizeRandom = 0.4f;
    flakes.Spin = 1;
    flakes.Opacity = 0.85f;
    flakes.Sprite = ParticleSprite::Flake;
    return {"Snow", 0, "", {flakes}};
}

ParticleEffect DustMotes() {
    ParticleEmitter dust = Plain("Dust");
    dust.Rate = 80;
    dust.MaxParticles = 1000;
    dust.Shape = EmitterShape::Box;
    dust.Extent = {dust.Extent.x, 1.5f, 3};
    // Almost no speed of their own, with a spread of 180, so the motes hang in the air and the
    // weak turbulence moves them.
    SetSpeed(dust, 0, 0.05f);
    dust.Spread = 180;
    dust.Turbulence = 0.08f;
    SetLife(dust, 6, 10);
    SetSize(dust, 0.04f, 0.04f);
    dust.Opacity = 0.25f;
    dust.FadeIn = 0.3f;
    return {"Dust Motes", 0, "", {dust}};
}

// LoadEffect takes the first entry whose stem matches, so the names must differ in more than
// letter case or punctuation; a later twin would never be found by name.
std::vector<BuiltInEffect> MakeBuiltInEffects() {
    // Every pointer needs its own star; without it the name would be declared as a plain char.
    constexpr const char *kFire = "Fire", *kSparks = "Sparks & explosions", *kMagic = "Magic", *kWeather = "Weather";
    return {{kFire, Campfire()},         {kFire, Torch()},        {kFire, SmokeColumn()}, {kSparks, SparkFountain()},
            {kSparks, SparkShower()},    {kSparks, Explosion()},  {kSparks, Fireworks()}, {kMagic, MagicOrbs()},
            {kMagic, SummoningCircle()}, {kMagic, HealingAura()}, {kWeather, Rain()},     {kWeather, Snow()},
            {kWeather, DustMotes()}};
}

} // namespace

std::span<const BuiltInEffect> BuiltInEffects() {
    // Built at the first call and never changed afterwards, so the returned span stays valid until
    // the program ends.
    static const std::vector<BuiltInEffect> effects = MakeBuiltInEffects();
    return effects;
}

// "Spark Shower" is looked for as Effects/spark_shower.effect.json. A file hides the built-in
// effect of the same stem, but one that fails to load, which LoadEffectFile logs, falls through to
// the built-in list.
std::optional<ParticleEffect> LoadEffect(std::string_view name) {
    const std::string stem = EffectFileStem(name);
    if (const auto path = FindAssetPath("Effects/" + stem + ".effect.json"); !path.empty())
        if (auto effect = LoadEffectFile(path)) {
            // Asked for now, its pictures are there when it first shows.
            for (const ParticleEmitter& emitter : effect->Emitters)
                if (!emitter.Texture.empty()) ParticleTextureRegistry::Instance().FindSlot(emitter.Texture);
            return effect;
        }
    // Both sides are compared as stems, so "SPARK-shower" finds "Spark Shower", whereas
    // "SparkShower" gives "sparkshower" and doesn't. The caller gets a copy and can change it
    // without touching the shared list.
    for (const BuiltInEffect& builtIn : BuiltInEffects())
        if (EffectFileStem(builtIn.Effect.Name) == stem) return builtIn.Effect;
    Log(LogLevel::Warn, LogCategory::Assets, "No effect called '{}' (no file in Assets/Effects and no built-in preset)",
        name);
    return {};
}

} // namespace Engine
