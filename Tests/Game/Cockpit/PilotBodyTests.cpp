#include "Cockpit/PilotBody.h"

#include "Core/Paths.h"
#include "Physics/VectorMath.h"

#include <gtest/gtest.h>

using namespace DirectX;
using Engine::operator-;

/// Sleeves, trouser legs and fingers lie where the figure has its limbs, in every position of the controls.
TEST(PilotBodyTest, LiesOnTheFigure) {
    const auto file = Engine::LoadCharacterFile(Engine::FindAssetPath("Characters/Mannequin.character.json"));
    ASSERT_TRUE(file);
    const Engine::Skeleton skeleton = Engine::BuildSkeleton(*file);
    std::vector<XMFLOAT4X4> bind, joints;
    skeleton.ModelSpaceMatrices({}, bind);

    for (const float travel : {0.0f, 1.0f, -1.0f}) {
        ControlDeflections controls;
        for (std::size_t side = 0; side < 2; ++side) {
            controls.Stick[side] = {travel, travel};
            controls.Pedal[side] = std::max(travel, 0.0f);
        }
        const PilotPose pose = PosePilot(&controls, 1);
        BendToPilot(skeleton, pose, joints);
        const auto placeOf = [&](std::string_view joint, const XMFLOAT3& offset = {}) {
            const auto index = static_cast<std::size_t>(skeleton.FindJoint(joint));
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
