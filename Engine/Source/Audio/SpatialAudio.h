#pragma once

#include "Audio/AudioMixer.h"

#include <functional>
#include <optional>
#include <string>

namespace Engine {

struct AudioListener {
    DirectX::XMFLOAT3 Position;
    DirectX::XMFLOAT3 Forward{0, 0, 1};
    DirectX::XMFLOAT3 Up{0, 1, 0};
    DirectX::XMFLOAT3 Velocity;
    DirectX::XMFLOAT3 PreviousPosition;
    bool HasVelocity = false; ///< Given by the caller rather than derived from the motion.
    bool HasPrevious = false;
};

/// A room: inside the box its reverberation replaces the world's, blended over some metres at its walls.
struct ReverbZone {
    std::string Name;
    DirectX::XMFLOAT3 Min, Max;
    ReverbParams Params;
    float BlendDistance = 0;
};

struct SpatialStats {
    int Sounds = 0, Audible = 0, Occluded = 0, Rays = 0; ///< Of the last update.
    std::uint64_t Updates = 0, TotalRays = 0;
    double TotalMilliseconds = 0, LongestMilliseconds = 0;
    int MostSounds = 0;
};

/// What a listener hears of one emitter; occlusion runs from 0 (free) to 1 (blocked).
SpatialMix ComputeSpatialMix(const AudioListener& listener, const EmitterState& emitter, const Sound3DParams& values,
                             float occlusion, bool headphones);
/// The level left at a distance, 0 to 1.
float DistanceGain(float distance, const Sound3DParams& values);

/// Places the mixer's 3D voices around the listener, once a frame. Main thread only.
class SpatialAudio {
public:
    struct Emitter {
        VoiceId Voice = 0;
        std::string Name;
        Sound3DParams Values;
        EmitterState State;
        DirectX::XMFLOAT3 PreviousPosition;
        bool HasVelocity = false;
        float Occlusion = 0, TargetOcclusion = 0;
        int Rays = 0;
        std::uint32_t Hits = 0; ///< A bit for each blocked ray.
        DirectX::XMFLOAT3 Targets[3];
        float Level = 0; ///< Average of the ears' gains.
    };
    /// Whether the line between two points is blocked.
    using OcclusionQuery = std::function<bool(const DirectX::XMFLOAT3& from, const DirectX::XMFLOAT3& to)>;

    explicit SpatialAudio(std::shared_ptr<AudioMixer> mixer);

    void SetListener(const DirectX::XMFLOAT3& position, const DirectX::XMFLOAT3& forward, const DirectX::XMFLOAT3& up,
                     const std::optional<DirectX::XMFLOAT3>& velocity = {});
    void AddEmitter(VoiceId voice, const Sound3DParams& values, const EmitterState& state, std::string name,
                    float occlusion);
    Emitter* FindEmitter(VoiceId voice);
    /// Casts the rays of one emitter and returns the blocked share.
    float ComputeOcclusion(Emitter& emitter) const;
    void Update(float dt);

    AudioListener Listener;
    bool Headphones = false;
    OcclusionQuery IsBlocked;
    std::vector<ReverbZone> Zones; ///< Earlier ones win.
    ReverbParams DefaultReverb{0.6f, 0.75f, 0.05f, 0.03f};

    const SpatialStats& GetStats() const { return m_Stats; }

private:
    void UpdateReverb();
    void CastRays();

    std::shared_ptr<AudioMixer> m_Mixer;
    std::vector<Emitter> m_Emitters; ///< One for each voice of the mixer.
    std::size_t m_Cursor = 0;        ///< Where the next frame's rays begin.
    std::optional<ReverbParams> m_SentReverb;
    std::vector<SpatialUpdate> m_Updates;
    SpatialStats m_Stats;
};

} // namespace Engine
