#pragma once

#include "Characters/CharacterFile.h"
#include "Gameplay/Skeleton.h"

namespace Engine {

/// The motion of one joint, relative to its parent. Each channel has as many times as values; a channel without keys
/// leaves the joint as it is.
struct ClipTrack {
    std::int32_t Joint = 0;
    std::vector<float> PositionTimes;
    std::vector<DirectX::XMFLOAT3> Positions;
    KeyInterpolation PositionInterpolation = KeyInterpolation::Linear;
    std::vector<float> RotationTimes;
    std::vector<DirectX::XMFLOAT4> Rotations;
    KeyInterpolation RotationInterpolation = KeyInterpolation::Linear;
    std::vector<float> ScaleTimes;
    std::vector<DirectX::XMFLOAT3> Scales;
    KeyInterpolation ScaleInterpolation = KeyInterpolation::Linear;

    /// The time of the last key of any channel; 0 without keys.
    float EndTime() const;
    /// Before its first and after its last key a channel holds still.
    void Sample(float time, JointPose& joint) const;
};

/// A motion that is ready to play on one skeleton.
struct AnimationClip {
    std::string Name;
    float Length = 0; ///< Seconds.
    std::vector<ClipTrack> Tracks;
    std::vector<ClipEvent> Events; ///< By time.

    /// The latest key of all tracks.
    float EndTime() const;
    /// Events of equal time keep their order.
    void SortEvents();
    /// Moves the joints that the clip has keys for.
    void Sample(float time, SkeletonPose& pose) const;
};

/// Tracks of joints that the skeleton lacks are left out.
AnimationClip BuildKeyedClip(const CharacterClip& clip, const Skeleton& skeleton);

/// Pitch, yaw and roll in degrees: roll first, then pitch, then yaw.
DirectX::XMFLOAT4 EulerDegreesToQuaternion(const DirectX::XMFLOAT3& degrees);
DirectX::XMMATRIX EulerDegreesToMatrix(const DirectX::XMFLOAT3& degrees);

} // namespace Engine
