/*
 * Works out how each placed voice reaches the listener's ears and sends the results to the mixer
 * in one batch. AddEmitter stores a sound in the slot its voice id names. Update then smooths
 * velocities, blends the reverb zones, casts a limited number of occlusion rays, computes the
 * mixes and frees the slots of voices that no longer play. Distances, rays and zones are measured
 * from the listener, so SetListener belongs before Update.
 */
#include "Audio/SpatialAudio.h"

#include "Physics/VectorMath.h"

#include <algorithm>
#include <chrono>
#include <cmath>

namespace Engine {
namespace {

// Enough for 64 emitters in one update.
constexpr int kRaysPerFrame = 192, kRaysPerEmitter = 3;
constexpr float kTeleport = 25; // metres in one frame that no sound source flies

/// Follows the velocity that the positions show; a teleport isn't motion.
void SmoothVelocity(XMFLOAT3& velocity, const XMFLOAT3& position, XMFLOAT3& previous, float dt) {
    const XMFLOAT3 moved = position - previous;
    previous = position;
    // Negated so that a not-a-number distance resets the velocity too. Otherwise the velocity
    // moves towards the measured one by a share that depends on dt, about 24% at 1/60 s, so the
    // smoothing takes equally long at different frame rates. dt must be above zero.
    if (!(Length(moved) <= kTeleport))
        velocity = {};
    else
        velocity = velocity + (moved * (1 / dt) - velocity) * (1 - std::exp(-dt / 0.06f));
}

float Blend(float from, float to, float share) {
    return from + (to - from) * share;
}

} // namespace

SpatialAudio::SpatialAudio(std::shared_ptr<AudioMixer> mixer) : m_Mixer(std::move(mixer)) {
    const std::size_t voices = m_Mixer ? m_Mixer->VoiceCount() : 0;
    // One slot for each mixer voice, as the voice id holds the index. The reserve spares Update
    // from allocating.
    m_Emitters.resize(voices);
    m_Updates.reserve(voices);
}

void SpatialAudio::SetListener(const XMFLOAT3& position, const XMFLOAT3& forward, const XMFLOAT3& up,
                               const std::optional<XMFLOAT3>& velocity) {
    if (!IsFinite(position)) return;
    Listener.Position = position;
    // Without this, the first Update would take the way from the initial position for motion.
    if (!Listener.HasPrevious) Listener.PreviousPosition = position;
    Listener.HasPrevious = true;
    Listener.Forward = NormalizeOr(forward, {0, 0, 1});
    Listener.Up = NormalizeOr(up, {0, 1, 0});
    Listener.HasVelocity = velocity && IsFinite(*velocity);
    if (Listener.HasVelocity) Listener.Velocity = *velocity;
}

void SpatialAudio::AddEmitter(VoiceId voice, const Sound3DParams& values, const EmitterState& state, std::string name,
                              float occlusion) {
    // The low 32 bits are the slot, and the high ones aren't zero for a real voice: 0x300000005
    // and 0x400000005 are different voices in slot 5.
    const std::size_t index = voice & 0xFFFFFFFF;
    if (voice >> 32 == 0 || index >= m_Emitters.size()) return;
    Emitter& emitter = m_Emitters[index];
    emitter = Emitter();
    emitter.Voice = voice;
    emitter.Name = std::move(name);
    emitter.Values = values;
    emitter.State = state;
    emitter.PreviousPosition = state.Position;
    // A velocity of zero counts as not given, and Update then derives it from the positions.
    emitter.HasVelocity = state.Velocity != XMFLOAT3{};
    // Equal values, so the first Update has nothing to fade.
    emitter.Occlusion = emitter.TargetOcclusion = occlusion;
}

SpatialAudio::Emitter* SpatialAudio::FindEmitter(VoiceId voice) {
    // The whole id is compared, so an earlier voice's id doesn't find the sound that now has its
    // slot.
    const std::size_t index = voice & 0xFFFFFFFF;
    return voice >> 32 != 0 && index < m_Emitters.size() && m_Emitters[index].Voice == voice ? &m_Emitters[index]
                                                                                             : nullptr;
}

// Gives the blocked share of three rays: 0, 1/3, 2/3 or 1. It also leaves Rays, Targets and Hits
// in the emitter, with one bit of Hits for each blocked ray.
float SpatialAudio::ComputeOcclusion(Emitter& emitter) const {
    emitter.Rays = 0;
    emitter.Hits = 0;
    const XMFLOAT3 offset = emitter.State.Position - Listener.Position;
    const float distance = Length(offset);
    if (!IsBlocked || !(distance > 0.6f) || !std::isfinite(distance)) return 0;

    // Three lines instead of one: a thin post dims a sound, a wall muffles it.
    const XMFLOAT3 direction = offset * (1 / distance);
    // If the sound lies straight along Up, the cross product vanishes, so a second axis and then a
    // fixed one stand in.
    const XMFLOAT3 side =
        NormalizeOr(Cross(direction, Listener.Up), NormalizeOr(Cross(direction, {0, 0, 1}), {1, 0, 0}));
    const XMFLOAT3 up = NormalizeOr(Cross(side, direction), {0, 1, 0});
    // A quarter of the distance, at most 0.75 m: 1 m gives 0.25, and from 3 m on it stays 0.75.
    const float spread = std::min(0.75f, 0.25f * distance);
    emitter.Targets[0] = emitter.State.Position;
    emitter.Targets[1] = emitter.State.Position + side * spread;
    emitter.Targets[2] = emitter.State.Position + up * spread;
    int blocked = 0;
    for (int i = 0; i < kRaysPerEmitter; ++i) {
        const XMFLOAT3 ray = emitter.Targets[i] - Listener.Position;
        // Ends the ray 0.3 m before its target, so that a surface right at the source doesn't
        // block it: a 3 m ray keeps 0.9 of its length, 2.7 m.
        const float kept = 1 - std::min(1.0f, 0.3f / std::max(0.001f, Length(ray)));
        if (!IsBlocked(Listener.Position, Listener.Position + ray * kept)) continue;
        emitter.Hits |= 1u << i;
        ++blocked;
    }
    emitter.Rays = kRaysPerEmitter;
    return static_cast<float>(blocked) / kRaysPerEmitter;
}

void SpatialAudio::UpdateReverb() {
    ReverbParams params = DefaultReverb;
    // Goes from last to first and blends each zone over the result so far, so the earliest zone in
    // the list has the final say.
    for (std::size_t i = Zones.size(); i-- > 0;) {
        const ReverbZone& zone = Zones[i];
        const XMFLOAT3 low = Listener.Position - zone.Min, high = zone.Max - Listener.Position;
        // Distance to the nearest face, negative outside the box.
        const float inside = std::min({low.x, low.y, low.z, high.x, high.y, high.z});
        float share = inside >= 0 ? 1.0f : 0.0f;
        if (zone.BlendDistance > 0) {
            // The blend is centred on the face: with a BlendDistance of 2, the share is 1 from 1 m
            // inside, 0.5 on the face and 0 from 1 m outside.
            const float t = std::clamp(inside / zone.BlendDistance + 0.5f, 0.0f, 1.0f);
            share = t * t * (3 - 2 * t);
        }
        params.Decay = Blend(params.Decay, zone.Params.Decay, share);
        params.Damping = Blend(params.Damping, zone.Params.Damping, share);
        params.Wet = Blend(params.Wet, zone.Params.Wet, share);
        params.PreDelay = Blend(params.PreDelay, zone.Params.PreDelay, share);
    }
    // Sends the reverb only when it has changed.
    if (m_SentReverb == params) return;
    m_SentReverb = params;
    m_Mixer->SetReverb(params, false);
}

void SpatialAudio::CastRays() {
    if (!IsBlocked || m_Emitters.empty()) return;
    int budget = kRaysPerFrame;
    // m_Cursor keeps its place between updates, so when the budget runs out the next update goes
    // on with the emitters that are still waiting. Counting the visited slots ends the round
    // before one is checked twice.
    for (std::size_t visited = 0; visited < m_Emitters.size() && budget >= kRaysPerEmitter; ++visited) {
        Emitter& emitter = m_Emitters[m_Cursor];
        m_Cursor = (m_Cursor + 1) % m_Emitters.size();
        if (emitter.Voice == 0 || !emitter.Values.Occlusion) continue;
        if (!(Length(emitter.State.Position - Listener.Position) < emitter.Values.MaxDistance)) continue;
        emitter.TargetOcclusion = ComputeOcclusion(emitter);
        m_Stats.Rays += emitter.Rays;
        budget -= kRaysPerEmitter;
    }
}

void SpatialAudio::Update(float dt) {
    m_Stats.Sounds = m_Stats.Audible = m_Stats.Occluded = m_Stats.Rays = 0;
    const auto start = std::chrono::steady_clock::now();
    // UpdateReverb and the batch below use the mixer without a test of their own, so this return
    // has to come first.
    if (!m_Mixer) return;
    // Smoothing divides by dt. With an unusable dt the mixes are still computed and sent, and only
    // the smoothing pauses.
    const bool hasTime = std::isfinite(dt) && dt > 1e-5f;
    if (hasTime && !Listener.HasVelocity)
        SmoothVelocity(Listener.Velocity, Listener.Position, Listener.PreviousPosition, dt);

    UpdateReverb();
    CastRays();

    // About 43% of the remaining difference at 1/60 s, so occlusion glides when rays change their
    // answer.
    const float share = hasTime ? 1 - std::exp(-dt / 0.03f) : 0;
    m_Updates.clear();
    for (Emitter& emitter : m_Emitters) {
        if (emitter.Voice == 0) continue;
        if (hasTime && !emitter.HasVelocity)
            SmoothVelocity(emitter.State.Velocity, emitter.State.Position, emitter.PreviousPosition, dt);
        if (!emitter.Values.Occlusion) emitter.TargetOcclusion = 0;
        emitter.Occlusion += (emitter.TargetOcclusion - emitter.Occlusion) * share;
        const SpatialMix mix =
            ComputeSpatialMix(Listener, emitter.State, emitter.Values, emitter.Occlusion, Headphones);
        emitter.Level = 0.5f * (mix.LeftGain + mix.RightGain);
        // Playing starts as false; a voice for which ApplySpatial leaves it so loses its slot
        // below.
        m_Updates.push_back({emitter.Voice, mix, false});
        ++m_Stats.Sounds;
        if (DistanceGain(Length(emitter.State.Position - Listener.Position), emitter.Values) > 0) ++m_Stats.Audible;
        if (emitter.Occlusion > 0.5f) ++m_Stats.Occluded;
    }
    m_Mixer->ApplySpatial(m_Updates);
    for (const SpatialUpdate& update : m_Updates)
        if (!update.Playing)
            if (Emitter* emitter = FindEmitter(update.Voice)) *emitter = Emitter();

    const double milliseconds =
        std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
    ++m_Stats.Updates;
    m_Stats.TotalMilliseconds += milliseconds;
    m_Stats.LongestMilliseconds = std::max(m_Stats.LongestMilliseconds, milliseconds);
    m_Stats.MostSounds = std::max(m_Stats.MostSounds, m_Stats.Sounds);
    m_Stats.TotalRays += static_cast<std::uint64_t>(m_Stats.Rays);
}

} // namespace Engine
