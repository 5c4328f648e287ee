#pragma once

#include "Platform/Math/DirectXMath.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {

/// A joint's transform relative to its parent: scale, then rotation, then translation.
struct JointPose {
    DirectX::XMFLOAT3 Position;
    DirectX::XMFLOAT4 Rotation{0, 0, 0, 1};
    DirectX::XMFLOAT3 Scale{1, 1, 1};
};

/// One entry per joint, in joint order.
using SkeletonPose = std::vector<JointPose>;

struct Joint {
    std::string Name;
    std::int32_t Parent = -1; ///< Comes before its children; -1 for a root.
    JointPose Bind;
    DirectX::XMFLOAT4X4 InverseBind = DirectX::kIdentity4x4; ///< Of the joint's model-space bind matrix.
};

/// A limb: hip, knee and ankle, or shoulder, elbow and hand.
struct LimbChain {
    std::int32_t Root = -1, Mid = -1, End = -1;
};

/// Where the end of a limb should be, in model space.
struct LimbTarget {
    DirectX::XMFLOAT3 Position;
    DirectX::XMFLOAT4 Orientation{0, 0, 0, 1}; ///< A turn of the end on top of its own; none keeps it level.
    float Weight = 0;                          ///< 0 leaves the pose alone, 1 reaches the target.
};

/// A hierarchy of joints. Built once, then only read.
class Skeleton {
public:
    std::vector<Joint> Joints;
    DirectX::XMFLOAT4X4 Root = DirectX::kIdentity4x4; ///< What joints without a parent are relative to.

    /// The first joint of exactly that name, or -1.
    std::int32_t FindJoint(std::string_view name) const;

    void BindPose(SkeletonPose& pose) const;
    /// One matrix per joint. Joints that the pose lacks take their bind transform.
    void ModelSpaceMatrices(std::span<const JointPose> pose, std::vector<DirectX::XMFLOAT4X4>& matrices) const;
    /// To be called after the joints are filled in.
    void ComputeInverseBind();

    /// The joint's new local rotation after turning it by a rotation given in model space.
    DirectX::XMFLOAT4 ApplyWorldRotation(std::span<const DirectX::XMFLOAT4X4> matrices, std::int32_t joint,
                                         const DirectX::XMFLOAT4& localRotation,
                                         const DirectX::XMFLOAT4& modelRotation) const;

    /// Lifts one joint (-1 for none) along the model's up axis, then bends each limb to its target. Pose and matrices
    /// are changed in place. Returns the number of limbs whose target was within reach.
    std::uint32_t ApplyLimbIk(SkeletonPose& pose, std::vector<DirectX::XMFLOAT4X4>& matrices, std::int32_t liftJoint,
                              float lift, std::span<const LimbChain> chains, std::span<const LimbTarget> targets) const;
};

/// Rotations in model space that bring a limb's end to its target: first the root's, then the middle joint's.
struct TwoBoneIkResult {
    DirectX::XMFLOAT4 RootRotation{0, 0, 0, 1};
    DirectX::XMFLOAT4 MidRotation{0, 0, 0, 1};
    bool Reached = false; ///< False for a target too far or too near; the limb then comes as close as it can.
};

/// A straight limb bends towards the pole.
TwoBoneIkResult SolveTwoBoneIk(const DirectX::XMFLOAT3& root, const DirectX::XMFLOAT3& mid,
                               const DirectX::XMFLOAT3& end, const DirectX::XMFLOAT3& target,
                               const DirectX::XMFLOAT3& pole);

/// The shortest turn from one unit vector to another.
DirectX::XMFLOAT4 RotationBetween(const DirectX::XMFLOAT3& from, const DirectX::XMFLOAT3& to);
float AngleFromSinCos(float sine, float cosine);

} // namespace Engine
