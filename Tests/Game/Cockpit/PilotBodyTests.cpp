/*
 * Compares the pilot's drawn body with the pose it is bent to. Both tests run PosePilot and then
 * BendToPilot, which fills a matrix per joint that carries a point of the unbent figure to its
 * posed place. One projects arm and hand vertices to the screen and looks for an occluder over
 * each; the other measures how far posed joints lie from the points of the pose.
 */
#include "Cockpit/PilotBody.h"

#include "Physics/VectorMath.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace DirectX;
using Engine::operator-;

/// Whatever is drawn of the body hides the screens behind it, and little else does.
TEST(PilotBodyTest, HidesWhatIsBehindIt) {
    const Engine::BakedCharacter& body = Engine::LoadMannequin();
    const ControlDeflections controls;
    std::vector<XMFLOAT4X4> joints;
    BendToPilot(PosePilot(&controls, 1), joints);

    // From his own eyes, at the hands on the grips.
    constexpr float kWidth = 1280, kHeight = 720;
    XMFLOAT4X4 view;
    // View and projection go into one matrix, so this takes a point straight to clip space.
    XMStoreFloat4x4(
        &view, XMMatrixLookAtLH(XMVectorSet(0, 1.2f, 0.1f, 1), XMVectorSet(0, 0.8f, 0.6f, 1), XMVectorSet(0, 1, 0, 0)) *
                   XMMatrixPerspectiveFovLH(1.2f, kWidth / kHeight, 0.05f, 100));
    std::vector<ScreenOccluder> limbs;
    PilotOutline(body).AppendTo(limbs, XMMatrixIdentity(), joints, view, kWidth, kHeight);
    // A single limb has to cover the whole square around the point, twice the margin wide. Two
    // limbs that cover half of it each don't count.
    const auto isHidden = [&](float x, float y, float margin) {
        return std::ranges::any_of(limbs, [&](const ScreenOccluder& limb) {
            return limb.Covers({x - margin, y - margin, 2 * margin, 2 * margin});
        });
    };

    int seen = 0;
    for (const Engine::BakedMesh& mesh : body.Meshes)
        for (std::size_t i = 0; i < mesh.Vertices.size(); ++i) {
            const std::size_t joint = mesh.Weights[i].Joints[0];
            const std::string& name = body.Skeleton.Joints[joint].Name;
            if (!name.starts_with("lowerarm") && !name.starts_with("thumb") && !name.starts_with("hand")) continue;
            // Only a vertex that follows one joint almost entirely can be placed by that joint's
            // matrix alone; a blended one would land elsewhere.
            if (mesh.Weights[i].Weights[0] < 0.99f) continue;
            XMFLOAT4 place;
            XMStoreFloat4(&place, XMVector4Transform(XMVector3TransformCoord(XMLoadFloat3(&mesh.Vertices[i].Position),
                                                                             XMLoadFloat4x4(&joints[joint])),
                                                     XMLoadFloat4x4(&view)));
            // Clip space becomes pixels, with y turned over since it grows downwards on the
            // screen. A divided y of 0.5 gives (1 - 0.5) / 2 * 720 = 180.
            const float x = (place.x / place.w + 1) / 2 * kWidth, y = (1 - place.y / place.w) / 2 * kHeight;
            // A small or negative w means too near or behind the eye, where the divided x and y
            // say nothing.
            if (place.w < 0.1f || x < 0 || y < 0 || x > kWidth || y > kHeight) continue;
            ++seen;
            EXPECT_TRUE(isHidden(x, y, 4)) << name << " at " << x << ", " << y;
        }
    // Without this the test would also pass when no vertex qualified.
    EXPECT_GT(seen, 100);
    EXPECT_FALSE(isHidden(kWidth / 2, 10, 2)); // between the hands
}

/// Sleeves, trouser legs and fingers lie where the figure has its limbs, in every position of the controls.
TEST(PilotBodyTest, LiesOnTheFigure) {
    const Engine::Skeleton& skeleton = Engine::LoadMannequin().Skeleton;
    std::vector<XMFLOAT4X4> bind, joints;
    skeleton.ModelSpaceMatrices({}, bind);

    for (const float travel : {0.0f, 1.0f, -1.0f}) {
        ControlDeflections controls;
        for (std::size_t side = 0; side < 2; ++side) {
            controls.Stick[side] = {travel, travel};
            // A travel of -1 leaves the pedals at 0 while the sticks go to their other end.
            controls.Pedal[side] = std::max(travel, 0.0f);
        }
        const PilotPose pose = PosePilot(&controls, 1);
        BendToPilot(pose, joints);
        const auto placeOf = [&](std::string_view joint, const XMFLOAT3& offset = {}) {
            const auto index = static_cast<std::size_t>(skeleton.FindJoint(joint));
            // Row 3 of the bind matrix holds the joint's place. The offset is added before
            // bending, so it turns with the joint: the point 0.26 below the left elbow in the
            // unbent figure has to come out at the wrist.
            XMFLOAT3 point{bind[index](3, 0) + offset.x, bind[index](3, 1) + offset.y, bind[index](3, 2) + offset.z};
            XMStoreFloat3(&point, XMVector3TransformCoord(XMLoadFloat3(&point), XMLoadFloat4x4(&joints[index])));
            return point;
        };
        const struct {
            const char* Joint;
            XMFLOAT3 Point, Offset;
        } places[] = {
            {"pelvis", pose.Pelvis},
            {"lowerarm_l", pose.Elbow[0]},
            {"hand_l", pose.Wrist[0]},
            {"lowerarm_l", pose.Wrist[0], {0, -0.26f, 0}},
            {"calf_r", pose.Knee[1]},
            {"calf_r", pose.Ankle[1], {0, -0.4f, 0}},
            {"foot_r", pose.Ankle[1]},
            {"index_02_r", pose.IndexTip[1], {0, -0.045f, 0}},
            {"thumb_02_l", pose.ThumbTip[0], {0, -0.04f, 0}},
        };
        for (const auto& [joint, point, offset] : places)
            EXPECT_LT(Engine::Length(placeOf(joint, offset) - point), 0.012f) << joint << " at " << travel;
    }
}
