#include "Gameplay/ParticleEffectInstance.h"
#include "Gameplay/ParticleTextureRegistry.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

namespace Engine {

namespace {

constexpr int kMaxGrid = 256;

XMFLOAT3 Mix(const XMFLOAT3& a, const XMFLOAT3& b, float share) {
    return a + (b - a) * share;
}

/// How bright an emitter's light is now, as a share of its intensity.
float LightLevel(const ParticleEmitter& emitter, const ParticleEmitterState& state, std::size_t index, float time,
                 float totalTime) {
    float level;
    if (emitter.LightFade > 0) {
        const bool hasBurst = state.LastBurstTime >= 0;
        level = hasBurst ? std::exp(-(totalTime - state.LastBurstTime) / emitter.LightFade) : 0.0f;
    } else {
        const float active = time - emitter.StartDelay;
        level = active >= 0 && (emitter.Duration <= 0 || active < emitter.Duration) ? 1.0f : 0.0f;
    }
    if (emitter.LightFlicker > 0) {
        const float h = 1.7f * static_cast<float>(index) + totalTime;
        const float noise = 0.3f * std::sin(7.3f * h + 1) + 0.5f * std::sin(13.1f * h) + 0.2f * std::sin(23.7f * h + 2);
        level *= 1 - (0.5f * noise + 0.5f) * std::clamp(emitter.LightFlicker, 0.0f, 1.0f);
    }
    return level;
}

/// Effect files may hold any number: what comes to nothing that could be drawn would spoil the whole picture.
bool IsFinite(const ParticleDraw& draw) {
    const XMFLOAT3 sum = draw.Position + draw.Velocity + draw.Color;
    return std::isfinite(sum.x + sum.y + sum.z + draw.Size + draw.Rotation + draw.Emission);
}

bool IsFinite(const Light& light) {
    const XMFLOAT3 sum = light.Position + light.Color;
    return std::isfinite(sum.x + sum.y + sum.z + light.Intensity + light.Range + light.Radius);
}

} // namespace

FlipbookFrame ChooseFlipbookFrame(const ParticleEmitter& emitter, float age, float lifetime, float random) {
    const int total = std::clamp(emitter.FlipbookColumns, 1, kMaxGrid) * std::clamp(emitter.FlipbookRows, 1, kMaxGrid);
    const int frames = emitter.FlipbookFrames < 1 || emitter.FlipbookFrames > total ? total : emitter.FlipbookFrames;
    if (frames <= 1) return {};

    const bool atFrameRate = emitter.FlipbookPlay == FlipbookPlay::FrameRate;
    const float count = static_cast<float>(frames);
    float position = atFrameRate ? std::max(0.0f, emitter.FlipbookFps) * age
                                 : count * std::clamp(age / std::max(lifetime, 0.0001f), 0.0f, 1.0f);
    if (emitter.FlipbookRandomStart) position += std::floor(count * std::clamp(random, 0.0f, 0.9999f));

    const bool wraps = atFrameRate ? emitter.FlipbookLoop : emitter.FlipbookRandomStart;
    position = wraps ? std::fmod(position, count) : std::min(position, count - 1);
    const int frame = std::clamp(static_cast<int>(position), 0, frames - 1);
    const int next = wraps ? (frame + 1) % frames : std::min(frame + 1, frames - 1);
    return {.Frame = static_cast<std::uint16_t>(frame),
            .Next = static_cast<std::uint16_t>(next),
            .Blend = emitter.FlipbookBlend && next != frame ? position - static_cast<float>(frame) : 0.0f};
}

void ParticleEffectInstance::AppendDraws(const ParticleEffect& effect, std::vector<ParticleDraw>& particles,
                                         std::vector<Light>& lights) const {
    for (std::size_t i = 0; i < std::min(EmitterStates.size(), effect.Emitters.size()); ++i) {
        const ParticleEmitter& emitter = effect.Emitters[i];
        const ParticleEmitterState& state = EmitterStates[i];

        ParticleDraw shared;
        shared.Stretch = emitter.Stretch;
        shared.Sprite = static_cast<std::int32_t>(emitter.Sprite);
        shared.Blend = static_cast<std::int32_t>(emitter.Blend);
        if (!emitter.Texture.empty())
            shared.TextureSlot = ParticleTextureRegistry::Instance().FindSlot(emitter.Texture);
        const bool textured = shared.TextureSlot != -1;
        if (textured) {
            shared.FlipbookColumns = static_cast<std::uint16_t>(std::clamp(emitter.FlipbookColumns, 1, kMaxGrid));
            shared.FlipbookRows = static_cast<std::uint16_t>(std::clamp(emitter.FlipbookRows, 1, kMaxGrid));
        }

        const float mid = std::clamp(emitter.ColorMidPoint, 0.01f, 0.99f);
        for (const Particle& particle : state.Particles) {
            const float t = particle.Age / particle.Lifetime;
            const float fadeIn = emitter.FadeIn > 0 ? std::min(1.0f, t / emitter.FadeIn) : 1.0f;
            const float fadeOut = emitter.FadeOut > 0 ? std::min(1.0f, (1 - t) / emitter.FadeOut) : 1.0f;
            const float alpha = std::clamp(fadeIn * emitter.Opacity * fadeOut, 0.0f, 1.0f);
            const float size =
                std::max(0.0f, (emitter.SizeStart + (emitter.SizeEnd - emitter.SizeStart) * t) * particle.SizeScale);
            if (!(size > 0) || !(alpha > 0)) continue;

            ParticleDraw& draw = particles.emplace_back(shared);
            draw.Position = particle.Position;
            draw.Size = size;
            draw.Color = t < mid ? Mix(emitter.ColorStart, emitter.ColorMid, t / mid)
                                 : Mix(emitter.ColorMid, emitter.ColorEnd, (t - mid) / (1 - mid));
            draw.Alpha = alpha;
            draw.Velocity = particle.Velocity;
            draw.Rotation = particle.Rotation;
            draw.Emission = emitter.EmissionStart + (emitter.EmissionEnd - emitter.EmissionStart) * t;
            draw.Random = particle.Random;
            if (textured) {
                const FlipbookFrame frame =
                    ChooseFlipbookFrame(emitter, particle.Age, particle.Lifetime, particle.Random);
                draw.Frame = frame.Frame;
                draw.NextFrame = frame.Next;
                draw.FrameBlend = frame.Blend;
            }
            if (!IsFinite(draw)) particles.pop_back();
        }

        if (!emitter.EmitLight || !emitter.Enabled || !state.HasPosition) continue;
        const float intensity = LightLevel(emitter, state, i, Time, TotalTime) * emitter.LightIntensity;
        if (!(intensity >= 0.01f)) continue;
        Light& light = lights.emplace_back();
        light.Position = state.Position + emitter.LightOffset;
        light.Color = emitter.LightColor;
        light.Intensity = intensity;
        light.Range = emitter.LightRange;
        light.Radius = emitter.LightRadius;
        if (!IsFinite(light)) lights.pop_back();
    }
}

} // namespace Engine
