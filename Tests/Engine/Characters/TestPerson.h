/*
 * Builds the small character that the tests share and tells where a clip puts one of its joints.
 * MakeTestPerson fills in a file by hand, with joints and the roles they play; a skeleton made
 * from it goes to PlaceAt together with a clip.
 */
#pragma once

#include "Characters/BakedCharacter.h"

#include "Physics/VectorMath.h"

/// A person of 1.8 m whose legs are 0.82 m long and stand 0.1 m above the ground.
inline Engine::CharacterFile MakeTestPerson() {
    Engine::CharacterFile file;
    file.Name = "Pilot";
    // A joint has a name, a parent and an offset from that parent, and parents come before their
    // children. A foot ends up at 0.95 - 0.03 - 0.42 - 0.4 = 0.1.
    file.Skeleton = {
        {"root", "", {}},
        {"pelvis", "root", {0, 0.95f, 0}},
        {"chest", "pelvis", {0, 0.4f, 0}},
        {"head", "chest", {0, 0.27f, 0}},
        {"hip_l", "pelvis", {-0.1f, -0.03f, 0}},
        {"knee_l", "hip_l", {0, -0.42f, 0}},
        {"foot_l", "knee_l", {0, -0.4f, 0}},
        {"hip_r", "pelvis", {0.1f, -0.03f, 0}},
        {"knee_r", "hip_r", {0, -0.42f, 0}},
        {"foot_r", "knee_r", {0, -0.4f, 0}},
        {"shoulder_r", "chest", {0.19f, 0.1f, 0}},
        {"elbow_r", "shoulder_r", {0, -0.28f, 0}},
        {"hand_r", "elbow_r", {0, -0.26f, 0}},
    };
    // The legs are half a cycle apart, 0 and 0.5. There is only a right arm, which the wave test
    // relies on.
    file.Roles = {.Root = "root",
                  .Pelvis = "pelvis",
                  .Spine = {"chest"},
                  .Head = "head",
                  .Legs = {{"hip_l", "knee_l", "foot_l", "", 0}, {"hip_r", "knee_r", "foot_r", "", 0.5f}},
                  .Arms = {{"shoulder_r", "elbow_r", "hand_r"}}};
    return file;
}

/// Where a clip has a joint at a time, in the character's space.
inline DirectX::XMFLOAT3 PlaceAt(const Engine::Skeleton& skeleton, const Engine::AnimationClip& clip, float time,
                                 std::string_view joint) {
    Engine::SkeletonPose pose;
    std::vector<DirectX::XMFLOAT4X4> places;
    // The bind pose goes in first, so joints that the clip has no track for keep their rest place.
    skeleton.BindPose(pose);
    clip.Sample(time, pose);
    skeleton.ModelSpaceMatrices(pose, places);
    // The joint has to exist, as its index is used unchecked. The matrices are for row vectors, so
    // the place is in the fourth row.
    const DirectX::XMFLOAT4X4& place = places[static_cast<std::size_t>(skeleton.FindJoint(joint))];
    return {place(3, 0), place(3, 1), place(3, 2)};
}
