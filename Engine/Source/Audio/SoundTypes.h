#pragma once

#include "Platform/Math/Storage.h"

#include <cstdint>
#include <optional>
#include <string_view>

namespace Engine {

enum class AudioBus : std::uint8_t { Master, Music, SFX, UI, Ambience };
inline constexpr int kAudioBusCount = 5;

std::string_view BusName(AudioBus bus);

enum class RolloffCurve : std::uint8_t { Inverse, Linear, None };

/// How a sound behaves in space.
struct Sound3DParams {
    float MinDistance = 1; ///< Metres; full level up to here.
    float MaxDistance = 60;
    float Rolloff = 1;
    RolloffCurve Curve = RolloffCurve::Inverse;
    float ConeInner = 360; ///< Degrees.
    float ConeOuter = 360;
    float ConeOuterVolume = 1;
    float Doppler = 1;
    float ReverbSend = 1;
    float AirAbsorption = 1;
    bool Occlusion = true;
};

/// What a caller adds to one play: factors on the bank's own values, and overrides.
struct SoundParams {
    float Volume = 1;
    float Pitch = 1;
    float Pan = 0;    ///< -1 left to 1 right; sounds without a place only.
    float FadeIn = 0; ///< Seconds.
    std::optional<bool> Loop;
    std::optional<int> Priority;
    bool NeedsFreeVoice = false; ///< Rather stays silent than take another sound's.
    std::optional<Sound3DParams> Spatial;
};

/// Where a sound in space is.
struct EmitterState {
    DirectX::XMFLOAT3 Position;
    DirectX::XMFLOAT3 Velocity; ///< Metres a second.
    DirectX::XMFLOAT3 Forward{0, 0, 1};
};

/// What a place in space does to a voice, ear by ear.
struct SpatialMix {
    float LeftGain = 1, RightGain = 1;
    float LeftDelay = 0, RightDelay = 0;   ///< Seconds.
    float LeftCutoff = 0, RightCutoff = 0; ///< Hz; 0 or less means no filter.
    float Doppler = 1;
    float ReverbSend = 0;
};
SpatialMix ClampSpatialMix(const SpatialMix& mix);

/// Not-a-number and infinities give the default, everything else is held within the range.
float ClampFinite(float value, float low, float high, float otherwise);
bool IsFinite(const DirectX::XMFLOAT3& v);

} // namespace Engine
