/*
 * Turns a finished pose into scaled balls and boxes in the cabin. DrawPilot makes a PilotShape for
 * one call, and Draw works through trunk, harness, arms, legs and head. These steps come down to
 * Joint, Limb and Strap, which all end in Add, the one place that sets roughness and visibility.
 * Limb does the geometry: it builds a matrix from two end points and a hint for the width. The
 * steps share m_Visible, which only DrawHead changes and puts back.
 */
#include "Cockpit/PilotFigure.h"

#include "Cockpit/CabinParts.h"

#include "Physics/VectorMath.h"

using namespace DirectX;
using Engine::operator+;
using Engine::operator-;
using Engine::operator*;

namespace {

constexpr XMFLOAT4 kStrap{0.12f, 0.11f, 0.08f, 1};
constexpr XMFLOAT4 kBuckle{0.35f, 0.33f, 0.3f, 1};
constexpr XMFLOAT4 kStud{0.55f, 0.3f, 0.08f, 1};
constexpr XMFLOAT4 kGlove{0.05f, 0.045f, 0.04f, 1};
constexpr XMFLOAT4 kBoot{0.03f, 0.03f, 0.032f, 1};
constexpr XMFLOAT4 kHelmet{0.32f, 0.3f, 0.24f, 1};
constexpr XMFLOAT4 kVisor{0.02f, 0.03f, 0.04f, 1};
constexpr float kRoughness = 0.75f;
// A bone of 0.30 is scaled to 0.345 about the same middle.
constexpr float kOverlap = 1.15f; // limbs reach into their joints
constexpr XMFLOAT3 kAcross{1, 0, 0};

/// Draws the figure's joints and limbs.
class PilotShape {
public:
    // Keeps references to the pose and the look, so the object mustn't outlive the call that made
    // it.
    PilotShape(FXMMATRIX cabin, const PilotPose& pose, GreyboxParts& parts, const PilotLook& look)
        : m_Pose(pose), m_Look(look), m_Parts(cabin, parts) {
        const XMFLOAT4& suit = look.Color;
        m_DarkSuit = {suit.x * 0.75f, suit.y * 0.75f, suit.z * 0.75f, 1};
    }

    void Draw() {
        if (m_Look.HarnessOnly) return DrawHarness();
        DrawTrunk();
        DrawHarness();
        for (std::size_t side = 0; side < 2; ++side) {
            DrawArm(side);
            DrawLeg(side);
        }
        DrawHead();
    }

private:
    void DrawTrunk() {
        const XMFLOAT4& suit = m_Look.Color;
        Joint(m_Pose.Pelvis, 0.3f, m_DarkSuit);
        Limb(m_Pose.Pelvis, m_Pose.Chest, 0.36f, 0.24f, suit);
        // The bar runs across the body, close to the default hint, so it needs an upright one to
        // give its width a direction.
        Limb(m_Pose.Shoulder[0], m_Pose.Shoulder[1], 0.13f, 0.14f, suit, {0, 1, 0});
    }

    /// Its straps meet at the buckle.
    void DrawHarness() {
        // 45 percent of the way from pelvis to chest, then 0.12 out along z, the side that the
        // visor is on.
        const XMFLOAT3 buckle = m_Pose.Pelvis + (m_Pose.Chest - m_Pose.Pelvis) * 0.45f + XMFLOAT3{0, 0, 0.12f};
        for (std::size_t side = 0; side < 2; ++side) {
            // Side 0 is the left, at the lower x, so its strap moves by plus 0.07 to come nearer
            // the neck.
            const float inward = side > 0 ? -0.07f : 0.07f;
            Strap(m_Pose.Shoulder[side] + XMFLOAT3{inward, 0.06f, 0.04f}, buckle, {0, 0, 1});
            Strap(m_Pose.Hip[side] + XMFLOAT3{0, 0.08f, 0.1f}, buckle, {0, 1, 0});
            Joint(m_Pose.Shoulder[side] + XMFLOAT3{0, 0.05f, 0}, 0.07f, kStud);
        }
        Limb(buckle - XMFLOAT3{0.05f, 0, 0}, buckle + XMFLOAT3{0.05f, 0, 0}, 0.06f, 0.025f, kBuckle, {0, 1, 0}, 1,
             CabinParts::kBox);
    }

    void DrawArm(std::size_t side) {
        const XMFLOAT4& suit = m_Look.Color;
        const XMFLOAT3 elbow = m_Pose.Elbow[side], wrist = m_Pose.Wrist[side], palm = m_Pose.Grip[side];
        Joint(m_Pose.Shoulder[side], 0.12f, suit);
        Limb(m_Pose.Shoulder[side], elbow, 0.1f, 0.1f, suit);
        Joint(elbow, 0.085f, suit);
        Limb(elbow, wrist, 0.085f, 0.08f, suit);
        Limb(wrist - (wrist - elbow) * 0.15f, wrist, 0.075f, 0.075f, kGlove);
        // Goes 30 percent past the grip point so that the hand closes over it; the length factor
        // is 1 because that is already the full length.
        Limb(wrist, palm + (palm - wrist) * 0.3f, 0.09f, 0.06f, kGlove, {0, 0, 1}, 1);
        const XMFLOAT3 knuckle = m_Pose.Knuckle[side], thumb = m_Pose.ThumbTip[side], index = m_Pose.IndexTip[side];
        Limb(palm, thumb, 0.024f, 0.022f, kGlove);
        Limb(knuckle, index, 0.021f, 0.02f, kGlove);
        // The three fingers are one flat shape; the line from thumb tip to index tip turns its
        // broad side with the hand.
        Limb(knuckle, m_Pose.FingerTip[side], 0.05f, 0.026f, kGlove, index - thumb);
    }

    void DrawLeg(std::size_t side) {
        const XMFLOAT3 knee = m_Pose.Knee[side], ankle = m_Pose.Ankle[side];
        Limb(m_Pose.Hip[side], knee, 0.15f, 0.15f, m_Look.Color);
        Joint(knee, 0.12f, m_DarkSuit);
        Limb(knee, ankle, 0.11f, 0.11f, m_Look.Color);
        Limb(ankle, m_Pose.Toe[side], 0.1f, 0.09f, kBoot, kAcross, 1.25f);
        Joint(ankle, 0.1f, kBoot);
    }

    void DrawHead() {
        // Hidden parts are still added, so they can cast a shadow. The flag must be set back
        // afterwards, or whatever is drawn next would vanish too.
        m_Visible = m_Look.ShowHead;
        const XMFLOAT3 head = m_Pose.Head;
        Limb(m_Pose.Chest, m_Pose.Neck, 0.11f, 0.11f, m_Look.Color);
        Joint(head, 0.26f, kHelmet);
        Limb(head + XMFLOAT3{-0.08f, -0.02f, 0.1f}, head + XMFLOAT3{0.08f, -0.02f, 0.1f}, 0.07f, 0.06f, kVisor,
             {0, 1, 0});
        m_Visible = true;
    }

    void Joint(const XMFLOAT3& point, float size, const XMFLOAT4& color) {
        Add(CabinParts::kBall, XMMatrixScaling(size, size, size) * XMMatrixTranslation(point.x, point.y, point.z),
            color);
    }

    void Strap(const XMFLOAT3& from, const XMFLOAT3& to, const XMFLOAT3& hint) {
        Limb(from, to, 0.05f, 0.02f, kStrap, hint, 1, CabinParts::kBox);
    }

    /// The hint points along the limb's width.
    void Limb(const XMFLOAT3& from, const XMFLOAT3& to, float width, float depth, const XMFLOAT4& color,
              const XMFLOAT3& hint = kAcross, float lengthFactor = kOverlap, int mesh = CabinParts::kBall) {
        const XMFLOAT3 bone = to - from;
        // A bone of no length has no direction to normalize.
        if (Engine::Length(bone) < 1e-4f) return;
        const XMFLOAT3 along = Engine::Normalize(bone);
        // Takes out the hint's share along the bone, which leaves a right angle. With hint (1, 0,
        // 0) and a bone along (0.6, 0.8, 0) this gives (0.64, -0.48, 0), normalized to (0.8, -0.6,
        // 0).
        XMFLOAT3 across = hint - along * Engine::Dot(hint, along);
        // The hint lies along the bone and leaves nothing over; a bone along x then gets its width
        // along y.
        if (Engine::LengthSquared(across) < 1e-6f) across = {-along.y, along.x, 0};
        across = Engine::Normalize(across);
        // These become the matrix rows: the mesh's y runs along the limb, and the cross product in
        // this order keeps the mesh from being mirrored.
        const XMFLOAT3 x = across * width, y = bone * lengthFactor, z = Engine::Cross(across, along) * depth;
        const XMFLOAT3 middle = (from + to) * 0.5f;
        Add(mesh, {XMLoadFloat3(&x), XMLoadFloat3(&y), XMLoadFloat3(&z), XMVectorSet(middle.x, middle.y, middle.z, 1)},
            color);
    }

    void Add(int mesh, FXMMATRIX place, const XMFLOAT4& color) {
        m_Parts.Add(mesh, place, {color, 0, kRoughness}).VisibleToCamera = m_Visible;
    }

    const PilotPose& m_Pose;
    const PilotLook& m_Look;
    CabinParts m_Parts;
    XMFLOAT4 m_DarkSuit;
    bool m_Visible = true;
};

} // namespace

void DrawPilot(FXMMATRIX cabin, const PilotPose& pose, GreyboxParts& parts, const PilotLook& look) {
    PilotShape(cabin, pose, parts, look).Draw();
}
