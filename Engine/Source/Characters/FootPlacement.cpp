#include "Characters/FootPlacement.h"

#include "Physics/VectorMath.h"
#include "Platform/Math/DirectXMath.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

using namespace DirectX;

namespace Engine {

namespace {

constexpr float kReach = 0.995f;       ///< A leg is never quite straight.
constexpr float kDeepestDrop = 0.35f;  ///< Metres that the body sinks to reach low ground ...
constexpr float kRise = 0.15f;         ///< ... and seconds in which it comes up again.
constexpr float kCatchUp = 0.08f;      ///< Seconds in which a swinging foot returns to its clip's path.
constexpr float kSettle = 0.03f;       ///< Seconds in which a foot leaves the ground or settles on it.
constexpr float kLevelHeight = 0.1f;   ///< Metres above the ground from which a foot no longer lies on the slope.
constexpr float kLookAhead = 0.25f;    ///< Metres.
constexpr float kFarthest = 0.12f;     ///< Metres that a foot of a standing body may be off ...
constexpr float kFarthestTurn = 0.35f; ///< ... and radians.
constexpr float kStepTime = 0.35f;     ///< Seconds for a step of its own ...
constexpr float kStepHeight = 0.06f;   ///< ... and metres at its middle.
constexpr float kStandingSpeed = 0.3f; ///< m/s: below, the body stands.
constexpr float kHeel = 0.06f;         ///< Metres behind the ankle.

float Decay(float seconds, float time) {
    return std::exp(-seconds / time);
}

/// Turned and scaled as the matrix says, but not moved.
XMFLOAT3 Transform(const XMFLOAT3& vector, const XMFLOAT4X4& matrix) {
    XMFLOAT3 result;
    XMStoreFloat3(&result, XMVector3TransformNormal(XMLoadFloat3(&vector), XMLoadFloat4x4(&matrix)));
    return result;
}

float WrapAngle(float angle) {
    return std::remainder(angle, XM_2PI);
}

} // namespace

XMFLOAT3 TurnBy(const XMFLOAT3& vector, float heading) {
    const float sine = std::sin(heading), cosine = std::cos(heading);
    return {vector.x * cosine + vector.z * sine, vector.y, vector.z * cosine - vector.x * sine};
}

FootPlacement::FootPlacement(const CharacterAsset& asset) : m_Asset(asset), m_Targets(asset.Legs.size()) {
    const Skeleton& skeleton = asset.Baked.Skeleton;
    if (!asset.File.Roles.Pelvis.empty()) m_Pelvis = skeleton.FindJoint(asset.File.Roles.Pelvis);
    skeleton.ModelSpaceMatrices({}, m_Places);
    for (const LimbChain& leg : asset.Legs) {
        // The sole lies on the ground in the bind pose, from the heel to the toe.
        Foot& foot = m_Feet.emplace_back();
        const XMFLOAT4X4& ankle = m_Places[static_cast<std::size_t>(leg.End)];
        const auto toe = std::ranges::find(skeleton.Joints, leg.End, &Joint::Parent);
        XMFLOAT3 ball{ankle(3, 0), 0, ankle(3, 2)};
        if (toe != skeleton.Joints.end()) {
            const XMFLOAT4X4& place = m_Places[static_cast<std::size_t>(toe - skeleton.Joints.begin())];
            ball = {place(3, 0), 0, place(3, 2)};
        }
        const XMFLOAT3 heel{ankle(3, 0), 0, ankle(3, 2) - kHeel};
        const XMMATRIX toAnkle = XMMatrixInverse(nullptr, XMLoadFloat4x4(&ankle));
        XMStoreFloat3(&foot.Rest.Heel, XMVector3TransformCoord(XMLoadFloat3(&heel), toAnkle));
        XMStoreFloat3(&foot.Rest.Ball, XMVector3TransformCoord(XMLoadFloat3(&ball), toAnkle));
    }
}

float FootPlacement::LowestOf(const Sole& sole) {
    return std::min(sole.Heel.y, sole.Ball.y);
}

bool FootPlacement::IsStepping() const {
    return std::ranges::any_of(m_Feet, [](const Foot& foot) { return foot.StepLeft > 0; });
}

/// Decides how far a foot is from where its clip has it.
void FootPlacement::MoveFoot(Foot& foot, float seconds, bool isDown, bool isStanding, const XMFLOAT3& place,
                             float heading) {
    if (foot.StepLeft > 0) {
        foot.StepLeft = std::max(0.0f, foot.StepLeft - seconds / kStepTime);
        const float share = (3 - 2 * foot.StepLeft) * foot.StepLeft * foot.StepLeft;
        foot.Offset = foot.StepFrom * share;
        foot.Turn = foot.StepFromTurn * share;
        foot.IsDown = false;
        return;
    }
    if (!isDown) {
        foot.IsDown = false;
        foot.Offset = foot.Offset * Decay(seconds, kCatchUp);
        foot.Turn *= Decay(seconds, kCatchUp);
        return;
    }
    if (!foot.IsDown) {
        foot.IsDown = true;
        foot.Spot = place + foot.Offset;
        foot.SpotHeading = heading + foot.Turn;
    }
    foot.Offset = foot.Spot - place;
    foot.Offset.y = 0;
    foot.Turn = WrapAngle(foot.SpotHeading - heading);
    const bool isLeftBehind = Length(foot.Offset) > kFarthest || std::fabs(foot.Turn) > kFarthestTurn;
    if (!isLeftBehind || !isStanding || IsStepping()) return;
    foot.StepLeft = 1;
    foot.StepFrom = foot.Offset;
    foot.StepFromTurn = foot.Turn;
}

/// A standing foot rolls over the end of its sole that touches the ground.
void FootPlacement::RollFoot(Foot& foot, const Sole& sole, const XMFLOAT3& normal) const {
    if (foot.IsDown && m_IsPlaced) {
        const bool onHeel = Dot(sole.Heel, normal) < Dot(sole.Ball, normal);
        XMFLOAT3 way = onHeel ? foot.InWorld.Heel - sole.Heel : foot.InWorld.Ball - sole.Ball;
        way.y = 0;
        foot.Spot += way;
        foot.Offset += way;
    }
    foot.InWorld = sole;
}

/// The height at which the ankle stands on the ground. Before an edge a swinging foot rises in time.
float FootPlacement::FindFloor(Foot& foot, float seconds, const XMFLOAT3& place, const XMFLOAT3& ahead,
                               const GroundFunction& ground) const {
    float floor = -FLT_MAX;
    for (const XMFLOAT3& end : {foot.InWorld.Heel, foot.InWorld.Ball})
        floor = std::max(floor, ground(place + XMFLOAT3{end.x, 0, end.z}).Height - end.y);
    if (foot.IsDown || !m_IsPlaced) return foot.Floor = floor;
    const float next = std::max(floor, ground(place + ahead).Height - LowestOf(foot.InWorld));
    foot.Floor = std::max(floor, foot.Floor + (next - foot.Floor) * (1 - Decay(seconds, kSettle)));
    return foot.Floor;
}

/// Finds where a foot belongs now, and turns the ankle to match.
void FootPlacement::PlaceFoot(std::size_t leg, float seconds, const CharacterAnimator& animator, const Stand& stand) {
    Foot& foot = m_Feet[leg];
    const XMFLOAT4X4& ankle = m_Places[static_cast<std::size_t>(m_Asset.Legs[leg].End)];
    const XMFLOAT3 inModel{ankle(3, 0), ankle(3, 1) - animator.Ground(), ankle(3, 2)};
    const XMFLOAT3 inClip = stand.Position + TurnBy(inModel, stand.Heading);
    const XMFLOAT3 toBall = Transform(foot.Rest.Ball - foot.Rest.Heel, ankle);
    const bool isStanding = Length(animator.RootStep()) < kStandingSpeed * seconds;
    MoveFoot(foot, m_IsPlaced ? seconds : 0, animator.IsFootDown(leg), isStanding, inClip,
             stand.Heading + std::atan2(toBall.x, toBall.z));

    // The sole lies on the slope under it; high above the ground the foot is as the clip has it.
    const XMFLOAT3 slope = stand.Ground(inClip + foot.Offset).Normal, normal = TurnBy(slope, -stand.Heading);
    const float nearness = std::clamp(1 - foot.Lift / kLevelHeight, 0.0f, 1.0f);
    const XMFLOAT4 tilt = RotationBetween({0, 1, 0}, Normalize(XMFLOAT3{0, 1, 0} * (1 - nearness) + normal * nearness));
    const XMFLOAT4 turn = MultiplyQuaternions(tilt, {0, std::sin(foot.Turn / 2), 0, std::cos(foot.Turn / 2)});
    const auto toWorld = [&](const XMFLOAT3& end) {
        return TurnBy(RotateByQuaternion(turn, Transform(end, ankle)), stand.Heading);
    };
    RollFoot(foot, {toWorld(foot.Rest.Heel), toWorld(foot.Rest.Ball)}, slope);

    const float lift =
        std::max(0.0f, inModel.y + LowestOf(foot.InWorld)) + kStepHeight * std::sin(foot.StepLeft * XM_PI);
    foot.Lift += ((foot.IsDown ? 0 : lift) - foot.Lift) * (1 - Decay(seconds, kSettle));

    const XMFLOAT3 place = inClip + foot.Offset;
    const XMFLOAT3 ahead = TurnBy(Normalize(animator.RootStep()) * kLookAhead, stand.Heading);
    const float height = FindFloor(foot, seconds, place, ahead, stand.Ground) + foot.Lift;
    m_Targets[leg] = {TurnBy(place - stand.Position, -stand.Heading), turn, 1};
    m_Targets[leg].Position.y = height - stand.Position.y;
}

/// How far the hip must sink for the leg to reach its foot.
float FootPlacement::FindDrop(std::size_t leg, float clipGround) const {
    const LimbChain& chain = m_Asset.Legs[leg];
    const auto lengthOf = [&](int joint) {
        return Length(m_Asset.Baked.Skeleton.Joints[static_cast<std::size_t>(joint)].Bind.Position);
    };
    const XMFLOAT4X4& hip = m_Places[static_cast<std::size_t>(chain.Root)];
    const XMFLOAT3 toHip = XMFLOAT3{hip(3, 0), hip(3, 1) - clipGround, hip(3, 2)} - m_Targets[leg].Position;
    const float reach = kReach * (lengthOf(chain.Mid) + lengthOf(chain.End)), across = std::hypot(toHip.x, toHip.z);
    return toHip.y - std::sqrt(std::max(reach * reach - across * across, 0.0f));
}

void FootPlacement::Apply(float seconds, const CharacterAnimator& animator, const Stand& stand, SkeletonPose& pose) {
    if (m_Feet.empty()) return;
    m_Asset.Baked.Skeleton.ModelSpaceMatrices(pose, m_Places);
    float drop = 0;
    for (std::size_t leg = 0; leg < m_Feet.size(); ++leg) {
        PlaceFoot(leg, seconds, animator, stand);
        drop = std::max(drop, FindDrop(leg, animator.Ground()));
    }

    // The body sinks at once where a leg needs it and rises slowly.
    drop = std::min(drop, kDeepestDrop);
    m_Drop = std::max(drop, m_IsPlaced ? m_Drop + (drop - m_Drop) * (1 - Decay(seconds, kRise)) : drop);
    m_IsPlaced = true;
    m_Asset.Baked.Skeleton.ApplyLimbIk(pose, m_Places, m_Pelvis, -animator.Ground() - m_Drop, m_Asset.Legs, m_Targets);
}

} // namespace Engine
