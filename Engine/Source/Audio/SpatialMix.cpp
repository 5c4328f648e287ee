/*
 * Turns the geometry between a listener and an emitter into the gains, delays, low-pass cutoffs,
 * Doppler factor and reverb send of one sound. No state is kept between calls. ComputeSpatialMix
 * starts from DistanceGain, lowers the level by the emitter's cone and the occlusion, then splits
 * it over two ears or two speakers.
 */
#include "Audio/SpatialAudio.h"

#include "Physics/VectorMath.h"

#include "Platform/Math/DirectXMath.h"

#include <algorithm>
#include <cmath>

namespace Engine {
namespace {

using namespace DirectX;

constexpr float kSpeedOfSound = 343;
constexpr float kHeadRadius = 0.0875f;

// `toEmitter` must have length 1. Both speeds are positive when they close the gap. Their limit
// keeps the divisor at 171.5 or more; an emitter approaching at 34.3 m/s gives 343 / 308.7, about
// 1.11.
float DopplerFactor(const XMFLOAT3& toEmitter, const AudioListener& listener, const EmitterState& emitter,
                    float strength) {
    constexpr float kLimit = kSpeedOfSound / 2;
    const float approach = std::clamp(Dot(toEmitter, listener.Velocity) * strength, -kLimit, kLimit);
    const float source = std::clamp(-Dot(toEmitter, emitter.Velocity) * strength, -kLimit, kLimit);
    return std::clamp((kSpeedOfSound + approach) / (kSpeedOfSound - source), 0.5f, 2.0f);
}

} // namespace

float DistanceGain(float distance, const Sound3DParams& values) {
    const float nearest = std::max(0.01f, values.MinDistance), farthest = values.MaxDistance;
    if (distance <= nearest) return 1;
    if (distance >= farthest || farthest <= nearest) return 0;
    const float linear = 1 - (distance - nearest) / (farthest - nearest);
    if (values.Curve == RolloffCurve::None) return 1;
    if (values.Curve == RolloffCurve::Linear) return linear;
    // The inverse law, bent so that it reaches silence at the farthest point.
    const float rolloff = std::max(0.01f, values.Rolloff);
    // What the plain law leaves at the farthest point; subtracting and rescaling maps the curve
    // onto 1 to 0. From 1 to 11 with rolloff 1 it is 1/11, so a distance of 2 gives (0.5 - 0.091)
    // / 0.909 = 0.45.
    const float last = nearest / ((farthest - nearest) * rolloff + nearest);
    // The division by 1 - last would otherwise be by almost zero.
    if (last >= 0.9999f) return linear;
    return std::max(0.0f, (nearest / (rolloff * (distance - nearest) + nearest) - last) / (1 - last));
}

SpatialMix ComputeSpatialMix(const AudioListener& listener, const EmitterState& emitter, const Sound3DParams& values,
                             float occlusion, bool headphones) {
    const float occluded = ClampFinite(occlusion, 0, 1, 0);
    const XMFLOAT3& forward = listener.Forward;
    const XMFLOAT3 right = NormalizeOr(Cross(listener.Up, forward), {1, 0, 0});
    const XMFLOAT3 offset = emitter.Position - listener.Position;
    // A position that is not finite counts as being at the listener, which keeps NaN out of the
    // mix.
    const float distance = IsFinite(offset) ? Length(offset) : 0;
    const XMFLOAT3 direction = distance > 1e-4f ? offset * (1 / distance) : forward;
    const float behind = std::max(0.0f, -Dot(direction, forward));

    float gain = DistanceGain(distance, values), outside = 0;
    if (values.ConeInner < 360 && distance > 1e-4f) {
        const XMFLOAT3 facing = NormalizeOr(emitter.Forward, {0, 0, 1});
        // Doubled because cone angles span both sides of the axis: 45 degrees off it compares as
        // 90. The clamp guards acos against rounding.
        const float angle = 2 * XMConvertToDegrees(std::acos(std::clamp(-Dot(direction, facing), -1.0f, 1.0f)));
        const float outer = std::max(values.ConeInner, values.ConeOuter);
        if (angle >= outer)
            outside = angle > values.ConeInner ? 1 : 0;
        else if (angle > values.ConeInner)
            outside = (angle - values.ConeInner) / std::max(0.001f, outer - values.ConeInner);
        gain *= (values.ConeOuterVolume - 1) * outside + 1;
    }

    const float direct = (1 - 0.7f * occluded) * gain;
    // Full occlusion alone brings 20000 down to 700.
    const float cutoff =
        std::pow(0.035f, occluded) * 20000 / (distance * values.AirAbsorption / 150 + 1) * (1 - 0.5f * outside);
    // Close to the head a sound has no side.
    const float pan = std::clamp(Dot(right, direction), -1.0f, 1.0f) * std::clamp(2 * distance, 0.0f, 1.0f);

    SpatialMix mix;
    if (headphones) {
        const float side = std::abs(pan);
        const float nearGain = (1 + 0.15f * side) * direct, farGain = (1 - 0.35f * side) * direct;
        const float nearCutoff = (1 - 0.45f * behind) * cutoff;
        const float farCutoff = std::min(20000 * std::pow(0.12f, side), nearCutoff);
        // The extra way round a sphere, with `side` as the sine of the angle: fully sideways gives
        // 2.571 * 0.0875 / 343, about 0.66 ms.
        const float delay = std::min(0.0012f, (std::asin(side) + side) * kHeadRadius / kSpeedOfSound);
        const bool fromRight = pan >= 0;
        mix.LeftGain = fromRight ? farGain : nearGain;
        mix.RightGain = fromRight ? nearGain : farGain;
        mix.LeftDelay = fromRight ? delay : 0;
        mix.RightDelay = fromRight ? 0 : delay;
        mix.LeftCutoff = fromRight ? farCutoff : nearCutoff;
        mix.RightCutoff = fromRight ? nearCutoff : farCutoff;
    } else {
        // Constant power: a centred sound gets 0.707 * 1.414 = 1 on both speakers, one fully
        // sideways 1.414 and 0.
        const float angle = (pan + 1) * XM_PIDIV4;
        mix.LeftGain = std::cos(angle) * direct * 1.4142135f;
        mix.RightGain = std::sin(angle) * direct * 1.4142135f;
        mix.LeftCutoff = mix.RightCutoff = (1 - 0.2f * behind) * cutoff;
    }
    if (values.Doppler > 0 && distance > 0.01f && IsFinite(listener.Velocity) && IsFinite(emitter.Velocity))
        mix.Doppler = DopplerFactor(direction, listener, emitter, values.Doppler);
    // The root makes reverb fade more slowly than the direct sound: a gain of 0.25 still sends
    // 0.5.
    mix.ReverbSend = std::sqrt(std::max(0.0f, gain)) * values.ReverbSend * (1 - 0.4f * occluded);
    return mix;
}

} // namespace Engine
