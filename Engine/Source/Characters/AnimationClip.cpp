/*
 * Turns the keys of a character file into tracks and samples them into poses. BuildKeyedClip makes
 * one ClipTrack for each joint entry it finds in the skeleton and converts Euler degrees to
 * quaternions once, so that sampling only has to find two keys and blend them.
 * AnimationClip::Sample hands each track the pose entry of its joint. A track writes only the
 * channels that have keys, so the caller fills the pose first with what the rest should keep.
 */
#include "Characters/AnimationClip.h"

#include "Platform/Math/DirectXMath.h"

#include <algorithm>

using namespace DirectX;

namespace Engine {

namespace {

constexpr float kRadians = 0.017453292f;

/// The keys around a moment and how far it lies between them.
struct KeyPair {
    std::size_t From, To;
    float Share;
};

// Needs ascending times and at least one key. With times 0, 1, 2 and time 1.5, the first later key
// is 2, so the result is From 1, To 2, Share 0.5.
KeyPair FindKeys(const std::vector<float>& times, KeyInterpolation interpolation, float time) {
    const auto next = static_cast<std::size_t>(std::ranges::upper_bound(times, time) - times.begin());
    if (next == 0) return {0, 0, 0};
    const std::size_t last = next - 1;
    if (next == times.size() || interpolation == KeyInterpolation::Step) return {last, last, 0};
    // Never divides by zero, even with duplicate times: the next key is later than the time, and
    // the last one is not.
    return {last, next, (time - times[last]) / (times[next] - times[last])};
}

void SampleVector(const std::vector<float>& times, const std::vector<XMFLOAT3>& values, KeyInterpolation interpolation,
                  float time, XMFLOAT3& result) {
    if (times.empty()) return;
    const KeyPair keys = FindKeys(times, interpolation, time);
    XMStoreFloat3(&result, XMVectorLerp(XMLoadFloat3(&values[keys.From]), XMLoadFloat3(&values[keys.To]), keys.Share));
}

} // namespace

XMFLOAT4 EulerDegreesToQuaternion(const XMFLOAT3& degrees) {
    XMFLOAT4 result;
    XMStoreFloat4(&result,
                  XMQuaternionRotationRollPitchYaw(degrees.x * kRadians, degrees.y * kRadians, degrees.z * kRadians));
    return result;
}

XMMATRIX EulerDegreesToMatrix(const XMFLOAT3& degrees) {
    return XMMatrixRotationRollPitchYaw(degrees.x * kRadians, degrees.y * kRadians, degrees.z * kRadians);
}

float ClipTrack::EndTime() const {
    float end = 0;
    for (const std::vector<float>* times : {&PositionTimes, &RotationTimes, &ScaleTimes})
        if (!times->empty()) end = std::max(end, times->back());
    return end;
}

float AnimationClip::EndTime() const {
    float end = 0;
    for (const ClipTrack& track : Tracks) end = std::max(end, track.EndTime());
    return end;
}

void AnimationClip::SortEvents() {
    std::ranges::stable_sort(Events, {}, &ClipEvent::Time);
}

void ClipTrack::Sample(float time, JointPose& joint) const {
    SampleVector(PositionTimes, Positions, PositionInterpolation, time, joint.Position);
    SampleVector(ScaleTimes, Scales, ScaleInterpolation, time, joint.Scale);
    if (RotationTimes.empty()) return;
    const KeyPair keys = FindKeys(RotationTimes, RotationInterpolation, time);
    // Slerp takes the shorter way round: from 0 to 270 degrees about one axis the joint turns back
    // by 90.
    XMStoreFloat4(&joint.Rotation, XMQuaternionSlerp(XMLoadFloat4(&Rotations[keys.From]),
                                                     XMLoadFloat4(&Rotations[keys.To]), keys.Share));
}

void AnimationClip::Sample(float time, SkeletonPose& pose) const {
    // The joint number isn't checked here, so the pose needs an entry for each joint of the
    // skeleton the clip was built for.
    for (const ClipTrack& track : Tracks) track.Sample(time, pose[static_cast<std::size_t>(track.Joint)]);
}

AnimationClip BuildKeyedClip(const CharacterClip& clip, const Skeleton& skeleton) {
    AnimationClip result{.Name = clip.Name, .Events = clip.Events};
    for (const JointTrack& keys : clip.Keys) {
        const std::int32_t joint = skeleton.FindJoint(keys.Joint);
        if (joint < 0) continue;
        ClipTrack& track = result.Tracks.emplace_back();
        track.Joint = joint;
        track.PositionInterpolation = track.RotationInterpolation = track.ScaleInterpolation = keys.Interpolation;
        for (const ClipKey& key : keys.Translation) {
            track.PositionTimes.push_back(key.Time);
            track.Positions.push_back(key.Value);
        }
        for (const ClipKey& key : keys.Rotation) {
            track.RotationTimes.push_back(key.Time);
            track.Rotations.push_back(EulerDegreesToQuaternion(key.Value));
        }
        for (const ClipKey& key : keys.Scale) {
            track.ScaleTimes.push_back(key.Time);
            track.Scales.push_back(key.Value);
        }
    }
    // Without a positive duration the clip ends at its latest key, so this has to follow the
    // filling of the tracks.
    result.Length = clip.Duration > 0 ? clip.Duration : result.EndTime();
    result.SortEvents();
    return result;
}

} // namespace Engine
