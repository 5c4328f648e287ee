/*
 * Bends the skinned mannequin into a seated pose, draws it, and works out what it covers on the
 * screen. PilotBender places joints in the cabin from the points of the pose, lets the rest follow
 * their parents, and at the end turns these placements into skinning matrices. Load fills the
 * surfaces and the outline that both Append methods need; while there are no surfaces, they show
 * the plain figure in full instead of only its harness. AppendDraws leaves the skinning to the
 * renderer, whereas AppendOccluders bends a few outermost vertices itself with the same matrices.
 */
#include "Cockpit/PilotBody.h"

#include "Physics/VectorMath.h"
#include "Renderer/Renderer.h"

#include <algorithm>
#include <cmath>
#include <iterator>

using namespace DirectX;
using Engine::operator+;
using Engine::operator-;
using Engine::operator*;

namespace {

// About 0.972. Skeleton lengths times this are cabin metres, and cabin lengths divided by it are
// skeleton lengths.
constexpr float kScale = 1.75f / 1.8f; // the pilot is a little smaller than the mannequin
constexpr float kShade = 0.5f;         // the view is exposed for a dim cabin
constexpr XMFLOAT3 kUp{0, 1, 0}, kForward{0, 0, 1};

/// The part of a vector at right angles to a unit vector, one metre long.
XMFLOAT3 Across(const XMFLOAT3& vector, const XMFLOAT3& unit, const XMFLOAT3& fallback) {
    // Takes away what runs along the unit vector: (1, 1, 0) across (0, 1, 0) leaves (1, 0, 0). The
    // fallback steps in when the two are nearly parallel; nothing here turns it to a right angle.
    return Engine::NormalizeOr(vector - unit * Engine::Dot(vector, unit), fallback, 1e-4f);
}

/// Places the joints of the mannequin one by one. In its bind pose none is turned: limbs and fingers hang down, and +z
/// is the front.
class PilotBender {
public:
    // Keeps references only, so skeleton, pose and joints have to outlive the bender.
    PilotBender(const Engine::Skeleton& skeleton, const PilotPose& pose, std::vector<XMFLOAT4X4>& joints)
        : m_Skeleton(skeleton), m_Pose(pose), m_Joints(joints) {}

    // Until the last loop the joints hold placements in the cabin, which PointOf and FollowParents
    // read. The conversion to skinning matrices therefore has to come last.
    void Bend() {
        m_Joints.assign(m_Skeleton.Joints.size(), XMFLOAT4X4());
        m_IsPlaced.assign(m_Skeleton.Joints.size(), false);
        BendTrunk();
        for (std::size_t side = 0; side < 2; ++side) {
            BendArm(side);
            BendLeg(side);
        }
        // The pass in BendTrunk ran before the limbs were placed. What hangs on an arm or a leg
        // has to follow it now.
        FollowParents();
        // With row vectors the left matrix acts first: a vertex goes from the bind pose into the
        // joint's own space, then into the cabin.
        for (std::size_t i = 0; i < m_Joints.size(); ++i)
            XMStoreFloat4x4(&m_Joints[i],
                            XMLoadFloat4x4(&m_Skeleton.Joints[i].InverseBind) * XMLoadFloat4x4(&m_Joints[i]));
    }

private:
    // Side 0 is the left, 1 the right. A missing joint gives a negative index, which the callers
    // check or pass on to Place.
    int Find(std::string_view name, std::size_t side) const {
        return m_Skeleton.FindJoint(std::string(name) + (side > 0 ? "_r" : "_l"));
    }
    // The offset from the parent joint, unscaled; zero for a missing joint.
    XMFLOAT3 OffsetOf(int joint) const {
        return joint < 0 ? XMFLOAT3() : m_Skeleton.Joints[static_cast<std::size_t>(joint)].Bind.Position;
    }

    /// The joint's axes are given by where its up and its front point.
    void Place(int joint, const XMFLOAT3& at, const XMFLOAT3& up, const XMFLOAT3& front, float stretch = 1) {
        // A joint the skeleton lacks is passed over, so the others are still bent.
        if (joint < 0) return;
        // Up has to be of unit length, front needn't be and may lean. Up +y and front +z give x =
        // (0, 1, 0) × (0, 0, 1) = (1, 0, 0), an unturned joint.
        const XMFLOAT3 z = Across(front, up, kForward), x = Engine::Cross(up, z);
        const auto row = [](const XMFLOAT3& axis, float length) {
            return XMVectorSet(axis.x * length, axis.y * length, axis.z * length, 0);
        };
        // The scale is part of the matrix, so offsets taken through PointOf come out in cabin
        // metres. Only the up axis is stretched, which shortens a bone without making it thinner.
        XMStoreFloat4x4(&m_Joints[static_cast<std::size_t>(joint)],
                        {row(x, kScale), row(up, kScale * stretch), row(z, kScale), XMVectorSet(at.x, at.y, at.z, 1)});
        // From here on FollowParents leaves this joint alone.
        m_IsPlaced[static_cast<std::size_t>(joint)] = true;
    }
    /// A bone that runs from one point to another.
    void PlaceBone(int joint, const XMFLOAT3& from, const XMFLOAT3& to, const XMFLOAT3& front) {
        // Limbs hang down in the bind pose, so the up axis points back from the end to the start.
        // The end only gives a direction; the bone keeps its own length.
        Place(joint, from, Engine::NormalizeOr(from - to, kUp), front);
    }
    // The joint has to exist and to have its placement already.
    XMFLOAT3 PointOf(int joint, const XMFLOAT3& offset) const {
        XMFLOAT3 point;
        XMStoreFloat3(&point, XMVector3TransformCoord(XMLoadFloat3(&offset),
                                                      XMLoadFloat4x4(&m_Joints[static_cast<std::size_t>(joint)])));
        return point;
    }

    /// The seated trunk is shorter than the standing one.
    void BendTrunk() {
        // Compares the height of the shoulder above the pelvis in the bind pose with the distance
        // in the seat and squeezes the pelvis by the ratio, which the spine inherits. For a
        // standing height of 0.5 and 0.4375 m in the seat, seated is 0.45 and the stretch 0.9.
        const int chest = m_Skeleton.FindJoint("spine_03"), head = m_Skeleton.FindJoint("head");
        const XMFLOAT3 up = Engine::NormalizeOr(m_Pose.Chest - m_Pose.Pelvis, kUp);
        float standing = OffsetOf(Find("upperarm", 1)).y;
        for (int joint = chest; joint >= 0 && m_Skeleton.Joints[static_cast<std::size_t>(joint)].Name != "pelvis";
             joint = m_Skeleton.Joints[static_cast<std::size_t>(joint)].Parent)
            standing += OffsetOf(joint).y;
        const float seated = Engine::Length(m_Pose.Chest - m_Pose.Pelvis) / kScale;
        Place(m_Skeleton.FindJoint("pelvis"), m_Pose.Pelvis, up, kForward, standing > 0 ? seated / standing : 1);
        FollowParents(); // the spine
        // The second point is the head mirrored at the neck, so that the up axis runs from neck to
        // head.
        PlaceBone(m_Skeleton.FindJoint("neck"), m_Pose.Neck, m_Pose.Neck * 2 - m_Pose.Head, kForward);
        constexpr float kSkull = 0.09f; // its middle above the joint
        // The pose gives the middle of the skull, so the joint goes about 0.0875 m below it.
        Place(head, m_Pose.Head - kUp * (kSkull * kScale), kUp, kForward);
    }

    // The upper arm faces the way the forearm bends, whereas the thumb gives the front of the
    // hand. The pose's points settle all of this, without regard to the trunk's joints.
    void BendArm(std::size_t side) {
        const XMFLOAT3 &elbow = m_Pose.Elbow[side], &wrist = m_Pose.Wrist[side], &grip = m_Pose.Grip[side];
        const XMFLOAT3 upper = Engine::NormalizeOr(elbow - m_Pose.Shoulder[side], kForward);
        const XMFLOAT3 lower = Engine::NormalizeOr(wrist - elbow, kForward);
        const XMFLOAT3 thumb = Across(m_Pose.ThumbTip[side] - grip, lower, kUp);
        PlaceBone(Find("upperarm", side), m_Pose.Shoulder[side], elbow, Across(lower, upper, kUp));
        // The forearm is twisted halfway to the hand.
        PlaceBone(Find("lowerarm", side), elbow, wrist, thumb - Across(upper, lower, kUp));

        // The hand lies beside what it holds.
        const int hand = Find("hand", side);
        // The fingers start from the hand's placement, so they can't be bent without it.
        if (hand < 0) return;
        // Away from the body on both sides. For a right hand with the thumb up and the forearm
        // forward, +y × +z gives +x; the left hand flips the sign.
        const XMFLOAT3 outwards = Engine::Cross(thumb, lower) * (side > 0 ? 1.0f : -1.0f);
        PlaceBone(hand, wrist, grip + outwards * 0.028f, thumb);
        // The third vector is the pole and needn't be of unit length, as SolvePilotLimb normalizes
        // it.
        BendFinger("thumb", side, m_Pose.ThumbTip[side], thumb + outwards, lower);
        BendFinger("index", side, m_Pose.IndexTip[side], lower + outwards, thumb);
        BendFinger("fingers", side, m_Pose.FingerTip[side], lower + outwards, thumb);
    }

    /// Two bones that reach for the tip and bulge towards the pole.
    void BendFinger(std::string_view name, std::size_t side, const XMFLOAT3& tip, const XMFLOAT3& pole,
                    const XMFLOAT3& front) {
        const int first = Find(std::string(name) + "_01", side), second = Find(std::string(name) + "_02", side);
        if (first < 0 || second < 0) return;
        // Needs the hand placed first, and takes the finger's first joint for a child of the hand.
        const XMFLOAT3 root = PointOf(Find("hand", side), OffsetOf(first));
        // Both bones get the distance between the two joints.
        const float length = Engine::Length(OffsetOf(second)) * kScale;
        const PilotLimb finger = SolvePilotLimb(root, length, length, tip, pole);
        PlaceBone(first, root, finger.Middle, front);
        PlaceBone(second, finger.Middle, finger.End, front);
    }

    // The knee sets the fronts. With the thigh along +z and the shin along -y, the thigh faces up
    // and the calf faces forward.
    void BendLeg(std::size_t side) {
        const XMFLOAT3 &hip = m_Pose.Hip[side], &knee = m_Pose.Knee[side], &ankle = m_Pose.Ankle[side];
        const XMFLOAT3 thigh = Engine::NormalizeOr(knee - hip, kForward);
        const XMFLOAT3 shin = Engine::NormalizeOr(ankle - knee, kForward * -1);
        PlaceBone(Find("thigh", side), hip, knee, Across(shin, thigh, kUp * -1) * -1);
        PlaceBone(Find("calf", side), knee, ankle, Across(thigh, shin, kForward));

        // The toe joint lies ahead of the ankle and below it: the sole is turned back by that angle.
        const int foot = Find("foot", side), toe = Find("toe", side);
        const XMFLOAT3 toToe = Engine::NormalizeOr(m_Pose.Toe[side] - ankle, kForward);
        const XMFLOAT3 above = Across(shin * -1, toToe, kUp), offset = OffsetOf(toe);
        const float length = Engine::Length(offset);
        // Without a usable toe offset, foot and toe are left to FollowParents.
        if (foot < 0 || toe < 0 || !(length > 0)) return;
        // The toe offset as cosine and sine. An offset of (0, -0.06, 0.08) has length 0.1, ahead
        // 0.8 and below 0.6; turned by up and front it then lies exactly along toToe.
        const float ahead = offset.z / length, below = -offset.y / length;
        const XMFLOAT3 front = toToe * ahead + above * below, up = above * ahead - toToe * below;
        Place(foot, ankle, up, front);
        // At the bone's own length, not at the pose's toe, which only gives the direction.
        Place(toe, ankle + toToe * (length * kScale), up, front);
    }

    /// Parents come before their children.
    void FollowParents() {
        // A single pass is enough because each parent's matrix is ready before its children read
        // it.
        for (std::size_t i = 0; i < m_Joints.size(); ++i) {
            const int parent = m_Skeleton.Joints[i].Parent;
            if (m_IsPlaced[i] || parent < 0) continue;
            const XMFLOAT3 at = PointOf(parent, m_Skeleton.Joints[i].Bind.Position);
            // Takes over the parent's axes, scale and stretch, as no joint is turned in the bind
            // pose, and then replaces only the position. The joint isn't marked as placed, so a
            // later pass works it out anew.
            m_Joints[i] = m_Joints[static_cast<std::size_t>(parent)];
            std::copy_n(&at.x, 3, m_Joints[i].m[3]);
        }
    }

    const Engine::Skeleton& m_Skeleton;
    const PilotPose& m_Pose;
    // Placements in the cabin while Bend runs, skinning matrices when it returns.
    std::vector<XMFLOAT4X4>& m_Joints;
    std::vector<bool> m_IsPlaced;
};

/// Whether a joint is the neck or anything above it.
bool IsOfHead(const Engine::Skeleton& skeleton, int joint) {
    // Climbs from the joint itself to the root, whose parent is negative.
    for (; joint >= 0; joint = skeleton.Joints[static_cast<std::size_t>(joint)].Parent)
        if (skeleton.Joints[static_cast<std::size_t>(joint)].Name == "neck") return true;
    return false;
}

} // namespace

// Replaces whatever the vector held. The indices are those of the mannequin's skeleton, which the
// vertex weights use too.
void BendToPilot(const PilotPose& pose, std::vector<XMFLOAT4X4>& joints) {
    PilotBender(Engine::LoadMannequin().Skeleton, pose, joints).Bend();
}

// Keeps at most 64 stiff and 64 bending vertices for each joint, so that AppendTo needn't bend the
// whole mesh.
PilotOutline::PilotOutline(const Engine::BakedCharacter& body) {
    // The limbs are solids that each follow one joint, or bend into it from the one before. What bends gives way at a
    // bent joint: it is judged apart.
    struct Limb {
        std::vector<Corner> Stiff, Bending;
    };
    std::vector<Limb> limbs(body.Skeleton.Joints.size());
    for (const Engine::BakedMesh& mesh : body.Meshes)
        for (std::size_t i = 0; i < mesh.Vertices.size(); ++i) {
            const Engine::VertexWeights& weights = mesh.Weights[i];
            const auto heaviest = std::ranges::max_element(weights.Weights) - std::begin(weights.Weights);
            // Each vertex is filed under its heaviest joint, the first one on a tie. Weights of
            // 0.6 and 0.4 put it among the bending ones of the first.
            Limb& limb = limbs[weights.Joints[heaviest]];
            (weights.Weights[heaviest] > 0.99f ? limb.Stiff : limb.Bending)
                .push_back({mesh.Vertices[i].Position, weights});
        }

    // The farthest vertices towards points that are spread evenly over a ball.
    constexpr int kDirections = 64;
    const auto addFarthest = [](const std::vector<Corner>& corners, std::vector<Corner>& limb) {
        if (corners.empty()) return;
        std::vector<std::size_t> farthest;
        for (int i = 0; i < kDirections; ++i) {
            // Equal steps in height cover equal areas of the ball, and 2.4 radians is about the
            // golden angle. Up runs from 0.984 to -0.984, so the root below stays above zero.
            const float up = 1 - (2 * static_cast<float>(i) + 1) / kDirections, turn = 2.4f * static_cast<float>(i);
            const float across = std::sqrt(1 - up * up);
            const XMFLOAT3 direction{across * std::cos(turn), up, across * std::sin(turn)};
            const auto reach = [&](const Corner& corner) { return Engine::Dot(corner.Position, direction); };
            const auto found = std::ranges::max_element(corners, {}, reach);
            farthest.push_back(static_cast<std::size_t>(found - corners.begin()));
        }
        // One vertex can be the farthest in several directions, and unique only drops neighbours
        // that are equal.
        std::ranges::sort(farthest);
        farthest.erase(std::ranges::unique(farthest).begin(), farthest.end());
        for (const std::size_t corner : farthest) limb.push_back(corners[corner]);
    };
    for (std::size_t joint = 0; joint < limbs.size(); ++joint) {
        if (IsOfHead(body.Skeleton, static_cast<int>(joint))) continue;
        std::vector<Corner> limb;
        addFarthest(limbs[joint].Stiff, limb);
        addFarthest(limbs[joint].Bending, limb);
        // Joints without vertices are left out, so an index into m_Limbs is not a joint index.
        if (!limb.empty()) m_Limbs.push_back(std::move(limb));
    }
}

// The joints have to be the skinning matrices from BendToPilot, in the order of the skeleton.
void PilotOutline::AppendTo(std::vector<ScreenOccluder>& occluders, FXMMATRIX cabin, std::span<const XMFLOAT4X4> joints,
                            const XMFLOAT4X4& viewProjection, float width, float height) const {
    std::vector<XMFLOAT3> points;
    for (const std::vector<Corner>& limb : m_Limbs) {
        points.clear();
        for (const Corner& corner : limb) {
            // The weighted mean of where each joint takes the vertex: x of 0.4 and 0.8 at weights
            // 0.75 and 0.25 gives 0.5. The weights have to add up to 1, as nothing divides by
            // their sum.
            XMVECTOR place = XMVectorZero();
            for (std::size_t i = 0; i < 4; ++i)
                if (const float weight = corner.Weights.Weights[i]; weight > 0)
                    place += XMVector3TransformCoord(XMLoadFloat3(&corner.Position),
                                                     XMLoadFloat4x4(&joints[corner.Weights.Joints[i]])) *
                             weight;
            XMStoreFloat3(&points.emplace_back(), XMVector3TransformCoord(place, cabin));
        }
        AddScreenSurface(points, viewProjection, width, height, occluders);
    }
}

// Keeps a pointer to the renderer, which has to outlive the drawing. Surfaces are added to those
// already there, so this is to be called once.
void PilotBody::Load(Engine::Renderer& renderer) {
    const Engine::BakedCharacter& body = Engine::LoadMannequin();
    m_Renderer = &renderer;
    m_Outline.emplace(body);
    for (const Engine::BakedMesh& mesh : body.Meshes)
        for (const bool isHead : {false, true}) AddSurface(mesh, isHead);
}

/// Takes the triangles of the head, or all others.
void PilotBody::AddSurface(const Engine::BakedMesh& mesh, bool isHead) {
    constexpr std::uint32_t kUnused = 0xFFFFFFFF;
    // For each vertex of the mesh, its index in the new surface. Triangles 7, 9, 12 and 9, 12, 15
    // become 0, 1, 2 and 1, 2, 3.
    std::vector<std::uint32_t> places(mesh.Vertices.size(), kUnused), indices;
    std::vector<Engine::MeshVertex> vertices;
    std::vector<Engine::VertexWeights> weights;
    for (std::size_t i = 0; i + 2 < mesh.Indices.size(); i += 3) {
        // The first corner decides for the whole triangle, so one across the neck lands in exactly
        // one of the two surfaces.
        if (IsOfHead(Engine::LoadMannequin().Skeleton, mesh.Weights[mesh.Indices[i]].Joints[0]) != isHead) continue;
        for (std::size_t corner = i; corner < i + 3; ++corner) {
            const std::uint32_t vertex = mesh.Indices[corner];
            if (places[vertex] == kUnused) {
                places[vertex] = static_cast<std::uint32_t>(vertices.size());
                vertices.push_back(mesh.Vertices[vertex]);
                weights.push_back(mesh.Weights[vertex]);
            }
            indices.push_back(places[vertex]);
        }
    }
    // A mesh may have nothing of the head, or nothing else; then there is no surface to make.
    if (indices.empty()) return;
    m_Surfaces.push_back({static_cast<std::int32_t>(m_Renderer->CreateSkinnedMesh(vertices, indices, weights, "Pilot")),
                          mesh.Color, mesh.Roughness, isHead});
}

void PilotBody::AppendOccluders(FXMMATRIX cabin, const PilotPose& pose, const XMFLOAT4X4& viewProjection, float width,
                                float height, std::vector<ScreenOccluder>& occluders) const {
    GreyboxParts parts;
    DrawPilot(cabin, pose, parts, {.HarnessOnly = !m_Surfaces.empty()});
    std::ranges::move(BuildScreenSurfaces(parts, viewProjection, width, height), std::back_inserter(occluders));
    // Past this point the outline exists, because Load makes it before any surface.
    if (m_Surfaces.empty()) return;
    std::vector<XMFLOAT4X4> joints;
    BendToPilot(pose, joints);
    m_Outline->AppendTo(occluders, cabin, joints, viewProjection, width, height);
}

void PilotBody::AppendDraws(FXMMATRIX cabin, const PilotPose& pose, bool withHead, GreyboxParts& parts) const {
    DrawPilot(cabin, pose, parts, {.HarnessOnly = !m_Surfaces.empty()});
    if (m_Surfaces.empty()) return;
    std::vector<XMFLOAT4X4> joints;
    BendToPilot(pose, joints);
    for (const Surface& surface : m_Surfaces) {
        if (surface.IsHead && !withHead) continue;
        // The surfaces renumber their vertices but not the joints in the weights, so one set of
        // matrices serves them all.
        m_Renderer->SkinMesh(static_cast<Engine::MeshHandle>(surface.Mesh), joints);
        GreyboxPart& part = AddGreyboxPart(parts);
        part.Mesh = surface.Mesh;
        // Skinning already brings the vertices into the cabin's space, so only the cabin's own
        // transform is left.
        XMStoreFloat4x4(&part.World, cabin);
        const XMFLOAT4& color = surface.Color;
        part.Color = {color.x * kShade, color.y * kShade, color.z * kShade, color.w};
        part.Roughness = surface.Roughness;
        part.VisibleToCamera = !surface.IsHead;
        part.SceneStatic = false;
    }
}
