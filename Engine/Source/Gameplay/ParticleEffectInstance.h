#pragma once

#include "Gameplay/ParticleEffect.h"
#include "Physics/CollisionWorld.h"
#include "View/Light.h"
#include "View/ParticleDraw.h"

#include <atomic>
#include <vector>

namespace Engine {

struct Particle {
    DirectX::XMFLOAT3 Position, Velocity;
    float Age = 0;
    float Lifetime = 0; ///< -1 marks a dead particle.
    float SizeScale = 1;
    float Rotation = 0;                    ///< Radians.
    float Spin = 0;                        ///< Radians per second.
    float Random = 0;                      ///< 0..1, fixed at birth.
    DirectX::XMFLOAT3 HitPoint, HitNormal; ///< What its last ray met.
    std::uint8_t Generation = 0;           ///< 0 for emitted particles, one more for each sub-emitter on the way.
    bool HasHit = false;
    bool Stuck = false;
    bool Collided = false; ///< In this step.
};

struct ParticleEventRecord {
    DirectX::XMFLOAT3 Position, Velocity;
    ParticleEvent Kind = ParticleEvent::Death;
    std::uint32_t Generation = 0;
};

/// One emitter of a running effect.
struct ParticleEmitterState {
    std::vector<Particle> Particles; ///< In the order of their birth.
    std::vector<ParticleEventRecord> Events;
    DirectX::XMFLOAT3 Position, PreviousPosition;
    float SpawnCarry = 0;
    std::int32_t BurstsThisCycle = 0;
    std::int32_t BurstsTotal = 0;
    float LastBurstTime = -1;
    std::uint32_t Random = 1;
    std::uint32_t RayCursor = 0;
    std::uint32_t RaysThisUpdate = 0;
    bool HasPosition = false;
};

/// One running copy of an effect:
///
///     instance.Update(effect, position, dt);
///     instance.AppendDraws(effect, view.Particles, view.Lights);
///
/// The same effect must be given at every call between two resets.
class ParticleEffectInstance {
public:
    explicit ParticleEffectInstance(std::uint32_t seed = 1) : Seed(seed) {}

    /// Drops all particles; the next update starts again.
    void Reset();
    /// Steps are held within 0 and 0.1 s.
    void Update(const ParticleEffect& effect, const DirectX::XMFLOAT3& origin, float dt);
    void AppendDraws(const ParticleEffect& effect, std::vector<ParticleDraw>& particles,
                     std::vector<Light>& lights) const;

    std::size_t ParticleCount() const;

    std::vector<ParticleEmitterState> EmitterStates;
    float Time = 0; ///< Into the current cycle.
    float TotalTime = 0;
    std::int32_t Cycles = 0; ///< Grows at every start and every new cycle.
    bool RestartPending = false;
    float GroundHeight = 0;
    std::uint32_t Seed = 1;
    const CollisionWorld* World = nullptr; ///< Null turns collisions with the scene off.
    std::uint32_t CollisionMask = 0xFFFFFFFF;

    // Of the last update
    std::int32_t RaysCast = 0;
    std::int32_t SubEmitted = 0;
    std::int32_t SubDropped = 0;

private:
    struct StepConstants;

    void StepEmitter(const ParticleEffect& effect, std::size_t index, const DirectX::XMFLOAT3& origin, float dt);
    void Emit(const ParticleEmitter& emitter, ParticleEmitterState& state, float dt) const;
    void DispatchSubEmitters(const ParticleEffect& effect);
};

/// Which frames of its texture a particle shows.
struct FlipbookFrame {
    std::uint16_t Frame = 0, Next = 0;
    float Blend = 0; ///< Weight of the next frame.
};
FlipbookFrame ChooseFlipbookFrame(const ParticleEmitter& emitter, float age, float lifetime, float random);

} // namespace Engine
