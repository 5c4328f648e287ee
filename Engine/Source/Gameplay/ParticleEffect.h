#pragma once

#include "Platform/Math/DirectXMath.h"

#include <cstdint>
#include <string>
#include <vector>

namespace Engine {

// The names of the values are the texts of effect files.
enum class EmitterShape : std::int32_t { Point, Sphere, Box, Disc, Ring };
enum class CollisionResponse : std::int32_t { Bounce, Die, Stick };
enum class ParticleSprite : std::int32_t { Glow, Smoke, Spark, Ring, Star, Flake };
enum class ParticleBlend : std::int32_t { Alpha, Additive };
enum class FlipbookPlay : std::int32_t { OverLife, FrameRate };
enum class ParticleEvent : std::int32_t { Birth, Death, Collision };

/// Particles that an event of another particle sets free.
struct SubEmitter {
    ParticleEvent Event = ParticleEvent::Death;
    std::string Emitter; ///< The first emitter of this name in the same effect.
    std::int32_t Count = 1;
    float Chance = 1;
    float InheritVelocity = 0; ///< Share of the parent's velocity.
};

/// Describes one source of particles. Metres, seconds and degrees; +Y is up; colours are linear.
struct ParticleEmitter {
    std::string Name = "Emitter";
    bool Enabled = true;

    // How many and when
    float Rate = 20; ///< Per second.
    std::int32_t BurstCount = 0;
    float BurstInterval = 0; ///< 0: one burst at the start of the cycle.
    float StartDelay = 0;
    float Duration = 0; ///< After the delay; 0: without end.
    std::int32_t MaxParticles = 1000;

    // Where
    EmitterShape Shape = EmitterShape::Point;
    DirectX::XMFLOAT3 Offset;
    DirectX::XMFLOAT3 Extent{0.2f, 0.2f, 0.2f}; ///< Radius in x; ring width in y; half sizes of a box.
    float PathRadius = 0;                       ///< Of a horizontal circle that the emitter travels.
    float PathSpeed = 0;                        ///< Turns per second.
    float PathBob = 0;                          ///< Height of its waves, two a turn.

    // How they start
    DirectX::XMFLOAT3 Direction{0, 1, 0};
    float Spread = 15; ///< Half angle of the launch cone.
    float SpeedMin = 1, SpeedMax = 2;
    float OutwardSpeed = 0; ///< Away from the emitter's centre.

    // How they move
    float Gravity = 0;      ///< Positive pulls down.
    DirectX::XMFLOAT3 Wind; ///< Acceleration.
    float Drag = 0;
    float Turbulence = 0;
    float TurbulenceScale = 1;
    float Swirl = 0;      ///< Round the emitter's vertical axis.
    float Attraction = 0; ///< Towards the emitter.
    bool Collide = false; ///< With the plane at the effect's height.
    bool CollideScene = false;
    CollisionResponse OnCollision = CollisionResponse::Bounce;
    float Bounce = 0.3f;
    float Friction = 0.3f;
    std::int32_t CollisionRays = 256; ///< Per update at most.

    // How they look
    float LifeMin = 1, LifeMax = 2;
    float SizeStart = 0.2f, SizeEnd = 0.4f;
    float SizeRandom = 0.2f;
    float Spin = 0; ///< Radians per second, either way.
    DirectX::XMFLOAT3 ColorStart{1, 1, 1}, ColorMid{1, 1, 1}, ColorEnd{1, 1, 1};
    float ColorMidPoint = 0.5f;
    float Opacity = 1;
    float FadeIn = 0.1f, FadeOut = 0.3f; ///< Shares of the life.
    float EmissionStart = 0, EmissionEnd = 0;
    ParticleSprite Sprite = ParticleSprite::Glow;
    ParticleBlend Blend = ParticleBlend::Alpha;
    float Stretch = 0;
    std::string Texture; ///< In Assets/Effects/Textures; empty: the built-in sprite.
    std::int32_t FlipbookColumns = 1, FlipbookRows = 1;
    std::int32_t FlipbookFrames = 0; ///< 0: all.
    Engine::FlipbookPlay FlipbookPlay = Engine::FlipbookPlay::OverLife;
    float FlipbookFps = 24;
    bool FlipbookLoop = true;
    bool FlipbookRandomStart = false;
    bool FlipbookBlend = true;

    // Light
    bool EmitLight = false;
    DirectX::XMFLOAT3 LightColor{1, 0.6f, 0.25f};
    float LightIntensity = 5;
    float LightRange = 8;
    float LightRadius = 0.1f;
    float LightFlicker = 0; ///< 0..1.
    DirectX::XMFLOAT3 LightOffset;
    float LightFade = 0; ///< Above 0: flashes with each burst and fades with this time constant.

    std::string BurstSound; ///< For the owner of the effect.
    std::vector<SubEmitter> SubEmitters;
};

/// A named set of emitters. Running instances share it and never change it.
struct ParticleEffect {
    std::string Name = "New Effect";
    float Duration = 0; ///< Of a cycle; 0: never starts again.
    std::string Sound;  ///< For the owner of the effect.
    std::vector<ParticleEmitter> Emitters;
};

} // namespace Engine
