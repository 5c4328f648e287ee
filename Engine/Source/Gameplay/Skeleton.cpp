/*
 * Turns joint-local poses into model-space matrices and bends two-bone limbs so that their ends
 * meet targets. A joint's matrix is its local transform times its parent's matrix, so one forward
 * pass is enough as long as parents come before children. The limb solver reads joint positions
 * from these matrices, works out two model-space rotations by plain geometry, and has them
 * converted back into local rotations in the pose. A changed pose leaves the matrices stale, so
 * they are rebuilt after each change before the next step reads them.
 */
#include "Gameplay/Skeleton.h"

#include <algorithm>
#include <cmath>

namespace Engine {

using namespace DirectX;

namespace {

XMMATRIX LocalMatrix(const JointPose& pose) {
    return XMMatrixAffineTransformation(XMLoadFloat3(&pose.Scale), XMLoadFloat4(&pose.Rotation),
                                        XMLoadFloat3(&pose.Position));
}

// Splits off scale first, since a scaled matrix does not convert directly to a rotation. A matrix
// that cannot be decomposed counts as unrotated.
XMVECTOR RotationOf(const XMFLOAT4X4& matrix) {
    XMVECTOR scale, rotation, translation;
    if (!XMMatrixDecompose(&scale, &rotation, &translation, XMLoadFloat4x4(&matrix))) return XMQuaternionIdentity();
    return XMQuaternionNormalize(rotation);
}

// Dividing by the squared length also inverts quaternions that are not of unit length. The negated
// comparison sends NaN as well as near-zero lengths to the zero quaternion.
XMVECTOR SafeInverse(FXMVECTOR rotation) {
    const float lengthSquared = XMVectorGetX(XMQuaternionDot(rotation, rotation));
    if (!(lengthSquared > 1.1920929e-7f)) return XMVectorZero();
    return XMVectorScale(XMQuaternionConjugate(rotation), 1.0f / lengthSquared);
}

// Vectors are rows here, so the translation sits in the fourth row.
XMVECTOR TranslationOf(const XMFLOAT4X4& matrix) {
    return XMVectorSet(matrix(3, 0), matrix(3, 1), matrix(3, 2), 0);
}

float LengthOf(FXMVECTOR v) {
    return XMVectorGetX(XMVector3Length(v));
}
float DotOf(FXMVECTOR a, FXMVECTOR b) {
    return XMVectorGetX(XMVector3Dot(a, b));
}
// Leaves the part of v at right angles to unit, which must have length 1 for the projection to be
// right.
XMVECTOR Without(FXMVECTOR v, FXMVECTOR unit) {
    return XMVectorSubtract(v, XMVectorScale(unit, DotOf(v, unit)));
}

// Both inputs must be unit vectors, because their dot product is taken as the cosine; the clamp
// keeps rounding errors from making acos return NaN.
XMVECTOR RotationBetweenVectors(FXMVECTOR from, FXMVECTOR to) {
    const float cosine = std::clamp(DotOf(from, to), -1.0f, 1.0f);
    if (cosine > 0.9999999f) return XMQuaternionIdentity();
    XMVECTOR axis = XMVector3Cross(from, to);
    // Opposite vectors have no cross product to turn about, so any perpendicular axis serves. From
    // (0, 1, 0) to (0, -1, 0) this gives (0, 0, -1) and a half turn; the Z axis steps in when from
    // lies along X.
    if (LengthOf(axis) < 1e-6f) {
        axis = XMVector3Cross(from, XMVectorSet(1, 0, 0, 0));
        if (LengthOf(axis) < 0.001f) axis = XMVector3Cross(from, XMVectorSet(0, 0, 1, 0));
    }
    return XMQuaternionRotationAxis(axis, std::acos(cosine));
}

/// The share of a rotation, along its arc.
XMVECTOR PartOfRotation(XMVECTOR rotation, float weight) {
    // A quaternion and its negative are the same rotation; a non-negative w picks the shorter way
    // round.
    if (XMVectorGetW(rotation) < 0) rotation = XMVectorNegate(rotation);
    const float cosine = XMVectorGetW(rotation);
    float identityShare = 1.0f - weight, share = weight;
    // Spherical interpolation from identity. A 90 degree turn at weight 0.5 has a half-angle of 45
    // degrees, so both shares are sin 22.5 / sin 45 = 0.541 and the result turns by 45 degrees.
    // Near identity the sine approaches zero, so the plain linear shares stay.
    if (cosine < 0.99999f) {
        const float sine = std::sqrt(1.0f - cosine * cosine);
        const float angle = AngleFromSinCos(sine, cosine);
        identityShare = std::sin(identityShare * angle) / sine;
        share = std::sin(share * angle) / sine;
    }
    return XMVectorAdd(XMVectorScale(XMQuaternionIdentity(), identityShare), XMVectorScale(rotation, share));
}

} // namespace

float AngleFromSinCos(float sine, float cosine) {
    return std::atan2(sine, cosine);
}

XMFLOAT4 RotationBetween(const XMFLOAT3& from, const XMFLOAT3& to) {
    XMFLOAT4 result;
    XMStoreFloat4(&result, RotationBetweenVectors(XMLoadFloat3(&from), XMLoadFloat3(&to)));
    return result;
}

std::int32_t Skeleton::FindJoint(std::string_view name) const {
    const auto joint = std::ranges::find(Joints, name, &Joint::Name);
    return joint == Joints.end() ? -1 : static_cast<std::int32_t>(joint - Joints.begin());
}

void Skeleton::BindPose(SkeletonPose& pose) const {
    pose.resize(Joints.size());
    std::ranges::transform(Joints, pose.begin(), &Joint::Bind);
}

// The resize comes before the loop so that the reference to the parent's matrix stays valid. A
// parent stored after its child would be read before it is computed.
void Skeleton::ModelSpaceMatrices(std::span<const JointPose> pose, std::vector<XMFLOAT4X4>& matrices) const {
    matrices.resize(Joints.size());
    for (std::size_t i = 0; i < Joints.size(); ++i) {
        const Joint& joint = Joints[i];
        const XMFLOAT4X4& parent = joint.Parent >= 0 ? matrices[static_cast<std::size_t>(joint.Parent)] : Root;
        XMStoreFloat4x4(&matrices[i], LocalMatrix(i < pose.size() ? pose[i] : joint.Bind) * XMLoadFloat4x4(&parent));
    }
}

void Skeleton::ComputeInverseBind() {
    std::vector<XMFLOAT4X4> matrices;
    // An empty pose makes every joint fall back to its bind transform. Root is included, so
    // changing it later calls for computing these again.
    ModelSpaceMatrices({}, matrices);
    for (std::size_t i = 0; i < Joints.size(); ++i)
        XMStoreFloat4x4(&Joints[i].InverseBind, XMMatrixInverse(nullptr, XMLoadFloat4x4(&matrices[i])));
}

// Goes from local to model space through the parent, adds the turn there, then takes the parent
// out again. The parent's matrix must therefore match the current pose, and joint must be a valid
// index.
XMFLOAT4 Skeleton::ApplyWorldRotation(std::span<const XMFLOAT4X4> matrices, std::int32_t joint,
                                      const XMFLOAT4& localRotation, const XMFLOAT4& modelRotation) const {
    const std::int32_t parentIndex = Joints[static_cast<std::size_t>(joint)].Parent;
    const XMVECTOR parent = RotationOf(parentIndex >= 0 ? matrices[static_cast<std::size_t>(parentIndex)] : Root);
    XMVECTOR rotation = XMQuaternionMultiply(XMLoadFloat4(&localRotation), parent);
    rotation = XMQuaternionMultiply(rotation, XMLoadFloat4(&modelRotation));
    rotation = XMQuaternionMultiply(rotation, SafeInverse(parent));
    XMFLOAT4 result;
    XMStoreFloat4(&result, XMQuaternionNormalize(rotation));
    return result;
}

TwoBoneIkResult SolveTwoBoneIk(const XMFLOAT3& rootPosition, const XMFLOAT3& midPosition, const XMFLOAT3& endPosition,
                               const XMFLOAT3& targetPosition, const XMFLOAT3& polePosition) {
    const XMVECTOR root = XMLoadFloat3(&rootPosition), mid = XMLoadFloat3(&midPosition);
    const XMVECTOR end = XMLoadFloat3(&endPosition), pole = XMLoadFloat3(&polePosition);
    TwoBoneIkResult result;
    const XMVECTOR upper = XMVectorSubtract(mid, root);
    const float upperLength = LengthOf(upper), lowerLength = LengthOf(XMVectorSubtract(end, mid));
    // A bone without length has no direction to turn, so both rotations stay identity and Reached
    // stays false.
    if (upperLength < 1e-6f || lowerLength < 1e-6f) return result;

    // The end can only reach what lies between the folded and the straight limb.
    const float minReach = std::fabs(upperLength - lowerLength) + 1e-4f, maxReach = upperLength + lowerLength - 1e-4f;
    const XMVECTOR toTarget = XMVectorSubtract(XMLoadFloat3(&targetPosition), root);
    const float distance = LengthOf(toTarget);
    result.Reached = minReach <= distance && distance <= maxReach;
    // Bones of 3 and 4 reach from 1.0001 to 6.9999. For a bone shorter than 0.0001 the lower limit
    // can exceed the upper one, which std::clamp does not allow; this order then yields minReach.
    const float reach = std::max(minReach, std::min(distance, maxReach));

    // The middle joint keeps bending the way it does; a straight limb bends towards the pole.
    const XMVECTOR chain = XMVector3Normalize(XMVectorSubtract(end, root));
    const XMVECTOR direction = distance > 1e-6f ? XMVectorScale(toTarget, 1.0f / distance) : chain;
    XMVECTOR bend = Without(upper, chain);
    if (LengthOf(bend) < upperLength * 0.001f) bend = pole;
    // The bend must be perpendicular to the new direction, or the offset below would change the
    // bone lengths. If nothing is left of it, the pole is tried, then an axis that cannot be
    // parallel to the direction.
    bend = Without(bend, direction);
    if (LengthOf(bend) < 1e-5f) bend = Without(pole, direction);
    if (LengthOf(bend) < 1e-5f) {
        const bool upright = std::fabs(XMVectorGetY(direction)) >= 0.9f;
        bend = XMVector3Cross(direction, upright ? XMVectorSet(1, 0, 0, 0) : XMVectorSet(0, 1, 0, 0));
    }

    // Law of cosines: how far along the chain and how far off it the middle joint stands.
    const float along = (upperLength * upperLength - lowerLength * lowerLength + reach * reach) / (2.0f * reach);
    // With bones of 3 and 4 and a reach of 5, along is 1.8 and height 2.4, which leaves 3.2 and
    // 2.4 to the end: exactly 4.
    const float height = std::sqrt(std::max(0.0f, upperLength * upperLength - along * along));
    const XMVECTOR newMid = XMVectorAdd(XMVectorAdd(root, XMVectorScale(direction, along)),
                                        XMVectorScale(XMVector3Normalize(bend), height));

    const XMVECTOR rootRotation =
        RotationBetweenVectors(XMVector3Normalize(upper), XMVector3Normalize(XMVectorSubtract(newMid, root)));
    // The root's turn carries the lower bone with it, so the middle joint's rotation is measured
    // from where the end lies after that turn.
    const XMVECTOR turnedEnd = XMVectorAdd(XMVector3Rotate(XMVectorSubtract(end, root), rootRotation), root);
    const XMVECTOR newEnd = XMVectorAdd(root, XMVectorScale(direction, reach));
    const XMVECTOR midRotation = RotationBetweenVectors(XMVector3Normalize(XMVectorSubtract(turnedEnd, newMid)),
                                                        XMVector3Normalize(XMVectorSubtract(newEnd, newMid)));
    XMStoreFloat4(&result.RootRotation, rootRotation);
    XMStoreFloat4(&result.MidRotation, midRotation);
    return result;
}

std::uint32_t Skeleton::ApplyLimbIk(SkeletonPose& pose, std::vector<XMFLOAT4X4>& matrices, std::int32_t liftJoint,
                                    float lift, std::span<const LimbChain> chains,
                                    std::span<const LimbTarget> targets) const {
    if (pose.size() < Joints.size()) return 0;
    const auto count = static_cast<std::int32_t>(Joints.size());
    const auto isJoint = [count](std::int32_t index) { return index >= 0 && index < count; };
    const auto parentMatrix = [&](std::int32_t index) -> const XMFLOAT4X4& {
        const std::int32_t parent = Joints[static_cast<std::size_t>(index)].Parent;
        return parent >= 0 ? matrices[static_cast<std::size_t>(parent)] : Root;
    };

    ModelSpaceMatrices(pose, matrices);
    if (isJoint(liftJoint) && lift != 0) {
        // Row 1 of the inverse is the model's up axis in the parent's space, scale included: under
        // a parent scaled by 2, a lift of 1 adds 0.5 to the local position.
        const XMMATRIX inverse = XMMatrixInverse(nullptr, XMLoadFloat4x4(&parentMatrix(liftJoint)));
        XMFLOAT3& position = pose[static_cast<std::size_t>(liftJoint)].Position;
        XMStoreFloat3(&position, XMVectorAdd(XMLoadFloat3(&position), XMVectorScale(inverse.r[1], lift)));
        ModelSpaceMatrices(pose, matrices);
    }

    std::uint32_t reached = 0;
    for (std::size_t i = 0; i < std::min(chains.size(), targets.size()); ++i) {
        const LimbChain& chain = chains[i];
        const LimbTarget& target = targets[i];
        const float weight = std::clamp(target.Weight, 0.0f, 1.0f);
        // Chains with a missing joint are skipped, and so is a NaN weight, which passes through
        // the clamp but fails this comparison.
        if (!isJoint(chain.Root) || !isJoint(chain.Mid) || !isJoint(chain.End) || !(weight > 0)) continue;

        const auto root = static_cast<std::size_t>(chain.Root), mid = static_cast<std::size_t>(chain.Mid);
        const auto end = static_cast<std::size_t>(chain.End);
        XMFLOAT3 rootPosition, midPosition, endPosition, goal, pole;
        XMStoreFloat3(&rootPosition, TranslationOf(matrices[root]));
        XMStoreFloat3(&midPosition, TranslationOf(matrices[mid]));
        XMStoreFloat3(&endPosition, TranslationOf(matrices[end]));
        // Weight shortens the way to the target rather than blending finished poses, so Reached is
        // judged on this goal.
        XMStoreFloat3(&goal, XMVectorLerp(TranslationOf(matrices[end]), XMLoadFloat3(&target.Position), weight));
        XMStoreFloat3(&pole, XMVector3Rotate(XMVectorSet(0, 0, 1, 0), RotationOf(matrices[root])));

        // Taken now because the rebuilds below overwrite the end's matrix.
        const XMVECTOR endRotation = RotationOf(matrices[end]);

        const TwoBoneIkResult solved = SolveTwoBoneIk(rootPosition, midPosition, endPosition, goal, pole);
        if (solved.Reached) ++reached;
        pose[root].Rotation = ApplyWorldRotation(matrices, chain.Root, pose[root].Rotation, solved.RootRotation);
        // The middle joint's conversion reads its parent's matrix, which the root's turn has just
        // moved.
        ModelSpaceMatrices(pose, matrices);
        pose[mid].Rotation = ApplyWorldRotation(matrices, chain.Mid, pose[mid].Rotation, solved.MidRotation);
        ModelSpaceMatrices(pose, matrices);

        // The end keeps the orientation that it had before its limb bent, turned as the target asks.
        const XMVECTOR orientation =
            XMQuaternionMultiply(endRotation, PartOfRotation(XMLoadFloat4(&target.Orientation), weight));
        // Dividing out the bent parent's rotation gives the local rotation that restores the
        // wanted model-space orientation.
        const XMVECTOR parent = RotationOf(parentMatrix(chain.End));
        XMStoreFloat4(&pose[end].Rotation,
                      XMQuaternionNormalize(XMQuaternionMultiply(orientation, SafeInverse(parent))));
        // Later chains may share joints with this one, and the caller receives matrices that match
        // the final pose.
        ModelSpaceMatrices(pose, matrices);
    }
    return reached;
}

} // namespace Engine
