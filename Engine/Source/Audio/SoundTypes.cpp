/*
 * Names the audio buses and holds spatial values within fixed ranges. ClampSpatialMix sends each
 * field through ClampFinite, so its result is finite whatever comes in.
 */
#include "Audio/SoundTypes.h"

#include <algorithm>
#include <cmath>

namespace Engine {

std::string_view BusName(AudioBus bus) {
    switch (bus) {
    case AudioBus::Master:
        return "Master";
    case AudioBus::Music:
        return "Music";
    case AudioBus::SFX:
        return "SFX";
    case AudioBus::UI:
        return "UI";
    case AudioBus::Ambience:
        return "Ambience";
    }
    // Reached only by a number outside the enumeration that was cast to AudioBus.
    return "?";
}

float ClampFinite(float value, float low, float high, float otherwise) {
    // The test is needed because std::clamp would let not-a-number through.
    return std::isfinite(value) ? std::clamp(value, low, high) : otherwise;
}

bool IsFinite(const DirectX::XMFLOAT3& v) {
    return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z);
}

SpatialMix ClampSpatialMix(const SpatialMix& mix) {
    constexpr float kLongestDelay = 0.0012f;
    SpatialMix result;
    result.LeftGain = ClampFinite(mix.LeftGain, 0, 4, 0);
    result.RightGain = ClampFinite(mix.RightGain, 0, 4, 0);
    result.LeftDelay = ClampFinite(mix.LeftDelay, 0, kLongestDelay, 0);
    result.RightDelay = ClampFinite(mix.RightDelay, 0, kLongestDelay, 0);
    result.LeftCutoff = ClampFinite(mix.LeftCutoff, 0, 1e6f, 0);
    result.RightCutoff = ClampFinite(mix.RightCutoff, 0, 1e6f, 0);
    // A factor, so its fallback is 1, which changes nothing, and not 0 as for the other fields.
    result.Doppler = ClampFinite(mix.Doppler, 0.25f, 4, 1);
    result.ReverbSend = ClampFinite(mix.ReverbSend, 0, 4, 0);
    return result;
}

} // namespace Engine
