/*
 * Declares the emitter builders and the inline setters they are written with. The setters write
 * groups of related ParticleEmitter fields in place, so a group can't be left half changed, and
 * the last call wins. They check nothing: ranges, colours and sheet sizes are stored as given.
 */
#pragma once

#include "Gameplay/ParticleEffect.h"

// The emitters from which the built-in effects are made, and short ways to change their values.

namespace Engine::Emitters {

inline void SetColor(ParticleEmitter& emitter, const DirectX::XMFLOAT3& start, const DirectX::XMFLOAT3& mid,
                     const DirectX::XMFLOAT3& end) {
    emitter.ColorStart = start;
    emitter.ColorMid = mid;
    emitter.ColorEnd = end;
}
inline void SetColor(ParticleEmitter& emitter, const DirectX::XMFLOAT3& color) {
    SetColor(emitter, color, color, color);
}

// Stores the pair in the order given and must not sort it: SetSize and SetEmission pass start and
// end values through here, and those often fall, such as a size from 0.06 to 0.03.
inline void SetRange(float& low, float& high, float newLow, float newHigh) {
    low = newLow;
    high = newHigh;
}
inline void SetSpeed(ParticleEmitter& emitter, float min, float max) {
    SetRange(emitter.SpeedMin, emitter.SpeedMax, min, max);
}
inline void SetLife(ParticleEmitter& emitter, float min, float max) {
    SetRange(emitter.LifeMin, emitter.LifeMax, min, max);
}
inline void SetSize(ParticleEmitter& emitter, float start, float end) {
    SetRange(emitter.SizeStart, emitter.SizeEnd, start, end);
}
inline void SetEmission(ParticleEmitter& emitter, float start, float end) {
    SetRange(emitter.EmissionStart, emitter.EmissionEnd, start, end);
}
inline void SetTurbulence(ParticleEmitter& emitter, float strength, float scale) {
    emitter.Turbulence = strength;
    emitter.TurbulenceScale = scale;
}
inline void SetSheet(ParticleEmitter& emitter, const char* texture, int columns, int rows) {
    emitter.Texture = texture;
    emitter.FlipbookColumns = columns;
    emitter.FlipbookRows = rows;
}
// SetSheet doesn't read the grid from the file name, so columns and rows must be passed to match
// the sheet.
inline constexpr const char* kFireSheet = "fire_8x4.png";
inline constexpr const char* kSmokeSheet = "smoke_4x4.png";

/// The light of an emitter; Height is above it.
struct LightValues {
    DirectX::XMFLOAT3 Color;
    // Intensity and Range have no default. They are zero when left out of a braced initializer,
    // but indeterminate in a LightValues declared without one.
    float Intensity, Range, Radius = 0.1f, Flicker = 0, Height = 0, Fade = 0;
};
// Writes all the light fields, so a second call puts whatever it leaves out back to the defaults
// of LightValues instead of keeping the earlier values.
inline void SetLight(ParticleEmitter& emitter, const LightValues& light) {
    emitter.EmitLight = true;
    emitter.LightColor = light.Color;
    emitter.LightIntensity = light.Intensity;
    emitter.LightRange = light.Range;
    emitter.LightRadius = light.Radius;
    emitter.LightFlicker = light.Flicker;
    emitter.LightOffset = {0, light.Height, 0};
    emitter.LightFade = light.Fade;
}
inline constexpr DirectX::XMFLOAT3 kFireLight{1, 0.55f, 0.2f};

ParticleEmitter Plain(const char* name);
ParticleEmitter Flame(const char* name, float radius, float rate, float size, float life);
ParticleEmitter Smoke(const char* name, float height, float radius, float rate, float sizeStart, float sizeEnd,
                      float grey);
ParticleEmitter Embers(float radius, float rate);
ParticleEmitter Sparks(const char* name, float speedMin, float speedMax, float spread);
ParticleEmitter Shell(const char* name, float x, float y, float startDelay, const DirectX::XMFLOAT3& color);
ParticleEmitter Orb(const char* name, float pathRadius, const DirectX::XMFLOAT3& a, const DirectX::XMFLOAT3& b);

} // namespace Engine::Emitters
