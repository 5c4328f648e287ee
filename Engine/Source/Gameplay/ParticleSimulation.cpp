#include "Core/ParallelFor.h"
#include "Core/Profile.h"
#include "Gameplay/ParticleEffectInstance.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <set>

namespace Engine {

namespace {

constexpr float kLongestStep = 0.1f;
constexpr float kDead = -1.0f;
constexpr std::size_t kParticlesWorthJobs = 512;
constexpr int kParticlesPerJob = 1024;
constexpr std::uint32_t kLongestRayPeriod = 30; ///< Updates between two rays of a particle.
constexpr int kSubEmitterBudget = 2048;
constexpr int kSubEmitterPasses = 5;
constexpr std::uint32_t kLastSpawningGeneration = 2;
constexpr float kCollisionSpeed = 0.5f; ///< A softer touch is no event.
constexpr XMFLOAT3 kUp{0, 1, 0};

float Draw(std::uint32_t& state) {
    state ^= state << 13;
    state ^= state >> 17;
    state ^= state << 5;
    return static_cast<float>(state >> 8) * 0x1p-24f;
}

std::uint32_t SeedOf(std::size_t emitter, std::uint32_t instanceSeed) {
    const std::uint32_t c = static_cast<std::uint32_t>(emitter + 1) * 0x85EBCA6Bu ^ instanceSeed * 0x9E3779B9u;
    return ((c >> 15 ^ c) * 0x2C1B3C6Du) | 1u;
}

XMFLOAT3 DrawInCone(const XMFLOAT3& axis, float halfAngleDegrees, std::uint32_t& random) {
    const float limit = std::cos(DirectX::XMConvertToRadians(std::clamp(halfAngleDegrees, 0.0f, 180.0f)));
    const float cosine = 1.0f - (1.0f - limit) * Draw(random);
    const float sine = std::sqrt(std::max(0.0f, 1.0f - cosine * cosine));
    const float phi = Draw(random) * DirectX::XM_2PI;
    const XMFLOAT3 side = Normalize(Cross(std::fabs(axis.y) < 0.99f ? XMFLOAT3{1, 0, 0} : XMFLOAT3{0, 0, 1}, axis));
    return axis * cosine + side * (std::cos(phi) * sine) + Cross(axis, side) * (std::sin(phi) * sine);
}

bool HasSubEmitter(const ParticleEmitter& emitter, ParticleEvent event) {
    return std::ranges::any_of(emitter.SubEmitters,
                               [event](const SubEmitter& sub) { return sub.Event == event && sub.Count > 0; });
}

XMFLOAT3 DrawOffset(const ParticleEmitter& emitter, std::uint32_t& random) {
    const XMFLOAT3& extent = emitter.Extent;
    switch (emitter.Shape) {
    case EmitterShape::Point:
        break;
    case EmitterShape::Sphere: {
        const XMFLOAT3 direction = DrawInCone(kUp, 180, random);
        return direction * (std::cbrt(Draw(random)) * extent.x);
    }
    case EmitterShape::Box: {
        const float z = Draw(random), y = Draw(random), x = Draw(random);
        return {(2 * x - 1) * extent.x, (2 * y - 1) * extent.y, (2 * z - 1) * extent.z};
    }
    case EmitterShape::Disc:
    case EmitterShape::Ring: {
        const float angle = Draw(random) * DirectX::XM_2PI, share = Draw(random);
        const float radius =
            emitter.Shape == EmitterShape::Disc ? std::sqrt(share) * extent.x : extent.x + (share - 0.5f) * extent.y;
        return {std::cos(angle) * radius, 0, std::sin(angle) * radius};
    }
    }
    return {};
}

/// Adds up to `count` particles and returns how many there was room for.
int Spawn(const ParticleEmitter& emitter, ParticleEmitterState& state, const XMFLOAT3& point, int count,
          const XMFLOAT3& inherited, std::uint8_t generation) {
    const XMFLOAT3 axis = LengthSquared(emitter.Direction) > 1e-6f ? Normalize(emitter.Direction) : kUp;
    const bool reportsBirth = HasSubEmitter(emitter, ParticleEvent::Birth);
    std::uint32_t& random = state.Random;
    const auto room =
        static_cast<std::int64_t>(emitter.MaxParticles) - static_cast<std::int64_t>(state.Particles.size());
    const int added = static_cast<int>(std::clamp<std::int64_t>(count, 0, std::max<std::int64_t>(room, 0)));
    for (int i = 0; i < added; ++i) {
        const XMFLOAT3 offset = DrawOffset(emitter, random);
        const XMFLOAT3 direction = DrawInCone(axis, emitter.Spread, random);
        XMFLOAT3 velocity = direction * (emitter.SpeedMin + (emitter.SpeedMax - emitter.SpeedMin) * Draw(random));
        if (emitter.OutwardSpeed != 0) {
            const XMFLOAT3 outward = LengthSquared(offset) > 1e-8f ? Normalize(offset) : DrawInCone(axis, 180, random);
            velocity += outward * ((0.6f + 0.39999998f * Draw(random)) * emitter.OutwardSpeed);
        }

        Particle& particle = state.Particles.emplace_back();
        particle.Position = point + offset;
        particle.Velocity = inherited + velocity;
        const float longest = std::max(emitter.LifeMin, emitter.LifeMax);
        particle.Lifetime = std::max(0.01f, emitter.LifeMin + (longest - emitter.LifeMin) * Draw(random));
        particle.SizeScale = 1 + (2 * Draw(random) - 1) * std::clamp(emitter.SizeRandom, 0.0f, 1.0f);
        particle.Rotation = Draw(random) * DirectX::XM_2PI;
        particle.Spin = (2 * Draw(random) - 1) * emitter.Spin;
        particle.Random = Draw(random);
        particle.Generation = generation;
        if (reportsBirth)
            state.Events.push_back({particle.Position, particle.Velocity, ParticleEvent::Birth, generation});
    }
    return added;
}

std::int32_t SaturatingAdd(std::int32_t value, double more) {
    return static_cast<std::int32_t>(std::min<double>(value + more, std::numeric_limits<std::int32_t>::max()));
}

/// Keeps the text of an effect's name alive for the trace that points to it.
const char* NameForTrace(const std::string& name) {
    static std::mutex mutex;
    static std::set<std::string> names;
    const std::lock_guard lock(mutex);
    return names.insert(name.empty() ? "Particle effect" : name).first->c_str();
}

} // namespace

/// What all particles of one emitter share during one update.
struct ParticleEffectInstance::StepConstants {
    StepConstants(const ParticleEffectInstance& instance, const ParticleEmitter& emitter, ParticleEmitterState& state,
                  float dt);

    /// Moves particle `index`; false when it died.
    bool Step(std::uint32_t index, Particle& particle) const;

private:
    bool IsInRayBudget(std::uint32_t index) const;
    void CastRay(Particle& particle) const;
    XMFLOAT3 Acceleration(const Particle& particle) const;
    /// Lets the particle answer a touch of a plane; false when that kills it.
    bool Collide(Particle& particle, const XMFLOAT3& normal) const;

    const ParticleEffectInstance& m_Instance;
    const ParticleEmitter& m_Emitter;
    XMFLOAT3 m_Centre;
    XMFLOAT3 m_Acceleration;
    float m_Dt;
    float m_DragFactor;
    float m_Bounce, m_Friction;
    float m_InverseTurbulenceScale;
    std::uint32_t m_Count;
    std::uint32_t m_RayBudget = 0;
    std::uint32_t m_RayStart = 0;
    float m_RaySeconds = 0; ///< How far ahead a ray must look until the particle's next one.
};

ParticleEffectInstance::StepConstants::StepConstants(const ParticleEffectInstance& instance,
                                                     const ParticleEmitter& emitter, ParticleEmitterState& state,
                                                     float dt)
    : m_Instance(instance),
      m_Emitter(emitter),
      m_Centre(state.Position),
      m_Acceleration{emitter.Wind.x, emitter.Wind.y - emitter.Gravity, emitter.Wind.z},
      m_Dt(dt),
      m_DragFactor(std::exp(-std::max(0.0f, emitter.Drag) * dt)),
      m_Bounce(std::clamp(emitter.Bounce, 0.0f, 1.0f)),
      m_Friction(std::clamp(emitter.Friction, 0.0f, 1.0f)),
      m_InverseTurbulenceScale(1.0f / std::max(emitter.TurbulenceScale, 0.01f)),
      m_Count(static_cast<std::uint32_t>(state.Particles.size())) {
    if (emitter.CollideScene && instance.World && m_Count > 0) {
        m_RayBudget = std::min(static_cast<std::uint32_t>(std::max(emitter.CollisionRays, 1)), m_Count);
        m_RayStart = state.RayCursor % m_Count;
        const std::uint32_t period = std::min((m_Count + m_RayBudget - 1) / m_RayBudget, kLongestRayPeriod);
        m_RaySeconds = static_cast<float>(period + 1) * dt;
    }
    state.RaysThisUpdate = m_RayBudget;
    state.RayCursor = m_Count > 0 ? (m_RayStart + m_RayBudget) % m_Count : 0;
}

bool ParticleEffectInstance::StepConstants::IsInRayBudget(std::uint32_t index) const {
    const std::uint32_t place = index >= m_RayStart ? index - m_RayStart : index + m_Count - m_RayStart;
    return place < m_RayBudget;
}

void ParticleEffectInstance::StepConstants::CastRay(Particle& particle) const {
    const float reach = Length(particle.Velocity) * m_RaySeconds;
    if (!(reach > 0.001f)) return;
    const auto hit = m_Instance.World->RayCast(particle.Position, particle.Velocity, reach + 0.05f,
                                               {.LayerMask = m_Instance.CollisionMask, .Accept = {}});
    particle.HasHit = hit.has_value();
    if (!hit) return;
    particle.HitPoint = hit->Point;
    particle.HitNormal = hit->Normal;
}

XMFLOAT3 ParticleEffectInstance::StepConstants::Acceleration(const Particle& particle) const {
    XMFLOAT3 acceleration = m_Acceleration;
    if (m_Emitter.Turbulence != 0) {
        const XMFLOAT3 s = particle.Position * m_InverseTurbulenceScale;
        const float u = 10 * particle.Random + m_Instance.TotalTime;
        const XMFLOAT3 noise{std::sin(2.3f * s.z + 1.3f * u + 1) + std::sin(1.7f * s.y + 0.9f * u),
                             std::sin(2.1f * s.x + 0.7f * u + 3) + std::sin(1.9f * s.z + 1.1f * u + 2),
                             std::sin(1.6f * s.x + 1.2f * u + 4) + std::sin(2.4f * s.y + 0.8f * u + 5)};
        acceleration += noise * (0.5f * m_Emitter.Turbulence);
    }
    if (m_Emitter.Swirl != 0 || m_Emitter.Attraction != 0) {
        const XMFLOAT3 inward = m_Centre - particle.Position;
        if (inward.x * inward.x + inward.z * inward.z > 1e-6f)
            acceleration += Normalize({-inward.z, 0, inward.x}) * m_Emitter.Swirl;
        if (LengthSquared(inward) > 1e-6f) acceleration += Normalize(inward) * m_Emitter.Attraction;
    }
    return acceleration;
}

bool ParticleEffectInstance::StepConstants::Collide(Particle& particle, const XMFLOAT3& normal) const {
    const float normalSpeed = Dot(normal, particle.Velocity);
    if (-normalSpeed >= kCollisionSpeed) particle.Collided = true;
    switch (m_Emitter.OnCollision) {
    case CollisionResponse::Die:
        particle.Collided = true;
        particle.Lifetime = kDead;
        return false;
    case CollisionResponse::Stick:
        particle.Stuck = true;
        particle.Velocity = {};
        return true;
    case CollisionResponse::Bounce:
        break;
    }
    const XMFLOAT3 tangential = particle.Velocity - normal * normalSpeed;
    particle.Velocity = tangential * (1 - m_Friction) - normal * (normalSpeed * m_Bounce);
    return true;
}

bool ParticleEffectInstance::StepConstants::Step(std::uint32_t index, Particle& particle) const {
    particle.Collided = false;
    particle.Age += m_Dt;
    if (particle.Lifetime <= particle.Age) {
        particle.Lifetime = kDead;
        return false;
    }
    if (!particle.Stuck) {
        if (m_RayBudget > 0 && IsInRayBudget(index)) CastRay(particle);
        particle.Velocity = (particle.Velocity + Acceleration(particle) * m_Dt) * m_DragFactor;
        particle.Position += particle.Velocity * m_Dt;

        // The last ray gave a plane: it counts once the particle has just crossed it, not when it passed far behind.
        if (m_RayBudget > 0 && particle.HasHit) {
            const float depth = Dot(particle.Position - particle.HitPoint, particle.HitNormal);
            const float normalSpeed = Dot(particle.HitNormal, particle.Velocity);
            if (depth < 0 && normalSpeed < 0 && depth > 2 * m_Dt * normalSpeed - 0.05f) {
                particle.Position += particle.HitNormal * (0.002f - depth);
                if (!Collide(particle, XMFLOAT3(particle.HitNormal))) return false;
            }
        }
        if (m_Emitter.Collide && particle.Position.y < m_Instance.GroundHeight && particle.Velocity.y < 0) {
            particle.Position.y = m_Instance.GroundHeight;
            if (!Collide(particle, kUp)) return false;
        }
    }
    particle.Rotation += particle.Spin * m_Dt;
    return true;
}

void ParticleEffectInstance::Reset() {
    EmitterStates.clear();
    Time = 0;
    RestartPending = true;
}

std::size_t ParticleEffectInstance::ParticleCount() const {
    std::size_t count = 0;
    for (const ParticleEmitterState& state : EmitterStates) count += state.Particles.size();
    return count;
}

void ParticleEffectInstance::Update(const ParticleEffect& effect, const XMFLOAT3& origin, float dt) {
    const TraceScope trace(IsRecordingTrace() ? NameForTrace(effect.Name) : nullptr);
    dt = dt > 0 ? std::min(dt, kLongestStep) : 0.0f;
    GroundHeight = origin.y;
    RaysCast = SubEmitted = SubDropped = 0;

    while (EmitterStates.size() < effect.Emitters.size()) {
        const std::uint32_t seed = SeedOf(EmitterStates.size(), Seed);
        EmitterStates.emplace_back().Random = seed;
    }
    EmitterStates.resize(effect.Emitters.size());
    if (std::exchange(RestartPending, false)) ++Cycles;

    Time += dt;
    TotalTime += dt;
    if (effect.Duration > 0 && Time >= effect.Duration) {
        ++Cycles;
        Time = std::fmod(Time, effect.Duration);
        for (ParticleEmitterState& state : EmitterStates) {
            state.SpawnCarry = 0;
            state.BurstsThisCycle = 0;
        }
    }

    const int emitters = static_cast<int>(EmitterStates.size());
    ParallelFor("Particle emitters", emitters, ParticleCount() < kParticlesWorthJobs ? emitters : 1,
                [&](int first, int end) {
                    for (int i = first; i < end; ++i) StepEmitter(effect, static_cast<std::size_t>(i), origin, dt);
                });
    for (const ParticleEmitterState& state : EmitterStates) RaysCast += static_cast<std::int32_t>(state.RaysThisUpdate);
    DispatchSubEmitters(effect);
}

void ParticleEffectInstance::StepEmitter(const ParticleEffect& effect, std::size_t index, const XMFLOAT3& origin,
                                         float dt) {
    const ParticleEmitter& emitter = effect.Emitters[index];
    ParticleEmitterState& state = EmitterStates[index];

    const float turn = emitter.PathSpeed * DirectX::XM_2PI * Time;
    const XMFLOAT3 path{std::cos(turn) * emitter.PathRadius, std::sin(2 * turn) * emitter.PathBob,
                        std::sin(turn) * emitter.PathRadius};
    const XMFLOAT3 position = origin + emitter.Offset + path;
    state.PreviousPosition = state.HasPosition ? state.Position : position;
    state.Position = position;
    state.HasPosition = true;

    const StepConstants constants(*this, emitter, state, dt);
    std::atomic<bool> anyDied = false;
    ParallelFor(
        "Particle simulation", static_cast<int>(state.Particles.size()), kParticlesPerJob, [&](int first, int end) {
            bool died = false;
            for (int i = first; i < end; ++i)
                died |= !constants.Step(static_cast<std::uint32_t>(i), state.Particles[static_cast<std::size_t>(i)]);
            if (died) anyDied.store(true, std::memory_order_relaxed);
        });

    const bool reportsCollision = HasSubEmitter(emitter, ParticleEvent::Collision);
    const bool reportsDeath = HasSubEmitter(emitter, ParticleEvent::Death);
    if (reportsCollision || reportsDeath) {
        for (const Particle& particle : state.Particles) {
            if (reportsCollision && particle.Collided)
                state.Events.push_back(
                    {particle.Position, particle.Velocity, ParticleEvent::Collision, particle.Generation});
            if (reportsDeath && particle.Lifetime == kDead)
                state.Events.push_back(
                    {particle.Position, particle.Velocity, ParticleEvent::Death, particle.Generation});
        }
    }
    if (anyDied) std::erase_if(state.Particles, [](const Particle& particle) { return particle.Lifetime == kDead; });
    if (emitter.Enabled) Emit(emitter, state, dt);
}

void ParticleEffectInstance::Emit(const ParticleEmitter& emitter, ParticleEmitterState& state, float dt) const {
    const float time = Time - emitter.StartDelay;
    if (!(time >= 0)) return;
    const auto isFull = [&] {
        return static_cast<std::int64_t>(state.Particles.size()) >= static_cast<std::int64_t>(emitter.MaxParticles);
    };

    // Continuous: spread along the way that the emitter went.
    if ((emitter.Duration <= 0 || time < emitter.Duration) && emitter.Rate > 0) {
        const float due = std::min(1e6f, emitter.Rate * dt + state.SpawnCarry); // in this order also for not-a-number
        const int count = static_cast<int>(due);
        state.SpawnCarry = due - static_cast<float>(count);
        const XMFLOAT3 way = state.Position - state.PreviousPosition;
        for (int j = 1; j <= count && !isFull(); ++j)
            Spawn(emitter, state, state.PreviousPosition + way * (static_cast<float>(j) / static_cast<float>(count)), 1,
                  {}, 0);
    }

    if (emitter.BurstCount <= 0) return;
    const bool repeats = emitter.BurstInterval > 0;
    const auto isDue = [&] {
        const float start = repeats ? static_cast<float>(state.BurstsThisCycle) * emitter.BurstInterval : 0.0f;
        return time >= start && (repeats || state.BurstsThisCycle == 0) &&
               (emitter.Duration <= 0 || start < emitter.Duration || state.BurstsThisCycle == 0);
    };
    while (isDue()) {
        state.LastBurstTime = TotalTime;
        if (repeats && isFull()) {
            // No room for what is still due: only the counters catch up, however short the interval.
            const double until = emitter.Duration > 0 ? std::min(time, emitter.Duration) : time;
            const double bursts = std::floor(until / emitter.BurstInterval) + 1;
            const double missed = std::max(1.0, bursts - state.BurstsThisCycle);
            state.BurstsThisCycle = SaturatingAdd(state.BurstsThisCycle, missed);
            state.BurstsTotal = SaturatingAdd(state.BurstsTotal, missed);
            return;
        }
        Spawn(emitter, state, state.Position, emitter.BurstCount, {}, 0);
        state.BurstsThisCycle = SaturatingAdd(state.BurstsThisCycle, 1);
        state.BurstsTotal = SaturatingAdd(state.BurstsTotal, 1);
    }
}

void ParticleEffectInstance::DispatchSubEmitters(const ParticleEffect& effect) {
    int budget = kSubEmitterBudget;
    std::vector<ParticleEventRecord> events;
    struct Target {
        const SubEmitter& Sub;
        const ParticleEmitter& Emitter;
        ParticleEmitterState& State;
    };
    std::vector<Target> targets;
    for (int pass = 0; pass < kSubEmitterPasses; ++pass) {
        bool anyEvents = false;
        for (std::size_t source = 0; source < EmitterStates.size(); ++source) {
            if (EmitterStates[source].Events.empty()) continue;
            anyEvents = true;
            events.clear();
            events.swap(EmitterStates[source].Events);
            targets.clear();
            for (const SubEmitter& sub : effect.Emitters[source].SubEmitters) {
                const auto target = std::ranges::find(effect.Emitters, sub.Emitter, &ParticleEmitter::Name);
                if (target == effect.Emitters.end() || !target->Enabled || sub.Count <= 0) continue;
                const auto index = static_cast<std::size_t>(target - effect.Emitters.begin());
                targets.push_back({sub, *target, EmitterStates[index]});
            }
            for (const ParticleEventRecord& event : events) {
                for (const auto& [sub, target, state] : targets) {
                    if (sub.Event != event.Kind) continue;
                    if (sub.Chance < 1 && !(Draw(EmitterStates[source].Random) < sub.Chance)) continue;
                    if (event.Generation > kLastSpawningGeneration || budget <= 0) {
                        SubDropped = SaturatingAdd(SubDropped, sub.Count);
                        continue;
                    }
                    const int count = std::min(budget, sub.Count);
                    SubDropped = SaturatingAdd(SubDropped, sub.Count - count);
                    const int added = Spawn(target, state, event.Position, count, event.Velocity * sub.InheritVelocity,
                                            static_cast<std::uint8_t>(event.Generation + 1));
                    budget -= added;
                    SubEmitted += added;
                }
            }
        }
        if (!anyEvents) return;
    }
    for (ParticleEmitterState& state : EmitterStates) state.Events.clear();
}

} // namespace Engine
