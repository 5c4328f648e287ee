/*
 * Builds particle emitters by value, one function per look. Each starts from Plain, which sets
 * nothing but the name, and then overwrites the fields that make up its look, so a field it leaves
 * out keeps the default of ParticleEmitter. The functions share no state and can be called in any
 * order. The caller owns the returned copy and can change it further before use.
 */
#include "Gameplay/EmitterFamilies.h"

namespace Engine::Emitters {

using DirectX::XMFLOAT3;

ParticleEmitter Plain(const char* name) {
    ParticleEmitter emitter;
    emitter.Name = name;
    return emitter;
}

ParticleEmitter Flame(const char* name, float radius, float rate, float size, float life) {
    ParticleEmitter emitter = Plain(name);
    emitter.Rate = rate;
    emitter.MaxParticles = 600;
    emitter.Shape = EmitterShape::Disc;
    emitter.Extent = {radius, 0, radius};
    emitter.Spread = 10;
    SetSpeed(emitter, 0.5f, 1.1f);
    emitter.Gravity = -1.6f;
    emitter.Drag = 0.6f;
    SetTurbulence(emitter, 1.5f, 0.4f);
    SetLife(emitter, 0.7f * life, life);
    SetSize(emitter, size, 0.3f * size);
    emitter.SizeRandom = 0.3f;
    emitter.Spin = 1.5f;
    SetColor(emitter, {1, 0.68f, 0.32f}, {1, 0.38f, 0.07f}, {0.45f, 0.07f, 0.02f});
    emitter.ColorMidPoint = 0.35f;
    emitter.Opacity = 0.9f;
    emitter.FadeIn = 0.1f;
    emitter.FadeOut = 0.5f;
    SetEmission(emitter, 2, 0.8f);
    emitter.Blend = ParticleBlend::Additive;
    return emitter;
}

ParticleEmitter Smoke(const char* name, float height, float radius, float rate, float sizeStart, float sizeEnd,
                      float grey) {
    ParticleEmitter emitter = Plain(name);
    emitter.Rate = rate;
    emitter.MaxParticles = 500;
    emitter.Shape = EmitterShape::Disc;
    emitter.Offset = {0, height, 0};
    emitter.Extent = {radius, 0, radius};
    emitter.Spread = 12;
    SetSpeed(emitter, 0.4f, 0.8f);
    // Negative like in Flame and Embers, while Sparks and Shell use positive values.
    emitter.Gravity = -0.4f;
    emitter.Wind = {0.25f, 0, 0.05f};
    emitter.Drag = 0.3f;
    SetTurbulence(emitter, 0.8f, 1);
    SetLife(emitter, 3, 5);
    SetSize(emitter, sizeStart, sizeEnd);
    emitter.SizeRandom = 0.25f;
    emitter.Spin = 0.5f;
    // The grey gets lighter with age: 0.5 becomes 0.65 and then 0.85. Nothing clamps the result,
    // so a grey above about 0.58 ends brighter than 1.
    const float mid = 1.3f * grey, end = 1.7f * grey;
    SetColor(emitter, {grey, grey, grey}, {mid, mid, mid}, {end, end, end});
    emitter.Opacity = 0.45f;
    emitter.FadeIn = 0.15f;
    emitter.FadeOut = 0.5f;
    emitter.Sprite = ParticleSprite::Smoke;
    return emitter;
}

// Takes no name, so each call returns an emitter called "Embers"; a caller that needs to tell two
// apart has to rename them.
ParticleEmitter Embers(float radius, float rate) {
    ParticleEmitter emitter = Plain("Embers");
    emitter.Rate = rate;
    emitter.MaxParticles = 300;
    emitter.Shape = EmitterShape::Disc;
    emitter.Extent = {radius, 0, radius};
    emitter.Spread = 25;
    SetSpeed(emitter, 1, 2.5f);
    emitter.Gravity = -0.5f;
    emitter.Drag = 0.4f;
    SetTurbulence(emitter, 2.5f, 0.4f);
    SetLife(emitter, 1.2f, 2.5f);
    SetSize(emitter, 0.035f, 0.02f);
    SetColor(emitter, {1, 0.6f, 0.2f}, {1, 0.3f, 0.05f}, {0.6f, 0.1f, 0.02f});
    emitter.FadeIn = 0.05f;
    emitter.FadeOut = 0.4f;
    SetEmission(emitter, 6, 2);
    emitter.Sprite = ParticleSprite::Spark;
    emitter.Blend = ParticleBlend::Additive;
    emitter.Stretch = 0.03f;
    return emitter;
}

// Sets neither Rate, BurstCount nor Shape, so how many sparks appear and from where depends on the
// defaults until the caller chooses.
ParticleEmitter Sparks(const char* name, float speedMin, float speedMax, float spread) {
    ParticleEmitter emitter = Plain(name);
    emitter.MaxParticles = 2000;
    emitter.Spread = spread;
    SetSpeed(emitter, speedMin, speedMax);
    emitter.Gravity = 9.8f;
    emitter.Drag = 0.3f;
    emitter.Collide = true;
    emitter.Bounce = 0.35f;
    SetLife(emitter, 1.2f, 2.2f);
    SetSize(emitter, 0.035f, 0.02f);
    emitter.SizeRandom = 0.3f;
    SetColor(emitter, {1, 0.85f, 0.5f}, {1, 0.5f, 0.12f}, {0.8f, 0.2f, 0.04f});
    emitter.FadeIn = 0;
    emitter.FadeOut = 0.3f;
    SetEmission(emitter, 8, 2.5f);
    emitter.Sprite = ParticleSprite::Spark;
    emitter.Blend = ParticleBlend::Additive;
    emitter.Stretch = 0.035f;
    return emitter;
}

ParticleEmitter Shell(const char* name, float x, float y, float startDelay, const XMFLOAT3& color) {
    ParticleEmitter emitter = Plain(name);
    emitter.Offset = {x, y, 0};
    // With a zero rate the particles come from the burst of 150 alone. StartDelay is a parameter
    // so that several shells in one effect can go off one after another.
    emitter.Rate = 0;
    emitter.BurstCount = 150;
    emitter.StartDelay = startDelay;
    emitter.MaxParticles = 400;
    emitter.Spread = 180;
    emitter.Gravity = 2;
    SetLife(emitter, 1.5f, 2.2f);
    SetSize(emitter, 0.06f, 0.03f);
    // Starts white and has the same colour for middle and end, so the hue stays put once the
    // middle is reached.
    SetColor(emitter, {1, 1, 1}, color, color);
    emitter.Sprite = ParticleSprite::Spark;
    emitter.Blend = ParticleBlend::Additive;
    // The shells' own choice: fast enough to spread like fireworks, and bright.
    SetSpeed(emitter, 3, 6);
    emitter.Drag = 1.2f;
    emitter.FadeIn = 0;
    emitter.FadeOut = 0.5f;
    SetEmission(emitter, 6, 2);
    emitter.Stretch = 0.03f;
    // The light takes the shell's colour, not the white of its first moment. Radius, Flicker and
    // Height are left out and keep the defaults of LightValues.
    SetLight(emitter, {.Color = color, .Intensity = 40, .Range = 30, .Fade = 0.6f});
    return emitter;
}

ParticleEmitter Orb(const char* name, float pathRadius, const XMFLOAT3& a, const XMFLOAT3& b) {
    ParticleEmitter emitter = Plain(name);
    emitter.Offset = {0, 1.2f, 0};
    emitter.PathRadius = pathRadius;
    emitter.PathSpeed = 0.35f;
    emitter.PathBob = 0.3f;
    emitter.Rate = 120;
    emitter.MaxParticles = 300;
    emitter.Spread = 180;
    SetSpeed(emitter, 0.05f, 0.25f);
    SetLife(emitter, 0.8f, 1.2f);
    SetSize(emitter, 0.18f, 0.04f);
    // The middle colour is the average of both ends, channel by channel: 1 and 0.2 give 0.6. That
    // makes the change from a to b even, with no third colour to choose.
    SetColor(emitter, a, {(a.x + b.x) / 2, (a.y + b.y) / 2, (a.z + b.z) / 2}, b);
    SetEmission(emitter, 4, 1);
    emitter.Blend = ParticleBlend::Additive;
    // Lit with the starting colour only; Fade is left out and so stays 0.
    SetLight(emitter, {.Color = a, .Intensity = 3, .Range = 5});
    return emitter;
}

} // namespace Engine::Emitters
